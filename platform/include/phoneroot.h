#pragma once

#include <cstdio>
#include <cstdlib>

#include "phonerootpath.h"

// The driver and the libraries around it use absolute paths of the phone ("/vendor/lib/egl/",
// "/data/vendor/gpu/"). Off the phone these lie in an image of its folders: PHONE_ROOT, fixed by the
// build, or the folder that a test names in ULX_TEST_ROOT. On the phone the path is used as it is.
inline const char* PhoneRoot() {
#ifdef PHONE_ROOT
    const char* own = std::getenv("ULX_TEST_ROOT");
    return own ? own : PHONE_ROOT;
#else
    return "";
#endif
}

// Writes the real path of `path`; returns false when it doesn't fit.
inline bool PhonePath(char* out, std::size_t size, const char* path) {
    int length = std::snprintf(out, size, "%s%s", PhoneRoot(), path);
    return length >= 0 && static_cast<std::size_t>(length) < size;
}
