/*
 * Ties the blit library to a context. UlxInit hands the library its callbacks, the facts about the
 * GPU and memory for its shaders; after that, blits use the functions here to describe
 * sub-resources as surfaces and to find out whether they may overtake what is recorded. A blit
 * that needs ordering calls OrderBlt before its commands are written and FinishBlt after them. The
 * two orders, one for asynchronous blits and one for those in buckets, carry the knowledge about
 * earlier blits from one call to the next.
 */
#include "ulx/transfer/ulxbltlib.h"

#include <algorithm>
#include <limits>

#include "blt/bltformat.h"
#include "blt/bltrects.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxclears.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/transfer/ulxblits.h"
#include "ulx/transfer/ulxbltgeometry.h"
#include "ulx/transfer/ulxbltstream.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxthreads.h"

namespace {

constexpr u32 kShaderMemoryAlignment = 4096;
constexpr u32 kHwMode = 1;

// UlxCalloc gets a 32-bit size. A request for 4 GiB and 16 bytes would be cut down to 16 bytes, so
// it is refused with null instead.
void* AllocSysMemCb(void*, size_t size) {
    return size <= std::numeric_limits<u32>::max() ? UlxCalloc(u32(size), kUlxMemZeroed, UlxMemType::BltLib)
                                                   : nullptr;
}

void FreeSysMemCb(void*, void* memory) {
    UlxFree(memory);
}

void* CreateMutexCb(void*) {
    return UlxMutex::Create(UlxMutexLevel::Blit);
}
void DestroyMutexCb(void*, void* mutex) {
    static_cast<UlxMutex*>(mutex)->Destroy();
}
void LockMutexCb(void*, void* mutex) {
    static_cast<UlxMutex*>(mutex)->Lock();
}
void UnlockMutexCb(void*, void* mutex) {
    static_cast<UlxMutex*>(mutex)->Unlock();
}

void* CreateSemaphoreCb(void*) {
    return UlxSemaphore::Create();
}
void DestroySemaphoreCb(void*, void* semaphore) {
    static_cast<UlxSemaphore*>(semaphore)->Destroy();
}
void WaitSemaphoreCb(void*, void* semaphore) {
    static_cast<UlxSemaphore*>(semaphore)->Wait();
}
void UnlockSemaphoreCb(void*, void* semaphore) {
    static_cast<UlxSemaphore*>(semaphore)->Unlock();
}
// Only a timeout is told apart from other failures, which all become Invalid.
BltStatus WaitWithTimeoutSemaphoreCb(void*, void* semaphore, u32 milliseconds) {
    const UlxStatus status = static_cast<UlxSemaphore*>(semaphore)->WaitWithTimeout(milliseconds);
    if (status == UlxStatus::Ok) return BltStatus::Ok;
    return status == UlxStatus::TimedOut ? BltStatus::TimedOut : BltStatus::Invalid;
}

// Whatever the reason for a failure, the library hears of it as OutOfMemory, and `thread` stays
// unwritten.
BltStatus CreateThreadCb(void*, BltThreadFunc entry, void* argument, BltThread* thread) {
    pthread_t started;
    if (UlxOsUtils::ThreadCreate(entry, argument, &started) != UlxStatus::Ok) return BltStatus::OutOfMemory;
    *thread = BltThread(started);
    return BltStatus::Ok;
}
// Only waits for the thread to end and doesn't stop it. The entry function has to be on its way
// out by then, or the caller hangs.
void TerminateWaitThreadCb(void*, BltThread thread) {
    UlxOsUtils::ThreadJoin(pthread_t(thread));
}
// Returns the value after the increment: the first caller on a counter of 0 gets 1.
u32 IncAtomicCb(void*, u32* value) {
    return __atomic_add_fetch(value, 1, __ATOMIC_SEQ_CST);
}

u32 GetOnlineCountCpuCb(void*, u32* mask) {
    return UlxOsUtils::CpuGetOnlineCount(mask);
}
u32 GetTotalCountCpuCb(void*) {
    return UlxOsUtils::CpuGetTotalCount();
}
void SetThreadAffinityCpuCb(void*, u32 cpu) {
    // CPU 5 becomes the mask 32. The mask has 32 bits, and a shift by more than 31 would be
    // undefined, so higher numbers give an empty mask.
    UlxOsUtils::SetThreadAffinity(cpu < 32 ? 1u << cpu : 0);
}

// None of these callbacks uses its first argument, so one constant table serves all contexts.
constexpr BltSyncCallbacks kSyncCallbacks = {
    .createMutex = CreateMutexCb,
    .destroyMutex = DestroyMutexCb,
    .lockMutex = LockMutexCb,
    .unlockMutex = UnlockMutexCb,
    .createSemaphore = CreateSemaphoreCb,
    .destroySemaphore = DestroySemaphoreCb,
    .waitSemaphore = WaitSemaphoreCb,
    .waitWithTimeoutSemaphore = WaitWithTimeoutSemaphoreCb,
    .unlockSemaphore = UnlockSemaphoreCb,
    .createThread = CreateThreadCb,
    .terminateWaitThread = TerminateWaitThreadCb,
    .incAtomic = IncAtomicCb,
    .getOnlineCountCpu = GetOnlineCountCpuCb,
    .getTotalCountCpu = GetTotalCountCpuCb,
    .setThreadAffinityCpu = SetThreadAffinityCpuCb,
};

// The size leaves out what lies before the base offset: 4096 bytes with an offset of 256 are
// described as 3840. Without memory the description is empty, as for the shaders of a GPU that
// needs none.
BltMemDesc Describe(UlxGfxMem* memory, void* cpuAddress) {
    return memory
               ? BltMemDesc{memory, memory->GpuAddress(), cpuAddress, memory->Size() - memory->BaseOffset()}
               : BltMemDesc{};
}

}  // namespace

// The result is null from the start, so that a failed allocation leaves no stray pointer with the
// caller.
UlxStatus UlxBltLib::Create(UlxContext* context, UlxBltLib** bltLib) {
    *bltLib = nullptr;
    UlxBltLib* made = new (std::nothrow) UlxBltLib(context);
    return made ? UlxFinishCreate(made->UlxInit(), made, bltLib) : UlxStatus::OutOfMemory;
}

UlxStatus UlxBltLib::UlxInit() {
    const UlxDevice& gpu = *context->device;
    const UlxSettings& settings = *context->settings;
    void* shaderAddress = nullptr;
    // This has to come before the creation data are filled in, as they contain its address. A size
    // of 0 means that the GPU needs no such memory, and shaderGfxMem stays null.
    if (const u32 size = BltDevice::MinShaderVidMemNeededInBytes(gpu.gpuFamilyId)) {
        ULX_TRY(UlxGfxMem::Create({.context = context,
                                   .size = size,
                                   .alignment = kShaderMemoryAlignment,
                                   .type = UlxMemType::BltLib},
                                  &shaderGfxMem));
        shaderAddress = shaderGfxMem->Map(context, 0, 0, UlxAccessType::Write);
    }

    BltCreate create = {
        .memory = {this, AllocSysMemCb, FreeSysMemCb},
        .sync = kSyncCallbacks,
        .hw =
            {
                .familyCode = gpu.gpuFamilyId,
                .chipModelId = u32(gpu.chipModel),
                .chipRevisionId = gpu.ChipRevision(),
                .highestBankBitValid = true,
                .highestBankBit = context->HwGetHighestBankBit(),
                .hwMode = kHwMode,
                .hwOptions = {.writeDstSize = true},
                .devOptions =
                    {
                        .rgb10UintAltFormat = settings.bltRgb10UintAltFormat,
                        .noK2dColorFill = settings.bltNoK2dColorFill,
                        .noK2dRawCopy = settings.bltNoK2dRawCopy,
                        .k2dMode3 = settings.bltK2dMode3,
                    },
                .eventMem = Describe(context->HwEventMemory(), nullptr),
                .shaderMem = Describe(shaderGfxMem, shaderAddress),
            },
        .logSystem = UlxOsUtils::LogSystem,
    };
    // Comes after the common values and right before Init, so that what the hardware layer changes
    // here is what the library gets.
    context->HwOverrideBltLibCreateData(&create);
    const BltStatus status = Init(&create);
    if (status == BltStatus::Ok) return UlxStatus::Ok;
    // Running out of memory keeps its own status; any other failure becomes Failed.
    return status == BltStatus::OutOfMemory ? UlxStatus::OutOfMemory : UlxStatus::Failed;
}

// The mapping from UlxInit is undone while the reference still holds the memory.
UlxBltLib::~UlxBltLib() {
    if (!shaderGfxMem) return;
    if (shaderGfxMem->IsMapped()) shaderGfxMem->Unmap(context);
    shaderGfxMem->DecRefCount(context);
}

void UlxBltLib::InsertBltStaticState(UlxCmdBufType type) {
    UlxBltStream stream(context, type);
    // If the write fails, the command manager is told that commands are lost. The record is
    // confirmed in either case.
    if (stream.Write(BltStaticSetup{}) != BltStatus::Ok) context->cmdMgr->LoseCommands();
    stream.Confirm();
}

void UlxBltLib::SetupBltSurface(BltSurface* surface, const UlxResource* resource,
                                const UlxBltSurfaceChoice& choice, const UlxFormat& format,
                                UlxRect* rect) const {
    const UlxSubResource* image = resource->SubResource(choice.slot);
    if (!image) return;
    const UlxPixelFormatInfo& stored = UlxPixelInfo(image->format.pixelFormat);
    const u32 firstPlane = choice.allPlanes ? 0 : choice.plane;
    surface->width = image->width;
    surface->height = image->height;
    // Planes are measured in blocks: 16 blocks of 4 pixels are 64. The blocks are those of the
    // stored format, not of `format`, because the stored one determines the layout.
    surface->planeWidth = image->planes[firstPlane].width * stored.blockWidth;
    surface->planeHeight = image->planes[firstPlane].height * stored.blockHeight;
    surface->numSamples = image->SampleCount();
    surface->format = choice.linearView ? BltLinearTwin(format.pixelFormat) : format.pixelFormat;
    surface->tileMode = image->tileMode;
    surface->origin = choice.bottomUp ? BltSurfaceOrigin::BottomUp : BltSurfaceOrigin::TopDown;
    surface->inTileMemory = false;

    // Another context may have given the image fewer layers since the caller has looked at them.
    const u32 layer = std::min(choice.layer, std::max(image->depth, 1u) - 1);
    const UlxGfxMem* memory = resource->GfxMem(choice.slot);
    // Without memory the surface still gets its sizes, pitches and format, but the addresses stay
    // 0, without offsets.
    const u64 base = memory ? memory->GpuAddress() : 0;
    for (u32 i = 0; i < (choice.allPlanes ? image->planeCount : 1); ++i) {
        const UlxSubResourcePlane& plane = image->planes[firstPlane + i];
        // Layers follow each other within a plane. With an offset of 4096 and layers of 1024
        // bytes, layer 3 begins 7168 bytes behind the base. An image with a depth of 0 is treated
        // as having one layer, or the clamp above would wrap around.
        surface->plane[i] = {
            .gpuAddress = memory ? base + plane.offset + plane.layerSize * layer : 0,
            .pitch = plane.pitch,
            .slicePitch = plane.layerSize,
        };
    }
    // Turned first and flipped second, since the flip refers to the rows of the turned image.
    // UlxOrientation keeps the same order.
    if (rect) {
        *rect = UlxTurnRect(*rect, *image);
        if (choice.bottomUp) BltVerticalFlipRect(rect);
    }
    // Last, so that the hardware layer finds the common fields filled in and can add to them or
    // replace them.
    resource->HwSetupBltSurface(context, choice, surface);
}

// Size, samples and tile mode are taken over from the whole surface; only the plane, the format
// and the compression flags differ.
BltSurface UlxBltLib::SetupSeperateStencilSurface(const BltSurface& depthStencil) {
    BltSurface stencil = depthStencil;
    stencil.plane[0] = {.gpuAddress = depthStencil.plane[1].gpuAddress,
                        .cpuAddress = depthStencil.plane[1].cpuAddress,
                        .pitch = depthStencil.plane[1].pitch,
                        .slicePitch = depthStencil.plane[1].slicePitch};
    stencil.plane[1] = {};
    stencil.format = ZEB_PIXELFORMAT_R8_UINT;
    // Copied along from the depth surface, and cleared so that the stencil bytes aren't described
    // as compressed.
    stencil.fenkCompressed = stencil.fenkOptionA = stencil.fenkOptionB = false;
    return stencil;
}

BltLibEngine UlxBltLib::ChooseBltEngine(std::span<const BltLibEngine> engines, UlxHwBltEngine preferred) {
    // The cast relies on both enumerations giving the same engine the same value. A preference
    // that matches nothing in the list falls back to the first engine.
    return EngineSupported(engines, BltLibEngine(preferred)) ? BltLibEngine(preferred) : engines[0];
}

bool UlxBltLib::EngineSupported(std::span<const BltLibEngine> engines, BltLibEngine engine) {
    return std::ranges::find(engines, engine) != engines.end();
}

// The two sides are treated differently because reads don't disturb each other. Memory that a
// bucket only reads may be the source of such a blit, but not its destination.
bool UlxBltLib::CanUseAsyncBlt(const UlxGfxMem* dst, const UlxGfxMem* src) const {
    return (!dst || (dst->IsReadAsyncOnlyCurrentContext(context) &&
                     dst->IsWrittenAsyncOnlyCurrentContext(context))) &&
           (!src || src->IsWrittenAsyncOnlyCurrentContext(context));
}

// Stricter than CanUseAsyncBlt: here a pending read counts for both memories. Null counts as not
// pending.
bool UlxBltLib::BltRequiresFlush(const UlxGfxMem* first, const UlxGfxMem* second) const {
    const auto isPending = [&](const UlxGfxMem* memory) {
        return memory && (memory->IsReadCurrentContext(context) || memory->IsWrittenCurrentContext(context));
    };
    return isPending(first) || isPending(second);
}

// Any stream but that of the asynchronous blits shares the order of the buckets.
UlxBltOrder& UlxBltLib::OrderOf(UlxCmdBufType type) {
    return type == UlxCmdBufType::Blit ? asyncOrder : bucketedOrder;
}

// Asynchronous blits belong to no bucket, so theirs is always 0 and the timestamp alone moves
// their place on.
UlxBltOrder::Place UlxBltLib::PlaceOfNext(UlxCmdBufType type) const {
    return {context->cmdMgr->CurrentTimestamp().Position(),
            type == UlxCmdBufType::Blit ? 0 : context->buckets->NextBltBucketId()};
}

void UlxBltLib::OrderBlt(UlxCmdBufType type, const UlxBltOrder::Image& source,
                         const UlxBltOrder::Target& first, const UlxBltOrder::Target& second) {
    // Add remembers the new blit and tells whether it has to wait for an earlier one. The wait
    // must stand in front of the blit's commands, so this call comes before they are written.
    if (OrderOf(type).Add(PlaceOfNext(type), source, first, second)) context->HwInsertWaitForIdle(type);
}

void UlxBltLib::PostBlt(UlxBltType type, UlxRenderBucket* bucket) {
    using namespace UlxRecorded;
    context->HwPostBlt(type, bucket);  // may flush, and leave the blit to the next submission
    // The flags are changed only after the call above. If that has flushed, they must describe the
    // submission that the blit is now part of.
    UlxRecordedFlags& recorded = context->buckets->recorded;
    // The blits' own shader programs lie there. The device may have written one for this blit, of which the
    // GPU's caches don't know yet.
    if (shaderGfxMem)
        context->QueuePartialCacheInvalidate(shaderGfxMem->GpuAddress(), shaderGfxMem->RequestedSize());
    switch (type) {
        case UlxBltType::Async:
            UlxBlits::SetAsyncBlitOccurred(context);
            break;
        case UlxBltType::Bucketed:
        case UlxBltType::BucketedResolve:
            // A blit in a bucket and an inline one both clear kDispatchLast. Asynchronous blits,
            // resolves and decompressions leave it as it is.
            recorded = (recorded | kBucketedBlit) & ~kDispatchLast;
            break;
        case UlxBltType::Inline:
            UlxBlits::SetInlineBlitOccurred(context);
            recorded &= ~kDispatchLast;
            break;
        case UlxBltType::Resolve:
        case UlxBltType::Decompress:
            recorded |= kResolvePass;
            break;
        case UlxBltType::MetaSurfaceClear:
            UlxClears::SetHwMetaSurfaceClearOccurred(context);
            break;
        default:
            break;
    }
}

// Does the closing steps in the order they need: PostBlt while the record is still open, then the
// end of the record, and only then the end of the bucket that holds it.
void UlxBltLib::FinishBlt(UlxBltType type, UlxBltStream* stream, UlxRenderBucket* bucket) {
    PostBlt(type, bucket);
    stream->Confirm();
    const bool hasBucket = type == UlxBltType::Bucketed || type == UlxBltType::BucketedResolve;
    if (hasBucket) context->buckets->BucketBltCmds();
    // The place is asked for again, after a possible flush in PostBlt and after the bucket is
    // closed, since both can change it. Types without a bucket of their own, apart from
    // asynchronous ones, take no part in either order.
    if (hasBucket || type == UlxBltType::Async) OrderOf(stream->Type()).End(PlaceOfNext(stream->Type()));
}
