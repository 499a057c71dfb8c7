// The sample points, and the records that they have the GPU write.

#include <algorithm>
#include <array>

#include "log/scope/ulxgpuscope.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxobjectqueries.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"

namespace {

using namespace UlxGpuScopeFlag;
using Record = UlxGpuScopeRecord;
using Stream = UlxCmdBufType;

bool HasVisibilityPass(const UlxContext* context) {
    return context->buckets->HasVisibilityPass();
}

// Whether the surface is still what the framebuffer has there, and is compressed.
bool IsCompressed(UlxContext* context, const UlxRenderBucket& bucket, u32 surface) {
    const UlxRenderingLayout& layout = *bucket.renderingLayout;
    const UlxFramebufferAttachment& attachment =
        bucket.framebuffer->attachments[u32(layout.surfaces[surface].attachment)];
    return attachment.resource == layout.resources[surface] && attachment.SubResource() &&
           attachment.resource->HwIsCompressed(context, attachment.slot);
}

// All but the render mode and the bucket's id.
UlxGpuScopeSurface DescribeSurface(UlxContext* context, const UlxRenderBucket& bucket) {
    using Surface = UlxGpuScopeSurface;
    const UlxRenderingLayout& layout = *bucket.renderingLayout;
    u32 colors = 0, depthBits = 0, stencilBits = 0;
    // The last two collect the exceptions, so a part is reported as compressed or tiled only if
    // each of its surfaces is. With two color surfaces of which one is linear, linear holds
    // kColor, and present & ~linear leaves color out of kTiled.
    u32 present = 0, uncompressed = 0, linear = 0;
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        // The depth test comes first, so a surface that is both depth and stencil counts as
        // kDepth. Its stencil bits aren't lost, because the else branch below reads them from the
        // depth surface's format too.
        const u32 part = i == layout.DepthSurface()     ? Surface::kDepth
                         : i == layout.StencilSurface() ? Surface::kStencil
                                                        : Surface::kColor;
        const std::array<u8, 4> bits = UlxPixelComponentBits(layout.surfaces[i].format);
        if (part == Surface::kDepth) depthBits = bits[UlxColorWordOf(UlxPixelChannel::Depth)];
        if (part == Surface::kColor) {
            ++colors;
        } else {
            stencilBits = bits[UlxColorWordOf(UlxPixelChannel::Stencil)];
        }
        present |= part;
        if (!IsCompressed(context, bucket, i)) uncompressed |= part;
        if (layout.surfaces[i].tileMode == UlxTileMode::Linear) linear |= part;
    }
    // The first surface's format stands for all colors. The element size is in bytes, so a format
    // of 4 bytes gives 32.
    const u32 colorBits = colors != 0 ? 8 * UlxElementSize(layout.surfaces[0].format) : 0;
    return {
        .width = layout.width,
        .height = layout.height,
        .formats = Surface::kColorCount(colors) | Surface::kSamples(layout.samples) |
                   Surface::kStencilBits(stencilBits) | Surface::kDepthBits(depthBits) |
                   Surface::kColorBits(colorBits),
        .bins = layout.binning.binsX * layout.binning.binsY,
        .binWidth = layout.binning.binWidth,
        .binHeight = layout.binning.binHeight,
        .framebuffer = bucket.framebuffer->Name(),
        .rendering = Surface::kCompressed(present & ~uncompressed) | Surface::kTiled(present & ~linear),
    };
}

}  // namespace

// --- Records

// The most times that the GPU will run what is recorded into the stream now.
u32 UlxGpuScope::Replays(UlxCmdBufType type) const {
    // WriteRecord multiplies the room it reserves by this, as each run writes its own copy of the
    // record. Streams outside the four tested here count as run once.
    u32 most = 1;
    if (type != Stream::Render && type != Stream::QueryEnd && type != Stream::Visibility &&
        type != Stream::VisibilityQueryEnd) {
        return most;
    }
    // Rendering commands run once for each bin, visibility commands once for each binning pass.
    // With 4 by 3 bins and one multiview pass, a render record needs room for 12 copies. A
    // framebuffer without bins or passes still counts as one run.
    const bool renders = type == Stream::Render || type == Stream::QueryEnd;
    // The bound framebuffer and that of the buckets can differ, so the larger need of the two is
    // taken. Either may be null.
    for (const UlxFramebufferObject* framebuffer :
         {context->api.drawFramebuffer, context->buckets->params.framebuffer}) {
        if (!framebuffer) continue;
        const UlxBinningLayout& binning = framebuffer->renderingLayouts[0]->binning;
        const u32 passes = std::max(renders ? binning.binsX * binning.binsY : binning.passCount, 1u);
        most = std::max(most, passes * context->HwGetNumOfMultiviewPasses(framebuffer->NumViews()));
    }
    return most;
}

// Stage and draw records get their counters here. False when the record is lost.
bool UlxGpuScope::WriteRecord(UlxCmdBufType type, std::span<const u32> words) {
    // No flush may come between the parts of a record. PreDrawInternal makes up for this by
    // flushing beforehand when a stream is full.
    const UlxFlushHold hold(context->cmdMgr);
    const UlxGpuScopeFormat format = counters.Format();
    const bool isSample = Record(words[0]) == Record::Stage || Record(words[0]) == Record::Draw;
    const bool dumps = isSample && format.registers != 0;
    // Kept in 64 bits, so that the product with Replays below can't wrap at 32. A record of 10
    // dwords that is replayed 12 times reserves 120. With fixedArea or sizeOnly nothing is
    // reserved.
    const u64 dwords = isSample ? format.SampleDwords() : format.Dwords(Record(words[0]));
    if (!AcquireScopeBuffer() || (!fixedArea && !sizeOnly && !Reserve(dwords * Replays(type)))) return false;

    // From here to HwPostSample the order is the layout of the record: its words, then the
    // counters, then the registers as a record of their own. The return above comes before this
    // call, so a lost record leaves neither commands nor an HwPostSample behind; SampleDraw
    // depends on knowing that.
    HwPreSample(type);
    MemstoreGpuWrite(type, words);
    if (isSample) InsertPacketLogPerfCounters(type);
    if (dumps) DumpGpuRegisters(type);
    HwPostSample(type);
    // In the other streams the entries stay unconfirmed, as part of the command around them.
    // EndWork and InsertMarkerForStage, which write outside of one, confirm their own.
    if (type == Stream::Main) context->cmdMgr->CmdBuf(type)->ConfirmEntries();
    return true;
}

// Reserves nothing and has no pre or post step of its own, so it belongs inside WriteRecord,
// between those steps.
void UlxGpuScope::DumpGpuRegisters(UlxCmdBufType type) {
    MemstoreGpuWrite(type, std::array{u32(Record::Registers), 0u});
    InsertPacketDumpGpuRegs(type);
}

// With compact samples, binning and render stages are written as None, while the others keep their
// stage. StagesAsRender is exempt from this.
void UlxGpuScope::SampleStageInternal(Stage stage, Event event, UlxCmdBufType type) {
    if (mode != UlxGpuScopeMode::StagesAsRender && context->settings->gpuScopeCompactSamples &&
        (stage == Stage::Binning || stage == Stage::Render)) {
        stage = Stage::None;
    }
    WriteRecord(type,
                std::array{u32(Record::Stage), kUlxGpuScopeStageField(stage) | kUlxGpuScopeKindField(event)});
}

// Unlike stage samples, draws lose their stage in every mode when samples are compact. The result
// tells whether the record was written.
bool UlxGpuScope::SampleDrawInternal(Stage stage, Drawtype drawtype, UlxCmdBufType type) {
    if (context->settings->gpuScopeCompactSamples) stage = Stage::None;
    return WriteRecord(
        type, std::array{u32(Record::Draw), kUlxGpuScopeStageField(stage) | kUlxGpuScopeKindField(drawtype)});
}

void UlxGpuScope::MarkerInternal(Marker marker) {
    WriteRecord(Stream::Main, std::array{u32(Record::Marker), u32(marker)});
}

void UlxGpuScope::MarkerInternal(Marker marker, u32 value, UlxCmdBufType type) {
    WriteRecord(type,
                std::array<u32, kUlxGpuScopeValueMarkerDwords>{u32(Record::ValueMarker), u32(marker), value});
}

// --- In the main stream

bool UlxGpuScope::SampleStage(u32 point, Stage stage, Event event) {
    // Mapped before the comparison with openStage, so that a begin and its end are changed alike
    // and still match.
    if (mode == UlxGpuScopeMode::StagesAsRender && (stage == Stage::Binning || stage == Stage::Blit)) {
        stage = Stage::Render;
    }
    // Stages don't nest: a begin needs no stage open, and an end needs that same stage open. A
    // begin of Render while Blit is open therefore returns false and changes nothing.
    if (!(flags & point) || openStage != (event == Event::Begin ? Stage::None : stage)) return false;
    // This moves even if Samples then declines the point, which keeps begins and ends paired. So
    // true means that the change of stage was accepted, not that a record was written.
    openStage = event == Event::Begin ? stage : Stage::None;
    if (Samples(point)) SampleStageInternal(stage, event, Stream::Main);
    return true;
}

void UlxGpuScope::SamplePassStart(u32 point, Stage stage) {
    if (Samples(point)) SampleDrawInternal(stage, Drawtype::PassStart, Stream::Main);
}

void UlxGpuScope::MarkBin() {
    if (Samples(kBinMarker)) MarkerInternal(Marker::NextBin);
}

void UlxGpuScope::SurfaceInternal(const UlxRenderBucket& bucket, UlxRenderMode renderMode, u32 bucketId) {
    if (!Samples(kSurfaceRecord) || !bucket.framebuffer || bucket.renderingLayout->surfaceCount == 0) return;
    UlxGpuScopeSurface surface = DescribeSurface(context, bucket);
    surface.rendering |= UlxGpuScopeSurface::kMode(renderMode) | UlxGpuScopeSurface::kBucket(bucketId);
    // The cast compiles only while the struct is exactly as large as kUlxGpuScopeSurfaceDwords
    // words, so the two have to change together.
    WriteRecord(Stream::Main, std::bit_cast<std::array<u32, kUlxGpuScopeSurfaceDwords>>(surface));
}

// Without monitors each bucket qualifies; with them, only those that EndRendering has marked while
// a monitor was active.
bool UlxGpuScope::SamplesBucket(const UlxRenderBucket& bucket) const {
    return !hasMonitors || bucket.monitored;
}

// --- Among the recorded commands
//
// An inline stage begins with the first work in its stream and ends when the stream's commands are taken. So
// its two samples stay together wherever those go, and no sample is left for another framebuffer's bucket.

UlxGpuScope::InlineStage* UlxGpuScope::FindInlineStage(UlxCmdBufType type) {
    // Null for a stream that has no inline stage. PreWork tests for that, but EndWork doesn't, so
    // it may be called only for types in inlineStages.
    InlineStage* found = std::ranges::find(inlineStages, type, &InlineStage::type);
    return found != std::end(inlineStages) ? found : nullptr;
}

// Forgets begun stages without writing their end samples; the next PreWork begins them anew.
void UlxGpuScope::ResetBucketTrackingInternal() {
    for (InlineStage& each : inlineStages) each.started = false;
}

// Called ahead of each piece of work, but writes only for the first: started holds back the rest
// until EndWork or a reset clears it.
void UlxGpuScope::PreWork(UlxCmdBufType type) {
    InlineStage* inlineStage = FindInlineStage(type);
    if (!inlineStage || inlineStage->started || !Samples(inlineStage->stagePoint | inlineStage->drawPoint))
        return;
    // A bucket of blits is a stage of the flush.
    if (type == Stream::Render && !context->buckets->IsAccessOpen()) return;
    inlineStage->started = true;
    // EndWork compares this with the record of its own time, to learn whether the stage began
    // inside a record that is still open.
    inlineStage->renderRecord = context->cmdMgr->RenderRecord();
    if (hasUserMarker && type != Stream::Decompress) MarkerInternal(Marker::User, userMarker, type);
    if (Samples(inlineStage->stagePoint)) SampleStageInternal(inlineStage->stage, Event::Begin, type);
    if (Samples(inlineStage->drawPoint)) SampleDrawInternal(inlineStage->stage, Drawtype::PassStart, type);
}

void UlxGpuScope::EndWork(UlxCmdBufType type) {
    InlineStage& inlineStage = *FindInlineStage(type);
    if (!inlineStage.started) return;
    UlxCmdMgr* cmdMgr = context->cmdMgr;
    // Unconfirmed entries mean that a command is only half recorded, and an end sample here would
    // land in its middle. If the stage is kept back with it, started stays true and a later
    // EndWork writes the end.
    if (cmdMgr->CmdBuf(type)->HasUnconfirmedEntries()) {
        // A flush has interrupted a record, which stays behind. Buckets take the ends of queries in its
        // place.
        if (inlineStage.stage == Stage::Blit || inlineStage.renderRecord == cmdMgr->RenderRecord()) return;
        type = type == Stream::Render ? Stream::QueryEnd : Stream::VisibilityQueryEnd;
    }
    // Cleared before the test of the sample point, so a stage is also closed when only its draws
    // were sampled.
    inlineStage.started = false;
    if (!Samples(inlineStage.stagePoint)) return;
    SampleStageInternal(inlineStage.stage, Event::End, type);
    cmdMgr->CmdBuf(type)->ConfirmEntries();
}

// The bucket may be null; the stages end all the same. The mark stays on the bucket for
// SamplesBucket, which can then tell whose work it was after the monitor has stopped.
void UlxGpuScope::EndRendering(UlxRenderBucket* bucket) {
    EndWork(Stream::Visibility);
    EndWork(Stream::Render);
    if (bucket && activeMonitor) bucket->monitored = true;
}

void UlxGpuScope::PreDrawInternal() {
    // Samples are most of these streams. If it were always one of them that needs a new chunk, no flush would
    // come.
    UlxCmdMgr* cmdMgr = context->cmdMgr;
    // Null is allowed for the visibility stream, which is why it is tested before IsFull.
    const UlxCmdBuf* visibility = cmdMgr->CmdBuf(Stream::Visibility);
    if (Samples(kRenderDraws | kInlineRenderDraws) &&
        (cmdMgr->CmdBuf(Stream::Render)->IsFull() || (visibility && visibility->IsFull()))) {
        cmdMgr->Flush(UlxFlushReason::OutOfSpace);
    }
    // The stages begin after the possible flush above, so their begin samples land in the same
    // commands as the draw.
    if (HasVisibilityPass(context)) PreWork(Stream::Visibility);
    PreWork(Stream::Render);
    // The GPU isn't to give way between a draw and its sample.
    if (Samples(kRenderDraws | kInlineRenderDraws)) HwPreSample(Stream::Render);
}

void UlxGpuScope::SampleDraw() {
    if (Samples(kBinningDraws | kInlineBinningDraws) && HasVisibilityPass(context)) {
        SampleDrawInternal(Stage::Binning, Drawtype::Draw, Stream::Visibility);
    }
    // PreDrawInternal has already called HwPreSample for this draw. WriteRecord ends that with its
    // own HwPostSample, but a lost record returns before it, so the call is made here instead.
    if (Samples(kRenderDraws | kInlineRenderDraws) &&
        !SampleDrawInternal(Stage::Render, Drawtype::Draw, Stream::Render)) {
        HwPostSample(Stream::Render);
    }
}

void UlxGpuScope::SampleWork(Drawtype drawtype, UlxCmdBufType type) {
    if (Samples(kRenderDraws | kInlineRenderDraws) &&
        (type == Stream::Render || type == Stream::AsyncCompute)) {
        SampleDrawInternal(Stage::Render, drawtype, type);
    }
}

void UlxGpuScope::ProgramInternal(const UlxPipeline& pipeline, UlxCmdBufType type) {
    if (!Samples(kProgramRecord)) return;
    u32 words[kUlxGpuScopeProgramDwords] = {u32(Record::Program), UlxProgramNameOf(pipeline.ActiveProgram())};
    for (u32 stage = 0; stage < kUlxShaderStageCount; ++stage) {
        const UlxLinkedProgram* program = pipeline.Program(UlxShaderStage(stage));
        // The hashes follow the type and the program's name, so stage 0 is in words[2] and stage 2
        // in words[4]. A stage without a program keeps its place with a 0.
        words[2 + stage] = program ? program->origin.shaders[stage].hash : 0;
    }
    WriteRecord(type, words);
}

// Work that is recorded already gets the marker behind it; all later work has it in front (PreWork).
UlxStatus UlxGpuScope::InsertUserMarkerInternal(u32 value) {
    // Stored even when no monitor is active and the caller gets InvalidValue. It stays in force
    // for each stage that PreWork begins, until StopMonitorInternal clears it.
    userMarker = value;
    hasUserMarker = true;
    if (!activeMonitor) return UlxStatus::InvalidValue;
    for (const InlineStage& each : inlineStages) {
        if (each.started && each.type != Stream::Decompress) InsertMarkerForStage(each);
    }
    return UlxStatus::Ok;
}

// Ends the stage and begins it again around the marker, so the counters can be told apart for the
// work before and behind it. The stage stays started throughout, and its eventual end pairs with
// the begin written here.
void UlxGpuScope::InsertMarkerForStage(const InlineStage& inlineStage) {
    const UlxCmdBufType type = inlineStage.type;
    if (Samples(inlineStage.stagePoint)) SampleStageInternal(inlineStage.stage, Event::End, type);
    MarkerInternal(Marker::User, userMarker, type);
    if (Samples(inlineStage.stagePoint)) SampleStageInternal(inlineStage.stage, Event::Begin, type);
    context->cmdMgr->CmdBuf(type)->ConfirmEntries();
}
