/*
 * Bakes the moment of compilation into the library, both as a fixed-size stamp and as the banner
 * that ends each OpenGL ES version text.
 */
#include <cstring>

#include "ulx/util/ulxgiventext.h"
#include "ulx/util/ulxosutils.h"

// These are alone in their file, which is compiled again whenever any source of the driver has changed.

void UlxGenerateBuildTimestamp(char (&buffer)[kUlxBuildTimestampSize]) {
    // The literals join without a space: 11 characters of date, 8 of time and the terminator make
    // 20 bytes.
    static_assert(sizeof(__DATE__ __TIME__) == kUlxBuildTimestampSize);
    std::memcpy(buffer, __DATE__ __TIME__, kUlxBuildTimestampSize);
}

#define ULX_BUILD_BANNER "V@1.0 (Date:" __DATE__ ")"

const char* UlxVersionText(u32 major, u32 minor) {
    static constinit UlxGivenText s_es11("OpenGL ES 1.1 " ULX_BUILD_BANNER);
    static constinit UlxGivenText s_es20("OpenGL ES 2.0 " ULX_BUILD_BANNER);
    static constinit UlxGivenText s_es30("OpenGL ES 3.0 " ULX_BUILD_BANNER);
    static constinit UlxGivenText s_es31("OpenGL ES 3.1 " ULX_BUILD_BANNER);
    static constinit UlxGivenText s_es32("OpenGL ES 3.2 " ULX_BUILD_BANNER);
    if (major == 1) return s_es11.Get();
    if (major == 2) return s_es20.Get();
    // Any major but 1 and 2 gets here; a minor above 1 gives 3.2.
    if (minor == 0) return s_es30.Get();
    if (minor == 1) return s_es31.Get();
    return s_es32.Get();
}
