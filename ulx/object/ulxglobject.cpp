#include "ulx/object/ulxglobject.h"

#include <algorithm>
#include <cstring>

#include "ulx/object/ulxnamespace.h"
#include "ulx/util/ulxcopytext.h"
#include "ulx/util/ulxmem.h"

UlxGlObject::~UlxGlObject() {
    UlxFree(label);
}

void UlxGlObject::DropLastReference(UlxContext* context) {
    // Who finds an object by its name takes a reference under the namespace's lock. An object that still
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
    label = UlxStrNDup(text, length);
    return label ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}

void UlxGlObject::GetLabelName(i32 bufSize, i32* length, char* buf) const {
    if (buf) return UlxCopyText(label, bufSize, length, buf);
    if (length) *length = label ? i32(std::strlen(label)) : 0;
}
