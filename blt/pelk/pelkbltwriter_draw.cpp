// The draws of blits on the 3D pipe. There is no vertex buffer: a packet in front of each draw loads the
// vertices as constants.

#include "blt/pelk/pelkbltshader.h"
#include "blt/pelk/pelkbltwriter.h"

namespace {

// Draws a blit as rectangles, or as a strip of two triangles. Execute3DBlt sets scissor, target
// size and render mode, then repeats a load by LoadVtxData and a draw until the rectangles run
// out; a load must precede its own draw, because the next load overwrites the same constants.
// WriteVertex pairs a destination corner with the source corner that SourceCorner gives.
// DrawTexture binds target and texture before Execute3DBlt, and DrawStencilPlane runs DrawTexture
// on the stencil planes.
constexpr u32 kVertexVectors = 252;  // the constants that a draw has for its vertices
constexpr u32 kWithoutIndices = PelkDrawInitiator::kAutoIndex(true) | PelkDrawInitiator::kIndexSizeLog2(2);
constexpr u32 kDrawRectangles = PelkDrawInitiator::kPrimitive(8) | kWithoutIndices;
constexpr u32 kDrawTriangleStrip = PelkDrawInitiator::kPrimitive(6) | kWithoutIndices;
constexpr u32 kDirectRenderMode = 1;

struct Corner {
    bool right;
    bool bottom;
};
constexpr Corner kTopLeft = {false, false}, kTopRight = {true, false};
constexpr Corner kBottomLeft = {false, true}, kBottomRight = {true, true};

// The corner of the source that a corner of the destination shows.
Corner SourceCorner(Corner dst, const PelkBltVtxData& data) {
    // The flip acts before the turn, which matters at 90 and 270. With ZEBROTATION_90 the top left
    // gives {false, true}, the bottom left of the source; with flipY as well it gives the bottom
    // right.
    const bool right = dst.right, bottom = dst.bottom != data.flipY;
    switch (data.rotation) {
        case ZEBROTATION_90:
            return {bottom, !right};
        case ZEBROTATION_180:
            return {!right, !bottom};
        case ZEBROTATION_270:
            return {!bottom, right};
        default:
            return {right, bottom};
    }
}

std::array<float, 2> PointOf(const BltSurface& surface, const UlxRect& rect, Corner corner) {
    const UlxRect inMemory = BltRectInMemory(rect, surface);
    return {float(corner.right ? inMemory.right : inMemory.left),
            float(corner.bottom ? inMemory.bottom : inMemory.top)};
}

// The first null entry ends the sets, so one behind a gap is not counted.
u32 TexCoordSets(const PelkBltVtxData& data) {
    return u32(std::ranges::find(data.texRects, nullptr) - data.texRects);
}

// A vector is four words: no set gives x, y, z, w and one set gives x, y, s, t, both one vector;
// two or three sets fill two.
u32 VectorsPerVertex(const PelkBltVtxData& data) {
    return TexCoordSets(data) / 2 + 1;
}

// The position has z and w only where the texture coordinates leave room for them.
void WriteVertex(PelkBltWriter& out, const PelkBltVtxData& data, u32 index, Corner corner) {
    const u32 sets = TexCoordSets(data);
    out.Words(PointOf(*data.dstSurface, data.dstBlock.BlocksOf(data.dstRects[index]), corner));
    if (sets % 2 == 0) out.Words(data.depth, 1.0f);
    for (u32 set = 0; set < sets; ++set) {
        const BltSurface& src = *data.srcSurface;
        const UlxRect& rect = data.texRects[set][index];
        // Set 0 goes through srcBlock, while further sets are taken as given.
        auto [s, t] = PointOf(src, set ? rect : data.srcBlock.BlocksOf(rect), SourceCorner(corner, data));
        if (data.normalized) {
            s /= float(src.width);
            t /= float(src.height);
        }
        out.Words(s, t);
    }
}

// False when the clip rectangle leaves nothing, which the registers can't say.
bool GetScissor(const PelkBltExecuteArgs& args, UlxRect* scissor) {
    const BltSurface& dst = *args.vtxData.dstSurface;
    const UlxRect whole = dst.ImageRect();
    return UlxIntersectRects(whole, args.scissorRect ? BltClipInMemory(*args.scissorRect, dst) : whole,
                             scissor);
}

}  // namespace

// The size in the packet header must equal what the loop writes: 3 rectangles with one set give 2
// * 3 * 1 = 6 vectors, or 24 words.
void PelkBltWriter::LoadVtxData(const PelkBltVtxData& data, u32 first, u32 count) {
    const u32 vectors = 2 * count * VectorsPerVertex(data);
    BeginLoadState(
        {PelkStateBlock::VsShader, PelkLoadState::kConstants, data.program->VertexConstants(), vectors},
        4 * vectors);
    for (u32 index = first; index < first + count; ++index) {
        for (Corner corner : {kTopLeft, kBottomRight}) WriteVertex(*this, data, index, corner);
    }
}

void PelkBltWriter::LoadVtxDataTriangle(const PelkBltVtxData& data) {
    const u32 vectors = 4 * VectorsPerVertex(data);
    BeginLoadState(
        {PelkStateBlock::VsShader, PelkLoadState::kConstants, data.program->VertexConstants(), vectors},
        4 * vectors);
    // A strip builds its second triangle on the last two corners, so in this order both triangles
    // share the diagonal from top right to bottom left.
    for (Corner corner : {kTopLeft, kTopRight, kBottomLeft, kBottomRight})
        WriteVertex(*this, data, 0, corner);
}

void PelkBltWriter::Execute3DBlt(const PelkBltExecuteArgs& args) {
    const PelkBltVtxData& data = args.vtxData;
    UlxRect scissor;
    if (!GetScissor(args, &scissor)) return;
    SetScissorRects(&scissor, args.keepRenderMode || args.keepWindowScissor ? nullptr : &scissor);
    if (!args.keepDstSize) SetFrameBufferDimension(*data.dstSurface);
    if (!args.keepRenderMode) {
        Packet(Pm4Op::SetRenderMode, kDirectRenderMode, 0, 0, 0, 1);
        Regs(PelkReg::BinSize, PelkBinSize::kDirect(true));
    }

    const u32 numRects = u32(data.dstRects.size()),
              rectsPerDraw = kVertexVectors / (2 * VectorsPerVertex(data));
    // With one set a draw holds 252 / 2 = 126 rectangles, so 300 go out as 126, 126 and 48. An
    // empty list still writes the state above, but no draw.
    for (u32 first = 0; first < numRects; first += rectsPerDraw) {
        const u32 count = std::min(numRects - first, rectsPerDraw);
        LoadVtxData(data, first, count);
        Packet(Pm4Op::Draw, kDrawRectangles, 1, 2 * count);
    }
}

// Draws dstRects[0] alone, and the keep flags of the arguments have no effect here.
void PelkBltWriter::Execute3DBltTriangle(const PelkBltExecuteArgs& args) {
    UlxRect scissor;
    if (!GetScissor(args, &scissor)) return;
    SetScissorRects(&scissor, &scissor);
    SetFrameBufferDimension(*args.vtxData.dstSurface);
    Regs(PelkReg::BinSize, PelkBinSize::kDirect(true));
    LoadVtxDataTriangle(args.vtxData);
    Packet(Pm4Op::Draw, kDrawTriangleStrip, 1, 4);
}

void PelkBltWriter::DrawTexture(const PelkBltExecuteArgs& args) {
    const PelkBltVtxData& data = args.vtxData;
    SetColorBuffer(0, {data.dstSurface, data.program});
    SetTextureResource(0, *data.srcSurface, {.dst = data.dstSurface});
    Execute3DBlt(args);
}

// The arguments are a copy, so they can point at the two local planes without changing the
// caller's.
void PelkBltWriter::DrawStencilPlane(PelkBltExecuteArgs args, const PelkBltRasterState& raster) {
    const BltSurface src = PelkStencilPlane(*args.vtxData.srcSurface);
    const BltSurface dst = PelkStencilPlane(*args.vtxData.dstSurface);
    args.vtxData.srcSurface = &src;
    args.vtxData.dstSurface = &dst;

    // The flags of a compressed depth plane say nothing about the stencil.
    const bool isCompressed = raster.colorFenkA || raster.colorFenkB;
    // The draw runs without the flags, then the second RasterSetup puts back the given state for
    // later draws.
    PelkBltRasterState plain = raster;
    plain.colorFenkA = plain.colorFenkB = false;
    if (isCompressed) RasterSetup(plain);
    DrawTexture(args);
    if (isCompressed) RasterSetup(raster);
}
