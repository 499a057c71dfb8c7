/*
 * Decides whether transform feedback calls obey the GL rules; a broken rule is reported with a
 * message and gives an error status, otherwise the result is Ok. The state checks read the
 * context's current object, whose active and paused flags decide what may follow: begin needs it
 * inactive, end needs it active, pause needs it writing and resume needs it paused. The begin
 * check may also move the context to newer program links before it judges the program.
 */
#include "ulx/command/ulxglcheck.h"
#include "ulx/draw/ulxdrawvalidation.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"

UlxStatus UlxGlCheck::GenTransformFeedbacks(UlxContext* context, GLsizei n, GLuint* names) {
    ULX_REFUSE_IF(
        n < 0 || !names, InvalidValue,
        "the number of transform feedback objects to generate %d is negative, or array to write to is NULL",
        n);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::DeleteTransformFeedbacks(UlxContext* context, GLsizei n, const GLuint* names) {
    ULX_REFUSE_IF(
        n < 0 || !names, InvalidValue,
        "the number of transform feedback objects to delete %d is negative, or the array of transform "
        "feedback objects to delete is NULL",
        n);
    UlxStatus status = UlxStatus::Ok;
    // The loop does not stop at the first active object, so each one gets its own report. Name 0
    // and names without an object are passed over.
    for (GLuint name : std::span(names, n)) {
        auto feedback = context->transformFeedbacks->Acquire<UlxTransformFeedbackObject>(context, name);
        if (name == 0 || !feedback || !feedback->active) continue;
        ULX_REPORT(InvalidOperation, "unable to delete transform feedback object that is active");
        status = UlxStatus::InvalidOperation;
    }
    return status;
}

UlxStatus UlxGlCheck::BindTransformFeedback(UlxContext* context, GLenum target, GLuint name) {
    ULX_REFUSE_IF(target != GL_TRANSFORM_FEEDBACK, InvalidEnum,
                  "transform feedback target %d must be GL_TRANSFORM_FEEDBACK", target);
    // A paused capture may be left by binding another object; a running one may not.
    ULX_REFUSE_IF(context->api.transformFeedback->IsWriting(), InvalidOperation,
                  "the current transform feedback is active and not paused");
    ULX_REFUSE_IF(name != 0 && !context->transformFeedbacks->IsNameGenerated(name), InvalidOperation,
                  "transform feedback object id %d has not been generated or has been deleted", name);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BeginTransformFeedback(UlxContext* context, GLenum mode) {
    ULX_REFUSE_IF(!UlxIsOneOf(mode, {GL_POINTS, GL_LINES, GL_TRIANGLES}), InvalidEnum,
                  "primitiveMode %d must be GL_TRIANGLE, GL_LINES, or GL_POINTS", mode);
    const UlxTransformFeedbackObject& feedback = *context->api.transformFeedback;
    // This has to come before the program is read below, so that the checks judge the program that
    // the capture will use.
    if (UlxHasNewerLinks(context->api.pipeline)) UlxDrawValidation::TakeNewerLinks(context);
    const UlxLinkedProgram* program =
        context->api.pipeline ? context->api.pipeline->LastVertexProgram() : nullptr;
    // One message covers three causes: no vertex-stage program, a capture already active, or a
    // program that captures nothing.
    ULX_REFUSE_IF(!program || feedback.active || program->result->XFbBuffers().empty(), InvalidOperation,
                  "transform feedback is active for the current transform feedback object");
    for (u32 i = 0; i < kUlxTransformFeedbackBuffers; ++i) {
        // Only buffers with a stride are needed: with strides 16, 0, 8, 0, bindings 0 and 2 must
        // hold a buffer, while 1 and 3 may be empty.
        ULX_REFUSE_IF(program->result->XFbBufferStride(i) && !feedback.bindings[i].buffer, InvalidOperation,
                      "binding point used in transform feedback does not have a buffer object bound");
    }
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::EndTransformFeedback(UlxContext* context) {
    ULX_REFUSE_IF(!context->api.transformFeedback->active, InvalidOperation,
                  "unable to end transform feedback because it is already inactive");
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::PauseTransformFeedback(UlxContext* context) {
    ULX_REFUSE_IF(!context->api.transformFeedback->IsWriting(), InvalidOperation,
                  "the current transform feedback is inactive or paused");
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::ResumeTransformFeedback(UlxContext* context) {
    const UlxTransformFeedbackObject& feedback = *context->api.transformFeedback;
    // Resuming also needs the pipeline held by the object to be the current one, so a capture
    // cannot go on with another program.
    ULX_REFUSE_IF(!feedback.active || !feedback.paused || feedback.pipeline != context->api.pipeline,
                  InvalidOperation,
                  "transform feedback is not active or not paused, or the program object is not active");
    return UlxStatus::Ok;
}
