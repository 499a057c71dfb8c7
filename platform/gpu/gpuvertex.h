#pragma once

#include "platform/gpu/gpushader.h"
#include "platform/gpu/gputessellator.h"

namespace gpu {

// What a stage in front of the rasterizer leaves of a vertex, by varying component.
constexpr uint32_t kVaryingComponents = 128;
using Vertex = std::array<Word, kVaryingComponents>;

// The registers that tell where such a stage has its outputs.
struct OutputRegisters {
    uint32_t count, registers, locations;
    uint32_t systemOutputs, clipCullMasks, clipCullLocations;
};
inline constexpr OutputRegisters kVertexOutputs = {reg::kVsOutputCount,     reg::kVsOutputRegisters,
                                                   reg::kVsOutputLocations, reg::kVsSystemOutputs,
                                                   reg::kVsClipCullMasks,   reg::kVsClipCullLocations};
inline constexpr OutputRegisters kEvaluationOutputs = {reg::kTesOutputCount,     reg::kTesOutputRegisters,
                                                       reg::kTesOutputLocations, reg::kTesSystemOutputs,
                                                       reg::kTesClipCullMasks,   reg::kTesClipCullLocations};
inline constexpr OutputRegisters kGeometryOutputs = {reg::kGsOutputCount,     reg::kGsOutputRegisters,
                                                     reg::kGsOutputLocations, reg::kGsSystemOutputs,
                                                     reg::kGsClipCullMasks,   reg::kGsClipCullLocations};

// The table behind them. It takes a vertex from the registers of an invocation.
class VertexOutputs {
public:
    VertexOutputs(const Machine& machine, const OutputRegisters& from);
    void Take(const Invocation& invocation, Vertex& vertex) const;

private:
    std::vector<std::pair<uint32_t, uint32_t>> components;  // register, varying component
};

// A point, line, triangle or patch on its way to the next stage. The last vertex provokes.
struct AssembledPrimitive {
    std::span<const Vertex> vertices;  // the adjacent ones among them, if a geometry shader comes next
    uint32_t id;                       // its number in the instance
    uint32_t layer = 0;
};
class PrimitiveStage {
public:
    virtual void Take(const AssembledPrimitive& primitive) = 0;

protected:
    ~PrimitiveStage() = default;
};

// What a tessellation control or geometry shader has of its primitive.
class PrimitiveInputs : public ShaderHost {
public:
    // `idField` is the register's field by which the stage before gets the primitive's id, to pass it on.
    PrimitiveInputs(const Machine& machine, const OutputRegisters& from, uint32_t idRegister, uint32_t idBit)
        : machine(machine), from(from), passesId(Bits(machine.Read(idRegister), idBit, 8) != kNoRegister) {}

    const Word* Input(uint32_t vertex, uint32_t byte) const override;
    uint32_t PrimitiveId() const override;

protected:
    ~PrimitiveInputs() = default;

    const Machine& machine;
    AssembledPrimitive primitive = {};

private:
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

    Counts& counts;
    PrimitiveStage& next;
    Shader shader;
    Invocation invocation;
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

    Machine& gpu;
    PrimitiveStage& next;
    TessDomain domain;
    TessSpacing spacing;
    TessPrimitive kind;
    uint32_t patchesInPiece, patches = 0;
    Shader control, evaluation;
    std::vector<Invocation> controlInvocations;
    Invocation evaluationInvocation;
    VertexOutputs outputs;
};

}  // namespace gpu
