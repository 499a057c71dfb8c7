/*
 * Forwards calls that share GL objects to the context classes. A caller acquires a context from an
 * EglContext, hands it to the create and delete functions, and gives it back with the release.
 */
#include "include/clglinterop.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/egl/eglcontext.h"
#include "ulx/util/ulxtypes.h"

ULX_EXPORT int gl_has_valid_context(EglContext* egl) {
    return egl && egl->GetUlxContext();
}
// Test the result for null before passing it to the create and delete functions, which use it
// directly.
ULX_EXPORT UlxContext* gl_acquire_context(EglContext* egl) {
    return egl ? egl->CreateSharedUlxContext() : nullptr;
}
// Ignores null, so the result of a failed acquire may come here.
ULX_EXPORT void gl_release_context(EglContext* egl, UlxContext* context) {
    if (egl && context) egl->DestroySharedUlxContext(context);
}

ULX_EXPORT int gl_create_from_buffer(UlxContext* context, u32 name, gl2_buffer_object_data_t* data) {
    return context->GlCreateFromBufferTVN(name, data);
}
// Both `name` and `target` are u32, so the compiler accepts them swapped.
ULX_EXPORT int gl_create_from_texture(UlxContext* context, u32 name, u32 target,
                                      gl2_texture_object_data_t* data) {
    return context->GlCreateFromTextureTVN(name, target, data);
}
ULX_EXPORT int gl_create_from_renderbuffer(UlxContext* context, u32 name,
                                           gl2_renderbuffer_object_data_t* data) {
    return context->GlCreateFromRenderbufferTVN(name, data);
}

ULX_EXPORT void gl_delete_buffer_ref(UlxContext* context, u32 name) {
    context->GlDeleteBufferRefTVN(name);
}
ULX_EXPORT void gl_delete_texture_ref(UlxContext* context, u32 name) {
    context->GlDeleteTextureRefTVN(name);
}
ULX_EXPORT void gl_delete_renderbuffer_ref(UlxContext* context, u32 name) {
    context->GlDeleteRenderbufferRefTVN(name);
}
