#pragma once

namespace glslang {
class TIntermediate;
}

namespace tosc {

struct Shader;

// Reads out of a parsed and checked shader what other stages and the application see of it: fills in
// everything of `shader` but its code. False when an array is too large to describe.
bool BuildInterface(const glslang::TIntermediate& parsed, Shader* shader);

}  // namespace tosc
