#pragma once

#include <span>

#include "pelk/packet/pelkdrawfields.h"
#include "pelk/packet/pelkregisters.h"
#include "ulx/program/ulxshaderstages.h"
#include "ulx/stream/ulxcmdbuf.h"

// Where the GPU has the things that every shader stage has.
struct PelkStageInfo {
    PelkStateBlock textureBlock;
    PelkStateBlock shaderBlock;
    PelkStateBlock constantBufferBlock;
    u32 constantBufferTable;  // the stage's place in that block
    u32 pipelineOrder;
    PelkSetDrawStateGroupId group;

    u32 codeReg;
    u32 booleansReg;
    u32 privateMemoryReg;
    u32 preloadReg;
    u32 savedSizesReg;
    u32 samplerAddressReg;
    u32 textureAddressReg;
};

// By UlxShaderStage.
inline constexpr PelkStageInfo kPelkStages[kUlxShaderStageCount] = {
#define PELK_STAGE(S, buffers, table, order, group) \
    {PelkStateBlock::S##Textures,                   \
     PelkStateBlock::S##Shader,                     \
     PelkStateBlock::buffers,                       \
     table,                                         \
     order,                                         \
     group,                                         \
     PelkReg::S##Instructions,                      \
     PelkReg::S##Booleans,                          \
     PelkReg::S##PrivateMemory,                     \
     PelkReg::S##Preload,                           \
     PelkReg::S##SavedSizes,                        \
     PelkReg::S##SamplerAddress,                    \
     PelkReg::S##TextureAddress}
    PELK_STAGE(Vs, ConstantBuffers, 0, 1, PelkSetDrawStateGroupId::VertexShader),
    PELK_STAGE(Fs, ConstantBuffers, 4, 5, PelkSetDrawStateGroupId::FragmentShader),
    PELK_STAGE(Gs, ConstantBuffers, 3, 4, PelkSetDrawStateGroupId::GeometryShader),
    PELK_STAGE(Tcs, ConstantBuffers, 1, 2, PelkSetDrawStateGroupId::TessControlShader),
    PELK_STAGE(Tes, ConstantBuffers, 2, 3, PelkSetDrawStateGroupId::TessEvaluationShader),
    PELK_STAGE(Cs, CsConstantBuffers, 0, 0, kPelkNoGroup),
#undef PELK_STAGE
};
constexpr const PelkStageInfo& PelkStage(UlxShaderStage stage) {
    return kPelkStages[u32(stage)];
}

// Units of a stage's table in a constant-buffer block: its sizes, and its addresses. The address behind those
// of the 16 slots is that of the compiler's own constants.
constexpr u32 kPelkBufferSizeUnits = 4;
constexpr u32 kPelkBufferAddressUnits = 20;

// The two passes over the draws of a bucket. They have the same state but for a few registers and the vertex
// shader.
enum class PelkPass : u32 { Render, Visibility };
constexpr PelkPass PelkPassOf(UlxCmdBufType type) {
    using enum UlxCmdBufType;
    const bool visibility = type == Visibility || type == VisibilityPreamble ||
                            type == VisibilityQueryBegin || type == VisibilityQueryEnd;
    return visibility ? PelkPass::Visibility : PelkPass::Render;
}

// The stages that a draw or a dispatch runs, in the order of UlxShaderStage.
enum class PelkWork : u32 { Draw, Dispatch };
inline constexpr UlxShaderStage kPelkAllStages[] = {
    UlxShaderStage::Vertex,      UlxShaderStage::Fragment,       UlxShaderStage::Geometry,
    UlxShaderStage::TessControl, UlxShaderStage::TessEvaluation, UlxShaderStage::Compute,
};
constexpr std::span<const UlxShaderStage> PelkStagesOf(PelkWork work) {
    std::span<const UlxShaderStage> all = kPelkAllStages;
    return work == PelkWork::Draw ? all.first(u32(UlxShaderStage::Compute)) : all.last(1);
}

// Calls visit(stage) for those in a set with a bit for each. The loop is unrolled: for code in the path of a
// draw, whose register numbers and packet headers then are constants.
template <class Visit>
void PelkForEachStage(PelkWork work, u32 stages, const Visit& visit) {
#pragma GCC unroll 6
    for (UlxShaderStage stage : PelkStagesOf(work)) {
        if (stages >> u32(stage) & 1) visit(stage);
    }
}
