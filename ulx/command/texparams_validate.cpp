// The checks of texture parameters, level queries and sampler objects.

#include "ulx/command/imagechecks.h"
#include "ulx/command/statechecks.h"
#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxobjectqueries.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxtexparams.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/util/ulxrounding.h"

namespace {

// Judges the arguments of the texture parameter, level query and sampler commands and answers with
// a status, Ok if nothing is wrong. Setters and getters share one validator for each kind of
// object, and a Use tells it whether a value is being set and which. Texture parameters that
// belong to sampler state pass through the sampler rules first and then through the stricter rules
// for textures. The tests run in order and the first that fails decides the error, so moving one
// can change what the application sees.
constexpr u32 kHighestLevel = 1000;

// How a command uses a parameter. Values are judged as integers, and by their first component.
struct Use {
    // A getter counts as a vector because it writes to an array, which lets it ask for the border
    // colour. Its value stays 0 and must not be judged.
    static Use Get() { return {.set = false, .vector = true}; }
    static Use Scalar(GLint value) { return {.set = true, .value = value}; }
    // Enums given as floats survive this, as 9729.0 becomes 9729, which is GL_LINEAR. Fractions
    // are lost, so 0.5 is judged as 0.
    static Use Scalar(GLfloat value) { return Scalar(UlxTruncate<i32>(value)); }
    // Values above 2147483647 turn negative, so 4294967295 is judged as -1 and fails the tests for
    // negative numbers.
    static Use Scalar(GLuint value) { return Scalar(i32(value)); }
    // Reads the first element at once, so the pointer must have been tested for null.
    // ULX_VECTOR_CHECK does that before it calls this.
    static Use Vector(const auto* values) {
        return {.set = true, .vector = true, .value = Scalar(*values).value};
    }

    bool set = false;
    // Matters for GL_TEXTURE_BORDER_COLOR, which the commands with a single number can't set.
    bool vector = false;
    i32 value = 0;
};

// Tells whether a sampler parameter may take this enum. The value arrives unsigned, so a negative
// setting becomes a large number that matches none of the listed enums.
bool IsSamplerValue(const UlxSettings& settings, GLenum pname, GLenum value) {
    switch (pname) {
        case GL_TEXTURE_MIN_FILTER:
            // The four mipmap filters have consecutive values, so a range test covers them. The
            // two plain filters are shared with magnification, hence the fall through.
            if (value >= GL_NEAREST_MIPMAP_NEAREST && value <= GL_LINEAR_MIPMAP_LINEAR) return true;
            [[fallthrough]];
        case GL_TEXTURE_MAG_FILTER:
            return value == GL_NEAREST || value == GL_LINEAR;
        case GL_TEXTURE_WRAP_S:
        case GL_TEXTURE_WRAP_T:
        case GL_TEXTURE_WRAP_R:
            return UlxIsOneOf(value, {GL_REPEAT, GL_CLAMP_TO_EDGE, GL_MIRRORED_REPEAT}) ||
                   (value == GL_CLAMP_TO_BORDER && settings.glExtExtTextureBorderClamp);
        case GL_TEXTURE_COMPARE_MODE:
            return value == GL_NONE || value == GL_COMPARE_REF_TO_TEXTURE;
        case GL_TEXTURE_COMPARE_FUNC:
            return IsComparisonFunction(value);
        // Parameters without a list of enums, such as the limits of the level of detail, accept
        // any number.
        default:
            return true;
    }
}

// Applies the rules that sampler objects and textures have in common. Tests of a value are tied to
// use.set, while tests of a disabled extension also refuse queries.
UlxStatus SamplerStateParamValidate(UlxContext* context, GLenum pname, const Use& use) {
    const UlxSettings& settings = *context->settings;
    // Always passes for a texture, whose validator calls this for sampler state alone. For a
    // sampler object it is what keeps out texture parameters such as the swizzles.
    ULX_REFUSE_IF(UlxInfoOfTexParam(pname).owner != UlxTexParamInfo::Owner::Sampler, InvalidEnum,
                  "texture state pname %d is an invalid enum", pname);
    switch (pname) {
        case GL_TEXTURE_MAX_ANISOTROPY_EXT:
            ULX_REFUSE_IF(
                !settings.anisotropicFilteringSupport, InvalidEnum,
                "texture state pname %d is GL_TEXTURE_MAX_ANISOTROPY_EXT but the extension is disabled",
                pname);
            // A number out of range is InvalidValue, unlike the wrong enums below. Since floats
            // were truncated, 0.5 arrives as 0 and is refused, while 1.0 passes.
            ULX_REFUSE_IF(use.set && use.value <= 0, InvalidValue,
                          "texture state pname %d is not queryable with invalid param enum", pname);
            break;
        case GL_TEXTURE_SRGB_DECODE_EXT:
            ULX_REFUSE_IF(!settings.glExtExtTextureSRGBDecode ||
                              (use.set && !UlxIsOneOf(use.value, {GL_DECODE_EXT, GL_SKIP_DECODE_EXT})),
                          InvalidEnum,
                          "texture state pname %d is not queryable with invalid param enum or disabled "
                          "GL_EXT_texture_sRGB_decode extension",
                          pname);
            break;
        case GL_TEXTURE_BORDER_COLOR:
            // The scalar setters fail here through use.vector, and getters pass. The colour itself
            // isn't judged, as any components are accepted.
            ULX_REFUSE_IF(!settings.glExtExtTextureBorderClamp || !use.vector, InvalidEnum,
                          "texture state pname %d is GL_TEXTURE_BORDER_COLOR but the extension is disabled "
                          "or the params are not array",
                          pname);
            break;
        default:
            ULX_REFUSE_IF(use.set && !IsSamplerValue(settings, pname, use.value), InvalidEnum,
                          "texture state pname %d is not queryable with invalid param enum", pname);
    }
    return UlxStatus::Ok;
}

// What is wrong with a value for a texture, beyond what is wrong for any sampler.
UlxStatus JudgeTextureValue(const UlxContext* context, GLenum target, GLenum pname, i32 value) {
    // Gives Ok if the condition holds and the named error otherwise, so each case below states
    // what is accepted.
    const auto unless = [](bool accepted, UlxStatus error) { return accepted ? UlxStatus::Ok : error; };
    // Dereferenced at once, so the caller must have checked the target beforehand.
    const UlxTextureObject& texture = *UlxTexImages::BoundTexture(context, target);
    const bool external = target == GL_TEXTURE_EXTERNAL_OES;
    switch (pname) {
        case GL_TEXTURE_MAX_LEVEL:
            return unless(value >= 0, UlxStatus::InvalidValue);
        case GL_TEXTURE_PROTECTED_EXT:
            // Only GL_TRUE asks for protected content, so a context without it can still set
            // GL_FALSE.
            return unless(value != GL_TRUE || context->traits.protectedContent, UlxStatus::InvalidOperation);
        case GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN:
            // Any bit besides these two is an unknown enum, whatever the state of the texture.
            if (value & ~(GL_FOVEATION_ENABLE_BIT_TOVN | GL_FOVEATION_SCALED_BIN_METHOD_BIT_TOVN))
                return UlxStatus::InvalidEnum;
            // Foveation can't be turned off again.
            return unless(value & GL_FOVEATION_ENABLE_BIT_TOVN
                              ? texture.foveationFeatures & GL_FOVEATION_ENABLE_BIT_TOVN
                              : !texture.foveation.IsEnabled(),
                          UlxStatus::InvalidOperation);
        case GL_TEXTURE_FOVEATED_MIN_PIXEL_DENSITY_TOVN:
            // Floats were truncated before they came here, so a density of 0.5 is judged as 0 and
            // accepted.
            return unless(value == 0 || value == 1, UlxStatus::InvalidOperation);
        case GL_TEXTURE_SWIZZLE_R:
        case GL_TEXTURE_SWIZZLE_G:
        case GL_TEXTURE_SWIZZLE_B:
        case GL_TEXTURE_SWIZZLE_A:
            return unless(UlxIsOneOf(value, {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA, GL_ZERO, GL_ONE}),
                          UlxStatus::InvalidEnum);
        case GL_DEPTH_STENCIL_TEXTURE_MODE:
            return unless(value == GL_STENCIL_INDEX || value == GL_DEPTH_COMPONENT, UlxStatus::InvalidEnum);
        case GL_TEXTURE_TILING_EXT:
            // Tiling has to be chosen before the texture gets immutable storage.
            return unless(!texture.immutable, UlxStatus::InvalidOperation);
        case GL_TEXTURE_MIN_FILTER:
            // External images have no mipmaps, so the mipmap filters that the sampler rules let
            // through are refused here. GL_TEXTURE_MAG_FILTER needs no such case, as those rules
            // already limit it to the same two values.
            return unless(!external || value == GL_NEAREST || value == GL_LINEAR, UlxStatus::InvalidEnum);
        case GL_TEXTURE_WRAP_S:
        case GL_TEXTURE_WRAP_T:
        case GL_TEXTURE_WRAP_R:
            return unless(!external || value == GL_CLAMP_TO_EDGE, UlxStatus::InvalidEnum);
        default:
            return UlxStatus::Ok;
    }
}

// Validates setters and getters of texture parameters: target first, then pname, then the value.
// JudgeTextureValue looks up the bound texture, so the test of the target has to stay ahead of it.
UlxStatus TexParameterParamValidate(UlxContext* context, GLenum target, GLenum pname, const Use& use) {
    // A buffer texture is a texture target but has no parameters to set or get.
    ULX_REFUSE_IF(!UlxIsTextureTarget(target) || target == GL_TEXTURE_BUFFER, InvalidEnum,
                  "texture target %d is an invalid enum", target);
    const UlxTexParamInfo info = UlxInfoOfTexParam(pname);
    // An unknown pname is refused for both uses. One that is read-only is refused when set and can
    // still be queried.
    ULX_REFUSE_IF(info.value == UlxTexParamInfo::Value::None ||
                      (use.set && info.owner == UlxTexParamInfo::Owner::TextureReadOnly),
                  InvalidEnum, "pname %d is not supported for this API call", pname);

    const bool multisample = target == GL_TEXTURE_2D_MULTISAMPLE || target == GL_TEXTURE_2D_MULTISAMPLE_ARRAY;
    if (use.set && pname == GL_TEXTURE_BASE_LEVEL) {
        // Negative values are caught before the multisample rule, so -1 on a multisample target
        // gives InvalidValue, while 1 gives InvalidOperation.
        ULX_REFUSE_IF(use.value < 0, InvalidValue, "pname %d must not be set to a negative value", pname);
        ULX_REFUSE_IF(multisample && use.value != 0, InvalidOperation,
                      "pname %d must be set to zero for multisample targets", pname);
    }
    if (info.owner == UlxTexParamInfo::Owner::Sampler) {
        // Multisample textures aren't filtered, so this refuses even queries of sampler state. The
        // two exceptions go on to the common rules.
        ULX_REFUSE_IF(
            multisample && pname != GL_TEXTURE_MAX_ANISOTROPY_EXT && pname != GL_TEXTURE_SRGB_DECODE_EXT,
            InvalidEnum, "multisample targets do not support pname %d ", pname);
        ULX_TRY(SamplerStateParamValidate(context, pname, use));
    }
    // A query has no value to judge, and its use.value of 0 could fail a rule, for instance that
    // of the swizzles.
    const UlxStatus status = use.set ? JudgeTextureValue(context, target, pname, use.value) : UlxStatus::Ok;
    // JudgeTextureValue returns a bare status, so the error is recorded here, once for all its
    // cases.
    if (status != UlxStatus::Ok) {
        context->SetErrorWithMessage(status, kUlxDebugApi, UlxKhrDebugType::Error,
                                     "attempt to set pname %d to an invalid value", pname);
    }
    return status;
}

UlxStatus SamplerParameterParamValidate(UlxContext* context, GLuint name, GLenum pname, const Use& use) {
    // The name is tested before pname, so a bad name with a bad pname gives InvalidOperation
    // rather than InvalidEnum.
    ULX_REFUSE_IF(!context->shareGroup->samplers->IsNameGenerated(name), InvalidOperation,
                  "sampler object %d has not been generated or has been deleted", name);
    ULX_TRY(SamplerStateParamValidate(context, pname, use));
    UlxRef<UlxSamplerObject> sampler(context);
    // A generated name may still fail to yield its object, so the retrieval is tried here to
    // report that failure with the name. The reference is dropped on return, and the command looks
    // the sampler up again.
    const UlxStatus status = UlxBindings::GetSamplerObject(context, name, &sampler);
    if (status != UlxStatus::Ok) {
        context->SetErrorWithMessage(status, kUlxDebugApi, UlxKhrDebugType::Error,
                                     "unable to retrieve sampler object %d", name);
    }
    return status;
}

UlxStatus TexLevelParameterParamValidate(UlxContext* context, GLenum target, GLint level, GLenum pname) {
    // A cube map is asked about one face at a time, so the faces are accepted below instead of the
    // whole.
    const bool hasLevels =
        UlxIsTextureTarget(target) && target != GL_TEXTURE_CUBE_MAP && target != GL_TEXTURE_EXTERNAL_OES;
    ULX_REFUSE_IF(!hasLevels && !UlxIsCubeFaceTarget(target), InvalidEnum,
                  "texture target %d is an invalid enum", target);
    // The two groups match the two ways GetTexLevelParameter answers. A pname in neither has no
    // source for its value.
    ULX_REFUSE_IF(
        !UlxObjectQueries::IsLevelParameter(pname) && !UlxObjectQueries::IsTextureBufferParameter(pname),
        InvalidEnum, "texture parameter pname %d is an invalid enum", pname);
    // The cast catches negative levels with the same comparison, as -1 becomes 4294967295. Level
    // 1000 itself is still accepted.
    ULX_REFUSE_IF(u32(level) > kHighestLevel, InvalidValue,
                  "texture level %d is negative or greater than max level of detail", level);
    // Level 1 passes the general limit but is refused here, since a buffer texture has just level
    // 0.
    ULX_REFUSE_IF(target == GL_TEXTURE_BUFFER && level != 0, InvalidValue,
                  "texture level %d must be zero with target %d is GL_TEXTURE_BUFFER", level, target);
    return UlxStatus::Ok;
}

}  // namespace

// The ten commands that set and get the parameters of a kind of object.
#define ULX_PARAMETER_CHECK(command, check, Value, use)                                            \
    UlxStatus UlxGlCheck::command(UlxContext* context, GLuint object, GLenum pname, Value value) { \
        return check(context, object, pname, Use::use);                                            \
    }
// The test for null must come before Use::Vector, which reads the first value.
#define ULX_VECTOR_CHECK(command, check, Value)                                                            \
    UlxStatus UlxGlCheck::command(UlxContext* context, GLuint object, GLenum pname, const Value* values) { \
        ULX_REFUSE_IF(!values, InvalidValue, "the values for pname %d are NULL", pname);                   \
        return check(context, object, pname, Use::Vector(values));                                         \
    }
// The validator's name is pasted from Object, so it must be called Object followed by
// ParamValidate and take a GLuint as its second argument. The last argument is pasted after Use::
// and its value refers to the parameter of the generated function.
#define ULX_PARAMETER_CHECKS(Object)                                              \
    ULX_PARAMETER_CHECK(Object##i, Object##ParamValidate, GLint, Scalar(value))   \
    ULX_PARAMETER_CHECK(Object##f, Object##ParamValidate, GLfloat, Scalar(value)) \
    ULX_VECTOR_CHECK(Object##iv, Object##ParamValidate, GLint)                    \
    ULX_VECTOR_CHECK(Object##fv, Object##ParamValidate, GLfloat)                  \
    ULX_VECTOR_CHECK(Object##Iiv, Object##ParamValidate, GLint)                   \
    ULX_VECTOR_CHECK(Object##Iuiv, Object##ParamValidate, GLuint)                 \
    ULX_PARAMETER_CHECK(Get##Object##iv, Object##ParamValidate, GLint*, Get())    \
    ULX_PARAMETER_CHECK(Get##Object##fv, Object##ParamValidate, GLfloat*, Get())  \
    ULX_PARAMETER_CHECK(Get##Object##Iiv, Object##ParamValidate, GLint*, Get())   \
    ULX_PARAMETER_CHECK(Get##Object##Iuiv, Object##ParamValidate, GLuint*, Get())

// Defines the checks TexParameteri through GetTexParameterIuiv, with a target as the object. The
// samplers get the same ten with a name in its place.
ULX_PARAMETER_CHECKS(TexParameter)
ULX_PARAMETER_CHECKS(SamplerParameter)

UlxStatus UlxGlCheck::GetTexLevelParameteriv(UlxContext* context, GLenum target, GLint level, GLenum pname,
                                             GLint*) {
    return TexLevelParameterParamValidate(context, target, level, pname);
}

UlxStatus UlxGlCheck::GetTexLevelParameterfv(UlxContext* context, GLenum target, GLint level, GLenum pname,
                                             GLfloat*) {
    return TexLevelParameterParamValidate(context, target, level, pname);
}

// The texture's name and the face aren't judged here. The command itself answers 0 for a name
// without a texture.
UlxStatus UlxGlCheck::ExtGetTexLevelParameterivTOVN(UlxContext* context, GLuint, GLenum, GLint level,
                                                    GLenum pname, GLint*) {
    // These are the same two parameters that the command answers, so a new one has to be added in
    // both places.
    ULX_REFUSE_IF(pname != GL_TEXTURE_FORMAT_TOVN && pname != GL_TEXTURE_OBJECT_VALID_TOVN, InvalidEnum,
                  "parameter to be queried %d is an invalid enum", pname);
    ULX_REFUSE_IF(u32(level) > kHighestLevel, InvalidValue,
                  "texture level %d is negative or it is greater than GL_TEXTURE_MAX_LOD", level);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GenSamplers(UlxContext* context, GLsizei count, GLuint*) {
    // A count of 0 is accepted and asks for no names.
    ULX_REFUSE_IF(count < 0, InvalidValue, "the number of samplers to generate %d is negative", count);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::DeleteSamplers(UlxContext* context, GLsizei count, const GLuint*) {
    // The names themselves aren't looked at, so an unknown one isn't refused here.
    ULX_REFUSE_IF(count < 0, InvalidValue, "the number of samplers to delete %d is negative", count);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BindSampler(UlxContext* context, GLuint unit, GLuint sampler) {
    // This limit comes from the settings, whereas the command guards its array with the constant
    // kUlxTextureUnits.
    ULX_REFUSE_IF(unit >= context->settings->CombinedTextureImageUnits(), InvalidValue,
                  "binding unit %d is greater than or equal to GL_MAX_COMBINED_TEXTURE_IMAGE_UNITS", unit);
    // Name 0 is exempt because it unbinds the unit and was never generated.
    ULX_REFUSE_IF(sampler != 0 && !context->shareGroup->samplers->IsNameGenerated(sampler), InvalidOperation,
                  "sampler to bind %d has not been generated or has been deleted", sampler);
    return UlxStatus::Ok;
}
