#pragma once

#include <algorithm>

#include "ulx/context/ulxapistate.h"
#include "ulx/memory/ulxgfxmem.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/stream/ulxcmdmgr.h"

// The bytes that shaders reach through an indexed buffer binding. The buffer may have become smaller since it
// was bound; all is 0 when nothing of the range is left.
struct PelkBufferRange {
    UlxGfxMem* memory = nullptr;
    u64 gpuAddress = 0;
    u32 size = 0;

    // Gives the buffer memory if it has none, which may flush. Size 0 stands for the rest of the buffer.
    static PelkBufferRange Of(UlxContext* context, UlxBufferObject* buffer, u64 offset, u64 size) {
        if (!buffer || offset >= buffer->store.size) return {};
        UlxGfxMem* memory = buffer->Memory(context);
        if (!memory) return {};
        const u64 rest = buffer->store.size - offset;
        return {memory, memory->GpuAddress() + offset, u32(size ? std::min(size, rest) : rest)};
    }
    // For commands that read no more than this.
    void MarkAsRead(UlxCmdMgr* cmdMgr) const {
        if (!memory) return;
        const u32 start = u32(gpuAddress - memory->GpuAddress());
        cmdMgr->GfxMemReferenced(memory, UlxAccessType::Read, {start, start + size});
    }
    // False when memory is short. What shaders write would be lost then.
    static bool HasMemory(UlxContext* context, UlxBufferObject* buffer) {
        return !buffer || buffer->store.size == 0 || buffer->Memory(context);
    }
    static PelkBufferRange Of(UlxContext* context, const UlxIndexedBufferBinding& binding) {
        return Of(context, binding.buffer, binding.offset, binding.size);
    }
};
