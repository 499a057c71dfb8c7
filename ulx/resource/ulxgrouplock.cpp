/*
 * Keeps the share group's mutex and its count of open transactions in step, so that a release can
 * tell whether it may unlock.
 */
#include "ulx/resource/ulxgrouplock.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/util/ulxthreads.h"

UlxGroupTransaction::UlxGroupTransaction(const UlxContext* context) : group(*context->shareGroup) {
    group.mutex->Lock();
    ++group.transactions;
}

UlxGroupTransaction::~UlxGroupTransaction() {
    --group.transactions;
    group.mutex->Unlock();
}

UlxGroupRelease::UlxGroupRelease(UlxContext* context) : context(context), group(*context->shareGroup) {
    for (; group.mutex->IsHeldByCaller() && group.transactions == 0; ++holds) group.mutex->Unlock();
}

UlxGroupRelease::~UlxGroupRelease() {
    if (holds == 0) return;
    // Takes as many holds as were given up, so that the callers' own unlocks still balance.
    for (; holds != 0; --holds) group.mutex->Lock();
    context->imageWrites.TakeAlong(context);
}
