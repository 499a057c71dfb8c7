/*
 * Recycles reference-counted objects through a free list: GetObject hands one out with a count of
 * 1, and the DecRefCount that reaches 0 brings it back through ReturnObject. The pool outlives
 * Destroy until the last of them is back.
 */
#include <utility>

#include "ulx/object/ulxmempool.h"
#include "ulx/util/ulxmem.h"

void UlxBucketIdReference::DecRefCount() {
    if (--m_refCount == 0) m_pool->ReturnObject(this);
}

UlxMemPoolBucketIdReference* UlxMemPoolBucketIdReference::Create(u32 freeLimit) {
    UlxMemPoolBucketIdReference* pool = new UlxMemPoolBucketIdReference;
    if (pool) pool->m_freeLimit = freeLimit;
    return pool;
}

void UlxMemPoolBucketIdReference::Destroy() {
    GarbageCollect();
    // A limit of 0 makes ReturnObject delete late returns, which nobody would take from the list
    // any more.
    m_freeLimit = 0;
    m_ownerGone = true;
    if (m_handedOut == 0) delete this;
}

UlxBucketIdReference* UlxMemPoolBucketIdReference::GetObject() {
    UlxBucketIdReference* reference = m_free.TakeFirst();
    if (!reference) reference = new UlxBucketIdReference;
    if (!reference) return nullptr;
    *reference = {};
    reference->m_refCount = 1;
    reference->m_pool = this;
    ++m_handedOut;
    return reference;
}

void UlxMemPoolBucketIdReference::ReturnObject(UlxBucketIdReference* reference) {
    if (m_free.Count() < m_freeLimit) {
        m_free.Append(reference);
    } else {
        delete reference;
    }
    // Comes last, because the pool may be gone after this.
    if (--m_handedOut == 0 && m_ownerGone) delete this;
}

u32 UlxMemPoolBucketIdReference::GarbageCollect() {
    u32 freed = m_free.Count();
    while (UlxBucketIdReference* reference = m_free.TakeFirst()) delete reference;
    return freed;
}
