#pragma once

#include <bit>

#include "ulx/util/ulxtypes.h"

// The two numberings of shader stages: that of the API's tables, and that of the hardware shaders of a
// linked program, of which a vertex shader has two.

enum class UlxShaderStage : u32 { Vertex, Fragment, Geometry, TessControl, TessEvaluation, Compute };
constexpr u32 kUlxShaderStageCount = 6;

enum class UlxCompiledHwShaderType : u32 {
    Fragment,
    Vertex,
    BinningVertex,  // a vertex shader that only places primitives, for the visibility pass
    Geometry,
    TessEvaluation,
    TessControl,
    Compute,
    None,
};
constexpr u32 kUlxHwShaderTypeCount = 7;

inline constexpr UlxCompiledHwShaderType kUlxHwShaderTypeOfStage[kUlxShaderStageCount] = {
    UlxCompiledHwShaderType::Vertex,         UlxCompiledHwShaderType::Fragment,
    UlxCompiledHwShaderType::Geometry,       UlxCompiledHwShaderType::TessControl,
    UlxCompiledHwShaderType::TessEvaluation, UlxCompiledHwShaderType::Compute,
};
constexpr UlxCompiledHwShaderType UlxHwShaderTypeOf(UlxShaderStage stage) {
    return kUlxHwShaderTypeOfStage[u32(stage)];
}

// A value for each hardware shader type.
template <class T>
struct UlxPerHwShader {
    T values[kUlxHwShaderTypeCount];

    T& operator[](UlxCompiledHwShaderType type) { return values[u32(type)]; }
    const T& operator[](UlxCompiledHwShaderType type) const { return values[u32(type)]; }
    void Fill(T value) {
        for (T& each : values) each = value;
    }
};

// A set of hardware shader types.
struct UlxHwShaderMask {
    u8 bits;

    void Add(UlxCompiledHwShaderType type) { bits |= 1u << u32(type); }
    bool Has(UlxCompiledHwShaderType type) const { return bits >> u32(type) & 1; }
    bool Any() const { return bits != 0; }
    // The mask must not be empty.
    UlxCompiledHwShaderType First() const { return UlxCompiledHwShaderType(std::countr_zero(bits)); }
};

// The binding points of atomic counter buffers, which all stages share.
constexpr u32 kUlxAtomicCounterBindings = 6;
