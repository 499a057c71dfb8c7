#include "ulx/entry/ulxglapiparamvalidate.h"
#include "ulx/util/ulxdebug.h"

namespace {
// The tracing layer: a systrace section around each command of the validating layer. It calls that layer's
// functions, not its table, so what capture and profiler have put there isn't reached.
class UlxGlApiTrace {
public:
#define GL_COMMAND(result, name, entrySlot, parameters, arguments)            \
    static result Gl##name ULX_LAYER_PARAMETERS parameters {                  \
        const UlxDbgTraceEntryPointAuto section("Gl" #name, kUlxTraceApi);    \
        return UlxGlApiParamValidate::Gl##name ULX_LAYER_ARGUMENTS arguments; \
    }
#include "ulx/glcommands.def"
};
}  // namespace

constinit UlxEntryTable g_GlApiTraceJumpTable = UlxEntryTableOf<UlxGlApiTrace>();
