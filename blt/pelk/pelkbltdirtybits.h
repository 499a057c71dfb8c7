#pragma once

#include <algorithm>
#include <initializer_list>

#include "blt/bltrequests.h"
#include "pelk/packet/pelkregisters.h"

// Which bit of a BltDirtyState stands for which state: blits set them, and the context asks for them.
namespace PelkBltDirty {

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
    {RenderSampleInputs, 66},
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

// What load-state packets write; storage images have no bit.
constexpr u32 kVsInstructions = 39, kVsConstants = 40, kFsInstructions = 41, kFsConstants = 42;
constexpr u32 kFsSamplers = 138, kFsTextures = 144;

// The bits of these registers, and those of loaded state.
consteval BltDirtyState Of(std::initializer_list<u32> registers, std::initializer_list<u32> loaded = {}) {
    BltDirtyState state;
    for (const DirtyBit& dirty : kDirtyBits) {
        if (std::ranges::count(registers, dirty.reg)) state.Set(dirty.bit);
    }
    for (u32 bit : loaded) state.Set(bit);
    return state;
}

}  // namespace PelkBltDirty
