/*
 * Turns the usage masks in the shader compiler's record into bounds, counts and single mask words.
 * The storage queries share one mask of 32-bit words, and its high water also decides whether
 * anything is set at all. Results are computed from the record at each call and not kept.
 */
#include "ulx/program/ulxprogramhwmetadata.h"

#include <algorithm>
#include <bit>
#include "ulx/util/ulxrounding.h"

// One more than the highest set bit, 0 when there is none. Word k holds the bits from 32k on.
static u32 HighWater(std::span<const u32> mask) {
    // Goes from the last word down, so the first that isn't zero decides: {0, 0x10} gives 32 + 5 =
    // 37. An empty mask skips the loop.
    for (u32 word = u32(mask.size()); word-- > 0;) {
        if (mask[word]) return word * 32 + u32(std::bit_width(mask[word]));
    }
    return 0;
}

u32 UlxProgramHwMetadata::CbUsageHighWater() const {
    return UlxLog2(record->constantBufferMask);
}

u32 UlxProgramHwMetadata::SamplerUsageHighWater() const {
    return u32(std::bit_width(record->samplerMask));
}

u32 UlxProgramHwMetadata::TextureUsageHighWater() const {
    return HighWater(UlxCompilerArray(record->textureMask, record->textureMaskWords));
}

u32 UlxProgramHwMetadata::UavUsageHighWater() const {
    return HighWater(StorageMask());
}

u32 UlxProgramHwMetadata::UavUsageLowWater() const {
    for (u32 word = 0; word < StorageMask().size(); ++word) {
        // Here {0, 0x10} gives 32 + 4 = 36.
        if (u32 mask = StorageMask()[word]) return word * 32 + u32(std::countr_zero(mask));
    }
    // Bit 0 in use gives the same answer; AnyUAVSet tells the two apart.
    return 0;
}

bool UlxProgramHwMetadata::AnyUAVSet() const {
    return UavUsageHighWater() != 0;
}

u32 UlxProgramHwMetadata::UAVUsageMask(u32 word) const {
    return word < StorageMask().size() ? StorageMask()[word] : 0;
}

u32 UlxProgramHwMetadata::NumDefCbConstBufferCacheEntries() const {
    std::span entries = ConstBufferCacheEntries();
    return u32(std::count_if(entries.begin(), entries.end(), [](const VOSK_CONSTANT_CACHE_ENTRY& entry) {
        return entry.buffer == kVoskSlotCompilerDefined;
    }));
}
