#pragma once

#include <atomic>
#include <utility>

#include "ulx/context/ulxsharegroup.h"

// How a context follows what others do to the objects that they share. From draw to draw it keeps addresses,
// descriptors and registers that it has worked out from them. Whatever makes these wrong raises the one count
// of the device: other storage, another layout or compression, other parameters. A context that finds changes
// by others works out again all that follows from objects. Its own don't concern it here: the command that
// makes one marks the state that it touches.
//
//     context->sharedChanges.Note();                                      // behind the change of an object
//     if (context->sharedChanges.TakeNotice()) DistrustObjects(context);  // in front of a draw
class UlxSharedChanges {
public:
    void Follow(std::atomic<u32>* ofDevice, const UlxShareGroup* ofGroup) {
        all = ofDevice;
        group = ofGroup;
    }

    void Note() {
        if (group->IsShared()) NoteBeyondGroup();
    }
    // For memory that other share groups may use too, as that of an EGL image.
    void NoteBeyondGroup() {
        ++own;
        all->fetch_add(1, std::memory_order_release);
    }

    // Whether there was news. There is none afterwards.
    bool TakeNotice() {
        const u32 changes = ByOthers();
        return std::exchange(seen, changes) != changes;
    }

private:
    u32 ByOthers() const { return all->load(std::memory_order_acquire) - own; }

    std::atomic<u32>* all = nullptr;
    const UlxShareGroup* group = nullptr;
    u32 own = 0;
    u32 seen = 0;
};
