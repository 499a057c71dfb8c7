#pragma once

#include "ulx/tiling/ulxbins.h"

// The commands that load a bin into GMEM and store it are the same for all bins. They are generated into
// streams of the framebuffer, and serve later buckets too as long as those would get the same.
class UlxBinStreams {
public:
    // Puts the commands for the bucket's transfers into its lists. After a failure the bucket can't be
    // rendered in bins.
    static UlxStatus Prepare(UlxContext* context, UlxRenderBucket* bucket, u32 viewPass);
    void Destroy();

private:
    // What the cached commands of one direction and view pass do.
    struct Generated {
        bool reusable = false;
        u32 surfaces = 0;
        u32 byEngine = 0;  // loaded by the 3D pipe; stored by the resolve engine
    };
    enum Direction { kLoad, kStore };

    void FollowLayout(UlxContext* context, const UlxRenderingLayout& current);
    UlxStatus Provide(UlxContext* context, UlxRenderBucket* bucket, Direction direction, u32 viewPass,
                      bool reusable);

    UlxRenderingLayout* layout = nullptr;  // that they were generated for; its memory may be gone
    u64 addresses[kUlxMaxSurfaces] = {};
    Generated generated[UlxFramebufferObject::kViewPasses][2];
};
