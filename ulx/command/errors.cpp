#include "ulx/context/ulxcontext.h"

GLenum UlxContext::GlGetError() {
    return GetError();
}

GLenum UlxContext::GlGetGraphicsResetStatus() {
    GLenum resetStatus = GL_NO_ERROR;
    if (traits.loseContextOnReset) GetGraphicsResetStatus(&resetStatus);
    return resetStatus;
}

GLenum UlxContext::GlGetGraphicsResetStatusEXT() {
    return GlGetGraphicsResetStatus();
}
