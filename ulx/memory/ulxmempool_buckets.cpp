/*
 * Recycles reference-counted objects that may outlive the owner of their pool: the last
 * DecRefCount hands an object back, and the pool deletes itself once its owner has left and
 * nothing is handed out.
 */
#include <utility>

#include "ulx/memory/ulxmempool.h"
#include "ulx/util/ulxmem.h"

void UlxBucketIdReference::DecRefCount() {
    if (--refCount == 0) pool->ReturnObject(this);
}

UlxMemPoolBucketIdReference* UlxMemPoolBucketIdReference::Create(u32 freeLimit) {
    UlxMemPoolBucketIdReference* pool = new (std::nothrow) UlxMemPoolBucketIdReference;
    if (pool) pool->freeLimit = freeLimit;
    return pool;
}

void UlxMemPoolBucketIdReference::Destroy() {
    GarbageCollect();
    // With a limit of zero, references that come back late are deleted at once and don't land in a
    // list that nobody empties any more.
    freeLimit = 0;
    ownerGone = true;
    if (handedOut == 0) delete this;
}

UlxBucketIdReference* UlxMemPoolBucketIdReference::GetObject() {
    UlxBucketIdReference* reference = freeList.TakeFirst();
    if (!reference) reference = new (std::nothrow) UlxBucketIdReference;
    if (!reference) return nullptr;
    *reference = {};
    reference->refCount = 1;
    reference->pool = this;
    ++handedOut;
    return reference;
}

void UlxMemPoolBucketIdReference::ReturnObject(UlxBucketIdReference* reference) {
    if (freeList.Count() < freeLimit) {
        freeList.Append(reference);
    } else {
        delete reference;
    }
    // Has to be the last step, as the pool may be gone afterwards.
    if (--handedOut == 0 && ownerGone) delete this;
}

u32 UlxMemPoolBucketIdReference::GarbageCollect() {
    u32 freed = freeList.Count();
    while (UlxBucketIdReference* reference = freeList.TakeFirst()) delete reference;
    return freed;
}
