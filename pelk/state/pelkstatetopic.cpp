#include "pelk/state/pelkstatetopic.h"

#include "pelk/context/pelkcontext.h"

PelkStateTopic::PelkStateTopic(PelkContext& context, PelkState& state)
    : context(context), state(state), api(context.api), settings(*context.settings) {}
