#pragma once

#include "include/gles.h"
#include "pvn.h"
#include "ulx/object/ulxglobject.h"

class UlxResource;

struct UlxBufferStoreDesc {
    u32 size = 0;
    GLenum usage = GL_STATIC_DRAW;
    bool immutable = false;
    bool shared = false;          // the memory is that of sharedMemory
    GLbitfield storageFlags = 0;  // of glBufferStorageEXT
};

// A buffer: bytes in a resource with one sub-resource, or in memory that was imported.
class UlxBufferObject : public UlxGlObject {
public:
    static UlxStatus Create(UlxContext* context, UlxBufferObject** buffer);
    void Destroy(UlxContext* context) override;

    // Gives the buffer room for other contents, which are undefined.
    UlxStatus CreateDataStore(UlxContext* context, const UlxBufferStoreDesc& desc);
    UlxStatus Update(UlxContext* context, u64 offset, u32 size, const void* data);

    // As glMapBufferRange. Null when there is no memory.
    void* Map(UlxContext* context, GLbitfield access, u64 offset, u32 length);
    void Unmap(UlxContext* context);
    // Makes what was written visible to the GPU. The mapping stays.
    UlxStatus FlushRange(UlxContext* context, u64 offset, u32 length);

    // For commands that are being recorded; 0 without memory.
    u64 GpuAddr(UlxContext* context);
    // Writes the contents to the event log, for debugging.
    void Dump(UlxContext* context, const char* text);

    UlxResource* resource = nullptr;  // owned
    UlxBufferStoreDesc store;
    pvn_memdesc sharedMemory = {};

    struct Mapping {
        void* pointer = nullptr;  // null: not mapped
        GLbitfield access = 0;
        u64 offset = 0;
        u32 length = 0;
    };
    Mapping mapping;

    bool onMemoryObject = false;   // its memory was given by glBufferStorageMemEXT
    bool acquiredByCl = false;     // OpenCL has the storage
    bool inTexture = false;        // a buffer texture shows it
    bool textureOutdated = false;  // the buffer has changed since that was looked at

private:
    UlxBufferObject() : UlxGlObject(UlxGlObjectType::Buffer) {}
};
