/*
 * Sorts texture and sampler parameters by the kind of their value and by who owns them, and
 * converts values between the GL types and the stored form. Both conversions switch on the kind
 * that UlxInfoOfTexParam gives, so a parameter is classified in one place and goes in and out by
 * the same rule. Scalars use the first component only, while a border colour is scaled or kept bit
 * for bit, as the caller's integer mode says.
 */
#include "ulx/object/ulxtexparams.h"

#include <algorithm>
#include <bit>

#include "ulx/util/ulxrounding.h"

using Value = UlxTexParamInfo::Value;
using Owner = UlxTexParamInfo::Owner;

UlxTexParamInfo UlxInfoOfTexParam(GLenum parameter) {
    switch (parameter) {
        case GL_TEXTURE_MAG_FILTER:
        case GL_TEXTURE_MIN_FILTER:
        case GL_TEXTURE_WRAP_S:
        case GL_TEXTURE_WRAP_T:
        case GL_TEXTURE_WRAP_R:
        case GL_TEXTURE_COMPARE_MODE:
        case GL_TEXTURE_COMPARE_FUNC:
        case GL_TEXTURE_SRGB_DECODE_EXT:
            return {Value::Enum, Owner::Sampler};
        case GL_TEXTURE_MIN_LOD:
        case GL_TEXTURE_MAX_LOD:
        case GL_TEXTURE_MAX_ANISOTROPY_EXT:
            return {Value::Float, Owner::Sampler};
        case GL_TEXTURE_BORDER_COLOR:
            return {Value::Color, Owner::Sampler};
        case GL_TEXTURE_BASE_LEVEL:
        case GL_TEXTURE_MAX_LEVEL:
            return {Value::Level, Owner::Texture};
        case GL_TEXTURE_SWIZZLE_R:
        case GL_TEXTURE_SWIZZLE_G:
        case GL_TEXTURE_SWIZZLE_B:
        case GL_TEXTURE_SWIZZLE_A:
        case GL_DEPTH_STENCIL_TEXTURE_MODE:
        case GL_TEXTURE_TILING_EXT:
        case GL_TEXTURE_PROTECTED_EXT:
        case GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN:
            return {Value::Enum, Owner::Texture};
        case GL_TEXTURE_FOVEATED_MIN_PIXEL_DENSITY_TOVN:
            return {Value::Float, Owner::Texture};
        case GL_TEXTURE_IMMUTABLE_LEVELS:
        case GL_TEXTURE_IMMUTABLE_FORMAT:
        case GL_IMAGE_FORMAT_COMPATIBILITY_TYPE:
        case GL_REQUIRED_TEXTURE_IMAGE_UNITS_OES:
        case GL_TEXTURE_FOVEATED_FEATURE_QUERY_TOVN:
        case GL_TEXTURE_FOVEATED_NUM_FOCAL_POINTS_QUERY_TOVN:
            // Has a kind although it can't be set, so that ConvertFromTexParams can answer queries
            // for it.
            return {Value::Enum, Owner::TextureReadOnly};
        default:
            // The kind is None here, for which ConvertToTexParams returns a default value.
            return {};
    }
}

template <class Number>
UlxTexParamsValue ConvertToTexParams(GLenum parameter, const Number* given, u32 count,
                                     UlxColorIntegers integers) {
    constexpr bool kFloat = std::is_floating_point_v<Number>;
    UlxTexParamsValue value;
    switch (UlxInfoOfTexParam(parameter).value) {
        case Value::None:
            break;
        case Value::Enum:
            // A GLint of -1 is stored as 4294967295, and reading it as GLint gives -1 again.
            value.u[0] = kFloat ? UlxTruncate<u32>(*given) : u32(*given);
            break;
        case Value::Level:
            // A float of 1.7 becomes level 2, where the Enum case would cut it to 1.
            value.u[0] = kFloat ? UlxRound<u32>(*given) : u32(*given);
            break;
        case Value::Float:
            value.f[0] = float(*given);
            break;
        case Value::Color:
            // Floats and normalized integers keep the default type, since both are stored as
            // floats.
            if (!kFloat && integers == UlxColorIntegers::Pure) {
                value.type = std::is_signed_v<Number> ? UlxColorType::Sint : UlxColorType::Uint;
            }
            // Components past `count` keep their defaults. A colour has four, so `count` must not
            // be larger.
            for (u32 i = 0; i < count; ++i) {
                if (kFloat || integers == UlxColorIntegers::Pure) {
                    // Keeps the bits, which needs a `Number` of 32 bits.
                    value.u[i] = std::bit_cast<u32>(given[i]);
                } else {
                    // For GLint, 2147483647 becomes 1.0 and 0 stays 0.0. The division is done in
                    // double because a float can't hold that maximum exactly.
                    value.f[i] = float(given[i] / double(std::numeric_limits<Number>::max()));
                }
            }
            break;
    }
    return value;
}

template <class Number>
void ConvertFromTexParams(GLenum parameter, const UlxTexParamsValue& value, UlxColorIntegers integers,
                          Number* answer) {
    // Floats pass through unrounded; for integers, a stored LOD of -1000.0 is answered as -1000.
    const auto rounded = [](double number) {
        if constexpr (std::is_floating_point_v<Number>) {
            return Number(number);
        } else {
            return UlxRound<Number>(number);
        }
    };
    switch (UlxInfoOfTexParam(parameter).value) {
        case Value::None:
            break;
        case Value::Enum:
        case Value::Level:
            *answer = Number(value.u[0]);
            break;
        case Value::Float:
            *answer = rounded(value.f[0]);
            break;
        case Value::Color:
            // `answer` needs room for four numbers here, and for one in the other cases.
            for (u32 i = 0; i < 4; ++i) {
                // The mode of the query decides, not the type stored with the colour.
                const bool asStored = std::is_floating_point_v<Number> || integers == UlxColorIntegers::Pure;
                // For GLint, 1.0 gives exactly 2147483647. In float the product would be
                // 2147483648, which is out of range.
                answer[i] = asStored ? std::bit_cast<Number>(value.u[i])
                                     : rounded(value.f[i] * double(std::numeric_limits<Number>::max()));
            }
            break;
    }
}

// The templates are defined in this source file, so another number type links only if it is
// instantiated here.
#define ULX_CONVERSIONS_OF(Number)                                                               \
    template UlxTexParamsValue ConvertToTexParams(GLenum, const Number*, u32, UlxColorIntegers); \
    template void ConvertFromTexParams(GLenum, const UlxTexParamsValue&, UlxColorIntegers, Number*)
ULX_CONVERSIONS_OF(GLfloat);
ULX_CONVERSIONS_OF(GLint);
ULX_CONVERSIONS_OF(GLuint);
