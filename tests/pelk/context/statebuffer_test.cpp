/*
 * Checks how draw state groups are built, kept and sent to the GPU. Building or resetting a group
 * makes it dirty, and the next flush names the dirty groups in one set-draw-state packet. The
 * fixture's Flush writes that packet, clears the dirty marks, submits and returns the log of what
 * the GPU received. Further tests cover nops and recorded commands that are replayed as a group.
 */
#include "pelk/context/pelkstatebuffer.h"

#include <algorithm>
#include <array>

#include "pelk/context/pelkcontext.h"
#include "tests/harness/contexttest.h"

namespace {
using Group = PelkSetDrawStateGroupId;

class StateBufferTest : public ContextTest {
protected:
    // A group that writes `value` to a register of its own.
    void Build(Group id, u32 value) {
        // A header for one register and its value, so the packets below give these groups a size
        // of 2.
        u32* cmd = groups().GetCmdSpace(id, 2);
        cmd[0] = Pm4WriteRegs(Register(id), 1);
        cmd[1] = value;
    }
    // Each group has a register to itself, so no group can hide the write of another.
    static u32 Register(Group id) { return 0xE500 + u32(id); }

    // The set-draw-state packets of a flush, and the registers that the groups wrote.
    pvntest::Log Flush() {
        pvntest::StartLog();
        groups().FlushDrawStateGroups(UlxCmdBufType::Main);
        // Without this the groups would be named again by the next flush. It comes after the
        // packet is written, which depends on the marks.
        groups().ClearDirty();
        context->cmdMgr->ConfirmEntries(UlxCmdBufType::Main);
        context->cmdMgr->Flush(UlxFlushReason::Api);
        return pvntest::TakeLog();
    }

    PelkContext* pelk() { return static_cast<PelkContext*>(context); }
    PelkStateBuffer& groups() { return *pelk()->stateBuffer; }
};

TEST_F(StateBufferTest, OnePacketNamesTheGroupsThatChanged) {
    Build(Group::Blend, 3);
    Build(Group::Viewport, 1);
    groups().ResetStateGroup(Group::VertexOffsets);
    pvntest::Log log = Flush();
    ASSERT_EQ(log.Count(Pm4Op::SetDrawState), 1u);
    const std::vector<u32>& entries = log.Find(Pm4Op::SetDrawState)->payload;
    // Three words for each group: the id in the top byte with the size or flags, then the address
    // in two halves. Viewport comes before Blend although it was built later, and the group that
    // was reset has no address.
    ASSERT_EQ(entries.size(), 9u);
    EXPECT_EQ(entries[0], u32(Group::Viewport) << 24 | 2);
    EXPECT_EQ(entries[3], u32(Group::Blend) << 24 | 2);
    EXPECT_EQ(entries[6], u32(Group::VertexOffsets) << 24 | kPm4DrawStateDisable);
    EXPECT_EQ(entries[7] | entries[8], 0u);

    EXPECT_EQ(Flush().Count(Pm4Op::SetDrawState), 0u);
}

TEST_F(StateBufferTest, AGroupOfTheComingDrawIsRebuiltInPlace) {
    u32* words = groups().GetCmdSpace(Group::Constants, 4);
    EXPECT_EQ(groups().GetCmdSpace(Group::Constants, 4), words);
    EXPECT_NE(groups().GetCmdSpace(Group::Constants, 8), words);
    // Back to 4 words, so that the size can't be the reason for the new space after ClearDirty.
    words = groups().GetCmdSpace(Group::Constants, 4);
    groups().ClearDirty();
    EXPECT_NE(groups().GetCmdSpace(Group::Constants, 4), words) << "recorded draws still read it";
}

// While the groups of a draw are built, the pool gives back all memory that it can do without.
TEST_F(StateBufferTest, GroupsKeepTheirMemory) {
    // GetCmdSpace counts in words of 4 bytes, so the request for this group is as many bytes as
    // the pool setting says.
    const u32 chunk = Settings().contextChunkedPoolSize / 4;
    Build(Group::Viewport, 1);
    groups().GetCmdSpace(Group::Constants, chunk);
    Build(Group::Blend, 3);
    context->RunMempoolGarbageCollection(true);
    // Its space was never filled, so the GPU must not get to run it.
    groups().ResetStateGroup(Group::Constants);
    EXPECT_EQ(Flush().Count(Pm4Op::SetDrawState), 1u);
}

TEST_F(StateBufferTest, WithoutGroupsInTheSettingsThereIsNone) {
    Settings().drawStateGroupMask = 0;
    RenewContext();
    EXPECT_EQ(pelk()->stateBuffer, nullptr);
}

TEST_F(StateBufferTest, NopsAreSkippedByTheGpu) {
    const u32 info[] = {0xFBBB0A0A, 8, 15};
    // Even a nop without payload takes up space. The sizes are asked for beforehand and must match
    // exactly what the two calls write.
    u32 words = context->HwSizeOfNop(0) + context->HwSizeOfNopWithDbgInfo(3);
    u32* start = context->cmdMgr->GetCmdSpace(UlxCmdBufType::Main, words);
    u32* end = context->HwAddNopWithDbgInfo(context->HwAddNop(start, 0), 3, info);
    EXPECT_EQ(end, start + words);
    const pvntest::Log log = Flush();
    // Index 1 is the second nop, the one with the three words of info.
    EXPECT_EQ(log.Find(Pm4Op::Nop, 1)->payload, std::vector<u32>(info, info + 3));
}

TEST_F(StateBufferTest, RecordedCommandsAreReplayedAsGroups) {
    pvntest::SetPixelWork(false);
    constexpr u32 kFirstGroup = 20;
    UlxCmdBuf* recorded = context->cmdMgr->CmdBuf(UlxCmdBufType::Blit);
    u32* cmd = recorded->GetSpace(2, true);
    cmd[0] = Pm4WriteRegs(PelkReg::ScopeData, 1);
    cmd[1] = 77;
    recorded->ConfirmEntries();
    UlxBufferDescList slices;
    // Takes the entries out of the blit buffer, so the flush won't submit them there and the value
    // 77 can reach its register only through the group.
    ASSERT_EQ(recorded->TakeUnbucketedEntries(&slices), UlxStatus::Ok);

    cmd = context->cmdMgr->GetCmdSpace(UlxCmdBufType::Main, 4);
    Pm4Writer out(cmd);
    pelk()->ConvertChainedBufDescToSetDrawState(out, slices, kFirstGroup);
    // One packet header and three words for the single slice.
    EXPECT_EQ(out.Size(), 4u);
    // The entries were taken from the manager, so the test has to hand the descriptor back.
    context->cmdMgr->RecycleBucketBufDesc(slices.TakeFirst());
    cmd = context->cmdMgr->GetCmdSpace(UlxCmdBufType::Main, 4);
    *cmd = Pm4Packet(Pm4Op::Draw, 3);
    std::fill_n(cmd + 1, 3, 0);
    // Follows the draw in the stream, so the group is still on when the draw runs.
    pelk()->WriteSetDrawStateGroupInfo(UlxCmdBufType::Main, std::array{kPm4DrawStateDisableAll});
    pvntest::Log log = Flush();
    EXPECT_EQ(log.Find(Pm4Op::SetDrawState)->payload[0], kFirstGroup << 24 | kPm4DrawStateChained | 2);
    EXPECT_EQ(log.Find(Pm4Op::SetDrawState, 1)->payload, std::vector<u32>({kPm4DrawStateDisableAll, 0, 0}));
    EXPECT_EQ(log.Reg(*log.Find(Pm4Op::Draw), PelkReg::ScopeData), 77u);
}
}  // namespace
