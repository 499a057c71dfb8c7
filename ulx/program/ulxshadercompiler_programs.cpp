/*
 * Carries a program through the shader compiler library: linking it from its shaders, loading it
 * from a stored binary, and checking that linked programs fit together. For a link, a request on
 * the stack gathers the program's settings and stays alive until the library has answered, because
 * the library is given pointers into it. Inputs are prepared first, the mutex is held just for the
 * library call, and its result is then logged and turned into an object for the caller or null.
 * Driver data ties the two routes together: a link hands it to the library, and a load reads it
 * back from the library's result.
 */
#include "ulx/device/ulxsettings.h"
#include "ulx/program/ulxdriverdata.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/program/ulxshader.h"
#include "ulx/program/ulxshadercompiler.h"
#include "ulx/program/ulxshadersource.h"
#include "ulx/util/ulxmem.h"

namespace {

// What the library is asked for, with the memory behind it.
class LinkRequest {
public:
    // UlxCallocArray made the entries, so they go back through UlxFree. They stay null when the
    // program has no attribute bindings.
    ~LinkRequest() { UlxFree(attributes.entries); }
    UlxStatus Init(const UlxProgram& program);
    void SetSpecializationValues(const UlxSpecialization& from);

    // Once filled, this points into the members below, so the request must neither move nor die
    // before the link call returns.
    TOSC_LINKPROGRAM_DATA data = {};

private:
    UlxStatus SaveReservedAttribList(const UlxProgram& program);

    // Holds the serialized varyings; data.driverData points at its bytes, so it must not be
    // written to after Init.
    UlxBlob driverData;
    TOSC_RESERVED_LOCATION_LIST attributes = {};
    TOSC_SPECIALIZATION_VALUE value = {};
    TOSC_SPECIALIZATION_INFO specialization = {};
};

// The names of the varyings are borrowed from the program, not copied, so the program must keep
// them unchanged until the link is over.
UlxStatus LinkRequest::Init(const UlxProgram& program) {
    UlxWriteDriverData(program.xfbVaryings, &driverData);
    if (driverData.Failed()) return UlxStatus::OutOfMemory;
    data.driverData = driverData.Data();
    data.driverDataSize = driverData.Size();
    data.xfbInterleaved = program.xfbVaryings.bufferMode == GL_INTERLEAVED_ATTRIBS;
    data.xfbVaryingCount = program.xfbVaryings.count;
    data.xfbVaryings = program.xfbVaryings.names;
    data.flags = program.separable ? kToscLinkSeparable : kToscLinkWhole;
    return program.attribBindings.count != 0 ? SaveReservedAttribList(program) : UlxStatus::Ok;
}

// Called only with at least one binding. The destructor frees the array on the failure path as
// well.
UlxStatus LinkRequest::SaveReservedAttribList(const UlxProgram& program) {
    attributes.entries =
        UlxCallocArray<TOSC_RESERVED_LOCATION>(program.attribBindings.count, UlxMemType::Compiler);
    if (!attributes.entries) return UlxStatus::OutOfMemory;
    for (const UlxAttribBinding* binding : program.attribBindings) {
        // The count grows with each entry written, so it ends equal to the number of bindings the
        // array was sized for.
        attributes.entries[attributes.count++] = {binding->name, binding->location, -1};
    }
    data.attributes = {1, &attributes};
    return UlxStatus::Ok;
}

// Parameter and data pointers are taken over as they are, so the specialization has to outlive the
// link.
void LinkRequest::SetSpecializationValues(const UlxSpecialization& from) {
    value = {.one = 1, .parameter = from.parameter, .data = from.data, .dataSize = from.dataSize};
    for (u32 stage = 0; stage < kUlxShaderStageCount; ++stage) {
        // Stage bits change numbering here: bit 1 of the input means UlxShaderStage::Fragment, and
        // the bit set for it is the one at the value of ToscStage::Fragment. Copying the mask
        // directly would mix up the two orders.
        if (from.stages >> stage & 1) value.flags |= 1u << u32(ToscStageOf(UlxShaderStage(stage)));
    }
    specialization = {1, &value};
    data.specialization = &specialization;
}

// Only a vertex shader has its variant looked at, since it alone comes in a binning form.
const char* HeadingOf(const VOSK_METADATA_HWSHADER& shader) {
    switch (shader.stage) {
        case ToscStage::Vertex:
            return shader.variant & kVoskBinningVariant ? "Vertex Binning" : "Vertex";
        case ToscStage::TessControl:
            return "TessControl";
        case ToscStage::TessEvaluation:
            return "TessEval";
        case ToscStage::Geometry:
            return "Geometry";
        case ToscStage::Fragment:
            return "Fragment";
        case ToscStage::Compute:
            return "Compute";
        case ToscStage::None:
            break;
    }
    return nullptr;
}

}  // namespace

// The object returned owns the link result. Failures before and during the link delete it here, so
// the caller gets either a finished program or null.
UlxToscCompileProgramData* UlxShaderCompiler::CompileProgram(UlxContext* context, const UlxProgram& program,
                                                             std::span<UlxShader* const> shaders,
                                                             const UlxSpecialization* specialization,
                                                             UlxInfoLog* log) {
    LinkRequest request;
    auto linked = new (std::nothrow) UlxToscCompileProgramData;
    if (!linked || request.Init(program) != UlxStatus::Ok) {
        delete linked;
        return nullptr;
    }
    if (specialization) request.SetSpecializationValues(*specialization);
    // Set before the library fills in the link, so that it is in place on the failure path too,
    // where the object is deleted.
    linked->freeRecord = &freeRecord;
    linked->extraCodeSize = extraCodeSize;
    if (!settings.disableProgramBinaries) request.data.flags |= kToscLinkWantBinary;

    // Room for one shader a stage: no more than six of the span's pointers may be non-null. The
    // pointers refer to the entries, which therefore live in a fixed array that never moves.
    TOSC_SRCSHADER_IRSHADER entries[kUlxShaderStageCount];
    const TOSC_SRCSHADER_IRSHADER* pointers[kUlxShaderStageCount];
    u32 count = 0;
    for (UlxShader* shader : shaders) {
        if (!shader) continue;
        // Options and compiled shaders are fetched before the mutex is taken, leaving only the
        // link itself under it.
        entries[count] = {Options(*context, shader->Stage()), shader->Compiled(context)};
        pointers[count] = &entries[count];
        ++count;
    }
    LogLink(program, shaders);
    int result;
    {
        UlxMutexLock lock(&mutex);
        result = TOSCLinkProgram(library, count, pointers, &request.data, &linked->link);
    }
    LogLinkResult(result);
    if (result == kToscOk) return linked;
    // Text is passed on for a failed link only; after other failures the caller's log stays as it
    // was.
    if (result == kToscLinkFailed && linked->link.infoLog) {
        log->Append({linked->link.infoLog->text, linked->link.infoLog->length});
    }
    delete linked;
    return nullptr;
}

UlxToscCompileProgramData* UlxShaderCompiler::LoadProgramBinaryBlob(std::span<const u8> binary,
                                                                    UlxXFbVaryings* varyings,
                                                                    UlxInfoLog* log) {
    auto loaded = new (std::nothrow) UlxToscCompileProgramData;
    if (!loaded) return nullptr;
    loaded->freeRecord = &freeRecord;
    loaded->extraCodeSize = extraCodeSize;
    TOSC_LINKPROGRAM_RESULT& link = loaded->link;
    int result;
    {
        UlxMutexLock lock(&mutex);
        result = TOSCLoadProgramBinary(library, binary.data(), u32(binary.size()), &link);
    }
    // Done whatever the result, so a load that succeeds can still leave text in the log.
    if (link.infoLog && log) log->Append({link.infoLog->text, link.infoLog->length});
    if (result == kToscOk) {
        std::span driverData(static_cast<const u8*>(link.driverData), link.driverDataSize);
        // Driver data that can't be read turns a good load into a failed link, so the one check
        // below covers both cases.
        if (UlxReadDriverData(driverData, varyings) != UlxStatus::Ok) result = kToscLinkFailed;
    }
    LogLinkResult(result);
    if (result != kToscOk) {
        delete loaded;
        return nullptr;
    }
    // The application gets the same bytes back.
    if (!settings.disableProgramBinaries && !link.binary) {
        // Reached only when the library returned no binary of its own. The copy comes from the
        // allocator that the library is given as its client, so it can be freed like the library's
        // memory. If allocation fails, the program still loads, without a binary.
        link.binary = client.allocateShaderMem(this, TOSC_SHADERMEM_BINARY, u32(binary.size()));
        if (link.binary) {
            std::memcpy(link.binary, binary.data(), binary.size());
            link.binarySize = u32(binary.size());
        }
    }
    return loaded;
}

bool UlxShaderCompiler::ValidatePrograms(std::span<const TOSC_LINKPROGRAM_RESULT* const> programs,
                                         UlxInfoLog* log) {
    Log("\n==== TOSCValidateProgram ====\n");
    TOSC_VALIDATEPROGRAM_RESULT validation = {};
    int result;
    {
        UlxMutexLock lock(&mutex);
        result = TOSCValidateProgram(library, u32(programs.size()), programs.data(), &validation);
    }
    LogResult(result, {{kToscValidationFailed, "failed validation"}, {kToscError, "error"}},
              "unhandled or unexpected validation error");
    // Called for every result, as it also frees the library's log; a null target drops the text
    // unless validation failed.
    TakeLog(validation.infoLog, result == kToscValidationFailed ? log : nullptr);
    return result == kToscOk;
}

void UlxShaderCompiler::LogLink(const UlxProgram& program, std::span<UlxShader* const> shaders) const {
    // Tested up front to spare the walk over varyings and shaders when nothing would be written.
    if (!settings.shaderCompilerLog) return;
    Log("\n==== glLinkProgram ====\nProgram ID: %u\n", program.Name());
    if (const UlxXFbVaryings& varyings = program.xfbVaryings; varyings.count != 0) {
        Log("\n==== Bound TF info ====\n");
        for (u32 i = 0; i < varyings.count; ++i) LogText(varyings.names[i]);
        Log("\nInterleaved : %s\n=======================\n",
            varyings.bufferMode == GL_INTERLEAVED_ATTRIBS ? "TRUE" : "FALSE");
    }
    for (const UlxShader* shader : shaders) {
        if (!shader) continue;
        Log("Source Hash: %08X\n", shader->CompiledId().hash);
        LogSource(shader->Stage(), shader->Source());
        Log("Info Log:\n");
        LogText(shader->infoLog.Text());
    }
}

void UlxShaderCompiler::DumpBinaries(const TOSC_LINKPROGRAM_RESULT& linked) {
    if (!settings.shaderCompilerLog) return;
    for (u32 i = 0; i < linked.hwShaderCount; ++i) {
        const VOSK_METADATA_HWSHADER& shader = *linked.hwShaders[i]->hardware;
        Log("Disassembly For %s Stage\n", HeadingOf(shader));
        // The text is allocated anew for each shader and belongs to this loop, which frees it once
        // logged.
        char* text = DisassembleShader(shader.code, shader.codeSize);
        LogText(text);
        UlxFree(text);
    }
}
