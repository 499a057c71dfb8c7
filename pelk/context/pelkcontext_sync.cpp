#include <algorithm>
#include <span>

#include "pelk/context/pelkcontext.h"
#include "pelk/packet/pelkpm4.h"
#include "ulx/memory/ulxgfxmem.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxrounding.h"

// The GPU's caches don't know of each other, and its parts run ahead of each other: what one writes and
// another reads, or the CPU wrote, needs the packets of this file in between.

namespace {
constexpr u32 kCacheLine = 64;
constexpr u32 kInvalidateRange = 2;
constexpr u32 kInvalidateAll = 18;
constexpr u32 kCacheInvalidateDwords = 6;
constexpr u32 kPollInterval = 16;

u32 Low(u64 address) {
    return u32(address);
}
u32 High(u64 address) {
    return u32(address >> 32);
}

// The streams that belong to a render bucket: nothing can be written to them from outside.
bool IsBucketStream(UlxCmdBufType type) {
    return type == UlxCmdBufType::Upsample || type == UlxCmdBufType::Downsample;
}
}  // namespace

void PelkContext::InsertWaitForIdle(UlxCmdBufType type) {
    *cmdMgr->GetCmdSpace(type, 1) = Pm4Packet(Pm4Op::WaitForIdle, 0);
}

void PelkContext::HwInsertWaitForIdle(UlxCmdBufType type) {
    InsertWaitForIdle(type);
    cmdMgr->ConfirmEntries(type);
}

void PelkContext::HwWaitMemWrites(UlxCmdBufType type) {
    *cmdMgr->GetCmdSpace(type, 1) = Pm4Packet(Pm4Op::WaitMemWrites, 0);
}

void PelkContext::HwMemWrite(UlxCmdBufType type, u64 address, u32 dwords, u32* values) {
    u32* cmd = cmdMgr->GetCmdSpace(type, 3 + dwords);
    *cmd++ = Pm4Packet(Pm4Op::MemWrite, 2 + dwords);
    *cmd++ = Low(address);
    *cmd++ = High(address);
    std::copy_n(values, dwords, cmd);
}

// A size of 0 stands for everything.
u32* PelkContext::WriteCacheInvalidate(u32* cmd, u64 address, u64 size) const {
    bool all = size == 0 || workarounds.Has(PelkErratum::FullCacheInvalidate);
    u64 start = all ? 0 : address / kCacheLine * kCacheLine;
    u64 end = all ? 0 : UlxAlignUp(address + size, kCacheLine);
    *cmd++ = Pm4WriteRegs(PelkReg::CacheInvalidate, 5);
    *cmd++ = Low(start);
    *cmd++ = High(start) & kPelkAddressHighMask;
    *cmd++ = Low(end);
    *cmd++ = High(end) & kPelkAddressHighMask;
    *cmd++ = all ? kInvalidateAll : kInvalidateRange;
    return cmd;
}

void PelkContext::HwInsertCacheInvalidate(UlxCmdBufType type, u64 address, u64 size) {
    if (IsBucketStream(type)) return;
    WriteCacheInvalidate(cmdMgr->GetCmdSpace(type, kCacheInvalidateDwords), address, size);
}

void PelkContext::HwInsertRootCacheInvalidate(const UlxCacheInvalidateState* state) {
    if (state->all) {
        HwInsertCacheInvalidate(UlxCmdBufType::Main, 0, 0);
    } else {
        for (auto [address, size] : std::span(state->ranges, state->count)) {
            HwInsertCacheInvalidate(UlxCmdBufType::Main, address, size);
        }
    }
    InsertWaitForIdle(UlxCmdBufType::Main);
}

// The GPU stores `value` in the context's sync memory once the event is done.
void PelkContext::InsertSyncEvent(UlxCmdBufType type, Pm4Event event, u32 value) {
    u32* cmd = cmdMgr->GetCmdSpace(type, 5);
    *cmd++ = Pm4Packet(Pm4Op::EventWrite, 4);
    *cmd++ = u32(event);
    *cmd++ = Low(syncMemory->GpuAddress());
    *cmd++ = High(syncMemory->GpuAddress());
    *cmd++ = value;
    cmdMgr->GfxMemReferenced(syncMemory, UlxAccessType::Write);
}

void PelkContext::HwInsertCacheFlush(UlxCmdBufType type) {
    if (!IsBucketStream(type)) InsertSyncEvent(type, Pm4Event::CacheFlush, 0);
}

void PelkContext::AddSyncEventsForWrite(u32 writers, UlxBarrierType barrier, UlxCmdBufType type) {
    constexpr u32 kNobody = UlxWriterBit(UlxAccessType::None);
    if (writers == kNobody) return;

    bool wait = false;
    bool flushed = false;
    if (writers & UlxWriterBit(UlxAccessType::ByTransformFeedback)) {
        HwFlushTransformFeedbackBuffers(type);
        wait = true;
    } else {
        InsertSyncEvent(type, Pm4Event::Timestamp, ++syncCounter);
        u32* cmd = cmdMgr->GetCmdSpace(type, 7);
        *cmd++ = Pm4Packet(Pm4Op::WaitMem, 6);
        *cmd++ = kPm4CompareMemory | u32(Pm4Compare::Equal);
        *cmd++ = Low(syncMemory->GpuAddress());
        *cmd++ = High(syncMemory->GpuAddress());
        *cmd++ = syncCounter;
        *cmd++ = ~0u;
        *cmd++ = kPollInterval;
    }
    if (writers & UlxWriterBit(UlxAccessType::ByShader)) {
        HwInsertCacheFlush(type);
        flushed = true;
    }
    if ((writers & UlxWriterBit(UlxAccessType::ByFramebuffer)) && api.drawFramebuffer) {
        InsertSyncEvent(type, Pm4Event::ColorCacheFlush, 0);
        InsertSyncEvent(type, Pm4Event::DepthCacheFlush, 0);
        HwInsertCacheInvalidate(type, 0, 0);
        wait = true;
    }
    if (barrier & (GL_COMMAND_BARRIER_BIT | GL_FRAMEBUFFER_BARRIER_BIT)) {
        if (!flushed) HwInsertCacheFlush(type);
        flushed = true;
        wait = true;
    }
    if (wait) InsertWaitForIdle(type);
    if (barrier & GL_ELEMENT_ARRAY_BARRIER_BIT) {
        *cmdMgr->GetCmdSpace(type, 1) = Pm4Packet(Pm4Op::WaitForMe, 0);
    }
    if (flushed) pendingWorkFlags &= ~UlxPendingWork::kShaderWrites;
}
