#pragma once

#include "ulx/util/ulxbitfield.h"

// UlxBackBuffers::frame: what the application has done to the default framebuffer since the last swap.
using UlxFrameUseFlags = UlxFlags<struct UlxFrameUseKind>;
namespace UlxFrameUse {
constexpr UlxFrameUseFlags kDrawn = UlxFrameUseFlags::Bit(0);
constexpr UlxFrameUseFlags kStencilDrawn = UlxFrameUseFlags::Bit(1);
constexpr UlxFrameUseFlags kColorCleared = UlxFrameUseFlags::Bit(2);
constexpr UlxFrameUseFlags kDepthCleared = UlxFrameUseFlags::Bit(3);
constexpr UlxFrameUseFlags kStencilCleared = UlxFrameUseFlags::Bit(4);
constexpr UlxFrameUseFlags kDepthTest = UlxFrameUseFlags::Bit(5);  // was on at some time
constexpr UlxFrameUseFlags kStencilTest = UlxFrameUseFlags::Bit(6);
constexpr UlxFrameUseFlags kRedrawn = UlxFrameUseFlags::Bit(7);  // by a tiled region that keeps nothing
}  // namespace UlxFrameUse
