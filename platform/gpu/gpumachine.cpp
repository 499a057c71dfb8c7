/*
 * Holds what submitted commands leave behind: registers, the state of each shader stage, storage
 * slots and on-chip memory. Write stores single registers, while LoadState unpacks whole tables
 * from a packet or from memory, and the drawing code reads both back through the accessors. Memory
 * turns an address into a span that is checked for its size. Input that doesn't fit ends in a
 * thrown Fault, so callers get no error codes to test.
 */
#include "platform/gpu/gpumachine.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace gpu {
namespace {

constexpr uint8_t kGmemPattern = 0xC3;

// The first state block of each kind.
constexpr uint32_t kUniformBlocks = 6;   // graphics, compute
constexpr uint32_t kShaderBlocks = 8;    // one for each stage, like the texture blocks before them
constexpr uint32_t kStorageBlocks = 14;  // graphics, compute

constexpr uint32_t kSourceInline = 0, kSourceMemory = 2;

// The size of one unit in a load-state packet, in words. A texture takes 16 words in memory but 12
// inline; LoadUnits drops the 4 that StageState has no room for.
uint32_t WordsPerUnit(uint32_t block, uint32_t type, bool fromMemory) {
    if (block < kUniformBlocks) return type == 0 ? 4 : fromMemory ? 16 : 12;
    if (block < kShaderBlocks) return 2;
    if (block < kStorageBlocks) return type == 0 ? 32 : 4;
    return type == 0 ? 4 : 2;
}

// Copies unit after unit to the entries that `entry` picks; an entry may be shorter than a unit.
template <typename Entry>
void LoadUnits(std::span<const uint32_t> words, uint32_t unitWords, uint32_t first, uint32_t slots,
               Entry entry) {
    uint32_t units = words.size() / unitWords;
    // Checked before anything is copied, so a packet that runs past the table leaves it as it was.
    if (first + units > slots) throw Fault("load state: units %u to %u, of %u", first, first + units, slots);
    for (uint32_t i = 0; i < units; ++i) {
        std::span<uint32_t> target = entry(first + i);
        std::copy_n(&words[i * unitWords], target.size(), target.begin());
    }
}

}  // namespace

Fault::Fault(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
}

void Trace(const char* format, ...) {
    // The environment is looked up at the first call only; changing the variable later has no
    // effect.
    static const bool on = std::getenv("ULX_GPU_TRACE") != nullptr;
    if (!on) return;
    va_list arguments;
    va_start(arguments, format);
    std::fputs("gpu: ", stderr);
    std::vfprintf(stderr, format, arguments);
    std::fputc('\n', stderr);
    va_end(arguments);
}

Rect Rect::Intersect(const Rect& other) const {
    // Rectangles that don't overlap give one whose sides have crossed, which IsEmpty recognizes.
    return {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
            std::min(bottom, other.bottom)};
}

Rect Rect::Enclose(const Rect& other) const {
    // Lets a union start from an empty rectangle, whose corners would otherwise be drawn into the
    // result. The other one isn't tested and should have pixels.
    if (IsEmpty()) return other;
    return {std::min(left, other.left), std::min(top, other.top), std::max(right, other.right),
            std::max(bottom, other.bottom)};
}

Machine::Machine(FindMemory findMemory)
    : hazards(findMemory), findMemory(findMemory), registers(reg::kCount), stages(kStages) {}

void Machine::BeginSubmission() {
    Trace("submission");
    // Memory fills GMEM with the pattern again on the next access.
    gmem.clear();
}

// Only what belongs to a context is lost, not what the kernel sets.
void Machine::LoseState() {
    Trace("preempted");
    constexpr uint32_t kLeftOver = 0xA5A5A5A5;
    // Registers outside these two ranges keep their values.
    for (auto [first, end] : {std::pair(0x0900, 0x3000), {0xE000, int(reg::kCount)}})
        std::fill(registers.begin() + first, registers.begin() + end, kLeftOver);
    auto overwrite = [](auto& state) {
        // All four bytes of kLeftOver are equal, so filling by bytes gives the same words as in
        // the registers.
        std::memset(static_cast<void*>(&state), uint8_t(kLeftOver), sizeof state);
    };
    std::ranges::for_each(stages, overwrite);
    overwrite(storage);
    overwrite(streamOutMap);
    overwrite(counts);
    gmem.clear();
}

Rect Machine::ReadRect(uint32_t reg) const {
    uint32_t first = registers[reg], last = registers[reg + 1];
    // The last corner is inclusive, hence the 1: a second word of 0x01FF03FF gives right 1024 and
    // bottom 512.
    return {int(Bits(first, 0, 14)), int(Bits(first, 16, 14)), int(Bits(last, 0, 14) + 1),
            int(Bits(last, 16, 14) + 1)};
}

void Machine::Write(uint32_t reg, uint32_t value) {
    registers[reg] = value;
    // The index register sets where the next value goes, and its bit 16 empties the map first.
    // Each write to the data register then stores one word and moves on, so the index has to be
    // written before the data.
    if (reg == reg::kStreamOutMapIndex) {
        streamOutMapIndex = Bits(value, 0, 16);
        if (Bits(value, 16)) streamOutMap = {};
    } else if (reg == reg::kStreamOutMap) {
        if (streamOutMapIndex >= streamOutMap.size()) throw Fault("the stream-out map is full");
        streamOutMap[streamOutMapIndex++] = value;
    }
}

void Machine::InvalidateCache() {
    constexpr uint32_t kRange = 2, kAll = 18;
    uint32_t mode = Read(reg::kCacheInvalidate + 4);
    if (mode == kRange) {
        hazards.InvalidateRange(ReadAddress(reg::kCacheInvalidate), ReadAddress(reg::kCacheInvalidate + 2));
    } else if (mode == kAll) {
        hazards.Invalidate(Hazards::General);
    } else {
        throw Fault("an invalidate of the general cache has mode %u", mode);
    }
}

std::span<uint8_t> Machine::Memory(const char* what, uint64_t address, uint64_t size) {
    std::span<uint8_t> bytes;
    if (IsGmemAddress(address)) {
        // Creates GMEM on its first use in a submission. At full size already, the call changes
        // nothing and keeps the contents.
        gmem.resize(kGmemSize, kGmemPattern);
        bytes = std::span(gmem).subspan(address - kGmemAddress);
    } else {
        bytes = findMemory(address);
    }
    if (bytes.empty()) throw Fault("%s: no memory at 0x%llx", what, Number(address));
    if (bytes.size() < size) {
        throw Fault("%s: %llu bytes at 0x%llx, but the memory ends after %zu", what, Number(size),
                    Number(address), bytes.size());
    }
    return bytes;
}

const StorageSlot& Machine::Storage(Stage stage, uint32_t slot) const {
    if (slot >= kStorageSlots) throw Fault("there's no storage slot %u", slot);
    // All graphics stages share the first table; compute has the second.
    return storage[stage == Stage::Compute][slot];
}

// The first word holds the first unit, the source, the block and the count of units; the second
// holds the type below the low half of an address. For example, 0x00600002 with type 1 is one
// inline unit for block 8 from unit 2 on: four words that become constants 8 to 11 of the vertex
// stage. The payload needs at least these three words.
void Machine::LoadState(std::span<const uint32_t> payload) {
    uint32_t first = Bits(payload[0], 0, 16), source = Bits(payload[0], 16, 2);
    uint32_t block = Bits(payload[0], 18, 4), type = Bits(payload[1], 0, 2);
    uint32_t unitWords = WordsPerUnit(block, type, source == kSourceMemory);
    uint32_t size = Bits(payload[0], 22, 10) * unitWords;

    std::span<const uint32_t> words = payload.subspan(3);
    if (source == kSourceMemory) {
        // The low 4 bits of this word aren't part of the address; the type is among them.
        uint64_t address = JoinAddress(payload[1] & ~15u, payload[2]);
        words = {reinterpret_cast<const uint32_t*>(Memory("load state", address, size * 4).data()), size};
        // Noted as a read, so that the hazard tracking knows of this access to memory.
        hazards.Note(Path::State, Access::Read, address, size * 4);
    } else if (source != kSourceInline || words.size() != size) {
        throw Fault("load state 0x%08x, type %u: %zu words for %u", payload[0], type, words.size(), size);
    }

    if (block < kUniformBlocks) {
        // The first six blocks are numbered like Stage, so the block is the index.
        StageState& stage = stages[block];
        LoadUnits(words, unitWords, first, StageState::kSlots, [&](uint32_t i) {
            return type == 0 ? std::span<uint32_t>(stage.samplers[i]) : stage.textures[i];
        });
    } else if (block < kShaderBlocks) {
        LoadUniformBuffers(block != kUniformBlocks, type, first, words);
    } else if (block >= kStorageBlocks) {
        LoadUnits(words, unitWords, first, kStorageSlots, [&](uint32_t i) {
            StorageSlot& slot = storage[block - kStorageBlocks][i];
            return type == 0 ? std::span<uint32_t>(slot.layout) : type == 1 ? slot.format : slot.address;
        });
    } else if (StageState& stage = stages[block - kShaderBlocks]; type != 0) {
        LoadUnits(words, unitWords, first, StageState::kConstantVectors,
                  [&](uint32_t i) { return std::span(stage.constants).subspan(4 * i, 4); });
    } else if (size != 0) {
        // Code isn't copied. Its first two words and the unit at which it ends are enough for
        // telling programs apart and for CheckPreload. A unit has 32 words, so both words exist
        // when the size isn't 0.
        stage.codeHead = {words[0], words[1]};
        stage.codeUnits = first + size / unitWords;
    }
}

void Machine::CheckPreload(Stage stage) const {
    constexpr uint32_t kCacheUnits = 64;
    // The registers have the fragment stage second, unlike Stage, so the index has to be looked up
    // here.
    constexpr Stage kInRegisters[] = {Stage::Vertex,         Stage::Fragment, Stage::TessControl,
                                      Stage::TessEvaluation, Stage::Geometry, Stage::Compute};
    uint32_t index = std::ranges::find(kInRegisters, stage) - kInRegisters;
    uint32_t length = Bits(registers[reg::kPreload + index], 1, 8), loaded = State(stage).codeUnits;
    if (length == 0) return;
    if (length != loaded)
        throw Fault("stage %u: %u units of code to preload, %u loaded", index, length, loaded);

    // A stage's share ends where the next enabled graphics stage starts, or at the end of the
    // cache. With the vertex stage at 0 and the fragment stage at 24, 24 units of vertex code fit
    // and 25 are a fault. Compute has no neighbours to heed.
    uint32_t first = Bits(registers[reg::kCacheConfig + index], 8, 7), end = kCacheUnits;
    for (uint32_t other = 0; stage != Stage::Compute && other < uint32_t(Stage::Compute); ++other) {
        uint32_t config = registers[reg::kCacheConfig + other];
        if (Bits(config, 0) && Bits(config, 8, 7) > first) end = std::min(end, Bits(config, 8, 7));
    }
    if (first + length > end)
        throw Fault("stage %u: %u units of code from %u on, but its share ends at %u", index, length, first,
                    end);
}

// A stage has 4 units of sizes, and 20 of addresses of which the last 4 are the compiler's own.
void Machine::LoadUniformBuffers(bool compute, uint32_t type, uint32_t first,
                                 std::span<const uint32_t> words) {
    constexpr uint32_t kSizes = 1;
    uint32_t unitsPerStage = type == kSizes ? 4 : 20;
    // Each unit is two words: four 16-bit sizes, or one address. Unit 6 of the sizes has index 1
    // and slot 2, and so fills sizes 8 to 11 of the tessellation-control stage.
    for (uint32_t unit = first; !words.empty(); ++unit, words = words.subspan(2)) {
        uint32_t index = unit / unitsPerStage, slot = unit % unitsPerStage;
        if (index >= (compute ? 1 : uint32_t(Stage::Compute))) {
            throw Fault("load state: uniform-buffer unit %u belongs to no stage", unit);
        }
        StageState& stage = stages[compute ? uint32_t(Stage::Compute) : index];
        if (type == kSizes) {
            std::memcpy(&stage.uniformSizes[4 * slot], words.data(), 8);
        } else if (slot < StageState::kUniformBuffers) {
            stage.uniformAddresses[slot] = JoinAddress(words[0], words[1]);
        }
    }
}

}  // namespace gpu
