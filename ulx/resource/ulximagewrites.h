#pragma once

#include <atomic>

#include "ulx/memory/ulxgfxmem.h"

class UlxContext;
class UlxResource;
struct UlxImageCopies;
class UlxImageWrites;

// An image may move while another context has recorded commands that write to it, or to a neighbour in the
// same memory. These commands write where the image was, and what they write would never be seen. So each
// context knows which layers it writes (UlxImageWrites), and the group knows what has moved from under whom
// (UlxEarlyMoves). The writer copies its layers to where they lie by then: before it uses the image again, or
// else behind the submission of the commands.

// The moves of a share group's images that came too early for somebody: he may still write to the old memory.
// Guarded by the group's mutex.
class UlxEarlyMoves {
public:
    ~UlxEarlyMoves();

    // Without the mutex.
    bool Any() const { return count.load(std::memory_order_relaxed) != 0; }
    // Takes over what says where the images were and are.
    void Add(UlxContext* context, UlxImageCopies* move);
    // The latest move that has taken the image from that memory. Null when it is still there, or has been
    // defined anew, so that nobody wants the old pixels.
    const UlxImageCopies* Find(const UlxGfxMem* memory, u32 slot) const;
    bool Concern(const UlxResource* resource) const;
    // Forgets moves from memory that nobody else holds any more, and those of deleted resources.
    void DropSettled(UlxContext* context);
    void Clear(UlxContext* context);

    UlxImageWrites* writers = nullptr;  // of all contexts that have written images

private:
    bool IsSettled(const UlxImageCopies& move) const;
    void Drop(UlxContext* context, UlxImageCopies** link);

    UlxImageCopies* first = nullptr;
    std::atomic<u32> count = 0;
};

// What a context's commands write that are recorded, or that a sync holds back. Moves by other contexts look
// through it, and so the group's mutex guards it, too.
class UlxImageWrites {
public:
    ~UlxImageWrites();

    // For everything that records a write to an image: render buckets, blits, shaders that store. Names its
    // layers, or slices of a volume. What isn't noted, also for want of memory, is lost if another context
    // moves the image meanwhile.
    void Note(UlxContext* context, UlxGfxMem* memory, u32 slot, u32 firstLayer, u32 endLayer);
    // The context is about to move the images, and what the GPU has done by now comes along, whoever wrote
    // it. If the writer copied it once more, that could undo what others have written to the new place.
    static void NoteMove(UlxContext* context, const UlxResource& images);
    // The context has moved images itself. The copies run behind its writes and so bring them along; from now
    // on these count as writes to the new place.
    void Follow(UlxContext* context, const UlxResource& from, const UlxResource& to);
    // The writes to these images were the copies of a move. They needn't follow if the images move again:
    // that move copies the pixels itself.
    void Forget(UlxContext* context, const UlxResource& images);
    // Records copies of what goes to memory that images have left. False when there was none. The preparation
    // of an image calls it, and so does a flush.
    bool TakeAlong(UlxContext* context);
    // Forgets the writes that any later move copies with the image. Those stay that are still to be taken
    // along, that a sync holds back, and those of a record that the flush has interrupted.
    void NoteFlush(UlxContext* context);
    void Clear(UlxContext* context);
    bool IsEmpty() const { return !first; }
    // Whether TakeAlong is at work.
    bool IsTaking() const { return isTaking; }

private:
    struct Write {
        UlxGfxMem* memory;  // held
        u32 slot;
        u32 firstLayer;
        u32 endLayer;
        UlxTimestamp submission;  // without an id until then
        bool isMoved;             // was done when another context moved the image
        Write* next;
    };
    template <class Condition>
    void DropIf(UlxContext* context, const Condition& condition);

    Write* first = nullptr;  // the latest
    UlxImageWrites* nextWriter = nullptr;
    bool isListed = false;  // among the group's writers
    bool isTaking = false;  // the copies prepare images, which comes to TakeAlong again
};
