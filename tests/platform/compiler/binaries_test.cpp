/*
 * Sends shaders through Compile and Link, takes their binaries, loads them again and compares what
 * comes back with what went in. Link and Load leave their outcome in the fixture's result, so
 * whatever is to be compared across a Load is copied into strings first. Damaged binaries take the
 * same way through Load, and Walk then follows the records of those that still link. The shaders
 * in kGraphics feed all three tests, so an edit there changes what each of them covers.
 */
#include <cstring>
#include <random>

#include "platform/compiler/binary.h"
#include "tests/harness/compilertest.h"

namespace {

// A program with something of everything that a binary holds.
const std::vector<Source> kGraphics = {
    {ToscStage::Vertex,
     "#version 310 es\n"
     "struct S { vec4 a; float b[2]; }; uniform S s[2]; layout(std140) uniform B { mat3 m; S t[2]; } b[2];"
     "in vec4 p; out vec3 v[2]; flat out int k; void main() {"
     "  gl_Position = p * s[1].b[0]; v[1] = b[1].m[0] + b[0].t[1].a.xyz; k = gl_VertexID; gl_PointSize = "
     "1.0; }"},
    {ToscStage::Fragment,
     "#version 310 es\nprecision highp float; in vec3 v[2]; flat in int k; out vec4 o; uniform sampler2D "
     "t[2];"
     "layout(std430, binding = 1) buffer D { uint n; vec4 r[]; } d; layout(binding = 1) uniform atomic_uint "
     "c;"
     "layout(r32f, binding = 0) uniform highp image2D i; void main() { o = vec4(v[1], k) + texture(t[1], "
     "gl_FragCoord.xy)"
     "  + d.r[d.r.length() - 1] + float(atomicCounterIncrement(c)) + imageLoad(i, ivec2(0)); }"},
};

// Reads every symbol as the driver would.
size_t Walk(const TOSC_LINKPROGRAM_RESULT& result) {
    size_t sum = 0;
    for (uint32_t i = 0; i < result.hwShaderCount; ++i) {
        const TOSC_METADATA_HWSHADER& shader = *result.hwShaders[i];
        for (uint32_t list = 0; list < kToscListCount; ++list) {
            // Both ends belong to the range; its lists are stepped over without a look at their
            // counts or pointers.
            if (kToscListFirstUnread <= list && list <= kToscListLastUnread) continue;
            for (uint32_t j = 0; j < shader.symbolCounts[list]; ++j) {
                const TOSC_GLSL_SYMBOL& symbol = shader.symbols[list][j];
                sum += std::strlen(symbol.name);
                for (uint32_t d = 0; d < symbol.dimensionCount; ++d) sum += symbol.dimensions[d];
                if (symbol.layout) sum += std::strlen(symbol.layout->block->name);
            }
        }
    }
    return sum;
}

}  // namespace

TEST_F(CompilerTest, ProgramsComeBackFromTheirBinaries) {
    LinkOptions options{
        .xfbVaryings = {"v[1]", "gl_Position"}, .attributes = {{"p", 5}}, .driverData = "block"};
    ASSERT_EQ(Link(kGraphics, options), kToscOk) << log;
    std::string binary = ProgramBinary();
    // Taken before Load, which replaces the result that Symbols reads.
    std::string attributes = Symbols(ToscStage::Vertex, kToscListInputs);
    std::string members = Symbols(ToscStage::Vertex, kToscListBlockUniforms);
    ASSERT_EQ(Load(binary), kToscOk) << log;
    EXPECT_EQ(attributes, "p vec4 @5\n");
    EXPECT_EQ(Symbols(ToscStage::Vertex, kToscListInputs), attributes);
    EXPECT_EQ(Symbols(ToscStage::Vertex, kToscListBlockUniforms), members);
    EXPECT_EQ(Hardware(ToscStage::Vertex).vertex.xfb.elementCount, 2u);
    EXPECT_EQ(std::string(static_cast<const char*>(result.driverData), result.driverDataSize), "block");
    EXPECT_FALSE(result.binary);  // the driver puts its own copy here

    // The same sources and options must give the same bytes again, so nothing that differs from
    // one link to the next, such as an address, may get into a binary.
    ASSERT_EQ(Link(kGraphics, options), kToscOk);
    EXPECT_EQ(ProgramBinary(), binary);
}

TEST_F(CompilerTest, ShadersComeBackFromTheirBinaries) {
    std::string binary = Compile(kGraphics[0]);
    for (size_t size : {binary.size(), binary.size() - 1, size_t{7}, size_t{0}}) {
        TOSC_COMPILETOIR_RESULT loaded{};
        int status =
            TOSCLoadShaderBinary(context, binary.data(), static_cast<uint32_t>(size), nullptr, 0, &loaded);
        // Just the whole binary loads; one byte less, 7 bytes or none must be refused. Both sides
        // are booleans, so a wrong status for either kind fails here.
        ASSERT_EQ(status == kToscOk, size == binary.size());
        if (loaded.irShader) {
            const TOSC_METADATA_IRSHADER& shader = *loaded.irShader;
            EXPECT_EQ(std::string(static_cast<const char*>(shader.binary), shader.binarySize), binary);
            freeTOSCMetaDataIRShader(&freeRecord, loaded.irShader);
        }
        freeTOSCMetaDataInfoLog(&freeRecord, loaded.infoLog);
    }
}

// Applications hand in binaries. A damaged one is refused; one that was forged with a good checksum
// may link or not, but its records hold together.
TEST_F(CompilerTest, RubbishIsNoProgram) {
    ASSERT_EQ(Link(kGraphics, {.xfbVaryings = {"v"}}), kToscOk) << log;
    const std::string binary = ProgramBinary();
    ASSERT_EQ(Load(binary), kToscOk);
    EXPECT_NE(Load(""), kToscOk);
    EXPECT_NE(Load(Compile(kGraphics[0])), kToscOk);
    EXPECT_NE(Load(binary + "x"), kToscOk);

    constexpr int kRounds = 4000;
    // For one seed mt19937 yields the same numbers everywhere, so a failing round can be repeated.
    std::mt19937 random(1);
    size_t linked = 0;
    for (int round = 0; round < kRounds; ++round) {
        std::string damaged = binary;
        for (uint32_t i = random() % 4 + 1; i > 0; --i) {
            size_t at = random() % damaged.size();
            constexpr unsigned char kEdges[] = {0, 1, 0x7F, 0x80, 0xFF};
            damaged[at] = static_cast<char>(random() % 2 ? kEdges[random() % 5] : random());
        }
        if (random() % 8 == 0) damaged.resize(random() % damaged.size() + 1);
        // A byte may be overwritten with the value it already had, which leaves an intact program
        // that would load.
        if (damaged == binary) continue;
        EXPECT_NE(Load(damaged), kToscOk);
        if (damaged.size() < sizeof(tosc::BinaryHeader)) continue;

        tosc::BinaryHeader header;
        // The header comes from the intact binary, with size and checksum matched to the damaged
        // contents, so that Load gets past these two and meets the damage itself. Damage that hit
        // only the header is undone by this.
        std::memcpy(&header, binary.data(), sizeof(header));
        std::string contents = damaged.substr(sizeof(header));
        header.size = static_cast<uint32_t>(contents.size());
        header.checksum = tosc::Checksum(contents);
        std::memcpy(damaged.data(), &header, sizeof(header));
        if (Load(damaged) == kToscOk) linked += Walk(result) > 0;
    }
    // Without a single program that links and has symbols, Walk would have checked nothing.
    EXPECT_GT(linked, 0u);
}
