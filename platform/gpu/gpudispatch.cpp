/*
 * Runs a compute dispatch: goes through the work groups with x fastest, and shades each group in
 * batches. The invocations are made once and used again for each batch, with new ids set before
 * each run.
 */
#include "platform/gpu/gpuengines.h"
#include "platform/gpu/gpushader.h"

namespace gpu {

void Dispatch(Machine& machine, const std::array<uint32_t, 3>& workGroups) {
    constexpr uint32_t kMostInvocations = 1024;
    uint32_t sizes = machine.Read(reg::kCsLocalSize), ids = machine.Read(reg::kCsSystemValues);
    // Sizes are stored less one in 10 bits, so none is 0 and the product, at most 2^30, can't
    // overflow.
    uint32_t width = Bits(sizes, 2, 10) + 1, height = Bits(sizes, 12, 10) + 1;
    uint32_t count = width * height * (Bits(sizes, 22, 10) + 1);
    Trace("dispatch: %u x %u x %u groups of %u", workGroups[0], workGroups[1], workGroups[2], count);
    if (count > kMostInvocations) throw Fault("a work group of %u invocations", count);

    Shader shader(machine, Stage::Compute);
    // Only with barriers do all have to run together.
    std::span<Invocation> invocations = shader.MakeInvocations(
        shader.Flags() & kKestrixCodeBarriers ? count : std::min(count, shader.Width()));
    auto runGroup = [&](uint32_t x, uint32_t y, uint32_t z) {
        // The inner loop advances i. A group of 100 with 32 invocations runs as 32, 32, 32 and 4.
        for (uint32_t i = 0; i < count;) {
            const uint32_t together = std::min<size_t>(invocations.size(), count - i);
            for (Invocation& invocation : invocations.first(together)) {
                invocation.Set(Bits(ids, 0, 8), {{i % width}, {i / width % height}, {i / width / height}});
                invocation.Set(Bits(ids, 24, 8), {{x}, {y}, {z}});
                ++i;
            }
            shader.Run(together);
        }
        machine.counts.statistics[kComputeInvocations] += count;
    };
    for (uint32_t z = 0; z < workGroups[2]; ++z) {
        for (uint32_t y = 0; y < workGroups[1]; ++y) {
            for (uint32_t x = 0; x < workGroups[0]; ++x) runGroup(x, y, z);
        }
    }
}

}  // namespace gpu
