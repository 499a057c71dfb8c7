/*
 * Keeps references packed in an array and finds them through a separate hash table of indices,
 * probed linearly from a store's hash. Growing or filtering the array makes that table stale, so
 * BuildPlaces fills it again. The bucket lists inside a reference count their holds, and a new
 * bucket pushes out the lower-ranked of two.
 */
#include "ulx/render/ulxgfxreferences.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "ulx/object/ulxmempool.h"
#include "ulx/util/ulxmem.h"

// Orders buckets by their ids: no bucket, one that has no id yet, then the real ones.
static u32 Order(const UlxBucketIdReference* bucket) {
    if (!bucket || bucket->bucketId == kUlxInvalidBucketId) return 0;
    // The shift by 2 keeps a real id of 0 above both special cases.
    return bucket->bucketId == kUlxUnassignedBucketId ? 1 : bucket->bucketId + 2;
}

void UlxLatestBuckets::Add(UlxBucketIdReference* bucket) {
    if (!bucket || bucket == m_buckets[0] || bucket == m_buckets[1]) return;
    // An empty slot ranks lowest and is filled first: with 5 and 6 held, adding 7 replaces 5.
    UlxBucketIdReference*& place = Order(m_buckets[0]) <= Order(m_buckets[1]) ? m_buckets[0] : m_buckets[1];
    bucket->IncRefCount();
    if (place) place->DecRefCount();
    place = bucket;
}

u32 UlxLatestBuckets::LatestId() const {
    const UlxBucketIdReference* latest =
        Order(m_buckets[0]) >= Order(m_buckets[1]) ? m_buckets[0] : m_buckets[1];
    return latest ? latest->bucketId : kUlxInvalidBucketId;
}

void UlxLatestBuckets::StartAnew(UlxBucketIdReference* bucket) {
    bool any = false;
    for (UlxBucketIdReference*& old : m_buckets) {
        if (!old) continue;
        std::exchange(old, nullptr)->DecRefCount();
        any = true;
    }
    if (any) Add(bucket);
}

UlxStatus UlxGfxReferences::Reserve(u32 capacity) {
    if (capacity <= m_capacity) return UlxStatus::Ok;
    // At least half the places stay free, so a probe always ends: 17 references get 64 places, and
    // the hash's top 6 bits choose one.
    u32 placeCount = std::bit_ceil(capacity * 2);
    auto* references = UlxCallocArray<UlxGfxReference>(capacity, UlxMemType::GL);
    auto* places = UlxCallocArray<u32>(placeCount, UlxMemType::GL);
    // Nothing has been replaced yet, so a failure leaves the old table usable.
    if (!references || !places) {
        UlxFree(references);
        UlxFree(places);
        return UlxStatus::OutOfMemory;
    }
    std::copy_n(m_references, m_count, references);
    UlxFree(m_references);
    UlxFree(m_places);
    m_references = references;
    m_capacity = capacity;
    m_places = places;
    m_placeMask = placeCount - 1;
    m_hashShift = u32(std::countl_zero(m_placeMask));
    BuildPlaces();
    return UlxStatus::Ok;
}

void UlxGfxReferences::Free() {
    UlxFree(m_references);
    UlxFree(m_places);
    m_references = nullptr;
    m_places = nullptr;
    // Zero capacity keeps Find away from the freed table and makes the next Add reserve again.
    m_count = m_capacity = 0;
}

void UlxGfxReferences::BuildPlaces() {
    if (m_capacity == 0) return;
    std::fill_n(m_places, m_placeMask + 1, kNone);
    for (u32 i = 0; i < m_count; ++i) *PlaceOf(m_references[i].store) = i;
}

UlxGfxReference* UlxGfxReferences::Add(UlxMemStore* store) {
    constexpr u32 kLeastCapacity = 16;
    // Growth comes before PlaceOf, since it replaces both arrays.
    if (m_count == m_capacity && Reserve(std::max(m_capacity * 2, kLeastCapacity)) != UlxStatus::Ok) {
        return nullptr;
    }
    *PlaceOf(store) = m_count;
    UlxGfxReference* reference = &m_references[m_count++];
    *reference = {.store = store};
    return reference;
}
