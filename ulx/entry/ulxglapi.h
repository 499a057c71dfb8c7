#pragma once

#include "ulx/entry/ulxentrytable.h"

// The plain layer: hands each call to the context's handler of the command.
class UlxGlApi {
public:
#define GL_COMMAND(result, name, entrySlot, parameters, arguments) static UlxGlFunction::name Gl##name;
#include "ulx/glcommands.def"
};
