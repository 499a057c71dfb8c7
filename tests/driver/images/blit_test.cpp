// glBlitFramebuffer, by its pixels.

#include <climits>
#include <cmath>

#include "tests/driver/images/imagetest.h"

namespace {

// Each test follows the same path: it builds framebuffers, binds the read and draw sides
// separately, blits, then binds the destination as the read framebuffer, since pixel reads come
// from that side. Framebuffer 0 stands for the window.
class Blits : public RenderedImageTest {
protected:
    // The filter stays GL_NEAREST because a mask with depth or stencil bits is refused with any
    // other filter.
    static void BlitAll(GLbitfield mask = GL_COLOR_BUFFER_BIT) {
        glBlitFramebuffer(0, 0, 64, 64, 0, 0, 64, 64, mask, GL_NEAREST);
    }
    static void Bind(GLuint read, GLuint draw) {
        glBindFramebuffer(GL_READ_FRAMEBUFFER, read);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, draw);
    }
};

// Each destination pixel in the rectangle and the scissor box takes the source pixel under its centre, if
// there is one.
TEST_P(Blits, RectanglesAreMirroredScaledAndClipped) {
    struct Case {
        std::array<int, 4> src, dst;
        // The default box covers the whole 64 by 64 destination, so a case without its own scissor
        // is clipped by the rectangles alone.
        GlRect scissor = {0, 0, 64, 64};
    };
    // The source is smaller than the destination, so rectangles that reach past column or row 32
    // have pixels with no source.
    const GLuint source = NewFramebuffer(NewTexture(32, 32, Pattern(32, 32).data()));
    const GLuint texture = NewFramebuffer(NewTexture(64, 64));
    for (const GLuint destination : {texture, 0u}) {
        for (const Case& c : std::initializer_list<Case>{
                 {{3, 5, 20, 30}, {10, 1, 27, 26}},
                 {{20, 5, 3, 30}, {10, 1, 27, 26}},
                 {{3, 5, 20, 30}, {27, 26, 10, 1}},
                 {{0, 0, 32, 32}, {0, 0, 64, 64}, {5, 7, 30, 11}},
                 {{0, 0, 30, 30}, {1, 1, 11, 11}},
                 {{-4, 20, 12, 40}, {0, 0, 32, 40}},
                 {{40, 0, 24, 16}, {50, -6, 82, 26}},
                 {{0, 0, 1100, 32}, {-16, 0, 35184, 64}},
                 {{40, 40, 50, 50}, {0, 0, 64, 64}},
                 {{5, 5, 5, 9}, {0, 0, 64, 64}},
                 {{0, 0, 32, 32}, {0, 0, 32, 32}, {40, 40, 8, 8}},
                 {{INT_MIN, 0, INT_MAX, 8}, {INT_MIN, 0, INT_MAX, 8}},
             }) {
            Bind(source, destination);
            // A clear obeys the scissor box too. With the box of the previous case still active,
            // old pixels outside it would survive and be compared.
            glDisable(GL_SCISSOR_TEST);
            Clear(kBlue);
            glEnable(GL_SCISSOR_TEST);
            glScissor(c.scissor.x, c.scissor.y, c.scissor.width, c.scissor.height);
            glBlitFramebuffer(c.src[0], c.src[1], c.src[2], c.src[3], c.dst[0], c.dst[1], c.dst[2], c.dst[3],
                              GL_COLOR_BUFFER_BIT, GL_NEAREST);
            // Maps the centre of a destination pixel back to a source column or row. For source x
            // 20 to 3 and destination x 10 to 27, pixel 10 lies 0.5 / 17 along, which gives 20 -
            // 0.5 = 19.5 and so column 19. Reversed rectangles need no special branch, as both
            // differences keep their sign.
            const auto sourceOf = [&](int pixel, int axis) {
                // The conversion to double comes before the subtraction, because INT_MAX - INT_MIN
                // would overflow an int.
                const double along = (pixel + 0.5 - c.dst[axis]) / (double(c.dst[axis + 2]) - c.dst[axis]);
                const double size = double(c.src[axis + 2]) - c.src[axis];
                // Flooring matters left of zero. With source x -4 to 12 and destination x 0 to 32,
                // pixel 7 lands on -0.25, which must become -1 and count as outside; truncation
                // would make it column 0. An empty source also yields -1, so its destination stays
                // blue.
                return along < 0 || along > 1 || size == 0 ? -1 : int(std::floor(c.src[axis] + along * size));
            };
            Bind(destination, destination);
            EXPECT_TRUE(PixelsMatch(64, 64,
                                    [&](int x, int y) {
                                        const int sx = sourceOf(x, 0), sy = sourceOf(y, 1);
                                        return c.scissor.Contains(x, y) &&
                                                       GlRect{0, 0, 32, 32}.Contains(sx, sy)
                                                   ? PatternAt(sx, sy)
                                                   : kBlue;
                                    }))
                << "from x " << c.src[0] << " to x " << c.dst[0] << " of framebuffer " << destination;
        }
    }
}

TEST_P(Blits, EveryDrawBufferGetsTheReadBufferInItsOwnLayerAndFormat) {
    const GLuint source = NewFramebuffer(NewTexture(64, 64));
    // The pattern is on the second attachment while the first gets no data, so a blit that ignored
    // the read buffer would not show the pattern.
    AttachTexture(GL_COLOR_ATTACHMENT1, NewTexture(64, 64, Pattern(64, 64).data()));
    glReadBuffer(GL_COLOR_ATTACHMENT1);
    const GLuint destination = NewFramebuffer(NewTexture(64, 64, nullptr, GL_RGB565));
    // This attachment is left out of the draw buffers below and must keep its red.
    AttachTexture(GL_COLOR_ATTACHMENT1, NewTexture(64, 64, std::vector(64 * 64, kRed).data()));
    glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT2, NewLayers(GL_TEXTURE_2D_ARRAY, 64, 3), 0,
                              2);
    // On an application's framebuffer, entry i may name only attachment i or GL_NONE, hence the
    // gap in the middle.
    const GLenum buffers[] = {GL_COLOR_ATTACHMENT0, GL_NONE, GL_COLOR_ATTACHMENT2};
    glDrawBuffers(3, buffers);
    Bind(source, destination);
    BlitAll();

    Bind(destination, destination);
    // Five bits per channel give steps of about 8 (255 / 31), so the pattern can't come back
    // exactly from GL_RGB565.
    EXPECT_TRUE(PixelsMatch(64, 64, [](int x, int y) { return PatternAt(x, y); }, 8));
    glReadBuffer(GL_COLOR_ATTACHMENT1);
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
    glReadBuffer(GL_COLOR_ATTACHMENT2);
    EXPECT_TRUE(ShowsPattern(64, 64));
}

TEST_P(Blits, ComeBetweenTheDrawsAroundThem) {
    const GLuint source = NewFramebuffer(NewTexture(64, 64));
    Clear(kRed);
    const GLuint destination = NewFramebuffer(NewTexture(64, 64));
    // The blit has to land after this draw, or blue would remain in the result.
    DrawRect(Whole(), kBlue);
    Bind(source, destination);
    BlitAll();
    DrawRect({8, 8, 8, 8}, kGreen);
    Bind(destination, source);
    // Clears the source after the blit. A blit carried out too late would copy white instead of
    // red.
    Clear(kWhite);
    EXPECT_TRUE(PixelsAre({8, 8, 8, 8}, kGreen, kRed));
}

TEST_P(Blits, DepthAndStencilAreCopiedAsTheMaskSays) {
    for (const GLenum format : {GL_DEPTH24_STENCIL8, GL_DEPTH32F_STENCIL8}) {
        for (const GLbitfield mask :
             {GL_DEPTH_BUFFER_BIT, GL_STENCIL_BUFFER_BIT, GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT}) {
            GLuint framebuffers[2];
            for (int i = 0; i < 2; ++i) {
                framebuffers[i] = NewFramebuffer(NewTexture(64, 64));
                AttachRenderbuffer(GL_DEPTH_STENCIL_ATTACHMENT, NewRenderbuffer(format, 64, 64));
                Clear(kBlack);
                // The source holds depth 0.75 and stencil 7, the destination depth 0.25 and
                // stencil 1, so the draws below can tell which values are there.
                glClearBufferfi(GL_DEPTH_STENCIL, 0, i ? 0.25f : 0.75f, i ? 1 : 7);
            }
            Bind(framebuffers[0], framebuffers[1]);
            // Without a read buffer the colour bit in the mask copies nothing, while the depth and
            // stencil bits still apply.
            glReadBuffer(GL_NONE);
            BlitAll(mask | GL_COLOR_BUFFER_BIT);

            Bind(framebuffers[1], framebuffers[1]);
            glEnable(GL_DEPTH_TEST);
            // Red passes the depth test against a copied 0.75 and fails against the destination's
            // own 0.25.
            DrawRect({0, 0, 8, 8}, kRed);
            glDisable(GL_DEPTH_TEST);
            glEnable(GL_STENCIL_TEST);
            // Passes where the source's 7 has arrived; the destination's own 1 fails. The depth
            // test is off by now, so the stencil decides alone.
            glStencilFunc(GL_EQUAL, 7, 0xFF);
            DrawRect({8, 0, 8, 8}, kGreen);
            glDisable(GL_STENCIL_TEST);
            EXPECT_EQ(ReadPixel(4, 4), mask & GL_DEPTH_BUFFER_BIT ? kRed : kBlack) << format << " " << mask;
            EXPECT_EQ(ReadPixel(12, 4), mask & GL_STENCIL_BUFFER_BIT ? kGreen : kBlack)
                << format << " " << mask;
        }
    }
}

TEST_P(Blits, StencilOfASurfaceOutlastsAClearOfItsDepth) {
    const GLuint source = NewFramebuffer(NewTexture(64, 64));
    AttachRenderbuffer(GL_DEPTH_STENCIL_ATTACHMENT, NewRenderbuffer(GL_DEPTH24_STENCIL8, 64, 64));
    glClearBufferfi(GL_DEPTH_STENCIL, 0, 1, 7);
    Bind(source, 0);
    glClear(GL_COLOR_BUFFER_BIT);
    BlitAll(GL_STENCIL_BUFFER_BIT);
    // The stencil was written by the blit just before. Clearing depth alone must leave those 7s in
    // place for the stencil test that follows.
    glClear(GL_DEPTH_BUFFER_BIT);
    glEnable(GL_STENCIL_TEST);
    glStencilFunc(GL_EQUAL, 7, 0xFF);
    Bind(0, 0);
    DrawRect({8, 0, 8, 8}, kGreen);
    EXPECT_EQ(ReadPixel(12, 4), kGreen);
}

TEST_P(Blits, FiltersAndBlendsAndDecodesSrgb) {
    const Rgba pair[] = {kBlack, kWhite};
    const GLuint source = NewFramebuffer(NewTexture(2, 1, pair));
    const GLuint srgb =
        NewFramebuffer(NewTexture(2, 1, std::vector(2, Rgba{188, 188, 188, 255}).data(), GL_SRGB8_ALPHA8));
    const GLuint destination = NewFramebuffer(NewTexture(1, 1));
    // The source rectangle runs from x to 2: with 0 it covers both pixels, with 1 just the second.
    const auto blit = [&](GLuint from, int x, GLenum filter) {
        Bind(from, destination);
        glBlitFramebuffer(x, 0, 2, 1, 0, 0, 1, 1, GL_COLOR_BUFFER_BIT, filter);
        Bind(destination, destination);
    };
    constexpr Rgba kGray = {128, 128, 128, 255};
    // The single destination pixel samples x = 1, halfway between the centres of black and white,
    // which gives 127.5.
    blit(source, 0, GL_LINEAR);
    EXPECT_TRUE(PixelsAre({0, 0, 1, 1}, kGray, 1));
    Clear(kBlue);
    // The sRGB value 188 decodes to about 0.503 in linear light, or 128 in the linear destination.
    // Without decoding it would stay 188.
    blit(srgb, 1, GL_NEAREST);
    EXPECT_TRUE(PixelsAre({0, 0, 1, 1}, kGray, 1));

    Clear(kBlue);
    glEnable(GL_BLIT_BLEND_TOVN);
    // The constant has to be limited to 0 to 1: red becomes 1 and green 0. Blue ends at 255
    // whatever NAN turns into within that range, because the destination's full blue is added.
    // Alpha comes from the white source.
    glBlitBlendColor(2, -1, NAN, 0);
    glBlitBlendFuncSeparate(GL_CONSTANT_COLOR, GL_ONE, GL_ONE, GL_ZERO);
    blit(source, 1, GL_NEAREST);
    EXPECT_EQ(ReadPixel(0, 0), (Rgba{255, 0, 255, 255}));
}

TEST_P(Blits, RotationsTurnTheSource) {
    const GLuint source = NewFramebuffer(NewTexture(64, 64, Pattern(64, 64).data()));
    const GLuint once = NewFramebuffer(NewTexture(64, 64)), twice = NewFramebuffer(NewTexture(64, 64));
    // The rotation is state that holds for later blits until it is set again, so both blits below
    // turn by 90 degrees.
    glBlitRotation(GL_BLIT_ROTATION_90_TOVN);
    Bind(source, once);
    BlitAll();
    Bind(once, twice);
    BlitAll();
    // Serves the check, which reads the half-turned picture, and the next blit, which turns it by
    // another 180 degrees back to the original.
    Bind(twice, once);
    EXPECT_TRUE(PixelsMatch(64, 64, [](int x, int y) { return PatternAt(63 - x, 63 - y); }));
    glBlitRotation(GL_BLIT_ROTATION_180_TOVN);
    BlitAll();
    Bind(once, once);
    EXPECT_TRUE(ShowsPattern(64, 64));

    // Half of this one lies beyond its framebuffer.
    glBlitRotation(GL_BLIT_ROTATION_90_TOVN);
    for (const bool mirrored : {false, true}) {
        Bind(source, once);
        Clear(kBlue);
        glBlitFramebuffer(mirrored ? 96 : 32, 0, mirrored ? 32 : 96, 64, 0, 0, 64, 64, GL_COLOR_BUFFER_BIT,
                          GL_NEAREST);
        Bind(once, once);
        // Destination rows run along source columns: row 0 shows column 32 and row 31 column 63,
        // while rows from 32 up would need columns the source lacks and stay blue. Pixel (0, 0)
        // comes from source (32, 63), or from (32, 0) when mirrored.
        EXPECT_TRUE(PixelsMatch(64, 64, [=](int x, int y) {
            return y < 32 ? PatternAt(32 + y, mirrored ? x : 63 - x) : kBlue;
        })) << mirrored;
    }
}

// The application never sees how the window's buffer is turned for the display.
TEST_P(Blits, APreRotatedWindowIsUprightForBlitsCopiesAndReads) {
    using enum windowtest::Transform;
    for (const auto transform : {QuarterTurn, HalfTurn, ThreeQuarterTurn}) {
        Restart(
            {.width = 48, .height = 32, .window = true, .transform = transform, .settings = setup.settings});
        Clear(kBlue);
        const GLuint texture = NewFramebuffer(NewTexture(64, 64, Pattern(64, 64).data()));
        Bind(texture, 0);
        glBlitFramebuffer(0, 0, 64, 20, 5, 3, 69, 23, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        // What the window should show in the application's coordinates. The blit is 64 wide from x
        // 5, but the window ends at 48, so 43 columns remain.
        const auto window = [](int x, int y) {
            return GlRect{5, 3, 43, 20}.Contains(x, y) ? PatternAt(x - 5, y - 3) : kBlue;
        };
        Bind(0, texture);
        EXPECT_TRUE(PixelsMatch(48, 32, window)) << int(transform);
        // Fills rows 0 to 9 of the texture from window rows 2 to 11, and the blit below fills rows
        // 10 to 29 from window rows 12 to 31. Both shift by (1, 2), so one formula checks them
        // together. Window columns 1 to 47 give the 47 columns compared.
        glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 1, 2, 64, 10);
        glBlitFramebuffer(1, 12, 48, 32, 0, 10, 47, 30, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        Bind(texture, texture);
        EXPECT_TRUE(PixelsMatch(47, 30, [&](int x, int y) { return window(x + 1, y + 2); }))
            << int(transform);
    }
}

INSTANTIATE_FOR_WAYS(Blits, RenderModes());

// The depth buffer of a new window has no memory yet while its first clear is only recorded.
TEST_P(Blits, DepthCopiesComeAfterTheFirstClearOfAWindow) {
    for (const bool fromWindow : {true, false}) {
        setup.window = true;
        Restart();
        const GLuint offscreen = NewFramebuffer(NewTexture(64, 64));
        AttachRenderbuffer(GL_DEPTH_STENCIL_ATTACHMENT, NewRenderbuffer(GL_DEPTH24_STENCIL8, 64, 64));
        const GLuint source = fromWindow ? 0 : offscreen, destination = fromWindow ? offscreen : 0;
        for (const GLuint framebuffer : {offscreen, 0u}) {
            Bind(framebuffer, framebuffer);
            glClearDepthf(framebuffer == source ? 0.25f : 1);
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            // Just the offscreen clear is finished. The window comes second and its clear is still
            // pending when the blit is issued.
            if (framebuffer) glFinish();
        }
        Bind(source, destination);
        BlitAll(GL_DEPTH_BUFFER_BIT);

        Bind(destination, destination);
        glEnable(GL_DEPTH_TEST);
        // With the default depth range, z -0.4 becomes depth 0.3 and fails against the copied
        // 0.25, while -0.6 becomes 0.2 and passes. Had the destination kept its cleared 1, red
        // would show outside the green square.
        DrawRect(Whole(), kRed, -0.4f);
        DrawRect({0, 0, 8, 8}, kGreen, -0.6f);
        EXPECT_TRUE(PixelsAre({0, 0, 8, 8}, kGreen, kTransparent)) << fromWindow;
    }
}

}  // namespace
