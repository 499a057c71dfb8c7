#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

// Turns records into bytes and back. A record takes part through one function that names its fields,
// for both directions:
//
//     template <class Archive> void Fields(Archive& a, Similar<Point> auto& p) { a(p.x, p.y); }

namespace tosc {

template <class T, class Record>
concept Similar = std::is_same_v<std::remove_const_t<T>, Record>;

template <class T>
concept PlainValue = std::is_arithmetic_v<T> || std::is_enum_v<T>;

class ArchiveWriter {
public:
    template <class... T>
    void operator()(const T&... values) {
        (Write(values), ...);
    }
    std::string& Bytes() { return bytes; }

private:
    void Write(const PlainValue auto& value) {
        bytes.append(reinterpret_cast<const char*>(&value), sizeof(value));
    }
    void Write(const std::string& text) {
        Write(static_cast<uint32_t>(text.size()));
        bytes += text;
    }
    template <class T>
    void Write(const std::vector<T>& values) {
        Write(static_cast<uint32_t>(values.size()));
        for (const T& value : values) Write(value);
    }
    template <class T, size_t N>
    void Write(const T (&values)[N]) {
        for (const T& value : values) Write(value);
    }
    template <class T>
        requires std::is_class_v<T>
    void Write(const T& record) {
        Fields(*this, record);
    }

    std::string bytes;
};

// Reads what may be rubbish: after the first thing that doesn't fit, all values are zero and Good()
// is false.
class ArchiveReader {
public:
    explicit ArchiveReader(std::string_view bytes) : bytes(bytes) {}

    template <class... T>
    void operator()(T&... values) {
        (Read(values), ...);
    }
    bool Good() const { return good; }
    bool AtEnd() const { return good && bytes.empty(); }

private:
    std::string_view Take(size_t size) {
        if (size > bytes.size()) {
            good = false;
            bytes = {};
            return {};
        }
        std::string_view taken = bytes.substr(0, size);
        bytes.remove_prefix(size);
        return taken;
    }
    // Every element takes at least a byte, so that a count beyond the rest is wrong.
    uint32_t ReadCount() {
        uint32_t count = 0;
        Read(count);
        if (count <= bytes.size()) return count;
        good = false;
        bytes = {};
        return 0;
    }

    template <PlainValue T>
    void Read(T& value) {
        std::string_view taken = Take(sizeof(T));
        if constexpr (std::is_same_v<T, bool>) {
            value = !taken.empty() && taken[0];
        } else {
            value = T{};
            if (!taken.empty()) std::memcpy(&value, taken.data(), sizeof(T));
        }
    }
    void Read(std::string& text) { text = Take(ReadCount()); }
    template <class T>
    void Read(std::vector<T>& values) {
        uint32_t count = ReadCount();
        values.clear();
        for (uint32_t i = 0; i < count && good; ++i) Read(values.emplace_back());
    }
    template <class T, size_t N>
    void Read(T (&values)[N]) {
        for (T& value : values) Read(value);
    }
    template <class T>
        requires std::is_class_v<T>
    void Read(T& record) {
        Fields(*this, record);
    }

    std::string_view bytes;
    bool good = true;
};

}  // namespace tosc
