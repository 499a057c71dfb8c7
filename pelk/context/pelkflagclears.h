#pragma once

#include "ulx/util/ulxlinkedlist.h"

class PelkContext;
class UlxGfxMem;
class UlxResource;

// The clears that make the compression flags of new images usable. Whatever is done with an image later
// builds on them, so they outlast a submission that is lost: the next one begins with them.
class PelkFlagClears {
public:
    explicit PelkFlagClears(PelkContext* context) : context(context) {}
    ~PelkFlagClears();
    PelkFlagClears(const PelkFlagClears&) = delete;
    PelkFlagClears& operator=(const PelkFlagClears&) = delete;

    // The commands that clear the flags of an image are recorded.
    void Note(UlxResource* resource, u32 slot);
    void NoteSubmission();
    // Whether a lost submission had some that no later one has made up for.
    bool HasLost() const { return hasLost; }
    void RepeatLost();

private:
    struct Clear {
        UlxResource* resource;  // held
        u32 slot;
        const UlxGfxMem* memory;  // that the image had
    };
    void DropAll();

    PelkContext* const context;
    UlxList<Clear*> clears;  // owned; those that the GPU may not have run
    bool hasLost = false;
    u32 lostFlushes = 0;  // UlxCmdMgr::LostFlushes, at the last submission
};
