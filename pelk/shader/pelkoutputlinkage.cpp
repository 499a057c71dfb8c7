/*
 * Packs shader outputs into the words of the GPU's linkage tables as they are added, and keeps the
 * number of entries and the end of the highest varying. The varyings, clip and cull distances and
 * point coordinate go through Add, so the order of the calls is the order of the entries;
 * FillIfEmpty belongs after them and Write last. The second type turns the places of clip
 * distances, position and point size into register values.
 */
#include "pelk/shader/pelkoutputlinkage.h"

#include "pelk/packet/pelkdrawfields.h"
#include "ulx/util/ulxrounding.h"

namespace {
constexpr u32 kClipCullSlots = 2;
}

void PelkOutputLinkage::Add(const PelkShaderOutput& output) {
    if (count == kEntries) return;
    const u32 entry = count++;
    if (output.location == kVoskNoLocation) return;
    const u32 half = PelkOutputReg::kRegister(output.reg) | PelkOutputReg::kComponents(output.componentMask);
    // Entry 5 is the upper half of regs[2] and, in the next line, the second lowest byte of
    // locations[1].
    regs[entry / 2] |= half << entry % 2 * 16;
    locations[entry / 4] |= (output.location & 0xFF) << entry % 4 * 8;
    // The clamp keeps the sum from wrapping, while a location of 126 with four components still
    // gives 130 and fails Fits.
    const u32 first = std::min(output.location, kPelkVaryingComponents);
    maxVaryingComp = std::max(maxVaryingComp, first + u32(std::popcount(output.componentMask & 15)));
}

void PelkOutputLinkage::AddVaryings(std::span<const VOSK_IO_SYMBOL> outputs) {
    for (const VOSK_IO_SYMBOL& output : outputs) {
        Add({output.reg, PelkComponentMask(output.componentCount), 4 * output.location});
    }
}

void PelkOutputLinkage::AddClipCull(const VOSK_CLIP_DATA& clip) {
    for (u32 slot = 0; slot < std::min(clip.slotCount, kClipCullSlots); ++slot) {
        Add(PelkClipCullOutput(clip, slot));
    }
}

void PelkOutputLinkage::AddPointCoord(const PelkFsHwMetadata* fragment, u32 reg) {
    if (!fragment || !fragment->Reads(kVoskFragmentReadsPointCoord)) return;
    Add({reg, fragment->PointCoordMask(), fragment->PointCoordVpcLocation()});
}

void PelkOutputLinkage::FillIfEmpty(u32 reg) {
    if (count != 0) return;
    regs[0] = PelkOutputReg::kRegister(reg) | PelkOutputReg::kComponents(1);
    count = 1;
}

void PelkOutputLinkage::Write(Pm4Writer& out, u32 regsRegister, u32 locationsRegister) const {
    if (count == 0) return;
    // Five entries take three words here and two of locations.
    out.Regs(regsRegister, std::span(regs, UlxDivideRoundUp(count, 2)));
    out.Regs(locationsRegister, std::span(locations, UlxDivideRoundUp(count, 4)));
}

void PelkSystemOutputRegs::SetClipCull(const VOSK_CLIP_DATA& clip) {
    using namespace PelkClipCullLocations;
    auto location = [&](u32 slot) {
        return slot < clip.slotCount ? PelkClipCullOutput(clip, slot).location : kPelkNoLocation;
    };
    if (clip.slotCount != 0) clipCullEnable = kEnable(clip.clipMask | clip.cullMask);
    // Needs clipCullEnable from the line above, which isn't touched when there are no slots.
    clipCullLocations = clipCullEnable | kSlot0(location(0)) | kSlot1(location(1));
}

void PelkSystemOutputRegs::SetLocations(u32 position, u32 pointSize) {
    systemLocations = PelkSystemOutputs::kPosition(position) | PelkSystemOutputs::kPointSize(pointSize);
    primitiveOutputs = PelkPointSizeControl::kPointSize(pointSize != kVoskNoLocation);
}
