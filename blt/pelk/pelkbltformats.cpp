/*
 * Turns pixel formats into values for the GPU's fields, into formats that stand in for them, and
 * into clear values and colour matrices. Most of it is lookup in the format table and in two small
 * tables here, and nothing is remembered between calls. Functions that take a pointer to a surface
 * change it in place, so their order matters: PelkValidateCopySurfDimensions reads the block size
 * of the format and has to run before PelkValidateCopyPixFormat or an override replaces that
 * format. The fill colour and its write mask must agree, and do so through AlphaChannelOf.
 */
#include "blt/pelk/pelkbltformats.h"

#include <algorithm>
#include <bit>
#include <span>

#include "blt/bltpixel.h"
#include "ulx/format/ulxpixelnumbers.h"
#include "ulx/util/ulxoneof.h"
#include "ulx/util/ulxrounding.h"

#define FORMAT(name) ZEB_PIXELFORMAT_##name

namespace {

struct Replacement {
    _ZEBPIXELFORMAT from, to;
};

// What a source is sampled as when a program stores its elements, apart from the 16-bit packed formats.
constexpr Replacement kStorableFormats[] = {
    {FORMAT(D16_UNORM), FORMAT(R16_UNORM)},
    {FORMAT(D24_UNORM_X8), FORMAT(R32_UINT)},
    {FORMAT(D24_UNORM_S8_UINT), FORMAT(R32_UINT)},
    {FORMAT(X24_S8_UINT), FORMAT(R32_UINT)},
    {FORMAT(S8_UINT), FORMAT(R8_UINT)},
    {FORMAT(D32_FLOAT), FORMAT(R32_FLOAT)},
    {FORMAT(D32_FLOAT_S8X24_UINT), FORMAT(R32_FLOAT)},
    {FORMAT(D32_FLOAT_S8_UINT_PLANAR), FORMAT(R32_FLOAT)},
    {FORMAT(R9G9B9E5_SHAREDEXP), FORMAT(R8G8B8A8_UNORM)},
    {FORMAT(B8G8R8A8_UNORM), FORMAT(R8G8B8A8_UNORM)},
    {FORMAT(B8G8R8A8_UNORM_SRGB), FORMAT(R8G8B8A8_UNORM_SRGB)},
    {FORMAT(B10G10R10A2_UNORM), FORMAT(R10G10B10A2_UNORM)},
    {FORMAT(B10G10R10A2_SNORM), FORMAT(SNORM_2_10_10_10_REV)},
    {FORMAT(B10G10R10A2_UINT), FORMAT(R10G10B10A2_UINT)},
    {FORMAT(B10G10R10A2_SINT), FORMAT(SINT_2_10_10_10_REV)},
    {FORMAT(YUV_620), FORMAT(R32_UINT)},
    {FORMAT(YUV_658), FORMAT(R16_UNORM)},
    {FORMAT(YUV_659), FORMAT(R16_UNORM)},
    {FORMAT(YUV_662), FORMAT(R16_UNORM)},
};

// A format without a row comes back as it is, which doesn't mean that it can be stored; the caller
// has to check further.
_ZEBPIXELFORMAT StorableFormat(_ZEBPIXELFORMAT format) {
    const auto row = std::ranges::find(kStorableFormats, format, &Replacement::from);
    return row != std::end(kStorableFormats) ? row->to : format;
}

// The formats that stand for any element of a size.
struct ElementFormats {
    u32 size;
    _ZEBPIXELFORMAT plain;
    _ZEBPIXELFORMAT integer;
};
// The columns may split an element differently: two bytes are two plain channels but one 16-bit
// integer.
constexpr ElementFormats kElementFormats[] = {
    {1, FORMAT(R8_UNORM), FORMAT(R8_UINT)},
    {2, FORMAT(R8G8_UNORM), FORMAT(R16_UINT)},
    {3, FORMAT(R8G8B8_UNORM), FORMAT(R8G8B8_UINT)},
    {4, FORMAT(R8G8B8A8_UNORM), FORMAT(R32_UINT)},
    {8, FORMAT(R16G16B16A16_UNORM), FORMAT(R16G16B16A16_UINT)},
    {12, FORMAT(R32G32B32_FLOAT), FORMAT(R32G32B32_UINT)},
    {16, FORMAT(R32G32B32A32_FLOAT), FORMAT(R32G32B32A32_UINT)},
};

// One-byte luma stays as it is, or its chroma planes would be forgotten.
ElementFormats ElementFormatsOf(_ZEBPIXELFORMAT format) {
    const u32 size = BltPixelInfo(format).elementSize;
    const auto row = std::ranges::find(kElementFormats, size, &ElementFormats::size);
    // Without a row for the size both columns become the format itself, so callers get back what
    // they passed in.
    const bool stays = row == std::end(kElementFormats) || (size == 1 && PelkPlaneCount(format) > 1);
    return stays ? ElementFormats{size, format, format} : *row;
}

bool HasPixelPairs(_ZEBPIXELFORMAT format) {
    return UlxPixelInfo(format).pixelsInWord == 2;
}

bool IsLuminanceAlpha(_ZEBPIXELFORMAT format) {
    return UlxIsOneOf(format, {FORMAT(L8A8_UNORM), FORMAT(L16A16_FLOAT), FORMAT(L32A32_FLOAT)});
}

// The channel of a colour buffer that holds the format's alpha.
u32 AlphaChannelOf(_ZEBPIXELFORMAT format) {
    // Alpha alone sits in the first channel, and beside luminance in the second.
    if (UlxIsOneOf(format, {FORMAT(A16_FLOAT), FORMAT(A32_FLOAT)})) return 0;
    return IsLuminanceAlpha(format) ? 1 : 3;
}

}  // namespace

bool PelkIsDepthClass(_ZEBPIXELFORMAT format) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    // A typeless format doesn't count, even if it has depth or stencil bits.
    return !info.IsTypeless() && info.HasDepthOrStencil();
}

u32 PelkWidestChannel(_ZEBPIXELFORMAT format) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    u32 widest = 0;
    for (const UlxPixelField& field : std::span(info.fields, info.fieldCount)) {
        // Padding would otherwise pass for a channel. Fields of 10, 10, 10 and 2 bits give 10.
        if (field.channel != UlxPixelChannel::Padding) widest = std::max<u32>(widest, field.bits);
    }
    return widest;
}

PelkDepthFormat PelkDepthFormatOf(_ZEBPIXELFORMAT format) {
    switch (format) {
        case FORMAT(D16_UNORM):
            return PelkDepthFormat::D16;
        case FORMAT(D24_UNORM_S8_UINT):
        case FORMAT(D24_UNORM_X8):
        case FORMAT(X24_S8_UINT):
            return PelkDepthFormat::D24S8;
        case FORMAT(D32_FLOAT):
        case FORMAT(D32_FLOAT_S8X24_UINT):
        case FORMAT(D32_FLOAT_S8_UINT_PLANAR):
        // Stencil alone counts as D32. PelkFenkFormat therefore asks for depth first, and the D32
        // case of PelkGenerateDepthFillResolveValue may return a stencil value.
        case FORMAT(S8_UINT):
            return PelkDepthFormat::D32;
        default:
            return PelkDepthFormat::None;
    }
}

u32 PelkSampleCode(u32 samples) {
    // 8 samples give 3. Zero fails the first test, as countr_zero would make 32 of it. Since 1, 3
    // and 32 all give 0, the code doesn't tell a single sample from an unsupported count.
    return std::has_single_bit(samples) && samples <= 16 ? std::countr_zero(samples) : 0;
}

PelkTileMode PelkTileModeOf(const BltSurface& surface) {
    // Tile memory goes first, whatever tileMode says.
    if (surface.inTileMemory) return PelkTileMode::Gmem;
    return surface.tileMode == UlxTileMode::MacroTiled ? PelkTileMode::MacroTiled : PelkTileMode::Linear;
}

u32 PelkHardwarePlane(_ZEBPIXELFORMAT format, u32 n) {
    // Planes 1 and 2 change places, as 3 - 1 = 2, and plane 0 stays.
    return format == FORMAT(YUV_616) && n ? 3 - n : n;
}

bool PelkIsCompressible(_ZEBPIXELFORMAT format, u32 samples) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    if (!info.Can(UlxPixelUse::Compress)) return false;
    if (info.HasDepth() || info.elementSize <= 4) return true;
    // The more bytes a sample has, the fewer of them go together.
    return samples <= 2 || samples == (info.elementSize == 8 ? 4 : 8);
}

_ZEBPIXELFORMAT PelkTargetFormat(_ZEBPIXELFORMAT format) {
    return format == FORMAT(R8_UNORM_SRGB) ? FORMAT(R8_UNORM) : format;
}

bool PelkIsRenderable(_ZEBPIXELFORMAT format) {
    return UlxPixelInfo(PelkTargetFormat(format)).renderCode != 0;
}

bool PelkIsSampleable(_ZEBPIXELFORMAT format) {
    return UlxPixelInfo(format).textureCode != 0;
}

_ZEBPIXELFORMAT PelkDepthAsColor(_ZEBPIXELFORMAT format, u32 samples) {
    switch (format) {
        case FORMAT(S8_UINT):
            return FORMAT(R8_UNORM);
        case FORMAT(X24_S8_UINT):
        case FORMAT(S8_UINT_D24_UNORM):
            return FORMAT(R8G8B8A8_UNORM);
        case FORMAT(D24_UNORM_S8_UINT):
        case FORMAT(D24_UNORM_X8):
            // PelkFenkFormat would leave a multisampled D24 as a depth format. A single sample
            // falls through to it and becomes YUV_620.
            if (samples != 1) return FORMAT(R8G8B8A8_UNORM);
            [[fallthrough]];
        default:
            return PelkFenkFormat(format, samples);
    }
}

_ZEBPIXELFORMAT PelkPlainFormat(_ZEBPIXELFORMAT format) {
    // This has to come before the table, which would make R8_UNORM of one byte.
    if (format == FORMAT(S8_UINT)) return FORMAT(A8_UNORM);
    return HasPixelPairs(format) ? format : ElementFormatsOf(format).plain;
}

_ZEBPIXELFORMAT PelkFenkFormat(_ZEBPIXELFORMAT format, u32 samples) {
    // PelkDepthFormatOf takes S8_UINT for D32, so without this test one byte would become four.
    if (!UlxPixelInfo(format).HasDepth()) return format;
    switch (PelkDepthFormatOf(format)) {
        case PelkDepthFormat::D16:
            return FORMAT(R16_UNORM);
        case PelkDepthFormat::D24S8:
            return samples == 1 ? FORMAT(YUV_620) : format;  // four bytes that compress as depth does
        case PelkDepthFormat::D32:
            return FORMAT(R32_FLOAT);
        default:
            return format;
    }
}

void PelkValidateCopyPixFormat(BltSurface* surface) {
    // Both fenkCompressed and numSamples have to be settled before the call, as the choice depends
    // on them.
    surface->format = surface->fenkCompressed ? PelkFenkFormat(surface->format, surface->numSamples)
                                              : PelkPlainFormat(surface->format);
}

_ZEBPIXELFORMAT PelkSnormAsInteger(_ZEBPIXELFORMAT format) {
    // No integers are compressed, but the unsigned twin of a block has one code for each value, too.
    if (format == FORMAT(BC4_SNORM)) return FORMAT(BC4_UNORM);
    if (format == FORMAT(BC5_SNORM)) return FORMAT(BC5_UNORM);
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    // In eight bits 0x80 and 0x81 both mean -1, and a copy through the normalized format could
    // turn one into the other.
    return info.encoding == UlxPixelEncoding::Snorm ? info.integer : format;
}

void PelkOverrideFormatUnalignedCopy(BltSurface* surface) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(surface->format);
    // Red and alpha are enough to tell. B8G8R8A8 goes as four bytes, while R32_FLOAT has no alpha
    // and goes as one R32_UINT.
    const bool hasFourChannels = info.Has(UlxPixelChannel::Red) && info.Has(UlxPixelChannel::Alpha);
    const bool asBytes =
        info.elementSize == 4 && (hasFourChannels || info.format == FORMAT(D24_UNORM_S8_UINT));
    surface->format = asBytes ? FORMAT(R8G8B8A8_UINT) : ElementFormatsOf(surface->format).integer;
}

void PelkOverrideFormatUnalignedDstCopy(BltSurface* src, BltSurface* dst) {
    // This and the next two values describe the surfaces as they came, so they have to be taken
    // before the formats are replaced.
    const UlxPixelFormatInfo& info = UlxPixelInfo(src->format);
    const bool takesStencil =
        dst && dst->format == FORMAT(S8_UINT) && PelkDepthFormatOf(src->format) == PelkDepthFormat::D24S8;
    // Blue within two bytes means fields that don't end on byte boundaries, as in B5G6R5, so such
    // an element travels as one 16-bit number.
    const bool isPacked16 =
        info.elementSize == 2 && (info.Has(UlxPixelChannel::Blue) || HasPixelPairs(src->format));

    src->format = isPacked16 ? FORMAT(R16_UNORM) : StorableFormat(src->format);
    // What was compressed, or has its channels in another order even after the replacement, falls
    // back to an integer format.
    if (info.compressed || UlxPixelInfo(src->format).renderOrder != UlxChannelOrder::Rgba)
        PelkOverrideFormatUnalignedCopy(src);
    // The destination takes the source's format, whatever its own was, so that the sampled bits
    // are stored again. Stencil taken out of D24S8 is the exception, as only one byte of four is
    // written.
    if (dst) dst->format = takesStencil ? FORMAT(R8_UINT) : src->format;
}

void PelkValidateCopySurfDimensions(BltSurface* surface) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(surface->format);
    // A partial block at the edge is stored whole, so 5 pixels in blocks of 4 make 2 blocks. A
    // second call with the same compressed format would divide again.
    surface->width = UlxDivideRoundUp<u32>(surface->width, info.blockWidth);
    surface->height = UlxDivideRoundUp<u32>(surface->height, info.blockHeight);
}

BltSurface PelkStencilPlane(const BltSurface& surface, _ZEBPIXELFORMAT format) {
    BltSurface stencil = BltDepthPlaneAsColor(surface, 1);
    stencil.format = format;
    stencil.fenkCompressed = false;
    return stencil;
}

std::array<u32, 4> PelkGenerateResolveColorFillValue(const UlxColor& color, _ZEBPIXELFORMAT format) {
    if (!PelkIsVideo(format)) return BltGenerateNativeColorFillValue(color, UlxPixelInfo(format).ordered);

    constexpr std::array<u32, 4> kInOrder = {0, 1, 2, 3}, kLumaTwice = {0, 1, 0, 2};
    // Two pixels in a word each have channel 0 and share channels 1 and 2. The colour (1, 0, 1)
    // gives the bytes FF, 00, FF, FF from the lowest up, hence 0xFFFF00FF.
    const std::array<u32, 4>& channels = HasPixelPairs(format) ? kLumaTwice : kInOrder;
    u32 word = 0;
    for (u32 byte = 0; byte < 4; ++byte) word |= UlxFloatToUnorm(color.f[channels[byte]], 8) << 8 * byte;
    return {word};
}

UlxColor PelkGenerate3DColorFillValue(UlxColor color, _ZEBPIXELFORMAT format) {
    if (PelkIsVideo(format)) std::swap(color.u[0], color.u[1]);
    if (format != PelkTargetFormat(format)) color.f[0] = UlxLinearToSrgb(color.f[0]);
    // Copied as bits, this suits float and integer colours alike. For most formats the channel is
    // 3 and nothing changes; L8A8 gets its alpha in channel 1 and A16_FLOAT in channel 0.
    color.u[AlphaChannelOf(format)] = color.u[3];
    return color;
}

u32 PelkGetColorFillMask(_ZEBPIXELFORMAT format, u32 mask) {
    // Bit 3 enables alpha. It is carried to the channel where PelkGenerate3DColorFillValue puts
    // alpha, or the mask would go by another channel's bit.
    Pm4Field{AlphaChannelOf(format)}.Set(mask, mask >> 3);
    return mask;
}

u32 PelkGenerateDepthFillResolveValue(_ZEBPIXELFORMAT format, bool clearDepth, float depth, u8 stencil) {
    // The hardware works with 28 bits of depth, and rounds from there.
    const u32 fixed = UlxFloatToUnorm(depth, 28);
    switch (PelkDepthFormatOf(format)) {
        case PelkDepthFormat::D16:
            // Adding 0x800, half of the 12 bits dropped, rounds to nearest, and the subtraction
            // makes room at the upper end. A depth of 1 is 0xFFFFFFF, and with 0x800 - 0xFFF it
            // becomes 0xFFFF800, then 0xFFFF. Without the subtraction it would be 0x10000, one bit
            // too many.
            return (fixed + 0x800 - (fixed >> 16)) >> 12;
        case PelkDepthFormat::D24S8:
            // The same with 4 bits dropped, where an overflow would run into the stencil byte.
            // Both parts are packed, whatever clearDepth says.
            return u32(stencil) << 24 | (fixed + 8 - (fixed >> 24)) >> 4;
        case PelkDepthFormat::D32:
            return clearDepth ? std::bit_cast<u32>(depth) : stencil;
        default:
            return stencil;
    }
}

namespace {

// The library's matrices are columns, and their offsets belong to Y, Cb and Cr on whichever side these are.
PelkCscMatrix RowsOf(const UlxYuvMatrix& columns, bool offsetsOfInput) {
    // The fourth column of a matrix with four entries to a column.
    const float* offsets = &columns[12];
    PelkCscMatrix rows = {};
    for (u32 output = 0; output < 3; ++output) {
        double weighedOffsets = 0;
        for (u32 input = 0; input < 3; ++input) {
            rows[4 * output + input] = columns[4 * input + output];
            // With offsets on the input, M * (v - o) is written as M * v - M * o, because a row's
            // offset is added after weighing. Weights 1, 2 and 0 with offsets 0.5, 0.25 and 0.5
            // give -1.
            weighedOffsets -= double(columns[4 * input + output]) * offsets[input];
        }
        rows[4 * output + 3] = offsetsOfInput ? float(weighedOffsets) : offsets[output];
    }
    return rows;
}

}  // namespace

PelkCscMatrix PelkRgbToYCbCrMatrix(BltYuvSpace space) {
    return RowsOf(BltGetRgbToYCbCrCscMatrix(space), false);
}

PelkCscMatrix PelkYCbCrToRgbMatrix(BltYuvSpace space) {
    return RowsOf(BltGetYCbCrToRgbCscMatrix(space), true);
}

PelkCscMatrix PelkCscMatrixBetween(const BltSurface& src, const BltSurface& dst) {
    // Two video surfaces get the identity even if their `yuv` differ, so nothing is converted
    // between YCbCr spaces.
    if (PelkIsVideo(src.format) == PelkIsVideo(dst.format)) return kPelkCscIdentity;
    // The space is that of the video side; the other surface's `yuv` isn't read.
    return PelkIsVideo(dst.format) ? PelkRgbToYCbCrMatrix(dst.yuv) : PelkYCbCrToRgbMatrix(src.yuv);
}
