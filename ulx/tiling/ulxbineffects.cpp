/*
 * Chooses how coarsely a bin of a foveated bucket is drawn and, for debugging, outlines bins in
 * the first attachment. Distance measures from a focal point to the bin, DensityLevel turns the
 * distances into one level, and CalculatePerBinFoveationFactors looks up the scale for it, limits
 * it by the settings and stores it in the bin. DebugBinVisualization reads the stored scale, so it
 * has to run after that.
 */
#include "ulx/tiling/ulxbineffects.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/tiling/ulxrenderbucket.h"
#include "ulx/transfer/ulxbltgeometry.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/util/ulxrounding.h"

namespace UlxBinEffects {
namespace {

// From the focal point to the nearest pixel of a span, with the surface reaching from -1 to 1.
float Distance(float focus, i32 from, i32 to, u32 size) {
    // Bins at the right or bottom edge may reach beyond the surface, so pixels are clamped first.
    // In a surface of 100 pixels, the span 50 to 75 becomes 0 to 0.5: a focus at -0.5 is 0.5 away,
    // one at 0.25 lies inside and gives 0.
    auto normalized = [size](i32 pixel) {
        return float(std::clamp(pixel, 0, i32(size))) * 2 / float(size) - 1;
    };
    return std::max({normalized(from) - focus, focus - normalized(to), 0.0f});
}

// The base-2 logarithm of how many pixels may become one.
float DensityLevel(const UlxBinVisit& visit) {
    const UlxRenderingLayout& layout = *visit.bucket->renderingLayout;
    const UlxFoveationState& foveation = visit.bucket->foveation;
    const UlxRect& rect = visit.bin.rect;
    const u32 firstLayer = layout.firstLayer + visit.viewPass;
    float level = INFINITY;
    // A bin has one scale for all its layers and focal points, so the lowest level, which keeps
    // the most pixels, wins.
    for (u32 layer = firstLayer; layer < std::min(firstLayer + layout.layers, foveation.layerCount);
         ++layer) {
        for (u32 i = 0; i < std::min(foveation.focalPointCount, UlxFoveationState::kFocalPoints); ++i) {
            const UlxFoveationState::FocalPoint& point = foveation.layers[layer][i];
            const float x = point.gainX * Distance(point.x, rect.left, rect.right, layout.width);
            const float y = point.gainY * Distance(point.y, rect.top, rect.bottom, layout.height);
            // With x = 3, y = 0 and a foveaArea of 1 this is log2(8) = 3. Where the argument is
            // zero or negative, the logarithm isn't finite, which counts as level 0, full density.
            const float own = std::log2(x * x + y * y - point.foveaArea);
            level = std::min(level, std::isfinite(own) ? own : 0.0f);
        }
    }
    // A least density of 0.25 caps the level at 2, four pixels to one.
    if (foveation.minPixelDensity > 0) level = std::min(level, -std::log2(foveation.minPixelDensity));
    // Without focal points and without a least density, a layer keeps all its pixels.
    return std::isfinite(level) ? level : 0;
}

// Bits of the setting debugBinVisualization.
constexpr u32 kCountInFramebufferObjects = 1u << 0;
constexpr u32 kFoveationScale = 1u << 1;
constexpr u32 kCount = 1u << 2;
constexpr u32 kRenderMode = 1u << 3;
constexpr u32 kGroup = 1u << 4;

// The rectangle is one of bins, so of the image in memory.
void DrawOutline(UlxContext* context, const UlxFramebufferObject& framebuffer, const UlxRect& rect,
                 u32 colorIndex) {
    constexpr float kColors[8][4] = {{1, 0, 0, 0},          {0, 1, 0, 0},         {0, 0, 1, 0},
                                     {0, 1, 1, 0},          {1, 0, 1, 0},         {1, 1, 0, 0},
                                     {0.8f, 0.8f, 0.8f, 0}, {0.2f, 0.2f, 0.2f, 0}};
    constexpr i32 kLineWidth = 5;
    const UlxFramebufferAttachment& target = framebuffer.attachments[0];
    UlxBltColorFill color = {.format = &target.SubResource()->format,
                             .resource = target.resource,
                             .subResource = target.slot,
                             .layer = target.layer};
    std::ranges::copy(kColors[colorIndex % std::size(kColors)], color.color.f);
    context->bltLib->DebugDrawOutline(UlxUnturnRect(rect, *target.SubResource()), kLineWidth,
                                      {.direct = true}, color);
}

}  // namespace

void CalculatePerBinFoveationFactors(const UlxContext* context, UlxBinVisit* visit) {
    constexpr u32 kScaleX[] = {1, 2, 2, 4, 4};
    constexpr u32 kScaleY[] = {1, 1, 2, 2, 4};
    constexpr u32 kLargestScale = 7;
    const UlxSettings& settings = *context->settings;
    // Level n lets 2^n pixels become one: 3 gives 4 x 2. The fraction is cut off, so 2.9 gives 2 x
    // 2, finer than allowed rather than coarser.
    const u32 level = u32(std::clamp(DensityLevel(*visit), 0.0f, float(std::size(kScaleX) - 1)));
    const u32 forced = std::min(settings.foveationForcedScale, kLargestScale);
    // A forced scale takes precedence over the tables and over the largest scales of the settings.
    // A largest scale of 0 counts as 1, so the result doesn't become 0.
    visit->bin.scaleX = forced ? forced : std::min(kScaleX[level], std::max(settings.foveationMaxScaleX, 1u));
    visit->bin.scaleY = forced ? forced : std::min(kScaleY[level], std::max(settings.foveationMaxScaleY, 1u));

    // The bin shrinks towards its origin, so that has to be in the tiled region.
    const UlxRect pixels = UlxBins::GetGmemScissorForBin(context, *visit->bucket, &visit->bin);
    if (!pixels.IsEmpty() && (pixels.left != visit->bin.rect.left || pixels.top != visit->bin.rect.top))
        visit->bin.scaleX = visit->bin.scaleY = 1;
}

void DebugBinVisualization(UlxContext* context, const UlxBinVisit& visit, u32 count) {
    const UlxFramebufferObject* framebuffer = visit.bucket->framebuffer;
    if (!framebuffer || !framebuffer->attachments[0].SubResource()) return;
    u32 wanted = context->settings->debugBinVisualization;
    if (framebuffer->IsDefault()) wanted &= ~kCountInFramebufferObjects;
    if (!visit.bucket->foveation.scaledBins) wanted &= ~kFoveationScale;

    const UlxRect area = UlxBins::GetGmemScissorForBin(context, *visit.bucket, nullptr);
    // Without a pass there is no bin to outline, so the whole area stands in for it.
    const UlxRect bin = visit.pass ? UlxBins::GetGmemScissorForBin(context, *visit.bucket, &visit.bin) : area;
    if (wanted & kRenderMode) {
        DrawOutline(context, *framebuffer, area, u32(visit.mode));
    } else if (wanted & (kCountInFramebufferObjects | kCount)) {
        // `count` starts at 1, so the first bin is red, and so is the ninth, as there are eight
        // colours.
        DrawOutline(context, *framebuffer, bin, count - 1);
    } else if (wanted & kGroup) {
        DrawOutline(context, *framebuffer, bin, visit.bin.group);
    } else if (wanted & kFoveationScale) {
        DrawOutline(context, *framebuffer, bin, UlxLog2(visit.bin.scaleX * visit.bin.scaleY));
    }
}

}  // namespace UlxBinEffects
