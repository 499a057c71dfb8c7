#pragma once

#include "ulx/util/ulxbitfield.h"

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
// Any of these makes a fence wait for the next submission instead of the last one.
constexpr UlxRecordedFlags kUnsubmitted =
    kDraw | kDispatch | kInlineClear | kFlagClear | kQuery | kAsyncBlit | kBucketedBlit | kResolvePass;

constexpr UlxRecordedFlags kUnbucketed = UlxRecordedFlags::Bit(8);     // no render bucket has taken it yet
constexpr UlxRecordedFlags kShaderWrites = UlxRecordedFlags::Bit(9);   // that the caches may still hold
constexpr UlxRecordedFlags kDispatchLast = UlxRecordedFlags::Bit(10);  // behind all draws

// The next draw, or dispatch, begins with all of its state.
constexpr UlxRecordedFlags kGfxPreambleDue = UlxRecordedFlags::Bit(11);
constexpr UlxRecordedFlags kComputePreambleDue = UlxRecordedFlags::Bit(12);
constexpr UlxRecordedFlags kPreamblesDue = kGfxPreambleDue | kComputePreambleDue;

constexpr UlxRecordedFlags kForVisibility = UlxRecordedFlags::Bit(13);  // the visibility stream gets a twin
constexpr UlxRecordedFlags kAsyncCompute = UlxRecordedFlags::Bit(14);   // this dispatch overtakes the draws
}  // namespace UlxRecorded
