/*
 * Turns the symbols and layout qualifiers of a parsed shader into a list of variables with flat
 * members, which carry names, types, offsets, locations and use flags. BuildInterface copies the
 * settings of the stage, then describes the declared variables, and last the built-in ones found
 * among the accesses. From a variable's type, AddValue and AddFields call one another down to
 * values that are no structures, and AddMember records these. The position travels in a Place that
 * is copied at each step, while one Path is shared and must be pushed and popped in balance.
 * symbolName and outerArray belong to the current variable and have to be set before its members
 * are made.
 */
#include "platform/compiler/interfacebuilder.h"

#include <glslang/MachineIndependent/localintermediate.h>

#include <set>
#include <stdexcept>

#include "platform/compiler/accesscollector.h"
#include "platform/compiler/glsltypes.h"
#include "platform/compiler/shader.h"
#include "platform/compiler/varyinggrid.h"

using namespace glslang;

namespace tosc {
namespace {

using Path = AccessCollector::Path;

// Bounds the work for nested arrays of structures, whose element counts multiply: [100][100][100]
// would already give a million members for each field.
constexpr size_t kMaxMembers = 65536;  // of one shader

// The flags add up, and 0 means that nothing was qualified. AddFields joins those of a field to
// those it inherits.
uint32_t Interpolation(const TQualifier& qualifier) {
    return (qualifier.flat ? kFlat : 0) | (qualifier.centroid ? kCentroid : 0) |
           (qualifier.sample ? kSample : 0) | (qualifier.nopersp ? kLinear : 0);
}

// Keeps a reference to the parsed shader and a pointer to the result, so both must outlive it.
class InterfaceBuilder {
public:
    InterfaceBuilder(const TIntermediate& parsed, Shader* shader)
        : parsed(parsed), shader(shader), accesses(parsed, shader) {}

    bool Build() {
        if (TIntermAggregate* symbols = parsed.findLinkerObjects()) {
            for (TIntermNode* node : symbols->getSequence()) AddDeclared(*node->getAsSymbolNode());
        }
        // AddDeclared puts no built-in variable into `declared`, not even one that the shader
        // declares again, so those come through here. The names must be formed as by
        // AccessCollector::NameOf, or a variable would be described twice.
        for (const auto& [name, variable] : accesses.Variables()) {
            if (!declared.count(name)) AddBuiltIns(name, *variable.type);
        }
        // The walk stops only once the count is past the limit, so 65536 members pass and 65537
        // tell of an interface that was cut short.
        return memberCount <= kMaxMembers;
    }

private:
    // Where a value lies in its block; outside blocks there is no packing.
    struct Place {
        // ElpNone also tells AddMember to leave size, matrix stride and row order alone.
        TLayoutPacking packing = ElpNone;
        bool rowMajor = false;
        bool varying = false;  // among the vectors of an input or output
        uint32_t offset = 0;
        uint32_t flags = 0;  // for the members made
        // Negative means none, and then it isn't counted on either.
        int location = -1;   // in an input or output block
    };

    void AddDeclared(const TIntermSymbol& declaration);
    void AddBuiltIns(const std::string& symbol, const TType& type);
    void AddMembers(Variable* variable, const TType& type, const std::string& prefix);
    void AddUniformBlockMembers(Variable* variable, const TType& block, const std::string& prefix);
    void AddValue(Variable* variable, const TType& type, const std::string& name, Path* path, Place place);
    void AddFields(Variable* variable, const TType& type, const std::string& prefix, Path* path, Place place);
    Member& AddMember(Variable* variable, const TType& type, const std::string& name, const Path& path,
                      const Place& place);
    int LocationCount(const TType& type) const {
        return TIntermediate::computeTypeLocationSize(type, parsed.getStage());
    }

    const TIntermediate& parsed;
    Shader* shader;
    AccessCollector accesses;
    std::set<std::string> declared;
    // Of the variable whose members are being made: its name in the code, and the dimension that an array
    // over vertices or of blocks gives to all of them.
    std::string symbolName;
    std::vector<uint32_t> outerArray;
    size_t memberCount = 0;
};

// The place of a structure's next field: aligns `offset` for it and returns its size.
uint32_t PlaceField(const TType& field, TLayoutPacking packing, bool rowMajor, uint32_t* offset) {
    // The stride is needed by the call but not by the callers here.
    int size = 0, stride = 0;
    uint32_t alignment = TIntermediate::getMemberAlignment(field, size, stride, packing, rowMajor);
    *offset = AlignUp(*offset, alignment);
    // The caller must add this to `offset` itself before it places the next field. In std140 a
    // float, a vec3 and a float lie at 0, 16 and 28: the vec3 moves from 4 to 16 and has size 12,
    // which leaves room for the last float right behind it.
    return size;
}

// Declared ahead because BoxOf and FieldBoxes call each other for nested structures.
VaryingBox BoxOf(const TType& type);

std::vector<VaryingBox> FieldBoxes(const TType& structure) {
    std::vector<VaryingBox> boxes;
    for (const TTypeLoc& field : *structure.getStruct()) boxes.push_back(BoxOf(*field.type));
    return boxes;
}

// Arrays must be tested first, since an array of matrices or structures also answers to the later
// tests. A vec3 gives {3, 1} and a mat4x3, with four columns of three rows, {3, 4}. An array
// without a size counts as one element.
VaryingBox BoxOf(const TType& type) {
    if (type.isArray()) return ArrayBox(BoxOf(TType(type, 0)), std::max(type.getOuterArraySize(), 1));
    if (type.isMatrix()) return {uint32_t(type.getMatrixRows()), uint32_t(type.getMatrixCols())};
    if (!type.isStruct()) return {uint32_t(type.getVectorSize()), 1};
    std::vector<VaryingBox> fields = FieldBoxes(type);
    return StructureBox(fields);
}

// A field's own qualifier wins, and without one the surrounding order holds: in a row_major block
// a plain matrix is row major, a column_major one isn't.
bool IsRowMajor(const TType& type, bool inherited) {
    TLayoutMatrix own = type.getQualifier().layoutMatrix;
    return own == ElmNone ? inherited : own == ElmRowMajor;
}

Member& InterfaceBuilder::AddMember(Variable* variable, const TType& type, const std::string& name,
                                    const Path& path, const Place& place) {
    memberCount++;
    const TQualifier& qualifier = type.getQualifier();
    Member member;
    member.name = name;
    member.type = TypeCode(type);
    // The outer dimension goes first: for `in vec2 uv[3][4]` of a geometry shader, outerArray is
    // {3} and the type left is vec2[4], which makes {3, 4}.
    member.dimensions = outerArray;
    for (uint32_t size : Dimensions(type)) member.dimensions.push_back(size);
    // Works only with the path that the collector used for the same value, hence the care with
    // indices in AddValue.
    AccessCollector::Access access = accesses.Of(symbolName, path);
    member.flags = place.flags | access.flags;
    member.usedComponents = access.components;
    member.location = place.location;
    member.offset = place.offset;
    if (IsImage(member.type)) {
        member.flags |= (qualifier.readonly ? kReadOnly : 0) | (qualifier.writeonly ? kWriteOnly : 0);
    }
    // Atomic counters have their offset in their own qualifier, not in a block. It is negative
    // when none is set.
    if (type.isAtomic()) member.offset = std::max(qualifier.layoutOffset, 0);
    if (place.packing != ElpNone) {
        member.rowMajor = type.isMatrix() && place.rowMajor;
        int size = 0, stride = 0;
        TIntermediate::getMemberAlignment(type, size, stride, place.packing, place.rowMajor);
        member.size = size;
        // For an array of matrices the stride above is that between elements, so one matrix
        // without the array is measured again. A mat3[2] in std140 has 48 bytes from element to
        // element, but 16 from column to column.
        if (type.isMatrix()) {
            TType matrix(type.getBasicType(), EvqTemporary, 0, type.getMatrixCols(), type.getMatrixRows());
            TIntermediate::getMemberAlignment(matrix, size, stride, place.packing, place.rowMajor);
            member.matrixStride = stride;
        }
    }
    variable->members.push_back(std::move(member));
    // Valid only until the next member is added, which may move the vector's storage.
    return variable->members.back();
}

// Adds what `type` holds: itself, or for a structure its fields, for an array of them element by element.
void InterfaceBuilder::AddValue(Variable* variable, const TType& type, const std::string& name, Path* path,
                                Place place) {
    // Ends the recursion as soon as the limit is passed. Build then reports the failure.
    if (memberCount > kMaxMembers) return;
    if (!type.isStruct()) {
        AddMember(variable, type, name, *path, place);
    } else if (type.isArray()) {
        int size = 0, stride = 0;
        // For an array the stride is the distance between elements, padding included.
        if (place.packing != ElpNone) {
            TIntermediate::getMemberAlignment(type, size, stride, place.packing, place.rowMajor);
        }
        // Of an array right in a storage block, GL shows the first element.
        int count = place.flags & kTopLevel ? 1 : std::max(type.getOuterArraySize(), 1);
        // Cleared after `count` has used it, so that arrays further in are listed in full.
        place.flags &= ~kTopLevel;
        TType element(type, 0);
        if (place.varying) stride = BoxOf(element).height * kVectorBytes;
        for (int i = 0; i < count && memberCount <= kMaxMembers; ++i) {
            // Only for plain uniforms is use looked up for each element: field 0 of lights[1] has
            // the path {1, 0}. Elsewhere the path holds field numbers alone, and all elements
            // share one answer.
            if (variable->kind == VariableKind::Uniform) path->push_back(i);
            AddValue(variable, element, name + Subscript(i), path, place);
            if (variable->kind == VariableKind::Uniform) path->pop_back();
            // `place` is this call's own copy, so the caller's position stays as it was. With a
            // stride of 48 the third element starts 96 bytes in.
            place.offset += stride;
            if (place.location >= 0) place.location += LocationCount(element);
        }
    } else {
        // From here on the fields belong to a nested structure, and only direct members of a
        // storage block keep the flag.
        place.flags &= ~kTopLevel;
        AddFields(variable, type, name + ".", path, place);
    }
}

void InterfaceBuilder::AddFields(Variable* variable, const TType& type, const std::string& prefix, Path* path,
                                 Place place) {
    // Counts from the start of this structure; place.offset says where that lies in the block.
    uint32_t offset = 0;
    int index = 0, location = place.location;
    std::vector<VaryingBox> boxes;
    if (place.varying) {
        boxes = FieldBoxes(type);
        // Called for what it writes into `boxes`, whose components give the offsets below. The box
        // of the whole isn't needed here.
        StructureBox(boxes);
    }
    for (const TTypeLoc& field : *type.getStruct()) {
        Place inner = place;
        // Only the direct members of a block declare one.
        if (place.flags & kInBlock && field.type->getQualifier().hasLocation()) {
            location = field.type->getQualifier().layoutLocation;
        }
        inner.location = location;
        if (location >= 0) location += LocationCount(*field.type);
        inner.flags |= Interpolation(field.type->getQualifier());
        inner.rowMajor = IsRowMajor(*field.type, place.rowMajor);
        uint32_t size = 0;
        if (place.packing != ElpNone) size = PlaceField(*field.type, place.packing, inner.rowMajor, &offset);
        // Must come before `index` is raised below, as it reads the box of this field.
        if (place.varying) offset = boxes[index].component * kWordBytes;
        inner.offset = place.offset + offset;
        path->push_back(index++);
        std::string name = prefix + OriginalName(field.type->getFieldName().c_str());
        // A structure right in a storage block gets an entry of its own in front of its fields.
        // The type is set at once, while the returned reference still holds.
        if (place.flags & kTopLevel && field.type->isStruct()) {
            AddMember(variable, *field.type, name, *path, inner).type = ToscType::Aggregate;
        }
        AddValue(variable, *field.type, name, path, inner);
        path->pop_back();
        offset += size;
    }
}

// Members and size of a uniform or storage block.
void InterfaceBuilder::AddUniformBlockMembers(Variable* variable, const TType& block,
                                              const std::string& prefix) {
    Place place;
    bool storage = variable->kind == VariableKind::StorageBlock;
    // All layouts but std430 get the offsets of std140.
    place.packing = variable->IsStd430() ? ElpStd430 : ElpStd140;
    place.rowMajor = block.getQualifier().layoutMatrix == ElmRowMajor;
    place.flags = storage ? kTopLevel : 0;
    Path path;
    AddFields(variable, block, prefix, &path, place);

    // AddFields keeps its running offset to itself, so the fields are placed once more, with the
    // same packing and row order, to find the end.
    uint32_t end = 0;
    for (const TTypeLoc& field : *block.getStruct()) {
        bool rowMajor = IsRowMajor(*field.type, place.rowMajor);
        uint32_t size = PlaceField(*field.type, place.packing, rowMajor, &end);
        // PlaceField has aligned `end`, so it is where the array starts. In std430 a uint followed
        // by `vec4 items[]` gives offset 16 and stride 16, and a block size of 32 with the one
        // element counted.
        if (field.type->isArray() && field.type->getOuterArraySize() == 0) {
            variable->runtimeArrayOffset = end;
            variable->runtimeArrayStride = size;  // of one element
        }
        end += size;
    }
    // The hardware reads uniform blocks by vectors.
    variable->blockSize = storage ? end : AlignUp(end, kVectorBytes);
}

void InterfaceBuilder::AddMembers(Variable* variable, const TType& type, const std::string& prefix) {
    Place place;
    place.flags =
        (variable->flags & (kPerPatch | kPerVertex | kBlockArray)) | Interpolation(type.getQualifier());
    Path path;
    // This comparison and the one with Output below rely on the order of VariableKind: inputs and
    // outputs first, the two kinds of buffer blocks last.
    if (variable->kind >= VariableKind::UniformBlock) {
        // An array of blocks has its members described once: a block declared with [2][3] gets the
        // instances {2, 3}.
        variable->instances = Dimensions(type);
        AddUniformBlockMembers(variable, type, prefix);
        return;
    }
    if (variable->kind <= VariableKind::Output) {
        place.varying = true;
        variable->blockSize = BoxOf(type).height * kVectorBytes;
    }
    if (type.getBasicType() == EbtBlock) {
        place.flags |= kInBlock;
        AddFields(variable, type, prefix, &path, place);
    } else {
        AddValue(variable, type, variable->name, &path, place);
    }
}

void InterfaceBuilder::AddDeclared(const TIntermSymbol& declaration) {
    const TType& type = declaration.getType();
    const TQualifier& qualifier = type.getQualifier();
    symbolName = AccessCollector::NameOf(declaration);
    // Shared variables only add to the size of the shared memory: a uint and then a vec4 take 0 to
    // 4 and 16 to 32. They aren't part of the interface and leave at the next test.
    if (qualifier.storage == EvqShared) {
        uint32_t size = PlaceField(type, ElpStd430, false, &shader->sharedMemorySize);
        shader->sharedMemorySize += size;
    }
    if (!qualifier.isIo() || IsBuiltIn(symbolName, type)) return;
    declared.insert(symbolName);

    Variable variable;
    bool isBlock = type.getBasicType() == EbtBlock;
    if (qualifier.isPipeInput()) {
        variable.kind = VariableKind::Input;
    } else if (qualifier.isPipeOutput()) {
        variable.kind = VariableKind::Output;
    } else if (isBlock) {
        variable.kind =
            qualifier.storage == EvqBuffer ? VariableKind::StorageBlock : VariableKind::UniformBlock;
    }
    variable.name = OriginalName(isBlock ? type.getTypeName().c_str() : symbolName.c_str());
    variable.declaration = OriginalName(Declaration(type, shader->stage));
    variable.precisions = Precisions(type);
    // The empty path asks about the variable as a whole.
    variable.flags = accesses.Of(symbolName, {}).flags | (qualifier.patch ? kPerPatch : 0);
    if (shader->version == 100 && qualifier.invariant) variable.flags |= kInvariant;
    if (qualifier.hasLocation()) variable.location = qualifier.layoutLocation;
    if (qualifier.hasBinding()) variable.binding = qualifier.layoutBinding;
    if (qualifier.layoutPacking == ElpPacked) variable.flags |= kPacked;

    // Members are named after the block, not its instance: `uniform Light { vec4 color; } sun;`
    // gives Light.color. Without an instance name it is just color.
    std::string prefix = isBlock && !IsAnonymous(declaration.getName()) ? variable.name + "." : "";
    outerArray.clear();
    bool perVertex = qualifier.isArrayedIo(parsed.getStage());
    // Takes off the dimension over vertices or blocks, so that size and locations are those of one
    // element. AddMember puts it back into the dimensions. Arrays of buffer blocks and of plain
    // values stay whole.
    if (type.isArray() && (perVertex || (isBlock && variable.kind <= VariableKind::Output))) {
        variable.flags |= perVertex ? kPerVertex : kBlockArray;
        outerArray = {static_cast<uint32_t>(type.getOuterArraySize())};
        AddMembers(&variable, TType(type, 0), prefix);
    } else {
        AddMembers(&variable, type, prefix);
    }
    shader->variables.push_back(std::move(variable));
}

// Adds the built-in variables that the code uses; `symbol` is one, or a block of them.
void InterfaceBuilder::AddBuiltIns(const std::string& symbol, const TType& type) {
    const TQualifier& qualifier = type.getQualifier();
    Variable variable;
    variable.kind = qualifier.isPipeInput()    ? VariableKind::Input
                    : qualifier.isPipeOutput() ? VariableKind::Output
                                               : VariableKind::Uniform;
    variable.name = OriginalName(type.getBasicType() == EbtBlock ? type.getTypeName().c_str() : symbol);
    variable.flags = kBuiltIn | kUsed;
    symbolName = symbol;
    outerArray.clear();
    Path path;
    // Without packing, location or `varying`, built-in members get neither offsets nor locations.
    Place place;
    if (qualifier.patch) place.flags |= kPerPatch;
    if (type.getBasicType() == EbtBlock) {
        if (qualifier.isArrayedIo(parsed.getStage())) {
            place.flags |= kPerVertex;
            outerArray = {static_cast<uint32_t>(std::max(type.getOuterArraySize(), 0))};
        }
        std::string prefix = IsAnonymous(symbol.c_str()) ? "" : variable.name + ".";
        AddFields(&variable, type, prefix, &path, place);
    } else {
        AddValue(&variable, type, variable.name, &path, place);
    }
    // A built-in block comes with all its members, so a shader that uses only gl_Position keeps
    // just that one. A variable left with none is dropped below.
    std::erase_if(variable.members, [](const Member& member) { return !member.Used(); });
    for (Member& member : variable.members) member.flags |= kBuiltIn;
    if (!variable.members.empty()) shader->variables.push_back(std::move(variable));
}

void ReadStageLayout(const TIntermediate& parsed, Shader* shader) {
    for (int i = 0; i < 3; ++i) shader->localSize[i] = parsed.getLocalSize(i);
    // Reported as a link error, so the rest of the interface is still built.
    if (shader->stage == ToscStage::Compute && !parsed.isLocalSizeSet()) {
        shader->linkErrors += "ERROR: the compute shader declares no work group size\n";
    }
    // Both counts are negative when the shader doesn't declare them.
    shader->vertexCount = std::max(parsed.getVertices(), 0);
    shader->invocations = std::max(parsed.getInvocations(), 1);
    shader->earlyFragmentTests = parsed.getEarlyFragmentTests();
    uint32_t equations = parsed.getBlendEquations();
    // The bit for all equations is replaced by every bit below it, so that readers need to test
    // single equations only.
    shader->blendEquations = equations >> EBlendAllEquations & 1 ? (1u << EBlendAllEquations) - 1 : equations;
    // The parser keeps the input of geometry shaders and the domain of tessellation in one value.
    // Triangles can mean either, so both fields are set. Values not listed leave the defaults of
    // `shader`.
    switch (parsed.getInputPrimitive()) {
        case ElgLines:
            shader->geometryInput = VoskGeometryInput::Lines;
            break;
        case ElgTriangles:
            shader->geometryInput = VoskGeometryInput::Triangles;
            shader->tessDomain = VoskTessDomain::Triangles;
            break;
        case ElgLinesAdjacency:
            shader->geometryInput = VoskGeometryInput::LinesAdjacency;
            break;
        case ElgTrianglesAdjacency:
            shader->geometryInput = VoskGeometryInput::TrianglesAdjacency;
            break;
        case ElgIsolines:
            shader->tessDomain = VoskTessDomain::Isolines;
            break;
        default:
            break;
    }
    if (parsed.getOutputPrimitive() == ElgLineStrip) shader->geometryOutput = VoskGeometryOutput::LineStrip;
    if (parsed.getOutputPrimitive() == ElgTriangleStrip) {
        shader->geometryOutput = VoskGeometryOutput::TriangleStrip;
    }
    if (parsed.getVertexSpacing() == EvsFractionalOdd) shader->tessSpacing = VoskTessSpacing::FractionalOdd;
    if (parsed.getVertexSpacing() == EvsFractionalEven) shader->tessSpacing = VoskTessSpacing::FractionalEven;
    shader->tessClockwise = parsed.getVertexOrder() == EvoCw;
    shader->tessPoints = parsed.getPointMode();
}

}  // namespace

// On false, `shader` keeps what was filled in up to then, so its interface is incomplete.
// Exceptions other than out_of_range pass through to the caller.
bool BuildInterface(const TIntermediate& parsed, Shader* shader) {
    ReadStageLayout(parsed, shader);
    try {
        return InterfaceBuilder(parsed, shader).Build();
    } catch (const std::out_of_range&) {  // of varyings
        return false;
    }
}

}  // namespace tosc
