/*
 * Reads textures and reads and writes storage images for shader programs, working from the raw
 * words of their descriptors. A Texture decodes its descriptor once, lays out its levels, and
 * makes a Surface for a slice when that is first touched. Fetch goes straight to ReadTexel,
 * whereas Sample and Gather pass through ReadCorners and Tap, which add wrapping, borders and
 * comparison; the swizzle comes last. Texels are kept between reads and are tied to the machine's
 * count of stores, which StorageImage raises with each write. A texture without a usable format
 * reads as opaque black.
 */
#include "platform/gpu/gputexture.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/gpu/gpubackend.h"
#include "platform/gpu/gpublend.h"

namespace gpu {
namespace {

constexpr uint32_t kTypeCube = 2, kTypeVolume = 3, kTypeBuffer = 4;
enum Wrap { kRepeat, kClampToEdge, kMirroredRepeat, kClampToBorder };

constexpr uint32_t kWidthAlignment = 64, kTiledHeightAlignment = 32;
constexpr int kNarrowestTiled = 16;
constexpr int kFaces = 6;

constexpr Texel kOpaqueBlack = {{0, 0, 0, 1}};

// Safe for any value: far beyond the largest texture the exact texel no longer matters.
int Floor(float value) {
    // Converting a float beyond the range of int is undefined. This limit also leaves room for the
    // callers to add one to the result.
    constexpr float kFar = 1 << 28;
    return int(std::floor(Saturate(value, -kFar, kFar)));
}

bool IsInside(const Int3& position, const Int3& size) {
    for (int i = 0; i < 3; ++i) {
        if (position[i] < 0 || position[i] >= size[i]) return false;
    }
    return true;
}

// Outside 0 to size - 1 only for the border.
int WrapTexel(uint32_t wrap, int texel, int size) {
    if (0 <= texel && texel < size) return texel;
    switch (wrap) {
        case kRepeat:
            // The remainder takes the sign of the texel, hence the second one: for size 4, texel
            // -1 gives -1, then 3.
            return (texel % size + size) % size;
        case kClampToEdge:
            return std::clamp(texel, 0, size - 1);
        case kMirroredRepeat: {
            // A pair is the image and its mirror. For size 4, texel 4 stays 4 and turns into 8 - 1
            // - 4 = 3, while texel -1 becomes 7 and then 0.
            int inPair = (texel % (2 * size) + 2 * size) % (2 * size);
            return inPair < size ? inPair : 2 * size - 1 - inPair;
        }
        case kClampToBorder:
            // Tap takes a negative coordinate as the sign to read the border colour.
            return -1;
    }
    throw Fault("there's no wrap mode %u", wrap);
}

// For each face of a cube, the axis and the sign of s, of t and of the direction that it faces.
struct FaceAxis {
    int axis;
    float sign;
};
// The faces come as +x, -x, +y, -y, +z, -z, which is the numbering that FaceOf computes. The first
// entry says that on +x, s runs along -z and t along -y.
constexpr FaceAxis kFaceAxes[kFaces][3] = {
    {{2, -1}, {1, -1}, {0, 1}}, {{2, 1}, {1, -1}, {0, -1}}, {{0, 1}, {2, 1}, {1, 1}},
    {{0, 1}, {2, -1}, {1, -1}}, {{0, 1}, {1, -1}, {2, 1}},  {{0, -1}, {1, -1}, {2, -1}},
};

// The longest component decides, and on a tie z wins over y and y over x. For (0.2, -0.9, 0.3) the
// axis is 1 and the sign negative, so the face is 3. A zero direction gives face 4.
int FaceOf(const Vec3& direction) {
    float x = std::fabs(direction[0]), y = std::fabs(direction[1]), z = std::fabs(direction[2]);
    int axis = z >= x && z >= y ? 2 : y >= x ? 1 : 0;
    return 2 * axis + (direction[axis] < 0);
}

Vec3 ToFace(int face, const Vec3& direction) {
    Vec3 result;
    for (int i = 0; i < 3; ++i) result[i] = direction[kFaceAxes[face][i].axis] * kFaceAxes[face][i].sign;
    return result;
}

// Cubes are seamless: a texel beyond the edge of its face is one of the next face.
Int3 CrossCubeEdge(Int3 texel, int size) {
    int face = texel[2] % kFaces;
    // Goes through the direction of the texel's centre, in which the face spans -1 to 1. With size
    // 4, texel (4, 1) of face 0 lies at (1.25, -0.25), which is the direction (1, 0.25, -1.25).
    // That belongs to face 5, where it lands on texel (0, 1).
    Vec3 onFace = {(2 * texel[0] + 1.0f) / size - 1, (2 * texel[1] + 1.0f) / size - 1, 1}, direction;
    for (int i = 0; i < 3; ++i) direction[kFaceAxes[face][i].axis] = onFace[i] * kFaceAxes[face][i].sign;
    int next = FaceOf(direction);
    onFace = ToFace(next, direction);
    for (int i = 0; i < 2; ++i)
        texel[i] = std::clamp(Floor((onFace[i] / onFace[2] + 1) / 2 * size), 0, size - 1);
    // Adding the difference keeps the cube's place in an array of cubes.
    texel[2] += next - face;
    return texel;
}

// Where an entry of the border-colour table has the colour for a format, and in which format.
struct BorderForm {
    uint32_t offset, code;
};
BorderForm BorderFormOf(const Codec& codec) {
    using enum Codec::Type;
    Codec::Type type = codec.ChannelType();
    // Alpha is looked at too, for formats whose first channel has no bits.
    uint32_t bits = std::max(codec.ChannelBits(0), codec.ChannelBits(3));
    // The order of the tests matters. Formats of 32 bits share one form whatever their type, and
    // sRGB must be caught before the switch, which would give it the 8-bit form.
    if (bits == 32) return {0, code::kRgba32Float};
    if (codec.IsInteger()) return {32, type == Uint ? code::kRgba16Uint : code::kRgba16Sint};
    if (type == Float || type == SharedExponent) return {32, code::kRgba16Float};
    if (type == Snorm)
        return bits == 16 ? BorderForm{24, code::kRgba16Snorm} : BorderForm{52, code::kRgba8Snorm};
    if (codec.IsSrgb()) return {64, code::kRgba16Float};
    switch (bits) {
        case 4:
            return {44, code::kRgba4Unorm};
        case 5:
            return codec.ChannelBits(3) ? BorderForm{42, code::kRgb5A1Unorm}
                                        : BorderForm{40, code::kRgb565Unorm};
        case 10:
            return {56, code::kRgb10A2Unorm};
        case 16:
            return {16, code::kRgba16Unorm};
        case 24:
            return {60, code::kDepth24};
    }
    return {48, code::kRgba8Unorm};
}

}  // namespace

Texel Mix(const Texel& a, const Texel& b, float weight) {
    // With a weight of zero, an infinity or NaN in b would still turn the sum into NaN.
    if (weight == 0) return a;
    Texel result;
    for (uint32_t c = 0; c < 4; ++c) result.f[c] = a.f[c] * (1 - weight) + b.f[c] * weight;
    return result;
}

// Puts the flags at the layout's address and moves the pixels behind them, returning the distance.
// If a tile were 16 by 4 pixels, an image of 100 by 50 would have 128 / 16 = 8 flags in a row,
// padded to a pitch of 64, and 64 / 4 = 16 rows. Those 1024 bytes are then rounded up to whole
// pages.
uint32_t PlaceBehindFlags(SurfaceLayout& layout, const Codec& codec, uint32_t width, uint32_t height) {
    FlagTile tile = FlagTileOf(codec.Bytes(), layout.samples);
    layout.compressed = true;
    layout.flagAddress = layout.address;
    layout.flagPitch = AlignUp(AlignUp(width, kWidthAlignment) / tile.width, 64);
    uint32_t rows = AlignUp(AlignUp(height, kTiledHeightAlignment) / tile.height, 16);
    uint32_t size = AlignUp(rows * layout.flagPitch, kPageSize);
    layout.address += size;
    return size;
}

Texture::Texture(Machine& machine, Stage stage, uint32_t slot) : machine(machine), stage(stage) {
    if (slot >= StageState::kSlots) throw Fault("there's no texture slot %u", slot);
    descriptor = machine.State(stage).textures[slot];
    sampler = machine.State(stage).samplers[slot];
    type = Bits(descriptor[2], 29, 3);
    samples = 1u << Bits(descriptor[0], 20, 2);
    Trace("    texture %u: %08x %08x %08x %08x %08x %08x, sampler %08x %08x", slot, descriptor[0],
          descriptor[1], descriptor[2], descriptor[3], descriptor[4], descriptor[5], sampler[0], sampler[1]);

    // A format that can't be executed is reported and leaves the codec empty, just as format 0
    // does. The readers test for that before they touch the levels, which then aren't laid out.
    try {
        if (uint32_t format = Bits(descriptor[0], 22, 8)) {
            blockFormat = BlockFormat::Find(format);
            codec.emplace("texture", Codec::Unit::Texture, blockFormat ? blockFormat->channels : format,
                          Bits(descriptor[0], 30, 2), Bits(descriptor[0], 2));
            // The two differ for block formats: elementCodec loads a whole block from memory as if
            // it were one pixel, while codec describes the channels of the texels decoded from it.
            elementCodec = codec;
            if (blockFormat) elementCodec.emplace("texture", Codec::Unit::Texture, blockFormat->element);
        }
    } catch (const NotExecuted& work) {
        machine.LeaveOut(work.what);
    }
    // No texel has a position of all ones, so the entries start out empty.
    keptPositions.fill(~uint64_t(0));
    levels.resize(Bits(descriptor[0], 16, 4) + 1);
    if (codec) LayOutLevels();
}

Int3 Texture::Size(uint32_t level) const {
    if (type == kTypeBuffer) return {int(Bits(descriptor[1], 0, 30)), 1, 1};
    // The shift is capped because one of 32 or more is undefined. An extent of 5 becomes 2, then
    // 1, and stays there.
    auto shrink = [&](uint32_t extent) { return std::max(int(extent >> std::min(level, 31u)), 1); };
    uint32_t depth = std::max(Bits(descriptor[5], 17, 12), 1u);
    // Just volumes lose depth with the level; otherwise it counts layers, or whole cubes, whose
    // faces LayOutLevels multiplies in.
    return {shrink(Bits(descriptor[1], 0, 15)), shrink(Bits(descriptor[1], 15, 15)),
            type == kTypeVolume ? shrink(depth) : int(depth)};
}

// The descriptor tells where the first level lies; the others follow from it. A layer holds all its levels,
// while a volume has level after level, each with its slices.
void Texture::LayOutLevels() {
    const char* name = "texture";
    Tiling tiling = TilingOf(name, Bits(descriptor[0], 0, 2));
    if (tiling == Tiling::Gmem && Bits(descriptor[2], 0, 7)) {
        throw Fault("texture: its pixels in GMEM have an alignment as in memory");
    }
    bool compressed = Bits(descriptor[3], 28) && tiling != Tiling::Gmem;
    bool smallLevelsTiled = Bits(descriptor[3], 27);
    uint32_t elementBytes = elementCodec->Bytes() * samples, pitch = Bits(descriptor[2], 7, 21);
    uint64_t address = JoinAddress(descriptor[4], descriptor[5]);
    if (type == kTypeBuffer) {
        // The start of a buffer is counted in elements. Its pitch can be zero because it has a
        // single row.
        address += Bits(descriptor[2], 16, 12) * elementBytes;
        levels = {{Size(0), {name, Tiling::Linear, address, 0}, 0, {std::nullopt}}};
        return;
    }

    std::vector<uint32_t> flagSizes;
    for (uint32_t i = 0; i < levels.size(); ++i) {
        Level& level = levels[i];
        level.size = Size(i);
        if (type == kTypeCube) level.size[2] *= kFaces;
        level.slices.resize(level.size[2]);
        // Addresses are relative to the start of the level at first, so that PlaceBehindFlags can
        // shift them; the second loop adds the base.
        level.layout = {name, tiling, 0, pitch, samples};
        if (i > 0) {
            // A pitch of 2048 bytes with 4-byte elements is 512 elements. Level 4 would have 32,
            // which is padded to 64, or 256 bytes.
            level.layout.pitch =
                AlignUp(std::max(pitch / elementBytes >> i, 1u), kWidthAlignment) * elementBytes;
            if (level.size[0] < kNarrowestTiled && !smallLevelsTiled) level.layout.tiling = Tiling::Linear;
        }
        flagSizes.push_back(
            compressed ? PlaceBehindFlags(level.layout, *elementCodec, level.size[0], level.size[1]) : 0);
    }

    // The slices of a volume shrink to a quarter with each level, but not below those of the last one.
    uint64_t sliceSize = uint64_t(Bits(descriptor[3], 0, 23)) * kPageSize;
    // The field holds the slice with its flags, in pages and modulo 16. The subtraction may wrap
    // below zero, and the remainder puts it right: 2 - 3 gives 15.
    uint64_t smallestSlice = (Bits(descriptor[3], 23, 4) - flagSizes.back() / kPageSize) % 16 * kPageSize;
    for (uint32_t i = 0; i < levels.size(); ++i) {
        Level& level = levels[i];
        level.layout.address += address;
        level.layout.flagAddress += address;
        level.sliceStride = sliceSize;
        if (type == kTypeVolume) {
            // Pixels and flags shrink by different rules, so the flags are taken off first and
            // each level's own are added. Without flags, 64 pages become 16, 4 and 1, until the
            // smallest slice takes over.
            if (i > 0)
                level.sliceStride =
                    std::max((sliceSize - flagSizes[0]) >> 2 * i, smallestSlice) + flagSizes[i];
            address += level.sliceStride * level.size[2];
        } else {
            bool tiled = level.layout.tiling == Tiling::MacroTiled;
            int blockHeight = blockFormat ? blockFormat->size[1] : 1;
            // Rows are counted in blocks: a height of 30 with blocks of 4 makes 8 rows, or 32 if
            // tiled. The stride between layers remains the descriptor's, so this sum just places
            // the next level within a layer.
            uint64_t rows =
                AlignUp((level.size[1] + blockHeight - 1) / blockHeight, tiled ? kTiledHeightAlignment : 1);
            address += flagSizes[i] + rows * level.layout.pitch;
        }
    }
}

// What a draw reads of the framebuffer that it renders to is kept in order by the GPU.
bool Texture::IsOwnTarget(uint64_t address) const {
    // Neither compute programs nor blit programs count as drawing to the targets that these
    // registers describe.
    if (stage == Stage::Compute || machine.HasBlitProgram()) return false;
    if (IsGmemAddress(address)) return true;
    for (uint32_t buffer : {reg::kDepthBuffer, reg::kStencilBuffer}) {
        if (machine.ReadAddress(buffer + 1) == address) return true;
    }
    // A draw that waits for earlier ones pixel by pixel may fetch colours that it doesn't write.
    const bool isOrdered = Bits(machine.Read(reg::kRasterPassControl), 6, 2);
    const uint32_t targets = isOrdered ? kMaxTargets : Bits(machine.Read(reg::kRenderOutputCount), 0, 4);
    for (uint32_t i = 0; i < targets; ++i) {
        if (machine.ReadAddress(reg::kTargetBuffer + i * reg::kTargetStride + 3) == address) return true;
    }
    return false;
}

Surface& Texture::Slice(Level& level, int slice) {
    std::optional<Surface>& surface = level.slices[slice];
    if (!surface) {
        SurfaceLayout layout = level.layout;
        layout.address += slice * level.sliceStride;
        layout.flagAddress += slice * level.sliceStride;
        if (IsOwnTarget(layout.address)) {
            // Reads by this path are left to the GPU's own ordering. The flag holds for the whole
            // texture from here on and makes ReadTexel load its texels anew each time, since the
            // draw may change them.
            layout.path = Path::None;
            isOwnTarget = true;
        }
        surface.emplace(machine, layout, *elementCodec);
    }
    return *surface;
}

const Texel& Texture::ReadTexel(uint32_t level, int x, int y, int z, uint32_t sample) {
    if (blockFormat) {
        const auto [width, height, depth] = blockFormat->size;
        const int column = x / width, row = y / height, slice = z / depth;
        // The key packs slice, row and column of the block. An empty vector marks a block not yet
        // decoded, and decoding fills in all its texels at once.
        std::vector<Texel>& block = levels[level].blocks[uint64_t(slice) << 32 | row << 16 | column];
        if (block.empty()) {
            block.resize(blockFormat->Texels());
            blockFormat->Decode(Slice(levels[level], slice).Load(column, row), codec->IsSrgb(), block);
        }
        // In a block of 4 by 4, texel (6, 5) is in column 1 and row 1, at index 1 * 4 + 2 = 6.
        return block[(z % depth * height + y % height) * width + x % width];
    }

    // Three bits hold the sample, four the level, and x and y have 15 each. The x of a buffer may
    // need 30, but its y is 0, so positions stay distinct.
    const uint64_t slice = z << 7 | level << 3 | sample, position = slice << 30 | uint64_t(y) << 15 | x;
    const uint32_t place = (x + 259 * y + 73 * slice) % kept.size();
    // Each place holds one texel, and a collision simply replaces it. A store anywhere raises the
    // machine's count and so outdates all that was kept before.
    if (keptPositions[place] != position || kept[place].stores != machine.stores || isOwnTarget) {
        kept[place] = {machine.stores, Slice(levels[level], z).Read(x, y, sample)};
        keptPositions[place] = position;
    }
    return kept[place].texel;
}

Texel Texture::Swizzle(const Texel& texel) const {
    constexpr uint32_t kZero = 4;
    // Integer and float formats differ in the bits of a one, so the codec supplies it. Selectors 0
    // to 3 pick a channel, 4 gives zero and higher ones give this.
    const uint32_t one = codec ? codec->One() : kOpaqueBlack.u[3];
    Texel result;
    for (uint32_t c = 0; c < 4; ++c) {
        uint32_t selector = Bits(descriptor[0], 4 + 3 * c, 3);
        result.u[c] = selector < kZero ? texel.u[selector] : selector == kZero ? 0 : one;
    }
    return result;
}

Texel Texture::Border() {
    BorderForm form = BorderFormOf(*codec);
    uint64_t table =
        machine.ReadAddress(stage == Stage::Compute ? reg::kCsBorderColorAddress : reg::kBorderColorAddress);
    // The low seven bits are no part of the offset, so entries start at multiples of 128 bytes,
    // and the form picks the place within one.
    uint64_t address = table + (sampler[2] & ~127u) + form.offset;
    PixelBytes color;
    machine.hazards.Note(Path::State, Access::Read, address, color.size());
    std::memcpy(color.data(), machine.Memory("border colour", address, color.size()).data(), color.size());
    return Codec("border colour", Codec::Unit::Texture, form.code).Decode(color);
}

Texel Texture::Fetch(const Int3& position, uint32_t level, uint32_t sample) {
    if (!codec) return Swizzle(kOpaqueBlack);
    // Outside the image all four channels are zero, even where the swizzle would have put a one.
    if (level >= levels.size() || sample >= samples) return {};
    if (!IsInside(position, levels[level].size)) return {};
    return Swizzle(ReadTexel(level, position[0], position[1], position[2], sample));
}

float Texture::LevelOfDetail(const Lookup& lookup, const Vec3& across, const Vec3& down) const {
    const Int3& size = levels[0].size;
    auto squaredLength = [&](Vec3 step) {
        if (lookup.shape == TextureShape::Cube) {
            int face = FaceOf(lookup.position);
            Vec3 at = ToFace(face, lookup.position);
            step = ToFace(face, step);
            // This is the derivative of s / m, where both change. It's halved because a face spans
            // 2 units but its size in texels once.
            for (int i = 0; i < 2; ++i) step[i] = (step[i] * at[2] - at[i] * step[2]) / (2 * at[2] * at[2]);
        }
        float sum = 0;
        for (int i = 0; i < (lookup.shape == TextureShape::Volume ? 3 : 2); ++i)
            sum += step[i] * size[i] * step[i] * size[i];
        return sum;
    };
    // Halving the logarithm replaces the square root: a step of 4 texels has the square 16, whose
    // logarithm is 4, so the level is 2. Steps of zero give minus infinity, which the limits in
    // Sample can take.
    return std::log2(std::max(squaredLength(across), squaredLength(down))) / 2;
}

// One texel, compared, but not yet swizzled. Its position comes in registers: the CPU would wait for one that
// it had only just put together in memory.
Texel Texture::Tap(const Lookup& lookup, uint32_t level, int x, int y, int z) {
    Texel result;
    // The combined value is negative as soon as one coordinate is, which WrapTexel arranges for
    // the border.
    if ((x | y | z) < 0) {
        result = Border();
    } else if (Bits(sampler[1], 7) && !blockFormat) {
        result = Slice(levels[level], z).Average(x, y);
    } else {
        result = ReadTexel(level, x, y, z, lookup.sample % samples);
    }
    if (!lookup.reference) return result;
    float reference = *lookup.reference;
    // Stored values of such formats end at 0 and 1, so a reference beyond them is brought to the
    // same range before the test.
    if (codec->ChannelType() == Codec::Type::Unorm) reference = std::clamp(reference, 0.0f, 1.0f);
    // Comparing comes before filtering, so that Filter blends results rather than depths: two
    // passes among four equal weights give 0.5.
    float passed = Passes(Bits(sampler[1], 1, 3), reference, result.f[0]);
    return {{passed, passed, passed, passed}};
}

// Collects the texels around a position, one or four or eight, with the weights for blending them.
// Bit 0 of a corner's index is its side in x, bit 1 in y and bit 2 in z; Filter and Gather depend
// on that order.
Texture::Corners Texture::ReadCorners(const Lookup& lookup, uint32_t level, bool linear) {
    const Int3& size = levels[level].size;
    const bool isVolume = lookup.shape == TextureShape::Volume;
    const bool isCube = lookup.shape == TextureShape::Cube && type == kTypeCube;
    int slice = Floor(lookup.layer + 0.5f);
    Vec3 onFace;
    if (isCube) {
        const int face = FaceOf(lookup.position);
        const Vec3 at = ToFace(face, lookup.position);
        const float length = at[2] != 0 ? at[2] : 1;  // no direction shows the middle of a face
        onFace = {(at[0] / length + 1) / 2, (at[1] / length + 1) / 2};
        // Each cube takes six slices, so layer 1 with face 3 is slice 9.
        slice = std::clamp(slice, 0, size[2] / kFaces - 1) * kFaces + face;
    }
    const Vec3& position = isCube ? onFace : lookup.position;

    Corners corners;
    std::array<std::array<int, 2>, 3> sides = {};
    // For a volume the loop below replaces this slice with a filtered position.
    sides[2][0] = std::clamp(slice, 0, size[2] - 1);
    for (int i = 0; i < (isVolume ? 3 : 2); ++i) {
        const float scale = Bits(sampler[1], 5) ? 1 : size[i];
        // Texel centres lie at halves. With size 8, position 0.5 becomes 4 - 0.5 = 3.5, so texels
        // 3 and 4 get a weight of 0.5 each.
        const float at = position[i] * scale + lookup.offset[i] - (linear ? 0.5f : 0);
        const int first = Floor(at);
        corners.weights[i] = Saturate(at - first);
        const uint32_t wrap = isCube ? uint32_t(kClampToEdge) : Bits(sampler[0], 5 + 3 * i, 3);
        // Only a filter reaches across the edge of a cube's face.
        for (int side : {0, 1})
            sides[i][side] = isCube && linear ? first + side : WrapTexel(wrap, first + side, size[i]);
    }
    corners.count = !linear ? 1 : isVolume ? 8 : 4;
    for (uint32_t i = 0; i < corners.count; ++i) {
        Int3 texel = {sides[0][i % 2], sides[1][i / 2 % 2], sides[2][i / 4]};
        if (isCube && !IsInside(texel, size)) texel = CrossCubeEdge(texel, size[0]);
        corners.texels[i] = Tap(lookup, level, texel[0], texel[1], texel[2]);
    }
    return corners;
}

Texel Texture::Filter(const Lookup& lookup, uint32_t level, bool linear) {
    auto [texels, count, weights] = ReadCorners(lookup, level, linear);
    // Each pass blends neighbours along one axis, x first, and halves the count. Working in place
    // is fine, as result i is written no later than texel 2 * i is read. A single texel skips the
    // loop.
    for (int axis = 0; (count /= 2) != 0; ++axis) {
        for (uint32_t i = 0; i < count; ++i) texels[i] = Mix(texels[2 * i], texels[2 * i + 1], weights[axis]);
    }
    return texels[0];
}

// Anisotropic filters count as linear ones.
Texel Texture::Sample(const Lookup& lookup) {
    if (!codec) return Swizzle(kOpaqueBlack);
    // The limits have eight fraction bits: 384 means level 1.5.
    float least = Bits(sampler[1], 20, 12) / 256.0f, most = Bits(sampler[1], 8, 12) / 256.0f;
    // Limits that cross give the upper one, whereas std::clamp would be undefined for them. Both
    // are at least zero, so the level can't be negative below.
    float lod = std::isnan(lookup.lod) ? least : std::min(std::max(lookup.lod, least), most);
    bool filtered = !codec->IsInteger();
    // The choice between the two filters is made before the level is cut to those that exist.
    // Integers take the nearest texel, since Mix calculates with floats.
    bool linear = filtered && Bits(sampler[0], lod > 0 ? 3 : 1, 2) != 0;
    lod = Bits(sampler[1], 6) ? 0 : std::min(lod, float(levels.size() - 1));

    Texel texel;
    if (filtered && Bits(sampler[0], 0)) {
        auto level = uint32_t(lod);
        texel = Filter(lookup, level, linear);
        // The level was cut to the last one, so a fraction left over means that another level
        // follows.
        if (lod > level) texel = Mix(texel, Filter(lookup, level + 1, linear), lod - level);
    } else {
        // Rounds to the nearest level, with halves going down: 0.5 gives 0 and 0.6 gives 1.
        texel = Filter(lookup, uint32_t(std::ceil(lod + 0.5f)) - 1, linear);
    }
    return Swizzle(texel);
}

Texel Texture::Gather(const Lookup& lookup, uint32_t channel) {
    // The corners come out as (0, 1), (1, 1), (1, 0) and (0, 0), given as sides in x and y.
    constexpr uint32_t kOrder[] = {2, 3, 1, 0};
    Corners corners;
    corners.texels.fill(kOpaqueBlack);
    if (codec) corners = ReadCorners(lookup, 0, true);
    Texel result;
    // The channel is chosen after the swizzle, so it names what the program sees and not what is
    // stored.
    for (uint32_t i = 0; i < 4; ++i) result.u[i] = Swizzle(corners.texels[kOrder[i]]).u[channel % 4];
    return result;
}

// An empty slot has no format and no size: it reads as zeros and takes no stores.
static Codec StorageCodec(const StorageSlot& slot) {
    // The word also holds the width, so an empty slot has no pixel inside it and the format given
    // here serves just to build the codec.
    const uint32_t word = slot.format[0];
    return Codec("storage image", Codec::Unit::Render, word ? Bits(word, 8, 8) : code::kRgba8Unorm,
                 Bits(word, 6, 2), Bits(word, 5));
}

StorageImage::StorageImage(Machine& machine, Stage stage, uint32_t index, bool isBuffer)
    : machine(machine), slot(machine.Storage(stage, index)), codec(StorageCodec(slot)) {
    size = {int(Bits(slot.format[0], 16, 16)), int(Bits(slot.format[1], 0, 16)),
            int(Bits(slot.format[1], 16, 16))};
    // The length of a buffer is split over two fields, the low half first: 0 and 1 make 65536
    // elements.
    if (isBuffer) size = {int(uint32_t(size[0]) | uint32_t(size[1]) << 16), 1, 1};
    Trace("    storage image %u: 0x%llx, pitch %u, format %u, %d x %d x %d", index, Number(slot.Address()),
          slot.layout[1], codec.Code(), size[0], size[1], size[2]);
}

// Finds a pixel and records the access, or returns null outside the image, in which case Read
// decodes zeros and Write does nothing.
uint8_t* StorageImage::At(const Int3& position, Path path, Access access, const PixelBytes* stored) const {
    if (!IsInside(position, size)) return nullptr;
    uint64_t address = slot.Address() + uint64_t(position[2]) * slot.layout[2] +
                       uint64_t(position[1]) * slot.layout[1] + uint64_t(position[0]) * slot.layout[3];
    uint8_t* place = machine.Memory("storage image", address, codec.Bytes()).data();
    // A store that leaves the bytes as they are isn't noted as a hazard. The comparison needs the
    // old bytes, so Write copies its own after this call.
    if (!stored || std::memcmp(place, stored->data(), codec.Bytes()) != 0)
        machine.hazards.Note(path, access, address, codec.Bytes());
    // The count rises even for an unchanged store, and textures drop their kept texels by it.
    machine.stores += access != Access::Read;
    return place;
}

Texel StorageImage::Read(const Int3& position) const {
    PixelBytes pixel = {};
    if (const uint8_t* bytes = At(position, Path::Storage, Access::Read))
        std::memcpy(pixel.data(), bytes, codec.Bytes());
    return codec.Decode(pixel);
}

void StorageImage::Write(const Int3& position, const Texel& texel) const {
    const PixelBytes pixel = codec.Encode(texel);
    if (uint8_t* bytes = At(position, Path::Storage, Access::Write, &pixel))
        std::memcpy(bytes, pixel.data(), codec.Bytes());
}

}  // namespace gpu
