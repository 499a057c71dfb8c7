#pragma once

#include "tosc.h"

struct UlxSettings;

// Answers what the shader compiler asks of the GPU's limits and features, from the settings. The answer to a
// name that nobody knows is left as it is.
void UlxGetShaderLimit(const UlxSettings& settings, E_TOSC_SHADERLIMIT_NAME name,
                       TOSC_SHADERLIMIT_VALUE* value);
