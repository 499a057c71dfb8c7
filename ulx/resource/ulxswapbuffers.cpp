/*
 * Builds a record of a window buffer's memory from the first image of its resource, and tells
 * whether an earlier record still matches by building a new one and comparing the two.
 */
#include "ulx/resource/ulxswapbuffers.h"

#include "ulx/resource/ulxresource.h"

bool UlxSwapBuffers::UpdateMemoryDescriptor(UlxContext* context, const UlxResource& resource,
                                            UlxSwapBuffer* buffer) {
    const UlxSubResource* image = resource.SubResource(0);
    UlxGfxMem* memory = image ? resource.GfxMem(0) : nullptr;
    // Only the address is wanted and no pixel is read, so the mapping can be unsynchronized.
    const void* address =
        memory ? memory->Map(context, 0, 0, UlxAccessType::Read | UlxAccessType::Unsynchronized) : nullptr;
    if (!address) return false;
    *buffer = {
        .address = address,
        .gpuAddress = memory->GpuAddress(),
        .size = u32(memory->Size() - memory->BaseOffset()),
        .width = i32(image->width),
        .height = i32(image->height),
        .sideways = UlxIsSideways(image->rotation),
    };
    // The address stays in the record beyond the mapping.
    memory->Unmap(context);
    return true;
}

bool UlxSwapBuffers::CompareAllocations(UlxContext* context, const UlxSwapBuffer& buffer,
                                        const UlxResource& resource) {
    UlxSwapBuffer current;
    // `current` is filled only on success, so the comparison has to come second.
    return UpdateMemoryDescriptor(context, resource, &current) && current.IsSameMemory(buffer);
}
