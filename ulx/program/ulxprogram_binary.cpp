/*
 * Loads a program from a binary, hands its binary out, and keeps binaries in a blob cache, from
 * which a program can be had without its shaders being compiled into one again. A binary passes
 * through the compiler's blob reader and then through Install, whose success ends up in `linked`.
 * With deferred status the loaded link may be parked in pendingLink instead. Handing out or saving
 * a binary reads `result`, so the link has to be finished by then.
 */
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/program/ulxshader.h"
#include "ulx/program/ulxshadercompiler.h"

UlxStatus UlxProgram::LoadProgramBinary(UlxContext* context, std::span<const u8> binary) {
    ForgetLink();
    if (!xfbVaryings.ValidateXFbVaryingsPreLink()) return UlxStatus::Failed;
    compiler->Log("\n==== glProgramBinary ====\nProgram ID: %u\n", Name());
    UlxXFbVaryings stored;
    UlxToscCompileProgramData* loaded = compiler->LoadProgramBinaryBlob(binary, &stored, &infoLog);
    if (!loaded) return UlxStatus::Failed;

    const bool replaces = stored.count != 0;
    // A link is left open only if neither the binary nor the program captures outputs. Ok then
    // means no more than that the blob could be read.
    if (context->settings->deferredCompileStatus && !replaces && xfbVaryings.count == 0) {
        pendingLink = loaded;
        pendingOrigin = {.separable = separable};
        return UlxStatus::Ok;
    }
    linked = Install(context, loaded, replaces ? stored : xfbVaryings, {.separable = separable});
    // Swapped only after Install has succeeded, so that a failed load doesn't replace the
    // varyings.
    if (linked && replaces) xfbVaryings.Swap(&stored);
    return linked ? UlxStatus::Ok : UlxStatus::Failed;
}

std::span<const u8> UlxProgram::GetProgramBinary(UlxContext* context) {
    if (!IsLinked(context)) return {};
    return {static_cast<const u8*>(result->GetBinary()), result->GetBinaryLength()};
}

UlxBlobKey UlxProgram::GenerateBlobCacheKey(const UlxContext* context) const {
    UlxBlobKey key(*context->device->environment);
    for (const UlxShader* shader : shaders) {
        if (!shader) continue;
        UlxDigest options;
        compiler->AddOptions(*context, shader->Stage(), &options);
        key.Append(shader->CompiledId().hash);
        key.Prove(shader->CompiledId().digest);
        key.Prove(options.Value());
    }
    key.Append(xfbVaryings.bufferMode);
    // The count ahead of the names keeps two captured names apart from one captured name followed
    // by an attribute name.
    key.Append(xfbVaryings.count);
    for (u32 i = 0; i < xfbVaryings.count; ++i) key.Append(std::string_view(xfbVaryings.names[i]));
    for (const UlxAttribBinding* binding : attribBindings) {
        key.Append(std::string_view(binding->name));
        key.Append(binding->location);
    }
    return key;
}

bool UlxProgram::LoadBinaryFromBlobCache(UlxContext* context, const UlxBlobKey& key) {
    UlxBlob binary;
    if (!context->blobCache.Load(key, &binary)) return false;
    UlxXFbVaryings stored;
    UlxToscCompileProgramData* loaded = compiler->LoadProgramBinaryBlob(binary.Bytes(), &stored, nullptr);
    // The key covers the program's own varyings, so these are used and the stored ones dropped.
    linked = loaded && Install(context, loaded, xfbVaryings, AttachedOrigin());
    if (!linked) infoLog.Clear();  // the shaders are linked now
    return linked;
}

void UlxProgram::SaveBinaryToBlobCache(const UlxContext* context, const UlxBlobKey& key) const {
    std::span binary(static_cast<const u8*>(result->GetBinary()), result->GetBinaryLength());
    if (u32 stored = context->blobCache.Store(key, binary)) {
        compiler->Log("Cached program binary size: CompressedLength = %u, unCompressedLength = %u \n", stored,
                      u32(binary.size()) + UlxBlobCache::kTailSize);
    }
}
