#include "ulx/util/ulxpreserverects.h"

#include <algorithm>
#include <utility>

#include "ulx/util/ulxmem.h"

UlxPreserveRectManager* UlxPreserveRectManager::Create(u32 rectCapacity) {
    return UlxCreate<UlxPreserveRectManager>(rectCapacity);
}

UlxStatus UlxPreserveRectManager::Init(u32 rectCapacity) {
    for (u32 i = 0; i < kMaxFrames; ++i) {
        frames[i] = &storage[i];
        ULX_TRY(storage[i].damage.Init(rectCapacity, UlxMergedRectList::Merge::Overlapping));
    }
    return UlxStatus::Ok;
}

void UlxPreserveRectManager::MoveToFront(u32 index) {
    std::rotate(frames, frames + index, frames + index + 1);
}

static void SetSurfaceSize(UlxMergedRectList* damage, const UlxSwapBuffer& buffer) {
    i32 width = buffer.width, height = buffer.height;
    if (buffer.sideways) std::swap(width, height);
    if (damage->width == width && damage->height == height) return;
    damage->Clear();
    damage->width = width;
    damage->height = height;
}

void UlxPreserveRectManager::PrepareToRenderCurrentFrame(const UlxSwapBuffer& current,
                                                         const UlxSwapBuffer* previous) {
    if (!previous) frameCount = 0;
    SetSurfaceSize(&frames[0]->damage, current);
    if (frameCount != 0 && !frames[0]->buffer.IsSameMemory(*previous)) {
        frameCount = 0;
        return;
    }
    if (frameCount != 0 && frames[0]->buffer.IsSameMemory(current)) return;

    for (u32 age = frameCount; age-- > 1;) {
        if (!frames[age]->buffer.IsSameMemory(current)) continue;
        UlxMergedRectList& damage = frames[age]->damage;
        for (u32 later = 1; later < age; ++later) {
            const UlxMergedRectList& missed = frames[later]->damage;
            if (missed.IsWholeSurface()) damage.SetWholeSurface();
            for (i32 i = 0; i < missed.count; ++i) damage.AddRect(missed.rects[i]);
        }
        MoveToFront(age);
        frameCount = age + 1;
        return;
    }

    // A buffer that was not seen before lacks everything that a like one before it holds.
    if (frameCount < kMaxFrames) ++frameCount;
    MoveToFront(frameCount - 1);
    Frame* frame = frames[0];
    SetSurfaceSize(&frame->damage, current);
    frame->damage.Clear();
    bool alike = previous && previous->width == current.width && previous->height == current.height &&
                 previous->sideways == current.sideways;
    if (alike && !current.IsSameMemory(*previous)) frame->damage.SetWholeSurface();
    frame->buffer = current;
}

void UlxPreserveRectManager::AddCurrentRenderRect(const UlxRect& rect, bool keep) {
    frames[1]->damage.AddRect(rect);
    if (!keep) RemoveRectFromCurrentFrame(rect);
}

void UlxPreserveRectManager::RemoveRectFromCurrentFrame(const UlxRect& rect) {
    if (frameCount == 0) return;
    UlxMergedRectList& damage = frames[0]->damage;
    if (damage.IsWholeSurface()) {
        damage.Clear();
        return;
    }
    for (i32 i = 0; i < damage.count;) {
        bool same = damage.rects[i] == rect;
        if (!same && !UlxRectsOverlap(damage.rects[i], rect)) {
            ++i;
            continue;
        }
        damage.RemoveRectAtIndex(i);
        if (same) return;
    }
}
