/*
 * Translates the shader compiler's type codes into GL enums, and GL enums into a base type, a
 * number of vectors and their length. The first step is one read from a 256-entry array built at
 * compile time, so no search is left for run time. The second is a switch that knows the plain
 * value types alone. One after the other they lead from a code to the bytes of its value:
 * ToscType::Mat3x2 gives GL_FLOAT_MAT3x2, which gives 3 vectors of 2 components, 6 values and 24
 * bytes.
 */
#include "ulx/program/ulxsymboltypes.h"

#include <array>

namespace {

// Rows are found by their code and not by their position, so their order is free.
struct TypeRow {
    ToscType code;
    GLenum type;
};

// Codes with an exact GL type. A code listed twice would get the type of its last row. A new type
// with countable values needs a case in UlxShapeOf as well, or its size comes out as 0.
constexpr TypeRow kTypes[] = {
    {ToscType::Float, GL_FLOAT},
    {ToscType::Int, GL_INT},
    {ToscType::Bool, GL_BOOL},
    {ToscType::UInt, GL_UNSIGNED_INT},
    {ToscType::Vec2, GL_FLOAT_VEC2},
    {ToscType::Vec3, GL_FLOAT_VEC3},
    {ToscType::Vec4, GL_FLOAT_VEC4},
    {ToscType::BVec2, GL_BOOL_VEC2},
    {ToscType::BVec3, GL_BOOL_VEC3},
    {ToscType::BVec4, GL_BOOL_VEC4},
    {ToscType::IVec2, GL_INT_VEC2},
    {ToscType::IVec3, GL_INT_VEC3},
    {ToscType::IVec4, GL_INT_VEC4},
    {ToscType::UVec2, GL_UNSIGNED_INT_VEC2},
    {ToscType::UVec3, GL_UNSIGNED_INT_VEC3},
    {ToscType::UVec4, GL_UNSIGNED_INT_VEC4},
    {ToscType::Mat2, GL_FLOAT_MAT2},
    {ToscType::Mat2x3, GL_FLOAT_MAT2x3},
    {ToscType::Mat2x4, GL_FLOAT_MAT2x4},
    {ToscType::Mat3x2, GL_FLOAT_MAT3x2},
    {ToscType::Mat3, GL_FLOAT_MAT3},
    {ToscType::Mat3x4, GL_FLOAT_MAT3x4},
    {ToscType::Mat4x2, GL_FLOAT_MAT4x2},
    {ToscType::Mat4x3, GL_FLOAT_MAT4x3},
    {ToscType::Mat4, GL_FLOAT_MAT4},
    {ToscType::Sampler2D, GL_SAMPLER_2D},
    {ToscType::Sampler3D, GL_SAMPLER_3D},
    {ToscType::SamplerCube, GL_SAMPLER_CUBE},
    {ToscType::SamplerExternal, GL_SAMPLER_EXTERNAL_OES},
    {ToscType::SamplerExternalY2Y, GL_SAMPLER_EXTERNAL_2D_Y2Y_EXT},
    {ToscType::Sampler2DShadow, GL_SAMPLER_2D_SHADOW},
    {ToscType::SamplerCubeShadow, GL_SAMPLER_CUBE_SHADOW},
    {ToscType::Sampler2DArray, GL_SAMPLER_2D_ARRAY},
    {ToscType::Sampler2DArrayShadow, GL_SAMPLER_2D_ARRAY_SHADOW},
    {ToscType::Sampler2DMS, GL_SAMPLER_2D_MULTISAMPLE},
    {ToscType::Sampler2DMSArray, GL_SAMPLER_2D_MULTISAMPLE_ARRAY},
    {ToscType::ISampler2D, GL_INT_SAMPLER_2D},
    {ToscType::ISampler3D, GL_INT_SAMPLER_3D},
    {ToscType::ISamplerCube, GL_INT_SAMPLER_CUBE},
    {ToscType::ISampler2DArray, GL_INT_SAMPLER_2D_ARRAY},
    {ToscType::ISampler2DMS, GL_INT_SAMPLER_2D_MULTISAMPLE},
    {ToscType::ISampler2DMSArray, GL_INT_SAMPLER_2D_MULTISAMPLE_ARRAY},
    {ToscType::USampler2D, GL_UNSIGNED_INT_SAMPLER_2D},
    {ToscType::USampler3D, GL_UNSIGNED_INT_SAMPLER_3D},
    {ToscType::USamplerCube, GL_UNSIGNED_INT_SAMPLER_CUBE},
    {ToscType::USampler2DArray, GL_UNSIGNED_INT_SAMPLER_2D_ARRAY},
    {ToscType::USampler2DMS, GL_UNSIGNED_INT_SAMPLER_2D_MULTISAMPLE},
    {ToscType::USampler2DMSArray, GL_UNSIGNED_INT_SAMPLER_2D_MULTISAMPLE_ARRAY},
    {ToscType::SamplerBuffer, GL_SAMPLER_BUFFER},
    {ToscType::ISamplerBuffer, GL_INT_SAMPLER_BUFFER},
    {ToscType::USamplerBuffer, GL_UNSIGNED_INT_SAMPLER_BUFFER},
    {ToscType::SamplerCubeArray, GL_SAMPLER_CUBE_MAP_ARRAY},
    {ToscType::ISamplerCubeArray, GL_INT_SAMPLER_CUBE_MAP_ARRAY},
    {ToscType::USamplerCubeArray, GL_UNSIGNED_INT_SAMPLER_CUBE_MAP_ARRAY},
    {ToscType::SamplerCubeArrayShadow, GL_SAMPLER_CUBE_MAP_ARRAY_SHADOW},
    {ToscType::ImageBuffer, GL_IMAGE_BUFFER},
    {ToscType::Image2D, GL_IMAGE_2D},
    {ToscType::Image3D, GL_IMAGE_3D},
    {ToscType::ImageCube, GL_IMAGE_CUBE},
    {ToscType::Image2DArray, GL_IMAGE_2D_ARRAY},
    {ToscType::ImageCubeArray, GL_IMAGE_CUBE_MAP_ARRAY},
    {ToscType::IImageBuffer, GL_INT_IMAGE_BUFFER},
    {ToscType::IImage2D, GL_INT_IMAGE_2D},
    {ToscType::IImage3D, GL_INT_IMAGE_3D},
    {ToscType::IImageCube, GL_INT_IMAGE_CUBE},
    {ToscType::IImage2DArray, GL_INT_IMAGE_2D_ARRAY},
    {ToscType::IImageCubeArray, GL_INT_IMAGE_CUBE_MAP_ARRAY},
    {ToscType::UImageBuffer, GL_UNSIGNED_INT_IMAGE_BUFFER},
    {ToscType::UImage2D, GL_UNSIGNED_INT_IMAGE_2D},
    {ToscType::UImage3D, GL_UNSIGNED_INT_IMAGE_3D},
    {ToscType::UImageCube, GL_UNSIGNED_INT_IMAGE_CUBE},
    {ToscType::UImage2DArray, GL_UNSIGNED_INT_IMAGE_2D_ARRAY},
    {ToscType::UImageCubeArray, GL_UNSIGNED_INT_IMAGE_CUBE_MAP_ARRAY},
    {ToscType::AtomicCounter, GL_UNSIGNED_INT_ATOMIC_COUNTER},
};

// By code. One without a row counts as the plainest of its kind.
constexpr auto kGlTypes = [] {
    // 256 entries cover every value of the u8 used as index, so UlxGlTypeOf needs no bounds check.
    std::array<GLenum, 256> types = {};
    // The counter is wider than the codes: a u8 would wrap from 255 to 0 and the loop would not
    // end.
    for (u32 code = 0; code < types.size(); ++code) {
        ToscType type = ToscType(code);
        // The two tests compare against ranges of ToscType. A code without a row between Sampler2D
        // and SamplerCubeArrayShadow reads as GL_SAMPLER_2D, one outside both ranges as GL_FLOAT.
        types[code] = UlxIsSampler(type) ? GL_SAMPLER_2D : UlxIsImage(type) ? GL_IMAGE_2D : GL_FLOAT;
    }
    // Without this a structure would keep the GL_FLOAT from above and pass for a scalar of 4
    // bytes.
    types[u8(ToscType::Aggregate)] = 0;
    // Has to follow the loop above, which would overwrite the exact types with the plain ones.
    for (const TypeRow& row : kTypes) types[u8(row.code)] = row.type;
    return types;
}();

}  // namespace

// The result doesn't tell whether the code had a row or got a plain stand-by type.
GLenum UlxGlTypeOf(ToscType type) {
    return kGlTypes[u8(type)];
}

UlxTypeShape UlxShapeOf(GLenum type) {
    switch (type) {
        case GL_FLOAT:
            return {UlxBaseType::Float, 1, 1};
        case GL_FLOAT_VEC2:
            return {UlxBaseType::Float, 1, 2};
        case GL_FLOAT_VEC3:
            return {UlxBaseType::Float, 1, 3};
        case GL_FLOAT_VEC4:
            return {UlxBaseType::Float, 1, 4};
        case GL_INT:
            return {UlxBaseType::Int, 1, 1};
        case GL_INT_VEC2:
            return {UlxBaseType::Int, 1, 2};
        case GL_INT_VEC3:
            return {UlxBaseType::Int, 1, 3};
        case GL_INT_VEC4:
            return {UlxBaseType::Int, 1, 4};
        case GL_UNSIGNED_INT:
            return {UlxBaseType::UInt, 1, 1};
        case GL_UNSIGNED_INT_VEC2:
            return {UlxBaseType::UInt, 1, 2};
        case GL_UNSIGNED_INT_VEC3:
            return {UlxBaseType::UInt, 1, 3};
        case GL_UNSIGNED_INT_VEC4:
            return {UlxBaseType::UInt, 1, 4};
        // SizeInBytes counts 4 bytes per value whatever the base is, so GL_BOOL_VEC3 takes 12.
        case GL_BOOL:
            return {UlxBaseType::Bool, 1, 1};
        case GL_BOOL_VEC2:
            return {UlxBaseType::Bool, 1, 2};
        case GL_BOOL_VEC3:
            return {UlxBaseType::Bool, 1, 3};
        case GL_BOOL_VEC4:
            return {UlxBaseType::Bool, 1, 4};
        case GL_FLOAT_MAT2:
            return {UlxBaseType::Float, 2, 2};
        // In GL's matrix names the columns come first: 2 columns of 3 components. GL_FLOAT_MAT3x2
        // has 24 bytes too, so a mix-up of the two numbers wouldn't show in the size.
        case GL_FLOAT_MAT2x3:
            return {UlxBaseType::Float, 2, 3};
        case GL_FLOAT_MAT2x4:
            return {UlxBaseType::Float, 2, 4};
        case GL_FLOAT_MAT3x2:
            return {UlxBaseType::Float, 3, 2};
        case GL_FLOAT_MAT3:
            return {UlxBaseType::Float, 3, 3};
        case GL_FLOAT_MAT3x4:
            return {UlxBaseType::Float, 3, 4};
        case GL_FLOAT_MAT4x2:
            return {UlxBaseType::Float, 4, 2};
        case GL_FLOAT_MAT4x3:
            return {UlxBaseType::Float, 4, 3};
        case GL_FLOAT_MAT4:
            return {UlxBaseType::Float, 4, 4};
        // Samplers, images, atomic counters and the 0 of a structure end here. Float is only a
        // filler: what marks these types is that vectors is 0, which also makes Values() and
        // SizeInBytes() 0.
        default:
            return {UlxBaseType::Float, 0, 0};
    }
}
