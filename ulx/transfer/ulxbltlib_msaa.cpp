// Between multisampled images and those with one sample.

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxrenderbucket.h"
#include "ulx/tiling/ulxrenderinglayout.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/transfer/ulxbltstream.h"

namespace {

// Where the commands go.
struct Route {
    UlxCmdBufType stream;
    UlxBltType type;
    bool keepsCacheRegister;  // the bucket around them has set it
};

// The stream and the type are chosen together, since Run derives its further steps from the type:
// the bucket setup, the ordering and the memory references.
constexpr Route RouteOf(UlxBltMsaaResolveType mode) {
    switch (mode) {
        case UlxBltMsaaResolveType::ResolveStream:
            return {UlxCmdBufType::Decompress, UlxBltType::Resolve, false};
        case UlxBltMsaaResolveType::Bucketed:
            return {UlxCmdBufType::Render, UlxBltType::BucketedResolve, true};
        case UlxBltMsaaResolveType::Downsample:
            return {UlxCmdBufType::Downsample, UlxBltType::Downsample, false};
        default:
            return {UlxCmdBufType::Render, UlxBltType::Other, false};
    }
}

// A bucketed unresolve shares the type BucketedResolve, and so gets the same bucket setup and
// ordering in Run. Only this direction has an async route.
constexpr Route RouteOf(UlxBltMsaaUnresolveType mode) {
    switch (mode) {
        case UlxBltMsaaUnresolveType::Bucketed:
            return {UlxCmdBufType::Render, UlxBltType::BucketedResolve, true};
        case UlxBltMsaaUnresolveType::Async:
            return {UlxCmdBufType::Blit, UlxBltType::Async, false};
        case UlxBltMsaaUnresolveType::Upsample:
            return {UlxCmdBufType::Upsample, UlxBltType::Upsample, false};
        default:
            // The only route of type Inline, and thus the only one for which Run asks for the
            // query pause.
            return {UlxCmdBufType::Render, UlxBltType::Inline, true};
    }
}

// The draws of a bucket have had the images prepared that it renders to. These must not move under it.
bool IsRenderedTo(const UlxRenderBucket* bucket, const UlxGfxMem* memory) {
    // Without a bucket nothing is being rendered to, so Prepare treats both images in the normal
    // way.
    if (!bucket || !memory) return false;
    const UlxRenderingLayout& layout = *bucket->renderingLayout;
    return std::any_of(layout.surfaces, layout.surfaces + layout.surfaceCount,
                       [memory](const UlxRenderSurfaceDesc& surface) { return surface.memory == memory; });
}

// Has to succeed before FitTogether or Run, which use both slots without a null check. The slots
// are tested first, so a missing one ends this before either image is prepared.
bool Prepare(UlxContext* context, const UlxBltMsaaImages& images) {
    const auto prepare = [&](UlxResource* resource, u32 slot, auto access) {
        // An image that the bucket renders to counts as prepared and is left alone. For any other,
        // the method passed in has to return Ok.
        return IsRenderedTo(images.bucket, resource->GfxMem(slot)) ||
               (resource->*access)(context, slot) == UlxStatus::Ok;
    };
    return images.srcResource->SubResource(images.srcSubResource) &&
           images.dstResource->SubResource(images.dstSubResource) &&
           prepare(images.dstResource, images.dstSubResource, &UlxResource::PrepareWriteAccess) &&
           prepare(images.srcResource, images.srcSubResource, &UlxResource::PrepareGpuAccess);
}

// Another context may have defined the image anew since the pass began, whose samples it then has no use for.
bool FitTogether(const UlxBltMsaaImages& images) {
    const UlxSubResource& src = *images.srcResource->SubResource(images.srcSubResource);
    const UlxSubResource& dst = *images.dstResource->SubResource(images.dstSubResource);
    // The formats may differ as long as their elements have the same size, since the blit
    // describes both images with one format. The sample counts aren't compared.
    return src.width == dst.width && src.height == dst.height &&
           UlxElementSize(src.format.pixelFormat) == UlxElementSize(dst.format.pixelFormat);
}

UlxBinLogRegion LogRegion(const UlxResource* resource, u32 slot, bool bottomUp) {
    return {.resource = {resource, resource->memoryType}, .subResource = slot, .origin = bottomUp};
}

using PlaneWriter = BltStatus (*)(UlxContext*, UlxBltStream*, const BltSurface& src, const BltSurface& dst);

// Writes the setup and the resolve of one plane. Its signature matches PlaneWriter, so that
// WriteLayers can run it or UpsamplePlane in the same loop.
BltStatus ResolvePlane(UlxContext* context, UlxBltStream* stream, const BltSurface& src,
                       const BltSurface& dst) {
    BltExecResolve exec = {.srcSurface = src, .dstSurface = dst};
    UlxBltEngineList list;
    list.count = context->bltLib->Device()->GetEngineSupportResolve(list.engines, exec);
    if (list.count == 0) return BltStatus::Invalid;
    // The setting picks from what the device offered for just these two surfaces, so the engine
    // may differ from plane to plane.
    exec.engine = list.Choose(context->settings->bltResolveEngine);
    // The setup names the engine, so it can be written only after the choice, and it has to
    // precede the resolve itself.
    BLT_TRY(stream->Write(BltSetupResolve{src.format, exec.engine}));
    return stream->Write(exec);
}

// The counterpart of ResolvePlane for the other direction. Here the setup depends on the
// destination surface, not on the source format and the engine.
BltStatus UpsamplePlane(UlxContext* context, UlxBltStream* stream, const BltSurface& src,
                        const BltSurface& dst) {
    BltExecMsaaUpsample exec = {.srcSurface = &src, .dstSurface = &dst};
    UlxBltEngineList list;
    list.count = context->bltLib->Device()->GetEngineSupportMsaaUpsample(list.engines, exec);
    if (list.count == 0) return BltStatus::Invalid;
    exec.engine = list.Choose(context->settings->bltUpsampleEngine);
    BLT_TRY(stream->Write(BltSetupMsaaUpsample{&dst}));
    return stream->Write(exec);
}

// Both images are taken as they lie in memory: they have the same origin, and all of them is moved.
BltStatus WriteLayers(UlxContext* context, UlxBltStream* stream, const UlxBltMsaaImages& images,
                      const UlxFormat& format, PlaneWriter write) {
    const UlxBltLib& lib = *context->bltLib;
    // The offsets shift each side on its own. With firstLayer 2, numLayers 3 and a dstLayerOffset
    // of 4, the loop runs over 2, 3 and 4 and writes the destination layers 6, 7 and 8.
    for (u32 layer = images.firstLayer; layer < images.firstLayer + images.numLayers; ++layer) {
        for (u32 plane = 0; plane < images.srcResource->SubResource(images.srcSubResource)->planeCount;
             ++plane) {
            UlxFormat planeFormat;
            // Each plane has a format of its own, derived from that of the whole image, and both
            // sides use it.
            context->device->formatUtils->GetPlaneFormat(&format, plane, &planeFormat);
            BltSurface src, dst;
            lib.SetupBltSurface(&src, images.srcResource,
                                {images.srcSubResource, plane, layer + images.srcLayerOffset}, planeFormat);
            lib.SetupBltSurface(&dst, images.dstResource,
                                {images.dstSubResource, plane, layer + images.dstLayerOffset}, planeFormat);
            UlxLogBltAddresses(context, src, dst);
            // The first plane that fails ends the whole walk. What was written to the stream
            // before it stays there.
            BLT_TRY(write(context, stream, src, dst));
        }
    }
    return BltStatus::Ok;
}

// The common frame of both directions: it picks the stream, prepares caches and memory references,
// lets WriteLayers record the planes and finishes the blit. The images must have passed Prepare
// and FitTogether.
UlxBltStatus Run(UlxContext* context, const Route& route, const UlxBltMsaaImages& images,
                 const UlxFormat& format, PlaneWriter write) {
    UlxCmdBuf* owned = nullptr;
    // These two streams belong to the bucket. Without a bucket, or if it has no such command
    // buffer, the blit is given up before anything is recorded.
    if (route.stream == UlxCmdBufType::Upsample || route.stream == UlxCmdBufType::Downsample) {
        owned = images.bucket ? images.bucket->GetPrePostBucketMsaaCmdBuf(route.stream) : nullptr;
        if (!owned) return UlxBltStatus::NotDone;
    }
    if (route.type == UlxBltType::BucketedResolve) context->buckets->BucketBltSetup();
    const bool isAsync = route.type == UlxBltType::Async;

    const UlxOpenRecord record(context->cmdMgr);
    UlxBltStream stream(context, route.stream, owned);
    BltStatus status;
    {
        // The braces around this end the pause once the closing cache handling is recorded, and
        // before FinishBlt.
        const UlxQueryPause pause(context, route.type == UlxBltType::Inline);
        context->HwPreBlt(route.stream);
        context->HwProcessFrameBufferCachePreBlt(route.stream, route.keepsCacheRegister, images.bucket,
                                                 route.type);
        // `write` picks the engine later, plane by plane, so the destination is declared as
        // kWritten, which covers both K2D and the others.
        if (route.type == UlxBltType::BucketedResolve || isAsync) {
            context->bltLib->OrderBlt(
                route.stream, images.srcResource->GfxMem(images.srcSubResource),
                {images.dstResource->GfxMem(images.dstSubResource), UlxBltOrder::kWritten});
        }
        images.srcResource->UpdateGfxMemReference(context->cmdMgr, images.srcSubResource,
                                                  isAsync ? kUlxAsyncBltRead : UlxAccessType::Read);
        images.dstResource->UpdateGfxMemReference(context->cmdMgr, images.dstSubResource,
                                                  isAsync ? kUlxAsyncBltWrite : kUlxBucketedBltWrite);
        // Comes behind the cache handling, and is told whether the surrounding bucket has already
        // set the cache register. If it fails, no layers are written, but the steps that close the
        // blit still run.
        status = stream.WriteStaticSetup(route.keepsCacheRegister);
        if (status == BltStatus::Ok) status = WriteLayers(context, &stream, images, format, write);
        context->HwProcessFrameBufferCachePostBlt(route.stream, false, images.bucket);
    }
    context->bltLib->FinishBlt(route.type, &stream, images.bucket);
    // The note is in layers of the destination and excludes its end: firstLayer 2, an offset of 4
    // and 3 layers give the range from 6 up to 9.
    const u32 firstLayer = images.firstLayer + images.dstLayerOffset;
    UlxNoteImageWrite(context, images.dstResource, images.dstSubResource, firstLayer,
                      firstLayer + images.numLayers, UlxImageWriter::Resolve);
    return UlxGpuBltStatus(status);
}

}  // namespace

UlxBltStatus UlxBltLib::MsaaResolve(const UlxBltMsaaResolve& request) {
    // NotDone tells the caller that nothing was recorded. It becomes a failure in
    // UlxBltStatusToUlxStatus.
    if (!Prepare(context, request)) return UlxBltStatus::NotDone;
    // Images that no longer match leave nothing to move. This counts as done, so that the caller
    // doesn't take it for a failure.
    if (!FitTogether(request)) return UlxBltStatus::DoneOnGpu;
    // An explicit format applies to both images; without one the source's own is used. It is read
    // after Prepare, which has made sure that the slot exists.
    const UlxFormat& format =
        request.format ? *request.format : request.srcResource->SubResource(request.srcSubResource)->format;
    context->binLog.MsaaResolve(LogRegion(request.srcResource, request.srcSubResource, request.srcBottomUp),
                                LogRegion(request.dstResource, request.dstSubResource, request.dstBottomUp),
                                format.pixelFormat, u32(request.mode));
    return Run(context, RouteOf(request.mode), request, format, ResolvePlane);
}

// Takes the same path as MsaaResolve, with UpsamplePlane as the writer. The request has no format
// of its own, so the source's is used for both images.
UlxBltStatus UlxBltLib::MsaaUnresolve(const UlxBltMsaaUnresolve& request) {
    if (!Prepare(context, request)) return UlxBltStatus::NotDone;
    if (!FitTogether(request)) return UlxBltStatus::DoneOnGpu;
    context->binLog.MsaaUnresolve(
        LogRegion(request.srcResource, request.srcSubResource, request.srcBottomUp),
        LogRegion(request.dstResource, request.dstSubResource, request.dstBottomUp));
    const UlxFormat& format = request.srcResource->SubResource(request.srcSubResource)->format;
    return Run(context, RouteOf(request.mode), request, format, UpsamplePlane);
}
