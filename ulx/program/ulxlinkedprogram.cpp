/*
 * Answers questions about a finished link from its result and tables, and can swap some of its
 * hardware shaders for ones linked with a fixed value. For that, the shaders of the first link are
 * found again and compiled into a second result, whose metadata changes places with that of the
 * main result. `specializedStages` records which stages are exchanged at the moment, so it must
 * change only while nothing is, or right after an exchange has been undone.
 */
#include "ulx/program/ulxlinkedprogram.h"

#include <algorithm>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/program/ulxshader.h"
#include "ulx/program/ulxshadercompiler.h"
#include "ulx/util/ulxdebug.h"

namespace {

// Finds the shaders that a program was linked from. The application may have changed them or let them go
// since; those in the blob cache are as good. False when one is missing, or none is known.
bool FindLinkedShaders(UlxContext* context, const UlxProgram& program, const UlxLinkOrigin& origin,
                       UlxHeldShaders* found) {
    const UlxSettings& settings = *context->settings;
    const bool caches = settings.programBlobCache && !settings.disableProgramBinaries && !origin.separable;
    const UlxHeldShaders attached(context, program);
    bool any = false;
    for (u32 i = 0; i < kUlxShaderStageCount; ++i) {
        const UlxShaderId& id = origin.shaders[i];
        // Stages without a known shader are passed over. If that goes for all of them, `any` stays
        // false and there is nothing to link.
        if (id.hash == 0) continue;
        UlxShader* shader = attached[i];
        // An attached shader will do only if its compiled state is still the one that was linked.
        // Otherwise the blob cache is asked for the recorded id.
        if (!shader || shader->CompiledId() != id) {
            shader = nullptr;
            if (!caches || UlxShader::Restore(context, UlxShaderStage(i), id, &shader) != UlxStatus::Ok)
                return false;
        }
        found->Hold(i, shader);
        any = true;
    }
    return any;
}

}  // namespace

UlxLinkedProgram::~UlxLinkedProgram() {
    delete tables;
    delete result;
    delete specializedResult;
}

u32 UlxProgramNameOf(const UlxLinkedProgram* linked) {
    return linked ? linked->programName : 0;
}

bool UlxLinkedProgram::UsesAdvancedBlending() const {
    return result->fragmentBlends && result->advancedBlendMask;
}

bool UlxLinkedProgram::UsesFramebufferFetch() const {
    return result->usesFramebufferFetch;
}

bool UlxLinkedProgram::IsProgramOutputYuvColor() const {
    return result->symbols.outputs.count && result->symbols.outputs[0].yuv;
}

// The constants of kind A and of kind B are summed apart, and the larger sum is the size: 16 and
// 32 for A with 40 for B give max(48, 40) = 48.
u32 UlxLinkedProgram::CsSharedVariablesBufferSize() const {
    u32 sizeA = 0;
    u32 sizeB = 0;
    for (const UlxNamedConstantSymbol& constant : result->symbols.namedConstants) {
        if (constant.id == ToscNamedConstant::SharedMemorySizeA) sizeA += constant.value;
        if (constant.id == ToscNamedConstant::SharedMemorySizeB) sizeB += constant.value;
    }
    return std::max(sizeA, sizeB);
}

i32 UlxLinkedProgram::NamedConstantOffset(ToscNamedConstant constant, UlxCompiledHwShaderType type) const {
    if (!NamedCBuffer()) return -1;
    const UlxNamedConstantTable& table = result->symbols.namedConstants;
    const UlxNamedConstantSymbol* symbol = table.byId[u32(constant)];
    if (!symbol || !symbol->stages.Has(type)) return -1;
    // Where this shader's part of the storage begins, plus the constant's place in that part: 256
    // + 16 = 272.
    return i32(table.storage.offsets[type] + symbol->offsets[type]);
}

UlxCBufferDescriptor* UlxLinkedProgram::LookupCBufferDescriptor(u32 slot,
                                                                UlxCompiledHwShaderType type) const {
    for (UlxCBufferDescriptor& descriptor : std::span(tables->cbuffers, tables->cbufferCount)) {
        // A size of zero means that this shader doesn't have the buffer; its slot is then not
        // considered.
        if (descriptor.sizes[type] && descriptor.slots[type] == i32(slot)) return &descriptor;
    }
    return nullptr;
}

UlxStatus UlxLinkedProgram::SpecializedLink(UlxContext* context, u32 stages) {
    UlxInfoLog log;
    bool done = SpecializeShaders(context, stages, &log);
    // The log is local, so its text is lost unless the setting sends it to the system log. An
    // attempt that is given up before compiling leaves it empty, and then nothing is written.
    if (!done && context->settings->logLinkFailures) log.WriteToSystemLog();
    return done ? UlxStatus::Ok : UlxStatus::Failed;
}

bool UlxLinkedProgram::SpecializeShaders(UlxContext* context, u32 stages, UlxInfoLog* log) {
    UlxHeldShaders shaders(context);
    if (context->specializedLinks != 0 || !FindLinkedShaders(context, *program, origin, &shaders))
        return false;
    // Counted before compiling, so an attempt that fails in the compiler also makes the test above
    // refuse the next one.
    ++context->specializedLinks;
    UlxToscCompileProgramData* newLink =
        program->compiler->CompileProgram(context, *program, shaders.All(), &specialization, log);
    if (!newLink) return false;
    UlxReportRendering("ShaderSpecialization On");

    UlxProgramResult* newResult;
    if (UlxProgramResult::Create(newLink, *context->settings, &newResult) != UlxStatus::Ok) return false;
    // The order matters. The first exchange uses the old stages to give both results their own
    // metadata back; only then may the specialized result be replaced and the new stages be noted.
    // Going from vertex to fragment without it, the main result would keep the old specialized
    // vertex shader, and its own would be deleted with the old result. On the first specialization
    // the stages are 0, so the null `specializedResult` isn't touched.
    ExchangeSpecializedShaders();
    std::swap(specializedResult, newResult);
    specializedStages = stages;
    ExchangeSpecializedShaders();
    bool done = HwProcessProgramResult(context) == UlxStatus::Ok;
    // The main result gets its own shaders back and is processed again. The context's error
    // receives the outcome of that, while the caller is told that the specialization failed.
    if (!done) context->SetError(RestoreUnspecializedProgramResult(context));
    // After the swap this is the former specialized result, or null.
    delete newResult;
    return done;
}

// The stages are cleared after the exchange, which reads them. A second call therefore exchanges
// nothing and just processes the result again. The specialized result stays allocated until it is
// replaced or the object goes.
UlxStatus UlxLinkedProgram::RestoreUnspecializedProgramResult(UlxContext* context) {
    ExchangeSpecializedShaders();
    specializedStages = 0;
    return HwProcessProgramResult(context);
}

// Swapping is its own inverse: the same call with the same stages puts the metadata in and takes
// it out again. The vertex bit moves two entries, since the binning variant comes from the same
// stage.
void UlxLinkedProgram::ExchangeSpecializedShaders() {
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
