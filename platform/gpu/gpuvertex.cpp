#include "platform/gpu/gpuvertex.h"

#include <algorithm>

namespace gpu {

VertexOutputs::VertexOutputs(const Machine& machine, const OutputRegisters& from) {
    constexpr uint32_t kMaxOutputs = 32;
    uint32_t count = Bits(machine.Read(from.count), 0, 6);
    if (count > kMaxOutputs) throw Fault("a shader with %u outputs", count);
    for (uint32_t i = 0; i < count; ++i) {
        uint32_t entry = Bits(machine.Read(from.registers + i / 2), i % 2 * 16, 16);
        uint32_t location = Bits(machine.Read(from.locations + i / 4), i % 4 * 8, 8);
        for (uint32_t c = 0; c < 4; ++c) {
            if (!Bits(entry, 8 + c)) continue;
            if (location + c >= kVaryingComponents) throw Fault("output %u goes to varying %u", i, location);
            components.push_back({Bits(entry, 0, 8) + c, location + c});
        }
    }
}

void VertexOutputs::Take(const Invocation& invocation, Vertex& vertex) const {
    for (auto [reg, component] : components) vertex[component] = invocation.registers[reg];
}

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
