/*
 * Measures clears with GPU scope monitors and checks the words they leave. Enable has to come
 * first, as it renews the context and makes the framebuffer, the scope and two monitors. Measure
 * then runs one monitor around one clear, and Result or Records reads it back. The tests follow a
 * monitor through start, stop, restart, loss of its buffers and deletion, and also let the
 * creation of a scope fail.
 */
#include "log/scope/ulxgpuscope.h"
#include "tests/harness/contexttest.h"

namespace {

using Mode = UlxGpuScopeMode;
using Record = UlxGpuScopeRecord;

// Clears of a framebuffer with one bin are the work that is measured.
class MonitorsTest : public ContextTest {
protected:
    // Static, so that the callback given to the scope needs no capture and a test can swap the
    // action later. It outlives each test, so Enable resets it before a lambda that refers to an
    // earlier test's locals could be called.
    static inline std::function<void()> onStop;

    void Enable(Mode mode) {
        // Set before the context is renewed, so that the new one starts with it.
        Settings().forcedRenderMode = u32(UlxRenderMode::Binning);
        RenewContext();
        GLuint renderbuffer, framebuffer;
        context->GlGenRenderbuffers(1, &renderbuffer);
        context->GlBindRenderbuffer(GL_RENDERBUFFER, renderbuffer);
        context->GlRenderbufferStorage(GL_RENDERBUFFER, GL_RGBA8, 16, 16);
        context->GlGenFramebuffers(1, &framebuffer);
        context->GlBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        context->GlFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER,
                                           renderbuffer);
        context->GlEnable(GL_SCISSOR_TEST);
        context->GlScissor(1, 1, 5, 5);

        onStop = [] {};
        // The head of a result ends with the pair 10 and 7 and shows nothing of group 99.
        const u32 groups[] = {10, 99}, countables[] = {7, 1};
        ASSERT_EQ(context->CreateGpuScope({nullptr, mode, true, 2, groups, countables, [] { onStop(); }}),
                  UlxStatus::Ok);
        // Only borrowed: the context owns the scope, and the pointer is dead after
        // DestroyGpuScope.
        scope = context->gpuScope;
        ASSERT_EQ(scope->CreateMonitorsInternal(names), UlxStatus::Ok);
    }
    void Clear() { context->GlClear(GL_COLOR_BUFFER_BIT); }
    void Flush() { context->cmdMgr->Flush(UlxFlushReason::Api); }
    void Measure(u32 name) {
        ASSERT_EQ(scope->StartMonitorInternal(name), UlxStatus::Ok);
        Clear();
        // Requested while the clear is still unflushed, so the one flush below both submits the
        // work and answers the stop.
        scope->RequestMonitorStop();
        Flush();
    }

    std::vector<u32> Result(u32 name) {
        u32 size = 0, written = 0;
        EXPECT_EQ(scope->GetMonitorResultSizeInternal(name, &size), UlxStatus::Ok);
        // One word more than the result needs. The call is offered that room too and must still
        // report just the size; the spare word is dropped before returning.
        std::vector<u32> words(size / 4 + 1);
        EXPECT_EQ(scope->GetMonitorResultDataInternal(name, size + 4, words.data(), &written), UlxStatus::Ok);
        EXPECT_EQ(written, size);
        words.pop_back();
        return words;
    }
    // The first two words of each record, in hexadecimal; of a user marker also its value.
    std::string Records(u32 name) {
        // The span below only views this vector, so it has to stay alive through the loop.
        const std::vector<u32> result = Result(name);
        std::span<const u32> words = std::span(result).subspan(kHeadDwords);
        std::ostringstream text;
        while (!words.empty()) {
            // Takes one record off the front of the words. An empty record means that nothing was
            // taken, and without the return the loop would never end.
            const std::span<const u32> record = UlxGpuScopeFormat{.counters = 3}.TakeRecord(&words);
            if (record.empty()) return "broken";
            text << std::hex << record[0] << ':' << record[1];
            if (Record(record[0]) == Record::ValueMarker && record[1] == u32(UlxGpuScopeMarker::User))
                text << '=' << record[2];
            text << ' ';
        }
        return text.str();
    }

    // The words before the first record. They are there even when a monitor has recorded nothing.
    static constexpr u32 kHeadDwords = 10;
    UlxGpuScope* scope = nullptr;
    u32 names[2] = {};
};

TEST_F(MonitorsTest, AResultHasTheWorkBetweenStartAndStop) {
    struct Case {
        Mode mode;
        const char* records;
    };
    for (const Case& c :
         {Case{Mode::MonitorStages,
               "6:9 6:7 3:10 1:20001 1:20002 1:30001 6:6=2a 1:30001 1:30002 1:30002 1:40001 1:40002 6:4 "},
          {Mode::MonitorDraws,
           "6:9 6:7 3:10 5:2 1:20001 1:20002 6:6=2a 2:30003 2:30002 1:40001 1:40002 6:4 "}}) {
        Enable(c.mode);
        Clear();
        EXPECT_EQ(scope->InsertUserMarkerInternal(42), UlxStatus::InvalidValue);
        int stops = 0;
        onStop = [&] { ++stops; };
        Measure(names[0]);
        EXPECT_EQ(stops, 1);
        // The stop has been answered by now, so this clear must add nothing to the records.
        Clear();
        Flush();
        EXPECT_EQ(Records(names[0]), c.records);
        // This monitor was never started, so its result is the bare head. The first word is the
        // size in bytes, 4 times 10.
        EXPECT_EQ(Result(names[1]),
                  (std::vector<u32>{4 * kHeadDwords, 12, u32(c.mode), 3, 27, 0, 0, 0, 10, 7}));
    }
}

TEST_F(MonitorsTest, AResultIsAvailableOnceTheGpuIsDoneAndIsCutToTheCallersRoom) {
    Enable(Mode::MonitorDraws);
    Flush();
    // From here on the GPU finishes work only when something waits for it, which keeps a result
    // pending for as long as the test likes.
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    auto available = [&] {
        // Neither 0 nor 1, so a call that leaves it untouched is noticed.
        u32 state = 7;
        EXPECT_EQ(scope->GetMonitorResultStateInternal(names[0], &state), UlxStatus::Ok);
        return state;
    };
    // A monitor that never ran has nothing to wait for and counts as available.
    EXPECT_EQ(available(), 1u);
    Measure(names[0]);
    EXPECT_EQ(available(), 0u);
    // Reading the result waits for the GPU, which is why the state turns from 0 to 1 and a second
    // read gives the same words.
    const std::vector<u32> whole = Result(names[0]);
    EXPECT_EQ(available(), 1u);
    EXPECT_EQ(Result(names[0]), whole);
    EXPECT_NE(whole[kHeadDwords + 2], 0u) << "the time of the submission";

    u32 written;
    // Room for the head and 6 bytes, 46 in all, which ends in the middle of a record's second
    // word. The call still succeeds, and the size in the head is lowered to 46 to match. Room for
    // 8 bytes can't even hold the head and is refused.
    std::vector<u8> cut(4 * kHeadDwords + 6);
    EXPECT_EQ(scope->GetMonitorResultDataInternal(names[0], cut.size(), cut.data(), &written), UlxStatus::Ok);
    EXPECT_EQ(written, cut.size());
    EXPECT_EQ(cut[0], cut.size());
    EXPECT_EQ(scope->GetMonitorResultDataInternal(names[0], 8, cut.data(), &written),
              UlxStatus::InvalidOperation);
    EXPECT_EQ(scope->GetMonitorResultDataInternal(99, 8, cut.data(), &written), UlxStatus::InvalidValue);
}

TEST_F(MonitorsTest, ResultsGoWithARestartOrWhenThePoolNeedsTheirBuffers) {
    Enable(Mode::MonitorDraws);
    Measure(names[0]);
    const std::string once = Records(names[0]);
    // A restart replaces the earlier records; if it added to them, the text would be twice as
    // long.
    Measure(names[0]);
    EXPECT_EQ(Records(names[0]), once);

    ASSERT_EQ(scope->StartMonitorInternal(names[1]), UlxStatus::Ok);
    EXPECT_EQ(scope->StartMonitorInternal(names[0]), UlxStatus::InvalidOperation);
    // The running monitor takes a buffer with each flush. The old result is checked before each
    // one, so it is known to last through seven flushes, and the eighth takes its buffer. After
    // that only the head is left, which reads as no records and not as an error.
    for (int flush = 0; flush < 8; ++flush) {
        EXPECT_EQ(Records(names[0]), once);
        Clear();
        Flush();
    }
    EXPECT_EQ(Records(names[0]), "");
}

// The buffers are enough for eight flushes.
TEST_F(MonitorsTest, ALongMonitorRunsUntilItsStopWhichIsAnsweredOnce) {
    Enable(Mode::MonitorDraws);
    int stops = 0;
    onStop = [&] { ++stops; };
    // Such a request must not be kept, or it would end the monitor that starts next.
    scope->RequestMonitorStop();  // nothing runs yet
    ASSERT_EQ(scope->StartMonitorInternal(names[0]), UlxStatus::Ok);
    // More flushes than there are buffers, so the monitor has to reuse its own and go on.
    for (int flush = 0; flush < 20; ++flush) {
        Clear();
        Flush();
    }
    EXPECT_EQ(stops, 0);
    EXPECT_EQ(scope->StartMonitorInternal(names[1]), UlxStatus::InvalidOperation);
    scope->RequestMonitorStop();
    // The second flush shows that the stop is not answered again.
    for (int flush = 0; flush < 2; ++flush) {
        Clear();
        Flush();
    }
    EXPECT_EQ(stops, 1);
    EXPECT_NE(Records(names[0]), "");
}

// Its samples are recorded, and run whatever becomes of it.
TEST_F(MonitorsTest, AMonitorOrItsScopeMayGoAtAnyTime) {
    Enable(Mode::MonitorDraws);
    Measure(names[1]);
    const std::string once = Records(names[1]);
    ASSERT_EQ(scope->StartMonitorInternal(names[0]), UlxStatus::Ok);
    Clear();
    // The span covers only the first name. The clear above is still unflushed and already holds
    // samples for the monitor that goes here.
    scope->DeleteMonitorsInternal({names, 1});
    EXPECT_EQ(scope->StartMonitorInternal(names[0]), UlxStatus::InvalidValue);
    Measure(names[1]);
    EXPECT_EQ(Records(names[1]), once);

    ASSERT_EQ(scope->StartMonitorInternal(names[1]), UlxStatus::Ok);
    Clear();
    scope->RequestMonitorStop();
    // Set after the request, so the callback runs inside the query below and destroys the scope
    // that is answering it. The query then has to return InvalidValue without touching the scope
    // again.
    onStop = [&] { context->DestroyGpuScope(); };
    u32 size;
    EXPECT_EQ(scope->GetMonitorResultSizeInternal(names[1], &size), UlxStatus::InvalidValue);
    EXPECT_FALSE(context->gpuScope);
}

TEST_F(MonitorsTest, AScopeThatCantBeMadeLeavesNothing) {
    const size_t before = pvntest::LiveMemory().size();
    // Monitors need one of the monitor modes; Stages is refused before memory matters.
    EXPECT_EQ(context->CreateGpuScope({.mode = Mode::Stages, .monitors = true}), UlxStatus::BadData);
    ExhaustMemory(true);
    EXPECT_EQ(context->CreateGpuScope({.mode = Mode::MonitorStages, .monitors = true}),
              UlxStatus::OutOfMemory);
    ExhaustMemory(false);
    EXPECT_FALSE(context->gpuScope);
    // Fewer blocks than before are fine, more would mean that the failed scope left some behind.
    EXPECT_LE(pvntest::LiveMemory().size(), before);
}

}  // namespace
