#pragma once

#include "ulx/memory/ulxgfxmem.h"
#include "ulx/util/ulxbitfield.h"

// GPU memory whose surfaces the Pelk GPUs may compress.
class PelkGfxMem : public UlxGfxMem {
public:
    UlxBitField96 compressed;  // the sub-resources that hold compressed data now
};
