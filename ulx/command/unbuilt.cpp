#include "ulx/command/ulxglapiparamvalidate.h"

// Stands in for the handlers that have no body yet; a handler's real definition replaces the weak one
// here. The call has no effect and reports GL_INVALID_OPERATION.
#define GL_COMMAND(result, name, entrySlot, parameters, arguments)                             \
    __attribute__((weak)) result UlxContext::Gl##name parameters {                             \
        SetErrorWithMessage(UlxStatus::InvalidOperation, kUlxDebugApi, UlxKhrDebugType::Error, \
                            "gl" #name " isn't built yet");                                    \
        return static_cast<result>(0);                                                         \
    }
#define GL_COMMAND_SHARED(result, name, entrySlot, handler, parameters, arguments)
#include "ulx/glcommands.def"

#define GL_COMMAND(result, name, entrySlot, parameters, arguments)                     \
    __attribute__((weak)) UlxStatus UlxGlCheck::name ULX_CHECK_PARAMETERS parameters { \
        return UlxStatus::Ok;                                                          \
    }
#define GL_COMMAND_UNCHECKED(result, name, entrySlot, parameters, arguments)
#define GL_COMMAND_SHARED(result, name, entrySlot, handler, parameters, arguments)
#include "ulx/glcommands.def"

constexpr int kClInvalidValue = -30;
__attribute__((weak)) int UlxContext::GlCreateFromBufferTVN(GLuint, gl2_buffer_object_data_t*) {
    return kClInvalidValue;
}
__attribute__((weak)) int UlxContext::GlCreateFromTextureTVN(GLuint, GLenum, gl2_texture_object_data_t*) {
    return kClInvalidValue;
}
__attribute__((weak)) int UlxContext::GlCreateFromRenderbufferTVN(GLuint, gl2_renderbuffer_object_data_t*) {
    return kClInvalidValue;
}
__attribute__((weak)) void UlxContext::GlDeleteBufferRefTVN(GLuint) {}
__attribute__((weak)) void UlxContext::GlDeleteTextureRefTVN(GLuint) {}
__attribute__((weak)) void UlxContext::GlDeleteRenderbufferRefTVN(GLuint) {}
