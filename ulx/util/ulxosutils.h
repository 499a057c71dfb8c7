#pragma once

#include <cstdarg>

#include "ulx/util/ulxtypes.h"

// What the driver asks of the operating system outside GPU and window-system work.
class UlxOsUtils {
public:
    // One line of the system log, or of the redirection file of g_ulxDbgInfo; cut at 511 characters.
    static void LogSystem(const char* format, ...) __attribute__((format(printf, 1, 2)));

    // The length, or -1 when the text was cut; the would-be length for a size of 0. The buffer is terminated.
    static int Snprintf(char* buffer, u32 size, const char* format, ...)
        __attribute__((format(printf, 3, 4)));
    static int Vsnprintf(char* buffer, u32 size, const char* format, std::va_list arguments);
};
