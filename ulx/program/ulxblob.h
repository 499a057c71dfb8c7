#pragma once

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>
#include <utility>

#include "ulx/util/ulxmem.h"

// Bytes on the heap, put together piece by piece. Running out of memory is noticed at the end: the blob has
// failed then, and is empty.
class UlxBlob {
public:
    UlxBlob() = default;
    ~UlxBlob() { UlxFree(data); }
    UlxBlob(UlxBlob&& other)
        : data(std::exchange(other.data, nullptr)),
          size(std::exchange(other.size, 0)),
          capacity(std::exchange(other.capacity, 0)),
          failed(other.failed) {}
    UlxBlob(const UlxBlob&) = delete;
    UlxBlob& operator=(const UlxBlob&) = delete;

    void Append(const void* bytes, u32 count) {
        u32 at = size;
        if (count != 0 && Extend(count)) std::memcpy(data + at, bytes, count);
    }
    void Append(std::string_view text) { Append(text.data(), u32(text.size())); }
    void Append(u32 word) { Append(&word, sizeof word); }

    // Room at the end, for the caller to fill.
    bool Extend(u32 count);
    void Truncate(u32 newSize) { size = newSize; }

    bool Failed() const { return failed; }
    u8* Data() { return data; }
    const u8* Data() const { return data; }
    u32 Size() const { return size; }
    std::span<const u8> Bytes() const { return {data, size}; }

private:
    u8* data = nullptr;
    u32 size = 0;
    u32 capacity = 0;
    bool failed = false;
};

// Tells large things apart without keeping them.
class UlxDigest {
public:
    void Add(const void* bytes, u32 count) {
        for (const u8* byte = static_cast<const u8*>(bytes); count > 0; --count) {
            value = (value ^ *byte++) * 0x100000001B3;  // FNV-1a
        }
    }
    u64 Value() const { return value; }

private:
    u64 value = 0xCBF29CE484222325;
};

// Takes numbers and texts out of bytes that came from outside. Reading past the end fails, and so does all
// that follows.
class UlxBlobReader {
public:
    explicit UlxBlobReader(std::span<const u8> bytes) : rest(bytes) {}

    u32 Word() {
        u32 word = 0;
        if (rest.size() < sizeof word) return Fail(), 0;
        std::memcpy(&word, rest.data(), sizeof word);
        rest = rest.subspan(sizeof word);
        return word;
    }
    // A text that ends with a zero.
    const char* Text() {
        auto end = std::find(rest.begin(), rest.end(), 0);
        if (end == rest.end()) return Fail(), nullptr;
        auto text = reinterpret_cast<const char*>(rest.data());
        rest = rest.subspan(end - rest.begin() + 1);
        return text;
    }
    u32 Left() const { return u32(rest.size()); }
    bool Failed() const { return failed; }

private:
    void Fail() {
        failed = true;
        rest = {};
    }

    std::span<const u8> rest;
    bool failed = false;
};
