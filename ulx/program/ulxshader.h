#pragma once

#include "tosc.h"
#include "ulx/object/ulxglobject.h"
#include "ulx/program/ulxinfolog.h"
#include "ulx/program/ulxshadersource.h"

class UlxBlob;
class UlxShaderCompiler;

// A GL shader object: the source of one stage, and what its last compile came to. Compiled shaders are kept
// in the application's blob cache. One that is found there is not read before a link needs it, and none does
// when the program is in the cache, too.
class UlxShader final : public UlxGlObject {
public:
    static UlxStatus Create(UlxContext* context, UlxShaderStage stage, UlxShader** shader);
    // One that exists in the blob cache alone, under the hash of its source. Failed: it isn't there.
    static UlxStatus Restore(UlxContext* context, UlxShaderStage stage, u32 sourceHash, UlxShader** shader);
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
    u32 CompiledHash() const { return compiledHash; }  // of the source that was compiled last

    UlxInfoLog infoLog;

private:
    UlxShader(UlxShaderStage stage, UlxShaderCompiler* compiler)
        : UlxGlObject(UlxGlObjectType::Shader, Deletion::KeepsName), stage(stage), compiler(compiler) {}
    ~UlxShader() override = default;

    void DiscardCompiled();
    void MakeBlobKey(const UlxContext* context, UlxBlob* key) const;
    bool LoadFromBlobCache(const UlxContext* context);
    void SaveToBlobCache(const UlxContext* context) const;

    const UlxShaderStage stage;
    UlxShaderCompiler* const compiler;
    UlxShaderSource source;
    u32 compiledHash = 0;
    TOSC_METADATA_IRSHADER* compiled = nullptr;

    // It was found in the blob cache, which may have lost it when a link asks for it.
    bool inBlobCache = false;
    UlxShaderSource replacedSource;  // the one to compile then, when there is a new one already
    bool failureUnreported = false;
};
