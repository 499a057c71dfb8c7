/*
 * Records the packets by which the GPU logs counters, registers and marker words into the scope's
 * buffer. All values pass through WriteRegToBuffer, which also moves the write offset on, so that
 * records follow each other in the order of the packets unless the area is fixed. The hooks called
 * for a sample choose the stream, and a sample belongs between HwPreSample and HwPostSample. The
 * two preemption hooks write into a writer that the caller supplies and log when the GPU is given
 * away and when it is back.
 */
#include "pelk/query/pelkgpuscope.h"

#include <array>

#include "log/scope/ulxgpuscope.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/context/pelkpreemption.h"
#include "ulx/device/ulxsettings.h"

namespace {

constexpr UlxCmdBufType kMain = UlxCmdBufType::Main;

// Every value goes the same way: it is in a register, or is put into one, and the command processor copies
// that to the buffer at an offset which it then advances. The offset is in memory, where it is safe between
// submissions, or in a register, which is cheaper and has to be saved whenever another context may run.
class PelkGpuScope final : public UlxGpuScope {
public:
    void HwWriteGpuScopePreemptionPreamble(Pm4Writer& out) const override {
        WriteGpuScopePreemptionEvent(out, Event::End);
    }
    void HwWriteGpuScopePreemptionPostamble(Pm4Writer& out) const override {
        WriteGpuScopePreemptionEvent(out, Event::Begin);
    }

private:
    // A fixed area is written at one address and has no offset to keep, so it never takes the
    // register.
    void HwInit() override { offsetInRegister = context->settings->gpuScopePreemptionSafe && !fixedArea; }
    void HwResetOffset() override;
    void SaveRestoreOffset(Event event) override;
    void HwWriteOffsetToBuffer() override;
    void MemstoreGpuWrite(UlxCmdBufType type, std::span<const u32> words) override;
    void InsertPacketLogPerfCounters(UlxCmdBufType type) override;
    void InsertPacketDumpGpuRegs(UlxCmdBufType type) override;
    void HwPreSample(UlxCmdBufType type) override;
    void HwPostSample(UlxCmdBufType type) override;

    void WriteRegToBuffer(Pm4Writer& out, u32 reg, bool wide = false) const;
    void WriteWords(Pm4Writer& out, std::span<const u32> words) const;
    void WriteCounters(Pm4Writer& out) const;
    void WriteSaveRestoreOffset(Pm4Writer& out, Event event) const;
    void WriteGpuScopePreemptionEvent(Pm4Writer& out, Event event) const;

    Pm4Address OffsetAddress() const { return {scratch.gpuaddr}; }
    bool MayGiveWay(UlxCmdBufType type) const {
        return static_cast<const PelkContext*>(context)->preemption->IsEnabled(type);
    }
    bool MaySkip(UlxCmdBufType type) const {
        return type == UlxCmdBufType::Render && context->settings->preDrawMarker;
    }

    bool offsetInRegister = false;
};

// --- Values

void PelkGpuScope::WriteRegToBuffer(Pm4Writer& out, u32 reg, bool wide) const {
    // Two consecutive registers go out as one 64-bit value and move the offset by 8, a single one
    // by 4. With the offset at 16, a wide value lands at writeAddress + 16 and the next value at
    // writeAddress + 24.
    const u32 source = wide ? reg | kPm4RegToMem64 | 2 << kPm4RegToMemCountShift : reg;
    const u32 bytes = wide ? sizeof(u64) : sizeof(u32);
    const Pm4Address buffer{writeAddress};
    if (fixedArea) {
        out.Packet(Pm4Op::RegToMem, source, buffer);
    } else if (offsetInRegister) {
        // With sizeOnly nothing is stored, but the offset still grows by the bytes that would have
        // been, so it ends as the size needed.
        if (!sizeOnly) out.Packet(Pm4Op::RegToMemAtRegOffset, source, buffer, PelkReg::ScopeOffset);
        out.Packet(Pm4Op::RegReadModifyWrite, PelkReg::ScopeOffset | kPm4RegModifyAdd, ~0u, bytes);
    } else {
        if (!sizeOnly) {
            // The previous value's addition to the offset is itself a memory write. Without the
            // wait this copy could still use the old offset and overwrite that value.
            out.Packet(Pm4Op::WaitMemWrites);
            out.Packet(Pm4Op::RegToMemAtMemOffset, source, buffer, OffsetAddress());
        }
        out.Regs(PelkReg::ScopeOffset, bytes);
        out.Packet(Pm4Op::RegToMem, PelkReg::ScopeOffset | kPm4RegToMemAdd | 1 << kPm4RegToMemCountShift,
                   OffsetAddress());
    }
}

void PelkGpuScope::WriteWords(Pm4Writer& out, std::span<const u32> words) const {
    for (u32 word : words) {
        out.Regs(PelkReg::ScopeData, word);
        WriteRegToBuffer(out, PelkReg::ScopeData);
    }
}

void PelkGpuScope::WriteCounters(Pm4Writer& out) const {
    // Either way a counter takes 8 bytes with the low half first, so a reader needn't know how its
    // registers lie.
    for (const UlxGpuScopePerfCounter* counter : counters.counters) {
        WriteRegToBuffer(out, counter->lowRegister, counter->IsConsecutive());
        if (!counter->IsConsecutive()) WriteRegToBuffer(out, counter->highRegister);
    }
}

void PelkGpuScope::MemstoreGpuWrite(UlxCmdBufType type, std::span<const u32> words) {
    Pm4EmitAll(context->cmdMgr, type, [&](Pm4Writer& out) { WriteWords(out, words); });
}

// Where the settings ask for the latch, the counters stand still while they are copied, so that
// all values belong to one moment.
void PelkGpuScope::InsertPacketLogPerfCounters(UlxCmdBufType type) {
    const UlxSettings& settings = *context->settings;
    auto stopOrRun = [&](Pm4Writer& out, bool run) {
        if (settings.gpuScopeIdleCounterReads) out.Packet(Pm4Op::WaitForIdle);
        if (settings.gpuScopeCounterLatch) out.Regs(PelkReg::PerfCountersRun, run);
    };
    Pm4EmitAll(context->cmdMgr, type, [&](Pm4Writer& out) {
        stopOrRun(out, false);
        WriteCounters(out);
        stopOrRun(out, true);
    });
}

void PelkGpuScope::InsertPacketDumpGpuRegs(UlxCmdBufType type) {
    Pm4EmitAll(context->cmdMgr, type, [&](Pm4Writer& out) {
        out.Packet(Pm4Op::WaitForIdle);
        for (u32 reg : counters.registers) WriteRegToBuffer(out, reg);
        out.Packet(Pm4Op::WaitForIdle);
    });
}

// A preemption inside a sample would put its own stage record between the sample's words, as both
// write at the same offset. HwPostSample lifts the two bans in reverse order.
void PelkGpuScope::HwPreSample(UlxCmdBufType type) {
    Pm4EmitAll(context->cmdMgr, type, [&](Pm4Writer& out) {
        if (MayGiveWay(type)) out.Packet(Pm4Op::PreemptEnableLocal, false);
        if (MaySkip(type)) out.Packet(Pm4Op::SkipIb2EnableLocal, false);
    });
}

void PelkGpuScope::HwPostSample(UlxCmdBufType type) {
    Pm4EmitAll(context->cmdMgr, type, [&](Pm4Writer& out) {
        if (MaySkip(type)) out.Packet(Pm4Op::SkipIb2EnableLocal, true);
        if (MayGiveWay(type)) out.Packet(Pm4Op::PreemptEnableLocal, true);
    });
}

// --- The offset

void PelkGpuScope::HwResetOffset() {
    if (offsetInRegister) {
        Pm4EmitRegs(context->cmdMgr, kMain, PelkReg::ScopeOffset, 0);
    } else {
        Pm4Emit(context->cmdMgr, kMain, Pm4Op::MemWrite, OffsetAddress(), 0);
    }
}

void PelkGpuScope::WriteSaveRestoreOffset(Pm4Writer& out, Event event) const {
    if (!offsetInRegister) return;
    out.Packet(event == Event::End ? Pm4Op::RegToMem : Pm4Op::MemToReg, PelkReg::ScopeOffset,
               OffsetAddress());
}

void PelkGpuScope::SaveRestoreOffset(Event event) {
    Pm4EmitAll(context->cmdMgr, kMain, [&](Pm4Writer& out) { WriteSaveRestoreOffset(out, event); });
}

// The offset goes to writeAddress itself, not behind the data. One that lives in memory is first
// loaded into the register, after the pending additions have landed.
void PelkGpuScope::HwWriteOffsetToBuffer() {
    Pm4EmitAll(context->cmdMgr, kMain, [&](Pm4Writer& out) {
        if (!offsetInRegister) {
            out.Packet(Pm4Op::WaitMemWrites);
            out.Packet(Pm4Op::MemToReg, PelkReg::ScopeOffset, OffsetAddress());
        }
        out.Packet(Pm4Op::RegToMem, PelkReg::ScopeOffset, Pm4Address{writeAddress});
    });
}

// --- Preemption

// The stage is the time that other contexts have the GPU: it begins in the postamble and ends in the
// preamble.
void PelkGpuScope::WriteGpuScopePreemptionEvent(Pm4Writer& out, Event event) const {
    // The register holds whatever another context left there, so the offset must be back before
    // the first word is written.
    if (event == Event::End) WriteSaveRestoreOffset(out, Event::Begin);
    WriteWords(out, std::array{u32(UlxGpuScopeRecord::Stage),
                               kUlxGpuScopeStageField(Stage::Preemption) | kUlxGpuScopeKindField(event)});
    out.Regs(PelkReg::PerfCountersRun, false);
    WriteCounters(out);
    if (counters.registers.count != 0) {
        WriteWords(out, std::array{u32(UlxGpuScopeRecord::Registers), 0u});
        for (u32 reg : counters.registers) WriteRegToBuffer(out, reg);
    }
    // Saved last, as every value above has moved the offset: two words and three counters make 2 *
    // 4 + 3 * 8 = 32 bytes. After an earlier save, the next record would overwrite part of this
    // one.
    if (event == Event::Begin) WriteSaveRestoreOffset(out, Event::End);
    out.Regs(PelkReg::PerfCountersRun, true);
}

}  // namespace

UlxGpuScope* PelkCreateGpuScope() {
    return new (std::nothrow) PelkGpuScope;
}
