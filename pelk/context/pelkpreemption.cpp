/*
 * Lets the GPU change to another context at chosen points and restores what this one needs when it
 * returns. The render-mode, yield and checkpoint packets share the resume information of
 * WriteResumeInfo, which names the postamble to run when the context gives way. BeginBucket,
 * InsertRenderPassCheckpoint and EndBucket place these packets around a bucket's passes as the
 * preemption level demands. For dispatches, GenerateCsCheckpointPreamble collects the state in
 * checkpointState, and InsertComputeCheckpoint then writes it into the stream and drops it.
 */
#include "pelk/context/pelkpreemption.h"

#include <optional>

#include "log/scope/ulxgpuscope.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/object/pelkformatutils.h"
#include "pelk/packet/pelkdrawfields.h"
#include "pelk/packet/pelkfields.h"
#include "pelk/query/pelkglobalcounters.h"
#include "pelk/state/pelkstate.h"
#include "pelk/tiling/pelkchain.h"
#include "pelk/tiling/pelktiling.h"
#include "ulx/context/ulxactivequeries.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxref.h"

namespace {

using Mode = UlxRenderMode;
using Counter = PelkPreemptionCounterOffset;
using List = UlxBucketDescList;
constexpr UlxCmdBufType kMain = UlxCmdBufType::Main;

using Level = PelkPreemptionLevel;
Level LevelOf(const PelkContext* context) {
    return Level(context->settings->preemptionLevel);
}

// Binned rendering falls under Direct here; InsertRenderPassCheckpoint names the binned counter
// itself, and only then can WriteSetRenderMode use the binned code.
Counter CounterOf(Mode mode) {
    return mode == Mode::HwVizBinning ? Counter::Visibility : Counter::Direct;
}

}  // namespace

UlxStatus PelkPreemption::Create(PelkContext* context, PelkPreemption** preemption) {
    *preemption = nullptr;
    PelkPreemption* made = new (std::nothrow) PelkPreemption(context);
    return made ? UlxFinishCreate(made->Init(), made, preemption) : UlxStatus::OutOfMemory;
}

UlxStatus PelkPreemption::Init() {
    // Later firmware tells binned passes from direct ones; a device that names none has that.
    constexpr u32 kLastOldMicroEngine = 0x5FF062, kLastOldPrefetchParser = 0x5FF085;
    constexpr u32 kRenderCode = 1, kBinnedRenderCode = 3;
    const u32 microEngine = context->device->info.me_version;
    const u32 parser = context->device->info.pfp_version;
    // Both versions must lie above their limits. A micro engine of 0x5FF063 with a parser of
    // 0x5FF085 still gets code 1, while a 0 in either gives 3.
    const bool later = microEngine == 0 || parser == 0 ||
                       (microEngine > kLastOldMicroEngine && parser > kLastOldPrefetchParser);
    binnedRenderCode = later ? kBinnedRenderCode : kRenderCode;

    // Internal contexts and those of another preemption style succeed here without either word.
    if (context->traits.preemptionStyle != kUlxPreemptionWithCheckpoints || context->traits.internal)
        return UlxStatus::Ok;
    const UlxGfxMemCreateData word = {.context = context,
                                      .size = sizeof(u32),
                                      .alignment = sizeof(u32),
                                      .type = UlxMemType::Preemption,
                                      .zeroFill = true};
    ULX_TRY(UlxGfxMem::Create(word, &preempted));
    return UlxGfxMem::Create(word, &record);
}

// Frees the object itself, so the pointer must not be used afterwards.
void PelkPreemption::Destroy() {
    DropCheckpointState();
    for (UlxGfxMem** memory : {&record, &preempted, &postamble}) UlxRebind(context, *memory, nullptr);
    delete this;
}

// --- What runs when the context gives way

void PelkPreemption::WritePreemptionPostamble(Pm4Writer& out, u32* lrzFlushEnd) const {
    const u32 lrzOff = PelkLrzControl::kFastClear(true);
    // The flush comes first so that it can be skipped: a caller starts lrzFlushEnd dwords later.
    // At other levels nothing precedes the register, and the end is 0 for the empty writers that
    // are passed in.
    if (LevelOf(context) == Level::BetweenBins) context->tiling->WriteLrzFlush(out, lrzOff);
    *lrzFlushEnd = out.Size();
    out.Regs(PelkReg::LrzControl, lrzOff);
    if (context->settings->preemptionCounters) {
        // Adds 1 to the counter that the preemption record names.
        const u64 counters =
            context->globalCounters->PerfCounterBlockGpuVirtAddr(PelkGlobalCounters::kPerfCounters);
        out.Regs(PelkReg::PreemptionCount, 1);
        out.Packet(Pm4Op::WaitMemWrites);
        out.Packet(Pm4Op::RegToMemAtMemOffset, PelkReg::PreemptionCount | kPm4RegToMem64 | kPm4RegToMemAdd,
                   Pm4Address{counters}, Pm4Address{record->GpuAddress()});
    }
    // Init fills this word with zero, so a 1 tells that the postamble has run.
    out.Packet(Pm4Op::MemWrite, Pm4Address{preempted->GpuAddress()}, 1);
}

// Gives null if there is no scope or it has no address for samples; callers then use the fixed
// postamble. The code is kept for one position and one write address and built again when either
// changes. The result points to a member, so a later call may replace what it shows.
const PelkPreemption::ScopeCode* PelkPreemption::GetScopeCode() {
    UlxGpuScope* scope = context->gpuScope;
    const u64 writeAddress = scope ? scope->PreparePreemptionSamples() : 0;
    if (writeAddress == 0) return nullptr;
    const u64 position = context->cmdMgr->CurrentTimestamp().Position();
    if (scopeCode.position == position && scopeCode.writeAddress == writeAddress) return &scopeCode;

    // A flush in the middle would move the position under which the code is kept.
    UlxFlushHold hold(context->cmdMgr);
    // Runs the given function twice, first to learn the size and then into a chunk of that size,
    // so both runs must write equally many dwords. If it writes nothing or the pool has no space,
    // the result is empty, and WriteResumeInfo leaves that part out.
    auto place = [&](const auto& write) -> Postamble {
        constexpr u32 kAlignmentDwords = 4;
        Pm4Writer counter;
        write(counter);
        if (counter.Size() == 0) return {};
        u32* words;
        u64 address;
        UlxGfxMem* memory = context->chunkedMemPool->GetChunkedMemPoolSpaceAligned(
            counter.Size(), kAlignmentDwords, &words, &address);
        if (!memory) return {};
        Pm4Writer out(words);
        write(out);
        return {address, out.Size(), memory};
    };
    // Clears the old code along with setting the new key, so a part that can't be placed is empty
    // and not one from an earlier position.
    scopeCode = {position, writeAddress};
    scopeCode.postamble = place([&](Pm4Writer& out) {
        // In front of the scope's own commands, so that lrzFlushDwords still counts from the start
        // of the whole.
        WritePreemptionPostamble(out, &lrzFlushDwords);
        scope->HwWriteGpuScopePreemptionPostamble(out);
    });
    scopeCode.preamble = place([&](Pm4Writer& out) { scope->HwWriteGpuScopePreemptionPreamble(out); });
    return &scopeCode;
}

PelkPreemption::Postamble PelkPreemption::GetPreemptionPostamble(bool withLrzFlush) {
    const ScopeCode* scope = GetScopeCode();
    // Without samples the postamble is built on first need and then reused.
    if (!scope && !postamble) {
        UlxFlushHold hold(context->cmdMgr);
        Pm4Writer counter;
        WritePreemptionPostamble(counter, &lrzFlushDwords);
        postambleDwords = counter.Size();
        UlxRef<UlxGfxMem> memory(context);
        const UlxStatus status = UlxGfxMem::Create(
            {.context = context, .size = postambleDwords * sizeof(u32), .alignment = sizeof(u32)},
            memory.Out());
        void* words = status == UlxStatus::Ok ? memory->Map(context, 0, 0, UlxAccessType::Write) : nullptr;
        // The member is set only after the words are written, so a failure leaves it null and the
        // next call tries again. The local reference gives the memory back.
        if (!words) return {};
        Pm4Writer out(static_cast<u32*>(words));
        WritePreemptionPostamble(out, &lrzFlushDwords);
        memory->Unmap(context);
        postamble = memory.Release();
    }
    const Postamble whole =
        scope ? scope->postamble : Postamble{postamble->GpuAddress(), postambleDwords, postamble};
    // Of 40 dwords that begin with a flush of 6, a caller without the flush gets 34, starting 24
    // bytes later. An empty postamble must stay empty, so nothing is taken off it.
    const u32 skipped = withLrzFlush || !whole.memory ? 0 : lrzFlushDwords;
    return {whole.address + skipped * sizeof(u32), whole.dwords - skipped, whole.memory};
}

// What all packets that let the GPU give way begin with. Their memory lives as long as the context's work.
void PelkPreemption::WriteResumeInfo(Pm4Writer& out, PelkPreemptionCounterOffset counter,
                                     const Postamble& code, const Postamble& scopePreamble) {
    constexpr u32 kEnabled = 1u << 0, kHasPostamble = 1u << 1, kHasScopePreamble = 1u << 2;
    // The flags announce which of the two optional parts follow, in this order: 1 for none, 3 for
    // the postamble alone, 7 for both. Each part is a size and an address.
    out.Words(Pm4Address{record->GpuAddress()}, counter,
              kEnabled | (code.dwords ? kHasPostamble : 0) | (scopePreamble.dwords ? kHasScopePreamble : 0));
    if (code.dwords) out.Words(code.dwords, Pm4Address{code.address});
    if (scopePreamble.dwords) out.Words(scopePreamble.dwords, Pm4Address{scopePreamble.address});
    // Only the run that writes takes the references.
    if (out.IsCounting()) return;
    for (UlxGfxMem* memory : {record, preempted, code.memory, scopePreamble.memory}) {
        context->cmdMgr->GfxMemReferenced(memory, UlxAccessType::Read | UlxAccessType::Unbucketed);
    }
}

// --- Passes and bins

u32* PelkPreemption::WritePreemptEnableLocal(UlxCmdBufType type, bool enable) {
    // Replaces the stream's bit and leaves the others: with bits 0b0001, enabling stream 3 gives
    // 0b1001, and disabling it gives 0b0001 again.
    enabledStreams = (enabledStreams & ~(1u << u32(type))) | u32(enable) << u32(type);
    // One dword for the header, and the payload behind it.
    u32* packet = context->cmdMgr->GetCmdSpace(type, 1 + Pm4Writer::SizeOf(enable));
    Pm4Writer(packet).Packet(Pm4Op::PreemptEnableLocal, enable);
    return packet;
}

void PelkPreemption::WriteSetRenderMode(UlxCmdBufType type, UlxRenderMode mode,
                                        PelkPreemptionCounterOffset counter) {
    if (!HasCheckpoints()) return;
    // The scope's code is for this submission.
    std::optional<UlxFlushHold> hold;
    if (context->gpuScope) hold.emplace(context->cmdMgr);
    // A visibility pass isn't direct either, but it comes with another counter and so takes its
    // code from the table.
    const bool binned = mode != Mode::Direct && counter == Counter::BinnedRender;
    const u32 code = binned ? binnedRenderCode : PelkFormatUtils::UlxRenderModeToSetRenderMode(mode);
    // Without the LRZ flush; the yield is the one packet that asks for it.
    const Postamble resume = GetPreemptionPostamble(false);
    const ScopeCode* scope = GetScopeCode();
    const Postamble scopePreamble = scope ? scope->preamble : Postamble{};
    Pm4EmitPacket(context->cmdMgr, type, Pm4Op::SetRenderMode, [&](Pm4Writer& out) {
        out.Words(code);
        // Code 0 goes out alone, with no resume information behind it.
        if (code != 0) WriteResumeInfo(out, counter, resume, scopePreamble);
    });
    // Dispatches without checkpoints have turned preemption off.
    if (type == UlxCmdBufType::Render && mode == Mode::Direct &&
        context->buckets->recorded.Has(UlxRecorded::kDispatchLast) &&
        PelkCsPreemptionLevel(context->settings->csPreemptionLevel) == PelkCsPreemptionLevel::None) {
        WritePreemptEnableLocal(type, true);
    }
}

// Offers the GPU one place to give way. On its return it runs the bucket's preamble, so
// GeneratePreemptionPreamble must have filled that list before.
void PelkPreemption::WriteContextSwitchYield(UlxRenderBucket* bucket) {
    WritePreemptEnableLocal(kMain, false);
    // If the scope has no room for its samples there is no yield, but preemption is off by now all
    // the same.
    if (context->gpuScope && !context->gpuScope->ReservePreemption()) return;
    const Postamble resume = GetPreemptionPostamble(true);
    Pm4EmitPacket(context->cmdMgr, kMain, Pm4Op::ContextSwitchYield, [&](Pm4Writer& out) {
        // No scope preamble is passed, because the bucket's own preamble already contains it.
        WriteResumeInfo(out, Counter::BinnedRender, resume);
        PelkChain::ConvertChainedBufDescToIB2Chain(context, out,
                                                   bucket->GetBufDescList(List::PreemptionPreamble));
    });
}

bool PelkPreemption::HasActivePreemptionCounterQueries(const UlxRenderBucket* bucket) const {
    bool any = false;
    for (u32 i = 0; i < PelkGlobalCounters::kPreemptionCounters; ++i) {
        any |= bucket->perfCounters.IsBitSet(PelkGlobalCounters::kPerfCounters + i);
    }
    // Without the setting the postamble adds nothing, so an active query would have nothing to
    // count.
    return any && context->settings->preemptionCounters;
}

void PelkPreemption::GeneratePreemptionPreamble(UlxRenderBucket* bucket, UlxRenderMode mode) {
    // A bucket gets its preamble once: the next call finds the list filled and returns. Direct
    // rendering and the levels below BetweenBins have no use for it.
    if (!HasCheckpoints() || mode == Mode::Direct || LevelOf(context) < Level::BetweenBins ||
        bucket->GetBufDescList(List::PreemptionPreamble).Count() != 0) {
        return;
    }
    constexpr UlxCmdBufType kType = UlxCmdBufType::PreemptionPreamble;
    UlxCmdMgr* cmdMgr = context->cmdMgr;
    // Only this level restores the static registers here; the levels above it get just the bin
    // setup that follows.
    if (LevelOf(context) == Level::BetweenBins) {
        Pm4EmitAll(cmdMgr, kType, [&](Pm4Writer& out) {
            out.Regs(PelkReg::ShaderStateUpdate, PelkShaderStateUpdate::kGraphics);
            context->globalCounters->WriteBlockAddresses(out);
        });
        context->WriteStaticRegisters(kType);
        Pm4EmitRegs(cmdMgr, kType, PelkReg::LrzControl, 0);
        Pm4Emit(cmdMgr, kType, Pm4Op::EventWrite, Pm4Event::LrzFlush);
    }
    const UlxBinningLayout& binning = bucket->renderingLayout->binning;
    // Another context may have left its own bin size, power control and cache layout, so these are
    // set at each level that comes this far.
    Pm4EmitRegs(cmdMgr, kType, PelkReg::BinSize, PelkBinSize::Of(binning.binWidth, binning.binHeight));
    context->WritePowerCntlRegs(kType);
    context->tiling->InsertRbCcuCntl(kType, true, PelkTiling::CcuWrite::Always);
    // The context that had GMEM meanwhile hasn't cleared it.
    if (bucket->clearOnStore.IsEnabled()) {
        Pm4Emit(cmdMgr, kType, Pm4Op::MemWrite, Pm4Address{context->tiling->StandardClearFlagAddress()}, 1);
        Pm4Emit(cmdMgr, kType, Pm4Op::WaitMemWrites);
    }
    if (GetScopeCode()) {
        Pm4EmitAll(cmdMgr, kType,
                   [&](Pm4Writer& out) { context->gpuScope->HwWriteGpuScopePreemptionPreamble(out); });
    }
    Pm4Emit(cmdMgr, kType, Pm4Op::WaitForMe);
    cmdMgr->ConfirmEntries(kType);
    // Hands the confirmed entries to the bucket. This fills the list that the test at the top, the
    // yield and EndBucket look at.
    bucket->AddUnbucketedEntries(kType);
}

void PelkPreemption::InsertRenderPassCheckpoint(UlxRenderBucket* bucket, UlxRenderMode mode, bool first) {
    if (!HasCheckpoints()) return;
    if (mode == Mode::Direct) {
        // BeginBucket has written a compute checkpoint for such a bucket, together with the list
        // that begins the counters; both would be doubled here.
        if (StartsWithCheckpoint(*bucket)) return;
        PelkChain::InsertBucketedIB2Chain(context, bucket, List::PreemptionCounterBegin);
        return WriteSetRenderMode(kMain, mode, Counter::Direct);
    }
    const Level level = LevelOf(context);
    // Above this level, binned passes get no checkpoint from here.
    if (level > Level::BetweenBins) return;
    // The two counter lists stand on either side of the place where the GPU may give way, so that
    // a query takes in what the postamble adds there. The first bin goes without them.
    const bool counts = !first && level != Level::Never && HasActivePreemptionCounterQueries(bucket);
    if (counts) PelkChain::InsertBucketedIB2Chain(context, bucket, List::PreemptionCounterBegin);
    WriteSetRenderMode(kMain, mode, Counter::BinnedRender);
    if (level == Level::BetweenBins) {
        WriteContextSwitchYield(bucket);
    } else {
        // On and straight off again: this leaves a single place to give way, between two bins. The
        // first bin has none before it.
        if (level == Level::BetweenBinsWithGmem && !first) WritePreemptEnableLocal(kMain, true);
        WritePreemptEnableLocal(kMain, false);
    }
    if (counts) PelkChain::InsertBucketedIB2Chain(context, bucket, List::PreemptionCounterEnd);
}

// If dispatches may not be preempted, a bucket that begins with one is treated like any other.
bool PelkPreemption::StartsWithCheckpoint(const UlxRenderBucket& bucket) const {
    return bucket.contents.Has(UlxBucketContent::kDispatchFirst) &&
           PelkCsPreemptionLevel(context->settings->csPreemptionLevel) != PelkCsPreemptionLevel::None;
}

void PelkPreemption::BeginBucket(UlxRenderBucket* bucket, UlxRenderMode mode) {
    if (!HasCheckpoints()) return;
    if (LevelOf(context) == Level::BetweenBins) WritePreemptEnableLocal(kMain, true);
    // Only notes the stream as enabled; no packet is written for it here.
    enabledStreams |= 1u << u32(UlxCmdBufType::Visibility);
    if (StartsWithCheckpoint(*bucket)) {
        InsertComputeCheckpoint(kMain, false, bucket);
        // The bucket's preambles have all but this.
        context->HwInsertStaticState(kMain);
    } else if (mode == Mode::HwVizBinning) {
        WriteSetRenderMode(kMain, mode, Counter::Visibility);
    }
}

void PelkPreemption::EndBucket(UlxRenderBucket* bucket, UlxRenderMode mode, bool lastBucket) {
    if (!HasCheckpoints()) return;
    const bool binned = mode != Mode::Direct;
    // A direct bucket without dispatches needs no new render mode at its end.
    if (binned || bucket->heuristics.dispatches != 0)
        WriteSetRenderMode(kMain, Mode::Direct, Counter::Direct);
    // A visibility pass that is submitted by itself ends before there is a preamble to come back with.
    const bool mayReturn = bucket->GetBufDescList(List::PreemptionPreamble).Count() != 0;
    if (binned && !lastBucket && mayReturn && LevelOf(context) == Level::BetweenBins) {
        // This leaves preemption off. At this level the next BeginBucket turns it on again.
        WriteContextSwitchYield(bucket);
    } else {
        // The bins have turned preemption off, and without a yield it must be back on for what
        // follows.
        WritePreemptEnableLocal(kMain, true);
    }
}

bool PelkContext::HwMayLoseGmemBetweenBins() const {
    // The yield between bins is written at just this level, so the two tests must stay alike.
    return preemption->HasCheckpoints() && LevelOf(this) == Level::BetweenBins;
}

void PelkContext::HwPreIB1Setup(UlxRenderMode mode) {
    HwSetRenderMode(mode);
    // Written even for a context without checkpoints, unlike the render mode, because
    // WritePreemptEnableLocal makes no such test.
    preemption->WritePreemptEnableLocal(kMain, true);
}

void PelkContext::HwSetRenderMode(UlxRenderMode mode) {
    preemption->WriteSetRenderMode(kMain, mode, CounterOf(mode));
}

// --- Dispatches

void PelkPreemption::DropCheckpointState() {
    while (UlxBufferDesc* slice = checkpointState.TakeFirst()) context->cmdMgr->RecycleBucketBufDesc(slice);
}

// What the start of a direct bucket sets, and the draws behind the dispatch rely on.
void PelkPreemption::WriteCsCheckpointPreamblePreRenderPassRegs() {
    constexpr UlxCmdBufType kType = UlxCmdBufType::ComputeCheckpoint;
    const UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    const UlxRenderingLayout* layout = framebuffer ? framebuffer->renderingLayouts[0] : nullptr;
    // The area is empty if there is no framebuffer or it has no layout.
    const UlxRect area = layout ? UlxRect{0, 0, i32(layout->width), i32(layout->height)} : UlxRect{};
    context->WritePowerCntlRegs(kType);
    Pm4EmitAll(context->cmdMgr, kType, [&](Pm4Writer& out) {
        PelkTiling::WriteBinScissorRegs(out, area, false);
        out.Regs(PelkReg::StreamOutOverride, 0);
        out.Regs(PelkReg::BinSize, PelkBinSize::kDirect(true));
        out.Regs(PelkReg::BinOffset, 0);
    });
}

// Moves what has gathered in the checkpoint stream to checkpointState. It has to run before the
// InsertComputeCheckpoint call that uses the state.
void PelkPreemption::GenerateCsCheckpointPreamble() {
    if (!HasCheckpoints() ||
        PelkCsPreemptionLevel(context->settings->csPreemptionLevel) == PelkCsPreemptionLevel::None)
        return;
    constexpr UlxCmdBufType kType = UlxCmdBufType::ComputeCheckpoint;
    if (context->buckets->recorded.Has(UlxRecorded::kDispatchLast)) {
        // The dispatch writes its own state behind the checkpoint.
        context->WriteCsStaticState(kType);
    } else {
        // Behind a draw, HwPreDispatch calls this after the validation, so the compute state is
        // complete and the checkpoint can restore it. GenerateGfxPreambleForCsCheckpoint may have
        // put the graphics state in front of it in the same stream.
        context->state->compute.WriteCurrentCsStates(kType);
    }
    WriteCsCheckpointPreamblePreRenderPassRegs();
    // The entries must be closed before they can be taken below.
    context->cmdMgr->ConfirmEntries(kType);
    // A preamble that no checkpoint has used yet is replaced, not extended.
    DropCheckpointState();
    if (context->cmdMgr->CmdBuf(kType)->TakeUnbucketedEntries(&checkpointState) != UlxStatus::Ok) {
        // A checkpoint with part of its state would resume wrongly, so the commands are given up.
        context->cmdMgr->LoseCommands();
    }
    for (const UlxBufferDesc* slice = checkpointState.First(); slice; slice = slice->next) {
        // Referenced now, since InsertComputeCheckpoint recycles the slices as soon as its packets
        // name them.
        context->cmdMgr->GfxMemReferenced(slice->gfxMem, UlxAccessType::Read | UlxAccessType::Unbucketed);
    }
}

// With a bucket, the list that begins its counters goes in front. With a preamble, checkpointState
// is used up, so each such call needs a GenerateCsCheckpointPreamble before it.
void PelkPreemption::InsertComputeCheckpoint(UlxCmdBufType type, bool withPreamble, UlxRenderBucket* bucket) {
    if (!HasCheckpoints() ||
        PelkCsPreemptionLevel(context->settings->csPreemptionLevel) == PelkCsPreemptionLevel::None)
        return;
    constexpr u32 kFirstGroup = 20;  // behind those of draws
    // Keeps the slices, the scope's code and the packets that name them in one submission.
    UlxFlushHold hold(context->cmdMgr);
    if (bucket) PelkChain::InsertBucketedIB2Chain(context, bucket, List::PreemptionCounterBegin);
    // The preamble starts the counters anew.
    if (withPreamble) context->activeQueries->StoreCounts();

    // Inside the packet these commands are part of the checkpoint; outside they are ordinary
    // commands and run whether or not the GPU gave way. The setting decides which.
    auto writePreamble = [&](Pm4Writer& out) {
        context->globalCounters->WriteBlockAddresses(out);
        context->globalCounters->ContinueAllActiveGlobalQueries(out);
        out.Packet(Pm4Op::SetVisibilityOverride, 1);
        out.Packet(Pm4Op::WaitForIdle);
        context->ConvertChainedBufDescToSetDrawState(out, checkpointState, kFirstGroup);
    };
    const bool outside = context->settings->checkpointPreambleOutsidePacket;
    const Postamble resume = GetPreemptionPostamble(false);
    const bool samples = GetScopeCode();
    // Room is needed only for samples. If the scope has none left, this packet is left out.
    if (!samples || context->gpuScope->ReservePreemption()) {
        Pm4EmitPacket(context->cmdMgr, type, Pm4Op::ComputeCheckpoint, [&](Pm4Writer& out) {
            WriteResumeInfo(out, Counter::Compute, resume);
            if (withPreamble && !outside) writePreamble(out);
            // Outside the packet the sample would be taken even if the GPU never gave way.
            if (samples) context->gpuScope->HwWriteGpuScopePreemptionPreamble(out);
        });
    }
    if (withPreamble && outside) Pm4EmitAll(context->cmdMgr, type, writePreamble);
    // The preamble's groups must not stay active, because their slices are recycled next and later
    // work would run whatever is then in them.
    context->WriteSetDrawStateGroupInfo(type, {&kPm4DrawStateDisableAll, 1});
    if (withPreamble) DropCheckpointState();
}
