/*
 * Hands out zeroed memory from a chain of chunks, and keeps a hash table in it that leads from
 * names to entries. Init takes the table's slots from the memory object, so the table is of no use
 * once that is destroyed. Init must succeed before Add is called.
 */
#include "ulx/program/ulxsymbolnames.h"
#include "ulx/util/ulxrounding.h"

#include <algorithm>
#include <bit>
#include <cstring>

UlxSymbolMemory::~UlxSymbolMemory() {
    while (chunks) {
        Chunk* next = chunks->next;
        UlxFree(chunks);
        chunks = next;
    }
}

void* UlxSymbolMemory::Allocate(u32 size) {
    constexpr u32 kChunkSize = 8192;
    constexpr u32 kAlignment = 8;
    constexpr u32 kHeaderSize = UlxAlignUp(u32(sizeof(Chunk)), kAlignment);
    if (size == 0) return nullptr;
    // Keeps the rounding and the added header from wrapping round.
    if (size > ~0u - kHeaderSize - kAlignment) return Fail();
    size = UlxAlignUp(size, kAlignment);
    // Only the first chunk is tried; space left in those behind it stays unused.
    Chunk* chunk = chunks;
    if (!chunk || size > chunk->size - chunk->used) {
        u32 chunkSize = std::max(kHeaderSize + size, kChunkSize);
        chunk = static_cast<Chunk*>(UlxCalloc(chunkSize, kUlxMemZeroed, UlxMemType::GLShader));
        if (!chunk) return Fail();
        // Small things go on filling the first chunk when a large one gets its own behind it.
        Chunk** place = chunks && chunkSize > kChunkSize ? &chunks->next : &chunks;
        *chunk = {.next = *place, .used = kHeaderSize, .size = chunkSize};
        *place = chunk;
    }
    void* memory = reinterpret_cast<u8*>(chunk) + chunk->used;
    chunk->used += size;
    return memory;
}

const char* UlxSymbolMemory::Text(std::initializer_list<std::string_view> parts) {
    u32 size = 1;
    for (std::string_view part : parts) size += u32(part.size());
    char* text = static_cast<char*>(Allocate(size));
    if (!text) return "";
    char* end = text;
    // No terminator is written, as the last byte is zero already.
    for (std::string_view part : parts) end = std::copy(part.begin(), part.end(), end);
    return text;
}

bool UlxSymbolNames::Init(UlxSymbolMemory* memory, u32 maxNames) {
    if (maxNames >= 1u << 30) return false;
    // A power of two lets a mask pick the slot, and the 1 more keeps a slot free: 7 names get 8
    // slots, 8 get 16.
    u32 count = std::bit_ceil(maxNames + 1);
    slots = memory->Array<Slot>(count);
    if (!slots) return false;
    mask = count - 1;
    return true;
}

UlxSymbolNames::Slot* UlxSymbolNames::Place(std::string_view name, u32 group) const {
    u32 hash = 2166136261u ^ group;  // FNV-1a
    for (char c : name) hash = (hash ^ u8(c)) * 16777619u;
    // The mask keeps just the low bits, so the high ones are folded in. Only a match or a free
    // slot ends the loop, so no more than maxNames different names may be added.
    for (u32 place = hash ^ hash >> 16;; ++place) {
        Slot* slot = &slots[place & mask];
        if (!slot->entry) return slot;
        if (slot->group == group && name == std::string_view(slot->text, slot->length)) return slot;
    }
}

// The entry must not be null, which would leave the slot free.
void UlxSymbolNames::Add(std::string_view name, void* entry, u32 group) {
    Slot* slot = Place(name, group);
    if (!slot->entry) *slot = {name.data(), u32(name.size()), group, entry};
}

void* UlxSymbolNames::Find(std::string_view name, u32 group) const {
    return slots ? Place(name, group)->entry : nullptr;
}
