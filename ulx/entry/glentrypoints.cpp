#include "ulx/entry/ulxdispatch.h"

// The GL commands as applications call them. They do nothing but pass the call on.

#define GL_COMMAND(result, name, entrySlot, parameters, arguments)                    \
    ULX_EXPORT result GL_APIENTRY gl##name parameters {                               \
        UlxDispatch* dispatch = g_pCurrentDispatch.load(std::memory_order_relaxed);   \
        return UlxLoadEntry(dispatch->table.entrySlot) ULX_LAYER_ARGUMENTS arguments; \
    }
#define GL_ENTRY_ALIAS GL_COMMAND
#include "ulx/glcommands.def"

ULX_EXPORT GLint GL_APIENTRY glGetPrivateInfoTOVN(GLint feature, ...) {
    return feature == 1;
}
