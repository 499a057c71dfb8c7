#pragma once

#include "log/capture/jormmetadata.h"
#include "log/capture/ulxlogtraceinfo.h"
#include "log/capture/ulxlogwrappers.h"

class JormContextSnapshot;
class JormLogger;
class JormProgramQueries;
class UlxFramebufferObject;
class UlxLogParameterStream;
class UlxLogTransaction;
class UlxTextureObject;
class UlxVertexArrayObject;
struct UlxApiState;
struct UlxFramebufferAttachment;

// Writes the state in which a captured range begins, as the calls that would rebuild it: first the EGL
// objects, then for each context its GL objects with their contents, and at last its bindings and switches.
// What no call can load goes into metadata records.
//
// While it runs, the calling thread's capture wrappers record their commands without running them. The values
// come from the tracked objects and from the driver's own, which are read where they are: nothing is bound or
// created for that, so the application notices nothing.
class JormSnapshot {
public:
    explicit JormSnapshot(JormLogger& logger);
    void WriteCurrentState();

    // For the writers of a context. Records a call that returns a handle or a name, which a wrapper that
    // doesn't run its command can't know. `inputs` writes the parameters to a UlxLogParameterStream.
    template <class Result, class Inputs>
    void RecordCall(UlxLogCall call, Result result, const Inputs& inputs) const;
    void WriteMetadata(const JormMetadata& record) const;
    u32 CaptureId(const void* handle) const;

private:
    class CallRecord;

    // Whether objects of the thread are to be written; if so, the next records carry its id.
    bool SelectThread(u32 threadId);
    // Calls write(JormContextSnapshot&) for each context that is to be written, as its thread.
    template <class Write>
    void ExecFuncPerContext(const Write& write);
    void WriteMakeCurrent(const UlxLogContextTraceInfo& context) const;

    void WriteEglDisplays();
    void WriteEglSurfaces();
    void WriteEglContexts();
    void WriteEglContext(EGLContext handle, JormContextInfo& info);
    // Those that were made with this context, or without any.
    void WriteEglSyncs(EGLContext context, const JormContextSnapshot* labels);
    void WriteEglImages(EGLContext context);
    void WriteDeferDestroyImage() const;

    JormLogger& logger;
    UlxLogTraceInfo& traceInfo;
};

// The transaction of a call that is put together by hand, from its first parameter to its result.
class JormSnapshot::CallRecord {
public:
    CallRecord(JormLogger& logger, UlxLogCall call);
    ~CallRecord();

    void Return(const void* handle);
    void Return(GLuint name);

    UlxLogParameterStream* stream = nullptr;  // null when the call isn't recorded

private:
    JormLogger& logger;
    UlxLogTransaction* const transaction;
};

template <class Result, class Inputs>
void JormSnapshot::RecordCall(UlxLogCall call, Result result, const Inputs& inputs) const {
    CallRecord record(logger, call);
    if (!record.stream) return;
    inputs(*record.stream);
    record.Return(result);
}

// The part of a snapshot that writes one GL context. Its files are jormsnapshot_<topic>.cpp.
class JormContextSnapshot {
public:
    JormContextSnapshot(const JormSnapshot& snapshot, UlxLogContextTraceInfo& own);

    // The images of the draw surface, if they have defined contents.
    void WriteDefaultFrameBufferData(bool keepsContents) const;
    // These three in this order. EGL images may be made of the objects of the first two, and those of the
    // third may be made of EGL images.
    void WriteSharedObjects() const;
    void WriteOwnObjects() const;
    void WriteBindingsAndState() const;

    void WriteObjectPtrLabel(const void* handle) const;

    UlxLogContextTraceInfo& own;

private:
    using Record = UlxGlApiParamValidateWrapper;

    // objects
    void WriteObjectLabel(GLenum identifier, GLuint name) const;
    void WriteGlBuffers() const;
    void WriteGlSamplers() const;
    void WriteGlRenderBuffers() const;
    void WriteGlProgrampipelines() const;
    void WriteGlPerfMonitors() const;
    void WriteGlVertexArrays() const;
    void WriteCurrentVertexAttribs() const;
    void WriteGlVertexAttribs(const UlxVertexArrayObject& vertexArray, bool separateBindings) const;
    void WriteGlVertexBindings(const UlxVertexArrayObject& vertexArray) const;
    void WriteGlQueries() const;
    void WriteGlTransformFeedbacks() const;
    void WriteGlSyncs() const;
    void WriteGlFrameBuffers() const;
    void WriteFrameBufferDefaultInfo(const UlxFramebufferObject& framebuffer) const;
    void WriteAttachment(GLenum point, const JormAttachmentInfo& info) const;
    void WriteDrawBuffers(const UlxFramebufferObject& framebuffer) const;

    // textures
    void WriteGlTextures() const;
    void WriteGlEglImageTextures() const;
    void WriteTextureStates(GLenum target, const UlxTextureObject& texture) const;
    void WriteTextureStorage(GLenum target, const UlxTextureObject& texture,
                             const JormStorageInfo& storage) const;
    void WriteTextureImages(GLenum target, const UlxTextureObject& texture,
                            const JormTextureInfo* info) const;
    void WriteTextureData(const UlxTextureObject& texture, const JormTexSubResInfo& info) const;
    void WriteMultisampledData(GLenum target, const UlxTextureObject& texture) const;
    void WriteResourceMetaData(const UlxFramebufferAttachment& attachment, JormMetadataCommand command) const;

    // programs
    void WriteGlPrograms() const;
    void WriteGlProgram(GLuint name, JormProgramInfo* info) const;
    void WriteProgramStages(const JormProgramQueries& program, JormProgramInfo& info) const;
    void WriteGlShaders() const;
    void WriteGlShader(JormShaderInfo& shader) const;
    void WriteProgramLocations(GLuint program, const JormLocationList& locations) const;
    void WriteLocationQuery(UlxLogCall call, GLuint program, const char* name, GLint location,
                            GLenum programInterface = GL_NONE) const;
    void WriteProgramVaryings(const JormProgramQueries& program) const;
    void WriteProgramUniformBlocks(const JormProgramQueries& program) const;
    void WriteProgramAttribs(const JormProgramQueries& program) const;
    void WriteProgramUniforms(const JormProgramQueries& program) const;
    void WriteUniformValues(GLuint program, GLint location, GLint size, GLenum type) const;

    // state
    void WriteAPIState() const;
    void WriteDebugMarkers() const;
    void WriteBlendState() const;
    void WriteDepthStencilState() const;
    void WriteRasterState() const;
    void WriteObjectBindings() const;
    void WriteTextureUnits() const;
    void WriteBufferBindings() const;
    void WriteBindBuffers(u32 count, GLenum target, GLenum start, GLenum size) const;
    void WriteSwitchState(GLenum capability) const;
    void WriteSwitchStateIf(GLenum capability, bool enabled) const;
    GLint GetInt(GLenum name, u32 index = ~0u) const;

    const JormSnapshot& snapshot;
    UlxDispatch* const dispatch;
    UlxContext* const context;
    const UlxApiState& api;
};
