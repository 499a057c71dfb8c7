#include "platform/gpu/gpublend.h"

#include <algorithm>

#include "platform/gpu/gpumachine.h"

namespace gpu {
namespace {

// Each factor but the last is followed by its complement.
enum Factor {
    kZero = 0,
    kSourceColor = 4,
    kSourceAlpha = 6,
    kDestinationColor = 8,
    kDestinationAlpha = 10,
    kConstantColor = 12,
    kConstantAlpha = 14,
    kSourceAlphaSaturate = 16,
};
enum Equation { kAdd, kSubtract, kReverseSubtract, kMin, kMax };

float Weight(uint32_t factor, uint32_t channel, const Texel& source, const Texel& destination,
             const Texel& constant) {
    auto value = [&]() -> float {
        switch (factor & ~1u) {
            case kZero:
                return 0;
            case kSourceColor:
                return source.f[channel];
            case kSourceAlpha:
                return source.f[3];
            case kDestinationColor:
                return destination.f[channel];
            case kDestinationAlpha:
                return destination.f[3];
            case kConstantColor:
                return constant.f[channel];
            case kConstantAlpha:
                return constant.f[3];
            case kSourceAlphaSaturate:
                return channel == 3 ? 1 : std::min(source.f[3], 1 - destination.f[3]);
        }
        throw Fault("there's no blend factor %u", factor);
    }();
    return factor & 1 ? 1 - value : value;
}

}  // namespace

Texel Blend(const Codec& format, const BlendFunction& color, const BlendFunction& alpha, Texel source,
            const Texel& destination, Texel constant) {
    if (format.ChannelType() != Codec::Type::Float) {
        float least = format.ChannelType() == Codec::Type::Snorm ? -1 : 0;
        for (float& value : source.f) value = std::clamp(value, least, 1.0f);
        for (float& value : constant.f) value = std::clamp(value, least, 1.0f);
    }
    Texel result;
    for (uint32_t c = 0; c < 4; ++c) {
        const BlendFunction& function = c < 3 ? color : alpha;
        float s = source.f[c], d = destination.f[c];
        if (function.equation > kMax) throw Fault("there's no blend equation %u", function.equation);
        if (function.equation >= kMin) {
            result.f[c] = function.equation == kMin ? std::min(s, d) : std::max(s, d);
            continue;
        }
        s *= Weight(function.sourceFactor, c, source, destination, constant);
        d *= Weight(function.destinationFactor, c, source, destination, constant);
        result.f[c] = function.equation == kAdd ? s + d : function.equation == kSubtract ? s - d : d - s;
    }
    return result;
}

PixelBytes ApplyRop(uint32_t rop, const PixelBytes& source, const PixelBytes& destination) {
    PixelBytes result;
    for (uint32_t i = 0; i < result.size(); ++i) {
        uint32_t s = source[i], d = destination[i];
        result[i] = (Bits(rop, 0) ? ~s & ~d : 0) | (Bits(rop, 1) ? ~s & d : 0) | (Bits(rop, 2) ? s & ~d : 0) |
                    (Bits(rop, 3) ? s & d : 0);
    }
    return result;
}

}  // namespace gpu
