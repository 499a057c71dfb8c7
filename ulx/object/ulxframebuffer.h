#pragma once

#include <bit>

#include "include/gles.h"
#include "ulx/device/ulxsettingvalues.h"
#include "ulx/object/ulxglobject.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/util/ulxbitfield.h"
#include "ulx/util/ulxrect.h"

class UlxBinStreams;
class UlxCmdBuf;
enum class UlxCmdBufType : u32;
enum class UlxBucketEndReason : u32;
struct UlxFoveationState;
class UlxRenderBucket;
struct UlxRenderingLayout;
class UlxTextureObject;

// Framebuffer objects, the default one among them: attachment points, what is attached, and what the tiling
// keeps for each framebuffer.

constexpr u32 kUlxColorAttachments = 8;
constexpr u32 kUlxAttachments = kUlxColorAttachments + 2;

// The attachment points of a framebuffer. The colour attachments are their numbers.
enum class UlxFramebufferAttachmentType : u32 {
    Color0 = 0,
    Depth = kUlxColorAttachments,
    Stencil,
    DepthStencil,  // both points with one image
    None = ~0u,
};
// As indices of UlxFramebufferObject::attachments.
constexpr u32 kUlxDepthPoint = u32(UlxFramebufferAttachmentType::Depth);
constexpr u32 kUlxStencilPoint = u32(UlxFramebufferAttachmentType::Stencil);

// The point that GL_COLOR_ATTACHMENT1, GL_DEPTH and the like name. GL_NONE names none, and anything unknown
// the first colour attachment, as GL_BACK does.
UlxFramebufferAttachmentType UlxAttachmentTypeOf(GLenum attachment);

// Sets of them, with a bit for each. Depth and stencil have their own also where they are one image.
using UlxFramebufferAttachmentsMask = u32;
namespace UlxFramebufferAttachments {
constexpr UlxFramebufferAttachmentsMask Bit(UlxFramebufferAttachmentType type) {
    return 1u << u32(type);
}
constexpr UlxFramebufferAttachmentsMask kColor = (1u << kUlxColorAttachments) - 1;
constexpr UlxFramebufferAttachmentsMask kDepth = Bit(UlxFramebufferAttachmentType::Depth);
constexpr UlxFramebufferAttachmentsMask kStencil = Bit(UlxFramebufferAttachmentType::Stencil);
constexpr UlxFramebufferAttachmentsMask kDepthStencil = kDepth | kStencil;
constexpr UlxFramebufferAttachmentsMask kAll = kColor | kDepthStencil;
}  // namespace UlxFramebufferAttachments

// The attachment points of a mask in ascending order: for (u32 point : UlxAttachmentPoints(mask)).
using UlxAttachmentPoints = UlxSetBits;

// What is attached to one point, and the image in it that is rendered to.
struct UlxFramebufferAttachment {
    enum class Kind : u32 { None, Renderbuffer, Texture, LayeredTexture, WindowSurface };

    // The image that is rendered to; null when there is none.
    UlxSubResource* SubResource() const { return resource ? resource->SubResource(slot) : nullptr; }
    // Null unless a texture is attached, layered or not.
    UlxTextureObject* Texture() const;
    // The level and face of the image, as UlxResource::PreparePackedGpuAccess takes them.
    UlxSubResourceRange Range() const { return {level, level + 1, u32(face), u32(face) + 1, true}; }
    // The samples that it's rendered with; 0 without multisampling.
    u32 GlSamples() const {
        const UlxSubResource* image = SubResource();
        return samples == 0 && image ? image->samples : samples;
    }
    bool IsSameImage(const UlxFramebufferAttachment& other) const;
    // Finds the image in the storage that `object` has now, for the point `type`, and makes it ready for the
    // samples that were asked for.
    UlxStatus FollowStorage(UlxContext* context, UlxFramebufferAttachmentType type);

    UlxGlObject* object = nullptr;  // the framebuffer holds a reference
    Kind kind = Kind::None;
    u32 level = 0;
    UlxCubemapFace face = UlxCubemapFace::PositiveX;
    u32 layer = 0;         // the first
    u32 layerCount = 0;    // of a LayeredTexture; set by Validate
    u32 samples = 0;       // to render with, where the image has one sample; 0: as the image
    u32 askedSamples = 0;  // of a texture; its format may not have that many
    UlxResource* resource = nullptr;
    u32 slot = 0;
    u32 storageVersion = 0;  // of the object, when the image was found
    u32 overwriteCount = 0;  // of the resource, when the framebuffer last looked
    // The multisampled image of which `resource` is the single-sampled companion; see UlxKeptSamples.
    UlxResource* storage = nullptr;
    UlxResource* multisampled = nullptr;  // held: what `samples` are rendered to outside GMEM
};

// UlxFramebufferObject::flags.
namespace UlxFramebufferFlag {
constexpr u32 kBucketed = 1u << 1;           // its render bucket has commands
constexpr u32 kDirectMultisample = 1u << 2;  // the multisampled images are in use
constexpr u32 kUseChanged = 1u << 3;         // that of depth or stencil, since Validate
constexpr u32 kDepthUsed = 1u << 4;          // by a draw since its storage was attached
constexpr u32 kStencilUsed = 1u << 5;
}  // namespace UlxFramebufferFlag

constexpr u32 UlxFoveationBit(UlxFoveationMethod method) {
    return 1u << u32(method);
}

// Where rendering goes: an application's framebuffer, or the default one (name 0), whose images belong to the
// surfaces of the window side. It belongs to one context.
//
//     framebuffer->Attach(UlxFramebufferAttachmentType::Color0, {.object = texture, ...});
//     if (framebuffer->IsComplete() == GL_FRAMEBUFFER_COMPLETE) framebuffer->Validate();  // then draw
class UlxFramebufferObject : public UlxGlObject {
public:
    // Makes the object through the hardware factory. After a failure `framebuffer` is null.
    static UlxStatus Create(UlxContext* context, UlxFramebufferObject** framebuffer);
    void Destroy(UlxContext* context) override;

    // The colour targets that the GPU sees: planes of YUV images are targets of their own.
    virtual u32 HwNumMrtRegistersRequired() const { return colorTargetCount; }
    // For GPUs of other generations. Returns the words written in front of a bin's store.
    virtual u32 HwWritePreStoreSetup(const UlxRenderingLayout*, u32 surface) { return 0; }
    virtual UlxStatus HwInit() { return UlxStatus::Ok; }
    virtual void HwValidate() {}
    // Writes the place of a sample in its pixel, from 0 to 1 both ways.
    virtual void HwGetSampleLocation(u32 samples, u32 sample, float* xy) const {}

    bool IsDefault() const { return Name() == 0; }
    UlxFramebufferAttachment& Depth() { return attachments[kUlxDepthPoint]; }
    UlxFramebufferAttachment& Stencil() { return attachments[kUlxStencilPoint]; }
    const UlxFramebufferAttachment& Depth() const { return const_cast<UlxFramebufferObject*>(this)->Depth(); }
    const UlxFramebufferAttachment& Stencil() const {
        return const_cast<UlxFramebufferObject*>(this)->Stencil();
    }
    // For a type other than None; DepthStencil gives the depth attachment.
    const UlxFramebufferAttachment& AttachmentAt(UlxFramebufferAttachmentType type) const {
        return type < UlxFramebufferAttachmentType::DepthStencil ? attachments[u32(type)] : Depth();
    }
    // The colour attachment that glReadBuffer has chosen; null for GL_NONE.
    const UlxFramebufferAttachment* ReadAttachment() const {
        return readBuffer < kUlxColorAttachments ? &attachments[readBuffer] : nullptr;
    }
    // The colour attachments that have an image, and of them those that a draw buffer names.
    UlxFramebufferAttachmentsMask Colors() const { return attached & UlxFramebufferAttachments::kColor; }
    UlxFramebufferAttachmentsMask DrawnColors() const { return Colors() & drawBuffers; }
    bool HasDepth() const { return attached & UlxFramebufferAttachments::kDepth; }
    bool HasStencil() const { return attached & UlxFramebufferAttachments::kStencil; }
    bool HasYuvColor() const;   // in the first colour attachment
    u32 GetStencilMax() const;  // the largest stencil value; 0 without an image
    bool IsSameDepthStencil() const { return Depth().IsSameImage(Stencil()); }

    // Changes of what is attached; they end the render bucket. False when nothing has changed.
    bool Attach(UlxFramebufferAttachmentType type, const UlxFramebufferAttachment& attachment);
    bool SetNumViews(UlxFramebufferAttachmentType type, u32 views);
    void DetachAll();
    bool DetachBoundObject(UlxGlObject* object);
    // A texture or renderbuffer that may be attached has new storage, or its resource another layout.
    bool MarkBoundObjectDirty(UlxGlObject* object);
    bool NotifyResourceChanged(UlxResource* resource);
    // Follows objects that got other storage while nobody told the framebuffer: it wasn't bound, or another
    // context did it.
    void UpdateAttachmentResources();
    // As UpdateAttachmentResources, and follows images that others have moved: rendering goes on in their new
    // places.
    void FollowOtherContexts();
    // Has the next Validate look at everything that is attached.
    void MarkAttachmentsDirty();
    // A bit for each draw buffer that isn't GL_NONE.
    void SetDrawBuffer(u32 mask);

    // GL_FRAMEBUFFER_COMPLETE, or what is wrong.
    GLenum IsComplete();
    // Before rendering: brings everything up to date that depends on the attachments.
    void Validate();
    // Only `width` and `height`.
    void ValidateMinFboDimensions();
    // From (0, 0) to those two, brought up to date; empty when there is no image.
    UlxRect Area();

    // 0 without multisampling.
    u32 GetGlSamples() const;
    u32 NumSamples() const;  // at least 1
    // Rendered with several samples, but to GL its images have one (multisampled render-to-texture).
    bool IsImplicitlyMultisampled() const;
    void GetSampleLocation(u32 sample, float* xy) const { HwGetSampleLocation(NumSamples(), sample, xy); }
    u32 NumViews() const;
    // GL_FRAMEBUFFER_DEFAULT_...; other parameters are ignored.
    void SetDefaultState(GLenum parameter, i32 value);
    void GetDefaultState(GLenum parameter, i32* value) const;

    // What shaders need to undo the pre-rotation of a window surface and its top-down rows. These write only
    // the entries that the angle concerns; the caller sets the others.
    UlxRotationAngle RotationAngle() const;
    void RotationMatrix(float* matrix, UlxRotationAngle angle, float scaleX, float scaleY) const;
    void BottomLeftFragCoord(float* xy);
    void PointCoordCenter(float* xy) const;
    void SamplePositionCenter(float* xy) const;
    float DsyFlip() const { return IsDefault() ? -1.0f : 1.0f; }
    // Moves `xy` by the origin of a foveated bin.
    void CalculateFoveatedBottomLeftFragCoord(i32 x, i32 y, float* xy) const;

    // Ends the render bucket and forgets what needn't be loaded and stored of these attachments. The event
    // log gets the reason.
    void Invalidate(UlxBucketEndReason reason, UlxFramebufferAttachmentsMask mask);
    // Whether rendering can't go on in the render bucket that the framebuffer had.
    bool InvalidateRequired() const;
    void ClearSkipRects(UlxFramebufferAttachmentsMask mask);
    // Adds to `active` what a draw with the context's state writes.
    void MarkEnabledAttachmentsActive();

    // The multisampled images behind attachments with one sample.
    UlxStatus AllocateMsaaAttachments();
    // What direct rendering writes in place of a point's image; null for the image itself.
    UlxResource* MultisampledImage(u32 point) const;
    UlxStatus ResolveMsaaAttachments(UlxRenderBucket* bucket, u32 view);
    UlxStatus UnresolveMsaaAttachments(UlxRenderBucket* bucket, u32 view);

    // The streams with what a bin loads and stores in one pass over the views. Each is made when it's first
    // asked for. Null for other types, when memory is short, and for FoveatedStore before foveation is
    // enabled.
    static constexpr u32 kViewPasses = 6;
    UlxCmdBuf* LoadStoreCmdBuf(UlxCmdBufType type, u32 pass) const;
    u32* LoadStoreCmdBufGetSpace(UlxCmdBufType type, u32 dwords, u32 pass);
    u64 GetLoadStoreCmdBufGPUAddr(UlxCmdBufType type, const u32* word, u32 pass) const;
    void ResetLoadStoreCmdBuf(u32 pass);
    // An attachment got the memory that the layouts of the framebuffer and its bucket still lack. Null
    // stands for the framebuffer's own bucket.
    void UpdateRenderingLayoutWithGfxMem(UlxRenderBucket* bucket, u32 surface, const UlxResource& resource);
    // Whether an image that has no memory yet may go on without: nothing uses it, or only GMEM does.
    bool CanDeferMemory(const UlxFramebufferAttachment& depthOrStencil) const;
    UlxStatus SetFoveationEnabled(UlxFoveationMethod method);

    UlxContext* context = nullptr;
    UlxFramebufferAttachment attachments[kUlxAttachments];
    UlxFramebufferAttachmentsMask attached = 0;  // the points that have a resource
    u32 colorTargetCount = 1;                    // up to the last colour attachment
    u32 drawBuffers = 1;                         // a bit each
    static constexpr u32 kNoReadBuffer = ~0u;
    u32 readBuffer = 0;  // a colour attachment
    u32 flags = 0;       // UlxFramebufferFlag
    bool dirty = true;   // its attachments have changed since Validate
    // The area that all attachments have, as the application sees it; all ones when there is no image.
    u32 width = 0;
    u32 height = 0;
    u32 layerCount = 0;  // 0: not layered
    static constexpr u32 kNoBucket = ~0u;
    u32 renderBucketId = kNoBucket;

    // Attachments that the commands use which no render bucket has taken yet.
    UlxFramebufferAttachmentsMask active = 0;
    // By attachment, the regions whose contents nobody needs: see UlxInvalidation.
    UlxMergedRectList loadSkipRects[kUlxAttachments];
    UlxMergedRectList storeSkipRects[kUlxAttachments];

    // The layout in use, and those before it.
    static constexpr u32 kRenderingLayouts = 5;
    UlxRenderingLayout* renderingLayouts[kRenderingLayouts] = {};
    // While contexts share images, one may get other memory before a render bucket holds that of the first
    // layout. So the framebuffer holds it too, for as long as the layout is valid.
    void HoldLayoutMemory();

    UlxBinStreams* binStreams = nullptr;  // owned: what the load and store streams were made for

    const UlxFoveationState* foveation = nullptr;  // of the foveated texture attached
    u32 foveationMethods = 0;                      // in use, a UlxFoveationBit each

    // Only the default framebuffer has one, with a reference: it stands for the surface that is read.
    UlxFramebufferObject* readCompanion = nullptr;

protected:
    UlxFramebufferObject() : UlxGlObject(UlxGlObjectType::Framebuffer) {}

private:
    static constexpr u32 kLoadStoreStreams = 5;  // two loads, two stores and the foveated store
    static constexpr u32 kDefaultParameters = 5;

    UlxStatus Init(UlxContext* owner);

    void StoreAttachment(u32 point, const UlxFramebufferAttachment& attachment);
    void EmptyAllPoints();
    bool Detach(UlxFramebufferAttachmentsMask points);
    UlxFramebufferAttachmentsMask PointsWith(const UlxGlObject* object) const;
    void UpdateAttachmentResource(UlxFramebufferAttachmentsMask points);
    void NoteAttachmentChanged(u32 point);
    void ReleaseLayoutMemory();

    GLenum CheckCompleteness();
    // Whether the attachments agree. The second also sets `layerCount`.
    bool ValidateMultisampleAttachments() const;
    bool ValidateLayeredAttachments();
    bool IsFoveationConsistent() const;
    i32 Default(GLenum parameter) const { return defaults[parameter - GL_FRAMEBUFFER_DEFAULT_WIDTH]; }

    UlxFramebufferAttachmentsMask objects = 0;             // the points that hold a texture or renderbuffer
    UlxResource* heldResources[kUlxAttachments] = {};      // what those are rendered to
    UlxGfxMem* heldMemory[kUlxAttachments] = {};           // of the surfaces of the first layout
    GLenum status = GL_FRAMEBUFFER_INCOMPLETE_ATTACHMENT;  // what IsComplete found last
    u32 views[kUlxAttachments] = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
    i32 defaults[kDefaultParameters] = {};  // from GL_FRAMEBUFFER_DEFAULT_WIDTH on
    mutable UlxCmdBuf* loadStoreCmdBufs[kLoadStoreStreams][kViewPasses] = {};
};
