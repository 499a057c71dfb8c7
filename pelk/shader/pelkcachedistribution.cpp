/*
 * Divides the instruction cache and the constant cache among the graphics stages. Shares from the
 * settings are checked and replaced as a whole by built-in ones if they can't be used; shares from
 * a program's needs are refused instead, and the caller keeps what it had. Both ways end in
 * LayOut, which turns sizes into offsets. Only for the instruction cache is there a second step,
 * which marks the shaders that fit and needs the finished shares.
 */
#include "pelk/shader/pelkcachedistribution.h"

#include "ulx/device/ulxsettings.h"

namespace PelkCacheDistribution {

using enum UlxCompiledHwShaderType;

namespace {

struct Share {
    UlxCompiledHwShaderType type;
    u32 size;
};

// Adds in 64 bits, so that large settings can't wrap around and pass as a small total.
u64 Total(std::span<const Share> shares) {
    u64 total = 0;
    for (const Share& share : shares) total += share.size;
    return total;
}

// Lays the shares out behind each other. The fragment stage has the rest of the cache, and the two vertex
// shaders, which never run together, the same place.
PelkCacheShares LayOut(std::span<const Share> shares, u32 cacheUnits) {
    // The sizes must not add up to more than cacheUnits, or the fragment stage's unsigned rest
    // would wrap. With 26, 4, 4 and 4 of 64 units the offsets are 0, 26, 30 and 34, and the
    // fragment stage has 26 units from 38 on.
    PelkCacheShares partitions = {};
    u32 offset = 0;
    for (auto [type, size] : shares) {
        partitions[type] = {offset, size};
        offset += size;
    }
    partitions[Fragment] = {offset, cacheUnits - offset};
    partitions[BinningVertex] = partitions[Vertex];
    return partitions;
}

}  // namespace

PelkCacheShares SetupGfxStaticInstructionCacheDistr(const UlxSettings& settings) {
    constexpr Share kFallback[] = {{Vertex, 26}, {TessEvaluation, 4}, {Geometry, 4}, {TessControl, 4}};
    const Share shares[] = {{Vertex, settings.staticVsInstrShare},
                            {TessEvaluation, settings.staticTesInstrShare},
                            {Geometry, settings.staticGsInstrShare},
                            {TessControl, settings.staticTcsInstrShare}};
    // The total must stay below the cache size, not just reach it, so that the fragment stage has
    // at least one unit.
    const bool usable = Total(shares) < kPelkInstructionCacheUnits &&
                        std::ranges::all_of(shares, [](const Share& share) { return share.size != 0; });
    return LayOut(usable ? shares : kFallback, kPelkInstructionCacheUnits);
}

void FinalizeInstrCacheMode(const UlxSettings& settings, const UlxPerHwShader<u32>& lengths,
                            PelkCacheShares* shares) {
    constexpr UlxCompiledHwShaderType kBeforeRasterizer[] = {Vertex, BinningVertex, Geometry, TessEvaluation,
                                                             TessControl};
    auto fits = [&](UlxCompiledHwShaderType type) {
        const u32 size = (*shares)[type].size;
        // A missing shader, with length 0, fits only a share of 0. With a geometry share of 4 and
        // no geometry shader, none of the stages in front of the rasterizer is marked.
        return !settings.instrShareFitOff && lengths[type] <= size && (lengths[type] != 0 || size == 0);
    };
    const bool allFit = std::ranges::all_of(kBeforeRasterizer, fits);
    for (UlxCompiledHwShaderType type : kBeforeRasterizer) (*shares)[type].fits = allFit;
    (*shares)[Fragment].fits = fits(Fragment);
}

PelkCacheShares SetupGfxStaticConstantCacheDistr(const UlxSettings& settings) {
    constexpr Share kFallback[] = {{Vertex, 61}, {TessControl, 2}, {TessEvaluation, 2}, {Geometry, 2}};
    const Share shares[] = {{Vertex, settings.staticVsConstShare},
                            {TessControl, settings.staticTcsConstShare},
                            {TessEvaluation, settings.staticTesConstShare},
                            {Geometry, settings.staticGsConstShare}};
    // Unlike for instructions, the four shares may be 0 or fill the cache, which leaves the
    // fragment stage nothing.
    return LayOut(Total(shares) <= kPelkConstantCacheUnits ? shares : kFallback, kPelkConstantCacheUnits);
}

bool SetupGfxDynamicConstantCacheDistr(const UlxPerHwShader<u32>& needs, PelkCacheShares* shares) {
    const Share wanted[] = {{Vertex, needs[Vertex]},
                            {TessControl, needs[TessControl]},
                            {TessEvaluation, needs[TessEvaluation]},
                            {Geometry, needs[Geometry]}};
    // Tested before anything is written, so `shares` is unchanged on false. With needs of 40 for
    // the vertex and 20 for the fragment stage, LayOut gives the latter 72 units from 40 on, which
    // are then cut to 20.
    if (Total(wanted) + needs[Fragment] > kPelkConstantCacheUnits) return false;
    *shares = LayOut(wanted, kPelkConstantCacheUnits);
    (*shares)[Fragment].size = needs[Fragment];
    (*shares)[BinningVertex].size = kPelkBinningConstantUnits;
    return true;
}

}  // namespace PelkCacheDistribution
