#pragma once

#include "ulx/object/ulxframebuffer.h"

struct UlxRenderingLayout;

// A rectangle to which the application confines its rendering for a while (glStartTilingTOVN), with its word
// on which contents it needs before and afterwards. Bins outside the rectangle are skipped.
class UlxTiledRegion {
public:
    static constexpr GLbitfield kPreserveAll = ~0u;

    explicit UlxTiledRegion(UlxContext* context) : context(context) {}

    // Both flush. The masks are those of the GL commands.
    void StartTileRender(const UlxRect& tile, GLbitfield preserveMask);
    void EndTileRender(GLbitfield preserveMask);
    // Finds out anew whether the tile covers the draw framebuffer. A window may have changed its size.
    void NoteFramebufferSize();

    bool IsActive() const { return active; }
    // Whether it confines what is drawn to the default framebuffer, not to a layer.
    bool IsInWindow() const;
    // In window coordinates.
    const UlxRect& Tile() const { return tile; }
    bool CoversFramebuffer() const { return coversFramebuffer; }
    // Whether nothing in the tile was needed at the start.
    bool BeganEmpty() const;

    // The tile as the pixels of a framebuffer with that layout lie in memory.
    UlxRect TileInMemory(const UlxFramebufferObject& framebuffer, const UlxRenderingLayout& layout) const;
    // Clips a rectangle of such pixels to the tile; all zeros when nothing is left.
    void AdjustGmemScissorForTiledRender(const UlxFramebufferObject& framebuffer,
                                         const UlxRenderingLayout& layout, UlxRect* rect) const;

    // Attachments whose contents the bins have to load, and to store; colour attachment 0 stands for all.
    UlxFramebufferAttachmentsMask preservedAtStart = UlxFramebufferAttachments::kAll;
    UlxFramebufferAttachmentsMask preservedAtEnd = UlxFramebufferAttachments::kAll;

private:
    void NoteWhetherWindowIsRedrawn(UlxFramebufferAttachmentsMask preserved);

    UlxContext* const context;
    bool active = false;
    bool coversFramebuffer = false;
    UlxRect tile = {};
    GLbitfield startMask = kPreserveAll;
};
