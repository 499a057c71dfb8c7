#pragma once

#include <algorithm>
#include <cstring>

#include "ulx/util/ulxtypes.h"

// Hands a name or a log to the application as GL does: what fits into `bufSize` bytes, with a terminator.
// `length` receives the characters copied. A null text is an empty one, and either output may be null.
inline void UlxCopyText(const char* text, i32 bufSize, i32* length, char* buffer) {
    i32 copied = 0;
    if (bufSize > 0 && buffer) {
        if (text) copied = i32(strnlen(text, std::size_t(bufSize - 1)));
        std::copy_n(text, copied, buffer);
        buffer[copied] = 0;
    }
    if (length) *length = copied;
}
