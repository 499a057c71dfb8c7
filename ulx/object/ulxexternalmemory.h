#pragma once

#include "include/gles.h"
#include "ulx/object/ulxglobject.h"
#include "ulx/util/ulxref.h"

struct surface_metadata;
class UlxImportedMemory;
class UlxResource;

// A memory object: memory that another driver has exported, on which buffers and textures are placed. The
// exporter describes the layout of its image in the last bytes.
class UlxExternalMemory : public UlxGlObject {
public:
    static UlxStatus Create(UlxExternalMemory** object);
    // Null when the name has no object.
    static UlxRef<UlxExternalMemory> Find(UlxContext* context, u32 name);
    void Destroy(UlxContext* context) override;

    // GL_DEDICATED_MEMORY_OBJECT_EXT and GL_PROTECTED_MEMORY_OBJECT_EXT; other parameters are ignored.
    void SetState(GLenum parameter, bool value);
    void GetState(GLenum parameter, i32* value) const;

    // Imports the memory and, if that succeeds, owns the descriptor. BadData also when there is memory but no
    // valid description.
    UlxStatus SetDataStore(UlxContext* context, u32 size, int fd);
    bool IsImmutable() const { return metadata != nullptr; }

    // Lets all images of a resource, which have no memory yet, lie in this memory from `offset` on. BadData
    // when nothing was imported, InvalidValue when they don't fit.
    UlxStatus Place(UlxContext* context, UlxResource* resource, u64 offset) const;

    u32 size = 0;  // as the application gave it, and no more than there is
    bool protectedContent = false;
    bool dedicated = false;

private:
    UlxExternalMemory() : UlxGlObject(UlxGlObjectType::MemoryObject) {}
    void ReleaseDataStore(UlxContext* context);
    UlxStatus ReadMetadata(UlxContext* context);

    UlxImportedMemory* imported = nullptr;  // with a reference
    surface_metadata* metadata = nullptr;   // owned
    int fd = -1;
};

// A semaphore. It has a name, and synchronises nothing.
class UlxExternalSemaphore : public UlxGlObject {
public:
    static UlxStatus Create(UlxExternalSemaphore** semaphore);
    void Destroy(UlxContext*) override { delete this; }

private:
    UlxExternalSemaphore() : UlxGlObject(UlxGlObjectType::Semaphore) {}
};
