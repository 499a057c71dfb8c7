// Whether the attachments of a framebuffer go together, and what they have in common.

#include <algorithm>
#include <utility>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/stream/ulxcmdmgr.h"

namespace {

using Kind = UlxFramebufferAttachment::Kind;

bool IsAttachmentComplete(const UlxSettings& settings, u32 point,
                          const UlxFramebufferAttachment& attachment) {
    const UlxSubResource* image = attachment.SubResource();
    if (!image || !image->IsDefined()) return false;

    const UlxFormat& format = image->format;
    const bool hasPixels = image->width != 0 && image->height != 0;
    switch (UlxFramebufferAttachmentType(point)) {
        case UlxFramebufferAttachmentType::Depth:
            return hasPixels && UlxFormatUtils::IsGlDepthRenderableFormat(format.internalFormat);
        case UlxFramebufferAttachmentType::Stencil:
            return UlxFormatUtils::IsGlStencilRenderableFormat(format.internalFormat);
        default:
            return hasPixels && attachment.layer < image->depth &&
                   UlxFormatUtils::IsGlColorRenderableFormat(&settings, format.internalFormat,
                                                             format.sizedInternalFormat);
    }
}

bool IsFoveated(const UlxFramebufferAttachment& attachment) {
    const UlxTextureObject* texture = attachment.Texture();
    return texture && texture->foveation.IsEnabled();
}

}  // namespace

GLenum UlxFramebufferObject::IsComplete() {
    if (IsDefault()) {
        status = context->drawSurface ? GL_FRAMEBUFFER_COMPLETE : GL_FRAMEBUFFER_UNDEFINED;
    } else {
        UpdateAttachmentResources();
        if (dirty || status != GL_FRAMEBUFFER_COMPLETE) status = CheckCompleteness();
    }
    if (status != GL_FRAMEBUFFER_COMPLETE && UlxDebugOn(kUlxDebugApi)) {
        UlxDbgOutputMsg("Framebuffer is not complete : %d", status);
    }
    return status;
}

GLenum UlxFramebufferObject::CheckCompleteness() {
    if (objects & ~attached) return GL_FRAMEBUFFER_INCOMPLETE_ATTACHMENT;  // one has no storage
    if (!attached) {
        const bool hasSize = Default(GL_FRAMEBUFFER_DEFAULT_WIDTH) && Default(GL_FRAMEBUFFER_DEFAULT_HEIGHT);
        return hasSize ? GL_FRAMEBUFFER_COMPLETE : GL_FRAMEBUFFER_INCOMPLETE_MISSING_ATTACHMENT;
    }
    if (HasDepth() && HasStencil() && !IsSameDepthStencil()) return GL_FRAMEBUFFER_UNSUPPORTED;
    for (u32 point : UlxAttachmentPoints(attached)) {
        if (!IsAttachmentComplete(*context->settings, point, attachments[point])) {
            return GL_FRAMEBUFFER_INCOMPLETE_ATTACHMENT;
        }
    }
    if (!ValidateMultisampleAttachments()) return GL_FRAMEBUFFER_INCOMPLETE_MULTISAMPLE;
    if (!ValidateLayeredAttachments()) return GL_FRAMEBUFFER_INCOMPLETE_LAYER_TARGETS;

    const u32 viewCount = NumViews();
    for (u32 point : UlxAttachmentPoints(attached)) {
        if (views[point] != viewCount) return GL_FRAMEBUFFER_INCOMPLETE_VIEW_TARGETS_OVR;
        if (u64(attachments[point].layer) + viewCount > attachments[point].SubResource()->depth) {
            return GL_FRAMEBUFFER_INCOMPLETE_ATTACHMENT;
        }
    }
    return IsFoveationConsistent() ? GL_FRAMEBUFFER_COMPLETE : GL_FRAMEBUFFER_INCOMPLETE_FOVEATION_TOVN;
}

bool UlxFramebufferObject::ValidateMultisampleAttachments() const {
    const auto sampling = [this](u32 point) {
        const UlxSubResource* image = attachments[point].SubResource();
        // Who describes a window system's buffer says nothing of samples that it hasn't.
        return std::pair(attachments[point].GlSamples(),
                         image->samples == 0 || image->fixedSampleLocations == 1);
    };
    for (u32 point : UlxAttachmentPoints(attached)) {
        if (sampling(point) != sampling(std::countr_zero(attached))) return false;
    }
    return true;
}

bool UlxFramebufferObject::ValidateLayeredAttachments() {
    layerCount = attached ? 0 : u32(Default(GL_FRAMEBUFFER_DEFAULT_LAYERS));
    if (!attached) return true;

    const UlxFramebufferAttachment& first = attachments[std::countr_zero(attached)];
    const bool layered = first.kind == Kind::LayeredTexture;
    // A shader may choose any layer below the count, so every attachment must have that many.
    u32 layers = ~0u;
    for (u32 point : UlxAttachmentPoints(attached)) {
        UlxFramebufferAttachment& attachment = attachments[point];
        if ((attachment.kind == Kind::LayeredTexture) != layered) return false;
        if (layered && point < kUlxColorAttachments && attachment.resource->kind != first.resource->kind) {
            return false;
        }
        attachment.layerCount = layered ? attachment.resource->NumLayers(attachment.slot) : 0;
        layers = std::min(layers, attachment.layerCount);
    }
    layerCount = layers;
    return true;
}

// One colour texture may say where the focal points are.
bool UlxFramebufferObject::IsFoveationConsistent() const {
    u32 foveated = 0;
    for (u32 point : UlxAttachmentPoints(Colors())) foveated += IsFoveated(attachments[point]);
    return foveated <= 1 && !IsFoveated(Depth()) && !IsFoveated(Stencil());
}

void UlxFramebufferObject::ValidateMinFboDimensions() {
    width = height = ~0u;
    for (u32 point : UlxAttachmentPoints(attached)) {
        if (const UlxSubResource* image = attachments[point].SubResource()) {
            width = std::min(width, image->width);
            height = std::min(height, image->height);
        }
    }
    if (!attached && Default(GL_FRAMEBUFFER_DEFAULT_WIDTH) && Default(GL_FRAMEBUFFER_DEFAULT_HEIGHT)) {
        width = Default(GL_FRAMEBUFFER_DEFAULT_WIDTH);
        height = Default(GL_FRAMEBUFFER_DEFAULT_HEIGHT);
    }
    if (UlxIsSideways(RotationAngle())) std::swap(width, height);
}

UlxRect UlxFramebufferObject::Area() {
    if (dirty) ValidateMinFboDimensions();
    return width == ~0u ? UlxRect{} : UlxRect{0, 0, i32(width), i32(height)};
}

void UlxFramebufferObject::Validate() {
    if (!dirty && !(flags & UlxFramebufferFlag::kUseChanged)) return;
    // Other contexts may be giving the images other memory.
    const UlxMutexLock lock(context->shareGroup->mutex);
    if (dirty) {
        // Later IsComplete would trust an answer from before the change.
        IsComplete();
        ValidateLayeredAttachments();
        ValidateMinFboDimensions();
        // An attachment that got other storage has lost its multisampled image.
        if (this == context->api.drawFramebuffer &&
            UlxBindings::PrepareMultisampling(context) != UlxStatus::Ok) {
            context->cmdMgr->LoseCommands();
        }
    }
    HwValidate();
    dirty = false;
    flags &= ~UlxFramebufferFlag::kUseChanged;
}

u32 UlxFramebufferObject::GetGlSamples() const {
    if (attached) return attachments[std::countr_zero(attached)].GlSamples();
    const u32 asked = u32(Default(GL_FRAMEBUFFER_DEFAULT_SAMPLES));
    return asked ? std::bit_ceil(asked) : 0;
}

u32 UlxFramebufferObject::NumSamples() const {
    return std::max(GetGlSamples(), 1u);
}

bool UlxFramebufferObject::IsImplicitlyMultisampled() const {
    bool renderToTexture = false;
    for (u32 point : UlxAttachmentPoints(attached)) {
        if (attachments[point].object && attachments[point].storage) return false;
        renderToTexture |= attachments[point].samples != 0;
    }
    return renderToTexture;
}

u32 UlxFramebufferObject::NumViews() const {
    return attached ? views[std::countr_zero(attached)] : 1;
}
