#pragma once

#include "include/gles.h"

// How a framebuffer blit blends, as glBlitBlendFuncSeparate and its relatives set it. The context keeps one
// and hands it on with each copy.
struct UlxBltBlend {
    bool enabled = false;
    GLenum rgbSource = GL_ONE;
    GLenum rgbEquation = GL_FUNC_ADD;
    GLenum rgbDestination = GL_ZERO;
    GLenum alphaSource = GL_ONE;
    GLenum alphaEquation = GL_FUNC_ADD;
    GLenum alphaDestination = GL_ZERO;
    float color[4] = {};
};
