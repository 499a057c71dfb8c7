/*
 * Checks the clamping of rectangles, the merging of rectangles into a short list, and the
 * bookkeeping of what each swap buffer has missed. The last builds on the list: a damage list
 * either holds rectangles or stands for the whole surface, and the tests compare both forms
 * through Content.
 */
#include <gtest/gtest.h>

#include <vector>

#include "ulx/util/ulxpreserverects.h"
#include "ulx/util/ulxrect.h"

using Merge = UlxMergedRectList::Merge;
using Rects = std::vector<UlxRect>;

std::ostream& operator<<(std::ostream& out, const UlxRect& rect) {
    return out << rect.left << ' ' << rect.top << ' ' << rect.right << ' ' << rect.bottom;
}

// An impossible rectangle stands for the whole surface, so both forms of a list can be compared as
// plain vectors.
static const Rects kWhole = {{-1, -1, -1, -1}};

static Rects Content(const UlxMergedRectList& list) {
    return list.IsWholeSurface() ? kWhole : Rects(list.rects, list.rects + list.count);
}

TEST(Rect, ClampStaysInsideTheSurface) {
    struct Case {
        UlxRect rect;
        i32 width;
        UlxRect result;
    };
    // What lies outside the surface, merely touches its edge or runs backwards becomes the empty
    // rectangle of zeros. The extreme values show that clamping doesn't overflow.
    for (const Case& c : {Case{{-5, -5, 10, 10}, 8, {0, 0, 8, 8}},
                          {{1, 2, 3, 4}, 8, {1, 2, 3, 4}},
                          {{9, 0, 12, 4}, 8, {}},
                          {{-4, 0, 0, 4}, 8, {}},
                          {{4, 4, 2, 6}, 8, {}},
                          {{0, 0, 4, 4}, 0, {}},
                          {{INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX}, 8, {0, 0, 8, 8}}}) {
        UlxRect rect = c.rect;
        UlxClampRect(&rect, c.width, 8);
        EXPECT_EQ(c.result, rect);
    }
}

// On a surface of 100 by 100, in a list of three.
TEST(MergedRectList, MergesWhatItsKindAllows) {
    struct Case {
        const char* name;
        Merge merge;
        Rects added, result;
    };
    // Order matters, since a new rectangle is held against those already listed. In "chain" the
    // third one joins the first to 0-25, which overlaps the second and grows to 0-30. Touching
    // edges don't count as overlap. An empty rectangle, full coverage or a fourth entry turns the
    // list into the whole surface.
    const Case cases[] = {
        {"contained",
         Merge::Contained,
         {{0, 0, 10, 10}, {2, 2, 5, 5}, {5, 5, 20, 20}},
         {{0, 0, 10, 10}, {5, 5, 20, 20}}},
        {"containing", Merge::Contained, {{2, 2, 5, 5}, {6, 6, 9, 9}, {0, 0, 10, 10}}, {{0, 0, 10, 10}}},
        {"equal", Merge::Contained, {{2, 2, 5, 5}, {2, 2, 5, 5}}, {{2, 2, 5, 5}}},
        {"overlapping",
         Merge::Overlapping,
         {{0, 0, 10, 10}, {5, 5, 20, 20}, {50, 50, 60, 60}},
         {{0, 0, 20, 20}, {50, 50, 60, 60}}},
        {"chain", Merge::Overlapping, {{0, 0, 10, 10}, {20, 0, 30, 10}, {5, 0, 25, 10}}, {{0, 0, 30, 10}}},
        {"whole by merging", Merge::Overlapping, {{0, 0, 60, 100}, {50, 0, 100, 100}}, kWhole},
        {"whole", Merge::Contained, {{0, 0, 100, 100}, {1, 1, 2, 2}}, kWhole},
        {"no width", Merge::Contained, {{3, 3, 3, 9}}, kWhole},
        {"touching",
         Merge::Overlapping,
         {{0, 0, 10, 10}, {10, 0, 20, 10}},
         {{0, 0, 10, 10}, {10, 0, 20, 10}}},
        {"too many", Merge::Contained, {{0, 0, 1, 1}, {2, 0, 3, 1}, {4, 0, 5, 1}, {6, 0, 7, 1}}, kWhole},
    };
    for (const Case& c : cases) {
        UlxMergedRectList* list = UlxMergedRectList::Create(3, c.merge);
        ASSERT_TRUE(list);
        list->width = list->height = 100;
        for (const UlxRect& rect : c.added) list->AddRect(rect);
        EXPECT_EQ(c.result, Content(*list)) << c.name;
        list->Destroy();
    }
    EXPECT_EQ(nullptr, UlxMergedRectList::Create(0, Merge::Contained));
}

// Three buffers take turns, and each frame renders its own square: a buffer that comes round again lacks the
// squares of the two frames between.
TEST(PreserveRects, BufferLacksWhatOthersGot) {
    UlxSwapBuffer buffers[3] = {};
    for (UlxSwapBuffer& buffer : buffers) buffer = {&buffer, 0, 16, 100, 50, true};
    // The squares are 4 wide and 5 apart, so they neither overlap nor touch and stay separate
    // entries.
    auto square = [](i32 frame) { return UlxRect{frame * 5, 0, frame * 5 + 4, 4}; };

    UlxPreserveRectManager* manager = UlxPreserveRectManager::Create(8);
    ASSERT_TRUE(manager);
    manager->PrepareToRenderCurrentFrame(buffers[0], nullptr);
    EXPECT_EQ(Rects{}, Content(manager->CurrentDamage()));
    for (i32 frame = 1; frame < 8; ++frame) {
        manager->PrepareToRenderCurrentFrame(buffers[frame % 3], &buffers[(frame - 1) % 3]);
        // Frame 4 draws into buffer 1, last used in frame 1, and so lacks squares 2 and 3. In
        // frames 1 and 2 the buffer is new and lacks everything.
        Rects missed = frame < 3 ? kWhole : Rects{square(frame - 2), square(frame - 1)};
        EXPECT_EQ(missed, Content(manager->CurrentDamage())) << frame;
        manager->RemoveRectFromCurrentFrame({0, 0, 50, 100});  // copied from the buffer before
        manager->AddCurrentRenderRect(square(frame), false);
    }
    EXPECT_EQ(50, manager->CurrentDamage().width);
    manager->Destroy();
}
