// Texture parameters, level queries and sampler objects.

#include <algorithm>
#include <limits>
#include <span>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxfoveation.h"
#include "ulx/context/ulxobjectqueries.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/context/ulxstatequery.h"
#include "ulx/context/ulxtextureunits.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxtexparams.h"
#include "ulx/transfer/ulxteximage.h"
#include "ulx/util/ulxthreads.h"

namespace {

using enum UlxColorIntegers;

// Carries out the texture, sampler and level commands on objects that several contexts of a share
// group may use. A setter finds its object by bound target or by name and stores the value with
// SetState. If that reports a change, it notes it for other contexts and marks the units that use
// the object as dirty. Getters read into a UlxTexParamsValue and convert that to the caller's
// number type. Macros generate the public parameter commands from these helpers. Sampler bindings
// go through SetUnitSampler, on whose count of used units the deletion of samplers relies.
void SetTexParameter(UlxContext* context, GLenum target, GLenum pname, const UlxTexParamsValue& value) {
    UlxTextureObject* texture = UlxTexImages::BoundTexture(context, target);
    // Another context may be describing the texture to the GPU. It has to find either no change or its note.
    const UlxMutexLock lock(context->shareGroup->MutexIfShared());
    // If SetState reports no change, no note is made and no unit is marked. Otherwise both kinds
    // of unit are marked, as a texture can be bound for sampling and as an image at the same time.
    if (texture->SetState(pname, value)) {
        context->sharedChanges.Note();
        UlxTextureUnits::SetTextureObjTextureUnitsDirty(context, texture);
        UlxTextureUnits::SetTextureObjImageUnitsDirty(context, texture);
    }
    // This stands outside the test for a change, so setting the feature bits again on a foveated
    // texture makes the call again. It must follow SetState, so that IsEnabled is asked after the
    // new bits were handed over.
    if (pname == GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN && texture->foveation.IsEnabled())
        UlxFoveation::TextureFoveationEnabled(context, texture);
}

template <class Number>
void GetTexParameter(UlxContext* context, GLenum target, GLenum pname, UlxColorIntegers integers,
                     Number* params) {
    UlxTexParamsValue value;
    // The bound texture is used without a test for null, so the target must already be known to be
    // a texture target.
    UlxTexImages::BoundTexture(context, target)->GetState(pname, &value);
    ConvertFromTexParams(pname, value, integers, params);
}

// Empty after a failure, which is recorded.
UlxRef<UlxSamplerObject> FindSampler(UlxContext* context, GLuint name) {
    UlxRef<UlxSamplerObject> sampler(context);
    // The status goes to SetError whether it is Ok or not. Callers recognise a failure by the
    // empty reference, and otherwise hold the sampler through that reference while they work on
    // it.
    context->SetError(UlxBindings::GetSamplerObject(context, name, &sampler));
    return sampler;
}

void SetSamplerParameter(UlxContext* context, GLuint name, GLenum pname, const UlxTexParamsValue& value) {
    // Declared before the lock, so the reference is given up after the mutex has been released.
    const auto sampler = FindSampler(context, name);
    const UlxMutexLock lock(context->shareGroup->MutexIfShared());  // as for textures
    // The test for an empty reference comes first because FindSampler may have failed. Image units
    // need no mark here, since they don't sample.
    if (sampler && sampler->SetState(pname, value) != UlxSamplerObject::Change::None) {
        context->sharedChanges.Note();
        UlxTextureUnits::SetSamplerObjTextureUnitsDirty(context, sampler.Get());
    }
}

template <class Number>
void GetSamplerParameter(UlxContext* context, GLuint name, GLenum pname, UlxColorIntegers integers,
                         Number* params) {
    const auto sampler = FindSampler(context, name);
    // The error is already recorded, and params stays as the caller left it.
    if (!sampler) return;
    UlxTexParamsValue value;
    sampler->GetState(pname, &value);
    ConvertFromTexParams(pname, value, integers, params);
}

// Binds a sampler to a unit, or unbinds it if sampler is null. The unit isn't checked, so callers
// must keep it within the array. The count of used units only grows here: with a count of 2,
// binding to unit 5 makes it 6, and a later unbinding leaves it at 6.
void SetUnitSampler(UlxContext* context, u32 unit, UlxSamplerObject* sampler) {
    UlxApiState& api = context->api;
    UlxRebind(context, api.textureUnits[unit].sampler, sampler);
    api.dirtyTextureUnits.SetBit(unit);
    // Else a change of the sampler, or its deletion, would miss a unit that was never the active one.
    api.textureUnitsUsed = std::max(api.textureUnitsUsed, unit + 1);
}

template <class Number>
Number ConvertFromTexLevelParams(u64 value) {
    // Integers are capped, as a 64-bit size may not fit: 5000000000 becomes 2147483647 for a
    // GLint, where a plain cast would give an unrelated number. A GLfloat takes the value
    // uncapped, with rounding.
    return Number(std::is_integral_v<Number> ? std::min<u64>(value, std::numeric_limits<i32>::max()) : value);
}

template <class Number>
void GetTexLevelParameter(UlxContext* context, GLenum target, GLint level, GLenum pname, UlxGetType type,
                          Number* params) {
    // These parameters are answered as context state, so target and level play no part.
    // GetApiState writes params itself and learns the number type from the argument type, which
    // therefore has to match Number.
    if (UlxObjectQueries::IsTextureBufferParameter(pname))
        return UlxStateQuery::GetApiState(context, pname, params, type);
    const u64 value = UlxObjectQueries::GetTexLevelParameter(context, target, level,
                                                             UlxObjectQueries::LevelParameterOf(pname));
    *params = ConvertFromTexLevelParams<Number>(value);
}

}  // namespace

// The ten commands that set and get the parameters of a kind of object. A vector has four numbers if it is a
// colour.
#define ULX_PARAMETER_SETTER(Object, suffix, Value, numbers, count, integers)                  \
    void UlxContext::Gl##Object##suffix(GLuint object, GLenum pname, Value value) {            \
        Set##Object(this, object, pname, ConvertToTexParams(pname, numbers, count, integers)); \
    }
// One setter and the getter that matches it. The setter passes a count of 4 even if the parameter
// has a single number, so ConvertToTexParams has to go by pname before it reads beyond the first.
#define ULX_PARAMETER_VECTORS(Object, suffix, Number, integers)                           \
    ULX_PARAMETER_SETTER(Object, suffix, const Number*, value, 4, integers)               \
    void UlxContext::GlGet##Object##suffix(GLuint object, GLenum pname, Number* params) { \
        Get##Object(this, object, pname, integers, params);                               \
    }
// The scalar forms pass the address of their own argument with a count of 1. The iv and Iiv forms
// both take GLint, so Normalized or Pure is all that tells their conversions apart.
#define ULX_PARAMETER_COMMANDS(Object)                              \
    ULX_PARAMETER_SETTER(Object, i, GLint, &value, 1, Normalized)   \
    ULX_PARAMETER_SETTER(Object, f, GLfloat, &value, 1, Normalized) \
    ULX_PARAMETER_VECTORS(Object, iv, GLint, Normalized)            \
    ULX_PARAMETER_VECTORS(Object, fv, GLfloat, Normalized)          \
    ULX_PARAMETER_VECTORS(Object, Iiv, GLint, Pure)                 \
    ULX_PARAMETER_VECTORS(Object, Iuiv, GLuint, Pure)

// Defines GlTexParameteri through GlGetTexParameterIuiv, which call SetTexParameter and
// GetTexParameter. The first argument is a target here, but the name of an object for the
// samplers.
ULX_PARAMETER_COMMANDS(TexParameter)
ULX_PARAMETER_COMMANDS(SamplerParameter)

// --- Levels

void UlxContext::GlGetTexLevelParameteriv(GLenum target, GLint level, GLenum pname, GLint* params) {
    GetTexLevelParameter(this, target, level, pname, UlxGetType::Integer, params);
}

void UlxContext::GlGetTexLevelParameterfv(GLenum target, GLint level, GLenum pname, GLfloat* params) {
    GetTexLevelParameter(this, target, level, pname, UlxGetType::Float, params);
}

void UlxContext::GlExtGetTexLevelParameterivTOVN(GLuint name, GLenum face, GLint level, GLenum pname,
                                                 GLint* params) {
    const bool answered = pname == GL_TEXTURE_FORMAT_TOVN || pname == GL_TEXTURE_OBJECT_VALID_TOVN;
    // A parameter in this range that isn't answered is an error and leaves params alone. One
    // outside the range goes on and yields 0 without an error.
    if (!answered && pname >= GL_TEXTURE_WIDTH_TOVN && pname <= GL_STATE_RESTORE) {
        return SetErrorWithMessage(UlxStatus::BadData, kUlxDebugApi, UlxKhrDebugType::Error,
                                   "Not supported. invalid param %d", pname);
    }
    const auto texture = shareGroup->textures->Acquire<UlxTextureObject>(this, name);
    if (!answered || !texture || !texture->resource) {
        *params = 0;
    } else if (pname == GL_TEXTURE_OBJECT_VALID_TOVN) {
        // Taken for the consistency test alone, and always, unlike the lock of the setters, which
        // depends on sharing. Face and level matter just for the format.
        UlxMutexLock lock(shareGroup->mutex);
        *params = texture->IsConsistent(nullptr);
    } else if (const UlxSubResource* image = UlxTexImages::Level(*texture, face, level)) {
        *params = GLint(UlxFormatUtils::ImplementationDependentPixFormat(&image->format));
    }
}

// --- Samplers

void UlxContext::GlGenSamplers(GLsizei count, GLuint* names) {
    SetError(shareGroup->samplers->GenerateNames(count, names));
}

void UlxContext::GlDeleteSamplers(GLsizei count, const GLuint* names) {
    // Held across the lookups and the deletion, so that a name still means the same sampler when
    // DeleteList gets it.
    UlxNamespaceLock lock(*shareGroup->samplers);
    // A negative count becomes an empty span here, but DeleteList still receives it unchanged.
    for (GLuint name : std::span(names, std::max(count, 0))) {
        const UlxGlObject* sampler = shareGroup->samplers->Lookup(name);
        // Units are released before the deletion. Only this context's units are searched. A name
        // that finds no sampler skips the loop, and a name listed twice finds no bound unit the
        // second time.
        for (u32 unit = 0; sampler && unit < api.textureUnitsUsed; ++unit) {
            if (api.textureUnits[unit].sampler == sampler) SetUnitSampler(this, unit, nullptr);
        }
    }
    shareGroup->samplers->DeleteList(count, names, this);
}

GLboolean UlxContext::GlIsSampler(GLuint name) {
    // The name is tested first, so that an unknown one gives false without FindSampler recording
    // an error.
    return shareGroup->samplers->IsNameGenerated(name) && FindSampler(this, name);
}

void UlxContext::GlBindSampler(GLuint unit, GLuint name) {
    // Name 0 gives an empty reference without an error, which unbinds the unit below. Another name
    // is looked up before the unit is checked, so its error is recorded even if the unit is out of
    // range.
    const auto sampler = name ? FindSampler(this, name) : UlxRef<UlxSamplerObject>(this);
    if (unit >= kUlxTextureUnits || (name && !sampler)) return;
    // Binding the same sampler again doesn't dirty the unit. Binding 0 to an untouched unit 7
    // likewise leaves the count of used units alone.
    if (api.textureUnits[unit].sampler != sampler.Get()) SetUnitSampler(this, unit, sampler.Get());
}

// The extension names the command, but lists no samplers.
void UlxContext::GlExtGetSamplersTOVN(GLuint*, GLint, GLint*) {}
