#pragma once

#include <span>

#include "platform/gpu/gpuformat.h"

namespace gpu {

using Int3 = std::array<int, 3>;

// A format that packs a box of texels into one element of 8 or 16 bytes.
//
//     if (const BlockFormat* format = BlockFormat::Find(code)) format->Decode(bytes, srgb, texels);
struct BlockFormat {
    uint32_t code;
    Int3 size;          // in texels
    uint32_t element;   // a plain format with elements of the same size
    uint32_t channels;  // a plain format with the same channels
    void (*decode)(const BlockFormat& format, const PixelBytes& block, bool srgb, std::span<Texel> texels);

    // Null for formats of single texels, and for those that aren't decoded.
    static const BlockFormat* Find(uint32_t code);

    bool IsVolume() const { return size[2] > 1; }
    int Texels() const { return size[0] * size[1] * size[2]; }

    // Row by row, and slice by slice.
    void Decode(const PixelBytes& block, bool srgb, std::span<Texel> texels) const {
        decode(*this, block, srgb, texels);
    }
};

void DecodeAstc(const BlockFormat& format, const PixelBytes& block, bool srgb, std::span<Texel> texels);

}  // namespace gpu
