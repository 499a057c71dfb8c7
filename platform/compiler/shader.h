#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/rounding.h"
#include "tosc.h"

// A compiled shader as the linker sees it: its code, and everything that it shares with other stages
// or with the application. The front end makes it from source, a binary holds it, and linking fills
// in the members marked "linked".

namespace tosc {

constexpr uint32_t kWordBytes = 4;  // of a component
constexpr uint32_t kVectorComponents = 4;
constexpr uint32_t kVectorBytes = kVectorComponents * kWordBytes;

constexpr uint32_t kMaxDistances = 8;  // clip and cull distances together

enum class VariableKind : uint8_t { Input, Output, Uniform, UniformBlock, StorageBlock };

// Flags of variables and of their members.
constexpr uint32_t kUsed = 1u << 0;  // the code can reach it
constexpr uint32_t kBuiltIn = 1u << 1;
constexpr uint32_t kPerPatch = 1u << 2;
constexpr uint32_t kPerVertex = 1u << 3;  // the outermost dimension counts vertices
constexpr uint32_t kFlat = 1u << 4;
constexpr uint32_t kCentroid = 1u << 5;
constexpr uint32_t kSample = 1u << 6;
constexpr uint32_t kInBlock = 1u << 7;  // member of an input or output block
constexpr uint32_t kReadOnly = 1u << 8;
constexpr uint32_t kWriteOnly = 1u << 9;
constexpr uint32_t kTexelFetch = 1u << 10;  // sampler that texelFetch reads
constexpr uint32_t kTopLevel = 1u << 11;    // direct member of a storage block
constexpr uint32_t kFramebufferFetch = 1u << 12;
constexpr uint32_t kLinear = 1u << 13;  // interpolated without perspective
constexpr uint32_t kYuvOutput = 1u << 14;
constexpr uint32_t kInvariant = 1u << 15;   // only in version 100; later ones let stages differ in it
constexpr uint32_t kBlockArray = 1u << 16;  // the outermost dimension counts the blocks of an array
constexpr uint32_t kPacked = 1u << 17;      // uniform block that isn't there when nothing uses it

// A number, vector, matrix or opaque value, or an array of them, with the name by which GL knows it
// (without a last "[0]").
struct Member {
    std::string name;
    ToscType type = ToscType::Float;
    uint32_t flags = 0;
    std::vector<uint32_t> dimensions;  // outermost first; an outermost 0 is unsized
    uint32_t usedComponents = 0;       // built-in variables: mask
    uint32_t offset = 0;               // in the block, input or output; of an atomic counter, in its buffer
    uint32_t size = 0;                 // with all elements
    uint32_t matrixStride = 0;
    bool rowMajor = false;

    // Where GL sees it; -1: nowhere. Linked, but in an input or output block whose members declare it.
    int32_t location = -1;
    // Linked: the first varying component of an input or output, the render target of a fragment output, or
    // the hardware slot of an opaque value; -1: none.
    int32_t slot = -1;

    bool Used() const { return flags & kUsed; }
    uint32_t ElementCount() const {
        uint32_t count = 1;
        for (uint32_t size : dimensions) count *= std::max(size, 1u);
        return count;
    }
    // Of an input or output: the vectors it takes, for one vertex if it has a value for each.
    uint32_t VectorsPerVertex() const;
};

struct Variable {
    VariableKind kind = VariableKind::Uniform;
    std::string name;  // of a block: the block's
    uint32_t flags = 0;
    // Type and qualifiers as text, equal in all stages that declare the variable alike; precisions
    // are apart, for inputs and outputs may differ in them.
    std::string declaration;
    std::string precisions;
    int32_t location = -1;  // as declared
    int32_t binding = -1;
    std::vector<uint32_t> instances;  // dimensions of an array of blocks
    uint32_t blockSize = 0;  // bytes; of an input or output, what it takes for one vertex, or one block of it
    uint32_t runtimeArrayOffset = 0;  // of a storage block that ends in one
    uint32_t runtimeArrayStride = 0;
    std::vector<Member> members;

    // Linked, for blocks: number of a storage block; for each instance its hardware slot (-1: not used
    // by this stage) and its entry in RuntimeArrayLengths (-1: none).
    int32_t blockIndex = -1;
    std::vector<int32_t> slots;
    std::vector<int32_t> lengthIndices;

    bool Used() const { return flags & kUsed; }
    // Whether arrays and structures lie tightly in the block. Programs count on it where they name no layout.
    bool IsStd430() const { return kind == VariableKind::StorageBlock && !declaration.starts_with("std140"); }
    // Of an input or output, the varying component at which each vector of a member begins.
    std::vector<uint32_t> ComponentsOf(const Member& member) const;
    uint32_t InstanceCount() const {
        uint32_t count = 1;
        for (uint32_t size : instances) count *= size;
        return count;
    }
};

// What the code does beside reading and writing variables.
constexpr uint32_t kCodeDiscards = 1u << 0;
constexpr uint32_t kCodeDerivatives = 1u << 1;
constexpr uint32_t kCodeImplicitLod = 1u << 2;
constexpr uint32_t kCodeBarriers = 1u << 3;
constexpr uint32_t kCodeImageSizes = 1u << 4;
constexpr uint32_t kCodeArrayLengths = 1u << 5;

struct Shader {
    ToscStage stage = ToscStage::None;
    uint32_t version = 0;  // of the language: 100 to 320
    uint32_t codeFlags = 0;
    uint32_t textureLookups = 0;
    uint32_t textureLookupsInLoops = 0;
    std::vector<Variable> variables;
    std::vector<uint32_t> code;  // SPIR-V
    std::string linkErrors;      // what makes every link with this shader fail

    // Layout qualifiers of the stage as a whole.
    uint32_t localSize[3] = {1, 1, 1};
    uint32_t sharedMemorySize = 0;
    uint32_t vertexCount = 0;  // tessellation control: of the output patch; geometry: at most written
    uint32_t invocations = 1;
    VoskGeometryInput geometryInput = VoskGeometryInput::Points;
    VoskGeometryOutput geometryOutput = VoskGeometryOutput::Points;
    VoskTessDomain tessDomain = VoskTessDomain::Quads;
    VoskTessSpacing tessSpacing = VoskTessSpacing::Equal;
    bool tessClockwise = false;
    bool tessPoints = false;
    bool earlyFragmentTests = false;
    bool allInvariant = false;  // by pragma
    uint32_t blendEquations = 0;
    uint32_t viewCount = 0;

    // Linked.
    uint32_t samplerSlots = 0;
    uint32_t defaultBlockSize = 0;  // bytes of this stage's uniforms outside blocks

    const Member* BuiltIn(const char* name) const {
        for (const Variable& variable : variables) {
            if (!(variable.flags & kBuiltIn)) continue;
            for (const Member& member : variable.members) {
                if (member.Used() && member.name == name) return &member;
            }
        }
        return nullptr;
    }
    // Clip or cull distances that the shader writes.
    uint32_t DistanceCount(const char* name) const {
        const Member* distances = BuiltIn(name);
        if (!distances) return 0;
        return std::min<uint32_t>(std::bit_width(distances->usedComponents),
                                  std::min(distances->ElementCount(), kMaxDistances));
    }
};

inline bool IsSampler(ToscType type) {
    return type >= ToscType::Sampler2D && type < ToscType::ImageBuffer;
}
inline bool IsImage(ToscType type) {
    return type >= ToscType::ImageBuffer && type < ToscType::AtomicCounter;
}
inline bool IsOpaque(ToscType type) {
    return type >= ToscType::Sampler2D && type <= ToscType::AtomicCounter;
}
inline bool IsMatrix(ToscType type) {
    return type >= ToscType::Mat2 && type <= ToscType::Mat4;
}

// Vectors in a value of this type (the columns of a matrix), and components in each of them.
uint32_t VectorCount(ToscType type);
uint32_t ComponentCount(ToscType type);

inline std::span<const TOSC_GLSL_SYMBOL> SymbolsOf(const TOSC_METADATA_HWSHADER& shader, uint32_t list) {
    return {shader.symbols[list], shader.symbolCounts[list]};
}

}  // namespace tosc
