#pragma once

#include "ulx/draw/ulxclears.h"
#include "ulx/tiling/ulxrenderbucket.h"

// Has the fills of one clear of the draw framebuffer carried out, and tells the bucket of them.
//
// An inline clear leaves four stretches in the bucket's render commands: colour, depth, stencil, and the
// state that these have overwritten. A flush may leave the first three out where the stores of the bins clear
// instead, or put the clear punt in their place.
class UlxClearRecorder {
public:
    UlxClearRecorder(UlxContext* context, const UlxBltFill& fill, const UlxClearParts& parts);

    // Failed when neither the GPU nor the CPU could do a fill, OutOfMemory when there is no rendering layout.
    UlxStatus Record();

private:
    // What has become of the fills of one part, or of several.
    struct Outcome {
        bool onGpu = true;
        bool suitsStores = true;

        void Add(UlxBltStatus status, const UlxBltFillResult& result);
    };

    UlxStatus RecordInline();
    UlxStatus RecordDirect();

    UlxStatus ClearInternal();
    UlxStatus ClearSamples(UlxClearParts* remaining);
    UlxStatus ClearDirectly(const UlxClearParts& remaining);
    UlxStatus FillLayers(const UlxBltColorFill* color, const UlxBltDepthFill* depth);
    bool CanCombine(const UlxBltDepthFill* depth) const;
    void NotifyClear(const UlxBltDepthFill* depth) const;

    void NoteCleared(UlxFramebufferAttachmentsMask points, bool allBits, bool inGmem);
    UlxFramebufferAttachmentsMask FullyCleared() const;
    void EndStretch(u32 UlxInlineClear::* end);
    UlxRenderBucket* BucketInlineClearCmds(u32* before);
    void SetInlineClearOccurred();

    bool CanEnableClearOnStore(bool ofDepthStencil) const;
    void SaveClearOnStore() const;
    bool CanGenerateClearPunt() const;
    bool GenerateClearPunt();

    UlxContext* const context;
    UlxFramebufferObject& framebuffer;
    UlxBltFill fill;
    const UlxClearParts& parts;

    Outcome colors;
    Outcome depthStencil;
    bool hadStorage = true;

    // The state of an inline clear.
    UlxFramebufferAttachmentsMask unbucketed = 0;  // what the commands that no bucket has yet clear
    UlxRenderBucket* bucket = nullptr;             // that took the latest of them
    UlxInlineClear stretches = {};
    bool isInOneBucket = true;
};
