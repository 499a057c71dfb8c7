#pragma once

#include <cstddef>
#include <cstdint>

#include "pvn.h"

// What an OpenCL driver in the same process calls to share the buffers, textures and renderbuffers of a GL
// context:
//
//     if (gl_has_valid_context(eglContext)) context = gl_acquire_context(eglContext);
//     gl2_buffer_object_data_t buffer;
//     if (gl_create_from_buffer(context, name, &buffer) == 0) ...  // holds a reference on the buffer
//     gl_delete_buffer_ref(context, name);
//     gl_release_context(eglContext, context);

class EglContext;
class UlxContext;

// In all records the addresses in `memory` are those of the object's data.

struct gl2_buffer_object_data_t {
    uint32_t size;
    pvn_memdesc memory;
};
static_assert(offsetof(gl2_buffer_object_data_t, memory) == 8);

struct gl2_texture_object_data_t {
    uint32_t width;
    uint32_t height;
    uint32_t depth;
    uint32_t layers;  // of an array, else 0
    uint32_t pitch;
    uint32_t slicePitch;
    uint32_t format;  // GL base format
    uint32_t type;    // GL type
    pvn_memdesc memory;
};
static_assert(offsetof(gl2_texture_object_data_t, memory) == 32);

struct gl2_renderbuffer_object_data_t {
    uint32_t width;
    uint32_t height;
    uint32_t pitch;
    uint32_t format;
    uint32_t type;
    pvn_memdesc memory;
};
static_assert(offsetof(gl2_renderbuffer_object_data_t, memory) == 24);

// An EGL image; the table of eglulxif.h has the functions for it.
struct egl_image_data_t {
    uint32_t width;
    uint32_t height;
    uint32_t pitch;
    uint32_t format;  // the driver's EGL format token
    pvn_memdesc memory;
};
static_assert(sizeof(egl_image_data_t) == 56 && offsetof(egl_image_data_t, memory) == 16);

extern "C" {
int gl_has_valid_context(EglContext* egl);
// A context of its own for the caller, in the share group of `egl`; null on failure.
UlxContext* gl_acquire_context(EglContext* egl);
void gl_release_context(EglContext* egl, UlxContext* context);

// 0, or an OpenCL error: -6 out of host memory, -30 no such object. They leave a reference on the object.
int gl_create_from_buffer(UlxContext* context, uint32_t name, gl2_buffer_object_data_t* data);
int gl_create_from_texture(UlxContext* context, uint32_t name, uint32_t target,
                           gl2_texture_object_data_t* data);
int gl_create_from_renderbuffer(UlxContext* context, uint32_t name, gl2_renderbuffer_object_data_t* data);

void gl_delete_buffer_ref(UlxContext* context, uint32_t name);
void gl_delete_texture_ref(UlxContext* context, uint32_t name);
void gl_delete_renderbuffer_ref(UlxContext* context, uint32_t name);
}
