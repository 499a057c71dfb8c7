/*
 * Gives a renderbuffer its image, either freshly made, remade inside the resource it already owns,
 * or aliased from an EGL image. RenderbufferStorage and MapExternalResource prepare the image
 * first and hand it to ReplaceResource last, which swaps the pointer, tells the framebuffers and
 * frees what was there before. The sample count for render-to-texture and the remembered clear
 * value go with the image, so they change only once the new image exists.
 */
#include "ulx/object/ulxrenderbuffer.h"

#include <utility>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/transfer/ulxblttypes.h"
#include "ulx/transfer/ulxpixeltransfer.h"

namespace {

// A resource with a single image, which `fill` puts into it.
template <class Fill>
UlxStatus CreateResource(UlxContext* context, u32 flags, UlxMemType memoryType, UlxResource** resource,
                         const Fill& fill) {
    ULX_TRY(UlxResource::Create({.context = context,
                                 .kind = UlxDimensionType::Tex2D,
                                 .levelCount = 1,
                                 .flags = flags,
                                 .memoryType = memoryType},
                                resource));
    const UlxStatus status = fill(**resource);
    // The caller's pointer still names the destroyed resource after this. Callers keep it in a
    // local and give it to ReplaceResource only after success.
    if (status != UlxStatus::Ok) (*resource)->Destroy(context);
    return status;
}

}  // namespace

UlxStatus UlxRenderbufferObject::Create(UlxContext*, UlxRenderbufferObject** renderbuffer) {
    *renderbuffer = new (std::nothrow) UlxRenderbufferObject;
    return *renderbuffer ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}

void UlxRenderbufferObject::Destroy(UlxContext* context) {
    if (resource) resource->Destroy(context);
    delete this;
}

UlxResource* UlxRenderbufferObject::Companion(UlxContext* context, UlxFramebufferAttachmentType type) const {
    const UlxSubResource* image = resource ? resource->SubResource(0) : nullptr;
    // A single-sampled image, or none yet, gives null. The cheap checks come first, and the
    // companion is asked for only if the hardware layer agrees for this attachment type.
    return image && image->samples > 1 && context->settings->msaaRenderToTextureOptimisation &&
                   context->HwCanUseMsaaOptimization(resource, type)
               ? resource->companion.ForRendering(context)
               : nullptr;
}

UlxStatus UlxRenderbufferObject::RenderbufferStorage(UlxContext* context,
                                                     const UlxRenderbufferStorageDesc& desc) {
    // Four samples go to renderToTextureSamples if the format can do it, and the image itself gets
    // 0. If it can't, the same four make an ordinary multisampled image.
    const bool renderToTexture =
        desc.renderToTexture && context->HwIsFormatSupportedForMultisampledRenderToTextureExt(desc.format);
    const UlxFormat format = UlxResolveFormat(context, {.internalFormat = desc.format});
    const UlxSubResourceCreateData image = {.context = context,
                                            .width = desc.width,
                                            .height = desc.height,
                                            .format = &format,
                                            .samples = renderToTexture ? 0 : desc.samples,
                                            .renderToTextureSamples = renderToTexture ? desc.samples : 0,
                                            .fixedSampleLocations = true};
    // Stays equal to `resource` when the image is remade in place, by which ReplaceResource knows
    // not to destroy it.
    UlxResource* storage = resource;
    // Memory that it has in common with an EGL image or with OpenCL is left to them.
    if (storage && !(storage->flags & UlxResourceFlag::kAdoptsStorage)) {
        // What was rendered to the old image is put away while that still exists.
        UlxBindings::UpdateBoundFramebuffer(context, this);
        ULX_TRY(storage->CreateSubResource(image));
    } else {
        // Only the local is overwritten. The adopted resource stays in `resource` until
        // ReplaceResource lets go of it.
        ULX_TRY(CreateResource(context, UlxResourceFlag::kTiled, UlxMemType::GLRenderbuffer, &storage,
                               [&](UlxResource& made) { return made.CreateSubResource(image); }));
    }
    // As many as a texture that is attached with this count gets, so that the two go together.
    renderToTextureSamples =
        image.renderToTextureSamples > 1
            ? UlxResource::AdjustSampleCount(context, format, image.renderToTextureSamples)
            : image.renderToTextureSamples;
    // Needed in place too: the clear value is dropped, and framebuffers hear of the new image
    // after the first call told them about the old one.
    ReplaceResource(context, storage);
    return UlxStatus::Ok;
}

UlxStatus UlxRenderbufferObject::MapExternalResource(UlxContext* context, UlxResource* source) {
    UlxResource* storage;
    // The added flag makes a later RenderbufferStorage take a new resource instead of writing a
    // new image into the shared one.
    ULX_TRY(CreateResource(context, source->flags | UlxResourceFlag::kAdoptsStorage,
                           UlxMemType::GLRenderbufferExternal, &storage,
                           [&](UlxResource& made) { return made.BecomeAlias(context, source, 0); }));
    // A count left from earlier storage would otherwise be applied to the external image.
    renderToTextureSamples = 0;
    ReplaceResource(context, storage);
    return UlxStatus::Ok;
}

void UlxRenderbufferObject::ReplaceResource(UlxContext* context, UlxResource* replacement) {
    // The value describes the pixels of the old image.
    hasClearValue = false;
    UlxResource* previous = std::exchange(resource, replacement);
    UlxBindings::UpdateBoundFramebuffer(context, this);
    // Comes after the update, so that the old resource still exists while the framebuffers are
    // told of the change.
    if (previous && previous != resource) previous->Destroy(context);
}
