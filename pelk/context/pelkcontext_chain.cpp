#include "pelk/context/pelkcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/stream/ulxcmdmgr.h"

// The main stream holds few commands of its own: it calls what was recorded in the other streams, slice by
// slice, as second-level buffers.

namespace {
constexpr u32 kMarkChains = 1u << 1;  // a bit of the setting commandStreamMarkers
constexpr u32 kChainMarker = 0xFBBB1A1A;
}  // namespace

void PelkContext::InsertChainMarker(UlxCmdBufType from) {
    if (!(settings->commandStreamMarkers & kMarkChains)) return;
    const u32 info[] = {kChainMarker, 1, u32(from)};
    u32 dwords = u32(std::size(info));
    u32* cmd = cmdMgr->GetCmdSpace(UlxCmdBufType::Main, HwSizeOfNopWithDbgInfo(dwords));
    HwAddNopWithDbgInfo(cmd, dwords, info);
}

void PelkContext::InsertChainedBufDesc(const UlxBufferDescList& slices) {
    for (const UlxBufferDesc* slice = slices.First(); slice; slice = slice->next) {
        u64 address = slice->GpuAddress(slice->startDwords);
        u32* cmd = cmdMgr->GetCmdSpace(UlxCmdBufType::Main, 4);
        cmd[0] = Pm4Packet(Pm4Op::IndirectBuffer, 3);
        cmd[1] = u32(address);
        cmd[2] = u32(address >> 32);
        cmd[3] = slice->usedDwords;
        cmdMgr->GfxMemConfirmed(slice->gfxMem, UlxAccessType::Read);
        if (cmdMgr->HasLostCommands()) continue;  // `cmd` isn't in the stream
        cmdMgr->CmdBuf(UlxCmdBufType::Main)->AddIndirectBufferReference(*slice, cmd);
    }
}

void PelkContext::InsertIndirectBuffer2Chain(UlxCmdBufType type) {
    InsertChainMarker(type);
    UlxBufferDescList slices;
    if (cmdMgr->CmdBuf(type)->TakeUnbucketedEntries(&slices) != UlxStatus::Ok) cmdMgr->LoseCommands();
    InsertChainedBufDesc(slices);
    while (UlxBufferDesc* slice = slices.TakeFirst()) cmdMgr->RecycleBucketBufDesc(slice);
}

void PelkContext::HwInsertAsyncBltPass() {
    InsertIndirectBuffer2Chain(UlxCmdBufType::Blit);
}

void PelkContext::HwInsertResolvePass() {
    InsertIndirectBuffer2Chain(UlxCmdBufType::Decompress);
}
