/*
 * Walks a parsed shader and collects which parts of its interface variables the live code touches,
 * along with facts such as discards, barriers and texture lookups. The constructor does all the
 * work: it visits the global initializers, then takes functions from the queue that TLiveTraverser
 * fills as calls are met. Note turns a chain of index and member operations into a path and a
 * component mask and merges them into `variables`; the other visit methods set flags and counters
 * in `shader`. Afterwards Of answers for a path by joining the accesses that overlap it.
 */
#include "platform/compiler/accesscollector.h"

#include <algorithm>

using namespace glslang;

namespace tosc {
namespace {

constexpr uint32_t kAllComponents = 0xFFFFFFFF;

// Gives -1 for an expression that isn't a constant; ComponentBit then answers with all components.
int ConstantIndex(const TIntermTyped* node) {
    const TIntermConstantUnion* constant = node->getAsConstantUnion();
    return constant ? constant->getConstArray()[0].getIConst() : -1;
}

uint32_t ComponentBit(int index) {
    // Indices from 32 on have no bit of their own and count as everything, which also keeps the
    // shift in range.
    return index >= 0 && index < 32 ? 1u << index : kAllComponents;
}

// Works both ways round: {2} matches {2, 1} and the reverse, as touching a whole touches its
// members. The wildcard is found with `min`, so kAnyElement has to be smaller than each real
// index.
bool IsPrefix(const AccessCollector::Path& a, const AccessCollector::Path& b) {
    auto same = [](int a, int b) { return a == b || std::min(a, b) == AccessCollector::kAnyElement; };
    return std::equal(a.begin(), a.begin() + std::min(a.size(), b.size()), b.begin(), same);
}

// Follows the left operands down to the variable itself. Uniform blocks are excluded, so only
// plain uniforms count.
bool IsOfUniform(const TIntermBinary& part) {
    const TIntermTyped* whole = &part;
    while (const TIntermBinary* inner = whole->getAsBinaryNode()) whole = inner->getLeft();
    return whole->getQualifier().storage == EvqUniform && whole->getBasicType() != EbtBlock;
}

}  // namespace

AccessCollector::AccessCollector(const TIntermediate& parsed, Shader* shader)
    : TLiveTraverser(parsed), shader(shader) {
    // Initializers of global variables run before main.
    for (TIntermNode* node : parsed.getTreeRoot()->getAsAggregate()->getSequence()) {
        TIntermAggregate* aggregate = node->getAsAggregate();
        // What remains beside functions and the linker's list of symbols is initializer code.
        bool code = aggregate && aggregate->getOp() != EOpFunction && aggregate->getOp() != EOpLinkerObjects;
        if (code) node->traverse(this);
    }
    pushFunction(parsed.getEntryPointMangledName().c_str());
    // Traversing a function may append the functions it calls, hence a loop until the queue is
    // empty.
    while (!destinations.empty()) {
        TIntermNode* function = destinations.front();
        destinations.pop_front();
        function->traverse(this);
    }
}

std::string AccessCollector::NameOf(const TIntermSymbol& symbol) {
    const std::string name = symbol.getName().c_str();
    // Blocks without an instance name have a generated one; the type's name tells which block it
    // is.
    return IsAnonymous(symbol.getName()) ? name + symbol.getType().getTypeName().c_str() : name;
}

// A variable that was never noted gives an empty Access, not an error.
AccessCollector::Access AccessCollector::Of(const std::string& variable, const Path& path) const {
    Access sum;
    auto found = variables.find(variable);
    if (found == variables.end()) return sum;
    for (const auto& [accessed, access] : found->second.accesses) {
        if (!IsPrefix(accessed, path)) continue;
        sum.flags |= access.flags;
        sum.components |= access.components;
    }
    return sum;
}

// Notes the variable that `expression` picks a part of; false when there is none.
bool AccessCollector::Note(TIntermTyped* expression, uint32_t flags, bool visitIndices) {
    Path path;
    uint32_t components = kAllComponents;
    std::vector<TIntermTyped*> indices;
    TIntermTyped* base = expression;
    while (TIntermBinary* part = base->getAsBinaryNode()) {
        TOperator op = part->getOp();
        const TType& whole = part->getLeft()->getType();
        if (whole.isArray() && whole.isStruct() && IsOfUniform(*part)) {
            // The walk goes from the outermost operation inward to the variable, so steps are put
            // at the front: `lights[2].color` first gives {member}, then {2, member}. Only arrays
            // of plain uniform structs have their elements told apart; other array indices don't
            // enter the path.
            path.insert(path.begin(), op == EOpIndexDirect ? ConstantIndex(part->getRight()) : kAnyElement);
        }
        if (op == EOpIndexDirectStruct) {
            path.insert(path.begin(), ConstantIndex(part->getRight()));
            // Components picked further out belong to the member and not to the variable, so the
            // mask starts anew.
            components = kAllComponents;
        } else if (op == EOpIndexDirect) {
            // Replaces the mask of the step outside it. For an array, `v[2].x` first gives bit 0
            // and then bit 2: the step nearest the variable decides.
            components = ComponentBit(ConstantIndex(part->getRight()));
        } else if (op == EOpVectorSwizzle) {
            components = 0;
            for (TIntermNode* selector : part->getRight()->getAsAggregate()->getSequence()) {
                components |= ComponentBit(ConstantIndex(selector->getAsTyped()));
            }
        } else if (op == EOpIndexIndirect) {
            components = kAllComponents;
            // Kept for later, as the index is an expression that may read interface variables too.
            indices.push_back(part->getRight());
        } else {
            // Nothing has been noted at this point, so the caller can let the normal traversal
            // visit the operands.
            return false;
        }
        base = part->getLeft();
    }
    TIntermSymbol* symbol = base->getAsSymbolNode();
    if (!symbol) return false;
    if (symbol->getQualifier().isIo()) {
        Variable& variable = variables[NameOf(*symbol)];
        // Points into the parsed tree, which has to live as long as the type is used.
        variable.type = &symbol->getType();
        Access& access = variable.accesses[path];
        access.flags |= flags | kUsed;
        access.components |= components;
    }
    // Local variables get here too: they aren't noted, but their indices still need a visit.
    if (visitIndices) {
        for (TIntermTyped* index : indices) index->traverse(this);
    }
    return true;
}

bool AccessCollector::visitBinary(TVisit, TIntermBinary* node) {
    // Once Note has handled the chain, the children must not be visited again: the inner parts
    // would be noted as accesses of their own, with wider masks.
    return !Note(node, 0, true);
}

bool AccessCollector::visitUnary(TVisit, TIntermUnary* node) {
    TOperator op = node->getOp();
    // Relies on the derivative operations standing together in glslang's enum.
    if (op >= EOpDPdx && op <= EOpFwidthCoarse) shader->codeFlags |= kCodeDerivatives;
    if (op == EOpArrayLength) shader->codeFlags |= kCodeArrayLengths;
    if (op == EOpImageQuerySize) shader->codeFlags |= kCodeImageSizes;
    return true;
}

bool AccessCollector::visitAggregate(TVisit visit, TIntermAggregate* node) {
    TOperator op = node->getOp();
    if (node->isSampling()) {
        shader->textureLookups++;
        if (loopDepth) shader->textureLookupsInLoops++;
    }
    switch (op) {
        case EOpTexture:
        case EOpTextureProj:
        case EOpTextureOffset:
        case EOpTextureProjOffset:
            shader->codeFlags |= kCodeImplicitLod;
            break;
        case EOpTextureFetch:
        case EOpTextureFetchOffset:
            // Only adds the flag to the sampler. Its indices are left to the traversal below,
            // which visits all arguments; visiting them here too would count lookups in them
            // twice.
            Note(node->getSequence()[0]->getAsTyped(), kTexelFetch, false);
            break;
        case EOpImageQuerySize:
            shader->codeFlags |= kCodeImageSizes;
            break;
        case EOpInterpolateAtOffset:
            shader->codeFlags |= kCodeDerivatives;
            break;
        case EOpBarrier:
            shader->codeFlags |= kCodeBarriers;
            break;
        default:
            break;
    }
    // The base class has to see each aggregate, since it queues called functions.
    return TLiveTraverser::visitAggregate(visit, node);
}

bool AccessCollector::visitBranch(TVisit, TIntermBranch* node) {
    if (node->getFlowOp() == EOpKill) shader->codeFlags |= kCodeDiscards;
    return true;
}

bool AccessCollector::visitLoop(TVisit, TIntermLoop* node) {
    loopDepth++;
    // The parts are traversed by hand so that the depth is raised just around them. It is a
    // counter and not a flag, so that leaving an inner loop doesn't end the outer one.
    for (TIntermNode* part : {static_cast<TIntermNode*>(node->getTest()), node->getBody(),
                              static_cast<TIntermNode*>(node->getTerminal())}) {
        if (part) part->traverse(this);
    }
    loopDepth--;
    // The children have been visited above; going on would count their lookups twice.
    return false;
}

}  // namespace tosc
