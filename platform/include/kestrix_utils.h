#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>

// Interface of the GPU utility library, libkestrix_utils.so: what every driver of the GPU has to agree
// on about surfaces, and who made them.

// One plane of a level. Offsets count from the start of the memory.
struct surface_metadata_plane {
    alignas(8) uint64_t offset;
    alignas(8) uint64_t reserved0;
    uint32_t pitch;  // bytes
    uint32_t reserved1;
    uint32_t layerSize;
    uint32_t reserved2;
    uint32_t elementSize;
    uint32_t width;
    uint32_t height;
    uint32_t reserved3;
    uint32_t compressed;  // 1: with a flag block before each layer
    uint32_t reserved4;
    alignas(8) uint64_t flagOffset;
    uint32_t flagSize;
    uint32_t reserved5;
    uint32_t flagPitch;
    uint32_t reserved6;
    uint32_t flagLayerStride;
    uint32_t reserved7;
};
static_assert(sizeof(surface_metadata_plane) == 88 && offsetof(surface_metadata_plane, compressed) == 48);

struct surface_metadata_level {
    uint32_t depth;  // slices or layers
    uint32_t tiled;
    alignas(8) uint64_t size;
    uint32_t planeCount;
    uint32_t reserved0;
    surface_metadata_plane planes[3];

    uint32_t hasLrz;
    uint32_t reserved1;
    alignas(8) uint64_t lrzAddress;
    alignas(8) uint64_t lrzSize;
    uint32_t lrzPitch;
    uint32_t reserved2;
    uint32_t lrzSliceSize;
    uint32_t reserved3;
    uint32_t lrzWidth;
    uint32_t lrzHeight;
    uint32_t hasLrzAuxiliary;
    uint32_t reserved4;
    alignas(8) uint64_t lrzAuxiliaryAddress;
    alignas(8) uint64_t lrzAuxiliarySize;
};
static_assert(sizeof(surface_metadata_level) == 360 && offsetof(surface_metadata_level, hasLrz) == 288);

// Layout of a surface that one driver exports and another imports; the last bytes of its memory.
struct surface_metadata {
    alignas(8) uint64_t owner;  // of surface_metadata_owner
    uint32_t alignment;
    uint32_t format;  // _ZEBPIXELFORMAT
    uint32_t samples;
    uint32_t reserved0;
    uint32_t flags;
    uint32_t levelCount;
    surface_metadata_level levels[15];
    uint32_t reserved1[10];
};
static_assert(sizeof(surface_metadata) == 5472 && offsetof(surface_metadata, levels) == 32);

// Stands for the device and the driver that made a surface, by their two UUIDs.
constexpr uint64_t surface_metadata_owner(const uint8_t* device, const uint8_t* driver) {
    uint64_t hash = 0xCBF29CE484222325;
    for (const uint8_t* uuid : {device, driver}) {
        for (int i = 0; i < 16; ++i) hash = (hash ^ uuid[i]) * 0x100000001B3;
    }
    return hash;
}

extern "C" {
// 0 once `size` (at least 16) bytes are filled.
int get_device_uuid(uint8_t* uuid, uint32_t size, uint32_t family, uint32_t model, uint32_t revision);
int get_driver_uuid(uint8_t* uuid, uint32_t size);

// 0 when the record was made for this device and driver.
int validate_surface_metadata(const surface_metadata* metadata, const uint8_t* device, const uint8_t* driver);

// Extent of a plane in memory, in elements: whole tiles, or rows of a pitch that the GPU takes.
// `layout` is 1 for linear and 2 for tiled planes, `threshold` always 512.
void compute_fmt_aligned_width_and_height(uint32_t width, uint32_t height, uint32_t plane, uint32_t format,
                                          uint32_t samples, uint32_t tiled, uint32_t layout,
                                          uint32_t threshold, uint32_t* alignedWidth,
                                          uint32_t* alignedHeight);
void compute_aligned_width_and_height(uint32_t width, uint32_t height, uint32_t elementSize, uint32_t tiled,
                                      uint32_t layout, uint32_t threshold, uint32_t* alignedWidth,
                                      uint32_t* alignedHeight);

// 1 when surfaces of the pixel format can be shared in compressed form.
int isFENKSupportedByGpu(uint32_t format);

// A line of the system's log.
void os_alog(int priority, const char* tag, const char* format, ...) __attribute__((format(printf, 3, 4)));
}
