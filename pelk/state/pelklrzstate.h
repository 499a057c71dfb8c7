#pragma once

#include "pelk/object/pelksubresource.h"
#include "pelk/state/pelkstatetopic.h"

// LRZ (low-resolution Z) rejects hidden primitives early by a small copy of the depth image. That copy is
// right only while all draws compare in one direction and nothing changes depth behind its back, which the
// depth image's PelkLrz keeps track of.
class PelkLrzState : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;

    // After the depth, stencil and blend state. Returns whether the control of the render pass has changed.
    bool ValidateLrzState();
    void WriteLrzState(UlxCmdBufType type, bool withBuffer);

    u32 Control(PelkPass pass) const { return control[u32(pass)]; }
    static u32 DetermineOptimalSuperTileSize(u32 width, u32 height);

private:
    struct Use {
        bool test = false;
        bool write = false;
        bool greater = false;
    };
    PelkLrz* DepthImageLrz() const;
    Use DecideUse(PelkLrz& lrz) const;
    void CheckWhetherWritesEnd(PelkLrz& lrz) const;
    bool LeavesEarlierColor() const;
    bool HasLayers() const;

    u32 control[2] = {};  // by PelkPass
    u32 visibilityBinControl = 0;
};
