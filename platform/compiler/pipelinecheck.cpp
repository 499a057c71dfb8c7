#include "platform/compiler/pipelinecheck.h"

#include <string_view>

namespace tosc {
namespace {

struct Stage {
    const TOSC_METADATA_HWSHADER* shader = nullptr;
    const TOSC_LINKPROGRAM_RESULT* program = nullptr;
};

constexpr ToscSymbolList kInputLists[] = {kToscListInputs, kToscListPatchInputs, kToscListBlockInputs};

const TOSC_GLSL_SYMBOL* FindOutput(const TOSC_METADATA_HWSHADER& producer, ToscSymbolList inputs,
                                   const TOSC_GLSL_SYMBOL& input) {
    uint32_t outputs = inputs + (kToscListOutputs - kToscListInputs);
    for (uint32_t i = 0; i < producer.symbolCounts[outputs]; ++i) {
        const TOSC_GLSL_SYMBOL& output = producer.symbols[outputs][i];
        bool byLocation = input.location >= 0 && output.location >= 0;
        bool same = byLocation ? input.location == output.location
                               : std::string_view(input.name) == std::string_view(output.name);
        if (same) return &output;
    }
    return nullptr;
}

}  // namespace

bool CheckPipeline(std::span<const TOSC_LINKPROGRAM_RESULT* const> programs, std::string* log) {
    Stage stages[kToscStageCount];
    for (const TOSC_LINKPROGRAM_RESULT* program : programs) {
        for (uint32_t i = 0; i < program->hwShaderCount; ++i) {
            const TOSC_METADATA_HWSHADER* shader = program->hwShaders[i];
            if (shader->hardware->variant & kVoskBinningVariant) continue;
            stages[static_cast<uint32_t>(shader->hardware->stage)] = {shader, program};
        }
    }
    bool fits = true;
    const Stage* previous = nullptr;
    for (const Stage& stage : stages) {
        if (!stage.shader) continue;
        if (previous && previous->program != stage.program) {
            for (ToscSymbolList list : kInputLists) {
                for (uint32_t i = 0; i < stage.shader->symbolCounts[list]; ++i) {
                    const TOSC_GLSL_SYMBOL& input = stage.shader->symbols[list][i];
                    const TOSC_GLSL_SYMBOL* output = FindOutput(*previous->shader, list, input);
                    if (output && output->declaration == input.declaration) continue;
                    *log += std::string("ERROR: '") + input.name +
                            (output ? "' is declared differently in the stage that writes it\n"
                                    : "' is read but no stage writes it\n");
                    fits = false;
                }
            }
        }
        previous = &stage;
    }
    return fits;
}

}  // namespace tosc
