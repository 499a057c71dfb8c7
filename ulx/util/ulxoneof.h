#pragma once

#include <initializer_list>
#include <type_traits>

// A list in place of a chain of comparisons: UlxIsOneOf(face, {GL_FRONT, GL_BACK}).
template <class T>
constexpr bool UlxIsOneOf(T value, std::initializer_list<std::type_identity_t<T>> accepted) {
    for (T each : accepted) {
        if (each == value) return true;
    }
    return false;
}
