// What the texture and sampler commands refuse.

#include <climits>

#include "tests/driver/images/imagetest.h"

namespace {

using TextureErrors = ImageTest;

constexpr GLenum k2D = GL_TEXTURE_2D, kUbyte = GL_UNSIGNED_BYTE;
constexpr GLenum kEnum = GL_INVALID_ENUM, kValue = GL_INVALID_VALUE, kOperation = GL_INVALID_OPERATION;
constexpr GLenum kEtc2 = GL_COMPRESSED_RGB8_ETC2;
const uint8_t kBytes[4096] = {};

TEST_F(TextureErrors, Bindings) {
    // This texture stays mutable because glTexImage2D gives it its level, while the one from
    // NewLayers is immutable. The image unit calls below need both, since such a unit takes
    // immutable textures alone.
    const GLuint mutableTexture = BindNewTexture(k2D);
    glTexImage2D(k2D, 0, GL_RGBA8, 4, 4, 0, GL_RGBA, kUbyte, nullptr);
    const GLuint immutable = NewLayers(GL_TEXTURE_2D_ARRAY, 4, 2);
    // These two calls step just over either end of the range, whose last unit is GL_TEXTURE0 + 95.
    // Sampler units are numbered from 0, so there 96 is refused.
    EXPECT_GL_ERROR(glActiveTexture(GL_TEXTURE0 - 1), kEnum);
    EXPECT_GL_ERROR(glActiveTexture(GL_TEXTURE0 + 96), kEnum);
    EXPECT_GL_ERROR(glBindTexture(GL_TEXTURE_CUBE_MAP_POSITIVE_X, 0), kEnum);
    // A name keeps the dimensionality of its first binding, here 2D. The name 1234 was never
    // generated, yet binding it creates a texture without an error. Samplers differ: glBindSampler
    // refuses a name that glGenSamplers did not give out.
    EXPECT_GL_ERROR(glBindTexture(GL_TEXTURE_3D, mutableTexture), kOperation, "different dimensionality");
    EXPECT_GL_ERROR(glBindTexture(GL_TEXTURE_3D, 1234), GL_NO_ERROR);
    EXPECT_GL_ERROR(glGenTextures(-1, nullptr), kValue);
    EXPECT_GL_ERROR(glDeleteSamplers(-1, nullptr), kValue);
    EXPECT_GL_ERROR(glBindSampler(96, 0), kValue);
    EXPECT_GL_ERROR(glBindSampler(0, 77), kOperation);
    EXPECT_GL_ERROR(glBindImageTexture(20, immutable, 0, false, 0, GL_READ_ONLY, GL_RGBA8), kValue);
    EXPECT_GL_ERROR(glBindImageTexture(0, immutable, 0, false, 0, GL_READ_ONLY, GL_RGB8), kValue);
    EXPECT_GL_ERROR(glBindImageTexture(0, 99, 0, false, 0, GL_READ_ONLY, GL_RGBA8), kValue, "not a texture");
    EXPECT_GL_ERROR(glBindImageTexture(0, mutableTexture, 0, false, 0, GL_READ_ONLY, GL_RGBA8), kOperation);
    EXPECT_GL_ERROR(glEGLImageTargetTexture2DOES(GL_TEXTURE_3D, nullptr), kEnum);
    EXPECT_GL_ERROR(glEGLImageTargetTexture2DOES(k2D, nullptr), kOperation);
}

TEST_F(TextureErrors, NewLevels) {
    const auto image2D = [](GLenum target, GLint level, GLint width, GLint height, GLint border = 0) {
        glTexImage2D(target, level, GL_RGBA8, width, height, border, GL_RGBA, kUbyte, nullptr);
    };
    const auto format = [](GLenum internalFormat, GLenum format, GLenum type) {
        glTexImage2D(k2D, 0, internalFormat, 2, 2, 0, format, type, kBytes);
    };
    const auto layers = [](GLenum target, GLint depth) {
        glTexImage3D(target, 0, GL_R8, 2, 2, depth, 0, GL_RED, kUbyte, nullptr);
    };
    EXPECT_GL_ERROR(image2D(GL_TEXTURE_3D, 0, 1, 1), kEnum);
    // Levels run from 0 to 14, as in a chain from 16384 (2 to the 14th) down to 1. The limit
    // shrinks with the level to 16384 >> level, so at level 14 a width of 2 is already too large.
    EXPECT_GL_ERROR(image2D(k2D, 14, 1, 1), GL_NO_ERROR);
    EXPECT_GL_ERROR(image2D(k2D, 15, 1, 1), kValue, "outside the texture dimensions");
    EXPECT_GL_ERROR(image2D(k2D, 14, 2, 1), kValue, "exceeds the max dimensions");
    EXPECT_GL_ERROR(image2D(k2D, 0, -1, 1), kValue);
    EXPECT_GL_ERROR(image2D(k2D, 0, 1, 1, 1), kValue);
    EXPECT_GL_ERROR(image2D(GL_TEXTURE_CUBE_MAP_NEGATIVE_Y, 0, 2, 1), kValue, "must be a square");
    EXPECT_GL_ERROR(image2D(GL_TEXTURE_2D_MULTISAMPLE, 0, 1, 1), kValue);
    EXPECT_GL_ERROR(image2D(GL_TEXTURE_BUFFER, 0, 0, 0), kOperation);
    EXPECT_GL_ERROR(format(GL_RGBA, GL_RGBA, GL_UNSIGNED_SHORT_4_4_4_4), GL_NO_ERROR);
    // An unknown internal format is a value error and an unsuitable type an enum error. When each
    // argument is valid and only the combination is not, it is an operation error.
    EXPECT_GL_ERROR(format(0x1234, GL_RGBA, kUbyte), kValue);
    EXPECT_GL_ERROR(format(GL_RGBA, GL_RGBA, GL_INT_2_10_10_10_REV), kEnum);
    EXPECT_GL_ERROR(format(GL_RGBA8, GL_RGB, kUbyte), kOperation, "not compatible");
    // The depth of a cube map array counts faces, so it has to be a multiple of 6: 12 are two
    // cubes, 13 are not.
    EXPECT_GL_ERROR(layers(GL_TEXTURE_CUBE_MAP_ARRAY, 12), GL_NO_ERROR);
    EXPECT_GL_ERROR(layers(GL_TEXTURE_CUBE_MAP_ARRAY, 13), kValue);
    EXPECT_GL_ERROR(layers(GL_TEXTURE_2D_ARRAY, 2049), kValue);
    EXPECT_GL_ERROR(glTexImage3DOES(GL_TEXTURE_CUBE_MAP_ARRAY, 0, GL_R8, 2, 2, 6, 0, GL_RED, kUbyte, nullptr),
                    kEnum);
}

TEST_F(TextureErrors, UpdatesStayInsideTheLevel) {
    const auto update = [](GLint level, GLint x, GLint width) {
        glTexSubImage2D(k2D, level, x, 0, width, 1, GL_RGBA, kUbyte, kBytes);
    };
    BindNewTexture(k2D);
    EXPECT_GL_ERROR(update(0, 0, 1), kOperation, "no level was specifed");
    glTexImage2D(k2D, 0, GL_RGBA8, 8, 8, 0, GL_RGBA, kUbyte, nullptr);
    // The level is 8 wide, so 4 + 4 ends exactly at its edge and 4 + 5 is one too many. INT_MAX +
    // 2 wraps to a negative number in 32 bits, which would pass a plain comparison with 8.
    EXPECT_GL_ERROR(update(0, 4, 4), GL_NO_ERROR);
    EXPECT_GL_ERROR(update(0, 4, 5), kValue);
    EXPECT_GL_ERROR(update(0, INT_MAX, 2), kValue);
    EXPECT_GL_ERROR(update(1, 0, 1), kOperation, "not specified");
    EXPECT_GL_ERROR(glCopyTexSubImage2D(k2D, 0, INT_MAX - 1, 0, 0, 0, 4, 1), kValue);

    NewLayers(GL_TEXTURE_CUBE_MAP_ARRAY, 2, 6);
    EXPECT_GL_ERROR(glTexSubImage3D(GL_TEXTURE_CUBE_MAP_ARRAY, 0, 0, 0, 6, 2, 2, 1, GL_RGBA, kUbyte, kBytes),
                    kValue);
    EXPECT_GL_ERROR(glCopyTexSubImage3DOES(GL_TEXTURE_CUBE_MAP_ARRAY, 0, 0, 0, 6, 0, 0, 2, 2), kValue);
}

TEST_F(TextureErrors, CompressedData) {
    // A block covers 4x4 pixels in 8 bytes. The size is rounded up to whole blocks, so a width of
    // 2 counts as one.
    const auto update = [](GLint x, GLint y, GLint width, GLint height, GLenum format = kEtc2) {
        glCompressedTexSubImage2D(k2D, 0, x, y, width, height, format,
                                  (width + 3) / 4 * ((height + 3) / 4) * 8, kBytes);
    };
    BindNewTexture(k2D);
    EXPECT_GL_ERROR(glCompressedTexImage2D(k2D, 0, GL_RGBA8, 4, 4, 0, 8, kBytes), kEnum);
    // 18x16 pixels are 5 by 4 blocks, or 160 bytes. One byte less is refused.
    EXPECT_GL_ERROR(glCompressedTexImage2D(k2D, 0, kEtc2, 18, 16, 0, 159, kBytes), kValue, "image size");
    EXPECT_GL_ERROR(glCompressedTexImage2D(k2D, 0, kEtc2, 18, 16, 0, 160, kBytes), GL_NO_ERROR);
    EXPECT_GL_ERROR(update(4, 4, 8, 8), GL_NO_ERROR);
    // A width that is no multiple of 4 is allowed where the region ends at the edge of the level,
    // as 16 + 2 = 18 does. The start has to lie on a block boundary even so.
    EXPECT_GL_ERROR(update(16, 0, 2, 4), GL_NO_ERROR);
    EXPECT_GL_ERROR(update(2, 0, 4, 4), kOperation, "not aligned");
    EXPECT_GL_ERROR(update(2, 0, 16, 16), kOperation);  // touches five blocks a row, and has data for four
    // The blocks of this format have the same size, so the byte count is right and the format is
    // the one thing wrong.
    EXPECT_GL_ERROR(update(0, 0, 4, 4, GL_COMPRESSED_R11_EAC), kOperation, "do not match");
    EXPECT_GL_ERROR(glCopyTexSubImage2D(k2D, 0, 0, 0, 0, 0, 4, 4), kOperation, "formats");
    glCompressedTexImage2D(k2D, 0, GL_ETC1_RGB8_OES, 8, 8, 0, 32, kBytes);
    EXPECT_GL_ERROR(update(0, 0, 4, 4, GL_ETC1_RGB8_OES), kOperation);
    EXPECT_GL_ERROR(glCompressedTexImage3D(GL_TEXTURE_3D, 0, kEtc2, 4, 4, 1, 0, 8, kBytes), kOperation);
}

TEST_F(TextureErrors, UploadsStayInsideTheUnpackBuffer) {
    const auto upload = [](std::uintptr_t offset, GLint height = 2) {
        glTexImage2D(k2D, 0, GL_R32F, 4, height, 0, GL_RED, GL_FLOAT, reinterpret_cast<void*>(offset));
    };
    BindNewTexture(k2D);
    // 4x2 floats are 32 bytes, so they fit at offset 4 and run over at offset 8. From offset 2
    // they would end at 34, inside the buffer, which leaves the alignment to 4 bytes as the cause.
    BindNewBuffer(GL_PIXEL_UNPACK_BUFFER, 36);
    EXPECT_GL_ERROR(upload(4), GL_NO_ERROR);
    EXPECT_GL_ERROR(upload(8), kOperation, "greater than pixel buffer");
    EXPECT_GL_ERROR(upload(2), kOperation, "not a multiple");
    // As a pointer, -4 is a huge offset and still a multiple of 4. Adding the 32 bytes wraps
    // around to 28, which looks like an end inside the buffer.
    EXPECT_GL_ERROR(upload(-4), kOperation);
    // In 32 bits each of these would come to 0.
    for (GLenum state : {GL_UNPACK_ROW_LENGTH, GL_UNPACK_SKIP_PIXELS, GL_UNPACK_SKIP_ROWS}) {
        // At 4 bytes each, 1 << 30 pixels are 2 to the 32nd bytes, and as many rows of 16 bytes
        // are 2 to the 34th. The state goes back to 0 afterwards so that it can't cause the next
        // refusal.
        glPixelStorei(state, 1 << 30);
        EXPECT_GL_ERROR(upload(0), kOperation);
        glPixelStorei(state, 0);
    }
    glMapBufferRange(GL_PIXEL_UNPACK_BUFFER, 0, 4, GL_MAP_READ_BIT);
    EXPECT_GL_ERROR(upload(0), kOperation, "mapped");
}

TEST_F(TextureErrors, Storage) {
    constexpr GLenum kMultisample = GL_TEXTURE_2D_MULTISAMPLE;
    // Nothing is bound yet, and the default texture can't get immutable storage. The refused calls
    // further down must leave their textures mutable, because later calls on the same ones have to
    // succeed.
    EXPECT_GL_ERROR(glTexStorage2D(k2D, 1, GL_RGBA8, 8, 8), kOperation, "unable to get texture object");
    for (GLenum target : {k2D, kMultisample, GLenum(GL_TEXTURE_3D), GLenum(GL_TEXTURE_2D_ARRAY)})
        BindNewTexture(target);
    EXPECT_GL_ERROR(glTexStorage2D(GL_TEXTURE_3D, 1, GL_RGBA8, 8, 8), kEnum);
    EXPECT_GL_ERROR(glTexStorage2D(k2D, 0, GL_RGBA8, 8, 8), kValue);
    EXPECT_GL_ERROR(glTexStorage2D(k2D, 1, GL_RGBA, 8, 8), kEnum);
    // The longer side decides: 9, 4, 2, 1 makes four levels, and a fifth is refused. Once storage
    // is given, nothing may replace it, not even a copied image.
    EXPECT_GL_ERROR(glTexStorage2D(k2D, 5, GL_RGBA8, 8, 9), kOperation);
    EXPECT_GL_ERROR(glTexStorage2D(k2D, 4, GL_RGBA8, 8, 9), GL_NO_ERROR);
    EXPECT_GL_ERROR(glTexStorage2D(k2D, 1, GL_RGBA8, 8, 8), kOperation, "immutable");
    EXPECT_GL_ERROR(glCopyTexImage2D(k2D, 0, GL_RGBA, 0, 0, 4, 4, 0), kOperation);
    // Layers don't shrink, so a 2x2 array has two levels however many layers it has. The volume
    // counts its depth too: 16, 8, 4, 2, 1 allows five.
    EXPECT_GL_ERROR(glTexStorage3D(GL_TEXTURE_2D_ARRAY, 3, GL_RGBA8, 2, 2, 16), kOperation);
    EXPECT_GL_ERROR(glTexStorage3D(GL_TEXTURE_3D, 1, GL_COMPRESSED_RGB8_ETC2, 4, 4, 4), kOperation);
    EXPECT_GL_ERROR(glTexStorage3D(GL_TEXTURE_3D, 5, GL_RGBA8, 2, 2, 16), GL_NO_ERROR);
    EXPECT_GL_ERROR(glTexStorage2DMultisample(kMultisample, -1, GL_RGBA8, 8, 8, true), kValue);
    EXPECT_GL_ERROR(glTexStorage2DMultisample(kMultisample, 8, GL_RGBA8, 8, 8, true), kOperation);
    EXPECT_GL_ERROR(glTexStorage2DMultisample(kMultisample, 2, GL_RGB9_E5, 8, 8, true), kEnum,
                    "not color-renderable");
    EXPECT_GL_ERROR(glTexStorage2DMultisample(kMultisample, 4, GL_RGBA8, 8, 8, true), GL_NO_ERROR);
    EXPECT_GL_ERROR(glTexSubImage2D(kMultisample, 0, 0, 0, 1, 1, GL_RGBA, kUbyte, kBytes), kOperation);

    const GLuint buffer = BindNewBuffer(GL_TEXTURE_BUFFER, 128);
    EXPECT_GL_ERROR(glTexBuffer(GL_TEXTURE_BUFFER, GL_RGB8, buffer), kEnum);
    EXPECT_GL_ERROR(glTexBuffer(GL_TEXTURE_BUFFER, GL_R8, 99), kOperation);
    // This range fits but starts at an unaligned offset. The next one is aligned and ends at 129
    // of 128 bytes. The last is aligned too, and its end, 0x80000040, is negative as a signed 32
    // bit number.
    EXPECT_GL_ERROR(glTexBufferRange(GL_TEXTURE_BUFFER, GL_R8, buffer, 1, 4), kValue, "alignment");
    EXPECT_GL_ERROR(glTexBufferRange(GL_TEXTURE_BUFFER, GL_R8, buffer, 64, 65), kValue);
    EXPECT_GL_ERROR(glTexBufferRange(GL_TEXTURE_BUFFER, GL_R8, buffer, 0x7FFFFFC0, 0x80), kValue);
}

TEST_F(TextureErrors, Parameters) {
    struct Case {
        GLenum target, pname;
        GLint value;
        GLenum error;
    };
    // The test binds no textures, so the default ones take these calls. Among the rows are a
    // magnification filter that asks for mipmaps, a comparison one past the last, and a border
    // color given as a single number. The last row passes, which shows that the external target
    // refuses certain values and not the filter itself.
    for (const Case& c : std::initializer_list<Case>{
             {GL_TEXTURE_BUFFER, GL_TEXTURE_MIN_FILTER, GL_NEAREST, kEnum},
             {k2D, GL_TEXTURE_IMMUTABLE_LEVELS, 1, kEnum},
             {k2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR_MIPMAP_LINEAR, kEnum},
             {k2D, GL_TEXTURE_WRAP_R, GL_LINEAR, kEnum},
             {k2D, GL_TEXTURE_COMPARE_FUNC, GL_ALWAYS + 1, kEnum},
             {k2D, GL_TEXTURE_SWIZZLE_A, GL_RGB, kEnum},
             {k2D, GL_TEXTURE_BORDER_COLOR, 0, kEnum},
             {k2D, GL_TEXTURE_BASE_LEVEL, -1, kValue},
             {k2D, GL_TEXTURE_MAX_LEVEL, -1, kValue},
             {k2D, GL_TEXTURE_MAX_ANISOTROPY_EXT, 0, kValue},
             {k2D, GL_TEXTURE_PROTECTED_EXT, 1, kOperation},
             {k2D, GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN, 4, kEnum},
             {GL_TEXTURE_2D_MULTISAMPLE, GL_TEXTURE_BASE_LEVEL, 1, kOperation},
             {GL_TEXTURE_2D_MULTISAMPLE, GL_TEXTURE_MIN_FILTER, GL_LINEAR, kEnum},
             {GL_TEXTURE_EXTERNAL_OES, GL_TEXTURE_WRAP_S, GL_REPEAT, kEnum},
             {GL_TEXTURE_EXTERNAL_OES, GL_TEXTURE_MIN_FILTER, GL_NEAREST, GL_NO_ERROR},
         }) {
        EXPECT_GL_ERROR(glTexParameteri(c.target, c.pname, c.value), c.error) << c.pname;
    }
    GLuint sampler;
    GLint value;
    glGenSamplers(1, &sampler);
    EXPECT_GL_ERROR(glSamplerParameteri(0, GL_TEXTURE_MIN_FILTER, GL_NEAREST), kOperation);
    EXPECT_GL_ERROR(glSamplerParameteri(sampler, GL_TEXTURE_BASE_LEVEL, 1), kEnum);
    EXPECT_GL_ERROR(glGetTexLevelParameteriv(GL_TEXTURE_CUBE_MAP, 0, GL_TEXTURE_WIDTH, &value), kEnum);
    EXPECT_GL_ERROR(glGetTexLevelParameteriv(k2D, -1, GL_TEXTURE_WIDTH, &value), kValue);
    EXPECT_GL_ERROR(glGetTexLevelParameteriv(GL_TEXTURE_BUFFER, 1, GL_TEXTURE_WIDTH, &value), kValue);
    EXPECT_GL_ERROR(glTextureFoveationParametersTOVN(0, 0, 0, 0, 0, 1, 1, 1), kOperation,
                    "not been configured");
    EXPECT_GL_ERROR(glTextureFoveationParametersTOVN(99, 0, 0, 0, 0, 1, 1, 1), kValue);
}

TEST_F(TextureErrors, ImageCopies) {
    const GLuint a = NewTexture(8, 8), b = NewTexture(8, 8), narrow = NewTexture(8, 8, nullptr, GL_RGB565);
    // Its single level doesn't satisfy the default minification filter, which uses mipmaps, so the
    // texture is incomplete.
    const GLuint incomplete = BindNewTexture(k2D);
    glTexImage2D(k2D, 0, GL_RGBA8, 8, 8, 0, GL_RGBA, kUbyte, nullptr);
    const GLuint multisampled = NewRenderbuffer(GL_RGBA8, 8, 8, 4);
    const auto copy = [=](GLuint to, GLenum target, GLint level = 0, GLint x = 0, GLint width = 4,
                          GLint depth = 1) {
        glCopyImageSubData(a, k2D, 0, 0, 0, 0, to, target, level, x, 0, 0, width, 4, depth);
    };
    EXPECT_GL_ERROR(copy(b, k2D, 0, 4), GL_NO_ERROR);
    EXPECT_GL_ERROR(copy(99, k2D), kValue);
    EXPECT_GL_ERROR(copy(b, GL_TEXTURE_3D), kEnum);
    EXPECT_GL_ERROR(copy(incomplete, k2D), kOperation, "not complete");
    EXPECT_GL_ERROR(copy(b, k2D, 1), kValue);
    EXPECT_GL_ERROR(copy(b, k2D, 0, 5), kValue, "destination texture");
    EXPECT_GL_ERROR(copy(b, k2D, 0, -1), kValue);
    // A negative width is wrong for both textures, and the message has to name the source.
    EXPECT_GL_ERROR(copy(b, k2D, 0, 4, -2), kValue, "source texture");
    EXPECT_GL_ERROR(copy(b, k2D, 0, 0, 4, 2), kValue);
    // Copies move raw bits, so texels must be equally large, and RGB565 has 2 bytes instead of 4.
    EXPECT_GL_ERROR(copy(narrow, k2D), kOperation, "different sizes");
    EXPECT_GL_ERROR(copy(multisampled, GL_RENDERBUFFER), kOperation, "number of samples");
    // Nothing is filtered, so these may keep the default filters, with which they can't be sampled.
    for (const GLenum format : {GL_RGBA32I, GL_R8UI, GL_DEPTH_COMPONENT16, GL_DEPTH32F_STENCIL8}) {
        const GLuint unfiltered = BindNewTexture(k2D);
        // The levels are 8x8 and 4x4. The copy goes from a corner of the first to the whole of the
        // second, within one texture.
        glTexStorage2D(k2D, 2, format, 8, 8);
        EXPECT_GL_ERROR(glCopyImageSubData(unfiltered, k2D, 0, 0, 0, 0, unfiltered, k2D, 1, 0, 0, 0, 4, 4, 1),
                        GL_NO_ERROR);
    }
}

TEST_F(TextureErrors, CopiesFromTheFramebufferAndMipmaps) {
    NewFramebuffer(NewTexture(8, 8, nullptr, GL_RGB565));
    BindNewTexture(k2D);
    EXPECT_GL_ERROR(glGenerateMipmap(k2D), kOperation);
    // RGB565 has no alpha, so GL_RGBA asks for a component that isn't there. GL_RGB would be
    // accepted, which leaves the border, the missing read buffer and the empty framebuffer as the
    // causes further down.
    EXPECT_GL_ERROR(glCopyTexImage2D(k2D, 0, GL_RGBA, 0, 0, 4, 4, 0), kOperation, "formats");
    EXPECT_GL_ERROR(glCopyTexImage2D(k2D, 0, GL_RGB, 0, 0, 4, 4, 1), kValue);
    glReadBuffer(GL_NONE);
    EXPECT_GL_ERROR(glCopyTexImage2D(k2D, 0, GL_RGB, 0, 0, 4, 4, 0), kOperation);
    BindNewFramebuffer();
    EXPECT_GL_ERROR(glCopyTexImage2D(k2D, 0, GL_RGB, 0, 0, 4, 4, 0), GL_INVALID_FRAMEBUFFER_OPERATION);

    glTexImage2D(k2D, 0, GL_R8UI, 4, 4, 0, GL_RED_INTEGER, kUbyte, nullptr);
    EXPECT_GL_ERROR(glGenerateMipmap(k2D), kOperation);
    glTexImage2D(k2D, 0, GL_RGBA, 0, 4, 0, GL_RGBA, kUbyte, nullptr);
    EXPECT_GL_ERROR(glGenerateMipmap(k2D), GL_NO_ERROR);
    for (int face = 0; face < 6; ++face) {
        // The faces arrive one at a time. Up to the fifth some are missing, and the sixth is 2x2
        // beside 4x4, so the cube map is incomplete in each round.
        const int size = face == 5 ? 2 : 4;
        glTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, 0, GL_RGBA, size, size, 0, GL_RGBA, kUbyte,
                     nullptr);
        EXPECT_GL_ERROR(glGenerateMipmap(GL_TEXTURE_CUBE_MAP), kOperation);
    }
}

}  // namespace
