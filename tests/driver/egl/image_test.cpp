/*
 * Exercises EGL images made from GL textures and renderbuffers, from fresh allocations and from
 * native buffers. Each test makes an image, binds it to a new texture, writes through one of the
 * names that share the pixels and reads through another, by sampling, framebuffer reads or a CPU
 * pointer. The helpers pass their results on through GL state: a texture made from an image stays
 * bound, and sampling then reads whatever is bound and moves drawing to framebuffer 0. The order
 * of binds therefore matters in the tests. Colours differ between steps, so a stale copy or a
 * wrong level, face or slice shows up as the wrong colour.
 */
#include <sys/eventfd.h>
#include <unistd.h>

#include <thread>

#include "eglfront.h"
#include "tests/harness/gates.h"
#include "tests/harness/gltest.h"
#include "ulx/format/ulxpixelformat.h"

// EGL images of all three kinds, as GL, the CPU and OpenCL see them.

namespace {

constexpr EGLint kRgba8888 = 0x3122, kNv12 = 0x31C2;

// The helpers don't destroy the images they make. A test that cares about the lifetime calls
// eglDestroyImageKHR itself.
class ImageTest : public GlTest {
protected:
    // Takes the attributes by value so that it can append the terminator. The name is a GL name, a
    // native buffer's pointer or 0, cast to what EGL expects.
    EGLImageKHR Create(EGLenum target, uintptr_t name, std::vector<EGLint> attributes = {}) {
        attributes.push_back(EGL_NONE);
        // A GL name means something only in a context, so these targets get the fixture's own one,
        // whichever is current. The other two targets take no context.
        const bool fromGl = target != EGL_NEW_IMAGE_TOVN && target != EGL_NATIVE_BUFFER_ANDROID;
        return eglCreateImageKHR(display, fromGl ? context : nullptr, target, EGLClientBuffer(name),
                                 attributes.data());
    }
    // The height is fixed at 32, so row 16 is the one that Sample hits. Extra attributes go in
    // front of the fixed ones.
    EGLImageKHR CreateNew(EGLint width, EGLint format, std::vector<EGLint> more = {}) {
        more.insert(more.end(), {EGL_WIDTH, width, EGL_HEIGHT, 32, EGL_IMAGE_FORMAT_TOVN, format});
        return Create(EGL_NEW_IMAGE_TOVN, 0, more);
    }
    // Leaves the new texture bound, and many callers rely on this to sample or upload right
    // afterwards.
    static GLuint TextureOf(EGLImageKHR image) {
        const GLuint texture = BindNewTexture(GL_TEXTURE_2D);
        glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
        // GL's default minification filter wants mipmaps, and a texture with the image as its
        // single level would be incomplete with it.
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
        return texture;
    }
    // Apart from Sample so that a test can submit the draw without waiting for its pixels. It
    // leaves framebuffer 0 bound, so a test that goes on rendering elsewhere has to bind its own
    // again.
    void DrawSample() {
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        UseFragmentShader("uniform sampler2D t; out vec4 o; void main() { o = texture(t, vec2(0.5)); }");
        DrawQuad();
    }
    // The colour in the middle of the bound texture.
    Rgba Sample() {
        DrawSample();
        return ReadPixel(0, 0);
    }
    // A failed query is recorded with the attribute in hex and gives 0, and the test goes on.
    EGLAttribKHR Query(EGLImageKHR image, EGLint attribute) {
        EGLAttribKHR value = 0;
        EXPECT_TRUE(egl.eglQueryImage64TOVN(display, image, attribute, &value)) << std::hex << attribute;
        return value;
    }

    const EGLULXIF_FUNCS& egl = *EglFrontDriver();
};

TEST_F(ImageTest, SiblingsInOtherContextsShareThePixelsAndOutliveTheSource) {
    const GLuint source = NewTexture(32, 32);
    const GLuint framebuffer = NewFramebuffer(source);
    Clear(kRed);
    const EGLImageKHR image = Create(EGL_GL_TEXTURE_2D_KHR, source);
    const EGLContext other = NewContext();
    MakeCurrent(other, surface);
    TextureOf(image);
    EXPECT_EQ(Sample(), kRed);

    // The second clear comes after the sibling was made, so green there proves shared pixels,
    // where a copy taken at binding would stay red.
    MakeCurrent(context, surface);
    Clear(kGreen);
    glDeleteFramebuffers(1, &framebuffer);
    glDeleteTextures(1, &source);
    EXPECT_TRUE(eglDestroyImageKHR(display, image));
    // This context is still current, so EGL puts off its destruction until the next line makes the
    // other one current. By then the framebuffer, the source and the image handle are gone too,
    // and the sibling alone keeps the pixels.
    EXPECT_TRUE(eglDestroyContext(display, context));
    MakeCurrent(other, surface);
    EXPECT_EQ(Sample(), kGreen);
    EXPECT_GL_ERROR(glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image), GL_INVALID_OPERATION);
}

TEST_F(ImageTest, ALevelFaceSliceOrRenderbufferIsAnImage) {
    // 128 pixels are enough for the largest upload here, two slices of 8 by 8.
    const std::vector<Rgba> red(128, kRed), green(128, kGreen), blue(128, kBlue);
    GLuint names[3], renderbuffer;
    glGenTextures(3, names);
    glBindTexture(GL_TEXTURE_2D, names[0]);
    glTexStorage2D(GL_TEXTURE_2D, 4, GL_RGBA8, 8, 8);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 8, 8, GL_RGBA, GL_UNSIGNED_BYTE, blue.data());
    // Level 1 differs from level 0, so an image that ignored its level attribute would show blue.
    glTexSubImage2D(GL_TEXTURE_2D, 1, 0, 0, 4, 4, GL_RGBA, GL_UNSIGNED_BYTE, red.data());
    glBindTexture(GL_TEXTURE_CUBE_MAP, names[1]);
    glTexStorage2D(GL_TEXTURE_CUBE_MAP, 1, GL_RGBA8, 8, 8);
    glTexSubImage2D(GL_TEXTURE_CUBE_MAP_NEGATIVE_Y, 0, 0, 0, 8, 8, GL_RGBA, GL_UNSIGNED_BYTE, green.data());
    glBindTexture(GL_TEXTURE_3D, names[2]);
    glTexStorage3D(GL_TEXTURE_3D, 1, GL_RGBA8, 8, 8, 3);
    glTexSubImage3D(GL_TEXTURE_3D, 0, 0, 0, 0, 8, 8, 2, GL_RGBA, GL_UNSIGNED_BYTE, red.data());
    // Just the last slice is blue. The image with offset 2 has to find it behind two red ones.
    glTexSubImage3D(GL_TEXTURE_3D, 0, 0, 0, 2, 8, 8, 1, GL_RGBA, GL_UNSIGNED_BYTE, blue.data());
    glGenRenderbuffers(1, &renderbuffer);
    glBindRenderbuffer(GL_RENDERBUFFER, renderbuffer);
    glRenderbufferStorage(GL_RENDERBUFFER, GL_RGBA8, 32, 32);
    NewFramebuffer(names[0]);
    // The renderbuffer takes the colour attachment before the clear, so names[0] keeps its blue
    // for the check after the loop.
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, renderbuffer);
    Clear(kYellow);

    const EGLImageKHR level = Create(EGL_GL_TEXTURE_2D_KHR, names[0], {EGL_GL_TEXTURE_LEVEL_KHR, 1});
    for (auto [image, color] :
         {std::pair{level, kRed},
          {Create(EGL_GL_TEXTURE_CUBE_MAP_NEGATIVE_Y_KHR, names[1]), kGreen},
          {Create(EGL_GL_TEXTURE_3D_KHR, names[2], {EGL_GL_TEXTURE_ZOFFSET_KHR, 2}), kBlue},
          {Create(EGL_GL_RENDERBUFFER_KHR, renderbuffer), kYellow}}) {
        const GLuint texture = TextureOf(image);
        EXPECT_EQ(Sample(), color);
        NewFramebuffer(texture);
        // The shader writes back the value it fetches from the framebuffer. The colour survives
        // the draw only if the image's contents are loaded before rendering.
        UseFragmentShader(R"(#version 320 es
            #extension GL_EXT_shader_framebuffer_fetch : require
            inout highp vec4 color; void main() { color = color; })");
        DrawQuad();
        EXPECT_EQ(ReadPixel(0, 0), color);
    }
    // The coordinate is constant across the quad, so its derivatives are zero and level 0 is
    // sampled. It must not have changed while level 1 was used as an image.
    glBindTexture(GL_TEXTURE_2D, names[0]);
    EXPECT_EQ(Sample(), kBlue);
    // The pointer leads to the first pixel of level 1 itself and not to the start of the texture,
    // which is blue.
    EXPECT_EQ(*reinterpret_cast<Rgba*>(Query(level, EGL_BITMAP_POINTER_KHR)), kRed);

    // From here on every source must be refused: a multisampled renderbuffer, name 0, a name that
    // was never made, a cube map passed off as 2D, a slice offset for a 2D texture, and slice 3
    // where the slices are 0 to 2.
    glRenderbufferStorageMultisample(GL_RENDERBUFFER, 4, GL_RGBA8, 32, 32);
    EXPECT_EGL_ERROR(Create(EGL_GL_RENDERBUFFER_KHR, renderbuffer), EGL_BAD_PARAMETER);
    EXPECT_EGL_ERROR(Create(EGL_GL_TEXTURE_2D_KHR, 0), EGL_BAD_PARAMETER);
    EXPECT_EGL_ERROR(Create(EGL_GL_TEXTURE_2D_KHR, 999), EGL_BAD_PARAMETER);
    EXPECT_EGL_ERROR(Create(EGL_GL_TEXTURE_2D_KHR, names[1]), EGL_BAD_PARAMETER);
    EXPECT_EGL_ERROR(Create(EGL_GL_TEXTURE_2D_KHR, names[0], {EGL_GL_TEXTURE_ZOFFSET_KHR, 0}),
                     EGL_BAD_PARAMETER);
    EXPECT_EGL_ERROR(Create(EGL_GL_TEXTURE_3D_KHR, names[2], {EGL_GL_TEXTURE_ZOFFSET_KHR, 3}),
                     EGL_BAD_PARAMETER);
    // Six faces times this level is 0x100000002, which wraps to 2 in 32 bits. The level has to be
    // refused before such a product could pass for a small index.
    EXPECT_EGL_ERROR(
        Create(EGL_GL_TEXTURE_CUBE_MAP_POSITIVE_X_KHR, names[1], {EGL_GL_TEXTURE_LEVEL_KHR, 0x2AAAAAAB}),
        EGL_BAD_PARAMETER);
    EXPECT_EGL_ERROR(Create(EGL_GL_TEXTURE_2D_KHR, names[0], {EGL_PROTECTED_CONTENT_EXT, 1}), EGL_BAD_ACCESS);
}

TEST_F(ImageTest, ASliceIsRenderedToAndReadAloneWhileTheSourceGoesOn) {
    constexpr int kSize = 64, kSlices = 3;
    const std::vector<Rgba> blue(kSize * kSize * kSlices, kBlue);
    const GLuint volume = BindNewTexture(GL_TEXTURE_3D);
    glTexStorage3D(GL_TEXTURE_3D, 1, GL_RGBA8, kSize, kSize, kSlices);
    glTexSubImage3D(GL_TEXTURE_3D, 0, 0, 0, 0, kSize, kSize, kSlices, GL_RGBA, GL_UNSIGNED_BYTE, blue.data());
    // The image is of slice 2 alone, while the source's framebuffer goes on to draw slices 0 and 1
    // around it.
    const GLuint last = TextureOf(Create(EGL_GL_TEXTURE_3D_KHR, volume, {EGL_GL_TEXTURE_ZOFFSET_KHR, 2}));
    const GLuint ofSlice = NewFramebuffer(last), ofSource = BindNewFramebuffer();
    // Attaches to the framebuffer that is bound, so ofSource has to be bound before each call.
    const auto drawSlice = [&](int slice, Rgba color) {
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, volume, 0, slice);
        DrawRect({0, 0, kSize, kSize}, color);
    };
    drawSlice(0, kYellow);
    glBindFramebuffer(GL_FRAMEBUFFER, ofSlice);
    // Drawing slice 0 through the source must leave the image's slice as it was uploaded.
    EXPECT_TRUE(PixelsAre({0, 0, kSize, kSize}, kBlue));
    DrawRect({0, 0, kSize, kSize}, kRed);
    glBindFramebuffer(GL_FRAMEBUFFER, ofSource);
    drawSlice(1, kGreen);
    for (int slice = 0; slice < kSlices; ++slice) {
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, volume, 0, slice);
        // Slice 2 was drawn red through the image and is read here through the source, so this
        // checks both the sharing and that no draw spilled into a neighbour.
        EXPECT_TRUE(PixelsAre({0, 0, kSize, kSize}, std::array{kYellow, kGreen, kRed}[slice])) << slice;
    }
}

TEST_F(ImageTest, ShadersStoreIntoATextureThroughEachOfItsNames) {
    const GLuint source = NewTexture(32, 32);
    const GLuint sibling = TextureOf(Create(EGL_GL_TEXTURE_2D_KHR, source));
    // One work group of 32 by 32 covers the whole texture, with the local ID as the pixel.
    const GLuint store = BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 32, local_size_y = 32) in;
        layout(binding = 0, rgba8) writeonly uniform highp image2D image;
        layout(location = 0) uniform vec4 color;
        void main() { imageStore(image, ivec2(gl_LocalInvocationID), color); })"}});
    // A red of 1 stores (1, 0, 0, 1) and a red of 0 stores (0, 1, 0, 1), which is green. The
    // program is set on each call because Sample switches to its own.
    const auto storeInto = [&](GLuint texture, GLfloat red) {
        glUseProgram(store);
        glUniform4f(0, red, 1 - red, 0, 1);
        glBindImageTexture(0, texture, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
        glDispatchCompute(1, 1, 1);
        glMemoryBarrier(GL_ALL_BARRIER_BITS);
    };
    storeInto(source, 1);
    // The sibling is still bound from TextureOf, so this reads through one name what was stored
    // through the other. The second store goes the opposite way.
    EXPECT_EQ(Sample(), kRed);
    storeInto(sibling, 0);
    glBindTexture(GL_TEXTURE_2D, source);
    EXPECT_EQ(Sample(), kGreen);

    // Rendered to in tiles, and it can't move any more.
    const GLuint renderbuffer = NewRenderbuffer(GL_RGBA8, 32, 32);
    const GLuint tiled = TextureOf(Create(EGL_GL_RENDERBUFFER_KHR, renderbuffer));
    EXPECT_GL_ERROR(storeInto(tiled, 1), GL_INVALID_OPERATION);
}

TEST_F(ImageTest, AnUploadThroughOneNameOutlastsAnInvalidationThroughTheOther) {
    const GLuint source = NewTexture(setup.width, setup.height);
    const GLuint sibling = TextureOf(Create(EGL_GL_TEXTURE_2D_KHR, source));
    NewFramebuffer(source);
    const std::vector<Rgba> green(std::size_t(setup.width * setup.height), kGreen);
    // In the first round the red draw may still be waiting when its result is invalidated, and in
    // the second the GPU is done with it.
    for (const bool isIdle : {false, true}) {
        DrawRect(Whole(), kRed);
        if (isIdle) glFinish();
        // Allows the driver to drop what the source holds. The upload that follows uses the
        // sibling's name, and must still mark the shared pixels as worth keeping.
        glInvalidateFramebuffer(GL_FRAMEBUFFER, 1, std::array<GLenum, 1>{GL_COLOR_ATTACHMENT0}.data());
        glBindTexture(GL_TEXTURE_2D, sibling);
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, setup.width, setup.height, GL_RGBA, GL_UNSIGNED_BYTE,
                        green.data());
        // The small rectangle leaves the rest of the framebuffer untouched, so the uploaded green
        // has to be loaded around it. If the contents still counted as invalid, the other pixels
        // could be anything.
        DrawRect({1, 0, 1, 1}, kBlue);
        EXPECT_TRUE(PixelsAre({1, 0, 1, 1}, kBlue, kGreen)) << isIdle;
    }
}

TEST_F(ImageTest, ASourceThatIsSpecifiedAgainLeavesTheImageAlone) {
    const GLuint source = BindNewTexture(GL_TEXTURE_2D);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &kRed);
    const EGLImageKHR image = Create(EGL_GL_TEXTURE_2D_KHR, source);
    const std::vector<Rgba> green(4, kGreen);
    // Specifying the level again gives the source new storage of 2 by 2. The image keeps the old
    // single red pixel.
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, green.data());
    // Adds the 1 by 1 level, which makes the source complete for a filter that uses mipmaps.
    glGenerateMipmap(GL_TEXTURE_2D);
    EXPECT_EQ(Sample(), kGreen);
    TextureOf(image);
    EXPECT_EQ(Sample(), kRed);
}

TEST_F(ImageTest, AMipChainStaysTheSourceOfItsImage) {
    const std::vector<Rgba> blue(16 * 16, kBlue);
    const GLuint source = NewEmptyTexture(GL_TEXTURE_2D);  // its filter leaves the smaller levels out
    // The levels are 16, 8, 4, 2 and 1 pixels wide, the full chain for 16.
    for (int level = 0; level <= 4; ++level) {
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA, 16 >> level, 16 >> level, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     blue.data());
    }
    glTexSubImage2D(GL_TEXTURE_2D, 4, 0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &kRed);
    const GLuint base = TextureOf(Create(EGL_GL_TEXTURE_2D_KHR, source));
    const GLuint smaller = TextureOf(Create(EGL_GL_TEXTURE_2D_KHR, source, {EGL_GL_TEXTURE_LEVEL_KHR, 1}));

    glBindTexture(GL_TEXTURE_2D, source);
    // Brings the smaller levels into use after two of the levels have become images. Level 4 must
    // still have its red pixel.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
    UseFragmentShader("uniform sampler2D t; out vec4 o; void main() { o = textureLod(t, vec2(0.5), 4.0); }");
    DrawQuad();
    EXPECT_EQ(ReadPixel(0, 0), kRed);

    // Green enters level 0 through the first image, and generation on the source carries it to
    // level 1, where the second image must see it. Both images therefore have to be tied to the
    // source's levels still.
    NewFramebuffer(base);
    Clear(kGreen);
    glBindTexture(GL_TEXTURE_2D, source);
    glGenerateMipmap(GL_TEXTURE_2D);
    glBindTexture(GL_TEXTURE_2D, smaller);
    EXPECT_EQ(Sample(), kGreen);
}

// The others have one piece of memory, and that level its own.
TEST_F(ImageTest, AMipChainIsGeneratedBehindAClearOfALevelThatLeftTheImage) {
    const std::vector<Rgba> blue(16 * 16, kBlue);
    const GLuint source = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
    const auto define = [&](int level) {
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA, 16 >> level, 16 >> level, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     blue.data());
    };
    for (int level = 0; level <= 4; ++level) define(level);
    for (const EGLint level : {0, 2})
        Create(EGL_GL_TEXTURE_2D_KHR, source, {EGL_GL_TEXTURE_LEVEL_KHR, level});
    // Level 2 is specified again and so parts from its image, while level 0 stays with its own.
    define(2);
    BindNewFramebuffer();
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, source, 2);
    Clear(kRed);
    glGenerateMipmap(GL_TEXTURE_2D);
    // The framebuffer holds level 2. Generation has overwritten it from the blue level 0, and red
    // here would mean that the clear ran after it.
    EXPECT_EQ(ReadPixel(0, 0), kBlue);
}

TEST_F(ImageTest, ATextureKeepsItsImageWhenItGetsLevelsAndTheSourceIsSpecifiedAgain) {
    const std::vector<Rgba> blue(16 * 16, kBlue), red(16 * 16, kRed);
    const auto define = [](int level, const std::vector<Rgba>& pixels) {
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA, 16 >> level, 16 >> level, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     pixels.data());
    };
    const GLuint source = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
    for (int level = 0; level <= 4; ++level) define(level, blue);
    const EGLImageKHR image = Create(EGL_GL_TEXTURE_2D_KHR, source);
    const GLuint sibling = TextureOf(image);
    // With the handle gone, the sibling is the one that keeps the image's pixels once the source
    // is specified again.
    EXPECT_TRUE(eglDestroyImageKHR(display, image));
    // The sibling is bound here, so it is the one that gets a level 1 of its own, 8 by 8. Its
    // level 0 must stay the image.
    define(1, blue);
    glFinish();
    glBindTexture(GL_TEXTURE_2D, source);
    define(0, red);
    // The source still has its levels 1 to 4 in matching sizes, so it is complete with the new red
    // level 0.
    EXPECT_EQ(Sample(), kRed);
    glBindTexture(GL_TEXTURE_2D, sibling);
    EXPECT_EQ(Sample(), kBlue);
}

TEST_F(ImageTest, ATextureOfASmallerLevelOrAnotherFaceGetsAMipChain) {
    const std::vector<Rgba> blue(16 * 16, kBlue);
    const GLuint source = NewEmptyTexture(GL_TEXTURE_CUBE_MAP, GL_NEAREST_MIPMAP_NEAREST);
    // Walks 5 levels of 6 faces. For i = 13 the face is 1, the level is 2 and the size is 16 >> 2
    // = 4, since the division binds tighter than the shift.
    for (int i = 0; i < 5 * 6; ++i) {
        glTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + i % 6, i / 6, GL_RGBA, 16 >> i / 6, 16 >> i / 6, 0,
                     GL_RGBA, GL_UNSIGNED_BYTE, blue.data());
    }
    for (const EGLint level : {0, 1}) {
        TextureOf(Create(EGL_GL_TEXTURE_CUBE_MAP_NEGATIVE_X_KHR, source, {EGL_GL_TEXTURE_LEVEL_KHR, level}));
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
        glGenerateMipmap(GL_TEXTURE_2D);
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        // Level 2 of the new texture exists only through generation: 4 by 4 above the 16 by 16
        // image, and 2 by 2 above the 8 by 8 one.
        UseFragmentShader(
            "uniform sampler2D t; out vec4 o; void main() { o = textureLod(t, vec2(0.5), 2.0); }");
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        DrawQuad();
        EXPECT_EQ(ReadPixel(0, 0), kBlue);
    }
}

// The GPU needs those that are sampled together in one piece. The image keeps its level all the same.
TEST_F(ImageTest, LevelsThatDontFitTogetherAreSampledBesideAnImage) {
    const std::vector<Rgba> pixels[] = {std::vector(32 * 32, kRed), std::vector(32 * 32, kGreen),
                                        std::vector(32 * 32, kBlue), std::vector(32 * 32, kYellow)};
    // Levels 0 and 1 fit together, and so do 2 and 3, but after the 16 of level 1 a chain would
    // need 8, not 32.
    constexpr int kSizes[] = {32, 16, 32, 16};
    for (const EGLint shared : {0, 1, 2, 3}) {
        SCOPED_TRACE(shared);
        const GLuint source = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        // Narrows the texture to the pair that has the level and samples within it. For level 3
        // the base is 2 and the maximum 3, and as textureLod counts from the base, the shader gets
        // 3 & 1 = 1.
        const auto sample = [&](int level) {
            glBindTexture(GL_TEXTURE_2D, source);
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, level & ~1);
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, level | 1);
            UseFragmentShader(
                "uniform sampler2D t; uniform float level; out vec4 o;"
                "void main() { o = textureLod(t, vec2(0.5), level); }");
            glUniform1f(glGetUniformLocation(GLuint(Integer(GL_CURRENT_PROGRAM)), "level"), level & 1);
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            DrawQuad();
            return ReadPixel(0, 0);
        };
        for (int level = 0; level < 4; ++level) {
            glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA, kSizes[level], kSizes[level], 0, GL_RGBA,
                         GL_UNSIGNED_BYTE, pixels[level].data());
        }
        // Samples once before the image exists, so the image is taken from a level that has
        // already been used for sampling.
        EXPECT_EQ(sample(shared), pixels[shared][0]);
        const GLuint sibling =
            TextureOf(Create(EGL_GL_TEXTURE_2D_KHR, source, {EGL_GL_TEXTURE_LEVEL_KHR, shared}));
        for (int level = 0; level < 4; ++level) EXPECT_EQ(sample(level), pixels[level][0]) << level;
        // White written through the sibling must reach the source's level, which shows that
        // sampling the other levels didn't detach it from the image.
        NewFramebuffer(sibling);
        Clear(kWhite);
        EXPECT_EQ(sample(shared), kWhite);
    }
}

// Another share group has the image before the GPU comes to what this context submits.
TEST_F(ImageTest, AnImageOfALateContextIsReadyAndIsLetGoAtOnce) {
    struct Case {
        GLenum target;
        EGLenum source;
        bool isImmutable;
    };
    const EGLContext other = NewContext();
    const EGLSurface otherSurface = NewPbuffer(32, 32);
    const std::vector<Rgba> blue(32 * 32, kBlue);
    for (const bool hasPixels : {true, false}) {
        for (const Case& c : {Case{GL_TEXTURE_2D, EGL_GL_TEXTURE_2D_KHR, true},
                              {GL_TEXTURE_CUBE_MAP, EGL_GL_TEXTURE_CUBE_MAP_POSITIVE_X_KHR, false},
                              {GL_TEXTURE_3D, EGL_GL_TEXTURE_3D_KHR, false}}) {
            SCOPED_TRACE(testing::Message() << std::hex << c.target << (hasPixels ? ", with pixels" : ""));
            // The gates stay shut until the image has been destroyed. What the other context does
            // before that has to finish without them.
            Gates gates;
            gates.AddSync();
            const GLuint source = NewEmptyTexture(c.target);
            const void* pixels = hasPixels ? blue.data() : nullptr;
            if (c.isImmutable) {
                glTexStorage2D(c.target, 1, GL_RGBA8, 32, 32);
                if (pixels) glTexSubImage2D(c.target, 0, 0, 0, 32, 32, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
            } else if (c.target == GL_TEXTURE_3D) {
                glTexImage3D(c.target, 0, GL_RGBA8, 32, 32, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
            } else {
                for (GLenum face = 0; face < 6; ++face) {
                    glTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, 0, GL_RGBA8, 32, 32, 0, GL_RGBA,
                                 GL_UNSIGNED_BYTE, pixels);
                }
            }
            const EGLImageKHR image = Create(c.source, source);
            MakeCurrent(other, otherSurface);
            NewFramebuffer(TextureOf(image));
            // Without an upload the contents are undefined, so there is nothing to compare.
            if (hasPixels) {
                EXPECT_EQ(ReadPixel(0, 0), kBlue);
            }
            Clear(kRed);
            glFinish();

            MakeCurrent(context, surface);
            // This context samples the image again and only flushes. The image is destroyed while
            // that draw may still be waiting.
            TextureOf(image);
            DrawSample();
            glFlush();
            EXPECT_TRUE(eglDestroyImageKHR(display, image));
            gates.Open();
            glFinish();
            MakeCurrent(other, otherSurface);
            // The other context's framebuffer is still bound there, and its red must outlive both
            // the image and the late work.
            EXPECT_EQ(ReadPixel(0, 0), kRed);
            MakeCurrent(context, surface);
        }
    }
}

TEST_F(ImageTest, ANewImageIsLockedAndFilledByTheCpu) {
    const EGLImageKHR image = CreateNew(20, kRgba8888);
    EGLint value = 0;
    // The format has a single plane, so asking for the pitch of plane 1 must fail.
    EXPECT_EGL_ERROR(egl.eglQueryImageTOVN(display, image, EGL_IMAGE_PLANE_PITCH_0_TOVN + 1, &value),
                     EGL_BAD_ACCESS);
    const EGLAttribKHR pitch = Query(image, EGL_IMAGE_PLANE_PITCH_0_TOVN);
    EXPECT_EGL_ERROR(egl.eglUnlockImageTOVN(display, image), EGL_BAD_ACCESS);
    ASSERT_TRUE(egl.eglLockImageTOVN(display, image, nullptr));
    EXPECT_EGL_ERROR(egl.eglLockImageTOVN(display, image, nullptr), EGL_BAD_ACCESS);
    // Fills row 16 of 32 in full, 20 pixels, because Sample reads at 0.5 * 32 = 16. The pointer is
    // queried while the lock is held.
    std::fill_n(reinterpret_cast<Rgba*>(Query(image, EGL_BITMAP_POINTER_KHR) + 16 * pitch), 20, kBlue);
    EXPECT_TRUE(egl.eglUnlockImageTOVN(display, image));
    TextureOf(image);
    EXPECT_EQ(Sample(), kBlue);

    const EGLImageKHR video = CreateNew(64, kNv12);
    EXPECT_EQ(Query(video, EGL_IMAGE_NUM_PLANES_TOVN), 2);
    EXPECT_EQ(Query(video, EGL_IMAGE_PLANE_DEPTH_0_TOVN + 1), 16);
    // The second plane starts at least 64 * 32 = 2048 bytes after the first. It may be further on,
    // as the pitch may exceed the width.
    EXPECT_GE(Query(video, EGL_IMAGE_PLANE_POINTER_0_TOVN + 1),
              Query(video, EGL_IMAGE_PLANE_POINTER_0_TOVN) + 64 * 32);

    for (EGLint flag : {EGL_FORMAT_FLAG_TILED_TOVN, EGL_FORMAT_FLAG_COMPRESSED_TOVN}) {
        const EGLImageKHR tiled = CreateNew(64, kRgba8888, {EGL_FORMAT_FLAG_TOVN, flag});
        NewFramebuffer(TextureOf(tiled));
        Clear(kGreen);
        EXPECT_NE(Query(tiled, EGL_IMAGE_PLANE_FLAGS_POINTER_0_TOVN), 0);
        EXPECT_EQ(Sample(), kGreen);
    }
    EXPECT_EGL_ERROR(CreateNew(0, kRgba8888), EGL_SUCCESS);
    // At 4 bytes a pixel a row would take 0x100000000 bytes, which wraps to 0 in 32 bits. The size
    // must fail as an allocation and not come out as a tiny image.
    EXPECT_EGL_ERROR(CreateNew(0x40000000, kRgba8888), EGL_BAD_ALLOC);
    EXPECT_EGL_ERROR(CreateNew(8, 0x33F5), EGL_BAD_ATTRIBUTE);
}

TEST_F(ImageTest, ANativeBufferIsSampledAndRenderedToBeyondTheLifeOfItsImage) {
    const EGLClientBuffer buffer = windowtest::CreateBuffer({20, 10, ZEB_PIXELFORMAT_R8G8B8A8_UNORM});
    // Row 5 of 10 is the one that Sample reads at 0.5.
    Rgba* middle = reinterpret_cast<Rgba*>(windowtest::BufferRow(buffer, 5));
    std::fill_n(middle, 20, kBlue);
    const EGLImageKHR image = Create(EGL_NATIVE_BUFFER_ANDROID, uintptr_t(buffer));
    EXPECT_EQ(egl.eglGetNativeBufferFromImageTOVN(display, image), buffer);
    const GLuint texture = TextureOf(image);
    EXPECT_TRUE(eglDestroyImageKHR(display, image));
    // Image and buffer have both been let go, and the texture has to keep the memory alive, which
    // the test still reads through middle.
    windowtest::DestroyBuffer(buffer);

    EXPECT_EQ(Sample(), kBlue);
    NewFramebuffer(texture);
    Clear(kRed);
    glFinish();
    EXPECT_EQ(middle[19], kRed);
    EXPECT_EGL_ERROR(Create(EGL_NATIVE_BUFFER_ANDROID, 0x1234), EGL_BAD_PARAMETER);

    // The GPU is still at work when the last user goes.
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    Clear(kGreen);
}

// It has red in the upper bits, and textures of the same format have blue there.
TEST_F(ImageTest, ACopyFromANativeBufferKeepsItsColors) {
    const EGLClientBuffer buffer = windowtest::CreateBuffer({32, 32, ZEB_PIXELFORMAT_B5G6R5_UNORM});
    const GLuint source = TextureOf(Create(EGL_NATIVE_BUFFER_ANDROID, uintptr_t(buffer)));
    NewFramebuffer(source);
    Clear(kRed);
    const GLuint copy = NewTexture(32, 32, nullptr, GL_RGB565);
    // The call copies bits without converting them, so with the two layouts the red would arrive
    // as blue unless the driver swaps the components. The copy is the bound texture, and Sample
    // reads that.
    glCopyImageSubData(source, GL_TEXTURE_2D, 0, 0, 0, 0, copy, GL_TEXTURE_2D, 0, 0, 0, 0, 32, 32, 1);
    EXPECT_EQ(Sample(), kRed);
    windowtest::DestroyBuffer(buffer);
}

// The first context is a camera, and then a display. The GPU comes to its work when somebody waits for that.
TEST_F(ImageTest, ANativeBufferIsRenderedToWithDepthAndTheCpuWaitsForItsFences) {
    const EGLClientBuffer buffer = windowtest::CreateBuffer({64, 64, ZEB_PIXELFORMAT_R8G8B8A8_UNORM});
    // Makes its own image, texture and framebuffer in the current context and leaves them bound
    // there.
    const auto render = [&](Rgba color) {
        NewFramebuffer(TextureOf(Create(EGL_NATIVE_BUFFER_ANDROID, uintptr_t(buffer))));
        Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, 64, 64);
        Clear(color);
    };
    // The fence is made in the context that gives the buffer away, and switching contexts flushes
    // it. eglWaitSyncKHR makes only the next context's GPU work wait and doesn't block the CPU, so
    // CPU access there has to honour the fence by itself.
    const auto passTo = [&](EGLContext next) {
        const EGLSyncKHR fence = eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, nullptr);
        MakeCurrent(next, surface);
        EXPECT_TRUE(eglWaitSyncKHR(display, fence, 0));
    };
    const EGLContext other = NewContext();
    MakeCurrent(other, surface);
    render(kBlue);
    glFinish();
    MakeCurrent(context, surface);
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    render(kRed);
    passTo(other);
    // The buffer was blue when the other context finished with it. A read that didn't wait for the
    // first context's clear would still find that.
    EXPECT_TRUE(PixelsAre(Whole(), kRed));

    MakeCurrent(context, surface);
    glFinish();
    // Now the first context reads the buffer into framebuffer 0, and the CPU upload in the other
    // one must not overtake that draw.
    DrawSample();
    passTo(other);
    const std::vector<Rgba> green(64 * 64, kGreen);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 64, 64, GL_RGBA, GL_UNSIGNED_BYTE, green.data());
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
    MakeCurrent(context, surface);
    // Red shows that the sampling came before the upload. Green would mean that the CPU wrote too
    // early.
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
    windowtest::DestroyBuffer(buffer);
}

// The GPU can't sample such rows, so the CPU copies them. Each picture comes with a fence.
TEST_F(ImageTest, PicturesWithOddRowsAreSampledAndReadBehindTheirFences) {
    const EGLClientBuffer buffer = windowtest::CreateBuffer(
        {.width = 20, .height = 10, .format = ZEB_PIXELFORMAT_R8G8B8A8_UNORM, .layers = 2, .padding = 3});
    const GLuint layers = BindNewTexture(GL_TEXTURE_2D_ARRAY);
    glTexParameteri(GL_TEXTURE_2D_ARRAY, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    // The first round reads the layer through a framebuffer and the second samples it. The second
    // picture has another colour, so a copy kept from the first would be noticed.
    for (const bool isSampled : {false, true}) {
        glEGLImageTargetTexture2DOES(GL_TEXTURE_2D_ARRAY,
                                     Create(EGL_NATIVE_BUFFER_ANDROID, uintptr_t(buffer)));
        const int file = eventfd(0, 0);
        // EGL takes over the descriptor it imports, so it gets a duplicate. The test keeps its own
        // to signal and to close.
        const EGLint import[] = {EGL_SYNC_NATIVE_FENCE_FD_ANDROID, dup(file), EGL_NONE};
        const EGLSyncKHR fence = eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, import);
        EXPECT_TRUE(eglWaitSyncKHR(display, fence, 0));
        const Rgba color = isSampled ? kRed : kBlue;
        // Writes the picture late and signals the eventfd only after the last row. ReadPixel will
        // usually have started by then, and gets the right colour only by waiting for the fence.
        std::thread camera([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            for (int y = 0; y < 10; ++y)
                std::fill_n(reinterpret_cast<Rgba*>(windowtest::BufferRow(buffer, y, 0, 1)), 20, color);
            eventfd_write(file, 1);
        });
        if (isSampled) {
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            UseFragmentShader(
                "uniform mediump sampler2DArray t; out vec4 o;"
                "void main() { o = texture(t, vec3(0.5, 0.5, 1)); }");
            DrawQuad();
        } else {
            BindNewFramebuffer();
            glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, layers, 0, 1);
        }
        EXPECT_EQ(ReadPixel(5, 5), color);
        // The thread uses file and color by reference, so it has to end before the descriptor is
        // closed and the round is over.
        camera.join();
        close(file);
    }
    windowtest::DestroyBuffer(buffer);
}

TEST_F(ImageTest, ANativeBufferForTheGpuAloneIsReadAndUpdated) {
    const EGLClientBuffer buffer = windowtest::CreateBuffer(
        {.width = 64, .height = 64, .format = ZEB_PIXELFORMAT_R8G8B8A8_UNORM, .forGpuAlone = true});
    NewFramebuffer(TextureOf(Create(EGL_NATIVE_BUFFER_ANDROID, uintptr_t(buffer))));
    const std::vector<Rgba> green(64 * 64, kGreen);
    // Both the upload and the check go through GL, with no pointer to the buffer's rows.
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 64, 64, GL_RGBA, GL_UNSIGNED_BYTE, green.data());
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
    windowtest::DestroyBuffer(buffer);
}

// Only the application's fences may stand for others who use the buffer.
TEST_F(ImageTest, TheCpuWritesANativeBufferInPlaceWhileAWindowsBufferIsntFree) {
    Restart({.window = true});
    const EGLClientBuffer buffer = windowtest::CreateBuffer({32, 32, ZEB_PIXELFORMAT_R8G8B8A8_UNORM});
    TextureOf(Create(EGL_NATIVE_BUFFER_ANDROID, uintptr_t(buffer)));
    Gates gates;
    gates.AddWindowBuffer(kWindow);
    Clear(kBlue);
    Swap();
    const std::vector<Rgba> red(32 * 32, kRed);
    // The texture of the native buffer is still bound. The next check reads the memory without a
    // glFinish and with the gates still shut, so the upload must write in place at once.
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 32, 32, GL_RGBA, GL_UNSIGNED_BYTE, red.data());
    EXPECT_EQ(*reinterpret_cast<Rgba*>(windowtest::BufferRow(buffer, 0)), kRed);
    windowtest::DestroyBuffer(buffer);
}

TEST_F(ImageTest, OtherDriversHoldAndLockImages) {
    const EGLImageKHR image = CreateNew(64, kRgba8888);
    EGLCLIENTCALLBACKIF_FUNCS client = {};
    ASSERT_TRUE(egl.InitClientCallback(&client));
    EXPECT_EQ(client.ImageLock(image), 0);
    // A lock taken through the callback counts for the EGL entry point as well.
    EXPECT_EGL_ERROR(egl.eglLockImageTOVN(display, image, nullptr), EGL_BAD_ACCESS);
    EXPECT_EQ(client.ImageUnlock(image), 0);
    // The callbacks return an error as its distance from EGL_SUCCESS, here 0x300C - 0x3000 = 12,
    // so 0 means success. eglImageAcquireInternal below returns the plain EGL code.
    EXPECT_EQ(client.ImageLock(&client), EGL_BAD_PARAMETER - EGL_SUCCESS);

    egl_image_data_t data = {};
    EXPECT_EQ(egl.eglImageAcquireInternal(display, &data, &data), EGL_BAD_PARAMETER);
    ASSERT_EQ(egl.eglImageAcquireInternal(display, image, &data), EGL_SUCCESS);
    // 64 pixels of 4 bytes.
    EXPECT_EQ(data.pitch, 256u);
    EXPECT_EQ(EGLint(data.format), kRgba8888);
    EXPECT_EQ(EGLAttribKHR(data.memory.hostptr), Query(image, EGL_BITMAP_POINTER_KHR));
    // The acquired image outlasts the display's termination, so a device has to stay open until it
    // is released.
    eglTerminate(display);
    EXPECT_GT(pvntest::OpenDevices(), 0u);
    egl.eglImageReleaseInternal(display, image);
    egl.eglImageReleaseInternal(display, image);
}

}  // namespace
