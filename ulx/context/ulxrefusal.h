#pragma once

#include "ulx/context/ulxcontext.h"

// Refusing a GL call. The macros use the `context` of the calling function; `error` is a UlxStatus
// enumerator, and a printf-style message follows it:
//
//     ULX_REFUSE_IF(size < 0, InvalidValue, "buffer object size %d is negative", int(size));

// Records the GL error and sends its message.
#define ULX_REPORT(error, ...) \
    context->SetErrorWithMessage(UlxStatus::error, kUlxDebugApi, UlxKhrDebugType::Error, __VA_ARGS__)

// Reports the error, and returns it from the calling function.
#define ULX_REFUSE(error, ...) return ULX_REPORT(error, __VA_ARGS__), UlxStatus::error

#define ULX_REFUSE_IF(condition, error, ...) \
    do {                                     \
        if (condition) [[unlikely]]          \
            ULX_REFUSE(error, __VA_ARGS__);  \
    } while (false)
