#pragma once

#include "ulx/format/ulxformat.h"

// The internal format that holds client pixels of a format and type exactly as they are; None when the two
// don't go together.
UlxInternalFormat UlxInternalFormatOfClientData(UlxPixFormat, UlxPixType);

// 0 for what is no format of a pixel transfer.
u32 UlxComponentsOfClientFormat(UlxPixFormat);

struct UlxClientTypeInfo {
    u8 components;  // packed in one element; 0: no such type
    u8 bytes;       // of one element
    bool forPixels;
};
UlxClientTypeInfo UlxInfoOfClientType(UlxPixType);
