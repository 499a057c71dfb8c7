#pragma once

#include "ulx/draw/ulxdraw.h"

// Follows the dirty bits before a draw or a dispatch: settles the pipeline, the back buffer, the access to
// the framebuffer, barriers, and the bound buffers, textures and images, and has the hardware layer write the
// registers that have changed. Whether the application may draw at all has been checked before.
namespace UlxDrawValidation {

// Both return whether the commands are to be recorded. If not, the context's skip mask tells why. Indirect
// draws and dispatches ask their program before, and take newer links then.
bool ValidateGfxState(UlxContext* context, const UlxDrawDescriptor& draw);
bool ValidateCsState(UlxContext* context, bool indirect);

// For UlxHasNewerLinks: takes the programs in use as another context has linked them. Draws, dispatches,
// transform feedback and uniform commands begin with it, and keep what they have then.
void TakeNewerLinks(UlxContext* context);
// Which link of the current program is in use; 0: there is no such program.
u32 ProgramLink(const UlxContext* context);

}  // namespace UlxDrawValidation
