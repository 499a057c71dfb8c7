#include "pelk/state/pelkstatetopic.h"

#include "pelk/context/pelkcontext.h"
#include "ulx/context/ulxactivequeries.h"
#include "ulx/program/ulxprogramresult.h"

PelkStateTopic::PelkStateTopic(PelkContext& context, PelkState& state)
    : context(context), state(state), api(context.api), settings(*context.settings) {}

bool PelkStateTopic::CountsSamples() const {
    return context.activeQueries->CountsSamples();
}

bool PelkStateTopic::FragmentShaderWritesMemory() const {
    const PelkHwFragmentShader* shader = Pipeline().FragmentShader();
    if (!shader) return false;
    return shader->UsesUavs() ||
           std::ranges::any_of(FragmentResult()->symbols.atomicCounters.buffers, [](const auto& buffer) {
               return buffer.stages.Has(UlxCompiledHwShaderType::Fragment);
           });
}
