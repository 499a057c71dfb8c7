#include "ulx/transfer/ulxbltorder.h"

#include <algorithm>
#include <span>

bool UlxBltOrder::IsUsed(const Image& image, bool written) const {
    return image.memory && std::ranges::any_of(std::span(uses, count), [&](const Use& use) {
               return image.MayOverlap(use.image) && use.written == written;
           });
}

void UlxBltOrder::Note(const Image& image, bool written) {
    const std::span noted(uses, count);
    const Use use = {image, written};
    if (image.memory && std::ranges::find(noted, use) == noted.end()) uses[count++] = use;
}

bool UlxBltOrder::Add(const Place& place, const Image& source, const Targets& targets) {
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
