#pragma once

#include <memory>

#include "eglfront.h"
#include "eglsubdriver.h"
#include "ulx/resource/ulxsubresource.h"
#include "windowtest.h"

namespace window {

// The driver's services.
inline const EGLULXIF_FUNCS& Driver() {
    return *EglFrontDriver();
}

// Pixels in linear rows, in shared memory that the CPU has mapped. It doesn't depend on the GPU device.
class Buffer {
public:
    // Null when there is no memory.
    static std::shared_ptr<Buffer> Create(const windowtest::BufferDesc& desc,
                                          windowtest::Transform transform = windowtest::Transform::None);
    ~Buffer();

    const windowtest::BufferDesc desc;
    UlxSubResource layout = {};
    int fd = -1;
    uint8_t* bytes = nullptr;

    explicit Buffer(const windowtest::BufferDesc& desc) : desc(desc) {}
};

// The picture in the first plane of such rows.
windowtest::Picture ReadPicture(const uint8_t* bytes, const UlxSubResource& layout);

// A buffer with an address for the GPU. It has to go before the device does.
class GpuBuffer {
public:
    // Null when the buffer is null, or the kernel refuses it.
    static std::unique_ptr<GpuBuffer> Map(std::shared_ptr<Buffer> buffer);
    explicit GpuBuffer(std::shared_ptr<Buffer> buffer) : buffer(std::move(buffer)) {}
    ~GpuBuffer() { Driver().UnmapMemory(&memory); }

    void Describe(UlxSubResource* description, EglBufferInfo* info) const;
    // 0 for a protected buffer.
    int MapForCpu(void** address) const;

    const std::shared_ptr<Buffer> buffer;

private:
    EglMemoryDesc memory = {};
};

}  // namespace window
