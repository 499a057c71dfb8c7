/*
 * Answers the driver's calls for displays, configs, images, pixmaps and syncs out of the
 * process-wide WindowSystem. CreateSubDriver gives out the SubDriver, whose methods make the other
 * objects. These live on the heap and delete themselves in Destroy, so nothing may touch them
 * after it. Methods that return EGLint give an EGL error code, while those that return int or
 * EGLBoolean give nonzero for success or yes. Client buffers are looked up by handle, and window
 * surfaces and native fences are left to their own creation functions.
 */
#include "platform/window/windowsystem.h"

// The EGL sub-driver of a window system that shows nothing: see windowtest.h.

namespace window {
namespace {

// Any native display is the one display that there is. There are no other display servers to bind to.
class Display final : public EglNativeDisplay {
public:
    int Terminate(int) override { return 1; }
    int Initialize() override { return !WindowSystem::Get().Fails(windowtest::Call::InitializeDisplay); }
    int Destroy() override {
        delete this;
        return 1;
    }
    EGLBoolean Bind(void*) override { return EGL_FALSE; }
    EGLBoolean Unbind(void*) override { return EGL_FALSE; }
};

// A config, whose visual's id is its pixel format, or the criteria that configs are held against.
class Config final : public EglNativeConfig {
public:
    explicit Config(EGLPIXELFORMAT format) : format(format) {}

    int Query(EGLint attribute, EGLint* value) override {
        switch (attribute) {
            case EGL_NATIVE_RENDERABLE:
                *value = EGL_TRUE;
                return 1;
            case EGL_NATIVE_VISUAL_ID:
                *value = EGLint(format);
                return 1;
            case EGL_NATIVE_VISUAL_TYPE:
                *value = EGL_NONE;
                return 1;
            default:
                return 0;
        }
    }
    // Collects the criteria for Select. A 0 refuses the attribute or its value.
    int SetSelectionAttribute(EGLint attribute, EGLint value) override {
        switch (attribute) {
            case EGL_NATIVE_RENDERABLE:
                if (value != EGL_DONT_CARE && value != EGL_TRUE && value != EGL_FALSE) return 0;
                [[fallthrough]];
            case EGL_NATIVE_VISUAL_TYPE:
                // Setting an attribute again replaces the earlier value.
                wanted[attribute] = value;
                return 1;
            case EGL_MATCH_NATIVE_PIXMAP:
                // Any value but EGL_NONE asks for a config that matches a pixmap. Select then
                // turns down every config, as pixmaps can't be rendered to.
                wantsPixmaps = value != EGL_NONE;
                return value != EGL_DONT_CARE;
            // EGL has these ignored.
            case EGL_NATIVE_VISUAL_ID:
            case EGL_MAX_PBUFFER_WIDTH:
            case EGL_MAX_PBUFFER_HEIGHT:
            case EGL_MAX_PBUFFER_PIXELS:
                return 1;
            default:
                return 0;
        }
    }
    // This object holds the criteria and the argument is the candidate. With EGL_NATIVE_RENDERABLE
    // wanted as EGL_FALSE, for example, no Config matches, since Query answers EGL_TRUE.
    int Select(EglNativeConfig* config) override {
        for (const auto& [attribute, value] : wanted) {
            EGLint has = 0;
            // EGL_DONT_CARE is tested first, so that such an attribute isn't even queried.
            if (value != EGL_DONT_CARE && (!config->Query(attribute, &has) || has != value)) return 0;
        }
        return !wantsPixmaps;
    }
    void Destroy() override { delete this; }

    // For a config made as criteria, Select doesn't look at this format.
    const EGLPIXELFORMAT format;

private:
    std::map<EGLint, EGLint> wanted;
    bool wantsPixmaps = false;
};

// An EGL image over a client buffer that is mapped for the GPU. It shares ownership of the buffer,
// so the pixels stay after windowtest::DestroyBuffer has dropped the handle.
class Image final : public EglNativeImage {
public:
    explicit Image(std::unique_ptr<GpuBuffer> mapped) : mapped(std::move(mapped)) {}

    EGLint Destroy() override {
        delete this;
        return EGL_SUCCESS;
    }
    EGLint GetBuffer(UlxSubResource* description, EglBufferInfo* info) override {
        mapped->Describe(description, info);
        return EGL_SUCCESS;
    }
    void Cache(EglCacheOperation) override {}  // the memory is coherent
    // The level and the rectangle are ignored: the address is that of the whole buffer, or null
    // with a result of 0 when the CPU may not see it.
    int Map(uint32_t, const UlxRect*, void** address) override { return mapped->MapForCpu(address); }
    void Unmap() override {}
    int IsProtected() override { return mapped->buffer->desc.isProtected; }
    // Gives the address that also serves as the handle in WindowSystem::buffers. It adds no
    // reference, so it is valid only as long as something else keeps the buffer.
    EGLint GetNativeBuffer(void** buffer) override {
        *buffer = mapped->buffer.get();
        return EGL_SUCCESS;
    }
    uint32_t GetLayerCount() override { return mapped->buffer->desc.layers; }

private:
    // Its destruction unmaps the memory from the GPU, so an image has to be destroyed before the
    // device.
    const std::unique_ptr<GpuBuffer> mapped;
};

class SubDriver final : public EglSubDriver {
public:
    EGLint CreateNativeDisplay(EGLNativeDisplayType, EglNativeDisplay** display) override {
        if (WindowSystem::Get().Fails(windowtest::Call::CreateDisplay)) return EGL_BAD_DISPLAY;
        *display = new Display;
        return EGL_SUCCESS;
    }

    EGLint CreateNativeWindowSurface(EglNativeDisplay*, EglNativeConfig* config, EGLNativeWindowType window,
                                     const EGLint* attributes, EglNativeWindowSurface** surface) override {
        // The cast relies on the config having come from CreateNativeConfig, which makes nothing
        // but Config.
        return CreateWindowSurface(window, static_cast<Config*>(config)->format, attributes, surface);
    }

    EGLint CreateNativeImage(EglNativeDisplay*, EGLenum target, int withContext, EGLClientBuffer handle,
                             const EGLint* attributes, EglNativeImage** image) override {
        // The order of the checks decides which error a call with several mistakes gets: the
        // target, the context, the handle, the attributes, then protection.
        if (target != EGL_NATIVE_BUFFER_ANDROID) return EGL_BAD_PARAMETER;
        if (withContext) return EGL_BAD_CONTEXT;
        const std::shared_ptr<Buffer> buffer = WindowSystem::Get().FindBuffer(handle);
        // A buffer without a pixel format holds plain data and can't become an image.
        if (!buffer || buffer->desc.format == ZEB_PIXELFORMAT_NONE) return EGL_BAD_PARAMETER;
        bool wantsProtected = false;
        for (; attributes && attributes[0] != EGL_NONE; attributes += 2) {
            if (attributes[0] == EGL_PROTECTED_CONTENT_EXT) {
                // Without the attribute, the caller is taken to expect an unprotected buffer.
                // EGL_IMAGE_PRESERVED_KHR is accepted with any value and has no effect.
                wantsProtected = attributes[1] == EGL_TRUE;
            } else if (attributes[0] != EGL_IMAGE_PRESERVED_KHR) {
                return EGL_BAD_PARAMETER;
            }
        }
        // A mismatch is refused both ways: a protected buffer has to be asked for as such, and an
        // ordinary one must not be.
        if (wantsProtected != buffer->desc.isProtected) return EGL_BAD_ACCESS;
        // Each image gets a GPU mapping of its own, even when several are made from one buffer.
        std::unique_ptr<GpuBuffer> mapped = GpuBuffer::Map(buffer);
        if (!mapped) return EGL_BAD_ALLOC;
        *image = new Image(std::move(mapped));
        return EGL_SUCCESS;
    }

    EGLint CreateNativeConfig(EglNativeDisplay*, EGLPIXELFORMAT format, uint32_t,
                              EglNativeConfig** config) override {
        *config = new Config(format);
        return EGL_SUCCESS;
    }

    EGLint CreateNativeSync(EglNativeDisplay* display, EGLenum type, const EGLint* attributes,
                            EglNativeSync** sync) override {
        if (type != EGL_SYNC_NATIVE_FENCE_ANDROID) return EGL_BAD_ATTRIBUTE;
        return CreateNativeFenceSync(display, attributes, sync);
    }

    // A pixmap can be copied to, but not rendered to.
    EGLint CreateNativePixmapSurface(EglNativeDisplay*, EglNativeConfig*, EGLNativePixmapType, const EGLint*,
                                     EglNativePixmapSurface**) override {
        // CopyToPixmap below is the way to get pixels into a pixmap.
        return EGL_BAD_MATCH;
    }

    EGLint CopyToPixmap(void* pixels, const UlxSubResource* description,
                        EGLNativePixmapType pixmap) override {
        if (!pixmap) return EGL_BAD_NATIVE_PIXMAP;
        // Guards the map of pixmaps, and is held until the picture is stored.
        std::lock_guard guard(WindowSystem::Get().lock);
        // The picture is a copy of its own, turned upright, so the source may change afterwards. A
        // second copy to the same pixmap replaces the first.
        WindowSystem::Get().pixmaps[pixmap] = ReadPicture(static_cast<const uint8_t*>(pixels), *description);
        return EGL_SUCCESS;
    }

    const char* GetExtensions() override {
        return "EGL_KHR_fence_sync EGL_KHR_reusable_sync EGL_KHR_wait_sync EGL_KHR_partial_update "
               "EGL_EXT_create_context_robustness EGL_ANDROID_native_fence_sync "
               "EGL_ANDROID_image_native_buffer "
               "EGL_KHR_gl_colorspace EGL_IMG_context_priority EGL_EXT_pixel_format_float "
               "EGL_EXT_yuv_surface ";
    }

    EGLint Destroy() override {
        delete this;
        return EGL_SUCCESS;
    }

    // The descriptor isn't duplicated: it still belongs to the buffer, which closes it when its
    // last owner goes.
    int UnpackClientBuffer(EGLClientBuffer handle, EglUnpackedClientBuffer* unpacked) override {
        const std::shared_ptr<Buffer> buffer = WindowSystem::Get().FindBuffer(handle);
        if (!buffer) return 0;
        // For plain data the width is the count of bytes. The layout's size wouldn't do, as it is
        // rounded up to whole pages.
        const bool isData = buffer->desc.format == ZEB_PIXELFORMAT_NONE;
        *unpacked = {.fd = uint32_t(buffer->fd),
                     .size = isData ? buffer->desc.width : uint32_t(buffer->layout.size),
                     .flags = isData};
        return 1;
    }

    EGLBoolean QueryNativeBuffer(void* handle, EGLint attribute, EGLint* value) override {
        const std::shared_ptr<Buffer> buffer = WindowSystem::Get().FindBuffer(handle);
        // Width and height are those the buffer was described with, without alignment or padding.
        if (!buffer || !value || (attribute != EGL_WIDTH && attribute != EGL_HEIGHT)) return EGL_FALSE;
        *value = EGLint(attribute == EGL_WIDTH ? buffer->desc.width : buffer->desc.height);
        return EGL_TRUE;
    }
};

}  // namespace
}  // namespace window

void GetSubDriverVersion(EglSubDriverVersion* version) {
    *version = {kEglSubDriverMajor, 0};
}

// The caller owns the result and ends it with Destroy.
EglSubDriver* CreateSubDriver() {
    return new window::SubDriver;
}
