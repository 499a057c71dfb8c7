// Copies between sub-resources: the choice between GPU and CPU, and the GPU's part.

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/transfer/ulxbltcopyplan.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/transfer/ulxbltstream.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxrounding.h"
#include "ulx/util/ulxthreads.h"

namespace {

constexpr u32 kMaxPasses = 3;

void LogStep(const UlxContext* context, const UlxBltCopyPlan::Step& step) {
    if (!UlxDebugOn(kUlxDebugBlit)) return;
    const UlxRect &from = step.srcRect, &to = step.dstRect;
    UlxLogBltAddresses(context, step.src, step.dst);
    UlxDbgOutputMsg("   SrcRect (T,L): (%d, %d) (B,R): (%d, %d)\n", from.top, from.left, from.bottom,
                    from.right);
    UlxDbgOutputMsg("   DstRect (T,L): (%d, %d) (B,R): (%d, %d)\n", to.top, to.left, to.bottom, to.right);
}

// Another context may have made an image smaller since the caller has looked at it. The CPU copies what is
// left. A blit that is scaled or clipped may begin outside its source in any case, and reads the edge there.
bool StaysInside(const UlxBltCopyPlan::Step& step) {
    const auto contains = [](const BltSurface& image, const UlxRect& rect) {
        return rect.right <= i32(std::max(image.width, image.planeWidth)) &&
               rect.bottom <= i32(std::max(image.height, image.planeHeight));
    };
    const UlxRect &from = step.srcRect, &to = step.dstRect, *clip = step.copy.clipRect;
    const bool mayBeginOutside = clip || from.Width() != to.Width() || from.Height() != to.Height();
    return contains(step.dst, clip ? *clip : to) && (mayBeginOutside || contains(step.src, from));
}

// Empty, for all of it, where the image has rows in another order, or planes with pixels of their own.
UlxRect WrittenPart(const UlxBltCopy& copy) {
    const UlxSubResource& image = *copy.dst.resource->SubResource(copy.dst.subResource);
    if (copy.dst.bottomUp || image.planeCount != 1) return {};
    // The box of a blit may reach beyond the image, as may the last blocks of a compressed one.
    UlxRect part = {};
    UlxIntersectRects(copy.clipRect ? *copy.clipRect : UlxRectOfBox(copy.dst.box), UlxUnturnedExtent(image),
                      &part);
    return part;
}

// One copy on the GPU. Nothing is written unless there are engines for all of its passes.
class GpuCopy {
public:
    GpuCopy(UlxContext* context, const UlxBltCopy& request)
        : context(context), lib(*context->bltLib), request(request), plan(context, request) {}

    UlxBltStatus CopyBltHw();

private:
    bool ChooseEngine(u32 pass);
    bool IsAsync() const;
    void AwaitShaderWrites() const;
    u32 Writers() const;
    BltStatus WritePass(UlxBltStream* stream, u32 pass) const;

    UlxContext* const context;
    UlxBltLib& lib;
    const UlxBltCopy& request;
    const UlxBltCopyPlan plan;
    BltLibEngine engines[kMaxPasses] = {};
    bool readsUncompressed = false;
    bool writesUncompressed = false;
    bool storesPixels = false;  // as the 3D pipe does with a misaligned image, and then in any order
};

// Does without the compression of either side, where that is all that stands in the way.
bool GpuCopy::ChooseEngine(u32 pass) {
    UlxBltCopyPlan::Step step;
    plan.Describe(pass, 0, &step);
    storesPixels |= step.copy.options.dstIsBuffer;
    if (context->shareGroup->IsShared() && !StaysInside(step)) return false;
    const BltExecHwCopy exec = {step.copy};
    for (;;) {
        UlxBltEngineList list;
        BltUnsupportedOp reason;
        list.count = lib.Device()->GetEngineSupportCopy(list.engines, exec, &reason);
        if (list.count) {
            engines[pass] = list.Choose(context->settings->bltCopyEngine);
            return true;
        }
        if (reason == BltUnsupportedOp::RawIntoCompressed && step.dst.fenkCompressed) {
            step.dst.fenkCompressed = false;
            writesUncompressed = true;
        } else if (reason == BltUnsupportedOp::RawFromCompressed && step.src.fenkCompressed) {
            step.src.fenkCompressed = false;
            readsUncompressed = true;
        } else {
            return false;
        }
    }
}

bool GpuCopy::IsAsync() const {
    const auto memoryOf = [](const UlxBltImage& image) {
        return image.ignoreUse ? nullptr : image.resource->GfxMem(image.subResource);
    };
    return !request.neverAsync && lib.CanUseAsyncBlt(memoryOf(request.dst), memoryOf(request.src));
}

// A glMemoryBarrier has no effect before the next draw or dispatch. If a copy comes first, it would miss what
// shaders have stored and the GPU still has in its caches. So it does its part of the barrier itself.
void GpuCopy::AwaitShaderWrites() const {
    const auto isStoredTo = [&](const UlxBltImage& image) {
        return image.resource->GfxMem(image.subResource)->GetLastWriteType(context) ==
               UlxAccessType::ByShader;
    };
    if (context->api.pendingBarriers && (isStoredTo(request.src) || isStoredTo(request.dst))) {
        context->AddSyncEventsForWrite(UlxWriterBit(UlxAccessType::ByShader), context->api.pendingBarriers,
                                       UlxCmdBufType::Render);
    }
}

u32 GpuCopy::Writers() const {
    const auto isBuffer = [](const UlxBltImage& image) {
        return image.resource->kind == UlxDimensionType::None;
    };
    // For each layer WritePass looks for an engine again, so that it may become another one.
    if (plan.LayerCount() > 1 && (isBuffer(request.src) || isBuffer(request.dst)))
        return UlxBltOrder::kWritten;
    if (storesPixels) return UlxBltOrder::kWritten;
    u32 writers = 0;
    for (u32 pass = 0; pass < plan.PassCount(); ++pass) {
        if (plan.IsWanted(pass)) writers |= UlxBltOrder::WriterOf(engines[pass]);
    }
    return writers;
}

BltStatus GpuCopy::WritePass(UlxBltStream* stream, u32 pass) const {
    const UlxBltImage &src = request.src, &dst = request.dst;
    // The images of one resource lie apart; those of two may be the same memory.
    const bool mayOverlap = src.resource->GfxMem(src.subResource) == dst.resource->GfxMem(dst.subResource) &&
                            (src.resource != dst.resource || src.subResource == dst.subResource);
    for (u32 index = 0; index < plan.LayerCount(); ++index) {
        // The GPU begins a step while the last one is still under way, and could overwrite what that has yet
        // to read.
        if (mayOverlap && (index || pass)) context->HwInsertWaitForIdle(stream->Type());
        UlxBltCopyPlan::Step step;
        plan.Describe(pass, index, &step);
        step.src.fenkCompressed &= !readsUncompressed;
        step.dst.fenkCompressed &= !writesUncompressed;
        // The layers of a pixel buffer may differ in their alignment, and with it in their program.
        const bool isBuffer = step.src.plane[0].slicePitch % lib.Device()->HwTextureGpuAddrAlignment() ||
                              step.dst.plane[0].slicePitch % lib.Device()->HwTextureGpuAddrAlignment();
        BltExecHwCopy exec = {step.copy};
        exec.engine = engines[pass];
        if (index && isBuffer) {
            BltUnsupportedOp reason;
            if (lib.Device()->GetEngineSupportCopy({&exec.engine, 1}, exec, &reason) == 0)
                return BltStatus::Invalid;
        }
        if (index == 0 || isBuffer) {
            LogStep(context, step);
            BLT_TRY(stream->Write(BltSetupCopy{exec.options, &step.src, &step.dst, exec.engine}));
        }
        BLT_TRY(stream->Write(exec));
    }
    return BltStatus::Ok;
}

UlxBltStatus GpuCopy::CopyBltHw() {
    const UlxBltImage &src = request.src, &dst = request.dst;
    if (plan.LayerCount() == 0) return UlxBltStatus::DoneOnGpu;  // another context has taken them away
    for (u32 pass = 0; pass < plan.PassCount(); ++pass) {
        if (plan.IsWanted(pass) && !ChooseEngine(pass)) return UlxBltStatus::NotDone;
    }
    const auto changes = [&] { return src.resource->changeCount + dst.resource->changeCount; };
    const u32 before = changes();
    if (readsUncompressed && src.resource->Decompress(context, src.subResource) != UlxStatus::Ok)
        return UlxBltStatus::NotDone;
    if (writesUncompressed && dst.resource->Decompress(context, dst.subResource) != UlxStatus::Ok)
        return UlxBltStatus::NotDone;
    // A decompression lets go of the mutex, and another context may have moved an image meanwhile. The
    // engines were chosen for its old layout, so the copy begins anew.
    if (changes() != before) return GpuCopy(context, request).CopyBltHw();

    const bool isAsync = IsAsync();
    context->binLog.Copy(UlxLogRegionOf(src), UlxLogRegionOf(dst), true, !isAsync);
    if (!isAsync) context->buckets->BucketBltSetup();
    const UlxOpenRecord record(context->cmdMgr);
    UlxBltStream stream(context, isAsync ? UlxCmdBufType::Blit : UlxCmdBufType::Render);
    context->HwPreBlt(stream.Type());
    if (!isAsync) AwaitShaderWrites();
    context->HwProcessFrameBufferCachePreBlt(stream.Type(), false, nullptr, UlxBltType::Async);
    const auto placeOf = [](const UlxBltImage& image) {
        return UlxBltOrder::Image(image.resource->GfxMem(image.subResource), image.resource,
                                  image.subResource);
    };
    lib.OrderBlt(stream.Type(), placeOf(src), {placeOf(dst), Writers()});

    src.resource->UpdateGfxMemReference(context->cmdMgr, src.subResource,
                                        isAsync ? kUlxAsyncBltRead : UlxAccessType::Read);
    dst.resource->UpdateGfxMemReference(context->cmdMgr, dst.subResource,
                                        isAsync ? kUlxAsyncBltWrite : kUlxBucketedBltWrite);
    // Before the surfaces are described, as the copy writes what is compressed from now on.
    UlxNoteImageWrite(context, dst.resource, dst.subResource, u32(dst.box.z0), u32(dst.box.z1),
                      UlxWriterOf(request), WrittenPart(request));

    BltStatus status = BltStatus::Ok;
    for (u32 pass = 0; pass < plan.PassCount() && status == BltStatus::Ok; ++pass) {
        if (plan.IsWanted(pass)) status = WritePass(&stream, pass);
    }
    context->HwProcessFrameBufferCachePostBlt(stream.Type(), false, nullptr);
    lib.FinishBlt(isAsync ? UlxBltType::Async : UlxBltType::Bucketed, &stream);
    return UlxGpuBltStatus(status);
}

// An axis of the boxes, and the size of a format's blocks along it.
struct Axis {
    i32 UlxBox::* start;
    i32 UlxBox::* end;
    u8 UlxPixelFormatInfo::* block;

    i32 Extent(const UlxBox& box) const { return std::abs(box.*end - box.*start); }
    // Returns false when that may cut through a block, or between pixels that share their chroma.
    bool Cut(i32 length, UlxBltImage* first, UlxBltImage* second) const {
        const UlxPixelFormatInfo& info = UlxPixelInfo(UlxFormatOf(*first).pixelFormat);
        const UlxBox box = first->box;
        const i32 middle = box.*start + (box.*end > box.*start ? length : -length);
        first->box.*end = second->box.*start = middle;
        return !info.IsYuv() && middle % info.*block == 0;
    }
};

// Halves a copy across its outermost axis. Returns false when the halves wouldn't give the pixels of the
// whole.
bool Halve(const UlxBltCopy& whole, UlxBltCopy* first, UlxBltCopy* second) {
    constexpr Axis kAxes[] = {
        {&UlxBox::z0, &UlxBox::z1, &UlxPixelFormatInfo::blockDepth},
        {&UlxBox::y0, &UlxBox::y1, &UlxPixelFormatInfo::blockHeight},
        {&UlxBox::x0, &UlxBox::x1, &UlxPixelFormatInfo::blockWidth},
    };
    const Axis* axis =
        std::ranges::find_if(kAxes, [&](const Axis& a) { return a.Extent(whole.dst.box) > 1; });
    if (axis == std::end(kAxes)) return false;
    const i64 srcExtent = axis->Extent(whole.src.box), dstExtent = axis->Extent(whole.dst.box),
              dstHalf = dstExtent / 2;
    *first = *second = whole;
    return srcExtent * dstHalf % dstExtent == 0 &&
           axis->Cut(i32(srcExtent * dstHalf / dstExtent), &first->src, &second->src) &&
           axis->Cut(i32(dstHalf), &first->dst, &second->dst);
}

u32 SubdivisionLevels(const UlxSettings& settings, const UlxBltCopy& copy) {
    const bool mayOverlap =
        copy.src.resource == copy.dst.resource && copy.src.subResource == copy.dst.subResource;
    // The axes of a turned image aren't those of its destination.
    if (!settings.bltSubdivideCopies || mayOverlap || copy.srcTransform != UlxRotationAngle::None) return 0;
    const UlxBox& box = copy.src.box;
    const u64 bytes = u64(std::abs(box.x1 - box.x0)) * u64(std::abs(box.y1 - box.y0)) *
                      u64(std::abs(box.z1 - box.z0)) * UlxElementSize(UlxFormatOf(copy.src).pixelFormat);
    const u64 pieces = bytes / std::max(settings.bltSubdivideMinBytes, 1u);
    return std::min(UlxLog2(u32(std::min<u64>(pieces, UINT32_MAX))), settings.bltSubdivideMaxLevels);
}

bool IsProtected(const UlxBltImage& image) {
    return image.resource->flags & UlxResourceFlag::kProtected;
}

// Why content protection rules the copy out; null when it doesn't.
const char* ProtectionFault(const UlxContext* context, const UlxBltCopy& copy) {
    if (!context->traits.protectedContent && (IsProtected(copy.src) || IsProtected(copy.dst))) {
        return "Error: Attempting to read or write to secure mem but content protection is disabled for the "
               "context. Undefined result.";
    }
    if (IsProtected(copy.src) && !IsProtected(copy.dst)) {
        return "Error: Attempting to write from secure to unsecure mem with content protection enabled. "
               "Undefined result.";
    }
    return nullptr;
}

bool IsKeptFromGpu(const UlxSettings& settings, const UlxBltCopy& copy) {
    const auto mayBeCompressed = [](const UlxBltImage& image) {
        return image.resource->HwCompressionEnabled(image.subResource);
    };
    const bool isPlain = copy.raw && !copy.linearFilter && !copy.yuvToRgb && !copy.halveDepth;
    return settings.preferSwBltFlags & UlxPreferSwBlt::kCopy && isPlain && !mayBeCompressed(copy.src) &&
           !mayBeCompressed(copy.dst);
}

using PrepareAccess = UlxStatus (UlxResource::*)(UlxContext*, u32);

bool Prepare(UlxContext* context, const UlxBltImage& image, PrepareAccess access) {
    return image.resource->SubResource(image.subResource) &&
           (image.resource->*access)(context, image.subResource) == UlxStatus::Ok &&
           image.resource->GfxMem(image.subResource);
}

}  // namespace

// In pieces the GPU can give way to another context in the middle of a large copy. The CPU takes over a piece
// that fails, and no more: a blend must not be done twice.
UlxBltStatus UlxBltLib::SubdivideBlt(const UlxBltCopy& copy, u32 levels) {
    if (UlxBltCopy first, second; levels != 0 && Halve(copy, &first, &second)) {
        const UlxBltStatus status = SubdivideBlt(first, levels - 1);
        return status == UlxBltStatus::NotDone ? status : std::max(status, SubdivideBlt(second, levels - 1));
    }
    const UlxBltStatus status = GpuCopy(context, copy).CopyBltHw();
    const bool isDone = status == UlxBltStatus::DoneOnGpu;
    if (UlxDebugOn(kUlxDebugBlit))
        UlxDbgOutputMsg("Device:%p Was requested HW blt successful: %d\n", static_cast<void*>(context),
                        int(isDone));
    return isDone || IsProtected(copy.dst) ? status : CopyBltSw(copy);
}

UlxBltStatus UlxBltLib::CopyBlt(const UlxBltCopy& copy) {
    UlxMutexLock lock(context->shareGroup->mutex);
    // The destination first, as that may move the source too.
    if (!Prepare(context, copy.dst, &UlxResource::PrepareWriteAccess) ||
        !Prepare(context, copy.src, &UlxResource::PrepareGpuAccess)) {
        return UlxBltStatus::NotDone;
    }
    if (const char* fault = ProtectionFault(context, copy)) {
        if (UlxDebugOn(kUlxDebugBlit)) UlxDbgOutputMsg("%s", fault);
        UlxProcessKHRPrint(&context->khrDebug, UlxDebugGroupToGLKHRDebugSource(kUlxDebugBlit),
                           UlxKhrDebugType::Error, "%s", fault);
        return UlxBltStatus::NotDone;
    }
    const auto isEmpty = [](const UlxBox& box) {
        return box.x0 == box.x1 || box.y0 == box.y1 || box.z1 <= box.z0;
    };
    if (isEmpty(copy.src.box) || isEmpty(copy.dst.box)) return UlxBltStatus::DoneOnCpu;

    // The CPU can't reach protected memory, and the GPU of a context with content protection writes no other.
    const bool isProtected = IsProtected(copy.dst);
    // The internal context has no stream for blits.
    if (context->traits.internal) return isProtected ? UlxBltStatus::NotDone : CopyBltSw(copy);
    bool onGpu = isProtected || !IsKeptFromGpu(*context->settings, copy);
    if (onGpu && context->traits.protectedContent && !isProtected) {
        UlxReportPerformance(&context->khrDebug,
                             "Low perf software blt due to unprotected destination but content protection "
                             "enabled for context.");
        onGpu = false;
    }
    return onGpu ? SubdivideBlt(copy, SubdivisionLevels(*context->settings, copy)) : CopyBltSw(copy);
}

_ZEBPIXELFORMAT UlxBltLib::GetCopyPixFormat(_ZEBPIXELFORMAT format, u32 multiplier) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    if (info.compressed) {
        const bool isSmallBcBlock = format <= ZEB_PIXELFORMAT_BC5_SNORM && info.elementSize == 8;
        return isSmallBcBlock ? ZEB_PIXELFORMAT_B5G6R5_UNORM : ZEB_PIXELFORMAT_B8G8R8A8_UNORM;
    }
    switch (info.planes > 1 ? 0 : u64(multiplier) * info.elementSize) {
        case 1:
            return ZEB_PIXELFORMAT_R8_UNORM;
        case 2:
            return ZEB_PIXELFORMAT_R16_UNORM;
        case 4:
            return ZEB_PIXELFORMAT_R32_FLOAT;
        case 8:
            return ZEB_PIXELFORMAT_R32G32_FLOAT;
        case 12:
            return ZEB_PIXELFORMAT_R32G32B32_FLOAT;
        case 16:
            return ZEB_PIXELFORMAT_R32G32B32A32_FLOAT;
        default:
            return format;
    }
}

_ZEBPIXELFORMAT UlxBltLib::GetClearUavUintPixFormat(_ZEBPIXELFORMAT format) {
    switch (UlxElementSize(format)) {
        case 1:
            return ZEB_PIXELFORMAT_R8_UINT;
        case 2:
            return ZEB_PIXELFORMAT_R16_UINT;
        case 4:
            return ZEB_PIXELFORMAT_R32_UINT;
        case 8:
            return ZEB_PIXELFORMAT_R32G32_UINT;
        case 12:
            return ZEB_PIXELFORMAT_R32G32B32_UINT;
        case 16:
            return ZEB_PIXELFORMAT_R32G32B32A32_UINT;
        default:
            return format;
    }
}
