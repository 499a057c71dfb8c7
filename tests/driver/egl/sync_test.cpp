/*
 * Drives the driver's EGL and GL sync objects and checks when waits block, when they end and what
 * the driver submits. Work is held back in two ways: by a GPU pace under which fences stay pending
 * until the test runs it, or by an unsignalled reusable sync that a context has been told to wait
 * for. Where a blocking wait is tested, another thread lets it go only once the harness reports a
 * waiter, so the wait has really begun. Other tests count submissions or cache flushes between two
 * points to see what a call costs.
 */
#include <poll.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "eglfront.h"
#include "pvn.h"
#include "tests/harness/gltest.h"

// The sync objects of EGL and GL, flushes and barriers.

namespace {

using pvntest::Pace;

class SyncThreadTest : public GlTest {
protected:
    // The expectation doesn't end the test, as a function that returns a value can't use ASSERT. A
    // failed query that writes nothing gives 0.
    EGLint Query(EGLSyncKHR sync, EGLint attribute) {
        EGLint value = 0;
        EXPECT_TRUE(eglGetSyncAttribKHR(display, sync, attribute, &value));
        return value;
    }
    static GLsync Fence() { return glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0); }
    // A status that was never written stays 0, which counts as not signalled.
    static bool IsSignaled(GLsync sync) {
        GLint status = 0;
        glGetSynciv(sync, GL_SYNC_STATUS, 1, nullptr, &status);
        return status == GL_SIGNALED;
    }
    // Spins without a limit, so it may only be called when another thread is sure to block.
    static void AwaitWaiter() {
        while (pvntest::Waiting() == 0) std::this_thread::yield();
    }
};

TEST_F(SyncThreadTest, FencesAreSignalledWhenTheGpuHasPassedThem) {
    pvntest::SetPace(Pace::OnRequest);
    Clear(kRed);
    const EGLSyncKHR fence = eglCreateSyncKHR(display, EGL_SYNC_FENCE_KHR, nullptr);
    const EGLSyncKHR native = eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, nullptr);
    const GLsync gl = Fence();
    // poll ignores a negative descriptor and would return 0 for it as well, so it is the later
    // poll, which expects 1, that proves this one real.
    pollfd file = {eglDupNativeFenceFDANDROID(display, native), POLLIN};
    for (EGLSyncKHR sync : {fence, native}) {
        // Timeouts are in nanoseconds and deliberately no whole milliseconds: 1.5 ms here and just
        // under 1 ms for the GL wait below. Both must expire, as nothing runs the GPU yet.
        EXPECT_EQ(eglClientWaitSyncKHR(display, sync, 0, 1'500'000), EGL_TIMEOUT_EXPIRED_KHR);
        EXPECT_EQ(Query(sync, EGL_SYNC_STATUS_KHR), EGL_UNSIGNALED_KHR);
    }
    EXPECT_EQ(glClientWaitSync(gl, GL_SYNC_FLUSH_COMMANDS_BIT, 999'999), GLenum(GL_TIMEOUT_EXPIRED));
    EXPECT_EQ(poll(&file, 1, 0), 0);

    // 2^32 milliseconds mustn't become a poll.
    std::thread gpu([] {
        AwaitWaiter();
        pvntest::Run();
    });
    // The timeout is 2^32 ms, about 50 days. Cut to 32 bits it would be 0 and the wait would
    // expire at once. The ull suffix is needed, as a plain int can't be shifted that far.
    EXPECT_EQ(eglClientWaitSyncKHR(display, fence, 0, (1ull << 32) * 1'000'000), EGL_CONDITION_SATISFIED_KHR);
    gpu.join();
    EXPECT_EQ(Query(native, EGL_SYNC_STATUS_KHR), EGL_SIGNALED_KHR);
    EXPECT_EQ(glClientWaitSync(gl, 0, 0), GLenum(GL_ALREADY_SIGNALED));
    EXPECT_EQ(poll(&file, 1, 1000), 1);

    // A successful import hands the descriptor over to EGL, so the test doesn't close it. The
    // condition then tells of a signalled native fence and not of completed commands.
    const EGLint import[] = {EGL_SYNC_NATIVE_FENCE_FD_ANDROID, file.fd, EGL_NONE};
    const EGLSyncKHR imported = eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, import);
    EXPECT_EQ(Query(imported, EGL_SYNC_CONDITION_KHR), EGL_SYNC_NATIVE_FENCE_SIGNALED_ANDROID);
    pvn_syncobj* clone = nullptr;
    ASSERT_EQ(EglFrontDriver()->eglGetSyncObjFromEglSyncTOVN(display, fence, &clone), EGL_SUCCESS);
    pvn_syncobj_destroy(clone);
}

TEST_F(SyncThreadTest, EachTypeRefusesWhatItCantDo) {
    // This attribute belongs to OpenCL event syncs alone: a fence refuses it, and an event sync is
    // refused without it.
    const EGLint attribute[] = {EGL_CL_EVENT_HANDLE_KHR, 1, EGL_NONE};
    const EGLSyncKHR fence = eglCreateSyncKHR(display, EGL_SYNC_FENCE_KHR, nullptr);
    const EGLSyncKHR reusable = eglCreateSyncKHR(display, EGL_SYNC_REUSABLE_KHR, nullptr);
    EGLint value = 0;
    EXPECT_EGL_ERROR(eglCreateSyncKHR(display, EGL_SYNC_FENCE_KHR, attribute), EGL_BAD_ATTRIBUTE);
    EXPECT_EGL_ERROR(eglCreateSyncKHR(display, EGL_SYNC_CL_EVENT_KHR, nullptr), EGL_BAD_ATTRIBUTE);
    EXPECT_EGL_ERROR(eglCreateSyncKHR(display, EGL_SYNC_CL_EVENT_KHR, attribute),
                     EGL_BAD_ATTRIBUTE);  // no OpenCL
    EXPECT_EGL_ERROR(eglCreateSyncKHR(display, EGL_WIDTH, nullptr), EGL_BAD_ATTRIBUTE);
    EXPECT_EGL_ERROR(eglSignalSyncKHR(display, fence, EGL_SIGNALED_KHR), EGL_BAD_MATCH);
    // No flags are defined for server waits, so anything but 0 is refused.
    EXPECT_EGL_ERROR(eglWaitSyncKHR(display, fence, 1), EGL_BAD_PARAMETER);
    EXPECT_EGL_ERROR(eglGetSyncAttribKHR(display, reusable, EGL_SYNC_CONDITION_KHR, &value),
                     EGL_BAD_ATTRIBUTE);
    EXPECT_EQ(eglDupNativeFenceFDANDROID(display, fence), -1);
    // Fences and server waits belong to the current context. This comes last because the fence
    // used below had to be created while there was one.
    MakeCurrent(EGL_NO_CONTEXT);
    EXPECT_EGL_ERROR(eglCreateSyncKHR(display, EGL_SYNC_FENCE_KHR, nullptr), EGL_BAD_MATCH);
    EXPECT_EGL_ERROR(eglWaitSyncKHR(display, fence, 0), EGL_BAD_MATCH);
}

TEST_F(SyncThreadTest, AReusableSyncReleasesItsWaitersWhenSignalledOrDestroyed) {
    const EGLSyncKHR sync = eglCreateSyncKHR(display, EGL_SYNC_REUSABLE_KHR, nullptr);
    // The same sync serves all three rounds, so destroying it has to be the last.
    for (bool destroy : {false, false, true}) {
        std::thread waiter([&] {
            EXPECT_EQ(eglClientWaitSyncKHR(display, sync, 0, EGL_FOREVER_KHR), EGL_CONDITION_SATISFIED_KHR);
        });
        AwaitWaiter();
        if (destroy) {
            EXPECT_TRUE(eglDestroySyncKHR(display, sync));
        } else {
            EXPECT_TRUE(eglSignalSyncKHR(display, sync, EGL_SIGNALED_KHR));
            // The sync is reset at once, perhaps before the waiter has woken. The waiter must
            // still return as satisfied, and not look at the status again and go on sleeping.
            EXPECT_TRUE(eglSignalSyncKHR(display, sync, EGL_UNSIGNALED_KHR));
        }
        waiter.join();
        // The short circuit keeps the query away from a destroyed sync.
        EXPECT_TRUE(destroy || Query(sync, EGL_SYNC_STATUS_KHR) == EGL_UNSIGNALED_KHR);
    }
}

// Two contexts are held back by gates, and a third one by their fences.
TEST_F(SyncThreadTest, ServerWaitsHoldTheGpuBack) {
    EGLSyncKHR gates[2];
    GLsync fences[2];
    for (int i = 0; i < 2; ++i) {
        gates[i] = eglCreateSyncKHR(display, EGL_SYNC_REUSABLE_KHR, nullptr);
        MakeCurrent(NewContext(context), NewPbuffer(8, 8));
        // The wait goes in before the clear and the fence, so each fence can't pass until its own
        // gate opens.
        EXPECT_TRUE(eglWaitSyncKHR(display, gates[i], 0));
        Clear(kRed);
        fences[i] = Fence();
    }
    MakeCurrent(context, surface);
    for (GLsync fence : fences) {
        glWaitSync(fence, 0, GL_TIMEOUT_IGNORED);
        // Deleting the fence right after the server wait must not drop the wait.
        glDeleteSync(fence);
    }
    Clear(kBlue);
    const GLsync last = Fence();
    // The gates open in the reverse order of the waits. The last fence is checked with both gates
    // closed and again with only the first one closed, so either alone must hold it.
    for (EGLSyncKHR gate : {gates[1], gates[0]}) {
        EXPECT_FALSE(IsSignaled(last));
        eglSignalSyncKHR(display, gate, EGL_SIGNALED_KHR);
    }
    EXPECT_NE(glClientWaitSync(last, 0, GL_TIMEOUT_IGNORED), GLenum(GL_WAIT_FAILED));
}

// What waits for the context waits for the sync, too, though nothing is drawn behind it.
TEST_F(SyncThreadTest, AServerWaitWithoutWorkHoldsBackFencesAndFinish) {
    Restart({.window = true, .settings = {{"eofMarkerOnSkippedSwap", 1}}});
    for (const bool native : {false, true}) {
        const EGLSyncKHR gate = eglCreateSyncKHR(display, EGL_SYNC_REUSABLE_KHR, nullptr);
        MakeCurrent(context, surface);
        EXPECT_TRUE(eglWaitSyncKHR(display, gate, 0));
        if (native) Swap();  // submits only the frame's marker
        const GLsync fence = Fence();
        EXPECT_FALSE(IsSignaled(fence));
        MakeCurrent(NewContext(context), NewPbuffer(8, 8));
        if (native) {
            EXPECT_TRUE(eglWaitSyncKHR(display, gate, 0));
        } else {
            glWaitSync(fence, 0, GL_TIMEOUT_IGNORED);
        }
        // Lets the helper thread leave its loop if glFinish returns too early. The test then fails
        // in that thread's expectation instead of spinning forever.
        std::atomic<bool> finished = false;
        std::thread other([&] {
            while (pvntest::Waiting() == 0 && !finished) std::this_thread::yield();
            EXPECT_FALSE(finished);
            eglSignalSyncKHR(display, gate, EGL_SIGNALED_KHR);
        });
        glFinish();
        finished = true;
        other.join();
    }
}

// A context's first flush, like glNumBinsPerSubmitTOVN, changes how work is cut into submissions.
TEST_F(SyncThreadTest, TheThreadMaySignalWhatItsFlushedWorkWaitsFor) {
    pvntest::SetPatience(500);
    const EGLSyncKHR gate = eglCreateSyncKHR(display, EGL_SYNC_REUSABLE_KHR, nullptr);
    // One thread does everything here, so no call before the signal may block on the gate: nobody
    // else could open it.
    EXPECT_TRUE(eglWaitSyncKHR(display, gate, 0));
    Clear(kBlue);
    glFlush();
    DrawRect({0, 0, 8, 8}, kRed);
    glNumBinsPerSubmitTOVN(1, GL_FALSE);
    DrawRect({0, 8, 8, 8}, kRed);
    EXPECT_FALSE(IsSignaled(Fence()));
    eglSignalSyncKHR(display, gate, EGL_SIGNALED_KHR);
    // The two red rectangles stack up to 8 by 16 pixels, and the blue around them shows that the
    // clear ran before both.
    EXPECT_TRUE(PixelsAre({0, 0, 8, 16}, kRed, kBlue));
}

// The thread that is to signal it gets the results of what it has recorded before.
TEST_F(SyncThreadTest, AServerWaitHoldsBackOnlyWhatComesAfterIt) {
    pvntest::SetPatience(500);
    // Can be used again in each round, because the round before has opened its gate by then.
    const EGLContext held = NewContext(context);
    for (const char* const kind : {"reusable", "native", "GL"}) {
        // The fences are those of a context that the gate holds back.
        const EGLSyncKHR gate = eglCreateSyncKHR(display, EGL_SYNC_REUSABLE_KHR, nullptr);
        MakeCurrent(held, NewPbuffer(8, 8));
        EXPECT_TRUE(eglWaitSyncKHR(display, gate, 0));
        Clear(kRed);
        const EGLSyncKHR native = eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, nullptr);
        const GLsync fence = Fence();
        glFlush();

        MakeCurrent(context, surface);
        const GLuint query = BeginNewQuery(GL_ANY_SAMPLES_PASSED);
        DrawRect({0, 0, 8, 8}, kRed);
        glEndQuery(GL_ANY_SAMPLES_PASSED);
        // The first letter picks the wait: G for the GL fence, n for the native fence, and
        // otherwise the gate itself.
        if (*kind == 'G') {
            glWaitSync(fence, 0, GL_TIMEOUT_IGNORED);
        } else {
            EXPECT_TRUE(eglWaitSyncKHR(display, *kind == 'n' ? native : gate, 0));
        }
        // The gate is still closed and this thread opens it only further down, so the result must
        // not depend on anything behind the wait. Were the draw held back with the clear, this
        // would never finish.
        EXPECT_EQ(QueryResult(query), 1u) << kind;
        Clear(kBlue);
        const GLsync behind = Fence();
        EXPECT_FALSE(IsSignaled(behind)) << kind;
        eglSignalSyncKHR(display, gate, EGL_SIGNALED_KHR);
        EXPECT_EQ(ReadPixel(0, 0), kBlue) << kind;
    }
}

// Players wait for each picture's fence in the middle of a frame, and it has mostly passed by then.
TEST_F(SyncThreadTest, AServerWaitForWhatHasPassedLeavesTheRenderPassWhole) {
    Clear(kBlue);
    const EGLSyncKHR syncs[] = {eglCreateSyncKHR(display, EGL_SYNC_FENCE_KHR, nullptr),
                                eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, nullptr),
                                eglCreateSyncKHR(display, EGL_SYNC_REUSABLE_KHR, nullptr)};
    eglSignalSyncKHR(display, syncs[2], EGL_SIGNALED_KHR);
    glFinish();
    // Discards the traffic so far, so that only the loop and its glFinish are counted.
    pvntest::TakeTraffic();
    for (const EGLSyncKHR sync : syncs) {
        DrawRect({0, 0, 8, 8}, kRed);
        EXPECT_TRUE(eglWaitSyncKHR(display, sync, 0));
    }
    glFinish();
    // Three draws with a wait after each still make one submission; cutting the work at a wait
    // would give more.
    EXPECT_EQ(pvntest::TakeTraffic().submissions, 1u);
}

TEST_F(SyncThreadTest, ASyncMayBeDeletedWhileAnotherThreadWaits) {
    const EGLContext other = NewContext(context);
    pvntest::SetPace(Pace::OnRequest);
    Clear(kRed);
    const GLsync sync = Fence();
    std::thread waiter([&] {
        MakeCurrent(other);
        EXPECT_EQ(glClientWaitSync(sync, 0, GL_TIMEOUT_IGNORED), GLenum(GL_CONDITION_SATISFIED));
    });
    // The waiter must be inside its wait before the delete, or it might look up a sync that is
    // already gone.
    AwaitWaiter();
    glDeleteSync(sync);
    // The name is gone at once, while the wait under way still has to end as satisfied.
    EXPECT_FALSE(glIsSync(sync));
    pvntest::SetPace(Pace::AtOnce);
    pvntest::Run();
    waiter.join();
}

TEST_F(SyncThreadTest, GlCommandsCheckTheirArguments) {
    const GLsync sync = Fence(), none = reinterpret_cast<GLsync>(77);
    GLint value = 0;
    EXPECT_GL_ERROR(glFenceSync(0, 0), GL_INVALID_ENUM, "must be set to GL_SYNC_GPU_COMMANDS_COMPLETE");
    EXPECT_GL_ERROR(glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 1), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glDeleteSync(none), GL_INVALID_VALUE, "unable to locate sync object");
    EXPECT_GL_ERROR(glDeleteSync(nullptr), GL_NO_ERROR, "unable to delete sync object that is zero");
    // Only bit 1, GL_SYNC_FLUSH_COMMANDS_BIT, is a valid flag. The nested expectation checks the
    // return value along with the error.
    EXPECT_GL_ERROR(EXPECT_EQ(glClientWaitSync(sync, 2, 0), GLenum(GL_WAIT_FAILED)), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glWaitSync(sync, 1, 5), GL_INVALID_VALUE);
    EXPECT_EQ(messages.size(), 2u);
    EXPECT_GL_ERROR(glGetSynciv(none, 0, 0, nullptr, nullptr), GL_NO_ERROR);
    EXPECT_GL_ERROR(glGetSynciv(sync, 0, 1, nullptr, &value), GL_INVALID_ENUM);
    EXPECT_GL_ERROR(glMemoryBarrier(0x10), GL_INVALID_VALUE, "not barrier bits");
    // The by-region call takes only some of the barrier bits, and the command barrier isn't one of
    // them. GL_ALL_BARRIER_BITS is accepted all the same.
    EXPECT_GL_ERROR(glMemoryBarrierByRegion(GL_COMMAND_BARRIER_BIT), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glMemoryBarrierByRegion(GL_ALL_BARRIER_BITS), GL_NO_ERROR);
}

TEST_F(SyncThreadTest, ASettingTurnsFlushesOff) {
    Restart({.settings = {{"ignoreGlFlush", 1}}});
    Clear(kRed);
    pvntest::StartLog();
    glFlush();
    EXPECT_TRUE(pvntest::TakeLog().submissions.empty());
    pvntest::StartLog();
    // The clear is still unsubmitted, as the flush did nothing, so glFinish has to submit it
    // whatever the setting.
    glFinish();
    EXPECT_FALSE(pvntest::TakeLog().submissions.empty());
}

TEST_F(SyncThreadTest, ABarrierCostsACacheFlushOnlyBehindShaderWrites) {
    glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 1) in;
        layout(binding = 0) buffer Data { uint count; };
        void main() { atomicAdd(count, 1u); })"}}));
    GLuint buffer = 0;
    glGenBuffers(1, &buffer);
    // Also binds the buffer to the general target, which glBufferData needs.
    glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, buffer);
    glBufferData(GL_SHADER_STORAGE_BUFFER, 4, nullptr, GL_DYNAMIC_COPY);
    // Counts the cache flushes around two dispatches that write the buffer. The first glFinish
    // keeps earlier work out of the log, and the last one gets everything submitted before the log
    // is taken.
    const auto flushesWith = [](GLbitfield before, GLbitfield between) {
        glFinish();
        pvntest::StartLog();
        glMemoryBarrier(before);
        glDispatchCompute(1, 1, 1);
        glMemoryBarrier(between);
        glDispatchCompute(1, 1, 1);
        glFinish();
        return pvntest::TakeLog().Count(Pm4Event::CacheFlush);
    };
    flushesWith(0, 0);  // the first submission has more
    const std::size_t plain = flushesWith(0, 0);
    // Between the dispatches the barrier follows a shader write and must add a flush. In front of
    // both it follows a glFinish with no writes left to flush, so the count stays the plain one.
    EXPECT_GT(flushesWith(0, GL_SHADER_STORAGE_BARRIER_BIT), plain);
    EXPECT_EQ(flushesWith(GL_SHADER_STORAGE_BARRIER_BIT, 0), plain);
}

}  // namespace
