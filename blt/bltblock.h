#pragma once

#include "ulx/format/ulxcolor.h"
#include "ulx/format/ulxpixelformatinfo.h"

// Decodes one of the 16 texels of a block in the formats BC1 to BC5, row by row.
void BltReadBlockTexel(const UlxPixelFormatInfo&, const u8* block, u32 texel, UlxColor* color);
