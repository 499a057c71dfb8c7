/*
 * Brings up the blit device, writes the register state its blits start from and synchronizes after
 * them. HwInit settles the bank bit and creates the shader manager and the templates, and
 * HwStaticSetup later packs that bank bit into registers, so HwInit has to run first. The small
 * queries pass on limits of the chip, and ListEngines turns the findings of the support queries
 * into an ordered list.
 */
#include "blt/pelk/pelkbltdevice.h"

#include "blt/pelk/pelkbltlimits.h"

namespace {

constexpr u32 kDefaultBankBit = 14, kHighestBankBit = 16;

// The bank bit is written as its distance from the lowest one, to two registers that have to
// agree. A bank bit below the lowest would wrap around in the subtraction; HwInit keeps it in
// range.
void WriteStaticRegisters(PelkBltWriter& out, u32 bankBit) {
    constexpr u32 kStaticF02ByMode[] = {0x208, 0x244, 0x242, 0x24C, 0x244}, kStaticF02Otherwise = 0x242;
    constexpr Pm4Field kEC2Mode4{4}, kEC2Option{7}, kF02BankBit{7, 2}, kE06Mode4{0}, kBankBit{1, 2},
        kE60Erratum{23};
    const BltHwInfo& hw = out.Hw();
    const bool isMode4 = hw.hwMode == 4;
    const u32 bankBitCode = bankBit - kPelkLowestBankBit;
    // Modes 0 to 4 have an entry of their own: mode 3 gives 0x24C, while mode 5 and above fall
    // back to 0x242.
    const u32 staticF02 =
        hw.hwMode < std::size(kStaticF02ByMode) ? kStaticF02ByMode[hw.hwMode] : kStaticF02Otherwise;

    out.Regs(PelkReg::StaticEC2, 0xC | kEC2Mode4(isMode4) | kEC2Option(hw.devOptions.bit1));
    out.Regs(PelkReg::StaticF02, staticF02 | kF02BankBit(bankBitCode));
    out.Regs(PelkReg::StaticE06, 2 | kE06Mode4(isMode4));
    out.Regs(PelkReg::StaticE42, 0);
    out.Regs(PelkReg::StaticD02, PelkBltChip(hw).narrowStaticD02 ? 15 : 31);
    out.Regs(PelkReg::BankControl, kBankBit(bankBitCode));
    out.Regs(PelkReg::StaticE60, 0x400 | kE60Erratum(hw.hwConfig.erratum));
    if (hw.hwConfig.erratum) out.Regs(PelkReg::StaticE04, 0);
}

}  // namespace

BltDevice* PelkCreate(BltSysMem* sysMem, BltSyncUtils* syncUtils) {
    return PelkBltDevice::CreateObject(sysMem, syncUtils);
}

// The manager is null if HwInit didn't run or couldn't create it.
PelkBltDevice::~PelkBltDevice() {
    if (shaderMgr) shaderMgr->Destroy();
}

BltStatus PelkBltDevice::HwInit() {
    // A bank bit that is missing or out of range is replaced by the default without an error: a
    // reported 17 gives 14.
    const bool isGiven = hw.highestBankBitValid && hw.highestBankBit >= kPelkLowestBankBit &&
                         hw.highestBankBit <= kHighestBankBit;
    bankBit = isGiven ? hw.highestBankBit : kDefaultBankBit;
    shaderMgr = PelkBltShaderMgr::Create(sysMem, hw);
    // The templates are initialized only once there is a manager. If they fail, the manager stays
    // in its member and the destructor destroys it.
    return shaderMgr && templates.Init(sysMem, hw) ? BltStatus::Ok : BltStatus::OutOfMemory;
}

u32 PelkBltDevice::MinSwCopyHeightAlignment() const {
    return 4;  // the rows of a run of a macro tile
}

u32 PelkBltDevice::HwTextureWidthHeightLimit() const {
    return kPelkBltMaxTextureSize;
}

u32 PelkBltDevice::HwScissorWidthHeightLimit() const {
    return kPelkBltMaxScissorSize;
}

u32 PelkBltDevice::HwTextureGpuAddrAlignment() const {
    return kPelkBltTextureAlignment;
}

u32 PelkBltDevice::HwColorBufferGpuAddrAlignment() const {
    return kPelkBltColorBufferAlignment;
}

u32 PelkBltDevice::HwSurfaceWidthAlignment() const {
    return kPelkBltSurfaceWidthAlignment;
}

u32 PelkBltDevice::MaxRects(u32 words, u32 wordsPerRect) const {
    return PelkBltMaxRects(words, wordsPerRect);
}

u32 PelkBltDevice::ListEngines(BltEngines engines, EngineOffer offer) {
    // Engines that don't fit are dropped from the end and not counted. With room for one, an offer
    // of resolve and 3D lists resolve alone and returns 1.
    u32 count = 0;
    const auto add = [&](bool isOffered, BltLibEngine engine) {
        if (isOffered && count < engines.size()) engines[count++] = engine;
    };
    add(offer.resolve, BltLibEngine::Resolve);
    add(offer.k2d, BltLibEngine::K2D);
    add(offer.pipe3D, BltLibEngine::Pipe3D);
    return count;
}

BltStatus PelkBltDevice::HwStaticSetup(const BltStaticSetup& setup, Pm4Writer& words) {
    constexpr Pm4Field kCcuCacheSize{21, 8};
    constexpr u32 kWindowCoordinates = 0x181;
    PelkBltWriter out = WriterOf(words);
    // The static and cache registers are changed only when the GPU is idle. If the client skips
    // both groups, there is nothing to wait for.
    if (!setup.skipStaticRegisters || !setup.skipCacheRegister) out.Packet(Pm4Op::WaitForIdle);
    if (!setup.skipStaticRegisters) WriteStaticRegisters(out, bankBit);
    if (!setup.skipCacheRegister) out.Regs(PelkReg::CacheControl, kCcuCacheSize(SizeOfFullCcuCache()));

    // From here on the state is written whatever the client skips.
    out.Packet(Pm4Op::PreemptEnableLocal, 0);
    out.Regs(PelkReg::ShaderStateUpdate, PelkShaderStateUpdate::kGraphics | PelkShaderStateUpdate::kPipeline);
    out.Regs(PelkReg::RasterControl, 0);
    out.Regs(PelkReg::RasterFragmentInputs, 0);
    out.Regs(PelkReg::ClipControl, kWindowCoordinates);
    out.Regs(PelkReg::LrzControl, 0);
    // Turns off the draw state groups, so that none set earlier is applied over the state of the
    // blits.
    out.Packet(Pm4Op::SetDrawState, kPm4DrawStateDisableAll, Pm4Address{0});
    return BltStatus::Ok;
}

// The resolve engine writes past the caches.
void PelkBltDevice::HwExecPostBltSync(BltLibEngine engine, Pm4Writer& words) {
    PelkBltWriter out = WriterOf(words);
    if (engine != BltLibEngine::Resolve) {
        out.WriteEvent(Pm4Event::ColorCacheFlush);
        out.FlushAndInvalidateColorCache();
        out.Packet(Pm4Op::EventWrite, Pm4Event::DepthCacheInvalidate);
    }
    // The wait comes last so that it covers the flushes too, and it is needed after a resolve as
    // well.
    out.Packet(Pm4Op::WaitForIdle);
}
