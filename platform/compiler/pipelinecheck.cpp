/*
 * Compares the symbol records of neighbouring shader stages that were linked apart. CheckPipeline
 * first sorts the shaders of the programs by stage, then walks through the stages and hands each
 * pair from different programs to CheckInterface. That looks for a partner for every input and
 * output, and checks the room for varyings before a fragment shader. Misfits are added to the log
 * as text and the walk goes on, so one call can report several.
 */
#include "platform/compiler/pipelinecheck.h"

#include <string_view>

#include "platform/compiler/linker.h"

namespace tosc {
namespace {

struct Stage {
    const TOSC_METADATA_HWSHADER* shader = nullptr;
    const TOSC_LINKPROGRAM_RESULT* program = nullptr;
};

constexpr ToscSymbolList kInputLists[] = {kToscListInputs, kToscListPatchInputs, kToscListBlockInputs};

// The table of the last stage's outputs needs one more entry for a fragment shader that reads the point
// coordinate.
bool HasRoomForPointCoord(const VOSK_METADATA_HWSHADER& last) {
    // With 10 varyings, one clip slot and a written point size, 10 + 1 + 1 + 2 = 14 entries must
    // not exceed kMaxVaryingVectors.
    auto fits = [](uint32_t varyings, const auto& stage) {
        uint32_t pointSize = !!(stage.outputFlags & kVoskWritesPointSize);
        return varyings + stage.clip.slotCount + pointSize + 2 <= kMaxVaryingVectors;
    };
    if (last.stage == ToscStage::Geometry) return fits(last.geometry.streams->outputCount, last.geometry);
    if (last.stage == ToscStage::TessEvaluation)
        return fits(last.tessEvaluation.outputCount, last.tessEvaluation);
    return last.stage != ToscStage::Vertex || fits(last.vertex.outputCount, last.vertex);
}

// What goes with an input or output at the other side: one with a location goes only with that location.
const TOSC_GLSL_SYMBOL* FindPartner(std::span<const TOSC_GLSL_SYMBOL> others,
                                    const TOSC_GLSL_SYMBOL& symbol) {
    // An input at location 2 and an output of the same name without one (-1) are compared by
    // location and don't match.
    for (const TOSC_GLSL_SYMBOL& other : others) {
        bool byLocation = symbol.location >= 0 || other.location >= 0;
        bool same = byLocation ? symbol.location == other.location
                               : std::string_view(symbol.name) == std::string_view(other.name);
        if (same) return &other;
    }
    return nullptr;
}

bool CheckInterface(const TOSC_METADATA_HWSHADER& writer, const TOSC_METADATA_HWSHADER& reader,
                    std::string* log) {
    bool fits = true;
    auto complain = [&](const TOSC_GLSL_SYMBOL& symbol, const char* what) {
        *log += std::string("ERROR: '") + symbol.name + what;
        fits = false;
    };
    if (reader.hardware->stage == ToscStage::Fragment &&
        reader.hardware->fragment.inputFlags & kVoskFragmentReadsPointCoord &&
        !HasRoomForPointCoord(*writer.hardware)) {
        *log += "ERROR: too many outputs before a fragment shader that reads 'gl_PointCoord'\n";
        fits = false;
    }
    for (ToscSymbolList list : kInputLists) {
        auto inputs = SymbolsOf(reader, list);
        // Each output list has the same distance from its input list as kToscListOutputs from
        // kToscListInputs, so the enumeration must keep both groups in the same order.
        auto outputs = SymbolsOf(writer, list + (kToscListOutputs - kToscListInputs));
        for (const TOSC_GLSL_SYMBOL& input : inputs) {
            const TOSC_GLSL_SYMBOL* output = FindPartner(outputs, input);
            if (!output) {
                complain(input, "' is declared but the stage before doesn't write it\n");
            } else if (output->declaration != input.declaration) {
                complain(input, "' is declared differently in the stage that writes it\n");
            }
        }
        // The loop above can't see outputs that no input takes; they make the check fail too.
        for (const TOSC_GLSL_SYMBOL& output : outputs) {
            if (!FindPartner(inputs, output)) {
                complain(output, "' is written but the next stage doesn't declare it\n");
            }
        }
    }
    return fits;
}

}  // namespace

bool CheckPipeline(std::span<const TOSC_LINKPROGRAM_RESULT* const> programs, std::string* log) {
    Stage stages[kToscStageCount];
    for (const TOSC_LINKPROGRAM_RESULT* program : programs) {
        for (uint32_t i = 0; i < program->hwShaderCount; ++i) {
            const TOSC_METADATA_HWSHADER* shader = program->hwShaders[i];
            // A binning variant has the stage number of its full shader and could take its place,
            // though it lists only inputs.
            if (shader->hardware->variant & kVoskBinningVariant) continue;
            stages[static_cast<uint32_t>(shader->hardware->stage)] = {shader, program};
        }
    }
    bool fits = true;
    const Stage* previous = nullptr;
    for (const Stage& stage : stages) {
        if (!stage.shader) continue;
        // With the vertex and geometry shaders from one program and the fragment shader from
        // another, only the last two are compared.
        if (previous && previous->program != stage.program) {
            fits &= CheckInterface(*previous->shader, *stage.shader, log);
        }
        previous = &stage;
    }
    return fits;
}

}  // namespace tosc
