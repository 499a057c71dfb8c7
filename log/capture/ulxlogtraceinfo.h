#pragma once

#include "log/capture/ulxlogids.h"

// The objects that the application has made and how it made them, which the driver's own objects don't
// remember. A snapshot is written from it.
class UlxLogTraceInfo {};
