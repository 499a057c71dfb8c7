#pragma once

#include "platform/gpu/gpumachine.h"

// The work that the command processor hands over. Each function acts on the registers and the loaded state
// as they are; it throws a Fault for state that makes no sense, and NotExecuted for what this GPU can't do.
namespace gpu {

// The resolve engine: a clear, a copy, or the load or store of a bin.
void Resolve(Machine& machine);

// K2D, the 2D engine: a mode, then four words for each rectangle.
void Blit2d(Machine& machine, std::span<const uint32_t> payload);

struct DrawCall {
    uint32_t initiator;
    uint32_t count;
    uint32_t instances;
    uint32_t first;       // index
    uint32_t baseVertex;  // is added to each index, also to those that are counted instead of read
    uint32_t baseInstance;
    uint32_t vertexIdBase;  // is added to the index that the shader gets
    uint64_t indexAddress;
    uint32_t indexLimit;
    uint32_t subdrawSize;  // vertices after which the patches are counted anew
};
void Draw(Machine& machine, const DrawCall& call);

// A draw of the visibility pass: nothing is drawn. Returns a box around the pixels that it could touch.
Rect MeasureDraw(Machine& machine, const DrawCall& call);

// A draw with one of the blit programs, which take their vertices from the constants.
void DrawBlitRectangles(Machine& machine, const DrawCall& call);

// Sets the whole LRZ buffer to the far end of the depth range for its direction.
void ClearLowResDepth(Machine& machine);

void Dispatch(Machine& machine, const std::array<uint32_t, 3>& workGroups);

}  // namespace gpu
