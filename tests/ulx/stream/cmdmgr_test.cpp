/*
 * Drives the command manager of a context through records, flushes and submissions, and checks the
 * result from three sides: the packets and submissions in the log, the words the commands leave in
 * memory, and the status of timestamps. A test writes records into one or more streams, flushes or
 * submits, and then looks. The pace set in the harness decides when submitted work runs, so that
 * tests can tell "submitted" from "done" and notice a wait. Several tests replace entries of the
 * device's jump table or make allocations fail, and have to put them back before they end.
 */
#include <atomic>
#include <filesystem>
#include <thread>

#include "tests/harness/allocations.h"
#include "tests/harness/phonefiles.h"
#include "tests/harness/streamtest.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/stream/ulxcmdbatchprofiling.h"

namespace {

// Holds one block of memory that most tests store into. The reference is given back through the
// context, so it has to go before the context is replaced or destroyed.
class CmdMgrTest : public StreamTest {
protected:
    CmdMgrTest() { memory = NewMemory(); }
    ~CmdMgrTest() override { memory->DecRefCount(context); }

    // Gives the block back through the old context before Renew replaces it, then makes a new one.
    // Tests call it after they have changed settings of streams and pools, so that the context
    // they use is created with them.
    void RenewWithMemory() {
        memory->DecRefCount(context);
        Renew();
        memory = NewMemory();
    }

    // Pending and busy both count as not retired.
    bool IsRetired(const UlxTimestamp& timestamp) {
        return context->cmdMgr->TimestampStatus(timestamp, false) == UlxTimestampStatus::Retired;
    }

    // The step is kept in the context and runs within a flush. Callers pass lambdas that capture
    // locals by reference, so the flush has to come before these go out of scope.
    void InsideNextFlush(std::function<void()> step) {
        static_cast<StreamContext*>(context)->insideFlush = step;
    }

    UlxGfxMem* memory;
};

TEST_F(CmdMgrTest, WhatAFlushDoesForItsReason) {
    // Relies on SyncOpWait being the last enumerator: a reason added behind it would not be tried.
    constexpr u32 kReasons = u32(UlxFlushReason::SyncOpWait) + 1;
    for (u32 i = 0; i < kReasons; ++i) {
        auto reason = UlxFlushReason(i);
        SCOPED_TRACE(i);
        using R = UlxFlushReason;
        // The reasons whose flush returns only when the GPU has finished. All others may return
        // while the work is still outstanding.
        bool idle = std::ranges::count(
                        std::initializer_list<R>{R::OutOfSpace, R::CmdMgrDestroy, R::Debug, R::GlFinish,
                                                 R::MapRead, R::HwDecompress, R::SettingChange},
                        reason) != 0;
        for (bool work : {true, false}) {
            // Submitted work runs only when somebody waits for it, so a retired timestamp after
            // the flush proves that the flush itself has waited.
            pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
            // Taken before the flush: this is the timestamp the next submission gets, and it stops
            // being current once that submission is made.
            UlxTimestamp timestamp = context->cmdMgr->CurrentTimestamp();
            if (work) Store(context, memory, i);
            context->cmdMgr->Flush(reason);
            // Without work, only these five reasons submit. A flush for Api with nothing recorded,
            // for example, leaves the timestamp current.
            bool submits = work || reason == R::CmdMgrDestroy || reason == R::OutOfBuckets ||
                           reason == R::OutOfSpace || reason == R::OutOfChunkedPoolSpace ||
                           reason == R::HwDecompress;
            EXPECT_EQ(!context->cmdMgr->IsTimestampCurrent(timestamp), submits);
            // If nothing was submitted, the last submission is one from an earlier round, which is
            // retired by now.
            EXPECT_EQ(IsRetired(context->cmdMgr->GetLastSubmittedTimestamp()), idle || !submits);
            pvntest::Reset();
            // The round without work stores nothing, so it finds the value that the round with
            // work has left.
            EXPECT_EQ(Word(memory), i);
        }
    }
}

TEST_F(CmdMgrTest, ASubmissionWithoutCommandsHoldsANop) {
    pvntest::StartLog();
    // Called directly and with nothing recorded, this still submits, and the submission must not
    // be empty.
    EXPECT_EQ(context->cmdMgr->IssuePendingIB1s(UlxFlushReason::Api, 0), UlxStatus::Ok);
    pvntest::Log log = pvntest::TakeLog();
    ASSERT_EQ(log.packets.size(), 1u);
    EXPECT_EQ(log.packets[0].op, Pm4Op::Nop);

    // With this setting a swap that has nothing to submit still tells the kernel of the end of the
    // frame. Only the marker goes out, so the last submitted timestamp stays as it was.
    Settings().eofMarkerOnSkippedSwap = true;
    pvntest::StartLog();
    UlxTimestamp last = context->cmdMgr->GetLastSubmittedTimestamp();
    context->cmdMgr->Flush(UlxFlushReason::Swap);
    log = pvntest::TakeLog();
    ASSERT_EQ(log.submissions.size(), 1u);
    EXPECT_EQ(log.submissions[0].flags, kPvnIssueMarker | kPvnIssueEndOfFrame);
    EXPECT_EQ(context->cmdMgr->GetLastSubmittedTimestamp().id, last.id);
}

// Streams far too small for the work: it's submitted in between, and nothing gets lost or runs twice.
TEST_F(CmdMgrTest, FullStreamsAreSubmitted) {
    // Three chunks of 16 dwords give the render stream 48, and one chunk gives the main stream 16.
    // A store takes at least four dwords, a header and a payload with the value at index 2, so 100
    // stores need 400 or more.
    Settings().renderStreamChunkDwords = Settings().mainStreamChunkDwords = 16;
    Settings().renderStreamMaxChunks = 3;
    Settings().maxMainStreamChunks = 1;
    RenewWithMemory();
    pvntest::StartLog();
    constexpr u32 kStores = 100;
    for (u32 i = 0; i < kStores; ++i) Store(context, memory, i);
    Submit(context);
    pvntest::Log log = pvntest::TakeLog();
    EXPECT_GT(log.submissions.size(), 1u);
    EXPECT_EQ(log.Count(Pm4Op::MemWrite), kStores);
    // Comparing the value of the i-th write with i checks the order as well as the number.
    for (u32 i = 0; i < kStores; ++i) EXPECT_EQ(log.Find(Pm4Op::MemWrite, i)->payload[2], i);
    EXPECT_EQ(context->GetError(), GLenum(GL_NO_ERROR));
}

// A record that is being written during a flush goes on behind it, and so does its hold on memory: whatever
// the flush or another stream confirms meanwhile.
TEST_F(CmdMgrTest, AnOpenRecordKeepsItsMemoryOverAFlush) {
    // Without a pool to keep it, memory is really gone once its last reference is dropped, so a
    // missing hold of the open record would show.
    Settings().generalPoolMaxSize = 0;
    RenewWithMemory();
    UlxGfxMem* own = NewMemory();
    pvntest::SetPace(pvntest::Pace::OnRequest);
    Store(context, memory, 1);
    // WriteStore without EndRecord leaves this record open. The blit entry confirmed next, and the
    // main entry confirmed inside the flush, must not count as the end of it.
    WriteStore(context, own, 2, UlxCmdBufType::Render);
    context->HwInsertWaitForIdle(UlxCmdBufType::Blit);
    context->cmdMgr->ConfirmEntries(UlxCmdBufType::Blit);
    InsideNextFlush([&] {
        context->HwInsertWaitForIdle(UlxCmdBufType::Main);
        context->cmdMgr->ConfirmEntries(UlxCmdBufType::Main);
    });
    context->cmdMgr->Flush(UlxFlushReason::UpdateSync);
    // The open record isn't submitted yet, so its memory is pending, while the finished store is
    // submitted but hasn't run, so its memory is busy.
    EXPECT_EQ(own->UsageStatus(context, UlxAccessType::Read), UlxTimestampStatus::Pending);
    EXPECT_EQ(memory->UsageStatus(context, UlxAccessType::Read), UlxTimestampStatus::Busy);
    // From here on only the open record keeps this block alive, even while the first submission
    // completes.
    own->DecRefCount(context);
    pvntest::Run();
    EndRecord(context, UlxCmdBufType::Render);
    pvntest::StartLog();
    Submit(context);
    pvntest::Run();
    // The log began after the first submission had run, so the one write is that of the record
    // that was open.
    EXPECT_EQ(pvntest::TakeLog().Count(Pm4Op::MemWrite), 1u);
}

// Neither a pool nor a second read may go by a reference that an earlier record or a flush has made.
TEST_F(CmdMgrTest, MemoryThatIsUsedAgainGoesWithItsLatestRecord) {
    // Returns the memory that the piece was cut from. Two small pieces in a row come from the same
    // chunk, which is what makes the second one interesting.
    auto takePiece = [&] {
        u32* words;
        u64 address;
        return context->chunkedMemPool->GetChunkedMemPoolSpaceAligned(4, 4, &words, &address);
    };
    // Asks for write access because a mere read also stands in the way of a write, and these
    // blocks are only read.
    auto isHeld = [&](UlxGfxMem* used) {
        return used->UsageStatus(context, UlxAccessType::Write) == UlxTimestampStatus::Pending;
    };
    takePiece();
    Read(context, memory);
    // The chunk and the block already have a reference from before. This second piece and second
    // read belong to the record that the next command opens, and have to be noted for it anew, or
    // the flush would leave both without a hold.
    UlxGfxMem* chunk = takePiece();
    context->cmdMgr->GfxMemReferenced(memory, UlxAccessType::Read);
    *context->cmdMgr->GetCmdSpace(UlxCmdBufType::Render, 1) = Pm4Packet(Pm4Op::WaitForIdle, 0);
    context->cmdMgr->Flush(UlxFlushReason::UpdateSync);
    EXPECT_TRUE(isHeld(chunk));
    EXPECT_TRUE(isHeld(memory));
    EndRecord(context, UlxCmdBufType::Render);

    // The flush takes a piece for itself. A piece taken afterwards must be held for the commands
    // to come and not pass as covered by that one.
    InsideNextFlush(takePiece);
    Submit(context);
    EXPECT_TRUE(isHeld(takePiece()));
}

// An active query leaves such an entry at every flush.
TEST_F(CmdMgrTest, AnEntryThatNoFlushTakesKeepsNoMemoryPending) {
    UlxContext* own = NewContext();
    UlxGfxMem* target = nullptr;
    ASSERT_EQ(UlxGfxMem::Create({.context = own, .size = 64}, &target), UlxStatus::Ok);
    for (auto reason : {UlxFlushReason::OutOfChunkedPoolSpace, UlxFlushReason::GlFinish}) {
        // This entry stays behind at each flush. The store that follows it is taken, and its
        // memory must not be treated as if it still waited for the entry.
        own->HwInsertWaitForIdle(UlxCmdBufType::QueryBegin);
        own->cmdMgr->ConfirmEntries(UlxCmdBufType::QueryBegin);
        Store(own, target, 1, UlxCmdBufType::Main);
        own->cmdMgr->Flush(reason);
        // Busy or retired would both be right here. Pending would mean that a further flush is
        // needed, and no flush would ever change that.
        EXPECT_NE(target->UsageStatus(own, UlxAccessType::Read), UlxTimestampStatus::Pending);
    }
    target->DecRefCount(own);
}

TEST_F(CmdMgrTest, AMapInsideAFlushIsRefusedIfItNeedsThatFlush) {
    UlxGfxMem* idle = NewMemory();
    Store(context, memory, 1);
    // The block with a store needs the running flush to finish before it can be mapped, and a
    // flush can't wait for itself, so the map returns null. The other block has no commands and
    // can be mapped at once.
    InsideNextFlush([&] {
        EXPECT_EQ(memory->Map(context, 0, 0, UlxAccessType::Read), nullptr);
        EXPECT_NE(idle->Map(context, 0, 0, UlxAccessType::Read), nullptr);
    });
    Submit(context);
    // The error comes from the refused map, not from the store.
    EXPECT_EQ(context->GetError(), GLenum(GL_OUT_OF_MEMORY));
    idle->Unmap(context);
    idle->DecRefCount(context);
}

TEST_F(CmdMgrTest, APoolServesTheFlushThatItsExhaustionHasBegun) {
    // Two buffers of 4096 bytes hold eight pieces of 256 dwords. Fifty turns take at least fifty
    // pieces, so the pool runs out several times, and "more than three" submissions is a loose
    // bound.
    Settings().contextChunkedPoolSize = 4096;
    Settings().contextChunkedPoolMaxBuffers = 2;
    RenewWithMemory();
    auto takePiece = [&] {
        u32* words;
        u64 address;
        context->cmdMgr->GfxMemReferenced(
            context->chunkedMemPool->GetChunkedMemPoolSpaceAligned(256, 4, &words, &address),
            UlxAccessType::Read);
    };
    pvntest::StartLog();
    constexpr u32 kStores = 50;
    for (u32 i = 0; i < kStores; ++i) {
        // Set anew in each turn because any of the calls below may flush. The flush then needs a
        // piece of the very pool whose exhaustion has started it.
        InsideNextFlush(takePiece);
        takePiece();
        Store(context, memory, i);
    }
    Submit(context);
    const pvntest::Log log = pvntest::TakeLog();
    EXPECT_GT(log.submissions.size(), 3u);
    EXPECT_EQ(log.Count(Pm4Op::MemWrite), kStores);
    EXPECT_EQ(context->GetError(), GLenum(GL_NO_ERROR));
}

// The record that fills a stream is longer than the stream may be, so that a flush doesn't help.
TEST_F(CmdMgrTest, ARecordThatOutgrowsItsStreamIsReported) {
    // Two chunks of 16 dwords hold 32, while the 40 stores need at least 160. They form a single
    // record, as EndRecord comes only after the loop.
    Settings().renderStreamChunkDwords = 16;
    Settings().renderStreamMaxChunks = 2;
    RenewWithMemory();
    pvntest::StartLog();
    for (u32 i = 0; i < 40; ++i) WriteStore(context, memory, i, UlxCmdBufType::Render);
    EndRecord(context, UlxCmdBufType::Render);
    Submit(context);
    // None of the stores may run: a record is dropped as a whole, never cut.
    EXPECT_EQ(pvntest::TakeLog().Count(Pm4Op::MemWrite), 0u);
    EXPECT_EQ(context->GetError(), GLenum(GL_OUT_OF_MEMORY));
}

TEST_F(CmdMgrTest, AFullMainStreamIsIssuedWithoutAWait) {
    // The stream holds 128 dwords and the stores need at least 160, so at least one submission is
    // made within the loop.
    Settings().mainStreamChunkDwords = 64;
    Settings().maxMainStreamChunks = 2;
    RenewWithMemory();
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    for (u32 i = 1; i <= 40; ++i) Store(context, memory, i, UlxCmdBufType::Main);
    // Work runs only when waited for, so an untouched word shows that the submission of the full
    // stream didn't wait.
    EXPECT_GT(Word(memory), 40u) << "still the pattern of new memory";
    pvntest::Run();
    // What was submitted has run now, but the last store is still in the stream, so the word holds
    // an earlier value.
    EXPECT_LT(Word(memory), 40u);
    context->cmdMgr->Flush(UlxFlushReason::GlFinish);
    EXPECT_EQ(Word(memory), 40u);
}

TEST_F(CmdMgrTest, TheTapLearnsOfMemoryWhenItsRecordIsConfirmed) {
    // Static because the tap is a plain function pointer, and a lambda that converts to one can't
    // capture.
    static u64 announced;
    Settings().gfxMemReferenceTracking = true;
    auto original = std::exchange(device->pvn.tapMemoryReference,
                                  [](const UlxMemReferenceData* data) { announced = data->memory->gpuaddr; });
    announced = 0;
    WriteStore(context, memory, 1, UlxCmdBufType::Render);
    const u64 own = memory->GpuAddress();
    // The record is written but still open, and the tap must not hear of its memory yet.
    EXPECT_NE(announced, own);
    EndRecord(context, UlxCmdBufType::Render);
    EXPECT_EQ(announced, own);
    device->pvn.tapMemoryReference = original;
}

// Memory may run short, and the context flush, before commands are handed to the flush that is to take them.
TEST_F(CmdMgrTest, ConfirmedCommandsWaitUntilTheyAreTaken) {
    Settings().generalPoolMaxSize = 0;
    UlxContext* own = NewContext();  // its flushes take blits when there are any
    UlxGfxMem* target = nullptr;
    ASSERT_EQ(UlxGfxMem::Create({.context = own, .size = 64}, &target), UlxStatus::Ok);
    {
        // While this object lives, the commands count as confirmed but not yet handed over. The
        // flushes below must neither run nor drop them, nor let go of the memory, whose only other
        // reference is given up here.
        UlxOpenRecord record(own->cmdMgr);
        WriteStore(own, target, 1, UlxCmdBufType::Blit);
        own->cmdMgr->ConfirmEntries(UlxCmdBufType::Blit);
        target->DecRefCount(own);
        for (auto reason : {UlxFlushReason::OutOfSpace, UlxFlushReason::OutOfBuckets})
            own->cmdMgr->Flush(reason);
        // Hands the blit over: it tells the next flush that there is one to take.
        own->buckets->recorded |= UlxRecorded::kAsyncBlit;
    }
    pvntest::StartLog();
    Submit(own);
    // The log starts behind the two flushes, so exactly one write means that the store was neither
    // taken early nor lost.
    EXPECT_EQ(pvntest::TakeLog().Count(Pm4Op::MemWrite), 1u);
}

// Barriers without end, and never a draw.
TEST_F(CmdMgrTest, CommandsWithoutWorkDontFillAStreamForGood) {
    Settings().blitStreamChunkDwords = 64;
    UlxContext* own = NewContext();
    // The test never flushes by itself. At a dword or more for each entry, 5000 of them would need
    // 79 chunks of 64 dwords if all were kept.
    for (u32 i = 0; i < 5000; ++i) {
        own->HwInsertWaitForIdle(UlxCmdBufType::Blit);
        own->cmdMgr->ConfirmEntries(UlxCmdBufType::Blit);
    }
    EXPECT_EQ(own->GetError(), GLenum(GL_NO_ERROR));
}

TEST_F(CmdMgrTest, TheFlushAfterALossOfCommandsIsNotRun) {
    ExhaustMemory(true);
    // The first requests may still fit into memory the stream has, so it takes up to three to meet
    // the failure. The bound keeps the test from looping forever if the loss is never noticed.
    for (u32 i = 0; i < 3 && !context->cmdMgr->HasLostCommands(); ++i) {
        context->cmdMgr->GetCmdSpace(UlxCmdBufType::Render, 32768);
    }
    EXPECT_TRUE(context->cmdMgr->HasLostCommands());
    ExhaustMemory(false);
    // Memory is available again, but this store belongs to a flush that has already lost commands,
    // so it is dropped with the rest.
    Store(context, memory, 1);
    EXPECT_EQ(context->GetError(), GLenum(GL_OUT_OF_MEMORY));
    pvntest::StartLog();
    Submit(context);
    EXPECT_EQ(pvntest::TakeLog().packets.size(), 0u);
    EXPECT_EQ(context->GetError(), GLenum(GL_OUT_OF_MEMORY)) << "the store came behind the first error";
    // The loss ends with the flush that had it: the next store runs and leaves no error.
    Store(context, memory, 2);
    pvntest::StartLog();
    Submit(context);
    EXPECT_EQ(Word(memory), 2u);
    EXPECT_EQ(context->GetError(), GLenum(GL_NO_ERROR));
    // What the lost submissions would have told the GPU's caches is made up for.
    const pvntest::Log log = pvntest::TakeLog();
    EXPECT_TRUE(std::ranges::count(log.writes, PelkReg::CacheInvalidate, &pvntest::Log::Write::reg));
}

// A record of any stream that lacks memory stays out of both submissions that have a part of it.
TEST_F(CmdMgrTest, ARecordWhoseMemoryIsntHeldIsNotRun) {
    constexpr auto kStream = UlxCmdBufType::Blit;
    std::vector<UlxGfxMem*> used;
    // The next heap allocation fails from here on, and 0 switches that off. The failure is off
    // while blocks are created, so that only noting a reference can hit it. Each block is new and
    // needs an entry of its own.
    FailHeapAllocation(1);
    // Until the list of references has to grow.
    while (!context->cmdMgr->HasLostCommands()) {
        FailHeapAllocation(0);
        used.push_back(NewMemory());
        FailHeapAllocation(1);
        context->cmdMgr->GfxMemReferenced(used.back(), UlxAccessType::Write);
    }
    FailHeapAllocation(0);
    // The references were made for a record that is still open. This flush clears the mark of lost
    // commands, but the record goes on behind it and has to stay out of the next submission, too.
    context->cmdMgr->Flush(UlxFlushReason::OutOfBuckets);
    EXPECT_FALSE(context->cmdMgr->HasLostCommands());
    WriteStore(context, memory, 1, kStream);
    EndRecord(context, kStream);
    pvntest::StartLog();
    Submit(context);
    EXPECT_EQ(pvntest::TakeLog().packets.size(), 0u);
    EXPECT_EQ(context->GetError(), GLenum(GL_OUT_OF_MEMORY));
    for (UlxGfxMem* one : used) one->DecRefCount(context);
}

// The kernel refuses a submission: that is reported, and nobody waits for it.
TEST_F(CmdMgrTest, ARefusedSubmissionIsReportedAndPasses) {
    static int refusals;
    static decltype(device->pvn.commandIssueIb) issue;
    issue = device->pvn.commandIssueIb;
    // Refuses as often as the counter says and then passes on to the real call. The counter falls
    // below zero afterwards, which counts as no refusal.
    device->pvn.commandIssueIb = [](u32 pvnDevice, u32 pvnContext, const pvn_ibdesc* ibs, u32 count,
                                    u32* timestamp, u32 flags, pvn_syncobj* wait) {
        if (refusals-- > 0) return kPvnFailed;
        return issue(pvnDevice, pvnContext, ibs, count, timestamp, flags, wait);
    };
    Store(context, memory, 1);
    Submit(context);
    for (int tries : {1, 2}) {  // 2: also the timestamp alone is refused
        refusals = tries;
        // The timestamp that the refused store would have had. It must count as retired, or a
        // later wait for it would never end.
        UlxTimestamp refused = context->cmdMgr->CurrentTimestamp();
        Store(context, memory, 2);
        context->cmdMgr->Flush(UlxFlushReason::GlFinish);
        EXPECT_EQ(context->GetError(), GLenum(GL_OUT_OF_MEMORY));
        EXPECT_TRUE(IsRetired(refused));
        EXPECT_FALSE(memory->IsBusy(context));
        // The refused store has left no trace: the word is still that of the submission before the
        // loop.
        EXPECT_EQ(Word(memory), 1u);
        EXPECT_NE(memory->Map(context, 0, 0, UlxAccessType::Write), nullptr);
        memory->Unmap(context);
    }
    Store(context, memory, 3);
    Submit(context);
    EXPECT_EQ(Word(memory), 3u);
    device->pvn.commandIssueIb = issue;
}

// The first part of a flush runs, the rest is refused: the memory of both belongs to the GPU until the first
// part is done.
TEST_F(CmdMgrTest, WhatWasSubmittedBeforeARefusalStillRuns) {
    static decltype(device->pvn.commandIssueIb) issue;
    issue = device->pvn.commandIssueIb;
    Settings().generalPoolMaxSize = 0;  // released memory goes back to the kernel at once
    RenewWithMemory();
    UlxGfxMem* released = NewMemory();
    // Two timestamps for a flush let its first part be submitted on its own. The store and
    // submission that follow bring the new step into effect, as timestamps already given out keep
    // the old one.
    context->submit.timestampGranularity = 2;
    Store(context, memory, 0);
    Submit(context);
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    WriteStore(context, released, 1, UlxCmdBufType::Main);
    WriteStore(context, memory, 1, UlxCmdBufType::Main);
    EndRecord(context, UlxCmdBufType::Main);
    // Submitted as a part, the flush stays open, and the next call is the one that ends it.
    EXPECT_EQ(context->cmdMgr->IssuePendingIB1s(UlxFlushReason::Api, UlxSubmitFlag::kPartOfFlush),
              UlxStatus::Ok);
    device->pvn.commandIssueIb = [](u32, u32, const pvn_ibdesc*, u32, u32*, u32, pvn_syncobj*) {
        return kPvnFailed;
    };
    EXPECT_EQ(context->cmdMgr->IssuePendingIB1s(UlxFlushReason::Api, 0), UlxStatus::Failed);
    device->pvn.commandIssueIb = issue;
    // Nothing has waited yet, so the first part still has to write this block. Giving up the last
    // reference must not free it.
    released->DecRefCount(context);
    EXPECT_TRUE(memory->IsBusy(context));
    // The map waits for the first part, which makes it run. Its store is there afterwards.
    EXPECT_NE(memory->Map(context, 0, 0, UlxAccessType::Read), nullptr);
    EXPECT_EQ(Word(memory), 1u);
    memory->Unmap(context);
    context->GetError();
}

TEST_F(CmdMgrTest, ALostDeviceEndsAllWaits) {
    // Nothing runs unless the test asks for it, and after the loss it never does. The flush and
    // the wait below return only because the lost device ends them; otherwise the test would hang.
    pvntest::SetPace(pvntest::Pace::OnRequest);
    Store(context, memory, 1);
    Submit(context);
    pvntest::LoseDevice(GL_GUILTY_CONTEXT_RESET);
    Store(context, memory, 2);
    context->cmdMgr->Flush(UlxFlushReason::GlFinish);
    EXPECT_FALSE(memory->IsBusy(context));
    memory->WaitOnTimestamp(context);
    EXPECT_NE(context->GetError(), GLenum(GL_NO_ERROR));
}

TEST_F(CmdMgrTest, TimestampsGoOnWhenTheIdsStartAnew) {
    pvntest::SetPace(pvntest::Pace::OnRequest);
    // The ids are 32 bits wide, so steps of this size bring them round after five or six
    // submissions, and about three times in twenty.
    context->submit.timestampGranularity = 0x30000000;
    std::vector<UlxTimestamp> timestamps;
    for (u32 i = 0; i < 20; ++i) {
        timestamps.push_back(context->cmdMgr->CurrentTimestamp());
        Store(context, memory, i);
        Submit(context);
        // One submission completes in each turn from the third on, so the two latest are always
        // outstanding: at i = 5, timestamps 0 to 3 are retired and 4 and 5 are not.
        if (i >= 2) pvntest::Run(1);
        for (u32 t = 0; t <= i; ++t) EXPECT_EQ(IsRetired(timestamps[t]), t + 2 <= i) << t << " at " << i;
        // A timestamp that was just submitted is one step old, also when the ids have started anew
        // in between.
        i32 age = i == 0 ? -2 : 1;  // the first id is from before the change
        EXPECT_EQ(context->cmdMgr->TimestampAge(timestamps[i]), age);
    }
    EXPECT_GT(timestamps.back().epoch, 2u);
    EXPECT_EQ(context->cmdMgr->TimestampAge(timestamps.front()), -2);
}

// More submissions than there are timestamps: the rest go together.
TEST_F(CmdMgrTest, PartsOfAFlushHaveTimestampsOfTheirOwn) {
    // The submission that follows brings the new step into effect before the flush under test
    // begins.
    context->submit.timestampGranularity = 3;
    Store(context, memory, 0);
    Submit(context);
    pvntest::StartLog();
    UlxTimestamp whole = context->cmdMgr->CurrentTimestamp();
    for (u32 part = 1; part <= 5; ++part) {
        WriteStore(context, memory, part, UlxCmdBufType::Main);
        context->cmdMgr->CmdBuf(UlxCmdBufType::Main)->ConfirmEntries();
        const u32 flags = part != 5 ? UlxSubmitFlag::kPartOfFlush : 0;
        EXPECT_EQ(context->cmdMgr->IssuePendingIB1s(UlxFlushReason::Api, flags), UlxStatus::Ok);
        // The timestamp of the whole stays current until the fifth call, the one without
        // kPartOfFlush.
        EXPECT_EQ(context->cmdMgr->IsTimestampCurrent(whole), part != 5);
    }
    pvntest::Log log = pvntest::TakeLog();
    // With three timestamps for five parts, the first two go out alone and the other three
    // together. The last submission bears the id of the whole, so that waiting for it covers all
    // parts.
    EXPECT_EQ(log.submissions.size(), 3u);
    EXPECT_EQ(log.submissions.back().timestamp, whole.id);
    EXPECT_EQ(log.Count(Pm4Op::MemWrite), 5u);
}

TEST_F(CmdMgrTest, MemoryKnowsTheBucketsThatUseIt) {
    UlxBucketIdReference* const original = context->cmdMgr->bucketReference;
    UlxGfxMem* read = NewMemory();
    UlxBucketIdReference* buckets[3];
    // Stands in for the recording of three buckets: each gets a store to one block and a read of
    // another. The original reference is put back before the submission.
    for (UlxBucketIdReference*& bucket : buckets) {
        bucket = context->bucketIdReferencePool->GetObject();
        context->cmdMgr->bucketReference = bucket;
        Store(context, memory, 1);
        Read(context, read);
    }
    // The buckets have no ids yet. Memory refers to the shared objects, so the ids set below show
    // up without a new reference.
    EXPECT_EQ(memory->GetLastReferencingBucketId(context, UlxAccessType::Write), kUlxUnassignedBucketId);
    for (u32 i = 0; i < 3; ++i) buckets[i]->bucketId = 4 + i;
    EXPECT_EQ(read->GetLastReferencingBucketId(context, UlxAccessType::Read), 6u);
    EXPECT_EQ(memory->GetLastReferencingBucketId(context, UlxAccessType::Write), 6u);
    EXPECT_EQ(memory->GetLastWriteType(context), UlxAccessType::ByShader);
    EXPECT_TRUE(memory->IsReadAsyncOnlyCurrentContext(context));
    EXPECT_FALSE(memory->IsWrittenAsyncOnlyCurrentContext(context));
    context->cmdMgr->bucketReference = original;
    Submit(context);
    // Once submitted, the memory has no bucket left that it would have to wait for.
    EXPECT_EQ(memory->GetLastReferencingBucketId(context, UlxAccessType::Write), kUlxInvalidBucketId);
    EXPECT_FALSE(memory->IsWrittenCurrentContext(context));
    for (UlxBucketIdReference* bucket : buckets) bucket->DecRefCount();
    read->DecRefCount(context);
}

TEST_F(CmdMgrTest, ProfilingTellsOfTheSubmissionItWasAskedFor) {
    UlxCmdBatchProfiling* profiling = context->cmdMgr->Profiling();
    pvn_profile profile = {};
    Store(context, memory, 1);
    Submit(context);
    // The request is for the submission that comes next, so its timestamp is taken now. Nobody has
    // asked yet, hence the bad data.
    UlxTimestamp timestamp = context->cmdMgr->CurrentTimestamp();
    EXPECT_EQ(profiling->RetrieveData(timestamp, &profile), UlxStatus::BadData);
    EXPECT_EQ(profiling->RequestProfiling(), UlxStatus::Ok);
    // Asking twice for the same submission is allowed and changes nothing.
    EXPECT_EQ(profiling->RequestProfiling(), UlxStatus::Ok);
    for (u32 i = 0; i < 3; ++i) {
        Store(context, memory, i);
        Submit(context);
    }
    // A null pointer only asks whether the data is there and leaves it in place. The next call
    // takes it, after which it is gone.
    EXPECT_EQ(profiling->RetrieveData(timestamp, nullptr), UlxStatus::Ok);
    EXPECT_EQ(profiling->RetrieveData(timestamp, &profile), UlxStatus::Ok);
    EXPECT_LE(profile.issuedTicks, profile.startedTicks);
    EXPECT_LE(profile.startedTicks, profile.doneTicks);
    EXPECT_GT(profile.issuedTicks, 0u);
    EXPECT_EQ(profiling->RetrieveData(timestamp, &profile), UlxStatus::BadData);
}

TEST_F(CmdMgrTest, AnUnusuallyHeavyFrameAsksForPower) {
    // All areas below exceed this minimum, so the comparison with earlier frames decides. Three
    // times the usual 2000 isn't enough, 100000 is, and the next ordinary frame takes the
    // constraint back.
    Settings().maxPowerMinArea = 1000;
    auto swap = [&](u64 area) {
        context->cmdMgr->SetSubmitProperties({UlxFlushReason::Swap, area});
        return pvntest::Power().constraint;
    };
    for (int i = 0; i < 5; ++i) EXPECT_EQ(swap(2000), 0u) << "nothing to compare with yet";
    EXPECT_EQ(swap(6000), 0u);
    EXPECT_EQ(swap(100000), 1u);
    EXPECT_EQ(swap(2000), 0u);
}

TEST_F(CmdMgrTest, SubmittedStreamsAreDumped) {
    Settings().pm4Dump = true;
    RenewWithMemory();
    Store(context, memory, 0xCAFE);
    Submit(context);
    std::string submitted, chained;
    for (const auto& entry : std::filesystem::directory_iterator(PhoneFile("/data/vendor/gpu"))) {
        std::string name = entry.path().filename();
        // A name that begins with this prefix is a buffer handed to the kernel, and one that has
        // it further on is a stream it leads to. Other files in the directory are left alone.
        std::string* text = name.starts_with("cmdbuf_") ? &submitted : &chained;
        if (name.find("cmdbuf_") == std::string::npos) continue;
        *text += ReadPhoneFile("/data/vendor/gpu/" + name);
        std::filesystem::remove(entry.path());
    }
    EXPECT_NE(submitted.find("// IB1 GPUADDR: "), std::string::npos);
    // The stored value is in the stream, while the submitted buffer only points there.
    EXPECT_EQ(submitted.find("0000cafe"), std::string::npos);
    EXPECT_NE(chained.find("0000cafe"), std::string::npos);
}

// A context lives and works through the failure of any allocation, and leaves nothing behind.
TEST_F(CmdMgrTest, EveryAllocationMayFail) {
    static unsigned untilFailure;
    static decltype(device->pvn.memoryAlloc) allocate;
    // Lists that grow in small steps allocate more often, which gives more places to fail.
    Settings().pendingAllocationListGrowth = 4;
    Settings().generalPoolMaxSize = 1 << 16;
    std::size_t gpuMemory = pvntest::LiveMemory().size();

    // Takes over the context and destroys it even if Init has failed halfway, so cleaning up after
    // a partial start is tested as well.
    auto liveAndWork = [&](StreamContext* own) {
        UlxContextCreateData data = {.device = device, .shareContext = context, .version = {3, 2}};
        if (own->Init(data) == UlxStatus::Ok) {
            for (u32 i = 0; i < 6; ++i) {
                UlxGfxMem* one = nullptr;
                (void)UlxGfxMem::Create({.context = own, .size = 4096, .renamable = true}, &one);  // may fail
                if (!one) continue;
                Store(own, one, i);
                Store(own, memory, i);
                // The block has a store outstanding, so renaming may give it other memory, and the
                // second store then goes there while the first still needs the old.
                one->RenameAllocation(own, UlxRenameUseCase::WhenBusy);
                Store(own, one, i);
                one->DecRefCount(own);
            }
            Submit(own);
        }
        own->Destroy();
    };

    bool failed = true;
    // Lets the first allocation fail, then the second, and so on. The loop ends with the first run
    // that needed fewer than n allocations, which the harness reports by returning false.
    for (unsigned n = 1; failed; ++n) {
        SCOPED_TRACE(n);
        std::size_t heap = LiveHeapAllocations();
        // Created before the failure is armed, as the test itself couldn't go on without the
        // object.
        auto* own = new StreamContext;
        FailHeapAllocation(n);
        liveAndWork(own);
        failed = FailHeapAllocation(0);
        EXPECT_EQ(LiveHeapAllocations(), heap);
        EXPECT_EQ(pvntest::LiveMemory().size(), gpuMemory);
    }
    // GPU memory is tried for several times, so it stays out.
    allocate = device->pvn.memoryAlloc;
    device->pvn.memoryAlloc = [](u32 pvnDevice, u32 size, u32 flags, pvn_memdesc* out) {
        // The first allocations succeed and all later ones are refused, unlike on the heap, where
        // a single one fails.
        if (untilFailure != 0) return --untilFailure, allocate(pvnDevice, size, flags, out);
        return kPvnNoMemory;
    };
    for (unsigned n = 0; n < 20; ++n) {
        SCOPED_TRACE(n);
        untilFailure = n;
        liveAndWork(new StreamContext);
        EXPECT_EQ(pvntest::LiveMemory().size(), gpuMemory);
    }
    device->pvn.memoryAlloc = allocate;
}

TEST_F(CmdMgrTest, AContextNeedsOneOfTheKernel) {
    auto create = device->pvn.contextCreate;
    auto open = device->pvn.deviceOpen;
    device->pvn.contextCreate = [](u32, u32, u32) { return kPvnInvalidContext; };
    EXPECT_EQ(NewContext(), nullptr);
    EXPECT_EQ(status, UlxStatus::Failed);
    // Put back before the next part, so that only the opening of the device fails there.
    device->pvn.contextCreate = create;
    device->pvn.deviceOpen = [](u32, u32) { return 0u; };
    EXPECT_EQ(NewContext(), nullptr);
    EXPECT_EQ(status, UlxStatus::Failed);
    device->pvn.deviceOpen = open;
}

// Once the pools are filled, the everyday round costs no allocation.
TEST_F(CmdMgrTest, ASteadyLoopAllocatesNothing) {
    std::vector<UlxGfxMem*> used;
    for (int i = 0; i < 50; ++i) used.push_back(NewMemory());
    auto round = [&](u32 i) {
        for (UlxGfxMem* one : used) Store(context, one, i);
        Submit(context);
    };
    // Ten rounds let pools and lists reach the size that this load needs.
    for (u32 i = 0; i < 10; ++i) round(i);
    std::size_t gpuMemory = pvntest::LiveMemory().size();
    // The very first heap allocation in the thousand rounds would fail, and the call below would
    // report it.
    FailHeapAllocation(1);
    for (u32 i = 0; i < 1000; ++i) round(i);
    EXPECT_FALSE(FailHeapAllocation(0)) << "something was allocated";
    EXPECT_EQ(pvntest::LiveMemory().size(), gpuMemory);
    for (UlxGfxMem* one : used) one->DecRefCount(context);
}

}  // namespace
