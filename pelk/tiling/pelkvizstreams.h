#pragma once

#include "ulx/tiling/ulxrenderinglayout.h"

class PelkContext;

// The memory into which a visibility pass writes which primitives each bin shows: a stream for each bin
// group. The GPU reports how full the streams have become, and a later flush makes them larger.
class PelkVizStreams {
public:
    static constexpr u32 kMaxStreams = 16;

    explicit PelkVizStreams(PelkContext* context) : context(context) {}
    UlxStatus Init();
    void Release();

    // Makes sure that there are so many streams. After a failure those that there were stay.
    UlxStatus Reserve(u32 streamCount);
    // If a visibility pass has asked for it.
    void Grow();
    u32 Count() const { return count; }

    // The commands around those of a visibility pass, in the main stream.
    void ConfigureVisibilityPass(const UlxBinningLayout& binning, const UlxBinningPass& pass);
    void EndVisibilityPass();

    u64 StreamAddress(u32 stream) const;
    // The address of the word that tells the command processor how many bytes of the stream are written.
    u64 SizeAddress(u32 stream) const;
    // A copy of the registers that tell which bins show anything, as other contexts overwrite those.
    UlxGfxMem* Results() const { return results; }

private:
    UlxStatus Allocate(u32 streamCount, u32 streamBytes);
    UlxStatus CreateMemory(u64 size, u32 alignment, bool protectedContent, UlxGfxMem** memory) const;
    u32 LargestSize() const;

    PelkContext* const context;
    UlxGfxMem* streams = nullptr;
    u32 count = 0;
    u32 bytes = 0;                // of each
    UlxGfxMem* report = nullptr;  // the sizes, and the size that the GPU asks for
    const u32* reportWords = nullptr;
    UlxGfxMem* protectedReport = nullptr;  // a protected context's GPU can write the sizes only here
    UlxGfxMem* results = nullptr;
};
