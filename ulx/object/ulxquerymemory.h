#pragma once

#include "ulx/util/ulxtypes.h"

class UlxContext;
struct UlxBufferDesc;

// A buffer of the context's query pool, with slots for several queries.
struct UlxQueryBuffer {
    UlxBufferDesc* desc = nullptr;
    u32 holders = 0;  // slots in use, and one more while new slots are taken from it
};

// Where the GPU counts for one query. Empty without a buffer.
struct UlxQuerySlot {
    UlxQueryBuffer* buffer = nullptr;
    u32 start = 0;  // in the buffer, in words
};

// The memory of all queries of a context: an application may have thousands. Slots are taken in a row, and a
// buffer goes back to the pool when nobody holds one of its slots any more.
class UlxQueryMemory {
public:
    explicit UlxQueryMemory(UlxContext* context) : context(context) {}
    // At the end of the context, in front of the pool.
    void Destroy() { Release(filling); }

    // A zeroed slot, in place of the one that is held.
    UlxStatus Renew(UlxQuerySlot* slot, u32 bytes);
    // Recorded commands may still use it.
    void Return(UlxQuerySlot* slot);

private:
    UlxStatus StartBuffer(u32 dwords);
    void Release(UlxQueryBuffer*& buffer) const;

    UlxContext* const context;
    UlxQueryBuffer* filling = nullptr;
};
