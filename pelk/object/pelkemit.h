#pragma once

#include "pelk/packet/pelkpm4writer.h"
#include "ulx/stream/ulxcmdmgr.h"

// Writing into a command stream without counting words; Pm4Writer says what a value may be.
//
//     Pm4Emit(cmdMgr, type, Pm4Op::EventWrite, event, Pm4Address{memory->GpuAddress()}, value);
//
// Each call is one reservation, and a flush may come before any of them.

template <class... Values>
void Pm4Emit(UlxCmdMgr* cmdMgr, UlxCmdBufType type, Pm4Op op, const Values&... values) {
    Pm4Writer(cmdMgr->GetCmdSpace(type, 1 + Pm4Writer::SizeOf(values...))).Packet(op, values...);
}

template <class... Values>
void Pm4EmitRegs(UlxCmdMgr* cmdMgr, UlxCmdBufType type, u32 reg, const Values&... values) {
    Pm4Writer(cmdMgr->GetCmdSpace(type, 1 + Pm4Writer::SizeOf(values...))).Regs(reg, values...);
}

// Several packets that must stay together. `write(Pm4Writer&)` runs twice, to count and to store, and must
// write the same amount both times.
template <class Write>
void Pm4EmitAll(UlxCmdMgr* cmdMgr, UlxCmdBufType type, const Write& write) {
    Pm4Writer counter;
    write(counter);
    if (counter.Size() == 0) return;
    Pm4Writer out(cmdMgr->GetCmdSpace(type, counter.Size()));
    write(out);
    ULX_ASSERT(out.Size() == counter.Size());
}

// One packet whose payload `write(Pm4Writer&)` puts together; it runs three times.
template <class Write>
void Pm4EmitPacket(UlxCmdMgr* cmdMgr, UlxCmdBufType type, Pm4Op op, const Write& write) {
    Pm4Writer payload;
    write(payload);
    Pm4EmitAll(cmdMgr, type, [&](Pm4Writer& out) {
        out.Words(Pm4Packet(op, payload.Size()));
        write(out);
    });
}
