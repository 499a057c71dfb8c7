/*
 * Tests linking, and the ways a linked program comes back without it: through a program binary or
 * through the blob cache. Programs are linked from source, saved, loaded into others and compared
 * by their binaries and by the resources GL reports. Counters and hooks in the compiler show
 * whether work was really done or saved. Damaged input is used as well, and it has to be refused
 * without changing the program or else give a program that can be used in full.
 */
#include <random>
#include <sstream>

#include "platform/compiler/binary.h"
#include "tests/harness/allocations.h"
#include "tests/ulx/program/programtest.h"
#include "ulx/context/ulxstateconversion.h"
#include "ulx/program/ulxdriverdata.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/program/ulxshadercompiler.h"

namespace {

// The fragment shader reads a but not bb, which is there for transform feedback to capture.
constexpr char kVertex300[] =
    "#version 300 es\nin vec4 position; out vec4 a; out float bb;"
    "void main() { a = position; bb = 1.0; gl_Position = position; }";
constexpr char kFragment300[] =
    "#version 300 es\nprecision highp float; uniform vec4 tint; in vec4 a; out vec4 color;"
    "void main() { color = a * tint; }";

// A named set of shaders that are linked together. The name marks the failing case in the output.
struct ProgramCase {
    const char* name;
    std::vector<ShaderText> shaders;
};

// From the plainest programs to all that the stages and interfaces offer.
const ProgramCase kPrograms[] = {
    {"one line each", {{kVertex, kPlainVertex}, {kFragment, kPlainFragment}}},
    {"uniforms in structures and arrays",
     {{kVertex,
       "#version 300 es\n"
       "struct Light { vec3 direction; vec4 colors[2]; }; uniform Light lights[3]; uniform mat3x2 turn;"
       "in vec4 position; out vec4 color;"
       "void main() { color = lights[2].colors[1] * lights[0].direction.x; gl_Position = position * "
       "turn[1].x; }"},
      {kFragment,
       "#version 300 es\nprecision highp float; in vec4 color; out vec4 result;"
       "void main() { result = color; }"}}},
    {"blocks, samplers and several targets",
     {{kVertex,
       "#version 310 es\nlayout(std140) uniform Camera { mat4 view; vec3 eyes[2]; } cameras[2];"
       "layout(location = 3) in vec4 position; out vec2 at;"
       "void main() { at = cameras[1].eyes[1].xy; gl_Position = cameras[0].view * position; }"},
      {kFragment,
       "#version 310 es\nprecision highp float; precision highp sampler2DArray; in vec2 at;"
       "layout(binding = 2) uniform sampler2D maps[2]; uniform sampler2DArray layers;"
       "layout(location = 1) out vec4 second; layout(location = 0) out vec4 first;"
       "void main() { first = texture(maps[1], at); second = texture(layers, vec3(at, 0)); }"}}},
    {"tessellation and geometry",
     {{kVertex, "#version 320 es\nvoid main() { gl_Position = vec4(gl_VertexID); }"},
      {kTessControl,
       "#version 320 es\nlayout(vertices = 4) out; patch out vec4 middle;"
       "void main() { middle = gl_in[0].gl_Position; gl_TessLevelOuter[0] = 2.0;"
       "  gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position; }"},
      {kTessEvaluation,
       "#version 320 es\nlayout(quads, ccw) in; patch in vec4 middle;"
       "void main() { gl_Position = mix(middle, gl_in[1].gl_Position, gl_TessCoord.x); }"},
      {kGeometry,
       "#version 320 es\nlayout(triangles) in; layout(triangle_strip, max_vertices = 3) out;"
       "out vec4 color; uniform float scale[3];"
       "void main() { for (int i = 0; i < 3; ++i) { gl_Position = gl_in[i].gl_Position * scale[i];"
       "  color = vec4(1.0); EmitVertex(); } EndPrimitive(); }"},
      {kFragment,
       "#version 320 es\nprecision highp float; in vec4 color; out vec4 result;"
       "void main() { result = color; }"}}},
    {"compute with storage, images and counters",
     {{kCompute,
       "#version 310 es\nlayout(local_size_x = 8, local_size_y = 4) in;"
       "struct Particle { vec3 position; float weights[3]; };"
       "layout(std430, binding = 1) buffer Particles { uint count; Particle all[]; } particles;"
       "layout(binding = 2, offset = 8) uniform atomic_uint drawn;"
       "layout(binding = 3, rgba8) writeonly uniform highp image2D target; shared float sums[32];"
       "void main() { uint i = atomicCounterIncrement(drawn); sums[i % 32u] = 1.0; barrier();"
       "  imageStore(target, ivec2(i), vec4(sums[0]));"
       "  particles.all[i].weights[1] = float(particles.all.length()); }"}}},
};

}  // namespace

// Adds to ProgramTest the means to describe a program as text, to use it in full, and to load a
// binary while keeping count of the heap.
class BinaryTest : public ProgramTest {
protected:
    // All that GL tells of a program's resources, one a line.
    std::string Resources(UlxProgram* program) {
        std::ostringstream text;
        for (GLenum interface : {GL_UNIFORM, GL_UNIFORM_BLOCK, GL_ATOMIC_COUNTER_BUFFER, GL_PROGRAM_INPUT,
                                 GL_PROGRAM_OUTPUT, GL_BUFFER_VARIABLE, GL_SHADER_STORAGE_BLOCK}) {
            i32 count = program->GetProgramInterface(context, interface, GL_ACTIVE_RESOURCES);
            for (i32 i = 0; i < count; ++i) {
                char name[100];
                program->GetProgramResourceName(context, interface, u32(i), sizeof name, nullptr, name);
                text << name;
                // The same properties are asked of each interface, even where GL doesn't define
                // them. That does no harm, as the text just has to be equal for two equal
                // programs.
                for (GLenum property :
                     {GL_TYPE, GL_ARRAY_SIZE, GL_LOCATION, GL_OFFSET, GL_ARRAY_STRIDE, GL_MATRIX_STRIDE,
                      GL_BLOCK_INDEX, GL_BUFFER_BINDING, GL_BUFFER_DATA_SIZE}) {
                    text << " " << program->GetProgramResource(context, interface, u32(i), property);
                }
                text << "\n";
            }
        }
        return text.str();
    }
    // Reads and sets whatever the program offers. Most results are ignored, since the point is
    // that tables taken from a damaged binary don't lead outside their memory.
    void UseEverything(UlxProgram* program) {
        // 64 floats are enough for the largest call below: 4 matrices of 4 by 4 are 4 * 16 = 64.
        const float values[64] = {1, 2, 3};
        const i32 units[4] = {1, 2, 3, 4};
        Resources(program);
        for (u32 i = 0; i < program->Linked()->result->symbols.uniforms.count; ++i) {
            // The sizes and the type are tried whether or not they suit the uniform, so mismatches
            // have to be handled as well.
            for (u32 size = 1; size <= 4; ++size) {
                program->Linked()->SetUniformState(context, i32(i), 4, values, UlxBaseType::Float, size);
            }
            program->Linked()->SetUniformStateMatrix(context, i32(i), 4, values, true);
            // Holds the largest single uniform, a 4 by 4 matrix.
            float read[16];
            program->Linked()->GetUniform(i32(i), UlxGetType::Float, read);
        }
        // The locations go up to 31 whether or not a sampler or image is there, and the calls must
        // return Ok either way.
        for (i32 location = 0; location < 32; ++location) {
            EXPECT_EQ(program->Linked()->SamplerArrayBindTexUnits(context, location, 4, units),
                      UlxStatus::Ok);
            EXPECT_EQ(program->Linked()->ImageArrayBindImgUnits(context, location, 4, units), UlxStatus::Ok);
        }
    }
    bool Load(UlxProgram* program, const std::string& binary) {
        std::span bytes(reinterpret_cast<const u8*>(binary.data()), binary.size());
        // Subtracting the count before the load and adding the count after it leaves the net
        // growth. The unsigned value may wrap in between, but comes out right: 0 - 100 + 103 = 3.
        allocated -= LiveHeapAllocations();
        UlxStatus loaded = program->LoadProgramBinary(context, bytes);
        allocated += LiveHeapAllocations();
        return loaded == UlxStatus::Ok;
    }
    std::size_t allocated = 0;  // and not freed, by all loads
};

TEST_F(BinaryTest, ProgramsComeBackFromTheirBinaries) {
    for (const ProgramCase& c : kPrograms) {
        SCOPED_TRACE(c.name);
        UlxProgram* program = Link(c.shaders);
        const std::string binary = Binary(program);
        ASSERT_FALSE(binary.empty());
        UlxProgram* loaded = NewProgram();
        ASSERT_TRUE(Load(loaded, binary)) << Log(loaded->infoLog);
        // The loaded program has to give the same bytes again, so nothing may be lost or reordered
        // on the way through the binary.
        EXPECT_EQ(Binary(loaded), binary);
        EXPECT_EQ(Resources(loaded), Resources(program));
        // Without this, two empty descriptions would also pass as equal.
        EXPECT_FALSE(Resources(program).empty());
    }
}

TEST_F(BinaryTest, BrokenShadersAndProgramsSayWhy) {
    const ProgramCase kBroken[] = {
        {"an unknown name", {{kFragment, "void main() { gl_FragColor = color; }"}}},
        {"an unknown version", {{kVertex, "#version 900 es\nvoid main() {}"}}},
        {"a wrong type", {{kVertex, "void main() { gl_Position = vec3(1.0); }"}}},
        {"an output without a value", {{kFragment, "#version 300 es\nout vec4 color; void main() {}"}}},
        {"a varying of two types",
         {{kVertex, "#version 300 es\nout vec3 v; void main() { v = vec3(0); gl_Position = vec4(0); }"},
          {kFragment,
           "#version 300 es\nprecision highp float; in vec4 v; out vec4 c; void main() { c = v; }"}}},
        {"a varying that nobody writes",
         {{kVertex, "#version 300 es\nvoid main() { gl_Position = vec4(0); }"},
          {kFragment,
           "#version 300 es\nprecision highp float; in vec4 v; out vec4 c; void main() { c = v; }"}}},
        {"a uniform of two types",
         {{kVertex, "#version 300 es\nuniform vec4 u; void main() { gl_Position = u; }"},
          {kFragment,
           "#version 300 es\nprecision highp float; uniform vec3 u; out vec4 c;"
           "void main() { c = vec4(u, 1); }"}}},
        {"versions that don't match",
         {{kVertex, kPlainVertex},
          {kFragment, "#version 300 es\nprecision highp float; out vec4 c; void main() { c = vec4(0); }"}}},
        {"a binding that the GPU doesn't have",
         {{kCompute,
           "#version 310 es\nlayout(local_size_x = 1) in; layout(binding = 100) buffer B { int b; };"
           "void main() { b = 1; }"}}},
        {"no main", {{kVertex, "void f() {}"}, {kFragment, kPlainFragment}}},
    };
    for (const ProgramCase& c : kBroken) {
        UlxProgram* program = NewProgram();
        Attach(program, c.shaders);
        // Attach isn't checked here, so a shader that doesn't compile shows up at this point too,
        // as a failed link with a message in the program's log.
        EXPECT_EQ(program->Link(context), UlxStatus::Failed) << c.name;
        EXPECT_NE(Log(program->infoLog), "") << c.name;
    }
}

TEST_F(BinaryTest, ABinaryBringsItsTransformFeedback) {
    UlxProgram* program = NewProgram();
    Attach(program, {{kVertex, kVertex300}, {kFragment, kFragment300}});
    const char* names[] = {"a", "bb"};
    EXPECT_EQ(program->xfbVaryings.Set(2, names, GL_INTERLEAVED_ATTRIBS), UlxStatus::Ok);
    u32 driverDataSize = 0;
    // The hook sees the request that goes to the compiler, and with it the size of the driver's
    // own data, which carries the varyings into the binary.
    compilerCalls.onLink = [&](const TOSC_LINKPROGRAM_DATA& request) {
        driverDataSize = request.driverDataSize;
    };
    ASSERT_EQ(program->Link(context), UlxStatus::Ok) << Log(program->infoLog);
    EXPECT_EQ(driverDataSize, 33u);

    UlxProgram* loaded = NewProgram();
    // Other varyings are set first, so the two interleaved names found after the load must come
    // from the binary and replace these.
    EXPECT_EQ(loaded->xfbVaryings.Set(1, names, GL_SEPARATE_ATTRIBS), UlxStatus::Ok);
    ASSERT_TRUE(Load(loaded, Binary(program)));
    ASSERT_EQ(loaded->xfbVaryings.count, 2u);
    EXPECT_STREQ(loaded->xfbVaryings.names[1], "bb");
    EXPECT_EQ(loaded->xfbVaryings.bufferMode, GLenum(GL_INTERLEAVED_ATTRIBS));

    // One without any leaves those of the program, which have to fit.
    const std::string plain = Binary(Link({{kVertex, kVertex300}, {kFragment, kFragment300}}));
    for (const char* name : {"a", "nothing"}) {
        // The vertex shader writes a but has no output called nothing, so the second load fails.
        // The program's varyings must stay as set in both cases.
        EXPECT_EQ(loaded->xfbVaryings.Set(1, &name, GL_SEPARATE_ATTRIBS), UlxStatus::Ok);
        EXPECT_EQ(Load(loaded, plain), name == names[0]);
        EXPECT_STREQ(loaded->xfbVaryings.names[0], name);
    }
}

TEST_F(BinaryTest, TheDriversOwnDataIsReadWithCare) {
    UlxXFbVaryings varyings;
    const char* names[] = {"a", "bb"};
    EXPECT_EQ(varyings.Set(2, names, GL_SEPARATE_ATTRIBS), UlxStatus::Ok);
    UlxBlob data;
    UlxWriteDriverData(varyings, &data);
    const std::vector<u8> good(data.Bytes().begin(), data.Bytes().end());
    auto reads = [](std::vector<u8> bytes) {
        UlxXFbVaryings read;
        return UlxReadDriverData(bytes, &read) == UlxStatus::Ok;
    };
    EXPECT_TRUE(reads(good));
    // The first 20 bytes are complete by themselves, as data without varyings.
    EXPECT_TRUE(reads({good.begin(), good.begin() + 20}));
    // Cuts the data at each length short of the full one. Apart from those 20 bytes, no beginning
    // may be taken for the whole.
    for (std::size_t size = 0; size < good.size(); ++size) {
        EXPECT_EQ(reads({good.begin(), good.begin() + size}), size == 20) << size;
    }
    struct Damage {
        std::size_t offset;
        u8 value;
    };
    for (const Damage& damage : {Damage{0, '?'}, {20, 0}, {20, 3}, {23, 0xFF}, {28, 'c'}, {29, 0}}) {
        // Each damage goes into a fresh copy, so a refusal has exactly one changed byte as its
        // cause.
        std::vector<u8> bytes = good;
        bytes[damage.offset] = damage.value;
        EXPECT_FALSE(reads(bytes)) << damage.offset;
    }
}

TEST_F(BinaryTest, LinkedProgramsComeFromTheBlobCache) {
    auto& blobs = BlobCache();
    const std::vector<ShaderText> shaders = {{kVertex, kVertex300}, {kFragment, kFragment300}};
    UlxProgram* program = Link(shaders);
    // One entry for each of the two shaders and one for the linked program.
    ASSERT_EQ(blobs.size(), 3u);

    compilerCalls = {};
    UlxProgram* cached = Link(shaders);
    EXPECT_EQ(Binary(cached), Binary(program));
    // A hit on the program makes the shaders unnecessary: they are neither compiled nor loaded
    // from the cache.
    EXPECT_EQ(compilerCalls.programsLoaded, 1);
    EXPECT_EQ(compilerCalls.compiled + compilerCalls.shadersLoaded + compilerCalls.linked, 0);

    // What is damaged is linked from the shaders.
    for (auto& [key, blob] : blobs) blob.resize(blob.size() - 10);
    EXPECT_EQ(Binary(Link(shaders)), Binary(program));
    // The counters were last cleared before the cached link, which added nothing here, so this 1
    // is the link made after the damage.
    EXPECT_EQ(compilerCalls.linked, 1);
    // The cache claims a size of 2^32 + 1 bytes. Cut to 32 bits that would be 1, so the size has
    // to be checked before it is narrowed.
    context->blobCache.get = [](const void*, long, void*, long) { return long(~0u) + 2; };
    EXPECT_EQ(Binary(Link(shaders)), Binary(program));

    // Separable programs aren't kept.
    blobs.clear();
    // With the shader cache off, a blob could come from the program alone, so an empty cache
    // proves that it wasn't stored.
    Settings().shaderBlobCache = false;
    UlxProgram* separable = NewProgram();
    separable->separable = true;
    Attach(separable, shaders);
    EXPECT_EQ(separable->Link(context), UlxStatus::Ok);
    EXPECT_TRUE(blobs.empty());
}

TEST_F(BinaryTest, WhatSharesACacheKeyIsToldApart) {
    BlobCache();
    UlxProgram* program = NewProgram();
    Attach(program, {{kVertex,
                      "#version 300 es\nout float a, ab, bc, c;"
                      "void main() { a = ab = bc = c = 1.0; gl_Position = vec4(0.0); }"},
                     {kFragment, "#version 300 es\nvoid main() {}"}});
    // Both pairs join to "abc". A key made from the characters alone couldn't tell them apart, and
    // the second link would get the varyings of the first.
    for (const std::vector<const char*>& names : {std::vector{"ab", "c"}, {"a", "bc"}}) {
        EXPECT_EQ(program->xfbVaryings.Set(2, names.data(), GL_INTERLEAVED_ATTRIBS), UlxStatus::Ok);
        EXPECT_EQ(program->Link(context), UlxStatus::Ok) << Log(program->infoLog);
        EXPECT_STREQ(program->xfbVaryings.names[0], names[0]);
    }
    // Both links really happened, so neither was answered with the other's cache entry.
    EXPECT_EQ(compilerCalls.linked, 2);

    // Two sources of one hash, and the same source for another use.
    const ShaderText fragments[] = {{kFragment, "void main() { gl_FragColor = vec4(1199, 7217, 3212, 1); }"},
                                    {kFragment, "void main() { gl_FragColor = vec4(2247, 5593, 1401, 1); }"}};
    std::string binaries[2];
    // The order 0, 1, 0 asks for the first source again after the second has been stored under the
    // same hash.
    for (u32 i : {0, 1, 0}) {
        UlxProgram* painted = Link({{kVertex, kPlainVertex}, fragments[i]});
        // Makes sure that both sources really have one hash. If the hash function changes, new
        // sources have to be found for this test.
        EXPECT_EQ(painted->Origin(context).shaders[u32(kFragment)].hash, 0xB4F3662B);
        if (binaries[i].empty()) binaries[i] = Binary(painted);
        EXPECT_EQ(Binary(painted), binaries[i]);
    }
    EXPECT_NE(binaries[0], binaries[1]);
    compilerCalls = {};
    // The hint changes how shaders are compiled, so entries made without it don't count: both
    // shaders are compiled again and the program is linked again, although the text is the same.
    device->shaderCompiler->SetDerivativeHint(true);
    Link({{kVertex, kPlainVertex}, fragments[0]});
    EXPECT_EQ(compilerCalls.compiled, 2);
    EXPECT_EQ(compilerCalls.linked, 1);
}

TEST_F(BinaryTest, WithoutProgramBinariesThereAreNone) {
    // This binary is made while the feature is still on, so the load below has real content to
    // take.
    const std::string binary = Binary(Link({{kVertex, kVertex300}, {kFragment, kFragment300}}));
    Settings().disableProgramBinaries = true;
    EXPECT_EQ(Binary(Link({{kVertex, kVertex300}, {kFragment, kFragment300}})), "");
    UlxProgram* loaded = NewProgram();
    // Loading still reports success with the setting on. It is the program's own binary that comes
    // out empty.
    EXPECT_TRUE(Load(loaded, binary));
    EXPECT_EQ(Binary(loaded), "");
}

// Whatever is taken must be good to use; what isn't leaves the program as it was.
TEST_F(BinaryTest, ForgedBinariesDoNoHarm) {
    constexpr u32 kRounds = 1000;
    // Small counts, sign changes and full bytes are the values at which range checks tend to fail.
    constexpr u8 kEdges[] = {0, 1, 2, 8, 0x7F, 0x80, 0xFF};
    // The fixed seed gives the same damage on each run, so a failure can be repeated.
    std::mt19937 random(1);
    u32 taken = 0;
    for (const ProgramCase& c : kPrograms) {
        UlxProgram* program = Link(c.shaders);
        const std::string good = Binary(program);
        // The program starts from a loaded binary, so the final load of the same one replaces
        // equal contents with equal contents.
        ASSERT_TRUE(Load(program, good));
        // Counting starts after that first load, with the memory of the good program already in
        // place.
        allocated = 0;
        for (u32 round = 0; round < kRounds; ++round) {
            // Just the part after the header is damaged. The header is put back in front, with a
            // new checksum.
            std::string forged = good.substr(sizeof(tosc::BinaryHeader));
            // One to three bytes change. Half of them get an edge value and the others a random
            // one, which may equal the old byte.
            for (u32 i = random() % 3 + 1; i > 0; --i) {
                u8 byte = random() % 2 ? kEdges[random() % std::size(kEdges)] : u8(random());
                forged[random() % forged.size()] = char(byte);
            }
            tosc::BinaryHeader header;
            std::memcpy(&header, good.data(), sizeof header);
            // With a checksum that fits the damage, the load can't stop there and has to check the
            // contents themselves.
            header.checksum = tosc::Checksum(forged);
            forged.insert(0, reinterpret_cast<const char*>(&header), sizeof header);

            const UlxLinkedProgram* linked = program->Linked();
            if (!Load(program, forged)) {
                // A refused load leaves the very same linked program in place, not a rebuilt equal
                // one.
                ASSERT_EQ(program->Linked(), linked);
                continue;
            }
            ++taken;
            // Accepted damage has to be harmless in use as well, not just while loading.
            UseEverything(program);
        }
        ASSERT_TRUE(Load(program, good));
        // The good program is back, so its memory is that of the start. Anything above zero was
        // left behind by one of the loads in between.
        EXPECT_EQ(allocated, 0u);
    }
    EXPECT_GT(taken, kRounds / 10);  // else the damage shows too early to test anything
}
