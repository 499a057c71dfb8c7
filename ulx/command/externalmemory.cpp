/*
 * Gives the application names for outside memory and semaphores, and puts outside storage behind
 * its buffers. CreateObjects makes both kinds of name in the namespaces of the share group. A
 * memory object first gets its storage from an imported descriptor, and a bound buffer can then
 * use a range of it. Shared buffers have no names: a descriptor is created, bound to a buffer and
 * closed. Failures of storage changes go through UlxFinishBufferChange, most others to SetError.
 */
#include <unistd.h>

#include "eglsubdriver.h"
#include "ulx/command/bufferchecks.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/egl/eglapi.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxexternalmemory.h"
#include "ulx/object/ulxnamespace.h"

// Storage from outside the driver: memory objects, semaphores, and buffers in shared memory.

namespace {

// Names that have their objects at once. After a failure there are none.
template <class Object>
void CreateObjects(UlxContext* context, UlxNamespace& objects, GLsizei n, GLuint* names) {
    // Held until the end, so that others who take this lock don't find a name whose object isn't
    // there yet.
    UlxNamespaceLock lock(objects);
    UlxStatus status = objects.GenerateNames(n, names);
    // A failure of GenerateNames or of a previous round ends the loop through its condition.
    for (GLsizei i = 0; i < n && status == UlxStatus::Ok; ++i) {
        Object* made;
        status = Object::Create(&made);
        if (status == UlxStatus::Ok)
            status = UlxFinishCreate(objects.Initialize(names[i], made, true), made, &made, context);
        // The whole list is given back, not just the part done: if the second of three objects
        // fails, all three names go.
        if (status != UlxStatus::Ok) objects.DeleteList(n, names, context);
    }
    if (status != UlxStatus::Ok) context->SetError(status);
}

}  // namespace

// --- Memory objects

void UlxContext::GlCreateMemoryObjectsEXT(GLsizei n, GLuint* names) {
    CreateObjects<UlxExternalMemory>(this, *shareGroup->memoryObjects, n, names);
}

void UlxContext::GlDeleteMemoryObjectsEXT(GLsizei n, const GLuint* names) {
    shareGroup->memoryObjects->DeleteList(n, names, this);
}

GLboolean UlxContext::GlIsMemoryObjectEXT(GLuint name) {
    return name != 0 && shareGroup->memoryObjects->HasObject(name);
}

void UlxContext::GlMemoryObjectParameterivEXT(GLuint name, GLenum parameter, const GLint* value) {
    // An unknown name is passed over without an error, and values other than 0 all count as true.
    if (const auto memory = UlxExternalMemory::Find(this, name)) memory->SetState(parameter, *value != 0);
}

// The parameters can't be read back.
void UlxContext::GlGetMemoryObjectParameterivEXT(GLuint, GLenum, GLint*) {}

void UlxContext::GlImportMemoryFdEXT(GLuint name, GLuint64 size, GLenum, GLint fd) {
    const auto memory = UlxExternalMemory::Find(this, name);
    if (!memory) return;
    // The store takes a 32-bit size. Without the limit, a size of 2^32 would be cut to 0 by the
    // cast.
    const UlxStatus status =
        size <= UINT32_MAX ? memory->SetDataStore(this, u32(size), fd) : UlxStatus::OutOfMemory;
    if (status != UlxStatus::Ok) SetError(status);
}

void UlxContext::GlBufferStorageMemEXT(GLenum target, GLsizeiptr size, GLuint name, GLuint64 offset) {
    UlxBufferObject* buffer = UlxBoundBuffer(this, target);
    if (!buffer) return;
    const auto memory = UlxExternalMemory::Find(this, name);
    // A missing memory object is an error here, while a missing buffer ends the call quietly.
    if (!memory) return SetError(UlxStatus::Failed);
    UlxFinishBufferChange(this, target,
                          UlxIsBufferSize(size) ? buffer->UseMemoryObject(this, *memory, offset, u32(size))
                                                : UlxStatus::OutOfMemory);
}

// --- Semaphores, which are names and no more

void UlxContext::GlGenSemaphoresKHR(GLsizei n, GLuint* names) {
    CreateObjects<UlxExternalSemaphore>(this, *shareGroup->semaphores, n, names);
}

void UlxContext::GlDeleteSemaphoresKHR(GLsizei n, const GLuint* names) {
    shareGroup->semaphores->DeleteList(n, names, this);
}

GLboolean UlxContext::GlIsSemaphoreKHR(GLuint name) {
    return name != 0 && shareGroup->semaphores->HasObject(name);
}

// Semaphores have no state to import, wait for or signal, so these three calls do nothing.
void UlxContext::GlImportSemaphoreFdEXT(GLuint, GLenum, GLint) {}
void UlxContext::GlWaitSemaphoreKHR(GLuint, void*) {}
void UlxContext::GlSignalSemaphoreKHR(void*, GLuint) {}

// --- Shared buffers

void UlxContext::GlCreateSharedBufferTOVN(GLsizeiptr size, GLenum, GLuint, GLint* fd) {
    constexpr u32 kAlignment = 4096;
    constexpr u32 kKernelFlags = 0x400000;
    // The size is tested first, so the cast below can't cut it. A result other than 0 is a failed
    // allocation, and success leaves the descriptor in fd.
    if (!UlxIsBufferSize(size) ||
        device->pvn.sharedMemoryAlloc(u32(size), kAlignment, kKernelFlags, 0, fd) != 0) {
        SetError(UlxStatus::OutOfMemory);
    }
}

void UlxContext::GlDestroySharedBufferTOVN(GLint fd) {
    // Gives up the descriptor alone; buffers aren't touched here.
    close(fd);
}

void UlxContext::GlBindSharedBufferTOVN(GLenum target, GLsizeiptr size, GLint fd) {
    if (UlxBufferObject* buffer = UlxBoundBuffer(this, target)) {
        // A size out of range gives InvalidOperation here, but OutOfMemory in
        // GlBufferStorageMemEXT.
        UlxFinishBufferChange(this, target,
                              UlxIsBufferSize(size) ? buffer->UseSharedMemory(this, fd, u32(size))
                                                    : UlxStatus::InvalidOperation);
    }
}

void UlxContext::GlBufferStorageExternalEXT(GLenum target, GLintptr, GLsizeiptr size,
                                            GLeglClientBufferEXT clientBuffer, GLbitfield) {
    constexpr u32 kHasSharedFd = 1;
    EglUnpackedClientBuffer unpacked = {};
    // Must succeed before the flags and the descriptor are looked at.
    if (!EglSubDriverHelper::UnpackClientBuffer(clientBuffer, &unpacked))
        return SetError(UlxStatus::InvalidOperation);
    // Without this flag there is no shared descriptor to bind, so the call stops before reading
    // one.
    if (!(unpacked.flags & kHasSharedFd)) return SetError(UlxStatus::BadData);
    // From here on the storage is bound as that of a shared buffer. The offset is dropped, as the
    // check for this call demands zero.
    GlBindSharedBufferTOVN(target, size, GLint(unpacked.fd));
}
