/*
 * Checks where macrotiled pixels lie in memory, and the CPU copies that tile and untile them. The
 * places are first compared with known ones, then each layout is shown to use every element of its
 * plane once. The copies run on images with random contents; the same copy is made on the twins
 * one sample at a time, through GenTiledRowCol and the color conversions, and has to give the same
 * bytes. A copy may also be refused, and the test of the conversions fixes which ones are.
 */
#include "blt/pelk/pelkbltmacrotile.h"

#include <cstring>

#include "blt/bltformat.h"
#include "blt/bltpixel.h"
#include "blt/bltrects.h"
#include "tests/blt/pelk/enginetest.h"

namespace {

// Has no address, as only places are computed. All planes get the same pitch, so that the chroma
// of video has one too.
BltSurface Tiled(_ZEBPIXELFORMAT format, u32 samples, u32 pitch) {
    BltSurface surface = {.numSamples = samples, .format = format, .tileMode = UlxTileMode::MacroTiled};
    for (BltSurfacePlane& plane : surface.plane) plane.pitch = pitch;
    return surface;
}

}  // namespace

TEST(MacroTiles, KnownPlaces) {
    // `column` counts elements, not bytes: the 67 of the first R8G8B8A8 case is byte 268 of its
    // row. The BC1 case expects x and y back unchanged.
    struct Case {
        _ZEBPIXELFORMAT format;
        u32 samples, pitch, x, y, row, column;
    };
    constexpr Case kCases[] = {
        {FORMAT(R8_UNORM), 1, 2048, 1, 0, 0, 1},
        {FORMAT(R8_UNORM), 1, 2048, 0, 1, 0, 2},
        {FORMAT(R8_UNORM), 1, 2048, 40, 7, 0, 1962},
        {FORMAT(R8_UNORM), 1, 2048, 100, 33, 37, 1298},
        {FORMAT(B5G6R5_UNORM), 1, 2048, 40, 7, 0, 170},
        {FORMAT(B5G6R5_UNORM), 1, 2048, 70, 17, 21, 278},
        {FORMAT(R8G8B8A8_UNORM), 1, 4096, 17, 5, 0, 67},
        {FORMAT(R8G8B8A8_UNORM), 1, 4096, 32, 8, 0, 576},
        {FORMAT(R8G8B8A8_UNORM), 1, 4096, 70, 17, 19, 22},
        {FORMAT(R8G8B8A8_UNORM), 1, 1792, 70, 17, 18, 150},  // no bank bit is flipped
        {FORMAT(R16G16B16A16_FLOAT), 1, 8192, 17, 5, 0, 899},
        {FORMAT(R32G32B32A32_FLOAT), 1, 16384, 17, 5, 0, 355},
        {FORMAT(D32_FLOAT_S8X24_UINT), 4, 16384, 17, 5, 0, 355},
        {FORMAT(R32G32B32A32_FLOAT), 2, 32768, 17, 5, 0, 291},
        {FORMAT(R32G32B32A32_FLOAT), 4, 65536, 17, 5, 0, 275},
        {FORMAT(BC1_TYPELESS), 1, 512, 1, 1, 1, 1},
    };
    for (const Case& c : kCases) {
        // Takes y before x, the other way round than the cases list them.
        const BltPixelPlace place = PelkTiledPlace(Tiled(c.format, c.samples, c.pitch), 14, c.y, c.x);
        EXPECT_EQ(std::pair(c.row, c.column), std::pair(place.row, place.column))
            << c.format << ": " << c.x << ", " << c.y;
    }
    // Video has a second place for its chroma, beside that of the luma.
    const BltPixelPlace video = PelkTiledPlace(Tiled(FORMAT(NV12), 1, 2048), 14, 33, 100);
    EXPECT_EQ(std::pair(1u, 772u), std::pair(video.chromaRow, video.chromaColumn));
}

TEST(MacroTiles, PlanesAreMappedOneToOne) {
    using enum PelkMacroTileLayout::Form;
    for (auto [size, form] : {std::pair{1u, Ordinary},
                              {2, Ordinary},
                              {2, Tall},
                              {4, Ordinary},
                              {8, Ordinary},
                              {16, Ordinary},
                              {32, Ordinary},
                              {64, Ordinary}}) {
        // With no, some and all bank bits flipped.
        for (auto [width, bankBit] :
             {std::pair{192u, 16u}, {128, 15}, {std::max(2048 / size, 64u), 14}, {64, 13}}) {
            // One-byte elements and the tall form of two-byte ones are tested on 128 rows, the
            // others on 64. The third width makes rows of 2048 bytes but has at least 64 elements:
            // 512 for 4 bytes, and 64, not 32, for 64 bytes.
            const u32 height = size == 1 || form == Tall ? 128 : 64;
            const PelkMacroTileLayout layout(width * size, size, bankBit, form);
            // There are as many counters as pixels, so if none is left at zero, each was hit
            // exactly once. An offset past the plane makes at() throw.
            std::vector<u8> taken(width * height);
            BltForEachPixel({0, 0, i32(width), i32(height)},
                            [&](u32 y, u32 x) { ++taken.at(layout.Offset(x, y) / size); });
            EXPECT_EQ(nullptr, std::memchr(taken.data(), 0, taken.size()))
                << size << " bytes, width " << width;
        }
    }
}

class TilingCopies : public EngineTest {
protected:
    // Only the last one has a bottom-up image, the tiled source, so the destination is top-down in
    // all three.
    enum Way { Tile, Untile, UntileFlipped };

    // Returns whether the kernels took the copy, which then has to equal that of single pixels.
    bool Check(Way way, _ZEBPIXELFORMAT from, _ZEBPIXELFORMAT to, u32 samples = 1) {
        // Up to 3 bytes of misalignment, so the kernels can't count on aligned linear rows. The
        // format is left empty here and set below, as either image may be the source.
        const ImageDesc linear = {{}, ImageDesc::Linear, 128, 24, samples, false, u32(Random(0, 3))};
        const ImageDesc tiled = {{}, ImageDesc::Tiled, 128, 24, samples, way == UntileFlipped};
        ImageDesc srcDesc = way == Tile ? linear : tiled, dstDesc = way == Tile ? tiled : linear;
        srcDesc.format = from;
        dstDesc.format = to;
        const auto src = NewImage(srcDesc), dst = NewImage(dstDesc);

        // One that has runs and all four edges, and any other.
        UlxRect srcRects[] = {{Random(1, 30), Random(1, 3), Random(97, 120), Random(13, 15)},
                              RandomRect(tiled)},
                dstRects[2];
        for (u32 i = 0; i < 2; ++i) {
            const UlxRect a = srcRects[i];
            // Moves the rectangle by a random distance that keeps it inside the 128 x 24 pixels,
            // so source and destination mostly differ in their place within a tile.
            const i32 dx = Random(0, 128 - a.right), dy = Random(0, 24 - a.bottom);
            const UlxRect b = dstRects[i] = {a.left + dx, a.top + dy, a.right + dx, a.bottom + dy};
            // From here on in the rows of the source surface, while the loop below goes on with
            // `a`, in rows of the memory. The destination needs no such step, being top-down.
            srcRects[i] = BltRectInMemory(a, src->gpu);
            BltForEachPixel(a, [&](u32 y, u32 x) {
                // The first row goes to the last: with a.top = 2 and b from 5 to 17, row 2 lands
                // in row 16 and row 3 in row 15.
                const u32 row = way == UntileFlipped ? b.bottom - 1 - (y - a.top) : y + dy;
                for (u32 sample = 0; sample < samples; ++sample) {
                    UlxColor color;
                    // Reads and writes the twins alone, so what is expected doesn't depend on the
                    // kernels.
                    BltConvertFrom(src->twin, blt->GenTiledRowCol(src->twin, y, x, sample), from == to,
                                   &color);
                    BltConvertTo(color, {}, dst->twin, blt->GenTiledRowCol(dst->twin, row, x + dx, sample),
                                 from == to);
                }
            });
        }

        BltExecSwCopy copy = {{.options = {.flipY = way == UntileFlipped},
                               .srcSurface = &src->gpu,
                               .dstSurface = &dst->gpu,
                               .srcRects = srcRects,
                               .dstRects = dstRects}};
        // Works on the images' memory at once, without the stream.
        const BltStatus status = way == Tile ? blt->ExecFastSwCopyLinearInputMacroTiledOutput(copy)
                                             : blt->ExecFastSwCopyMacroTiledInputLinearOutput(copy);
        // The twin has been changed by now but the image perhaps not, so a refused copy must not
        // be compared.
        if (status != BltStatus::Ok) return false;
        // Padding bits are the kernels' to choose.
        EXPECT_TRUE(Matches(*dst, dstRects, from == to ? -1 : 0)) << from << " to " << to << ", way " << way;
        return true;
    }
};

TEST_F(TilingCopies, OfEveryElementSize) {
    for (Way way : {Tile, Untile, UntileFlipped}) {
        // Elements of 1, 2, 4, 8 and 16 bytes. The samples of a pixel add up, so that 2 and 4
        // samples of the last format make 32 and 64 bytes, the remaining sizes of the test above.
        for (_ZEBPIXELFORMAT format : {FORMAT(R8_UNORM), FORMAT(R16_FLOAT), FORMAT(R8G8B8A8_UNORM),
                                       FORMAT(R32G32_UINT), FORMAT(R32G32B32A32_UINT)}) {
            EXPECT_TRUE(Check(way, format, format));
        }
        for (u32 samples : {2, 4})
            EXPECT_TRUE(Check(way, FORMAT(R32G32B32A32_UINT), FORMAT(R32G32B32A32_UINT), samples));
    }
}

TEST_F(TilingCopies, Conversions) {
    struct Case {
        Way way;
        _ZEBPIXELFORMAT from, to;
        bool isTaken = true;
        u32 samples = 1;
    };
    // The last four have to be refused. Near relatives of three of them are taken: A1B5G5R5 can be
    // tiled into R5G5B5A1 but not the reverse, R8G8B8 can be widened as UNORM but not as SNORM,
    // and B5G6R5 can be swapped with one sample but not with two.
    for (const Case& c : {
             Case{Tile, FORMAT(R8G8B8_UNORM), FORMAT(R8G8B8A8_UNORM)},
             {Tile, FORMAT(R8G8B8_UNORM_SRGB), FORMAT(R8G8B8X8_UNORM_SRGB)},
             {Tile, FORMAT(B5G6R5_UNORM), FORMAT(R5G6B5_UNORM)},
             {Tile, FORMAT(A4B4G4R4_UNORM), FORMAT(R4G4B4A4_UNORM)},
             {Tile, FORMAT(A1B5G5R5_UNORM), FORMAT(R5G5B5A1_UNORM)},
             {Tile, FORMAT(B8G8R8A8_UNORM), FORMAT(R8G8B8A8_UNORM)},
             {UntileFlipped, FORMAT(R5G6B5_UNORM), FORMAT(B5G6R5_UNORM)},
             {Untile, FORMAT(R8G8B8A8_UINT), FORMAT(R8G8B8_UINT)},
             {UntileFlipped, FORMAT(R8G8B8X8_UNORM), FORMAT(R8G8B8A8_UNORM)},
             {Untile, FORMAT(R8G8B8X8_SINT), FORMAT(R8G8B8A8_SINT)},
             {Tile, FORMAT(R5G5B5A1_UNORM), FORMAT(A1B5G5R5_UNORM), false},
             {Tile, FORMAT(R8G8B8_SNORM), FORMAT(R8G8B8A8_SNORM), false},
             {Tile, FORMAT(B5G6R5_UNORM), FORMAT(R5G6B5_UNORM), false, 2},
             {Untile, FORMAT(R8G8B8A8_UNORM), FORMAT(R32_FLOAT), false},
         }) {
        // Check compares the pixels of a copy that was taken; here only the decision is left to
        // compare.
        EXPECT_EQ(c.isTaken, Check(c.way, c.from, c.to, c.samples)) << c.from << " to " << c.to;
    }
}
