#pragma once

#include "include/gles.h"
#include "ulx/util/ulxtypes.h"

class UlxContext;
class UlxSyncObject;
struct UlxTimestamp;
struct pvn_syncobj;

// How a context's thread, or its commands, wait for fences.
namespace UlxSyncs {

// For the kernel, which counts whole milliseconds. Only all ones (GL_TIMEOUT_IGNORED, EGL_FOREVER_KHR) has no
// limit.
u32 TimeoutToMilliseconds(u64 nanoseconds);

// Returns what glClientWaitSync does.
GLenum ClientWaitOnSyncObject(UlxContext* context, const UlxSyncObject& sync, GLbitfield flags,
                              u32 milliseconds);

// In front of a wait of the GPU, which holds back only what comes after it. Null when it isn't known what
// work the sync stands for.
void BeginServerWait(UlxContext* context, const UlxTimestamp* work);
// The next submission waits for the sync, and for those added before. Earlier work is submitted without.
UlxStatus SyncAddWait(UlxContext* context, const UlxSyncObject& sync);
// All submissions from now on wait for it; false when the kernel refuses.
bool InsertFence(UlxContext* context, pvn_syncobj* sync);
// The context's next submission comes behind the work of another one.
UlxStatus AwaitWork(UlxContext* context, const UlxTimestamp& work);

}  // namespace UlxSyncs
