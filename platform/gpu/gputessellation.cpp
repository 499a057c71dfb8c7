/*
 * Runs the control program on each patch, divides the patch by the tessellation levels found in
 * memory, runs the evaluation program once for each resulting vertex, and passes the assembled
 * points, lines or triangles to the next stage. The constructor decodes and checks the register
 * fields that the later steps index their tables with. Take keeps a fixed order: the patch is
 * stored, the control program runs, and then the levels are read.
 */
#include <cstring>

#include "platform/gpu/gpustages.h"

namespace gpu {

TessellationStage::TessellationStage(Machine& machine, uint32_t domain, uint32_t patchesInPiece,
                                     PrimitiveStage& next)
    : PrimitiveInputs(machine, kVertexOutputs, reg::kVertexSystemValues, 16),
      next(next),
      domain(TessDomain(domain)),
      spacing(TessSpacing(Bits(machine.Read(reg::kTessControl), 21, 2))),
      kind(TessPrimitive(Bits(machine.Read(reg::kTessControl), 23, 2))),
      patchesInPiece(patchesInPiece),
      control(machine, Stage::TessControl, this),
      evaluation(machine, Stage::TessEvaluation),
      controlInvocations(control.MakeInvocations(Bits(machine.Read(reg::kTessControl), 0, 6))),
      evaluationInvocation(evaluation.MakeInvocations(1)[0]),
      outputs(machine, kEvaluationOutputs) {
    // The tables in ReadLevels have three entries, so a domain above 2 has to stop here. Lines go
    // with isolines and triangles with the other two domains, while points go with all three.
    bool makesLines = kind == TessPrimitive::Lines, isolines = this->domain == TessDomain::Isolines;
    if (domain > uint32_t(TessDomain::Isolines) || uint32_t(spacing) == 1 ||
        (kind != TessPrimitive::Points && makesLines != isolines) || controlInvocations.empty()) {
        throw Fault("tessellation 0x%08x of domain %u", machine.Read(reg::kTessControl), domain);
    }
}

// Behind a word that isn't used come the outer levels, then the inner ones. Isolines have outer ones alone.
TessLevels TessellationStage::ReadLevels(uint32_t patch) {
    // Quads take (1 + 4 + 2) * 4 = 28 bytes, triangles 20 and isolines 12. Triangle patch 2 thus
    // has its unused word at byte 40 and its first level at byte 44.
    constexpr uint32_t kOuter[] = {4, 3, 2}, kInner[] = {2, 1, 0};
    uint32_t outer = kOuter[uint32_t(domain)], inner = kInner[uint32_t(domain)];
    uint32_t size = (1 + outer + inner) * sizeof(float);
    const uint8_t* levels =
        machine
            .Memory("tessellation levels", machine.ReadAddress(reg::kTessFactorAddress) + patch * size, size)
            .data() +
        sizeof(float);
    TessLevels result = {};
    std::memcpy(result.outer.data(), levels, outer * sizeof(float));
    std::memcpy(result.inner.data(), levels + outer * sizeof(float), inner * sizeof(float));
    return result;
}

void TessellationStage::Take(const AssembledPrimitive& input) {
    primitive = input;
    // Numbers start again with each piece: with four patches in one, the fifth is 0 again and has
    // its levels where the first had them. The divisor must not be zero.
    uint32_t patch = patches++ % patchesInPiece;
    uint32_t controlValues = machine.Read(reg::kTcsSystemValues),
             values = machine.Read(reg::kTesSystemValues);
    for (uint32_t i = 0; i < controlInvocations.size(); ++i) {
        controlInvocations[i].Set(Bits(controlValues, 0, 8), {{i}});
        controlInvocations[i].Set(Bits(controlValues, 8, 8), {{patch}});
    }
    control.Run(controlInvocations.size());
    ++machine.counts.statistics[kControlPatches];

    const Tessellation tessellation = Tessellate(domain, spacing, kind, ReadLevels(patch));
    // An outer level of zero gives no vertices and no corners, so such a patch is counted but
    // passes nothing on.
    std::vector<Vertex> vertices(tessellation.vertices.size());
    for (size_t i = 0; i < vertices.size(); ++i) {
        evaluationInvocation.Set(Bits(values, 0, 8), {{input.id}});
        evaluationInvocation.Set(Bits(values, 8, 8), {{patch}});
        evaluationInvocation.Set(Bits(values, 16, 8), {{.f = tessellation.vertices[i].u}});
        evaluationInvocation.Set(Bits(values, 24, 8), {{.f = tessellation.vertices[i].v}});
        evaluation.Run(1);
        outputs.Take(evaluationInvocation, vertices[i]);
    }
    machine.counts.statistics[kEvaluationInvocations] += vertices.size();

    uint32_t corners = kind == TessPrimitive::Points ? 1 : kind == TessPrimitive::Lines ? 2 : 3;
    std::array<Vertex, 3> assembled;
    for (size_t i = 0; i < tessellation.corners.size(); i += corners) {
        for (uint32_t corner = 0; corner < corners; ++corner)
            assembled[corner] = vertices[tessellation.corners[i + corner]];
        // The span points into the local array, which the next primitive overwrites.
        next.Take({{assembled.data(), corners}, input.id});
    }
}

}  // namespace gpu
