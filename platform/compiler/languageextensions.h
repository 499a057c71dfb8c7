#pragma once

#include <set>
#include <string>
#include <string_view>

#include "tosc.h"

namespace tosc {

class Limits;

// A shader source adapted to glslang's parser.
struct ParserSource {
    std::string preamble;
    std::string text;            // line by line the shader's own
    std::string yuvConversions;  // for the preamble of a shader that isn't sound without them
    bool yuvOutput = false;
    bool framebufferFetch = false;
    bool evaluatesConditions = false;      // there are some that glslang may get wrong
    bool mayNameBlockAsFunction = false;   // see FreeBlockNames
    std::set<std::string> fetchedOutputs;  // "inout" outputs: they start with what the framebuffer holds
};

// glslang knows extensions that this GPU doesn't have, and lacks some that it does. This hides the
// former, so that the shader finds no macro of them and `require` fails, and translates the latter
// into declarations that glslang can parse.
ParserSource PrepareSource(std::string_view source, ToscStage stage, const Limits& limits);

// The distances of the vertices in gl_in and gl_out are declared apart from their other members. Which one an
// expression means shows only when its macros are expanded, so this takes the text from the preprocessor.
std::string PickDistances(std::string expanded);

// glslang doesn't survive a block with the name of a function, so that blocks get other names. Macros may
// hide them, so this takes the text from the preprocessor, too.
std::string FreeBlockNames(std::string expanded);

}  // namespace tosc
