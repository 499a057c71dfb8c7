/*
 * Keeps a pipeline's linked programs, one per stage, and decides whether they can draw or dispatch
 * together. AttachProgram changes `attached`, from which ProgramListUpdate derives the lists that
 * validation and the stage queries read, and drops the validity of the graphics or the compute
 * side. Validation asks the hardware layer, then makes the GL checks and asks the shader compiler;
 * a success is remembered until the next attachment. UpdateActive picks the pipeline a context
 * draws with and counts the users of internal ones.
 */
#include "ulx/program/ulxpipeline.h"

#include <algorithm>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/program/ulxshader.h"
#include "ulx/program/ulxshadercompiler.h"
#include "ulx/util/ulxmem.h"

UlxStatus UlxPipeline::Create(UlxContext* context, UlxLinkedProgram* program, UlxPipeline** pipeline) {
    *pipeline = nullptr;
    UlxPipeline* created = context->device->hwFactory->HwCreatePipeline();
    if (!created) return UlxStatus::OutOfMemory;
    created->compiler = context->device->shaderCompiler;
    const UlxStatus status = created->HwInit(context);
    if (status == UlxStatus::Ok && program) created->SetUpInternal(context, program);
    return UlxFinishCreate(status, created, pipeline, context);
}

void UlxPipeline::Destroy(UlxContext* context) {
    // A program attached to several stages holds one reference for each, so it is released as
    // often as it occurs.
    for (UlxLinkedProgram* program : attached) Release(context, program);
    Release(context, activeProgram);
    delete this;
}

void UlxPipeline::Hold(UlxLinkedProgram* program) {
    if (!program) return;
    program->IncRefCount();
    // The program itself holds its internal pipelines.
    if (!isInternal) program->program->IncRefCount();
}

void UlxPipeline::Release(UlxContext* context, UlxLinkedProgram* program) {
    if (!program) return;
    // The owner is read first, because the next line may free the linked program along with its
    // pointer to the owner.
    UlxProgram* owner = isInternal ? nullptr : program->program;
    program->DecRefCount(context);
    if (owner) owner->DecRefCount(context);
}

void UlxPipeline::SetUpInternal(UlxContext* context, UlxLinkedProgram* program) {
    // Has to be set before the first AttachProgram: Hold and Release go by it to decide whether
    // the owner is counted too, and a count taken one way and dropped the other would leak or free
    // early.
    isInternal = true;
    ofLastLink = true;
    for (u32 stage = 0; stage < kUlxShaderStageCount; ++stage) {
        if (program->result->Contains(UlxHwShaderTypeOf(UlxShaderStage(stage))))
            AttachProgram(context, program, UlxShaderStage(stage));
    }
    SetActiveProgram(context, program);
    if (gfxProgramCount != 0) ValidateGfx(context);
    if (Program(UlxShaderStage::Compute)) ValidateCompute(context);
    // If the hardware layer turned the pipeline down, this sets `validated` by the GL checks
    // alone. It must come before isSettled, after which ValidateGlGfx returns at once.
    if (gfxProgramCount != 0) ValidateGlGfx(context);
    isSettled = true;
}

void UlxPipeline::AttachProgram(UlxContext* context, UlxLinkedProgram* program, UlxShaderStage stage) {
    UlxLinkedProgram*& place = attached[u32(stage)];
    if (place == program) return;
    Hold(program);
    UlxLinkedProgram* earlier = std::exchange(place, program);
    if (stage == UlxShaderStage::Compute) {
        computeValid = false;
    } else {
        gfxValid = false;
    }
    // The derived lists point to the earlier program until this has run, so it comes before the
    // release that may free it.
    ProgramListUpdate();
    Release(context, earlier);
}

void UlxPipeline::SetActiveProgram(UlxContext* context, UlxLinkedProgram* program) {
    Hold(program);
    // Holding first keeps the count above zero when the same program is set again.
    Release(context, std::exchange(activeProgram, program));
}

void UlxPipeline::SettleLinks(UlxContext* context) const {
    for (UlxLinkedProgram* program : attached) {
        if (program) program->program->IsLinked(context);
    }
    if (activeProgram) activeProgram->program->IsLinked(context);
}

bool UlxPipeline::Uses(const UlxProgram* program) const {
    const auto isOf = [&](const UlxLinkedProgram* linked) { return linked && linked->IsOf(program); };
    return isOf(activeProgram) || std::ranges::any_of(attached, isOf);
}

void UlxPipeline::UpdateActive(UlxContext* context) {
    UlxApiState& api = context->api;
    // Declared outside the locked block, so that dropping the reference, and whatever that
    // destroys, happens after the lock is released.
    UlxRef<UlxPipeline> unused(context);
    {
        const UlxNamespaceLock lock(*context->shareGroup->programs);
        UlxPipeline* own = api.program ? api.program->InternalPipeline() : nullptr;
        // Counted before the earlier pipeline is discounted: when both are the same, `users` goes
        // from 1 to 2 and back to 1 and never touches 0.
        if (own) ++own->users;
        UlxPipeline* earlier = std::exchange(api.pipeline, own ? own : api.boundPipeline);
        // A replaced internal pipeline goes with its last user. While ofLastLink is true the
        // program still owns the reference, so 0 users alone frees nothing.
        if (earlier && earlier->isInternal && --earlier->users == 0 && !earlier->ofLastLink)
            unused = UlxRef(context, earlier);
    }
    if (api.pipeline && !api.pipeline->isInternal) api.pipeline->FollowLinks(context);
}

bool UlxPipeline::IsAnyReplaced() const {
    const auto isReplaced = [](const UlxLinkedProgram* program) { return program && program->IsReplaced(); };
    return isReplaced(activeProgram) || std::ranges::any_of(attached, isReplaced);
}

void UlxPipeline::FollowLinks(UlxContext* context) {
    // The stages of a program follow it to one and the same link.
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    // The returned reference is a temporary that lives to the end of the calling statement, by
    // which time the pipeline has taken its own.
    auto newest = [&](const UlxLinkedProgram* program) { return program->program->AcquireLinked(context); };
    for (u32 stage = 0; stage < kUlxShaderStageCount; ++stage) {
        if (attached[stage] && attached[stage]->IsReplaced())
            AttachProgram(context, newest(attached[stage]).Get(), UlxShaderStage(stage));
    }
    if (activeProgram && activeProgram->IsReplaced()) SetActiveProgram(context, newest(activeProgram).Get());
}

void UlxPipeline::ProgramListUpdate() {
    for (u32 stage = 0; stage < kUlxShaderStageCount; ++stage) {
        UlxLinkedProgram* program = attached[stage];
        const bool supplies = program && program->result->Contains(UlxHwShaderTypeOf(UlxShaderStage(stage)));
        programs[stage] = supplies ? program : nullptr;
    }
    // Each program is listed once, where it first occurs: stages with A, B, A give A, B and a
    // count of 2. Entries past the count may be stale.
    gfxProgramCount = 0;
    for (u32 stage = 0; stage < kGfxStageCount; ++stage) {
        UlxLinkedProgram** end = gfxPrograms + gfxProgramCount;
        if (programs[stage] && std::find(gfxPrograms, end, programs[stage]) == end) {
            gfxPrograms[gfxProgramCount++] = programs[stage];
        }
    }
}

bool UlxPipeline::ValidateGfx(UlxContext* context) {
    // A settled pipeline returns its stored answer, even a false one, since a new validation would
    // write the log and flags that other contexts share.
    if (IsGfxValid() || isSettled) return gfxValid;
    infoLog.Clear();
    validated = HwGfxValidate(context) == UlxStatus::Ok && ValidateGfxPipeline(context);
    return gfxValid = validated;
}

bool UlxPipeline::ValidateCompute(UlxContext* context) {
    if (IsComputeValid() || isSettled) return computeValid;
    infoLog.Clear();
    validated = Program(UlxShaderStage::Compute) && HwComputeValidate(context) == UlxStatus::Ok &&
                ValidateComputePipeline(context);
    return computeValid = validated;
}

bool UlxPipeline::ValidateGl(UlxContext* context) {
    if (IsGfxValid() && IsComputeValid()) return validated;
    infoLog.Clear();
    // Both sides run, without short-circuit, so that the log can get the reasons of each. gfxValid
    // and computeValid stay as they are, because the hardware layer isn't asked here.
    bool gfx = ValidateGfxPipeline(context);
    bool compute = ValidateComputePipeline(context);
    return validated = gfx || compute;
}

bool UlxPipeline::ValidateGlGfx(UlxContext* context) {
    if (IsGfxValid() || isSettled) return validated;
    infoLog.Clear();
    return validated = ValidateGfxPipeline(context);
}

bool UlxPipeline::ValidateGfxPipeline(UlxContext* context) {
    const TOSC_LINKPROGRAM_RESULT* linked[kGfxStageCount];
    for (u32 i = 0; i < gfxProgramCount; ++i) {
        const UlxLinkedProgram* program = gfxPrograms[i];
        if (!CanServe(context, program)) return false;
        // A program serves all its stages, or its outputs would go nowhere.
        for (u32 stage = 0; stage < kGfxStageCount; ++stage) {
            bool has = program->result->Contains(UlxHwShaderTypeOf(UlxShaderStage(stage)));
            // If A has a vertex and a fragment shader but B holds the fragment stage, A is
            // refused.
            if (has && programs[stage] != program) return false;
        }
        linked[i] = &program->result->Linked();
    }
    return gfxProgramCount != 0 && CheckWithCompiler(context, GfxPrograms(), linked);
}

bool UlxPipeline::ValidateComputePipeline(UlxContext* context) {
    UlxLinkedProgram* program = Program(UlxShaderStage::Compute);
    if (!program || !CanServe(context, program)) return false;
    const TOSC_LINKPROGRAM_RESULT* linked = &program->result->Linked();
    return CheckWithCompiler(context, {&program, 1}, &linked);
}

bool UlxPipeline::CanServe(const UlxContext* context, const UlxLinkedProgram* program) const {
    // A program that isn't separable is turned down only in the pipeline the application has
    // bound, so the answer depends on the context as well as on the program.
    return program->origin.separable || context->api.boundPipeline != this;
}

bool UlxPipeline::CheckWithCompiler(UlxContext* context, std::span<UlxLinkedProgram* const> checked,
                                    const TOSC_LINKPROGRAM_RESULT* const* linked) {
    if (context->settings->skipCompilerPipelineValidation) return true;
    if (compiler->ValidatePrograms({linked, checked.size()}, &infoLog)) return true;
    // The link that makes an internal pipeline has just logged its sources.
    if (isInternal || !context->settings->shaderCompilerLog) return false;
    for (const UlxLinkedProgram* program : checked) {
        const UlxHeldShaders shaders(context, *program->program);
        for (const UlxShader* shader : shaders.All()) {
            if (shader) compiler->LogSource(shader->Stage(), shader->Source());
        }
    }
    return false;
}

bool UlxPipeline::IsFbAttachmentUsedForFramebufferFetch(u32 attachment) const {
    const UlxLinkedProgram* program = Program(UlxShaderStage::Fragment);
    if (!program) return false;
    return program->result->AttachmentUsesFramebufferFetch(attachment) ||
           (attachment == 0 && UsesAdvancedBlending());
}

bool UlxPipeline::UsesAdvancedBlending() const {
    const UlxLinkedProgram* program = Program(UlxShaderStage::Fragment);
    return program && program->UsesAdvancedBlending();
}

bool UlxPipeline::UsesFramebufferFetch() const {
    const UlxLinkedProgram* program = Program(UlxShaderStage::Fragment);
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
        // Keeps the minimum for users still to come. With a total of 100, a minimum of 20, one
        // reserve user and requests of 380 and 20, the first share of 95 is cut to 80, and the
        // second is raised from 5 to 20, just what is left. The product is 64-bit so that it can't
        // wrap.
        share = std::min(share, left > reserved ? u32(left - reserved) : 0);
        sizes[i] = share;
        left -= share;
        if (reserveUsers) --reserveUsers;
    }
    // Rounding down leaves units over, which go to the first users still short: three requests of
    // 5 from a total of 10, with no minimum, get 3 each, and the last unit makes it 4, 3, 3.
    for (u32 i = 0; i < requests.size(); ++i) {
        if (sizes[i] >= requests[i]) continue;
        u32 more = std::min(left, requests[i] - sizes[i]);
        sizes[i] += more;
        left -= more;
    }
}
