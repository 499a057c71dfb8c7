/*
 * Carries out the transform feedback calls of a context: names lead to objects in the
 * transformFeedbacks namespace, and binding makes one of them api.transformFeedback. Begin, end,
 * pause and resume act on that current object without a null test, so one has to be bound at all
 * times, with name 0 as the fallback. Each of these four also sets the transform feedback dirty
 * bit after changing the object.
 */
#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/draw/ulxdrawvalidation.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/program/ulxpipeline.h"

// Transform feedback objects. Their buffers are bound by the buffer commands.

void UlxContext::GlGenTransformFeedbacks(GLsizei n, GLuint* names) {
    SetError(transformFeedbacks->GenerateNames(n, names));
}

// Name 0 can be bound through the same namespace, but GL does not count it as an object name, so
// it is ruled out first.
GLboolean UlxContext::GlIsTransformFeedback(GLuint name) {
    return name != 0 && transformFeedbacks->HasObject(name);
}

void UlxContext::GlBindTransformFeedback(GLenum, GLuint name) {
    UlxRef<UlxTransformFeedbackObject> feedback(this);
    UlxStatus status = transformFeedbacks->AcquireOrCreate(this, name, false, &feedback);
    if (status != UlxStatus::Ok) return SetError(status);
    UlxBindings::BindTransformFeedback(this, feedback.Get());
}

void UlxContext::GlDeleteTransformFeedbacks(GLsizei n, const GLuint* names) {
    for (GLsizei i = 0; i < n; ++i) {
        auto feedback = transformFeedbacks->Acquire<UlxTransformFeedbackObject>(this, names[i]);
        if (!feedback || names[i] == 0) continue;
        if (feedback->active) return SetError(UlxStatus::InvalidOperation);
        feedback->UnbindAllBuffers();
        // Object 0 takes over before the deletion, so that api.transformFeedback does not stay on
        // a deleted object.
        if (feedback.Get() == api.transformFeedback) GlBindTransformFeedback(GL_TRANSFORM_FEEDBACK, 0);
    }
    transformFeedbacks->DeleteList(n, names, this);
}

void UlxContext::GlBeginTransformFeedback(GLenum primitiveMode) {
    // The whole capture keeps the program that it begins with.
    if (UlxHasNewerLinks(api.pipeline)) UlxDrawValidation::TakeNewerLinks(this);
    api.transformFeedback->Begin(primitiveMode);
    api.gfxDirtyBits |= UlxGfxDirty::kTransformFeedbackState;
}

void UlxContext::GlEndTransformFeedback() {
    api.transformFeedback->End();
    api.gfxDirtyBits |= UlxGfxDirty::kTransformFeedbackState;
}

void UlxContext::GlPauseTransformFeedback() {
    api.transformFeedback->Pause();
    api.gfxDirtyBits |= UlxGfxDirty::kTransformFeedbackState;
}

void UlxContext::GlResumeTransformFeedback() {
    api.transformFeedback->Resume();
    api.gfxDirtyBits |= UlxGfxDirty::kTransformFeedbackState;
}
