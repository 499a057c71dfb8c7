/*
 * Checks that recorded commands are submitted once and in the order of their streams, that
 * contexts of one share group can submit from separate threads, and that a fence opens behind the
 * work recorded before it. Record puts a register write into a stream and sets a flag; Flush
 * submits what the flags announce and clears them. The written values identify the commands in the
 * log of pvntest.
 */
#include <thread>

#include "tests/harness/contexttest.h"
#include "ulx/object/ulxsync.h"

namespace {
class SubmitTest : public ContextTest {
protected:
    // A command that the log shows, in a stream that the flag asks to submit.
    static void Record(UlxContext* in, u32 value, UlxCmdBufType type = UlxCmdBufType::Main,
                       UlxRecordedFlags flag = UlxRecorded::kDraw) {
        // One word for the packet header and one for the register's value. Both are filled in
        // before ConfirmEntries.
        u32* cmd = in->cmdMgr->GetCmdSpace(type, 2);
        cmd[0] = Pm4WriteRegs(PelkReg::ScopeData, 1);
        cmd[1] = value;
        in->cmdMgr->CmdBuf(type)->ConfirmEntries();
        in->buckets->recorded |= flag;
    }
};

TEST_F(SubmitTest, AFlushSubmitsTheRecordedCommandsOnce) {
    pvntest::StartLog();
    // Recorded as 4, 3, 1, 2 and expected as 1, 2, 3, 4: the submission puts the main stream
    // before Blit and Blit before Decompress, whatever was recorded first. Within a stream the
    // order is kept.
    Record(context, 4, UlxCmdBufType::Decompress, UlxRecorded::kResolvePass);
    Record(context, 3, UlxCmdBufType::Blit, UlxRecorded::kAsyncBlit);
    Record(context, 1);
    Record(context, 2);
    context->cmdMgr->Flush(UlxFlushReason::Api);
    // Nothing is left to submit, so the log must still show a single submission.
    context->cmdMgr->Flush(UlxFlushReason::Api);
    pvntest::Log log = pvntest::TakeLog();
    EXPECT_EQ(log.submissions.size(), 1u);
    std::vector<u32> values;
    for (auto [reg, value] : log.writes) {
        if (reg == PelkReg::ScopeData) values.push_back(value);
    }
    EXPECT_EQ(values, std::vector<u32>({1, 2, 3, 4}));
    EXPECT_FALSE(context->buckets->recorded.Has(UlxRecorded::kUnsubmitted));
}

TEST_F(SubmitTest, ContextsSubmitFromTheirOwnThreads) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        // The contexts are created here, one after the other, and each is then used by one thread.
        // What the threads have in common is the share group and the device.
        UlxContext* own = NewSharingContext(context);
        threads.emplace_back([own] {
            for (u32 n = 0; n < 200; ++n) {
                Record(own, n);
                own->cmdMgr->Flush(UlxFlushReason::Api);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
}

TEST_F(SubmitTest, AFenceIsSignalledBehindTheRecordedWork) {
    auto signalled = [this](const UlxSyncObject* sync) {
        // A timeout of 0 asks for the present state without waiting.
        return device->pvn.syncObjWait(sync->kernelSync, 0) == 0;
    };
    pvntest::SetPace(pvntest::Pace::OnRequest);
    UlxSyncObject* idle = nullptr;
    UlxSyncObject* behindWork = nullptr;
    ASSERT_EQ(UlxSyncObject::Create(context, GL_SYNC_GPU_COMMANDS_COMPLETE, 0, &idle), UlxStatus::Ok);
    // Nothing was recorded before this fence, so it is open from the start, without a Run.
    EXPECT_TRUE(signalled(idle));
    Record(context, 1);
    // Creating the fence has to submit the recorded draw as well: no Flush follows, and yet Run is
    // enough to open it.
    ASSERT_EQ(UlxSyncObject::Create(context, GL_SYNC_GPU_COMMANDS_COMPLETE, 0, &behindWork), UlxStatus::Ok);
    EXPECT_FALSE(signalled(behindWork));
    pvntest::Run();
    EXPECT_TRUE(signalled(behindWork));
    idle->Destroy(context);
    behindWork->Destroy(context);

    // The work is refused, so there is nothing to wait for.
    static decltype(device->pvn.commandIssueIb) issue;
    // The entry is replaced just for the creation of the fence and put back straight after it, so
    // that later calls reach the real function again.
    issue = device->pvn.commandIssueIb;
    device->pvn.commandIssueIb = [](u32, u32, const pvn_ibdesc*, u32, u32*, u32, pvn_syncobj*) {
        return kPvnFailed;
    };
    Record(context, 1);
    ASSERT_EQ(UlxSyncObject::Create(context, GL_SYNC_GPU_COMMANDS_COMPLETE, 0, &idle), UlxStatus::Ok);
    device->pvn.commandIssueIb = issue;
    EXPECT_TRUE(signalled(idle));
    idle->Destroy(context);
}
}  // namespace
