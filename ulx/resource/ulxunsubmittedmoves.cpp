#include "ulx/resource/ulxunsubmittedmoves.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxthreads.h"

UlxUnsubmittedMoves::~UlxUnsubmittedMoves() {
    ULX_ASSERT(moves.count == 0);
}

void UlxUnsubmittedMoves::Add(UlxContext* context, UlxResource* resource, UlxResource* previous,
                              u32 oldCount) {
    auto* entry = new Entry{resource, previous, oldCount, resource->changeCount};
    if (entry && moves.Append(entry)) return resource->Hold();
    delete entry;
    previous->Destroy(context);
}

void UlxUnsubmittedMoves::End(UlxContext* context, bool isLost) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    while (Entry* entry = moves.TakeLast()) {
        UlxResource* resource = entry->resource;
        // What the application has defined anew since then stays.
        if (isLost && resource->changeCount == entry->newCount) {
            resource->MoveBack(context, entry->previous);
            for (Entry* earlier : moves) {
                if (earlier->resource == resource && earlier->newCount == entry->oldCount)
                    earlier->newCount = resource->changeCount;
            }
        } else {
            entry->previous->Destroy(context);
        }
        resource->Destroy(context);
        delete entry;
    }
}
