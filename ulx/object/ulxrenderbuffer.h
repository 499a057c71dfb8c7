#pragma once

#include "ulx/format/ulxcolor.h"
#include "ulx/format/ulxformat.h"
#include "ulx/object/ulxglobject.h"

class UlxResource;
enum class UlxFramebufferAttachmentType : u32;

struct UlxRenderbufferStorageDesc {
    UlxInternalFormat format = UlxInternalFormat::None;
    u32 width = 0;
    u32 height = 0;
    u32 samples = 0;
    bool renderToTexture = false;  // `samples` are for rendering only, if the GPU can do that with the format
};

// An image that is only rendered to.
class UlxRenderbufferObject : public UlxGlObject {
public:
    static UlxStatus Create(UlxContext* context, UlxRenderbufferObject** renderbuffer);
    void Destroy(UlxContext* context) override;

    // Replace the image; framebuffers that have it attached notice. After a failure it's still the old one.
    UlxStatus RenderbufferStorage(UlxContext* context, const UlxRenderbufferStorageDesc& desc);
    // Uses the storage of an EGL image.
    UlxStatus MapExternalResource(UlxContext* context, UlxResource* source);

    // What framebuffers render to in place of a multisampled image: the samples stay in GMEM if they can, and
    // only what they resolve to is stored, in the image's companion. Null if the image is rendered to.
    UlxResource* Companion(UlxContext* context, UlxFramebufferAttachmentType type) const;

    UlxResource* resource = nullptr;  // owned, with one sub-resource; null until there is storage
    u32 renderToTextureSamples = 0;
    std::atomic<u32> storageVersion = 0;  // see UlxBindings::UpdateBoundFramebuffer

    // The value of the last clear, if that covered the whole image and no draw has followed. Kept for what
    // the setting rememberClearValues names; depth or stencil is the first float.
    bool hasClearValue = false;
    UlxColor clearValue;

private:
    UlxRenderbufferObject() : UlxGlObject(UlxGlObjectType::Renderbuffer) {}

    void ReplaceResource(UlxContext* context, UlxResource* replacement);
};
