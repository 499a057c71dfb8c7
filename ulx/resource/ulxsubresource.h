#pragma once

#include <cstddef>

#include <algorithm>
#include "include/targetlayout.h"
#include "ulx/device/ulxsettingvalues.h"
#include "ulx/format/ulxformat.h"
#include "ulx/util/ulxrect.h"
#include "ulx/util/ulxrounding.h"

// The images that a resource consists of, as records: a mip level with all its layers or slices, or one face
// of a level of a cube map.

enum class UlxCubemapFace : u32 { PositiveX, NegativeX, PositiveY, NegativeY, PositiveZ, NegativeZ };
constexpr u32 kUlxCubemapFaces = 6;

// Whether the image is as wide as the window is high.
constexpr bool UlxIsSideways(UlxRotationAngle angle) {
    return angle == UlxRotationAngle::QuarterTurn || angle == UlxRotationAngle::ThreeQuarterTurn;
}

// Sub-resources of a resource; the ends lie outside. Only cube maps have more than one layer here: their
// faces.
struct UlxSubResourceRange {
    u32 firstLevel = 0;
    u32 endLevel = 0;
    u32 firstLayer = 0;
    u32 endLayer = 0;
    bool single = false;  // just the first of them, which needn't share memory with others

    bool operator==(const UlxSubResourceRange&) const = default;
    bool IsEmpty() const { return firstLevel >= endLevel || firstLayer >= endLayer; }
    bool Contains(const UlxSubResourceRange& other) const {
        return other.firstLevel >= firstLevel && other.endLevel <= endLevel &&
               other.firstLayer >= firstLayer && other.endLayer <= endLayer;
    }
};

// Which image of a resource another one shows that is only another name for it. All zeros for one that isn't.
struct UlxAliasedImage {
    u32 slot;
    u32 layer;

    bool operator==(const UlxAliasedImage&) const = default;
};

// Where one plane of a sub-resource lies in its memory. Elements are pixels, or blocks of compressed formats.
struct UlxSubResourcePlane {
    u32 elementSize;  // bytes
    u32 width;        // in elements, with the padding that the GPU asks for
    u32 height;
    u32 pitch;                 // bytes from row to row
    alignas(8) u64 layerSize;  // bytes from layer to layer, or slice to slice
    alignas(8) u64 offset;     // of the first layer

    bool operator==(const UlxSubResourcePlane&) const = default;
};

// UlxSubResource::flags.
namespace UlxSubResourceFlag {
constexpr u32 kDefined = 1u << 0;       // by the application; else the driver made it to complete a mip chain
constexpr u32 kPacked = 1u << 1;        // lies in the memory that a range of levels has in common
constexpr u32 kHardwarePart = 1u << 2;  // the record goes on with fields of the hardware layer
constexpr u32 kShared = 1u << 3;        // an EGL image has its pixels, too
}  // namespace UlxSubResourceFlag

constexpr u32 kUlxMaxLevels = 32;  // of a chain whose extents have 32 bits

// The extent of the next smaller mip level.
constexpr u32 UlxNextLevelSize(u32 size) {
    return size > 1 ? size / 2 : 1;
}

// Window systems fill this record too, to describe their buffers, so its layout is fixed.
struct UlxSubResource {
    u32 width;  // bytes of a buffer
    u32 height;
    u32 depth;  // slices of a volume, layers of an array
    u32 reserved0;
    UlxFormat format;
    u32 reserved1;
    void* owner;  // whatever its creator likes to remember
    u32 samples;  // 0: not multisampled
    u32 fixedSampleLocations;
    u32 level;
    u32 layer;                   // a UlxCubemapFace of cube maps, else 0
    u32 slot;                    // its index in the resource
    u32 flags;                   // UlxSubResourceFlag
    u32 renderToTextureSamples;  // rendered with that many, but stored with one; 0: as it is stored
    UlxRotationAngle rotation;
    UlxTileMode tileMode;
    alignas(8) u64 size;  // bytes that it needs when it isn't packed
    u32 alignment;        // of its memory
    u32 planeCount;
    UlxSubResourcePlane planes[3];

    // Can be asked while another context moves the image, which changes the other flags.
    bool IsDefined() const {
        return __atomic_load_n(&flags, __ATOMIC_RELAXED) & UlxSubResourceFlag::kDefined;
    }
    u32 SampleCount() const { return std::max(samples, 1u); }
    UlxSubResourceRange Range() const { return {level, level + 1, layer, layer + 1}; }
    // The levels of a complete mip chain that begins with it. The layers of an array don't shrink.
    u32 ChainLength(UlxDimensionType kind) const {
        return UlxLog2(std::max({width, height, kind == UlxDimensionType::Tex3D ? depth : 1})) + 1;
    }
    // All of it, as GL commands address it: a window's rotation is undone.
    UlxBox WholeBox() const {
        const bool sideways = UlxIsSideways(rotation);
        return {0, 0, 0, i32(sideways ? height : width), i32(sideways ? width : height), i32(depth)};
    }
};
static_assert(sizeof(UlxSubResourcePlane) == 32 && offsetof(UlxSubResourcePlane, offset) == 24);
TARGET_LAYOUT(sizeof(UlxSubResource) == 184 && offsetof(UlxSubResource, format.internalFormat) == 16 &&
              offsetof(UlxSubResource, owner) == 32 && offsetof(UlxSubResource, size) == 72 &&
              offsetof(UlxSubResource, planes) == 88);
