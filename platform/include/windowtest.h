#pragma once

#include <cstdint>
#include <vector>

#include "include/eglulxif.h"

// What tests can do with the window system behind the EGL sub-driver, and see of it. A window is a queue of
// buffers in memory. Any value is a window's handle; one that nobody has described has the default size.
//
//     windowtest::DescribeWindow(window, 320, 240);
//     ... create a surface, draw and swap ...
//     const uint8_t* topLeft = windowtest::LastPresented(window).Pixel(0, 0);
namespace windowtest {

constexpr int kDefaultWidth = 512;
constexpr int kDefaultHeight = 512;

// Forgets the windows and pixmaps, and puts the switches back. Native buffers stay.
void Reset();

// How the display is turned against the window, clockwise. If the driver can, it renders the turned picture.
enum class Transform : uint32_t { None = 0, HalfTurn = 3, QuarterTurn = 4, ThreeQuarterTurn = 7 };

// For the buffers that are dequeued from now on. Without a format they have that of the surface's config.
void DescribeWindow(EGLNativeWindowType window, int width, int height, Transform transform = Transform::None,
                    EGLPIXELFORMAT format = 0);
// Likewise: compressed tiles, as on phones, in place of rows.
void UseTiles(EGLNativeWindowType window);
// They take turns, in place of three.
void UseTwoBuffers(EGLNativeWindowType window);
// The next dequeued buffer is ready only when this fence is; the window takes the descriptor over.
void SetAcquireFence(EGLNativeWindowType window, int fd);

// The call that fails until another one is named.
enum class Call { None, CreateDisplay, InitializeDisplay, Dequeue, Present };
void SetFailingCall(Call call);

// Pixels as a viewer sees them: the top row first, and turned back. Of YUV buffers only the luma. Tiles are
// taken for rows.
struct Picture {
    int width = 0;
    int height = 0;
    int bytesPerPixel = 0;
    Transform transform = Transform::None;  // that the buffer had
    std::vector<uint8_t> bytes;

    const uint8_t* Pixel(int x, int y) const { return &bytes[(std::size_t(y) * width + x) * bytesPerPixel]; }
};
// Waits for the rendering. Empty while nothing was presented.
Picture LastPresented(EGLNativeWindowType window);
unsigned PresentCount(EGLNativeWindowType window);
int SwapInterval(EGLNativeWindowType window);
// What eglCopyBuffers has put into a pixmap. Any value but 0 is a pixmap's handle.
Picture PixmapContents(EGLNativePixmapType pixmap);

// A buffer for EGL_NATIVE_BUFFER_ANDROID images, or with the format 0 `width` bytes for
// glBufferStorageExternalEXT. It starts as zeros, and lives on after DestroyBuffer for those who use it.
struct BufferDesc {
    uint32_t width = 0;
    uint32_t height = 1;
    EGLPIXELFORMAT format = 0;
    uint32_t layers = 1;
    bool isProtected = false;
    bool tiled = false;    // and compressed, but for YUV
    uint32_t padding = 0;  // pixels behind each row, more than the GPU asks for
    bool forGpuAlone = false;
};
EGLClientBuffer CreateBuffer(const BufferDesc& desc);
void DestroyBuffer(EGLClientBuffer buffer);
// The first byte of a row.
uint8_t* BufferRow(EGLClientBuffer buffer, uint32_t row, uint32_t plane = 0, uint32_t layer = 0);

}  // namespace windowtest
