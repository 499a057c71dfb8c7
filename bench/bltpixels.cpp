/*
 * Times the conversion of 256 x 256 pixels from one format to another, each by way of a
 * `UlxColor`. An `Image` supplies the memory and the surface that describes it; `CopyPixels` reads
 * from one and writes to the other. No limit is checked: the result is a rate of pixels.
 */
#include <benchmark/benchmark.h>

#include <vector>

#include "blt/bltpixel.h"

namespace {

constexpr u32 kSize = 256;  // width and height of the images

struct Image {
    // 16 bytes a pixel suit the widest format used here, four 32-bit floats; narrower ones leave
    // the rest of each row unused.
    explicit Image(_ZEBPIXELFORMAT format) : bytes(kSize * kSize * 16, 0x35) {
        surface.format = format;
        // All planes share one memory, so NV12 reads its chroma from the same bytes as its luma.
        // The addresses point into `bytes`: a copied `Image` would still refer to the memory of
        // the first.
        for (BltSurfacePlane& plane : surface.plane) {
            plane.cpuAddress = bytes.data();
            plane.pitch = kSize * 16;
        }
    }
    std::vector<u8> bytes;
    BltSurface surface;
};

// Pixel by pixel, as copies go for which there is no faster way.
void CopyPixels(benchmark::State& state, _ZEBPIXELFORMAT from, _ZEBPIXELFORMAT to) {
    const Image src(from), dst(to);
    for (auto _ : state) {
        for (u32 y = 0; y < kSize; ++y) {
            for (u32 x = 0; x < kSize; ++x) {
                UlxColor color;
                BltConvertFrom(src.surface, BltLinearPlace(from, y, x), false, &color);
                BltConvertTo(color, {}, dst.surface, BltLinearPlace(to, y, x), false);
            }
        }
    }
    // An item is a pixel, 65536 for each iteration.
    state.SetItemsProcessed(state.iterations() * kSize * kSize);
}
BENCHMARK_CAPTURE(CopyPixels, RGBA8ToRGB565, ZEB_PIXELFORMAT_R8G8B8A8_UNORM, ZEB_PIXELFORMAT_R5G6B5_UNORM);
BENCHMARK_CAPTURE(CopyPixels, RGBA8ToSRGB8, ZEB_PIXELFORMAT_R8G8B8A8_UNORM,
                  ZEB_PIXELFORMAT_R8G8B8A8_UNORM_SRGB);
BENCHMARK_CAPTURE(CopyPixels, SRGB8ToRGBA8, ZEB_PIXELFORMAT_R8G8B8A8_UNORM_SRGB,
                  ZEB_PIXELFORMAT_R8G8B8A8_UNORM);
BENCHMARK_CAPTURE(CopyPixels, RGBA16FToRGBA32F, ZEB_PIXELFORMAT_R16G16B16A16_FLOAT,
                  ZEB_PIXELFORMAT_R32G32B32A32_FLOAT);
BENCHMARK_CAPTURE(CopyPixels, NV12ToRGBA8, ZEB_PIXELFORMAT_NV12, ZEB_PIXELFORMAT_R8G8B8A8_UNORM);
BENCHMARK_CAPTURE(CopyPixels, BC1ToRGBA8, ZEB_PIXELFORMAT_BC1_UNORM, ZEB_PIXELFORMAT_R8G8B8A8_UNORM);

}  // namespace

BENCHMARK_MAIN();
