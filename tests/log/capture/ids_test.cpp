/*
 * Tests the containers in which the capture log keeps handles and names: a table that numbers
 * handles, a sorted list with an info for each handle, and a paged hash table of names. Heap
 * counts and a forced allocation failure show that nothing leaks and that a failure leaves no
 * trace.
 */
#include <gtest/gtest.h>

#include <set>
#include <vector>

#include "log/capture/ulxlogids.h"
#include "tests/harness/allocations.h"

namespace {

void* Handle(uintptr_t value) {
    return reinterpret_cast<void*>(value);
}

std::vector<u32> Names(UlxLogIdPages& table) {
    std::vector<u32> names;
    for (u32 name : table) names.push_back(name);
    return names;
}

TEST(IdTable, IdsFollowTheFirstAppearanceAndStay) {
    UlxLogIdTable table;
    EXPECT_EQ(table.GetId(nullptr), 0u);
    // Descending, with the top bit set, and past two growths.
    for (int round = 0; round < 2; ++round) {
        // Odd numbers give handles near the top of the address space, even ones small handles: 2
        // gives 998, which is looked up below. The second round must find the same ids again.
        for (u32 i = 1; i <= 100; ++i) EXPECT_EQ(table.GetId(Handle(i % 2 ? ~uintptr_t(i) : 1000 - i)), i);
    }
    EXPECT_EQ(table.GetObject(2), Handle(998));
    EXPECT_EQ(table.GetObject(101), nullptr);
}

TEST(IdTable, AHandleWithoutRoomUsesUpNoId) {
    UlxLogIdTable table;
    FailHeapAllocation(1);
    EXPECT_EQ(table.GetId(Handle(8)), kUlxLogNoId);
    EXPECT_FALSE(table.HasEntry(Handle(8)));
    EXPECT_EQ(table.GetId(Handle(4)), 1u);
}

TEST(IdList, KeepsHandlesSortedAndOwnsTheirInfos) {
    const std::size_t before = LiveHeapAllocations();
    {
        UlxLogIdList<u32> list;
        for (u32 handle : {30, 10, 20, 40}) *list.ForceGetInfo(Handle(handle)) = handle + 1;
        // The handles are sorted as 10, 20, 30, 40, so 20 has index 1, and asking for it again
        // adds nothing.
        EXPECT_EQ(list.CreateId(Handle(20)), 1);
        list.DeleteId(Handle(25));
        list.DeleteId(Handle(30));
        std::vector<u32> infos;
        for (auto [handle, info] : list) infos.push_back(*info);
        EXPECT_EQ(infos, (std::vector<u32>{11, 21, 41}));
        EXPECT_EQ(list.GetInfo(Handle(30)), nullptr);
        EXPECT_EQ(list.GetInfoWithIndex(3), nullptr);
    }
    EXPECT_EQ(LiveHeapAllocations(), before);
}

TEST(IdHashTable, IteratesThePageUsedLastFirst) {
    UlxLogIdHashTable<UlxLogNoInfo> table;
    // 3 and 5 share a page, and 5 was used last, so that page comes first with its newest name in
    // front. kUlxLogNoId isn't stored.
    for (u32 name : {3u, 700u, kUlxLogNoId, 5u}) table.CreateId(name);
    EXPECT_EQ(Names(table), (std::vector<u32>{5, 3, 700}));
    EXPECT_FALSE(table.HasId(512));
    // Even the failed lookup of 512 counts as a use of its page, which is also the page of 700.
    EXPECT_EQ(Names(table), (std::vector<u32>{700, 5, 3}));
}

TEST(IdHashTable, NamesMayBeLookedUpAndDeletedDuringAnIteration) {
    const std::size_t before = LiveHeapAllocations();
    {
        const std::multiset<u32> names = {0, 511, 512, 1024, 1025, 5000, 0xFFFFFFFE};
        UlxLogIdHashTable<u32> table;
        for (u32 name : names) *table.ForceGetInfo(name) = ~name;
        std::multiset<u32> seen;
        for (u32 name : table) {
            seen.insert(name);
            EXPECT_EQ(*table.GetInfo(name), ~name);
            // This lookup uses another page in the middle of the loop and so may reorder the
            // pages. The multiset would show a name that is visited twice.
            EXPECT_TRUE(table.HasId(0));
            if (name != 0) table.DeleteId(name);
        }
        EXPECT_EQ(seen, names);
        EXPECT_EQ(Names(table), std::vector<u32>{0});
    }
    EXPECT_EQ(LiveHeapAllocations(), before);
}

}  // namespace
