/*
 * Keeps a shader's source and the outcome of its last compile, and avoids compiling when the blob
 * cache already has the result. Compile only notes that a cached binary exists; Compiled loads it
 * when a link asks, and compiles again if the cache has lost it by then. That fallback needs the
 * source of the last compile, so SetSourceStrings sets it aside when a new one arrives. compiledId
 * ties these steps together, as the cache key is made from it.
 */
#include "ulx/program/ulxshader.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxenvironment.h"
#include "ulx/program/ulxshadercompiler.h"
#include "ulx/util/ulxmem.h"

UlxStatus UlxShader::Create(UlxContext* context, UlxShaderStage stage, UlxShader** shader) {
    *shader = new (std::nothrow) UlxShader(stage, context->device->shaderCompiler);
    return *shader ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}

UlxStatus UlxShader::Restore(UlxContext* context, UlxShaderStage stage, const UlxShaderId& id,
                             UlxShader** shader) {
    // A new shader has no source, so the id given here is all that the cache key can be built
    // from. The load is tried at once, because nothing could be compiled in its place later.
    ULX_TRY(Create(context, stage, shader));
    (*shader)->compiledId = id;
    if ((*shader)->LoadBinaryFromBlobCache(context)) return UlxStatus::Ok;
    (*shader)->Destroy(context);
    *shader = nullptr;
    return UlxStatus::Failed;
}

void UlxShader::Destroy(UlxContext*) {
    DiscardCompiled();
    delete this;
}

UlxStatus UlxShader::SetSourceStrings(u32 count, const char* const* strings, const i32* lengths) {
    if (!strings) return UlxStatus::Ok;
    const UlxMutexLock lock(&mutex);
    // Only the first replacement after a compile saves the source. A second one would otherwise
    // overwrite it with a source that was never compiled. Once the binary is loaded, nothing needs
    // the old source.
    if (inBlobCache && !compiled && !replacedSource.Exists()) replacedSource.TakeFrom(&source);
    return source.Set(count, strings, lengths);
}

void UlxShader::DiscardCompiled() {
    if (compiled) compiler->FreeShader(compiled);
    compiled = nullptr;
    inBlobCache = false;
    replacedSource.Clear();
}

UlxStatus UlxShader::Compile(UlxContext* context) {
    const UlxSettings& settings = *context->settings;
    const UlxMutexLock lock(&mutex);
    DiscardCompiled();
    infoLog.Clear();
    failureUnreported = false;
    if (!source.Exists()) return UlxStatus::Failed;

    // Before the cache is asked: it mustn't keep the substitute under the hash of the original.
    u32 originalHash = source.Hash();
    source.SubstituteShader(stage, UlxShaderSubstitutionMode(settings.shaderSubstitutionMode));
    if (source.Hash() != originalHash) {
        compiler->Log("Shader Substitution: Replaced %08x with %08x\n", originalHash, source.Hash());
    }
    // Taken after the substitution, so the id describes the source that is really compiled.
    // GenerateBlobCacheKey reads it, so it must be set before the cache is asked.
    compiledId = IdentifyCompile(context, source);
    if (settings.shaderBlobCache && context->blobCache.get) {
        inBlobCache = context->blobCache.Contains(GenerateBlobCacheKey(context));
        if (inBlobCache) return UlxStatus::Ok;
    }
    compiled = compiler->CompileShader(*context, stage, source, &infoLog);
    // Remembers a failure until CompileStatus is asked, which may write the log to the system log,
    // and does so once per failure.
    failureUnreported = !compiled;
    if (settings.deferredCompileStatus) return compiled ? UlxStatus::Ok : UlxStatus::Failed;
    if (!CompileStatus(context)) return UlxStatus::Failed;
    if (settings.shaderBlobCache) SaveBinaryToBlobCache(context);
    return UlxStatus::Ok;
}

bool UlxShader::CompileStatus(const UlxContext* context) {
    const UlxMutexLock lock(&mutex);
    if (failureUnreported && context->settings->logCompileFailures) infoLog.WriteToSystemLog();
    failureUnreported = false;
    // A shader that was found in the cache counts as compiled, though its binary hasn't been
    // loaded.
    return compiled || inBlobCache;
}

TOSC_METADATA_IRSHADER* UlxShader::Compiled(const UlxContext* context) {
    const UlxMutexLock lock(&mutex);
    // A binary loaded here is kept in compiled, so later calls don't go to the cache again.
    if (!compiled && inBlobCache && !LoadBinaryFromBlobCache(context)) {
        const UlxShaderSource& from = replacedSource.Exists() ? replacedSource : source;
        // The options are part of the id and may differ from those at the first compile, so the id
        // is made anew before the binary is saved under it.
        compiledId = IdentifyCompile(context, from);
        compiled = compiler->CompileShader(*context, stage, from, &infoLog);
        if (compiled) SaveBinaryToBlobCache(context);
        failureUnreported = !compiled;
        // The cache entry is gone, so from here on the status depends on compiled alone. A failed
        // compile therefore turns the shader's status into a failure and isn't tried again.
        inBlobCache = false;
    }
    return compiled;
}

// The digest covers the compiler options as well as the text, so the same source under other
// options gets another id. The hash covers the source only.
UlxShaderId UlxShader::IdentifyCompile(const UlxContext* context, const UlxShaderSource& from) const {
    UlxDigest digest;
    compiler->AddOptions(*context, stage, &digest);
    digest.Add(from.CText(), from.Size());
    return {from.Hash(), digest.Value()};
}

UlxBlobKey UlxShader::GenerateBlobCacheKey(const UlxContext* context) const {
    UlxBlobKey key(*context->device->environment);
    key.Append(compiledId.hash);
    key.Append(u32(stage));
    key.Prove(compiledId.digest);
    return key;
}

// On a miss compiled keeps its value and decides the result, so callers come here only while it is
// null.
bool UlxShader::LoadBinaryFromBlobCache(const UlxContext* context) {
    UlxBlob binary;
    if (context->blobCache.Load(GenerateBlobCacheKey(context), &binary))
        compiled = compiler->LoadShaderBinaryBlob(binary.Bytes());
    return compiled;
}

void UlxShader::SaveBinaryToBlobCache(const UlxContext* context) const {
    if (!context->blobCache.set) return;
    u32 stored = context->blobCache.Store(GenerateBlobCacheKey(context),
                                          {static_cast<const u8*>(compiled->binary), compiled->binarySize});
    if (stored) {
        compiler->Log("Cached shader binary size: CompressedLength = %u, unCompressedLength = %u \n", stored,
                      compiled->binarySize + UlxBlobCache::kTailSize);
    } else {
        compiler->Log("\n Save Binary To Blob Cache failed.\n");
    }
}
