/*
 * Puts an argument check in front of the context's handlers. If the check doesn't return Ok, the
 * handler isn't run and the caller gets the command's refusal value. Unchecked commands go
 * straight to their handler.
 */
#include "ulx/entry/ulxglapiparamvalidate.h"

#include "ulx/command/ulxglcheck.h"
#include "ulx/entry/ulxdispatch.h"

namespace {
// What a refused call returns.
template <auto command>
constexpr std::intptr_t kRefused = 0;
#define REFUSED(name, value) \
    template <>              \
    constexpr std::intptr_t kRefused<&UlxEntryTable::name> = value
REFUSED(ClientWaitSync, GL_WAIT_FAILED);
// 0 is a valid location, so a refused lookup has to answer -1.
REFUSED(GetAttribLocation, -1);
REFUSED(GetFragDataLocation, -1);
REFUSED(GetProgramResourceLocation, -1);
REFUSED(GetUniformLocation, -1);
}  // namespace

#define CHECK_ARGUMENTS(...) (context __VA_OPT__(, ) __VA_ARGS__)
// The cast turns the integer in kRefused into the command's own result type: a null pointer, a
// zero, or nothing for void.
#define GL_COMMAND(result, name, entrySlot, parameters, arguments)           \
    result UlxGlApiParamValidate::Gl##name ULX_LAYER_PARAMETERS parameters { \
        UlxContext* context = dispatch->context;                             \
        if (UlxGlCheck::name CHECK_ARGUMENTS arguments != UlxStatus::Ok) {   \
            return (result)kRefused<&UlxEntryTable::name>;                   \
        }                                                                    \
        return context->Gl##name arguments;                                  \
    }
#define GL_COMMAND_UNCHECKED(result, name, entrySlot, parameters, arguments) \
    result UlxGlApiParamValidate::Gl##name ULX_LAYER_PARAMETERS parameters { \
        return dispatch->context->Gl##name arguments;                        \
    }
// Calls this layer's function for the handler command, not the context, so whatever check that
// command has applies here too.
#define GL_COMMAND_SHARED(result, name, entrySlot, handler, parameters, arguments) \
    result UlxGlApiParamValidate::Gl##name ULX_LAYER_PARAMETERS parameters {       \
        return Gl##handler ULX_LAYER_ARGUMENTS arguments;                          \
    }
#include "ulx/glcommands.def"

constinit UlxEntryTable g_GlApiParamValidateJumpTable = UlxEntryTableOf<UlxGlApiParamValidate>();
