#pragma once

#include <initializer_list>

#include "include/gles.h"

// The equations and factors with which one draw buffer, or a blit, blends.
struct UlxBlendState {
    GLenum rgbEquation = GL_FUNC_ADD;
    GLenum alphaEquation = GL_FUNC_ADD;
    GLenum rgbSource = GL_ONE;
    GLenum alphaSource = GL_ONE;
    GLenum rgbDestination = GL_ZERO;
    GLenum alphaDestination = GL_ZERO;

    // For an image without alpha: the GPU may store one for it, but to GL it is 1.
    void TakeDestinationAlphaForOne() {
        for (GLenum* factor : {&rgbSource, &alphaSource, &rgbDestination, &alphaDestination}) {
            if (*factor == GL_DST_ALPHA) *factor = GL_ONE;
            if (*factor == GL_ONE_MINUS_DST_ALPHA || *factor == GL_SRC_ALPHA_SATURATE) *factor = GL_ZERO;
        }
    }
};

// How a framebuffer blit blends, as glBlitBlendFuncSeparate and its relatives set it. The context keeps one
// and hands it on with each copy.
struct UlxBltBlend : UlxBlendState {
    bool enabled = false;
    float color[4] = {};
};
