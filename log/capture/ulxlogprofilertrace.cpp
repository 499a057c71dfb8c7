/*
 * Runs a GL or EGL command through the next layer and then hands it to the trace function that
 * updates the logger's records of objects. The GL wrappers go through RunAndTrace, which compares
 * the context's count of refused calls before and after the command and traces it only if the
 * count has not moved. MakeCurrent traces in either case and passes the result along. The records
 * change under the logger's mutex, which is taken only after the command has run.
 */
#include "log/capture/ulxlogprofilertrace.h"

#include <initializer_list>

#include "log/capture/jormtracetransaction.h"
#include "log/capture/ulxlogmanager.h"
#include "log/capture/ulxlogutils.h"
#include "log/trace/eglapitrace.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/entry/ulxglapiparamvalidate.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxthreads.h"

namespace {

// Runs the trace function of a command that has worked. `params` are those that the function reads.
void Trace(UlxLogCall call, UlxDispatch* dispatch, std::initializer_list<ParamData> params = {}) {
    // Without a logger there are no records to update, and the command itself has already run.
    UlxLogger* logger = UlxLogManager::GetLogger();
    if (!logger) return;
    const UlxMutexLock lock(logger->GetMutex());
    // A context's record is looked up by dispatch and thread together, so the function gets both.
    JormTraceTransaction::SelectTraceFunc(call, JormTraceFlag::Full)(
        {call, params, dispatch, UlxOsUtils::GetThreadID(), logger->GetUlxLogTraceInfo()});
}

// Runs the command too, which GL may refuse.
template <class Command>
void RunAndTrace(UlxLogCall call, UlxDispatch* dispatch, std::initializer_list<ParamData> params,
                 const Command& command) {
    // These commands return nothing, and asking glGetError would take the error away from the
    // application, so a rise in this count is what tells of a refusal. If it goes from 4 to 5,
    // nothing is traced.
    const u32 refusedBefore = UlxLogUtils::CountRefusedCalls(dispatch);
    command();
    if (UlxLogUtils::CountRefusedCalls(dispatch) == refusedBefore) Trace(call, dispatch, params);
}

ParamData Handle(const void* handle) {
    return {reinterpret_cast<std::uintptr_t>(handle)};
}

using Wrapper = UlxGlApiParamValidateProfilerTraceWrapper;

}  // namespace

void Wrapper::GlBeginQuery(UlxDispatch* dispatch, GLenum target, GLuint id) {
    RunAndTrace(UlxLogCall::GlBeginQuery, dispatch, {{target}, {id}},
                [&] { UlxGlApiParamValidate::GlBeginQuery(dispatch, target, id); });
}

void Wrapper::GlBeginQueryEXT(UlxDispatch* dispatch, GLenum target, GLuint id) {
    // Goes through the wrapper above, so both names are traced as GlBeginQuery.
    GlBeginQuery(dispatch, target, id);
}

void Wrapper::GlBeginTransformFeedback(UlxDispatch* dispatch, GLenum primitiveMode) {
    RunAndTrace(UlxLogCall::GlBeginTransformFeedback, dispatch, {{primitiveMode}},
                [&] { UlxGlApiParamValidate::GlBeginTransformFeedback(dispatch, primitiveMode); });
}

void Wrapper::GlVertexAttribFormat(UlxDispatch* dispatch, GLuint index, GLint size, GLenum type,
                                   GLboolean normalized, GLuint relativeOffset) {
    // The list is empty because the trace function reads no arguments; the command still gets them
    // all.
    RunAndTrace(UlxLogCall::GlVertexAttribFormat, dispatch, {}, [&] {
        UlxGlApiParamValidate::GlVertexAttribFormat(dispatch, index, size, type, normalized, relativeOffset);
    });
}

void Wrapper::GlVertexAttribIFormat(UlxDispatch* dispatch, GLuint index, GLint size, GLenum type,
                                    GLuint relativeOffset) {
    RunAndTrace(UlxLogCall::GlVertexAttribIFormat, dispatch, {}, [&] {
        UlxGlApiParamValidate::GlVertexAttribIFormat(dispatch, index, size, type, relativeOffset);
    });
}

void Wrapper::GlVertexAttribIPointer(UlxDispatch* dispatch, GLuint index, GLint size, GLenum type,
                                     GLsizei stride, const void* pointer) {
    RunAndTrace(UlxLogCall::GlVertexAttribIPointer, dispatch, {}, [&] {
        UlxGlApiParamValidate::GlVertexAttribIPointer(dispatch, index, size, type, stride, pointer);
    });
}

void Wrapper::GlVertexAttribPointer(UlxDispatch* dispatch, GLuint index, GLint size, GLenum type,
                                    GLboolean normalized, GLsizei stride, const void* pointer) {
    RunAndTrace(UlxLogCall::GlVertexAttribPointer, dispatch, {}, [&] {
        UlxGlApiParamValidate::GlVertexAttribPointer(dispatch, index, size, type, normalized, stride,
                                                     pointer);
    });
}

EGLBoolean EglApiProfilerTraceWrapper::MakeCurrent(EGLDisplay display, EGLSurface draw, EGLSurface read,
                                                   EGLContext context) {
    // Only so that no snapshot reads the contexts that change hands.
    UlxLogger* logger = UlxLogManager::GetLogger();
    // The logger is fetched once, so that the beginning and the end of the transaction meet on the
    // same one.
    if (logger) (void)logger->BeginTransaction(UlxLogCall::EglMakeCurrent);
    const EGLBoolean result = EglApiTrace::MakeCurrent(display, draw, read, context);
    // The current dispatch is read after the switch, so it is the one that the switch has left on
    // this thread. The transaction is still open here, so the records are up to date before it
    // ends.
    Trace(UlxLogCall::EglMakeCurrent, UlxDispatch::Current(),
          {Handle(display), Handle(draw), Handle(read), Handle(context), {result}});
    if (logger) logger->EndTransaction();
    return result;
}
