/*
 * Implements what the kinds of images have in common: attribute queries, locking for the CPU, the
 * reference to the latest user, and the holds of OpenCL. LockImage and the queries for addresses
 * reach the memory through Map and give it up through Unmap; a non-null lockedMemory is what marks
 * an image as locked. The image's own mutex guards that state, while a global one guards the list
 * of images that OpenCL holds. The resource has to exist before its layout or address is queried,
 * as it is used without a null check.
 */
#include "ulx/egl/eglimage.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/egl/eglapi.h"
#include "ulx/egl/eglcontext.h"
#include "ulx/egl/eglimageformats.h"
#include "ulx/egl/eglresources.h"
#include "ulx/egl/eglthreadstate.h"

namespace {

constexpr u32 kPlanes = 3;

constinit UlxMutex s_heldByClMutex(UlxMutexLevel::Object);
EglImage* s_heldByCl = nullptr;  // with a reference each

// The plane that `attribute` asks about, if it is one of the three tokens from `first` on; else kPlanes or
// more.
u32 PlaneOf(EGLint attribute, EGLint first) {
    // A token below `first` wraps round to a huge number, so one comparison with kPlanes rejects
    // both sides: `first` + 2 gives 2, `first` - 1 gives 0xFFFFFFFF.
    return u32(attribute) - u32(first);
}

}  // namespace

// Has the image locked during a query, and leaves it as it was.
class EglImage::QueryLock {
public:
    // Members are set up in the order of their declaration: the context first, then the mutex, and
    // only under it is lockedMemory read. A failed Map records the error here, so users just test
    // the lock and return.
    explicit QueryLock(EglImage& image) : image(image), guard(&image.mutex), wasLocked(image.lockedMemory) {
        if (!wasLocked && !image.Map(context)) ULX_EGL_ERROR(EGL_BAD_ACCESS, "Image is not locked");
    }
    ~QueryLock() {
        if (!wasLocked && image.lockedMemory) image.Unmap(context);
    }
    explicit operator bool() const { return image.lockedMemory; }

    const EglUlxContextAccess context;

private:
    EglImage& image;
    const UlxMutexLock guard;
    const bool wasLocked;
};

EglRef<EglImage> EglImage::AcquireOnCurrentDisplay(EGLImageKHR handle) {
    const EglCall thread;
    if (!thread) return {};
    const EglDisplayAccess display(thread->CurrentDisplay());
    return display ? display->Acquire<EglImage>(handle) : EglRef<EglImage>();
}

EglImage::EglImage(EglSession& session, EGLenum target) : EglUserObject(session), target(target) {}

EglImage::~EglImage() {
    if (!resource) return;
    const EglUlxContextAccess context;
    // With the creator's context at hand the resource is destroyed through it. Otherwise Destroy
    // gets no context, so the waits for the pixels and for the flag buffer, where there is one,
    // come first.
    if (context->id == creatorId) {
        resource->Destroy(context);
        return;
    }
    // The memory mustn't go into the pools of a context that it didn't come from.
    for (UlxGfxMem* memory : {resource->GfxMem(0), resource->HwGetFlagBufferGfxMem(0)}) {
        if (memory) memory->WaitOnTimestamp(context);
    }
    resource->Destroy(nullptr);
}

bool EglImage::CreateResource(UlxContext* context, u32 flags) {
    // isProtected has to be final before this call, since it is passed on to the resource only
    // here. The creatorId set below is what the destructor compares to choose its way of freeing.
    if (isProtected) flags |= UlxResourceFlag::kProtected;
    resource = EglResources::Create(context, UlxMemType::EGLImage, flags);
    ULX_EGL_REFUSE_IF(!resource, EGL_BAD_ALLOC, "Creating the UlxResource failed");
    creatorId = context->id;
    return true;
}

void EglImage::SetCurrentContext(EglContext* context) {
    EglRef<EglContext> old;  // released after the lock
    UlxMutexLock lock(&mutex);
    old = std::exchange(userContext, EglRef(context));
}

UlxResource* EglImage::GetResource() {
    const EglThreadState* thread = EglThreadState::GetThreadState();
    if (thread && thread->CurrentContext()) SetCurrentContext(thread->CurrentContext());
    return resource;
}

bool EglImage::ObjSetAttribute(EGLint attribute, EGLint value) {
    return attribute == EGL_PROTECTED_CONTENT_EXT ? SetProtectedContent(value, &isProtected)
                                                  : CheckHintAttribute(attribute, value);
}

// These change nothing: an image always keeps its pixels, and a lock allows reading and writing.
bool EglImage::CheckHintAttribute(EGLint attribute, EGLint value) {
    const bool isBoolean = value == EGL_FALSE || value == EGL_TRUE;
    switch (attribute) {
        case EGL_MAP_PRESERVE_PIXELS_KHR:
            ULX_EGL_REFUSE_IF(!isBoolean, EGL_BAD_ATTRIBUTE, "Bad EGL_MAP_PRESERVE_PIXELS value %d", value);
            return true;
        case EGL_LOCK_USAGE_HINT_KHR:
            return CheckLockUsageHint(value);
        case EGL_IMAGE_PRESERVED_KHR:
            ULX_EGL_REFUSE_IF(!isBoolean, EGL_BAD_ATTRIBUTE, "Bad EGL_IMAGE_PRESERVED_KHR value %d", value);
            return true;
        case EGL_NATIVE_BUFFER_MULTIPLANE_SEPARATE_IMG:
            ULX_EGL_REFUSE_IF(value == EGL_TRUE, EGL_BAD_PARAMETER,
                              "Target does not support EGL_NATIVE_BUFFER_MULTIPLANE_SEPARATE_IMG");
            return true;
        default:
            return ErrorUnknownAttribute(attribute);
    }
}

bool EglImage::ObjGetAttribute(EGLint attribute, EGLint* value) {
    if (IsAddressAttribute(attribute)) {
        const void* address = GetImageAddress(attribute);
        return address && NarrowPointer(address, value);
    }
    switch (attribute) {
        case EGL_PROTECTED_CONTENT_EXT:
            *value = isProtected;
            return true;
        case EGL_IMAGE_NUM_PLANES_TOVN:
            *value = EGLint(resource->SubResource(0)->planeCount);
            return true;
        case EGL_BITMAP_PITCH_KHR:
        case EGL_IMAGE_PLANE_PITCH_0_TOVN: {
            // Plane 0 locks the image for the query if need be. The pitches of the other planes
            // are left to GetPlaneAttribute, which refuses them unless the image is locked
            // already.
            const QueryLock lock(*this);
            if (lock) *value = EGLint(resource->SubResource(0)->planes[0].pitch);
            return bool(lock);
        }
        default:
            return GetPlaneAttribute(attribute, value);
    }
}

bool EglImage::GetPlaneAttribute(EGLint attribute, EGLint* value) {
    const UlxSubResource& image = *resource->SubResource(0);
    // Each of these has a number for every plane, one behind the other.
    const u32 plane = PlaneOf(attribute, EGL_IMAGE_PLANE_PITCH_0_TOVN) % kPlanes;
    // The remainder gives the plane, and the subtraction the first token of its group: PITCH_0 + 4
    // is plane 1 of the group that starts at PITCH_0 + 3. This works only while the groups start
    // at multiples of three from PITCH_0. An unrelated token matches no case and ends in the
    // default.
    switch (attribute - EGLint(plane)) {
        case EGL_IMAGE_PLANE_PITCH_0_TOVN: {
            UlxMutexLock lock(&mutex);
            ULX_EGL_REFUSE_IF(!lockedMemory, EGL_BAD_ACCESS, "Image is not locked");
            *value = EGLint(image.planes[plane].pitch);
            return true;
        }
        case EGL_IMAGE_PLANE_DEPTH_0_TOVN:
            *value = EGLint(8 * EglSubDriverHelper::EglPixelFormatPlaneBpp(image.format.pixelFormat, plane));
            return true;
        case EGL_IMAGE_PLANE_WIDTH_0_TOVN:
            *value = EGLint(image.planes[plane].width);
            return true;
        case EGL_IMAGE_PLANE_HEIGHT_0_TOVN:
            *value = EGLint(image.planes[plane].height);
            return true;
        default:
            return ErrorUnknownAttribute(attribute);
    }
}

bool EglImage::ObjGetAttribute64(EGLint attribute, EGLAttribKHR* value) {
    if (!IsAddressAttribute(attribute)) return GetWidenedAttribute(attribute, value);
    const void* address = GetImageAddress(attribute);
    if (address) *value = reinterpret_cast<EGLAttribKHR>(address);
    return address;
}

bool EglImage::IsAddressAttribute(EGLint attribute) {
    return attribute == EGL_BITMAP_POINTER_KHR ||
           PlaneOf(attribute, EGL_IMAGE_PLANE_POINTER_0_TOVN) < kPlanes ||
           PlaneOf(attribute, EGL_IMAGE_PLANE_FLAGS_POINTER_0_TOVN) < kPlanes;
}

// The address of a plane or of its compression flags; null when the image can't be locked.
void* EglImage::GetImageAddress(EGLint attribute) {
    const QueryLock lock(*this);
    if (!lock) return nullptr;
    if (const u32 plane = PlaneOf(attribute, EGL_IMAGE_PLANE_FLAGS_POINTER_0_TOVN); plane < kPlanes) {
        return lockedMemory + FlagOffset(lock.context, plane);
    }
    const u32 plane =
        attribute == EGL_BITMAP_POINTER_KHR ? 0 : PlaneOf(attribute, EGL_IMAGE_PLANE_POINTER_0_TOVN);
    return lockedMemory + resource->SubResource(0)->planes[plane].offset;
}

// 0 for an image without compression flags.
u64 EglImage::FlagOffset(UlxContext* context, u32 plane) const {
    const auto attribute = UlxExternalClientHwAttr(u32(UlxExternalClientHwAttr::FlagOffset0) + plane);
    u64 offset = 0;
    return resource->HwGetAttribute(context, 0, attribute, &offset) == UlxStatus::Ok ? offset : 0;
}

bool EglImage::LockImage(const EGLint* attributes) {
    // The context is taken before the mutex, as in UnlockImage and QueryLock; new code has to keep
    // to that order.
    const EglUlxContextAccess context;
    UlxMutexLock lock(&mutex);
    ULX_EGL_REFUSE_IF(lockedMemory, EGL_BAD_ACCESS, "Image is already locked");
    // The list may be null. It is checked before anything is mapped, so a bad attribute leaves the
    // image unlocked.
    for (; attributes && attributes[0] != EGL_NONE; attributes += 2) {
        if (!CheckHintAttribute(attributes[0], attributes[1])) return false;
    }
    ULX_EGL_REFUSE_IF(!Map(context), EGL_BAD_ACCESS, "Image is not locked");
    return true;
}

bool EglImage::IsLocked() const {
    UlxMutexLock lock(&mutex);
    return lockedMemory;
}

bool EglImage::UnlockImage() {
    const EglUlxContextAccess context;
    UlxMutexLock lock(&mutex);
    ULX_EGL_REFUSE_IF(!lockedMemory, EGL_BAD_ACCESS, "Image is not locked");
    Unmap(context);
    return true;
}

// Either mapping begins inside the memory, while the offsets of planes and flags count from its start.
bool EglImage::Map(UlxContext* context) {
    // So locking a protected image, and a query that needs its address, fails with EGL_BAD_ACCESS.
    if (isProtected) return false;
    if (!resource->HwCompressionEnabled(0)) {
        u8* pixels = static_cast<u8*>(EglResources::Map(context, resource, UlxAccessType::ReadWrite));
        // With the allocation 0x1000 into its memory and mapped at 0x70001000, lockedMemory
        // becomes 0x70000000, and a plane at offset 0x1000 is found at 0x70001000 again.
        if (pixels) lockedMemory = pixels - resource->AllocOffset(0);
        return pixels;
    }
    u64 flags = 0;
    // A compressed image is mapped through its flags, after its memory has been prepared. An
    // address of 0 counts as a failure even if the call returned Ok.
    if (resource->PreparePackedGpuAccess(context, EglResources::kOnlyImage) != UlxStatus::Ok ||
        resource->HwGetAttribute(context, 0, UlxExternalClientHwAttr::FlagMapping, &flags) != UlxStatus::Ok) {
        return false;
    }
    if (flags) lockedMemory = reinterpret_cast<u8*>(uintptr_t(flags)) - FlagOffset(context, 0);
    return flags;
}

void EglImage::Unmap(UlxContext* context) {
    // Has to take the same branch as Map did, so compression mustn't be switched on or off while
    // the image is locked.
    if (resource->HwCompressionEnabled(0)) {
        // Can't fail for flags that are mapped.
        (void)resource->HwSetAttribute(context, 0, UlxExternalClientHwAttr::FlagUnmapping, 0);
    } else {
        resource->GfxMem(0)->Unmap(context);
    }
    lockedMemory = nullptr;
}

EGLint EglImage::AcquireForCl(egl_image_data_t* data) {
    // A failure returns before anything is counted, so it needs no release.
    if (const EGLint code = GetImageDataForCl(data); code != EGL_SUCCESS) return code;
    UlxMutexLock lock(&s_heldByClMutex);
    // Only the first hold links the image and takes a reference; later ones just count. After two
    // acquisitions clHolds is 2, the first release makes it 1, and the second unlinks the image
    // and gives the reference back.
    if (clHolds++ == 0) {
        // OpenCL has the addresses now, so the memory must never be replaced.
        resource->flags |= UlxResourceFlag::kAdoptsStorage;
        nextHeldByCl = std::exchange(s_heldByCl, this);
        ++EglProcessDevice()->writtenUntold;
        AddRef();
    }
    return EGL_SUCCESS;
}

void EglImage::ReleaseForCl(EGLImageKHR handle) {
    EglImage* image = nullptr;
    {
        UlxMutexLock lock(&s_heldByClMutex);
        // The handle is only compared, never followed, so one that isn't in the list is ignored,
        // whatever it points to. `link` is the address of the pointer that leads to the image,
        // which makes removing the first entry no special case.
        EglImage** link = &s_heldByCl;
        while (*link && *link != handle) link = &(*link)->nextHeldByCl;
        image = *link;
        if (!image || --image->clHolds != 0) return;
        *link = image->nextHeldByCl;
        EglProcessDevice()->TakeBackFromCl();
    }
    // Outside the lock, as this may run the destructor, which can wait for the memory to fall
    // idle.
    image->Release();
}

EGLint EglImage::GetImageDataForCl(egl_image_data_t* data) {
    const UlxSubResource* image = resource->SubResource(0);
    const UlxGfxMem* memory = resource->GfxMem(0);
    // Nothing is written to `data` before these checks pass. A format without a token for OpenCL
    // is still a success, with 0 as its format.
    if (!data || !image || !memory) return EGL_BAD_PARAMETER;
    const UlxSubResourcePlane& plane = image->planes[0];
    *data = {.width = plane.width,
             .height = plane.height,
             .pitch = plane.pitch,
             .format = u32(GetEglFormatFromZebFormat(image->format.pixelFormat)),
             .memory = memory->PopulateMemDesc(plane.offset)};
    return EGL_SUCCESS;
}
