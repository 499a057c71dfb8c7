#pragma once

#include "include/gles.h"
#include "ulx/memory/ulxgfxmem.h"
#include "ulx/object/ulxglobject.h"
#include "ulx/util/ulxfunctionref.h"

class UlxExternalMemory;
class UlxResource;

struct UlxBufferStoreDesc {
    u32 size = 0;
    GLenum usage = GL_STATIC_DRAW;
    bool immutable = false;
    GLbitfield storageFlags = 0;  // of glBufferStorageEXT
};

// A buffer: bytes in a resource with one sub-resource. The memory is the driver's, or imported.
class UlxBufferObject : public UlxGlObject {
public:
    static UlxStatus Create(UlxContext* context, UlxBufferObject** buffer);
    void Destroy(UlxContext* context) override;

    // Gives the buffer other contents, which are undefined without data, and ends a mapping. Commands that
    // were recorded before keep the old contents, and after a failure the buffer does too.
    UlxStatus CreateDataStore(UlxContext* context, const UlxBufferStoreDesc& desc,
                              const void* data = nullptr);
    // As CreateDataStore, with the shared memory of a file descriptor, or a part of a memory object.
    UlxStatus UseSharedMemory(UlxContext* context, int fd, u32 size);
    UlxStatus UseMemoryObject(UlxContext* context, const UlxExternalMemory& memory, u64 offset, u32 size);

    bool Holds(u64 offset, u64 size) const { return offset <= store.size && size <= store.size - offset; }
    UlxStatus Update(UlxContext* context, u64 offset, u32 size, const void* data);

    // As glMapBufferRange. Null when there is no memory.
    void* Map(UlxContext* context, GLbitfield access, u64 offset, u32 length);
    // After a failure what was written there is lost.
    UlxStatus Unmap(UlxContext* context);
    // Makes what was written to this part of the mapping visible to the GPU. The mapping stays.
    UlxStatus FlushRange(UlxContext* context, u64 offset, u32 length);
    bool IsMapped() const { return mapping.pointer != nullptr; }
    // While it is mapped, GL commands keep their hands off a buffer that isn't persistent.
    bool IsLockedByMapping() const { return IsMapped() && !(store.storageFlags & GL_MAP_PERSISTENT_BIT_EXT); }
    // Draws and copies between buffers make an exception for a shared one.
    bool IsLockedAndNotShared() const { return IsLockedByMapping() && !shared; }

    // For commands that use the buffer without the share group's mutex, see UlxResource::AnnounceUser. Gives
    // it memory if it has none. Null, or 0, when it is empty or memory is short. Others may give the buffer
    // another store at any time, so the record that is open keeps the memory until it is submitted.
    UlxGfxMem* Memory(UlxContext* context);
    u64 GpuAddr(UlxContext* context);
    // The same for the CPU alone, so that the buffer doesn't count as used by commands.
    UlxGfxMem* MemoryForCpu(UlxContext* context);
    // For the commands that are being recorded, see UlxCmdMgr::GfxMemReferenced.
    void Reference(UlxContext* context, UlxAccessType access, const UlxMemRange& read = {}) const;
    // Lets the driver read indices and the like, once the GPU has written them; that may flush. Null when the
    // range isn't inside the buffer.
    const u8* Peek(UlxContext* context, u64 offset, u32 length);
    // By commands that the context hasn't submitted yet.
    bool IsBufferWrittenInCurrentContext(UlxContext* context) const;
    // Writes the contents to the event log, if the setting bufferDumpEnable is on.
    void Dump(UlxContext* context, const char* text);

    UlxResource* resource = nullptr;  // owned
    UlxBufferStoreDesc store;

    struct Mapping {
        void* pointer = nullptr;  // null: not mapped
        GLbitfield access = 0;
        u64 offset = 0;
        u32 length = 0;
        // The application writes to a block of the heap, and the buffer is updated from there.
        void* heapBlock = nullptr;

        bool AllowsWritesAtAnyTime() const {
            return access & GL_MAP_PERSISTENT_BIT_EXT && access & GL_MAP_WRITE_BIT;
        }
    };
    Mapping mapping;

    bool shared = false;          // its memory was given by glBindSharedBufferTOVN
    bool onMemoryObject = false;  // its memory was given by glBufferStorageMemEXT
    bool acquiredByCl = false;    // OpenCL has the storage

private:
    UlxBufferObject() : UlxGlObject(UlxGlObjectType::Buffer) {}

    UlxGfxMem* HoldMemory(UlxContext* context, bool forCpu) const;
    bool IsLentWithRoomFor(u32 size) const;
    bool CanReuseStore(UlxContext* context, u32 size) const;
    UlxStatus ReplaceStore(UlxContext* context, const UlxBufferStoreDesc& desc,
                           UlxFunctionRef<UlxStatus()> fill);
    void SetStore(UlxContext* context, const UlxBufferStoreDesc& desc, bool lent = false);
    UlxStatus SynchronizeForMap(UlxContext* context, GLbitfield access, u64 offset, u32 length);
    bool RenameForFullMap(UlxContext* context);
    void* MapHeap(GLbitfield access, u64 offset, u32 length);
    void EndMapping(UlxContext* context);
};
