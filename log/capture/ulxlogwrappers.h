#pragma once

#include "include/eglulxif.h"
#include "ulx/entry/ulxentrytable.h"

// The capture layers. A wrapper runs its command, GL ones through the validating layer, and describes it to
// the logger.

class UlxGlApiParamValidateWrapper {
public:
#define GL_COMMAND(result, name, entrySlot, parameters, arguments) static UlxGlFunction::name Gl##name;
#include "ulx/glcommands.def"
};

class EglApiWrapper {
public:
#define EGL_COMMAND(result, name, command, parameters, arguments) static result name parameters;
#include "include/eglulxif.def"
};
