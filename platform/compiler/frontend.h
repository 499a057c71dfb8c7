#pragma once

#include <string>
#include <string_view>

#include "tosc.h"

namespace tosc {

class Limits;
struct Shader;

// Comes before any other use of glslang. It is never stopped: its tables of built-in symbols take far longer
// to make than a shader takes to compile, and would be made again after each eglTerminate.
void StartParser();

// Compiles the source of one shader. `log` receives errors and warnings.
bool CompileSource(ToscStage stage, std::string_view source, const Limits& limits, Shader* shader,
                   std::string* log);

}  // namespace tosc
