#pragma once

#include <algorithm>
#include <bit>

#include "ulx/memory/ulxgfxmem.h"

class UlxBucketIdReference;
class UlxMemStore;

// The latest render buckets, two at most, that use memory in one way.
class UlxLatestBuckets {
public:
    void Add(UlxBucketIdReference* bucket) {
        if (!Contains(bucket)) AddNew(bucket);
    }
    // kUlxInvalidBucketId when there is none.
    u32 LatestId() const;
    bool Contains(const UlxBucketIdReference* bucket) const {
        return bucket == buckets[0] || bucket == buckets[1];
    }
    // Forgets the buckets; if there were any, `bucket` (or nothing) takes their place.
    void StartAnew(UlxBucketIdReference* bucket);

private:
    void AddNew(UlxBucketIdReference* bucket);

    UlxBucketIdReference* buckets[2] = {};
};

// The bytes that commands may read, roughly. An application that fills a buffer from front to back, and then
// begins anew, has them in two pieces.
struct UlxReadBytes {
    UlxMemRange latest = kUlxNoBytes;
    UlxMemRange earlier = kUlxNoBytes;

    void Add(const UlxMemRange& read) {
        if (read.start < latest.start) {
            earlier.Add(latest);
            latest = read;
        } else {
            latest.end = std::max(latest.end, read.end);
        }
    }
    bool Overlap(const UlxMemRange& bytes) const { return latest.Overlaps(bytes) || earlier.Overlaps(bytes); }
};

// The same in blocks, for a buffer whose parts an application updates among its draws, in any order.
class UlxReadBlocks {
public:
    // A smaller buffer is copied in less time than it takes to know better.
    static constexpr u64 kLeastSize = 16384;

    explicit UlxReadBlocks(u64 size)
        : shift(std::max(int(std::bit_width(size - 1)) - kMostBits, kLeastShift)) {}
    void Add(const UlxMemRange& read) {
        const UlxMemRange blocks = BlocksOf(read);
        // Each attribute of a draw reads the same blocks of a mesh.
        if (blocks == latest || blocks.end == 0) return;
        latest = blocks;
        const u32 first = blocks.start / 64, last = (blocks.end - 1) / 64;
        const u64 from = FromBlock(blocks.start), to = UpToBlock(blocks.end - 1);
        if (first == last) {
            words[first] |= from & to;
            return;
        }
        words[first] |= from;
        std::fill(words + first + 1, words + last, ~u64(0));
        words[last] |= to;
    }
    bool Overlap(const UlxMemRange& bytes) const {
        const UlxMemRange blocks = BlocksOf(bytes);
        if (blocks.end == 0) return false;
        const u32 first = blocks.start / 64, last = (blocks.end - 1) / 64;
        const u64 from = FromBlock(blocks.start), to = UpToBlock(blocks.end - 1);
        if (first == last) return (words[first] & from & to) != 0;
        return (words[first] & from) != 0 || (words[last] & to) != 0 ||
               std::any_of(words + first + 1, words + last, [](u64 word) { return word != 0; });
    }

private:
    static constexpr int kMostBits = 12, kLeastShift = 8;  // uniform blocks begin at multiples of 256 bytes
    static constexpr u32 kLast = (1u << kMostBits) - 1;

    UlxMemRange BlocksOf(const UlxMemRange& bytes) const {
        if (bytes.start >= bytes.end) return {0, 0};
        return {std::min(bytes.start >> shift, kLast), std::min((bytes.end - 1) >> shift, kLast) + 1};
    }
    // Their bits in the word of the block.
    static u64 FromBlock(u32 block) { return ~u64(0) << block % 64; }
    static u64 UpToBlock(u32 block) { return ~u64(0) >> (63 - block % 64); }

    int shift;
    UlxMemRange latest = {0, 0};  // of the reads, in blocks
    u64 words[(kLast + 1) / 64] = {};
};

// What the recorded commands do with a block of memory.
struct UlxGfxReference {
    UlxMemStore* store = nullptr;                // the reference is one of its holders
    UlxAccessType access = UlxAccessType::None;  // reads, writes and the last writer
    UlxReadBytes read;
    u32 record = 0;               // the latest record that uses the memory
    UlxTimestamp usedBefore;      // by the context's earlier commands
    u32 heldIn = 0;               // the latest one that has looked it up, see UlxCmdMgr::HoldMemory
    bool confirmed = false;       // the tap library knows of it
    bool writtenInFront = false;  // by commands that no bucket takes
    bool addressKnown = false;    // to commands that may not say so any more
    UlxLatestBuckets readers;
    UlxLatestBuckets writers;
    UlxReadBlocks* readBlocks = nullptr;  // owned; null where `read` will do

    void AddRead(const UlxMemRange& bytes) {
        read.Add(bytes);
        if (readBlocks) [[unlikely]]
            readBlocks->Add(bytes);
    }
    bool MayRead(const UlxMemRange& bytes) const {
        return read.Overlap(bytes) && (!readBlocks || readBlocks->Overlap(bytes));
    }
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
        if (capacity == 0) return nullptr;
        u32 place = *PlaceOf(store);
        return place == kNone ? nullptr : &references[place];
    }
    // For a store that isn't there yet; null when memory is short.
    UlxGfxReference* Add(UlxMemStore* store);

    // Forgets every reference for which keep(reference) is false.
    template <class Keep>
    void Filter(const Keep& keep) {
        u32 kept = 0;
        for (u32 i = 0; i < count; ++i) {
            if (keep(references[i])) references[kept++] = references[i];
        }
        count = kept;
        BuildPlaces();
    }

    UlxGfxReference* begin() { return references; }
    UlxGfxReference* end() { return references + count; }
    u32 Count() const { return count; }
    u32 Capacity() const { return capacity; }

private:
    static constexpr u32 kNone = ~0u;

    u32* PlaceOf(const UlxMemStore* store) const {
        u32 place = u32(reinterpret_cast<uintptr_t>(store)) * kHashFactor >> hashShift;
        while (places[place] != kNone && references[places[place]].store != store) {
            place = (place + 1) & placeMask;
        }
        return &places[place];
    }
    void BuildPlaces();

    static constexpr u32 kHashFactor = 0x9E3779B1;  // spreads neighbouring addresses

    UlxGfxReference* references = nullptr;
    u32 count = 0;
    u32 capacity = 0;
    // Indices of references by the hash of their store, half of them free at least.
    u32* places = nullptr;
    u32 placeMask = 0;
    u32 hashShift = 0;
};
