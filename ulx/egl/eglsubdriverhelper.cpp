#include "kestrix_utils.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsyncs.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxenvironment.h"
#include "ulx/egl/eglapi.h"
#include "ulx/egl/eglcontext.h"
#include "ulx/egl/eglresources.h"
#include "ulx/egl/eglsync.h"
#include "ulx/egl/eglthreadstate.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

// The driver's services to the sub-driver: memory, fences, timestamps and settings.

namespace {

// Kernel flags for mapping foreign memory, by EglSubDriverMemInfo::objectType.
constexpr u32 kMapFlagsByObjectType[] = {0x800, 0x1200};

// To the log, and to the application if the thread has a context.
void Report(const char* text) {
    ULX_EGL_DEBUG("%s", text);
    if (UlxContext* context = EglThreadState::CurrentUlxContext()) {
        UlxProcessKHRPrint(&context->khrDebug, UlxKhrDebugSource::Egl, UlxKhrDebugType::Error, "%s", text);
    }
}

template <class T>
T* HandleOf(const EglMemoryDesc* memory) {
    return memory ? reinterpret_cast<T*>(memory->handle) : nullptr;
}

EGLint CreateStorage(UlxContext* context, UlxResource* resource, u32 width, u32 height,
                     EGLPIXELFORMAT pixelFormat, EglMemoryType type) {
    const UlxFormat format = EglResources::ResolveFormat(context, _ZEBPIXELFORMAT(pixelFormat));
    if (!format.pixelFormat || !width || !height ||
        resource->CreateSubResource(
            {.context = context, .width = width, .height = height, .format = &format}) != UlxStatus::Ok) {
        return EGL_BAD_ALLOC;
    }
    if (EglResources::SetCompression(context, resource, type & kEglMemoryCompressed) != UlxStatus::Ok) {
        ULX_EGL_ERROR(EGL_BAD_PARAMETER, "Format not supported for FENK");
    } else if (resource->PreparePackedGpuAccess(context, EglResources::kOnlyImage) == UlxStatus::Ok) {
        return EGL_SUCCESS;
    }
    ULX_EGL_ERROR(EGL_BAD_ACCESS, "Failed to initialize UlxResource");
    return EGL_BAD_ACCESS;
}

}  // namespace

// --- Memory

EGLint EglSubDriverHelper::AllocateMemory(unsigned width, unsigned height, EGLPIXELFORMAT format,
                                          EglMemoryType type, EglMemoryDesc* memory) {
    if (!memory) return EGL_BAD_PARAMETER;
    const EglUlxContextAccess context;
    UlxResource* resource = context ? EglResources::Create(context, UlxMemType::EGLSurfaceWindow,
                                                           type ? UlxResourceFlag::kTiled : 0)
                                    : nullptr;
    if (!resource) return EGL_BAD_ALLOC;
    if (const EGLint code = CreateStorage(context, resource, width, height, format, type);
        code != EGL_SUCCESS) {
        resource->Destroy(context);
        return code;
    }
    UlxGfxMem& storage = *resource->GfxMem(0);
    const void* host = storage.Map(context, 0, 0, UlxAccessType::None);
    if (!host) {
        resource->Destroy(context);
        return EGL_BAD_ALLOC;
    }
    memory->hostptr = reinterpret_cast<uintptr_t>(host);
    memory->gpuaddr = storage.GpuAddress();
    memory->size = storage.Size() - storage.BaseOffset();
    memory->type = type;
    memory->fd = -1;
    memory->handle = reinterpret_cast<uintptr_t>(resource);
    return EGL_SUCCESS;
}

void EglSubDriverHelper::FreeMemory(EglMemoryDesc* memory) {
    if (UlxResource* resource = HandleOf<UlxResource>(memory)) {
        resource->Destroy(EglUlxContextAccess());
        memory->handle = 0;
    } else {
        ULX_EGL_DEBUG("Invalid memory descriptor");
    }
}

EGLint EglSubDriverHelper::ReadMemory(EglMemoryDesc* memory, void* destination, unsigned offset,
                                      unsigned size) {
    const UlxResource* resource = HandleOf<UlxResource>(memory);
    if (!resource) {
        ULX_EGL_DEBUG("Invalid memory descriptor");
        return EGL_BAD_PARAMETER;
    }
    pvn_memdesc kernelMemory = resource->GfxMem(0)->PopulateMemDesc();
    if (EglProcessDevice()->pvn.memoryRead(&kernelMemory, destination, offset, size) == 0) return EGL_SUCCESS;
    ULX_EGL_DEBUG("Failed to read memory");
    return EGL_BAD_ACCESS;
}

EGLint EglSubDriverHelper::MapMemory(int fd, void* host, unsigned size, unsigned offset,
                                     EglMemoryDesc* memory, EglSubDriverMemInfo* info, unsigned flags) {
    const UlxDevice* device = EglProcessDevice();
    if (!device) return EGL_BAD_ACCESS;
    if (!memory || !info) return EGL_BAD_PARAMETER;
    if (info->objectType >= std::size(kMapFlagsByObjectType)) {
        char text[40];
        UlxOsUtils::Snprintf(text, sizeof text, "Invalid object type %d", int(info->objectType));
        Report(text);
        return EGL_BAD_PARAMETER;
    }
    UnmapMemory(memory);
    pvn_memdesc* record = UlxCallocArray<pvn_memdesc>(1, UlxMemType::EGLSubdriver);
    if (!record) return EGL_BAD_ALLOC;
    flags |= kMapFlagsByObjectType[info->objectType];
    if (device->pvn.memoryMapFd(fd, host, size, 0, info->mapType, record, flags) != 0) {
        Report("pvn_memory_map_ext_fd failed");
        UlxFree(record);
        return EGL_BAD_ACCESS;
    }
    memory->handle = reinterpret_cast<uintptr_t>(record);
    memory->gpuaddr = record->gpuaddr + offset;
    return EGL_SUCCESS;
}

EGLint EglSubDriverHelper::UnmapMemory(EglMemoryDesc* memory) {
    if (!memory) {
        ULX_EGL_DEBUG("NULL memory descriptor");
        return EGL_BAD_ALLOC;
    }
    pvn_memdesc* record = HandleOf<pvn_memdesc>(memory);
    if (!record) return EGL_SUCCESS;
    const UlxDevice* device = EglProcessDevice();
    const bool unmapped = device && device->pvn.memoryFree(device->pvnDevice, record) == 0;
    if (!unmapped) Report("pvn_memory_unmap_addr failed");
    UlxFree(record);
    memory->handle = 0;
    memory->gpuaddr = 0;
    return unmapped ? EGL_SUCCESS : EGL_BAD_ACCESS;
}

EGLint EglSubDriverHelper::RpcBlit(unsigned, unsigned, unsigned, EGLPIXELFORMAT, EglMemoryDesc*) {
    return EGL_BAD_ACCESS;
}

bool EglSubDriverHelper::UnpackClientBuffer(EGLClientBuffer buffer, EglUnpackedClientBuffer* unpacked) {
    const EglThreadState* thread = EglThreadState::GetThreadState();
    if (!thread) {
        ULX_EGL_DEBUG("Expected thread state is not present in UnpackClientBuffer");
        return false;
    }
    const EglDisplayAccess display(thread->CurrentDisplay());
    if (!display) {
        ULX_EGL_DEBUG("Expected display is not present in UnpackClientBuffer");
        return false;
    }
    const bool known = display.Session().subDriver->UnpackClientBuffer(buffer, unpacked);
    if (!known) ULX_EGL_DEBUG("Subdriver unpacking EGLClientBuffer failed");
    return known;
}

// --- Memory that a native window or image owns

void EglSubDriverHelper::CacheInvalidate(void* owner) {
    if (owner) static_cast<EglNativeStorage*>(owner)->Cache(EglCacheOperation::Invalidate);
}

void EglSubDriverHelper::CacheFlush(void* owner) {
    if (owner) static_cast<EglNativeStorage*>(owner)->Cache(EglCacheOperation::Flush);
}

bool EglSubDriverHelper::CpuMap(void* owner, UlxAccessType access, const UlxRect* rect, void** address) {
    return owner &&
           static_cast<EglNativeStorage*>(owner)->Map(u32(access & UlxAccessType::ReadWrite), rect, address);
}

void EglSubDriverHelper::CpuUnmap(void* owner) {
    if (owner) static_cast<EglNativeStorage*>(owner)->Unmap();
}

void EglSubDriverHelper::DestroyExternalObject(void* owner, void* expectedOperations) {
    constexpr int kLogPriorityError = 6;
    if (!owner) return;
    if (EglResources::OperationsOf(owner) == expectedOperations) {
        static_cast<EglNativeStorage*>(owner)->Destroy();
    } else {
        os_alog(kLogPriorityError, "Kestrix-UNKNOWN",
                "EGL: vptr sanity failed, skipping native image destroy");
    }
}

// --- Settings and contexts

EGLint EglSubDriverHelper::GetValue(EglCaps capability, int* value) {
    if (!EglThreadState::GetThreadState()) return EGL_BAD_ALLOC;
    const UlxDevice* device = EglProcessDevice();
    if (!device) return EGL_BAD_ACCESS;
    const UlxSettings& settings = device->environment->settings;
    const u32 values[] = {
        settings.subDriverCapability0,
        settings.preRotation,
        settings.subDriverCapability2,
        settings.subDriverCapability3,
        settings.subDriverCapability4,
        settings.packed24BitRgbConfigs,
        settings.preRotation ? settings.rotationAngle : 0,
        settings.subDriverCapability7,
        settings.subDriverCapability8,
        device->gpuFamilyId > kUlxPelkFamilyId,
    };
    if (capability >= std::size(values)) {
        ULX_EGL_DEBUG("Invalid capability 0x%x", capability);
        return EGL_BAD_PARAMETER;
    }
    *value = int(values[capability]);
    return EGL_SUCCESS;
}

void EglSubDriverHelper::GetOptimalEglFormat(int usage, EGLPIXELFORMAT format, EGLPIXELFORMAT* optimal) {
    if (!optimal) return;
    *optimal = format;
    int packed24BitRgb = 0;
    if (GetValue(kEglCapsPacked24BitRgb, &packed24BitRgb) != EGL_SUCCESS) return;
    if (format == ZEB_PIXELFORMAT_B5G6R5_UNORM && isFENKSupportedByGpu(ZEB_PIXELFORMAT_R5G6B5_UNORM) == 1) {
        *optimal = ZEB_PIXELFORMAT_R5G6B5_UNORM;
    } else if (format == ZEB_PIXELFORMAT_R8G8B8X8_UNORM && packed24BitRgb && usage == 0 &&
               isFENKSupportedByGpu(format) == 0) {
        *optimal = ZEB_PIXELFORMAT_R8G8B8_UNORM;
    }
}

int EglSubDriverHelper::IsValidNativeInfo(EglNativeInfo* info) {
    if (!info || !EglThreadState::GetThreadState()) return 0;
    switch (info->format) {
        case ZEB_PIXELFORMAT_R8G8B8A8_UNORM:
        case ZEB_PIXELFORMAT_R8G8B8A8_UNORM_SRGB:
        case ZEB_PIXELFORMAT_B5G6R5_UNORM:
        case ZEB_PIXELFORMAT_B8G8R8A8_UNORM:
        case ZEB_PIXELFORMAT_R8G8B8X8_UNORM:
        case ZEB_PIXELFORMAT_R8G8B8X8_UNORM_SRGB:
        case ZEB_PIXELFORMAT_R5G6B5_UNORM:
            return 1;
        default:
            return 0;
    }
}

int EglSubDriverHelper::IsValidContext(void* nativeDisplay) {
    const EglThreadState* thread = EglThreadState::GetThreadState();
    return thread && thread->CurrentContext() &&
           thread->CurrentContext()->Session().nativeDisplay == nativeDisplay;
}

void EglSubDriverHelper::Flush() {
    if (UlxContext* context = EglThreadState::CurrentUlxContext()) context->GlFlush();
}

// --- Fences, which are kernel sync objects

int EglSubDriverHelper::AddFenceEvent(unsigned pvnDevice, unsigned timestamp) {
    const UlxDevice* device = EglProcessDevice();
    int fd = -1;
    if (device && device->pvn.deviceAddFenceEvent(pvnDevice, timestamp, &fd) == 0) return fd;
    ULX_EGL_DEBUG("pvn_device_3d_add_fence_event failed");
    return -1;
}

int EglSubDriverHelper::CreateNativeFence(void** fence, int fd) {
    UlxContext* context = EglThreadState::CurrentUlxContext();
    if (!fence || !context) return 0;
    pvn_syncobj* sync = nullptr;
    if (fd != -1) {
        context->device->waitsForApplication = true;  // perhaps it opens the fence itself
        if (context->device->pvn.syncObjCreateFromFd(&sync, fd) != 0)
            Report("Creating sync object from FD failed");
    } else if (context->CreateSyncObj(&sync) != UlxStatus::Ok) {
        Report("Creating sync object failed");
    }
    *fence = sync;
    return sync != nullptr;
}

void EglSubDriverHelper::DestroyNativeFence(void* fence) {
    EglProcessDevice()->pvn.syncObjDestroy(static_cast<pvn_syncobj*>(fence));
}

EGLint EglSubDriverHelper::WaitOnNativeFence(void* fence, uint64_t nanoseconds) {
    return EglWaitForKernelSync(*EglProcessDevice(), static_cast<pvn_syncobj*>(fence), nanoseconds);
}

EGLint EglSubDriverHelper::InsertServerFence(void* fence) {
    UlxContext* context = EglThreadState::CurrentUlxContext();
    if (!context) return EGL_BAD_MATCH;
    auto* sync = static_cast<pvn_syncobj*>(fence);
    if (context->device->pvn.syncObjWait(sync, 0) == 0) return EGL_SUCCESS;
    UlxSyncs::BeginServerWait(context, nullptr);
    return UlxSyncs::InsertFence(context, sync) ? EGL_SUCCESS : EGL_BAD_PARAMETER;
}

int EglSubDriverHelper::DupNativeFence(void* fence, int* fd) {
    if (!fd) return kPvnFailed;
    *fd = -1;
    return EglProcessDevice()->pvn.syncObjDupFd(static_cast<pvn_syncobj*>(fence), fd);
}

// --- Timestamps

int EglSubDriverHelper::WaitOnTimestamp(unsigned timestamp, unsigned pvnContext) {
    const UlxDevice* device = EglProcessDevice();
    return device && EglThreadState::GetThreadState() &&
           device->pvn.commandWaitTimestamp(device->pvnDevice, pvnContext, timestamp, kPvnWaitForever) == 0;
}

// The timestamps that the sub-driver gets are submitted ones, so any thread can wait for them.
int EglSubDriverHelper::WaitForTimestampInfo(void* timestamp) {
    UlxDevice* device = EglProcessDevice();
    if (!timestamp || !device) return 0;
    UlxCmdMgr::WaitForTimestamp(device, EglThreadState::CurrentUlxContext(),
                                *static_cast<UlxTimestamp*>(timestamp));
    return 1;
}

int EglSubDriverHelper::AllocTimestampInfo(void** timestamp) {
    if (!timestamp) return 0;
    *timestamp = new (kUlxMemZeroed, UlxMemType::EGLSubdriver) UlxTimestamp;
    return *timestamp != nullptr;
}

int EglSubDriverHelper::CopyTimestampInfo(void* destination, void* source) {
    if (!destination || !source) return 0;
    *static_cast<UlxTimestamp*>(destination) = *static_cast<const UlxTimestamp*>(source);
    return 1;
}

void EglSubDriverHelper::DestroyTimestampInfo(void* timestamp) {
    delete static_cast<UlxTimestamp*>(timestamp);
}

void EglSubDriverHelper::ResetTimestampInfo(void* timestamp) {
    if (timestamp) *static_cast<UlxTimestamp*>(timestamp) = {};
}
