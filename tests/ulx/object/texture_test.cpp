/*
 * Checks a texture that is mapped to an external image whose row pitch the hardware can't use. The
 * test builds the image by hand from a subresource and plain memory, and maps it. It then changes
 * the memory twice and reads the texture back after the processing that precedes rendering.
 */
#include <numeric>

#include "tests/harness/contexttest.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/transfer/ulxsubresourcetransfer.h"

namespace {

using TextureObjectTest = ContextTest;

// The window systems of the tests never make such an image.
TEST_F(TextureObjectTest, AnImageWithAnUnalignedPitchIsCopiedBeforeEachUse) {
    static constexpr UlxFormat kRgba8 = {UlxInternalFormat::RGBA8, UlxInternalFormat::RGBA8,
                                         ZEB_PIXELFORMAT_R8G8B8A8_UNORM};
    // Rows of 10 pixels with 4 bytes each follow one another without padding, at a pitch of 40
    // bytes.
    constexpr u32 kWidth = 10, kHeight = 3, kPitch = kWidth * 4;
    UlxSubResource image = {
        .width = kWidth, .height = kHeight, .depth = 1, .format = kRgba8, .planeCount = 1};
    image.planes[0] = {4, kWidth, kHeight, kPitch, kPitch * kHeight, 0};
    UlxScopedResource external(context);
    UlxGfxMem* memory = nullptr;
    UlxTextureObject* texture = nullptr;
    // The resource takes its layout and its memory from outside, in the two Acquire calls below.
    ASSERT_EQ(UlxResource::Create({context, UlxDimensionType::Tex2D, 1, UlxResourceFlag::kAdoptsStorage},
                                  external.Out()),
              UlxStatus::Ok);
    ASSERT_EQ(UlxGfxMem::Create({.context = context, .size = 4096}, &memory), UlxStatus::Ok);
    ASSERT_EQ(external->AcquireSubResource(context, 0, &image), UlxStatus::Ok);
    ASSERT_EQ(external->AcquireGfxMem(context, 0, memory), UlxStatus::Ok);
    ASSERT_EQ(UlxTextureObject::Create({.context = context}, &texture), UlxStatus::Ok);
    ASSERT_EQ(texture->MapExternalResource(context, external.Get(), UlxDimensionType::Tex2D), UlxStatus::Ok);
    // The texture's own image is valid for the hardware although the external one isn't, so the
    // two are separate and the contents have to be copied for each use.
    EXPECT_TRUE(texture->resource->HwValidateSubResource(texture->Image(0)));
    EXPECT_TRUE(texture->NeedsWorkForEachUse());

    // The second round writes 77 to 196 where the first wrote 1 to 120. A copy made just once
    // would still show the old bytes.
    for (const u8 first : {1, 77}) {
        std::iota(memory->CpuAddress(), memory->CpuAddress() + kPitch * kHeight, first);
        ASSERT_EQ(texture->PreRenderProcessing(context, texture->GetSubResourceRange(nullptr)),
                  UlxStatus::Ok);
        std::vector<u8> read(kPitch * kHeight);
        // The rows are read back at the external pitch, so the two blocks of memory can be
        // compared byte by byte.
        const UlxSurfaceAccessDesc to = {kWidth, kHeight, 1, kPitch, kHeight, &kRgba8, 0, read.data()};
        ASSERT_EQ(UlxTransfer::ReadSubResource(context, {texture->resource, 0, image.WholeBox(), &to}),
                  UlxStatus::Ok);
        EXPECT_TRUE(std::equal(read.begin(), read.end(), memory->CpuAddress()));
    }
    texture->Destroy(context);
    memory->DecRefCount(context);
}

}  // namespace
