#pragma once

#include "ulx/context/ulxbufferbindings.h"
#include "ulx/context/ulxcontext.h"

// What the buffer commands and their checks have in common.

constexpr bool UlxIsBufferTarget(GLenum target) {
    return GlBufferTargetToUlxBufferTarget(target) != UlxBufferTargetName::Count;
}

// Null also when there is no such target.
inline UlxBufferObject* UlxBoundBuffer(const UlxContext* context, GLenum target) {
    const UlxBufferTargetName name = GlBufferTargetToUlxBufferTarget(target);
    return name != UlxBufferTargetName::Count ? context->api.Buffer(name) : nullptr;
}

// Buffer sizes have 31 bits; the GPU's copies address no more.
constexpr bool UlxIsBufferSize(GLsizeiptr size) {
    return size >= 0 && u64(size) <= INT32_MAX;
}

// The end of a command that has changed the bound buffer, or tried to.
inline void UlxFinishBufferChange(UlxContext* context, GLenum target, UlxStatus status) {
    UlxBufferBindings::NotifyBufferChanged(context, GlBufferTargetToUlxBufferTarget(target),
                                           UlxBoundBuffer(context, target));
    if (status != UlxStatus::Ok) context->SetError(status);
}

// Refuses to replace a store that glBufferStorageEXT has made.
UlxStatus UlxCheckMutableStore(UlxContext* context, const UlxBufferObject& buffer);
