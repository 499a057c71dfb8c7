// The commands that load a bin into GMEM before it is rendered, and store it afterwards. They are written
// once for a bucket, into streams of its framebuffer, and run for every bin.

#include <optional>

#include "blt/bltformat.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxflushengine.h"
#include "ulx/tiling/ulxrenderbucket.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/transfer/ulxbltstream.h"
#include "ulx/util/ulxdebug.h"

namespace {

// Writes the commands that move a bucket's surfaces between memory and GMEM, and answers which
// engine would do it. LoadBin and StoreBin each make a BinWriter, whose Run walks the requested
// surfaces and hands them to Load or Store. Both describe the two sides with the same helper, ask
// the device which engines can do the work, choose one, and write static setup, setup and command
// to the stream, in that order. A store may also clear its surface for the next bin, and that
// promise is withdrawn from the request's shared clear info when it can't be kept.
constexpr u32 kMaxLoadBytesPerPixel = 16;

// Depth is tested first, so a surface that holds both depth and stencil counts as depth. A stencil
// surface of its own is the stencil buffer only if its format is planar or S8_UINT. A packed
// format bound for stencil alone still goes as the depth buffer. Colour surfaces use their
// attachment number.
u32 GetBufferIndex(const UlxRenderingLayout& layout, u32 surface) {
    if (surface == layout.DepthSurface()) return kBltDepthBuffer;
    if (surface == layout.StencilSurface()) {
        const _ZEBPIXELFORMAT format = layout.surfaces[surface].format;
        return BltIsPlanarDepth(format) || format == ZEB_PIXELFORMAT_S8_UINT ? kBltStencilBuffer
                                                                             : kBltDepthBuffer;
    }
    return u32(layout.surfaces[surface].attachment);
}

// `memory` may be null for a request that only asks for engines.
void SetupExecLoadStoreSurfaceArgs(const UlxContext* context, const UlxRenderingLayout& layout, u32 surface,
                                   u32 view, const UlxGfxMem* memory, BltSurface* inMemory,
                                   BltSurface* inGmem) {
    const UlxRenderSurfaceDesc& desc = layout.surfaces[surface];
    BltSurface& image = *inMemory = {.width = layout.width,
                                     .height = layout.height,
                                     .planeWidth = desc.planeWidth,
                                     .planeHeight = desc.planeHeight,
                                     .numSamples = desc.samples,
                                     .format = desc.format,
                                     .tileMode = desc.tileMode};
    // Views lie layerSize apart: with a layerSize of 0x10000, view 2 begins 0x20000 after the
    // start. Without memory the addresses are mere offsets, which must not reach a command.
    const u64 base = (memory ? memory->GpuAddress() : 0) + view * desc.layerSize;
    // The format in GMEM decides how many planes are described, even where the format in memory
    // differs.
    for (u32 i = 0; i < UlxPixelInfo(desc.gmemFormat).planes; ++i) {
        image.plane[i] = {.gpuAddress = base + desc.planes[i].offset, .pitch = desc.planes[i].pitch};
    }
    image.plane[0].slicePitch = desc.layerSize;
    // This gets the finished image, so it has to stay after the plane loop, which would overwrite
    // what it changes there.
    context->HwSetupSurfaceFromRenderLayout(surface, &layout, &image);
    *inGmem = UlxBltLib::SetupGmemSurface(layout, surface, view);
}

// The engine is left for the caller to choose, as the device has to see both surfaces first.
BltExecLoad LoadOf(const UlxContext* context, const UlxRenderingLayout& layout, u32 surface, u32 view,
                   const UlxGfxMem* memory) {
    BltExecLoad load = {.bufferKind = GetBufferIndex(layout, surface)};
    SetupExecLoadStoreSurfaceArgs(context, layout, surface, view, memory, &load.srcSurface, &load.dstSurface);
    return load;
}

// The mirror of LoadOf: GMEM is the source here and memory the destination. The memory is the
// layout's own, as a store has no other place to go.
BltExecStore StoreOf(const UlxContext* context, const UlxRenderingLayout& layout, u32 surface, u32 view) {
    BltExecStore store = {.bufferKind = GetBufferIndex(layout, surface)};
    SetupExecLoadStoreSurfaceArgs(context, layout, surface, view, layout.surfaces[surface].memory,
                                  &store.dstSurface, &store.srcSurface);
    return store;
}

UlxStatus ToUlxStatus(BltStatus status) {
    return status == BltStatus::Ok ? UlxStatus::Ok : UlxStatus::Failed;
}

// What loads and stores have in common.
class BinWriter {
public:
    // The members are initialised in the order of their declaration, and the later ones use the
    // earlier: cmdBuf needs bucket, and stream needs cmdBuf. With multi-layer framebuffers every
    // view writes to the command buffer of view 0. The request is kept by reference and must
    // outlive the writer.
    BinWriter(UlxContext* context, const UlxBltBinRequest& request, UlxCmdBufType type)
        : context(context),
          device(context->bltLib->Device()),
          request(request),
          bucket(*request.bucket),
          layout(*request.layout),
          cmdBuf(bucket.framebuffer->LoadStoreCmdBuf(
              type, context->settings->multiLayerFramebuffers ? 0 : request.viewIndex)),
          stream(context, type, cmdBuf) {}

    // Calls write(surface) for the surfaces that have memory, the last first, until one fails.
    template <class Write>
    UlxStatus Run(UlxBltType type, const Write& write) {
        // The constructor can't report a missing command buffer, so it is caught here, before
        // anything is written.
        if (!cmdBuf) return UlxStatus::Failed;
        context->HwPreBlt(stream.Type());
        UlxStatus status = UlxStatus::Ok;
        // The index is tested before it is decremented, so three surfaces are visited as 2, 1, 0,
        // and a count of zero ends at once.
        for (u32 surface = layout.surfaceCount; surface-- > 0 && status == UlxStatus::Ok;) {
            // Bit n of the mask stands for surface n: a mask of 5 picks surfaces 2 and 0.
            if (!(request.surfaces >> surface & 1)) continue;
            // A deferred surface may have no memory until this call, so the test for memory must
            // follow it. A surface still without memory is skipped, which isn't a failure.
            status = AllocateIfDeferred(surface);
            if (status == UlxStatus::Ok && layout.surfaces[surface].memory) status = write(surface);
        }
        // Runs after a failure too, so that what HwPreBlt began is ended in either case.
        context->bltLib->FinishBlt(type, &stream, &bucket);
        return status;
    }

    UlxStatus Load(u32 surface);
    UlxStatus Store(u32 surface);

private:
    UlxStatus AllocateIfDeferred(u32 surface);
    BltStatus SwitchEngine(BltLibEngine engine);
    UlxGfxMem* LoadSource(u32 surface) const;
    void LinkClear(u32 surface, BltExecStore* store);
    void SettleClear(bool canClear, BltExecStore* store);

    UlxContext* const context;
    BltDevice* const device;
    const UlxBltBinRequest& request;
    UlxRenderBucket& bucket;
    const UlxRenderingLayout& layout;
    UlxCmdBuf* const cmdBuf;
    UlxBltStream stream;

    // Empty until the first surface is written, so that one always gets the static setup of its
    // engine.
    std::optional<BltLibEngine> lastEngine;
    // The store holds pointers to these two clears. They are members because they must outlast
    // LinkClear and stay valid until the store is written. The next surface overwrites them.
    BltExecColorFill colorClear;
    BltExecDepthFill depthClear;
};

UlxStatus BinWriter::AllocateIfDeferred(u32 surface) {
    if (!layout.surfaces[surface].deferred) return UlxStatus::Ok;
    const auto point = surface == layout.DepthSurface() ? UlxFramebufferAttachmentType::Depth
                                                        : UlxFramebufferAttachmentType::Stencil;
    return UlxFlushEngine::AllocateAndUpdateDeferredDepthStencil(context, point, &bucket);
}

// Surfaces in a row that use the same engine share one static setup. The engine is noted before
// the write succeeds, which does no harm, as a failure here ends the whole run.
BltStatus BinWriter::SwitchEngine(BltLibEngine engine) {
    if (lastEngine == engine) return BltStatus::Ok;
    lastEngine = engine;
    return stream.WriteStaticSetupFor(engine, true);
}

// A window that preserves its contents has them in the buffer that was presented last.
UlxGfxMem* BinWriter::LoadSource(u32 surface) const {
    // Only the surface of colour slot 0 can come from the earlier buffer; the others load from
    // their own memory.
    if (!bucket.transfers.loadsPreservedContents || surface != layout.surfaceForSlot[0])
        return layout.surfaces[surface].memory;
    const UlxResource* earlier = context->backBuffers->PreserveSource(UlxSurfaceSide::Draw);
    return earlier ? earlier->GfxMem(0) : nullptr;
}

UlxStatus BinWriter::Load(u32 surface) {
    const UlxRenderSurfaceDesc& desc = layout.surfaces[surface];
    // The larger of both sizes counts: 8 bytes in memory and 32 in GMEM fail, while exactly 16
    // pass.
    if (std::max(desc.bytesPerPixel, desc.gmemBytesPerPixel) > kMaxLoadBytesPerPixel)
        return UlxStatus::Failed;
    UlxGfxMem* memory = LoadSource(surface);
    // Without an earlier buffer there is nothing to preserve, so the load is left out and the bin
    // still counts as loaded.
    if (!memory) return UlxStatus::Ok;
    context->cmdMgr->GfxMemConfirmed(memory, UlxAccessType::Read);

    BltExecLoad load = LoadOf(context, layout, surface, request.viewIndex, memory);
    UlxBltEngineList list;
    list.count = device->GetEngineSupportLoad(list.engines, load);
    if (list.count == 0) return UlxStatus::Failed;
    load.engine = list.Choose(u32(request.engine));
    ULX_TRY(ToUlxStatus(SwitchEngine(load.engine)));
    ULX_TRY(ToUlxStatus(stream.Write(BltSetupLoad{desc.samples, load.engine})));
    return ToUlxStatus(stream.Write(load));
}

// Asks the store to clear the surface for the next bin, if the bucket begins with such a clear.
void BinWriter::LinkClear(u32 surface, BltExecStore* store) {
    // Every store needs this info, even one without a clear, as it is read here without a test for
    // null.
    const UlxClearOnStoreInfo& info = *request.clearOnStore;
    const UlxRenderSurfaceDesc& desc = layout.surfaces[surface];
    // The masks name attachments, so they are turned into masks of surfaces before the surface's
    // bit is tested. The colours stay indexed by attachment.
    if (layout.ConvertSurfacesMask(info.colorMask) >> surface & 1) {
        const UlxBltColorFill& color = info.colors[u32(desc.attachment)];
        // The store packs the colour for the format that it reads, so it can't leave the sRGB curve out.
        if (!color.srgbWrite && UlxPixelInfo(desc.gmemFormat).IsSrgb())
            return request.clearOnStore->DropColor();
        colorClear = UlxBltLib::DescribeColorFill(color, desc.format);
        colorClear.wholeSurface = true;
        colorClear.gmemSurface = store->srcSurface;
        store->colorClear = &colorClear;
    } else if (layout.ConvertSurfacesMask(info.depthStencilMask) >> surface & 1) {
        // Depth and stencil may be surfaces of their own.
        UlxBltDepthFill part = info.depthStencil;
        // Each surface clears only its own part. With separate surfaces, the depth store keeps
        // clearDepth and loses clearStencil, and the stencil store the reverse. A shared surface
        // keeps both.
        part.clearDepth &= surface == layout.DepthSurface();
        part.clearStencil &= surface == layout.StencilSurface();
        depthClear = context->bltLib->DescribeDepthFill(part, desc.format);
        depthClear.wholeSurface = true;
        // Leaving here, as with the colour above, skips the pointer and the flag, so the store
        // goes ahead without a clear.
        if (!UlxBltLib::SetupGmemDepthSurfaces(layout, request.viewIndex, &depthClear))
            return request.clearOnStore->DropDepthStencil();
        store->depthClear = &depthClear;
    }
    store->clearOnStore = store->colorClear || store->depthClear;
}

// If a store can't clear its surface, the next bin would begin with the pixels of this one. So the bucket
// takes its clear back from the stores, and every bin runs it by itself.
void BinWriter::SettleClear(bool canClear, BltExecStore* store) {
    if (!store->clearOnStore || (canClear && store->engine == BltLibEngine::Resolve)) return;
    // A foveated bucket has a second store for its scaled bins, which don't count on it.
    const bool isForScaledBins = bucket.foveation.scaledBins && request.engine != UlxHwBltEngine::Resolve;
    if (store->colorClear && !isForScaledBins) request.clearOnStore->DropColor();
    if (store->depthClear && !isForScaledBins) request.clearOnStore->DropDepthStencil();
    store->clearOnStore = false;
    store->colorClear = nullptr;
    store->depthClear = nullptr;
}

UlxStatus BinWriter::Store(u32 surface) {
    bucket.framebuffer->HwWritePreStoreSetup(&layout, surface);
    BltExecStore store = StoreOf(context, layout, surface, request.viewIndex);
    // The clear has to be linked before the device is asked, since canClear is the answer for this
    // very store. It can be settled only once the engine is chosen, because no engine but Resolve
    // keeps it.
    LinkClear(surface, &store);
    UlxBltEngineList list;
    bool canClear;
    list.count = device->GetEngineSupportStore(list.engines, store, &canClear);
    if (list.count == 0) return UlxStatus::Failed;
    store.engine = list.Choose(u32(request.engine));
    SettleClear(canClear, &store);
    if (store.engine != BltLibEngine::Resolve) {
        // The resolve engine counts from the start of GMEM. The others reach it at its place among the
        // addresses of memory.
        for (BltSurfacePlane& plane : store.srcSurface.plane)
            plane.gpuAddress += context->HwGMemVirtualBaseAddress();
    }

    // The sample counts of both sides are given, as they may differ: 4 in GMEM and 1 in memory,
    // for example.
    const BltSetupStore setup = {store.srcSurface.numSamples, store.dstSurface.numSamples,
                                 store.dstSurface.format, store.engine};
    ULX_TRY(ToUlxStatus(SwitchEngine(store.engine)));
    ULX_TRY(ToUlxStatus(stream.Write(setup)));
    // The patch points are set up before the store is written, which refers to them, and processed
    // afterwards, even if the write failed. They live on the stack, so the pointer in the store is
    // good only within this call.
    BltPatchData patches;
    ULX_TRY(context->HwSetupStorePatchPoints(&bucket, store.engine, &patches));
    store.patchData = &patches;
    const BltStatus status = stream.Write(store);
    context->HwProcessStorePatchPoints(&bucket, &patches, cmdBuf);
    return ToUlxStatus(status);
}

}  // namespace

UlxStatus UlxBltLib::LoadBin(const UlxBltBinRequest& request) {
    const UlxDbgTraceEntryPointAuto trace("LoadBin", kUlxTraceRendering);
    BinWriter writer(context, request,
                     request.isColor ? UlxCmdBufType::LoadColor : UlxCmdBufType::LoadDepthStencil);
    return writer.Run(request.isColor ? UlxBltType::LoadColor : UlxBltType::LoadDepthStencil,
                      [&](u32 surface) { return writer.Load(surface); });
}

UlxStatus UlxBltLib::StoreBin(const UlxBltBinRequest& request) {
    const UlxDbgTraceEntryPointAuto trace("StoreBin", kUlxTraceRendering);
    // A foveated bucket is stored twice. The request for the Resolve engine serves the unscaled
    // bins, and its colour goes into a stream of its own, apart from the store for the scaled
    // ones.
    const bool isForUnscaledBins =
        request.bucket->foveation.scaledBins && request.engine == UlxHwBltEngine::Resolve;
    const UlxCmdBufType colorType =
        isForUnscaledBins ? UlxCmdBufType::FoveatedStore : UlxCmdBufType::StoreColor;
    BinWriter writer(context, request, request.isColor ? colorType : UlxCmdBufType::StoreDepthStencil);
    const UlxStatus status =
        writer.Run(request.isColor ? UlxBltType::StoreColor : UlxBltType::StoreDepthStencil,
                   [&](u32 surface) { return writer.Store(surface); });
    // After a failure no clear may be left to the stores, so the caller's info is emptied, for
    // colour and depth alike.
    if (status != UlxStatus::Ok) *request.clearOnStore = {};
    return status;
}

// Writes nothing. It goes by the engine in the settings, where Load goes by the one in the
// request, and answers Pipe3D if no engine fits, where Load would fail.
BltLibEngine UlxBltLib::GetLoadEngine(const UlxRenderingLayout* layout, u32 surface, u32 viewIndex) {
    BltExecLoad load = LoadOf(context, *layout, surface, viewIndex, layout->surfaces[surface].memory);
    UlxBltEngineList list;
    list.count = device->GetEngineSupportLoad(list.engines, load);
    return list.count ? list.Choose(context->settings->binLoadEngine) : BltLibEngine::Pipe3D;
}

BltLibEngine UlxBltLib::GetStoreEngine(const UlxRenderingLayout* layout, u32 surface, u32 viewIndex,
                                       UlxHwBltEngine preferred) {
    BltExecStore store = StoreOf(context, *layout, surface, viewIndex);
    UlxBltEngineList list;
    // No clear is linked to this store, so there is no answer about one to ask for.
    list.count = device->GetEngineSupportStore(list.engines, store, nullptr);
    return list.count ? list.Choose(u32(preferred)) : BltLibEngine::Pipe3D;
}

// The addresses are offsets from the start of GMEM; Store adds the base for the engines that need
// it.
BltSurface UlxBltLib::SetupGmemSurface(const UlxRenderingLayout& layout, u32 surface, u32 viewIndex) {
    const UlxRenderSurfaceDesc& desc = layout.surfaces[surface];
    const UlxBinningLayout& bins = layout.binning;
    BltSurface image = {.width = bins.binWidth,
                        .height = bins.binHeight,
                        .planeWidth = bins.binWidth,
                        .planeHeight = bins.binHeight,
                        .numSamples = desc.gmemSamples,
                        .format = desc.gmemFormat,
                        .inTileMemory = true};
    // With a single view in GMEM, all views use the same place. Otherwise they follow each other:
    // a plane at 0x20000 with a size of 0x8000 has view 1 at 0x28000.
    const u32 view = desc.gmemViews > 1 ? viewIndex : 0;
    for (u32 i = 0; i < UlxPixelInfo(desc.gmemFormat).planes; ++i) {
        const UlxRenderSurfaceDesc::GmemPlane& plane = desc.gmemPlanes[i];
        image.plane[i] = {
            .gpuAddress = plane.offset + view * plane.size, .pitch = plane.pitch, .slicePitch = plane.size};
    }
    return image;
}

bool UlxBltLib::SetupGmemDepthSurfaces(const UlxRenderingLayout& layout, u32 viewIndex,
                                       BltExecDepthFill* fill) {
    // A clear of stencil alone takes the stencil surface as its main one. If a surface that is
    // needed doesn't exist, the result is false and the fill is left untouched.
    const u32 stencil = layout.StencilSurface(), first = fill->clearDepth ? layout.DepthSurface() : stencil;
    if (first == kUlxNoSurface || (fill->separateStencil && stencil == kUlxNoSurface)) return false;
    fill->gmemDepthSurface = SetupGmemSurface(layout, first, viewIndex);
    // The X8 format has no stencil to write, so the same 32 bits are described as D24S8 for the
    // clear to reach it.
    if (fill->clearStencil && fill->gmemDepthSurface.format == ZEB_PIXELFORMAT_D24_UNORM_X8) {
        fill->gmemDepthSurface.format = ZEB_PIXELFORMAT_D24_UNORM_S8_UINT;
    }
    if (fill->separateStencil) fill->gmemStencilSurface = SetupGmemSurface(layout, stencil, viewIndex);
    return true;
}
