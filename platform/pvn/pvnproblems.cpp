/*
 * Collects what callers did wrong and decides when it is printed and how the process ends. Problem
 * stores each text and, in a test, prints it at once; TakeProblems hands the texts over and leaves
 * none, so a test that expects problems can still end well. The destructor function looks for
 * leaks first, as these add a problem of their own.
 */
#include "platform/pvn/pvnproblems.h"

#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <set>

#include "platform/pvn/pvngpu.h"

namespace pvn {
namespace {

constexpr std::size_t kMaxPrinted = 50;  // a fault in a loop would bury the rest

// The lock is taken while Gpu::mutex may be held, so code that holds it must not take that mutex.
struct Problems {
    std::mutex lock;
    std::vector<std::string> texts;
    std::size_t printed = 0;
    std::set<std::string> notExecuted;
};

// Never destroyed: threads may call the library until the process is gone.
Problems& All() {
    static Problems& problems = *new Problems;
    return problems;
}

bool IsTest() {
    return std::getenv("ULX_TEST_ROOT") != nullptr;
}

void Print(Problems& problems, const std::string& text) {
    // Problems past the fiftieth are still stored and counted, just not printed.
    if (problems.printed++ < kMaxPrinted) std::fprintf(stderr, "libpvn: %s\n", text.c_str());
}

[[gnu::destructor]] void ReportAtExit() {
    ReportLeaks();
    Problems& problems = All();
    std::unique_lock lock(problems.lock, std::try_to_lock);
    if (!lock || problems.texts.empty()) return;
    if (!IsTest()) {
        for (const std::string& text : problems.texts) Print(problems, text);
        return;
    }
    std::fprintf(stderr, "libpvn: %zu problems, see above\n", problems.texts.size());
    // _exit doesn't flush stdio, and exit can't be called again from here.
    std::fflush(nullptr);
    _exit(EXIT_FAILURE);
}

}  // namespace

void Problem(const char* format, ...) {
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);

    Problems& problems = All();
    std::lock_guard lock(problems.lock);
    problems.texts.emplace_back(text);
    if (IsTest()) Print(problems, problems.texts.back());
}

void NoteNotExecuted(const char* what) {
    Problems& problems = All();
    std::lock_guard lock(problems.lock);
    if (problems.notExecuted.insert(what).second) std::fprintf(stderr, "libpvn: not executed: %s\n", what);
}

std::vector<std::string> TakeProblems() {
    Problems& problems = All();
    std::lock_guard lock(problems.lock);
    return std::move(problems.texts);
}

}  // namespace pvn
