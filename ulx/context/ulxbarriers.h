#pragma once

class UlxContext;

// What is about to use memory behind a barrier.
enum class UlxBarrierUser { Transfer, Draw, Dispatch };

// The order between commands that use the same memory.
namespace UlxBarriers {

// Turns the bits that glMemoryBarrier has left in UlxApiState::pendingBarriers into commands, and clears
// them.
void ProcessBarriers(UlxContext* context, UlxBarrierUser user);

}  // namespace UlxBarriers
