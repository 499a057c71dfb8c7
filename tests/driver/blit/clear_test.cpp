/*
 * Checks the clears of a GL driver by reading pixels back and comparing them with values that the
 * tests work out on the CPU, often in a Picture. ClearAtRandom() clears the framebuffer and
 * changes the picture in the same step, so the two agree as long as whatever else is drawn goes
 * into the picture too. The ClearTest cases run once for each entry of kWays, which must not
 * change a result. The cases on plain GlTest restart with settings of their own, and two of them
 * also look into the log of hardware commands.
 */
#include <cmath>

#include "tests/driver/blit/blittest.h"

namespace {

constexpr int kWidth = 100, kHeight = 70;

class ClearTest : public BlitTest {
protected:
    // Thirds have a code at most numbers of bits; black and white can be cleared by their compression flags.
    Rgba RandomColor() {
        // Gives 0, 85, 170 or 255, as Random() includes both ends. A third is exact where the
        // highest code divides by three: 85 is 5 of 15 in four bits and 341 of 1023 in ten. Five
        // bits have no such code: 85 becomes 10 of 31, which reads as 82, hence the tolerance for
        // GL_RGB565 below.
        const auto third = [&] { return uint8_t(85 * Random(0, 3)); };
        const uint8_t grey = uint8_t(255 * Random(0, 1));
        return Random(0, 2) ? Rgba{third(), third(), third(), third()}
                            : Rgba{grey, grey, grey, uint8_t(255 * Random(0, 1))};
    }

    // The first covers everything. `channels` are those that the format has, a bit each.
    void ClearAtRandom(Picture<Rgba>* picture, int channels, int count) {
        // The bound framebuffer must have the size of the picture. Each round sets the scissor and
        // the mask anew, so what an earlier round left doesn't matter.
        for (int i = 0; i < count; ++i) {
            const bool isWhole = i == 0 || Random(0, 2) == 0;
            // May stretch past the right and top edges by up to five pixels. GL ignores that part
            // of a scissor, and Picture::Change() skips it too.
            const GlRect rect =
                isWhole ? picture->Whole() : RandomRect(picture->width + 5, picture->height + 5);
            // Half of the later clears write all channels. The others write at least one and leave
            // at least one out, which is why the range ends at 1 and 14.
            const int mask = i == 0 || Random(0, 1) ? 15 : Random(1, 14);
            const Rgba color = RandomColor();
            Scissor(isWhole ? nullptr : &rect);
            glColorMask(mask & 1, mask & 2, mask & 4, mask & 8);
            Clear(color);
            picture->Change(rect, [&](Rgba& pixel, int, int) {
                // Channels that the format lacks keep what the picture began with. With `channels`
                // 7 and a mask of 12, 4 remains: blue changes, alpha doesn't.
                const int written = mask & channels;
                pixel = {written & 1 ? color.r : pixel.r, written & 2 ? color.g : pixel.g,
                         written & 4 ? color.b : pixel.b, written & 8 ? color.a : pixel.a};
            });
            if (Random(0, 3) == 0) glFlush();
        }
        // Callers go on to blit and draw. A scissor left on would cut the resolving blit in
        // AllSamples, and a mask would keep channels out of a later DrawRect().
        Scissor(nullptr);
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    }
};
INSTANTIATE_FOR_WAYS(ClearTest, kWays);

TEST_P(ClearTest, ColoursWithScissorsAndMasks) {
    struct Format {
        GLenum name;
        int channels, tolerance;
    };
    for (const Format& format : {Format{GL_RGBA8, 15, 0},
                                 {GL_RGB8, 7, 0},
                                 {GL_R8, 1, 0},
                                 {GL_RG8, 3, 0},
                                 {GL_RGB565, 7, 8},
                                 {GL_RGBA4, 15, 0},
                                 {GL_RGB10_A2, 15, 0}}) {
        NewFramebuffer(NewTexture(kWidth, kHeight, nullptr, format.name));
        // GL reads a missing colour channel as 0 and a missing alpha as 1. The picture has to
        // begin that way, since ClearAtRandom() leaves such channels alone.
        Picture<Rgba> picture(kWidth, kHeight, kBlack);
        // First a lone full clear, then a run in which partial and masked clears follow a full
        // one.
        for (int count : {1, 5}) {
            ClearAtRandom(&picture, format.channels, count);
            ASSERT_TRUE(ReadsAs(picture, format.tolerance)) << std::hex << format.name << ", " << count;
        }
    }
}

TEST_P(ClearTest, WindowsInEveryRotation) {
    using enum windowtest::Transform;
    for (windowtest::Transform transform : {None, QuarterTurn, HalfTurn, ThreeQuarterTurn}) {
        RestartOn({.width = kWidth, .height = kHeight, .window = true, .transform = transform});
        Picture<Rgba> picture(kWidth, kHeight);
        ClearAtRandom(&picture, 15, 6);
        // The back buffer is read before the swap, as EGL need not keep its content afterwards.
        // What is presented must then match the same picture in every rotation.
        EXPECT_TRUE(ReadsAs(picture)) << int(transform);
        Swap();
        EXPECT_TRUE(Shows(PresentedPixels(), picture)) << int(transform);
    }
}

TEST_P(ClearTest, AllSamples) {
    Picture<Rgba> picture(kWidth, kHeight);
    const GLuint resolved = NewFramebufferOf(picture), multisampled = BindNewFramebuffer();
    for (int samples : {2, 4}) {
        glBindFramebuffer(GL_FRAMEBUFFER, multisampled);
        Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, kWidth, kHeight, samples);
        ClearAtRandom(&picture, 15, 5);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, resolved);
        // glReadPixels() can't read a multisampled framebuffer, so the samples are averaged into
        // `resolved` first. A sample that a clear missed would shift the mean, for which there is
        // no tolerance. The read binding is still the multisampled framebuffer, because only the
        // draw binding was changed.
        glBlitFramebuffer(0, 0, kWidth, kHeight, 0, 0, kWidth, kHeight, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glBindFramebuffer(GL_FRAMEBUFFER, resolved);
        EXPECT_TRUE(ReadsAs(picture)) << samples;
    }
}

TEST_P(ClearTest, IntegersFloatsAndSrgbKeepTheirValues) {
    using Words = std::array<GLuint, 4>;
    // Covers x from 3 to 42 and y from 5 to 34. So (42, 34) below is the last pixel inside, while
    // the corner at (99, 69) lies outside and must keep the first clear.
    const GlRect part = {3, 5, 40, 30};
    const auto read = [](int x, int y, GLenum format, GLenum type) {
        Words words = {};
        glReadPixels(x, y, 1, 1, format, type, words.data());
        return words;
    };
    for (GLenum format : {GL_RGBA8UI, GL_RGBA16UI, GL_RGBA32UI}) {
        NewFramebuffer(NewTexture(kWidth, kHeight, nullptr, format));
        // 255 is the most that eight bits hold, so the narrower formats get values they can store.
        // 0xFFFFFFF1 would be rounded on its way through a float, whose significand has 24 bits.
        const Words ones = {1, 1, 1, 1}, others = {200, 0, 7, format == GL_RGBA32UI ? 0xFFFFFFF1 : 255};
        glClearBufferuiv(GL_COLOR, 0, ones.data());
        Scissor(&part);
        glClearBufferuiv(GL_COLOR, 0, others.data());
        Scissor(nullptr);
        EXPECT_EQ(read(kWidth - 1, kHeight - 1, GL_RGBA_INTEGER, GL_UNSIGNED_INT), ones)
            << std::hex << format;
        EXPECT_EQ(read(42, 34, GL_RGBA_INTEGER, GL_UNSIGNED_INT), others) << std::hex << format;
    }
    for (GLenum format : {GL_RGBA16F, GL_RGBA32F}) {
        NewFramebuffer(NewTexture(kWidth, kHeight, nullptr, format));
        // All four are exact in half floats too, so the bits can be compared. Three lie outside 0
        // to 1, where a clamp would show.
        const std::array<float, 4> color = {-2.5f, 1024, 0.125f, 3};
        glClearBufferfv(GL_COLOR, 0, color.data());
        EXPECT_EQ(read(kWidth - 1, kHeight - 1, GL_RGBA, GL_FLOAT), std::bit_cast<Words>(color))
            << std::hex << format;
    }

    NewFramebuffer(NewTexture(kWidth, kHeight, nullptr, GL_SRGB8_ALPHA8));
    Clear({128, 0, 255, 128});
    // The clear colour counts as linear: 128 / 255 is 0.502, which sRGB encodes as 0.737, or 188.
    // 0 and 255 stay the same, and alpha isn't encoded. With the encoding turned off below, 128 is
    // stored as it is.
    EXPECT_TRUE(PixelsAre({0, 0, kWidth, kHeight}, {188, 0, 255, 128}, 1));
    glDisable(GL_FRAMEBUFFER_SRGB_EXT);
    Clear({128, 0, 255, 128});
    EXPECT_TRUE(PixelsAre({0, 0, kWidth, kHeight}, {128, 0, 255, 128}));
}

TEST_P(ClearTest, DepthAndStencilWithScissorsAndMasks) {
    struct Format {
        GLenum name, attachment;
    };
    constexpr int kW = 70, kH = 38;
    for (const Format& format : {Format{GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL_ATTACHMENT},
                                 {GL_DEPTH32F_STENCIL8, GL_DEPTH_STENCIL_ATTACHMENT},
                                 {GL_DEPTH_COMPONENT16, GL_DEPTH_ATTACHMENT},
                                 {GL_DEPTH_COMPONENT24, GL_DEPTH_ATTACHMENT},
                                 {GL_DEPTH_COMPONENT32F, GL_DEPTH_ATTACHMENT},
                                 {GL_STENCIL_INDEX8, GL_STENCIL_ATTACHMENT}}) {
        NewFramebuffer(NewTexture(kW, kH));
        Attach(format.attachment, format.name, kW, kH);
        Picture<DepthStencil> picture(kW, kH);
        for (int i = 0; i < 6; ++i) {
            const bool isWhole = i == 0 || Random(0, 3) == 0;
            const GlRect rect = isWhole ? picture.Whole() : RandomRect(kW, kH);
            // In `parts`, 1 stands for depth and 2 for stencil. The first round writes both
            // everywhere through a full mask, so the whole picture is known. About half of the
            // later ones let through just one of the two stencil bits in use.
            const int parts = i == 0 ? 3 : Random(1, 3),
                      stencilMask = i == 0 || Random(0, 1) ? 0xFF : Random(1, 2);
            const DepthStencil value = i == 0 ? DepthStencil{4, 0} : DepthStencil{Random(0, 4), Random(0, 3)};
            Scissor(isWhole ? nullptr : &rect);
            glStencilMask(GLuint(stencilMask));
            glClearDepthf(float(value.depth) / 4);
            glClearStencil(value.stencil);
            // Colour joins in every other round, so depth and stencil get cleared both together
            // with it and without it.
            glClear((parts & 1 ? GL_DEPTH_BUFFER_BIT : 0) | (parts & 2 ? GL_STENCIL_BUFFER_BIT : 0) |
                    (i % 2 ? 0 : GL_COLOR_BUFFER_BIT));
            picture.Change(rect, [&](DepthStencil& pixel, int, int) {
                if (parts & 1) pixel.depth = value.depth;
                // Bits outside the mask stay: a stencil of 1 that is cleared to 2 through a mask
                // of 2 becomes 3.
                if (parts & 2) pixel.stencil = (pixel.stencil & ~stencilMask) | (value.stencil & stencilMask);
            });
            if (Random(0, 2) == 0) glFlush();
        }
        EXPECT_TRUE(DepthAndStencilAre(picture, format.attachment != GL_STENCIL_ATTACHMENT,
                                       format.attachment != GL_DEPTH_ATTACHMENT))
            << std::hex << format.name;
    }
}

TEST_P(ClearTest, TakeTheirPlaceAmongDraws) {
    NewFramebuffer(NewTexture(kWidth, kHeight));
    Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, kWidth, kHeight);
    glViewport(0, 0, kWidth, kHeight);
    glEnable(GL_DEPTH_TEST);
    // Lets a draw pass where an earlier one left the same depth, which the default GL_LESS would
    // refuse.
    glDepthFunc(GL_LEQUAL);
    glClearColor(0, 0, 1, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    Picture<Rgba> picture(kWidth, kHeight, kBlue);
    // More clears than a bucket has room for.
    for (int i = 0; i < 50; ++i) {
        const GlRect rect = RandomRect(kWidth / 2 + i, kHeight);
        const Rgba color = RandomColor();
        const bool draws = i % 4 == 0;
        // DrawRect() gets the rectangle itself, and the scissor of the clear before it would cut
        // it. One round in four draws, so three clears lie between two draws.
        Scissor(draws ? nullptr : &rect);
        draws ? DrawRect(rect, color) : Clear(color);
        picture.Change(rect, [&](Rgba& pixel, int, int) { pixel = color; });
    }
    EXPECT_TRUE(ReadsAs(picture));
}

TEST_P(ClearTest, EachDrawBufferGetsItsOwnColourWithinTheCommonArea) {
    const Picture<Rgba> small(kWidth, kHeight, kRed), large(kWidth + 30, kHeight + 30, kRed);
    const GLuint first = NewTexture(small.width, small.height, small.pixels.data()),
                 second = NewTexture(large.width, large.height, large.pixels.data());
    NewFramebuffer(first);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT2, GL_TEXTURE_2D, second, 0);
    // GL ES wants entry i to be attachment i or GL_NONE, hence the gap. The 2 given to
    // glClearBufferfv() below is an index into these entries, so the first attachment stays white.
    const GLenum buffers[] = {GL_COLOR_ATTACHMENT0, GL_NONE, GL_COLOR_ATTACHMENT2};
    glDrawBuffers(3, buffers);
    Clear(kWhite);
    const float green[] = {0, 1, 0, 1};
    glClearBufferfv(GL_COLOR, 2, green);
    EXPECT_TRUE(PixelsAre(small.Whole(), kWhite));
    glReadBuffer(GL_COLOR_ATTACHMENT2);
    EXPECT_TRUE(PixelsAre(small.Whole(), kGreen));
}

TEST_P(ClearTest, LayeredAttachmentsLoseAllLayersAndOthersOne) {
    constexpr int kSize = 40, kLayers = 6;
    for (GLenum target : {GL_TEXTURE_2D_ARRAY, GL_TEXTURE_3D, GL_TEXTURE_CUBE_MAP}) {
        const GLuint texture = BindNewTexture(target);
        const bool isCube = target == GL_TEXTURE_CUBE_MAP;
        // Level 1 is the one that gets attached, so level 0 has twice the size. A volume halves
        // its depth too and needs 12 slices to have 6 left, while array layers and cube faces stay
        // six on every level.
        isCube ? glTexStorage2D(target, 2, GL_RGBA8, 2 * kSize, 2 * kSize)
               : glTexStorage3D(target, 2, GL_RGBA8, 2 * kSize, 2 * kSize,
                                target == GL_TEXTURE_3D ? 2 * kLayers : kLayers);
        const auto attach = [&](int layer) {
            isCube ? glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0,
                                            GLenum(GL_TEXTURE_CUBE_MAP_POSITIVE_X + layer), texture, 1)
                   : glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 1, layer);
        };
        // The second time, layer 4 starts out blue and the others yellow, and the layered clear
        // has to turn them all white.
        for (Rgba all : {kYellow, kWhite}) {
            BindNewFramebuffer();
            glFramebufferTexture(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 1);
            Clear(all);
            attach(4);
            Clear(kBlue);
            for (int layer = 0; layer < kLayers; ++layer) {
                attach(layer);
                ASSERT_TRUE(PixelsAre({0, 0, kSize, kSize}, layer == 4 ? kBlue : all))
                    << std::hex << target << ", layer " << layer;
            }
        }
    }
}

TEST_P(ClearTest, EveryViewOfAMultiviewFramebuffer) {
    const GLuint texture = BindNewTexture(GL_TEXTURE_2D_ARRAY);
    glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_RGBA8, kWidth, kHeight, 4);
    BindNewFramebuffer();
    glFramebufferTexture(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0);
    Clear(kRed);
    // Two views from layer 1 on, so layers 1 and 2 are cleared. In the check, `layer % 3` is 0 for
    // layers 0 and 3, which must still be red.
    glFramebufferTextureMultiviewOVR(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, 1, 2);
    Picture<Rgba> picture(kWidth, kHeight);
    ClearAtRandom(&picture, 15, 4);
    // A framebuffer with several views can't be read, so the layers are attached one by one to
    // another.
    BindNewFramebuffer();
    for (int layer = 0; layer < 4; ++layer) {
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, layer);
        EXPECT_TRUE(ReadsAs(layer % 3 ? picture : Picture(kWidth, kHeight, kRed))) << layer;
    }
}

TEST_P(ClearTest, TexturesThatAreRenderedWithSeveralSamples) {
    const GLuint texture = NewTexture(kWidth, kHeight);
    BindNewFramebuffer();
    // The texture itself has one sample per pixel. The four exist while rendering and are resolved
    // into it without a blit, at the latest for the read.
    glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0, 4);
    glViewport(0, 0, kWidth, kHeight);
    Picture<Rgba> picture(kWidth, kHeight);
    for (int round = 0; round < 2; ++round) {
        const GlRect drawn = RandomRect(kWidth, kHeight), cleared = RandomRect(kWidth, kHeight);
        ClearAtRandom(&picture, 15, 3);
        DrawRect(drawn, kYellow);
        picture.Change(drawn, [](Rgba& pixel, int, int) { pixel = kYellow; });
        // Comes after the draw, so blue wins where the two overlap. The scissor stays on for the
        // read, which ignores it, and ClearAtRandom() turns it off in the next round before
        // DrawRect() runs.
        Scissor(&cleared);
        Clear(kBlue);
        picture.Change(cleared, [](Rgba& pixel, int, int) { pixel = kBlue; });
        EXPECT_TRUE(ReadsAs(picture)) << round;
    }
}

TEST_P(ClearTest, StayWithinATiledRegion) {
    struct Case {
        GlRect tile;
        GLbitfield preserved;
    };
    constexpr GLbitfield kColor = GL_COLOR_BUFFER_BIT0_TOVN;
    for (const auto& [tile, preserved] :
         {Case{{16, 8, 64, 48}, kColor}, {{5, 7, 70, 41}, kColor}, {{5, 7, 70, 41}, 0}}) {
        Picture<Rgba> picture = RandomPicture(kWidth, kHeight);
        NewFramebufferOf(picture);
        glStartTilingTOVN(GLuint(tile.x), GLuint(tile.y), GLuint(tile.width), GLuint(tile.height), preserved);
        Clear(kYellow);
        const GlRect corner = {0, 0, 30, 20};
        Scissor(&corner);
        Clear(kBlue);
        Scissor(nullptr);
        glEndTilingTOVN(GL_COLOR_BUFFER_BIT0_TOVN);
        // Scissors count from the corner of the framebuffer, not of the tile: with the tile at (5,
        // 7), blue covers x from 5 to 29 and y from 7 to 19. The yellow clear fills the tile, so
        // the result is the same whether its old content was preserved or not. Outside it the
        // random picture must remain.
        picture.Change(tile,
                       [&](Rgba& pixel, int x, int y) { pixel = corner.Contains(x, y) ? kBlue : kYellow; });
        EXPECT_TRUE(ReadsAs(picture)) << tile.x << " " << preserved;
    }
}

TEST_P(ClearTest, StateThatForbidsWritesIsHonoured) {
    glClearColor(1, 0, 0, 1);
    glClearDepthf(0.5f);
    glClearStencil(2);
    constexpr GLbitfield kAll = GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT;
    glClear(kAll);
    // From here on the clear values differ from what the buffers hold, so a clear that gets
    // through leaves a trace.
    glClearColor(0, 1, 0, 1);
    glClearDepthf(1);
    glClearStencil(1);

    glEnable(GL_RASTERIZER_DISCARD);
    glClear(kAll);
    glDisable(GL_RASTERIZER_DISCARD);
    // Begins just right of a surface that is 64 pixels wide, so no pixel passes.
    const GlRect outside = {64, 0, 10, 10};
    Scissor(&outside);
    glClear(kAll);
    Scissor(nullptr);
    glDepthMask(GL_FALSE);
    glStencilMask(0);
    // Colour is left out, as nothing forbids its writes by now.
    glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
    EXPECT_TRUE(DepthAndStencilAre({64, 64, {2, 2}}, true, true));
}

TEST_P(ClearTest, QueriesDoNotCountThem) {
    Picture<Rgba> picture(64, 64);
    // Clears don't count as samples that pass, even where a way carries them out by drawing. The
    // read afterwards shows that they did take place.
    EXPECT_EQ(QueryAround(GL_ANY_SAMPLES_PASSED, [&] { ClearAtRandom(&picture, 15, 6); }), 0u);
    EXPECT_TRUE(ReadsAs(picture));
}

// Each bin is cleared and stored, or the store clears for the next one.
TEST_F(GlTest, StoresTakeOverTheClearOfTheNextBin) {
    const auto resolves = [&](bool clearOnStore) {
        Restart({.width = 256,
                 .settings = {{"forcedRenderMode", 2}, {"binMaxWidth", 64}, {"clearOnStore", clearOnStore}}});
        pvntest::StartLog();
        Clear(kYellow);
        DrawRect({8, 8, 100, 16}, kBlue);
        glFinish();
        // Taken before PixelsAre(), so that its read can't add to the count.
        const size_t count = pvntest::TakeLog().Count(Pm4Event::Resolve);
        EXPECT_TRUE(PixelsAre({8, 8, 100, 16}, kBlue, kYellow));
        return count;
    };
    // A width of 256 makes four bins of 64. Cleared and stored apart, they take eight resolves.
    // With the setting, the first bin still needs its own clear, but the other three are cleared
    // by the store before them, which leaves five.
    EXPECT_EQ(resolves(false) - resolves(true), 3u);
}

// The clears that stores take over have a scissor of their own in a bin that is cut off, and leave the bin's.
TEST_F(GlTest, TheClearOfACutOffBinKeepsToItsTile) {
    Restart({.width = 256, .settings = {{"forcedRenderMode", 2}, {"binMaxWidth", 64}}});
    Clear(kRed);
    glFinish();
    constexpr GlRect kTile = {16, 8, 192, 48};
    pvntest::StartLog();
    glStartTilingTOVN(kTile.x, kTile.y, kTile.width, kTile.height, 0);
    Clear(kYellow);
    DrawRect({0, 0, 256, 24}, kBlue);
    glEndTilingTOVN(GL_COLOR_BUFFER_BIT0_TOVN);
    glFinish();
    const pvntest::Log log = pvntest::TakeLog();
    const pvntest::Packet* block = log.Find(Pm4Op::CondExec);
    ASSERT_TRUE(block);
    constexpr uint32_t kFlagWords = 6, kScissorWords = 12, kChainWords = 4;
    // The last word of the packet is the length of the commands that depend on it, here 6 + 12 + 4
    // = 22. Without the words for the scissors it would be 10.
    EXPECT_EQ(block->payload.back(), kFlagWords + kScissorWords + kChainWords);

    Picture<Rgba> picture(256, 64, kRed);
    picture.Change(kTile, [](Rgba& pixel, int, int y) { pixel = y < 24 ? kBlue : kYellow; });
    EXPECT_TRUE(ReadPixels(Whole()) == picture.pixels);
}

TEST_F(GlTest, TheSettingsCanPaintFreshBackBuffers) {
    Restart({.window = true, .settings = {{"debugClearOnAcquire", 1}}});
    DrawRect({8, 8, 16, 16}, kGreen);
    EXPECT_TRUE(PixelsAre({8, 8, 16, 16}, kGreen, {255, 0, 255, 255}));
}

// When the clear comes, no draw has used the vertex buffer since the flush that the read makes.
TEST_F(GlTest, StateSurvivesTheStaticSetupOfAClear) {
    Restart({.settings = {{"bltStaticSetupFor3dOnly", 0}}});
    // One triangle that reaches to 3, beyond the edge at 1, and so covers the whole viewport.
    NewBuffer(GL_ARRAY_BUFFER, std::vector<GLfloat>{-1, -1, 3, -1, -1, 3});
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
    NewFramebuffer(NewTexture(64, 64, nullptr, GL_RGBA8UI));
    UseFragmentShader("out uvec4 o; void main() { o = uvec4(1); }");
    glDrawArrays(GL_TRIANGLES, 0, 3);
    std::vector<GLuint> pixels(64 * 64 * 4);
    // The values aren't looked at. The read is there for its flush, which puts the first draw
    // behind the clear that follows.
    glReadPixels(0, 0, 64, 64, GL_RGBA_INTEGER, GL_UNSIGNED_INT, pixels.data());

    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    Clear(kGreen);
    UseFragmentShader("out vec4 o; void main() { o = vec4(1, 0, 0, 1); }");
    // The vertex buffer and its attribute weren't set again, so this draw needs them to have
    // outlasted the clear. If they hadn't, the green could still be seen.
    glDrawArrays(GL_TRIANGLES, 0, 3);
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
}

}  // namespace
