#include "ulx/entry/ulxdispatch.h"

#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "tests/harness/allocations.h"
#include "ulx/util/ulxthreads.h"

namespace {

// A thread that does what it is told and stays until the end of the test.
class Worker {
public:
    Worker() {
        EXPECT_EQ(begin.Init(), UlxStatus::Ok);
        EXPECT_EQ(end.Init(), UlxStatus::Ok);
        thread = std::thread([this] { Run(); });
    }
    ~Worker() {
        Do(nullptr);
        thread.join();
    }
    void Do(std::function<void()> next) {
        task = std::move(next);
        begin.Unlock();
        end.Wait();
    }

private:
    void Run() {
        for (bool more = true; more; end.Unlock()) {
            begin.Wait();
            more = task != nullptr;
            if (more) task();
        }
    }

    std::function<void()> task;
    UlxSemaphore begin;
    UlxSemaphore end;
    std::thread thread;
};

// Dispatches that answer without a context; a viewport tells them apart.
class DispatchTest : public testing::Test {
protected:
    static UlxDispatch* Create(GLint mark) {
        UlxDispatch* dispatch = UlxDispatch::Create(nullptr);
        dispatch->table.Viewport(dispatch, mark, 0, 0, 0);
        return dispatch;
    }
    // 0 stands for the default dispatch.
    static GLint Reached() {
        GLint viewport[4] = {-1};
        glGetIntegerv(GL_VIEWPORT, viewport);
        return viewport[0];
    }
    GLint ReachedByWorker() {
        GLint mark;
        worker.Do([&] { mark = Reached(); });
        return mark;
    }
    void TearDown() override {
        a->Release();
        b->Release();
        UlxDispatch::DisplayTerminated();
        UlxDispatch::FreeUnused();
    }

    UlxDispatch* a = Create(1);
    UlxDispatch* b = Create(2);
    Worker worker;
};

TEST_F(DispatchTest, OneInUseServesEveryThreadAndSeveralTheirOwn) {
    EXPECT_EQ(0, Reached());
    a->MakeCurrent();
    EXPECT_EQ(1, Reached());
    EXPECT_EQ(1, ReachedByWorker());

    worker.Do([&] { b->MakeCurrent(); });
    EXPECT_EQ(1, Reached());
    EXPECT_EQ(2, ReachedByWorker());

    // A thread that gives its context back no longer reaches the other one's, which stays in use.
    worker.Do([] { UlxDispatch::UnmakeCurrent(); });
    UlxDispatch::DisplayTerminated();
    EXPECT_EQ(1, Reached());
    EXPECT_EQ(0, ReachedByWorker());

    UlxDispatch::UnmakeCurrent();
    UlxDispatch::DisplayTerminated();
    b->MakeCurrent();
    EXPECT_EQ(2, Reached());
    EXPECT_EQ(2, ReachedByWorker());
    UlxDispatch::UnmakeCurrent();
}

// Without a context of its own a thread that unmakes "its" context leaves the one in use alone.
TEST_F(DispatchTest, UnmakingNothingChangesNothing) {
    a->MakeCurrent();
    worker.Do([] { UlxDispatch::UnmakeCurrent(); });
    EXPECT_EQ(1, Reached());
    UlxDispatch::UnmakeCurrent();
    EXPECT_EQ(0, Reached());
}

TEST_F(DispatchTest, ReleasedOneIsKeptForTheThreadThatHoldsIt) {
    a->MakeCurrent();
    worker.Do([&] { b->MakeCurrent(); });
    b->Release();
    UlxDispatch::FreeUnused();
    UlxDispatch* other = UlxDispatch::Create(nullptr);
    EXPECT_NE(b, other);
    worker.Do([] {
        EXPECT_EQ(2, Reached());
        EXPECT_EQ(nullptr, glMapBufferRange(GL_ARRAY_BUFFER, 0, 1, GL_MAP_WRITE_BIT));
        UlxDispatch::UnmakeCurrent();
    });
    // Now another context can have it.
    UlxDispatch* again = UlxDispatch::Create(nullptr);
    EXPECT_EQ(b, again);
    other->Release();
    UlxDispatch::UnmakeCurrent();
}

TEST_F(DispatchTest, ThreadsThatEndGiveTheirsBack) {
    std::thread([this] { b->MakeCurrent(); }).join();
    EXPECT_EQ(0, Reached());
    b->Release();
    EXPECT_EQ(b, UlxDispatch::Create(nullptr));
}

TEST_F(DispatchTest, LostContextTellsItsApplication) {
    a->MakeCurrent();
    a->SetContextLost(GL_OUT_OF_MEMORY, GL_GUILTY_CONTEXT_RESET);
    EXPECT_EQ(GL_OUT_OF_MEMORY, glGetError());
    EXPECT_EQ(GL_NO_ERROR, glGetError());
    UlxDispatch::UnmakeCurrent();
    EXPECT_EQ(GL_NO_ERROR, glGetGraphicsResetStatus());

    // Found lost again when it is made current again.
    a->SetContextLost(GL_NO_ERROR, GL_NO_ERROR);
    a->MakeCurrent();
    EXPECT_EQ(GL_NO_ERROR, glGetError());
    EXPECT_EQ(GL_GUILTY_CONTEXT_RESET, glGetGraphicsResetStatusEXT());
    UlxDispatch::UnmakeCurrent();
}

TEST_F(DispatchTest, GoesWithoutMemory) {
    FailHeapAllocation(1);
    EXPECT_EQ(nullptr, UlxDispatch::Create(nullptr));
    // There is no memory for mapped buffers, and the rest works.
    a->Release();
    a = UlxDispatch::Create(nullptr);
    FailHeapAllocation(1);
    a->UseNoContext();
    a->MakeCurrent();
    EXPECT_EQ(nullptr, glMapBufferRange(GL_ARRAY_BUFFER, 0, 1, GL_MAP_WRITE_BIT));
    EXPECT_TRUE(glIsEnabled(GL_DITHER));
    UlxDispatch::UnmakeCurrent();
}

// Threads come and go while others draw: each always reaches its own context.
TEST_F(DispatchTest, ThreadsChangeContextsAtTheSameTime) {
    auto work = [](GLint mark) {
        for (int i = 0; i < 300; ++i) {
            UlxDispatch* own = Create(mark);
            own->MakeCurrent();
            for (int call = 0; call < 10; ++call) ASSERT_EQ(mark, Reached());
            UlxDispatch::UnmakeCurrent();
            own->Release();
            UlxDispatch::DisplayTerminated();
        }
    };
    std::thread threads[] = {std::thread(work, 3), std::thread(work, 4), std::thread(work, 5)};
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
