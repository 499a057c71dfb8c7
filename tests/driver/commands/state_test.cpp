/*
 * Sets context state through one call and reads it back through others, checking conversions,
 * clamping, per-buffer state and the strings that describe the driver. Refused calls are followed
 * by queries that show the old values still in place. Buffers filled with 77 reveal queries that
 * write too much or write when they should not. Some cases restart with other settings first, and
 * whatever they need is then set up after the restart.
 */
#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>
#include <functional>
#include <sstream>

#include "tests/harness/gltest.h"

namespace {

using StateTest = GlTest;

TEST_F(StateTest, WhatIsSetIsReadByEveryGetter) {
    // The rows run in order on one context, and rows with an empty setter read what earlier ones
    // left or the initial state. Inputs out of range are expected back as stored: stencil
    // reference 300 becomes 255, mask 0x1F0 keeps its low eight bits as 0xF0, and the scissor
    // width shrinks to 127 so that x plus width ends at INT_MAX. Changing the blend equation of
    // buffer 1 must not show in the plain query, which tells that of buffer 0.
    const struct {
        std::function<void()> set;
        GLenum name;
        std::vector<double> values;
    } cases[] = {
        {[] { glLineWidth(2.5f); }, GL_LINE_WIDTH, {2.5}},
        {[] { glPolygonOffset(-2.5f, 3); }, GL_POLYGON_OFFSET_FACTOR, {-2.5}},
        {[] { glCullFace(GL_FRONT); }, GL_CULL_FACE_MODE, {GL_FRONT}},
        {[] { glFrontFace(GL_CW); }, GL_FRONT_FACE, {GL_CW}},
        {[] { glViewport(-10, 20, 100, 0); }, GL_VIEWPORT, {-10, 20, 100, 0}},
        {[] { glScissor(INT_MAX - 127, 2, 1000, 4); }, GL_SCISSOR_BOX, {INT_MAX - 127, 2, 127, 4}},
        {[] { glDepthFunc(GL_GEQUAL); }, GL_DEPTH_FUNC, {GL_GEQUAL}},
        {[] { glDepthMask(GL_FALSE); }, GL_DEPTH_WRITEMASK, {0}},
        {[] { glColorMask(0, 7, 0, 1); }, GL_COLOR_WRITEMASK, {0, 1, 0, 1}},
        {[] { glBlendFuncSeparate(GL_ONE, GL_ONE, GL_DST_ALPHA, GL_ONE); },
         GL_BLEND_SRC_ALPHA,
         {GL_DST_ALPHA}},
        {[] { glBlendEquation(GL_MULTIPLY); }, GL_BLEND_EQUATION_ALPHA, {GL_MULTIPLY}},
        {[] { glBlendEquationSeparate(GL_MIN, GL_MAX); }, GL_BLEND_EQUATION_ALPHA, {GL_MAX}},
        {[] { glBlendEquationi(1, GL_MULTIPLY); }, GL_BLEND_EQUATION_ALPHA, {GL_MAX}},
        {[] { glStencilFuncSeparate(GL_BACK, GL_LESS, 300, ~0u); }, GL_STENCIL_BACK_REF, {255}},
        {[] {}, GL_STENCIL_BACK_VALUE_MASK, {255}},
        {[] {}, GL_STENCIL_FUNC, {GL_ALWAYS}},
        {[] { glStencilOp(GL_ZERO, GL_INCR, GL_INVERT); }, GL_STENCIL_BACK_PASS_DEPTH_FAIL, {GL_INCR}},
        {[] { glStencilMaskSeparate(GL_FRONT, 0x1F0); }, GL_STENCIL_WRITEMASK, {0xF0}},
        {[] { glSampleCoverage(2, GL_TRUE); }, GL_SAMPLE_COVERAGE_INVERT, {1}},
        {[] { glMinSampleShading(NAN); }, GL_MIN_SAMPLE_SHADING_VALUE, {0}},
        {[] { glPatchParameteri(GL_PATCH_VERTICES, 4); }, GL_PATCH_VERTICES, {4}},
        {[] { glPixelStorei(GL_UNPACK_SKIP_IMAGES, 3); }, GL_UNPACK_SKIP_IMAGES, {3}},
        {[] { glHint(GL_GENERATE_MIPMAP_HINT, GL_NICEST); }, GL_GENERATE_MIPMAP_HINT, {GL_NICEST}},
        {[] { glLogicOpAMD(GL_SET_AMD); }, GL_LOGIC_OP_MODE_AMD, {GL_SET_AMD}},
        {[] { glPrimitiveBoundingBox(1, 2, 3, 4, 5, 6, 7, 8); },
         GL_PRIMITIVE_BOUNDING_BOX,
         {1, 2, 3, 4, 5, 6, 7, 8}},
        {[] {}, GL_RED_BITS, {8}},
        {[] {}, GL_DEPTH_BITS, {24}},
        {[] {}, GL_DRAW_BUFFER0, {GL_BACK}},
        {[] {}, GL_MAX_COMBINED_TEXTURE_IMAGE_UNITS, {96}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.name);
        c.set();
        // The longest row has 8 values, so 9 elements leave one behind it as a guard.
        std::vector<GLboolean> booleans(9, 77);
        std::vector<GLfloat> floats(9, 77);
        std::vector<GLint> integers(9, 77);
        std::vector<GLint64> longs(9, 77);
        glGetBooleanv(c.name, booleans.data());
        glGetFloatv(c.name, floats.data());
        glGetIntegerv(c.name, integers.data());
        glGetInteger64v(c.name, longs.data());
        // Runs one step past the values on purpose: that element must still hold 77 in all four
        // buffers. Halves round away from zero for the integer getters, so 2.5 reads as 3 and -2.5
        // as -3.
        for (size_t i = 0; i <= c.values.size(); ++i) {
            const bool beyond = i == c.values.size();
            const double value = beyond ? 77 : c.values[i];
            EXPECT_EQ(booleans[i], beyond ? 77 : value != 0);
            EXPECT_EQ(floats[i], float(value));
            EXPECT_EQ(integers[i], std::llround(value));
            EXPECT_EQ(longs[i], std::llround(value));
        }
    }
}

TEST_F(StateTest, ColoursFillTheRangeOfIntegers) {
    glBlendColor(2, -1, 0, 0.5f);
    std::array<GLfloat, 4> given;
    glGetFloatv(GL_BLEND_COLOR, given.data());
    EXPECT_EQ(given, (std::array{2.0f, -1.0f, 0.0f, 0.5f}));
    std::array<GLint, 4> color;
    glGetIntegerv(GL_BLEND_COLOR, color.data());
    // For colours, integer queries map 1.0 to INT_MAX instead of rounding to 1. So 2 is clamped to
    // INT_MAX, -1 becomes -INT_MAX, and 0.5 gives 1073741823.5, rounded up. The float query above
    // returns the colour unclamped.
    EXPECT_EQ(color, (std::array{INT_MAX, -INT_MAX, 0, 1073741824}));
    glLineWidth(1.5f);
    glGetFixedvAMD(GL_LINE_WIDTH, color.data());
    // Fixed point has 16 fractional bits: 1.5 * 65536 = 98304.
    EXPECT_EQ(color[0], 98304);
    EXPECT_EQ(Integer(GL_MAX_SERVER_WAIT_TIMEOUT), INT_MAX);
}

TEST_F(StateTest, EachCapabilityIsASwitchOfItsOwn) {
    // The macro keeps only the name of each entry in the included list, so a capability added
    // there is covered without a change here. The ones written out by hand come in addition.
    std::vector<GLenum> all = {
        GL_BLEND,
        GL_CLIP_DISTANCE0_EXT,
        GL_CLIP_DISTANCE7_EXT,
        GL_FRAMEBUFFER_FETCH_NONCOHERENT_TOVN,
#define CAPABILITY(name, member, dirtyBits) name,
#include "ulx/context/ulxcapabilities.def"
    };
    // Some switches, such as GL_DITHER, start enabled. With all of them off, the one enabled in
    // each round must be the only one that reads as on, which exposes two capabilities sharing a
    // bit.
    for (GLenum capability : all) glDisable(capability);
    for (GLenum enabled : all) {
        glEnable(enabled);
        for (GLenum other : all) {
            EXPECT_EQ(glIsEnabled(other), other == enabled) << std::hex << enabled << " " << other;
            EXPECT_EQ(Integer(other), other == enabled);
        }
        glDisable(enabled);
    }
}

TEST_F(StateTest, DrawBuffersHaveBlendStateOfTheirOwn) {
    // The plain call sets the switch of all draw buffers, so it has to come before the one that
    // turns buffer 3 off.
    glEnable(GL_BLEND);
    glDisablei(GL_BLEND, 3);
    glBlendFunci(3, GL_DST_COLOR, GL_ONE);
    glColorMaskiEXT(3, 1, 0, 0, 0);
    // Looks at the first buffer, the changed one and the last of 8. Only buffer 3 may differ:
    // blending off, another source factor, and green no longer written.
    for (GLuint buffer : {0, 3, 7}) {
        GLint factor;
        GLboolean mask[4];
        glGetIntegeri_v(GL_BLEND_SRC_RGB, buffer, &factor);
        glGetBooleani_v(GL_COLOR_WRITEMASK, buffer, mask);
        EXPECT_EQ(glIsEnabledi(GL_BLEND, buffer), buffer != 3);
        EXPECT_EQ(factor, buffer == 3 ? GL_DST_COLOR : GL_ONE);
        EXPECT_EQ(mask[1], buffer != 3);
    }
}

TEST_F(StateTest, RefusedCallsChangeNothing) {
    GLint value = 77;
    GLfloat position[2];
    EXPECT_GL_ERROR(glEnable(GL_TEXTURE_2D), GL_INVALID_ENUM, "unable to enable capability");
    EXPECT_GL_ERROR(glDisablei(GL_DEPTH_TEST, 0), GL_INVALID_ENUM,
                    "unable to disable capability 2929 because");
    EXPECT_GL_ERROR(glEnablei(GL_BLEND, 8), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glLineWidth(NAN), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glViewport(1, 1, -1, 1), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glDepthFunc(GL_ALWAYS + 1), GL_INVALID_ENUM);
    EXPECT_GL_ERROR(glPixelStorei(GL_PACK_ALIGNMENT, 3), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glPixelStorei(GL_UNPACK_ROW_LENGTH, -1), GL_INVALID_VALUE);
    // GL_MULTIPLY is accepted by glBlendEquation, which sets colour and alpha together, but not by
    // the separate form.
    EXPECT_GL_ERROR(glBlendEquationSeparate(GL_MULTIPLY, GL_MIN), GL_INVALID_ENUM);
    // Both the buffer index and the destination factor are wrong, and the factor is the one that
    // must be reported.
    EXPECT_GL_ERROR(glBlendFunci(9, GL_ONE, GL_LESS), GL_INVALID_ENUM, "destination");
    EXPECT_GL_ERROR(glStencilOpSeparate(GL_FRONT + 2, GL_ZERO, GL_ZERO, GL_ZERO), GL_INVALID_ENUM);
    EXPECT_GL_ERROR(glPatchParameteri(GL_PATCH_VERTICES, 0), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glHint(GL_BINNING_CONTROL_HINT_TOVN, GL_FASTEST), GL_INVALID_ENUM);
    // This state exists per binding point only and cannot be read without an index.
    EXPECT_GL_ERROR(glGetIntegerv(GL_UNIFORM_BUFFER_START, &value), GL_INVALID_ENUM);
    EXPECT_GL_ERROR(glGetIntegeri_v(GL_BLEND, 0, &value), GL_INVALID_ENUM);
    EXPECT_GL_ERROR(glGetIntegeri_v(GL_UNIFORM_BUFFER_BINDING, 84, &value), GL_INVALID_VALUE);
    // The largest index there is: a range check that adds to it first would wrap around to a small
    // number.
    EXPECT_GL_ERROR(glGetIntegeri_v(GL_MAX_COMPUTE_WORK_GROUP_SIZE, ~0u, &value), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glGetMultisamplefv(GL_SAMPLE_POSITION, 0, position), GL_INVALID_VALUE);
    EXPECT_EQ(value, 77);
    EXPECT_EQ(Integer(GL_LINE_WIDTH), 1);
    EXPECT_EQ(Integer(GL_DEPTH_FUNC), GL_LESS);
    EXPECT_EQ(Integer(GL_PACK_ALIGNMENT), 4);
    EXPECT_EQ(Integer(GL_BLEND_EQUATION_ALPHA), GL_FUNC_ADD);
}

TEST_F(StateTest, WithoutValidationIndicesStayInsideTheirTables) {
    Restart({.noError = true});
    GLint value = 77;
    // The indices are one far beyond the tables and the largest positive signed integer, which
    // overflows 32 bits when scaled to an offset. With validation off no error stops these calls,
    // so the entry points have to keep out of range indices away from memory themselves.
    for (GLuint index : {96u, 0x7FFFFFFFu}) {
        glEnablei(GL_BLEND, index);
        glBlendFunci(index, GL_ONE, GL_ONE);
        glColorMaski(index, 0, 0, 0, 0);
        glVertexAttrib1f(index, 1);
        glVertexAttribPointer(index, 4, GL_FLOAT, GL_FALSE, 0, nullptr);
        glVertexAttribBinding(0, index);
        glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, index, 0);
        glGetIntegeri_v(GL_UNIFORM_BUFFER_BINDING, index, &value);
        glGetVertexAttribiv(index, GL_VERTEX_ATTRIB_ARRAY_SIZE, &value);
    }
    // The queries had no valid entry to read and must leave the value alone. The red rectangle
    // then shows that the zero colour mask did not land on a buffer in use.
    EXPECT_EQ(value, 77);
    DrawRect(Whole(), kRed);
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
}

TEST_F(StateTest, TheReadFormatIsThatOfTheReadFramebuffer) {
    NewFramebuffer(NewTexture(4, 4, nullptr, GL_RGB565));
    // Puts the default framebuffer back for drawing only, so a driver that looked at the draw side
    // would not report the 5-6-5 type of the texture.
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
    EXPECT_EQ(Integer(GL_IMPLEMENTATION_COLOR_READ_TYPE), GL_UNSIGNED_SHORT_5_6_5);
    // With no buffer selected for reading there is no format to tell, and the query becomes an
    // error.
    glReadBuffer(GL_NONE);
    EXPECT_GL_ERROR(Integer(GL_IMPLEMENTATION_COLOR_READ_TYPE), GL_INVALID_OPERATION);
}

TEST_F(StateTest, StringsTellTheVersionAndTheExtensions) {
    auto text = [](const GLubyte* bytes) { return std::string(reinterpret_cast<const char*>(bytes)); };
    EXPECT_TRUE(text(glGetString(GL_VERSION)).starts_with("OpenGL ES 3.2 "));
    EXPECT_EQ(text(glGetString(GL_SHADING_LANGUAGE_VERSION)), "OpenGL ES GLSL ES 3.20");
    std::string joined;
    const GLuint count = GLuint(Integer(GL_NUM_EXTENSIONS));
    // The joined string must match to the last character, including the space after the final
    // extension.
    for (GLuint i = 0; i < count; ++i) joined += text(glGetStringi(GL_EXTENSIONS, i)) + " ";
    EXPECT_EQ(joined, text(glGetString(GL_EXTENSIONS)));
    EXPECT_GL_ERROR(glGetStringi(GL_EXTENSIONS, count), GL_INVALID_VALUE);

    // One element more than the driver says it has, left at 0. Finding exactly one 0 afterwards
    // means that all the promised formats were written and nothing beyond them.
    std::vector<GLint> formats(Integer(GL_NUM_COMPRESSED_TEXTURE_FORMATS) + 1);
    glGetIntegerv(GL_COMPRESSED_TEXTURE_FORMATS, formats.data());
    EXPECT_EQ(std::count(formats.begin(), formats.end(), GL_COMPRESSED_RGB8_ETC2), 1);
    EXPECT_EQ(std::count(formats.begin(), formats.end(), 0), 1);
}

TEST_F(StateTest, ApplicationsMayCutTheVersionUpWhereItLies) {
    Restart({.settings = {{"disableVersionPromotion", 1}}});
    // The const is cast away because strtok writes a null over each space it finds, directly in
    // the string the driver returned.
    const auto version = [] {
        return reinterpret_cast<char*>(const_cast<GLubyte*>(glGetString(GL_VERSION)));
    };
    for (const auto& [major, minor] : {std::pair(2, 0), {3, 0}, {3, 1}, {3, 2}}) {
        MakeCurrent(
            NewContext(nullptr, {EGL_CONTEXT_MAJOR_VERSION, major, EGL_CONTEXT_MINOR_VERSION, minor}));
        // Copied before the cutting, as the pointer itself may lead to the text that is about to
        // be changed.
        const std::string whole = version();
        EXPECT_TRUE(whole.starts_with("OpenGL ES " + std::to_string(major) + "." + std::to_string(minor)));
        // The body is empty because only the writes made by strtok matter. Afterwards a new
        // glGetString has to return the whole text again, for a context of every version in the
        // list.
        for (char* part = std::strtok(version(), " "); part; part = std::strtok(nullptr, " ")) {
        }
        EXPECT_EQ(version(), whole);
    }
}

}  // namespace
