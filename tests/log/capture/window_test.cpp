#include <gtest/gtest.h>

#include <string>

#include "log/capture/jormcapturegroups.h"

namespace {

// Runs 12 frames of 9 draws, and tells for each range its name and its first and last call: "2:3" is a draw,
// "2:end" the call that ends the frame.
std::string RangesOf(const char* text) {
    using State = JormCaptureGroups::State;
    JormCaptureGroups window;
    if (window.Init(text) != UlxStatus::Ok) return "refused";
    std::string ranges;
    bool starting = window.StartsWithTheRun();
    for (int frame = 1; frame <= 12; ++frame) {
        for (int draw = 1; draw <= 10; ++draw) {
            const bool endsFrame = draw == 10;
            const std::string call = std::to_string(frame) + ":" + (endsFrame ? "end" : std::to_string(draw));
            char name[64] = "";
            window.GetDescString(name, sizeof(name));
            if (starting) ranges += name + ("(" + call);
            State state = window.Update(endsFrame, !endsFrame);
            if (state == State::Ended || state == State::LastEnded) {
                ranges += " " + call + ")";
                state = window.Update(false, false);
            }
            starting = state == State::Starting;
        }
    }
    return ranges;
}

TEST(CaptureWindow, RangesCoverTheirCalls) {
    const std::pair<const char*, const char*> cases[] = {
        {"", "(1:1"},
        {"0", "_frame_1(1:1 1:end)"},
        {"5", "_frame_5(5:1 5:end)"},
        {"2-4", "_frames_2_to_4(2:1 4:end)"},
        {"2:3", "_frame_2_draw_3(2:3 2:3)"},
        {"2:3-2:7", "_frame_2_draws_3_to_7(2:3 2:7)"},
        {"2-2:7", "_frame_2_draws_start_to_7(2:1 2:7)"},
        {"2:3-2", "_frame_2_draws_3_to_end(2:3 2:end)"},
        {"2:4-11:8", "_frames_2_draw_4_to_11_draw_8(2:4 11:8)"},
        {"2-3:50", "_frames_2_to_3_draw_50(2:1 3:end)"},
        {"2:1,2:2,3", "_frame_2_draw_1(2:1 2:1)_frame_2_draw_2(2:2 2:2)_frame_3(3:1 3:end)"},
        {",3,,7,", "_frame_3(3:1 3:end)_frame_7(7:1 7:end)"},
        // The frames have no draw 50.
        {"2:50,2:60,3", "_frame_3(3:1 3:end)"},
        {"2:50-3,5", "_frames_2_draw_50_to_3(3:1 3:end)_frame_5(5:1 5:end)"},
        {"2:1-2:50,2:60,4:50", "_frame_2_draws_1_to_50(2:1 2:end)"},
        // What overlaps or runs backwards is dropped, and what can't be parsed ends the list.
        {"3,1,3:2,5-4,6:5-6:4,7-,9", "_frame_3(3:1 3:end)_frame_9(9:1 9:end)"},
        {"3,x,7", "_frame_3(3:1 3:end)"},
        {"3;7", "_frame_3(3:1 3:end)"},
        {"4294967298", ""},
        {"5-3", "refused"},
        {" 3", "refused"},
    };
    for (const auto& [text, ranges] : cases) EXPECT_EQ(RangesOf(text), ranges) << text;
}

}  // namespace
