#include "ulx/program/ulxshadercompiler.h"

#include <cstring>

#include "log/profiler/ulxprofmanager.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxenvironment.h"
#include "ulx/program/ulxblob.h"
#include "ulx/program/ulxshaderlimits.h"
#include "ulx/program/ulxshadersource.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

namespace {
constexpr char kLogName[] = "glsl_shader";

// What suits the GPU, in the library's own terms.
constexpr u32 kOptions1 = 0x40852C40;
constexpr u32 kOptions2 = 0x002503D0;
constexpr u32 kOptions2MultiLayerFramebuffers = 0xC00;
constexpr u32 kOption2NoVisibilityStream = 1u << 13;
constexpr u32 kOption1OlderApi = 1u << 20;  // for shaders of contexts up to a version that the settings name
constexpr u32 kHwShaderLogLevel = 9;
constexpr u32 kForcedPrecisionMask = 0x3F;

// The first GPU generation that the library knows; the others follow.
constexpr u32 kFirstFamilyId = 2;
constexpr u32 kFamilies = 4;

void* Allocate(void*, u32 size) {
    return UlxCalloc(size, kUlxMemZeroed, UlxMemType::Compiler);
}
void* AllocateDbg(void*, u32 size, const char*, u32) {
    return Allocate(nullptr, size);
}
void* AllocateShaderMem(void*, E_TOSC_SHADERMEM_ALLOC_TYPE, u32 size) {
    return Allocate(nullptr, size);
}
void* Reallocate(void*, u32 size, void* memory) {
    return UlxRealloc(memory, size, UlxMemType::Compiler);
}
void* ReallocateDbg(void*, u32 size, void* memory, const char*, u32) {
    return Reallocate(nullptr, size, memory);
}
void Free(void*, void* memory) {
    UlxFree(memory);
}
void FreeDbg(void*, void* memory, const char*, u32) {
    UlxFree(memory);
}
void FreeShaderMem(void*, E_TOSC_SHADERMEM_ALLOC_TYPE, void* memory) {
    UlxFree(memory);
}
void OutputDebugString(void*, const char* text) {
    if (text) UlxOsUtils::LogToFileThreaded(kLogName, text, false);
}
void GetShaderLimits(void* compiler, E_TOSC_SHADERLIMIT_NAME name, TOSC_SHADERLIMIT_VALUE* value) {
    if (value) UlxGetShaderLimit(static_cast<UlxShaderCompiler*>(compiler)->Settings(), name, value);
}
}  // namespace

UlxStatus UlxShaderCompiler::Create(UlxDevice* device, UlxShaderCompiler** compiler) {
    *compiler = nullptr;
    auto created = new UlxShaderCompiler(device->environment->settings);
    if (!created) return UlxStatus::OutOfMemory;
    return UlxFinishCreate(created->Init(*device), created, compiler);
}

UlxShaderCompiler::UlxShaderCompiler(const UlxSettings& settings)
    : settings(settings),
      freeRecord{-1, FreeShaderMem, &client.clientData},
      options1(kOptions1),
      options2(kOptions2) {}

UlxStatus UlxShaderCompiler::Init(const UlxDevice& device) {
    u32 family = device.gpuFamilyId - kFirstFamilyId;
    if (family >= kFamilies) return UlxStatus::BadData;
    client = {
        .asicFamily = E_TOSC_ASICFAMILIY(family),
        .chipId = device.info.chip_id,
        .clientData = this,
        .allocateShaderMem = AllocateShaderMem,
        .allocateSysMem = Allocate,
        .allocateSysMemDbg = AllocateDbg,
        .reallocateSysMem = Reallocate,
        .reallocateSysMemDbg = ReallocateDbg,
        .freeSysMem = Free,
        .freeSysMemDbg = FreeDbg,
        .freeShaderMem = FreeShaderMem,
        .debugStringOutput = OutputDebugString,
        .getShaderLimits = GetShaderLimits,
        .profiling = UlxProfManager::Exists(),
    };
    UlxMutexLock lock(&mutex);
    library = TOSCCreateContext(&client);
    if (library) return UlxStatus::Ok;
    OutputDebugString(nullptr, "Failed to create compiler context");
    return UlxStatus::Unsupported;
}

UlxShaderCompiler::~UlxShaderCompiler() {
    UlxMutexLock lock(&mutex);
    if (library) TOSCDestroyContext(library);
}

// A copy for one compile or link: what is different between them must not reach another thread's.
TOSC_COMPILER_OPTIONS UlxShaderCompiler::Options(const UlxContext& context, UlxShaderStage stage) {
    const u32 stageIndex = u32(stage);
    const u32 olderApi = settings.toscOption1Bit20MaxVersion;
    TOSC_COMPILER_OPTIONS options = {
        .scratch = scratch,
        .flags1 = options1,
        .flags2 = options2,
        .constantStorageSize = context.constantStorageSizes[stageIndex],
        .vertexConstantStorageSize = context.constantStorageSizes[u32(UlxShaderStage::Vertex)],
        .hwShaderLogLevel = Logs() ? kHwShaderLogLevel : 0,
        .word19 = settings.toscOptionWord19,
    };
    if (context.traits.version.major <= olderApi / 10 && context.traits.version.minor <= olderApi % 10) {
        options.flags1 |= kOption1OlderApi;
    }
    if (settings.multiLayerFramebuffers) options.flags2 |= kOptions2MultiLayerFramebuffers;
    if (settings.keepVisibilityStreamInactive) options.flags2 |= kOption2NoVisibilityStream;
    if (settings.forceShaderPrecisionStage >> stageIndex & 1) {
        options.forcedPrecision = settings.forceShaderPrecision & kForcedPrecisionMask;
    }
    return options;
}

void UlxShaderCompiler::AddOptions(const UlxContext& context, UlxShaderStage stage, UlxDigest* digest) {
    TOSC_COMPILER_OPTIONS options = Options(context, stage);
    options.scratch = nullptr;
    digest->Add(&options, sizeof options);
}

void UlxShaderCompiler::TakeLog(VOSK_METADATA_KESTRIX_INFO_LOG* from, UlxInfoLog* to) const {
    if (from && to) to->Append({from->text, from->length});
    freeTOSCMetaDataInfoLog(&freeRecord, from);
}

TOSC_METADATA_IRSHADER* UlxShaderCompiler::CompileShader(const UlxContext& context, UlxShaderStage stage,
                                                         const UlxShaderSource& source, UlxInfoLog* log) {
    Log("\n==== glCompileShader ====\n");
    Log("Source Hash: %08X\n", source.Hash());
    LogSource(stage, source);
    TOSC_SRCSHADER request = {
        .stage = ToscStageOf(stage),
        .source = source.CText(),
        .sourceSize = source.Size(),
        .options = Options(context, stage),
    };
    TOSC_COMPILETOIR_RESULT compiled = {};
    int result;
    {
        UlxMutexLock lock(&mutex);
        result = TOSCCompileToIRShader(library, &request, &compiled);
    }
    TakeLog(compiled.infoLog, result == kToscCompileFailed ? log : nullptr);
    LogResult(result, {{kToscCompileFailed, "compilation failure"}}, "unhandled error code");
    return result == kToscOk ? compiled.irShader : nullptr;
}

TOSC_METADATA_IRSHADER* UlxShaderCompiler::LoadShaderBinary(std::span<const u8> binary) {
    Log("\n==== LoadShaderBinary ====\n");
    TOSC_COMPILETOIR_RESULT loaded = {};
    int result;
    {
        UlxMutexLock lock(&mutex);
        result = TOSCLoadShaderBinary(library, binary.data(), u32(binary.size()), nullptr, 0, &loaded);
    }
    TakeLog(loaded.infoLog, nullptr);
    Log(result == kToscOk ? "Result = success\n" : "Unexpected Failure Loading ShaderBinary\n");
    return result == kToscOk ? loaded.irShader : nullptr;
}

char* UlxShaderCompiler::DisassembleShader(const void* code, u32 size) {
    if (!code || size == 0) return nullptr;
    UlxMutexLock lock(&mutex);  // the text comes in pieces
    TOSCDisassembleHwShader(library, client.asicFamily, code, size, ~0u,
                            [](void* compiler, const char* text) {
                                static_cast<UlxShaderCompiler*>(compiler)->disassembly.Append(text);
                            });
    char* text = UlxStrDup(disassembly.Text());
    disassembly.Clear();
    return text;
}

UlxStatus UlxShaderCompiler::PatchShader(TOSC_PATCHSHADER_INPUT* input, void* patched) {
    Log("\n==== TOSCPatchShader ====\n");
    input->hwShaderLogLevel = Logs() ? kHwShaderLogLevel : 0;
    UlxMutexLock lock(&mutex);
    return TOSCPatchShader(library, input, patched) == kToscOk ? UlxStatus::Ok : UlxStatus::Failed;
}

bool UlxShaderCompiler::Logs() const {
    return settings.shaderCompilerLog;
}

void UlxShaderCompiler::Log(const char* format, ...) const {
    if (!Logs()) return;
    char text[256];
    std::va_list arguments;
    va_start(arguments, format);
    UlxOsUtils::Vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    LogText(text);
}

void UlxShaderCompiler::LogText(const char* text) const {
    if (Logs() && text) UlxOsUtils::LogToFileThreaded(kLogName, text, false);
}

void UlxShaderCompiler::LogSource(UlxShaderStage stage, const UlxShaderSource& source) const {
    constexpr const char* kNames[kUlxShaderStageCount] = {"Vertex",      "Fragment", "Geometry",
                                                          "TessControl", "TessEval", "Compute"};
    Log("Source String (%s):\n", kNames[u32(stage)]);
    LogText(source.CText());
}

void UlxShaderCompiler::LogResult(int result, std::initializer_list<ResultText> failures,
                                  const char* other) const {
    const char* text = result == kToscOk ? "success" : other;
    for (const ResultText& failure : failures) {
        if (failure.result == result) text = failure.text;
    }
    Log("Result = %s\n", text);
}
