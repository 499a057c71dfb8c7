// The words themselves, where the GPU of platform/ can't tell whether they are right.

#include "blt/pelk/pelkbltformats.h"
#include "blt/pelk/pelkbltshader.h"
#include "kestrixblitcode.h"
#include "pelk/packet/pelkloadstate.h"
#include "pelk/packet/pelkregisters.h"
#include "tests/blt/pelk/enginetest.h"

using enum BltLibEngine;

// Fixture for checks on the packets themselves: a test writes blits into stream, Log runs them
// with pixel work off, and Constants and ProgramOf pick out of the log what the fragment shader
// was given.
class Device : public EngineTest {
protected:
    // Runs the stream without its pixels.
    pvntest::Log Log() {
        // Run puts the static setup in front and empties the stream, so a log starts with those
        // packets and holds nothing of an earlier call.
        pvntest::SetPixelWork(false);
        pvntest::StartLog();
        Run();
        return pvntest::TakeLog();
    }
    // The last that were loaded for the fragment shader at its `vector`-th constant.
    static std::vector<float> Constants(const pvntest::Log& log, u32 vector = 0) {
        std::vector<float> values;
        for (const pvntest::Packet& packet : log.packets) {
            if (packet.op != Pm4Op::LoadState || packet.payload[1] != PelkLoadState::kConstants) continue;
            if (PelkLoadState::kBlock.Get(packet.payload[0]) != u32(PelkStateBlock::FsShader)) continue;
            // The load has to begin exactly at this vector; constants in the middle of a longer
            // load aren't found. Without a match the result is empty.
            if (PelkLoadState::kOffset.Get(packet.payload[0]) != kKestrixBlitConstantVector + vector)
                continue;
            values.clear();
            for (u32 word : std::span(packet.payload).subspan(3))
                values.push_back(std::bit_cast<float>(word));
        }
        return values;
    }
    static u32 ProgramOf(const pvntest::Log& log) {
        for (const pvntest::Packet& packet : log.packets) {
            // The fragment code begins with the tag and the number of its program, payload words 3
            // and 4. The first match counts, and ~0u means that no such code was loaded.
            const bool isCode = packet.op == Pm4Op::LoadState && packet.payload[3] == kKestrixBlitFragmentTag;
            if (isCode) return packet.payload[4];
        }
        return ~0u;
    }

    const UlxRect rect = {0, 0, 64, 16};
};

TEST_F(Device, StaticState) {
    Write(BltStaticSetup{});
    const Words expected = {
        0x70268000, 0x480EC201, 12, 0x400F0201, 0x344, 0x400E0601, 2,          0x400E4201, 0, 0x480D0201,
        31,         0x480CC601, 4,  0x400E6001, 0x400, 0x400CC701, 0x10000000, 0x70EA0001, 0, 0x40E78A01,
        0x020FFFFF, 0x40E09001, 0,  0x40E00501, 0,     0x40E00001, 0x181,      0x48E10001, 0, 0x70438003,
        0x40000,    0,          0};
    EXPECT_EQ(expected, stream);
    EXPECT_EQ(0xA21u, blt->HwGetDirtyState().words[0]);
    EXPECT_EQ(0x112BAu, blt->HwGetDirtyState().words[6]);
    EXPECT_EQ(16u, blt->SizeOf(BltStaticSetup{true, true}));
    EXPECT_EQ(19u, blt->SizeOf(BltStaticSetup{.skipStaticRegisters = true}));
    EXPECT_EQ(1u, blt->SizeOfPostBltSync(Resolve));
    EXPECT_EQ(15u, blt->SizeOfPostBltSync(K2D));

    // A bank bit that no memory has is ignored.
    hw.highestBankBit = 17;
    // The device reads hw when it is created, so it has to be made anew. Log then puts the new
    // device's setup before the words still in stream, and Find returns that first packet.
    ASSERT_EQ(BltStatus::Ok, CreateDevice());
    const pvntest::Log log = Log();
    EXPECT_EQ(2u, log.Reg(*log.Find(Pm4Op::SetDrawState), PelkReg::BankControl));
}

// The context restores what these bits name, and nothing else.
TEST_F(Device, DirtyStateFollowsTheWordsWritten) {
    const auto image = NewImage({});
    const BltExecColorFill fill = {.dstSurface = image->gpu, .rects = {&rect, 1}};
    // Reading also clears, so each call reports what was dirtied since the one before. Bit 207,
    // for example, is bit 15 of word 6.
    const auto dirtyBits = [&] {
        std::set<u32> bits;
        for (u32 bit = 0; bit < 32 * BltDirtyState::kWords; ++bit) {
            if (blt->HwGetDirtyState().words[bit / 32] >> bit % 32 & 1) bits.insert(bit);
        }
        blt->HwClearDirtyState();
        return bits;
    };
    // Measuring must dirty nothing, or the context would restore registers that no blit has
    // touched.
    blt->SizeOf(BltExecFill{&fill});
    EXPECT_EQ(std::set<u32>(), dirtyBits());

    Write(fill);
    EXPECT_EQ((std::set<u32>{14, 19, 21, 22, 24, 25, 26, 40,  42,  61,  62,  63,  64,  69,
                             76, 78, 79, 80, 81, 83, 98, 102, 104, 105, 131, 132, 133, 207}),
              dirtyBits());

    // A program's commands are recorded once, but dirty their registers every time.
    Write(BltSetupColorFill{});
    const std::set<u32> ofProgram = dirtyBits();
    EXPECT_EQ(60u, ofProgram.size());
    Write(BltSetupColorFill{});
    EXPECT_EQ(ofProgram, dirtyBits());
}

TEST_F(Device, EveryProgramHasTheLengthOfItsCode) {
    BltSysMem* heap = blt->SysMem();
    PelkBltShaderMgr* manager = PelkBltShaderMgr::Create(heap, hw);
    for (u32 i = 0; i < u32(PelkBltShaderProgram::Count); ++i) {
        const PelkBltShaderPgm* program = manager->GetShaderProgram(PelkBltShaderProgram(i));
        EXPECT_EQ(program, manager->GetShaderProgram(PelkBltShaderProgram(i)));
        stream.assign(program->Commands().begin(), program->Commands().end());
        EXPECT_EQ(i, ProgramOf(Log()));
    }
    // Static state, vertex stage with its two words of linkage, fragment stage with two words of setup.
    EXPECT_EQ(49u + (64 + 32 + 4) + (40 + 2 + 32),
              manager->GetShaderProgram(PelkBltShaderProgram::Copy)->Commands().size());
    EXPECT_EQ(nullptr, manager->GetShaderProgram(PelkBltShaderProgram::Count));
    // The manager's memory comes from the device's heap, so it has to go while blt lives, and
    // TearDown expects no allocation to remain.
    manager->Destroy();
}

TEST_F(Device, ShortOfMemory) {
    int failures = 0;
    // The budget grows by one allocation per round, so creation fails once at each of its
    // allocations and must give back what it already got. The loop ends at the first success, with
    // blt ready for use.
    for (; client.allocationsLeft = failures, CreateDevice() != BltStatus::Ok; ++failures) {
        EXPECT_EQ(0, client.liveAllocations);
    }
    EXPECT_GT(failures, 10);

    // A blit without its program writes nothing, and the next one tries again.
    const auto image = NewImage({});
    BltExecColorFill fill = {.dstSurface = image->gpu, .rects = {&rect, 1}};
    // The program takes two allocations: a budget of 0 fails at the first and 1 at the second.
    // SizeOf reports either as 0.
    for (int allocations : {0, 1}) {
        client.allocationsLeft = allocations;
        EXPECT_EQ(0u, blt->SizeOf(fill));
    }
    // This buffer has no space, which doesn't matter because the missing program is reported
    // before a word is written.
    BltCmdBufDesc none;
    fill.cmdBuf = &none;
    EXPECT_EQ(BltStatus::NoProgram, blt->Write(fill));
    client.allocationsLeft = 2;
    EXPECT_GT(blt->SizeOf(fill), 0u);
}

TEST_F(Device, CopyProgramsGetTheirConstants) {
    struct Case {
        BltCopyOptions options;
        _ZEBPIXELFORMAT src, dst;
        u32 program;
        size_t words;
        std::vector<float> first;
    };
    constexpr _ZEBPIXELFORMAT kRgba = FORMAT(R8G8B8A8_UNORM), kVideo = FORMAT(NV12);
    // Each row has the expected program, the number of floats loaded and the first few of them.
    // RGB to YUV stores columns: red adds 0.299 * 220 / 256 = 0.256953 to luma. Program 18 stores
    // rows that end in their offset: -0.87031 is -(1.163636 / 16 + 1.59517 / 2), which takes out
    // the black level and the chroma midpoint.
    const Case cases[] = {
        {{.twoSlices = true}, kRgba, kRgba, 5, 4, {0.5f}},
        {{.colorKey = true}, kRgba, kRgba, 9, 8, {0, 0, 0, 0, 1, 255}},
        {{.gdiAlphaBlend = true, .constantAlpha = true, .perPixelAlpha = true},
         kRgba,
         kRgba,
         10,
         4,
         {0.25f, 0.25f}},
        {{.rgbToYuv = true}, kRgba, kVideo, 11, 16, {0.256953f, -0.148303f, 0.439453f, 0}},
        {{.yuvToRgb = true}, kVideo, kRgba, 13, 16, {1.163636f, 1.163636f, 1.163636f, 0}},
        {{.forceUnpremultiply = true, .yuvToRgb = true},
         kVideo,
         kRgba,
         18,
         36,
         {0, 0, 1, 0, 1.163636f, 0, 1.59517f, -0.87031f}},
        {{.blend = true, .unpremultiplyBlend = true}, kRgba, kRgba, 19, 40, {0, 0, 0, 0, 0, 1, 3, 2}},
    };
    for (const Case& c : cases) {
        const auto src = NewImage({c.src, ImageDesc::Linear}), dst = NewImage({c.dst, ImageDesc::Linear});
        BltExecHwCopy copy = {{c.options, {BltBlendFactor::SrcAlpha, {}, BltBlendFactor::InvSrcAlpha}}};
        copy.blendState.constantColor[3] = 0.25f;
        copy.srcSurface = &src->gpu;
        copy.dstSurface = &dst->gpu;
        copy.srcRects = copy.dstRects = {&rect, 1};
        WriteCopy(copy);
        const pvntest::Log log = Log();
        const std::vector<float> constants = Constants(log);
        EXPECT_EQ(c.program, ProgramOf(log));
        ASSERT_EQ(c.words, constants.size()) << c.program;
        for (size_t i = 0; i < c.first.size(); ++i)
            EXPECT_NEAR(c.first[i], constants[i], 1e-5) << c.program << ": " << i;
    }
}

TEST_F(Device, VideoGoesPlaneByPlane) {
    const auto video = NewImage({FORMAT(YUV_616), ImageDesc::Linear, 64, 16}), rgba = NewImage({});
    BltExecHwCopy copy = {{.srcSurface = &video->gpu,
                           .dstSurface = &video->gpu,
                           .srcRects = {&rect, 1},
                           .dstRects = {&rect, 1}}};
    copy.engine = EnginesOf(copy).at(0);
    WriteCopy(copy);
    pvntest::Log log = Log();
    ASSERT_EQ(3u, log.Count(Pm4Event::Resolve));
    // n counts the resolves and plane is the image's plane, and the two differ: the second
    // resolve, n = 1, goes to plane 2. A target has seven registers with the address at offset 3,
    // so this one is read from TargetBuffer + 10.
    for (u32 n = 0; u32 plane : {0, 2, 1}) {
        const pvntest::Packet& event = *log.Find(Pm4Op::EventWrite, n);
        EXPECT_EQ(n, log.Reg(event, PelkReg::ResolveBufferId));
        EXPECT_EQ(u32(video->gpu.plane[plane].gpuAddress), log.Reg(event, PelkReg::ResolveBuffer + 1));
        EXPECT_EQ(u32(video->gpu.plane[plane].gpuAddress),
                  log.Reg(event, PelkReg::TargetBuffer + 7 * n++ + 3));
    }

    const BltExecColorFill fill = {.dstSurface = video->gpu, .rects = {&rect, 1}, .engine = K2D};
    Write(BltExecFill{&fill});
    log = Log();
    for (u32 n = 0; u32 selection : {0x18000, 0x14000, 0xC000}) {
        const pvntest::Packet& blit = *log.Find(Pm4Op::Blit2d, n);
        EXPECT_EQ(selection, log.Reg(blit, PelkReg::K2dDstBuffer) & 0x1C000);
        // The last corner is inclusive, with y in the upper half: 0xF003F is (63, 15) for the 64
        // by 16 luma, and 0x7001F is (31, 7) for chroma, half as large both ways.
        EXPECT_EQ(n++ ? 0x7001Fu : 0xF003Fu, blit.payload[4]);
    }

    // BT.709 in the narrow range: 1.163636, 0, 1.791773 in 1024ths, and -0.968613 in 8ths of a code.
    video->gpu.yuv.encoding = BltYCbCrEncoding::Bt709;
    copy.dstSurface = &rgba->gpu;
    copy.engine = K2D;
    WriteCopy(copy);
    log = Log();
    EXPECT_EQ(1192u, log.Reg(*log.Find(Pm4Op::Blit2d), PelkReg::K2dCscMatrix));
    // 1.791773 * 1024 rounds to 1835. The offset, -0.968613 * 255 * 8, rounds to -1976 and sits in
    // the upper half as 14 bits of two's complement, 14408.
    EXPECT_EQ(1835u | (-1976 & 0x3FFF) << 16, log.Reg(*log.Find(Pm4Op::Blit2d), PelkReg::K2dCscMatrix + 1));
}

TEST_F(Device, LargeLinearFillsGoInBands) {
    BltSurface surface = NewImage({.layout = ImageDesc::Linear})->gpu;
    // The size is changed after the memory was laid out, so the blit may reach past the image. It
    // is therefore logged without pixel work.
    surface.width = 4096;
    surface.height = 2170;
    const UlxRect large = {0, 10, 4096, 2170};
    const BltExecColorFill fill = {.dstSurface = surface, .rects = {&large, 1}, .engine = K2D};
    Write(BltExecFill{&fill});
    const Words payload = Log().Find(Pm4Op::Blit2d)->payload;
    ASSERT_EQ(1u + 4 * 16, payload.size());
    for (u32 band = 0; band < 16; ++band) {
        // Bands end at multiples of 128 rows, wherever the rectangle starts: the first covers 10
        // to 127, the next 128 to 255. The sixteenth takes all that is left, 1920 to 2169, where a
        // seventeenth would otherwise begin.
        EXPECT_EQ(band ? 128 * band : 10, payload[3 + 4 * band] >> 16);
        EXPECT_EQ(band < 15 ? 128 * band + 127 : 2169, payload[4 + 4 * band] >> 16);
    }
}

TEST_F(Device, TextAndLenses) {
    const auto image = NewImage({}), video = NewImage({FORMAT(NV12), ImageDesc::Linear});
    const std::vector<UlxRect> glyphs(64, rect);
    BltExecClearType text = {
        .srcSurface = &image->gpu, .dstSurface = &image->gpu, .gammaSurface = &image->gpu};
    text.srcRects = text.dstRects = std::span(glyphs).first(10);
    EXPECT_EQ(67u + 20 + 4 + 160 + 4, blt->SizeOf(text));

    text.useGamma = true;
    text.gammaLevel = 5;
    text.srcRects = text.dstRects = glyphs;
    Write(BltSetupClearType{true, &image->gpu});
    Write(text);
    pvntest::Log log = Log();
    EXPECT_EQ(14u, ProgramOf(log));
    EXPECT_EQ((std::vector<float>{0, 0, 0, 0, 0, 0, 0, 0, 5, 255, 256, 511, 1, -1, 0, 255}), Constants(log));
    ASSERT_EQ(2u, log.Count(Pm4Op::Draw));
    // One of the 64 glyphs is left for the second draw, and two vertices make its rectangle.
    EXPECT_EQ(2u, log.Find(Pm4Op::Draw, 1)->payload[2]);

    video->gpu.yuv.encoding = BltYCbCrEncoding::Bt709;
    Write(BltExecLensCorrection{
        .srcSurface = &image->gpu, .dstSurface = &video->gpu, .srcRect = rect, .dstRect = rect});
    log = Log();
    EXPECT_EQ(17u, ProgramOf(log));
    EXPECT_EQ((std::vector<float>{0, 1, 0, 0}), Constants(log));
    // Green's weight in luma is 0.7152 * 220 / 256 = 0.614625. It comes in a load of its own that
    // starts at vector 1.
    EXPECT_EQ(0.614625f, Constants(log, 1).at(1));
    EXPECT_EQ((Words{0x886, 1, 4}), log.Find(Pm4Op::Draw)->payload);
}
