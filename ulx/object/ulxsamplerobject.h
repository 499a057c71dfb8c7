#pragma once

#include "include/gles.h"
#include "ulx/format/ulxcolor.h"
#include "ulx/object/ulxglobject.h"

// The value of a texture or sampler parameter: a colour for GL_TEXTURE_BORDER_COLOR, else the first
// component, as a float or an unsigned integer as it is stored.
using UlxTexParamsValue = UlxColor;

// The parameters of a sampler, with their defaults.
struct UlxSamplerState {
    // Writes nothing for other parameters.
    void GetState(GLenum parameter, UlxTexParamsValue* value) const;

    bool UsesMipmaps() const { return minFilter != GL_NEAREST && minFilter != GL_LINEAR; }
    bool UsesBorderColor() const {
        return wrapS == GL_CLAMP_TO_BORDER || wrapT == GL_CLAMP_TO_BORDER || wrapR == GL_CLAMP_TO_BORDER;
    }

    float minLod = -1000.0f;
    float maxLod = 1000.0f;
    GLenum compareMode = GL_NONE;
    GLenum compareFunction = GL_LEQUAL;
    GLenum minFilter = GL_NEAREST_MIPMAP_LINEAR;
    GLenum magFilter = GL_LINEAR;
    GLenum wrapS = GL_REPEAT;
    GLenum wrapT = GL_REPEAT;
    GLenum wrapR = GL_REPEAT;
    GLenum srgbDecode = GL_DECODE_EXT;
    UlxColor borderColor;
    float maxAnisotropy = 1.0f;
};

// How a texture is sampled: a sampler object of GL, or the state that each texture has itself.
class UlxSamplerObject : public UlxGlObject, public UlxSamplerState {
public:
    // Makes the object through the hardware factory. After a failure `sampler` is null.
    static UlxStatus Create(UlxContext* context, UlxSamplerObject** sampler);
    void Destroy(UlxContext* context) override;

    virtual UlxStatus HwInit() = 0;

    // What a change of a parameter comes to. Parameters that samplers don't have change nothing.
    enum class Change { None, Sampling, Completeness };
    Change SetState(GLenum parameter, const UlxTexParamsValue& value);
    static void GetDefaultState(GLenum parameter, UlxTexParamsValue* value) {
        UlxSamplerState().GetState(parameter, value);
    }

    bool dirty = true;  // since the hardware layer last looked

protected:
    UlxSamplerObject() : UlxGlObject(UlxGlObjectType::Sampler) {}
};
