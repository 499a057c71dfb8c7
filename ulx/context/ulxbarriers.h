#pragma once

class UlxContext;
class UlxLinkedProgram;

// What is about to use memory behind a barrier.
enum class UlxBarrierUser { Draw, Dispatch };

// The order between commands that use the same memory.
namespace UlxBarriers {

// Turns the bits that glMemoryBarrier has left in UlxApiState::pendingBarriers into commands, and clears
// them. There have to be some.
void ProcessBarriers(UlxContext* context, UlxBarrierUser user);
// An earlier barrier may have gone to another stream or bucket than the draw or dispatch at hand, which then
// needs a new bucket.
void StayBehindBarriers(UlxContext* context, bool isCompute);

// Whether the program's shaders may write memory: images, storage buffers or atomic counters.
bool MayStore(const UlxLinkedProgram* program);

// Without a barrier, a dispatch still has to wait for the draws that read what it stores to. Must come before
// its own references.
void AwaitReadersOfStorage(UlxContext* context);

}  // namespace UlxBarriers
