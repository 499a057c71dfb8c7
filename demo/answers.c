// A plain OpenGL ES application: it knows the standard headers and the libraries of the platform, and
// nothing of the driver that answers behind them.
#include <EGL/egl.h>
#include <GLES3/gl32.h>
#include <stdio.h>

int main(void) {
    printf("GL_VENDOR    %s\n", (const char*)glGetString(GL_VENDOR));
    printf("GL_RENDERER  %s\n", (const char*)glGetString(GL_RENDERER));
    printf("GL_VERSION   %s\n", (const char*)glGetString(GL_VERSION));

    GLint size = 0;
    glGetIntegerv(GL_MAX_TEXTURE_SIZE, &size);
    printf("largest texture %d x %d\n", size, size);

    EGLDisplay display = eglGetDisplay(EGL_DEFAULT_DISPLAY);
    if (display == EGL_NO_DISPLAY) {
        printf("no display (EGL error 0x%x): these are the answers without a context\n",
               (unsigned)eglGetError());
    }
    return 0;
}
