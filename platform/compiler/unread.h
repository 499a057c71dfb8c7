#pragma once

#include "tosc.h"

namespace tosc {

// Fills whatever the driver has no use for in the records of a shader with nonsense, and lets pointers there
// lead nowhere, so that it can't come to rely on any of it: another compiler may keep things of its own
// there.
void SpoilUnreadFields(TOSC_METADATA_HWSHADER* shader);

}  // namespace tosc
