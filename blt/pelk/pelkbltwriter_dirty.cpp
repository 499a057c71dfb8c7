// Which bit of a BltDirtyState stands for which state. The context knows the same numbers.

#include <algorithm>

#include "blt/pelk/pelkbltshader.h"
#include "blt/pelk/pelkbltwriter.h"

namespace {

using namespace PelkReg;

struct DirtyBit {
    u32 reg;  // the first of a write
    u32 bit;
};

// The registers of the K2D engine have none, as draws don't use them.
constexpr DirtyBit kDirtyBits[] = {
    {BankControl, 196},
    {CacheControl, 197},
    {FramebufferSize, 207},
    {StaticD02, 204},
    {StaticE04, 209},
    {StaticE06, 193},
    {StaticE42, 201},
    {StaticE60, 208},
    {StaticEC2, 199},
    {StaticF02, 195},
    {ClipControl, 0},
    {VsClipCullMasks, 1},
    {TesClipCullMasks, 2},
    {GsClipCullMasks, 3},
    {RasterFragmentInputs, 5},
    {RasterControl, 11},
    {RasterLayerViewport, 13},
    {RasterDepthMode, 14},
    {RasterDepthFormat, 16},
    {RasterPassControl, 19},
    {RasterSamples, 21},
    {RasterDstSamples, 22},
    {ScreenScissor, 24},
    {ViewportScissor, 25},
    {WindowScissor, 26},
    {LrzControl, 9},
    {BinSize, 61},
    {RenderControl, 62},
    {RenderSamples, 63},
    {RenderDstSamples, 64},
    {RenderFragmentInputs, 65},
    {RenderFragmentInputs + 1, 66},
    {RenderOutputCount, 67},
    {RenderComponents, 68},
    {TargetControl, 69},
    {TargetBlend, 69},
    {TargetBuffer, 76},
    {BlendColor, 77},
    {AlphaTest, 78},
    {BlendControl, 79},
    {DepthMode, 80},
    {DepthControl, 81},
    {DepthBuffer, 82},
    {StencilControl, 83},
    {StencilBuffer, 84},
    {StencilRefMask, 85},
    {ResolveBufferId, 70},
    {ResolveScissor, 71},
    {ResolveBuffer, 72},
    {ResolveControl, 75},
    {DepthFlagBuffer, 90},
    {TargetFlagBuffer, 91},
    {ResolveFlagBuffer, 73},
    {VaryingControl, 160},
    {VaryingInterpolation, 161},
    {VaryingReplacement, 162},
    {StaticE292, 163},
    {VaryingsUnread, 164},
    {LayerViewportRegisters, 165},
    {VsClipCullLocations, 167},
    {GsClipCullLocations, 168},
    {TesClipCullLocations, 169},
    {VsSystemOutputs, 170},
    {PrimitiveIdLocation, 173},
    {StreamOutControl, 174},
    {PrimitiveControl, 48},
    {VsPointSizeControl, 49},
    {StaticE388, 52},
    {VsClipCullEnable, 53},
    {GsClipCullEnable, 54},
    {TesClipCullEnable, 55},
    {PrimitiveLayerViewport, 57},
    {GsPrimitiveControl, 58},
    {VertexFetchCount, 148},
    {VertexSystemValues, 149},  // and the next four, which are written with it
    {VertexSystemValues, 150},
    {VertexSystemValues, 151},
    {VertexSystemValues, 152},
    {VertexSystemValues, 153},
    {ShaderControl, 92},
    {StageCacheConfig2, 93},
    {CsCacheConfig2, 94},
    {VsConfig, 95},  // with the vertex shader's outputs and instruction address
    {FsConfig, 98},
    {FsInstructions, 99},
    {FsBlendControl, 102},
    {FsOutputControl, 103},
    {FsOutputRegisters, 104},
    {FsOutputFormats, 105},
    {FsSetup, 106},
    {TextureCounts, 125},
    {TextureCounts + 1, 126},
    {TextureCounts + 2, 127},
    {TextureCounts + 3, 128},
    {TextureSamples, 131},
    {TextureDstSamples, 132},
    {FsTextureCount, 129},
    {CsTextureCount, 130},
    {FsRotation, 133},
    {WaveControl, 27},
    {PrimitiveThreshold, 28},
    {FsSystemInputs, 29},
    {StaticE789, 30},
    {StageCacheConfig1, 31},
    {CsCacheConfig1, 32},
    {VsPreload, 33},
    {FsPreload, 34},
};
static_assert(std::ranges::is_sorted(kDirtyBits, {}, &DirtyBit::reg));

// Of what load-state packets write, by their type; storage images have none.
struct LoadedBits {
    PelkStateBlock block;
    u32 bits[2];
};
constexpr LoadedBits kLoadedBits[] = {
    {PelkStateBlock::FsTextures, {138, 144}},
    {PelkStateBlock::VsShader, {39, 40}},
    {PelkStateBlock::FsShader, {41, 42}},
};

}  // namespace

// The registers of all colour targets share the bits of the first, which every blit writes before the others.
void PelkBltWriter::MarkRegDirty(u32 reg) {
    if (out.IsCounting()) return;
    for (const DirtyBit& dirty : std::ranges::equal_range(kDirtyBits, reg, {}, &DirtyBit::reg)) {
        MarkDirty(dirty.bit);
    }
}

void PelkBltWriter::BeginLoadState(const PelkStateRange& range, u32 words) {
    for (const LoadedBits& loaded : kLoadedBits) {
        if (loaded.block == range.block) MarkDirty(loaded.bits[range.type]);
    }
    const u32 control[] = {range.Word(PelkLoadState::kInline), range.type, 0};
    out.Words(Pm4Packet(Pm4Op::LoadState, Pm4Writer::SizeOf(control) + words), control);
}

void PelkBltWriter::LoadProgram(const PelkBltShaderPgm& program) {
    out.Words(program.Commands());
    Regs(FsConfig, program.FragmentControl());
    if (out.IsCounting()) return;
    for (u32 i = 0; i < BltDirtyState::kWords; ++i) dirtyState->words[i] |= program.DirtyState().words[i];
}
