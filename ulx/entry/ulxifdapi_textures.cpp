#include <algorithm>
#include <bit>
#include <cstring>

#include "ulx/entry/ulxdispatch.h"
#include "ulx/entry/ulxifdapi.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/util/ulxrounding.h"

namespace {
enum class Kind {
    Integer,
    Enum,
    Float,
    Color,     // four words: floats, or what the integer-valued commands stored
    ReadOnly,  // an integer
};

// The parameters that textures have, in the order of their words.
constexpr struct Parameter {
    GLenum name;
    Kind kind;
    u32 initial;
} kParameters[] = {
    {GL_TEXTURE_BASE_LEVEL, Kind::Integer, 0},
    {GL_TEXTURE_MAX_LEVEL, Kind::Integer, 1000},
    {GL_TEXTURE_COMPARE_FUNC, Kind::Enum, GL_LEQUAL},
    {GL_TEXTURE_COMPARE_MODE, Kind::Enum, GL_NONE},
    {GL_TEXTURE_MAG_FILTER, Kind::Enum, GL_LINEAR},
    {GL_TEXTURE_MIN_FILTER, Kind::Enum, GL_NEAREST_MIPMAP_LINEAR},
    {GL_TEXTURE_SWIZZLE_R, Kind::Enum, GL_RED},
    {GL_TEXTURE_SWIZZLE_G, Kind::Enum, GL_GREEN},
    {GL_TEXTURE_SWIZZLE_B, Kind::Enum, GL_BLUE},
    {GL_TEXTURE_SWIZZLE_A, Kind::Enum, GL_ALPHA},
    {GL_TEXTURE_WRAP_S, Kind::Enum, GL_REPEAT},
    {GL_TEXTURE_WRAP_T, Kind::Enum, GL_REPEAT},
    {GL_TEXTURE_WRAP_R, Kind::Enum, GL_REPEAT},
    {GL_TEXTURE_SRGB_DECODE_EXT, Kind::Enum, 0},
    {GL_TEXTURE_MIN_LOD, Kind::Float, std::bit_cast<u32>(-1000.0f)},
    {GL_TEXTURE_MAX_LOD, Kind::Float, std::bit_cast<u32>(1000.0f)},
    {GL_TEXTURE_MAX_ANISOTROPY_EXT, Kind::Float, 0},
    {GL_TEXTURE_IMMUTABLE_FORMAT, Kind::ReadOnly, 0},
    {GL_TEXTURE_IMMUTABLE_LEVELS, Kind::ReadOnly, 0},
    {GL_TEXTURE_BORDER_COLOR, Kind::Color, 0},  // last, for it has more than one word
};
constexpr u32 kColorWords = 4;
constexpr double kColorScale = 2147483647.0;

// A parameter of the texture in hand; `kind` is Kind::ReadOnly, `words` null for one that there isn't.
struct Place {
    Kind kind = Kind::ReadOnly;
    u32* words = nullptr;
};

template <class Texture>
Place Find(Texture& texture, GLenum name) {
    static_assert(std::tuple_size<Texture>() == std::size(kParameters) - 1 + kColorWords);
    for (u32 i = 0; i < std::size(kParameters); ++i) {
        if (kParameters[i].name == name) return {kParameters[i].kind, &texture[i]};
    }
    return {};
}

void SetNumber(const Place& place, GLfloat value) {
    if (place.kind == Kind::Integer) *place.words = UlxRound<u32>(value);
    if (place.kind == Kind::Enum) *place.words = UlxTruncate<GLint>(value);
    if (place.kind == Kind::Float) *place.words = std::bit_cast<u32>(value);
}
template <class Integer>
void SetNumber(const Place& place, Integer value) {
    if (place.kind == Kind::Integer || place.kind == Kind::Enum) *place.words = value;
    if (place.kind == Kind::Float) *place.words = std::bit_cast<u32>(GLfloat(value));
}

// For the integer-valued commands, whose colours are stored as they are.
template <class Integer>
void SetIntegers(const Place& place, const Integer* values) {
    if (place.kind == Kind::Color) {
        std::copy_n(values, kColorWords, place.words);
    } else {
        SetNumber(place, *values);
    }
}

// Returns whether there is such a parameter.
template <class Integer>
bool GetIntegers(const Place& place, GLenum name, Integer* values) {
    if (name == GL_REQUIRED_TEXTURE_IMAGE_UNITS_OES) {
        *values = 1;
    } else if (!place.words) {
        return false;
    } else if (place.kind == Kind::Color) {
        std::copy_n(place.words, kColorWords, values);
    } else if (place.kind == Kind::Float) {
        *values = UlxTruncate<GLint>(std::bit_cast<GLfloat>(*place.words));
    } else {
        *values = *place.words;
    }
    return true;
}
}  // namespace

UlxIfdApi::Texture UlxIfdApi::DefaultTexture() {
    Texture texture = {};
    for (u32 i = 0; i < std::size(kParameters); ++i) texture[i] = kParameters[i].initial;
    return texture;
}

UlxIfdApi::Texture& UlxIfdApi::TextureOf(GLenum target) {
    return textures[u32(UlxTextureTypeToUlxDimensionType(target)) - u32(UlxDimensionType::Tex2D)];
}

void UlxIfdApi::GlTexStorage2D(UlxDispatch* dispatch, GLenum target, GLsizei levels, GLenum format,
                               GLsizei width, GLsizei height) {
    const Setter api = Set(dispatch);
    Texture& texture = api->TextureOf(target);
    *Find(texture, GL_TEXTURE_IMMUTABLE_FORMAT).words = GL_TRUE;
    *Find(texture, GL_TEXTURE_IMMUTABLE_LEVELS).words = levels;
}
void UlxIfdApi::GlTexStorage3D(UlxDispatch* dispatch, GLenum target, GLsizei levels, GLenum format,
                               GLsizei width, GLsizei height, GLsizei depth) {
    GlTexStorage2D(dispatch, target, levels, format, width, height);
}

void UlxIfdApi::GlTexParameterf(UlxDispatch* dispatch, GLenum target, GLenum name, GLfloat value) {
    SetNumber(Find(Set(dispatch)->TextureOf(target), name), value);
}
void UlxIfdApi::GlTexParameteri(UlxDispatch* dispatch, GLenum target, GLenum name, GLint value) {
    SetNumber(Find(Set(dispatch)->TextureOf(target), name), value);
}
void UlxIfdApi::GlTexParameterfv(UlxDispatch* dispatch, GLenum target, GLenum name, const GLfloat* values) {
    if (!values) return;
    const Setter api = Set(dispatch);
    Place place = Find(api->TextureOf(target), name);
    if (place.kind == Kind::Color) {
        std::memcpy(place.words, values, kColorWords * sizeof(GLfloat));
    } else {
        SetNumber(place, *values);
    }
}
void UlxIfdApi::GlTexParameteriv(UlxDispatch* dispatch, GLenum target, GLenum name, const GLint* values) {
    if (!values) return;
    const Setter api = Set(dispatch);
    Place place = Find(api->TextureOf(target), name);
    if (place.kind == Kind::Color) {
        std::transform(values, values + kColorWords, place.words,
                       [](GLint value) { return std::bit_cast<u32>(GLfloat(value / kColorScale)); });
    } else {
        SetNumber(place, *values);
    }
}
void UlxIfdApi::GlTexParameterIiv(UlxDispatch* dispatch, GLenum target, GLenum name, const GLint* values) {
    if (!values) return;
    SetIntegers(Find(Set(dispatch)->TextureOf(target), name), values);
}
void UlxIfdApi::GlTexParameterIuiv(UlxDispatch* dispatch, GLenum target, GLenum name, const GLuint* values) {
    if (!values) return;
    SetIntegers(Find(Set(dispatch)->TextureOf(target), name), values);
}

void UlxIfdApi::GlGetTexParameterfv(UlxDispatch* dispatch, GLenum target, GLenum name, GLfloat* values) {
    if (!values) return;
    Place place = Find(dispatch->ifdApi->TextureOf(target), name);
    if (place.kind == Kind::Color || place.kind == Kind::Float) {
        std::memcpy(values, place.words, (place.kind == Kind::Color ? kColorWords : 1) * sizeof(GLfloat));
    } else if (GLint value; GetIntegers(place, name, &value)) {
        *values = value;
    }
}
void UlxIfdApi::GlGetTexParameteriv(UlxDispatch* dispatch, GLenum target, GLenum name, GLint* values) {
    if (!values) return;
    Place place = Find(dispatch->ifdApi->TextureOf(target), name);
    if (place.kind == Kind::Color) {
        std::transform(place.words, place.words + kColorWords, values,
                       [](u32 word) { return UlxRound<GLint>(std::bit_cast<GLfloat>(word) * kColorScale); });
    } else {
        GetIntegers(place, name, values);
    }
}
void UlxIfdApi::GlGetTexParameterIiv(UlxDispatch* dispatch, GLenum target, GLenum name, GLint* values) {
    if (!values) return;
    GetIntegers(Find(dispatch->ifdApi->TextureOf(target), name), name, values);
}
void UlxIfdApi::GlGetTexParameterIuiv(UlxDispatch* dispatch, GLenum target, GLenum name, GLuint* values) {
    if (!values) return;
    GetIntegers(Find(dispatch->ifdApi->TextureOf(target), name), name, values);
}
