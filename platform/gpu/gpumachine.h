#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <concepts>
#include <cstdint>
#include <span>
#include <vector>

#include "platform/gpu/gpufault.h"
#include "platform/gpu/gpuhazards.h"
#include "platform/gpu/gpuregisters.h"
#include "platform/rounding.h"

// The GPU that the kernel stand-in runs submitted commands on: slow, plain and single-threaded, so that tests
// can look at pixels and bytes. All it knows comes from the submitted words and from GPU memory; it shares
// no format, tiling or packing code with the driver, since a shared fault would cancel out.
//
//     gpu::Machine machine(FindMemory);
//     machine.Write(gpu::reg::kResolveControl, control);
//     gpu::Resolve(machine);  // gpuengines.h
//
// With ULX_GPU_TRACE in the environment it prints each operation and the surfaces that it touches.
namespace gpu {

// On-chip memory. Render targets address it by offset, textures through this range.
constexpr uint64_t kGmemAddress = 0x0000'0008'0010'0000;
constexpr uint32_t kGmemSize = 1 << 20;
constexpr bool IsGmemAddress(uint64_t address) {
    return address - kGmemAddress < kGmemSize;
}

constexpr uint32_t Bits(uint32_t word, uint32_t first, uint32_t count = 1) {
    return word >> first & ((uint64_t(1) << count) - 1);
}

// The largest number of so many bits.
constexpr uint32_t Largest(uint32_t bits) {
    return Bits(~0u, 0, bits);
}

// `bits` is 1 to 32.
constexpr int32_t SignExtend(uint32_t field, uint32_t bits) {
    return int32_t(field << (32 - bits)) >> (32 - bits);
}

// A NaN becomes 0.
template <std::floating_point T>
T Saturate(T value, std::type_identity_t<T> least = 0, std::type_identity_t<T> most = 1) {
    return std::isnan(value) ? 0 : std::clamp(value, least, most);
}

// Addresses have 49 bits; some registers keep other fields above them.
constexpr uint64_t JoinAddress(uint32_t low, uint32_t high) {
    return low | uint64_t(Bits(high, 0, 17)) << 32;
}

// Right and bottom are exclusive.
struct Rect {
    int left, top, right, bottom;
    bool IsEmpty() const { return left >= right || top >= bottom; }
    uint64_t Area() const { return IsEmpty() ? 0 : uint64_t(right - left) * (bottom - top); }
    Rect Intersect(const Rect& other) const;
    Rect Enclose(const Rect& other) const;
};

// In the order of their state blocks.
enum class Stage { Vertex, TessControl, TessEvaluation, Geometry, Fragment, Compute };
constexpr uint32_t kStages = 6;

// What load-state packets have left for one shader stage.
struct StageState {
    static constexpr uint32_t kSlots = 32;
    static constexpr uint32_t kConstantVectors = 1024;
    static constexpr uint32_t kUniformBuffers = 16;

    std::array<std::array<uint32_t, 4>, kSlots> samplers;
    std::array<std::array<uint32_t, 12>, kSlots> textures;
    std::array<uint32_t, kConstantVectors * 4> constants;
    std::array<uint32_t, 2> codeHead;  // tells the blit programs apart
    uint32_t codeUnits;                // of 32 words
    std::array<uint16_t, kUniformBuffers> uniformSizes;
    std::array<uint64_t, kUniformBuffers> uniformAddresses;
};

// A storage buffer or image, from the three tables that describe it.
struct StorageSlot {
    std::array<uint32_t, 4> layout;  // address, pitch, slice size, element size
    std::array<uint32_t, 2> format;
    std::array<uint32_t, 2> address;

    uint64_t Address() const { return JoinAddress(address[0], address[1]); }
};
constexpr uint32_t kStorageSlots = 64;

constexpr uint32_t kStreamOutBuffers = 4;

// The pipeline statistics.
enum Statistic {
    kInputVertices,
    kInputPrimitives,
    kVertexInvocations,
    kControlPatches,
    kEvaluationInvocations,
    kGeometryInvocations,
    kGeometryPrimitives,
    kClipperInvocations,
    kClippedPrimitives,
    kFragmentInvocations,
    kComputeInvocations,
    kStatistics,
};

// What the application's draws and dispatches have done since the GPU was reset; blits don't count.
struct Counts {
    std::array<uint64_t, kStatistics> statistics;
    uint64_t samplesPassed;
    uint64_t streamOutWritten, streamOutGenerated;  // primitives
};

// Bytes that bins have loaded and stored, and that copies and clears have written. What stays within GMEM
// isn't counted, nor are draws.
struct Traffic {
    uint64_t loaded, stored, copied, cleared;

    void NoteCopy(bool fromGmem, bool toGmem, uint64_t bytes) {
        if (fromGmem && toGmem) return;
        if (fromGmem) {
            stored += bytes;
        } else if (toGmem) {
            loaded += bytes;
        } else {
            copied += bytes;
        }
    }
    void NoteClear(bool inGmem, uint64_t bytes) { cleared += inGmem ? 0 : bytes; }
};

class Machine {
public:
    // The bytes from an address to the end of its allocation; none when there's no memory.
    using FindMemory = std::span<uint8_t> (*)(uint64_t address);
    explicit Machine(FindMemory findMemory);

    // GMEM keeps nothing from one submission to the next, so that a missing load shows.
    void BeginSubmission();

    // Another context has had the GPU, and nobody knows what it has left in registers, state and GMEM.
    void LoseState();

    uint32_t Read(uint32_t reg) const { return registers[reg]; }
    float ReadFloat(uint32_t reg) const { return std::bit_cast<float>(registers[reg]); }
    uint64_t ReadAddress(uint32_t reg) const { return JoinAddress(registers[reg], registers[reg + 1]); }
    Rect ReadRect(uint32_t reg) const;  // two inclusive corners
    void Write(uint32_t reg, uint32_t value);
    const std::vector<uint32_t>& Registers() const { return registers; }
    void InvalidateCache();  // as the registers for it say

    // The next draw is one of the blit library, whose programs come inline and have no address.
    bool HasBlitProgram() const { return ReadAddress(reg::kVertexCode) < 32; }

    void LoadState(std::span<const uint32_t> payload);
    // The code that a stage is to find in the instruction cache has to be there, within the stage's share.
    void CheckPreload(Stage stage) const;
    const StageState& State(Stage stage) const { return stages[uint32_t(stage)]; }
    const StorageSlot& Storage(Stage stage, uint32_t slot) const;

    // The bytes from `address` to the end of its allocation. Fewer than `size` are a fault that names `what`.
    std::span<uint8_t> Memory(const char* what, uint64_t address, uint64_t size = 1);

    // Notes work that was left out; `what` is a literal.
    void LeaveOut(const char* what) { leftOut.push_back(what); }
    std::vector<const char*> TakeLeftOut() { return std::move(leftOut); }

    Counts counts = {};
    Traffic traffic = {};
    uint64_t stores = 0;  // by shaders so far; behind each, plain texels are read anew
    Hazards hazards;
    std::array<uint32_t, 64> streamOutMap = {};

private:
    void LoadUniformBuffers(bool compute, uint32_t type, uint32_t first, std::span<const uint32_t> words);

    FindMemory findMemory;
    std::vector<uint32_t> registers;
    std::vector<StageState> stages;
    std::array<std::array<StorageSlot, kStorageSlots>, 2> storage = {};  // graphics, compute
    std::vector<uint8_t> gmem;                                           // empty until it is used
    uint32_t streamOutMapIndex = 0;
    std::vector<const char*> leftOut;
};

[[gnu::format(printf, 1, 2)]] void Trace(const char* format, ...);

}  // namespace gpu
