#pragma once

#include "ulx/util/ulxtypes.h"

// What a blit is for, which tells where its commands are and what the context has to restore behind them.
enum class UlxBltType : u32 {
    Async,       // beside the rendering
    Bucketed,    // with a render bucket of its own
    Inline,      // among the draws of a bucket
    InlineFill,  // a clear among them
    LoadColor,   // between memory and GMEM
    LoadDepthStencil,
    Resolve,
    StoreColor,
    StoreDepthStencil,
    Decompress,
    MetaSurfaceClear,  // of compression flags or LRZ buffers
    Upsample,          // in front of a bucket
    BucketedResolve,
    Downsample,  // behind a bucket
    Other,
};

// Where in a submission a multisampled image is resolved.
enum class UlxBltMsaaResolveType : u32 {
    Inline,         // among the draws of the bucket
    ResolveStream,  // behind all buckets
    Bucketed,       // with a render bucket of its own
    Downsample,     // behind the bucket that rendered the image
};

// Where in a submission a multisampled image is filled from one with a single sample.
enum class UlxBltMsaaUnresolveType : u32 {
    Inline,    // among the draws of the bucket
    Bucketed,  // with a render bucket of its own
    Async,     // in front of all buckets
    Upsample,  // in front of the bucket that renders the image
};
