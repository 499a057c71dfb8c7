#pragma once

#include "platform/gpu/gpufragments.h"

namespace gpu {

// Clips the primitives of one draw and finds their fragments. Samples on an edge belong to the triangle whose
// top or left edge it is, and vertices snap to 1/256 of a pixel. Points and lines become two triangles.
class Rasterizer {
public:
    // With an `extent` it makes no fragments, and widens that to where they would be.
    Rasterizer(Machine& machine, Rect* extent);

    // One, two or three vertices.
    void Draw(std::span<const Vertex> vertices, uint32_t primitiveId);

private:
    struct ClipVertex {
        std::array<double, 4> position;
        std::array<double, 3> weights;  // of the primitive's own vertices
    };
    struct WindowVertex {
        double x, y, z;
        std::array<double, 3> shares;  // the weights, divided by w
    };

    bool IsCulledByDistance(std::span<const Vertex> vertices) const;
    void Clip();
    WindowVertex Project(const ClipVertex& vertex) const;
    void DrawPoint(const WindowVertex& center);
    void DrawLine(WindowVertex from, WindowVertex to);
    void DrawPolygon(std::span<const WindowVertex> corners);
    void FillTriangle(WindowVertex a, WindowVertex b, WindowVertex c, bool offset);

    Machine& machine;
    Rect scissor;
    Rect* extent;
    std::optional<Backend> backend;
    std::optional<FragmentStage> fragments;
    uint32_t control;
    Primitive primitive;
    std::vector<ClipVertex> polygon, clipped;
    std::vector<WindowVertex> corners;
};

}  // namespace gpu
