/*
 * Chooses between direct rendering, binning, and binning with a visibility pass. Init takes the
 * standard mode and a forced one from the settings, and Hint may force another. While commands
 * come in, the bound state and the layout decide whether a punt is needed, and ChooseForAccess
 * picks the mode for them. At the flush, ChooseForFlush weighs what the bucket has gathered, yet
 * departs from the recorded mode only as far as the commands permit. Both go through
 * DetermineFlushMode, which looks at the layout first, then at features that can't be binned, then
 * at the amount of work.
 */
#include "ulx/tiling/ulxrendermodes.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

namespace {

using Mode = UlxRenderMode;
using Reason = UlxFlushModeReason;
using namespace UlxPunt;

constexpr u32 kNoForcedRenderMode = 3;

// --- What bins can't do

UlxPuntFlags UsedByPrograms(const UlxContext& context) {
    const UlxSettings& settings = *context.settings;
    const UlxPipeline& pipeline = *context.api.pipeline;
    UlxPuntFlags used;
    for (const UlxLinkedProgram* program : pipeline.GfxPrograms()) {
        const UlxSymbolInfo& symbols = program->result->symbols;
        // These flags are raised only where the settings ask for it, while tessellation and
        // geometry shaders below are flagged in any case.
        used |= kShaderImages.If(settings.puntOnUav && program->tables->usesStorageResources) |
                kStorageBlocks.If(settings.puntOnStorageBlocks && symbols.storageBlocks.count != 0) |
                kAtomicCounters.If(settings.puntOnAtomicCounters && symbols.atomicCounters.bufferCount != 0);
    }
    if (pipeline.IsTessellating()) used |= kTessellation;
    if (const UlxLinkedProgram* geometry = pipeline.Program(UlxShaderStage::Geometry)) {
        const bool isLayered =
            context.api.drawFramebuffer->layerCount != 0 && geometry->result->GsLayeredRendering();
        used |= kGeometryShader | kLayeredOutput.If(isLayered);
    }
    if (pipeline.UsesAdvancedBlending()) used |= kAdvancedBlend;
    return used;
}

UlxPuntFlags UsedByFramebuffer(const UlxContext& context) {
    const UlxSettings& settings = *context.settings;
    return kColorFormat.If(settings.puntOnColorFormat && context.api.drawFramebuffer->HasYuvColor()) |
           kForcedDirect.If(settings.forceDirectRendering);
}

// The reasons that follow from the bound state. When one of a row's dirty bits is set, the next draw looks
// for them again.
struct BoundReasons {
    u32 dirtyBits;  // UlxGfxDirty
    UlxPuntFlags (*find)(const UlxContext& context);
};
// FindPuntFlags and kOfReasons both walk this table, so a new row brings its dirty bits along with
// its test.
constexpr BoundReasons kBoundReasons[] = {
    {UlxGfxDirty::kProgram | UlxGfxDirty::kFramebuffer, UsedByPrograms},
    {UlxGfxDirty::kFramebuffer, UsedByFramebuffer},
};

// Of what is used, that which can't be binned, or which the settings keep from bins.
UlxPuntFlags Unbinnable(const UlxSettings& settings, UlxPuntFlags used) {
    // What isn't listed here forces direct rendering, so a new flag does so until it is added.
    // Blending together with tessellation leaves tessellation, and the result isn't empty.
    UlxPuntFlags binnable =
        kInlineClear | kClearPunt | kClearPuntDepth | kBlend | kAttachedObject | kSurfacesWritten | kFoveated;
    if (settings.allowFramebufferFetchBinned) binnable |= kAdvancedBlend;
    if (settings.allowTransformFeedbackBinned) binnable |= kTransformFeedback;
    if (used.Has(kAttachedObject)) binnable |= kSamplesQuery;
    return used & ~binnable;
}

// Goes by the layout and the settings, whatever the commands are. Unless direct rendering is
// forced, a layout with one sample per pixel passes if it can bin; with more, an image that goes
// on beyond the framebuffer is enough to rule bins out.
bool SurfaceRequiresPunt(const UlxSettings& settings, const UlxRenderingLayout& layout) {
    return settings.forceDirectRendering || !layout.binning.CanBin() ||
           (layout.samples > 1 && (settings.msaaRttPrepareWhenBinning || layout.hasSamplesBeyond));
}

Reason WhySurfaceRequiresPunt(const UlxRenderingLayout& layout) {
    if (layout.binning.multiPassFailed) return Reason::BinningConfigFailed;
    if (!layout.binning.binFits) return Reason::SmallestBinTooLarge;
    UlxReportRendering(
        "Direct rendering MSAA surface with downsampling of unsupported format or unaligned dimensions.");
    return Reason::SurfaceNotAligned;
}

// --- What bins aren't worth

// Bins pay when much is drawn over the same pixels; the visibility pass pays with much geometry in many bins.
UlxFlushMode WeighWork(const UlxContext& context, const UlxRenderingLayout& layout,
                       const UlxPuntHeuristics& work, Mode mode) {
    const UlxSettings& settings = *context.settings;
    // Work that is tied to GMEM is exempt from the tests below that end in direct rendering.
    const bool clearsInGmem = work.flags.Has(kInlineClear) && !work.flags.Has(kClearPunt);
    const bool staysBinned = clearsInGmem || work.flags.Has(kAttachedObject | kFoveated);
    // Answered first, since the cost below is divided by the number of draws.
    if (work.draws == 0) {
        if (clearsInGmem || work.flags.Has(kAttachedObject)) return {Mode::Binning, Reason::InlineClear};
        return {staysBinned ? Mode::Binning : Mode::Direct, Reason::NoDraws};
    }

    if (!staysBinned) {
        if (!work.flags.Has(kSurfacesWritten)) return {Mode::Direct, Reason::NoSurfacesWritten};
        if (!work.flags.Has(kClearPuntDepth | kColorWritten) && work.textureSampleInstructions == 0 &&
            work.draws < settings.depthOnlyDirectDrawLimit) {
            return {Mode::Direct, Reason::DepthOnly};
        }
        // The division drops the remainder: with a threshold of 2, 1199 vertices against 400
        // textured ones count as 2 and go direct, 1200 count as 3 and don't. No textured vertices
        // would mean a division by zero, so that case is left to the other tests.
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
    if (!staysBinned && !context.tiledRegion->IsActive() && !work.flags.Has(kClearPuntDepth | kBlend)) {
        const u64 samples = work.textureSampleInstructions;
        const u64 looped = work.textureSamplesInLoop;
        // With a weight of 8, 10 samples of which 4 are in loops cost 8 * 4 + 6 = 38. Where more
        // are counted in loops than in all, the subtraction would wrap around, so half the looped
        // ones are weighted instead: 6 of them give 3 * 8 = 24.
        const u64 cost = samples >= looped ? settings.loopSampleWeight * looped + (samples - looped)
                                           : looped / 2 * settings.loopSampleWeight;
        if (cost / work.draws < settings.lowSamplesPerDrawLimit)
            return {Mode::Direct, Reason::LowVertexOrBinCount};
    }
    // A quad mostly touches all bins. Otherwise the others needn't be loaded and stored.
    const bool touchesAll =
        work.vertices <= UlxPuntHeuristics::kQuad && (work.wideDraws != 0 || work.cleared == kUlxAllStripes);
    // With one bin, or with all of them touched, a visibility pass could leave nothing out, so
    // plain binning is enough.
    if (oneBin || touchesAll) return {Mode::Binning, Reason::LowVertexOrBinCount};
    return {mode, Reason::Default};
}

}  // namespace

UlxRenderModes::~UlxRenderModes() {
    UlxFree(bucketModes);
}

// --- In advance

void UlxRenderModes::Init(const UlxSettings& settings, bool protectedContent) {
    standard = Mode(protectedContent ? settings.protectedRenderMode : settings.renderMode);
    // A visibility pass without draws would find all bins empty, and have their stores left out.
    if (settings.keepVisibilityStreamInactive && standard == Mode::HwVizBinning) standard = Mode::Binning;
    forced = settings.forcedRenderMode != kNoForcedRenderMode;
    forcedMode = forced ? Mode(settings.forcedRenderMode) : standard;
    adapts = settings.autoRenderModeSwitch;
    CreatePerBucketRenderModeEntries(settings);
}

void UlxRenderModes::Hint(UlxContext* context, GLenum hint) {
    UlxReportPerformance(&context->khrDebug, "Attempting to override Shiftpass: %08x", hint);
    if (hint == GL_CPU_OPTIMIZED_TOVN) forcedMode = Mode::Binning;
    if (hint == GL_GPU_OPTIMIZED_TOVN) forcedMode = Mode::HwVizBinning;
    if (hint == GL_RENDER_DIRECT_TO_FRAMEBUFFER_TOVN) forcedMode = Mode::Direct;

    // Commands that were recorded for direct rendering can't be binned.
    forced = standard != Mode::Direct || forcedMode == Mode::Direct;
    // A rejected hint leaves its mode behind in forcedMode, but DetermineFlushMode looks at that
    // only while `forced` is set.
    if (!forced) {
        UlxReportPerformance(&context->khrDebug, "Hint invalid: Direct render forced from panel");
    } else if (context->settings->forcedRenderMode < u32(Mode::Count)) {
        // A mode forced by the settings outranks the hint.
        forcedMode = Mode(context->settings->forcedRenderMode);
    }
}

// "0:1:B,0:2:D": flush in the frame, bucket in the flush, and the first letter of the mode.
void UlxRenderModes::CreatePerBucketRenderModeEntries(const UlxSettings& settings) {
    // The old list goes first, so that this can run again. If the text is empty or memory is
    // short, the list stays empty and no bucket is overridden.
    UlxFree(bucketModes);
    bucketModes = nullptr;
    bucketModeCount = 0;
    firstFrame = settings.perBucketRenderModeFirstFrame;
    lastFrame = settings.perBucketRenderModeLastFrame;

    const char* text = settings.perBucketRenderMode;
    if (*text == 0) return;
    u32 most = u32(std::count(text, text + std::strlen(text), ',')) + 1;
    bucketModes = UlxCallocArray<BucketMode>(most, UlxMemType::GL);
    if (!bucketModes) return;

    // Moves the text behind the number and its colon. Base 0 takes 10, 0xA and 012 for the same
    // number. An empty text yields no number, which ends the loop below.
    auto number = [&text](u32* value) {
        char* end;
        *value = u32(std::strtoul(text, &end, 0));
        bool found = end != text && *end == ':';
        text = end + found;
        return found;
    };
    BucketMode entry;
    while (number(&entry.flush) && number(&entry.bucket)) {
        switch (*text) {
            case 'D':
            case 'd':
                entry.mode = UlxRenderMode::Direct;
                break;
            case 'H':
            case 'h':
                entry.mode = UlxRenderMode::HwVizBinning;
                break;
            case 'B':
            case 'b':
                entry.mode = UlxRenderMode::Binning;
                break;
            default:
                entry.mode = UlxRenderMode::Count;
        }
        if (entry.mode == UlxRenderMode::Count) break;
        bucketModes[bucketModeCount++] = entry;
        // Only the first letter counts, so the rest of a word is skipped: Direct is read like D.
        text += std::strcspn(text, ",");
        if (*text == ',') ++text;
    }
    if (bucketModeCount == 0) {
        UlxOsUtils::LogSystem("PerBucketRenderMode: Malformed string: %s", settings.perBucketRenderMode);
    }
}

bool UlxRenderModes::FindBucketMode(u32 frame, u32 flush, u32 bucket, UlxRenderMode* mode) const {
    if (frame < firstFrame || frame > lastFrame) return false;
    bool found = false;
    for (const BucketMode& entry : std::span(bucketModes, bucketModeCount)) {
        if (entry.flush != flush || entry.bucket != bucket) continue;
        *mode = entry.mode;
        // There is no early return, so the last matching entry wins. Without a match the mode
        // stays as the caller set it.
        found = true;
    }
    return found;
}

// --- At a draw or a clear

constinit const u32 UlxRenderModes::kOfReasons = [] {
    u32 dirtyBits = UlxGfxDirty::kFramebuffer;  // for SurfaceRequiresPunt
    for (const BoundReasons& reasons : kBoundReasons) dirtyBits |= reasons.dirtyBits;
    return dirtyBits;
}();

UlxPuntFlags UlxRenderModes::FindPuntFlags(const UlxContext& context) {
    UlxPuntFlags used;
    for (const BoundReasons& reasons : kBoundReasons) used |= reasons.find(context);
    return used;
}

bool UlxRenderModes::IsPuntToDirectRender(const UlxContext& context) const {
    if (standard == Mode::Direct) return false;
    // A dispatch has made the access direct. It needs no multisampled images, but the draw may, so that the
    // punt has to look again. The dispatch itself may have gone with a flush since.
    if (context.buckets->params.renderMode == Mode::Direct) return true;
    // A dispatch isn't part of the bound state, so its flag is taken from what the access has
    // gathered. It isn't among the binnable ones and thus makes the draw punt as well.
    const UlxPuntFlags used = FindPuntFlags(context) | (context.buckets->params.heuristics.flags & kDispatch);
    return !Unbinnable(*context.settings, used).IsEmpty() || IsDirectForced() ||
           SurfaceRequiresPunt(*context.settings, *context.api.drawFramebuffer->renderingLayouts[0]);
}

bool UlxRenderModes::PrepareInlineClear(UlxContext* context) const {
    const UlxSettings& settings = *context->settings;
    const UlxFramebufferObject& framebuffer = *context->api.drawFramebuffer;
    // A clear runs none of the bound programs, so the framebuffer's reasons suffice. They are
    // tested before EnsureAccess, so that a clear refused here leaves the access as it is; the
    // layout is judged only after that call.
    if (standard == Mode::Direct || IsDirectForced() || framebuffer.layerCount != 0 ||
        !Unbinnable(settings, UsedByFramebuffer(*context)).IsEmpty()) {
        return false;
    }
    context->buckets->EnsureAccess();
    return !SurfaceRequiresPunt(settings, *framebuffer.renderingLayouts[0]);
}

// --- When a bucket takes the commands

UlxRenderMode UlxRenderModes::ChooseForAccess(UlxContext* context) const {
    const UlxRenderBucketParams& access = context->buckets->params;
    if (!access.framebuffer || standard == Mode::Direct) return Mode::Direct;
    const UlxRenderingLayout& layout = *access.framebuffer->renderingLayouts[0];
    const UlxPuntHeuristics& work = access.heuristics;
    // An inline clear was written for GMEM, whatever the draw before it needed.
    const bool clears = work.flags.Has(kInlineClear);
    if (access.renderMode == Mode::Direct && !clears) return Mode::Direct;
    // The invalid id leaves out WeighWork and the per-bucket settings, as the work gathered so far
    // says little about the whole bucket.
    Mode mode = DetermineFlushMode(*context, layout, work, standard, kUlxInvalidBucketId).mode;
    // So were draws with more samples a pixel than memory has, unless a punt has made images for them.
    const bool needsGmem =
        clears || access.contents.Has(UlxBucketContent::kStencilInGmem) ||
        (layout.ResolvesOnStore() && work.draws != 0 &&
         !(access.framebuffer->flags & UlxFramebufferFlag::kDirectMultisample) && !work.flags.Has(kDispatch));
    if (mode == Mode::Direct && needsGmem && layout.binning.CanBin()) mode = Mode::Binning;
    // Each group of a pass needs a stream, and maxGroups is the most that a pass has. Without the
    // streams the bins are rendered with no visibility pass.
    if (mode == Mode::HwVizBinning && context->HwAllocVizStreams(layout.binning.maxGroups) != UlxStatus::Ok)
        mode = Mode::Binning;
    return mode;
}

// --- When a flush renders the bucket

bool UlxRenderModes::CanRenderDirectly(const UlxRenderBucket& bucket) {
    // Three things tie recorded commands to bins: stencil that is in GMEM, active surfaces that
    // the store has to resolve, and an inline clear without a punted one.
    const UlxRenderingLayout& layout = *bucket.renderingLayout;
    if (bucket.contents.Has(UlxBucketContent::kStencilInGmem)) return false;
    if (bucket.ActiveSurfaces() != 0 && layout.ResolvesOnStore()) return false;
    return !bucket.heuristics.flags.Has(kInlineClear) || bucket.heuristics.flags.Has(kClearPunt);
}

// What is best, as far as the commands allow it by the way they were recorded and bucketed.
UlxFlushMode UlxRenderModes::ChooseForFlush(UlxContext* context, u32 bucketId) const {
    const UlxRenderBucket& bucket = *context->buckets->Bucket(bucketId);
    if (!bucket.framebuffer || standard == Mode::Direct) return {Mode::Direct, Reason::Default};
    const UlxRenderingLayout& layout = *bucket.renderingLayout;
    UlxFlushMode how = DetermineFlushMode(*context, layout, bucket.heuristics, bucket.renderMode, bucketId);
    if (how.mode == Mode::Direct && bucket.heuristics.draws != 0 && layout.ResolvesOnStore()) {
        UlxReportPerformance(&context->khrDebug,
                             "Punting to direct with MSAA downsample on store optimization enabled");
    }
    // Only steps that the recording allows are taken. A bucket recorded directly stays direct. A
    // direct choice becomes binning if the commands need GMEM. One recorded for plain binning
    // never gains a visibility pass, while one recorded with it can still do without.
    if (bucket.renderMode == Mode::Direct) {
        how.mode = Mode::Direct;
    } else if (how.mode == Mode::Direct ? !CanRenderDirectly(bucket) : bucket.renderMode == Mode::Binning) {
        how.mode = Mode::Binning;
    }
    return how;
}

// For commands that are about to be bucketed `bucketId` is kUlxInvalidBucketId: only what bins can't do
// counts then, not what they aren't worth.
UlxFlushMode UlxRenderModes::DetermineFlushMode(const UlxContext& context, const UlxRenderingLayout& layout,
                                                const UlxPuntHeuristics& work, UlxRenderMode mode,
                                                u32 bucketId) const {
    const UlxSettings& settings = *context.settings;
    const bool flushes = bucketId != kUlxInvalidBucketId;
    UlxFlushMode how = {forced ? forcedMode : mode, Reason::Default};

    // Shuts out the steps below, so neither a forced mode nor a per-bucket setting can bring bins
    // to a layout that has none.
    if (SurfaceRequiresPunt(settings, layout)) {
        how = {Mode::Direct, WhySurfaceRequiresPunt(layout)};
    } else if (adapts) {
        if (how.mode != Mode::Direct) {
            // Features come before work, as what can't be binned needn't be weighed. A forced mode
            // is exempt from the weighing but not from this.
            if (!Unbinnable(settings, work.flags).IsEmpty()) {
                how = {Mode::Direct, Reason::Heuristics};
            } else if (flushes && !forced) {
                how = WeighWork(context, layout, work, how.mode);
            }
        }
        // Overrules the steps before, also for work that was found better off direct.
        // ChooseForFlush still holds the result against the recording.
        if (flushes &&
            FindBucketMode(context.submit.frame, context.submit.flushInFrame, bucketId, &how.mode)) {
            how.reason = Reason::PerBucketSetting;
        }
    }
    // Catches a visibility pass however it was chosen. With a standard mode of Binning, a hint for
    // HwVizBinning ends here as Binning, as it does where the bins couldn't be grouped.
    if (how.mode == Mode::HwVizBinning && (!layout.binning.groupsFormed || standard == Mode::Binning))
        how = {Mode::Binning, Reason::InvalidHwDistribution};
    return how;
}
