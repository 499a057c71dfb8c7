#pragma once

#include "ulx/object/ulxglobject.h"
#include "ulx/program/ulxprograminfo.h"
#include "ulx/util/ulxlinkedlist.h"

class UlxPipeline;
class UlxProgramResult;
class UlxShader;
class UlxShaderCompiler;
enum class ToscNamedConstant : u32;
struct UlxToscCompileProgramData;

// An attribute location that the next link is to honour.
struct UlxAttribBinding {
    char* name;
    u32 location;
};

// The outputs that the next link is to capture.
struct UlxXFbVaryings {
    char** names = nullptr;
    u32 count = 0;
    GLenum bufferMode = GL_INTERLEAVED_ATTRIBS;
};

// A GL program object: the shaders attached to it, what the application asked of the next link, and the
// result of the last one with the tables derived from it.
class UlxProgram : public UlxGlObject {
public:
    void Destroy(UlxContext* context) override;
    virtual UlxStatus HwInit(UlxContext* context) { return UlxStatus::Ok; }
    // Makes hardware shaders of a new link result.
    virtual UlxStatus HwProcessProgramResult(UlxContext* context) = 0;
    virtual void HwCsWorkGroupSize(u32* size) const {}

    // Settles a pending link; whether the program is linked now.
    bool AcquireLinkStatus(UlxContext* context);
    bool IsLinked(UlxContext* context) { return pendingLink ? AcquireLinkStatus(context) : linked; }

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

    // Whether the program reads the colour that it blends with, and whether it reads an attachment at all.
    bool UsesAdvancedBlending(UlxContext* context);
    bool UsesFramebufferFetch(UlxContext* context);
    bool IsProgramOutputYuvColor(UlxContext* context);
    // Without a look at the link status, for the hardware layer.
    u32 CsSharedVariablesBufferSize() const;
    // In the shadow copy of the named constants; -1: the shader doesn't use it.
    i32 NamedConstantOffset(ToscNamedConstant constant, UlxCompiledHwShaderType type) const;
    UlxCBufferDescriptor* NamedCBuffer() const;
    UlxCBufferDescriptor* LookupCBufferDescriptor(u32 slot, UlxCompiledHwShaderType type) const;

    // ---- State that the next link or the pipelines use, in ulxprogram_queries_state.cpp.

    void UboBinding(u32 blockIndex, u32 binding) { uniformBlockBindings[blockIndex] = binding; }
    // On failure the old names stay.
    UlxStatus XFbSetVaryings(u32 count, const char* const* names, GLenum bufferMode);
    // Frees the binding of that name, if there is one.
    void RemovePreviousAttribBinding(const char* name);
    void SetProgramInfoLog(const char* text);
    bool IsBoundTo(const UlxPipeline* pipeline) const;
    UlxStatus AddParentPipeline(UlxPipeline* pipeline);
    // The pipelines with this program are to be validated again.
    void DirtyAllParentPipelines();

    UlxShader* shaders[kUlxShaderStageCount] = {};  // by UlxShaderStage
    u32 shaderCount = 0;
    u32 sourceHashes[kUlxShaderStageCount] = {};  // of the last link
    UlxList<UlxAttribBinding*> attribBindings;
    UlxXFbVaryings xfbVaryings;
    UlxShaderCompiler* compiler = nullptr;

    bool linked = false;
    bool separable = false;        // as asked for the next link
    bool linkedSeparable = false;  // as of the last one
    bool validated = false;
    bool binaryRetrievable = false;
    bool loadedFromBinary = false;
    bool usesStorageResources = false;
    bool placeholder = false;  // stands in the empty stages of pipelines

    UlxToscCompileProgramData* pendingLink = nullptr;  // a link that nobody has asked about yet
    // Of the last successful link; it stays in use after a failed one.
    UlxProgramResult* result = nullptr;
    UlxProgramResult* specializedResult = nullptr;
    char* infoLog = nullptr;
    u32 infoLogLength = 0;  // with the terminator

    UlxActiveAttribInfo attributes;
    UlxActiveAttribInfo binningAttributes;
    UlxActiveSamplerInfo samplers;
    UlxActiveImageInfo images;
    UlxCBufferDescriptor* cbuffers = nullptr;
    u32 cbufferCount = 0;
    i32 uniformCBuffer = -1;              // index of the default block's; -1: none
    i32 namedConstantCBuffer = -1;        // the same
    u32* uniformBlockBindings = nullptr;  // by block index

    UlxPipeline* internalPipeline = nullptr;  // used when the program is made current by itself
    UlxList<UlxPipeline*> parentPipelines;

protected:
    UlxProgram() : UlxGlObject(UlxGlObjectType::Program, Deletion::KeepsName) {}
    ~UlxProgram() override = default;
};
