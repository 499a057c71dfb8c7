/*
 * Counts the vectors and components of types from their order in ToscType, and works out where a
 * member's vectors lie among the varyings.
 */
#include "platform/compiler/shader.h"

namespace tosc {

uint32_t VectorCount(ToscType type) {
    // The matrix 5 places after Mat2 has 5 / 3 + 2 = 3 columns, and ComponentCount gives each 5 %
    // 3 + 2 = 4 components.
    return IsMatrix(type) ? (static_cast<uint32_t>(type) - static_cast<uint32_t>(ToscType::Mat2)) / 3 + 2 : 1;
}

uint32_t ComponentCount(ToscType type) {
    uint32_t code = static_cast<uint32_t>(type);
    if (IsMatrix(type)) return (code - static_cast<uint32_t>(ToscType::Mat2)) % 3 + 2;
    if (type >= ToscType::Vec2 && type <= ToscType::UVec4)
        return (code - static_cast<uint32_t>(ToscType::Vec2)) % 3 + 2;
    return 1;
}

uint32_t Member::VectorsPerVertex() const {
    uint32_t count = VectorCount(type) * ElementCount();
    return flags & kPerVertex && !dimensions.empty() ? count / std::max(dimensions[0], 1u) : count;
}

std::vector<uint32_t> Variable::ComponentsOf(const Member& member) const {
    std::vector<uint32_t> components(member.VectorsPerVertex());
    bool inArray = member.flags & kBlockArray && !member.dimensions.empty();
    uint32_t perBlock = components.size() / (inArray ? std::max(member.dimensions[0], 1u) : 1);
    for (uint32_t i = 0; i < components.size(); ++i) {
        // With blocks of 32 bytes and one vector in each, the second block's vector begins at slot
        // + 32 / 4 = slot + 8.
        components[i] =
            member.slot + i / perBlock * blockSize / kWordBytes + i % perBlock * kVectorComponents;
    }
    return components;
}

}  // namespace tosc
