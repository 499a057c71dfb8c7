/*
 * Decodes the table of outputs once into pairs of register and varying component, so that taking a
 * vertex is a plain copy.
 */
#include "platform/gpu/gpuvertex.h"

namespace gpu {

VertexOutputs::VertexOutputs(const Machine& machine, const OutputRegisters& from) {
    constexpr uint32_t kMaxOutputs = 32;
    uint32_t count = Bits(machine.Read(from.count), 0, 6);
    if (count > kMaxOutputs) throw Fault("a shader with %u outputs", count);
    for (uint32_t i = 0; i < count; ++i) {
        // Output 5, for example, has the upper half of register word 2 and byte 1 of location word
        // 1.
        uint32_t entry = Bits(machine.Read(from.registers + i / 2), i % 2 * 16, 16);
        uint32_t location = Bits(machine.Read(from.locations + i / 4), i % 4 * 8, 8);
        for (uint32_t c = 0; c < 4; ++c) {
            if (!Bits(entry, 8 + c)) continue;
            if (location + c >= kVaryingComponents) throw Fault("output %u goes to varying %u", i, location);
            components.push_back({Bits(entry, 0, 8) + c, location + c});
        }
    }
}

// Components that no pair names keep what the vertex held before.
void VertexOutputs::Take(const Invocation& invocation, Vertex& vertex) const {
    for (auto [reg, component] : components) vertex[component] = invocation.registers[reg];
}

}  // namespace gpu
