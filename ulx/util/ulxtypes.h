#pragma once

#include <cstddef>
#include <cstdint>

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;
using i8 = std::int8_t;
using i16 = std::int16_t;
using i32 = std::int32_t;
using i64 = std::int64_t;

// Result of every driver operation that can fail. The values from InvalidEnum on, and OutOfMemory,
// are also what a context keeps as its pending GL error.
enum class [[nodiscard]] UlxStatus : u32 {
    Ok = 0,
    Failed = 1,
    OutOfMemory = 2,
    Unsupported = 3,
    TimedOut = 4,
    BadData = 5,
    InvalidEnum = 6,
    InvalidValue = 7,
    InvalidOperation = 8,
    InvalidFramebufferOperation = 9,
    StackOverflow = 12,
    StackUnderflow = 13,
    ContextLost = 14,
};

// Returns from the calling function with the status of `operation`, unless that is Ok.
#define ULX_TRY(operation)                                                                  \
    do {                                                                                    \
        if (UlxStatus triedStatus = (operation); triedStatus != UlxStatus::Ok) [[unlikely]] \
            return triedStatus;                                                             \
    } while (false)

// [[likely]] for one operand of a condition.
#define ULX_LIKELY(condition) __builtin_expect(bool(condition), true)

// States an invariant of the driver, never a demand on the application's input. Builds with ULX_ASSERTIONS
// end the process when it is broken; the others don't evaluate it.
#define ULX_ASSERT(condition) \
    (!ULX_ASSERTIONS || (condition) ? void() : UlxAssertionFailed(#condition, __FILE__, __LINE__))
[[noreturn]] void UlxAssertionFailed(const char* condition, const char* file, int line);

// A function that the library offers by name; exports.map names them too.
#define ULX_EXPORT extern "C" __attribute__((visibility("default")))
