/*
 * Formats a log message as a line with its priority and tag in front, and appends it to the
 * phone's log in one call.
 */
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "androidlog.h"
#include "platform/phonefile.h"

int __android_log_print(int priority, const char* tag, const char* format, ...) {
    char text[4096];
    int prefix = std::snprintf(text, 64, "%d %.32s: ", priority, tag);
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text + prefix, sizeof(text) - prefix - 1, format, arguments);
    va_end(arguments);

    // The newline may replace the terminator, since the length is passed along.
    std::size_t length = std::strlen(text);
    if (text[length - 1] != '\n') text[length++] = '\n';
    return AppendToPhoneFile(kAndroidLogFile, {text, length});
}
