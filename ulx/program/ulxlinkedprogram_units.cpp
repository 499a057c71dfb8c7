/*
 * Looks up a linked program's sampler and image descriptors by uniform location and assigns units
 * to them. Both bind methods find the first descriptor, clamp the count with the matching symbol
 * and hand over to BindUnits, which refuses or applies the whole call. Units that changed end up
 * as dirty bits in the context's API state.
 */
#include <algorithm>

#include "ulx/context/ulxrefusal.h"
#include "ulx/program/ulxlinkedprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxunorderedwrites.h"

// The texture and image units of a program's samplers and images.

namespace {

// Gives the elements of an array their units, and marks the units that are new to the program.
template <class Info, class Desc, u32 kUnits>
UlxStatus BindUnits(UlxContext* context, Info* info, Desc* first, std::span<const i32> units, u32 unitCount,
                    UlxBitField<kUnits>* dirtyUnits) {
    // All units are checked before the first write, so a refused call leaves the descriptors
    // untouched. The cast turns a negative unit into a huge one: -1 becomes 4294967295 and fails
    // the same test.
    for (i32 unit : units) {
        ULX_REFUSE_IF(u32(unit) >= unitCount, InvalidValue, "there is no unit %d", unit);
    }
    const UlxUnorderedWrites unordered;
    bool changed = false;
    Desc* end = info->descs + info->count;
    for (Desc* desc = first; desc != end && desc->name == first->name && !units.empty(); ++desc) {
        u32 unit = u32(units.front());
        units = units.subspan(1);
        // A unit that stays the same costs nothing: units 3, 3, 5 over descriptors holding 3, 4, 5
        // write the second alone and mark just unit 3.
        if (desc->unit == unit) continue;
        desc->unit = unit;
        dirtyUnits->SetBit(unit);
        changed = true;
    }
    if (!changed) return UlxStatus::Ok;
    info->UpdateUnits();
    context->sharedChanges.Note();
    return UlxStatus::Ok;
}

}  // namespace

UlxSamplerDesc* UlxLinkedProgram::FindSampler(i32 location) const {
    UlxSamplerDesc* end = tables->samplers.descs + tables->samplers.count;
    // The search needs descriptors sorted by location. It stops at the first one that isn't
    // smaller, hence the equality test: among 2, 5 and 9, a search for 6 lands on 9 and gives
    // null.
    UlxSamplerDesc* desc =
        std::lower_bound(tables->samplers.descs, end, location,
                         [](const UlxSamplerDesc& each, i32 wanted) { return each.location < wanted; });
    return desc != end && desc->location == location ? desc : nullptr;
}

bool UlxLinkedProgram::UsesTexelFetch(u32 unit) const {
    return std::ranges::any_of(
        std::span(tables->samplers.descs, tables->samplers.count),
        [&](const UlxSamplerDesc& each) { return each.texelFetch && each.unit == unit; });
}

UlxImageDesc* UlxLinkedProgram::FindImage(i32 location) const {
    const UlxImageSymbol* image = result->GetImageSymbolFromLocation(location);
    // The image descriptors run parallel to the result's image symbols, so a symbol's index is
    // also that of its descriptor.
    return image ? &tables->images.descs[image - result->symbols.images.entries] : nullptr;
}

UlxStatus UlxLinkedProgram::SamplerArrayBindTexUnits(UlxContext* context, i32 location, u32 count,
                                                     const i32* units) {
    UlxSamplerDesc* sampler = FindSampler(location);
    if (!sampler) return UlxStatus::Ok;
    count = ClampCount(count, *result->GetSamplerSymbolFromLocation(u32(location)));
    return BindUnits(context, &tables->samplers, sampler, {units, count}, kUlxTextureUnits,
                     &context->api.dirtyTextureUnits);
}

UlxStatus UlxLinkedProgram::ImageArrayBindImgUnits(UlxContext* context, i32 location, u32 count,
                                                   const i32* units) {
    UlxImageDesc* image = FindImage(location);
    if (!image) return UlxStatus::Ok;
    count = ClampCount(count, *result->GetImageSymbolFromLocation(location));
    return BindUnits(context, &tables->images, image, {units, count}, kUlxImageUnits,
                     &context->api.dirtyImageUnits);
}

bool UlxLinkedProgram::IsUniformArrayLocation(i32 location) const {
    const UlxSymbol* symbol = result->GetSamplerSymbolFromLocation(u32(location));
    if (!symbol) symbol = result->GetImageSymbolFromLocation(location);
    return symbol && symbol->arraySize != 0;
}
