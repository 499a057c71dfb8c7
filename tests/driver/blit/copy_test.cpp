/*
 * Checks blits, image copies, buffer copies and mipmaps against results worked out on the CPU. A
 * test fills its sources, copies on the GPU, makes the same change to a Picture or an array of its
 * own, and compares the two after reading back. Blits go from the read binding to the draw binding
 * while reads use the read binding, so Bind(draw, draw) often stands between a blit and its check.
 * Where several copies go into one destination, the expected picture gathers them all, and a
 * mismatch may stem from any of them.
 */
#include <cmath>
#include <cstring>
#include <numeric>
#include <utility>

#include "tests/driver/blit/blittest.h"

namespace {

constexpr int kWidth = 80, kHeight = 52;

class CopyTest : public BlitTest {
protected:
    static void Bind(GLuint read, GLuint draw) {
        glBindFramebuffer(GL_READ_FRAMEBUFFER, read);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, draw);
    }

    static void Blit(GlRect from, GlRect to, GLbitfield mask = GL_COLOR_BUFFER_BIT,
                     GLenum filter = GL_NEAREST) {
        // A negative width or height swaps two edges and so mirrors: {30, 0, -20, 10} runs from x
        // = 30 to x = 10.
        glBlitFramebuffer(from.x, from.y, from.x + from.width, from.y + from.height, to.x, to.y,
                          to.x + to.width, to.y + to.height, mask, filter);
    }

    // Unscaled blits between the bound framebuffers: mirrored, scissored, and partly outside the destination.
    void BlitAtRandom(const Picture<Rgba>& src, Picture<Rgba>* dst, int count) {
        for (int i = 0; i < count; ++i) {
            const GlRect from = RandomRect(src.width, src.height),
                         scissor = RandomRect(dst->width, dst->height);
            GlRect to = from;
            // One blit in four stays in its place. The others may hang over an edge by up to four
            // pixels: a width of 48 in 80 gives an x from -4 to 36, and 36 + 48 is 84.
            if (Random(0, 3))
                to = {Random(-4, dst->width - from.width + 4), Random(-4, dst->height - from.height + 4),
                      from.width, from.height};
            // Four rounds go through plain, mirrored in x, mirrored in y, and both, so a count of
            // four covers every combination.
            const bool mirrorX = i & 1, mirrorY = i & 2, isScissored = Random(0, 3) == 0;
            Scissor(isScissored ? &scissor : nullptr);
            // Mirrors x by turning the source around and y by turning the destination, as GL
            // allows either.
            Blit(mirrorX ? GlRect{from.x + from.width, from.y, -from.width, from.height} : from,
                 mirrorY ? GlRect{to.x, to.y + to.height, to.width, -to.height} : to);
            // `to` itself keeps its positive size, which Change() needs, and pixels beyond the
            // picture are skipped. A mirrored blit counts back from the far edge: with a width of
            // 10, the pixel at to.x comes from from.x + 9.
            dst->Change(to, [&](Rgba& pixel, int x, int y) {
                if (isScissored && !scissor.Contains(x, y)) return;
                pixel = src.At(from.x + (mirrorX ? to.x + to.width - 1 - x : x - to.x),
                               from.y + (mirrorY ? to.y + to.height - 1 - y : y - to.y));
            });
        }
        Scissor(nullptr);
    }

    static void CopyImage(GLuint from, GlRect rect, GLuint to, int x, int y) {
        glCopyImageSubData(from, GL_TEXTURE_2D, 0, rect.x, rect.y, 0, to, GL_TEXTURE_2D, 0, x, y, 0,
                           rect.width, rect.height, 1);
    }

    // Leaves the texture bound to `target`. Uploads and glGenerateMipmap() in the tests rely on
    // that.
    static GLuint NewLayers(GLenum target, GLenum format, int width, int height, int depth, int levels = 1) {
        const GLuint texture = BindNewTexture(target);
        glTexStorage3D(target, levels, format, width, height, depth);
        return texture;
    }
};
INSTANTIATE_FOR_WAYS(CopyTest, kWays);

TEST_P(CopyTest, BlitsBetweenTextures) {
    const Picture<Rgba> src = RandomPicture(kWidth, kHeight);
    Picture<Rgba> dst = RandomPicture(kWidth + 16, kHeight + 3);
    const GLuint read = NewFramebufferOf(src), draw = NewFramebufferOf(dst);
    for (int round = 0; round < 4; ++round) {
        Bind(read, draw);
        BlitAtRandom(src, &dst, 4);
        Bind(draw, draw);
        // The next round builds on this content, so the test ends at the first mismatch.
        ASSERT_TRUE(ReadsAs(dst)) << round;
    }
}

TEST_P(CopyTest, BlitsToAndFromWindowsInEveryRotation) {
    using enum windowtest::Transform;
    for (windowtest::Transform transform : {None, QuarterTurn, HalfTurn, ThreeQuarterTurn}) {
        RestartOn({.width = kWidth, .height = kHeight, .window = true, .transform = transform});
        Picture<Rgba> texture = RandomPicture(kWidth, kHeight), window = texture;
        const GLuint framebuffer = NewFramebufferOf(texture);
        Bind(framebuffer, 0);
        // A new window has no defined content. The full blit makes it equal to the texture, which
        // is what `window` starts as.
        Blit(texture.Whole(), window.Whole());
        BlitAtRandom(texture, &window, 4);
        Bind(0, framebuffer);
        // The window is now the source, with everything that was blitted into it above.
        BlitAtRandom(window, &texture, 4);
        Bind(framebuffer, 0);
        EXPECT_TRUE(ReadsAs(texture)) << int(transform);
        Swap();
        EXPECT_TRUE(Shows(PresentedPixels(), window)) << int(transform);
    }
}

TEST_P(CopyTest, TurnedBlits) {
    const Picture<Rgba> src = RandomPicture(kWidth, kHeight);
    // Square, so that the 80 by 52 picture fits both lying and upright.
    const GLuint read = NewFramebufferOf(src), draw = NewFramebuffer(NewTexture(kWidth, kWidth));
    Picture<Rgba> turned = src;
    for (GLenum rotation : {GL_BLIT_ROTATION_90_TOVN, GL_BLIT_ROTATION_180_TOVN, GL_BLIT_ROTATION_270_TOVN}) {
        // The new picture takes the swapped size before the old one is moved out. `turned` gains a
        // quarter turn per round, while each blit starts from `src` again, so the rounds expect
        // 90, 180 and 270 degrees.
        const Picture<Rgba> before = std::exchange(turned, {turned.height, turned.width});
        // A quarter turn counterclockwise, with the bottom row first: (0, 0) of the 52 by 80
        // result comes from (0, 51), the top left corner of the 80 by 52 picture.
        turned.Change(turned.Whole(),
                      [&](Rgba& pixel, int x, int y) { pixel = before.At(y, before.height - 1 - x); });
        Bind(read, draw);
        glBlitRotation(rotation);
        Blit(src.Whole(), turned.Whole());
        Bind(draw, draw);
        EXPECT_TRUE(ReadsAs(turned)) << std::hex << rotation;
    }
}

TEST_P(CopyTest, ScaledBlits) {
    const Picture<Rgba> src = RandomPicture(48, 32);
    Picture<Rgba> larger(144, 64), smaller(24, 16);
    // Three times as wide, twice as high and upside down. Row 0 comes from row 31 of the source,
    // and row 63 from row 0.
    larger.Change(larger.Whole(), [&](Rgba& pixel, int x, int y) { pixel = src.At(x / 3, 31 - y / 2); });
    smaller.Change(smaller.Whole(), [&](Rgba& pixel, int x, int y) {
        for (uint8_t Rgba::* c : {&Rgba::r, &Rgba::g, &Rgba::b, &Rgba::a}) {
            // At half the size, the centre of a pixel falls on the corner where four texels meet,
            // so linear filtering weighs them equally. Adding 2 rounds the quotient to the
            // nearest. The GPU may round otherwise, hence the tolerance of 1.
            pixel.*c = uint8_t((src.At(2 * x, 2 * y).*c + src.At(2 * x + 1, 2 * y).*c +
                                src.At(2 * x, 2 * y + 1).*c + src.At(2 * x + 1, 2 * y + 1).*c + 2) /
                               4);
        }
    });
    const GLuint read = NewFramebufferOf(src), draw = NewFramebuffer(NewTexture(144, 64));
    Bind(read, draw);
    Blit({0, 32, 48, -32}, larger.Whole());
    Bind(draw, draw);
    EXPECT_TRUE(ReadsAs(larger));
    Bind(read, draw);
    Blit(src.Whole(), smaller.Whole(), GL_COLOR_BUFFER_BIT, GL_LINEAR);
    Bind(draw, draw);
    EXPECT_TRUE(ReadsAs(smaller, 1));
}

TEST_P(CopyTest, BlitsConvertAndBlend) {
    const Picture<Rgba> src = RandomPicture(kWidth, kHeight), ground = RandomPicture(kWidth, kHeight);
    const GLuint read = NewFramebufferOf(src),
                 opaque = NewFramebuffer(NewTexture(kWidth, kHeight, nullptr, GL_RGB8)),
                 blended = NewFramebufferOf(ground);
    Picture<Rgba> expected = src;
    // GL_RGB8 drops alpha, and reading gives 255 for it.
    for (Rgba& pixel : expected.pixels) pixel.a = 255;
    Bind(read, opaque);
    Blit(src.Whole(), src.Whole());
    Bind(opaque, opaque);
    EXPECT_TRUE(ReadsAs(expected));

    expected.Change(src.Whole(), [&](Rgba& pixel, int x, int y) {
        const Rgba s = src.At(x, y), d = ground.At(x, y);
        const auto mix = [&](uint8_t Rgba::* c) {
            // The weights are the source's alpha and its complement: with 100 in the destination,
            // 200 in the source and an alpha of 51, it's 100 + 0.2 * 100 = 120.
            return uint8_t(std::lround(std::lerp(d.*c, s.*c, s.a / 255.0)));
        };
        pixel = {mix(&Rgba::r), mix(&Rgba::g), mix(&Rgba::b), d.a};
    });
    Bind(read, blended);
    glEnable(GL_BLIT_BLEND_TOVN);
    // GL_ZERO and GL_ONE for alpha keep the destination's, which is why `d.a` is expected.
    glBlitBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ZERO, GL_ONE);
    Blit(src.Whole(), src.Whole());
    Bind(blended, blended);
    EXPECT_TRUE(ReadsAs(expected, 1));
}

TEST_P(CopyTest, DepthAndStencilMoveApartOrTogether) {
    constexpr int kW = 48, kH = 24;
    for (GLenum format : {GL_DEPTH24_STENCIL8, GL_DEPTH32F_STENCIL8}) {
        const auto newFramebuffer = [&](DepthStencil value) {
            const GLuint framebuffer = NewFramebuffer(NewTexture(kW, kH));
            Attach(GL_DEPTH_STENCIL_ATTACHMENT, format, kW, kH);
            glClearBufferfi(GL_DEPTH_STENCIL, 0, float(value.depth) / 4, value.stencil);
            return framebuffer;
        };
        // The two differ in both parts, so it shows which of them a blit has moved. The colour
        // textures are there because DepthAndStencilAre() draws into them.
        const GLuint read = newFramebuffer({1, 3}), draw = newFramebuffer({3, 1});
        Picture<DepthStencil> picture(kW, kH, {3, 1});
        Bind(read, draw);
        for (GLbitfield mask :
             {GL_DEPTH_BUFFER_BIT, GL_STENCIL_BUFFER_BIT, GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT}) {
            const GlRect rect = RandomRect(kW, kH);
            // Source and destination rectangle are the same and the filter stays GL_NEAREST, which
            // GL demands for depth and stencil.
            Blit(rect, rect, mask);
            picture.Change(rect, [&](DepthStencil& pixel, int, int) {
                // A part that isn't in the mask keeps its value. Where the first two rectangles
                // overlap, depth comes from one blit and stencil from the other, which makes {1,
                // 3}.
                pixel = {mask & GL_DEPTH_BUFFER_BIT ? 1 : pixel.depth,
                         mask & GL_STENCIL_BUFFER_BIT ? 3 : pixel.stencil};
            });
        }
        Bind(draw, draw);
        EXPECT_TRUE(DepthAndStencilAre(picture, true, true)) << std::hex << format;
    }
}

// There and back through two images of another format of the same size, whose values mean something else.
// Random bits have NaNs among them, and the second code of -1.
TEST_P(CopyTest, ImageCopiesMoveBits) {
    for (GLenum format : {GL_RGBA8, GL_R32F, GL_RG16I, GL_RG16F, GL_RGB9_E5, GL_RGBA8_SNORM, GL_SRGB8_ALPHA8,
                          GL_R11F_G11F_B10F}) {
        const Picture<Rgba> src = RandomPicture(kWidth, kHeight);
        Picture<Rgba> dst = RandomPicture(kWidth, kHeight);
        const GLuint from = NewTexture(kWidth, kHeight, src.pixels.data()),
                     first = NewTexture(kWidth, kHeight, nullptr, format),
                     second = NewTexture(kWidth, kHeight, nullptr, format),
                     to = NewTexture(kWidth, kHeight, dst.pixels.data());
        // One rectangle has its corner at multiples of 8, the other at odd coordinates. Both fit
        // into 80 by 52, also when moved to (3, 2).
        const GlRect rect = Random(0, 1) ? GlRect{16, 8, 48, 20} : GlRect{21, 5, 41, 23};
        // The three copies go into the format, stay within it, and leave it again. All formats
        // here have 32 bits per texel, so the bits must come through unchanged. A copy by value
        // would turn a byte of 0x80 in GL_RGBA8_SNORM into 0x81, as both mean -1.
        CopyImage(from, {0, 0, rect.width, rect.height}, first, 3, 2);
        CopyImage(first, {3, 2, rect.width, rect.height}, second, rect.x, rect.y);
        CopyImage(second, rect, to, rect.x, rect.y);
        dst.Change(rect, [&](Rgba& pixel, int x, int y) { pixel = src.At(x - rect.x, y - rect.y); });
        NewFramebuffer(to);
        EXPECT_TRUE(ReadsAs(dst)) << std::hex << format;
    }
}

// An image that recorded commands still read gets its pixels through another one.
TEST_P(CopyTest, StagedUploadsMoveBits) {
    const Picture<Rgba> src = RandomPicture(kWidth, kHeight);
    Picture<Rgba> dst(kWidth, kHeight, kTransparent);
    const GLuint to = NewTexture(kWidth, kHeight);
    const GLuint texture = NewTexture(kWidth, kHeight, nullptr, GL_RGBA8_SNORM);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kWidth, kHeight, GL_RGBA, GL_BYTE, dst.pixels.data());
    // Records a read of the image just before the second upload to it. The second copy then
    // overwrites all of `to`, with the new rectangle in it.
    CopyImage(texture, {0, 0, kWidth, kHeight}, to, 0, 0);
    glBindTexture(GL_TEXTURE_2D, texture);
    // The rectangle is 48 wide, but its rows lie 80 pixels apart in `src`. Its first pixel is that
    // of `src` at (0, 0), hence the offsets of 16 and 8 below.
    glPixelStorei(GL_UNPACK_ROW_LENGTH, kWidth);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 16, 8, 48, 20, GL_RGBA, GL_BYTE, src.pixels.data());
    CopyImage(texture, {0, 0, kWidth, kHeight}, to, 0, 0);
    dst.Change({16, 8, 48, 20}, [&](Rgba& pixel, int x, int y) { pixel = src.At(x - 16, y - 8); });
    NewFramebuffer(to);
    EXPECT_TRUE(ReadsAs(dst));
}

// A fast clear leaves flags that say "1", whose bits only the image's own format knows.
TEST_P(CopyTest, FastClearedImagesAreCopiedAsTheBitsOfTheirColor) {
    // The bits of 1 in each format: four bytes of 255, one float, or two half floats of 0x3C00.
    for (auto [format, bits] :
         {std::pair<GLenum, uint32_t>{GL_RGBA8, 0xFFFFFFFF}, {GL_R32F, 0x3F800000}, {GL_RG16F, 0x3C003C00}}) {
        const auto newCleared = [&](Rgba color, GLenum asFormat) {
            const GLuint texture = NewTexture(64, 32, nullptr, asFormat);
            NewFramebuffer(texture);
            Clear(color);
            return texture;
        };
        const GLuint white = newCleared(kWhite, format), other = newCleared(kWhite, format);
        // Replaces part of a cleared image by the same white. `other` then has copied and cleared
        // pixels side by side, and both must give the same bits.
        CopyImage(white, {0, 0, 21, 9}, other, 5, 3);
        for (GLuint from : {white, other}) {
            // The new image is made before the copy starts, and its framebuffer stays bound for
            // PixelsAre(). For GL_R32F, 0x3F800000 reads as the bytes 0, 0, 128 and 63.
            CopyImage(from, {1, 1, 50, 20}, newCleared(kTransparent, GL_RGBA8), 0, 0);
            EXPECT_TRUE(PixelsAre({0, 0, 50, 20}, std::bit_cast<Rgba>(bits))) << std::hex << format;
        }
    }
}

TEST_P(CopyTest, CompressedBlocksAreTexelsOfTheirSize) {
    struct Format {
        GLenum name;
        int block;
    };
    for (const Format& format :
         {Format{GL_COMPRESSED_RGBA8_ETC2_EAC, 4}, {GL_COMPRESSED_SRGB8_ALPHA8_ASTC_6x6, 6}}) {
        const int width = 10 * format.block, height = 8 * format.block;
        // A block has 16 bytes in both formats, so four words, and counts as one texel of
        // GL_RGBA32UI. The numbers in ascending order tell every word from the others.
        std::vector<GLuint> blocks(10 * 8 * 4), texels(7 * 6 * 4);
        std::iota(blocks.begin(), blocks.end(), 0xFFFFF000);
        const GLuint from = NewTexture(width, height, nullptr, format.name);
        glCompressedTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, format.name,
                                  GLsizei(blocks.size() * 4), blocks.data());
        const GLuint through = NewTexture(width, height, nullptr, format.name),
                     to = NewTexture(7, 6, nullptr, GL_RGBA32UI);
        // Offsets and sizes are in texels, so multiples of the block size. This takes the 7 by 6
        // blocks from block (3, 2) up to the last column and row, and puts them at block (1, 0).
        glCopyImageSubData(from, GL_TEXTURE_2D, 0, 3 * format.block, 2 * format.block, 0, through,
                           GL_TEXTURE_2D, 0, format.block, 0, 0, 7 * format.block, 6 * format.block, 1);
        // The size counts in texels of the source: 28 by 24 with blocks of 4, which fill 7 by 6
        // texels of the uncompressed image.
        glCopyImageSubData(through, GL_TEXTURE_2D, 0, format.block, 0, 0, to, GL_TEXTURE_2D, 0, 0, 0, 0,
                           7 * format.block, 6 * format.block, 1);
        NewFramebuffer(to);
        glReadPixels(0, 0, 7, 6, GL_RGBA_INTEGER, GL_UNSIGNED_INT, texels.data());
        for (size_t y = 0; y < 6; ++y) {
            // Row y came from row y + 2 of the blocks, from column 3 on. For y = 0 that is word (2
            // * 10 + 3) * 4 = 92.
            ASSERT_TRUE(std::equal(&texels[y * 28], &texels[y * 28] + 28, &blocks[((y + 2) * 10 + 3) * 4]))
                << format.block << ", row " << y;
        }
    }
}

TEST_P(CopyTest, LayersAreReadBeforeTheyAreOverwritten) {
    constexpr int kW = 32, kH = 16, kLayers = 8;
    // Holds the layers one above the other: layer n has the rows from 16 * n to 16 * n + 15.
    Picture<Rgba> layers = RandomPicture(kW, kLayers * kH);
    const GLuint texture = NewLayers(GL_TEXTURE_2D_ARRAY, GL_RGBA8, kW, kH, kLayers);
    glTexSubImage3D(GL_TEXTURE_2D_ARRAY, 0, 0, 0, 0, kW, kH, kLayers, GL_RGBA, GL_UNSIGNED_BYTE,
                    layers.pixels.data());
    for (int i = 0; i < 10; ++i) {
        // A range of `count` layers has kLayers - count + 1 places to start. Adding 1 to kLayers -
        // count and wrapping around reaches each of them but `from`. With 7 layers there are two
        // places, so 0 goes to 1 and 1 to 0. The ranges may overlap in either direction.
        const int count = Random(2, kLayers - 1), from = Random(0, kLayers - count),
                  to = (from + Random(1, kLayers - count)) % (kLayers - count + 1);
        glCopyImageSubData(texture, GL_TEXTURE_2D_ARRAY, 0, 0, 0, from, texture, GL_TEXTURE_2D_ARRAY, 0, 1, 0,
                           to, kW - 1, kH, count);
        const Picture<Rgba> before = layers;
        // Reads from the copy made above, since `layers` changes meanwhile. Each row moves by
        // whole layers and each pixel one to the right, so column 0 stays as it was.
        layers.Change({1, kH * to, kW - 1, kH * count},
                      [&](Rgba& pixel, int x, int y) { pixel = before.At(x - 1, y + kH * (from - to)); });
    }
    NewFramebuffer(NewTexture(1, 1));
    for (int layer = 0; layer < kLayers; ++layer) {
        Picture<Rgba> expected(kW, kH);
        expected.Change(expected.Whole(),
                        [&](Rgba& pixel, int x, int y) { pixel = layers.At(x, kH * layer + y); });
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, layer);
        EXPECT_TRUE(ReadsAs(expected)) << layer;
    }
}

// Their commands may be longer than a stream usually gets.
TEST_P(CopyTest, ManyLayersAtOnce) {
    constexpr int kLayers = 60;
    const auto newCleared = [](Rgba color) {
        const GLuint texture = NewLayers(GL_TEXTURE_2D_ARRAY, GL_RGBA8, 8, 4, kLayers);
        BindNewFramebuffer();
        glFramebufferTexture(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0);
        Clear(color);
        return texture;
    };
    const GLuint from = newCleared(kWhite), to = newCleared(kRed);
    glCopyImageSubData(from, GL_TEXTURE_2D_ARRAY, 0, 0, 0, 0, to, GL_TEXTURE_2D_ARRAY, 0, 1, 1, 0, 5, 3,
                       kLayers);
    // The framebuffer of `to` is still bound, as it was made last. The first and the last layer
    // show whether the copy reached both ends, and the pixel at (0, 0) that it kept to its
    // rectangle.
    for (int layer : {0, kLayers - 1}) {
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, to, 0, layer);
        EXPECT_TRUE(PixelsAre({1, 1, 5, 3}, kWhite)) << layer;
        EXPECT_EQ(ReadPixel(0, 0), kRed) << layer;
    }
}

TEST_P(CopyTest, AMipLevelOfAVolumeIsTheMeanOfTwoSlices) {
    const GLuint texture = NewLayers(GL_TEXTURE_3D, GL_RGBA8, 32, 32, 4, 2);
    for (int slice = 0; slice < 4; ++slice) {
        // Each slice has a single colour, so averaging within a slice changes nothing. Red is 0,
        // 60, 120 and 180, which makes (0 + 60) / 2 = 30 and (120 + 180) / 2 = 150 one level down.
        const Picture<Rgba> picture(32, 32, {uint8_t(60 * slice), 10, 0, 255});
        glTexSubImage3D(GL_TEXTURE_3D, 0, 0, 0, slice, 32, 32, 1, GL_RGBA, GL_UNSIGNED_BYTE,
                        picture.pixels.data());
    }
    glGenerateMipmap(GL_TEXTURE_3D);
    NewFramebuffer(NewTexture(1, 1));
    for (int slice = 0; slice < 2; ++slice) {
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 1, slice);
        EXPECT_TRUE(PixelsAre({0, 0, 16, 16}, {uint8_t(30 + 120 * slice), 10, 0, 255}, 1)) << slice;
    }
}

TEST_P(CopyTest, BuffersLongerThanTheEnginesReach) {
    constexpr int kSize = 70001;
    std::vector<uint8_t> from(kSize), to(kSize, 0xEE);
    std::ranges::generate(from, [&] { return uint8_t(Random(0, 255)); });
    GLuint buffers[2];
    glGenBuffers(2, buffers);
    glBindBuffer(GL_COPY_READ_BUFFER, buffers[0]);
    glBufferData(GL_COPY_READ_BUFFER, kSize, from.data(), GL_STATIC_DRAW);
    glBindBuffer(GL_COPY_WRITE_BUFFER, buffers[1]);
    glBufferData(GL_COPY_WRITE_BUFFER, kSize, to.data(), GL_STATIC_DRAW);
    // Offsets that aren't multiples of 4, alone and with different remainders, 64 KiB at once, a
    // short copy, and one that ends with the last byte: 69998 + 3 is 70001.
    for (auto [read, write, size] :
         {std::tuple(10, 10, 40000), {5, 7, 20000}, {0, 4096, 65536}, {4, 40, 36}, {69998, 69998, 3}}) {
        glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, read, write, size);
        // `to` gathers all copies so far, and the whole buffer is compared, so bytes written
        // beside the range are found too.
        std::memcpy(&to[size_t(write)], &from[size_t(read)], size_t(size));
        const void* bytes = glMapBufferRange(GL_COPY_WRITE_BUFFER, 0, kSize, GL_MAP_READ_BIT);
        ASSERT_TRUE(bytes);
        EXPECT_EQ(std::memcmp(bytes, to.data(), kSize), 0) << read << " to " << write;
        // GL refuses to copy into a buffer that is mapped, so this has to come before the next
        // round.
        glUnmapBuffer(GL_COPY_WRITE_BUFFER);
    }
}

TEST_P(CopyTest, TakeTheirPlaceAmongDrawsAndClears) {
    const GLuint first = NewFramebuffer(NewTexture(64, 64)), second = NewFramebuffer(NewTexture(64, 64));
    Bind(first, first);
    Clear(kBlue);
    DrawRect({8, 8, 16, 16}, kRed);
    Bind(first, second);
    Blit(Whole(), Whole());
    Bind(first, first);
    // Comes after the blit and must not reach it: the second framebuffer has to show the blue from
    // before, and the yellow that was drawn over the red.
    Clear(kGreen);
    Bind(second, second);
    DrawRect({8, 8, 16, 16}, kYellow);
    EXPECT_TRUE(PixelsAre({8, 8, 16, 16}, kYellow, kBlue));
    Bind(first, first);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

// The last command of the last blit may be the one that a full stream has no room for.
TEST_F(GlTest, BlitsArriveInStreamsOfAnyLength) {
    // Every length puts the end of a chunk at another place among the commands of the same five
    // blits.
    for (int dwords = 130; dwords < 160; dwords += 2) {
        Restart({.settings = {{"blitStreamChunkDwords", dwords}, {"blitStreamMaxChunks", 2}}});
        const GLuint source = NewFramebuffer(NewTexture(15, 16));
        Clear(kRed);
        // Has the clear carried out first, apart from the blits.
        glFinish();
        const GLuint target = NewFramebuffer(NewTexture(15, 16));
        glBindFramebuffer(GL_READ_FRAMEBUFFER, source);
        // Five strips, each 3 wide, cover all 15 columns. A blit that got lost would leave a strip
        // that nothing has made red.
        for (int x = 0; x < 15; x += 3)
            glBlitFramebuffer(x, 0, x + 3, 16, x, 0, x + 3, 16, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glBindFramebuffer(GL_READ_FRAMEBUFFER, target);
        EXPECT_TRUE(PixelsAre({0, 0, 15, 16}, kRed)) << dwords;
    }
}

}  // namespace
