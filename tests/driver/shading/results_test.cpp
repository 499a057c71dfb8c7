// What shaders leave behind, beside a plain colour.

#include <cstring>

#include "tests/driver/shading/shadingtest.h"

namespace {

using Words = std::vector<uint32_t>;

// Checks what drawing and dispatching leave in the frame, in buffers, in images and in query
// results. Tests for buffers bind zeros with BindZeros, run the shader, and read back through
// Contents, whose barrier makes the writes visible. Contents names only a target and so reads the
// buffer bound there last, which makes the order of the bindings matter. Tests that depend on the
// frame being split into bins restart with kBinned before they create anything, the others keep
// the usual setup.
class ResultsTest : public ShadingTest {
protected:
    // Large enough for several bins.
    static inline const GlSetup kBinned = {.width = 600, .height = 400};

    static void BindZeros(GLenum target, GLuint index, size_t words) {
        NewIndexedBuffer(target, index, Words(words));
    }
    static Words Contents(GLenum target, size_t words) {
        glMemoryBarrier(GL_ALL_BARRIER_BITS);
        return ReadBuffer<uint32_t>(target, words);
    }
};

// (0.8, 0.4, 0.2) at half opacity over the opaque (0.2, 0.4, 0.6).
TEST_F(ResultsTest, AdvancedEquationsBlendInTheShader) {
    struct Case {
        GLenum equation;
        Rgba expected;
    };
    // Advanced equations expect colours multiplied by their alpha: (.8, .4, .2) * .5 is (.4, .2,
    // .1).
    UseFragmentShader(
        "layout(blend_support_all_equations) out; out vec4 c; void main() { c = vec4(.4, .2, .1, .5); }");
    glEnable(GL_BLEND);
    // Half of an advanced result comes from the equation and half from the backdrop: for
    // GL_MULTIPLY, red is .8 * .2 * .5 + .2 * .5 = .18, which is 46. GL_FUNC_ADD goes by the
    // default factors, which keep the source alone.
    for (const Case& c : {Case{GL_MULTIPLY, {46, 71, 92, 255}},
                          {GL_OVERLAY, {66, 92, 122, 255}},
                          {GL_COLORDODGE, {153, 136, 172, 255}},
                          {GL_SOFTLIGHT, {70, 96, 135, 255}},
                          {GL_HSL_HUE, {98, 90, 98, 255}},
                          {GL_HSL_LUMINOSITY, {68, 119, 170, 255}},
                          {GL_FUNC_ADD, {102, 51, 26, 128}}}) {
        // The backdrop takes part in the result, so it has to be restored before each equation.
        Clear({51, 102, 153, 255});
        glBlendEquation(c.equation);
        DrawQuad();
        EXPECT_TRUE(PixelsAre(Whole(), c.expected, 1)) << std::hex << c.equation;
    }
}

TEST_F(ResultsTest, FragmentsFetchTheirOwnPixel) {
    Restart(kBinned);
    glEnable(GL_DEPTH_TEST);
    Clear(kBlue);
    glClear(GL_DEPTH_BUFFER_BIT);
    // Leaves a depth below .8 in the rectangle, while the pixels around it keep the cleared 1.
    DrawRect({250, 150, 340, 240}, kRed, 0.5f);
    // `c` is inout and starts with the colour the pixel already has; shade changes its green
    // alone. So red turns yellow inside the rectangle, and blue stays blue outside. ABSENT is not
    // defined, so the preprocessor has to choose the end of the parameter list in the middle of
    // it.
    UseFragmentShader(
        "#version 320 es\n#extension GL_EXT_shader_framebuffer_fetch : require\n"
        "#extension GL_ARM_shader_framebuffer_fetch_depth_stencil : require\n"
        "#define INOUT inout\nINOUT lowp vec4 c;\n"
        "void shade(\n#ifdef ABSENT\n float green, inout lowp vec4 d)\n#else\n inout lowp vec4 d)\n#endif\n"
        "{ d.g = float(gl_LastFragDepthARM < .8); } void main() { shade(c); }");
    DrawQuad();
    EXPECT_TRUE(PixelsAre({250, 150, 340, 240}, kYellow, kBlue));
}

TEST_F(ResultsTest, YuvBecomesRed) {
    // itu_601 has luma start at 16 / 255 and chroma centred on 128 / 255. Red is about 1.164 *
    // (.32 - .063) + 1.596 * (.939 - .502) = .997, hence the tolerance of 1.
    UseFragmentShader(
        "#version 320 es\n#extension GL_EXT_YUV_target : require\nout mediump vec4 o;"
        "void main() { o = vec4(yuv_2_rgb(vec3(.32, .352, .939), itu_601), 1); }");
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kRed, 1));
}

// Once for each fragment: neither helper invocations nor discarded ones write.
TEST_F(ResultsTest, FragmentsWriteCountersBuffersAndImages) {
    // The counters start at byte 4, so counters[1] is the third word.
    BindZeros(GL_ATOMIC_COUNTER_BUFFER, 1, 3);
    // `rest` is aligned to 8 bytes, so 36 - 8 = 28 bytes remain for it. They hold three whole
    // elements, and rest.length() is 3.
    BindZeros(GL_SHADER_STORAGE_BUFFER, 2, 9);
    const GLuint image = BindNewTexture(GL_TEXTURE_2D);
    glTexStorage2D(GL_TEXTURE_2D, 1, GL_R32UI, 40, 2);
    // glTexStorage2D leaves the texels undefined, but the sum has to start from 0.
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 40, 2, GL_RED_INTEGER, GL_UNSIGNED_INT, Words(80).data());
    glBindImageTexture(3, image, 0, GL_FALSE, 0, GL_READ_WRITE, GL_R32UI);
    const std::string declarations =
        "layout(binding = 1, offset = 4) uniform atomic_uint counters[2];"
        "layout(std430, binding = 2) buffer B { uint sum; uvec2 rest[]; };"
        "layout(r32ui, binding = 3) uniform highp uimage2D image;";
    UseFragmentShader(
        declarations +
        "void main() { float step = dFdx(gl_FragCoord.x); if (gl_FragCoord.y > 4.) discard;"
        "  atomicCounterIncrement(counters[1]); atomicAdd(sum, uint(step) * uint(rest.length()));"
        "  imageAtomicAdd(image, imageSize(image) - 1, 2u); }");
    // Covers rows and columns 1 to 5. Rows 4 and 5 are discarded, as 4.5 > 4, which leaves 5 * 3 =
    // 15 fragments. The odd borders cut through the 2 by 2 groups that dFdx needs, so helper
    // invocations run as well.
    glViewport(1, 1, 5, 5);
    DrawQuad();
    EXPECT_EQ((Words{0, 0, 15}), Contents(GL_ATOMIC_COUNTER_BUFFER, 3));
    // The step is 1 and the length 3, so 15 fragments add 45.
    EXPECT_EQ(Words{45}, Contents(GL_SHADER_STORAGE_BUFFER, 1));
    glViewport(0, 0, setup.width, setup.height);
    // 15 fragments added 2 to the last texel, and a load outside the image gives 0. The barrier in
    // Contents covers the image writes too.
    EXPECT_TRUE(Holds(declarations,
                      "imageLoad(image, ivec2(39, 1)).x == 30u && imageLoad(image, ivec2(40, 0)).x == 0u"));
}

// As many as are announced, whatever vectors they would fill.
TEST_F(ResultsTest, ComputeShadersHaveTheirUniformComponents) {
    // `b` takes three components, and the elements of `a` one each.
    const GLint count = Integer(GL_MAX_COMPUTE_UNIFORM_COMPONENTS) - 3;
    for (const GLint size : {count, count + 1}) {
        const std::string text =
            "#version 310 es\nlayout(local_size_x = 1) in; const int size = " + std::to_string(size) +
            "; uniform uint a[size]; uniform uvec3 b;"
            "layout(std430, binding = 0) buffer B { uint sum; };"
            "void main() { sum = b.z; for (int i = 0; i < size; ++i) sum += a[i]; }";
        const char* source = text.c_str();
        const GLuint program = glCreateShaderProgramv(GL_COMPUTE_SHADER, 1, &source);
        GLint linked = 0;
        glGetProgramiv(program, GL_LINK_STATUS, &linked);
        // The first size has to link; the second is one component too many and has to fail.
        ASSERT_EQ(linked, size == count);
        if (!linked) continue;
        glUseProgram(program);
        glUniform1uiv(glGetUniformLocation(program, "a"), size, Words(size, 2).data());
        glUniform3ui(glGetUniformLocation(program, "b"), 0, 0, 5);
        BindZeros(GL_SHADER_STORAGE_BUFFER, 0, 1);
        glDispatchCompute(1, 1, 1);
        EXPECT_EQ(Contents(GL_SHADER_STORAGE_BUFFER, 1), Words{2 * GLuint(size) + 5});
    }
}

TEST_F(ResultsTest, SeparateProgramsKeepTheirStorageBlocksApart) {
    const char* sources[] = {
        "#version 310 es\nlayout(location = 0) in vec4 position; layout(binding = 0) buffer A { int a; };"
        "void main() { gl_Position = position; a = 5; }",
        "#version 310 es\nlayout(binding = 1) buffer B { int b; }; void main() { b = 7; }"};
    const GLuint pipeline = Gen(glGenProgramPipelines);
    // The pipeline is used only while no program is current through glUseProgram.
    glBindProgramPipeline(pipeline);
    glUseProgramStages(pipeline, GL_VERTEX_SHADER_BIT,
                       glCreateShaderProgramv(GL_VERTEX_SHADER, 1, &sources[0]));
    glUseProgramStages(pipeline, GL_FRAGMENT_SHADER_BIT,
                       glCreateShaderProgramv(GL_FRAGMENT_SHADER, 1, &sources[1]));
    // Index 0 is bound last, so Contents reads the buffer of A. A 7 there would mean that B had
    // taken its place.
    BindZeros(GL_SHADER_STORAGE_BUFFER, 1, 1);
    BindZeros(GL_SHADER_STORAGE_BUFFER, 0, 1);
    DrawQuad();
    EXPECT_EQ(Contents(GL_SHADER_STORAGE_BUFFER, 1), Words{5});
}

// Once, however many bins there are, and only whole primitives.
TEST_F(ResultsTest, VerticesAreStreamedOutAndCounted) {
    Restart(kBinned);
    GLuint program = BuildProgram(
        "flat out int id; void main() { id = gl_VertexID + 100 * gl_InstanceID;"
        "  gl_Position = vec4(gl_VertexID & 1, gl_VertexID >> 1 & 1, 0, 1); }",
        Judge("", "true"));
    const char* captured = "id";
    // Takes effect at the next link, hence the second glLinkProgram.
    glTransformFeedbackVaryings(program, 1, &captured, GL_INTERLEAVED_ATTRIBS);
    glLinkProgram(program);
    glUseProgram(program);
    // Three triangles take 9 of the 11 words. The fourth would need 12 and is left out whole.
    BindZeros(GL_TRANSFORM_FEEDBACK_BUFFER, 0, 11);
    Clear(kBlue);
    // The queries are nested, so both count the same draw: two instances of two triangles.
    GLuint generated, written = QueryAround(GL_TRANSFORM_FEEDBACK_PRIMITIVES_WRITTEN, [&] {
                          generated = QueryAround(GL_PRIMITIVES_GENERATED, [&] {
                              glBeginTransformFeedback(GL_TRIANGLES);
                              glDrawArraysInstanced(GL_TRIANGLE_STRIP, 4, 4, 2);
                              glEndTransformFeedback();
                          });
                      });
    // The strip starts at vertex 4. Its second triangle is written as 6, 5, 7 to keep the winding,
    // and the second instance adds 100.
    EXPECT_EQ((Words{4, 5, 6, 6, 5, 7, 104, 105, 106, 0, 0}), Contents(GL_TRANSFORM_FEEDBACK_BUFFER, 11));
    EXPECT_EQ(3u, written);
    EXPECT_EQ(4u, generated);
    EXPECT_TRUE(PixelsAre({300, 200, 300, 200}, kGreen, kBlue));
}

TEST_F(ResultsTest, OnlySamplesThatPassAreCounted) {
    glEnable(GL_DEPTH_TEST);
    glClearDepthf(0.5f);
    auto passes = [&](const std::string& body, float z) {
        UseFragmentShader("out vec4 c; void main() { c = vec4(1);" + body + "}");
        // An earlier quad may have written its depth, so .5 is restored before each count.
        glClear(GL_DEPTH_BUFFER_BIT);
        return QueryAround(GL_ANY_SAMPLES_PASSED, [&] { DrawQuad(z); });
    };
    // z = -.5 gives a depth of .25, which is less than .5. z = 0 gives .5 itself, which fails
    // under the default GL_LESS.
    EXPECT_TRUE(passes("", -0.5f));
    EXPECT_FALSE(passes("", 0));
    EXPECT_FALSE(passes("discard;", -0.5f));
    EXPECT_TRUE(passes("gl_FragDepth = .25;", 0.5f));
    glEnable(GL_POLYGON_OFFSET_FILL);
    // Moves the quad nearer by the smallest step that is sure to matter, so that .5 now passes
    // against .5.
    glPolygonOffset(0, -1);
    EXPECT_TRUE(passes("", 0));
}

}  // namespace
