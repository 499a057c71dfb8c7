#pragma once

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>
#include <type_traits>

#include "pelk/packet/pelkpm4.h"

// A GPU address in a packet: two words, the low one first.
struct Pm4Address {
    u64 value;
};
// A GPU address in a pair of registers, which take 49 bits.
constexpr Pm4Address Pm4RegisterAddress(u64 address) {
    return {address & (u64(kPelkAddressHighMask) << 32 | ~0u)};
}

// The words of records that are laid out as the GPU reads them. They are copied record by record: mostly
// they are so few that a call of memcpy would cost more.
template <class T>
struct Pm4Records : std::span<const u32> {
    static_assert(sizeof(T) % sizeof(u32) == 0 && std::is_trivially_copyable_v<T>);
    static constexpr size_t kRecordWords = sizeof(T) / sizeof(u32);

    explicit Pm4Records(const T* records, u32 count = 1)
        : span(reinterpret_cast<const u32*>(records), count * kRecordWords) {}
};

// Puts packets together; their lengths follow from their values. A value is a number, enumerator or float of
// at most 32 bits, a Pm4Address, or a span or array of words. Without a destination the writer only counts,
// so one function tells both the size of its commands and their words:
//
//     void WriteScissor(Pm4Writer& out, u32 topLeft, u32 bottomRight) {
//         out.Packet(Pm4Op::WaitForIdle);
//         out.Regs(PelkReg::WindowScissor, topLeft, bottomRight);
//     }
class Pm4Writer {
public:
    Pm4Writer() = default;
    explicit Pm4Writer(u32* destination) : start(destination) {}

    bool IsCounting() const { return !start; }
    // Words so far.
    u32 Size() const { return u32(size); }
    // Where the next word goes, for those that are patched later; null while counting.
    u32* Position() const { return start ? start + size : nullptr; }

    // These three are always inlined, so that a header of constants is worked out by the compiler.
    template <class... Values>
    [[gnu::always_inline]] void Packet(Pm4Op op, const Values&... values) {
        Words(Pm4Packet(op, SizeOf(values...)), values...);
    }
    // Into consecutive registers.
    template <class... Values>
    [[gnu::always_inline]] void Regs(u32 reg, const Values&... values) {
        ULX_ASSERT(SizeOf(values...) <= kPm4MaxRegs);
        Words(Pm4WriteRegs(reg, SizeOf(values...)), values...);
    }
    // Without a header: the payload of a packet that is written piece by piece.
    template <class... Values>
    [[gnu::always_inline]] void Words(const Values&... values) {
        if (u32* cmd = Position()) (Store(cmd, values), ...);
        size += SizeOf(values...);
    }

    template <class... Values>
    static constexpr u32 SizeOf(const Values&... values) {
        return (0 + ... + SizeOfValue(values));
    }

private:
    template <class T>
    static constexpr u32 SizeOfValue(const T& value) {
        if constexpr (std::is_same_v<T, Pm4Address>) {
            return 2;
        } else if constexpr (std::is_scalar_v<T>) {
            static_assert(sizeof(T) <= sizeof(u32) && !std::is_pointer_v<T>, "wider than a word");
            return 1;
        } else {
            return u32(std::size(value));
        }
    }

    template <class T>
    static void Store(u32*& cmd, const Pm4Records<T>& records) {
        for (size_t i = 0; i < records.size(); i += records.kRecordWords)
            std::memcpy(cmd + i, &records[i], sizeof(T));
        cmd += records.size();
    }
    template <class T>
    static void Store(u32*& cmd, const T& value) {
        if constexpr (std::is_same_v<T, Pm4Address>) {
            *cmd++ = u32(value.value);
            *cmd++ = u32(value.value >> 32);
        } else if constexpr (std::is_same_v<T, float>) {
            *cmd++ = std::bit_cast<u32>(value);
        } else if constexpr (std::is_scalar_v<T>) {
            *cmd++ = u32(value);
        } else if constexpr (std::is_convertible_v<const T&, std::span<const u32>>) {
            if (std::size(value) != 0) std::memcpy(cmd, std::data(value), std::size(value) * sizeof(u32));
            cmd += std::size(value);
        } else {
            for (const auto& word : value) {
                static_assert(sizeof word == sizeof(u32));
                Store(cmd, word);
            }
        }
    }

    u32* start = nullptr;
    size_t size = 0;
};

// Packets that are put together once and written many times. They take at most kCapacity words.
template <u32 kCapacity>
class Pm4Recording {
public:
    template <class Write>
    void Record(const Write& write) {
        Pm4Writer out(words);
        write(out);
        size = out.Size();
        ULX_ASSERT(size <= kCapacity);
    }
    std::span<const u32> Words() const { return {words, size}; }

private:
    u32 size = 0;
    u32 words[kCapacity] = {};
};
