#pragma once

#include <cstddef>
#include <cstdint>

#include "include/targetlayout.h"

// What the shader compiler tells about the interface of a linked shader: for each hardware shader 19
// lists of symbols, from which the driver answers all GL queries about a program and lays out its
// uniforms. See tosc.h for the functions that return them.
//
// An array of numbers or opaque values, of any number of dimensions, is one symbol; an array of
// structures or blocks has symbols for each element ("s[1].color", "Block[0]"). A member of a storage
// block that is a structure, or an array of them, comes twice: once as a whole (ToscType::Aggregate)
// and then, of an array just the first element, by its members.

struct VOSK_METADATA_HWSHADER;
struct TOSC_GLSL_SYMBOL;

// The symbol lists of a hardware shader.
enum ToscSymbolList : uint32_t {
    kToscListInputs = 0,  // attributes in a vertex shader
    kToscListOutputs = 1,
    kToscListUniformBlocks = 2,  // with the two pseudo blocks below
    kToscListDefaultUniforms = 3,
    kToscListSamplers = 4,
    kToscListNamedConstants = 5,
    kToscListImages = 6,
    kToscListAtomicCounters = 7,
    kToscListStorageBlocks = 8,
    kToscListBlockUniforms = 9,
    kToscListBufferVariables = 10,
    kToscListFirstUnread = 11,  // the driver has no use for these
    kToscListLastUnread = 12,
    kToscListBuiltInInputs = 13,
    kToscListBuiltInOutputs = 14,
    kToscListPatchInputs = 15,
    kToscListPatchOutputs = 16,
    kToscListBlockInputs = 17,  // members of interface blocks
    kToscListBlockOutputs = 18,
    kToscListCount = 19,
};

// Blocks that hold the uniforms outside blocks, and the driver's own constants.
constexpr char kToscDefaultBlockName[] = "$DefaultUBO";
constexpr char kToscNamedConstantBlockName[] = "$NamedConstantUBO";

// TOSC_GLSL_SYMBOL::flags
constexpr uint32_t kToscSymbolPerPatch = 1u << 5;
constexpr uint32_t kToscSymbolReadOnly = 1u << 8;
constexpr uint32_t kToscSymbolWriteOnly = 1u << 9;
constexpr uint32_t kToscSymbolArray = 1u << 13;
constexpr uint32_t kToscSymbolStaticallyUsed = 1u << 14;  // in this stage
constexpr uint32_t kToscSymbolKeepsOuterArray = 1u << 15;
constexpr uint32_t kToscSymbolAdvancedBlend = 1u << 16;
// Sampler: read with texelFetch, which decodes sRGB whatever the sampler says.
constexpr uint32_t kToscSymbolTexelFetch = 1u << 17;
// Framebuffer fetch: `location` is the first attachment.
constexpr uint32_t kToscSymbolFetchLocation = 1u << 18;
// Image: reached as a storage resource, not as a texture.
constexpr uint32_t kToscSymbolStorageImage = 1u << 19;
// Buffer variable without a size, or a storage block that ends in one.
constexpr uint32_t kToscSymbolRuntimeSized = 1u << 20;
constexpr uint32_t kToscSymbolTopLevel = 1u << 22;  // buffer variable: a direct member of its block
constexpr uint32_t kToscSymbolActive = 1u << 23;
constexpr uint32_t kToscSymbolPerVertexArray = 1u << 24;  // the outermost dimension counts vertices
constexpr uint32_t kToscSymbolBlockMember = 1u << 25;     // of an input or output block
constexpr uint32_t kToscSymbolFramebufferFetch = 1u << 26;
constexpr uint32_t kToscSymbolUseAltName = 1u << 27;

// Type codes of symbols. Codes that no list holds are left out.
enum class ToscType : uint8_t {
    Float = 0,
    Int = 1,
    Bool = 2,
    UInt = 7,
    Vec2 = 9,
    Vec3 = 10,
    Vec4 = 11,
    BVec2 = 12,
    BVec3 = 13,
    BVec4 = 14,
    IVec2 = 15,
    IVec3 = 16,
    IVec4 = 17,
    UVec2 = 18,
    UVec3 = 19,
    UVec4 = 20,
    Mat2 = 21,  // columns x rows
    Mat2x3 = 22,
    Mat2x4 = 23,
    Mat3x2 = 24,
    Mat3 = 25,
    Mat3x4 = 26,
    Mat4x2 = 27,
    Mat4x3 = 28,
    Mat4 = 29,
    Sampler2D = 0x1F,
    Sampler3D = 0x20,
    SamplerCube = 0x21,
    SamplerExternal = 0x22,
    SamplerExternalY2Y = 0x2D,
    Sampler2DShadow = 0x2F,
    SamplerCubeShadow = 0x30,
    Sampler2DArray = 0x31,
    Sampler2DArrayShadow = 0x32,
    Sampler2DMS = 0x33,
    Sampler2DMSArray = 0x34,
    ISampler2D = 0x35,
    ISampler3D = 0x36,
    ISamplerCube = 0x37,
    ISampler2DArray = 0x38,
    ISampler2DMS = 0x39,
    ISampler2DMSArray = 0x3A,
    USampler2D = 0x3B,
    USampler3D = 0x3C,
    USamplerCube = 0x3D,
    USampler2DArray = 0x3E,
    USampler2DMS = 0x3F,
    USampler2DMSArray = 0x40,
    SamplerBuffer = 0x43,
    ISamplerBuffer = 0x44,
    USamplerBuffer = 0x45,
    SamplerCubeArray = 0x46,
    ISamplerCubeArray = 0x47,
    USamplerCubeArray = 0x48,
    SamplerCubeArrayShadow = 0x49,
    ImageBuffer = 0x4B,
    Image2D = 0x4C,
    Image3D = 0x4D,
    ImageCube = 0x4E,
    Image2DArray = 0x4F,
    ImageCubeArray = 0x50,
    IImageBuffer = 0x51,
    IImage2D = 0x52,
    IImage3D = 0x53,
    IImageCube = 0x54,
    IImage2DArray = 0x55,
    IImageCubeArray = 0x56,
    UImageBuffer = 0x57,
    UImage2D = 0x58,
    UImage3D = 0x59,
    UImageCube = 0x5A,
    UImage2DArray = 0x5B,
    UImageCubeArray = 0x5C,
    AtomicCounter = 0x5D,
    Aggregate = 0x5F,  // a structure or block as a whole: no resource of its own
};

// The 16-bit class means that values are held in half-precision registers and storage.
enum class ToscPrecision : uint32_t { None = 0, Full = 1, Half = 2 };
enum class ToscMatrixLayout : uint32_t { None = 0, ColumnMajor = 1, RowMajor = 2 };

constexpr uint8_t kToscOutputYuv = 6;  // TOSC_GLSL_SYMBOL::outputKind

// Values that the driver supplies to shaders through the named-constant block.
enum class ToscNamedConstant : uint32_t {
    FragCoordOrientation = 0,  // 2x2 matrix
    FragCoordOrigin = 1,
    DepthRange = 2,   // far - near, near
    YuvMatrices = 3,  // 16 4x4 matrices
    YuvSlotMask = 4,
    PointCoordFlip = 5,
    TessBuffer0Low = 6,
    TessBuffer1Low = 7,
    TessBuffer0Address = 8,
    TessBuffer1Address = 9,
    InputVertexSize = 10,
    LocalPrimitiveSize = 11,
    InputVertexCount = 21,
    TessControlVertexCount = 22,
    TessControlVertexSize = 23,
    TessControlPatchOffset = 24,
    TessFactorTotalSize = 25,
    TessFactorOuterSize = 26,
    PrimitiveIdUnused = 27,
    AtomicCounterLow = 29,      // one word a binding
    AtomicCounterAddress = 30,  // 64 bits a binding
    AtomicCounterInUse = 31,
    BlendEquation = 33,
    RuntimeArrayLengths = 34,
    SharedMemorySizeA = 35,
    SharedMemorySizeB = 36,
    SamplePositionFlip = 37,
    WorkGroupCount = 38,  // x, y, z
    FramebufferYDirection = 39,
    PatchVertexCount = 40,
    VertexBase = 41,
    ViewIndex = 42,  // patched for every view
    FramebufferFetchScale = 46,
    FramebufferFetchOffset = 47,
    PointSizeScale = 49,
    FoveationVertex = 51,
    FoveationFragment = 52,
};
constexpr uint32_t kToscNamedConstantCount = 54;
constexpr uint32_t kToscMaxRuntimeArrays = 24;  // entries of RuntimeArrayLengths

// Where a symbol's data lies in its block.
struct TOSC_GLSL_LAYOUT {
    TOSC_GLSL_SYMBOL* block;  // the owning block; a block owns itself
    uint32_t reserved1[2];
    int32_t offset;  // -1: not used by this stage
    uint32_t size;   // bytes, with all array elements
    uint32_t reserved5;
    uint32_t matrixStride;
};
TARGET_LAYOUT(sizeof(TOSC_GLSL_LAYOUT) == 28 && offsetof(TOSC_GLSL_LAYOUT, offset) == 12 &&
              offsetof(TOSC_GLSL_LAYOUT, matrixStride) == 24);

// One symbol of one stage.
struct TOSC_GLSL_SYMBOL {
    char* name;     // without "[0]", also for arrays
    char* altName;  // for inputs and outputs with kToscSymbolUseAltName
    // Of inputs and outputs: a hash of type, qualifiers and precisions, which must match between programs.
    uint32_t declaration;
    TOSC_GLSL_LAYOUT* layout;
    const ToscNamedConstant* namedConstant;
    const uint32_t* dimensions;  // outermost first; an outermost 0 is unsized
    uint32_t flags;
    uint32_t reserved7[2];
    uint32_t arraySize;           // all elements; 0: not an array
    uint32_t strideElementCount;  // size / this = stride of a one-dimensional uniform array
    uint32_t reserved11[3];
    int32_t binding;  // layout binding, or the first unit
    uint16_t index;   // buffer variable, storage block: block index; fragment output: its index
    int16_t location;
    uint32_t reserved16;
    uint16_t bindingStep;  // per array element
    uint16_t reserved17;
    uint16_t reserved18;
    uint16_t blendEquations;  // advanced blending: one bit an equation
    int8_t textureSlot;
    int8_t fetchSlot;    // texture slot of framebuffer fetch; slot of an image that is read as a texture
    int8_t samplerSlot;  // -1: none
    int8_t storageSlot;  // storage block or image; -1: not used by this stage
    uint8_t dimensionCount;
    ToscType type;
    uint8_t outputKind;
    int8_t lengthIndex;   // storage block: its entry in RuntimeArrayLengths, or -1
    uint32_t layoutBits;  // see ToscLayoutBits
    // Uniform block: its constant-buffer slot. Atomic counter: its offset. Sampler: its matrix in
    // YuvMatrices. Storage block: offset of the runtime-sized array.
    uint32_t value;
    // Framebuffer fetch: the attachments. Storage block: stride of the runtime-sized array.
    uint32_t maskOrStride;

    ToscMatrixLayout matrixLayout() const { return static_cast<ToscMatrixLayout>(layoutBits >> 4 & 15); }
    ToscPrecision precision() const { return static_cast<ToscPrecision>(layoutBits >> 8 & 15); }
};
constexpr uint32_t ToscLayoutBits(ToscMatrixLayout matrix, ToscPrecision precision) {
    return static_cast<uint32_t>(matrix) << 4 | static_cast<uint32_t>(precision) << 8;
}
TARGET_LAYOUT(sizeof(TOSC_GLSL_SYMBOL) == 96 && offsetof(TOSC_GLSL_SYMBOL, layout) == 0x0C &&
              offsetof(TOSC_GLSL_SYMBOL, flags) == 0x18 && offsetof(TOSC_GLSL_SYMBOL, arraySize) == 0x24 &&
              offsetof(TOSC_GLSL_SYMBOL, strideElementCount) == 0x28 &&
              offsetof(TOSC_GLSL_SYMBOL, binding) == 0x38 && offsetof(TOSC_GLSL_SYMBOL, index) == 0x3C &&
              offsetof(TOSC_GLSL_SYMBOL, location) == 0x3E &&
              offsetof(TOSC_GLSL_SYMBOL, bindingStep) == 0x44 &&
              offsetof(TOSC_GLSL_SYMBOL, blendEquations) == 0x4A &&
              offsetof(TOSC_GLSL_SYMBOL, textureSlot) == 0x4C &&
              offsetof(TOSC_GLSL_SYMBOL, dimensionCount) == 0x50 &&
              offsetof(TOSC_GLSL_SYMBOL, layoutBits) == 0x54 && offsetof(TOSC_GLSL_SYMBOL, value) == 0x58 &&
              offsetof(TOSC_GLSL_SYMBOL, maskOrStride) == 0x5C);

// TOSC_STAGE_INFO::flags
constexpr uint32_t kToscStageFloatUniforms = 1u << 0;  // integers and booleans are stored as floats, too
constexpr uint32_t kToscStageAdvancedBlending = 1u << 1;

struct TOSC_STAGE_INFO {
    uint32_t reserved0;
    uint32_t viewCount;  // multiview
    uint32_t flags;
};

// One hardware shader of a program: its symbols and its hardware record.
struct TOSC_METADATA_HWSHADER {
    uint32_t reserved0[19];
    uint32_t symbolCounts[kToscListCount];
    TOSC_GLSL_SYMBOL* symbols[kToscListCount];
    TOSC_STAGE_INFO stage;
    VOSK_METADATA_HWSHADER* hardware;
};
TARGET_LAYOUT(sizeof(TOSC_METADATA_HWSHADER) == 0xF4 &&
              offsetof(TOSC_METADATA_HWSHADER, symbolCounts) == 0x4C &&
              offsetof(TOSC_METADATA_HWSHADER, symbols) == 0x98 &&
              offsetof(TOSC_METADATA_HWSHADER, stage) == 0xE4 &&
              offsetof(TOSC_METADATA_HWSHADER, hardware) == 0xF0);
