#pragma once

#include <atomic>

#include "ulx/memory/ulxgfxmem.h"
#include "ulx/resource/ulxwrittenarea.h"

class UlxContext;
class UlxResource;
struct UlxAliasedImage;
struct UlxImageCopies;
class UlxImageWrites;

// An image may move while there are commands that are still to write to it, or to a neighbour in the same
// memory. They write where the image was, and nobody would ever see it. So each context knows which parts it
// writes (UlxImageWrites), and these follow the image:
//
// - What the GPU has written by then has come along with the move.
// - What is submitted, but held back, is copied to the new place as soon as it is written, by the writer's
//   follower: a context that has nothing else to do. Others wait for the copy if they may be meant to come
//   behind the write, since they wait for a sync of the application's, or the write is done. So does the
//   writer.
// - What is only recorded, the writer copies itself: before it uses the image again, or else behind the
//   submission. By that time the image may have moved on, so the group knows all moves from under recorded
//   commands (UlxEarlyMoves).
//
// A texture that leaves an EGL image leaves others behind, and each of them may do the same before the write
// is done. So the write stays noted, and remembers which moves it has followed.

// The moves of a share group's images that came too early for somebody: he may still write to the old memory.
// Guarded by the group's mutex.
class UlxEarlyMoves {
public:
    ~UlxEarlyMoves();

    // Without the mutex.
    bool Any() const { return count.load(std::memory_order_relaxed) != 0; }
    // Takes over what says where the images were and are.
    void Add(UlxContext* context, UlxImageCopies* move);
    // The first move behind number `followed` that has taken the image from that memory. Null when it is
    // still there, or has been defined anew, so that nobody wants the old pixels.
    const UlxImageCopies* Find(const UlxGfxMem* memory, u32 slot, u32 followed = 0) const;
    // Forgets moves from memory that nobody else holds any more, and those of deleted resources.
    void DropSettled(UlxContext* context);
    void Clear(UlxContext* context);

    u32 latest = 0;                               // number of the group's last move
    UlxImageWrites* writers = nullptr;            // of all contexts that have written images
    std::atomic<bool> haveFollowersWork = false;  // see UlxImageWrites

private:
    bool IsSettled(const UlxContext* context, const UlxImageCopies& move) const;
    bool LeadsToImage(const UlxImageCopies& move, u32 slot) const;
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
    // layers, or slices of a volume. What isn't noted is lost if another context moves the image meanwhile.
    // So where there are others, commands that there's no memory to note aren't run. An alias writes to the
    // image that it shows. Others may be writing beside the part; an empty one is the whole image.
    void Note(UlxContext* context, const UlxAliasedImage& aliasOf, UlxGfxMem* memory, u32 slot,
              u32 firstLayer, u32 endLayer, const UlxRect& part = {});
    // The context is about to move the images, and what the GPU has done by now comes along, whoever wrote
    // it. If the writer copied it once more, that could undo what others have written to the new place.
    static void ForgetDone(UlxContext* context, const UlxResource& images);
    // The images' contents have moved, and what the GPU is still to write to the old place has to follow. The
    // writers' followers copy it, each as soon as it is written.
    static UlxStatus SendOn(UlxContext* context, const UlxImageCopies& move);
    // How many of the old memory's users are writes that needn't follow that move of the image: they have
    // done so, or are to other images there.
    static u32 CountFollowed(const UlxImageWrites* writers, const UlxImageCopies& move, u32 slot);
    // Makes the followers that a move of these images needs, or of any. Lets go of the group's mutex. Whoever
    // holds it until the move has them all.
    static UlxStatus ProvideFollowers(UlxContext* context, const UlxResource* images = nullptr);
    static void DestroyFollower(UlxContext* writer);
    // Before a submission: who may be meant to come behind such a write has to come behind its copy.
    static UlxStatus AwaitFollowers(UlxContext* context);
    // The context has moved images itself. The copies run behind its writes and so bring them along; from now
    // on these count as writes to the new place. They are done as soon as the old one has them: until the
    // copies have run, others take the images from there.
    void Follow(UlxContext* context, const UlxResource& from, const UlxResource& to);
    // The writes to these images were the copies of a move. They needn't follow if the images move again:
    // that move copies the pixels itself.
    void Forget(UlxContext* context, const UlxResource& images);
    // Records copies of what goes to memory that images have left. False when there was none. Called where an
    // image is prepared or the CPU uploads to it, behind waits that let others move images, and by flushes.
    bool TakeAlong(UlxContext* context);
    // Forgets the writes that any later move copies with the image. Those stay that are still to be taken
    // along, that a sync holds back, and those of a record that the flush has interrupted.
    void NoteFlush(UlxContext* context);
    void Clear(UlxContext* context);
    bool IsEmpty() const { return isEmpty; }
    // Whether TakeAlong is at work.
    bool IsTaking() const { return isTaking; }

private:
    struct Write {
        UlxGfxMem* memory;  // held
        u32 slot;
        u32 firstLayer;
        u32 endLayer;
        Write* next;
        UlxWrittenArea area;           // of each layer
        UlxTimestamp submission = {};  // without an id until then
        UlxTimestamp original = {};    // of the write itself, if its writer has moved the image since
        UlxTimestamp copyOf = {};      // a follower's: what the application has had written
        u32 followed = 0;              // number of the last move that it has followed
        u32 lastDue = ~0u;             // of the last that it has to follow; later ones have copied it

        bool IsTo(const UlxResource& images) const;
        const UlxTimestamp& Written() const { return original.id != 0 ? original : submission; }
        bool TakesIn(u32 otherSlot, u32 otherFirstLayer, u32 otherEndLayer) const;
        // The next move that its writer has yet to take it along with.
        const UlxImageCopies* DueMove(const UlxEarlyMoves& moves) const;
        UlxStatus RecordCopies(UlxContext* context, const UlxImageCopies& move,
                               UlxResource* destination) const;
    };
    static bool IsUnderWay(UlxContext* context, const UlxTimestamp& work);
    static UlxContext* FindWithoutFollower(UlxContext* context, const UlxResource* images);
    static UlxStatus SendOn(UlxContext* context, const UlxImageCopies& move, const Write& write);
    template <class Condition>
    void DropIf(UlxContext* context, const Condition& condition) {
        for (Write** link = &first; Write* write = *link;) {
            if (condition(*write)) {
                *link = write->next;
                write->memory->DecRefCount(context);
                delete write;
            } else {
                link = &write->next;
            }
        }
        isEmpty = !first;
    }

    Write* first = nullptr;  // the latest
    std::atomic<bool> isEmpty = true;
    UlxImageWrites* nextWriter = nullptr;
    bool isListed = false;  // among the group's writers
    bool isTaking = false;  // the copies prepare images, which comes to TakeAlong again
};
