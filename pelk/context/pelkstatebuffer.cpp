#include "pelk/context/pelkstatebuffer.h"

#include <bit>

#include "ulx/context/ulxcontext.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxbitfield.h"
#include "ulx/util/ulxmem.h"

namespace {
constexpr u32 kGroupAlignmentDwords = 4;
}

PelkStateBuffer* PelkStateBuffer::Create(UlxContext* context) {
    return new PelkStateBuffer(context);
}

void PelkStateBuffer::Destroy() {
    delete this;
}

PelkStateBuffer::~PelkStateBuffer() {
    for (Group& group : groups) {
        if (group.memory) group.memory->DecRefCount(context);
    }
}

[[gnu::flatten]] u32* PelkStateBuffer::GetCmdSpace(PelkSetDrawStateGroupId id, u32 dwords) {
    Group& group = groups[u32(id)];
    if ((dirtyMask >> u32(id) & 1) && group.dwords == dwords) return group.words;
    u32* words;
    u64 gpuAddress;
    UlxGfxMem* memory = context->chunkedMemPool->GetChunkedMemPoolSpaceAligned(dwords, kGroupAlignmentDwords,
                                                                               &words, &gpuAddress);
    if (!memory) return nullptr;
    SetStateGroupInfo(id, words, gpuAddress, memory, dwords);
    return words;
}

void PelkStateBuffer::SetStateGroupInfo(PelkSetDrawStateGroupId id, u32* words, u64 gpuAddress,
                                        UlxGfxMem* memory, u32 dwords) {
    Group& group = groups[u32(id)];
    if (memory != group.memory) {
        // The pool may give the memory up before the draw is written.
        if (memory) memory->IncRefCount();
        if (group.memory) group.memory->DecRefCount(context);
    }
    group = {words, gpuAddress, memory, dwords};
    dirtyMask |= 1u << u32(id);
}

void PelkStateBuffer::FlushDrawStateGroups(UlxCmdBufType type) {
    // Making space may submit what is recorded. The packet is for the next submission then, and so is the
    // memory of its groups.
    u32 groupsToWrite = dirtyMask;
    if (!groupsToWrite) return;
    u32 dwords = kPelkDrawStateEntryDwords * u32(std::popcount(groupsToWrite));
    u32* cmd = context->cmdMgr->GetCmdSpace(type, 1 + dwords);
    *cmd++ = Pm4Packet(Pm4Op::SetDrawState, dwords);
    const UlxGfxMem* referenced = nullptr;  // most groups lie in one chunk
    for (u32 id : UlxSetBits(groupsToWrite)) {
        const Group& group = groups[id];
        u32 size = group.dwords ? group.dwords : kPm4DrawStateDisable;
        cmd = PelkWriteDrawStateEntry(cmd, id << kPm4DrawStateGroupShift | size, group.gpuAddress);
        if (!group.memory || std::exchange(referenced, group.memory) == group.memory) continue;
        context->cmdMgr->GfxMemReferenced(group.memory, UlxAccessType::Read);
    }
}
