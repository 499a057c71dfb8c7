#pragma once

#include <functional>

#include "tosc.h"

// The driver's calls of the shader compiler library, which pass through here on their way.
struct CompilerCalls {
    int compiled = 0;
    int linked = 0;
    int shadersLoaded = 0;
    int programsLoaded = 0;
    int validated = 0;

    // A look at what is asked for, or what came of it.
    std::function<void(const TOSC_SRCSHADER&)> onCompile;
    std::function<void(const TOSC_LINKPROGRAM_DATA&)> onLink;
    std::function<void(TOSC_LINKPROGRAM_RESULT*)> onLinked;
};
extern CompilerCalls compilerCalls;
