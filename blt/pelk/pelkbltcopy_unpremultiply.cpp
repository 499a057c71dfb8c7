// The constants of the copy programs that convert between premultiplied and straight alpha. They also convert
// between YCbCr and RGB, with one matrix on the way in and one on the way out.

#include "blt/pelk/pelkbltcopy.h"
#include "blt/pelk/pelkbltshader.h"

namespace {

using Vector = std::array<float, 4>;

// Each flag becomes 1 or 0. A premultiplied RGB source and a straight YCbCr destination give {1,
// 0, 0, 1}.
Vector SurfaceKinds(const BltSurface& src, const BltSurface& dst) {
    return {float(src.premultipliedAlpha), float(dst.premultipliedAlpha), float(PelkIsVideo(src.format)),
            float(PelkIsVideo(dst.format))};
}

// Without video on either side, this matrix and that of MatrixOut are both the identity, so the
// programs can apply them unconditionally.
PelkCscMatrix MatrixIn(const BltSurface& src, const BltSurface& dst) {
    return PelkIsVideo(src.format) ? PelkCscMatrixBetween(src, dst) : kPelkCscIdentity;
}

PelkCscMatrix MatrixOut(const BltSurface& src, const BltSurface& dst) {
    return PelkIsVideo(dst.format) ? PelkCscMatrixBetween(src, dst) : kPelkCscIdentity;
}

// The constant alpha is replaced by 0 when it isn't in use, so a leftover value in the blend state
// doesn't reach the program.
Vector AlphaOptions(const BltExecHwCopy& copy, bool usesConstantAlpha, float blendParam) {
    return {float(usesConstantAlpha), usesConstantAlpha ? copy.blendState.constantColor[3] : 0,
            float(copy.options.forceUnpremultiply), blendParam};
}

// The client's parameters count only with forceUnpremultiply; otherwise the program gets zeros.
std::array<u32, 4> ClientParams(const BltExecHwCopy& copy) {
    return copy.options.forceUnpremultiply ? std::to_array(copy.unpreParams) : std::array<u32, 4>{};
}

// The code by which the program knows a factor. Source and destination alpha share one, and a
// factor not listed here becomes 0, which is also what stands there when blending is off.
float BltBlendFactorToUnPreBlendConstant(BltBlendFactor factor) {
    switch (factor) {
        case BltBlendFactor::One:
            return 1;
        case BltBlendFactor::SrcAlpha:
        case BltBlendFactor::DstAlpha:
            return 2;
        case BltBlendFactor::InvSrcAlpha:
        case BltBlendFactor::InvDstAlpha:
            return 3;
        default:
            return 0;
    }
}

}  // namespace

// The order of the arguments is the order of the constants, so it can only change together with
// the programs. The blending variant below has one more vector, the factors, after the surface
// kinds.
void ExecCopy3DUnpre(PelkBltWriter& out, const BltExecHwCopy& copy, const PelkBltShaderPgm& program) {
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    out.LoadConstants(PelkStateBlock::FsShader, program.FragmentConstants(), SurfaceKinds(src, dst),
                      MatrixIn(src, dst), MatrixOut(src, dst),
                      AlphaOptions(copy, copy.options.constantAlpha, 0), ClientParams(copy));
}

void ExecCopy3DUnpreBlend(PelkBltWriter& out, const BltExecHwCopy& copy, const PelkBltShaderPgm& program) {
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    const BltBlendState& blend = copy.blendState;
    Vector factors = {};
    if (copy.options.blend) {
        // Destination before source, and alpha before colour. With SrcAlpha and InvSrcAlpha for
        // the source and destination colour, and One for both alphas, the vector is {1, 1, 3, 2}.
        const BltBlendFactor inOrder[] = {blend.dstAlphaFactor, blend.srcAlphaFactor, blend.dstColorFactor,
                                          blend.srcColorFactor};
        std::ranges::transform(inOrder, factors.begin(), BltBlendFactorToUnPreBlendConstant);
    }
    // A video destination is read back through the first matrix.
    const bool readsVideoBack = PelkIsVideo(dst.format) && !PelkIsVideo(src.format);
    // The first matrix is free for this only if the source isn't video; a video source needs it
    // for itself.
    const PelkCscMatrix in = readsVideoBack ? PelkYCbCrToRgbMatrix(dst.yuv) : MatrixIn(src, dst);
    // Constant alpha is passed on if either the copy asks for it or a blend factor refers to it.
    const Vector options =
        AlphaOptions(copy, copy.options.constantAlpha || BltBlendStateUsesConstantAlpha(blend),
                     copy.options.unpremultiplyBlend ? float(copy.unpreBlendParam) : 0);

    out.LoadConstants(PelkStateBlock::FsShader, program.FragmentConstants(), SurfaceKinds(src, dst), factors,
                      in, MatrixOut(src, dst), options, ClientParams(copy));
    // The destination is bound as a second texture, so that the program can read what it blends
    // with.
    out.SetTextureResource(1, dst, {});
}
