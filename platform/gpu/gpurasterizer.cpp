/*
 * Turns assembled points, lines and triangles into covered pixels. Draw culls and clips a
 * primitive, projects its corners to the window and passes them on by kind; each kind ends up as
 * triangles in FillTriangle, which sets up planes for interpolation and three edge functions. From
 * there the work depends on the constructor's extent: without one, quads go to the fragment stage,
 * and with one, only the bounds of what may be visible are gathered. Either way LRZ is updated
 * last. The current primitive is a member that these steps fill in turn, so they rely on Draw
 * having started it.
 */
#include "platform/gpu/gpurasterizer.h"

#include <algorithm>
#include <cmath>

namespace gpu {
namespace {

constexpr int64_t kSubpixels = 256;
// Such a coordinate is at most 2^29 subpixels and a difference 2^30, so the two products of an
// edge function add up to about 2^61.
constexpr double kFarthest = 1 << 21;  // pixels; keeps the edge functions within 64 bits

// Beside the viewport the scissor cuts; primitives are clipped only this many viewports out.
constexpr double kGuardBand = 64;

constexpr float kLargestPoint = 1023;

// What is inside has no negative product with any of these.
constexpr std::array<double, 4> kClipPlanes[] = {
    {0, 0, 1, 1},           {0, 0, -1, 1},         {1, 0, 0, kGuardBand},
    {-1, 0, 0, kGuardBand}, {0, 1, 0, kGuardBand}, {0, -1, 0, kGuardBand},
};

double Snap(double pixels) {
    // For example, 10.3 pixels are 2636.8 subpixels, which become 2637 and so 10.30078125.
    return std::nearbyint(Saturate(pixels, -kFarthest, kFarthest) * kSubpixels) / kSubpixels;
}

// Twice the area; positive when the corners run counter-clockwise with y upwards.
double Area(const auto& a, const auto& b, const auto& c) {
    return (b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y);
}

}  // namespace

// Not negative for the samples that an edge of a triangle of positive area lets in. Counts subpixels.
class Rasterizer::Edge {
public:
    // Snapped corners are whole numbers of subpixels, so the conversion to integers is exact. A
    // sample right on an edge gives 0, which the bias of -1 turns away. The neighbour runs along a
    // shared edge in the other direction, with both signs flipped, so exactly one of the two
    // triangles takes the sample.
    Edge(const auto& from, const auto& to)
        : x0(from.x * kSubpixels),
          y0(from.y * kSubpixels),
          perX((from.y - to.y) * kSubpixels),
          perY((to.x - from.x) * kSubpixels),
          bias(perX > 0 || (perX == 0 && perY > 0) ? 0 : -1) {}

    int64_t At(int64_t x, int64_t y) const { return perX * (x - x0) + perY * (y - y0) + bias; }

private:
    // The bias is computed from perX and perY, so it has to be declared after them.
    int64_t x0, y0, perX, perY, bias;
};

bool Rasterizer::Contains(const Edges& edges, int64_t x, int64_t y) {
    // The sign bit of the combined value is set as soon as one edge function is negative.
    return (edges[0].At(x, y) | edges[1].At(x, y) | edges[2].At(x, y)) >= 0;
}

Rasterizer::Rasterizer(Machine& machine, const OutputRegisters& outputs, Rect* extent)
    : machine(machine),
      outputs(outputs),
      scissor(DrawScissor(machine)),
      extent(extent),
      lowResDepth(machine),
      control(machine.Read(reg::kRasterControl)) {
    // When only the extent is measured, there is no fragment stage, and code that uses it must not
    // run.
    if (!extent) fragments.emplace(machine);
}

// The buffers of a layer are others, with pixels and tests of their own. Where there is one, all is drawn to
// it, whatever layer the fragment shader reads.
void Rasterizer::SelectLayer(uint32_t layer) {
    if (extent || layer == selectedLayer || Bits(machine.Read(reg::kLayerCount), 0, 11) == 0) return;
    selectedLayer = layer;
    fragments.emplace(machine, layer);
}

bool Rasterizer::IsCulledByDistance(std::span<const Vertex> vertices) const {
    // Each round takes the lowest distance that is enabled and removes its bit. All vertices have
    // to be negative in the same distance; a NaN doesn't count as negative.
    for (uint32_t mask = Bits(machine.Read(outputs.clipCullMasks), 8, 8); mask != 0; mask &= mask - 1) {
        uint32_t location = DistanceLocation(machine, outputs, std::countr_zero(mask));
        if (std::ranges::all_of(vertices, [&](const Vertex& vertex) { return vertex[location].f < 0; }))
            return true;
    }
    return false;
}

// Leaves a point a point, and a line a line.
void Rasterizer::Clip() {
    // Has to be settled before the loop, because clipping changes the number of corners. Only a
    // triangle has an edge from its last corner back to the first.
    bool closed = polygon.size() == 3;
    for (const std::array<double, 4>& plane : kClipPlanes) {
        auto distance = [&](const ClipVertex& vertex) {
            const std::array<double, 4>& p = vertex.position;
            return plane[0] * p[0] + plane[1] * p[1] + plane[2] * p[2] + plane[3] * p[3];
        };
        clipped.clear();
        for (size_t i = 0; i < polygon.size(); ++i) {
            const ClipVertex *inner = &polygon[i], *outer = &polygon[(i + 1) % polygon.size()];
            // Keeps a corner that is inside and adds a new one wherever an edge crosses the plane.
            // A triangle can thus gain corners, and anything wholly outside ends up empty.
            bool inside = distance(*inner) >= 0;
            if (inside) clipped.push_back(*inner);
            if (inside == (distance(*outer) >= 0) || (!closed && i + 1 == polygon.size())) continue;

            // Always from the inside, so that two triangles cut their common edge at the same place.
            if (!inside) std::swap(inner, outer);
            // The inner distance isn't negative and the outer one is, so the divisor is above 0.
            // Distances of 3 and -1 cut at 3/4 of the way.
            double t = distance(*inner) / (distance(*inner) - distance(*outer));
            ClipVertex& cut = clipped.emplace_back();
            for (int c = 0; c < 4; ++c)
                cut.position[c] = std::lerp(inner->position[c], outer->position[c], t);
            // The weights say how much of each original vertex is in the cut, so the vertices'
            // outputs needn't be clipped themselves.
            for (int c = 0; c < 3; ++c) cut.weights[c] = std::lerp(inner->weights[c], outer->weights[c], t);
        }
        polygon.swap(clipped);
    }
}

Rasterizer::WindowVertex Rasterizer::Project(const ClipVertex& vertex) const {
    std::array<double, 4> position = vertex.position;
    // For a display that is turned sideways; the mirroring is part of the viewport.
    if (Bits(machine.Read(reg::kVaryingControl), 10)) std::swap(position[0], position[1]);
    double w = position[3];
    // Each axis has an offset and then a scale: with 400 for both, a position of 1 and a w of 2
    // land at 600.
    auto window = [&](uint32_t axis) {
        return machine.ReadFloat(reg::kViewport + 2 * axis) +
               machine.ReadFloat(reg::kViewport + 2 * axis + 1) * position[axis] / w;
    };
    // Depth isn't snapped. The weights are divided by w because in the window it is these
    // quotients that change linearly, not the weights.
    return {Snap(window(0)),
            Snap(window(1)),
            window(2),
            {vertex.weights[0] / w, vertex.weights[1] / w, vertex.weights[2] / w}};
}

void Rasterizer::Draw(const AssembledPrimitive& assembled) {
    std::span<const Vertex> vertices = assembled.vertices;
    // Counted before anything is rejected; kClippedPrimitives counts only what is left after
    // clipping.
    ++machine.counts.statistics[kClipperInvocations];
    uint32_t location = Bits(machine.Read(outputs.systemOutputs), 0, 8);
    if (location + 4 > kVaryingComponents || IsCulledByDistance(vertices)) return;

    primitive = {.outputs = &outputs, .id = assembled.id, .layer = assembled.layer};
    polygon.clear();
    // Points and lines repeat their last vertex, so that all three entries of the primitive are
    // valid, but only real vertices go into the polygon.
    for (size_t i = 0; i < 3; ++i) {
        primitive.vertices[i] = &vertices[std::min(i, vertices.size() - 1)];
        const Word* p = &(*primitive.vertices[i])[location];
        primitive.w[i] = p[3].f;
        // Floats can't overflow a sum of doubles, so it is finite unless one of the components
        // isn't.
        if (!std::isfinite(double(p[0].f) + p[1].f + p[2].f + p[3].f)) return;
        if (i >= vertices.size()) continue;
        polygon.push_back({{p[0].f, p[1].f, p[2].f, p[3].f}});
        polygon.back().weights[i] = 1;
    }
    Clip();

    corners.clear();
    for (const ClipVertex& vertex : polygon) {
        // The two depth planes together already ask for a w of at least 0; this removes a w of
        // exactly 0, by which Project would divide.
        if (vertex.position[3] > 0) corners.push_back(Project(vertex));
    }
    // Too few corners are left for a point, a line or a triangle, so it was clipped away.
    if (corners.size() < vertices.size()) return;
    ++machine.counts.statistics[kClippedPrimitives];
    SelectLayer(assembled.layer);
    if (vertices.size() == 1) {
        DrawPoint(corners[0]);
    } else if (vertices.size() == 2) {
        DrawLine(corners[0], corners[1]);
    } else {
        DrawPolygon(corners);
    }
}

void Rasterizer::DrawPoint(const WindowVertex& center) {
    uint32_t location = Bits(machine.Read(outputs.systemOutputs), 8, 8);
    float size = location < kVaryingComponents ? (*primitive.vertices[0])[location].f : 1;
    // Written so that a NaN also gives a size of 1.
    primitive.pointSize = size > 1 ? std::min(size, kLargestPoint) : 1;
    primitive.pointX = center.x;
    primitive.pointY = center.y;
    auto corner = [&](int x, int y) {
        WindowVertex vertex = center;
        vertex.x = Snap(vertex.x + x * primitive.pointSize / 2);
        vertex.y = Snap(vertex.y + y * primitive.pointSize / 2);
        return vertex;
    };
    // The two halves of the square share a diagonal, and the edge rule gives each sample on it to
    // one of them.
    FillTriangle(corner(-1, -1), corner(1, -1), corner(1, 1), false);
    FillTriangle(corner(-1, -1), corner(1, 1), corner(-1, 1), false);
}

// A multisampled line is a rectangle. Any other has its width along the minor axis, and so the same number of
// pixels in each step along the major one.
void Rasterizer::DrawLine(WindowVertex from, WindowVertex to) {
    double dx = to.x - from.x, dy = to.y - from.y, length = std::hypot(dx, dy);
    if (length == 0) return;
    // The field counts quarters of a pixel in half the width, so 2 stands for a line one pixel
    // wide.
    double halfWidth = Bits(control, 3, 8) / 4.0;
    double acrossX = -dy / length * halfWidth, acrossY = dx / length * halfWidth;
    if (!Bits(control, 13)) {
        bool xMajor = std::fabs(dx) >= std::fabs(dy);
        // Rounds the whole width to full pixels, with at least one: a field of 5 is a width of 2.5
        // and becomes 3.
        halfWidth = std::max(std::round(2 * halfWidth), 1.0) / 2;
        acrossX = xMajor ? 0 : halfWidth;
        acrossY = xMajor ? halfWidth : 0;
        // A centre right at the start belongs to the line and one at the end doesn't, in either direction.
        double back = std::copysign(1.0 / kSubpixels, xMajor ? dx : dy);
        // A line from 0.5 to 4.5 along x takes the centres 0.5 to 3.5, four pixels, and leaves 4.5
        // to the line that continues it.
        for (WindowVertex* end : {&from, &to}) (xMajor ? end->x : end->y) -= back;
    }
    auto corner = [&](WindowVertex vertex, int side) {
        vertex.x = Snap(vertex.x + side * acrossX);
        vertex.y = Snap(vertex.y + side * acrossY);
        return vertex;
    };
    FillTriangle(corner(from, -1), corner(to, -1), corner(to, 1), false);
    FillTriangle(corner(from, -1), corner(to, 1), corner(from, 1), false);
}

void Rasterizer::DrawPolygon(std::span<const WindowVertex> corners) {
    double area = 0;
    for (size_t i = 2; i < corners.size(); ++i) area += Area(corners[0], corners[i - 1], corners[i]);
    // The facing comes from the area of the whole polygon, so all triangles of the fan agree on
    // it. Control bit 2 says which sign is the front; bits 0 and 1 cull front and back.
    primitive.frontFacing = (area > 0) == bool(Bits(control, 2));
    if (Bits(control, primitive.frontFacing ? 0 : 1)) return;
    for (size_t i = 2; i < corners.size(); ++i) {
        // Snapping can turn a sliver of a clipped triangle over.
        if (Area(corners[0], corners[i - 1], corners[i]) * area <= 0) continue;
        FillTriangle(corners[0], corners[i - 1], corners[i], Bits(control, 11));
    }
}

void Rasterizer::FillTriangle(WindowVertex a, WindowVertex b, WindowVertex c, bool offset) {
    // The edge functions need a positive area. The corners are swapped whole, so depth and shares
    // move along.
    if (Area(a, b, c) < 0) std::swap(b, c);
    double area = Area(a, b, c);
    Rect box = {int(std::floor(std::min({a.x, b.x, c.x}))), int(std::floor(std::min({a.y, b.y, c.y}))),
                int(std::ceil(std::max({a.x, b.x, c.x}))), int(std::ceil(std::max({a.y, b.y, c.y})))};
    box = box.Intersect(scissor);
    // Also keeps the planes below from dividing by an area of 0.
    if (area == 0 || box.IsEmpty()) return;

    // Fits a plane through a value at each corner. For corners 0 0, 4 0 and 0 2 with values 0, 8
    // and 0 the area is 8 and the slopes are 2 in x and 0 in y.
    auto plane = [&](double atA, double atB, double atC) {
        double toB = atB - atA, toC = atC - atA;
        return Plane{a.x, a.y, atA, (toB * (c.y - a.y) - toC * (b.y - a.y)) / area,
                     (toC * (b.x - a.x) - toB * (c.x - a.x)) / area};
    };
    for (int i = 0; i < 3; ++i) primitive.shares[i] = plane(a.shares[i], b.shares[i], c.shares[i]);
    Plane& depth = primitive.depth = plane(a.z, b.z, c.z);
    if (offset) {
        // Changes the primitive's own depth plane, so that the LRZ test and update below see the
        // offset as well.
        depth.value +=
            machine.ReadFloat(reg::kPolygonOffset) * std::max(std::fabs(depth.perX), std::fabs(depth.perY)) +
            machine.ReadFloat(reg::kPolygonOffset + 1) * DepthResolution(machine, std::max({a.z, b.z, c.z}));
    }

    const Edges edges = {Edge(a, b), Edge(b, c), Edge(c, a)};
    if (extent) {
        Measure(box);
    } else {
        Shade(box, edges);
    }
    // Runs in both modes, so a pass that only measures fills LRZ too.
    if (lowResDepth.Writes()) WriteLowResDepth(box, edges);
}

void Rasterizer::Shade(const Rect& box, const Edges& edges) {
    const uint32_t samples = TargetSamples(machine), points = fragments->Multisamples() ? samples : 1;
    auto cover = [&](int x, int y) {
        uint32_t coverage = 0;
        // Quads start at even coordinates and can reach beyond the box, and with it beyond the
        // scissor.
        if (x < box.left || x >= box.right || y < box.top || y >= box.bottom) return coverage;
        for (uint32_t sample = 0; sample < points; ++sample) {
            SamplePosition position = PositionOfSample(points, sample);
            // Sample positions are in sixteenths of a pixel. Pixel 3 with position 8 gives (48 +
            // 8) * 16 = 896 subpixels, which is 3.5 pixels.
            if (Contains(edges, (x * 16 + position.x) * (kSubpixels / 16),
                         (y * 16 + position.y) * (kSubpixels / 16)))
                coverage |= 1u << sample;
        }
        if (coverage && lowResDepth.Tests() && lowResDepth.Hides({x, y, x + 1, y + 1}, primitive.depth))
            return 0u;
        // With a single test point for each pixel, a hit counts for all samples of the target:
        // with 4 samples the mask becomes 15.
        return points == 1 && coverage ? Largest(samples) : coverage;
    };
    for (int y = box.top & ~1; y < box.bottom; y += 2) {
        for (int x = box.left & ~1; x < box.right; x += 2) {
            std::array<uint32_t, 4> coverage = {cover(x, y), cover(x + 1, y), cover(x, y + 1),
                                                cover(x + 1, y + 1)};
            // A quad with any coverage is passed on whole, with a mask of 0 for the pixels that
            // have none.
            if (coverage[0] | coverage[1] | coverage[2] | coverage[3])
                fragments->ShadeQuad(primitive, x, y, coverage);
        }
    }
    fragments->Finish();
}

void Rasterizer::Measure(const Rect& box) {
    // Without the test the whole bounding box counts, even where the triangle doesn't reach.
    if (!lowResDepth.Tests()) {
        *extent = extent->Enclose(box);
        return;
    }
    lowResDepth.ForEachBlock(box, [&](const Rect& block) {
        // Blocks begin at multiples of their size and can stick out of the box: for a box from 10
        // on, a block from 8 on is cut back to 10.
        if (!lowResDepth.Hides(block, primitive.depth)) *extent = extent->Enclose(block.Intersect(box));
    });
}

void Rasterizer::WriteLowResDepth(const Rect& box, const Edges& edges) {
    lowResDepth.ForEachBlock(box, [&](const Rect& block) {
        // A triangle is convex, so a block with all four corners inside is covered completely. The
        // box has to hold it as well, because the scissor may cut off pixels that the edges let
        // in. A block that fails keeps its old element, which merely hides less.
        bool isCovered = block.left >= box.left && block.top >= box.top && block.right <= box.right &&
                         block.bottom <= box.bottom;
        for (int x : {block.left, block.right}) {
            for (int y : {block.top, block.bottom})
                isCovered = isCovered && Contains(edges, x * kSubpixels, y * kSubpixels);
        }
        if (isCovered) lowResDepth.Cover(block, primitive.depth);
    });
}

}  // namespace gpu
