#include "log/capture/ulxlogwrappers.h"

#include "log/capture/ulxlogwrappedcall.h"
#include "log/trace/eglapitrace.h"
#include "ulx/entry/ulxglapiparamvalidate.h"

// A command that lacks a row in the capture tables doesn't compile.

namespace UlxLogForms {
#define FORM(call, order, ...) constexpr Form k##call(UlxLogCall::call, Order::order, __VA_ARGS__);
#define GL_CAPTURE(name, number, ...) FORM(Gl##name, After, __VA_ARGS__)
#define GL_CAPTURE_BEFORE(name, number, ...) FORM(Gl##name, Before, __VA_ARGS__)
#define GL_CAPTURE_FREEING(name, number, ...) FORM(Gl##name, Freeing, __VA_ARGS__)
#include "log/capture/glcapture.def"
#define EGL_CAPTURE(name, number, ...) FORM(Egl##name, After, __VA_ARGS__)
#define EGL_CAPTURE_BEFORE(name, number, ...) FORM(Egl##name, Before, __VA_ARGS__)
#define EGL_CAPTURE_FREEING(name, number, ...) FORM(Egl##name, Freeing, __VA_ARGS__)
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
