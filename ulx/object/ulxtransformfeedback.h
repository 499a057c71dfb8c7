#pragma once

#include "include/gles.h"
#include "ulx/object/ulxglobject.h"

class UlxBufferObject;
class UlxPipeline;
class UlxResource;
struct UlxTimestamp;

constexpr u32 kUlxTransformFeedbackBuffers = 4;

// Where the vertex stages write to besides rendering, and how far they are.
class UlxTransformFeedbackObject : public UlxGlObject {
public:
    // Makes the object through the hardware factory. After a failure `feedback` is null.
    static UlxStatus Create(UlxContext* context, UlxTransformFeedbackObject** feedback);
    // For an object fresh from the factory. After a failure only Destroy may follow.
    UlxStatus Init(UlxContext* context);
    void Destroy(UlxContext* context) override;

    void BindBuffer(u32 index, UlxBufferObject* buffer, u32 offset, u32 size);
    // From all binding points, as the buffer is deleted.
    void UnbindBuffer(UlxBufferObject* buffer);
    void UnbindAllBuffers();

    void Begin(GLenum primitiveMode);
    void End();
    void Pause();
    void Resume();
    bool IsWriting() const { return active && !paused; }
    // The commands of a draw that writes go with the flush of that timestamp.
    void NoteWrite(const UlxTimestamp& flush);
    // Captures whose first such draw has gone with a flush that was lost begin anew.
    static void NoteLostFlush(UlxContext* context, const UlxTimestamp& flush);
    // A draw has written that many vertices, of whole primitives.
    void UpdateBufferOffsets(u32 vertices);

    struct Binding {
        UlxBufferObject* buffer = nullptr;  // with a reference
        u32 offset = 0;
        u32 size = 0;
        u32 written = 0;  // bytes since Begin
    };

    UlxContext* context = nullptr;
    bool active = false;
    bool paused = false;
    bool hasWritten = false;            // since Begin, so that the GPU knows how far it is
    u64 firstWrite = 0;                 // the position of its flush
    bool hasWrittenSincePause = false;  // while paused, others may use the buffers
    GLenum primitiveMode = GL_POINTS;
    UlxPipeline* pipeline = nullptr;  // that was in use at Begin, with a reference until End
    Binding bindings[kUlxTransformFeedbackBuffers];
    UlxResource* filledSizes = nullptr;  // owned: where the GPU notes how far it has filled the buffers

protected:
    UlxTransformFeedbackObject() : UlxGlObject(UlxGlObjectType::TransformFeedback) {}
};
