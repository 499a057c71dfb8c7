#pragma once

#include "pelk/packet/pelkfields.h"

// The fields of the registers that only draws and dispatches write; pelkfields.h has the others. A namespace
// is named after its register, or after the family that shares the layout.

constexpr u32 kPelkNoRegister = 0xFC;  // where a field names a shader register
constexpr u32 kPelkNoLocation = 0xFF;  // where it names a varying component
constexpr u32 PelkRegisterIf(bool used, u32 reg) {
    return used ? reg : kPelkNoRegister;
}

// ---- Rasterizer

namespace PelkClipControl {
constexpr Pm4Field kNoClipping{0}, kBit7{7};
}
namespace PelkGuardBand {
constexpr Pm4Field kHorizontal{0, 9}, kVertical{10, 9};
}
namespace PelkRasterControl {
constexpr Pm4Field kCullFront{0}, kCullBack{1}, kFrontIsClockwise{2};
constexpr Pm4Field kLineHalfWidth{3, 8};  // quarters of a pixel
constexpr Pm4Field kPolygonOffset{11}, kMultisampledLines{13};
}  // namespace PelkRasterControl
namespace PelkRasterPassControl {
constexpr Pm4Field kPass{0, 3};  // 1 in the visibility pass
constexpr Pm4Field kSinglePrimitive{6, 2};
constexpr Pm4Field kRotation{13, 2};  // quarter turns
constexpr Pm4Field kOcclusionOnly{15};
}  // namespace PelkRasterPassControl
namespace PelkRasterBinControl {
constexpr Pm4Field kSuperTileSize{2, 3};
}
// The registers ...Samples and ...DstSamples.
namespace PelkSamples {
constexpr Pm4Field kLog2{0, 4};
}
namespace PelkDstSamples {
constexpr Pm4Field kLog2{0, 2}, kDisabled{2};
}
namespace PelkLrzControl {
constexpr Pm4Field kTest{0}, kWrite{1}, kGreater{2}, kFastClear{3};
}

// ---- Render backend

namespace PelkFragmentInputs {
constexpr Pm4Field kCenter{0}, kCentroid{1}, kSample{2};
constexpr Pm4Field kLinearCenter{3}, kLinearCentroid{4}, kLinearSample{5};
constexpr Pm4Field kCoordinates{6, 4};  // x, y, z, w
}  // namespace PelkFragmentInputs
namespace PelkFragmentSampleInputs {
constexpr Pm4Field kSampleMask{0}, kFace{1}, kSampleId{2}, kCoordinateMode{3, 2}, kSamplePosition{5};
constexpr u32 kCoordinateAtSample = 3;
}  // namespace PelkFragmentSampleInputs
namespace PelkFsBlendControl {
constexpr Pm4Field kBlends{0, 8}, kIndependent{8}, kAlphaToCoverage{10};
}
namespace PelkRenderOutputCount {
constexpr Pm4Field kTargetCount{0, 4}, kDepth{5}, kSampleMask{6};
}
// When depth is tested, in DepthMode and RasterDepthMode.
enum class PelkZMode : u32 { Early, Late, EarlyAndLate, LateConservative };
namespace PelkDepthMode {
constexpr Pm4Field kMode{0, 2};
}

// ---- Varyings and primitives

namespace PelkVaryingControl {
constexpr Pm4Field kSize{0, 8};  // components of a vertex
constexpr Pm4Field kRotation{8, 2}, kSideways{10}, kInterpolates{11};
}  // namespace PelkVaryingControl
// The two bits of a component in PelkReg::VaryingReplacement.
enum class PelkVaryingReplacement : u32 { None, PointS, PointT, PointTFlipped };
namespace PelkClipCullMasks {
constexpr Pm4Field kClip{0, 8}, kCull{8, 8};
}
namespace PelkClipCullLocations {
constexpr Pm4Field kEnable{0, 8}, kSlot0{8, 8}, kSlot1{16, 8};
}
namespace PelkSystemOutputs {
constexpr Pm4Field kPosition{0, 8}, kPointSize{8, 8};
}
namespace PelkLayerViewport {
constexpr Pm4Field kLayer{0}, kViewport{1};
}
namespace PelkLayerViewportRegisters {
constexpr Pm4Field kLayer{0, 8}, kViewport{8, 8};
}
namespace PelkGsVertexControl {
constexpr Pm4Field kLastVertex{0, 10}, kBits11To18{11, 8};
}
namespace PelkPrimitiveControl {
constexpr Pm4Field kVaryingSize{0, 8}, kRestart{8}, kPrimitiveId{9};
}
namespace PelkPointSizeControl {
constexpr Pm4Field kPointSize{11};
}
namespace PelkGsPrimitiveControl {
constexpr Pm4Field kLastVertex{0, 10}, kLastInvocation{11, 5}, kDiscard{19}, kPrimitive{23, 2}, kBit25{25};
}
namespace PelkTessControl {
constexpr Pm4Field kOutputVertices{0, 6}, kSpacing{21, 2}, kPrimitive{23, 2};
}
namespace PelkStreamOutControl {
constexpr u32 kBitsPerBuffer = 3;  // of which the lowest enables it
constexpr Pm4Field kEnable{15};
}  // namespace PelkStreamOutControl
// One component in PelkReg::StreamOutMap, which takes them in pairs.
namespace PelkStreamOutMap {
constexpr Pm4Field kBuffer{0, 2}, kOffset{2, 9}, kEnable{11};
constexpr u32 kComponentBits = 12;
constexpr u32 kRestart = 0x10000;  // for StreamOutMapIndex
}  // namespace PelkStreamOutMap
// The five words of PelkReg::VertexSystemValues.
namespace PelkVertexSystemValues {
constexpr Pm4Field kVertexId{0, 8}, kInstanceId{8, 8}, kPrimitiveId{16, 8};                           // 0
constexpr Pm4Field kTcsInvocationId{0, 8}, kTcsPatchId{8, 8};                                         // 1
constexpr Pm4Field kTesPrimitiveId{0, 8}, kTesPatchId{8, 8}, kTessCoordX{16, 8}, kTessCoordY{24, 8};  // 2
constexpr Pm4Field kGsInvocationId{0, 8};                                                             // 3
constexpr Pm4Field kPrimitiveIdToFs{0};                                                               // 4
}  // namespace PelkVertexSystemValues

// ---- Shaders

// The registers ...Config of all stages.
namespace PelkStageConfig {
constexpr Pm4Field kBit0{0}, kShortCode{1}, kFitsCache{2}, kWideWaves{3};
constexpr Pm4Field kHalfRegisters{4, 6}, kFullRegisters{10, 6}, kCompilerValue{24, 7}, kMergedRegisters{31};
constexpr Pm4Field kLocalMemory{16, 8};  // tessellation control and geometry, in units of 256 words
constexpr Pm4Field kFsInterpolates{16}, kFsDerivatives{17}, kFsBit18{18}, kFsImplicitLod{20};
constexpr Pm4Field kCsBarrier{16};
}  // namespace PelkStageConfig
namespace PelkStageInstructions {
constexpr Pm4Field kBurst{0, 5};  // in the low word of the address: units fetched at once, less one
}
namespace PelkStageCaches {
constexpr Pm4Field kEnable{0}, kConstantOffset{1, 7}, kInstructionOffset{8, 7};
}
namespace PelkStagePreload {
constexpr Pm4Field kUsesUavs{0}, kLength{1, 8};  // 128 bytes a unit
}
namespace PelkOutputCount {
constexpr Pm4Field kEntries{0, 6}, kGsMiscFlagsReg{6, 8};
}
// An entry of ...OutputRegisters, which have two in a word.
namespace PelkOutputReg {
constexpr Pm4Field kRegister{0, 8}, kComponents{8, 4};
}
namespace PelkShaderControl {
constexpr Pm4Field kGraphics{4}, kBit9{9};
}
namespace PelkFsOutputControl {
constexpr Pm4Field kTargetCount{0, 4}, kDepthReg{5, 8}, kSampleMaskReg{13, 8};
}
namespace PelkFsSetup {
constexpr Pm4Field kEntries{0, 3}, kFlags{3, 2};
}
// The three words of PelkReg::FsSystemInputs. The barycentric coordinates have a byte each from the second
// word on, in the order of VoskBarycentric.
namespace PelkFsSystemInputs {
constexpr Pm4Field kFace{0, 8}, kSampleId{8, 8}, kSampleMask{16, 8}, kSamplePosition{24, 8};  // 0
constexpr Pm4Field kCoordXY{16, 8}, kCoordZW{24, 8};                                          // 2
constexpr Pm4Field Barycentric(u32 kind) {
    return {8 * (kind % 4), 8};
}
}  // namespace PelkFsSystemInputs
namespace PelkWaveControl {
constexpr Pm4Field kFsWide{0}, kCsSingleSet{1}, kCsWide{2}, kBit7{7}, kBit11{11};
}
namespace PelkShaderStateUpdate {
constexpr u32 kGraphics = 0xFFFFF, kCompute = 0x1F00000, kPipeline = 1u << 25;
}
// The first and the last word of ...PrivateMemory; the address lies between them.
namespace PelkPrivateMemoryRegs {
constexpr Pm4Field kFiberSize{0, 8};  // 512 bytes a unit
constexpr Pm4Field kStackOffset{8, 16}, kStackSize{24, 8};
constexpr Pm4Field kSlotPages{0, 15}, kPerWave{31};
}  // namespace PelkPrivateMemoryRegs
namespace PelkCsLocalSize {
constexpr Pm4Field kDimensions{0, 2}, kLastX{2, 10}, kLastY{12, 10}, kLastZ{22, 10};
}
namespace PelkCsSystemValues {
constexpr Pm4Field kInvocationId{0, 8}, kInvocationIndex{8, 8}, kUnused{16, 8}, kWorkGroupId{24, 8};  // 0
constexpr Pm4Field kTiledGroups{0}, kLastSharedGroup{1, 4};                                           // 1
}  // namespace PelkCsSystemValues
namespace PelkCsSharedMemory {
constexpr Pm4Field kLastGroup{0, 4}, kLastKilobyte{4, 5};
}

// ---- Packets

// The first word of the draw packets.
namespace PelkDrawInitiator {
constexpr Pm4Field kPrimitive{0, 6}, kAutoIndex{7}, kUseVisibility{8}, kIndexSizeLog2{10, 2};
constexpr Pm4Field kTessDomain{20, 2}, kStages{22, 3};
}  // namespace PelkDrawInitiator

// Where Pm4Op::LoadState loads to.
enum class PelkStateBlock : u32 {
    VsTextures,
    TcsTextures,
    TesTextures,
    GsTextures,
    FsTextures,
    CsTextures,
    ConstantBuffers,
    CsConstantBuffers,
    VsShader,
    TcsShader,
    TesShader,
    GsShader,
    FsShader,
    CsShader,
    Uavs,
    CsUavs,
};
