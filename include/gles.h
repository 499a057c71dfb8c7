#pragma once

// The standard OpenGL ES headers with all extensions, in the one order that compiles, and the driver's own.
#ifndef GL_GLEXT_PROTOTYPES
#define GL_GLEXT_PROTOTYPES
#endif
#include <GLES3/gl32.h>
// The extensions need the core header's macros.
// clang-format off
#include <GLES2/gl2ext.h>
// clang-format on
#include "include/glestovn.h"
