/*
 * Ties each kind of texture to its GL target and to the sampler and image uniform types that read
 * it, through one constexpr table. Lookups by uniform type go through Find, which scans the chosen
 * columns and returns the matching row; callers take the dimension from it or just ask whether
 * there was one. Types without a row count as 2D in the dimension lookups and as false in the
 * integer tests.
 */
#include "ulx/format/ulxtexturetypes.h"

namespace {

// The GL types of the uniforms through which shaders use a kind of texture.
struct TextureKind {
    UlxDimensionType dimension;
    GLenum target;
    GLenum sampler, intSampler, uintSampler;
    GLenum specialSampler;  // compares depth, or leaves YUV unconverted
    GLenum image, intImage, uintImage;
};

#define ULX_SAMPLERS(kind) GL_SAMPLER_##kind, GL_INT_SAMPLER_##kind, GL_UNSIGNED_INT_SAMPLER_##kind
#define ULX_IMAGES(kind) GL_IMAGE_##kind, GL_INT_IMAGE_##kind, GL_UNSIGNED_INT_IMAGE_##kind
using enum UlxDimensionType;
// A row may stop early: the columns left out become 0, which is GL_NONE. So the multisample rows
// have neither a special sampler nor image types.
constexpr TextureKind kKinds[] = {
    {Tex2D, GL_TEXTURE_2D, ULX_SAMPLERS(2D), GL_SAMPLER_2D_SHADOW, ULX_IMAGES(2D)},
    {Tex3D, GL_TEXTURE_3D, ULX_SAMPLERS(3D), GL_NONE, ULX_IMAGES(3D)},
    {Tex2DArray, GL_TEXTURE_2D_ARRAY, ULX_SAMPLERS(2D_ARRAY), GL_SAMPLER_2D_ARRAY_SHADOW,
     ULX_IMAGES(2D_ARRAY)},
    {CubeMap, GL_TEXTURE_CUBE_MAP, ULX_SAMPLERS(CUBE), GL_SAMPLER_CUBE_SHADOW, ULX_IMAGES(CUBE)},
    {CubeMapArray, GL_TEXTURE_CUBE_MAP_ARRAY, ULX_SAMPLERS(CUBE_MAP_ARRAY), GL_SAMPLER_CUBE_MAP_ARRAY_SHADOW,
     ULX_IMAGES(CUBE_MAP_ARRAY)},
    {External, GL_TEXTURE_EXTERNAL_OES, GL_SAMPLER_EXTERNAL_OES, GL_NONE, GL_NONE,
     GL_SAMPLER_EXTERNAL_2D_Y2Y_EXT},
    {Tex2DMultisample, GL_TEXTURE_2D_MULTISAMPLE, ULX_SAMPLERS(2D_MULTISAMPLE)},
    {Tex2DMultisampleArray, GL_TEXTURE_2D_MULTISAMPLE_ARRAY, ULX_SAMPLERS(2D_MULTISAMPLE_ARRAY)},
    {Buffer, GL_TEXTURE_BUFFER, ULX_SAMPLERS(BUFFER), GL_NONE, ULX_IMAGES(BUFFER)},
};
#undef ULX_SAMPLERS
#undef ULX_IMAGES

// The kind that has `type` in one of the columns; null when there is none.
template <class... Column>
const TextureKind* Find(GLenum type, Column... columns) {
    // Has to come first: empty columns hold GL_NONE, so without this test GL_NONE would match, for
    // instance, the special sampler of Tex3D.
    if (type == GL_NONE) return nullptr;
    for (const TextureKind& kind : kKinds) {
        // Compares with just the columns passed in: GL_INT_SAMPLER_3D is found through intSampler,
        // but not when uintSampler is the one given.
        if (((kind.*columns == type) || ...)) return &kind;
    }
    return nullptr;
}

}  // namespace

GLenum UlxDimensionTypeToUlxTextureType(UlxDimensionType dimension) {
    for (const TextureKind& kind : kKinds) {
        if (kind.dimension == dimension) return kind.target;
    }
    return GL_TEXTURE_2D;
}

UlxDimensionType UlxSamplerTypeToUlxDimensionType(GLenum samplerType) {
    const TextureKind* kind = Find(samplerType, &TextureKind::sampler, &TextureKind::intSampler,
                                   &TextureKind::uintSampler, &TextureKind::specialSampler);
    return kind ? kind->dimension : Tex2D;
}

UlxDimensionType UlxImageTypeToUlxDimensionType(GLenum imageType) {
    const TextureKind* kind =
        Find(imageType, &TextureKind::image, &TextureKind::intImage, &TextureKind::uintImage);
    return kind ? kind->dimension : Tex2D;
}

bool IsUlxSamplerTypeInt(GLenum samplerType) {
    return Find(samplerType, &TextureKind::intSampler);
}

bool IsUlxSamplerTypeUint(GLenum samplerType) {
    return Find(samplerType, &TextureKind::uintSampler);
}
