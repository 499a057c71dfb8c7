#include "ulx/context/ulxcontext.h"

// Steps of a flush that have nothing to do as long as there are neither window surfaces nor render buckets. A
// row goes when its step is built.
void UlxContext::PrepareDisplayableSurface(UlxFlushReason) {}
void UlxContext::AcquireBackBuffer(UlxSurfaceSide) {}
void UlxContext::InsertWindowFences() {}
void UlxContext::NotifyDrawSurfaceOfFlushComplete(UlxFlushReason) {}
