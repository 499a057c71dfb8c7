#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxhelpercontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/resource/ulxgrouplock.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/transfer/ulxbltrequests.h"

// What reads a multisampled image pixel by pixel reads its companion, into which it is resolved on demand.

UlxStatus UlxResource::CreateSingleSampledResource(UlxContext* context) {
    const UlxSubResource& image = *subResources[0];
    UlxScopedResource made(context);
    ULX_TRY(Create({.context = context,
                    .kind = UlxDimensionType::Tex2D,
                    .levelCount = 1,
                    .flags = flags & (UlxResourceFlag::kTiled | UlxResourceFlag::kProtected),
                    .memoryType = memoryType},
                   made.Out()));
    ULX_TRY(made->CreateSubResource({.context = context,
                                     .width = image.width,
                                     .height = image.height,
                                     .depth = image.depth,
                                     .format = &image.format,
                                     .owner = image.owner,
                                     .rotation = image.rotation,
                                     .samples = 1,
                                     .fixedSampleLocations = image.fixedSampleLocations != 0}));
    companion = made.Release();
    companionSlot = 0;
    state |= UlxResourceState::kWritten;
    return UlxStatus::Ok;
}

bool UlxResource::IsResolveDue(const UlxContext* context) const {
    return state & UlxResourceState::kWritten ||
           (resolvedAt != 0 && resolvedAt != context->device->lostFlushes + 1);
}

UlxResource* UlxResource::SingleSampledResource(UlxContext* context, UlxBltMsaaResolveType resolve) {
    return PrepareCompanion(context, resolve, Resolve::IfDue);
}

UlxResource* UlxResource::PrepareCompanion(UlxContext* context, UlxBltMsaaResolveType resolve, Resolve when) {
    const bool isInline = resolve == UlxBltMsaaResolveType::Inline;
    // At the end of a flush there may be earlier contents of a window that only the flush brings.
    const bool awaitsFlush =
        resolve == UlxBltMsaaResolveType::ResolveStream && context->backBuffers->IsPreservationDue();
    if (!isInline && !awaitsFlush && (when == Resolve::Forced || IsResolveDue(context))) {
        if (const UlxHelperContext helper(context, *this, UlxHelperContext::Work::InPlace); helper)
            return PrepareCompanion(helper.Get(), UlxBltMsaaResolveType::Bucketed, when);
    }
    const UlxGroupTransaction transaction(context);
    const UlxSubResource* image = SubResource(0);
    if (!image || image->samples < 2) return companion;

    u32 overwrites = 0;
    const UlxSubResource* resolved = companion ? companion->SubResource(companionSlot) : nullptr;
    if (resolved && (resolved->width != image->width || resolved->height != image->height ||
                     resolved->format.internalFormat != image->format.internalFormat)) {
        // Rendering that is recorded may still store the old one's samples here. The new one counts on from
        // there, so that they aren't taken for its own: see samplesOf.
        overwrites = companion->overwriteCount + 1;
        std::exchange(companion, nullptr)->Destroy(context);
    }
    if (!companion) {
        if (CreateSingleSampledResource(context) != UlxStatus::Ok) return nullptr;
        companion->overwriteCount = overwrites;
    }

    if (isInline) {
        resolvedAt = 0;
    } else if (when == Resolve::Forced || IsResolveDue(context)) {
        const u32 now = context->device->lostFlushes + 1;
        UlxBltMsaaResolve request;
        request.srcResource = this;
        request.dstResource = companion;
        request.dstSubResource = companionSlot;
        request.numLayers = image->depth;
        request.format = &image->format;
        request.mode = resolve;
        if (context->HwMsaaResolve(request) != UlxStatus::Ok) return nullptr;
        resolvedAt = now;
        // Other contexts take the companion for resolved from now on. But what this one is still rendering
        // they may read only when the application has submitted it, and the resolve goes with that.
        if (!IsGfxMemWriteReferenced(context, 0, 0)) SubmitIfShared(context);
    }
    // Another context may have recorded draws to the image, and this resolve has come too early for them. So
    // beside other contexts each reader resolves it again.
    // Nor does anything tell what others write to memory that they have too.
    const bool hasOtherWriters = context->shareGroup->IsShared() || flags & UlxResourceFlag::kAdoptsStorage;
    if (isInline || !hasOtherWriters) state &= ~UlxResourceState::kWritten;
    return companion;
}

void UlxResource::ForgetLostSamples(const UlxContext* context) {
    if (samplesProvidedAt == 0 || samplesProvidedAt == context->device->lostFlushes + 1) return;
    samplesOf = samplesProvidedAt = 0;
}

UlxStatus UlxResource::ProvideSamples(UlxContext* context) {
    // Rendering that is recorded may keep its samples here at the flush (see UlxKeptSamples). Those
    // are better than any that are made of the resolved pixels.
    if (companion->IsGfxMemWriteReferenced(context, 0, 0))
        context->cmdMgr->Flush(UlxFlushReason::BltDependency);
    const UlxGroupTransaction transaction(context);
    ForgetLostSamples(context);
    if (samplesOf == companion->overwriteCount + 1) return UlxStatus::Ok;
    const u32 now = context->device->lostFlushes + 1;
    UlxBltMsaaUnresolve request;
    request.srcResource = companion;
    request.srcSubResource = companionSlot;
    request.dstResource = this;
    request.mode = UlxBltMsaaUnresolveType::Bucketed;
    ULX_TRY(context->HwMsaaUnresolve(request));
    samplesOf = companion->overwriteCount + 1;
    samplesProvidedAt = now;
    return UlxStatus::Ok;
}

UlxStatus UlxResource::ResolveSamples(UlxContext* context) {
    const bool isResolved = PrepareCompanion(context, UlxBltMsaaResolveType::Bucketed, Resolve::Forced);
    state &= ~UlxResourceState::kWritten;
    resolvedAt = 0;
    samplesOf = isResolved ? ++companion->overwriteCount + 1 : 0;
    return isResolved ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}
