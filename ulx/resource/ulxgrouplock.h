#pragma once

#include "ulx/util/ulxtypes.h"

class UlxContext;
class UlxShareGroup;

// Waiting for the GPU while one holds the share group's mutex may never end: the work may be held back by a
// sync that another thread signals only after it has had the mutex itself. So such a wait lets go of the
// mutex. What was looked up under it has to be looked up again afterwards, as images may have moved.
//
//     if (const UlxGroupRelease release(context); release) memory->WaitOnTimestamp(context);

// Holds the mutex for work that no other context may see half done, such as a move or a resolve. Nothing that
// is called in there can let go of it, so whatever could hold the GPU back has to be waited for before.
class UlxGroupTransaction {
public:
    explicit UlxGroupTransaction(const UlxContext* context);
    ~UlxGroupTransaction();
    UlxGroupTransaction(const UlxGroupTransaction&) = delete;
    UlxGroupTransaction& operator=(const UlxGroupTransaction&) = delete;

private:
    UlxShareGroup& group;
};

// Gives up all of this thread's holds on the mutex for as long as it lives. If images have moved meanwhile,
// what this context has written to them follows them at the end. False, and without effect, inside a
// transaction and when the thread doesn't hold the mutex.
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
