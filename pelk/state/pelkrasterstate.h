#pragma once

#include "pelk/state/pelkstatetopic.h"

// From clip space to pixels: viewport, scissor, culling, line width and polygon offset. The rectangles are
// those of the pixels in memory, where a window surface has its top row first and may be pre-rotated.
class PelkRasterState : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;

    void ValidateRasterState();
    void ValidateScissorState();
    void ValidateViewportState();

    void WriteRasterState(UlxCmdBufType type);
    void WriteScissorState(UlxCmdBufType type);
    void WriteViewportState(UlxCmdBufType type);

private:
    // Both lie inside the rectangle.
    struct Corners {
        u32 topLeft;
        u32 bottomRight;
    };
    Corners CornersInMemory(const UlxWindowBox& box) const;
    bool IsPatchedForFoveation(UlxCmdBufType type) const;

    u32 clipControl = 0;
    u32 rasterControl = 0;
    float polygonOffset[3] = {};
    Corners scissor = {};
    u32 viewport[6] = {};  // floats
    Corners viewportScissor = {};
    u32 guardBand = 0;
};
