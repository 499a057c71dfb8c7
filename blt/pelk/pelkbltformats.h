#pragma once

#include <array>

#include "blt/bltformat.h"
#include "blt/bltsurface.h"
#include "pelk/packet/pelkfields.h"

// What the GPU's engines make of a pixel format, and the formats that stand in for those they can't take as
// they are.

// --- Classes of formats

// Depth, stencil or both.
bool PelkIsDepthClass(_ZEBPIXELFORMAT);
inline bool PelkIsInteger(_ZEBPIXELFORMAT format) {
    return UlxPixelInfo(format).ColorType() != UlxColorType::Float;
}
inline bool PelkIsVideo(_ZEBPIXELFORMAT format) {
    return UlxPixelInfo(format).IsYuv();
}
// Planes of luma and chroma; the stencil plane of a depth format doesn't count.
inline u32 PelkPlaneCount(_ZEBPIXELFORMAT format) {
    return UlxPixelInfo(format).planes;
}
// The bits of the widest channel; 0 for formats without a layout of fields, such as the compressed ones.
u32 PelkWidestChannel(_ZEBPIXELFORMAT);

// --- Values of fields

PelkDepthFormat PelkDepthFormatOf(_ZEBPIXELFORMAT);
// The logarithm of 2 to 16 samples, else 0.
u32 PelkSampleCode(u32 samples);
PelkTileMode PelkTileModeOf(const BltSurface&);
// The plane that the hardware takes as its n-th: it wants Cb before Cr.
u32 PelkHardwarePlane(_ZEBPIXELFORMAT, u32 n);

// --- Formats that stand in for others

// Whether an image with that many samples can be FENK-compressed, as it is or for an outside client.
bool PelkIsCompressible(_ZEBPIXELFORMAT, u32 samples);

// The format as a colour buffer, where R8 stands for R8 in sRGB.
_ZEBPIXELFORMAT PelkTargetFormat(_ZEBPIXELFORMAT);
bool PelkIsRenderable(_ZEBPIXELFORMAT);
bool PelkIsSampleable(_ZEBPIXELFORMAT);

// The colour format that has the bits of a depth format; other formats stay.
_ZEBPIXELFORMAT PelkDepthAsColor(_ZEBPIXELFORMAT, u32 samples);
// A plain colour format with elements of the same size, through which bits pass unchanged.
_ZEBPIXELFORMAT PelkPlainFormat(_ZEBPIXELFORMAT);
// The format through which the bits of a FENK-compressed image pass unchanged: it has to stay in its class of
// compression.
_ZEBPIXELFORMAT PelkFenkFormat(_ZEBPIXELFORMAT, u32 samples);
// Gives the surface its PelkPlainFormat or PelkFenkFormat, whichever it needs.
void PelkValidateCopyPixFormat(BltSurface*);
// Signed normalized values have two codes for -1, which only the integer twin keeps apart.
_ZEBPIXELFORMAT PelkSnormAsInteger(_ZEBPIXELFORMAT);

// For copies that read or write a misaligned buffer element by element: the integer format of the same
// element size, and the formats in which a source is sampled and stored. `dst` may be null.
void PelkOverrideFormatUnalignedCopy(BltSurface*);
void PelkOverrideFormatUnalignedDstCopy(BltSurface* src, BltSurface* dst);

// Measures the surface in compressed blocks.
void PelkValidateCopySurfDimensions(BltSurface*);

// The stencil plane of a planar depth surface as a surface of its own. It is never compressed.
BltSurface PelkStencilPlane(const BltSurface&, _ZEBPIXELFORMAT format = ZEB_PIXELFORMAT_R8_UNORM);

// --- Values of clears

// For the resolve and K2D engines, which take a pixel whose channels aren't swapped. The colour has the type
// of the format.
std::array<u32, 4> PelkGenerateResolveColorFillValue(const UlxColor&, _ZEBPIXELFORMAT);
// For the fill program, with the channels where the colour buffer has them; and the write mask to match.
UlxColor PelkGenerate3DColorFillValue(UlxColor, _ZEBPIXELFORMAT);
u32 PelkGetColorFillMask(_ZEBPIXELFORMAT, u32 mask);
// For the resolve engine. Formats with one value in a word take the depth if that is cleared.
u32 PelkGenerateDepthFillResolveValue(_ZEBPIXELFORMAT, bool clearDepth, float depth, u8 stencil);

// --- Colour spaces

// Three rows of three weights and an offset, which is added to their sum.
using PelkCscMatrix = std::array<float, 12>;
constexpr PelkCscMatrix kPelkCscIdentity = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};
PelkCscMatrix PelkRgbToYCbCrMatrix(BltYuvSpace);
PelkCscMatrix PelkYCbCrToRgbMatrix(BltYuvSpace);
// From the colours of one surface to those of another: the identity unless just one of them is video.
PelkCscMatrix PelkCscMatrixBetween(const BltSurface& src, const BltSurface& dst);
