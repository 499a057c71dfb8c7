#pragma once

#include "ulx/egl/egldisplay.h"
#include "ulx/egl/eglthreadstate.h"

// The steps with which the EGL commands begin. Each declares a variable that holds until the command ends, or
// returns the command's failure (EGL_FALSE, null or 0) with the error recorded:
//
//     EGLBoolean EglApi::DestroySync(EGLDisplay displayHandle, EGLSyncKHR syncHandle) {
//         ULX_EGL_ENTER();
//         ULX_EGL_DISPLAY(displayHandle);
//         ULX_EGL_OBJECT(EglSync, sync, syncHandle);
//         return display->Remove(sync);
//     }

// Declares `thread`.
#define ULX_EGL_ENTER()   \
    const EglCall thread; \
    if (!thread) return { \
        }

// Declares `display`.
#define ULX_EGL_DISPLAY(handle)             \
    const EglDisplayAccess display(handle); \
    if (!display) return {                  \
        }

#define ULX_EGL_OBJECT(Type, name, handle)                    \
    const EglRef<Type> name = display->Acquire<Type>(handle); \
    if (!name) return {                                       \
        }
