#pragma once

#include "pelk/tiling/pelkvizstreams.h"
#include "ulx/stream/ulxcmdbuf.h"
#include "ulx/tiling/ulxbins.h"

class PelkContext;
class Pm4Writer;

// What the hardware context keeps for rendering buckets: the visibility streams, the share of GMEM that the
// CCU (the cache of the render targets) has, and the flag by which a bin knows that it has to clear itself.
class PelkTiling {
public:
    static UlxStatus Create(PelkContext* context, PelkTiling** tiling);
    void Destroy();

    // The CCU lies elsewhere in GMEM while bins are rendered. Writes its register in any case; or only if the
    // value changes, after a wait for idle.
    enum class CcuWrite { Always, IfChangedAfterIdle };
    void InsertRbCcuCntl(UlxCmdBufType type, bool binned, CcuWrite when);
    // The value that the register has at the end of the commands so far, and that for each way of rendering.
    u32 rbCcuCntl = 0;
    u32 rbCcuCntlBinned = 0;
    u32 rbCcuCntlDirect = 0;

    // Restores the visibility results of the last binning pass, as part of the static state.
    void WriteVisibilityResultsLoad(UlxCmdBufType type);

    // The pixels that draws may touch, and those that the resolve engine moves: the same, widened to its
    // grid.
    static void WriteBinScissorRegs(Pm4Writer& out, const UlxRect& rect, bool aligned);
    // Turns the LRZ test to `control` after a flush of what it has cached.
    void WriteLrzFlush(Pm4Writer& out, u32 control) const;

    // The next bin runs its clear commands, as no store has cleared GMEM for it.
    void RequestStandardClear();
    u64 StandardClearFlagAddress();

    PelkVizStreams vizStreams;

    // The edges of the application's tiled region lie on the resolve engine's grid; or they don't, and clears
    // may be widened to it.
    bool tileAligned = false;
    bool tileWidened = false;

    // For which bins the foveation patch points of the bucket at hand were written last.
    struct {
        u32 scaleX, scaleY, viewPass;
    } patchedScale = {1, 1, 0};

private:
    explicit PelkTiling(PelkContext* context) : vizStreams(context), context(context) {}
    ~PelkTiling() = default;
    UlxStatus Init();

    PelkContext* const context;
    UlxGfxMem* standardClearFlag = nullptr;
};
