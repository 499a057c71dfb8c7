#pragma once

#include "platform/gpu/gpushader.h"

namespace gpu {

// What a stage in front of the rasterizer leaves of a vertex, by varying component.
constexpr uint32_t kVaryingComponents = 128;
using Vertex = std::array<Word, kVaryingComponents>;

constexpr uint32_t kDistances = 8;  // to clip and to cull by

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

}  // namespace gpu
