/*
 * Sorts the instructions of a SPIR-V module into kinds by opcode range and returns the counts as
 * two lines of comma-separated text, names above values. An instruction that fits no kind is left
 * out of the total too. The register count comes from the caller.
 */
#include "platform/compiler/codestatistics.h"

#include <algorithm>
#include <iterator>

#include "platform/compiler/shader.h"
#include "platform/compiler/spirvmodule.h"

namespace tosc {
namespace {

// Both ends of the range are included. The texture opcodes also lie within the range of alu_rpt,
// so their row has to come first.
struct Kind {
    const char* name;
    spv::Op first, last;
};

// The first row that holds an instruction counts it.
constexpr Kind kKinds[] = {
    {"texld_rpt", spv::OpSampledImage, spv::OpImageQuerySamples},
    {"alu_rpt", spv::OpVectorExtractDynamic, spv::OpFwidthCoarse},
    {"flow", spv::OpPhi, spv::OpUnreachable},
    {"sync", spv::OpControlBarrier, spv::OpMemoryBarrier},
    {"memory.ldg_rpt", spv::OpLoad, spv::OpLoad},
    {"memory.stg_rpt", spv::OpStore, spv::OpStore},
};

}  // namespace

std::string CodeStatistics(const std::vector<uint32_t>& code, uint32_t registers) {
    uint32_t counts[std::size(kKinds)] = {};
    uint32_t all = 0;
    for (const SpirvInstruction& instruction : SplitSpirv(code)) {
        const Kind* kind = std::ranges::find_if(kKinds, [&](const Kind& row) {
            return instruction.op >= row.first && instruction.op <= row.last;
        });
        if (kind != std::end(kKinds)) {
            counts[kind - kKinds]++;
            all++;
        }
    }
    std::string names = "all_rpt", values = std::to_string(all);
    // Names and values grow in the same loop, which keeps the columns aligned.
    for (size_t i = 0; i < std::size(kKinds); ++i) {
        names += std::string(",") + kKinds[i].name;
        values += "," + std::to_string(counts[i]);
    }
    // A partly used vector counts as a whole one.
    uint32_t vectors = DivideRoundUp(registers, kVectorComponents);
    return names + ",reg_footprint,half_reg_footprint\n" + values + "," + std::to_string(vectors) + ",0\n";
}

}  // namespace tosc
