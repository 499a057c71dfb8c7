/*
 * Computes the colour that results when a source meets what a target already holds. Blend does
 * this per channel with weights and an equation, taking its weights from Weight. BlendAdvanced
 * divides both colours by their alpha, mixes them through BlendColors and puts the result together
 * again by how much the two overlap. ApplyRop works on encoded bytes instead of colours. Nothing
 * here keeps state, so the order of calls is up to the caller.
 */
#include "platform/gpu/gpublend.h"

#include <algorithm>
#include <cmath>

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
        // Dropping the low bit brings a factor and its complement to the same case: 7 becomes 6,
        // reads source alpha, and is turned into 1 - alpha below. Factor 1 is thus the constant
        // one, as the complement of zero. Values without a case, such as 2, throw.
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

// The equations up to kExclusion work on each channel alone; the last four need the whole colour
// and are handled in BlendColors.
enum AdvancedEquation {
    kMultiply,
    kScreen,
    kOverlay,
    kDarken,
    kLighten,
    kColorDodge,
    kColorBurn,
    kHardLight,
    kSoftLight,
    kDifference,
    kExclusion,
    kHue,
    kSaturation,
    kColor,
    kLuminosity,
};
using Rgb = std::array<float, 3>;

float BlendChannel(uint32_t equation, float s, float d) {
    switch (equation) {
        case kMultiply:
            return s * d;
        case kScreen:
            return s + d - s * d;
        case kOverlay:
            // Overlay is hard light with the roles swapped, so the destination picks the branch.
            return BlendChannel(kHardLight, d, s);
        case kDarken:
            return std::min(s, d);
        case kLighten:
            return std::max(s, d);
        case kColorDodge:
            // The checks keep 1 - s from being a zero divisor, and black stays black even under a
            // full source. With d 0.25 and s 0.5 the result is 0.5.
            return d <= 0 ? 0 : s < 1 ? std::min(1.0f, d / (1 - s)) : 1;
        case kColorBurn:
            // The mirror image of dodge: the checks avoid dividing by a zero s, and white stays
            // white. With d 0.75 and s 0.5 the result is 0.5.
            return d >= 1 ? 1 : s > 0 ? 1 - std::min(1.0f, (1 - d) / s) : 0;
        case kHardLight:
            return s <= 0.5f ? 2 * s * d : 1 - 2 * (1 - s) * (1 - d);
        case kSoftLight:
            // At s 0.5 the first factor is 0 and d comes back unchanged; below that it darkens,
            // above it lightens.
            return d + (2 * s - 1) * (s <= 0.5f    ? d * (1 - d)
                                      : d <= 0.25f ? d * ((16 * d - 12) * d + 3)
                                                   : std::sqrt(d) - d);
        case kDifference:
            return std::fabs(d - s);
        default:
            return s + d - 2 * s * d;
    }
}

// The weights add up to 1, so adding one amount to all channels raises the luminosity by just that
// amount. WithLuminosityOf depends on this.
float Luminosity(const Rgb& color) {
    return 0.30f * color[0] + 0.59f * color[1] + 0.11f * color[2];
}

Rgb WithLuminosityOf(Rgb color, const Rgb& other) {
    float luminosity = Luminosity(other), shift = luminosity - Luminosity(color);
    for (float& c : color) c += shift;
    // These are copies taken after the shift, so they hold still while the loop changes the
    // channels.
    auto [least, most] = std::ranges::minmax(color);
    for (float& c : color) {
        if (least < 0) c = luminosity + (c - luminosity) * luminosity / (luminosity - least);
        // Pulls the channels towards the luminosity until the largest is 1, without changing the
        // luminosity. Red (1, 0, 0) brought to 0.59 shifts to (1.29, 0.29, 0.29) and ends near (1,
        // 0.41, 0.41).
        if (most > 1) c = luminosity + (c - luminosity) * (1 - luminosity) / (most - luminosity);
    }
    return color;
}

Rgb WithSaturationOf(Rgb color, const Rgb& other) {
    auto [least, most] = std::ranges::minmax(color);
    float saturation = std::ranges::max(other) - std::ranges::min(other);
    // Stretches the channels to run from 0 to the wanted spread: (0.2, 0.4, 0.6) with spread 0.2
    // becomes (0, 0.1, 0.2). Grey has no spread to divide by and turns black. Luminosity is lost,
    // so BlendColors restores it afterwards.
    for (float& c : color) c = most > least ? (c - least) * saturation / (most - least) : 0;
    return color;
}

Rgb BlendColors(uint32_t equation, const Rgb& s, const Rgb& d) {
    switch (equation) {
        case kHue:
            return WithLuminosityOf(WithSaturationOf(s, d), d);
        case kSaturation:
            return WithLuminosityOf(WithSaturationOf(d, s), d);
        case kColor:
            return WithLuminosityOf(s, d);
        case kLuminosity:
            return WithLuminosityOf(d, s);
        default:
            return {BlendChannel(equation, s[0], d[0]), BlendChannel(equation, s[1], d[1]),
                    BlendChannel(equation, s[2], d[2])};
    }
}

}  // namespace

Texel BlendAdvanced(uint32_t equation, const Texel& source, const Texel& destination) {
    auto unit = [](float value) { return std::clamp(value, 0.0f, 1.0f); };
    float sourceAlpha = unit(source.f[3]), destinationAlpha = unit(destination.f[3]);
    Rgb s = {}, d = {};
    for (uint32_t c = 0; c < 3; ++c) {
        // Colours arrive multiplied by their alpha. At alpha 0 there is nothing to divide, and the
        // colour stays black.
        if (sourceAlpha > 0) s[c] = unit(source.f[c]) / sourceAlpha;
        if (destinationAlpha > 0) d[c] = unit(destination.f[c]) / destinationAlpha;
    }
    Rgb blended = BlendColors(equation, s, d);
    // Splits the pixel into the part both cover and the parts just one covers. Two alphas of 0.5
    // give 0.25 each, and a result alpha of 0.75.
    float both = sourceAlpha * destinationAlpha, sourceOnly = sourceAlpha - both,
          destinationOnly = destinationAlpha - both;
    Texel result = {{0, 0, 0, both + sourceOnly + destinationOnly}};
    for (uint32_t c = 0; c < 3; ++c)
        result.f[c] = blended[c] * both + s[c] * sourceOnly + d[c] * destinationOnly;
    return result;
}

Texel Blend(const Codec& format, const BlendFunction& color, const BlendFunction& alpha, Texel source,
            const Texel& destination, Texel constant) {
    // Other than float formats can't hold values beyond their range, so the inputs are limited
    // before the weights are applied, not just when encoding.
    if (format.ChannelType() != Codec::Type::Float) {
        float least = format.ChannelType() == Codec::Type::Snorm ? -1 : 0;
        // A GPU takes what isn't a number for 0.
        for (float& value : source.f) value = std::isnan(value) ? 0 : std::clamp(value, least, 1.0f);
        for (float& value : constant.f) value = std::clamp(value, least, 1.0f);
    }
    Texel result;
    for (uint32_t c = 0; c < 4; ++c) {
        const BlendFunction& function = c < 3 ? color : alpha;
        float s = source.f[c], d = destination.f[c];
        if (function.equation > kMax) throw Fault("there's no blend equation %u", function.equation);
        // Minimum and maximum ignore the factors, so Weight isn't called for them.
        if (function.equation >= kMin) {
            result.f[c] = function.equation == kMin ? std::min(s, d) : std::max(s, d);
            continue;
        }
        // Scales a local copy, so the destination's weight still sees the unscaled source. With
        // factors 6 and 7, alpha 0.25, s 0.8 and d 0.4, adding gives 0.2 + 0.3 = 0.5.
        s *= Weight(function.sourceFactor, c, source, destination, constant);
        d *= Weight(function.destinationFactor, c, source, destination, constant);
        result.f[c] = function.equation == kAdd ? s + d : function.equation == kSubtract ? s - d : d - s;
    }
    return result;
}

// The four bits of rop are a truth table, indexed by twice the source bit plus the destination
// bit. Rop 12 copies the source and rop 6 is an exclusive or. The high bits that ~ sets are
// dropped when the byte is stored.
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
