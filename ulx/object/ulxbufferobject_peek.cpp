/*
 * Hands the driver a CPU pointer into the buffer's current memory, or null when the range or
 * memory is lacking.
 */
#include "ulx/object/ulxbufferobject.h"
#include "ulx/resource/ulxresource.h"

const u8* UlxBufferObject::Peek(UlxContext* context, u64 offset, u32 length) {
    // The first test bounds offset, so the subtraction can't wrap.
    if (offset > store.size || length > store.size - offset) return nullptr;
    UlxGfxMem* memory = Memory(context);
    return memory ? memory->Peek(context, resource->AllocOffset(0) + offset, length) : nullptr;
}
