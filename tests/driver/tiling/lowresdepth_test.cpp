// The GPU's low-resolution depth test (LRZ) may reject only what the depth test would.

#include <functional>
#include <thread>

#include "tests/harness/renderways.h"

namespace {

// Shared by the tests that don't depend on a particular format.
constexpr GLenum kDepthFormat = GL_DEPTH_COMPONENT24;
// Depths in clip space, where smaller is nearer. With the default depth range they become 0.25,
// 0.5 and 0.75 in the buffer, and the far end is 1.
constexpr float kNear = -0.5f, kBetween = 0, kFar = 0.5f;

// Most tests give LRZ a chance to remember a depth that no longer holds, or that holds only for
// some pixels, samples or layers. They then draw something the real depth test lets through and
// look whether it is there. Several rectangles are written as 200 x 48, so they have to follow any
// change of the size in `setup`.
class LowResDepthTest : public RenderWayTest {
protected:
    LowResDepthTest() { setup.height = 48; }  // two bins

    // Colour and depth textures, cleared to black and the far end.
    struct Target {
        GLuint depth, framebuffer;
    };
    // Leaves the framebuffer bound, the depth test on and the depth texture bound to
    // GL_TEXTURE_2D. The depth texture is created last because glTexStorage2D works on whatever is
    // bound.
    Target NewTarget(GLenum format = kDepthFormat) {
        const GLuint color = NewTexture(setup.width, setup.height);
        const GLuint framebuffer = NewFramebuffer(color), depth = NewEmptyTexture(GL_TEXTURE_2D);
        glTexStorage2D(GL_TEXTURE_2D, 1, format, setup.width, setup.height);
        glFramebufferTexture(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, depth, 0);
        glEnable(GL_DEPTH_TEST);
        glClear(GL_DEPTH_BUFFER_BIT);
        Clear(kBlack);
        return {depth, framebuffer};
    }
    // The default value is 0xE0000000 / 0xFFFFFFFF, about 0.875, which lies behind all three
    // depths above but still in front of the far end.
    static void UploadDepth(GLuint texture, GlRect rect, GLuint value = 0xE0000000) {
        const std::vector<GLuint> depths(rect.width * rect.height, value);
        glBindTexture(GL_TEXTURE_2D, texture);
        glTexSubImage2D(GL_TEXTURE_2D, 0, rect.x, rect.y, rect.width, rect.height, GL_DEPTH_COMPONENT,
                        GL_UNSIGNED_INT, depths.data());
    }
};

// Red at 0.25 is what LRZ may remember. Each case then replaces the buffer with something farther,
// at least 0.875, without a draw to this framebuffer. Green at 0.5 has to pass, though a stale
// 0.25 would reject it. Blue at 0.75 has to fail, which shows that the test works again with the
// new contents.
TEST_P(LowResDepthTest, ForgetsWhatIsWrittenBesidesTheDraws) {
    const Target source = NewTarget();
    const EGLContext other = NewContext(context);
    // The cases capture this by reference, so they act on the target made for the current pass.
    Target target;
    const struct {
        const char* name;
        std::function<void()> replace;
    } cases[] = {
        {"blit",
         [&] {
             glBindFramebuffer(GL_READ_FRAMEBUFFER, source.framebuffer);
             glBlitFramebuffer(0, 0, 200, 48, 0, 0, 200, 48, GL_DEPTH_BUFFER_BIT, GL_NEAREST);
             // Only the read binding was changed, and it has to go back because the pixels are
             // read from the target afterwards.
             glBindFramebuffer(GL_READ_FRAMEBUFFER, target.framebuffer);
         }},
        {"copy",
         [&] {
             glCopyImageSubData(source.depth, GL_TEXTURE_2D, 0, 0, 0, 0, target.depth, GL_TEXTURE_2D, 0, 0, 0,
                                0, 200, 48, 1);
         }},
        {"upload", [&] { UploadDepth(target.depth, Whole()); }},
        {"upload in parts",
         [&] {
             UploadDepth(target.depth, {0, 0, 200, 24});
             UploadDepth(target.depth, {0, 24, 200, 24});
         }},
        {"pixel buffer",
         [&] {
             NewBuffer(GL_PIXEL_UNPACK_BUFFER, std::vector<GLuint>(200 * 48, 0xE0000000));
             glBindTexture(GL_TEXTURE_2D, target.depth);
             // With a pixel buffer bound, the null pointer is an offset of 0 into it. The buffer
             // is unbound afterwards, or the client pointers of later uploads would be taken for
             // offsets too.
             glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 200, 48, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, nullptr);
             glBindBuffer(GL_PIXEL_UNPACK_BUFFER, 0);
         }},
        {"idle upload",
         [&] {
             glFinish();
             UploadDepth(target.depth, Whole());
         }},
        {"upload by another context",
         [&] {
             // Both contexts finish their work before the switch, so that each sees what the other
             // has done to the shared texture.
             glFinish();
             MakeCurrent(other);
             UploadDepth(target.depth, Whole());
             glFinish();
             MakeCurrent(context, surface);
         }},
        {"clear by another context",
         [&] {
             glFinish();
             MakeCurrent(other);
             BindNewFramebuffer();
             glFramebufferTexture(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, target.depth, 0);
             glClear(GL_DEPTH_BUFFER_BIT);
             glFinish();
             MakeCurrent(context, surface);
         }},
        {"draw by another name",
         [&] {
             // The image makes the texture's storage available as a renderbuffer, so the same
             // memory is drawn to under a second GL object.
             const EGLImageKHR image = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                         EGLClientBuffer(uintptr_t(target.depth)), nullptr);
             glBindRenderbuffer(GL_RENDERBUFFER, Gen(glGenRenderbuffers));
             glEGLImageTargetRenderbufferStorageOES(GL_RENDERBUFFER, image);
             const GLint name = Integer(GL_RENDERBUFFER_BINDING);
             NewFramebuffer(NewTexture(setup.width, setup.height));
             glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, name);
             // The draw at 0.8 lands at 0.9 in the buffer, behind the red at 0.25. GL_LESS would
             // reject it and leave the old depth in place.
             glDepthFunc(GL_ALWAYS);
             DrawRect(Whole(), kRed, 0.8f);
             glDepthFunc(GL_LESS);
             glBindFramebuffer(GL_FRAMEBUFFER, target.framebuffer);
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // The replacement comes once while the red draw may still be pending, and once after it
        // was submitted.
        for (bool flushed : {false, true}) {
            target = NewTarget();
            DrawRect(Whole(), kRed, kNear);
            if (flushed) glFlush();
            c.replace();
            DrawRect(Whole(), kGreen, kBetween);
            EXPECT_TRUE(PixelsAre(Whole(), kGreen)) << flushed;
            DrawRect(Whole(), kBlue, kFar);
            EXPECT_TRUE(PixelsAre(Whole(), kGreen)) << flushed;
        }
    }
}

// A later draw covers the first one, but doesn't make it void.
TEST_P(LowResDepthTest, KeepsFragmentsThatStillCount) {
    NewTarget();
    const GLuint counter = NewIndexedBuffer(GL_ATOMIC_COUNTER_BUFFER, 0, {0});
    const GLuint count = UseFragmentShader(R"(
        layout(early_fragment_tests) in;
        layout(binding = 0) uniform atomic_uint n;
        out vec4 color;
        void main() { atomicCounterIncrement(n); color = vec4(1); })");
    // The three draws go from far to near, so each passes the depth test at its time. If the last
    // one made the GPU skip the hidden ones, the query would report 0 and the counter would fall
    // short of 200 * 48 = 9600.
    const GLuint query = BeginNewQuery(GL_ANY_SAMPLES_PASSED);
    DrawRect(Whole(), kRed, kFar);
    glEndQuery(GL_ANY_SAMPLES_PASSED);
    glUseProgram(count);
    DrawQuad(kBetween);
    DrawRect(Whole(), kGreen, kNear);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
    EXPECT_EQ(QueryResult(query), 1u);
    glBindBuffer(GL_ATOMIC_COUNTER_BUFFER, counter);
    EXPECT_EQ(ReadBuffer<GLuint>(GL_ATOMIC_COUNTER_BUFFER, 1)[0], 200u * 48u);
}

// Blue stays in sight behind the second draw, and also where a third between them is hidden.
TEST_P(LowResDepthTest, KeepsWhatShowsThroughNearerDraws) {
    // Blue from the far draw plus green from the near one. Red never belongs in the picture, as
    // the third draw lies at 0.5 behind the near depth of 0.25.
    const Rgba kCyan = {0, 255, 255, 255};
    const struct {
        const char* name;
        std::function<void()> drawNear;
        Rgba expected;
    } cases[] = {
        {"blending", [&] { glEnable(GL_BLEND), DrawRect(Whole(), kGreen, kNear); }, kCyan},
        {"colour mask",
         [&] {
             glColorMask(false, true, false, false);
             DrawRect(Whole(), kGreen, kNear);
         },
         kCyan},
        {"early tests before a discard",
         [&] {
             // With early tests the depth is written before the shader runs, so the discard drops
             // only the colour. Blue stays visible while the buffer already holds the near depth,
             // which hides the third draw.
             UseFragmentShader(R"(
                 layout(early_fragment_tests) in;
                 out vec4 color;
                 void main() { if (gl_FragCoord.x > 0.0) discard; color = vec4(1); })");
             DrawQuad(kNear);
         },
         kBlue},
        {"framebuffer fetch",
         [&] {
             UseFragmentShader(R"(
                 #extension GL_EXT_shader_framebuffer_fetch : require
                 inout vec4 color;
                 void main() { color.g = 1.0; })");
             DrawQuad(kNear);
         },
         kCyan},
        {"advanced blending",
         [&] {
             UseFragmentShader(R"(
                 layout(blend_support_screen) out;
                 out vec4 color;
                 void main() { color = vec4(0, 1, 0, 1); })");
             glEnable(GL_BLEND);
             glBlendEquation(GL_SCREEN);
             DrawQuad(kNear);
         },
         kCyan},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        for (bool third : {false, true}) {
            NewTarget();
            // Adds source and destination, for the first case; it has no effect until a case
            // enables blending.
            glBlendFunc(GL_ONE, GL_ONE);
            DrawRect(Whole(), kBlue, kFar);
            c.drawNear();
            // Undoes whatever the case has set, so that the third draw and the next target start
            // from plain state.
            glDisable(GL_BLEND);
            glBlendEquation(GL_FUNC_ADD);
            glColorMask(true, true, true, true);
            if (third) DrawRect(Whole(), kRed, kBetween);
            EXPECT_TRUE(PixelsAre(Whole(), c.expected)) << third;
        }
    }
}

// The second draw leaves a colour buffer, or some samples, to the first.
TEST_P(LowResDepthTest, KeepsWhatNearerDrawsDoNotWrite) {
    NewTarget();
    const GLint framebuffer = Integer(GL_FRAMEBUFFER_BINDING);
    const GLuint second = NewTexture(setup.width, setup.height);
    glFramebufferTexture(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT1, second, 0);
    const GLenum both[] = {GL_COLOR_ATTACHMENT0, GL_COLOR_ATTACHMENT1};
    glDrawBuffers(2, both);
    UseFragmentShader(R"(
        layout(location = 0) out vec4 a;
        layout(location = 1) out vec4 b;
        void main() { a = b = vec4(0, 0, 1, 1); })");
    DrawQuad(kFar);
    // Now only the first attachment is written. The nearer green hides the blue there, but the
    // second attachment still needs the blue of the farther draw.
    glDrawBuffers(1, both);
    DrawRect(Whole(), kGreen, kNear);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
    glReadBuffer(GL_COLOR_ATTACHMENT1);
    EXPECT_TRUE(PixelsAre(Whole(), kBlue));

    NewTarget();
    DrawRect(Whole(), kBlue, kFar);
    // A fragment shader without outputs: the draw leaves a near depth but no colour, so the blue
    // behind it has to stay.
    glUseProgram(BuildProgram(kQuadVertexShader, "void main() {}"));
    DrawQuad(kNear);
    EXPECT_TRUE(PixelsAre(Whole(), kBlue));

    // Clipped on the left.
    NewTarget();
    // The clip distance is negative where x is, so only the right half from column 100 on gets red
    // and its near depth. Taking the whole quad for covered would reject the blue on the left.
    glUseProgram(BuildProgram(R"(
        #extension GL_EXT_clip_cull_distance : require
        in vec4 position;
        void main() { gl_Position = position; gl_ClipDistance[0] = position.x; })",
                              "out vec4 color; void main() { color = vec4(1, 0, 0, 1); }"));
    glEnable(GL_CLIP_DISTANCE0_EXT);
    DrawQuad(kNear);
    glDisable(GL_CLIP_DISTANCE0_EXT);
    DrawRect(Whole(), kBlue, kFar);
    EXPECT_TRUE(PixelsAre({100, 0, 100, 48}, kRed, kBlue));

    BindNewFramebuffer();
    Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, setup.width, setup.height, 4);
    Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, setup.width, setup.height, 4);
    glClear(GL_DEPTH_BUFFER_BIT);
    DrawRect(Whole(), kBlue, kFar);
    glEnable(GL_SAMPLE_MASK);
    // Mask 3 selects samples 0 and 1 of four. Green replaces blue in these two, and the resolve
    // averages them to 255 / 2, about 128, in both channels.
    glSampleMaski(0, 3);
    DrawRect(Whole(), kGreen, kNear);
    glDisable(GL_SAMPLE_MASK);
    // This framebuffer still has only its first attachment as draw buffer, so the resolve goes
    // there. Its read buffer was set to the second one above and has to be set back before the
    // check.
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffer);
    glBlitFramebuffer(0, 0, 200, 48, 0, 0, 200, 48, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glReadBuffer(GL_COLOR_ATTACHMENT0);
    EXPECT_TRUE(PixelsAre(Whole(), {0, 128, 128, 255}, 1));
}

// The layers of a texture share what is known of their buffers.
TEST_P(LowResDepthTest, LayersStayApart) {
    NewTarget();
    const GLuint layers = NewEmptyTexture(GL_TEXTURE_2D_ARRAY);
    glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, kDepthFormat, setup.width, setup.height, 2);
    const auto attach = [&](GLint layer) {
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, layers, 0, layer);
    };
    // Layer 1 gets 0.25, then layer 0 is cleared, to 0 in the second round as for a reversed depth
    // test. Whatever that did to the shared knowledge must not be applied to layer 1.
    for (const bool greater : {false, true}) {
        SCOPED_TRACE(greater);
        attach(1);
        glClear(GL_DEPTH_BUFFER_BIT);
        DrawRect(Whole(), kRed, kNear);
        attach(0);
        glClearDepthf(greater ? 0 : 1);
        glClear(GL_DEPTH_BUFFER_BIT);
        glClearDepthf(1);
        attach(1);
        if (greater) {
            // These depths are 0.05 and 0.15 in the buffer. Red passes GL_LESS against 0.25, and
            // green then passes GL_GREATER against 0.05.
            DrawRect({0, 0, 200, 24}, kRed, -0.9f);
            glDepthFunc(GL_GREATER);
            DrawRect({0, 0, 200, 24}, kGreen, -0.7f);
            glDepthFunc(GL_LESS);
            EXPECT_TRUE(PixelsAre({0, 0, 200, 24}, kGreen));
        }
        const std::vector<GLuint> far(200 * 48, 0xE0000000);
        // The offset of 1 selects layer 1, which now holds 0.875 everywhere. Clearing layer 0
        // afterwards must not bring back the old 0.25, or the blue at 0.5 would vanish.
        glTexSubImage3D(GL_TEXTURE_2D_ARRAY, 0, 0, 0, 1, 200, 48, 1, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT,
                        far.data());
        attach(0);
        glClear(GL_DEPTH_BUFFER_BIT);
        attach(1);
        DrawRect(Whole(), kBlue, kBetween);
        EXPECT_TRUE(PixelsAre(Whole(), kBlue));
    }
}

TEST_P(LowResDepthTest, LayersOfTwoThreadsStayApart) {
    const GLuint layers = NewEmptyTexture(GL_TEXTURE_2D_ARRAY);
    glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, kDepthFormat, setup.width, setup.height, 2);
    glFinish();
    // Used by both threads, so it works on whichever context is current there. Depth function and
    // clear value belong to the context, too.
    const auto clear = [&](GLint layer, GLfloat depth) {
        NewFramebuffer(NewTexture(setup.width, setup.height));
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, layers, 0, layer);
        glClearDepthf(depth);
        glClear(GL_DEPTH_BUFFER_BIT);
        glEnable(GL_DEPTH_TEST);
    };
    clear(0, 0);
    glFlush();
    glDepthFunc(GL_GREATER);
    DrawRect(Whole(), kRed);
    // Joined at once, so the threads never run side by side. But the red draw in layer 0 may still
    // be pending, with the opposite depth direction, while the other context clears layer 1 and
    // draws to it.
    std::thread([&] {
        MakeCurrent(NewContext(context), NewPbuffer(setup.width, setup.height));
        clear(1, 1);
        DrawRect(Whole(), kGreen);
        EXPECT_TRUE(PixelsAre(Whole(), kGreen));
        eglReleaseThread();
    }).join();
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
}

// A geometry shader can send a draw to any layer, while the buffer is that of one.
TEST_P(LowResDepthTest, LayersThatAShaderPicksStayApart) {
    const auto attachLayers = [&](GLenum point, GLenum format) {
        const GLuint layers = NewEmptyTexture(GL_TEXTURE_2D_ARRAY);
        glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, format, setup.width, setup.height, 2);
        // Attaches all layers at once. Draws without a geometry shader then go to layer 0, and
        // clears reach every layer.
        glFramebufferTexture(GL_FRAMEBUFFER, point, layers, 0);
        return layers;
    };
    BindNewFramebuffer();
    const GLuint colors = attachLayers(GL_COLOR_ATTACHMENT0, GL_RGBA8);
    attachLayers(GL_DEPTH_ATTACHMENT, kDepthFormat);
    const GLint layered = Integer(GL_FRAMEBUFFER_BINDING);
    const GLuint toSecond = BuildProgram({{GL_VERTEX_SHADER, kQuadVertexShader},
                                          {GL_GEOMETRY_SHADER, R"(
        layout(triangles) in;
        layout(triangle_strip, max_vertices = 3) out;
        void main() {
            for (int i = 0; i < 3; ++i) {
                gl_Layer = 1;
                gl_Position = gl_in[i].gl_Position;
                EmitVertex();
            }
        })"},
                                          {GL_FRAGMENT_SHADER, R"(
        out vec4 color;
        void main() { color = vec4(0, 1, 0, 1); })"}});
    glEnable(GL_DEPTH_TEST);
    for (const bool secondFirst : {false, true}) {
        glBindFramebuffer(GL_FRAMEBUFFER, layered);
        Clear(kBlack);
        glClear(GL_DEPTH_BUFFER_BIT);
        const auto drawSecond = [&](float z) { glUseProgram(toSecond), DrawQuad(z); };
        // Green at 0.25 in layer 1 must not hide the red at 0.5 in layer 0. In the other order
        // green at 0.75 lies behind that red, but its own layer still holds 1.
        if (secondFirst) drawSecond(kNear);
        DrawRect(Whole(), kRed, kBetween);
        if (!secondFirst) drawSecond(kFar);
        // A framebuffer of its own shows the layers one at a time; the layered one is bound again
        // at the top of the loop.
        BindNewFramebuffer();
        for (const GLint layer : {0, 1}) {
            glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, colors, 0, layer);
            EXPECT_TRUE(PixelsAre(Whole(), layer ? kGreen : kRed)) << secondFirst;
        }
    }
}

// The units of a polygon offset are those of the depth buffer, and of no other that was drawn to before.
TEST_P(LowResDepthTest, KnowsHowFarAPolygonOffsetMoves) {
    NewTarget(GL_DEPTH_COMPONENT32F);
    DrawRect(Whole(), kRed);
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
    NewTarget(GL_DEPTH_COMPONENT16);
    // A unit is about 1 / 65536 with 16 bits, so 0x3000 = 12288 units move red from 0.25 to about
    // 0.44. Green at -0.25 is 0.375 and has to pass. With the much finer units of another format
    // LRZ would expect red near 0.25 and reject it.
    glPolygonOffset(0, 0x3000);
    glEnable(GL_POLYGON_OFFSET_FILL);
    DrawRect(Whole(), kRed, kNear);
    glDisable(GL_POLYGON_OFFSET_FILL);
    DrawRect(Whole(), kGreen, kNear / 2);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

// Its blocks have other sizes with samples. The first use moves the levels of the texture together.
TEST_P(LowResDepthTest, SurvivesAnotherSampleCount) {
    const GLuint color = NewTexture(setup.width, setup.height);
    BindNewFramebuffer();
    GLuint depth;
    const auto attach = [&](GLsizei samples) {
        glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, color, 0,
                                             samples);
        glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, depth, 0,
                                             samples);
    };
    glEnable(GL_DEPTH_TEST);
    for (const GLsizei samples : {0, 4}) {
        depth = NewEmptyTexture(GL_TEXTURE_2D);
        glTexStorage2D(GL_TEXTURE_2D, 2, kDepthFormat, setup.width, setup.height);
        attach(samples);
        Clear(kBlack);
        glClear(GL_DEPTH_BUFFER_BIT);
        DrawRect({100, 0, 100, 48}, kRed, kNear);
        // Turns 0 samples into 4 and 4 into 0 on the same texture. What was learnt at the first
        // count must still let green pass on the left, and the real depth has to keep the red on
        // the right.
        attach(4 - samples);
        DrawRect(Whole(), kGreen, kFar);
        EXPECT_TRUE(PixelsAre({100, 0, 100, 48}, kRed, kGreen)) << samples;
    }
}

TEST_P(LowResDepthTest, FollowsATextureThatIsDefinedWhileAttached) {
    const auto define = [](GLsizei width, GLsizei height) {
        glTexImage2D(GL_TEXTURE_2D, 0, kDepthFormat, width, height, 0, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT,
                     nullptr);
    };
    glEnable(GL_DEPTH_TEST);
    for (const bool again : {false, true}) {
        const GLuint color = NewTexture(setup.width, setup.height), depth = NewEmptyTexture(GL_TEXTURE_2D);
        // Attached once without any storage and once with a small one. `define` works on the bound
        // texture, which is still `depth` as it was created last.
        if (again) define(16, 16);
        BindNewFramebuffer();
        for (const auto& [point, texture] :
             {std::pair{GL_COLOR_ATTACHMENT0, color}, {GL_DEPTH_ATTACHMENT, depth}})
            glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, point, GL_TEXTURE_2D, texture, 0, 4);
        // The attachment isn't renewed after this, so the framebuffer has to notice the new size
        // by itself.
        define(setup.width, setup.height);
        Clear(kBlack);
        glClear(GL_DEPTH_BUFFER_BIT);
        DrawRect({100, 0, 100, 48}, kRed, kNear);
        DrawRect(Whole(), kGreen, kFar);
        EXPECT_TRUE(PixelsAre({100, 0, 100, 48}, kRed, kGreen)) << again;
    }
}

TEST_P(LowResDepthTest, AClearStaysWholeWhenItsStreamRunsFull) {
    setup.settings["metaClearStreamChunkDwords"] = 1;  // so that each packet fills a chunk
    Restart();
    NewFramebuffer(NewTexture(setup.width, setup.height));
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER,
                              NewRenderbuffer(kDepthFormat, setup.width, setup.height));
    Clear(kBlack);
    glFinish();
    glClearDepthf(0.25f);
    glClear(GL_DEPTH_BUFFER_BIT);
    glEnable(GL_DEPTH_TEST);
    // Drawn at 0.5, behind the cleared 0.25, so it has to fail everywhere. Red would show where a
    // part of the clear got lost.
    DrawRect(Whole(), kRed);
    EXPECT_TRUE(PixelsAre(Whole(), kBlack));
}

// When the CPU clears the depth buffer, LRZ's own clear is all that the GPU does in front of the draw.
TEST_F(GlTest, DrawsWaitForTheClearOfLowResDepth) {
    Restart({.settings = {{"preferSwBltFlags", 2}}});
    glEnable(GL_DEPTH_TEST);
    glClearDepthf(0.25f);
    glClear(GL_DEPTH_BUFFER_BIT);
    // A depth of -0.8 is 0.1 in the buffer, in front of the cleared 0.25.
    DrawRect(Whole(), kGreen, -0.8f);
    glFinish();
}

TEST_P(LowResDepthTest, IsUnknownWhenItsClearWasLost) {
    const EGLContext other = NewContext(context);
    // The texture is used again once by another context and once by the one whose clear failed.
    for (const EGLContext next : {other, context}) {
        MakeCurrent(context, surface);
        const GLuint color = NewTexture(setup.width, setup.height), depth = NewEmptyTexture(GL_TEXTURE_2D);
        glTexStorage2D(GL_TEXTURE_2D, 1, kDepthFormat, setup.width, setup.height);
        const auto attach = [&] {
            NewFramebuffer(color);
            glFramebufferTexture(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, depth, 0);
            glEnable(GL_DEPTH_TEST);
        };
        attach();
        pvntest::FailSubmission(1);
        EXPECT_GL_ERROR((glClear(GL_DEPTH_BUFFER_BIT), glFinish()), GL_OUT_OF_MEMORY);
        if (next == other) {
            MakeCurrent(other);
            // A context that is first made current without a surface starts with an empty
            // viewport.
            glViewport(0, 0, setup.width, setup.height);
            // Framebuffers aren't shared, so the other context needs its own around the same
            // textures.
            attach();
        }
        DrawRect(Whole(), kRed);  // what this leaves is undefined
        glClear(GL_DEPTH_BUFFER_BIT);
        // It has the same depth as the red draw, so GL_LESS lets it through only if the clear in
        // between took effect, for LRZ as well as for the buffer.
        DrawRect(Whole(), kGreen);
        EXPECT_TRUE(PixelsAre(Whole(), kGreen));
    }
}

INSTANTIATE_FOR_WAYS(LowResDepthTest, RenderModes());

}  // namespace
