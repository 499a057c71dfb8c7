#pragma once

#include "ulx/object/ulxgfxmem.h"

class UlxBucketIdReference;
class UlxMemStore;

// The latest render buckets, two at most, that use memory in one way.
class UlxLatestBuckets {
public:
    void Add(UlxBucketIdReference* bucket);
    // kUlxInvalidBucketId when there is none.
    u32 LatestId() const;
    // Forgets the buckets; if there were any, `bucket` (or nothing) takes their place.
    void StartAnew(UlxBucketIdReference* bucket);

private:
    UlxBucketIdReference* m_buckets[2] = {};
};

// What the recorded commands do with a block of memory.
struct UlxGfxReference {
    UlxMemStore* store = nullptr;                // the reference is one of its holders
    UlxAccessType access = UlxAccessType::None;  // reads, writes and the last writer
    u32 record = 0;                              // the latest record that uses the memory
    UlxLatestBuckets readers;
    UlxLatestBuckets writers;

    UlxLatestBuckets& Buckets(UlxAccessType wanted) {
        return UlxHas(wanted, UlxAccessType::Write) ? writers : readers;
    }
};

// All memory that the commands recorded since the last submission use, found by its store. A reference stays
// at its address until the next one is added.
class UlxGfxReferences {
public:
    UlxGfxReferences() = default;
    ~UlxGfxReferences() { Free(); }
    UlxGfxReferences(const UlxGfxReferences&) = delete;
    UlxGfxReferences& operator=(const UlxGfxReferences&) = delete;

    // For at least `capacity` references; those there are stay.
    UlxStatus Reserve(u32 capacity);
    void Free();

    UlxGfxReference* Find(const UlxMemStore* store) {
        if (m_capacity == 0) return nullptr;
        u32 place = *PlaceOf(store);
        return place == kNone ? nullptr : &m_references[place];
    }
    // For a store that isn't there yet; null when memory is short.
    UlxGfxReference* Add(UlxMemStore* store);

    // Forgets every reference for which keep(reference) is false.
    template <class Keep>
    void Filter(const Keep& keep) {
        u32 kept = 0;
        for (u32 i = 0; i < m_count; ++i) {
            if (keep(m_references[i])) m_references[kept++] = m_references[i];
        }
        m_count = kept;
        BuildPlaces();
    }

    UlxGfxReference* begin() { return m_references; }
    UlxGfxReference* end() { return m_references + m_count; }
    u32 Count() const { return m_count; }
    u32 Capacity() const { return m_capacity; }

private:
    static constexpr u32 kNone = ~0u;

    u32* PlaceOf(const UlxMemStore* store) const {
        u32 place = u32(reinterpret_cast<uintptr_t>(store)) * kHashFactor >> m_hashShift;
        while (m_places[place] != kNone && m_references[m_places[place]].store != store) {
            place = (place + 1) & m_placeMask;
        }
        return &m_places[place];
    }
    void BuildPlaces();

    static constexpr u32 kHashFactor = 0x9E3779B1;  // spreads neighbouring addresses

    UlxGfxReference* m_references = nullptr;
    u32 m_count = 0;
    u32 m_capacity = 0;
    // Indices of references by the hash of their store, half of them free at least.
    u32* m_places = nullptr;
    u32 m_placeMask = 0;
    u32 m_hashShift = 0;
};
