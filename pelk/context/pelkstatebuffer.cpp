#include "pelk/context/pelkstatebuffer.h"

#include <bit>
#include <cstring>

#include "ulx/util/ulxbitfield.h"
#include "ulx/util/ulxmem.h"

PelkStateBuffer* PelkStateBuffer::Create(UlxContext* context) {
    return new (std::nothrow) PelkStateBuffer(context);
}

void PelkStateBuffer::Destroy() {
    delete this;
}

PelkStateBuffer::~PelkStateBuffer() {
    for (Group& group : groups) {
        if (group.memory) group.memory->DecRefCount(context);
    }
}

// The pool may give the memory up before the draw is written.
void PelkStateBuffer::Hold(Group& group, UlxGfxMem* memory) {
    if (memory) memory->IncRefCount();
    if (UlxGfxMem* old = std::exchange(group.memory, memory)) old->DecRefCount(context);
}

void PelkStateBuffer::FlushDrawStateGroups(UlxCmdBufType type) {
    // Making space may submit what is recorded. The packet is for the next submission then, and so is the
    // memory of its groups.
    u32 groupsToWrite = dirtyMask;
    if (!groupsToWrite) return;
    u32 dwords = kPelkDrawStateEntryDwords * u32(std::popcount(groupsToWrite));
    u32* cmd = context->cmdMgr->GetCmdSpace(type, 1 + dwords);
    *cmd++ = Pm4Packet(Pm4Op::SetDrawState, dwords);
    const UlxGfxMem* referenced = context->chunkedMemPool->ReferencedMemory();  // most groups lie there
    for (size_t id : UlxSetBits(groupsToWrite)) {
        const Group& group = groups[id];
        std::memcpy(cmd, group.entry, sizeof group.entry);
        cmd += std::size(group.entry);
        if (group.memory == referenced || !group.memory) [[likely]]
            continue;
        referenced = group.memory;
        context->cmdMgr->GfxMemReferenced(group.memory, UlxAccessType::Read);
    }
}
