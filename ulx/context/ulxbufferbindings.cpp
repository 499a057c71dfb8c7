#include "ulx/context/ulxbufferbindings.h"

#include <span>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/object/ulxvertexdata.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxthreads.h"

namespace {

using Target = UlxBufferTargetName;

constexpr Target kIndexedTargets[] = {Target::Uniform, Target::ShaderStorage, Target::AtomicCounter};

// Calls function(points) with the UlxIndexedBufferBindings of one of those targets.
template <class Function>
void WithIndexedBindings(UlxApiState& api, Target target, const Function& function) {
    if (target == Target::Uniform) function(api.uniformBuffers);
    if (target == Target::ShaderStorage) function(api.storageBuffers);
    if (target == Target::AtomicCounter) function(api.atomicCounterBuffers);
}

// Calls function(target, binding) for the indexed binding points that have a buffer.
template <class Function>
void ForEachIndexedBinding(UlxApiState& api, const Function& function) {
    for (const Target target : kIndexedTargets) {
        WithIndexedBindings(api, target, [&](auto& bindings) {
            for (UlxIndexedBufferBinding& binding : std::span(bindings.points, bindings.used)) {
                if (binding.buffer) function(target, binding);
            }
        });
    }
}

}  // namespace

void UlxBufferBindings::DirtyAssociatedBufferApiState(UlxContext* context, Target target) {
    UlxApiState& api = context->api;
    switch (target) {
        case Target::Array:
            api.gfxDirtyBits |= UlxGfxDirty::kVertexBuffers;
            break;
        case Target::TransformFeedback:
            api.gfxDirtyBits |= UlxGfxDirty::kTransformFeedbackBuffers;
            break;
        case Target::Uniform:
            api.gfxDirtyBits |= UlxGfxDirty::kUniformBuffers;
            api.computeDirtyBits |= UlxComputeDirty::kUniformBuffers;
            break;
        case Target::ShaderStorage:
            api.gfxDirtyBits |= UlxGfxDirty::kStorageBuffers;
            api.computeDirtyBits |= UlxComputeDirty::kStorageBuffers;
            break;
        case Target::AtomicCounter:
            api.gfxDirtyBits |= UlxGfxDirty::kNamedConstants;
            api.computeDirtyBits |= UlxComputeDirty::kNamedConstants;
            break;
        default:
            break;
    }
}

void UlxBufferBindings::SetBindingTarget(UlxContext* context, Target target, UlxBufferObject* buffer) {
    UlxApiState& api = context->api;
    UlxBufferObject*& bound = api.buffers[u32(target)];
    if (bound != buffer) {
        context->shareGroup->buffers->Rebind(context, bound, buffer);
        if (target == Target::PixelUnpack && buffer) {
            const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the buffer
            if (!buffer->resource->GfxMem(0))
                buffer->resource->cacheMode = UlxCpuCacheType(context->settings->pixelUnpackBufferCacheMode);
        }
        DirtyAssociatedBufferApiState(context, target);
    }
    if (target == Target::ElementArray && api.vertexArray) api.vertexArray->SetIndexBuffer(buffer);
}

void UlxBufferBindings::BindIndexedBufferObject(UlxContext* context, Target target, u32 index,
                                                UlxBufferObject* buffer, u64 offset, u64 size) {
    WithIndexedBindings(context->api, target, [&](auto& bindings) {
        if (index >= std::size(bindings.points)) return;
        UlxIndexedBufferBinding& binding = bindings.points[index];
        UlxRebind(context, binding.buffer, buffer);
        binding.offset = buffer ? offset : 0;
        binding.size = buffer ? size : 0;
        bindings.used = std::max(bindings.used, index + 1);
    });
    DirtyAssociatedBufferApiState(context, target);
}

void UlxBufferBindings::UnbindBuffer(UlxContext* context, UlxBufferObject* buffer) {
    UlxApiState& api = context->api;
    api.vertexArray->UnbindSpecificServerVbo(buffer);
    for (u32 target = 0; target < std::size(api.buffers); ++target) {
        if (api.buffers[target] == buffer) SetBindingTarget(context, Target(target), nullptr);
    }
    ForEachIndexedBinding(api, [&](Target target, UlxIndexedBufferBinding& binding) {
        if (binding.buffer != buffer) return;
        std::exchange(binding, {}).buffer->DecRefCount(context);
        DirtyAssociatedBufferApiState(context, target);
    });
    api.transformFeedback->UnbindBuffer(buffer);
}

void UlxBufferBindings::UnbindAll(UlxContext* context) {
    for (UlxBufferObject*& bound : context->api.buffers) {
        if (bound) context->shareGroup->buffers->Rebind(context, bound, nullptr);
    }
    ForEachIndexedBinding(context->api, [context](Target, UlxIndexedBufferBinding& binding) {
        UlxRebind(context, binding.buffer, nullptr);
    });
}

void UlxBufferBindings::NotifyBufferChanged(UlxContext* context, Target target, UlxBufferObject* buffer) {
    UlxApiState& api = context->api;
    DirtyAssociatedBufferApiState(context, target);
    // Draws may have a copy of a uniform buffer's contents.
    for (const UlxIndexedBufferBinding& binding :
         std::span(api.uniformBuffers.points, api.uniformBuffers.used)) {
        if (binding.buffer == buffer) DirtyAssociatedBufferApiState(context, Target::Uniform);
    }
}

void UlxBufferBindings::NotifyStorageChanged(UlxContext* context, const UlxResource* storage) {
    UlxApiState& api = context->api;
    const auto mark = [&](Target target, const UlxBufferObject* buffer) {
        if (buffer && buffer->resource == storage) DirtyAssociatedBufferApiState(context, target);
    };
    for (const UlxVertexBufferBinding& binding : api.vertexArray->bindings)
        mark(Target::Array, binding.buffer);
    ForEachIndexedBinding(
        api, [&](Target target, const UlxIndexedBufferBinding& binding) { mark(target, binding.buffer); });
    for (const UlxTransformFeedbackObject::Binding& binding : api.transformFeedback->bindings)
        mark(Target::TransformFeedback, binding.buffer);
}
