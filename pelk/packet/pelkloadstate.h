#pragma once

#include "pelk/packet/pelkdrawfields.h"
#include "pelk/packet/pelkpm4writer.h"

// The packet that fills the GPU's on-chip state: shader code, constants and tables of descriptors.
//
//     PelkLoadFromMemory(out, {PelkStateBlock::VsShader, PelkLoadState::kConstants, first, vectors},
//     address);

// The size of a unit depends on the block and the type: a vector of constants, a descriptor, 128 bytes of
// code.
struct PelkStateRange {
    PelkStateBlock block;
    u32 type;  // see PelkLoadState
    u32 first;
    u32 units;

    constexpr u32 Word(u32 source) const {
        using namespace PelkLoadState;
        return kOffset(first) | kSource(source) | kBlock(block) | kUnits(units);
    }
};

// The address is a multiple of 16.
inline void PelkLoadFromMemory(Pm4Writer& out, const PelkStateRange& range, u64 address) {
    out.Packet(Pm4Op::LoadState, range.Word(PelkLoadState::kFromMemory),
               Pm4Address{(address & ~u64(15)) | range.type});
}

template <class... Values>
void PelkLoadInline(Pm4Writer& out, const PelkStateRange& range, const Values&... values) {
    out.Packet(Pm4Op::LoadState, range.Word(PelkLoadState::kInline), Pm4Address{range.type}, values...);
}
