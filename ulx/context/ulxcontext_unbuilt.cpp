#include "ulx/context/ulxcontext.h"

// Steps of a flush that have nothing to do as long as there are neither window surfaces nor render buckets. A
// row goes when its step is built.
void UlxContext::PrepareDisplayableSurface(UlxFlushReason) {}
void UlxContext::AcquireBackBuffer(UlxSurfaceSide) {}
void UlxContext::BucketRenderingCmds(bool) {}
void UlxContext::InsertWindowFences() {}
void UlxContext::ResetBucketInfo() {}
void UlxContext::NotifyDrawSurfaceOfFlushComplete(UlxFlushReason) {}

// Needed by the command manager before contexts exist; their real bodies replace these.
#define NOT_YET __attribute__((weak))
NOT_YET void UlxContext::NotifyCpuWrite(u64, u64) {}
NOT_YET void UlxContext::NotifyFlushComplete(UlxFlushReason) {}
NOT_YET void UlxContext::PostSubmit(UlxFlushReason) {}
NOT_YET void UlxContext::ProcessAndSubmitRendering(UlxFlushReason) {}
NOT_YET void UlxContext::RunMempoolGarbageCollection(bool) {}
NOT_YET void UlxContext::SetContextLost() {}
NOT_YET void UlxContext::UpdateNumBinsPerSubmit() {}
