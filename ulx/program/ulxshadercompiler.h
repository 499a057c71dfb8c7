#pragma once

#include <atomic>
#include <initializer_list>
#include <span>

#include "tosc.h"
#include "ulx/program/ulxinfolog.h"
#include "ulx/program/ulxshaderstages.h"
#include "ulx/util/ulxthreads.h"

class UlxContext;
class UlxDevice;
class UlxDigest;
class UlxProgram;
class UlxShader;
class UlxShaderSource;
struct UlxSettings;
struct UlxSpecialization;
struct UlxToscCompileProgramData;
struct UlxXFbVaryings;

// The driver's client of the shader compiler library, one a device. All threads compile and link through it:
// calls into the library come one at a time, each with options of its own.
//
//     TOSC_METADATA_IRSHADER* compiled = compiler->CompileShader(*context, stage, source, &log);
//     if (!compiled) return false;  // what is wrong is in the log
class UlxShaderCompiler {
public:
    // BadData: the library doesn't know the GPU.
    static UlxStatus Create(UlxDevice* device, UlxShaderCompiler** compiler);
    void Destroy() { delete this; }

    // What a shader's source or its stored binary comes to, for a link; null when it fails. Here and below
    // the library's reasons for a failure are added to the log.
    TOSC_METADATA_IRSHADER* CompileShader(const UlxContext& context, UlxShaderStage stage,
                                          const UlxShaderSource& source, UlxInfoLog* log);
    TOSC_METADATA_IRSHADER* LoadShaderBinaryBlob(std::span<const u8> binary);
    void FreeShader(TOSC_METADATA_IRSHADER* compiled) const {
        freeTOSCMetaDataIRShader(&freeRecord, compiled);
    }

    // All that a compile depends on beside the source.
    void AddOptions(const UlxContext& context, UlxShaderStage stage, UlxDigest* digest);

    // Both return what the caller deletes, or null.
    // The shaders are those of the program, or others in their place; null: no such stage. Specialization may
    // be null.
    UlxToscCompileProgramData* CompileProgram(UlxContext* context, const UlxProgram& program,
                                              std::span<UlxShader* const> shaders,
                                              const UlxSpecialization* specialization, UlxInfoLog* log);
    // Takes only what this build of the driver has made. `varyings` are those that the program was linked
    // with.
    UlxToscCompileProgramData* LoadProgramBinaryBlob(std::span<const u8> binary, UlxXFbVaryings* varyings,
                                                     UlxInfoLog* log);
    // Whether the stages of the programs fit together.
    bool ValidatePrograms(std::span<const TOSC_LINKPROGRAM_RESULT* const> programs, UlxInfoLog* log);

    // Options of all later compiles and links on the device.
    void EnableAstcSrgbWorkAround() { options1 |= kToscOption1AstcSrgbWorkaround; }
    void EnableTextureGatherWorkAround() { options1 &= ~kToscOption1TextureGather; }
    void EnableNamedConstBrac() { options1 |= kToscOption1NamedConstantBranches; }
    void EnableDefaultUBOBrac() { options1 |= kToscOption1DefaultBlockBranches; }
    void EnableUserUBOBrac() { options1 |= kToscOption1UniformBlockBranches; }
    void ForcePrivateMemLayout(u32 layout) {
        options2 |= kToscOption2PrivateMemLayoutForced;
        SetOption2(kToscOption2PrivateMemLayout, layout == 1);
    }
    void SetDerivativeHint(bool nicest) { SetOption2(kToscOption2NicestDerivatives, nicest); }

    // The text is the caller's to free; null when there is none.
    char* DisassembleShader(const void* code, u32 size);
    // Makes a variant of a hardware shader without a link.
    UlxStatus PatchShader(TOSC_PATCHSHADER_INPUT* input, void* patched);
    void FreePatchedHwShader(void* patched) const { freeTOSCMetaDataPatchedHwShader(&freeRecord, patched); }

    // A log of everything that is compiled, for who debugs shaders; the settings turn it on. A formatted line
    // is cut at 255 characters.
    void Log(const char* format, ...) const __attribute__((format(printf, 2, 3)));
    void LogText(const char* text) const;
    void LogSource(UlxShaderStage stage, const UlxShaderSource& source) const;
    void DumpBinaries(const TOSC_LINKPROGRAM_RESULT& linked);

    const UlxSettings& Settings() const { return settings; }

    // Added to the size of the code of all hardware shaders: the GPU may read beyond their end.
    std::atomic<u32> extraCodeSize = 0;

private:
    explicit UlxShaderCompiler(const UlxSettings& settings);
    ~UlxShaderCompiler();
    UlxStatus Init(const UlxDevice& device);
    UlxStatus InitTosc(const UlxDevice& device);  // what the library is told of the GPU and the driver
    static void ToscDisassemblyStringOutput(void* compiler, const char* text);

    void SetOption2(u32 option, bool on) { on ? options2 |= option : options2 &= ~option; }
    TOSC_COMPILER_OPTIONS Options(const UlxContext& context, UlxShaderStage stage);
    // Adds the text to the other log, when there is one, and frees the library's.
    void TakeLog(VOSK_METADATA_KESTRIX_INFO_LOG* from, UlxInfoLog* to) const;

    bool Logs() const;
    struct ResultText {
        int result;
        const char* text;
    };
    void LogResult(int result, std::initializer_list<ResultText> failures, const char* other) const;
    void LogLinkResult(int result) const {
        LogResult(result, {{kToscLinkFailed, "failed link"}, {kToscCompileFailed, "failed compilation"}},
                  "error");
    }
    void LogLink(const UlxProgram& program, std::span<UlxShader* const> shaders) const;

    const UlxSettings& settings;
    UlxMutex mutex{UlxMutexLevel::ShaderCompiler};  // held during calls into the library
    TOSC_CLIENT_INTERFACE client = {};
    const TOSC_METADATA_FREE freeRecord;
    void* library = nullptr;  // the library's context

    std::atomic<u32> options1;
    std::atomic<u32> options2;
    u32 scratch[6] = {};  // the library's
    UlxInfoLog disassembly;
};

constexpr ToscStage ToscStageOf(UlxShaderStage stage) {
    constexpr ToscStage kStages[kUlxShaderStageCount] = {ToscStage::Vertex,         ToscStage::Fragment,
                                                         ToscStage::Geometry,       ToscStage::TessControl,
                                                         ToscStage::TessEvaluation, ToscStage::Compute};
    return kStages[u32(stage)];
}
