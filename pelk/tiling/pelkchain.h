#pragma once

#include "ulx/tiling/ulxrenderbucket.h"

class PelkContext;
class Pm4Writer;

// The main stream holds few commands of its own: it calls what was recorded in the other streams, slice by
// slice, as second-level buffers (IB2s).
namespace PelkChain {

// Consecutive slices of a list.
struct Slices {
    Slices() = default;
    Slices(const UlxBufferDescList& list) : first(list.First()), count(list.Count()) {}
    // Takes up to `wanted` off the front.
    Slices Take(u32 wanted);

    const UlxBufferDesc* first = nullptr;
    u32 count = 0;
};

constexpr u32 kIb2Dwords = 4;

// Into room that the caller reserves: in the main stream, or as part of another packet.
void ConvertChainedBufDescToIB2Chain(PelkContext* context, Pm4Writer& out, Slices slices);

// Into the main stream.
void InsertChainedBufDesc(PelkContext* context, Slices slices);
void InsertBucketedIB2Chain(PelkContext* context, UlxRenderBucket* bucket, UlxBucketDescList kind);
// Everything in a stream that nobody has taken: one of the context, or a multisample stream of a bucket.
void InsertIndirectBuffer2Chain(PelkContext* context, UlxCmdBufType type);
void InsertBucketIB2(PelkContext* context, UlxCmdBufType type, UlxRenderBucket* bucket);

// Tells tools which stream the next chain is from.
void InsertChainMarker(PelkContext* context, UlxCmdBufType from);

}  // namespace PelkChain
