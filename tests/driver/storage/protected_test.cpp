/*
 * Fills textures marked as protected, in a context that was itself created with protected content,
 * and checks what the GPU can do with them and what it refuses. In place of reading back, a shader
 * discards its fragment unless one texel has the expected colour, and an occlusion query tells
 * whether a sample passed. The second test goes the other way: it aims ordinary reads and copies
 * at unprotected destinations, and checks that these keep what they held.
 */
#include "tests/driver/storage/storagetest.h"

// Protected memory has no CPU address. What it holds can be sampled into other protected memory, and only an
// occlusion query tells the test of it.

namespace {

constexpr int kSize = 16;

class ProtectedTest : public StorageTest {
protected:
    void SetUp() override {
        StorageTest::SetUp();
        MakeCurrent(NewContext(EGL_NO_CONTEXT, {EGL_PROTECTED_CONTENT_EXT, EGL_TRUE}));
    }
    // The protection has to be set before glTexStorage2D, which fixes the storage for good. The
    // texture stays bound, and both Upload and TexelIs work on the bound one.
    static GLuint NewProtectedTexture(int levels = 1) {
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_PROTECTED_EXT, GL_TRUE);
        glTexStorage2D(GL_TEXTURE_2D, levels, GL_RGBA8, kSize, kSize);
        return texture;
    }
    static void Upload(GlRect rect, Rgba color) {
        glTexSubImage2D(GL_TEXTURE_2D, 0, rect.x, rect.y, rect.width, rect.height, GL_RGBA, GL_UNSIGNED_BYTE,
                        std::vector(rect.width * rect.height, color).data());
    }
    // Of the bound texture.
    static bool TexelIs(int x, int y, int level, Rgba color) {
        const GLuint program = UseFragmentShader(
            "uniform sampler2D t; uniform ivec3 at; uniform ivec4 color; out vec4 o; void main() {"
            "if (ivec4(round(texelFetch(t, at.xy, at.z) * 255.0)) != color) discard; o = vec4(1); }");
        glUniform3i(glGetUniformLocation(program, "at"), x, y, level);
        glUniform4i(glGetUniformLocation(program, "color"), color.r, color.g, color.b, color.a);
        // One pixel is enough, as its only fragment decides the answer.
        glViewport(0, 0, 1, 1);
        return QueryAround(GL_ANY_SAMPLES_PASSED, [&] { DrawQuad(); }) == GL_TRUE;
    }
};

TEST_F(ProtectedTest, TheGpuFillsAndCopiesProtectedTextures) {
    NewFramebuffer(NewProtectedTexture());
    const GLuint copy = NewProtectedTexture(), texture = NewProtectedTexture(3);
    Upload({0, 0, kSize, kSize}, kRed);
    // Covers x from 8 to 15 and y from 8 to 11. Texel (2, 2) of level 2 is made of the texels 8 to
    // 11 in both directions, so it is purely green, while (7, 8) lies just outside.
    Upload({8, 8, 8, 4}, kGreen);
    glGenerateMipmap(GL_TEXTURE_2D);
    EXPECT_TRUE(TexelIs(7, 8, 0, kRed));
    EXPECT_FALSE(TexelIs(8, 8, 0, kRed));
    EXPECT_TRUE(TexelIs(2, 2, 2, kGreen));

    glCopyImageSubData(texture, GL_TEXTURE_2D, 0, 8, 8, 0, copy, GL_TEXTURE_2D, 0, 0, 0, 0, 1, 1, 1);
    glBindTexture(GL_TEXTURE_2D, copy);
    EXPECT_TRUE(TexelIs(0, 0, 0, kGreen));
}

TEST_F(ProtectedTest, NothingGetsOutOfAProtectedTexture) {
    const std::vector<Rgba> blue(kSize * kSize, kBlue);
    const GLuint secret = NewProtectedTexture();
    Upload({0, 0, kSize, kSize}, kRed);
    const GLuint open = NewTexture(kSize, kSize, blue.data());
    NewFramebuffer(open);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, 100);
    glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, secret, 0);

    // Starts out blue, so a red texel would show that something got through.
    std::vector<Rgba> read = blue;
    glReadPixels(0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_BYTE, read.data());
    EXPECT_TRUE(Same(read, blue));
    NewBuffer(GL_PIXEL_PACK_BUFFER, Bytes(kSize * kSize * 4));
    glReadPixels(0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    EXPECT_TRUE(Same(Contents(GL_PIXEL_PACK_BUFFER), Bytes(kSize * kSize * 4)));
    glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);

    glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, kSize, kSize);
    glBlitFramebuffer(0, 0, kSize, kSize, 0, 0, kSize, kSize, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glCopyImageSubData(secret, GL_TEXTURE_2D, 0, 0, 0, 0, open, GL_TEXTURE_2D, 0, 0, 0, 0, kSize, kSize, 1);
    // Asks only that one of the calls so far has failed, not which.
    EXPECT_NE(glGetError(), GLenum(GL_NO_ERROR));
    NewFramebuffer(open);
    EXPECT_TRUE(PixelsAre({0, 0, kSize, kSize}, kBlue));
}

}  // namespace
