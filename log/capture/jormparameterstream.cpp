/*
 * Turns one parameter at a time into the bytes of a call record. Write picks the form by the
 * parameter's kind: scalars and single ids go straight into the buffer, while pointers, arrays and
 * strings get a tag and an address first. Most array writers let BeginArray put down the head and
 * reserve the room, then fill it from the application's memory through UlxLogAppMemory. One large
 * array may stay in place instead, with only its head in the buffer and its position kept in
 * `bulk`.
 */
#include "log/capture/jormparameterstream.h"

#include <algorithm>
#include <cstring>

#include "log/capture/ulxlogappmemory.h"
#include "log/capture/ulxlogids.h"
#include "ulx/util/ulxrounding.h"

static_assert(std::endian::native == std::endian::little, "values are stored as they lie in memory");

namespace {
// Tag, address and count: 4 + 8 + 4 = 16 bytes.
constexpr u32 kArrayHeadSize = sizeof(JormTag) + sizeof(u64) + sizeof(u32);
constexpr u32 kSmallestBulk = 256 << 10;

// A negative count becomes 0 and a huge one is capped, so the result fits the 4-byte count of the
// record. Multiplied by a 32-bit element size it can't overflow 64 bits either.
u64 CountOf(const UlxLogParameter& array) {
    return u64(std::clamp<i64>(array.count, 0, UINT32_MAX));
}

// How much of an array the application must have, if its size is meant. Nothing is given by a call that GL
// has refused, perhaps for that size.
u64 SourceSize(u64 bytes, u64 given) {
    return given != 0 ? given : bytes;
}

// The application's pointers may point anywhere, which pointer arithmetic doesn't allow for.
const void* Offset(const void* pointer, u64 bytes) {
    return reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(pointer) + uintptr_t(bytes));
}
}  // namespace

void JormParameterStream::Write(const UlxLogParameter& parameter) {
    const void* data = parameter.data;
    switch (parameter.kind) {
        case Kind::Scalar:
            // The first `size` bytes of the value are its low ones only because the machine is
            // little-endian.
            return buffer.AppendData(&parameter.value, parameter.size);
        case Kind::ObjectId:
            return buffer.Append(idTable->GetId(data));
        case Kind::ObjectName:
            // The GL name travels in the pointer field and is cut back to its 32 bits; nothing is
            // read through it.
            return buffer.Append(u32(reinterpret_cast<uintptr_t>(data)));
        case Kind::PointerValue:
            return WriteTag(kJormTagPointerValue, data);
        case Kind::Pointer:
            return WritePointer(parameter, parameter.size);
        case Kind::BoolPointer:
            // A bool is widened to a word: with a size of 1, the byte 01 is recorded as 01 00 00
            // 00.
            return WritePointer(parameter, sizeof(u32));
        case Kind::PointerPointer:
            return WritePointer(parameter, sizeof(u64));
        case Kind::Array:
        case Kind::NameArray:
        case Kind::String:
            return WriteArray(parameter);
        case Kind::BoolArray:
            return WriteConverted<u8>(parameter, [](u8 value) { return u32(value); });
        case Kind::AttribArray:
            // Keeps the low 32 bits, so -1 is recorded as 0xFFFFFFFF.
            return WriteConverted<std::intptr_t>(parameter, [](std::intptr_t value) { return u32(value); });
        case Kind::ObjectIdArray:
            return WriteConverted<void*>(parameter, [this](void* handle) { return idTable->GetId(handle); });
        case Kind::Gathered:
            // WriteGathered divides by both the chunk size and the stride. When either is 0 the
            // data counts as contiguous bytes.
            return parameter.size && parameter.stride
                       ? WriteGathered(parameter)
                       : WriteUInt8Array(parameter.direction, parameter.count, data);
        case Kind::StringArray:
            return WriteStrings(parameter);
    }
}

// Without names and handles a replay couldn't follow the objects, so they are never left out.
bool JormParameterStream::IsOmitted(const UlxLogParameter& parameter) const {
    const Kind kind = parameter.kind;
    return omitMask & parameter.direction && kind != Kind::NameArray && kind != Kind::ObjectIdArray &&
           kind != Kind::PointerPointer;
}

void JormParameterStream::WriteTag(u32 tag, const void* address) {
    buffer.Append(tag);
    buffer.Append(u64(reinterpret_cast<uintptr_t>(address)));
}

// The value is zero-extended to `recordedSize` bytes.
void JormParameterStream::WritePointer(const UlxLogParameter& pointer, u32 recordedSize) {
    if (!pointer.data) return buffer.Append(kJormTagNull);
    if (IsOmitted(pointer)) return WriteTag(kJormTagPointer | kJormTagOmitted, pointer.data);
    // Starts at 0 so that the bytes above `pointer.size` are zeros. Neither size may exceed the 8
    // bytes of this variable.
    u64 value = 0;
    UlxLogAppMemory::Copy(&value, pointer.data, pointer.size);
    WriteTag(kJormTagPointer, pointer.data);
    buffer.AppendData(&value, recordedSize);
}

// Writes all that stands in front of the elements, and returns the room for them; null when none follow.
// `sourceSize` is the extent of the array in the application's memory.
u8* JormParameterStream::BeginArray(const UlxLogParameter& array, u32 elementSize, u64 sourceSize) {
    if (!array.data) {
        buffer.Append(kJormTagNull);
        return nullptr;
    }
    // The recorded size, which may differ from `sourceSize`: ten bools take 40 bytes here and 10
    // in the application.
    const u64 bytes = CountOf(array) * elementSize;
    // The tag has to say whether elements follow, so this is settled before anything is written.
    // Space is asked for last, so that a senseless size doesn't make the buffer grow.
    const bool withData = !IsOmitted(array) && UlxLogAppMemory::IsPlausible(array.data, sourceSize) &&
                          buffer.EnsureSpace(kArrayHeadSize + bytes);
    const u32 tag = array.kind == Kind::String ? kJormTagString : kJormTagArray;
    WriteTag(withData ? tag : tag | kJormTagOmitted, array.data);
    // The count is recorded even when the elements are left out.
    buffer.Append(u32(CountOf(array)));
    return withData ? buffer.Extend(bytes) : nullptr;
}

void JormParameterStream::WriteArray(const UlxLogParameter& array) {
    const u64 bytes = CountOf(array) * array.size;
    // With a count of 10, a size of 4 and 3 elements given, 12 bytes are copied and the other 28
    // are zeros.
    const u64 given = std::min(CountOf(array), array.given) * array.size;
    if (WriteAsBulk(array, bytes, given)) return;
    if (u8* elements = BeginArray(array, array.size, SourceSize(bytes, given))) {
        UlxLogAppMemory::Copy(elements, array.data, std::size_t(given));
        std::fill(elements + given, elements + bytes, 0);
    }
}

// False when the array is to be copied like any other.
bool JormParameterStream::WriteAsBulk(const UlxLogParameter& array, u64 bytes, u64 given) {
    // The upper limit lets the sizes in `bulk` fit 32 bits.
    if (!bulkAllowed || array.kind != Kind::Array || bytes < kSmallestBulk || bytes > INT32_MAX) return false;
    // These cases go back to WriteArray, where BeginArray writes the null or omitted tag. Nothing
    // may have been written before false is returned, or the head would appear twice.
    if (IsOmitted(array) || !array.data ||
        !UlxLogAppMemory::IsPlausible(array.data, SourceSize(bytes, given)))
        return false;
    if (!buffer.EnsureSpace(kArrayHeadSize)) return false;

    WriteTag(kJormTagArray, array.data);
    buffer.Append(u32(CountOf(array)));
    // Taken after the head, so the position is where the elements belong; later parameters follow
    // there directly. Only the address is kept, so the application's array must stay readable and
    // unchanged until the bulk data has been consumed.
    bulk = {buffer.Size(), u32(bytes), array.data, u32(given)};
    // `bulk` holds a single array, so further ones are copied until the next Reset.
    bulkAllowed = false;
    return true;
}

// Here `count` is the total in bytes, `size` the length of a chunk and `stride` the distance
// between chunk starts. A count of 10 with chunks of 4 and a stride of 16 makes 3 chunks that span
// 2 * 16 + 4 = 36 bytes, the last of which gives only 2.
void JormParameterStream::WriteGathered(const UlxLogParameter& array) {
    const u64 bytes = CountOf(array);
    const u32 chunk = array.size;
    const u64 chunks = UlxDivideRoundUp<u64>(bytes, chunk);
    u8* out = BeginArray(array, 1, chunks ? (chunks - 1) * array.stride + chunk : 0);
    if (!out) return;

    // Each read of the application's memory is a system call, so it takes as many chunks as the window holds.
    u8 window[8192];
    // Chunks of 4 at a stride of 16 give 8188 / 16 + 1 = 512 per read, which span 8180 bytes. A
    // chunk as large as the window, or a stride beyond it, gives 1.
    const u64 chunksPerRead = chunk < sizeof(window) ? (sizeof(window) - chunk) / array.stride + 1 : 1;
    const u8* const end = out + bytes;
    for (u64 first = 0; first < chunks; first += chunksPerRead) {
        const void* source = Offset(array.data, first * array.stride);
        const u32 taken = u32(std::min(chunksPerRead, chunks - first));
        // A single chunk bypasses the window, as it may be larger than that.
        if (taken > 1) UlxLogAppMemory::Copy(window, source, (taken - 1) * array.stride + chunk);
        for (u32 i = 0; i < taken; ++i) {
            const std::size_t size = std::min<std::size_t>(chunk, std::size_t(end - out));
            if (taken > 1) {
                std::memcpy(out, window + i * array.stride, size);
            } else {
                UlxLogAppMemory::Copy(out, source, size);
            }
            out += size;
        }
    }
}

// Records each Element as the 32-bit word that `convert` makes of it.
template <class Element, class Convert>
void JormParameterStream::WriteConverted(const UlxLogParameter& array, Convert convert) {
    const u64 count = CountOf(array);
    // An empty array is recorded as null, even if its pointer isn't.
    if (count == 0) return buffer.Append(kJormTagNull);
    u8* out = BeginArray(array, sizeof(u32), count * sizeof(Element));
    Element elements[256];
    // 300 elements are read as 256 and then 44.
    for (u64 first = 0; out && first < count; first += std::size(elements)) {
        const u32 taken = u32(std::min<u64>(std::size(elements), count - first));
        UlxLogAppMemory::Copy(elements, Offset(array.data, first * sizeof(Element)), taken * sizeof(Element));
        for (u32 i = 0; i < taken; ++i, out += sizeof(u32)) {
            // Elements that weren't given are never converted, so the id table isn't asked about
            // leftover handles.
            const u32 word = first + i < array.given ? convert(elements[i]) : 0;
            // The record has no padding, so `out` may be unaligned for a word.
            std::memcpy(out, &word, sizeof(word));
        }
    }
}

void JormParameterStream::WriteStrings(const UlxLogParameter& array) {
    if (!array.data) return buffer.Append(kJormTagNull);
    const bool plausible = UlxLogAppMemory::IsPlausible(array.data, CountOf(array) * sizeof(char*));
    // An array of implausible size is recorded as one without strings.
    const i32 count = plausible ? i32(array.count) : 0;
    WriteTag(kJormTagStringArray, array.data);
    buffer.Append(count);

    // Behind a pointer that leads nowhere the array has ended, whatever the count says.
    bool ended = false;
    for (i32 i = 0; i < count; ++i) {
        const char* text = nullptr;
        char first;
        // Once the array has ended no more pointers are read, and the remaining entries become
        // null tags. A null entry by itself doesn't end it.
        ended =
            ended || !UlxLogAppMemory::Copy(&text, Offset(array.data, u64(i) * sizeof(text)), sizeof(text));
        if (!text) {
            buffer.Append(kJormTagNull);
            continue;
        }
        // A negative length means that the string is null-terminated, as in glShaderSource.
        i32 length = -1;
        if (array.lengths)
            UlxLogAppMemory::Copy(&length, Offset(array.lengths, u64(i) * sizeof(i32)), sizeof(i32));
        // An empty string isn't probed, as its pointer needn't lead anywhere. The string whose
        // probe fails is still written; the end takes effect from the next entry.
        ended = length != 0 && !UlxLogAppMemory::Copy(&first, text, 1);
        WriteString(array.direction, length >= 0 ? u32(length) : UlxLogAppMemory::Strlen(text), text);
    }
}
