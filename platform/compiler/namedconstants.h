#pragma once

#include <cstdint>
#include <vector>

#include "tosc.h"

namespace tosc {

struct Program;
struct Shader;

// A value that a shader expects of the driver.
struct NamedConstant {
    ToscNamedConstant id;
    uint32_t size;
    uint32_t offset;  // in the stage's named-constant block
};

std::vector<NamedConstant> NamedConstantsOf(const Shader& shader, const Program& program);

}  // namespace tosc
