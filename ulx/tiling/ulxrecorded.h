#pragma once

#include "ulx/util/ulxbitfield.h"

// What is known of recorded commands. UlxBuckets has it: for all that is recorded, for the open access to a
// framebuffer, and for each render bucket.

// UlxBuckets::recorded: what a context has recorded since the last flush, and how it goes on recording.
using UlxRecordedFlags = UlxFlags<struct UlxRecordedKind>;
namespace UlxRecorded {
constexpr UlxRecordedFlags kDraw = UlxRecordedFlags::Bit(0);
constexpr UlxRecordedFlags kDispatch = UlxRecordedFlags::Bit(1);
constexpr UlxRecordedFlags kInlineClear = UlxRecordedFlags::Bit(2);
constexpr UlxRecordedFlags kFlagClear = UlxRecordedFlags::Bit(3);  // of compression flags or an LRZ buffer
constexpr UlxRecordedFlags kQuery = UlxRecordedFlags::Bit(4);
constexpr UlxRecordedFlags kAsyncBlit = UlxRecordedFlags::Bit(5);     // in front of all buckets
constexpr UlxRecordedFlags kBucketedBlit = UlxRecordedFlags::Bit(6);  // in a bucket of its own
constexpr UlxRecordedFlags kResolvePass = UlxRecordedFlags::Bit(7);   // behind all buckets
// Work for the next flush. A fence that is made now waits for it.
constexpr UlxRecordedFlags kUnsubmitted =
    kDraw | kDispatch | kInlineClear | kFlagClear | kQuery | kAsyncBlit | kBucketedBlit | kResolvePass;

constexpr UlxRecordedFlags kUnbucketed = UlxRecordedFlags::Bit(8);     // no render bucket has taken it yet
constexpr UlxRecordedFlags kShaderWrites = UlxRecordedFlags::Bit(9);   // that the caches may still hold
constexpr UlxRecordedFlags kDispatchLast = UlxRecordedFlags::Bit(10);  // behind all draws

// The next draw, or dispatch, begins with all of its state.
constexpr UlxRecordedFlags kGfxPreambleDue = UlxRecordedFlags::Bit(11);
constexpr UlxRecordedFlags kComputePreambleDue = UlxRecordedFlags::Bit(12);
constexpr UlxRecordedFlags kPreamblesDue = kGfxPreambleDue | kComputePreambleDue;

constexpr UlxRecordedFlags kAsyncCompute = UlxRecordedFlags::Bit(14);  // this dispatch overtakes the draws
constexpr UlxRecordedFlags kBarrier = UlxRecordedFlags::Bit(15);       // see UlxBucketContent::kBeforeBarrier
// Transform feedback has been written. An indirect draw that takes its arguments from there has to wait.
constexpr UlxRecordedFlags kFeedback = UlxRecordedFlags::Bit(16);

// The caches of the render targets that a dispatch has had flushed since the last draw
constexpr UlxRecordedFlags kColorFlushed = UlxRecordedFlags::Bit(17);
constexpr UlxRecordedFlags kDepthFlushed = UlxRecordedFlags::Bit(18);
constexpr UlxRecordedFlags kTargetsFlushed = kColorFlushed | kDepthFlushed;

// What is known of the end of a bucket. There another bucket's doesn't matter: that one runs later, or has
// ended with flushes and a wait.
constexpr UlxRecordedFlags kOfBucket = kShaderWrites | kDispatchLast | kFeedback | kTargetsFlushed;
}  // namespace UlxRecorded

// What the commands of an access or a bucket use, as far as the choice between bins and direct rendering goes
// by it: see UlxRenderModes. The event log has the whole word, so the bits keep their places.
using UlxPuntFlags = UlxFlags<struct UlxPuntKind>;
namespace UlxPunt {
constexpr UlxPuntFlags kDispatch = UlxPuntFlags::Bit(0);
constexpr UlxPuntFlags kTessellation = UlxPuntFlags::Bit(1);
constexpr UlxPuntFlags kGeometryShader = UlxPuntFlags::Bit(2);
constexpr UlxPuntFlags kLayeredOutput = UlxPuntFlags::Bit(3);
constexpr UlxPuntFlags kTransformFeedback = UlxPuntFlags::Bit(4);
constexpr UlxPuntFlags kInlineClear = UlxPuntFlags::Bit(5);     // clears among the draws, of GMEM
constexpr UlxPuntFlags kClearPunt = UlxPuntFlags::Bit(6);       // each inline clear can clear memory instead
constexpr UlxPuntFlags kClearPuntDepth = UlxPuntFlags::Bit(7);  // some inline clear is of depth or stencil
constexpr UlxPuntFlags kAtomicCounters = UlxPuntFlags::Bit(8);
constexpr UlxPuntFlags kShaderImages = UlxPuntFlags::Bit(9);
constexpr UlxPuntFlags kStorageBlocks = UlxPuntFlags::Bit(10);
constexpr UlxPuntFlags kSamplesQuery = UlxPuntFlags::Bit(11);  // around all draws
constexpr UlxPuntFlags kAdvancedBlend = UlxPuntFlags::Bit(12);
constexpr UlxPuntFlags kBlend = UlxPuntFlags::Bit(13);
constexpr UlxPuntFlags kAttachedObject = UlxPuntFlags::Bit(14);  // it isn't the default framebuffer
constexpr UlxPuntFlags kColorFormat = UlxPuntFlags::Bit(15);     // one that is better rendered directly
constexpr UlxPuntFlags kColorWritten = UlxPuntFlags::Bit(16);
constexpr UlxPuntFlags kDepthWritten = UlxPuntFlags::Bit(17);
constexpr UlxPuntFlags kStencilWritten = UlxPuntFlags::Bit(18);
constexpr UlxPuntFlags kSurfacesWritten = kColorWritten | kDepthWritten | kStencilWritten;
constexpr UlxPuntFlags kForcedDirect = UlxPuntFlags::Bit(20);  // by the settings
constexpr UlxPuntFlags kFoveated = UlxPuntFlags::Bit(21);
}  // namespace UlxPunt

// Where a framebuffer is touched, roughly: a bit for each of 64 columns and 64 rows. Unlike a rectangle
// around all, that leaves out most of what lies between the parts of an atlas.
struct UlxStripes {
    u64 columns = 0, rows = 0;
    bool operator==(const UlxStripes&) const = default;

    void Add(const UlxStripes& other) {
        columns |= other.columns;
        rows |= other.rows;
    }
    bool Meet(const UlxStripes& other) const { return columns & other.columns && rows & other.rows; }
};
constexpr UlxStripes kUlxAllStripes = {~u64(0), ~u64(0)};

// What the commands of an access or a bucket use, and how much work they are.
struct UlxPuntHeuristics {
    static constexpr u32 kQuad = 6;  // vertices
    UlxPuntFlags flags;
    u32 vertices = 0;
    u32 wideDraws = 0;  // that may touch all bins; only counted up to the vertices of a quad
    u32 draws = 0;
    u32 dispatches = 0;
    u32 asyncDispatches = 0;
    u32 instances = 0;
    u32 texturedVertices = 0;
    u32 textureSampleInstructions = 0;
    u32 textureSamplesInLoop = 0;
    UlxStripes cleared;  // by inline clears
};

// What else an access or a bucket holds, for those that write its surroundings or reorder it.
using UlxBucketContents = UlxFlags<struct UlxBucketContentKind>;
namespace UlxBucketContent {
constexpr UlxBucketContents kDispatchFirst = UlxBucketContents::Bit(0);  // before any draw
constexpr UlxBucketContents kTransformFeedbackQuery = UlxBucketContents::Bit(1);
constexpr UlxBucketContents kPipelineStatsQuery = UlxBucketContents::Bit(2);
constexpr UlxBucketContents kOcclusionQuery = UlxBucketContents::Bit(3);
constexpr UlxBucketContents kTimestampQuery = UlxBucketContents::Bit(4);
constexpr UlxBucketContents kQueries =
    kTransformFeedbackQuery | kPipelineStatsQuery | kOcclusionQuery | kTimestampQuery;
// Draws write colours, or have no other effects than those of their shaders.
constexpr UlxBucketContents kColorWrites = UlxBucketContents::Bit(5);
constexpr UlxBucketContents kShaderWrites = UlxBucketContents::Bit(6);  // to images and buffers
constexpr UlxBucketContents kAsyncCompute = UlxBucketContents::Bit(7);
// Colour attachments are read that may not be written.
constexpr UlxBucketContents kFramebufferFetch = UlxBucketContents::Bit(8);
// A barrier has come behind these commands. If those in front of it store, or those behind it do, they can't
// share a bucket: see UlxBuckets::WouldCrossBarrier.
constexpr UlxBucketContents kBeforeBarrier = UlxBucketContents::Bit(9);
// Draws sample what they render to.
constexpr UlxBucketContents kSamplesTargets = UlxBucketContents::Bit(10);
// Shaders read stencil in GMEM. In memory it may be compressed.
constexpr UlxBucketContents kStencilInGmem = UlxBucketContents::Bit(11);
}  // namespace UlxBucketContent
