#include "ulx/program/ulxpipeline.h"

#include <algorithm>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/program/ulxshader.h"
#include "ulx/program/ulxshadercompiler.h"
#include "ulx/util/ulxmem.h"

UlxStatus UlxPipeline::Create(UlxContext* context, UlxProgram* owner, UlxPipeline** pipeline) {
    *pipeline = nullptr;
    UlxPipeline* created = context->device->hwFactory->HwCreatePipeline();
    if (!created) return UlxStatus::OutOfMemory;
    created->owner = owner;
    created->compiler = context->device->shaderCompiler;
    return UlxFinishCreate(created->HwInit(context), created, pipeline, context);
}

void UlxPipeline::Destroy(UlxContext* context) {
    for (UlxProgram* program : programs) Release(context, program);
    Release(context, activeProgram);
    delete this;
}

void UlxPipeline::Hold(UlxProgram* program) {
    if (program && program != owner) program->IncRefCount();
}

void UlxPipeline::Release(UlxContext* context, UlxProgram* program) {
    if (program && program != owner) program->DecRefCount(context);
}

void UlxPipeline::SetupInternalPipeline(UlxContext* context) {
    const UlxProgramResult& result = *owner->result;
    for (u32 stage = 0; stage < kUlxShaderStageCount; ++stage) {
        programs[stage] = result.Contains(UlxHwShaderTypeOf(UlxShaderStage(stage))) ? owner : nullptr;
    }
    activeProgram = owner;
    ProgramListUpdate();
    if (gfxProgramCount != 0) ValidateGfx(context);
    if (Program(UlxShaderStage::Compute)) ValidateCompute(context);
}

void UlxPipeline::OwnerGone() {
    std::fill(std::begin(programs), std::end(programs), nullptr);
    activeProgram = nullptr;
    ProgramListUpdate();
}

void UlxPipeline::AttachProgram(UlxContext* context, UlxProgram* program, UlxShaderStage stage) {
    UlxProgram*& place = programs[u32(stage)];
    if (place == program) return;
    Hold(program);
    UlxProgram* earlier = std::exchange(place, program);
    (stage == UlxShaderStage::Compute ? validComputeLinks : validGfxLinks) = 0;
    ProgramListUpdate();
    Release(context, earlier);
}

void UlxPipeline::SetActiveProgram(UlxContext* context, UlxProgram* program) {
    Hold(program);
    Release(context, std::exchange(activeProgram, program));
}

void UlxPipeline::SettleLinks(UlxContext* context) const {
    for (UlxProgram* program : programs) {
        if (program) program->IsLinked(context);
    }
}

bool UlxPipeline::IsProgramAttached(const UlxProgram* program) const {
    return std::find(std::begin(programs), std::end(programs), program) != std::end(programs);
}

void UlxPipeline::ProgramListUpdate() {
    gfxProgramCount = 0;
    for (u32 stage = 0; stage < kGfxStageCount; ++stage) {
        UlxProgram** end = gfxPrograms + gfxProgramCount;
        if (programs[stage] && std::find(gfxPrograms, end, programs[stage]) == end) {
            gfxPrograms[gfxProgramCount++] = programs[stage];
        }
    }
}

u32 UlxPipeline::GfxLinks() const {
    u32 links = 0;
    for (const UlxProgram* program : GfxPrograms()) links += program->linkCount;
    return links;
}
u32 UlxPipeline::ComputeLinks() const {
    const UlxProgram* program = Program(UlxShaderStage::Compute);
    return program ? program->linkCount : 0;
}

bool UlxPipeline::ValidateGfx(UlxContext* context) {
    if (IsGfxValid()) return true;
    infoLog.Clear();
    validated = HwGfxValidate(context) == UlxStatus::Ok && ValidateGfxPipeline(context);
    if (validated) validGfxLinks = GfxLinks();
    return validated;
}

bool UlxPipeline::ValidateCompute(UlxContext* context) {
    if (IsComputeValid()) return true;
    infoLog.Clear();
    validated = Program(UlxShaderStage::Compute) && HwComputeValidate(context) == UlxStatus::Ok &&
                ValidateComputePipeline(context);
    if (validated) validComputeLinks = ComputeLinks();
    return validated;
}

bool UlxPipeline::ValidateGl(UlxContext* context) {
    if (IsGfxValid() && IsComputeValid()) return validated;
    infoLog.Clear();
    bool gfx = ValidateGfxPipeline(context);
    bool compute = ValidateComputePipeline(context);
    return validated = gfx || compute;
}

bool UlxPipeline::ValidateGlGfx(UlxContext* context) {
    if (IsGfxValid()) return validated;
    infoLog.Clear();
    return validated = ValidateGfxPipeline(context);
}

bool UlxPipeline::ValidateGfxPipeline(UlxContext* context) {
    const TOSC_LINKPROGRAM_RESULT* linked[kGfxStageCount];
    for (u32 i = 0; i < gfxProgramCount; ++i) {
        const UlxProgram* program = gfxPrograms[i];
        if (!CanServe(context, program)) return false;
        // A program serves all its stages, or its outputs would go nowhere.
        for (u32 stage = 0; stage < kGfxStageCount; ++stage) {
            bool has = program->result->Contains(UlxHwShaderTypeOf(UlxShaderStage(stage)));
            if (has && programs[stage] != program) return false;
        }
        linked[i] = &program->result->Linked();
    }
    return gfxProgramCount != 0 && CheckWithCompiler(context, GfxPrograms(), linked);
}

bool UlxPipeline::ValidateComputePipeline(UlxContext* context) {
    UlxProgram* program = Program(UlxShaderStage::Compute);
    if (!program || !CanServe(context, program)) return false;
    const TOSC_LINKPROGRAM_RESULT* linked = &program->result->Linked();
    return CheckWithCompiler(context, {&program, 1}, &linked);
}

bool UlxPipeline::CanServe(const UlxContext* context, const UlxProgram* program) const {
    return program->result && (program->origin.separable || context->api.boundPipeline != this);
}

bool UlxPipeline::CheckWithCompiler(const UlxContext* context, std::span<UlxProgram* const> checked,
                                    const TOSC_LINKPROGRAM_RESULT* const* linked) {
    if (context->settings->skipCompilerPipelineValidation) return true;
    if (compiler->ValidatePrograms({linked, checked.size()}, &infoLog)) return true;
    for (const UlxProgram* program : checked) {
        for (const UlxShader* shader : program->shaders) {
            if (shader) compiler->LogSource(shader->Stage(), shader->Source());
        }
    }
    return false;
}

bool UlxPipeline::IsFbAttachmentUsedForFramebufferFetch(u32 attachment) const {
    const UlxProgram* program = Program(UlxShaderStage::Fragment);
    if (!program || !program->result) return false;
    return program->result->AttachmentUsesFramebufferFetch(attachment) ||
           (attachment == 0 && UsesAdvancedBlending());
}

bool UlxPipeline::UsesAdvancedBlending() const {
    const UlxProgram* program = Program(UlxShaderStage::Fragment);
    return program && program->UsesAdvancedBlending();
}

bool UlxPipeline::UsesFramebufferFetch() const {
    const UlxProgram* program = Program(UlxShaderStage::Fragment);
    return program && program->UsesFramebufferFetch();
}

void UlxPipeline::AllocateCachePartitions(const CacheShares& cache, std::span<const u32> requests,
                                          u32* sizes) {
    const float perUnit = float(cache.total) / float(std::max(cache.requestSum, 1u));
    u32 reserveUsers = cache.reserveUsers;
    u32 left = cache.total;
    for (u32 i = 0; i < requests.size(); ++i) {
        if (sizes[i] != 0 || requests[i] == 0) continue;
        u32 share = std::min(u32(perUnit * float(requests[i])), requests[i]);
        share = std::max(share, requests[i] >= cache.minimum ? std::max(cache.minimum, 1u) : 1);
        u64 reserved = u64(reserveUsers) * cache.minimum;
        share = std::min(share, left > reserved ? u32(left - reserved) : 0);
        sizes[i] = share;
        left -= share;
        if (reserveUsers) --reserveUsers;
    }
    for (u32 i = 0; i < requests.size(); ++i) {
        if (sizes[i] >= requests[i]) continue;
        u32 more = std::min(left, requests[i] - sizes[i]);
        sizes[i] += more;
        left -= more;
    }
}
