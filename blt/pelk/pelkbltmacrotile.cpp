#include "blt/pelk/pelkbltmacrotile.h"

#include <algorithm>
#include <bit>
#include <initializer_list>

#include "blt/bltformat.h"

namespace {

using Order = PelkMacroTileLayout::Order;

// The bits of a position. One bit of an element's index is the exclusive-or of a set of them.
constexpr u32 kFirstY = 8;
constexpr u32 X0 = 1, X1 = 2, X2 = 4, X3 = 8, X4 = 16, X5 = 32, X6 = 64;
constexpr u32 Y0 = 1 << kFirstY, Y1 = Y0 << 1, Y2 = Y0 << 2, Y3 = Y0 << 3, Y4 = Y0 << 4;

// Every order starts with a cell of 4 x 4 elements; `upperBits` are the bits of the index above those.
constexpr Order MakeOrder(std::initializer_list<u32> upperBits) {
    const auto indexOf = [&](u32 position) {
        u32 index = 0, bit = 0;
        for (u32 terms : {X0, Y0, X1, Y1}) index |= u32(bool(position & terms)) << bit++;
        for (u32 terms : upperBits) index |= u32(std::popcount(position & terms) & 1) << bit++;
        return u16(index);
    };
    Order order = {};
    order.heightBits = u32(4 + upperBits.size()) - std::countr_zero(PelkMacroTileLayout::kTileWidth);
    for (u32 x = 0; x < order.columns.size(); ++x) order.columns[x] = indexOf(x);
    for (u32 y = 0; y < order.rows.size(); ++y) order.rows[y] = indexOf(y << kFirstY);
    return order;
}

// By the logarithm of the element size.
constexpr Order kOrders[] = {
    MakeOrder({X2, X3, X4, Y2, X5 + Y4, X5 + X6 + Y3 + Y4, X5 + Y3}),
    MakeOrder({X2, X3, X4, X5 + Y3, X5 + X6 + Y2 + Y3, X5 + Y2}),
    MakeOrder({X2, X3, X4 + Y3, X4 + X5 + Y2 + Y3, X4 + Y2, X5}),
    MakeOrder({X2, X3 + Y3, X3 + X4 + Y2 + Y3, X3 + Y2, X4, X5}),
    MakeOrder({X2 + Y3, X2 + Y2 + Y3, X2 + Y2, X3, X4, X5}),
    MakeOrder({X2 + Y3, X2 + Y2, Y3, X3, X4, X5}),
    MakeOrder({X2 + Y2, X2, Y3, X3, X4, X5}),
};
constexpr Order kTallOrder = MakeOrder({X2, X3, Y2, X4 + Y4, X4 + X5 + Y3 + Y4, X4 + Y3, X5});

bool HasTallChroma(_ZEBPIXELFORMAT format) {
    return format == ZEB_PIXELFORMAT_NV12 || format == ZEB_PIXELFORMAT_YUV_506 ||
           format == ZEB_PIXELFORMAT_YUV_619 || format == ZEB_PIXELFORMAT_YUV_658;
}

// Turns the position of a pixel in a plane into the one that linear addressing needs to find it.
void TilePosition(const BltSurface& surface, u32 plane, u32 bankBit, u32* y, u32* x) {
    const u32 elementSize = PelkMacroTileLayout::ElementSizeOf(surface, plane);
    const u32 pitch = surface.plane[plane].pitch;
    if (!PelkMacroTileLayout::HasLayout(elementSize) || !pitch) return;

    // Three chroma pairs of the format with three pixels in a word take two elements.
    const UlxPixelFormatInfo& info = BltPixelInfo(surface.format);
    const u32 elementsInBlock = plane && surface.format == ZEB_PIXELFORMAT_YUV_654 ? 2 : 1;
    const size_t offset = PelkMacroTileLayout::Of(surface, plane, bankBit)
                              .Offset(*x / info.blockWidth * elementsInBlock, *y / info.blockHeight);
    *y = *y % info.blockHeight + u32(offset / pitch) * info.blockHeight;
    *x = *x % info.blockWidth + u32(offset % pitch) / elementSize * info.blockWidth / elementsInBlock;
}

// Where the width is odd, a row may end in front of the last pixel's chroma, which is its neighbour's then.
void KeepChromaInRow(const BltSurface& surface, BltPixelPlace* place) {
    const UlxPixelFormatInfo& info = BltPixelInfo(surface.format);
    if ((place->chromaColumn / info.blockWidth + 1) * info.chromaSize <= surface.plane[1].pitch) return;
    place->chromaColumn = std::max(place->chromaColumn, 1u) - 1;
    place->ownsChroma = false;
}

}  // namespace

bool PelkMacroTileLayout::HasLayout(u32 elementSize) {
    return std::has_single_bit(elementSize) && u32(std::countr_zero(elementSize)) < std::size(kOrders);
}

PelkMacroTileLayout::PelkMacroTileLayout(u32 pitch, u32 elementSize, u32 bankBit, Form form)
    : pitch(pitch), sizeBits(std::countr_zero(elementSize)) {
    order = form == Form::Tall && elementSize == 2 ? &kTallOrder : &kOrders[sizeBits];

    // A bit is flipped only if it can't carry an element out of its 16 rows.
    const auto bankAt = [=](u32 bit) { return u64(pitch) * 16 % (2u << bit) == 0 ? 1u << bit : 0; };
    if (elementSize >= 4 && elementSize <= 16 && bankBit >= 14) blockBank = bankAt(bankBit - 2);
    tileRowBank = bankAt(bankBit - 1);
    tileRowPairBank = bankAt(bankBit);
}

u32 PelkMacroTileLayout::ElementSizeOf(const BltSurface& surface, u32 plane) {
    if (plane && surface.format == ZEB_PIXELFORMAT_YUV_654) return sizeof(u32);
    const UlxPixelFormatInfo& info = BltPixelInfo(surface.format);
    return surface.numSamples * (plane ? info.chromaSize : info.elementSize);
}

PelkMacroTileLayout PelkMacroTileLayout::Of(const BltSurface& surface, u32 plane, u32 bankBit) {
    return {surface.plane[plane].pitch, ElementSizeOf(surface, plane), bankBit,
            HasTallChroma(surface.format) ? Form::Tall : Form::Ordinary};
}

BltPixelPlace PelkTiledPlace(const BltSurface& surface, u32 bankBit, u32 y, u32 x, u32 sample) {
    BltPixelPlace place = BltLinearPlace(surface.format, y, x, sample);
    if (surface.plane[1].cpuAddress) KeepChromaInRow(surface, &place);
    if (surface.tileMode != UlxTileMode::MacroTiled) return place;

    TilePosition(surface, 0, bankBit, &place.row, &place.column);
    // Where there are two planes of chroma they are alike.
    const u32 lastPlane = BltPixelInfo(surface.format).planes - 1;
    if (lastPlane) TilePosition(surface, lastPlane, bankBit, &place.chromaRow, &place.chromaColumn);
    return place;
}
