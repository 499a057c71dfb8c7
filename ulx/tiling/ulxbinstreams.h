#pragma once

#include "ulx/tiling/ulxbins.h"

// What every bin of a bucket loads and stores in one view pass, as surface masks.
struct UlxBinTransfers {
    u32 load = 0;
    u32 store = 0;
    // The 3D pipe loads what the resolve engine stores, so it has to load the pixels up to the store's grid.
    bool alignedLoads = false;
};

// The commands that load a bin into GMEM and store it are the same for all bins. They are generated into
// streams of the framebuffer, and serve later buckets too as long as those would get the same.
class UlxBinStreams {
public:
    // Decides what the bucket's bins transfer, and puts the commands into its lists. After a failure the
    // bucket can't be rendered in bins.
    static UlxStatus Prepare(UlxContext* context, UlxRenderBucket* bucket, UlxFlushReason reason,
                             u32 viewPass, UlxBinTransfers* transfers);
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
    UlxStatus Provide(UlxContext* context, UlxRenderBucket* bucket, Direction direction, u32 surfaces,
                      u32 viewPass, bool reusable);
    UlxStatus Generate(UlxContext* context, UlxRenderBucket* bucket, Direction direction, u32 surfaces,
                       UlxSurfaceKind kind, u32 viewPass, u32* byEngine);
    // The same with the images that keep the bucket's samples.
    UlxStatus GenerateForSamples(UlxContext* context, UlxRenderBucket* bucket, Direction direction,
                                 u32 viewPass, u32* byEngine);

    UlxRenderingLayout* layout = nullptr;   // that they were generated for; its memory may be gone
    UlxRenderingLayout* samples = nullptr;  // a bucket's, with the images that keep its samples
    u64 addresses[kUlxMaxSurfaces] = {};
    Generated generated[UlxFramebufferObject::kViewPasses][2];
};
