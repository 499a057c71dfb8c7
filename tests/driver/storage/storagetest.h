#pragma once

#include <algorithm>
#include <cstring>
#include <functional>
#include <random>

#include "platform/egl/driverlibrary.h"
#include "tests/harness/gltest.h"

using Bytes = std::vector<uint8_t>;

// The OpenCL driver finds its functions by their names in the loaded library.
#define DRIVER(function) reinterpret_cast<decltype(&function)>(DriverFunction(#function))

// Looks at buffers and textures from outside: by mapping, by reading pixels, and by sampling.
class StorageTest : public GlTest {
protected:
    Bytes RandomBytes(size_t size) {
        Bytes bytes(size);
        for (uint8_t& byte : bytes) byte = uint8_t(random());
        return bytes;
    }
    std::vector<Rgba> RandomPixels(size_t count) {
        std::vector<Rgba> pixels(count);
        std::memcpy(pixels.data(), RandomBytes(count * sizeof(Rgba)).data(), count * sizeof(Rgba));
        return pixels;
    }
    // Both ends included.
    int Between(int least, int most) { return least + int(random() % unsigned(most - least + 1)); }

    static GLuint NewBuffer(GLenum target, const Bytes& contents) {
        return ::NewBuffer(target, contents, GL_DYNAMIC_DRAW);
    }
    static GLint BufferParameter(GLenum target, GLenum name) {
        GLint value = -1;
        glGetBufferParameteriv(target, name, &value);
        return value;
    }
    static Bytes Contents(GLenum target) {
        const GLint size = BufferParameter(target, GL_BUFFER_SIZE);
        const auto* bytes = static_cast<const uint8_t*>(glMapBufferRange(target, 0, size, GL_MAP_READ_BIT));
        if (!bytes) return {};
        const Bytes copy(bytes, bytes + size);
        glUnmapBuffer(target);
        return copy;
    }

    // Draws `expression` into the lower left corner of the framebuffer. It has a `source` of the given type
    // on unit 0, the pixel's place `p`, and the integers `level` and `layer`.
    void DrawTexels(const std::string& samplerType, const std::string& expression, int width, int height,
                    int level = 0, int layer = 0) {
        const std::string shader =
            "uniform highp " + samplerType + " source; uniform int level, layer; in vec2 uv;" +
            "out vec4 color; void main() { ivec2 p = ivec2(gl_FragCoord.xy); color = " + expression + "; }";
        GLuint& program = programs[shader];
        if (!program) program = UseFragmentShader(shader);
        glUseProgram(program);
        glUniform1i(glGetUniformLocation(program, "level"), level);
        glUniform1i(glGetUniformLocation(program, "layer"), layer);
        glViewport(0, 0, width, height);
        DrawQuad();
    }
    // A level of the bound 2D texture as shaders see it; the level counts from the base level.
    std::vector<Rgba> Sampled(int width, int height, int level = 0) {
        DrawTexels("sampler2D", "texelFetch(source, p, level)", width, height, level);
        return ReadPixels({0, 0, width, height});
    }

    void RestartWith(const std::map<std::string, int64_t>& settings) {
        programs.clear();
        setup.settings = settings;
        Restart();
    }

    std::minstd_rand random;

private:
    std::map<std::string, GLuint> programs;
};

// Tells where two arrays differ first, and not all that they hold.
template <class Element>
testing::AssertionResult Same(const std::vector<Element>& found, const std::vector<Element>& expected) {
    if (found.size() != expected.size()) return testing::AssertionFailure() << found.size() << " elements";
    const auto [is, ought] = std::ranges::mismatch(found, expected);
    if (is == found.end()) return testing::AssertionSuccess();
    return testing::AssertionFailure()
           << "element " << is - found.begin() << " is " << testing::PrintToString(*is) << ", not "
           << testing::PrintToString(*ought);
}

inline const std::map<std::string, int64_t> kWithoutRenames = {
    {"renameableBuffers", 0}, {"renameableTextures", 0}, {"renameableImmutableTextures", 0}};
inline const std::map<std::string, int64_t> kWithoutCompression = {{"colorFenkMode", 1},
                                                                   {"depthFenkMode", 1}};
