#include "ulx/transfer/ulxbltorder.h"

#include <algorithm>
#include <span>

bool UlxBltOrder::IsUsed(const UlxGfxMem* memory, bool written) const {
    return memory && std::ranges::any_of(std::span(uses, count), [&](const Use& use) {
               return use.memory == memory && use.written == written;
           });
}

void UlxBltOrder::Note(const UlxGfxMem* memory, bool written) {
    if (memory && !IsUsed(memory, written)) uses[count++] = {memory, written};
}

bool UlxBltOrder::Add(const Place& place, const UlxGfxMem* source, const Targets& targets) {
    constexpr u32 kMostOfBlit = 3;
    if (place != last) count = 0;
    const bool waits = IsUsed(source, true) || IsUsed(targets.first, false) ||
                       IsUsed(targets.second, false) || count + kMostOfBlit > kMost;
    if (waits) count = 0;
    Note(source, false);
    Note(targets.first, true);
    Note(targets.second, true);
    return waits;
}
