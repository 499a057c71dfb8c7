/*
 * Unpacks a surface into an array of floats and packs it again, and compares two surfaces that
 * way. Loading and saving share one walk, ForEachSample, which steps through the places in the
 * surface and the array together, so both agree on the order. LoadSurfaceData allocates the array
 * and has to succeed before samples are used or saved. The surface is held by reference and must
 * outlive the object.
 */
#include "blt/bltswsurface.h"

#include <algorithm>
#include <cmath>

#include "blt/bltdevice.h"
#include "blt/bltformat.h"
#include "blt/bltpixel.h"

BltSwSurface::BltSwSurface(const BltDevice& device, const BltSurface& surface)
    : device(device), surface(surface), data(device.SysMem()) {}

// Ends when function(place, sample) returns false.
template <class Function>
BltStatus BltSwSurface::ForEachSample(const Function& function) const {
    if (surface.numSamples == 0) return BltStatus::Invalid;
    Sample* next = data.Data();
    for (u32 y = 0; y < surface.planeHeight; ++y) {
        for (u32 x = 0; x < surface.planeWidth; ++x) {
            for (u32 sample = 0; sample < surface.numSamples; ++sample) {
                // The array index is (y * planeWidth + x) * numSamples + sample: with a width of 8
                // and 4 samples, row 1, column 2, sample 3 is entry 43.
                if (!function(device.GenTiledRowCol(surface, y, x, sample), *next++))
                    return BltStatus::Invalid;
            }
        }
    }
    return BltStatus::Ok;
}

BltStatus BltSwSurface::LoadSurfaceData(bool raw) {
    if (!data.Alloc(Count())) return BltStatus::OutOfMemory;
    return ForEachSample([&](const BltPixelPlace& place, Sample& sample) {
        UlxColor color;
        if (!BltConvertFrom(surface, place, raw, &color)) return false;
        BltColorConvertToFloat(&color, surface.yuv);
        std::ranges::copy(color.f, sample.begin());
        return true;
    });
}

BltStatus BltSwSurface::SaveSurfaceData(bool raw) const {
    return ForEachSample([&](const BltPixelPlace& place, const Sample& sample) {
        UlxColor color;
        std::ranges::copy(sample, color.f);
        if (!raw) BltColorValidateMacrotype(&color, surface.format, surface.yuv);
        return BltConvertTo(color, surface.yuv, surface, place, raw);
    });
}

BltStatus BltDevice::Compare(BltExecCompare* exec) const {
    if (!exec->surfaceA || !exec->surfaceB) return BltStatus::Missing;
    const BltSurface &a = *exec->surfaceA, &b = *exec->surfaceB;
    if (!BltIsMapped(a) || !BltIsMapped(b)) return BltStatus::Missing;
    // Samples are compared by index, so both surfaces need the same layout. On this and the other
    // early returns `match` isn't set.
    if (a.numSamples != b.numSamples || a.width != b.width || a.planeWidth != b.planeWidth ||
        a.planeHeight != b.planeHeight || a.format != b.format) {
        return BltStatus::Missing;
    }

    const bool raw = BltIsTypeless(a.format);
    BltSwSurface first(*this, a), second(*this, b);
    BLT_TRY(first.LoadSurfaceData(raw));
    BLT_TRY(second.LoadSurfaceData(raw));
    // Written as a negation so that a NaN difference counts as near. Two equal infinities, whose
    // difference is NaN, therefore match.
    const auto isNear = [&](float x, float y) { return !(std::abs(x - y) > exec->tolerance); };
    exec->match = true;
    for (size_t i = 0; i < first.Count() && exec->match; ++i)
        exec->match = std::ranges::equal(first[i], second[i], isNear);
    return BltStatus::Ok;
}
