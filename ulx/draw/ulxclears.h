#pragma once

#include "ulx/draw/ulxdraw.h"
#include "ulx/transfer/ulxbltrequests.h"

class UlxContext;

// What one glClear or glClearBuffer fills.
struct UlxClearParts {
    static constexpr u32 kMaxColors = 8;
    UlxBltColorFill colors[kMaxColors];
    u32 colorCount = 0;
    u32 skippedColors = 0;  // a bit for each that is cleared already

    // Null: not cleared. The depth fill takes the stencil of the same image with it.
    const UlxBltDepthFill* depth = nullptr;
    const UlxBltDepthFill* stencil = nullptr;

    bool HasColors() const { return skippedColors != (1u << colorCount) - 1; }
    bool IsEmpty() const { return !HasColors() && !depth && !stencil; }
};

// Clears of the draw framebuffer. Where the bucket may be rendered in bins, a clear is recorded among its
// draws ("inline") and clears GMEM, so that the bins need no load; a second form of it, the clear punt,
// serves if the bucket is rendered directly after all.
namespace UlxClears {

// `mask` as of glClear; colours for the draw buffers from `firstDrawBuffer` up to `endDrawBuffer`.
UlxStatus Clear(UlxContext* context, GLbitfield mask, u32 firstDrawBuffer, u32 endDrawBuffer,
                const UlxClearValues& values);

// Paints a fresh back buffer, if the settings ask for that.
void ClearBuffersForDebug(UlxContext* context);

// Lengths of the bucket's list of render commands around those of a clear.
struct RenderListSpan {
    u32 before = 0;
    u32 after = 0;
};
// Hands the commands of an inline clear to the bucket.
RenderListSpan BucketInlineClearCmds(UlxContext* context);

// Commands that clear compression flags or an LRZ buffer were written for the current bucket.
void SetHwMetaSurfaceClearOccurred(UlxContext* context);

}  // namespace UlxClears
