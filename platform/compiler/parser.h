#pragma once

#include <glslang/Public/ShaderLang.h>

#include <cstdint>
#include <set>
#include <string>

// glslang parses the shading language of OpenGL ES with faults and gaps. They are mended where it works on
// them: parser.cpp takes the place of its class and of single functions, parserbuiltins.cpp adds built-in
// variables, and parserconditions.cpp works out the preprocessor's conditions. parsedvariables.cpp and
// constantcalls.cpp correct what it adds to its tree.

namespace tosc {

class Limits;

// What a shader tells the parser beside its tree.
struct ParserNotes {
    std::set<std::string> fetchedOutputs;  // "inout" outputs: they start with what the framebuffer holds
    bool yuvOutput = false;
    bool allInvariant = false;
    uint32_t viewCount = 0;
};

// Parses a shader whose stage and source `parser` has. Any thread may, each its own.
bool Parse(glslang::TShader* parser, const TBuiltInResource& resources, const Limits& limits,
           ParserNotes* notes);

}  // namespace tosc
