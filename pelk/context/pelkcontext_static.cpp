#include "pelk/context/pelkcontext.h"
#include "pelk/context/pelkpreemption.h"
#include "pelk/packet/pelkfields.h"
#include "pelk/query/pelkglobalcounters.h"
#include "pelk/state/pelkstate.h"
#include "pelk/tiling/pelktiling.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/util/ulxdebug.h"

// The registers that keep one value for the whole life of a context. Other contexts have other values, so
// each submission starts with these, and so does what runs when the context comes back from a preemption.

namespace {

using enum UlxCmdBufType;

constexpr u32 kContextSwitchStateWords = 30;

void WriteFixedValues(Pm4Writer& out, const UlxSettings& settings, const PelkWorkarounds& workarounds) {
    using enum PelkErratum;
    auto bitIf = [](bool set, u32 bit) { return u32(set) << bit; };
    const u32 bank = (settings.highestBankBit - kPelkLowestBankBit) & 3;
    // Sixteenths of a pixel: from 1 to 4092, and half the size where the shader gives none.
    constexpr u32 kPointSizeLimits = 0xFFC0 << 16 | 0x10;
    constexpr u32 kDefaultPointSize = 8;

    out.Regs(PelkReg::RestartIndex, ~0u);
    out.Regs(PelkReg::StaticE388, 18);
    out.Regs(PelkReg::PointSizeLimits, kPointSizeLimits, kDefaultPointSize);
    out.Regs(PelkReg::StaticE099, 0);
    out.Regs(PelkReg::StaticE0A4, 0);
    out.Regs(PelkReg::StaticE58A, 0);
    out.Regs(PelkReg::StaticE58B, 0);
    out.Regs(PelkReg::StaticE292, 0, 0);
    out.Regs(PelkReg::BankControl, 1u << 6 | bank << 1);
    out.Regs(PelkReg::StaticCC4, 1u << 20 | bitIf(workarounds.Has(RenderBackendClockGating), 9));
    out.Regs(PelkReg::StaticE42, 0);
    out.Regs(PelkReg::StaticD02, (settings.staticRegD02Field & 31) | bitIf(settings.staticRegD02Bit5, 5) |
                                     bitIf(settings.staticRegD02Bit6, 6));
    out.Regs(PelkReg::StaticEC2, 30 | bitIf(settings.shaderDebuggerMarks, 7));
    out.Regs(PelkReg::StaticEC0, bitIf(workarounds.Has(GenericShaderSlot), 30) |
                                     bitIf(settings.staticRegEC0Bit7, 7) |
                                     bitIf(workarounds.Has(SmallPrimitiveMode), 11));
    out.Regs(PelkReg::StaticF02, 0x444 | bank << 7);
    out.Regs(PelkReg::StaticE00, settings.staticRegE00Field & 0xFFF, 0);
    out.Regs(PelkReg::StaticE60, 1u << 10 | bitIf(workarounds.Has(BlitterBank), 23));
    if (workarounds.Has(BlitterBank)) out.Regs(PelkReg::StaticE04, 0);
    out.Regs(PelkReg::StaticE06, 1 | bitIf(settings.staticRegE06Bit1, 1));
    out.Regs(PelkReg::VaryingPacking, !workarounds.Has(VaryingPacking));
}

// Until a pipeline says how much of the shader caches it uses, a preemption saves none of them.
void InitAndWriteHlsqContextSwitchSpSwRegs(PelkContext& context, UlxCmdBufType type) {
    constexpr u32 kZeros[kContextSwitchStateWords] = {};
    if (!context.preemption->HasCheckpoints()) return;
    Pm4EmitRegs(context.cmdMgr, type, PelkReg::ContextSwitchState, kZeros);
}

}  // namespace

void PelkContext::WriteStaticRegisters(UlxCmdBufType type) {
    // The GPU is idle when it comes back from a preemption.
    if (type != PreemptionPreamble && type != ComputeCheckpoint) HwInsertWaitForIdle(type);
    Pm4EmitAll(cmdMgr, type, [&](Pm4Writer& out) { WriteFixedValues(out, *settings, workarounds); });
    tiling->WriteVisibilityResultsLoad(type);
    state->shaders.WriteTessBuffers(type);
    // A checkpoint's commands are draw-state groups themselves.
    if (type != ComputeCheckpoint) WriteSetDrawStateGroupInfo(type, {&kPm4DrawStateDisableAll, 1});
}

void PelkContext::WriteStaticState(UlxCmdBufType type) {
    Pm4EmitAll(cmdMgr, type, [&](Pm4Writer& out) {
        out.Regs(PelkReg::ShaderStateUpdate, PelkShaderStateUpdate::kGraphics);
        if (type != ComputeCheckpoint) globalCounters->WriteBlockAddresses(out);
    });
    WriteStaticRegisters(type);
    InitAndWriteHlsqContextSwitchSpSwRegs(*this, type);
}

void PelkContext::WriteCsStaticState(UlxCmdBufType type) {
    Pm4EmitRegs(cmdMgr, type, PelkReg::ShaderStateUpdate, PelkShaderStateUpdate::kCompute);
    WriteStaticRegisters(type);
    InitAndWriteHlsqContextSwitchSpSwRegs(*this, type);
}

void PelkContext::HwInsertStaticState(UlxCmdBufType type) {
    WriteStaticState(type);
    Pm4EmitRegs(cmdMgr, type, PelkReg::CacheControl, tiling->rbCcuCntl);
}

void PelkContext::WritePowerCntlRegs(UlxCmdBufType type) {
    const u32 lastCore = (std::max(settings->coreCount, 1u) - 1) & 7;
    Pm4EmitRegs(cmdMgr, type, PelkReg::PrimitivePowerControl, lastCore);
    Pm4EmitRegs(cmdMgr, type, PelkReg::VertexFetchPowerControl, lastCore);
}

void PelkContext::HwInsertQueryPreamble(UlxCmdBufType type) {
    if (type != ComputeCheckpoint) {
        Pm4EmitAll(cmdMgr, type, [&](Pm4Writer& out) { globalCounters->WriteBlockAddresses(out); });
    }
    cmdMgr->ConfirmEntries(type);
}

// Each test is a sequence that hangs the GPU or makes it fault in a way of its own.
void PelkContext::HwInsertDuntBadIB() {
    // Loads code from an address that nothing is mapped at; the packet lacks the address's high word.
    constexpr u32 kLoadFromMemory = 0x00620000;
    constexpr u32 kUnmapped = 0x000FFFF0;
    auto provoke = [&](u32 value) { Pm4EmitRegs(cmdMgr, Main, PelkReg::HangTest, value); };

    using enum UlxDuntGpuHangTestNumber;
    switch (UlxDuntGpuHangTestNumber(settings->duntTestNumber)) {
        case HangPacket:
            return Pm4EmitAll(cmdMgr, Main, [](Pm4Writer& out) { out.Words(kPm4Hang, 0); });
        case LoadFromNull:
            return Pm4Emit(cmdMgr, Main, Pm4Op::LoadState, kLoadFromMemory, 0);
        case LoadFromUnmapped:
            return Pm4Emit(cmdMgr, Main, Pm4Op::LoadState, kLoadFromMemory, kUnmapped);
        case WaveControl:
            return Pm4EmitRegs(cmdMgr, Main, PelkReg::WaveControl, ~0u);
        case LoadAndHangRegister:
            Pm4Emit(cmdMgr, Main, Pm4Op::LoadState, kLoadFromMemory, kUnmapped);
            HwInsertWaitForIdle(Main);
            return provoke(1u << 18);
        case WriteToUnmapped:
            Pm4Emit(cmdMgr, Main, Pm4Op::MemWrite, Pm4Address{0xFFF0});
            return Pm4Emit(cmdMgr, Main, Pm4Op::MemWrite, Pm4Address{0});
        case HangRegister:
            HwInsertWaitForIdle(Main);
            for (u32 bit : {20, 26, 18}) provoke(1u << bit);
            return;
        case Nothing:
            return;
        default:
            if (UlxDebugOn(kUlxDebugInternal)) UlxDbgOutputMsg("DUNT: Invalid test number");
    }
}
