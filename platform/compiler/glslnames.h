#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The names of variables: those that the parser is given in place of the shader's own, the ways back, and
// the names of array elements.

namespace tosc {

// Built-in variables that glslang doesn't know are declared under a private name.
constexpr std::string_view kPrivatePrefix = "tosc_";

inline std::string PublicName(const std::string& symbol) {
    return symbol.starts_with(kPrivatePrefix) ? "gl_" + symbol.substr(kPrivatePrefix.size()) : symbol;
}

inline std::string PrivateName(std::string_view text) {
    std::string name(text);
    return name.replace(name.find("gl_"), 3, kPrivatePrefix);
}

// Put in front of a name of the shader's that glslang takes for a word of the language, and of an underscore
// that follows another one, which it refuses before version 300. So it has no underscore at either end.
constexpr std::string_view kFreedNamePrefix = "tosc01";

// glslang takes no longer names than the language allows. Its own words are all short, so that a name which
// has no room for the prefix needs none.
inline bool HasRoomForPrefix(std::string_view name) {
    constexpr size_t kLongestName = 1024;
    return name.size() + kFreedNamePrefix.size() <= kLongestName;
}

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
