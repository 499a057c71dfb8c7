/*
 * Keeps a 16-bit depth for each block of pixels, so that hidden pixels can be dropped before they
 * are shaded. Hides compares a primitive's depth range with the element of a block, and Cover
 * moves that element once the primitive fills the block; both reach it through At.
 * ClearLowResDepth marks parts in a byte table and leaves the elements alone; At then fills a
 * marked part on the first access to it. Control bit 2 sets the direction of the comparisons and
 * the value to clear to.
 */
#include "platform/gpu/gpulowresdepth.h"

#include <algorithm>
#include <cmath>

#include "platform/gpu/gpuengines.h"

namespace gpu {
namespace {

constexpr uint32_t kPartSize = 1024;
constexpr uint32_t kParts = 512;

// What the byte of a part says.
constexpr uint8_t kInUse = 0, kClearedToOne = 1, kClearedToZero = 2;

bool GoesTowardsOne(uint32_t control) {
    return Bits(control, 2);
}

uint64_t ClearedPartsAddress(const Machine& machine) {
    return machine.ReadAddress(reg::kLrzBuffer + 3);
}

std::span<uint8_t> ClearedParts(Machine& machine) {
    // Memory returns all bytes up to the end of the allocation, so the table is cut to its own
    // length.
    return machine.Memory("cleared parts of LRZ", ClearedPartsAddress(machine), kParts).first(kParts);
}

// Of what a primitive has in the pixels, in steps of an element.
std::ranges::minmax_result<double> DepthsIn(const Rect& pixels, const Plane& depth) {
    // A plane has its extremes at the corners of a rectangle, so four values bound the depth over
    // the whole area.
    const std::array corners = {depth.At(pixels.left, pixels.top), depth.At(pixels.right, pixels.top),
                                depth.At(pixels.left, pixels.bottom), depth.At(pixels.right, pixels.bottom)};
    const auto [least, most] = std::ranges::minmax(corners);
    return {Saturate(least) * Largest(16), Saturate(most) * Largest(16)};
}

}  // namespace

LowResDepth::LowResDepth(Machine& machine) : machine(machine), control(machine.Read(reg::kLrzControl)) {
    constexpr int kWidths[] = {8, 8, 4, 4}, kHeights[] = {8, 4, 4, 2};  // by samples
    uint32_t samples = Bits(machine.Read(reg::kRasterSamples), 0, 2);
    blockWidth = kWidths[samples];
    blockHeight = kHeights[samples];
    if (!Tests() && !Writes()) return;
    pitch = Bits(machine.Read(reg::kLrzBuffer + 2), 0, 8) * kPitchUnit;
    elements = machine.Memory("LRZ", machine.ReadAddress(reg::kLrzBuffer));
    if (Bits(control, 3)) clearedParts = ClearedParts(machine);
}

uint16_t* LowResDepth::At(const Rect& pixels, Access access) {
    uint64_t column = uint64_t(pixels.left / blockWidth) * sizeof(uint16_t);
    // With blocks of 8x8 and a pitch of 64, pixel 20, 130 has column 4 and offset 16 * 64 + 4 =
    // 1028, which lies in part 1.
    uint64_t offset = pixels.top / blockHeight * pitch + column;
    // Without the test of the column, a pixel to the right of the buffer would get an element of a
    // later row.
    if (column >= pitch || offset >= elements.size())
        throw Fault("LRZ: the buffer has nothing for pixel %d %d", pixels.left, pixels.top);
    if (!clearedParts.empty()) {
        if (offset / kPartSize >= kParts) throw Fault("LRZ: the buffer is too large for fast clears");
        uint8_t& state = clearedParts[offset / kPartSize];
        machine.hazards.Note(Path::Lrz, state == kInUse ? Access::Read : Access::Update,
                             ClearedPartsAddress(machine) + offset / kPartSize, 1);
        if (state > kClearedToZero) throw Fault("LRZ: the buffer was never cleared");
        // The part is filled before its first use and then marked, so that later accesses don't
        // wipe what Cover has written. The last part may be shorter than kPartSize.
        if (state != kInUse) {
            std::span<uint8_t> part = elements.subspan(offset / kPartSize * kPartSize);
            std::ranges::fill(part.first(std::min<size_t>(part.size(), kPartSize)),
                              state == kClearedToOne ? 0xFF : 0);
            state = kInUse;
        }
    }
    machine.hazards.Note(Path::Lrz, access, machine.ReadAddress(reg::kLrzBuffer) + offset, sizeof(uint16_t));
    return reinterpret_cast<uint16_t*>(&elements[offset]);
}

// The roundings keep what is as near as the element, or all but so.
bool LowResDepth::Hides(const Rect& pixels, const Plane& depth) {
    const auto [least, most] = DepthsIn(pixels, depth);
    const uint16_t farthest = *At(pixels, Access::Read);
    // Against an element of 32768, a least depth of 32768.4 rounds down to 32768 and stays; one of
    // 32769 is hidden.
    return GoesTowardsOne(control) ? std::ceil(most) < farthest : std::floor(least) > farthest;
}

void LowResDepth::Cover(const Rect& block, const Plane& depth) {
    uint16_t& element = *At(block, Access::Update);
    const auto [least, most] = DepthsIn(block, depth);
    // The element moves in one direction only, and rounds to the side that hides less.
    element = GoesTowardsOne(control) ? std::max(element, uint16_t(std::floor(least)))
                                      : std::min(element, uint16_t(std::ceil(most)));
}

void ClearLowResDepth(Machine& machine) {
    bool towardsOne = GoesTowardsOne(machine.Read(reg::kLrzControl));
    machine.hazards.Note(Path::Lrz, Access::Write, ClearedPartsAddress(machine), kParts);
    // Clears to the end where nothing is hidden yet: no depth is below 0, and none is above
    // 0xFFFF.
    std::ranges::fill(ClearedParts(machine), towardsOne ? kClearedToZero : kClearedToOne);
}

}  // namespace gpu
