/*
 * Writes the packets that order accesses to memory: waits, cache flushes and invalidations, and
 * the barrier that combines them. The Write methods that take a Pm4Writer append to packets their
 * caller is building, while the Insert methods pick a stream and emit there. Sync events name one
 * shared word, syncMemory, and the barrier's timestamps take rising values from syncCounter.
 * AddSyncEventsForWrite goes from who has written to what will read, and clears the buckets'
 * record of shader writes once it has flushed them.
 */
#include <span>

#include "pelk/context/pelkcontext.h"
#include "pelk/packet/pelkregisters.h"
#include "ulx/memory/ulxgfxmem.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/util/ulxrounding.h"

// The GPU's caches don't know of each other, and its parts run ahead of each other: what one writes and
// another reads, or the CPU wrote, needs the packets of this file in between.

namespace {
constexpr u32 kCacheLine = 64;
constexpr u32 kInvalidateRange = 2;
constexpr u32 kInvalidateAll = 18;

// The streams that belong to a render bucket: nothing can be written to them from outside.
bool IsBucketStream(UlxCmdBufType type) {
    return type == UlxCmdBufType::Upsample || type == UlxCmdBufType::Downsample;
}
}  // namespace

void PelkContext::HwInsertWaitForIdle(UlxCmdBufType type) {
    Pm4Emit(cmdMgr, type, Pm4Op::WaitForIdle);
}

void PelkContext::HwWaitMemWrites(UlxCmdBufType type) {
    Pm4Emit(cmdMgr, type, Pm4Op::WaitMemWrites);
}

void PelkContext::HwMemWrite(UlxCmdBufType type, u64 address, u32 dwords, u32* values) {
    Pm4Emit(cmdMgr, type, Pm4Op::MemWrite, Pm4Address{address}, std::span(values, dwords));
}

void PelkContext::WriteCacheInvalidate(Pm4Writer& out, u64 address, u64 size) const {
    // A size of 0 stands for everything, and the erratum turns any range into that; the range then
    // goes out as zeros.
    bool all = size == 0 || workarounds.Has(PelkErratum::FullCacheInvalidate);
    // Widens the range to whole lines: address 0x1050 with size 0x20 gives 0x1040 to 0x1080.
    u64 start = all ? 0 : address / kCacheLine * kCacheLine;
    u64 end = all ? 0 : UlxAlignUp(address + size, kCacheLine);
    out.Regs(PelkReg::CacheInvalidate, Pm4RegisterAddress(start), Pm4RegisterAddress(end),
             all ? kInvalidateAll : kInvalidateRange);
}

void PelkContext::HwInsertCacheInvalidate(UlxCmdBufType type, u64 address, u64 size) {
    // Requests for these streams are dropped without an error.
    if (IsBucketStream(type)) return;
    Pm4EmitAll(cmdMgr, type, [&](Pm4Writer& out) { WriteCacheInvalidate(out, address, size); });
}

void PelkContext::HwInsertRootCacheInvalidate(const UlxCacheInvalidateState* state) {
    if (state->all) {
        HwInsertCacheInvalidate(UlxCmdBufType::Main, 0, 0);
    } else {
        for (auto [address, size] : std::span(state->ranges, state->count)) {
            HwInsertCacheInvalidate(UlxCmdBufType::Main, address, size);
        }
    }
    // One wait behind all the ranges is enough, and it is written even if there are none.
    HwInsertWaitForIdle(UlxCmdBufType::Main);
}

void PelkContext::WriteSyncEvent(Pm4Writer& out, Pm4Event event, u32 value) {
    out.Packet(Pm4Op::EventWrite, event, Pm4Address{syncMemory->GpuAddress()}, value);
    // A counting writer only measures the packets, so the reference is taken when they are really
    // written.
    if (!out.IsCounting()) cmdMgr->GfxMemReferenced(syncMemory, UlxAccessType::Write);
}

void PelkContext::InsertSyncEvent(UlxCmdBufType type, Pm4Event event, u32 value) {
    Pm4EmitAll(cmdMgr, type, [&](Pm4Writer& out) { WriteSyncEvent(out, event, value); });
}

void PelkContext::InsertCCUCacheInvalidate(UlxCmdBufType type, bool color, bool depth) {
    if (color) Pm4Emit(cmdMgr, type, Pm4Op::EventWrite, Pm4Event::ColorCacheInvalidate);
    if (depth) Pm4Emit(cmdMgr, type, Pm4Op::EventWrite, Pm4Event::DepthCacheInvalidate);
}

void PelkContext::HwInsertCacheFlush(UlxCmdBufType type) {
    if (!IsBucketStream(type)) InsertSyncEvent(type, Pm4Event::CacheFlush);
}

void PelkContext::AddSyncEventsForWrite(u32 writers, UlxBarrierType barrier, UlxCmdBufType type) {
    constexpr u32 kNobody = UlxWriterBit(UlxAccessType::None);
    // The bit of None alone means that nothing has to be awaited, whatever the barrier asks for.
    if (writers == kNobody) return;

    bool wait = false;
    bool flushed = false;
    if (writers & UlxWriterBit(UlxAccessType::ByTransformFeedback)) {
        wait = true;  // each draw has flushed its feedback
    } else {
        // The counter goes up first, so the wait has a new value to look for: from 7 it becomes 8,
        // and the GPU polls until the word holds 8. The wait stands in front of the flushes below,
        // because their events name the same word.
        InsertSyncEvent(type, Pm4Event::Timestamp, ++syncCounter);
        Pm4Emit(cmdMgr, type, Pm4Op::WaitMem, kPm4CompareMemory | u32(Pm4Compare::Equal),
                Pm4Address{syncMemory->GpuAddress()}, syncCounter, ~0u, kPm4PollInterval);
    }
    if (writers & UlxWriterBit(UlxAccessType::ByShader)) {
        HwInsertCacheFlush(type);
        flushed = true;
    }
    if ((writers & UlxWriterBit(UlxAccessType::ByFramebuffer)) && api.drawFramebuffer) {
        InsertSyncEvent(type, Pm4Event::ColorCacheFlush);
        InsertSyncEvent(type, Pm4Event::DepthCacheFlush);
        // Behind both flushes, so that what is fetched anew includes what was drawn.
        HwInsertCacheInvalidate(type, 0, 0);
        wait = true;
    }
    if (barrier & (GL_COMMAND_BARRIER_BIT | GL_FRAMEBUFFER_BARRIER_BIT)) {
        // Shader writes may have been flushed above already; one flush serves both.
        if (!flushed) HwInsertCacheFlush(type);
        flushed = true;
        wait = true;
    }
    if (barrier & GL_FRAMEBUFFER_BARRIER_BIT) {
        // Of what shaders have stored to since it was last drawn to.
        InsertSyncEvent(type, Pm4Event::ColorCacheFlush);
        // The flush has to come first, or the invalidation would drop color that isn't in memory
        // yet.
        InsertCCUCacheInvalidate(type, true, false);
    }
    // One wait for all the branches, placed behind their flushes so that it covers them too.
    if (wait) HwInsertWaitForIdle(type);
    if (barrier & GL_ELEMENT_ARRAY_BARRIER_BIT) {
        Pm4Emit(cmdMgr, type, Pm4Op::WaitForMe);
    }
    // HwDrawIndirect tests this flag to decide whether its arguments need a flush of their own, so
    // it may go only after a real flush.
    if (flushed) buckets->recorded &= ~UlxRecorded::kShaderWrites;
}
