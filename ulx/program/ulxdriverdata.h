#pragma once

#include "ulx/program/ulxblob.h"

struct UlxXFbVaryings;

// The driver's own part of a program binary: which build made it, and the names that transform feedback was
// linked with. The shader compiler library stores it and hands it back.

void UlxWriteDriverData(const UlxXFbVaryings& varyings, UlxBlob* data);

// Failed: the data isn't of this build, or is damaged. Without varyings in it, `varyings` stays as it is.
UlxStatus UlxReadDriverData(std::span<const u8> data, UlxXFbVaryings* varyings);
