#pragma once

#include "ulx/memory/ulxgfxmem.h"
#include "ulx/util/ulxrect.h"

class UlxContext;
class UlxResource;

// The copies by which images of a resource have got to other memory.
struct UlxImageCopies {
    UlxResource* owner;  // whose images they are; held only by the lists of moves
    UlxResource* from;   // held, as is `to`: the images as they were before the move, and after it
    UlxResource* to;
    UlxImageCopies* next;
    UlxImageCopies* previous;  // only among unsubmitted moves
    UlxBox leftOut;            // bytes of a buffer that weren't copied, as others have been written there
    bool isPutOff;             // until the images are next prepared; see UlxPendingCopies
    UlxTimestamp submission;   // without an id until then; see UlxUnsubmittedMoves
    u32 number;                // of the move; later ones of the group have higher numbers

    // Makes the copies once more.
    UlxStatus Record(UlxContext* context) const;
    // Only of one image, or of these bytes of a buffer, and from another place.
    UlxStatus RecordFrom(UlxContext* context, UlxResource* source, u32 slot, const UlxBox& bytes) const;
    // Only of one image, and to `destination`: it may have moved on from `to`.
    UlxStatus RecordLayers(UlxContext* context, UlxResource* destination, u32 slot, u32 firstLayer,
                           u32 endLayer, const UlxRect& part) const;
    // Whether the GPU may have yet to run them.
    bool IsUnderWay(UlxContext* context) const;
    void Destroy(UlxContext* context);
};

// The moves whose copies a context has recorded for its next flush. If that is lost, the copies are repeated
// when the images are next prepared, as the old memory is still there. Those that a sync holds back stay here
// too, for contexts that join the group meanwhile.
class UlxUnsubmittedMoves {
public:
    ~UlxUnsubmittedMoves();

    // Takes them over.
    void Add(UlxImageCopies* copies);
    // For a context that joins the group. It takes the images for complete, but their copies are among the
    // commands that this context hasn't submitted, and it may be busy on another thread. So the new context
    // moves the images once more, from where they still are. Their present memory is left alone: this
    // context's copies are still to come, and may do so at any moment.
    UlxStatus RunFor(UlxContext* newContext) const;
    // Does so for one resource: once, however often it has moved, and not if its memory stays.
    UlxStatus MoveOn(UlxContext* newContext, UlxResource* images) const;
    // What has the pixels of an image until the copies have run.
    UlxResource* SourceOf(UlxContext* context, UlxResource* images, u32 slot) const;
    void NoteFlush(UlxContext* context, bool isLost) {
        if (first) [[unlikely]]
            End(context, isLost);
    }
    void Clear(UlxContext* context);
    bool IsEmpty() const { return !first; }
    // Whether there are others than those that a sync holds back.
    bool HaveNew() const { return last && last->submission.id == 0; }

private:
    // Makes copies once more. Earlier ones may still have to fill the memory that these read, and aren't
    // waited for: the contents come from where the first of them has begun, and what was written to a buffer
    // on its way, beside the copies, from where that was.
    UlxStatus Repeat(UlxContext* newContext, const UlxImageCopies& copies) const;
    // Where memory stays. The group's mutex isn't held meanwhile, so that the context may submit the rest.
    void AwaitSubmitted(UlxContext* newContext) const;
    void End(UlxContext* context, bool isLost);

    UlxImageCopies* first = nullptr;  // the oldest
    UlxImageCopies* last = nullptr;
};
