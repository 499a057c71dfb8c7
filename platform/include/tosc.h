#pragma once

#include <cstddef>
#include <cstdint>

#include "include/targetlayout.h"
#include "toscsymbols.h"
#include "voskhwshader.h"

// Interface of the shader compiler library, libllvm-torvex.so: it compiles the source of one shader
// to an IR shader, links IR shaders to hardware shaders, and describes them in the records below,
// which the driver reads in place. All calls but the free functions and the disassembler come one at
// a time. A typical client:
//
//     void* compiler = TOSCCreateContext(&client);
//     TOSCCompileToIRShader(compiler, &source, &ir);                   // once a shader
//     TOSCLinkProgram(compiler, count, entries, &request, &result);    // result.hwShaders[0..]
//     freeTOSCLinkResult(&freeRecord, &result);                        // frees what it points to

// What the library's functions return.
constexpr int kToscOk = 0;
constexpr int kToscError = 1;
constexpr int kToscCompileFailed = 2;
constexpr int kToscLinkFailed = 4;
constexpr int kToscValidationFailed = 8;

// ---- The client: callbacks, options, limits

// GPU generations, by the family id that the device reports.
enum E_TOSC_ASICFAMILIY : uint32_t {
    TOSC_ASICFAMILY_2 = 0,
    TOSC_ASICFAMILY_3 = 1,
    TOSC_ASICFAMILY_4 = 2,
    TOSC_ASICFAMILY_5 = 3,
};

// What a block of result memory is for. The client may treat all kinds alike.
enum E_TOSC_SHADERMEM_ALLOC_TYPE : uint32_t {
    TOSC_SHADERMEM_METADATA = 0,
    TOSC_SHADERMEM_BINARY = 1,
};

// Limits and features that the library asks the client for. The comments name the kind of value
// where it isn't one unsigned integer.
enum E_TOSC_SHADERLIMIT_NAME : uint32_t {
    kToscLimitVertexAttribs = 256,
    kToscLimitVertexUniformVectors = 257,
    kToscLimitVaryingVectors = 258,
    kToscLimitVertexTextureImageUnits = 259,
    kToscLimitCombinedTextureImageUnits = 260,
    kToscLimitTextureImageUnits = 261,
    kToscLimitFragmentUniformVectors = 262,
    kToscLimitDrawBuffers = 263,
    kToscLimitUniformBlocks = 264,  // of one stage
    kToscLimitAtomicCounterBuffers = 265,
    kToscLimitXfbSeparateAttribs = 272,
    kToscLimitDualSourceDrawBuffers = 273,
    kToscLimitViewports = 274,
    kToscLimitVertexOutputVectors = 275,
    kToscLimitFragmentInputVectors = 276,
    kToscLimitMinProgramTexelOffset = 277,  // signed
    kToscLimitMaxProgramTexelOffset = 278,  // signed
    kToscLimitImageUnits = 279,
    kToscLimitFragmentTextureImageUnits = 280,
    kToscLimitTessControlTextureImageUnits = 281,
    kToscLimitTessEvaluationTextureImageUnits = 288,
    kToscLimitGeometryTextureImageUnits = 289,
    kToscLimitComputeTextureImageUnits = 290,
    kToscLimitVertexImageUniforms = 291,
    kToscLimitTessControlImageUniforms = 292,
    kToscLimitTessEvaluationImageUniforms = 293,
    kToscLimitGeometryImageUniforms = 294,
    kToscLimitFragmentImageUniforms = 295,
    kToscLimitComputeImageUniforms = 296,
    kToscLimitCombinedImageUniforms = 297,
    kToscLimitGeometryInputComponents = 304,
    kToscLimitGeometryOutputComponents = 305,
    kToscLimitGeometryUniformComponents = 306,
    kToscLimitGeometryTotalOutputComponents = 307,
    kToscLimitGeometryOutputVertices = 308,
    kToscLimitGeometryVaryingComponents = 309,
    kToscLimitTessControlInputComponents = 310,
    kToscLimitTessControlUniformComponents = 311,
    kToscLimitTessControlTotalOutputComponents = 312,
    kToscLimitTessControlOutputComponents = 313,
    kToscLimitTessEvaluationInputComponents = 320,
    kToscLimitTessEvaluationUniformComponents = 321,
    kToscLimitTessPatchComponents = 322,
    kToscLimitPatchVertices = 323,
    kToscLimitTessGenLevel = 324,
    kToscLimitCombinedShaderOutputResources = 325,
    kToscLimitVertexStreams = 326,
    kToscLimitClipDistances = 327,
    kToscLimitComputeUniformComponents = 328,
    kToscLimitVertexAtomicCounters = 329,
    kToscLimitTessControlAtomicCounters = 336,
    kToscLimitTessEvaluationAtomicCounters = 337,
    kToscLimitGeometryAtomicCounters = 338,
    kToscLimitFragmentAtomicCounters = 339,
    kToscLimitComputeAtomicCounters = 340,
    kToscLimitCombinedAtomicCounters = 341,
    kToscLimitVertexAtomicCounterBuffers = 342,
    kToscLimitTessControlAtomicCounterBuffers = 343,
    kToscLimitTessEvaluationAtomicCounterBuffers = 344,
    kToscLimitGeometryAtomicCounterBuffers = 345,
    kToscLimitFragmentAtomicCounterBuffers = 352,
    kToscLimitComputeAtomicCounterBuffers = 353,
    kToscLimitCombinedAtomicCounterBuffers = 354,
    kToscLimitAtomicCounterBufferBindings = 355,
    kToscLimitAtomicCounterBufferSize = 356,
    kToscLimitXfbBuffers = 357,
    kToscLimitTessEvaluationOutputComponents = 359,
    kToscLimitUniformLocations = 360,
    kToscLimitShaderStorageBlocks = 361,  // of one stage
    kToscLimitUniformBlockSize = 368,
    kToscLimitShaderStorageBlockSize = 369,
    kToscLimitSamples = 370,
    kToscLimitComputeSharedMemorySize = 371,
    kToscLimitComputeWorkGroupInvocations = 372,
    kToscLimitXfbInterleavedComponents = 373,  // 0: checked by the client
    kToscLimitGeometryShaderInvocations = 374,
    kToscLimitComputeWorkGroupCount = 400,  // three
    kToscLimitComputeWorkGroupSize = 401,   // three
    kToscFeatureStandardDerivatives = 512,  // this and all below: boolean, unless said otherwise
    kToscFeatureTexture3D = 513,
    kToscFeatureFragmentPrecisionHigh = 516,
    kToscFeatureEglImageExternal = 517,
    kToscLimitCullDistances = 519,                 // unsigned
    kToscLimitCombinedClipAndCullDistances = 520,  // unsigned
    kToscFeatureYuvTarget = 521,
    kToscFeatureGeometryShader = 522,
    kToscFeatureTessellationShader = 523,
    kToscFeatureSampleVariables = 524,
    kToscFeatureShaderIoBlocks = 525,
    kToscFeatureShaderMultisampleInterpolation = 526,
    kToscFeatureGeometryPointSize = 527,
    kToscFeatureTessellationPointSize = 528,
    kToscFeatureShaderImageAtomic = 529,
    kToscFeatureTextureBuffer = 530,
    kToscFeatureGpuShader5 = 531,
    kToscFeatureTextureStorageMultisample2DArray = 532,
    kToscFeatureBlendEquationAdvanced = 533,
    kToscFeaturePrimitiveBoundingBox = 534,
    kToscFeatureFramebufferFetch = 535,
    kToscFeatureFramebufferFetchDepthStencil = 536,
    kToscFeatureTextureCubeMapArray = 537,
    kToscFeatureAndroidExtensionPack = 538,
    kToscFeatureEglImageExternalEssl3 = 539,
    kToscFeatureMultiview = 540,
    kToscFeatureMultiview2 = 541,
    kToscFeatureClipCullDistance = 542,
    kToscFeatureUncheckedIndices = 543,
    kToscFeatureDebugInfo = 544,
    kToscFeatureNonConstantGlobalInitializers = 545,
};
constexpr uint32_t kToscFirstLimit = 256;
constexpr uint32_t kToscLastLimit = 545;

enum class ToscLimitKind : uint32_t { Unsigned = 0, Boolean = 1, Signed = 2, ThreeUnsigned = 3 };

// The answer to a limit query. A client that doesn't know the name leaves it as it is.
struct TOSC_SHADERLIMIT_VALUE {
    ToscLimitKind kind;
    union {
        uint32_t u[3];  // one value, or three
        int32_t i;
        uint8_t b;
    };
};
TARGET_LAYOUT(sizeof(TOSC_SHADERLIMIT_VALUE) == 16);

using ToscAllocateShaderMemFn = void* (*)(void* client, E_TOSC_SHADERMEM_ALLOC_TYPE type, uint32_t size);
using ToscFreeShaderMemFn = void (*)(void* client, E_TOSC_SHADERMEM_ALLOC_TYPE type, void* memory);

// The client's callbacks; every one gets `clientData` first. Allocations come back zero-filled.
// Results live in "shader memory", the library's own data in "system memory".
struct TOSC_CLIENT_INTERFACE {
    E_TOSC_ASICFAMILIY asicFamily;
    uint32_t reserved1;
    uint32_t chipId;
    uint32_t reserved3;
    void* clientData;
    ToscAllocateShaderMemFn allocateShaderMem;
    void* (*allocateSysMem)(void* client, uint32_t size);
    void* (*allocateSysMemDbg)(void* client, uint32_t size, const char* file, uint32_t line);
    void* (*reallocateSysMem)(void* client, uint32_t size, void* memory);
    void* (*reallocateSysMemDbg)(void* client, uint32_t size, void* memory, const char* file, uint32_t line);
    void (*freeSysMem)(void* client, void* memory);
    void (*freeSysMemDbg)(void* client, void* memory, const char* file, uint32_t line);
    ToscFreeShaderMemFn freeShaderMem;
    void (*debugStringOutput)(void* client, const char* text);
    void (*getShaderLimits)(void* client, E_TOSC_SHADERLIMIT_NAME name, TOSC_SHADERLIMIT_VALUE* value);
    uint32_t profiling;  // bit 0: a profiler reads the shader statistics
    uint32_t reserved16[8];
};
TARGET_LAYOUT(sizeof(TOSC_CLIENT_INTERFACE) == 96 && offsetof(TOSC_CLIENT_INTERFACE, clientData) == 16 &&
              offsetof(TOSC_CLIENT_INTERFACE, profiling) == 60);

// How results are freed when the compiler context may be gone or busy.
struct TOSC_METADATA_FREE {
    int32_t reserved;  // -1
    ToscFreeShaderMemFn freeShaderMem;
    void** clientData;  // the slot of the client interface
};
TARGET_LAYOUT(sizeof(TOSC_METADATA_FREE) == 12);

// Options of one compile or link. Only the bits with a name have a meaning for callers.
constexpr uint32_t kToscOption1AstcSrgbWorkaround = 1u << 14;
constexpr uint32_t kToscOption1TextureGather = 1u << 18;
constexpr uint32_t kToscOption1NamedConstantBranches = 1u << 24;
constexpr uint32_t kToscOption1DefaultBlockBranches = 1u << 25;
constexpr uint32_t kToscOption1UniformBlockBranches = 1u << 26;
constexpr uint32_t kToscOption2PrivateMemLayoutForced = 1u << 2;
constexpr uint32_t kToscOption2PrivateMemLayout = 1u << 3;
constexpr uint32_t kToscOption2NicestDerivatives = 1u << 26;

struct TOSC_COMPILER_OPTIONS {
    void* scratch;  // 24 zeroed bytes
    uint32_t flags1;
    uint32_t flags2;
    uint32_t reserved3;
    uint32_t perCompile[6];
    uint32_t forcedPrecision;  // bits 0-5
    uint32_t reserved11[2];
    uint32_t constantStorageSize;  // of the shader's stage
    uint32_t vertexConstantStorageSize;
    uint32_t reserved15;
    uint32_t hwShaderLogLevel;
    uint32_t reserved17[2];
    uint32_t word19;
};
TARGET_LAYOUT(sizeof(TOSC_COMPILER_OPTIONS) == 80 && offsetof(TOSC_COMPILER_OPTIONS, forcedPrecision) == 40 &&
              offsetof(TOSC_COMPILER_OPTIONS, constantStorageSize) == 52 &&
              offsetof(TOSC_COMPILER_OPTIONS, hwShaderLogLevel) == 64);

// A text that the library returns.
struct VOSK_METADATA_KESTRIX_INFO_LOG {
    uint32_t length;  // without the terminator
    char* text;
};
TARGET_LAYOUT(sizeof(VOSK_METADATA_KESTRIX_INFO_LOG) == 8);

// ---- Compiling one shader

struct TOSC_SRCSHADER {
    ToscStage stage;
    const char* source;
    uint32_t sourceSize;  // with the terminator
    TOSC_COMPILER_OPTIONS options;
    uint32_t reserved23;
};
TARGET_LAYOUT(sizeof(TOSC_SRCSHADER) == 96 && offsetof(TOSC_SRCSHADER, options) == 12);

// A compiled shader before linking. `binary` is all of it: what the client may store, and hand to
// TOSCLoadShaderBinary later.
struct TOSC_METADATA_IRSHADER {
    uint32_t reserved0[58];
    void* binary;
    uint32_t binarySize;
};
TARGET_LAYOUT(sizeof(TOSC_METADATA_IRSHADER) == 240 && offsetof(TOSC_METADATA_IRSHADER, binary) == 58 * 4);

struct TOSC_COMPILETOIR_RESULT {
    TOSC_METADATA_IRSHADER* irShader;
    VOSK_METADATA_KESTRIX_INFO_LOG* infoLog;
};
TARGET_LAYOUT(sizeof(TOSC_COMPILETOIR_RESULT) == 8);

// ---- Linking

struct TOSC_SRCSHADER_IRSHADER {
    TOSC_COMPILER_OPTIONS options;
    TOSC_METADATA_IRSHADER* irShader;
};
TARGET_LAYOUT(sizeof(TOSC_SRCSHADER_IRSHADER) == 84);

// An attribute that the application bound to a location before the link.
struct TOSC_RESERVED_LOCATION {
    char* name;
    uint32_t location;
    int32_t index;  // -1
};
struct TOSC_RESERVED_LOCATION_LIST {
    uint32_t reserved;
    uint32_t count;
    TOSC_RESERVED_LOCATION* entries;
};
struct TOSC_RESERVED_LOCATIONS {
    uint32_t present;
    TOSC_RESERVED_LOCATION_LIST* list;
};
TARGET_LAYOUT(sizeof(TOSC_RESERVED_LOCATION) == 12 && sizeof(TOSC_RESERVED_LOCATION_LIST) == 12);

// A value that the driver fixes for a specialized link.
struct TOSC_SPECIALIZATION_VALUE {
    uint32_t flags;
    uint32_t one;
    uint32_t zero;
    uint32_t parameter;
    const void* data;
    uint32_t dataSize;
};
struct TOSC_SPECIALIZATION_INFO {
    uint32_t count;
    TOSC_SPECIALIZATION_VALUE* values;
};
TARGET_LAYOUT(sizeof(TOSC_SPECIALIZATION_VALUE) == 24 && sizeof(TOSC_SPECIALIZATION_INFO) == 8);

// TOSC_LINKPROGRAM_DATA::flags
constexpr uint32_t kToscLinkKindMask = 3;
constexpr uint32_t kToscLinkSeparable = 1;
constexpr uint32_t kToscLinkWhole = 2;
constexpr uint32_t kToscLinkWantBinary = 1u << 2;

struct TOSC_LINKPROGRAM_DATA {
    uint8_t xfbInterleaved;
    uint8_t reserved0[3];
    uint32_t xfbVaryingCount;
    const char* const* xfbVaryings;
    TOSC_RESERVED_LOCATIONS attributes;
    uint32_t flags;
    const void* driverData;  // stored in the program binary and handed back as it is
    uint32_t driverDataSize;
    uint32_t reserved8;
    TOSC_SPECIALIZATION_INFO* specialization;
    uint32_t reserved10[2];
};
TARGET_LAYOUT(sizeof(TOSC_LINKPROGRAM_DATA) == 48 && offsetof(TOSC_LINKPROGRAM_DATA, flags) == 20 &&
              offsetof(TOSC_LINKPROGRAM_DATA, driverData) == 24 &&
              offsetof(TOSC_LINKPROGRAM_DATA, specialization) == 36);

constexpr uint32_t kToscMaxHwShaders = 9;

struct TOSC_LINKPROGRAM_RESULT {
    uint32_t hwShaderCount;
    TOSC_METADATA_HWSHADER* hwShaders[kToscMaxHwShaders];
    VOSK_METADATA_KESTRIX_INFO_LOG* infoLog;
    // From a link: the program binary. After a load the client may put a copy here, in shader memory.
    void* binary;
    uint32_t binarySize;
    void* driverData;
    uint32_t driverDataSize;
    void* ownedMemory;  // the library's
};
TARGET_LAYOUT(sizeof(TOSC_LINKPROGRAM_RESULT) == 64 && offsetof(TOSC_LINKPROGRAM_RESULT, infoLog) == 40 &&
              offsetof(TOSC_LINKPROGRAM_RESULT, binary) == 44 &&
              offsetof(TOSC_LINKPROGRAM_RESULT, driverData) == 52);

struct TOSC_VALIDATEPROGRAM_RESULT {
    VOSK_METADATA_KESTRIX_INFO_LOG* infoLog;
};

struct TOSC_PATCHSHADER_INPUT {
    uint32_t reserved0[16];
    uint32_t hwShaderLogLevel;
};
TARGET_LAYOUT(offsetof(TOSC_PATCHSHADER_INPUT, hwShaderLogLevel) == 64);

// ---- Functions

using ToscTextOutput = void (*)(void* client, const char* text);

extern "C" {
void* TOSCCreateContext(const TOSC_CLIENT_INTERFACE* client);  // copies the record; null on failure
void TOSCDestroyContext(void* context);
void TOSCGetCompilerVersion(uint32_t* major, uint32_t* minor);

int TOSCCompileToIRShader(void* context, const TOSC_SRCSHADER* source, TOSC_COMPILETOIR_RESULT* result);
int TOSCLoadShaderBinary(void* context, const void* binary, uint32_t size, const void* options,
                         uint32_t optionsSize, TOSC_COMPILETOIR_RESULT* result);

int TOSCLinkProgram(void* context, uint32_t shaderCount, const TOSC_SRCSHADER_IRSHADER* const* shaders,
                    const TOSC_LINKPROGRAM_DATA* request, TOSC_LINKPROGRAM_RESULT* result);
int TOSCLoadProgramBinary(void* context, const void* binary, uint32_t size, TOSC_LINKPROGRAM_RESULT* result);

// Tells whether the stages of several programs fit together in a pipeline.
int TOSCValidateProgram(void* context, uint32_t programCount, const TOSC_LINKPROGRAM_RESULT* const* programs,
                        TOSC_VALIDATEPROGRAM_RESULT* result);
int TOSCPatchShader(void* context, const TOSC_PATCHSHADER_INPUT* input, void* result);

// `parts` selects parts of the text; all ones: everything.
int TOSCDisassembleHwShader(void* context, E_TOSC_ASICFAMILIY family, const void* code, uint32_t size,
                            uint32_t parts, ToscTextOutput output);

// Free what the library allocated: the contents of a link result, the others with the record itself.
void freeTOSCLinkResult(const TOSC_METADATA_FREE* how, TOSC_LINKPROGRAM_RESULT* result);
void freeTOSCMetaDataIRShader(const TOSC_METADATA_FREE* how, TOSC_METADATA_IRSHADER* irShader);
void freeTOSCMetaDataInfoLog(const TOSC_METADATA_FREE* how, VOSK_METADATA_KESTRIX_INFO_LOG* infoLog);
void freeTOSCMetaDataPatchedHwShader(const TOSC_METADATA_FREE* how, void* patched);
}
