#pragma once

#include "include/eglulxif.h"
#include "ulx/format/ulxpixelformat.h"

// The EGL tokens for pixel formats (EGL_IMAGE_FORMAT_TOVN).

// NONE for what isn't a token.
_ZEBPIXELFORMAT GetZebFormatFromEglFormat(EGLint token);
// The token that OpenCL is told; 0 for a format that it doesn't know.
EGLint GetEglFormatFromZebFormat(_ZEBPIXELFORMAT format);
