#pragma once

#include <functional>
#include <optional>

#include "platform/compiler/codebuilder.h"
#include "platform/compiler/linker.h"
#include "platform/compiler/namedconstants.h"
#include "platform/compiler/shader.h"
#include "platform/compiler/spirvmodule.h"

namespace tosc {

// What a control shader leaves of a patch: its levels, bounding box and per-patch outputs, and behind them
// the vertices. Each of these begins with so many vectors for the built-in values.
constexpr uint32_t kPatchBuiltInVectors = 8;
constexpr uint32_t kPatchVertexBuiltInVectors = sizeof(KestrixVertexBuiltIns) / kVectorBytes;

// Turns the SPIR-V of a shader into the GPU's code (kestrixisa.h), now that the link has given each variable
// its place. Nothing is optimised. The language has no recursion, so every value and variable has registers
// of its own; uniforms outside blocks are copied to theirs by the setup code.
class CodeGenerator {
public:
    // `hardware` is complete but for the code.
    CodeGenerator(const Shader& shader, const Program& program, const TOSC_METADATA_HWSHADER& symbols,
                  const VOSK_METADATA_HWSHADER& hardware, const LinkedProgram& linked);

    std::vector<uint32_t> Generate();

private:
    using Op = KestrixOp;
    using In = const SpirvInstruction&;

    struct Pointer {
        Id type = 0;                        // of what it points to
        std::optional<KestrixSpace> space;  // none: registers
        uint32_t offset = 0;                // a register, or a byte
        Value dynamicOffset;                // is added, unless it is empty
        bool readOnly = false;
        Id variable = 0;

        // In memory.
        Value slot;
        Packing packing;
        uint32_t componentStride = 4;  // more in the column of a row-major matrix
        bool selectsBlock = false;     // points to an array of blocks
        bool selectsVertex = false;    // points to the values of all vertices
        uint32_t lengthIndex = 0;      // of a storage block, in the named constant of array lengths
    };
    struct Function {
        std::vector<Value> parameters;  // of a pointer, the number of a register
        Value result, returnAddress;
    };
    // What GL knows as one input, output or uniform, or one instance's part of it in an array of blocks.
    struct Leaf {
        const Member& member;
        Value value;
        uint32_t component;  // of an input or output: the varying component at which it begins

        uint32_t Vectors() const { return value.count / ComponentCount(member.type); }
        Value Vector(uint32_t i) const {
            return value.Part(i * ComponentCount(member.type), ComponentCount(member.type));
        }
    };
    // Of a stage that may come last before the rasterizer.
    struct OutputRegisters {
        uint32_t position, pointSize;
        std::span<const VOSK_IO_SYMBOL> varyings;
        const VOSK_CLIP_DATA& clip;
    };
    struct Lookup {
        Value arguments;  // a KestrixTextureArguments
        uint16_t mode = 0;
        Value cornerOffsets;  // of a gather with an offset for each corner
    };

    // codegenerator.cpp: functions, control flow, composites and memory.
    void DeclareFunctions();
    void Translate(In in);
    void Branch(In in);
    void Call(In in);
    Value Part(Value composite, Id type, std::span<const uint32_t> indices) const;
    Value Scaled(Value base, Id index, uint32_t length, uint32_t stride);
    void Step(Pointer& pointer, Id index);
    void Transfer(Op op, const Pointer& pointer, Value value);
    Value Load(const Pointer& pointer);
    void Store(const Pointer& pointer, Value value);
    Value Atomic(In in);
    Value OrZero(Value value) { return value.count ? value : code.Constant(0); }  // for an empty one
    Value ValueOf(Id id) const { return values.at(id); }
    Value RegistersOf(Id variable) const {
        const Pointer& pointer = pointers.at(variable);
        return {pointer.offset, module.Type(pointer.type).words};
    }
    const SpirvType& TypeOf(Id value) const { return module.Type(valueTypes.at(value)); }

    // codegenerator_math.cpp
    std::optional<Value> Arithmetic(In in);
    Value Extended(In in);
    Value Derivative(Op op, Value value);
    Value MatrixTimesVector(Value matrix, Value vector);
    Value Determinant(Value matrix, uint32_t size, uint32_t columns, uint32_t rows);
    Value Inverse(Value matrix, uint32_t size);

    // codegenerator_textures.cpp
    Value Texture(In in);
    Lookup TextureArguments(In in);
    void SetArgument(Value arguments, uint32_t word, Value value);
    Value TextureSize(In in);
    Value ImageCoordinates(Id coordinates);
    static KestrixSpace ImageSpace(const SpirvType& image);

    // codegenerator_vertices.cpp: what tessellation and geometry shaders have of a primitive.
    bool DeclareVertices(Id id, Id type, VariableKind kind);
    void SelectVertex(Pointer& pointer, Value index);
    Value PatchVertexCount();
    void LocatePatch();
    void HandOnLevels();

    // codegenerator_interface.cpp: how the variables meet the hardware.
    void DeclareGlobal(In in);
    const Variable* FindVariable(Id id, VariableKind kind) const;
    void ForEachLeaf(Id id, Value registers, VariableKind kind,
                     const std::function<void(const Leaf&)>& action);
    void LoadDriverBlock(uint32_t slot, uint32_t offset, Value to);
    Value Named(ToscNamedConstant id) const;
    void SetUniform(const Variable& variable, const Leaf& leaf);
    void Interpolate(Value to, uint32_t location, KestrixPlace place, Value argument = {},
                     uint32_t flags = 0);
    void InterpolateLeaf(const Leaf& leaf, KestrixPlace place, Value argument);
    Value InterpolateAt(Id pointer, KestrixPlace place, Value argument);
    Value FetchPixel(uint32_t slot);
    void ReadFramebuffer(const Leaf& leaf);
    void ReadInput(const Leaf& leaf);
    std::optional<Value> BuiltInInput(const std::string& name);
    Value PrimitiveId();
    Value FragCoord();
    OutputRegisters Outputs() const;
    void WriteOutputs();
    void WriteOutput(const Leaf& leaf);
    void WriteFragmentOutput(const Leaf& leaf);
    void WriteDistances(const Leaf& leaf, uint32_t first);
    void SetFlags();

    const Shader& shader;
    const TOSC_METADATA_HWSHADER& symbols;
    const VOSK_METADATA_HWSHADER& hardware;
    const LinkedProgram& linked;
    const std::vector<NamedConstant> namedConstants;
    const SpirvModule module;
    CodeBuilder code;

    std::unordered_map<Id, Value> values;
    std::unordered_map<Id, Id> valueTypes;
    std::unordered_map<Id, Pointer> pointers;
    std::unordered_map<Id, Function> functions;
    std::multimap<Id, std::pair<Id, Id>> phiMoves;  // by the block that they leave: to, from
    const Function* function = nullptr;
    Id block = 0;

    std::vector<Id> inputs, outputs;
    Value namedConstantBlock;
    Value patch;  // where in the parameter buffer it begins
};

}  // namespace tosc
