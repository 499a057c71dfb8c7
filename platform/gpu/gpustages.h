#pragma once

#include "platform/gpu/gputessellator.h"
#include "platform/gpu/gpuvertex.h"

namespace gpu {

// What a tessellation control or geometry shader has of its primitive.
class PrimitiveInputs : public ShaderHost {
public:
    // The stage before gets the primitive's id too, to pass it on: where is in `idRegister` from `idBit` on.
    PrimitiveInputs(Machine& machine, const OutputRegisters& from, uint32_t idRegister, uint32_t idBit)
        : machine(machine), from(from), passesId(Bits(machine.Read(idRegister), idBit, 8) != kNoRegister) {}

    const Word* Input(uint32_t vertex, uint32_t byte) const override;
    uint32_t PrimitiveId() const override;

protected:
    ~PrimitiveInputs() = default;

    Machine& machine;
    AssembledPrimitive primitive = {};

private:
    uint32_t BuiltInComponent(uint32_t byte) const;

    const OutputRegisters& from;
    bool passesId;
};

// The geometry shader.
class GeometryStage final : public PrimitiveStage, PrimitiveInputs {
public:
    GeometryStage(Machine& machine, bool tessellates, PrimitiveStage& next);
    void Take(const AssembledPrimitive& input) override;

private:
    void EmitVertex(const Invocation& invocation) override;
    void EndPrimitive() override { strip.clear(); }

    PrimitiveStage& next;
    Shader shader;
    Invocation& invocation;
    VertexOutputs outputs;
    uint32_t invocations, mostVertices, corners;
    uint32_t layerRegister = kNoRegister, layers = 1;
    uint32_t emitted = 0;  // by the invocation at hand
    std::vector<Vertex> strip;
};

// The tessellation control shader, the tessellator and the evaluation shader. They hand a patch on through
// memory: the driver's buffers hold as many patches as the pieces have in which the GPU takes a draw.
class TessellationStage final : public PrimitiveStage, PrimitiveInputs {
public:
    TessellationStage(Machine& machine, uint32_t domain, uint32_t patchesInPiece, PrimitiveStage& next);
    void Take(const AssembledPrimitive& patch) override;

private:
    TessLevels ReadLevels(uint32_t patch);

    PrimitiveStage& next;
    TessDomain domain;
    TessSpacing spacing;
    TessPrimitive kind;
    uint32_t patchesInPiece, patches = 0;
    Shader control, evaluation;
    std::span<Invocation> controlInvocations;
    Invocation& evaluationInvocation;
    VertexOutputs outputs;
};

}  // namespace gpu
