/*
 * Drives the resolve engine, the 2D engine and blit draws with register writes and packets, then
 * reads the resulting memory back on the CPU. The fixture's helpers return pieces of a stream; a
 * test joins them, with state ahead of the packet that starts the work, and submits the whole.
 * Images begin as zeros or with their pixels holding their own coordinates, so a wrong pixel tells
 * where it came from. Streams that can't be carried out are matched against the text of the
 * reported problem.
 */
#include <cstring>

#include "kestrixblitcode.h"
#include "platform/gpu/gpuregisters.h"
#include "tests/harness/gputest.h"

namespace {

using namespace gpu::reg;

constexpr uint32_t kRgba8 = 48, kRgb565 = 14, kR8 = 3, kRgba16F = 98, kRgba32F = 130;
// The tile mode shares the info word with the format. It sits in bits 8 and 9, above the format
// values used here, so the two are combined with |.
constexpr uint32_t kGmem = 2 << 8, kTiled = 3 << 8;

constexpr uint32_t Xy(uint32_t x, uint32_t y) {
    return x | y << 16;
}

// Streams for the engines, written by hand. Images are 64 pixels wide unless a test says otherwise.
class EnginesTest : public GpuTest {
protected:
    static constexpr uint32_t kPitch = 256;

    // The size is in bytes. New memory isn't zero by default, so it is cleared here; tests rely on
    // untouched pixels reading as 0.
    pvn_memdesc Image(uint32_t size = 0x8000) {
        pvn_memdesc image = Allocate(size);
        std::fill_n(At(image), size / 4, 0);
        return image;
    }
    // Pixel (x, y) of the first 64 x 16 is Xy(x, y).
    pvn_memdesc Numbered() {
        pvn_memdesc image = Image();
        for (uint32_t i = 0; i < 64 * 16; ++i) *At(image, i) = Xy(i % 64, i / 64);
        return image;
    }
    // Right just for linear images of four bytes a pixel, where a row of 64 pixels fills kPitch
    // (64 * 4 = 256).
    static uint32_t Pixel(const pvn_memdesc& image, uint32_t x, uint32_t y) { return *At(image, y * 64 + x); }
    static uint32_t Lo(const pvn_memdesc& memory) { return memory.gpuaddr; }
    static uint32_t Hi(const pvn_memdesc& memory) { return memory.gpuaddr >> 32; }

    static Words Target(uint32_t info, const pvn_memdesc& image) {
        return Set(kTargetBuffer, {info, kPitch / 64, 0, Lo(image), Hi(image)});
    }
    static Words ResolveTo(uint32_t info, const pvn_memdesc& image) {
        return Set(kResolveBuffer, {info, Lo(image), Hi(image), kPitch / 64});
    }
    static Words Resolve(uint32_t control) {
        return Join(
            {Set(kResolveControl, {control}), Packet(Pm4Op::EventWrite, {uint32_t(Pm4Event::Resolve)})});
    }
    static Words K2dBuffer(uint32_t reg, uint32_t info, const pvn_memdesc& image, uint32_t pitch = kPitch) {
        return Set(reg, {info, Lo(image), Hi(image), pitch / 64});
    }
    // The first word packs the start, the block and the number of units; the type and a zero
    // follow, then the contents themselves.
    static Words Load(uint32_t block, uint32_t type, uint32_t first, uint32_t units, const Words& words) {
        return Packet(Pm4Op::LoadState, Join({{first | block << 18 | units << 22, type, 0}, words}));
    }
};

TEST_F(EnginesTest, TiledPixelsLieWhereTheHardwareHasThem) {
    // `offset` is the byte where pixel (x, y) begins. The pitch is in bytes and matters too: pixel
    // (70, 17) of RGBA8 moves from 77912 to 32856 when the pitch falls from 4096 to 1792.
    struct Case {
        uint32_t format, bytes, pitch, x, y, offset;
    };
    for (const Case& c : {Case{kR8, 1, 2048, 40, 7, 1962},
                          {kR8, 1, 2048, 100, 33, 77074},
                          {kRgb565, 2, 2048, 70, 17, 43564},
                          {kRgba8, 4, 4096, 32, 8, 2304},
                          {kRgba8, 4, 4096, 70, 17, 77912},
                          {kRgba8, 4, 1792, 70, 17, 32856},
                          {kRgba16F, 8, 8192, 17, 5, 7192},
                          {kRgba32F, 16, 16384, 17, 5, 5680}}) {
        pvn_memdesc image = Image(0x20000);
        constexpr uint32_t kBankBit14 = 1 << 1;
        // Fills a single pixel with all bits set in an image of zeros, so the first 255 gives its
        // place and the number of them its size.
        Submit(Join({Set(kBankControl, {kBankBit14}), Set(kK2dFillColor, {~0u, ~0u, ~0u, ~0u}),
                     K2dBuffer(kK2dDstBuffer, c.format | kTiled, image, c.pitch),
                     Packet(Pm4Op::Blit2d, {0, 0, 0, Xy(c.x, c.y), Xy(c.x, c.y)})}));
        auto* bytes = reinterpret_cast<uint8_t*>(At(image));
        EXPECT_EQ(c.offset, std::find(bytes, bytes + image.size, 255) - bytes) << c.format;
        EXPECT_EQ(c.bytes, std::count(bytes, bytes + image.size, 255)) << c.format;
    }
}

// A bin of a BGRA surface is loaded, loses its red, and is stored. GMEM and the clear value are RGBA.
TEST_F(EnginesTest, BinsAreLoadedClearedAndStored) {
    // The upper digit of kClearRed picks the channels: 1 is red alone.
    constexpr uint32_t kBgra = kRgba8 | 1 << 13, kMemory = 4, kClearRed = 0x12;
    pvn_memdesc image = Numbered(), gmem = {};
    // Corners are inclusive, so the bin is the 16 x 4 pixels from (32, 4), and (31, 5) just left
    // of it has to keep its value.
    Words bin = Join({Set(kBinOffset, {Xy(32, 4)}), Set(kResolveScissor, {Xy(32, 4), Xy(47, 7)})});
    Words store = Join({Target(kBgra | kGmem, gmem), ResolveTo(kMemory, image), Resolve(0)});
    Submit(Join({bin, Target(kBgra, image), ResolveTo(0, gmem), Resolve(0), Target(kBgra | kGmem, gmem),
                 Set(kResolveClearValue, {0x11223344}), Resolve(kClearRed), store}));
    // The pixel starts as 0x00050021. In BGRA its red is the third byte, 0x05. The clear value is
    // RGBA, so its red is the lowest byte, 0x44, which the store moves to the third byte while
    // blue stays 0x21.
    EXPECT_EQ(0x00440021u, Pixel(image, 33, 5));
    EXPECT_EQ(Xy(31, 5), Pixel(image, 31, 5));

    // The next submission finds none of it.
    Submit(store);
    // If GMEM kept its contents, the store would write the same value again.
    EXPECT_NE(0x00440021u, Pixel(image, 33, 5));
}

TEST_F(EnginesTest, CompressedSurfacesAreRightOnlyThroughTheirFlags) {
    constexpr uint32_t kFlags = kTiled | 1 << 12, kCompressed = kRgba8 | kFlags, kOpaqueBlack = 4;
    pvn_memdesc image = Image(), flags = Image(), copy = Image();
    // The image memory itself is all zeros, so the black with full alpha that is read back later
    // can come from the flags alone.
    std::memset(At(flags), kOpaqueBlack, flags.size);
    Words flagBuffer = {Lo(flags), Hi(flags), 1};
    auto write = [&](uint32_t info) {
        Submit(
            Join({K2dBuffer(kK2dDstBuffer, info, image), Set(kK2dDstFlagBuffer, flagBuffer),
                  Set(kK2dFillColor, {0x01020304}), Packet(Pm4Op::Blit2d, {0, 0, 0, Xy(1, 1), Xy(1, 1)})}));
    };
    write(kCompressed);
    // Copies 32 x 4 pixels to a linear image and returns the written pixel, its neighbour and one
    // farther off. Both lambdas capture by reference, so they follow the later change of image,
    // flags and flagBuffer.
    auto read = [&](uint32_t info) {
        Submit(Join({K2dBuffer(kK2dSrcBuffer, info, image), Set(kK2dSrcFlagBuffer, flagBuffer),
                     K2dBuffer(kK2dDstBuffer, kRgba8, copy),
                     Packet(Pm4Op::Blit2d, {1, 0, Xy(31, 3), 0, Xy(31, 3)})}));
        return Words{Pixel(copy, 1, 1), Pixel(copy, 2, 1), Pixel(copy, 20, 1)};
    };
    EXPECT_EQ((Words{0x01020304, 0xFF000000, 0xFF000000}), read(kCompressed));
    EXPECT_NE(0x01020304u, read(kRgba8 | kTiled)[0]);

    std::memset(At(flags), 0xCD, flags.size);
    read(kCompressed);
    ExpectProblem("never initialised");

    image = Image(), flags = Image();
    // flagBuffer holds copied addresses, so it has to be rebuilt for the new flags.
    flagBuffer = {Lo(flags), Hi(flags), 1};
    constexpr uint32_t kDepthStencil = 145, kStencilAsAlpha = 51;
    write(kDepthStencil | kFlags);
    read(kStencilAsAlpha | kFlags);
    ExpectProblem("stencil can't be read from compressed depth");
}

// The source is 4 x 2 pixels at (10, 5); the result is what arrives in the first pixel.
TEST_F(EnginesTest, K2dTurnsAndScales) {
    // `corner` is the last destination pixel, inclusive. A quarter turn swaps the sides, so 4 x 2
    // becomes 2 x 4 and the corner is Xy(1, 3).
    struct Case {
        uint32_t mode, turns, corner;
        bool linear;
        uint32_t first;
    };
    pvn_memdesc source = Numbered(), image = Image();
    // One turn is clockwise: the lower left pixel (10, 6) arrives first. Shrinking four columns to
    // one samples at 0.5 * 4 = 2, which is column 12. Shrinking to three with the linear filter
    // samples at 0.67, a sixth of the way from the centre of column 10 to that of column 11, and
    // 10.17 rounds to 10.
    for (const Case& c : {Case{1, 0, Xy(3, 1), false, Xy(10, 5)},
                          {2, 1, Xy(1, 3), false, Xy(10, 6)},
                          {1, 2, Xy(3, 1), false, Xy(13, 6)},
                          {2, 3, Xy(1, 3), false, Xy(13, 5)},
                          {3, 0, Xy(0, 1), false, Xy(12, 5)},
                          {3, 0, Xy(2, 1), true, Xy(10, 5)}}) {
        Submit(Join({Set(kK2dControl, {c.turns}), K2dBuffer(kK2dSrcBuffer, kRgba8, source),
                     Set(kK2dTexture, {kRgba8 | uint32_t(c.linear) << 16, 64 | 16 << 15, Lo(source),
                                       Hi(source), kPitch << 3}),
                     K2dBuffer(kK2dDstBuffer, kRgba8, image),
                     Packet(Pm4Op::Blit2d, {c.mode, Xy(10, 5), Xy(13, 6), 0, c.corner})}));
        EXPECT_EQ(c.first, Pixel(image, 0, 0)) << c.mode << " " << c.turns;
    }
}

TEST_F(EnginesTest, BlitProgramsAreKnownByTheirTags) {
    pvn_memdesc source = Numbered(), image = Image();
    // The programs hold no instructions. After the tag, word 1 of the vertex code is the constant
    // where the corners begin, and word 1 of the fragment code is the program's number.
    auto copyUpsideDown = [&](uint32_t tag, uint32_t program) {
        constexpr uint32_t kSwizzleRgba = 0x688 << 4, kVertices = 4;
        Words vertexCode(32), fragmentCode(32), corners;
        vertexCode[0] = kKestrixBlitVertexTag, vertexCode[1] = kVertices;
        fragmentCode[0] = tag, fragmentCode[1] = program;
        // Two corners, each a position and a source coordinate: (0, 0) takes (8, 4) and (4, 4)
        // takes (12, 0), so the rows run backwards.
        for (float value : {0, 0, 8, 4, 4, 4, 12, 0}) corners.push_back(std::bit_cast<uint32_t>(value));
        Words all = {0, Xy(63, 15)};
        Submit(Join({Load(8, 0, 0, 1, vertexCode), Load(12, 0, 0, 1, fragmentCode),
                     Load(8, 1, kVertices, 2, corners), Load(4, 0, 0, 1, {0x60920, 0x67, 0, 0}),
                     Load(4, 1, 0, 1,
                          {kRgba8 << 22 | kSwizzleRgba, 64 | 16 << 15, kPitch << 7, 0, Lo(source), Hi(source),
                           0, 0, 0, 0, 0, 0}),
                     Set(kScreenScissor, {0, Xy(2, 15)}), Set(kViewportScissor, all),
                     Set(kWindowScissor, all), Set(kRenderOutputCount, {1, 15}),
                     Set(kTargetControl, {15 << 7}), Set(kBlendControl, {0xFFFF0000}), Target(kRgba8, image),
                     Packet(Pm4Op::Draw, {0x888, 1, 2})}));
    };
    copyUpsideDown(kKestrixBlitFragmentTag, 1);
    // The centre of pixel (0, 0) maps to (8.5, 3.5), hence (8, 3). Pixel (3, 3) is inside the
    // rectangle, but the screen scissor ends at column 2, so it stays 0.
    EXPECT_EQ(Xy(8, 3), Pixel(image, 0, 0));
    EXPECT_EQ(Xy(10, 0), Pixel(image, 2, 3));
    EXPECT_EQ(0u, Pixel(image, 3, 3));

    copyUpsideDown(0, 1);
    ExpectProblem("holds no blit program");

    // An unknown program number under the right tag is no problem; the draw is logged as not
    // executed. The log has to be started before the submission.
    pvntest::StartLog();
    copyUpsideDown(kKestrixBlitFragmentTag, 17);
    EXPECT_EQ(1u, pvntest::TakeLog().notExecuted.size());
}

TEST_F(EnginesTest, AccessesOutsideMemoryAreProblems) {
    // Four rows of 64 pixels, while the clear covers rows 0 to 7, so row 4 is the first outside.
    pvn_memdesc image = Image(4 * kPitch), nowhere = {.gpuaddr = 0x1234'0000'0000};
    struct Case {
        Words state;
        const char* text;
    };
    for (const Case& c : {Case{Target(kRgba8, image), "pixel (0, 4) lies outside"},
                          {Target(kRgba8, nowhere), "no memory at"},
                          {Target(kRgba8 | kGmem, image), "no offset into GMEM"},
                          {Target(0, image), "no format 0"}}) {
        Words clear = Join({c.state, Set(kResolveScissor, {0, Xy(15, 7)}), Resolve(0xF2)});
        Submit(clear);
        ExpectProblem(c.text);

        // Pixel work has to be back on before the next case, which expects a problem from the same
        // kind of clear.
        pvntest::SetPixelWork(false);
        Submit(clear);
        pvntest::SetPixelWork(true);
    }
}

}  // namespace
