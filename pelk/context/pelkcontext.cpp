#include "pelk/context/pelkcontext.h"

#include <algorithm>

#include "pelk/context/pelkstatebuffer.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/stream/ulxcmdmgr.h"

static_assert(kUlxLongestPacket == 1 + kPm4MaxPayload);

UlxStatus PelkContext::HwInit() {
    UlxStatus status = workarounds.Init(*device);
    if (status != UlxStatus::Ok) return status;
    status = UlxGfxMem::Create({.context = this, .size = 8}, &syncMemory);
    if (status != UlxStatus::Ok) return status;
    if (settings->drawStateGroupMask) {
        stateBuffer = PelkStateBuffer::Create(this);
        if (!stateBuffer) return UlxStatus::OutOfMemory;
    }
    return UlxStatus::Ok;
}

PelkContext::~PelkContext() {
    if (stateBuffer) stateBuffer->Destroy();
    if (syncMemory) syncMemory->DecRefCount(this);
}

u32* PelkContext::HwAddNop(u32* cmd, u32 dwords) {
    *cmd = Pm4Packet(Pm4Op::Nop, dwords);
    return cmd + 1 + dwords;
}

u32* PelkContext::HwAddNopWithDbgInfo(u32* cmd, u32 dwords, const u32* info) {
    std::copy_n(info, dwords, cmd + 1);
    return HwAddNop(cmd, dwords);
}

void PelkContext::WriteSetDrawStateGroupInfo(UlxCmdBufType type, std::span<const u32> infos) {
    u32 dwords = kPelkDrawStateEntryDwords * u32(infos.size());
    u32* cmd = cmdMgr->GetCmdSpace(type, 1 + dwords);
    *cmd++ = Pm4Packet(Pm4Op::SetDrawState, dwords);
    for (u32 info : infos) cmd = PelkWriteDrawStateEntry(cmd, info, 0);
}

u32* PelkContext::ConvertChainedBufDescToSetDrawState(u32* cmd, const UlxBufferDescList& chained,
                                                      u32 baseId) {
    if (chained.Count() == 0) return cmd;
    *cmd++ = Pm4Packet(Pm4Op::SetDrawState, kPelkDrawStateEntryDwords * chained.Count());
    u32 id = baseId;
    for (const UlxBufferDesc* desc = chained.First(); desc; desc = desc->next) {
        cmdMgr->GfxMemConfirmed(desc->gfxMem, UlxAccessType::Read);
        cmd = PelkWriteDrawStateEntry(
            cmd, id++ << kPm4DrawStateGroupShift | kPm4DrawStateChained | desc->usedDwords,
            desc->GpuAddress(desc->startDwords));
    }
    return cmd;
}

bool PelkContext::HwMetaSurfaceClearsEnabled() const {
    auto compresses = [](u32 mode) { return mode == 0 || mode == 3; };
    return settings->lrzMode != 1 || compresses(settings->colorFenkMode) ||
           compresses(settings->depthFenkMode);
}

bool PelkContext::HwInvalidTextureAllocRequired() const {
    return workarounds.Has(PelkErratum::InvalidTextureNeedsMemory);
}

u32 PelkContext::HwGetHighestBankBit() const {
    return settings->highestBankBit;
}

u64 PelkContext::HwGMemVirtualBaseAddress() const {
    return device->info.gmem_gpubaseaddr;
}
