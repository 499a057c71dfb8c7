// PLACEHOLDERS. The programs have their real sizes, inputs and outputs, but no instructions: their code is a
// tag and a number, by which the stand-in for the GPU knows what to do. A real GPU needs compiled code in
// this file.

#include "blt/pelk/pelkbltshaderdata.h"

#include <kestrixblitcode.h>

#include <array>

#include "pelk/packet/pelkdrawfields.h"

namespace {

using enum PelkBltShaderProgram;

// Words beyond those given are zero. Each combination of arguments is one static array, so the
// spans that refer to it stay valid. kWords<64> is 16 zero words, or four vectors.
template <u32 bytes, u32... firstWords>
constexpr std::array<u32, bytes / sizeof(u32)> kWords = {firstWords...};

constexpr u32 kConstantBase = 0, kConstantLength = 252;

// The position, then one or two pairs of texture coordinates.
constexpr BltVsData::Output kVertexOutputs[] = {{0, 0, 0xF, 4}, {4, 1, 0x3, 2}, {8, 2, 0x3, 2}};
// Both varyings read two components, which matches the two that each pair of coordinates has in
// kVertexOutputs.
constexpr BltPsData::Varying kVaryings[] = {{0, 0x3, 0}, {1, 0x3, 0}};
constexpr BltPsData::Output kColorOutput[] = {{false, 0, 0, 0xF}};

template <u32 codeBytes>
constexpr BltVsData VertexShader(u32 outputs, BltShaderConstants constants = {}) {
    // Members left out are zero. So positionLocation is 0, the location of the first output, and
    // the vertex ID arrives in register 0. `outputs` takes entries from the front: 1 is the
    // position alone and 3 adds both pairs of coordinates.
    return {
        .fullRegisters = outputs + 1,
        .constantBase = kConstantBase,
        .constantLength = kConstantLength,
        .instructions = kWords<codeBytes, kKestrixBlitVertexTag, kConstantBase>,
        .outputs = std::span(kVertexOutputs, outputs),
        .constants = constants,
    };
}

constexpr BltVsData kFillVs = VertexShader<128>(1);
constexpr BltVsData kSharedVs = VertexShader<128>(2);
constexpr BltVsData kTwoSlicesVs = VertexShader<128>(2);
constexpr BltVsData kClearTypeVs = VertexShader<128>(3);
constexpr BltVsData kLensVs = VertexShader<512>(2);
// Its own four vectors take 72 to 75, which changes where the fragment shader's constants begin in
// the cache.
constexpr BltVsData kUnpremultiplyBlendVs = VertexShader<128>(3, {kWords<64>, 72});

template <PelkBltShaderProgram program, u32 codeBytes>
constexpr PelkBltShaderData Program(const BltVsData& vs, u32 varyings, u32 outputs,
                                    BltShaderConstants constants = {}) {
    // With varyings the mask is 1, so the only system input is the first barycentric pair, in
    // register 0 because the register list is left out. Without varyings nothing is interpolated.
    return {&vs,
            {
                .fullRegisters = 2,
                .systemInputMask = varyings ? 1u : 0u,
                .depthRegister = kPelkNoRegister,
                .sampleMaskRegister = kPelkNoRegister,
                .constantVector = kKestrixBlitConstantVector,
                .instructions = kWords<codeBytes, kKestrixBlitFragmentTag, u32(program)>,
                .varyings = std::span(kVaryings, varyings),
                .outputs = std::span(kColorOutput, outputs),
                .constants = constants,
            }};
}

// Has to follow the order of the enum, since the entries are found by index. The template argument
// only goes into the code words and doesn't place the entry.
constexpr PelkBltShaderData kPrograms[] = {
    Program<Fill, 128>(kFillVs, 0, 1),
    Program<Copy, 128>(kSharedVs, 1, 1),
    Program<CopyToSr8, 256>(kSharedVs, 1, 1),
    Program<CopySint, 128>(kSharedVs, 1, 1),
    Program<CopyUint, 128>(kSharedVs, 1, 1),
    Program<CopyTwoSlices, 128>(kTwoSlicesVs, 1, 1),
    Program<ResolveDepth, 512>(kSharedVs, 1, 1),
    Program<ResolveSint, 384>(kSharedVs, 1, 1),
    Program<ResolveUint, 384>(kSharedVs, 1, 1),
    Program<ColorKey, 384>(kSharedVs, 1, 1),
    Program<GdiAlphaBlend, 128>(kSharedVs, 1, 1),
    Program<RgbToYuv, 128>(kSharedVs, 1, 1),
    Program<FullRangeYuvToRgb, 128>(kSharedVs, 1, 1),
    Program<NarrowRangeYuvToRgb, 256>(kSharedVs, 1, 1, {kWords<64>, 12}),
    Program<ClearTypeWithGamma, 512>(kClearTypeVs, 2, 1),
    Program<ClearType, 256>(kClearTypeVs, 2, 1),
    Program<CopySamples, 128>(kSharedVs, 1, 1),
    Program<LensCorrection, 256>(kLensVs, 1, 1),
    Program<Unpremultiply, 1024>(kSharedVs, 1, 1, {kWords<64>, 20}),
    Program<UnpremultiplyBlend, 3584>(kUnpremultiplyBlendVs, 2, 1, {kWords<128>, 20}),
    Program<CopySamplesToSr8, 256>(kSharedVs, 1, 1),
    Program<ReadBuffer, 256>(kSharedVs, 1, 1),
    Program<ReadStencilBuffer, 256>(kSharedVs, 1, 1),
    Program<WriteBuffer, 256>(kSharedVs, 2, 0),
    Program<WriteUintBuffer, 256>(kSharedVs, 2, 0),
    Program<WriteSintBuffer, 256>(kSharedVs, 2, 0),
    Program<WriteDepthStencilBuffer, 512>(kSharedVs, 2, 0),
};
// Catches a missing or surplus entry, but not two that have changed places.
static_assert(std::size(kPrograms) == u32(Count));

}  // namespace

// There is no range check here; `program` has to be below Count, which GetShaderProgram tests
// before it builds a program.
const PelkBltShaderData& PelkBltShaderDataOf(PelkBltShaderProgram program) {
    return kPrograms[u32(program)];
}
