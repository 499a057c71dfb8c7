#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/compiler/shader.h"

// The two kinds of binaries: of one compiled shader, and of a program. A program binary holds the
// program's shaders and what the link was asked for; loading it links again, which needs no parser.
// Binaries come back from applications: reading one accepts nothing that linking can't handle.

namespace tosc {

struct ReservedLocation {
    std::string name;
    uint32_t location = 0;
};

// What a link depends on beside the shaders.
struct LinkRequest {
    bool separable = false;
    bool xfbInterleaved = false;
    std::vector<std::string> xfbVaryings;
    std::vector<ReservedLocation> attributes;
    std::string driverData;
};

struct Program {
    LinkRequest request;
    std::vector<Shader> shaders;  // by stage, once it is linked

    // The stage that follows one of these shaders; None behind the last.
    ToscStage StageAfter(const Shader& shader) const {
        return &shader == &shaders.back() ? ToscStage::None : (&shader + 1)->stage;
    }
};

// Whether linking can handle the shader, wherever it comes from.
bool IsSound(const Shader& shader);

// Starts every binary.
struct BinaryHeader {
    uint32_t kind;
    uint32_t version;  // of the format
    uint32_t size;     // of what follows the header
    uint32_t checksum;
};
uint32_t Checksum(std::string_view contents);

std::string WriteShader(const Shader& shader);
bool ReadShader(std::string_view binary, Shader* shader);

std::string WriteProgram(const Program& program);
bool ReadProgram(std::string_view binary, Program* program);

}  // namespace tosc
