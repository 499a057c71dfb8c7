/*
 * Works out the register values for a framebuffer's images and writes those of depth and stencil
 * into a command stream. HwValidate fills renderTargets, colorFlagBuffers, depthStencil and
 * depthFlagBuffer from the first rendering layout; Write emits the last two later, so it must come
 * after. Place and FlagsOf do the address work for both colours and depth, choosing between GMEM
 * and memory by the render mode. After emitting, Write references the images and records patch
 * points that hold the values for direct rendering.
 */
#include "pelk/object/pelkframebuffer.h"

#include <algorithm>

#include "blt/pelk/pelkbltformats.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/object/pelkformatutils.h"
#include "pelk/object/pelkresource.h"
#include "pelk/packet/pelkregisters.h"
#include "pelk/tiling/pelkpatchpoints.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxrenderinglayout.h"
#include "ulx/util/ulxthreads.h"

namespace {

// In sixteenths of a pixel from its centre. Those of n samples begin at index n - 1.
constexpr u32 kMostSamples = 8;
// Four samples begin at index 3, so their sample 2 is at index 5, {-6, 2}. The sets of 1, 2, 4 and
// 8 fill 1 + 2 + 4 + 8 = 15 rows, which is 2 * 8 - 1.
constexpr i8 kSamplePositions[2 * kMostSamples - 1][2] = {
    {0, 0},                                                                     //
    {4, 4},   {-4, -4},                                                         //
    {-2, -6}, {6, -2},  {-6, 2}, {2, 6},                                        //
    {1, -3},  {-1, 3},  {5, 1},  {-3, -5}, {-5, 5}, {-7, -1}, {3, 7}, {7, -7},  //
};

// Where a plane of an image is rendered; sizes in bytes.
struct Placement {
    _ZEBPIXELFORMAT format = ZEB_PIXELFORMAT_NONE;
    PelkTileMode tileMode = PelkTileMode::Linear;
    // An offset within GMEM when the tile mode is Gmem, otherwise a GPU address.
    u64 address = 0;
    u32 pitch = 0;
    u64 layerPitch = 0;
};

PelkTileMode TileModeInMemory(UlxTileMode mode) {
    // The hardware knows two layouts in memory here; whatever isn't linear counts as macro-tiled.
    return mode == UlxTileMode::Linear ? PelkTileMode::Linear : PelkTileMode::MacroTiled;
}

// Empty when the layout has nothing at that point.
Placement Place(const UlxFramebufferObject& framebuffer, const UlxRenderingLayout& layout, UlxRenderMode mode,
                u32 point, u32 plane = 0) {
    if (layout.surfaceForSlot[point] == kUlxNoSurface) return {};
    const UlxRenderSurfaceDesc& surface = layout.surfaces[layout.surfaceForSlot[point]];
    // Modes other than Direct render into GMEM, so a separate multisampled image matters only
    // below.
    if (mode != UlxRenderMode::Direct) {
        const UlxRenderSurfaceDesc::GmemPlane& gmem = surface.gmemPlanes[plane];
        return {surface.gmemFormat, PelkTileMode::Gmem, gmem.offset, gmem.pitch, gmem.size};
    }
    // In direct rendering the multisampled image takes the place of the attached one. It has a
    // single subresource, hence slot 0.
    if (const UlxResource* multisampled = framebuffer.MultisampledImage(point)) {
        const UlxSubResource& image = *multisampled->SubResource(0);
        // The layout has a surface for each plane of a depth-stencil image.
        if (point == kUlxStencilPoint) plane = image.planeCount - 1;
        return {surface.format, TileModeInMemory(image.tileMode),
                multisampled->GfxMem(0)->GpuAddress() + image.planes[plane].offset, image.planes[plane].pitch,
                image.planes[plane].layerSize};
    }
    // Memory may not be there yet. The address is then 0, while format and pitch are already
    // right.
    return {surface.format, TileModeInMemory(surface.tileMode),
            surface.memory ? surface.memory->GpuAddress() + surface.planes[plane].offset : 0,
            surface.planes[plane].pitch, surface.layerSize};
}

// The compression flags of the first rendered layer, with their sizes in pitch units; zeros without any.
struct FlagBuffer {
    u64 address = 0;
    u32 pitch = 0;
    u32 layerPitch = 0;
};

FlagBuffer FlagsOf(const UlxFramebufferObject& framebuffer, UlxRenderMode mode, u32 point) {
    const UlxFramebufferAttachment& attachment = framebuffer.attachments[point];
    const UlxResource* multisampled =
        mode == UlxRenderMode::Direct ? framebuffer.MultisampledImage(point) : nullptr;
    // The cast holds because PelkFactory makes every resource a PelkResource.
    const auto* resource =
        static_cast<const PelkResource*>(multisampled ? multisampled : attachment.resource);
    const u32 slot = multisampled ? 0 : attachment.slot;
    const UlxGfxMem* memory = resource ? resource->GfxMem(slot) : nullptr;
    const PelkSubResource* image = memory ? resource->HwSubResource(slot) : nullptr;
    // Without memory, without flags or for a video format the result is all zeros, which the
    // callers write into the registers as they are.
    if (!image || !image->HasFlags(0) || PelkIsVideo(image->format.pixelFormat)) return {};

    const PelkFlagBufferDesc& flags = image->flagBuffers[0];
    // Layers lie layerStride bytes apart, so layer 3 begins 3 * layerStride after the first. A
    // multisampled image is rendered from its layer 0, whatever the attachment says.
    return {memory->GpuAddress() + flags.offset + (multisampled ? 0 : attachment.layer) * flags.layerStride,
            flags.pitch / kPelkPitchUnit, u32(flags.layerStride / kPelkPitchUnit)};
}

template <class Regs>
void SetAddress(Regs* regs, u64 address) {
    // An address of 0x123456789 gives 0x23456789 here and 1 for the high part, before the mask.
    regs->addressLow = u32(address);
    regs->addressHigh = u32(address >> 32) & kPelkAddressHighMask;
}

// Stencil that is interleaved with depth, or with padding in its place, is rendered through the depth buffer,
// even if only the stencil point has the image.
u32 DepthBufferPoint(const UlxRenderingLayout& layout) {
    // Stencil alone in a format that carries depth bits gives the stencil point. Stencil alone as
    // S8 gives the depth point, where the layout has nothing, so that Place returns an empty depth
    // buffer and GetStencilBufInfo sets up the separate one.
    const bool onlyStencil =
        layout.DepthSurface() == kUlxNoSurface && layout.StencilSurface() != kUlxNoSurface;
    return onlyStencil && layout.surfaces[layout.StencilSurface()].format != ZEB_PIXELFORMAT_S8_UINT
               ? kUlxStencilPoint
               : kUlxDepthPoint;
}

bool IsDeferred(const UlxRenderingLayout& layout, u32 point) {
    const u32 surface = layout.surfaceForSlot[point];
    return surface != kUlxNoSurface && layout.surfaces[surface].deferred;
}

}  // namespace

u32 PelkFramebufferObject::TargetsOf(const UlxFramebufferAttachment& color) {
    const UlxSubResource* image = color.SubResource();
    // A point without an image counts as one target, which adds nothing in
    // HwNumMrtRegistersRequired.
    return image ? PelkPlaneCount(image->format.pixelFormat) : 1;
}

u32 PelkFramebufferObject::HwNumMrtRegistersRequired() const {
    // The targets are counted already with one register each, so only the further planes are
    // added. Two targets, one of them with three planes, need 2 + 2 = 4.
    u32 count = colorTargetCount;
    for (u32 point : UlxAttachmentPoints(Colors())) count += TargetsOf(attachments[point]) - 1;
    return std::min(count, kUlxColorAttachments);
}

void PelkFramebufferObject::HwGetSampleLocation(u32 samples, u32 sample, float* xy) const {
    // Keeps the index within the table; its highest is 8 - 1 + 7 = 14. For other counts or samples
    // the answer is the centre, 0.5 on both axes.
    const bool known = std::has_single_bit(samples) && samples <= kMostSamples && sample < samples;
    for (u32 axis = 0; axis < 2; ++axis)
        xy[axis] = 0.5f + (known ? kSamplePositions[samples - 1 + sample][axis] / 16.0f : 0);
}

void PelkFramebufferObject::GetColorBufInfo(UlxRenderMode mode, u32 index, u32 plane,
                                            PelkRenderTargetRegs* regs) const {
    using namespace PelkTargetBuffer;
    const Placement place = Place(*this, *renderingLayouts[0], mode, index, plane);
    const u32 code = PelkZebFormatToRbColorFormat(place.format, context->settings->bltRgb10UintAltFormat);
    const bool dither = context->api.dither && PelkIsDitheredCode(code);
    // Exactly one of the dither and plain bits is set.
    regs->info = kFormat(code) | kTileMode(place.tileMode) | kDither(dither) | kPlain(!dither) |
                 kSwap(UlxPixelInfo(place.format).renderOrder) | kSrgb(UlxPixelInfo(place.format).IsSrgb());
    regs->pitch = kPitch(place.pitch / kPelkPitchUnit);
    regs->arrayPitch = kLayerPitch(u32(place.layerPitch / kPelkPitchUnit));
    SetAddress(regs, place.address);
}

void PelkFramebufferObject::GetColorFlagBufferInfo(UlxRenderMode mode, u32 index,
                                                   PelkColorFlagBufferRegs* regs) const {
    // The plane isn't asked for: FlagsOf reads the first flag buffer of the image, so the targets
    // of one image get the same values.
    const FlagBuffer buffer = FlagsOf(*this, mode, index);
    regs->pitch = PelkTargetBuffer::kFlagPitch(buffer.pitch);
    regs->layerStride = PelkTargetBuffer::kFlagLayerPitch(buffer.layerPitch);
    SetAddress(regs, buffer.address);
}

void PelkFramebufferObject::GetDepthBufInfo(const UlxRenderingLayout* layout, UlxRenderMode mode,
                                            PelkDepthStencilBufferRegs* regs) const {
    // Layout and mode are parameters so that AddPivoPatchPoints can get the direct values without
    // touching the members.
    const Placement place = Place(*this, *layout, mode, DepthBufferPoint(*layout));
    // The depth buffer and the rasterizer have a register each for the format, and Write emits
    // both; they get the same value here.
    regs->depth.info = regs->depthFormat = u32(PelkDepthFormatOf(place.format));
    regs->depth.pitch = PelkDepthBuffer::kPitch(place.pitch / kPelkPitchUnit);
    regs->depth.arrayPitch = PelkDepthBuffer::kLayerPitch(u32(place.layerPitch / kPelkPitchUnit));
    SetAddress(&regs->depth, place.address);
}

void PelkFramebufferObject::GetStencilBufInfo(const UlxRenderingLayout* layout, UlxRenderMode mode,
                                              PelkDepthStencilBufferRegs* regs) const {
    // Cleared first, since the structure is reused and Write looks at stencil.info to decide how
    // much to emit.
    regs->stencil = {};
    // Stencil that shares its surface with the point used for depth is reached through the depth
    // buffer, and the separate one stays off.
    if (layout->StencilSurface() == kUlxNoSurface ||
        layout->StencilSurface() == layout->surfaceForSlot[DepthBufferPoint(*layout)])
        return;
    const Placement place = Place(*this, *layout, mode, kUlxStencilPoint);
    regs->stencil.info = PelkStencilBuffer::kSeparate(true);
    regs->stencil.pitch = PelkStencilBuffer::kPitch(place.pitch / kPelkPitchUnit);
    regs->stencil.arrayPitch = PelkStencilBuffer::kLayerPitch(u32(place.layerPitch / kPelkPitchUnit));
    SetAddress(&regs->stencil, place.address);
}

void PelkFramebufferObject::GetDepthFlagBufferInfo(const UlxRenderingLayout* layout, UlxRenderMode mode,
                                                   PelkDepthFlagBufferRegs* regs) const {
    // Goes by the same point as GetDepthBufInfo, so that flags and depth come from one image even
    // if only stencil is attached.
    const FlagBuffer buffer = FlagsOf(*this, mode, DepthBufferPoint(*layout));
    regs->pitches =
        PelkDepthBuffer::kFlagPitch(buffer.pitch) | PelkDepthBuffer::kFlagLayerPitch(buffer.layerPitch);
    SetAddress(regs, buffer.address);
}

void PelkFramebufferObject::PrepareImages(u32 point) {
    const UlxFramebufferAttachment& attachment = attachments[point];
    // Only an image that is ready for the GPU is marked as compressed. On failure the commands are
    // given up, as they would render into an image that isn't ready.
    if (attachment.resource->PrepareGpuAccess(context, attachment.slot) == UlxStatus::Ok) {
        SetImagesCompressed(point);
    } else {
        context->cmdMgr->LoseCommands();
    }
}

// Rendering leaves an image compressed, if it can be.
void PelkFramebufferObject::SetImagesCompressed(u32 point) {
    const UlxFramebufferAttachment& attachment = attachments[point];
    UlxResource& resource = *attachment.resource;
    // Layered rendering can reach the whole level, so its slots are all marked; otherwise just the
    // attachment's own range is.
    const bool layered = attachment.kind == UlxFramebufferAttachment::Kind::LayeredTexture;
    resource.ForEachSlot(layered ? resource.Levels(attachment.level, attachment.level) : attachment.Range(),
                         [&](u32 slot) {
                             resource.HwSetSubResourceCompressed(context, slot, true);
                             return true;
                         });
    if (UlxResource* multisampled = MultisampledImage(point))
        multisampled->HwSetSubResourceCompressed(context, 0, true);
}

void PelkFramebufferObject::ValidateColors(UlxRenderMode mode) {
    // Points and targets part ways here: an image takes one target for each plane. If point 0 has
    // three planes, it fills targets 0 to 2, and the loop goes on with point 3.
    for (u32 target = 0; target < kUlxColorAttachments;) {
        const u32 point = target;
        if (!(DrawnColors() >> point & 1) || renderingLayouts[0]->surfaceForSlot[point] == kUlxNoSurface) {
            // Targets that aren't drawn to are zeroed, or they would keep the addresses of earlier
            // images.
            renderTargets[target] = {};
            colorFlagBuffers[target++] = {};
            continue;
        }
        // Must come before the registers are worked out, because these take the addresses of the
        // image's memory.
        PrepareImages(point);
        for (u32 plane = 0; plane < TargetsOf(attachments[point]) && target < kUlxColorAttachments;
             ++plane, ++target) {
            GetColorBufInfo(mode, point, plane, &renderTargets[target]);
            GetColorFlagBufferInfo(mode, point, &colorFlagBuffers[target]);
        }
    }
}

void PelkFramebufferObject::ValidateDepthStencil(UlxRenderMode mode) {
    const UlxRenderingLayout* layout = renderingLayouts[0];
    for (u32 point : {kUlxDepthPoint, kUlxStencilPoint}) {
        const UlxFramebufferAttachment& attachment = attachments[point];
        if (!attachment.SubResource()) continue;
        UlxResource& resource = *attachment.resource;
        // An image whose memory can wait is only marked, and its preparation is skipped. The
        // layout then has no address to offer for it.
        if (CanDeferMemory(attachment)) {
            resource.state |= UlxResourceState::kMemoryDeferred;
            continue;
        }
        PrepareImages(point);
        if (resource.GfxMem(attachment.slot)) {
            resource.state &= ~UlxResourceState::kMemoryDeferred;
            // The layout learns of the memory before GetDepthBufInfo and GetStencilBufInfo below,
            // which read the address through it.
            UpdateRenderingLayoutWithGfxMem(nullptr, layout->surfaceForSlot[point], resource);
        }
    }
    // Done after both points, as the depth registers may come from the stencil point.
    GetDepthBufInfo(layout, mode, &depthStencil);
    GetStencilBufInfo(layout, mode, &depthStencil);
    GetDepthFlagBufferInfo(layout, mode, &depthFlagBuffer);
}

// One attachment's size moves the others in GMEM, so that any change concerns them all.
void PelkFramebufferObject::HwValidate() {
    // Colours are redone only after a change. Depth and stencil are redone on each call, which
    // also asks CanDeferMemory again.
    if (dirty) ValidateColors(context->renderModes.standard);
    ValidateDepthStencil(context->renderModes.standard);
}

bool PelkFramebufferObject::KeepImages() {
    // Held to the end, so that the layout can't be checked in one state and the images marked in
    // another.
    const UlxMutexLock lock(context->shareGroup->mutex);
    // A false answer leaves everything as it was; a true one means that the register values of the
    // last validation still stand.
    if (dirty || (flags & UlxFramebufferFlag::kUseChanged) || !renderingLayouts[0]->valid ||
        UlxLayout::IsOutdated(*renderingLayouts[0], *this)) {
        return false;
    }
    constexpr UlxFramebufferAttachmentsMask kOthers = ~UlxFramebufferAttachments::kColor;
    // Points that are attached but not drawn to are left out for colours; depth and stencil are
    // taken whenever attached. The images are only marked as compressed again, without
    // PrepareGpuAccess.
    for (u32 point : UlxAttachmentPoints(attached & (DrawnColors() | kOthers))) {
        if (attachments[point].SubResource()) SetImagesCompressed(point);
    }
    return true;
}

UlxAccessType PelkFramebufferObject::FramebufferFetchAccessType(u32 point) const {
    const UlxPipeline* pipeline = context->api.pipeline;
    // Without a pipeline nothing can fetch, and the access counts as a plain write.
    const bool fetched = pipeline && pipeline->IsFbAttachmentUsedForFramebufferFetch(point);
    return (fetched ? UlxAccessType::ReadWrite : UlxAccessType::Write) | UlxAccessType::ByFramebuffer;
}

void PelkFramebufferObject::ReferenceDepthStencil() {
    UlxCmdMgr* cmdMgr = context->cmdMgr;
    for (u32 point : UlxAttachmentPoints(attached & ~UlxFramebufferAttachments::kColor)) {
        const UlxFramebufferAttachment& attachment = attachments[point];
        const UlxAccessType access = FramebufferFetchAccessType(point);
        attachment.resource->UpdateGfxMemReference(cmdMgr, attachment.slot, access);
        if (UlxResource* multisampled = MultisampledImage(point))
            multisampled->UpdateGfxMemReference(cmdMgr, 0, access);

        const auto* image = static_cast<const PelkSubResource*>(attachment.SubResource());
        if (!image) continue;
        // The LRZ buffers are both read and written, whatever the shader fetches, and either may
        // be missing.
        for (UlxGfxMem* lrz : {image->lrz.memory, image->lrz.fastClearMemory}) {
            if (lrz) cmdMgr->GfxMemReferenced(lrz, UlxAccessType::ReadWrite | UlxAccessType::ByFramebuffer);
        }
    }
}

void PelkFramebufferObject::AddPivoPatchPoints(u32* words, u64 gpuAddress, u32 stencilStart) const {
    const UlxRenderingLayout* layout = renderingLayouts[0];
    PelkDepthStencilBufferRegs direct = {};
    PelkDepthFlagBufferRegs directFlags = {};
    // Worked out into locals, since the members hold the values of the current mode, which may
    // point into GMEM.
    GetDepthBufInfo(layout, UlxRenderMode::Direct, &direct);
    GetStencilBufInfo(layout, UlxRenderMode::Direct, &direct);
    GetDepthFlagBufferInfo(layout, UlxRenderMode::Direct, &directFlags);

    auto* pelk = static_cast<PelkContext*>(context);
    // With deferred memory there is no address yet, so null goes in place of the registers.
    // Stencil passes its registers along with a flag instead.
    const bool depthKnown = !IsDeferred(*layout, DepthBufferPoint(*layout));
    PelkPatch::AddDepthPivoPatchPoint(pelk, {words, gpuAddress}, depthKnown ? &direct : nullptr,
                                      depthKnown ? &directFlags : nullptr);
    // The start is counted in words: pointer arithmetic on words takes it as it is, but the GPU
    // address needs bytes. Word 12 is 48 bytes on.
    PelkPatch::AddStencilPivoPatchPoint(pelk, {words + stencilStart, gpuAddress + stencilStart * sizeof(u32)},
                                        direct, IsDeferred(*layout, kUlxStencilPoint));
}

void PelkFramebufferObject::Write(UlxCmdBufType type, bool asStateGroup) {
    auto* pelk = static_cast<PelkContext*>(context);
    const UlxRenderingLayout& layout = *renderingLayouts[0];
    // Set by the lambda below, so it holds a useful value only once EmitState has run it.
    u32 stencilStart = 0;
    const auto write = [&](Pm4Writer& out) {
        // The names bind in the order in which PelkDepthStencilBufferRegs declares its members, so
        // reordering them there changes what is emitted here.
        const auto& [depth, stencil, depthFormat] = depthStencil;
        out.Regs(PelkReg::DepthBuffer, depth.info, depth.addressLow, depth.addressHigh, depth.pitch,
                 depth.arrayPitch);
        out.Regs(PelkReg::RasterDepthFormat, depthFormat);
        out.Regs(PelkReg::DepthFlagBuffer, depthFlagBuffer.addressLow, depthFlagBuffer.addressHigh,
                 depthFlagBuffer.pitches);
        // With one word per value, the packets so far take 6, 2 and 4 words, which puts stencil at
        // word 12. Another packet before it moves this along, but the line must stay right before
        // the stencil registers, where the patch point belongs.
        stencilStart = out.Size();
        if (stencil.info) {
            out.Regs(PelkReg::StencilBuffer, stencil.info, stencil.addressLow, stencil.addressHigh,
                     stencil.pitch, stencil.arrayPitch);
        } else {
            // Zero in the first register turns separate stencil off, and the other four needn't be
            // written.
            out.Regs(PelkReg::StencilBuffer, stencil.info);
        }
        // Holds the number of the last layer: 6 layers give 5, while 0 and 1 both give 0. The size
        // register below takes the count itself.
        out.Regs(PelkReg::LayerCount, layerCount > 1 ? layerCount - 1 : 0);
        // Set by PelkEnvironment::HwOverrideDefaults for the devices that need the size.
        if (context->settings->layoutSizeRegisters) {
            out.Regs(PelkReg::FramebufferSize,
                     PelkFramebufferSize::kWidth(layout.width) | PelkFramebufferSize::kHeight(layout.height),
                     layerCount);
        }
    };
    const PelkStateSpace space = pelk->EmitState(
        type, asStateGroup ? PelkSetDrawStateGroupId::DepthStencilBuffer : kPelkNoGroup, write);
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the images
    ReferenceDepthStencil();
    // Needs the words and the address that EmitState returned, and so can't come earlier.
    AddPivoPatchPoints(space.words, space.gpuAddress, stencilStart);
}
