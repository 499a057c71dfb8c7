#pragma once

#include <string>

#include "platform/compiler/binary.h"

namespace tosc {

class Limits;

// The hardware passes this many vectors from the last geometry stage to the fragment shader, and
// lists each with position, point size and the like in a table of the same size.
constexpr uint32_t kMaxVaryingVectors = 32;

// Where the built-in outputs of the last stage before the rasterizer travel, in varying vectors. The
// user's varyings come first.
struct VaryingLayout {
    uint32_t vectors = 0;  // of the user's
    int32_t pointSize = -1;
    uint32_t position = 0;
    uint32_t clip = 0;           // one or two vectors
    uint32_t clipDistances = 0;  // the cull distances follow them

    // Varying components that the rasterizer replaces for the fragment shader.
    uint32_t pointCoord = 0;  // two
    uint32_t primitiveId = 0;
    bool writesPrimitiveId = false;  // the shader does it
};

// One captured output of transform feedback.
struct XfbCapture {
    std::vector<uint32_t> components;  // the varying components at which its vectors begin
    uint32_t componentCount = 0;       // of each vector
};

// What a link finds out beside the "linked" members of the shaders.
struct LinkedProgram {
    VaryingLayout varyings;
    std::vector<XfbCapture> xfb;
    // What a control shader hands on, beside built-in values.
    uint32_t patchVertexVectors = 0, patchVectors = 0;
};

// Makes one program of its shaders: sorts them by stage, checks that they fit together and keep
// within the limits, and gives locations and slots to what they share.
bool LinkProgram(Program* program, const Limits& limits, LinkedProgram* linked, std::string* log);

}  // namespace tosc
