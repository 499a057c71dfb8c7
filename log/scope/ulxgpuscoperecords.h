#pragma once

#include <span>

#include "pelk/packet/pelkpm4.h"

// What a scope buffer holds: records of 32-bit words, back to back, up to the first type that is 0. The CPU
// writes the first one or two, the GPU appends the others. The profiler library reads them as they are.

enum class UlxGpuScopeRecord : u32 {
    End,
    Stage,        // kUlxGpuScopeStageField | event, then each counter as a low and a high word
    Draw,         // kUlxGpuScopeStageField | draw type, then the counters
    Surface,      // UlxGpuScopeSurface
    Program,      // its name, then an id for each of the six shader stages
    Marker,       // UlxGpuScopeMarker
    ValueMarker,  // UlxGpuScopeMarker, then ten values
    Registers,    // 0, then a value for each register of the list
};

enum class UlxGpuScopeStage : u32 {
    None,
    Binning,  // the visibility pass
    LoadColor,
    Render,
    StoreColor,
    Blit,
    Submission,
    Preemption,
    Surface,  // all of a render bucket
    LoadDepthStencil,
    StoreDepthStencil,
};

enum class UlxGpuScopeEvent : u32 { Begin = 1, End };

// A draw sample follows its work; the time of a draw is the difference to the sample before it.
enum class UlxGpuScopeDrawtype : u32 { None, Draw, Fill, PassStart, Blit = 5, Dispatch };

enum class UlxGpuScopeMarker : u32 {
    Frame = 1,
    NextBin,
    Split,             // the buffer goes on in the next submission
    BufferClose,       // UlxFlushReason
    TimeSync,          // pvn_profile, from a kernel that has no times of the GPU
    User,              // the profiler's value
    Submission,        // timestamp id, 12
    CpuTimeSync,       // seconds (two words), nanoseconds, the counter CP:0 (two words)
    ProfiledTimeSync,  // pvn_profile
};

// The second word of a sample.
constexpr Pm4Field kUlxGpuScopeKindField{.shift = 0, .bits = 16};
constexpr Pm4Field kUlxGpuScopeStageField{.shift = 16, .bits = 16};

constexpr u32 kUlxGpuScopeValueMarkerDwords = 12;
constexpr u32 kUlxGpuScopeProgramDwords = 8;

struct UlxGpuScopeSurface {
    // Of `formats`.
    static constexpr Pm4Field kColorCount{0, 4}, kSamples{4, 4}, kStencilBits{8, 8}, kDepthBits{16, 8},
        kColorBits{24, 8};
    // The fields of `rendering`. The two sets have these bits, with one for all colour attachments.
    static constexpr Pm4Field kMode{0, 4}, kBucket{4, 8}, kCompressed{12, 3}, kTiled{15, 3};
    static constexpr u32 kStencil = 1, kDepth = 2, kColor = 4;

    UlxGpuScopeRecord type = UlxGpuScopeRecord::Surface;
    u32 width, height;
    u32 formats;
    u32 bins, binWidth, binHeight;
    u32 framebuffer;
    u32 reserved;
    u32 rendering;
};
constexpr u32 kUlxGpuScopeSurfaceDwords = sizeof(UlxGpuScopeSurface) / sizeof(u32);
static_assert(kUlxGpuScopeSurfaceDwords == 10);

// What the lengths of a scope's records depend on.
struct UlxGpuScopeFormat {
    u32 counters = 0;
    u32 registers = 0;

    // 0 for the end, and for what is no type.
    constexpr u32 Dwords(UlxGpuScopeRecord type) const {
        const u32 dwords[] = {0,
                              2 + 2 * counters,
                              2 + 2 * counters,
                              kUlxGpuScopeSurfaceDwords,
                              kUlxGpuScopeProgramDwords,
                              2,
                              kUlxGpuScopeValueMarkerDwords,
                              2 + registers};
        return u32(type) < std::size(dwords) ? dwords[u32(type)] : 0;
    }
    // Of a stage or draw, with the registers that follow it.
    constexpr u32 SampleDwords() const {
        return Dwords(UlxGpuScopeRecord::Stage) + (registers != 0 ? Dwords(UlxGpuScopeRecord::Registers) : 0);
    }

    // Takes the first record off `words`. Empty, and `words` stays, when there is no whole record.
    constexpr std::span<const u32> TakeRecord(std::span<const u32>* words) const {
        const u32 dwords = words->empty() ? 0 : Dwords(UlxGpuScopeRecord(words->front()));
        if (dwords > words->size()) return {};
        const std::span<const u32> record = words->first(dwords);
        *words = words->subspan(dwords);
        return record;
    }
};
