#pragma once

#include "ulx/object/ulxframebuffer.h"
#include "ulx/transfer/ulxbltrequests.h"

// The clears with which a bucket begins, as the stores of its bins take them over: the resolve engine clears
// GMEM for the next bin while it stores this one, so that only the first bin runs the clear commands. That
// works only if each bin stores the surfaces and none loads them; else the flush calls DropColor or
// DropDepthStencil.
struct UlxClearOnStoreInfo {
    // Attachments whose clear the stores do.
    UlxFramebufferAttachmentsMask colorMask = 0;
    UlxFramebufferAttachmentsMask depthStencilMask = 0;
    // The clears cover the application's tiled region, not the whole render area.
    bool inTiledRegion = false;

    // The clears, by attachment. Their resources may be gone by the flush, and their `format` with them:
    // take that from the bucket's layout.
    UlxBltColorFill colors[kUlxColorAttachments];
    UlxBltDepthFill depthStencil;

    bool IsEnabled() const { return colorMask != 0 || depthStencilMask != 0; }
    // Every bin runs the clear commands of that part again.
    void DropColor() { colorMask = 0; }
    void DropDepthStencil() { depthStencilMask = 0; }
};
