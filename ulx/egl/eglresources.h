#pragma once

#include "eglsubdriver.h"
#include "ulx/resource/ulxresource.h"

// What surfaces, images and the services to the sub-driver have in common: resources of one image, and the
// memory of native buffers.
namespace EglResources {

// The one image of such a resource.
constexpr UlxSubResourceRange kOnlyImage = {.endLevel = 1, .endLayer = 1, .single = true};

// A resource without an image yet; null when memory is short. `flags` are UlxResourceFlag.
UlxResource* Create(UlxContext* context, UlxMemType type, u32 flags);
// Creates the image with the size and rotation of another.
UlxStatus CreateImageLike(UlxContext* context, UlxResource* resource, const UlxSubResource& model,
                          const UlxFormat& format, u32 samples);

// The format that stores pixels exactly so, if there is one.
UlxFormat ResolveFormat(UlxContext* context, _ZEBPIXELFORMAT pixelFormat);
// The format as the GPU would store it for itself.
UlxFormat ResolveGpuFormat(UlxContext* context, _ZEBPIXELFORMAT pixelFormat);

// The table of virtual operations of one of the sub-driver's objects.
void* OperationsOf(const void* object);

// Memory whose storage and CPU access belong to a native window or image; null when memory is short.
// `destroy`, if given, is called with `destroyData` when nobody uses the memory any more.
UlxGfxMem* CreateNativeMemory(EglNativeStorage* storage, UlxMemType type,
                              void (*destroy)(void* storage, void* data) = nullptr,
                              void* destroyData = nullptr);
UlxStatus UpdateNativeMemory(UlxGfxMem* memory, const EglBufferInfo& info);

// Switches compression (FENK) on or off for a format that other drivers can share in that form.
UlxStatus SetCompression(UlxContext* context, UlxResource* resource, bool compressed);
// Does what the EglBufferFlags of a native buffer say of compression; a failure is an EGL error.
bool ApplyBufferFlags(UlxContext* context, UlxResource* resource, u32 flags);

// The image's first byte for the CPU, once the GPU is done with it; null on failure.
void* Map(UlxContext* context, UlxResource* resource, UlxAccessType access);

}  // namespace EglResources
