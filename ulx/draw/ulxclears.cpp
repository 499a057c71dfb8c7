// From the arguments of a clear and the state of the context to the fills that it consists of.

#include "ulx/draw/ulxclears.h"

#include <algorithm>
#include <bit>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxfoveation.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/draw/ulxclearrecorder.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/object/ulxrenderbuffer.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/util/ulxrounding.h"

namespace {

// The settings disableClears, debugClearMask and rememberClearValues have a bit for each part.
constexpr u32 kColorPart = u32(UlxForceClearBuffer::Color);
constexpr u32 kDepthPart = u32(UlxForceClearBuffer::Depth);
constexpr u32 kStencilPart = u32(UlxForceClearBuffer::Stencil);

// Divides settings given in steps from 0 to 255 into the unit range, so that 255 becomes 1.0 and
// 51 becomes 0.2.
constexpr float kByteMax = 255;

// Never makes the recorder take its direct path without asking the render mode; Allowed still
// leaves the choice to PrepareInlineClear.
enum class Inlining { Allowed, Never };

u32 PartsOf(GLbitfield mask) {
    return (mask & GL_COLOR_BUFFER_BIT ? kColorPart : 0) | (mask & GL_DEPTH_BUFFER_BIT ? kDepthPart : 0) |
           (mask & GL_STENCIL_BUFFER_BIT ? kStencilPart : 0);
}

// Black and white look the same with and without dithering.
bool IsTrivial(const UlxColor& color) {
    // Alpha doesn't count: (1, 1, 1, 0.5) passes, while (0, 1, 0, 1) doesn't, as its channels
    // differ.
    return (color.f[0] == 0 || color.f[0] == 1) && color.f[1] == color.f[0] && color.f[2] == color.f[0];
}

// Builds one clear and is then thrown away: colours are appended to parts and never reset, so a
// second call of Clear on the same object would record the first one's colours again.
class ClearBuilder {
public:
    ClearBuilder(UlxContext* context, const UlxClearValues& values)
        : context(context),
          api(context->api),
          settings(*context->settings),
          framebuffer(*api.drawFramebuffer),
          values(values) {}

    UlxStatus Clear(u32 requested, u32 drawBuffers, Inlining inlining);

private:
    u32 WritableParts() const;
    bool ClampClearRect();
    bool AdjustClearRectForTiledRender();
    void LogSkipped(u32 requested, u32 drawBuffers) const;
    void AddColor(u32 drawBuffer);
    UlxBltDepthFill DepthFillFor(const UlxFramebufferAttachment& attachment, bool depth, bool stencil) const;
    void RememberClearValue(const UlxFramebufferAttachment& attachment, u32 part, const UlxColor& value,
                            bool allBits) const;

    UlxContext* const context;
    const UlxApiState& api;
    const UlxSettings& settings;
    UlxFramebufferObject& framebuffer;
    const UlxClearValues& values;

    UlxBltFill fill;
    UlxClearParts parts;
    // parts.depth and parts.stencil point at these two members, and the recorder keeps a reference
    // to parts, so the builder has to outlive the recording.
    UlxBltDepthFill depthFill;
    UlxBltDepthFill stencilFill;
};

// Later steps dereference the depth and stencil images without a check, and rely on the tests here
// having removed parts that have none.
u32 ClearBuilder::WritableParts() const {
    if (api.rasterizerDiscard) return 0;
    u32 writable = framebuffer.DrawnColors() ? kColorPart : 0;
    if (api.depthWrites && framebuffer.Depth().SubResource()) writable |= kDepthPart;
    // The low eight bits of the front mask decide, so a mask of 0xFF00 counts as writing no
    // stencil.
    if (u8(api.stencilFront.writeMask) && framebuffer.Stencil().SubResource()) writable |= kStencilPart;
    return writable & ~u32(settings.disableClears);
}

// Attachments that are larger than others are cleared where all of them are. Returns false when nothing is
// left.
bool ClearBuilder::ClampClearRect() {
    // Without a scissor test the area is intersected with itself, which leaves it as it is but
    // still reports an empty one.
    fill.rect = framebuffer.Area();
    const UlxWindowBox& box = api.scissor;
    const UlxRect scissor = api.scissorTest ? UlxRect{box.left, box.bottom, box.right, box.top} : fill.rect;
    return UlxIntersectRects(fill.rect, scissor, &fill.rect);
}

// Runs after ClampClearRect and cuts its rectangle further, down to the tile. It reads
// fill.isInline, which must be settled by then.
bool ClearBuilder::AdjustClearRectForTiledRender() {
    const UlxRect& tile = context->tiledRegion->Tile();
    context->HwCheckTileRect();
    if (!UlxIntersectRects(fill.rect, tile, &fill.rect)) return false;
    // Compared after the cut, so a clear that reaches beyond the tile still covers it: with a tile
    // from 0 to 64 and an area from 0 to 100, the cut gives 0 to 64.
    fill.coversTile = fill.rect == tile;
    // The resolve engine clears all of a bin that lies in the tile.
    fill.resolveRect = fill.rect;
    // The hardware is asked last, and just for inline clears that cover the tile. If one of the
    // conditions fails, an empty rectangle is left.
    if (!fill.coversTile || !fill.isInline || !context->HwCanAllowPartialResolveClears(&fill.resolveRect))
        fill.resolveRect = {};
    return true;
}

void ClearBuilder::LogSkipped(u32 requested, u32 drawBuffers) const {
    UlxBinLog& log = context->binLog;
    if (requested & kStencilPart)
        log.DriverFlow("SKIPPING Stencil Clear: Resource extents do not intersect with scissor");
    if (requested & kDepthPart)
        log.DriverFlow("SKIPPING Depth Clear: Resource extents do not intersect with scissor");
    for (u32 i : UlxAttachmentPoints(drawBuffers)) {
        log.DriverFlow("SKIPPING Color(%u) Clear: Resource extents do not intersect with scissor", i);
    }
}

void ClearBuilder::RememberClearValue(const UlxFramebufferAttachment& attachment, u32 part,
                                      const UlxColor& value, bool allBits) const {
    // The kind is tested before the cast below, which holds for renderbuffers alone.
    if (attachment.kind != UlxFramebufferAttachment::Kind::Renderbuffer ||
        !(settings.rememberClearValues & part))
        return;
    auto* renderbuffer = static_cast<UlxRenderbufferObject*>(attachment.object);
    renderbuffer->clearValue = value;
    // A masked or partial clear still stores its value but takes the flag back, since the image no
    // longer holds one value throughout.
    renderbuffer->hasClearValue = allBits && !fill.partial;
}

void ClearBuilder::AddColor(u32 drawBuffer) {
    const UlxFramebufferAttachment& attachment = framebuffer.attachments[drawBuffer];
    const UlxSubResource* image = attachment.SubResource();
    const bool isYuv = framebuffer.HasYuvColor();
    // The colour mask of the API state is ignored for YUV images, which are written in full.
    const u32 mask = isYuv ? kBltAllChannels : api.colorMasks[drawBuffer];
    // May leave out a buffer that was asked for, so parts can still be empty after the loop in
    // Clear.
    if (!image || mask == 0) return;
    const _ZEBPIXELFORMAT format = image->format.pixelFormat;
    const bool dither = api.dither && !isYuv && context->device->formatUtils->HwIsDitherable(format) &&
                        !(settings.skipDitherForTrivialColors && IsTrivial(values.color));
    // Entries are packed: if buffers 0 and 2 are cleared, they are entries 0 and 1. The recorder
    // therefore finds the attachment by drawBuffer, not by index.
    parts.colors[parts.colorCount++] = {
        .dither = dither,
        .plain = !dither,
        .srgbWrite = api.framebufferSrgb && UlxPixelInfo(format).IsSrgb(),
        .color = values.color,
        .colorMask = mask,
        .format = &image->format,
        .resource = attachment.resource,
        .subResource = attachment.slot,
        .layer = attachment.layer,
        .drawBuffer = drawBuffer,
    };
    RememberClearValue(attachment, kColorPart, values.color, mask == kBltAllChannels);
}

UlxBltDepthFill ClearBuilder::DepthFillFor(const UlxFramebufferAttachment& attachment, bool depth,
                                           bool stencil) const {
    const UlxFormat& format = attachment.SubResource()->format;
    // Fixed-point formats clamp, so a depth of 1.5 becomes 1, while float formats keep 1.5. The
    // stencil value is cut to eight bits: 0x1FF becomes 0xFF.
    const UlxBltDepthFill part = {
        .clearDepth = depth,
        .clearStencil = stencil,
        // Clears to the ends of the range are faster.
        .depth = UlxIsFloatDepth(format.pixelFormat) ? values.depth : UlxClampToUnit(values.depth),
        .stencil = u8(values.stencil),
        .stencilMask = stencil ? u8(api.stencilFront.writeMask) : kBltAllStencilBits,
        .format = &format,
        .resource = attachment.resource,
        .subResource = attachment.slot,
        .layer = attachment.layer,
        .framebuffer = &framebuffer,
    };
    // A fill that clears both remembers its depth value under the depth part, and its stencil mask
    // then has no say in whether the value is complete.
    const UlxColor value = {.f = {depth ? part.depth : float(part.stencil)}};
    RememberClearValue(attachment, depth ? kDepthPart : kStencilPart, value,
                       depth || part.stencilMask == kBltAllStencilBits);
    return part;
}

UlxStatus ClearBuilder::Clear(u32 requested, u32 drawBuffers, Inlining inlining) {
    // Counted ahead of the early returns, so clears that end up doing nothing use up an index too.
    fill.callIndex = context->draws.drawCallCount++;
    fill.bottomUp = framebuffer.IsDefault();
    if (framebuffer.IsDefault() && !context->backBuffers->AcquireBackBuffer(UlxSurfaceSide::Draw))
        return UlxStatus::Ok;
    requested &= WritableParts();
    drawBuffers = requested & kColorPart ? drawBuffers & framebuffer.DrawnColors() : 0;
    if (requested == 0) return UlxStatus::Ok;

    UlxFoveation::ValidateFoveationState(context);
    // Has to precede the clamping, because the tile adjustment depends on isInline.
    fill.isInline = inlining == Inlining::Allowed && context->renderModes.PrepareInlineClear(context);
    if (!ClampClearRect() || (context->tiledRegion->IsActive() && !AdjustClearRectForTiledRender())) {
        LogSkipped(requested, drawBuffers);
        return UlxStatus::Ok;
    }
    // Set before the parts are built, as RememberClearValue reads it. It compares with the whole
    // area, so a clear that fills one tile of several is partial although coversTile is true.
    fill.partial = fill.rect != framebuffer.Area();
    // Preservation comes before the fills are recorded, so that the clear lands on top of the
    // preserved content.
    if (!fill.isInline && framebuffer.IsDefault() && context->backBuffers->IsPreservationDue()) {
        context->backBuffers->PreserveBackBufferViaBlt(UlxSurfaceSide::Draw, false);
    }

    const bool depth = requested & kDepthPart, stencil = requested & kStencilPart;
    // With a shared image one fill clears both, and parts.stencil stays null.
    const bool together = depth && stencil && framebuffer.IsSameDepthStencil();
    if (depth) {
        depthFill = DepthFillFor(framebuffer.Depth(), true, together);
        parts.depth = &depthFill;
    }
    if (stencil && !together) {
        stencilFill = DepthFillFor(framebuffer.Stencil(), false, true);
        parts.stencil = &stencilFill;
    }
    for (u32 drawBuffer : UlxAttachmentPoints(drawBuffers)) AddColor(drawBuffer);
    if (parts.IsEmpty()) return UlxStatus::Ok;

    const UlxStatus status = UlxClearRecorder(context, fill, parts).Record();
    // ClearBuffersForDebug reads these flags to leave alone what the application has already
    // cleared in this frame.
    if (status == UlxStatus::Ok && framebuffer.IsDefault()) {
        context->backBuffers->frame |= UlxFrameUse::kColorCleared.If(parts.HasColors()) |
                                       UlxFrameUse::kDepthCleared.If(depth) |
                                       UlxFrameUse::kStencilCleared.If(stencil);
    }
    if (settings.newBucketAfterClear)
        context->buckets->ForceNewBucketForCurrentRendering(UlxBucketEndReason::Unknown);
    return status;
}

}  // namespace

UlxStatus UlxClears::Clear(UlxContext* context, GLbitfield mask, u32 firstDrawBuffer, u32 endDrawBuffer,
                           const UlxClearValues& values) {
    // Gives the bits below a draw buffer. A range from 1 to 3 becomes 0b111 & ~0b001 = 0b110, and
    // one whose end isn't above its start becomes 0. The limit keeps the shift within the colour
    // attachments.
    const auto below = [](u32 drawBuffer) { return (1u << std::min(drawBuffer, kUlxColorAttachments)) - 1; };
    // It also counts the layers. Without validation nobody has asked yet.
    context->api.drawFramebuffer->IsComplete();
    return ClearBuilder(context, values)
        .Clear(PartsOf(mask), below(endDrawBuffer) & ~below(firstDrawBuffer), Inlining::Allowed);
}

void UlxClears::ClearBuffersForDebug(UlxContext* context) {
    using namespace UlxFrameUse;
    const UlxSettings& settings = *context->settings;
    const UlxFrameUseFlags frame = context->backBuffers->frame;
    const UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    const bool always = settings.debugClearAlways;
    // Applies to window framebuffers that nothing has been drawn to in this frame; later it would
    // wipe out the application's work.
    if (!(settings.debugClearOnAcquire || always) || !framebuffer || !framebuffer->IsDefault() ||
        frame.Has(kDrawn))
        return;

    const bool isRedrawn = context->tiledRegion->IsActive() && frame.Has(kRedrawn);
    u32 parts = 0;
    // Content that is due to be preserved isn't overwritten, unless the setting forces it or the
    // tile is being redrawn.
    if ((always || isRedrawn || !context->backBuffers->IsPreservationDue()) && !frame.Has(kColorCleared))
        parts |= kColorPart;
    if (always || !settings.preserveDepthStencilAcrossSwaps) {
        parts |=
            (frame.Has(kDepthCleared) ? 0 : kDepthPart) | (frame.Has(kStencilCleared) ? 0 : kStencilPart);
    }
    parts &= settings.debugClearMask;

    UlxClearValues values = {.depth = float(settings.debugClearDepth) / kByteMax,
                             .stencil = i32(settings.debugClearStencil)};
    // The top byte is the first channel: 0xFF800040 gives 1, 128/255, 0 and 64/255.
    for (u32 c = 0; c < 4; ++c)
        values.color.f[c] = float(u8(settings.debugClearColor >> (24 - 8 * c))) / kByteMax;
    // If no part is left, Clear returns Ok without recording a fill.
    const UlxStatus status =
        ClearBuilder(context, values).Clear(parts, UlxFramebufferAttachments::kColor, Inlining::Never);
    // The recorder adds no dirty rectangle in a tiled region, and elsewhere just the one it
    // cleared; here the whole history is marked.
    if (status == UlxStatus::Ok && always && parts & kColorPart)
        context->backBuffers->SetSwapHistoryFullyDirty();
}

// Adds to the recorded bits without replacing them, and makes no bucket itself.
void UlxClears::SetHwMetaSurfaceClearOccurred(UlxContext* context) {
    context->buckets->recorded |= UlxRecorded::kFlagClear | UlxRecorded::kUnbucketed;
}
