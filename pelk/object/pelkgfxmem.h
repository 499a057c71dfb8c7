#pragma once

#include <atomic>

#include "ulx/memory/ulxgfxmem.h"
#include "ulx/resource/ulxsubresource.h"

// GPU memory whose images the Pelk GPUs may compress. Resources that share the memory share what it knows.
class PelkGfxMem : public UlxGfxMem {
public:
    // Whether the image holds compressed pixels now, so that the CPU can't read it.
    bool IsCompressed(const UlxSubResource& image) const {
        return compressedFaces[image.level % kLevels].load(std::memory_order_relaxed) & FaceBit(image);
    }
    void SetCompressed(const UlxSubResource& image, bool compressed) {
        if (compressed != IsCompressed(image)) {
            std::atomic<u8>& faces = compressedFaces[image.level % kLevels];
            compressed ? faces |= FaceBit(image) : faces &= u8(~FaceBit(image));
        }
    }

private:
    static constexpr u32 kLevels = 16;
    static u8 FaceBit(const UlxSubResource& image) { return u8(1u << image.layer % kUlxCubemapFaces); }

    std::atomic<u8> compressedFaces[kLevels] = {};
};
