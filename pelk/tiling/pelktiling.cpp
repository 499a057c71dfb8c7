/*
 * Sets up and switches the place of the CCU caches in GMEM, and writes commands for LRZ flushes,
 * visibility results and the clear flag. Init computes one cache register value for bins and one
 * for direct rendering; InsertRbCcuCntl then switches between them and tracks the last one written
 * in `rbCcuCntl`. The same size helpers serve HwGmemReservedForCache, so the space kept free of
 * bins follows from the same settings as the offsets in the register. Create has to succeed before
 * anything else is used, and Destroy gives up the streams and the flag before the object.
 */
#include "pelk/tiling/pelktiling.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/packet/pelkdrawfields.h"
#include "pelk/packet/pelkfields.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/util/ulxmem.h"

namespace {

constexpr u32 kKilobyte = 1024;

// The settings make a cache smaller by halving it once or twice.
u32 Shrink(u32 setting) {
    // The result is used as a shift count. A setting beyond Quarter counts as full size, that is
    // 0.
    return PelkCcuCacheSize(setting) <= PelkCcuCacheSize::Quarter ? setting : 0;
}

// On chips with the erratum the setting is overruled and the colour cache keeps its full size.
u32 ColorCacheShrink(const PelkContext& context) {
    return context.workarounds.Has(PelkErratum::FullGmemForColorCache)
               ? 0
               : Shrink(context.settings->colorCcuCacheSize);
}

// With 4 units of 64 KB each, a shrink of 1 gives 4 * 32 KB = 128 KB.
u32 CacheBytes(const UlxSettings& settings, u32 shrink) {
    return settings.ccuUnitCount * (settings.ccuCacheUnitSize >> shrink);
}

u32 SizeOfCcuCache(const PelkContext& context, bool color, bool depth) {
    const UlxSettings& settings = *context.settings;
    return (color ? CacheBytes(settings, ColorCacheShrink(context)) : 0) +
           (depth ? CacheBytes(settings, Shrink(settings.depthCcuCacheSize)) : 0);
}

}  // namespace

u32 PelkContext::HwGmemReservedForCache() const {
    return SizeOfCcuCache(*this, settings->colorCcuCacheInGmem, settings->depthCcuCacheInGmem);
}

UlxStatus PelkTiling::Create(PelkContext* context, PelkTiling** tiling) {
    *tiling = nullptr;
    PelkTiling* made = new (std::nothrow) PelkTiling(context);
    return made ? UlxFinishCreate(made->Init(), made, tiling) : UlxStatus::OutOfMemory;
}

UlxStatus PelkTiling::Init() {
    // Beside bins the caches lie at the end of GMEM; without bins the colour cache follows the depth cache.
    using namespace PelkCacheControl;
    const UlxSettings& settings = *context->settings;
    const u32 colorShrink = ColorCacheShrink(*context);
    const u32 colorStart = settings.gmemSize - SizeOfCcuCache(*context, true, false);
    // The depth cache lies just below the colour cache. With 1024 KB of GMEM and 128 KB for each,
    // colour starts at 896 KB and depth at 768 KB.
    const u32 depthStart = settings.gmemSize - SizeOfCcuCache(*context, true, true);
    rbCcuCntlBinned = kColorShrink(colorShrink) | kDepthShrink(settings.depthCcuCacheSize) |
                      kColorOffset(colorStart / kKilobyte) | kDepthOffset(depthStart / kKilobyte);
    // No shrink is set here, so the colour cache has to start behind a depth cache of full size.
    rbCcuCntlDirect = kColorOffset(CacheBytes(settings, 0) / kKilobyte);
    // With this start value a first IfChangedAfterIdle call for bins writes nothing, so the
    // register has to hold the value by then.
    rbCcuCntl = rbCcuCntlBinned;

    // The flag, and a zero for Pm4Op::CondExec to compare.
    ULX_TRY(UlxGfxMem::Create({.context = context, .size = 2 * sizeof(u32), .alignment = 4, .zeroFill = true},
                              &standardClearFlag));
    return vizStreams.Init();
}

void PelkTiling::Destroy() {
    vizStreams.Release();
    // The flag is still null if Init failed before creating it.
    if (standardClearFlag) standardClearFlag->DecRefCount(context);
    delete this;
}

void PelkTiling::InsertRbCcuCntl(UlxCmdBufType type, bool binned, CcuWrite when) {
    const u32 value = binned ? rbCcuCntlBinned : rbCcuCntlDirect;
    if (when != CcuWrite::Always && value == rbCcuCntl) return;
    rbCcuCntl = value;
    // The wait goes before the write, so that no earlier rendering still uses the caches at their
    // old place.
    if (when == CcuWrite::IfChangedAfterIdle) context->HwInsertWaitForIdle(type);
    Pm4EmitRegs(context->cmdMgr, type, PelkReg::CacheControl, value);
}

void PelkTiling::WriteVisibilityResultsLoad(UlxCmdBufType type) {
    Pm4Emit(context->cmdMgr, type, Pm4Op::MemToReg,
            PelkReg::VisibilityResults | PelkVizStreams::kMaxStreams << kPm4MemToRegCountShift,
            Pm4Address{vizStreams.Results()->GpuAddress()});
    context->cmdMgr->GfxMemReferenced(vizStreams.Results(), UlxAccessType::Read | UlxAccessType::Unbucketed);
}

void PelkTiling::WriteLrzFlush(Pm4Writer& out, u32 control) const {
    out.Regs(PelkReg::LrzControl, control);
    if (context->workarounds.Has(PelkErratum::LrzEnableBeforeFlush)) {
        // These chips need the test enabled when the flush event arrives, so the register is
        // written a second time with it on.
        out.Regs(PelkReg::LrzControl, control | PelkLrzControl::kTest(true));
    }
    out.Packet(Pm4Op::EventWrite, Pm4Event::LrzFlush);
}

u64 PelkTiling::StandardClearFlagAddress() {
    context->cmdMgr->GfxMemConfirmed(standardClearFlag, UlxAccessType::ReadWrite);
    return standardClearFlag->GpuAddress();
}

void PelkTiling::RequestStandardClear() {
    const Pm4Address flag{StandardClearFlagAddress()};
    Pm4EmitAll(context->cmdMgr, UlxCmdBufType::Main, [&](Pm4Writer& out) {
        // The waits make sure that the flag is in memory before a later conditional packet reads
        // it.
        out.Packet(Pm4Op::MemWrite, flag, 1);
        out.Packet(Pm4Op::WaitMemWrites);
        out.Packet(Pm4Op::WaitForMe);
    });
}
