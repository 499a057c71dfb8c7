#pragma once

#include "ulx/util/ulxtypes.h"

// A place in the run. Frames and the draws of a frame count from 1; draw 0 stands for the whole frame.
struct JormCaptureMark {
    u32 frame;
    u32 draw;
};

struct JormCaptureRange {
    JormCaptureMark start;
    JormCaptureMark end;  // included
};

// The capture window: the ranges of frames and draws that are recorded, each into a file of its own. In
//
//     3,10-12,20:5-20:9
//
// they are frame 3, frames 10 to 12, and draws 5 to 9 of frame 20.
class JormCaptureGroups {
public:
    enum class State {
        Waiting,
        Starting,  // the current range begins with the next call
        Capturing,
        Ended,      // a range has just ended, and another one follows
        LastEnded,  // the last range has just ended
        Finished,
    };

    JormCaptureGroups() = default;
    ~JormCaptureGroups();
    JormCaptureGroups(const JormCaptureGroups&) = delete;
    JormCaptureGroups& operator=(const JormCaptureGroups&) = delete;

    // An empty text stands for the whole run. Ranges that run backwards or don't begin behind the one before
    // are dropped; BadData when that leaves none.
    UlxStatus Init(const char* text);

    // Counts a call that has been made, and returns the state for the next one.
    State Update(bool isFrameDelim, bool isDrawDelim);

    bool HasRanges() const { return rangeCount != 0; }
    // Whether the current range, or the lack of ranges, begins with the first call of the run.
    bool StartsWithTheRun() const;
    // Appends the current range as file names have it: "_frames_10_to_12". Nothing without ranges.
    void GetDescString(char* buffer, u32 size) const;

private:
    void InitGroup(const char* text);
    bool CanAppend(const JormCaptureRange& range) const;

    JormCaptureRange* ranges = nullptr;
    u32 rangeCount = 0;
    u32 current = 0;
    u32 frame = 1;
    u32 draws = 0;  // made in this frame
    State state = State::Waiting;
};
