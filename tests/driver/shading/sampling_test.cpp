// Lookups in textures of every target. The GPU works out by itself where levels and layers lie.

#include <algorithm>
#include <bit>
#include <cfenv>

#include "tests/driver/shading/shadingtest.h"

namespace {

// Looks up texels whose colours tell where they lie, and checks in the shader that the right ones
// arrive. NewNumbered fills a texture so that a texel's channels are its own coordinates and
// level, and leaves it bound; Finds then draws with a lookup and compares it with the expected
// numbers, one level to a column. Lookups for which the place doesn't matter use plain colours,
// and shadow lookups use depths. The filters that NewNumbered sets can be changed between the two
// calls.
class SamplingTest : public ShadingTest {
protected:
    // Eight columns let LEVEL run from 0 to 7, as many levels as a texture 130 or 140 wide has.
    SamplingTest() { setup.width = setup.height = 8; }

    // With all its levels. A texel holds its x, y, layer (or slice, or face) and level.
    static void NewNumbered(GLenum target, GLenum format, int width, int height, int depth = 1) {
        BindNewTexture(target);
        // The bit width is the number of levels: 130 takes 8 bits and shrinks to 1 at level 7.
        // Slices of a 3D texture are halved too, layers are not.
        int levels = std::bit_width(unsigned(std::max({width, height, target == GL_TEXTURE_3D ? depth : 1})));
        // A cube map is allocated as a whole but filled face by face, so `depth` has to be 6 for
        // it.
        bool flat = target == GL_TEXTURE_2D || target == GL_TEXTURE_CUBE_MAP;
        flat ? glTexStorage2D(target, levels, format, width, height)
             : glTexStorage3D(target, levels, format, width, height, depth);
        for (int level = 0; level < levels; ++level) {
            int w = std::max(width >> level, 1), h = std::max(height >> level, 1);
            for (int z = 0; z < (target == GL_TEXTURE_3D ? std::max(depth >> level, 1) : depth); ++z) {
                std::vector<Rgba> bytes;
                std::vector<float> floats;
                for (int i = 0; i < w * h; ++i) {
                    bytes.push_back({uint8_t(i % w), uint8_t(i / w), uint8_t(z), uint8_t(level)});
                    // Divided by 255 to read like a normalized byte. A half float rounds 139 / 255
                    // by at most 1 / 4096, which is .06 after scaling and within the .1 that Finds
                    // allows.
                    for (int value : {i % w, i / w, z, level}) floats.push_back(value / 255.0f);
                }
                GLenum type = format == GL_RGBA8 ? GL_UNSIGNED_BYTE : GL_FLOAT;
                const void* pixels = format == GL_RGBA8 ? static_cast<void*>(bytes.data()) : floats.data();
                flat ? glTexSubImage2D(target == GL_TEXTURE_2D ? target : GL_TEXTURE_CUBE_MAP_POSITIVE_X + z,
                                       level, 0, 0, w, h, GL_RGBA, type, pixels)
                     : glTexSubImage3D(target, level, 0, 0, z, w, h, 1, GL_RGBA, type, pixels);
            }
        }
        // Nothing is blended between texels or levels, so a lookup gives the numbers of a single
        // texel.
        glTexParameteri(target, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
        glTexParameteri(target, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    }

    // `LEVEL` is the column of the fragment.
    testing::AssertionResult Finds(const std::string& sampler, const std::string& lookup,
                                   const std::string& texel) {
        return Holds("#define LEVEL int(gl_FragCoord.x)\nuniform highp " + sampler + " t;",
                     "distance(" + lookup + " * 255., vec4(" + texel + ")) < .1");
    }
};

// The last texel of the last layer of each level. RGBA8 is compressed, and the small levels of RGBA16F are
// linear.
TEST_F(SamplingTest, EveryLevelAndLayerIsFound) {
    for (GLenum format : {GL_RGBA8, GL_RGBA16F}) {
        SCOPED_TRACE(format);
        // .999 falls into the last texel at each level: .999 * 130 = 129.87 at level 0. At level 5
        // the size is 4 by 1, and the last texel is (3, 0).
        NewNumbered(GL_TEXTURE_2D, format, 130, 37);
        EXPECT_TRUE(Finds("sampler2D", "textureLod(t, vec2(.999), float(LEVEL))",
                          "max(ivec2(130, 37) >> LEVEL, 1) - 1, 0, LEVEL"));
        NewNumbered(GL_TEXTURE_2D_ARRAY, format, 20, 128, 3);
        EXPECT_TRUE(Finds("sampler2DArray", "texelFetch(t, textureSize(t, LEVEL) - 1, LEVEL)",
                          "max(ivec2(20, 128) >> LEVEL, 1) - 1, 2, LEVEL"));
        // The slices shrink from 9 to 4, 2 and 1, so the expected third number falls with the
        // level.
        NewNumbered(GL_TEXTURE_3D, format, 140, 70, 9);
        EXPECT_TRUE(Finds("sampler3D", "textureLod(t, vec3(.999), float(LEVEL))",
                          "max(ivec3(140, 70, 9) >> LEVEL, 1) - 1, LEVEL"));
        // -z is the largest component, which means face 5. There s grows with -x and t with -y,
        // which leads to the last column and the first row. The levels end at 5, so columns 6 and
        // 7 read that one again.
        NewNumbered(GL_TEXTURE_CUBE_MAP, format, 32, 32, 6);
        EXPECT_TRUE(Finds("samplerCube", "textureLod(t, vec3(-.99, .99, -1), float(LEVEL))",
                          "max(32 >> LEVEL, 1) - 1, 0, 5, min(LEVEL, 5)"));
        // +y is the largest component, face 2, and in cube 1 that is layer 1 * 6 + 2 = 8. s
        // follows x and t follows z.
        NewNumbered(GL_TEXTURE_CUBE_MAP_ARRAY, format, 16, 16, 12);
        EXPECT_TRUE(Finds("samplerCubeArray", "textureLod(t, vec4(-.99, 1, .99, 1), float(LEVEL))",
                          "0, max(16 >> LEVEL, 1) - 1, 8, min(LEVEL, 4)"));
    }
}

// Neighbouring pixels read the same texel here, so that the GPU takes the logarithm of 0.
TEST_F(SamplingTest, ApplicationsMayTrapFloatExceptions) {
    std::fenv_t before;
    std::fegetenv(&before);
    // An exception raised in this thread now ends the test with SIGFPE, so getting through is the
    // whole expectation.
    feenableexcept(FE_DIVBYZERO | FE_INVALID | FE_OVERFLOW);
    NewTexture(1, 1, &kRed);
    UseFragmentShader(
        "uniform sampler2D s; out vec4 o; void main() { o = texture(s, vec2(0.5)) / (1.0 / 0.0); }");
    DrawQuad();
    // Waits for the drawing while the exceptions are still trapped.
    glFinish();
    std::fesetenv(&before);
}

TEST_F(SamplingTest, LookupsFilterAndWrap) {
    struct Case {
        GLenum name;
        GLint value;
        const char *lookup, *texel;
    };
    // 32 texels over 8 pixels make 4 per pixel, hence level 2 for a plain lookup; the bias of -1
    // makes it 1. A gradient of .25 spans 8 texels, hence level 3. Gathering at (.25, .5) takes
    // rows 15 and 16, the upper one first. Mirrored, 1.1 becomes .9, and .9 * 32 = 28.8, while t
    // still repeats. Level 1.25 mixes 8 and 4 as .75 * 8 + .25 * 4 = 7. Levels count from the
    // base, so 2 becomes 3.
    const Case cases[] = {
        {GL_TEXTURE_WRAP_S, GL_REPEAT, "texture(t, uv)", "ivec2(gl_FragCoord), 0, 2"},
        {GL_TEXTURE_WRAP_S, GL_REPEAT, "textureProj(t, vec3(uv * 3., 3), -1.).zwzw", "0, 1, 0, 1"},
        {GL_TEXTURE_WRAP_S, GL_REPEAT, "textureGrad(t, vec2(0), vec2(0), vec2(.25, 0))", "0, 0, 0, 3"},
        {GL_TEXTURE_WRAP_S, GL_REPEAT, "textureOffset(t, vec2(.01), ivec2(-1, 2))", "31, 2, 0, 0"},
        {GL_TEXTURE_WRAP_S, GL_REPEAT, "textureGather(t, vec2(.25, .5), 1)", "16, 16, 15, 15"},
        {GL_TEXTURE_WRAP_S, GL_REPEAT,
         "textureGatherOffsets(t, vec2(.25), ivec2[](ivec2(1), ivec2(2), ivec2(3), ivec2(-4)))",
         "8, 9, 10, 3"},
        {GL_TEXTURE_WRAP_S, GL_MIRRORED_REPEAT, "texture(t, vec2(1.1, 1.1))", "28, 3, 0, 0"},
        {GL_TEXTURE_WRAP_S, GL_CLAMP_TO_BORDER, "texture(t, vec2(1.1, 0))", "255, 0, 51, 255"},
        {GL_TEXTURE_MAG_FILTER, GL_LINEAR, "texture(t, vec2(4.75, 9) / 32.)", "4.25, 8.5, 0, 0"},
        {GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_LINEAR, "textureLod(t, vec2(.51), 1.25)", "7, 7, 0, 1.25"},
        {GL_TEXTURE_MIN_FILTER, GL_NEAREST, "textureLod(t, vec2(.51), 3.)", "16, 16, 0, 0"},
        {GL_TEXTURE_MAX_LOD, 1, "textureLod(t, vec2(0), 4.)", "0, 0, 0, 1"},
        {GL_TEXTURE_BASE_LEVEL, 1, "textureLod(t, vec2(.51), 2.)", "2, 2, 0, 3"},
    };
    for (const Case& c : cases) {
        // A new texture for each case, so that the parameter set by the last one is gone.
        NewNumbered(GL_TEXTURE_2D, GL_RGBA8, 32, 32);
        const float border[] = {1, 0, 0.2f, 1};
        glTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, border);
        glTexParameteri(GL_TEXTURE_2D, c.name, c.value);
        EXPECT_TRUE(Finds("sampler2D", c.lookup, c.texel));
    }

    // On the edge between the faces 0 and 2.
    NewNumbered(GL_TEXTURE_CUBE_MAP, GL_RGBA8, 4, 4, 6);
    glTexParameteri(GL_TEXTURE_CUBE_MAP, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    // The edge mixes texel (1, 0) of face 0 with (3, 2) of face 2 in equal parts: (1 + 3) / 2 = 2,
    // (0 + 2) / 2 = 1, and the face number comes out as 1.
    EXPECT_TRUE(Finds("samplerCube", "texture(t, vec3(1, 1, .25))", "2, 1, 1, 0"));
}

// Which texel it is doesn't matter there, so all are alike.
TEST_F(SamplingTest, LookupsFarOutsideOrWithoutADirectionShowATexel) {
    const float green[] = {0, 1, 0, 1};
    NewTexture(1, 1, &kGreen);
    // Green as well, since GL_CLAMP_TO_BORDER shows the border instead of the texel.
    glTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, green);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    for (GLint wrap : {GL_REPEAT, GL_CLAMP_TO_EDGE, GL_MIRRORED_REPEAT, GL_CLAMP_TO_BORDER}) {
        SCOPED_TRACE(wrap);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, wrap);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, wrap);
        // From 2^24 on a float has no fraction left, and 3e7 is beyond that. 3e9 exceeds a signed
        // 32-bit integer, and 1e30 one of 64 bits.
        for (const char* at : {"3e7, -3e7", "3e9, 0", "0, -1e30"})
            EXPECT_TRUE(Holds("uniform sampler2D t;",
                              "near(texture(t, vec2(" + std::string(at) + ")), vec4(0, 1, 0, 1))"));
    }

    BindNewTexture(GL_TEXTURE_CUBE_MAP);
    glTexStorage2D(GL_TEXTURE_CUBE_MAP, 1, GL_RGBA8, 1, 1);
    for (int face = 0; face < 6; ++face)
        glTexSubImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, 0, 0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE,
                        &kGreen);
    // Zero has no largest component, 3e38 overflows when it is doubled or squared, and -1e-38 is
    // smaller than the normal floats.
    for (const char* direction : {"0", "3e38", "-1e-38"})
        EXPECT_TRUE(Holds("uniform samplerCube t;",
                          "near(texture(t, vec3(" + std::string(direction) + ")), vec4(0, 1, 0, 1))"));
}

TEST_F(SamplingTest, ShadowLookupsCompareBeforeTheyFilter) {
    const float depths[] = {0.2f, 0.6f};
    glTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT32F, 2, 1, 0, GL_DEPTH_COMPONENT, GL_FLOAT, depths);
    // The default filter needs mipmaps, and with level 0 alone the texture would be incomplete.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
    // By default a reference passes if it is at most the depth. At .375 the weights are .75 and
    // .25, and .4 passes against .6 alone, which gives .25. Filtering first would give a depth of
    // .3 and the result 0.
    EXPECT_TRUE(Holds("uniform highp sampler2DShadow t;",
                      "near(vec4(texture(t, vec3(.375, 0, .4)), textureProj(t, vec4(1.5, 0, 1, 2)), "
                      "texture(t, vec3(.5, 0, .7)), 0), vec4(.25, 1, 0, 0)) &&"
                      "textureGather(t, vec2(.5), .4) == vec4(0, 1, 1, 0)"));
}

TEST_F(SamplingTest, SamplersTravelInArraysStructuresAndParameters) {
    // s[1].t[1] is yellow, doubled by the weight. s[0].t[0] keeps the default unit 0, where a
    // lookup without a complete texture gives (0, 0, 0, 1).
    GLuint program =
        UseFragmentShader(Judge("struct S { float weight; sampler2D t[2]; }; uniform S s[2]; uniform int one;"
                                "vec4 first(sampler2D t) { return texture(t, vec2(0)); }"
                                "vec4 second(S of) { return first(of.t[one]) * of.weight; }",
                                "second(s[1]) == vec4(2, 2, 0, 2) && first(s[0].t[0]) == vec4(0, 0, 0, 1)"));
    // Selected before NewTexture, so that the yellow texture is bound to unit 5 and not to unit 0.
    glActiveTexture(GL_TEXTURE5);
    NewTexture(1, 1, &kYellow);
    glUniform1i(glGetUniformLocation(program, "s[1].t[1]"), 5);
    glUniform1f(glGetUniformLocation(program, "s[1].weight"), 2);
    glUniform1i(glGetUniformLocation(program, "one"), 1);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

}  // namespace
