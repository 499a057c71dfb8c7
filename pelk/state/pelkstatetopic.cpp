/*
 * Ties each topic to its context's API state and settings, and answers questions about samples
 * from the active queries and the render targets.
 */
#include "pelk/state/pelkstatetopic.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/state/pelkstate.h"
#include "ulx/context/ulxactivequeries.h"

PelkStateTopic::PelkStateTopic(PelkContext& context, PelkState& state)
    : context(context), state(state), api(context.api), settings(*context.settings) {}

bool PelkStateTopic::CountsSamples() const {
    return context.activeQueries->CountsSamples();
}

u32 PelkStateTopic::GlSamples() const {
    return state.targets.samples;
}
