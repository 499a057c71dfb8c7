/*
 * Checks the arguments of the getters, and of the logic operation, before they are acted on.
 * ULX_REFUSE_IF leaves the function with the given error and message when its condition holds, so
 * the order of the tests decides which error the application sees. Plain state queries share a
 * check of the name, indexed ones a check of name and index. Queries of the read format, sample
 * positions and strings have rules of their own, which depend on the read framebuffer, the sample
 * count and the extension list.
 */
#include "ulx/command/ulxglcheck.h"
#include "ulx/context/ulxstatequery.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxframebuffer.h"

namespace {

// Tests only that the name is one of state, not whether its value suits the type asked for; the
// getters of all types can therefore share it.
UlxStatus StateNameParamValidate(UlxContext* context, GLenum name) {
    ULX_REFUSE_IF(!UlxStateQuery::IsStateName(name), InvalidEnum,
                  "parameter value to be queried %d is an invalid enum", name);
    return UlxStatus::Ok;
}

// What is said of an index beyond the range; null for the state that the indexed getters don't answer.
const char* IndexMessage(UlxStateIndex index) {
    // Each text is a format with one %d, which the caller fills with the index. A new kind of
    // index needs a case here, or its names are refused as invalid enums.
    switch (index) {
        case UlxStateIndex::StorageBuffer:
            return "the element index %d is greater than or equal to the max shader storage buffer bindings";
        case UlxStateIndex::AtomicCounterBuffer:
            return "the element index %d is greater than or equal to the max atomic counter buffer bindings";
        case UlxStateIndex::ComputeDimension:
            return "the element index %d is larger than the computer shader dimensions";
        case UlxStateIndex::SampleMaskWord:
            return "the element index %d is greater than the max samples";
        case UlxStateIndex::ImageUnit:
            return "the element index %d is greater than or equal to the max image units";
        case UlxStateIndex::UniformBuffer:
            return "the element index %d is greater than or equal to the max uniform buffer bindings";
        case UlxStateIndex::FeedbackBuffer:
            return "the element index %d is greater than or equal to the maximum number of transform "
                   "feedback "
                   "binding points";
        case UlxStateIndex::DrawBuffer:
            return "target buffer index %d is greater than or equal to GL_MAX_DRAW_BUFFERS";
        case UlxStateIndex::VertexBinding:
            return "the element index %d is greater than or equal to the max vertex buffer bindings";
        default:
            return nullptr;
    }
}

// The name is judged before the index, because the range depends on what the name counts. An
// unknown name with a huge index is thus InvalidEnum, not InvalidValue.
UlxStatus GetIndexedParamValidate(UlxContext* context, GLenum name, GLuint index) {
    const UlxStateIndex counted = UlxStateQuery::IndexOf(name);
    const char* message = IndexMessage(counted);
    // A null message means that the name has no indexed getter. GL_BLEND is refused by name: GL
    // has it as an indexed capability, asked for with glIsEnabledi and not with these getters.
    ULX_REFUSE_IF(!message || name == GL_BLEND, InvalidEnum, "query target %d is an invalid enum", name);
    // The count is the first index refused: with 4 bindings, 3 passes and 4 is InvalidValue.
    ULX_REFUSE_IF(index >= UlxStateQuery::IndexCount(context, counted), InvalidValue, message, index);
    return UlxStatus::Ok;
}

// The preferred read format and type depend on the image that would be read, so there has to be
// one. The tests go from the whole framebuffer to the selected attachment and then to its image.
UlxStatus ReadFormatParamValidate(UlxContext* context) {
    UlxFramebufferObject* framebuffer = context->api.readFramebuffer;
    // The default framebuffer needs none of the tests below.
    if (framebuffer->IsDefault()) return UlxStatus::Ok;
    ULX_REFUSE_IF(framebuffer->IsComplete() != GL_FRAMEBUFFER_COMPLETE, InvalidOperation,
                  "read framebuffer is not complete");
    const UlxFramebufferAttachment* attachment = framebuffer->ReadAttachment();
    // Has to precede the next test, which dereferences the attachment.
    ULX_REFUSE_IF(!attachment, InvalidOperation, "selected read buffer has no attachemnts");
    ULX_REFUSE_IF(
        !attachment->object, InvalidOperation,
        "read framebuffer is a framebuffer object and the selected read buffer has no image attached");
    return UlxStatus::Ok;
}

}  // namespace

UlxStatus UlxGlCheck::GetBooleanv(UlxContext* context, GLenum name, GLboolean*) {
    return StateNameParamValidate(context, name);
}

UlxStatus UlxGlCheck::GetFloatv(UlxContext* context, GLenum name, GLfloat*) {
    return StateNameParamValidate(context, name);
}

UlxStatus UlxGlCheck::GetIntegerv(UlxContext* context, GLenum name, GLint*) {
    // These two names skip the test of state names and depend on the read framebuffer instead.
    // Only this getter treats them so; the others pass them to StateNameParamValidate.
    bool isReadFormat =
        name == GL_IMPLEMENTATION_COLOR_READ_FORMAT || name == GL_IMPLEMENTATION_COLOR_READ_TYPE;
    return isReadFormat ? ReadFormatParamValidate(context) : StateNameParamValidate(context, name);
}

UlxStatus UlxGlCheck::GetInteger64v(UlxContext* context, GLenum name, GLint64*) {
    return StateNameParamValidate(context, name);
}

UlxStatus UlxGlCheck::GetFixedvAMD(UlxContext* context, GLenum name, GLfixed*) {
    return StateNameParamValidate(context, name);
}

// The logic operations are among the names of state; the handler ignores the others.
UlxStatus UlxGlCheck::LogicOpAMD(UlxContext* context, GLenum operation) {
    return StateNameParamValidate(context, operation);
}

UlxStatus UlxGlCheck::GetBooleani_v(UlxContext* context, GLenum name, GLuint index, GLboolean*) {
    return GetIndexedParamValidate(context, name, index);
}

UlxStatus UlxGlCheck::GetIntegeri_v(UlxContext* context, GLenum name, GLuint index, GLint*) {
    return GetIndexedParamValidate(context, name, index);
}

UlxStatus UlxGlCheck::GetInteger64i_v(UlxContext* context, GLenum name, GLuint index, GLint64*) {
    return GetIndexedParamValidate(context, name, index);
}

UlxStatus UlxGlCheck::GetMultisamplefv(UlxContext* context, GLenum pname, GLuint index, GLfloat*) {
    ULX_REFUSE_IF(pname != GL_SAMPLE_POSITION, InvalidEnum,
                  "sample parameter name %d must be GL_SAMPLE_POSITION", pname);
    // Zero samples refuse every index, since no unsigned index is below 0. With 4 samples, 0 to 3
    // pass.
    GLuint samples = 0;
    UlxStateQuery::GetApiState(context, GL_SAMPLES, &samples, UlxGetType::Integer);
    ULX_REFUSE_IF(index >= samples, InvalidValue, "sample index %d is greater than or equal to GL_SAMPLES",
                  index);
    return UlxStatus::Ok;
}

// The list matches the names for which GlGetString has a text. A name added here alone would make
// that function return null without an error.
UlxStatus UlxGlCheck::GetString(UlxContext* context, GLenum name) {
    ULX_REFUSE_IF(
        !UlxIsOneOf(name, {GL_VENDOR, GL_RENDERER, GL_VERSION, GL_EXTENSIONS, GL_SHADING_LANGUAGE_VERSION}),
        InvalidEnum, "name %d is an invalid enum", name);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetStringi(UlxContext* context, GLenum name, GLuint index) {
    ULX_REFUSE_IF(name != GL_EXTENSIONS, InvalidEnum, "name %d must be GL_EXTENSIONS", name);
    // Uses the same count as GlGetStringi, so an index that passes has a name there. With no
    // extensions, every index is refused.
    ULX_REFUSE_IF(index >= context->settings->glExtensions.count, InvalidValue,
                  "index of the string %d is outside the valid range for the indexed state name %d", index,
                  name);
    return UlxStatus::Ok;
}
