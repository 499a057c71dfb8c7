#include "ulx/resource/ulximagewrites.h"

#include <algorithm>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/resource/ulxgrouplock.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/resource/ulxunsubmittedmoves.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxrenderbucket.h"
#include "ulx/tiling/ulxrenderinglayout.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxthreads.h"

namespace {

bool LieIn(const UlxGfxMem* memory, const UlxResource& images) {
    return !images.ForEachSlot(images.AllImages(), [&](u32 slot) { return images.GfxMem(slot) != memory; });
}

// How often the context's render buckets hold it. What they write there has been noted.
u32 HoldsOn(const UlxGfxMem* memory, const UlxBuckets& buckets) {
    u32 count = 0;
    for (u32 id = 0; id < buckets.Count(); ++id) {
        const UlxRenderingLayout* layout = buckets.Bucket(id)->renderingLayout;
        count += u32(std::count_if(
            layout->surfaces, layout->surfaces + layout->surfaceCount,
            [memory](const UlxRenderSurfaceDesc& surface) { return surface.memory == memory; }));
    }
    return count;
}

// Whether the open access renders to images where they were.
bool RendersToOldMemory(const UlxBuckets& buckets, const UlxEarlyMoves& moves) {
    const UlxFramebufferObject* framebuffer = buckets.params.framebuffer;
    if (!framebuffer || !buckets.recorded.Has(UlxRecorded::kUnbucketed)) return false;
    const UlxRenderingLayout& layout = *framebuffer->renderingLayouts[0];
    return std::any_of(
        layout.surfaces, layout.surfaces + layout.surfaceCount, [&](const UlxRenderSurfaceDesc& surface) {
            return surface.memory && moves.Find(surface.memory, surface.slot + surface.aliasOf.slot);
        });
}

}  // namespace

// --- Moves

UlxEarlyMoves::~UlxEarlyMoves() {
    ULX_ASSERT(!first);
}

void UlxEarlyMoves::Add(UlxContext* context, UlxImageCopies* move) {
    move->owner->Hold();
    ++move->owner->earlyMoveCount;
    for (u32 slot = 0; slot < move->from->slotCount; ++slot) {
        if (UlxGfxMem* memory = move->from->GfxMem(slot)) memory->NoteEarlyMove();
    }
    move->next = first;
    first = move;
    ++count;
    DropSettled(context);
}

const UlxImageCopies* UlxEarlyMoves::Find(const UlxGfxMem* memory, u32 slot, u32 followed) const {
    const UlxImageCopies* found = nullptr;
    for (const UlxImageCopies* move = first; move; move = move->next) {
        if (move->number > followed && move->from->GfxMem(slot) == memory && LeadsToImage(*move, slot))
            found = move;
    }
    return found;
}

// Whether this move and later ones have led the image to where it is now. Otherwise it has been defined anew,
// and a copy would put old pixels over new ones; or it has come back to the old memory, and has them already.
bool UlxEarlyMoves::LeadsToImage(const UlxImageCopies& move, u32 slot) const {
    const UlxGfxMem* place = move.owner->GfxMem(slot);
    if (place == move.from->GfxMem(slot)) return false;
    for (const UlxImageCopies* later = first; later != &move; later = later->next) {
        if (later->from->GfxMem(slot) && later->to->GfxMem(slot) == place) place = later->from->GfxMem(slot);
    }
    return move.to->GfxMem(slot) == place;
}

// A move is remembered for as long as somebody may write to the old memory, and anybody look at the images.
// Whoever may write there holds the memory, as do framebuffers that the images are attached to. Nobody looks
// at the images of a resource that only its moves hold.
bool UlxEarlyMoves::IsSettled(const UlxContext* context, const UlxImageCopies& move) const {
    if (move.owner->HolderCount() == move.owner->earlyMoveCount) return true;
    // Images that have left EGL images have nothing to do with what is written there from now on, so that
    // idle framebuffers don't count. What the context itself has written before has been taken along.
    const bool hasLeftEglImages = move.from->flags & UlxResourceFlag::kHasOwnImages && context->buckets;
    for (u32 slot = 0; slot < move.from->slotCount; ++slot) {
        const UlxGfxMem* memory = move.from->GfxMem(slot);
        if (!memory) continue;
        const u32 users = memory->UserCount();
        if (hasLeftEglImages ? users != HoldsOn(memory, *context->buckets) +
                                            UlxImageWrites::CountFollowed(writers, move, slot)
                             : users != 0 || memory->HasFramebuffers())
            return false;
        // A move that has led there needs this one to lead on. But that of an EGL image's source doesn't when
        // another texture leaves the image.
        for (const UlxImageCopies* other = first; other; other = other->next) {
            if (other->owner == move.owner && LieIn(memory, *other->to)) return false;
        }
    }
    return true;
}

void UlxEarlyMoves::Drop(UlxContext* context, UlxImageCopies** link) {
    UlxImageCopies* move = *link;
    *link = move->next;
    --count;
    --move->owner->earlyMoveCount;
    move->owner->Destroy(context);
    move->Destroy(context);
}

void UlxEarlyMoves::DropSettled(UlxContext* context) {
    for (UlxImageCopies** link = &first; *link;) {
        if (IsSettled(context, **link)) {
            Drop(context, link);
        } else {
            link = &(*link)->next;
        }
    }
}

void UlxEarlyMoves::Clear(UlxContext* context) {
    while (first) Drop(context, &first);
}

// --- Writes

bool UlxImageWrites::Write::IsTo(const UlxResource& images) const {
    return images.GfxMem(slot) == memory;
}

// Whether another write can be noted here. What is submitted has its own way to the new place, and what has
// followed a move already doesn't do so again.
bool UlxImageWrites::Write::TakesIn(u32 otherSlot, u32 otherFirstLayer, u32 otherEndLayer) const {
    if (Written().id != 0 || followed != 0 || slot != otherSlot) return false;
    return area.IsWhole() ? firstLayer <= otherFirstLayer && endLayer >= otherEndLayer
                          : firstLayer == otherFirstLayer && endLayer == otherEndLayer;
}

const UlxImageCopies* UlxImageWrites::Write::DueMove(const UlxEarlyMoves& moves) const {
    if (!memory->HasHadEarlyMoves()) return nullptr;
    const UlxImageCopies* move = moves.Find(memory, slot, followed);
    return move && move->number <= lastDue ? move : nullptr;
}

UlxStatus UlxImageWrites::Write::RecordCopies(UlxContext* context, const UlxImageCopies& move,
                                              UlxResource* destination) const {
    for (const UlxRect& part : area.Parts())
        ULX_TRY(move.RecordLayers(context, destination, slot, firstLayer, endLayer, part));
    return UlxStatus::Ok;
}

UlxImageWrites::~UlxImageWrites() {
    ULX_ASSERT(!first);
}

void UlxImageWrites::Note(UlxContext* context, const UlxAliasedImage& aliasOf, UlxGfxMem* memory, u32 slot,
                          u32 firstLayer, u32 endLayer, const UlxRect& part) {
    if (!memory) return;
    slot += aliasOf.slot;
    firstLayer += aliasOf.layer;
    endLayer += aliasOf.layer;
    const UlxMutexLock lock(context->shareGroup->mutex);
    // Where more layers than that are written in turn, the search would cost more than a write for each time.
    constexpr u32 kMostInTurn = 16;
    Write* write = first;
    for (u32 i = 0; i < kMostInTurn && write && write->memory == memory; ++i, write = write->next) {
        if (write->TakesIn(slot, firstLayer, endLayer)) return write->area.Add(part);
    }
    // If only the writes to it hold the last image, it was deleted, and nobody will look for it. Memory of
    // others can't be let go here, as that waits for the GPU.
    if (first && first->memory != memory && !first->memory->IsExternal()) {
        u32 holds = 0;
        for (const Write* last = first; last && last->memory == first->memory; last = last->next) ++holds;
        for (holds = first->memory->HolderCount() == holds ? holds : 0; holds != 0; --holds) {
            const Write* last = std::exchange(first, first->next);
            last->memory->DecRefCount(context);
            delete last;
        }
    }
    write = new (std::nothrow) Write{nullptr, slot, firstLayer, endLayer, first, UlxWrittenArea(part)};
    if (!write) {
        if (context->shareGroup->IsShared()) context->cmdMgr->LoseCommands();
        return;
    }
    if (!std::exchange(isListed, true))
        nextWriter = std::exchange(context->shareGroup->earlyMoves.writers, this);
    UlxRebind(context, write->memory, memory);
    first = write;
    isEmpty = false;
}

void UlxImageWrites::Follow(UlxContext* context, const UlxResource& from, const UlxResource& to) {
    Forget(context, to);
    // Other textures may leave the EGL images there later.
    const bool staysForOthers = from.flags & UlxResourceFlag::kHasOwnImages;
    Write* moved = nullptr;
    for (Write** link = &first; Write* write = *link;) {
        UlxGfxMem* memory = write->IsTo(from) ? to.GfxMem(write->slot) : nullptr;
        if (!memory) {
            link = &write->next;
            continue;
        }
        if (Write* another = staysForOthers ? new (std::nothrow) Write(*write) : nullptr) {
            another->memory = nullptr;
            write->followed = context->shareGroup->earlyMoves.latest;
            link = &write->next;
            write = another;
        } else {
            if (staysForOthers) context->SetError(UlxStatus::OutOfMemory);
            *link = write->next;
        }
        write->next = std::exchange(moved, write);
        UlxRebind(context, write->memory, memory);
        write->original = write->Written();
        write->submission = {};
        write->followed = 0;
        write->lastDue = ~0u;
    }
    // Note finds them at the front.
    while (Write* write = moved) {
        moved = write->next;
        write->next = std::exchange(first, write);
    }
}

void UlxImageWrites::Forget(UlxContext* context, const UlxResource& images) {
    DropIf(context, [&](const Write& write) { return write.IsTo(images); });
}

bool UlxImageWrites::TakeAlong(UlxContext* context) {
    UlxEarlyMoves& moves = context->shareGroup->earlyMoves;
    // A context that begins or ends has no buckets, and no writes. Nor can copies come between commands that
    // are on their way to a bucket.
    if (isTaking || !moves.Any() || !context->buckets || !context->cmdMgr->CanFlush()) return false;
    const UlxGroupTransaction transaction(context);  // nobody moves the images meanwhile
    isTaking = true;
    bool hasTaken = false;
    // What the open access writes is only noted at its end, and would be missing below.
    if (RendersToOldMemory(*context->buckets, moves)) context->buckets->BucketRenderingCmds(true);
    for (Write** link = &first; Write* write = *link;) {
        const UlxImageCopies* move = write->DueMove(moves);
        if (!move) {
            link = &write->next;
            continue;
        }
        *link = write->next;
        const bool staysForOthers = move->from->flags & UlxResourceFlag::kHasOwnImages;
        write->followed = move->number;
        // The copy may move the images once more, which drops the moves of deleted ones.
        UlxResource* images = move->owner;
        images->Hold();
        context->SetError(write->RecordCopies(context, *move, images));
        images->Destroy(context);
        if (staysForOthers) {
            write->next = std::exchange(first, write);
            isEmpty = false;
        } else {
            write->memory->DecRefCount(context);
            delete write;
        }
        hasTaken = true;
        link = &first;  // the copy is a write itself, and has had its own effects on the list
    }
    isTaking = false;
    moves.DropSettled(context);
    return hasTaken;
}

u32 UlxImageWrites::CountFollowed(const UlxImageWrites* writers, const UlxImageCopies& move, u32 slot) {
    u32 count = 0;
    for (; writers; writers = writers->nextWriter) {
        for (const Write* write = writers->first; write; write = write->next) {
            const bool isDue = write->slot == slot && write->followed < move.number;
            count += write->memory == move.from->GfxMem(slot) && !isDue;
        }
    }
    return count;
}

void UlxImageWrites::NoteFlush(UlxContext* context) {
    if (isEmpty) return;
    const UlxMutexLock lock(context->shareGroup->mutex);
    const UlxEarlyMoves& moves = context->shareGroup->earlyMoves;
    DropIf(context, [&](Write& write) {
        if (write.memory->IsWrittenCurrentContext(context)) return false;
        if (write.submission.id == 0) write.submission = context->cmdMgr->GetLastSubmittedTimestamp();
        const bool mayBeLate = write.copyOf.id != 0 ? IsUnderWay(context, write.submission)
                                                    : context->serverWaits.MayHoldBack(write.submission);
        return !mayBeLate && !write.DueMove(moves);
    });
}

void UlxImageWrites::Clear(UlxContext* context) {
    if (!isListed) return;
    const UlxMutexLock lock(context->shareGroup->mutex);
    UlxImageWrites** link = &context->shareGroup->earlyMoves.writers;
    while (*link != this) link = &(*link)->nextWriter;
    *link = nextWriter;
    isListed = false;
    DropIf(context, [](const Write&) { return true; });
}
