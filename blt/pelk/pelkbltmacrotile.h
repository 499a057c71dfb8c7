#pragma once

#include <array>

#include "blt/bltsurface.h"

// Where the elements of a macro-tiled plane lie. An element is a pixel or a compressed block with all its
// samples. Tiles are 64 elements wide and 16 or 32 high; every bit of the place inside a row of tiles is an
// exclusive-or of bits of x and y, so the place splits into a half that depends on y and one that depends on
// x:
//
//     const PelkMacroTileLayout layout(pitch, elementSize, bankBit);
//     const PelkMacroTileLayout::Row row = layout.PelkGetTileOffsetY(y);
//     for (u32 x = 0; x < width; ++x) u8* element = plane + row.Offset(layout.PelkGetTileOffsetX(x));
class PelkMacroTileLayout {
public:
    static constexpr u32 kTileWidth = 64;

    // Some planes of 2-byte chroma have the tile height of their 1-byte luma.
    enum class Form { Ordinary, Tall };

    // Elements of 1, 2, 4 ... 64 bytes have a layout. The pitch has to hold whole tiles.
    static bool HasLayout(u32 elementSize);
    PelkMacroTileLayout(u32 pitch, u32 elementSize, u32 bankBit, Form form = Form::Ordinary);

    // The layout of a plane of a surface whose elements have one.
    static u32 ElementSizeOf(const BltSurface& surface, u32 plane);
    static PelkMacroTileLayout Of(const BltSurface& surface, u32 plane, u32 bankBit);

    struct Row {
        size_t tileRow;  // bytes from the start of the plane
        u32 half;
        size_t Offset(u32 columnHalf) const { return tileRow + (half ^ columnHalf); }
    };

    Row PelkGetTileOffsetY(u32 y) const {
        const u32 inTile = y & ((1u << order->heightBits) - 1), tileRow = y >> order->heightBits;
        const u32 banks =
            (y & 8 ? blockBank : 0) | (tileRow & 1 ? tileRowBank : 0) | (tileRow & 2 ? tileRowPairBank : 0);
        return {size_t(y - inTile) * pitch, u32(order->rows[inTile]) << sizeBits ^ banks};
    }

    u32 PelkGetTileOffsetX(u32 x) const {
        const u32 tile = x / kTileWidth * kTileWidth << order->heightBits;
        const u32 index = tile | order->columns[x % (2 * kTileWidth)];
        return index << sizeBits ^ ((x << sizeBits) & kBlockBankColumn ? blockBank : 0);
    }

    size_t Offset(u32 x, u32 y) const { return PelkGetTileOffsetY(y).Offset(PelkGetTileOffsetX(x)); }

    // What each column and each row contributes to the index of an element in its tile.
    struct Order {
        u32 heightBits;
        std::array<u16, 2 * kTileWidth> columns;  // even and odd tiles differ
        std::array<u16, 32> rows;
    };

private:
    static constexpr u32 kBlockBankColumn = 128;  // in bytes

    const Order* order;
    u32 pitch;
    u32 sizeBits;

    // Address bits that are flipped so that neighbours fall into different banks of the memory; 0 where the
    // pitch doesn't allow it. They alternate with every block of 128 bytes by 8 rows, with every row of tiles
    // and with every second one.
    u32 blockBank = 0;
    u32 tileRowBank = 0;
    u32 tileRowPairBank = 0;
};

// The place of a pixel on a surface of any tile mode. `bankBit` is the highest bank bit of the memory.
BltPixelPlace PelkTiledPlace(const BltSurface& surface, u32 bankBit, u32 y, u32 x, u32 sample = 0);
