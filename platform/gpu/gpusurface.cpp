/*
 * Finds the bytes of a pixel in linear, macro-tiled and GMEM surfaces, and reads and writes them.
 * ColorBuffer, DepthBuffer and StencilBuffer gather a layout from the registers; the Surface
 * constructor checks it and picks the tables for tiling. Load and Store then locate the pixel with
 * Element and, on compressed surfaces, ask Flag how its tile is stored. A flag stands for a whole
 * tile, so a store into a tile that isn't packed yet has PackTile rewrite it before the flag
 * changes. Fill goes through Store too, and so keeps flags and pixels in step.
 */
#include "platform/gpu/gpusurface.h"

#include <algorithm>
#include <cstring>

namespace gpu {
namespace {

// FENK flags. The values 0, 4, 8 and 12 say that the tile is cleared: bit 2 is its alpha, bit 3 its colour.
constexpr uint8_t kFlagPlain = 255, kFlagPacked = 1, kFlagPackedDepth = 2;
constexpr uint8_t kFlagAlphaOne = 4, kFlagColorOne = 8;
constexpr uint64_t kScramble = 0x5A5A'5A5A'5A5A'5A5A;

constexpr uint32_t kTileWidth = 64;
constexpr uint32_t kLowestBankBit = 13;

// Each bit of an element's index in its tile is the exclusive-or of some bits of x and y.
constexpr uint32_t X(uint32_t bit) {
    return 1u << bit;
}
constexpr uint32_t Y(uint32_t bit) {
    return 1u << (16 + bit);
}
constexpr uint32_t kLowIndexBits[] = {X(0), Y(0), X(1), Y(1)};
// A row has six terms, or seven for 1-byte elements, on top of the four low ones: 1024 or 2048
// elements a tile. A missing seventh term is 0, whose parity is 0, so it adds nothing to the
// index.
constexpr uint32_t kHighIndexBits[][7] = {
    // By the element's size, from 1 byte to 64.
    {X(2), X(3), X(4), Y(2), X(5) | Y(4), X(5) | X(6) | Y(3) | Y(4), X(5) | Y(3)},
    {X(2), X(3), X(4), X(5) | Y(3), X(5) | X(6) | Y(2) | Y(3), X(5) | Y(2)},
    {X(2), X(3), X(4) | Y(3), X(4) | X(5) | Y(2) | Y(3), X(4) | Y(2), X(5)},
    {X(2), X(3) | Y(3), X(3) | X(4) | Y(2) | Y(3), X(3) | Y(2), X(4), X(5)},
    {X(2) | Y(3), X(2) | Y(2) | Y(3), X(2) | Y(2), X(3), X(4), X(5)},
    {X(2) | Y(3), X(2) | Y(2), Y(3), X(3), X(4), X(5)},
    {X(2) | Y(2), X(2), Y(3), X(3), X(4), X(5)},
};

// A bit of the index is the parity of the position's bits under its mask. With 4-byte elements x =
// 16 sets bits 6, 7 and 8, which is 448, and y = 8 sets bits 6 and 7, which is 192; together the
// shared bits cancel and 256 is left.
uint16_t IndexInTile(uint32_t sizeClass, uint32_t x, uint32_t y) {
    uint32_t position = x | y << 16, index = 0, bit = 0;
    for (uint32_t terms : kLowIndexBits) index |= (std::popcount(position & terms) & 1) << bit++;
    for (uint32_t terms : kHighIndexBits[sizeClass]) index |= (std::popcount(position & terms) & 1) << bit++;
    return index;
}

// A pixel travels in two registers. Where one is put together in memory instead, the CPU waits for it.
PixelBytes Join(uint64_t low, uint64_t high) {
    return std::bit_cast<PixelBytes>(std::array{low, high});
}

// To change both halves, a compiler would put them together in memory.
PixelBytes Scramble(PixelBytes pixel) {
    // The exclusive-or is its own inverse, so this both packs and unpacks. Just the first eight
    // bytes change; a 16-byte pixel keeps its upper half.
    const auto [low, high] = std::bit_cast<std::array<uint64_t, 2>>(pixel);
    return Join(low ^ kScramble, high);
}

template <class Word>
PixelBytes LoadWord(const uint8_t* from) {
    Word word;
    std::memcpy(&word, from, sizeof word);
    return Join(word, 0);
}

PixelBytes LoadPixel(const uint8_t* from, uint32_t bytes) {
    if (bytes == 4) return LoadWord<uint32_t>(from);
    if (bytes == 2) return LoadWord<uint16_t>(from);
    PixelBytes pixel = {};
    std::memcpy(pixel.data(), from, bytes);
    return pixel;
}

// With a constant size the compiler makes a single move of it.
void CopyPixel(uint8_t* to, const uint8_t* from, uint32_t bytes) {
    bytes == 4 ? std::memcpy(to, from, 4) : std::memcpy(to, from, bytes);
}

uint64_t LayerOffset(const Machine& machine, uint32_t pitchRegister, uint32_t layer) {
    return uint64_t(machine.Read(pitchRegister)) * kPitchUnit * layer;
}

// Depth and stencil have no tile field: a small address is an offset into GMEM.
SurfaceLayout DepthStencilLayout(const Machine& machine, const char* name, uint32_t first, uint32_t layer) {
    SurfaceLayout layout = {name, Tiling::MacroTiled, machine.ReadAddress(first + 1),
                            machine.Read(first + 3) * kPitchUnit, TargetSamples(machine)};
    layout.address += LayerOffset(machine, first + 4, layer);
    layout.path = Path::Depth;
    if (layout.address < kGmemSize) PlaceInBin(machine, layout);
    return layout;
}

}  // namespace

// The index of an element in its tile is the exclusive-or of a part for its column and one for its row.
struct Surface::TileOrder {
    uint32_t heightBits;
    // Twice the tile's width, because some index bits of 1-byte and 2-byte elements also depend on
    // bit 6 of x, which tells even tiles from odd ones.
    std::array<uint16_t, 2 * kTileWidth> column;
    std::array<uint16_t, 32> row;
};

Tiling TilingOf(const char* what, uint32_t field) {
    if (field == 1) throw Fault("%s: there's no tile mode 1", what);
    return Tiling(field);
}

FlagTile FlagTileOf(uint32_t pixelBytes, uint32_t samples) {
    constexpr FlagTile kTiles[] = {{16, 4}, {8, 4}, {4, 4}, {4, 2}, {2, 2}, {1, 1}};
    if (!std::has_single_bit(pixelBytes)) return {1, 1};
    // The tile shrinks as the bytes of a pixel's samples grow: 4 bytes with one sample take entry
    // 0, 16x4, and 8 bytes with 4 samples take entry 3, 4x2. The last entry is reached with 16
    // bytes and 8 samples.
    return kTiles[std::countr_zero(std::max(pixelBytes, 4u) / 4 * samples)];
}

Surface::Surface(Machine& machine, const SurfaceLayout& layout, const Codec& codec)
    : hazards(&machine.hazards), layout(layout), codec(codec), elementBytes(codec.Bytes() * layout.samples) {
    Trace("    %s: 0x%llx, tiling %d, pitch %u, format %u, %u samples, origin %d %d, flags 0x%llx",
          layout.name, Number(layout.address), int(layout.tiling), layout.pitch, codec.Code(), layout.samples,
          layout.originX, layout.originY, Number(layout.compressed ? layout.flagAddress : 0));
    data = machine.Memory(layout.name, layout.address);

    if (layout.compressed) {
        if (layout.tiling != Tiling::MacroTiled)
            throw Fault("%s: FENK is on, but it isn't tiled", layout.name);
        if (layout.flagPitch == 0) throw Fault("%s: FENK is on, but there's no flag buffer", layout.name);
        flags = machine.Memory("FENK flags", layout.flagAddress);
        flagTile = FlagTileOf(codec.Bytes(), layout.samples);
    }
    if (layout.tiling != Tiling::MacroTiled) return;

    // Built once, at the first tiled surface, and shared by the later ones. Parities combine by
    // exclusive-or, so the tables for (x, 0) and (0, y) are enough for any (x, y).
    static const auto orders = [] {
        std::array<TileOrder, std::size(kHighIndexBits)> all;
        for (uint32_t size = 0; size < all.size(); ++size) {
            all[size].heightBits = size == 0 ? 5 : 4;
            for (uint32_t x = 0; x < all[size].column.size(); ++x)
                all[size].column[x] = IndexInTile(size, x, 0);
            for (uint32_t y = 0; y < all[size].row.size(); ++y) all[size].row[y] = IndexInTile(size, 0, y);
        }
        return all;
    }();
    uint32_t sizeClass = std::countr_zero(elementBytes);
    if (!std::has_single_bit(elementBytes) || sizeClass >= orders.size()) {
        throw Fault("%s: elements of %u bytes can't be tiled", layout.name, elementBytes);
    }
    // TiledOffset counts in whole tiles, so a row of tiles must fill the pitch exactly: 4-byte
    // elements need a multiple of 256.
    if (layout.pitch == 0 || layout.pitch % (kTileWidth * elementBytes) != 0) {
        throw Fault("%s: pitch %u is no whole number of tiles of %u-byte elements", layout.name, layout.pitch,
                    elementBytes);
    }
    order = &orders[sizeClass];
    // Three neighbouring address bits may be flipped, the highest being bit 13 to 16 by the
    // register. The lowest of them takes part just for elements of 4 to 16 bytes, and not when the
    // highest is 13.
    uint32_t highest = kLowestBankBit + Bits(machine.Read(reg::kBankControl), 1, 2);
    bool hasFirst = 4 <= elementBytes && elementBytes <= 16 && highest != kLowestBankBit;
    for (uint32_t i = hasFirst ? 0 : 1; i < 3; ++i) {
        uint32_t bit = 1u << (highest - 2 + i);
        // A bit may be flipped if 16 rows of the pitch are a multiple of twice its value, because
        // then the element stays within its row of tiles. With a pitch of 2048, 16 rows take 32768
        // bytes, so bit 14 passes and bit 15 is left out.
        if (16 * layout.pitch % (2 * bit) != 0) continue;
        for (uint32_t row = 0; row < bankBits.size(); ++row) bankBits[row] |= Bits(row, i) * bit;
    }
}

// With 4-byte elements, (80, 8) has the index 448 ^ 192 = 256 in its tile. One tile of 1024
// elements lies to the left, so the offset is 1280 * 4 = 5120. Then bankBits[1] is applied: bits 3
// to 5 of y give 1, and bit 7 of the byte column 320 is 0.
uint64_t Surface::TiledOffset(uint32_t x, uint32_t y) const {
    uint32_t heightBits = order->heightBits;
    uint32_t index = order->column[x % order->column.size()] ^ order->row[y % order->row.size()];
    index += x / kTileWidth * kTileWidth << heightBits;
    uint64_t offset = uint64_t(index) * elementBytes + uint64_t(y >> heightBits << heightBits) * layout.pitch;
    return offset ^ bankBits[Bits(y, heightBits - 1, 3) ^ Bits(x * elementBytes, 7)];
}

uint8_t* Surface::Element(int x, int y) const {
    // Coordinates are those of the whole target, while a bin in GMEM starts at its origin: with
    // the origin (256, 64), pixel (300, 100) is column 44, row 36.
    int column = x - layout.originX, row = y - layout.originY;
    // A buffer is one linear row of any length.
    bool withinRow = (layout.tiling == Tiling::Linear && row == 0) || column * elementBytes < layout.pitch;
    if (column >= 0 && row >= 0 && withinRow) {
        uint64_t offset =
            order ? TiledOffset(column, row) : uint64_t(row) * layout.pitch + column * elementBytes;
        if (offset + elementBytes <= data.size()) return &data[offset];
    }
    throw Fault(
        "%s at 0x%llx: pixel (%d, %d) lies outside; tiling %d, origin (%d, %d), pitch %u, %u bytes a "
        "pixel, %zu bytes of memory",
        layout.name, Number(layout.address), x, y, int(layout.tiling), layout.originX, layout.originY,
        layout.pitch, elementBytes, data.size());
}

uint8_t& Surface::Flag(int x, int y, Access access) const {
    uint32_t column = uint32_t(x) >> std::countr_zero(flagTile.width);
    uint64_t at = uint64_t(uint32_t(y) >> std::countr_zero(flagTile.height)) * layout.flagPitch + column;
    if (column >= layout.flagPitch || at >= flags.size()) {
        throw Fault("%s: the FENK flag of pixel (%d, %d) lies outside the flag buffer at 0x%llx", layout.name,
                    x, y, Number(layout.flagAddress));
    }
    hazards->Note(layout.path, access, layout.flagAddress + at, 1);
    return flags[at];
}

PixelBytes Surface::LoadFlagged(const uint8_t* place, int x, int y, uint8_t flag) const {
    if (flag == kFlagPlain) return LoadPixel(place, codec.Bytes());
    // The stencil of D24S8 is sampled as the alpha of four integers.
    if (flag == kFlagPackedDepth && codec.Code() == code::kRgba8Uint)
        throw Fault("%s at 0x%llx: stencil can't be read from compressed depth", layout.name,
                    Number(layout.address));
    if (flag == kFlagPacked || flag == kFlagPackedDepth) return Scramble(LoadPixel(place, codec.Bytes()));
    if (flag & ~(kFlagAlphaOne | kFlagColorOne)) {
        throw Fault(
            "%s at 0x%llx: the FENK flag of pixel (%d, %d) is 0x%02x; the flags at 0x%llx were never "
            "initialised",
            layout.name, Number(layout.address), x, y, flag, Number(layout.flagAddress));
    }
    // A cleared tile's pixels come from the flag alone, whatever memory holds: 4 gives 0, 0, 0, 1
    // and 12 gives 1 in each channel.
    uint32_t color = flag & kFlagColorOne ? codec.One() : 0, alpha = flag & kFlagAlphaOne ? codec.One() : 0;
    return codec.Encode({.u = {color, color, color, alpha}});
}

PixelBytes Surface::Load(int x, int y, uint32_t sample) const {
    const uint8_t* place = Element(x, y) + sample * codec.Bytes();
    Note(Access::Read, place);
    if (!layout.compressed) return LoadPixel(place, codec.Bytes());
    return LoadFlagged(place, x, y, Flag(x, y, Access::Read));
}

// The flag passed in is the tile's old one, by which each sample is read before it goes back
// packed. With 16x4 tiles, pixel (21, 6) rewrites columns 16 to 31 of rows 4 to 7.
void Surface::PackTile(int x, int y, uint8_t flag) {
    int left = x - x % flagTile.width, top = y - y % flagTile.height;
    for (int row = top; row < top + int(flagTile.height); ++row) {
        for (int column = left; column < left + int(flagTile.width); ++column) {
            for (uint32_t sample = 0; sample < layout.samples; ++sample) {
                uint8_t* target = Element(column, row) + sample * codec.Bytes();
                PixelBytes pixel = Scramble(LoadFlagged(target, column, row, flag));
                Note(Access::Write, target);
                CopyPixel(target, pixel.data(), codec.Bytes());
            }
        }
    }
}

void Surface::Store(int x, int y, uint32_t sample, PixelBytes pixel, uint32_t channels) {
    // Channels outside the mask keep their old value, which must be read while the flag still
    // describes it.
    if (channels != kAllChannels) pixel = codec.Merge(Load(x, y, sample), pixel, channels);
    uint8_t* target = Element(x, y) + sample * codec.Bytes();
    Note(Access::Write, target);
    if (layout.compressed) {
        uint8_t& flag = Flag(x, y, Access::Update);
        const uint8_t packed = codec.Code() == code::kDepthStencilBytes ? kFlagPackedDepth : kFlagPacked;
        // The neighbours must be packed first: with the new flag set, their plain or cleared
        // contents would be read as scrambled.
        if (flag != packed) PackTile(x, y, flag);
        flag = packed;
        pixel = Scramble(pixel);
    }
    CopyPixel(target, pixel.data(), codec.Bytes());
}

Texel Surface::Average(int x, int y) const {
    Texel sum = Read(x, y);
    // Integers aren't averaged: the first sample stands for the pixel.
    if (codec.IsInteger() || layout.samples == 1) return sum;
    for (uint32_t sample = 1; sample < layout.samples; ++sample) {
        Texel texel = Read(x, y, sample);
        for (uint32_t c = 0; c < 4; ++c) sum.f[c] += texel.f[c];
    }
    for (float& channel : sum.f) channel /= layout.samples;
    return sum;
}

uint32_t TargetSamples(const Machine& machine) {
    return 1u << Bits(machine.Read(reg::kRenderDstSamples), 0, 2);
}

void PlaceInBin(const Machine& machine, SurfaceLayout& layout) {
    if (layout.address >= kGmemSize) {
        throw Fault("%s: 0x%llx is no offset into GMEM", layout.name, Number(layout.address));
    }
    layout.tiling = Tiling::Gmem;
    layout.address += kGmemAddress;
    layout.originX = Bits(machine.Read(reg::kBinOffset), 0, 14);
    layout.originY = Bits(machine.Read(reg::kBinOffset), 16, 14);
}

void Fill(const Machine& machine, uint32_t valueRegister, Surface& surface, const Rect& rect,
          uint32_t channels) {
    PixelBytes value;
    std::memcpy(value.data(), &machine.Registers()[valueRegister], value.size());
    // The registers hold the channels unswapped, so the value is repacked in the surface's own
    // order once, ahead of the loops. The rectangle's right and bottom edges are exclusive.
    value = surface.Format().Pack(surface.Format().Unswapped().Unpack(value));
    for (int y = rect.top; y < rect.bottom; ++y) {
        for (int x = rect.left; x < rect.right; ++x) {
            for (uint32_t sample = 0; sample < surface.Samples(); ++sample) {
                surface.Store(x, y, sample, value, channels);
            }
        }
    }
}

Surface ColorBuffer(Machine& machine, uint32_t target, uint32_t layer) {
    constexpr const char* kNames[] = {"colour buffer 0", "colour buffer 1", "colour buffer 2",
                                      "colour buffer 3", "colour buffer 4", "colour buffer 5",
                                      "colour buffer 6", "colour buffer 7"};
    const char* name = kNames[target];
    uint32_t first = reg::kTargetBuffer + target * reg::kTargetStride, info = machine.Read(first);
    Codec codec(name, Codec::Unit::Render, Bits(info, 0, 8), Bits(info, 13, 2), Bits(info, 15));
    SurfaceLayout layout = {name, TilingOf(name, Bits(info, 8, 2)), machine.ReadAddress(first + 3),
                            machine.Read(first + 1) * kPitchUnit, TargetSamples(machine)};
    layout.address += LayerOffset(machine, first + 2, layer);
    layout.path = Path::Color;
    if (layout.tiling == Tiling::Gmem) {
        PlaceInBin(machine, layout);
        // In GMEM the channels lie unswapped, whatever order the register names, and this branch
        // sets up no flags.
        codec = codec.Unswapped();
    } else if (uint32_t control = machine.Read(reg::kRenderControl);
               Bits(control, 16 + target) || Bits(control, 24 + target)) {
        uint32_t flags = reg::kTargetFlagBuffer + target * reg::kTargetFlagStride;
        layout.compressed = true;
        layout.flagAddress = machine.ReadAddress(flags) + LayerOffset(machine, flags + 3, layer);
        layout.flagPitch = machine.Read(flags + 2) * kPitchUnit;
    }
    return Surface(machine, layout, codec);
}

Surface DepthBuffer(Machine& machine, uint32_t layer) {
    // Indexed by the three-bit format; 0 marks a value that faults, so 1, 2 and 4 remain.
    constexpr uint32_t kCodes[] = {0, code::kR16Unorm, code::kDepthStencilBytes, 0, code::kR32Float, 0, 0, 0};
    uint32_t format = Bits(machine.Read(reg::kDepthBuffer), 0, 3);
    if (kCodes[format] == 0) throw Fault("the depth buffer is used, but its format is %u", format);
    SurfaceLayout layout = DepthStencilLayout(machine, "depth buffer", reg::kDepthBuffer, layer);
    if (layout.tiling != Tiling::Gmem && Bits(machine.Read(reg::kRenderControl), 14, 2)) {
        // One register holds both flag pitches: the low 11 bits for a row, and the 20 above them
        // for a layer.
        uint32_t pitches = machine.Read(reg::kDepthFlagBuffer + 2);
        layout.compressed = true;
        layout.flagAddress =
            machine.ReadAddress(reg::kDepthFlagBuffer) + uint64_t(Bits(pitches, 11, 20)) * kPitchUnit * layer;
        layout.flagPitch = Bits(pitches, 0, 11) * kPitchUnit;
    }
    return Surface(machine, layout, Codec(layout.name, Codec::Unit::Render, kCodes[format]));
}

Surface StencilBuffer(Machine& machine, uint32_t layer) {
    if (!Bits(machine.Read(reg::kStencilBuffer), 0))
        throw Fault("the stencil buffer is used, but not enabled");
    SurfaceLayout layout = DepthStencilLayout(machine, "stencil buffer", reg::kStencilBuffer, layer);
    // Stencil takes a single byte per sample and gets no flags here, so with 4 samples its
    // elements are 4 bytes.
    return Surface(machine, layout, Codec(layout.name, Codec::Unit::Render, code::kR8Unorm));
}

}  // namespace gpu
