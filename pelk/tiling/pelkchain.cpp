/*
 * Calls recorded slices from the main stream, with one indirect-buffer packet for each. They come
 * from a bucket's lists, which are read and left as they are, or from the entries still untaken in
 * a stream, which are taken out and recycled afterwards. Both ways put a marker in front and end
 * in InsertChainedBufDesc, which reserves room in portions for ConvertChainedBufDescToIB2Chain to
 * fill. The PelkContext methods at the end pick the stream or list for a pass.
 */
#include "pelk/tiling/pelkchain.h"

#include <algorithm>

#include "pelk/context/pelkcontext.h"
#include "pelk/packet/pelkdrawfields.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/tiling/ulxflushengine.h"

namespace PelkChain {
namespace {

using List = UlxBucketDescList;
using Stream = UlxCmdBufType;

// A list without an entry here is marked as Main, as AsyncCompute is in HwInsertAsyncCompute.
constexpr Stream MarkerFor(List kind) {
    constexpr std::pair<List, Stream> kNamed[] = {
        {List::Render, Stream::Render},
        {List::Visibility, Stream::Visibility},
        {List::RenderPreamble, Stream::RenderPreamble},
        {List::VisibilityPreamble, Stream::VisibilityPreamble},
        {List::ComputePreamble, Stream::ComputePreamble},
        {List::MetaSurfaceClear, Stream::MetaSurfaceClear},
    };
    for (auto [list, stream] : kNamed) {
        if (list == kind) return stream;
    }
    return Stream::Main;
}

void InsertUntakenEntries(PelkContext* context, UlxCmdBuf* stream) {
    if (!stream) return;
    InsertChainMarker(context, stream->Type());
    UlxBufferDescList slices;
    // After a failure the slices that did come out are still chained and recycled.
    if (stream->TakeUnbucketedEntries(&slices) != UlxStatus::Ok) context->cmdMgr->LoseCommands();
    // The packets are written from the descriptors, so these can be recycled only after this.
    InsertChainedBufDesc(context, slices);
    while (UlxBufferDesc* slice = slices.TakeFirst()) context->cmdMgr->RecycleBucketBufDesc(slice);
}

}  // namespace

// With 5 slices and `wanted` 3, the result has the first 3 and this keeps the last 2. Asking for
// more than there are gives what is left.
Slices Slices::Take(u32 wanted) {
    Slices taken = *this;
    taken.count = std::min(wanted, count);
    for (u32 i = 0; i < taken.count; ++i) first = first->next;
    count -= taken.count;
    return taken;
}

void ConvertChainedBufDescToIB2Chain(PelkContext* context, Pm4Writer& out, Slices slices) {
    UlxCmdMgr* cmdMgr = context->cmdMgr;
    for (; slices.count != 0; slices.Take(1)) {
        const UlxBufferDesc& slice = *slices.first;
        // Taken before the packet is written, so that the reference below points at its first
        // word.
        const u32* packet = out.Position();
        out.Packet(Pm4Op::IndirectBuffer, Pm4Address{slice.GpuAddress(slice.startDwords)}, slice.usedDwords);
        // Lost commands aren't in the stream.
        if (!packet || cmdMgr->HasLostCommands()) continue;
        cmdMgr->GfxMemConfirmed(slice.gfxMem, UlxAccessType::Read);
        cmdMgr->CmdBuf(Stream::Main)->AddIndirectBufferReference(slice, packet);
    }
}

void InsertChainedBufDesc(PelkContext* context, Slices slices) {
    // A setting of 0 counts as 1, or the loop would never advance. With 4 per chunk, 10 slices go
    // out as 4, 4 and 2, in reservations of 16, 16 and 8 dwords.
    const u32 most =
        std::clamp(context->settings->chainedIbDescriptorsPerChunk, 1u, kUlxLongestPacket / kIb2Dwords);
    while (slices.count != 0) {
        const Slices group = slices.Take(most);
        Pm4Writer out(context->cmdMgr->GetCmdSpace(Stream::Main, group.count * kIb2Dwords));
        ConvertChainedBufDescToIB2Chain(context, out, group);
    }
}

void InsertBucketedIB2Chain(PelkContext* context, UlxRenderBucket* bucket, UlxBucketDescList kind) {
    InsertChainMarker(context, MarkerFor(kind));
    InsertChainedBufDesc(context, bucket->GetBufDescList(kind));
}

void InsertIndirectBuffer2Chain(PelkContext* context, UlxCmdBufType type) {
    InsertUntakenEntries(context, context->cmdMgr->CmdBuf(type));
}

void InsertBucketIB2(PelkContext* context, UlxCmdBufType type, UlxRenderBucket* bucket) {
    InsertUntakenEntries(context, bucket->GetPrePostBucketMsaaCmdBuf(type));
}

void InsertChainMarker(PelkContext* context, UlxCmdBufType from) {
    const u32 id = u32(from);
    UlxFlushEngine::InsertMarker(context, UlxStreamMarker::Chain, {&id, 1});
}

}  // namespace PelkChain

void PelkContext::HwInsertAsyncBltPass() {
    PelkChain::InsertIndirectBuffer2Chain(this, UlxCmdBufType::Blit);
}

void PelkContext::HwInsertResolvePass() {
    PelkChain::InsertIndirectBuffer2Chain(this, UlxCmdBufType::Decompress);
}

void PelkContext::HwInsertVizPreamble(UlxRenderBucket* bucket) {
    PelkChain::InsertBucketedIB2Chain(this, bucket, UlxBucketDescList::VisibilityPreamble);
}

// This GPU has no queue of its own for dispatches: they run in front of the bucket's draws.
void PelkContext::HwInsertAsyncCompute(UlxRenderBucket* bucket) {
    Pm4EmitRegs(cmdMgr, UlxCmdBufType::Main, PelkReg::ShaderStateUpdate, PelkShaderStateUpdate::kCompute);
    PelkChain::InsertBucketedIB2Chain(this, bucket, UlxBucketDescList::ComputePreamble);
    PelkChain::InsertBucketedIB2Chain(this, bucket, UlxBucketDescList::AsyncCompute);
    // They may store into what the bucket loads and clears. No barrier's commands come in between.
    HwInsertCacheFlush(UlxCmdBufType::Main);
    HwInsertWaitForIdle(UlxCmdBufType::Main);
}
