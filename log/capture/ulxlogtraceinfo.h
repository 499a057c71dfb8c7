#pragma once

#include "include/eglulxif.h"
#include "include/gles.h"
#include "log/capture/jormarray.h"
#include "log/capture/ulxlogcall.h"
#include "log/capture/ulxlogids.h"
#include "ulx/program/ulxshadersource.h"

class UlxContext;
class UlxGfxMem;
struct UlxDispatch;
struct UlxLogGlSharedTraceInfo;
struct UlxSubResource;

// The objects that the application has made and how it made them, which the driver's own objects don't
// remember. The trace functions (jormtracefunctions.cpp) keep these records, and a snapshot is written from
// them. The logger's mutex guards them all. An object for whose record there is no memory goes untracked.

// A list that deletes the records it still holds when it ends.
template <class Record>
class JormRecordList : public UlxList<Record*> {
public:
    ~JormRecordList() {
        for (Record* record : *this) delete record;
    }

    // Takes the record, which may be null, to the tail. Returns it; null when memory is short.
    Record* Adopt(Record* record) {
        if (record && this->Append(record)) return record;
        delete record;
        return nullptr;
    }
    void Delete(Record* record) {
        this->Remove(record);
        delete record;
    }
    void MoveToTail(Record* record) {
        UlxListNode* node = this->Find(record);
        this->Unlink(node);
        this->Link(node, this->tail);
    }
    // The first that matches, or null.
    template <class Predicate>
    Record* FindIf(const Predicate& matches) const {
        for (Record* record : *this) {
            if (matches(*record)) return record;
        }
        return nullptr;
    }
};

// --- EGL objects

struct JormDisplayInfo {
    u32 threadId = 0;
    EGLNativeDisplayType native = {};
    bool initialized = false;
    EGLSetBlobFuncANDROID setBlob = nullptr;
    EGLGetBlobFuncANDROID getBlob = nullptr;
};

// What the calls that create an object on a display have in common.
struct JormEglObjectInfo {
    u32 threadId = 0;
    UlxLogCall call = UlxLogCall::None;
    EGLDisplay display = EGL_NO_DISPLAY;
    JormArray<EGLint> attributes;  // with their EGL_NONE
    bool written = false;          // by the running snapshot
};

struct JormSurfaceInfo : JormEglObjectInfo {
    EGLConfig config = nullptr;
    void* native = nullptr;  // the window, pixmap or client buffer
    EGLenum clientBufferType = 0;
};

struct JormContextInfo : JormEglObjectInfo {
    EGLConfig config = nullptr;
    EGLContext shareContext = EGL_NO_CONTEXT;  // when that is destroyed, another one of the share group
};

struct JormImageInfo : JormEglObjectInfo {
    EGLContext context = EGL_NO_CONTEXT;
    EGLenum target = 0;
    EGLClientBuffer buffer = nullptr;
    // Only compared: the group and the memory of what it was made of, which another may have the name of by
    // now.
    const UlxLogGlSharedTraceInfo* shared = nullptr;
    const UlxGfxMem* memory = nullptr;
    u32 showing = 0;               // the textures and renderbuffers that show it
    bool destroyDeferred = false;  // the application has destroyed it, but these still need the record
};

struct JormSyncInfo : JormEglObjectInfo {
    EGLContext context = EGL_NO_CONTEXT;  // of a fence
    EGLenum type = 0;
};

struct UlxLogEglTraceInfo {
    UlxLogIdList<JormDisplayInfo> displays;
    UlxLogIdList<JormSurfaceInfo> surfaces;
    UlxLogIdList<JormContextInfo> contexts;
    UlxLogIdList<JormImageInfo> images;
    UlxLogIdList<JormSyncInfo> syncs;
};

// --- Textures, renderbuffers and framebuffers

// The call that has defined one image of a texture.
struct JormTexSubResInfo {
    // Whether the image is what the call makes. It isn't when GL had no memory for it, or when a command that
    // isn't tracked has replaced the image.
    bool Describes(const UlxContext* context, const UlxSubResource* image) const;

    UlxLogCall call = UlxLogCall::None;
    GLenum target = GL_NONE;  // the face of a cube map
    i32 level = 0;
    GLenum internalFormat = GL_NONE;
    i32 width = 0;
    i32 height = 0;
    i32 depth = 1;
    GLenum format = GL_NONE;  // GL_NONE, as the type, for the compressed calls
    GLenum type = GL_NONE;
    bool mipmapsGenerated = false;  // glGenerateMipmap has followed, from `baseLevel`
    u32 baseLevel = 0;
};

// The arguments of a glTexStorage* or glRenderbufferStorage* call.
struct JormStorageInfo {
    // Whether the call has made this first image.
    bool Describes(const UlxSubResource* image) const;

    UlxLogCall call = UlxLogCall::None;
    i32 levels = 1;
    i32 samples = 0;
    GLenum internalFormat = GL_NONE;
    i32 width = 0;
    i32 height = 0;
    i32 depth = 1;
    GLboolean fixedSampleLocations = GL_FALSE;
};

// What textures and renderbuffers have in common: either may show an EGL image.
struct JormPictureInfo {
    EGLImageKHR eglImage = EGL_NO_IMAGE_KHR;  // see UlxLogTraceInfo::SetEglImage
    JormStorageInfo storage;
};
using JormRenderbufferInfo = JormPictureInfo;

struct JormTextureInfo : JormPictureInfo {
    JormRecordList<JormTexSubResInfo> subResources;  // one for each level and face, the oldest first
};

// The last call that has attached something to a point; fields that it doesn't have are 0.
struct JormAttachmentInfo {
    UlxLogCall call = UlxLogCall::None;
    GLenum target = GL_NONE;  // of the texture or renderbuffer
    GLuint name = 0;
    i32 level = 0;
    i32 samples = 0;
    i32 layer = 0;  // also a z offset or a base view index
    i32 viewCount = 0;
};

struct JormFramebufferInfo {
    static constexpr u32 kPoints = 11;
    JormAttachmentInfo attachments[kPoints];  // by UlxFramebufferAttachmentType
};

// --- Shaders and programs

// A copy of the strings of glShaderSource or glCreateShaderProgramv.
class JormSources {
public:
    ~JormSources() { Clear(); }

    // The arguments are the application's. Nothing is kept when memory is short.
    void CopyShaderSource(i32 count, const char* const* newStrings, const i32* newLengths);
    void Clear();

    i32 Count() const { return strings.Count(); }
    const char* const* Strings() const { return strings.Data(); }
    const i32* Lengths() const { return lengths.Data(); }

private:
    JormArray<const char*> strings;  // owned; null for a null string and one of length 0
    JormArray<i32> lengths;
};

struct JormBinary {
    GLenum format = GL_NONE;
    JormArray<u8> bytes;
};

// What shaders were compiled from. A shader may have got another source since, and been compiled again, while
// the driver's record of a link still names this one.
struct JormCompiledSource {
    UlxShaderId id;
    JormSources sources;
    bool needed = false;  // see ForgetSources
};

struct JormShaderInfo {
    GLuint name = 0;  // see UlxLogGlSharedTraceInfo::RetireShaders
    GLenum type = GL_NONE;
    JormSources sources;
    JormBinary binary;
    u32 attachCount = 0;  // the stages of programs that hold it
    bool compiled = false;
    UlxShaderId compiledId;      // of the last compile
    bool sourceChanged = false;  // since then
    bool deleted = false;

    // What the running snapshot has written of it.
    struct Written {
        bool creation = false;
        bool deletion = false;
        u32 attachments = 0;
        const JormCompiledSource* source = nullptr;  // that it was compiled from last
        bool current = false;                        // it is as the application has it
    };
    Written written;
};

// The shaders that have had one name, the live one last. A program still needs the shaders that it was linked
// from when they are deleted and their names are reused.
using JormShadersInfo = JormRecordList<JormShaderInfo>;

struct JormProgramStage {
    JormShaderInfo* shader = nullptr;
    bool detached = false;
    bool written = false;  // by the running snapshot, for the link
};

// A location that the application has bound or asked for.
struct JormLocationInfo {
    UlxLogCall call = UlxLogCall::None;
    GLint location = 0;
    GLenum programInterface = GL_NONE;
    JormArray<char> name;  // terminated
};
using JormLocationList = JormRecordList<JormLocationInfo>;

// What a program may have been made of. Which of it, the driver's record of its last link tells
// (UlxLinkOrigin).
struct JormProgramInfo {
    ~JormProgramInfo();

    JormProgramStage stages[kUlxShaderStageCount];
    JormBinary binary;
    bool binaryIsOes = false;
    GLenum separableType = GL_NONE;
    JormSources separableSources;
    UlxShaderId separableId;
    JormLocationList attributeBindings;
    JormLocationList resourceLocations;
    JormLocationList fragmentDataLocations;
};

// --- Contexts

struct JormQueryInfo {
    GLenum target = GL_NONE;
};

struct JormFeedbackInfo {
    GLenum mode = GL_POINTS;  // of its last glBeginTransformFeedback
};

struct JormVertexArrayInfo {
    bool separateBindings = false;  // its last attribute was given by glVertexAttribFormat, not ...Pointer
};

// The objects of a share group.
struct UlxLogGlSharedTraceInfo {
    // The live shader of a name, or null.
    JormShaderInfo* GetShaderInfo(GLuint name);
    // The name has gone to a new shader or program. A deleted shader that had it is forgotten, or, if a
    // program needs it, gets a name that no application has: else a replay would take it for the new object.
    void RetireShaders(GLuint name);
    // Null when it isn't known.
    JormCompiledSource* GetSource(const UlxShaderId& id) const;
    // Calls visit(JormPictureInfo&) for all that show the image, or, for null, any image.
    template <class Visit>
    void ForEachShowing(EGLImageKHR image, const Visit& visit);

    u32 contextCount = 0;
    GLuint lastRetiredName = 0xFFFFFFFF;
    bool written = false;  // by the running snapshot
    UlxLogIdHashTable<UlxLogNoInfo> buffers;
    UlxLogIdHashTable<JormShadersInfo> shaders;  // outlive the programs
    JormRecordList<JormCompiledSource> sources;
    u32 mostSources = 64;  // before those that nobody needs are forgotten
    UlxLogIdHashTable<JormProgramInfo> programs;
    UlxLogIdHashTable<JormProgramInfo> deletedPrograms;  // but still in use
    UlxLogIdHashTable<UlxLogNoInfo> programPipelines;
    UlxLogIdHashTable<JormRenderbufferInfo> renderbuffers;
    UlxLogIdHashTable<UlxLogNoInfo> samplers;
    UlxLogIdHashTable<JormTextureInfo> textures;
    UlxLogIdList<UlxLogNoInfo> syncs;
};

template <class Visit>
void UlxLogGlSharedTraceInfo::ForEachShowing(EGLImageKHR image, const Visit& visit) {
    const auto search = [&](auto& table) {
        for (u32 name : table) {
            JormPictureInfo* info = table.GetInfo(name);
            if (info && info->eglImage && (!image || info->eglImage == image)) visit(*info);
        }
    };
    search(textures);
    search(renderbuffers);
}

// A context, and the objects that it doesn't share.
struct UlxLogContextTraceInfo {
    EGLContext context = EGL_NO_CONTEXT;
    UlxLogGlSharedTraceInfo* shared = nullptr;  // null when its share context wasn't tracked

    // Of its last eglMakeCurrent; null before the first. Releasing the context changes nothing.
    UlxDispatch* dispatch = nullptr;
    u32 threadId = 0;
    EGLDisplay display = EGL_NO_DISPLAY;
    EGLSurface draw = EGL_NO_SURFACE;
    EGLSurface read = EGL_NO_SURFACE;

    UlxLogIdHashTable<JormFramebufferInfo> framebuffers;
    UlxLogIdHashTable<UlxLogNoInfo> perfMonitors;
    UlxLogIdHashTable<JormQueryInfo> queries;
    UlxLogIdHashTable<JormFeedbackInfo> transformFeedbacks;
    UlxLogIdHashTable<JormVertexArrayInfo> vertexArrays;
};

class UlxLogTraceInfo {
public:
    // A share group comes with a context that shares with none, and goes with its last context.
    void CreateContext(EGLContext context, EGLContext shareContext);
    void DestroyContext(EGLContext context);
    // On the thread that has just made the context current. A context that isn't tracked is ignored.
    void MakeCurrent(u32 threadId, EGLDisplay display, EGLSurface draw, EGLSurface read, EGLContext context);
    // Null when it isn't tracked.
    UlxLogContextTraceInfo* FindContext(EGLContext context) const;
    // The context that serves the thread through this dispatch, or null.
    UlxLogContextTraceInfo* GetContextInfo(const UlxDispatch* dispatch, u32 threadId) const;

    // Says which EGL image a texture or renderbuffer shows from now on, if any. The record of an image that
    // the application has destroyed goes with the last of them.
    void SetEglImage(JormPictureInfo& picture, EGLImageKHR image);
    void DestroyImage(EGLImageKHR image);
    // What shows it keeps nothing but its pixels.
    void ForgetImage(EGLImageKHR image);
    // The handle goes to a new image. The record of an earlier one that is still shown gets its own address
    // in place of it, which no other object can have meanwhile.
    void FreeImageHandle(EGLImageKHR image);

    UlxLogEglTraceInfo egl;
    JormRecordList<UlxLogGlSharedTraceInfo> shareGroups;
    JormRecordList<UlxLogContextTraceInfo> contexts;  // the one created or made current last at the tail

private:
    void HandOverSharing(EGLContext destroyed);
};
