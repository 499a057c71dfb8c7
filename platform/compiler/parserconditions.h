#pragma once

namespace glslang {
class TInputScanner;
class TPpContext;
}  // namespace glslang

namespace tosc {

// Lets the preprocessor read `text`. It takes no unsigned literals in the conditions of #if and #elif, and no
// division by zero even where && or || leave it out. So it is given their values, worked out here.
void ReadShader(glslang::TPpContext* preprocessor, glslang::TInputScanner& text);

}  // namespace tosc
