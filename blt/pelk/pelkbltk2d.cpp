/*
 * Turns 2D blits and fills into register writes and Blit2d packets. Pixel formats are reduced to
 * macro types, and a source and destination pair of those selects a kind, from which both the
 * output format and the intermediate format of non-integer colours are read. Rectangles are
 * clipped, mapped back into the source and packed as corners, and tall ones can be divided into
 * bands. The writer holds no state besides its reference to the command stream, so the order of
 * calls is up to the caller; AddRect in particular has to follow a BeginRects with the matching
 * count.
 */
#include "blt/pelk/pelkbltk2d.h"
#include "ulx/util/ulxoneof.h"

using namespace PelkBltValue;

namespace {

// The render modes: one for each mode of the engine, and one that leaves it.
constexpr u32 kRenderModeBeforeDirect = 4, kRenderModeEnd = 8;

// What colours are between their source and their destination.
enum class Kind { Snorm8, Unorm8, Srgb, Half, Float, Video, None };

// None means that the pair can't be converted. The lookup relies on the order of PelkK2dMacroType,
// so a new value there needs a new row and a new column here.
Kind KindOf(PelkK2dMacroType src, PelkK2dMacroType dst, bool blend, PelkRegK2dMode mode) {
    using enum Kind;
    static constexpr Kind kKinds[6][6] = {
        // A row for each destination, a column for each source.
        {Snorm8, None, None, Snorm8, Snorm8, None},     //
        {None, Unorm8, Unorm8, Unorm8, Unorm8, Video},  //
        {None, Srgb, Srgb, Srgb, Srgb, Video},          //
        {Half, Half, Half, Half, Half, Video},          //
        {Float, Float, Float, Float, Float, Video},     //
        {None, Unorm8, Unorm8, Unorm8, Unorm8, Video},  //
    };
    // The destination picks the row: Unorm8 to Half reads row 3, column 1 and gives Half, while
    // Unorm8 to Snorm8 reads row 0, column 1 and gives None.
    const Kind kind = kKinds[u32(dst)][u32(src)];
    // Only the texture unit decodes sRGB on its way in.
    if (mode == PelkRegK2dMode::Converting && src == PelkK2dMacroType::Srgb && kind != None) {
        // This replaces the table's answer whatever the destination holds, so sRGB to Half stays
        // Srgb here, even with blending, because the return comes before the blend rule.
        return dst == PelkK2dMacroType::Video ? None : Srgb;
    }
    // Blending moves sRGB results to half floats: Unorm8 to Srgb gives Srgb without blending and
    // Half with it.
    return blend && kind == Srgb ? Half : kind;
}

Kind KindOf(_ZEBPIXELFORMAT src, _ZEBPIXELFORMAT dst, bool blend, PelkRegK2dMode mode,
            bool alternateFormats) {
    return KindOf(PelkZebFormatToK2dMacroType(src, alternateFormats),
                  PelkZebFormatToK2dMacroType(dst, alternateFormats), blend, mode);
}

// The colour-buffer format that holds a kind, and its number among the intermediate formats.
struct KindFormats {
    _ZEBPIXELFORMAT format;
    u32 intermediate;
};
// Indexed by Kind, so the entries must keep the order of that enumeration. None has an entry too,
// which keeps the lookup in range for pairs that can't be converted.
constexpr KindFormats kKindFormats[] = {
    {ZEB_PIXELFORMAT_R8G8B8A8_SNORM, 2},      {ZEB_PIXELFORMAT_R8G8B8A8_UNORM, 0},
    {ZEB_PIXELFORMAT_R8G8B8A8_UNORM_SRGB, 1}, {ZEB_PIXELFORMAT_R16G16B16A16_FLOAT, 3},
    {ZEB_PIXELFORMAT_R32G32B32A32_FLOAT, 4},  {ZEB_PIXELFORMAT_R8G8B8A8_UNORM, 0},
    {ZEB_PIXELFORMAT_R32G32B32A32_FLOAT, 4},
};

// Fixed point, saturated to a two's complement field.
u32 Saturated(Pm4Field field, double value) {
    // A field of 13 bits gives a limit of 4096, so values are held between -4096 and 4095 and
    // can't wrap around to the other sign.
    const i32 limit = 1 << (field.bits - 1);
    return field(std::clamp(UlxRound<i32>(value), -limit, limit - 1));
}

// Maps a part of the destination back into the source, in 256ths of a pixel.
UlxRect AdjustK2dDrawRectSrc(const UlxRect& src, const UlxRect& dst, const UlxRect& part,
                             ZEBROTATION rotation) {
    struct Span {
        i32 from, to, whole;
        // Measures the span from the opposite edge and swaps its ends, so that from stays at or
        // below to: 0 to 25 of 100 becomes 75 to 100 of 100.
        Span Reversed() const { return {whole - to, whole - from, whole}; }
    };
    const Span across = {part.left - dst.left, part.right - dst.left, dst.Width()};
    const Span down = {part.top - dst.top, part.bottom - dst.top, dst.Height()};
    // The rotation is the index into both lists. At index 1 the source's x follows the
    // destination's rows, and its y follows the destination's columns counted from the right.
    const Span xs[] = {across, down, across.Reversed(), down.Reversed()};
    const Span ys[] = {down, across.Reversed(), down.Reversed(), across};
    const Span &x = xs[rotation], &y = ys[rotation];

    const auto map = [](i32 first, i32 last, i32 position, i32 whole) {
        // Multiplying before dividing keeps the fraction, and 64 bits keep the product from
        // overflowing. For a source from 0 to 50 and a destination 100 wide, position 25 gives 50
        // * 256 * 25 / 100 = 3200, which is 12.5 pixels.
        return i32(i64(first) * 256 + i64(last - first) * 256 * position / whole);
    };
    return {map(src.left, src.right, x.from, x.whole), map(src.top, src.bottom, y.from, y.whole),
            map(src.left, src.right, x.to, x.whole), map(src.top, src.bottom, y.to, y.whole)};
}

}  // namespace

PelkK2dMacroType PelkZebFormatToK2dMacroType(_ZEBPIXELFORMAT format, bool alternateFormats) {
    using enum PelkK2dMacroType;
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    // The order of these tests matters: video and sRGB are decided before compression, so a
    // compressed sRGB format counts as Srgb and not as Other.
    if (info.IsYuv()) return Video;
    if (info.IsSrgb()) return Srgb;
    if (info.compressed || PelkIsDepthClass(format)) return Other;
    // These have to be caught before the switch, where the width of their channels would decide
    // and signed ones above 8 bits would become Other.
    if (UlxIsOneOf(format, {ZEB_PIXELFORMAT_R10G10B10_XR_BIAS_A2_UNORM, ZEB_PIXELFORMAT_SNORM_10_10_10_2,
                            ZEB_PIXELFORMAT_SNORM_2_10_10_10_REV})) {
        return Half;
    }
    const u32 bits = PelkWidestChannel(format);
    switch (info.encoding) {
        case UlxPixelEncoding::Snorm:
            return bits <= 8 ? Snorm8 : Other;
        case UlxPixelEncoding::Unorm:
            return bits <= 8 ? Unorm8 : bits == 10 && alternateFormats ? Half : Other;
        case UlxPixelEncoding::Float:
            return bits <= 16 ? Half : Other;
        default:
            return Other;
    }
}

// Integers need their own test because they are classed as Other, which the table converts freely.
// The answer holds for the Sampled mode without blending; in the Converting mode sRGB to video
// gives None although this returns true.
bool PelkK2dCanConvert(_ZEBPIXELFORMAT src, _ZEBPIXELFORMAT dst, bool alternateFormats) {
    return !PelkIsInteger(src) && !PelkIsInteger(dst) &&
           KindOf(src, dst, false, PelkRegK2dMode::Sampled, alternateFormats) != Kind::None;
}

PelkRegK2dDrawRect PelkRegK2dDrawRect::Of(const UlxRect& src, const UlxRect& dst) {
    return {.src = Corners(src), .dst = Corners(dst)};
}

std::optional<PelkRegK2dDrawRect> SetupK2dDrawRect(const UlxRect& src, const UlxRect& dst,
                                                   ZEBROTATION rotation, const UlxRect* clip) {
    UlxRect part;
    // Without a clip the destination is intersected with itself, which fills in the part and
    // rejects an empty destination. That also keeps the widths and heights divided by later from
    // being zero.
    if (src.IsEmpty() || !UlxIntersectRects(dst, clip ? *clip : dst, &part)) return {};

    const UlxRect fine = AdjustK2dDrawRectSrc(src, dst, part, rotation);
    PelkRegK2dDrawRect rect =
        PelkRegK2dDrawRect::Of({fine.left >> 8, fine.top >> 8, fine.right >> 8, fine.bottom >> 8}, part);
    // The low byte of each edge is its fraction: 3200 is pixel 12 with 128 left over, since 12 *
    // 256 + 128 = 3200.
    const u8 left = u8(fine.left), top = u8(fine.top), right = u8(fine.right), bottom = u8(fine.bottom);
    constexpr Pm4Field kXHasFraction{14}, kYHasFraction{30};
    rect.src[0] |= kXHasFraction(left != 0) | kYHasFraction(top != 0);
    rect.src[1] |= kXHasFraction(right != 0) | kYHasFraction(bottom != 0);
    // The order is left, right, top, bottom from the lowest byte up. A left fraction of 128 and a
    // top fraction of 64 give 0x00400080. AddRect doesn't send this word, so a caller that clips
    // or rotates must write it itself.
    rect.fractions = u32(left) | u32(right) << 8 | u32(top) << 16 | u32(bottom) << 24;
    return rect;
}

// Empty rectangles pass and count towards the limit, though DrawRects drops them later. The test
// is made after the conversion to rows of the memory, since that is what the packet holds.
bool PelkK2dCanDraw(const BltSurface& surface, std::span<const UlxRect> rects) {
    return rects.size() <= PelkK2dWriter::kMaxRects && std::ranges::all_of(rects, [&](const UlxRect& given) {
               const UlxRect rect = BltRectInMemory(given, surface);
               return 0 <= rect.left && rect.left <= rect.right && 0 <= rect.top && rect.top <= rect.bottom;
           });
}

// Bands are at least this high, and start at multiples of it where they can.
constexpr u32 kBandRows = 16;

PelkK2dBands::PelkK2dBands(const UlxRect& memoryRect, u32 unit, const BltHwInfo& hw) : rect(memoryRect) {
    constexpr u32 kDefaultLimit = 16;
    if (!unit || rect.IsEmpty()) return;
    const u32 height = u32(rect.Height());
    const u32 limit = hw.hwConfig.maxK2dBands ? hw.hwConfig.maxK2dBands : kDefaultLimit;
    // With a unit of 32 and the default limit, 1080 rows give min(34, 16, 67) = 16 bands. The last
    // term keeps the bands from getting lower than 16 rows, and the final maximum restores one
    // band for rectangles of fewer than 16 rows.
    count = std::max(std::min({UlxDivideRoundUp(height, unit), limit, height / kBandRows}), 1u);
}

PelkK2dBands PelkK2dBands::OfFill(const BltSurface& dst, const UlxRect& rect, const BltHwInfo& hw) {
    // A fill of exactly 1920 x 1080 pixels is still one band; larger ones are split only on linear
    // surfaces.
    const bool isLarge = rect.Area() > kLargestUnsplitArea;
    return {rect, dst.tileMode == UlxTileMode::Linear && isLarge ? 32u : 0u, hw};
}

// Neighbouring bands share an edge, as Band takes its bottom from the next index. The first and
// last edges are the rectangle's own, so the bands cover it exactly.
i32 PelkK2dBands::Top(u32 index) const {
    if (index == 0) return rect.top;
    if (index == count) return rect.bottom;
    // Rounding down leaves the surplus rows to the last band. With more than one band this is at
    // least 16, because the constructor limits the count, so the division below can't be by zero.
    const i32 rows = i32(u32(rect.Height()) / count / kBandRows * kBandRows);
    // An uneven top is moved up to a multiple of the band height, which shortens the first band.
    // For rows 10 to 1010 in 16 bands, rows is 48 and start is 0: the first band is 10 to 48 and
    // the last 720 to 1010.
    const i32 start = rect.top % i32(kBandRows) ? rect.top / rows * rows : rect.top;
    return start + i32(index) * rows;
}

void PelkK2dWriter::Begin(PelkRegK2dMode mode) {
    // Fill and Direct share a render mode: both give 4 + 1 = 5, Converting gives 6 and Sampled 7.
    out.Packet(Pm4Op::SetRenderMode, kRenderModeBeforeDirect + u32(std::max(mode, PelkRegK2dMode::Direct)));
}

void PelkK2dWriter::End() {
    out.Packet(Pm4Op::SetRenderMode, kRenderModeEnd);
}

void PelkK2dWriter::SetControl(u32 control) {
    out.Regs(PelkReg::K2dControl, control);
    out.Regs(PelkReg::K2dRasterControl, control);
}

// The first word of both buffers and of the texture.
constexpr Pm4Field kFormat{0, 8}, kTileMode{8, 2}, kSwap{10, 2}, kFenk{12}, kSrgb{13};

u32 PelkK2dWriter::BufferInfo(const BltSurface& surface, bool alternateFormats) {
    const _ZEBPIXELFORMAT format = PelkTargetFormat(surface.format);
    return kFormat(PelkZebFormatToRbColorFormat(format, alternateFormats)) |
           kTileMode(PelkTileModeOf(surface)) | kSwap(UlxPixelInfo(format).renderOrder) |
           kFenk(surface.fenkCompressed) | kSrgb(UlxPixelInfo(format).IsSrgb());
}

u32 PelkK2dWriter::PitchAndHeight(const BltSurface& surface) {
    constexpr Pm4Field kPitch{0, 17}, kHeight{17, 15};
    return Pitch(kPitch, surface.plane[0].pitch) | kHeight(surface.height);
}

u32 PelkK2dWriter::FlagPitch(const BltSurface& surface) {
    return Pitch(PelkTargetBuffer::kFlagPitch, surface.plane[0].flagPitch);
}

void PelkK2dWriter::SetBuffer(u32 reg, u32 rasterReg, u32 flagReg, const BltSurface& surface, u32 info) {
    constexpr Pm4Field kChromaPitch{0, 10};
    const auto plane = [&](u32 n) {
        const bool exists = n < PelkPlaneCount(surface.format);
        // Planes that the format lacks are written as zeros, so no address from an earlier surface
        // stays in the registers.
        return exists ? surface.plane[PelkHardwarePlane(surface.format, n)] : BltSurfacePlane{};
    };
    out.Regs(reg, info, AlignedAddress(plane(0).gpuAddress), PitchAndHeight(surface),
             AlignedAddress(plane(1).gpuAddress), Pitch(kChromaPitch, plane(1).pitch),
             AlignedAddress(plane(2).gpuAddress));
    out.Regs(rasterReg, info);
    // The flag registers keep their old contents for uncompressed surfaces, whose info word has
    // the kFenk bit clear.
    if (surface.fenkCompressed) out.Regs(flagReg, AlignedAddress(plane(0).flagAddress), FlagPitch(surface));
}

void PelkK2dWriter::SetK2dSrcBuffer(const BltSurface& surface) {
    SetBuffer(PelkReg::K2dSrcBuffer, PelkReg::K2dRasterSrcInfo, PelkReg::K2dSrcFlagBuffer, surface,
              BufferInfo(surface, out.HasAlternateFormats()));
}

void PelkK2dWriter::SetK2dDstBuffer(const BltSurface& surface, std::optional<u32> filledPlane) {
    constexpr Pm4Field kKeepLuma{14}, kKeepCb{15}, kKeepCr{16};
    u32 info = BufferInfo(surface, out.HasAlternateFormats());
    const u32 planes = PelkPlaneCount(surface.format);
    if (filledPlane && planes > 1 && surface.format != ZEB_PIXELFORMAT_OPAQUE_420) {
        // Filling plane 1 of 2 keeps luma and writes both chroma channels, because plane 1 is also
        // the last one; of 3 planes it keeps luma and Cr.
        info |=
            kKeepLuma(*filledPlane != 0) | kKeepCb(*filledPlane != 1) | kKeepCr(*filledPlane != planes - 1);
    }
    SetBuffer(PelkReg::K2dDstBuffer, PelkReg::K2dRasterDstInfo, PelkReg::K2dDstFlagBuffer, surface, info);
}

void PelkK2dWriter::SetK2dSrcTexture(const BltSurface& surface, bool linearFilter, bool averageSamples) {
    constexpr Pm4Field kSamples{14, 2}, kLinear{16}, kAverage{18}, kPitch{3, 21}, kChromaPitch{0, 11};
    constexpr u32 kFixedBits = 0x500000, kAlignment = 16;
    const _ZEBPIXELFORMAT format = surface.format;
    const u32 planes = PelkPlaneCount(format);
    const auto base = [&](u32 n) -> Pm4Address {
        if (n >= planes) return {};
        const BltSurfacePlane& plane = surface.plane[PelkHardwarePlane(format, n)];
        // For a compressed surface the texture's base is the address of its flags, unlike in
        // SetBuffer, which writes both addresses.
        return AlignedAddress(surface.fenkCompressed ? plane.flagAddress : plane.gpuAddress, kAlignment);
    };

    const u32 info = kFormat(PelkZebFormatToTpFormat(format, out.HasAlternateFormats())) |
                     kTileMode(PelkTileModeOf(surface)) |
                     kSwap(surface.inTileMemory ? UlxChannelOrder::Rgba : UlxPixelInfo(format).textureOrder) |
                     kFenk(surface.fenkCompressed) | kSrgb(UlxPixelInfo(format).IsSrgb()) |
                     kSamples(PelkSampleCode(surface.numSamples)) | kLinear(linearFilter) |
                     kAverage(averageSamples);
    const u32 chromaPitch = planes > 1 ? surface.plane[PelkHardwarePlane(format, 1)].pitch : 0;
    out.Regs(PelkReg::K2dTexture, info | kFixedBits,
             PelkTextureDesc::kWidth(surface.width) | PelkTextureDesc::kHeight(surface.height), base(0),
             kPitch(surface.plane[0].pitch), base(1), kChromaPitch(chromaPitch / kAlignment), base(2));
}

void PelkK2dWriter::SetK2dSpOutputInfo(const BltSurface& src, const BltSurface& dst, bool blend,
                                       PelkRegK2dMode mode) {
    constexpr Pm4Field kNarrow{0}, kSint{1}, kUint{2}, kOutputFormat{3, 8}, kOutputSrgb{11};
    const UlxPixelFormatInfo& info = UlxPixelInfo(src.format);
    const bool isNarrow = src.format == dst.format && !info.IsYuv() && PelkWidestChannel(src.format) <= 9;
    const bool hasIntegers = PelkIsInteger(src.format) || PelkIsInteger(dst.format);
    const bool alternate = out.HasAlternateFormats();
    // Integers must not reach KindOf, which would treat them as Other and choose a float format.
    const _ZEBPIXELFORMAT output =
        hasIntegers ? dst.format
                    : kKindFormats[u32(KindOf(src.format, dst.format, blend, mode, alternate))].format;
    out.Regs(PelkReg::K2dOutputInfo, kNarrow(isNarrow) | kSint(info.ColorType() == UlxColorType::Sint) |
                                         kUint(info.ColorType() == UlxColorType::Uint) |
                                         kOutputFormat(PelkZebFormatToRbColorFormat(output, alternate)) |
                                         kOutputSrgb(!hasIntegers && UlxPixelInfo(output).IsSrgb()));
}

// Pass the same blend and mode as to SetK2dSpOutputInfo, since both derive their format from the
// same kind. An integer destination goes by its widest channel, so 16 bits give 6; an integer
// source with another destination gives 7.
u32 PelkK2dWriter::PelkK2dGetIMF(_ZEBPIXELFORMAT src, _ZEBPIXELFORMAT dst, bool blend,
                                 PelkRegK2dMode mode) const {
    constexpr u32 kInt8 = 5, kInt16 = 6, kInt32 = 7;
    if (PelkIsInteger(dst))
        return PelkWidestChannel(dst) <= 8 ? kInt8 : PelkWidestChannel(dst) <= 16 ? kInt16 : kInt32;
    if (PelkIsInteger(src)) return kInt32;
    return kKindFormats[u32(KindOf(src, dst, blend, mode, out.HasAlternateFormats()))].intermediate;
}

std::optional<PelkCscMatrix> PelkK2dWriter::PelkK2dGetCscMatrix(const BltSurface& src,
                                                                const BltSurface& dst) const {
    constexpr u32 kLuminanceMode = 3;
    constexpr PelkCscMatrix kRedAsLuminance = {1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0};
    const PelkCscMatrix matrix = PelkCscMatrixBetween(src, dst);
    // Nothing is returned for an identity, so SetupK2dCscMatrix writes no registers for it.
    if (matrix != kPelkCscIdentity) return matrix;
    const bool fromRgba =
        UlxIsOneOf(src.format, {ZEB_PIXELFORMAT_R8G8B8A8_UNORM, ZEB_PIXELFORMAT_B8G8R8A8_UNORM,
                                ZEB_PIXELFORMAT_R4G4B4A4_UNORM, ZEB_PIXELFORMAT_B4G4R4A4_UNORM});
    if (out.Hw().hwMode == kLuminanceMode && fromRgba && dst.format == ZEB_PIXELFORMAT_L8_UNORM) {
        // Read in rows of three weights and an offset, each row of this matrix has its 1 in the
        // first place, so all three results are red.
        return kRedAsLuminance;
    }
    return {};
}

void PelkK2dWriter::SetupK2dCscMatrix(const std::optional<PelkCscMatrix>& matrix) {
    constexpr Pm4Field kLowWeight{0, 13}, kHighWeight{16, 13}, kOffset{16, 14};
    constexpr double kWeightOne = 1024, kOffsetOne = 255 * 8;
    if (!matrix) return;
    u32 words[6];
    for (u32 i = 0; i < 3; ++i) {
        const float* row = &(*matrix)[4 * i];
        // Each row fills two words: weights 0 and 1, then weight 2 and the offset. A weight of 1.0
        // becomes 1024, and an offset of -0.5 becomes -1020.
        words[2 * i] =
            Saturated(kLowWeight, row[0] * kWeightOne) | Saturated(kHighWeight, row[1] * kWeightOne);
        words[2 * i + 1] =
            Saturated(kLowWeight, row[2] * kWeightOne) | Saturated(kOffset, row[3] * kOffsetOne);
    }
    out.Regs(PelkReg::K2dCscMatrix, words);
}

void PelkK2dWriter::PelkWriteGrasK2dPartitionCntl0(PelkRegK2dMode mode, const BltSurface* src,
                                                   const BltSurface& dst, i32 topDistance) {
    constexpr Pm4Field kByRows{0}, kWide{3};
    const bool isDirect = mode == PelkRegK2dMode::Direct, srcCompressed = src && src->fenkCompressed;
    const bool movesTiledWords =
        isDirect && UlxElementSize(dst.format) == 4 && dst.tileMode == UlxTileMode::MacroTiled;
    // Negative distances work too: -8 leaves no remainder and keeps the cells, while 6 doesn't.
    const bool keepsCells = movesTiledWords && topDistance % 4 == 0;
    // With compression on one side, a direct copy of tiled 4-byte elements is wide at any
    // distance; with both sides compressed it is wide only if the cells are kept.
    const bool isWide = srcCompressed || dst.fenkCompressed
                            ? keepsCells || (movesTiledWords && !(srcCompressed && dst.fenkCompressed))
                            : isDirect;
    out.Regs(PelkReg::K2dPartition, kByRows(!keepsCells) | kWide(isWide));
}

void PelkK2dWriter::BeginRects(PelkRegK2dMode mode, u32 count) {
    ULX_ASSERT(count <= kMaxRects);
    // The size is fixed here, one word for the mode and four for each rectangle, so adding more or
    // fewer would make the packet's length wrong.
    out.Words(Pm4Packet(Pm4Op::Blit2d, 1 + 4 * count), mode);
}

void PelkK2dWriter::DrawRects(PelkRegK2dMode mode, const BltSurface& src, std::span<const UlxRect> srcRects,
                              const BltSurface& dst, std::span<const UlxRect> dstRects) {
    const auto rectAt = [&](size_t i) {
        // Without a clip or rotation the edges map exactly onto the source's edges, even when
        // scaling, so the fractions are zero and needn't be sent.
        return SetupK2dDrawRect(BltRectInMemory(srcRects[i], src), BltRectInMemory(dstRects[i], dst),
                                ZEBROTATION_0, nullptr);
    };
    u32 count = 0;
    // Counted in a pass of its own because the packet's header comes first and must leave out the
    // pairs that are dropped. srcRects must be at least as long as dstRects.
    for (size_t i = 0; i < dstRects.size(); ++i) count += rectAt(i).has_value();
    if (!count) return;
    BeginRects(mode, count);
    for (size_t i = 0; i < dstRects.size(); ++i) {
        if (const auto rect = rectAt(i)) AddRect(*rect);
    }
}
