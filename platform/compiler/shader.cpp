#include "platform/compiler/shader.h"

namespace tosc {

uint32_t VectorCount(ToscType type) {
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

}  // namespace tosc
