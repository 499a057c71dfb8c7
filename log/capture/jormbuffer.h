#pragma once

#include <type_traits>

#include "ulx/util/ulxtypes.h"

// The bytes of a record while it is put together. The storage grows by doubling and serves record after
// record. An append for which there is no memory is dropped.
class JormBuffer {
public:
    JormBuffer() = default;
    ~JormBuffer();
    JormBuffer(const JormBuffer&) = delete;
    JormBuffer& operator=(const JormBuffer&) = delete;

    const u8* Data() const { return data; }
    u32 Size() const { return size; }
    void ResetDataSize() { size = 0; }

    // Whether that many more bytes fit, after growing if need be.
    bool EnsureSpace(u64 bytes) { return bytes <= capacity - size || Grow(bytes); }
    // Adds bytes for the caller to fill; null when they don't fit.
    u8* Extend(u64 bytes);
    // Null stands for zeros. The source is read directly, so it isn't the application's.
    void AppendData(const void* source, u32 bytes);
    template <class T>
    void Append(T value) {
        static_assert(std::is_arithmetic_v<T> || std::is_enum_v<T>);
        AppendData(&value, sizeof(value));
    }

private:
    bool Grow(u64 needed);

    u8* data = nullptr;
    u32 size = 0;
    u32 capacity = 0;
};

// A large array that belongs in a record and still lies in the application's memory, from where it goes to
// the file without a copy.
struct JormBulkData {
    u32 position = 0;  // among the record's other bytes
    u32 size = 0;
    const void* source = nullptr;
    u32 given = 0;  // zeros stand for the rest
};
