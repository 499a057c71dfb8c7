#include "log/capture/ulxlogwrappers.h"

#include "log/capture/ulxlogwrappedcall.h"
#include "log/trace/eglapitrace.h"
#include "ulx/entry/ulxglapiparamvalidate.h"

// A command that lacks a row in the capture tables doesn't compile.

namespace UlxLogForms {
#define GL_CAPTURE(name, number, ...) constexpr Form kGl##name(UlxLogCall::Gl##name, __VA_ARGS__);
#include "log/capture/glcapture.def"
#define EGL_CAPTURE(name, number, ...) constexpr Form kEgl##name(UlxLogCall::Egl##name, __VA_ARGS__);
#include "log/capture/eglcapture.def"
}  // namespace UlxLogForms

// The validating layer is called by its functions: the slots of its table may hold these wrappers.
#define GL_COMMAND(result, name, entrySlot, parameters, arguments)                              \
    result UlxGlApiParamValidateWrapper::Gl##name ULX_LAYER_PARAMETERS parameters {             \
        using Wrapper = UlxLogWrapper<UlxGlApiParamValidate::Gl##name, UlxLogForms::kGl##name>; \
        return Wrapper::Call ULX_LAYER_ARGUMENTS arguments;                                     \
    }
#include "ulx/glcommands.def"

#define WITHOUT_DISPATCH(...) (nullptr __VA_OPT__(, ) __VA_ARGS__)
#define EGL_COMMAND(result, name, command, parameters, arguments)                                          \
    result EglApiWrapper::name parameters {                                                                \
        return UlxLogWrapper<EglApiTrace::name, UlxLogForms::kEgl##name>::Call WITHOUT_DISPATCH arguments; \
    }
#include "include/eglulxif.def"
