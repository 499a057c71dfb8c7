#pragma once

#include "pelk/shader/pelkhwshader.h"

// How the graphics stages share the GPU's two shader caches: by fixed shares from the settings, or, where a
// single program has all stages, by what its shaders need.

constexpr u32 kPelkInstructionCacheUnits = 64;
constexpr u32 kPelkConstantCacheUnits = 112;
constexpr u32 kPelkConstantUnitVectors = 4;
// The vertex shader of the visibility pass has the constant cache up to here.
constexpr u32 kPelkBinningConstantUnits = 110;

using PelkCacheShares = UlxPerHwShader<UlxCachePartition>;

namespace PelkCacheDistribution {

PelkCacheShares SetupGfxStaticInstructionCacheDistr(const UlxSettings& settings);
// Marks the shaders that fit into their shares; `lengths` are in units, 0 where there is no shader. The
// stages in front of the rasterizer are preloaded all together or not at all, and not while one of their
// shares is unused.
void FinalizeInstrCacheMode(const UlxSettings& settings, const UlxPerHwShader<u32>& lengths,
                            PelkCacheShares* shares);

PelkCacheShares SetupGfxStaticConstantCacheDistr(const UlxSettings& settings);
// `needs` are in units. False when they don't fit.
bool SetupGfxDynamicConstantCacheDistr(const UlxPerHwShader<u32>& needs, PelkCacheShares* shares);

}  // namespace PelkCacheDistribution
