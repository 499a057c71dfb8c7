// Clears that leave the pixels alone: of compression flags, and of LRZ buffers.

#include "pelk/context/pelkblits.h"

#include <bit>
#include <optional>

#include "pelk/context/pelkcontext.h"
#include "pelk/object/pelkresource.h"
#include "pelk/packet/pelkdrawfields.h"
#include "pelk/packet/pelkfields.h"
#include "pelk/packet/pelkregisters.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxclears.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/transfer/ulxblits.h"
#include "ulx/transfer/ulxbltgeometry.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/transfer/ulxbltstream.h"
#include "ulx/util/ulxthreads.h"

namespace {

// A flag can say that its tile is cleared, if the first three channels are all 0 or all 1 and the fourth is 0
// or 1. Depth stands for the three, stencil for the fourth.
constexpr u8 kFlagFourthIsOne = 4;
constexpr u8 kFlagColorIsOne = 8;

constexpr u32 kMaxFastClearedLrzBytes = 0x80001;
constexpr u32 kLrzPitchUnit = 64;

std::optional<u8> FlagFor(const UlxBltColorFill& fill) {
    UlxColor color = fill.color;
    BltColorConvertToFloat(&color, {});
    const auto isZeroOrOne = [&](u32 c) { return color.u[c] == 0 || color.f[c] == 1; };
    if (fill.dither || fill.colorMask != kBltAllChannels || !isZeroOrOne(0) || !isZeroOrOne(3) ||
        color.u[1] != color.u[0] || color.u[2] != color.u[0]) {
        return {};
    }
    return u8((color.u[0] ? kFlagColorIsOne : 0) | (color.u[3] ? kFlagFourthIsOne : 0));
}

std::optional<u8> FlagFor(const UlxBltDepthFill& fill) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(fill.format->pixelFormat);
    const bool depthFits = !info.HasDepth() || (fill.clearDepth && (fill.depth == 0 || fill.depth == 1));
    const bool stencilFits =
        !info.HasStencil() || (fill.clearStencil && fill.stencilMask == kBltAllStencilBits &&
                               (fill.stencil == 0 || fill.stencil == kBltAllStencilBits));
    if (!depthFits || !stencilFits) return {};
    return u8((info.HasDepth() && fill.depth == 1 ? kFlagColorIsOne : 0) |
              (info.HasStencil() && fill.stencil ? kFlagFourthIsOne : 0));
}

// Clears attachments of the draw framebuffer by their flags.
class FlagClear {
public:
    FlagClear(PelkContext* context, const UlxBltFill& fill)
        : context(context), framebuffer(*context->api.drawFramebuffer), fill(fill) {}
    ~FlagClear() {
        if (isBegun && !fill.clearPunt) context->buckets->BucketRenderingCmds(false);
    }

    // Returns false when the attachment is left to an ordinary clear.
    bool Clear(u32 point, std::optional<u8> flag);

private:
    bool Qualifies(const UlxFramebufferAttachment& attachment, u32 slot) const;
    bool Begin();

    PelkContext* const context;
    UlxFramebufferObject& framebuffer;
    const UlxBltFill& fill;
    bool isBegun = false;
};

// The flags of all pixels are written, and those of a multisampled stand-in aren't these.
bool FlagClear::Qualifies(const UlxFramebufferAttachment& attachment, u32 slot) const {
    const PelkSubResource* image = static_cast<PelkResource*>(attachment.resource)->HwSubResource(slot);
    return image && image->compressed && !image->noFastClears && image->planeCount == 1 &&
           !UlxPixelInfo(image->format.pixelFormat).IsYuv() && fill.rect == UlxUnturnedExtent(*image) &&
           !framebuffer.IsImplicitlyMultisampled() &&
           (!context->traits.protectedContent || attachment.resource->flags & UlxResourceFlag::kProtected);
}

// A punt lies among the bucket's commands; any other flag clear runs in front of a bucket.
bool FlagClear::Begin() {
    if (!std::exchange(isBegun, true) && !fill.clearPunt) context->buckets->BucketProcessingSetup();
    if (framebuffer.renderingLayouts[0]->valid) return true;
    context->binLog.DriverFlow("SKIPPING Clear: Invalid rendering layout");
    return false;
}

bool FlagClear::Clear(u32 point, std::optional<u8> flag) {
    const UlxFramebufferAttachment& attachment = framebuffer.attachments[point];
    if (!flag) return false;
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the image
    for (const UlxClearedImages::Run& run : UlxClearedImages(framebuffer, point)) {
        if (!Qualifies(attachment, run.slot) || !Begin() ||
            attachment.resource->PrepareGpuAccess(context, run.slot) != UlxStatus::Ok)
            return false;
        const UlxBltFillFlag request = {
            .resource = attachment.resource,
            .subResource = run.slot,
            .firstSlice = run.firstLayer,
            .endSlice = run.firstLayer + run.layerCount,
            .value = *flag,
            .cmdBufType = fill.clearPunt ? UlxCmdBufType::Render : UlxCmdBufType::MetaSurfaceClear,
            .markCompressed = true,
        };
        if (PelkBlits::ClearFlagBuffer(context, request) != UlxStatus::Ok) return false;
        if (!fill.isInline) {
            UlxNoteImageWrite(context, attachment.resource, run.slot, request.firstSlice, request.endSlice,
                              UlxImageWriter::Clear);
        }
    }
    return true;
}

// Streams that run in front of recorded commands must not write what those use.
void OrderBehindUsers(PelkContext* context, const UlxGfxMem* memory, UlxCmdBufType type) {
    if (context->cmdMgr->IsFlushing() || context->bltLib->CanUseAsyncBlt(memory, nullptr)) return;
    if (type == UlxCmdBufType::Blit) context->cmdMgr->Flush(UlxFlushReason::BltDependency);
    if (type == UlxCmdBufType::MetaSurfaceClear)
        context->buckets->ForceNewBucketForCurrentRendering(UlxBucketEndReason::HwMetaSurfaceClearDependency);
}

void WriteLrzFlush(PelkContext* context, Pm4Writer& out, u32 control) {
    if (context->workarounds.Has(PelkErratum::LrzEnableBeforeFlush))
        out.Regs(PelkReg::LrzControl, control | PelkLrzControl::kTest(1));
    out.Packet(Pm4Op::EventWrite, Pm4Event::LrzFlush);
    out.Regs(PelkReg::LrzControl, control);
}

void FastClearLrz(PelkContext* context, const PelkLrz& lrz, UlxCmdBufType type) {
    Pm4EmitAll(context->cmdMgr, type, [&](Pm4Writer& out) {
        WriteLrzFlush(context, out, PelkLrzControl::kFastClear(1) | PelkLrzControl::kGreater(lrz.greater));
        out.Regs(PelkReg::LrzBuffer, Pm4RegisterAddress(lrz.memory->GpuAddress()),
                 u8(lrz.pitch / kLrzPitchUnit), Pm4RegisterAddress(lrz.fastClearMemory->GpuAddress()));
        out.Packet(Pm4Op::EventWrite, Pm4Event::LrzClear);
        // A bucket begins with a flush, but the submission may have none.
        if (type == UlxCmdBufType::Blit) WriteLrzFlush(context, out, 0);
    });
    if (type == UlxCmdBufType::Blit) {
        UlxBlits::SetAsyncBlitOccurred(context);
    } else {
        UlxClears::SetHwMetaSurfaceClearOccurred(context);
    }
}

// Returns false when a slice keeps what it had.
bool FillLrz(PelkContext* context, const PelkLrz& lrz, const PelkBlits::LrzClear& clear, UlxCmdBufType type) {
    const bool isOneImage =
        lrz.layerSize == lrz.pitch * lrz.height &&
        lrz.height * clear.sliceCount <= context->bltLib->Device()->HwScissorWidthHeightLimit();
    const u32 slicesAtOnce = isOneImage ? clear.sliceCount : 1;
    std::optional<UlxFlushHold> hold;
    for (u32 done = 0; done < clear.sliceCount; done += slicesAtOnce) {
        const UlxBltClearMetaSurface request = {
            .gpuAddress = lrz.memory->GpuAddress() + u64(clear.firstSlice + done) * lrz.layerSize,
            .width = lrz.width,
            .height = lrz.height * slicesAtOnce,
            .pitch = lrz.pitch,
            .slicePitch = lrz.layerSize,
            .format = ZEB_PIXELFORMAT_R16_UNORM,
            .color = {.f = {clear.depth}},
            .cmdBufType = type,
        };
        if (context->bltLib->ClearMetaSurface(request) == UlxBltStatus::NotDone) return false;
        // A flush would have a bucket take these along, and with them the clear of GMEM that they belong to,
        // before anything says that it is one.
        if (type == UlxCmdBufType::MetaSurfaceClear && !hold) hold.emplace(context->cmdMgr);
    }
    if (type == UlxCmdBufType::Blit) {
        Pm4EmitAll(context->cmdMgr, type, [&](Pm4Writer& out) { WriteLrzFlush(context, out, 0); });
    } else {
        // A bucket without bins may begin with draws that test against it.
        context->HwInsertWaitForIdle(type);
    }
    return true;
}

}  // namespace

bool PelkContext::IsHwFlagClearSupported(const UlxBltFill& fill) {
    // An inline clear is for GMEM, which has no flags.
    return !fill.partial && (!fill.isInline || fill.clearPunt) &&
           (PelkAllowsFenk(settings->colorFenkMode, PelkFenkMode::OptionB) ||
            PelkAllowsFenk(settings->depthFenkMode, PelkFenkMode::OptionB));
}

void PelkContext::HwFlagClear(const UlxBltFill& fill, UlxClearParts* parts) {
    FlagClear flags(this, fill);
    for (u32 i = 0; i < parts->colorCount && PelkAllowsFenk(settings->colorFenkMode, PelkFenkMode::OptionB);
         ++i) {
        const UlxBltColorFill& color = parts->colors[i];
        if (flags.Clear(color.drawBuffer, FlagFor(color))) parts->skippedColors |= 1u << i;
    }
    if (!PelkAllowsFenk(settings->depthFenkMode, PelkFenkMode::OptionB)) return;
    if (parts->depth && flags.Clear(kUlxDepthPoint, FlagFor(*parts->depth))) parts->depth = nullptr;
    if (parts->stencil && flags.Clear(kUlxStencilPoint, FlagFor(*parts->stencil))) parts->stencil = nullptr;
}

UlxStatus PelkBlits::ClearFlagBuffer(PelkContext* context, const UlxBltFillFlag& request) {
    OrderBehindUsers(context, request.resource->GfxMem(request.subResource), request.cmdBufType);
    ULX_TRY(UlxBltStatusToUlxStatus(context->bltLib->FillFlagBuffer(request)));
    if (request.cmdBufType != UlxCmdBufType::Render) return UlxStatus::Ok;

    // The draws that follow must not be confined to the size of the flag buffer.
    const UlxSubResource& image = *request.resource->SubResource(request.subResource);
    for (u32 scissor : {PelkReg::WindowScissor, PelkReg::ResolveScissor}) {
        Pm4EmitRegs(context->cmdMgr, request.cmdBufType, scissor, 0,
                    PelkCorner::Of(i32(image.width) - 1, i32(image.height) - 1));
    }
    context->cmdMgr->ConfirmVizAndRenderEntries();
    return UlxStatus::Ok;
}

UlxStatus PelkBlits::InitFlagBuffer(PelkContext* context, UlxResource* resource, u32 slot,
                                    UlxCmdBufType type) {
    return ClearFlagBuffer(context, {.resource = resource,
                                     .subResource = slot,
                                     .endSlice = resource->SubResource(slot)->depth,
                                     .value = kUlxFlagUncompressed,
                                     .cmdBufType = type});
}

void PelkBlits::ClearLrz(PelkContext* context, const LrzClear& clear) {
    PelkLrz& lrz = static_cast<PelkResource*>(clear.resource)->HwSubResource(clear.slot)->lrz;
    const UlxCmdBufType type = clear.withBucket ? UlxCmdBufType::MetaSurfaceClear : UlxCmdBufType::Blit;
    if (!clear.withBucket) OrderBehindUsers(context, lrz.memory, type);

    const UlxOpenRecord record(context->cmdMgr);
    const UlxAccessType access =
        clear.withBucket ? UlxAccessType::ReadWrite : UlxAccessType::ReadWrite | UlxAccessType::Unbucketed;
    context->cmdMgr->GfxMemReferenced(lrz.memory, access);
    context->cmdMgr->GfxMemReferenced(lrz.fastClearMemory, access);

    // From one end of the depth range, draws can only go towards the other.
    const bool hasDirection = clear.depth == 0 || clear.depth == 1;
    const bool greater = clear.depth == 0;
    LrzClear cleared = clear;
    if (clear.sliceCount < lrz.depth) {
        // The other layers share the flags. They stay as they are, or begin anew, hiding nothing.
        const bool isValid = !(lrz.flags & PelkLrzFlag::kInvalid);
        const bool turns = !(lrz.flags & PelkLrzFlag::kHasDirection) || greater != lrz.greater;
        if (hasDirection && (!isValid || turns)) {
            cleared.firstSlice = 0;
            cleared.sliceCount = lrz.depth;
        }
    }
    if (cleared.sliceCount == lrz.depth) {
        if (hasDirection) lrz.greater = greater;
        lrz.flags = hasDirection ? PelkLrzFlag::kHasDirection : 0;
        lrz.drawnSamples = 0;
        lrz.lostFlushes = context->device->lostFlushes;
    }
    if (hasDirection && PelkLrzMode(context->settings->lrzMode) != PelkLrzMode::WithoutFastClears &&
        lrz.depth < 2 && lrz.size <= kMaxFastClearedLrzBytes) {
        FastClearLrz(context, lrz, type);
        lrz.flags |= PelkLrzFlag::kFastCleared;
    } else if (!FillLrz(context, lrz, cleared, type)) {
        lrz.flags |= PelkLrzFlag::kInvalid;
    }
    context->hwDirtyBits |= PelkHwDirty::kLrz;
    context->cmdMgr->ConfirmEntries(type);
}
