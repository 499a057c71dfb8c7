/*
 * Links the attached shaders or loads a program binary, and puts what comes of it in place in one
 * step. Link and LoadProgramBinary gather what they make in an Outcome, which Conclude moves into
 * the program under the namespace lock of the share group. MakeLinked does the work in between,
 * unless the status is deferred: then the compiled link waits in pendingLink until
 * AcquireLinkStatus finishes it. The mutex nextLink keeps links and loads of one program from
 * overlapping, and is taken before the namespace lock.
 */
#include <algorithm>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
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
    // Stays false without a shader, which fails even a separable program.
    bool any = false;
    for (UlxShader* shader : shaders) {
        if (!shader) continue;
        any = true;
        if (!shader->CompileStatus(context)) return false;
    }
    auto has = [&](UlxShaderStage stage) { return shaders[u32(stage)] != nullptr; };
    bool whole =
        (has(UlxShaderStage::Vertex) && has(UlxShaderStage::Fragment)) || has(UlxShaderStage::Compute);
    // Both or neither: TessControl without TessEvaluation gives true == false, so a program that
    // isn't separable isn't ready.
    bool tessellates = has(UlxShaderStage::TessControl) == has(UlxShaderStage::TessEvaluation);
    return any && (separable || (whole && tessellates));
}

// Interleaved outputs share one limit and are summed, separate ones are checked one by one. Two
// plain vec4 outputs count 4 each and pass the separate limit of 4, while a vec4 array of size 2
// counts 8 and fails it. With maxStageIoVectors at 16 the interleaved limit is 4 * 16 = 64, and
// both cases pass with a sum of 8. An output of zero components fails in either mode.
bool ValidateXFbVaryingsPostLink(const UlxProgramResult& result, const UlxXFbVaryings& varyings,
                                 const UlxSettings& settings) {
    bool interleaved = varyings.bufferMode == GL_INTERLEAVED_ATTRIBS;
    const u32 limit = interleaved ? 4 * settings.maxStageIoVectors : kXfbSeparateComponents;
    // 64 bits, so that a long list can't wrap around to a small sum.
    u64 sum = 0;
    for (u32 i = 0; i < varyings.count; ++i) {
        UlxCapturedOutput output = result.FindCapturedOutput(varyings.names[i]);
        u32 components = UlxShapeOf(output.type).Values() * output.arraySize;
        sum += components;
        if (components == 0 || (interleaved ? sum : components) > limit) return false;
    }
    return true;
}

std::span<const u8> BinaryOf(const UlxLinkedProgram& program) {
    return {static_cast<const u8*>(program.result->GetBinary()), program.result->GetBinaryLength()};
}

}  // namespace

// What a link or a program binary leads to. The program stays as it was until all of it is there.
struct UlxProgram::Outcome {
    explicit Outcome(UlxContext* context) : pipeline(context) {}

    UlxInfoLog log;
    UlxRef<UlxPipeline> pipeline;  // made of the new result
    // Left to whoever asks for the status first.
    UlxToscCompileProgramData* open = nullptr;
    UlxLinkOrigin openOrigin;
    // A binary brings its own.
    UlxXFbVaryings varyings;
    bool replacesVaryings = false;
    bool settlesOpenLink = false;  // which it has used up
};

UlxStatus UlxProgram::Link(UlxContext* context) {
    // Held to the end, so that one link is concluded before the next one starts.
    const UlxMutexLock lock(&nextLink);
    Outcome outcome(context);
    return Conclude(context, LinkShaders(context, &outcome), &outcome);
}

UlxStatus UlxProgram::LinkShaders(UlxContext* context, Outcome* outcome) {
    const UlxSettings& settings = *context->settings;
    if (!xfbVaryings.ValidateXFbVaryingsPreLink()) return UlxStatus::Failed;
    // Used from here on instead of the program's own list, so that the check, the cache key and
    // the compiler see the same shaders.
    const UlxHeldShaders attached(context, *this);
    if (!ReadyForLink(context, attached.All(), separable)) {
        for (const UlxShader* shader : attached.All()) {
            if (shader && shader->infoLog.Text()) outcome->log.Append(shader->infoLog.Text());
        }
        return UlxStatus::Failed;
    }

    UlxLinkOrigin from = {.separable = separable};
    for (u32 i = 0; i < kUlxShaderStageCount; ++i) {
        if (attached[i]) from.shaders[i] = attached[i]->CompiledId();
    }
    const bool caches = settings.programBlobCache && !settings.disableProgramBinaries && !separable;
    // A hit is made ready at once, even when the status could be deferred. A failure on this way
    // falls through to the compiler.
    if (caches &&
        LoadBinaryFromBlobCache(context, GenerateBlobCacheKey(context, attached.All()), from, outcome)) {
        return UlxStatus::Ok;
    }
    UlxToscCompileProgramData* newLink =
        compiler->CompileProgram(context, *this, attached.All(), nullptr, &outcome->log);
    if (!newLink) return UlxStatus::Failed;
    // Captured outputs have to be checked against the result, so a link that has some is finished
    // now. A link left open returns before the save below.
    if (settings.deferredCompileStatus && xfbVaryings.count == 0) {
        outcome->open = newLink;
        outcome->openOrigin = from;
        return UlxStatus::Ok;
    }
    ULX_TRY(MakeLinked(context, newLink, xfbVaryings, from, outcome));
    if (caches) SaveBinaryToBlobCache(context, GenerateBlobCacheKey(context, attached.All()), *outcome);
    return UlxStatus::Ok;
}

UlxStatus UlxProgram::LoadProgramBinary(UlxContext* context, std::span<const u8> binary) {
    const UlxMutexLock lock(&nextLink);
    Outcome outcome(context);
    return Conclude(context, LoadBinary(context, binary, &outcome), &outcome);
}

UlxStatus UlxProgram::LoadBinary(UlxContext* context, std::span<const u8> binary, Outcome* outcome) {
    if (!xfbVaryings.ValidateXFbVaryingsPreLink()) return UlxStatus::Failed;
    compiler->Log("\n==== glProgramBinary ====\nProgram ID: %u\n", Name());
    UlxToscCompileProgramData* loaded =
        compiler->LoadProgramBinaryBlob(binary, &outcome->varyings, &outcome->log);
    if (!loaded) return UlxStatus::Failed;

    // A binary with two varyings replaces those of the program, one with none leaves them in
    // force. In both cases the captured outputs are checked now; the load can stay open only when
    // there are none on either side.
    outcome->replacesVaryings = outcome->varyings.count != 0;
    if (context->settings->deferredCompileStatus && !outcome->replacesVaryings && xfbVaryings.count == 0) {
        outcome->open = loaded;
        outcome->openOrigin = {.separable = separable};
        return UlxStatus::Ok;
    }
    return MakeLinked(context, loaded, outcome->replacesVaryings ? outcome->varyings : xfbVaryings,
                      {.separable = separable}, outcome);
}

// Finishes an open link on the first call. A second caller waits for the lock, finds pendingLink
// null and just reads `linked`. nextLink isn't taken here: Link holds it while Conclude takes the
// namespace lock, and the reverse order could deadlock.
bool UlxProgram::AcquireLinkStatus(UlxContext* context) {
    // Two contexts may ask at once.
    const UlxNamespaceLock lock(*context->shareGroup->programs);
    if (pendingLink) {
        Outcome outcome(context);
        // MakeLinked takes the open link over, so Conclude must only clear pendingLink and not
        // delete what was in it.
        outcome.settlesOpenLink = true;
        // The status shows in `linked`. A link that captures outputs isn't left open.
        (void)Conclude(context, MakeLinked(context, pendingLink, {}, pendingOrigin, &outcome), &outcome);
    }
    return linked;
}

// Makes what draws need of the new link, which it takes over.
UlxStatus UlxProgram::MakeLinked(UlxContext* context, UlxToscCompileProgramData* newLink,
                                 const UlxXFbVaryings& varyings, const UlxLinkOrigin& origin,
                                 Outcome* outcome) {
    const UlxSettings& settings = *context->settings;
    UlxProgramResult* result = nullptr;
    const UlxStatus status = UlxProgramResult::Create(newLink, settings, &result);
    if (status == UlxStatus::Failed)
        outcome->log.Append("The program has a binding, a size or a count beyond those of the GPU.\n");
    if (status != UlxStatus::Ok) return UlxStatus::Failed;

    const auto made = UlxRef<UlxLinkedProgram>::Share(context, HwCreateLinkedProgram());
    if (!made) {
        // No linked program holds the result yet, so it's deleted here. Once made->result is set,
        // the later failures just return.
        delete result;
        return UlxStatus::Failed;
    }
    made->program = this;
    made->programName = Name();
    made->result = result;
    made->origin = origin;
    if (!ValidateXFbVaryingsPostLink(*result, varyings, settings)) {
        outcome->log.Append("Transform feedback can't capture all of these outputs.\n");
        return UlxStatus::Failed;
    }
    made->tables = UlxProgramTables::Create(*result, settings);
    if (!made->tables || made->HwProcessProgramResult(context) != UlxStatus::Ok) return UlxStatus::Failed;
    UlxPipeline* pipeline = nullptr;
    if (UlxPipeline::Create(context, made.Get(), &pipeline) != UlxStatus::Ok) return UlxStatus::Failed;
    // Set after the last step that can fail, so that an outcome with a pipeline is one that
    // succeeded. Conclude relies on this.
    outcome->pipeline = UlxRef<UlxPipeline>::Share(context, pipeline);
    compiler->DumpBinaries(result->Linked());
    return UlxStatus::Ok;
}

// Shows all contexts how the link has ended.
UlxStatus UlxProgram::Conclude(UlxContext* context, UlxStatus status, Outcome* outcome) {
    if (status != UlxStatus::Ok && context->settings->logLinkFailures) outcome->log.WriteToSystemLog();
    const UlxNamespaceLock lock(*context->shareGroup->programs);
    infoLog.Swap(&outcome->log);
    // A failed or open link brings no pipeline, so the former linked program stays in place.
    if (outcome->pipeline) {
        if (linkedProgram) linkedProgram->replaced.store(true, std::memory_order_relaxed);
        // Who draws with the old one keeps it.
        UlxPipeline* old = std::exchange(internalPipeline, outcome->pipeline.Release());
        // The outcome belongs to the caller, which puts off letting go of the old pipeline until
        // Conclude has returned.
        if (old && old->LoseProgram()) outcome->pipeline = UlxRef(context, old);
        linkedProgram = internalPipeline->ActiveProgram();
        linkedProgram->number = ++linkCount;
        if (outcome->replacesVaryings) xfbVaryings.Swap(&outcome->varyings);
    }
    // Who asks without the lock looks for an open link first.
    if (!outcome->open) linked = status == UlxStatus::Ok;
    pendingOrigin = outcome->openOrigin;
    UlxToscCompileProgramData* earlier = pendingLink.exchange(outcome->open);
    // An earlier link that nobody asked about is dropped here, whether the new one succeeded,
    // failed or stays open.
    if (!outcome->settlesOpenLink) delete earlier;
    return status;
}

std::span<const u8> UlxProgram::GetProgramBinary(UlxContext* context) {
    if (!IsLinked(context)) return {};
    return BinaryOf(*linkedProgram);
}

// Built once for the lookup and again for the save, from the shaders passed in rather than the
// program's list. The compiler's options go in per shader, and empty stages add nothing.
UlxBlobKey UlxProgram::GenerateBlobCacheKey(const UlxContext* context,
                                            std::span<UlxShader* const> linkedShaders) const {
    UlxBlobKey key(*context->device->environment);
    for (const UlxShader* shader : linkedShaders) {
        if (!shader) continue;
        UlxDigest options;
        compiler->AddOptions(*context, shader->Stage(), &options);
        key.Append(shader->CompiledId().hash);
        key.Prove(shader->CompiledId().digest);
        key.Prove(options.Value());
    }
    key.Append(xfbVaryings.bufferMode);
    key.Append(xfbVaryings.count);
    for (u32 i = 0; i < xfbVaryings.count; ++i) key.Append(std::string_view(xfbVaryings.names[i]));
    for (const UlxAttribBinding* binding : attribBindings) {
        key.Append(std::string_view(binding->name));
        key.Append(binding->location);
    }
    return key;
}

bool UlxProgram::LoadBinaryFromBlobCache(UlxContext* context, const UlxBlobKey& key,
                                         const UlxLinkOrigin& origin, Outcome* outcome) {
    UlxBlob binary;
    if (!context->blobCache.Load(key, &binary)) return false;
    UlxXFbVaryings stored;
    // No log is passed for the blob, and what MakeLinked may add is cleared below, so a cache
    // entry that can't be used leaves no messages in the log of the link that follows.
    UlxToscCompileProgramData* loaded = compiler->LoadProgramBinaryBlob(binary.Bytes(), &stored, nullptr);
    if (loaded && MakeLinked(context, loaded, xfbVaryings, origin, outcome) == UlxStatus::Ok) return true;
    outcome->log.Clear();  // the shaders are linked now
    return false;
}

void UlxProgram::SaveBinaryToBlobCache(const UlxContext* context, const UlxBlobKey& key,
                                       const Outcome& outcome) const {
    // The outcome has to hold a pipeline by now. linkedProgram can't serve here, as it changes
    // only in Conclude.
    const std::span<const u8> binary = BinaryOf(*outcome.pipeline->ActiveProgram());
    if (u32 stored = context->blobCache.Store(key, binary)) {
        compiler->Log("Cached program binary size: CompressedLength = %u, unCompressedLength = %u \n", stored,
                      u32(binary.size()) + UlxBlobCache::kTailSize);
    }
}
