#include "blt/bltblock.h"

#include <cmath>
#include <cstring>

#include "ulx/format/ulxpixelnumbers.h"

// Floats throughout, every step rounded, so that all machines decode alike.

namespace {

constexpr u32 kPartSize = 8;  // of the colours of a block, and of each channel that is stored beside them

template <typename T>
T Load(const u8* data) {
    T value;
    std::memcpy(&value, data, sizeof(value));
    return value;
}

// A colour of a block: how much of its two end points, over the sum of the weights and the largest code.
struct Mix {
    u32 first;
    u32 second;
    float red;
    float green;
    float blue;  // still to be divided by the largest code
};
constexpr float kFiveBits = 0.032258064f;
constexpr float kSixBits = 0.015873017f;
constexpr Mix kFourColors[4] = {
    {1, 0, kFiveBits, kSixBits, 1},
    {0, 1, kFiveBits, kSixBits, 1},
    {2, 1, 0.010752688f, 0.0052910056f, 0.33333334f},
    {1, 2, 0.010752688f, 0.0052910056f, 0.33333334f},
};
constexpr Mix kThreeColors[4] = {
    kFourColors[0],
    kFourColors[1],
    {1, 1, 0.016129032f, 0.007936508f, 0.5f},
    {},  // black, and transparent if nothing else says how opaque it is
};
constexpr u32 kTransparent = 3;

// Blocks that store alpha separately always have four colours.
void BltBCFormatToRGB(const u8* data, u32 texel, bool hasAlpha, UlxColor* color) {
    const u32 first = Load<u16>(data), second = Load<u16>(data + 2);
    const u32 code = Load<u32>(data + 4) >> (2 * texel) & 3;
    const bool hasThree = !hasAlpha && first <= second;
    const Mix& mix = (hasThree ? kThreeColors : kFourColors)[code];
    auto weigh = [&](u32 shift, u32 mask) {
        return float(mix.first * (first >> shift & mask) + mix.second * (second >> shift & mask));
    };
    color->f[0] = weigh(11, 0x1F) * mix.red;
    color->f[1] = weigh(5, 0x3F) * mix.green;
    color->f[2] = weigh(0, 0x1F) * mix.blue * kFiveBits;
    color->f[3] = hasThree && code == kTransparent ? 0 : 1;
}

// A channel has two end points, and six values between them or four and the two extremes.
struct ChannelCode {
    u32 code;
    bool hasSix;

    ChannelCode(const u8* data, u32 texel, bool hasSix)
        : code(u32(Load<u64>(data) >> (16 + 3 * texel)) & 7), hasSix(hasSix) {}
    bool IsMin() const { return !hasSix && code == 6; }
    bool IsMax() const { return !hasSix && code == 7; }
    // The weights of the end points in the values between them.
    u32 FirstWeight() const { return (hasSix ? 8 : 6) - code; }
    u32 SecondWeight() const { return code - 1; }
};

float ReadUnormChannel(const u8* data, u32 texel) {
    const u32 first = data[0], second = data[1];
    const ChannelCode code(data, texel, first > second);
    if (code.code < 2) return float(data[code.code]) * (1.0f / 255);
    if (code.IsMin()) return 0;
    if (code.IsMax()) return 1;
    const u32 sum = code.FirstWeight() * first + code.SecondWeight() * second;
    return float(sum) * (code.hasSix ? 1.0f / (7 * 255) : 1.0f / (5 * 255));
}

float ReadSnormChannel(const u8* data, u32 texel) {
    const i32 first = i8(data[0]), second = i8(data[1]);
    const ChannelCode code(data, texel, first > second);
    const float ends[2] = {UlxSnormToFloat(first, 8), UlxSnormToFloat(second, 8)};
    if (code.code < 2) return ends[code.code];
    if (code.IsMin()) return -1;
    if (code.IsMax()) return 1;
    const float sum = std::fma(float(code.SecondWeight()), ends[1], float(code.FirstWeight()) * ends[0]);
    return sum * (code.hasSix ? 1.0f / 7 : 1.0f / 5);
}

float ReadAlphaNibble(const u8* data, u32 texel) {
    constexpr float kFourBits = 0.06666667f;
    return float(Load<u64>(data) >> (4 * texel) & 0xF) * kFourBits;
}

}  // namespace

void BltReadBlockTexel(const UlxPixelFormatInfo& info, const u8* block, u32 texel, UlxColor* color) {
    *color = UlxColor::Missing(UlxColorType::Float);
    const u8* second = block + kPartSize;
    switch (info.format) {
        case ZEB_PIXELFORMAT_BC1_UNORM:
        case ZEB_PIXELFORMAT_BC1_UNORM_SRGB:
            BltBCFormatToRGB(block, texel, false, color);
            break;
        case ZEB_PIXELFORMAT_BC2_UNORM:
        case ZEB_PIXELFORMAT_BC2_UNORM_SRGB:
            BltBCFormatToRGB(second, texel, true, color);
            color->f[3] = ReadAlphaNibble(block, texel);
            break;
        case ZEB_PIXELFORMAT_BC3_UNORM:
        case ZEB_PIXELFORMAT_BC3_UNORM_SRGB:
            BltBCFormatToRGB(second, texel, true, color);
            color->f[3] = ReadUnormChannel(block, texel);
            break;
        case ZEB_PIXELFORMAT_BC5_UNORM:
            color->f[1] = ReadUnormChannel(second, texel);
            [[fallthrough]];
        case ZEB_PIXELFORMAT_BC4_UNORM:
            color->f[0] = ReadUnormChannel(block, texel);
            break;
        case ZEB_PIXELFORMAT_BC5_SNORM:
            color->f[1] = ReadSnormChannel(second, texel);
            [[fallthrough]];
        case ZEB_PIXELFORMAT_BC4_SNORM:
            color->f[0] = ReadSnormChannel(block, texel);
            break;
        default:
            break;
    }
    if (info.IsSrgb()) {
        for (u32 i = 0; i < 3; ++i) color->f[i] = UlxSrgbToLinear(color->f[i]);
    }
}
