/*
 * Decides whether calls that set or query fixed-function state may go ahead. The UlxGlCheck
 * methods share their names with the context's handlers, look at the arguments, the settings and
 * the limits, and return Ok or the error to raise; they leave the state itself alone. A refused
 * condition ends the check, so the order of the tests decides which error a call with several
 * mistakes gets. Enum sets used by several commands come from statechecks.h, and the lists of
 * capabilities and pixel storage names are the ones that the handlers rely on.
 */
#include "ulx/command/statechecks.h"
#include "ulx/context/ulxstatequery.h"
#include "ulx/device/ulxsettings.h"

namespace {

// Some belong to extensions that the settings may turn off.
bool IsSwitchable(const UlxSettings& settings, GLenum capability) {
    // The setting alone decides, without asking the table of capabilities.
    if (capability == GL_FRAMEBUFFER_SRGB_EXT) return settings.glExtExtSRGBWriteControl;
    // Either extension makes these six names valid; with both off they are refused here and never
    // reach the table.
    if (capability >= GL_CLIP_PLANE0_TOVN && capability <= GL_CLIP_PLANE5_TOVN) {
        return settings.glExtTovnUserClipPlanes || settings.glExtExtClipCullDistance;
    }
    return UlxStateQuery::IsCapability(capability);
}

// The three indexed checks differ only in the verb that goes into the message. The capability
// comes first, so a call with a wrong capability and a wrong index gets InvalidEnum.
UlxStatus IndexedCapabilityParamValidate(UlxContext* context, const char* verb, GLenum capability,
                                         GLuint index) {
    ULX_REFUSE_IF(capability != GL_BLEND, InvalidEnum,
                  "unable to %s capability %d because it must be set to GL_BLEND", verb, capability);
    return DrawBufferIndexParamValidate(context, index);
}

}  // namespace

// Outside the namespace because statechecks.h offers it to other checks. The limit is a count:
// with 4 draw buffers, index 3 passes and 4 is refused.
UlxStatus DrawBufferIndexParamValidate(UlxContext* context, GLuint index) {
    ULX_REFUSE_IF(index >= context->settings->maxDrawBuffers, InvalidValue,
                  "target buffer index %d is greater than or equal to GL_MAX_DRAW_BUFFERS", index);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::Enable(UlxContext* context, GLenum capability) {
    ULX_REFUSE_IF(!IsSwitchable(*context->settings, capability), InvalidEnum,
                  "unable to enable capability %d because it is an invalid enum", capability);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::Disable(UlxContext* context, GLenum capability) {
    ULX_REFUSE_IF(!IsSwitchable(*context->settings, capability), InvalidEnum,
                  "unable to disable capability %d because it is an invalid enum", capability);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::IsEnabled(UlxContext* context, GLenum capability) {
    // Asks the table directly, so the settings that IsSwitchable looks at don't narrow what may be
    // queried.
    ULX_REFUSE_IF(!UlxStateQuery::IsCapability(capability), InvalidEnum,
                  "unable to determine state of capability %d because it is an invalid enum", capability);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::Enablei(UlxContext* context, GLenum capability, GLuint index) {
    return IndexedCapabilityParamValidate(context, "enable", capability, index);
}

UlxStatus UlxGlCheck::Disablei(UlxContext* context, GLenum capability, GLuint index) {
    return IndexedCapabilityParamValidate(context, "disable", capability, index);
}

UlxStatus UlxGlCheck::IsEnabledi(UlxContext* context, GLenum capability, GLuint index) {
    return IndexedCapabilityParamValidate(context, "check", capability, index);
}

UlxStatus UlxGlCheck::CullFace(UlxContext* context, GLenum mode) {
    ULX_REFUSE_IF(!IsFace(mode), InvalidEnum, "culling mode %d is an invalid enum", mode);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::FrontFace(UlxContext* context, GLenum mode) {
    ULX_REFUSE_IF(mode != GL_CW && mode != GL_CCW, InvalidEnum, "orientation mode %d is an invalid enum",
                  mode);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::LineWidth(UlxContext* context, GLfloat width) {
    // Written as a negated comparison to catch NaN too: NaN > 0 is false and so refused, whereas
    // width <= 0 would let it through.
    ULX_REFUSE_IF(!(width > 0), InvalidValue, "line width %f is less than or equal to zero", width);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::Scissor(UlxContext* context, GLint, GLint, GLsizei width, GLsizei height) {
    // An empty box is valid, and the corner may be negative, so x and y are not looked at.
    ULX_REFUSE_IF(width < 0 || height < 0, InvalidValue, "scissor box width %d or height %d is negative",
                  width, height);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::Viewport(UlxContext* context, GLint, GLint, GLsizei width, GLsizei height) {
    ULX_REFUSE_IF(width < 0 || height < 0, InvalidValue,
                  "viewport width %d or viewport height %d is negative", width, height);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::DepthFunc(UlxContext* context, GLenum function) {
    ULX_REFUSE_IF(!IsComparisonFunction(function), InvalidEnum,
                  "depth comparison function %d is an invalid enum", function);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::SampleMaski(UlxContext* context, GLuint word, GLbitfield) {
    // The limit is a count of words, so if there is one, word 0 alone passes.
    ULX_REFUSE_IF(word >= UlxStateQuery::IndexCount(context, UlxStateIndex::SampleMaskWord), InvalidValue,
                  "sample index %d is greater than or equal to GL_MAX_SAMPLE_MASK_WORDS", word);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::PatchParameteri(UlxContext* context, GLenum pname, GLint value) {
    ULX_REFUSE_IF(pname != GL_PATCH_VERTICES, InvalidEnum, "pname %d must be GL_PATCH_VERTICES", pname);
    // Zero and negative values are caught first, so the cast sees positive numbers and the
    // unsigned comparison is exact.
    ULX_REFUSE_IF(value < 1 || u32(value) > context->settings->maxPatchVertices, InvalidValue,
                  "value %d is less than or equal to zero, or value %d is greater than GL_MAX_PATCH_VERTICES",
                  value, value);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::Hint(UlxContext* context, GLenum target, GLenum hint) {
    // This target has hints of its own, so it must be settled before the common tests, which would
    // refuse it. GL_FASTEST and GL_NICEST are not valid for it, GL_DONT_CARE is.
    if (target == GL_BINNING_CONTROL_HINT_TOVN) {
        ULX_REFUSE_IF(!UlxIsOneOf(hint, {GL_CPU_OPTIMIZED_TOVN, GL_GPU_OPTIMIZED_TOVN,
                                         GL_RENDER_DIRECT_TO_FRAMEBUFFER_TOVN, GL_DONT_CARE}),
                      InvalidEnum, "binning control hint %d is an invalid enum", hint);
        return UlxStatus::Ok;
    }
    ULX_REFUSE_IF(!UlxIsOneOf(target, {GL_GENERATE_MIPMAP_HINT, GL_TEXTURE_COMPRESSION_HINT_TOVN,
                                       GL_FRAGMENT_SHADER_DERIVATIVE_HINT}),
                  InvalidEnum, "target %d is an invalid enum", target);
    ULX_REFUSE_IF(!UlxIsOneOf(hint, {GL_DONT_CARE, GL_FASTEST, GL_NICEST}), InvalidEnum,
                  "hint %d is an invalid enum", hint);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::PixelStorei(UlxContext* context, GLenum pname, GLint value) {
    // An extra test for the two alignments, which then go through the common tests as well.
    if (pname == GL_PACK_ALIGNMENT || pname == GL_UNPACK_ALIGNMENT) {
        // The cast makes a negative value huge, so -4 is refused along with 0 and 3.
        ULX_REFUSE_IF(!UlxIsOneOf(GLenum(value), {1, 2, 4, 8}), InvalidValue,
                      "pixel storage parameter %d is outside the given range for %s", value,
                      pname == GL_PACK_ALIGNMENT ? "GL_PACK_ALIGNMENT" : "GL_UNPACK_ALIGNMENT");
    }
    // Built from the same list as the cases of GlPixelStorei, so a name added there is both
    // accepted and stored.
    static constexpr std::initializer_list<GLenum> kNames = {
#define PIXEL_STORE(name, member) name,
#include "ulx/context/ulxpixelstore.def"
    };
    ULX_REFUSE_IF(!UlxIsOneOf(pname, kNames), InvalidEnum, "pixel storage name %d is an invalid enum", pname);
    // Zero is fine for names other than the alignments, which have passed their narrower test by
    // now.
    ULX_REFUSE_IF(value < 0, InvalidValue,
                  "pixel storage parameter %d is outside the given range for pname %d", value, pname);
    return UlxStatus::Ok;
}

// --- What the OpenGL ES 1 library needs

UlxStatus UlxGlCheck::AlphaFuncTOVN(UlxContext* context, GLenum function, GLclampf) {
    // The reference value needs no check, as the handler clamps it.
    ULX_REFUSE_IF(!IsComparisonFunction(function), InvalidEnum, "alpha test function %d is an invalid enum",
                  function);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::ClipPlanefTOVN(UlxContext* context, GLenum plane, GLfloat*) {
    // Needs the clip plane extension itself, while enabling a plane is also possible with the one
    // for clip distances. It is tested first, so a wrong plane is only told of where the extension
    // is on.
    ULX_REFUSE_IF(!context->settings->glExtTovnUserClipPlanes, InvalidOperation,
                  "Internal Error. Operation not supported.");
    // The handler subtracts GL_CLIP_PLANE0_TOVN to get an index, and this range keeps that index
    // from 0 to 5.
    ULX_REFUSE_IF(
        plane < GL_CLIP_PLANE0_TOVN || plane > GL_CLIP_PLANE5_TOVN, InvalidEnum,
        "clippling plane p %d must be less than GL_CLIP_PLANE0_TOVN or greater than GL_CLIP_PLANE5_TOVN",
        plane);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::FogfvAMD(UlxContext* context, GLenum pname, const GLfloat*) {
    // The handler does nothing, so an error from here is all that a call can lead to.
    ULX_REFUSE_IF(pname != GL_FOG_COLOR_AMD, InvalidEnum, "pname %d must be GL_FOG_COLOR_AMD", pname);
    return UlxStatus::Ok;
}
