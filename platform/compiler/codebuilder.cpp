/*
 * Gathers setup and main instructions in two lists that share one supply of registers, then packs
 * them behind a header. Constants are loaded in setup, however late they are asked for. A jump
 * keeps a label in its immediate until Finish replaces it with a position in main, so every label
 * has to be placed by then, and Finish comes last and only once.
 */
#include "platform/compiler/codebuilder.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <stdexcept>

namespace tosc {

Value CodeBuilder::Allocate(uint32_t count) {
    // Subtracting from the limit avoids the overflow that adding a large `count` to the registers
    // in use could cause.
    if (count >= kKestrixMaxRegisters - header.registers) throw std::length_error("registers");
    Value value{header.registers, count};
    header.registers += count;
    return value;
}

// Equal bit patterns share a register, whatever their type: 1.0f and the integer 0x3f800000 are
// one constant.
Value CodeBuilder::Constant(uint32_t word) {
    auto [entry, added] = constants.try_emplace(word);
    if (added) {
        entry->second = Allocate(1);
        setup.push_back({.op = KestrixOp::Immediate, .d = entry->second.reg, .immediate = word});
    }
    return entry->second;
}

void CodeBuilder::Emit(const KestrixInstruction& instruction) {
    // The 2 keeps room for the End that Finish adds to each list.
    if (setup.size() + main.size() + 2 >= kKestrixMaxInstructions) throw std::length_error("instructions");
    (inSetup ? setup : main).push_back(instruction);
}

void CodeBuilder::ComputeInto(Value result, KestrixOp op, Value a, Value b, Value c) {
    // One bit for each operand that has no further components to step through. A vector of four
    // with a scalar gives 6: bit 1 for b, and bit 2 for the absent c.
    auto mode = uint16_t((a.count <= 1) | (b.count <= 1) << 1 | (c.count <= 1) << 2);
    Emit({op, mode, result.count, result.reg, a.reg, b.reg, c.reg});
}

Value CodeBuilder::Compute(KestrixOp op, Value a, Value b, Value c) {
    Value result = Allocate(std::max({a.count, b.count, c.count}));
    ComputeInto(result, op, a, b, c);
    return result;
}

Value CodeBuilder::Join(const std::vector<Value>& parts) {
    // Parts that lie one after the other move as one, or not at all.
    std::vector<Value> runs;
    uint32_t count = 0;
    for (const Value& part : parts) {
        // Registers 4, 5 and 9 give the runs {4, 2} and {9, 1}. A single run is returned as it
        // stands, so the result then shares registers with its parts.
        if (runs.empty() || runs.back().reg + runs.back().count != part.reg) runs.push_back({part.reg, 0});
        runs.back().count += part.count;
        count += part.count;
    }
    if (runs.size() == 1) return runs[0];
    Value result = Allocate(count);
    count = 0;
    for (const Value& run : runs) {
        Move(result.Part(count, run.count), run);
        count += run.count;
    }
    return result;
}

Value CodeBuilder::Dot(Value a, Value b) {
    Value result = Allocate(1);
    Emit({KestrixOp::Dot, 0, a.count, result.reg, a.reg, b.reg});
    return result;
}

// Jumps are noted by their position in main, so this must not be called while inSetup is true.
void CodeBuilder::JumpTo(uint32_t label, KestrixInstruction jump) {
    jumps.push_back(main.size());
    jump.immediate = label;
    Emit(jump);
}

std::vector<uint32_t> CodeBuilder::Finish() {
    // at() throws for a label that was never placed.
    for (uint32_t jump : jumps) main.at(jump).immediate = labels.at(main[jump].immediate);
    setup.push_back({KestrixOp::End});
    main.push_back({KestrixOp::End});
    header.setupLength = setup.size();
    header.mainLength = main.size();

    std::vector<uint32_t> words;
    auto append = [&](const auto& record) {
        words.resize(words.size() + sizeof record / sizeof(uint32_t));
        std::memcpy(reinterpret_cast<char*>(words.data() + words.size()) - sizeof record, &record,
                    sizeof record);
    };
    append(header);
    std::ranges::for_each(setup, append);
    std::ranges::for_each(main, append);
    // The driver may put a debugger's mark in front of the code, which pushes two words out at its end.
    words.resize(words.size() + 2);
    return words;
}

std::string ListCode(const void* code, uint32_t size) {
    constexpr const char* kNames[] = {
#define KESTRIX_OP(name) #name,
        KESTRIX_ARITHMETIC_LIST(KESTRIX_OP) KESTRIX_OTHER_LIST(KESTRIX_OP)
#undef KESTRIX_OP
    };
    KestrixCodeHeader header;
    if (size < sizeof header) return "";
    std::memcpy(&header, code, sizeof header);
    // Added in 64 bits, as two large lengths could wrap around in 32.
    uint64_t length = uint64_t(header.setupLength) + header.mainLength;
    if (header.tag != kKestrixCodeTag || length > (size - sizeof header) / sizeof(KestrixInstruction))
        return "";

    std::string text = "setup:\n";
    for (uint32_t i = 0; i < length; ++i) {
        KestrixInstruction in;
        std::memcpy(&in, static_cast<const char*>(code) + sizeof header + i * sizeof in, sizeof in);
        if (in.op >= KestrixOp::Count) return "";
        if (i == header.setupLength) text += "main:\n";
        char line[128];
        // Numbering starts again at main, so that a jump's immediate matches the number of the
        // line it leads to.
        std::snprintf(line, sizeof line, "%5u  %-14s x%u mode %u  r%u, r%u, r%u, r%u, 0x%x\n",
                      i < header.setupLength ? i : i - header.setupLength, kNames[uint32_t(in.op)], in.count,
                      in.mode, in.d, in.a, in.b, in.c, in.immediate);
        text += line;
    }
    return text;
}

}  // namespace tosc
