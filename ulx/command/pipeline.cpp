/*
 * Carries out the program pipeline commands on objects kept in the share group. Most commands
 * first turn the name into a counted reference, creating the object if need be, and return quietly
 * if that gives none. Two pointers of the context matter: api.boundPipeline is what the
 * application bound, and api.pipeline is the one whose changes must mark the draw state dirty.
 * They can differ, so code that alters a pipeline compares it with api.pipeline before it calls
 * UlxDraw.
 */
#include "ulx/command/programchecks.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/draw/ulxdrawvalidation.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/util/ulxcopytext.h"

// Program pipelines. A generated name gets its object from the first command that uses it.

namespace {
// Returns an empty reference for name 0 and after a failed creation. The failure is already
// recorded through SetError, so callers just return.
UlxRef<UlxPipeline> CreateAndInitPipeline(UlxContext* context, GLuint name) {
    UlxRef<UlxPipeline> pipeline(context);
    if (name != 0)
        context->SetError(context->shareGroup->pipelines->AcquireOrCreate(context, name, true, &pipeline));
    return pipeline;
}
}  // namespace

void UlxContext::GlGenProgramPipelines(GLsizei n, GLuint* pipelines) {
    SetError(shareGroup->pipelines->GenerateNames(n, pipelines));
}

void UlxContext::GlDeleteProgramPipelines(GLsizei n, const GLuint* pipelines) {
    for (GLsizei i = 0; i < n; ++i) {
        // Deleting the bound pipeline binds 0 first, so that the context doesn't keep a deleted
        // object bound. Names that aren't bound need nothing before DeleteList.
        if (!api.boundPipeline || api.boundPipeline->Name() != pipelines[i]) continue;
        // Through the layer in use, so that a trace or a capture sees the binding end.
        UlxDispatch* dispatch = UlxDispatch::Current();
        UlxLoadEntry(dispatch->table.BindProgramPipeline)(dispatch, 0);
    }
    shareGroup->pipelines->DeleteList(n, pipelines, this);
}

GLboolean UlxContext::GlIsProgramPipeline(GLuint name) {
    return shareGroup->pipelines->HasObject(name);
}

void UlxContext::GlBindProgramPipeline(GLuint name) {
    UlxRef<UlxPipeline> pipeline = CreateAndInitPipeline(this, name);
    if (pipeline) pipeline->SettleLinks(this);
    // Creation failed, so the old binding stays. A null pipeline with name 0 goes on and unbinds.
    if (name != 0 && !pipeline) return;
    if (pipeline.Get() == api.boundPipeline) {
        // What other contexts did to its programs shows once it is bound again.
        if (pipeline && pipeline.Get() == api.pipeline && device->contextsShare)
            UlxDraw::DirtyProgramValues(this);
        return;
    }
    // The binding takes over the new reference, and `previous` takes the old one. It is dropped at
    // the end of the function, so the old pipeline outlives UpdateActive.
    const UlxRef previous(this, std::exchange(api.boundPipeline, pipeline.Release()));
    UlxPipeline::UpdateActive(this);
    if (api.pipeline && api.pipeline == api.boundPipeline) UlxDraw::DirtyPrograms(this);
}

void UlxContext::GlUseProgramStages(GLuint name, GLbitfield stages, GLuint programName) {
    UlxRef<UlxPipeline> pipeline = CreateAndInitPipeline(this, name);
    if (!pipeline) return;
    const UlxRef<UlxProgram> program = AcquireProgram(this, programName);
    const bool isLinked = program && program->IsLinked(this);
    const auto linked = isLinked ? program->AcquireLinked(this) : UlxRef<UlxLinkedProgram>(this);
    for (u32 i = 0; i < kUlxShaderStageCount; ++i) {
        if (!(stages & kShaderStages[i].bit)) continue;
        const auto stage = UlxShaderStage(i);
        // A stage that is named in the mask but missing from the program is cleared, not left
        // alone. With vertex and fragment bits and a program that has just a vertex shader, the
        // fragment stage gets null. Program 0 or an unlinked program clears each named stage.
        bool supplies = linked && linked->result->Contains(UlxHwShaderTypeOf(stage));
        pipeline->AttachProgram(this, supplies ? linked.Get() : nullptr, stage);
    }
    if (pipeline.Get() == api.pipeline) UlxDraw::DirtyPrograms(this);
}

void UlxContext::GlActiveShaderProgram(GLuint name, GLuint programName) {
    const UlxRef<UlxPipeline> pipeline = CreateAndInitPipeline(this, name);
    if (!pipeline) return;
    const UlxRef<UlxProgram> program = AcquireProgram(this, programName);
    // The temporary reference lives until the end of the statement, which keeps the linked program
    // alive during the call.
    pipeline->SetActiveProgram(this, program ? program->AcquireLinked(this).Get() : nullptr);
}

void UlxContext::GlValidateProgramPipeline(GLuint name) {
    const UlxRef<UlxPipeline> pipeline = CreateAndInitPipeline(this, name);
    if (!pipeline) return;
    pipeline->SettleLinks(this);
    // A pipeline that isn't api.pipeline can take over newer links directly. For api.pipeline this
    // goes through UlxDrawValidation.
    if (pipeline.Get() != api.pipeline) {
        pipeline->FollowLinks(this);
    } else if (pipeline->HasNewerLinks()) {
        UlxDrawValidation::TakeNewerLinks(this);
    }
    pipeline->ValidateGl(this);
}

void UlxContext::GlGetProgramPipelineiv(GLuint name, GLenum pname, GLint* value) {
    UlxRef<UlxPipeline> pipeline = CreateAndInitPipeline(this, name);
    if (!pipeline) return;
    if (pname == GL_ACTIVE_PROGRAM) *value = GLint(UlxProgramNameOf(pipeline->ActiveProgram()));
    if (pname == GL_VALIDATE_STATUS) *value = pipeline->ValidateStatus();
    if (pname == GL_INFO_LOG_LENGTH) *value = GLint(pipeline->infoLog.Length());
    if (IsShaderType(pname))
        *value = GLint(UlxProgramNameOf(pipeline->AttachedProgram(ShaderStageOf(pname))));
}

void UlxContext::GlGetProgramPipelineInfoLog(GLuint name, GLsizei bufSize, GLsizei* length, GLchar* log) {
    // Acquire doesn't create an object, unlike the helper that the other commands use.
    UlxRef<UlxPipeline> pipeline = shareGroup->pipelines->Acquire<UlxPipeline>(this, name);
    UlxCopyText(pipeline ? pipeline->infoLog.Text() : nullptr, bufSize, length, log);
}
