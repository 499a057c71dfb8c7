// What the GPU keeps beside the pixels: compression flags and LRZ buffers.

#include "log/scope/ulxgpuscope.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/transfer/ulxbltstream.h"

namespace {

// The flush puts the static state in front of the asynchronous stream itself.
BltStatus BeginMetadataClear(UlxContext* context, UlxBltStream* stream) {
    // HwPreBlt runs before the static setup is written, and so before the fills that the callers
    // add to the stream.
    context->HwPreBlt(stream->Type());
    return stream->Type() == UlxCmdBufType::Blit ? BltStatus::Ok : stream->WriteStaticSetup(false);
}

// On the best engine, which `engine` receives.
BltStatus FillWholeSurface(BltDevice* device, UlxBltStream* stream, const BltSurface& surface,
                           const UlxColor& color, BltLibEngine* engine) {
    // `fill` only points to this rectangle, and BltExecFill in turn to `fill`, so both have to
    // live until Write returns.
    const UlxRect rect = surface.ImageRect();
    BltExecColorFill fill = {.color = color, .dstSurface = surface, .rects = {&rect, 1}};
    // The list has room for one engine, so the device puts its first choice straight into
    // fill.engine. If it offers none, `engine` keeps what the caller put there, which
    // ClearMetaSurface relies on.
    if (device->GetEngineSupportColorFill({&fill.engine, 1}, fill) == 0) return BltStatus::Invalid;
    *engine = fill.engine;
    return stream->Write(BltExecFill{.color = &fill});
}

// The flags of a plane, a byte for each tile, as an image.
BltSurface FlagsOf(const BltSurfacePlane& plane) {
    // The pitch must not be zero; FillFlagBuffer skips such planes beforehand. With a flagPitch of
    // 64 and a flagOffset of 1024 this gives 16 rows, so the fill sees an image of 64 by 16 pixels
    // with one byte each.
    const u32 rows = plane.flagOffset / plane.flagPitch;
    return {.plane = {{.gpuAddress = plane.flagAddress, .pitch = plane.flagPitch}},
            .width = plane.flagPitch,
            .height = rows,
            .planeWidth = plane.flagPitch,
            .planeHeight = rows,
            .format = ZEB_PIXELFORMAT_R8_UINT};
}

// The type decides more than the cache handling and FinishBlt. In FillFlagBuffer it also selects
// the ordering against earlier blits, the kind of memory reference and whether a K2D fill is
// followed by a wait for idle.
UlxBltType MetadataBltType(UlxCmdBufType stream) {
    switch (stream) {
        case UlxCmdBufType::Blit:
            return UlxBltType::Async;
        case UlxCmdBufType::Decompress:
            return UlxBltType::Decompress;
        case UlxCmdBufType::MetaSurfaceClear:
            return UlxBltType::MetaSurfaceClear;
        case UlxCmdBufType::Render:
            return UlxBltType::InlineFill;
        default:
            return UlxBltType::Other;
    }
}

}  // namespace

// Fills the flags of each plane in the slices from firstSlice up to, but not including, endSlice.
// All fills share one stream, with the cache handling once before and once after them.
UlxBltStatus UlxBltLib::FillFlagBuffer(const UlxBltFillFlag& request) {
    UlxResource* resource = request.resource;
    const UlxSubResource* image = resource->SubResource(request.subResource);
    // An empty range of slices counts as NotDone, just like a missing slot or one without memory.
    if (!image || !resource->GfxMem(request.subResource) || request.firstSlice >= request.endSlice)
        return UlxBltStatus::NotDone;

    const UlxOpenRecord record(context->cmdMgr);
    UlxBltStream stream(context, request.cmdBufType);
    const UlxBltType type = MetadataBltType(request.cmdBufType);
    BltStatus status = BeginMetadataClear(context, &stream);
    context->HwProcessFrameBufferCachePreBlt(stream.Type(), false, nullptr, type);
    if (type == UlxBltType::Async)
        OrderBlt(stream.Type(), nullptr, {resource->GfxMem(request.subResource), UlxBltOrder::kWritten});
    // The reference has to match the stream: an async blit is tracked apart from the writes that
    // belong to a bucket.
    resource->UpdateGfxMemReference(context->cmdMgr, request.subResource,
                                    type == UlxBltType::Async ? kUlxAsyncBltWrite : kUlxBucketedBltWrite);

    // Only the first channel is given, as FlagsOf describes an image with a single 8-bit channel.
    const UlxColor value = {.u = {request.value}, .type = UlxColorType::Uint};
    bool isByK2d = false;
    // The status is tested in the inner loop. After a failure the remaining slices pass without a
    // fill or a sample, and control still reaches the cache handling and FinishBlt below.
    for (u32 slice = request.firstSlice; slice < request.endSlice; ++slice) {
        for (u32 plane = 0; plane < image->planeCount && status == BltStatus::Ok; ++plane) {
            BltSurface surface;
            // The surface of the pixels is set up just for the flag address, pitch and offset that
            // come with it; the pixels themselves aren't touched.
            SetupBltSurface(&surface, resource, {.slot = request.subResource, .plane = plane, .layer = slice},
                            image->format);
            // A plane without flags. FlagsOf would divide by this zero.
            if (surface.plane[0].flagPitch == 0) continue;
            BltLibEngine engine = {};
            status = FillWholeSurface(device, &stream, FlagsOf(surface.plane[0]), value, &engine);
            // The engine is chosen anew for each plane and slice, so a single fill by K2D is
            // enough to need the wait below.
            isByK2d |= engine == BltLibEngine::K2D;
            context->binLog.DriverFlow("FlagBufferClear. Engine: %d, Resource: %p, Slice: %d", int(engine),
                                       static_cast<void*>(resource), int(slice));
        }
        if (context->gpuScope && status == BltStatus::Ok)
            context->gpuScope->SampleWork(UlxGpuScopeDrawtype::Fill, stream.Type());
    }
    context->HwProcessFrameBufferCachePostBlt(stream.Type(), false, nullptr);
    // Draws may follow at once, and K2D works beside them. The other two streams end with a wait of their
    // own.
    if (isByK2d && type != UlxBltType::Async && type != UlxBltType::Decompress)
        context->HwInsertWaitForIdle(stream.Type());
    FinishBlt(type, &stream);
    // The image may count as compressed only when all its flags were written. Decompress leaves
    // markCompressed unset, since it resets the flags for pixels that are no longer compressed.
    if (status == BltStatus::Ok && request.markCompressed) {
        resource->HwSetSubResourceCompressed(context, request.subResource, true);
        UlxNoteImageWrite(context, resource, request.subResource, request.firstSlice, request.endSlice,
                          UlxImageWriter::ClearInBucket);
    }
    return UlxGpuBltStatus(status);
}

// Works on a bare GPU address. With no resource behind it, there is no memory reference to update
// and no image write to note here, unlike in FillFlagBuffer.
UlxBltStatus UlxBltLib::ClearMetaSurface(const UlxBltClearMetaSurface& request) {
    const BltSurface surface = {
        .plane = {{.gpuAddress = request.gpuAddress,
                   .pitch = request.pitch,
                   .slicePitch = request.slicePitch}},
        .width = request.width,
        .height = request.height,
        .planeWidth = request.width,
        .planeHeight = request.height,
        .format = request.format,
        .tileMode = request.tileMode,
    };
    const UlxOpenRecord record(context->cmdMgr);
    UlxBltStream stream(context, request.cmdBufType);
    // Starts as Resolve so that a clear that failed before an engine was found doesn't raise the
    // performance message.
    BltLibEngine engine = BltLibEngine::Resolve;
    BltStatus status = BeginMetadataClear(context, &stream);
    if (status == BltStatus::Ok) status = FillWholeSurface(device, &stream, surface, request.color, &engine);
    if (engine != BltLibEngine::Resolve) {
        UlxReportPerformance(&context->khrDebug,
                             "Using potentially sub-optimal engine for metasurface clear");
    }
    context->HwProcessFrameBufferCachePostBlt(stream.Type(), false, nullptr);
    // Reached after a failure too, so that a stream that was begun is also finished.
    FinishBlt(MetadataBltType(request.cmdBufType), &stream);
    return UlxGpuBltStatus(status);
}

// Writes one layer with all its planes in a single operation. Both surfaces are described in the
// source's format, whatever format the destination slot has.
BltStatus UlxBltLib::DecompressLayer(const UlxBltDecompress& request, u32 layer, UlxBltStream* stream) {
    const UlxFormat& format = request.srcResource->SubResource(request.srcSubResource)->format;
    BltSurface src, dst;
    SetupBltSurface(&src, request.srcResource,
                    {.slot = request.srcSubResource, .layer = layer, .allPlanes = true}, format);
    SetupBltSurface(&dst, request.dstResource,
                    {.slot = request.dstSubResource, .layer = layer, .allPlanes = true}, format);
    dst.fenkOptionA = dst.fenkOptionB = false;
    UlxLogBltAddresses(context, src, dst);

    BltExecDecompress exec = {.srcSurface = &src, .dstSurface = &dst};
    UlxBltEngineList list;
    list.count = device->GetEngineSupportDecompress(list.engines, exec);
    if (list.count == 0) return BltStatus::Invalid;
    // The setting chooses among the engines that the device offered, so the empty list has to be
    // ruled out first.
    exec.engine = list.Choose(context->settings->bltDecompressEngine);
    // The setup is derived from the same arguments as the operation, so the engine must be settled
    // before this line.
    BLT_TRY(stream->Write(BltDevice::ConvertDecompressArgsToSetupCopyArgs(exec)));
    return stream->Write(exec);
}

// Decompresses layer by layer and then, if the destination has compression enabled, resets its
// flags through FillFlagBuffer. Source and destination may be the same slot.
UlxBltStatus UlxBltLib::Decompress(const UlxBltDecompress& request) {
    UlxResource *src = request.srcResource, *dst = request.dstResource;
    if (!src->GfxMem(request.srcSubResource) || !dst->GfxMem(request.dstSubResource))
        return UlxBltStatus::NotDone;
    const u32 layers = src->SubResource(request.srcSubResource)->depth;

    const UlxOpenRecord record(context->cmdMgr);
    UlxBltStream stream(context, UlxCmdBufType::Decompress);
    BltStatus status = stream.WriteStaticSetup(false);
    context->HwPreBlt(stream.Type());
    context->HwProcessFrameBufferCachePreBlt(stream.Type(), true, nullptr, UlxBltType::Decompress);
    src->UpdateGfxMemReference(context->cmdMgr, request.srcSubResource, UlxAccessType::Read);
    dst->UpdateGfxMemReference(context->cmdMgr, request.dstSubResource,
                               UlxAccessType::Write | UlxAccessType::ByFramebuffer);
    // Stops at the first layer that fails; the cache handling and FinishBlt still follow.
    for (u32 layer = 0; layer < layers && status == BltStatus::Ok; ++layer)
        status = DecompressLayer(request, layer, &stream);
    context->HwProcessFrameBufferCachePostBlt(stream.Type(), false, nullptr);
    FinishBlt(UlxBltType::Decompress, &stream);

    // After a failure the flags stay as they are, because some layers may still hold compressed
    // pixels. A destination without compression has no flags to reset.
    if (status != BltStatus::Ok || !dst->HwCompressionEnabled(request.dstSubResource))
        return UlxGpuBltStatus(status);
    // Comes behind the layers because a decompression in place still needs the old flags to read
    // its source. firstSlice stays 0, so with 6 layers the slices 0 to 5 are reset.
    return FillFlagBuffer({.resource = dst,
                           .subResource = request.dstSubResource,
                           .endSlice = layers,
                           .value = request.flagClearValue,
                           .cmdBufType = stream.Type()});
}
