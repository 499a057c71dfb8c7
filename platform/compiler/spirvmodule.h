#pragma once

#include <glslang/SPIRV/spirv.hpp>

#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/compiler/varyinggrid.h"

// A SPIR-V module of the front end, taken apart. It may come from a damaged binary: whatever is missing or
// out of range throws a std::exception.

namespace tosc {

using Id = uint32_t;

struct SpirvInstruction {
    spv::Op op;
    std::span<const uint32_t> operands;

    uint32_t operator[](size_t index) const;
    size_t size() const { return operands.size(); }
};

// All instructions of a module, in their order.
std::vector<SpirvInstruction> SplitSpirv(std::span<const uint32_t> words);

struct SpirvType {
    spv::Op op;
    Id element = 0;  // of a vector, matrix, array or pointer
    uint32_t length = 0;
    std::vector<Id> members;
    uint32_t words = 1;               // in registers, where nothing is padded; an opaque value is its slot
    uint32_t dimension = spv::Dim2D;  // a damaged binary may hold any number
    bool arrayed = false;
    bool storage = false;  // an image that is not sampled

    bool IsArray() const { return op == spv::OpTypeArray || op == spv::OpTypeRuntimeArray; }
};

// How values lie in a block. The module itself has no offsets for the shared and packed layouts.
struct Packing {
    bool std430 = false;
    bool rowMajor = false;
    bool varying = false;  // as inputs and outputs share vectors
};
struct MemoryLayout {
    uint32_t size, alignment;
    uint32_t stride;  // of an array's elements; of a matrix's columns, or of its rows if it is row-major
};

class SpirvModule {
public:
    explicit SpirvModule(std::span<const uint32_t> words);

    // All but the names, decorations and types, in their order.
    const std::vector<SpirvInstruction>& Instructions() const { return instructions; }
    Id EntryPoint() const { return entryPoint; }

    const SpirvType& Type(Id id) const { return types.at(id); }
    Id WithoutArrays(Id type) const;
    const uint32_t* ScalarConstant(Id id) const;  // null when it is something else

    // As the application wrote them; empty when there's none.
    std::string Name(Id id) const;
    std::string MemberName(Id structure, uint32_t member) const;
    bool IsBlock(Id type) const { return blocks.contains(type) || IsStorageBlock(type); }
    bool IsStorageBlock(Id type) const { return storageBlocks.contains(type); }

    MemoryLayout LayoutOf(Id type, Packing packing) const;
    Packing PackingOf(Id structure, uint32_t member, Packing outer) const;
    uint32_t OffsetOf(Id structure, uint32_t member, Packing outer) const;  // bytes
    uint32_t WordOf(Id structure, uint32_t member) const;                   // in registers

private:
    VaryingBox BoxOf(Id type) const;
    std::vector<VaryingBox> MemberBoxes(Id structure) const;
    void AddMemberName(std::pair<Id, uint32_t> member, const std::string& name);
    void AddType(const SpirvInstruction& instruction);

    std::vector<SpirvInstruction> instructions;
    Id entryPoint = 0;
    std::unordered_map<Id, SpirvType> types;
    std::unordered_map<Id, uint32_t> scalars;
    std::unordered_map<Id, std::string> names;
    std::map<std::pair<Id, uint32_t>, std::string> memberNames;
    std::set<Id> blocks, storageBlocks;
    std::set<std::pair<Id, uint32_t>> rowMajorMembers;
    std::map<std::pair<Id, uint32_t>, uint32_t> vertexBuiltIns;  // offsets in a KestrixVertexBuiltIns
};

}  // namespace tosc
