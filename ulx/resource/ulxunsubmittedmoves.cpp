#include "ulx/resource/ulxunsubmittedmoves.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxthreads.h"

UlxUnsubmittedMoves::~UlxUnsubmittedMoves() {
    ULX_ASSERT(moves.count == 0);
}

void UlxUnsubmittedMoves::Add(UlxContext* context, UlxResource* resource, UlxResource* places, u32 oldCount) {
    for (Entry* entry : moves) {
        if (entry->resource != resource || entry->newCount != oldCount) continue;
        entry->newCount = resource->changeCount;
        return places->Destroy(context);
    }
    auto* entry = new Entry{resource, places, resource->changeCount};
    if (entry && moves.Append(entry)) return resource->Hold();
    delete entry;
    places->Destroy(context);
}

void UlxUnsubmittedMoves::End(UlxContext* context, bool isLost) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    while (Entry* entry = moves.TakeFirst()) {
        // What the application has defined anew since then stays.
        if (isLost && entry->resource->changeCount == entry->newCount) {
            entry->resource->NoteLostMove(context, entry->places);
        } else {
            entry->places->Destroy(context);
        }
        entry->resource->Destroy(context);
        delete entry;
    }
}
