#pragma once

#include "include/gles.h"
#include "ulx/util/ulxtypes.h"

// The names of the outputs that a link captures by transform feedback, and how these are laid out.
struct UlxXFbVaryings {
    UlxXFbVaryings() = default;
    ~UlxXFbVaryings();
    UlxXFbVaryings(const UlxXFbVaryings&) = delete;
    UlxXFbVaryings& operator=(const UlxXFbVaryings&) = delete;

    // When memory is short the old names stay.
    UlxStatus Set(u32 newCount, const char* const* newNames, GLenum newBufferMode);
    void Swap(UlxXFbVaryings* other);

    // False when a name is there twice.
    bool ValidateXFbVaryingsPreLink() const;

    char** names = nullptr;
    u32 count = 0;
    GLenum bufferMode = GL_INTERLEAVED_ATTRIBS;
};
