#pragma once

#include <optional>
#include <unordered_map>

#include "platform/gpu/gpublocks.h"
#include "platform/gpu/gpusurface.h"

namespace gpu {

using Vec3 = std::array<float, 3>;

// `a` for weight 0, whatever `b` is.
Texel Mix(const Texel& a, const Texel& b, float weight);

// The address of a compressed texture is that of its flags, and the pixels lie behind them. Returns the size
// of the flags.
uint32_t PlaceBehindFlags(SurfaceLayout& layout, const Codec& codec, uint32_t width, uint32_t height);

// How a shader addresses a texture.
enum class TextureShape { Flat, Volume, Cube };

struct Lookup {
    TextureShape shape = TextureShape::Flat;
    Vec3 position = {};
    float layer = 0;
    float lod = 0;
    Int3 offset = {};
    std::optional<float> reference;  // the result is that of comparing it with the depth
    uint32_t sample = 0;
};

// A texture slot of a shader stage, with the sampler of the same slot. A slot of format 0 stands for an
// incomplete texture and reads as opaque black.
class Texture {
public:
    Texture(Machine& machine, Stage stage, uint32_t slot);

    Int3 Size(uint32_t level) const;  // the third is the depth, or the number of layers or cubes
    uint32_t Samples() const { return samples; }

    // Without the sampler. Texels that don't exist are zero.
    Texel Fetch(const Int3& position, uint32_t level, uint32_t sample);

    // From the steps that the position takes from one pixel to the next, across and down.
    float LevelOfDetail(const Lookup& lookup, const Vec3& across, const Vec3& down) const;

    Texel Sample(const Lookup& lookup);

    // One channel of the four texels that linear filtering would use, in GL's order.
    Texel Gather(const Lookup& lookup, uint32_t channel);

private:
    struct Level {
        Int3 size;  // the third counts slices
        SurfaceLayout layout;
        uint64_t sliceStride;
        std::vector<std::optional<Surface>> slices;               // made when first read
        std::unordered_map<uint64_t, std::vector<Texel>> blocks;  // decoded when first read
    };
    // What a filter mixes: on each axis two texels, wrapped and compared, but not yet swizzled.
    struct Corners {
        std::array<Texel, 8> texels;
        uint32_t count;
        Vec3 weights;  // of the second ones
    };

    void LayOutLevels();
    bool IsOwnTarget(uint64_t address) const;
    Surface& Slice(Level& level, int slice);
    const Texel& ReadTexel(uint32_t level, int x, int y, int z, uint32_t sample);
    Texel Swizzle(const Texel& texel) const;
    Texel Border();
    Texel Tap(const Lookup& lookup, uint32_t level, int x, int y, int z);
    Corners ReadCorners(const Lookup& lookup, uint32_t level, bool linear);
    Texel Filter(const Lookup& lookup, uint32_t level, bool linear);

    Machine& machine;
    Stage stage;
    std::array<uint32_t, 12> descriptor;
    std::array<uint32_t, 4> sampler;
    uint32_t type, samples;
    std::optional<Codec> codec;  // of the texels; none: opaque black
    const BlockFormat* blockFormat = nullptr;
    std::optional<Codec> elementCodec;  // of what lies in memory: texels or whole blocks
    std::vector<Level> levels;

    // The last texels that were read stay decoded, each in the place that its position gives it, until a
    // shader stores anything. Blocks stay, as no shader stores into them.
    struct KeptTexel {
        uint64_t stores;  // by shaders until it was read
        Texel texel;
    };
    std::array<KeptTexel, 1024> kept;
    std::array<uint64_t, 1024> keptPositions;  // of those; apart, as each draw has to clear them
    bool isOwnTarget = false;                  // of the draw, whose pixels change: each is read anew
};

// A storage slot as an image. Images are linear.
class StorageImage {
public:
    StorageImage(Machine& machine, Stage stage, uint32_t slot, bool isBuffer);

    const Codec& Format() const { return codec; }
    const Int3& Size() const { return size; }

    // Null outside the image. `stored` is what a write leaves there.
    uint8_t* At(const Int3& position, Path path, Access access, const PixelBytes* stored = nullptr) const;

    Texel Read(const Int3& position) const;
    void Write(const Int3& position, const Texel& texel) const;

private:
    Machine& machine;
    const StorageSlot& slot;
    Codec codec;
    Int3 size;
};

}  // namespace gpu
