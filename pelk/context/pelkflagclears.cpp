/*
 * Keeps the recorded flag clears in a list, with a hold on each resource, until a flush has
 * carried them. NoteSubmission compares the count of lost flushes with the last one it saw, and
 * either marks the list as lost or drops it. RepeatLost then records the listed clears again.
 */
#include "pelk/context/pelkflagclears.h"

#include "pelk/context/pelkblits.h"
#include "pelk/context/pelkcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxthreads.h"

PelkFlagClears::~PelkFlagClears() {
    DropAll();
}

void PelkFlagClears::DropAll() {
    while (Clear* clear = clears.TakeFirst()) {
        clear->resource->Destroy(context);
        delete clear;
    }
}

void PelkFlagClears::Note(UlxResource* resource, u32 slot) {
    auto* clear = new (std::nothrow) Clear{resource, slot, resource->GfxMem(slot)};
    if (!clear) return;
    if (!clears.Append(clear)) {
        delete clear;
        return;
    }
    // Taken only once the entry is in the list, so the failures above have no hold to give back.
    resource->Hold();
}

// A part of a flush begins with all of them; one that makes room in the main stream has none.
void PelkFlagClears::NoteSubmission() {
    const UlxCmdMgr& cmdMgr = *context->cmdMgr;
    if (lostFlushes != cmdMgr.LostFlushes()) {
        lostFlushes = cmdMgr.LostFlushes();
        hasLost = clears.count != 0;
    } else if (!hasLost && cmdMgr.IsFlushing() && !cmdMgr.HasLostCommands()) {
        DropAll();
    }
}

void PelkFlagClears::RepeatLost() {
    if (!hasLost) return;
    hasLost = false;
    const UlxMutexLock lock(context->shareGroup->mutex);
    // The entries stay in the list, so another loss repeats them again.
    for (const Clear* clear : clears) {
        // Other memory has had its own clear.
        if (clear->resource->GfxMem(clear->slot) != clear->memory) continue;
        const UlxStatus status =
            PelkBlits::InitFlagBuffer(context, clear->resource, clear->slot, UlxCmdBufType::Main);
        if (status != UlxStatus::Ok) context->cmdMgr->LoseCommands();
    }
}
