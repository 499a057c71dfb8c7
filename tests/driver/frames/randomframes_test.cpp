// Random work on several framebuffers, against a picture that the test paints itself.

#include <algorithm>
#include <random>
#include <span>
#include <sstream>

#include "tests/harness/randomseed.h"
#include "tests/harness/renderways.h"

namespace {

// A framebuffer, and what GL's rules say that it holds.
struct Target {
    int width, height;  // of the framebuffer
    // In each direction one of its images may be larger. What lies beyond the framebuffer has one value.
    struct Margin {
        int right = 0, top = 0;
        bool IsEmpty() const { return right == 0 && top == 0; }
    };
    // At most one of the two is nonzero in each direction, see AnyMargin. Otherwise the
    // framebuffer would be larger than width and height say.
    Margin colorMargin, depthMargin;
    Rgba colorBeyond = {};
    int depthBeyond = 0, stencilBeyond = 0;
    // Zero for the first target, which is the surface. Several steps use this to tell it from the
    // others.
    GLuint framebuffer = 0;
    GLuint texture = 0;  // null: a surface, or a renderbuffer
    GLuint renderbuffer = 0;
    GLuint depthStencil = 0;  // a renderbuffer
    GLuint depthTexture = 0;  // in its place
    int face = -1;            // of a cube map; -1: the texture is a 2D texture
    int samples = 0;
    // The samples of a texture only exist while it is rendered. Whole pixels are drawn, so that they all
    // agree.
    int keptSamples = 1;
    // The samples of a pixel lie together: sample s of pixel (x, y) is at (y * width + x) *
    // keptSamples + s.
    std::vector<Rgba> color;  // of each sample, as all that follow
    // Clears use even values from 0 to 8 and draws odd ones from 1 to 7. So a draw's depth never
    // equals a cleared one, and rounding can't decide a comparison between them.
    std::vector<int> depth;   // eighths
    std::vector<int> stencil;
    bool isWritten = false;  // since LoseSubmission began

    // Resets the expected contents to zeros, which says nothing of the real images. Whoever calls
    // this for a target of GL has to clear that target as well.
    void SetKeptSamples(int count) {
        keptSamples = count;
        color.assign(width * height * count, {});
        depth.assign(color.size(), 0);
        stencil.assign(color.size(), 0);
    }

    GlRect Whole() const { return {0, 0, width, height}; }
    // The right strip includes the corner, so the two don't overlap. For 40 by 20 with a margin of
    // 5 and 3 they are {40, 0, 5, 23} and {0, 20, 40, 3}. A strip can be empty when only one
    // direction has a margin.
    std::array<GlRect, 2> Beyond(Margin margin) const {
        return {GlRect{width, 0, margin.right, height + margin.top}, {0, height, width, margin.top}};
    }
    GLenum TextureTarget() const { return face < 0 ? GL_TEXTURE_2D : GL_TEXTURE_CUBE_MAP; }
    GLenum ImageTarget() const { return face < 0 ? GL_TEXTURE_2D : GL_TEXTURE_CUBE_MAP_POSITIVE_X + face; }
    // Calls the function with the index of a sample and the position of its pixel, for those
    // samples whose bit is set in the mask. The rectangle must lie within the framebuffer, as the
    // index isn't checked. The steps change the expected picture through this, and so
    // LoseSubmission learns which targets were touched.
    template <class Function>
    void ForEachSample(GlRect rect, int mask, const Function& function) {
        isWritten = true;
        for (int y = rect.y; y < rect.y + rect.height; ++y) {
            for (int x = rect.x; x < rect.x + rect.width; ++x) {
                for (int sample = 0; sample < keptSamples; ++sample) {
                    if (mask >> sample & 1) function((y * width + x) * keptSamples + sample, x, y);
                }
            }
        }
    }
    template <class Function>
    void ForEachSample(GlRect rect, const Function& function) {
        ForEachSample(rect, ~0, function);
    }

    // What the samples of a pixel resolve to.
    Rgba Pixel(int x, int y) const {
        int sum[4] = {};
        for (int sample = 0; sample < keptSamples; ++sample) {
            const Rgba from = color[(y * width + x) * keptSamples + sample];
            for (int i = 0; i < 4; ++i) sum[i] += std::array{from.r, from.g, from.b, from.a}[i];
        }
        // Adding half of the count rounds to nearest: samples of 255, 0, 0 and 0 give (255 + 2) /
        // 4 = 64.
        const auto mean = [&](int i) { return uint8_t((sum[i] + keptSamples / 2) / keptSamples); };
        return {mean(0), mean(1), mean(2), mean(3)};
    }
    // The mask of 1 visits each pixel once, with the index of its first sample, from where the
    // mean is written over all of its samples. With one sample nothing changes.
    void ResolveForGood() {
        ForEachSample(Whole(), 1,
                      [&](int i, int x, int y) { std::fill_n(color.begin() + i, keptSamples, Pixel(x, y)); });
    }
};

// Each step sends commands to GL and makes the same change to the expected contents in `targets`,
// so the two have to be kept in agreement line by line. Run chooses the steps from a fixed seed,
// and Verify compares both sides after some of them. The steps expect `bound` to be the
// framebuffer that is bound in GL, with tests, masks and blending at their defaults, and have to
// leave things that way.
class RandomFramesTest : public RenderWayTest {
protected:
    RandomFramesTest() {
        setup.width = 170;
        setup.height = 90;
    }

    // From 0 to limit - 1. The limit must be positive, for it is a divisor.
    int Below(int limit) { return int(random() % limit); }
    bool OneIn(int n) { return Below(n) == 0; }
    Rgba AnyColor() {
        if (OneIn(4)) return OneIn(2) ? kWhite : kTransparent;  // these can be cleared by their flags alone
        // The elements of a braced list are evaluated from left to right, so the same seed gives
        // the same colour with every compiler. Arguments of a call would have no such order.
        return {uint8_t(random()), uint8_t(random()), uint8_t(random()), uint8_t(random())};
    }
    // At least one pixel and at most 48 in each direction, within the given size. Where the
    // rectangle is as wide as the area, Below(1) leaves 0 as its only position.
    GlRect AnyRect(int width, int height) {
        const int w = 1 + Below(std::min(width, 48)), h = 1 + Below(std::min(height, 48));
        return {Below(width - w + 1), Below(height - h + 1), w, h};
    }
    Target& Any() { return targets[Below(int(targets.size()))]; }
    // One with a texture.
    Target& Other() {
        // Indices 1 to 4 are the targets with textures. The bound one is rejected, so that no step
        // reads the image that it renders to. As at most one of the four is rejected, the
        // recursion ends.
        Target& other = targets[1 + Below(kTextures)];
        return &other == bound ? Other() : other;
    }

    void CreateSurface() {
        // The number asked for only says that there should be samples. It becomes 2 or 4 here.
        if (setup.samples) setup.samples = 2 + 2 * Below(2);
        if (OneIn(3)) {
            using enum windowtest::Transform;
            setup.window = true;
            setup.transform = std::array{None, QuarterTurn, HalfTurn, ThreeQuarterTurn}[Below(4)];
            story << "window " << int(setup.transform) << "; ";
        }
        // Without a window or samples the surface of the fixture will do, and no new one is made.
        if (!setup.window && !setup.samples) return;
        Restart();
        if (!setup.window) return;
        // The expected picture goes on after a swap, so the window has to keep its colours too.
        eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED);
        if (!setup.samples || OneIn(2)) return;
        story << "of a single buffer; ";
        isSingleBuffered = true;
        const EGLint single[] = {EGL_RENDER_BUFFER, EGL_SINGLE_BUFFER, EGL_NONE};
        // A current surface would only be destroyed once it is no longer current, and until then
        // the window couldn't get another.
        MakeCurrent(EGL_NO_CONTEXT);
        eglDestroySurface(display, surface);
        surface = eglCreateWindowSurface(display, config, kWindow, single);
        MakeCurrent(context, surface);
    }

    // They come along when a window preserves its contents. Those in GMEM end with the frame.
    bool HasSamplesInMemory() const {
        const auto mode = setup.settings.find("renderMode");
        // A way that doesn't set the mode at all counts as one without samples in memory.
        return mode != setup.settings.end() && mode->second == kDirect;
    }

    // The surface has to come first, since Restart may replace the context, and the programs and
    // textures belong to that. From the insertion below on, the vector must not grow or shrink:
    // `bound` points into it, and the index of a target is had by subtracting addresses.
    void CreateTargets() {
        CreateSurface();
        // The first is the surface, and the following four have textures. The one with equal sides
        // gets a cube map, see Renew.
        targets = {{setup.width, setup.height}, {150, 100}, {40, 20}, {131, 67}, {104, 104}};
        static_assert(kTextures == 4);
        targets[0].samples = setup.samples;
        // They take the indices kTextures + 1 and kTextures + 2, and exist only if the surface has
        // samples. CopySamples relies on that.
        if (setup.samples) targets.insert(targets.end(), {{140, 80}, {90, 110}});
        computeProgram = BuildProgram({{GL_COMPUTE_SHADER, "layout(local_size_x = 1) in; void main() {}"}});
        // Fetches the texel at the position of the fragment itself, so a rectangle of the source
        // lands at the same place in the target.
        copyProgram = UseFragmentShader(R"(
            uniform sampler2D source;
            out vec4 color;
            void main() { color = texelFetch(source, ivec2(gl_FragCoord.xy), 0); })");
        // Turns the position into a direction that meets the same texel of the chosen face. For
        // +X, GL derives s from -z and t from -y, so (1, -c.y, -c.x) gives c again. Pixel 0 of 104
        // has c = 1 / 104 - 1, the centre of the first texel.
        copyFaceProgram = UseFragmentShader(R"(
            uniform samplerCube source;
            layout(location = 0) uniform int face;
            out vec4 color;
            void main() {
                vec2 c = 2.0 * gl_FragCoord.xy / vec2(textureSize(source, 0)) - 1.0;
                color = texture(source, vec3[](vec3(1, -c.y, -c.x), vec3(-1, -c.y, c.x), vec3(c.x, 1, c.y),
                                               vec3(c.x, -1, -c.y), vec3(c, 1) * vec3(1, -1, 1),
                                               -vec3(c, 1))[face]);
            })");
        fetchProgram = UseFragmentShader(R"(
            #extension GL_EXT_shader_framebuffer_fetch : require
            inout vec4 color;
            void main() { color = color.gbar; })");
        // Where the distance is negative the quad is cut, which is to the left of `edge`.
        // DrawClipped computes the edge in clip space.
        clipProgram = BuildProgram(R"(
            #extension GL_EXT_clip_cull_distance : require
            layout(location = 1) uniform float edge;
            in vec4 position;
            void main() { gl_Position = position; gl_ClipDistance[0] = position.x - edge; })",
                                   R"(
            layout(location = 0) uniform vec4 color;
            out vec4 drawn;
            void main() { drawn = color; })");
        plainProgram = UseFragmentShader("void main() {}");
        captureProgram =
            BuildProgram("flat out uint id; void main() { id = uint(gl_VertexID); gl_Position = vec4(9); }",
                         "void main() {}");
        const char* name = "id";
        glTransformFeedbackVaryings(captureProgram, 1, &name, GL_INTERLEAVED_ATTRIBS);
        // The names of the captured outputs only count from the next link on, so the program has
        // to be linked after they are set.
        glLinkProgram(captureProgram);
        for (Capture& capture : captures) {
            capture.object = Gen(glGenTransformFeedbacks);
            glBindTransformFeedback(GL_TRANSFORM_FEEDBACK, capture.object);
        }
        // Needs the transform feedback objects from the loop above, because the buffers are bound
        // to them.
        DefineCaptures();
        const std::string image =
            "layout(binding = 0, rgba8) writeonly uniform highp image2D image;"
            "layout(location = 0) uniform vec4 color;";
        // The image gets the colour with red and blue exchanged, so that a store can be told from
        // what the draw itself writes. StoreIntoOther expects the same exchange.
        storeProgram = BuildProgram(kQuadVertexShader, image + R"(
            out vec4 drawn;
            void main() { imageStore(image, ivec2(gl_FragCoord.xy), color.bgra); drawn = color; })");
        // There is one invocation for each pixel, moved by the corner of the rectangle.
        dispatchProgram = BuildProgram({{GL_COMPUTE_SHADER, image + R"(
            layout(local_size_x = 1) in;
            layout(location = 1) uniform ivec2 corner;
            void main() { imageStore(image, corner + ivec2(gl_GlobalInvocationID), color); })"}});
        blockTexture = NewEmptyTexture(GL_TEXTURE_2D);
        DefineBlocks();
        // A depth of n eighths becomes n / 15, which is exactly 17 * n in eight bits: 6 eighths
        // give 102. The rounding takes away the error of the 24-bit depth.
        depthProgram = UseFragmentShader(R"(
            uniform sampler2D source;
            out vec4 color;
            void main() { color = vec4(round(texelFetch(source, ivec2(gl_FragCoord), 0).r * 8.0) / 15.0); })");
        // The stencil value n also becomes n / 15, so SampleDepthStencil can expect 17 * n for
        // both.
        stencilProgram = UseFragmentShader(R"(
            uniform highp usampler2D source;
            out vec4 color;
            void main() { color = vec4(texelFetch(source, ivec2(gl_FragCoord), 0).r) / 15.0; })");
        // The image is repeated over the framebuffer by the remainder, as its side of 32 or less
        // is smaller than many rectangles' positions. `image` holds the level and the layer.
        mipmapProgram = UseFragmentShader(R"(
            uniform highp sampler2DArray source;
            layout(location = 0) uniform ivec2 image;
            out vec4 color;
            void main() {
                ivec2 size = textureSize(source, image.x).xy;
                color = texelFetch(source, ivec3(ivec2(gl_FragCoord) % size, image.y), image.x);
            })");
        // The array takes locations 0 and 1, so a single call can set both colours.
        pairProgram = UseFragmentShader(R"(
            layout(location = 0) uniform vec4 colors[2];
            layout(location = 0) out vec4 first;
            layout(location = 1) out vec4 second;
            void main() { first = colors[0]; second = colors[1]; })");
        // The area holds left, bottom, right and top. Bit 0 of the vertex number chooses left or
        // right, and the numbers below 2 are at the bottom, which makes a strip of two triangles.
        instancesProgram =
            BuildProgram(R"(
            layout(location = 1) in vec4 area;
            layout(location = 2) in vec4 color;
            flat out vec4 passed;
            void main() {
                gl_Position = vec4((gl_VertexID & 1) == 0 ? area.x : area.z, gl_VertexID < 2 ? area.y : area.w, 0, 1);
                passed = color;
            })",
                         "flat in vec4 passed; out vec4 color; void main() { color = passed; }");
        glGenBuffers(1, &instances);
        mipmapsAreSrgb = OneIn(3);
        mipmaps = NewEmptyTexture(GL_TEXTURE_2D_ARRAY, GL_NEAREST_MIPMAP_NEAREST);
        glTexStorage3D(GL_TEXTURE_2D_ARRAY, kMipLevels, mipmapsAreSrgb ? GL_SRGB8_ALPHA8 : GL_RGBA8, kMipSide,
                       kMipSide, kMipLayers);
        DefineMipmaps();
        // Each call binds its target, so the last one is the one that the first step finds bound.
        for (Target& target : targets) Renew(target);
    }

    // Deletes the old objects while commands may still wait that use them.
    void Renew(Target& target) {
        // The surface keeps its images and gets only new contents. For the others everything is
        // made anew, with other margins, samples and kinds of attachment.
        const auto index = &target - targets.data();
        if (index != 0) {
            // At the first call the names are still 0, which these functions ignore.
            glDeleteFramebuffers(1, &target.framebuffer);
            glDeleteTextures(1, &target.texture);
            glDeleteRenderbuffers(1, &target.renderbuffer);
            glDeleteRenderbuffers(1, &target.depthStencil);
            glDeleteTextures(1, &target.depthTexture);
            // Only one of the two is set below, and AttachDepthStencil goes by the texture if
            // there is one. An old name would lead it to a deleted object.
            target.depthStencil = target.depthTexture = 0;
            const bool hasTexture = index <= kTextures;
            target.samples = hasTexture ? OneIn(5) ? 4 : 0 : 2 + 2 * Below(2);
            story << "renew with " << target.samples << " samples";
            const bool isCube = target.width == target.height;
            // The faces of a cube map must be square, so its margin has to be the same in both
            // directions.
            target.colorMargin = AnyMargin({}, isCube);
            target.depthMargin = AnyMargin(target.colorMargin, false);
            const int width = target.width + target.colorMargin.right,
                      height = target.height + target.colorMargin.top;
            if (!hasTexture) {
                target.renderbuffer = NewRenderbuffer(GL_RGBA8, width, height, target.samples);
            } else if (isCube) {
                target.face = Below(6);
                target.texture = NewEmptyTexture(GL_TEXTURE_CUBE_MAP);
                // This gives storage to all six faces, though the target shows just one of them.
                glTexStorage2D(GL_TEXTURE_CUBE_MAP, 1, GL_RGBA8, width, height);
            } else {
                target.texture = NewTexture(width, height);
            }
            target.framebuffer = BindNewFramebuffer();
            AttachColor(target, true);
            // A depth texture is attached without multisampling, so it has to go with a colour
            // image that has none. These are the ones that SampleDepthStencil and others can read.
            if (hasTexture && target.samples == 0 && OneIn(2)) {
                target.depthTexture =
                    NewTexture(target.width + target.depthMargin.right,
                               target.height + target.depthMargin.top, nullptr, GL_DEPTH24_STENCIL8);
            } else {
                target.depthStencil = Gen(glGenRenderbuffers);
                DefineDepthStencil(target);
            }
            AttachDepthStencil(target);
        }
        // Where a texture is rendered with samples, these are resolved at the end of rendering, so
        // one value for each pixel is expected.
        target.SetKeptSamples(target.texture ? 1 : std::max(target.samples, 1));
        // This binds other framebuffers where there is a margin, so it has to come before Bind.
        // The clear then gives defined contents to new storage, and to the expected picture.
        FillBeyond(target);
        Bind(target);
        ClearParts(target.Whole(), GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    }

    // For an image beside one that has the margin `other`.
    Target::Margin AnyMargin(Target::Margin other, bool isSquare) {
        const auto length = [&] { return OneIn(3) ? 1 + Below(40) : 0; };
        Target::Margin margin = {length(), length()};
        if (isSquare) margin.top = margin.right;
        // Attachments of different size give a framebuffer of their smallest extent. If both
        // images were wider, the framebuffer would be wider too. With the other one 7 pixels
        // wider, this one must have exactly the framebuffer's width.
        if (other.right) margin.right = 0;
        if (other.top) margin.top = 0;
        story << " +" << margin.right << "," << margin.top;
        return margin;
    }

    // A sample count of 0 makes ordinary storage, so both kinds of target can go this way.
    static void DefineDepthStencil(const Target& target) {
        glBindRenderbuffer(GL_RENDERBUFFER, target.depthStencil);
        glRenderbufferStorageMultisample(GL_RENDERBUFFER, target.samples, GL_DEPTH24_STENCIL8,
                                         target.width + target.depthMargin.right,
                                         target.height + target.depthMargin.top);
    }

    // Other storage for a renderbuffer that stays attached.
    void RedefineDepthStencil() {
        // The surface and the targets with a depth texture have no such renderbuffer.
        if (!bound->depthStencil) return;
        story << "new depth storage";
        bound->depthMargin = AnyMargin(bound->colorMargin, false);
        DefineDepthStencil(*bound);
        // New storage is undefined, so the part beyond is filled and the part within is cleared,
        // after binding the framebuffer again. The expected colours beyond change too, and are
        // written anew along with them.
        FillBeyond(*bound);
        Bind(*bound);
        ClearParts(bound->Whole(), GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    }

    // Framebuffers with one of the two images reach all of it.
    GLuint BindImageAlone(const Target& target, bool isColor) {
        // The margins can only be reached this way, for together the two images limit the
        // framebuffer to what they share. The new framebuffer stays bound and is the caller's to
        // delete, and `bound` isn't touched.
        const GLuint framebuffer = BindNewFramebuffer();
        isColor ? AttachColor(target, true) : AttachDepthStencil(target);
        return framebuffer;
    }

    // Chooses new values for what lies beyond, and writes them where there is a margin. Afterwards
    // no framebuffer of a target may be bound, so each caller that goes on has to call Bind. The
    // contents within the framebuffer stay as they are.
    void FillBeyond(Target& target) {
        story << "; ";
        target.colorBeyond = AnyColor();
        target.depthBeyond = 2 * Below(5);
        target.stencilBeyond = Below(4);
        const Rgba color = target.colorBeyond;
        const float values[] = {color.r / 255.f, color.g / 255.f, color.b / 255.f, color.a / 255.f};
        glEnable(GL_SCISSOR_TEST);
        for (const bool isColor : {true, false}) {
            const Target::Margin margin = isColor ? target.colorMargin : target.depthMargin;
            if (margin.IsEmpty()) continue;
            const GLuint framebuffer = BindImageAlone(target, isColor);
            // The scissor keeps the clear within the margin. An empty strip clears nothing.
            for (const GlRect& r : target.Beyond(margin)) {
                glScissor(r.x, r.y, r.width, r.height);
                isColor
                    ? glClearBufferfv(GL_COLOR, 0, values)
                    : glClearBufferfi(GL_DEPTH_STENCIL, 0, target.depthBeyond / 8.f, target.stencilBeyond);
            }
            // Deleting a framebuffer that is bound puts the binding back to 0.
            glDeleteFramebuffers(1, &framebuffer);
        }
        glDisable(GL_SCISSOR_TEST);
    }

    // Without `attached` the name 0 detaches what is there. A texture with 0 samples is attached
    // in the ordinary way by the same call.
    static void AttachColor(const Target& target, bool attached) {
        if (target.texture) {
            glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, target.ImageTarget(),
                                                 attached ? target.texture : 0, 0, target.samples);
        } else {
            glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER,
                                      attached ? target.renderbuffer : 0);
        }
    }

    static void AttachDepthStencil(const Target& target) {
        if (target.depthTexture) {
            glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_TEXTURE_2D,
                                   target.depthTexture, 0);
        } else {
            glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER,
                                      target.depthStencil);
        }
    }

    // The target must be an element of `targets`, for its index is computed from its address.
    // Apart from the binding this also brings back the viewport, which the steps rely on for
    // rectangles that cover the whole framebuffer.
    void Bind(Target& target) {
        story << "bind " << &target - targets.data() << "; ";
        bound = &target;
        glBindFramebuffer(GL_FRAMEBUFFER, target.framebuffer);
        glViewport(0, 0, target.width, target.height);
    }

    // Clears with random values and expects the same in the samples of the rectangle. It acts on
    // the framebuffer that GL has bound but records for `bound`, so both must share the images
    // that are cleared.
    void ClearParts(GlRect rect, GLbitfield mask, bool greenOnly = false, int stencilMask = 0xFF) {
        const Rgba color = AnyColor();
        const int depth = 2 * Below(5), stencil = Below(4);
        // Comparing the sizes is enough, as a rectangle of the full size can only start at the
        // origin. Without the scissor the driver sees a clear of everything, which it may treat
        // differently.
        const bool scissored = rect.width != bound->width || rect.height != bound->height;
        story << "clear " << std::hex << mask << std::dec << (scissored ? " scissored" : "")
              << (greenOnly ? " green" : "") << (stencilMask != 0xFF ? " masked; " : "; ");
        if (scissored) glEnable(GL_SCISSOR_TEST);
        glScissor(rect.x, rect.y, rect.width, rect.height);
        glColorMask(!greenOnly, true, !greenOnly, !greenOnly);
        glStencilMask(stencilMask);
        glClearColor(color.r / 255.f, color.g / 255.f, color.b / 255.f, color.a / 255.f);
        glClearDepthf(depth / 8.f);
        glClearStencil(stencil);
        glClear(mask);
        // The next steps expect neither scissor nor masks, and a mask would also hold back their
        // clears.
        glDisable(GL_SCISSOR_TEST);
        glColorMask(true, true, true, true);
        glStencilMask(0xFF);
        bound->ForEachSample(rect, [&](int i, int, int) {
            if (mask & GL_COLOR_BUFFER_BIT) {
                bound->color[i].g = color.g;
                if (!greenOnly) bound->color[i] = color;
            }
            if (mask & GL_DEPTH_BUFFER_BIT) bound->depth[i] = depth;
            // Bits outside the mask stay. With a mask of 1, an old value of 2 and a new one of 3
            // give (2 & ~1) | (3 & 1) = 3.
            if (mask & GL_STENCIL_BUFFER_BIT)
                bound->stencil[i] = (bound->stencil[i] & ~stencilMask) | (stencil & stencilMask);
        });
    }

    void AnyClear() {
        const GLbitfield masks[] = {GL_COLOR_BUFFER_BIT, GL_DEPTH_BUFFER_BIT, GL_STENCIL_BUFFER_BIT};
        GLbitfield mask = masks[Below(3)];
        // The first choice makes sure that something is cleared, and the others join it half of
        // the time.
        for (GLbitfield bit : masks) mask |= OneIn(2) ? bit : 0;
        const GlRect rect = OneIn(2) ? bound->Whole() : AnyRect(bound->width, bound->height);
        // Chosen in its own statement, since the arguments below could be evaluated in any order,
        // and then the seed wouldn't fix the step.
        const bool greenOnly = OneIn(6);
        ClearParts(rect, mask, greenOnly, OneIn(6) ? 1 : 0xFF);
    }

    // With the current program, and the tests that are on.
    void DrawOver(GlRect r, float z) {
        glViewport(r.x, r.y, r.width, r.height);
        DrawQuad(z);
        glViewport(0, 0, bound->width, bound->height);
    }
    // Without tests.
    void DrawOver(GlRect r) {
        DrawOver(r, 0);
        // Without tests some sample passes whatever is there, as the rectangle has at least one
        // pixel. The overload with a depth can't know that and leaves it to its caller.
        hasPassed = true;
    }

    void AnyDraw() {
        const GlRect rect = AnyRect(bound->width, bound->height);
        const Rgba color = AnyColor();
        const bool depthTest = OneIn(2), stencilTest = OneIn(4), adds = OneIn(4);
        const int depth = 1 + 2 * Below(4), reference = Below(4);
        const Stages stages = OneIn(4) ? Stages(Below(4)) : Stages::None;
        // A random mask with at least one sample: for four samples a value from 1 to 15. Targets
        // that keep one value for each pixel get no mask, because their samples have to stay
        // equal.
        const int samples =
            bound->keptSamples > 1 && !OneIn(3) ? 1 + Below((1 << bound->keptSamples) - 1) : ~0;
        story << "draw " << int(stages) << (depthTest ? " depth" : "") << (stencilTest ? " stencil" : "")
              << (adds ? " blend" : "");
        if (samples != ~0) story << " samples " << samples;
        story << "; ";
        if (samples != ~0) glEnable(GL_SAMPLE_MASK);
        glSampleMaski(0, GLbitfield(samples));
        if (depthTest) glEnable(GL_DEPTH_TEST);
        if (stencilTest) glEnable(GL_STENCIL_TEST);
        if (adds) glEnable(GL_BLEND);
        glDepthFunc(GL_LEQUAL);
        // Samples whose stencil already has the reference fail. The others take the reference, but
        // only if the depth test passes too, as GL_REPLACE is just the last of the three
        // operations.
        glStencilFunc(GL_NOTEQUAL, reference, 0xFF);
        glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
        glBlendFunc(GL_ONE, GL_ONE);
        // A z of depth / 4 - 1 becomes depth / 8 in the depth buffer: 3 gives -0.25, and (-0.25 +
        // 1) / 2 is 0.375.
        DrawRect(rect, color, depth / 4.f - 1, stages);
        for (GLenum capability : {GL_DEPTH_TEST, GL_STENCIL_TEST, GL_BLEND, GL_SAMPLE_MASK})
            glDisable(capability);

        // Repeats the tests of GL for each sample in the mask. A sample that fails either test
        // changes nothing, not even its stencil, because of the operations above.
        bound->ForEachSample(rect, samples, [&](int i, int, int) {
            if ((stencilTest && bound->stencil[i] == reference) || (depthTest && depth > bound->depth[i]))
                return;
            hasPassed = true;
            if (stencilTest) bound->stencil[i] = reference;
            // Without the depth test GL doesn't write depth either.
            if (depthTest) bound->depth[i] = depth;
            const Rgba old = adds ? bound->color[i] : kTransparent;
            // Blending adds the two colours and stops at 255, so 200 and 100 give 255. Without
            // blending the old colour counts as zeros.
            auto sum = [](int a, int b) { return uint8_t(std::min(a + b, 255)); };
            bound->color[i] = {sum(old.r, color.r), sum(old.g, color.g), sum(old.b, color.b),
                               sum(old.a, color.a)};
        });
    }

    // The shader turns what is there.
    void FetchColors() {
        // Targets that keep more than one sample are left out of this step.
        if (bound->keptSamples > 1) return;
        story << "fetch; ";
        const GlRect r = AnyRect(bound->width, bound->height);
        glUseProgram(fetchProgram);
        DrawOver(r);
        bound->ForEachSample(r, [&](int i, int, int) {
            const Rgba old = bound->color[i];
            // The same turn as `color.gbar` in the shader, so every channel moves on by one.
            bound->color[i] = {old.g, old.b, old.a, old.r};
        });
    }

    // A clip distance cuts off the left part.
    void DrawClipped() {
        story << "clip; ";
        const GlRect r = AnyRect(bound->width, bound->height);
        // The cut is less than the width, so at least one column remains.
        const int cut = Below(r.width), depth = 1 + 2 * Below(4);
        const Rgba color = AnyColor();
        glUseProgram(clipProgram);
        glUniform4f(0, color.r / 255.f, color.g / 255.f, color.b / 255.f, color.a / 255.f);
        // The left side of column `cut` in clip space. With a width of 10 and a cut of 3 the edge
        // is at -0.4: the centre of pixel 2 at -0.5 is cut off, and that of pixel 3 at -0.3 stays.
        glUniform1f(1, 2.f * cut / r.width - 1);
        glEnable(GL_CLIP_DISTANCE0_EXT);
        glEnable(GL_DEPTH_TEST);
        glDepthFunc(GL_LEQUAL);
        DrawOver(r, depth / 4.f - 1);
        glDisable(GL_DEPTH_TEST);
        glDisable(GL_CLIP_DISTANCE0_EXT);
        // The expected change starts at the first column that remains. The depth test is repeated
        // there as in AnyDraw.
        bound->ForEachSample({r.x + cut, r.y, r.width - cut, r.height}, [&](int i, int, int) {
            if (depth > bound->depth[i]) return;
            hasPassed = true;
            bound->depth[i] = depth;
            bound->color[i] = color;
        });
    }

    void CopyFromOther(bool byBlit) { CopyFrom(Other(), byBlit); }
    // The source must have a texture and must not be the bound target. A blit is only allowed if
    // the bound framebuffer has no samples, which the callers look after.
    void CopyFrom(Target& source, bool byBlit) {
        // A blit that resolves samples must have the same rectangle on both sides, so only sources
        // without them are turned.
        const bool isTurned = byBlit && !source.samples && OneIn(3);
        story << (byBlit ? "blit " : "sample ") << &source - targets.data()
              << (isTurned ? " turned; " : "; ");
        const GlRect r =
            AnyRect(std::min(source.width, bound->width), std::min(source.height, bound->height));
        if (byBlit) {
            glBindFramebuffer(GL_READ_FRAMEBUFFER, source.framebuffer);
            const int right = r.x + r.width, top = r.y + r.height;
            // Exchanging both pairs of source corners turns the picture by 180 degrees.
            glBlitFramebuffer(isTurned ? right : r.x, isTurned ? top : r.y, isTurned ? r.x : right,
                              isTurned ? r.y : top, r.x, r.y, right, top, GL_COLOR_BUFFER_BIT, GL_NEAREST);
            // Only the read binding was changed, and other steps expect it to be that of the bound
            // target.
            glBindFramebuffer(GL_READ_FRAMEBUFFER, bound->framebuffer);
        } else {
            glUseProgram(source.face < 0 ? copyProgram : copyFaceProgram);
            if (source.face >= 0) glUniform1i(0, source.face);
            glBindTexture(source.TextureTarget(), source.texture);
            DrawOver(r);
        }
        bound->ForEachSample(r, [&](int i, int x, int y) {
            // Mirrors the position within the rectangle. With r.x = 10 and a width of 4, x = 10
            // reads from 13 and x = 13 from 10.
            bound->color[i] = isTurned ? source.Pixel(2 * r.x + r.width - 1 - x, 2 * r.y + r.height - 1 - y)
                                       : source.Pixel(x, y);
        });
    }

    void BlitDepthStencil() {
        Target& source = Other();
        // Neither side may have samples. This also means one value for each pixel, so the index
        // below needs no factor for them.
        if (source.samples || bound->samples) return;
        const GLbitfield mask = std::array{GL_DEPTH_BUFFER_BIT, GL_STENCIL_BUFFER_BIT,
                                           GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT}[Below(3)];
        story << "blit " << std::hex << mask << std::dec << " of " << &source - targets.data() << "; ";
        const GlRect r =
            AnyRect(std::min(source.width, bound->width), std::min(source.height, bound->height));
        glBindFramebuffer(GL_READ_FRAMEBUFFER, source.framebuffer);
        glBlitFramebuffer(r.x, r.y, r.x + r.width, r.y + r.height, r.x, r.y, r.x + r.width, r.y + r.height,
                          mask, GL_NEAREST);
        glBindFramebuffer(GL_READ_FRAMEBUFFER, bound->framebuffer);
        bound->ForEachSample(r, [&](int i, int x, int y) {
            const int from = y * source.width + x;
            if (mask & GL_DEPTH_BUFFER_BIT) bound->depth[i] = source.depth[from];
            if (mask & GL_STENCIL_BUFFER_BIT) bound->stencil[i] = source.stencil[from];
        });
    }

    // In place of a clear.
    void BlitNewDepthStencil() {
        story << "blit new depth and stencil; ";
        const int width = bound->width, height = bound->height, depth = 2 * Below(5), stencil = Below(4);
        const GLuint source = BindNewFramebuffer(),
                     image = Attach(GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8, width, height);
        glClearBufferfi(GL_DEPTH_STENCIL, 0, depth / 8.f, stencil);
        // BindNewFramebuffer has set both bindings. Only the one for drawing goes back to the
        // target, so that the blit reads from the new framebuffer.
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, bound->framebuffer);
        glBlitFramebuffer(0, 0, width, height, 0, 0, width, height,
                          GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT, GL_NEAREST);
        glBindFramebuffer(GL_READ_FRAMEBUFFER, bound->framebuffer);
        // The source is deleted at once, while the blit may still wait for execution. Its contents
        // have to last until then.
        glDeleteRenderbuffers(1, &image);
        glDeleteFramebuffers(1, &source);
        bound->ForEachSample(bound->Whole(), [&](int i, int, int) {
            bound->depth[i] = depth;
            bound->stencil[i] = stencil;
        });
        if (OneIn(2)) ClearParts(bound->Whole(), GL_DEPTH_BUFFER_BIT);
    }

    // A draw or a dispatch stores into the colour buffer of another target.
    void StoreIntoOther() {
        Target& other = Other();
        const bool draws = OneIn(2);
        const Rgba color = AnyColor();
        story << (draws ? "draw into " : "dispatch into ") << &other - targets.data() << "; ";
        // The rectangle has to fit into both, as the draw goes to the bound framebuffer and stores
        // at the same position in the other one.
        const GlRect r = AnyRect(std::min(other.width, bound->width), std::min(other.height, bound->height));
        glMemoryBarrier(GL_SHADER_IMAGE_ACCESS_BARRIER_BIT);
        // The layer selects the face of a cube map. A 2D texture has face -1, which becomes layer
        // 0.
        glBindImageTexture(0, other.texture, 0, false, std::max(other.face, 0), GL_WRITE_ONLY, GL_RGBA8);
        glUseProgram(draws ? storeProgram : dispatchProgram);
        glUniform4f(0, color.r / 255.f, color.g / 255.f, color.b / 255.f, color.a / 255.f);
        if (draws) {
            DrawOver(r);
            // A draw changes two targets: this one gets the colour as it is, and the other one
            // gets it with red and blue exchanged. A dispatch touches the other alone.
            bound->ForEachSample(r, [&](int i, int, int) { bound->color[i] = color; });
        } else {
            glUniform2i(1, r.x, r.y);
            glDispatchCompute(GLuint(r.width), GLuint(r.height), 1);
        }
        // Image stores aren't ordered with later accesses by themselves. The next step may sample,
        // blit, read or render the texture, so all kinds are named.
        glMemoryBarrier(GL_ALL_BARRIER_BITS);
        const Rgba stored = draws ? Rgba{color.b, color.g, color.r, color.a} : color;
        other.ForEachSample(r, [&](int i, int, int) { other.color[i] = stored; });
    }

    // A compressed block of one colour.
    std::array<uint16_t, 8> AnyBlock(int index) {
        // Also records the colour as the expected one for this block, so the data returned has to
        // be uploaded to the same index.
        const Rgba color = blocks[index] = AnyColor();
        // Repeats the byte in both halves: 0x80 becomes 0x8080, which gives exactly 0x80 again in
        // eight bits.
        const auto wide = [](uint8_t value) { return uint16_t(value * 257); };
        return {0xFDFC, 0xFFFF, 0xFFFF, 0xFFFF, wide(color.r), wide(color.g), wide(color.b), wide(color.a)};
    }
    void DefineBlocks() {
        std::array<uint16_t, 8> data[kBlockRows * kBlockRows];
        // Six by six blocks of 8 by 8 pixels make a texture of 48 by 48.
        for (int i = 0; i < kBlockRows * kBlockRows; ++i) data[i] = AnyBlock(i);
        glBindTexture(GL_TEXTURE_2D, blockTexture);
        glCompressedTexImage2D(GL_TEXTURE_2D, 0, GL_COMPRESSED_RGBA_ASTC_8x8, kBlockRows * 8, kBlockRows * 8,
                               0, sizeof data, data);
    }

    // Draws with the compressed texture, perhaps with a new block in it.
    void SampleBlocks() {
        story << "blocks; ";
        glBindTexture(GL_TEXTURE_2D, blockTexture);
        if (OneIn(2)) {
            const int x = Below(kBlockRows), y = Below(kBlockRows);
            // Draws that still wait may need the old block, while the new one has to be there for
            // the draw below.
            const auto data = AnyBlock(y * kBlockRows + x);
            glCompressedTexSubImage2D(GL_TEXTURE_2D, 0, x * 8, y * 8, 8, 8, GL_COMPRESSED_RGBA_ASTC_8x8,
                                      sizeof data, data.data());
        }
        const GlRect r =
            AnyRect(std::min(kBlockRows * 8, bound->width), std::min(kBlockRows * 8, bound->height));
        glUseProgram(copyProgram);
        DrawOver(r);
        // Dividing by 8 gives the block of a pixel: (20, 9) lies in column 2 of row 1, which is
        // block 8.
        bound->ForEachSample(
            r, [&](int i, int x, int y) { bound->color[i] = blocks[y / 8 * kBlockRows + x / 8]; });
    }

    // Depth or stencil of another target, as a shadow map is sampled.
    void SampleDepthStencil() {
        Target& source = Other();
        // Only some targets have a depth texture, see Renew. These have no samples, so a pixel has
        // a single value.
        if (!source.depthTexture) return;
        const bool isStencil = OneIn(3);
        story << (isStencil ? "sample stencil of " : "sample depth of ") << &source - targets.data() << "; ";
        const GlRect r =
            AnyRect(std::min(source.width, bound->width), std::min(source.height, bound->height));
        glUseProgram(isStencil ? stencilProgram : depthProgram);
        glBindTexture(GL_TEXTURE_2D, source.depthTexture);
        // The mode belongs to the texture and stays there, so it is set each time, even for depth.
        glTexParameteri(GL_TEXTURE_2D, GL_DEPTH_STENCIL_TEXTURE_MODE,
                        isStencil ? GL_STENCIL_INDEX : GL_DEPTH_COMPONENT);
        DrawOver(r);
        bound->ForEachSample(r, [&](int i, int x, int y) {
            const int from = y * source.width + x;
            // The shaders return n / 15. Depth has at most 8 eighths and gives up to 136, and the
            // stencil with at most 3 gives up to 51.
            const auto value = uint8_t(17 * (isStencil ? source.stencil : source.depth)[from]);
            bound->color[i] = {value, value, value, value};
        });
    }

    // Each image has blocks of one colour, so that a generated one is known.
    static constexpr int kMipSide = 32, kMipLevels = 3, kMipLayers = 2, kMipBlocks = 4;
    // Alpha isn't encoded in sRGB formats, so it can have any value in both cases.
    Rgba AnyMipColor() {
        const auto full = [&] { return uint8_t(OneIn(2) ? 255 : 0); };  // the same in sRGB
        return mipmapsAreSrgb ? Rgba{full(), full(), full(), uint8_t(random())} : AnyColor();
    }
    void DefineMipmaps() {
        for (int level = 0; level < kMipLevels; ++level) {
            for (int layer = 0; layer < kMipLayers; ++layer) UploadMipmap(level, layer, AnyMipColor());
        }
    }
    // Replaces a whole image of one level and layer, so all of its blocks get the same expected
    // colour.
    void UploadMipmap(int level, int layer, Rgba color) {
        const int side = kMipSide >> level;
        const std::vector<Rgba> pixels(side * side, color);
        glBindTexture(GL_TEXTURE_2D_ARRAY, mipmaps);
        glTexSubImage3D(GL_TEXTURE_2D_ARRAY, level, 0, 0, layer, side, side, 1, GL_RGBA, GL_UNSIGNED_BYTE,
                        pixels.data());
        std::ranges::fill(mipColors[level][layer], color);
    }
    void RenderMipmap(int level, int layer) {
        // Even the smallest level has a side of 8, so one of its 4 by 4 blocks still has 2 by 2
        // pixels.
        const int side = kMipSide >> level, block = Below(kMipBlocks * kMipBlocks);
        // For block 6 in the level with side 8 this gives column 2 and row 1, and so a corner at
        // (4, 2).
        const GlRect r = {block % kMipBlocks * side / kMipBlocks, block / kMipBlocks * side / kMipBlocks,
                          side / kMipBlocks, side / kMipBlocks};
        const Rgba color = mipColors[level][layer][block] = AnyMipColor();
        const GLuint framebuffer = BindNewFramebuffer();
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, mipmaps, level, layer);
        glViewport(0, 0, side, side);
        DrawRect(r, color);
        // A query that is going on counts this draw too, though it goes to another framebuffer.
        hasPassed = true;
        Bind(*bound);
        glDeleteFramebuffers(1, &framebuffer);
    }

    // Changes an image or derives the smaller ones, and draws with one.
    void UseMipmaps() {
        // Way 0 uploads an image, 1 derives the smaller levels, 2 renders to an image and then
        // derives them, and 3 only renders.
        const int level = Below(kMipLevels), layer = Below(kMipLayers), way = Below(4);
        story << "mipmaps " << way << " {";
        if (way == 0) UploadMipmap(Below(kMipLevels), Below(kMipLayers), AnyMipColor());
        if (way >= 2) RenderMipmap(Below(kMipLevels), Below(kMipLayers));
        glBindTexture(GL_TEXTURE_2D_ARRAY, mipmaps);
        if (way == 1 || way == 2) {
            glGenerateMipmap(GL_TEXTURE_2D_ARRAY);
            // A block has 8, 4 and 2 pixels a side in the three levels. So the pixels that are
            // averaged come from the same block, and each smaller level shows the colours of the
            // first. This holds for both layers.
            for (int i = 1; i < kMipLevels; ++i) std::ranges::copy(mipColors[0], mipColors[i]);
        }
        const GlRect r = AnyRect(bound->width, bound->height);
        glUseProgram(mipmapProgram);
        glUniform2i(0, level, layer);
        DrawOver(r);
        const int side = kMipSide >> level;
        bound->ForEachSample(r, [&](int i, int x, int y) {
            // First the position within the repeated image, then the block there: with a side of
            // 32, x = 45 is at 13, in column 1.
            const int column = x % side * kMipBlocks / side, row = y % side * kMipBlocks / side;
            bound->color[i] = mipColors[level][layer][row * kMipBlocks + column];
        });
        story << "} ";
    }

    // A second colour buffer beside that of the bound framebuffer. What it got goes to another target.
    void DrawToPair() {
        Target& shown = Other();
        // The images of the surface can't be attached to another framebuffer, and textures with
        // samples are left out. The target to show it in must have none either, or the blit
        // couldn't write to it.
        if (!bound->framebuffer || (bound->texture && bound->samples) || shown.samples) return;
        story << "draw to a pair, and show in " << &shown - targets.data() << "; ";
        const GLuint pair = BindNewFramebuffer();
        // The new framebuffer shares colour and depth with the bound one, so whatever is drawn
        // here changes that target as well.
        AttachColor(*bound, true);
        AttachDepthStencil(*bound);
        const GLuint image =
            Attach(GL_COLOR_ATTACHMENT1, GL_RGBA8, bound->width, bound->height, bound->samples);
        const GLenum both[] = {GL_COLOR_ATTACHMENT0, GL_COLOR_ATTACHMENT1};
        glDrawBuffers(2, both);
        // Only the expected contents of the second image, without objects of GL. It must not be
        // passed to Bind, which needs an element of `targets`.
        Target second = {.width = bound->width, .height = bound->height};
        second.SetKeptSamples(bound->keptSamples);
        const Rgba colors[] = {AnyColor(), AnyColor(), AnyColor()};
        GLfloat values[3][4];
        for (int i = 0; i < 3; ++i) {
            const Rgba c = colors[i];
            std::ranges::copy(std::array{c.r / 255.f, c.g / 255.f, c.b / 255.f, c.a / 255.f}, values[i]);
        }
        // Only the second image is cleared, and the first keeps the picture of its target.
        glClearBufferfv(GL_COLOR, 1, values[2]);
        std::ranges::fill(second.color, colors[2]);
        const GlRect r = AnyRect(bound->width, bound->height);
        const int depth = 1 + 2 * Below(4);
        glEnable(GL_DEPTH_TEST);
        glDepthFunc(GL_LEQUAL);
        glUseProgram(pairProgram);
        // The two rows of `values` lie one after the other, so the address of the first is enough
        // for both uniforms.
        glUniform4fv(0, 2, values[0]);
        DrawOver(r, depth / 4.f - 1);
        glDisable(GL_DEPTH_TEST);
        // Both images share the depth test, so a sample changes in both or in neither. `i` fits
        // the second image too, because it has the same size and number of samples.
        bound->ForEachSample(r, [&](int i, int, int) {
            if (depth > bound->depth[i]) return;
            hasPassed = true;
            bound->depth[i] = depth;
            bound->color[i] = colors[0];
            second.color[i] = colors[1];
        });
        const GlRect all = {0, 0, std::min(shown.width, bound->width), std::min(shown.height, bound->height)};
        // The blit reads from the second image, while the first is what the other steps read.
        glReadBuffer(GL_COLOR_ATTACHMENT1);
        ResolveTo(shown.framebuffer, all);
        shown.ForEachSample(all, [&](int i, int x, int y) { shown.color[i] = second.Pixel(x, y); });
        if (OneIn(2)) {
            // ResolveTo has bound the framebuffer of the target for drawing, so the pair has to be
            // bound again to invalidate its second image. That image has been resolved by now and
            // isn't needed any more.
            glBindFramebuffer(GL_FRAMEBUFFER, pair);
            glInvalidateFramebuffer(GL_FRAMEBUFFER, 1, &both[1]);
        }
        glDeleteRenderbuffers(1, &image);
        Bind(*bound);
        glDeleteFramebuffers(1, &pair);
    }

    // Rectangles of one draw; the buffer that describes them is written anew each time.
    void DrawInstances() {
        struct Instance {
            GLfloat area[4];
            Rgba color;
        };
        std::vector<Instance> all(1 + Below(5));
        story << all.size() << " instances; ";
        for (Instance& instance : all) {
            const GlRect r = AnyRect(bound->width, bound->height);
            // From pixels to clip space: with a size of 170, pixel 0 is at -1, 85 at 0 and 170 at
            // 1.
            const auto clip = [](int pixel, int size) { return 2.f * float(pixel) / float(size) - 1; };
            instance = {{clip(r.x, bound->width), clip(r.y, bound->height), clip(r.x + r.width, bound->width),
                         clip(r.y + r.height, bound->height)},
                        AnyColor()};
            // Instances are drawn in order, so a later one covers an earlier one. Recording them
            // in the same order gives the same picture.
            bound->ForEachSample(r, [&](int i, int, int) { bound->color[i] = instance.color; });
        }
        glBindBuffer(GL_ARRAY_BUFFER, instances);
        const auto size = GLsizeiptr(all.size() * sizeof(Instance));
        GLint room = 0;
        glGetBufferParameteriv(GL_ARRAY_BUFFER, GL_BUFFER_SIZE, &room);
        // The buffer is empty at first, so the first call gives it storage. Later, data may be
        // replaced that draws before this one still have to read.
        if (room < size || OneIn(4)) {
            glBufferData(GL_ARRAY_BUFFER, size, all.data(), GL_DYNAMIC_DRAW);
        } else {
            glBufferSubData(GL_ARRAY_BUFFER, 0, size, all.data());
        }
        // An attribute remembers the buffer that is bound during this call, so the binding can be
        // taken back before the draw.
        glVertexAttribPointer(1, 4, GL_FLOAT, GL_FALSE, sizeof(Instance), nullptr);
        glVertexAttribPointer(2, 4, GL_UNSIGNED_BYTE, GL_TRUE, sizeof(Instance),
                              reinterpret_cast<const void*>(offsetof(Instance, color)));
        glBindBuffer(GL_ARRAY_BUFFER, 0);
        for (GLuint i : {1u, 2u}) {
            // The attributes advance once for each instance, so the four vertices share an area
            // and a colour.
            glVertexAttribDivisor(i, 1);
            glEnableVertexAttribArray(i);
        }
        glUseProgram(instancesProgram);
        glDrawArraysInstanced(GL_TRIANGLE_STRIP, 0, 4, GLsizei(all.size()));
        hasPassed = true;
        // Other draws don't use these arrays, and shouldn't depend on what the buffer holds by
        // then.
        for (GLuint i : {1u, 2u}) glDisableVertexAttribArray(i);
    }

    // The picture goes on through an EGL image of it.
    void DrawThroughImage() {
        if (!bound->texture || bound->samples) return;
        story << "draw through an image; ";
        // Without this the texture's contents could become undefined when the image is made.
        const EGLint attributes[] = {EGL_IMAGE_PRESERVED, EGL_TRUE, EGL_NONE};
        const EGLenum kind = bound->face < 0 ? EGLenum(EGL_GL_TEXTURE_2D)
                                             : EGLenum(EGL_GL_TEXTURE_CUBE_MAP_POSITIVE_X + bound->face);
        const EGLImageKHR image =
            eglCreateImageKHR(display, context, kind, EGLClientBuffer(uintptr_t(bound->texture)), attributes);
        if (!image) return;  // a submission was refused
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
        glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
        // The texture keeps using the image's storage, so the handle may go before the draw.
        if (image && OneIn(2)) eglDestroyImageKHR(display, image);
        const GLuint framebuffer = NewFramebuffer(texture);
        const GlRect r = AnyRect(bound->width, bound->height);
        const Rgba color = AnyColor();
        DrawRect(r, color);
        hasPassed = true;
        bound->ForEachSample(r, [&](int i, int, int) { bound->color[i] = color; });
        // Makes the target's own framebuffer current again before the other one is deleted. The
        // next steps render to the same storage in the usual way.
        Bind(*bound);
        glDeleteFramebuffers(1, &framebuffer);
        glDeleteTextures(1, &texture);
    }

    // Into a buffer that nobody looks at before the frame's end.
    void ReadLater() {
        // Pixels can't be read directly from a framebuffer with multisampled renderbuffers.
        if (bound->renderbuffer) return;
        story << "read later; ";
        const GlRect r = AnyRect(bound->width, bound->height);
        // The buffer stays bound, so the null pointer below is an offset into it.
        Reading reading = {NewBuffer(GL_PIXEL_PACK_BUFFER, std::size_t(r.width * r.height) * 4, nullptr), {}};
        glReadPixels(r.x, r.y, r.width, r.height, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);
        // The expected pixels are noted now, for later steps change the picture before Verify
        // looks at the buffer.
        for (int i = 0; i < r.width * r.height; ++i)
            reading.pixels.push_back(bound->Pixel(r.x + i % r.width, r.y + i / r.width));
        readings.push_back(std::move(reading));
    }
    void DropReadings() {
        // The list is emptied before the buffers are deleted, so no name is left that could be
        // deleted twice.
        for (const Reading& reading : std::exchange(readings, {})) glDeleteBuffers(1, &reading.buffer);
    }

    void CopyToOther() {
        Target& target = Other();
        story << "copy to " << &target - targets.data() << "; ";
        const GlRect r =
            AnyRect(std::min(target.width, bound->width), std::min(target.height, bound->height));
        // A multisampled renderbuffer is resolved by a blit, which can't write to a target with
        // samples.
        if (bound->renderbuffer) {
            if (target.samples) return;
            ResolveTo(target.framebuffer, r);
        } else if (bound->texture && !bound->samples && OneIn(3)) {
            // Copies from image to image without a framebuffer. The face of a cube map is given as
            // the layer, and a 2D texture uses 0.
            glCopyImageSubData(bound->texture, bound->TextureTarget(), 0, r.x, r.y, std::max(bound->face, 0),
                               target.texture, target.TextureTarget(), 0, r.x, r.y, std::max(target.face, 0),
                               r.width, r.height, 1);
        } else {
            glBindTexture(target.TextureTarget(), target.texture);
            // Reads from the framebuffer that is bound, and so resolves the samples of the surface
            // or of a texture. This is why the mean of the samples is expected below.
            glCopyTexSubImage2D(target.ImageTarget(), 0, r.x, r.y, r.x, r.y, r.width, r.height);
        }
        target.ForEachSample(r, [&](int i, int x, int y) { target.color[i] = bound->Pixel(x, y); });
    }

    // Between renderbuffers, sample by sample.
    void CopySamples() {
        // These exist only if the surface has samples. Only the test that asks for them takes this
        // step.
        Target &source = targets[kTextures + 1], &target = targets[kTextures + 2];
        // Such a copy needs the same number of samples on both sides, and Renew chooses it for
        // each of them.
        if (source.samples != target.samples) return;
        story << "copy samples; ";
        const GlRect r =
            AnyRect(std::min(source.width, target.width), std::min(source.height, target.height));
        glCopyImageSubData(source.renderbuffer, GL_RENDERBUFFER, 0, r.x, r.y, 0, target.renderbuffer,
                           GL_RENDERBUFFER, 0, r.x, r.y, 0, r.width, r.height, 1);
        target.ForEachSample(r, [&](int i, int x, int y) {
            // The index is a multiple of the sample count plus the sample, so the remainder is the
            // number of the sample: with 4 samples, index 14 is sample 2 of pixel 3.
            target.color[i] = source.color[(y * source.width + x) * source.samples + i % source.samples];
        });
    }

    // The picture goes on in another context, and then in this one again.
    void LendTarget() {
        Target& lent = *bound;
        story << "lend {";
        // AnyDraw sets `hasPassed` for draws in the other context, where a query of this one
        // doesn't count. So it is put back afterwards.
        const bool hadPassed = hasPassed;  // queries are this context's own
        // The other context may only rely on the contents of shared objects once the commands that
        // make them are finished. The same goes for the way back.
        glFinish();
        if (!otherContext) otherContext = NewContext(context);
        MakeCurrent(otherContext, surface);
        const GLuint own = lent.framebuffer;
        // Textures and renderbuffers are shared between the contexts, but framebuffers aren't. So
        // the images are attached to a new one, while the surface's 0 means the same in both.
        if (own) {
            lent.framebuffer = BindNewFramebuffer();
            AttachColor(lent, true);
            AttachDepthStencil(lent);
        }
        Bind(lent);
        for (int steps = 1 + Below(3); steps != 0; --steps) {
            AnyDraw();
            if (OneIn(3)) glFlush();
        }
        glFinish();
        // Must happen while the other context is still current, where this name belongs.
        if (own) glDeleteFramebuffers(1, &lent.framebuffer);
        lent.framebuffer = own;
        MakeCurrent(context, surface);
        hasPassed = hadPassed;
        // The changes made elsewhere are certain to be seen only after a new bind. The lent
        // framebuffer may still be bound here, so another one comes in between.
        glBindFramebuffer(GL_FRAMEBUFFER, targets[1].framebuffer);
        Bind(lent);
        story << "} ";
    }

    // Two draws find their vertices in the same place.
    void DrawAndRefill() {
        // Each draw takes half of the clip space, which is only a whole number of pixels for an
        // even width.
        if (bound->width % 2) return;
        story << "refill; ";
        if (!refilledProgram) {
            refilledProgram = BuildColorProgram(Stages::None);
            refilledBuffer = NewBuffer(GL_ARRAY_BUFFER, 8 * sizeof(float), nullptr, GL_DYNAMIC_DRAW);
        }
        glUseProgram(refilledProgram);
        glBindBuffer(GL_ARRAY_BUFFER, refilledBuffer);
        glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
        glEnableVertexAttribArray(0);
        // The first round covers the left half and the second the right one, each from the same
        // buffer.
        for (float left : {-1.f, 0.f}) {
            const float corners[] = {left, -1, left + 1, -1, left, 1, left + 1, 1};
            // The first draw may not have been executed when its vertices are replaced. It still
            // has to use the old ones, or both colours would land in the right half.
            glBufferSubData(GL_ARRAY_BUFFER, 0, sizeof corners, corners);
            const Rgba color = AnyColor();
            glUniform4f(glGetUniformLocation(refilledProgram, "color"), color.r / 255.f, color.g / 255.f,
                        color.b / 255.f, color.a / 255.f);
            if (bound->keptSamples > 1) glEnable(GL_SAMPLE_MASK);
            // With several samples only the first of each pixel is drawn, as the mask of 1 below
            // expects. Otherwise the mask is off, and this value has no effect.
            glSampleMaski(0, 1);
            glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
            hasPassed = true;
            glDisable(GL_SAMPLE_MASK);
            const int half = bound->width / 2;
            bound->ForEachSample({left < 0 ? 0 : half, 0, half, bound->height}, 1,
                                 [&](int i, int, int) { bound->color[i] = color; });
        }
        glDisableVertexAttribArray(0);
        glBindBuffer(GL_ARRAY_BUFFER, 0);
    }

    // From the bound framebuffer.
    void ResolveTo(GLuint framebuffer, GlRect r) const {
        // Reads from whatever is bound for reading, and leaves `bound` as the framebuffer for
        // drawing. A caller that wants another one has to bind it again.
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffer);
        glBlitFramebuffer(r.x, r.y, r.x + r.width, r.y + r.height, r.x, r.y, r.x + r.width, r.y + r.height,
                          GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, bound->framebuffer);
    }

    // New buffers, and no capture that goes on.
    void DefineCaptures() {
        for (Capture& capture : captures) {
            glBindTransformFeedback(GL_TRANSFORM_FEEDBACK, capture.object);
            // The buffer of a capture that is still active can't be replaced. Ending is allowed
            // while it is paused.
            if (std::exchange(capture.isPaused, false)) glEndTransformFeedback();
            // Places that no vertex was written to keep 99. The numbers that CaptureVertices draws
            // go from 0 to 51, so the two can't be mixed up.
            capture.ids.assign(kCaptured, 99);
            glDeleteBuffers(1, &capture.buffer);
            // The binding belongs to the transform feedback object, which therefore has to be
            // bound before.
            capture.buffer = NewIndexedBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, 0, capture.ids);
            capture.written = 0;
        }
    }

    // Vertices go to a buffer, whatever the framebuffer, and the rest of them perhaps after other steps.
    void CaptureVertices() {
        // A query for passed samples doesn't go on during this step, so its result needn't account
        // for the points.
        EndQuery();
        Capture& capture = captures[Below(2)];
        story << "capture " << &capture - captures << (capture.isPaused ? " goes on {" : " {");
        glUseProgram(captureProgram);
        glBindTransformFeedback(GL_TRANSFORM_FEEDBACK, capture.object);
        if (capture.isPaused) {
            // Goes on with the same program that the capture was begun with, which has been made
            // current above.
            glResumeTransformFeedback();
        } else {
            glBeginTransformFeedback(GL_POINTS);
            // A new capture writes from the start of the buffer again. What an earlier one left
            // behind its end stays there, in the buffer and in `ids`.
            capture.written = 0;
        }
        const GLuint counter = BeginNewQuery(GL_TRANSFORM_FEEDBACK_PRIMITIVES_WRITTEN);
        GLuint written = 0;
        for (int draws = 1 + Below(4); draws != 0; --draws) {
            const int first = Below(50), count = 1 + Below(3);
            glDrawArrays(GL_POINTS, first, count);
            // Points that find no room aren't written and don't count for the query. With 14 of 16
            // places taken, a draw of 3 adds only 2.
            for (int i = 0; i < count && capture.written < kCaptured; ++i, ++written)
                capture.ids[capture.written++] = GLuint(first + i);
            // A change of framebuffer in the middle must not break off the capture or make it
            // record anything twice.
            if (OneIn(4)) Bind(Any());
        }
        glEndQuery(GL_TRANSFORM_FEEDBACK_PRIMITIVES_WRITTEN);
        queries.push_back({counter, written});
        capture.isPaused = OneIn(2);
        // Either way the capture is no longer running, since the next steps change the program,
        // which isn't allowed during one.
        capture.isPaused ? glPauseTransformFeedback() : glEndTransformFeedback();
        story << "} ";
    }

    // What the commands of a submission should have made is undefined if the kernel refuses it, until it is
    // made anew.
    void LoseSubmission() {
        EndQuery();
        story << "lose {";
        // Earlier commands have to be submitted before the failure is set up, so that only what
        // the following steps made can be lost.
        glFinish();
        for (Target& target : targets) target.isWritten = false;
        // One of the next three submissions is to be refused. The steps may make fewer, and then
        // nothing is lost.
        pvntest::FailSubmission(1 + Below(3));
        for (int steps = 1 + Below(4); steps != 0; --steps) AnyHarmlessStep();
        EndQuery();
        glFinish();
        // Takes back a failure that hasn't happened, and tells whether one has. Without a loss all
        // expectations remain valid.
        const bool isLost = pvntest::FailSubmission(0);
        story << "} ";
        if (!isLost) return;
        while (glGetError() != GL_NO_ERROR) continue;
        // The results of these queries may have been lost, so they are dropped without a look. The
        // same goes for the readings.
        for (auto [ended, result] : std::exchange(queries, {})) glDeleteQueries(1, &ended);
        DropReadings();
        // Captures, blocks and mipmaps may have changed in the lost commands too. Giving all of
        // them new contents makes the real and the expected ones agree again.
        DefineCaptures();
        DefineBlocks();
        DefineMipmaps();
        for (Target& target : targets) {
            // A target that no step has touched still holds what was finished before, and has to
            // keep it.
            if (!target.isWritten) continue;
            FillBeyond(target);
            Bind(target);
            const bool uploads = target.texture && OneIn(2);
            if (uploads) Upload(target, target.Whole());
            ClearParts(target.Whole(),
                       GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT | (uploads ? 0 : GL_COLOR_BUFFER_BIT));
        }
    }

    // Things that end a bucket, or a flush, and change no pixel.
    void Interrupt() {
        // Some cases don't apply to the bound target and end up at the flush below, as does 6,
        // which has no case.
        switch (Below(7)) {
            case 0:
                story << "dispatch; ";
                glUseProgram(computeProgram);
                return glDispatchCompute(1, 1, 1);
            case 1:
                if (!bound->framebuffer) break;
                story << "attach again; ";
                // The image is detached and attached again without a draw in between, so its
                // contents must remain.
                AttachColor(*bound, false);
                return AttachColor(*bound, true);
            case 2:
                if (!setup.window) break;
                story << "swap; ";
                Swap();
                // Otherwise the window preserves just the resolved picture, so from now on all
                // samples of a pixel are expected to have its mean.
                if (!isSingleBuffered && !HasSamplesInMemory()) targets[0].ResolveForGood();
                // A swap leaves depth and stencil undefined, so these get new contents at once.
                Bind(targets[0]);
                if (!bound->samples && OneIn(2)) return BlitNewDepthStencil();
                return ClearParts(bound->Whole(), GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
            case 3:
                if (bound->renderbuffer) break;
                story << "read; ";
                return void(ReadPixel(0, 0));
            case 4: {
                // Now and then a large number at once, and they are deleted without asking for the
                // results.
                std::vector<GLuint> timestamps(OneIn(4) ? 300 : 1);
                story << timestamps.size() << " timestamps; ";
                glGenQueries(GLsizei(timestamps.size()), timestamps.data());
                for (GLuint query : timestamps) glQueryCounterEXT(query, GL_TIMESTAMP_EXT);
                return glDeleteQueries(GLsizei(timestamps.size()), timestamps.data());
            }
            case 5: {
                story << "fence; ";
                const GLsync fence = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
                // The flag makes sure that the fence is submitted. Without it the wait, which has
                // no limit, could be for something that was never sent.
                glClientWaitSync(fence, GL_SYNC_FLUSH_COMMANDS_BIT, GL_TIMEOUT_IGNORED);
                return glDeleteSync(fence);
            }
        }
        story << "flush; ";
        glFlush();
    }

    // Fills the rectangle with a single colour. The target must have a texture, and needn't be
    // bound.
    void Upload(Target& target, GlRect rect) {
        story << "upload " << &target - targets.data() << "; ";
        const std::vector<Rgba> pixels(rect.width * rect.height, AnyColor());
        glBindTexture(target.TextureTarget(), target.texture);
        glTexSubImage2D(target.ImageTarget(), 0, rect.x, rect.y, rect.width, rect.height, GL_RGBA,
                        GL_UNSIGNED_BYTE, pixels.data());
        target.ForEachSample(rect, [&](int i, int, int) { target.color[i] = pixels[0]; });
    }

    // Of a target that draws have just read, before and after it was drawn to.
    void InvalidateReadFramebuffer() {
        // A target is read, drawn to, read again and then invalidated. The copies must still show
        // what was there before, even if their commands are executed later.
        Target& source = Other();
        Target& reader = *bound;
        const bool isAll = OneIn(2);
        if (OneIn(2)) CopyFrom(source, false);
        Bind(source);
        AnyDraw();
        Bind(reader);
        CopyFrom(source, false);
        story << "invalidate " << &source - targets.data() << "; ";
        const GLenum all[] = {GL_COLOR_ATTACHMENT0, GL_DEPTH_STENCIL_ATTACHMENT};
        glBindFramebuffer(GL_READ_FRAMEBUFFER, source.framebuffer);
        // The count selects colour alone or, with both entries, depth and stencil as well.
        glInvalidateFramebuffer(GL_READ_FRAMEBUFFER, isAll ? 2 : 1, all);
        glBindFramebuffer(GL_READ_FRAMEBUFFER, reader.framebuffer);
        if (!isAll && OneIn(2)) {
            // The upload covers the framebuffer's part of the texture, but invalidating took the
            // margin along, so that is filled again too.
            Upload(source, source.Whole());
            return FillBeyond(source), Bind(reader);
        }
        if (OneIn(2)) AnyDraw();
        FillBeyond(source);
        Bind(source);
        // Exactly what was invalidated is cleared. If depth and stencil weren't, they must have
        // survived and are still compared through later steps.
        ClearParts(source.Whole(),
                   GL_COLOR_BUFFER_BIT | (isAll ? GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT : 0));
    }

    // What is invalidated gets new contents at once, in one of the ways that there are.
    void InvalidateAndRedefine() {
        if (OneIn(3)) return InvalidateReadFramebuffer();
        story << "invalidate; ";
        // The surface is left out here, since its colours have other names for this call.
        if (bound->framebuffer && OneIn(2)) {
            const GLenum color = GL_COLOR_ATTACHMENT0;
            glInvalidateFramebuffer(GL_FRAMEBUFFER, 1, &color);
            // The call invalidates whole images with their margins, while what follows only
            // redefines the framebuffer's part.
            if (!bound->colorMargin.IsEmpty()) {
                FillBeyond(*bound);
                Bind(*bound);
            }
            return bound->texture && OneIn(2) ? Upload(*bound, bound->Whole())
                                              : ClearParts(bound->Whole(), GL_COLOR_BUFFER_BIT);
        }
        // The surface uses other names for its buffers than framebuffer objects do.
        const GLenum named[] = {GL_DEPTH_ATTACHMENT, GL_STENCIL_ATTACHMENT},
                     window[] = {GL_DEPTH, GL_STENCIL};
        const GlRect r = OneIn(2) ? bound->Whole() : AnyRect(bound->width, bound->height);
        glInvalidateSubFramebuffer(GL_FRAMEBUFFER, 2, bound->framebuffer ? named : window, r.x, r.y, r.width,
                                   r.height);
        // A framebuffer with the depth image alone is as large as that image. With a margin, a
        // clear without scissor would reach beyond what is expected, so those are cleared in
        // place.
        if (!bound->framebuffer || !bound->depthMargin.IsEmpty() || OneIn(2))
            return ClearParts(r, GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        story << "through another framebuffer: ";
        const GLuint other = BindNewFramebuffer();
        AttachDepthStencil(*bound);
        // `bound` is still the target, and its depth image is attached here, so the clear is
        // recorded where it belongs.
        ClearParts(r, GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        Bind(*bound);
        if (bound->samples == 0 && OneIn(2)) CopyFromOther(true);
        glDeleteFramebuffers(1, &other);
    }

    // It goes on until another step ends it. Only draws count, wherever they go and whatever comes between.
    void BeginQuery() {
        story << "query {";
        query = BeginNewQuery(GL_ANY_SAMPLES_PASSED);
        // From now on the draws set this where a sample passes. At the end it is the result to
        // expect.
        hasPassed = false;
    }
    void EndQuery() {
        // Other steps call this without knowing whether a query is going on, so it has to do
        // nothing if there is none.
        if (!query) return;
        story << "} ";
        glEndQuery(GL_ANY_SAMPLES_PASSED);
        queries.push_back({std::exchange(query, 0), hasPassed});
    }

    // Each for a pixel, or for nothing.
    void ManyQueries() {
        // Only one query of this kind can be active at a time.
        EndQuery();
        story << "many queries; ";
        // The list grows with each round until it reaches the number. If it is already longer,
        // nothing happens.
        for (int count = Below(300); count > int(queries.size());) {
            const GLuint single = BeginNewQuery(GL_ANY_SAMPLES_PASSED);
            const bool draws = OneIn(2);
            // `draws` is the width too: without a draw the rectangle is empty, and no sample is
            // changed below.
            const GlRect pixel = {Below(bound->width), Below(bound->height), draws, 1};
            if (draws) DrawRect(pixel, kYellow);
            bound->ForEachSample(pixel, [&](int i, int, int) { bound->color[i] = kYellow; });
            glEndQuery(GL_ANY_SAMPLES_PASSED);
            queries.push_back({single, draws});
        }
    }

    // The steps within LoseSubmission come from AnyHarmlessStep, so losses aren't nested.
    void AnyStep() { OneIn(25) ? LoseSubmission() : AnyHarmlessStep(); }

    void AnyHarmlessStep() {
        if (OneIn(15)) return CaptureVertices();
        if (OneIn(15)) return SampleBlocks();
        if (OneIn(12)) return StoreIntoOther();
        if (OneIn(12)) return FetchColors();
        if (OneIn(12)) return DrawClipped();
        if (OneIn(60)) return ManyQueries();
        if (OneIn(4)) {
            switch (Below(6)) {
                case 0:
                    return SampleDepthStencil();
                case 1:
                    return UseMipmaps();
                case 2:
                    return DrawToPair();
                case 3:
                    return DrawInstances();
                case 4:
                    return DrawThroughImage();
                default:
                    return ReadLater();
            }
        }
        // The limits add up, so each difference is a share of 100: 20 for a bind, 15 for a clear,
        // 27 for a draw. What remains from 96 on goes to Interrupt.
        const int choice = Below(100);
        if (choice < 20) return Bind(Any());
        if (choice < 35) return AnyClear();
        if (choice < 62) return AnyDraw();
        if (choice < 72) return CopyFromOther(false);
        // A blit can't write to a framebuffer with samples, so such a target gets the copy by
        // sampling.
        if (choice < 74) return CopyFromOther(bound->samples == 0);
        if (choice < 76) return BlitDepthStencil();
        if (choice < 79) return CopyToOther();
        if (choice < 83) {
            Target& target = Other();
            return Upload(target, AnyRect(target.width, target.height));
        }
        if (choice < 87) return InvalidateAndRedefine();
        if (choice < 93) return query ? EndQuery() : BeginQuery();
        if (choice < 94) return RedefineDepthStencil();
        if (choice < 96) return Renew(Any());
        Interrupt();
    }

    std::vector<Rgba> ReadTarget(const Target& target, GLuint framebuffer, GlRect rect) {
        // Made when first needed. The renderbuffers have at most 140 by 110 pixels and 40 of
        // margin, so a rectangle fits at its own position.
        if (!resolved) resolved = NewFramebuffer(NewTexture(200, 200));
        // The read and draw bindings aren't put back here. Verify binds the target again when it
        // is done.
        glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer);
        if (!target.renderbuffer) return ReadPixels(rect);
        ResolveTo(resolved, rect);
        glBindFramebuffer(GL_READ_FRAMEBUFFER, resolved);
        return ReadPixels(rect);
    }

    // What isn't as it should be there.
    std::string ChangesBeyond(const Target& target) {
        // Remains empty if all is well. For colour, the last difference found is the one that is
        // told.
        std::string changes;
        if (!target.colorMargin.IsEmpty()) {
            const GLuint framebuffer = BindImageAlone(target, true);
            for (const GlRect& r : target.Beyond(target.colorMargin)) {
                if (r.width == 0 || r.height == 0) continue;
                for (Rgba got : ReadTarget(target, framebuffer, r)) {
                    // Samples that were resolved on the way may be off by rounding, so a small
                    // difference is allowed if there are any.
                    if (IsNear(got, target.colorBeyond, setup.samples ? 3 : 0)) continue;
                    std::ostringstream text;
                    text << got << " for " << target.colorBeyond;
                    changes = text.str();
                }
            }
            glDeleteFramebuffers(1, &framebuffer);
        }
        if (!target.depthMargin.IsEmpty()) {
            const GLuint framebuffer = BindImageAlone(target, false);
            // Depth and stencil can't be read like colours. Instead quads are drawn that only pass
            // where a value is wrong, and one query counts over all of them.
            const GLuint others = BeginNewQuery(GL_ANY_SAMPLES_PASSED);
            glEnable(GL_DEPTH_TEST);
            // The checks must not change what they look at, so neither depth nor stencil is
            // written.
            glDepthMask(false);
            glStencilOp(GL_KEEP, GL_KEEP, GL_KEEP);
            for (const GlRect& r : target.Beyond(target.depthMargin)) {
                glViewport(r.x, r.y, r.width, r.height);
                // A quad one eighth behind passes where the stored depth is still greater, and one
                // an eighth in front where it is still less. For an expected 4 these lie at 5 and
                // 3, so rounding passes neither.
                for (const auto& [function, eighths] : {std::pair(GL_LESS, 1), std::pair(GL_GREATER, -1)}) {
                    glDepthFunc(GLenum(function));
                    DrawQuad(float(target.depthBeyond + eighths) / 4 - 1);
                }
                // The depth must not hold back the quad that checks the stencil.
                glDepthFunc(GL_ALWAYS);
                glEnable(GL_STENCIL_TEST);
                glStencilFunc(GL_NOTEQUAL, target.stencilBeyond, 0xFF);
                DrawQuad();
                glDisable(GL_STENCIL_TEST);
            }
            glDepthMask(true);
            glDisable(GL_DEPTH_TEST);
            glEndQuery(GL_ANY_SAMPLES_PASSED);
            if (QueryResult(others) != 0) changes += " other depth or stencil";
            glDeleteQueries(1, &others);
            glDeleteFramebuffers(1, &framebuffer);
        }
        return changes;
    }

    // Makes the targets, and then takes 5, 15 and 50 steps with a check after each group. The
    // short first groups make an early error easier to find.
    template <class Step>
    void Run(const Step& step) {
        // The sequence depends on the name of the way, and so stays the same from run to run but
        // differs between the ways.
        std::seed_seq name(GetParam().name.begin(), GetParam().name.end());
        std::mt19937 seeds(name);
        // A run takes 71 seeds, one for the targets and one for each of 70 steps. Moving on by 100
        // for each further seed keeps the runs from sharing any.
        seeds.discard((RandomSeed() - 1) * 100);
        random.seed(seeds());
        CreateTargets();
        for (int steps : {5, 15, 50}) {
            while (steps-- != 0) {
                random.seed(seeds());  // so that a step does the same when others are taken out
                step();
            }
            // An assertion in Verify only leaves that function, so the failure has to end the loop
            // here.
            ASSERT_NO_FATAL_FAILURE(Verify());
        }
    }

    void Verify() {
        // What samples resolve to is rounded, and may have gone on to others.
        const auto isSame = [&](Rgba got, Rgba wanted) { return IsNear(got, wanted, setup.samples ? 3 : 0); };
        // A query has to be ended before its result can be asked for, and before the reading below
        // binds other framebuffers.
        EndQuery();
        for (const Target& target : targets) {
            // One row after the other from the bottom, which is the order in which GL returns
            // pixels.
            std::vector<Rgba> expected;
            for (int i = 0; i < target.width * target.height; ++i)
                expected.push_back(target.Pixel(i % target.width, i / target.width));
            const std::vector<Rgba> pixels = ReadTarget(target, target.framebuffer, target.Whole());
            const auto [got, wanted] = std::ranges::mismatch(pixels, expected, isSame);
            const auto at = got - pixels.begin();
            ASSERT_TRUE(got == pixels.end())
                << "target " << &target - targets.data() << " has " << *got << " for " << *wanted << " at "
                << at % target.width << ", " << at / target.width << " after " << story.str();
        }
        // ChangesBeyond draws with the current program, and needs one that covers the viewport and
        // has no effect but on the tests.
        glUseProgram(plainProgram);
        for (const Target& target : targets) {
            ASSERT_EQ(ChangesBeyond(target), "")
                << "beyond target " << &target - targets.data() << " after " << story.str();
        }
        Bind(*bound);
        // The list is emptied, so each query is checked once. The result is 0 or 1 for passed
        // samples, and a number of points for a capture.
        for (auto [ended, result] : std::exchange(queries, {})) {
            ASSERT_EQ(QueryResult(ended), result) << "query " << ended << " after " << story.str();
            glDeleteQueries(1, &ended);
        }
        for (const Reading& reading : readings) {
            glBindBuffer(GL_PIXEL_PACK_BUFFER, reading.buffer);
            const auto pixels = ReadBuffer<Rgba>(GL_PIXEL_PACK_BUFFER, reading.pixels.size());
            ASSERT_TRUE(std::ranges::equal(pixels, reading.pixels, isSame))
                << "a reading after " << story.str();
        }
        // While a buffer is bound, later reads to plain memory would go into it.
        glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);
        DropReadings();
        for (Capture& capture : captures) {
            if (capture.isPaused) continue;  // its buffer is in use
            glBindBuffer(GL_COPY_READ_BUFFER, capture.buffer);
            // The whole buffer is compared, including the places that must still hold 99.
            ASSERT_EQ(ReadBuffer<GLuint>(GL_COPY_READ_BUFFER, kCaptured), capture.ids)
                << "capture " << &capture - captures << " after " << story.str();
        }
        story << "verified; ";
    }

    std::mt19937 random;
    // Targets from 1 to this index have textures, and those behind them renderbuffers.
    static constexpr int kTextures = 4;
    std::vector<Target> targets;  // the surface, those with textures, and multisampled renderbuffers
    bool isSingleBuffered = false;
    GLuint resolved = 0;
    EGLContext otherContext = EGL_NO_CONTEXT;
    GLuint refilledProgram = 0, refilledBuffer = 0;
    // Points into `targets` and is set by Bind. It can differ from GL's binding for a while, but
    // not between steps.
    Target* bound = nullptr;
    GLuint copyProgram = 0, copyFaceProgram = 0;
    GLuint fetchProgram = 0, clipProgram = 0;
    GLuint computeProgram = 0, plainProgram = 0;
    GLuint storeProgram = 0, dispatchProgram = 0;
    static constexpr int kBlockRows = 6;
    GLuint blockTexture = 0;
    // The expected colours of the compressed texture, row by row.
    Rgba blocks[kBlockRows * kBlockRows];
    GLuint depthProgram = 0, stencilProgram = 0;
    GLuint mipmapProgram = 0, mipmaps = 0;
    bool mipmapsAreSrgb = false;
    // By level, layer and block. Several steps change these along with the texture.
    std::array<Rgba, kMipBlocks * kMipBlocks> mipColors[kMipLevels][kMipLayers];
    GLuint pairProgram = 0;
    GLuint instancesProgram = 0, instances = 0;
    std::vector<std::pair<GLuint, GLuint>> queries;  // and what they should tell
    GLuint query = 0;                                // that is going on
    bool hasPassed = false;                          // any sample of its draws
    struct Reading {
        GLuint buffer;
        std::vector<Rgba> pixels;
    };
    std::vector<Reading> readings;

    static constexpr GLuint kCaptured = 16;  // vertices that a buffer has room for
    struct Capture {
        GLuint object = 0, buffer = 0;
        // The expected contents of the whole buffer, not just of the part that was written.
        std::vector<GLuint> ids;
        GLuint written = 0;
        bool isPaused = false;
    };
    Capture captures[2];
    GLuint captureProgram = 0;
    // Names the steps so far. It is printed with a failure, where it tells how the picture came
    // about.
    std::ostringstream story;
};

TEST_P(RandomFramesTest, LookAsGlSaysTheyDo) {
    Run([&] { AnyStep(); });
}

// A frame is cut into many passes, and none of its samples is lost.
TEST_P(RandomFramesTest, KeepTheirSamples) {
    // CreateSurface turns this into 2 or 4, and it also brings in the two multisampled
    // renderbuffers.
    setup.samples = 4;
    Run([&] {
        switch (Below(16)) {
            case 0:
            case 1:
                return AnyStep();
            case 2:
            case 3:
                return Interrupt();
            case 4:
            case 5:
                // Chooses among the targets that keep their samples: the surface and the two
                // renderbuffers. The other targets only get bound by AnyStep.
                return Bind(targets[OneIn(2) ? 0 : kTextures + 1 + Below(2)]);
            case 6:
                return CopyToOther();
            case 7:
                return CopySamples();
            case 8:
                return LendTarget();
            case 9:
                return DrawAndRefill();
            default:
                return AnyDraw();
        }
    });
}

INSTANTIATE_FOR_WAYS(RandomFramesTest, AllWays());

}  // namespace
