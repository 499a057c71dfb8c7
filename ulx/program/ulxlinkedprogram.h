#pragma once

#include <atomic>

#include "ulx/program/ulxprograminfo.h"
#include "ulx/program/ulxshadersource.h"
#include "ulx/program/ulxsymboltypes.h"

class UlxContext;
class UlxInfoLog;
class UlxProgram;
class UlxProgramResult;
enum class ToscNamedConstant : u32;
enum class UlxGetType : u32;
struct UlxSymbol;
struct UlxUniformSymbol;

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

// What a successful link has made of a program: the shaders, the tables derived from them and the values of
// the uniforms. Another link doesn't change it but makes another one, while threads that draw with this one
// or set its uniforms go on. So it belongs to all who use it, and pipelines are made of these.
class UlxLinkedProgram {
public:
    UlxLinkedProgram(const UlxLinkedProgram&) = delete;
    UlxLinkedProgram& operator=(const UlxLinkedProgram&) = delete;

    void IncRefCount() { refCount.fetch_add(1, std::memory_order_relaxed); }
    void DecRefCount(UlxContext* context) {
        if (refCount.fetch_sub(1, std::memory_order_acq_rel) == 1) Destroy(context);
    }

    // Makes hardware shaders of the result, in place of those that there are.
    virtual UlxStatus HwProcessProgramResult(UlxContext* context) = 0;
    virtual void HwCsWorkGroupSize(u32* size) const {}

    // The program has been linked again. Who draws with this one takes the new one into use when it suits.
    bool IsReplaced() const { return replaced.load(std::memory_order_relaxed); }

    bool IsOf(const UlxProgram* object) const { return program == object; }

    // Links again with the value in `specialization`, and takes the hardware shaders of these stages (a bit
    // for each UlxShaderStage) from that link, until they are restored.
    UlxStatus SpecializedLink(UlxContext* context, u32 stages);
    UlxStatus RestoreUnspecializedProgramResult(UlxContext* context);

    // ---- Uniforms, in ulxlinkedprogram_uniforms.cpp and ulxlinkedprogram_units.cpp. What a location doesn't
    // hold is ignored: the arguments were checked before.

    // `type` and `components` tell what the data is made of. An array gets at most its own size.
    void SetUniformState(UlxContext* context, i32 location, u32 count, const void* data, UlxBaseType type,
                         u32 components);
    // One matrix after the other, each column by column, or transposed.
    void SetUniformStateMatrix(UlxContext* context, i32 location, u32 count, const float* data,
                               bool transpose);
    // The built-in depth range is the context's, so it goes into a context's own copy of the default block.
    void WriteDepthRange(u8* copy, float near, float far) const;
    void GetUniform(i32 location, UlxGetType type, void* out) const;

    // Samplers and images are set to units. InvalidValue, recorded as the context's error: there is no such
    // unit.
    UlxStatus SamplerArrayBindTexUnits(UlxContext* context, i32 location, u32 count, const i32* units);
    UlxStatus ImageArrayBindImgUnits(UlxContext* context, i32 location, u32 count, const i32* units);
    // Null when the location isn't one of a sampler or an image.
    UlxSamplerDesc* FindSampler(i32 location) const;
    UlxImageDesc* FindImage(i32 location) const;
    bool IsUniformArrayLocation(i32 location) const;  // an array of samplers or images
    bool UsesTexelFetch(u32 unit) const;              // through any sampler of that unit
    void UboBinding(u32 blockIndex, u32 binding) { tables->uniformBlockBindings[blockIndex] = binding; }

    // ---- What the context and the hardware layer ask.

    bool IsProgramOutputYuvColor() const;
    // Whether the program reads the colour that it blends with, and whether it reads an attachment at all.
    bool UsesAdvancedBlending() const;
    bool UsesFramebufferFetch() const;
    u32 CsSharedVariablesBufferSize() const;
    // In the shadow copy of the named constants; -1: the shader doesn't use it.
    i32 NamedConstantOffset(ToscNamedConstant constant, UlxCompiledHwShaderType type) const;
    UlxCBufferDescriptor* NamedCBuffer() const { return tables->namedConstants; }
    UlxCBufferDescriptor* LookupCBufferDescriptor(u32 slot, UlxCompiledHwShaderType type) const;

    // Never null in a program that can be reached.
    UlxProgramResult* result = nullptr;
    UlxProgramTables* tables = nullptr;
    UlxLinkOrigin origin;
    u32 number = 0;  // among the links of the program, from 1
    UlxSpecialization specialization;

protected:
    UlxLinkedProgram() = default;
    virtual ~UlxLinkedProgram();
    virtual void Destroy(UlxContext* context) { delete this; }

private:
    friend class UlxPipeline;
    friend class UlxProgram;

    bool SpecializeShaders(UlxContext* context, u32 stages, UlxInfoLog* log);
    void ExchangeSpecializedShaders();

    const UlxUniformSymbol* FindUniform(i32 location) const;
    void NoteUniformSet(UlxContext* context, bool changed);
    [[gnu::noinline]] bool StoreValues(const UlxUniformSymbol& uniform, u32 count, const u32* from,
                                       UlxBaseType type);
    static u32 ClampCount(u32 count, const UlxSymbol& symbol);

    friend u32 UlxProgramNameOf(const UlxLinkedProgram* linked);

    std::atomic<u32> refCount = 0;
    std::atomic<bool> replaced = false;
    // Whoever draws with this one keeps the program alive, too.
    UlxProgram* program = nullptr;
    u32 programName = 0;
    const UlxContext* uniformsSetBy = nullptr;  // the last to set one
    UlxProgramResult* specializedResult = nullptr;
    u32 specializedStages = 0;  // whose hardware shaders the two results have exchanged
};

// The name of the program that was linked; 0 for null.
u32 UlxProgramNameOf(const UlxLinkedProgram* linked);
