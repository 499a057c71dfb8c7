#pragma once

#include "ulx/util/ulxtypes.h"

class UlxContext;
class UlxShareGroup;

// GPU work may be held back by a sync that another thread signals only after it has had the share group's
// mutex. So a wait for the GPU lets go of the mutex, where other contexts may see what is under way.
//
//     if (const UlxGroupRelease release(context); release) memory->WaitOnTimestamp(context);

// Holds the mutex for work that no other context may see half done, such as a move or a resolve.
class UlxGroupTransaction {
public:
    explicit UlxGroupTransaction(const UlxContext* context);
    ~UlxGroupTransaction();
    UlxGroupTransaction(const UlxGroupTransaction&) = delete;
    UlxGroupTransaction& operator=(const UlxGroupTransaction&) = delete;

private:
    UlxShareGroup& group;
};

// Gives up all of this thread's holds on the mutex for as long as it lives, so that images may have moved
// afterwards, with what the context has written to them. False, and without effect, inside a transaction and
// when the mutex was skipped.
class UlxGroupRelease {
public:
    explicit UlxGroupRelease(UlxContext* context);
    ~UlxGroupRelease();
    UlxGroupRelease(const UlxGroupRelease&) = delete;
    UlxGroupRelease& operator=(const UlxGroupRelease&) = delete;

    explicit operator bool() const { return holds != 0; }

private:
    UlxContext* const context;
    UlxShareGroup& group;
    u32 holds = 0;
};
