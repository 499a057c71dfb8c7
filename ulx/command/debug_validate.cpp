/*
 * Checks the arguments of the debug message, label and marker commands before they run. A check
 * returns Ok, the GL error it has reported, or Failed for a call that is to be dropped without a
 * GL error. The label commands of KHR_debug and EXT_debug_label share their helpers and pass in
 * the error that a missing object should give. Length limits and the depth of the group stack come
 * from the device settings, the current depth from the context's khrDebug state.
 */
#include <cstring>

#include "ulx/command/debug.h"
#include "ulx/command/ulxglcheck.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxnamespace.h"

namespace {

constexpr char kUnknownSource[] = "message source %d is an invalid enum";
constexpr char kUnknownType[] = "message type %d is an invalid enum";
constexpr char kUnknownSeverity[] = "message severity %d is an invalid enum";
// Used when the length is negative, in which case the text itself was measured and found too long.
constexpr char kLongMessage[] =
    "message length %d is negative or message string is greater than max message length";

bool IsMessageType(GLenum type) {
    return type >= GL_DEBUG_TYPE_ERROR && type <= GL_DEBUG_TYPE_POP_GROUP;
}

// The sources an application may use for its own messages and groups. DebugMessageControl()
// accepts the others too, since it filters messages of every origin.
bool IsApplicationSource(GLenum source) {
    return source == GL_DEBUG_SOURCE_APPLICATION || source == GL_DEBUG_SOURCE_THIRD_PARTY;
}

bool IsSeverity(GLenum severity) {
    return severity == GL_DONT_CARE || UlxKhrSeverityBit(severity);
}

// A negative length stands for a terminated text.
bool IsTooLong(GLsizei length, const GLchar* text, u32 limit) {
    // The limit leaves room for a terminator: with a limit of 8, a text of 7 characters passes and
    // one of 8 is refused, whether measured or given by length. strnlen reads no further than the
    // limit, so a result equal to it means that no terminator was found in time. A null text with
    // a negative length passes.
    return length < 0 ? text && strnlen(text, limit) == limit : length > 0 && u32(length) >= limit;
}

UlxStatus LabelLengthParamValidate(UlxContext* context, GLsizei length, const GLchar* label) {
    // The message depends on the sign of the length, because for a negative one the number says
    // nothing about how long the label is.
    ULX_REFUSE_IF(IsTooLong(length, label, context->settings->maxLabelLength), InvalidValue,
                  length < 0 ? "label length %d is negative or label string is greater than max label length"
                             : "label length %d is greater than max label length",
                  length);
    return UlxStatus::Ok;
}

// KHR_debug and EXT_debug_label differ in the error for an object that is `missing`.
UlxStatus LabelObjectEXTParamValidate(UlxContext* context, GLenum identifier, GLuint name,
                                      UlxStatus missing) {
    const UlxNamespace* names = GetUlxNamespaceForGLtype(context, identifier);
    // Syncs do have a namespace, but they are named by pointer and have commands of their own, so
    // their type is refused here.
    ULX_REFUSE_IF(!names || identifier == GL_SYNC_FENCE, InvalidEnum, "GL type %d is an invalid enum",
                  identifier);
    if (names->HasObject(name)) return UlxStatus::Ok;
    // Reports directly, since the error is an argument here, while ULX_REFUSE_IF is given a fixed
    // error name.
    context->SetErrorWithMessage(missing, kUlxDebugApi, UlxKhrDebugType::Error,
                                 "unable to find object %d of type %d", name, identifier);
    return missing;
}

UlxStatus LabelOutputParamValidate(UlxContext* context, GLsizei bufSize, const GLsizei* length,
                                   const GLchar* label) {
    // With neither output there is nothing to write, so the call is dropped without a GL error.
    // One of the two is enough to go on.
    if (!length && !label) {
        context->ReportIgnoredCall("unable to query object label with a NULL label or a NULL length");
        return UlxStatus::Failed;
    }
    ULX_REFUSE_IF(bufSize < 0, InvalidValue, "the buffer size of the label bufSize %d is negative", bufSize);
    return UlxStatus::Ok;
}

UlxStatus LabeledSyncParamValidate(UlxContext* context, const void* sync) {
    // A pointer too large to be a sync handle turns into name 0, so this look-up covers it along
    // with handles of deleted syncs.
    ULX_REFUSE_IF(!context->shareGroup->syncs->HasObject(SyncNameOf(sync)), InvalidValue,
                  "unable to locate label object from ptr");
    return UlxStatus::Ok;
}

}  // namespace

UlxStatus UlxGlCheck::DebugMessageControl(UlxContext* context, GLenum source, GLenum type, GLenum severity,
                                          GLsizei count, const GLuint*, GLboolean) {
    ULX_REFUSE_IF(count < 0, InvalidValue, "message count %d is negative", count);
    ULX_REFUSE_IF(type != GL_DONT_CARE && !IsMessageType(type), InvalidEnum, kUnknownType, type);
    // The source values of KHR_debug are consecutive from GL_DEBUG_SOURCE_API to
    // GL_DEBUG_SOURCE_OTHER, so a range test covers them.
    ULX_REFUSE_IF(source != GL_DONT_CARE && (source < GL_DEBUG_SOURCE_API || source > GL_DEBUG_SOURCE_OTHER),
                  InvalidEnum, kUnknownSource, source);
    ULX_REFUSE_IF(!IsSeverity(severity), InvalidEnum, kUnknownSeverity, severity);
    // Ids have a meaning only within one source and one type, so both must be given, and a
    // severity can't narrow the choice further. Three ids with source APPLICATION and type ERROR
    // pass with GL_DONT_CARE as severity and are refused with HIGH. With count 0, any mix of valid
    // values passes.
    ULX_REFUSE_IF(count > 0 && (source == GL_DONT_CARE || type == GL_DONT_CARE || severity != GL_DONT_CARE),
                  InvalidOperation,
                  "the combination of message type %d, source %d, and severity %d  is invalid", type, source,
                  severity);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::DebugMessageInsert(UlxContext* context, GLenum source, GLenum type, GLuint,
                                         GLenum severity, GLsizei length, const GLchar* text) {
    ULX_REFUSE_IF(!IsMessageType(type), InvalidEnum, kUnknownType, type);
    ULX_REFUSE_IF(!IsApplicationSource(source), InvalidEnum, kUnknownSource, source);
    ULX_REFUSE_IF(!IsSeverity(severity), InvalidEnum, kUnknownSeverity, severity);
    // Allows the same lengths as PushDebugGroup(), because both commands put their text into a
    // debug message.
    ULX_REFUSE_IF(IsTooLong(length, text, context->settings->maxDebugMessageLength), InvalidValue,
                  length < 0 ? kLongMessage : "message length %d is greater than the max message length",
                  length);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetDebugMessageLog(UlxContext* context, GLuint, GLsizei bufSize, GLenum*, GLenum*,
                                         GLuint*, GLenum*, GLsizei*, GLchar* texts) {
    // The size only matters if texts are wanted, just as GlGetDebugMessageLog() reads it only
    // while it copies them.
    ULX_REFUSE_IF(bufSize < 0 && texts, InvalidValue, "message bufSize %d is negative", bufSize);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::PushDebugGroup(UlxContext* context, GLenum source, GLuint, GLsizei length,
                                     const GLchar* text) {
    ULX_REFUSE_IF(!IsApplicationSource(source), InvalidEnum, kUnknownSource, source);
    ULX_REFUSE_IF(IsTooLong(length, text, context->settings->maxDebugMessageLength), InvalidValue,
                  length < 0 ? kLongMessage : "message length %d greater than the max message length",
                  length);
    // The count includes the default group at the bottom. With a maximum depth of 4, three pushes
    // fill the stack and the fourth is refused as an overflow.
    ULX_REFUSE_IF(context->khrDebug.groups.count >= context->settings->maxDebugGroupStackDepth, StackOverflow,
                  "unable to add log message because the KHR debug stack would overflow");
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::PopDebugGroup(UlxContext* context) {
    // One remaining group is the default one, which was never pushed and so can't be popped.
    ULX_REFUSE_IF(context->khrDebug.groups.count == 1, StackUnderflow,
                  "unable to remove log message because the KHR debug stack would underflow");
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::ObjectLabel(UlxContext* context, GLenum identifier, GLuint name, GLsizei length,
                                  const GLchar* label) {
    // The object is tested first, so an unknown type gives InvalidEnum even if the label is too
    // long as well.
    ULX_TRY(LabelObjectEXTParamValidate(context, identifier, name, UlxStatus::InvalidValue));
    return LabelLengthParamValidate(context, length, label);
}

UlxStatus UlxGlCheck::GetObjectLabel(UlxContext* context, GLenum identifier, GLuint name, GLsizei bufSize,
                                     GLsizei* length, GLchar* label) {
    // A call without any output is dropped here, before its type or name could raise an error.
    ULX_TRY(LabelOutputParamValidate(context, bufSize, length, label));
    return LabelObjectEXTParamValidate(context, identifier, name, UlxStatus::InvalidValue);
}

UlxStatus UlxGlCheck::ObjectPtrLabel(UlxContext* context, const void* sync, GLsizei length,
                                     const GLchar* label) {
    // The length is tested before the sync, the other way round than in ObjectLabel(). Both tests
    // give InvalidValue, so this only decides which message appears.
    ULX_TRY(LabelLengthParamValidate(context, length, label));
    return LabeledSyncParamValidate(context, sync);
}

UlxStatus UlxGlCheck::GetObjectPtrLabel(UlxContext* context, const void* sync, GLsizei bufSize,
                                        GLsizei* length, GLchar* label) {
    if (!length || !label) return UlxStatus::Ok;
    ULX_REFUSE_IF(bufSize < 0, InvalidValue, "label bufSize %d is negative", bufSize);
    return LabeledSyncParamValidate(context, sync);
}

UlxStatus UlxGlCheck::LabelObjectEXT(UlxContext* context, GLenum identifier, GLuint name, GLsizei length,
                                     const GLchar*) {
    // In this extension 0 already stands for a terminated text, so a negative length has no
    // meaning and is an error, unlike in ObjectLabel().
    ULX_REFUSE_IF(length < 0, InvalidValue, "label length %d is negative", length);
    // The extension wants InvalidOperation for a missing object, where the KHR command gives
    // InvalidValue.
    return LabelObjectEXTParamValidate(context, identifier, name, UlxStatus::InvalidOperation);
}

UlxStatus UlxGlCheck::GetObjectLabelEXT(UlxContext* context, GLenum identifier, GLuint name, GLsizei bufSize,
                                        GLsizei* length, GLchar* label) {
    ULX_TRY(LabelOutputParamValidate(context, bufSize, length, label));
    return LabelObjectEXTParamValidate(context, identifier, name, UlxStatus::InvalidOperation);
}

UlxStatus UlxGlCheck::InsertEventMarkerEXT(UlxContext* context, GLsizei length, const GLchar* marker) {
    // A negative length is reported but doesn't stop the call: GlInsertEventMarkerEXT() then reads
    // the marker up to its terminator. Only a null marker makes the check fail, so length -3 with
    // a valid marker still returns Ok.
    if (length < 0)
        context->ReportIgnoredCall("string length %d of the string passed in marker is negative", length);
    if (!marker) context->ReportIgnoredCall("unable to insert a NULL event marker");
    return marker ? UlxStatus::Ok : UlxStatus::Failed;
}
