/*
 * Tests copies between images on the engines that the device offers, against the same copy made by
 * the CPU. A test describes a copy as a Job, often at random, and Check runs it once per engine on
 * new images. The engine writes to the image and the CPU to its twin, and Matches compares both. A
 * tally of the engines used lets the random tests demand that none was left out. The later tests
 * cover cases with exact expectations: compressed blocks, misaligned buffers, overlaps,
 * decompression and refusals.
 */
#include <map>

#include "blt/bltrects.h"
#include "blt/pelk/pelkbltformats.h"
#include "tests/blt/pelk/enginetest.h"

using enum BltLibEngine;

class Copy : public EngineTest {
protected:
    // A copy between two images, with its rectangles in rows of the memory.
    struct Job {
        ImageDesc src, dst;
        // Check turns these into the rows of the surface with BltRectInMemory before the copy gets
        // them; Matches gets the rectangle as it stands here.
        UlxRect from, to;
        BltExecHwCopy copy;
        std::optional<UlxRect> clip;
        // Source and destination are the same image; dst is then ignored.
        bool inPlace = false;
        Contents contents = Contents::Bytes;
        // The tolerance given to Matches. Tests that convert, filter or blend set it to 1.
        i32 steps = -1;
    };

    // The same rectangle on both sides, or one of the same size elsewhere.
    Job RandomJob(_ZEBPIXELFORMAT src, _ZEBPIXELFORMAT dst) {
        Job job = {RandomDesc(src), RandomDesc(dst)};
        // Equal sizes make a rectangle of the source valid in the destination too.
        job.dst.width = job.src.width;
        job.dst.height = job.src.height;
        job.from = job.to = RandomRect(job.src);
        if (OneIn(2)) Scatter(&job, job.from.right - job.from.left, job.from.bottom - job.from.top);
        return job;
    }
    // Puts a destination rectangle of the given size at a random place. The image grows first if
    // it is too small: 24 pixels in an image of 20 widen it to 24, which leaves 0 as the only
    // position.
    void Scatter(Job* job, i32 width, i32 height) {
        job->dst.width = std::max(job->dst.width, u32(width));
        job->dst.height = std::max(job->dst.height, u32(height));
        const i32 left = Random(0, i32(job->dst.width) - width),
                  top = Random(0, i32(job->dst.height) - height);
        job->to = {left, top, left + width, top + height};
    }
    // Adds a flip or a rotation at random. Odd rotations are quarter turns, which exchange width
    // and height: 30 by 8 pixels need a destination of 8 by 30, so the rectangle is placed anew.
    void Turn(Job* job) {
        job->copy.options.flipY = OneIn(4);
        if (!OneIn(4)) return;
        job->copy.rotation = ZEBROTATION(Random(1, 3));
        if (job->copy.rotation % 2)
            Scatter(job, job->from.bottom - job->from.top, job->from.right - job->from.left);
    }

    // Does it on each engine that is offered, and on the CPU. Returns the engines.
    Engines Check(Job job) {
        Engines engines;
        // The engines aren't known until the first round has asked for them, so that round runs in
        // any case. If none is offered, the loop ends after it.
        for (size_t i = 0; i == 0 || i < engines.size(); ++i) {
            // New images for each engine, so that none can profit from the result of another.
            const auto src = NewImage(job.src, job.contents);
            const auto other =
                job.inPlace ? nullptr
                            : NewImage(job.dst, job.copy.options.blend ? job.contents : Contents::Bytes);
            Image& dst = other ? *other : *src;
            // The copy points to these rectangles and to the images, so it has to be filled in
            // again in each round.
            const UlxRect from = BltRectInMemory(job.from, src->gpu), to = BltRectInMemory(job.to, dst.gpu);
            BltExecHwCopy& copy = job.copy;
            copy.srcSurface = &src->gpu;
            copy.dstSurface = &dst.gpu;
            copy.srcRects = {&from, 1};
            copy.dstRects = {&to, 1};
            copy.clipRect = job.clip ? &*job.clip : nullptr;
            engines = EnginesOf(copy);
            if (!engines.empty()) {
                copy.engine = engines[i];
                ++used[copy.engine];
                SCOPED_TRACE(testing::Message()
                             << job.src << " to " << job.dst << "; engine " << u32(copy.engine)
                             << ", rotation " << copy.rotation << ", flip " << copy.options.flipY << ", clip "
                             << job.clip.has_value());
                WriteCopy(copy);
                // Takes over the options, rectangles and clip of the copy; then only the surfaces
                // are exchanged for the twins.
                BltExecSwCopy expected = {copy};
                expected.srcSurface = &src->twin;
                expected.dstSurface = &dst.twin;
                EXPECT_EQ(BltStatus::Ok, blt->ExecSwCopy(expected));
                EXPECT_TRUE(Matches(dst, {&job.to, 1}, job.steps));
            }
            // The commands refer to the images, so they are dropped before the memory is.
            stream.clear();
            ReleaseMemory();
        }
        return engines;
    }

    // How often each engine has done a copy in this test.
    std::map<BltLibEngine, u32> used;
};

TEST_F(Copy, RawCopiesMoveTheBits) {
    // Grouped by the size of a pixel, from 1 to 16 bytes: a raw copy may change the format but not
    // the size.
    const std::vector<_ZEBPIXELFORMAT> kBySize[] = {
        {FORMAT(R8_UNORM), FORMAT(R8_SINT), FORMAT(L8_UNORM), FORMAT(A8_UNORM)},
        {FORMAT(R5G6B5_UNORM), FORMAT(B5G6R5_UNORM), FORMAT(R16_UINT), FORMAT(R4G4B4A4_UNORM),
         FORMAT(R8G8_UNORM)},
        {FORMAT(R8G8B8_UNORM), FORMAT(R8G8B8_UINT)},
        {FORMAT(R8G8B8A8_UNORM), FORMAT(B8G8R8A8_UNORM), FORMAT(R32_UINT), FORMAT(R10G10B10A2_UNORM),
         FORMAT(R9G9B9E5_SHAREDEXP)},
        {FORMAT(R16G16B16A16_SINT), FORMAT(R32G32_UINT), FORMAT(R16G16B16A16_SNORM)},
        {FORMAT(R32G32B32A32_UINT), FORMAT(R32G32B32A32_FLOAT)},
    };
    for (u32 round = 0; round < 300 && !HasFailure(); ++round) {
        const auto& formats = kBySize[round % std::size(kBySize)];
        const _ZEBPIXELFORMAT format = Pick(formats);
        Job job = RandomJob(format, OneIn(2) ? format : Pick(formats));
        job.copy.options.raw = true;
        Turn(&job);
        if (OneIn(4)) job.clip = RandomRect(job.dst);
        // Several samples need a layout other than the zero one on both sides, and the same number
        // on each.
        if (job.src.layout && job.dst.layout && OneIn(5)) job.src.samples = job.dst.samples = 2;
        Check(job);
    }
    // Guards against a test that passes because an engine was hardly ever offered.
    for (BltLibEngine engine : {Resolve, K2D, Pipe3D}) EXPECT_GE(used[engine], 10u);
}

TEST_F(Copy, ColorsAreConverted) {
    const std::vector<_ZEBPIXELFORMAT> kByType[] = {
        {FORMAT(R8G8B8A8_UNORM),     FORMAT(B8G8R8A8_UNORM),     FORMAT(R8G8B8X8_UNORM),
         FORMAT(B8G8R8X8_UNORM),     FORMAT(R8G8B8_UNORM),       FORMAT(R8G8B8A8_UNORM_SRGB),
         FORMAT(R5G6B5_UNORM),       FORMAT(B5G6R5_UNORM),       FORMAT(R4G4B4A4_UNORM),
         FORMAT(A4B4G4R4_UNORM),     FORMAT(R5G5B5A1_UNORM),     FORMAT(A1B5G5R5_UNORM),
         FORMAT(R10G10B10A2_UNORM),  FORMAT(R8_UNORM),           FORMAT(R8G8_SNORM),
         FORMAT(R16G16B16A16_FLOAT), FORMAT(R32G32B32A32_FLOAT), FORMAT(R11G11B10_FLOAT),
         FORMAT(L8_UNORM),           FORMAT(L8A8_UNORM),         FORMAT(A8_UNORM),
         FORMAT(R8_UNORM_SRGB)},
        {FORMAT(R8G8B8A8_UINT), FORMAT(R16G16_UINT), FORMAT(R32G32B32A32_UINT)},
        {FORMAT(R8_SINT), FORMAT(R16G16B16A16_SINT), FORMAT(R32G32_SINT)},
    };
    for (u32 round = 0; round < 200 && !HasFailure(); ++round) {
        // Conversions stay within a group. Of ten rounds, one takes the unsigned and one the
        // signed integers; the other eight take the first and largest group.
        const auto& formats = kByType[round % 10 < 3 ? round % 10 : 0];
        const _ZEBPIXELFORMAT src = Pick(formats);
        Job job = RandomJob(src, Pick(formats));
        job.contents = Contents::Colors;
        job.steps = 1;
        Turn(&job);
        // Unlike raw copies, these must find at least one engine whatever the formats and layouts.
        EXPECT_FALSE(Check(job).empty()) << job.src << " to " << job.dst;
    }
    for (BltLibEngine engine : {K2D, Pipe3D}) EXPECT_GE(used[engine], 30u);
}

// Whatever pads the pixels of the source, the copy is opaque.
TEST_F(Copy, PaddingIsNoAlpha) {
    for (auto [src, dst] : {std::pair{FORMAT(R8G8B8X8_UNORM), FORMAT(R8G8B8A8_UNORM)},
                            {FORMAT(B8G8R8X8_UNORM), FORMAT(R8G8B8A8_UNORM)},
                            {FORMAT(X8R8G8B8_UNORM), FORMAT(B8G8R8A8_UNORM)},
                            {FORMAT(R8G8B8X8_UNORM_SRGB), FORMAT(R8G8B8A8_UNORM_SRGB)},
                            {FORMAT(B8G8R8X8_UNORM_SRGB), FORMAT(B8G8R8A8_UNORM_SRGB)},
                            {FORMAT(R10G10B10X2_UNORM), FORMAT(R10G10B10A2_UNORM)},
                            {FORMAT(R5G5B5X1_UNORM), FORMAT(R5G5B5A1_UNORM)}}) {
        Job job = {{.format = src}, {.format = dst}, {0, 0, 32, 8}, {0, 0, 32, 8}};
        job.steps = 1;
        EXPECT_FALSE(Check(job).empty()) << src;
    }
}

// By factors whose sample positions are exact, so that no engine has to choose between two texels.
TEST_F(Copy, ScaledAndFiltered) {
    constexpr _ZEBPIXELFORMAT kFormats[] = {FORMAT(R8G8B8A8_UNORM), FORMAT(R8G8B8X8_UNORM),
                                            FORMAT(R5G6B5_UNORM), FORMAT(R16G16B16A16_FLOAT)};
    for (u32 round = 0; round < 40 && !HasFailure(); ++round) {
        Job job = RandomJob(kFormats[round % 4], kFormats[round % 4]);
        // Shrinking is tried with the filter alone; without it an engine would have to choose
        // between texels.
        const bool filters = job.copy.options.linearFilter = OneIn(2), shrinks = filters && OneIn(2);
        // Multiples of 4 and 2 keep the halves whole. The factor applies to the height when
        // enlarging; the width is then doubled.
        const i32 width = Random(2, 7) * 4, height = Random(1, 2) * 2, factor = OneIn(2) ? 2 : 4;
        // A filter reaches beyond the rectangle, which the engines and the CPU end in different ways.
        job.src.width = u32(width);
        job.src.height = u32(height);
        // The whole source, so that the edge of the rectangle is the edge of the image.
        job.from = {0, 0, width, height};
        job.copy.options.raw = !filters;
        job.copy.rotation = ZEBROTATION(OneIn(2) ? 0 : Random(1, 3));
        // 12 by 4 pixels shrink to 6 by 2, or grow to 24 by 8 or 24 by 16. A quarter turn
        // exchanges the two before the destination is placed.
        i32 across = shrinks ? width / 2 : width * 2, down = shrinks ? height / 2 : height * factor;
        if (job.copy.rotation % 2) std::swap(across, down);
        Scatter(&job, across, down);
        if (OneIn(2)) job.clip = RandomRect(job.dst);
        job.contents = Contents::Colors;
        // One step of tolerance with the filter, none without.
        job.steps = filters;
        Check(job);
    }
    for (BltLibEngine engine : {K2D, Pipe3D}) EXPECT_GE(used[engine], 20u);
}

TEST_F(Copy, BlendsAndRasterOperations) {
    using enum BltBlendFactor;
    const BltBlendState kBlends[] = {
        {SrcAlpha, BltBlendOp::Add, InvSrcAlpha, SrcAlpha, BltBlendOp::Add, InvSrcAlpha},
        {ConstantAlpha,
         BltBlendOp::Subtract,
         DstColor,
         ConstantAlpha,
         BltBlendOp::Subtract,
         DstColor,
         {0, 0, 0, 0.75f}},
        {ConstantColor, BltBlendOp::Add, Zero, One, BltBlendOp::Max, One, {0.25f, 0.5f, 0.75f, 1}},
    };
    // The three blends, then the 16 raster operations from code 0 to 15.
    for (u32 round = 0; round < 19 && !HasFailure(); ++round) {
        Job job = RandomJob(FORMAT(R8G8B8A8_UNORM), FORMAT(R8G8B8A8_UNORM));
        if (round < std::size(kBlends)) {
            job.copy.options.blend = true;
            job.copy.blendState = kBlends[round];
            job.steps = 1;
        } else {
            job.copy.options.ropEnabled = true;
            job.copy.rop = BltRopCode(round - std::size(kBlends));
        }
        // K2D has to be offered for everything except the last blend state.
        EXPECT_EQ(round != 2, std::ranges::count(Check(job), K2D)) << round;
    }
}

TEST_F(Copy, DepthAndStencilTogetherOrApart) {
    constexpr _ZEBPIXELFORMAT kFormats[] = {FORMAT(D24_UNORM_S8_UINT), FORMAT(D32_FLOAT_S8_UINT_PLANAR),
                                            FORMAT(D16_UNORM), FORMAT(D32_FLOAT), FORMAT(X24_S8_UINT)};
    for (u32 round = 0; round < 70 && !HasFailure(); ++round) {
        // The remainders 5 and 6 wrap around to the first two formats, so the ones with depth and
        // stencil together come up twice as often as the others.
        const _ZEBPIXELFORMAT format = kFormats[round % 7 % std::size(kFormats)];
        Job job = RandomJob(format, format);
        job.copy.options.raw = true;
        job.copy.options.flipY = OneIn(4);
        job.contents = Contents::Colors;
        // The same remainder picks out those two formats, as only they have parts to choose from.
        if (round % 7 % 5 < 2) job.copy.depthStencilSelect = BltCopyComponent(Random(0, 2));
        SCOPED_TRACE(u32(job.copy.depthStencilSelect));
        EXPECT_FALSE(Check(job).empty());
    }
    for (BltLibEngine engine : {Resolve, K2D, Pipe3D}) EXPECT_GE(used[engine], 5u);
}

TEST_F(Copy, CompressedBlocksMoveAsElements) {
    struct Case {
        _ZEBPIXELFORMAT src, dst;
        // In pixels of the image on that side, so the sizes differ when blocks become elements: 32
        // by 15 pixels of 8 by 5 blocks are 4 by 3 elements.
        UlxRect from, to;
        Engines expected;
    };
    for (const Case& c : {
             Case{FORMAT(ETC2_RGB8), FORMAT(ETC2_RGB8), {0, 0, 64, 16}, {0, 0, 64, 16}, {Resolve, Pipe3D}},
             {FORMAT(ETC2_RGB8), FORMAT(ETC2_RGB8), {4, 8, 78, 22}, {0, 4, 76, 20}, {Pipe3D}},
             {FORMAT(ASTC_8X5_UNORM), FORMAT(R32G32B32A32_UINT), {8, 5, 40, 20}, {3, 1, 7, 4}, {Pipe3D}},
             {FORMAT(R32G32_UINT), FORMAT(ETC2_RGB8), {1, 2, 6, 5}, {8, 4, 28, 16}, {Pipe3D}},
         }) {
        Job job = {{c.src, ImageDesc::Tiled, 78, 22}, {c.dst, ImageDesc::Linear, 78, 22}, c.from, c.to};
        job.copy.options.raw = true;
        // Compares the whole list, so an engine that is offered unexpectedly fails as well.
        EXPECT_EQ(c.expected, Check(job));
    }
}

TEST_F(Copy, MisalignedBuffersAreStorageImages) {
    for (_ZEBPIXELFORMAT format :
         {FORMAT(R8G8B8A8_UNORM), FORMAT(B8G8R8A8_UNORM), FORMAT(R8_UNORM), FORMAT(R5G6B5_UNORM),
          FORMAT(R16G16_SINT), FORMAT(R32G32B32A32_UINT), FORMAT(D24_UNORM_S8_UINT)}) {
        for (bool reads : {true, false}) {
            Job job = RandomJob(format, format);
            // The side that plays the buffer is linear and starts 16 bytes off.
            ImageDesc &buffer = reads ? job.src : job.dst, &image = reads ? job.dst : job.src;
            buffer.layout = ImageDesc::Linear;
            buffer.misalignment = 16;
            // A raw copy into a compressed image is refused, and so is one from it into a buffer,
            // so that layout would defeat the test.
            if (image.layout == ImageDesc::Fenk) image.layout = ImageDesc::Tiled;
            job.copy.options.raw = true;
            job.copy.options.flipY = OneIn(2);
            // Without the flag no engine takes such an address. The same job with the flag set
            // goes to the 3D pipe.
            EXPECT_EQ(Engines{}, Check(job));
            (reads ? job.copy.options.srcIsBuffer : job.copy.options.dstIsBuffer) = true;
            EXPECT_EQ(Engines{Pipe3D}, Check(job)) << format;
        }
    }
}

// Into depth-stencil words, whose depth stays, and out of them again.
TEST_F(Copy, StencilBytesOfMisalignedBuffers) {
    const ImageDesc bytes = {FORMAT(S8_UINT), ImageDesc::Linear, 21, 9, 1, false, 3};
    const auto in = NewImage(bytes), out = NewImage(bytes), image = NewImage({FORMAT(D24_UNORM_S8_UINT)});
    const UlxRect rect = {2, 1, 20, 8};
    // Into the image first, then from the image into the second buffer.
    for (auto [src, dst] : {std::pair{in.get(), image.get()}, {image.get(), out.get()}}) {
        BltExecHwCopy copy = {{.options = {.srcIsBuffer = src == in.get(), .dstIsBuffer = dst == out.get()},
                               .srcSurface = &src->gpu,
                               .dstSurface = &dst->gpu,
                               .srcRects = {&rect, 1},
                               .dstRects = {&rect, 1},
                               .depthStencilSelect = BltCopyComponent::Stencil}};
        ASSERT_EQ(Engines{Pipe3D}, EnginesOf(copy));
        WriteCopy(copy);
        // The second copy reads what the first has written, and the final comparison reads the
        // result of the second.
        WriteSync();
    }
    BltForEachPixel(rect, [&](u32 y, u32 x) {
        const u32 at = y * in->twin.plane[0].pitch + x;
        // The image isn't stored in rows, so the position of its pixel is computed; the buffers
        // are addressed by pitch.
        const BltPixelPlace place = blt->GenTiledRowCol(image->twin, y, x, 0);
        // The stencil is the last of the four bytes of a pixel. The other three aren't touched in
        // the twin, so the comparison also shows that depth was kept.
        image->twinBytes[place.row * image->twin.plane[0].pitch + 4 * place.column + 3] =
            out->twin.plane[0].cpuAddress[at] = in->twin.plane[0].cpuAddress[at];
    });
    EXPECT_TRUE(Matches(*image));
    EXPECT_TRUE(Matches(*out));
}

// A rectangle of 32 by 12 moved by at most 3 and 2 overlaps itself in all nine cases, the one
// without any shift included. Copied in the wrong direction, it would read pixels already
// overwritten. With bottomUp the rows lie in memory the other way round, which reverses the
// direction needed.
TEST_F(Copy, OverlappingRectanglesWalkAwayFromTheirSource) {
    for (i32 dx : {-3, 0, 3}) {
        for (i32 dy : {-2, 2, 0}) {
            Job job = {.src = {.bottomUp = OneIn(2)},
                       .from = {8, 4, 40, 16},
                       .to = {8 + dx, 4 + dy, 40 + dx, 16 + dy}};
            job.inPlace = job.copy.options.raw = true;
            Check(job);
        }
    }
}

TEST_F(Copy, TallCopiesAndLongBuffersAreCutUp) {
    Job job = {{FORMAT(R8_UNORM), ImageDesc::Linear, 8, 1100},
               {FORMAT(R8_UNORM), ImageDesc::Tiled, 8, 1100},
               {1, 2, 5, 1072},
               {2, 10, 6, 1080}};
    job.copy.options.raw = true;
    // The log has to be running before Check, which makes the engines work.
    pvntest::StartLog();
    Check(job);
    // The Blit2d packet for the 1070 rows is expected to have 65 words.
    EXPECT_EQ(1u + 4 * 16, pvntest::TakeLog().Find(Pm4Op::Blit2d)->payload.size());

    job.src = job.dst = {FORMAT(R8_UNORM), ImageDesc::Linear, 35000, 1};
    // 33991 pixels in a single row. Source and destination start at the same offset here, and
    // three bytes apart in the next job, so their alignment differs; the engines offered must be
    // the same.
    job.from = job.to = {10, 0, 34001, 1};
    EXPECT_EQ((Engines{K2D, Pipe3D}), Check(job));
    job.to = {13, 0, 34004, 1};
    EXPECT_EQ((Engines{K2D, Pipe3D}), Check(job));
}

TEST_F(Copy, DecompressionInPlace) {
    for (auto [format, samples, engine] : {std::tuple{FORMAT(R8G8B8A8_UNORM), 1u, Resolve},
                                           {FORMAT(D24_UNORM_S8_UINT), 2, Resolve},
                                           {FORMAT(R16G16B16A16_FLOAT), 1, Pipe3D},
                                           {FORMAT(R4G4B4A4_UNORM), 2, Pipe3D}}) {
        const auto image = NewImage({format, ImageDesc::Fenk, 48, 12, samples, OneIn(2)}, Contents::Colors);
        // Carries out what NewImage has put into the stream, so that the memory can be looked at.
        Run();
        // Makes sure that the image really is compressed; otherwise the test would pass without
        // any decompression.
        EXPECT_FALSE(std::ranges::equal(image->bytes, image->twinBytes));

        // The source is copied while it is still marked as compressed. Clearing the mark
        // afterwards makes image->gpu the plain destination at the same address, and lets Matches
        // read it as such.
        const BltSurface compressed = image->gpu;
        image->gpu.fenkCompressed = false;
        const BltExecDecompress decompress = {&compressed, &image->gpu, engine};
        EXPECT_EQ(Engines{engine},
                  Ask([&](BltEngines list) { return blt->GetEngineSupportDecompress(list, decompress); }));
        // The setup is derived from the same arguments, so the two can't disagree about formats or
        // samples.
        Write(BltDevice::ConvertDecompressArgsToSetupCopyArgs(decompress));
        Write(decompress);
        EXPECT_TRUE(Matches(*image)) << format;
    }
}

// What no engine would get right is left to the CPU.
TEST_F(Copy, Refusals) {
    struct Case {
        ImageDesc src, dst;
        bool raw;
        Engines expected;
        // The cases that leave it out expect the enum's zero value.
        BltUnsupportedOp reason;
    };
    const ImageDesc misaligned = {.layout = ImageDesc::Linear, .misalignment = 4};
    // The first case is an ordinary copy that every engine takes. It shows that an empty list
    // further down is due to the case and not to the way the copy is set up.
    const Case cases[] = {
        {{}, {}, false, {Resolve, K2D, Pipe3D}},
        {{.samples = 4}, {}, true, {Pipe3D}},
        {{FORMAT(D16_UNORM)}, {FORMAT(D32_FLOAT)}, false, {}},
        {{FORMAT(S8_UINT_D24_UNORM), ImageDesc::Linear}, {FORMAT(D24_UNORM_S8_UINT)}, false, {}},
        {{FORMAT(R16G16B16_FLOAT), ImageDesc::Linear},
         {FORMAT(R16G16B16_FLOAT), ImageDesc::Linear},
         true,
         {}},
        {{}, {FORMAT(ETC2_RGB8)}, false, {}},
        {{FORMAT(R32_UINT)}, {.layout = ImageDesc::Fenk}, true, {K2D}, BltUnsupportedOp::RawIntoCompressed},
        {misaligned, misaligned, true, {}},
        {misaligned, {FORMAT(R5G6B5_UNORM)}, false, {}},
        {misaligned, {.layout = ImageDesc::Fenk}, true, {}, BltUnsupportedOp::RawIntoCompressed},
        {{FORMAT(D24_UNORM_S8_UINT), ImageDesc::Fenk},
         misaligned,
         true,
         {},
         BltUnsupportedOp::CompressedIntoBuffer},
    };
    const UlxRect rect = {0, 0, 64, 16};
    for (const Case& c : cases) {
        const auto src = NewImage(c.src), dst = NewImage(c.dst);
        BltExecHwCopy copy;
        // A misaligned side is declared a buffer, without which it would be refused for its
        // address alone.
        copy.options = {
            .raw = c.raw, .srcIsBuffer = c.src.misalignment != 0, .dstIsBuffer = c.dst.misalignment != 0};
        copy.srcSurface = &src->gpu;
        copy.dstSurface = &dst->gpu;
        copy.srcRects = copy.dstRects = {&rect, 1};
        BltUnsupportedOp reason;
        // EnginesOf also fills in the reason, so this line has to come before the check of it.
        EXPECT_EQ(c.expected, EnginesOf(copy, &reason)) << c.src << " to " << c.dst;
        EXPECT_EQ(c.reason, reason) << c.src << " to " << c.dst;
    }
}
