#pragma once

#include "ulx/util/ulxenums.h"

struct UlxSettings;

// How a context's rendering gets to memory, as far as it is decided in advance: for the context, and for
// single buckets that the settings name.
struct UlxRenderModes {
    ~UlxRenderModes();

    // Reads the list of bucket modes, "0:1:B,0:2:D": flush in the frame, bucket in the flush, and the first
    // letter of the mode.
    void CreatePerBucketRenderModeEntries(const UlxSettings& settings);
    // The mode that the settings fix for a bucket; false when they leave it open.
    bool FindBucketMode(u32 frame, u32 flush, u32 bucket, UlxRenderMode* mode) const;

    // What commands are recorded for. Those for bins can be patched for direct rendering, but not the
    // reverse.
    UlxRenderMode standard = UlxRenderMode::Direct;
    bool forced = false;  // the settings decide
    UlxRenderMode forcedMode = UlxRenderMode::Direct;
    bool adapts = false;  // a flush may choose another mode, by what the bucket holds

private:
    struct BucketMode {
        u32 flush;
        u32 bucket;
        UlxRenderMode mode;
    };
    BucketMode* bucketModes = nullptr;
    u32 bucketModeCount = 0;
    u32 firstFrame = 0;
    u32 lastFrame = 0;
};
