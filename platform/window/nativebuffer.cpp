/*
 * Lays out pictures of one or more planes in shared memory, maps that memory for the CPU and then
 * for the GPU, and reads pictures back upright. Buffer::Create computes the layout first, since
 * the size of the memory comes from it. GpuBuffer::Map then registers the same memory with the
 * driver and shares ownership of the Buffer, which therefore outlives the GPU's mapping. The
 * stored layout, with its rotation, is what both Describe and ReadPicture go by.
 */
#include "platform/window/nativebuffer.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstring>

#include "kestrix_utils.h"
#include "platform/rounding.h"

namespace window {
namespace {

constexpr uint32_t kLinearLayout = 1;
constexpr uint32_t kTiledLayout = 2;
constexpr uint32_t kAlignmentThreshold = 512;

// Each plane has all its layers together.
UlxSubResource LayOut(const windowtest::BufferDesc& desc) {
    UlxSubResource layout = {.width = desc.width, .height = desc.height, .depth = desc.layers};
    layout.format.pixelFormat = _ZEBPIXELFORMAT(desc.format);
    layout.alignment = kPageSize;
    if (desc.tiled) layout.tileMode = UlxTileMode::MacroTiled;
    layout.planeCount = Driver().EglPixelFormatNumPlanes(desc.format);
    for (uint32_t i = 0; i < layout.planeCount; ++i) {
        UlxSubResourcePlane& plane = layout.planes[i];
        plane.elementSize = Driver().EglPixelFormatPlaneBpp(desc.format, i);
        // Subsampled planes round up, so that an odd edge keeps its samples: a width of 5 with a
        // shift of 1 gives 3.
        compute_fmt_aligned_width_and_height(
            DivideRoundUp(desc.width, 1u << Driver().EglPixelFormatPlaneNWidthShift(desc.format, i)),
            DivideRoundUp(desc.height, 1u << Driver().EglPixelFormatPlaneNHeightShift(desc.format, i)), i,
            desc.format, 1, desc.tiled, desc.tiled ? kTiledLayout : kLinearLayout, kAlignmentThreshold,
            &plane.width, &plane.height);
        // The padding counts elements and comes after the alignment, so the pitch needn't be a
        // multiple of a tile's width.
        plane.width += desc.padding;
        plane.pitch = plane.width * plane.elementSize;
        // The product is widened before it is multiplied, so that it can't wrap at 32 bits. A
        // linear plane of 100 by 50 with 4-byte elements and no padding has a pitch of 512, thus
        // 25600 bytes, rounded up to 28672.
        plane.layerSize = AlignUp(uint64_t(plane.pitch) * plane.height, kPageSize);
        // The size so far is where this plane starts, so this has to come before the plane is
        // added.
        plane.offset = layout.size;
        layout.size += plane.layerSize * desc.layers;
    }
    if (desc.tiled) layout.size *= 2;  // the flags of the compression need less
    return layout;
}

}  // namespace

std::shared_ptr<Buffer> Buffer::Create(const windowtest::BufferDesc& desc, windowtest::Transform transform) {
    auto buffer = std::make_shared<Buffer>(desc);
    buffer->layout = LayOut(desc);
    buffer->layout.rotation = UlxRotationAngle(transform);
    const uint64_t size = buffer->layout.size;
    // An empty mapping isn't possible, and GpuBuffer::Map passes the size on as an unsigned int.
    if (size == 0 || size > UINT32_MAX) return nullptr;
    buffer->fd = memfd_create("native-buffer", MFD_CLOEXEC);
    // A new memfd is empty and needs its length before it is mapped. On each failure from here on,
    // the destructor closes the descriptor.
    if (buffer->fd < 0 || ftruncate64(buffer->fd, off64_t(size)) != 0) return nullptr;
    void* mapping = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, buffer->fd, 0);
    if (mapping == MAP_FAILED) return nullptr;
    buffer->bytes = static_cast<uint8_t*>(mapping);
    return buffer;
}

// Also runs for a half-made buffer, so each resource is checked by itself. The size in the layout
// has to stay what it was when the memory was mapped.
Buffer::~Buffer() {
    if (bytes) munmap(bytes, layout.size);
    if (fd >= 0) close(fd);
}

// Copies the first layer of plane 0, whose offset is 0, without its padding. The layout has the
// buffer's own width and height, so they change places for a picture that lies sideways.
windowtest::Picture ReadPicture(const uint8_t* bytes, const UlxSubResource& layout) {
    using windowtest::Transform;
    const UlxSubResourcePlane& plane = layout.planes[0];
    const bool sideways = UlxIsSideways(layout.rotation);
    const int width = int(sideways ? layout.height : layout.width);
    const int height = int(sideways ? layout.width : layout.height);
    windowtest::Picture picture = {width, height, int(plane.elementSize), Transform(layout.rotation)};
    picture.bytes.reserve(std::size_t(width) * height * plane.elementSize);
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            // For each pixel of the upright picture, this finds where it lies in the buffer. In a
            // picture 3 high with a quarter turn, the pixel at (0, 0) comes from column 2 of row
            // 0.
            const auto [column, row] =
                picture.transform == Transform::QuarterTurn        ? std::pair(height - 1 - y, x)
                : picture.transform == Transform::HalfTurn         ? std::pair(width - 1 - x, height - 1 - y)
                : picture.transform == Transform::ThreeQuarterTurn ? std::pair(y, width - 1 - x)
                                                                   : std::pair(x, y);
            const uint8_t* pixel =
                bytes + std::size_t(row) * plane.pitch + std::size_t(column) * plane.elementSize;
            picture.bytes.insert(picture.bytes.end(), pixel, pixel + plane.elementSize);
        }
    }
    return picture;
}

std::unique_ptr<GpuBuffer> GpuBuffer::Map(std::shared_ptr<Buffer> buffer) {
    if (!buffer) return nullptr;
    // The object comes first, because the driver fills in its memory member. The pointer is
    // copied, as the parameter is still used below.
    auto mapped = std::make_unique<GpuBuffer>(buffer);
    EglSubDriverMemInfo info = {};
    const EGLint code = Driver().MapMemory(buffer->fd, buffer->bytes, unsigned(buffer->layout.size), 0,
                                           &mapped->memory, &info, 0);
    // The move is spelled out, since a conditional expression doesn't move a local by itself.
    return code == EGL_SUCCESS ? std::move(mapped) : nullptr;
}

void GpuBuffer::Describe(UlxSubResource* description, EglBufferInfo* info) const {
    void* address = nullptr;
    // The result can be ignored: for a buffer closed to the CPU the address is null, and so
    // hostptr becomes 0.
    MapForCpu(&address);
    *description = buffer->layout;
    // Tiled buffers with several planes are reported as uncompressed. The fence of -1 below stands
    // for none; a window surface puts its own there afterwards.
    const bool compressed = buffer->desc.tiled && buffer->layout.planeCount == 1;
    *info = {.hostptr = reinterpret_cast<uintptr_t>(address),
             .gpuaddr = memory.gpuaddr,
             .size = buffer->layout.size,
             .flags = compressed ? kEglBufferCompressed : 0u,
             .fence = -1};
}

int GpuBuffer::MapForCpu(void** address) const {
    *address = buffer->desc.isProtected || buffer->desc.forGpuAlone ? nullptr : buffer->bytes;
    return *address != nullptr;
}

}  // namespace window
