/*
 * Manages the visibility stream memory and writes the commands that fill it before bins are
 * rendered. Reserve creates the streams and the report; for each binning pass
 * HwInsertVisibilityPass then calls ConfigureVisibilityPass, inserts the bucket's commands and
 * calls EndVisibilityPass. At its end the GPU compares the fill sizes with a limit and may leave a
 * larger wanted size in the report, which the CPU reads in Grow. `count` and `bytes` describe the
 * current allocation and change together in Allocate, so stream addresses hold only until the next
 * Reserve or Grow.
 */
#include "pelk/tiling/pelkvizstreams.h"

#include <algorithm>

#include "pelk/context/pelkcontext.h"
#include "pelk/packet/pelkfields.h"
#include "pelk/query/pelkglobalcounters.h"
#include "pelk/tiling/pelkchain.h"
#include "pelk/tiling/pelktiling.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxrounding.h"

namespace {

constexpr UlxCmdBufType kMain = UlxCmdBufType::Main;
constexpr u32 kKilobyte = 1024;
constexpr u32 kStreamAlignment = 64;
constexpr u32 kWantedSizeWord = PelkVizStreams::kMaxStreams;  // of the report, behind the sizes
constexpr u32 kSizesBytes = PelkVizStreams::kMaxStreams * sizeof(u32);

// The GPU may write a little beyond a full stream.
u64 StreamStride(u32 bytes) {
    // Leaves at least 64 spare bytes behind each stream: 1000 bytes give 1064, rounded up to 1088.
    // The sum is made in 64 bits, so that a large size can't wrap.
    return UlxAlignUp(u64(bytes) + kStreamAlignment, kStreamAlignment);
}

// Each pass sets it for itself, although both have the same value on these chips.
void WriteVaryingPacking(Pm4Writer& out, const PelkContext& context) {
    out.Regs(PelkReg::VaryingPacking, !context.workarounds.Has(PelkErratum::VaryingPacking));
}

}  // namespace

UlxStatus PelkVizStreams::CreateMemory(u64 size, u32 alignment, bool protectedContent,
                                       UlxGfxMem** memory) const {
    // The report is small enough to be zero filled, which matters: Grow may read the wanted size
    // before the GPU has ever written it, and zero then means no request. Streams above the limit
    // are left as they are.
    return UlxGfxMem::Create({.context = context,
                              .size = size,
                              .alignment = alignment,
                              .type = UlxMemType::GLVisibility,
                              .protectedContent = protectedContent,
                              .zeroFill = !protectedContent && size <= kKilobyte},
                             memory);
}

UlxStatus PelkVizStreams::Init() {
    // Only notes the size to use; the streams themselves are made by the first Reserve. A setting
    // of 0 still gives 1 KB.
    bytes = std::max(context->settings->vizStreamInitialSize, 1u) * kKilobyte;
    return CreateMemory(kSizesBytes, sizeof(u32), false, &results);
}

void PelkVizStreams::Release() {
    // The mapping has to go while the report is still held.
    if (reportWords) report->Unmap(context);
    for (UlxGfxMem** memory : {&streams, &report, &protectedReport, &results})
        UlxRebind(context, *memory, nullptr);
}

// Replaces the streams only once the new memory exists. If that fails, the old streams, `count`
// and `bytes` still belong together.
UlxStatus PelkVizStreams::Allocate(u32 streamCount, u32 streamBytes) {
    UlxRef<UlxGfxMem> memory(context);
    ULX_TRY(CreateMemory(StreamStride(streamBytes) * streamCount, kStreamAlignment,
                         context->traits.protectedContent, memory.Out()));
    UlxRebind(context, streams, memory.Get());
    count = streamCount;
    bytes = streamBytes;
    return UlxStatus::Ok;
}

UlxStatus PelkVizStreams::Reserve(u32 streamCount) {
    // The number of streams never shrinks. What follows runs again after a failure, as `count` is
    // raised last; memory that an earlier try created is kept and not made twice.
    if (streamCount <= count) return UlxStatus::Ok;
    if (streamCount > kMaxStreams) return UlxStatus::Failed;
    if (!report) ULX_TRY(CreateMemory(kSizesBytes + sizeof(u32), sizeof(u32), false, &report));
    if (!reportWords) {
        // Stays mapped until Release. It is unsynchronized because Grow reads it while the GPU may
        // be working, and must not wait for that.
        reportWords = static_cast<u32*>(
            report->Map(context, 0, 0, UlxAccessType::Read | UlxAccessType::Unsynchronized));
        if (!reportWords) return UlxStatus::OutOfMemory;
    }
    if (context->traits.protectedContent && !protectedReport) {
        ULX_TRY(CreateMemory(kSizesBytes, sizeof(u32), true, &protectedReport));
    }
    return Allocate(streamCount, bytes);
}

u32 PelkVizStreams::LargestSize() const {
    return context->settings->vizStreamMaxSize * kKilobyte;
}

void PelkVizStreams::Grow() {
    // Without streams the report may not be mapped yet.
    if (count == 0 || bytes >= LargestSize()) return;
    // The GPU may be writing the word; what is missed now is seen by the next flush.
    const u32 wanted =
        std::min(__atomic_load_n(&reportWords[kWantedSizeWord], __ATOMIC_RELAXED), LargestSize());
    // The wanted size stays in the report after it was granted; it then equals `bytes` and ends
    // here.
    if (wanted <= bytes) return;
    UlxReportRendering("Increasing the visibility stream size %d KB -> %d KB", bytes / kKilobyte,
                       wanted / kKilobyte);
    (void)Allocate(count, wanted);  // the old streams still serve
}

// The stride follows `bytes`, so an address taken before the streams grew doesn't fit the new
// ones.
u64 PelkVizStreams::StreamAddress(u32 stream) const {
    return streams->GpuAddress() + StreamStride(bytes) * stream;
}

u64 PelkVizStreams::SizeAddress(u32 stream) const {
    return report->GpuAddress() + stream * sizeof(u32);
}

void PelkVizStreams::ConfigureVisibilityPass(const UlxBinningLayout& binning, const UlxBinningPass& pass) {
    ULX_ASSERT(pass.groupCount <= count);
    // All pipe registers are written, with zeros for those that this pass doesn't use, so that
    // nothing of a larger earlier pass remains.
    u32 pipes[kMaxStreams] = {};
    u32 addresses[2 * kMaxStreams] = {};
    u32 sizes[kMaxStreams] = {};
    for (u32 i = 0; i < pass.groupCount; ++i) {
        using namespace PelkVisibilityPipe;
        const UlxBinGroupLayout& group = pass.groups[i];
        // Group positions count from the corner of the pass, while the register wants them for the
        // whole surface. The width is split: its upper bits go into a field of their own.
        pipes[i] = kX(pass.x + group.x) | kY(pass.y + group.y) | kWidthLow(group.binsX) |
                   kWidthHigh(group.binsX >> kWidthLow.bits) | kHeight(group.binsY);
        // An address takes two words, so stream 3 has words 6 and 7.
        Pm4Writer(&addresses[2 * i]).Words(Pm4RegisterAddress(StreamAddress(i)));
        sizes[i] = bytes;
    }
    for (UlxGfxMem* memory : {streams, report, protectedReport, results}) {
        context->cmdMgr->GfxMemConfirmed(memory, UlxAccessType::ReadWrite | UlxAccessType::ByShader);
    }

    Pm4EmitAll(context->cmdMgr, kMain, [&](Pm4Writer& out) {
        out.Packet(Pm4Op::WaitForIdle);
        out.Regs(PelkReg::VisibilityBinSize, PelkBinSize::Of(binning.binWidth, binning.binHeight),
                 Pm4RegisterAddress((protectedReport ? protectedReport : report)->GpuAddress()));
        out.Regs(PelkReg::VisibilityBC5, 0, 0);
        out.Regs(PelkReg::VisibilityPipes, pipes);
        out.Regs(PelkReg::VisibilityStreams, addresses);
        out.Regs(PelkReg::VisibilitySizes, sizes);
    });
    context->WritePowerCntlRegs(kMain);
    Pm4EmitAll(context->cmdMgr, kMain, [&](Pm4Writer& out) {
        WriteVaryingPacking(out, *context);
        out.Packet(Pm4Op::EventWrite, Pm4Event::VisibilityPassBegin);
        out.Regs(PelkReg::BinOffset, 0);
    });
}

void PelkVizStreams::EndVisibilityPass() {
    const UlxSettings& settings = *context->settings;
    const u64 sizes = report->GpuAddress();
    // Multiplied in 64 bits, as bytes times percent can exceed 32 bits. With 32768 bytes and 75
    // percent the limit is 24576.
    const u32 nearlyFull = u32(u64(bytes) * settings.vizStreamFullPercent / 100);
    const u32 step = std::max(settings.vizStreamGrowStep, 1u) * kKilobyte;
    Pm4EmitAll(context->cmdMgr, kMain, [&](Pm4Writer& out) {
        out.Packet(Pm4Op::EventWrite, Pm4Event::VisibilityPassEnd);
        context->WriteSyncEvent(out, Pm4Event::CacheFlush);
        // The fill sizes are final only when the pass has drained, and the copies and comparisons
        // below read them.
        out.Packet(Pm4Op::WaitForIdle);
        if (protectedReport) {
            // The hardware has put the sizes into protected memory, so they are copied from
            // registers to the plain report. The wait has to follow, since the next packets
            // compare the copies in memory.
            out.Packet(Pm4Op::RegToMem, PelkReg::VisibilityFilled | count << kPm4RegToMemCountShift,
                       Pm4Address{sizes});
            out.Packet(Pm4Op::WaitMemWrites);
        }
        // Any stream that is nearly full asks for the next size.
        for (u32 i = 0; bytes < LargestSize() && i < count; ++i) {
            // The new size is the next multiple of the step above `bytes`: with steps of 16 KB, 32
            // KB asks for 48 KB and 20 KB for 32 KB. Each stream that is nearly full writes the
            // same value, so their order doesn't matter.
            out.Packet(Pm4Op::CondWrite,
                       kPm4CondWriteMemory | kPm4CompareMemory | u32(Pm4Compare::GreaterOrEqual),
                       Pm4Address{sizes + i * sizeof(u32)}, nearlyFull, ~0u,
                       Pm4Address{sizes + kWantedSizeWord * sizeof(u32)}, (bytes + step) / step * step);
        }
        // PelkTiling::WriteVisibilityResultsLoad reads these back into the same registers.
        out.Packet(Pm4Op::RegToMem, PelkReg::VisibilityResults | kMaxStreams << kPm4RegToMemCountShift,
                   Pm4Address{results->GpuAddress()});
        out.Packet(Pm4Op::WaitMemWrites);
        out.Packet(Pm4Op::WaitForMe);
        WriteVaryingPacking(out, *context);
    });
}

UlxStatus PelkContext::HwAllocVizStreams(u32 streams) {
    return tiling->vizStreams.Reserve(streams);
}

void PelkContext::HwResizeVizStream() {
    tiling->vizStreams.Grow();
}

// Writes one binning pass of the bucket into the main stream. Reserve has to have provided a
// stream for each bin group of the pass.
void PelkContext::HwInsertVisibilityPass(UlxRenderBucket* bucket, u32 binningPass) {
    const UlxBinningLayout& binning = bucket->renderingLayout->binning;
    // Each binning pass sees all vertices; they are counted and captured in the first.
    const bool counts = binningPass == 0 && bucket->contents.Has(UlxBucketContent::kPipelineStatsQuery);
    const bool captures =
        binningPass == 0 && bucket->heuristics.flags.Has(UlxPunt::kTransformFeedback) &&
        UlxRenderMode(settings->allowTransformFeedbackBinned) == UlxRenderMode::HwVizBinning;

    tiling->vizStreams.ConfigureVisibilityPass(binning, binning.passes[binningPass]);
    if (counts) HwConfigurePipelineStatsQuery(UlxStatisticsGroup::Geometry, true);
    // The override is written for every pass, so that a later pass doesn't capture the same
    // vertices again after the first has.
    Pm4EmitRegs(cmdMgr, kMain, PelkReg::StreamOutOverride, !captures);
    PelkChain::InsertBucketedIB2Chain(this, bucket, UlxBucketDescList::Visibility);
    tiling->vizStreams.EndVisibilityPass();
    if (counts) HwConfigurePipelineStatsQuery(UlxStatisticsGroup::Geometry, false);
}
