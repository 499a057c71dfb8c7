// What this GPU generation adds to a rendering layout, and when it renders one in bins.

#include <algorithm>
#include <new>

#include "blt/bltsurface.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/object/pelksubresource.h"
#include "pelk/tiling/pelkbingroups.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/tiling/ulxpuntheuristics.h"
#include "ulx/tiling/ulxrenderinglayout.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/util/ulxmem.h"

namespace {

using Mode = UlxRenderMode;
using Reason = UlxFlushModeReason;

// The compression flags of one plane of a surface; no size: it has none.
struct PlaneFlags {
    u32 pitch;
    u32 size;
    u64 layerStride;
    bool operator==(const PlaneFlags&) const = default;
};

struct PelkRenderingLayout : UlxRenderingLayout {
    std::array<PlaneFlags, kUlxSurfacePlanes> flags[kUlxMaxSurfaces];
};

const PelkRenderingLayout& Hw(const UlxRenderingLayout& layout) {
    return static_cast<const PelkRenderingLayout&>(layout);
}

// What a bucket uses that bins can't do, or that the settings keep from them.
u32 HardPuntFlags(const UlxSettings& settings, u32 flags) {
    u32 soft = UlxPunt::kInlineBlit | UlxPunt::kClearPunt | UlxPunt::kClearPuntDepth | UlxPunt::kBlend |
               UlxPunt::kAttachedObject | UlxPunt::kSurfacesWritten | UlxPunt::kFoveated;
    if (settings.allowFramebufferFetchBinned) soft |= UlxPunt::kAdvancedBlend;
    if (settings.allowTransformFeedbackBinned) soft |= UlxPunt::kTransformFeedback;
    if (flags & UlxPunt::kAttachedObject) soft |= UlxPunt::kSamplesQuery;
    return flags & ~soft;
}

// Bins pay when much is drawn over the same pixels; the visibility pass pays with much geometry in many bins.
UlxFlushMode WeighWork(const UlxContext& context, const UlxRenderingLayout& layout,
                       const UlxPuntHeuristics& work, Mode mode) {
    const UlxSettings& settings = *context.settings;
    const bool clearsInGmem = (work.flags & UlxPunt::kInlineBlit) && !(work.flags & UlxPunt::kClearPunt);
    const bool staysBinned = clearsInGmem || (work.flags & (UlxPunt::kAttachedObject | UlxPunt::kFoveated));
    if (work.draws == 0) {
        if (clearsInGmem || (work.flags & UlxPunt::kAttachedObject))
            return {Mode::Binning, Reason::InlineClear};
        return {staysBinned ? Mode::Binning : Mode::Direct, Reason::NoDraws};
    }

    if (!staysBinned) {
        if (!(work.flags & UlxPunt::kSurfacesWritten)) return {Mode::Direct, Reason::NoSurfacesWritten};
        if (!(work.flags & (UlxPunt::kClearPuntDepth | UlxPunt::kColorWritten)) &&
            work.textureSampleInstructions == 0 && work.draws < settings.depthOnlyDirectDrawLimit) {
            return {Mode::Direct, Reason::DepthOnly};
        }
        if (work.texturedVertices != 0 &&
            work.vertices / work.texturedVertices <= settings.highVertTextureRatioThreshold) {
            return {Mode::Direct, Reason::HighVertexTextureRatio};
        }
    }

    const bool oneBin = layout.binning.binsX == 1 && layout.binning.binsY == 1;
    if (!oneBin &&
        (work.vertices >= settings.lowVertexCountLimit || work.draws >= settings.lowDrawCountLimit)) {
        return {mode, Reason::Default};
    }
    if (!staysBinned && !context.tiledRegion->IsActive() &&
        !(work.flags & (UlxPunt::kClearPuntDepth | UlxPunt::kBlend))) {
        const u64 samples = work.textureSampleInstructions;
        const u64 looped = work.textureSamplesInLoop;
        const u64 cost = samples >= looped ? settings.loopSampleWeight * looped + (samples - looped)
                                           : looped / 2 * settings.loopSampleWeight;
        if (cost / work.draws < settings.lowSamplesPerDrawLimit)
            return {Mode::Direct, Reason::LowVertexOrBinCount};
    }
    constexpr u32 kVerticesOfAQuad = 6;
    if (oneBin || work.vertices <= kVerticesOfAQuad) return {Mode::Binning, Reason::LowVertexOrBinCount};
    return {mode, Reason::Default};
}

Reason WhyNoBins(const UlxRenderingLayout& layout) {
    if (layout.binning.multiPassFailed) return Reason::BinningConfigFailed;
    if (!layout.binning.binFits) return Reason::SmallestBinTooLarge;
    UlxReportRendering(
        "Direct rendering MSAA surface with downsampling of unsupported format or unaligned dimensions.");
    return Reason::SurfaceNotAligned;
}

}  // namespace

UlxRenderingLayout* PelkContext::HwAllocRenderingLayout() const {
    return UlxCallocArray<PelkRenderingLayout>(1, UlxMemType::GL);
}

void PelkContext::HwCopyRenderingLayout(UlxRenderingLayout* to, const UlxRenderingLayout* from) const {
    *static_cast<PelkRenderingLayout*>(to) = Hw(*from);
}

bool PelkContext::HwIsSameRenderingLayout(const UlxRenderingLayout& a, const UlxRenderingLayout& b) const {
    return std::equal(Hw(a).flags, Hw(a).flags + a.surfaceCount, Hw(b).flags, Hw(b).flags + b.surfaceCount);
}

void PelkContext::HwUpdateRenderingLayout(UlxRenderingLayout* layout, u32 surface,
                                          const UlxSubResource& image, u32 plane) const {
    auto& flags = static_cast<PelkRenderingLayout*>(layout)->flags[surface];
    flags = {};
    if (!(image.flags & UlxSubResourceFlag::kHardwarePart)) return;
    const auto& hwImage = static_cast<const PelkSubResource&>(image);
    const bool color = layout->surfaces[surface].attachment < UlxFramebufferAttachmentType::Depth;
    for (u32 i = 0; i < (color ? image.planeCount : 1) && hwImage.HasFlags(plane + i); ++i) {
        const PelkFlagBufferDesc& buffer = hwImage.flagBuffers[plane + i];
        flags[i] = {buffer.pitch, buffer.size, buffer.layerStride};
    }
}

void PelkContext::HwSetupSurfaceFromRenderLayout(u32 surface, const UlxRenderingLayout* layout,
                                                 BltSurface* memoryImage) const {
    const auto& flags = Hw(*layout).flags[surface];
    memoryImage->fenkCompressed = flags[0].size != 0;
    const UlxRenderSurfaceDesc& desc = layout->surfaces[surface];
    const bool hasOptions = memoryImage->fenkCompressed && !UlxPixelInfo(desc.format).IsYuv();
    const u32 mode = desc.attachment < UlxFramebufferAttachmentType::Depth ? settings->colorFenkMode
                                                                           : settings->depthFenkMode;
    memoryImage->fenkOptionA = hasOptions && PelkAllowsFenk(mode, PelkFenkMode::OptionA);
    memoryImage->fenkOptionB = hasOptions && PelkAllowsFenk(mode, PelkFenkMode::OptionB);
    for (u32 i = 0; i < kUlxSurfacePlanes && flags[i].size != 0; ++i) {
        BltSurfacePlane& plane = memoryImage->plane[i];
        plane.flagAddress = plane.gpuAddress - flags[i].size;
        plane.flagPitch = flags[i].pitch;
        plane.flagSlicePitch = flags[i].layerStride;
        plane.flagOffset = flags[i].size;
    }
}

UlxStatus PelkContext::HwAssignBinsToBinGroups(u32 binsX, u32 binsY, u32* groupCount,
                                               UlxBinGroupLayout* groups) {
    const u32 side = settings->binGroups32 ? PelkBinGroups::kLargeSide : PelkBinGroups::kSmallSide;
    if (settings->maxBinGroupsPerPass != PelkBinGroups::kGroups ||
        settings->maxBinsPerBinGroup != PelkBinGroups::kBins || settings->maxBinGroupWidth != side ||
        settings->maxBinGroupHeight != side) {
        return UlxStatus::Failed;
    }
    *groupCount = PelkBinGroups::Divide(binsX, binsY, side, groups);
    return *groupCount != 0 ? UlxStatus::Ok : UlxStatus::InvalidValue;
}

// From version 3.1 on a shader can read the samples of integer images, of which no resolve keeps a trace.
bool PelkContext::HwCanUseMsaaOptimization(const UlxResource* resource,
                                           UlxFramebufferAttachmentType type) const {
    if (type >= UlxFramebufferAttachmentType::Depth || renderModes.standard == Mode::Direct ||
        settings->msaaRttPrepareWhenBinning) {
        return false;
    }
    const UlxSubResource* image = resource->SubResource(0);
    if (!image || UlxPixelInfo(image->format.pixelFormat).ColorType() == UlxColorType::Float) return true;
    return traits.requestedVersion.major < 3 || traits.requestedVersion.minor < 1;
}

UlxFlushMode PelkContext::HwDetermineFlushMode(const UlxRenderingLayout& layout,
                                               const UlxPuntHeuristics& work, UlxRenderMode mode,
                                               u32 bucketId) {
    // Only what was recorded for a visibility pass, or for bins, can have them.
    if (renderModes.standard == Mode::Direct) return {Mode::Direct, Reason::Default};
    const bool flushes = bucketId != kUlxInvalidBucketId;
    UlxFlushMode how = {renderModes.forced ? renderModes.forcedMode : mode, Reason::Default};

    if (UlxLayout::SurfaceRequiresPunt(this, layout)) {
        how = {Mode::Direct, WhyNoBins(layout)};
    } else if (renderModes.adapts) {
        if (how.mode != Mode::Direct && HardPuntFlags(*settings, work.flags)) {
            how = {Mode::Direct, Reason::Heuristics};
        } else if (how.mode != Mode::Direct && flushes && !renderModes.forced) {
            how = WeighWork(*this, layout, work, how.mode);
        }
        if (flushes && renderModes.FindBucketMode(submit.frame, submit.flushInFrame, bucketId, &how.mode)) {
            how.reason = Reason::PerBucketSetting;
        }
    }
    if (how.mode == Mode::HwVizBinning &&
        (!layout.binning.groupsFormed || renderModes.standard == Mode::Binning)) {
        how = {Mode::Binning, Reason::InvalidHwDistribution};
    }

    if (flushes && how.mode == Mode::Direct && work.draws != 0 && layout.ResolvesOnStore()) {
        UlxReportPerformance(&khrDebug,
                             "Punting to direct with MSAA downsample on store optimization enabled");
    }
    return how;
}
