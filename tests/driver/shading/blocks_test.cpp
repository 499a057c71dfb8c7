// Lookups in block-compressed textures.

#include <algorithm>
#include <bit>
#include <cstdio>

#include "tests/driver/shading/shadingtest.h"

namespace {

// Uploads small hand-made ETC, EAC and ASTC images and lets a fragment shader compare what it
// reads with values known beforehand. Some blocks are written out as hex digits to test decoding;
// others come from Plain, where the red of a texel shows which block was found. NewEmptyTexture
// binds the texture that the following GL calls fill, then Holds draws with a condition in GLSL.
// The search through levels and layers builds its shader with Judge instead and checks for green
// itself.
class BlocksTest : public ShadingTest {
protected:
    using Bytes = std::vector<uint8_t>;

    // Shaders below use pixel coordinates as indices, so this size matters. The search gives each
    // mipmap level a row, and its longest chain, for 130 texels, has 8 levels. The test of volumes
    // takes z from the row, up to 7.
    BlocksTest() { setup.width = setup.height = 8; }

    // Two digits make a byte, so 16 digits give 8. The width in %2hhx stops sscanf after one pair.
    // Nothing is checked: an odd last digit is dropped, and a pair that is no number leaves its
    // byte zero.
    static Bytes FromHex(const std::string& text) {
        Bytes bytes(text.size() / 2);
        for (size_t i = 0; i < bytes.size(); ++i) std::sscanf(&text[2 * i], "%2hhx", &bytes[i]);
        return bytes;
    }

    // The red of all texels, 0 to 255, in a block of the format.
    static Bytes Plain(GLenum format, uint8_t red) {
        if (format == GL_COMPRESSED_R11_EAC) return {red, 0x0D, 0x92, 0x49, 0x24, 0x92, 0x49, 0x24};
        // One colour, with green and blue zero and alpha full. The block does not depend on its
        // size in texels, so the tests use it for footprints from 3x3x3 to 12x10.
        Bytes block = FromHex("fcfdffffffffffff000000000000ffff");
        // Red has 16 bits here. The same byte in both halves makes red * 257, which keeps the
        // quotient exact: 50 gives 0x3232 = 12850, and 12850 / 65535 = 50 / 255.
        block[8] = block[9] = red;
        return block;
    }
};

// The values follow from the rules of the formats: bases, steps, modes and weights, added up by hand.
TEST_F(BlocksTest, EveryModeOfABlockIsDecoded) {
    struct Case {
        GLenum format;
        const char *block, *condition;  // of t(x, y)
    };
    constexpr GLenum kAstc = GL_COMPRESSED_RGBA_ASTC_4x4;
    // Colours on a scale of 255 go through is, with a tolerance; t compares exactly and also
    // serves values beyond 0 to 1. The first block returns as sRGB, where its red 153 reads as
    // 81.2, because .6 on the sRGB curve is about .3185. The block that gives vec4(3, .5, 0, 1)
    // yields magenta, the error colour of ASTC, in the sRGB format.
    const Case cases[] = {
        // Halves side by side, and one above the other.
        {GL_ETC1_RGB8_OES, "84200f3c80000001",
         "is(0, 0, 153, 51, 17, 255) && is(1, 3, 141, 39, 5, 255) && is(2, 0, 115, 47, 255, 255) && "
         "is(3, 3, 21, 0, 208, 255)"},
        {GL_COMPRESSED_RGB8_ETC2, "87f8030300000000",
         "is(3, 1, 134, 255, 2, 255) && is(0, 2, 125, 255, 26, 255)"},
        // One colour and three, two and two, a plane.
        {GL_COMPRESSED_RGB8_ETC2, "153cf08b00030005",
         "is(0, 0, 223, 0, 104, 255) && is(0, 1, 255, 0, 136, 255) && is(0, 2, 255, 32, 168, 255) && "
         "is(0, 3, 153, 51, 204, 255)"},
        {GL_COMPRESSED_RGB8_ETC2, "2b05527e00030005",
         "is(0, 0, 147, 45, 232, 255) && is(0, 1, 193, 91, 255, 255) && is(0, 2, 62, 79, 11, 255) && "
         "is(0, 3, 108, 125, 57, 255)"},
        {GL_COMPRESSED_RGB8_ETC2, "2100046201fa1fc0",
         "is(0, 0, 65, 129, 0, 255) && is(2, 1, 130, 96, 128, 255)"},
        {GL_COMPRESSED_RGB8_PUNCHTHROUGH_ALPHA1_ETC2, "80f80024000c000a",
         "is(0, 0, 132, 255, 0, 255) && is(0, 1, 149, 255, 17, 255) && is(0, 2, 0, 0, 0, 0) && "
         "is(0, 3, 115, 238, 0, 255)"},
        {GL_COMPRESSED_RGBA8_ETC2_EAC, "64317c000000000084200f3c80000001",
         "is(0, 0, 153, 51, 17, 61) && is(0, 1, 141, 39, 5, 136) && is(3, 3, 21, 0, 208, 91)"},
        {GL_COMPRESSED_SRGB8_ETC2, "84200f3c80000001", "is(0, 0, 81.2, 8.4, 1.4, 255)"},
        {GL_COMPRESSED_R11_EAC, "64317c0000000000",
         "t(0, 0) == vec4(492. / 2047., 0, 0, 1) && t(0, 1).r == 1092. / 2047."},
        {GL_COMPRESSED_SIGNED_RG11_EAC, "80017c000000000064017c0000000000",
         "t(0, 0) == vec4(-1, 787. / 1023., 0, 1) && t(0, 1).rg == vec2(-1004, 812) / 1023."},
        // One colour; one of a high range.
        {kAstc, "fcfdffffffffffff0080ffff00000040", "t(3, 3) == vec4(.5, 1, 0, .25)"},
        {kAstc, "fcffffffffffffff004200380000003c", "t(3, 3) == vec4(3, .5, 0, 1)"},
        {GL_COMPRESSED_SRGB8_ALPHA8_ASTC_4x4, "fcffffffffffffff004200380000003c",
         "t(0, 0) == vec4(1, 0, 1, 1)"},
        // Two ends and weights between them; ends of a high range; green with weights of its own.
        {kAstc, "420001fe8180000100000000000000e0",
         "is(0, 0, 255, 64, 0, 255) && is(1, 0, 83.7, 64, 86, 255) && is(3, 3, 0, 64, 128, 255)"},
        {kAstc, "42600111f1f080790100000000000030",
         "t(0, 0) == vec4(2, 1, 2, 1) && t(1, 0) == vec4(4, 1, 1, 1)"},
        {kAstc, "410400fe010000000000004000000090",
         "t(0, 0) == vec4(1, 0, 1, 1) && t(1, 0) == vec4(0, 1, 0, 1) && t(2, 0) == vec4(0, 0, 0, 1)"},
        // Two partitions. A reserved mode.
        {kAstc, "42a8000000e0ff1f0000000000000000", "t(2, 0).r == 1. && t(3, 0).r == 0. && t(1, 2).r == 0."},
        {kAstc, "00000000000000000000000000000000", "t(0, 0) == vec4(1, 0, 1, 1)"},
    };
    for (const Case& c : cases) {
        const Bytes block = FromHex(c.block);
        NewEmptyTexture(GL_TEXTURE_2D);
        // The image is exactly one block, so the length of the block is the size that GL demands.
        // Any other length is an error and leaves the texture without an image.
        glCompressedTexImage2D(GL_TEXTURE_2D, 0, c.format, 4, 4, 0, GLsizei(block.size()), block.data());
        // The distance covers all four channels, yet .2 is strict: one step of 255 in a single
        // channel is already 1. highp matters because sampler2D defaults to lowp in GLSL ES, too
        // coarse for the exact comparisons.
        EXPECT_TRUE(
            Holds("#define t(x, y) texelFetch(image, ivec2(x, y), 0)\n"
                  "#define is(x, y, r, g, b, a) (distance(t(x, y) * 255., vec4(r, g, b, a)) < .2)\n"
                  "uniform highp sampler2D image;",
                  c.condition))
            << c.block;
    }
}

TEST_F(BlocksTest, BlocksOfVolumesAreDecoded) {
    struct Case {
        GLenum format;
        int size;
        const char *block, *condition;  // of t(x, y, z)
    };
    for (const Case& c :
         {// Two opposite corners have a weight. What lies between three others is on a tetrahedron.
          // Red runs from 0 without weight to 255 with full weight. The centre (1, 1, 1) is on the
          // line between the two weighted corners and must be full; an even blend of all eight
          // corners would give it two eighths, a red of 63.75.
          Case{GL_COMPRESSED_RGBA_ASTC_3x3x3_OES, 3, "130001fe8180000001000000000700e0",
               "is(0, 0, 0, 255, 64, 128) && is(1, 1, 1, 255, 64, 128) && is(2, 2, 2, 255, 64, 128) && "
               "is(1, 1, 0, 127.5, 64, 64) && is(2, 1, 1, 127.5, 64, 64) && is(2, 1, 0, 0, 64, 0)"},
          // Two partitions; one colour.
          {GL_COMPRESSED_RGBA_ASTC_4x4x4_OES, 4, "13a802e0ff1f00000000000000000000",
           "t(0, 1, 0).r == 1. && t(0, 1, 3).r == 0."},
          {GL_COMPRESSED_RGBA_ASTC_6x6x6_OES, 6, "fcfdffffffffffff0080ffff00000040",
           "t(5, 5, 5) == vec4(.5, 1, 0, .25)"}}) {
        NewEmptyTexture(GL_TEXTURE_3D);
        glCompressedTexImage3D(GL_TEXTURE_3D, 0, c.format, c.size, c.size, c.size, 0, 16,
                               FromHex(c.block).data());
        EXPECT_TRUE(
            Holds("#define t(x, y, z) texelFetch(image, ivec3(x, y, z), 0)\n"
                  "#define is(x, y, z, r, g, b) (distance(t(x, y, z) * 255., vec4(r, g, b, 255)) < .2)\n"
                  "uniform highp sampler3D image;",
                  c.condition))
            << c.block;
    }

    // The number of its level and block is the red of a texel. Each pixel looks at a row in every level.
    constexpr int kSize[] = {10, 7, 8};
    // The filter uses mipmaps, so a gap in the chain would make the texture incomplete. The loop
    // fills it down to the end: 10x7x8, 5x3x4, 2x1x2, 1x1x1.
    NewEmptyTexture(GL_TEXTURE_3D, GL_NEAREST_MIPMAP_NEAREST);
    for (int level = 0; level < 4; ++level) {
        int size[3], blocks[3];
        for (int i = 0; i < 3; ++i) {
            size[i] = std::max(kSize[i] >> level, 1);
            // Rounded up, since a block at the edge is stored whole: 10 texels take 4 blocks, 7
            // take 3.
            blocks[i] = (size[i] + 2) / 3;
        }
        Bytes bytes;
        for (int i = 0; i < blocks[0] * blocks[1] * blocks[2]; ++i) {
            // Blocks run along x, then y, then z, as GL expects, and the shader computes the same
            // number. Level 0 has 4 * 3 * 3 = 36 blocks, fewer than 50, so no number occurs in two
            // levels; the highest, 150, fits a byte.
            const Bytes block = Plain(GL_COMPRESSED_RGBA_ASTC_3x3x3_OES, uint8_t(50 * level + i));
            bytes.insert(bytes.end(), block.begin(), block.end());
        }
        glCompressedTexImage3D(GL_TEXTURE_3D, level, GL_COMPRESSED_RGBA_ASTC_3x3x3_OES, size[0], size[1],
                               size[2], 0, GLsizei(bytes.size()), bytes.data());
    }
    // ivec3(x, gl_FragCoord) takes y from the column of the pixel and z from its row; min clamps
    // them in smaller levels. In level 0 the texel (9, 6, 7) is in block (3, 2, 2), number (2 * 3
    // + 2) * 4 + 3 = 35.
    EXPECT_TRUE(
        Holds("uniform highp sampler3D image;"
              "bool found() { for (int level = 0; level < 4; ++level) {"
              "  ivec3 size = textureSize(image, level), count = (size + 2) / 3;"
              "  for (int x = 0; x < size.x; ++x) {"
              "    ivec3 at = min(ivec3(x, gl_FragCoord), size - 1), block = at / 3;"
              "    int number = 50 * level + (block.z * count.y + block.y) * count.x + block.x;"
              "    if (abs(texelFetch(image, at, level).r * 255. - float(number)) > .1) return false; } }"
              "  return true; }",
              "found()"));
}

// The red of a texel tells its block, layer or face, and level. Each pixel tries a texel of its row's level.
TEST_F(BlocksTest, BlocksAreFoundInEveryLevelAndLayer) {
    struct Format {
        GLenum format;
        int width, height;
    };
    // The last three members are pieces of GLSL. The expected red is computed from layer, and
    // lookup has to read that same layer, so the two must change together.
    struct Target {
        GLenum target;
        int width, height, depth;
        const char *layer, *sampler, *lookup;
    };
    // For cubes the depth counts faces. On the positive X face s runs against z and t against y,
    // hence at.yx: column 0 of 64 needs z = 1 - 1 / 64 to hit the middle of its texel. The last
    // coordinate 1 in the cube array is the second cube, which starts at layer 6.
    const Target targets[] = {
        {GL_TEXTURE_2D, 130, 75, 1, "0", "sampler2D", "texelFetch(t, ivec2(at), level)"},
        {GL_TEXTURE_2D_ARRAY, 40, 130, 3, "2", "sampler2DArray", "texelFetch(t, ivec3(at, 2), level)"},
        {GL_TEXTURE_3D, 70, 50, 5, "(textureSize(t, level).z - 1)", "sampler3D",
         "texelFetch(t, ivec3(at, LAYER), level)"},
        {GL_TEXTURE_CUBE_MAP, 64, 64, 6, "0", "samplerCube",
         "textureLod(t, vec3(1, 1. - (2. * at.yx + 1.) / size), float(level))"},
        {GL_TEXTURE_CUBE_MAP_ARRAY, 32, 32, 12, "6", "samplerCubeArray",
         "textureLod(t, vec4(1, 1. - (2. * at.yx + 1.) / size, 1), float(level))"},
    };
    // Along a row y advances three times as fast as x and wraps, so a few pixels meet many blocks.
    // The number repeats the formula of the upload, and % 256 matches the wrap of uint8_t there.
    // Neighbours differ by 3 across and 7 down, well beyond the tolerance.
    const std::string search = R"(
        in vec2 uv;
        uniform highp SAMPLER t;
        bool found() {
            int level = min(int(gl_FragCoord.y), LEVELS - 1);
            vec2 size = max(floor(SIZE / exp2(float(level))), 1.);
            vec2 at = floor(size * vec2(uv.x, fract(3. * uv.x)));
            ivec2 block = ivec2(at) / BLOCK;
            int number = (3 * block.x + 7 * block.y + 50 * LAYER + 20 * level) % 256;
            return abs(LOOKUP.r * 255. - float(number)) < .6;
        })";
    // The line break has to stay, because the next #define follows directly.
    const auto pair = [](int x, int y) { return "(" + std::to_string(x) + ", " + std::to_string(y) + ")\n"; };

    for (const Format& f : {Format{GL_COMPRESSED_R11_EAC, 4, 4},
                            {GL_COMPRESSED_RGBA_ASTC_5x4, 5, 4},
                            {GL_COMPRESSED_RGBA_ASTC_12x10, 12, 10}}) {
        for (const Target& t : targets) {
            SCOPED_TRACE(testing::Message() << std::hex << f.format << " " << t.sampler);
            const bool volume = t.target == GL_TEXTURE_3D;
            if (volume && f.format == GL_COMPRESSED_R11_EAC) continue;  // not in GL
            const bool flat = t.target == GL_TEXTURE_2D || t.target == GL_TEXTURE_CUBE_MAP;
            const int levels = std::bit_width(unsigned(std::max(t.width, t.height)));
            NewEmptyTexture(t.target, GL_NEAREST_MIPMAP_NEAREST);
            if (!volume) {
                flat ? glTexStorage2D(t.target, levels, f.format, t.width, t.height)
                     : glTexStorage3D(t.target, levels, f.format, t.width, t.height, t.depth);
            }
            // Layers are the fast index, so each level begins with layer 0. The allocation of
            // volumes below relies on that.
            for (int i = 0; i < levels * t.depth; ++i) {
                const int level = i / t.depth, layer = i % t.depth;
                // Unlike an array, a volume loses depth with each level: 5 slices, then 2, then 1.
                if (volume && layer >= std::max(t.depth >> level, 1)) continue;
                const int width = std::max(t.width >> level, 1), height = std::max(t.height >> level, 1);
                Bytes blocks;
                // Counted in texels, so a row covered only in part is included: a height of 75
                // with blocks 4 high gives 19 rows.
                for (int y = 0; y * f.height < height; ++y) {
                    for (int x = 0; x * f.width < width; ++x) {
                        // The cast wraps: in the array of 40x130 with 4x4 blocks, block (9, 32) of
                        // layer 2 in level 0 gets 27 + 224 + 100 = 351, stored as 95.
                        const Bytes block = Plain(f.format, uint8_t(3 * x + 7 * y + 50 * layer + 20 * level));
                        blocks.insert(blocks.end(), block.begin(), block.end());
                    }
                }
                const auto size = GLsizei(blocks.size());
                if (volume && layer == 0) {  // can't have immutable storage
                    const int depth = std::max(t.depth >> level, 1);
                    // So far there are blocks for one slice only, hence size * depth. The null
                    // pointer just reserves the level; the sub-image calls then fill each slice,
                    // this one too.
                    glCompressedTexImage3D(t.target, level, f.format, width, height, depth, 0, size * depth,
                                           nullptr);
                }
                const GLenum image =
                    t.target == GL_TEXTURE_2D ? t.target : GL_TEXTURE_CUBE_MAP_POSITIVE_X + i % 6;
                flat ? glCompressedTexSubImage2D(image, level, 0, 0, width, height, f.format, size,
                                                 blocks.data())
                     : glCompressedTexSubImage3D(t.target, level, 0, 0, layer, width, height, 1, f.format,
                                                 size, blocks.data());
            }
            UseFragmentShader(Judge("#define SAMPLER " + std::string(t.sampler) + "\n#define LOOKUP " +
                                        t.lookup + "\n#define LEVELS " + std::to_string(levels) +
                                        "\n#define LAYER " + t.layer + "\n#define SIZE vec2" +
                                        pair(t.width, t.height) + "#define BLOCK ivec2" +
                                        pair(f.width, f.height) + search,
                                    "found()"));
            // Without this, a draw that does nothing would pass on the green of the round before.
            Clear(kBlue);
            DrawQuad();
            EXPECT_TRUE(PixelsAre(Whole(), kGreen));
        }
    }
}

// Blocks that arrive one by one, from the application and from an image of plain pixels.
TEST_F(BlocksTest, SingleBlocksAreReplacedAndCopied) {
    struct Format {
        // A pixel of raw has as many bytes as a block, 8 or 16, which glCopyImageSubData demands.
        GLenum format, raw;  // with pixels as large as the blocks
        int width, height;
    };
    for (const Format& f : {Format{GL_COMPRESSED_R11_EAC, GL_RG32UI, 4, 4},
                            {GL_COMPRESSED_RGBA_ASTC_10x5, GL_RGBA32UI, 10, 5}}) {
        const auto condition = [&](const char* reds) {
            return "distance(vec4(t(0, 0), t(1, 0), t(0, 1), t(1, 1)) * 255., vec4(" + std::string(reds) +
                   ")) < 1.3";
        };
        const std::string block =
            "#define t(x, y) texture(image, (vec2(x, y) + .5) / 2.).r\n"
            "uniform highp sampler2D image;";
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
        Bytes blocks;
        for (uint8_t red : {10, 20, 30, 40}) {
            const Bytes each = Plain(f.format, red);
            blocks.insert(blocks.end(), each.begin(), each.end());
        }
        const auto size = GLsizei(blocks.size() / 4);
        glCompressedTexImage2D(GL_TEXTURE_2D, 0, f.format, 2 * f.width, 2 * f.height, 0, 4 * size,
                               blocks.data());
        EXPECT_TRUE(Holds(block, condition("10, 20, 30, 40")));
        // The offset has to fall on a block edge. This is the second block of the first row, so 20
        // becomes 50.
        glCompressedTexSubImage2D(GL_TEXTURE_2D, 0, f.width, 0, f.width, f.height, f.format, size,
                                  Plain(f.format, 50).data());
        EXPECT_TRUE(Holds(block, condition("10, 50, 30, 40")));

        const GLuint raw = NewTexture(1, 1, nullptr, f.raw);
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 1, 1, size == 8 ? GL_RG_INTEGER : GL_RGBA_INTEGER,
                        GL_UNSIGNED_INT, Plain(f.format, 60).data());
        // The extent counts pixels of the source: one of them fills the whole block at (0,
        // f.height), the third, so 30 becomes 60.
        glCopyImageSubData(raw, GL_TEXTURE_2D, 0, 0, 0, 0, texture, GL_TEXTURE_2D, 0, 0, f.height, 0, 1, 1,
                           1);
        // This binds the copy, so the last condition reads it and covers both copies at once: the
        // 60 has passed through the raw image first.
        const GLuint copy = NewEmptyTexture(GL_TEXTURE_2D);
        glTexStorage2D(GL_TEXTURE_2D, 1, f.format, 2 * f.width, 2 * f.height);
        glCopyImageSubData(texture, GL_TEXTURE_2D, 0, 0, 0, 0, copy, GL_TEXTURE_2D, 0, 0, 0, 0, 2 * f.width,
                           2 * f.height, 1);
        EXPECT_TRUE(Holds(block, condition("10, 50, 60, 40")));
    }
}

// Across the edges of the blocks and of the image.
TEST_F(BlocksTest, LookupsFilterTexelsOfSeveralBlocks) {
    struct Case {
        GLenum format;
        // A format with red alone takes only the red of the border colour; green and blue read 0
        // and alpha 1.
        const char* border;
    };
    for (const Case& c : {Case{GL_COMPRESSED_R11_EAC, "vec4(.2, 0, 0, 1)"},
                          {GL_COMPRESSED_RGBA_ASTC_4x4, "vec4(.2, .4, .6, .8)"}}) {
        NewEmptyTexture(GL_TEXTURE_2D);
        Bytes blocks = Plain(c.format, 0), second = Plain(c.format, 200);
        blocks.insert(blocks.end(), second.begin(), second.end());
        glCompressedTexImage2D(GL_TEXTURE_2D, 0, c.format, 8, 4, 0, GLsizei(blocks.size()), blocks.data());
        const float border[] = {.2f, .4f, .6f, .8f};
        glTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, border);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_BORDER);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
        // The middle of 8 texels is the edge between texels 3 and 4, so the filter gives (0 + 200)
        // / 2 = 100. textureGather starts at the smaller s and larger t and goes round by way of
        // the larger s: 0, 200, 200, 0. At -.5 only the border takes part.
        EXPECT_TRUE(
            Holds("uniform highp sampler2D t;",
                  "near(texture(t, vec2(.5)), vec4(100, 0, 0, 255) / 255.) && near(texture(t, vec2(-.5)), " +
                      std::string(c.border) +
                      ") && near(textureGather(t, vec2(.5)), vec4(0, 200, 200, 0) / 255.)"));
    }
}

}  // namespace
