/*
 * Times the look-up of a format from its description, and the conversion of images of 1024 by 1024
 * pixels. Each conversion works out both pitches from the element sizes and hands the two images
 * to UlxConvertPixelRegion. A plain memcpy of 4 MiB, the size of such an image at four bytes a
 * pixel, gives the time to read them against.
 */
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "pelk/object/pelkformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/format/ulxpixelregion.h"

namespace {

constexpr u32 kSize = 1024;  // width and height of the converted images

void ResolveFormat(benchmark::State& state) {
    const PelkFormatUtils utils;
    const UlxFormatDesc descs[] = {
        {UlxPixFormat::RGBA, UlxPixType::UNSIGNED_BYTE},
        {UlxPixFormat::RGB, UlxPixType::UNSIGNED_BYTE, UlxInternalFormat::RGB},
        {.internalFormat = UlxInternalFormat::DEPTH24_STENCIL8},
        {.internalFormat = UlxInternalFormat::COMPRESSED_SRGB8_ALPHA8_ASTC_6x6x6_OES},
    };
    // Takes the descriptions in turn, so the result is a mean over the four kinds: the fifth call
    // resolves the first again.
    u32 next = 0;
    for (auto _ : state) {
        UlxFormat format;
        utils.GetUlxFormat(&descs[next++ % std::size(descs)], &format);
        benchmark::DoNotOptimize(format);
    }
}
BENCHMARK(ResolveFormat);

// The measure of the conversions: a copy of as many bytes as they write.
void CopyBytes(benchmark::State& state) {
    // Filling both vectors here touches their memory before the timed loop does.
    std::vector<u8> src(kSize * kSize * 4, 1), dst(src.size());
    for (auto _ : state) {
        std::memcpy(dst.data(), src.data(), src.size());
        benchmark::DoNotOptimize(dst.data());
        // Makes the compiler take the written bytes as read, so it can't drop the copy.
        benchmark::ClobberMemory();
    }
}
BENCHMARK(CopyBytes);

void Convert(benchmark::State& state, _ZEBPIXELFORMAT from, _ZEBPIXELFORMAT to) {
    // Bytes in a row: an element of 4 bytes gives 4096. The two differ where the formats differ in
    // size.
    const u32 srcPitch = kSize * UlxElementSize(from), dstPitch = kSize * UlxElementSize(to);
    std::vector<u8> src(kSize * srcPitch, 1), dst(kSize * dstPitch);
    for (auto _ : state) {
        benchmark::DoNotOptimize(UlxConvertPixelRegion({to, dst.data(), kSize, kSize, 1, dstPitch, kSize},
                                                       {from, src.data(), kSize, kSize, 1, srcPitch, kSize}));
        benchmark::ClobberMemory();
    }
}
BENCHMARK_CAPTURE(Convert, RGBA8ToBGRA8, ZEB_PIXELFORMAT_R8G8B8A8_UNORM, ZEB_PIXELFORMAT_B8G8R8A8_UNORM);
BENCHMARK_CAPTURE(Convert, BGRA8ToRGBA8, ZEB_PIXELFORMAT_B8G8R8A8_UNORM, ZEB_PIXELFORMAT_R8G8B8A8_UNORM);
BENCHMARK_CAPTURE(Convert, RGB8ToRGBA8, ZEB_PIXELFORMAT_R8G8B8_UNORM, ZEB_PIXELFORMAT_R8G8B8A8_UNORM);
BENCHMARK_CAPTURE(Convert, RGBA4444, ZEB_PIXELFORMAT_A4B4G4R4_UNORM, ZEB_PIXELFORMAT_R4G4B4A4_UNORM);
// Recoded value by value.
BENCHMARK_CAPTURE(Convert, RGBA8ToRGB565, ZEB_PIXELFORMAT_R8G8B8A8_UNORM, ZEB_PIXELFORMAT_R5G6B5_UNORM);
BENCHMARK_CAPTURE(Convert, RGB16FToRGBX16F, ZEB_PIXELFORMAT_R16G16B16_FLOAT,
                  ZEB_PIXELFORMAT_R16G16B16X16_FLOAT);
BENCHMARK_CAPTURE(Convert, D32ToD24, ZEB_PIXELFORMAT_D32_UNORM, ZEB_PIXELFORMAT_D24_UNORM_X8);

}  // namespace

BENCHMARK_MAIN();
