/*
 * Translates the SPIR-V of one shader into instructions for the GPU. Results are kept by id, as
 * registers in `values` or as descriptions of a place in `pointers`, and loads and stores turn
 * such a description into moves or memory instructions. Generate sets the order: globals go into
 * setup, functions get their registers, main reads the inputs, calls the entry point and writes
 * the outputs, and the function bodies follow. An instruction inside a function that has no
 * translation ends in an exception.
 */
#include "platform/compiler/codegenerator.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace tosc {

CodeGenerator::CodeGenerator(const Shader& shader, const Program& program,
                             const TOSC_METADATA_HWSHADER& symbols, const VOSK_METADATA_HWSHADER& hardware,
                             const LinkedProgram& linked)
    : shader(shader),
      symbols(symbols),
      hardware(hardware),
      linked(linked),
      namedConstants(NamedConstantsOf(shader, program)),
      module(shader.code) {}

std::vector<uint32_t> CodeGenerator::Generate() {
    code.inSetup = true;
    if (!namedConstants.empty()) {
        // Takes the constants to be sorted by offset, so that the last one ends the block. Offsets
        // and sizes are in bytes: a last one at 16 with size 8 makes 24 / 4 = 6 registers.
        namedConstantBlock = code.Allocate((namedConstants.back().offset + namedConstants.back().size) / 4);
        LoadDriverBlock(kVoskSlotNamedConstants, 0, namedConstantBlock);
    }
    patch = code.Allocate(1);
    auto next = module.Instructions().begin(), end = module.Instructions().end();
    // Stops at the first function and keeps its place, since the bodies are translated from there
    // further down.
    for (; next != end && next->op != spv::OpFunction; ++next) {
        next->op == spv::OpVariable ? DeclareGlobal(*next) : Translate(*next);
    }
    code.inSetup = false;
    // Must come before the call of the entry point and before the bodies, which expect functions
    // and phis to have their registers.
    DeclareFunctions();

    bool isControl = shader.stage == ToscStage::TessControl;
    if (isControl || shader.stage == ToscStage::TessEvaluation) LocatePatch();
    for (Id id : inputs)
        ForEachLeaf(id, RegistersOf(id), VariableKind::Input, [&](auto& leaf) { ReadInput(leaf); });
    for (Id id : outputs) {
        ForEachLeaf(id, RegistersOf(id), VariableKind::Output, [&](auto& leaf) { ReadFramebuffer(leaf); });
    }
    // Calling the entry point instead of running into it brings each return in it back here, to
    // the code that writes the outputs.
    code.JumpTo(module.EntryPoint(),
                {.op = Op::Call, .d = functions.at(module.EntryPoint()).returnAddress.reg});
    if (isControl) HandOnLevels();
    if (shader.stage != ToscStage::Geometry) WriteOutputs();
    // Keeps main from running on into the function bodies placed behind it.
    code.Emit({Op::End});

    for (; next != end; ++next) Translate(*next);
    SetFlags();
    return code.Finish();
}

// A call may come before its function, and a block before the phi that it feeds.
void CodeGenerator::DeclareFunctions() {
    Function* declared = nullptr;
    for (In in : module.Instructions()) {
        if (in.op == spv::OpFunction) {
            // One set of registers for each function is enough, because GLSL has no recursion.
            declared = &(functions[in[1]] = {{}, code.Allocate(module.Type(in[0]).words), code.Allocate(1)});
        } else if (in.op == spv::OpFunctionParameter && declared) {
            const SpirvType& type = module.Type(in[0]);
            Value parameter = declared->parameters.emplace_back(code.Allocate(type.words));
            valueTypes[in[1]] = in[0];
            if (type.op == spv::OpTypePointer) {
                // The parameter's register receives the number of the register where the caller's
                // variable starts, so access through it is indirect.
                pointers[in[1]] = {.type = type.element, .dynamicOffset = parameter};
            } else {
                values[in[1]] = parameter;
            }
        } else if (in.op == spv::OpPhi) {
            values[in[1]] = code.Allocate(module.Type(in[0]).words);
            valueTypes[in[1]] = in[0];
            // Operands come in pairs of value and preceding block, and the moves are filed under
            // the block: phi 9 with the operands 5, 20, 6, 30 files {9, 5} under 20 and {9, 6}
            // under 30.
            for (size_t i = 2; i < in.size(); i += 2) phiMoves.insert({in[i + 1], {in[1], in[i]}});
        }
    }
}

// Operands are counted without the opcode word. Where an instruction has a typed result, in[0] is
// the type, in[1] the id, and the operands proper start at in[2].
void CodeGenerator::Translate(In in) {
    auto define = [&](Value value) {
        values[in[1]] = value;
        valueTypes[in[1]] = in[0];
    };
    auto join = [&](size_t first, auto part) {
        std::vector<Value> parts;
        for (size_t i = first; i < in.size(); ++i) parts.push_back(part(in[i]));
        define(code.Join(parts));
    };

    switch (in.op) {
        case spv::OpConstant:
            return define(code.Constant(in[2]));
        case spv::OpConstantTrue:
        case spv::OpConstantFalse:
            return define(code.Constant(in.op == spv::OpConstantTrue));
        case spv::OpUndef:
        case spv::OpConstantNull:
            return define(code.Allocate(module.Type(in[0]).words));

        case spv::OpConstantComposite:
        case spv::OpCompositeConstruct:
            return join(2, [&](Id part) { return ValueOf(part); });
        case spv::OpVectorShuffle: {
            Value first = ValueOf(in[2]), second = ValueOf(in[3]);
            // Indices count through both vectors: when the first has three components, 4 picks
            // component 1 of the second.
            return join(4, [&](uint32_t i) { return i < first.count ? first[i] : second[i - first.count]; });
        }
        case spv::OpCompositeExtract: {
            // Without a type, it makes a truth value of the number that stands for it in a block. The front
            // end does so where a structure or an array of a block goes into a constructor.
            if (in.size() == 3) {
                values[in[0]] = code.Compute(Op::INotEqual, ValueOf(in[1]), code.Constant(0));
                return;
            }
            Value composite = ValueOf(in[2]);
            return define(Part(composite, valueTypes.at(in[2]), in.operands.subspan(3)));
        }
        case spv::OpCompositeInsert: {
            // The composite stays a value that later code may use, so the change goes into a copy.
            Value copy = code.Compute(Op::Move, ValueOf(in[3]));
            code.Move(Part(copy, in[0], in.operands.subspan(4)), ValueOf(in[2]));
            return define(copy);
        }
        case spv::OpVectorExtractDynamic:
        case spv::OpVectorInsertDynamic: {
            Value copy = code.Compute(Op::Move, ValueOf(in[2]));
            // The copy is treated as a variable, so that Step can handle an index known only at
            // run time. That index is the last operand of both instructions.
            Pointer component{.type = valueTypes.at(in[2]), .offset = copy.reg};
            Step(component, in[in.size() - 1]);
            if (in.op == spv::OpVectorInsertDynamic) Store(component, ValueOf(in[3]));
            return define(in.op == spv::OpVectorInsertDynamic ? copy : Load(component));
        }
        case spv::OpCopyObject:
        case spv::OpBitcast:
        case spv::OpImage:
            return define(ValueOf(in[2]));

        case spv::OpVariable: {
            Id type = module.Type(in[0]).element;
            pointers[in[1]] = {
                .type = type, .offset = code.Allocate(module.Type(type).words).reg, .variable = in[1]};
            if (in.size() > 3) Store(pointers[in[1]], ValueOf(in[3]));
            return;
        }
        case spv::OpAccessChain: {
            Pointer pointer = pointers.at(in[2]);
            for (size_t i = 3; i < in.size(); ++i) Step(pointer, in[i]);
            pointers[in[1]] = pointer;
            return;
        }
        case spv::OpImageTexelPointer: {
            const Pointer& image = pointers.at(in[2]);
            // Describes the texel as a place in memory, with the coordinates as its offset and the
            // image's register as its slot, so that Atomic can use it like other pointers that
            // have a space.
            pointers[in[1]] = {.type = module.Type(in[0]).element,
                               .space = ImageSpace(module.Type(image.type)),
                               .dynamicOffset = ImageCoordinates(in[3]),
                               .slot = Load(image)};
            return;
        }
        case spv::OpLoad:
            return define(Load(pointers.at(in[2])));
        case spv::OpStore:
            return Store(pointers.at(in[0]), ValueOf(in[1]));
        case spv::OpArrayLength:
            return define(Named(ToscNamedConstant::RuntimeArrayLengths)[pointers.at(in[2]).lengthIndex]);

        case spv::OpImageQuerySize:
        case spv::OpImageQuerySizeLod:
            return define(TextureSize(in));
        case spv::OpImageRead: {
            Value texel = code.Allocate(4);
            code.Emit({Op::ImageRead, uint16_t(ImageSpace(TypeOf(in[2]))), 4, texel.reg, ValueOf(in[2]).reg,
                       ImageCoordinates(in[3]).reg});
            return define(texel);
        }
        case spv::OpImageWrite:
            return code.Emit({Op::ImageWrite, uint16_t(ImageSpace(TypeOf(in[0]))), 4, 0, ValueOf(in[0]).reg,
                              ImageCoordinates(in[1]).reg, ValueOf(in[2]).reg});
        case spv::OpExtInst:
            return define(Extended(in));

        case spv::OpFunction:
            function = &functions.at(in[1]);
            return code.Place(in[1]);
        case spv::OpLabel:
            block = in[0];
            return code.Place(block);
        case spv::OpFunctionCall:
            Call(in);
            // The next call of the function overwrites its result registers, so the value is
            // copied out.
            return define(code.Compute(Op::Move, functions.at(in[2]).result));
        case spv::OpControlBarrier:
            code.header.flags |= kKestrixCodeBarriers;
            return code.Emit({Op::Barrier});
        case spv::OpEmitVertex:
            WriteOutputs();
            return code.Emit({Op::EmitVertex});
        case spv::OpEndPrimitive:
            return code.Emit({Op::EndPrimitive});
        case spv::OpKill:
            return code.Emit({Op::Discard});
        case spv::OpBranch:
        case spv::OpBranchConditional:
        case spv::OpSwitch:
            return Branch(in);
        case spv::OpReturnValue:
        case spv::OpReturn:
        case spv::OpUnreachable:
            if (!function) throw std::invalid_argument("return");
            if (in.op == spv::OpReturnValue) code.Move(function->result, ValueOf(in[0]));
            return code.Emit({.op = Op::Return, .a = function->returnAddress.reg});

        // Memory is always coherent here, and the rest is declared already or means nothing to the code.
        case spv::OpMemoryBarrier:
        case spv::OpFunctionParameter:
        case spv::OpPhi:
        case spv::OpFunctionEnd:
        case spv::OpSelectionMerge:
        case spv::OpLoopMerge:
            return;
        default:
            break;
    }

    // Both ranges rest on the opcode numbers of SPIR-V. The second takes in OpAtomicStore and
    // OpAtomicISub too, which have no row in Atomic and throw there.
    if (in.op >= spv::OpImageSampleImplicitLod && in.op <= spv::OpImageDrefGather) return define(Texture(in));
    if (in.op >= spv::OpAtomicLoad && in.op <= spv::OpAtomicXor) return define(Atomic(in));
    if (std::optional<Value> result = Arithmetic(in)) return define(*result);
    if (function) throw std::invalid_argument("instruction");  // those outside functions only describe
}

void CodeGenerator::Branch(In in) {
    // The moves must precede the jumps, or a jump that is taken would skip them. They are made
    // whichever block follows, which is possible because each phi has registers of its own.
    for (auto [move, end] = phiMoves.equal_range(block); move != end; ++move) {
        code.Move(ValueOf(move->second.first), ValueOf(move->second.second));
    }
    auto jumpIf = [&](Value condition, Id label) {
        code.JumpTo(label, {.op = Op::JumpIf, .a = condition.reg});
    };
    if (in.op == spv::OpBranch) return code.JumpTo(in[0]);
    if (in.op == spv::OpBranchConditional) {
        jumpIf(ValueOf(in[0]), in[1]);
        return code.JumpTo(in[2]);
    }
    // in[1] is the default, and pairs of literal and label follow. The operands 7, 40, 1, 41, 2,
    // 42 compare value 7 with 1 and 2, jump to 41 or 42 on a match, and otherwise to 40.
    for (size_t i = 2; i < in.size(); i += 2) {
        jumpIf(code.Compute(Op::IEqual, ValueOf(in[0]), code.Constant(in[i])), in[i + 1]);
    }
    code.JumpTo(in[1]);
}

// The front end passes pointers only to variables of the caller and to opaque uniforms, all in registers.
void CodeGenerator::Call(In in) {
    const Function& callee = functions.at(in[2]);
    for (size_t i = 0; i < callee.parameters.size(); ++i) {
        if (auto found = pointers.find(in[3 + i]); found != pointers.end()) {
            const Pointer& pointer = found->second;
            // Passes a register number, not the contents: for a variable at register 40 it is the
            // constant 40, plus the dynamic offset if there is one.
            code.ComputeInto(callee.parameters[i], pointer.dynamicOffset.count ? Op::IAdd : Op::Move,
                             code.Constant(pointer.offset), pointer.dynamicOffset);
        } else {
            code.Move(callee.parameters[i], ValueOf(in[3 + i]));
        }
    }
    code.JumpTo(in[2], {.op = Op::Call, .d = callee.returnAddress.reg});
}

// Needs no instructions, as values lie in registers without padding. In a mat3, index 2 gives
// registers 6 to 8 of the composite, and a further index 1 gives register 7.
Value CodeGenerator::Part(Value composite, Id id, std::span<const uint32_t> indices) const {
    for (uint32_t index : indices) {
        const SpirvType& type = module.Type(id);
        bool structure = type.op == spv::OpTypeStruct;
        Id inner = structure ? type.members.at(index) : type.element;
        uint32_t words = module.Type(inner).words;
        composite = composite.Part(structure ? module.WordOf(id, index) : index * words, words);
        id = inner;
    }
    return composite;
}

// base + index * stride. An index beyond `length` picks the last element; a length of 0 has no end.
Value CodeGenerator::Scaled(Value base, Id index, uint32_t length, uint32_t stride) {
    Value result = code.Allocate(1);
    // A length of 0 turns into the largest 32-bit number here, a bound that no index exceeds.
    // Index 9 with length 4 and stride 16 gives base + 3 * 16.
    code.Emit({Op::Index, 0, 1, result.reg, OrZero(base).reg, ValueOf(index).reg,
               code.Constant(length - 1).reg, stride});
    return result;
}

void CodeGenerator::Step(Pointer& pointer, Id index) {
    if (pointer.selectsVertex) return SelectVertex(pointer, ValueOf(index));
    const SpirvType& type = module.Type(pointer.type);
    const uint32_t* constant = module.ScalarConstant(index);
    if (type.op == spv::OpTypeStruct) {
        // The members of a structure may differ in type, so the index has to be a constant.
        // Without one, ~0u makes at() throw.
        uint32_t member = constant ? *constant : ~0u;
        Id structure = std::exchange(pointer.type, type.members.at(member));
        // Offsets count bytes within a memory space, and registers elsewhere.
        pointer.offset += pointer.space ? module.OffsetOf(structure, member, pointer.packing)
                                        : module.WordOf(structure, member);
        pointer.packing = module.PackingOf(structure, member, pointer.packing);
        pointer.selectsBlock = false;
        return;
    }

    Id outer = std::exchange(pointer.type, type.element);
    if (pointer.selectsBlock) {
        // Counts the blocks that one step of this index passes over. In an array [3][4], index 2
        // adds 2 * 4 to the slot and a following index 1 adds 1, which makes 9.
        uint32_t blocks = 1;
        for (Id id = pointer.type; module.Type(id).IsArray(); id = module.Type(id).element) {
            blocks *= module.Type(id).length;
        }
        pointer.slot = Scaled(pointer.slot, index, type.length, blocks);
        if (constant) pointer.lengthIndex += *constant * blocks;
        return;
    }

    uint32_t stride = module.Type(type.element).words;
    if (pointer.space) {
        stride = type.op == spv::OpTypeVector ? pointer.componentStride
                                              : module.LayoutOf(outer, pointer.packing).stride;
        // In a row-major matrix the components of a column lie a matrix stride apart, and
        // neighbouring columns only one component. With strides of 16 and 4, column 2 adds 8 and
        // its component 1 adds 16, which makes 24.
        if (type.op == spv::OpTypeMatrix && pointer.packing.rowMajor)
            std::swap(stride, pointer.componentStride);
    }
    if (constant) {
        // A constant index is held to the last element like a dynamic one, but costs no
        // instruction. With a length of 0 the bound wraps to the largest number and has no effect.
        pointer.offset += std::min(*constant, type.length - 1) * stride;
    } else {
        pointer.dynamicOffset = Scaled(pointer.dynamicOffset, index, type.length, stride);
    }
}

// Loads or stores a value in memory, vector by vector.
void CodeGenerator::Transfer(Op op, const Pointer& pointer, Value value) {
    const SpirvType& type = module.Type(pointer.type);
    Pointer inner = pointer;
    // Without a vertex chosen yet, the value is the array over the vertices, and each of them is
    // selected on a fresh copy of the pointer.
    if (pointer.selectsVertex) {
        for (uint32_t i = 0; i < type.length; ++i) {
            inner = pointer;
            SelectVertex(inner, code.Constant(i));
            Transfer(op, inner, Part(value, pointer.type, {&i, 1}));
        }
        return;
    }
    if (type.op == spv::OpTypeStruct) {
        // Members move one by one, because memory may have padding between them where the
        // registers have none.
        for (uint32_t i = 0; i < type.members.size(); ++i) {
            inner.type = type.members[i];
            inner.offset = pointer.offset + module.OffsetOf(pointer.type, i, pointer.packing);
            inner.packing = module.PackingOf(pointer.type, i, pointer.packing);
            Transfer(op, inner, Part(value, pointer.type, {&i, 1}));
        }
        return;
    }
    bool isVector = type.op == spv::OpTypeVector;
    // Splits arrays and matrices into elements, and a vector into components when these are not 4
    // bytes apart. A scalar or an unbroken vector goes on to the single instruction below.
    if (type.length != 0 && (!isVector || pointer.componentStride != 4)) {
        uint32_t stride =
            isVector ? pointer.componentStride : module.LayoutOf(pointer.type, pointer.packing).stride;
        if (type.op == spv::OpTypeMatrix && pointer.packing.rowMajor)
            std::swap(stride, inner.componentStride);
        inner.type = type.element;
        for (uint32_t i = 0; i < type.length; ++i, inner.offset += stride) {
            Transfer(op, inner, Part(value, pointer.type, {&i, 1}));
        }
        return;
    }

    Value offset = OrZero(pointer.dynamicOffset);
    code.Emit({op, uint16_t(*pointer.space), value.count, value.reg, pointer.slot.reg, offset.reg, value.reg,
               pointer.offset});
    bool isBool = (isVector ? module.Type(type.element) : type).op == spv::OpTypeBool;
    // Memory may hold any nonzero number for true, so it is brought to the form that comparisons
    // give.
    if (op == Op::Load && isBool) code.ComputeInto(value, Op::INotEqual, value, code.Constant(0));
}

Value CodeGenerator::Load(const Pointer& pointer) {
    uint32_t words = module.Type(pointer.type).words;
    bool direct = !pointer.space && !pointer.dynamicOffset.count;
    // A read-only variable can lend its own registers. Others are copied, or a later store would
    // change a value already loaded.
    if (direct && pointer.readOnly) return {pointer.offset, words};

    Value value = code.Allocate(words);
    if (direct) {
        code.Move(value, {pointer.offset, words});
    } else if (pointer.space) {
        Transfer(Op::Load, pointer, value);
    } else {
        code.Emit({Op::LoadIndirect, 0, words, value.reg, pointer.dynamicOffset.reg, 0, 0, pointer.offset});
    }
    return value;
}

void CodeGenerator::Store(const Pointer& pointer, Value value) {
    // The space is tested first, since a pointer into memory may have a dynamic offset too, which
    // Transfer passes on itself.
    if (pointer.space) {
        Transfer(Op::Store, pointer, value);
    } else if (pointer.dynamicOffset.count) {
        code.Emit(
            {Op::StoreIndirect, 0, value.count, 0, pointer.dynamicOffset.reg, value.reg, 0, pointer.offset});
    } else {
        code.Move({pointer.offset, value.count}, value);
    }
}

Value CodeGenerator::Atomic(In in) {
    struct Row {
        spv::Op op;
        KestrixAtomic atomic;
        int32_t operand = 0;  // unless the instruction has one
    };
    using enum KestrixAtomic;
    constexpr Row kRows[] = {
        {spv::OpAtomicLoad, Add, 0},
        {spv::OpAtomicIIncrement, Add, 1},
        {spv::OpAtomicIDecrement, Add, -1},
        {spv::OpAtomicIAdd, Add},
        {spv::OpAtomicSMin, SMin},
        {spv::OpAtomicUMin, UMin},
        {spv::OpAtomicSMax, SMax},
        {spv::OpAtomicUMax, UMax},
        {spv::OpAtomicAnd, And},
        {spv::OpAtomicOr, Or},
        {spv::OpAtomicXor, Xor},
        {spv::OpAtomicExchange, Exchange},
        {spv::OpAtomicCompareExchange, CompareExchange},
    };
    const Row* row = std::ranges::find(kRows, in.op, &Row::op);
    if (row == std::end(kRows)) throw std::invalid_argument("atomic");
    // Compare-exchange has a second semantics operand, so its new value is in[6] and the value to
    // compare in[7]; Join puts them side by side in that order. An instruction without an operand
    // takes the row's: a load adds 0.
    Value operand = row->atomic == CompareExchange ? code.Join({ValueOf(in[6]), ValueOf(in[7])})
                    : in.size() > 5                ? ValueOf(in[5])
                                                   : code.Constant(row->operand);

    Pointer pointer = pointers.at(in[2]);
    if (!pointer.space) {
        // A counter's register holds its binding above its offset.
        Value counter = Load(pointer), half = code.Constant(16);
        // A register holding 0x00020008 gives slot 2 and offset 8.
        pointer = {.space = KestrixSpace::Counter,
                   .dynamicOffset = code.Compute(Op::UExtract, counter, code.Constant(0), half),
                   .slot = code.Compute(Op::UShiftRight, counter, half)};
        code.header.counterAddresses = Named(ToscNamedConstant::AtomicCounterAddress).reg;
    }
    Value result = code.Allocate(1), offset = OrZero(pointer.dynamicOffset);
    // The field that holds the number of components elsewhere names the operation here.
    code.Emit({Op::Atomic, uint16_t(*pointer.space), uint32_t(row->atomic), result.reg, pointer.slot.reg,
               offset.reg, operand.reg, pointer.offset});
    return result;
}

}  // namespace tosc
