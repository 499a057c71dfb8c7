#pragma once

// The tokens of the TOVN extensions of EGL. Their functions are in eglulxif.def.

// EGL_TOVN_create_image: an image with storage of its own.
#define EGL_NEW_IMAGE_TOVN 0x3120
#define EGL_IMAGE_FORMAT_TOVN 0x3121  // a token of ulx/egl/eglimageformats.cpp
#define EGL_FORMAT_FLAG_TOVN 0x31CF
#define EGL_FORMAT_FLAG_COMPRESSED_TOVN 0x33E0
#define EGL_FORMAT_FLAG_TILED_TOVN 0x33E1
#define EGL_IMAGE_TARGET_TOVN 0xFFFD

// EGL_TOVN_lock_image2: the planes of an image. Each token of plane 0 is followed by those of planes 1 and 2.
#define EGL_IMAGE_NUM_PLANES_TOVN 0x32B0
#define EGL_IMAGE_PLANE_PITCH_0_TOVN 0x32B1
#define EGL_IMAGE_PLANE_DEPTH_0_TOVN 0x32B4  // bits a pixel
#define EGL_IMAGE_PLANE_WIDTH_0_TOVN 0x32B7
#define EGL_IMAGE_PLANE_HEIGHT_0_TOVN 0x32BA
#define EGL_IMAGE_PLANE_POINTER_0_TOVN 0x32BD
#define EGL_IMAGE_PLANE_FLAGS_POINTER_0_TOVN 0x3420  // the compression flags

// Attributes of a context, and of eglGpuPerfHintTOVN.
#define EGL_GPU_PERF_HINT_TOVN 0x32D0
#define EGL_GPU_PERF_DEFAULT_TOVN 0
#define EGL_GPU_PERF_LOW_TOVN 1
#define EGL_GPU_PERF_HIGH_TOVN 3
#define EGL_HINT_PERSISTENT_TOVN 0x32D1

// The older name of EGL_PROTECTED_CONTENT_EXT, for contexts and surfaces.
#define EGL_PROTECTED_CONTENT_TOVN 0x32E0
