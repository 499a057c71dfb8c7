/*
 * Resolves multisampled images to single samples, and spreads single samples over multisampled
 * ones, on the GPU, then does the same to the twins on the CPU and compares. For resolves the
 * device is first asked for the engines that can do them, and all three have to come up over the
 * rounds. A setup record goes into the stream ahead of each operation.
 */
#include "blt/bltrects.h"
#include "tests/blt/pelk/enginetest.h"

using Multisampling = EngineTest;

constexpr _ZEBPIXELFORMAT kFormats[] = {
    FORMAT(R8G8B8A8_UNORM),
    FORMAT(R5G6B5_UNORM),
    FORMAT(R8G8B8X8_UNORM),
    FORMAT(R8G8B8A8_UNORM_SRGB),
    FORMAT(R16G16B16A16_FLOAT),
    FORMAT(R8G8B8A8_UINT),
    FORMAT(R16_SINT),
    FORMAT(R8_UNORM_SRGB),
    FORMAT(D24_UNORM_S8_UINT),
    FORMAT(D16_UNORM),
    FORMAT(D32_FLOAT_S8_UINT_PLANAR),
};

TEST_F(Multisampling, ResolvesAreTheCpusOnEveryEngine) {
    std::set<BltLibEngine> used;
    for (u32 round = 0; round < 6 * std::size(kFormats) && !HasFailure(); ++round) {
        ImageDesc to = RandomDesc(kFormats[round % std::size(kFormats)]);
        // Two whole cells of 16 pixels, or a width that ends inside one.
        to.width = OneIn(2) ? 32 : 37;
        to.height = 12;
        ImageDesc from = to;
        // Linear is the lowest layout, so max() turns it into Tiled: a multisampled source isn't
        // linear here.
        from.layout = std::max(RandomDesc(to.format).layout, ImageDesc::Tiled);
        from.samples = OneIn(2) ? 2 : 4;
        from.bottomUp = OneIn(4);
        const auto src = NewImage(from, Contents::Colors), dst = NewImage(to);

        BltExecResolve resolve = {src->gpu, dst->gpu};
        const UlxRect rect = RandomRect(to), srcRect = BltRectInMemory(rect, src->gpu),
                      dstRect = BltRectInMemory(rect, dst->gpu);
        // Without rectangles the resolve covers the whole image.
        if (rect != UlxRect{0, 0, i32(to.width), i32(to.height)}) {
            resolve.srcRects = {&srcRect, 1};
            resolve.dstRects = {&dstRect, 1};
        }
        const Engines engines =
            Ask([&](BltEngines list) { return blt->GetEngineSupportResolve(list, resolve); });
        // Half the rounds take the first engine offered, the others any of the list.
        resolve.engine = OneIn(2) ? engines.at(0) : Pick(engines);
        used.insert(resolve.engine);
        Write(BltSetupResolve{to.format, resolve.engine});
        Write(resolve);

        resolve.srcSurface = src->twin;
        resolve.dstSurface = dst->twin;
        ASSERT_EQ(BltStatus::Ok, blt->ExecSwMsaaDownsample(resolve));
        // One step of the format is allowed for the rounding of averages.
        EXPECT_TRUE(Matches(*dst, {&rect, 1}, 1))
            << from << " to " << to << ", engine " << u32(resolve.engine);
        ReleaseMemory();
    }
    EXPECT_EQ(3u, used.size());
}

TEST_F(Multisampling, UpsamplingFillsEverySample) {
    for (_ZEBPIXELFORMAT format : kFormats) {
        const ImageDesc from = {format, ImageDesc::Tiled, 21, 9, 1, OneIn(2)};
        const ImageDesc to = {format, std::max(RandomDesc(format).layout, ImageDesc::Tiled), 21, 9, 4};
        const auto src = NewImage(from, Contents::Colors), dst = NewImage(to);
        Write(BltSetupMsaaUpsample{&dst->gpu});
        Write(BltExecMsaaUpsample{&src->gpu, &dst->gpu});
        ASSERT_EQ(BltStatus::Ok, blt->ExecSwMsaaUpsample({&src->twin, &dst->twin}));
        const UlxRect whole = {0, 0, 21, 9};
        // Nothing is averaged, so no step is allowed.
        EXPECT_TRUE(Matches(*dst, {&whole, 1}, 0)) << from << " to " << to;
    }
}

TEST_F(Multisampling, SomeElementsHaveNoLayout) {
    const auto isSupported = [&](_ZEBPIXELFORMAT format, u32 samples) {
        return blt->CheckHwResolveSupport({.srcSurface = {.numSamples = samples, .format = format}});
    };
    // 4 samples of 16 bytes make 64 bytes a pixel, which still has a layout; 8 samples would make
    // 128. Elements of 12 bytes have none even with 2 samples.
    EXPECT_TRUE(isSupported(FORMAT(R32G32B32A32_FLOAT), 4));
    EXPECT_FALSE(isSupported(FORMAT(R32G32B32A32_FLOAT), 8));
    EXPECT_FALSE(isSupported(FORMAT(R32G32B32_FLOAT), 2));
}
