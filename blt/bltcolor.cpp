/*
 * Converts colours between floats, integers and YCbCr, in place, and keeps the type of the colour
 * in step with its values. BltColorValidateMacrotype is the centre: it looks up what a pixel
 * format expects and picks the conversion, which does nothing for some pairs of types. The YCbCr
 * conversions share one matrix layout but use the offsets differently: they are subtracted before
 * the weights on the way to RGB, and added after them on the way back.
 */
#include "blt/bltcolor.h"

#include <algorithm>
#include <cmath>

#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/util/ulxrounding.h"

namespace {

constexpr u32 kEncodings = 3;

using Column = std::array<float, 3>;

// Columns: the weights of the three inputs, by output, and the offsets.
constexpr UlxYuvMatrix Matrix(Column in0, Column in1, Column in2, Column offsets) {
    // Each column takes four floats, so the weight of input i for output o is at 4 * i + o and the
    // offsets start at 12. The fourth float of each column stays zero.
    UlxYuvMatrix matrix = {};
    const Column columns[] = {in0, in1, in2, offsets};
    for (u32 i = 0; i < 4; ++i) std::copy_n(columns[i].begin(), 3, matrix.begin() + 4 * i);
    return matrix;
}

constexpr UlxYuvMatrix kIdentity = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

// By encoding; narrow range, then full range.
constexpr UlxYuvMatrix kYcbcrToRgb[kEncodings][2] = {
    {Matrix({1.163636f, 1.163636f, 1.163636f}, {0, -0.391551f, 2.016142f}, {1.59517f, -0.812529f, 0},
            {0.0625f, 0.5f, 0.5f}),
     Matrix({1, 1, 1}, {-1e-06f, -0.344136f, 1.772f}, {1.402f, -0.714136f, 0}, {0, 0.5f, 0.5f})},
    {Matrix({1.163636f, 1.163636f, 1.163636f}, {-1e-05f, -0.213133f, 2.11126f}, {1.791773f, -0.532621f, 0},
            {0.0625f, 0.5f, 0.5f}),
     Matrix({1, 1, 1}, {0, -0.187324f, 1.8556f}, {1.5748f, -0.468124f, 0}, {0, 0.5f, 0.5f})},
    {Matrix({1.167619f, 1.167616f, 1.167619f}, {1e-06f, -0.187851f, 2.147776f},
            {1.683379f, -0.652247f, 1e-06f}, {0.0625f, 0.5f, 0.5f}),
     Matrix({1, 1, 1}, {0, -0.164553f, 1.8814f}, {1.4746f, -0.571353f, 0}, {0, 0.5f, 0.5f})},
};
constexpr UlxYuvMatrix kRgbToYcbcr[kEncodings][2] = {
    {Matrix({0.256953f, -0.148303f, 0.439453f}, {0.504453f, -0.29115f, -0.367987f},
            {0.097969f, 0.439453f, -0.071466f}, {0.0625f, 0.5f, 0.5f}),
     Matrix({0.299f, -0.168736f, 0.5f}, {0.587f, -0.331264f, -0.418688f}, {0.114f, 0.5f, -0.081312f},
            {0, 0.5f, 0.5f})},
    {Matrix({0.182703f, -0.100698f, 0.439453f}, {0.614625f, -0.338755f, -0.399158f},
            {0.062047f, 0.439453f, -0.040295f}, {0.0625f, 0.5f, 0.5f}),
     Matrix({0.2126f, -0.114572f, 0.5f}, {0.7152f, -0.385428f, -0.454153f}, {0.0722f, 0.5f, -0.045847f},
            {0, 0.5f, 0.5f})},
    {Matrix({0.224988f, -0.122313f, 0.437988f}, {0.58067f, -0.315676f, -0.402762f},
            {0.050787f, 0.437988f, -0.035227f}, {0.0625f, 0.5f, 0.5f}),
     Matrix({0.2627f, -0.13963f, 0.5f}, {0.678f, -0.36037f, -0.459786f}, {0.0593f, 0.5f, -0.040214f},
            {0, 0.5f, 0.5f})},
};

const UlxYuvMatrix& MatrixOf(const UlxYuvMatrix (&matrices)[kEncodings][2], BltYuvSpace space) {
    const u32 encoding = u32(space.encoding);
    // An encoding outside the tables leaves the colour's channels unmixed and without an offset.
    return encoding < kEncodings ? matrices[encoding][space.fullRange] : kIdentity;
}

// Also of a NaN.
float Clamp(float value, float min, float max) {
    // A comparison with a NaN is false, which selects min; std::clamp would pass the NaN on.
    return value > min ? std::min(value, max) : min;
}

// One output of a matrix without its offset: the later products are added without being rounded.
float Weigh(const UlxYuvMatrix& matrix, u32 output, const float (&in)[3]) {
    return std::fma(matrix[8 + output], in[2], std::fma(matrix[4 + output], in[1], matrix[output] * in[0]));
}

}  // namespace

const UlxYuvMatrix& BltGetYCbCrToRgbCscMatrix(BltYuvSpace space) {
    return MatrixOf(kYcbcrToRgb, space);
}

const UlxYuvMatrix& BltGetRgbToYCbCrCscMatrix(BltYuvSpace space) {
    return MatrixOf(kRgbToYcbcr, space);
}

void BltConvertYUVToRGB(UlxColor* color, BltYuvSpace space) {
    constexpr float kBlack = 16.0f / 255, kWhite = 235.0f / 255, kMaxChroma = 240.0f / 255;
    const UlxYuvMatrix& matrix = BltGetYCbCrToRgbCscMatrix(space);
    float ycbcr[3];
    for (u32 i = 0; i < 3; ++i) {
        // Narrow-range input is limited to its nominal range first, with a higher maximum for the
        // two chroma channels than for Y. Y at 235/255 then gives (0.921569 - 0.0625) * 1.163636,
        // or about 0.9996, with neutral chroma.
        const float value =
            space.fullRange ? color->f[i] : Clamp(color->f[i], kBlack, i ? kMaxChroma : kWhite);
        ycbcr[i] = value - matrix[12 + i];
    }
    // The inputs are in an array of their own because every output needs all three. Alpha is left
    // as it is.
    for (u32 i = 0; i < 3; ++i) color->f[i] = Clamp(Weigh(matrix, i, ycbcr), 0, 1);
    color->type = UlxColorType::Float;
}

void BltConvertRGBToYUV(UlxColor* color, BltYuvSpace space) {
    const UlxYuvMatrix& matrix = BltGetRgbToYCbCrCscMatrix(space);
    // A copy, since the loop overwrites the channels that later outputs still need. The results
    // aren't clamped, so RGB outside 0 to 1 can leave the nominal range.
    const float rgb[3] = {color->f[0], color->f[1], color->f[2]};
    for (u32 i = 0; i < 3; ++i) color->f[i] = Weigh(matrix, i, rgb) + matrix[12 + i];
    color->type = UlxColorType::Ycbcr;
}

void BltColorConvertToSint(UlxColor* color) {
    // Colours that are already integers, or YCbCr, keep both their values and their type.
    if (color->type != UlxColorType::Float) return;
    for (u32 i = 0; i < 4; ++i) color->i[i] = UlxTruncate<i32>(color->f[i]);
    color->type = UlxColorType::Sint;
}

void BltColorConvertToUint(UlxColor* color) {
    if (color->type != UlxColorType::Float) return;
    for (u32 i = 0; i < 4; ++i) color->u[i] = UlxTruncate<u32>(color->f[i]);
    color->type = UlxColorType::Uint;
}

void BltColorConvertToFloat(UlxColor* color, BltYuvSpace space) {
    if (color->type == UlxColorType::Ycbcr) {
        BltConvertYUVToRGB(color, space);
    } else {
        UlxFormatUtils::ConvertDataType(color, UlxColorType::Float);
    }
}

UlxColorType BltColorType(_ZEBPIXELFORMAT format) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    // The YUV test comes first, so such a format counts as Ycbcr whatever number type its channels
    // have.
    return info.IsYuv() ? UlxColorType::Ycbcr : info.ColorType();
}

// The space matters only where YCbCr is converted to or from floats. Not every pair is converted:
// an integer colour for a YUV format, or a Ycbcr colour for an integer format, comes out
// unchanged, so the type can still differ from that of the format afterwards.
void BltColorValidateMacrotype(UlxColor* color, _ZEBPIXELFORMAT format, BltYuvSpace space) {
    switch (BltColorType(format)) {
        case UlxColorType::Float:
            BltColorConvertToFloat(color, space);
            break;
        case UlxColorType::Uint:
            BltColorConvertToUint(color);
            break;
        case UlxColorType::Sint:
            BltColorConvertToSint(color);
            break;
        case UlxColorType::Ycbcr:
            if (color->type == UlxColorType::Float) BltConvertRGBToYUV(color, space);
            break;
    }
}

UlxColor BltColorInitFromRGBFloat(const float (&rgba)[4], _ZEBPIXELFORMAT format) {
    UlxColor color;
    std::copy_n(rgba, 4, color.f);
    // The type isn't set here, so the conversion goes by the one a new UlxColor has. A YUV format
    // gets the default space.
    BltColorValidateMacrotype(&color, format, {});
    return color;
}
