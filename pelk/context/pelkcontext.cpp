/*
 * Brings up and tears down what a Pelk context owns, and writes a few small packets. HwInit
 * derives the constant limits first, then creates the helper objects one by one and last hands
 * settings to the shader compiler; the destructor undoes this in reverse and copes with a bring-up
 * that stopped half way. Draw-state groups exist just if the settings name some: stateBuffer and
 * stateGroupMask are then set together, and FlushStateGroups sends what has changed. Other methods
 * answer the generic driver from settings, errata and device data.
 */
#include "pelk/context/pelkcontext.h"

#include <algorithm>

#include "blt/bltclient.h"
#include "pelk/context/pelkpreemption.h"
#include "pelk/context/pelkstatebuffer.h"
#include "pelk/query/pelkglobalcounters.h"
#include "pelk/state/pelkstate.h"
#include "pelk/tiling/pelktiling.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/program/ulxshadercompiler.h"
#include "ulx/util/ulxmem.h"

// One header dword plus the longest payload: the generic limit and the packet format have to
// change together.
static_assert(kUlxLongestPacket == 1 + kPm4MaxPayload);

UlxStatus PelkContext::HwInit() {
    SetConstantLimits();
    ULX_TRY(workarounds.Init(*device));
    ULX_TRY(UlxGfxMem::Create({.context = this, .size = 8}, &syncMemory));
    state = new (std::nothrow) PelkState(*this);
    if (!state) return UlxStatus::OutOfMemory;
    if (settings->drawStateGroupMask) {
        stateBuffer = PelkStateBuffer::Create(this);
        if (!stateBuffer) return UlxStatus::OutOfMemory;
        // Drops bits beyond the last group: with a Count of 5 the mask is 0x1F, and a setting of
        // 0x23 becomes 0x03. If the setting is 0, the mask stays 0 and UsesStateGroup keeps
        // callers away from the null stateBuffer.
        stateGroupMask = settings->drawStateGroupMask & ((1u << u32(PelkSetDrawStateGroupId::Count)) - 1);
    }
    ULX_TRY(PelkGlobalCounters::Create(this, &globalCounters));
    ULX_TRY(PelkTiling::Create(this, &tiling));
    ULX_TRY(PelkPreemption::Create(this, &preemption));
    ApplyCompilerOptions();
    return UlxStatus::Ok;
}

PelkContext::~PelkContext() {
    if (preemption) preemption->Destroy();
    if (tiling) tiling->Destroy();
    if (globalCounters) globalCounters->Destroy();
    if (stateBuffer) stateBuffer->Destroy();
    delete state;
    if (syncMemory) syncMemory->DecRefCount(this);
}

// A shader may come to run in any pipeline, so it has to do with its stage's static share.
void PelkContext::SetConstantLimits() {
    const PelkCacheShares shares = PelkCacheDistribution::SetupGfxStaticConstantCacheDistr(*settings);
    for (UlxShaderStage stage : PelkStagesOf(PelkWork::Draw)) {
        constantStorageSizes[u32(stage)] = shares[UlxHwShaderTypeOf(stage)].size * kPelkConstantUnitVectors;
    }
    // Four components make a vector, and the result is rounded down to whole units: 1030
    // components give 257 vectors, of which units of 4 would leave 256.
    const u32 computeVectors = settings->maxComputeUniformComponents / 4;
    constantStorageSizes[u32(UlxShaderStage::Compute)] =
        computeVectors / kPelkConstantUnitVectors * kPelkConstantUnitVectors;
}

void PelkContext::ApplyCompilerOptions() {
    constexpr u32 kDebuggerMarkBytes = 8;
    const auto evaluates = [this](PelkBooleanBranchingMode constants) {
        return (settings->booleanBranchingMode & u32(constants)) != 0;
    };

    // The compiler belongs to the device, so these options reach beyond this context.
    UlxShaderCompiler* compiler = device->shaderCompiler;
    if (!compiler) return;
    if (evaluates(PelkBooleanBranchingMode::NamedConstants)) compiler->EnableNamedConstBrac();
    if (evaluates(PelkBooleanBranchingMode::DefaultBlock)) compiler->EnableDefaultUBOBrac();
    if (evaluates(PelkBooleanBranchingMode::UniformBlocks)) compiler->EnableUserUBOBrac();
    if (settings->privateMemLayout != 0) compiler->ForcePrivateMemLayout(settings->privateMemLayout);
    if (settings->shaderDebuggerMarks && settings->shaderDebuggerIds[0]) {
        compiler->extraCodeSize = kDebuggerMarkBytes;
    }
}

void PelkContext::FlushStateGroups(UlxCmdBufType type) {
    if (stateBuffer && stateBuffer->DirtyMask()) stateBuffer->FlushDrawStateGroups(type);
}

// The header counts the payload alone, so 3 dwords take 4 words of the stream. The payload is left
// as it stands; HwAddNopWithDbgInfo relies on that and fills it in first.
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
    // No content belongs to these infos, hence the address of 0.
    for (u32 info : infos) cmd = PelkWriteDrawStateEntry(cmd, info, 0);
}

void PelkContext::ConvertChainedBufDescToSetDrawState(Pm4Writer& out, const UlxBufferDescList& chained,
                                                      u32 baseId) {
    // An empty list would leave a packet without entries.
    if (chained.Count() == 0) return;
    out.Words(Pm4Packet(Pm4Op::SetDrawState, kPelkDrawStateEntryDwords * chained.Count()));
    u32 id = baseId;
    for (const UlxBufferDesc* desc = chained.First(); desc; desc = desc->next) {
        cmdMgr->GfxMemConfirmed(desc->gfxMem, UlxAccessType::Read);
        // The length shares its word with the flag and the group number, so it must stay below
        // their bits. Ids count up in list order: with a baseId of 4, the third slice becomes
        // group 6.
        out.Words(id++ << kPm4DrawStateGroupShift | kPm4DrawStateChained | desc->usedDwords,
                  Pm4Address{desc->GpuAddress(desc->startDwords)});
    }
}

bool PelkContext::HwMetaSurfaceClearsEnabled() const {
    return PelkLrzMode(settings->lrzMode) != PelkLrzMode::Off ||
           PelkAllowsFenk(settings->colorFenkMode, PelkFenkMode::OptionB) ||
           PelkAllowsFenk(settings->depthFenkMode, PelkFenkMode::OptionB);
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

void PelkContext::HwOverrideBltLibCreateData(BltCreate* create) const {
    create->hw.devOptions.bit1 = settings->shaderDebuggerMarks;
    create->hw.hwConfig.erratum = workarounds.Has(PelkErratum::BlitterBank);
    // Nine bits are kept, so 511 is the highest limit that gets through.
    create->hw.hwConfig.maxK2dBands = settings->bltK2dBandLimit & 0x1FF;
}
