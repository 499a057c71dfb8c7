/*
 * Links small programs and checks the hardware records that come with each shader: register and
 * constant use, input and output flags, and the layout qualifiers of the stages. Link fills the
 * fixture's result, and Hardware and Stage look up a stage in it, so they show the latest program
 * only. Where two stages have to agree, the tests compare the records of both sides instead of
 * fixed register numbers. The last test raises the limits and checks that large programs still
 * stay within what the hardware can encode.
 */
#include <set>
#include <span>

#include "kestrixisa.h"
#include "tests/harness/compilertest.h"

// What the hardware layer reads of a shader beside its symbols.

TEST_F(CompilerTest, EveryProgramHasCodeAndOneBinningVariant) {
    ASSERT_EQ(
        Link({{kVertex,
               "#version 300 es\nin vec4 p; out vec4 v; uniform mat4 m; uniform B { vec4 b[4]; };"
               "void main() { gl_Position = m * p; v = b[gl_VertexID]; }"},
              {kFragment, "#version 300 es\nin highp vec4 v; out highp vec4 o; void main() { o = v; }"}}),
        kToscOk)
        << log;
    // Two stages make three shaders, because the vertex shader is there twice: in full and as the
    // binning variant.
    ASSERT_EQ(result.hwShaderCount, 3u);
    for (uint32_t i = 0; i < result.hwShaderCount; ++i) {
        const VOSK_METADATA_HWSHADER& shader = *result.hwShaders[i]->hardware;
        ASSERT_GT(shader.codeSize, 0u);
        EXPECT_EQ(*static_cast<const uint32_t*>(shader.code), kKestrixCodeTag);
        EXPECT_GT(shader.fullRegisters, 0u);
    }
    const VOSK_METADATA_HWSHADER& binning = *Stage(kVertex, true)->hardware;
    const VOSK_METADATA_HWSHADER& full = Hardware(kVertex);
    // The variant still fetches the same inputs, since the position depends on them, but it drops
    // v and writes nothing besides the position.
    EXPECT_EQ(binning.vertex.inputCount, full.vertex.inputCount);
    EXPECT_EQ(binning.vertex.outputCount, 0u);
    EXPECT_EQ(binning.vertex.outputFlags, kVoskWritesPosition);

    // The driver's blocks are loaded before the shader runs; the application's is read in place.
    ASSERT_EQ(full.constantCacheCount, 2u);
    EXPECT_EQ(full.constantCache[0].buffer, kVoskSlotDefaultUniforms);
    // Sizes and destinations count vectors: the mat4 m takes 0 to 3, so the next block starts at
    // 4. As 4 is also the highest constant, that block loads a single vector.
    EXPECT_EQ(full.constantCache[0].size, 4u);
    EXPECT_EQ(full.constantCache[1].buffer, kVoskSlotNamedConstants);
    EXPECT_EQ(full.constantCache[1].destination, 4u);
    // A cleared bit marks a buffer that the shader reads through its address. Here that is just
    // slot 0, the block B, which is indexed with gl_VertexID.
    EXPECT_EQ(full.mappedConstantBuffers, kVoskAllSlotsMapped & ~1u);
    EXPECT_EQ(full.highestConstant, 4);

    std::string text;
    // A lambda without captures can become a plain function pointer and may still use a static
    // variable, so the text is reached through this one. It has to be set before the call.
    static std::string* disassembly;
    disassembly = &text;
    EXPECT_EQ(TOSCDisassembleHwShader(context, TOSC_ASICFAMILY_4, full.code, full.codeSize, 0xFFFFFFFF,
                                      [](void*, const char* piece) { *disassembly += piece; }),
              kToscOk);
    EXPECT_NE(text.find("LoadConstant"), std::string::npos);
}

TEST_F(CompilerTest, FragmentShadersSayWhatTheyReadAndWrite) {
    struct Case {
        const char* body;
        uint32_t inputFlags, barycentrics, outputFlags, controlFlags;
        bool discards;
    };
    // The barycentric mask has bit 1 for the plain varying v and 4 for the centroid c; the flat f
    // adds none. Reading only gl_PointCoord.y still sets both bits of the point coordinate mask,
    // and reading z alone sets the flag for ZW as well as the one for Z.
    const Case cases[] = {
        {"o = vec4(1.0);", 0, 0, 0, 0, false},
        {"o = vec4(v, 1.0, 1.0);", 0, 1, 0, 0, false},
        {"o = vec4(c, float(f), 1.0);", 0, 4, 0, 0, false},
        {"o = gl_FragCoord.xyxy;", kVoskFragmentReadsCoordXY, 0, 0, 0, false},
        {"o = vec4(gl_FragCoord.z);", kVoskFragmentReadsCoordZW | kVoskFragmentReadsCoordZ, 0, 0, 0, false},
        {"if (gl_FrontFacing) discard; gl_FragDepth = 0.5;", kVoskFragmentReadsFace, 0,
         kVoskFragmentWritesDepth, 0, true},
        {"o = vec4(gl_PointCoord.y);", kVoskFragmentReadsPointCoord | 3u << kVoskFragmentPointCoordMaskShift,
         0, 0, 0, false},
        {"o = texture(t, dFdx(v));", 0, 1, 0, kVoskFragmentDerivatives | kVoskFragmentImplicitLod, false},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.body);
        std::string source =
            "#version 300 es\nprecision highp float; in vec2 v; centroid in vec2 c; flat in int f; uniform "
            "sampler2D t;"
            "out vec4 o; void main() { " +
            std::string(c.body) + " }";
        // Writes all three varyings in every case, so that any output the fragment shader doesn't
        // read has to be removed by the link.
        ASSERT_EQ(Link({{kVertex,
                         "#version 300 es\nout vec2 v; centroid out vec2 c; flat out int f;"
                         "void main() { gl_Position = vec4(1.0); gl_PointSize = 2.0; v = c = vec2(f = 1); }"},
                        {kFragment, source.c_str()}}),
                  kToscOk)
            << log;
        const VOSK_METADATA_HWSHADER& hardware = Hardware(kFragment);
        EXPECT_EQ(hardware.fragment.inputFlags, c.inputFlags);
        EXPECT_EQ(hardware.fragment.barycentricMask, c.barycentrics);
        EXPECT_EQ(hardware.fragment.outputFlags, c.outputFlags);
        EXPECT_EQ(hardware.fragment.controlFlags, c.controlFlags);
        EXPECT_EQ(hardware.mayDiscard, c.discards);
        // The vertex shader feeds just what the fragment shader reads, and nothing lies on top of another.
        std::multiset<uint32_t> written, read;
        // Works on multisets, which keep a component that is added twice; a set would hide an
        // overlap.
        auto add = [](std::multiset<uint32_t>& components, uint32_t first, uint32_t count) {
            for (uint32_t i = 0; i < count; ++i) components.insert(first + i);
        };
        const VOSK_VERTEX_DATA& vertex = Hardware(kVertex).vertex;
        // An output's location counts vectors and an input's counts components, hence the factor:
        // two components at location 1 are 4 and 5.
        for (const VOSK_IO_SYMBOL& output : std::span(vertex.outputs, vertex.outputCount))
            add(written, 4 * output.location, output.componentCount);
        for (const VOSK_IO_SYMBOL& input : std::span(hardware.fragment.inputs, hardware.fragment.inputCount))
            add(read, input.componentLocation, input.componentCount);
        EXPECT_EQ(written, read);
        // Position and point size join only after the comparison, as they aren't among the
        // fragment shader's inputs.
        add(written, vertex.positionLocation, 4);
        add(written, vertex.pointSizeLocation, 1);
        // The set drops duplicates, so the sizes are equal only if no component is used twice.
        EXPECT_EQ(std::set(written.begin(), written.end()).size(), written.size());
    }
}

TEST_F(CompilerTest, StagesCarryTheirLayoutQualifiers) {
    constexpr char kPlain[] = "#version 320 es\nvoid main() { gl_Position = vec4(1.0); }";
    ASSERT_EQ(Link({{kVertex, kPlain},
                    {ToscStage::TessControl, "#version 320 es\nlayout(vertices = 5) out; void main() {}"},
                    {ToscStage::TessEvaluation,
                     "#version 320 es\nlayout(isolines, fractional_odd_spacing, cw) in; void main() {}"},
                    {ToscStage::Geometry,
                     "#version 320 es\nlayout(lines, invocations = 3) in; layout(triangle_strip, "
                     "max_vertices = 7) out;"
                     "void main() { gl_Position = vec4(1.0); gl_Layer = 1; EmitVertex(); }"},
                    {kFragment, "#version 320 es\nlayout(early_fragment_tests) in; void main() {}"}}),
              kToscOk)
        << log;
    const VOSK_TESS_CONTROL_DATA& control = Hardware(ToscStage::TessControl).tessControl;
    EXPECT_EQ(control.outputVertexCount, 5u);
    // The patch size counts units of four, the output size single ones; there must be room for all
    // five vertices.
    EXPECT_GE(4 * control.localPatchSize, 5 * control.outputSize);
    const VOSK_TESS_EVALUATION_DATA& evaluation = Hardware(ToscStage::TessEvaluation).tessEvaluation;
    EXPECT_EQ(evaluation.domain, VoskTessDomain::Isolines);
    EXPECT_EQ(evaluation.spacing, VoskTessSpacing::FractionalOdd);
    EXPECT_EQ(evaluation.clockwise, 1u);
    EXPECT_EQ(evaluation.outputPrimitive, VoskTessOutput::Lines);
    const VOSK_GEOMETRY_DATA& geometry = Hardware(ToscStage::Geometry).geometry;
    EXPECT_EQ(geometry.invocationCount, 3u);
    EXPECT_EQ(geometry.inputPrimitive, VoskGeometryInput::Lines);
    EXPECT_EQ(geometry.outputPrimitive, VoskGeometryOutput::TriangleStrip);
    EXPECT_EQ(geometry.maxOutputVertices, 7u);
    // Seven vertices with the four components of gl_Position need at least 28.
    EXPECT_GE(geometry.localPrimitiveSize, 7 * 4u);
    // Has to be an ASSERT, because the next line reads the first element.
    ASSERT_EQ(geometry.systemOutputCount, 1u);
    EXPECT_EQ(geometry.systemOutputs->flags, kVoskGeometryWritesLayer);
    EXPECT_EQ(Hardware(kFragment).fragment.controlFlags, kVoskFragmentEarlyTests);

    ASSERT_EQ(Link({{ToscStage::Compute,
                     "#version 310 es\nlayout(local_size_x = 8, local_size_z = 2) in; shared vec4 s[4]; "
                     "shared float f;"
                     "void main() { s[0] = vec4(f); barrier(); }"}}),
              kToscOk)
        << log;
    const VOSK_COMPUTE_DATA& compute = Hardware(ToscStage::Compute).compute;
    // The size in y isn't given in the shader and is 1 by default.
    EXPECT_EQ(std::vector(compute.localSize, compute.localSize + 3), (std::vector<uint32_t>{8, 1, 2}));
    // Four vec4 take 64 bytes and the float 4 more.
    EXPECT_EQ(compute.sharedMemorySize, 68u);
    EXPECT_TRUE(compute.controlFlags & kVoskComputeBarrier);
}

TEST_F(CompilerTest, AProgramAtTheLimitsFitsTheHardware) {
    // Eight mat4 inputs take 32 attributes, twice what the default limits allow, so this must come
    // before Link.
    limits[kToscLimitVertexAttribs] = 32;
    limits[kToscLimitFragmentUniformVectors] = 256;
    constexpr char kVertexSource[] =
        "#version 310 es\nin mat4 a, b, c, d, e, f, g, h; out vec4 v[31]; uniform vec4 u[256];"
        "void main() { gl_Position = a * b * c * d * e * f * g * h * u[gl_VertexID]; v[gl_InstanceID] = "
        "u[0]; }";
    constexpr char kFragmentSource[] =
        "#version 310 es\nprecision highp float; in vec4 v[31]; uniform vec4 w[256]; out vec4 o;"
        "void main() { o = v[30] + w[255] + gl_FragCoord; }";
    ASSERT_EQ(Link({{kVertex, kVertexSource}, {kFragment, kFragmentSource}}), kToscOk) << log;
    // The register count has 6 bits. The constant storage has 448 vectors, of which the stages in between
    // may take 48; what it doesn't hold needs the address of its buffer.
    int constants = 0;
    for (ToscStage stage : {kVertex, kFragment}) {
        // The count is in components, and the largest number that 6 bits hold is 63 vectors.
        EXPECT_LE(Hardware(stage).fullRegisters, 63 * 4u);
        EXPECT_FALSE(Hardware(stage).mappedConstantBuffers >> kVoskSlotDefaultUniforms & 1);
        // The highest constant is an index, so one more gives the count.
        constants += Hardware(stage).highestConstant + 1;
    }
    // 448 less the 48 for the stages in between. The two arrays alone would need 512, which is why
    // both stages have to read theirs from the buffer.
    EXPECT_LE(constants, 400);

    // The entry of the point coordinate copies the position's register: only on the position does that no
    // harm.
    ASSERT_EQ(Link({{kVertex, kVertexSource}}, {.separable = true}), kToscOk) << log;
    // Copied as a number, because the next Link replaces the program it comes from.
    uint32_t position = Hardware(kVertex).vertex.positionLocation;
    ASSERT_EQ(Link({{kFragment, "#version 310 es\nout lowp vec2 o; void main() { o = gl_PointCoord; }"}},
                   {.separable = true}),
              kToscOk);
    const VOSK_FRAGMENT_DATA& fragment = Hardware(kFragment).fragment;
    // Neither program knows the other, so this holds only if the position gets the place that a
    // fragment shader linked alone assumes, even in a vertex shader with 31 varyings.
    EXPECT_EQ(4 * fragment.pointCoordVector + fragment.pointCoordComponent, position);
}
