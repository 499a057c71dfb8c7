#pragma once

#include "ulx/util/ulxlinkedlist.h"

class UlxContext;
class UlxResource;

// The moves of images whose copies a context has recorded for its next flush. If that is lost, the old memory
// still has the pixels, and the images go back there.
class UlxUnsubmittedMoves {
public:
    ~UlxUnsubmittedMoves();

    // Behind the move. `places`, which is taken over, has the images as they were, and `oldCount` is the
    // resource's changeCount in front of the move.
    void Add(UlxContext* context, UlxResource* resource, UlxResource* places, u32 oldCount);
    void NoteFlush(UlxContext* context, bool isLost) {
        if (moves.count != 0) [[unlikely]]
            End(context, isLost);
    }

private:
    struct Entry {
        UlxResource* resource;  // held
        UlxResource* places;    // owned; in front of its first move
        u32 newCount;
    };
    void End(UlxContext* context, bool isLost);

    UlxList<Entry*> moves;  // owned
};
