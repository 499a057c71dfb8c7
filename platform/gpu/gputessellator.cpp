#include "platform/gpu/gputessellator.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

namespace gpu {
namespace {

constexpr float kMostSegments = 64;

// Sums of coordinates are exact, so that a common edge has the same vertices in both of its patches.
float Round(double coordinate) {
    constexpr double kSteps = 1 << 20;
    return float(std::nearbyint(coordinate * kSteps) / kSteps);
}

// The least length of a segment, of the usual one. Vertices snap to subpixels, and thinner triangles would
// turn over there and cover pixels twice.
constexpr float kShortestSegment = 1 / 32.0f;

// How a level divides an edge. With fractional spacing the first and the last segment are the shorter ones.
class Division {
public:
    Division(float level, TessSpacing spacing) {
        bool isOdd = spacing == TessSpacing::FractionalOdd, isEven = spacing == TessSpacing::FractionalEven;
        const float least = isEven ? 2 : 1, most = isOdd ? kMostSegments - 1 : kMostSegments;
        length = level > least ? std::min(level, most) : least;  // also for a NaN
        segments = uint32_t(std::ceil(length));
        if (isOdd || isEven) {
            segments += segments % 2 != uint32_t(isOdd);
            length = std::max(length, float(segments) - 2 + 2 * kShortestSegment);
        } else {
            length = float(segments);
        }
    }

    uint32_t Segments() const { return segments; }
    float At(uint32_t i) const {
        if (2 * i > segments) return 1 - At(segments - i);
        if (2 * i == segments) return 0.5f;
        return i == 0 ? 0 : Round((i - (segments - length) / 2.0) / length);
    }

private:
    float length;  // counted in segments of the usual length
    uint32_t segments;
};

class Tessellator {
public:
    Tessellator(TessSpacing spacing, const TessLevels& levels) : spacing(spacing), levels(levels) {}

    void DivideQuad();
    void DivideTriangle();
    void DivideIsolines();

    Tessellation result;

private:
    using Line = std::vector<uint32_t>;  // of vertices

    uint32_t Add(double u, double v) {
        result.vertices.push_back({Round(u), Round(v)});
        return uint32_t(result.vertices.size() - 1);
    }
    void AddTriangle(uint32_t a, uint32_t b, uint32_t c) {
        result.corners.insert(result.corners.end(), {a, b, c});
    }
    Division Outer(uint32_t i) const { return {levels.outer[i], spacing}; }
    // Inside there's nothing with a single segment, unless the whole patch has just that.
    Division Inner(uint32_t i) const {
        Division division(levels.inner[i], spacing);
        return division.Segments() > 1 ? division : Division(std::nextafter(1.0f, 2.0f), spacing);
    }
    bool IsWhole(uint32_t edges, uint32_t inner) const;
    void Stitch(const Line& outer, const Line& inner);

    TessSpacing spacing;
    const TessLevels& levels;
};

bool Tessellator::IsWhole(uint32_t edges, uint32_t inner) const {
    auto isOne = [&](float level) { return Division(level, spacing).Segments() == 1; };
    return std::all_of(levels.outer.begin(), levels.outer.begin() + edges, isOne) &&
           std::all_of(levels.inner.begin(), levels.inner.begin() + inner, isOne);
}

// Fills the space between two lines that run side by side, the inner one on the left.
void Tessellator::Stitch(const Line& outer, const Line& inner) {
    size_t outerSegments = outer.size() - 1, innerSegments = inner.size() - 1;
    for (size_t i = 0, j = 0; i < outerSegments || j < innerSegments;) {
        bool stepsOutside = j == innerSegments ||
                            (i < outerSegments && (2 * i + 1) * innerSegments <= (2 * j + 1) * outerSegments);
        if (stepsOutside) {
            AddTriangle(outer[i], outer[i + 1], inner[j]);
            ++i;
        } else {
            AddTriangle(inner[j], outer[i], inner[j + 1]);
            ++j;
        }
    }
}

// Counter-clockwise from the origin, as the edges of a triangle are below.
void Tessellator::DivideQuad() {
    struct Edge {
        uint32_t level;
        float u, v, du, dv;
    };
    constexpr Edge kEdges[] = {{1, 0, 0, 1, 0}, {2, 1, 0, 0, 1}, {3, 1, 1, -1, 0}, {0, 0, 1, 0, -1}};
    if (IsWhole(4, 2)) {
        for (const Edge& edge : kEdges) Add(edge.u, edge.v);
        AddTriangle(0, 1, 2);
        return AddTriangle(0, 2, 3);
    }

    std::array<Line, 4> outer;
    for (uint32_t i = 0; i < 4; ++i) {
        const Edge& edge = kEdges[i];
        Division division = Outer(edge.level);
        for (uint32_t step = 0; step < division.Segments(); ++step) {
            float along = division.At(step);
            outer[i].push_back(Add(edge.u + edge.du * along, edge.v + edge.dv * along));
        }
    }
    for (uint32_t i = 0; i < 4; ++i) outer[i].push_back(outer[(i + 1) % 4].front());

    Division across = Inner(0), up = Inner(1);
    uint32_t columns = across.Segments() - 1, rows = up.Segments() - 1;  // of vertices
    uint32_t first = uint32_t(result.vertices.size());
    for (uint32_t row = 0; row < rows; ++row) {
        for (uint32_t column = 0; column < columns; ++column) Add(across.At(column + 1), up.At(row + 1));
    }
    auto at = [&](uint32_t column, uint32_t row) { return first + row * columns + column; };
    for (uint32_t row = 0; row + 1 < rows; ++row) {
        for (uint32_t column = 0; column + 1 < columns; ++column) {
            AddTriangle(at(column, row), at(column + 1, row), at(column + 1, row + 1));
            AddTriangle(at(column, row), at(column + 1, row + 1), at(column, row + 1));
        }
    }
    std::array<Line, 4> inner;
    for (uint32_t column = 0; column < columns; ++column) {
        inner[0].push_back(at(column, 0));
        inner[2].push_back(at(columns - 1 - column, rows - 1));
    }
    for (uint32_t row = 0; row < rows; ++row) {
        inner[1].push_back(at(columns - 1, row));
        inner[3].push_back(at(0, rows - 1 - row));
    }
    for (uint32_t i = 0; i < 4; ++i) Stitch(outer[i], inner[i]);
}

// Triangles within each other, of which the innermost may be a point. The inner ones have their vertices
// where perpendiculars to an edge of the whole start at the places that the inner level gives.
void Tessellator::DivideTriangle() {
    // From each corner to the next one; the coordinates are u, v and w.
    struct Edge {
        uint32_t level, from, to;
    };
    constexpr Edge kEdges[] = {{1, 2, 0}, {2, 0, 1}, {0, 1, 2}};
    bool isWhole = IsWhole(3, 1);
    Division inner = Inner(0);
    uint32_t rings = isWhole ? 1 : inner.Segments() / 2 + 1;
    std::array<Line, 3> before;
    for (uint32_t ring = 0; ring < rings; ++ring) {
        std::array<Line, 3> lines;
        uint32_t innerSegments = inner.Segments() - 2 * ring;
        if (ring > 0 && innerSegments == 0) {
            lines.fill({Add(1 / 3.0, 1 / 3.0)});
        } else {
            double aside = ring == 0 ? 0 : inner.At(ring) * 2 / 3.0;
            for (uint32_t i = 0; i < 3; ++i) {
                const Edge& edge = kEdges[i];
                Division division = ring == 0 ? Outer(edge.level) : inner;
                uint32_t segments = ring == 0 ? division.Segments() : innerSegments;
                for (uint32_t step = 0; step < segments; ++step) {
                    std::array<double, 3> place;
                    place.fill(aside);
                    place[edge.to] = division.At(ring + step) - aside / 2;
                    place[edge.from] = 1 - aside - place[edge.to];
                    lines[i].push_back(Add(place[0], place[1]));
                }
            }
            for (uint32_t i = 0; i < 3; ++i) lines[i].push_back(lines[(i + 1) % 3].front());
        }
        for (uint32_t i = 0; i < 3 && ring > 0; ++i) Stitch(before[i], lines[i]);
        before = std::move(lines);
    }
    if (isWhole || inner.Segments() % 2) AddTriangle(before[0][0], before[1][0], before[2][0]);
}

void Tessellator::DivideIsolines() {
    Division lines(levels.outer[0], TessSpacing::Equal), along(levels.outer[1], spacing);
    for (uint32_t line = 0; line < lines.Segments(); ++line) {
        uint32_t last = Add(0, lines.At(line));
        for (uint32_t i = 1; i <= along.Segments(); ++i) {
            uint32_t next = Add(along.At(i), lines.At(line));
            result.corners.insert(result.corners.end(), {last, next});
            last = next;
        }
    }
}

}  // namespace

Tessellation Tessellate(TessDomain domain, TessSpacing spacing, TessPrimitive primitive,
                        const TessLevels& levels) {
    constexpr uint32_t kOuterLevels[] = {4, 3, 2};  // by domain
    for (uint32_t i = 0; i < kOuterLevels[uint32_t(domain)]; ++i) {
        if (!(levels.outer[i] > 0)) return {};
    }
    Tessellator tessellator(spacing, levels);
    domain == TessDomain::Quads       ? tessellator.DivideQuad()
    : domain == TessDomain::Triangles ? tessellator.DivideTriangle()
                                      : tessellator.DivideIsolines();
    Tessellation result = std::move(tessellator.result);
    std::vector<uint32_t>& corners = result.corners;
    if (primitive == TessPrimitive::ClockwiseTriangles) {
        for (size_t i = 0; i + 2 < corners.size(); i += 3) std::swap(corners[i], corners[i + 1]);
    } else if (primitive == TessPrimitive::Points) {
        corners.resize(result.vertices.size());
        for (uint32_t i = 0; i < corners.size(); ++i) corners[i] = i;
    }
    return result;
}

}  // namespace gpu
