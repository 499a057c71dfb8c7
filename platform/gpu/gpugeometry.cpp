/*
 * Runs the geometry shader for each assembled primitive and hands what it emits to the next stage
 * as separate points, lines or triangles. The constructor takes the limits and the layer's
 * register from the GPU's registers. Take then runs one invocation after another, and EmitVertex
 * adds to a strip and passes on a primitive for each vertex that completes one.
 */
#include <algorithm>

#include "platform/gpu/gpustages.h"

namespace gpu {

GeometryStage::GeometryStage(Machine& machine, bool tessellates, PrimitiveStage& next)
    : PrimitiveInputs(machine, tessellates ? kEvaluationOutputs : kVertexOutputs,
                      tessellates ? reg::kTesSystemValues : reg::kVertexSystemValues, tessellates ? 0 : 16),
      next(next),
      shader(machine, Stage::Geometry, this),
      invocation(shader.MakeInvocations(1)[0]),
      outputs(machine, kGeometryOutputs) {
    uint32_t control = machine.Read(reg::kGsPrimitiveControl);
    // These counts are stored less one: a field of 0 means 1, so neither can come out as zero.
    mostVertices = Bits(control, 0, 10) + 1;
    invocations = Bits(control, 11, 5) + 1;
    corners = Bits(control, 23, 2) + 1;
    if (corners > 3) throw Fault("a geometry shader that makes primitives of kind 3");
    if (uint32_t vertices = Bits(machine.Read(reg::kGsVertexControl), 0, 10) + 1; vertices != mostVertices)
        throw Fault("a geometry shader that makes %u vertices, and %u", mostVertices, vertices);

    bool layered = Bits(machine.Read(reg::kRasterLayerViewport), 0);
    if (layered != bool(Bits(machine.Read(reg::kPrimitiveLayerViewport), 0)))
        throw Fault("only one half of the GPU expects layers");
    if (!layered) return;
    layerRegister = Bits(machine.Read(reg::kLayerViewportRegisters), 0, 8);
    layers = Bits(machine.Read(reg::kLayerCount), 0, 11) + 1;
    if (layerRegister >= kNoRegister) throw Fault("a geometry shader writes the layer, but to no register");
}

void GeometryStage::Take(const AssembledPrimitive& input) {
    // Kept for the whole run, as EmitVertex needs its id for what it hands on.
    primitive = input;
    for (uint32_t i = 0; i < invocations; ++i) {
        invocation.Set(Bits(machine.Read(reg::kGsSystemValues), 0, 8), {{i}});
        // The limit of mostVertices holds for each invocation by itself.
        emitted = 0;
        shader.Run(1);
        EndPrimitive();
        ++machine.counts.statistics[kGeometryInvocations];
    }
}

void GeometryStage::EmitVertex(const Invocation& from) {
    // Vertices beyond the limit are dropped, and the shader runs on.
    if (emitted++ >= mostVertices) return;
    outputs.Take(from, strip.emplace_back());
    if (strip.size() < corners) return;

    // Every other triangle has its first two corners exchanged, to keep the winding.
    std::array<Vertex, 3> vertices;
    std::copy_n(strip.end() - corners, corners, vertices.begin());
    // With vertices 0 to 3, the first triangle is 0 1 2 and the second, at size 4, 2 1 3. The last
    // corner stays in place, as it is the one that provokes.
    if (corners == 3 && strip.size() % 2 == 0) std::swap(vertices[0], vertices[1]);
    // Counted before the layer is looked at, so a primitive that is dropped for its layer counts
    // too.
    ++machine.counts.statistics[kGeometryPrimitives];
    uint32_t layer = layerRegister == kNoRegister ? 0 : from.registers[layerRegister].u;
    if (layers == 1 || layer < layers) next.Take({{vertices.data(), corners}, primitive.id, layer});
}

}  // namespace gpu
