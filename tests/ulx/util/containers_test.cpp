/*
 * Checks the linked list against a std::vector that gets the same changes, and the bit fields
 * against counts worked out by hand. Content is the common check of the list tests: it returns the
 * elements in order after comparing both directions of the links with each other and with the
 * count. Further tests cover the reuse of nodes, a refused allocation and what sorting does with
 * equal elements.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "tests/harness/allocations.h"
#include "ulx/util/ulxbitfield.h"
#include "ulx/util/ulxlinkedlist.h"

static std::vector<u32> Content(const UlxList<u32>& list) {
    std::vector<u32> content, backwards;
    for (u32 value : list) content.push_back(value);
    // Follows the prev links from the tail and inserts at the front, so a wrong back link makes
    // the two vectors differ.
    for (UlxListNode* node = list.tail; node; node = node->prev)
        backwards.insert(backwards.begin(), list.Get(node));
    EXPECT_EQ(content, backwards);
    EXPECT_EQ(content.size(), list.count);
    return content;
}

// Random inserts and removals against a vector, over several node blocks.
TEST(LinkedList, KeepsItsOrderAndLinks) {
    UlxList<u32> list;
    std::vector<u32> expected;
    std::mt19937 random(7);
    for (u32 i = 0; i < 3000; ++i) {
        // The trend turns every 500 steps: three in four steps insert while growing and one in
        // four while shrinking, so blocks fill up and empty again.
        bool growing = i / 500 % 2 == 0;
        if (expected.empty() || random() % 4 < (growing ? 3u : 1u)) {
            u32 at = random() % (expected.size() + 1);
            // A null node means insertion at the head. Finding the neighbour by value works
            // because each i is inserted at most once.
            UlxListNode* after = at ? list.Find(expected[at - 1]) : nullptr;
            list.InsertEntryAfterNode(after, reinterpret_cast<void*>(i));
            expected.insert(expected.begin() + at, i);
        } else {
            u32 at = random() % expected.size();
            EXPECT_TRUE(list.Remove(expected[at]));
            expected.erase(expected.begin() + at);
        }
    }
    EXPECT_EQ(expected, Content(list));
    EXPECT_FALSE(list.Remove(5000));

    for (u32 value : list) {
        // Removes the element the loop stands on, so the iterator must not need that node to go
        // on.
        if (value % 2) list.Remove(value);
    }
    std::erase_if(expected, [](u32 value) { return value % 2; });
    EXPECT_EQ(expected, Content(list));
}

TEST(LinkedList, NodesOfABlockAreUsedAgain) {
    UlxList<u32> list;
    UlxListNode* first = list.Append(1);
    list.TakeLast();
    EXPECT_EQ(first, list.Append(2));
    // With the element appended above these 31 make 32, which fills the first block.
    for (u32 i = 1; i < 32; ++i) list.Append(i);

    FailHeapAllocation(1);  // of a second block
    EXPECT_EQ(nullptr, list.Append(32));
    EXPECT_EQ(32u, list.count);
    // The refusal covered one allocation, and the failed call left the list usable.
    EXPECT_TRUE(list.Append(32));
    list.Clear();
    EXPECT_EQ(0u, list.count);
    EXPECT_EQ(nullptr, list.head);
    EXPECT_EQ(nullptr, list.tail);
}

TEST(LinkedList, SortTellsEqualElementsApartByTheComparison) {
    for (u32 count : {0u, 1u, 2u, 7u, 100u}) {
        UlxList<u32> list;
        std::vector<u32> expected;
        std::mt19937 random(count);
        for (u32 i = 0; i < count; ++i) {
            // The thousands are the sort key and the rest is the place in the input: 3004 has key
            // 3 and was appended fifth.
            expected.push_back(random() % 10 * 1000 + i);
            list.Append(expected.back());
        }
        // Being true for equal keys, this keeps 3001 before 3004, so the result is plain ascending
        // order.
        auto byThousands = [](u32 left, u32 right) { return left / 1000 <= right / 1000; };
        list.Sort(byThousands);
        std::sort(expected.begin(), expected.end());
        EXPECT_EQ(expected, Content(list));

        list.Sort([](u32 left, u32 right) { return left / 1000 < right / 1000; });  // turns equal ones round
        std::sort(expected.begin(), expected.end(),
                  [](u32 a, u32 b) { return a / 1000 != b / 1000 ? a / 1000 < b / 1000 : a > b; });
        EXPECT_EQ(expected, Content(list));
    }
}

TEST(BitField, FindsItsEnds) {
    UlxBitField96 units;
    EXPECT_FALSE(units.AnyBitSet());
    // An empty field gives the same answer as one with bit 0 set, so AnyBitSet has to tell them
    // apart. The one-based highest bit has no such overlap.
    EXPECT_EQ(0u, units.LowestBitSet());
    EXPECT_EQ(0u, units.HighestBitSetOneBased());
    // The bits at the borders of the 32-bit words: both ends of the first, the start of the second
    // and the end of the third.
    for (u32 bit : {0u, 31u, 32u, 95u}) {
        UlxBitField96 one;
        one.SetBit(bit);
        EXPECT_TRUE(one.IsBitSet(bit) && one.AnyBitSet());
        EXPECT_EQ(bit, one.LowestBitSet());
        EXPECT_EQ(bit + 1, one.HighestBitSetOneBased());
        units.SetBitsMask(one);
    }
    EXPECT_EQ(4u, units.SetBitsCount());
    EXPECT_EQ(0u, units.LowestBitSet());
    EXPECT_EQ(96u, units.HighestBitSetOneBased());
}

TEST(BitField, DifferentWidthsShareTheirCommonWords) {
    UlxBitField96 wide;
    wide.InvertAllBits();
    UlxBitField32 narrow;
    narrow.SetBit(4);
    wide.ResetBitsMask(narrow);
    EXPECT_EQ(95u, wide.SetBitsCount());
    wide.SetBitsMask(narrow);
    EXPECT_EQ(96u, wide.SetBitsCount());
    // Words that the narrow field lacks stay as they are: one bit of the first word and 64 of the
    // others make 65.
    wide.AndBitMasks(wide, narrow);
    EXPECT_EQ(65u, wide.SetBitsCount());
    wide.ResetAllBits();
    EXPECT_FALSE(wide.AnyBitSet());
}
