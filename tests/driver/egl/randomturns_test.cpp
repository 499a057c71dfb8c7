// Contexts that take turns on windows and pbuffers at random, against the pictures that the test paints
// itself. Now and then a sync holds back what a context submits, or a window's buffer is late.

#include <algorithm>
#include <cstring>
#include <random>
#include <sstream>
#include <thread>

#include "tests/harness/gates.h"
#include "tests/harness/gltest.h"
#include "tests/harness/randomseed.h"

namespace {

struct Screen {
    EGLSurface surface = EGL_NO_SURFACE;
    EGLNativeWindowType window = 0;  // 0: a pbuffer
    int width = 64, height = 48;
    bool preserved = true;
    bool isDefined = false;  // else the next step has to clear it
    std::vector<Rgba> pixels = std::vector<Rgba>(width * height);

    GlRect Whole() const { return {0, 0, width, height}; }
};

class RandomTurnsThreadTest : public GlTest, public testing::WithParamInterface<int> {
protected:
    RandomTurnsThreadTest() {
        constexpr int kModes[] = {0, 1, 2};
        setup.samples = GetParam() % 2 ? 4 : 0;
        if (GetParam() < 6) setup.settings["forcedRenderMode"] = kModes[GetParam() / 2];
        if (GetParam() == 9) setup.settings["msaaBackBufferResolve"] = 0;
    }

    int Below(int limit) { return int(random() % limit); }
    bool OneIn(int n) { return Below(n) == 0; }
    Rgba AnyColor() { return {uint8_t(random()), uint8_t(random()), uint8_t(random()), 255}; }
    GlRect AnyRect() {
        const int w = 1 + Below(screen->width), h = 1 + Below(screen->height);
        return {Below(screen->width - w + 1), Below(screen->height - h + 1), w, h};
    }

    void Create() {
        contexts = {context, NewContext(context), NewContext()};
        for (int i = 0; i < 3; ++i) {
            Screen& next = screens.emplace_back();
            if (i == 2) {
                next.surface =
                    NewPbuffer(next.width, next.height,
                               {EGL_TEXTURE_FORMAT, EGL_TEXTURE_RGBA, EGL_TEXTURE_TARGET, EGL_TEXTURE_2D});
                continue;
            }
            next.window = EGLNativeWindowType(10 + i);
            next.preserved = i == 1;
            windowtest::DescribeWindow(next.window, next.width, next.height);
            next.surface = eglCreateWindowSurface(display, config, next.window, nullptr);
            eglSurfaceAttrib(display, next.surface, EGL_SWAP_BEHAVIOR,
                             next.preserved ? EGL_BUFFER_PRESERVED : EGL_BUFFER_DESTROYED);
        }
    }

    void TakeTurn() {
        const int turn = Below(3), on = Below(3);
        story << "context " << turn << " on " << on << "; ";
        screen = &screens[on];
        MakeCurrent(contexts[turn], screen->surface);
        glViewport(0, 0, screen->width, screen->height);
    }

    void Paint(GlRect rect, bool byClear) {
        const Rgba color = AnyColor();
        story << (byClear ? "clear; " : "draw; ");
        if (byClear) {
            glEnable(GL_SCISSOR_TEST);
            glScissor(rect.x, rect.y, rect.width, rect.height);
            Clear(color);
            glDisable(GL_SCISSOR_TEST);
        } else {
            DrawRect(rect, color);
        }
        for (int y = rect.y; y < rect.y + rect.height; ++y)
            std::fill_n(&screen->pixels[y * screen->width + rect.x], rect.width, color);
    }

    void Present() {
        story << "swap; ";
        Swap();
        if (!screen->window) return;
        screen->isDefined = screen->preserved;
        if (OneIn(2)) Compare("presented", PresentedPixels(screen->window));
    }

    void Compare(const char* what, const std::vector<Rgba>& pixels) { Compare(what, pixels, *screen); }
    void Compare(const char* what, const std::vector<Rgba>& pixels, const Screen& with) {
        const auto [got, wanted] = std::ranges::mismatch(pixels, with.pixels);
        ASSERT_TRUE(got == pixels.end() && wanted == with.pixels.end())
            << what << " " << *got << " for " << *wanted << " at " << got - pixels.begin() << " after "
            << story.str();
    }

    std::vector<Rgba> CopiedPixels() {
        EXPECT_TRUE(eglCopyBuffers(display, screen->surface, 5));
        const windowtest::Picture picture = windowtest::PixmapContents(5);
        std::vector<Rgba> pixels(screen->pixels.size());
        for (int y = 0; y < screen->height; ++y) {
            std::memcpy(&pixels[y * screen->width], picture.Pixel(0, screen->height - 1 - y),
                        screen->width * sizeof(Rgba));
        }
        return pixels;
    }

    void ShowPbuffer() {
        const Screen& pbuffer = screens.back();
        if (screen == &pbuffer || !pbuffer.isDefined) return;
        story << "show the pbuffer; ";
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
        EXPECT_TRUE(eglBindTexImage(display, pbuffer.surface, EGL_BACK_BUFFER));
        const GLuint framebuffer = NewFramebuffer(texture);
        Compare("shown", ReadPixels({0, 0, pbuffer.width, pbuffer.height}), pbuffer);
        glDeleteFramebuffers(1, &framebuffer);
        EXPECT_TRUE(eglReleaseTexImage(display, pbuffer.surface, EGL_BACK_BUFFER));
        glDeleteTextures(1, &texture);
    }

    void Resize() {
        if (!screen->window) return;
        story << "resize; ";
        Present();
        screen->width = 40 + Below(30);
        screen->pixels.resize(screen->width * screen->height);
        screen->isDefined = false;
        windowtest::DescribeWindow(screen->window, screen->width, screen->height);
        glViewport(0, 0, screen->width, screen->height);
    }

    void AnyStep() {
        if (!std::exchange(screen->isDefined, true)) return Paint(screen->Whole(), true);
        switch (Below(16)) {
            case 0:
                story << "flush; ";
                return glFlush();
            case 1:
                story << "clear depth; ";
                return glClear(GL_DEPTH_BUFFER_BIT);
            case 2:
                story << "read; ";
                return Compare("read", ReadPixels(screen->Whole()));
            case 3:
                story << "copy; ";
                return Compare("copied", CopiedPixels());
            case 4:
                return OneIn(3) ? Resize() : Present();
            case 5:
            case 6:
                return Present();
            case 7:
                story << "pace; ";
                return pvntest::SetPace(OneIn(2) ? pvntest::Pace::AtOnce : pvntest::Pace::WhenWaitedFor);
            case 8:
                story << "hold back; ";
                return gates.AddSync();
            case 9:
                if (!screen->window) return;
                story << "late buffer; ";
                return gates.AddWindowBuffer(screen->window);
            case 10:
                return ShowPbuffer();
            default:
                return Paint(AnyRect(), OneIn(3));
        }
    }

    Gates gates;
    std::mt19937 random;
    std::vector<EGLContext> contexts;
    std::vector<Screen> screens;
    Screen* screen = nullptr;
    std::ostringstream story;
};

TEST_P(RandomTurnsThreadTest, EachContextGoesOnFromThePictureOfTheLast) {
    random.seed(RandomSeed() * 100 + unsigned(GetParam()));
    Create();
    const GateKeeper keeper(gates);
    MakeCurrent(EGL_NO_CONTEXT);
    for (int turn = 0; turn < 50 && !HasFatalFailure(); ++turn) {
        const auto play = [&] {
            TakeTurn();
            for (int steps = 1 + Below(5); steps != 0 && !HasFatalFailure(); --steps) AnyStep();
        };
        if (OneIn(2)) {
            play();
            if (OneIn(2)) continue;
            MakeCurrent(EGL_NO_CONTEXT);
        } else {
            MakeCurrent(EGL_NO_CONTEXT);
            std::thread([&] {
                play();
                eglReleaseThread();
            }).join();
        }
    }
}

INSTANTIATE_TEST_SUITE_P(, RandomTurnsThreadTest, testing::Range(0, 10));

}  // namespace
