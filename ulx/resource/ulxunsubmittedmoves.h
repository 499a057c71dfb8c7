#pragma once

#include "ulx/util/ulxlinkedlist.h"

class UlxContext;
class UlxResource;

// The moves of images whose copies a context has recorded for its next flush. If that is lost, the old memory
// still has the pixels, and the images go back there.
class UlxUnsubmittedMoves {
public:
    ~UlxUnsubmittedMoves();

    // Behind the move. `previous`, which is taken over, has the old places; `oldCount` is the resource's
    // changeCount in front of the move.
    void Add(UlxContext* context, UlxResource* resource, UlxResource* previous, u32 oldCount);
    void NoteFlush(UlxContext* context, bool isLost) {
        if (moves.count != 0) [[unlikely]]
            End(context, isLost);
    }

private:
    struct Entry {
        UlxResource* resource;  // held
        UlxResource* previous;  // owned
        u32 oldCount, newCount;
    };
    void End(UlxContext* context, bool isLost);

    UlxList<Entry*> moves;  // owned, the oldest first
};
