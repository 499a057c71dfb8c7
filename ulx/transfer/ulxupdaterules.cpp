#include "ulx/transfer/ulxupdaterules.h"

#include <algorithm>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxrenderbucket.h"
#include "ulx/tiling/ulxrenderinglayout.h"
#include "ulx/util/ulxthreads.h"

namespace {

// How much of the image the box covers, in percent. The box counts as one pixel larger each way.
u64 Coverage(const UlxBox& box, const UlxSubResource& image) {
    const u64 pixels = u64(image.width) * image.height * image.depth;
    if (pixels == 0) return 100;
    return (u64(box.Width() + 1) * (box.Height() + 1) * (box.Depth() + 1) * 200 / pixels + 1) / 2;
}

// About what one more render pass costs the GPU, if it may do without bins. A few pixels cost no more than
// the end of a pass, whose commands take memory too, so they don't count.
constexpr u64 kRenderPass = 1 << 20, kFreeCopy = 1 << 15;
// The copies take memory until the GPU is done with the frame.
constexpr u64 kMostCopied = 12 << 20;

u64 CountedCopy(u64 bytes) {
    return bytes - std::min(bytes, kFreeCopy);
}

// Whether what is drawn to the framebuffer goes to bins even if it is little, as text is, which blends.
bool NeedsBins(const UlxBuckets& buckets, const UlxFramebufferObject* framebuffer) {
    constexpr UlxPuntFlags kNeedBins = UlxPunt::kBlend | UlxPunt::kAttachedObject;
    const UlxRenderBucket* bucket = buckets.BucketOf(framebuffer);
    const UlxRenderBucketParams& access = buckets.params;
    const bool isOpen = access.framebuffer == framebuffer && access.heuristics.draws != 0;
    if (isOpen ? access.renderMode == UlxRenderMode::Direct
               : !bucket || bucket->renderMode == UlxRenderMode::Direct) {
        return false;
    }
    return (isOpen && access.heuristics.flags.Has(kNeedBins)) ||
           (bucket && bucket->heuristics.flags.Has(kNeedBins)) ||
           framebuffer->renderingLayouts[0]->ResolvesOnStore();
}

// The bytes that bins would have to store, and to load again, if the render pass that is being recorded ended
// now.
u64 PriceOfPass(const UlxContext& context) {
    const UlxFramebufferObject* framebuffer = context.api.drawFramebuffer;
    if (!framebuffer || !NeedsBins(*context.buckets, framebuffer)) return 0;
    const UlxRenderingLayout& layout = *framebuffer->renderingLayouts[0];
    const u32 colors = layout.GetColorAndDsMasks(layout.AllSurfaces()).color;
    u64 bytes = 0;
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        const UlxRenderSurfaceDesc& surface = layout.surfaces[i];
        const u64 size = u64(layout.width) * layout.height * surface.gmemSamples * surface.gmemBytesPerPixel;
        // Depth is mostly loaded alone.
        bytes += colors >> i & 1 ? 2 * size : size;
    }
    return bytes;
}

// What others write must not go to the old memory.
bool CanMoveBesideOthers(UlxContext* context, const UlxResource& resource, const UlxGfxMem& memory) {
    if (resource.kind == UlxDimensionType::None) {
        return !resource.IsUsedByOthers(context) && !memory.IsMapped() &&
               memory.AreOthersDoneWriting(context);
    }
    // It costs a submission to move images, so only draws that read them are worth it.
    if (memory.IsReadAsyncOnlyCurrentContext(context)) return false;
    const UlxGfxMem* last = nullptr;
    return context->cmdMgr->CanSubmitBlitsAhead() &&
           resource.ForEachSlot(resource.AllImages(), [&](u32 slot) {
               const UlxGfxMem* other = resource.GfxMem(slot);
               return !other || other == std::exchange(last, other) || other->AreOthersDoneWriting(context);
           });
}

}  // namespace

bool UlxTransfer::CanUpdateWithRename(const UlxContext* context, const UlxResource& resource, u32 slot,
                                      UlxTimestampStatus use, const UlxBox* box) {
    const UlxSettings& settings = *context->settings;
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the image
    const UlxSubResource* image = resource.SubResource(slot);
    if (!image || !(resource.flags & UlxResourceFlag::kRenamable) || !MayRenameSize(context, *image))
        return false;
    // If only submitted commands use a buffer, the CPU copies what isn't updated (IsBetterRenamed).
    const bool isPart = resource.kind == UlxDimensionType::None && box && !box->Contains(image->WholeBox());
    const bool submitted = use == UlxTimestampStatus::Busy && !isPart;
    if (!box || (!submitted && image->size < settings.renameAlwaysBelowSize)) return true;
    const u32 least = submitted ? settings.renameMinPercentInFlight : settings.renameMinPercent;
    return Coverage(*box, *image) >= least;
}

u64 UlxTransfer::PixelBytes(const UlxSubResource& image, const UlxBox& box) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(image.format.pixelFormat);
    const u64 pixels = u64(box.Width()) * box.Height() * box.Depth() * image.SampleCount();
    return pixels * info.elementSize / (info.blockWidth * info.blockHeight * info.blockDepth);
}

// A picture of 1920 x 1080 is just within the default, as neither padding nor compression flags count.
bool UlxTransfer::MayRenameSize(const UlxContext* context, const UlxSubResource& image) {
    return PixelBytes(image, image.WholeBox()) <= context->settings->renameMaxSize;
}

const char* UlxTransfer::ReasonAgainstRename(UlxContext* context, const UlxResource& resource,
                                             const UlxGfxMem& memory) {
    const bool isBuffer = resource.kind == UlxDimensionType::None;
    if (resource.flags & UlxResourceFlag::kStaysMapped) {
        return "Resource usage indicates it may be persistently mapped";
    }
    if (resource.flags & UlxResourceFlag::kProtected) {
        return "Resource usage indicates it is protected memory";
    }
    if (resource.flags & UlxResourceFlag::kAdoptsStorage) return "Others use the same memory";
    if (context->shareGroup->IsShared() && !CanMoveBesideOthers(context, resource, memory))
        return "Other contexts may use the memory";
    // A render bucket looks up the addresses of its surfaces only at the flush. If the image moved before,
    // the draws would go to the new memory, and end up behind an update that was called after them.
    if (!isBuffer && !memory.IsWrittenAsyncOnlyCurrentContext(context)) {
        return "Resource is being rendered to";
    }
    return memory.MayRename(context) ? nullptr : "out of renames";
}

u64 UlxTransfer::BytesToCopy(const UlxResource& resource, const UlxSubResourceRange& written) {
    u64 bytes = 0;
    resource.ForEachSlot(resource.AllImages(), [&](u32 slot) {
        const UlxSubResource* image = resource.SubResource(slot);
        if (image && resource.GfxMem(slot) && !written.Contains(image->Range())) bytes += image->size;
        return true;
    });
    return bytes;
}

bool UlxTransfer::MayCopyForRename(const UlxContext* context, u64 bytes) {
    if (context->updateBudget.renameCopyBytes + CountedCopy(bytes) <= kRenderPass) return true;
    // What is copied is read and written, and takes time and memory beside that.
    if (bytes > kMostCopied / 2 || 4 * bytes > PriceOfPass(*context)) return false;
    // A submission ends the pass too, but once for many copies. While the GPU is still at work on the last
    // one, it would only add to the memory in use.
    UlxCmdMgr& cmdMgr = *context->cmdMgr;
    return !IsSubmissionDue(context, bytes) ||
           (cmdMgr.CanFlush() &&
            !UlxIsInUse(cmdMgr.TimestampStatus(cmdMgr.GetLastSubmittedTimestamp(), false)));
}

bool UlxTransfer::IsSubmissionDue(const UlxContext* context, u64 bytes) {
    return context->updateBudget.renameCopyBytes + CountedCopy(bytes) > kMostCopied;
}

void UlxTransfer::NoteCopyForRename(UlxContext* context, u64 bytes) {
    context->updateBudget.renameCopyBytes += CountedCopy(bytes);
}

// --- Images

bool UlxTransfer::IsReadByDraws(UlxContext* context, const UlxResource& resource, u32 slot) {
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the image
    const UlxGfxMem* memory = resource.GfxMem(slot);
    return memory && !memory->IsReadAsyncOnlyCurrentContext(context);
}

bool UlxTransfer::IsWorthRename(UlxContext* context, const UlxResource& resource, u32 slot) {
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be defining the image anew
    return CanUpdateWithRename(context, resource, slot, UlxTimestampStatus::Pending, nullptr) &&
           IsReadByDraws(context, resource, slot) && MayCopyForRename(context, BytesToCopy(resource, {}));
}

// --- Buffers

bool UlxTransfer::IsReadByDraws(UlxContext* context, const UlxResource& buffer, const UlxBox& bytes) {
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the buffer
    const UlxGfxMem* memory = buffer.GfxMem(0);
    return memory && memory->IsReadByBuckets(context, buffer.RangeInMemory(bytes));
}

void UlxTransfer::AllowIndexReads(UlxContext* context, UlxResource& buffer, const UlxBox& bytes) {
    constexpr u32 kMost = 1 << 17;
    const UlxBox all = buffer.SubResource(0)->WholeBox();
    if (bytes.Width() == all.Width() || !buffer.habits.IsUpdatedAmongDraws()) return;
    u32& allowed = context->updateBudget.indexBytesAllowed;
    u32& read = context->updateBudget.indexBytesRead;
    // What the CPU has read has just saved a render pass.
    if (buffer.habits.IsIndexed() && !IsReadByDraws(context, buffer, bytes) &&
        IsReadByDraws(context, buffer, all)) {
        allowed -= std::exchange(read, 0);
        buffer.habits.NotePassSaved();
    }
    allowed += std::min(bytes.Width(), kMost - allowed);
}

const void* UlxTransfer::GlanceAtIndices(UlxContext* context, u32 count, UlxResource& vertexBuffer) {
    // Others may write there while the commands are on their way.
    constexpr u32 kOpenToOthers = UlxResourceFlag::kAdoptsStorage | UlxResourceFlag::kStaysMapped;
    const UlxIndexData& data = context->indexData;
    if (!data.buffer) return data.cpuAddress;
    UlxResource& buffer = *data.buffer->resource;
    const u64 size = u64(count) * data.indexSize;
    UpdateBudget& budget = context->updateBudget;
    if (budget.indexBytesRead + size > budget.indexBytesAllowed) return nullptr;
    if (buffer.flags & kOpenToOthers || !data.buffer->Holds(data.offset, size)) return nullptr;
    UlxGfxMem* memory = data.buffer->Memory(context);
    if (!memory) return nullptr;
    buffer.habits.NoteReadByCpu();
    if (UlxIsInUse(memory->UsageStatus(context, UlxAccessType::Read))) return nullptr;
    budget.indexBytesRead += u32(size);
    vertexBuffer.habits.NoteIndexRead(u32(size));
    return memory->Peek(context, data.offset, size);
}

bool UlxTransfer::MayChangeAhead(UlxContext* context, const UlxResource& buffer, const UlxBox& bytes) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    return buffer.kind == UlxDimensionType::None && buffer.GfxMem(0) &&
           buffer.GfxMem(0)->IsWrittenAsyncOnlyCurrentContext(context) &&
           !IsReadByDraws(context, buffer, bytes);
}

bool UlxTransfer::IsBetterRenamed(UlxContext* context, const UlxResource& buffer, u32 rest) {
    // Where draws have read what was updated, or the CPU uses the buffer beside the GPU, that will be so
    // again. If the GPU wrote to it now, it would have to copy the rest each time.
    if (rest == 0) return true;
    if (!buffer.habits.IsUpdatedAmongDraws() && !buffer.habits.IsUsedByCpu()) return false;
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be giving it another store
    return buffer.GfxMem(0) && IsCopiedByCpu(context, buffer, rest);
}

bool UlxTransfer::IsCopiedByCpu(UlxContext* context, const UlxResource& buffer, u32 size) {
    // If the GPU copied anything into a buffer that the CPU uses beside it, the CPU would have to wait for it
    // again and again. That is worth as much time as another render pass.
    // Else as long as it takes to have the GPU do it, which beside other contexts is a submission.
    const u32 most = buffer.habits.IsUsedByCpu()       ? 1 << 18
                     : context->shareGroup->IsShared() ? 1 << 17
                                                       : 1 << 16;
    return size == 0 ||
           (size <= most && !UlxIsInUse(buffer.GfxMem(0)->UsageStatus(context, UlxAccessType::Read)));
}

bool UlxTransfer::MayBeCopiedByGpu(UlxContext* context, const UlxResource& buffer, u32 size) {
    // The GPU copies a little in the time that it takes to end a render pass and begin another, whatever they
    // load and store; but each copy takes memory until the GPU is done with the frame. More is for the first
    // updates of a frame, as the next ones mostly need no other memory.
    constexpr u64 kLittle = 1 << 18, kMostRenamed = 1 << 24, kMostRenamedIfLarge = 1 << 22;
    const u32 width = buffer.SubResource(0)->width;
    const bool isTooMuch =
        context->updateBudget.renameBytes + width > (size > kLittle ? kMostRenamedIfLarge : kMostRenamed);
    // If nothing of it is updated, the buffer moves for good, to memory that the CPU reads faster.
    if (size < width && (isTooMuch || buffer.habits.IsWrittenAhead())) return false;
    // The copy runs in front of all buckets, and would miss what their draws write to the buffer. Beside
    // other contexts it has to be submitted at once, as they take the new memory for complete.
    return buffer.GfxMem(0)->IsWrittenAsyncOnlyCurrentContext(context) &&
           (!context->shareGroup->IsShared() || context->cmdMgr->CanSubmitBlitsAhead());
}
