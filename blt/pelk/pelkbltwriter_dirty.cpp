// The writer notes in a BltDirtyState which state its commands overwrite.

#include <algorithm>

#include "blt/pelk/pelkbltdirtybits.h"
#include "blt/pelk/pelkbltshader.h"
#include "blt/pelk/pelkbltwriter.h"

namespace {

using namespace PelkBltDirty;

// The dirty bits of a block that load-state packets write, by the packet's type.
struct LoadedBits {
    PelkStateBlock block;
    u32 bits[2];
};
constexpr LoadedBits kLoadedBits[] = {
    {PelkStateBlock::FsTextures, {kFsSamplers, kFsTextures}},
    {PelkStateBlock::VsShader, {kVsInstructions, kVsConstants}},
    {PelkStateBlock::FsShader, {kFsInstructions, kFsConstants}},
};

}  // namespace

// The registers of all colour targets share the bits of the first, which every blit writes before the others.
void PelkBltWriter::MarkRegDirty(u32 reg) {
    if (out.IsCounting()) return;
    for (const DirtyBit& dirty : std::ranges::equal_range(kDirtyBits, reg, {}, &DirtyBit::reg)) {
        MarkDirty(dirty.bit);
    }
}

void PelkBltWriter::BeginLoadState(const PelkStateRange& range, u32 words) {
    for (const LoadedBits& loaded : kLoadedBits) {
        if (loaded.block == range.block) MarkDirty(loaded.bits[range.type]);
    }
    const u32 control[] = {range.Word(PelkLoadState::kInline), range.type, 0};
    out.Words(Pm4Packet(Pm4Op::LoadState, Pm4Writer::SizeOf(control) + words), control);
}

void PelkBltWriter::LoadProgram(const PelkBltShaderPgm& program) {
    out.Words(program.Commands());
    Regs(FsConfig, program.FragmentControl());
    if (out.IsCounting()) return;
    for (u32 i = 0; i < BltDirtyState::kWords; ++i) dirtyState->words[i] |= program.DirtyState().words[i];
}
