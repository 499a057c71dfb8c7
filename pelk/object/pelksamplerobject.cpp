/*
 * Turns GL sampler state into the words and the border colour that the texture pipe reads.
 * UpdateRegs builds both from the current state and the device settings. The border colour is
 * stored in many formats at once, because the sampler doesn't know which texture it will be used
 * with. GetBorderColorDesc later copies that record and adapts the copy to one texture, so it
 * relies on an earlier UpdateRegs with the border colour in use.
 */
#include "pelk/object/pelksamplerobject.h"

#include <algorithm>
#include <bit>

#include "pelk/object/pelktextureobject.h"
#include "pelk/packet/pelkfields.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/util/ulxrounding.h"

namespace {

using namespace PelkSamplerDesc;

// The settings may hold filters down, for measurements; 0 doesn't.
bool IsLinear(bool linear, u32 limit) {
    // The limit is a GL filter name, compared by its value: GL_NEAREST is one less than GL_LINEAR,
    // so it holds the filter down and GL_LINEAR lets it through.
    return linear && (limit == 0 || limit >= GL_LINEAR);
}

// Here `anisotropy` is the logarithm, so a ratio of 1 arrives as 0 and gives plain linear
// filtering. A nearest filter stays nearest at any ratio.
u32 UlxTextureFilterToPelkTextureMinMagFilter(const UlxSettings& settings, bool linear, u32 anisotropy) {
    constexpr u32 kNearest = 0, kLinear = 1, kAnisotropic = 2;
    if (!IsLinear(linear, settings.minMagFilterLimit)) return kNearest;
    return anisotropy ? kAnisotropic : kLinear;
}

// The logarithm.
u32 UlxMaxAnisoToPelkMaxAniso(const UlxSettings& settings, float anisotropy) {
    // Ratios of 1, 2, 4, 8 and 16 give 0 to 4, and larger ones stay at 4.
    constexpr u32 kMost = 16;
    if (settings.maxAnisotropyLimit > 0) anisotropy = std::min(anisotropy, settings.maxAnisotropyLimit);
    return UlxLog2(std::min(UlxTruncate<u32>(anisotropy), kMost));
}

// The place in the table is the hardware's code, so the order matters. For an unknown mode the
// search ends at 4, which the remainder turns into 0, the code of GL_REPEAT.
u32 UlxTextureWrapModeToPelkTextureWrapMode(GLenum wrap) {
    constexpr GLenum kModes[] = {GL_REPEAT, GL_CLAMP_TO_EDGE, GL_MIRRORED_REPEAT, GL_CLAMP_TO_BORDER};
    return u32((std::ranges::find(kModes, wrap) - kModes) % std::size(kModes));
}

// With eight fractional bits.
u32 FixedLod(float lod) {
    // A lod of 1.5 becomes 384. GL's default maximum of 1000 would be 256000, so the value is held
    // to the most that the field takes.
    return std::min(UlxTruncate<u32>(lod * 256.0), kMaxLod.Get(~0u));
}

// An integer colour in a narrower type.
template <class Signed, class Unsigned>
u16 Narrow(const UlxColor& color, u32 i) {
    // Signed values keep their sign in all 16 bits: -1 gives 0xFFFF even when narrowed to a byte.
    // A float colour lands in the unsigned branch, and UpdateBorderColorDesc writes over that
    // result.
    return color.type == UlxColorType::Sint ? u16(UlxTruncate<Signed>(color.i[i]))
                                            : UlxTruncate<Unsigned>(color.u[i]);
}

// R8, R8G8, R8G8B8 and R8G8B8A8, unsigned and signed.
bool HasByteIntegers(u32 tpFormat) {
    constexpr u32 kFormats[] = {5, 6, 17, 18, 35, 36, 51, 52};
    return std::ranges::count(kFormats, tpFormat);
}

// The texture pipe looks for the border's alpha where the texels have theirs.
bool HasAlphaInGreen(const UlxFormat& format) {
    return format.pixelFormat == ZEB_PIXELFORMAT_L16A16_FLOAT ||
           format.pixelFormat == ZEB_PIXELFORMAT_L32A32_FLOAT;
}

}  // namespace

void PelkSamplerObject::UpdateRegs(UlxContext* context) {
    const UlxSettings& settings = *context->settings;
    const bool linearMin = minFilter == GL_LINEAR || minFilter == GL_LINEAR_MIPMAP_NEAREST ||
                           minFilter == GL_LINEAR_MIPMAP_LINEAR;
    const bool linearMip = minFilter == GL_NEAREST_MIPMAP_LINEAR || minFilter == GL_LINEAR_MIPMAP_LINEAR;
    const u32 anisotropy = UlxMaxAnisoToPelkMaxAniso(settings, maxAnisotropy);
    regs.filter =
        kLinearMipmaps(IsLinear(linearMip, settings.mipFilterLimit)) |
        kMagFilter(UlxTextureFilterToPelkTextureMinMagFilter(settings, magFilter == GL_LINEAR, anisotropy)) |
        kMinFilter(UlxTextureFilterToPelkTextureMinMagFilter(settings, linearMin, anisotropy)) |
        kWrapS(UlxTextureWrapModeToPelkTextureWrapMode(wrapS)) |
        kWrapT(UlxTextureWrapModeToPelkTextureWrapMode(wrapT)) |
        kWrapR(UlxTextureWrapModeToPelkTextureWrapMode(wrapR)) | kAnisotropy(anisotropy);
    // The GL compare functions are consecutive from GL_NEVER on, so GL_LEQUAL gives 3. Without
    // comparison the field is 0, as for GL_NEVER.
    regs.lod = kCompareFunction(compareMode == GL_COMPARE_REF_TO_TEXTURE ? compareFunction - GL_NEVER : 0) |
               kNoMipmaps(!UsesMipmaps()) | kMaxLod(FixedLod(maxLod)) | kMinLod(FixedLod(minLod));
    // If the border isn't used, the stored colour stays as it was last built.
    if (UsesBorderColor()) UpdateBorderColorDesc();
    dirty = false;
}

void PelkSamplerObject::UpdateBorderColorDesc() {
    PelkRegTpBorderColorDesc desc = {};
    UlxColor color, saturated;
    for (u32 i = 0; i < 4; ++i) {
        // The raw bits keep 32-bit integers exact, whereas the float copy rounds those beyond 24
        // bits.
        desc.raw[i] = borderColor.u[i];
        color.f[i] = borderColor.type == UlxColorType::Sint   ? float(borderColor.i[i])
                     : borderColor.type == UlxColorType::Uint ? float(borderColor.u[i])
                                                              : borderColor.f[i];
        saturated.f[i] = UlxClampToUnit(color.f[i]);
        desc.half[i] = Narrow<i16, u16>(borderColor, i);
    }
    // Integer and float textures of 16 bits share `half`, so a float colour replaces the integers
    // from the loop.
    if (borderColor.type == UlxColorType::Float) {
        UlxFormatUtils::ConvertTo(ZEB_PIXELFORMAT_R16G16B16A16_FLOAT, &color, desc.half);
    }
    const std::pair<_ZEBPIXELFORMAT, void*> copies[] = {
        {ZEB_PIXELFORMAT_R16G16B16A16_UNORM, desc.unorm16},
        {ZEB_PIXELFORMAT_R16G16B16A16_SNORM, desc.snorm16},
        {ZEB_PIXELFORMAT_R5G6B5_UNORM, &desc.rgb565},
        {ZEB_PIXELFORMAT_R5G5B5A1_UNORM, &desc.rgb5a1},
        {ZEB_PIXELFORMAT_R4G4B4A4_UNORM, &desc.rgba4},
        {ZEB_PIXELFORMAT_R8G8B8A8_UNORM, &desc.unorm8},
        {ZEB_PIXELFORMAT_R8G8B8A8_SNORM, &desc.snorm8},
        {ZEB_PIXELFORMAT_R10G10B10A2_UNORM, &desc.rgb10a2},
    };
    for (const auto& [format, place] : copies) UlxFormatUtils::ConvertTo(format, &color, place);
    // In double, since the product needs more bits than a float has: 0.25 gives 4194303.75 before
    // rounding.
    desc.depth24 = UlxRound<u32>(saturated.f[0] * double((1u << 24) - 1));
    UlxFormatUtils::ConvertTo(ZEB_PIXELFORMAT_R16G16B16A16_FLOAT, &saturated, desc.halfClamped);
    borderColorDesc = desc;
}

void PelkSamplerObject::GetBorderColorDesc(const UlxTextureObject* texture, u32 tpFormat,
                                           PelkRegTpBorderColorDesc* result) const {
    *result = borderColorDesc;
    const UlxSubResource* base = texture->buffer ? nullptr : texture->Image(texture->BaseLevel());
    if (base && HasAlphaInGreen(base->format)) {
        // Both formats are float ones, so the 16-bit and 32-bit copies are the ones that matter. A
        // border of (0, 0, 0, 0.7) becomes (0, 0.7, 0, 0.7).
        result->raw[1] = result->raw[3];
        result->half[1] = result->half[3];
    }
    if (!HasByteIntegers(tpFormat) || borderColor.type == UlxColorType::Float) return;
    // Byte textures read the border from `half` too, so the 16-bit integers are replaced by ones
    // narrowed to a byte.
    for (u32 i = 0; i < 4; ++i) result->half[i] = Narrow<i8, u8>(borderColor, i);
    // Stencil is the last byte of such a pixel.
    if (static_cast<const PelkTextureObject*>(texture)->SamplesPackedStencil() ||
        (base && base->format.pixelFormat == ZEB_PIXELFORMAT_X24_S8_UINT)) {
        // A border of (5, 0, 0, 1) becomes (1, 0, 0, 5), which puts the stencil value 5 last.
        std::ranges::reverse(result->half);
    }
}
