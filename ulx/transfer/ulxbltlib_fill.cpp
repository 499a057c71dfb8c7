// Fills of colour, depth and stencil images.

#include <algorithm>

#include "blt/bltformat.h"
#include "blt/bltrects.h"
#include "log/scope/ulxgpuscope.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/transfer/ulxbltgeometry.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/transfer/ulxbltstream.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxrounding.h"
#include "ulx/util/ulxthreads.h"

namespace {

// The image of a part in memory. `rect` is turned to what it is there.
template <class Part>
BltSurface SurfaceOf(const UlxBltLib& lib, const UlxBltFill& fill, const Part& part, bool linearView,
                     UlxRect* rect) {
    // The rectangle passes through two calls that may change it, first for the place in memory and
    // then for the top-down order. Callers must therefore hand in a copy of their own and use it
    // together with this surface.
    const UlxBltSurfaceChoice choice = {.slot = part.subResource,
                                        .layer = part.layer,
                                        .allPlanes = true,
                                        .bottomUp = fill.bottomUp,
                                        .linearView = linearView};
    BltSurface surface;
    lib.SetupBltSurface(&surface, part.resource, choice, *part.format, rect);
    BltMakeTopDown(&surface, rect);
    return surface;
}

// The device's records for the memory alone. Their rectangle is `rect`, which comes in the fill's terms.
BltExecColorFill ColorFillOf(const UlxBltLib& lib, const UlxBltFill& fill, const UlxBltColorFill& color,
                             UlxRect* rect) {
    // The record keeps a pointer to `rect`, not a copy. The rectangle must outlive it, and a later
    // change to the rectangle, such as the one by AlignToBinDimensions, changes the fill.
    BltExecColorFill exec = UlxBltLib::DescribeColorFill(color, color.format->pixelFormat);
    // Without srgbWrite the surface is viewed as linear, so the colour is stored without the sRGB
    // encoding.
    exec.dstSurface = SurfaceOf(lib, fill, color, !color.srgbWrite, rect);
    exec.rects = {rect, 1};
    return exec;
}

// Like ColorFillOf, it keeps a pointer to `rect`. The stencil surface is filled in only when the
// stencil has to be cleared as a surface of its own.
BltExecDepthFill DepthFillOf(const UlxBltLib& lib, const UlxBltFill& fill, const UlxBltDepthFill& depth,
                             UlxRect* rect) {
    BltExecDepthFill exec = lib.DescribeDepthFill(depth, depth.format->pixelFormat);
    exec.depthSurface = SurfaceOf(lib, fill, depth, false, rect);
    exec.rects = {rect, 1};
    // DescribeDepthFill can ask for a stencil clear on a format that has only unused bits there.
    // The format with stencil covers the same 32 bits and lets the fill write all of them.
    if (exec.clearStencil && exec.depthSurface.format == ZEB_PIXELFORMAT_D24_UNORM_X8) {
        exec.depthSurface.format = ZEB_PIXELFORMAT_D24_UNORM_S8_UINT;
    }
    if (exec.separateStencil) {
        const bool isPlanar = BltIsPlanarDepth(exec.depthSurface.format);
        // Planar formats keep the stencil in a plane of its own, which is derived from the depth
        // surface. Otherwise the image is stencil alone, and the surface set up above already
        // describes it.
        exec.stencilSurface =
            isPlanar ? UlxBltLib::SetupSeperateStencilSurface(exec.depthSurface) : exec.depthSurface;
    }
    return exec;
}

template <class Part>
void LogClear(UlxContext* context, const char* what, const UlxBltFill& fill, const Part& part, bool onGpu,
              BltLibEngine engine) {
    const UlxBinLogRegion region = {
        {part.resource, part.resource->memoryType}, part.subResource, fill.rect, fill.bottomUp};
    context->binLog.Clear(what, region, onGpu, onGpu && fill.isInline, engine);
}

// Lets a fill that reaches the right or the lower edge go on to the end of the bins there, as the clear of a
// store does. Returns false, with nothing changed, when the surface would get too large.
bool AlignToBinDimensions(const UlxBinningLayout& bins, u32 maxSize,
                          std::initializer_list<BltSurface*> surfaces, UlxRect* rect) {
    // The first surface sets the size for all, so the list must not be empty. With bins 256 wide,
    // a width of 1900 becomes 2048. A rectangle that ends at 1900 is moved on to 2048, while one
    // that ends at 1000 stays, though the surface is widened in both cases.
    const BltSurface& first = **surfaces.begin();
    const u32 width = UlxAlignUp(first.width, bins.binWidth),
              height = UlxAlignUp(first.height, bins.binHeight);
    if (std::max(width, height) > maxSize) return false;
    if (rect->right == i32(first.width)) rect->right = i32(width);
    if (rect->bottom == i32(first.height)) rect->bottom = i32(height);
    for (BltSurface* surface : surfaces) {
        surface->width = width;
        surface->height = height;
    }
    return true;
}

// Whether the fill is part of a pass that renders to the image, and so has prepared it. If the image moved
// now, or what has to follow others were copied, the pass would end between the fills of a clear.
template <class Part>
bool IsRenderedTo(const UlxBltFill& fill, const Part& part) {
    // An inline fill whose image has no memory yet doesn't count as rendered to, so that the
    // memory still gets prepared.
    return fill.isInline && part.resource->GfxMem(part.subResource);
}

// Another context may have made the image smaller since the clear began. The CPU clears what is left of it.
template <class Part>
bool StaysInside(const UlxBltFill& fill, const Part& part) {
    // A missing image gives an empty box. Its depth is 0, so no layer is below it and the answer
    // is false.
    const UlxSubResource* image = part.resource->SubResource(part.subResource);
    const UlxBox all = image ? image->WholeBox() : UlxBox{};
    return part.layer < u32(all.z1) && fill.rect.right <= all.x1 && fill.rect.bottom <= all.y1;
}

// One fill on the GPU. Nothing is written unless there are engines for all of its parts.
class GpuFill {
public:
    // A resolve rectangle that isn't empty replaces the fill's own for both parts. mayLeaveEdges
    // is declared before colorRect, and colorRect before depthRect, because each is initialised
    // from the one before.
    GpuFill(UlxContext* context, const UlxBltFill& fill, const UlxBltColorFill* color,
            const UlxBltDepthFill* depth)
        : context(context),
          lib(*context->bltLib),
          fill(fill),
          color(color),
          depth(depth),
          inGmem(fill.isInline && !fill.clearPunt),
          mayLeaveEdges(fill.resolveRect != UlxRect{}),
          colorRect(mayLeaveEdges ? fill.resolveRect : fill.rect),
          depthRect(colorRect) {}

    // Sets the statuses of its parts, if it succeeds.
    void FillHw(bool clearOnStore, UlxBltFillResult* result);

private:
    // FillHw calls this first, then the Plan methods, then Log and Write. The later ones use the
    // memory and the engines that the earlier ones settled.
    UlxStatus PrepareMemory();
    bool IsDepthMemoryDeferred() const;
    bool WantsStencilClearedToo() const;
    bool PlanColor();
    bool PlanColorAsDepth();
    bool PlanDepth();
    bool ChooseDepthEngine();
    bool Uses(BltLibEngine engine) const;
    void Log() const;
    BltStatus Write(UlxBltStream* stream, UlxBltType type);

    UlxContext* const context;
    UlxBltLib& lib;
    const UlxBltFill& fill;
    const UlxBltColorFill* const color;
    const UlxBltDepthFill* const depth;
    const bool inGmem;
    const bool mayLeaveEdges;

    // `plan` points to the two records below, and those point to the two rectangles, all inside
    // this object. It must not be copied or moved once planning has begun.
    BltExecFill plan;
    BltExecColorFill colorExec;
    BltExecDepthFill depthExec;
    UlxRect colorRect;
    UlxRect depthRect;
    // Stays true only while each engine list that was asked for contains the resolve engine. One
    // list without it is enough to rule out the aligned clear.
    bool resolveEngineOffered = true;
};

// Only a depth image of the default framebuffer that has no memory yet qualifies, and only for a
// fill in tile memory. The fill can then go ahead without memory behind the image.
bool GpuFill::IsDepthMemoryDeferred() const {
    return inGmem && context->settings->trackDepthStencilUse &&
           !depth->resource->GfxMem(depth->subResource) && depth->framebuffer &&
           depth->framebuffer->IsDefault();
}

UlxStatus GpuFill::PrepareMemory() {
    const auto prepare = [this](const auto& part) {
        // Images that the current pass renders to are left alone here. The others are made ready
        // for writing, which may give them new memory.
        if (!IsRenderedTo(fill, part)) ULX_TRY(part.resource->PrepareWriteAccess(context, part.subResource));
        // Outside tile memory the fill must still fit the image. A failure makes FillHw give up
        // before anything is written, and Fill turns to the CPU.
        return inGmem || StaysInside(fill, part) ? UlxStatus::Ok : UlxStatus::Failed;
    };
    if (color) ULX_TRY(prepare(*color));
    if (!depth) return UlxStatus::Ok;
    UlxResource* resource = depth->resource;
    // This has to be tested before prepare, which would ask for write access to an image that has
    // no memory.
    if (IsDepthMemoryDeferred()) {
        resource->state |= UlxResourceState::kMemoryDeferred;
        return UlxStatus::Ok;
    }
    ULX_TRY(prepare(*depth));

    UlxFramebufferObject* framebuffer = depth->framebuffer;
    const UlxRenderingLayout* layout = framebuffer ? framebuffer->renderingLayouts[0] : nullptr;
    if (!layout || !layout->valid) return UlxStatus::Ok;
    // Only one surface of the layout is looked up: that of depth if depth is cleared, otherwise
    // that of stencil. If it was marked deferred, the layout now learns of the memory that prepare
    // has provided.
    const u32 surface = depth->clearDepth ? layout->DepthSurface() : layout->StencilSurface();
    if (surface != kUlxNoSurface && layout->surfaces[surface].deferred) {
        framebuffer->UpdateRenderingLayoutWithGfxMem(nullptr, surface, *resource);
    }
    return UlxStatus::Ok;
}

// Describes the colour fill and finds an engine for it. False means that this fill can't run on
// the GPU, and then the depth part isn't filled there either.
bool GpuFill::PlanColor() {
    colorExec = ColorFillOf(lib, fill, *color, &colorRect);
    colorExec.wholeSurface = inGmem;
    colorExec.mayLeaveEdges = mayLeaveEdges;
    if (inGmem) {
        const u32 surface = fill.layout->surfaceForSlot[color->drawBuffer];
        // The draw buffer may have no surface in the layout of this pass, and then there is
        // nothing in tile memory to clear.
        if (surface == kUlxNoSurface) return false;
        colorExec.gmemSurface = UlxBltLib::SetupGmemSurface(*fill.layout, surface, fill.view);
        if (!color->srgbWrite) colorExec.gmemSurface.format = BltLinearTwin(colorExec.gmemSurface.format);
        // Tried only when there is no depth part, because the depth record and plan.depth are
        // needed for the colour. On success plan.color stays null. On failure plan.depth stays
        // null, and the colour engines are asked as usual.
        if (!depth && lib.CanUseColorViaDepth(*color) && PlanColorAsDepth()) return true;
    }

    UlxBltEngineList list;
    list.count = lib.Device()->GetEngineSupportColorFill(list.engines, colorExec);
    if (list.count == 0) return false;
    // The setting is passed as a preference, but the choice is made from the engines that support
    // this very fill.
    colorExec.engine = list.Choose(context->settings->bltColorFillEngine);
    resolveEngineOffered &= list.Has(BltLibEngine::Resolve);
    plan.color = &colorExec;
    return true;
}

// Lets a colour clear run as a depth clear by giving both surfaces a depth format of the same
// size. This works because CanUseColorViaDepth admits only zero, and zero has all bits clear in
// D16_UNORM and D32_FLOAT alike.
bool GpuFill::PlanColorAsDepth() {
    const u32 size = UlxElementSize(colorExec.gmemSurface.format);
    // An element must be as large in tile memory as in the image, since one depth format is set
    // for both. If they were 4 and 2 bytes, no single choice would fit, and the ordinary colour
    // fill is used.
    if (size != UlxElementSize(colorExec.dstSurface.format)) return false;
    depthRect = colorRect;
    depthExec = {.wholeSurface = true,
                 .mayLeaveEdges = mayLeaveEdges,
                 .clearDepth = true,
                 .depthSurface = colorExec.dstSurface,
                 .gmemDepthSurface = colorExec.gmemSurface,
                 .rects = {&depthRect, 1}};
    depthExec.depthSurface.format = depthExec.gmemDepthSurface.format =
        size == 2 ? ZEB_PIXELFORMAT_D16_UNORM : ZEB_PIXELFORMAT_D32_FLOAT;
    return ChooseDepthEngine();
}

// Depth and stencil share their pixels, and whole pixels are cleared faster than a part of each. A window's
// stencil is undefined from the swap on until somebody writes it, so until then it may be cleared along.
bool GpuFill::WantsStencilClearedToo() const {
    // Both uses in the frame count against it: a stencil that was cleared or drawn since the swap
    // holds values that must survive. The same goes for contents that a setting preserves across
    // swaps.
    const UlxSettings& settings = *context->settings;
    return settings.clearStencilWithDepth && !settings.preserveDepthStencilAcrossSwaps &&
           !depth->clearStencil && depth->format->pixelFormat == ZEB_PIXELFORMAT_D24_UNORM_S8_UINT &&
           depth->framebuffer && depth->framebuffer->IsDefault() &&
           !context->backBuffers->frame.Has(UlxFrameUse::kStencilCleared | UlxFrameUse::kStencilDrawn);
}

bool GpuFill::PlanDepth() {
    // The stencil clear is added to a copy, so the caller's request stays as it was. The log line
    // below relies on that, as it compares the record with the original request.
    UlxBltDepthFill part = *depth;
    if (WantsStencilClearedToo()) {
        part.clearStencil = true;
        part.stencil = 0;
        part.stencilMask = kBltAllStencilBits;
    }
    depthExec = DepthFillOf(lib, fill, part, &depthRect);
    if (depthExec.clearStencil && !depth->clearStencil)
        context->binLog.DriverFlow("Clearing stencil with depth");
    depthExec.wholeSurface = inGmem;
    depthExec.mayLeaveEdges = mayLeaveEdges;
    // The surfaces in tile memory are set before the engines are asked, because the device judges
    // the finished record.
    return (!inGmem || UlxBltLib::SetupGmemDepthSurfaces(*fill.layout, fill.view, &depthExec)) &&
           ChooseDepthEngine();
}

// Serves real depth fills and colour fills that run as depth. plan.depth is set last, so a failed
// attempt leaves no trace of the record in the plan.
bool GpuFill::ChooseDepthEngine() {
    UlxBltEngineList list;
    list.count = lib.Device()->GetEngineSupportDepthFill(list.engines, depthExec);
    if (list.count == 0) return false;
    depthExec.engine = list.Choose(context->settings->bltDepthFillEngine);
    resolveEngineOffered &= list.Has(BltLibEngine::Resolve);
    plan.depth = &depthExec;
    return true;
}

// The pointers in the plan are tested first, because the engine of a record that isn't planned has
// not been chosen.
bool GpuFill::Uses(BltLibEngine engine) const {
    return (plan.color && colorExec.engine == engine) || (plan.depth && depthExec.engine == engine);
}

void GpuFill::Log() const {
    if (!context->binLog.IsOn(kUlxBinLogClears)) return;
    if (color) {
        // A null plan.color beside a colour part means that the colour runs as depth, so the
        // engine is taken from the depth record.
        LogClear(context, plan.color ? "Color" : "ColorAsDepth", fill, *color, true,
                 plan.color ? colorExec.engine : depthExec.engine);
    }
    if (depth && depth->clearDepth)
        LogClear(context, color ? "Depth with Color" : "Depth", fill, *depth, true, depthExec.engine);
    // Depth and stencil get an entry each. The test looks at the original request, so a stencil
    // clear that was merely added for speed has no entry here.
    if (depth && depth->clearStencil)
        LogClear(context, color ? "Stencil with Color" : "Stencil", fill, *depth, true, depthExec.engine);
}

// Writes the planned fill into the stream, framed by the work that must come before and after it.
// Bucketed and asynchronous fills are put in order against other work by OrderBlt, while the rest
// rely on their place in the stream.
BltStatus GpuFill::Write(UlxBltStream* stream, UlxBltType type) {
    const bool isAsync = type == UlxBltType::Async;
    const UlxQueryPause pause(context, !isAsync && type != UlxBltType::Bucketed);
    context->HwPreBlt(stream->Type());
    context->HwProcessFrameBufferCachePreBlt(stream->Type(), inGmem, nullptr,
                                             isAsync ? type : UlxBltType::InlineFill);
    if (context->settings->apiMarkers) context->HwAddClearApiMarker(stream->Type(), fill.callIndex);
    if (isAsync || type == UlxBltType::Bucketed) {
        // A colour that is filled as if it were depth has the engine of that.
        const u32 colorWriter = UlxBltOrder::WriterOf(plan.color ? colorExec.engine : depthExec.engine);
        lib.OrderBlt(stream->Type(), nullptr,
                     {color ? color->resource->GfxMem(color->subResource) : nullptr, colorWriter},
                     {depth ? depth->resource->GfxMem(depth->subResource) : nullptr,
                      UlxBltOrder::WriterOf(depthExec.engine)});
    }
    // K2D works beside the draws. Without a wait in front of it and one behind, a draw before the clear could
    // write over it, and the clear over a draw behind it.
    const bool waits = !isAsync && type != UlxBltType::Bucketed && Uses(BltLibEngine::K2D);
    if (waits) context->HwInsertWaitForIdle(stream->Type());

    const UlxAccessType access =
        isAsync ? kUlxAsyncBltWrite : UlxAccessType::Write | UlxAccessType::ByFramebuffer;
    // These go by the parts, not by the plan. A colour that runs as depth has a null plan.color,
    // yet its memory is written all the same and needs its reference.
    if (color) color->resource->UpdateGfxMemReference(context->cmdMgr, color->subResource, access);
    if (depth) depth->resource->UpdateGfxMemReference(context->cmdMgr, depth->subResource, access);
    // One setup serves both parts. If either uses Pipe3D that one is written, so a colour on
    // Resolve beside a depth on Pipe3D gets the setup for Pipe3D.
    const BltLibEngine engine = Uses(BltLibEngine::Pipe3D) ? BltLibEngine::Pipe3D : BltLibEngine::Resolve;
    BltStatus status = isAsync ? BltStatus::Ok : stream->WriteStaticSetupFor(engine, inGmem);
    if (status == BltStatus::Ok) status = stream->Write(plan);
    if (context->gpuScope && status == BltStatus::Ok)
        context->gpuScope->SampleWork(UlxGpuScopeDrawtype::Fill, stream->Type());
    // Runs after a failure too, so that the call in front of the fill is always matched.
    context->HwProcessFrameBufferCachePostBlt(stream->Type(), inGmem, nullptr);
    if (waits) context->HwInsertWaitForIdle(stream->Type());
    return status;
}

template <class Part>
void NoteFilled(UlxContext* context, const UlxBltFill& fill, const Part& part, const BltSurface& surface) {
    // The compressed state is recorded for inline fills as well, while the image write below is
    // noted only for the others.
    if (surface.fenkCompressed) part.resource->HwSetSubResourceCompressed(context, part.subResource, true);
    if (fill.isInline) return;
    UlxNoteImageWrite(context, part.resource, part.subResource, part.layer, part.layer + 1,
                      UlxImageWriter::Clear);
}

// Goes through one fill from the memory to the result. Each early return leaves both statuses as
// they came, and Fill reads that as work for the CPU.
void GpuFill::FillHw(bool clearOnStore, UlxBltFillResult* result) {
    // The order matters: preparing may move an image, so the surfaces are described only
    // afterwards. A colour without an engine also stops the depth part, before anything is
    // written.
    if (PrepareMemory() != UlxStatus::Ok || (color && !PlanColor()) || (depth && !PlanDepth())) return;
    result->resolveEngineOffered &= resolveEngineOffered;
    if (clearOnStore && inGmem && resolveEngineOffered) {
        const UlxBinningLayout& bins = fill.layout->binning;
        const u32 maxSize = context->settings->bltMaxBinAlignedSize;
        // The plan decides which rectangle is aligned, so a colour that runs as depth is handled
        // by the second test. The records see the new edges through their pointers. If just one
        // part can't be aligned, alignedToBins ends up false.
        if (plan.color)
            result->alignedToBins &= AlignToBinDimensions(bins, maxSize, {&colorExec.dstSurface}, &colorRect);
        if (plan.depth)
            result->alignedToBins &= AlignToBinDimensions(
                bins, maxSize, {&depthExec.depthSurface, &depthExec.stencilSurface}, &depthRect);
    } else {
        result->alignedToBins = false;
    }
    Log();

    // Fetched after PrepareMemory, which may have given the image other memory. The depth memory
    // can still be null here if it was deferred.
    const UlxGfxMem* colorMemory = color ? color->resource->GfxMem(color->subResource) : nullptr;
    const UlxGfxMem* depthMemory = depth ? depth->resource->GfxMem(depth->subResource) : nullptr;
    UlxBltType type = UlxBltType::InlineFill;
    UlxCmdBufType streamType = UlxCmdBufType::Render;
    if (fill.isInline) {
        // Among the draws.
    } else if (fill.direct) {
        type = UlxBltType::Other;
        streamType = UlxCmdBufType::Main;
    } else if (lib.CanUseAsyncBlt(colorMemory, nullptr) && lib.CanUseAsyncBlt(depthMemory, nullptr)) {
        // The flush comes before the blit stream is opened, so that the work this fill depends on
        // has been submitted by then.
        if (lib.BltRequiresFlush(colorMemory, depthMemory))
            context->cmdMgr->Flush(UlxFlushReason::BltDependency);
        type = UlxBltType::Async;
        streamType = UlxCmdBufType::Blit;
    } else {
        // The stream type stays Render, so a bucketed fill is recorded with the render commands,
        // but in a setup of its own.
        context->buckets->BucketBltSetup();
        type = UlxBltType::Bucketed;
    }

    const UlxOpenRecord record(context->cmdMgr);
    UlxBltStream stream(context, streamType);
    const BltStatus status = Write(&stream, type);
    // The stream is finished even after a failed write. Only then does the method leave, with the
    // statuses unset.
    lib.FinishBlt(type, &stream);
    if (status != BltStatus::Ok) return;
    if (color) {
        NoteFilled(context, fill, *color, colorExec.dstSurface);
        result->color = UlxBltStatus::DoneOnGpu;
    }
    if (depth) {
        NoteFilled(context, fill, *depth, depthExec.depthSurface);
        result->depth = UlxBltStatus::DoneOnGpu;
    }
}

// The CPU can't write compressed images. The caller holds the share group's mutex, as another context may be
// about to move the image.
template <class Part>
bool PrepareForCpu(UlxContext* context, const UlxBltFill& fill, const Part& part) {
    // Looked up again under the mutex, as another context may have removed the image or some of
    // its layers. False becomes NotDone in the callers.
    const UlxSubResource* image = part.resource->SubResource(part.subResource);
    if (!image || part.layer >= image->depth) return false;
    // An image of the running pass only gets GPU access prepared, so that it keeps its place. The
    // wait for the CPU follows in both cases and asks for reading too, since a mask can leave some
    // bits of a pixel to be kept.
    const UlxStatus status = IsRenderedTo(fill, part)
                                 ? part.resource->PrepareGpuAccess(context, part.subResource)
                                 : part.resource->PrepareWriteAccess(context, part.subResource);
    return status == UlxStatus::Ok &&
           part.resource->PrepareCpuAccess(context, part.subResource, UlxAccessType::ReadWrite) ==
               UlxStatus::Ok;
}

UlxBltStatus ColorFillSw(UlxContext* context, const UlxBltFill& fill, const UlxBltColorFill& color) {
    const UlxDbgTraceEntryPointAuto trace("ColorFillSw", kUlxTraceRendering);
    // A preserved window's earlier contents may get into the back buffer as late as with the flush. That
    // would overwrite what the CPU clears now, so they come first.
    context->backBuffers->PreserveBefore(color.resource);
    LogClear(context, "Color", fill, color, false, BltLibEngine::Pipe3D);
    // Once the buffer is there, the mutex is taken and held through preparing, mapping and
    // filling, so that the image can't be moved under the mapping.
    context->backBuffers->AwaitBuffer(color.resource);  // without the mutex, as that may take time
    const UlxMutexLock lock(context->shareGroup->mutex);
    if (!PrepareForCpu(context, fill, color)) return UlxBltStatus::NotDone;
    const UlxMappedImage mapped(context, color.resource, color.subResource, UlxAccessType::ReadWrite);
    if (!mapped.IsMapped()) return UlxBltStatus::NotDone;

    // ColorFillOf turns the rectangle into the terms of the memory, so it works on a copy. It is
    // called after PrepareForCpu, when the image is where it will be written.
    UlxRect rect = fill.rect;
    BltExecColorFill exec = ColorFillOf(*context->bltLib, fill, color, &rect);
    mapped.Attach(&exec.dstSurface);
    return UlxCpuBltStatus(context->bltLib->Device()->ExecSwColorFill(exec));
}

// Follows the path of ColorFillSw without the steps for back buffers, and tells the resource of
// the overwrite before the pixels change.
UlxBltStatus DepthFillSw(UlxContext* context, const UlxBltFill& fill, const UlxBltDepthFill& depth) {
    const UlxDbgTraceEntryPointAuto trace("DepthFillSw", kUlxTraceRendering);
    LogClear(context, "Depth", fill, depth, false, BltLibEngine::Pipe3D);
    const UlxMutexLock lock(context->shareGroup->mutex);
    if (!PrepareForCpu(context, fill, depth)) return UlxBltStatus::NotDone;
    const UlxMappedImage mapped(context, depth.resource, depth.subResource, UlxAccessType::ReadWrite);
    if (!mapped.IsMapped()) return UlxBltStatus::NotDone;
    depth.resource->HwNotifyOverwrite(depth.subResource);

    UlxRect rect = fill.rect;
    BltExecDepthFill exec = DepthFillOf(*context->bltLib, fill, depth, &rect);
    mapped.Attach(&exec.depthSurface);
    // A separate stencil has a surface record of its own, which needs CPU addresses just as the
    // depth surface does.
    mapped.Attach(&exec.stencilSurface);
    return UlxCpuBltStatus(context->bltLib->Device()->ExecSwDepthFill(exec));
}

}  // namespace

// Tries the GPU for the parts that may go there, then clears on the CPU what is left. Parts that
// go to the GPU share one GpuFill and succeed or fail together: if depth finds no engine, colour
// is cleared by the CPU too. A part kept from the GPU beforehand doesn't hold back the other.
UlxBltFillResult UlxBltLib::Fill(const UlxBltFill& fill, const UlxBltColorFill* color,
                                 const UlxBltDepthFill* depth, bool clearOnStore) {
    // A part whose image is gone counts as not asked for. Its status is then ignored in all the
    // tests below.
    if (color && !color->resource->SubResource(color->subResource)) color = nullptr;
    if (depth && !depth->resource->SubResource(depth->subResource)) depth = nullptr;

    // A context with content protection lets the GPU write nothing but protected memory.
    const auto isForbidden = [&](const auto* part) {
        return part && context->traits.protectedContent &&
               !(part->resource->flags & UlxResourceFlag::kProtected);
    };
    if (isForbidden(color) || isForbidden(depth)) {
        UlxReportPerformance(&context->khrDebug,
                             "Low performant software fill due to unprotected destination but content "
                             "protection enabled for context.");
    }
    const u32 onCpu = context->settings->preferSwBltFlags;
    const UlxBltColorFill* gpuColor =
        isForbidden(color) || onCpu & UlxPreferSwBlt::kColorFill ? nullptr : color;
    const UlxBltDepthFill* gpuDepth =
        isForbidden(depth) || onCpu & UlxPreferSwBlt::kDepthFill ? nullptr : depth;

    // Both flags start as true because FillHw only ever takes them away. If no part goes to the
    // GPU, the test at the end clears them.
    UlxBltFillResult result = {.resolveEngineOffered = true, .alignedToBins = true};
    if (gpuColor || gpuDepth) {
        // Another context may be defining an image anew.
        const UlxMutexLock lock(context->shareGroup->mutex);
        // The lock ends with this block. That is needed because ColorFillSw waits for the back
        // buffer without the mutex and takes it only afterwards.
        GpuFill(context, fill, gpuColor, gpuDepth).FillHw(clearOnStore, &result);
    }
    // These commands only run if the bucket turns out to be rendered directly. A clear by the CPU would count
    // in any case, and at once.
    if (fill.clearPunt) return result;
    const bool isForCpu =
        (color && result.color == UlxBltStatus::NotDone) || (depth && result.depth == UlxBltStatus::NotDone);
    // The hold is given up only when the CPU really has to clear, and before the functions that
    // wait for the GPU.
    if (isForCpu && fill.hold) fill.hold->reset();
    if (color && result.color == UlxBltStatus::NotDone) result.color = ColorFillSw(context, fill, *color);
    if (depth && result.depth == UlxBltStatus::NotDone) result.depth = DepthFillSw(context, fill, *depth);
    // One part cleared by the CPU is enough to withdraw both flags, even if the other part was
    // filled on the GPU.
    if ((color && result.color != UlxBltStatus::DoneOnGpu) ||
        (depth && result.depth != UlxBltStatus::DoneOnGpu)) {
        result.resolveEngineOffered = result.alignedToBins = false;
    }
    return result;
}

// A depth fill writes whole pixels of 2 or 4 bytes with no notion of channels. So masks,
// dithering, sRGB encoding and YUV formats are ruled out, and so is any colour but zero.
bool UlxBltLib::CanUseColorViaDepth(const UlxBltColorFill& color) const {
    const UlxSubResource* image = color.resource->SubResource(color.subResource);
    const UlxPixelFormatInfo& info = UlxPixelInfo(color.format->pixelFormat);
    // This compares bits, not numbers. A channel of -0.0f has the bits 0x80000000 and so doesn't
    // pass as zero.
    const bool isZero = std::ranges::all_of(color.color.u, [](u32 word) { return word == 0; });
    return context->settings->bltColorViaDepth && image && image->tileMode == UlxTileMode::MacroTiled &&
           (info.elementSize == 2 || info.elementSize == 4) && !info.IsYuv() && !color.srgbWrite &&
           !color.dither && color.colorMask == kBltAllChannels && isZero;
}

// Carries over only what the request itself says. Surfaces, rectangles and the engine are left for
// the caller to set.
BltExecColorFill UlxBltLib::DescribeColorFill(const UlxBltColorFill& color, _ZEBPIXELFORMAT format) {
    BltExecColorFill exec = {
        .dither = color.dither, .plain = color.plain, .color = color.color, .colorMask = color.colorMask};
    // The application clears a YUV image in its own terms.
    if (UlxPixelInfo(format).IsYuv()) exec.color.type = UlxColorType::Ycbcr;
    return exec;
}

// A stencil clear is dropped if the format has no stencil, so callers may pass on the request of a
// combined clear as it is.
BltExecDepthFill UlxBltLib::DescribeDepthFill(const UlxBltDepthFill& depth, _ZEBPIXELFORMAT format) const {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    BltExecDepthFill exec = {.clearDepth = depth.clearDepth,
                             .clearStencil = depth.clearStencil && info.HasStencil(),
                             .depth = depth.depth,
                             .stencil = depth.stencil,
                             .stencilMask = depth.stencilMask};
    if (format == ZEB_PIXELFORMAT_D24_UNORM_X8 && context->settings->clearStencilWithDepth) {
        // Nobody uses the other eight bits, and whole pixels are cleared faster.
        exec.clearStencil = true;
        // The value and mask of the request are replaced, as a partial mask would again leave a
        // part of each pixel to be kept.
        exec.stencil = 0;
        exec.stencilMask = kBltAllStencilBits;
    }
    // Worked out last, from the corrected clearStencil rather than from the request. A planar
    // format whose stencil isn't cleared therefore needs no separate surface.
    exec.separateStencil =
        exec.clearStencil && (BltIsPlanarDepth(format) || format == ZEB_PIXELFORMAT_S8_UINT);
    return exec;
}

// Draws a line as a filled rectangle, and only upright and level lines are widened. If both
// coordinates differ, the whole box between the two points is filled.
void UlxBltLib::DebugDrawLine(UlxPoint from, UlxPoint to, i32 width, const UlxBltFill& fill,
                              const UlxBltColorFill& color) {
    const UlxSubResource* image = color.resource->SubResource(color.subResource);
    if (!image) return;
    UlxBltFill line = fill;
    UlxRect& rect = line.rect = {from.x, from.y, to.x, to.y};
    if (from.x == to.x) {
        // An odd width puts the extra pixel on the right. At x = 10 a width of 3 covers 9 to 11,
        // with right = 12 as the open end, and a width of 4 covers 8 to 11.
        rect.left -= width / 2;
        rect.right += width - width / 2;
    } else if (from.y == to.y) {
        rect.top -= width / 2;
        rect.bottom += width - width / 2;
    }
    const UlxRect extent = UlxUnturnedExtent(*image);
    // Clamping keeps a line near the border from reaching outside the image, which the fill itself
    // would not cut off.
    UlxClampRect(&rect, extent.right, extent.bottom);
    if (rect != UlxRect{}) Fill(line, &color, nullptr);
}

void UlxBltLib::DebugDrawOutline(const UlxRect& outline, i32 width, const UlxBltFill& fill,
                                 const UlxBltColorFill& color) {
    const UlxSubResource* image = color.resource->SubResource(color.subResource);
    if (!image) return;
    UlxRect r = outline;
    const UlxRect extent = UlxUnturnedExtent(*image);
    // Clamped before the lines are placed, so an outline that reaches beyond the image is drawn
    // along its border instead of vanishing.
    UlxClampRect(&r, extent.right, extent.bottom);
    // The lines lie just inside.
    const i32 left = r.left + width / 2, top = r.top + width / 2;
    // The halves are rounded to match DebugDrawLine. For an outline from 10 to 50 and a width of
    // 3, left is 11 and covers 10 to 12, and right is 50 - 2 = 48 and covers 47 to 49, so both
    // touch the outline from within.
    const i32 right = r.right - (width + 1) / 2, bottom = r.bottom - (width + 1) / 2;
    DebugDrawLine({left, r.top}, {left, r.bottom}, width, fill, color);
    DebugDrawLine({r.left, top}, {r.right, top}, width, fill, color);
    DebugDrawLine({right, r.top}, {right, r.bottom}, width, fill, color);
    DebugDrawLine({r.left, bottom}, {r.right, bottom}, width, fill, color);
}
