#include "pelk/state/pelkframebufferfetch.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/object/pelkresource.h"
#include "pelk/state/pelkstate.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxrenderinglayout.h"
#include "ulx/util/ulxrounding.h"
#include "ulx/util/ulxthreads.h"

namespace {

constexpr u32 kDepth = UlxProgramResult::kFetchDepth;
constexpr u32 kStencil = UlxProgramResult::kFetchStencil;
static_assert(kDepth == kUlxDepthPoint && kStencil == kUlxStencilPoint);

// GMEM has its channels in the order of the format's code, but the texture pipe swaps them all the same.
u32 SwizzleThatUndoes(UlxChannelOrder swap, u32 swizzle) {
    constexpr u8 kFields[][4] = {{0, 1, 2, 3}, {2, 1, 0, 3}, {3, 0, 1, 2}, {3, 2, 1, 0}};
    u32 result = 0;
    for (u32 i = 0; i < 4; ++i) result |= (swizzle >> 3 * kFields[u32(swap)][i] & 7) << 3 * i;
    return result;
}

bool IsUsedByOthers(UlxContext& context, const UlxResource& resource, u32 slot) {
    const UlxMutexLock lock(context.shareGroup->mutex);  // another context may be moving the image
    const UlxGfxMem* memory = resource.GfxMem(slot);
    return !memory || memory->IsUsedByOthers(&context);
}

}  // namespace

PelkFramebufferFetch::Constants PelkFramebufferFetch::CalculateFbFetchConstants(u32 width, u32 height) {
    Constants constants;
    const u32 sizes[] = {width, height};
    for (u32 i = 0; i < 2; ++i) {
        constants.shifts[i] = 16 + UlxLog2(sizes[i]);
        const u64 scale = std::min<u64>(u64(1) << constants.shifts[i], 0x7FFFFFFF);
        constants.factors[i] = -i32(sizes[i]);
        constants.factors[2 + i] = sizes[i] ? i32(UlxDivideRoundUp(scale, sizes[i])) : 0;
    }
    return constants;
}

bool PelkFramebufferFetch::IsUsed() const {
    const UlxProgramResult* result = FragmentResult();
    return result && (result->usesFramebufferFetch || result->fragmentBlends);
}

bool PelkFramebufferFetch::DrawWrites(u32 attachment) const {
    if (api.rasterizerDiscard) return false;
    if (attachment == kDepth) {
        return Framebuffer().HasDepth() && api.depthTest && api.depthWrites && api.depthFunction != GL_NEVER;
    }
    if (attachment == kStencil) {
        return Framebuffer().HasStencil() && api.stencilTest &&
               (api.stencilFront.writeMask | api.stencilBack.writeMask) != 0;
    }
    return true;
}

bool PelkFramebufferFetch::ValidateFramebufferFetchTexSamplers() {
    const UlxProgramResult& result = *FragmentResult();
    slots = 0;
    bool ordered = false;
    if (result.fragmentBlends && result.advancedBlendTextureSlot >= 0) {
        ValidateFbFetchMemObjsForTexLocation(u32(result.advancedBlendTextureSlot), 0);
        ordered = (api.advancedBlends & 1) && api.advancedBlendCoherent && !api.rasterizerDiscard;
    }
    for (u32 attachment = 0; attachment < UlxProgramResult::kFetchAttachments; ++attachment) {
        if (!result.AttachmentUsesFramebufferFetch(attachment)) continue;
        ValidateFbFetchMemObjsForTexLocation(u32(result.FramebufferFetchTextureSlot(attachment)), attachment);
        ordered |= api.framebufferFetchCoherent && DrawWrites(attachment);
    }
    return SetSinglePrimRenderMode(ordered &&
                                   !(result.usesFramebufferFetch && settings.disableSinglePrimMode));
}

bool PelkFramebufferFetch::DisableSinglePrimRenderMode() {
    slots = 0;
    return SetSinglePrimRenderMode(false);
}

void PelkFramebufferFetch::ValidateFbFetchMemObjsForTexLocation(u32 slot, u32 attachment) {
    PelkRegTpTexMemObjDesc& descriptor = state.textures.Descriptor(UlxShaderStage::Fragment, slot);
    slots |= 1u << slot;
    // A descriptor without a format reads as an incomplete texture does.
    descriptor = directDescriptors[slot] = {};
    if (!DescribeAttachment(attachment, &descriptor)) return;
    directDescriptors[slot] = descriptor;

    // Earlier draws may have left what they wrote in the cache of the render targets.
    context.InsertSyncEvent(UlxCmdBufType::Render,
                            attachment < kDepth ? Pm4Event::ColorCacheFlush : Pm4Event::DepthCacheFlush);
    if (context.renderModes.standard != UlxRenderMode::Direct) PointAtGmem(attachment, &descriptor);
}

UlxStatus PelkFramebufferFetch::PrepareImage(UlxResource* resource, u32 slot, bool asStencil) {
    const bool isNew = !resource->GfxMem(slot);
    ULX_TRY(resource->PrepareGpuAccess(&context, slot));
    // What is recorded for a window's depth buffer before it has memory will leave it compressed.
    if (isNew) resource->HwSetSubResourceCompressed(&context, slot, true);
    if (!asStencil || !resource->HwCompressionEnabled(slot) || resource->SubResource(slot)->planeCount != 1)
        return UlxStatus::Ok;
    // The stencil of scaled bins is read in GMEM: to be decompressed, it would have to be stored, and such a
    // pass isn't scaled.
    const bool isScaled = context.renderModes.standard != UlxRenderMode::Direct &&
                          Framebuffer().foveationMethods & UlxFoveationBit(UlxFoveationMethod::ScaledBins);
    // A draw comes here again, as the decompression changes what is being validated. In the same access the
    // buffer stays plain for the next reader, if the draws between them write neither depth nor stencil.
    // Whatever else comes between them may compress it, and so may other contexts.
    const u32 draw = context.draws.drawCallCount;
    const bool follows = stencilFetchedBy + 1 == draw &&
                         !context.buckets->recorded.Has(UlxRecorded::kGfxPreambleDue) &&
                         !IsUsedByOthers(context, *resource, slot);
    if (!isScaled && stencilFetchedBy != draw && !follows) ULX_TRY(resource->Decompress(&context, slot));
    stencilFetchedBy = draw;
    // The stores of bins compress it again.
    resource->HwSetSubResourceCompressed(&context, slot, true);
    return UlxStatus::Ok;
}

// Describes the image in memory, not its copy in GMEM.
bool PelkFramebufferFetch::DescribeAttachment(u32 point, PelkRegTpTexMemObjDesc* descriptor) {
    const UlxFramebufferAttachment& attachment = Framebuffer().attachments[point];
    if (!attachment.SubResource()) return false;
    UlxResource* multisampled = Framebuffer().MultisampledImage(point);
    UlxResource* resource = multisampled ? multisampled : attachment.resource;
    const u32 slot = multisampled ? 0 : attachment.slot;

    // Samples that the image in memory doesn't have are read in GMEM only.
    const bool inMemory = attachment.samples <= 1 || multisampled;
    if (const UlxStatus status = PrepareImage(resource, slot, point == kStencil && inMemory);
        status != UlxStatus::Ok) {
        context.SetError(status);
        return false;
    }

    const UlxMutexLock lock(context.shareGroup->mutex);  // another context may be moving the image
    const UlxSubResource& image = *resource->SubResource(slot);
    // The record of an EGL image still tells the level and face of its source.
    const u32 level = multisampled ? 0 : attachment.level;
    const u32 layer = multisampled ? 0 : u32(attachment.face) + attachment.layer;
    PelkTextureObject::DescribeImages(
        &context,
        {.resource = resource,
         .dimension = resource->kind,
         .usage = {level, level, layer, layer + 1, image.format, UlxDimensionType::Tex2D},
         .depthStencilMode = GLenum(point == kStencil ? GL_STENCIL_INDEX : GL_DEPTH_COMPONENT)},
        descriptor);
    if (!api.framebufferSrgb) PelkTextureDesc::kSrgb.Set(descriptor->format, false);
    return true;
}

void PelkFramebufferFetch::PointAtGmem(u32 attachment, PelkRegTpTexMemObjDesc* descriptor) {
    using namespace PelkTextureDesc;
    const UlxRenderingLayout& layout = *Framebuffer().renderingLayouts[0];
    if (layout.surfaceForSlot[attachment] == kUlxNoSurface) return;
    const UlxRenderSurfaceDesc& surface = layout.surfaces[layout.surfaceForSlot[attachment]];
    const UlxRenderSurfaceDesc::GmemPlane& plane = surface.gmemPlanes[0];
    const u64 address = context.HwGMemVirtualBaseAddress() + plane.offset;
    context.HwInsertCacheInvalidate(UlxCmdBufType::Render, address, settings.gmemSize);

    u32& format = descriptor->format;
    kTileMode.Set(format, PelkTileMode::Gmem);
    kSamples.Set(format, std::countr_zero(surface.gmemSamples));
    if (attachment < kDepth) {
        // For memory in another order the texture pipe may have another number.
        const UlxFormatUtils& formats = *context.device->formatUtils;
        kFormat.Set(format,
                    PelkZebFormatToTpFormat(formats.HwAdjustInternalFormat(surface.gmemFormat), false));
    }
    kSwizzle.Set(format, SwizzleThatUndoes(UlxChannelOrder(kSwap.Get(format)), kSwizzle.Get(format)));
    descriptor->size = kWidth(layout.binning.binWidth) | kHeight(layout.binning.binHeight);
    kBelowPitch.Set(descriptor->pitch, 0);  // the alignment of pixels in memory
    kPitch.Set(descriptor->pitch, plane.pitch);
    kFenk.Set(descriptor->sliceSize, false);
    descriptor->addressLow = u32(address);
    descriptor->addressHighAndLayers = (u32(address >> 32) & kPelkAddressHighMask) | kLayers(1);
}
