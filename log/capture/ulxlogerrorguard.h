#pragma once

#include "include/eglulxif.h"
#include "ulx/util/ulxtypes.h"

class UlxContext;
struct UlxDispatch;

// Keeps the queries that capture makes from showing in glGetError and eglGetError: when it ends, the calling
// thread's EGL error and the pending error of the dispatch's context are what they were. The loss of the
// context stays reported.
class UlxLogErrorGuard {
public:
    explicit UlxLogErrorGuard(const UlxDispatch* dispatch);
    ~UlxLogErrorGuard();
    UlxLogErrorGuard(const UlxLogErrorGuard&) = delete;
    UlxLogErrorGuard& operator=(const UlxLogErrorGuard&) = delete;

private:
    UlxContext* errorFreeContext = nullptr;  // an error that is pending already can't be replaced
    EGLint eglError = EGL_SUCCESS;
};
