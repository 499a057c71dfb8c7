#pragma once

#include <optional>

#include "blt/pelk/pelkbltwriter.h"

// The K2D engine, the GPU's 2D blitter: it fills rectangles, or copies them with conversion, quarter turns,
// simple blending and scaling. It shares no registers with draws.

enum class PelkRegK2dMode : u32 {
    Fill,
    Direct,      // moves elements between formats of one group
    Converting,  // through the engine's own colour pipeline
    Sampled,     // through the texture unit, which also scales and filters
};

// The kinds of values that the engine converts between.
enum class PelkK2dMacroType : u32 { Snorm8, Unorm8, Srgb, Half, Other, Video };
PelkK2dMacroType PelkZebFormatToK2dMacroType(_ZEBPIXELFORMAT, bool alternateFormats);
// Small signed values don't convert to or from small unsigned ones.
bool PelkK2dCanConvert(_ZEBPIXELFORMAT src, _ZEBPIXELFORMAT dst, bool alternateFormats);

// K2dControl and K2dRasterControl.
namespace PelkK2dControl {
constexpr Pm4Field kRotation{0, 3}, kOrdered{3}, kRightToLeft{4}, kBottomToTop{5}, kBlend{6}, kRopEnable{7};
constexpr Pm4Field kSrcFactor{10, 5}, kBlendOp{15, 3}, kDstFactor{18, 5}, kRop{23, 4};
constexpr Pm4Field kYuvFullRange{27}, kIntermediateFormat{28, 3}, kUnorm8{31};
constexpr u32 IntermediateFormat(u32 format) {
    return kIntermediateFormat(format) | kUnorm8(format == 0);
}
}  // namespace PelkK2dControl

// A rectangle of a Blit2d packet: inclusive corners with x in the low and y in the high half.
struct PelkRegK2dDrawRect {
    std::array<u32, 2> src = {};
    std::array<u32, 2> dst = {};
    u32 fractions = 0;  // of the source's edges, for K2dSrcFractions

    // Both in rows of the memory.
    static PelkRegK2dDrawRect Of(const UlxRect& src, const UlxRect& dst);
};

// Returns nothing when the clip rectangle, which may be null, leaves nothing of the destination. All three
// are in rows of the memory.
std::optional<PelkRegK2dDrawRect> SetupK2dDrawRect(const UlxRect& src, const UlxRect& dst,
                                                   ZEBROTATION rotation, const UlxRect* clip);

// Whether the rectangles fit into a packet: not too many, none mirrored and none at negative coordinates.
bool PelkK2dCanDraw(const BltSurface& surface, std::span<const UlxRect> rects);

// A tall rectangle is drawn in bands of rows.
class PelkK2dBands {
public:
    static constexpr u64 kLargestUnsplitArea = 1920 * 1080;

    // At most one band for every `unit` rows; with a unit of 0 just one.
    PelkK2dBands(const UlxRect& memoryRect, u32 unit, const BltHwInfo& hw);
    static PelkK2dBands OfFill(const BltSurface& dst, const UlxRect& memoryRect, const BltHwInfo& hw);

    u32 Count() const { return count; }
    UlxRect Band(u32 index) const { return {rect.left, Top(index), rect.right, Top(index + 1)}; }

private:
    i32 Top(u32 index) const;

    UlxRect rect;
    u32 count = 1;
};

class PelkK2dWriter {
public:
    static constexpr u32 kMaxRects = (kPm4MaxPayload - 1) / 4;

    explicit PelkK2dWriter(PelkBltWriter& out) : out(out) {}

    void Begin(PelkRegK2dMode mode);
    void End();
    void SetControl(u32 control);

    void SetK2dSrcBuffer(const BltSurface& surface);
    // A fill writes the planes of video one by one.
    void SetK2dDstBuffer(const BltSurface& surface, std::optional<u32> filledPlane = {});
    void SetK2dSrcTexture(const BltSurface& surface, bool linearFilter, bool averageSamples);
    void SetK2dSpOutputInfo(const BltSurface& src, const BltSurface& dst, bool blend, PelkRegK2dMode mode);
    void SetupK2dCscMatrix(const std::optional<PelkCscMatrix>& matrix);
    // `topDistance`: the rows from the source's top to the destination's.
    void PelkWriteGrasK2dPartitionCntl0(PelkRegK2dMode mode, const BltSurface* src, const BltSurface& dst,
                                        i32 topDistance);

    // That many calls of AddRect follow.
    void BeginRects(PelkRegK2dMode mode, u32 count);
    void AddRect(const PelkRegK2dDrawRect& rect) { out.Words(rect.src, rect.dst); }
    // One rectangle for each pair that has an area.
    void DrawRects(PelkRegK2dMode mode, const BltSurface& src, std::span<const UlxRect> srcRects,
                   const BltSurface& dst, std::span<const UlxRect> dstRects);

    // The format in which colours travel through the engine.
    u32 PelkK2dGetIMF(_ZEBPIXELFORMAT src, _ZEBPIXELFORMAT dst, bool blend, PelkRegK2dMode mode) const;
    std::optional<PelkCscMatrix> PelkK2dGetCscMatrix(const BltSurface& src, const BltSurface& dst) const;

    // Values that the pregenerated fill shares.
    static u32 BufferInfo(const BltSurface& surface, bool alternateFormats);
    static u32 PitchAndHeight(const BltSurface& surface);
    static u32 FlagPitch(const BltSurface& surface);

private:
    void SetBuffer(u32 reg, u32 rasterReg, u32 flagReg, const BltSurface& surface, u32 info);

    PelkBltWriter& out;
};
