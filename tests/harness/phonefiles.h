/*
 * Writes, reads and removes whole files below the phone's root, byte for byte and without
 * reporting failures.
 */
#pragma once

#include <cstdio>
#include <fstream>
#include <sstream>
#include <string>

#include "phoneroot.h"

// Files below the phone's root folder, as tests write and read them.
inline std::string PhoneFile(const std::string& path) {
    return PhoneRoot() + path;
}

inline void WritePhoneFile(const std::string& path, const std::string& text) {
    std::ofstream(PhoneFile(path), std::ios::binary) << text;
}
inline std::string ReadPhoneFile(const std::string& path) {
    std::stringstream text;
    // A file that can't be opened adds nothing to the stream, so a missing file reads as an empty
    // string.
    text << std::ifstream(PhoneFile(path), std::ios::binary).rdbuf();
    return text.str();
}
inline void RemovePhoneFile(const std::string& path) {
    std::remove(PhoneFile(path).c_str());
}
