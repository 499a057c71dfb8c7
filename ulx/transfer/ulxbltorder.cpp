/*
 * Keeps a small table of the images used since the last wait; Add checks a blit against it,
 * empties it on a wait or a new place, and then notes the blit's own images.
 */
#include "ulx/transfer/ulxbltorder.h"

#include <algorithm>
#include <span>

bool UlxBltOrder::IsUsed(const Image& image, u32 how) const {
    return image.memory && std::ranges::any_of(std::span(uses, count), [&](const Use& use) {
               return image.MayOverlap(use.image) && (use.how & how);
           });
}

bool UlxBltOrder::IsInOrder(const Target& target) const {
    // For a K2D target this leaves kWrittenByOthers (6 & ~2 = 4), so earlier K2D writes pass.
    // Unknown writers clash with every earlier use.
    const u32 others = target.writers == kWritten ? kWritten : kWritten & ~target.writers;
    return !IsUsed(target.image, kRead | others);
}

void UlxBltOrder::Note(const Image& image, u32 how) {
    if (!image.memory) return;
    Use* use = std::ranges::find(uses, uses + count, image, &Use::image);
    if (use == uses + count) uses[count++] = {image};
    use->how |= how;
}

bool UlxBltOrder::Add(const Place& place, const Image& source, const Target& first, const Target& second) {
    constexpr u32 kMostOfBlit = 3;
    if (place != last) count = 0;
    // A blit notes up to 3 images, so with 14 of 16 entries taken it waits, which keeps Note
    // within the array.
    const bool waits =
        IsUsed(source, kWritten) || !IsInOrder(first) || !IsInOrder(second) || count + kMostOfBlit > kMost;
    if (waits) count = 0;
    Note(source, kRead);
    Note(first.image, first.writers);
    Note(second.image, second.writers);
    return waits;
}
