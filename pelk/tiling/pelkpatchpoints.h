#pragma once

#include <span>

#include "pelk/packet/pelkregs.h"
#include "ulx/util/ulxtypes.h"

class PelkContext;

// Commands are recorded once, for rendering in bins, for the first view and at full size. Code that writes
// words that depend on one of these notes their place here, and the flush rewrites them when the bucket is
// rendered otherwise:
//
//     PelkStateSpace space = context->GetStateSpace(type, group, dwords);
//     PelkPatch::AddFoveationScreenScissorPatchPoint(context, space.gpuAddress, topLeft, bottomRight);
//
// A patch point that can't be allocated loses the submission. The Add...PivoPatchPoint functions also serve
// the later views of direct rendering; where there are neither bins nor views, they do nothing.

// The first header of recorded packets, for the CPU and the GPU.
struct PelkPatchPlace {
    u32* words;
    u64 gpuAddress;
};

// The named constants that depend on a bin's scale.
enum class PelkFoveationConstant : u32 {
    FragCoordMatrix,  // 4 floats, by the pre-rotation
    FragCoordOrigin,  // 2 floats
    InverseScale,     // 1 float
    FocalPoint,       // 4 floats, where the bins aren't scaled
    Parameters,       // 4 floats, where the bins aren't scaled
};

namespace PelkPatch {

// --- Direct rendering: the values are those for surfaces in memory.

// At `place`, for each target: a write of its 5 registers, then one of the 4 registers of its flag buffer.
void AddPelkRtPivoPatchPoint(PelkContext* context, PelkPatchPlace place,
                             std::span<const PelkRenderTargetRegs> targets,
                             std::span<const PelkColorFlagBufferRegs> flagBuffers);
// At `place`: writes of the 5 depth buffer registers, the rasterizer's depth format and the 3 flag buffer
// registers. Null while the memory is deferred: the flush asks the framebuffer for the values then.
void AddDepthPivoPatchPoint(PelkContext* context, PelkPatchPlace place,
                            const PelkDepthStencilBufferRegs* depth,
                            const PelkDepthFlagBufferRegs* flagBuffer);
// At `place`: a write of the stencil buffer's registers, 5 for separate stencil, else 1. While the memory is
// deferred, the flush asks the framebuffer for the values.
void AddStencilPivoPatchPoint(PelkContext* context, PelkPatchPlace place,
                              const PelkDepthStencilBufferRegs& stencil, bool deferred);
// The descriptor through which a fragment shader reads an attachment: in a load-state packet, or in a table.
void AddFetchDescriptorPivoPatchPoint(PelkContext* context, PelkPatchPlace place,
                                      const PelkRegTpTexMemObjDesc& descriptor);
// A constant of up to 4 words that the GPU reads from memory: those by which framebuffer fetch finds a pixel.
void AddConstantPivoPatchPoint(PelkContext* context, u64 gpuAddress, std::span<const u32> words);
// At `packet`: Pm4Op::PreemptEnableLocal.
void AddPelkPreemptEnableLocalPivoPatchPoint(PelkContext* context, u32* packet);
// At `packets`: writes of the Z mode for the rasterizer and for the render backend, one register each.
void AddPelkDisableConservativeZPivoPatchPoint(PelkContext* context, u32* packets, u32 rasterizerZMode,
                                               u32 backendZMode, bool lateFragmentShader);

// --- Multiview

// A word in memory that gets the number of the view pass.
void AddViewIndexPatchPoint(PelkContext* context, u64 gpuAddress);
// At `place`: a write of the 5 LRZ buffer registers.
void AddLrzBufferPatchPoint(PelkContext* context, PelkPatchPlace place, std::span<const u32, 5> registers,
                            u32 layerStride);

// --- Foveation. The addresses are those of packet headers, or of the constant.

// Writes of the 6 viewport registers and of the viewport's scissor.
void AddFoveationViewportPatchPoint(PelkContext* context, u64 gpuAddress, std::span<const u32, 6> viewport,
                                    u32 topLeft, u32 bottomRight);
void AddFoveationScreenScissorPatchPoint(PelkContext* context, u64 gpuAddress, u32 topLeft, u32 bottomRight);
void AddFoveationLrzCntlPatchPoint(PelkContext* context, u64 gpuAddress, u32 lrzControl);
void AddFoveationConstantPatchPoint(PelkContext* context, u64 gpuAddress, PelkFoveationConstant constant);

}  // namespace PelkPatch
