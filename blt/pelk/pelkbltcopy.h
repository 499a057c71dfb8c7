#pragma once

#include "blt/pelk/pelkbltshaderdata.h"
#include "blt/pelk/pelkbltwriter.h"

// A copy on each of the three engines: whether the engine can do it, and its commands. The tests assume what
// PelkBltDevice has asked of all copies.

bool PelkCanUseResolveCopy(const BltExecHwCopy& copy);
void PelkExecCopyResolve(PelkBltWriter& out, const BltExecHwCopy& copy);

bool PelkCanUseK2DCopy(const BltExecHwCopy& copy, const BltHwInfo& hw);
void PelkExecCopyK2D(PelkBltWriter& out, const BltExecHwCopy& copy);

// Sets the reason only where the client can do something about it.
bool PelkCanUse3DCopy(const BltExecHwCopy& copy, BltUnsupportedOp* reason);
// Setup and execution of a copy both choose by this.
PelkBltShaderProgram Get3DCopyProgram(const BltCopyOptions& options, const BltSurface& src,
                                      const BltSurface& dst);
void PelkExecCopy3D(PelkBltWriter& out, const BltExecHwCopy& copy, PelkBltShaderPgm* program);

// Loads the constants of the programs that convert between premultiplied and straight alpha. The one that
// blends also gets the destination as its second texture.
void ExecCopy3DUnpre(PelkBltWriter& out, const BltExecHwCopy& copy, const PelkBltShaderPgm& program);
void ExecCopy3DUnpreBlend(PelkBltWriter& out, const BltExecHwCopy& copy, const PelkBltShaderPgm& program);

inline bool PelkUnpremultiplies(const BltCopyOptions& options, const BltSurface& src, const BltSurface& dst) {
    return src.premultipliedAlpha || dst.premultipliedAlpha || options.forceUnpremultiply ||
           options.unpremultiplyBlend;
}

// Only the 3D pipe reaches such a surface, and only as a storage image.
inline bool PelkIsMisaligned(const BltSurface& surface) {
    return surface.plane[0].gpuAddress % kPelkPitchUnit || surface.plane[0].pitch % kPelkPitchUnit;
}

// Between equal formats a raw copy may otherwise get by with keeping the values.
inline bool PelkKeepsEveryBit(const BltCopy& copy) {
    return copy.options.raw && (copy.options.exact || copy.srcSurface->format != copy.dstSurface->format);
}

// Whether an engine that samples would spoil the copy at one of its surfaces. Compressed floats can't be
// taken for integers, as their flags may stand for 1.0; and on their way as values, all NaNs of a small float
// become one.
inline bool PelkSamplingLosesBits(const BltCopy& copy, const BltSurface& surface) {
    return PelkKeepsEveryBit(copy) && surface.fenkCompressed &&
           UlxPixelInfo(surface.format).encoding == UlxPixelEncoding::Float &&
           PelkWidestChannel(surface.format) < 32;
}

inline BltRopCode PelkRopOf(const BltCopy& copy) {
    return copy.options.ropEnabled ? copy.rop : BltRopCode::Copy;
}
