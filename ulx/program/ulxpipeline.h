#pragma once

#include <atomic>
#include <span>

#include "ulx/object/ulxglobject.h"
#include "ulx/program/ulxinfolog.h"
#include "ulx/program/ulxshaderstages.h"

class UlxLinkedProgram;
class UlxProgram;
class UlxShaderCompiler;
struct TOSC_LINKPROGRAM_RESULT;

// A GL program pipeline: a linked program for each shader stage. Everything is drawn through one: an
// application's, or the internal one that each link of a program makes, which has no name and doesn't change.
//
//     pipeline->AttachProgram(context, program, UlxShaderStage::Vertex);
//     if (pipeline->ValidateGfx(context)) ...  // before a draw
class UlxPipeline : public UlxGlObject {
public:
    // With a program: the internal pipeline of that link.
    static UlxStatus Create(UlxContext* context, UlxLinkedProgram* program, UlxPipeline** pipeline);
    static UlxStatus Create(UlxContext* context, UlxPipeline** pipeline) {
        return Create(context, nullptr, pipeline);
    }
    void Destroy(UlxContext* context) override;

    // Null takes the stage's program out. The pipeline keeps its programs alive.
    void AttachProgram(UlxContext* context, UlxLinkedProgram* program, UlxShaderStage stage);
    // The program that the glUniform commands reach.
    void SetActiveProgram(UlxContext* context, UlxLinkedProgram* program);
    // Settles the pending links of its programs. Without checks, a draw wouldn't.
    void SettleLinks(UlxContext* context) const;

    // Makes the context draw with the current program as it was linked last, or else with the bound pipeline
    // and its programs as they were linked last.
    static void UpdateActive(UlxContext* context);
    // For a pipeline of the application that isn't in use.
    void FollowLinks(UlxContext* context);
    // Whether UpdateActive would change something because another context has linked a program.
    bool HasNewerLinks() const { return !IsOfLastLink() && (isInternal || IsAnyReplaced()); }
    // An application's pipeline never is.
    bool IsOfLastLink() const { return ofLastLink.load(std::memory_order_relaxed); }
    // For an internal pipeline that a newer link takes the place of. True: no context draws with it, so that
    // the program's reference is the caller's to drop. Otherwise the last of them does so. The caller has the
    // lock of the programs' names.
    bool LoseProgram() {
        ofLastLink.store(false, std::memory_order_relaxed);
        return users == 0;
    }

    bool IsInternal() const { return isInternal; }
    bool Uses(const UlxProgram* program) const;  // in a stage, or for the glUniform commands
    // Null: the stage has none, and the hardware layer does without.
    UlxLinkedProgram* Program(UlxShaderStage stage) const { return programs[u32(stage)]; }
    // As Program, but not null when only the program's last link has left the stage out. A later one may
    // bring it back.
    UlxLinkedProgram* AttachedProgram(UlxShaderStage stage) const { return attached[u32(stage)]; }
    UlxLinkedProgram* ActiveProgram() const { return activeProgram; }
    bool IsTessellating() const {
        return Program(UlxShaderStage::TessControl) && Program(UlxShaderStage::TessEvaluation);
    }
    // The program of the last stage before the rasterizer, whose outputs transform feedback captures.
    UlxLinkedProgram* LastVertexProgram() const {
        if (UlxLinkedProgram* geometry = Program(UlxShaderStage::Geometry)) return geometry;
        return Program(IsTessellating() ? UlxShaderStage::TessEvaluation : UlxShaderStage::Vertex);
    }
    // The programs of the graphics stages, each once, in the order of the stages.
    std::span<UlxLinkedProgram* const> GfxPrograms() const { return {gfxPrograms, gfxProgramCount}; }
    // The programs of the graphics stages, or that of the compute stage.
    std::span<UlxLinkedProgram* const> ProgramsOf(bool compute) const {
        UlxLinkedProgram* const* program = programs + u32(UlxShaderStage::Compute);
        return compute ? std::span(program, *program ? 1 : 0) : GfxPrograms();
    }

    // For a draw or a dispatch: validates what has changed since the last time.
    bool ValidateGfx(UlxContext* context);
    bool ValidateCompute(UlxContext* context);
    // For the application, which wants to read the reasons: validates again unless all is valid.
    bool ValidateGl(UlxContext* context);
    bool ValidateGlGfx(UlxContext* context);
    bool IsGfxValid() const { return gfxValid; }
    bool IsComputeValid() const { return computeValid; }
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

    void SetUpInternal(UlxContext* context, UlxLinkedProgram* program);
    void Hold(UlxLinkedProgram* program);
    void Release(UlxContext* context, UlxLinkedProgram* program);
    void ProgramListUpdate();
    bool IsAnyReplaced() const;

    bool ValidateGfxPipeline(UlxContext* context);
    bool ValidateComputePipeline(UlxContext* context);
    bool CanServe(const UlxContext* context, const UlxLinkedProgram* program) const;
    bool CheckWithCompiler(UlxContext* context, std::span<UlxLinkedProgram* const> checked,
                           const TOSC_LINKPROGRAM_RESULT* const* linked);

    UlxLinkedProgram* attached[kUlxShaderStageCount] = {};  // with references
    UlxLinkedProgram* programs[kUlxShaderStageCount] = {};  // those of them that have the stage
    UlxLinkedProgram* gfxPrograms[kGfxStageCount] = {};
    u32 gfxProgramCount = 0;
    UlxLinkedProgram* activeProgram = nullptr;
    UlxShaderCompiler* compiler = nullptr;

    // An internal pipeline is the program's while it is that of the last link. The contexts that draw with it
    // share the program's reference, so that glUseProgram needs no atomic operation for it. `users` and
    // `ofLastLink` change under the lock of the programs' names.
    bool isInternal = false;
    bool isSettled = false;  // an internal pipeline is validated once, as contexts share it
    std::atomic<bool> ofLastLink = false;
    u32 users = 0;

    bool gfxValid = false;
    bool computeValid = false;
    bool validated = false;  // what GL reports
};

inline bool UlxHasNewerLinks(const UlxPipeline* pipeline) {
    return pipeline && pipeline->HasNewerLinks();
}

// As UlxPipeline::Program, for a context that may have no pipeline.
inline UlxLinkedProgram* UlxStageProgram(const UlxPipeline* pipeline, UlxShaderStage stage) {
    return pipeline ? pipeline->Program(stage) : nullptr;
}
