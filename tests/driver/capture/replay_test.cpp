/*
 * Captures four frames of random GL work, plays the file back and leaves the comparing to Replay,
 * which checks the recorded answers. RandomApplication draws its choices from one generator, so a
 * seed fixes the whole run. Its steps change a few objects under reused names, and its maps
 * remember which textures, programs and vertex arrays exist, so that the random choices stay valid
 * GL. Show ends a frame with glReadPixels, which puts the look of these objects into the file. The
 * test does this for several seeds, each with two capture windows.
 */
#include <random>

#include "tests/driver/capture/capturetest.h"
#include "tests/driver/capture/guardedbytes.h"
#include "tests/driver/capture/replay.h"
#include "tests/harness/randomseed.h"

// A replay shows what the application showed, whatever that has done to its objects: rendered into any image
// of a texture, deleted what others still use, given names to new objects, linked programs from one shader.

namespace {

constexpr int kTile = 8, kTilesPerRow = 6;
constexpr size_t kGap = 1 << 20;  // behind each copy of client memory

// Frames of random steps on a few textures, buffers, vertex arrays, framebuffers and programs, which have
// names from a small pool. At its end a frame draws a tile from each of them. The same seed gives the same
// frames.
class RandomApplication {
public:
    using Work = std::function<void()>;
    // `inOtherContext` runs some work in a context that shares objects with the current one.
    RandomApplication(uint32_t seed, const std::function<void(const Work&)>& inOtherContext)
        : random(seed), inOtherContext(inOtherContext) {}

    // Makes one program for each kind of texture, in the order of kTargets, as showTexture is
    // indexed by kind. Each samples one place in depth: face +Z of a cube, layer 1 of an array,
    // and for a 3D texture 0.6 * 4 = 2.4, which is slice 2 of level 0.
    void Start() {
        const char* const kinds[][2] = {{"sampler2D", "uv"},
                                        {"samplerCube", "vec3(1, uv * 2.0 - 1.0).yzx"},
                                        {"sampler2DArray", "vec3(uv, 1)"},
                                        {"sampler3D", "vec3(uv, 0.6)"}};
        vertexShader =
            Compile(glCreateShader(GL_VERTEX_SHADER),
                    "layout(location = 0) in vec2 position; out vec2 uv;"
                    "void main() { uv = position * 0.5 + 0.5; gl_Position = vec4(position, 0, 1); }");
        fragmentShader = glCreateShader(GL_FRAGMENT_SHADER);
        for (const auto& [sampler, coordinates] : kinds) {
            // The one fragment shader gets a new source for each program. A linked program keeps
            // its executable, so the earlier ones are not changed.
            Compile(fragmentShader,
                    std::string("in vec2 uv; out vec4 color; uniform float level; uniform highp ") + sampler +
                        " picture; void main() { color = textureLod(picture, " + coordinates + ", level); }");
            const GLuint program = glCreateProgram();
            for (GLuint shader : {vertexShader, fragmentShader}) glAttachShader(program, shader);
            glLinkProgram(program);
            showTexture.push_back(program);
        }
    }

    void Frame() {
        for (int step = 0; step < 12; ++step) {
            switch (Below(8)) {
                case 0:
                case 1:
                    DefineTexture();
                    break;
                case 2:
                case 3:
                    RenderToTexture();
                    break;
                case 4:
                    DefineVertices();
                    break;
                case 5:
                    LinkProgram();
                    break;
                case 6:
                    if (Chance(50)) {
                        DeleteSomething();
                    } else {
                        // Deleting in another context leaves the bindings of this one alone, so a
                        // deleted texture can stay bound here and go on being drawn.
                        inOtherContext([&] { DeleteSomething(); });
                    }
                    break;
                case 7:
                    UpdateTexture();
            }
            ASSERT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        }
        Show();
        ASSERT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    }

private:
    static constexpr GLenum kTargets[] = {GL_TEXTURE_2D, GL_TEXTURE_CUBE_MAP, GL_TEXTURE_2D_ARRAY,
                                          GL_TEXTURE_3D};
    static constexpr int kSize = 8, kLayers = 4, kLevels = 4;

    struct Texture {
        int kind = -1;  // of kTargets; -1: there is none
        bool hasMipmaps = false;
    };

    // `end` must be above 0. A plain remainder gives the same numbers with every standard library,
    // which the standard distributions do not promise.
    int Below(int end) { return int(random() % uint32_t(end)); }
    bool Chance(int percent) { return Below(100) < percent; }
    std::vector<uint8_t> Noise(size_t size) {
        std::vector<uint8_t> bytes(size);
        for (uint8_t& byte : bytes) byte = uint8_t(random());
        return bytes;
    }
    // Picks by position in key order. The map must not be empty, or Below would divide by 0.
    template <class Map>
    typename Map::key_type AnyKeyOf(const Map& map) {
        return std::next(map.begin(), Below(int(map.size())))->first;
    }

    // Pixels for an upload, as a part of a larger image that ends where memory ends.
    const void* ClientPixels(int width, int height, int depth) {
        const bool skips = Chance(60);
        const int left = skips ? Below(3) : 0, below = skips ? Below(3) : 0, front = skips ? Below(2) : 0;
        const int rowLength = width + left + Below(3), imageHeight = height + below + Below(2);
        glPixelStorei(GL_UNPACK_ROW_LENGTH, rowLength);
        glPixelStorei(GL_UNPACK_IMAGE_HEIGHT, imageHeight);
        glPixelStorei(GL_UNPACK_SKIP_PIXELS, left);
        glPixelStorei(GL_UNPACK_SKIP_ROWS, below);
        glPixelStorei(GL_UNPACK_SKIP_IMAGES, front);
        // A 2D upload ignores what concerns images.
        const int images = depth ? front + depth - 1 : 0;
        // Ends with the last pixel that is used, not with the last full row. For 8 x 8 pixels with
        // left 2, below 1 and a row length of 11 that is (1 + 7) * 11 + 2 + 8 = 98 pixels, one
        // short of nine rows.
        const size_t pixels = ((images * imageHeight + below + height - 1) * rowLength) + left + width;
        return AtEndOfMemory(Noise(4 * pixels), kGap);
    }

    void DefineTexture() {
        const GLuint name = 1 + Below(6);
        // Deleting first gives a fresh object: a name once bound to a target cannot be bound to
        // another kind, and immutable storage cannot be defined again. GL ignores the deletion of
        // a name that is not in use.
        glDeleteTextures(1, &name);
        Texture& texture = textures[name] = {Below(4), Chance(60)};
        const GLenum target = kTargets[texture.kind];
        glBindTexture(target, name);
        glTexParameteri(target, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
        glTexParameteri(target, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
        // The minifying filter wants a full set of levels. With the maximum level at 0 the single
        // one is complete.
        if (!texture.hasMipmaps) glTexParameteri(target, GL_TEXTURE_MAX_LEVEL, 0);
        const int levels = texture.hasMipmaps ? kLevels : 1;
        const bool immutable = Chance(40), hasDepth = texture.kind > 1;
        // Immutable textures get their storage for all levels and faces here, so the loop fills
        // them with sub-image calls only.
        if (immutable && hasDepth) glTexStorage3D(target, levels, GL_RGBA8, kSize, kSize, kLayers);
        if (immutable && !hasDepth) glTexStorage2D(target, levels, GL_RGBA8, kSize, kSize);
        for (int face = 0; face < (texture.kind == 1 ? 6 : 1); ++face) {
            const GLenum image = texture.kind == 1 ? GL_TEXTURE_CUBE_MAP_POSITIVE_X + face : target;
            const void* pixels = ClientPixels(kSize, kSize, hasDepth ? kLayers : 0);
            if (immutable && hasDepth) {
                glTexSubImage3D(image, 0, 0, 0, 0, kSize, kSize, kLayers, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
            } else if (immutable) {
                glTexSubImage2D(image, 0, 0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
            } else if (hasDepth) {
                glTexImage3D(image, 0, GL_RGBA8, kSize, kSize, kLayers, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
            } else {
                glTexImage2D(image, 0, GL_RGBA, kSize, kSize, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
            }
        }
        if (texture.hasMipmaps) glGenerateMipmap(target);
    }

    void UpdateTexture() {
        if (textures.empty()) return;
        const GLuint name = AnyKeyOf(textures);
        const Texture& texture = textures[name];
        glBindTexture(kTargets[texture.kind], name);
        // Only levels 0 to 2: the update covers column 1 and rows 0 and 1, which just fits the 2 x
        // 2 texels of level 2 but not the single one of level 3.
        const int level = texture.hasMipmaps ? Below(3) : 0;
        if (texture.kind > 1) {
            glTexSubImage3D(kTargets[texture.kind], level, 1, 0, 0, 1, 2, 1, GL_RGBA, GL_UNSIGNED_BYTE,
                            ClientPixels(1, 2, 1));
        } else {
            const GLenum image =
                texture.kind == 1 ? GL_TEXTURE_CUBE_MAP_POSITIVE_X + Below(6) : GL_TEXTURE_2D;
            glTexSubImage2D(image, level, 1, 0, 1, 2, GL_RGBA, GL_UNSIGNED_BYTE, ClientPixels(1, 2, 0));
        }
    }

    void RenderToTexture() {
        if (textures.empty()) return;
        const GLuint name = AnyKeyOf(textures), framebuffer = 1 + Below(4);
        const Texture& texture = textures[name];
        const int level = texture.hasMipmaps ? Below(kLevels) : 0;
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        if (texture.kind > 1) {
            // A 3D texture halves its depth with each level, 4, 2, 1, 1, while an array keeps its
            // 4 layers. The layer has to exist for the framebuffer to be complete.
            const int layers = texture.kind == 3 ? std::max(kLayers >> level, 1) : kLayers;
            glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, name, level, Below(layers));
        } else {
            glFramebufferTexture2D(
                GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0,
                texture.kind == 1 ? GL_TEXTURE_CUBE_MAP_POSITIVE_X + Below(6) : GL_TEXTURE_2D, name, level);
        }
        framebuffers[framebuffer] = true;
        ClearInRandomColor();
        // With 0 bound again, a later glDeleteTextures does not detach the texture, since GL
        // detaches it only from the bound framebuffer. The attachment keeps it alive, and Show
        // still clears and reads it.
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
    }

    void ClearInRandomColor() {
        glEnable(GL_SCISSOR_TEST);
        // At least 1 x 1, so that the pixel at 0, 0 that Show reads back is always cleared.
        glScissor(0, 0, 1 + Below(kSize), 1 + Below(kSize));
        glClearColor(Below(6) / 5.0f, Below(6) / 5.0f, Below(6) / 5.0f, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        glDisable(GL_SCISSOR_TEST);
    }

    void DefineVertices() {
        // Vertex buffers have names 1 to 4 and index buffers 5 to 8. Vertex arrays share them, so
        // new data here can change what an older array draws.
        const GLuint vertices = 1 + Below(4), indices = 5 + Below(4);
        std::vector<float> corners;
        // Four corners of two floats, from -1 to 1 in quarters: 32 bytes. The six indices of 0 to
        // 3 stay within them.
        for (int i = 0; i < 8; ++i) corners.push_back(float(Below(9) - 4) / 4);
        std::vector<uint16_t> order;
        for (int i = 0; i < 6; ++i) order.push_back(uint16_t(Below(4)));
        const GLuint vertexArray = vertexArrays.size() < 4 ? Gen(glGenVertexArrays) : AnyKeyOf(vertexArrays);
        glBindVertexArray(vertexArray);
        vertexArrays[vertexArray] = true;
        glBindBuffer(GL_ARRAY_BUFFER, vertices);
        glBufferData(GL_ARRAY_BUFFER, 32, corners.data(), GL_STATIC_DRAW);
        glEnableVertexAttribArray(0);
        glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indices);
        glBufferData(GL_ELEMENT_ARRAY_BUFFER, 12, order.data(), GL_STATIC_DRAW);
        // The index buffer is part of the vertex array's state and stays with it. Show draws from
        // client memory with array 0, which needs no index buffer there and no array buffer bound.
        glBindVertexArray(0);
        glBindBuffer(GL_ARRAY_BUFFER, 0);
    }

    static GLuint Compile(GLuint shader, const std::string& text) {
        // GLSL wants #version before all else, so it forms a string of its own ahead of the text.
        const char* const sources[] = {"#version 320 es\nprecision highp float;", text.c_str()};
        glShaderSource(shader, 2, sources, nullptr);
        glCompileShader(shader);
        return shader;
    }

    // All have the same two shaders, whose source may change before the next link, or without one.
    void LinkProgram() {
        const auto color = [&] { return std::to_string(Below(6) / 5.0f); };
        Compile(fragmentShader, "out vec4 color; uniform float blue; void main() { color = vec4(" + color() +
                                    ", " + color() + ", blue, 1); }");
        if (Chance(30)) return;
        const GLuint program = programs.size() < 5 ? glCreateProgram() : AnyKeyOf(programs);
        GLint attached = 0;
        // Attaching a shader twice is an error, so this is asked first. Both are detached together
        // below, so the count is 0 or 2.
        glGetProgramiv(program, GL_ATTACHED_SHADERS, &attached);
        for (GLuint shader : {vertexShader, fragmentShader}) {
            if (attached == 0) glAttachShader(program, shader);
        }
        glLinkProgram(program);
        glUseProgram(program);
        // Linking sets uniforms back to 0, so the value is set after each link.
        glUniform1f(glGetUniformLocation(program, "blue"), Below(6) / 5.0f);
        glUseProgram(0);
        programs[program] = true;
        if (Chance(40)) {
            glDetachShader(program, vertexShader);
            glDetachShader(program, fragmentShader);
        }
    }

    // What is in use elsewhere lives on there.
    void DeleteSomething() {
        // Textures leave the map, so later steps do not pick them. Buffers are not tracked: names
        // 1 to 8 cover both ranges of DefineVertices.
        if (Chance(50) && !textures.empty()) {
            const GLuint name = AnyKeyOf(textures);
            glDeleteTextures(1, &name);
            textures.erase(name);
        } else {
            const GLuint name = 1 + Below(8);
            glDeleteBuffers(1, &name);
        }
    }

    void Show() {
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glClearColor(0, 0, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        // At most 4 + 6 * 2 + 4 = 20 of the 36 tiles are used.
        int tile = 0;
        const auto nextTile = [&] {
            glViewport(tile % kTilesPerRow * kTile, tile / kTilesPerRow * kTile, kTile, kTile);
            ++tile;
        };
        const std::vector<float> corners = {-1, -1, 1, -1, -1, 1, 1, 1};
        const auto showBoundTexture = [&](int kind, int level) {
            nextTile();
            glUseProgram(showTexture[kind]);
            glUniform1f(glGetUniformLocation(showTexture[kind], "level"), float(level));
            glEnableVertexAttribArray(0);
            glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, AtEndOfMemory(corners, kGap));
            const uint8_t order[] = {0, 1, 2, 3};
            // The range up to ~0u says nothing of the real one. Only the indices tell that four
            // vertices are read, and the copy of the corners ends right after them.
            glDrawRangeElements(GL_TRIANGLE_STRIP, 0, ~0u, 4, GL_UNSIGNED_BYTE, order);
        };
        // The other context may have deleted those that are still bound.
        for (int kind = 0; kind < 4; ++kind) showBoundTexture(kind, 0);
        for (const auto& [name, texture] : textures) {
            glBindTexture(kTargets[texture.kind], name);
            showBoundTexture(texture.kind, 0);
            if (texture.hasMipmaps) showBoundTexture(texture.kind, 1);
        }
        for (const auto& [name, exists] : vertexArrays) {
            if (programs.empty()) break;
            nextTile();
            glUseProgram(AnyKeyOf(programs));
            glBindVertexArray(name);
            if (exists) glDrawElements(GL_TRIANGLES, 6, GL_UNSIGNED_SHORT, nullptr);
            glBindVertexArray(0);
        }
        std::vector<uint8_t> pixels(4 * kTile * kTile * kTilesPerRow * kTilesPerRow);
        glReadPixels(0, 0, kTile * kTilesPerRow, kTile * kTilesPerRow, GL_RGBA, GL_UNSIGNED_BYTE,
                     pixels.data());
        for (const auto& [name, exists] : framebuffers) {
            glBindFramebuffer(GL_FRAMEBUFFER, name);
            if (glCheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE) continue;
            ClearInRandomColor();
            // Nothing looks at the pixels here: the capture holds them, and Replay compares them.
            glReadPixels(0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        }
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
    }

    std::mt19937 random;
    const std::function<void(const Work&)> inOtherContext;
    std::map<GLuint, Texture> textures;
    std::map<GLuint, bool> vertexArrays, framebuffers, programs;
    std::vector<GLuint> showTexture;  // by kind
    GLuint vertexShader = 0, fragmentShader = 0;
};

class ReplayTest : public CaptureTest {
protected:
    // The window holds exactly the 6 x 6 tiles of 8 pixels that Show reads: 48 x 48.
    ReplayTest() { setup.width = setup.height = kTile * kTilesPerRow; }
};

TEST_F(ReplayTest, RandomFramesLookTheSameFromTheirStartAndFromMidRun) {
    for (uint32_t seed : {RandomSeed(), RandomSeed() + 1, RandomSeed() + 7}) {
        for (const char* window : {"", "3-4"}) {
            SCOPED_TRACE(testing::Message() << "seed " << seed << ", window \"" << window << "\"");
            setup.settings["captureEnabled"] = 1;
            SetSetting("captureWindow", window);
            const CaptureFile file = Capture([&] {
                const EGLContext other = NewContext(context);
                RandomApplication application(seed, [&](const RandomApplication::Work& work) {
                    MakeCurrent(other);
                    work();
                    MakeCurrent(context, surface);
                });
                application.Start();
                for (int frame = 0; frame < 4 && !HasFatalFailure(); ++frame) {
                    application.Frame();
                    Swap();
                }
            });
            // Off again before the replay, which runs as an application of its own.
            setup.settings["captureEnabled"] = 0;
            RunApplication([&] { Replay::Play(file); });
            if (HasFailure()) return;
        }
    }
}

}  // namespace
