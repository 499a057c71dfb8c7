#pragma once

#include <cfenv>

// While it lives, floating-point arithmetic neither traps nor leaves flags, whatever the application has
// asked for on this thread: on a phone the GPU and the compiler don't compute there.
class FloatEnvironment {
public:
    FloatEnvironment() {
        std::fegetenv(&callers);
        std::fesetenv(FE_DFL_ENV);
    }
    ~FloatEnvironment() { std::fesetenv(&callers); }
    FloatEnvironment(const FloatEnvironment&) = delete;
    FloatEnvironment& operator=(const FloatEnvironment&) = delete;

private:
    std::fenv_t callers;
};
