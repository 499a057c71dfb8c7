#pragma once

#include <string_view>

#include "ulx/util/ulxmem.h"

// Memory of the tables of a linked program, which are built once and freed together. All of it is zeroed.
class UlxSymbolMemory {
public:
    UlxSymbolMemory() = default;
    ~UlxSymbolMemory();
    UlxSymbolMemory(const UlxSymbolMemory&) = delete;
    UlxSymbolMemory& operator=(const UlxSymbolMemory&) = delete;

    // Null when memory is short, and for a size of 0.
    void* Allocate(u32 size);
    template <class T>
    T* Array(u32 count) {
        u32 size;
        if (__builtin_mul_overflow(count, u32(sizeof(T)), &size)) return Fail();
        return static_cast<T*>(Allocate(size));
    }
    // The parts one after the other, with a terminator; an empty text when memory is short.
    const char* Text(std::initializer_list<std::string_view> parts);

    // Whether memory has been short once: what was built then is to be thrown away.
    bool Failed() const { return failed; }

private:
    struct Chunk {
        Chunk* next;
        u32 used;  // bytes, with this header
        u32 size;
    };

    std::nullptr_t Fail() {
        failed = true;
        return nullptr;
    }

    Chunk* chunks = nullptr;  // the first one has room
    bool failed = false;
};

// Finds the entry of a table by name, in a time that doesn't depend on their number. The first entry that
// gets a name keeps it. Names aren't copied.
class UlxSymbolNames {
public:
    bool Init(UlxSymbolMemory* memory, u32 maxNames);

    // Names of different groups don't meet.
    void Add(std::string_view name, void* entry, u32 group = 0);
    void* Find(std::string_view name, u32 group = 0) const;

private:
    struct Slot {
        const char* text;
        u32 length;
        u32 group;
        void* entry;  // null: free
    };
    Slot* Place(std::string_view name, u32 group) const;

    Slot* slots = nullptr;
    u32 mask = 0;  // their number less 1; one at least is free
};
