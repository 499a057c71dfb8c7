#pragma once

#include "ulx/entry/ulxentrytable.h"

// The validating layer: runs the check of a command, then its handler.
class UlxGlApiParamValidate {
public:
#define GL_COMMAND(result, name, entrySlot, parameters, arguments) static UlxGlFunction::name Gl##name;
#include "ulx/glcommands.def"
};
