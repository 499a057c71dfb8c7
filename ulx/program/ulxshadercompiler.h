#pragma once

#include <atomic>
#include <span>

#include "tosc.h"
#include "ulx/program/ulxshaderstages.h"
#include "ulx/util/ulxthreads.h"

class UlxContext;
class UlxDevice;
class UlxInfoLog;
class UlxProgram;
class UlxProgramResult;
class UlxShader;
struct UlxSettings;
struct UlxToscCompileProgramData;
struct UlxXFbVaryings;

// What the shader compiler library made of one shader.
struct UlxToscCompileShaderData {
    UlxToscCompileShaderData(TOSC_METADATA_IRSHADER* irShader, const TOSC_METADATA_FREE* freeRecord)
        : irShader(irShader), freeRecord(freeRecord) {}
    ~UlxToscCompileShaderData() { freeTOSCMetaDataIRShader(freeRecord, irShader); }
    UlxToscCompileShaderData(const UlxToscCompileShaderData&) = delete;
    UlxToscCompileShaderData& operator=(const UlxToscCompileShaderData&) = delete;

    TOSC_METADATA_IRSHADER* irShader;
    const TOSC_METADATA_FREE* freeRecord;
};

// The driver's client of the shader compiler library, one a device. All threads compile and link through it;
// calls into the library come one at a time, each with options of its own.
//
//     UlxToscCompileShaderData* compiled = device->shaderCompiler->CompileShader(context, shader, &log);
//     if (!compiled) return false;  // what is wrong is in the log
class UlxShaderCompiler {
public:
    static UlxStatus Create(UlxDevice* device, UlxShaderCompiler** compiler);
    void Destroy() { delete this; }

    // Each returns what the caller deletes, or null. The log gets what the library says of a failure.
    UlxToscCompileShaderData* CompileShader(const UlxContext& context, const UlxShader& shader,
                                            UlxInfoLog* log);
    UlxToscCompileShaderData* LoadShaderBinary(std::span<const u8> binary, UlxInfoLog* log);
    UlxToscCompileProgramData* LinkProgram(UlxContext* context, const UlxProgram& program, UlxInfoLog* log);
    // Only binaries that this build of the driver has made.
    UlxToscCompileProgramData* LoadProgramBinary(const UlxProgram& program, std::span<const u8> binary,
                                                 UlxInfoLog* log);
    // Whether the stages of the programs fit together.
    bool ValidatePrograms(std::span<const UlxProgramResult* const> programs, UlxInfoLog* log);

    // Options of all later compiles and links on the device.
    void EnableAstcSrgbWorkAround() { flags1 |= kToscOption1AstcSrgbWorkaround; }
    void EnableTextureGatherWorkAround() { flags1 &= ~kToscOption1TextureGather; }
    void EnableNamedConstBrac() { flags1 |= kToscOption1NamedConstantBranches; }
    void EnableDefaultUBOBrac() { flags1 |= kToscOption1DefaultBlockBranches; }
    void EnableUserUBOBrac() { flags1 |= kToscOption1UniformBlockBranches; }
    void ForcePrivateMemLayout(bool layout) {
        Set(&flags2, kToscOption2PrivateMemLayoutForced, true);
        Set(&flags2, kToscOption2PrivateMemLayout, layout);
    }
    void SetDerivativeHint(bool nicest) { Set(&flags2, kToscOption2NicestDerivatives, nicest); }

    // For tools that have loaded the driver. The text is the caller's to free; null when there is none.
    __attribute__((visibility("default"))) char* DisassembleShader(const void* code, u32 size);
    __attribute__((visibility("default"))) UlxStatus PatchShader(TOSC_PATCHSHADER_INPUT* input,
                                                                 void* patched);
    __attribute__((visibility("default"))) void FreePatchedHwShader(void* patched);

    // The log of what is compiled, for who debugs shaders; nothing is written unless the settings ask for it.
    bool Logs() const;
    void Log(const char* format, ...) const __attribute__((format(printf, 2, 3)));
    void LogSource(const UlxShader& shader) const;

    // Added to the size of the code of all hardware shaders, where the GPU reads beyond their end.
    std::atomic<u32> extraCodeSize = 0;

private:
    explicit UlxShaderCompiler(UlxDevice* device);
    ~UlxShaderCompiler();
    UlxStatus Init();

    static void Set(std::atomic<u32>* flags, u32 flag, bool on) { on ? * flags |= flag : * flags &= ~flag; }
    TOSC_COMPILER_OPTIONS Options(const UlxContext& context, UlxShaderStage stage);
    // Frees the library's log, and gives the other one its text.
    void TakeLog(VOSK_METADATA_KESTRIX_INFO_LOG** from, UlxInfoLog* to) const;
    void LogResult(int result) const;
    void LogLinkRequest(const UlxProgram& program) const;
    void LogHwShaders(const UlxToscCompileProgramData& program);

    // Called by the library.
    static void DebugStringOutput(void* client, const char* text);
    static void DisassemblyOutput(void* client, const char* text);
    static void GetShaderLimits(void* client, E_TOSC_SHADERLIMIT_NAME name, TOSC_SHADERLIMIT_VALUE* value);

    UlxDevice* device;
    const UlxSettings* settings;
    UlxMutex mutex;  // held during calls into the library
    TOSC_CLIENT_INTERFACE client = {};
    TOSC_METADATA_FREE freeRecord;
    void* library = nullptr;  // the library's context

    std::atomic<u32> flags1;
    std::atomic<u32> flags2;
    u32 scratch[6] = {};  // for the library

    char* disassembly = nullptr;
    u32 disassemblyLength = 0;
};
