/*
 * Tracks captures of vertex output into a fixed set of buffer ranges, along with how many bytes
 * each has taken. Begin clears the counts and takes a reference to the current pipeline, which End
 * gives back. In between, UpdateBufferOffsets advances the counts after draws, while NoteWrite and
 * NoteLostFlush record whether the GPU side of the capture has started. Buffer and pipeline
 * references change hands through UlxRebind, so Destroy has to release both before the object
 * goes.
 */
#include "ulx/object/ulxtransformfeedback.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/transfer/ulxpixeltransfer.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxref.h"

UlxStatus UlxTransformFeedbackObject::Create(UlxContext* context, UlxTransformFeedbackObject** feedback) {
    *feedback = nullptr;
    UlxTransformFeedbackObject* made = context->device->hwFactory->HwCreateTransformFeedbackObject();
    return made ? UlxFinishCreate(made->Init(context), made, feedback, context) : UlxStatus::OutOfMemory;
}

UlxStatus UlxTransformFeedbackObject::Init(UlxContext* owner) {
    context = owner;
    const u32 alignment = context->HwBufferFilledSizeAlignmentInBytes();
    // With an alignment of 0 no memory is made, so filledSizes stays null after a successful Init
    // too.
    if (alignment == 0) return UlxStatus::Ok;

    const UlxFormatDesc desc = {
        .format = UlxPixFormat::RED_INTEGER, .type = UlxPixType::UNSIGNED_INT, .plain = true};
    const UlxFormat format = UlxResolveFormat(context, desc);
    ULX_TRY(UlxResource::Create({.context = context, .memoryType = UlxMemType::GfxMem}, &filledSizes));
    return filledSizes->CreateSubResource(
        {.context = context, .width = alignment * kUlxTransformFeedbackBuffers, .format = &format});
}

void UlxTransformFeedbackObject::Destroy(UlxContext*) {
    UnbindAllBuffers();
    UlxRebind(context, pipeline, nullptr);
    // Null if Init asked for no memory or failed before making it.
    if (filledSizes) filledSizes->Destroy(context);
    delete this;
}

void UlxTransformFeedbackObject::BindBuffer(u32 index, UlxBufferObject* buffer, u32 offset, u32 size) {
    Binding& binding = bindings[index];
    // Binding the same buffer again changes only its range and leaves the reference alone. The
    // count in `written` isn't touched here, as Begin resets it.
    if (binding.buffer != buffer) UlxRebind(context, binding.buffer, buffer);
    binding.offset = offset;
    binding.size = size;
}

void UlxTransformFeedbackObject::UnbindBuffer(UlxBufferObject* buffer) {
    // One buffer may sit at several binding points, so the loop goes on after a match.
    for (u32 i = 0; i < kUlxTransformFeedbackBuffers; ++i) {
        if (bindings[i].buffer == buffer) BindBuffer(i, nullptr, 0, 0);
    }
}

void UlxTransformFeedbackObject::UnbindAllBuffers() {
    for (u32 i = 0; i < kUlxTransformFeedbackBuffers; ++i) BindBuffer(i, nullptr, 0, 0);
}

void UlxTransformFeedbackObject::Begin(GLenum mode) {
    primitiveMode = mode;
    UlxRebind(context, pipeline, context->api.pipeline);
    active = true;
    paused = hasWritten = hasWrittenSincePause = false;
    for (Binding& binding : bindings) binding.written = 0;
}

void UlxTransformFeedbackObject::End() {
    UlxRebind(context, pipeline, nullptr);
    active = paused = false;
}

void UlxTransformFeedbackObject::Pause() {
    paused = true;
    // Cleared on pausing, so that after Resume it stays false until the next NoteWrite.
    hasWrittenSincePause = false;
}

void UlxTransformFeedbackObject::Resume() {
    paused = false;
}

void UlxTransformFeedbackObject::NoteWrite(const UlxTimestamp& flush) {
    // Later writes leave the position alone, since losing the first flush is what makes a capture
    // start over.
    if (!hasWritten) firstWrite = flush.Position();
    hasWritten = hasWrittenSincePause = true;
}

void UlxTransformFeedbackObject::NoteLostFlush(UlxContext* context, const UlxTimestamp& flush) {
    if (!context->transformFeedbacks) return;
    context->transformFeedbacks->ForEachObject<UlxTransformFeedbackObject>(
        [&](UlxTransformFeedbackObject* feedback) {
            // An object that hasn't written may still hold an old position that matches; its flag
            // is false already, so nothing changes.
            if (feedback->firstWrite == flush.Position()) feedback->hasWritten = false;
        });
}

void UlxTransformFeedbackObject::UpdateBufferOffsets(u32 vertices) {
    const UlxLinkedProgram* program =
        context->api.pipeline ? context->api.pipeline->LastVertexProgram() : nullptr;
    if (!IsWriting() || !program) return;
    for (u32 i = 0; i < kUlxTransformFeedbackBuffers; ++i) {
        // Calculated in 64 bits and held at 4294967295 instead of wrapping. For example, 6
        // vertices with a stride of 16 take a count of 32 to 128.
        u64 written = bindings[i].written + u64(vertices) * program->result->XFbBufferStride(i);
        bindings[i].written = u32(std::min<u64>(written, ~0u));
    }
}
