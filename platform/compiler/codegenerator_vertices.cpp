// What tessellation and geometry shaders have beside registers: the vertices of their primitive, and the
// patch that a control shader hands on to the evaluation shader through the parameter buffer.

#include <algorithm>

#include "platform/compiler/codegenerator.h"
#include "platform/compiler/glslnames.h"

namespace tosc {
namespace {

using N = ToscNamedConstant;

// The built-in values of a patch, in vectors.
struct PatchBuiltIn {
    std::string_view name;
    uint32_t first, count;
};
constexpr PatchBuiltIn kOuterLevels = {"gl_TessLevelOuter", 0, 4}, kInnerLevels = {"gl_TessLevelInner", 4, 2},
                       kBoundingBox = {"gl_BoundingBox", 6, 2};
constexpr PatchBuiltIn kPatchBuiltIns[] = {kOuterLevels, kInnerLevels, kBoundingBox};
static_assert(kBoundingBox.first + kBoundingBox.count == kPatchBuiltInVectors);

}  // namespace

// False for a variable that lives in registers.
bool CodeGenerator::DeclareVertices(Id id, Id type, VariableKind kind) {
    bool isOutput = kind == VariableKind::Output, isControl = shader.stage == ToscStage::TessControl;
    if (isOutput ? !isControl : shader.stage == ToscStage::Vertex || shader.stage >= ToscStage::Fragment)
        return false;

    Pointer& pointer = pointers[id] = {.type = type, .variable = id, .packing = {.varying = true}};
    const std::string name = module.Name(id);
    const Variable* variable = FindVariable(id, kind);
    uint32_t flags = variable ? variable->flags : 0;
    bool isBuiltIn = true;
    if (name == "gl_in" || name == "gl_out") {
        flags = kPerVertex;
    } else if (auto row = std::ranges::find(kPatchBuiltIns, name, &PatchBuiltIn::name);
               row != std::end(kPatchBuiltIns)) {
        flags = kPerPatch;
        pointer.offset = row->first * kVectorBytes;
    } else if (flags & (kPerVertex | kPerPatch)) {
        isBuiltIn = false;
        const Member& member = variable->members.at(0);
        if (member.slot >= 0) pointer.offset = member.slot * kWordBytes - member.offset;
    } else {
        return false;
    }

    pointer.selectsVertex = flags & kPerVertex;
    if (isOutput || shader.stage == ToscStage::TessEvaluation) {
        pointer.space = KestrixSpace::Memory;
        pointer.slot = Named(N::TessBuffer0Address);
        pointer.dynamicOffset = patch;
        uint32_t builtIn = pointer.selectsVertex ? kPatchVertexBuiltInVectors : kPatchBuiltInVectors;
        if (!isBuiltIn) pointer.offset += builtIn * kVectorBytes;
    } else {
        pointer.space = KestrixSpace::InputVertex;
        if (isBuiltIn) pointer.offset = kKestrixVertexBuiltIns;
    }
    return true;
}

Value CodeGenerator::PatchVertexCount() {
    return shader.stage == ToscStage::TessControl ? code.Constant(std::max(shader.vertexCount, 1u))
                                                  : Named(N::TessControlVertexCount);
}

void CodeGenerator::SelectVertex(Pointer& pointer, Value index) {
    pointer.selectsVertex = false;
    pointer.type = module.Type(pointer.type).element;
    if (pointer.space == KestrixSpace::InputVertex) {
        pointer.slot = index;
        return;
    }
    Value last = code.Compute(Op::ISub, PatchVertexCount(), code.Constant(1));
    Value vertex =
        code.Compute(Op::IMul, code.Compute(Op::UMin, index, last), Named(N::TessControlVertexSize));
    Value inPatch = code.Compute(Op::IAdd, vertex, Named(N::TessControlPatchOffset));
    pointer.dynamicOffset = code.Compute(Op::IAdd, pointer.dynamicOffset, inPatch);
}

void CodeGenerator::LocatePatch() {
    bool isControl = shader.stage == ToscStage::TessControl;
    Value number{isControl ? hardware.tessControl.patchIdReg : hardware.tessEvaluation.patchIdReg, 1};
    Value vertices = code.Compute(Op::IMul, PatchVertexCount(), Named(N::TessControlVertexSize));
    code.ComputeInto(patch, Op::IMul, number,
                     code.Compute(Op::IAdd, vertices, Named(N::TessControlPatchOffset)));
}

// The first invocation gives the levels to the tessellator, when all are done. How many there are depends on
// the evaluation shader, which may belong to another program: a level beyond the last is written to its place
// first, and then overwritten.
void CodeGenerator::HandOnLevels() {
    constexpr Id kDone = 0;  // no id of the module
    code.header.flags |= kKestrixCodeBarriers;
    code.Emit({Op::Barrier});
    code.JumpTo(kDone, {.op = Op::JumpIf, .a = hardware.tessControl.invocationIdReg});

    auto add = [&](Value a, Value b) { return code.Compute(Op::IAdd, a, b); };
    auto load = [&](const PatchBuiltIn& levels, uint32_t i) {
        Value level = code.Allocate(1);
        code.Emit({Op::Load, uint16_t(KestrixSpace::Memory), 1, level.reg, Named(N::TessBuffer0Address).reg,
                   patch.reg, 0, (levels.first + i) * kVectorBytes});
        return level;
    };
    Value word = code.Constant(kWordBytes), outerSize = Named(N::TessFactorOuterSize);
    Value factors =
        code.Compute(Op::IMul, {hardware.tessControl.patchIdReg, 1}, Named(N::TessFactorTotalSize));
    auto store = [&](Value first, Value size, uint32_t i, Value level) {
        Value last = code.Compute(Op::ISub, size, word);
        Value at = add(first, code.Compute(Op::UMin, code.Constant(i * kWordBytes), last));
        code.Emit({Op::Store, uint16_t(KestrixSpace::Memory), 1, 0, Named(N::TessBuffer1Address).reg, at.reg,
                   level.reg});
    };
    Value outer = add(factors, word), inner = add(outer, outerSize);
    for (uint32_t i = kOuterLevels.count; i-- > 0;) store(outer, outerSize, i, load(kOuterLevels, i));
    // Isolines have two outer levels, of which the second lies where the others have the first inner one.
    Value innerSize = code.Compute(Op::ISub, Named(N::TessFactorTotalSize), add(outerSize, word));
    Value isolines = code.Compute(Op::IEqual, outerSize, word);
    store(inner, innerSize, 1, load(kInnerLevels, 1));
    store(inner, innerSize, 0,
          code.Compute(Op::Select, isolines, load(kOuterLevels, 1), load(kInnerLevels, 0)));
    code.Place(kDone);
}

}  // namespace tosc
