// Pixels on their way into textures, between images and back to the application.

#include <climits>
#include <cstring>
#include <functional>
#include <numeric>

#include "tests/driver/images/imagetest.h"

namespace {

using Transfers = ImageTest;

constexpr GLenum kUbyte = GL_UNSIGNED_BYTE;

// Reads what the texture has in that layer from now on.
void ReadLayer(GLuint texture, int layer) {
    // Acts on whatever is bound for reading, so a framebuffer object has to be bound first.
    glFramebufferTextureLayer(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, layer);
}

TEST_F(Transfers, UnpackStateFindsThePixels) {
    constexpr int kRow = 12, kImage = 9;  // 11 pixels of 3 bytes, aligned to 4, are 12
    std::vector<uint8_t> bytes(3 * kRow * kImage * 4);
    for (size_t i = 0; i < bytes.size() / 3; ++i) {
        // The pixel number is taken apart into column, row and image of the padded layout. Three
        // of the four bytes of the Rgba are stored, as the uploads are GL_RGB.
        const Rgba pixel = PatternAt(i % kRow, i / kRow % kImage, i / kRow / kImage);
        std::memcpy(&bytes[3 * i], &pixel, 3);
    }
    for (const auto& [state, value] : {std::pair{GL_UNPACK_ROW_LENGTH, 11},
                                       {GL_UNPACK_IMAGE_HEIGHT, kImage},
                                       {GL_UNPACK_SKIP_PIXELS, 2},
                                       {GL_UNPACK_SKIP_ROWS, 3},
                                       {GL_UNPACK_SKIP_IMAGES, 1}}) {
        glPixelStorei(state, value);
    }
    BindNewFramebuffer();
    // Client memory comes first, because once an unpack buffer is bound the pointer is an offset,
    // and null means its start.
    for (const bool fromBuffer : {false, true}) {
        if (fromBuffer) BindNewBuffer(GL_PIXEL_UNPACK_BUFFER, bytes.size(), bytes.data());
        const void* data = fromBuffer ? nullptr : bytes.data();
        const GLuint volume = BindNewTexture(GL_TEXTURE_3D);
        glTexImage3D(GL_TEXTURE_3D, 0, GL_RGB8, 7, 5, 2, 0, GL_RGB, kUbyte, data);
        // One image is skipped, so layer 1 of the volume is image 2 of the data. Columns and rows
        // start at 2 and 3.
        ReadLayer(volume, 1);
        EXPECT_TRUE(PixelsMatch(7, 5, [](int x, int y) { return PatternAt(x + 2, y + 3, 2); })) << fromBuffer;

        AttachTexture(GL_COLOR_ATTACHMENT0, BindNewTexture(GL_TEXTURE_2D));
        // A 2D upload ignores the image height and the skipped images, so its pixels come from
        // image 0.
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB8, 7, 5, 0, GL_RGB, kUbyte, data);
        EXPECT_TRUE(PixelsMatch(7, 5, [](int x, int y) { return PatternAt(x + 2, y + 3, 0); })) << fromBuffer;
    }
}

TEST_F(Transfers, AReadLeavesWhatLiesOutsideTheFramebuffer) {
    constexpr Rgba kUntouched = {9, 9, 9, 9};
    const GLuint source = NewFramebuffer(NewTexture(64, 64, Pattern(64, 64).data()));
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
    glBlitFramebuffer(0, 0, 64, 64, 0, 0, 64, 64, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    // The first row of the destination is left alone, so the pixels start at index rect.width and
    // the memory has one row more than is read.
    glPixelStorei(GL_PACK_SKIP_ROWS, 1);
    for (const GLuint framebuffer : {source, 0u}) {
        glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer);
        // The rectangles hang over a lower and an upper corner, hang over both sides at once, lie
        // just outside, and start where adding the size overflows an int.
        for (const GlRect rect : {GlRect{-3, -2, 8, 6},
                                  {60, 61, 8, 6},
                                  {-1, 5, 70, 2},
                                  {64, 0, 2, 2},
                                  {INT_MAX - 1, INT_MIN, 4, 4}}) {
            // Both copies are made before the loop puts the visible pixels into expected, so they
            // start out untouched.
            std::vector<Rgba> expected(rect.width * (rect.height + 1), kUntouched), pixels = expected,
                                                                                    inBuffer = expected;
            for (int i = 0; i < rect.width * rect.height; ++i) {
                // This takes 64 bits, since INT_MAX - 1 plus a column of up to 3 leaves the range
                // of an int.
                const int64_t x = int64_t(rect.x) + i % rect.width, y = rect.y + i / rect.width;
                if (x >= 0 && x < 64 && y >= 0 && y < 64) expected[rect.width + i] = PatternAt(x, y);
            }
            glReadPixels(rect.x, rect.y, rect.width, rect.height, GL_RGBA, kUbyte, pixels.data());
            EXPECT_EQ(pixels, expected) << framebuffer << " at " << rect.x;

            const GLuint buffer = BindNewBuffer(GL_PIXEL_PACK_BUFFER, inBuffer.size() * 4, inBuffer.data());
            glReadPixels(rect.x, rect.y, rect.width, rect.height, GL_RGBA, kUbyte, nullptr);
            std::memcpy(inBuffer.data(),
                        glMapBufferRange(GL_PIXEL_PACK_BUFFER, 0, inBuffer.size() * 4, GL_MAP_READ_BIT),
                        inBuffer.size() * 4);
            EXPECT_EQ(inBuffer, expected) << framebuffer << " at " << rect.x;
            // Deleting the buffer also unmaps and unbinds it. Were it still bound, the next read
            // into client memory would take the pointer for an offset.
            glDeleteBuffers(1, &buffer);
        }
    }
}

// As when an application asks what is under its fingers, frame by frame.
TEST_F(Transfers, APixelAndARowGetIntoABufferWithoutAWait) {
    constexpr int kRow = 17;
    const GLuint source = NewFramebuffer(NewTexture(64, 64, Pattern(64, 64).data()));
    const GLuint rendered = NewFramebuffer(NewTexture(64, 64));
    glBindFramebuffer(GL_READ_FRAMEBUFFER, source);
    glBlitFramebuffer(0, 0, 64, 64, 0, 0, 64, 64, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, rendered);
    BindNewBuffer(GL_PIXEL_PACK_BUFFER, (1 + kRow) * 4);
    // Drops what was counted so far, so that the check below covers just the two reads. The
    // contents are looked at after the count is taken, so that this access stays out of it.
    pvntest::TakeTraffic();
    glReadPixels(7, 8, 1, 1, GL_RGBA, kUbyte, nullptr);
    glReadPixels(5, 6, kRow, 1, GL_RGBA, kUbyte, reinterpret_cast<void*>(4));
    EXPECT_EQ(pvntest::TakeTraffic().submissions, 0u);
    const std::vector<Rgba> pixels = ReadBuffer<Rgba>(GL_PIXEL_PACK_BUFFER, 1 + kRow);
    EXPECT_EQ(pixels[0], PatternAt(7, 8));
    for (int i = 0; i < kRow; ++i) EXPECT_EQ(pixels[1 + i], PatternAt(5 + i, 6)) << i;
}

TEST_F(Transfers, CopiesTakeTheAttachedLayerAsFarAsItReaches) {
    const GLuint array = NewLayers(GL_TEXTURE_2D_ARRAY, 16, 3);
    glTexSubImage3D(GL_TEXTURE_2D_ARRAY, 0, 0, 0, 2, 16, 16, 1, GL_RGBA, kUbyte, Pattern(16, 16).data());
    const GLuint texture = NewTexture(16, 16, std::vector(256, kBlue).data());
    BindNewFramebuffer();
    ReadLayer(array, 2);
    // Columns -2 and -1 don't exist, so the source begins at 0 and lands at 1 + 2 = 3, with 9 - 2
    // = 7 columns left. Of the 12 rows from 10 on, 16 - 10 = 6 exist, and they land at 2. The
    // second copy lies wholly outside and must change nothing, even though its column sums
    // overflow an int.
    glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 1, 2, -2, 10, 9, 12);
    glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, INT_MAX, INT_MIN, 9, 12);
    AttachTexture(GL_COLOR_ATTACHMENT0, texture);
    EXPECT_TRUE(PixelsMatch(16, 16, [](int x, int y) {
        return GlRect{3, 2, 7, 6}.Contains(x, y) ? PatternAt(x - 3, y + 8) : kBlue;
    }));
}

TEST_F(Transfers, ACopyOfTheWindowIsUprightAndTakesItsFormat) {
    for (const int samples : {0, 4}) {
        Restart({.samples = samples});
        Clear(kBlue);
        DrawRect({4, 6, 8, 3}, kYellow);
        const GLuint texture = BindNewTexture(GL_TEXTURE_2D);
        // The rectangle at (4, 6) is at (2, 2) when counted from the origin of the copy, (2, 4).
        // Upside down it would cover rows 5 to 7 of the 10 instead of 2 to 4.
        glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 2, 4, 20, 10, 0);
        NewFramebuffer(texture);
        EXPECT_EQ(AttachmentParameter(GL_COLOR_ATTACHMENT0, GL_FRAMEBUFFER_ATTACHMENT_ALPHA_SIZE), 0);
        EXPECT_TRUE(PixelsMatch(20, 10, [](int x, int y) {
            return GlRect{2, 2, 8, 3}.Contains(x, y) ? kYellow : kBlue;
        })) << samples;
    }
}

TEST_F(Transfers, ACopyOfNothingLeavesAnEmptyLevel) {
    for (const auto& [width, height] : {std::pair(0, 4), {4, 0}}) {
        BindNewTexture(GL_TEXTURE_2D);
        // The level has a size at first, so the empty copy has to replace it and can't just do
        // nothing.
        glTexImage2D(GL_TEXTURE_2D, 1, GL_RGBA8, 4, 4, 0, GL_RGBA, kUbyte, nullptr);
        EXPECT_GL_ERROR(glCopyTexImage2D(GL_TEXTURE_2D, 1, GL_RGBA, 0, 0, width, height, 0), GL_NO_ERROR);
        GLint size[] = {-1, -1};
        glGetTexLevelParameteriv(GL_TEXTURE_2D, 1, GL_TEXTURE_WIDTH, &size[0]);
        glGetTexLevelParameteriv(GL_TEXTURE_2D, 1, GL_TEXTURE_HEIGHT, &size[1]);
        EXPECT_EQ(std::pair(size[0], size[1]), std::pair(width, height));
    }
}

TEST_F(Transfers, ImageCopiesCountCubeFacesAsLayers) {
    const GLuint array = NewLayers(GL_TEXTURE_2D_ARRAY, 8, 3), cube = NewLayers(GL_TEXTURE_CUBE_MAP, 8, 6);
    for (int z = 0; z < 3; ++z)
        glTexSubImage3D(GL_TEXTURE_2D_ARRAY, 0, 0, 0, z, 8, 8, 1, GL_RGBA, kUbyte, Pattern(8, 8, z).data());
    const GLuint renderbuffer = NewRenderbuffer(GL_RGBA8, 5, 4);
    // Layers 1 and 2 of the array become layers 3 and 4 of the cube map, where z selects the face.
    // Layer 4 therefore holds pattern 2, and a piece of it from (2, 3) goes to the renderbuffer.
    glCopyImageSubData(array, GL_TEXTURE_2D_ARRAY, 0, 0, 0, 1, cube, GL_TEXTURE_CUBE_MAP, 0, 0, 0, 3, 8, 8,
                       2);
    glCopyImageSubData(cube, GL_TEXTURE_CUBE_MAP, 0, 2, 3, 4, renderbuffer, GL_RENDERBUFFER, 0, 0, 0, 0, 5, 4,
                       1);
    BindNewFramebuffer();
    ReadLayer(cube, 3);
    EXPECT_TRUE(ShowsPattern(8, 8, 1));
    AttachRenderbuffer(GL_COLOR_ATTACHMENT0, renderbuffer);
    EXPECT_TRUE(PixelsMatch(5, 4, [](int x, int y) { return PatternAt(x + 2, y + 3, 2); }));
}

// Where the samples of the renderbuffers are, is up to the driver.
TEST_F(Transfers, MultisampledRenderbuffersAreCopied) {
    const GLuint resolved = NewFramebuffer(NewTexture(16, 16));
    const GLuint from = NewRenderbuffer(GL_RGBA8, 16, 16, 4), to = NewRenderbuffer(GL_RGBA8, 16, 16, 4);
    const GLuint texture = BindNewTexture(GL_TEXTURE_2D_MULTISAMPLE);
    glTexStorage2DMultisample(GL_TEXTURE_2D_MULTISAMPLE, 4, GL_RGBA8, 16, 16, true);
    BindNewFramebuffer();
    AttachRenderbuffer(GL_COLOR_ATTACHMENT0, from);
    Clear(kRed);
    // Saves the red in the texture before the renderbuffer turns blue, so copies and clears have
    // to take effect in the order of the calls. Below, the target becomes blue all over, and then
    // its right half gets red from the left half of the texture.
    glCopyImageSubData(from, GL_RENDERBUFFER, 0, 0, 0, 0, texture, GL_TEXTURE_2D_MULTISAMPLE, 0, 0, 0, 0, 16,
                       16, 1);
    Clear(kBlue);
    glCopyImageSubData(from, GL_RENDERBUFFER, 0, 0, 0, 0, to, GL_RENDERBUFFER, 0, 0, 0, 0, 16, 16, 1);
    glCopyImageSubData(texture, GL_TEXTURE_2D_MULTISAMPLE, 0, 0, 0, 0, to, GL_RENDERBUFFER, 0, 8, 0, 0, 8, 16,
                       1);
    AttachRenderbuffer(GL_COLOR_ATTACHMENT0, to);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, resolved);
    // Samples can't be read directly, so a blit of equal size resolves them first.
    glBlitFramebuffer(0, 0, 16, 16, 0, 0, 16, 16, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, resolved);
    EXPECT_TRUE(PixelsAre({0, 0, 8, 16}, kBlue));
    EXPECT_TRUE(PixelsAre({8, 0, 8, 16}, kRed));
}

// The level ends in the middle of its last blocks.
TEST_F(Transfers, BlocksSurviveCopiesToPixelsAndBack) {
    // 10x6 pixels are 3 by 2 blocks of 16 bytes, or four words for each block. A texel of
    // GL_RGBA32UI has 16 bytes too, so one texel stands for one block and the plain textures are
    // 3x2.
    std::vector<GLuint> words(3 * 2 * 4), read(words.size());
    std::iota(words.begin(), words.end(), 0x01020304);
    GLuint compressed[2], plain[2];
    for (int i = 0; i < 2; ++i) {
        plain[i] = NewTexture(3, 2, nullptr, GL_RGBA32UI);
        compressed[i] = BindNewTexture(GL_TEXTURE_2D);
        glTexStorage2D(GL_TEXTURE_2D, 1, GL_COMPRESSED_RGBA8_ETC2_EAC, 10, 6);
    }
    // The data goes into compressed[1], which was bound last.
    glCompressedTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 10, 6, GL_COMPRESSED_RGBA8_ETC2_EAC, words.size() * 4,
                              words.data());
    const auto copy = [](GLuint from, GLuint to, int width, int height) {
        // Width and height count in units of the source: 10x6 pixels when it is compressed, 3x2
        // texels when it is plain.
        glCopyImageSubData(from, GL_TEXTURE_2D, 0, 0, 0, 0, to, GL_TEXTURE_2D, 0, 0, 0, 0, width, height, 1);
    };
    copy(compressed[1], plain[0], 10, 6);
    copy(plain[0], compressed[0], 3, 2);
    copy(compressed[0], plain[1], 10, 6);
    NewFramebuffer(plain[1]);
    glReadPixels(0, 0, 3, 2, GL_RGBA_INTEGER, GL_UNSIGNED_INT, read.data());
    EXPECT_EQ(read, words);
}

TEST_F(Transfers, AnAttachedLevelGetsItsGeneratedMipmap) {
    std::vector<Rgba> pixels;
    // Eight pixels make a row, so black and red columns alternate. Their average is 127.5 on each
    // smaller level, hence 128, give or take 1.
    for (int i = 0; i < 64; ++i) pixels.push_back(i % 2 ? kRed : kBlack);
    const GLuint texture = BindNewTexture(GL_TEXTURE_2D);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 8, 8, 0, GL_RGBA, kUbyte, pixels.data());
    BindNewFramebuffer();
    // Level 2 is attached before it exists. The framebuffer has to pick up the level that
    // glGenerateMipmap creates.
    AttachTexture(GL_COLOR_ATTACHMENT0, texture, 2);
    glGenerateMipmap(GL_TEXTURE_2D);
    EXPECT_TRUE(PixelsAre({0, 0, 2, 2}, Rgba{128, 0, 0, 255}, 1));
}

// Without checks the handlers themselves have to keep inside the images.
TEST_F(Transfers, ANoErrorContextIgnoresRegionsOutsideTheImage) {
    Restart({.noError = true});
    const GLuint other = NewTexture(8, 8), texture = NewTexture(8, 8, Pattern(8, 8).data());
    // From (4, 4), 8x8 pixels reach 12, so a quarter of them would fit. Such a call is dropped
    // whole: at the end the first pattern must be complete, without the other one in its corner.
    glTexSubImage2D(GL_TEXTURE_2D, 0, 4, 4, 8, 8, GL_RGBA, kUbyte, Pattern(8, 8, 1).data());
    glTexSubImage2D(GL_TEXTURE_2D, 3, 0, 0, 1, 1, GL_RGBA, kUbyte, &kRed);
    glCopyTexSubImage2D(GL_TEXTURE_2D, 0, -1, 0, 0, 0, 8, 8);
    glCopyImageSubData(other, GL_TEXTURE_2D, 0, 0, 0, 0, texture, GL_TEXTURE_2D, 0, 1, 0, 0, 8, 8, 1);
    glCopyImageSubData(99, GL_RENDERBUFFER, 0, 0, 0, 0, texture, GL_TEXTURE_2D, 0, 0, 0, 0, 8, 8, 1);
    NewFramebuffer(texture);
    EXPECT_TRUE(ShowsPattern(8, 8));
}

// A browser that is refused what an extension announces takes its context for lost.
TEST_F(Transfers, AnnouncedCallsPassAndKeepEveryBit) {
    using Values = std::vector<float>;
    // Reads one texel of the texture that is bound at the time, through a shader that writes it to
    // a 1x1 float framebuffer. This keeps negative numbers and fine fractions, which bytes would
    // lose. The framebuffer bound before is replaced.
    const auto texel = [](const std::string& sampler, const char* at) {
        UseFragmentShader("uniform highp " + sampler + " picture; out vec4 color;" +
                          "void main() { color = texelFetch(picture, " + at + ", 0); }");
        BindNewFramebuffer();
        Attach(GL_COLOR_ATTACHMENT0, GL_RGBA32F, 1, 1);
        DrawQuad();
        Values color(4);
        glReadPixels(0, 0, 1, 1, GL_RGBA, GL_FLOAT, color.data());
        return color;
    };
    // Halves, but for the last one. Bytes hold none of them.
    constexpr float kColor[] = {-1.5f, 2.25f, 0.3330078125f, 0.7001953125f}, kShort[] = {0.25f, 0, 0, 0},
                    kFloat[] = {0.1f, 0, 0, 1e-9f};
    // The format of the copy is unsized, so the texture has to take its precision from the
    // framebuffer it is copied from.
    const auto copied = [&](GLenum from, GLenum to, const float* color) {
        NewFramebuffer(NewTexture(4, 4, nullptr, from));
        glClearBufferfv(GL_COLOR, 0, color);
        NewEmptyTexture(GL_TEXTURE_2D);
        glCopyTexImage2D(GL_TEXTURE_2D, 0, to, 1, 1, 2, 2, 0);
        return texel("sampler2D", "ivec2(1)");
    };
    // Mirrored, and half as wide.
    const auto blitted = [&](GLenum to) {
        const GLuint source = BindNewFramebuffer();
        glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D,
                                             NewTexture(64, 64), 0, 4);
        Clear(kRed);
        // Green fills columns 32 to 63, and mirroring brings them to the left half of the narrow
        // target. Column 15 is the last green one there, and column 16 would be red.
        DrawRect({32, 0, 32, 64}, kGreen);
        NewFramebuffer(NewTexture(32, 64, nullptr, to));
        glBindFramebuffer(GL_READ_FRAMEBUFFER, source);
        glBlitFramebuffer(0, 0, 64, 64, 32, 0, 0, 64, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        return texel("sampler2D", "ivec2(15, 1)");
    };
    const auto resolvedBgra = [&] {
        const GLuint source = BindNewFramebuffer(), samples = Gen(glGenTextures);
        glBindTexture(GL_TEXTURE_2D_MULTISAMPLE, samples);
        glTexStorage2DMultisample(GL_TEXTURE_2D_MULTISAMPLE, 4, GL_BGRA8_EXT, 4, 4, true);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D_MULTISAMPLE, samples, 0);
        // Red tells the order of the components: if the resolve mixed up the first and the third,
        // it would come out blue.
        Clear(kRed);
        const GLuint target = NewEmptyTexture(GL_TEXTURE_2D);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_BGRA_EXT, 4, 4, 0, GL_BGRA_EXT, GL_UNSIGNED_BYTE, nullptr);
        NewFramebuffer(target);
        glBindFramebuffer(GL_READ_FRAMEBUFFER, source);
        glBlitFramebuffer(0, 0, 4, 4, 0, 0, 4, 4, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        return texel("sampler2D", "ivec2(1)");
    };
    const auto slice = [&](GLenum format) {
        constexpr int kSlices = 3;
        std::vector<uint8_t> blocks;  // each of one colour
        // A block covers 5x4 pixels, so each 4x3 slice is a single block of 16 bytes, and the
        // blocks differ in the byte made from z. Reading the last texel of slice 2 thus shows
        // whether the slices are told apart.
        for (uint8_t z = 0; z < kSlices; ++z) {
            blocks.insert(blocks.end(), {0xFC, 0xFD, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF,  //
                                         0, uint8_t(z * 64), 0xFF, 0xFF, 0, 0, 0xFF, 0xFF});
        }
        NewEmptyTexture(GL_TEXTURE_3D);
        glTexStorage3D(GL_TEXTURE_3D, 2, format, 4, 3, kSlices);
        glCompressedTexSubImage3D(GL_TEXTURE_3D, 0, 0, 0, 0, 4, 3, kSlices, format, GLsizei(blocks.size()),
                                  blocks.data());
        return texel("sampler3D", "ivec3(3, 2, 2)");
    };
    // Only as many shorts are taken from kPixel as the components name. Those the format lacks
    // read back as 0, and alpha as 0xFFFF. Numbers such as 0x1234 survive only if no step goes
    // through 8 bits.
    const auto shorts = [](GLenum format, GLenum components) {
        constexpr GLushort kPixel[] = {0x1234, 0xFEDC, 0x0001, 0x8000};
        NewFramebuffer(NewTexture(1, 1, nullptr, format));
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 1, 1, components, GL_UNSIGNED_SHORT, kPixel);
        GLushort pixel[4] = {};
        glReadPixels(0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_SHORT, pixel);
        return Values(pixel, pixel + 4);
    };
    struct Case {
        const char* name;
        std::function<Values()> call;
        Values result;
    };
    for (const Case& c : std::initializer_list<Case>{
             {"half as luminance",
              [&] { return copied(GL_R16F, GL_LUMINANCE, kColor); },
              {-1.5f, -1.5f, -1.5f, 1}},
             {"half as alpha", [&] { return copied(GL_RGBA16F, GL_ALPHA, kColor); }, {0, 0, 0, kColor[3]}},
             {"float as both",
              [&] { return copied(GL_RGBA32F, GL_LUMINANCE_ALPHA, kFloat); },
              {0.1f, 0.1f, 0.1f, 1e-9f}},
             {"short as luminance",
              [&] { return copied(GL_R16_EXT, GL_LUMINANCE, kShort); },
              {0.25f, 0.25f, 0.25f, 1}},
             {"samples with blue first", resolvedBgra, {1, 0, 0, 1}},
             {"samples to half floats", [&] { return blitted(GL_RGBA16F); }, {0, 1, 0, 1}},
             {"samples to fewer components", [&] { return blitted(GL_RG8); }, {0, 1, 0, 1}},
             {"slices of blocks", [&] { return slice(GL_COMPRESSED_RGBA_ASTC_5x4); }, {0.5f, 1, 0, 1}},
             {"one short", [&] { return shorts(GL_R16_EXT, GL_RED); }, {0x1234, 0, 0, 0xFFFF}},
             {"two shorts", [&] { return shorts(GL_RG16_EXT, GL_RG); }, {0x1234, 0xFEDC, 0, 0xFFFF}},
         }) {
        Values result;
        // The whole lambda runs inside the check, so an error from one of its steps counts.
        EXPECT_GL_ERROR(result = c.call(), GL_NO_ERROR) << c.name;
        EXPECT_EQ(result, c.result) << c.name;
    }
}

// Both directions, and storage of its own afterwards.
TEST_F(Transfers, AnEglImageIsSharedByTexturesAndRenderbuffers) {
    const GLuint source = NewTexture(8, 8, Pattern(8, 8).data());
    const EGLImageKHR image = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                EGLClientBuffer(std::uintptr_t(source)), nullptr);
    const GLuint texture = BindNewTexture(GL_TEXTURE_2D);
    glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
    const GLuint ofTexture = NewFramebuffer(texture);
    EXPECT_TRUE(ShowsPattern(8, 8));

    BindNewFramebuffer();
    AttachRenderbuffer(GL_COLOR_ATTACHMENT0, NewRenderbuffer(GL_RGB565, 2, 2));
    // The renderbuffer is attached already, and its 2x2 storage gives way to the 8x8 image. The
    // green therefore has to reach the shared pixels.
    glEGLImageTargetRenderbufferStorageOES(GL_RENDERBUFFER, image);
    Clear(kGreen);
    // New storage ends the sharing. The red goes there, and the texture has to stay green.
    glRenderbufferStorage(GL_RENDERBUFFER, GL_RGBA8, 8, 8);
    Clear(kRed);
    EXPECT_TRUE(PixelsAre({0, 0, 8, 8}, kRed));
    glBindFramebuffer(GL_FRAMEBUFFER, ofTexture);
    EXPECT_TRUE(PixelsAre({0, 0, 8, 8}, kGreen));
    eglDestroyImageKHR(display, image);
}

}  // namespace
