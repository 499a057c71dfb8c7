/*
 * Carries out the debug commands of a context. Messages and debug groups go to the context's
 * khrDebug state, which also holds the callback and the log that applications read back. Label
 * commands first turn the GL type into a namespace, then find the object there and work on it
 * under the namespace's lock. The EXT label commands only adapt their arguments and call the KHR
 * ones. Group markers have a stack of their own, groupMarkers, which is separate from the KHR
 * groups and owns its strings.
 */
#include "ulx/command/debug.h"

#include <algorithm>
#include <cstring>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/util/ulxdeferredwork.h"

// KHR_debug, object labels, and the markers of EXT_debug_marker.

namespace {

// Calls use(object), if there is one, while no other context can change its label.
template <class Use>
void WithLabeledObject(UlxContext* context, GLenum identifier, GLuint name, const Use& use) {
    const UlxNamespace* names = GetUlxNamespaceForGLtype(context, identifier);
    // An unknown type, like an unknown name below, ends the command without an error; reporting
    // those is the job of the checks in UlxGlCheck.
    if (!names) return;
    // The lock is taken before the look-up and held until the function returns, so it covers both
    // finding the object and using it.
    UlxNamespaceLock lock(*names);
    if (UlxGlObject* object = names->Lookup(name)) use(object);
}

// The marker commands call this before they change anything, so the output shows the stack as it
// was ahead of the new marker.
void ExtDebugMarkerLogDump(const UlxList<char*>& markers) {
    if (!UlxDebugOn(kUlxDebugInternal)) return;
    for (const char* marker : markers) UlxDbgOutputMsg("Stack: Group %s", marker);
}

// The extensions say 0 for a terminated text, where KHR_debug has a negative length.
GLsizei KhrLengthOf(GLsizei length) {
    return length == 0 ? -1 : length;
}

}  // namespace

UlxNamespace* GetUlxNamespaceForGLtype(const UlxContext* context, GLenum identifier) {
    const UlxShareGroup& shared = *context->shareGroup;
    switch (identifier) {
        case GL_TEXTURE:
            return shared.textures;
        case GL_BUFFER:
        case GL_BUFFER_OBJECT_EXT:
            return shared.buffers;
        case GL_SHADER:
        case GL_PROGRAM:
        case GL_SHADER_OBJECT_EXT:
        case GL_PROGRAM_OBJECT_EXT:
            // GL draws shader and program names from one set, so a single namespace serves all
            // four identifiers.
            return shared.programs;
        case GL_PROGRAM_PIPELINE:
        case GL_PROGRAM_PIPELINE_OBJECT_EXT:
            return shared.pipelines;
        case GL_RENDERBUFFER:
            return shared.renderbuffers;
        case GL_SAMPLER:
            return shared.samplers;
        case GL_SYNC_FENCE:
            return shared.syncs;
        case GL_QUERY:
        case GL_QUERY_OBJECT_EXT:
            // From here on the objects are containers or queries, which GL doesn't share between
            // contexts, so their namespaces hang on the context and not on the share group.
            return context->queries;
        case GL_FRAMEBUFFER:
            return context->framebuffers;
        case GL_TRANSFORM_FEEDBACK:
            return context->transformFeedbacks;
        case GL_VERTEX_ARRAY:
        case GL_VERTEX_ARRAY_OBJECT_EXT:
            return context->vertexArrays;
        default:
            return nullptr;
    }
}

// ---- Messages ----

void UlxContext::GlDebugMessageControl(GLenum glSource, GLenum glType, GLenum severity, GLsizei count,
                                       const GLuint* ids, GLboolean enable) {
    const UlxKhrDebugSource source = GLToUlxKHRDebugSource(glSource);
    const UlxKhrDebugType type = GLToUlxKHRDebugType(glType);
    // A count of 0 selects messages by severity, a positive one by the listed ids. The ids don't
    // use the severity, which DebugMessageControl() in UlxGlCheck requires to be GL_DONT_CARE
    // then. A positive count with null ids does nothing.
    if (count == 0) khrDebug.ControlSeverity(source, type, severity, enable);
    if (count > 0 && ids) khrDebug.ControlIds(source, type, {ids, std::size_t(count)}, enable);
}

void UlxContext::GlDebugMessageInsert(GLenum source, GLenum type, GLuint id, GLenum severity, GLsizei length,
                                      const GLchar* text) {
    UlxProcessKHRText(&khrDebug, GLToUlxKHRDebugSource(source), GLToUlxKHRDebugType(type), severity, id,
                      length, text);
}

void UlxContext::GlDebugMessageCallback(GLDEBUGPROC callback, const void* userParam) {
    // Runs only when a callback replaces none, and before the new one is stored. Swapping one
    // callback for another skips it; removing a callback and installing one later goes through it
    // again.
    if (callback && !khrDebug.callback) {
        UlxDeferredWork::Expect();
        shareGroup->StopSkippingLocks();
    }
    khrDebug.callback = callback;
    khrDebug.userParam = userParam;
}

void UlxContext::GlGetPointerv(GLenum pname, void** pointer) {
    // Any other pname leaves the caller's pointer untouched.
    if (pname == GL_DEBUG_CALLBACK_FUNCTION) *pointer = reinterpret_cast<void*>(khrDebug.callback);
    if (pname == GL_DEBUG_CALLBACK_USER_PARAM) *pointer = const_cast<void*>(khrDebug.userParam);
}

GLuint UlxContext::GlGetDebugMessageLog(GLuint count, GLsizei bufSize, GLenum* sources, GLenum* types,
                                        GLuint* ids, GLenum* severities, GLsizei* lengths, GLchar* texts) {
    GLuint taken = 0;
    // Hands out messages from the oldest on, until enough are taken or the log is empty.
    for (; taken < count && khrDebug.OldestMessage(); ++taken) {
        const UlxKhrDebugMessage& message = *khrDebug.OldestMessage();
        const GLsizei length = GLsizei(message.length);
        if (texts) {
            // A text that doesn't fit ends the loop with its message still in the log. With
            // bufSize 20 and lengths 12 and 10, the first leaves 8 bytes, the second stays for a
            // later call, and 1 is returned. Without a text buffer, bufSize doesn't matter.
            if (length > bufSize) break;
            // The texts are packed end to end, as copy_n returns the position after the last
            // character. It adds no terminator, so message.length has to include one if the reader
            // is to get it.
            texts = std::copy_n(message.text, length, texts);
            bufSize -= length;
        }
        if (sources) sources[taken] = UlxToGLKHRDebugSource(message.source);
        if (types) types[taken] = UlxToGLKHRDebugType(message.type);
        if (ids) ids[taken] = message.id;
        if (severities) severities[taken] = message.severity;
        if (lengths) lengths[taken] = length;
        // Must come last, because `message` refers to the entry that is dropped here.
        khrDebug.DropOldestMessage();
    }
    return taken;
}

void UlxContext::GlPushDebugGroup(GLenum source, GLuint id, GLsizei length, const GLchar* message) {
    SetError(khrDebug.PushGroup(source, id, length, message));
}

void UlxContext::GlPopDebugGroup() {
    // The group at the bottom has to stay; PopDebugGroup() in UlxGlCheck refuses the call when it
    // is the only one left.
    khrDebug.PopGroup();
}

// ---- Labels ----

void UlxContext::GlObjectLabel(GLenum identifier, GLuint name, GLsizei length, const GLchar* label) {
    WithLabeledObject(this, identifier, name,
                      [&](UlxGlObject* object) { SetError(object->SetLabelName(length, label)); });
}

void UlxContext::GlGetObjectLabel(GLenum identifier, GLuint name, GLsizei bufSize, GLsizei* length,
                                  GLchar* label) {
    WithLabeledObject(this, identifier, name,
                      [&](UlxGlObject* object) { object->GetLabelName(bufSize, length, label); });
}

void UlxContext::GlObjectPtrLabel(const void* sync, GLsizei length, const GLchar* label) {
    // The handle becomes an ordinary name, so syncs go through the same look-up and lock as all
    // other labeled objects.
    GlObjectLabel(GL_SYNC_FENCE, SyncNameOf(sync), length, label);
}

void UlxContext::GlGetObjectPtrLabel(const void* sync, GLsizei bufSize, GLsizei* length, GLchar* label) {
    GlGetObjectLabel(GL_SYNC_FENCE, SyncNameOf(sync), bufSize, length, label);
}

void UlxContext::GlLabelObjectEXT(GLenum identifier, GLuint name, GLsizei length, const GLchar* label) {
    // Length 0 becomes -1, so the KHR command reads up to the terminator; a length of 5 stays 5.
    GlObjectLabel(identifier, name, KhrLengthOf(length), label);
}

void UlxContext::GlGetObjectLabelEXT(GLenum identifier, GLuint name, GLsizei bufSize, GLsizei* length,
                                     GLchar* label) {
    // bufSize is the room in the caller's buffer and not the length of a text, so it needs no
    // conversion.
    GlGetObjectLabel(identifier, name, bufSize, length, label);
}

// ---- Markers ----

void UlxContext::GlInsertEventMarkerEXT(GLsizei length, const GLchar* marker) {
    ExtDebugMarkerLogDump(groupMarkers);
    if (!marker) return;
    // In printf formats a negative precision counts as none given, so the -1 from KhrLengthOf()
    // prints the marker up to its terminator.
    constexpr char kFormat[] = "Debug Marker: Insert event %.*s";
    if (UlxDebugOn(kUlxDebugInternal)) UlxDbgOutputMsg(kFormat, KhrLengthOf(length), marker);
    if (UlxTracingOn(kUlxTraceRendering)) UlxTraceMessage(kFormat, KhrLengthOf(length), marker);
}

void UlxContext::GlPushGroupMarkerEXT(GLsizei length, const GLchar* marker) {
    ExtDebugMarkerLogDump(groupMarkers);
    // The marker is copied because the list keeps it until the matching pop, long after the
    // caller's string may be gone.
    char* copy = marker ? UlxStrNDup(marker, KhrLengthOf(length)) : nullptr;
    if (!copy) return;
    if (UlxDebugOn(kUlxDebugInternal)) UlxDbgOutputMsg("Marker: Push group %s", copy);
    // If the list can't grow, the copy is freed and no trace section starts, so a section is only
    // opened for a marker that a later pop will find.
    if (!groupMarkers.Append(copy)) return UlxFree(copy);
    if (UlxTracingOn(kUlxTraceRendering)) UlxTraceStart("%s", copy);
}

void UlxContext::GlPopGroupMarkerEXT() {
    // A pop without a matching push is ignored and must not end a trace section that something
    // else began.
    if (groupMarkers.count == 0) return;
    if (UlxTracingOn(kUlxTraceRendering)) UlxTraceEnd();
    // The list gives up its newest string, which was allocated by the push and is freed here.
    UlxFree(groupMarkers.TakeLast());
}
