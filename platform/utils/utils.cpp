/*
 * Fills identifiers for a device and a driver, pads surface sizes to whole tiles, looks formats up
 * in a table of ranges and formats log messages. The functions share no state and work from their
 * arguments and the constants here. Both identifiers go through one helper, and the sizing that
 * knows the format hands its work to the plain one, so a change of the padding reaches both.
 */
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "androidlog.h"
#include "kestrix_utils.h"
#include "platform/rounding.h"

namespace {

constexpr uint32_t kUuidSize = 16;

// Tiles are 64 elements wide; the smallest elements have the tallest tiles, of 32 rows. Every tiled
// plane gets rows for those, which also hold whole tiles of the other kind.
constexpr uint32_t kTileWidth = 64;
constexpr uint32_t kTileHeight = 32;

// Returns 1 and writes nothing when there is no room for 16 bytes. A larger buffer has its tail
// zeroed. The source must have 16 readable bytes, whatever the size is.
int FillUuid(uint8_t* uuid, uint32_t size, const void* bytes) {
    if (size < kUuidSize) return 1;
    std::memset(uuid, 0, size);
    std::memcpy(uuid, bytes, kUuidSize);
    return 0;
}

struct Formats {
    uint32_t first, last;
};
// By _ZEBPIXELFORMAT.
constexpr Formats kCompressible[] = {
    {1, 1},     {3, 4},     {9, 9},     {11, 15},   {17, 18},   {23, 39},   {41, 43},
    {48, 54},   {56, 59},   {103, 103}, {107, 107}, {506, 507}, {511, 511}, {517, 517},
    {520, 520}, {610, 610}, {614, 614}, {617, 620}, {647, 647},
};

}  // namespace

int get_device_uuid(uint8_t* uuid, uint32_t size, uint32_t family, uint32_t model, uint32_t revision) {
    // Four words of 4 bytes make exactly the 16 that FillUuid copies.
    const uint32_t words[] = {0x4B455354, family, model, revision};
    return FillUuid(uuid, size, words);
}

int get_driver_uuid(uint8_t* uuid, uint32_t size) {
    // The 15 characters and their terminating zero make exactly the 16 bytes that are copied, so a
    // shorter text would be read past its end.
    return FillUuid(uuid, size, "ulx-gles-driver");
}

int validate_surface_metadata(const surface_metadata* metadata, const uint8_t* device,
                              const uint8_t* driver) {
    return metadata->owner == surface_metadata_owner(device, driver) ? 0 : 1;
}

// A tiled surface of 65 by 33 becomes 128 by 64, and a linear one 128 by 33. The other inputs have
// no influence.
void compute_aligned_width_and_height(uint32_t width, uint32_t height, uint32_t elementSize, uint32_t tiled,
                                      uint32_t layout, uint32_t threshold, uint32_t* alignedWidth,
                                      uint32_t* alignedHeight) {
    *alignedWidth = AlignUp(width, kTileWidth);
    *alignedHeight = tiled ? AlignUp(height, kTileHeight) : height;
}

void compute_fmt_aligned_width_and_height(uint32_t width, uint32_t height, uint32_t plane, uint32_t format,
                                          uint32_t samples, uint32_t tiled, uint32_t layout,
                                          uint32_t threshold, uint32_t* alignedWidth,
                                          uint32_t* alignedHeight) {
    // The 0 for the element size does no harm, as the callee doesn't read it.
    compute_aligned_width_and_height(width, height, 0, tiled, layout, threshold, alignedWidth, alignedHeight);
}

int isFENKSupportedByGpu(uint32_t format) {
    // Both ends of a range count: 3 and 4 match {3, 4}, while 5 matches nothing.
    return std::ranges::any_of(kCompressible, [format](const Formats& formats) {
        return formats.first <= format && format <= formats.last;
    });
}

void os_alog(int priority, const char* tag, const char* format, ...) {
    char text[1024];
    std::va_list arguments;
    va_start(arguments, format);
    // Longer messages are cut to 1023 characters and the terminating zero.
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    // The finished text goes through "%s", so that a percent sign in it isn't taken for a
    // conversion again.
    __android_log_print(priority, tag, "%s", text);
}
