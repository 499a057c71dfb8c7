// The order of a snapshot, and its EGL objects.

#include "log/capture/jormsnapshot.h"

#include "log/capture/jormlogger.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/egl/eglapi.h"
#include "ulx/egl/eglcontext.h"
#include "ulx/egl/eglthreadstate.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/object/ulxnamespace.h"

namespace {

// 0 when the query fails, and for what a surface of this kind doesn't have: that succeeds without an answer.
EGLint GetSurfaceAttribute(EGLDisplay display, EGLSurface surface, EGLint attribute) {
    EGLint value = 0;
    return EglApi::QuerySurface(display, surface, attribute, &value) ? value : 0;
}

// Null stands for the passes outside any context, which handle the objects that belong to none.
EGLContext ContextOf(const JormContextSnapshot* gl) {
    return gl ? gl->own.context : EGL_NO_CONTEXT;
}

void WriteAttributes(UlxLogParameterStream& stream, const JormEglObjectInfo& info) {
    stream.WriteInt32Array(kUlxLogIn, info.attributes.Count(), info.attributes.Data());
}

// Adds the names that the application has bound without asking for them.
void AddBoundNames(const UlxNamespace& names, UlxLogIdPages& table) {
    // The first call has no room and only yields the number of names. The second may report more
    // than that if names were added in between, so its result is capped to the room.
    const JormArray<u32> bound(names.EnumerateNames(nullptr, 0));
    const u32 count = std::min<u32>(names.EnumerateNames(bound.Data(), bound.Count()), bound.Count());
    for (u32 name : std::span(bound.Data(), count)) table.CreateId(name);
}

}  // namespace

void JormLogger::WriteCurrentState() {
    JormSnapshot(*this).WriteCurrentState();
}

JormSnapshot::JormSnapshot(JormLogger& logger) : logger(logger), traceInfo(logger.traceInfo) {}

// The writer remembers a failure, and the logger reports it.
void JormSnapshot::WriteCurrentState() {
    JormFileWriter& file = logger.fileWriter;
    if (!file.IsInitialized()) return;
    if (!file.IsBlockOpen()) (void)file.StartBlock(JormBlockType::State);

    // The marks may stem from an earlier snapshot. If they stayed, the file of a second range
    // would lack these objects.
    const auto forget = [](auto& objects) {
        for (auto [handle, info] : objects) {
            if (info) info->written = false;
        }
    };
    forget(traceInfo.egl.contexts);
    forget(traceInfo.egl.images);
    forget(traceInfo.egl.syncs);
    for (UlxLogGlSharedTraceInfo* shared : traceInfo.shareGroups) shared->written = false;

    // EGL creates contexts for the API that is bound, so this precedes them.
    EglApiWrapper::BindApi(EglCall() ? EGL_OPENGL_ES_API : EGL_NONE);
    // Surfaces and contexts refer to displays and their configs. Syncs without a context need no
    // more than that; the others wait until their context is current.
    WriteEglDisplays();
    WriteEglSurfaces();
    WriteEglContexts();
    WriteEglSyncs(nullptr);

    // One context reads the objects of its group, or the EGL images of all, and must find what the others
    // have rendered to them. Native buffers aren't read.
    const bool readsImages = std::ranges::any_of(
        traceInfo.egl.images, [](const auto& entry) { return entry.value && entry.value->context; });
    ExecFuncPerContext([&](const JormContextSnapshot& gl) {
        UlxContext* context = gl.own.dispatch->context;
        // An unshared context is finished too when images are read, as an image may show what it
        // has rendered.
        if (context->shareGroup->IsShared() || readsImages) context->GlFinish();
        gl.ForgetLeftEglImages(traceInfo);
    });
    // The images without a GL source come before the contexts whose textures may use them.
    WriteEglImages(nullptr);
    ExecFuncPerContext([&](const JormContextSnapshot& gl) {
        const UlxLogContextTraceInfo& own = gl.own;
        // The GL records that follow belong to this context, so it has to be current first.
        WriteMakeCurrent(own);
        // The content of a window surface is undefined after a swap unless its buffer is
        // preserved; other surfaces keep theirs.
        if (const JormSurfaceInfo* draw = traceInfo.egl.surfaces.GetInfo(own.draw)) {
            gl.WriteDefaultFrameBufferData(draw->call != UlxLogCall::EglCreateWindowSurface ||
                                           GetSurfaceAttribute(own.display, own.draw, EGL_SWAP_BEHAVIOR) ==
                                               EGL_BUFFER_PRESERVED);
        }
        // The first context of a share group writes the shared objects, and the exchange makes the
        // others of the group skip them.
        if (own.shared && !std::exchange(own.shared->written, true)) gl.WriteSharedObjects();
        gl.WriteOwnObjects();
        WriteEglSyncs(&gl);
        // Comes after the objects, since an image needs its source to exist.
        WriteEglImages(&gl);
    });
    // Bindings wait for a pass of their own. By then the objects of the other contexts exist, and
    // creating objects no longer disturbs the bindings.
    ExecFuncPerContext([&](const JormContextSnapshot& gl) {
        WriteMakeCurrent(gl.own);
        // Takes up the images that the previous pass left unwritten, now with the help of copies.
        WriteEglImages(&gl, true);
        gl.WriteBindingsAndState();
        // A context that nobody has current may be taken by another thread next.
        const auto context = EglDisplay::AcquireOnAnyDisplay<EglContext>(gl.own.context);
        if (context && context->binding.Thread() == 0)
            EglApiWrapper::MakeCurrent(gl.own.display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    });
    // Only now, as the textures that use these images have been written.
    WriteDeferDestroyImage();
    WriteEglSignals();
    (void)file.EndBlock();
}

// Besides testing the filter this sets the thread that the following records carry, so it has to
// run before them. With a context the filter still tests the object's own thread, but the records
// go to the context's: an object of thread 7 written within a context of thread 3 is recorded
// under 3.
bool JormSnapshot::SelectThread(u32 threadId, const JormContextSnapshot* gl) {
    if (logger.threadFilter != 0 && logger.threadFilter != threadId) return false;
    logger.threadIdOverride = gl ? gl->own.threadId : threadId;
    return true;
}

template <class Write>
void JormSnapshot::ExecFuncPerContext(const Write& write) {
    for (UlxLogContextTraceInfo* info : traceInfo.contexts) {
        // SelectThread stands last because it changes the override, which a skipped context must
        // not do.
        if (!info->dispatch || logger.IsThreadInCall(info->threadId) || !SelectThread(info->threadId))
            continue;
        // The profiler may have turned the tracking off for the call that destroyed the context.
        const EglRef<EglContext> alive = EglDisplay::AcquireOnAnyDisplay<EglContext>(info->context);
        // The reference is held until the end of the iteration, so the context can't go away while
        // it is being read.
        if (!alive || info->dispatch->answersWithoutContext) continue;
        const UlxLogErrorGuard errors(info->dispatch);
        logger.dispatch = info->dispatch;
        write(JormContextSnapshot(*this, *info));
        // Records outside the contexts must not find the dispatch of the last one.
        logger.dispatch = nullptr;
    }
}

// A replay doesn't have the surfaces that have been destroyed since; the context does without them.
void JormSnapshot::WriteMakeCurrent(const UlxLogContextTraceInfo& context) const {
    // Both or neither: if just the read surface is gone, the draw surface is dropped too, for EGL
    // refuses a context with only one of them.
    const bool hasSurfaces =
        traceInfo.egl.surfaces.HasId(context.draw) && traceInfo.egl.surfaces.HasId(context.read);
    EglApiWrapper::MakeCurrent(context.display, hasSurfaces ? context.draw : EGL_NO_SURFACE,
                               hasSurfaces ? context.read : EGL_NO_SURFACE, context.context);
}

// --- Records

JormSnapshot::CallRecord::CallRecord(JormLogger& logger, UlxLogCall call)
    : logger(logger), transaction(logger.BeginTransaction(call)) {
    // There may be no transaction, and then nothing is begun.
    if (transaction) stream = transaction->BeginLog(call);
}

JormSnapshot::CallRecord::~CallRecord() {
    if (transaction) transaction->EndLog();
    // Balances BeginTransaction even when that gave no transaction.
    logger.EndTransaction();
}

// Comes after the last input parameter, as ProcessLog separates the inputs from what the call
// returns. The record must have a transaction.
void JormSnapshot::CallRecord::Return(const void* handle) {
    transaction->ProcessLog();
    stream->WriteIdVoidPtr(kUlxLogReturn, handle);
}

void JormSnapshot::CallRecord::Return(GLuint name) {
    transaction->ProcessLog();
    stream->WriteIdUInt32(kUlxLogReturn, name);
}

// Carries the thread chosen last, so SelectThread or the override must have been set for the
// object described.
void JormSnapshot::WriteMetadata(const JormMetadata& record) const {
    (void)logger.fileWriter.WriteMetadata(record.kind, record.subKind, record.stream.Size(),
                                          record.stream.Data(), logger.threadIdOverride);
}

u32 JormSnapshot::CaptureId(const void* handle) const {
    return logger.idTable.GetId(handle);
}

JormSnapshot::SpareName JormSnapshot::GetSpareName(const void* object) const {
    // Asked before GetId, which enters the object into the table.
    const bool isNew = !nameless.HasEntry(object);
    // Spare names count down from the scratch name, so an id of 3 gives `kJormScratchName - 3`. An
    // object keeps its name on later requests, and `isNew` tells the caller when it is handed out
    // for the first time.
    return {kJormScratchName - nameless.GetId(object), isNew};
}

// --- EGL objects

void JormSnapshot::WriteEglDisplays() {
    constexpr EGLint kMostConfigs = 68;
    for (const auto& entry : traceInfo.egl.displays) {
        const EGLDisplay display = entry.handle;
        const JormDisplayInfo* info = entry.value;
        if (!info || !SelectThread(info->threadId)) continue;
        if (info->native) {
            RecordCall(UlxLogCall::EglGetDisplay, display, [&](UlxLogParameterStream& stream) {
                stream.WriteIdVoidPtr(kUlxLogIn, reinterpret_cast<void*>(info->native));
            });
        }
        // EGL answers questions about configs only for an initialized display.
        if (info->initialized) EglApiWrapper::Initialize(display, nullptr, nullptr);
        if (info->setBlob || info->getBlob)
            EglApiWrapper::SetBlobCacheFuncs(display, info->setBlob, info->getBlob);
        EGLConfig configs[kMostConfigs] = {};
        EGLint count = 0;
        // The array and the count are filled here first, and the wrapper is then handed the filled
        // ones.
        EglApi::GetConfigs(display, configs, kMostConfigs, &count);
        EglApiWrapper::GetConfigs(display, configs, kMostConfigs, &count);
    }
}

void JormSnapshot::WriteEglSurfaces() {
    for (const auto& entry : traceInfo.egl.surfaces) {
        const JormSurfaceInfo* info = entry.value;
        if (!info || !SelectThread(info->threadId)) continue;
        RecordCall(info->call, entry.handle, [&](UlxLogParameterStream& stream) {
            stream.WriteIdVoidPtr(kUlxLogIn, info->display);
            // The parameters follow the order of the EGL call. This one takes the buffer before
            // the config, while the others take the config first and a pbuffer has no native
            // object at all.
            if (info->call == UlxLogCall::EglCreatePbufferFromClientBuffer) {
                stream.WriteUInt32(kUlxLogIn, info->clientBufferType);
                stream.WriteIdVoidPtr(kUlxLogIn, info->native);
                stream.WriteIdVoidPtr(kUlxLogIn, info->config);
            } else {
                stream.WriteIdVoidPtr(kUlxLogIn, info->config);
                if (info->call != UlxLogCall::EglCreatePbufferSurface)
                    stream.WriteIdVoidPtr(kUlxLogIn, info->native);
            }
            WriteAttributes(stream, *info);
        });
        // These can be changed after creation, so their present values are set separately from the
        // creation attributes.
        for (EGLint attribute : {EGL_MIPMAP_LEVEL, EGL_MULTISAMPLE_RESOLVE, EGL_SWAP_BEHAVIOR}) {
            EglApiWrapper::SurfaceAttrib(info->display, entry.handle, attribute,
                                         GetSurfaceAttribute(info->display, entry.handle, attribute));
        }
    }
}

void JormSnapshot::WriteEglContexts() {
    for (auto [handle, info] : traceInfo.egl.contexts) {
        if (info && SelectThread(info->threadId)) WriteEglContext(handle, *info);
    }
}

// A share context comes before those that share with it, whatever thread has made it.
void JormSnapshot::WriteEglContext(EGLContext handle, JormContextInfo& info) {
    // Marked before the recursion, so a context that several others share with is written once.
    if (std::exchange(info.written, true)) return;
    // A share context that is no longer tracked is skipped, and the new context is written all the
    // same.
    if (JormContextInfo* share = traceInfo.egl.contexts.GetInfo(info.shareContext))
        WriteEglContext(info.shareContext, *share);
    // Set directly and not through SelectThread, so a share context is written even if the filter
    // excludes its thread. It must follow the recursion, which leaves the thread of the share
    // context behind.
    logger.threadIdOverride = info.threadId;
    RecordCall(UlxLogCall::EglCreateContext, handle, [&](UlxLogParameterStream& stream) {
        // Display, config and share context, in the order of eglCreateContext.
        for (void* object : {info.display, info.config, info.shareContext})
            stream.WriteIdVoidPtr(kUlxLogIn, object);
        WriteAttributes(stream, info);
    });
}

void JormSnapshot::WriteEglSyncs(const JormContextSnapshot* gl) {
    for (const auto& entry : traceInfo.egl.syncs) {
        JormSyncInfo* info = entry.value;
        if (!info || info->written) continue;
        // The context of such a sync has been destroyed, so no pass would match it. It is left out
        // of the pass without a context and goes to the first context that comes by and whose
        // thread test it passes.
        const bool hasOutlived = info->context && !traceInfo.egl.contexts.HasId(info->context);
        if (hasOutlived ? !gl : info->context != ContextOf(gl)) continue;
        if (!SelectThread(info->threadId, gl)) continue;
        // Marked only after the tests, so a sync that is passed over here stays open to a later
        // pass.
        info->written = true;
        RecordCall(info->call, entry.handle, [&](UlxLogParameterStream& stream) {
            stream.WriteIdVoidPtr(kUlxLogIn, info->display);
            stream.WriteUInt32(kUlxLogIn, info->type);
            WriteAttributes(stream, *info);
        });
        // The label is set by a GL call, which needs the current context of this pass.
        if (gl && info->type == EGL_SYNC_FENCE_KHR) gl->WriteObjectPtrLabel(entry.handle);
    }
}

// At the end, for the snapshot may have waited for some of them. Those that come now wait for it instead.
void JormSnapshot::WriteEglSignals() {
    logger.LetSignalsPass(false);
    for (auto [handle, info] : traceInfo.egl.syncs) {
        // EGL lets only reusable syncs be signalled by hand. Unwritten ones are unknown to the
        // replay.
        if (!info || !info->written || info->type != EGL_SYNC_REUSABLE_KHR) continue;
        // The result doesn't matter, as a written sync has passed the filter before; the call is
        // for the thread it sets.
        SelectThread(info->threadId);
        // A timeout of 0 only polls, so an unsignalled sync doesn't hold up the snapshot.
        if (EglApi::ClientWaitSync(info->display, handle, 0, 0) == EGL_CONDITION_SATISFIED_KHR)
            EglApiWrapper::SignalSync(info->display, handle, EGL_SIGNALED_KHR);
    }
}

// Runs without a context for images that have none, then in each context for those whose source it
// has, and last with `ofCopies`, which needs a context, for sources that have to be copied.
void JormSnapshot::WriteEglImages(const JormContextSnapshot* gl, bool ofCopies) {
    for (const auto& entry : traceInfo.egl.images) {
        JormImageInfo* info = entry.value;
        // The two negations skip an image when just one side has a context. Within a context,
        // images created by other contexts are considered too, and HasSourceOf decides.
        if (!info || info->written || !gl != !info->context || !SelectThread(info->threadId, gl)) continue;
        const std::optional<GLuint> copy = ofCopies ? gl->WriteCopyOf(entry.handle) : std::nullopt;
        if (gl && !copy && !gl->HasSourceOf(*info)) continue;
        // A name of 0 means that the image is recorded with its own target and buffer below.
        const GLuint texture = copy.value_or(0);
        info->written = true;
        RecordCall(UlxLogCall::EglCreateImage, entry.handle, [&](UlxLogParameterStream& stream) {
            stream.WriteIdVoidPtr(kUlxLogIn, info->display);
            // The context of this pass, which may differ from the one that created the image.
            stream.WriteIdVoidPtr(kUlxLogIn, ContextOf(gl));
            if (texture != 0) {
                stream.WriteUInt32(kUlxLogIn, EGL_GL_TEXTURE_2D_KHR);
                // The copy's texture is a GL name too, so it is passed with the same false as
                // below.
                stream.WriteIdVoidPtrConditional(kUlxLogIn, reinterpret_cast<void*>(std::uintptr_t(texture)),
                                                 false);
                // The attributes of the image describe its original source, so the copy goes
                // without them.
                return WriteAttributes(stream, {});
            }
            stream.WriteUInt32(kUlxLogIn, info->target);
            // The buffer of the other targets is a GL name.
            stream.WriteIdVoidPtrConditional(kUlxLogIn, info->buffer,
                                             info->target == EGL_NATIVE_BUFFER_ANDROID);
            WriteAttributes(stream, *info);
        });
    }
}

void JormSnapshot::WriteDeferDestroyImage() const {
    for (auto [handle, info] : traceInfo.egl.images) {
        // An EGL image may be destroyed while textures still use its content. The replay has to
        // create it, attach it and destroy it in that order.
        if (info && info->destroyDeferred) EglApiWrapper::DestroyImage(info->display, handle);
    }
}

// --- The order within a context

JormContextSnapshot::JormContextSnapshot(const JormSnapshot& snapshot, UlxLogContextTraceInfo& own)
    : own(own), snapshot(snapshot), dispatch(own.dispatch), context(dispatch->context), api(context->api) {}

void JormContextSnapshot::WriteSharedObjects() const {
    const UlxShareGroup& names = *context->shareGroup;
    // The names must be in the tables before the writers below run, or objects that were only
    // bound would be missed.
    AddBoundNames(*names.buffers, own.shared->buffers);
    AddBoundNames(*names.textures, own.shared->textures);
    AddBoundNames(*names.renderbuffers, own.shared->renderbuffers);
    // Buffers lead because buffer textures take their storage from them, and pipelines follow the
    // programs that they refer to.
    WriteGlBuffers();
    WriteGlSamplers();
    WriteGlTextures();
    WriteGlRenderBuffers();
    WriteGlPrograms();
    WriteGlProgrampipelines();
}

void JormContextSnapshot::WriteOwnObjects() const {
    AddBoundNames(*context->transformFeedbacks, own.transformFeedbacks);
    AddBoundNames(*context->framebuffers, own.framebuffers);
    WriteDefaultTextures();
    WriteGlPerfMonitors();
    // Vertex arrays and transform feedbacks hold buffer bindings, so WriteSharedObjects must have
    // run for the group.
    WriteGlVertexArrays();
    WriteGlQueries();
    WriteGlTransformFeedbacks();
    if (own.shared) WriteGlSyncs();
}

void JormContextSnapshot::WriteBindingsAndState() const {
    // Framebuffers may have these textures attached, so the images are bound to them first.
    if (own.shared) WriteGlEglImageTextures();
    WriteGlFrameBuffers();
    // A deleted GL object lives on while something still refers to it, so the framebuffers come
    // before the deletions.
    WriteDeletedObjects();
    // Follows the writers above, which may change bindings on their way.
    WriteAPIState();
    WriteDebugMarkers();
}
