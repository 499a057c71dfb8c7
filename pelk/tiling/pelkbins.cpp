// The steps of one bin: its place and scissors, its loads and stores, and what surrounds the bucket's
// commands.

#include <algorithm>

#include "blt/pelk/pelkbltlimits.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/context/pelkpreemption.h"
#include "pelk/packet/pelkdrawfields.h"
#include "pelk/packet/pelkfields.h"
#include "pelk/tiling/pelkchain.h"
#include "pelk/tiling/pelktiling.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxquery.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/util/ulxrounding.h"

namespace {

using Mode = UlxRenderMode;
using List = UlxBucketDescList;
using Kind = UlxSurfaceKind;
namespace Attachments = UlxFramebufferAttachments;
constexpr UlxCmdBufType kMain = UlxCmdBufType::Main;

// Around the cells that the rectangle touches.
UlxRect GetAlignedResolveRect(const UlxRect& rect, i32 width = kPelkResolveCellWidth,
                              i32 height = kPelkResolveCellHeight) {
    return {rect.left / width * width, rect.top / height * height, UlxAlignUp(rect.right, width),
            UlxAlignUp(rect.bottom, height)};
}

// Scissor registers hold the last pixel inside. With its corners the wrong way round, a scissor is empty.
void WriteScissor(Pm4Writer& out, u32 reg, const UlxRect& rect) {
    if (rect.IsEmpty()) return out.Regs(reg, PelkCorner::Of(1, 1), PelkCorner::Of(0, 0));
    out.Regs(reg, PelkCorner::Of(rect.left, rect.top), PelkCorner::Of(rect.right - 1, rect.bottom - 1));
}

// Transform feedback is captured once: by the visibility pass if the settings allow that, else by the first
// bin, which then has to see all primitives.
bool CapturesFeedback(const UlxSettings& settings, const UlxBinVisit& visit) {
    const bool byVisibilityPass =
        visit.mode == Mode::HwVizBinning && Mode(settings.allowTransformFeedbackBinned) == Mode::HwVizBinning;
    return visit.first && visit.bucket->heuristics.flags.Has(UlxPunt::kTransformFeedback) &&
           !byVisibilityPass;
}

// Of the pipeline statistics, geometry is counted once, and fragments in every bin.
void ConfigureRenderPassPipelineStatsQuery(PelkContext* context, const UlxBinVisit& visit, bool on) {
    if (!visit.bucket->contents.Has(UlxBucketContent::kPipelineStatsQuery)) return;
    if (visit.first && visit.mode != Mode::HwVizBinning) {
        context->HwConfigurePipelineStatsQuery(UlxStatisticsGroup::Geometry, on);
    }
    context->HwConfigurePipelineStatsQuery(UlxStatisticsGroup::Fragment, on);
}

// A bin without visible geometry needn't be loaded and stored, unless something else changes its pixels.
bool IsConditional(const UlxSettings& settings, const UlxBinVisit& visit, Kind kind, bool load) {
    // What is stored in any case has to be loaded in any case.
    if (visit.mode != Mode::HwVizBinning || !settings.conditionalBinStores ||
        (load && !settings.conditionalBinLoads))
        return false;
    const UlxRenderBucket& bucket = *visit.bucket;
    const auto [color, depthStencil] =
        bucket.renderingLayout->GetColorAndDsMasks(bucket.ChangedWithoutDraws(visit.bin.rect));
    return (kind == Kind::Color ? color : depthStencil) == 0;
}

void InsertBucketedIB2LoadStoreChain(PelkContext* context, const UlxBinVisit& visit, List list,
                                     UlxCmdBufType from, bool conditional) {
    const PelkChain::Slices slices = visit.bucket->GetBufDescList(list);
    if (slices.count == 0) return;
    PelkChain::InsertChainMarker(context, from);
    constexpr u32 kIfBinVisible = 0x10000000;
    Pm4EmitAll(context->cmdMgr, kMain, [&](Pm4Writer& out) {
        if (conditional) {
            out.Packet(Pm4Op::TestBinVisible, (PelkReg::VisibilityResults + visit.bin.group) |
                                                  PelkBinData::kTestedBit(visit.IndexInGroup()));
            out.Packet(Pm4Op::CondExecVisible, kIfBinVisible, slices.count * PelkChain::kIb2Dwords);
        }
        PelkChain::ConvertChainedBufDescToIB2Chain(context, out, slices);
    });
}

// A record of its own in one of the framebuffer's streams.
template <class Write>
void EmitBinCommands(UlxRenderBucket* bucket, UlxCmdBufType type, u32 viewPass, const Write& write) {
    UlxCmdBuf* stream = bucket->framebuffer->LoadStoreCmdBuf(type, viewPass);
    Pm4Writer counter;
    write(counter);
    Pm4Writer out(stream->GetSpace(counter.Size(), true));
    write(out);
    stream->ConfirmEntries();
}

u32 BinSizeOf(const UlxRenderingLayout& layout) {
    return PelkBinSize::Of(layout.binning.binWidth, layout.binning.binHeight);
}

// The 3D pipe stores a bin by drawing into memory with GMEM as its texture.
UlxStatus GenerateStoreBy3dPipe(PelkContext* context, UlxBltBinRequest request) {
    UlxRenderBucket* bucket = request.bucket;
    const UlxRenderingLayout& layout = *request.layout;
    const UlxCmdBufType type = request.isColor ? UlxCmdBufType::StoreColor : UlxCmdBufType::StoreDepthStencil;
    const u32 depth = layout.DepthSurface();
    const bool resolvesDepth = depth != kUlxNoSurface && (request.surfaces >> depth & 1) &&
                               layout.surfaces[depth].gmemSamples > layout.surfaces[depth].samples;
    EmitBinCommands(bucket, type, request.viewIndex, [&](Pm4Writer& out) {
        if (resolvesDepth) context->tiling->WriteLrzFlush(out, PelkLrzControl::kFastClear(true));
        context->WriteCacheInvalidate(out, context->HwGMemVirtualBaseAddress(), context->settings->gmemSize);
        // The resolve engine may have stored into this memory since it was last drawn to.
        out.Packet(Pm4Op::EventWrite, Pm4Event::ColorCacheInvalidate);
        out.Regs(PelkReg::BinSize, PelkBinSize::kDirect(true));
    });
    request.engine = UlxHwBltEngine::Pipe3D;
    const UlxStatus status = context->bltLib->StoreBin(request);
    EmitBinCommands(bucket, type, request.viewIndex, [&](Pm4Writer& out) {
        context->WriteSyncEvent(out, Pm4Event::ColorCacheFlush);
        out.Packet(Pm4Op::WaitForIdle);  // the next bin takes the place of this one in GMEM
        out.Regs(PelkReg::BinSize, BinSizeOf(layout));
    });
    return status;
}

}  // namespace

// --- The loads and stores that all bins share

UlxStatus PelkContext::HwGenerateLoadBin(const UlxBltBinRequest& request, u32* by3dPipe) {
    UlxBltBinRequest part = request;
    part.surfaces = 0;
    part.engine = UlxHwBltEngine::Resolve;
    for (u32 surface : UlxSetBits(request.surfaces)) {
        const BltLibEngine engine = bltLib->GetLoadEngine(request.layout, surface, request.viewIndex);
        if (engine == BltLibEngine::Resolve) part.surfaces |= 1u << surface;
    }
    *by3dPipe = request.surfaces & ~part.surfaces;

    const UlxCmdBufType type = request.isColor ? UlxCmdBufType::LoadColor : UlxCmdBufType::LoadDepthStencil;
    if (part.surfaces) {
        auto writeBinSize = [&](bool direct) {
            EmitBinCommands(request.bucket, type, request.viewIndex, [&](Pm4Writer& out) {
                out.Regs(PelkReg::BinSize, BinSizeOf(*request.layout) | PelkBinSize::kDirect(direct));
            });
        };
        writeBinSize(true);
        ULX_TRY(bltLib->LoadBin(part));
        writeBinSize(false);
    }
    if (*by3dPipe == 0) return UlxStatus::Ok;
    // Bins may overlap at their edges: the last one has stored pixels that its load has brought into the
    // cache.
    EmitBinCommands(request.bucket, type, request.viewIndex,
                    [&](Pm4Writer& out) { WriteCacheInvalidate(out); });
    part.surfaces = *by3dPipe;
    part.engine = UlxHwBltEngine::Pipe3D;
    return bltLib->LoadBin(part);
}

UlxStatus PelkContext::HwGenerateStoreBin(const UlxBltBinRequest& request, u32* byResolveEngine) {
    // The resolve engine would store the pixels up to its grid, which a widened region hasn't loaded.
    const bool exact = tiledRegion->IsActive() && tiling->tileWidened;
    const UlxHwBltEngine preferred =
        exact ? UlxHwBltEngine::Pipe3D : UlxHwBltEngine(settings->binStoreEngine);
    *byResolveEngine = 0;
    for (u32 surface : UlxSetBits(request.surfaces)) {
        if (bltLib->GetStoreEngine(request.layout, surface, request.viewIndex, preferred) ==
            BltLibEngine::Resolve) {
            *byResolveEngine |= 1u << surface;
        }
    }
    u32 by3dPipe = request.surfaces & ~*byResolveEngine;
    // Only the 3D pipe can enlarge a scaled bin. The resolve engine serves the others if it can do them
    // whole.
    if (request.bucket->foveation.scaledBins) {
        if (by3dPipe) {
            *byResolveEngine = 0;
            *request.clearOnStore = {};
        }
        by3dPipe = request.surfaces;
    }

    UlxBltBinRequest part = request;
    if (*byResolveEngine) {
        part.surfaces = *byResolveEngine;
        part.engine = UlxHwBltEngine::Resolve;
        ULX_TRY(bltLib->StoreBin(part));
    }
    part.surfaces = by3dPipe;
    return by3dPipe ? GenerateStoreBy3dPipe(this, part) : UlxStatus::Ok;
}

// --- One bin

void PelkContext::HwConfigureRenderPasses(UlxRenderBucket* bucket, UlxRenderMode mode) {
    WritePowerCntlRegs(kMain);
    tiling->InsertRbCcuCntl(kMain, mode != Mode::Direct, PelkTiling::CcuWrite::IfChangedAfterIdle);
    preemption->GeneratePreemptionPreamble(bucket, mode);
    preemption->InsertRenderPassCheckpoint(bucket, mode, true);
    if (bucket->clearOnStore.IsEnabled()) tiling->RequestStandardClear();
}

void PelkContext::HwConfigureStartBin(const UlxBinVisit& visit, u32 count) {
    const u32 perSubmit = submit.binsPerSubmit;
    if (perSubmit == 0 ? count > 1 : (count - 1) % perSubmit == 0) {
        preemption->InsertRenderPassCheckpoint(visit.bucket, visit.mode, count == 1);
    }
}

void PelkTiling::WriteBinScissorRegs(Pm4Writer& out, const UlxRect& rect, bool aligned) {
    WriteScissor(out, PelkReg::WindowScissor, aligned ? GetAlignedResolveRect(rect) : rect);
    WriteScissor(out, PelkReg::ResolveScissor, GetAlignedResolveRect(rect));
}

void PelkContext::HwWriteBinScissor(const UlxRect& rect, bool aligned) {
    Pm4EmitAll(cmdMgr, kMain, [&](Pm4Writer& out) { PelkTiling::WriteBinScissorRegs(out, rect, aligned); });
}

void PelkContext::HwRestoreWindowScissorForStore(const UlxBinVisit& visit) {
    HwWriteBinScissor(UlxBins::GetGmemScissorForBin(this, *visit.bucket, &visit.bin), false);
}

UlxRect PelkContext::HwGetResolveRect(const UlxRenderBucket& bucket, const UlxBinData& bin) const {
    const UlxRect rect = GetAlignedResolveRect(UlxBins::GetGmemScissorForBin(this, bucket, &bin));
    return {rect.left, rect.top, std::max(rect.right - 1, 0), std::max(rect.bottom - 1, 0)};
}

void PelkContext::HwConfigureBin(const UlxBinVisit& visit, bool withVisibility) {
    const PelkVizStreams& streams = tiling->vizStreams;
    Pm4EmitAll(cmdMgr, kMain, [&](Pm4Writer& out) {
        if (withVisibility && visit.mode == Mode::HwVizBinning && !CapturesFeedback(*settings, visit)) {
            const UlxBinGroupLayout& group = visit.Group();
            out.Packet(Pm4Op::SetVisibilityOverride, 0);
            out.Packet(Pm4Op::SetBinData,
                       PelkBinData::kBinCount(group.binsX * group.binsY) |
                           PelkBinData::kBinIndex(visit.IndexInGroup()),
                       Pm4RegisterAddress(streams.StreamAddress(visit.bin.group)),
                       Pm4Address{streams.SizeAddress(visit.bin.group)});
        }
        out.Regs(PelkReg::BinOffset, PelkCorner::Of(visit.bin.rect.left, visit.bin.rect.top));
    });
}

void PelkContext::HwLoadBin(const UlxBinVisit& visit, UlxSurfaceKind kind) {
    const bool color = kind == Kind::Color;
    InsertBucketedIB2LoadStoreChain(this, visit, color ? List::LoadColor : List::LoadDepthStencil,
                                    color ? UlxCmdBufType::LoadColor : UlxCmdBufType::LoadDepthStencil,
                                    IsConditional(*settings, visit, kind, true));
}

void PelkContext::HwStoreBin(const UlxBinVisit& visit, UlxSurfaceKind kind) {
    const bool color = kind == Kind::Color;
    const bool unscaled =
        !visit.bin.IsScaled() && visit.bucket->GetBufDescList(List::FoveatedStore).Count() != 0;
    const List list = !color ? List::StoreDepthStencil : unscaled ? List::FoveatedStore : List::StoreColor;
    InsertBucketedIB2LoadStoreChain(this, visit, list,
                                    color ? UlxCmdBufType::StoreColor : UlxCmdBufType::StoreDepthStencil,
                                    IsConditional(*settings, visit, kind, false));
}

void PelkContext::HwConfigurePreRenderPass(const UlxBinVisit& visit) {
    UlxRenderBucket* bucket = visit.bucket;
    // The preamble of what comes first in the bucket has the last word.
    const bool dispatchFirst = bucket->contents.Has(UlxBucketContent::kDispatchFirst);
    const bool draws = bucket->heuristics.draws != 0;
    if (draws && dispatchFirst) PelkChain::InsertBucketedIB2Chain(this, bucket, List::RenderPreamble);
    if (bucket->heuristics.dispatches != 0) {
        Pm4EmitRegs(cmdMgr, kMain, PelkReg::ShaderStateUpdate, PelkShaderStateUpdate::kCompute);
        PelkChain::InsertBucketedIB2Chain(this, bucket, List::ComputePreamble);
    }
    if (draws && !dispatchFirst) PelkChain::InsertBucketedIB2Chain(this, bucket, List::RenderPreamble);

    const bool captures = CapturesFeedback(*settings, visit);
    Pm4EmitRegs(cmdMgr, kMain, PelkReg::StreamOutOverride, !captures);
    Pm4Emit(cmdMgr, kMain, Pm4Op::SetVisibilityOverride, visit.mode != Mode::HwVizBinning || captures);
    ConfigureRenderPassPipelineStatsQuery(this, visit, true);
}

void PelkContext::HwConfigurePostRenderPass(const UlxBinVisit& visit) {
    if (stateBuffer) WriteSetDrawStateGroupInfo(kMain, {&kPm4DrawStateDisableAll, 1});
    ConfigureRenderPassPipelineStatsQuery(this, visit, false);
    if (settings->preDrawMarker) Pm4Emit(cmdMgr, kMain, Pm4Op::SkipIb2EnableLocal, 0);
}

void PelkContext::HwEnableStandardClearForNextBin() {
    tiling->RequestStandardClear();
}

// --- The application's tiled region

void PelkContext::HwCheckTileRect() {
    UlxFramebufferObject* framebuffer = api.drawFramebuffer;
    tiling->tileWidened = !framebuffer->attached;
    if (tiling->tileWidened) return;
    buckets->EnsureAccess();
    const UlxRenderingLayout& layout = *framebuffer->renderingLayouts[0];
    const UlxRect tile = tiledRegion->TileInMemory(*framebuffer, layout);
    tiling->tileAligned = GetAlignedResolveRect(tile) == tile;
    if (tiling->tileAligned) return;

    // The pixels between the tile and the grid are either kept from the stores, or loaded for them. That
    // holds for the whole region: clears that are widened to the grid may wait for their stores.
    tiling->tileWidened =
        tiledRegion->BeganEmpty() && settings->tileRectWidenUnaligned && layout.samples == 1;
    if (!tiling->tileWidened) tiledRegion->preservedAtStart = Attachments::kAll;
}

bool PelkContext::HwCanAllowPartialResolveClears(UlxRect* rect) const {
    if (!tiling->tileWidened || !settings->partialResolveClears || settings->debugClearAlways) {
        return tiling->tileAligned && settings->partialResolveClearAligned;
    }
    const UlxRect area = api.drawFramebuffer->Area();
    const bool sideways = UlxIsSideways(api.drawFramebuffer->RotationAngle());
    *rect = sideways ? GetAlignedResolveRect(*rect, kPelkResolveCellHeight, kPelkResolveCellWidth)
                     : GetAlignedResolveRect(*rect);
    UlxClampRect(rect, area.right, area.bottom);
    return true;
}
