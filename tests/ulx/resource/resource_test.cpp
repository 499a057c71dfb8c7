/*
 * Checks how a texture or buffer resource counts its slots, gets memory, packs levels together and
 * survives failing allocations, against a real context supplied by the fixture. Tests make a
 * resource, put images into its slots and then prepare a range of levels for the GPU, which is the
 * step that allocates memory. They then look at the slots, offsets, change counter and memory
 * pointers that result. Resources are destroyed by hand at the end of a test, while the context
 * still exists. Settings are changed before the resource, or the renewed context, that is to see
 * them.
 */
#include <set>
#include <thread>

#include "tests/harness/allocations.h"
#include "tests/harness/contexttest.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/resource/ulxswapbuffers.h"

namespace {

using enum UlxDimensionType;

constexpr UlxFormat kRgba8 = {UlxInternalFormat::RGBA8, UlxInternalFormat::RGBA8,
                              ZEB_PIXELFORMAT_R8G8B8A8_UNORM};
constexpr UlxFormat kR32ui = {UlxInternalFormat::R32UI, UlxInternalFormat::R32UI, ZEB_PIXELFORMAT_R32_UINT};

// Ranges are half open, so the end is one past the last level or layer: Single(1) covers level 1
// and layer 0 as {1, 2, 0, 1}.
constexpr UlxSubResourceRange Single(u32 level, u32 layer = 0) {
    return {level, level + 1, layer, layer + 1, true};
}

class ResourceTest : public ContextTest {
protected:
    // Takes the data by value so that a test can name just the fields it cares about and the
    // context is filled in here. The result of the creation stays in status, and the pointer is
    // null if the creation was refused, so tests that expect a refusal look at both.
    UlxResource* New(UlxResourceCreateData data) {
        data.context = context;
        UlxResource* made = nullptr;
        status = UlxResource::Create(data, &made);
        return made;
    }
    // The images are square and RGBA8. Creating one in a slot that is already taken replaces the
    // image there, which several tests rely on.
    UlxStatus CreateImage(UlxResource* resource, u32 size, u32 level, u32 layer = 0) {
        return resource->CreateSubResource({.context = context,
                                            .width = size,
                                            .height = size,
                                            .format = &kRgba8,
                                            .level = level,
                                            .layer = layer});
    }
    // A texture whose first levels are there.
    UlxResource* NewTexture(u32 size, u32 levels, u32 flags = 0) {
        // Level i gets size >> i, so NewTexture(64, 3) has images of 64, 32 and 16 pixels. None of
        // them has memory until something prepares it.
        UlxResource* made = New({.kind = Tex2D, .flags = flags, .memoryType = UlxMemType::GLTexture});
        for (u32 i = 0; i < levels; ++i) EXPECT_EQ(CreateImage(made, size >> i, i), UlxStatus::Ok);
        return made;
    }
    // Counts slots that have memory, not separate allocations. Three levels packed into one
    // UlxGfxMem count as 3.
    static u32 Memories(const UlxResource* resource) {
        u32 count = 0;
        for (u32 i = 0; i < resource->slotCount; ++i) count += resource->memories[i] != nullptr;
        return count;
    }
};

TEST_F(ResourceTest, SlotsOfEachKind) {
    // The limits are powers of two, and a full chain down to one pixel has log2(limit) + 1 levels:
    // 16384 gives 15, 2048 gives 12 and 512 gives 10.
    Settings().maxTextureSize = 16384;
    Settings().max3dTextureSize = 2048;
    Settings().maxCubeMapTextureSize = 512;
    struct Case {
        UlxDimensionType kind;
        u32 asked;
        u32 levels;  // 0: refused
        u32 slots;
    };
    // Asking for 0 levels means the full chain, and one more than the full chain is refused. A
    // cube map has a slot for each face of a level, 10 * 6 = 60, while the two array kinds have
    // one slot for a level whatever their layers. None and External come down to one level even if
    // 9 are asked for, but a multisample texture with 2 is refused.
    for (const Case& c : {Case{Tex2D, 0, 15, 15},
                          {Tex2D, 15, 15, 15},
                          {Tex2D, 16, 0, 0},
                          {Tex2DArray, 3, 3, 3},
                          {Tex3D, 0, 12, 12},
                          {CubeMap, 0, 10, 60},
                          {CubeMap, 11, 0, 0},
                          {CubeMapArray, 2, 2, 2},
                          {None, 9, 1, 1},
                          {External, 9, 1, 1},
                          {Tex2DMultisample, 1, 1, 1},
                          {Tex2DMultisample, 2, 0, 0},
                          {Buffer, 0, 1, 1}}) {
        SCOPED_TRACE(testing::Message() << u32(c.kind) << " with " << c.asked);
        UlxResource* resource = New({.kind = c.kind, .levelCount = c.asked});
        EXPECT_EQ(status, c.levels ? UlxStatus::Ok : UlxStatus::Unsupported);
        // The later checks dereference the pointer, so a mismatch has to end the test here.
        ASSERT_EQ(resource != nullptr, c.levels != 0);
        if (!resource) continue;
        EXPECT_EQ(resource->levelCount, c.levels);
        EXPECT_EQ(resource->slotCount, c.slots);
        resource->Destroy(context);
    }
}

TEST_F(ResourceTest, FacesOfACubeMapHaveTheirOwnSlots) {
    // The two orders number the slots differently. With 10 levels, level 1 of face 2 is 2 * 10 + 1
    // = 21 if the levels of a face lie together, and 1 * 6 + 2 = 8 if the faces of a level do.
    for (u32 order : {0u, 1u}) {
        Settings().subResourceMipOrder = decltype(Settings().subResourceMipOrder)(order);
        RenewContext();
        UlxResource* cube = New({.kind = CubeMap, .levelCount = 10});
        EXPECT_EQ(cube->CalcSubResIndex(1, 2), order ? 8u : 21u);
        std::set<u32> slots;
        for (u32 level = 0; level < 10; ++level) {
            for (u32 face = 0; face < kUlxCubemapFaces; ++face)
                slots.insert(cube->CalcSubResIndex(level, face));
        }
        // Sixty different indices with 59 as the largest mean that the numbering has neither gaps
        // nor duplicates, so it can index the slot array directly.
        EXPECT_EQ(slots.size(), 60u);
        EXPECT_EQ(*slots.rbegin(), 59u);
        // No image takes the place of another face.
        EXPECT_EQ(CreateImage(cube, 4, 10, 0), UlxStatus::Failed);
        // Without a check of the level and the face on their own, a computed index could still be
        // in range. Level 10 of face 0 would be index 10 in the first order, which is level 0 of
        // face 1, and face 6 of level 0 would be index 6 in the second, which is level 1 of face
        // 0.
        EXPECT_EQ(CreateImage(cube, 4, 0, 6), UlxStatus::Failed);
        cube->Destroy(context);
    }
}

TEST_F(ResourceTest, LayersLieInTheirPlanes) {
    constexpr UlxFormat kNv12 = {UlxInternalFormat::None, UlxInternalFormat::None, ZEB_PIXELFORMAT_NV12};
    // Only level 1 gets an image, so level 0 is an empty slot and level 2 is past the end. Both
    // have to answer with zeros.
    UlxResource* array = New({.kind = Tex2DArray, .levelCount = 2});
    ASSERT_EQ(array->CreateSubResource(
                  {.context = context, .width = 64, .height = 64, .depth = 3, .format = &kNv12, .level = 1}),
              UlxStatus::Ok);
    EXPECT_EQ(array->NumLayers(1), 3u);
    // A luma layer takes 64 * 64 = 4096 bytes, so layer 2 begins at 8192. The second plane starts
    // after three luma layers, and its layer 2 is at (3 + 2) * 4096 = 20480.
    EXPECT_EQ(array->ImageOffset(1, 0, 2), 2 * 4096u);
    EXPECT_EQ(array->ImageOffset(1, 1, 2), (3 + 2) * 4096u);  // behind the luma of all layers
    for (u32 missing : {0u, 2u}) {
        EXPECT_EQ(array->NumLayers(missing), 0u);
        EXPECT_EQ(array->ImageOffset(missing, 0, 2), 0u);
    }
    array->Destroy(context);
}

TEST_F(ResourceTest, SampleCountsAreThoseOfTheGpu) {
    struct Case {
        const UlxFormat& format;
        u32 asked;
        u32 samples;
    };
    // A count between two supported ones is rounded up, as 3 becomes 4. The result 0 stands both
    // for no multisampling asked and for a count the format can't have, so callers must compare it
    // with what they asked for.
    for (const Case& c : {Case{kRgba8, 0, 0},
                          {kRgba8, 1, 1},
                          {kRgba8, 3, 4},
                          {kRgba8, 8, 0},
                          {kR32ui, 1, 1},
                          {kR32ui, 2, 0}}) {
        EXPECT_EQ(UlxResource::AdjustSampleCount(context, c.format, c.asked), c.samples) << c.asked;
    }
}

TEST_F(ResourceTest, MemoryComesWithTheFirstUseAndGoesWithTheImage) {
    UlxResource* texture = NewTexture(64, 3);
    EXPECT_EQ(Memories(texture), 0u);
    EXPECT_EQ(texture->PreparePackedGpuAccess(context, Single(1)), UlxStatus::Ok);
    EXPECT_EQ(Memories(texture), 1u);
    UlxGfxMem* memory = texture->GfxMem(1);
    ASSERT_NE(memory, nullptr);
    EXPECT_GE(memory->Size(), texture->SubResource(1)->size);
    // The range takes in level 1, which already has memory of its own. Afterwards levels 1 and 2
    // share one allocation, so a memory pointer fetched before a wider preparation may no longer
    // be the one in use.
    EXPECT_EQ(texture->PreparePackedGpuAccess(context, {.endLevel = 3, .endLayer = 1}), UlxStatus::Ok);
    EXPECT_EQ(Memories(texture), 3u);
    EXPECT_EQ(texture->GfxMem(1), texture->GfxMem(2));

    // A new image in the slot needs new memory, and readers notice.
    const u32 changes = texture->changeCount;
    // Replacing an image drops the memory of its slot even when the size is the same, here 32
    // again. The change counter moves as well, so that whoever cached the old state can tell.
    EXPECT_EQ(CreateImage(texture, 32, 1), UlxStatus::Ok);
    EXPECT_EQ(texture->GfxMem(1), nullptr);
    EXPECT_NE(texture->changeCount, changes);
    EXPECT_EQ(texture->PreparePackedGpuAccess(context, Single(1)), UlxStatus::Ok);
    EXPECT_NE(texture->GfxMem(1), nullptr);
    texture->DestroySubResource(context, 1);
    EXPECT_EQ(texture->SubResource(1), nullptr);
    EXPECT_EQ(texture->GfxMem(1), nullptr);

    // Levels that don't go together can't be used as a range, but one by one.
    EXPECT_EQ(CreateImage(texture, 20, 1), UlxStatus::Ok);
    EXPECT_EQ(texture->PreparePackedGpuAccess(context, {.endLevel = 2, .endLayer = 1}),
              UlxStatus::Unsupported);
    EXPECT_EQ(texture->PreparePackedGpuAccess(context, Single(1)), UlxStatus::Ok);
    // By now both levels have memory, but the range is still refused: the sizes decide, not
    // whether memory is there.
    EXPECT_EQ(texture->PreparePackedGpuAccess(context, {.endLevel = 2, .endLayer = 1}),
              UlxStatus::Unsupported);
    // Level 5 has no image, and a range that names a missing level is refused rather than treated
    // as empty.
    EXPECT_EQ(texture->PreparePackedGpuAccess(context, {.firstLevel = 5, .endLevel = 6, .endLayer = 1}),
              UlxStatus::Unsupported);
    texture->Destroy(context);

    // An image without pixels needs none.
    texture = New({.kind = Tex2D});
    EXPECT_EQ(CreateImage(texture, 0, 0), UlxStatus::Ok);
    // An empty image is a success without memory, so a caller can't take Ok to mean that GfxMem
    // returns something.
    EXPECT_EQ(texture->PreparePackedGpuAccess(context, Single(0)), UlxStatus::Ok);
    EXPECT_EQ(Memories(texture), 0u);
    texture->Destroy(context);
}

TEST_F(ResourceTest, TheFirstUseCompletesTheMipChain) {
    struct Case {
        u32 flags;
        u32 firstLevel;    // that exists
        u32 foreignLevel;  // has another size than the chain
        u32 memories;
    };
    constexpr u32 kNoLevel = 99;
    // A 64 pixel base has 7 levels: 64, 32, 16, 8, 4, 2 and 1. Starting at level 2 with 16 pixels
    // leaves 5, and the 5 pixel image at level 0 is passed over. With the foreign image at level
    // 1, directly behind the base, the chain isn't completed and just the base gets memory.
    for (const Case& c : {Case{UlxResourceFlag::kAllLevels, 0, kNoLevel, 7},
                          {UlxResourceFlag::kAllLevelsIfSet, 0, kNoLevel, 7},
                          {0, 0, kNoLevel, 1},
                          {UlxResourceFlag::kAllLevels, 2, 0, 5},
                          {UlxResourceFlag::kAllLevels, 0, 1, 1}}) {
        SCOPED_TRACE(testing::Message() << c.flags << " from " << c.firstLevel);
        UlxResource* texture = New({.kind = Tex2D, .flags = c.flags});
        EXPECT_EQ(CreateImage(texture, 64 >> c.firstLevel, c.firstLevel), UlxStatus::Ok);
        if (c.foreignLevel != kNoLevel) {
            EXPECT_EQ(CreateImage(texture, 5, c.foreignLevel), UlxStatus::Ok);
        }
        // Only one level is asked for, so any further slots with memory come from the flags.
        EXPECT_EQ(texture->PreparePackedGpuAccess(context, Single(c.firstLevel)), UlxStatus::Ok);
        EXPECT_EQ(Memories(texture), c.memories);
        // Levels that were added by the preparation don't count as mip levels of the application,
        // but the foreign image does, as it was created explicitly.
        EXPECT_EQ(texture->HasSingleMipLevel(), c.foreignLevel == kNoLevel);  // the others don't count
        if (c.memories > 1) {
            const UlxSubResource* last = texture->SubResource(6);
            ASSERT_NE(last, nullptr);
            EXPECT_EQ(last->width, 1u);
            // The added levels lack kDefined, which tells them apart from images that somebody
            // specified.
            EXPECT_FALSE(last->flags & UlxSubResourceFlag::kDefined);
        }
        texture->Destroy(context);
    }
}

TEST_F(ResourceTest, ShortMemoryLeavesNothingBehind) {
    // Goes through creation, six faces of 2 x 2 pixels and the first use, which because of
    // kAllLevels has to add the 1 x 1 level. It stops at the first failure but still destroys the
    // cube, so the number of live allocations afterwards shows what a failure left behind.
    auto run = [this](UlxStatus* result) {
        UlxResource* cube = New({.kind = CubeMap, .levelCount = 2, .flags = UlxResourceFlag::kAllLevels});
        *result = status;
        if (!cube) return;
        for (u32 face = 0; *result == UlxStatus::Ok && face < 6; ++face)
            *result = CreateImage(cube, 2, 0, face);
        if (*result == UlxStatus::Ok) *result = cube->PreparePackedGpuAccess(context, Single(0));
        cube->Destroy(context);
    };
    UlxStatus result;
    run(&result);  // the pools keep what they have got once
    ASSERT_EQ(result, UlxStatus::Ok);
    const size_t before = LiveHeapAllocations();
    u32 failures = 0;
    // Lets the n-th heap allocation of a run fail, for n = 1, 2 and so on. The loop ends once a
    // run gets by without reaching its n-th allocation, so each allocation of the sequence has had
    // its turn.
    for (u32 n = 1;; ++n) {
        FailHeapAllocation(n);
        run(&result);
        if (!FailHeapAllocation(0)) break;
        EXPECT_EQ(before, LiveHeapAllocations()) << n;
        // Not counted for each n, since a run may cope with a failed allocation and return
        // something else. The minimum below makes sure that the loop didn't end early.
        failures += result == UlxStatus::OutOfMemory;
    }
    EXPECT_GT(failures, 10u);
}

// What has memory keeps it, and the next use gets the rest.
TEST_F(ResourceTest, APreparationThatFailedGoesOn) {
    UlxResource* texture = NewTexture(1024, 3);
    const UlxSubResourceRange all = {.endLevel = 3, .endLayer = 1};
    // Level 0 has its memory before the shortage begins, so the failing preparation has something
    // it must not lose.
    EXPECT_EQ(texture->PreparePackedGpuAccess(context, Single(0)), UlxStatus::Ok);
    ExhaustMemory(true);
    EXPECT_EQ(texture->PreparePackedGpuAccess(context, all), UlxStatus::OutOfMemory);
    ExhaustMemory(false);
    EXPECT_EQ(Memories(texture), 1u);
    EXPECT_EQ(texture->PreparePackedGpuAccess(context, all), UlxStatus::Ok);
    EXPECT_EQ(Memories(texture), 3u);

    // An image that can't be made leaves the old one in its place.
    const UlxSubResource* old = texture->SubResource(0);
    UlxGfxMem* memory = texture->GfxMem(0);
    FailHeapAllocation(1);
    EXPECT_EQ(CreateImage(texture, 64, 0), UlxStatus::OutOfMemory);
    EXPECT_EQ(texture->SubResource(0), old);
    EXPECT_EQ(texture->GfxMem(0), memory);
    texture->Destroy(context);
}

TEST_F(ResourceTest, ALevelThatIsSpecifiedAgainTakesItsOldPlaceUnlessCommandsReadThat) {
    UlxResource* texture = NewTexture(64, 3, UlxResourceFlag::kTiled);
    // Half open again: levels 0 to 2 and layer 0, which is the whole texture.
    const UlxSubResourceRange all = {.endLevel = 3, .endLayer = 1};
    ASSERT_EQ(texture->PreparePackedGpuAccess(context, all), UlxStatus::Ok);
    const u64 offset = texture->AllocOffset(2);
    for (const bool busy : {false, true}) {
        // Read anew in each round, because the busy round moves the texture to another address.
        const u64 address = texture->GfxMem(0)->GpuAddress();
        if (busy) texture->UpdatePackedGfxMemReference(context->cmdMgr, all, UlxAccessType::Read);
        // Same size and level as before, so the old place at the old offset fits exactly. Without
        // pending commands the level goes back there and the address stays. With a pending read it
        // would overwrite what the commands still need, so the whole pack moves to new memory with
        // the same offsets.
        EXPECT_EQ(CreateImage(texture, 16, 2), UlxStatus::Ok);
        // A part of the packed range doesn't begin at the start of the memory.
        EXPECT_EQ(texture->PreparePackedGpuAccess(context, {1, 3, 0, 1}), UlxStatus::Ok);
        // Preparing just levels 1 and 2 must not shrink the pack to them. Level 0 would otherwise
        // be cut off from the memory it shares.
        EXPECT_EQ(texture->packedRange, all);
        EXPECT_EQ(texture->AllocOffset(2), offset);
        EXPECT_EQ(texture->GfxMem(2), texture->GfxMem(0));
        EXPECT_EQ(texture->GfxMem(2)->GpuAddress() != address, busy);
    }
    texture->Destroy(context);
}

TEST_F(ResourceTest, AChangeOfTilingThatFailsChangesNothing) {
    UlxResource* texture = NewTexture(256, 2, UlxResourceFlag::kTiled);
    for (u32 slot : {0u, 1u}) ASSERT_EQ(texture->PrepareGpuAccess(context, slot), UlxStatus::Ok);
    const UlxGfxMem* memory = texture->GfxMem(1);
    const u64 offset = texture->AllocOffset(1);
    u32 failures = 0;
    // Fails the first allocation of Detile, then the second and so on, until one attempt succeeds.
    // The texture is the same throughout, so a half-done change from one attempt would show up in
    // the checks or spoil the next.
    for (;; ++failures) {
        FailHeapAllocation(failures + 1);
        status = texture->Detile(context);
        FailHeapAllocation(0);
        if (status == UlxStatus::Ok) break;
        ASSERT_TRUE(texture->flags & UlxResourceFlag::kTiled);
        // Flag, tile mode, memory and offset have to change together. Memory read with the wrong
        // tile mode would give scrambled pixels.
        ASSERT_EQ(texture->SubResource(0)->tileMode, UlxTileMode::MacroTiled);
        ASSERT_EQ(texture->GfxMem(1), memory);
        ASSERT_EQ(texture->AllocOffset(1), offset);
    }
    EXPECT_GT(failures, 5u);
    EXPECT_EQ(texture->SubResource(1)->tileMode, UlxTileMode::Linear);
    texture->Destroy(context);
}

TEST_F(ResourceTest, ListingsOfMemoryNameTheImage) {
    Settings().gpuMemDescriptions = true;
    RenewContext();
    UlxResource* texture = NewTexture(64, 2);
    ASSERT_EQ(texture->PreparePackedGpuAccess(context, Single(1)), UlxStatus::Ok);
    u32 found = 0;
    for (const pvntest::MemoryInfo& memory : pvntest::LiveMemory()) {
        // The size in the text is that of the prepared image, 64 >> 1 = 32, and not that of the
        // base level. Level 0 has no memory yet, so just one entry matches.
        found += memory.text == "GLTexture 32x32,0x0de1,1,0x8058";
    }
    EXPECT_EQ(found, 1u);
    texture->Destroy(context);
}

TEST_F(ResourceTest, StorageIsAdopted) {
    UlxResource* texture = NewTexture(64, 1);
    ASSERT_EQ(texture->PreparePackedGpuAccess(context, Single(0)), UlxStatus::Ok);
    UlxGfxMem* memory = texture->GfxMem(0);
    // Without kAdoptsStorage a resource refuses foreign images and memory, even the null that
    // would merely release them.
    EXPECT_EQ(texture->AcquireSubResource(context, 0, nullptr), UlxStatus::Failed);
    EXPECT_EQ(texture->AcquireGfxMem(context, 0, nullptr), UlxStatus::Failed);

    UlxResource* adopter = New({.kind = Tex2D, .levelCount = 2, .flags = UlxResourceFlag::kAdoptsStorage});
    EXPECT_EQ(adopter->AcquireSubResource(context, 1, texture->SubResource(0)), UlxStatus::Ok);
    EXPECT_EQ(adopter->PreparePackedGpuAccess(context, Single(1)), UlxStatus::Ok);
    EXPECT_EQ(adopter->GfxMem(1), nullptr);  // it never has any of its own
    EXPECT_EQ(adopter->AcquireGfxMem(context, 1, memory), UlxStatus::Ok);
    // Adopting what is already held is a success, so callers needn't check first.
    EXPECT_EQ(adopter->AcquireGfxMem(context, 1, memory), UlxStatus::Ok);
    // The image came from slot 0 of the texture and now reports the adopter's slot 1.
    EXPECT_EQ(adopter->SubResource(1)->slot, 1u);
    EXPECT_EQ(adopter->AcquireSubResource(context, 2, texture->SubResource(0)), UlxStatus::Failed);
    EXPECT_EQ(adopter->AcquireGfxMem(context, 2, memory), UlxStatus::Failed);

    texture->Destroy(context);
    EXPECT_NE(memory->Map(context, 0, 0, UlxAccessType::Write), nullptr);  // the adopter keeps it alive
    memory->Unmap(context);
    // Giving up the image also gives up the memory of that slot.
    EXPECT_EQ(adopter->AcquireSubResource(context, 1, nullptr), UlxStatus::Ok);
    EXPECT_EQ(adopter->GfxMem(1), nullptr);
    adopter->Destroy(context);
}

TEST_F(ResourceTest, CommandsReferToTheMemoryOfARange) {
    UlxResource* texture = NewTexture(64, 3);
    ASSERT_EQ(texture->PreparePackedGpuAccess(context, {.endLevel = 3, .endLayer = 1}), UlxStatus::Ok);
    // The chain would have 64 >> 3 = 8 pixels here, so the 5 pixel image can't join the pack. It
    // is prepared by itself and has its own memory, which lets the checks below tell the two
    // apart.
    EXPECT_EQ(CreateImage(texture, 5, 3), UlxStatus::Ok);
    ASSERT_EQ(texture->PrepareGpuAccess(context, 3), UlxStatus::Ok);
    texture->companion.NoteResolved();
    texture->UpdatePackedGfxMemReference(context->cmdMgr, {.endLevel = 2, .endLayer = 1},
                                         UlxAccessType::Read);
    // The last two arguments are the first and the last slot, both included: slots 0 to 3 find the
    // write to slot 3, while slots 0 to 2 don't.
    EXPECT_TRUE(texture->IsGfxMemReadReferenced(context, 1, 1));
    EXPECT_FALSE(texture->IsGfxMemReadReferenced(context, 3, 9));
    // A read leaves the companion resolved; the shader write further down marks it as written.
    EXPECT_FALSE(texture->companion.IsWritten());
    texture->UpdateGfxMemReference(context->cmdMgr, 3, UlxAccessType::Write | UlxAccessType::ByShader);
    EXPECT_TRUE(texture->IsGfxMemWriteReferenced(context, 0, 3));
    EXPECT_FALSE(texture->IsGfxMemWriteReferenced(context, 0, 2));
    EXPECT_TRUE(texture->companion.IsWritten());
    texture->Destroy(context);
}

// Two contexts that use the same textures for the first time don't both give them memory.
TEST_F(ResourceTest, ThreadsPrepareTogether) {
    UlxContext* other = NewSharingContext(context);
    std::vector<UlxResource*> textures;
    for (u32 i = 0; i < 200; ++i) textures.push_back(NewTexture(256, 1));
    // The first texture is prepared by one context alone and gives the change count of a single
    // preparation. The others were made the same way, so a second preparation by the other thread
    // would show as a higher count.
    ASSERT_EQ(textures[0]->PreparePackedGpuAccess(context, {.endLevel = 1, .endLayer = 1}), UlxStatus::Ok);
    const u32 changes = textures[0]->changeCount;
    std::atomic<u32> arrivals = 0;
    auto prepareAll = [&](UlxContext* user) {
        u32 expected = 0;
        for (UlxResource* texture : textures) {
            expected += 2;
            // A barrier for each texture: both threads add one and wait until the sum is 2, then
            // 4, then 6, so that they reach the same texture at nearly the same moment. The test
            // is for less, not unequal, since the faster thread may already have added its arrival
            // for the next texture.
            for (++arrivals; arrivals < expected;) std::this_thread::yield();
            EXPECT_EQ(texture->PreparePackedGpuAccess(user, {.endLevel = 1, .endLayer = 1}), UlxStatus::Ok);
        }
    };
    std::thread thread(prepareAll, other);
    prepareAll(context);
    // The counters and memory pointers are read without a lock below, so the other thread must be
    // finished.
    thread.join();
    for (UlxResource* texture : textures) {
        EXPECT_NE(texture->GfxMem(0), nullptr);
        EXPECT_EQ(texture->changeCount, changes);
        texture->Destroy(context);
    }
}

TEST_F(ResourceTest, ASwapBufferIsKnownAgainByItsMemory) {
    // Both have the same size and format, so nothing but the memory can tell them apart.
    UlxResource *one = NewTexture(16, 1), *other = NewTexture(16, 1);
    UlxSwapBuffer buffer = {};
    EXPECT_FALSE(UlxSwapBuffers::UpdateMemoryDescriptor(context, *one, &buffer)) << "it has no memory yet";
    for (UlxResource* resource : {one, other})
        ASSERT_EQ(resource->PrepareGpuAccess(context, 0), UlxStatus::Ok);
    ASSERT_TRUE(UlxSwapBuffers::UpdateMemoryDescriptor(context, *one, &buffer));
    EXPECT_TRUE(UlxSwapBuffers::CompareAllocations(context, buffer, *one));
    EXPECT_FALSE(UlxSwapBuffers::CompareAllocations(context, buffer, *other));
    for (UlxResource* resource : {one, other}) resource->Destroy(context);
}

}  // namespace
