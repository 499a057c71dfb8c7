#pragma once

#include "platform/gpu/gpuformat.h"

// What the render backend and K2D both do to a colour on its way into a surface.
namespace gpu {

struct BlendFunction {
    uint32_t sourceFactor, equation, destinationFactor;
};

// Normalised formats clamp the source and the constant first.
Texel Blend(const Codec& format, const BlendFunction& color, const BlendFunction& alpha, Texel source,
            const Texel& destination, Texel constant);

// The equations of KHR_blend_equation_advanced, numbered from multiply to luminosity, on premultiplied
// colours.
Texel BlendAdvanced(uint32_t equation, const Texel& source, const Texel& destination);

// Bit 2s + d of `rop` is the result for the source bit s and the destination bit d.
PixelBytes ApplyRop(uint32_t rop, const PixelBytes& source, const PixelBytes& destination);

// Bits 0, 1 and 2 of a compare function let less, equal and greater pass.
template <typename T>
bool Passes(uint32_t function, T value, T reference) {
    return function >> (value < reference ? 0 : value == reference ? 1 : 2) & 1;
}

}  // namespace gpu
