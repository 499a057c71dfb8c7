/*
 * Checks what UlxFormatUtils answers about two formats at once, or about a format and a region:
 * copies, blits, reading back, and sizes counted in blocks. The first three tests name GL formats
 * and pass them through TestFormatUtils::Resolve to get the UlxFormat that the predicates take.
 * The last three need only a pixel format, as their functions work on sizes. The tests share no
 * state, so each can be changed by itself. In the copy test the text of a case has to follow the
 * order of kGlFormats.
 */
#include <algorithm>

#include "tests/ulx/format/testformatutils.h"
#include "ulx/util/ulxrect.h"

using F = UlxFormatUtils;
using enum UlxInternalFormat;

// What glCopyTexImage2D may make of a read buffer: "RGB=RGB8" is a destination without a size, "+linear" and
// "+srgb" stand for all compressed and palette formats of that kind.
TEST(FormatPairs, CopiesFromEachReadBuffer) {
    // The list is compared as one string, so its names must stand in the order of kGlFormats, with
    // one space between them and the + entries last.
    struct Case {
        UlxInternalFormat read;
        const char* destinations;
    };
    const Case cases[] = {
        {BGRX8,
         "RED=R8 RGB=RGB8 LUMINANCE=LUMINANCE8_EXT LUMINANCE8_EXT RGB8 RG=RG8 R8 RG8 "
         "XRGB=XRGB8 +linear"},
        {RGB8,
         "RED=R8 RGB=RGB8 LUMINANCE=LUMINANCE8_EXT LUMINANCE8_EXT RGB8 RG=RG8 R8 RG8 "
         "XRGB=XRGB8 +linear"},
        {RGBA4,
         "RED=R8 ALPHA=ALPHA8_EXT RGB=RGB565 RGBA=RGBA4 LUMINANCE=LUMINANCE8_EXT "
         "LUMINANCE_ALPHA=LUMINANCE8_ALPHA8_EXT RGBA4 BGRA_EXT=BGRA8_EXT RG=RG8 "
         "XRGB=XRGB1555 ARGB=ARGB4 +linear"},
        {RGB5_A1,
         "RED=R8 ALPHA=ALPHA8_EXT RGB=RGB565 RGBA=RGB5_A1 LUMINANCE=LUMINANCE8_EXT "
         "LUMINANCE_ALPHA=LUMINANCE8_ALPHA8_EXT RGB5_A1 BGRA_EXT=BGRA8_EXT RG=RG8 "
         "XRGB=XRGB1555 ARGB=ARGB1555 +linear"},
        {RGBA8,
         "RED=R8 ALPHA=ALPHA8_EXT RGB=RGB8 RGBA=RGBA8 LUMINANCE=LUMINANCE8_EXT "
         "LUMINANCE_ALPHA=LUMINANCE8_ALPHA8_EXT ALPHA8_EXT LUMINANCE8_EXT "
         "LUMINANCE8_ALPHA8_EXT RGB8 RGBA8 BGRA_EXT=BGRA8_EXT RG=RG8 R8 RG8 XRGB=XRGB8 "
         "ARGB=ARGB8 BGRA8_EXT +linear"},
        {RGB10_A2, "RGB10_EXT RGB10_A2 +linear"},
        {RGBA16_EXT,
         "RED=R16_EXT ALPHA=ALPHA16F_EXT RGB=RGB16_EXT RGBA=RGBA16_EXT LUMINANCE=LUMINANCE16F_EXT "
         "LUMINANCE_ALPHA=LUMINANCE_ALPHA16F_EXT RGB16_EXT RGBA16_EXT RG=RG16_EXT R16_EXT RG16_EXT R16F "
         "RG16F RGBA16F RGB16F ALPHA16F_EXT LUMINANCE16F_EXT LUMINANCE_ALPHA16F_EXT "
         "+linear"},
        {R8, "RED=R8 LUMINANCE=LUMINANCE8_EXT LUMINANCE8_EXT R8 +linear"},
        {R16_EXT, "RED=R16_EXT LUMINANCE=LUMINANCE16F_EXT R16_EXT R16F LUMINANCE16F_EXT +linear"},
        {RG8, "RED=R8 LUMINANCE=LUMINANCE8_EXT LUMINANCE8_EXT RG=RG8 R8 RG8 +linear"},
        {RG16_EXT,
         "RED=R16_EXT LUMINANCE=LUMINANCE16F_EXT RG=RG16_EXT R16_EXT RG16_EXT R16F RG16F LUMINANCE16F_EXT "
         "+linear"},
        {R16F, "RED=R16F LUMINANCE=LUMINANCE16F_EXT R16_EXT R16F LUMINANCE16F_EXT +linear"},
        {R32F, "RED=R32F LUMINANCE=LUMINANCE32F_EXT R32F LUMINANCE32F_EXT +linear"},
        {RG16F,
         "RED=R16F LUMINANCE=LUMINANCE16F_EXT RG=RG16F R16_EXT RG16_EXT R16F RG16F LUMINANCE16F_EXT +linear"},
        {RG32F, "RED=R32F LUMINANCE=LUMINANCE32F_EXT RG=RG32F R32F RG32F LUMINANCE32F_EXT +linear"},
        {R8I, "R8I"},
        {R8UI, "R8UI"},
        {R16I, "R16I"},
        {R16UI, "R16UI"},
        {R32I, "R32I"},
        {R32UI, "R32UI"},
        {RG8I, "R8I RG8I"},
        {RG8UI, "R8UI RG8UI"},
        {RG16I, "R16I RG16I"},
        {RG16UI, "R16UI RG16UI"},
        {RG32I, "R32I RG32I"},
        {RG32UI, "R32UI RG32UI"},
        {RGBA32F,
         "RED=R32F ALPHA=ALPHA32F_EXT RGB=RGB32F RGBA=RGBA32F LUMINANCE=LUMINANCE32F_EXT "
         "LUMINANCE_ALPHA=LUMINANCE_ALPHA32F_EXT RG=RG32F R32F RG32F RGBA32F RGB32F ALPHA32F_EXT "
         "LUMINANCE32F_EXT LUMINANCE_ALPHA32F_EXT +linear"},
        {RGBA16F,
         "RED=R16F ALPHA=ALPHA16F_EXT RGB=RGB16F RGBA=RGBA16F LUMINANCE=LUMINANCE16F_EXT "
         "LUMINANCE_ALPHA=LUMINANCE_ALPHA16F_EXT RGB16_EXT RGBA16_EXT RG=RG16F R16_EXT RG16_EXT R16F RG16F "
         "RGBA16F RGB16F ALPHA16F_EXT LUMINANCE16F_EXT LUMINANCE_ALPHA16F_EXT +linear"},
        {RGB16F,
         "RED=R16F RGB=RGB16F LUMINANCE=LUMINANCE16F_EXT RGB16_EXT RG=RG16F R16_EXT RG16_EXT R16F RG16F "
         "RGB16F LUMINANCE16F_EXT +linear"},
        {R11F_G11F_B10F, "RGB=R11F_G11F_B10F R11F_G11F_B10F +linear"},
        {SRGB8_ALPHA8, "SRGB_EXT=SRGB8 SRGB8 SRGB_ALPHA_EXT=SRGB8_ALPHA8 SRGB8_ALPHA8 SR8_EXT +srgb"},
        {RGB565, "RED=R8 RGB=RGB565 LUMINANCE=LUMINANCE8_EXT RG=RG8 RGB565 XRGB=XRGB8 +linear"},
        {RGBA32UI, "R32UI RG32UI RGBA32UI RGB32UI"},
        {RGBA16UI, "R16UI RG16UI RGBA16UI RGB16UI"},
        {RGBA8UI, "R8UI RG8UI RGBA8UI RGB8UI"},
        {RGBA32I, "R32I RG32I RGBA32I RGB32I"},
        {RGBA16I, "R16I RG16I RGBA16I RGB16I"},
        {RGBA8I, "R8I RG8I RGBA8I RGB8I"},
        {RGB10_A2UI, "RGB10_A2UI"},
        {BGRA8_EXT,
         "RED=R8 ALPHA=ALPHA8_EXT RGB=RGB8 RGBA=RGBA8 LUMINANCE=LUMINANCE8_EXT "
         "LUMINANCE_ALPHA=LUMINANCE8_ALPHA8_EXT ALPHA8_EXT LUMINANCE8_EXT "
         "LUMINANCE8_ALPHA8_EXT RGB8 RGBA8 BGRA_EXT=BGRA8_EXT RG=RG8 R8 RG8 XRGB=XRGB8 "
         "ARGB=ARGB8 BGRA8_EXT +linear"},
    };
    const TestFormatUtils utils;
    for (const Case& c : cases) {
        const UlxFormat read = utils.Resolve(c.read);
        std::string destinations;
        // Index 0 counts linear rows and index 1 sRGB rows, since the bool srgb serves as the
        // index.
        u32 compressed[2] = {}, accepted[2] = {};
        for (const NamedFormat& row : kGlFormats) {
            // The row is taken as the format a client asks for, and may turn into another, sized
            // one. With RGB565 as the read buffer, the row RGB becomes RGB565 and is listed as
            // "RGB=RGB565", while the row RGB565 stays itself and is listed by its name alone.
            // None means that nothing fits, and then CanGlCopyTexImage isn't asked.
            const UlxInternalFormat sized = F::DetermineDstFormatForGlCopyTexImage(&read, row.format);
            // Resolved even when sized is None, because the count of compressed rows reads the
            // pixel format of dst whether or not the copy is accepted.
            const UlxFormat dst = utils.Resolve({.internalFormat = row.format, .sizedInternalFormat = sized});
            const bool copies = sized != None && F::CanGlCopyTexImage(&dst, &read);
            // These rows only raise counters, so a refused one shows up when the two counts are
            // compared and not in the text.
            if (F::IsGlCompressedFormat(nullptr, row.format) || F::IsGlPaletteFormat(row.format)) {
                const bool srgb = UlxPixelInfo(dst.pixelFormat).IsSrgb();
                ++compressed[srgb];
                accepted[srgb] += copies;
            } else if (copies) {
                destinations += (destinations.empty() ? "" : " ") + std::string(row.name);
                if (sized != row.format) destinations += "=" + NameOf(sized);
            }
        }
        // Linear comes first, which fixes the order of the two marks in the expected text.
        for (bool srgb : {false, true}) {
            // A kind without any accepted row leaves no mark. For R8I, whose text is just "R8I", a
            // single accepted linear row would add "+linear" and fail the case.
            if (accepted[srgb] == 0) continue;
            // The mark claims that the whole kind is accepted, so one refused row among the
            // accepted ones has to fail here; the text alone wouldn't show it.
            EXPECT_EQ(compressed[srgb], accepted[srgb]) << NameOf(c.read);
            destinations += srgb ? " +srgb" : " +linear";
        }
        EXPECT_EQ(c.destinations, destinations) << "from " << NameOf(c.read);
    }
}

TEST(FormatPairs, Blits) {
    // plain is the answer when the last argument is 0, converting the answer when it is 1.
    struct Case {
        UlxInternalFormat src, dst;
        bool plain, converting;
    };
    const TestFormatUtils utils;
    // With 0, another channel order passes but RGBA8 to RGB8 doesn't; with 1 it does. Neither
    // value lets integer colours change their sign or meet normalized ones. Depth-stencil formats
    // have to be the same on both sides, and YUV_32 is refused as a destination even from itself.
    for (const Case& c : {
             Case{RGBA8, RGBA8, true, true},
             {RGBA8, BGRA8_EXT, true, true},
             {BGRX8, RGBA8, true, true},
             {RGBA8, RGB8, false, true},
             {RGBA16F, RGB565, false, true},
             {RGBA8UI, RGBA8I, false, false},
             {RGBA8, RGBA8UI, false, false},
             {DEPTH24_STENCIL8, DEPTH24_STENCIL8, true, true},
             {DEPTH24_STENCIL8, DEPTH32F_STENCIL8, false, false},
             {RGBA8, YUV_32, false, false},
             {YUV_32, YUV_32, false, false},
         }) {
        const UlxFormat src = utils.Resolve(c.src), dst = utils.Resolve(c.dst);
        EXPECT_EQ(c.plain, F::CanGlBlitFramebuffer(&src, &dst, 0)) << NameOf(c.src) << " " << NameOf(c.dst);
        EXPECT_EQ(c.converting, F::CanGlBlitFramebuffer(&src, &dst, 1))
            << NameOf(c.src) << " " << NameOf(c.dst);
    }
    // Classes are compared for the value 1 only.
    const UlxFormat unsignedColors = utils.Resolve(RGBA8UI), signedColors = utils.Resolve(RGBA8I);
    // The table refuses this same pair for 0 and 1, so the argument is more than a yes or no:
    // treating 2 like 1 would break this.
    EXPECT_TRUE(F::CanGlBlitFramebuffer(&unsignedColors, &signedColors, 2));
}

// All pairs of client format and type in which glReadPixels returns a read buffer.
TEST(FormatPairs, ReadBacks) {
    using P = UlxPixFormat;
    using T = UlxPixType;
    // std::is_permutation compares elements with ==, which a struct has only if it declares it.
    struct Pair {
        P format;
        T type;
        bool operator==(const Pair&) const = default;
    };
    // pairs is the complete answer for the read buffer, in any order.
    struct Case {
        UlxInternalFormat read;
        std::vector<Pair> pairs;
    };
    // Most rows start with one of these three pairs, chosen by the kind of value in the read
    // buffer: normalized, float or unsigned integer. Depth-stencil and YUV buffers go with the
    // first. R32I has signed pairs of its own.
    const Pair rgba8 = {P::RGBA, T::UNSIGNED_BYTE};
    const Pair rgbaFloat = {P::RGBA, T::FLOAT};
    const Pair rgbaUint = {P::RGBA_INTEGER, T::UNSIGNED_INT};
    const std::vector<Pair> yuv = {rgba8, {P::YUV_8BE5, T::UNSIGNED_BYTE}, {P::YUV_8BE6, T::UNSIGNED_BYTE}};
    const Case cases[] = {
        {RGBA8, {rgba8}},
        {SRGB8_ALPHA8, {rgba8}},
        {BGRX8, {rgba8}},
        {BGRA8_EXT, {rgba8, {P::BGRA_EXT, T::UNSIGNED_BYTE}}},
        {RGB8, {rgba8, {P::RGB, T::UNSIGNED_BYTE}}},
        {RGB565, {rgba8, {P::RGB, T::UNSIGNED_SHORT_5_6_5}}},
        {RGB5_A1, {rgba8, {P::RGBA, T::UNSIGNED_SHORT_5_5_5_1}}},
        {RGB10_A2, {rgba8, {P::RGBA, T::UNSIGNED_INT_2_10_10_10_REV}}},
        {R16_EXT, {rgba8, {P::RED, T::UNSIGNED_SHORT}, {P::RGBA, T::UNSIGNED_SHORT}}},
        {RGBA8_SNORM, {rgba8, {P::RGBA, T::BYTE}}},
        {RGBA16F, {rgbaFloat, {P::RGBA, T::HALF_FLOAT}}},
        {ALPHA16F_EXT, {rgbaFloat, {P::ALPHA, T::HALF_FLOAT_OES}}},
        {RGBA32F, {rgbaFloat}},
        {R11F_G11F_B10F, {rgbaFloat, {P::RGB, T::UNSIGNED_INT_10F_11F_11F_REV}}},
        {RGBA8UI, {rgbaUint, {P::RGBA_INTEGER, T::UNSIGNED_BYTE}}},
        {R32I, {{P::RGBA_INTEGER, T::INT}, {P::RED_INTEGER, T::INT}}},
        {RGB10_A2UI, {rgbaUint, {P::RGBA_INTEGER, T::UNSIGNED_INT_2_10_10_10_REV}}},
        {DEPTH24_STENCIL8, {rgba8, {P::DEPTH_STENCIL, T::UNSIGNED_INT_24_8}}},
        {YUV_25, yuv},
        {YUV_32, yuv},
    };
    std::vector<P> formats = ClientFormats();
    // A format that stands in the list twice would be accepted twice and make the lengths differ
    // below, so these two must not be in ClientFormats() as well.
    formats.insert(formats.end(), {P::YUV_8BE5, P::YUV_8BE6});
    const TestFormatUtils utils;
    for (const Case& c : cases) {
        const UlxFormat read = utils.Resolve(c.read);
        std::vector<Pair> accepted;
        // The full product of formats and types is tried, so a pair accepted by mistake fails the
        // case just like a missing one.
        for (P format : formats) {
            for (T type : ClientTypes()) {
                if (F::CanGlReadPixels(format, type, &read)) accepted.push_back({format, type});
            }
        }
        // The form with four iterators compares the lengths too. With only three, a longer
        // accepted list would be read just as far as the expected one goes.
        EXPECT_TRUE(std::is_permutation(c.pairs.begin(), c.pairs.end(), accepted.begin(), accepted.end()))
            << NameOf(c.read) << " has " << accepted.size();
    }
}

TEST(FormatPairs, RegionsInBlocks) {
    const UlxFormat astc = {.pixelFormat = ZEB_PIXELFORMAT_ASTC_4X4_UNORM};
    const UlxRect pixels = {5, 5, 5, 5};
    UlxRect blocks;
    // The first two numbers are rounded down, 5 / 4 = 1, and the last two up, 5 / 4 to 2, so a
    // block that is touched only in part still counts.
    F::CompressedRect(&astc, &pixels, &blocks);
    EXPECT_EQ((UlxRect{1, 1, 2, 2}), blocks);

    // The cast makes this -2, but the division has to treat it as unsigned: 4294967294 / 4 rounded
    // up is 0x40000000. Adding 3 before dividing would wrap to 1 in 32 bits and give 0.
    const UlxBox huge = {0, 0, 0, i32(0xFFFFFFFE), 1, 4};
    UlxBox box;
    F::CompressedBox(&astc, &huge, &box);
    EXPECT_EQ((UlxBox{0, 0, 0, 0x40000000, 1, 4}), box);
    const UlxFormat astc3d = {.pixelFormat = ZEB_PIXELFORMAT_ASTC_3X3X3_UNORM};
    F::CompressedBox(&astc3d, &huge, &box);
    // Blocks of this format are 3 deep, so 4 slices take 2 of them. With the 4x4 format above, the
    // depth stayed 4.
    EXPECT_EQ(2, box.z1);

    // 5 by 5 pixels take 2 by 2 blocks of 16 bytes, which is 64 bytes; three blocks are too few.
    EXPECT_TRUE(F::IsGlCompressedBufferSizeValid(&astc, 4 * 16, 5, 5, 1));
    EXPECT_FALSE(F::IsGlCompressedBufferSizeValid(&astc, 3 * 16, 5, 5, 1));
    // 2^16 by 2^16 blocks of 16 bytes: a size of 0 in 32 bits.
    EXPECT_FALSE(F::IsGlCompressedBufferSizeValid(&astc, 0, 1 << 18, 1 << 18, 1));
}

TEST(FormatPairs, CopiesBetweenTexelsAndBlocks) {
    // extent is both the width and the height of the source region, and expected both of the
    // result.
    struct Case {
        _ZEBPIXELFORMAT src, dst;
        u32 extent, expected;
    };
    for (const Case& c : {
             // The extent is divided by the block size of the source, rounded up, and multiplied
             // by that of the destination. A texel format counts as blocks of 1: 4 texels become 4
             // blocks, or 16 pixels, of ETC2. From ASTC 4x4 to 8x8, 8 pixels are 2 blocks, which
             // cover 16.
             Case{ZEB_PIXELFORMAT_R16G16B16A16_UINT, ZEB_PIXELFORMAT_ETC2_RGB8, 4, 16},
             {ZEB_PIXELFORMAT_ETC2_RGB8, ZEB_PIXELFORMAT_R16G16B16A16_UINT, 16, 4},
             {ZEB_PIXELFORMAT_ETC2_RGB8, ZEB_PIXELFORMAT_ATC_RGB, 16, 16},
             {ZEB_PIXELFORMAT_ETC2_RGB8, ZEB_PIXELFORMAT_R16G16B16A16_UINT, 2, 1},  // a small level
             {ZEB_PIXELFORMAT_ASTC_4X4_UNORM, ZEB_PIXELFORMAT_ASTC_8X8_UNORM, 8, 16},
         }) {
        const UlxFormat src = {.pixelFormat = c.src}, dst = {.pixelFormat = c.dst};
        u32 width = 0, height = 0, depth = 0;
        F::GetDstCopySizeForStraightImageCopy(&src, &dst, c.extent, c.extent, 1, &width, &height, &depth);
        EXPECT_EQ(c.expected, width);
        EXPECT_EQ(c.expected, height);
        // Blocks that are only wide and high leave the depth alone.
        EXPECT_EQ(1u, depth);
    }
}

TEST(FormatPairs, ChromaPlanes) {
    struct Case {
        _ZEBPIXELFORMAT format;
        UlxImageSize chroma;
    };
    for (const Case& c : {
             // For 7 by 5 pixels, a halved width is rounded down to 3 but a halved height up to 3.
             // NV11 quarters the width, 7 / 4 = 1, and keeps the height. The element size follows
             // from the format, as P010 turns the 1 passed in into 4. A format without a chroma
             // plane gets its size back unchanged.
             Case{ZEB_PIXELFORMAT_NV12, {3, 3, 2}},
             {ZEB_PIXELFORMAT_P010, {3, 3, 4}},
             {ZEB_PIXELFORMAT_YUV_616, {3, 3, 1}},
             {ZEB_PIXELFORMAT_YUV_654, {3, 3, 8}},
             {ZEB_PIXELFORMAT_YUV_504, {3, 5, 2}},
             {ZEB_PIXELFORMAT_NV11, {1, 5, 2}},
             {ZEB_PIXELFORMAT_R8G8B8A8_UNORM, {7, 5, 1}},
         }) {
        const UlxImageSize chroma = F::GetPlaneAdjustedImageSize(c.format, 1, {7, 5, 1});
        EXPECT_EQ(c.chroma.width, chroma.width);
        EXPECT_EQ(c.chroma.height, chroma.height);
        EXPECT_EQ(c.chroma.bytesPerElement, chroma.bytesPerElement);
        // Plane 0 keeps the full width for each of these formats.
        EXPECT_EQ(7u, F::GetPlaneAdjustedImageSize(c.format, 0, {7, 5, 1}).width);
    }
}
