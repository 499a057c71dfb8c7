#pragma once

#include <cstddef>
#include <cstdint>

#include "include/targetlayout.h"

// What the shader compiler tells the hardware layer about a linked shader: its code, registers,
// resources and constants, and the data of its stage. See tosc.h for the functions that return it.

// The library's numbering of the shader stages, in pipeline order.
enum class ToscStage : uint32_t {
    Vertex = 0,
    TessControl = 1,
    TessEvaluation = 2,
    Geometry = 3,
    Fragment = 4,
    Compute = 5,
    None = 6,
};
constexpr uint32_t kToscStageCount = 6;

constexpr uint32_t kVoskNoRegister = 0xFC;
constexpr uint32_t kVoskNoLocation = 0xFFFFFFFF;

// How a varying component reaches the fragment shader.
enum class VoskInterpolation : int32_t { Default = -1, Smooth = 0, Flat = 1, Zero = 2, One = 3 };

// An input or output register of a stage. Registers count components: 4n is the first of vector n.
struct VOSK_IO_SYMBOL {
    uint32_t componentCount;
    uint32_t reserved1;
    uint32_t componentMask;
    uint32_t reg;
    uint32_t halfPrecision;
    VoskInterpolation interpolation;
    uint32_t location;  // attribute, varying vector, or render target
    uint32_t reserved7;
    uint32_t componentLocation;  // fragment input: first varying component
};
TARGET_LAYOUT(sizeof(VOSK_IO_SYMBOL) == 36 && offsetof(VOSK_IO_SYMBOL, reg) == 0x0C &&
              offsetof(VOSK_IO_SYMBOL, location) == 0x18 &&
              offsetof(VOSK_IO_SYMBOL, componentLocation) == 0x20);

// A range of a constant buffer that is loaded into the stage's constant storage before it runs.
// All three are in vectors of 16 bytes.
struct VOSK_CONSTANT_CACHE_ENTRY {
    uint32_t size;
    uint32_t destination;
    uint32_t buffer;  // constant-buffer slot, one of kVoskSlot...
    uint32_t source;
};
constexpr uint32_t kVoskConstantSlotCount = 16;  // those of an application's uniform blocks come first
constexpr uint32_t kVoskSlotNamedConstants = 14;
constexpr uint32_t kVoskSlotDefaultUniforms = 15;
constexpr uint32_t kVoskSlotCompilerDefined = 16;
constexpr uint32_t kVoskAllSlotsMapped = 0xFFFFF;

// A branch condition that the driver evaluates from uniforms before a draw.
struct VOSK_METADATA_KESTRIX_BOOLEAN_CONSTANT_EXPRESSION {
    uint32_t resultBit;
    uint32_t buffer;
    uint32_t offset;
    uint32_t reference;
    uint32_t operation;
};

// Transform feedback: which output components go where.
struct VOSK_SO_ELEMENT {
    uint32_t reserved0;
    uint32_t reg;  // varying vector
    uint32_t firstComponent;
    uint32_t componentCount;
    uint32_t buffer;
    uint32_t offset;  // bytes
};
struct VOSK_SO_BUFFER {
    uint32_t stride;  // bytes
    uint32_t buffer;
};
struct VOSK_METADATA_KESTRIX_SO_DATA {
    uint32_t reserved0;
    uint32_t elementCount;
    uint32_t bufferCount;
    const VOSK_SO_ELEMENT* elements;
    const VOSK_SO_BUFFER* buffers;
};
TARGET_LAYOUT(sizeof(VOSK_SO_ELEMENT) == 24 && sizeof(VOSK_METADATA_KESTRIX_SO_DATA) == 20);

// Clip and cull distances of the last stage before the rasterizer: up to two vectors.
struct VOSK_CLIP_DATA {
    uint32_t clipMask;
    uint32_t cullMask;
    uint32_t slotCount;
    const uint32_t* regs;
    const uint32_t* locations;  // varying components
    const uint32_t* componentMasks;
};

// Flags of the position and point size that a stage writes.
constexpr uint32_t kVoskWritesPosition = 1u << 0;
constexpr uint32_t kVoskWritesPointSize = 1u << 1;

// The stage records begin at word 74 of the hardware record; offsets in the assertions count from there.
constexpr size_t kVoskStageData = 74 * 4;

struct VOSK_VERTEX_DATA {
    VOSK_CLIP_DATA clip;
    uint32_t reserved80[3];
    uint32_t primitiveIdReg;  // passes the primitive id on to later stages
    uint32_t inputCount;      // one entry for every attribute location
    const VOSK_IO_SYMBOL* inputs;
    uint32_t outputCount;
    const VOSK_IO_SYMBOL* outputs;
    uint32_t outputFlags;  // kVoskWrites...
    uint32_t positionReg;
    uint32_t pointSizeReg;
    uint32_t positionLocation;  // varying component, as all ...Location of this kind
    uint32_t pointSizeLocation;
    uint32_t inputFlags;  // kVoskVertexReads...
    uint32_t instanceIdReg;
    uint32_t vertexIdReg;
    uint32_t reserved96;
    uint32_t drawParameterOffset;  // kVoskNoLocation: none
    uint32_t outputSize;           // words of one vertex for the next geometry stage
    VOSK_METADATA_KESTRIX_SO_DATA xfb;
    uint32_t reserved104[7];
};
constexpr uint32_t kVoskVertexReadsInstanceId = 1u << 0;
constexpr uint32_t kVoskVertexReadsVertexId = 1u << 1;
TARGET_LAYOUT(kVoskStageData + sizeof(VOSK_VERTEX_DATA) == 444 &&
              kVoskStageData + offsetof(VOSK_VERTEX_DATA, inputCount) == 0x150 &&
              kVoskStageData + offsetof(VOSK_VERTEX_DATA, outputFlags) == 0x160 &&
              kVoskStageData + offsetof(VOSK_VERTEX_DATA, inputFlags) == 0x174 &&
              kVoskStageData + offsetof(VOSK_VERTEX_DATA, drawParameterOffset) == 0x184 &&
              kVoskStageData + offsetof(VOSK_VERTEX_DATA, xfb) == 0x18C);

struct VOSK_TESS_CONTROL_DATA {
    uint32_t inputFlags;  // kVoskTessReadsPrimitiveId
    uint32_t patchIdReg;
    uint32_t reserved76[8];
    uint32_t invocationIdReg;
    uint32_t reserved85[2];
    uint32_t outputVertexCount;
    uint32_t patchOffset;      // bytes of a patch in the parameter buffer before its vertices
    uint32_t patchOutputSize;  // bytes behind them
    uint32_t localPatchSize;   // words of local memory a patch needs beside its input vertices
    uint32_t outputSize;       // bytes of one output vertex
};
constexpr uint32_t kVoskTessReadsPrimitiveId = 1u << 1;
TARGET_LAYOUT(kVoskStageData + sizeof(VOSK_TESS_CONTROL_DATA) == 368 &&
              kVoskStageData + offsetof(VOSK_TESS_CONTROL_DATA, invocationIdReg) == 0x150 &&
              kVoskStageData + offsetof(VOSK_TESS_CONTROL_DATA, outputVertexCount) == 0x15C);

enum class VoskTessDomain : uint32_t { Quads = 0, Triangles = 1, Isolines = 2 };
enum class VoskTessOutput : uint32_t { Points = 0, Lines = 1, ClockwiseTriangles = 2, Triangles = 3 };
enum class VoskTessSpacing : uint32_t { Equal = 0, FractionalOdd = 2, FractionalEven = 3 };

struct VOSK_TESS_EVALUATION_DATA {
    VOSK_CLIP_DATA clip;
    uint32_t reserved80;
    uint32_t inputFlags;  // kVoskTessReadsPrimitiveId
    uint32_t reserved82;
    uint32_t primitiveIdReg;
    uint32_t outputCount;
    const VOSK_IO_SYMBOL* outputs;
    uint32_t outputFlags;  // kVoskWrites...
    uint32_t positionReg;
    uint32_t pointSizeReg;
    uint32_t positionLocation;
    uint32_t pointSizeLocation;
    VoskTessDomain domain;
    uint32_t reserved92;
    VoskTessOutput outputPrimitive;
    VoskTessSpacing spacing;
    uint32_t clockwise;
    uint32_t tessCoordFlags;  // bit 0: x, bit 1: y
    uint32_t tessCoordXReg;
    uint32_t tessCoordYReg;
    uint32_t patchIdReg;
    uint32_t outputSize;  // words of one vertex for a geometry shader
    VOSK_METADATA_KESTRIX_SO_DATA xfb;
    uint32_t reserved106[6];
};
TARGET_LAYOUT(kVoskStageData + sizeof(VOSK_TESS_EVALUATION_DATA) == 448 &&
              kVoskStageData + offsetof(VOSK_TESS_EVALUATION_DATA, outputFlags) == 0x158 &&
              kVoskStageData + offsetof(VOSK_TESS_EVALUATION_DATA, domain) == 0x16C &&
              kVoskStageData + offsetof(VOSK_TESS_EVALUATION_DATA, tessCoordFlags) == 0x180 &&
              kVoskStageData + offsetof(VOSK_TESS_EVALUATION_DATA, xfb) == 0x194);

enum class VoskGeometryInput : uint32_t {
    Points = 0,
    Lines = 1,
    Triangles = 2,
    LinesAdjacency = 3,
    TrianglesAdjacency = 4,
};
enum class VoskGeometryOutput : uint32_t { Points = 0, LineStrip = 1, TriangleStrip = 2 };

// Built-in outputs of a geometry shader beside position and point size.
struct VOSK_GEOMETRY_SYSTEM_OUTPUTS {
    uint32_t flags;
    uint32_t miscFlagsReg;
    uint32_t layerReg;
    uint32_t viewportReg;
};
constexpr uint32_t kVoskGeometryWritesMiscFlags = 1u << 0;
constexpr uint32_t kVoskGeometryWritesLayer = 1u << 1;
constexpr uint32_t kVoskGeometryWritesViewport = 1u << 2;

struct VOSK_GEOMETRY_POSITION {
    uint32_t written;
    uint32_t pointCoordReg;
};

struct VOSK_GEOMETRY_STREAM {
    uint32_t outputCount;
    const VOSK_IO_SYMBOL* outputs;
};

struct VOSK_GEOMETRY_DATA {
    VOSK_CLIP_DATA clip;
    uint32_t inputFlags;  // kVoskGeometryReads...
    uint32_t invocationIdReg;
    uint32_t reserved82;
    uint32_t outputFlags;  // kVoskWrites...
    uint32_t positionReg;
    uint32_t pointSizeReg;
    uint32_t positionLocation;
    uint32_t pointSizeLocation;
    uint32_t invocationCount;
    VoskGeometryInput inputPrimitive;
    VoskGeometryOutput outputPrimitive;
    uint32_t inputVertexCount;
    uint32_t maxOutputVertices;
    uint32_t localPrimitiveSize;  // words of local memory a primitive needs beside its input vertices
    uint32_t systemOutputCount;   // 0: no system outputs
    const VOSK_GEOMETRY_SYSTEM_OUTPUTS* systemOutputs;
    const VOSK_GEOMETRY_POSITION* position;
    const VOSK_GEOMETRY_STREAM* streams;
    VOSK_METADATA_KESTRIX_SO_DATA xfb;
    uint32_t reserved103[6];
};
constexpr uint32_t kVoskGeometryReadsInvocationId = 1u << 0;
constexpr uint32_t kVoskGeometryReadsPrimitiveId = 1u << 1;
TARGET_LAYOUT(kVoskStageData + sizeof(VOSK_GEOMETRY_DATA) == 436 &&
              kVoskStageData + offsetof(VOSK_GEOMETRY_DATA, inputFlags) == 0x140 &&
              kVoskStageData + offsetof(VOSK_GEOMETRY_DATA, outputFlags) == 0x14C &&
              kVoskStageData + offsetof(VOSK_GEOMETRY_DATA, invocationCount) == 0x160 &&
              kVoskStageData + offsetof(VOSK_GEOMETRY_DATA, inputVertexCount) == 0x16C &&
              kVoskStageData + offsetof(VOSK_GEOMETRY_DATA, systemOutputs) == 0x17C &&
              kVoskStageData + offsetof(VOSK_GEOMETRY_DATA, xfb) == 0x188);

// Barycentric coordinates, by their bit in `barycentricMask` and their place in `barycentricRegs`.
enum class VoskBarycentric : uint32_t {
    Center = 0,
    LinearCenter = 1,
    Centroid = 2,
    LinearCentroid = 3,
    Sample = 4,
    LinearSample = 5,
};
constexpr uint32_t kVoskBarycentricCount = 6;

// VOSK_FRAGMENT_DATA::controlFlags
constexpr uint32_t kVoskFragmentEarlyTests = 1u << 1;
constexpr uint32_t kVoskFragmentDerivatives = 1u << 2;
constexpr uint32_t kVoskFragmentImplicitLod = 1u << 3;
// VOSK_FRAGMENT_DATA::inputFlags
constexpr uint32_t kVoskFragmentReadsCoordXY = 1u << 0;
constexpr uint32_t kVoskFragmentReadsCoordZW = 1u << 1;  // with one or both of the next two
constexpr uint32_t kVoskFragmentReadsCoordZ = 1u << 6;
constexpr uint32_t kVoskFragmentReadsCoordW = 1u << 7;
constexpr uint32_t kVoskFragmentReadsFace = 1u << 2;
constexpr uint32_t kVoskFragmentReadsPrimitiveId = 1u << 3;
constexpr uint32_t kVoskFragmentReadsPointCoord = 1u << 8;
constexpr uint32_t kVoskFragmentPointCoordMaskShift = 9;  // two bits: x, y
// VOSK_FRAGMENT_DATA::sampleFlags
constexpr uint32_t kVoskFragmentReadsSamplePosition = 1u << 0;
constexpr uint32_t kVoskFragmentReadsSampleMask = 1u << 1;
constexpr uint32_t kVoskFragmentReadsSampleId = 1u << 2;
// VOSK_FRAGMENT_DATA::outputFlags
constexpr uint32_t kVoskFragmentWritesDepth = 1u << 0;
constexpr uint32_t kVoskFragmentWritesSampleMask = 1u << 1;

enum class VoskColorFormat : uint32_t { Float32 = 0, Float16 = 1, Int32 = 2, Int16 = 3 };
constexpr uint32_t kVoskMaxColorOutputs = 8;

// A texture fetch that the hardware starts before the fragment shader.
struct VOSK_SETUP_ENTRY {
    uint32_t words[9];
};
constexpr uint32_t kVoskMaxSetupEntries = 4;

struct VOSK_FRAGMENT_DATA {
    uint32_t inputCount;
    const VOSK_IO_SYMBOL* inputs;
    uint32_t controlFlags;
    uint32_t barycentricMask;
    uint32_t reserved78;
    const uint32_t* barycentricRegs;  // kVoskBarycentricCount
    uint32_t inputFlags;
    uint32_t coordXYReg;
    VoskInterpolation coordInterpolation;
    uint32_t coordZWReg;
    uint32_t faceReg;
    uint32_t reserved85[2];
    uint32_t pointCoordVector;  // varying vector, and the component in it
    uint32_t pointCoordComponent;
    uint32_t primitiveIdLocation;
    uint32_t reserved90[5];
    uint32_t sampleFlags;
    uint32_t samplePositionReg;
    uint32_t sampleMaskReg;
    uint32_t sampleIdReg;
    uint32_t outputFlags;
    uint32_t depthReg;
    uint32_t sampleMaskOutReg;
    uint32_t reserved102[2];
    uint32_t colorOutputCount;
    const VOSK_IO_SYMBOL* colorOutputs;
    uint32_t reserved106;
    const VoskColorFormat* colorFormats;  // kVoskMaxColorOutputs, by render target
    uint32_t setupFlags;                  // bits 0 and 1
    uint32_t reserved109;
    uint32_t setupEntryCount;
    const VOSK_SETUP_ENTRY* setupEntries;
    uint32_t reserved112[4];
};
TARGET_LAYOUT(kVoskStageData + sizeof(VOSK_FRAGMENT_DATA) == 464 &&
              offsetof(VOSK_FRAGMENT_DATA, barycentricRegs) == (79 - 74) * 4 &&
              offsetof(VOSK_FRAGMENT_DATA, pointCoordVector) == (87 - 74) * 4 &&
              offsetof(VOSK_FRAGMENT_DATA, sampleFlags) == (95 - 74) * 4 &&
              offsetof(VOSK_FRAGMENT_DATA, outputFlags) == (99 - 74) * 4 &&
              offsetof(VOSK_FRAGMENT_DATA, colorOutputs) == (105 - 74) * 4 &&
              offsetof(VOSK_FRAGMENT_DATA, setupEntries) == (111 - 74) * 4);

constexpr uint32_t kVoskComputeBarrier = 1u << 0;
constexpr uint32_t kVoskComputeWideWaves = 1u << 1;  // a large work group runs in wide waves

struct VOSK_COMPUTE_DATA {
    uint32_t controlFlags;
    uint32_t sharedMemorySize;  // bytes
    uint32_t dimensionCount;
    uint32_t localSize[3];
    uint32_t workGroupIdReg;
    uint32_t reserved81;
    uint32_t localInvocationIdReg;
    uint32_t localInvocationIndexReg;
    uint32_t reserved84[2];
};
TARGET_LAYOUT(kVoskStageData + sizeof(VOSK_COMPUTE_DATA) == 344 &&
              offsetof(VOSK_COMPUTE_DATA, localSize) == (77 - 74) * 4 &&
              offsetof(VOSK_COMPUTE_DATA, localInvocationIdReg) == (82 - 74) * 4);

constexpr uint32_t kVoskBinningVariant = 1u << 0;  // VOSK_METADATA_HWSHADER::variant
constexpr uint32_t kVoskSingleRegisterPool = 1u << 0;
constexpr uint32_t kVoskPreferPerFiber = 1u << 1;

// What the hardware layer needs to know of a shader. The arrays that it points to live as long as
// the link result.
struct VOSK_METADATA_HWSHADER {
    uint32_t reserved0[7];
    ToscStage stage;
    uint32_t variant;
    uint32_t codeSize;
    const void* code;
    uint32_t immediateConstantSize;
    const void* immediateConstants;
    uint32_t compilerConstantSize;
    const void* compilerConstants;
    uint32_t fullRegisters;  // components
    uint32_t halfRegisters;  // components
    uint32_t scratchWordsPerFiber;
    uint32_t registerFlags;  // kVoskSingleRegisterPool, kVoskPreferPerFiber
    uint32_t constantBufferMask;
    int32_t highestConstant;  // vector
    uint32_t samplerMask;
    uint32_t textureMaskWords;
    const uint32_t* textureMask;
    uint32_t texelFetchMaskWords;
    const uint32_t* texelFetchMask;
    uint32_t storageMaskWords;  // storage images and buffers
    const uint32_t* storageMask;
    uint32_t storageTexelCount;  // bit 0: the shader asks for the size of a storage image
    uint32_t reserved29[5];
    uint32_t stackNestingLevel;
    uint32_t mayDiscard;  // bit 0
    uint32_t textureLookups;
    uint32_t textureLookupsInLoops;
    uint32_t statisticsLength;
    const char* statistics;  // a line of names and one of values, both separated by commas
    uint32_t reserved40[3];
    uint32_t constantCacheCount;
    const VOSK_CONSTANT_CACHE_ENTRY* constantCache;
    uint32_t mappedConstantBuffers;  // bit n: buffer n lies whole in constant storage
    uint32_t reserved46;
    uint32_t configValue;  // 7 bits of the stage's configuration register
    uint32_t reserved48[20];
    uint32_t booleanExpressionCount;
    const VOSK_METADATA_KESTRIX_BOOLEAN_CONSTANT_EXPRESSION* booleanExpressions;
    uint32_t reserved70[4];
    union {
        VOSK_VERTEX_DATA vertex;
        VOSK_TESS_CONTROL_DATA tessControl;
        VOSK_TESS_EVALUATION_DATA tessEvaluation;
        VOSK_GEOMETRY_DATA geometry;
        VOSK_FRAGMENT_DATA fragment;
        VOSK_COMPUTE_DATA compute;
    };
};
TARGET_LAYOUT(sizeof(VOSK_METADATA_HWSHADER) == 464 && offsetof(VOSK_METADATA_HWSHADER, stage) == 0x1C &&
              offsetof(VOSK_METADATA_HWSHADER, fullRegisters) == 0x3C &&
              offsetof(VOSK_METADATA_HWSHADER, textureMaskWords) == 0x58 &&
              offsetof(VOSK_METADATA_HWSHADER, storageMaskWords) == 0x68 &&
              offsetof(VOSK_METADATA_HWSHADER, stackNestingLevel) == 0x88 &&
              offsetof(VOSK_METADATA_HWSHADER, textureLookups) == 0x90 &&
              offsetof(VOSK_METADATA_HWSHADER, constantCacheCount) == 0xAC &&
              offsetof(VOSK_METADATA_HWSHADER, mappedConstantBuffers) == 0xB4 &&
              offsetof(VOSK_METADATA_HWSHADER, configValue) == 47 * 4 &&
              offsetof(VOSK_METADATA_HWSHADER, booleanExpressionCount) == 0x110 &&
              offsetof(VOSK_METADATA_HWSHADER, vertex) == kVoskStageData);
