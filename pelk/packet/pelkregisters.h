#pragma once

#include "ulx/util/ulxtypes.h"

// The addresses of the GPU's registers, in ascending order.
namespace PelkReg {
constexpr u32 PerfCounters = 0x3A0;  // pairs, low word first
constexpr u32 PipelineStatistics = 0x540;
constexpr u32 ScopeOffset = 0xB7C;  // scratch registers of the command processor
constexpr u32 ScopeData = 0xB7D;
constexpr u32 VisibilityReportAddress = 0xBC3;
constexpr u32 VisibilityPipes = 0xBD0;    // 16 words
constexpr u32 VisibilityStreams = 0xBE0;  // 16 addresses
constexpr u32 VisibilitySizes = 0xC00;    // 16 words, bytes there are
constexpr u32 VisibilityResults = 0xC10;  // 16 words, a bit per bin with visible geometry
constexpr u32 VisibilityFilled = 0xC30;   // 16 words, bytes written
constexpr u32 CacheControl = 0xCC7;
constexpr u32 CacheInvalidate = 0xE91;  // start and end address, mode
constexpr u32 WindowScissor = 0xE0EA;   // top left, bottom right
constexpr u32 LrzControl = 0xE100;
constexpr u32 BinSize = 0xE140;
constexpr u32 BinOffset = 0xE1D0;
constexpr u32 SampleCountControl = 0xE1D1;
constexpr u32 ResolveScissor = 0xE211;  // top left, bottom right
constexpr u32 SampleCountAddress = 0xE267;
constexpr u32 StreamOutCountersAddress = 0xE2A5;
}  // namespace PelkReg
