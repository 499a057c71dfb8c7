#pragma once

#include <bit>
#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

#include "kestrixisa.h"

namespace tosc {

// Consecutive registers.
struct Value {
    uint32_t reg = 0;
    uint32_t count = 0;

    Value Part(uint32_t first, uint32_t length) const { return {reg + first, length}; }
    Value operator[](uint32_t index) const { return Part(index, 1); }
};

// Collects the instructions of one shader and hands out its registers; none is ever used twice. Code that
// outgrows the GPU throws a std::exception.
//
//     Value length = code.Compute(KestrixOp::Sqrt, code.Dot(v, v));
class CodeBuilder {
public:
    KestrixCodeHeader header{.tag = kKestrixCodeTag, .registers = kKestrixHardwareRegisters};
    bool inSetup = false;  // where instructions go

    Value Allocate(uint32_t count);
    Value Constant(uint32_t word);
    Value Float(float value) { return Constant(std::bit_cast<uint32_t>(value)); }

    void Emit(const KestrixInstruction& instruction);

    // Operands of one component go with each component of the others.
    void ComputeInto(Value result, KestrixOp op, Value a, Value b = {}, Value c = {});
    Value Compute(KestrixOp op, Value a, Value b = {}, Value c = {});
    void Move(Value to, Value from) { ComputeInto(to, KestrixOp::Move, from); }
    Value Join(const std::vector<Value>& parts);
    Value Dot(Value a, Value b);

    // Labels are the module's ids, and may be placed after the jumps to them.
    void Place(uint32_t label) { labels[label] = main.size(); }
    void JumpTo(uint32_t label, KestrixInstruction jump = {KestrixOp::Jump});

    std::vector<uint32_t> Finish();

private:
    std::vector<KestrixInstruction> setup, main;
    std::unordered_map<uint32_t, Value> constants;
    std::unordered_map<uint32_t, uint32_t> labels;
    std::vector<uint32_t> jumps;
};

// The instructions of finished code as text, one a line. Empty when it is no such code.
std::string ListCode(const void* code, uint32_t size);

}  // namespace tosc
