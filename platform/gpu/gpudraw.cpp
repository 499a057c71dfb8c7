#include "platform/gpu/gpuengines.h"

namespace gpu {

void Draw(Machine& machine, const DrawCall& call) {
    // The blit programs come inline and have no address.
    if (machine.ReadAddress(reg::kVertexCode) < 32) return DrawBlitRectangles(machine, call);
    throw NotExecuted{"draws"};
}

void Dispatch(Machine& machine, const std::array<uint32_t, 3>& workGroups) {
    throw NotExecuted{"dispatches"};
}

}  // namespace gpu
