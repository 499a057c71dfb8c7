#pragma once

#include <string>
#include <vector>

namespace pvn {

// Records what a caller did wrong; thread-safe. A test process prints it at once and ends with a
// failure, any other one only prints it at exit.
[[gnu::format(printf, 1, 2)]] void Problem(const char* format, ...);

std::vector<std::string> TakeProblems();

// Tells the user, once for each kind of work, that the picture lacks something. That is no problem.
void NoteNotExecuted(const char* what);

}  // namespace pvn
