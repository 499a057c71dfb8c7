#pragma once

#include <span>

#include "ulx/object/ulxglobject.h"
#include "ulx/program/ulxinfolog.h"
#include "ulx/program/ulxlinkedprogram.h"
#include "ulx/program/ulxxfbvaryings.h"
#include "ulx/util/ulxlinkedlist.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxthreads.h"

class UlxBlobKey;
class UlxPipeline;
class UlxShader;
class UlxShaderCompiler;
struct UlxToscCompileProgramData;

// An attribute location that the next link is to honour.
struct UlxAttribBinding {
    char* name;
    u32 location;
};

// A GL program object: the shaders attached to it, what the application asked of the next link, and what the
// last one has made.
//
//     program->AttachShader(context, shader);
//     if (program->Link(context) == UlxStatus::Ok)
//         program->Linked()->SetUniformState(context, location, ...);
//
// A link or a program binary that fails leaves the earlier result in use, uniforms included. One that
// succeeds exchanges it at its end, under the lock of the programs' names. So other threads see the program
// linked all the while.
class UlxProgram : public UlxGlObject {
public:
    static UlxStatus Create(UlxContext* context, UlxProgram** program);
    void Destroy(UlxContext* context) override;
    virtual UlxStatus HwInit(UlxContext* context) { return UlxStatus::Ok; }
    virtual UlxLinkedProgram* HwCreateLinkedProgram() const = 0;

    // A shader takes the place of another one of its stage.
    void AttachShader(UlxContext* context, UlxShader* shader);
    UlxStatus DetachShader(UlxContext* context, UlxShader* shader);
    // Writes at most `max` names, in the order of the stages, and returns how many.
    u32 GetAttachedShaders(u32 max, u32* names) const;

    // For the next link; replaces what was said of that attribute before.
    UlxStatus BindAttribLocation(const char* name, u32 location);

    UlxStatus Link(UlxContext* context);
    UlxStatus LoadProgramBinary(UlxContext* context, std::span<const u8> binary);
    // What LoadProgramBinary takes; empty for a program that isn't linked. Use it under the lock of the
    // names.
    std::span<const u8> GetProgramBinary(UlxContext* context);
    // The status of a link may be left open until somebody asks.
    bool IsLinked(UlxContext* context) { return pendingLink ? AcquireLinkStatus(context) : linked.load(); }
    // False also while a deferred link is open.
    bool IsKnownLinked() const { return !pendingLink && linked; }
    bool Validate(UlxContext* context) { return validated = IsLinked(context); }

    // What the last successful link has made, also after a failed one; null: there was none. Other threads
    // may link the program again, so it is used under the lock of the names, or with a reference. Who takes
    // one settles a pending link.
    UlxLinkedProgram* Linked() const { return linkedProgram; }
    UlxRef<UlxLinkedProgram> AcquireLinked(UlxContext* context);
    UlxLinkOrigin Origin(UlxContext* context) const;  // of the last successful link
    // The pipeline of the program alone, for when it is made current by itself. Null without a successful
    // link.
    UlxPipeline* InternalPipeline() const { return internalPipeline; }

    // ---- Queries on the linked program, in ulxprogram_queries.cpp. They take the arguments of the GL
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

    UlxShader* shaders[kUlxShaderStageCount] = {};  // by UlxShaderStage
    // What the next link goes by. A link holds the mutex from its start to its end, and so does who changes
    // these. The lock of the names comes after it, and serves queries.
    UlxMutex nextLink{UlxMutexLevel::Object};
    UlxList<UlxAttribBinding*> attribBindings;
    UlxXFbVaryings xfbVaryings;
    UlxShaderCompiler* compiler = nullptr;

    std::atomic<bool> linked = false;
    bool separable = false;  // as asked for the next link
    bool validated = false;
    bool binaryRetrievable = false;

    // A link that nobody has asked about yet. It stays until its outcome can be read by every context.
    std::atomic<UlxToscCompileProgramData*> pendingLink = nullptr;
    UlxInfoLog infoLog;  // of the last link; read and written under the lock of the names

protected:
    UlxProgram() : UlxGlObject(UlxGlObjectType::Program, Deletion::KeepsName) {}
    ~UlxProgram() override = default;

private:
    struct Outcome;

    UlxStatus LinkShaders(UlxContext* context, Outcome* outcome);
    UlxStatus LoadBinary(UlxContext* context, std::span<const u8> binary, Outcome* outcome);
    bool AcquireLinkStatus(UlxContext* context);
    UlxStatus MakeLinked(UlxContext* context, UlxToscCompileProgramData* newLink,
                         const UlxXFbVaryings& varyings, const UlxLinkOrigin& origin, Outcome* outcome);
    UlxStatus Conclude(UlxContext* context, UlxStatus status, Outcome* outcome);

    UlxBlobKey GenerateBlobCacheKey(const UlxContext* context,
                                    std::span<UlxShader* const> linkedShaders) const;
    bool LoadBinaryFromBlobCache(UlxContext* context, const UlxBlobKey& key, const UlxLinkOrigin& origin,
                                 Outcome* outcome);
    void SaveBinaryToBlobCache(const UlxContext* context, const UlxBlobKey& key,
                               const Outcome& outcome) const;

    UlxLinkOrigin pendingOrigin;
    UlxLinkedProgram* linkedProgram = nullptr;
    UlxPipeline* internalPipeline = nullptr;  // holds linkedProgram
    u32 linkCount = 0;                        // of the successful ones
};

// Shaders by their stages, kept for a link as they are while other threads may detach or compile them.
class UlxHeldShaders {
public:
    explicit UlxHeldShaders(UlxContext* context) : context(context) {}
    // The shaders that are attached to the program.
    UlxHeldShaders(UlxContext* context, const UlxProgram& program);
    ~UlxHeldShaders();
    UlxHeldShaders(const UlxHeldShaders&) = delete;
    UlxHeldShaders& operator=(const UlxHeldShaders&) = delete;

    void Hold(u32 stage, UlxShader* shader);  // there is none yet
    UlxShader* operator[](u32 stage) const { return shaders[stage]; }
    std::span<UlxShader* const, kUlxShaderStageCount> All() const { return shaders; }

private:
    UlxContext* context;
    UlxShader* shaders[kUlxShaderStageCount] = {};
};
