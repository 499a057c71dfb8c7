/*
 * Corrects composed settings to what the driver can handle, and parses the custom bin sizes.
 * ValidateSettings first applies the tables of limits, then settles values that depend on each
 * other, on the device or on debugging tools, and leaves the last word to the hardware layer's
 * hook. It works on the caller's `build` and publishes nothing. The bin parser runs later, on the
 * published `settings`, and relies on the limits applied here, such as steps that aren't zero.
 */
#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>

#include "ulx/context/ulxapistate.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxenvironment.h"
#include "ulx/memory/ulxgfxmem.h"
#include "ulx/object/ulxvertexdata.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxsettingsfile.h"

// What the settings file and pokes may ask for, and what the driver can do.

namespace {

using Number = u32 UlxSettings::*;

// As an upper bound this leaves only the lower one in force.
constexpr u32 kAny = ~0u;
// 16384 is 2 to the 14th, which makes 15 levels from full size down to one texel.
constexpr u32 kMaxTextureSize = 16384;  // the levels of a texture are counted for it
constexpr u32 kMaxTextureLayers = 2048;
constexpr u32 kMaxClipDistances = 8;

// Both bounds are inclusive and compared unsigned, so 0xffffffff ends up at `most`, not at
// `least`.
struct Range {
    Number setting;
    u32 least;
    u32 most;
};
// A field that is also in kPowersOfTwo is rounded up after this, so its upper bound must be a
// power of two itself: a uniformStorageAlignment of 3000 becomes 4096, which is still in range.
constexpr Range kRanges[] = {
    // Steps and divisors.
    {&UlxSettings::binMinWidth, 1, kAny},
    {&UlxSettings::binMinHeight, 1, kAny},
    {&UlxSettings::binWidthStep, 1, kAny},
    {&UlxSettings::binHeightStep, 1, kAny},
    {&UlxSettings::pboBlitAlignment, 1, kAny},
    {&UlxSettings::pboBlitRowAlignment, 1, kAny},
    {&UlxSettings::textureStartOffsetCount, 1, kAny},
    // Only forcedRenderMode can be none.
    {&UlxSettings::renderMode, 0, u32(UlxRenderMode::Count) - 1},
    {&UlxSettings::protectedRenderMode, 0, u32(UlxRenderMode::Count) - 1},
    // A flush takes timestamps for all of these.
    {&UlxSettings::maxBinningPasses, 1, 64},
    {&UlxSettings::maxRenderBuckets, 1, 1024},
    {&UlxSettings::fixedTimestampGranularity, 0, 1u << 24},
    // Whole texels of any size have to lead from an aligned address to the offset.
    {&UlxSettings::textureBufferOffsetAlignment, 16, kAny},
    // Sizes of arrays.
    {&UlxSettings::maxColorAttachments, 0, kUlxDrawBuffers},
    {&UlxSettings::maxDrawBuffers, 0, kUlxDrawBuffers},
    {&UlxSettings::maxImageUnits, 0, kUlxImageUnits},
    {&UlxSettings::maxUniformBufferBindings, 0, kUlxUniformBufferBindings},
    {&UlxSettings::maxAtomicCounterBufferBindings, 0, kUlxAtomicCounterBindings},
    {&UlxSettings::maxShaderStorageBufferBindings, 0, kUlxStorageBufferBindings},
    {&UlxSettings::genericAttribRecords, 0, kUlxVertexAttribs},
    {&UlxSettings::maxVertexBufferBindings, 0, kUlxVertexAttribs},
    {&UlxSettings::maxClipDistances, 0, kMaxClipDistances},
    {&UlxSettings::maxCullDistances, 0, kMaxClipDistances},
    {&UlxSettings::maxTextureSize, 1, kMaxTextureSize},
    {&UlxSettings::maxCubeMapTextureSize, 1, kMaxTextureSize},
    {&UlxSettings::maxRenderbufferSize, 1, kMaxTextureSize},
    {&UlxSettings::max3dTextureSize, 1, kMaxTextureLayers},
    {&UlxSettings::maxArrayTextureLayers, 1, kMaxTextureLayers},
    // Each context has memory for so many, or of this size.
    {&UlxSettings::maxDebugLoggedMessages, 0, 1024},
    {&UlxSettings::maxDebugMessageLength, 0, 16384},
    {&UlxSettings::workerThreadSlots, 0, 1024},
    {&UlxSettings::maxMergedRects, 1, 1024},
    {&UlxSettings::contextChunkedPoolSize, 0, 1u << 24},
    {&UlxSettings::timestampScratchSize, 0, 1u << 20},
    {&UlxSettings::contextScratchDwords, 0, 1u << 18},
    {&UlxSettings::pendingAllocationListGrowth, 0, 1u << 16},
    {&UlxSettings::maxMainStreamChunks, 0, 1u << 16},
    {&UlxSettings::maxBinGroupsPerPass, 1, 256},
    {&UlxSettings::cmdBufPreallocatedChunks, 0, 16},
    {&UlxSettings::spareBucketBufDescs, 0, 1u << 16},
    {&UlxSettings::vizStreamInitialSize, 1, 1u << 14},
    {&UlxSettings::uniformStorageAlignment, 0, 4096},
    // So has each allocation.
    {&UlxSettings::allocSizeGranularity, 1, 1u << 16},
    {&UlxSettings::allocSizePadding, 0, 1u << 16},
    {&UlxSettings::shaderBufPadding, 0, 1u << 16},
};

// Zero doesn't survive here: it is rounded up to 1.
constexpr Number kPowersOfTwo[] = {
    &UlxSettings::chainedIbDescriptorsPerChunk,
    &UlxSettings::cmdBufPoolAlignment,
    &UlxSettings::contextChunkedPoolAlignment,
    &UlxSettings::defaultUniformPoolAlignment,
    &UlxSettings::gmemAlignment,
    &UlxSettings::mainStreamPoolAlignment,
    &UlxSettings::namedUniformPoolAlignment,
    &UlxSettings::nativeImagePlaneAlignment,
    &UlxSettings::queryPoolAlignment,
    &UlxSettings::shaderBufAlignment,
    &UlxSettings::textureBufferOffsetAlignment,
    &UlxSettings::uniformBufferOffsetAlignment,
    &UlxSettings::uniformStorageAlignment,
};

// These are limited by their sum, not one by one, because the stages share kUlxTextureUnits.
constexpr Number kTextureUnitsOfStages[] = {
    &UlxSettings::maxVertexTextureImageUnits,
    &UlxSettings::maxTessControlTextureImageUnits,
    &UlxSettings::maxTessEvaluationTextureImageUnits,
    &UlxSettings::maxGeometryTextureImageUnits,
    &UlxSettings::maxTextureImageUnits,
    &UlxSettings::maxComputeTextureImageUnits,
};

constexpr Number kCacheModes[] = {
    &UlxSettings::defaultCacheMode,
    &UlxSettings::renameCachedCacheMode,
    &UlxSettings::bufferCacheMode,
    &UlxSettings::renameWriteCombinedCacheMode,
    &UlxSettings::cmdBufCacheMode,
    &UlxSettings::textureCacheMode,
    &UlxSettings::pixelUnpackBufferCacheMode,
};

// Some settings hold a signed number in a u32: 0xfffffff8, which is -8, gives 8. The subtraction
// is unsigned, so even 0x80000000 has a defined result, itself.
u32 Magnitude(u32 signedSetting) {
    return i32(signedSetting) < 0 ? 0 - signedSetting : signedSetting;
}

// 100 gives 128, 64 stays and 0 gives 1. The cap is needed because std::bit_ceil is undefined when
// the result doesn't fit, as it would be for anything above 1u << 31.
u32 PowerOfTwoFrom(u32 value) {
    return std::bit_ceil(std::min(value, 1u << 31));
}

void KeepInRange(UlxSettings& build) {
    for (const Range& range : kRanges) {
        build.*range.setting = std::clamp(build.*range.setting, range.least, range.most);
    }
    // Has to follow the loop, which has limited genericAttribRecords to the size of the array;
    // this passes the limit on to maxVertexAttribs.
    build.maxVertexAttribs = std::min(build.maxVertexAttribs, build.genericAttribRecords);

    for (Number setting : kPowersOfTwo) build.*setting = PowerOfTwoFrom(build.*setting);

    // 64 bits wide, as the stages have no limit of their own yet and a sum of huge values would
    // wrap in 32.
    u64 textureUnits = 0;
    for (Number stage : kTextureUnitsOfStages) textureUnits += build.*stage;
    if (textureUnits > kUlxTextureUnits) {
        constexpr u32 kShare = kUlxTextureUnits / std::size(kTextureUnitsOfStages);
        // Each stage is cut to an equal share and smaller ones are kept. Were there 96 units for
        // the six stages, the share would be 16, and 32, 0, 0, 0, 80, 16 would become 16, 0, 0, 0,
        // 16, 16. The share is rounded down, so the new sum can't exceed the total.
        for (Number stage : kTextureUnitsOfStages) build.*stage = std::min(build.*stage, kShare);
    }
}

void DowngradeCacheableMemoryTypes(UlxSettings& build) {
    for (Number mode : kCacheModes) {
        // Modes that aren't CPU cached are left as they are.
        if (UlxIsCpuCached(UlxCpuCacheType(build.*mode))) build.*mode = u32(UlxCpuCacheType::WriteCombined);
    }
}

}  // namespace

// Enough timestamps for the bins of every frame, those before the switch included.
void UlxEnvironment::ChooseTimestampGranularity(UlxSettings& build) const {
    const u32 binsPerSubmit = Magnitude(build.binsPerSubmit);
    // Without a switch frame there is no earlier phase, so binsPerSubmit counts for the whole run.
    const u32 initialBinsPerSubmit =
        build.binsPerSubmitSwitchFrame != 0 ? Magnitude(build.initialBinsPerSubmit) : binsPerSubmit;
    u32 mostBinsPerSubmit = binsPerSubmit;
    if (build.fixedTimestampGranularity != 0) {
        build.timestampGranularity = build.fixedTimestampGranularity;
    } else {
        build.timestampGranularity = std::max(HwTimestampGranularity(build, initialBinsPerSubmit, 1), 1u);
        mostBinsPerSubmit = std::max(binsPerSubmit, initialBinsPerSubmit);
    }
    // Only ever raised: for 16 bins, 8 becomes 16 while 32 stays.
    build.mainStreamMaxAllocs = std::max(build.mainStreamMaxAllocs, mostBinsPerSubmit);
}

void UlxEnvironment::TurnOffShaderCachesForTools(UlxSettings& build) const {
    // Asks whether the key was given at all, whatever its value, so that an explicit choice
    // outlasts the compiler log's preference. `file` must be set, which Build sees to before it
    // composes.
    auto isGiven = [&](UlxSettingKey key) {
        return file->Find(u32(key)) || (pokes && pokes->Find(u32(key)));
    };
    // What comes from a cache isn't compiled, so it leaves nothing in the compiler's log.
    if (build.shaderCompilerLog) {
        if (!isGiven(UlxSettingKey::shaderBlobCache)) build.shaderBlobCache = false;
        if (!isGiven(UlxSettingKey::programBlobCache)) build.programBlobCache = false;
        if (!isGiven(UlxSettingKey::disableProgramBinaries)) build.disableProgramBinaries = true;
    }
    // A capture holds the sources of all programs. The one that the settings want may be another process's.
    if (g_ulxDbgInfo.programsCaptured) {
        // Unlike the log above, a capture overrides even explicit settings.
        build.shaderBlobCache = false;
        build.programBlobCache = false;
        build.disableProgramBinaryLoad = true;
        build.disableProgramBinaries = true;
    }
}

void UlxEnvironment::ValidateSettings(UlxSettings& build) const {
    // Goes first, because the steps below and the hook take limited values for granted;
    // maxRenderBuckets, for one, is at least 1 when initialRenderBuckets is capped by it.
    KeepInRange(build);

    // The file counts KiB. 0, or more than there is, stands for all of GMEM.
    const u32 gmemSize = device ? device->info.gmem_size : 0;
    // Widened first, as 4194304 KiB would wrap to 0 in 32 bits. The field changes from KiB to
    // bytes here, so a `build` must pass through only once. With 1 MiB of GMEM, 512 becomes
    // 524288, while 2048 exceeds it and becomes 1048576. Without a device the result is 0.
    const u64 wantedGmemSize = u64(build.gmemSize) * 1024;
    build.gmemSize = wantedGmemSize != 0 && wantedGmemSize < gmemSize ? u32(wantedGmemSize) : gmemSize;

    ChooseTimestampGranularity(build);
    // The check keeps a size of 0 at 0, which rounding would turn into 1.
    if (build.generalPoolMaxSize != 0 && build.generalPoolSlotsBase != 0) {
        build.generalPoolMaxSize = PowerOfTwoFrom(build.generalPoolMaxSize);
    }
    build.initialRenderBuckets = std::min(build.initialRenderBuckets, build.maxRenderBuckets);

    if (build.separateBinningVsRecord) build.toscBinningShader = true;

    // These switches only add bits; switched off, they don't clear a group that debugGroups names
    // itself.
    if (build.debugApiErrorsGroup) build.debugGroups |= kUlxDebugApi;
    if (build.debugSwapsGroup) build.debugGroups |= kUlxDebugSwap;
    if (build.gpuScopeMode != 0 && (build.tracingGroups & kUlxTraceGpuScope)) {
        build.gpuScopeCounterLatch = false;
    }

    TurnOffShaderCachesForTools(build);
    // Build makes the extension strings after ComposeSettings has returned, so these changes come
    // in time for them.
    if (!build.protectedContentSupport) {
        build.glExtExtProtectedTextures = false;
        build.eglExtExtProtectedContent = false;
    }
    if (build.disablePboBlitsAndRenames) {
        build.pboReadbackBlit = false;
        build.pboUploadBlit = false;
        build.renameMaxSize = 0;
    }

    // Without coherent caches the CPU doesn't see what the GPU writes to cached memory.
    if (!device || device->info.io_coherent != 1) {
        DowngradeCacheableMemoryTypes(build);
        build.readbackStagingMinBytes = ~0u;
        build.readbackStagingPercent = 0;
    }

    // Sees the corrected values, and nothing checks its own changes afterwards: it has to keep to
    // the limits itself.
    HwValidateSettings(build);
}

void UlxEnvironment::ParseAndInitCustomBinDimensions() {
    if (!device) return;
    CustomBin parsed[kMaxCustomBins] = {};
    const u32 count = ParseCustomBinDimensions(parsed);
    // memcmp will do because CustomBin is three u32 without padding and unused entries are zero in
    // both arrays. An unchanged list isn't written at all, which matters as
    // GetFboCustomBinDimensions reads it without a lock.
    if (count == customBinCount && std::memcmp(parsed, customBins, sizeof parsed) == 0) return;
    std::ranges::copy(parsed, customBins);
    customBinCount = count;
}

u32 UlxEnvironment::ParseCustomBinDimensions(CustomBin (&bins)[kMaxCustomBins]) const {
    auto fits = [](u32 size, u32 least, u32 most, u32 step) {
        // KeepInRange makes the step at least 1; a hook that set it to 0 would cause a division by
        // zero here.
        return size >= least && size <= most && size % step == 0;
    };
    // framebuffer:width*height,...
    const char* text = settings.customBinDimensions;
    u32 count = 0;
    // The shortest entry takes six characters with its comma or terminator, so a value of 60 bytes
    // holds at most 10 entries.
    while (count < kMaxCustomBins) {
        CustomBin bin;
        char* end;
        // Base 0 takes decimal, hexadecimal and octal: 0x40 is 64 and 010 is 8. An empty text
        // stops at the check for the colon and gives no entries.
        bin.framebuffer = std::strtoul(text, &end, 0);
        if (*end != ':') break;
        bin.width = std::strtoul(end + 1, &end, 0);
        if (*end != '*') break;
        bin.height = std::strtoul(end + 1, &end, 0);
        // A size that doesn't fit ends the parsing, but earlier entries stay. With limits of 32 to
        // 1024 and steps of 32, "0:256*128,3:256*100" yields only the first, since 100 leaves a
        // remainder of 4.
        if (!fits(bin.width, settings.binMinWidth, settings.binMaxWidth, settings.binWidthStep) ||
            !fits(bin.height, settings.binMinHeight, settings.binMaxHeight, settings.binHeightStep)) {
            if (settings.debugGroups & kUlxDebugEgl) {
                UlxDbgOutputMsg("Invalid custom bin dimensions config value");
            }
            break;
        }
        bins[count++] = bin;
        // The entry is already stored, so stray text after it only drops what follows. A trailing
        // comma does no harm: the next round finds no colon.
        if (*end != ',') break;
        text = end + 1;
    }
    return count;
}

// Hands back the value already loaded, so without an override ChooseTimestampGranularity merely
// raises 0 to 1.
u32 UlxEnvironment::HwTimestampGranularity(const UlxSettings& from, u32, u32) const {
    return from.timestampGranularity;
}
