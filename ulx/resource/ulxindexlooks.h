#pragma once

#include <algorithm>
#include <atomic>

#include "ulx/util/ulxtypes.h"

// The CPU looks at the indices of draws to find out which vertices of a buffer they read, as updates of
// others then needn't end the render pass (UlxTransfer::AllowIndexReads). For buffers that aren't updated
// among their draws any more, that would be for nothing, and so it gives up after some time. Contexts that
// share the buffer may all write here; the counts needn't be exact.
class UlxIndexLooks {
public:
    bool AreWorthwhile() const { return bytes < most; }
    void Add(u32 size) { bytes += size; }
    // An update has come among the draws, and they read other bytes.
    void NoteUse() { bytes = 0; }
    // They may read what is updated. If the CPU had given up, it tries again, and for longer: once in a
    // submission, as they may really read it each time.
    void NoteNoUse(u32 submission) {
        if (AreWorthwhile() || lastTry.exchange(submission) == submission) return;
        most = std::min(2 * most, kLimit);
        bytes = 0;
    }

private:
    // The start is twice what UlxTransfer::AllowIndexReads allows between two updates. Where an application
    // writes vertices among its draws, the last ones of a frame and the first of the next come in between.
    static constexpr u32 kStart = 1 << 18, kLimit = 1 << 20;

    std::atomic<u32> bytes = 0;  // that were looked at since that was last of use
    std::atomic<u32> most = kStart;
    std::atomic<u32> lastTry = 0;
};
