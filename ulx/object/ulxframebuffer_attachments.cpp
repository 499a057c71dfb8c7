// What is attached to a framebuffer, and how it follows the storage of those objects.

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/object/ulxrenderbuffer.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxrenderinglayout.h"

namespace {

using Point = UlxFramebufferAttachmentType;
using Kind = UlxFramebufferAttachment::Kind;
namespace Attachments = UlxFramebufferAttachments;

// The points that a type stands for.
UlxFramebufferAttachmentsMask PointsOf(Point type) {
    if (type == Point::DepthStencil) return Attachments::kDepth | Attachments::kStencil;
    return type < Point::DepthStencil ? Attachments::Bit(type) : 0;
}

const char* NameOf(Point type) {
    return type == Point::Depth          ? "Depth"
           : type == Point::Stencil      ? "Stencil"
           : type == Point::DepthStencil ? "DepthStencil"
                                         : "Color";
}

void LogAttachment(const UlxFramebufferObject* framebuffer, Point type, const UlxResource* resource) {
    framebuffer->context->binLog.FboAttachDetails(NameOf(type), type < Point::Depth ? u32(type) : 0,
                                                  {framebuffer, framebuffer->Name()}, resource);
}

bool IsSameAttachment(const UlxFramebufferAttachment& a, const UlxFramebufferAttachment& b) {
    return a.object == b.object && a.kind == b.kind && a.level == b.level && a.face == b.face &&
           a.layer == b.layer && a.samples == b.samples && a.resource == b.resource && a.slot == b.slot &&
           a.storage == b.storage;
}

// One without an image of its own gets it with the first direct rendering.
void RenewMultisampled(UlxContext* context, UlxFramebufferAttachment* attachment) {
    if (attachment->storage) attachment->storage->Hold();
    if (UlxResource* previous = std::exchange(attachment->multisampled, attachment->storage))
        previous->Destroy(context);
}

UlxRenderbufferObject* RenderbufferOf(const UlxFramebufferAttachment& attachment) {
    return attachment.kind == Kind::Renderbuffer ? static_cast<UlxRenderbufferObject*>(attachment.object)
                                                 : nullptr;
}

// Changes whenever the attached object gets another resource, or other images in it.
u32 StorageVersionOf(const UlxFramebufferAttachment& attachment) {
    const UlxTextureObject* texture = attachment.Texture();
    return texture ? texture->storageVersion : RenderbufferOf(attachment)->storageVersion;
}

}  // namespace

UlxFramebufferAttachmentType UlxAttachmentTypeOf(GLenum attachment) {
    switch (attachment) {
        case GL_NONE:
            return Point::None;
        case GL_DEPTH:
        case GL_DEPTH_ATTACHMENT:
            return Point::Depth;
        case GL_STENCIL:
        case GL_STENCIL_ATTACHMENT:
            return Point::Stencil;
        case GL_DEPTH_STENCIL_ATTACHMENT:
            return Point::DepthStencil;
        default:
            const u32 index = attachment - GL_COLOR_ATTACHMENT0;
            return index < kUlxColorAttachments ? Point(index) : Point::Color0;
    }
}

UlxTextureObject* UlxFramebufferAttachment::Texture() const {
    return kind == Kind::Texture || kind == Kind::LayeredTexture ? static_cast<UlxTextureObject*>(object)
                                                                 : nullptr;
}

bool UlxFramebufferAttachment::IsSameImage(const UlxFramebufferAttachment& other) const {
    if (object != other.object) return false;
    if (!object) return resource == other.resource && slot == other.slot;
    return kind == other.kind && level == other.level && face == other.face && layer == other.layer;
}

UlxStatus UlxFramebufferAttachment::FollowStorage(UlxContext* context, UlxFramebufferAttachmentType type) {
    storageVersion = StorageVersionOf(*this);
    storage = nullptr;
    if (const UlxTextureObject* texture = Texture()) {
        resource = texture->resource;
        slot = resource ? resource->CalcSubResIndex(level, u32(face)) : 0;
        samples = askedSamples;
        const UlxSubResource* image = SubResource();
        if (samples < 2 || !image) return UlxStatus::Ok;
        samples = UlxResource::AdjustSampleCount(context, image->format, samples);
        return resource->HwNotifyMSAARenderToTexture(context, slot, samples);
    }

    const UlxRenderbufferObject* renderbuffer = RenderbufferOf(*this);
    resource = renderbuffer->resource;
    slot = 0;
    samples = renderbuffer->renderToTextureSamples;
    if (UlxResource* companion = renderbuffer->Companion(context, type)) {
        samples = SubResource()->samples;
        storage = std::exchange(resource, companion);
    }
    return UlxStatus::Ok;
}

bool UlxFramebufferObject::Attach(UlxFramebufferAttachmentType type,
                                  const UlxFramebufferAttachment& attachment) {
    UlxFramebufferAttachmentsMask changed = 0;
    for (u32 point : UlxAttachmentPoints(PointsOf(type))) {
        if (!IsSameAttachment(attachments[point], attachment)) changed |= 1u << point;
    }
    if (!changed) {
        // To attach an image again shows what other contexts have drawn to it.
        if (context->shareGroup->IsShared() && this == context->buckets->params.framebuffer)
            context->buckets->LetOthersWrite();
        return false;
    }

    Invalidate(UlxBucketEndReason::FramebufferAttach, PointsOf(type));
    MarkAttachmentsDirty();
    for (u32 point : UlxAttachmentPoints(changed)) StoreAttachment(point, attachment);
    LogAttachment(this, std::has_single_bit(changed) ? Point(std::countr_zero(changed)) : type,
                  attachment.resource);
    return true;
}

void UlxFramebufferObject::StoreAttachment(u32 point, const UlxFramebufferAttachment& attachment) {
    UlxFramebufferAttachment& stored = attachments[point];
    UlxResource* multisampled = stored.multisampled;
    UlxGlObject* previous = stored.object;
    if (const UlxTextureObject* texture = stored.Texture(); texture && foveation == &texture->foveation) {
        foveation = nullptr;
        foveationMethods = 0;
    }

    stored = attachment;
    stored.multisampled = multisampled;
    RenewMultisampled(context, &stored);
    if (stored.object) stored.object->IncRefCount();
    objects = UlxWithBits(objects, 1u << point, stored.object);
    NoteAttachmentChanged(point);
    if (previous) previous->DecRefCount(context);
}

void UlxFramebufferObject::NoteAttachmentChanged(u32 point) {
    // Recorded commands render to it, whatever other contexts do to the object. Surfaces keep their own.
    UlxResource* held = attachments[point].object ? attachments[point].resource : nullptr;
    if (held) held->Hold();
    if (UlxResource* previous = std::exchange(heldResources[point], held)) previous->Destroy(context);
    attached = UlxWithBits(attached, 1u << point, attachments[point].resource);
    if (const UlxResource* resource = attachments[point].resource)
        attachments[point].overwriteCount = resource->overwriteCount;
    if (point < kUlxColorAttachments) colorTargetCount = std::bit_width(Colors());
    dirty = true;
    if (point == kUlxDepthPoint) flags &= ~UlxFramebufferFlag::kDepthUsed;
    if (point == kUlxStencilPoint) flags &= ~UlxFramebufferFlag::kStencilUsed;
    // The point has no multisampled image now; the next direct rendering makes it.
    flags &= ~UlxFramebufferFlag::kDirectMultisample;
}

void UlxFramebufferObject::MarkAttachmentsDirty() {
    if (attached) dirty = true;
}

bool UlxFramebufferObject::SetNumViews(UlxFramebufferAttachmentType type, u32 viewCount) {
    bool changed = false;
    for (u32 point : UlxAttachmentPoints(PointsOf(type))) {
        if (views[point] == viewCount) continue;
        Invalidate(UlxBucketEndReason::FramebufferAttach, 1u << point);
        views[point] = viewCount;
        dirty = changed = true;
    }
    return changed;
}

bool UlxFramebufferObject::Detach(UlxFramebufferAttachmentsMask points) {
    bool changed = false;
    for (u32 point : UlxAttachmentPoints(points & (attached | objects))) {
        Invalidate(UlxBucketEndReason::FramebufferDetach, 1u << point);
        StoreAttachment(point, {});
        LogAttachment(this, Point(point), nullptr);
        changed = true;
    }
    return changed;
}

void UlxFramebufferObject::DetachAll() {
    Invalidate(UlxBucketEndReason::FramebufferDetach, Attachments::kAll);
    EmptyAllPoints();
}

void UlxFramebufferObject::EmptyAllPoints() {
    context->binLog.DriverFlow("Detaching all object(s) from FBO %p, attaching default objects", this);
    for (u32 point : UlxAttachmentPoints(attached | objects)) {
        StoreAttachment(point, {});
        LogAttachment(this, Point(point), nullptr);
    }
    context->binLog.FboAttachFinalize("FBODetatchObject");
}

UlxFramebufferAttachmentsMask UlxFramebufferObject::PointsWith(const UlxGlObject* object) const {
    UlxFramebufferAttachmentsMask points = 0;
    for (u32 point : UlxAttachmentPoints(objects)) {
        if (attachments[point].object == object) points |= 1u << point;
    }
    return points;
}

bool UlxFramebufferObject::DetachBoundObject(UlxGlObject* object) {
    if (!Detach(PointsWith(object))) return false;
    context->binLog.DriverFlow("Detached bound object from FBO %p, and attached default objects, Invalidated",
                               this);
    context->binLog.FboAttachFinalize("FBODetatchObject");
    return true;
}

bool UlxFramebufferObject::MarkBoundObjectDirty(UlxGlObject* object) {
    const UlxFramebufferAttachmentsMask points = PointsWith(object);
    for (u32 point : UlxAttachmentPoints(points)) {
        if (point < kUlxColorAttachments) {
            context->binLog.DriverFlow("Invalidate FBO %p for Color[%d] bound object changed", this, point);
        } else {
            context->binLog.DriverFlow("Invalidate FBO %p for %s bound object changed", this,
                                       NameOf(Point(point)));
        }
    }
    UpdateAttachmentResource(points);
    return points != 0;
}

void UlxFramebufferObject::UpdateAttachmentResources() {
    UlxFramebufferAttachmentsMask outdated = 0;
    for (u32 point : UlxAttachmentPoints(objects)) {
        if (attachments[point].storageVersion != StorageVersionOf(attachments[point]))
            outdated |= 1u << point;
    }
    if (!outdated) return;
    UpdateAttachmentResource(outdated);
    if (this == context->api.drawFramebuffer) context->api.gfxDirtyBits |= UlxGfxDirty::kFramebuffer;
}

// All records are renewed before the rendering is ended, as that looks at them.
void UlxFramebufferObject::UpdateAttachmentResource(UlxFramebufferAttachmentsMask points) {
    if (!points) return;
    for (u32 point : UlxAttachmentPoints(points)) {
        context->SetError(attachments[point].FollowStorage(context, Point(point)));
        NoteAttachmentChanged(point);
    }
    Invalidate(UlxBucketEndReason::MarkBoundObjectDirty, points);
    for (u32 point : UlxAttachmentPoints(points)) RenewMultisampled(context, &attachments[point]);
}

void UlxFramebufferObject::FollowOtherContexts() {
    if (IsDefault()) return;
    UpdateAttachmentResources();
    if (renderingLayouts[0]->valid && UlxLayout::IsOutdated(*renderingLayouts[0], *this))
        Invalidate(UlxBucketEndReason::NotifyResourceChanged, Attachments::kAll);
}

bool UlxFramebufferObject::NotifyResourceChanged(UlxResource* resource) {
    UlxFramebufferAttachmentsMask invalid = 0;
    for (u32 point : UlxAttachmentPoints(attached)) {
        if (attachments[point].resource == resource) invalid |= 1u << point;
    }
    if (!invalid) return false;
    dirty = true;
    Invalidate(UlxBucketEndReason::NotifyResourceChanged, invalid);
    return true;
}

void UlxFramebufferObject::SetDrawBuffer(u32 mask) {
    if (context->settings->drawBufferShrinkIgnored ? (mask & ~drawBuffers) == 0 : mask == drawBuffers) return;
    context->binLog.DriverFlow("Invalidate FBO %p for SetDrawBuffer", this);
    Invalidate(UlxBucketEndReason::SetDrawBuffer, 0);
    drawBuffers = mask;
    dirty = true;
}

void UlxFramebufferObject::SetDefaultState(GLenum parameter, i32 value) {
    const u32 index = parameter - GL_FRAMEBUFFER_DEFAULT_WIDTH;
    if (index >= kDefaultParameters || defaults[index] == value) return;
    // Without attachments these say how large the framebuffer is, and whether it's complete.
    if (!attached) {
        Invalidate(UlxBucketEndReason::FramebufferAttach, 0);
        dirty = true;
    }
    defaults[index] = value;
}

void UlxFramebufferObject::GetDefaultState(GLenum parameter, i32* value) const {
    if (parameter - GL_FRAMEBUFFER_DEFAULT_WIDTH < kDefaultParameters) *value = Default(parameter);
}
