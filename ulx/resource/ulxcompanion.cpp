#include "ulx/resource/ulxcompanion.h"

#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxhelpercontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/resource/ulxgrouplock.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/transfer/ulxbltrequests.h"

void UlxCompanion::Destroy(UlxContext* context) {
    if (companion) std::exchange(companion, nullptr)->Destroy(context);
}

UlxStatus UlxCompanion::CreateSingleSampledResource(UlxContext* context) {
    const UlxSubResource& pixels = *image->SubResource(0);
    UlxScopedResource made(context);
    ULX_TRY(
        UlxResource::Create({.context = context,
                             .kind = UlxDimensionType::Tex2D,
                             .levelCount = 1,
                             .flags = image->flags & (UlxResourceFlag::kTiled | UlxResourceFlag::kProtected),
                             .memoryType = image->memoryType},
                            made.Out()));
    ULX_TRY(made->CreateSubResource({.context = context,
                                     .width = pixels.width,
                                     .height = pixels.height,
                                     .depth = pixels.depth,
                                     .format = &pixels.format,
                                     .owner = pixels.owner,
                                     .rotation = pixels.rotation,
                                     .samples = 1,
                                     .fixedSampleLocations = pixels.fixedSampleLocations != 0}));
    companion = made.Release();
    isWritten = true;
    return UlxStatus::Ok;
}

// The same for as long as one context goes on and loses no flush. Of another one's resolve nothing is known:
// if that context was alone, it may still have to submit it.
static u32 ResolveMark(const UlxContext* context) {
    constexpr u32 kContexts = 1 << 12;
    return (context->device->lostFlushes + 1) * kContexts + context->id % kContexts;
}

bool UlxCompanion::IsResolveDue(const UlxContext* context) const {
    return isWritten || (resolvedAt != 0 && resolvedAt != ResolveMark(context));
}

bool UlxCompanion::IsMultisampled() const {
    const UlxSubResource* pixels = image->SubResource(0);
    return pixels && pixels->samples >= 2;
}

// Makes the companion, unless there is one that fits the image.
UlxStatus UlxCompanion::Provide(UlxContext* context) {
    const UlxSubResource& pixels = *image->SubResource(0);
    u32 overwrites = 0;
    const UlxSubResource* resolved = companion ? companion->SubResource(0) : nullptr;
    if (resolved && (resolved->width != pixels.width || resolved->height != pixels.height ||
                     resolved->format.internalFormat != pixels.format.internalFormat)) {
        // Rendering that is recorded may still store the old one's samples here. The new one counts on from
        // there, so that they aren't taken for its own: see VersionOf.
        overwrites = companion->overwriteCount + 1;
        Destroy(context);
    }
    if (companion) return UlxStatus::Ok;
    ULX_TRY(CreateSingleSampledResource(context));
    companion->overwriteCount = overwrites;
    return UlxStatus::Ok;
}

UlxResource* UlxCompanion::ForRendering(UlxContext* context) {
    const UlxGroupTransaction transaction(context);
    if (!IsMultisampled()) return companion;
    if (Provide(context) != UlxStatus::Ok) return nullptr;
    NoteResolved();
    resolvedAt = 0;
    return companion;
}

UlxResource* UlxCompanion::SingleSampledResource(UlxContext* context, UlxBltMsaaResolveType resolve) {
    return Prepare(context, resolve, Resolve::IfDue);
}

UlxResource* UlxCompanion::Prepare(UlxContext* context, UlxBltMsaaResolveType resolve, Resolve when) {
    // At the end of a flush there may be earlier contents of a window that only the flush brings.
    const bool awaitsFlush =
        resolve == UlxBltMsaaResolveType::ResolveStream && context->backBuffers->IsPreservationDue();
    if (!awaitsFlush && (when == Resolve::Forced || IsResolveDue(context))) {
        const UlxHelperContext helper(context, *image, UlxHelperContext::Work::InPlace);
        if (helper.Status() != UlxStatus::Ok) return nullptr;
        if (helper) return Prepare(helper.Get(), UlxBltMsaaResolveType::Bucketed, when);
    }
    const UlxGroupTransaction transaction(context);
    if (!IsMultisampled()) return companion;
    if (Provide(context) != UlxStatus::Ok) return nullptr;
    if (when == Resolve::Forced || IsResolveDue(context)) {
        const u32 now = ResolveMark(context);
        UlxBltMsaaResolve request;
        request.srcResource = image;
        request.dstResource = companion;
        request.numLayers = image->SubResource(0)->depth;
        request.format = &image->SubResource(0)->format;
        request.mode = resolve;
        if (context->HwMsaaResolve(request) != UlxStatus::Ok) return nullptr;
        resolvedAt = now;
        // Other contexts take the companion for resolved from now on. But what this one is still rendering
        // they may read only when the application has submitted it, and the resolve goes with that.
        if (!image->IsGfxMemWriteReferenced(context, 0, 0)) UlxResource::SubmitIfShared(context);
    }
    // Another context may have recorded draws to the image, and this resolve has come too early for them. So
    // beside other contexts each reader resolves it again.
    // Nor does anything tell what others write to memory that they have too.
    const bool hasOtherWriters =
        context->shareGroup->IsShared() || image->flags & UlxResourceFlag::kAdoptsStorage;
    if (!hasOtherWriters) isWritten = false;
    return companion;
}

u32 UlxCompanion::VersionOf(const UlxResource& companion) {
    return companion.overwriteCount + 1;
}

void UlxCompanion::ForgetLostSamples(const UlxContext* context) {
    if (samplesProvidedAt == 0 || samplesProvidedAt == context->device->lostFlushes + 1) return;
    samplesOf = samplesProvidedAt = 0;
}

UlxStatus UlxCompanion::ProvideSamples(UlxContext* context) {
    // Rendering that is recorded may keep its samples here at the flush (see UlxKeptSamples). Those
    // are better than any that are made of the resolved pixels.
    if (companion->IsGfxMemWriteReferenced(context, 0, 0))
        context->cmdMgr->Flush(UlxFlushReason::BltDependency);
    const UlxGroupTransaction transaction(context);
    ForgetLostSamples(context);
    if (HasSamplesOf(VersionOf(*companion))) return UlxStatus::Ok;
    const u32 now = context->device->lostFlushes + 1;
    UlxBltMsaaUnresolve request;
    request.srcResource = companion;
    request.dstResource = image;
    request.mode = UlxBltMsaaUnresolveType::Bucketed;
    ULX_TRY(context->HwMsaaUnresolve(request));
    samplesOf = VersionOf(*companion);
    samplesProvidedAt = now;
    return UlxStatus::Ok;
}

UlxStatus UlxCompanion::ResolveSamples(UlxContext* context) {
    const bool isResolved = Prepare(context, UlxBltMsaaResolveType::Bucketed, Resolve::Forced);
    isWritten = false;
    resolvedAt = 0;
    if (isResolved) ++companion->overwriteCount;
    samplesOf = isResolved ? VersionOf(*companion) : 0;
    return isResolved ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}
