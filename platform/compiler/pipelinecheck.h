#pragma once

#include <span>
#include <string>

#include "tosc.h"

namespace tosc {

// Tells whether stages that come from different programs fit together: each reads only what the one
// before it writes, declared alike.
bool CheckPipeline(std::span<const TOSC_LINKPROGRAM_RESULT* const> programs, std::string* log);

}  // namespace tosc
