/*
 * Sends flushes to the command manager, gathers memory barriers and runs fences. A fence is made
 * in steps: a name is reserved in the share group, the object is created, and the two are joined;
 * the name, cast to a pointer, is what the application holds. Waits and queries turn the handle
 * back into a counted reference first and cope with finding no object, since contexts of the share
 * group can delete each other's syncs.
 */
#include "ulx/command/debug.h"
#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/context/ulxsyncs.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxsync.h"
#include "ulx/stream/ulxcmdmgr.h"

// Flushes, barriers and sync objects. The handle of a sync is its name.

namespace {

// With a reference, as another context may delete the sync during a wait.
UlxRef<UlxSyncObject> AcquireSync(UlxContext* context, GLsync handle) {
    // Null if there is no sync of that name, which each caller tests.
    return context->shareGroup->syncs->Acquire<UlxSyncObject>(context, SyncNameOf(handle));
}

UlxStatus CreateSync(UlxContext* context, GLenum condition, GLbitfield flags, GLuint name) {
    UlxSyncObject* sync = nullptr;
    ULX_TRY(UlxSyncObject::Create(context, condition, flags, &sync));
    return UlxFinishCreate(context->shareGroup->syncs->Initialize(name, sync, true), sync, &sync, context);
}

}  // namespace

void UlxContext::GlFlush() {
    // The setting affects this call alone; GlFinish flushes regardless.
    if (!settings->ignoreGlFlush) cmdMgr->Flush(UlxFlushReason::Api);
}

void UlxContext::GlFinish() {
    cmdMgr->Flush(UlxFlushReason::GlFinish);
}

void UlxContext::GlMemoryBarrier(GLbitfield barriers) {
    // With the setting on, the barrier becomes a full finish at once. Otherwise the bits are OR-ed
    // in, so several calls before they are used add up.
    if (settings->flushOnMemoryBarrier) {
        GlFinish();
    } else {
        api.pendingBarriers |= barriers;
    }
}

void UlxContext::GlMemoryBarrierByRegion(GLbitfield barriers) {
    // A full barrier covers at least what one by region promises.
    GlMemoryBarrier(barriers);
}

void UlxContext::GlBlendBarrier() {
    // Framebuffer writes have to be visible to later texture fetches in the render commands, so
    // the events are added before the entries are confirmed.
    AddSyncEventsForWrite(UlxWriterBit(UlxAccessType::ByFramebuffer), GL_TEXTURE_FETCH_BARRIER_BIT,
                          UlxCmdBufType::Render);
    cmdMgr->ConfirmVizAndRenderEntries();
}

GLsync UlxContext::GlFenceSync(GLenum condition, GLbitfield flags) {
    GLuint name = 0;
    UlxStatus status = shareGroup->syncs->GenerateNames(1, &name);
    if (status == UlxStatus::Ok) status = CreateSync(this, condition, flags, name);
    if (status == UlxStatus::Ok) return reinterpret_cast<GLsync>(uintptr_t(name));
    // Both failures end up here, and the reserved name is given back so that it doesn't stay taken
    // without an object.
    shareGroup->syncs->DeleteList(1, &name, this);
    SetError(status);
    return nullptr;
}

GLboolean UlxContext::GlIsSync(GLsync handle) {
    return shareGroup->syncs->HasObject(SyncNameOf(handle));
}

void UlxContext::GlDeleteSync(GLsync handle) {
    if (!handle) return ReportIgnoredCall("unable to delete sync object that is zero");
    const GLuint name = SyncNameOf(handle);
    shareGroup->syncs->DeleteList(1, &name, this);
}

GLenum UlxContext::GlClientWaitSync(GLsync handle, GLbitfield flags, GLuint64 timeout) {
    const UlxRef<UlxSyncObject> sync = AcquireSync(this, handle);
    if (!sync) return GL_WAIT_FAILED;
    return UlxSyncs::ClientWaitOnSyncObject(this, *sync, flags, UlxSyncs::TimeoutToMilliseconds(timeout));
}

// Flags and timeout are unused, as the check lets through one value for each.
void UlxContext::GlWaitSync(GLsync handle, GLbitfield, GLuint64) {
    const UlxRef<UlxSyncObject> sync = AcquireSync(this, handle);
    if (!sync || UlxBindings::IsSyncObjectSignaled(this, sync.Get())) return;
    // If the GPU can't be made to wait, the thread does.
    if (UlxSyncs::SyncAddWait(this, *sync) != UlxStatus::Ok) GlClientWaitSync(handle, 0, GL_TIMEOUT_IGNORED);
}

void UlxContext::GlGetSynciv(GLsync handle, GLenum parameter, GLsizei bufSize, GLsizei* length,
                             GLint* values) {
    const UlxRef<UlxSyncObject> sync = AcquireSync(this, handle);
    // Nothing is written without room or without a sync, not even the length.
    if (bufSize <= 0 || !sync) return;
    GLsizei written = 1;
    switch (parameter) {
        case GL_OBJECT_TYPE:
            *values = GL_SYNC_FENCE;
            break;
        case GL_SYNC_CONDITION:
            *values = GLint(sync->condition);
            break;
        case GL_SYNC_FLAGS:
            *values = GLint(sync->flags);
            break;
        case GL_SYNC_STATUS:
            *values = UlxBindings::IsSyncObjectSignaled(this, sync.Get()) ? GL_SIGNALED : GL_UNSIGNALED;
            break;
        default:
            written = 0;
    }
    if (length) *length = written;
}
