#pragma once

#include "include/eglulxif.h"

// The EGL commands, each in a systrace section once UlxLogOverrideEglApiTraceFuncs has turned these on. Those
// for native displays and buffers have none. Capture runs its commands through them too, so both work at
// once.
class EglApiTrace {
public:
#define EGL_COMMAND(result, name, command, parameters, arguments) static result name parameters;
#include "include/eglulxif.def"
};

// Turns the sections on, and puts the commands that have one into the table.
void UlxLogOverrideEglApiTraceFuncs(EGLULXIF_FUNCS* table);
