/*
 * Fills textures of many formats, targets and layouts with known texels, uses them in draws,
 * copies and reads, and compares what comes back, so that texels which get lost or mixed up while
 * the driver packs, moves or replaces a texture show as a difference. The fixture's helpers return
 * the random texels they upload; a test keeps these as its model, changes the model with each
 * update, and compares it with what shaders see. Many tests put an update between a draw and the
 * reading of its pixels: the draw has to show the old texels and the next one the new. Others also
 * count submissions, copied bytes, waits or memory, and drop the counts so far just before the
 * commands in question. Where a test goes through settings, it restarts first and makes its
 * textures afterwards.
 */
#include <bit>
#include <cmath>
#include <filesystem>
#include <set>

#include "tests/driver/storage/storagetest.h"
#include "tests/harness/phonefiles.h"

namespace {

constexpr GLenum k2D = GL_TEXTURE_2D;
using Pixels = std::vector<Rgba>;

// It has no fields: the helpers work on the texture that is bound to the 2D target of unit 0, and
// draw over the lower left corner of the current framebuffer. The test itself has to remember
// which texels it expects.
class TextureTest : public StorageTest {
protected:
    // With random pixels, which it returns.
    Pixels Specify(int level, int width, int height) {
        const Pixels pixels = RandomPixels(width * height);
        // An image that the level had before is replaced, whatever its size was. Tests use this to
        // make a level that doesn't fit its chain, and then one that fits again.
        glTexImage2D(k2D, level, GL_RGBA8, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        return pixels;
    }
    // Square levels down to a single texel, the largest first. A size of 32 gives six levels, 32,
    // 16, 8, 4, 2 and 1, since 32 >> 6 is 0 and ends the loop. An entry's index is its level.
    std::vector<Pixels> SpecifyChain(int size) {
        std::vector<Pixels> levels;
        for (int level = 0; size >> level; ++level)
            levels.push_back(Specify(level, size >> level, size >> level));
        return levels;
    }
    // `base` has to be the texture's current base level, because shaders count from there while
    // `levels` counts from 0. With a base of 2, levels[2] is fetched as level 0.
    void ExpectChain(const std::vector<Pixels>& levels, int base = 0) {
        for (int level = base; level < int(levels.size()); ++level) {
            // The side follows from the count of texels, 64 of them being 8 by 8, so this works
            // for square levels only.
            const int size = int(std::sqrt(levels[level].size()));
            EXPECT_TRUE(Same(Sampled(size, size, level - base), levels[level])) << "level " << level;
        }
    }
    // An incomplete texture gives opaque black, so this tells something only about textures whose
    // own texels have another colour. It samples with `texture`, for which the filter decides
    // whether the smaller levels count.
    bool SamplesAsIncomplete() {
        DrawTexels("sampler2D", "texture(source, uv)", 4, 4);
        // One pixel inside the 4 by 4 quad is enough, as an incomplete texture has the same colour
        // everywhere.
        return ReadPixel(1, 1) == kBlack;
    }
};

// The first component of each texel is a small number, so that all formats can be compared as bytes.
TEST_F(TextureTest, EveryKindOfFormatIsSampledAsItWasUploaded) {
    // `encode` puts a small number into a client pixel, and `red` is the expression that gets it
    // back from the texel `t`. Each format goes there and back by its own rule, but the comparison
    // is the same for all of them.
    struct Case {
        GLenum internalFormat, format, type;
        int size;         // of a client pixel
        const char* red;  // the number again
        // It gets a pixel whose bytes are all zero, and so sets just those that hold the number.
        void (*encode)(int number, uint8_t* pixel);
    };
    // The lowest byte comes first in memory. So this also serves integers of 16 and 32 bits, the
    // red of 2_10_10_10_REV, and the stencil in the low byte of 24_8.
    constexpr auto byte = [](int n, uint8_t* p) { *p = uint8_t(n); };
    constexpr auto blueFirst = [](int n, uint8_t* p) { p[2] = uint8_t(n); };
    // Parts of 32 are exact even in the small floats: 10 / 32 is 0.3125, which needs two bits of
    // mantissa. They also stay below 1, as depth has to.
    constexpr auto single = [](int n, uint8_t* p) {
        const float f = float(n) / 32;
        std::memcpy(p, &f, 4);
    };
    // 0x3C00 is 1.0 as a half float, and each step of the low byte adds 1 / 1024. The number 5
    // gives 0x3C05, and (t.r - 1.0) * 1024.0 makes 5 of it again.
    constexpr auto half = [](int n, uint8_t* p) { p[1] = 0x3C, p[0] = uint8_t(n); };
    // Red is in the top five bits of the 16, which are the top five of the second byte: 10 becomes
    // 0x5000, and 0x5000 >> 11 is 10.
    constexpr auto top5 = [](int n, uint8_t* p) { p[1] = uint8_t(n << 3); };
    constexpr auto top4 = [](int n, uint8_t* p) { p[1] = uint8_t(n << 4); };
    // The same byte twice is n * 257, and 65535 is 255 * 257, so the value is exactly n / 255. For
    // the signed formats 257 * 127.5 / 32767 is so close to 1 that rounding gives n.
    constexpr auto unorm16 = [](int n, uint8_t* p) { p[0] = p[1] = uint8_t(n); };
    // The same byte four times is n / 255 of the full range, and its top 24 bits are so too. Hence
    // it fits depth of 24 bits, with and without stencil behind it.
    constexpr auto unorm32 = [](int n, uint8_t* p) { p[0] = p[1] = p[2] = p[3] = uint8_t(n); };
    // Some expressions use a second component to check what the format adds: for RGB8 alpha has to
    // read as 1, for GL_ALPHA red has to read as 0, and luminance has to be in blue as well.
    // RGB565 from bytes loses precision, but not the number: 10 * 255 / 31 is 82, and 82 * 31 /
    // 255 rounds to 10.
    const Case cases[] = {
        {GL_R8, GL_RED, GL_UNSIGNED_BYTE, 1, "t.r * 255.0", byte},
        {GL_RG8, GL_RG, GL_UNSIGNED_BYTE, 2, "t.r * 255.0", byte},
        {GL_RGB8, GL_RGB, GL_UNSIGNED_BYTE, 3, "t.r * t.a * 255.0", byte},
        {GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE, 4, "t.r * 255.0", byte},
        {GL_BGRA_EXT, GL_BGRA_EXT, GL_UNSIGNED_BYTE, 4, "t.r * 255.0", blueFirst},
        {GL_SRGB8, GL_RGB, GL_UNSIGNED_BYTE, 3, "t.r * 12.92 * 255.0", byte},
        {GL_SRGB8_ALPHA8, GL_RGBA, GL_UNSIGNED_BYTE, 4, "t.r * 12.92 * 255.0", byte},
        {GL_ALPHA, GL_ALPHA, GL_UNSIGNED_BYTE, 1, "(t.a + t.r) * 255.0", byte},
        {GL_LUMINANCE, GL_LUMINANCE, GL_UNSIGNED_BYTE, 1, "t.b * t.a * 255.0", byte},
        {GL_LUMINANCE_ALPHA, GL_LUMINANCE_ALPHA, GL_UNSIGNED_BYTE, 2, "(t.g + t.a) * 255.0", byte},
        {GL_R8_SNORM, GL_RED, GL_BYTE, 1, "t.r * 127.0", byte},
        {GL_RG8_SNORM, GL_RG, GL_BYTE, 2, "t.r * 127.0", byte},
        {GL_RGB8_SNORM, GL_RGB, GL_BYTE, 3, "t.r * 127.0", byte},
        {GL_RGBA8_SNORM, GL_RGBA, GL_BYTE, 4, "t.r * 127.0", byte},
        {GL_RGB565, GL_RGB, GL_UNSIGNED_SHORT_5_6_5, 2, "t.r * 31.0", top5},
        {GL_RGB565, GL_RGB, GL_UNSIGNED_BYTE, 3, "t.r * 31.0",
         [](int n, uint8_t* p) { *p = uint8_t(n * 255 / 31); }},
        {GL_RGB5_A1, GL_RGBA, GL_UNSIGNED_SHORT_5_5_5_1, 2, "t.r * 31.0", top5},
        {GL_RGBA4, GL_RGBA, GL_UNSIGNED_SHORT_4_4_4_4, 2, "t.r * 15.0", top4},
        {GL_RGB10_A2, GL_RGBA, GL_UNSIGNED_INT_2_10_10_10_REV, 4, "t.r * 1023.0", byte},
        {GL_R16_EXT, GL_RED, GL_UNSIGNED_SHORT, 2, "t.r * 255.0", unorm16},
        {GL_RG16_EXT, GL_RG, GL_UNSIGNED_SHORT, 4, "t.r * 255.0", unorm16},
        {GL_RGB16_EXT, GL_RGB, GL_UNSIGNED_SHORT, 6, "t.r * 255.0", unorm16},
        {GL_RGBA16_EXT, GL_RGBA, GL_UNSIGNED_SHORT, 8, "t.r * 255.0", unorm16},
        {GL_R16_SNORM_EXT, GL_RED, GL_SHORT, 2, "t.r * 127.5", unorm16},
        {GL_RG16_SNORM_EXT, GL_RG, GL_SHORT, 4, "t.r * 127.5", unorm16},
        {GL_RGB16_SNORM_EXT, GL_RGB, GL_SHORT, 6, "t.r * 127.5", unorm16},
        {GL_RGBA16_SNORM_EXT, GL_RGBA, GL_SHORT, 8, "t.r * 127.5", unorm16},
        {GL_SR8_EXT, GL_RED, GL_UNSIGNED_BYTE, 1, "t.r * 12.92 * 255.0", byte},
        {GL_R16F, GL_RED, GL_HALF_FLOAT, 2, "(t.r - 1.0) * 1024.0", half},
        {GL_RG16F, GL_RG, GL_FLOAT, 8, "t.r * 32.0", single},
        {GL_RGB16F, GL_RGB, GL_HALF_FLOAT, 6, "(t.r - 1.0) * 1024.0", half},
        {GL_RGBA16F, GL_RGBA, GL_HALF_FLOAT, 8, "(t.r - 1.0) * 1024.0", half},
        {GL_R32F, GL_RED, GL_FLOAT, 4, "t.r * 32.0", single},
        {GL_RG32F, GL_RG, GL_FLOAT, 8, "t.r * 32.0", single},
        {GL_RGB32F, GL_RGB, GL_FLOAT, 12, "t.r * 32.0", single},
        {GL_RGBA32F, GL_RGBA, GL_FLOAT, 16, "t.r * 32.0", single},
        {GL_R11F_G11F_B10F, GL_RGB, GL_FLOAT, 12, "t.r * 32.0", single},
        {GL_RGB9_E5, GL_RGB, GL_FLOAT, 12, "t.r * 32.0", single},
        {GL_DEPTH_COMPONENT16, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT, 2, "t.r * 255.0", unorm16},
        {GL_DEPTH_COMPONENT24, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, 4, "t.r * 255.0", unorm32},
        {GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8, 4, "t.r * 255.0", unorm32},
        {GL_DEPTH_COMPONENT32F, GL_DEPTH_COMPONENT, GL_FLOAT, 4, "t.r * 32.0", single},
        {GL_DEPTH32F_STENCIL8, GL_DEPTH_STENCIL, GL_FLOAT_32_UNSIGNED_INT_24_8_REV, 8, "t.r * 32.0", single},
        // Without `red` they are integers; of depth and stencil, the stencil.
        {GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8, 4, nullptr, byte},
        {GL_DEPTH32F_STENCIL8, GL_DEPTH_STENCIL, GL_FLOAT_32_UNSIGNED_INT_24_8_REV, 8, nullptr,
         [](int n, uint8_t* p) { p[4] = uint8_t(n); }},
        {GL_STENCIL_INDEX8, GL_STENCIL_INDEX, GL_UNSIGNED_BYTE, 1, nullptr, byte},
        {GL_RGB10_A2UI, GL_RGBA_INTEGER, GL_UNSIGNED_INT_2_10_10_10_REV, 4, nullptr, byte},
#define INTEGERS(bits, type)                                                   \
    {GL_R##bits, GL_RED_INTEGER, type, 1 * SIZE(bits), nullptr, byte},         \
        {GL_RG##bits, GL_RG_INTEGER, type, 2 * SIZE(bits), nullptr, byte},     \
        {GL_RGB##bits, GL_RGB_INTEGER, type, 3 * SIZE(bits), nullptr, byte}, { \
        GL_RGBA##bits, GL_RGBA_INTEGER, type, 4 * SIZE(bits), nullptr, byte    \
    }
#define SIZE(bits) std::atoi(#bits) / 8
        INTEGERS(8UI, GL_UNSIGNED_BYTE),
        INTEGERS(16UI, GL_UNSIGNED_SHORT),
        INTEGERS(32UI, GL_UNSIGNED_INT),
        INTEGERS(8I, GL_BYTE),
        INTEGERS(16I, GL_SHORT),
        INTEGERS(32I, GL_INT),
#undef SIZE
#undef INTEGERS
    };
    constexpr int kWidth = 19, kHeight = 5;
    for (const auto& settings : {{}, kWithoutCompression}) {
        RestartWith(settings);
        pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
        // The uploads are packed without gaps. With the default alignment of 4, a row of 19 pixels
        // of 3 bytes, 57 bytes in all, would be taken for 60.
        glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
        for (const Case& c : cases) {
            // The last number is the count of settings: 0 for the defaults, 2 for those without
            // compression.
            SCOPED_TRACE(testing::Message()
                         << std::hex << c.internalFormat << " from " << c.type << " " << settings.size());
            // Only red is ever filled in. The other components stay zero, alpha included, and that
            // is what the shader writes there.
            Pixels expected(kWidth * kHeight);
            // Puts new numbers into a rectangle of the texture and into the same place of
            // `expected`, which therefore holds the texture as it is after all uploads so far.
            const auto upload = [&](GlRect rect) {
                Bytes bytes(rect.width * rect.height * c.size);
                for (int i = 0; i < rect.width * rect.height; ++i) {
                    // The limit of 10 is there for several formats. Four bits hold no more than
                    // 15, and sRGB is linear just near black: 10 / 255 is 0.039, below the bend at
                    // 0.04045, so a factor of 12.92 undoes it, while 11 would be above.
                    const int number = Between(0, 10);
                    c.encode(number, &bytes[i * c.size]);
                    // In the rectangle {3, 1, 13, 3}, i = 15 is row 1 and column 2. That is row 2
                    // and column 5 of the texture, hence element 2 * 19 + 5 = 43.
                    expected[(rect.y + i / rect.width) * kWidth + rect.x + i % rect.width].r =
                        uint8_t(number);
                }
                glTexSubImage2D(k2D, 0, rect.x, rect.y, rect.width, rect.height, c.format, c.type,
                                bytes.data());
            };
            // The signed normalized formats have these types too, but they come with `red` and so
            // get a plain sampler before this is asked.
            const bool isSigned = c.type == GL_BYTE || c.type == GL_SHORT || c.type == GL_INT;
            std::string red = c.red ? c.red : "float(t.r)";
            // The `t` gives way to the fetch and the dot stays, so "t.r * t.a" becomes two
            // fetches. What is put in has no "t." of its own, and so the loop ends.
            for (size_t at; (at = red.find("t.")) != red.npos;)
                red.replace(at, 1, "texelFetch(source, p, 0)");
            // The number goes to red as a byte: 7 becomes 7 / 255 and is read as 7. Rounding first
            // removes the small errors of normalized and sRGB formats.
            const auto draw = [&] {
                DrawTexels(c.red      ? "sampler2D"
                           : isSigned ? "isampler2D"
                                      : "usampler2D",
                           "vec4(round(" + red + ") / 255.0, 0, 0, 0)", kWidth, kHeight);
            };

            NewEmptyTexture(k2D);
            glTexImage2D(k2D, 0, GLint(c.internalFormat), kWidth, kHeight, 0, c.format, c.type, nullptr);
            // The mode has an effect on formats with depth and stencil only, so it can be set for
            // the plain integers as well.
            if (!c.red) glTexParameteri(k2D, GL_DEPTH_STENCIL_TEXTURE_MODE, GL_STENCIL_INDEX);
            upload({0, 0, kWidth, kHeight});
            draw();
            // A copy, because the next upload changes `expected`, while the draw before it must
            // not show that.
            const Pixels first = expected;
            upload({3, 1, 13, 3});  // while the draw needs the old texels
            EXPECT_TRUE(Same(ReadPixels({0, 0, kWidth, kHeight}), first));
            upload({1, 2, 5, 3});  // idle, and written by the GPU
            draw();
            EXPECT_TRUE(Same(ReadPixels({0, 0, kWidth, kHeight}), expected));
            // Asked within the loop, so that an error is reported with the format that causes it,
            // and doesn't stay for the next.
            EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        }
    }
}

// Level by level they are packed by copies; as immutable storage they are packed from the start.
TEST_F(TextureTest, EveryLayerAndLevelOfEveryTargetKeepsItsTexels) {
    // `depth` counts the layers of an array, the faces of cubes, or the slices of a 3D texture.
    // `texel` is the expression for the texel at `p` of the current level and layer.
    struct Case {
        GLenum target;
        int width, height, depth;
        const char *sampler, *texel;
    };
    // The direction of the middle of texel `p` on the face of the layer.
    const std::string cube =
        "vec3[](vec3(1, -S.yx), vec3(-1, -S.y, S.x), vec3(S.x, 1, S.y), vec3(S.x, -1, -S.y),"
        "vec3(S.x, -S.y, 1), vec3(-S, -1))[layer % 6]";
    // S stands for the place on the face, from -1 to 1. In the middle of the quad it is 0, and
    // layer 0 then looks along (1, 0, 0), the middle of the face at positive x.
    std::string direction = cube;
    for (size_t at; (at = direction.find('S')) != direction.npos;)
        direction.replace(at, 1, "(uv * 2.0 - 1.0)");
    // Shaders can't fetch texels of a cube by their integer place, so these are sampled in a
    // direction. With the nearest filter the middle of a texel gives just that texel. In an array
    // of cubes layer 7 is face 1 of cube 1.
    const std::string cubeTexel = "textureLod(source, " + direction + ", float(level))";
    const std::string cubeArrayTexel = "textureLod(source, vec4(" + direction + ", layer / 6), float(level))";
    // No size is a power of two, so halving rounds down: 61 goes to 30, 15, 7, 3 and 1. The
    // strings behind `c_str` live as long as the table.
    const Case cases[] = {
        {k2D, 61, 35, 1, "sampler2D", "texelFetch(source, p, level)"},
        {GL_TEXTURE_2D_ARRAY, 33, 9, 3, "sampler2DArray", "texelFetch(source, ivec3(p, layer), level)"},
        {GL_TEXTURE_3D, 21, 37, 5, "sampler3D", "texelFetch(source, ivec3(p, layer), level)"},
        {GL_TEXTURE_CUBE_MAP, 18, 18, 6, "samplerCube", cubeTexel.c_str()},
        {GL_TEXTURE_CUBE_MAP_ARRAY, 5, 5, 12, "samplerCubeArray", cubeArrayTexel.c_str()},
    };
    for (const auto& settings : {{}, kWithoutCompression}) {
        RestartWith(settings);
        for (const Case& c : cases) {
            for (const bool immutable : {false, true}) {
                // A flat target takes its images by the 2D commands, a cube map face by face. An
                // array of cubes isn't flat: its faces are layers for the 3D commands.
                const bool flat = c.target == k2D || c.target == GL_TEXTURE_CUBE_MAP;
                // Down to one texel: 61 has a bit width of 6, and so six levels.
                const int levels = std::bit_width(unsigned(std::max(c.width, c.height)));
                NewEmptyTexture(c.target, GL_NEAREST_MIPMAP_NEAREST);
                if (immutable && flat) glTexStorage2D(c.target, levels, GL_RGBA8, c.width, c.height);
                if (immutable && !flat)
                    glTexStorage3D(c.target, levels, GL_RGBA8, c.width, c.height, c.depth);

                // They run after the last upload, so that they also find texels which a later
                // upload of another level or layer has overwritten.
                std::vector<std::function<void()>> checks;
                // The smallest level comes first, so without immutable storage there are small
                // levels before the first one exists.
                for (int level = levels - 1; level >= 0; --level) {
                    const int w = std::max(c.width >> level, 1), h = std::max(c.height >> level, 1);
                    // The slices of a 3D texture are halved with each level, 5, 2, 1 and so on.
                    // Layers and faces keep their count.
                    const int d = c.target == GL_TEXTURE_3D ? std::max(c.depth >> level, 1) : c.depth;
                    // This defines the level with all its layers at once, since defining it for
                    // each layer would drop the layers already filled.
                    if (!immutable && !flat)
                        glTexImage3D(c.target, level, GL_RGBA8, w, h, d, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                                     nullptr);
                    for (int layer = 0; layer < d; ++layer) {
                        const Pixels pixels = RandomPixels(w * h);
                        // The names of the faces follow each other in the order of the directions
                        // in `cube`. For the targets that aren't flat the value isn't used.
                        const GLenum face = c.target == k2D ? k2D : GL_TEXTURE_CUBE_MAP_POSITIVE_X + layer;
                        if (!flat) {
                            glTexSubImage3D(c.target, level, 0, 0, layer, w, h, 1, GL_RGBA, GL_UNSIGNED_BYTE,
                                            pixels.data());
                        } else if (immutable) {
                            glTexSubImage2D(face, level, 0, 0, w, h, GL_RGBA, GL_UNSIGNED_BYTE,
                                            pixels.data());
                        } else {
                            glTexImage2D(face, level, GL_RGBA8, w, h, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                                         pixels.data());
                        }
                        // The capture copies the pixels and the numbers, which are gone or changed
                        // by the time the check runs.
                        checks.push_back([=, this] {
                            DrawTexels(c.sampler, c.texel, w, h, level, layer);
                            EXPECT_TRUE(Same(ReadPixels({0, 0, w, h}), pixels))
                                << c.sampler << " level " << level << " layer " << layer << " immutable "
                                << immutable << " " << settings.size();
                        });
                    }
                }
                for (const auto& check : checks) check();
            }
        }
    }
}

// These take no uploads, so each sample of each layer is rendered.
TEST_F(TextureTest, MultisampledTexturesKeepEverySample) {
    // Layer and sample are in different components, so a wrong colour tells which was confused:
    // layer 2, sample 3 is (12, 23, 0, 255).
    const auto colorOf = [](int layer, int sample) {
        return Rgba{uint8_t(10 + layer), uint8_t(20 + sample), 0, 255};
    };
    for (const auto& settings : {{}, kWithoutCompression}) {
        RestartWith(settings);
        for (const int layers : {1, 3}) {
            const GLenum target = layers == 1 ? GL_TEXTURE_2D_MULTISAMPLE : GL_TEXTURE_2D_MULTISAMPLE_ARRAY;
            // The names 101 and 103 were never generated. OpenGL ES creates the texture when such
            // a name is bound first, and the framebuffer 1 below in the same way.
            const GLuint texture = 100 + layers;
            glBindTexture(target, texture);
            if (layers == 1) glTexStorage2DMultisample(target, 4, GL_RGBA8, 19, 5, GL_TRUE);
            if (layers > 1) glTexStorage3DMultisample(target, 4, GL_RGBA8, 19, 5, layers, GL_TRUE);
            glBindFramebuffer(GL_FRAMEBUFFER, 1);
            glViewport(0, 0, 19, 5);
            glEnable(GL_SAMPLE_MASK);
            // One count for both loops: i = 6 is sample 2 of layer 1, as each layer has four
            // samples.
            for (int i = 0; i < 4 * layers; ++i) {
                if (layers == 1)
                    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, target, texture, 0);
                if (layers > 1)
                    glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, i / 4);
                // With a single bit in the mask a draw changes one sample of each pixel. If it
                // reached others, it would overwrite the colours of the samples before it.
                glSampleMaski(0, 1u << i % 4);
                DrawRect({0, 0, 19, 5}, colorOf(i / 4, i % 4));
            }
            glDisable(GL_SAMPLE_MASK);
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            for (int i = 0; i < 4 * layers; ++i) {
                // A multisampled texture has no levels, and the last argument of its fetch is the
                // sample. So `level` carries the sample number here.
                DrawTexels(layers == 1 ? "sampler2DMS" : "sampler2DMSArray",
                           layers == 1 ? "texelFetch(source, p, level)"
                                       : "texelFetch(source, ivec3(p, layer), level)",
                           19, 5, i % 4, i / 4);
                EXPECT_TRUE(PixelsAre({0, 0, 19, 5}, colorOf(i / 4, i % 4))) << layers << " layers, " << i;
            }
        }
    }
}

// `levels` is what the texture should hold while the driver has reasons to pack, part and join its
// chain again. The results of the two misfit uploads are dropped, as no check should ever see
// those texels.
TEST_F(TextureTest, LevelsSurviveWhateverRepacksTheChain) {
    for (const auto& settings :
         {{}, kWithoutRenames, {{"compressUploadedTextures", 1}}, {{"gpuFlagBufferInit", 1}}}) {
        SCOPED_TRACE(testing::PrintToString(settings));
        RestartWith(settings);
        NewEmptyTexture(k2D, GL_NEAREST_MIPMAP_NEAREST);
        std::vector<Pixels> levels = SpecifyChain(32);
        // A part of the chain first, then all of it.
        glTexParameteri(k2D, GL_TEXTURE_BASE_LEVEL, 2);
        ExpectChain(levels, 2);
        glTexParameteri(k2D, GL_TEXTURE_BASE_LEVEL, 0);
        ExpectChain(levels);

        // A level leaves the chain and comes back, while another part is in use.
        glTexParameteri(k2D, GL_TEXTURE_BASE_LEVEL, 1);
        // Level 3 of this chain has to be 4 by 4. With 7 by 7 the levels from the base on aren't
        // complete, and sampling gives black.
        Specify(3, 7, 7);
        EXPECT_TRUE(SamplesAsIncomplete());
        levels[3] = Specify(3, 4, 4);
        ExpectChain(levels, 1);

        // The first level doesn't fit any more, so the others have to part from it.
        Specify(0, 5, 5);
        // Level 0 is below the base level, so its wrong size doesn't make the texture incomplete.
        // Levels 1 to 5 have to be there as before.
        ExpectChain(levels, 1);
        levels[0] = Specify(0, 32, 32);
        glTexParameteri(k2D, GL_TEXTURE_BASE_LEVEL, 0);
        ExpectChain(levels);

        // The first level holds depth for a while.
        glTexImage2D(k2D, 0, GL_DEPTH_COMPONENT16, 32, 32, 0, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT, nullptr);
        // Level 0 is the base again, and its format differs from that of the other levels.
        EXPECT_TRUE(SamplesAsIncomplete());
        levels = SpecifyChain(32);
        ExpectChain(levels);

        // Updates while a draw is recorded.
        for (const int level : {0, 2}) {
            // It reads level 2 and isn't waited for, so the update below arrives while the draw is
            // still recorded.
            DrawTexels("sampler2D", "texelFetch(source, p, level)", 8, 8, 2);
            // Copied before the model changes. Where level 0 is updated the draw doesn't read the
            // changed texel, where it's level 2 it does; in both cases it shows the old ones.
            const Pixels drawn = levels[2];
            levels[level][0] = kYellow;
            glTexSubImage2D(k2D, level, 0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &kYellow);
            EXPECT_TRUE(Same(ReadPixels({0, 0, 8, 8}), drawn));
            ExpectChain(levels);
        }
    }
}

// The update replaces one texel of level 0 while a draw with the texture is pending. If level 0
// gets other memory for it, level 1 must still be found where it is.
TEST_F(TextureTest, ARenameOfTheFirstLevelLeavesTheOthersReadable) {
    const GLuint texture = NewEmptyTexture(k2D, GL_NEAREST_MIPMAP_NEAREST);
    const std::vector<Pixels> levels = SpecifyChain(16);
    ExpectChain(levels);
    // The program and its texture are still those of the last check, so this draw uses the whole
    // chain that the checks have sampled.
    DrawQuad();
    glTexSubImage2D(k2D, 0, 0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &kYellow);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, 1);
    // Level 1 is read as an attachment and not by a shader, so this depends on where the driver
    // believes the level to be for rendering.
    glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, k2D, texture, 1);
    EXPECT_TRUE(Same(ReadPixels({0, 0, 8, 8}), levels[1]));
}

// With the narrow rows the GPU can't copy the pixel buffer.
TEST_F(TextureTest, AnUploadReplacesWhatADrawHasJustRead) {
    // A row of 32 texels has 128 bytes, one of 64 has 256.
    for (const int side : {32, 64}) {
        for (const bool fromBuffer : {false, true}) {
            SCOPED_TRACE(testing::Message() << side << ", from a buffer: " << fromBuffer);
            const std::vector<Rgba> before = RandomPixels(side * side), after = RandomPixels(side * side);
            NewTexture(side, side, before.data());
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            EXPECT_TRUE(Same(Sampled(side, side), before));
            // It repeats the draw of `Sampled` with the same program and viewport, but nothing
            // reads it before the upload.
            DrawQuad();
            // The new buffer stays bound as the source of pixels, and so the null pointer below
            // means its first byte. Without it `after` is client memory.
            const GLuint buffer = fromBuffer ? ::NewBuffer(GL_PIXEL_UNPACK_BUFFER, after) : 0;
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, side, side, GL_RGBA, GL_UNSIGNED_BYTE,
                            fromBuffer ? nullptr : after.data());
            glBindBuffer(GL_PIXEL_UNPACK_BUFFER, 0);
            // The upload is already issued, and keeps the contents that it needs. Deleting the
            // name 0 does nothing.
            glDeleteBuffers(1, &buffer);
            // The draw precedes the upload and shows the old texels, though the pixels are read
            // after it.
            EXPECT_TRUE(Same(ReadPixels({0, 0, side, side}), before));
            EXPECT_TRUE(Same(Sampled(side, side), after));
        }
    }
}

// Each way has its price: copies by the GPU, a submission that the CPU waits for, or fresh memory. A message
// complains of a wait only where the size would have allowed another way.
TEST_F(TextureTest, SizesAndSettingsChooseTheWayOfAnUpdateBetweenDraws) {
    constexpr int kLarge = 2048;  // above renameMaxSize
    // `kPart` is the updated square alone, 256 bytes. `kMove` is 16384 + 256 = 16640 bytes: all of
    // a 64 by 64 texture goes to fresh memory, and then the square.
    constexpr uint64_t kPart = 8 * 8 * sizeof(Rgba), kMove = 64 * 64 * sizeof(Rgba) + kPart;
    // `side` is that of the texture and `updated` that of the square which is replaced. The other
    // members are what may be counted from the first draw to the end.
    struct Case {
        std::map<std::string, int64_t> settings;
        int side, updated;
        unsigned submissions;
        uint64_t copied;
        int messages = 0;
    };
    // Replacing everything copies nothing, as no old texel is needed: two submissions mean a wait,
    // one means fresh memory. A part is copied, alone or with the whole texture if that is small.
    // Of the settings, `renameMinPercent` makes 8 by 8 of 64 by 64 texels, less than 2 percent,
    // too little for a move.
    for (const Case& c : {Case{{}, 64, 8, 1, kMove},
                          {{}, 64, 64, 1, 0},
                          {{}, 1024, 8, 1, kPart},
                          {{}, kLarge, 8, 1, kPart},
                          {{}, kLarge, 1400, 1, 1400 * 1400 * sizeof(Rgba)},
                          {{}, kLarge, kLarge, 2, 0},
                          {{{"renameMinPercent", 50}, {"renameAlwaysBelowSize", 0}}, 64, 8, 1, kPart},
                          {{{"deferredSubResourceUpdateOff", 1}}, 64, 8, 2, 0, 1},
                          {{{"renameMaxSize", 0}}, 64, 8, 1, kPart},
                          {{{"renameMaxSize", 64 * 64}}, 1024, 1024, 2, 0},
                          {{{"disablePboBlitsAndRenames", 1}}, 1024, 1024, 2, 0}}) {
        SCOPED_TRACE(testing::PrintToString(c.settings) + testing::PrintToString(c.side) + ", " +
                     testing::PrintToString(c.updated));
        RestartWith(c.settings);
        const std::vector<Rgba> before(std::size_t(c.side) * c.side, kRed), after(before.size(), kGreen);
        NewTexture(c.side, c.side, before.data());
        // Texel (7, 7) is the last corner of the smallest update, 8 by 8, so both halves of the
        // window show whether the update has happened.
        UseFragmentShader("uniform sampler2D s; out vec4 c; void main() { c = texelFetch(s, ivec2(7), 0); }");
        // The upload of the texture is finished and its counts are taken away, so what follows is
        // counted alone.
        glFinish();
        pvntest::TakeTraffic();
        DrawQuad(-1, -1, 0, 1);
        // Messages are logged during the update only, so that a complaint about anything else
        // can't change the count.
        glEnable(GL_DEBUG_OUTPUT);
        glTexSubImage2D(k2D, 0, 0, 0, c.updated, c.updated, GL_RGBA, GL_UNSIGNED_BYTE, after.data());
        glDisable(GL_DEBUG_OUTPUT);
        EXPECT_EQ(Integer(GL_DEBUG_LOGGED_MESSAGES), c.messages);
        DrawQuad(0, -1, 1, 1);
        glFinish();
        const pvntest::Traffic traffic = pvntest::TakeTraffic();
        // With one submission both draws and the update between them went to the GPU together. The
        // second one is the first draw, sent ahead so that the CPU could wait for it.
        EXPECT_EQ(traffic.submissions, c.submissions);
        EXPECT_EQ(traffic.copied, c.copied);
        // The left half was drawn before the update and stays red, the right half is green.
        EXPECT_TRUE(PixelsAre({0, 0, 32, 64}, kRed, kGreen));
    }
}

// It's just within the limit for fresh memory. Above it the CPU would wait for the GPU in each frame of a
// film.
TEST_F(TextureTest, AFullHdPictureIsReplacedWithoutAWait) {
    // The picture has 1920 * 1080 * 4 = 8294400 bytes. Both versions are equal, since this is
    // about the count of submissions and not about the pixels.
    constexpr int kWidth = 1920, kHeight = 1080;
    const std::vector<Rgba> picture(std::size_t(kWidth) * kHeight, kGreen);
    NewTexture(kWidth, kHeight, picture.data());
    UseFragmentShader("uniform sampler2D s; out vec4 c; void main() { c = texelFetch(s, ivec2(7), 0); }");
    glFinish();
    pvntest::TakeTraffic();
    DrawQuad();
    glTexSubImage2D(k2D, 0, 0, 0, kWidth, kHeight, GL_RGBA, GL_UNSIGNED_BYTE, picture.data());
    DrawQuad();
    glFinish();
    EXPECT_EQ(pvntest::TakeTraffic().submissions, 1u);
}

// The name 0 is bound to every unit, also where no command has named the unit.
TEST_F(TextureTest, ACopyReachesUnitsThatWereNeverActive) {
    // The green image that is copied later, in a framebuffer of its own.
    const GLuint source = NewFramebuffer(NewTexture(8, 8));
    Clear(kGreen);
    glFinish();
    glBindTexture(k2D, 0);
    // The default filter of a texture wants mipmaps, and with its single level the texture would
    // be incomplete and black.
    glTexParameteri(k2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    const Pixels red(8 * 8, kRed);
    glTexImage2D(k2D, 0, GL_RGBA8, 8, 8, 0, GL_RGBA, GL_UNSIGNED_BYTE, red.data());
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
    const GLuint program = UseFragmentShader(
        "uniform sampler2D source; out vec4 color; void main() { color = texture(source, vec2(0.5)); }");
    // Unit 9 is named in the uniform only. The uploads and the copy go through the active unit,
    // and yet they change the texture that unit 9 shows.
    glUniform1i(glGetUniformLocation(program, "source"), 9);
    DrawQuad(-1, -1, 0, 1);
    // Only the source of reads changes, so the second draw still goes to the window, next to the
    // first.
    glBindFramebuffer(GL_READ_FRAMEBUFFER, source);
    // The copy replaces red by green between two draws of the same texture. The first half has to
    // keep the red, and the second must not miss the change.
    glCopyTexSubImage2D(k2D, 0, 0, 0, 0, 0, 8, 8);
    DrawQuad(0, -1, 1, 1);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, 0);
    EXPECT_TRUE(PixelsAre({0, 0, setup.width / 2, setup.height}, kRed, kGreen));
}

// Faces don't wait for each other.
TEST_F(TextureTest, MipmapsOfACubeWaitAsOftenAsThoseOfATexture) {
    unsigned waits[2];
    for (const bool isCube : {false, true}) {
        const GLenum target = isCube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D;
        NewEmptyTexture(target);
        // 128 is the seventh power of 2, so the chain down to one texel has eight levels.
        glTexStorage2D(target, 8, GL_RGBA8, 128, 128);
        // A first round, finished and not counted, so that work which is done once per texture
        // doesn't count as a wait of the second.
        glGenerateMipmap(target);
        glFinish();
        pvntest::TakeWaits();
        glGenerateMipmap(target);
        glFinish();
        waits[isCube] = pvntest::TakeWaits().total;
    }
    // The cube has six times as many images, but the images of one level can be made side by side.
    EXPECT_EQ(waits[1], waits[0]);
}

// The blocks are random bytes and never shown as colours: the one draw asks for a size only. The
// bytes are read back through a texture of integers, with one pixel for each block.
TEST_F(TextureTest, CompressedBlocksSurvivePackingAndCopies) {
    struct Case {
        GLenum format;
        int blockWidth, blockHeight;
        // A copy between compressed and plain textures needs pixels of as many bytes as a block:
        // two words for 8 bytes, four for 16.
        GLenum raw;  // with pixels as large as the blocks
        int size;
    };
    for (const Case& c : {Case{GL_COMPRESSED_RGB8_ETC2, 4, 4, GL_RG32UI, 8},
                          {GL_COMPRESSED_RGBA8_ETC2_EAC, 4, 4, GL_RGBA32UI, 16},
                          {GL_COMPRESSED_RGBA_ASTC_10x5, 10, 5, GL_RGBA32UI, 16}}) {
        const GLuint texture = NewEmptyTexture(k2D, GL_NEAREST_MIPMAP_NEAREST);
        // Three levels are defined, and without this limit the chain would be incomplete.
        glTexParameteri(k2D, GL_TEXTURE_MAX_LEVEL, 2);
        std::vector<Bytes> levels;
        for (int level = 0; level <= 2; ++level) {
            // Counted in blocks: 20 by 12, 10 by 6 and 5 by 3. They can be halved without a rest,
            // so each level has whole blocks and still half the size of the one above.
            const int across = 20 >> level, down = 12 >> level;
            levels.push_back(RandomBytes(across * down * c.size));
            glCompressedTexImage2D(k2D, level, c.format, across * c.blockWidth, down * c.blockHeight, 0,
                                   GLsizei(levels[level].size()), levels[level].data());
        }
        DrawTexels("sampler2D", "vec4(textureSize(source, 1), 0, 0) / 255.0", 1, 1);  // packs them
        const Bytes block = RandomBytes(c.size);
        // It replaces the second block of the first row in level 1, after the levels were packed.
        // In memory that block begins `c.size` bytes from the start.
        glCompressedTexSubImage2D(k2D, 1, c.blockWidth, 0, c.blockWidth, c.blockHeight, c.format, c.size,
                                  block.data());
        std::ranges::copy(block, levels[1].begin() + c.size);
        // The draw before the update wrote the width of level 1 into red: ten blocks, so 40 or
        // 100, which fits into a byte.
        EXPECT_EQ(ReadPixel(0, 0).r, 10 * c.blockWidth);

        for (int level = 0; level <= 2; ++level) {
            const int across = 20 >> level, down = 12 >> level;
            const GLuint raw = NewTexture(across, down, nullptr, c.raw);
            // The extent is in texels of the source. For blocks of 4 by 4, 80 by 48 texels of
            // level 0 fill 20 by 12 pixels of `raw`.
            glCopyImageSubData(texture, k2D, level, 0, 0, 0, raw, k2D, 0, 0, 0, 0, across * c.blockWidth,
                               down * c.blockHeight, 1);
            NewFramebuffer(raw);
            // Integers are read as four words a pixel, whatever the format has. Of the 16 bytes
            // the first `c.size` are the block, and the loop leaves out the rest.
            Bytes read(across * down * 16), blocks;
            glReadPixels(0, 0, across, down, GL_RGBA_INTEGER, GL_UNSIGNED_INT, read.data());
            for (int i = 0; i < across * down; ++i)
                blocks.insert(blocks.end(), &read[i * 16], &read[i * 16] + c.size);
            EXPECT_TRUE(Same(blocks, levels[level])) << std::hex << c.format << " level " << level;
        }
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
    }
}

// Aligned rows go by the GPU, others, and those that overlap, by the CPU; large reads go through a staging
// copy.
TEST_F(TextureTest, PixelsComeBackThroughMemoryAndPixelBuffers) {
    // `rowLength` is in pixels and may be less than the width, so that the rows overlap in memory.
    // `offset` is in bytes.
    struct Case {
        int width, height, rowLength, offset;
    };
    // Neither uploads nor reads convert sRGB, so the same bytes are expected of both formats.
    for (const GLenum format : {GL_RGBA8, GL_SRGB8_ALPHA8}) {
        for (const Case& c :
             {Case{128, 80, 128, 0}, {128, 80, 64, 0}, {100, 90, 128, 256}, {37, 21, 40, 4}}) {
            for (const bool buffered : {false, true}) {
                SCOPED_TRACE(testing::Message()
                             << c.width << " buffered " << buffered << " " << std::hex << format);
                // There is room for one row length more than the last row needs. For 128 by 80
                // with rows 64 apart, the last pixel ends at 79 * 64 + 128 = 5184, and 5248 are
                // allocated.
                const Bytes source = RandomBytes(c.offset + (c.rowLength * c.height + c.width) * 4);
                // The target starts with random bytes and `expected` with the same ones, so that a
                // write outside the rectangle, or between the rows, is found.
                Bytes read = RandomBytes(source.size()), expected = read;
                NewFramebuffer(NewTexture(c.width, c.height, nullptr, format));
                if (buffered)
                    NewBuffer(GL_PIXEL_UNPACK_BUFFER, source), NewBuffer(GL_PIXEL_PACK_BUFFER, read);
                // With a buffer bound the pointer of a command is an offset into it, otherwise it
                // is an address.
                const auto place = [&](const Bytes& bytes) {
                    return reinterpret_cast<void*>((buffered ? 0 : uintptr_t(bytes.data())) + c.offset);
                };
                glPixelStorei(GL_UNPACK_ROW_LENGTH, c.rowLength);
                glPixelStorei(GL_PACK_ROW_LENGTH, c.rowLength);
                glTexSubImage2D(k2D, 0, 0, 0, c.width, c.height, GL_RGBA, GL_UNSIGNED_BYTE, place(source));
                // Three columns and two rows of the read lie outside, and keep their bytes.
                glReadPixels(-3, 2, c.width, c.height, GL_RGBA, GL_UNSIGNED_BYTE, place(read));
                // The read begins at row 2 of the framebuffer, so its row y holds row y + 2 of the
                // source, and the last two rows get nothing.
                for (int y = 0; y < c.height - 2; ++y) {
                    // In memory the read begins three pixels into each row, as those lie left of
                    // the framebuffer. Where rows overlap their order doesn't matter: pixel k gets
                    // the source's pixel k + 2 * rowLength - 3 from whichever row writes it.
                    std::memcpy(&expected[c.offset + (y * c.rowLength + 3) * 4],
                                &source[c.offset + (y + 2) * c.rowLength * 4], (c.width - 3) * 4);
                }
                EXPECT_TRUE(Same(buffered ? Contents(GL_PIXEL_PACK_BUFFER) : read, expected));
                // A buffer that stayed bound would turn the client pointers of the next round into
                // offsets.
                glBindBuffer(GL_PIXEL_UNPACK_BUFFER, 0);
                glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);
            }
        }
    }
}

// The first chain has to come from the red that was drawn and not from the random upload. The
// second is made while a draw still needs a level of the first.
TEST_F(TextureTest, MipmapsAreMadeFromWhatWasRenderedLast) {
    for (const auto& settings : {{}, kWithoutRenames}) {
        RestartWith(settings);
        const GLuint texture = NewEmptyTexture(k2D, GL_NEAREST_MIPMAP_NEAREST);
        Specify(0, 16, 16);
        NewFramebuffer(texture);
        glViewport(0, 0, 16, 16);
        DrawRect({0, 0, 16, 16}, kRed);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        // The window is blue before anything is drawn there, so the red that is expected in it can
        // only come from the texture.
        Clear(kBlue);
        glGenerateMipmap(k2D);
        // Level 3 of 16 by 16 is 2 by 2. This draw is not read before the new mipmaps overwrite
        // the level that it uses.
        DrawTexels("sampler2D", "texelFetch(source, p, level)", 2, 2, 3);
        const Pixels green(16 * 16, kGreen);
        glTexSubImage2D(k2D, 0, 0, 0, 16, 16, GL_RGBA, GL_UNSIGNED_BYTE, green.data());
        glGenerateMipmap(k2D);
        // The old mipmap for the draw from before, then the new one for a draw from now.
        EXPECT_TRUE(PixelsAre({0, 0, 2, 2}, kRed));
        EXPECT_TRUE(Same(Sampled(1, 1, 4), {kGreen}));
    }
}

// The steps build on each other: each changes one thing about the texture that the last one left,
// and asks whether it is complete now.
TEST_F(TextureTest, IncompleteTexturesAreBlack) {
    // Four white bytes for each texel are enough for all the formats used here. White can't be
    // mistaken for the black of an incomplete texture.
    const auto white = [](int level, int size, GLenum internalFormat = GL_RGBA8, GLenum format = GL_RGBA,
                          GLenum type = GL_UNSIGNED_BYTE) {
        glTexImage2D(k2D, level, GLint(internalFormat), size, size, 0, format, type,
                     Bytes(size * size * 4, 255).data());
    };
    EXPECT_TRUE(SamplesAsIncomplete());  // the default texture
    NewEmptyTexture(k2D);
    white(0, 4);
    // The filter doesn't ask for mipmaps yet, so a single level is complete.
    EXPECT_FALSE(SamplesAsIncomplete());
    glTexParameteri(k2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    EXPECT_TRUE(SamplesAsIncomplete());
    white(1, 2);
    // The size fits the chain of 4, 2 and 1, but the format differs from the other levels.
    white(2, 1, GL_RGB8, GL_RGB);
    EXPECT_TRUE(SamplesAsIncomplete());
    // This takes the level with the other format out of the chain, and 4 and 2 are complete on
    // their own.
    glTexParameteri(k2D, GL_TEXTURE_MAX_LEVEL, 1);
    EXPECT_FALSE(SamplesAsIncomplete());
    // Now the base level lies above the last one, which no chain with mipmaps allows.
    glTexParameteri(k2D, GL_TEXTURE_BASE_LEVEL, 2);
    EXPECT_TRUE(SamplesAsIncomplete());

    // A sampler object decides in place of the texture's own state, for as long as it is bound.
    const GLuint sampler = Gen(glGenSamplers);
    // Without mipmaps the base level alone counts. That is level 2, a white texel, so the texture
    // is complete though its limits are still the wrong way round.
    glSamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glBindSampler(0, sampler);
    EXPECT_FALSE(SamplesAsIncomplete());
    // Deleting a sampler object unbinds it, and the texture's own filter with mipmaps counts
    // again.
    glDeleteSamplers(1, &sampler);
    EXPECT_TRUE(SamplesAsIncomplete());

    const GLuint depth = NewEmptyTexture(k2D, GL_LINEAR);
    white(0, 4, GL_DEPTH_COMPONENT24, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT);
    // Depth can't be filtered linearly unless it is compared, so with GL_LINEAR the texture is
    // incomplete.
    EXPECT_TRUE(SamplesAsIncomplete());
    glTexParameteri(k2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    EXPECT_FALSE(SamplesAsIncomplete());
    // Deleting the bound texture binds the default one in its place, which has no image.
    glDeleteTextures(1, &depth);
    EXPECT_TRUE(SamplesAsIncomplete());

    // Integer samplers get the same (0, 0, 0, 1) from an incomplete texture.
    DrawTexels("usampler2D", "vec4(texture(source, uv))", 4, 4);
    EXPECT_EQ(ReadPixel(1, 1), kBlack);
    // With this setting the default texture, which is incomplete as before, gives red in place of
    // black.
    RestartWith({{"invalidTextureColorMask", 9}});
    DrawTexels("sampler2D", "texture(source, uv)", 4, 4);
    EXPECT_EQ(ReadPixel(1, 1), kRed);
}

// Red on the left and blue on the right tell where a coordinate ends up. The border is green, so
// it differs from both.
TEST_F(TextureTest, SamplerStateAndSwizzleReachTheTexturePipe) {
    const Rgba texels[] = {kRed, kBlue};
    NewTexture(2, 1, texels);
    const float border[] = {0, 1, 0, 1};
    glTexParameterfv(k2D, GL_TEXTURE_BORDER_COLOR, border);
    // The coordinate is the same for the whole draw, so nothing is minified, and the magnifying
    // filter is the one that counts.
    const auto at = [&](const char* s) {
        DrawTexels("sampler2D", std::string("texture(source, vec2(") + s + ", 0.5))", 1, 1);
        return ReadPixel(0, 0);
    };
    // 1.25 lies outside. Repeated it is 0.25 and red, clamped it is the last texel, mirrored it is
    // 0.75 and blue.
    for (const auto& [wrap, color] : {std::pair{GL_REPEAT, kRed},
                                      {GL_CLAMP_TO_EDGE, kBlue},
                                      {GL_CLAMP_TO_BORDER, kGreen},
                                      {GL_MIRRORED_REPEAT, kBlue}}) {
        glTexParameteri(k2D, GL_TEXTURE_WRAP_S, wrap);
        EXPECT_EQ(at("1.25"), color) << wrap;
    }
    // The last round of the loop has left the mirrored mode, where 1.75 becomes 0.25.
    EXPECT_EQ(at("1.75"), kRed);
    glTexParameteri(k2D, GL_TEXTURE_SWIZZLE_G, GL_RED);
    // 0.25 is the middle of the red texel. Green now repeats its red, which makes yellow.
    EXPECT_EQ(at("0.25"), kYellow);
    glTexParameteri(k2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    // Halfway between both texels blue is half of 255. The tolerance allows for either rounding.
    EXPECT_NEAR(at("0.5").b, 128, 1);
}

// The border colour is given with four components, and a texture must show just those which its
// format has, even if the driver stores the format as another one. The rest is what a texel would
// have there: 0 for colour and 1 for alpha.
TEST_F(TextureTest, ABorderHasTheComponentsOfItsTexture) {
    // The border is 0.2, 0.4, 0.6 and 0.8, or 51, 102, 153 and 204 as bytes. Luminance takes the
    // first for all three colours, and formats without alpha show 255.
    constexpr struct {
        GLenum storage, format, type;
        Rgba border;
    } kCases[] = {
        {GL_LUMINANCE_ALPHA, GL_LUMINANCE_ALPHA, GL_FLOAT, {51, 51, 51, 204}},
        {GL_LUMINANCE_ALPHA, GL_LUMINANCE_ALPHA, GL_HALF_FLOAT_OES, {51, 51, 51, 204}},
        {GL_ALPHA, GL_ALPHA, GL_FLOAT, {0, 0, 0, 204}},
        {GL_ALPHA, GL_ALPHA, GL_HALF_FLOAT_OES, {0, 0, 0, 204}},
        {GL_RGB16_EXT, GL_RGB, GL_UNSIGNED_SHORT, {51, 102, 153, 255}},
        {GL_RGB16_SNORM_EXT, GL_RGB, GL_SHORT, {51, 102, 153, 255}},
        {GL_R16_SNORM_EXT, GL_RED, GL_SHORT, {51, 0, 0, 255}},
        {GL_RG16_SNORM_EXT, GL_RG, GL_SHORT, {51, 102, 0, 255}},
    };
    for (const auto& [storage, format, type, border] : kCases) {
        NewEmptyTexture(k2D);
        // The texel has no defined value, and doesn't need one, as the draw samples outside of it.
        glTexImage2D(k2D, 0, GLint(storage), 1, 1, 0, format, type, nullptr);
        glTexParameteri(k2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_BORDER);
        const float color[] = {0.2f, 0.4f, 0.6f, 0.8f};
        glTexParameterfv(k2D, GL_TEXTURE_BORDER_COLOR, color);
        DrawTexels("sampler2D", "texture(source, vec2(2))", 1, 1);
        EXPECT_EQ(ReadPixel(0, 0), border) << std::hex << storage << " " << type;
    }
    // Stencil beside a depth of 32 bits has one component.
    NewEmptyTexture(k2D);
    glTexStorage2D(k2D, 1, GL_DEPTH32F_STENCIL8, 1, 1);
    glTexParameteri(k2D, GL_DEPTH_STENCIL_TEXTURE_MODE, GL_STENCIL_INDEX);
    glTexParameteri(k2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_BORDER);
    // The border of an integer texture is set as integers. Only the first is shown, and the
    // missing alpha is the integer 1, which after the division by 255 is a byte of 1.
    const GLuint stencil[] = {51, 102, 153, 204};
    glTexParameterIuiv(k2D, GL_TEXTURE_BORDER_COLOR, stencil);
    DrawTexels("usampler2D", "vec4(texture(source, vec2(2))) / 255.0", 1, 1);
    EXPECT_EQ(ReadPixel(0, 0), (Rgba{51, 0, 0, 1}));
}

// The window has four different components, and only its alpha may arrive. Colour has to read as 0
// for each type, also if the texels are stored in a format that has room for it.
TEST_F(TextureTest, ACopyGivesAnAlphaTextureNoColor) {
    for (const GLenum type : {GL_UNSIGNED_BYTE, GL_HALF_FLOAT_OES, GL_FLOAT}) {
        Clear({51, 102, 153, 204});
        NewEmptyTexture(k2D);
        glTexImage2D(k2D, 0, GL_ALPHA, 1, 1, 0, GL_ALPHA, type, nullptr);
        glCopyTexSubImage2D(k2D, 0, 0, 0, 0, 0, 1, 1);
        DrawTexels("sampler2D", "texelFetch(source, p, 0)", 1, 1);
        EXPECT_EQ(ReadPixel(0, 0), (Rgba{0, 0, 0, 204})) << std::hex << type;
    }
}

// The texture belongs to the buffer and not to one store of it: after glBufferData the same
// texture has to show the new bytes, cut off where the store ends.
TEST_F(TextureTest, ABufferTextureShowsItsRangeOfTheCurrentStore) {
    const auto texels = [&](int count) {
        // Texels beyond the size that the shader is told read as zero here, so a range which is
        // too long for its store shows as zeros at the end.
        DrawTexels("samplerBuffer", "p.x < textureSize(source) ? texelFetch(source, p.x) : vec4(0)", count,
                   1);
        const Pixels pixels = ReadPixels({0, 0, count, 1});
        return Bytes(&pixels[0].r, &pixels[0].r + count * 4);
    };
    Bytes bytes = RandomBytes(256);
    const GLuint buffer = NewBuffer(GL_COPY_READ_BUFFER, bytes);
    glTexBuffer(GL_TEXTURE_BUFFER, GL_RGBA8, buffer);
    EXPECT_TRUE(Same(texels(64), bytes));

    // The range reaches beyond a new, smaller store.
    glTexBufferRange(GL_TEXTURE_BUFFER, GL_RGBA8, buffer, 64, 128);
    // A draw that uses the old store, so the texture is already in use when the store is replaced.
    DrawTexels("samplerBuffer", "texelFetch(source, 0)", 1, 1);
    bytes = RandomBytes(96);
    glBufferData(GL_COPY_READ_BUFFER, 96, bytes.data(), GL_STATIC_DRAW);
    // The buffer loses its name, but the texture that it is attached to still shows it.
    glDeleteBuffers(1, &buffer);
    // The range covers the bytes 64 to 191, and the new store ends at 96. That leaves 32 bytes, or
    // 8 texels, and zeros for the other 24.
    bytes.erase(bytes.begin(), bytes.begin() + 64);
    bytes.resize(128);
    EXPECT_TRUE(Same(texels(32), bytes));
}

// Twelve bytes a texel don't go into any alignment.
TEST_F(TextureTest, TexelsOfThreeWordsBeginAtAnyOffsetThatIsAllowed) {
    RestartWith({{"textureBufferOffsetAlignment", 16}});
    Bytes words(256);
    // Each word holds its own offset in bytes, so a fetched value tells where it came from.
    for (size_t i = 0; i < words.size(); i += 4) words[i] = uint8_t(i);
    const GLuint buffer = NewBuffer(GL_COPY_READ_BUFFER, words);
    for (uint8_t offset = 0; offset <= 128; offset += 16) {
        // 24 bytes are two texels, and the second is fetched. At offset 16, which is no multiple
        // of 12, its words are at 28, 32 and 36.
        glTexBufferRange(GL_TEXTURE_BUFFER, GL_RGB32UI, buffer, offset, 24);
        DrawTexels("usamplerBuffer", "vec4(texelFetch(source, 1)) / 255.0", 1, 1);
        EXPECT_EQ(ReadPixel(0, 0),
                  (Rgba{uint8_t(offset + 12), uint8_t(offset + 16), uint8_t(offset + 20), 1}));
    }
}

// The application's barrier would otherwise wait for a draw or dispatch that comes too late.
TEST_F(TextureTest, ACopyWaitsForTheImageStoresInFrontOfABarrier) {
    const GLuint copy = NewTexture(4, 4), stored = NewTexture(4, 4);
    // The shader stores red into texel (0, 0), which is also the one texel that is copied later.
    glUseProgram(BuildProgram({{GL_COMPUTE_SHADER,
                                "layout(local_size_x = 1) in;"
                                "layout(rgba8) writeonly uniform highp image2D image;"
                                "void main() { imageStore(image, ivec2(0), vec4(1, 0, 0, 1)); }"}}));
    glBindImageTexture(0, stored, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
    // Counts the commands that wait for memory in one dispatch with its barrier, and optionally a
    // copy of what was stored.
    const auto waits = [&](bool withCopy) {
        pvntest::StartLog();
        glDispatchCompute(1, 1, 1);
        glMemoryBarrier(GL_ALL_BARRIER_BITS);
        if (withCopy) glCopyImageSubData(stored, k2D, 0, 0, 0, 0, copy, k2D, 0, 0, 0, 0, 1, 1, 1);
        glFinish();
        return pvntest::TakeLog().Count(Pm4Op::WaitMem);
    };
    // The first round isn't counted, so that work which is needed once can't blur the comparison.
    waits(false);
    const size_t without = waits(false);
    // The copy has to bring a wait of its own for the store, in addition to those of the same
    // commands without it.
    EXPECT_GT(waits(true), without);
    NewFramebuffer(copy);
    // The copy has the red texel, so it came after the store.
    EXPECT_EQ(ReadPixel(0, 0), kRed);
}

// A store to level 1 and layer 1 must change one texel there, and nothing in the other layer or in
// level 0.
TEST_F(TextureTest, AStorageImageIsOneLevelAndLayerOfATextureThatKeepsTheOthers) {
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D_ARRAY, GL_NEAREST_MIPMAP_NEAREST);
    glTexStorage3D(GL_TEXTURE_2D_ARRAY, 2, GL_RGBA8, 40, 8, 2);
    const Pixels first = RandomPixels(40 * 8 * 2), second = RandomPixels(20 * 4 * 2);
    glTexSubImage3D(GL_TEXTURE_2D_ARRAY, 0, 0, 0, 0, 40, 8, 2, GL_RGBA, GL_UNSIGNED_BYTE, first.data());
    glTexSubImage3D(GL_TEXTURE_2D_ARRAY, 1, 0, 0, 0, 20, 4, 2, GL_RGBA, GL_UNSIGNED_BYTE, second.data());
    // The current program is another one after this, so the compute program is set up after the
    // first call.
    const auto layer = [&](int width, int height, int level, int index) {
        DrawTexels("sampler2DArray", "texelFetch(source, ivec3(p, layer), level)", width, height, level,
                   index);
        return ReadPixels({0, 0, width, height});
    };
    // The texture has been sampled once before it is used as an image.
    layer(1, 1, 0, 0);

    glUseProgram(BuildProgram({{GL_COMPUTE_SHADER,
                                "layout(local_size_x = 1) in;"
                                "layout(rgba8) writeonly uniform highp image2D image;"
                                "void main() { imageStore(image, ivec2(2, 1), vec4(1, 0, 0, 1)); }"}}));
    glBindImageTexture(0, texture, 1, GL_FALSE, 2, GL_WRITE_ONLY, GL_RGBA8);  // there is no such layer
    // The store goes nowhere. If it landed in one of the real layers, the comparisons below would
    // find a second red texel.
    glDispatchCompute(1, 1, 1);
    glBindImageTexture(0, texture, 1, GL_FALSE, 1, GL_WRITE_ONLY, GL_RGBA8);
    glDispatchCompute(1, 1, 1);
    glMemoryBarrier(GL_ALL_BARRIER_BITS);
    // A layer of level 1 has 20 * 4 = 80 texels, so the second layer begins there. Texel (2, 1) is
    // element 1 * 20 + 2 = 22 of it.
    Pixels stored(second.begin() + 80, second.end());
    stored[22] = kRed;
    EXPECT_TRUE(Same(layer(20, 4, 1, 1), stored));
    EXPECT_TRUE(Same(layer(20, 4, 1, 0), Pixels(second.begin(), second.begin() + 80)));
    // A layer of level 0 has 40 * 8 = 320 texels.
    EXPECT_TRUE(Same(layer(40, 8, 0, 1), Pixels(first.begin() + 320, first.end())));
}

// One draw with a texture of 5 by 3 has to leave three files: the raw bytes, a picture, and the
// flags.
TEST_F(TextureTest, TheTexturesOfADrawAreDumped) {
    const std::filesystem::path folder = PhoneFile("/data/vendor/gpu");
    RestartWith({{"dumpTextures", 1}, {"dumpResourceRaw", 1}});
    NewEmptyTexture(k2D);
    const Pixels pixels = RandomPixels(5 * 3);
    glTexImage2D(k2D, 0, GL_SRGB8_ALPHA8, 5, 3, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    // This is also the draw that causes the dump.
    EXPECT_FALSE(Same(Sampled(5, 3), pixels)) << "a shader gets linear colours, the file the encoded ones";

    // A multiset, so that a second file of a kind fails the comparison at the end.
    std::multiset<std::string> kinds;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        const std::string name = entry.path().filename();
        if (!name.starts_with("UlxTextureDump_")) continue;
        kinds.insert(name.find("_flag_") != name.npos ? "flags" : entry.path().extension());
        if (name.ends_with(".tga")) {
            const std::string file = ReadPhoneFile("/data/vendor/gpu/" + name);
            // The size in the header of a TGA file, two bytes each with the low one first, 5 and
            // 3, then the bits of a pixel, 32 or octal 40. The length is given because the string
            // has zeros in it.
            EXPECT_EQ(file.substr(12, 5), std::string("\5\0\3\0\40", 5));
            Pixels blueFirst = pixels;
            // The format has blue in front of red, and its pixels begin after a header of 18
            // bytes.
            for (Rgba& pixel : blueFirst) std::swap(pixel.r, pixel.b);
            EXPECT_EQ(file.substr(18),
                      std::string(reinterpret_cast<const char*>(blueFirst.data()), 5 * 3 * 4));
        }
        // Files that stayed would be counted when the test runs again.
        std::filesystem::remove(entry);
    }
    EXPECT_EQ(kinds, (std::multiset<std::string>{".raw", ".tga", "flags"}));
}

// So neither the uploads nor the first draw have anything to copy. Only if the smallest level comes first,
// the others have to join the larger ones: until those come, no memory is kept for them.
TEST_F(TextureTest, AMipChainThatIsDefinedLevelByLevelLiesTogether) {
    const auto setFilter = [] { glTexParameteri(k2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST); };
    // The order of levels and filter varies, as do small textures made in front. `mayCopy` frees a
    // case from the demand that no byte is copied, but its texels are compared all the same.
    struct Case {
        int width, height;
        bool filterFirst, smallestFirst, behindSingleImages;
        bool mayCopy;
    };
    for (const Case& c : {Case{256, 256, true, false, false, false},
                          {256, 256, true, true, true, true},
                          {256, 256, false, false, false, false},
                          {256, 256, false, true, true, true},
                          {100, 36, true, false, true, false},
                          {64, 256, true, true, false, true},
                          {100, 36, true, true, false, true},
                          {256, 256, false, false, true, true}}) {
        for (const bool isShared : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << c.width << c.filterFirst << c.smallestFirst << c.behindSingleImages << isShared);
            RestartWith({});
            if (isShared) NewContext(context);
            for (int i = 0; i < 3 && c.behindSingleImages; ++i) {
                NewEmptyTexture(k2D);
                glTexImage2D(k2D, 0, GL_RGBA8, 4, 4, 0, GL_RGBA, GL_UNSIGNED_BYTE, RandomPixels(16).data());
            }
            const auto size = [&](int level) {
                return std::pair(std::max(c.width >> level, 1), std::max(c.height >> level, 1));
            };
            // The number of the smallest level: 8 for 256, and 6 for 100, which goes 100, 50, 25,
            // 12, 6, 3, 1.
            const int last = std::bit_width(unsigned(std::max(c.width, c.height))) - 1;
            BindNewTexture(k2D);
            if (c.filterFirst) setFilter();
            // What the restart and the other textures have copied doesn't count.
            glFinish();
            pvntest::TakeTraffic();
            std::vector<Pixels> levels(std::size_t(last) + 1);
            for (int i = 0; i <= last; ++i) {
                const int level = c.smallestFirst ? last - i : i;
                const auto [width, height] = size(level);
                levels[level] = RandomPixels(std::size_t(width) * height);
                glTexImage2D(k2D, level, GL_RGBA8, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                             levels[level].data());
            }
            // Needed where it wasn't set in front of the uploads, and without effect otherwise.
            setFilter();
            // Comparing begins with level 2, which in the largest chain is 64 by 64.
            for (int level = 2; level <= last; ++level) {
                const auto [width, height] = size(level);
                EXPECT_TRUE(Same(Sampled(width, height, level), levels[level])) << level;
            }
            // Counted after the draws, since packing may happen at the first use and not at the
            // upload.
            EXPECT_TRUE(c.mayCopy || pvntest::TakeTraffic().copied == 0);
        }
    }
}

// As games stream textures in. Most never get their largest levels.
TEST_F(TextureTest, SmallLevelsTakeNoMemoryForLargerOnes) {
    constexpr int kTextures = 20;
    const auto memory = [] {
        uint64_t bytes = 0;
        for (const pvntest::MemoryInfo& each : pvntest::LiveMemory()) bytes += each.size;
        return bytes;
    };
    // Enough for the largest level that is uploaded, which is 16 by 16 for both sizes: 256 >> 4
    // and 4096 >> 8.
    const std::vector<Rgba> texels(16 * 16, kGreen);
    Sampled(1, 1);  // which takes memory of its own
    for (const int largest : {256, 4096}) {
        const uint64_t before = memory();
        const int last = std::bit_width(unsigned(largest)) - 1;
        for (int i = 0; i < kTextures; ++i) {
            NewEmptyTexture(k2D, GL_NEAREST_MIPMAP_NEAREST);
            // Five levels, from one texel to 16 by 16. The level numbers imply a first level of
            // 256 or 4096, which never comes.
            for (int level = last; level >= last - 4; --level) {
                glTexImage2D(k2D, level, GL_RGBA8, largest >> level, largest >> level, 0, GL_RGBA,
                             GL_UNSIGNED_BYTE, texels.data());
                // The base follows each upload, so the texture is complete with the levels it has.
                glTexParameteri(k2D, GL_TEXTURE_BASE_LEVEL, level);
            }
            EXPECT_EQ(Sampled(1, 1)[0], kGreen);
        }
        // The uploaded levels have 341 texels or 1364 bytes a texture. Level 0 alone would take
        // 262144 bytes at 256 by 256, so the limit of 100000 fails as soon as larger levels get
        // memory.
        EXPECT_LT(memory() - before, kTextures * 100'000) << largest;
    }
}

// Levels 4 and 5 exist and the base level is still 0. Everything that asks for level 0 has to find
// it undefined, even if the driver already knows how large it would be.
TEST_F(TextureTest, TheFirstLevelIsMissingWhileOnlySmallerOnesAreDefined) {
    const GLuint texture = BindNewTexture(k2D);
    // They are 1 by 1 and 2 by 2, so four texels are enough for both.
    for (const int level : {5, 4})
        glTexImage2D(k2D, level, GL_RGBA8, 32 >> level, 32 >> level, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     std::vector(4, kRed).data());
    GLint width = -1;
    glGetTexLevelParameteriv(k2D, 0, GL_TEXTURE_WIDTH, &width);
    EXPECT_EQ(width, 0);
    EXPECT_GL_ERROR(glTexSubImage2D(k2D, 0, 0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &kRed),
                    GL_INVALID_OPERATION);
    EXPECT_EQ(eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR, EGLClientBuffer(uintptr_t(texture)),
                                nullptr),
              EGL_NO_IMAGE_KHR);
    // The base level has no image, so the texture is incomplete.
    EXPECT_EQ(Sampled(1, 1)[0], kBlack);
    BindNewFramebuffer();
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, k2D, texture, 0);
    EXPECT_EQ(glCheckFramebufferStatus(GL_FRAMEBUFFER), GLenum(GL_FRAMEBUFFER_INCOMPLETE_ATTACHMENT));
    glGenerateMipmap(k2D);  // there's nothing to make them from
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, k2D, texture, 5);
    // The smallest level has kept its texel through all the commands that found no level 0.
    EXPECT_EQ(ReadPixel(0, 0), kRed);
}

// Whichever allocation fails, the error is reported or made up for, and the levels are still there.
TEST_F(TextureTest, ShortMemoryWhilePackingLosesNoLevel) {
    // Each round lets a later allocation fail, to reach the different steps of packing.
    for (unsigned n = 1; n <= 6; ++n) {
        SCOPED_TRACE(n);
        RestartWith({{"allocFullMipChainOnFirstUse", 0}});
        NewEmptyTexture(k2D, GL_NEAREST_MIPMAP_NEAREST);
        // The levels are uploaded before any allocation fails, so the failure hits the draw that
        // uses them as a chain.
        const std::vector<Pixels> levels = SpecifyChain(16);
        pvntest::FailAllocation(n);
        const Pixels sampled = Sampled(8, 8, 1);
        pvntest::FailAllocation(0);
        // Asking also clears the error. If it was reported, the pixels of this draw may be
        // anything; if not, they have to be right.
        if (glGetError() != GL_OUT_OF_MEMORY) {
            EXPECT_TRUE(Same(sampled, levels[1]));
        }
        // With memory available again, all levels have to be as they were uploaded, also after a
        // failure that was reported.
        ExpectChain(levels);
    }
}

}  // namespace
