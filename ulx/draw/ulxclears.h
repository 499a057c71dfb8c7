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

// The images of an attachment that a clear covers: the views of a multiview framebuffer, or all layers of a
// layered one.
class UlxClearedImages {
public:
    UlxClearedImages(const UlxFramebufferObject& framebuffer, u32 point);

    // Layers of one sub-resource; each face of a cube map is one.
    struct Run {
        u32 slot;
        u32 firstLayer;
        u32 layerCount;
    };
    const Run* begin() const { return runs; }
    const Run* end() const { return runs + runCount; }

private:
    Run runs[kUlxCubemapFaces];
    u32 runCount = 0;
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

// Commands that clear compression flags or an LRZ buffer were written for the current bucket.
void SetHwMetaSurfaceClearOccurred(UlxContext* context);

}  // namespace UlxClears
