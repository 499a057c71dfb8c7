#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace tosc {

// Counts the instructions of a SPIR-V module by kind: a line of names and one of values, which the
// driver hands to profilers.
std::string CodeStatistics(const std::vector<uint32_t>& code, uint32_t registers);

}  // namespace tosc
