#include <cstring>

#include "ulx/util/ulxosutils.h"

// Alone in its file, which is compiled again whenever any source of the driver has changed.
void UlxGenerateBuildTimestamp(char (&buffer)[kUlxBuildTimestampSize]) {
    static_assert(sizeof(__DATE__ __TIME__) == kUlxBuildTimestampSize);
    std::memcpy(buffer, __DATE__ __TIME__, kUlxBuildTimestampSize);
}
