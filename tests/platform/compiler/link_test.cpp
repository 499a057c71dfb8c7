/*
 * Links small GLSL ES shaders and checks where attributes, uniforms, varyings and captured outputs
 * are placed, which extensions take effect, and which combinations of stages are refused. The
 * tests work through state in the fixture: entries of limits are set before Link or Compile, and
 * afterwards Symbols, Stage, Hardware and log describe the outcome of the latest call. Symbols
 * gives a list as text for exact comparison, while Hardware gives the records with registers and
 * components. Many of the expected failures stand beside a close variant that links, so the pair
 * marks where a rule begins to apply.
 */
#include <set>

#include "tests/harness/compilertest.h"

// c keeps 1 although 9 is asked for, and d gets its 2. The request of 0 for idle holds nothing
// back, since main never reads idle, so a takes 0. No attribute is called nobody, so 3 stays free
// too. b is a mat2 and needs two neighbouring locations, one for each column: 3 and 4.
TEST_F(CompilerTest, AttributesGetTheLocationsAskedFor) {
    constexpr char kSource[] =
        "#version 300 es\n"
        "in vec4 a; in mat2 b; layout(location = 1) in vec4 c; in vec4 d; in vec4 idle;"
        "void main() { gl_Position = a + c + d; gl_Position.xy *= b; }";
    // The shader's own location wins; the rest goes around what is taken.
    ASSERT_EQ(Link({{kVertex, kSource}, {kFragment, "#version 300 es\nvoid main() {}"}},
                   {.attributes = {{"d", 2}, {"c", 9}, {"idle", 0}, {"nobody", 3}}}),
              kToscOk)
        << log;
    EXPECT_EQ(Symbols(kVertex, kToscListInputs), "a vec4 @0\nb mat2 @3\nc vec4 @1\nd vec4 @2\n");
    // Keyed by location, so two inputs at the same location would collapse into one entry and the
    // size would fall short of 5: a, c and d give 0, 1 and 2, the columns of b give 3 and 4.
    std::map<uint32_t, uint32_t> registers;
    const VOSK_VERTEX_DATA& vertex = Hardware(kVertex).vertex;
    for (uint32_t i = 0; i < vertex.inputCount; ++i)
        registers[vertex.inputs[i].location] = vertex.inputs[i].reg;
    EXPECT_EQ(registers.size(), 5u);  // one for each location, also of the matrix

    // Two attributes may share a location in the first version of the language only.
    std::vector<std::pair<const char*, uint32_t>> same = {{"a", 4}, {"b", 4}};
    constexpr char kVertex1[] = "attribute vec4 a; attribute vec4 b; void main() { gl_Position = a + b; }";
    EXPECT_EQ(Link({{kVertex, kVertex1}, {kFragment, "void main() {}"}}, {.attributes = same}), kToscOk);
    // With kSource these requests put a at 4 and the two columns of b at 4 and 5, and the overlap
    // at 4 must make the link fail.
    EXPECT_EQ(
        Link({{kVertex, kSource}, {kFragment, "#version 300 es\nvoid main() {}"}}, {.attributes = same}),
        kToscLinkFailed);
}

// The stages share one set of locations, and a layout in one stage also holds for the other. b
// declares 3 in the vertex shader only, yet the fragment shader reports 3 as well. The unused idle
// holds 0 by its layout, so a, which declares nothing, gets 1.
TEST_F(CompilerTest, UniformsKeepDeclaredLocationsAndBindings) {
    ASSERT_EQ(
        Link({{kVertex,
               "#version 310 es\nuniform vec4 a; layout(location = 3) uniform vec2 b[2];"
               "layout(binding = 4) uniform U { vec4 u; }; void main() { gl_Position = a + b[1].xyxy + u; }"},
              {kFragment,
               "#version 310 es\nprecision highp float; uniform vec2 b[2]; layout(location = 0) uniform "
               "float idle;"
               "layout(binding = 5) uniform sampler2D s[3]; uniform U { vec4 u; }; out vec4 o;"
               "void main() { o = b[0].xyxy * texture(s[2], b[1]) + u; }"}}),
        kToscOk)
        << log;
    EXPECT_EQ(Symbols(kVertex, kToscListDefaultUniforms),
              "a vec4 @1 offset 0 size 16\nb[2] vec2 @3 offset 16 size 16\n");
    // Offsets count within one stage: b starts at 0 here but at 16 in the vertex stage, where a
    // comes first. idle has a location but no storage, because nothing reads it.
    EXPECT_EQ(Symbols(kFragment, kToscListDefaultUniforms),
              "b[2] vec2 @3 offset 0 size 16\nidle float @0 unused\n");
    // Three samplers in an array need three locations in a row. With 0, 1, 3 and 4 taken, the gap
    // at 2 is too small, so s starts at 5. The binding of 5 is a separate number that comes from
    // the layout.
    EXPECT_EQ(Symbols(kFragment, kToscListSamplers), "s[3] sampler2D @5 binding 5\n");
    EXPECT_EQ(Stage(kFragment)->symbols[kToscListSamplers][0].bindingStep, 1);
    // Only the vertex shader gives U its binding of 4; the fragment shader must report the same
    // one.
    for (ToscStage stage : {kVertex, kFragment}) {
        EXPECT_NE(Symbols(stage, kToscListUniformBlocks).find("U struct binding 4"), std::string::npos);
    }
}

// They leave one component of 12 vectors free.
TEST_F(CompilerTest, VaryingsArePackedIntoVectors) {
    // The components add up to 1 + 2 + 3 + 2 + 8 + 12 + 6 + 9 + 4 = 47, out of 48 in 12 vectors.
    // Eleven vectors hold 44, so no packing can make them fit. The first declaration has no DIR of
    // its own because declare() puts one in front.
    const std::string declarations =
        " float i; DIR float h[2]; DIR float g[3]; DIR vec2 f; DIR vec2 e[4]; DIR vec2 d[6]; DIR mat2x3 c;"
        "DIR mat3 b; DIR vec4 a;";
    auto declare = [&](const std::string& direction) {
        return "#version 300 es\nprecision highp float;\n#define DIR " + direction + "\nDIR" + declarations;
    };
    // The fragment shader reads something of each varying, so none of them can be dropped as
    // unused, which would make the program fit into fewer vectors.
    const std::string vertex = declare("out") + "void main() { gl_Position = a; }",
                      fragment = declare("in") +
                                 "out vec4 o; void main() { o = vec4(i, h[0], g[0], 1) + a;"
                                 "  o.xy += f + e[0] + d[0]; o.xyz += c[0] + b[0]; }";
    // The limit has to be set before Link; the sources stay the same, so the limit alone decides
    // the result.
    for (uint32_t vectors : {12, 11}) {
        limits[kToscLimitVaryingVectors] = vectors;
        EXPECT_EQ(Link({{kVertex, vertex.c_str()}, {kFragment, fragment.c_str()}}),
                  vectors == 12 ? kToscOk : kToscLinkFailed)
            << log;
    }
}

// The programs differ by one element of c, which puts the edge between 64 and 65. Both read c[63]
// as the highest index, so the failure with 65 shows that an array counts with its declared length
// and not just up to the last element used.
TEST_F(CompilerTest, SingleUniformsFillWhatPairsLeave) {
    for (const std::string singles : {"64", "65"}) {
        const std::string source = "precision highp float; uniform vec2 a[32], b[32]; uniform float c[" +
                                   singles + "]; void main() { gl_FragColor = vec4(a[31], b[31]) * c[63]; }";
        EXPECT_EQ(Link({{kVertex, "void main() {}"}, {kFragment, source.c_str()}}),
                  singles == "64" ? kToscOk : kToscLinkFailed)
            << log;
    }
}

// Captured outputs are laid out in the order of the request, not of the declarations, and an array
// without an index expands into its elements. Interleaved, b gives 3 floats at 0 and 3 at 12, the
// point size 1 at 24 and a 2 at 28, so the stride is 28 + 8 = 36 bytes. Separately, each output
// has its own buffer and starts at 0, with strides of 16 and 12. The fragment shader doesn't read
// b, so capture alone must keep it alive.
TEST_F(CompilerTest, TransformFeedbackTakesTheOutputsInOrder) {
    const std::vector<Source> sources = {
        {kVertex,
         "#version 300 es\nin vec4 p; out vec2 a; out vec3 b[2]; out float idle;"
         "void main() { gl_Position = p; gl_PointSize = 1.0; a = p.xy; b[0] = b[1] = p.xyz; idle = 1.0; }"},
        {kFragment,
         "#version 300 es\nprecision highp float; in vec2 a; out vec4 o; void main() { o = a.xyxy; }"}};
    struct Case {
        bool interleaved;
        std::vector<const char*> outputs;
        std::vector<VOSK_SO_ELEMENT> elements;  // without the vector
        std::vector<uint32_t> strides;
    };
    const Case cases[] = {
        {true,
         {"b", "gl_PointSize", "a"},
         {{0, 0, 0, 3, 0, 0}, {0, 0, 0, 3, 0, 12}, {0, 0, 0, 1, 0, 24}, {0, 0, 0, 2, 0, 28}},
         {36}},
        {false, {"gl_Position", "b[1]"}, {{0, 0, 0, 4, 0, 0}, {0, 0, 0, 3, 1, 0}}, {16, 12}},
    };
    for (const Case& c : cases) {
        ASSERT_EQ(Link(sources, {.xfbInterleaved = c.interleaved, .xfbVaryings = c.outputs}), kToscOk) << log;
        const VOSK_METADATA_KESTRIX_SO_DATA& xfb = Hardware(kVertex).vertex.xfb;
        // The counts are asserted first because the loops below index the records by the sizes of
        // the expected lists.
        ASSERT_EQ(xfb.elementCount, c.elements.size());
        ASSERT_EQ(xfb.bufferCount, c.strides.size());
        for (size_t i = 0; i < c.elements.size(); ++i) {
            EXPECT_EQ(xfb.elements[i].componentCount, c.elements[i].componentCount) << i;
            EXPECT_EQ(xfb.elements[i].buffer, c.elements[i].buffer) << i;
            EXPECT_EQ(xfb.elements[i].offset, c.elements[i].offset) << i;
        }
        for (size_t i = 0; i < c.strides.size(); ++i) EXPECT_EQ(xfb.buffers[i].stride, c.strides[i]);
        // Each captured vector is one that the stage writes: a varying, the position or the point size.
        const VOSK_VERTEX_DATA& vertex = Hardware(kVertex).vertex;
        // The locations of the position and the point size count components, so dividing by 4
        // gives the vector; the locations of the other outputs are vectors already.
        std::set<uint32_t> written = {vertex.positionLocation / 4, vertex.pointSizeLocation / 4};
        for (uint32_t i = 0; i < vertex.outputCount; ++i) written.insert(vertex.outputs[i].location);
        for (uint32_t i = 0; i < xfb.elementCount; ++i) EXPECT_TRUE(written.count(xfb.elements[i].reg)) << i;
    }
}

// Programs with single stages meet in a pipeline: both come to the same places for what they share.
TEST_F(CompilerTest, SeparateProgramsFitTogether) {
    constexpr char kProducer[] =
        "#version 310 es\nin vec4 p; out vec3 z; out vec2 a; layout(location = 2) out vec4 l;"
        "void main() { gl_Position = p; z = p.xyz; a = p.xy; l = p; }";
    ASSERT_EQ(Link({{kVertex, kProducer}}, {.separable = true}), kToscOk) << log;
    // The copy takes over the pointers of the first program, and clearing result leaves producer
    // as their only holder while Link fills result again. They are released at the end of the
    // test.
    TOSC_LINKPROGRAM_RESULT producer = result;
    // Maps each vector that the producer writes to its number of components, for comparison with
    // the consumers' inputs.
    std::map<uint32_t, uint32_t> components;
    for (uint32_t i = 0; i < producer.hwShaders[0]->hardware->vertex.outputCount; ++i) {
        const VOSK_IO_SYMBOL& output = producer.hwShaders[0]->hardware->vertex.outputs[i];
        components[output.location] = output.componentCount;
    }
    result = {};

    struct Case {
        const char* source;
        int status;
    };
    // The first consumer matches l by its location 2 although it calls it other, and matches a and
    // z by name in another order. The refused ones, in turn, leave out l, give a another
    // precision, declare l without its location, give a another type, and read an m that nobody
    // writes. Unused inputs count too: two of the refused shaders have an empty main.
    const Case cases[] = {
        {"#version 310 es\nprecision highp float; in vec2 a; layout(location = 2) in vec4 other; in vec3 z; "
         "out vec4 o;"
         "void main() { o = other + vec4(z, a.x); }",
         kToscOk},
        {"#version 310 es\nprecision highp float; in vec2 a; layout(location = 2) in vec4 l; in vec3 z;"
         "out vec4 o; void main() { o = l; }",  // the others have their places all the same
         kToscOk},
        {"#version 310 es\nprecision highp float; in vec2 a; in vec3 z; out vec4 o;"
         "void main() { o = vec4(z, a.x); }",
         kToscValidationFailed},
        {"#version 310 es\nprecision highp float; in mediump vec2 a; layout(location = 2) in vec4 l; in vec3 "
         "z;"
         "void main() {}",
         kToscValidationFailed},
        {"#version 310 es\nprecision highp float; in vec2 a; in vec4 l; in vec3 z; void main() {}",
         kToscValidationFailed},
        {"#version 310 es\nprecision highp float; in vec3 a; out vec4 o; void main() { o = a.xyzx; }",
         kToscValidationFailed},
        {"#version 310 es\nprecision highp float; in vec3 m; out vec4 o; void main() { o = m.xyzx; }",
         kToscValidationFailed},
    };
    for (const Case& c : cases) {
        // Each consumer has to link on its own, even one that doesn't fit the producer; the
        // mismatch only shows when the two programs are validated together.
        ASSERT_EQ(Link({{kFragment, c.source}}, {.separable = true}), kToscOk) << log;
        const TOSC_LINKPROGRAM_RESULT* programs[] = {&producer, &result};
        TOSC_VALIDATEPROGRAM_RESULT validation{};
        EXPECT_EQ(TOSCValidateProgram(context, 2, programs, &validation), c.status) << c.source;
        // There is a log exactly when validation fails.
        EXPECT_EQ(!validation.infoLog, c.status == kToscOk);
        freeTOSCMetaDataInfoLog(&freeRecord, validation.infoLog);
        if (c.status != kToscOk) continue;
        const VOSK_FRAGMENT_DATA& fragment = Hardware(kFragment).fragment;
        for (uint32_t i = 0; i < fragment.inputCount; ++i) {
            const VOSK_IO_SYMBOL& input = fragment.inputs[i];
            // An input is placed by component, so dividing by 4 gives its vector. A vector the
            // producer doesn't write reads as 0 from the map, which differs from the count of any
            // real input.
            EXPECT_EQ(components[input.componentLocation / 4], input.componentCount) << i;
        }
    }
    freeTOSCLinkResult(&freeRecord, &producer);
}

TEST_F(CompilerTest, ExtensionsFollowTheClient) {
    constexpr char kDerivatives[] =
        "#extension GL_OES_standard_derivatives : enable\nvarying mediump float v;"
        "void main() {\n#ifdef GL_OES_standard_derivatives\ngl_FragColor = vec4(dFdx(v));\n#endif\n}";
    // Without the feature the enable directive only warns and the macro stays undefined, so the
    // preprocessor removes the call of dFdx and the shader still compiles. With the feature the
    // same source must leave the log empty.
    limits[kToscFeatureStandardDerivatives] = 0;
    EXPECT_FALSE(Compile({kFragment, kDerivatives}).empty()) << log;  // the shader does without
    EXPECT_NE(log.find("WARNING"), std::string::npos) << log;
    limits[kToscFeatureStandardDerivatives] = 1;
    EXPECT_FALSE(Compile({kFragment, kDerivatives}).empty()) << log;
    EXPECT_EQ(log, "");
    // One that isn't offered brings no others with it.
    limits[kToscFeatureAndroidExtensionPack] = 0;
    // The pack includes GL_EXT_gpu_shader5, which makes precise a keyword. The variable of that
    // name compiles only as long as the refused pack hasn't switched that extension on.
    EXPECT_NE(Compile({kFragment,
                       "#version 310 es\n#extension GL_ANDROID_extension_pack_es31a : enable\n"
                       "void main() { int precise = 1; }"}),
              "")
        << log;
    // One that is newer than the shader, or unknown, may be enabled.
    constexpr char kUnknown[] =
        "#extension GL_EXT_clip_cull_distance : enable\n#extension GL_EXT_mesh_shader : enable\n"
        "void main() {}";
    for (const ToscStage stage : {kVertex, kFragment}) {
        EXPECT_NE(Compile({stage, kUnknown}), "") << log;
        EXPECT_NE(log.find("WARNING"), std::string::npos) << log;
    }

    // The require inside the skipped #ifdef must have no effect, and naming an extension twice
    // must do no harm. num_views is a layout qualifier whose value may come from a macro, yet it
    // remains usable as the name of a variable.
    const Source vertex = {
        kVertex,
        "#version 310 es\n#ifdef ABSENT\n#extension GL_EXT_clip_cull_distance : require\n#endif\n"
        "#extension GL_EXT_clip_cull_distance : enable\n#extension GL_EXT_clip_cull_distance : require\n"
        "#extension GL_OVR_multiview2 : require\n#define VIEWS 2u\n"
        "layout(num_views = VIEWS) in; in vec4 p; void main() { int num_views = 7;"
        "  gl_Position = p; gl_ClipDistance[0] = gl_ClipDistance[4] = p.x * float(gl_ViewID_OVR); }"};
    const Source fragment = {kFragment,
                             "#version 310 es\n#extension GL_EXT_shader_framebuffer_fetch : require\n"
                             "#extension GL_TOVN_shader_framebuffer_fetch_noncoherent : disable\n"
                             "#extension GL_KHR_blend_equation_advanced : require\n"
                             "layout(blend_support_screen) out; layout(location = 1) inout highp vec4 o;"
                             "void f(inout highp vec4 v) { v += 1.0; } void main() { f(o); }"};
    ASSERT_EQ(Link({vertex, fragment}), kToscOk) << log;
    EXPECT_EQ(Stage(kVertex)->stage.viewCount, 2u);
    // The highest index written is 4, so the array has five distances: they fill one vector of
    // four and begin a second. The mask has the five bits 0 to 4, including 1 to 3, which the
    // shader doesn't write.
    EXPECT_EQ(Hardware(kVertex).vertex.clip.slotCount, 2u);
    EXPECT_EQ(Hardware(kVertex).vertex.clip.clipMask, 0x1Fu);
    const TOSC_METADATA_HWSHADER& record = *Stage(kFragment);
    // The shader declares no sampler, yet the list has two entries: the first is the fetch of the
    // inout output, with that output's location 1, and the second carries the blend equations.
    ASSERT_EQ(record.symbolCounts[kToscListSamplers], 2u);
    const TOSC_GLSL_SYMBOL& fetch = record.symbols[kToscListSamplers][0];
    EXPECT_EQ(fetch.flags & (kToscSymbolFramebufferFetch | kToscSymbolFetchLocation),
              kToscSymbolFramebufferFetch | kToscSymbolFetchLocation);
    EXPECT_EQ(fetch.location, 1);
    EXPECT_EQ(fetch.fetchSlot, 0);
    EXPECT_EQ(record.symbols[kToscListSamplers][1].blendEquations, 2u);
    EXPECT_EQ(record.stage.flags, kToscStageAdvancedBlending);
}

TEST_F(CompilerTest, StagesAgreeOnBlocksAndInvariance) {
    struct Case {
        const char *version, *vertex, *fragment;
        bool links;
    };
    // In the first five cases int is highp by default in the vertex stage but mediump in the
    // fragment stage, hence the explicit highp. Blocks of one name must both have an instance name
    // or both lack it, though the names may differ. Without instance names members are global, so
    // x in two different blocks clashes; an instance name on one side resolves that. For varyings,
    // an invariant input needs an invariant output, but not the other way round.
    const Case cases[] = {
        {"310 es", "buffer B { int x; } one;", "buffer B { highp int x; } other;", true},
        {"310 es", "buffer B { int x; } one;", "buffer B { highp int x; };", false},
        {"310 es", "buffer A { int x; };", "buffer B { highp int x; };", false},
        {"310 es", "buffer A { int x; } a;", "buffer B { highp int x; };", true},
        {"300 es", "uniform A { int x; };", "uniform B { highp int x; };", false},
        {"100", "#pragma STDGL invariant(all)\nvarying vec4 v;", "invariant varying highp vec4 v;", true},
        {"100", "#pragma STDGL invariant(all)\nvarying vec4 v;", "varying highp vec4 v;", true},
        {"100", "varying vec4 v;", "invariant varying highp vec4 v;", false},
    };
    for (const Case& c : cases) {
        auto source = [&](const char* declarations) {
            return std::string("#version ") + c.version + "\n" + declarations + " void main() {}";
        };
        // The strings from source() live until the end of this whole expression, so their pointers
        // are valid throughout the call of Link.
        EXPECT_EQ(Link({{kVertex, source(c.vertex).c_str()}, {kFragment, source(c.fragment).c_str()}}),
                  c.links ? kToscOk : kToscLinkFailed)
            << c.vertex << c.fragment << log;
    }
    EXPECT_EQ(Compile({kFragment, "#version 300 es\n#pragma STDGL invariant(all)\nvoid main() {}"}), "");
}

// In version 100 layout isn't a keyword, so here it serves as a qualifier in one declaration and
// as the name of a uniform in the next; the parser has to tell them apart by position.
TEST_F(CompilerTest, TheFetchedColourCanBeGivenAPrecision) {
    ASSERT_EQ(Link({{kVertex, "void main() {}"},
                    {kFragment,
                     "#extension GL_EXT_shader_framebuffer_fetch : require\n"
                     "#extension GL_TOVN_shader_framebuffer_fetch_noncoherent : disable\n"
                     "layout(noncoherent) highp vec4 gl_LastFragData[gl_MaxDrawBuffers];\n"
                     "uniform highp vec4 layout;\n"
                     "void main() { gl_FragColor = gl_LastFragData[0] + layout; }"}}),
              kToscOk)
        << log;
    // The one entry is the fetch: reading gl_LastFragData adds it, while the vec4 uniform belongs
    // to another list.
    ASSERT_EQ(Stage(kFragment)->symbolCounts[kToscListSamplers], 1u);
    EXPECT_TRUE(Stage(kFragment)->symbols[kToscListSamplers][0].flags & kToscSymbolFramebufferFetch);
}

TEST_F(CompilerTest, TheFetchedStencilIsAnInteger) {
    // The version is put in front of both shaders, as #version must come before everything else
    // and both stages must agree on it.
    for (const std::string version : {"#version 100\n", "#version 300 es\n"}) {
        const std::string vertex = version + "void main() {}",
                          fragment = version +
                                     "#extension GL_ARM_shader_framebuffer_fetch_depth_stencil : require\n"
                                     "lowp int gl_LastFragStencilARM;"
                                     "void main() { if (gl_LastFragStencilARM > 7) discard; }";
        ASSERT_EQ(Link({{kVertex, vertex.c_str()}, {kFragment, fragment.c_str()}}), kToscOk) << log;
        // The type must be int and not a vector as for colours, and the entry has neither a
        // location nor a binding.
        EXPECT_EQ(Symbols(kFragment, kToscListSamplers), "gl_LastFragStencilARM int\n");
    }
}
