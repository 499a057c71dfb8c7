/*
 * Keeps the rectangle and preserve masks of tiled rendering and turns them into which attachments
 * bins load and store, and where the tile lies in memory. A start flushes before it takes the new
 * state, and an end flushes before it drops the old one, so commands are flushed under the tile
 * they were recorded for. Both also update whether the window is wholly redrawn, a flag kept with
 * the back buffers.
 */
#include "ulx/tiling/ulxtiledregion.h"

#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxrenderinglayout.h"
#include "ulx/transfer/ulxbltgeometry.h"

namespace {

namespace Attachments = UlxFramebufferAttachments;
constexpr UlxFramebufferAttachmentsMask kAnyColor = Attachments::Bit(UlxFramebufferAttachmentType::Color0);

// Tests just the BIT0 flag of each kind; kPreserveAll has these set and so gives colour, depth and
// stencil.
UlxFramebufferAttachmentsMask PreservedBy(GLbitfield mask) {
    return (mask & GL_COLOR_BUFFER_BIT0_TOVN ? kAnyColor : 0) |
           (mask & GL_DEPTH_BUFFER_BIT0_TOVN ? Attachments::kDepth : 0) |
           (mask & GL_STENCIL_BUFFER_BIT0_TOVN ? Attachments::kStencil : 0);
}

}  // namespace

void UlxTiledRegion::StartTileRender(const UlxRect& newTile, GLbitfield preserveMask) {
    context->cmdMgr->Flush(UlxFlushReason::StartOfTiledRender);
    active = true;
    tile = newTile;
    startMask = preserveMask;
    preservedAtStart = PreservedBy(preserveMask);
    // Reads active, tile and startMask, so it has to follow their assignment.
    NoteFramebufferSize();
}

bool UlxTiledRegion::IsInWindow() const {
    return active && context->api.drawFramebuffer->IsDefault();
}

bool UlxTiledRegion::BeganEmpty() const {
    return PreservedBy(startMask) == 0;
}

void UlxTiledRegion::NoteFramebufferSize() {
    if (!active) return;
    UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    const UlxRect area = framebuffer ? framebuffer->Area() : UlxRect{};
    // A tile larger than the framebuffer covers it too: for a width of 100, -5 to 110 does, 1 to
    // 100 doesn't.
    coversFramebuffer =
        tile.left <= 0 && tile.top <= 0 && tile.right >= area.right && tile.bottom >= area.bottom;
    NoteWhetherWindowIsRedrawn(PreservedBy(startMask));
}

void UlxTiledRegion::EndTileRender(GLbitfield preserveMask) {
    const UlxFramebufferAttachmentsMask preserved = PreservedBy(preserveMask);
    // Set ahead of the flush, which renders the tile's last commands.
    if (active) preservedAtEnd = preserved;
    context->cmdMgr->Flush(UlxFlushReason::EndOfTiledRender);
    if (active && (preserved & kAnyColor)) context->backBuffers->AddSwapHistoryDirtyRect(tile, false);

    active = false;
    preservedAtStart = preservedAtEnd = Attachments::kAll;
    // Has to precede the reset of coversFramebuffer, which it reads. The mask given at the end now
    // decides, no longer startMask.
    NoteWhetherWindowIsRedrawn(preserved);
    coversFramebuffer = false;
}

// The window's earlier contents needn't be copied into a back buffer of which nothing is preserved.
void UlxTiledRegion::NoteWhetherWindowIsRedrawn(UlxFramebufferAttachmentsMask preserved) {
    const UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    const bool redrawn =
        framebuffer && framebuffer->IsDefault() && !(preserved & kAnyColor) && coversFramebuffer;
    UlxFrameUseFlags& frame = context->backBuffers->frame;
    frame = (frame & ~UlxFrameUse::kRedrawn) | UlxFrameUse::kRedrawn.If(redrawn);
}

UlxRect UlxTiledRegion::TileInMemory(const UlxFramebufferObject& framebuffer,
                                     const UlxRenderingLayout& layout) const {
    // The size that the application sees.
    i32 width = i32(layout.width);
    i32 height = i32(layout.height);
    // The tile is in the application's coordinates, so it is clamped to the size before the turn.
    if (UlxIsSideways(layout.rotation)) std::swap(width, height);
    UlxRect rect = tile;
    UlxClampRect(&rect, width, height);
    rect = UlxTurnRect(rect, layout.rotation, layout.width, layout.height);
    // The rows of a window lie top-down.
    const i32 rows = i32(layout.height);
    // With 200 rows, a window tile from 0 to 50 becomes 150 to 200.
    return framebuffer.IsDefault() ? UlxRect{rect.left, rows - rect.bottom, rect.right, rows - rect.top}
                                   : rect;
}

void UlxTiledRegion::AdjustGmemScissorForTiledRender(const UlxFramebufferObject& framebuffer,
                                                     const UlxRenderingLayout& layout, UlxRect* rect) const {
    if (!UlxIntersectRects(*rect, TileInMemory(framebuffer, layout), rect)) *rect = {};
}
