#pragma once

#include "pelk/packet/pelkpm4.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/stream/ulxcmdmgr.h"

// One group in a set-draw-state packet. Returns the position after it.
constexpr u32 kPelkDrawStateEntryDwords = 3;
inline u32* PelkWriteDrawStateEntry(u32* cmd, u32 info, u64 gpuAddress) {
    *cmd++ = info;
    *cmd++ = u32(gpuAddress);
    *cmd++ = u32(gpuAddress >> 32);
    return cmd;
}

// Draw state in GPU memory. What doesn't change from draw to draw is written once, as one group of
// register writes for each topic; a draw then needs a single packet that names the groups that changed:
//
//     if (u32* cmd = buffer->GetCmdSpace(PelkSetDrawStateGroupId::Viewport, 4)) { ... }
//     buffer->FlushDrawStateGroups(UlxCmdBufType::Render);
//     buffer->ClearDirty();    // once the draw is recorded
class PelkStateBuffer {
public:
    static PelkStateBuffer* Create(UlxContext* context);
    void Destroy();

    // Room for the words of a group that is built again. A group that is already part of the coming draw
    // is rebuilt in place; older words belong to recorded draws. Null when out of memory.
    u32* GetCmdSpace(PelkSetDrawStateGroupId id, u32 dwords) {
        constexpr u32 kAlignmentDwords = 4;
        const Group& group = groups[u32(id)];
        if (dirtyMask >> u32(id) & 1) [[unlikely]] {
            if (group.entry[0] == InfoOf(id, dwords)) return group.words;
        }
        u32* words;
        u64 gpuAddress;
        UlxGfxMem* memory = context->chunkedMemPool->GetChunkedMemPoolSpaceAligned(dwords, kAlignmentDwords,
                                                                                   &words, &gpuAddress);
        if (!memory) [[unlikely]]
            return nullptr;
        SetStateGroupInfo(id, words, gpuAddress, memory, dwords);
        return words;
    }
    u64 GpuAddress(PelkSetDrawStateGroupId id) const {
        const u32* entry = groups[u32(id)].entry;
        return entry[1] | u64(entry[2]) << 32;
    }
    // Makes words that another object keeps the content of a group.
    void SetStateGroupInfo(PelkSetDrawStateGroupId id, u32* words, u64 gpuAddress, UlxGfxMem* memory,
                           u32 dwords) {
        Group& group = groups[u32(id)];
        if (memory != group.memory) [[unlikely]]
            Hold(group, memory);
        PelkWriteDrawStateEntry(group.entry, InfoOf(id, dwords), gpuAddress);
        group.words = words;
        dirtyMask |= 1u << u32(id);
    }
    // The coming draw turns the group off.
    void ResetStateGroup(PelkSetDrawStateGroupId id) { SetStateGroupInfo(id, nullptr, 0, nullptr, 0); }

    // Writes the packet of all groups that changed; nothing when there are none.
    void FlushDrawStateGroups(UlxCmdBufType type);
    void ClearDirty() { dirtyMask = 0; }
    u32 DirtyMask() const { return dirtyMask; }

private:
    struct Group {
        u32 entry[kPelkDrawStateEntryDwords];
        u32* words;
        UlxGfxMem* memory;  // held
    };

    static constexpr u32 InfoOf(PelkSetDrawStateGroupId id, u32 dwords) {
        return u32(id) << kPm4DrawStateGroupShift | (dwords ? dwords : kPm4DrawStateDisable);
    }

    explicit PelkStateBuffer(UlxContext* context) : context(context) {}
    ~PelkStateBuffer();
    [[gnu::cold]] void Hold(Group& group, UlxGfxMem* memory);

    UlxContext* context;
    Group groups[u32(PelkSetDrawStateGroupId::Count)] = {};
    u32 dirtyMask = 0;
};
