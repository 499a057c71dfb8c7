#pragma once

#include "include/eglulxif.h"

// Fills the table with functions that put a systrace section around each EGL command. The commands for native
// displays and buffers have none and stay as they are.
void UlxLogOverrideEglApiTraceFuncs(EGLULXIF_FUNCS* table);
