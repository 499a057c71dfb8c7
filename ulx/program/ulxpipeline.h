#pragma once

#include <span>

#include "ulx/object/ulxglobject.h"
#include "ulx/program/ulxinfolog.h"
#include "ulx/program/ulxshaderstages.h"

class UlxProgram;
class UlxShaderCompiler;
struct TOSC_LINKPROGRAM_RESULT;

// A GL program pipeline: a program for each shader stage. Everything is drawn through one: an application's,
// or the one that every linked program has for itself, which has no name.
//
//     pipeline->AttachProgram(context, program, UlxShaderStage::Vertex);
//     if (pipeline->ValidateGfx(context)) ...  // before a draw
class UlxPipeline : public UlxGlObject {
public:
    // With an owner: the pipeline of that program alone, which it doesn't keep alive.
    static UlxStatus Create(UlxContext* context, UlxProgram* owner, UlxPipeline** pipeline);
    static UlxStatus Create(UlxContext* context, UlxPipeline** pipeline) {
        return Create(context, nullptr, pipeline);
    }
    void Destroy(UlxContext* context) override;
    // Takes the stages that the owner has been linked with.
    void SetupInternalPipeline(UlxContext* context);
    void OwnerGone();  // it is being destroyed

    // Null takes the stage's program out. The pipeline keeps its programs alive.
    void AttachProgram(UlxContext* context, UlxProgram* program, UlxShaderStage stage);
    // The program that the glUniform commands reach.
    void SetActiveProgram(UlxContext* context, UlxProgram* program);
    // Takes the pending links of its programs into use. Without checks, a draw wouldn't.
    void SettleLinks(UlxContext* context) const;

    bool IsInternal() const { return owner; }
    bool IsProgramAttached(const UlxProgram* program) const;
    // Null: the stage has none, and the hardware layer does without.
    UlxProgram* Program(UlxShaderStage stage) const { return programs[u32(stage)]; }
    UlxProgram* ActiveProgram() const { return activeProgram; }
    bool IsTessellating() const {
        return Program(UlxShaderStage::TessControl) && Program(UlxShaderStage::TessEvaluation);
    }
    // The program of the last stage before the rasterizer, whose outputs transform feedback captures.
    UlxProgram* LastVertexProgram() const {
        if (UlxProgram* geometry = Program(UlxShaderStage::Geometry)) return geometry;
        return Program(IsTessellating() ? UlxShaderStage::TessEvaluation : UlxShaderStage::Vertex);
    }
    // The programs of the graphics stages, each once, in the order of the stages.
    std::span<UlxProgram* const> GfxPrograms() const { return {gfxPrograms, gfxProgramCount}; }
    // Those, or the program of the compute stage.
    std::span<UlxProgram* const> ProgramsOf(bool compute) const {
        UlxProgram* const* program = programs + u32(UlxShaderStage::Compute);
        return compute ? std::span(program, *program ? 1 : 0) : GfxPrograms();
    }

    // For a draw or a dispatch: validates what has changed since the last time.
    bool ValidateGfx(UlxContext* context);
    bool ValidateCompute(UlxContext* context);
    // For the application, which wants to read the reasons: validates again unless all is valid.
    bool ValidateGl(UlxContext* context);
    bool ValidateGlGfx(UlxContext* context);
    bool IsGfxValid() const { return validGfxLinks != 0 && validGfxLinks == GfxLinks(); }
    bool IsComputeValid() const { return validComputeLinks != 0 && validComputeLinks == ComputeLinks(); }
    bool ValidateStatus() const { return validated; }

    // The attachments are numbered as those of UlxProgramResult.
    bool IsFbAttachmentUsedForFramebufferFetch(u32 attachment) const;
    bool UsesAdvancedBlending() const;
    bool UsesFramebufferFetch() const;

    UlxInfoLog infoLog;

protected:
    UlxPipeline() : UlxGlObject(UlxGlObjectType::ProgramPipeline, Deletion::KeepsName) {}
    ~UlxPipeline() override = default;

    virtual bool HwIsCsEmpty() const { return false; }
    virtual UlxStatus HwInit(UlxContext* context) { return UlxStatus::Ok; }
    virtual UlxStatus HwGfxValidate(UlxContext* context) { return UlxStatus::Ok; }
    virtual UlxStatus HwComputeValidate(UlxContext* context) { return UlxStatus::Ok; }

    struct CacheShares {
        u32 total;    // units for the users without a size
        u32 minimum;  // that a user with a larger request is to get
        u32 requestSum;
        u32 reserveUsers;  // the users for whom a minimum is kept while others are served
    };
    // Divides a cache of the GPU among the shaders. Sizes that aren't 0 stay as they are.
    static void AllocateCachePartitions(const CacheShares& shares, std::span<const u32> requests, u32* sizes);

private:
    static constexpr u32 kGfxStageCount = 5;  // those before Compute

    void Hold(UlxProgram* program);
    void Release(UlxContext* context, UlxProgram* program);
    void ProgramListUpdate();
    u32 GfxLinks() const;
    u32 ComputeLinks() const;

    bool ValidateGfxPipeline(UlxContext* context);
    bool ValidateComputePipeline(UlxContext* context);
    bool CanServe(const UlxContext* context, const UlxProgram* program) const;
    bool CheckWithCompiler(const UlxContext* context, std::span<UlxProgram* const> checked,
                           const TOSC_LINKPROGRAM_RESULT* const* linked);

    UlxProgram* programs[kUlxShaderStageCount] = {};
    UlxProgram* gfxPrograms[kGfxStageCount] = {};
    u32 gfxProgramCount = 0;
    UlxProgram* activeProgram = nullptr;
    UlxProgram* owner = nullptr;
    UlxShaderCompiler* compiler = nullptr;

    // How often the programs had been linked altogether when they were found valid; 0: they weren't, or are
    // others now.
    u32 validGfxLinks = 0;
    u32 validComputeLinks = 0;
    bool validated = false;  // what GL reports
};

// As UlxPipeline::Program, for a context that may have no pipeline.
inline UlxProgram* UlxStageProgram(const UlxPipeline* pipeline, UlxShaderStage stage) {
    return pipeline ? pipeline->Program(stage) : nullptr;
}
