#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The names of variables: those that the parser is given in place of the shader's own, the ways back, and
// the names of array elements.

namespace tosc {

// Put in front of a name of the shader's that glslang takes for a word of the language or refuses, and of an
// underscore that follows another one. So it has no underscore at either end.
constexpr std::string_view kFreedNamePrefix = "tosc01";

inline std::string OriginalName(std::string name) {
    for (size_t at = 0; (at = name.find(kFreedNamePrefix, at)) != std::string::npos;) {
        name.erase(at, kFreedNamePrefix.size());
    }
    return name;
}

// "[3]"
inline std::string Subscript(uint32_t index) {
    return "[" + std::to_string(index) + "]";
}

}  // namespace tosc
