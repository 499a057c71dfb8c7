/*
 * Converts pixels between client memory and buffers and checks the layout arithmetic, the change
 * of format and the refusals. A surface description names a size, a format, a row pitch, rows per
 * image and an offset, plus either a buffer or a memory pointer. The fixture owns one buffer of
 * 4096 bytes that the tests share as the buffer side, and it makes further resources for the cases
 * that must fail. Bytes of 0xEE mark client memory that a conversion has no business writing.
 */
#include "ulx/resource/ulxsurfaceaccess.h"

#include <array>
#include <cstring>

#include "tests/harness/contexttest.h"
#include "ulx/resource/ulxresource.h"

namespace {

using Pixels = std::vector<u8>;

constexpr UlxFormat kRgba8 = {UlxInternalFormat::RGBA8, UlxInternalFormat::RGBA8,
                              ZEB_PIXELFORMAT_R8G8B8A8_UNORM};
constexpr UlxFormat kRgba32f = {UlxInternalFormat::RGBA32F, UlxInternalFormat::RGBA32F,
                                ZEB_PIXELFORMAT_R32G32B32A32_FLOAT};
constexpr UlxFormat kR8ui = {UlxInternalFormat::R8UI, UlxInternalFormat::R8UI, ZEB_PIXELFORMAT_R8_UINT};
constexpr UlxFormat kBlocks = {UlxInternalFormat::None, UlxInternalFormat::None, ZEB_PIXELFORMAT_BC1_UNORM};

class SurfaceAccessTest : public ContextTest {
protected:
    // The base class is constructed before and destroyed after this one, so the context is there
    // for both the creation and the destruction of the buffer.
    SurfaceAccessTest() : buffer(NewBuffer(kBufferSize)) {}
    ~SurfaceAccessTest() override { buffer->Destroy(context); }

    // The format has one byte for a pixel, so the width is the size in bytes. With size 0 the
    // resource stays without a sub-resource, which is one of the cases that can't be converted.
    UlxResource* NewBuffer(u32 size) {
        UlxResource* made = nullptr;
        EXPECT_EQ(UlxResource::Create({.context = context, .memoryType = UlxMemType::GLBufferObject}, &made),
                  UlxStatus::Ok);
        if (size) {
            EXPECT_EQ(made->CreateSubResource({.context = context, .width = size, .format = &kR8ui}),
                      UlxStatus::Ok);
        }
        return made;
    }

    static constexpr u32 kBufferSize = 4096;
    UlxResource* buffer;
};

// Two images of 3 x 2 pixels go into a buffer as floats and come back, each side with gaps of its own.
TEST_F(SurfaceAccessTest, PixelsGoThroughABuffer) {
    Pixels client(100, 0xEE);
    // Neighbouring bytes differ, so a row or pixel taken from the wrong place shows up.
    for (u32 i = 0; i < client.size(); ++i) client[i] = u8(i * 7);
    // Rows are 16 bytes apart but hold 3 * 4 = 12 bytes of pixels, and images are 16 * 3 = 48
    // bytes apart but hold two rows. The last pixel byte is at 4 + 48 + 16 + 11 = 79, well within
    // the 100 bytes.
    const UlxSurfaceAccessDesc source = {.width = 3,
                                         .height = 2,
                                         .depth = 2,
                                         .rowPitch = 16,
                                         .rowsPerImage = 3,
                                         .format = &kRgba8,
                                         .offset = 4,
                                         .memory = client.data()};
    // The stored side is larger, 5 x 4 against 3 x 2 pixels. What both sides have in common is
    // converted, and the rest stays as it is.
    const UlxSurfaceAccessDesc stored = {.width = 5,
                                         .height = 4,
                                         .depth = 2,
                                         .rowPitch = 80,
                                         .rowsPerImage = 4,
                                         .format = &kRgba32f,
                                         .offset = 32,
                                         .buffer = buffer};
    ASSERT_EQ(UlxConvertSurface(context, stored, source), UlxStatus::Ok);
    EXPECT_TRUE(buffer->companion.IsWritten());
    float pixel[4];
    // The second pixel of the second image: offset 32, one image of 80 * 4 = 320 bytes and one
    // pixel of 16 bytes, so byte 368.
    std::memcpy(pixel, buffer->GfxMem(0)->CpuAddress() + 32 + 80 * 4 + 16, sizeof pixel);
    // The same pixel in client memory is at 4 + 48 + 4 = 56. Its value is 56 * 7 = 392, cut to
    // 136, so the float must be 136 / 255.
    EXPECT_EQ(pixel[0], float(client[4 + 16 * 3 + 4] / 255.0));

    Pixels result(100, 0xEE);
    UlxSurfaceAccessDesc destination = source;
    destination.memory = result.data();
    ASSERT_EQ(UlxConvertSurface(context, destination, stored), UlxStatus::Ok);
    for (u32 i = 0; i < result.size(); ++i) {
        // Position within an image of 48 bytes. For i below 4 the unsigned subtraction wraps
        // around, which does no harm because isPixel tests i >= 4 itself.
        const u32 inImage = (i - 4) % 48;
        // Below 32 are the two rows, and below 12 in a row are its three pixels. Byte 16 has
        // inImage = 12, a gap that must still be 0xEE, while byte 56 has inImage = 4 and must come
        // back unchanged.
        const bool isPixel = i >= 4 && i < 100 && inImage < 32 && inImage % 16 < 12;
        EXPECT_EQ(result[i], isPixel ? client[i] : 0xEE) << i;
    }
}

TEST_F(SurfaceAccessTest, WhatCantBeConvertedIsAFailure) {
    UlxResource* empty = NewBuffer(0);
    UlxResource* tiled = nullptr;
    ASSERT_EQ(
        UlxResource::Create(
            {.context = context, .kind = UlxDimensionType::Tex2D, .flags = UlxResourceFlag::kTiled}, &tiled),
        UlxStatus::Ok);
    ASSERT_EQ(tiled->CreateSubResource({.context = context, .width = 64, .height = 64, .format = &kRgba8}),
              UlxStatus::Ok);
    UlxResource* adopter = nullptr;
    ASSERT_EQ(UlxResource::Create({.context = context, .flags = UlxResourceFlag::kAdoptsStorage}, &adopter),
              UlxStatus::Ok);
    // The adopter gets the image but not the memory, so its description looks fine while there is
    // nothing behind it.
    ASSERT_EQ(adopter->AcquireSubResource(context, 0, buffer->SubResource(0)), UlxStatus::Ok);

    std::array<u8, 64> client;
    client.fill(0xEE);
    struct Case {
        const char* what;
        UlxResource* buffer;
        const UlxFormat* format;
        u32 offset;
        UlxStatus status;
    };
    // The surface takes 4 rows of 16 bytes, 64 in all. At 4096 - 64 it ends exactly with the
    // buffer, and at 4096 - 60 it ends 4 bytes too late. The offset ~0u would wrap to a small end
    // if it were added in 32 bits, so the range check has to use wider arithmetic. BC1 stores
    // blocks of 4 x 4 pixels, which can't be addressed pixel by pixel.
    for (const Case& c : {Case{"all is well", buffer, &kRgba8, kBufferSize - 64, UlxStatus::Ok},
                          {"beyond the end", buffer, &kRgba8, kBufferSize - 60, UlxStatus::BadData},
                          {"far beyond", buffer, &kRgba8, ~0u, UlxStatus::BadData},
                          {"blocks", buffer, &kBlocks, 0, UlxStatus::Unsupported},
                          {"no sub-resource", empty, &kRgba8, 0, UlxStatus::Unsupported},
                          {"no memory", adopter, &kRgba8, 0, UlxStatus::Unsupported},
                          {"tiled", tiled, &kRgba8, 0, UlxStatus::Unsupported},
                          {"nothing at all", nullptr, &kRgba8, 0, UlxStatus::Unsupported}}) {
        SCOPED_TRACE(c.what);
        const UlxSurfaceAccessDesc inBuffer = {.width = 4,
                                               .height = 4,
                                               .depth = 1,
                                               .rowPitch = 16,
                                               .rowsPerImage = 4,
                                               .format = c.format,
                                               .offset = c.offset,
                                               .buffer = c.buffer};
        UlxSurfaceAccessDesc inClient = inBuffer;
        inClient.format = &kRgba8;
        inClient.offset = 0;
        inClient.buffer = nullptr;
        inClient.memory = client.data();
        // Both directions are tried, because the buffer is checked as the destination here and as
        // the source below.
        EXPECT_EQ(UlxConvertSurface(context, inBuffer, inClient), c.status);
        if (c.status != UlxStatus::Ok) client.fill(0xEE);
        EXPECT_EQ(UlxConvertSurface(context, inClient, inBuffer), c.status);
        // Holds in both outcomes: a successful round trip brings 0xEE back, and a refused one must
        // not have written to the client.
        EXPECT_EQ(client[0], 0xEE);
    }

    // A distance that doesn't fit 64 bits isn't a short one.
    const UlxSurfaceAccessDesc far = {.width = 1,
                                      .height = 1,
                                      .depth = 1u << 31,
                                      .rowPitch = 1u << 31,
                                      .rowsPerImage = 1u << 31,
                                      .format = &kRgba8,
                                      .buffer = buffer};
    UlxSurfaceAccessDesc farClient = far;
    farClient.buffer = nullptr;
    farClient.memory = client.data();
    EXPECT_EQ(UlxConvertSurface(context, far, farClient), UlxStatus::BadData);

    // Short of memory, too, with the buffer's first use.
    UlxResource* fresh = NewBuffer(1 << 20);
    const UlxSurfaceAccessDesc pixel = {
        .width = 1, .height = 1, .depth = 1, .format = &kRgba8, .memory = client.data()};
    UlxSurfaceAccessDesc inFresh = pixel;
    inFresh.memory = nullptr;
    inFresh.buffer = fresh;
    ExhaustMemory(true);
    EXPECT_EQ(UlxConvertSurface(context, inFresh, pixel), UlxStatus::OutOfMemory);
    ExhaustMemory(false);
    EXPECT_EQ(UlxConvertSurface(context, inFresh, pixel), UlxStatus::Ok);
    for (UlxResource* resource : {empty, tiled, adopter, fresh}) resource->Destroy(context);
}

}  // namespace
