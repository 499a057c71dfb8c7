/*
 * Checks the arguments of the program pipeline commands. Most of them accept a name that has
 * merely been generated, since the command creates the object on first use; the info log query
 * wants an existing object. Where a program is named as well, it must be linked, and for use in
 * stages also separable. The order of the checks decides which error a call with several mistakes
 * gets.
 */
#include "ulx/command/programchecks.h"

namespace {
UlxStatus PipelineParamValidate(UlxContext* context, GLuint pipeline) {
    ULX_REFUSE_IF(!context->shareGroup->pipelines->IsNameGenerated(pipeline), InvalidOperation,
                  "pipeline object %d has not been generated or has been deleted", pipeline);
    return UlxStatus::Ok;
}
}  // namespace

UlxStatus UlxGlCheck::GenProgramPipelines(UlxContext* context, GLsizei n, GLuint*) {
    ULX_REFUSE_IF(n < 0, InvalidValue,
                  "the number of program pipeline object names to generate %d is negative", n);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::DeleteProgramPipelines(UlxContext* context, GLsizei n, const GLuint*) {
    ULX_REFUSE_IF(n < 0, InvalidValue, "the number of program pipeline objects to delete %d is negative", n);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BindProgramPipeline(UlxContext* context, GLuint pipeline) {
    return pipeline == 0 ? UlxStatus::Ok : PipelineParamValidate(context, pipeline);
}

UlxStatus UlxGlCheck::UseProgramStages(UlxContext* context, GLuint pipeline, GLbitfield stages, GLuint name) {
    // The shift leaves just the bits above the known stages. If there were 5 stages, 0x1F would
    // give 0 and pass, while 0x20 would give 1 and be refused. GL_ALL_SHADER_BITS has those upper
    // bits set as well, so it needs its own exception.
    ULX_REFUSE_IF(stages != GL_ALL_SHADER_BITS && stages >> kUlxShaderStageCount, InvalidValue,
                  "stages %d contains bits that are not shader bits", stages);
    // Program 0 skips the program checks, as it clears the stages. A bad program is reported
    // before a bad pipeline.
    if (name != 0) {
        UlxRef<UlxProgram> program(context);
        ULX_TRY(LinkedProgramParamValidate(context, name, &program));
        ULX_REFUSE_IF(!program->Origin(context).separable, InvalidOperation,
                      "program %d was linked without the GL_PROGRAM_SEPARABLE parameter set", name);
    }
    return PipelineParamValidate(context, pipeline);
}

UlxStatus UlxGlCheck::ActiveShaderProgram(UlxContext* context, GLuint pipeline, GLuint name) {
    ULX_TRY(PipelineParamValidate(context, pipeline));
    // The reference is there because the check wants a place for the program. It is dropped on
    // return. Here the pipeline is checked before the program.
    UlxRef<UlxProgram> program(context);
    return name == 0 ? UlxStatus::Ok : LinkedProgramParamValidate(context, name, &program);
}

UlxStatus UlxGlCheck::ValidateProgramPipeline(UlxContext* context, GLuint pipeline) {
    return PipelineParamValidate(context, pipeline);
}

UlxStatus UlxGlCheck::GetProgramPipelineiv(UlxContext* context, GLuint pipeline, GLenum pname, GLint*) {
    ULX_REFUSE_IF(!IsShaderType(pname) &&
                      !UlxIsOneOf(pname, {GL_ACTIVE_PROGRAM, GL_VALIDATE_STATUS, GL_INFO_LOG_LENGTH}),
                  InvalidEnum, "parameter to name to query %d is an invalid enum", pname);
    return PipelineParamValidate(context, pipeline);
}

UlxStatus UlxGlCheck::GetProgramPipelineInfoLog(UlxContext* context, GLuint pipeline, GLsizei bufSize,
                                                GLsizei*, GLchar*) {
    ULX_REFUSE_IF(bufSize < 0, InvalidValue, "info log bufSize %d is negative", bufSize);
    // A name that was generated but never used has no object yet and is refused, with InvalidValue
    // and not the InvalidOperation of PipelineParamValidate.
    ULX_REFUSE_IF(!context->shareGroup->pipelines->HasObject(pipeline), InvalidValue,
                  "pipeline %d is not a program pipeline object", pipeline);
    return UlxStatus::Ok;
}
