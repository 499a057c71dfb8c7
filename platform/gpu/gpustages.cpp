/*
 * Answers a shader's reads from its input primitive. A byte offset becomes a varying component,
 * which is then looked up in the vertices of the primitive at hand. Generic varyings divide
 * straight into components, while built-ins are located through registers of the stage before,
 * read anew at each call.
 */
#include "platform/gpu/gpustages.h"

namespace gpu {

// The varying component that holds a part of KestrixVertexBuiltIns; one beyond the last if none does.
uint32_t PrimitiveInputs::BuiltInComponent(uint32_t byte) const {
    using Values = KestrixVertexBuiltIns;
    auto wordsFrom = [&](size_t first) { return uint32_t((byte - first) / sizeof(Word)); };
    uint32_t locations = machine.Read(from.systemOutputs);
    if (byte < offsetof(Values, pointSize)) return Bits(locations, 0, 8) + wordsFrom(0);
    if (byte < offsetof(Values, clipDistances))
        return Bits(locations, 8, 8) + wordsFrom(offsetof(Values, pointSize));

    uint32_t distance = wordsFrom(offsetof(Values, clipDistances));
    if (byte >= offsetof(Values, cullDistances)) {
        // Cull distances follow the enabled clip distances without a gap: with three clip
        // distances on, the first cull distance is number 3, the fourth component of the first
        // location.
        distance = std::popcount(Bits(machine.Read(from.clipCullMasks), 0, kDistances)) +
                   wordsFrom(offsetof(Values, cullDistances));
    }
    if (distance >= kDistances) return kVaryingComponents;
    return Bits(machine.Read(from.clipCullLocations), 8 + distance / 4 * 8, 8) + distance % 4;
}

// Null beyond the primitive's vertices, and for what the stage before doesn't write.
const Word* PrimitiveInputs::Input(uint32_t vertex, uint32_t byte) const {
    uint32_t component =
        byte < kKestrixVertexBuiltIns ? byte / sizeof(Word) : BuiltInComponent(byte - kKestrixVertexBuiltIns);
    return vertex < primitive.vertices.size() && component < kVaryingComponents
               ? &primitive.vertices[vertex][component]
               : nullptr;
}

uint32_t PrimitiveInputs::PrimitiveId() const {
    if (!passesId || !Bits(machine.Read(reg::kPrimitiveControl), 9))
        throw Fault("a shader asks for the primitive's id, but the stage before doesn't get it");
    return primitive.id;
}

}  // namespace gpu
