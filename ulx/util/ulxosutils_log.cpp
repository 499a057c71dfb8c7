#include <cstdio>

#include "androidlog.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxosutils.h"

void UlxOsUtils::LogSystem(const char* format, ...) {
    char text[512];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);

    // Without an open file the redirection can't take the text.
    if (g_ulxDbgInfo.redirectLog && g_ulxDbgInfo.redirectFile) {
        std::fprintf(g_ulxDbgInfo.redirectFile, "%s\n", text);
    } else {
        __android_log_print(kAndroidLogInfo, "Kestrix", "%s", text);
    }
}

int UlxOsUtils::Vsnprintf(char* buffer, u32 size, const char* format, std::va_list arguments) {
    int length = std::vsnprintf(buffer, size, format, arguments);
    return size != 0 && length >= 0 && u32(length) >= size ? -1 : length;
}

int UlxOsUtils::Snprintf(char* buffer, u32 size, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    int length = Vsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}
