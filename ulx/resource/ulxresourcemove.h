#pragma once

#include "ulx/resource/ulxgrouplock.h"
#include "ulx/resource/ulxresource.h"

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
    // Holds the share group's mutex.
    Move(UlxContext* context, UlxResource* resource);
    ~Move() { resource->moving = false; }

    // What the resource is to have afterwards.
    UlxStatus Begin(u32 flags, UlxCpuCacheType cacheMode);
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
    // Of those that were added, these become the packed range.
    void LayOutPacked(const UlxSubResourceRange& range);
    UlxStatus PackRange(const UlxSubResourceRange& range);

    // Where the copies run, among the commands that use the old memory.
    // PutOff: nowhere yet, but when the images are next prepared.
    enum class Order { BehindWrites, BehindUses, InBucket, PutOff };
    UlxStatus Finish(Order order);
    // For memory that others use already: the images go there even if the copies are lost twice.
    UlxStatus FinishInAnyCase();
    // The end of a move without copies, which may have changed formats and sample counts too.
    void Commit() { Commit(&UlxResource::HwCopySubResource); }

    UlxResource* Target() const { return target.Get(); }

private:
    using CopyRecord = void (UlxResource::*)(UlxSubResource*, const UlxSubResource*) const;
    void Commit(CopyRecord copy);
    UlxStatus CopyPixels(Order order);
    UlxStatus PutCopiesOff();
    // For as long as the copies may be lost, or others may write to the old memory.
    UlxStatus KeepSource(UlxImageCopies** copies) const;
    bool CanKeepPackedMemory(u64 size) const;
    UlxStatus AllocPackedMemory(u64 size, u32 slot);
    bool IsWrittenByCaller(const UlxSubResource& image) const;
    bool NeedsCopy(u32 slot) const;
    bool AreOthersDoneWriting() const;

    UlxContext* const context;
    UlxResource* const resource;
    const UlxGroupTransaction transaction;
    UlxScopedResource target;
    u32 newFlags = 0;
    UlxSubResourceRange writtenImages;
    UlxBox writtenBytes = {};
    bool hasUnsubmittedCopies = false;
};
