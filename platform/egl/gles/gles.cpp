/*
 * Expands one list of commands twice: into pointers looked up in the driver, and into exported
 * functions that call through them. The first command called looks up the whole list, so a single
 * missing function ends the process.
 */
#include "include/gles.h"
#include "platform/egl/driverlibrary.h"

// libGLESv2.so as applications link it: hands every command to the driver.

namespace {
struct Driver {
#define GL_COMMAND(result, name, entrySlot, parameters, arguments) \
    result(*name) parameters = reinterpret_cast<result(*) parameters>(DriverFunction("gl" #name));
#define GL_ENTRY_ALIAS GL_COMMAND
#include "ulx/glcommands.def"
};
const Driver& Get() {
    static const Driver driver;
    return driver;
}
}  // namespace

extern "C" {
#define GL_COMMAND(result, name, entrySlot, parameters, arguments) \
    result GL_APIENTRY gl##name parameters {                       \
        return Get().name arguments;                               \
    }
#define GL_ENTRY_ALIAS GL_COMMAND
#include "ulx/glcommands.def"
}
