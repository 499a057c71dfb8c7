// The visibility pass, and what the bins make of it. A draw is visible in each bin that the box around it
// touches.
//
// The layout of a stream is this GPU's own: the number of draws, then for each a word with a bit for each bin
// of the pipe. Draws that a full stream has no room for are visible everywhere.

#include <algorithm>

#include "platform/pvn/pvnprocessor.h"

namespace pvn {
namespace {

using gpu::Bits;

constexpr uint32_t kPipes = 16;
constexpr uint32_t kMaxBinsOfPipe = 32;

// In rows, as their bits are.
std::vector<gpu::Rect> BinsOf(uint32_t pipe, uint32_t binSize) {
    int width = 32 * Bits(binSize, 0, 6), height = 16 * Bits(binSize, 8, 7);
    uint32_t columns = Bits(pipe, 20, 4) | Bits(pipe, 30, 2) << 4, rows = Bits(pipe, 24, 6);
    if (columns * rows > kMaxBinsOfPipe) throw Fault("a visibility pipe of %u by %u bins", columns, rows);
    std::vector<gpu::Rect> bins;
    for (uint32_t i = 0; i < columns * rows; ++i) {
        int left = (Bits(pipe, 0, 10) + i % columns) * width,
            top = (Bits(pipe, 10, 10) + i / columns) * height;
        bins.push_back({left, top, left + width, top + height});
    }
    return bins;
}

}  // namespace

void Processor::NoteVisibility(const gpu::DrawCall& call) {
    gpu::Rect extent = {0, 0, INT32_MAX, INT32_MAX};  // of a draw that isn't carried out
    RunEngine([&] { extent = gpu::MeasureDraw(machine, call); });
    visibility.extents.push_back(extent);
    visibility.bytes += 8 + call.count / 8;
}

void Processor::EndVisibilityPass() {
    visibility.inPass = false;
    for (uint32_t i = 0; i < kPipes; ++i) {
        uint32_t pipe = ReadRegister(PelkReg::VisibilityPipes + i);
        if (pipe == 0) continue;
        std::vector<gpu::Rect> bins = BinsOf(pipe, ReadRegister(PelkReg::VisibilityBinSize));
        std::vector<uint32_t> words = {uint32_t(visibility.extents.size())};
        uint32_t anyVisible = 0;
        for (const gpu::Rect& extent : visibility.extents) {
            uint32_t& visible = words.emplace_back();
            for (uint32_t bin = 0; bin < bins.size(); ++bin)
                visible |= uint32_t(!extent.Intersect(bins[bin]).IsEmpty()) << bin;
            anyVisible |= visible;
        }

        uint32_t size = ReadRegister(PelkReg::VisibilitySizes + i);
        uint32_t filled = std::min(visibility.bytes, size);
        Memory(AddressIn(PelkReg::VisibilityStreams + 2 * i),
               size / 4);  // has to be there, however little it takes
        std::copy_n(words.begin(), std::min<size_t>(words.size(), filled / 4),
                    Written(AddressIn(PelkReg::VisibilityStreams + 2 * i), filled / 4, gpu::Path::Storage));
        WriteRegister(PelkReg::VisibilityFilled + i, filled);
        WriteRegister(PelkReg::VisibilityResults + i, anyVisible);
        *Written(AddressIn(PelkReg::VisibilityReportAddress) + 4 * i, 1, gpu::Path::Storage) = filled;
    }
}

void Processor::SetBinData(std::span<const uint32_t> payload) {
    visibility.stream = gpu::JoinAddress(payload[1], payload[2]);
    machine.hazards.Note(gpu::Path::Visibility, gpu::Access::Read, Address(payload, 3), 4);
    visibility.streamWords = *Memory(Address(payload, 3)) / 4;
    visibility.binIndex = Bits(payload[0], 22, 5);
    visibility.nextDraw = 0;
    Memory(visibility.stream);
}

bool Processor::IsVisibleInBin(const gpu::DrawCall& call) {
    if (!Bits(call.initiator, 8) || visibility.overridden) return true;
    if (visibility.streamWords == 0) throw Fault("a draw asks for a visibility stream, and has none");
    const uint32_t* words = Memory(visibility.stream, visibility.streamWords);
    uint32_t at = ++visibility.nextDraw;
    if (at > words[0]) throw Fault("the bin has more draws than the %u of its visibility pass", words[0]);
    if (at >= visibility.streamWords) return true;
    machine.hazards.Note(gpu::Path::Visibility, gpu::Access::Read, visibility.stream + at * 4, 4);
    return Bits(words[at], visibility.binIndex);
}

}  // namespace pvn
