#pragma once

#include <optional>

#include "log/capture/jormmetadata.h"
#include "log/capture/ulxlogtraceinfo.h"
#include "log/capture/ulxlogwrappers.h"

class JormContextSnapshot;
class JormLogger;
class JormProgramQueries;
class UlxBufferObject;
class UlxFramebufferObject;
class UlxGlObject;
class UlxLogParameterStream;
class UlxLogTransaction;
class UlxProgram;
class UlxRenderbufferObject;
class UlxResource;
class UlxSamplerObject;
class UlxTextureObject;
class UlxTransformFeedbackObject;
class UlxVertexArrayObject;
struct UlxApiState;
struct UlxFramebufferAttachment;

// Of objects that only the snapshot needs, and that it deletes again. No application has this name, or one of
// those below it, from where the snapshot counts down for objects that have lost their own.
constexpr GLuint kJormScratchName = 0xFFFFFFFE;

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

    // A name that no application has, for an object that has lost its own; the same whenever it is asked for.
    struct SpareName {
        GLuint name;
        bool isNew;  // nobody has asked before
    };
    SpareName GetSpareName(const void* object) const;

private:
    class CallRecord;

    // Whether objects of the thread are to be written. If so, the next records carry its id, or that of the
    // context's thread, as their maker may have no context any more.
    bool SelectThread(u32 threadId, const JormContextSnapshot* gl = nullptr);
    // Calls write(JormContextSnapshot&) for each context that is to be written, as its thread.
    template <class Write>
    void ExecFuncPerContext(const Write& write);
    void WriteMakeCurrent(const UlxLogContextTraceInfo& context) const;

    void WriteEglDisplays();
    void WriteEglSurfaces();
    void WriteEglContexts();
    void WriteEglContext(EGLContext handle, JormContextInfo& info);
    // Those of the context, or for null those without one. If theirs is gone, another one brings them along.
    void WriteEglSyncs(const JormContextSnapshot* gl);
    // Without a context, those that need none; then those whose sources its share group has. The rest are
    // made of copies, by whoever has their pixels.
    void WriteEglImages(const JormContextSnapshot* gl, bool ofCopies = false);
    void WriteDeferDestroyImage() const;
    void WriteEglSignals();

    JormLogger& logger;
    UlxLogTraceInfo& traceInfo;
    mutable UlxLogIdTable nameless;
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
    // A texture that got images of its own, as by glGenerateMipmap, has ceased to show its EGL image.
    void ForgetLeftEglImages(UlxLogTraceInfo& traceInfo) const;
    // Whether the share group still has what the EGL image was made of, so that a replay can make it, too.
    bool HasSourceOf(const JormImageInfo& image) const;
    // A texture with the pixels of an EGL image that exists, or that the share group shows; else nothing.
    // Returns its name, 0 if no texture can have such pixels, as those of a YUV image.
    std::optional<GLuint> WriteCopyOf(EGLImageKHR image) const;

    UlxLogContextTraceInfo& own;

private:
    using Record = UlxGlApiParamValidateWrapper;

    // objects
    void WriteObjectLabel(GLenum identifier, GLuint name) const;
    // The name by which the file knows a buffer, texture, renderbuffer or sampler; 0 for null. A deleted one
    // lives on where it is in use, while its name may have gone to a new object. It is written when it is
    // asked for first, which takes the binding that its writer uses.
    GLuint NameOf(UlxGlObject* object) const;
    void WriteDeletedObjects() const;
    void WriteGlBuffers() const;
    void WriteGlBuffer(GLuint name, UlxBufferObject* buffer) const;
    void WriteGlSamplers() const;
    void WriteSamplerStates(GLuint name, const UlxSamplerObject& sampler) const;
    void WriteGlRenderBuffers() const;
    void WriteGlRenderBuffer(GLuint name, const UlxRenderbufferObject* renderbuffer,
                             const JormRenderbufferInfo* info) const;
    void WriteGlProgrampipelines() const;
    void WriteGlPerfMonitors() const;
    void WriteGlVertexArrays() const;
    void WriteCurrentVertexAttribs() const;
    void WriteGlVertexAttribs(const UlxVertexArrayObject& vertexArray, bool separateBindings) const;
    void WriteGlVertexBindings(const UlxVertexArrayObject& vertexArray) const;
    void WriteGlQueries() const;
    void WriteGlTransformFeedbacks() const;
    void WriteFeedbackState(const UlxTransformFeedbackObject& feedback) const;
    void WriteGlSyncs() const;
    void WriteGlFrameBuffers() const;
    void WriteFrameBufferDefaultInfo(const UlxFramebufferObject& framebuffer) const;
    void WriteAttachment(GLenum point, const JormAttachmentInfo& info) const;
    void WriteDrawBuffers(const UlxFramebufferObject& framebuffer) const;

    // textures
    void WriteGlTextures() const;
    void WriteGlTexture(GLuint name, const UlxTextureObject& texture, const JormTextureInfo* info) const;
    void WriteDefaultTextures() const;
    void WriteBoundTexture(GLenum target, const UlxTextureObject& texture, const JormTextureInfo* info) const;
    void WriteTextureBuffer(const UlxTextureObject& texture) const;
    void WriteGlEglImageTextures() const;
    void WriteTextureStates(GLenum target, const UlxTextureObject& texture) const;
    void WriteFocalPoints(GLuint name, const UlxTextureObject& texture) const;
    void WriteTextureStorage(GLenum target, const UlxTextureObject& texture,
                             const JormStorageInfo& storage) const;
    void WriteTextureImages(GLenum target, const UlxTextureObject& texture,
                            const JormTextureInfo* info) const;
    void WriteTextureData(const UlxTextureObject& texture, const JormTexSubResInfo& info) const;
    void WriteRenderbufferData(GLuint name, UlxResource* resource) const;
    bool WriteCopyTexture(GLuint name, UlxResource* resource) const;
    void WriteMultisampledData(GLenum target, const UlxTextureObject& texture) const;
    void WriteResourceMetaData(const UlxFramebufferAttachment& attachment, JormMetadataCommand command) const;

    // programs
    void WriteGlPrograms() const;
    void WriteGlProgram(GLuint name, JormProgramInfo* info) const;
    void WriteProgramLink(const JormProgramQueries& queries, const UlxProgram& program,
                          JormProgramInfo& info) const;
    void WriteProgramStages(GLuint program, JormProgramInfo& info) const;
    void WriteGlShaders() const;
    void WriteGlShader(JormShaderInfo& shader) const;
    void WriteCompiledShader(JormShaderInfo& shader, const JormCompiledSource* source) const;
    void WriteShaderDeletion(JormShaderInfo& shader) const;
    void WriteProgramLocations(GLuint program, const JormLocationList& locations) const;
    void WriteLocationQuery(UlxLogCall call, GLuint program, const char* name, GLint location,
                            GLenum programInterface = GL_NONE) const;
    bool WriteProgramVaryings(GLuint name, const UlxProgram& program) const;
    void WriteProgramUniformBlocks(const JormProgramQueries& program) const;
    void WriteProgramAttribs(const JormProgramQueries& program) const;
    void WriteProgramUniforms(const JormProgramQueries& program) const;
    void WriteUniformValues(GLuint program, GLint location, GLint size, GLenum type) const;

    // state
    void WriteAPIState() const;
    void WriteDebugMarkers() const;
    void WriteBlendState() const;
    void WriteBlitState() const;
    void WriteDepthStencilState() const;
    void WriteRasterState() const;
    void WriteObjectBindings() const;
    void WriteProgramInUse() const;
    void WriteTextureUnits() const;
    void WriteBufferBindings() const;
    template <class Binding, std::size_t count>
    void WriteBindBuffers(GLenum target, const Binding (&points)[count]) const;
    void WriteSwitchState(GLenum capability, bool enabled) const;
    void WriteSwitchStates() const;
    GLint GetInt(GLenum name, u32 index = ~0u) const;

    const JormSnapshot& snapshot;
    UlxDispatch* const dispatch;
    UlxContext* const context;
    const UlxApiState& api;
};
