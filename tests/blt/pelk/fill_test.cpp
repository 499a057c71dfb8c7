/*
 * Clears random color, depth and stencil images on the GPU and on the CPU, and compares the
 * results. A round asks the device which engines can take a fill, writes it to the stream through
 * the device's writer or a pregenerated template, repeats it on the twin in software, and has
 * Matches compare the two. Chance decides which engines and templates come up, so the sets in the
 * fixture gather them and are checked once the rounds are over. Further tests hold lists of
 * engines, and the fill values of video, against fixed expectations.
 */
#include "blt/bltpixel.h"
#include "blt/bltpregenerated.h"
#include "blt/bltrects.h"
#include "blt/pelk/pelkbltformats.h"
#include "tests/blt/pelk/enginetest.h"

using enum BltLibEngine;

class Fill : public EngineTest {
protected:
    Engines EnginesOf(BltExecColorFill& fill) {
        // The fill isn't const because the query also answers its templateRequest: `pregenerated`
        // may be set afterwards, so ask before looking at it.
        return Ask([&](BltEngines engines) { return blt->GetEngineSupportColorFill(engines, fill); });
    }
    Engines EnginesOf(BltExecDepthFill& fill) {
        return Ask([&](BltEngines engines) { return blt->GetEngineSupportDepthFill(engines, fill); });
    }
    void WriteFill(const BltExecFill& fill) { Write(fill); }

    // Instead of the device's writers.
    void WriteTemplate(const BltTemplateRequest& request, const BltPregeneratedArgs& args) {
        // Read first, since a private copy of the template is gone by the time the size goes into
        // the set.
        const u32 size = request.pregenerated->BltSizeOfCmdBuf();
        Write(size, [&](BltCmdBufDesc* space) {
            // The template returns the end of what it wrote. The buffer advances by the
            // difference, which has to be the size announced to Write.
            space->Advance(u32(request.pregenerated->BltWriteToCmdBuf(args, space->cursor) - space->cursor));
            return BltStatus::Ok;
        });
        // Not earlier, because the writer above still reads the template. One that isn't a private
        // copy isn't ours to destroy.
        if (request.privateCopy) request.pregenerated->BltDestroy();
        templateSizes.insert(size);
    }

    static void SetSurfaces(BltExecDepthFill* fill, const BltSurface& surface) {
        fill->depthSurface = surface;
        // Depends on clearStencil, which has to be set before the call. Only a stencil clear of a
        // planar format gets a surface of its own for the stencil.
        fill->separateStencil = fill->clearStencil && BltIsPlanarDepth(surface.format);
        if (fill->separateStencil) fill->stencilSurface = PelkStencilPlane(surface, FORMAT(R8_UINT));
    }

    std::set<BltLibEngine> used;
    std::set<u32> templateSizes;
};

TEST_F(Fill, ColorsAreTheCpusOnEveryEngine) {
    constexpr _ZEBPIXELFORMAT kFormats[] = {
        FORMAT(R8G8B8A8_UNORM),     FORMAT(B8G8R8A8_UNORM),
        FORMAT(R8G8B8X8_UNORM),     FORMAT(R8G8B8A8_UNORM_SRGB),
        FORMAT(R5G6B5_UNORM),       FORMAT(B5G6R5_UNORM),
        FORMAT(R4G4B4A4_UNORM),     FORMAT(A4B4G4R4_UNORM),
        FORMAT(R5G5B5A1_UNORM),     FORMAT(R10G10B10A2_UNORM),
        FORMAT(B10G10R10A2_UINT),   FORMAT(R8_UNORM),
        FORMAT(R8G8_SINT),          FORMAT(R8G8B8A8_SNORM),
        FORMAT(R16G16B16A16_FLOAT), FORMAT(R16_UINT),
        FORMAT(R32G32B32A32_FLOAT), FORMAT(R32G32_SINT),
        FORMAT(R11G11B10_FLOAT),    FORMAT(L8A8_UNORM),
        FORMAT(A8_UNORM),           FORMAT(R8_UNORM_SRGB),
        FORMAT(R9G9B9E5_SHAREDEXP), FORMAT(R8G8B8_UNORM),
    };
    // 24 formats in 240 rounds make ten rounds for each. The first failure ends the loop.
    for (u32 round = 0; round < 240 && !HasFailure(); ++round) {
        ImageDesc desc = RandomDesc(kFormats[round % std::size(kFormats)]);
        if (desc.layout != ImageDesc::Linear && OneIn(4)) desc.samples = OneIn(2) ? 2 : 4;
        const auto image = NewImage(desc, Contents::Colors);
        std::vector<UlxRect> inMemory(OneIn(4) ? 3 : 1), rects;
        // Both lists name the same places: inMemory counts rows as they lie in memory, rects from
        // the origin of the surface, which may be its last row.
        for (UlxRect& rect : inMemory) rects.push_back(BltRectInMemory(rect = RandomRect(desc), image->gpu));

        BltExecColorFill fill = {.color = RandomColor(desc.format), .dstSurface = image->gpu, .rects = rects};
        // From 1 to 15, so at least one channel is written. The colors of R9G9B9E5 share an
        // exponent and can't be written apart, so its mask stays whole.
        if (OneIn(3) && desc.format != FORMAT(R9G9B9E5_SHAREDEXP)) fill.colorMask = u32(Random(1, 15));
        fill.engine = Pick(EnginesOf(fill));
        fill.templateRequest = {.wanted = OneIn(3), .privateCopy = OneIn(2)};
        // Asked again for what it does to the fill: the engine is chosen and the request filled in
        // by now, so that the query can supply a template. The list isn't needed.
        EnginesOf(fill);
        SCOPED_TRACE(testing::Message()
                     << desc << ", engine " << u32(fill.engine) << ", mask " << fill.colorMask);
        if (fill.templateRequest.pregenerated) {
            // The template brings its own engine, which has to replace the chosen one, because the
            // padding below and `used` go by fill.engine.
            fill.engine = fill.templateRequest.pregenerated->Engine();
            WriteTemplate(fill.templateRequest, {.first = &image->gpu, .color = fill.color});
        } else {
            WriteFill({.color = &fill});
        }
        used.insert(fill.engine);

        // The resolve engine clears a whole image with its padding.
        fill.dstSurface = image->twin;
        // The rectangles for the twin are in rows of the memory, so it is addressed from the top
        // whatever the origin of the image.
        fill.dstSurface.origin = BltSurfaceOrigin::TopDown;
        for (UlxRect& rect : inMemory) {
            // With the resolve engine a rectangle that ends at column 37 counts as padded, as 37 %
            // 16 is 5. One that ends at column 80 and row 24 does so only if a template cleared
            // it.
            const bool isAligned = rect.right % 16 == 0 && rect.bottom % 4 == 0;
            const bool isPadded = fill.engine == Resolve && (!isAligned || fill.templateRequest.pregenerated);
            if (isPadded) ExpandFullSurfaceRectToIncludePadding(&rect, fill.dstSurface);
        }
        // Only now that the rectangles were expanded against the real size does the surface grow
        // to its plane, so that the padding is inside it for the CPU.
        fill.dstSurface.width = image->twin.planeWidth;
        fill.dstSurface.height = image->twin.planeHeight;
        fill.rects = inMemory;
        ASSERT_EQ(BltStatus::Ok, blt->ExecSwColorFill(fill));
        // With 0 steps the channels have to be equal and only padding bits are free. Outside the
        // rectangles all bytes count.
        EXPECT_TRUE(Matches(*image, inMemory, 0));
        ReleaseMemory();
    }
    EXPECT_EQ(3u, used.size());
    // Both sizes have to have come up, and no other.
    EXPECT_EQ((std::set<u32>{31, 35}), templateSizes);
}

TEST_F(Fill, RasterOperationsAreDrawn) {
    constexpr _ZEBPIXELFORMAT kFormats[] = {FORMAT(R8G8B8A8_UNORM), FORMAT(B8G8R8A8_UNORM),
                                            FORMAT(R8G8B8X8_UNORM), FORMAT(R8G8_UNORM), FORMAT(A8_UNORM)};
    // Each of the 16 codes comes twice, first with all channels, then with a random mask. As 16 %
    // 5 is 1, the second time it meets the next format: code 3 gets R8G8 in round 3 and A8 in
    // round 19.
    for (u32 round = 0; round < 32 && !HasFailure(); ++round) {
        const ImageDesc desc = RandomDesc(kFormats[round % std::size(kFormats)]);
        const auto image = NewImage(desc);
        const UlxRect inMemory = RandomRect(desc), rect = BltRectInMemory(inMemory, image->gpu);
        BltExecColorFill fill = {.ropEnabled = true,
                                 .color = RandomColor(desc.format),
                                 .colorMask = round < 16 ? kBltAllChannels : u32(Random(1, 15)),
                                 .ropCode = BltRopCode(round % 16),
                                 .dstSurface = image->gpu,
                                 .rects = {&rect, 1}};
        SCOPED_TRACE(testing::Message() << desc << ", code " << round % 16 << ", mask " << fill.colorMask);
        if (fill.ropCode != BltRopCode::Copy) {
            EXPECT_EQ(Engines{Pipe3D}, EnginesOf(fill));
        }
        WriteFill({.color = &fill});
        // Here the twin keeps its origin, so `rect` holds for it unchanged, while Matches takes
        // the rows of the memory.
        fill.dstSurface = image->twin;
        ASSERT_EQ(BltStatus::Ok, blt->ExecSwColorFill(fill));
        EXPECT_TRUE(Matches(*image, {&inMemory, 1}, 0));
        ReleaseMemory();
    }
}

TEST_F(Fill, DepthsAndStencilsAreTheCpusOnEveryEngine) {
    constexpr _ZEBPIXELFORMAT kFormats[] = {FORMAT(D16_UNORM),    FORMAT(D24_UNORM_S8_UINT),
                                            FORMAT(D24_UNORM_X8), FORMAT(D32_FLOAT),
                                            FORMAT(X24_S8_UINT),  FORMAT(D32_FLOAT_S8_UINT_PLANAR)};
    for (u32 round = 0; round < 360 && !HasFailure(); ++round) {
        ImageDesc desc = RandomDesc(kFormats[round % std::size(kFormats)]);
        const UlxPixelFormatInfo& info = UlxPixelInfo(desc.format);
        desc.width = 64;
        desc.height = 32;
        desc.samples = OneIn(5) ? 2 : 1;
        const auto image = NewImage(desc);
        const UlxRect inMemory = RandomRect(desc), rect = BltRectInMemory(inMemory, image->gpu);

        // Multiples of 1/64 are exact as floats: 13 / 64 is 0.203125.
        BltExecDepthFill fill = {
            .depth = float(Random(0, 64)) / 64, .stencil = u8(Random(0, 255)), .rects = {&rect, 1}};
        // At least one of the two is cleared. A format with both gets depth alone, stencil alone
        // or both, each in a third of its rounds; X24_S8 has no depth and so gets its stencil
        // cleared every time.
        fill.clearStencil = info.HasStencil() && (!info.HasDepth() || !OneIn(3));
        fill.clearDepth = info.HasDepth() && (!fill.clearStencil || OneIn(2));
        // Neither no bits nor all of them.
        if (OneIn(4)) fill.stencilMask = u8(Random(1, 254));
        SetSurfaces(&fill, image->gpu);
        fill.templateRequest = {.wanted = OneIn(2)};
        // One query serves for both here: it lists the engines and may supply a template, and then
        // the engine picked isn't counted in `used`.
        fill.engine = Pick(EnginesOf(fill));
        SCOPED_TRACE(testing::Message() << desc << ", engine " << u32(fill.engine) << ", depth "
                                        << fill.clearDepth << ", stencil " << fill.clearStencil);
        if (fill.templateRequest.pregenerated) {
            // With a separate stencil the template is given that plane instead of the image.
            WriteTemplate(fill.templateRequest, {fill.separateStencil ? &fill.stencilSurface : &image->gpu,
                                                 nullptr,
                                                 {},
                                                 fill.depth,
                                                 fill.stencil,
                                                 fill.clearDepth,
                                                 fill.clearStencil});
        } else {
            WriteFill({.depth = &fill});
            used.insert(fill.engine);
        }

        // The CPU needs the twin's own stencil plane, or it would write into the image under test.
        SetSurfaces(&fill, image->twin);
        ASSERT_EQ(BltStatus::Ok, blt->ExecSwDepthFill(fill));
        EXPECT_TRUE(Matches(*image, {&inMemory, 1}, 0));
        ReleaseMemory();
    }
    EXPECT_EQ((std::set{Pipe3D, Resolve}), used);
    EXPECT_EQ((std::set<u32>{28, 34}), templateSizes);
}

// More than one draw holds, and more than the widest rectangle.
TEST_F(Fill, ManyRectanglesAndLongRows) {
    const auto image = NewImage({.width = 64, .height = 16});
    std::vector<UlxRect> rects;
    // 21 rectangles of 2 x 1 pixels to a row, with a gap of one pixel between them: number 22
    // covers columns 3 and 4 of row 1, and the last one is in row 14 of 16.
    for (i32 i = 0; i < 300; ++i) rects.push_back({i * 3 % 63, i / 21, i * 3 % 63 + 2, i / 21 + 1});
    rects.push_back({16, 4, 16, 8});  // empty
    BltExecColorFill fill = {
        .color = RandomColor(image->gpu.format), .dstSurface = image->gpu, .rects = rects};
    WriteFill({.color = &fill});
    fill.dstSurface = image->twin;
    ASSERT_EQ(BltStatus::Ok, blt->ExecSwColorFill(fill));
    EXPECT_TRUE(Matches(*image));

    for (BltLibEngine engine : {K2D, Pipe3D}) {
        const auto buffer = NewImage({FORMAT(R8_UINT), ImageDesc::Linear, 40000, 1});
        // 38998 pixels, with odd columns at both ends.
        const UlxRect range = {3, 0, 39001, 1};
        fill = {.color = {.u = {77}, .type = UlxColorType::Uint},
                .dstSurface = buffer->gpu,
                .rects = {&range, 1},
                .engine = engine};
        WriteFill({.color = &fill});
        // One byte to a pixel and a single row, so columns are indices into the bytes.
        std::fill(&buffer->twinBytes[range.left], &buffer->twinBytes[range.right], 77);
        EXPECT_TRUE(Matches(*buffer));
    }
}

TEST_F(Fill, EnginesAreOfferedBestFirst) {
    struct Case {
        const char* name;
        Engines expected;
        std::function<void(BltExecColorFill&, UlxRect&)> change;
    };
    // The cases that change `hw` come last, because the change stays for those after them.
    const Case cases[] = {
        {"aligned", {Resolve, K2D, Pipe3D}, [](auto&, auto&) {}},
        {"unaligned", {K2D, Pipe3D}, [](auto&, auto& rect) { rect.left = 8; }},
        {"masked", {Resolve, Pipe3D}, [](auto& fill, auto&) { fill.colorMask = 7; }},
        {"dithered", {Pipe3D}, [](auto& fill, auto&) { fill.dither = true; }},
        {"multisampled", {Resolve, Pipe3D}, [](auto& fill, auto&) { fill.dstSurface.numSamples = 4; }},
        {"part of a bin",
         {Pipe3D},
         [](auto& fill, auto& rect) {
             (fill.gmemSurface = fill.dstSurface).inTileMemory = fill.wholeSurface = true;
             // Still a multiple of 16, unlike the 8 above, so it isn't alignment that rules out
             // the resolve engine.
             rect.left = 16;
         }},
        {"no colour buffer", {}, [](auto& fill, auto&) { fill.dstSurface.format = FORMAT(R32G32B32_FLOAT); }},
        {"Cedar", {Resolve, Pipe3D}, [&](auto&, auto&) { hw.chipModelId = u32(UlxChipModel::Cedar); }},
        {"early Juniper",
         {Pipe3D},
         [&](auto& fill, auto&) {
             hw.chipModelId = u32(UlxChipModel::Juniper);
             hw.chipRevisionId = 100;
             fill.wholeSurface = true;
         }},
    };
    const auto image = NewImage({.width = 64, .height = 16});
    for (const Case& c : cases) {
        UlxRect rect = {0, 0, 64, 16};
        BltExecColorFill fill = {.dstSurface = image->gpu, .rects = {&rect, 1}};
        c.change(fill, rect);
        // After the change, since a device is made for the `hw` of that moment.
        ASSERT_EQ(BltStatus::Ok, CreateDevice());
        EXPECT_EQ(c.expected, EnginesOf(fill)) << c.name;
    }
}

// The CPU doesn't fill video the way the engines take it.
TEST(FillValues, OfVideo) {
    const UlxColor color = {.f = {0.5f, 0.25f, 0.75f, 1}, .type = UlxColorType::Ycbcr};
    // From the lowest byte up these are 80 40 80 BF: 0.5, 0.25 and 0.75 in 8 bits, with the luma
    // twice because YUY2 stores two of them for each pair of pixels. NV12 has the four channels in
    // their order.
    EXPECT_EQ(0xBF804080, PelkGenerateResolveColorFillValue(color, FORMAT(YUY2))[0]);
    EXPECT_EQ(0xFFBF4080, PelkGenerateResolveColorFillValue(color, FORMAT(NV12))[0]);
    // The 3D engine gets the second channel in first place.
    EXPECT_EQ(0.25f, PelkGenerate3DColorFillValue(color, FORMAT(NV12)).f[0]);
}
