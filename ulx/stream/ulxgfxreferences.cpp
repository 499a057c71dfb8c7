/*
 * Keeps a growable table of the memory stores that commands use, and picks which two render
 * buckets are remembered for a use. References lie densely in one array, and a second array holds
 * their indices, found by hashing the store and probing linearly. Growing replaces both arrays and
 * rebuilds the indices, as a place depends on the table's size.
 */
#include "ulx/stream/ulxgfxreferences.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "ulx/memory/ulxmempool.h"
#include "ulx/util/ulxmem.h"

// Orders buckets by their ids: no bucket, one that has no id yet, then the real ones.
static u32 Order(const UlxBucketIdReference* bucket) {
    if (!bucket || bucket->bucketId == kUlxInvalidBucketId) return 0;
    // The offset of 2 keeps bucket 0 above an unassigned one, which gets 1.
    return bucket->bucketId == kUlxUnassignedBucketId ? 1 : bucket->bucketId + 2;
}

void UlxLatestBuckets::AddNew(UlxBucketIdReference* bucket) {
    if (!bucket) return;
    // The lower one gives way: with ids 3 and 5, a new bucket replaces 3. An empty slot goes
    // first.
    UlxBucketIdReference*& place = Order(buckets[0]) <= Order(buckets[1]) ? buckets[0] : buckets[1];
    bucket->IncRefCount();
    if (place) place->DecRefCount();
    place = bucket;
}

u32 UlxLatestBuckets::LatestId() const {
    const UlxBucketIdReference* latest = Order(buckets[0]) >= Order(buckets[1]) ? buckets[0] : buckets[1];
    return latest ? latest->bucketId : kUlxInvalidBucketId;
}

void UlxLatestBuckets::StartAnew(UlxBucketIdReference* bucket) {
    bool any = false;
    for (UlxBucketIdReference*& old : buckets) {
        if (!old) continue;
        std::exchange(old, nullptr)->DecRefCount();
        any = true;
    }
    // Both slots are empty by now, so a null bucket counts as contained and adds nothing.
    if (any) Add(bucket);
}

UlxStatus UlxGfxReferences::Reserve(u32 newCapacity) {
    if (newCapacity <= capacity) return UlxStatus::Ok;
    u32 placeCount = std::bit_ceil(newCapacity * 2);
    auto* newReferences = UlxCallocArray<UlxGfxReference>(newCapacity, UlxMemType::GL);
    auto* newPlaces = UlxCallocArray<u32>(placeCount, UlxMemType::GL);
    if (!newReferences || !newPlaces) {
        UlxFree(newReferences);
        UlxFree(newPlaces);
        return UlxStatus::OutOfMemory;
    }
    // Only now that both allocations have succeeded are the old arrays given up; a failure leaves
    // the table as it was.
    std::copy_n(references, count, newReferences);
    UlxFree(references);
    UlxFree(places);
    references = newReferences;
    capacity = newCapacity;
    places = newPlaces;
    placeMask = placeCount - 1;
    // For 16 references there are 32 places and the mask is 31, so a shift of 27 leaves 5 bits of
    // the hash.
    hashShift = u32(std::countl_zero(placeMask));
    BuildPlaces();
    return UlxStatus::Ok;
}

void UlxGfxReferences::Free() {
    UlxFree(references);
    UlxFree(places);
    references = nullptr;
    places = nullptr;
    count = capacity = 0;
}

void UlxGfxReferences::BuildPlaces() {
    if (capacity == 0) return;
    std::fill_n(places, placeMask + 1, kNone);
    for (u32 i = 0; i < count; ++i) *PlaceOf(references[i].store) = i;
}

UlxGfxReference* UlxGfxReferences::Add(UlxMemStore* store) {
    constexpr u32 kLeastCapacity = 16;
    // Growing comes before the lookup of a place, since it replaces the places.
    if (count == capacity && Reserve(std::max(capacity * 2, kLeastCapacity)) != UlxStatus::Ok) {
        return nullptr;
    }
    *PlaceOf(store) = count;
    UlxGfxReference* reference = &references[count++];
    *reference = {.store = store};
    return reference;
}
