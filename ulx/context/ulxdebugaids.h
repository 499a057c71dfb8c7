#pragma once

#include "ulx/util/ulxtypes.h"

class UlxContext;
class UlxFramebufferObject;

// What the settings can switch on to debug the driver or the kernel. Each function checks the range of draws
// or frames that the settings give.
namespace UlxDebugAids {

// Whether the number is in a range that the settings give; a count of 0 has no end.
bool IsInRange(u32 number, u32 first, u32 count);

// Write the attachments to files: those of the draw framebuffer after a draw (dumpDrawAttachments), and those
// of a framebuffer whose rendering has just been submitted and waited for.
void DumpDraw(UlxContext* context, u32 drawNumber);
void DumpFbo(UlxContext* context, const UlxFramebufferObject* framebuffer);

// Whether the GPU hang test is switched on for this process and falls on `count`, of which it has a turn once
// in `interval`.
bool IsDuntTestDue(const UlxContext* context, u32 count, u32 interval);
// Provokes the fault that the setting duntTestNumber names, to test how the kernel recovers.
void RunDuntTest(UlxContext* context);

}  // namespace UlxDebugAids
