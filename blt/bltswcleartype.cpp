// Sub-pixel text on the CPU: each of red, green and blue has a coverage of its own.

#include <cmath>

#include "blt/bltdevice.h"
#include "blt/bltformat.h"
#include "blt/bltpixel.h"
#include "blt/bltrects.h"
#include "blt/bltswfilter.h"
#include "blt/bltswsurface.h"

namespace {

using Sample = BltSwSurface::Sample;

// A surface may hold fewer levels than this, but not more.
constexpr u32 kGammaLevels = 16;
constexpr u32 kTableEntries = 256;
// A level holds its 256 entries to linear first and the 256 back right behind them, so level 2
// begins at entry 1024.
constexpr u32 kEntriesOfLevel = 2 * kTableEntries;

// The two tables of one gamma level.
struct Gamma {
    // Points into the tables that ExecSwClearType has loaded and keeps alive; null without
    // useGamma, when GdiClearTypeBlend leaves it alone.
    const Sample* entries;

    float ToLinear(float value) const { return entries[BltChannelToByte(value)][3]; }
    float FromLinear(float value) const { return entries[kTableEntries + BltChannelToByte(value)][3]; }
};

// The alpha stays.
void GdiClearTypeBlend(const BltExecClearType& exec, const Gamma& gamma, const Sample& coverage,
                       Sample* pixel) {
    for (u32 c = 0; c < 3; ++c) {
        const float text = exec.foregroundColor[c];
        float& value = (*pixel)[c];
        if (!exec.useGamma) {
            // The coverage has one value for text that is lighter than its ground, and one for darker text.
            value += (text - value) * coverage[text >= value ? 0 : 1];
        } else if (coverage[c] >= 1) {
            // Full coverage goes round the tables, so the text colour isn't put through their 256
            // steps.
            value = exec.writtenForegroundColor[c];
        } else if (coverage[c] > 0) {
            // foregroundColor has to be linear here. From a linear 0.2, text of 1 at coverage 0.25
            // gives 0.4 before the way back.
            const float linear = gamma.ToLinear(value);
            value = gamma.FromLinear(std::fma(text - linear, coverage[c], linear));
        }
    }
}

bool IsUsable(const BltSurface* surface) {
    return surface && BltIsMapped(*surface);
}

}  // namespace

BltStatus BltDevice::ExecSwClearType(const BltExecClearType& exec) const {
    if (!IsUsable(exec.srcSurface) || !IsUsable(exec.dstSurface) ||
        (exec.useGamma && !IsUsable(exec.gammaSurface))) {
        return BltStatus::Missing;
    }
    const BltSurface &src = *exec.srcSurface, &dst = *exec.dstSurface;
    if (src.numSamples != 1 || dst.numSamples != 1) return BltStatus::Invalid;

    // Without gamma the third surface is src merely because the constructor takes one; it is then
    // never loaded.
    BltSwSurface coverage(*this, src), pixels(*this, dst),
        tables(*this, exec.useGamma ? *exec.gammaSurface : src);
    Gamma gamma = {};
    if (exec.useGamma) {
        // The level is bounded first, so that the product can't overflow. Level 3 needs 4 * 512 =
        // 2048 entries.
        const bool hasLevel =
            exec.gammaLevel < kGammaLevels && tables.Count() >= (exec.gammaLevel + 1) * kEntriesOfLevel;
        if (!hasLevel || tables.Count() > kGammaLevels * kEntriesOfLevel) return BltStatus::Invalid;
        BLT_TRY(tables.LoadSurfaceData(false));
        gamma.entries = &tables[exec.gammaLevel * kEntriesOfLevel];
    }
    const bool raw = BltIsTypeless(src.format) || BltIsTypeless(dst.format);
    BLT_TRY(pixels.LoadSurfaceData(raw));
    BLT_TRY(coverage.LoadSurfaceData(raw));

    for (size_t i = 0; i < exec.dstRects.size(); ++i) {
        const UlxRect from = BltRectInMemory(exec.srcRects[i], src),
                      to = BltRectInMemory(exec.dstRects[i], dst);
        BltForEachPixel(BltClipToSurface(to, dst), [&](u32 y, u32 x) {
            // Counted from the unclipped rectangle, so that clipping doesn't shift the text: with
            // to.left at -3, x = 0 is column 3 before any turn.
            i32 row = i32(y) - to.top, column = i32(x) - to.left;
            GenRotatedRowCol(from, exec.rotation, exec.flipY, &row, &column);
            // As u32 a negative row or column is huge, so one comparison catches both ends.
            if (u32(row) >= src.height || u32(column) >= src.width) return;
            GdiClearTypeBlend(exec, gamma, coverage.At(row, column), &pixels.At(i32(y), i32(x)));
        });
    }
    return pixels.SaveSurfaceData(raw);
}
