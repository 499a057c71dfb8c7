// The life of a framebuffer, and what it keeps for the render passes that write it.

#include "ulx/object/ulxframebuffer.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxhwfactory.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/resource/ulxunsubmittedmoves.h"
#include "ulx/stream/ulxcmdbuf.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbinstreams.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/transfer/ulxbltrequests.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxthreads.h"

namespace {

namespace Attachments = UlxFramebufferAttachments;

// The position of a type here is the first index into loadStoreCmdBufs, so the order must stay the
// same for StreamIndex and the table to agree.
constexpr UlxCmdBufType kStreamTypes[] = {UlxCmdBufType::LoadColor, UlxCmdBufType::LoadDepthStencil,
                                          UlxCmdBufType::StoreColor, UlxCmdBufType::StoreDepthStencil,
                                          UlxCmdBufType::FoveatedStore};

// The number of types for one that a framebuffer doesn't own.
u32 StreamIndex(UlxCmdBufType type) {
    // StoreColor gives 2, for example. A type that isn't listed gives 5, the end of the array,
    // which LoadStoreCmdBuf turns down.
    return u32(std::ranges::find(kStreamTypes, type) - kStreamTypes);
}

UlxStatus CreateStream(UlxContext* context, UlxCmdBufType type, UlxCmdBuf** stream) {
    const UlxSettings& settings = *context->settings;
    const bool loads = type == UlxCmdBufType::LoadColor || type == UlxCmdBufType::LoadDepthStencil;
    // The limit by type counts only while cmdBufMaxAllocsOverride is 0; any other value of that
    // setting replaces it.
    const u32 poolLimit = loads ? settings.loadStoreCmdBufPoolLimit : settings.passCmdBufPoolLimit;
    return UlxCmdBuf::Create(
        {.context = context,
         .cmdMgr = context->cmdMgr,
         .type = type,
         .chunkDwords = loads ? settings.loadStoreCmdBufDwords : settings.passCmdBufDwords,
         .chunkAlignment = settings.cmdBufPoolAlignment,
         .initialChunks = settings.cmdBufPreallocatedChunks,
         .maxAllocations = settings.cmdBufMaxAllocsOverride ? settings.cmdBufMaxAllocsOverride : poolLimit,
         .maxChainLength = loads ? settings.loadStoreCmdBufMaxChain : settings.passCmdBufMaxChain,
         .keepCount = loads ? settings.loadStoreCmdBufDescriptors : settings.passCmdBufDescriptors},
        stream);
}

// Makes an image with the size and format of the attachment's image, but with the attachment's
// sample count and a single level. The scoped resource owns it until the end, so each early return
// gives it up and `made` is written only on success.
UlxStatus CreateMultisampledImage(UlxContext* context, const UlxFramebufferAttachment& attachment,
                                  UlxResource** made) {
    const UlxResource& resource = *attachment.resource;
    const UlxSubResource& image = *attachment.SubResource();
    UlxScopedResource multisampled(context);
    ULX_TRY(UlxResource::Create(
        {.context = context,
         .kind = image.depth > 1 ? UlxDimensionType::Tex2DArray : UlxDimensionType::Tex2D,
         .levelCount = 1,
         .flags = UlxResourceFlag::kTiled | (resource.flags & UlxResourceFlag::kProtected),
         .memoryType = resource.memoryType},
        multisampled.Out()));
    ULX_TRY(multisampled->CreateSubResource({.context = context,
                                             .width = image.width,
                                             .height = image.height,
                                             .depth = image.depth,
                                             .format = &image.format,
                                             .samples = attachment.samples,
                                             .fixedSampleLocations = true}));
    // The GPU can't resolve compressed depths of 24 bits, and in a bucket nothing decompresses them first.
    const UlxPixelField* depth = UlxPixelInfo(image.format.pixelFormat).Field(UlxPixelChannel::Depth);
    // Needs sub-resource 0 to exist, and comes before PrepareGpuAccess so that the image is made
    // ready without compression. Depths of 16 or 32 bits keep the default.
    if (depth && depth->bits == 24)
        ULX_TRY(multisampled->HwSetAttribute(context, 0, UlxExternalClientHwAttr::Compression, 0));
    ULX_TRY(multisampled->PrepareGpuAccess(context, 0));
    *made = multisampled.Release();
    return UlxStatus::Ok;
}

// Calls function(attachment, image, layers) for each attachment that is rendered through a multisampled
// image. `layers` lacks the two images. Returns the first failure.
template <class Function>
UlxStatus ForEachMultisampled(const UlxFramebufferObject& framebuffer, UlxRenderBucket* bucket, u32 view,
                              const Function& function) {
    UlxContext* context = framebuffer.context;
    // With multiLayerFramebuffers one call takes in all views, for example two layers for two
    // views. Otherwise a call handles the single layer `view`, and the caller has to come back for
    // the others.
    const UlxBltMsaaImages layers = {
        .firstLayer = view,
        .numLayers = context->settings->multiLayerFramebuffers ? framebuffer.NumViews() : 1,
        .bucket = bucket};
    const UlxRenderingLayout& layout = *bucket->renderingLayout;
    // Held across the callbacks too, so that a move found in earlyMoves stays as it is until its
    // blit has been recorded.
    const UlxMutexLock lock(context->shareGroup->mutex);
    // Colours that no draw buffer names are left out, depth and stencil are not. With colours 0 to
    // 2 and depth attached (0x107) and draw buffers 0 and 2 (0x5), the mask is 0x105 and the
    // points are 0, 2 and 8.
    for (u32 point :
         UlxAttachmentPoints(framebuffer.DrawnColors() | (framebuffer.attached & ~Attachments::kColor))) {
        const UlxFramebufferAttachment& attachment = framebuffer.attachments[point];
        // This also passes over a stencil point that shares the depth image, since
        // AllocateMsaaAttachments makes one image for the pair.
        if (!attachment.multisampled) continue;
        // What another context has moved is rendered where it was, and taken along like all other writes.
        const u32 surface = layout.surfaceForSlot[point];
        // A point without a surface in this layout has no memory to look up, and falls back to the
        // attachment's own resource.
        const UlxGfxMem* memory = surface == kUlxNoSurface ? nullptr : layout.surfaces[surface].memory;
        const UlxImageCopies* move =
            memory ? context->shareGroup->earlyMoves.Find(memory, attachment.slot) : nullptr;
        ULX_TRY(function(attachment, move ? move->from : attachment.resource, layers));
    }
    return UlxStatus::Ok;
}

}  // namespace

UlxStatus UlxFramebufferObject::Create(UlxContext* context, UlxFramebufferObject** framebuffer) {
    *framebuffer = nullptr;
    UlxFramebufferObject* made = context->device->hwFactory->HwCreateFramebufferObject();
    if (!made) return UlxStatus::OutOfMemory;
    return UlxFinishCreate(made->Init(context), made, framebuffer, context);
}

UlxStatus UlxFramebufferObject::Init(UlxContext* owner) {
    // StreamIndex reports an unknown type as the length of the list, and LoadStoreCmdBuf compares
    // that with kLoadStoreStreams. The two must be equal, or an unknown type would index the
    // table.
    static_assert(std::size(kStreamTypes) == kLoadStoreStreams);
    // Has to be set before HwInit, which takes no argument and finds the context only through this
    // member.
    context = owner;
    ULX_TRY(HwInit());
    for (u32 i = 0; i < kUlxAttachments; ++i) {
        for (UlxMergedRectList* list : {&loadSkipRects[i], &storeSkipRects[i]}) {
            if (list->Init(context->settings->maxMergedRects, UlxMergedRectList::Merge::Contained) !=
                UlxStatus::Ok) {
                return UlxStatus::OutOfMemory;
            }
        }
    }
    // Invalidate, HoldLayoutMemory and others use the first layout without a null check, so a
    // framebuffer that lacks it counts as a failure.
    renderingLayouts[0] = UlxLayout::AllocRenderingLayout(context);
    return renderingLayouts[0] ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}

// Render buckets hold references, so that there is no rendering to end here.
void UlxFramebufferObject::Destroy(UlxContext*) {
    // The releases use the member `context` and not the argument, because a framebuffer belongs to
    // one context.
    EmptyAllPoints();
    if (readCompanion) readCompanion->DecRefCount(context);
    ReleaseLayoutMemory();
    for (UlxRenderingLayout* layout : renderingLayouts) UlxLayout::DestroyRenderingLayout(layout);
    if (binStreams) binStreams->Destroy();
    // Streams are made on demand, so entries that nothing asked for are still null.
    for (auto& passes : loadStoreCmdBufs) {
        for (UlxCmdBuf* stream : passes) {
            if (stream) stream->Destroy();
        }
    }
    delete this;
}

// --- Render passes

void UlxFramebufferObject::Invalidate(UlxBucketEndReason reason, UlxFramebufferAttachmentsMask mask) {
    UlxBuckets& buckets = *context->buckets;
    const bool isRecording = this == buckets.params.framebuffer || this == context->api.drawFramebuffer;
    // Commands that aren't in a bucket yet belong to the attachments as they were, so they are put
    // into one before the framebuffer leaves its bucket.
    if (isRecording && buckets.recorded.Has(UlxRecorded::kUnbucketed)) buckets.BucketRenderingCmds(true);
    if (renderBucketId != kNoBucket) buckets.LeaveBucket(this, reason);
    // From here on InvalidateRequired answers true, until the layout is made valid again.
    renderingLayouts[0]->valid = false;
    // The bucket of a clear or draw at hand may still begin with this layout.
    if (!isRecording || !context->cmdMgr->HoldsRecord()) ReleaseLayoutMemory();
    ClearSkipRects(mask);
}

// Forgetting a region costs at most a needless load or store, whereas a stale one would drop
// contents that are needed by now. Each bit is an index into both lists: 0x101 clears entries 0
// and 8.
void UlxFramebufferObject::ClearSkipRects(UlxFramebufferAttachmentsMask mask) {
    for (u32 bit : UlxAttachmentPoints(mask)) {
        loadSkipRects[bit].Clear();
        storeSkipRects[bit].Clear();
    }
}

// What is held here alone must outlast the change.
void UlxFramebufferObject::HoldLayoutMemory() {
    const UlxRenderingLayout& layout = *renderingLayouts[0];
    // In a share group that isn't shared the count is 0, and the loop then just lets go of what
    // was held.
    const u32 count = context->shareGroup->IsShared() ? layout.surfaceCount : 0;
    // Here `i` counts surfaces of the layout, not attachment points. It runs over all ten entries,
    // so when a layout goes from three surfaces to two, entry 2 is released.
    for (u32 i = 0; i < kUlxAttachments; ++i) {
        UlxGfxMem* memory = i < count ? layout.surfaces[i].memory : nullptr;
        // The new hold is taken before the old one is dropped. When both are the same memory, its
        // count of framebuffers doesn't fall to zero in between.
        if (memory) memory->AddFramebuffer();
        if (heldMemory[i]) heldMemory[i]->RemoveFramebuffer();
        UlxRebind(context, heldMemory[i], memory);
    }
}

void UlxFramebufferObject::ReleaseLayoutMemory() {
    for (UlxGfxMem*& memory : heldMemory) {
        // Pairs with AddFramebuffer in HoldLayoutMemory. It must come before the rebind, which may
        // give up the last reference.
        if (memory) memory->RemoveFramebuffer();
        UlxRebind(context, memory, nullptr);
    }
}

bool UlxFramebufferObject::InvalidateRequired() const {
    const UlxRenderBucket* bucket = renderBucketId == kNoBucket ? nullptr : context->buckets->BucketOf(this);
    // A new bucket is needed when there is none, when Invalidate has marked the layout, or when
    // the bucket itself asks for it. The null test has to stay first, as the last one uses the
    // bucket.
    return !bucket || !renderingLayouts[0]->valid || bucket->IsBucketInvalidateRequired();
}

// Bits are only added, so `active` gathers the use of several draws. With colour 0 masked out,
// colour 1 written and the depth test on, a draw adds 0x102 if those points are attached.
void UlxFramebufferObject::MarkEnabledAttachmentsActive() {
    const UlxApiState& api = context->api;
    for (u32 point : UlxAttachmentPoints(DrawnColors())) {
        if (api.colorMasks[point]) active |= 1u << point;
    }
    // Either state is enough to count depth as used, and the mask with `attached` drops a point
    // that has no image.
    if (api.depthTest || api.depthWrites) active |= attached & Attachments::kDepth;
    if (api.stencilTest) active |= attached & Attachments::kStencil;
}

void UlxFramebufferObject::UpdateRenderingLayoutWithGfxMem(UlxRenderBucket* bucket, u32 surface,
                                                           const UlxResource& resource) {
    if (surface >= kUlxMaxSurfaces) return;
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the image
    // A bucket that the framebuffer has left has other surfaces than its layout has now.
    UlxRenderBucket* own = context->buckets->BucketOf(this);
    if ((!bucket || bucket == own) &&
        UlxLayout::SetDeferredMemory(context, renderingLayouts[0], surface, resource)) {
        // The layout now names memory that it lacked before, so the holds that were taken from it
        // are renewed.
        HoldLayoutMemory();
        context->buckets->HoldAccessMemory();
    }
    // The framebuffer may have no bucket either; then the layout alone is updated.
    if (!bucket) bucket = own;
    if (bucket) bucket->UpdateSurfaceGfxMemInRenderingLayout(surface, resource);
}

// The attachment must have a resource, which is used unchecked. The answer is false once the image
// has memory, since there is nothing left to put off.
bool UlxFramebufferObject::CanDeferMemory(const UlxFramebufferAttachment& depthOrStencil) const {
    if (!context->settings->trackDepthStencilUse || depthOrStencil.resource->GfxMem(depthOrStencil.slot))
        return false;
    const UlxApiState& api = context->api;
    // The default framebuffer may go without memory even while tests use the image, as long as its
    // rendering isn't direct.
    return (!api.depthTest && !api.depthWrites && !api.stencilTest) ||
           (IsDefault() && context->renderModes.standard != UlxRenderMode::Direct);
}

// --- Multisampled images behind attachments with one sample

UlxStatus UlxFramebufferObject::AllocateMsaaAttachments() {
    // Depth and stencil in one image have one multisampled image too.
    const UlxFramebufferAttachmentsMask shared =
        HasDepth() && IsSameDepthStencil() ? Attachments::kStencil : 0;
    // With colour 0 and a joint depth and stencil image, 0x301 loses the stencil bit 0x200, and
    // points 0 and 8 remain.
    for (u32 point : UlxAttachmentPoints(attached & ~shared)) {
        UlxFramebufferAttachment& attachment = attachments[point];
        // A count of 0 means that the image's own samples are used, so nothing has to stand in for
        // it.
        if (attachment.samples < 2 || !attachment.SubResource()) continue;
        // An image from an earlier call is kept and only made ready again. After a failure the
        // images made so far stay with their attachments, and the next call picks them up.
        ULX_TRY(attachment.multisampled
                    ? attachment.multisampled->PrepareGpuAccess(context, 0)
                    : CreateMultisampledImage(context, attachment, &attachment.multisampled));
    }
    return UlxStatus::Ok;
}

bool UlxFramebufferObject::HasYuvColor() const {
    const UlxSubResource* image = attachments[0].SubResource();
    return image && UlxPixelInfo(image->format.pixelFormat).IsYuv();
}

u32 UlxFramebufferObject::GetStencilMax() const {
    const UlxSubResource* image = Stencil().SubResource();
    const UlxPixelField* stencil =
        image ? UlxPixelInfo(image->format.pixelFormat).Field(UlxPixelChannel::Stencil) : nullptr;
    // Eight bits give (1 << 8) - 1 = 255.
    return stencil ? (1u << stencil->bits) - 1 : 0;
}

UlxResource* UlxFramebufferObject::MultisampledImage(u32 point) const {
    if (!(flags & UlxFramebufferFlag::kDirectMultisample)) return nullptr;
    // The address tells whether `point` is the stencil point. If it shows the depth image, the
    // multisampled image is found at the depth point, the only one that AllocateMsaaAttachments
    // fills for the pair.
    const bool sharesDepth = &attachments[point] == &Stencil() && IsSameDepthStencil();
    return sharesDepth ? Depth().multisampled : attachments[point].multisampled;
}

// Brings the samples down into the attachments' single-sampled images. Points without a
// multisampled image are skipped, and the first failure ends the walk with later points
// unresolved.
UlxStatus UlxFramebufferObject::ResolveMsaaAttachments(UlxRenderBucket* bucket, u32 view) {
    return ForEachMultisampled(
        *this, bucket, view,
        [this](const UlxFramebufferAttachment& attachment, UlxResource* image, UlxBltMsaaImages images) {
            // `images` is a copy of the shared layers, so what is filled in for one attachment
            // doesn't reach the next.
            images.srcResource = attachment.multisampled;
            images.dstResource = image;
            // Only this side needs a slot and a layer offset: the multisampled image has one
            // sub-resource, number 0, and is addressed from its start.
            images.dstSubResource = attachment.slot;
            images.dstLayerOffset = attachment.layer;
            UlxBltMsaaResolve resolve = {images, &attachment.multisampled->SubResource(0)->format,
                                         UlxBltMsaaResolveType::Downsample};
            return context->HwMsaaResolve(resolve);
        });
}

// The reverse of ResolveMsaaAttachments, with source and destination swapped: the multisampled
// images are filled from the single-sampled ones, so that rendering can go on from their contents.
UlxStatus UlxFramebufferObject::UnresolveMsaaAttachments(UlxRenderBucket* bucket, u32 view) {
    return ForEachMultisampled(
        *this, bucket, view,
        [this](const UlxFramebufferAttachment& attachment, UlxResource* image, UlxBltMsaaImages images) {
            images.srcResource = image;
            images.srcSubResource = attachment.slot;
            images.srcLayerOffset = attachment.layer;
            images.dstResource = attachment.multisampled;
            UlxBltMsaaUnresolve unresolve = {images, UlxBltMsaaUnresolveType::Upsample};
            return context->HwMsaaUnresolve(unresolve);
        });
}

// --- The streams of bin loads and stores

UlxCmdBuf* UlxFramebufferObject::LoadStoreCmdBuf(UlxCmdBufType type, u32 pass) const {
    const u32 index = StreamIndex(type);
    // StoreDepthStencil in pass 2 leads to entry [3][2], while pass 6 is out of range and gives
    // null.
    if (index == kLoadStoreStreams || pass >= kViewPasses) return nullptr;
    // A reference to the table entry, so that the new stream is kept for later calls. The table is
    // mutable, which lets this const method fill it.
    UlxCmdBuf*& stream = loadStoreCmdBufs[index][pass];
    // A failure leaves null.
    if (!stream && type != UlxCmdBufType::FoveatedStore) (void)CreateStream(context, type, &stream);
    return stream;
}

u32* UlxFramebufferObject::LoadStoreCmdBufGetSpace(UlxCmdBufType type, u32 dwords, u32 pass) {
    UlxCmdBuf* stream = LoadStoreCmdBuf(type, pass);
    // Callers must expect null, both for a type without a stream here and when memory is short.
    return stream ? stream->GetSpace(dwords, true) : nullptr;
}

// `word` has to lie in the stream of the same type and pass. The lookup goes through
// LoadStoreCmdBuf, so asking for an address may create the stream; 0 means that there is none.
u64 UlxFramebufferObject::GetLoadStoreCmdBufGPUAddr(UlxCmdBufType type, const u32* word, u32 pass) const {
    const UlxCmdBuf* stream = LoadStoreCmdBuf(type, pass);
    return stream ? stream->GpuAddress(word) : 0;
}

void UlxFramebufferObject::ResetLoadStoreCmdBuf(u32 pass) {
    // Goes to the table directly, so that a reset doesn't create streams. `pass` isn't checked
    // here and must be below kViewPasses.
    for (auto& passes : loadStoreCmdBufs) {
        if (passes[pass]) passes[pass]->ResetBuffers();
    }
}

UlxStatus UlxFramebufferObject::SetFoveationEnabled(UlxFoveationMethod method) {
    if (method == UlxFoveationMethod::ScaledBins) {
        // LoadStoreCmdBuf doesn't make this type on demand, so the streams of all six passes are
        // made now. Those that exist are kept, which lets a call after a failure carry on where
        // the last one stopped.
        for (UlxCmdBuf*& stream : loadStoreCmdBufs[StreamIndex(UlxCmdBufType::FoveatedStore)]) {
            if (!stream && CreateStream(context, UlxCmdBufType::FoveatedStore, &stream) != UlxStatus::Ok)
                return UlxStatus::OutOfMemory;
        }
    }
    // Reached only when the streams are there, so a failure doesn't mark the method as in use.
    // Methods enabled earlier keep their bits.
    foveationMethods |= UlxFoveationBit(method);
    return UlxStatus::Ok;
}
