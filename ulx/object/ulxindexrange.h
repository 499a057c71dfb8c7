#pragma once

#include "ulx/util/ulxtypes.h"

class UlxContext;

// The vertices that the indices of a draw reach. Only these are copied from client arrays.
struct UlxIndexRange {
    u32 first = 0;
    u64 count = 0;
};

// Of `count` indices of `indexSize` bytes. With primitive restart the largest value of the type is no index;
// Failed when there is no other.
UlxStatus UlxScanIndices(const void* indices, u32 indexSize, u32 count, bool restart, bool vectorized,
                         UlxIndexRange* range);

// Scans the context's current indexed draw; waits for GPU work that writes the indices. BadData: they aren't
// all inside their buffer.
UlxStatus UlxNumVerticesAndOffsetFromIb(UlxContext* context, u32 count, UlxIndexRange* range);
