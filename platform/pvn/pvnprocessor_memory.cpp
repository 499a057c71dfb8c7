// The packets that move values between registers and memory.

#include <algorithm>

#include "platform/pvn/pvngpu.h"
#include "platform/pvn/pvnprocessor.h"

namespace pvn {
namespace {

// Entries of the blocks that counters are dumped to: 32 bytes, the value in the middle.
constexpr uint32_t kCounterEntry = 32;
constexpr uint32_t kCounterValue = 8;

// The low word goes first, the order in which Load64 reads a pair back: 0x100000002 is stored as
// 2, then 1.
void Store64(uint32_t* words, uint64_t value) {
    words[0] = value;
    words[1] = value >> 32;
}

// For faults.
const char* NameOf(Pm4Event event) {
    switch (event) {
        case Pm4Event::Resolve:
            return "resolve";
        case Pm4Event::CacheFlush:
            return "flush";
        case Pm4Event::ColorCacheFlush:
            return "flush colour";
        case Pm4Event::DepthCacheFlush:
            return "flush depth";
        case Pm4Event::ColorCacheInvalidate:
            return "invalidate colour";
        case Pm4Event::DepthCacheInvalidate:
            return "invalidate depth";
        case Pm4Event::LrzClear:
            return "clear LRZ";
        case Pm4Event::LrzFlush:
            return "flush LRZ";
        case Pm4Event::VisibilityPassEnd:
            return "end of the visibility pass";
        case Pm4Event::Timestamp:
            return "timestamp";
        default:
            return "event";
    }
}

}  // namespace

// Callers count in words and the hazards in bytes, hence the factor of 4. The access is noted
// before the address is looked up.
uint32_t* Processor::Read(uint64_t address, uint64_t words) {
    machine.hazards.Note(gpu::Path::Command, gpu::Access::Read, address, words * 4);
    return Memory(address, words);
}

// Returns the place to write to, and the caller stores there itself, so the write is noted before
// it happens. `path` tells which part of the GPU writes: packets keep the default, while events
// and the visibility pass name their own.
uint32_t* Processor::Written(uint64_t address, uint64_t words, gpu::Path path) {
    machine.hazards.Note(path, gpu::Access::Write, address, words * 4);
    return Memory(address, words);
}

// The payload has to hold every word that its op uses, up to payload[7] for CondWrite; nothing
// here compares its size.
void Processor::ExecuteMemory(Pm4Op op, std::span<const uint32_t> payload) {
    switch (op) {
        case Pm4Op::MemWrite: {
            // Two words of address, and all that follows is data, so the length of the packet sets
            // the length of the write: 5 words of payload store 3.
            std::span<const uint32_t> values = payload.subspan(2);
            std::ranges::copy(values, Written(Address(payload, 0), values.size()));
            break;
        }
        case Pm4Op::RegToMem:
            StoreRegister(payload[0], Address(payload, 1));
            break;
        case Pm4Op::RegToMemAtRegOffset:
            // The register holds an offset in bytes. It is added to the full 64 bits of the
            // address, so a carry reaches the upper half.
            StoreRegister(payload[0], Address(payload, 1) + ReadRegister(payload[3]));
            break;
        case Pm4Op::RegToMemAtMemOffset:
            // The offset is fetched from memory first, as a read of its own that the hazards see
            // before the write.
            StoreRegister(payload[0], Address(payload, 1) + *Read(Address(payload, 3)));
            break;
        case Pm4Op::MemToReg:
            LoadRegisters(payload[0], Address(payload, 1));
            break;
        case Pm4Op::MemToMem:
            MemoryToMemory(payload);
            break;
        case Pm4Op::RegReadModifyWrite: {
            uint32_t reg = payload[0] & kPm4RegMask;
            // payload[1] masks the bits that stay, then payload[2] is added or merged in. With
            // 0xF0 kept and an operand of 0x10, merging gives 0xF0 and adding gives 0x100.
            uint32_t kept = ReadRegister(reg) & payload[1];
            WriteRegister(reg, payload[0] & kPm4RegModifyAdd ? kept + payload[2] : kept | payload[2]);
            break;
        }
        case Pm4Op::WaitMem:
            // Has to precede Compare, which notes a read of the same word; that read is meant to
            // come after the wait.
            machine.hazards.WaitForValue(Address(payload, 1));
            // The value is looked at once and not polled: a value that isn't there by now is a
            // fault instead of a hang.
            if (!Compare(payload)) {
                throw Fault("waits for a value at 0x%llx that nothing writes", Number(Address(payload, 1)));
            }
            break;
        case Pm4Op::CondWrite:
            // The comparison reads memory in either case, but the write is noted only if it takes
            // place.
            if (Compare(payload)) *Written(Address(payload, 5)) = payload[7];
            break;
        case Pm4Op::CondExec:
            // Both tests must hold: the first word isn't zero and the second is below the
            // reference. With a reference of 6, a second word of 5 passes and 6 doesn't. If the
            // first word is zero, the second isn't read at all, and no access to it is noted.
            condition = *Read(Address(payload, 0)) != 0 && *Read(Address(payload, 2)) < payload[4];
            // Set whichever way the condition went, as the words have to be counted off in both
            // cases.
            conditionalWords = payload[5];
            break;
        case Pm4Op::GlobalCounters:
            CountGlobally(payload);
            break;
        default:
            break;  // steers what isn't modelled
    }
}

// Selections without a count mean one value.
void Processor::StoreRegister(uint32_t selection, uint64_t address) {
    uint32_t reg = selection & kPm4RegMask;
    uint32_t count = selection >> kPm4RegToMemCountShift & 0xFFF;
    // The form with 64 bits takes one pair of registers, `reg` and the one behind it, and ignores
    // the count.
    if (selection & kPm4RegToMem64) {
        uint32_t* target = Written(address, 2);
        uint64_t value = AddressIn(reg);
        // Adding both halves as one number carries between them: 0xFFFFFFFF in memory plus 1
        // becomes the words 0 and 1.
        Store64(target, selection & kPm4RegToMemAdd ? Load64(target) + value : value);
        return;
    }
    count = std::max(count, 1u);
    uint32_t* target = Written(address, count);
    for (uint32_t i = 0; i < count; ++i) {
        uint32_t value = ReadRegister(reg + i);
        // Here each word is a sum of its own that wraps at 32 bits, and nothing carries into the
        // next.
        target[i] = selection & kPm4RegToMemAdd ? target[i] + value : value;
    }
}

// The count has 11 bits here, against 12 in StoreRegister, and zero again stands for one. The
// whole range is looked up before the first register changes, so a fault in it leaves the
// registers as they were.
void Processor::LoadRegisters(uint32_t selection, uint64_t address) {
    uint32_t count = std::max(selection >> kPm4MemToRegCountShift & 0x7FF, 1u);
    const uint32_t* source = Read(address, count);
    for (uint32_t i = 0; i < count; ++i) WriteRegister((selection & kPm4RegMask) + i, source[i]);
}

// Adds up the sources and stores the sum. Word 0 has the flags, words 1 and 2 the target, and each
// further pair is the address of a source, so a payload of 9 words has three. The waits come
// before the first read, since they are there to order the reads behind earlier work.
void Processor::MemoryToMemory(std::span<const uint32_t> payload) {
    if (payload[0] & kPm4MemToMemWaitForWrites) machine.hazards.WaitForWrites();
    if (payload[0] & kPm4MemToMemWaitForEvents) machine.hazards.WaitForEvents();
    uint32_t words = payload[0] & kPm4MemToMem64 ? 2 : 1;
    uint64_t sum = 0;
    for (std::size_t source = 3; source < payload.size(); source += 2) {
        const uint32_t* memory = Read(Address(payload, source), words);
        uint64_t value = words == 2 ? Load64(memory) : *memory;
        constexpr std::size_t kThird = 7;
        // The sources start at words 3, 5 and 7, so 7 is the third. Negating wraps at 64 bits, and
        // the sum wraps back: 5 + 1 - 2 gives 4, also when just the low word is stored.
        sum += source == kThird && (payload[0] & kPm4MemToMemSubtractThird) ? -value : value;
    }
    // Taken after the last source has been read, so the target may be one of the sources, as it is
    // when a packet accumulates.
    uint32_t* target = Written(Address(payload, 1), words);
    if (words == 2) {
        Store64(target, sum);
    } else {
        *target = sum;
    }
}

// Serves WaitMem and CondWrite, whose payloads begin alike: function, address in two words,
// reference, mask. The mask applies to memory but not to the reference: with a mask of 0xF, a
// reference of 0x1F is never equal. The comparison is unsigned.
bool Processor::Compare(std::span<const uint32_t> payload) {
    // Tested before the read, as words 1 and 2 are an address only if this bit is set.
    if (!(payload[0] & kPm4CompareMemory))
        throw Fault("compare 0x%x of something else than memory", payload[0]);
    uint32_t value = *Read(Address(payload, 1)) & payload[4];
    uint32_t reference = payload[3];
    switch (Pm4Compare(payload[0] & 7)) {
        case Pm4Compare::Equal:
            return value == reference;
        case Pm4Compare::NotEqual:
            return value != reference;
        case Pm4Compare::GreaterOrEqual:
            return value >= reference;
    }
    throw Fault("compare 0x%x isn't known", payload[0]);
}

// Word 0 is the command. The base commands just remember where a block lies, so they have to come
// before the dumps that write there. For statistics, word 1 is a mask of parts; for performance
// counters, registers follow.
void Processor::CountGlobally(std::span<const uint32_t> payload) {
    Counters& counters = TheGpu().counters;
    // Returns nothing: it is called for the fault it throws.
    auto isPerfCounter = [&](uint32_t reg) {
        if (counters.IsPerfCounter(reg)) return;
        throw Fault("0x%x is no performance counter", reg);
    };
    // Each bit of the mask stands for a few statistics.
    struct Part {
        // `end` is one past the last, so a mask of 0b101 selects the statistics 0 to 8 and 10.
        // Bits beyond the parts are ignored.
        uint32_t first, end;
    };
    constexpr Part kParts[] = {{0, 9}, {9, 10}, {10, 11}};
    auto forStatistics = [&](auto action) {
        for (uint32_t part = 0; part < std::size(kParts); ++part) {
            if (!(payload[1] >> part & 1)) continue;
            for (uint32_t i = kParts[part].first; i < kParts[part].end; ++i) action(i);
        }
    };

    switch (Pm4CounterCommand(payload[0])) {
        case Pm4CounterCommand::PerfCounterBase:
            perfCounterBlock = Address(payload, 1);
            break;
        case Pm4CounterCommand::StatisticsBase:
            statisticsBlock = Address(payload, 1);
            break;
        case Pm4CounterCommand::ContinuePerf:
            for (uint32_t reg : payload.subspan(1)) {
                isPerfCounter(reg);
                counters.Restart(reg);
            }
            break;
        case Pm4CounterCommand::DumpPerf: {
            isPerfCounter(payload[1]);
            // The pair gives the entry: pair 2 starts at byte 64 of the block, and its value lies
            // at byte 72.
            uint64_t entry = perfCounterBlock + PerfPairOf(payload[1]) * kCounterEntry;
            Store64(Written(entry + kCounterValue, 2), counters.Counted(payload[1]));
            break;
        }
        case Pm4CounterCommand::ContinueStatistics:
            // Counting never stops; this remembers where it stood, and a dump writes the
            // difference. A dump leaves the start alone, so a second one counts from the same
            // point.
            forStatistics([&](uint32_t i) { statisticsStart[i] = machine.counts.statistics[i]; });
            break;
        case Pm4CounterCommand::DumpStatistics:
            forStatistics([&](uint32_t i) {
                Store64(Written(statisticsBlock + i * kCounterEntry + kCounterValue, 2),
                        machine.counts.statistics[i] - statisticsStart[i]);
            });
            break;
        default:
            throw Fault("counter command %u isn't known", payload[0]);
    }
}

// Carries out the event in the low byte of word 0, then the write that may come with it: an
// address in words 1 and 2, and a value in word 3. Cases that end early use `break`, so that this
// write still takes place.
void Processor::Event(std::span<const uint32_t> payload) {
    using gpu::Hazards;
    auto event = Pm4Event(payload[0] & 0xFF);
    machine.hazards.Begin(NameOf(event));
    switch (event) {
        case Pm4Event::SampleCount: {
            constexpr uint32_t kStore = 2;
            if (!(ReadRegister(PelkReg::SampleCountControl) & kStore)) break;
            Store64(Written(AddressIn(PelkReg::SampleCountAddress), 2, gpu::Path::Event),
                    machine.counts.samplesPassed);
            break;
        }
        case Pm4Event::StreamOutCounters: {
            // Four streams have two counters of 64 bits each; without a geometry shader only the first
            // counts.
            constexpr uint32_t kWords = 16;
            uint32_t* counters =
                Written(AddressIn(PelkReg::StreamOutCountersAddress), kWords, gpu::Path::Event);
            // The unused streams have to read as zero, so all 16 words are cleared before the
            // first two pairs are filled in.
            std::fill_n(counters, kWords, 0);
            Store64(counters, machine.counts.streamOutWritten);
            Store64(counters + 2, machine.counts.streamOutGenerated);
            break;
        }
        case Pm4Event::VisibilityPassBegin:
            // A new pass forgets the draws and the size of the last one, but the override isn't
            // part of a pass and stays.
            visibility = {.inPass = true, .overridden = visibility.overridden};
            break;
        case Pm4Event::VisibilityPassEnd:
            EndVisibilityPass();
            break;
        case Pm4Event::Resolve:
            RunEngine([&] { gpu::Resolve(machine); });
            break;
        case Pm4Event::LrzClear:
            RunEngine([&] { gpu::ClearLowResDepth(machine); });
            break;
        case Pm4Event::CacheFlush:
            machine.hazards.Flush(Hazards::General);
            break;
        case Pm4Event::DepthCacheInvalidate:
            machine.hazards.Invalidate(Hazards::Depth);
            break;
        case Pm4Event::ColorCacheInvalidate:
            machine.hazards.Invalidate(Hazards::Color);
            break;
        case Pm4Event::DepthCacheFlush:
            machine.hazards.Flush(Hazards::Depth);
            break;
        case Pm4Event::ColorCacheFlush:
            machine.hazards.Flush(Hazards::Color);
            break;
        case Pm4Event::LrzFlush:
            // One event does both for LRZ, where colour and depth have an event for each.
            machine.hazards.Flush(Hazards::Lrz);
            machine.hazards.Invalidate(Hazards::Lrz);
            break;
        case Pm4Event::Timestamp:
        case Pm4Event::Dummy:
            break;
        default: {
            // An event below the first of these wraps around to a huge number, so the single
            // comparison that follows rejects events on both sides of the range.
            uint32_t buffer = uint32_t(event) - uint32_t(Pm4Event::StreamOutSize0);
            if (buffer >= gpu::kStreamOutBuffers) throw Fault("event %u isn't known", uint32_t(event));
            if (ReadRegister(gpu::reg::kStreamOutOverride) & 1) break;  // this pass writes no feedback
            uint32_t offset = buffer * gpu::reg::kStreamOutStride;
            *Written(AddressIn(gpu::reg::kStreamOutFilledSizeAddress + offset), 1, gpu::Path::Event) =
                ReadRegister(gpu::reg::kStreamOutOffset + offset);
        }
    }

    if (payload.size() == 1) return;
    // Ticks take two words, and word 3 goes unused; a plain value takes one.
    if (payload[0] & kPm4EventWriteTicks) {
        Store64(Written(Address(payload, 1), 2, gpu::Path::Event), Ticks());
    } else {
        *Written(Address(payload, 1), 1, gpu::Path::Event) = payload[3];
    }
    // Reached only by a timestamp that has an address to write to, and told to the hazards after
    // the write itself was noted.
    if (event == Pm4Event::Timestamp) machine.hazards.StoreWhenDone(Address(payload, 1));
}

}  // namespace pvn
