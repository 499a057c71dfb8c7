/*
 * Checks what GL calls answer when the current dispatch has no context behind it. The fixture
 * creates a dispatch, switches it to answering without a context and makes it current, after which
 * plain gl* calls on this thread reach it. Some calls store state that later queries return, such
 * as capabilities, the viewport and texture parameters; others reply with fixed values that an
 * application can work with. Many tests fill their outputs with a marker value first, to tell an
 * answer from an output that wasn't written.
 */
#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <string>
#include <vector>

#include "ulx/entry/ulxdispatch.h"

namespace {

// A context that isn't used: the GL calls of the test are answered without one, from a fresh state.
class IfdApiTest : public testing::Test {
protected:
    // The member initialiser below has already created the dispatch when this body runs. Until it
    // is current, gl* calls of this thread don't reach it.
    IfdApiTest() {
        dispatch->UseNoContext();
        dispatch->MakeCurrent();
    }
    // The order matters: a dispatch that a thread still holds is kept even when it is released, so
    // it is unmade first, then released, and then FreeUnused can drop it.
    ~IfdApiTest() override {
        UlxDispatch::UnmakeCurrent();
        dispatch->Release();
        UlxDispatch::FreeUnused();
    }

    UlxDispatch* dispatch = UlxDispatch::Create(nullptr);
};

TEST_F(IfdApiTest, AllKindsOfObjectsShareTheNames) {
    GLuint name = 0;
    // Texture names run from 1 to 1023. Counting modulo 1024 with 0 raised to 1, requests 1024 and
    // 1025 both get 1, and the shader after them gets 2.
    for (GLuint i = 1; i <= 1023; ++i) {
        glGenTextures(1, &name);
        ASSERT_EQ(i, name);
    }
    // The count wraps, and 1 comes twice.
    GLuint names[3] = {};
    glGenBuffers(2, names);
    // The third element wasn't asked for and must stay 0.
    EXPECT_EQ((std::array<GLuint, 3>{1, 1, 0}), std::to_array(names));
    EXPECT_EQ(2u, glCreateShader(GL_VERTEX_SHADER));

    // None of these four calls uses up a name: a count of zero, a negative count, a missing array,
    // and queries, which also leave the output alone. So name is still 1023 and the program gets
    // 3, the one after the shader's 2.
    glGenBuffers(0, &name);
    glGenBuffers(-1, &name);
    glGenBuffers(5, nullptr);
    glGenQueries(1, &name);
    EXPECT_EQ(1023u, name);
    EXPECT_EQ(3u, glCreateProgram());
}

TEST_F(IfdApiTest, CapabilitiesReadBack) {
    EXPECT_TRUE(glIsEnabled(GL_DITHER));
    glDisable(GL_DITHER);
    EXPECT_FALSE(glIsEnabled(GL_DITHER));
    for (GLenum capability : {GL_BLEND, GL_POLYGON_OFFSET_FILL, GL_SAMPLE_MASK}) {
        EXPECT_FALSE(glIsEnabled(capability));
        glEnable(capability);
        EXPECT_TRUE(glIsEnabled(capability));
    }
    // This capability isn't remembered: enabling it is accepted, and it still reads as off.
    glEnable(GL_RASTERIZER_DISCARD);
    EXPECT_FALSE(glIsEnabled(GL_RASTERIZER_DISCARD));
    // glGetIntegerv knows fewer of them.
    GLint value = -7;
    glGetIntegerv(GL_BLEND, &value);
    EXPECT_EQ(1, value);
    // It was enabled above and glIsEnabled confirms that, yet this query answers 0. For
    // GL_SAMPLE_MASK nothing is written at all, so -7 survives.
    glGetIntegerv(GL_POLYGON_OFFSET_FILL, &value);
    EXPECT_EQ(0, value);
    value = -7;
    glGetIntegerv(GL_SAMPLE_MASK, &value);
    EXPECT_EQ(-7, value);
}

// What a query of simple state answers in its three forms, in the order of the table's columns.
struct Answers {
    // A list holds just the values that the query writes. A short list therefore also claims that
    // nothing follows, and an empty one that this form of the query writes nothing.
    GLenum name;
    std::vector<GLint> integers;
    std::vector<GLfloat> floats;
    std::vector<GLboolean> booleans;
};
constexpr GLboolean T = GL_TRUE;
constexpr GLboolean F = GL_FALSE;

void ExpectAnswers(const Answers& expected) {
    SCOPED_TRACE(expected.name);
    // Static, because the lambda captures nothing and passes the constant by reference to the
    // vector, which a plain local wouldn't allow.
    static constexpr GLint kUntouched = 77;
    auto check = [](auto get, GLenum name, auto values) {
        using Values = decltype(values);
        // Six elements are more than the longest expected answer of four, so a query that writes
        // too much shows up as a lost 77. The marker also fits into a GLboolean.
        Values found(6, kUntouched);
        get(name, found.data());
        // The expected list is a copy, padded with the same marker: {5} becomes 5 followed by five
        // times 77.
        values.resize(found.size(), kUntouched);
        EXPECT_EQ(values, found);
    };
    check(glGetIntegerv, expected.name, expected.integers);
    check(glGetFloatv, expected.name, expected.floats);
    check(glGetBooleanv, expected.name, expected.booleans);
}

TEST_F(IfdApiTest, StoredStateReadsBack) {
    glViewport(1, -2, 30, 40);
    glDepthRangef(0.25f, 0.75f);
    glClearDepthf(1);
    glClearStencil(5);
    // The masks are kept as given and not reduced to 0 or 1, so 3 and the 2 in the colour mask
    // read back unchanged in all three forms.
    glDepthMask(3);
    glColorMask(1, 0, 2, 0);
    glBlendFunc(GL_SRC_ALPHA, GL_ZERO);
    glBlendEquationSeparate(GL_MIN, GL_MAX);
    glBlitBlendFuncSeparate(GL_ONE, GL_ZERO, GL_DST_COLOR, GL_SRC_COLOR);
    // The reference value is limited to 1, which is what the queries return for this 2.
    glAlphaFuncTOVN(GL_GREATER, 2);
    glReadBuffer(GL_COLOR_ATTACHMENT1);
    std::array<GLenum, 12> buffers;
    buffers.fill(GL_COLOR_ATTACHMENT2);
    glDrawBuffers(buffers.size(), buffers.data());

    // The forms don't share one conversion. As integers the depth range 0.25 to 0.75 is cut to 0
    // and 0, while the clear depth 1 is scaled to 2147483647.
    const Answers kAnswers[] = {
        {GL_VIEWPORT, {1, -2, 30, 40}, {1, -2, 30, 40}, {F, F, T, T}},
        {GL_DEPTH_RANGE, {0, 0}, {0.25f, 0.75f}, {F, T}},
        {GL_DEPTH_CLEAR_VALUE, {2147483647}, {1}, {T}},
        {GL_STENCIL_CLEAR_VALUE, {5}, {5}, {F}},
        {GL_DEPTH_WRITEMASK, {3}, {3}, {3}},
        {GL_COLOR_WRITEMASK, {1, 0, 2, 0}, {1, 0, 2, 0}, {1, 0, 2, 0}},
        {GL_BLEND_SRC_ALPHA, {GL_SRC_ALPHA}, {GL_SRC_ALPHA}, {T}},
        {GL_BLEND_DST_RGB, {GL_ZERO}, {GL_ZERO}, {F}},
        {GL_BLEND_EQUATION_ALPHA, {GL_MAX}, {GL_MAX}, {T}},
        {GL_BLIT_BLEND_SRC_ALPHA_TOVN, {GL_DST_COLOR}, {GL_DST_COLOR}, {T}},
        {GL_BLIT_BLEND_EQUATION_RGB_TOVN, {0}, {0}, {T}},
        {GL_ALPHA_TEST_FUNC_TOVN, {GL_GREATER}, {GL_GREATER}, {T}},
        {GL_ALPHA_TEST_REF_TOVN, {1}, {1}, {T}},
        {GL_READ_BUFFER, {GL_COLOR_ATTACHMENT1}, {GL_COLOR_ATTACHMENT1}, {T}},
        {GL_DRAW_BUFFER7, {GL_COLOR_ATTACHMENT2}, {GL_COLOR_ATTACHMENT2}, {T}},
    };
    for (const Answers& answers : kAnswers) ExpectAnswers(answers);

    // A reference that is not a number is stored as 0.
    glAlphaFuncTOVN(GL_ALWAYS, std::nanf(""));
    ExpectAnswers({GL_ALPHA_TEST_FUNC_TOVN, {GL_ALWAYS}, {GL_ALWAYS}, {F}});
    ExpectAnswers({GL_ALPHA_TEST_REF_TOVN, {0}, {0}, {F}});
}

TEST_F(IfdApiTest, LimitsAreThoseOfAPlausibleDevice) {
    // These are fixed answers, and the forms can differ for one name. The stencil write mask has
    // all 32 bits set, which is -1 as an integer and rounds to 4294967296 as a float.
    // GL_MAX_SHADER_STORAGE_BUFFER_BINDINGS has no float answer, and GL_MAX_TESS_GEN_LEVEL has
    // none in any form.
    const Answers kAnswers[] = {
        {GL_MAJOR_VERSION, {3}, {3}, {T}},
        {GL_MINOR_VERSION, {0}, {0}, {T}},
        {GL_LINE_WIDTH, {0}, {1}, {T}},
        {GL_STENCIL_WRITEMASK, {-1}, {4294967296.0f}, {T}},
        {GL_SCISSOR_BOX, {1, 1, 2048, 2048}, {0, 0, 2048, 2048}, {F, F, F, F}},
        {GL_BLEND_COLOR, {0, 0, 0, 0}, {0, 0, 0, 0}, {F, F, F, F}},
        {GL_MAX_VIEWPORT_DIMS, {16384, 16384}, {16384, 16384}, {T, T}},
        {GL_ALIASED_POINT_SIZE_RANGE, {1, 1023}, {1, 1023}, {F, T}},
        {GL_MAX_SHADER_STORAGE_BUFFER_BINDINGS, {24}, {}, {T}},
        {GL_MAX_ELEMENT_INDEX, {2147483647}, {2147483648.0f}, {T}},
        {GL_TEXTURE_BINDING_2D, {0}, {0}, {F}},
        {GL_MAX_TESS_GEN_LEVEL, {}, {}, {}},
    };
    for (const Answers& answers : kAnswers) ExpectAnswers(answers);

    GLint count = 0;
    glGetIntegerv(GL_NUM_COMPRESSED_TEXTURE_FORMATS, &count);
    ASSERT_EQ(54, count);
    // One element more than the count, so that the -1 at the end shows that the list stops where
    // the count says.
    std::vector<GLint> formats(count + 1, -1);
    glGetIntegerv(GL_COMPRESSED_TEXTURE_FORMATS, formats.data());
    EXPECT_EQ(GL_3DC_X_AMD, formats[0]);
    EXPECT_EQ(GL_ETC1_RGB8_OES, formats[5]);
    EXPECT_EQ(GL_COMPRESSED_SRGB8_ALPHA8_ETC2_EAC, formats[count - 1]);
    EXPECT_EQ(-1, formats[count]);
}

// An application sizes its arrays by the counts, and goes through them.
TEST_F(IfdApiTest, ListsAreAsLongAsTheirCounts) {
    constexpr GLint kUntouched = -7;
    GLint count = kUntouched, format = kUntouched;
    glGetIntegerv(GL_NUM_SHADER_BINARY_FORMATS, &count);
    glGetIntegerv(GL_SHADER_BINARY_FORMATS, &format);
    // The count is written as 0, and the list itself, being empty, writes nothing.
    EXPECT_EQ(std::pair(0, kUntouched), std::pair(count, format));

    GLint attached = kUntouched, listed = kUntouched;
    glGetProgramiv(1, GL_ATTACHED_SHADERS, &attached);
    glGetAttachedShaders(1, 4, &listed, nullptr);
    EXPECT_EQ(attached, listed);

    // The lambdas capture nothing and so convert to one function pointer type, whatever the
    // arguments of the GL call inside.
    for (auto ask : std::initializer_list<void (*)(GLint*)>{
             [](GLint* n) { glGetProgramInterfaceiv(1, GL_UNIFORM, GL_ACTIVE_RESOURCES, n); },
             [](GLint* n) { glGetActiveUniformBlockiv(1, 0, GL_UNIFORM_BLOCK_ACTIVE_UNIFORMS, n); },
             [](GLint* n) { glGetInternalformativ(GL_RENDERBUFFER, GL_RGBA8, GL_NUM_SAMPLE_COUNTS, 1, n); },
             [](GLint* n) { glGetProgramPipelineiv(1, GL_INFO_LOG_LENGTH, n); },
             [](GLint* n) { glGetProgramBinary(1, 0, n, nullptr, nullptr); },
             [](GLint* n) { glGetProgramiv(1, GL_ACTIVE_ATOMIC_COUNTER_BUFFERS, n); }}) {
        // Set back before each call, or the 0 of the previous call could pass for an answer.
        count = kUntouched;
        ask(&count);
        EXPECT_EQ(0, count);
    }
    const GLuint uniforms[] = {0, 1};
    GLint types[] = {0, 0, 0};
    glGetActiveUniformsiv(1, 2, uniforms, GL_UNIFORM_TYPE, types);
    // Two uniforms were asked about, so two types are written and the third element stays 0.
    EXPECT_EQ((std::array<GLint, 3>{GL_FLOAT, GL_FLOAT, 0}), std::to_array(types));
}

TEST_F(IfdApiTest, EveryNameIsTerminated) {
    using Text = void (*)(GLsizei size, GLsizei* length, GLchar* text);
    // Static, since lambdas that become plain function pointers can't capture local variables.
    static GLint size;
    static GLenum type;
    const Text kTexts[] = {
        [](GLsizei n, GLsizei* length, GLchar* t) { glGetActiveAttrib(1, 0, n, length, &size, &type, t); },
        [](GLsizei n, GLsizei* length, GLchar* t) { glGetActiveUniform(1, 0, n, length, &size, &type, t); },
        [](GLsizei n, GLsizei* length, GLchar* t) {
            glGetTransformFeedbackVarying(1, 0, n, length, &size, &type, t);
        },
        [](GLsizei n, GLsizei* length, GLchar* t) { glGetActiveUniformBlockName(1, 0, n, length, t); },
        [](GLsizei n, GLsizei* length, GLchar* t) {
            glGetProgramResourceName(1, GL_UNIFORM, 0, n, length, t);
        },
        [](GLsizei n, GLsizei* length, GLchar* t) { glGetProgramPipelineInfoLog(1, n, length, t); },
        [](GLsizei n, GLsizei* length, GLchar* t) { glGetObjectLabel(GL_BUFFER, 1, n, length, t); },
        [](GLsizei n, GLsizei* length, GLchar* t) { glGetObjectLabelKHR(GL_BUFFER, 1, n, length, t); },
        [](GLsizei n, GLsizei* length, GLchar* t) { glGetObjectPtrLabel(nullptr, n, length, t); },
        [](GLsizei n, GLsizei* length, GLchar* t) { glGetObjectPtrLabelKHR(nullptr, n, length, t); },
    };
    for (const Text& read : kTexts) {
        GLchar text[] = "before";
        GLsizei length = 9;
        // With no room not even a terminator may be written, so "before" must survive. With room
        // for 7 characters the text becomes empty and the length 0.
        read(0, &length, text);
        // The loop variable is a reference into the array, so this difference is the index of the
        // failing call.
        EXPECT_STREQ("before", text) << &read - kTexts;
        length = 9;
        read(sizeof text, &length, text);
        EXPECT_STREQ("", text) << &read - kTexts;
        EXPECT_EQ(0, length) << &read - kTexts;
    }
}

TEST_F(IfdApiTest, MissingVectorsAreIgnored) {
    // The names stand for different kinds of parameter: a colour of four values, an enumeration
    // and a single float.
    for (const GLenum name : {GL_TEXTURE_BORDER_COLOR, GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MIN_LOD}) {
        glTexParameterfv(GL_TEXTURE_2D, name, nullptr);
        glTexParameteriv(GL_TEXTURE_2D, name, nullptr);
        glTexParameterIiv(GL_TEXTURE_2D, name, nullptr);
        glTexParameterIuiv(GL_TEXTURE_2D, name, nullptr);
        glGetTexParameterfv(GL_TEXTURE_2D, name, nullptr);
        glGetTexParameteriv(GL_TEXTURE_2D, name, nullptr);
        glGetTexParameterIiv(GL_TEXTURE_2D, name, nullptr);
        glGetTexParameterIuiv(GL_TEXTURE_2D, name, nullptr);
    }
    for (const GLenum name : {GL_VIEWPORT, GL_COMPRESSED_TEXTURE_FORMATS}) {
        glGetIntegerv(name, nullptr);
        glGetFloatv(name, nullptr);
        glGetBooleanv(name, nullptr);
    }
    glGetProgramiv(1, GL_LINK_STATUS, nullptr);
    glGetVertexAttribfv(0, GL_CURRENT_VERTEX_ATTRIB, nullptr);
    glGetShaderPrecisionFormat(GL_VERTEX_SHADER, GL_HIGH_FLOAT, nullptr, nullptr);
    GLint filter = 0;
    glGetTexParameteriv(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, &filter);
    // The filter still has its initial value, so the setters that got no vector stored nothing.
    EXPECT_EQ(GL_NEAREST_MIPMAP_LINEAR, filter);
}

TEST_F(IfdApiTest, TextureParametersAreConverted) {
    struct Case {
        GLenum name;
        GLfloat value;
        GLint stored;
    };
    // The conversion depends on the parameter. Levels are rounded, 2.5 to 3, and don't go below 0;
    // 1e20 ends with all bits set, which reads as -1. Enumerations are cut, 9728.9 to 9728, held
    // at 2147483647 when too large, and 0 for what is not a number.
    for (const Case& c : {Case{GL_TEXTURE_BASE_LEVEL, 2.5f, 3},
                          {GL_TEXTURE_BASE_LEVEL, -3.5f, 0},
                          {GL_TEXTURE_MAX_LEVEL, 1e20f, -1},
                          {GL_TEXTURE_MIN_FILTER, 9728.9f, GL_NEAREST},
                          {GL_TEXTURE_WRAP_S, 1e20f, 2147483647},
                          {GL_TEXTURE_WRAP_S, std::nanf(""), 0},
                          {GL_TEXTURE_MIN_LOD, -2.5f, -2}}) {
        glTexParameterf(GL_TEXTURE_2D, c.name, c.value);
        GLint stored = 77;
        glGetTexParameteriv(GL_TEXTURE_2D, c.name, &stored);
        EXPECT_EQ(c.stored, stored) << c.name << " " << c.value;
    }
    GLfloat lod = 0;
    glGetTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_MIN_LOD, &lod);
    // The last row stored -2.5. It is kept as a float, and the -2 seen there came from the integer
    // query.
    EXPECT_EQ(-2.5f, lod);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LOD, 12);
    glGetTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_MAX_LOD, &lod);
    EXPECT_EQ(12, lod);
}

TEST_F(IfdApiTest, BorderColorsKeepTheirForm) {
    using Integers = std::array<GLint, 4>;
    Integers found;
    const GLfloat kColor[] = {0.5f, -1, 1, 0.25f};
    glTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, kColor);
    glGetTexParameteriv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, found.data());
    // Colours set as floats are scaled by 2147483647 when read as integers: 0.5 gives
    // 1073741823.5, rounded to 1073741824.
    EXPECT_EQ((Integers{1073741824, -2147483647, 2147483647, 536870912}), found);

    const GLint kIntegers[] = {7, 8, 9, 10};
    glTexParameterIivEXT(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, kIntegers);
    glGetTexParameterIiv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, found.data());
    EXPECT_EQ((Integers{7, 8, 9, 10}), found);
    std::array<GLfloat, 4> floats;
    glGetTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, floats.data());
    // Colours set through the Iiv call are stored as raw integers. The float query returns the
    // same bits unconverted, so they are compared as bits and not as values.
    EXPECT_EQ((Integers{7, 8, 9, 10}), (std::bit_cast<Integers>(floats)));

    const GLint kNormalised[] = {2147483647, 0, -2147483647, 1073741824};
    glTexParameteriv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, kNormalised);
    glGetTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, floats.data());
    EXPECT_EQ((std::array<GLfloat, 4>{1, 0, -1, 0.5f}), floats);
}

TEST_F(IfdApiTest, TargetsHaveParametersOfTheirOwn) {
    auto wrap = [](GLenum target) {
        GLint value = 0;
        glGetTexParameteriv(target, GL_TEXTURE_WRAP_S, &value);
        return value;
    };
    // A face stands for its cube map, and what is no target for GL_TEXTURE_2D.
    glTexParameteri(GL_TEXTURE_CUBE_MAP_NEGATIVE_Z, GL_TEXTURE_WRAP_S, 5);
    EXPECT_EQ(5, wrap(GL_TEXTURE_CUBE_MAP));
    EXPECT_EQ(GL_REPEAT, wrap(GL_TEXTURE_2D));
    glTexParameteri(GL_TEXTURE_BINDING_CUBE_MAP, GL_TEXTURE_WRAP_S, 6);
    EXPECT_EQ(6, wrap(GL_TEXTURE_2D));
    // The 6 went to GL_TEXTURE_2D, so the cube map keeps its 5.
    EXPECT_EQ(5, wrap(GL_TEXTURE_CUBE_MAP));

    // The level count is recorded for this target alone; GL_TEXTURE_2D below still isn't
    // immutable.
    glTexStorage3D(GL_TEXTURE_3D, 4, GL_RGBA8, 8, 8, 8);
    GLfloat levels = 0;
    glGetTexParameterfv(GL_TEXTURE_3D, GL_TEXTURE_IMMUTABLE_LEVELS, &levels);
    EXPECT_EQ(4, levels);
    glGetTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_IMMUTABLE_FORMAT, &levels);
    EXPECT_EQ(0, levels);
    glGetTexParameterfv(GL_TEXTURE_2D, GL_REQUIRED_TEXTURE_IMAGE_UNITS_OES, &levels);
    EXPECT_EQ(1, levels);
}

TEST_F(IfdApiTest, MappedBuffersShareMemoryOfLimitedSize) {
    // 8 MiB is the largest length that can be mapped: one byte more gives null. The offset of 16
    // doesn't reduce it, and the memset touches the whole length to prove that the memory is
    // there.
    constexpr GLsizeiptr kSize = 8 << 20;
    void* memory = glMapBufferRange(GL_ARRAY_BUFFER, 16, kSize, GL_MAP_WRITE_BIT);
    ASSERT_NE(nullptr, memory);
    std::memset(memory, 1, kSize);
    // Another target at another offset gets the same address, so what is written through one
    // mapping shows in the others.
    EXPECT_EQ(memory, glMapBufferRange(GL_PIXEL_PACK_BUFFER, 0, 1, GL_MAP_READ_BIT));
    EXPECT_EQ(nullptr, glMapBufferRange(GL_ARRAY_BUFFER, 0, kSize + 1, GL_MAP_WRITE_BIT));
    void* pointer = nullptr;
    glGetBufferPointerv(GL_ARRAY_BUFFER, GL_BUFFER_MAP_POINTER, &pointer);
    EXPECT_EQ(memory, pointer);
    EXPECT_TRUE(glUnmapBuffer(GL_ARRAY_BUFFER));
}

// Texts, lists and lengths stay within the room that the application gives.
TEST_F(IfdApiTest, OutputsAreBounded) {
    GLchar text[8] = "unwrit.";
    GLsizei length = 9;
    glGetProgramInfoLog(1, 0, &length, text);
    EXPECT_EQ(0, length);
    EXPECT_STREQ("unwrit.", text);
    // Room for 4 gives four zero bytes and a length of 3, which doesn't count the terminator. The
    // remaining "it." must be untouched.
    glGetShaderSource(1, 4, &length, text);
    EXPECT_EQ(3, length);
    EXPECT_EQ(std::string(4, '\0') + "it.", std::string(text, 7));
    glGetShaderSource(1, 0, nullptr, nullptr);
    // The length may be missing. Only the part from text + 4 is handed over, where the 'i' was.
    glGetProgramInfoLog(1, 4, nullptr, text + 4);
    EXPECT_EQ('\0', text[4]);

    GLint groups = 5;
    GLuint ids[3] = {1, 1, 1};
    glGetPerfMonitorGroupsAMD(&groups, 2, ids);
    EXPECT_EQ(0, groups);
    // There is room for two ids, so two are cleared and the third keeps its 1.
    EXPECT_EQ((std::array<GLuint, 3>{0, 0, 1}), std::to_array(ids));
    // Without a place for the count no id is written either; ids[2] is still 1 at the check below.
    glGetPerfMonitorGroupsAMD(nullptr, 2, ids + 2);
    groups = GLint(0x80000003);  // applications don't initialise it; times 4 this is 12
    glGetPerfMonitorGroupsAMD(&groups, 2, ids);
    // Twelve bytes would be three ids. That this one stays 1 shows that the room of 2 sets the
    // limit, not the value found in groups.
    EXPECT_EQ(1u, ids[2]);

    GLfloat uniform[2] = {1, 1};
    // The room is given in bytes here: sizeof(GLfloat) allows one value, so the second stays 1.
    glGetnUniformfvEXT(1, 1, sizeof(GLfloat), uniform);
    EXPECT_EQ((std::array<GLfloat, 2>{0, 1}), std::to_array(uniform));
    GLuint indices[3] = {};
    // The names aren't needed: the answers count up from 1 for as many uniforms as were asked for.
    glGetUniformIndices(1, 2, nullptr, indices);
    EXPECT_EQ((std::array<GLuint, 3>{1, 2, 0}), std::to_array(indices));
}

TEST_F(IfdApiTest, ObjectsLookUsable) {
    EXPECT_EQ(GL_FRAMEBUFFER_COMPLETE, glCheckFramebufferStatus(GL_FRAMEBUFFER));
    // A new fence counts as signalled at once, so an application that waits for it goes on.
    EXPECT_EQ(GL_CONDITION_SATISFIED, glClientWaitSync(glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0), 0, 1));
    EXPECT_FALSE(glIsTexture(1));
    EXPECT_TRUE(glIsVertexArrayOES(1));
    GLint value = 0;
    glGetProgramiv(1, GL_LINK_STATUS, &value);
    EXPECT_EQ(GL_TRUE, value);
    glGetShaderiv(1, GL_COMPILE_STATUS, &value);
    EXPECT_EQ(GL_TRUE, value);
    glGetShaderiv(1, GL_SHADER_TYPE, &value);
    // No shader was created in this test; the status and the type are answered for the name alone.
    EXPECT_EQ(GL_FRAGMENT_SHADER, value);

    GLfloat attrib[4] = {};
    glGetVertexAttribfv(3, GL_CURRENT_VERTEX_ATTRIB, attrib);
    EXPECT_EQ((std::array<GLfloat, 4>{0, 0, 0, 1}), std::to_array(attrib));
    GLint range[2] = {};
    GLint precision = 5;
    glGetShaderPrecisionFormat(GL_FRAGMENT_SHADER, GL_HIGH_INT, range, &precision);
    // For integers the range is given as powers of two and the precision is 0, which must replace
    // the 5.
    EXPECT_EQ((std::array<GLint, 2>{31, 30}), std::to_array(range));
    EXPECT_EQ(0, precision);

    EXPECT_STREQ("OpenGL ES 3.0", reinterpret_cast<const char*>(glGetString(GL_VERSION)));
    EXPECT_STREQ("GL_OES_EGL_image_external GL_OES_compressed_ETC1_RGB8_texture ",
                 reinterpret_cast<const char*>(glGetString(GL_EXTENSIONS)));
    // A name that isn't a string query gives null, and so does asking for an extension by its
    // index.
    EXPECT_EQ(nullptr, glGetString(GL_TEXTURE_2D));
    EXPECT_EQ(nullptr, glGetStringi(GL_EXTENSIONS, 0));
}

}  // namespace
