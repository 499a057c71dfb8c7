/*
 * Reads a SPIR-V module into lookup tables and answers how its types lie in memory, in the vectors
 * that varyings share and in registers. The constructor makes one pass in module order, so that an
 * array type finds its length constant and its element type already recorded. Instructions that
 * are no name, decoration or type stay in a list for the caller. After that the const queries read
 * the tables; LayoutOf and BoxOf recurse through nested types, and PackingOf adapts the rules for
 * each member. The kept instructions point into the words passed in, which must outlive the
 * module.
 */
#include "platform/compiler/spirvmodule.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "kestrixisa.h"
#include "platform/compiler/glslnames.h"
#include "platform/compiler/shader.h"

namespace tosc {
namespace {

constexpr size_t kHeaderWords = 5;

// Clamping first to the operand count turns a missing string into an empty one. strnlen stops at
// the end of the operands when no zero byte comes before it.
std::string Text(const SpirvInstruction& instruction, size_t first) {
    std::span<const uint32_t> words = instruction.operands.subspan(std::min(first, instruction.size()));
    const char* text = reinterpret_cast<const char*>(words.data());
    return OriginalName({text, strnlen(text, words.size_bytes())});
}

// Three components take 12 bytes but align to 16, so a scalar after a vec3 lands at offset 12 in
// the same vector.
MemoryLayout VectorLayout(uint32_t length) {
    return {length * kWordBytes, length == 2 ? 2 * kWordBytes : kVectorBytes, kWordBytes};
}

// Without std430 every element starts a new vector: a float[3] has stride 16 and 48 bytes, against
// stride 4 and 12 bytes with it. A runtime array has length 0 and so adds alignment but no size.
MemoryLayout ArrayLayout(MemoryLayout element, uint32_t length, Packing packing) {
    uint32_t alignment = packing.std430 ? element.alignment : kVectorBytes;
    uint32_t stride = AlignUp(element.size, alignment);
    return {stride * length, alignment, stride};
}

// A shader may declare their block again, with only some of them.
struct VertexBuiltIn {
    std::string_view name;
    uint32_t offset;
};
constexpr VertexBuiltIn kVertexBuiltIns[] = {
    {"gl_Position", offsetof(KestrixVertexBuiltIns, position)},
    {"gl_PointSize", offsetof(KestrixVertexBuiltIns, pointSize)},
    {"gl_ClipDistance", offsetof(KestrixVertexBuiltIns, clipDistances)},
    {"gl_CullDistance", offsetof(KestrixVertexBuiltIns, cullDistances)},
};

}  // namespace

uint32_t SpirvInstruction::operator[](size_t index) const {
    if (index >= operands.size()) throw std::out_of_range("operand");
    return operands[index];
}

std::vector<SpirvInstruction> SplitSpirv(std::span<const uint32_t> words) {
    std::vector<SpirvInstruction> instructions;
    for (size_t at = kHeaderWords; at < words.size();) {
        uint32_t length = words[at] >> spv::WordCountShift;
        // A length of 0 would keep the loop in place forever. The length counts the instruction's
        // first word too, which the operand span leaves out.
        if (length == 0 || length > words.size() - at) throw std::out_of_range("instruction");
        instructions.push_back({spv::Op(words[at] & spv::OpCodeMask), words.subspan(at + 1, length - 1)});
        at += length;
    }
    return instructions;
}

SpirvModule::SpirvModule(std::span<const uint32_t> words) {
    for (const SpirvInstruction& instruction : SplitSpirv(words)) {
        switch (instruction.op) {
            case spv::OpEntryPoint:
                entryPoint = instruction[1];
                break;
            case spv::OpName:
                names[instruction[0]] = Text(instruction, 1);
                break;
            case spv::OpMemberName:
                AddMemberName({instruction[0], instruction[1]}, Text(instruction, 2));
                break;
            case spv::OpDecorate:
                if (instruction[1] == spv::DecorationBlock) blocks.insert(instruction[0]);
                if (instruction[1] == spv::DecorationBufferBlock) storageBlocks.insert(instruction[0]);
                break;
            case spv::OpMemberDecorate:
                if (instruction[2] == spv::DecorationRowMajor)
                    rowMajorMembers.insert({instruction[0], instruction[1]});
                break;
            case spv::OpConstant:
                // Keeps one value word, which is all a 32-bit constant has. Falling through puts
                // the constant into the instruction list as well.
                scalars[instruction[1]] = instruction[2];
                [[fallthrough]];
            default:
                // Relies on SPIR-V numbering these type opcodes consecutively.
                if (instruction.op >= spv::OpTypeVoid && instruction.op <= spv::OpTypeFunction) {
                    AddType(instruction);
                } else {
                    instructions.push_back(instruction);
                }
        }
    }
}

// A built-in is recognized by its member name, whatever subset or order the shader declares. Its
// offset then comes from KestrixVertexBuiltIns instead of being computed.
void SpirvModule::AddMemberName(std::pair<Id, uint32_t> member, const std::string& name) {
    memberNames[member] = name;
    const VertexBuiltIn* builtIn = std::ranges::find(kVertexBuiltIns, name, &VertexBuiltIn::name);
    if (builtIn != std::end(kVertexBuiltIns)) vertexBuiltIns[member] = builtIn->offset;
}

// A type can name only earlier ones, so that no walk through types runs in a circle.
void SpirvModule::AddType(const SpirvInstruction& instruction) {
    SpirvType type{instruction.op};
    switch (instruction.op) {
        case spv::OpTypeVector:
        case spv::OpTypeMatrix:
        case spv::OpTypeArray:
        case spv::OpTypeRuntimeArray:
            type.element = instruction[1];
            if (instruction.op != spv::OpTypeRuntimeArray) {
                // An array gives the id of a constant, a vector or matrix the number itself. A
                // length that no earlier OpConstant set makes at() throw.
                type.length =
                    instruction.op == spv::OpTypeArray ? scalars.at(instruction[2]) : instruction[2];
            }
            // Looking up the element also proves that it exists. A mat3 has 3 columns of 3 words,
            // so 9; a runtime array has 0.
            type.words = type.length * Type(type.element).words;
            if (!type.IsArray() && (type.length < 2 || type.length > 4))
                throw std::out_of_range("components");
            break;
        case spv::OpTypeStruct:
            // Skips the result id. If there are no operands nothing is skipped, and reading the id
            // at the end throws.
            type.members.assign(instruction.operands.begin() + !!instruction.size(),
                                instruction.operands.end());
            type.words = 0;
            for (Id member : type.members) type.words += Type(member).words;
            break;
        case spv::OpTypeImage:
            type.dimension = instruction[2];
            type.arrayed = instruction[4];
            // In SPIR-V a Sampled operand of 2 marks an image used without a sampler.
            type.storage = instruction[6] == 2;
            break;
        case spv::OpTypeSampledImage:
            // Copies the whole image type, so op reads OpTypeImage for a sampled image too.
            type = Type(instruction[1]);
            break;
        case spv::OpTypePointer:
            type.element = instruction[2];
            break;
        default:
            break;
    }
    // A second type with the same id is refused, since other types may have taken their size from
    // the first.
    if (!types.emplace(instruction[0], std::move(type)).second) throw std::invalid_argument("type");
}

Id SpirvModule::WithoutArrays(Id type) const {
    while (Type(type).IsArray()) type = Type(type).element;
    return type;
}

const uint32_t* SpirvModule::ScalarConstant(Id id) const {
    auto found = scalars.find(id);
    return found != scalars.end() ? &found->second : nullptr;
}

std::string SpirvModule::Name(Id id) const {
    auto found = names.find(id);
    return found != names.end() ? found->second : "";
}

std::string SpirvModule::MemberName(Id structure, uint32_t member) const {
    auto found = memberNames.find({structure, member});
    return found != memberNames.end() ? found->second : "";
}

Packing SpirvModule::PackingOf(Id structure, uint32_t member, Packing outer) const {
    // The distances lie side by side.
    bool isBuiltIn = vertexBuiltIns.contains({structure, member});
    return {outer.std430 || isBuiltIn, rowMajorMembers.contains({structure, member}),
            outer.varying && !isBuiltIn};
}

VaryingBox SpirvModule::BoxOf(Id id) const {
    const SpirvType& type = Type(id);
    if (type.IsArray()) return ArrayBox(BoxOf(type.element), type.length);
    // Columns stack: 4 columns of 3 rows make a box 3 wide and 4 high.
    if (type.op == spv::OpTypeMatrix) return {Type(type.element).length, type.length};
    if (type.op != spv::OpTypeStruct) return {std::max(type.length, 1u), 1};
    std::vector<VaryingBox> members = MemberBoxes(id);
    return StructureBox(members);
}

std::vector<VaryingBox> SpirvModule::MemberBoxes(Id structure) const {
    std::vector<VaryingBox> boxes;
    for (Id member : Type(structure).members) boxes.push_back(BoxOf(member));
    return boxes;
}

MemoryLayout SpirvModule::LayoutOf(Id id, Packing packing) const {
    const SpirvType& type = Type(id);
    if (packing.varying) {
        // Varyings fill whole vectors in height, whatever their width. A mat4 is 4 high, so 64
        // bytes with stride 16.
        uint32_t size = BoxOf(id).height * kVectorBytes;
        return {size, kWordBytes, size / std::max(type.length, 1u)};
    }
    if (type.IsArray()) return ArrayLayout(LayoutOf(type.element, packing), type.length, packing);
    if (type.op == spv::OpTypeVector) return VectorLayout(type.length);
    if (type.op == spv::OpTypeMatrix) {
        uint32_t columns = type.length, rows = Type(type.element).length;
        // With 2 columns of 3 rows, std430 gives 2 vectors of stride 16, or 32 bytes; row-major it
        // is 3 vectors of stride 8, or 24 bytes.
        if (packing.rowMajor) std::swap(columns, rows);
        return ArrayLayout(VectorLayout(rows), columns, packing);
    }
    if (type.op != spv::OpTypeStruct) return {kWordBytes, kWordBytes, 0};

    MemoryLayout layout{0, packing.std430 ? kWordBytes : kVectorBytes, 0};
    for (uint32_t i = 0; i < type.members.size(); ++i) {
        MemoryLayout member = LayoutOf(type.members[i], PackingOf(id, i, packing));
        layout.size = AlignUp(layout.size, member.alignment) + member.size;
        layout.alignment = std::max(layout.alignment, member.alignment);
    }
    // Padding the end keeps array elements aligned. In std430 a float and a vec3 end at 16 + 12 =
    // 28, which becomes 32.
    layout.size = AlignUp(layout.size, layout.alignment);
    return layout;
}

uint32_t SpirvModule::OffsetOf(Id structure, uint32_t member, Packing outer) const {
    auto builtIn = vertexBuiltIns.find({structure, member});
    if (builtIn != vertexBuiltIns.end()) return builtIn->second;
    if (outer.varying) {
        std::vector<VaryingBox> members = MemberBoxes(structure);
        // Called for what it writes into members: the component at which each box was placed.
        StructureBox(members);
        return members.at(member).component * kWordBytes;
    }
    // Needs no end test, because at() throws for a member past the last. A float before a vec2
    // leaves offset 4, which aligns up to 8.
    for (uint32_t i = 0, offset = 0;; ++i) {
        MemoryLayout layout = LayoutOf(Type(structure).members.at(i), PackingOf(structure, i, outer));
        offset = AlignUp(offset, layout.alignment);
        if (i == member) return offset;
        offset += layout.size;
    }
}

// Registers have no padding: after a vec3 and a mat2 the next member is at word 3 + 4 = 7.
uint32_t SpirvModule::WordOf(Id structure, uint32_t member) const {
    uint32_t word = 0;
    for (uint32_t i = 0; i < member; ++i) word += Type(Type(structure).members.at(i)).words;
    return word;
}

}  // namespace tosc
