#include <cstring>

#include "ulx/util/ulxosutils.h"

// These are alone in their file, which is compiled again whenever any source of the driver has changed.

void UlxGenerateBuildTimestamp(char (&buffer)[kUlxBuildTimestampSize]) {
    static_assert(sizeof(__DATE__ __TIME__) == kUlxBuildTimestampSize);
    std::memcpy(buffer, __DATE__ __TIME__, kUlxBuildTimestampSize);
}

#define ULX_BUILD_BANNER "V@1.0 (Date:" __DATE__ ")"

const char* UlxVersionText(u32 major, u32 minor) {
    if (major == 1) return "OpenGL ES 1.1 " ULX_BUILD_BANNER;
    if (major == 2) return "OpenGL ES 2.0 " ULX_BUILD_BANNER;
    if (minor == 0) return "OpenGL ES 3.0 " ULX_BUILD_BANNER;
    if (minor == 1) return "OpenGL ES 3.1 " ULX_BUILD_BANNER;
    return "OpenGL ES 3.2 " ULX_BUILD_BANNER;
}
