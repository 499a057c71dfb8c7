#pragma once

#include "ulx/context/ulxapistate.h"

class UlxContext;
class UlxResource;

// UlxBufferTargetName::Count for what is no buffer target.
constexpr UlxBufferTargetName GlBufferTargetToUlxBufferTarget(GLenum target) {
    switch (target) {
#define ULX_CASE(name, glTarget) \
    case glTarget:               \
        return UlxBufferTargetName::name;
        ULX_BUFFER_TARGET_LIST(ULX_CASE)
#undef ULX_CASE
        default:
            return UlxBufferTargetName::Count;
    }
}

constexpr GLenum UlxBufferTargetToGlBufferTarget(UlxBufferTargetName target) {
#define ULX_GL_TARGET(name, glTarget) glTarget,
    constexpr GLenum kTargets[] = {ULX_BUFFER_TARGET_LIST(ULX_GL_TARGET)};
#undef ULX_GL_TARGET
    return target < UlxBufferTargetName::Count ? kTargets[u32(target)] : GL_ARRAY_BUFFER;
}

// The generic and indexed buffer binding points of a context. Each holds a reference on its buffer; the
// caller of a bind holds one too, or the lock of the namespace.
namespace UlxBufferBindings {

// The element array binding is also that of the current vertex array.
void SetBindingTarget(UlxContext* context, UlxBufferTargetName target, UlxBufferObject* buffer);
// For the Uniform, ShaderStorage and AtomicCounter targets. Size 0: the whole buffer.
void BindIndexedBufferObject(UlxContext* context, UlxBufferTargetName target, u32 index,
                             UlxBufferObject* buffer, u64 offset, u64 size);
// The buffer is being deleted: it is unmapped and leaves every binding point of the context.
void UnbindBuffer(UlxContext* context, UlxBufferObject* buffer);
// When the context ends.
void UnbindAll(UlxContext* context);

// Marks the state that depends on the buffers of a target.
void DirtyAssociatedBufferApiState(UlxContext* context, UlxBufferTargetName target);
// The buffer, reached through `target`, has other contents.
void NotifyBufferChanged(UlxContext* context, UlxBufferTargetName target, UlxBufferObject* buffer);
// The buffer that has this storage has other memory, or another size.
void NotifyStorageChanged(UlxContext* context, const UlxResource* storage);

}  // namespace UlxBufferBindings
