#pragma once

#include "ulx/util/ulxrect.h"

// A buffer of a swap chain as the manager below knows it again.
struct UlxSwapBuffer {
    const void* address;  // where its memory is mapped for the CPU
    u64 gpuAddress;
    u32 size;
    i32 width, height;
    bool sideways;  // the content is turned by 90 or 270 degrees

    bool IsSameMemory(const UlxSwapBuffer& other) const {
        return address == other.address && size == other.size;
    }
};

// Keeps the damage of the last frames of a window, so that a partial update knows what a buffer that comes
// round again has missed.
class UlxPreserveRectManager {
public:
    static UlxPreserveRectManager* Create(u32 rectCapacity);
    void Destroy() { delete this; }
    UlxStatus Init(u32 rectCapacity);

    // Begins a frame in `current`; `previous` is null when nothing was rendered before.
    void PrepareToRenderCurrentFrame(const UlxSwapBuffer& current, const UlxSwapBuffer* previous);
    // Rendered now, and so missing in the buffer of the frame before. Unless `keep`, it needn't be preserved.
    void AddCurrentRenderRect(const UlxRect& rect, bool keep);
    void RemoveRectFromCurrentFrame(const UlxRect& rect);

    // What must be preserved in the current frame.
    const UlxMergedRectList& CurrentDamage() const { return frames[0]->damage; }

private:
    static constexpr u32 kMaxFrames = 4;
    struct Frame {
        UlxMergedRectList damage;
        UlxSwapBuffer buffer;
    };
    void MoveToFront(u32 index);

    Frame storage[kMaxFrames];
    Frame* frames[kMaxFrames];  // the current one first
    u32 frameCount = 0;
};
