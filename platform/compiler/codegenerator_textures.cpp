// Texture lookups and images.

#include <cstddef>

#include "platform/compiler/codegenerator.h"

namespace tosc {
namespace {

constexpr uint32_t kFaces = 6;
constexpr uint32_t kArgumentWords = sizeof(KestrixTextureArguments) / sizeof(uint32_t);

#define ARGUMENT(field) uint32_t(offsetof(KestrixTextureArguments, field) / sizeof(uint32_t))

// The coordinates before the layer.
uint32_t Dimensions(const SpirvType& image) {
    return image.dimension == spv::DimBuffer ? 1 : image.dimension == spv::Dim2D ? 2 : 3;
}

}  // namespace

KestrixSpace CodeGenerator::ImageSpace(const SpirvType& image) {
    return image.dimension == spv::DimBuffer ? KestrixSpace::BufferImage : KestrixSpace::Image;
}

Value CodeGenerator::ImageCoordinates(Id coordinates) {
    Value given = ValueOf(coordinates), all = code.Allocate(3);
    code.Move(all.Part(0, given.count), given);
    return all;
}

Value CodeGenerator::TextureSize(In in) {
    const SpirvType& image = TypeOf(in[2]);
    Value size = code.Allocate(3), slot = ValueOf(in[2]);
    if (image.storage) {
        code.Emit({Op::ImageSize, uint16_t(ImageSpace(image)), 3, size.reg, slot.reg});
        if (image.dimension == spv::DimCube)
            code.ComputeInto(size[2], Op::UDiv, size[2], code.Constant(kFaces));
    } else {
        Value level = in.op == spv::OpImageQuerySizeLod ? ValueOf(in[3]) : code.Constant(0);
        code.Emit({Op::TextureSize, 0, 3, size.reg, slot.reg, level.reg});
    }
    return size.Part(0, module.Type(in[0]).words);
}

Value CodeGenerator::Texture(In in) {
    auto isOneOf = [&](auto... ops) { return ((in.op == ops) || ...); };
    bool projects =
        in.op >= spv::OpImageSampleProjImplicitLod && in.op <= spv::OpImageSampleProjDrefExplicitLod;
    bool compares = isOneOf(spv::OpImageSampleDrefImplicitLod, spv::OpImageSampleDrefExplicitLod,
                            spv::OpImageSampleProjDrefImplicitLod, spv::OpImageSampleProjDrefExplicitLod,
                            spv::OpImageDrefGather);
    bool implicit = isOneOf(spv::OpImageSampleImplicitLod, spv::OpImageSampleDrefImplicitLod,
                            spv::OpImageSampleProjImplicitLod, spv::OpImageSampleProjDrefImplicitLod);
    Op op = isOneOf(spv::OpImageGather, spv::OpImageDrefGather) ? Op::TextureGather
            : in.op == spv::OpImageFetch                        ? Op::TextureFetch
            : implicit && shader.stage == ToscStage::Fragment   ? Op::SampleInQuad
                                                                : Op::TextureSample;
    if (op == Op::SampleInQuad) code.header.flags |= kKestrixCodeQuads;

    const SpirvType& image = TypeOf(in[2]);
    uint16_t mode = (image.dimension == spv::Dim3D ? kKestrixTextureVolume : 0) |
                    (image.dimension == spv::DimCube ? kKestrixTextureCube : 0) |
                    (compares ? kKestrixTextureCompare : 0);

    // Arguments that are never set stay zero.
    Value arguments = code.Allocate(kArgumentWords);
    auto set = [&](uint32_t word, Value value) { code.Move(arguments.Part(word, value.count), value); };
    Value coordinates = ValueOf(in[3]);
    uint32_t dimensions = Dimensions(image);
    auto projected = [&](Value value) {
        return projects ? code.Compute(Op::FDiv, value, coordinates[dimensions]) : value;
    };
    set(ARGUMENT(slot), ValueOf(in[2]));
    set(ARGUMENT(position), projected(coordinates.Part(0, dimensions)));
    if (image.arrayed) set(ARGUMENT(layer), coordinates[dimensions]);

    size_t next = 4;
    auto take = [&] { return ValueOf(in[next++]); };
    if (compares) set(ARGUMENT(reference), projected(take()));
    if (in.op == spv::OpImageGather) set(ARGUMENT(sample), take());
    uint32_t given = next < in.size() ? in[next++] : 0;
    if (given & (spv::ImageOperandsBiasMask | spv::ImageOperandsLodMask)) set(ARGUMENT(lod), take());
    if (given & spv::ImageOperandsGradMask) {
        mode |= kKestrixTextureGradients;
        set(ARGUMENT(gradients[0]), take());
        set(ARGUMENT(gradients[1]), take());
    }
    if (given & (spv::ImageOperandsConstOffsetMask | spv::ImageOperandsOffsetMask))
        set(ARGUMENT(offset), take());
    Value cornerOffsets = given & spv::ImageOperandsConstOffsetsMask ? take() : Value{};
    if (given & spv::ImageOperandsSampleMask) set(ARGUMENT(sample), take());

    auto lookUp = [&] {
        Value texel = code.Allocate(4);
        code.Emit({op, mode, 4, texel.reg, arguments.reg});
        return texel;
    };
    if (!cornerOffsets.count) return lookUp().Part(0, module.Type(in[0]).words);

    // With an offset for each, a gather takes the first corner of four footprints, which is its last channel.
    std::vector<Value> corners;
    for (uint32_t i = 0; i < 4; ++i) {
        set(ARGUMENT(offset), cornerOffsets.Part(2 * i, 2));
        corners.push_back(lookUp()[3]);
    }
    return code.Join(corners);
}

}  // namespace tosc
