// Copies on the CPU: between sub-resources, and from and to the application's memory.

#include <optional>

#include "blt/bltformat.h"
#include "blt/bltrects.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/transfer/ulxbltcopyplan.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/transfer/ulxbltstream.h"
#include "ulx/util/ulxdebug.h"

namespace {

// Runs one step of a plan: a single copy, or two when twoSlices is set. The second copy lays the
// next source slice over the first at half weight, so the destination ends with the mean of both.
// With 0.2 in the first slice and 0.6 in the second, 0.5 * 0.6 + 0.5 * 0.2 gives 0.4. The blend
// reads the destination back, so its mapping must allow reads too.
BltStatus CopyStep(BltDevice* device, UlxBltCopyPlan::Step* step) {
    BltExecSwCopy exec = {step->copy};
    // The GPU puts the channels in order even in a raw copy.
    exec.options.raw &= !BltPixelFormatsDifferInOrder(step->src.format, step->dst.format);
    BLT_TRY(device->ExecSwCopy(exec));
    if (!exec.options.twoSlices) return BltStatus::Ok;

    // exec points at the source surface, so moving the address in the step aims the second copy at
    // the next slice. The step stays changed afterwards, and only plane 0 is moved.
    step->src.plane[0].cpuAddress += step->src.plane[0].slicePitch;
    constexpr BltBlendFactor kHalf = BltBlendFactor::ConstantAlpha;
    exec.blendState = {kHalf, BltBlendOp::Add, kHalf, kHalf, BltBlendOp::Add, kHalf, {0, 0, 0, 0.5f}};
    exec.options.blend = true;
    // A raw copy moves bytes as they are and can't weigh them, so it goes off here even if the
    // first copy used it.
    exec.options.raw = false;
    return device->ExecSwCopy(exec);
}

// Moves the pixels of a box between a sub-resource and the application's memory.
class HostCopy {
public:
    enum class Direction { Upload, ReadBack };

    // Keeps references to the image and host descriptions and maps the image at once. Both must
    // outlive the object, which is why the callers build it and call Run in one expression.
    HostCopy(UlxContext* context, Direction direction, const UlxBltImage& image, const UlxBltHostImage& host,
             u8* address)
        : context(context),
          isUpload(direction == Direction::Upload),
          image(image),
          host(host),
          address(address),
          mapped(context, image.resource, image.subResource,
                 // An upload has waited for the GPU before it. By now others wait for the upload, to move the
                 // image.
                 isUpload ? UlxAccessType::Write | UlxAccessType::Unsynchronized : UlxAccessType::Read) {}

    UlxBltStatus Run();

private:
    BltStatus CopySlice(u32 pass, u32 imageLayer, u32 hostLayer);
    BltSurface HostSurface(u32 pass, u32 layer, const BltSurface& stored) const;
    UlxFormat PassFormat(const UlxFormat& format, u32 pass) const;
    // The planes of depth and stencil are uploaded one after the other; all others go together.
    bool GoesPlaneByPlane() const { return isUpload && BltIsPlanarDepth(UlxFormatOf(image).pixelFormat); }

    UlxContext* const context;
    const bool isUpload;
    const UlxBltImage& image;
    const UlxBltHostImage& host;
    u8* const address;
    // Has to stay behind isUpload and image: members are initialised in the order they are
    // declared, and the access type of the mapping is picked from isUpload.
    const UlxMappedImage mapped;
};

// The result starts as a copy of the given format, so outside plane-by-plane uploads a format
// comes back unchanged. CopySlice applies this to the image and HostSurface to the host format, so
// both sides name the same plane in a pass.
UlxFormat HostCopy::PassFormat(const UlxFormat& format, u32 pass) const {
    UlxFormat result = format;
    if (GoesPlaneByPlane()) context->device->formatUtils->GetPlaneFormat(&format, pass, &result);
    return result;
}

// Describes one layer of the application's memory as a surface. `stored` must have its CPU
// addresses already, as a read-back derives the places of the further planes from them.
BltSurface HostCopy::HostSurface(u32 pass, u32 layer, const BltSurface& stored) const {
    const _ZEBPIXELFORMAT format = PassFormat(*host.format, pass).pixelFormat;
    // The surface reaches from the origin to the far edge of the box, not just over the box. With
    // x from 4 to 20 it is 20 wide, and the rectangle in CopySlice then picks columns 4 to 19.
    const u32 width = u32(host.box.x1), height = u32(host.box.y1);
    BltSurface surface = {.width = width,
                          .height = height,
                          .planeWidth = width,
                          .planeHeight = height,
                          .format = image.keepSrgb ? format : BltLinearTwin(format),
                          .yuv = stored.yuv};
    const UlxBltHostImage::Plane& first = host.planes[pass];
    u8* slice = address + first.offset + first.slicePitch * layer;
    surface.plane[0] = {.cpuAddress = slice, .pitch = first.rowPitch};
    for (u32 i = 1; i < UlxPixelInfo(format).planes; ++i) {
        if (isUpload) {
            // In an upload the offset of a further plane counts from the slice of the first plane,
            // not from the start of the memory.
            surface.plane[i] = {.cpuAddress = slice + host.planes[i].offset,
                                .pitch = host.planes[i].rowPitch};
        } else if (stored.plane[i].cpuAddress) {
            // A read-back puts each further plane as far behind the first as it lies in the image,
            // with the image's pitch. host.planes[i] is not consulted for these, so the receiving
            // memory must have room for that layout.
            surface.plane[i] = {
                .cpuAddress = slice + (stored.plane[i].cpuAddress - stored.plane[0].cpuAddress),
                .pitch = stored.plane[i].pitch};
        }
    }
    return surface;
}

// Copies one layer in one pass. Both directions build the same two surfaces and rectangles, and
// isUpload only decides which is source and which destination.
BltStatus HostCopy::CopySlice(u32 pass, u32 imageLayer, u32 hostLayer) {
    const UlxBltSurfaceChoice choice = {.slot = image.subResource,
                                        .plane = pass,
                                        .layer = imageLayer,
                                        .allPlanes = !GoesPlaneByPlane(),
                                        .bottomUp = image.bottomUp,
                                        .linearView = !image.keepSrgb};
    BltSurface stored;
    UlxRect storedRect = UlxRectOfBox(image.box);
    context->bltLib->SetupBltSurface(&stored, image.resource, choice, PassFormat(UlxFormatOf(image), pass),
                                     &storedRect);
    BltMakeTopDown(&stored, &storedRect);
    // Attach gives the stored surface its CPU addresses. It has to come before HostSurface, which
    // measures the distances between planes with them.
    mapped.Attach(&stored);
    const BltSurface client = HostSurface(pass, hostLayer, stored);
    const UlxRect clientRect = UlxRectOfBox(host.box);

    BltExecSwCopy exec;
    // Equal formats let the bytes go over unconverted. Both sides follow keepSrgb, so an sRGB
    // image and its linear twin don't differ here merely because one side dropped the encoding.
    exec.options.raw = client.format == stored.format;
    exec.srcSurface = isUpload ? &client : &stored;
    exec.dstSurface = isUpload ? &stored : &client;
    exec.srcRects = {isUpload ? &clientRect : &storedRect, 1};
    exec.dstRects = {isUpload ? &storedRect : &clientRect, 1};
    // The orientation is worked out from the application's side towards the image. A read-back
    // goes the other way and so needs the inverse.
    const UlxOrientation toMemory(image.box, image.resource->SubResource(image.subResource)->rotation,
                                  image.bottomUp);
    (isUpload ? toMemory : toMemory.Inverse()).ApplyTo(&exec);
    if (isUpload) {
        const UlxSettings& settings = *context->settings;
        exec.mtEnable = settings.swCopyMultiThreaded;
        exec.mtMaxThreads = settings.swCopyMaxThreads;
        exec.mtNumBands = settings.swCopyNumBands;
        exec.mtMinBytes = settings.swCopyMtMinBytes;
        context->binLog.DriverFlow("Copy from addr: %p to addr: %p", client.plane[0].cpuAddress,
                                   stored.plane[0].cpuAddress);
    }
    return context->bltLib->Device()->ExecSwCopy(exec);
}

// Goes through the passes and, in each, the layers. The first failure stops the layer loop, and
// since status is kept, a second pass then copies nothing either.
UlxBltStatus HostCopy::Run() {
    if (!mapped.IsMapped()) return UlxBltStatus::NotDone;
    const UlxLayerRange imageLayers(image.box, UlxFormatOf(image).pixelFormat,
                                    image.resource->SubResource(image.subResource)->depth),
        hostLayers(host.box, host.format->pixelFormat, u32(host.box.z1));
    BltStatus status = BltStatus::Ok;
    for (u32 pass = 0; pass < (GoesPlaneByPlane() ? 2 : 1); ++pass) {
        // The image and the host box may give different numbers of layers. The smaller one counts,
        // so with 6 layers in one and 4 in the other, 4 are copied and neither side is overrun.
        for (u32 i = 0; i < std::min(imageLayers.count, hostLayers.count) && status == BltStatus::Ok; ++i) {
            status = CopySlice(pass, imageLayers.first + i, hostLayers.first + i);
        }
    }
    return UlxCpuBltStatus(status);
}

}  // namespace

UlxBltStatus UlxBltLib::CopyBltSw(const UlxBltCopy& copy) {
    const UlxDbgTraceEntryPointAuto trace("CopyBltSw", kUlxTraceRendering);
    const UlxBltImage &src = copy.src, &dst = copy.dst;
    context->binLog.Copy(UlxLogRegionOf(src), UlxLogRegionOf(dst), false, false);
    // A wait lets go of the share group's mutex. So the source may have moved when the destination is ready,
    // and then has to be waited for in its new place.
    u32 changes;
    do {
        // The count is taken before either wait and compared after both. If it went from 5 to 6
        // meanwhile, the source is prepared once more.
        changes = src.resource->changeCount;
        if (src.resource->PrepareCpuAccess(context, src.subResource, UlxAccessType::Read) != UlxStatus::Ok ||
            dst.resource->PrepareCpuAccess(context, dst.subResource, UlxAccessType::ReadWrite) !=
                UlxStatus::Ok) {
            return UlxBltStatus::NotDone;
        }
    } while (changes != src.resource->changeCount);

    // Reading is asked for as well as writing, because CopyStep may blend with what it has just
    // written, and because this mapping also serves as the source when both images share their
    // memory.
    const UlxMappedImage to(context, dst.resource, dst.subResource, UlxAccessType::ReadWrite,
                            UlxWriterOf(copy));
    std::optional<UlxMappedImage> other;
    // The same memory is mapped only once. `other` then stays empty and `from` refers to `to`.
    if (src.resource->GfxMem(src.subResource) != dst.resource->GfxMem(dst.subResource)) {
        other.emplace(context, src.resource, src.subResource, UlxAccessType::Read);
    }
    const UlxMappedImage& from = other ? *other : to;
    if (!from.IsMapped() || !to.IsMapped()) return UlxBltStatus::NotDone;
    dst.resource->HwNotifyOverwrite(dst.subResource);

    const UlxBltCopyPlan plan(context, copy);
    BltStatus status = BltStatus::Ok;
    for (u32 pass = 0; pass < plan.PassCount(); ++pass) {
        // A pass that isn't wanted runs no layers, but the later passes still get their turn.
        // After a failure no further step runs in any pass.
        for (u32 index = 0; index < plan.LayerCount() && plan.IsWanted(pass) && status == BltStatus::Ok;
             ++index) {
            UlxBltCopyPlan::Step step;
            plan.Describe(pass, index, &step);
            // The addresses are attached anew for each step, since Describe fills in a fresh pair
            // of surfaces.
            from.Attach(&step.src);
            to.Attach(&step.dst);
            status = CopyStep(device, &step);
        }
    }
    return UlxCpuBltStatus(status);
}

UlxBltStatus UlxBltLib::CopyHostPtrBlt(const UlxBltCopyHostPtr& copy) {
    // HostCopy looks up the sub-resource for its depth and rotation without a test for null, so a
    // missing one has to be turned away before it is built.
    if (!copy.dst.resource->SubResource(copy.dst.subResource)) return UlxBltStatus::NotDone;
    const UlxDbgTraceEntryPointAuto trace("CopyHostPtrBltSw", kUlxTraceRendering);
    context->binLog.DriverFlow("CPU Copy from src buffer: %p. Copy next with more data", copy.srcAddress);
    context->binLog.Copy({.rect = UlxRectOfBox(copy.src.box)}, UlxLogRegionOf(copy.dst), false, false);
    // A surface has no address that is only for reading.
    u8* address = static_cast<u8*>(const_cast<void*>(copy.srcAddress));
    return HostCopy(context, HostCopy::Direction::Upload, copy.dst, copy.src, address).Run();
}

UlxBltStatus UlxBltLib::ReadHostPtrBlt(const UlxBltReadHostPtr& read) {
    if (!read.src.resource->SubResource(read.src.subResource)) return UlxBltStatus::NotDone;
    const UlxDbgTraceEntryPointAuto trace("ReadHostPtrBltSw", kUlxTraceRendering);
    context->binLog.DriverFlow("CPU read of pResource = %p", static_cast<void*>(read.src.resource));
    return HostCopy(context, HostCopy::Direction::ReadBack, read.src, read.dst,
                    static_cast<u8*>(read.dstAddress))
        .Run();
}
