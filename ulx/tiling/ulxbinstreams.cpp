/*
 * Fills a bucket's load and store lists with the commands that move its surfaces between memory
 * and GMEM, and avoids generating them again while the cached ones still fit. Prepare is the way
 * in: it first lets FollowLayout void what was cached for another layout or other addresses, then
 * has Provide handle the stores and after them the loads. Provide generates into the framebuffer's
 * streams or takes what they already hold, and either way appends the cached entries to the
 * bucket's lists. The cache is kept per view pass and direction, and buckets of one framebuffer
 * share it.
 */
#include "ulx/tiling/ulxbinstreams.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/util/ulxmem.h"

namespace {

using List = UlxBucketDescList;

struct StreamAndList {
    UlxCmdBufType stream;
    List list;
};
constexpr StreamAndList kLoads[] = {{UlxCmdBufType::LoadColor, List::LoadColor},
                                    {UlxCmdBufType::LoadDepthStencil, List::LoadDepthStencil}};
// Provide fails if one of the first two streams of a table is missing. The foveated one may be
// missing and is then skipped.
constexpr StreamAndList kStores[] = {{UlxCmdBufType::StoreColor, List::StoreColor},
                                     {UlxCmdBufType::StoreDepthStencil, List::StoreDepthStencil},
                                     {UlxCmdBufType::FoveatedStore, List::FoveatedStore}};

bool HaveSameSurfaces(const UlxRenderingLayout& a, const UlxRenderingLayout& b) {
    return a.width == b.width && a.height == b.height && a.binning.binWidth == b.binning.binWidth &&
           a.binning.binHeight == b.binning.binHeight && std::ranges::equal(a.surfaces, b.surfaces) &&
           std::ranges::equal(a.surfaceForSlot, b.surfaceForSlot);
}

}  // namespace

UlxStatus UlxBinStreams::Prepare(UlxContext* context, UlxRenderBucket* bucket, u32 viewPass) {
    UlxPassTransfers& transfers = bucket->transfers;
    UlxClearOnStoreInfo& clears = bucket->clearOnStore;
    // A foveated bucket has a store for its scaled bins and one for the others. Only the second clears GMEM
    // for the next bin, and only colours.
    if (bucket->foveation.scaledBins) clears.DropDepthStencil();
    if (clears.IsEnabled()) bucket->ProcessClearOnStoreBasedOnLoadStoreMasks(transfers.load, transfers.store);

    // A reference to the framebuffer's own pointer, so that an object made here stays for later
    // buckets.
    UlxBinStreams*& streams = bucket->framebuffer->binStreams;
    if (!streams) streams = new (std::nothrow) UlxBinStreams;
    if (!streams) return UlxStatus::OutOfMemory;
    streams->FollowLayout(context, *bucket->renderingLayout);
    // Apart from the layout, only the surface mask is compared with what is cached. Whatever else
    // shapes the commands, such as scaled bins, a tiled region, clears or samples, must therefore
    // rule out reuse here.
    const bool plain = !bucket->foveation.scaledBins && !context->tiledRegion->IsActive();
    ULX_TRY(streams->Provide(context, bucket, kStore, viewPass,
                             plain && !clears.IsEnabled() && !transfers.storedSamples));
    ULX_TRY(streams->Provide(context, bucket, kLoad, viewPass,
                             plain && !transfers.loadsPreservedContents && !transfers.loadedSamples));

    const Generated(&made)[2] = streams->generated[viewPass];
    // Needs both calls above, as they fill in the masks. With 0b0110 for loads and 0b0011 for
    // stores, 0b0010 remains.
    transfers.alignedLoads = made[kLoad].byEngine & made[kStore].byEngine;
    return UlxStatus::Ok;
}

// Leaves the framebuffer's pointer as it is, so the caller must not use it afterwards.
void UlxBinStreams::Destroy() {
    UlxLayout::DestroyRenderingLayout(layout);
    delete this;
}

void UlxBinStreams::FollowLayout(UlxContext* context, const UlxRenderingLayout& current) {
    bool same =
        layout && HaveSameSurfaces(*layout, current) && context->HwIsSameRenderingLayout(*layout, current);
    // No early exit: each address has to be taken over even when a difference is already known, or
    // the next call would find a stale one and void the cache again.
    for (u32 i = 0; i < current.surfaceCount; ++i) {
        const u64 address = current.surfaces[i].memory ? current.surfaces[i].memory->GpuAddress() : 0;
        same &= std::exchange(addresses[i], address) == address;
    }
    if (same) return;
    // One copy of the layout stands for all view passes, so a change voids both directions of
    // each.
    for (auto& pass : generated) pass[kLoad].reusable = pass[kStore].reusable = false;
    // If there is no memory for the copy, the layout stays null and the next call voids the cache
    // again, but nothing fails.
    if (!layout) layout = UlxLayout::AllocRenderingLayout(context);
    if (layout) UlxLayout::CopyRenderingLayout(context, layout, &current);
}

UlxStatus UlxBinStreams::Provide(UlxContext* context, UlxRenderBucket* bucket, Direction direction,
                                 u32 viewPass, bool reusable) {
    UlxPassTransfers& transfers = bucket->transfers;
    const u32 surfaces = direction == kLoad ? transfers.load : transfers.store;
    const auto targets = direction == kLoad ? std::span<const StreamAndList>(kLoads) : kStores;
    auto streamOf = [&](const StreamAndList& target) {
        return bucket->framebuffer->LoadStoreCmdBuf(target.stream, viewPass);
    };
    if (!streamOf(targets[0]) || !streamOf(targets[1])) return UlxStatus::OutOfMemory;

    Generated& made = generated[viewPass][direction];
    UlxStatus status = UlxStatus::Ok;
    // Keeps the first failure. The call in its argument has already run, whatever the status was.
    auto note = [&](UlxStatus step) { status = status == UlxStatus::Ok ? step : status; };
    // The masks must be equal, a subset won't do: commands cached for 0b11 are generated anew for
    // 0b01.
    if (!reusable || !made.reusable || made.surfaces != surfaces) {
        // This also resets reusable and byEngine, so a failure further down leaves nothing that a
        // later bucket would reuse.
        made = {.surfaces = surfaces};
        auto generate = [&](const UlxBltBinRequest& request) {
            if (request.surfaces == 0) return UlxStatus::Ok;
            u32 byEngine = 0;
            const UlxStatus result = direction == kLoad ? context->HwGenerateLoadBin(request, &byEngine)
                                                        : context->HwGenerateStoreBin(request, &byEngine);
            made.byEngine |= byEngine;
            return result;
        };
        const UlxRenderingLayout* own = bucket->renderingLayout;
        const auto [color, depthStencil] = own->GetColorAndDsMasks(surfaces);
        note(generate({bucket, own, &bucket->clearOnStore, depthStencil, false, viewPass}));
        if (status == UlxStatus::Ok) {
            // The store of what the samples resolve to comes behind this one, and clears GMEM for the next
            // bin. If this one did, nothing would be left to resolve.
            UlxClearOnStoreInfo noClears;
            const u32 samples = direction == kLoad ? transfers.loadedSamples : transfers.storedSamples;
            const UlxStatus kept =
                generate({bucket, bucket->sampleLayout, &noClears, samples, true, viewPass});
            if (direction == kLoad) note(kept);
            // Not all formats have a store for their samples. Then the next pass begins with what they
            // resolve to.
            if (direction == kStore && kept != UlxStatus::Ok) transfers.DropSamples(bucket);
        }
        if (status == UlxStatus::Ok) {
            // Surfaces whose samples are loaded don't get their resolved contents as well: with
            // color 0b11 and loadedSamples 0b01, only 0b10 is left.
            const u32 resolved = direction == kLoad ? color & ~transfers.loadedSamples : color;
            note(generate({bucket, own, &bucket->clearOnStore, resolved, true, viewPass}));
        }
        for (const StreamAndList& target : targets) {
            if (UlxCmdBuf* stream = streamOf(target)) note(stream->CacheUnbucketedEntries());
        }
        made.reusable = reusable && status == UlxStatus::Ok;
    }

    for (const StreamAndList& target : targets) {
        // Emptied after a failure too, so that no entries of an earlier call stay in the list.
        bucket->EmptyBufDescList(target.list);
        UlxCmdBuf* stream = streamOf(target);
        if (stream && status == UlxStatus::Ok)
            note(stream->AppendCachedEntries(&bucket->GetBufDescList(target.list)));
    }
    return status;
}
