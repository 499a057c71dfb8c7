#pragma once

#include "ulx/util/ulxtypes.h"

// The pixel format of every surface below the GL layer: the driver, the blit library, the window side and
// the kernel's surface records all use these numbers. Up to 187 they are those of DXGI_FORMAT.
//
// A name lists the components from the lowest address, or from the least significant bit.
enum _ZEBPIXELFORMAT : u32 {
    ZEB_PIXELFORMAT_NONE = 0,
#define PIXEL_FORMAT(value, name, ...) ZEB_PIXELFORMAT_##name = value,
#include "ulx/format/ulxpixelformats.def"
};

// How far an image is turned while it is copied.
enum ZEBROTATION : u32 {
    ZEBROTATION_0 = 0,
    ZEBROTATION_90 = 1,
    ZEBROTATION_180 = 2,
    ZEBROTATION_270 = 3,
};

// The order of a surface's pixels in memory.
enum class UlxTileMode : u32 {
    Linear = 0,
    MacroTiled = 2,
};
