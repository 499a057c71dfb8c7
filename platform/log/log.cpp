#include <fcntl.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>

#include "androidlog.h"
#include "phoneroot.h"

int __android_log_print(int priority, const char* tag, const char* format, ...) {
    char text[4096];
    int prefix = std::snprintf(text, 64, "%d %.32s: ", priority, tag);
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text + prefix, sizeof(text) - prefix - 1, format, arguments);
    va_end(arguments);

    std::size_t length = 0;
    while (text[length]) ++length;
    if (text[length - 1] != '\n') text[length++] = '\n';

    char path[512];
    if (!PhonePath(path, sizeof(path), kAndroidLogFile)) return -1;
    int file = open(path, O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0644);
    if (file < 0) return -1;
    int written = int(write(file, text, length));  // one call, so that lines of several threads don't mix
    close(file);
    return written;
}
