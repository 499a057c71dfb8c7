#pragma once

#include "ulx/util/ulxtypes.h"

// The chips that the driver serves, and how a chip id of the kernel becomes one of them.

constexpr u32 kUlxPelkFamilyId = 4;  // the one GPU generation they belong to

enum class UlxChipModel : u32 { Unknown, Alder, Birch, Cedar, Dogwood, Elmwood, Larch, Juniper, Hazel };

struct UlxChip {
    u32 chipId;
    UlxChipModel model;
    u32 modelNumber;
    u32 revision;  // see kestrixchips.h
    const char* rendererName;
};

// Null for a chip that isn't served.
const UlxChip* UlxFindChip(u32 chipId);

// The chip that a value of the setting chipIdOverride stands for; 0 when the driver doesn't serve it.
u32 UlxChipIdOfOverride(u32 value);

// The always-on counter of the GPU ticks at 19.2 MHz.
constexpr u64 kUlxGpuTicksPerSecond = 19'200'000;
constexpr u64 kUlxGpuTickMask = (u64(1) << 40) - 1;  // the bits that it has
constexpr u64 UlxGpuTicksToNanoseconds(u64 ticks) {
    return ticks * 625 / 12;
}
