#pragma once

#include <cstdint>

// The registers that the GPU acts on. The driver has the same names in a list of its own: with a shared
// one, a wrong address would cancel out.
namespace gpu::reg {

constexpr uint32_t kCount = 0x10000;

constexpr uint32_t kBankControl = 0x0CC6;
constexpr uint32_t kTessFactorAddress = 0x0D08;
constexpr uint32_t kCacheInvalidate = 0x0E91;  // start, end, whether it is a range or all

// K2D, the 2D engine.
constexpr uint32_t kK2dTexture = 0x2000;  // info, size, address, pitch
constexpr uint32_t kK2dControl = 0x2100;
constexpr uint32_t kK2dFillColor = 0x2101;
constexpr uint32_t kK2dBlendAlpha = 0x2105;  // the second word is a float
constexpr uint32_t kK2dSrcBuffer = 0x2107;   // info, address, pitch
constexpr uint32_t kK2dDstBuffer = 0x2110;
constexpr uint32_t kK2dSrcFlagBuffer = 0x2140;  // address, pitch
constexpr uint32_t kK2dDstFlagBuffer = 0x2143;
constexpr uint32_t kK2dSrcFractions = 0x2183;

// The rasteriser.
constexpr uint32_t kClipControl = 0xE000;
constexpr uint32_t kVsClipCullMasks = 0xE001;
constexpr uint32_t kTesClipCullMasks = 0xE002;
constexpr uint32_t kGsClipCullMasks = 0xE003;
constexpr uint32_t kLayerCount = 0xE004;  // less one
constexpr uint32_t kViewport = 0xE010;    // offset and scale of x, y, z
constexpr uint32_t kRasterControl = 0xE090;
constexpr uint32_t kRasterLayerViewport = 0xE093;
constexpr uint32_t kRasterDepthMode = 0xE094;
constexpr uint32_t kPolygonOffset = 0xE095;  // factor, units
constexpr uint32_t kRasterDepthFormat = 0xE098;
constexpr uint32_t kRasterPassControl = 0xE0A0;
constexpr uint32_t kRasterSamples = 0xE0A2;
constexpr uint32_t kScreenScissor = 0xE0AA;
constexpr uint32_t kViewportScissor = 0xE0CA;
constexpr uint32_t kWindowScissor = 0xE0EA;
constexpr uint32_t kLrzControl = 0xE100;
constexpr uint32_t kLrzBuffer = 0xE101;  // address, pitch, address of what fast clears note

// The render backend.
constexpr uint32_t kRenderControl = 0xE141;
constexpr uint32_t kRenderDstSamples = 0xE143;
constexpr uint32_t kRenderSampleInputs = 0xE145;
constexpr uint32_t kRenderOutputCount = 0xE146;
constexpr uint32_t kRenderComponents = 0xE147;
constexpr uint32_t kTargetStride = 7;
constexpr uint32_t kTargetControl = 0xE150;
constexpr uint32_t kTargetBlend = 0xE151;
constexpr uint32_t kTargetBuffer = 0xE152;  // info, pitch, layer pitch, address
constexpr uint32_t kBlendColor = 0xE1A0;    // for each channel a packed word and a float
constexpr uint32_t kAlphaTest = 0xE1A8;
constexpr uint32_t kBlendControl = 0xE1A9;
constexpr uint32_t kDepthMode = 0xE1B0;
constexpr uint32_t kDepthControl = 0xE1B1;
constexpr uint32_t kDepthBuffer = 0xE1B2;  // format, address, pitch, layer pitch
constexpr uint32_t kStencilControl = 0xE1C0;
constexpr uint32_t kStencilBuffer = 0xE1C1;   // enable, address, pitch, layer pitch
constexpr uint32_t kStencilRefMask = 0xE1C6;  // front, back
constexpr uint32_t kBinOffset = 0xE1D0;
constexpr uint32_t kDepthFlagBuffer = 0xE240;  // address, pitches
constexpr uint32_t kTargetFlagStride = 4;
constexpr uint32_t kTargetFlagBuffer = 0xE243;  // address, pitch, layer pitch

// The resolve engine.
constexpr uint32_t kResolveBufferId = 0xE210;
constexpr uint32_t kResolveScissor = 0xE211;
constexpr uint32_t kResolveBuffer = 0xE213;  // info, address, pitch
constexpr uint32_t kResolveClearValue = 0xE218;
constexpr uint32_t kResolveControl = 0xE21C;
constexpr uint32_t kResolveFlagBuffer = 0xE263;  // address, pitch

// Varyings and stream-out.
constexpr uint32_t kVaryingControl = 0xE280;
constexpr uint32_t kVaryingInterpolation = 0xE282;  // 2 bits a component
constexpr uint32_t kVaryingReplacement = 0xE28A;    // 2 bits a component
constexpr uint32_t kLayerViewportRegisters = 0xE298;
constexpr uint32_t kGsVertexControl = 0xE299;
constexpr uint32_t kVsClipCullLocations = 0xE29A;
constexpr uint32_t kGsClipCullLocations = 0xE29B;
constexpr uint32_t kTesClipCullLocations = 0xE29C;
constexpr uint32_t kVsSystemOutputs = 0xE29D;  // the varying components of position and point size
constexpr uint32_t kGsSystemOutputs = 0xE29E;
constexpr uint32_t kTesSystemOutputs = 0xE29F;
constexpr uint32_t kPrimitiveIdLocation = 0xE2A0;
constexpr uint32_t kStreamOutControl = 0xE2A1;
constexpr uint32_t kStreamOutOverride = 0xE2A2;
constexpr uint32_t kStreamOutMapIndex = 0xE2A3;
constexpr uint32_t kStreamOutMap = 0xE2A4;
constexpr uint32_t kStreamOutStride = 7;
constexpr uint32_t kStreamOutBuffer = 0xE2A7;
constexpr uint32_t kStreamOutEnd = 0xE2A9;
constexpr uint32_t kStreamOutVertexSize = 0xE2AA;
constexpr uint32_t kStreamOutOffset = 0xE2AB;
constexpr uint32_t kStreamOutFilledSizeAddress = 0xE2AC;

// Primitives and vertex fetch.
constexpr uint32_t kPrimitiveControl = 0xE384;
constexpr uint32_t kPrimitiveLayerViewport = 0xE38D;
constexpr uint32_t kGsPrimitiveControl = 0xE38E;
constexpr uint32_t kTessControl = 0xE38F;
constexpr uint32_t kVertexFetchCount = 0xE400;
constexpr uint32_t kVertexSystemValues = 0xE401;  // registers: vertex, instance and primitive id
constexpr uint32_t kTcsSystemValues = 0xE402;     // invocation and patch number
constexpr uint32_t kTesSystemValues = 0xE403;     // primitive id, patch number, coordinates
constexpr uint32_t kGsSystemValues = 0xE404;      // invocation number
constexpr uint32_t kIndexOffset = 0xE408;
constexpr uint32_t kInstanceOffset = 0xE409;
constexpr uint32_t kVertexFetch = 0xE40A;   // address, size, stride
constexpr uint32_t kVertexDecode = 0xE48A;  // instruction, step rate
constexpr uint32_t kVertexDestination = 0xE4CA;

// Shaders.
constexpr uint32_t kFragmentStage = 0xE585;
constexpr uint32_t kVsOutputCount = 0xE592;
constexpr uint32_t kVsOutputRegisters = 0xE593;  // 16 bits an output
constexpr uint32_t kVsOutputLocations = 0xE5A3;  // 8 bits an output
constexpr uint32_t kVertexCode = 0xE5AC;
constexpr uint32_t kFragmentConfig = 0xE5C0;
constexpr uint32_t kFragmentCode = 0xE5C3;
constexpr uint32_t kFsOutputControl = 0xE5CA;
constexpr uint32_t kFsOutputRegisters = 0xE5CB;
constexpr uint32_t kComputeCode = 0xE5F3;
constexpr uint32_t kTcsCode = 0xE603;
constexpr uint32_t kTesOutputCount = 0xE612;
constexpr uint32_t kTesOutputRegisters = 0xE613;
constexpr uint32_t kTesOutputLocations = 0xE623;
constexpr uint32_t kTesCode = 0xE62C;
constexpr uint32_t kGsOutputCount = 0xE642;
constexpr uint32_t kGsOutputRegisters = 0xE643;
constexpr uint32_t kGsOutputLocations = 0xE653;
constexpr uint32_t kGsCode = 0xE65C;
constexpr uint32_t kBorderColorAddress = 0xE706;
constexpr uint32_t kCsBorderColorAddress = 0xE762;
constexpr uint32_t kFsRotation = 0xE764;
constexpr uint32_t kFsSystemInputs = 0xE786;      // registers: face, sample id, coverage, sample position
constexpr uint32_t kFragmentCoordinate = 0xE788;  // registers: x and y in byte 2, z and w in byte 3
constexpr uint32_t kCacheConfig =
    0xE78B;                            // for each stage: vertex, fragment, tessellation, geometry, compute
constexpr uint32_t kPreload = 0xE791;  // for each stage, in the order of kCacheConfig
constexpr uint32_t kCsLocalSize = 0xE7B0;
constexpr uint32_t kCsSystemValues = 0xE7B7;  // registers: local id in byte 0, group id in byte 3

}  // namespace gpu::reg
