/*
 * Judges pairs of resolved formats by their table entries: component bits, encoding, colour type
 * and block size. The checks are chains of early returns in which special cases come before the
 * general comparison, so moving a line can change the answer for formats that several lines match.
 * For glCopyTexImage2D one function picks the sized destination and another decides whether a
 * given destination and read buffer fit. The region functions at the end do plain arithmetic on
 * block sizes and chroma shifts, and nothing here keeps state.
 */
#include <algorithm>
#include <array>

#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxinternalformatinfo.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/util/ulxrect.h"
#include "ulx/util/ulxrounding.h"

// Which two formats go together in a copy, a blit or a read-back, and how their regions correspond.

namespace {

// The sized formats of a copy's destination when it names components only, by the format of the read buffer.
// A read buffer without a row needs a sized destination.
struct CopyDestinations {
    // The key of the search, compared with the sized format of the read buffer.
    UlxInternalFormat read;
    // In this and the following columns None means that the read buffer can't supply such a
    // destination.
    UlxInternalFormat red;
    UlxInternalFormat rg;
    UlxInternalFormat rgb;
    UlxInternalFormat rgba;
    UlxInternalFormat xrgb;
    UlxInternalFormat argb;
};

// A row offers no destination with a component that its read format lacks. RGB565 has no alpha, so
// its rgba and argb entries are None, while xrgb is possible because the X bits are only padding.
constexpr auto kCopyDestinations = [] {
    using enum UlxInternalFormat;
    return std::to_array<CopyDestinations>({
        {R8, R8, None, None, None, None, None},
        {RG8, R8, RG8, None, None, None, None},
        {RGB565, R8, RG8, RGB565, None, XRGB8, None},
        {RGB8, R8, RG8, RGB8, None, XRGB8, None},
        {BGRX8, R8, RG8, RGB8, None, XRGB8, None},
        {RGBA8, R8, RG8, RGB8, RGBA8, XRGB8, ARGB8},
        {BGRA8_EXT, R8, RG8, RGB8, RGBA8, XRGB8, ARGB8},
        {RGBA4, R8, RG8, RGB565, RGBA4, XRGB1555, ARGB4},
        {RGB5_A1, R8, RG8, RGB565, RGB5_A1, XRGB1555, ARGB1555},
        {R16F, R16F, None, None, None, None, None},
        {RG16F, R16F, RG16F, None, None, None, None},
        {RGB16F, R16F, RG16F, RGB16F, None, None, None},
        {RGBA16F, R16F, RG16F, RGB16F, RGBA16F, None, None},
        {R32F, R32F, None, None, None, None, None},
        {RG32F, R32F, RG32F, None, None, None, None},
        {RGBA32F, R32F, RG32F, RGB32F, RGBA32F, None, None},
        {R11F_G11F_B10F, None, None, R11F_G11F_B10F, None, None, None},
        {R16_EXT, R16_EXT, None, None, None, None, None},
        {RG16_EXT, R16_EXT, RG16_EXT, None, None, None, None},
        {RGBA16_EXT, R16_EXT, RG16_EXT, RGB16_EXT, RGBA16_EXT, None, None},
    });
}();

// Of each component that a copy has as luminance or alpha. Those with 16 bits or more are floats there.
u32 CopiedBits(const UlxFormat* read) {
    // The first component speaks for all. RGBA32F gives 32 and RGBA16F gives 16, whereas RGB565
    // with its 5 bits and R11F_G11F_B10F with its 11 both give 8.
    const u32 bits = UlxPixelComponentBits(read->pixelFormat)[0];
    return bits >= 16 ? bits : 8;
}

}  // namespace

// Works in two stages: luminance, alpha, BGRA and sRGB destinations are settled without the table,
// and the remaining unsized formats are looked up by the read buffer. A sized format passes
// through both stages unchanged.
UlxInternalFormat UlxFormatUtils::DetermineDstFormatForGlCopyTexImage(const UlxFormat* read,
                                                                      UlxInternalFormat format) {
    using enum UlxInternalFormat;
    const u32 bits = CopiedBits(read);
    switch (format) {
        case ALPHA:
            // Only 32 and 16 are tested, so any other width ends at 8 bits.
            return bits == 32 ? ALPHA32F_EXT : bits == 16 ? ALPHA16F_EXT : ALPHA8_EXT;
        case LUMINANCE:
            return bits == 32 ? LUMINANCE32F_EXT : bits == 16 ? LUMINANCE16F_EXT : LUMINANCE8_EXT;
        case LUMINANCE_ALPHA:
            return bits == 32   ? LUMINANCE_ALPHA32F_EXT
                   : bits == 16 ? LUMINANCE_ALPHA16F_EXT
                                : LUMINANCE8_ALPHA8_EXT;
        // This and the two sRGB cases have 8 bits per component whatever the read buffer holds.
        // Whether the copy is allowed is not decided here but in CanGlCopyTexImage.
        case UlxInternalFormat::BGRA_EXT:
            return UlxInternalFormat::BGRA8_EXT;
        case UlxInternalFormat::SRGB_EXT:
            return UlxInternalFormat::SRGB8;
        case UlxInternalFormat::SRGB_ALPHA_EXT:
            return UlxInternalFormat::SRGB8_ALPHA8;
        default:
            break;
    }
    const auto row = std::ranges::find(kCopyDestinations, read->sizedInternalFormat, &CopyDestinations::read);
    // A read format without a row yields an empty entry, in which each field is None because None
    // is 0. RGB10_A2 is such a format: with RGBA the result is None, but with a sized destination
    // the format itself is still returned.
    const CopyDestinations destinations = row == kCopyDestinations.end() ? CopyDestinations{} : *row;
    switch (format) {
        case UlxInternalFormat::RED:
            return destinations.red;
        case UlxInternalFormat::RG:
            return destinations.rg;
        case UlxInternalFormat::RGB:
            return destinations.rgb;
        case UlxInternalFormat::RGBA:
            return destinations.rgba;
        case UlxInternalFormat::XRGB:
            return destinations.xrgb;
        case UlxInternalFormat::ARGB:
            return destinations.argb;
        default:
            return format;
    }
}

// The looser rule for destinations without a size: the destination may have more bits than the
// read buffer, which a sized one may not. It is reached only after CanGlCopyTexImage has ruled out
// depth, stencil and missing pixel formats.
static bool CanCopyToUnsizedFormat(const UlxFormat* dst, const UlxFormat* read) {
    using enum UlxInternalFormat;
    const UlxInternalFormat format = dst->internalFormat;
    if (format == DEPTH_COMPONENT || format == DEPTH_STENCIL) return false;
    if (UlxFormatUtils::ColorType(read->pixelFormat) != UlxColorType::Float) return false;
    // It needs a test of its own, because its 10 bits would pass the comparison below for a
    // destination with wider components.
    if (read->sizedInternalFormat == RGB10_A2) return false;
    // Both sides must agree: an sRGB destination needs an sRGB read buffer, and any other
    // destination needs one that isn't sRGB.
    const bool wantsSrgb = format == SRGB_EXT || format == SRGB_ALPHA_EXT;
    if (wantsSrgb != UlxPixelInfo(read->pixelFormat).IsSrgb()) return false;

    // No component may be missing, or lose bits.
    const auto dstBits = UlxPixelComponentBits(dst->pixelFormat);
    const auto readBits = UlxPixelComponentBits(read->pixelFormat);
    for (u32 i = 0; i < dstBits.size(); ++i) {
        // RGB565 into RGB8 passes, as 5, 6 and 5 bits fit into 8. RGBA8 into RGB565 fails because
        // 8 is more than 5, and RGB8 into RGBA8 fails for want of alpha. Components that only the
        // read buffer has are dropped and don't count.
        if (dstBits[i] && (readBits[i] == 0 || readBits[i] > dstBits[i])) return false;
    }
    return true;
}

bool UlxFormatUtils::CanGlCopyTexImage(const UlxFormat* dst, const UlxFormat* read) {
    const UlxPixelFormatInfo& dstInfo = UlxPixelInfo(dst->pixelFormat);
    const UlxPixelFormatInfo& readInfo = UlxPixelInfo(read->pixelFormat);
    // Comes out for a destination that resolved to no pixel format, such as one for which no sized
    // format was found.
    if (dst->pixelFormat == ZEB_PIXELFORMAT_NONE) return false;
    if (dst->sizedInternalFormat == UlxInternalFormat::RGB9_E5) return false;
    if (dstInfo.HasDepthOrStencil() || readInfo.HasDepthOrStencil()) return false;
    // Compressed signed formats are exempt and go on to the checks below.
    if (dstInfo.encoding == UlxPixelEncoding::Snorm && !dstInfo.compressed) return false;

    if (IsGlUnsizedFormat(dst->internalFormat)) return CanCopyToUnsizedFormat(dst, read);

    // Equal formats are accepted before the tests for sRGB, colour type and YUV, so a YUV format
    // can be copied to itself although two different ones can't.
    if (dst->sizedInternalFormat == read->sizedInternalFormat) return true;
    if (dstInfo.IsSrgb() != readInfo.IsSrgb()) return false;
    if (ColorType(dst->pixelFormat) != ColorType(read->pixelFormat)) return false;
    if (dstInfo.IsYuv() || readInfo.IsYuv()) return false;
    if (IsGlPaletteFormat(dst->internalFormat))
        return true;  // as compressed formats, which have no component sizes
    const auto dstBits = UlxPixelComponentBits(dst->pixelFormat);
    const auto readBits = UlxPixelComponentBits(read->pixelFormat);
    for (u32 i = 0; i < dstBits.size(); ++i) {
        // The sizes must be equal, not merely sufficient. RGBA8 into RGB8 passes since the absent
        // alpha is skipped, but RGB565 into a sized RGB8 fails, as 8 isn't 5.
        if (dstBits[i] && dstBits[i] != readBits[i]) return false;
    }
    return true;
}

// Without permission to convert, only equal formats and a few that differ from RGBA8 in layout go
// together.
bool UlxFormatUtils::CanGlBlitFramebuffer(const UlxFormat* src, const UlxFormat* dst, u32 allowConversion) {
    const UlxPixelFormatInfo& dstInfo = UlxPixelInfo(dst->pixelFormat);
    // This stands before the test for equality, so a YUV image can't be blitted even to one of its
    // own format.
    if (UlxPixelInfo(src->pixelFormat).IsYuv() || dstInfo.IsYuv()) return false;

    const UlxInternalFormat srcFormat = src->sizedInternalFormat;
    const UlxInternalFormat dstFormat = dst->sizedInternalFormat;
    if (srcFormat == dstFormat) return true;
    if (allowConversion == 1 && ColorType(src->pixelFormat) != ColorType(dst->pixelFormat)) return false;
    // A depth or stencil destination is never converted. It goes on to the last comparison, which
    // knows only colour formats, and is refused there.
    if (allowConversion && !dstInfo.HasDepthOrStencil()) return true;
    auto isTwinOfRgba8 = [](UlxInternalFormat format) {
        return format == UlxInternalFormat::BGRA8_EXT || format == UlxInternalFormat::BGRX8;
    };
    // One side has to be RGBA8 itself. BGRA8_EXT and BGRX8 are each accepted with it in both
    // directions, but not with one another.
    return (srcFormat == UlxInternalFormat::RGBA8 && isTwinOfRgba8(dstFormat)) ||
           (dstFormat == UlxInternalFormat::RGBA8 && isTwinOfRgba8(srcFormat));
}

// The image's own preferred pair is accepted first, before any rule about its component type.
// After that, float and integer images allow just one further pair each, and normalized images are
// sorted out below the switch.
bool UlxFormatUtils::CanGlReadPixels(UlxPixFormat format, UlxPixType type, const UlxFormat* read) {
    if (format == ImplementationDependentPixFormat(read) && type == ImplementationDependentPixType(read)) {
        return true;
    }
    switch (GetUlxComponentType(read)) {
        case GL_FLOAT:
            return format == UlxPixFormat::RGBA && type == UlxPixType::FLOAT;
        case GL_UNSIGNED_INT:
            return format == UlxPixFormat::RGBA_INTEGER && type == UlxPixType::UNSIGNED_INT;
        case GL_INT:
            return format == UlxPixFormat::RGBA_INTEGER && type == UlxPixType::INT;
        case GL_UNSIGNED_NORMALIZED:
        case GL_SIGNED_NORMALIZED:
            break;
        default:
            return false;
    }
    // The packed type is decided here completely, so it can't reach the rules for shorts and
    // bytes.
    if (type == UlxPixType::UNSIGNED_INT_2_10_10_10_REV) {
        return format == UlxPixFormat::RGBA && read->sizedInternalFormat == UlxInternalFormat::RGB10_A2;
    }
    // Signed normalized images with 16 bits are left out by the test for Unorm. For them
    // UNSIGNED_SHORT falls through to the test for bytes and is refused.
    const bool hasShorts = UlxPixelInfo(read->pixelFormat).encoding == UlxPixelEncoding::Unorm &&
                           UlxPixelComponentBits(read->pixelFormat)[0] == 16;
    if (type == UlxPixType::UNSIGNED_SHORT && hasShorts) return format == UlxPixFormat::RGBA;
    if (type != UlxPixType::UNSIGNED_BYTE) return false;
    // Raw YUV data can be read only from a YUV image, whereas RGBA bytes can be read from every
    // normalized one that gets this far.
    if (format == UlxPixFormat::YUV_8BE5 || format == UlxPixFormat::YUV_8BE6) {
        return UlxPixelInfo(read->pixelFormat).IsYuv();
    }
    return format == UlxPixFormat::RGBA;
}

// Only the size of an element counts, not its meaning: RGBA8 and R32F both take 4 bytes and are
// compatible.
bool UlxFormatUtils::IsGlTexFormatImageSizeCompatible(const UlxFormat* a, const UlxFormat* b) {
    return IsGlImageUnitSupported(a->internalFormat) && IsGlImageUnitSupported(b->internalFormat) &&
           UlxElementSize(a->pixelFormat) == UlxElementSize(b->pixelFormat);
}

// With blocks of 4 by 4, left 5 and right 9 become 1 and 3, so each block that the rectangle
// touches is included. The division is unsigned, so coordinates must not be negative: -1 would
// turn into a huge block number. Where the block size is 1, the coordinates stay as they are.
void UlxFormatUtils::CompressedRect(const UlxFormat* format, const UlxRect* pixels, UlxRect* blocks) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format->pixelFormat);
    *blocks = {
        .left = i32(u32(pixels->left) / info.blockWidth),
        .top = i32(u32(pixels->top) / info.blockHeight),
        .right = i32(UlxDivideRoundUp(u32(pixels->right), info.blockWidth)),
        .bottom = i32(UlxDivideRoundUp(u32(pixels->bottom), info.blockHeight)),
    };
}

// The same rounding with a third axis for formats whose blocks have depth. With a block depth of
// 4, z from 2 to 6 becomes 0 to 2.
void UlxFormatUtils::CompressedBox(const UlxFormat* format, const UlxBox* pixels, UlxBox* blocks) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format->pixelFormat);
    *blocks = {
        .x0 = i32(u32(pixels->x0) / info.blockWidth),
        .y0 = i32(u32(pixels->y0) / info.blockHeight),
        .z0 = i32(u32(pixels->z0) / info.blockDepth),
        .x1 = i32(UlxDivideRoundUp(u32(pixels->x1), info.blockWidth)),
        .y1 = i32(UlxDivideRoundUp(u32(pixels->y1), info.blockHeight)),
        .z1 = i32(UlxDivideRoundUp(u32(pixels->z1), info.blockDepth)),
    };
}

UlxImageSize UlxFormatUtils::GetPlaneAdjustedImageSize(_ZEBPIXELFORMAT format, u32 plane,
                                                       const UlxImageSize& size) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    // The first plane has the full size, and a format without a chroma size has no smaller planes.
    // In both cases the caller's bytesPerElement is kept, while the other planes get the chroma
    // size instead.
    if (plane == 0 || info.chromaSize == 0) return size;
    // Added before the shift, this rounds the height up. With a vertical shift of 1 it is 1, so 5
    // rows give (5 + 1) >> 1 = 3 chroma rows and the last luma row keeps its chroma.
    const u32 lastRow = (1u << info.chromaShiftY) - 1;
    return {size.width >> info.chromaShiftX, (size.height + lastRow) >> info.chromaShiftY, info.chromaSize};
}

void UlxFormatUtils::GetDstCopySizeForStraightImageCopy(const UlxFormat* src, const UlxFormat* dst, u32 width,
                                                        u32 height, u32 depth, u32* dstWidth, u32* dstHeight,
                                                        u32* dstDepth) {
    // If one of these pointers is null, no output is written, so the caller's variables keep what
    // they held.
    if (!src || !dst || !dstWidth || !dstHeight || !dstDepth) return;
    const UlxPixelFormatInfo& srcInfo = UlxPixelInfo(src->pixelFormat);
    const UlxPixelFormatInfo& dstInfo = UlxPixelInfo(dst->pixelFormat);
    const auto converted = [](u32 size, u32 srcBlock, u32 dstBlock) {
        // From blocks of 4 to single pixels, a width of 10 becomes 3 blocks and so 3 pixels; the
        // other way, 10 pixels become 40. Equal block sizes are kept apart because the formula
        // would round 10 up to 12, past the edge of an image that ends within a block.
        return srcBlock == dstBlock ? size : UlxDivideRoundUp(size, srcBlock) * dstBlock;
    };
    *dstWidth = converted(width, srcInfo.blockWidth, dstInfo.blockWidth);
    *dstHeight = converted(height, srcInfo.blockHeight, dstInfo.blockHeight);
    *dstDepth = converted(depth, srcInfo.blockDepth, dstInfo.blockDepth);
}
