// What is set in textures and samplers is what their queries give.

#include <climits>
#include <cmath>

#include "tests/driver/images/imagetest.h"

namespace {

using TextureState = ImageTest;

// Asks twice, for an integer and for a float, and expects the same number. Both start at -1, so a
// query that fails and writes nothing returns -1, which none of the callers expects.
GLint LevelParameter(GLenum target, GLint level, GLenum pname) {
    GLint value = -1;
    GLfloat asFloat = -1;
    glGetTexLevelParameteriv(target, level, pname, &value);
    glGetTexLevelParameterfv(target, level, pname, &asFloat);
    EXPECT_EQ(asFloat, value);
    return value;
}

TEST_F(TextureState, ParametersComeBackInEveryType) {
    struct Case {
        GLenum pname;
        GLfloat set, asFloat;
        GLint asInt;
        GLuint asUint;
        bool ofSampler;
    };
    const GLuint sampler = Gen(glGenSamplers);
    // Enums drop their fraction, so GL_NEAREST + 0.9 is still GL_NEAREST. Numbers read as integers
    // are rounded, halves away from zero: -2.5 gives -3 and 1.5 gives 2. What a type can't hold is
    // clamped, so -2.5 is 0 as unsigned and 1e20 is INT_MAX or UINT_MAX. Integer parameters are
    // rounded when they are set, so 2.5 comes back as 3 even as a float, and NAN becomes 0.
    for (const Case& c : std::initializer_list<Case>{
             {GL_TEXTURE_MAG_FILTER, GL_NEAREST + 0.9f, GL_NEAREST, GL_NEAREST, GL_NEAREST, true},
             {GL_TEXTURE_WRAP_R, GL_CLAMP_TO_BORDER, GL_CLAMP_TO_BORDER, GL_CLAMP_TO_BORDER,
              GL_CLAMP_TO_BORDER, true},
             {GL_TEXTURE_COMPARE_FUNC, GL_GREATER, GL_GREATER, GL_GREATER, GL_GREATER, true},
             {GL_TEXTURE_MIN_LOD, -2.5f, -2.5f, -3, 0, true},
             {GL_TEXTURE_MAX_LOD, 1e20f, 1e20f, INT_MAX, UINT_MAX, true},
             {GL_TEXTURE_MAX_ANISOTROPY_EXT, 1.5f, 1.5f, 2, 2, true},
             {GL_TEXTURE_BASE_LEVEL, 2.5f, 3, 3, 3, false},
             {GL_TEXTURE_MAX_LEVEL, NAN, 0, 0, 0, false},
             {GL_TEXTURE_SWIZZLE_G, GL_ONE, GL_ONE, GL_ONE, GL_ONE, false},
         }) {
        SCOPED_TRACE(c.pname);
        // Sets the value once and reads it in four types. Textures are addressed by target and
        // samplers by name, both of which fit a GLuint, so one lambda serves both sets of entry
        // points.
        const auto check = [&](GLuint object, auto set, auto getFloat, auto getInt, auto getPureInt,
                               auto getPureUint) {
            GLfloat f;
            GLint i, pure;
            GLuint u;
            set(object, c.pname, c.set);
            getFloat(object, c.pname, &f);
            getInt(object, c.pname, &i);
            getPureInt(object, c.pname, &pure);
            getPureUint(object, c.pname, &u);
            EXPECT_EQ(std::tuple(f, i, pure, u), std::tuple(c.asFloat, c.asInt, c.asInt, c.asUint));
        };
        check(GL_TEXTURE_2D, glTexParameterf, glGetTexParameterfv, glGetTexParameteriv, glGetTexParameterIiv,
              glGetTexParameterIuiv);
        if (!c.ofSampler) continue;
        check(sampler, glSamplerParameterf, glGetSamplerParameterfv, glGetSamplerParameteriv,
              glGetSamplerParameterIiv, glGetSamplerParameterIuiv);
    }
}

TEST_F(TextureState, BorderColorsAreFractionsUnlessTheyArePureIntegers) {
    // Integers stand for fractions of INT_MAX, so 1 << 30 reads as 0.5 in float precision. Getting
    // it back takes rounding: 0.5 * INT_MAX is 1073741823.5, and cutting that off would miss the
    // given 1073741824 by one.
    const std::array<GLint, 4> given = {INT_MAX, 0, -INT_MAX, 1 << 30};
    std::array<GLfloat, 4> floats;
    std::array<GLint, 4> ints;
    glTexParameteriv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, given.data());
    glGetTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, floats.data());
    EXPECT_EQ(floats, (std::array{1.0f, 0.0f, -1.0f, 0.5f}));
    glGetTexParameteriv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, ints.data());
    EXPECT_EQ(ints, given);

    const std::array<GLint, 4> pure = {1, -2, 3, 4};
    glTexParameterIivEXT(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, pure.data());
    glGetTexParameterIiv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, ints.data());
    EXPECT_EQ(ints, pure);
}

TEST_F(TextureState, LevelsTellTheirFormat) {
    struct Case {
        GLenum format;
        std::map<GLenum, GLint> answers;
    };
    for (const Case& c : std::initializer_list<Case>{
             {GL_RGB8,
              {{GL_TEXTURE_BLUE_SIZE, 8}, {GL_TEXTURE_ALPHA_SIZE, 0}, {GL_TEXTURE_ALPHA_TYPE, GL_NONE}}},
             {GL_RGB565, {{GL_TEXTURE_GREEN_SIZE, 6}, {GL_TEXTURE_RED_TYPE, GL_UNSIGNED_NORMALIZED}}},
             {GL_RG16I,
              {{GL_TEXTURE_GREEN_TYPE, GL_INT}, {GL_TEXTURE_BLUE_SIZE, 0}, {GL_TEXTURE_COMPRESSED, 0}}},
             {GL_RGB9_E5, {{GL_TEXTURE_SHARED_SIZE, 5}, {GL_TEXTURE_RED_SIZE, 9}}},
             {GL_DEPTH24_STENCIL8,
              {{GL_TEXTURE_RED_SIZE, 0}, {GL_TEXTURE_DEPTH_SIZE, 24}, {GL_TEXTURE_STENCIL_SIZE, 8}}},
             {GL_DEPTH_COMPONENT32F, {{GL_TEXTURE_DEPTH_TYPE, GL_FLOAT}, {GL_TEXTURE_STENCIL_SIZE, 0}}},
             {GL_COMPRESSED_RGB8_ETC2, {{GL_TEXTURE_COMPRESSED, 1}}},
         }) {
        // Storage is immutable, so each format needs a new texture.
        BindNewTexture(GL_TEXTURE_2D);
        glTexStorage2D(GL_TEXTURE_2D, 1, c.format, 4, 4);
        EXPECT_EQ(LevelParameter(GL_TEXTURE_2D, 0, GL_TEXTURE_INTERNAL_FORMAT), GLint(c.format));
        for (const auto& [pname, value] : c.answers)
            EXPECT_EQ(LevelParameter(GL_TEXTURE_2D, 0, pname), value) << c.format << " " << pname;
    }
}

TEST_F(TextureState, OnlyVolumesShrinkInDepth) {
    // At level 2 a volume of depth 8 has 8 >> 2 = 2 slices, while an array keeps its 8 layers.
    for (const auto& [target, depth] : {std::pair{GL_TEXTURE_3D, 2}, {GL_TEXTURE_2D_ARRAY, 8}}) {
        const GLuint texture = BindNewTexture(target);
        EXPECT_EQ(LevelParameter(target, 0, GL_TEXTURE_INTERNAL_FORMAT), GL_RGBA);
        // Level 2 is 9 >> 2 = 2 wide, and its height of 2 >> 2 = 0 is raised to 1. Level 3 doesn't
        // exist, which reads as a width of 0.
        glTexStorage3D(target, 3, GL_RG8, 9, 2, 8);
        EXPECT_EQ(LevelParameter(target, 2, GL_TEXTURE_WIDTH), 2);
        EXPECT_EQ(LevelParameter(target, 2, GL_TEXTURE_HEIGHT), 1);
        EXPECT_EQ(LevelParameter(target, 2, GL_TEXTURE_DEPTH), depth);
        EXPECT_EQ(LevelParameter(target, 3, GL_TEXTURE_WIDTH), 0);
        GLint format = 0;
        glExtGetTexLevelParameterivTOVN(texture, 0, 1, GL_TEXTURE_FORMAT_TOVN, &format);
        EXPECT_EQ(format, GL_RG);
    }
}

TEST_F(TextureState, ABufferTextureIsAsWideAsItsRange) {
    BindNewTexture(GL_TEXTURE_BUFFER);
    // The 40 bytes of the range hold 10 texels of 4 bytes, whatever the size of the buffer.
    glTexBufferRange(GL_TEXTURE_BUFFER, GL_RGBA8, BindNewBuffer(GL_TEXTURE_BUFFER, 256), 64, 40);
    EXPECT_EQ(LevelParameter(GL_TEXTURE_BUFFER, 0, GL_TEXTURE_WIDTH), 10);
    EXPECT_EQ(LevelParameter(GL_TEXTURE_BUFFER, 0, GL_TEXTURE_BUFFER_OFFSET), 64);
}

TEST_F(TextureState, FormatsTellTheirSampleCounts) {
    std::array<GLint, 3> values = {-1, -1, -1};
    // There is room for two counts, which come with the larger first. The remaining -1 shows that
    // the third element is left alone.
    glGetInternalformativ(GL_RENDERBUFFER, GL_RGBA8, GL_SAMPLES, 2, values.data());
    EXPECT_EQ(values, (std::array{4, 2, -1}));
    glGetInternalformativ(GL_RENDERBUFFER, GL_RG16UI, GL_NUM_SAMPLE_COUNTS, 1, values.data());
    EXPECT_EQ(values[0], 1);
    EXPECT_GL_ERROR(glGetInternalformativ(GL_RENDERBUFFER, GL_RGB9_E5, GL_SAMPLES, 1, values.data()),
                    GL_INVALID_ENUM);
}

TEST_F(TextureState, DeletionUnbindsFromEveryUnit) {
    GLuint texture, sampler;
    glGenTextures(1, &texture);
    glGenSamplers(1, &sampler);
    // glGenTextures only reserves a name, which becomes a texture when it is first bound. A
    // sampler exists from glGenSamplers on.
    EXPECT_FALSE(glIsTexture(texture));
    EXPECT_TRUE(glIsSampler(sampler));
    EXPECT_FALSE(glIsSampler(sampler + 1));
    glActiveTexture(GL_TEXTURE3);
    glBindTexture(GL_TEXTURE_2D, texture);
    glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, 2, 2);
    glBindImageTexture(5, texture, 0, false, 0, GL_WRITE_ONLY, GL_RGBA8);
    glBindSampler(40, sampler);  // a unit that was never the active one
    EXPECT_EQ(Integer(GL_TEXTURE_BINDING_2D), GLint(texture));

    // Another unit is active during the deletion, so the bindings have to be found beyond the
    // active unit.
    glActiveTexture(GL_TEXTURE0);
    glDeleteTextures(1, &texture);
    glDeleteSamplers(1, &sampler);
    glActiveTexture(GL_TEXTURE3);
    EXPECT_EQ(Integer(GL_TEXTURE_BINDING_2D), 0);
    glActiveTexture(GL_TEXTURE0 + 40);
    EXPECT_EQ(Integer(GL_SAMPLER_BINDING), 0);
    GLint image = -1;
    glGetIntegeri_v(GL_IMAGE_BINDING_NAME, 5, &image);
    EXPECT_EQ(image, 0);
}

}  // namespace
