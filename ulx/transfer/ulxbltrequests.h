#pragma once

#include <optional>

#include "blt/bltrequests.h"
#include "ulx/device/ulxsettingvalues.h"
#include "ulx/resource/ulxsubresource.h"
#include "ulx/transfer/ulxblend.h"
#include "ulx/transfer/ulxblttypes.h"

enum class UlxCmdBufType : u32;
struct UlxClearOnStoreInfo;
class UlxFlushHold;
class UlxFramebufferObject;
class UlxRenderBucket;
struct UlxRenderingLayout;
class UlxResource;

// What the driver asks of UlxBltLib, in terms of its resources. A "subResource" is a slot of the resource.

// From the best to the worst.
enum class [[nodiscard]] UlxBltStatus : u32 { DoneOnGpu, DoneOnCpu, NotDone };

constexpr UlxStatus UlxBltStatusToUlxStatus(UlxBltStatus status) {
    return status == UlxBltStatus::NotDone ? UlxStatus::Failed : UlxStatus::Ok;
}

// --- Fills

// What the parts of a fill have in common.
struct UlxBltFill {
    bool isInline = false;    // among the draws of the current bucket: in GMEM, unless it is a clearPunt
    bool partial = false;     // the rectangle is smaller than the surface
    bool clearPunt = false;   // the form that the bucket needs if it is rendered directly
    bool coversTile = false;  // the rectangle is the application's tiled region
    bool direct = false;      // into the main stream, among what a flush is just putting there

    UlxRect rect = {};
    // In GMEM the resolve engine may clear this in place of `rect`: the same, widened to its grid. Empty
    // where it has to keep to the rectangle.
    UlxRect resolveRect = {};
    bool bottomUp = false;                       // the images are stored that way
    const UlxRenderingLayout* layout = nullptr;  // of a fill in GMEM
    u32 view = 0;                                // of those that are in GMEM together
    u32 callIndex = 0;                           // for the API marker
    // Ends before the CPU fills, as that may wait for recorded commands.
    std::optional<UlxFlushHold>* hold = nullptr;
};

struct UlxBltColorFill {
    bool dither = false;     // as BltExecColorFill::dither
    bool plain = false;      // as BltExecColorFill::plain
    bool srgbWrite = false;  // else an sRGB image is filled as if it were linear
    UlxColor color;
    u32 colorMask = kBltAllChannels;
    const UlxFormat* format = nullptr;
    UlxResource* resource = nullptr;
    u32 subResource = 0;
    u32 layer = 0;
    u32 drawBuffer = 0;  // the colour slot in the layout
};

struct UlxBltDepthFill {
    bool clearDepth = false;
    bool clearStencil = false;
    float depth = 0;
    u8 stencil = 0;
    u8 stencilMask = kBltAllStencilBits;
    const UlxFormat* format = nullptr;
    UlxResource* resource = nullptr;
    u32 subResource = 0;
    u32 layer = 0;
    UlxFramebufferObject* framebuffer = nullptr;  // that is cleared, if any
};

struct UlxBltFillResult {
    UlxBltStatus color = UlxBltStatus::NotDone;  // also of a part that wasn't asked for
    UlxBltStatus depth = UlxBltStatus::NotDone;
    // The resolve engine can do all of it, and it covers the bins at the edges completely. Only such a clear
    // can be taken over by the stores of the bins: see UlxClearOnStoreInfo.
    bool resolveEngineOffered = false;
    bool alignedToBins = false;
};

// Resets the compression flags of some slices.
struct UlxBltFillFlag {
    UlxResource* resource = nullptr;
    u32 subResource = 0;
    u32 firstSlice = 0;
    u32 endSlice = 0;
    u8 value = 0;  // of every flag
    UlxCmdBufType cmdBufType = {};
    bool markCompressed = false;
};

// Fills memory that is no resource: an LRZ buffer.
struct UlxBltClearMetaSurface {
    u64 gpuAddress = 0;
    u32 width = 0;
    u32 height = 0;
    u32 pitch = 0;
    u32 slicePitch = 0;
    UlxTileMode tileMode = UlxTileMode::Linear;
    _ZEBPIXELFORMAT format = ZEB_PIXELFORMAT_NONE;
    UlxColor color;
    UlxCmdBufType cmdBufType = {};
};

struct UlxPoint {
    i32 x, y;
};

// --- Copies

// One side of a copy.
struct UlxBltImage {
    UlxResource* resource = nullptr;
    u32 subResource = 0;
    UlxBox box = {};                    // x and y may run backwards, which mirrors the copy
    const UlxFormat* format = nullptr;  // in which it is read or written; null: its own
    bool bottomUp = false;              // as the images of windows are
    bool keepSrgb = false;              // else an sRGB image is taken as if it were linear
    // The caller has made sure that this image doesn't keep the copy from running in front of all buckets,
    // even if some of them use its memory.
    bool ignoreUse = false;
};

struct UlxBltCopy {
    UlxBltImage src;
    UlxBltImage dst;
    const UlxRect* clipRect = nullptr;  // of the destination

    bool raw = false;  // a plain copy: the bits move, whatever they mean
    // All bits stay, even those of NaNs, if need be at the cost of the images' compression.
    bool exact = false;
    bool linearFilter = false;
    bool yuvToRgb = false;
    bool halveDepth = false;  // each slice is the mean of two in the source: a mip level of a volume
    bool neverAsync = false;  // it gets a bucket of its own
    // The copy brings what was there before all rendering that is recorded. So that counts as the latest, and
    // may leave its samples.
    bool underRendering = false;

    BltCopyComponent depthStencilSelect = BltCopyComponent::All;
    UlxBltBlend blend;
    UlxRotationAngle srcTransform = UlxRotationAngle::None;  // glBlitRotation
};

// Pixels in the CPU's memory.
struct UlxBltHostImage {
    struct Plane {
        u32 offset = 0;  // from `address`
        u32 rowPitch = 0;
        u64 slicePitch = 0;
    };
    const UlxFormat* format = nullptr;
    UlxBox box = {};
    Plane planes[3];  // the second also of the stencil that goes into a plane of its own
};

struct UlxBltCopyHostPtr {
    const void* srcAddress = nullptr;
    UlxBltHostImage src;
    UlxBltImage dst;
};

// Further planes of the destination lie as they do in the source.
struct UlxBltReadHostPtr {
    UlxBltImage src;
    void* dstAddress = nullptr;
    UlxBltHostImage dst;
};

// --- Multisampling and compression

// The layers from firstLayer on, in each image moved by its offset.
struct UlxBltMsaaImages {
    UlxResource* srcResource = nullptr;
    UlxResource* dstResource = nullptr;
    u32 srcSubResource = 0;
    u32 dstSubResource = 0;
    bool srcBottomUp = false;
    bool dstBottomUp = false;
    u32 firstLayer = 0;
    u32 numLayers = 1;
    u32 srcLayerOffset = 0;
    u32 dstLayerOffset = 0;
    UlxRenderBucket* bucket = nullptr;  // whose own streams take a Downsample and an Upsample
};

struct UlxBltMsaaResolve : UlxBltMsaaImages {
    const UlxFormat* format = nullptr;  // of both images
    UlxBltMsaaResolveType mode = UlxBltMsaaResolveType::Inline;
};

struct UlxBltMsaaUnresolve : UlxBltMsaaImages {
    UlxBltMsaaUnresolveType mode = UlxBltMsaaUnresolveType::Inline;
};

// The flag of a tile that isn't compressed.
constexpr u8 kUlxFlagUncompressed = 0xFF;

struct UlxBltDecompress {
    UlxResource* srcResource = nullptr;
    UlxResource* dstResource = nullptr;  // srcResource for a decompression in place
    u32 srcSubResource = 0;
    u32 dstSubResource = 0;
    u8 flagClearValue = kUlxFlagUncompressed;  // what the flags are reset to then
};

// --- Bins

// The loads or the stores that every bin of a bucket runs.
struct UlxBltBinRequest {
    UlxRenderBucket* bucket = nullptr;
    const UlxRenderingLayout* layout = nullptr;   // the bucket's, or that of its samples
    UlxClearOnStoreInfo* clearOnStore = nullptr;  // what the stores clear; they drop what they can't
    u32 surfaces = 0;                             // a bit for each surface of the layout
    bool isColor = false;
    u32 viewIndex = 0;
    UlxHwBltEngine engine = UlxHwBltEngine::Default;
};
