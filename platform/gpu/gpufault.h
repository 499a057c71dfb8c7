#pragma once

#include <cstdint>

namespace gpu {

// What a stream does wrong; thrown to end its submission.
struct Fault {
    [[gnu::format(printf, 2, 3)]] explicit Fault(const char* format, ...);
    char text[256];
};

// Work that is in order but that this GPU can't do; thrown to end its packet.
struct NotExecuted {
    const char* what;
};

// For printf's %llu and %llx.
constexpr unsigned long long Number(uint64_t value) {
    return value;
}

}  // namespace gpu
