/*
 * Turns driver statuses into GL errors, keeps the one that is pending and passes messages to the
 * debug outputs. SetErrorWithMessage reports its text and then goes through SetError, where the
 * first error stays until GetError takes it. The pending error is atomic because another thread
 * may report a loss. When the GPU gives a context up, SetContextLost tells the device about the
 * whole share group and leaves the calling thread's dispatch with the last error and the reset
 * status.
 */
#include <cstdarg>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxosutils.h"

namespace {
// What glGetError reports for a status; 0 for the driver's internal failures.
GLenum GlErrorOf(UlxStatus status) {
    switch (status) {
        case UlxStatus::OutOfMemory:
        // Since a loss maps to GL_OUT_OF_MEMORY, GetError still reports it in a no-error context,
        // and SetError doesn't count it as a refused call.
        case UlxStatus::ContextLost:
            return GL_OUT_OF_MEMORY;
        case UlxStatus::InvalidEnum:
            return GL_INVALID_ENUM;
        case UlxStatus::InvalidValue:
            return GL_INVALID_VALUE;
        case UlxStatus::InvalidOperation:
            return GL_INVALID_OPERATION;
        case UlxStatus::InvalidFramebufferOperation:
            return GL_INVALID_FRAMEBUFFER_OPERATION;
        case UlxStatus::StackOverflow:
            return GL_STACK_OVERFLOW;
        case UlxStatus::StackUnderflow:
            return GL_STACK_UNDERFLOW;
        default:
            return GL_NO_ERROR;
    }
}

void Report(UlxKhrDebug* khrDebug, u32 debugGroup, UlxKhrDebugType type, const char* format,
            std::va_list arguments) {
    if (UlxDebugOn(debugGroup)) {
        std::va_list copy;
        // The arguments are read twice, and formatting uses up the list it is given, so the debug
        // text works on a copy.
        va_copy(copy, arguments);
        char text[512];
        UlxOsUtils::Vsnprintf(text, sizeof text, format, copy);
        // Passed through "%s", so a percent sign in the finished text isn't taken for a
        // conversion.
        UlxDbgOutputMsg("%s", text);
        va_end(copy);
    }
    UlxProcessKHRPrintV(khrDebug, UlxDebugGroupToGLKHRDebugSource(debugGroup), type, format, arguments);
}
}  // namespace

bool UlxContext::IsGlError(UlxStatus status) {
    return GlErrorOf(status) != GL_NO_ERROR;
}

void UlxContext::SetError(UlxStatus status) {
    // Counted before the return below: InvalidEnum followed by InvalidValue makes 2 refused calls,
    // while only InvalidEnum stays pending.
    if (IsGlError(status) && GlErrorOf(status) != GL_OUT_OF_MEMORY) ++refusedCalls;
    // While an error is pending, internal failures aren't reported to the debug outputs either.
    if (pendingError != UlxStatus::Ok || status == UlxStatus::Ok) return;
    if (IsGlError(status)) {
        // Another thread may report the loss of the share group at this moment; the first error stays.
        UlxStatus none = UlxStatus::Ok;
        // The strong form matters, as a weak exchange may fail without cause and the error would
        // be lost.
        pendingError.compare_exchange_strong(none, status);
        return;
    }
    constexpr const char* kFormat = "%s failed with internal Error: (%d)";
    if (UlxDebugOn(kUlxDebugInternal)) UlxDbgOutputMsg(kFormat, "SetError", i32(status));
    UlxProcessKHRPrint(&khrDebug, UlxKhrDebugSource::Api, UlxKhrDebugType::Error, kFormat, "SetError",
                       i32(status));
}

void UlxContext::SetErrorWithMessage(UlxStatus status, u32 debugGroup, UlxKhrDebugType type,
                                     const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    Report(&khrDebug, debugGroup, type, format, arguments);
    va_end(arguments);
    SetError(status);
}

void UlxContext::ReportIgnoredCall(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    Report(&khrDebug, kUlxDebugApi, UlxKhrDebugType::Error, format, arguments);
    va_end(arguments);
}

GLenum UlxContext::GetError() {
    // Reading and clearing are one step, so an error that another thread sets meanwhile is either
    // returned now or kept for the next call.
    GLenum error = GlErrorOf(pendingError.exchange(UlxStatus::Ok));
    return api.noError && error != GL_OUT_OF_MEMORY ? GLenum(GL_NO_ERROR) : error;
}

void UlxContext::SetContextLost() {
    lost = true;
    device->LoseContexts(shareGroup->Id());
    // The calling thread goes on without the context, which can't do anything any more, and still learns of
    // the loss.
    UlxDispatch* dispatch = UlxDispatch::Current();
    // If the thread has another context current, or none, its dispatch stays as it is.
    if (dispatch->context != this) return;
    GLenum resetStatus = GlGetGraphicsResetStatus();
    // The kernel may report no reset although the context is lost; an application that asked to be
    // told then gets an unknown reset.
    if (traits.loseContextOnReset && resetStatus == GL_NO_ERROR) resetStatus = GL_UNKNOWN_CONTEXT_RESET;
    dispatch->SetContextLost(GetError(), resetStatus);
}

UlxStatus UlxContext::GetGraphicsResetStatus(GLenum* resetStatus) const {
    // The variable serves both ways: it goes in as the kernel's context id and comes back as the
    // reset status. If the query fails, resetStatus isn't written.
    u32 status = cmdMgr->PvnContext();
    if (device->pvn.commandResetStatus(device->pvnDevice, &status) != 0) return UlxStatus::Failed;
    switch (status) {
        case GL_GUILTY_CONTEXT_RESET:
        case GL_INNOCENT_CONTEXT_RESET:
        case GL_UNKNOWN_CONTEXT_RESET:
            *resetStatus = status;
            break;
        default:
            *resetStatus = GL_NO_ERROR;
    }
    return UlxStatus::Ok;
}
