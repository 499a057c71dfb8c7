// Clears and draws reach the images that are attached, whatever happens to those in between.

#include <functional>

#include "tests/driver/images/imagetest.h"

namespace {

using Attachments = RenderedImageTest;

constexpr GLenum kFb = GL_FRAMEBUFFER, kColor0 = GL_COLOR_ATTACHMENT0;
// Covers columns 9 to 28 and rows 5 to 34. It lies strictly inside a target of 64 by 64, so pixels
// remain on all sides to show a draw that reaches too far.
constexpr GlRect kRect = {9, 5, 20, 30};

TEST_P(Attachments, EachImageOfATextureIsATargetOfItsOwn) {
    const Rgba colors[] = {kRed, kGreen, kBlue, kYellow};
    BindNewFramebuffer();
    for (const GLenum target :
         {GL_TEXTURE_2D_ARRAY, GL_TEXTURE_3D, GL_TEXTURE_CUBE_MAP, GL_TEXTURE_CUBE_MAP_ARRAY}) {
        const GLuint texture = BindNewTexture(target);
        // With 12 layers the cube map array consists of two cubes, and level 1 of the 3D texture
        // still has 6 slices, which makes layer 5 its last.
        target == GL_TEXTURE_CUBE_MAP ? glTexStorage2D(target, 2, GL_RGBA8, 128, 128)
                                      : glTexStorage3D(target, 2, GL_RGBA8, 128, 128, 12);
        const auto attach = [&](int image) {
            // Images 0 to 3 are level 0 of layer 1, level 1 of layer 1, level 0 of layer 5 and
            // level 1 of layer 5. Level 1 measures 64 by 64.
            glFramebufferTextureLayer(kFb, kColor0, texture, image % 2, 1 + image / 2 * 4);
        };
        // All four are drawn before the first is checked, so that an image that overlaps another
        // in memory would spoil it. Image 0 gets yellow on red and image 3 red on yellow, hence no
        // two look the same.
        for (int image = 0; image < 4; ++image) {
            attach(image);
            Clear(colors[image]);
            DrawRect(kRect, colors[3 - image]);
        }
        for (int image = 0; image < 4; ++image) {
            attach(image);
            EXPECT_TRUE(PixelsAre(kRect, colors[3 - image], colors[image])) << target << " image " << image;
        }
    }
}

TEST_P(Attachments, BufferClearsHaveTheTypeOfTheirBuffer) {
    NewFramebuffer(NewTexture(64, 64, nullptr, GL_RGBA16F));
    AttachTexture(GL_COLOR_ATTACHMENT1, NewTexture(64, 64, nullptr, GL_RGBA16I));
    AttachRenderbuffer(GL_COLOR_ATTACHMENT3, NewRenderbuffer(GL_RGBA32UI, 64, 64));
    // In ES the draw buffer i can be only colour attachment i or nothing, so the gap at attachment
    // 2 needs a GL_NONE.
    const GLenum buffers[] = {kColor0, GL_COLOR_ATTACHMENT1, GL_NONE, GL_COLOR_ATTACHMENT3};
    glDrawBuffers(4, buffers);
    // The values tell a wrong conversion: -2 and 8 would not survive clamping to 0 to 1, -300
    // needs a sign, and 0xF0000001 fits neither a signed integer nor the precision of a float.
    const std::array<GLfloat, 4> floats = {-2, 0.5f, 8, 1};
    const std::array<GLint, 4> ints = {-300, 2, 3, 4};
    const std::array<GLuint, 4> uints = {0xF0000001, 2, 3, 4};
    glClearBufferfv(GL_COLOR, 0, floats.data());
    glClearBufferiv(GL_COLOR, 1, ints.data());
    // The index counts draw buffers, including the one that is GL_NONE, so attachment 3 is index
    // 3.
    glClearBufferuiv(GL_COLOR, 3, uints.data());
    const auto check = [](GLenum buffer, GLenum format, GLenum type, auto expected) {
        // The type of the expected array decides the type of the pixel, and so what glReadPixels
        // writes must match format and type.
        decltype(expected) pixel = {};
        glReadBuffer(buffer);
        glReadPixels(40, 50, 1, 1, format, type, pixel.data());
        EXPECT_EQ(pixel, expected);
    };
    check(kColor0, GL_RGBA, GL_FLOAT, floats);
    check(GL_COLOR_ATTACHMENT1, GL_RGBA_INTEGER, GL_INT, ints);
    check(GL_COLOR_ATTACHMENT3, GL_RGBA_INTEGER, GL_UNSIGNED_INT, uints);
}

TEST_P(Attachments, ADepthBeyondTheFarPlaneHidesNothing) {
    const float beyond = 2.5f, farPlane = 1;
    // Once the whole depth buffer is cleared, and once just the part that the draw covers. The
    // scissor is what tells the two apart.
    for (const GlRect& cleared : {GlRect{0, 0, 64, 64}, kRect}) {
        NewFramebuffer(NewTexture(64, 64));
        AttachRenderbuffer(GL_DEPTH_ATTACHMENT, NewRenderbuffer(GL_DEPTH_COMPONENT32F, 64, 64));
        Clear(kBlue);
        glEnable(GL_SCISSOR_TEST);
        glScissor(cleared.x, cleared.y, cleared.width, cleared.height);
        // A floating-point depth buffer can hold 2.5 as it is.
        glClearBufferfv(GL_DEPTH, 0, &beyond);
        glDisable(GL_SCISSOR_TEST);
        glEnable(GL_DEPTH_TEST);
        // The default comparison is GL_LESS, so a draw at depth 1 passes only where the buffer
        // holds more than 1. Had the clear been clamped to 1, the red would be missing.
        DrawRect(kRect, kRed, farPlane);
        EXPECT_TRUE(PixelsAre(kRect, kRed, kBlue));
    }
}

// Then the LRZ buffer needs no pixels.
TEST_P(Attachments, AFixedPointDepthBeyondTheFarPlaneIsClearedAsFast) {
    NewFramebuffer(NewTexture(64, 64));
    AttachRenderbuffer(GL_DEPTH_ATTACHMENT, NewRenderbuffer(GL_DEPTH_COMPONENT24, 64, 64));
    // Finishes and discards the traffic of earlier work first, so that the number covers just this
    // clear and the draw behind it. The second glFinish makes sure that both have run before they
    // are counted.
    const auto bytesClearedTo = [this](float depth) {
        glFinish();
        pvntest::TakeTraffic();
        glClearBufferfv(GL_DEPTH, 0, &depth);
        glEnable(GL_DEPTH_TEST);
        DrawRect(kRect, kRed);
        glFinish();
        return pvntest::TakeTraffic().cleared;
    };
    // The result is dropped, so what is needed only for the first use of the buffers does not
    // enter the comparison.
    bytesClearedTo(1);
    // A fixed-point buffer clamps 2.5 to 1, so both calls store the same depth and have to clear
    // equally many bytes.
    EXPECT_EQ(bytesClearedTo(2.5f), bytesClearedTo(1));
}

// The only ones that an ES 2 application has, whose formats have no sizes.
TEST_P(Attachments, HalfFloatTexturesHoldWhatIsDrawn) {
    using Color = std::array<float, 4>;
    // Reads the same pixel twice, as floats and in the format and type that the implementation
    // prefers. The latter has to be half floats: 0x4200 has the exponent 16 - 15 = 1 and the
    // fraction 0.5, which is 1.5 * 2 = 3.
    const auto read = [] {
        Color color = {};
        glReadPixels(12, 12, 1, 1, GL_RGBA, GL_FLOAT, &color);
        uint16_t halves[4] = {};
        glReadPixels(12, 12, 1, 1, GLenum(Integer(GL_IMPLEMENTATION_COLOR_READ_FORMAT)),
                     GLenum(Integer(GL_IMPLEMENTATION_COLOR_READ_TYPE)), halves);
        EXPECT_EQ(halves[0], 0x4200);  // 3
        return color;
    };
    for (const GLenum format : {GL_RGBA, GL_RGB}) {
        for (const GLenum target : {GL_TEXTURE_2D, GL_TEXTURE_CUBE_MAP}) {
            const GLuint texture = BindNewTexture(target);
            const bool isCube = target == GL_TEXTURE_CUBE_MAP;
            const GLenum face = isCube ? GL_TEXTURE_CUBE_MAP_POSITIVE_X : GL_TEXTURE_2D;
            // Seven levels lead from 64 down to 64 >> 6 = 1, a full chain, and a cube gets it for
            // all six faces, as the texture is not complete otherwise.
            for (int level = 0; level < 7; ++level) {
                for (int i = 0; i < (isCube ? 6 : 1); ++i) {
                    glTexImage2D(face + i, level, GLint(format), 64 >> level, 64 >> level, 0, format,
                                 GL_HALF_FLOAT_OES, nullptr);
                }
            }
            // The clear and the blended draw add up to this: 2 + 1, 2.5 + 0, 0.5 + 0.5 and 0.5 +
            // 0.25. Three is out of reach if either is clamped to 1. GL_RGB stores no alpha, which
            // then reads as 1.
            const Color expected = {3, 2.5f, 1, format == GL_RGB ? 1 : 0.75f};
            const GLuint framebuffer = BindNewFramebuffer();
            // First the base level of the first face, then level 1, for a cube that of the fifth
            // face. Level 1 is 32 wide, so the pixel at (12, 12) that read() takes exists in both.
            for (const auto& [side, level] : {std::pair(0u, 0), {isCube ? 4u : 0u, 1}}) {
                SCOPED_TRACE(testing::Message() << std::hex << format << " " << face + side << " " << level);
                glFramebufferTexture2D(kFb, kColor0, face + side, texture, level);
                ASSERT_EQ(glCheckFramebufferStatus(kFb), GLenum(GL_FRAMEBUFFER_COMPLETE));
                glClearColor(2, 2.5f, 0.5f, 0.5f);
                glClear(GL_COLOR_BUFFER_BIT);
                UseFragmentShader("out vec4 o; void main() { o = vec4(1, 0, 0.5, 0.25); }");
                glEnable(GL_BLEND);
                // Source and destination are added without weights, so the result depends on what
                // the clear has stored.
                glBlendFunc(GL_ONE, GL_ONE);
                DrawQuad();
                glDisable(GL_BLEND);
                EXPECT_EQ(read(), expected);
            }
            // Filters level 0 into the levels below it. For the cube, level 1 of this face has not
            // been drawn before, so its colour can come only from here. For the 2D texture it
            // replaces an equal one.
            glBindTexture(target, texture);
            glGenerateMipmap(target);
            glFramebufferTexture2D(kFb, kColor0, face, texture, 1);
            EXPECT_EQ(read(), expected);

            const GLuint copy = BindNewTexture(GL_TEXTURE_2D);
            // The source is still level 1, and 16 by 16 pixels of it are enough to contain (12,
            // 12).
            glCopyTexImage2D(GL_TEXTURE_2D, 0, format, 0, 0, 16, 16, 0);
            AttachTexture(kColor0, copy);
            EXPECT_EQ(read(), expected) << "copied";
            // Deleting the bound framebuffer puts the binding back to 0.
            glDeleteFramebuffers(1, &framebuffer);
        }
    }
}

TEST_P(Attachments, ACopyWithoutASizeKeepsTheFloatsOfTheReadBuffer) {
    const auto read = [] {
        std::array<float, 4> color = {};
        glReadPixels(12, 12, 1, 1, GL_RGBA, GL_FLOAT, &color);
        return color;
    };
    // Fetches texel (12, 12) for every pixel without filtering, so the draw passes on the very
    // floats that the copy holds.
    UseFragmentShader(
        "uniform sampler2D source; out vec4 o; void main() { o = texelFetch(source, ivec2(12), 0); }");
    BindNewFramebuffer();
    for (const auto& [sized, unsized] : {std::pair(GL_RGBA16F, GL_RGBA),
                                         {GL_RGBA16F, GL_RGB},
                                         {GL_RGBA32F, GL_RGBA},
                                         {GL_RG16F, GL_RG},
                                         {GL_R32F, GL_RED},
                                         {GL_R11F_G11F_B10F, GL_RGB}}) {
        AttachTexture(kColor0, NewTexture(64, 64, nullptr, GLenum(sized)));
        // Each number is exact in all the formats of the list, even in the short floats of
        // GL_R11F_G11F_B10F. Alpha is 1 because a copy to GL_RGB loses it and then reads as 1.
        const float color[] = {3, 2.5f, 0.25f, 1};
        glClearBufferfv(GL_COLOR, 0, color);
        // Read back and not taken from the array, since channels that the format lacks come back
        // as 0, for GL_R32F as (3, 0, 0, 1).
        const auto expected = read();
        const GLuint copy = NewEmptyTexture(GL_TEXTURE_2D);
        glCopyTexImage2D(GL_TEXTURE_2D, 0, GLenum(unsized), 0, 0, 64, 64, 0);
        // The target has full floats, so that drawing into it neither rounds nor clamps what was
        // sampled.
        AttachTexture(kColor0, NewTexture(64, 64, nullptr, GL_RGBA32F));
        // Creating the target has bound it to the texture unit. Without this the draw would sample
        // the image that it renders to.
        glBindTexture(GL_TEXTURE_2D, copy);
        DrawQuad();
        EXPECT_EQ(read(), expected) << std::hex << sized;
    }
}

TEST_P(Attachments, DepthAndStencilWorkInEveryFormat) {
    struct Case {
        GLenum point, format;
    };
    for (const Case& c : std::initializer_list<Case>{
             {GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT16},
             {GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24},
             {GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT32F},
             {GL_DEPTH_ATTACHMENT, GL_DEPTH32F_STENCIL8},
             {GL_STENCIL_ATTACHMENT, GL_STENCIL_INDEX8},
             {GL_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8},
             {GL_STENCIL_ATTACHMENT, GL_DEPTH32F_STENCIL8},
             {GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8},
             {GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH32F_STENCIL8},
         }) {
        NewFramebuffer(NewTexture(64, 64));
        AttachRenderbuffer(c.point, NewRenderbuffer(c.format, 64, 64));
        glEnable(GL_DEPTH_TEST);
        glEnable(GL_STENCIL_TEST);
        // Passes where the stencil is not yet 1, and GL_REPLACE then writes the 1. After the clear
        // to 0 each pixel can thus be drawn once.
        glStencilFunc(GL_NOTEQUAL, 1, 0xFF);
        glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
        glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        DrawRect(kRect, kRed, -0.5f);
        // Submits the first draw by itself, so that depth and stencil have to be kept for the
        // second.
        glFlush();
        // With depth alone the green lies behind the red and is hidden by it. With a stencil it
        // lies in front of the red, so the depth test would let it pass and only the stencil keeps
        // it out. A test whose buffer is not attached lets everything pass.
        DrawRect(Whole(), kGreen, c.point == GL_DEPTH_ATTACHMENT ? 0.5f : -0.75f);
        EXPECT_TRUE(PixelsAre(kRect, kRed, kGreen)) << c.point << " " << c.format;
    }
}

// Depth and stencil have no memory until a draw uses them.
TEST_P(Attachments, ATestMayBeEnabledWhileAnotherFramebufferIsBound) {
    for (const GLenum test : {GL_DEPTH_TEST, GL_STENCIL_TEST}) {
        const GLuint framebuffer = NewFramebuffer(NewTexture(64, 64));
        AttachRenderbuffer(GL_DEPTH_STENCIL_ATTACHMENT, NewRenderbuffer(GL_DEPTH24_STENCIL8, 64, 64));
        // Both tests are disabled here as well, so the blue draw uses neither depth nor stencil.
        glDepthMask(GL_FALSE);
        DrawRect(Whole(), kBlue);
        glBindFramebuffer(kFb, 0);
        // The test is enabled while the default framebuffer is bound, so the state has to be
        // applied to the other one when that is bound again.
        glEnable(test);
        glDepthMask(GL_TRUE);
        glBindFramebuffer(kFb, framebuffer);

        // No clear precedes this, so the contents are undefined. A draw over the whole area that
        // passes in any case gives each pixel a stencil of 0 and, with the depth test, a depth.
        glDepthFunc(GL_ALWAYS);
        glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
        glStencilFunc(GL_ALWAYS, 0, 0xFF);
        DrawRect(Whole(), kBlue, 0.5f);
        glStencilFunc(GL_ALWAYS, 1, 0xFF);
        DrawRect(kRect, kRed, -0.5f);
        glFlush();
        glDepthFunc(GL_LESS);
        glStencilFunc(GL_NOTEQUAL, 1, 0xFF);
        // Depth 0 is behind the red at -0.5 but in front of the blue at 0.5, and the stencil is 1
        // just under the red. So either test alone gives the same picture.
        DrawRect(Whole(), kGreen, 0);
        EXPECT_TRUE(PixelsAre(kRect, kRed, kGreen)) << test;
        glDisable(test);
    }
}

TEST_P(Attachments, StencilNeedsNeitherDepthNorAClear) {
    // Draws blue with stencil 0 over everything, red with 1 over the rectangle, and green where it
    // is not 1. The first draw stands in for the clear, and the depth test is never enabled.
    const auto check = [&](GLenum format) {
        glEnable(GL_STENCIL_TEST);
        glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
        glStencilFunc(GL_ALWAYS, 0, 0xFF);
        DrawRect(Whole(), kBlue);
        glStencilFunc(GL_ALWAYS, 1, 0xFF);
        DrawRect(kRect, kRed);
        glStencilFunc(GL_NOTEQUAL, 1, 0xFF);
        DrawRect(Whole(), kGreen);
        EXPECT_TRUE(PixelsAre(kRect, kRed, kGreen)) << std::hex << format;
        glDisable(GL_STENCIL_TEST);
    };
    for (const GLenum format : {GL_STENCIL_INDEX8, GL_DEPTH24_STENCIL8, GL_DEPTH32F_STENCIL8}) {
        NewFramebuffer(NewTexture(64, 64));
        AttachRenderbuffer(GL_STENCIL_ATTACHMENT, NewRenderbuffer(format, 64, 64));
        check(format);
    }
    const EGLint wanted[] = {EGL_SURFACE_TYPE, EGL_PBUFFER_BIT, EGL_STENCIL_SIZE, 8, EGL_NONE};
    EGLint count, depth;
    eglChooseConfig(display, wanted, &config, 1, &count);
    eglGetConfigAttrib(display, config, EGL_DEPTH_SIZE, &depth);
    // The rest of the test means something only if the chosen config really has a stencil without
    // depth.
    EXPECT_EQ(depth, 0);
    eglGetConfigAttrib(display, config, EGL_CONFIG_ID, &setup.configId);
    // The config is used for a new context, so the check that follows starts from default state
    // and draws to the surface itself. Its format is given as 0, for the message.
    Restart();
    check(0);
}

// An image among others moves when the first draw that uses it gives all of them memory.
TEST_P(Attachments, DepthOfALevelOrLayerMayGetItsMemoryLate) {
    const auto invalidate = [] {
        const GLenum points[] = {GL_DEPTH_ATTACHMENT, GL_STENCIL_ATTACHMENT};
        glInvalidateFramebuffer(kFb, 2, points);
    };
    const auto query = [] { QueryAround(GL_ANY_SAMPLES_PASSED, [] {}); };
    const auto draw = [this] { DrawRect(Whole(), kYellow); };
    // What happens to the framebuffer before depth is first used: its contents are given up, a
    // query runs around nothing, or a draw leaves depth alone.
    const std::function<void()> beginnings[] = {invalidate, query, draw};
    for (const GLenum format : {GL_DEPTH_COMPONENT16, GL_DEPTH24_STENCIL8, GL_DEPTH32F_STENCIL8}) {
        const bool hasStencil = format != GL_DEPTH_COMPONENT16;
        // i / 2 chooses the beginning and i % 2 the level, so i = 5 is a draw with level 1
        // attached.
        for (int i = 0; i < 6; ++i) {
            // Undoes what the previous round has left enabled, so that the beginning below does
            // not touch depth.
            glDisable(GL_DEPTH_TEST);
            glDepthMask(GL_FALSE);
            DrawRect(Whole(), kBlue);
            NewFramebuffer(NewTexture(64, 64));
            const GLuint texture = BindNewTexture(GL_TEXTURE_2D_ARRAY);
            const int level = i % 2;
            // The base grows with the level, 64 or 128, so the attached level has 64 by 64 pixels
            // either way. Layer 1 of 3 has neighbours on both sides.
            glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1 + level, format, 64 << level, 64 << level, 3);
            glFramebufferTextureLayer(kFb, hasStencil ? GL_DEPTH_STENCIL_ATTACHMENT : GL_DEPTH_ATTACHMENT,
                                      texture, level, 1);
            beginnings[i / 2]();

            glDepthMask(GL_TRUE);
            glEnable(GL_DEPTH_TEST);
            // GL_DEPTH_COMPONENT16 goes without the stencil test, and the depths of the draws are
            // chosen to give the same result by themselves.
            if (hasStencil) glEnable(GL_STENCIL_TEST);
            glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
            glStencilFunc(GL_ALWAYS, 1, 0xFF);
            glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
            DrawRect(kRect, kRed, -0.5f);
            glFlush();
            // Under the red at -0.5 this fails the depth test, and the stencil keeps its 1.
            // Everywhere else it passes and writes depth 0 and stencil 1.
            DrawRect(Whole(), kGreen, 0);
            glStencilFunc(GL_EQUAL, 1, 0xFF);
            // The stencil is 1 everywhere now, so depth decides: -0.25 is in front of the green at
            // 0 but behind the red at -0.5. Green in the result would mean that the stencil was
            // lost.
            DrawRect(Whole(), kBlue, -0.25f);
            EXPECT_TRUE(PixelsAre(kRect, kRed, kBlue)) << std::hex << format << " " << i;
            glDisable(GL_STENCIL_TEST);
        }
    }
}

TEST_P(Attachments, DrawsDoWithoutAnUnusedStencilBufferThatIsGone) {
    NewFramebuffer(NewTexture(64, 64));
    AttachRenderbuffer(GL_DEPTH_STENCIL_ATTACHMENT, NewRenderbuffer(GL_DEPTH32F_STENCIL8, 64, 64));
    glDepthMask(GL_FALSE);
    DrawRect(Whole(), kGreen);
    // The pixels are read only after the buffer is detached, so the draw has to come out right
    // without it.
    AttachRenderbuffer(GL_DEPTH_STENCIL_ATTACHMENT, 0);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

// The depth buffer of the surface has no memory yet.
TEST_P(Attachments, AClearComesBehindTheFirstDraw) {
    glEnable(GL_DEPTH_TEST);
    glDepthFunc(GL_ALWAYS);
    DrawRect(Whole(), kRed, -0.5f);
    // Resets the depth to 1. If this were carried out ahead of the red draw, the green would be
    // tested against the -0.5 of the red.
    glClear(GL_DEPTH_BUFFER_BIT);
    glDepthFunc(GL_LESS);
    DrawRect(Whole(), kGreen);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

TEST_P(Attachments, RenderingFollowsNewStorage) {
    const GLuint texture = BindNewTexture(GL_TEXTURE_2D);
    const auto specify = [](int size) {
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     std::vector(size * size, kBlue).data());
    };
    // The texture starts as the smaller attachment, 16 against the 32 of the depth buffer.
    // Rendering reaches only as far as all attachments do.
    specify(16);
    const GLuint framebuffer = NewFramebuffer(texture);
    AttachRenderbuffer(GL_DEPTH_ATTACHMENT, NewRenderbuffer(GL_DEPTH_COMPONENT16, 32, 32));
    glEnable(GL_DEPTH_TEST);
    // New storage has undefined contents, so the depth test must not depend on them. Depth is
    // still written, which keeps the buffer in use.
    glDepthFunc(GL_ALWAYS);
    DrawRect(Whole(), kRed);

    // The depth buffer is the smallest attachment now.
    specify(64);
    DrawRect(Whole(), kGreen);
    glBindFramebuffer(kFb, 0);
    // The depth buffer grows while another framebuffer is bound. The green draw came before that
    // and must still end at 32, with the uploaded blue around it.
    glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH_COMPONENT24, 64, 64);
    glBindFramebuffer(kFb, framebuffer);
    EXPECT_TRUE(PixelsAre({0, 0, 32, 32}, kGreen, kBlue));

    DrawRect(Whole(), kRed);
    glBindFramebuffer(kFb, 0);
    // Same size but another format, and again behind the back of the framebuffer. The red goes
    // with the old storage. Blue and yellow have channels of just 0 and 255, which GL_RGB565 keeps
    // exactly.
    glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGB565, 64, 64);
    glBindFramebuffer(kFb, framebuffer);
    Clear(kBlue);
    DrawRect(kRect, kYellow);
    EXPECT_TRUE(PixelsAre(kRect, kYellow, kBlue));
}

TEST_P(Attachments, AnUploadComesBetweenTheDrawsAroundIt) {
    NewFramebuffer(NewTexture(64, 64));
    DrawRect(Whole(), kBlue);
    // Columns 0 to 15 show whether the upload came after the first draw, as they would be blue
    // otherwise. Columns 16 to 31 show whether it came before the second, as they would be red
    // otherwise.
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 32, 64, GL_RGBA, GL_UNSIGNED_BYTE,
                    std::vector(32 * 64, kRed).data());
    DrawRect({16, 0, 16, 64}, kBlue);
    EXPECT_TRUE(PixelsAre({0, 0, 16, 64}, kRed, kBlue));
}

TEST_P(Attachments, InvalidationSparesWhatItDoesNotName) {
    NewFramebuffer(NewTexture(64, 64, Pattern(64, 64).data()));
    // The rectangle starts below the image, and 32 + 0x7FFFFFFF does not fit an int, so it has to
    // be clipped without overflow. What remains is the right half, which is undefined until the
    // red covers it.
    glInvalidateSubFramebuffer(kFb, 1, &kColor0, 32, -5, 0x7FFFFFFF, 0x7FFFFFFF);
    DrawRect({32, 0, 32, 64}, kRed);
    EXPECT_TRUE(PixelsMatch(64, 64, [](int x, int y) { return x < 32 ? PatternAt(x, y) : kRed; }));

    // Gives up the whole image. The upload that follows defines it anew and must not be dropped
    // along with the old contents.
    glInvalidateFramebuffer(kFb, 1, &kColor0);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 64, 64, GL_RGBA, GL_UNSIGNED_BYTE,
                    std::vector(64 * 64, kBlue).data());
    DrawRect(kRect, kGreen);
    EXPECT_TRUE(PixelsAre(kRect, kGreen, kBlue));
}

// The edge of the quad runs through the middle of column 32.
TEST_P(Attachments, SamplesAreResolvedWhereverTheyAreKept) {
    // Odd values are the kinds whose samples exist only while rendering, with an image that keeps
    // one value per pixel. kLateTexture is 5 and not 4 to be one of them, as kind % 2 decides how
    // the renderbuffers are made.
    enum Kind { kRenderbuffer, kImplicitRenderbuffer, kTexture, kImplicitTexture, kLateTexture = 5 };
    const GLuint resolved = NewFramebuffer(NewTexture(64, 64));
    for (const Kind kind : {kRenderbuffer, kImplicitRenderbuffer, kTexture, kImplicitTexture, kLateTexture}) {
        const GLuint framebuffer = BindNewFramebuffer();
        const auto attachRenderbuffer = [&](GLenum point, GLenum format) {
            AttachRenderbuffer(point, NewRenderbuffer(format, 64, 64, 4));
            // Replaces the storage of the renderbuffer just made by one with implicit samples, so
            // that depth and colour are of the same sort.
            if (kind % 2) glRenderbufferStorageMultisampleEXT(GL_RENDERBUFFER, 4, format, 64, 64);
        };
        if (kind == kTexture) {
            const GLuint texture = BindNewTexture(GL_TEXTURE_2D_MULTISAMPLE);
            glTexStorage2DMultisample(GL_TEXTURE_2D_MULTISAMPLE, 4, GL_RGBA8, 64, 64, true);
            glFramebufferTexture(kFb, kColor0, texture, 0);
        } else if (kind == kImplicitTexture) {
            glFramebufferTexture2DMultisampleEXT(kFb, kColor0, GL_TEXTURE_2D, NewTexture(64, 64), 0, 4);
        } else if (kind == kLateTexture) {
            const GLuint texture = BindNewTexture(GL_TEXTURE_2D);
            // The texture has no storage when it is attached. Size and format come with the next
            // call, and the framebuffer has to take them up.
            glFramebufferTexture2DMultisampleEXT(kFb, kColor0, GL_TEXTURE_2D, texture, 0, 4);
            glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 64, 64, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        } else {
            attachRenderbuffer(kColor0, GL_RGBA8);
        }
        attachRenderbuffer(GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8);

        Clear(kBlack);
        glClear(GL_DEPTH_BUFFER_BIT);
        glEnable(GL_DEPTH_TEST);
        UseFragmentShader("out vec4 color; void main() { color = vec4(1); }");
        // The right edge is at (1/64 + 1) / 2 * 64 = 32.5. Half of the samples in column 32 are
        // white, which resolves to 128.
        DrawQuad(-1, -1, 1.0f / 64, 1);
        // Splits the rendering in two. The red square shows up in the corner if the depth of the
        // samples does not outlast the split.
        glFlush();
        DrawRect({0, 0, 8, 8}, kRed, 0.5f);  // behind it

        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, resolved);
        glBlitFramebuffer(0, 0, 64, 64, 0, 0, 64, 64, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glBindFramebuffer(kFb, resolved);
        // Half of 255 is 127.5, and the tolerance of 1 leaves the direction of rounding open.
        EXPECT_TRUE(PixelsMatch(
            64, 64, [](int x, int) { return x < 32   ? kWhite
                                            : x > 32 ? kBlack
                                                     : Rgba{128, 128, 128, 255}; },
            1))
            << kind;
        glDeleteFramebuffers(1, &framebuffer);
    }
}

// The texture gives its pixels to the samples when a render pass begins, and gets them back when it ends.
TEST_P(Attachments, DispatchesTakeTurnsWithMultisampledDraws) {
    // Reads one texel and stores it with red and green exchanged, so red arrives as green. A
    // result thereby differs from its source.
    const GLuint program = BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 1) in;
        uniform sampler2D from;
        layout(binding = 0, rgba8) writeonly uniform highp image2D to;
        void main() { imageStore(to, ivec2(0), texelFetch(from, ivec2(0), 0).grba); })"}});
    const auto dispatch = [&](GLuint from, GLuint to) {
        glBindTexture(GL_TEXTURE_2D, from);
        glBindImageTexture(0, to, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
        glUseProgram(program);
        glDispatchCompute(1, 1, 1);
        // Without the barrier the store need not be visible to the draws that follow.
        glMemoryBarrier(GL_FRAMEBUFFER_BARRIER_BIT);
    };
    const GLuint red = NewTexture(1, 1, &kRed), copy = NewTexture(1, 1), target = NewTexture(64, 64);
    dispatch(red, target);  // the first store would move the texture
    BindNewFramebuffer();
    glFramebufferTexture2DMultisampleEXT(kFb, kColor0, GL_TEXTURE_2D, target, 0, 4);
    DrawRect({0, 0, 64, 64}, kRed);
    // glUniform1i applies to the current program, so it has to be in use before its sampler is
    // pointed at unit 3.
    glUseProgram(program);
    glUniform1i(glGetUniformLocation(program, "from"), 3);  // a unit that nothing has used yet
    glActiveTexture(GL_TEXTURE3);
    // Runs between two draws on the texture that it samples. It must find the red of the first,
    // which gives green. If it ran after the second, it would find blue, which the exchange leaves
    // blue.
    dispatch(target, copy);
    DrawRect({0, 0, 64, 64}, kBlue);
    // Stores green in pixel 0 after the blue draw. The white draw next to it starts another pass,
    // which must take the green over from the texture and bring it back.
    dispatch(red, target);
    DrawRect({1, 0, 1, 1}, kWhite);
    // Pixel 0 is from the dispatch, pixel 1 from the last draw and pixel 2 from the blue one
    // before.
    EXPECT_EQ(ReadPixels({0, 0, 3, 1}), (std::vector{kGreen, kWhite, kBlue}));
    NewFramebuffer(copy);
    EXPECT_EQ(ReadPixel(0, 0), kGreen);
}

// Too narrow for tiles, and within a query only bins can do the clear.
TEST_P(Attachments, ANarrowMultisampledTextureIsClearedBetweenDraws) {
    const GLuint texture = BindNewTexture(GL_TEXTURE_2D_MULTISAMPLE);
    glTexStorage2DMultisample(GL_TEXTURE_2D_MULTISAMPLE, 4, GL_R8, 5, 11, true);
    // GL_R8 like the source, because a multisampled image can be resolved only into the same
    // format. Green and blue read as 0 and alpha as 1, so the result can still equal kRed.
    const GLuint resolved = NewFramebuffer(NewTexture(5, 11, nullptr, GL_R8));
    BindNewFramebuffer();
    glFramebufferTexture(kFb, kColor0, texture, 0);
    AttachRenderbuffer(GL_DEPTH_ATTACHMENT, NewRenderbuffer(GL_DEPTH_COMPONENT16, 5, 11, 4));
    glViewport(0, 0, 5, 11);
    BeginNewQuery(GL_ANY_SAMPLES_PASSED);
    DrawRect({0, 0, 5, 11}, kRed);
    // Clears depth alone, so the red that was drawn before has to survive it.
    glClear(GL_DEPTH_BUFFER_BIT);
    glEndQuery(GL_ANY_SAMPLES_PASSED);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, resolved);
    glBlitFramebuffer(0, 0, 5, 11, 0, 0, 5, 11, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(kFb, resolved);
    EXPECT_TRUE(PixelsAre({0, 0, 5, 11}, kRed));
}

TEST_P(Attachments, AMultisampledRenderbufferCanBeResized) {
    const GLuint resolved = NewFramebuffer(NewTexture(64, 64));
    const GLuint framebuffer = BindNewFramebuffer();
    AttachRenderbuffer(kColor0, NewRenderbuffer(GL_RGBA8, 16, 16, 2));
    // The storage is replaced once while another framebuffer is bound and once while its own is.
    // Each turn has its own colour, so a picture left over from the first would not pass in the
    // second.
    for (const bool bound : {false, true}) {
        DrawRect(Whole(), kRed);
        glBindFramebuffer(kFb, bound ? framebuffer : resolved);
        // Goes from 16 by 16 with 2 samples to 64 by 64 with 4, and then to a width of 64 + 1 =
        // 65, so that the second storage differs from the first too. The red drawn before belongs
        // to the old storage and must not turn up.
        glRenderbufferStorageMultisample(GL_RENDERBUFFER, 4, GL_RGBA8, 64 + bound, 64);
        glBindFramebuffer(kFb, framebuffer);
        Clear(kBlue);
        DrawRect(kRect, bound ? kGreen : kYellow);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, resolved);
        glBlitFramebuffer(0, 0, 64, 64, 0, 0, 64, 64, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glBindFramebuffer(kFb, resolved);
        EXPECT_TRUE(PixelsAre(kRect, bound ? kGreen : kYellow, kBlue));
        glBindFramebuffer(kFb, framebuffer);
    }
}

// Without memory for the samples it goes on with what they resolve to.
TEST_P(Attachments, AnInterruptedPassGoesOnWithItsSamples) {
    const GLuint resolved = NewFramebuffer(NewTexture(64, 64));
    // The number is armed just for the flush. With 0 the allocations are left to succeed.
    for (unsigned failing : {0, 0, 1, 2}) {
        BindNewFramebuffer();
        AttachRenderbuffer(kColor0, NewRenderbuffer(GL_RGBA8, 64, 64, 4));
        Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, 64, 64, 4);
        glClearColor(1, 1, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);  // the flags of one may go ahead of the other
        glEnable(GL_SAMPLE_COVERAGE);
        // Half of the four samples turn red and the other two stay yellow. A pixel then holds two
        // different colours when the flush interrupts the pass.
        glSampleCoverage(0.5f, false);
        DrawRect(Whole(), kRed);
        pvntest::FailAllocation(failing);
        glFlush();
        // Disarms the failure and tells whether it has struck, since a number may lie beyond the
        // allocations that the flush makes.
        const bool hasFailed = pvntest::FailAllocation(0);
        // Inverted, the mask selects the two samples that the red has not touched.
        glSampleCoverage(0.5f, true);
        DrawRect(Whole(), kGreen);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, resolved);
        glBlitFramebuffer(0, 0, 64, 64, 0, 0, 64, 64, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glBindFramebuffer(kFb, resolved);
        // With its samples kept a pixel is two red and two green ones, (128, 128, 0). Otherwise
        // red and yellow have merged to (255, 128, 0) in all four, and green over two of them
        // gives (128, 191, 0). The latter is accepted only if an allocation has failed.
        EXPECT_TRUE(PixelsAre(Whole(), Rgba{128, 128, 0, 255}, 1) ||
                    (hasFailed && PixelsAre(Whole(), Rgba{128, 191, 0, 255}, 1)))
            << failing << " " << ReadPixel(1, 1);
    }
}

// Half of the samples are drawn, then the same image beside a second colour buffer, and then the other half.
TEST_P(Attachments, SamplesOutlastADrawBesideAnotherColorBuffer) {
    constexpr int kSide = 40;
    const GLuint resolved = NewFramebuffer(NewTexture(kSide, kSide));
    const GLuint alone = BindNewFramebuffer();
    const GLuint image = Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, kSide, kSide, 4);
    glViewport(0, 0, kSide, kSide);
    const auto drawSamples = [&](GLbitfield samples) {
        glEnable(GL_SAMPLE_MASK);
        glSampleMaski(0, samples);
        DrawRect({0, 0, kSide, kSide}, kWhite);
        // The mask must not stay on for the draw beside the second colour buffer, which writes all
        // samples.
        glDisable(GL_SAMPLE_MASK);
    };
    Clear(kTransparent);
    // 9 is binary 1001, samples 0 and 3. The later 6 is 0110, samples 1 and 2, so together they
    // cover all four without overlap.
    drawSamples(9);

    BindNewFramebuffer();
    // The same renderbuffer in a second framebuffer, so its samples have to be handed over there
    // and back.
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, image);
    Attach(GL_COLOR_ATTACHMENT1, GL_RGBA8, kSide, kSide, 4);
    const GLenum both[] = {GL_COLOR_ATTACHMENT0, GL_COLOR_ATTACHMENT1};
    glDrawBuffers(2, both);
    UseFragmentShader(
        "layout(location = 0) out vec4 a; layout(location = 1) out vec4 b;"
        "void main() { a = b = vec4(1); }");
    // Covers the lower left quarter only. In the rest of the image nothing but the two masked
    // draws makes it white.
    DrawQuad(-1, -1, 0, 0);

    glBindFramebuffer(GL_FRAMEBUFFER, alone);
    drawSamples(6);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, resolved);
    glBlitFramebuffer(0, 0, kSide, kSide, 0, 0, kSide, kSide, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, resolved);
    // If the samples had been averaged on the way, those of the first draw would hold a mixture
    // with the transparent clear, and the result would fall short of white.
    EXPECT_TRUE(PixelsAre({0, 0, kSide, kSide}, kWhite));
}

TEST_P(Attachments, AMultisampledPassGoesOnInATextureThatIsLargerThanItsDepth) {
    BindNewFramebuffer();
    const GLuint texture = NewTexture(64, 600, Pattern(64, 600).data());
    // The texture is 600 rows high but the depth buffer 64, so rendering is limited to 64 rows of
    // a much larger image.
    glFramebufferTexture2DMultisampleEXT(kFb, kColor0, GL_TEXTURE_2D, texture, 0, 4);
    AttachRenderbuffer(GL_DEPTH_ATTACHMENT, NewRenderbuffer(GL_DEPTH_COMPONENT16, 64, 64, 4));
    glRenderbufferStorageMultisampleEXT(GL_RENDERBUFFER, 4, GL_DEPTH_COMPONENT16, 64, 64);
    // Touches a single column. The others have to pass from the texture into the samples and back
    // without change, which works exactly as the four samples of a pixel are equal.
    DrawRect({0, 0, 1, 64}, kRed);
    EXPECT_TRUE(PixelsMatch(64, 64, [](int x, int y) { return x == 0 ? kRed : PatternAt(x, y); }));
}

TEST_P(Attachments, SampleCoverageLetsItsShareOfTheSamplesThrough) {
    BindNewFramebuffer();
    glFramebufferTexture2DMultisampleEXT(kFb, kColor0, GL_TEXTURE_2D, NewTexture(64, 64), 0, 4);
    Clear(kBlack);
    glEnable(GL_SAMPLE_COVERAGE);
    // A quarter of four samples is one, which becomes red. The inverted mask below gives the other
    // three to green, so the pixel resolves to 255 / 4 = 64 red and 255 * 3 / 4 = 191 green.
    glSampleCoverage(0.25f, false);
    DrawRect(Whole(), kRed);
    glSampleCoverage(0.25f, true);
    DrawRect(Whole(), kGreen);
    EXPECT_TRUE(PixelsAre(Whole(), Rgba{64, 191, 0, 255}, 1));
}

TEST_P(Attachments, EachViewHasItsOwnColorAndDepth) {
    // The view number goes to the fragment shader as a flat integer: view 0 paints red and view 1
    // green.
    const GLuint multiview = BuildProgram(
        R"(#version 320 es
        #extension GL_OVR_multiview2 : require
        layout(num_views = 2) in;
        layout(location = 0) in vec4 position;
        flat out int view;
        void main() { gl_Position = position; view = int(gl_ViewID_OVR); })",
        "flat in int view; out vec4 color; void main() { color = vec4(view == 0, view == 1, 0, 1); }");
    glEnable(GL_DEPTH_TEST);
    for (const GLenum format : {GL_DEPTH24_STENCIL8, GL_DEPTH_COMPONENT16}) {
        // The views are layers 1 and 2, then 0 and 1. Starting at 1 shows whether the first layer
        // is added to the number of the view.
        for (const int first : {1, 0}) {
            const GLuint color = NewLayers(GL_TEXTURE_2D_ARRAY, 64, 3),
                         depth = BindNewTexture(GL_TEXTURE_2D_ARRAY);
            glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, format, 64, 64, 3);
            BindNewFramebuffer();
            const auto attach = [&](int view, int count) {
                glFramebufferTextureMultiviewOVR(kFb, kColor0, color, 0, first + view, count);
                glFramebufferTextureMultiviewOVR(kFb, GL_DEPTH_ATTACHMENT, depth, 0, first + view, count);
            };
            // Prepares the layers one by one. Each gets a blue rectangle near the viewer, 32
            // columns further right for view 1, so a view that tests against the depth of the
            // other would leave its gap in the wrong place.
            for (int view = 0; view < 2; ++view) {
                attach(view, 1);
                glClear(GL_DEPTH_BUFFER_BIT);
                DrawRect({view * 32, 8, 16, 16}, kBlue, -0.5f);
            }
            attach(0, 2);
            glUseProgram(multiview);
            // One draw fills both layers, except where the blue is in front. It also covers the
            // colour that was never cleared.
            DrawQuad();
            for (int view = 0; view < 2; ++view) {
                attach(view, 1);
                EXPECT_TRUE(PixelsAre({view * 32, 8, 16, 16}, kBlue, view ? kGreen : kRed))
                    << format << ": view " << view << " from layer " << first;
            }
        }
    }
}

TEST_P(Attachments, EachViewFetchesItsOwnPixels) {
    const GLuint program = BuildProgram(
        R"(#version 320 es
        #extension GL_OVR_multiview2 : require
        layout(num_views = 2) in;
        layout(location = 0) in vec4 position;
        void main() { gl_Position = position; })",
        R"(#version 320 es
        #extension GL_EXT_shader_framebuffer_fetch : require
        inout highp vec4 o;
        void main() { o = o.brga; })");
    const GLuint color = NewLayers(GL_TEXTURE_2D_ARRAY, 64, 3);
    BindNewFramebuffer();
    for (int view = 0; view < 2; ++view) {
        glFramebufferTextureLayer(kFb, kColor0, color, 0, 1 + view);
        Clear(view ? kYellow : kRed);
    }
    // Both layers, 1 and 2, become the two views of a single draw.
    glFramebufferTextureMultiviewOVR(kFb, kColor0, color, 0, 1, 2);
    glUseProgram(program);
    DrawQuad();
    for (int view = 0; view < 2; ++view) {
        glFramebufferTextureLayer(kFb, kColor0, color, 0, 1 + view);
        EXPECT_TRUE(PixelsAre(Whole(), view ? Rgba{0, 255, 255, 255} : kGreen)) << view;
    }
}

TEST_P(Attachments, AClearOfALayeredFramebufferReachesEveryLayer) {
    for (const bool noError : {false, true}) {
        // The flag takes effect only with a new context, and a restart loses all objects, so the
        // framebuffer is made after it.
        setup.noError = noError;
        Restart();
        BindNewFramebuffer();
        for (const GLenum target : {GL_TEXTURE_2D_ARRAY, GL_TEXTURE_3D, GL_TEXTURE_CUBE_MAP}) {
            const GLuint texture = NewLayers(target, 64, 6);
            // Attaches all layers at once, in contrast to glFramebufferTextureLayer below, which
            // picks single ones for the check.
            glFramebufferTexture(kFb, kColor0, texture, 0);
            Clear(kBlue);
            DrawRect(kRect, kRed);  // without a geometry shader it goes to the first layer
            // The first layer, the second and the last of six. Beyond the first, the rectangle has
            // to be as blue as its surroundings.
            for (const int layer : {0, 1, 5}) {
                glFramebufferTextureLayer(kFb, kColor0, texture, 0, layer);
                EXPECT_TRUE(PixelsAre(kRect, layer ? kBlue : kRed, kBlue))
                    << target << " layer " << layer << " noError " << noError;
            }
        }
    }
}

TEST_P(Attachments, AFramebufferWithoutImagesHasTheSamplesThatItWasGiven) {
    // There is no image to look at, so the shader counts the samples that each fragment covers.
    // Where the two triangles of a quad share a pixel, each adds just its own, and the sum stays
    // exact.
    UseFragmentShader(R"(
        layout(std430, binding = 0) buffer Block { uint covered; };
        void main() { atomicAdd(covered, uint(bitCount(gl_SampleMaskIn[0]))); })");
    BindNewFramebuffer();
    glFramebufferParameteri(kFb, GL_FRAMEBUFFER_DEFAULT_WIDTH, 40);
    glFramebufferParameteri(kFb, GL_FRAMEBUFFER_DEFAULT_HEIGHT, 10);
    // Three samples are rounded up to four, while 0 and 2 are given as asked.
    for (const auto& [asked, given] : {std::pair{3, 4}, {0, 0}, {2, 2}}) {
        glFramebufferParameteri(kFb, GL_FRAMEBUFFER_DEFAULT_SAMPLES, asked);
        EXPECT_EQ(Integer(GL_SAMPLES), given);
        // A new buffer for each turn starts the count at 0.
        NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, {0});
        DrawQuad();
        // Makes the sum that the shader has written visible to the reading of the buffer.
        glMemoryBarrier(GL_BUFFER_UPDATE_BARRIER_BIT);
        // 40 * 10 = 400 pixels, times 4 for the first case. Without multisampling a fragment still
        // counts as one sample.
        EXPECT_EQ(ReadBuffer<GLuint>(GL_SHADER_STORAGE_BUFFER, 1)[0], 400u * std::max(given, 1));
    }
}

TEST_P(Attachments, UnitsNoticeWhatChangesInTheirTexturesAndSamplers) {
    const Rgba texels[] = {kRed, kGreen};
    NewTexture(2, 1, texels);
    // The coordinate 1.25 lies beyond the edge. Repeated it is 0.25, the centre of the red texel,
    // and clamped it ends in the second, green one. The wrap mode can thus be read from the
    // colour.
    UseFragmentShader(
        "uniform sampler2D image; out vec4 color; void main() { color = texture(image, vec2(1.25, 0.5)); }");
    const auto sampled = [] { return DrawQuad(), ReadPixel(1, 1); };
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_REPEAT);
    EXPECT_EQ(sampled(), kRed);
    // The texture is already bound and has been used, so the change has to reach the unit without
    // a new binding.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_SWIZZLE_B, GL_ONE);
    EXPECT_EQ(sampled(), (Rgba{255, 0, 255, 255}));
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_SWIZZLE_B, GL_BLUE);

    const GLuint sampler = Gen(glGenSamplers);
    // A new sampler repeats by default, so the colour stays red. Its default minification would
    // use mipmaps, however, which this texture does not have.
    glSamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glBindSampler(0, sampler);
    EXPECT_EQ(sampled(), kRed);
    glSamplerParameteri(sampler, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    EXPECT_EQ(sampled(), kGreen);
    // Replaces the second texel, the one that the clamping sampler reads.
    glTexSubImage2D(GL_TEXTURE_2D, 0, 1, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &kYellow);
    EXPECT_EQ(sampled(), kYellow);
    // Deleting a sampler also unbinds it from the unit. The parameters of the texture apply again,
    // and GL_REPEAT leads back to the first texel, which is still red.
    glDeleteSamplers(1, &sampler);
    EXPECT_EQ(sampled(), kRed);
}

INSTANTIATE_FOR_WAYS(Attachments, AlsoLate(RenderModes()));

}  // namespace
