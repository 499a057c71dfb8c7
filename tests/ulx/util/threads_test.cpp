/*
 * Checks the locks, events, thread slots and sockets with real threads. Where the order of two
 * threads matters, semaphores or joins force it, so the results don't depend on timing. Short
 * timeouts are used where nothing is expected to arrive.
 */
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>
#include <vector>

#include "tests/harness/sleeps.h"
#include "ulx/util/ulxsocket.h"
#include "ulx/util/ulxthreadmanager.h"
#include "ulx/util/ulxthreads.h"

// The threads are joined before the return, so the work may refer to local variables of the
// caller.
static void RunThreads(int count, const std::function<void()>& work) {
    std::vector<std::thread> threads;
    for (int i = 0; i < count; ++i) threads.emplace_back(work);
    for (std::thread& thread : threads) thread.join();
}

TEST(Mutex, IsRecursiveAndExcludesOthers) {
    UlxMutex* mutex = UlxMutex::Create(UlxMutexLevel::Object);
    ASSERT_TRUE(mutex);
    int counter = 0;
    RunThreads(4, [&] {
        for (int i = 0; i < 1000; ++i) {
            UlxMutexLock outer(mutex);
            // Taking the mutex a second time in the same thread would hang if it weren't
            // recursive. The plain counter reaches 4 * 1000 only if the threads exclude each
            // other.
            UlxMutexLock inner(mutex);
            ++counter;
        }
    });
    EXPECT_EQ(4000, counter);
    mutex->Lock();
    mutex->Unlock();
    mutex->Unlock();  // one too many
    EXPECT_FALSE(mutex->IsHeldByCaller());
    mutex->Destroy();
}

TEST(Mutex, AnUnlockWithoutItsLockKeepsNobodyWaiting) {
    UlxMutex mutex(UlxMutexLevel::Object, true);
    mutex.Unlock();
    const long before = SleepsOfThread();
    // An unlock that had no lock must not upset the count of skipped locks, or this wait would go
    // on sleeping for a lock that never ends.
    mutex.WaitForSkippedLocks();
    EXPECT_LT(SleepsOfThread() - before, 100);
}

// A thread that skipped its lock releases nothing, though another one took the mutex meanwhile.
TEST(Mutex, UnlockOfASkippedLockLeavesTheOwnersAlone) {
    UlxMutex mutex(UlxMutexLevel::Object, true);
    mutex.IncContentionCount();
    // With one party counted the lock is skipped, so the caller doesn't hold the mutex. From the
    // second party on, locks are real.
    mutex.Lock();
    EXPECT_FALSE(mutex.IsHeldByCaller());
    mutex.IncContentionCount();

    UlxSemaphore locked, unlocked;
    EXPECT_EQ(locked.Init(), UlxStatus::Ok);
    EXPECT_EQ(unlocked.Init(), UlxStatus::Ok);
    std::thread other([&] {
        mutex.Lock();
        locked.Unlock();
        unlocked.Wait();
        EXPECT_TRUE(mutex.IsHeldByCaller());
        mutex.Unlock();
    });
    locked.Wait();
    // This unlock belongs to the skipped lock above. The other thread owns the mutex by now and
    // waits on the semaphore, so it can check afterwards that it still does.
    mutex.Unlock();
    unlocked.Unlock();
    other.join();
    UlxMutexLock free(&mutex);
    EXPECT_TRUE(mutex.IsHeldByCaller());

    // Parties that leave don't turn the locks of its owner into skipped ones.
    mutex.DecContentionCount();
    // One party is left, but the mutex is really held. If this lock were skipped and its unlock
    // weren't, the unlock would release the outer hold.
    mutex.Lock();
    mutex.Unlock();
    EXPECT_TRUE(mutex.IsHeldByCaller());
}

TEST(Event, EachSignalLetsOneWaitPass) {
    UlxEvent* event = UlxEvent::Create("test");
    ASSERT_TRUE(event);
    // Signals are counted: two let the next two waits pass, and the third times out. Reset throws
    // away what is pending.
    event->Signal();
    event->Signal();
    event->MutexLock();
    EXPECT_EQ(UlxStatus::Ok, event->Wait());
    EXPECT_EQ(UlxStatus::Ok, event->WaitWithTimeout(0));
    EXPECT_EQ(UlxStatus::TimedOut, event->WaitWithTimeout(10));
    event->Signal();
    event->Reset();
    EXPECT_EQ(UlxStatus::TimedOut, event->WaitWithTimeout(0));

    // The signal may come before or after the wait begins; since it is counted, it isn't lost
    // either way.
    std::thread signaller([&] { event->Signal(); });
    EXPECT_EQ(UlxStatus::Ok, event->Wait());
    event->MutexUnlock();
    signaller.join();
    event->Destroy();
}

TEST(Semaphore, CountsAndTimesOut) {
    UlxSemaphore semaphore;
    semaphore.Wait();  // not initialised: doesn't wait
    // Failed tells a semaphore that was not initialised from one that timed out.
    EXPECT_EQ(UlxStatus::Failed, semaphore.WaitWithTimeout(0));
    ASSERT_EQ(UlxStatus::Ok, semaphore.Init());
    semaphore.Unlock();
    semaphore.Unlock();
    semaphore.Wait();
    EXPECT_EQ(UlxStatus::Ok, semaphore.WaitWithTimeout(1000));
    EXPECT_EQ(UlxStatus::TimedOut, semaphore.WaitWithTimeout(10));
}

TEST(ThreadPointer, EndsWithItsThreadUnlessItIsGoneBefore) {
    static int s_ended;
    for (bool goneBefore : {false, true}) {
        s_ended = 0;
        auto pointer =
            std::make_unique<UlxThreadPointer<int>>([](void* ended) { ++*static_cast<int*>(ended); });
        // The callback runs as the thread ends, and join returns after that, so the count can be
        // read at once. Delete inside the thread removes the pointer first, and the callback stays
        // away.
        std::thread([&] {
            EXPECT_EQ(nullptr, pointer->Get());
            pointer->Set(&s_ended);
            EXPECT_EQ(&s_ended, pointer->Get());
            if (goneBefore) pointer->Delete();
        }).join();
        EXPECT_EQ(!goneBefore, s_ended);
        if (!goneBefore) pointer->Delete();
    }
}

TEST(ThreadManager, SlotsAreReusedAfterTheirWork) {
    auto work = [](void* argument) { ++*static_cast<std::atomic<int>*>(argument); };
    std::atomic<int> done = 0;
    UlxThreadManager none;
    EXPECT_EQ(-1, none.StartThread(work, &done));

    using Status = UlxThreadManager::Status;
    UlxThreadManager* manager = UlxThreadManager::Create(2);
    ASSERT_TRUE(manager);
    for (int round = 1; round <= 50; ++round) {
        EXPECT_EQ(0, manager->StartThread(work, &done));
        EXPECT_EQ(1, manager->StartThread(work, &done));
        // Both slots are taken until WaitThread frees them, even if their work is already done.
        // The refused call runs nothing, so the count grows by 2 in a round.
        EXPECT_EQ(-1, manager->StartThread(work, &done));
        manager->WaitThread(1);
        manager->WaitThread(0);
        EXPECT_EQ(2 * round, done);
        EXPECT_EQ(Status::Idle, manager->GetThreadStatus(0));
    }
    manager->StartThread(work, &done);  // destroying the manager waits for it
    manager->Destroy();
    // 50 rounds of two and the last single thread make 101.
    EXPECT_EQ(101, done);
}

TEST(Socket, MovesAllBytesOrThoseThatItCan) {
    UlxSocket* server = UlxSocket::Create();
    ASSERT_TRUE(server);
    // The process number spreads the ports over 20000 to 39999, so test runs side by side seldom
    // meet. A port in use is passed over by the loop below.
    u16 port = u16(20000 + getpid() % 20000);
    while (server->Bind(port) != UlxStatus::Ok) ++port;
    ASSERT_EQ(UlxStatus::Ok, server->Listen());
    // Accept doesn't wait: without a caller it returns null.
    EXPECT_EQ(nullptr, server->Accept());

    int client = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    ASSERT_EQ(0, connect(client, reinterpret_cast<sockaddr*>(&address), sizeof(address)));
    UlxSocket* connection = server->Accept();
    ASSERT_TRUE(connection);

    std::vector<char> sent(3000000, 'x'), got(sent.size());
    // With false, Read returns what is there, here 0 bytes, and having nothing to read is no
    // error, with or without a timeout.
    EXPECT_EQ(0, connection->Read(got.data(), 10, false));
    EXPECT_EQ(UlxStatus::Ok, connection->SetReceiveTimeout(10));
    EXPECT_EQ(0, connection->Read(got.data(), 10, false));
    // The peer sends everything before it reads, so the main thread has to read first and write
    // second. It reuses the buffer it sent from, which may be looked at only after the join.
    std::thread peer([&] {
        for (std::size_t at = 0; at < sent.size();)
            at += std::size_t(write(client, &sent[at], sent.size() - at));
        for (std::size_t at = 0; at < sent.size();)
            at += std::size_t(read(client, &sent[at], sent.size() - at));
        close(client);
    });
    EXPECT_EQ(i32(got.size()), connection->Read(got.data(), u32(got.size()), true));
    EXPECT_EQ('x', got.back());
    got.assign(got.size(), 'y');
    EXPECT_EQ(i32(got.size()), connection->Write(got.data(), u32(got.size()), true));
    // The peer closes after its last byte, so a read that must be complete can't be and gives -1.
    EXPECT_EQ(-1, connection->Read(got.data(), 1, true));
    peer.join();
    EXPECT_EQ('y', sent.back());
    connection->Destroy();
    server->Destroy();
}
