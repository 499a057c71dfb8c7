#pragma once

#include "ulx/format/ulxformat.h"

// The kinds of texture, and the GL enumerants that stand for them: targets, and the types of sampler and
// image uniforms. Whatever is unknown counts as 2D.

enum class UlxCubemapFace : u32;

constexpr bool UlxIsCubeFaceTarget(GLenum target) {
    return target >= GL_TEXTURE_CUBE_MAP_POSITIVE_X && target <= GL_TEXTURE_CUBE_MAP_NEGATIVE_Z;
}

constexpr UlxDimensionType UlxTextureTypeToUlxDimensionType(GLenum target) {
    switch (target) {
        case GL_TEXTURE_2D:
            return UlxDimensionType::Tex2D;
        case GL_TEXTURE_3D:
            return UlxDimensionType::Tex3D;
        case GL_TEXTURE_2D_ARRAY:
            return UlxDimensionType::Tex2DArray;
        case GL_TEXTURE_CUBE_MAP:
            return UlxDimensionType::CubeMap;
        case GL_TEXTURE_CUBE_MAP_ARRAY:
            return UlxDimensionType::CubeMapArray;
        case GL_TEXTURE_EXTERNAL_OES:
            return UlxDimensionType::External;
        case GL_TEXTURE_2D_MULTISAMPLE:
            return UlxDimensionType::Tex2DMultisample;
        case GL_TEXTURE_2D_MULTISAMPLE_ARRAY:
            return UlxDimensionType::Tex2DMultisampleArray;
        case GL_TEXTURE_BUFFER:
            return UlxDimensionType::Buffer;
        default:
            return UlxIsCubeFaceTarget(target) ? UlxDimensionType::CubeMap : UlxDimensionType::Tex2D;
    }
}
GLenum UlxDimensionTypeToUlxTextureType(UlxDimensionType dimension);

// Whether a level has several layers, faces or slices.
constexpr bool UlxHasLayers(UlxDimensionType dimension) {
    using enum UlxDimensionType;
    return dimension == Tex3D || dimension == Tex2DArray || dimension == CubeMap ||
           dimension == CubeMapArray || dimension == Tex2DMultisampleArray;
}

// The first face for targets that name none; GL_NONE for what is no face.
constexpr UlxCubemapFace UlxTextureTypeToUlxCubemapFace(GLenum target) {
    return UlxCubemapFace(UlxIsCubeFaceTarget(target) ? target - GL_TEXTURE_CUBE_MAP_POSITIVE_X : 0);
}
constexpr GLenum UlxCubemapFaceToUlxTextureType(UlxCubemapFace face) {
    const GLenum target = GL_TEXTURE_CUBE_MAP_POSITIVE_X + u32(face);
    return UlxIsCubeFaceTarget(target) ? target : GL_NONE;
}

UlxDimensionType UlxSamplerTypeToUlxDimensionType(GLenum samplerType);
UlxDimensionType UlxImageTypeToUlxDimensionType(GLenum imageType);
bool IsUlxSamplerTypeInt(GLenum samplerType);
bool IsUlxSamplerTypeUint(GLenum samplerType);
