#include "ulx/context/ulxcontext.h"

void UlxContext::SetError(UlxStatus status) {
    if (pendingError == UlxStatus::Ok) pendingError = status;
}

UlxStatus UlxContext::SetErrorWithMessage(UlxStatus status, u32 debugGroup, UlxKhrDebugType type,
                                          const char* format, ...) {
    SetError(status);
    return status;
}
