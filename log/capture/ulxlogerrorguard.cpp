/*
 * The constructor saves the thread's EGL error and notes the context only if it has no pending
 * error; the destructor restores the one and resets the other to Ok.
 */
#include "log/capture/ulxlogerrorguard.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/egl/eglthreadstate.h"
#include "ulx/entry/ulxdispatch.h"

UlxLogErrorGuard::UlxLogErrorGuard(const UlxDispatch* dispatch) {
    if (EglThreadState* thread = EglThreadState::GetThreadState()) {
        eglError = thread->TakeError();
        thread->SetError(eglError);
    }
    if (dispatch && !dispatch->answersWithoutContext && dispatch->context->pendingError == UlxStatus::Ok) {
        errorFreeContext = dispatch->context;
    }
}

UlxLogErrorGuard::~UlxLogErrorGuard() {
    if (EglThreadState* thread = EglThreadState::GetThreadState()) thread->SetError(eglError);
    if (!errorFreeContext) return;
    UlxStatus caused = errorFreeContext->pendingError;
    if (caused != UlxStatus::Ok && caused != UlxStatus::ContextLost) {
        // Clears only the error just read: if another value, such as ContextLost, replaces it in
        // between, the exchange fails and that value stays.
        errorFreeContext->pendingError.compare_exchange_strong(caused, UlxStatus::Ok);
    }
}
