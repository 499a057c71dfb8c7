#pragma once

#include <glslang/Include/Types.h>

#include <string>
#include <vector>

#include "platform/compiler/glslnames.h"
#include "tosc.h"

// Translates glslang's types to the codes and texts of this library.

namespace tosc {

ToscType TypeCode(const glslang::TType& type);

// Array sizes, outermost first; 0 for an unsized one.
std::vector<uint32_t> Dimensions(const glslang::TType& type);

// The type and those qualifiers that two stages must agree on, as text. For an input or output that
// is an array over vertices, of one vertex.
std::string Declaration(const glslang::TType& type, ToscStage stage);

// The precisions of all members, one letter each.
std::string Precisions(const glslang::TType& type);

bool IsBuiltIn(const std::string& symbol, const glslang::TType& type);

}  // namespace tosc
