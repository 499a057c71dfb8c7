/*
 * Plays timestamps, sync objects and fence descriptors of the pvn calls against a GPU whose
 * progress pvntest controls. Each SyncTest case starts with work that stays pending after Submit,
 * so it can check the state before, between and after steps that it triggers itself. Timestamps of
 * a context start at 1 and must rise with each submission; sync objects are made from them,
 * merged, copied or exported as descriptors. A misuse is followed by ExpectProblem with part of
 * its report. The last test does without the fixture and gives each thread its own device.
 */
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <thread>

#include "tests/harness/gputest.h"

class SyncTest : public GpuTest {
protected:
    // Under OnRequest a submission stays pending until pvntest::Run, so a test can check that
    // something is not done yet without racing the work. Tests that need another pace set it
    // themselves.
    void SetUp() override {
        GpuTest::SetUp();
        pvntest::SetPace(pvntest::Pace::OnRequest);
    }

    // The caller owns the result and must destroy it. A failed creation is recorded without ending
    // the test, and the null start value keeps garbage from being returned if nothing was written.
    pvn_syncobj* SyncOn(uint32_t id) {
        pvn_syncobj* sync = nullptr;
        EXPECT_EQ(0, pvn_syncobj_create(&sync, device, context, id));
        return sync;
    }

    // A zero timeout makes poll return at once, so this asks for the present state. Pass an open
    // descriptor, since poll also counts one that has an error to report.
    static bool Readable(int fd) {
        pollfd entry = {fd, POLLIN, 0};
        return poll(&entry, 1, 0) == 1;
    }
};

TEST_F(SyncTest, TimestampsRetireInOrder) {
    Submit(Store(0, 1));
    Submit(Store(0, 2));
    EXPECT_EQ(kPvnTimedOut, pvn_command_waittimestamp(device, context, 1, 1));
    // Finishes the first of the two submissions: the memory holds 1 and timestamp 1 is retired,
    // while 2 is still pending and Done() stays false.
    pvntest::Run(1);
    EXPECT_EQ(1u, *At(data));
    EXPECT_FALSE(Done());
    uint32_t retired;
    pvn_command_readtimestamp(device, context, kPvnTimestampRetired, &retired);
    EXPECT_EQ(1u, retired);
    // The main thread blocks in the wait below, so another one has to run the remaining work. It
    // doesn't matter which of them comes first.
    std::thread later([] { pvntest::Run(); });
    EXPECT_EQ(0, pvn_command_waittimestamp(device, context, 2, kPvnWaitForever));
    later.join();

    // Timestamp 2 is used up, so asking for it again must be refused, even though the earlier work
    // has finished.
    uint32_t again = 2;
    pvn_ibdesc buffer = Buffer(Store(0, 3));
    EXPECT_NE(0, pvn_command_issueib_sync(device, context, &buffer, 1, &again, 0, nullptr));
    ExpectProblem("submits timestamp 2 after 2");
}

// A wait that nothing can end is reported and fails.
TEST_F(SyncTest, EndlessWaits) {
    // Limits how long a wait that can't end may last, so the test gets an error instead of
    // hanging.
    pvntest::SetPatience(20);
    EXPECT_NE(0, pvn_command_waittimestamp(device, context, 1, kPvnWaitForever));
    ExpectProblem("never submitted timestamp 1");
    // Timestamp 1 now exists, but nobody calls Run under OnRequest. The same wait therefore fails
    // for another reason, with another message.
    Submit(Store(0, 1));
    EXPECT_NE(0, pvn_command_waittimestamp(device, context, 1, kPvnWaitForever));
    ExpectProblem("that nothing ends");
    // Work now runs when somebody waits for it. Done() is no such wait and still sees it pending;
    // the wait after it succeeds.
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    EXPECT_FALSE(Done());
    EXPECT_EQ(0, pvn_command_waittimestamp(device, context, 1, kPvnWaitForever));
}

TEST_F(SyncTest, MergedAndCloned) {
    Submit(Store(0, 1));
    Submit(Store(0, 2));
    pvn_syncobj *first = SyncOn(1), *second = SyncOn(2), *both, *clone;
    pvn_syncobj_merge(&both, first, second);
    pvn_syncobj_clone(&clone, first);
    // Only timestamp 1 retires. The clone opens although the object it was copied from is gone,
    // and the merged one still lacks timestamp 2.
    pvntest::Run(1);
    pvn_syncobj_destroy(first);
    EXPECT_EQ(0, pvn_syncobj_wait(clone, 0));
    EXPECT_EQ(kPvnTimedOut, pvn_syncobj_wait(both, 0));

    // The loop below holds the main thread until the waiter is inside the wait. Without it, the
    // object could be destroyed before the wait begins. A wait under way must survive the
    // destruction and end normally.
    std::thread waiter([&] { EXPECT_EQ(0, pvn_syncobj_wait(both, kPvnWaitForever)); });
    while (pvntest::Waiting() == 0) std::this_thread::yield();
    pvn_syncobj_destroy(both);
    pvntest::Run();
    waiter.join();

    pvn_syncobj_destroy(second);
    pvn_syncobj_destroy(clone);
    EXPECT_NE(0, pvn_syncobj_destroy(clone));
    ExpectProblem("destroyed already?");
}

// Submissions wait for fences of every origin; a fence exported from them opens when they are done.
TEST_F(SyncTest, SubmissionsWait) {
    pvntest::SetPace(pvntest::Pace::AtOnce);
    // A counter of zero isn't readable, which makes a closed fence. The duplicate shares the
    // counter, so the test can open the fence after handing native over; it closes the duplicate
    // and not native.
    int native = eventfd(0, 0);
    int opener = dup(native);
    pvn_syncsource* source;
    pvn_syncobj *fromFd, *manual;
    ASSERT_EQ(0, pvn_syncobj_create_from_fd(&fromFd, native, 0));
    pvn_syncsource_create(&source);
    ASSERT_EQ(0, pvn_syncobj_create_from_source(&manual, source));

    // The two fences take different routes: this one is inserted into the context ahead of the
    // submission, the manual one is passed along with it. Destroying the handle right afterwards
    // must not lift the wait.
    EXPECT_EQ(0, pvn_command_insertfence(device, context, fromFd));
    pvn_syncobj_destroy(fromFd);
    Submit(Store(0, 1), manual);
    pvn_syncobj* done = SyncOn(timestamp);
    int exported, fence;
    ASSERT_EQ(0, pvn_syncobj_dup_fd(done, &exported));
    ASSERT_EQ(0, pvn_device_3d_add_fence_event(device, timestamp, &fence));

    // One of two fences is open, so the store must still be held back, even at the pace AtOnce.
    pvn_syncobj_signal(manual);
    EXPECT_FALSE(Done() || Readable(exported));
    // Makes the counter readable and so opens the last fence. Nothing waits before the checks, so
    // the work and both exported descriptors must be done by then.
    eventfd_write(opener, 1);
    EXPECT_TRUE(Done() && Readable(exported) && Readable(fence));
    EXPECT_EQ(1u, *At(data));

    for (int fd : {opener, exported, fence}) close(fd);
    pvn_syncobj_destroy(done);
    pvn_syncobj_destroy(manual);
    pvn_syncsource_destroy(source);
}

TEST_F(SyncTest, LostDevice) {
    constexpr uint32_t kGuilty = 0x8253;
    Submit(Store(0, 1));
    pvn_syncobj* sync = SyncOn(timestamp);
    pvntest::LoseDevice(kGuilty);
    EXPECT_EQ(kPvnDeviceLost, Submit(Store(0, 2)));
    EXPECT_EQ(0u, *At(data));
    // The variable carries the context id in and the reset status out.
    uint32_t status = context;
    EXPECT_EQ(0, pvn_command_resetstatus(device, &status));
    EXPECT_EQ(kGuilty, status);
    // The lost work never stored its value, yet waits for its timestamp must return success, so
    // that nobody hangs on a dead device.
    EXPECT_EQ(0, pvn_syncobj_wait(sync, kPvnWaitForever));
    EXPECT_EQ(0, pvn_command_waittimestamp(device, context, timestamp, kPvnWaitForever));
    pvn_syncobj_destroy(sync);

    // The variable first holds the new context's id. Asked about after its destruction, that
    // context must give 0, not the loss code.
    status = pvn_context_create(device, 2, 0);
    pvn_context_destroy(device, status);
    pvn_command_resetstatus(device, &status);
    EXPECT_EQ(0u, status);
}

TEST(SyncThreadsTest, ContextsWorkSideBySide) {
    auto work = [] {
        uint32_t device = pvn_device_open(1, 0);
        uint32_t context = pvn_context_create(device, 2, 0);
        for (uint32_t id = 1; id <= 200; ++id) {
            pvn_memdesc memory;
            // A failed ASSERT leaves just this lambda; the other threads go on.
            ASSERT_EQ(0, pvn_memory_alloc_pure(16, 0, &memory));
            auto* words = reinterpret_cast<uint32_t*>(memory.hostptr);
            // The 16 bytes hold both the command and its target. The packet takes the low and high
            // half of an address and a value, and the address, 12 bytes in, is that of words[3],
            // the value itself.
            words[0] = Pm4Packet(Pm4Op::MemWrite, 3);
            words[1] = memory.gpuaddr + 12;
            words[2] = memory.gpuaddr >> 32;
            words[3] = id;
            pvn_ibdesc buffer = {.gpuaddr = memory.gpuaddr, .sizedwords = 4};
            pvn_syncobj* sync;
            ASSERT_EQ(0, pvn_command_issueib_sync(device, context, &buffer, 1, &id, 0, nullptr));
            ASSERT_EQ(0, pvn_syncobj_create(&sync, device, context, id));
            ASSERT_EQ(0, pvn_syncobj_wait(sync, kPvnWaitForever));
            pvn_syncobj_destroy(sync);
            // Hands the memory over to be freed once the timestamp retires, so there is no free
            // call here. The check for live memory after the joins relies on it.
            pvn_command_freememontimestamp_pure(device, context, &memory, id, kPvnTimestampRetired);
        }
        pvn_context_destroy(device, context);
        pvn_device_close(device);
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back(work);
    for (std::thread& thread : threads) thread.join();
    EXPECT_TRUE(pvntest::LiveMemory().empty());
}
