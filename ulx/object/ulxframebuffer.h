#pragma once

#include "include/gles.h"
#include "ulx/object/ulxglobject.h"
#include "ulx/resource/ulxsubresource.h"
#include "ulx/util/ulxrect.h"

class UlxCmdBuf;
enum class UlxCmdBufType : u32;
struct UlxFoveationState;
class UlxGfxMem;
class UlxRenderBucket;
struct UlxRenderingLayout;
class UlxResource;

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

// Sets of them, with a bit for each. Whatever concerns depth and stencil in one image has the bit of both.
using UlxFramebufferAttachmentsMask = u32;
namespace UlxFramebufferAttachments {
constexpr UlxFramebufferAttachmentsMask kColor = (1u << kUlxColorAttachments) - 1;
constexpr UlxFramebufferAttachmentsMask kDepth = 1u << u32(UlxFramebufferAttachmentType::Depth);
constexpr UlxFramebufferAttachmentsMask kStencil = 1u << u32(UlxFramebufferAttachmentType::Stencil);
constexpr UlxFramebufferAttachmentsMask kDepthStencil = 1u << u32(UlxFramebufferAttachmentType::DepthStencil);
constexpr UlxFramebufferAttachmentsMask kAll = kColor | kDepth | kStencil | kDepthStencil;
constexpr u32 kCount = kUlxAttachments + 1;
}  // namespace UlxFramebufferAttachments

// What is attached to one point, and the image in it that is rendered to.
struct UlxFramebufferAttachment {
    enum class Kind : u32 { None, Renderbuffer, Texture, LayeredTexture, WindowSurface };

    UlxGlObject* object = nullptr;  // the framebuffer holds a reference
    Kind kind = Kind::None;
    u32 level = 0;
    UlxCubemapFace face = UlxCubemapFace::PositiveX;
    u32 layer = 0;       // the first
    u32 layerCount = 0;  // of a LayeredTexture
    u32 samples = 0;     // to render with, where the image has one sample; 0: as the image
    UlxResource* resource = nullptr;
    u32 slot = 0;
    UlxResource* companion = nullptr;     // single-sampled, in place of a multisampled renderbuffer's storage
    UlxResource* multisampled = nullptr;  // owned: what `samples` are rendered to outside tile memory
};

// UlxFramebufferObject::flags.
namespace UlxFramebufferFlag {
constexpr u32 kRendered = 1u << 0;           // commands are recorded that no render bucket has taken
constexpr u32 kBucketed = 1u << 1;           // its render bucket has commands
constexpr u32 kDirectMultisample = 1u << 2;  // the multisampled images are in use
constexpr u32 kDepthUseChanged = 1u << 3;    // since Validate
constexpr u32 kStencilUseChanged = 1u << 4;
constexpr u32 kDepthUsed = 1u << 5;  // by a draw since it was attached
constexpr u32 kStencilUsed = 1u << 6;
}  // namespace UlxFramebufferFlag

// Where rendering goes: an application's framebuffer, or the default one (name 0), whose images belong to the
// surfaces of the window side. It belongs to one context.
class UlxFramebufferObject : public UlxGlObject {
public:
    // Makes the object through the hardware factory. After a failure `framebuffer` is null.
    static UlxStatus Create(UlxContext* context, UlxFramebufferObject** framebuffer);
    // For an object fresh from the factory. After a failure only Destroy may follow.
    UlxStatus Init(UlxContext* context);
    void Destroy(UlxContext* context) override;

    // The colour targets that the GPU sees: planes of YUV images are targets of their own.
    virtual u32 HwNumMrtRegistersRequired() const { return colorTargetCount; }
    // Returns the words written in front of a bin's store.
    virtual u32 HwWritePreStoreSetup(UlxRenderingLayout*, u32 view) { return 0; }
    virtual UlxStatus HwInit() { return UlxStatus::Ok; }
    virtual void HwValidate() {}
    // Writes the place of a sample in its pixel, from 0 to 1 both ways.
    virtual void HwGetSampleLocation(u32 samples, u32 sample, float* xy) const {}

    // Changes of what is attached; they end the render bucket. False when nothing has changed.
    bool Attach(UlxFramebufferAttachmentType type, const UlxFramebufferAttachment& attachment);
    void SetNumViews(UlxFramebufferAttachmentType type, u32 views);
    void DetachAll(UlxContext* context);
    void DetachBoundObject(UlxGlObject* object);
    // A texture or renderbuffer that may be attached has new storage, or its resource another layout.
    bool MarkBoundObjectDirty(UlxGlObject* object);
    bool NotifyResourceChanged(UlxResource* resource);
    // A bit for each draw buffer that isn't GL_NONE.
    void SetDrawBuffer(u32 mask);

    // GL_FRAMEBUFFER_COMPLETE, or what is wrong.
    GLenum IsComplete();
    // Before rendering: brings everything up to date that depends on the attachments.
    UlxStatus Validate();

    u32 GetGlSamples() const;  // 0 without multisampling
    u32 NumViews() const;
    bool IsSameDepthStencil() const;
    UlxRotationAngle RotationAngle() const;
    // GL_FRAMEBUFFER_DEFAULT_...
    void SetDefaultState(GLenum parameter, i32 value);
    void GetDefaultState(GLenum parameter, i32* value) const;

    // Ends the render bucket and forgets what needn't be loaded and stored of these attachments.
    void Invalidate(UlxFramebufferAttachmentsMask mask);
    // Takes out of the mask what an asynchronous blit has written, as its contents count again.
    UlxFramebufferAttachmentsMask ValidateFboForAsyncBltDependency(UlxFramebufferAttachmentsMask mask);

    // The multisampled images behind attachments with one sample.
    UlxStatus AllocateMsaaAttachments();
    UlxStatus ResolveMsaaAttachments(UlxRenderBucket* bucket, u32 view);
    UlxStatus UnresolveMsaaAttachments(UlxRenderBucket* bucket, u32 view);

    // The streams with what a bin loads and stores in one pass over the views; null when memory is short.
    UlxCmdBuf* LoadStoreCmdBuf(UlxCmdBufType type, u32 pass);
    void ResetLoadStoreCmdBuf(u32 pass);
    // An attachment got the memory that the layouts of the framebuffer and its bucket still lack.
    void UpdateRenderingLayoutWithGfxMem(UlxRenderBucket* bucket, UlxGfxMem* memory, u32 surface,
                                         u32 changeCount);

    UlxContext* context = nullptr;
    UlxFramebufferAttachment attachments[kUlxAttachments];
    UlxFramebufferAttachmentsMask attached = 0;  // what has an image
    u32 colorTargetCount = 1;                    // up to the last colour attachment
    u32 drawBuffers = 1;                         // a bit each
    u32 readBuffer = 0;                          // a colour attachment, or all ones
    u32 flags = 0;                               // UlxFramebufferFlag
    u32 width = 0;                               // that all attachments have
    u32 height = 0;
    u32 layerCount = 0;  // 0: not layered
    u32 renderBucketId = ~0u;

    // Of the coming render pass: attachments that it writes, and whose earlier or later contents nobody
    // needs.
    UlxFramebufferAttachmentsMask active = 0;
    UlxFramebufferAttachmentsMask loadInvalidated = 0;
    UlxFramebufferAttachmentsMask storeInvalidated = 0;
    // The same for regions.
    UlxMergedRectList loadSkipRects[UlxFramebufferAttachments::kCount];
    UlxMergedRectList storeSkipRects[UlxFramebufferAttachments::kCount];

    // The layout in use, and those before it.
    static constexpr u32 kRenderingLayouts = 5;
    UlxRenderingLayout* renderingLayouts[kRenderingLayouts] = {};
    const UlxFoveationState* foveation = nullptr;   // of the foveated texture attached
    UlxFramebufferObject* readCompanion = nullptr;  // of the default framebuffer: the surface that is read

protected:
    UlxFramebufferObject() : UlxGlObject(UlxGlObjectType::Framebuffer) {}
};
