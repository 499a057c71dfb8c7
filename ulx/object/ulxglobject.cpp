#include "ulx/object/ulxglobject.h"

#include <algorithm>
#include <cstring>

#include "ulx/object/ulxnamespace.h"
#include "ulx/util/ulxmem.h"

UlxGlObject::~UlxGlObject() {
    UlxFree(label);
}

void UlxGlObject::DropLastReference(UlxContext* context) {
    // Who finds an object by its name takes a reference under the name space's lock. An object that still
    // has a name therefore gives up its last reference and the name in one step.
    if (names) {
        UlxNamespaceLock lock(*names);
        if (refCount.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
        names->Remove(name);
    } else if (refCount.fetch_sub(1, std::memory_order_acq_rel) != 1) {
        return;
    }
    Destroy(context);
}

UlxStatus UlxGlObject::SetLabelName(i32 length, const char* text) {
    UlxFree(label);
    label = nullptr;
    if (!text) return UlxStatus::Ok;
    u32 size = length < 0 ? u32(std::strlen(text)) : u32(length);
    label = static_cast<char*>(UlxCalloc(size + 1, kUlxMemZeroed, UlxMemType::GL));
    if (!label) return UlxStatus::OutOfMemory;
    std::memcpy(label, text, size);
    return UlxStatus::Ok;
}

void UlxGlObject::GetLabelName(i32 bufSize, i32* length, char* buf) const {
    i32 size = label ? i32(std::strlen(label)) : 0;
    if (buf) {
        size = std::clamp(size, 0, std::max(bufSize - 1, 0));
        if (bufSize > 0) {
            if (size) std::memcpy(buf, label, size);
            buf[size] = 0;
        }
    }
    if (length) *length = size;
}
