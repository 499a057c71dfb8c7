#pragma once

#include <algorithm>
#include <atomic>

#include "ulx/util/ulxtypes.h"

// What an application has done with a buffer, and will probably do again. By it an update chooses whether to
// rename the buffer (UlxTransfer::IsBetterRenamed), and who copies the rest. Contexts that share the buffer
// may all write here; the counts needn't be exact.
class UlxBufferHabits {
public:
    // The application has mapped the buffer without synchronization, and may write ahead of the GPU again at
    // any time. So no rename leaves it with a copy that is still to run.
    void NoteWriteAhead() { isWrittenAhead = true; }
    bool IsWrittenAhead() const { return isWrittenAhead; }

    // Draws have the CPU look into the buffer, for indices or for what the shader's constants depend on. It
    // would wait for such a copy each time, or do without the indices.
    void NoteReadByCpu() { isReadByCpu = true; }
    bool IsUsedByCpu() const { return isReadByCpu || isWrittenAhead; }

    // An update has changed bytes that recorded draws read. So from now on each draw tells which vertices it
    // reads there, as far as that is known; mostly they are others than those that the next update writes.
    void NoteUpdateAmongDraws(u32 submission) {
        isUpdatedAmongDraws = true;
        // If the CPU had given up on their indices, it tries again, and for longer: once in a submission, as
        // they may really read what is updated each time.
        if (indexBytes < mostIndexBytes || lastTry.exchange(submission) == submission) return;
        mostIndexBytes = std::min(2 * mostIndexBytes, kLimit);
        indexBytes = 0;
    }
    bool IsUpdatedAmongDraws() const { return isUpdatedAmongDraws; }

    // And a draw names these vertices by indices. Returns whether the CPU should look at them for that: it
    // gives up where that has long saved no render pass, as the buffer isn't updated among draws any more.
    bool NoteIndexedDraw() {
        isIndexed = true;
        return indexBytes < mostIndexBytes;
    }
    bool IsIndexed() const { return isIndexed; }
    void NoteIndexRead(u32 size) { indexBytes += size; }
    void NotePassSaved() { indexBytes = 0; }

private:
    // The start is twice what UlxTransfer::AllowIndexReads allows between two updates. Where an application
    // writes vertices among its draws, the last ones of a frame and the first of the next come in between.
    static constexpr u32 kStart = 1 << 18, kLimit = 1 << 20;

    std::atomic<bool> isWrittenAhead = false, isReadByCpu = false;
    std::atomic<bool> isUpdatedAmongDraws = false, isIndexed = false;
    std::atomic<u32> indexBytes = 0;  // that the CPU has read since that last saved a render pass
    std::atomic<u32> mostIndexBytes = kStart;
    std::atomic<u32> lastTry = 0;
};
