// How a shader's variables meet the hardware: constants, blocks and slots, and the registers that inputs
// arrive in and outputs leave from. The module and the link's records know a variable by the same name.

#include <algorithm>

#include "platform/compiler/codegenerator.h"
#include "platform/compiler/glslnames.h"

namespace tosc {
namespace {

using N = ToscNamedConstant;

// The hardware register of the input or output at a location; null when the link has left it out.
const VOSK_IO_SYMBOL* FindLocation(const VOSK_IO_SYMBOL* symbols, uint32_t count, uint32_t location) {
    // The search takes the first match, and a count of zero ends it before `symbols` is read.
    // Callers treat null as nothing to copy.
    const VOSK_IO_SYMBOL* found =
        std::ranges::find(symbols, symbols + count, location, &VOSK_IO_SYMBOL::location);
    return found != symbols + count ? found : nullptr;
}

// Gives the first sampler that `matches` accepts, as a pointer into the metadata itself, so it is
// valid as long as `symbols` is. Null means that no sampler fits.
const TOSC_GLSL_SYMBOL* FindSampler(const TOSC_METADATA_HWSHADER& symbols, auto matches) {
    std::span samplers = SymbolsOf(symbols, kToscListSamplers);
    auto found = std::ranges::find_if(samplers, matches);
    return found != samplers.end() ? &*found : nullptr;
}

// Relies on the enumerators from BVec2 to BVec4 being consecutive; a type put between them would
// count as a bool here and be normalised by SetUniform.
bool IsBool(ToscType type) {
    return type == ToscType::Bool || (type >= ToscType::BVec2 && type <= ToscType::BVec4);
}

}  // namespace

// A block is known by the name of its type.
const Variable* CodeGenerator::FindVariable(Id id, VariableKind kind) const {
    // `pointers` must already have an entry for the id, or at() throws. Arrays are stripped first
    // so that an array of blocks is found by its block type. The kind is compared too, since one
    // name may stand for both an input and an output. Null means that the link has no record of
    // the variable.
    Id type = module.WithoutArrays(pointers.at(id).type);
    std::string name = module.Name(module.IsBlock(type) ? type : id);
    auto found = std::ranges::find_if(shader.variables, [&](const Variable& variable) {
        return variable.kind == kind && variable.name == name;
    });
    return found != shader.variables.end() ? &*found : nullptr;
}

// Splits a variable's registers along its type and builds the name of each part on the way, to
// pair the part with the link's record of that name. Parts without a record are skipped, as is a
// variable that FindVariable doesn't know, so `action` sees just what the link has kept.
void CodeGenerator::ForEachLeaf(Id id, Value registers, VariableKind kind,
                                const std::function<void(const Leaf&)>& action) {
    const Variable* variable = FindVariable(id, kind);
    if (!variable) return;
    // The keys are views of the names in `variable->members`, which outlive this map.
    std::unordered_map<std::string_view, const Member*> members;
    for (const Member& member : variable->members) members[member.name] = &member;

    // The lambda gets itself as `self`, as it has no other way to recurse. `name` and `value`
    // narrow together: whatever is appended to the name, Part takes the matching registers.
    auto walk = [&](auto& self, Id typeId, const std::string& name, Value value, uint32_t instance) -> void {
        const SpirvType& type = module.Type(typeId);
        // Arrays are looked through here, so an array of scalars or vectors remains one leaf, and
        // Leaf::Vectors() counts its elements. Just arrays of structs are taken apart.
        if (module.Type(module.WithoutArrays(typeId)).op != spv::OpTypeStruct) {
            auto found = members.find(name);
            if (found == members.end()) return;
            const Member& member = *found->second;
            // The slot is that of the block's first instance, counted in words. With 4-byte words,
            // slot 4 and a block size of 32 bytes, instance 2 begins at 4 + 2 * 32 / 4 = 20. A
            // negative slot makes the result meaningless, so users of `component` have to test the
            // slot first.
            action({member, value, member.slot + instance * variable->blockSize / kWordBytes});
        } else if (type.IsArray()) {
            bool ofBlocks = module.IsBlock(type.element);
            for (uint32_t i = 0; i < std::min(type.length, value.count); ++i) {
                // Instances of a block share one set of member records, so the name gets no
                // subscript and the index travels on as `instance`. Elements of other arrays have
                // records of their own, with the subscript in the name.
                self(self, type.element, ofBlocks ? name : name + Subscript(i), Part(value, typeId, {&i, 1}),
                     ofBlocks ? i : instance);
            }
        } else {
            for (uint32_t i = 0; i < type.members.size(); ++i) {
                self(self, type.members[i], (name.empty() ? "" : name + ".") + module.MemberName(typeId, i),
                     Part(value, typeId, {&i, 1}), instance);
            }
        }
    };
    // A block without an instance name is nameless in the module, and its members are recorded by
    // their bare names. Otherwise names start with the record's name, which for a block is that of
    // its type: `Block.color`, not `instance.color`.
    walk(walk, pointers.at(id).type, module.Name(id).empty() ? "" : variable->name, registers, 0);
}

// Gives a global variable its place. Shared variables and blocks become pointers into memory and
// return early, as do the inputs and outputs that DeclareVertices takes over; the rest get
// registers from Translate. The operands are those of OpVariable: pointer type, result id, storage
// class.
void CodeGenerator::DeclareGlobal(In in) {
    Id id = in[1], type = module.Type(in[0]).element;
    auto storage = spv::StorageClass(in[2]);
    if (storage == spv::StorageClassWorkgroup) {
        Packing packing{.std430 = true};
        MemoryLayout layout = module.LayoutOf(type, packing);
        // `sharedBytes` is both the size so far and the offset of the next variable: after one of
        // 16 bytes at 0, the next begins at 16. The offset must therefore be read before the size
        // is added.
        pointers[id] = {.type = type,
                        .space = KestrixSpace::Shared,
                        .offset = code.header.sharedBytes,
                        .packing = packing};
        code.header.sharedBytes += layout.size;
        return;
    }
    if (storage == spv::StorageClassUniform) {
        // The entry has to exist before FindVariable is called, which looks up the id in
        // `pointers`. It starts as a uniform block and is changed below if it turns out to be a
        // storage block.
        Pointer& pointer =
            pointers[id] = {.type = type, .space = KestrixSpace::Uniform, .selectsBlock = true};
        bool isStorage = module.IsStorageBlock(module.WithoutArrays(type));
        const Variable* variable =
            FindVariable(id, isStorage ? VariableKind::StorageBlock : VariableKind::UniformBlock);
        // A block that the link has no record of keeps its entry, but with an empty slot.
        if (!variable) return;
        pointer.slot = code.Constant(variable->slots.at(0));
        pointer.packing.std430 = variable->IsStd430();
        if (!isStorage) return;
        pointer.space = KestrixSpace::Storage;
        // A negative index would become a huge unsigned one, so it is replaced by 0.
        pointer.lengthIndex = std::max(variable->lengthIndices.at(0), 0);
        return;
    }

    if (storage == spv::StorageClassInput && DeclareVertices(id, type, VariableKind::Input)) return;
    if (storage == spv::StorageClassOutput && DeclareVertices(id, type, VariableKind::Output)) return;
    // Translate makes the entry in `pointers` that the next line fetches.
    Translate(in);
    Pointer& pointer = pointers.at(id);
    // WriteOutputs goes through this list, so an output that returned above isn't copied by it.
    if (storage == spv::StorageClassOutput) outputs.push_back(id);
    if (storage == spv::StorageClassInput) inputs.push_back(id);
    pointer.readOnly = storage != spv::StorageClassOutput && storage != spv::StorageClassPrivate;
    // Uniforms outside blocks are loaded right at their declaration. FindVariable can't give null
    // in the action, because ForEachLeaf has already found the same variable.
    if (storage == spv::StorageClassUniformConstant || storage == spv::StorageClassAtomicCounter) {
        ForEachLeaf(id, {pointer.offset, module.Type(type).words}, VariableKind::Uniform,
                    [&](const Leaf& leaf) { SetUniform(*FindVariable(id, VariableKind::Uniform), leaf); });
    }
}

// What the constant storage has no room for is read from the block's buffer.
void CodeGenerator::LoadDriverBlock(uint32_t slot, uint32_t offset, Value to) {
    for (const VOSK_CONSTANT_CACHE_ENTRY& entry :
         std::span(hardware.constantCache, hardware.constantCacheCount)) {
        // The value must lie wholly in the cached part, as it isn't split between the two sources.
        // With 4-byte words and vectors of four, a vec4 at byte 32 needs 8 + 4 = 12 words, so an
        // entry of 3 vectors serves it and one of 2 doesn't. With destination 5 it is read from
        // component 5 * 4 + 8 = 28.
        if (entry.buffer == slot && offset / kWordBytes + to.count <= entry.size * kVectorComponents) {
            return code.Emit({Op::LoadConstant, 0, to.count, to.reg, 0, 0, 0,
                              entry.destination * kVectorComponents + offset / kWordBytes});
        }
    }
    // Here the last operand is a byte offset, whereas LoadConstant above takes a component index.
    code.Emit({Op::Load, uint16_t(KestrixSpace::Uniform), to.count, to.reg, code.Constant(slot).reg,
               code.Constant(0).reg, 0, offset});
}

// Only code that can't be reached asks for a constant that the shader doesn't have.
Value CodeGenerator::Named(ToscNamedConstant id) const {
    auto found = std::ranges::find(namedConstants, id, &NamedConstant::id);
    if (found == namedConstants.end()) return {0, 1};
    // Offsets and sizes are recorded in bytes, but a Value counts registers of one word: 16 bytes
    // at offset 32 are words 8 to 11. The block must have its registers before a constant is asked
    // for.
    return namedConstantBlock.Part(found->offset / kWordBytes, found->size / kWordBytes);
}

void CodeGenerator::SetUniform(const Variable& variable, const Leaf& leaf) {
    const Member& member = leaf.member;
    // An unused member has nothing loaded, so its registers hold nothing meaningful.
    if (!member.Used()) return;
    // GLSL declares this as a uniform, but the value comes from an instruction and not from the
    // uniform buffer.
    if (member.name == "gl_NumSamples") return code.Emit({.op = Op::SampleCount, .d = leaf.value.reg});
    if (!IsOpaque(member.type)) {
        LoadDriverBlock(kVoskSlotDefaultUniforms, member.offset, leaf.value);
        // The comparison turns any nonzero word into the one value that INotEqual gives for true.
        // It works in place, so it must follow the load.
        if (IsBool(member.type)) code.ComputeInto(leaf.value, Op::INotEqual, leaf.value, code.Constant(0));
        return;
    }
    for (uint32_t i = 0; i < leaf.value.count; ++i) {
        // An atomic counter is named by its binding in the upper 16 bits and its byte offset in
        // the lower: binding 2, offset 4, element 1 gives 2 << 16 | 8 = 0x20008. The offset must
        // stay below 65536 or it would run into the binding. Other opaque types get consecutive
        // slots, one per element.
        uint32_t counter = std::max(variable.binding, 0) << 16 | (member.offset + i * kWordBytes);
        code.Move(leaf.value[i],
                  code.Constant(member.type == ToscType::AtomicCounter ? counter : member.slot + i));
    }
}

void CodeGenerator::Interpolate(Value to, uint32_t location, KestrixPlace place, Value argument,
                                uint32_t flags) {
    // Of the member's flags, kLinear alone matters here. `location` counts components, not
    // vectors.
    auto mode = uint16_t(uint16_t(place) | (flags & kLinear ? kKestrixNoPerspective : 0));
    code.Emit({Op::Interpolate, mode, to.count, to.reg, argument.reg, 0, 0, location});
}

void CodeGenerator::InterpolateLeaf(const Leaf& leaf, KestrixPlace place, Value argument) {
    // A negative slot means there is no varying to read, and `leaf.component` would be derived
    // from it.
    if (leaf.member.slot < 0 || !leaf.member.Used()) return;
    for (uint32_t i = 0; i < leaf.Vectors(); ++i) {
        // Each vector begins a new location whatever its width: three vec3s from component 8 begin
        // at 8, 12 and 16.
        Interpolate(leaf.Vector(i), leaf.component + i * kVectorComponents, place, argument,
                    leaf.member.flags);
    }
}

// The index may be known only when the shader runs: the whole variable is evaluated again, in a copy.
Value CodeGenerator::InterpolateAt(Id id, KestrixPlace place, Value argument) {
    Pointer pointer = pointers.at(id);
    const Pointer& whole = pointers.at(pointer.variable);
    Value copy = code.Allocate(module.Type(whole.type).words);
    ForEachLeaf(pointer.variable, copy, VariableKind::Input,
                [&](const Leaf& leaf) { InterpolateLeaf(leaf, place, argument); });
    // The copy is laid out like the variable, so the pointer is moved by the distance between them
    // and a dynamic offset still holds. With the variable at 40, the pointer at 42 and the copy at
    // 100, the load begins at 102.
    pointer.offset += copy.reg - whole.offset;
    return Load(pointer);
}

Value CodeGenerator::FetchPixel(uint32_t slot) {
    Value texel = code.Allocate(kVectorComponents);
    code.Emit({Op::FetchPixel, 0, texel.count, texel.reg, code.Constant(slot).reg});
    // The flag is for the whole shader, and it is set as soon as the instruction is emitted, even
    // if a jump skips the fetch at run time.
    code.header.flags |= kKestrixCodePerSample;
    return texel;
}

// Fills a variable that starts with what the framebuffer holds; any other is left alone.
void CodeGenerator::ReadFramebuffer(const Leaf& leaf) {
    const TOSC_GLSL_SYMBOL* symbol = FindSampler(symbols, [&](const TOSC_GLSL_SYMBOL& each) {
        return each.flags & kToscSymbolFramebufferFetch && leaf.member.name == each.name;
    });
    if (!symbol) return;
    uint32_t slot = symbol->fetchSlot;
    for (uint32_t i = 0; i < std::min(leaf.Vectors(), kVoskMaxColorOutputs); ++i) {
        // For an array, the mask tells which elements are read, and the slot advances only for
        // those. With mask 0b101 and first slot 6, element 0 reads slot 6, element 2 reads slot 7
        // and element 1 is left alone.
        if (!leaf.member.dimensions.empty() && !(symbol->maskOrStride >> i & 1)) continue;
        // Stencil arrives as an integer, and a move would keep its bits, so a float variable needs
        // a conversion.
        bool toFloat = leaf.member.name == "gl_LastFragStencilARM" && leaf.member.type == ToscType::Float;
        code.ComputeInto(leaf.Vector(i), toFloat ? Op::UToF : Op::Move, FetchPixel(slot++));
    }
}

// The hardware counts rows of memory; the orientation is meant for a y that runs the other way.
Value CodeGenerator::FragCoord() {
    const VOSK_FRAGMENT_DATA& fragment = hardware.fragment;
    Value xy{fragment.coordXYReg, 2}, orientation = Named(N::FragCoordOrientation);
    // `orientation` holds the two rows of a matrix that is applied to (x, -y) before the origin is
    // added. With rows (1, 0) and (0, 1) and origin (0, 600), a hardware y of 10.5 becomes -10.5
    // and then 589.5. Depth and w pass through unchanged.
    Value position = code.Join({xy[0], code.Compute(Op::FNegate, xy[1])});
    Value turned =
        code.Join({code.Dot(orientation.Part(0, 2), position), code.Dot(orientation.Part(2, 2), position)});
    return code.Join({code.Compute(Op::FAdd, turned, Named(N::FragCoordOrigin)), {fragment.coordZWReg, 2}});
}

Value CodeGenerator::PrimitiveId() {
    Value id = code.Allocate(1);
    code.Emit({.op = Op::PrimitiveId, .d = id.reg});
    return id;
}

// The result may be a hardware register itself and not a copy, so ReadInput moves it to the
// variable's registers. With nullopt, ReadInput goes on to the inputs that it handles by name.
std::optional<Value> CodeGenerator::BuiltInInput(const std::string& name) {
    if (name == "gl_ViewID_OVR") return Named(N::ViewIndex);
    if (name == "gl_PatchVerticesIn") return Named(N::PatchVertexCount);
    if (shader.stage == ToscStage::Vertex) {
        if (name == "gl_InstanceID") return Value{hardware.vertex.instanceIdReg, 1};
        if (name == "gl_VertexID")
            return code.Compute(Op::IAdd, {hardware.vertex.vertexIdReg, 1}, Named(N::VertexBase));
    } else if (shader.stage == ToscStage::TessControl) {
        if (name == "gl_InvocationID") return Value{hardware.tessControl.invocationIdReg, 1};
        if (name == "gl_PrimitiveID") return PrimitiveId();
    } else if (shader.stage == ToscStage::TessEvaluation) {
        const VOSK_TESS_EVALUATION_DATA& evaluation = hardware.tessEvaluation;
        if (name == "gl_PrimitiveID") return Value{evaluation.primitiveIdReg, 1};
        if (name == "gl_TessCoord") {
            Value x{evaluation.tessCoordXReg, 1}, y{evaluation.tessCoordYReg, 1};
            bool triangles = shader.tessDomain == VoskTessDomain::Triangles;
            // Barycentric coordinates add up to 1, so the third follows from the others: 0.25 and
            // 0.5 leave 0.25. Other domains have 0 there.
            Value rest = code.Compute(Op::FSub, code.Compute(Op::FSub, code.Float(1), x), y);
            return code.Join({x, y, triangles ? rest : code.Float(0)});
        }
    } else if (shader.stage == ToscStage::Geometry) {
        if (name == "gl_InvocationID") return Value{hardware.geometry.invocationIdReg, 1};
        if (name == "gl_PrimitiveIDIn") return PrimitiveId();
    } else if (shader.stage == ToscStage::Compute) {
        Value group{hardware.compute.workGroupIdReg, 3}, local{hardware.compute.localInvocationIdReg, 3};
        auto size = [&](uint32_t axis) { return code.Constant(shader.localSize[axis]); };
        auto multiplyAdd = [&](Value a, Value b, Value c) {
            return code.Compute(Op::IAdd, code.Compute(Op::IMul, a, b), c);
        };
        if (name == "gl_NumWorkGroups") return Named(N::WorkGroupCount);
        if (name == "gl_WorkGroupID") return group;
        if (name == "gl_LocalInvocationID") return local;
        // Per axis: group 2 of size 8 with local id 3 gives 2 * 8 + 3 = 19.
        if (name == "gl_GlobalInvocationID")
            return multiplyAdd(group, code.Join({size(0), size(1), size(2)}), local);
        // Counts x fastest, then y, then z. With local size (8, 4, 2) and local id (3, 2, 1) this
        // is (1 * 4 + 2) * 8 + 3 = 51.
        if (name == "gl_LocalInvocationIndex")
            return multiplyAdd(multiplyAdd(local[2], size(1), local[1]), size(0), local[0]);
    } else {
        const VOSK_FRAGMENT_DATA& fragment = hardware.fragment;
        if (name == "gl_FragCoord") return FragCoord();
        if (name == "gl_FrontFacing") return Value{fragment.faceReg, 1};
        if (name == "gl_SampleID") return Value{fragment.sampleIdReg, 1};
        if (name == "gl_SampleMaskIn") return Value{fragment.sampleMaskReg, 1};
        if (name == "gl_SamplePosition") {
            Value position{fragment.samplePositionReg, 2}, half = code.Float(0.5f);
            // Mirrors y about the pixel's centre when the direction is -1: 0.125 becomes (0.125 -
            // 0.5) * -1 + 0.5 = 0.875. A direction of 1 leaves it as it was.
            Value down = code.Compute(Op::FSub, position[1], half);
            return code.Join(
                {position[0], code.Compute(Op::FMad, down, Named(N::FramebufferYDirection), half)});
        }
    }
    return std::nullopt;
}

// The order of the tests matters. BuiltInInput goes before the comparisons by name, so
// gl_PrimitiveID is interpolated just where the stage has no other source for it, as in a fragment
// shader.
void CodeGenerator::ReadInput(const Leaf& leaf) {
    const Member& member = leaf.member;
    if (!member.Used()) return;
    if (shader.stage == ToscStage::Vertex && member.location >= 0) {
        for (uint32_t i = 0; i < leaf.Vectors(); ++i) {
            // An input of several vectors takes consecutive locations, and each is looked up by
            // itself since the link may have left out some.
            const VOSK_IO_SYMBOL* input =
                FindLocation(hardware.vertex.inputs, hardware.vertex.inputCount, member.location + i);
            if (input) code.Move(leaf.Vector(i), {input->reg, kVectorComponents});
        }
    } else if (!(member.flags & kBuiltIn)) {
        // `sample` is tested first and so wins over `centroid`.
        InterpolateLeaf(leaf,
                        member.flags & kSample     ? KestrixPlace::OwnSample
                        : member.flags & kCentroid ? KestrixPlace::Centroid
                                                   : KestrixPlace::Center,
                        {});
    } else if (std::optional<Value> value = BuiltInInput(member.name)) {
        code.Move(leaf.value, *value);
    } else if (member.name == "gl_HelperInvocation") {
        code.Emit({.op = Op::IsHelper, .d = leaf.value.reg});
    } else if (member.name == "gl_Layer") {
        code.Emit({.op = Op::Layer, .d = leaf.value.reg});
    } else if (member.name == "gl_PointCoord") {
        Interpolate(leaf.value, linked.varyings.pointCoord, KestrixPlace::Center);
    } else if (member.name == "gl_PrimitiveID") {
        Interpolate(leaf.value, linked.varyings.primitiveId, KestrixPlace::Center);
    } else if (member.name == "gl_ClipDistance" || member.name == "gl_CullDistance") {
        // `clip` counts vectors, and cull distances come right after the clip distances. With
        // vectors of four, `clip` at 3 and two clip distances, the cull distances begin at
        // component 14.
        uint32_t first = member.name == "gl_CullDistance" ? linked.varyings.clipDistances : 0;
        Interpolate(leaf.value.Part(0, shader.DistanceCount(member.name.c_str())),
                    kVectorComponents * linked.varyings.clip + first, KestrixPlace::Center);
    } else {
        ReadFramebuffer(leaf);
    }
}

// The result refers to `hardware` and copies neither the varyings nor the clip data. For a
// geometry shader these are the varyings of the first stream.
CodeGenerator::OutputRegisters CodeGenerator::Outputs() const {
    if (shader.stage == ToscStage::Geometry) {
        const VOSK_GEOMETRY_DATA& stage = hardware.geometry;
        return {stage.positionReg,
                stage.pointSizeReg,
                {stage.streams->outputs, stage.streams->outputCount},
                stage.clip};
    }
    auto of = [](const auto& stage) -> OutputRegisters {
        return {stage.positionReg, stage.pointSizeReg, {stage.outputs, stage.outputCount}, stage.clip};
    };
    // Whatever isn't a geometry or evaluation shader is taken for a vertex shader; WriteOutput
    // turns fragment shaders away before it asks.
    return shader.stage == ToscStage::TessEvaluation ? of(hardware.tessEvaluation) : of(hardware.vertex);
}

// Until this runs, the outputs collected by DeclareGlobal live in registers of their own, where
// the shader can read and rewrite them.
void CodeGenerator::WriteOutputs() {
    for (Id id : outputs) {
        ForEachLeaf(id, RegistersOf(id), VariableKind::Output, [&](auto& leaf) { WriteOutput(leaf); });
    }
}

// Cull distances follow the clip distances.
void CodeGenerator::WriteDistances(const Leaf& leaf, uint32_t first) {
    // The reference outlives the temporary that Outputs() returns, because it refers to
    // `hardware`.
    const VOSK_CLIP_DATA& clip = Outputs().clip;
    for (uint32_t i = 0; i < shader.DistanceCount(leaf.member.name.c_str()); ++i) {
        // With vectors of four, `first` 3 and i 2 give distance 5, in component 1 of vector 1.
        // Distances beyond the vectors that the hardware has are dropped.
        uint32_t vector = (first + i) / kVectorComponents;
        if (vector < clip.slotCount)
            code.Move({clip.regs[vector] + (first + i) % kVectorComponents, 1}, leaf.value[i]);
    }
}

void CodeGenerator::WriteOutput(const Leaf& leaf) {
    if (shader.stage == ToscStage::Fragment) return WriteFragmentOutput(leaf);
    const Member& member = leaf.member;
    const OutputRegisters registers = Outputs();
    auto find = [&](uint32_t location) {
        return FindLocation(registers.varyings.data(), registers.varyings.size(), location);
    };
    if (member.name == "gl_Position") {
        code.Move({registers.position, kVectorComponents}, leaf.value);
    } else if (member.name == "gl_PointSize") {
        code.ComputeInto({registers.pointSize, 1}, Op::FMul, leaf.value, Named(N::PointSizeScale));
    } else if (member.name == "gl_Layer") {
        code.Move({hardware.geometry.systemOutputs->layerReg, 1}, leaf.value);
    } else if (member.name == "gl_PrimitiveID") {
        // The location counts components while the hardware's symbols count vectors: with vectors
        // of four, 9 is component 1 of vector 2.
        uint32_t location = linked.varyings.primitiveId;
        if (const VOSK_IO_SYMBOL* output = find(location / kVectorComponents))
            code.Move({output->reg + location % kVectorComponents, 1}, leaf.value);
    } else if (member.name == "gl_ClipDistance") {
        WriteDistances(leaf, 0);
    } else if (member.name == "gl_CullDistance") {
        WriteDistances(leaf, shader.DistanceCount("gl_ClipDistance"));
    } else if (member.slot >= 0) {
        for (uint32_t i = 0; i < leaf.Vectors(); ++i) {
            // A varying may begin within a vector: a vec2 at component 6 goes to the last two
            // registers of location 1.
            uint32_t component = leaf.component + i * kVectorComponents;
            const VOSK_IO_SYMBOL* output = find(component / kVectorComponents);
            if (output)
                code.Move({output->reg + component % kVectorComponents, leaf.Vector(i).count},
                          leaf.Vector(i));
        }
    }
}

void CodeGenerator::WriteFragmentOutput(const Leaf& leaf) {
    const Member& member = leaf.member;
    const VOSK_FRAGMENT_DATA& fragment = hardware.fragment;
    if (member.name == "gl_FragDepth") return code.Move({fragment.depthReg, 1}, leaf.value);
    if (member.name == "gl_SampleMask") return code.Move({fragment.sampleMaskOutReg, 1}, leaf.value[0]);
    if (member.slot < 0 || !member.Used()) return;

    const TOSC_GLSL_SYMBOL* blend = FindSampler(
        symbols, [](const TOSC_GLSL_SYMBOL& each) { return each.flags & kToscSymbolAdvancedBlend; });
    for (uint32_t i = 0; i < leaf.Vectors(); ++i) {
        // For a color output the slot is the location itself, not a component as for varyings.
        const VOSK_IO_SYMBOL* output =
            FindLocation(fragment.colorOutputs, fragment.colorOutputCount, member.slot + i);
        if (!output) continue;
        // The color must be in its register before the blending below, which takes it from there
        // and puts the result in the same place.
        code.Move({output->reg, leaf.Vector(i).count}, leaf.Vector(i));
        if (!blend || output->location != 0) continue;

        // Without an equation the driver hasn't bound the framebuffer for reading.
        constexpr Id kBlended = 0;  // no id of the module
        Value equation = Named(N::BlendEquation);
        // The equation is known when the shader runs, so the jump is part of the code: an equation
        // of 0 keeps the color as moved above. FetchPixel emits its instruction after the jump, so
        // it is skipped as well.
        code.JumpTo(kBlended, {.op = Op::JumpIf, .a = code.Compute(Op::LogicalNot, equation).reg});
        code.Emit({Op::BlendAdvanced, 0, kVectorComponents, output->reg, output->reg,
                   FetchPixel(blend->fetchSlot).reg, equation.reg});
        code.Place(kBlended);
    }
}

void CodeGenerator::SetFlags() {
    if (shader.stage != ToscStage::Fragment) return;
    const VOSK_FRAGMENT_DATA& fragment = hardware.fragment;
    constexpr uint32_t kAtSamples =
        1u << uint32_t(VoskBarycentric::Sample) | 1u << uint32_t(VoskBarycentric::LinearSample);
    // Interpolation at samples makes the shader run per sample, and so does any sample flag but
    // the one for reading the sample mask. The flag is added with |=, since FetchPixel may have
    // set it already.
    if (fragment.barycentricMask & kAtSamples || fragment.sampleFlags & ~kVoskFragmentReadsSampleMask) {
        code.header.flags |= kKestrixCodePerSample;
    }
}

}  // namespace tosc
