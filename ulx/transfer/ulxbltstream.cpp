/*
 * Carries blits into a command stream and tells the rest of the context what they overwrite. A
 * record is sized, given room, written by the blit device and padded, and Confirm closes the
 * record once all writes are in. UlxQueryPause spans such commands so that the application's
 * queries don't count them, and UlxMappedImage serves the blits that the CPU does. A CPU write is
 * noted by the mapping itself, while commands need a call of UlxNoteImageWrite; for copies and
 * clears outside a bucket both end in NoteOverwritten.
 */
#include "ulx/transfer/ulxbltstream.h"

#include "blt/bltformat.h"
#include "ulx/context/ulxactivequeries.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/util/ulxdebug.h"

namespace {

// Whether the framebuffer that is being rendered to has the image under another name, as EGL images give.
bool IsRenderedByOtherName(const UlxContext* context, const UlxResource* resource, u32 slot) {
    const UlxFramebufferObject* framebuffer =
        context->buckets ? context->buckets->params.framebuffer : nullptr;
    if (!framebuffer || !(resource->flags & UlxResourceFlag::kAdoptsStorage)) return false;
    for (const u32 point : UlxAttachmentPoints(framebuffer->attached)) {
        const UlxFramebufferAttachment& attachment = framebuffer->attachments[point];
        // Two resources are the same image here when they share memory, so the memory is compared
        // and not the pointers. An attachment that is `resource` itself doesn't count, as that is
        // not another name.
        if (attachment.resource != resource && attachment.resource->flags & UlxResourceFlag::kAdoptsStorage &&
            attachment.resource->GfxMem(attachment.slot) == resource->GfxMem(slot))
            return true;
    }
    return false;
}

// What the application has said of the contents, by glInvalidateFramebuffer, is void, and so are samples that
// were kept, unless rendering comes behind the write.
void NoteOverwritten(UlxContext* context, UlxResource* resource, u32 slot, UlxImageWriter writer) {
    resource->companion.NoteWrite();
    if (writer != UlxImageWriter::CopyUnderRendering) ++resource->overwriteCount;
    // A true answer implies that context->buckets isn't null, as the function returns false
    // without a bucket. The call needs no test of its own for that reason.
    if (IsRenderedByOtherName(context, resource, slot)) context->buckets->LetOthersWrite();
}

}  // namespace

BltLibEngine UlxBltEngineList::Choose(u32 preferred) const {
    return UlxBltLib::ChooseBltEngine({engines, count}, UlxHwBltEngine(preferred));
}

bool UlxBltEngineList::Has(BltLibEngine engine) const {
    return UlxBltLib::EngineSupported({engines, count}, engine);
}

UlxBltStream::UlxBltStream(UlxContext* context, UlxCmdBufType type, UlxCmdBuf* owned)
    : context(context), device(context->bltLib->Device()), type(type), owned(owned) {}

BltStatus UlxBltStream::Reserve(u32 words, BltCmdBufDesc* space) {
    if (words == 0) return BltStatus::Ok;
    // The cursor and its GPU address have to come from the same stream, so the next lines choose
    // between `owned` and the context's stream in the same way.
    u32* cursor = owned ? owned->GetSpace(words, true) : context->cmdMgr->GetCmdSpace(type, words);
    if (!cursor) return BltStatus::OutOfMemory;
    *space = {cursor, (owned ? owned : context->cmdMgr->CmdBuf(type))->GpuAddress(cursor), words};
    return BltStatus::Ok;
}

// Fills what the device has left of the reserved room, from `cursor` on, with empty packets. If 20
// words were reserved and 12 used, 8 packets follow; without them the GPU would run into words
// that nobody wrote.
void UlxBltStream::SkipRest(const BltCmdBufDesc& space) {
    // Word by word: a single packet can't be as long as a copy of many passes.
    for (u32 i = 0; i < space.remaining; ++i) context->HwAddNop(space.cursor + i, 0);
}

BltStatus UlxBltStream::WriteStaticSetup(bool inGmem) {
    return Write(BltStaticSetup{.skipCacheRegister = inGmem,
                                .skipStaticRegisters = !context->settings->bltStaticRegisters});
}

BltStatus UlxBltStream::WriteStaticSetupFor(BltLibEngine engine, bool inGmem) {
    // The 3D pipe gets the setup whatever the setting says. Another engine gets it only while
    // bltStaticSetupFor3dOnly is off; otherwise Ok is returned and nothing is written.
    const bool isNeeded = engine == BltLibEngine::Pipe3D || !context->settings->bltStaticSetupFor3dOnly;
    return isNeeded ? WriteStaticSetup(inGmem) : BltStatus::Ok;
}

void UlxBltStream::Confirm() {
    // The entries of an owned stream are confirmed on that stream, but the references are kept by
    // the command manager and have to be confirmed there as well.
    if (owned) {
        owned->ConfirmEntries();
        context->cmdMgr->ConfirmReferences();
    } else if (type == UlxCmdBufType::Render) {
        context->cmdMgr->ConfirmVizAndRenderEntries();
    } else {
        context->cmdMgr->ConfirmEntries(type);
    }
}

UlxQueryPause::UlxQueryPause(UlxContext* context, bool wanted) : context(wanted ? context : nullptr) {
    if (!wanted) return;
    context->activeQueries->PauseAllQueries(UlxQueryEndReason::Blit);
    // Without active queries there is no record to end. The member `context` stays set even so,
    // and the destructor still calls ContinueAllQueries.
    if (context->activeQueries->IsEmpty()) return;
    // The commands that end the queries' counts are a record of their own. As a part of the blit's record, a
    // flush in the middle of that would leave them to the next submission, in which no count has begun.
    context->cmdMgr->ConfirmVizAndRenderEntries();
    context->buckets->recorded |= UlxRecorded::kUnbucketed;
}

UlxQueryPause::~UlxQueryPause() {
    if (context) context->activeQueries->ContinueAllQueries(UlxQueryBeginReason::AfterBlit);
}

UlxMappedImage::UlxMappedImage(UlxContext* context, UlxResource* resource, u32 slot, UlxAccessType access,
                               UlxImageWriter writer)
    : context(context), memory(resource->GfxMem(slot)) {
    context->backBuffers->AwaitBuffer(resource);
    if (memory) base = static_cast<u8*>(memory->Map(context, 0, 0, access));
    // A failed mapping has changed nothing, so no write is noted. It leaves `base` null, by which
    // IsMapped reports the failure and the destructor knows not to unmap.
    if (base && UlxHas(access, UlxAccessType::Write)) NoteOverwritten(context, resource, slot, writer);
}

UlxMappedImage::~UlxMappedImage() {
    if (base) memory->Unmap(context);
}

void UlxMappedImage::Attach(BltSurface* surface) const {
    for (u32 i = 0; i < BltPixelInfo(surface->format).planes; ++i) {
        BltSurfacePlane& plane = surface->plane[i];
        // A plane keeps its distance from the start of the memory: with the memory at 0x10000 and
        // the plane at 0x14000, the CPU address is base + 0x4000. Planes without a pitch are
        // skipped. The mapping must have succeeded.
        if (plane.pitch) plane.cpuAddress = base + (plane.gpuAddress - memory->GpuAddress());
    }
    surface->fenkCompressed = false;
}

void UlxNoteImageWrite(UlxContext* context, UlxResource* resource, u32 slot, u32 firstLayer, u32 endLayer,
                       UlxImageWriter writer, const UlxRect& part) {
    if (resource->kind != UlxDimensionType::None)
        context->imageWrites.Note(context, resource->aliasOf, resource->GfxMem(slot), slot, firstLayer,
                                  endLayer, part);
    const bool isCopy = writer == UlxImageWriter::Copy || writer == UlxImageWriter::CopyUnderRendering;
    // A resolve isn't counted as an overwrite, since the image and its samples still agree
    // afterwards. A clear is, but it skips the two notifications below, and ClearInBucket does
    // neither.
    if (isCopy || writer == UlxImageWriter::Clear) NoteOverwritten(context, resource, slot, writer);
    if (isCopy || writer == UlxImageWriter::Resolve) {
        resource->HwNotifyBlt(context, slot);
        resource->HwNotifyOverwrite(slot);
    }
}

void UlxLogBltAddresses(const UlxContext* context, const BltSurface& src, const BltSurface& dst) {
    if (!UlxDebugOn(kUlxDebugBlit)) return;
    UlxDbgOutputMsg("Device:%p Src GPU addr %x Dst GPU addr %x\n", static_cast<const void*>(context),
                    u32(src.plane[0].gpuAddress), u32(dst.plane[0].gpuAddress));
}
