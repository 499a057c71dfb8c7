/*
 * Wraps the shader compiler library: one library context, the callbacks it allocates and logs
 * through, and the options for each compile. Init describes the GPU and the callbacks to the
 * library and creates the context; compiling, loading, disassembling and patching then go through
 * that context. The mutex is held around these calls, since all threads share the one context.
 * Options are built afresh for each request from the settings and the GL context, and AddOptions
 * digests the same values so that cached shaders can be told apart by them.
 */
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

// The bits of the two option words that follow a setting.
struct OptionBit {
    // A pointer to a member, so that one loop can read any of the boolean settings named in the
    // tables.
    bool UlxSettings::* setting;
    u32 bit;
};
constexpr OptionBit kOptionBits1[] = {
    {&UlxSettings::toscOption1Bit0, 0},   {&UlxSettings::toscOption1Bit2, 2},
    {&UlxSettings::toscOption1Bit3, 3},   {&UlxSettings::toscOption1Bit5, 5},
    {&UlxSettings::toscBinningShader, 6}, {&UlxSettings::toscOption1Bit7, 7},
    {&UlxSettings::toscOption1Bit10, 10}, {&UlxSettings::toscOption1Bit11, 11},
    {&UlxSettings::toscOption1Bit13, 13}, {&UlxSettings::toscOption1Bit15, 15},
    {&UlxSettings::toscOption1Bit16, 16}, {&UlxSettings::toscOption1Bit20, 20},
    {&UlxSettings::toscOption1Bit22, 22}, {&UlxSettings::toscOption1Bit23, 23},
    {&UlxSettings::toscOption1Bit29, 29}, {&UlxSettings::toscOption1Bit30, 30},
};
constexpr OptionBit kOptionBits2[] = {
    {&UlxSettings::toscOption2Bit6, 6},
    {&UlxSettings::toscOption2Bit7, 7},
    {&UlxSettings::toscOption2Bit8, 8},
    {&UlxSettings::toscOption2Bit9, 9},
    {&UlxSettings::multiLayerFramebuffers, 10},
    {&UlxSettings::toscOption2Bit11, 11},
    {&UlxSettings::keepVisibilityStreamInactive, 13},
    {&UlxSettings::toscOption2Bit14, 14},
    {&UlxSettings::toscOption2Bit14, 15},
    {&UlxSettings::toscOption2Bit16, 16},
    {&UlxSettings::toscOption2Bit17, 17},
    {&UlxSettings::toscOption2Bit18, 18},
    {&UlxSettings::toscOption2Bit19, 19},
    {&UlxSettings::toscOption2Bit21, 21},
    {&UlxSettings::toscOption2Bit29, 29},
};
// The tables can set this bit too, through toscOption1Bit20, whatever the version of the context.
constexpr u32 kOption1OlderApi = 1u << 20;  // for shaders of contexts up to a version that the settings name
constexpr u32 kOption2Always = 1u << 4;
constexpr u32 kOption2OfMultiLayer = 1u << 11;  // counts only with multiLayerFramebuffers
constexpr u32 kOption2Bit30 = 1u << 30;

// Each setting that is on contributes its bit. With only toscOption1Bit2 and toscBinningShader on,
// the first table gives 1 << 2 | 1 << 6, which is 0x44.
u32 OptionWord(std::span<const OptionBit> bits, const UlxSettings& settings) {
    u32 word = 0;
    for (const OptionBit& option : bits) word |= u32(settings.*option.setting) << option.bit;
    return word;
}

constexpr u32 kHwShaderLogLevel = 9;
constexpr u32 kForcedPrecisionMask = 0x3F;

// The first GPU generation that the library knows; the others follow.
constexpr u32 kFirstFamilyId = 2;
constexpr u32 kFamilies = 4;

// The memory is handed out zeroed. The other two allocation callbacks come through here, so they
// keep the same promise and the same memory type.
void* ToscAllocateSysMem(void*, u32 size) {
    return UlxCalloc(size, kUlxMemZeroed, UlxMemType::Compiler);
}
void* ToscAllocateSysMemDbg(void*, u32 size, const char*, u32) {
    return ToscAllocateSysMem(nullptr, size);
}
// Shader memory comes from the same allocator as system memory whatever its type, which is why one
// UlxFree serves all the free callbacks.
void* ToscAllocateShaderMem(void*, E_TOSC_SHADERMEM_ALLOC_TYPE, u32 size) {
    return ToscAllocateSysMem(nullptr, size);
}
void* ToscReallocateSysMem(void*, u32 size, void* memory) {
    return UlxRealloc(memory, size, UlxMemType::Compiler);
}
void* ToscReallocateSysMemDbg(void*, u32 size, void* memory, const char*, u32) {
    return ToscReallocateSysMem(nullptr, size, memory);
}
void ToscFreeSysMem(void*, void* memory) {
    UlxFree(memory);
}
void ToscFreeSysMemDbg(void*, void* memory, const char*, u32) {
    UlxFree(memory);
}
void ToscFreeShaderMem(void*, E_TOSC_SHADERMEM_ALLOC_TYPE, void* memory) {
    UlxFree(memory);
}
// Doesn't ask whether logging is on, unlike Log and LogText. Init uses it for that reason to
// report a missing context in any case.
void ToscDebugStringOutput(void*, const char* text) {
    if (text) UlxOsUtils::LogToFileThreaded(kLogName, text, false);
}
void ToscGetShaderLimits(void* compiler, E_TOSC_SHADERLIMIT_NAME name, TOSC_SHADERLIMIT_VALUE* value) {
    // The first argument is the clientData that InitTosc sets, which is the compiler object
    // itself.
    if (value) UlxGetShaderLimit(static_cast<UlxShaderCompiler*>(compiler)->Settings(), name, value);
}
}  // namespace

UlxStatus UlxShaderCompiler::Create(UlxDevice* device, UlxShaderCompiler** compiler) {
    *compiler = nullptr;
    auto created = new (std::nothrow) UlxShaderCompiler(device->environment->settings);
    if (!created) return UlxStatus::OutOfMemory;
    // Init runs before the compiler is passed on, and its status goes along with the object to
    // UlxFinishCreate.
    return UlxFinishCreate(created->Init(*device), created, compiler);
}

// The free record keeps the address of client.clientData, not its value. InitTosc fills that field
// later by assigning to client in place, so the address stays right as long as this object isn't
// moved or copied.
UlxShaderCompiler::UlxShaderCompiler(const UlxSettings& settings)
    : settings(settings),
      freeRecord{-1, ToscFreeShaderMem, &client.clientData},
      options1(kToscOption1TextureGather),
      options2(kOption2Always) {}

UlxStatus UlxShaderCompiler::InitTosc(const UlxDevice& device) {
    // Ids 2 to 5 become families 0 to 3. An id below 2 wraps around to a huge unsigned number, so
    // the single comparison rejects ids on both sides of the range.
    u32 family = device.gpuFamilyId - kFirstFamilyId;
    if (family >= kFamilies) return UlxStatus::BadData;
    // Must be filled before TOSCCreateContext gets it, as the library finds its allocator and its
    // log through it.
    client = {
        .asicFamily = E_TOSC_ASICFAMILIY(family),
        .chipId = device.info.chip_id,
        .clientData = this,
        .allocateShaderMem = ToscAllocateShaderMem,
        .allocateSysMem = ToscAllocateSysMem,
        .allocateSysMemDbg = ToscAllocateSysMemDbg,
        .reallocateSysMem = ToscReallocateSysMem,
        .reallocateSysMemDbg = ToscReallocateSysMemDbg,
        .freeSysMem = ToscFreeSysMem,
        .freeSysMemDbg = ToscFreeSysMemDbg,
        .freeShaderMem = ToscFreeShaderMem,
        .debugStringOutput = ToscDebugStringOutput,
        .getShaderLimits = ToscGetShaderLimits,
        .profiling = UlxProfManager::Exists(),
    };
    u32 major, minor;
    TOSCGetCompilerVersion(&major, &minor);  // any version will do
    return UlxStatus::Ok;
}

UlxStatus UlxShaderCompiler::Init(const UlxDevice& device) {
    ULX_TRY(InitTosc(device));
    UlxMutexLock lock(&mutex);
    library = TOSCCreateContext(&client);
    if (library) return UlxStatus::Ok;
    ToscDebugStringOutput(nullptr, "Failed to create compiler context");
    return UlxStatus::Unsupported;
}

UlxShaderCompiler::~UlxShaderCompiler() {
    UlxMutexLock lock(&mutex);
    // The context is null when Init failed before or while creating it.
    if (library) TOSCDestroyContext(library);
}

// A copy for one compile or link: what is different between them must not reach another thread's.
TOSC_COMPILER_OPTIONS UlxShaderCompiler::Options(const UlxContext& context, UlxShaderStage stage) {
    // The stage serves as an index into the storage sizes and as a bit position in
    // forceShaderPrecisionStage.
    const u32 stageIndex = u32(stage);
    const u32 olderApi = settings.toscOption1Bit20MaxVersion;
    TOSC_COMPILER_OPTIONS options = {
        .scratch = scratch,
        .flags1 = options1 | OptionWord(kOptionBits1, settings),
        .flags2 = options2 | OptionWord(kOptionBits2, settings),
        .constantStorageSize = context.constantStorageSizes[stageIndex],
        .vertexConstantStorageSize = context.constantStorageSizes[u32(UlxShaderStage::Vertex)],
        .hwShaderLogLevel = Logs() ? kHwShaderLogLevel : 0,
        .word19 = settings.toscOptionWord19,
    };
    if (context.traits.version.major <= olderApi / 10 && context.traits.version.minor <= olderApi % 10) {
        options.flags1 |= kOption1OlderApi;
    }
    // Takes the bit out again if the table has set it through toscOption2Bit11.
    if (!settings.multiLayerFramebuffers) options.flags2 &= ~kOption2OfMultiLayer;
    // Only the value 1 sets the bit; any other value leaves it as it is.
    if (settings.toscOption2Bit30 == 1) options.flags2 |= kOption2Bit30;
    // One bit for each stage: a value of 2 forces the precision of the stage with index 1,
    // fragment, and of no other. The shift binds tighter than the mask.
    if (settings.forceShaderPrecisionStage >> stageIndex & 1) {
        options.forcedPrecision = settings.forceShaderPrecision & kForcedPrecisionMask;
    }
    return options;
}

// Digests the very options that a compile would use, so a change in any setting that reaches them
// leads to another blob cache key. That includes the log level.
void UlxShaderCompiler::AddOptions(const UlxContext& context, UlxShaderStage stage, UlxDigest* digest) {
    TOSC_COMPILER_OPTIONS options = Options(context, stage);
    // This is an address, which can differ from run to run. Left in, it would keep a shader cached
    // by one process from being found by the next.
    options.scratch = nullptr;
    digest->Add(&options, sizeof options);
}

// Frees the library's log in every case, whether or not its text is wanted, so callers must not
// use it afterwards. The text is appended, so what the target already holds stays.
void UlxShaderCompiler::TakeLog(VOSK_METADATA_KESTRIX_INFO_LOG* from, UlxInfoLog* to) const {
    if (from && to) to->Append({from->text, from->length});
    freeTOSCMetaDataInfoLog(&freeRecord, from);
}

// Returns null on failure. A shader that is returned passes to the caller, which gives it back
// through FreeShader as UlxShader does.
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
        // Held for the library call alone; the logging around it runs without it.
        UlxMutexLock lock(&mutex);
        result = TOSCCompileToIRShader(library, &request, &compiled);
    }
    // Only a compile failure reaches the caller's log. Messages of a successful compile, or of
    // another error, are dropped.
    TakeLog(compiled.infoLog, result == kToscCompileFailed ? log : nullptr);
    LogResult(result, {{kToscCompileFailed, "compilation failure"}}, "unhandled error code");
    return result == kToscOk ? compiled.irShader : nullptr;
}

TOSC_METADATA_IRSHADER* UlxShaderCompiler::LoadShaderBinaryBlob(std::span<const u8> binary) {
    Log("\n==== LoadShaderBinary ====\n");
    TOSC_COMPILETOIR_RESULT loaded = {};
    int result;
    {
        UlxMutexLock lock(&mutex);
        result = TOSCLoadShaderBinary(library, binary.data(), u32(binary.size()), nullptr, 0, &loaded);
    }
    // The application didn't ask for this load, so what the library says about it goes to no
    // shader's log.
    TakeLog(loaded.infoLog, nullptr);
    Log(result == kToscOk ? "Result = success\n" : "Unexpected Failure Loading ShaderBinary\n");
    return result == kToscOk ? loaded.irShader : nullptr;
}

// Called by the library while DisassembleShader holds the mutex, which is what protects the buffer
// it appends to.
void UlxShaderCompiler::ToscDisassemblyStringOutput(void* compiler, const char* text) {
    static_cast<UlxShaderCompiler*>(compiler)->disassembly.Append(text);
}

char* UlxShaderCompiler::DisassembleShader(const void* code, u32 size) {
    if (!code || size == 0) return nullptr;
    UlxMutexLock lock(&mutex);  // the text comes in pieces
    TOSCDisassembleHwShader(library, client.asicFamily, code, size, ~0u, ToscDisassemblyStringOutput);
    // Copied while the mutex is still held, as the next disassembly uses the same buffer. The copy
    // is the caller's to free.
    char* text = UlxStrDup(disassembly.Text());
    // Without this the next shader's text would be appended to this one's.
    disassembly.Clear();
    return text;
}

UlxStatus UlxShaderCompiler::PatchShader(TOSC_PATCHSHADER_INPUT* input, void* patched) {
    Log("\n==== TOSCPatchShader ====\n");
    // Writes into the caller's input, replacing any log level it had set there.
    input->hwShaderLogLevel = Logs() ? kHwShaderLogLevel : 0;
    UlxMutexLock lock(&mutex);
    return TOSCPatchShader(library, input, patched) == kToscOk ? UlxStatus::Ok : UlxStatus::Failed;
}

bool UlxShaderCompiler::Logs() const {
    return settings.shaderCompilerLog;
}

void UlxShaderCompiler::Log(const char* format, ...) const {
    if (!Logs()) return;
    // Longer messages don't fit, which is why LogSource passes the shader text to LogText. That
    // way its percent signs aren't taken for formats, either.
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
    // The order has to match the values of UlxShaderStage, which index this array.
    constexpr const char* kNames[kUlxShaderStageCount] = {"Vertex",      "Fragment", "Geometry",
                                                          "TessControl", "TessEval", "Compute"};
    Log("Source String (%s):\n", kNames[u32(stage)]);
    LogText(source.CText());
}

// Starts with a general text and lets a matching entry replace it. For kToscCompileFailed,
// CompileShader's "unhandled error code" becomes "compilation failure"; a code that isn't in the
// list keeps the general text.
void UlxShaderCompiler::LogResult(int result, std::initializer_list<ResultText> failures,
                                  const char* other) const {
    const char* text = result == kToscOk ? "success" : other;
    for (const ResultText& failure : failures) {
        if (failure.result == result) text = failure.text;
    }
    Log("Result = %s\n", text);
}
