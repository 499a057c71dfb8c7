/*
 * Parses a list of capture ranges, then follows the run call by call to tell when each range
 * begins and ends. Init stores the ranges in ascending order without overlap, which lets Update
 * keep one position in them that only moves forward. Update counts a call after it was made and
 * answers for the next one, from the frame and draw counters and the state before.
 */
#include "log/capture/jormcapturegroups.h"

#include <algorithm>
#include <cstring>

#include <cctype>
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

namespace {

// 0 without digits. A number too large to be reached stays too large.
u32 ParseNumber(const char*& text) {
    // The cap also keeps number * 10 from overflowing, and end.frame + 1 in Update.
    u64 number = 0;
    while (std::isdigit(u8(*text))) number = std::min<u64>(number * 10 + u64(*text++ - '0'), INT32_MAX);
    return u32(number);
}

// Parses "frame" or "frame:draw".
bool InitMark(const char*& text, JormCaptureMark* mark) {
    if (!std::isdigit(u8(*text))) return false;
    mark->frame = std::max(ParseNumber(text), 1u);
    mark->draw = *text == ':' ? ParseNumber(++text) : 0;
    return true;
}
}  // namespace

JormCaptureGroups::~JormCaptureGroups() {
    UlxFree(ranges);
}

UlxStatus JormCaptureGroups::Init(const char* text) {
    if (!text || !*text) return UlxStatus::Ok;
    // One more than the commas is enough, since each pass of InitGroup stores at most one range.
    const u32 items = u32(std::count(text, text + std::strlen(text), ',')) + 1;
    ranges = UlxCallocArray<JormCaptureRange>(items, UlxMemType::Any);
    if (!ranges) return UlxStatus::OutOfMemory;
    InitGroup(text);
    if (!HasRanges()) return UlxStatus::BadData;
    // Update runs only after a call, so a range from the start of frame 1 must be on before the
    // first one.
    if (StartsWithTheRun()) state = State::Capturing;
    return UlxStatus::Ok;
}

// Whatever is neither a range nor a comma ends the list.
void JormCaptureGroups::InitGroup(const char* text) {
    do {
        JormCaptureRange range;
        // This goes on to the loop's condition, which steps over the comma, so "3,,5" still gives
        // frames 3 and 5.
        if (!InitMark(text, &range.start)) continue;
        range.end = range.start;
        const bool hasEnd = *text != '-' || InitMark(++text, &range.end);
        if (hasEnd && CanAppend(range)) ranges[rangeCount++] = range;
    } while (*text++ == ',');
}

bool JormCaptureGroups::CanAppend(const JormCaptureRange& range) const {
    const auto& [start, end] = range;
    if (end.frame < start.frame || (end.frame == start.frame && end.draw && end.draw < start.draw))
        return false;
    if (!HasRanges()) return true;
    // An end with draw 0 takes in its whole frame: "5,5:3" loses its second item, while
    // "5:1-5:2,5:3" keeps both.
    const JormCaptureMark& before = ranges[rangeCount - 1].end;
    return start.frame > before.frame ||
           (start.frame == before.frame && before.draw && start.draw > before.draw);
}

bool JormCaptureGroups::StartsWithTheRun() const {
    return !HasRanges() || (current == 0 && ranges[0].start.frame == 1 && ranges[0].start.draw == 0);
}

JormCaptureGroups::State JormCaptureGroups::Update(bool isFrameDelim, bool isDrawDelim) {
    if (isFrameDelim) {
        ++frame;
        draws = 0;
    }
    if (isDrawDelim) ++draws;
    if (!HasRanges()) return state;
    // Only a range that hasn't begun may be skipped below; one being captured must reach the test
    // for its end, or that would go unreported.
    const bool waiting = state == State::Waiting || state == State::Ended;
    // A frame may end before the draw at which a range starts. What is left of that range begins with the
    // next frame.
    while (waiting && current < rangeCount && ranges[current].end.frame < frame) ++current;
    if (current == rangeCount) return state = State::Finished;

    const auto& [start, end] = ranges[current];
    if (waiting) {
        // For 20:5 this holds once four draws of frame 20 are made, so the calls that prepare the
        // fifth are recorded too.
        const bool starts =
            frame > start.frame || (frame == start.frame && (start.draw == 0 || start.draw == draws + 1));
        return state = starts ? State::Starting : State::Waiting;
    }
    // The first test also ends 20:5-20:9 when frame 20 has just seven draws.
    const bool ends = frame == end.frame + 1 || (frame == end.frame && end.draw && end.draw == draws);
    if (!ends) return state = State::Capturing;
    // From here on GetDescString names the following range, or nothing after the last.
    return state = ++current == rangeCount ? State::LastEnded : State::Ended;
}

void JormCaptureGroups::GetDescString(char* buffer, u32 size) const {
    if (!buffer || current == rangeCount) return;
    const auto append = [&](const char* format, auto... numbers) {
        const u32 length = u32(strnlen(buffer, size));
        UlxOsUtils::Snprintf(buffer + length, size - length, format, numbers...);
    };
    const auto& [start, end] = ranges[current];
    if (start.frame != end.frame) {
        append("_frames_%u", start.frame);
        if (start.draw) append("_draw_%u", start.draw);
        append("_to_%u", end.frame);
        if (end.draw) append("_draw_%u", end.draw);
        return;
    }
    append("_frame_%u", start.frame);
    // 20:5 gives "_frame_20_draw_5", and 20:5-20 gives "_frame_20_draws_5_to_end".
    if (start.draw == end.draw) {
        if (start.draw) append("_draw_%u", start.draw);
    } else if (!start.draw) {
        append("_draws_start_to_%u", end.draw);
    } else if (!end.draw) {
        append("_draws_%u_to_end", start.draw);
    } else {
        append("_draws_%u_to_%u", start.draw, end.draw);
    }
}
