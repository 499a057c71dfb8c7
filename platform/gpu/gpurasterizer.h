#pragma once

#include "platform/gpu/gpulowresdepth.h"

namespace gpu {

// Clips the primitives of one draw and finds their fragments. Samples on an edge belong to the triangle whose
// top or left edge it is, and vertices snap to 1/256 of a pixel. Points and lines become two triangles.
class Rasterizer {
public:
    // `outputs` are those of the stage in front. With an `extent` it makes no fragments, and widens that to
    // where they may be.
    Rasterizer(Machine& machine, const OutputRegisters& outputs, Rect* extent);

    // One, two or three vertices.
    void Draw(const AssembledPrimitive& assembled);

private:
    struct ClipVertex {
        std::array<double, 4> position;
        std::array<double, 3> weights;  // of the primitive's own vertices
    };
    struct WindowVertex {
        double x, y, z;
        std::array<double, 3> shares;  // the weights, divided by w
    };
    class Edge;
    using Edges = std::array<Edge, 3>;
    static bool Contains(const Edges& edges, int64_t x, int64_t y);

    void SelectLayer(uint32_t layer);
    bool IsCulledByDistance(std::span<const Vertex> vertices) const;
    void Clip();
    WindowVertex Project(const ClipVertex& vertex) const;
    void DrawPoint(const WindowVertex& center);
    void DrawLine(WindowVertex from, WindowVertex to);
    void DrawPolygon(std::span<const WindowVertex> corners);
    void FillTriangle(WindowVertex a, WindowVertex b, WindowVertex c, bool offset);
    void Shade(const Rect& box, const Edges& edges);
    void Measure(const Rect& box);
    void WriteLowResDepth(const Rect& box, const Edges& edges);

    Machine& machine;
    const OutputRegisters& outputs;
    Rect scissor;
    Rect* extent;
    LowResDepth lowResDepth;
    std::optional<FragmentStage> fragments;
    uint32_t selectedLayer = 0;
    uint32_t control;
    Primitive primitive;
    std::vector<ClipVertex> polygon, clipped;
    std::vector<WindowVertex> corners;
};

}  // namespace gpu
