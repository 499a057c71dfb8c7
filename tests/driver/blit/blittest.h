#pragma once

#include <algorithm>
#include <bit>
#include <random>

#include "tests/harness/randomseed.h"
#include "tests/harness/renderways.h"

// What a framebuffer should hold, the bottom row first.
template <class Pixel>
struct Picture {
    Picture(int width, int height, Pixel pixel = {})
        : width(width), height(height), pixels(size_t(width * height), pixel) {}

    Pixel& At(int x, int y) { return pixels[size_t(y * width + x)]; }
    const Pixel& At(int x, int y) const { return pixels[size_t(y * width + x)]; }
    GlRect Whole() const { return {0, 0, width, height}; }

    // Calls function(pixel, x, y) for those of the rectangle that there are.
    template <class Function>
    void Change(GlRect rect, const Function& function) {
        for (int y = std::max(rect.y, 0); y < std::min(rect.y + rect.height, height); ++y) {
            for (int x = std::max(rect.x, 0); x < std::min(rect.x + rect.width, width); ++x)
                function(At(x, y), x, y);
        }
    }

    int width, height;
    std::vector<Pixel> pixels;
};

// Settings that send clears and copies along other ways.
extern const std::vector<RenderWay> kWays;

// A test that runs on each of them, and expects the same of all.
class BlitTest : public GlTest, public testing::WithParamInterface<RenderWay> {
protected:
    BlitTest();
    void SetUp() override;
    void TearDown() override;
    // The same way on another surface.
    void RestartOn(GlSetup surface);

    int Random(int least, int most) { return std::uniform_int_distribution(least, most)(random); }
    // Somewhere in an area of that size. Every other one lies on the grid of the resolve engine.
    GlRect RandomRect(int width, int height);
    Picture<Rgba> RandomPicture(int width, int height);
    // A bound framebuffer that holds the picture.
    static GLuint NewFramebufferOf(const Picture<Rgba>& picture, GLenum format = GL_RGBA8);
    // Null turns the scissor test off.
    static void Scissor(const GlRect* rect);

    static testing::AssertionResult Shows(const std::vector<Rgba>& pixels, const Picture<Rgba>& expected,
                                          int tolerance = 0);
    static testing::AssertionResult ReadsAs(const Picture<Rgba>& expected, int tolerance = 0) {
        return Shows(ReadPixels(expected.Whole()), expected, tolerance);
    }

    // Depth in quarters, and stencil from 0 to 3.
    struct DepthStencil {
        int depth, stencil;
    };
    // Finds them out by drawing into the colour buffer. A part that the format lacks isn't looked at.
    testing::AssertionResult DepthAndStencilAre(const Picture<DepthStencil>& expected, bool hasDepth,
                                                bool hasStencil);

    std::minstd_rand random{RandomSeed()};

private:
    void ChooseContext();
};
