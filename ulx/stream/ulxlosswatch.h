#pragma once

#include "ulx/stream/ulxcmdmgr.h"

// Tells whether commands were lost while it lives, as a flush was not run, or not as a whole. Any command may
// bring about a flush, so whoever relies on some watches from the first of them on.
//
//     const UlxLossWatch watch(*context->cmdMgr);
//     ... record copies, and submit them ...
//     if (watch.HasLost()) return UlxStatus::OutOfMemory;
class UlxLossWatch {
public:
    explicit UlxLossWatch(const UlxCmdMgr& cmdMgr) : cmdMgr(cmdMgr), before(cmdMgr.LostFlushes()) {}

    bool HasLost() const { return cmdMgr.LostFlushes() != before; }

private:
    const UlxCmdMgr& cmdMgr;
    const u32 before;
};
