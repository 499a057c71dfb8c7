#include "platform/compiler/codestatistics.h"

#include <glslang/SPIRV/spirv.hpp>

#include <algorithm>
#include <iterator>

namespace tosc {
namespace {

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

constexpr size_t kHeaderWords = 5;

}  // namespace

std::string CodeStatistics(const std::vector<uint32_t>& code, uint32_t registers) {
    uint32_t counts[std::size(kKinds)] = {};
    uint32_t all = 0;
    for (size_t at = kHeaderWords; at < code.size();) {
        uint32_t length = code[at] >> spv::WordCountShift;
        if (length == 0) break;  // not a module
        uint32_t operation = code[at] & spv::OpCodeMask;
        const Kind* kind = std::find_if(std::begin(kKinds), std::end(kKinds), [operation](const Kind& row) {
            return operation >= row.first && operation <= row.last;
        });
        if (kind != std::end(kKinds)) {
            counts[kind - kKinds]++;
            all++;
        }
        at += length;
    }
    std::string names = "all_rpt", values = std::to_string(all);
    for (size_t i = 0; i < std::size(kKinds); ++i) {
        names += std::string(",") + kKinds[i].name;
        values += "," + std::to_string(counts[i]);
    }
    uint32_t vectors = (registers + 3) / 4;
    return names + ",reg_footprint,half_reg_footprint\n" + values + "," + std::to_string(vectors) + ",0\n";
}

}  // namespace tosc
