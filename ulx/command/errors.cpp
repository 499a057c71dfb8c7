#include "ulx/context/ulxcontext.h"

GLenum UlxContext::GlGetError() {
    return GetError();
}

GLenum UlxContext::GlGetGraphicsResetStatus() {
    GLenum resetStatus = GL_NO_ERROR;
    // A kernel that gives no answer has seen no reset.
    if (traits.loseContextOnReset) (void)GetGraphicsResetStatus(&resetStatus);
    return resetStatus;
}
