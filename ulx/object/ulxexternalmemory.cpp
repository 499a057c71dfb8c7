/*
 * Keeps memory that was imported through a file descriptor, and lays resources on it. SetDataStore
 * imports the memory, swaps it for what the object held before and reads the exporter's
 * description from its end. Place then gives a resource a view of that memory together with the
 * description, so an import has to come first.
 */
#include "ulx/object/ulxexternalmemory.h"

#include <unistd.h>

#include <cstring>
#include <memory>

#include "kestrix_utils.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/memory/ulximportedmemory.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/util/ulxref.h"

UlxStatus UlxExternalMemory::Create(UlxExternalMemory** object) {
    *object = new (std::nothrow) UlxExternalMemory;
    return *object ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}

UlxRef<UlxExternalMemory> UlxExternalMemory::Find(UlxContext* context, u32 name) {
    return context->shareGroup->memoryObjects->Acquire<UlxExternalMemory>(context, name);
}

void UlxExternalMemory::Destroy(UlxContext* context) {
    ReleaseDataStore(context);
    delete this;
}

void UlxExternalMemory::ReleaseDataStore(UlxContext* context) {
    UlxRebind(context, imported, nullptr);
    delete std::exchange(metadata, nullptr);
    // The exchange leaves -1 behind, so a second release closes nothing; 0 counts as a valid
    // descriptor.
    if (fd >= 0) close(std::exchange(fd, -1));
}

void UlxExternalMemory::SetState(GLenum parameter, bool value) {
    if (parameter == GL_PROTECTED_MEMORY_OBJECT_EXT) protectedContent = value;
    if (parameter == GL_DEDICATED_MEMORY_OBJECT_EXT) dedicated = value;
}

void UlxExternalMemory::GetState(GLenum parameter, i32* value) const {
    if (parameter == GL_PROTECTED_MEMORY_OBJECT_EXT) *value = protectedContent;
    if (parameter == GL_DEDICATED_MEMORY_OBJECT_EXT) *value = dedicated;
}

UlxStatus UlxExternalMemory::SetDataStore(UlxContext* context, u32 claimedSize, int newFd) {
    UlxImportedMemory* made;
    // The import comes before the release, so a failure here leaves the object with its old memory
    // and descriptor.
    ULX_TRY(UlxImportedMemory::Create(context, newFd, claimedSize, &made));
    // If the same descriptor is given again, ReleaseDataStore would close the one that is about to
    // be stored.
    if (fd == newFd) fd = -1;
    ReleaseDataStore(context);
    imported = made;
    fd = newFd;
    // With a claim of 8192 bytes and 4096 imported, size becomes 4096. The result can't exceed the
    // claim, so it fits 32 bits.
    size = u32(std::min<u64>(claimedSize, imported->Size()));
    return ReadMetadata(context);
}

UlxStatus UlxExternalMemory::ReadMetadata(UlxContext* context) {
    const u8* bytes = imported->CpuAddress();
    // Also keeps the subtraction below from wrapping for an import that is smaller than the
    // description.
    if (!bytes || imported->Size() < sizeof(surface_metadata)) return UlxStatus::BadData;
    // It is checked as a copy, which the exporter can't change any more.
    std::unique_ptr<surface_metadata> copy(new (std::nothrow) surface_metadata);
    if (!copy) return UlxStatus::OutOfMemory;
    std::memcpy(copy.get(), bytes + imported->Size() - sizeof(surface_metadata), sizeof(surface_metadata));
    if (validate_surface_metadata(copy.get(), context->device->deviceUuid, context->device->driverUuid) !=
        0) {
        return UlxStatus::BadData;
    }
    // Set only after validation, and this is what makes IsImmutable true.
    metadata = copy.release();
    return UlxStatus::Ok;
}

UlxStatus UlxExternalMemory::Place(UlxContext* context, UlxResource* resource, u64 offset) const {
    constexpr u32 kImageAlignment = 64;  // the GPU drops the lower bits of an image's address
    if (!imported) return UlxStatus::BadData;
    // Offset 96 is refused for an image because 96 % 64 is 32, while 128 passes. Resources of kind
    // None may start anywhere.
    if (resource->kind != UlxDimensionType::None && offset % kImageAlignment != 0)
        return UlxStatus::InvalidValue;
    UlxRef<UlxGfxMem> view(context);
    ULX_TRY(imported->CreateView(context, offset, view.Out()));
    return resource->AdoptImportedMemory(context, view.Get(), metadata);
}

UlxStatus UlxExternalSemaphore::Create(UlxExternalSemaphore** semaphore) {
    *semaphore = new (std::nothrow) UlxExternalSemaphore;
    return *semaphore ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}
