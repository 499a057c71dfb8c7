#pragma once

#include "ulx/tiling/ulxrenderinglayout.h"

class UlxRenderBucket;

// What a render pass moves between memory and GMEM, as surface masks. The flush decides it in front of the
// pass, as all that is recorded behind it is known by then: what each surface needs is in the bucket's
// UlxPassSurface.
struct UlxPassTransfers {
    // For a bucket that is rendered in bins. After a failure there is no memory for its depth buffer.
    UlxStatus Decide(UlxContext* context, UlxRenderBucket* bucket);
    // For one that is rendered directly, in memory.
    void DecideForDirect(UlxContext* context, UlxRenderBucket* bucket);
    // For a flush inside a tiled region, before it writes anything. The pass will leave samples for the tile
    // alone, but later ones load those of the whole image. So an image without any gets some now.
    static void RestoreSamplesAroundTile(UlxContext* context, UlxRenderBucket* bucket);
    // For samples that can't be loaded or stored. `load` and `store` stay: the bins move what the samples
    // resolve to, and the next pass begins with that.
    void DropSamples(UlxRenderBucket* bucket);

    // The surfaces that each bin loads and stores.
    u32 load = 0;
    u32 store = 0;
    // Of `load` and `store`, those whose samples a bin loads in place of what they resolve to, and stores
    // beside that.
    u32 loadedSamples = 0;
    u32 storedSamples = 0;
    // Surfaces that change even where nothing is drawn: in all bins, which then can't be passed over, and in
    // those that a clear reaches.
    u32 changedEverywhere = 0;
    u32 cleared = 0;
    // The 3D pipe loads what the resolve engine stores, so it has to load the pixels up to the store's grid.
    bool alignedLoads = false;
    // The window's colour comes from the buffer presented last, whose contents it preserves.
    bool loadsPreservedContents = false;

    // Direct rendering begins with a pass that gives samples to the images that stand in for the attachments.
    bool upsamples = false;
};
