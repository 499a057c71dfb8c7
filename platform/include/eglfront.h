#pragma once

#include "include/eglulxif.h"

// What the platform's EGL front library offers beside EGL: the driver's table, for the sub-driver, which
// finds the driver's services in it.
extern "C" const EGLULXIF_FUNCS* EglFrontDriver();
