#pragma once

#include <array>
#include <cstdint>

namespace gpu {

// The channels R, G, B, A of a pixel or a vertex attribute; the format tells which member holds them.
union Texel {
    float f[4];
    uint32_t u[4];
    int32_t i[4];
};

constexpr uint32_t kMaxPixelBytes = 16;
using PixelBytes = std::array<uint8_t, kMaxPixelBytes>;

constexpr uint32_t kAllChannels = 15;

// The hardware codes that are needed by name.
namespace code {
constexpr uint32_t kR8Unorm = 3, kR16Unorm = 21, kR32Float = 74;
constexpr uint32_t kRgba4Unorm = 8, kRgb5A1Unorm = 10, kRgb565Unorm = 14, kRgb10A2Unorm = 54;
constexpr uint32_t kRgba8Unorm = 48, kRgba8Snorm = 50, kRgba8Uint = 51;
constexpr uint32_t kRg16Unorm = 67, kRg16Snorm = 68, kRg16Float = 69;
constexpr uint32_t kRgba16Unorm = 96, kRgba16Snorm = 97, kRgba16Float = 98;
constexpr uint32_t kRgba16Uint = 99, kRgba16Sint = 100, kRg32Uint = 104;
constexpr uint32_t kRgba32Float = 130, kRgba32Uint = 131;
constexpr uint32_t kDepthStencilBytes = 145, kDepth24 = 160;
}  // namespace code

float HalfToFloat(uint32_t half);
float SrgbToLinear(uint32_t byte);
float LinearToSrgb(float linear);

// Turns the bytes of one pixel into channels and back, for one hardware format.
class Codec {
public:
    enum class Type { Unorm, Snorm, Uint, Sint, Float, Fixed, SharedExponent };
    // A few codes mean one thing to the render backend and another to the units that only read.
    enum class Unit { Render, Texture };

    // `swap` orders the channels in memory: RGBA, BGRA, ARGB or ABGR. An unknown code is a fault that names
    // `what`. YUV formats are not executed, and blocks have a BlockFormat.
    Codec(const char* what, Unit unit, uint32_t code, uint32_t swap = 0, bool srgb = false);

    Codec Unswapped() const;
    bool operator==(const Codec&) const = default;

    uint32_t Code() const { return code; }
    uint32_t Bytes() const { return bytes; }
    Type ChannelType() const { return type; }
    uint32_t ChannelBits(uint32_t channel) const { return width[channel]; }
    bool IsInteger() const { return type == Type::Uint || type == Type::Sint; }
    bool IsSrgb() const { return srgb; }

    // The bits of each channel, as they are.
    Texel Unpack(PixelBytes pixel) const;
    PixelBytes Pack(const Texel& fields) const;

    // Channels that the format lacks read as 0, alpha as 1. Values out of range are clamped.
    Texel Decode(PixelBytes pixel) const;
    PixelBytes Encode(const Texel& texel) const;

    // `pixel` with the channels of `mask` taken from `update`.
    PixelBytes Merge(PixelBytes pixel, PixelBytes update, uint32_t mask) const;

    // The value 1 of a channel.
    uint32_t One() const;

private:
    void Place(uint32_t swap);

    uint32_t code;
    Type type;
    bool srgb;
    bool alphaIsPadding;
    uint32_t bytes = 0;
    std::array<uint8_t, 4> width;     // by channel; 0: absent
    std::array<uint8_t, 4> offset;    // bits
    std::array<uint32_t, 4> largest;  // field
};

}  // namespace gpu
