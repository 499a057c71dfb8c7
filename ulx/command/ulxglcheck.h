#pragma once

#include "ulx/context/ulxrefusal.h"
#include "ulx/util/ulxoneof.h"

// The checks of the validating layer, one for each GL_COMMAND row of glcommands.def. The layer calls a
// command's handler only when its check returns Ok. A check records its own error and changes nothing; one
// that returns Failed without an error drops the call silently.
//
//     UlxStatus UlxGlCheck::LineWidth(UlxContext* context, GLfloat width) {
//         ULX_REFUSE_IF(width <= 0, InvalidValue, "line width %f is not positive", width);
//         return UlxStatus::Ok;
//     }
//
// The checks of <topic>.cpp stand in <topic>_validate.cpp.

#define ULX_CHECK_PARAMETERS(...) (UlxContext * context __VA_OPT__(, ) __VA_ARGS__)

struct UlxGlCheck {
#define GL_COMMAND(result, name, entrySlot, parameters, arguments) \
    static UlxStatus name ULX_CHECK_PARAMETERS parameters;
#define GL_COMMAND_UNCHECKED(result, name, entrySlot, parameters, arguments)
#define GL_COMMAND_SHARED(result, name, entrySlot, handler, parameters, arguments)
#include "ulx/glcommands.def"
};
