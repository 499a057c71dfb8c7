#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace gpu {

// By their numbers in registers.
enum class TessDomain { Quads, Triangles, Isolines };
enum class TessSpacing { Equal = 0, FractionalOdd = 2, FractionalEven = 3 };
enum class TessPrimitive { Points, Lines, ClockwiseTriangles, Triangles };

struct TessLevels {
    std::array<float, 4> outer;
    std::array<float, 2> inner;
};

// The vertices into which a patch is divided, each of them once, and the primitives that they make.
struct Tessellation {
    struct Place {
        float u, v;
    };
    std::vector<Place> vertices;
    std::vector<uint32_t> corners;
};

// Empty for a patch with an outer level that isn't positive.
Tessellation Tessellate(TessDomain domain, TessSpacing spacing, TessPrimitive primitive,
                        const TessLevels& levels);

}  // namespace gpu
