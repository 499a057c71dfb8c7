#pragma once

#include "pelk/packet/pelkpm4.h"

// The fields of the registers and descriptors that both draws and blits write. A namespace has the name of
// its register in pelkregisters.h.

// Pitches and layer pitches of buffers count units of 64 bytes, and their addresses are multiples of that.
constexpr u32 kPelkPitchUnit = 64;

// Registers count the highest bit of an address that selects a memory bank from this one.
constexpr u32 kPelkLowestBankBit = 13;

enum class PelkTileMode : u32 { Linear = 0, Gmem = 2, MacroTiled = 3 };

// Corners of scissor rectangles, both inclusive.
namespace PelkCorner {
constexpr Pm4Field kX{0, 14}, kY{16, 14};
constexpr u32 Of(i32 x, i32 y) {
    return kX(x) | kY(y);
}
}  // namespace PelkCorner

namespace PelkFramebufferSize {
constexpr Pm4Field kWidth{0, 16}, kHeight{16, 16};
}

namespace PelkBinSize {
constexpr Pm4Field kWidth{0, 6}, kHeight{8, 7}, kDirect{17};
constexpr u32 Of(u32 width, u32 height) {
    return kWidth(width / 32) | kHeight(height / 16);
}
}  // namespace PelkBinSize

// The bins of a visibility pipe: the first one in the whole grid, and how many.
namespace PelkVisibilityPipe {
constexpr Pm4Field kX{0, 10}, kY{10, 10}, kWidthLow{20, 4}, kHeight{24, 6}, kWidthHigh{30, 2};
}

// The first word of Pm4Op::SetBinData, and that of Pm4Op::TestBinVisible.
namespace PelkBinData {
constexpr Pm4Field kBinCount{16, 6}, kBinIndex{22, 5};
constexpr Pm4Field kTestedBit{20, 5};
}  // namespace PelkBinData

// Where the CCU lies in GMEM.
namespace PelkCacheControl {
constexpr Pm4Field kDepthShrink{6, 2}, kDepthOffset{8, 11}, kColorShrink{19, 2},
    kColorOffset{21, 11};  // offsets in KiB
}

namespace PelkRenderControl {
constexpr Pm4Field kPass{0, 3};  // 1 in the visibility pass
constexpr Pm4Field kOcclusionOnly{6}, kDepthOnly{7};
// The order in which pixels are visited; RasterPassControl has the same fields.
constexpr Pm4Field kLinearTraversal{8}, kRightToLeft{9}, kBottomToTop{10};
// FENK compression with its two options: of the depth buffer, and a bit a colour target.
constexpr Pm4Field kDepthFenkA{14}, kDepthFenkB{15}, kColorFenkA{16, 8}, kColorFenkB{24, 8};
}  // namespace PelkRenderControl

namespace PelkTargetControl {
constexpr Pm4Field kBlendColor{0}, kBlendAlpha{1}, kRopEnable{2}, kRop{3, 4}, kWriteMask{7, 4};
}

namespace PelkTargetBlend {
constexpr Pm4Field kSrcColor{0, 5}, kColorOp{5, 3}, kDstColor{8, 5};
constexpr Pm4Field kSrcAlpha{16, 5}, kAlphaOp{21, 3}, kDstAlpha{24, 5};
}  // namespace PelkTargetBlend

namespace PelkTargetBuffer {
constexpr Pm4Field kFormat{0, 8}, kTileMode{8, 2}, kDither{11}, kPlain{12}, kSwap{13, 2}, kSrgb{15};
constexpr Pm4Field kPitch{0, 16}, kLayerPitch{0, 29};
constexpr Pm4Field kFlagPitch{0, 12}, kFlagLayerPitch{0, 21};
}  // namespace PelkTargetBuffer

// The first of the two words of a channel; the second is the float.
namespace PelkBlendColor {
constexpr Pm4Field kUnorm{0, 8}, kSnorm{8, 8}, kHalf{16, 16};
}

namespace PelkAlphaTest {
constexpr Pm4Field kReference{0, 8}, kEnable{8}, kFunction{9, 3};
}

namespace PelkBlendControl {
constexpr Pm4Field kReadsDestination{0, 8}, kIndependent{8}, kAlphaToCoverage{10}, kSampleMask{16, 16};
}

enum class PelkCompare : u32 { Never, Less, Equal, LessOrEqual, Greater, NotEqual, GreaterOrEqual, Always };

namespace PelkDepthControl {
constexpr Pm4Field kTest{0}, kWrite{1}, kFunction{2, 3}, kRead{6};
}

enum class PelkDepthFormat : u32 { None = 0, D16 = 1, D24S8 = 2, D32 = 4 };

namespace PelkDepthBuffer {
constexpr Pm4Field kPitch{0, 14}, kLayerPitch{0, 28};
constexpr Pm4Field kFlagPitch{0, 11}, kFlagLayerPitch{11, 20};
}  // namespace PelkDepthBuffer

namespace PelkStencilControl {
constexpr Pm4Field kEnable{0}, kRead{2}, kFunction{8, 3}, kFailOp{11, 3}, kPassOp{14, 3}, kDepthFailOp{17, 3};
// The back face has the four fields of the front face, that much further up.
constexpr Pm4Field kTwoSided{1};
constexpr u32 kBackShift = 12;
constexpr u32 kReplaceOp = 2;
}  // namespace PelkStencilControl

namespace PelkStencilBuffer {
constexpr Pm4Field kSeparate{0};
constexpr Pm4Field kPitch{0, 12}, kLayerPitch{0, 24};
}  // namespace PelkStencilBuffer

namespace PelkStencilRefMask {
constexpr Pm4Field kReference{0, 8}, kReadMask{8, 8}, kWriteMask{16, 8};
}

namespace PelkResolveBuffer {
constexpr Pm4Field kTileMode{0, 2}, kInMemory{2}, kFenk{3};
constexpr Pm4Field kPitch{0, 15}, kLayerPitch{0, 29};
constexpr Pm4Field kFlagPitch{0, 12}, kFlagLayerPitch{0, 20};
}  // namespace PelkResolveBuffer

namespace PelkResolveControl {
constexpr Pm4Field kClearAfterwards{0}, kClearOnly{1}, kAverageSamples{2}, kClearedChannels{4, 4};
}

namespace PelkFsOutputRegisters {
constexpr Pm4Field kRegister{0, 8}, kHalf{8};
}

namespace PelkFsOutputFormats {
constexpr Pm4Field kFormat{0, 8}, kSint{8}, kUint{9}, kSrgb{10};
}

// The first word of Pm4Op::LoadState. The second is the type, or holds it in the low bits of an address.
namespace PelkLoadState {
constexpr Pm4Field kOffset{0, 16}, kSource{16, 2}, kBlock{18, 4}, kUnits{22, 10};
constexpr u32 kInline = 0, kFromMemory = 2;            // the sources
constexpr u32 kSamplers = 0, kTextures = 1;            // the types of a texture block
constexpr u32 kInstructions = 0, kConstants = 1;       // of a shader block
constexpr u32 kBufferSizes = 1, kBufferAddresses = 2;  // of a constant-buffer block
constexpr u32 kUavLayouts = 0, kUavFormats = 1, kUavAddresses = 2;
}  // namespace PelkLoadState

// By the words of PelkRegTpTexMemObjDesc.
namespace PelkTextureDesc {
constexpr Pm4Field kTileMode{0, 2}, kSrgb{2}, kSwizzle{4, 12}, kSamples{20, 2}, kFormat{22, 8}, kSwap{30, 2};
constexpr u32 kIdentitySwizzle = kSwizzle(0 | 1 << 3 | 2 << 6 | 3 << 9);
constexpr Pm4Field kLastLevel{16, 4};  // counted from the first
constexpr u32 kMultiPlane = 1u << 16 | 1u << 18;
constexpr Pm4Field kWidth{0, 15}, kHeight{15, 15};
constexpr Pm4Field kFetchSize{0, 4}, kBelowPitch{0, 7}, kPitch{7, 21}, kType{29, 3};
constexpr Pm4Field kIsBuffer{4}, kElementOffset{16, 12};
constexpr u32 kType2D = 1, kTypeCube = 2, kType3D = 3, kTypeBuffer = 4;
constexpr Pm4Field kSliceSize{0, 23}, kMinSliceSize{23, 4}, kAllLevelsTiled{27}, kFenk{28};
constexpr u32 kSliceUnit = 4096;
constexpr Pm4Field kAddressHigh{0, 17}, kLayers{17, 13};
constexpr Pm4Field kChromaPitch{13, 9};
}  // namespace PelkTextureDesc

// By the words of PelkSamplerRegs.
namespace PelkSamplerDesc {
constexpr Pm4Field kMagFilter{1, 2}, kMinFilter{3, 2}, kWrapS{5, 3}, kWrapT{8, 3}, kWrapR{11, 3};
constexpr Pm4Field kLinearMipmaps{0}, kAnisotropy{14, 3};
constexpr Pm4Field kCompareFunction{1, 3}, kTexelCoordinates{5}, kNoMipmaps{6}, kAverageSamples{7};
constexpr Pm4Field kMaxLod{8, 12}, kMinLod{20, 12};
}  // namespace PelkSamplerDesc

// By the words of PelkUavDescriptor::Format.
namespace PelkUavDesc {
constexpr Pm4Field kElementShift{0, 5}, kSrgb{5}, kSwap{6, 2}, kFormat{8, 8}, kWidth{16, 16};
constexpr Pm4Field kHeight{0, 16}, kLayers{16, 16};
}  // namespace PelkUavDesc
