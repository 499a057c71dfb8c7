#pragma once

#include <cstring>

#include "ulx/util/ulxthreads.h"

// A constant text that applications get by its address. Some cut it up where it lies, so they get a copy, and
// whoever asks next finds it whole again. A whole one isn't written: other threads may be reading it.
//
//     static constinit UlxGivenText s_version("1.4");
//     return s_version.Get();
class UlxGivenText {
public:
    explicit constexpr UlxGivenText(const char* text) : text(text) {}

    const char* Get() {
        const UlxMutexLock lock(&mutex);
        const std::size_t size = std::strlen(text) + 1;
        if (std::memcmp(copy, text, size) != 0) std::memcpy(copy, text, size);
        return copy;
    }

private:
    const char* const text;
    char copy[256] = {};
    UlxMutex mutex{UlxMutexLevel::Object};
};
