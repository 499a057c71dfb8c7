/*
 * Forwards each GL command to the context's handler, which for a shared row has another command's
 * name. The dispatch must have a context, since its pointer is followed unchecked.
 */
#include "ulx/entry/ulxglapi.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/entry/ulxdispatch.h"

#define GL_COMMAND(result, name, entrySlot, parameters, arguments) \
    GL_COMMAND_SHARED(result, name, entrySlot, name, parameters, arguments)
#define GL_COMMAND_SHARED(result, name, entrySlot, handler, parameters, arguments) \
    result UlxGlApi::Gl##name ULX_LAYER_PARAMETERS parameters {                    \
        return dispatch->context->Gl##handler arguments;                           \
    }
#include "ulx/glcommands.def"

constinit UlxEntryTable g_GlApiJumpTable = UlxEntryTableOf<UlxGlApi>();
