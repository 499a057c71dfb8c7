#pragma once

#include "ulx/object/ulxsamplerobject.h"

// The parameters of textures and samplers, and how their values get from the types of the GL commands to the
// form in which they are stored, and back.

struct UlxTexParamInfo {
    enum class Value : u8 {
        None,   // no parameter
        Enum,   // or flags: a float is cut to an integer
        Level,  // a float is rounded
        Float,
        Color,
    };
    enum class Owner : u8 { Sampler, Texture, TextureReadOnly };

    Value value = Value::None;
    Owner owner = Owner::Texture;
};
UlxTexParamInfo UlxInfoOfTexParam(GLenum parameter);

// Whether integers of a border colour stand for fractions of their range, or for themselves as in the
// ...Iiv and ...Iuiv commands.
enum class UlxColorIntegers { Normalized, Pure };

// `Number` is GLfloat, GLint or GLuint. Only a colour has more than one of them; `count` says how many the
// application has given.
template <class Number>
UlxTexParamsValue ConvertToTexParams(GLenum parameter, const Number* given, u32 count,
                                     UlxColorIntegers integers);
// Writes nothing for what is no parameter.
template <class Number>
void ConvertFromTexParams(GLenum parameter, const UlxTexParamsValue& value, UlxColorIntegers integers,
                          Number* answer);
