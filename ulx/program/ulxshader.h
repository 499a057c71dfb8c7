#pragma once

#include "tosc.h"
#include "ulx/object/ulxglobject.h"
#include "ulx/program/ulxinfolog.h"
#include "ulx/program/ulxshadersource.h"
#include "ulx/util/ulxthreads.h"

class UlxBlobKey;
class UlxShaderCompiler;

// A GL shader object: the source of one stage, and what its last compile came to. Compiled shaders are kept
// in the application's blob cache. One that is found there is not read before a link needs it, and none does
// when the program is in the cache, too.
class UlxShader final : public UlxGlObject {
public:
    static UlxStatus Create(UlxContext* context, UlxShaderStage stage, UlxShader** shader);
    // One that exists in the blob cache alone. Failed: it isn't there.
    static UlxStatus Restore(UlxContext* context, UlxShaderStage stage, const UlxShaderId& id,
                             UlxShader** shader);
    void Destroy(UlxContext* context) override;

    // A new source changes nothing about the last compile.
    UlxStatus SetSourceStrings(u32 count, const char* const* strings, const i32* lengths);
    // Failed: the log says what is wrong with the source.
    UlxStatus Compile(UlxContext* context);
    bool CompileStatus(const UlxContext* context);
    // What the last compile made, for a link; null when it failed.
    TOSC_METADATA_IRSHADER* Compiled(const UlxContext* context);

    UlxShaderStage Stage() const { return stage; }
    const UlxShaderSource& Source() const { return source; }
    const UlxShaderId& CompiledId() const { return compiledId; }  // of the last compile

    UlxInfoLog infoLog;
    // For whoever compiles the shader, links with it or reads its source and log, as another thread may do
    // the same. The members above hold it themselves.
    UlxMutex mutex{UlxMutexLevel::Object};

private:
    UlxShader(UlxShaderStage stage, UlxShaderCompiler* compiler)
        : UlxGlObject(UlxGlObjectType::Shader, Deletion::KeepsName), stage(stage), compiler(compiler) {}
    ~UlxShader() override = default;

    void DiscardCompiled();
    UlxShaderId IdentifyCompile(const UlxContext* context, const UlxShaderSource& from) const;
    UlxBlobKey GenerateBlobCacheKey(const UlxContext* context) const;
    bool LoadBinaryFromBlobCache(const UlxContext* context);
    void SaveBinaryToBlobCache(const UlxContext* context) const;

    const UlxShaderStage stage;
    UlxShaderCompiler* const compiler;
    UlxShaderSource source;
    UlxShaderId compiledId;
    TOSC_METADATA_IRSHADER* compiled = nullptr;

    // It was found in the blob cache, which may have lost it when a link asks for it.
    bool inBlobCache = false;
    UlxShaderSource replacedSource;  // the one to compile then, when there is a new one already
    bool failureUnreported = false;
};
