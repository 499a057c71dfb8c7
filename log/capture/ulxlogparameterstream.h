#pragma once

#include <bit>

#include "ulx/util/ulxtypes.h"

// Which way the data of a parameter goes; also the bits of a mask of directions whose data is left out.
enum UlxLogParamDir : u32 {
    kUlxLogIn = 1,
    kUlxLogInOut = 2,  // left out only when everything is
    kUlxLogOut = 4,
    kUlxLogReturn = 8,
};
constexpr u32 kUlxLogAllDirections = kUlxLogIn | kUlxLogInOut | kUlxLogOut | kUlxLogReturn;

// What a pointer to pixels or indices stands for.
enum class UlxLogPtrParamVariant : u32 {
    ClientMemory = 1,
    BufferOffset = 2,
};

// One parameter or result of a call, as a stream receives it.
struct UlxLogParameter {
    enum class Kind {
        Scalar,          // `size` bytes of `value`
        ObjectId,        // `data` is a handle, recorded by its capture id
        ObjectName,      // `data` holds a GL name
        PointerValue,    // `data` is never followed
        Pointer,         // to one element
        BoolPointer,     // to one byte, widened
        PointerPointer,  // to a pointer
        Array,           // of `count` elements
        NameArray,       // of `count` elements, and never left out
        BoolArray,       // of bytes, widened
        AttribArray,     // of pointer-wide EGL attributes, narrowed
        ObjectIdArray,   // of handles
        Gathered,        // `count` bytes in pieces of `size`, `stride` bytes apart
        String,          // of `count` characters
        StringArray,     // with optional `lengths`
    };

    Kind kind;
    UlxLogParamDir direction;
    u32 size = 0;  // of an element, in bytes
    const void* data = nullptr;
    i64 count = 0;
    u64 value = 0;
    u32 stride = 0;
    const i32* lengths = nullptr;
    // Of an Array or BoolArray: the elements behind these needn't be the application's to give. They aren't
    // read, and are recorded as zeros.
    u64 given = UINT64_MAX;
};

// Takes the description of a call: one Write for each parameter in the order of the prototype, then one for
// the result.
//
//     stream->WriteUInt32(kUlxLogIn, target);
//     stream->WriteUInt8Array(kUlxLogIn, size, data);
//
// Pointers and counts may be anything the application has passed. A negative count is one of 0.
class UlxLogParameterStream {
public:
    using Kind = UlxLogParameter::Kind;
    using Dir = UlxLogParamDir;
    static constexpr u64 kAll = UINT64_MAX;  // for UlxLogParameter::given

    virtual void Write(const UlxLogParameter& parameter) = 0;

    // Names and handles
    void WriteIdUInt32(Dir dir, u32 name) { WriteUInt32(dir, name); }
    void WriteIdInt32(Dir dir, i32 name) { WriteInt32(dir, name); }
    void WriteIdVoidPtr(Dir dir, const void* handle) { WriteIdVoidPtrConditional(dir, handle, true); }
    void WriteIdVoidPtrConditional(Dir dir, const void* handle, bool isHandle) {
        Write({isHandle ? Kind::ObjectId : Kind::ObjectName, dir, 0, handle});
    }
    void WriteIdUInt32Array(Dir dir, i64 count, const void* names) {
        Write({Kind::NameArray, dir, 4, names, count});
    }
    void WriteIdInt32Array(Dir dir, i64 count, const void* names) { WriteIdUInt32Array(dir, count, names); }
    void WriteIdVoidPtrArray(Dir dir, i64 count, const void* const* handles) {
        Write({Kind::ObjectIdArray, dir, sizeof(void*), handles, count});
    }

    // Values
    void WriteBool(Dir dir, u32 value) { WriteUInt32(dir, value); }
    void WriteFloat(Dir dir, float value) { WriteUInt32(dir, std::bit_cast<u32>(value)); }
    void WriteInt32(Dir dir, i32 value) { WriteUInt32(dir, u32(value)); }
    void WriteUInt32(Dir dir, u32 value) { Write({Kind::Scalar, dir, 4, nullptr, 0, value}); }
    void WriteInt64(Dir dir, i64 value) { WriteUInt64(dir, u64(value)); }
    void WriteUInt64(Dir dir, u64 value) { Write({Kind::Scalar, dir, 8, nullptr, 0, value}); }
    void WritePtrValue(Dir dir, const void* value) { Write({Kind::PointerValue, dir, 0, value}); }
    void WriteFuncPtr(Dir dir, const void* function) { WritePtrValue(dir, function); }

    // Pointers to one value
    void WriteBoolPtr(Dir dir, const void* byte) { Write({Kind::BoolPointer, dir, 1, byte}); }
    void WriteFloatPtr(Dir dir, const void* data) { WriteUInt32Ptr(dir, data); }
    void WriteInt32Ptr(Dir dir, const void* data) { WriteUInt32Ptr(dir, data); }
    void WriteUInt32Ptr(Dir dir, const void* data) { Write({Kind::Pointer, dir, 4, data}); }
    void WriteInt64Ptr(Dir dir, const void* data) { WriteUInt64Ptr(dir, data); }
    void WriteUInt64Ptr(Dir dir, const void* data) { Write({Kind::Pointer, dir, 8, data}); }
    void WriteVoidPtr(Dir dir, void* const* location) {
        Write({Kind::PointerPointer, dir, sizeof(void*), location});
    }

    // Arrays
    void WriteBoolArray(Dir dir, i64 count, const void* bytes, u64 given = kAll) {
        WriteElements(Kind::BoolArray, dir, 1, count, bytes, given);
    }
    void WriteFloatArray(Dir dir, i64 count, const void* data) { WriteUInt32Array(dir, count, data); }
    void WriteInt32Array(Dir dir, i64 count, const void* data) { WriteUInt32Array(dir, count, data); }
    void WriteUInt32Array(Dir dir, i64 count, const void* data, u64 given = kAll) {
        WriteElements(Kind::Array, dir, 4, count, data, given);
    }
    void WriteInt64Array(Dir dir, i64 count, const void* data) { WriteUInt64Array(dir, count, data); }
    void WriteUInt64Array(Dir dir, i64 count, const void* data, u64 given = kAll) {
        WriteElements(Kind::Array, dir, 8, count, data, given);
    }
    void WriteUInt8Array(Dir dir, i64 count, const void* data, u64 given = kAll) {
        WriteElements(Kind::Array, dir, 1, count, data, given);
    }
    void WriteUInt8ArrayVariant(Dir dir, UlxLogPtrParamVariant variant, i64 count, const void* data,
                                u64 given = kAll) {
        if (variant == UlxLogPtrParamVariant::BufferOffset) return WritePtrValue(dir, data);
        WriteUInt8Array(dir, count, data, given);
    }
    void WriteAttribArray(Dir dir, i64 count, const void* attributes) {
        Write({Kind::AttribArray, dir, sizeof(std::intptr_t), attributes, count});
    }
    // `count` bytes, gathered from pieces of `chunk` bytes that begin `stride` bytes apart.
    void WriteUInt8ArrayInterleaved(Dir dir, i64 count, const void* data, u32 chunk, u32 stride) {
        Write({Kind::Gathered, dir, chunk, data, count, 0, stride});
    }

    // Texts
    void WriteString(Dir dir, i64 length, const char* text) { Write({Kind::String, dir, 1, text, length}); }
    // A string without a length, or with a negative one, ends at its terminator.
    void WriteStringArray(Dir dir, i32 count, const i32* lengths, const char* const* strings) {
        Write({Kind::StringArray, dir, sizeof(char*), strings, count, 0, 0, lengths});
    }

protected:
    ~UlxLogParameterStream() = default;

private:
    void WriteElements(Kind kind, Dir dir, u32 size, i64 count, const void* data, u64 given) {
        Write({.kind = kind, .direction = dir, .size = size, .data = data, .count = count, .given = given});
    }
};
