#pragma once

#include <optional>
#include <string_view>

namespace tosc {

// The value of a preprocessor's condition in which no macro and no `defined` is left. Nothing when it isn't
// valid: a name, or a division by zero, is an error unless && or || leave its operand out.
std::optional<int> EvaluateCondition(std::string_view expression);

}  // namespace tosc
