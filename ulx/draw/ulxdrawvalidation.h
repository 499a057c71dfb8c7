#pragma once

#include "ulx/draw/ulxdraw.h"

// Brings the context's state into the form that the hardware layer takes, before a draw or a dispatch: the
// pipeline, the back buffer, the render bucket, barriers, and the bound buffers, textures and images. What
// hasn't changed is left alone.
namespace UlxDrawValidation {

// Both return whether the commands are to be recorded. If not, the context's skip mask tells why.
bool ValidateGfxState(UlxContext* context, const UlxDrawDescriptor& draw);
bool ValidateCsState(UlxContext* context, bool indirect);

}  // namespace UlxDrawValidation
