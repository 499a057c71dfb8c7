// Blits that are a program of their own: sub-pixel text and lens correction. The driver has no use for them;
// other clients of the library have.

#include "blt/pelk/pelkbltdevice.h"

namespace {

// Setup and execution both choose through this function, so equal useGamma values give the program
// that was loaded.
PelkBltShaderProgram ClearTypeProgram(bool useGamma) {
    return useGamma ? PelkBltShaderProgram::ClearTypeWithGamma : PelkBltShaderProgram::ClearType;
}

// Writes what changes from one text blit to the next. The program, blending, sampler 0 and raster
// state come from HwSetupClearType, which therefore has to run first.
void DrawClearType(PelkBltWriter& out, const BltExecClearType& text, PelkBltShaderPgm* program) {
    if (text.useGamma) {
        // The order of these values is that of the constants in the gamma program, so it can't be
        // changed here alone. The foreground colour comes first in both programs.
        const float gamma[] = {float(text.gammaLevel), 255, 256, 511}, scales[] = {1, -1, 0, 255};
        out.LoadConstants(PelkStateBlock::FsShader, program->FragmentConstants(), text.foregroundColor,
                          text.writtenForegroundColor, 0.0f, gamma, scales);
    } else {
        out.LoadConstants(PelkStateBlock::FsShader, program->FragmentConstants(), text.foregroundColor);
    }
    out.SetupDepthState({});
    out.SetColorBuffer(0, {text.dstSurface, program});
    out.SetTextureResource(0, *text.srcSurface, {});
    // The destination is bound as a texture as well as a target, because the program mixes text
    // with what is already there. Setup announces this with readsDestination.
    out.SetTextureResource(1, *text.dstSurface, {});
    // HwExecClearType has made sure that the surface exists when gamma is used.
    if (text.useGamma) out.SetTextureResource(2, *text.gammaSurface, {});
    out.SetVpcReplacementMode(PelkBltWriter::kReplacementWords, text.rotation);
    // The second set of texture coordinates is the destination's own rectangles, so texture 1 is
    // read at the very pixels being drawn, while texture 0 follows srcRects.
    out.Execute3DBlt({.vtxData = {.program = program,
                                  .dstSurface = text.dstSurface,
                                  .dstRects = text.dstRects,
                                  .srcSurface = text.srcSurface,
                                  .texRects = {text.srcRects.data(), text.dstRects.data()},
                                  .rotation = text.rotation,
                                  .flipY = text.flipY},
                      .scissorRect = text.clipRect});
}

void DrawLensCorrection(PelkBltWriter& out, const BltExecLensCorrection& lens, PelkBltShaderPgm* program) {
    // The lens parameters have the eight places from 64 up to 72; more of them would run into the
    // source size.
    constexpr u32 kLensVector = 64, kSizeVector = 72;  // behind the vertices
    const BltSurface &src = *lens.srcSurface, &dst = *lens.dstSurface;

    // Lens correction has no setup call, so the program and all the state it needs are written
    // with each blit.
    out.LoadProgram(*program);
    out.LoadConstants(PelkStateBlock::VsShader, program->VertexConstants() + kLensVector, lens.lensParams);
    out.LoadConstants(PelkStateBlock::VsShader, program->VertexConstants() + kSizeVector, float(src.width),
                      float(src.height), 0, 0);
    // The flags reach the program as 1.0 or 0.0 and fill one vector with the two zeros. The matrix
    // therefore starts at the next one.
    out.LoadConstants(PelkStateBlock::FsShader, program->FragmentConstants(), float(PelkIsVideo(src.format)),
                      float(PelkIsVideo(dst.format)), 0, 0);
    out.LoadConstants(PelkStateBlock::FsShader, program->FragmentConstants() + 1,
                      PelkCscMatrixBetween(src, dst));

    out.SetVpcReplacementMode(PelkBltWriter::kReplacementWords, ZEBROTATION_0);
    out.RasterSetup(PelkBltRasterState::Of(dst, program));
    out.SetTextureSampler(0, {lens.linearFilter});
    out.SetTextureResource(0, src, {.dst = &dst});
    out.SetupBlendState({PelkPlaneCount(dst.format)});
    out.SetColorBuffer(0, {&dst, program});
    out.SetupDepthState({});
    // The rectangles are passed by address and aren't copied here, so lens has to outlive this
    // call. What the triangle covers is limited by clipRect.
    out.Execute3DBltTriangle({{program, &dst, {&lens.dstRect, 1}, &src, {&lens.srcRect}}, lens.clipRect});
}

}  // namespace

BltStatus PelkBltDevice::HwSetupClearType(const BltSetupClearType& setup, Pm4Writer& words) {
    const BltSurface& dst = *setup.dstSurface;
    return WithProgram(ClearTypeProgram(setup.useGamma), words, [&](auto& out, auto* program) {
        out.LoadProgram(*program);
        // A planar destination is blended as one target per plane. The same surface has to be
        // given to the draw, which doesn't set this again.
        out.SetupBlendState({.numTargets = PelkPlaneCount(dst.format), .readsDestination = true});
        out.SetTextureSampler(0, {});
        out.RasterSetup(PelkBltRasterState::Of(dst, program));
    });
}

BltStatus PelkBltDevice::HwExecClearType(const BltExecClearType& text, Pm4Writer& words) {
    // Tested before WithProgram, so that a missing surface is reported without any words of the
    // blit having been written.
    if (text.useGamma && !text.gammaSurface) return BltStatus::Missing;
    return WithProgram(ClearTypeProgram(text.useGamma), words,
                       [&](auto& out, auto* program) { DrawClearType(out, text, program); });
}

BltStatus PelkBltDevice::HwExecLensCorrection(const BltExecLensCorrection& lens, Pm4Writer& words) {
    return WithProgram(PelkBltShaderProgram::LensCorrection, words,
                       [&](auto& out, auto* program) { DrawLensCorrection(out, lens, program); });
}
