/*
 * Checks how images are laid out in memory: padding, pitch, planes, mip chains, compression flags
 * and the small depth buffer called lrz. The tests build resources through the fixture, where New
 * makes an empty one and NewImages fills in its levels and faces, and compare the records with
 * sizes worked out by hand. Packing a chain is a separate step that has to follow the creation of
 * its images. Later tests cover switching compression, checking foreign layouts, staggered start
 * addresses and the sharing of memory between records. A resource is destroyed by the test that
 * made it.
 */
#include "pelk/object/pelkresource.h"
#include "tests/harness/contexttest.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/resource/ulxresource.h"

namespace {

constexpr u32 kTiled = UlxResourceFlag::kTiled;

class PelkResourceTest : public ContextTest {
protected:
    // Takes the data by value to fill in the fixture's context, so callers name just what matters
    // to them. The caller has to destroy the result.
    UlxResource* New(UlxResourceCreateData data) {
        data.context = context;
        UlxResource* made = nullptr;
        EXPECT_EQ(UlxResource::Create(data, &made), UlxStatus::Ok);
        return made;
    }
    // With one image, or with a chain of levels that isn't packed yet.
    struct Images {
        UlxDimensionType kind = UlxDimensionType::Tex2D;
        u32 flags = kTiled;
        _ZEBPIXELFORMAT format = ZEB_PIXELFORMAT_R8G8B8A8_UNORM;
        u32 width, height, depth = 1, samples = 0, levels = 1;
    };
    // Creates the levels one by one, and within a level its faces. Width and height are halved
    // without a lower limit, so a chain must not have more levels than its shorter side allows.
    PelkResource* NewImages(const Images& images) {
        UlxResource* made = New({.kind = images.kind, .levelCount = images.levels, .flags = images.flags});
        const UlxInternalFormat name = UlxFormatUtils::ZebPixFormatToUlxInternalFormat(images.format);
        const UlxFormat format = {name, name, images.format};
        for (u32 level = 0; level < images.levels; ++level) {
            // Only a volume loses slices from level to level; the depth of an array is its number
            // of layers and stays.
            const u32 depth =
                images.kind == UlxDimensionType::Tex3D ? std::max(images.depth >> level, 1u) : images.depth;
            for (u32 face = 0; face < made->LayerCount(); ++face) {
                EXPECT_EQ(made->CreateSubResource({context, images.width >> level, images.height >> level,
                                                   depth, &format, nullptr, level, face,
                                                   UlxRotationAngle::None, images.samples}),
                          UlxStatus::Ok);
            }
        }
        return static_cast<PelkResource*>(made);
    }
};

TEST_F(PelkResourceTest, Layouts) {
    // Compression would put flags in front of the pixels and shift the offsets below, so it is off
    // for colour and depth before the first image is made.
    Settings().colorFenkMode = Settings().depthFenkMode =
        decltype(Settings().colorFenkMode)(PelkFenkMode::Off);
    using enum UlxDimensionType;
    using enum UlxTileMode;
    // Width and height count elements after padding, the pitch is in bytes. For BC1 at 257 x 9
    // there are 65 x 3 blocks; 65 is padded to 128, and 128 blocks of 8 bytes make a pitch of
    // 1024.
    struct Plane {
        u32 width, height, pitch;
        u64 layerSize, offset;
    };
    // The layer size is rounded up to 4096, and a linear image then gets the rows that its last
    // plane lacks to a multiple of four. At 15 x 15 that is 15 * 256 = 3840, rounded to 4096, plus
    // one row of 256. NV12 at 5 x 5 adds one row of 128 for the three rows of its second plane and
    // nothing for the first.
    struct Case {
        UlxDimensionType kind;
        u32 flags;
        _ZEBPIXELFORMAT format;
        u32 width, height, depth, samples;
        UlxTileMode tileMode;
        u64 size;
        std::vector<Plane> planes;
    };
    // A tiled RGBA8 image is padded to 64 x 32 pixels, so 65 x 10 becomes 128 x 32. Three samples
    // are stored as four, which makes the pitch 64 * 4 * 4 = 1024.
    const Case cases[] = {
        {Tex2D, 0, ZEB_PIXELFORMAT_R8G8B8A8_UNORM, 64, 64, 1, 0, Linear, 16384, {{64, 64, 256, 16384, 0}}},
        {Tex2D,
         kTiled,
         ZEB_PIXELFORMAT_R8G8B8A8_UNORM,
         65,
         10,
         1,
         0,
         MacroTiled,
         16384,
         {{128, 32, 512, 16384, 0}}},
        {Tex2DMultisample,
         kTiled,
         ZEB_PIXELFORMAT_R8G8B8A8_UNORM,
         64,
         32,
         1,
         3,
         MacroTiled,
         32768,
         {{64, 32, 1024, 32768, 0}}},
        // Narrow images aren't tiled; linear ones end with whole groups of four rows.
        {Tex2D,
         kTiled,
         ZEB_PIXELFORMAT_R8G8B8A8_UNORM,
         16,
         16,
         1,
         0,
         MacroTiled,
         8192,
         {{64, 32, 256, 8192, 0}}},
        {Tex2D,
         kTiled,
         ZEB_PIXELFORMAT_R8G8B8A8_UNORM,
         15,
         15,
         1,
         0,
         Linear,
         4096 + 256,
         {{64, 15, 256, 4096, 0}}},
        // Depth is always tiled, three-byte pixels never.
        {Tex2D, 0, ZEB_PIXELFORMAT_D24_UNORM_S8_UINT, 8, 8, 1, 0, MacroTiled, 8192, {{64, 32, 256, 8192, 0}}},
        {Tex2D, kTiled, ZEB_PIXELFORMAT_R8G8B8_UNORM, 64, 4, 1, 0, Linear, 4096, {{64, 4, 192, 4096, 0}}},
        {Tex2DArray, 0, ZEB_PIXELFORMAT_R8_UNORM, 100, 64, 3, 0, Linear, 3 * 8192, {{128, 64, 128, 8192, 0}}},
        // Blocks and groups of pixels count as one element.
        {Tex2D, 0, ZEB_PIXELFORMAT_BC1_UNORM, 257, 9, 1, 0, Linear, 4096 + 1024, {{128, 3, 1024, 4096, 0}}},
        {Tex2D,
         0,
         _ZEBPIXELFORMAT(654),
         193,
         4,
         1,
         0,
         Linear,
         8192 + 1024,
         {{128, 4, 512, 4096, 0}, {64, 2, 512, 4096, 4096}}},
        {Tex2D,
         0,
         ZEB_PIXELFORMAT_NV12,
         5,
         5,
         1,
         0,
         Linear,
         8192 + 128,
         {{64, 5, 64, 4096, 0}, {64, 3, 128, 4096, 4096}}},
        {Tex2D,
         0,
         ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR,
         64,
         32,
         1,
         0,
         MacroTiled,
         8192 + 4096,
         {{64, 32, 256, 8192, 0}, {64, 32, 64, 4096, 8192}}},
        {None, kTiled, ZEB_PIXELFORMAT_R8_UINT, 5000, 1, 1, 1, Linear, 8192, {{5000, 1, 5000, 8192, 0}}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "format " << c.format << ", " << c.width << " x " << c.height);
        // The storage flag is just a wish: some rows with kTiled expect a linear image, and depth
        // is tiled without it.
        UlxResource* resource = New({.kind = c.kind, .levelCount = 1, .flags = c.flags});
        // By its name a format with separate planes knows what is in them.
        UlxInternalFormat name = UlxFormatUtils::ZebPixFormatToUlxInternalFormat(c.format);
        if (c.format == ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR) name = UlxInternalFormat::DEPTH32F_STENCIL8;
        const UlxFormat format = {name, name, c.format};
        ASSERT_EQ(resource->CreateSubResource({.context = context,
                                               .width = c.width,
                                               .height = c.height,
                                               .depth = c.depth,
                                               .format = &format,
                                               .samples = c.samples}),
                  UlxStatus::Ok);
        const UlxSubResource& image = *resource->SubResource(0);
        EXPECT_EQ(image.tileMode, c.tileMode);
        EXPECT_EQ(image.alignment, c.tileMode == Linear ? 64u : 4096u);
        EXPECT_EQ(image.size, c.size);
        EXPECT_EQ(image.planeCount, c.planes.size());
        for (u32 i = 0; i < c.planes.size(); ++i) {
            const UlxSubResourcePlane& plane = image.planes[i];
            EXPECT_EQ(plane.width, c.planes[i].width);
            EXPECT_EQ(plane.height, c.planes[i].height);
            EXPECT_EQ(plane.pitch, c.planes[i].pitch);
            EXPECT_EQ(plane.layerSize, c.planes[i].layerSize);
            EXPECT_EQ(plane.offset, c.planes[i].offset);
        }
        // The row of kind None has an unpadded pitch of 5000 bytes. It is the one layout here that
        // the check has to refuse.
        EXPECT_EQ(resource->HwValidateSubResource(&image), c.kind != None);
        resource->Destroy(context);
    }
}

TEST_F(PelkResourceTest, PackedChains) {
    using enum UlxDimensionType;
    // The offsets are those of the levels from 0 up in one face, and a row may list fewer levels
    // than the chain has.
    struct Case {
        Images images;
        u32 face;
        std::vector<u64> offsets, layerSizes;
        u64 size;
    };
    // 256 x 256, 128 x 128 and 64 x 64 pixels of four bytes: 262144 + 65536 + 16384. Layers and
    // faces hold a whole chain each, so this is also the distance from one layer to the next at
    // every level, and face 3 begins at 3 * kChain.
    constexpr u64 kChain = 344064, kFlags = 4096;
    constexpr _ZEBPIXELFORMAT kRgba = ZEB_PIXELFORMAT_R8G8B8A8_UNORM;
    constexpr u64 kWithFlags = kChain + 3 * kFlags;
    // In the first volume level 2 needs 32 rows of 256 bytes, 8192. Level 3 would need 16 rows,
    // 4096, but keeps the 8192. In the second, level 1 needs 256 rows of 256 bytes, 65536, and
    // because a level may be at most four times the next, level 0 grows from 131072 to 262144.
    const Case cases[] = {
        {{Tex2DArray, 0, kRgba, 256, 256, 3, 0, 3},
         0,
         {0, 262144, 327680},
         {kChain, kChain, kChain},
         3 * kChain},
        {{CubeMap, 0, kRgba, 256, 256, 1, 0, 3},
         3,
         {3 * kChain, 3 * kChain + 262144},
         {kChain, kChain},
         6 * kChain},
        // Each level has its flags in front of it.
        {{Tex2D, kTiled, kRgba, 256, 256, 1, 0, 3},
         0,
         {kFlags, 262144 + 2 * kFlags},
         {kWithFlags, kWithFlags},
         kWithFlags + kFlags},
        // The slices of a volume shrink to a quarter, until the rows' padding keeps them from it.
        {{Tex3D, 0, kRgba, 128, 128, 2, 0, 4},
         0,
         {0, 131072, 147456, 155648},
         {65536, 16384, 8192, 8192},
         163840},
        // A level that needs more than the least size can be makes those before it larger.
        {{Tex3D, 0, kRgba, 64, 512, 1, 0, 2}, 0, {0, 262144}, {262144, 65536}, 327680},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        PelkResource* resource = NewImages(c.images);
        // Until this call the images have the layouts of single ones; it places the levels behind
        // one another.
        resource->HwPackMipmapArray(0, c.images.levels - 1, 0);
        for (u32 level = 0; level < c.offsets.size(); ++level) {
            const UlxSubResourcePlane& plane =
                resource->SubResource(resource->CalcSubResIndex(level, c.face))->planes[0];
            EXPECT_EQ(plane.offset, c.offsets[level]) << level;
            EXPECT_EQ(plane.layerSize, c.layerSizes[level]) << level;
        }
        EXPECT_EQ(resource->HwCalcPackedMipmapArraySize(context, 0, c.images.levels - 1), c.size);
        resource->Destroy(context);
    }
}

TEST_F(PelkResourceTest, FlagsAndLrzBuffers) {
    // The flags have 272 rows: 272 * 512 is 139264 exactly, and 272 * 128 = 34816 is rounded up to
    // 36864. The lrz buffer has an eighth of the width and height, 240 x 136 with 135 rounded up,
    // and four samples double both sides.
    struct Case {
        _ZEBPIXELFORMAT format;
        u32 samples;
        u32 flagPitch, flagSize;  // 0: not compressed
        u32 lrzWidth, lrzHeight, lrzSize;
    };
    // Fields left out are zero, so a row with nothing but a format expects neither flags nor an
    // lrz buffer.
    for (const Case& c : {Case{ZEB_PIXELFORMAT_R8G8B8A8_UNORM, 0, 128, 36864},
                          {ZEB_PIXELFORMAT_R8G8B8A8_UNORM, 4, 512, 139264},
                          {ZEB_PIXELFORMAT_R32G32B32A32_UINT, 0, 512, 139264},
                          {ZEB_PIXELFORMAT_R32G32B32A32_FLOAT},
                          {ZEB_PIXELFORMAT_R8_UNORM},
                          {ZEB_PIXELFORMAT_S8_UINT},
                          {ZEB_PIXELFORMAT_D24_UNORM_S8_UINT, 0, 128, 36864, 240, 136, 69632},
                          {ZEB_PIXELFORMAT_D24_UNORM_S8_UINT, 4, 512, 139264, 480, 272, 262144}}) {
        SCOPED_TRACE(testing::Message() << c.format << " with " << c.samples);
        PelkResource* resource =
            NewImages({.format = c.format, .width = 1920, .height = 1080, .samples = c.samples});
        const PelkSubResource& image = *resource->HwSubResource(0);
        EXPECT_EQ(resource->HwCompressionEnabled(0), c.flagSize != 0);
        EXPECT_EQ(image.flagBuffers[0].pitch, c.flagPitch);
        // The pixels begin right behind the flags.
        EXPECT_EQ(image.planes[0].offset, c.flagSize);
        EXPECT_EQ(std::tuple(image.lrz.width, image.lrz.height, image.lrz.size),
                  std::tuple(c.lrzWidth, c.lrzHeight, c.lrzSize));
        if (c.lrzSize) {
            // Announces that the image will be drawn with four samples. The lrz memory must then
            // hold the four-sample size of 262144 bytes, even for the image that began with 69632.
            // The reference above still has to show the record afterwards, as the new memory is
            // read through it.
            EXPECT_EQ(resource->HwNotifyMSAARenderToTexture(context, 0, 4), UlxStatus::Ok);
            EXPECT_GE(image.lrz.memory->Size(), 262144u);
        }
        resource->Destroy(context);
    }
}

TEST_F(PelkResourceTest, AnOutsideClientSwitchesCompressionBeforeThereIsMemory) {
    using enum UlxExternalClientHwAttr;
    PelkResource* video = NewImages({.flags = 0, .format = ZEB_PIXELFORMAT_NV12, .width = 64, .height = 64});
    // A copy, since the calls below change the record itself. Switching compression on and off
    // again has to bring back these planes and this size.
    const UlxSubResource plain = *video->SubResource(0);
    u64 value;
    // Without compression the second plane has no flags whose place could be told, so the query
    // fails instead of giving an offset.
    EXPECT_EQ(video->HwGetAttribute(context, 0, FlagOffset1, &value), UlxStatus::Failed);
    EXPECT_EQ(video->HwSetAttribute(context, 0, Compression, 1), UlxStatus::Ok);
    EXPECT_EQ(video->HwGetAttribute(context, 0, FlagOffset1, &value), UlxStatus::Ok);
    EXPECT_EQ(value, 8192u);
    EXPECT_EQ(video->HwSetAttribute(context, 0, Compression, 0), UlxStatus::Ok);
    EXPECT_TRUE(std::ranges::equal(video->SubResource(0)->planes, plain.planes));
    EXPECT_EQ(video->SubResource(0)->size, plain.size);
    video->Destroy(context);

    PelkResource* grey = NewImages({.format = ZEB_PIXELFORMAT_R8_UNORM, .width = 64, .height = 64});
    // A format that can't be compressed refuses the switch, even though this image is tiled.
    EXPECT_EQ(grey->HwSetAttribute(context, 0, Compression, 1), UlxStatus::Failed);
    grey->Destroy(context);
}

TEST_F(PelkResourceTest, LayoutsFromElsewhereAreChecked) {
    UlxResource* resource = New({.kind = UlxDimensionType::Tex2D});
    struct Case {
        u32 elementSize, pitch;
        u64 offset;
        bool valid;
    };
    // The first plane is acceptable in all rows, so the verdict hangs on the second: a pitch of
    // 200 and an offset of 32 aren't multiples of 64, and an element can't have size zero. One bad
    // plane is enough to refuse the image.
    for (const Case& c :
         {Case{4, 256, 4096, true}, {4, 200, 0, false}, {4, 256, 32, false}, {0, 256, 0, false}}) {
        UlxSubResource image = {.planeCount = 2};
        image.planes[0] = {.elementSize = 1, .pitch = 64};
        image.planes[1] = {.elementSize = c.elementSize, .pitch = c.pitch, .offset = c.offset};
        EXPECT_EQ(resource->HwValidateSubResource(&image), c.valid) << c.elementSize << " " << c.pitch;
    }
    resource->Destroy(context);
}

TEST_F(PelkResourceTest, LargeTexturesBeginAtDifferentPlaces) {
    Settings().textureStartOffsetThreshold = 64;
    Settings().textureStartOffsetCount = 3;
    Settings().textureStartOffsetStep = 4096;
    // The settings are in place before the new context is made, which then starts its sequence of
    // offsets at 0.
    RenewContext();
    // Each call uses a resource of its own, so the sequence has to be kept outside the resource.
    auto offset = [this](UlxMemType type, u64 size) {
        UlxResource* resource = New({.kind = UlxDimensionType::Tex2D, .memoryType = type});
        const u32 found = resource->HwCalcAddressOffset(context, size, false);
        resource->Destroy(context);
        return found;
    };
    // The threshold is in units of 1024 bytes, so 65536 just reaches it. Three places at steps of
    // 4096 are used in turn, then the first comes again.
    for (u32 expected : {0u, 4096u, 8192u, 0u, 4096u})
        EXPECT_EQ(offset(UlxMemType::GLTexture, 65536), expected);
    EXPECT_EQ(offset(UlxMemType::GLTexture, 65535), 0u);
    EXPECT_EQ(offset(UlxMemType::GLRenderbuffer, 65536), 0u);
    // The small texture and the renderbuffer got 0 without using up a place. The turn after 4096
    // is therefore still due, and an immutable texture takes it.
    EXPECT_EQ(offset(UlxMemType::GLTextureImmutable, 65536), 8192u);
}

// The small depth copy of an image belongs to all records of it.
TEST_F(PelkResourceTest, CopiesOfARecordShareItsMemory) {
    UlxResource* adopter = New({.kind = UlxDimensionType::Tex2D, .flags = UlxResourceFlag::kAdoptsStorage});
    UlxGfxMem* memory = nullptr;
    ASSERT_EQ(UlxGfxMem::Create({.context = context, .size = 4096}, &memory), UlxStatus::Ok);
    PelkSubResource source = {};
    // The flag tells that the record is a PelkSubResource. Without it the source may be just the
    // common part, and reading its lrz would go past the end of the object.
    source.flags = UlxSubResourceFlag::kHardwarePart;
    source.lrz.memory = memory;
    // Takes a second reference to the memory besides the one from Create. Destroying the adopter
    // gives that one back, and the test releases its own at the end.
    ASSERT_EQ(adopter->AcquireSubResource(context, 0, &source), UlxStatus::Ok);
    EXPECT_EQ(static_cast<PelkSubResource*>(adopter->SubResource(0))->lrz.memory, memory);

    // A record of the window side has none.
    const UlxSubResource foreign = {.width = 7};
    ASSERT_EQ(adopter->AcquireSubResource(context, 1, &foreign), UlxStatus::Ok);
    EXPECT_EQ(adopter->SubResource(1)->width, 7u);
    // The stored record is a full hardware record even when its source wasn't, so it carries the
    // flag that the source lacked.
    EXPECT_EQ(adopter->SubResource(1)->flags,
              UlxSubResourceFlag::kDefined | UlxSubResourceFlag::kHardwarePart);

    adopter->Destroy(context);
    memory->DecRefCount(context);  // the fixture would notice if it were the wrong number of references
}

}  // namespace
