/*
 * Makes a fence out of a kernel sync object and the timestamp of the last submission, and frees
 * both objects together.
 */
#include "ulx/object/ulxsync.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxmem.h"

UlxStatus UlxSyncObject::Create(UlxContext* context, GLenum condition, GLbitfield flags,
                                UlxSyncObject** sync) {
    *sync = nullptr;
    pvn_syncobj* kernelSync = nullptr;
    // Comes before the timestamp is read, so that this covers what was submitted up to here.
    ULX_TRY(context->CreateSyncObj(&kernelSync));
    *sync = new (std::nothrow) UlxSyncObject(context->device, condition, flags, kernelSync,
                                             context->cmdMgr->GetLastSubmittedTimestamp());
    if (*sync) return UlxStatus::Ok;
    // No fence has taken ownership of it.
    context->device->pvn.syncObjDestroy(kernelSync);
    return UlxStatus::OutOfMemory;
}

void UlxSyncObject::Destroy(UlxContext*) {
    device->pvn.syncObjDestroy(kernelSync);
    delete this;
}
