#pragma once

#include "ulx/resource/ulxgrouplock.h"
#include "ulx/resource/ulxresource.h"

// The rules of moves
//
// An image doesn't stay where it is. It moves into the common memory of its mip chain and out of it, to
// another tiling, to where it is compressed, and away from memory that recorded commands go on reading.
//
// Who may move it, and when. Any context that needs it elsewhere, even for a mere read. The context holds the
// share group's mutex from its look at the images to their new layout. Before that it lets those finish who
// write pixels there on the CPU (AwaitPixelWriters). Memory that somebody else has, too, stays where it is
// (kAdoptsStorage; for EGL images see ShareImage). A move costs the GPU a copy, and so there should be few: a
// mip chain lies together from its first level on where that can be foreseen, and else who writes a level
// packs the chain for its readers.
//
// What others see meanwhile. They use the new place as soon as they get the mutex, and take it for complete.
// So the copies are submitted before; if a late window or a sync may hold this context back, by another one
// of the driver's own (UlxHelperContext). While a context is alone, its copies may wait for its next flush,
// or for the next use of the images. For one that joins the group before they have run, the images move once
// more (UlxUnsubmittedMoves).
//
// An image that recorded draws read is renamed when the context updates it: it moves, and leaves its memory
// to them. That is done as long as the copies cost less than another render pass (MayCopyForRename in
// ulx/transfer/ulxupdaterules.h). Beside other contexts it's done only if nobody else is writing to the image
// and no sync holds this one back. Then the copies are submitted alone, in front of the draws, whose render
// pass goes on.
//
// A buffer is renamed in the same way, but only for draws that read the very bytes that change. Draws look up
// where a buffer is without the mutex. So beside other contexts it moves only for one that is alone in using
// it like that (see UlxResource::AnnounceUser), and only while nobody else writes to it. The CPU copies what
// stays, unless that is much or the GPU is writing to the buffer; so mostly there is nothing to submit.
//
// What happens to commands that use the old place. They hold its memory, and reads are as good there as ever.
// What they write has to follow the image (UlxImageWrites). A texture that leaves an EGL image leaves other
// textures there, and these may do the same; so it has to follow each of them.
//
// A move that fails has changed nothing. If the submission of its copies is lost, the next use of the images
// repeats them.
//
// Three lists remember moves, as UlxImageCopies, for as long as they matter to somebody:
//
// - UlxPendingCopies of the resource: the copies were put off or lost. They run before the images are next
//   used.
// - UlxUnsubmittedMoves of the context: the copies are only recorded, or a sync holds them back.
// - UlxEarlyMoves of the share group: somebody may still write to where the images were.

// Gives images of a resource another layout and other memory. They are laid out and filled in a second
// resource, and the first takes them over only when all copies are recorded; a move that is given up has
// changed nothing. The records stay where they are, so that pointers to them remain valid.
//
//     Move move(context, this);
//     ULX_TRY(move.Begin(flags, cacheMode));
//     ULX_TRY(move.Add(range));
//     ULX_TRY(move.PackRange(range));
//     return move.Finish(Move::Order::BehindWrites);
class UlxResource::Move {
public:
    // Holds the share group's mutex, and lets those finish who write pixels on the CPU. The GPU can't be
    // waited for any more.
    Move(UlxContext* context, UlxResource* resource);
    ~Move() { resource->moving = false; }

    // Whether no copies of these moves are still to bring an image to where it lies.
    static bool HaveArrived(UlxContext* context, UlxResource* images, const UlxUnsubmittedMoves& moves);

    // What the resource is to have afterwards.
    UlxStatus Begin(u32 flags, UlxCpuCacheType cacheMode);
    // For memory of another type than the resource asks for otherwise. Comes before the images are added.
    void AllocateFor(UlxCpuCacheType cacheMode) { target->cacheMode = cacheMode; }
    // Goes on with the target of an earlier move, which has ended in front of its copies.
    void Resume(UlxResource* earlierTarget);
    UlxStatus EndBeforeCopies(UlxResource** releasedTarget);
    // Images that move. They leave the packed range; those that had memory get their own.
    UlxStatus Add(u32 slot);
    UlxStatus Add(const UlxSubResourceRange& range);
    UlxStatus AddAllAsPacked();
    // What the caller writes itself isn't copied: images, or bytes of a buffer.
    void LeaveOutImages(const UlxSubResourceRange& images) { writtenImages = images; }
    void LeaveOutBytes(const UlxBox& bytes) { writtenBytes = bytes; }
    // Another context's moves may be unfinished. Then the pixels come from where these have begun.
    void BehindUnfinished(const UlxUnsubmittedMoves* moves) { unfinished = moves; }
    // Of the images that were added, these become the packed range. PackRange also gives them their memory.
    void LayOutPacked(const UlxSubResourceRange& range);
    UlxStatus PackRange(const UlxSubResourceRange& range);
    // Gives an image memory in any case. By itself only what is copied gets some.
    UlxStatus AllocGfxMem(u32 slot) { return target->AllocGfxMem(context, slot); }

    // Where the copies run, among the commands that use the old memory.
    enum class Order {
        BehindWrites,  // in front of all buckets, but behind them if one of them writes the images
        InBucket,      // behind all that is recorded
        PutOff,        // nowhere yet, but when the images are next prepared
    };
    UlxStatus Finish(Order order);
    // For memory that others use already, so that the images have to go there. Copies that are lost are tried
    // once more; if that fails too, the images come without their contents.
    UlxStatus FinishInAnyCase();
    // The end of a move without copies, which may have changed formats and sample counts too.
    void Commit() { Commit(&UlxResource::HwCopySubResource); }

    UlxResource* Target() const { return target.Get(); }

private:
    using CopyRecord = void (UlxResource::*)(UlxSubResource*, const UlxSubResource*) const;
    void Commit(CopyRecord copy);
    UlxStatus CopyPixels(Order order);
    bool SubmitCopies(Order order) const;
    UlxStatus PutCopiesOff();
    // For as long as the copies may be lost, or others may write to the old memory.
    UlxStatus KeepSource(UlxImageCopies** copies) const;
    bool CanKeepPackedMemory(u64 size) const;
    UlxStatus AllocPackedMemory(u64 size, u32 slot);
    bool IsWrittenByCaller(const UlxSubResource& image) const;
    bool NeedsCopy(u32 slot) const;

    UlxContext* const context;
    UlxResource* const resource;
    const UlxGroupTransaction transaction;
    UlxScopedResource target;
    u32 newFlags = 0;
    UlxCpuCacheType newCacheMode = UlxCpuCacheType::Default;
    UlxSubResourceRange writtenImages;
    UlxBox writtenBytes = {};
    const UlxUnsubmittedMoves* unfinished = nullptr;
    bool hasCopies = false;
    bool hasUnsubmittedCopies = false;
};
