/*
 * Gives tests on images a pattern computed from the position, shortcuts that create and attach
 * images, and a comparison of what was rendered. One formula serves for both the upload and the
 * check, so a test keeps no copy of the pixels it expects. The attaching and querying helpers act
 * on whatever is bound to GL_FRAMEBUFFER, while the comparisons read from the read framebuffer, so
 * a test has to bind the right one first.
 */
#pragma once

#include <algorithm>

#include "tests/harness/renderways.h"

// Pixels that all differ from their neighbours, so that one in a wrong place shows.
inline Rgba PatternAt(int x, int y, int seed = 0) {
    // Red follows x and green follows y, each modulo 256. (1, 2) with seed 0 gives {4, 8, 3, 255}.
    // A seed adds 20 to blue, more than the 0 to 15 that the position adds, so neighbouring seeds
    // differ everywhere.
    return {uint8_t(x * 3 + 1), uint8_t(y * 3 + 2), uint8_t(seed * 20 + (x ^ y) % 16), 255};
}

// Row after row without padding, the layout in which GL takes four-byte pixels.
inline std::vector<Rgba> Pattern(int width, int height, int seed = 0) {
    std::vector<Rgba> pixels;
    for (int i = 0; i < width * height; ++i) pixels.push_back(PatternAt(i % width, i / width, seed));
    return pixels;
}

class ImageTest : public GlTest {
protected:
    static GLuint BindNewBuffer(GLenum target, GLsizeiptr size, const void* data = nullptr) {
        return NewBuffer(target, size, data, GL_STREAM_COPY);
    }
    // With one level of RGBA8.
    static GLuint NewLayers(GLenum target, int size, int layers) {
        const GLuint texture = BindNewTexture(target);
        // A cube map has its six faces by definition and takes two-dimensional storage, so layers
        // is ignored for it.
        if (target == GL_TEXTURE_CUBE_MAP) {
            glTexStorage2D(target, 1, GL_RGBA8, size, size);
        } else {
            glTexStorage3D(target, 1, GL_RGBA8, size, size, layers);
        }
        return texture;
    }

    static void AttachRenderbuffer(GLenum point, GLuint renderbuffer) {
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, point, GL_RENDERBUFFER, renderbuffer);
    }
    static void AttachTexture(GLenum point, GLuint texture, int level = 0) {
        glFramebufferTexture2D(GL_FRAMEBUFFER, point, GL_TEXTURE_2D, texture, level);
    }
    static GLint AttachmentParameter(GLenum point, GLenum pname) {
        // GL leaves the value alone when the query is an error, so -1 shows that there was no
        // answer.
        GLint value = -1;
        glGetFramebufferAttachmentParameteriv(GL_FRAMEBUFFER, point, pname, &value);
        return value;
    }

    // Whether the pixel at (x, y) of the read framebuffer is expected(x, y).
    template <class Expected>
    static testing::AssertionResult PixelsMatch(int width, int height, const Expected& expected,
                                                int tolerance = 0) {
        const std::vector<Rgba> pixels = ReadPixels({0, 0, width, height});
        for (int i = 0; i < width * height; ++i) {
            const Rgba is = pixels[i], want = expected(i % width, i / width);
            // The channel that is furthest off decides, so with a tolerance of 1 both 127 and 129
            // pass for 128.
            if (std::max({abs(is.r - want.r), abs(is.g - want.g), abs(is.b - want.b), abs(is.a - want.a)}) >
                tolerance) {
                return testing::AssertionFailure()
                       << "(" << i % width << ", " << i / width << ") is " << is << ", not " << want;
            }
        }
        return testing::AssertionSuccess();
    }
    static testing::AssertionResult ShowsPattern(int width, int height, int seed = 0) {
        return PixelsMatch(width, height, [=](int x, int y) { return PatternAt(x, y, seed); });
    }
};

// For what has to give the same pixels in every render mode.
class RenderedImageTest : public ImageTest, public testing::WithParamInterface<RenderWay> {
protected:
    // The constructor runs before SetUp of the test, so setup is filled in by then.
    RenderedImageTest() { setup = SetupFor(GetParam()); }
};
