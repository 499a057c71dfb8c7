#pragma once

#include <cstdint>

#include "include/gles.h"

class UlxContext;
class UlxNamespace;

// How the label commands find their objects; sync commands and snapshots use the same look-ups.

// The names of the objects that a label command means by `identifier`; null for an unknown one.
UlxNamespace* GetUlxNamespaceForGLtype(const UlxContext* context, GLenum identifier);

// The name behind the handle of a sync object; 0 for a pointer that can't be one.
inline GLuint SyncNameOf(const void* handle) {
    const auto value = reinterpret_cast<std::uintptr_t>(handle);
    return value == GLuint(value) ? GLuint(value) : 0;
}
