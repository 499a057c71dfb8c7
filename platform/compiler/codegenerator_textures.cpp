// Texture lookups and images.

#include "platform/compiler/codegenerator.h"

namespace tosc {
namespace {

constexpr uint32_t kFaces = 6;

bool IsOneOf(spv::Op op, auto... ops) {
    return ((op == ops) || ...);
}

// The coordinates before the layer.
uint32_t Dimensions(const SpirvType& image) {
    // Cubes take a direction of three components, like volumes. The result is also the index of
    // whatever follows the position, which is the layer or the projective divisor.
    return image.dimension == spv::DimBuffer ? 1 : image.dimension == spv::Dim2D ? 2 : 3;
}

}  // namespace

KestrixSpace CodeGenerator::ImageSpace(const SpirvType& image) {
    return image.dimension == spv::DimBuffer ? KestrixSpace::BufferImage : KestrixSpace::Image;
}

// Widens the coordinates to three registers, whatever the image needs; at most three may be given.
Value CodeGenerator::ImageCoordinates(Id coordinates) {
    Value given = ValueOf(coordinates), all = code.Allocate(3);
    code.Move(all.Part(0, given.count), given);
    return all;
}

// Both queries write three values, and the return keeps only as many as the result type has, so a
// 2D image without layers drops the third.
Value CodeGenerator::TextureSize(In in) {
    const SpirvType& image = TypeOf(in[2]);
    Value size = code.Allocate(3), slot = ValueOf(in[2]);
    if (image.storage) {
        code.Emit({Op::ImageSize, uint16_t(ImageSpace(image)), 3, size.reg, slot.reg});
        // The third value of a cube storage image counts faces, so 12 of them are 2 cubes.
        if (image.dimension == spv::DimCube)
            code.ComputeInto(size[2], Op::UDiv, size[2], code.Constant(kFaces));
    } else {
        // Only the query with a level carries that operand; the other asks for level 0.
        Value level = in.op == spv::OpImageQuerySizeLod ? ValueOf(in[3]) : code.Constant(0);
        code.Emit({Op::TextureSize, 0, 3, size.reg, slot.reg, level.reg});
    }
    return size.Part(0, module.Type(in[0]).words);
}

// The word is an index into the argument block, and a vector fills the words that follow it.
void CodeGenerator::SetArgument(Value arguments, uint32_t word, Value value) {
    code.Move(arguments.Part(word, value.count), value);
}

// Arguments that are never set stay zero.
CodeGenerator::Lookup CodeGenerator::TextureArguments(In in) {
    // Relies on the four projective opcodes being consecutive in SPIR-V.
    bool projects =
        in.op >= spv::OpImageSampleProjImplicitLod && in.op <= spv::OpImageSampleProjDrefExplicitLod;
    bool compares = IsOneOf(in.op, spv::OpImageSampleDrefImplicitLod, spv::OpImageSampleDrefExplicitLod,
                            spv::OpImageSampleProjDrefImplicitLod, spv::OpImageSampleProjDrefExplicitLod,
                            spv::OpImageDrefGather);
    const SpirvType& image = TypeOf(in[2]);
    Lookup lookup{code.Allocate(kKestrixTextureArgumentWords)};
    lookup.mode = (image.dimension == spv::Dim3D ? kKestrixTextureVolume : 0) |
                  (image.dimension == spv::DimCube ? kKestrixTextureCube : 0) |
                  (compares ? kKestrixTextureCompare : 0);

    auto set = [&](uint32_t word, Value value) { SetArgument(lookup.arguments, word, value); };
    Value coordinates = ValueOf(in[3]);
    uint32_t dimensions = Dimensions(image);
    // Position and reference are both divided by the component after the position, for a 2D image
    // coordinates[2]. The layer uses the same component, but SPIR-V does not allow projective
    // lookups on arrayed images.
    auto projected = [&](Value value) {
        return projects ? code.Compute(Op::FDiv, value, coordinates[dimensions]) : value;
    };
    set(KESTRIX_ARGUMENT(slot), ValueOf(in[2]));
    set(KESTRIX_ARGUMENT(position), projected(coordinates.Part(0, dimensions)));
    if (image.arrayed) set(KESTRIX_ARGUMENT(layer), coordinates[dimensions]);

    // Words 0 to 3 are the type, result, image and coordinates. Each take moves on by one, so the
    // calls below must keep the order of SPIR-V: reference or channel, mask, then operands from
    // the lowest mask bit up. With a reference and a level, these are words 4, 5 and 6.
    size_t next = 4;
    auto take = [&] { return ValueOf(in[next++]); };
    if (compares) set(KESTRIX_ARGUMENT(reference), projected(take()));
    if (in.op == spv::OpImageGather) set(KESTRIX_ARGUMENT(sample), take());
    uint32_t given = next < in.size() ? in[next++] : 0;
    // Bias belongs to implicit lookups and level to explicit ones, so the two never meet and can
    // share a word.
    if (given & (spv::ImageOperandsBiasMask | spv::ImageOperandsLodMask)) set(KESTRIX_ARGUMENT(lod), take());
    if (given & spv::ImageOperandsGradMask) {
        lookup.mode |= kKestrixTextureGradients;
        set(KESTRIX_ARGUMENT(gradients[0]), take());
        set(KESTRIX_ARGUMENT(gradients[1]), take());
    }
    if (given & (spv::ImageOperandsConstOffsetMask | spv::ImageOperandsOffsetMask))
        set(KESTRIX_ARGUMENT(offset), take());
    // The block has room for one offset only, so Texture writes these four in turn.
    if (given & spv::ImageOperandsConstOffsetsMask) lookup.cornerOffsets = take();
    if (given & spv::ImageOperandsSampleMask) set(KESTRIX_ARGUMENT(sample), take());
    return lookup;
}

Value CodeGenerator::Texture(In in) {
    bool implicit = IsOneOf(in.op, spv::OpImageSampleImplicitLod, spv::OpImageSampleDrefImplicitLod,
                            spv::OpImageSampleProjImplicitLod, spv::OpImageSampleProjDrefImplicitLod);
    // An implicit level needs the neighbouring invocations of a fragment shader; in other stages
    // such a lookup becomes a plain sample.
    Op op = IsOneOf(in.op, spv::OpImageGather, spv::OpImageDrefGather) ? Op::TextureGather
            : in.op == spv::OpImageFetch                               ? Op::TextureFetch
            : implicit && shader.stage == ToscStage::Fragment          ? Op::SampleInQuad
                                                                       : Op::TextureSample;
    if (op == Op::SampleInQuad) code.header.flags |= kKestrixCodeQuads;

    const Lookup lookup = TextureArguments(in);
    auto emit = [&] {
        Value texel = code.Allocate(4);
        code.Emit({op, lookup.mode, 4, texel.reg, lookup.arguments.reg});
        return texel;
    };
    // No corner offsets means a single lookup. It fetches four channels, of which a comparison,
    // for example, keeps one.
    if (!lookup.cornerOffsets.count) return emit().Part(0, module.Type(in[0]).words);

    // With an offset for each, a gather takes the first corner of four footprints, which is its last channel.
    std::vector<Value> corners;
    for (uint32_t i = 0; i < 4; ++i) {
        // All four gathers share one argument block, so the offset has to be replaced before each
        // is emitted.
        SetArgument(lookup.arguments, KESTRIX_ARGUMENT(offset), lookup.cornerOffsets.Part(2 * i, 2));
        corners.push_back(emit()[3]);
    }
    return code.Join(corners);
}

}  // namespace tosc
