#pragma once

#include "platform/gpu/gpuformat.h"
#include "platform/gpu/gpumachine.h"

namespace gpu {

// The tile field of registers and descriptors.
enum class Tiling { Linear = 0, Gmem = 2, MacroTiled = 3 };
Tiling TilingOf(const char* what, uint32_t field);

// Registers count pitches in so many bytes.
constexpr uint32_t kPitchUnit = 64;

// Where the pixels of one image lie.
struct SurfaceLayout {
    const char* name;  // for faults
    Tiling tiling;
    uint64_t address;
    uint32_t pitch;
    uint32_t samples = 1;
    int originX = 0, originY = 0;  // the position of the first pixel
    bool compressed = false;       // FENK: the flags say how each tile is to be read
    uint64_t flagAddress = 0;
    uint32_t flagPitch = 0;
    Path path = Path::Texture;
};

// The pixels that one FENK flag stands for.
struct FlagTile {
    uint32_t width, height;
};
FlagTile FlagTileOf(uint32_t pixelBytes, uint32_t samples);

// One image in memory or in GMEM. Every access is checked against the end of its allocation.
//
// FENK doesn't compress here: a tile that was written with the flags on holds its bytes scrambled, so that a
// reader without the flags, or one with stale flags, gets wrong pixels.
class Surface {
public:
    Surface(Machine& machine, const SurfaceLayout& layout, const Codec& codec);

    const Codec& Format() const { return codec; }
    uint32_t Samples() const { return layout.samples; }
    bool IsInGmem() const { return IsGmemAddress(layout.address); }
    uint64_t BytesOf(const Rect& rect) const { return rect.Area() * elementBytes; }
    void ReachBy(Path path) { layout.path = path; }

    PixelBytes Load(int x, int y, uint32_t sample = 0) const;
    void Store(int x, int y, uint32_t sample, PixelBytes pixel, uint32_t channels = kAllChannels);

    Texel Read(int x, int y, uint32_t sample = 0) const { return codec.Decode(Load(x, y, sample)); }
    Texel Average(int x, int y) const;  // of the samples; integers have none and give the first

private:
    struct TileOrder;

    uint8_t* Element(int x, int y) const;
    uint64_t TiledOffset(uint32_t x, uint32_t y) const;
    uint8_t& Flag(int x, int y, Access access) const;
    void Note(Access access, const uint8_t* pixel) const {
        hazards->Note(layout.path, access, layout.address + (pixel - data.data()), codec.Bytes());
    }
    PixelBytes LoadFlagged(const uint8_t* place, int x, int y, uint8_t flag) const;
    void PackTile(int x, int y, uint8_t flag);

    Hazards* hazards;
    SurfaceLayout layout;
    Codec codec;
    uint32_t elementBytes;  // a pixel with all its samples
    std::span<uint8_t> data, flags;
    FlagTile flagTile = {1, 1};
    const TileOrder* order = nullptr;
    std::array<uint32_t, 8> bankBits = {};  // by three bits of the row, what is turned over in an address
};

// The buffers that the render backend's registers describe. Depth and stencil come as colour formats of
// their size; D24S8 is four bytes, stencil last.
Surface ColorBuffer(Machine& machine, uint32_t target, uint32_t layer = 0);
Surface DepthBuffer(Machine& machine, uint32_t layer = 0);
Surface StencilBuffer(Machine& machine, uint32_t layer = 0);
uint32_t TargetSamples(const Machine& machine);

// Makes `layout`, whose address is an offset, the image of the current bin in GMEM.
void PlaceInBin(const Machine& machine, SurfaceLayout& layout);

// Writes a pixel to all samples of a rectangle. Four registers hold it, with its channels unswapped.
void Fill(const Machine& machine, uint32_t valueRegister, Surface& surface, const Rect& rect,
          uint32_t channels = kAllChannels);

}  // namespace gpu
