/*
 * Packs shaders and programs into byte strings and checks them when they are read back. Writing
 * runs a record through its Fields function into an ArchiveWriter, and Seal puts a header in
 * front. Reading goes the other way: Open yields the contents or an empty view, the ArchiveReader
 * fills the record, and the limits below decide whether it is accepted. An empty view needs no
 * check of its own, because the first read from it fails and AtEnd() is then false.
 */
#include "platform/compiler/binary.h"

#include <algorithm>
#include <cctype>
#include <cstring>

#include "platform/compiler/archive.h"

namespace tosc {
namespace {

constexpr uint32_t kShaderKind = 0x53435354;   // "TSCS"
constexpr uint32_t kProgramKind = 0x50435354;  // "TSCP"

// Changes with everything that changes the meaning of the bytes.
constexpr uint32_t kFormatVersion = 8;

std::string Seal(uint32_t kind, const std::string& contents) {
    BinaryHeader header{kind, kFormatVersion, static_cast<uint32_t>(contents.size()), Checksum(contents)};
    std::string binary(reinterpret_cast<const char*>(&header), sizeof(header));
    return binary += contents;
}

// The contents; empty when the binary is of another kind or damaged.
std::string_view Open(uint32_t kind, std::string_view binary) {
    BinaryHeader header;
    if (binary.size() < sizeof(header)) return {};
    // Copied out rather than cast, since the bytes need not be aligned for a BinaryHeader.
    std::memcpy(&header, binary.data(), sizeof(header));
    std::string_view contents = binary.substr(sizeof(header));
    // The size must match exactly, so extra bytes at the end are refused as well as a missing
    // tail. The view returned points into `binary`, which has to outlive it.
    bool good = header.kind == kind && header.version == kFormatVersion && header.size == contents.size() &&
                header.checksum == Checksum(contents);
    return good ? contents : std::string_view();
}

// Bounds on what a shader may hold, far above the limits of the GPU.
constexpr uint32_t kMaxElements = 1u << 26;  // of one array
constexpr uint32_t kMaxBytes = 1u << 28;     // sizes and offsets
constexpr uint32_t kMaxInstances = 256;
constexpr size_t kMaxVariables = 4096;
constexpr uint32_t kMaxLocations = 1u << 16;  // of all variables outside blocks
constexpr size_t kMaxRequests = 4096;         // transform feedback outputs, attribute locations
constexpr size_t kMaxName = 4096;

bool GoodName(const std::string& name) {
    return !name.empty() && name.size() <= kMaxName &&
           std::all_of(name.begin(), name.end(),
                       [](unsigned char c) { return std::isalnum(c) || std::strchr("_.[]$", c); });
}

// An archive restores an enum from its raw number, so values that are no enumerator can arrive
// here. A new type outside these ranges has to be added, or shaders that use it are refused.
bool GoodType(ToscType type) {
    auto in = [type](ToscType first, ToscType last) { return type >= first && type <= last; };
    return in(ToscType::Float, ToscType::Bool) || type == ToscType::UInt ||
           in(ToscType::Vec2, ToscType::Mat4) || in(ToscType::Sampler2D, ToscType::SamplerExternal) ||
           type == ToscType::SamplerExternalY2Y ||
           in(ToscType::Sampler2DShadow, ToscType::USampler2DMSArray) ||
           in(ToscType::SamplerBuffer, ToscType::SamplerCubeArrayShadow) ||
           in(ToscType::ImageBuffer, ToscType::AtomicCounter) || type == ToscType::Aggregate;
}

bool GoodDimensions(const std::vector<uint32_t>& dimensions, uint32_t most) {
    uint64_t count = 1;
    for (uint32_t size : dimensions) {
        // A size of 0 counts as one element: {0, 3, 5} gives 15. Checking after each factor keeps
        // the product within 64 bits, as it is at most 2^26 before a 32-bit size multiplies it.
        count *= std::max(size, 1u);
        if (count > most) return false;
    }
    // Sizes of 1 don't raise the product, so the number of dimensions needs a limit of its own.
    return dimensions.size() <= 255;
}

bool GoodLocation(int32_t location) {
    return location >= -1 && location <= 0xFFFF;
}

// Only a member inside a block may have a location of its own; elsewhere it must be -1.
bool GoodMember(const Member& member) {
    return GoodName(member.name) && GoodType(member.type) &&
           GoodDimensions(member.dimensions, kMaxElements) && member.offset <= kMaxBytes &&
           member.size <= kMaxBytes && member.matrixStride <= kMaxBytes && GoodLocation(member.location) &&
           (member.location < 0 || member.flags & kInBlock);
}

// GoodDimensions lets a size of 0 pass as 1, so zeros among the instances are refused separately.
bool GoodVariable(const Variable& variable) {
    return variable.kind <= VariableKind::StorageBlock && GoodName(variable.name) &&
           GoodDimensions(variable.instances, kMaxInstances) &&
           std::count(variable.instances.begin(), variable.instances.end(), 0u) == 0 &&
           variable.blockSize <= kMaxBytes && GoodLocation(variable.location) && variable.binding >= -1 &&
           variable.binding <= 0xFFFF &&
           std::all_of(variable.members.begin(), variable.members.end(), GoodMember);
}

}  // namespace

bool IsSound(const Shader& shader) {
    constexpr uint32_t kMaxWorkGroup = 1u << 16;
    uint64_t elements = 0;  // of what isn't in blocks, and so needs locations
    for (const Variable& variable : shader.variables) {
        if (variable.kind >= VariableKind::UniformBlock) continue;
        for (const Member& member : variable.members) elements += member.ElementCount();
    }
    return shader.variables.size() <= kMaxVariables && elements <= kMaxLocations &&
           shader.stage < ToscStage::None && shader.geometryInput <= VoskGeometryInput::TrianglesAdjacency &&
           shader.geometryOutput <= VoskGeometryOutput::TriangleStrip &&
           shader.tessDomain <= VoskTessDomain::Isolines &&
           shader.tessSpacing <= VoskTessSpacing::FractionalEven && shader.vertexCount <= kMaxElements &&
           shader.sharedMemorySize <= kMaxBytes &&
           std::all_of(
               std::begin(shader.localSize), std::end(shader.localSize),
               [](uint32_t size) { return size > 0 && size <= kMaxWorkGroup; }) &&
           std::all_of(shader.variables.begin(), shader.variables.end(), GoodVariable);
}

uint32_t Checksum(std::string_view contents) {
    uint32_t hash = 2166136261u;  // FNV-1a
    // The bytes must be unsigned: a signed one above 127 would extend its sign and give another
    // hash.
    for (unsigned char byte : contents) hash = (hash ^ byte) * 16777619u;
    return hash;
}

// The order of the fields here is their order in the binary, so moving, adding or removing one
// calls for a new kFormatVersion. The same holds for the other Fields functions.
template <class Archive>
void Fields(Archive& archive, Similar<Member> auto& m) {
    archive(m.name, m.type, m.flags, m.dimensions, m.usedComponents, m.offset, m.size, m.matrixStride,
            m.rowMajor, m.location);
}

template <class Archive>
void Fields(Archive& archive, Similar<Variable> auto& v) {
    archive(v.kind, v.name, v.flags, v.declaration, v.precisions, v.location, v.binding, v.instances,
            v.blockSize, v.runtimeArrayOffset, v.runtimeArrayStride, v.members);
}

template <class Archive>
void Fields(Archive& archive, Similar<Shader> auto& s) {
    archive(s.stage, s.version, s.codeFlags, s.textureLookups, s.textureLookupsInLoops, s.variables, s.code,
            s.linkErrors, s.localSize, s.sharedMemorySize, s.vertexCount, s.invocations, s.geometryInput,
            s.geometryOutput, s.tessDomain, s.tessSpacing, s.tessClockwise, s.tessPoints,
            s.earlyFragmentTests, s.allInvariant, s.blendEquations, s.viewCount);
}

template <class Archive>
void Fields(Archive& archive, Similar<ReservedLocation> auto& r) {
    archive(r.name, r.location);
}

// The shaders go in without headers of their own; the seal around the whole program covers them.
template <class Archive>
void Fields(Archive& archive, Similar<Program> auto& p) {
    archive(p.request.separable, p.request.xfbInterleaved, p.request.xfbVaryings, p.request.attributes,
            p.request.driverData, p.shaders);
}

std::string WriteShader(const Shader& shader) {
    ArchiveWriter writer;
    writer(shader);
    return Seal(kShaderKind, writer.Bytes());
}

bool ReadShader(std::string_view binary, Shader* shader) {
    ArchiveReader reader(Open(kShaderKind, binary));
    reader(*shader);
    // AtEnd() also fails when bytes are left over. IsSound runs only once every field has been
    // read, and on failure `shader` keeps whatever was written to it.
    return reader.AtEnd() && IsSound(*shader);
}

std::string WriteProgram(const Program& program) {
    ArchiveWriter writer;
    writer(program);
    return Seal(kProgramKind, writer.Bytes());
}

bool ReadProgram(std::string_view binary, Program* program) {
    ArchiveReader reader(Open(kProgramKind, binary));
    reader(*program);
    return reader.AtEnd() && program->request.xfbVaryings.size() <= kMaxRequests &&
           program->request.attributes.size() <= kMaxRequests &&
           std::all_of(program->shaders.begin(), program->shaders.end(), IsSound);
}

}  // namespace tosc
