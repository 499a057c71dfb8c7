#pragma once

#include <bit>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "log/capture/ulxlogform.h"

struct UlxDispatch;

// A call on its way through a capture wrapper. The arguments and the result are words of one type, so that
// one piece of code records all commands, each by its form. A whole wrapper is
//
//     return UlxLogWrapper<EglApi::BindApi, kBindApiForm>::Call(nullptr, api);
struct UlxLogWrappedCall {
    // Runs the command and returns its result.
    using Command = u64(const UlxLogWrappedCall& call);

    // Runs the command and records the call, each as far as the logger wants it.
    u64 Run(Command* command) const;

    template <class T>
    static u64 ToWord(T value) {
        if constexpr (std::is_pointer_v<T>) {
            return reinterpret_cast<std::uintptr_t>(value);
        } else if constexpr (std::is_floating_point_v<T>) {
            return std::bit_cast<u32>(value);
        } else if constexpr (sizeof(T) == sizeof(i32)) {
            return u64(i32(value));  // an unsigned count is negative where a signed one would be
        } else {
            return u64(value);
        }
    }
    template <class T>
    static T FromWord(u64 word) {
        if constexpr (std::is_pointer_v<T>) {
            return reinterpret_cast<T>(std::uintptr_t(word));
        } else if constexpr (std::is_floating_point_v<T>) {
            return std::bit_cast<T>(u32(word));
        } else {
            return T(word);
        }
    }

    const UlxLogForms::Form& form;
    UlxDispatch* dispatch;  // null for EGL
    const u64* arguments;
};

// The wrapper of `command`, a function of EglApi or of a GL layer. A form that doesn't fit the command's
// prototype doesn't compile.
template <auto command, const UlxLogForms::Form& form>
class UlxLogWrapper {
public:
    template <class... Arguments>
    static auto Call(UlxDispatch* dispatch, Arguments... arguments) {
        using Result = decltype(Invoke(dispatch, arguments...));
        static_assert(form.parameterCount == sizeof...(Arguments));
        static_assert(std::is_void_v<Result> == (form.result == UlxLogForms::Void));
        static_assert(AllFit<Arguments...>());

        const u64 words[] = {UlxLogWrappedCall::ToWord(arguments)..., 0};
        const UlxLogWrappedCall call = {form, dispatch, words};
        return UlxLogWrappedCall::FromWord<Result>(call.Run([](const UlxLogWrappedCall& running) {
            return InvokeWithWords<Result, Arguments...>(running, std::index_sequence_for<Arguments...>());
        }));
    }

private:
    template <class... Arguments>
    [[gnu::always_inline]] static auto Invoke(UlxDispatch* dispatch, Arguments... arguments) {
        if constexpr (UlxLogIsGlCall(form.call)) {
            return command(dispatch, arguments...);
        } else {
            return command(arguments...);
        }
    }

    template <class Result, class... Arguments, std::size_t... kIndices>
    [[gnu::always_inline]] static u64 InvokeWithWords(const UlxLogWrappedCall& call,
                                                      std::index_sequence<kIndices...>) {
        if constexpr (std::is_void_v<Result>) {
            Invoke(call.dispatch, UlxLogWrappedCall::FromWord<Arguments>(call.arguments[kIndices])...);
            return 0;
        } else {
            return UlxLogWrappedCall::ToWord(
                Invoke(call.dispatch, UlxLogWrappedCall::FromWord<Arguments>(call.arguments[kIndices])...));
        }
    }

    template <class Argument>
    static constexpr bool Fits(UlxLogForms::Kind kind) {
        using enum UlxLogForms::Kind;
        if (std::is_pointer_v<Argument>) return kind >= IdVoidPtr;
        // Native windows and pixmaps are integers on some systems.
        return kind <= IdVoidPtr && std::is_floating_point_v<Argument> == (kind == Float);
    }

    template <class... Arguments>
    static constexpr bool AllFit() {
        [[maybe_unused]] const UlxLogForms::Record* record = form.parameters;
        return (Fits<Arguments>(record++->kind) && ...);
    }
};
