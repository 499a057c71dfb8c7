#pragma once

#include "include/eglulxif.h"
#include "ulx/entry/ulxentrytable.h"

// The wrappers of UlxLogTraceMode::Profiler: they run their command and update the tracked objects without a
// transaction.

#define ULX_PROFILER_TRACED_COMMANDS(X) \
    X(BeginQuery)                       \
    X(BeginQueryEXT)                    \
    X(BeginTransformFeedback)           \
    X(VertexAttribFormat)               \
    X(VertexAttribIFormat)              \
    X(VertexAttribIPointer)             \
    X(VertexAttribPointer)

class UlxGlApiParamValidateProfilerTraceWrapper {
public:
#define DECLARE(name) static UlxGlFunction::name Gl##name;
    ULX_PROFILER_TRACED_COMMANDS(DECLARE)
#undef DECLARE
};

class EglApiProfilerTraceWrapper {
public:
    static EGLBoolean MakeCurrent(EGLDisplay display, EGLSurface draw, EGLSurface read, EGLContext context);
};
