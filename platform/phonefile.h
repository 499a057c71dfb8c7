#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <climits>
#include <string_view>

#include "phoneroot.h"

// Adds text to a file of the phone, in one call, so that the lines of several threads don't mix. Returns the
// number of bytes written, or -1.
inline int AppendToPhoneFile(const char* phonePath, std::string_view text) {
    char path[PATH_MAX];
    if (!PhonePath(path, sizeof path, phonePath)) return -1;
    const int file = open(path, O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0644);
    if (file < 0) return -1;
    const int written = int(write(file, text.data(), text.size()));
    close(file);
    return written;
}
