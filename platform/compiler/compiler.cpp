/*
 * Implements the C entry points of the compiler: sources and binaries come in, and results go back
 * in memory from the client's own callbacks. Compiling makes an intermediate binary per shader,
 * and linking reads those back into a Program, links it and describes its hardware shaders. A
 * program binary is written before linking, so loading one runs the same Link again. The entry
 * points that compile, link, load, validate or disassemble run their work inside Guard, which
 * turns exceptions into error codes. A context must exist first, because creating it also starts
 * the parser.
 */
#include <cstring>
#include <new>
#include <string>

#include "platform/compiler/binary.h"
#include "platform/compiler/codebuilder.h"
#include "platform/compiler/frontend.h"
#include "platform/compiler/limits.h"
#include "platform/compiler/linker.h"
#include "platform/compiler/pipelinecheck.h"
#include "platform/compiler/records.h"
#include "platform/compiler/resultmemory.h"
#include "platform/compiler/unread.h"
#include "platform/floatenvironment.h"
#include "tosc.h"

// The exported functions. Memory that runs out inside them is an error to the caller, never an
// exception.

using namespace tosc;

namespace {

constexpr uint32_t kMajorVersion = 1, kMinorVersion = 0;

// Holds a copy of the client's callbacks, so the caller's structure needn't outlive
// TOSCCreateContext.
struct Context {
    TOSC_CLIENT_INTERFACE client;
};

// Null data gives an empty view whatever `size` says, so a reader gets no bytes instead of a null
// pointer with a length.
std::string_view Bytes(const void* data, uint32_t size) {
    return data ? std::string_view(static_cast<const char*>(data), size) : std::string_view();
}

// Null for an empty text.
VOSK_METADATA_KESTRIX_INFO_LOG* MakeLog(const Context& context, const std::string& text) {
    if (text.empty()) return nullptr;
    // Header and text share one block, so a single free releases both. A text of 5 characters
    // takes the header and 6 bytes, the last for the closing zero, while `length` stays 5.
    void* memory = AllocateShaderMemory(context.client, TOSC_SHADERMEM_METADATA,
                                        sizeof(VOSK_METADATA_KESTRIX_INFO_LOG) + text.size() + 1);
    auto* log = static_cast<VOSK_METADATA_KESTRIX_INFO_LOG*>(memory);
    log->length = static_cast<uint32_t>(text.size());
    log->text = reinterpret_cast<char*>(log + 1);
    std::memcpy(log->text, text.c_str(), text.size() + 1);
    return log;
}

TOSC_METADATA_IRSHADER* MakeIrShader(const Context& context, std::string_view binary) {
    // The binary lies right behind its header in the same block, which is why
    // freeTOSCMetaDataIRShader has just one pointer to release.
    void* memory = AllocateShaderMemory(context.client, TOSC_SHADERMEM_BINARY,
                                        sizeof(TOSC_METADATA_IRSHADER) + binary.size());
    auto* shader = static_cast<TOSC_METADATA_IRSHADER*>(memory);
    shader->binary = shader + 1;
    shader->binarySize = static_cast<uint32_t>(binary.size());
    std::memcpy(shader->binary, binary.data(), binary.size());
    return shader;
}

// A vertex shader gets two records, the full one and then the one for binning; the other stages
// get just the full one.
void AddHardwareShader(const Shader& shader, const Program& program, const LinkedProgram& linked,
                       ResultMemory& memory, TOSC_LINKPROGRAM_RESULT* result) {
    const TOSC_METADATA_HWSHADER* full = nullptr;
    for (bool binning : {false, true}) {
        if (binning && shader.stage != ToscStage::Vertex) break;
        auto* record = memory.Array<TOSC_METADATA_HWSHADER>(1);
        // The full record has to be made first, since the binning record is built with a reference
        // to it. On the first pass `full` and `record` are the same object, and its symbols are in
        // place before BuildHardwareRecord sees it.
        if (!full) full = record;
        BuildSymbols(shader, program, binning, memory, record);
        record->hardware = BuildHardwareRecord(shader, program, linked, *full, binning, memory);
        result->hwShaders[result->hwShaderCount++] = record;
    }
}

// Links and describes `program`; the result is complete or, but for its log, untouched.
int Link(const Context& context, Program* program, bool wantBinary, TOSC_LINKPROGRAM_RESULT* result) {
    // Written ahead of LinkProgram, which takes the program by pointer and may change it.
    // TOSCLoadProgramBinary hands what it reads to Link, so the binary has to hold the state from
    // before linking.
    std::string binary = wantBinary ? WriteProgram(*program) : "";
    std::string log;
    LinkedProgram linked;
    bool good = LinkProgram(program, Limits(context.client), &linked, &log);
    // Stored before the outcome is looked at, so warnings of a good link reach the caller as well
    // as errors of a bad one.
    result->infoLog = MakeLog(context, log);
    if (!good) return kToscLinkFailed;

    // Filled aside and copied over at the end: an allocation that throws halfway then leaves no
    // half-made record in `result`.
    TOSC_LINKPROGRAM_RESULT complete{};
    ResultMemory memory(context.client);
    for (const Shader& shader : program->shaders)
        AddHardwareShader(shader, *program, linked, memory, &complete);
    for (uint32_t i = 0; i < complete.hwShaderCount; ++i) SpoilUnreadFields(complete.hwShaders[i]);
    const std::string& driverData = program->request.driverData;
    complete.driverData = driverData.empty() ? nullptr : memory.Text(driverData);
    complete.driverDataSize = static_cast<uint32_t>(driverData.size());
    if (wantBinary) {
        // This block isn't part of `memory`, so freeTOSCLinkResult releases it by itself. It comes
        // after the other allocations, so none of them can fail once it exists.
        complete.binary = AllocateShaderMemory(context.client, TOSC_SHADERMEM_BINARY, binary.size());
        complete.binarySize = static_cast<uint32_t>(binary.size());
        std::memcpy(complete.binary, binary.data(), binary.size());
    }
    // The copy below overwrites the whole result, and without this line the pointer to the log
    // would be lost.
    complete.infoLog = result->infoLog;
    complete.ownedMemory = memory.Release();
    *result = complete;
    return kToscOk;
}

LinkRequest ReadRequest(const TOSC_LINKPROGRAM_DATA& data) {
    LinkRequest request;
    // The kind of link shares `flags` with other bits such as kToscLinkWantBinary, so it is masked
    // out before it is compared.
    request.separable = (data.flags & kToscLinkKindMask) == kToscLinkSeparable;
    request.xfbInterleaved = data.xfbInterleaved;
    for (uint32_t i = 0; i < data.xfbVaryingCount; ++i) request.xfbVaryings.emplace_back(data.xfbVaryings[i]);
    if (data.attributes.present && data.attributes.list) {
        const TOSC_RESERVED_LOCATION_LIST& list = *data.attributes.list;
        for (uint32_t i = 0; i < list.count; ++i) {
            request.attributes.push_back({list.entries[i].name, list.entries[i].location});
        }
    }
    request.driverData = Bytes(data.driverData, data.driverDataSize);
    return request;
}

// Runs `body`; an exception of the standard library becomes kToscError.
template <class Body>
int Guard(Body&& body) {
    // Declared outside the try block, so it lasts until the body or the handler has returned.
    const FloatEnvironment environment;  // constants are folded
    try {
        return body();
    } catch (const std::exception&) {
        // std::bad_alloc ends up here too. What the body had already put in the result stays, so a
        // log may come with this error and still has to be freed.
        return kToscError;
    }
}

}  // namespace

extern "C" {

void* TOSCCreateContext(const TOSC_CLIENT_INTERFACE* client) {
    // Results are made and released through these two callbacks, so a client without either gets
    // no context.
    if (!client || !client->allocateShaderMem || !client->freeShaderMem) return nullptr;
    StartParser();
    // This function has no Guard around it, so failing memory must show as null and not as an
    // exception.
    return new (std::nothrow) Context{*client};
}

void TOSCDestroyContext(void* context) {
    delete static_cast<Context*>(context);
}

void TOSCGetCompilerVersion(uint32_t* major, uint32_t* minor) {
    *major = kMajorVersion;
    *minor = kMinorVersion;
}

int TOSCCompileToIRShader(void* context, const TOSC_SRCSHADER* source, TOSC_COMPILETOIR_RESULT* result) {
    // CompileSource uses the stage as an index into a table, so None and the values above it are
    // turned away first.
    if (source->stage >= ToscStage::None || !source->source) return kToscError;
    return Guard([&] {
        const Context& compiler = *static_cast<Context*>(context);
        // The size is an upper bound, and a zero byte ends the source sooner: with a size of 100
        // and a zero at offset 40, 40 characters are compiled.
        std::string_view text(source->source, strnlen(source->source, source->sourceSize));
        Shader shader;
        std::string log;
        bool good = CompileSource(source->stage, text, Limits(compiler.client), &shader, &log);
        result->infoLog = MakeLog(compiler, log);
        if (!good) return kToscCompileFailed;
        result->irShader = MakeIrShader(compiler, WriteShader(shader));
        return kToscOk;
    });
}

int TOSCLoadShaderBinary(void* context, const void* binary, uint32_t size, const void*, uint32_t,
                         TOSC_COMPILETOIR_RESULT* result) {
    return Guard([&] {
        const Context& compiler = *static_cast<Context*>(context);
        Shader shader;
        // The shader is read just to check the binary; what the caller gets back is a copy of the
        // same bytes, not a newly written form.
        if (!ReadShader(Bytes(binary, size), &shader)) {
            result->infoLog = MakeLog(compiler, "ERROR: not a shader binary of this compiler\n");
            return kToscError;
        }
        result->irShader = MakeIrShader(compiler, Bytes(binary, size));
        return kToscOk;
    });
}

int TOSCLinkProgram(void* context, uint32_t shaderCount, const TOSC_SRCSHADER_IRSHADER* const* shaders,
                    const TOSC_LINKPROGRAM_DATA* request, TOSC_LINKPROGRAM_RESULT* result) {
    return Guard([&] {
        Program program;
        program.request = ReadRequest(*request);
        for (uint32_t i = 0; i < shaderCount; ++i) {
            const TOSC_METADATA_IRSHADER* shader = shaders[i]->irShader;
            // A failed compile leaves `irShader` unset, so a null here is reported as a failed
            // compile, as are bytes that can't be read.
            if (!shader ||
                !ReadShader(Bytes(shader->binary, shader->binarySize), &program.shaders.emplace_back())) {
                return kToscCompileFailed;
            }
        }
        return Link(*static_cast<Context*>(context), &program, request->flags & kToscLinkWantBinary, result);
    });
}

int TOSCLoadProgramBinary(void* context, const void* binary, uint32_t size, TOSC_LINKPROGRAM_RESULT* result) {
    return Guard([&] {
        const Context& compiler = *static_cast<Context*>(context);
        Program program;
        if (!ReadProgram(Bytes(binary, size), &program)) {
            result->infoLog = MakeLog(compiler, "ERROR: not a program binary of this compiler\n");
            return kToscLinkFailed;
        }
        // No binary is asked for, because the caller already holds the one it passed in; the
        // result's binary stays null with size 0.
        return Link(compiler, &program, false, result);
    });
}

int TOSCValidateProgram(void* context, uint32_t programCount, const TOSC_LINKPROGRAM_RESULT* const* programs,
                        TOSC_VALIDATEPROGRAM_RESULT* result) {
    return Guard([&] {
        std::string log;
        if (CheckPipeline({programs, programCount}, &log)) return kToscOk;
        result->infoLog = MakeLog(*static_cast<Context*>(context), log);
        return kToscValidationFailed;
    });
}

// Hardware shaders are never patched: their code doesn't depend on the state that a patch would carry.
int TOSCPatchShader(void*, const TOSC_PATCHSHADER_INPUT*, void*) {
    return kToscError;
}

int TOSCDisassembleHwShader(void* context, E_TOSC_ASICFAMILIY, const void* code, uint32_t size, uint32_t,
                            ToscTextOutput output) {
    return Guard([&] {
        std::string text = ListCode(code, size);
        if (text.empty()) return kToscError;
        // The text is a local string, so the callback has to copy whatever it wants to keep after
        // it returns.
        output(static_cast<Context*>(context)->client.clientData, text.c_str());
        return kToscOk;
    });
}

// Counterpart of Link: log, binary and the records' memory were allocated separately and are
// released separately. The result is zeroed afterwards so that no pointer to released memory
// remains in it.
void freeTOSCLinkResult(const TOSC_METADATA_FREE* how, TOSC_LINKPROGRAM_RESULT* result) {
    if (!result) return;
    freeTOSCMetaDataInfoLog(how, result->infoLog);
    FreeShaderMemory(*how, TOSC_SHADERMEM_BINARY, result->binary);
    ResultMemory::Free(*how, result->ownedMemory);
    *result = {};
}

void freeTOSCMetaDataIRShader(const TOSC_METADATA_FREE* how, TOSC_METADATA_IRSHADER* irShader) {
    FreeShaderMemory(*how, TOSC_SHADERMEM_BINARY, irShader);
}

void freeTOSCMetaDataInfoLog(const TOSC_METADATA_FREE* how, VOSK_METADATA_KESTRIX_INFO_LOG* infoLog) {
    FreeShaderMemory(*how, TOSC_SHADERMEM_METADATA, infoLog);
}

void freeTOSCMetaDataPatchedHwShader(const TOSC_METADATA_FREE*, void*) {}  // none is ever made
}
