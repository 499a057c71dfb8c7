#include "platform/gpu/gpustages.h"

namespace gpu {

// Null beyond the primitive's vertices, and for what the stage before doesn't write.
const Word* PrimitiveInputs::Input(uint32_t vertex, uint32_t byte) const {
    uint32_t component = byte / sizeof(Word);
    if (byte >= kKestrixVertexPosition) {
        bool isPointSize = byte >= kKestrixVertexPointSize;
        uint32_t location = Bits(machine.Read(from.systemOutputs), isPointSize ? 8 : 0, 8);
        component = location + (byte - (isPointSize ? kKestrixVertexPointSize : kKestrixVertexPosition)) / 4;
    }
    return vertex < primitive.vertices.size() && component < kVaryingComponents
               ? &primitive.vertices[vertex][component]
               : nullptr;
}

uint32_t PrimitiveInputs::PrimitiveId() const {
    if (!passesId || !Bits(machine.Read(reg::kPrimitiveControl), 9))
        throw Fault("a shader asks for the primitive's id, but the stage before doesn't get it");
    return primitive.id;
}

}  // namespace gpu
