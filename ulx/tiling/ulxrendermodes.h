#pragma once

#include "include/gles.h"
#include "ulx/tiling/ulxrecorded.h"
#include "ulx/util/ulxenums.h"

class UlxContext;
class UlxRenderBucket;
struct UlxRenderingLayout;
struct UlxSettings;

struct UlxFlushMode {
    UlxRenderMode mode;
    UlxFlushModeReason reason;
};

// How a context's rendering gets to memory: in bins, with a visibility pass or without one, or directly. All
// of that is decided here, in three steps, as more and more is known of the commands:
//
//     if (modes.IsPuntToDirectRender(context)) ...              // at a draw; PrepareInlineClear at a clear
//     params.renderMode = modes.ChooseForAccess(context);       // when a render bucket takes the commands
//     const UlxFlushMode how = modes.ChooseForFlush(context, id);  // when a flush renders the bucket
//
// Each step can only go from bins to direct rendering, as commands for bins can be patched for it, but not
// the reverse. The reasons are in one set, UlxPunt; the event log has it and the last step's answer for each
// bucket.
class UlxRenderModes {
public:
    ~UlxRenderModes();

    void Init(const UlxSettings& settings, bool protectedContent);
    // The application's wish, by GL_BINNING_CONTROL_HINT_TOVN, and its end.
    void Hint(UlxContext* context, GLenum hint);
    void ForgetHint() { forced = false; }

    // What the bound state uses of UlxPunt.
    static UlxPuntFlags FindPuntFlags(const UlxContext& context);
    // Whether the draw at hand uses what bins can't do, or the settings keep from them.
    bool IsPuntToDirectRender(const UlxContext& context) const;
    // The GL state (UlxGfxDirty) that FindPuntFlags and IsPuntToDirectRender depend on.
    static const u32 kOfReasons;
    // Begins an access to the draw framebuffer, which may flush, if a clear can go among its draws and clear
    // GMEM. False when it can't.
    bool PrepareInlineClear(UlxContext* context) const;
    // For the commands that the open access has recorded. Gets the streams for a visibility pass.
    UlxRenderMode ChooseForAccess(UlxContext* context) const;
    UlxFlushMode ChooseForFlush(UlxContext* context, u32 bucketId) const;
    // Whether commands that were bucketed for bins can do without GMEM.
    static bool CanRenderDirectly(const UlxRenderBucket& bucket);

    // The mode that the settings fix for a bucket; false when they leave it open.
    bool FindBucketMode(u32 frame, u32 flush, u32 bucket, UlxRenderMode* mode) const;

    // What the context records commands for.
    UlxRenderMode standard = UlxRenderMode::Direct;

private:
    struct BucketMode {
        u32 flush;
        u32 bucket;
        UlxRenderMode mode;
    };

    void CreatePerBucketRenderModeEntries(const UlxSettings& settings);
    bool IsDirectForced() const { return forced && forcedMode == UlxRenderMode::Direct; }
    UlxFlushMode DetermineFlushMode(const UlxContext& context, const UlxRenderingLayout& layout,
                                    const UlxPuntHeuristics& work, UlxRenderMode mode, u32 bucketId) const;

    bool forced = false;  // by the settings or the application
    UlxRenderMode forcedMode = UlxRenderMode::Direct;
    bool adapts = false;  // to what is recorded

    // Those that the settings fix, for the frames of a range.
    BucketMode* bucketModes = nullptr;
    u32 bucketModeCount = 0;
    u32 firstFrame = 0;
    u32 lastFrame = 0;
};
