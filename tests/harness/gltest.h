#pragma once

#include <gtest/gtest.h>

#include <array>
#include <initializer_list>
#include <map>
#include <string>
#include <vector>

#include "include/egltovn.h"
#include "include/eglulxif.h"
#include "include/gles.h"
#include "pvntest.h"
#include "tests/harness/globjects.h"
#include "windowtest.h"

// A pixel as glReadPixels returns it.
struct Rgba {
    uint8_t r, g, b, a;
    bool operator==(const Rgba&) const = default;
};
std::ostream& operator<<(std::ostream& out, Rgba color);
// Whether each component is off by `tolerance` at most.
bool IsNear(Rgba a, Rgba b, int tolerance);

constexpr Rgba kRed = {255, 0, 0, 255}, kGreen = {0, 255, 0, 255}, kBlue = {0, 0, 255, 255};
constexpr Rgba kYellow = {255, 255, 0, 255}, kWhite = {255, 255, 255, 255}, kBlack = {0, 0, 0, 255};
constexpr Rgba kTransparent = {0, 0, 0, 0};

// In window coordinates: y counts from the bottom.
struct GlRect {
    int x, y, width, height;
    bool Contains(int px, int py) const { return px >= x && px < x + width && py >= y && py < y + height; }
};

// What a test runs on.
struct GlSetup {
    int width = 64;
    int height = 64;
    bool window = false;  // else a pbuffer
    windowtest::Transform transform = windowtest::Transform::None;
    int samples = 0;    // of an RGBA8 surface with 24 bits of depth and 8 of stencil
    int configId = 0;   // another config instead
    uint32_t chip = 0;  // an id of kestrixchips.h; 0: the usual one
    bool noError = false;
    bool preempted = false;  // pvntest::SetPreemption
    // The GPU begins only when somebody waits for it. By the time of a ReadPixels the driver has freed or
    // reused whatever no submission holds.
    bool late = false;
    // By the names of ulxsettings.def: {{"renderMode", 2}, {"lrzMode", 0}}. For texts see SetSetting.
    std::map<std::string, int64_t> settings = {};
};

// What a rectangle goes through behind the vertex shader. Its pixels are the same.
enum class Stages { None, Geometry, Tessellation, Both };

// The GL call raises the error and, if a text is given, sends a debug message that contains it.
#define EXPECT_GL_ERROR(call, ...) EXPECT_TRUE(RaisesGlError([&] { call; }, __VA_ARGS__)) << #call
// The EGL call fails with the error.
#define EXPECT_EGL_ERROR(call, error)               \
    do {                                            \
        EXPECT_FALSE(call);                         \
        EXPECT_EQ(eglGetError(), (error)) << #call; \
    } while (false)

// An application of the driver: a display and an OpenGL ES 3.2 context that is current on a 64 x 64 pbuffer.
//
//     TEST_F(GlTest, AQuadCoversItsRectangle) {
//         Clear(kBlue);
//         DrawRect({8, 8, 16, 16}, kRed);
//         EXPECT_TRUE(PixelsAre({8, 8, 16, 16}, kRed, kBlue));
//         EXPECT_GL_ERROR(glLineWidth(0), GL_INVALID_VALUE, "not positive");
//     }
//
// For another surface, chip or settings, change `setup` in the constructor of a derived fixture, or call
// Restart, as often as needed. The test fails when it leaves a GL error behind, and when the driver misuses
// the GPU or keeps GPU memory after eglTerminate.
class GlTest : public testing::Test {
protected:
    static inline const EGLNativeWindowType kWindow = EGLNativeWindowType(1);

    void SetUp() override { Start(); }
    void TearDown() override { Stop(); }

    // Terminates the display, with the checks of the test's end, and begins again. All objects are gone.
    void Restart(const GlSetup& next);
    void Restart() { Restart(setup); }
    // For all later starts. `value` as in the settings file.
    void SetSetting(const std::string& name, const std::string& value) { textSettings[name] = value; }
    void Start();
    void Stop();

    // The version comes first in the attributes; eglTerminate destroys what these create. Null on failure.
    EGLContext NewContext(EGLContext share = EGL_NO_CONTEXT, std::vector<EGLint> attributes = {});
    EGLSurface NewPbuffer(int width, int height, std::vector<EGLint> attributes = {});
    // Without a surface the context is surfaceless; without a context the thread is released.
    void MakeCurrent(EGLContext next, EGLSurface on = EGL_NO_SURFACE);
    void Swap();

    // A linked program; the test fails with the info log otherwise. A source without a #version line gets
    // "#version 320 es" and high precision for floats and integers. The attribute `position` is at location
    // 0.
    struct Source {
        GLenum stage;
        std::string text;
    };
    static GLuint CompileShader(GLenum stage, const std::string& text);
    static GLuint BuildProgram(std::initializer_list<Source> sources);
    static GLuint BuildProgram(const std::string& vertex, const std::string& fragment);
    // With kQuadVertexShader; the program is in use afterwards.
    static GLuint UseFragmentShader(const std::string& fragment);
    // Passes `position` on, and gives `uv` from 0 to 1 across the viewport.
    static const char kQuadVertexShader[];

    // Two triangles over the viewport, or a part of it in clip coordinates, through attribute 0 of the bound
    // vertex array, with the program in use.
    static void DrawQuad(float z = 0) { DrawQuad(-1, -1, 1, 1, z); }
    static void DrawQuad(float left, float bottom, float right, float top, float z = 0,
                         GLenum mode = GL_TRIANGLE_STRIP);
    // Pixels of the viewport in one colour, with a program that stays in use.
    void DrawRect(GlRect rect, Rgba color, float z = 0, Stages stages = Stages::None);
    // DrawRect with a program that the caller keeps.
    static GLuint BuildColorProgram(Stages stages);
    static void DrawRect(GLuint program, GlRect rect, Rgba color, float z = 0, Stages stages = Stages::None);
    static void Clear(Rgba color);

    // A 2D texture of one level with nearest filters, which stays bound. `pixels` are RGBA bytes.
    static GLuint NewTexture(int width, int height, const Rgba* pixels = nullptr, GLenum format = GL_RGBA8);
    // A framebuffer with that texture as its colour buffer, which stays bound.
    static GLuint NewFramebuffer(GLuint texture);

    // From the read framebuffer, the bottom row first.
    static std::vector<Rgba> ReadPixels(GlRect rect);
    static Rgba ReadPixel(int x, int y) { return ReadPixels({x, y, 1, 1})[0]; }
    GlRect Whole() const { return {0, 0, setup.width, setup.height}; }
    // Each component may be off by `tolerance`. A failure tells the first wrong pixel and how many there are.
    static testing::AssertionResult PixelsAre(GlRect rect, Rgba color, int tolerance = 0);
    // Whether the rectangle has the first colour, and the rest of Whole() the other one.
    testing::AssertionResult PixelsAre(GlRect rect, Rgba inside, Rgba outside, int tolerance = 0) const;
    // What the window shows after the last swap, as ReadPixels(Whole()) would give it.
    static std::vector<Rgba> PresentedPixels(EGLNativeWindowType window = kWindow);
    testing::AssertionResult PresentedPixelsAre(GlRect rect, Rgba inside, Rgba outside) const;

    // See EXPECT_GL_ERROR. With GL_NO_ERROR the call has to pass.
    template <class Call>
    testing::AssertionResult RaisesGlError(const Call& call, GLenum error, const std::string& message = "") {
        const GLenum earlier = ListenForMessages();
        call();
        return CheckGlError(earlier, error, message);
    }
    // The debug messages of the current context go to `messages` from now on. Returns the pending GL error.
    GLenum ListenForMessages();
    std::vector<std::string> messages;

    GlSetup setup;
    EGLDisplay display = EGL_NO_DISPLAY;
    EGLConfig config = nullptr;
    EGLContext context = EGL_NO_CONTEXT;
    EGLSurface surface = EGL_NO_SURFACE;

private:
    void WriteSettingsFile() const;
    void ChooseConfig();
    testing::AssertionResult CheckGlError(GLenum earlier, GLenum error, const std::string& message) const;

    static inline bool isLate = false;

    std::map<std::string, std::string> textSettings;
    std::map<std::pair<EGLContext, Stages>, GLuint> colorPrograms;
};
