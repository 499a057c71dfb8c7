/*
 * Tests the driver's memory calls: allocation and its options, bounds, frees at once or at a
 * timestamp, and buffers shared by descriptor. Misuse has to give both an error code and a
 * reported problem. What goes into the fixture's `owned` list is left to the fixture; other memory
 * is freed by the test itself, since a leak fails the process at exit.
 */
#include <unistd.h>

#include <cstdlib>

#include "tests/harness/gputest.h"

class MemoryTest : public GpuTest {};

TEST_F(MemoryTest, AddressesAndContents) {
    pvn_memdesc memory;
    // The flag holds the alignment's exponent: 2^16 is the 0x10000 checked below.
    ASSERT_EQ(0, pvn_memory_alloc_pure(100, 16 << kPvnAlignShift, &memory));
    EXPECT_GT(memory.gpuaddr, uint64_t(1) << 32);
    EXPECT_LT(memory.gpuaddr, uint64_t(1) << 49);
    EXPECT_EQ(0u, memory.gpuaddr % 0x10000);
    EXPECT_NE(0u, *At(memory));
    pvn_memory_set_metainfo(&memory, 0, "GLTexture", 64);
    EXPECT_EQ("GLTexture", pvntest::LiveMemory().back().text);
    EXPECT_EQ(0, pvn_memory_free_pure(&memory));

    pvntest::ZeroNewMemory(true);
    EXPECT_EQ(0u, *At(Allocate(100)));

    // Counts from here: the first allocation succeeds, the second fails and the third succeeds
    // again.
    pvntest::FailAllocation(2);
    Allocate(1);
    EXPECT_EQ(kPvnNoMemory, pvn_memory_alloc_pure(1, 0, &memory));
    Allocate(1);
}

TEST_F(MemoryTest, MisuseIsReported) {
    pvn_memdesc memory;
    pvn_memory_alloc_pure(100, 0, &memory);
    uint32_t word;
    EXPECT_NE(0, pvn_memory_read(&memory, &word, 98, 4));
    ExpectProblem("bytes 98 to 102");
    EXPECT_EQ(0, pvn_memory_free_pure(&memory));
    EXPECT_NE(0, pvn_memory_free_pure(&memory));
    ExpectProblem("freed already?");
}

// The memory stays until its timestamp retires, also when that has yet to be submitted.
TEST_F(MemoryTest, LateFrees) {
    pvntest::SetPace(pvntest::Pace::OnRequest);
    pvn_memdesc memory;
    pvn_memory_alloc_pure(64, 0, &memory);
    // The driver gets a copy that is wiped after the call, so it can't lean on the caller's
    // record. Timestamp 2 is that of the second submission below, which still writes to the
    // memory.
    pvn_memdesc record = memory;
    EXPECT_EQ(0, pvn_command_freememontimestamp_pure(device, context, &record, 2, kPvnTimestampRetired));
    record = {};
    EXPECT_NE(0, pvn_memory_free_pure(&memory));
    ExpectProblem("already given up");

    Submit(Store(0, 1));
    Submit(Packet(Pm4Op::MemWrite, {uint32_t(memory.gpuaddr), uint32_t(memory.gpuaddr >> 32), 1}));
    pvntest::Run();
    EXPECT_EQ(std::vector<std::string>(), pvntest::TakeProblems());
    EXPECT_NE(0, pvn_memory_free_pure(&memory));
    ExpectProblem("freed already?");
}

TEST_F(MemoryTest, SharedThroughDescriptors) {
    int fd;
    ASSERT_EQ(0, pvn_shared_memory_alloc(8192, 4096, 0x400000, 0, &fd));
    pvn_memdesc one, two;
    // A size of 0 maps all 8192 bytes, and 8193 is refused.
    ASSERT_EQ(0, pvn_memory_map_ext_fd_pure(fd, nullptr, 0, 0, 3, &one, 0));
    ASSERT_EQ(0, pvn_memory_map_ext_fd_pure(fd, nullptr, 4096, 0, 3, &two, 0));
    EXPECT_NE(0, pvn_memory_map_ext_fd_pure(fd, nullptr, 8193, 0, 3, &two, 0));
    // The mappings outlast the descriptor.
    close(fd);
    EXPECT_EQ(8192u, one.size);
    EXPECT_NE(one.gpuaddr, two.gpuaddr);
    void* cpu;
    ASSERT_EQ(0, pvn_memory_mmap(&two, 0, 4096, 0, &cpu));
    *At(one) = 1234;
    EXPECT_EQ(1234u, *static_cast<uint32_t*>(cpu));
    owned.insert(owned.end(), {one, two});
}

// What a process leaves behind makes it fail, but not what it inherited.
TEST(MemoryDeathTest, LeaksFailTheProcess) {
    // The child processes of EXPECT_EXIT inherit this allocation. The second child overwrites just
    // its own copy of `memory`, so the parent can still free the 64 bytes.
    pvn_memdesc memory;
    pvn_memory_alloc_pure(64, 0, &memory);
    EXPECT_EXIT(std::exit(0), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(
        {
            pvn_memory_alloc_pure(77, 0, &memory);
            std::exit(0);
        },
        testing::ExitedWithCode(1), "1 GPU allocations, 77 bytes, never freed");
    pvn_memory_free_pure(&memory);
}
