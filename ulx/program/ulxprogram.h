#pragma once

#include <span>

#include "ulx/object/ulxglobject.h"
#include "ulx/program/ulxinfolog.h"
#include "ulx/program/ulxprograminfo.h"
#include "ulx/program/ulxshadersource.h"
#include "ulx/program/ulxsymboltypes.h"
#include "ulx/program/ulxxfbvaryings.h"
#include "ulx/util/ulxlinkedlist.h"

class UlxBlobKey;
class UlxPipeline;
class UlxProgramResult;
class UlxShader;
class UlxShaderCompiler;
enum class ToscNamedConstant : u32;
struct UlxSymbol;
struct UlxUniformSymbol;
enum class UlxGetType : u32;
struct UlxToscCompileProgramData;

// An attribute location that the next link is to honour.
struct UlxAttribBinding {
    char* name;
    u32 location;
};

// A value that the hardware layer fixes for a specialized link.
struct UlxSpecialization {
    u32 stages = 0;  // a bit for each UlxShaderStage
    u32 parameter = 0;
    const void* data = nullptr;
    u32 dataSize = 0;
};

// What a link was made from.
struct UlxLinkOrigin {
    bool separable = false;
    UlxShaderId shaders[kUlxShaderStageCount] = {};  // hash 0: no such shader, or not known
};

// A GL program object: the shaders attached to it, what the application asked of the next link, and the
// result of the last one with the tables derived from it.
//
//     program->AttachShader(context, shader);
//     if (program->Link(context) == UlxStatus::Ok) program->SetUniformState(context, location, 1, ...);
//
// A link or a program binary that fails leaves the earlier result in use, uniforms included.
class UlxProgram : public UlxGlObject {
public:
    static UlxStatus Create(UlxContext* context, UlxProgram** program);
    void Destroy(UlxContext* context) override;
    virtual UlxStatus HwInit(UlxContext* context) { return UlxStatus::Ok; }
    // Makes hardware shaders of a new link result.
    virtual UlxStatus HwProcessProgramResult(UlxContext* context) = 0;
    virtual void HwCsWorkGroupSize(u32* size) const {}

    // A shader takes the place of another one of its stage.
    void AttachShader(UlxContext* context, UlxShader* shader);
    UlxStatus DetachShader(UlxContext* context, UlxShader* shader);
    // Writes at most `max` names, in the order of the stages, and returns how many.
    u32 GetAttachedShaders(u32 max, u32* names) const;

    // For the next link; replaces what was said of that attribute before.
    UlxStatus BindAttribLocation(const char* name, u32 location);

    UlxStatus Link(UlxContext* context);
    UlxStatus LoadProgramBinary(UlxContext* context, std::span<const u8> binary);
    // What LoadProgramBinary takes; empty for a program that isn't linked.
    std::span<const u8> GetProgramBinary(UlxContext* context);
    // The status of a link may be left open until somebody asks.
    bool IsLinked(UlxContext* context) { return pendingLink ? AcquireLinkStatus(context) : linked; }
    // False also while a deferred link is open.
    bool IsKnownLinked() const { return !pendingLink && linked; }
    bool Validate(UlxContext* context) { return validated = IsLinked(context); }

    // Links again with the value in `specialization`, and takes the hardware shaders of these stages (a bit
    // for each UlxShaderStage) from that link, until they are restored.
    UlxStatus SpecializedLink(UlxContext* context, u32 stages);
    UlxStatus RestoreUnspecializedProgramResult(UlxContext* context);

    // ---- Uniforms, in ulxprogram_uniforms.cpp and ulxprogram_units.cpp. What a location doesn't hold is
    // ignored: the arguments were checked before.

    // `type` and `components` tell what the data is made of. An array gets at most its own size.
    void SetUniformState(UlxContext* context, i32 location, u32 count, const void* data, UlxBaseType type,
                         u32 components);
    // One matrix after the other, each column by column, or transposed.
    void SetUniformStateMatrix(UlxContext* context, i32 location, u32 count, const float* data,
                               bool transpose);
    // The built-in depth range is the context's, so it goes into a context's own copy of the default block.
    void WriteDepthRange(u8* copy, float near, float far) const;
    void GetUniform(UlxContext* context, i32 location, UlxGetType type, void* out);

    // Samplers and images are set to units. InvalidValue, recorded as the context's error: there is no such
    // unit.
    UlxStatus SamplerArrayBindTexUnits(UlxContext* context, i32 location, u32 count, const i32* units);
    UlxStatus ImageArrayBindImgUnits(UlxContext* context, i32 location, u32 count, const i32* units);
    // Null when the location isn't one of a sampler or an image.
    UlxSamplerDesc* FindSampler(UlxContext* context, i32 location);
    UlxImageDesc* FindImage(UlxContext* context, i32 location);
    bool IsUniformArrayLocation(UlxContext* context, i32 location);  // an array of samplers or images
    bool UsesTexelFetch(UlxContext* context, u32 unit);              // through any sampler of that unit

    // ---- Queries on the linked program, in ulxprogram_queries*.cpp. They take the arguments of the GL
    // commands, already checked, and settle a pending link. A program that isn't linked has no resources.

    // GL_ACTIVE_RESOURCES, GL_MAX_NAME_LENGTH or GL_MAX_NUM_ACTIVE_VARIABLES of an interface.
    i32 GetProgramInterface(UlxContext* context, GLenum interface, GLenum property);
    // A property of a resource, by the names of glGetProgramResourceiv, GL_ACTIVE_VARIABLES excepted.
    i32 GetProgramResource(UlxContext* context, GLenum interface, u32 index, GLenum property);
    // Returns how many indices were written, at most `max`.
    u32 GetProgramResourceActiveVariables(UlxContext* context, GLenum interface, u32 index, u32 max,
                                          i32* variables);
    void GetProgramResourceName(UlxContext* context, GLenum interface, u32 index, i32 bufSize, i32* length,
                                char* name);
    u32 GetProgramResourceIndex(UlxContext* context, GLenum interface, const char* name);
    i32 GetProgramResourceLocation(UlxContext* context, GLenum interface, const char* name);

    void GetActiveAttrib(UlxContext* context, u32 index, i32 bufSize, i32* length, i32* size, GLenum* type,
                         char* name);
    void GetActiveUniform(UlxContext* context, u32 index, i32 bufSize, i32* length, i32* size, GLenum* type,
                          char* name);
    void GetActiveUniforms(UlxContext* context, i32 count, const u32* indices, GLenum property, i32* values);
    static bool IsUniformBlockProperty(GLenum property);
    void GetActiveUniformBlock(UlxContext* context, u32 index, GLenum property, i32* values);
    void UniformIndices(UlxContext* context, i32 count, const char* const* names, u32* indices);
    i32 FindAttributeLocation(UlxContext* context, const char* name);
    i32 FindUniformLocation(UlxContext* context, const char* name);
    i32 FragmentColorLocation(UlxContext* context, const char* name);
    void XFbGetVaryingInfo(UlxContext* context, u32 index, i32 bufSize, i32* length, i32* size, GLenum* type,
                           char* name);
    // What glGetProgramiv tells of the linked program: GL_ACTIVE_..., GL_TESS_..., GL_GEOMETRY_... and
    // GL_TRANSFORM_FEEDBACK_...
    i32 GetLinkedParameter(UlxContext* context, GLenum property);

    bool IsProgramOutputYuvColor(UlxContext* context);
    // Without a look at the link status, which might replace the shaders in the middle of a draw. The first
    // two: whether the program reads the colour that it blends with, and whether it reads an attachment at
    // all.
    bool UsesAdvancedBlending() const;
    bool UsesFramebufferFetch() const;
    u32 CsSharedVariablesBufferSize() const;
    // In the shadow copy of the named constants; -1: the shader doesn't use it.
    i32 NamedConstantOffset(ToscNamedConstant constant, UlxCompiledHwShaderType type) const;
    UlxCBufferDescriptor* NamedCBuffer() const { return tables ? tables->namedConstants : nullptr; }
    UlxCBufferDescriptor* LookupCBufferDescriptor(u32 slot, UlxCompiledHwShaderType type) const;

    void UboBinding(u32 blockIndex, u32 binding) { tables->uniformBlockBindings[blockIndex] = binding; }

    UlxShader* shaders[kUlxShaderStageCount] = {};  // by UlxShaderStage
    UlxList<UlxAttribBinding*> attribBindings;
    UlxXFbVaryings xfbVaryings;
    UlxSpecialization specialization;
    UlxShaderCompiler* compiler = nullptr;

    bool linked = false;
    bool separable = false;  // as asked for the next link
    bool validated = false;
    bool binaryRetrievable = false;

    // A link that nobody has asked about yet. It stays until its outcome can be read by every context.
    std::atomic<UlxToscCompileProgramData*> pendingLink = nullptr;
    // What the last successful link made; these stay in use after a failed one.
    UlxProgramResult* result = nullptr;
    UlxProgramTables* tables = nullptr;
    UlxLinkOrigin origin;
    u32 linkCount = 0;  // of those that have replaced the hardware shaders
    UlxInfoLog infoLog;

    UlxPipeline* internalPipeline = nullptr;  // used when the program is made current by itself

protected:
    UlxProgram() : UlxGlObject(UlxGlObjectType::Program, Deletion::KeepsName) {}
    ~UlxProgram() override = default;

private:
    UlxStatus LinkShaders(UlxContext* context);
    void GenerateProgramInfoLog();
    void ForgetLink();
    bool AcquireLinkStatus(UlxContext* context);
    UlxLinkOrigin AttachedOrigin() const;
    bool Install(UlxContext* context, UlxToscCompileProgramData* newLink, const UlxXFbVaryings& varyings,
                 UlxLinkOrigin newOrigin);
    bool SpecializeShaders(UlxContext* context, u32 stages, UlxInfoLog* log);
    void ExchangeSpecializedShaders();

    const UlxUniformSymbol* FindUniform(i32 location) const;
    [[gnu::noinline]] bool StoreValues(const UlxUniformSymbol& uniform, u32 count, const u32* from,
                                       UlxBaseType type);
    static u32 ClampCount(u32 count, const UlxSymbol& symbol);

    UlxBlobKey GenerateBlobCacheKey(const UlxContext* context) const;
    bool LoadBinaryFromBlobCache(UlxContext* context, const UlxBlobKey& key);
    void SaveBinaryToBlobCache(const UlxContext* context, const UlxBlobKey& key) const;

    UlxLinkOrigin pendingOrigin;
    UlxProgramResult* specializedResult = nullptr;
    u32 specializedStages = 0;  // whose hardware shaders the two results have exchanged
};
