/*
 * Format descriptions go in as client format, client type and internal format, and come out as
 * sized formats and hardware pixel formats; the tests follow that chain forwards, backwards and
 * plane by plane. Later tests ask which uses a format allows under a settings object. Switches
 * turned off there stay off for the following checks, so the order of statements counts. Sweeps
 * over whole enumerant ranges also compare a total, so that a loop that skips too much, or a table
 * that gains a row, is noticed.
 */
#include "tests/ulx/format/testformatutils.h"
#include "ulx/device/ulxsettings.h"

using F = UlxFormatUtils;
using P = UlxPixFormat;
using T = UlxPixType;
using enum UlxInternalFormat;

TEST(Formats, RequestsAreResolved) {
    struct Case {
        UlxFormatDesc desc;
        UlxFormat expected;
    };
    // The first three members of a description are client format, client type and internal format.
    // RGBA with bytes resolves to the sized format RGBA8, but a fourth member of RGB565 takes its
    // place: the pixel format follows to R5G6B5 while internalFormat stays RGBA. The final flag
    // turns R4G4B4A4 into A4B4G4R4. Members left out of an expectation keep their defaults, as in
    // the row for 0x8DBB, which has to come through in both internal formats.
    const Case cases[] = {
        {{P::RGBA, T::UNSIGNED_SHORT_4_4_4_4}, {RGBA4, RGBA4, ZEB_PIXELFORMAT_R4G4B4A4_UNORM}},
        {{P::RGBA, T::UNSIGNED_SHORT_4_4_4_4, None, None, true},
         {RGBA4, RGBA4, ZEB_PIXELFORMAT_A4B4G4R4_UNORM}},
        {{P::RGBA, T::UNSIGNED_BYTE, RGBA}, {RGBA, RGBA8, ZEB_PIXELFORMAT_R8G8B8A8_UNORM}},
        {{P::RGBA, T::UNSIGNED_BYTE, RGBA, RGB565}, {RGBA, RGB565, ZEB_PIXELFORMAT_R5G6B5_UNORM}},
        {{P::None, T::None, RGB8}, {RGB8, RGB8, ZEB_PIXELFORMAT_R8G8B8X8_UNORM}},
        {{P::ALPHA, T::HALF_FLOAT, ALPHA}, {ALPHA, None, ZEB_PIXELFORMAT_NONE}},
        {{P::None, T::None, UlxInternalFormat(0x8DBB)},
         {UlxInternalFormat(0x8DBB), UlxInternalFormat(0x8DBB)}},
        {{}, {}},
    };
    const TestFormatUtils utils;
    for (const Case& c : cases) {
        const UlxFormat format = utils.Resolve(c.desc);
        EXPECT_EQ(c.expected.internalFormat, format.internalFormat);
        EXPECT_EQ(c.expected.sizedInternalFormat, format.sizedInternalFormat);
        EXPECT_EQ(c.expected.pixelFormat, format.pixelFormat) << NameOf(c.expected.internalFormat);
    }
}

// Client data keeps its size in the format that holds it unconverted, and applications can read it back so.
TEST(Formats, ClientDataHasItsOwnFormat) {
    // Counts the pairs that have a format of their own. Pairs without one are skipped, so without
    // this total the test would also pass if the lookup returned None throughout.
    u32 pairs = 0;
    for (P format : ClientFormats()) {
        for (T type : ClientTypes()) {
            const UlxInternalFormat own = F::DetermineInternalFormat(None, format, type);
            if (own == None) continue;
            ++pairs;
            // The stride of a packed type covers the whole pixel: UNSIGNED_SHORT_4_4_4_4 takes 2
            // bytes for all four components and must not be multiplied. For other types it covers
            // one component, so RGBA with UNSIGNED_BYTE makes 1 * 4 = 4 bytes.
            const bool isPacked = F::UlxPixTypeToNumComponents(type) > 1;
            EXPECT_EQ(F::UlxPixTypeToStride(type) * (isPacked ? 1 : F::UlxPixFormatToNumComponents(format)),
                      UlxElementSize(F::UlxInternalFormatToZebPixFormat(own)))
                << NameOf(own);
        }
    }
    EXPECT_EQ(105u, pairs);
}

TEST(Formats, ClientDataOfSpecialInternalFormats) {
    struct Case {
        UlxInternalFormat internalFormat;
        P format;
        T type;
        UlxInternalFormat expected;
    };
    // The internal format steers the choice where the client data alone would be ambiguous. RGB
    // bytes stay SRGB8 for an SRGB8 texture, while RGBA bytes for the same texture become RGBA8.
    // For YUV_32 the client format can even move the result to YUV_36. None means that the
    // combination has no format, as for RGB bytes with YUV_32.
    for (const Case& c : {
             Case{SRGB8, P::RGB, T::UNSIGNED_BYTE, SRGB8},
             {SRGB8, P::RGBA, T::UNSIGNED_BYTE, RGBA8},
             {RGB8, P::RGB, T::UNSIGNED_BYTE, RGB8},
             {COMPRESSED_RGB8_ETC2, P::RGB, T::UNSIGNED_BYTE, COMPRESSED_RGB8_ETC2},
             {PALETTE8_RGBA8_OES, P::RGBA, T::UNSIGNED_BYTE, RGBA4},
             {PALETTE4_RGB5_A1_OES, P::None, T::UNSIGNED_BYTE, RGB5_A1},
             {YUV_32, P::RGBA, T::UNSIGNED_BYTE, RGBA8},
             {YUV_32, P::YUV_8BE5, T::UNSIGNED_BYTE, YUV_32},
             {YUV_32, P::YUV_8BE6, T::UNSIGNED_BYTE, YUV_36},
             {YUV_32, P::RGB, T::UNSIGNED_BYTE, None},
             {RGBA, P::RGBA_INTEGER, T::FLOAT, None},
         }) {
        EXPECT_EQ(c.expected, F::DetermineInternalFormat(c.internalFormat, c.format, c.type));
    }
}

// Surfaces from outside get an internal format that leads back to their pixel format, or to what is stored
// for it.
TEST(Formats, SurfacesFindTheirWayBack) {
    const TestFormatUtils utils;
    u32 surfaces = 0;
    for (u32 value = 1; value <= ZEB_PIXELFORMAT_YUV_665; ++value) {
        const _ZEBPIXELFORMAT format = _ZEBPIXELFORMAT(value);
        const UlxInternalFormat internalFormat = F::ZebPixFormatToUlxInternalFormat(format);
        // YUV_665 maps to YUV_30 and is left out of the round trip and of the count; its mapping
        // is checked by itself below.
        if (internalFormat == None || format == ZEB_PIXELFORMAT_YUV_665) continue;
        ++surfaces;
        const _ZEBPIXELFORMAT plain = F::UlxInternalFormatToZebPixFormat(internalFormat);
        // Equality with the plain format is not enough, because a GPU may store another format in
        // its place. HwAdjustInternalFormat of the test class supplies that stored format.
        EXPECT_TRUE(format == plain || format == utils.HwAdjustInternalFormat(plain)) << value;
    }
    EXPECT_EQ(84u, surfaces);
    EXPECT_EQ(RGB565, F::ZebPixFormatToUlxInternalFormat(ZEB_PIXELFORMAT_R5G6B5_UNORM));
    EXPECT_EQ(RGBA8, F::ZebPixFormatToUlxInternalFormat(ZEB_PIXELFORMAT_R8G8B8A8_UNORM));
    EXPECT_EQ(YUV_30, F::ZebPixFormatToUlxInternalFormat(ZEB_PIXELFORMAT_YUV_665));
    EXPECT_EQ(None, F::ZebPixFormatToUlxInternalFormat(ZEB_PIXELFORMAT_ZTF1));
}

TEST(Formats, DepthAndStencilPlanes) {
    const TestFormatUtils utils;
    const UlxFormat both = utils.Resolve(DEPTH32F_STENCIL8);
    UlxFormat plane;
    // Plane 0 is depth and plane 1 is stencil. The split depends on
    // HwHasSeparateDepthStencilPlane, which the test class affirms for the planar D32 and S8
    // format alone.
    utils.GetPlaneFormat(&both, 0, &plane);
    EXPECT_EQ(ZEB_PIXELFORMAT_D32_FLOAT, plane.pixelFormat);
    utils.GetPlaneFormat(&both, 1, &plane);
    EXPECT_EQ(ZEB_PIXELFORMAT_S8_UINT, plane.pixelFormat);
    const UlxFormat color = utils.Resolve(RGBA8);
    // A color format has no second plane, so asking for plane 1 gives back the whole format. As
    // plane still holds the stencil format at this point, the call has to overwrite it.
    utils.GetPlaneFormat(&color, 1, &plane);
    EXPECT_EQ(color, plane);
}

TEST(Formats, SampleCounts) {
    const TestFormatUtils utils;
    const UlxFormat color = utils.Resolve(RGBA8), integer = utils.Resolve(R8UI);
    i32 samples[2] = {};
    // The hardware hook reports three sample counts but fills in the first entry alone, so
    // samples[1] says nothing here.
    EXPECT_EQ(3u, utils.GetMsaaSamplesSupported(&color, 2, samples));
    EXPECT_EQ(4, samples[0]);
    // A capacity of zero asks for the number of entries, and the null pointer must not be written
    // to.
    EXPECT_EQ(1u, utils.GetMsaaSamplesSupported(&integer, 0, nullptr));
    EXPECT_EQ(1u, utils.GetMsaaSamplesSupported(&integer, 2, samples));
    // The array still held 4 from the color format, so a 1 shows that the fallback for a format
    // without multisampling was really written.
    EXPECT_EQ(1, samples[0]);
}

TEST(Formats, VertexComponents) {
    bool isInteger;
    // Three shorts with the second argument false stay integers and need an _INTEGER format. Half
    // floats are no integers, whatever that argument says.
    EXPECT_EQ(P::RGB_INTEGER, F::NumComponentsToUlxPixFormat(3, false, T::SHORT, &isInteger));
    EXPECT_TRUE(isInteger);
    EXPECT_EQ(P::RGBA, F::NumComponentsToUlxPixFormat(4, false, T::HALF_FLOAT_OES, &isInteger));
    EXPECT_FALSE(isInteger);
    // There is no format for five components. The flag was false after the previous call, so the
    // true expected here is written by this one.
    EXPECT_EQ(P::None, F::NumComponentsToUlxPixFormat(5, false, T::FLOAT, &isInteger));
    EXPECT_TRUE(isInteger);
}

// Features that are off take their formats with them.
TEST(Formats, UsesFollowTheSettings) {
    UlxSettings settings;
    EXPECT_TRUE(F::IsGlColorRenderableFormat(&settings, RGBA32F, None));
    // RGBA32F depends on this switch, while RGBA16F remains renderable through the half float
    // switch until that is turned off too.
    settings.glExtExtColorBufferFloat = false;
    EXPECT_FALSE(F::IsGlColorRenderableFormat(&settings, RGBA32F, None));
    EXPECT_TRUE(F::IsGlColorRenderableFormat(&settings, RGBA16F, None));
    settings.glExtExtColorBufferHalfFloat = false;
    EXPECT_FALSE(F::IsGlColorRenderableFormat(&settings, RGBA16F, None));
    // Without settings no feature counts as turned off, so RGBA16F is renderable again although
    // the object above now excludes it.
    EXPECT_TRUE(F::IsGlColorRenderableFormat(nullptr, RGBA16F, None));

    // For an unsized internal format the last argument is the sized format behind it, and that one
    // can decide: RGBA passes with RGBA8 or RGBA16F but not with RGBA32F.
    EXPECT_TRUE(F::IsGlColorRenderableFormat(nullptr, RGBA, RGBA8));
    EXPECT_TRUE(F::IsGlColorRenderableFormat(nullptr, RGBA, RGBA16F));
    EXPECT_FALSE(F::IsGlColorRenderableFormat(&settings, RGB, RGB16F));
    EXPECT_FALSE(F::IsGlColorRenderableFormat(nullptr, RGBA, RGBA32F));
    EXPECT_FALSE(F::IsGlColorRenderableFormat(nullptr, RGB, RGB16_EXT));

    // Both color buffer switches are off by now, which shows that filtering R32F does not depend
    // on rendering to it.
    EXPECT_TRUE(F::IsGlFilterableFormat(&settings, R32F));
    settings.floatLinearFiltering = false;
    EXPECT_FALSE(F::IsGlFilterableFormat(&settings, R32F));

    // This switch governs the two-dimensional 4x4 blocks; the 3x3x3 blocks have to stay available
    // without it.
    settings.astcLdrSupport = false;
    EXPECT_FALSE(F::IsGlCompressedFormat(&settings, COMPRESSED_RGBA_ASTC_4x4_KHR));
    EXPECT_TRUE(F::IsGlCompressedFormat(&settings, COMPRESSED_RGBA_ASTC_3x3x3_OES));

    // Without float buffers 38 of the 45 renderbuffer formats remain.
    u32 all = 0, withoutFloats = 0;
    for (const NamedFormat& row : kGlFormats) {
        // The format is put together by hand instead of through Resolve, so the pixel format comes
        // straight from the table with no hardware adjustment.
        const UlxFormat format = {row.format, row.format, F::UlxInternalFormatToZebPixFormat(row.format)};
        // The bool adds 0 or 1. Turning the switches off has to remove 45 - 38 = 7 formats.
        all += F::IsGlRenderbufferFormat(nullptr, &format);
        withoutFloats += F::IsGlRenderbufferFormat(&settings, &format);
    }
    EXPECT_EQ(45u, all);
    EXPECT_EQ(38u, withoutFloats);
}

TEST(Formats, TexImageCombinations) {
    using D = UlxDimensionType;
    struct Case {
        UlxInternalFormat internalFormat;
        P format;
        T type;
        D dimension;
        bool image, subImage;
    };
    // The last two columns differ where an update accepts data that a definition refuses, as for
    // BGRA8_EXT with RGBA bytes. The depth rows show that the dimension matters as well:
    // DEPTH_COMPONENT is refused for 2D arrays while DEPTH_COMPONENT16 is accepted there, though
    // not for 3D textures. Unsized RGBA takes HALF_FLOAT_OES but not HALF_FLOAT, so the two half
    // float enumerants can't be exchanged.
    const Case cases[] = {
        {RED, P::RED, T::UNSIGNED_BYTE, D::Tex2D, false, false},
        {R8, P::RED, T::UNSIGNED_BYTE, D::Tex2D, true, true},
        {RGB5_A1, P::RGBA, T::UNSIGNED_INT_2_10_10_10_REV, D::Tex2D, true, true},
        {RGBA4, P::RGBA, T::UNSIGNED_INT_2_10_10_10_REV, D::Tex2D, false, false},
        {BGRA8_EXT, P::RGBA, T::UNSIGNED_BYTE, D::Tex2D, false, true},
        {DEPTH_COMPONENT, P::DEPTH_COMPONENT, T::UNSIGNED_INT, D::Tex2D, true, true},
        {DEPTH_COMPONENT, P::DEPTH_COMPONENT, T::UNSIGNED_INT, D::CubeMap, true, true},
        {DEPTH_COMPONENT, P::DEPTH_COMPONENT, T::UNSIGNED_INT, D::Tex2DArray, false, false},
        {DEPTH_COMPONENT, P::DEPTH_COMPONENT, T::FLOAT, D::Tex2D, false, false},
        {DEPTH_COMPONENT16, P::DEPTH_COMPONENT, T::UNSIGNED_SHORT, D::Tex3D, false, false},
        {DEPTH_COMPONENT16, P::DEPTH_COMPONENT, T::UNSIGNED_SHORT, D::Tex2DArray, true, true},
        {RGBA, P::RGBA, T::HALF_FLOAT_OES, D::Tex2D, true, true},
        {RGBA, P::RGBA, T::HALF_FLOAT, D::Tex2D, false, false},
        {RGBA, P::RGB, T::UNSIGNED_BYTE, D::Tex2D, false, false},
        {RGB9_E5, P::RGB, T::HALF_FLOAT, D::Tex2D, true, true},
        {ETC1_RGB8_OES, P::RGB, T::UNSIGNED_BYTE, D::Tex2D, false, false},
    };
    const TestFormatUtils utils;
    const UlxSettings settings;
    for (const Case& c : cases) {
        const UlxFormat format = utils.Resolve({c.format, c.type, c.internalFormat});
        // Both calls use the same resolved format and differ in the sixth argument: false defines
        // an image, true updates a part of one.
        EXPECT_EQ(c.image, F::IsGlTextureFormatCombinationValid(&settings, &format, c.dimension, c.format,
                                                                c.type, false, false))
            << NameOf(c.internalFormat);
        EXPECT_EQ(c.subImage, F::IsGlTextureFormatCombinationValid(&settings, &format, c.dimension, c.format,
                                                                   c.type, true, false))
            << NameOf(c.internalFormat);
    }
    // With the last argument true, a sized format passes without any client format or type, while
    // unsized RGBA is refused even with matching client data.
    const UlxFormat half = utils.Resolve(RGBA16F), unsized = utils.Resolve({P::RGBA, T::UNSIGNED_BYTE, RGBA});
    EXPECT_TRUE(
        F::IsGlTextureFormatCombinationValid(&settings, &half, D::Tex2D, P::None, T::None, false, true));
    EXPECT_FALSE(F::IsGlTextureFormatCombinationValid(&settings, &unsized, D::Tex2D, P::RGBA,
                                                      T::UNSIGNED_BYTE, false, true));
}
