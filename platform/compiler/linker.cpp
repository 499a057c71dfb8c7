/*
 * Links a program in three steps that share the program, the limits, the result and the log.
 * StageLinker checks the set of shaders as a whole, then UniformLinker and VaryingLinker run, each
 * only if the step before it succeeded.
 */
#include "platform/compiler/linker.h"

#include "platform/compiler/linkstep.h"

namespace tosc {
namespace {

// Checks that the stages make a program.
class StageLinker : LinkStep {
public:
    using LinkStep::LinkStep;

    // Goes on after an error, so that one run can log several.
    bool Run() {
        std::vector<Shader>& shaders = program.shaders;
        // Brings shaders of the same stage next to each other, which the comparison with the
        // previous one below relies on.
        std::sort(shaders.begin(), shaders.end(),
                  [](const Shader& a, const Shader& b) { return a.stage < b.stage; });
        if (shaders.empty()) Error("the program has no shader");
        for (size_t i = 0; i < shaders.size(); ++i) {
            log += shaders[i].linkErrors;
            failed |= !shaders[i].linkErrors.empty();
            if (i > 0 && shaders[i].stage == shaders[i - 1].stage)
                Error("the program has two shaders of one stage");
            if (i > 0 && shaders[i].version != shaders[0].version) {
                Error("the shaders are written in different versions of the language");
            }
        }
        if (const Shader* compute = Find(ToscStage::Compute)) {
            if (shaders.size() > 1) Error("a compute shader can't be linked with shaders of other stages");
            const uint32_t* size = compute->localSize;
            // Multiplies in 64 bits: 2048 * 2048 * 2048 is 2^33, which would wrap to 0 in 32.
            Check("invocations in a work group", uint64_t{size[0]} * size[1] * size[2],
                  limits.Get(kToscLimitComputeWorkGroupInvocations));
            Check("bytes of shared memory", compute->sharedMemorySize,
                  limits.Get(kToscLimitComputeSharedMemorySize));
        } else if (!program.request.separable) {
            if (!Find(ToscStage::Vertex)) Error("the program has no vertex shader");
            if (!Find(ToscStage::Fragment)) Error("the program has no fragment shader");
        }
        // Each ! makes a bool of a pointer, so they differ when exactly one of the two is there;
        // both or neither pass.
        if (!program.request.separable && !Find(ToscStage::TessControl) != !Find(ToscStage::TessEvaluation)) {
            Error("the program has only one of the two tessellation shaders");
        }
        return !failed;
    }
};

}  // namespace

bool LinkProgram(Program* program, const Limits& limits, LinkedProgram* linked, std::string* log) {
    return StageLinker(*program, limits, *linked, *log).Run() &&
           UniformLinker(*program, limits, *linked, *log).Run() &&
           VaryingLinker(*program, limits, *linked, *log).Run();
}

}  // namespace tosc
