#pragma once

#include "ulx/memory/ulxmemstore.h"

// Recorded commands hold the memory that they use: that of textures which were deleted since, and each
// version of those that were updated. An application may go on for long without a flush, so what is recorded
// is submitted once it holds much that nobody else wants.
[[gnu::cold]] void UlxSubmitForAbandonedMemory(UlxContext* context);

// Never waits for the GPU: the thread may be about to signal what its own commands wait for. To be called
// between two commands of the application, behind draws and dispatches and before something gets new storage.
inline void UlxLimitHeldMemory(UlxContext* context) {
    if (UlxMemStore::AbandonedBytes() > UlxMemStore::kMostAbandoned) [[unlikely]]
        UlxSubmitForAbandonedMemory(context);
}
