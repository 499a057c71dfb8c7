#pragma once

#include "ulx/object/ulxtextureobject.h"
#include "ulx/program/ulxshaderstages.h"

class UlxNamespaceLock;
class UlxLinkedProgram;
struct UlxImageUnit;
struct UlxSamplerDesc;

// The texture and image units of a context. Commands bind objects and mark units dirty. Before a draw or
// dispatch, the dirty units that its programs use are checked and their storage is prepared; the result is
// UlxApiState::completeTextureUnits and validImageUnits. Where a bit is clear there, the hardware layer binds
// UlxContext::invalidTexture, or an image without texels. It also clears the dirty bits, once it has written
// the descriptors.
namespace UlxTextureUnits {

// The default textures, bound to all units, and the invalid texture.
UlxStatus Init(UlxContext* context);
// Releases those and whatever is bound to texture and image units. Also after an Init that failed.
void Destroy(UlxContext* context);

// Puts a texture on a unit, null being the default texture, and marks the unit dirty. The unit holds a
// reference on textures other than the default ones.
void Bind(UlxContext* context, u32 unit, UlxDimensionType dimension, UlxTextureObject* texture,
          const UlxNamespaceLock* held = nullptr);
// The texture is being deleted: it leaves all texture and image units.
void UnbindTexture(UlxContext* context, UlxTextureObject* texture);

// The object has changed: the units that hold it are validated again.
void SetTextureObjTextureUnitsDirty(UlxContext* context, const UlxTextureObject* texture);
void SetTextureObjImageUnitsDirty(UlxContext* context, const UlxTextureObject* texture);
void SetSamplerObjTextureUnitsDirty(UlxContext* context, const UlxSamplerObject* sampler);
// The settings have changed: all descriptors are built again.
void SetAllTextureObjsAndTextureUnitsDirty(UlxContext* context);

// For the programs of the current pipeline. A failure of the first two sets kTextures of the skip mask.
void ValidateTexUnitBoundObjs(UlxContext* context);
void ValidateComputeTexUnitBoundObjs(UlxContext* context);
void ValidateImageUnitBoundObjs(UlxContext* context);
void ValidateComputeImageUnitBoundObjs(UlxContext* context);

// What a sampler of a validated program reads; null where that is the invalid texture.
UlxTextureObject* CompleteTexture(const UlxContext* context, const UlxSamplerDesc& sampler);
// What an image uniform of this GL type sees of a unit that has a texture.
UlxTextureUsage ImageUsage(const UlxContext* context, const UlxImageUnit& unit, GLenum imageType);

// The commands being recorded use the memory of the stage's textures (and of the attachments that the
// fragment shader fetches), or of its images.
void UpdateTexSamplerTimestamp(UlxContext* context, UlxShaderStage stage);
void UpdateTexImageTimestamp(UlxContext* context, UlxShaderStage stage);

// glUniform1i and its relatives: samplers and images take the values as units.
UlxStatus Uniform1iv(UlxContext* context, UlxLinkedProgram* program, i32 location, u32 count,
                     const i32* values);

}  // namespace UlxTextureUnits
