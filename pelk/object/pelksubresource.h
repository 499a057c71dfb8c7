#pragma once

#include "ulx/resource/ulxsubresource.h"

class UlxContext;
class UlxGfxMem;

// Whether a setting such as colorFenkMode has the option on.
constexpr bool PelkAllowsFenk(u32 mode, PelkFenkMode option) {
    return PelkFenkMode(mode) == PelkFenkMode::BothOptions || PelkFenkMode(mode) == option;
}

// The compression flags of one plane. Each layer has its flags right in front of its pixels.
struct PelkFlagBufferDesc {
    u32 pitch = 0;
    u64 layerStride = 0;  // bytes from the flags of a layer to those of the next
    u32 size = 0;         // bytes of one layer's flags
    u64 offset = 0;       // of the first layer's, in the memory of the sub-resource
};

// PelkLrz::flags.
namespace PelkLrzFlag {
constexpr u32 kInvalid = 1u << 0;  // until the depth image is cleared
constexpr u32 kHasDirection = 1u << 1;
constexpr u32 kFastCleared = 1u << 2;
constexpr u32 kNoWrites = 1u << 3;
constexpr u32 kHasStencilMask = 1u << 4;
}  // namespace PelkLrzFlag

// A small copy of a depth image, by which the GPU rejects hidden geometry early (LRZ: low-resolution Z).
// Guarded by the share group's mutex.
struct PelkLrz {
    u32 flags = 0;  // PelkLrzFlag
    u32 width = 0;
    u32 height = 0;
    u32 depth = 0;
    u32 pitch = 0;  // bytes, as the sizes
    u32 layerSize = 0;
    u32 samples = 0;       // that it was made for
    u32 drawnSamples = 0;  // of the draws that have used it; 0: none yet
    u32 size = 0;
    UlxGfxMem* memory = nullptr;           // with a reference, as the next
    UlxGfxMem* fastClearMemory = nullptr;  // notes which parts are still cleared
    bool greater = false;                  // draws keep the pixels that lie behind
    u32 stencilMask = 0;                   // which the draws so far have written
    u32 lostFlushes = 0;                   // UlxDevice::lostFlushes, at the last clear

    // Different contexts may render to different layers at the same time, and all layers share this record.
    // So only one context uses it: the first that clears a layer, or else the last that has cleared them all.
    const UlxContext* user = nullptr;
    bool Serves(const UlxContext* context) const { return depth < 2 || user == context; }
};

// What this GPU generation has to know of an image besides.
struct PelkSubResourceLayout {
    bool compressed = false;      // its planes have flags
    bool compressionSet = false;  // by the window side
    bool noFastClears = false;    // as the window side asks for
    PelkLrz lrz;                  // of a depth image
    PelkFlagBufferDesc flagBuffers[3];

    // The stencil plane of a compressed depth image has none.
    bool HasFlags(u32 plane) const { return compressed && flagBuffers[plane].size != 0; }
};

struct PelkSubResource : UlxSubResource, PelkSubResourceLayout {};
