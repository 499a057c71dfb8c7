#include <algorithm>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramhwmetadata.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/program/ulxshader.h"
#include "ulx/program/ulxshadercompiler.h"
#include "ulx/program/ulxsymboltypes.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxmem.h"

namespace {

constexpr u32 kXfbSeparateComponents = 4;

using ShaderSet = std::span<UlxShader* const, kUlxShaderStageCount>;

// Whether all shaders are compiled and, unless others are to come from other programs, make a whole program.
bool ReadyForLink(const UlxContext* context, ShaderSet shaders, bool separable) {
    bool any = false;
    for (UlxShader* shader : shaders) {
        if (!shader) continue;
        any = true;
        if (!shader->CompileStatus(context)) return false;
    }
    auto has = [&](UlxShaderStage stage) { return shaders[u32(stage)] != nullptr; };
    bool whole =
        (has(UlxShaderStage::Vertex) && has(UlxShaderStage::Fragment)) || has(UlxShaderStage::Compute);
    bool tessellates = has(UlxShaderStage::TessControl) == has(UlxShaderStage::TessEvaluation);
    return any && (separable || (whole && tessellates));
}

bool ValidateXFbVaryingsPostLink(const UlxProgramResult& result, const UlxXFbVaryings& varyings,
                                 const UlxSettings& settings) {
    bool interleaved = varyings.bufferMode == GL_INTERLEAVED_ATTRIBS;
    const u32 limit = interleaved ? 4 * settings.maxStageIoVectors : kXfbSeparateComponents;
    u64 sum = 0;
    for (u32 i = 0; i < varyings.count; ++i) {
        UlxCapturedOutput output = result.FindCapturedOutput(varyings.names[i]);
        u32 components = UlxShapeOf(output.type).Values() * output.arraySize;
        sum += components;
        if (components == 0 || (interleaved ? sum : components) > limit) return false;
    }
    return true;
}

// The shaders that a program was linked from. The application may have changed them or let them go since;
// those in the blob cache are as good.
class LinkedShaders {
public:
    LinkedShaders(UlxContext* context, const UlxProgram& program) : context(context) {
        const UlxSettings& settings = *context->settings;
        bool caches =
            settings.programBlobCache && !settings.disableProgramBinaries && !program.origin.separable;
        for (u32 i = 0; i < kUlxShaderStageCount; ++i) {
            const UlxShaderId& id = program.origin.shaders[i];
            if (id.hash == 0) continue;
            if (program.shaders[i] && program.shaders[i]->CompiledId() == id) {
                shaders[i] = program.shaders[i];
            } else if (caches) {
                // A shader that the cache lacks stays null.
                (void)UlxShader::Restore(context, UlxShaderStage(i), id, &restored[i]);
                shaders[i] = restored[i];
            }
        }
    }
    ~LinkedShaders() {
        for (UlxShader* shader : restored) {
            if (shader) shader->Destroy(context);
        }
    }
    LinkedShaders(const LinkedShaders&) = delete;
    LinkedShaders& operator=(const LinkedShaders&) = delete;

    UlxShader* shaders[kUlxShaderStageCount] = {};

private:
    UlxContext* context;
    UlxShader* restored[kUlxShaderStageCount] = {};
};

}  // namespace

UlxStatus UlxProgram::Link(UlxContext* context) {
    UlxStatus status = LinkShaders(context);
    if (status != UlxStatus::Ok && context->settings->logLinkFailures) infoLog.WriteToSystemLog();
    return status;
}

UlxStatus UlxProgram::LinkShaders(UlxContext* context) {
    const UlxSettings& settings = *context->settings;
    ForgetLink();
    if (!xfbVaryings.ValidateXFbVaryingsPreLink()) return UlxStatus::Failed;
    if (!ReadyForLink(context, shaders, separable)) {
        GenerateProgramInfoLog();
        return UlxStatus::Failed;
    }

    const bool caches = settings.programBlobCache && !settings.disableProgramBinaries && !separable;
    if (caches && LoadBinaryFromBlobCache(context, GenerateBlobCacheKey(context))) return UlxStatus::Ok;
    UlxToscCompileProgramData* newLink = compiler->CompileProgram(context, *this, shaders, nullptr, &infoLog);
    if (!newLink) return UlxStatus::Failed;
    if (settings.deferredCompileStatus && xfbVaryings.count == 0) {
        pendingLink = newLink;
        pendingOrigin = AttachedOrigin();
        return UlxStatus::Ok;
    }
    linked = Install(context, newLink, xfbVaryings, AttachedOrigin());
    if (!linked) return UlxStatus::Failed;
    if (caches) SaveBinaryToBlobCache(context, GenerateBlobCacheKey(context));
    return UlxStatus::Ok;
}

void UlxProgram::GenerateProgramInfoLog() {
    for (const UlxShader* shader : shaders) {
        if (shader && shader->infoLog.Text()) infoLog.Append(shader->infoLog.Text());
    }
}

void UlxProgram::ForgetLink() {
    infoLog.Clear();
    delete pendingLink.exchange(nullptr);
    linked = false;
}

bool UlxProgram::AcquireLinkStatus(UlxContext* context) {
    // Two contexts may ask at once.
    UlxNamespaceLock lock(*context->shareGroup->programs);
    if (pendingLink) {
        linked = Install(context, pendingLink, xfbVaryings, pendingOrigin);
        if (!linked && context->settings->logLinkFailures) infoLog.WriteToSystemLog();
        pendingLink = nullptr;
    }
    return linked;
}

UlxLinkOrigin UlxProgram::AttachedOrigin() const {
    UlxLinkOrigin attached = {.separable = separable};
    for (u32 i = 0; i < kUlxShaderStageCount; ++i) {
        if (shaders[i]) attached.shaders[i] = shaders[i]->CompiledId();
    }
    return attached;
}

// Takes the new link into use, or leaves everything as it is but the log.
bool UlxProgram::Install(UlxContext* context, UlxToscCompileProgramData* newLink,
                         const UlxXFbVaryings& varyings, UlxLinkOrigin newOrigin) {
    const UlxSettings& settings = *context->settings;
    UlxProgramResult* newResult = nullptr;
    UlxProgramTables* newTables = nullptr;
    if (UlxProgramResult::Create(newLink, settings, &newResult) == UlxStatus::Failed) {
        infoLog.Append("The program has a binding, a size or a count beyond those of the GPU.\n");
    } else if (newResult && !ValidateXFbVaryingsPostLink(*newResult, varyings, settings)) {
        infoLog.Append("Transform feedback can't capture all of these outputs.\n");
    } else if (newResult) {
        newTables = UlxProgramTables::Create(*newResult, settings);
    }
    if (newTables && !internalPipeline &&
        UlxPipeline::Create(context, this, &internalPipeline) == UlxStatus::Ok) {
        internalPipeline->IncRefCount();
    }

    bool installed = false;
    if (newTables && internalPipeline) {
        auto exchange = [&] {
            std::swap(result, newResult);
            std::swap(tables, newTables);
            std::swap(origin, newOrigin);
        };
        exchange();
        installed = HwProcessProgramResult(context) == UlxStatus::Ok;
        if (installed) {
            // The specialized shaders belong to the old result, too.
            delete std::exchange(specializedResult, nullptr);
            specializedStages = 0;
            compiler->DumpBinaries(result->Linked());
        } else {
            exchange();
            if (result) context->SetError(HwProcessProgramResult(context));
        }
        // The old shaders, too, have come back at other addresses.
        if (result) {
            ++linkCount;
            internalPipeline->SetupInternalPipeline(context);
        }
    }
    delete newTables;
    delete newResult;
    return installed;
}

UlxStatus UlxProgram::SpecializedLink(UlxContext* context, u32 stages) {
    UlxInfoLog log;
    bool done = SpecializeShaders(context, stages, &log);
    if (!done && context->settings->logLinkFailures) log.WriteToSystemLog();
    return done ? UlxStatus::Ok : UlxStatus::Failed;
}

bool UlxProgram::SpecializeShaders(UlxContext* context, u32 stages, UlxInfoLog* log) {
    LinkedShaders linkedShaders(context, *this);
    if (!result || context->specializedLinks != 0) return false;
    if (!ReadyForLink(context, linkedShaders.shaders, origin.separable)) return false;
    ++context->specializedLinks;
    UlxToscCompileProgramData* newLink =
        compiler->CompileProgram(context, *this, linkedShaders.shaders, &specialization, log);
    if (!newLink) return false;
    UlxReportRendering("ShaderSpecialization On");

    UlxProgramResult* newResult;
    if (UlxProgramResult::Create(newLink, *context->settings, &newResult) != UlxStatus::Ok) return false;
    ExchangeSpecializedShaders();
    std::swap(specializedResult, newResult);
    specializedStages = stages;
    ExchangeSpecializedShaders();
    bool done = HwProcessProgramResult(context) == UlxStatus::Ok;
    if (!done) context->SetError(RestoreUnspecializedProgramResult(context));
    delete newResult;
    return done;
}

UlxStatus UlxProgram::RestoreUnspecializedProgramResult(UlxContext* context) {
    ExchangeSpecializedShaders();
    specializedStages = 0;
    return HwProcessProgramResult(context);
}

void UlxProgram::ExchangeSpecializedShaders() {
    using enum UlxCompiledHwShaderType;
    auto exchange = [&](UlxShaderStage stage, UlxCompiledHwShaderType type) {
        if (specializedStages >> u32(stage) & 1) {
            std::swap(result->hwMetadata[type], specializedResult->hwMetadata[type]);
        }
    };
    exchange(UlxShaderStage::Vertex, Vertex);
    exchange(UlxShaderStage::Vertex, BinningVertex);
    exchange(UlxShaderStage::Fragment, Fragment);
    exchange(UlxShaderStage::Geometry, Geometry);
    exchange(UlxShaderStage::TessEvaluation, TessEvaluation);
}
