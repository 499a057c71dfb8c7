/*
 * Joins the uniforms and blocks of all stages of a program and gives them locations, slots and
 * offsets. Run first checks that the stages agree, because the later steps treat equal names as
 * the same object. Then it assigns locations, opaque slots and block slots, and lays out each
 * stage's default block. Images and storage blocks draw from the same storageSlots counter, which
 * runs on from one step to the next. Results go into the variables and members themselves, and
 * problems are gathered in failed, which decides whether Run goes on.
 */
#include <map>
#include <set>
#include <unordered_map>

#include "kestrixisa.h"
#include "platform/compiler/linkstep.h"
#include "platform/compiler/varyinggrid.h"

namespace tosc {
namespace {

// SymbolBuilder stores a location as int16_t, whose largest value this is.
constexpr uint32_t kMaxUniformLocations = 0x7FFF;  // what a symbol can hold
constexpr uint32_t kMaxStorageSlots = 64;          // images and storage blocks of all stages together
// Run starts a program at its first stage's number times this. With fragment as stage 4, a
// fragment-only program begins at 48 and has 12 slots up to 60, within the 64 above.
constexpr uint32_t kStorageSlotsPerStage = 12;     // the share of each stage of a draw

// Names the limits of one stage. Where uniformsInComponents is set the uniform limit counts single
// components, and Run divides it by 4 to compare vectors.
struct StageLimits {
    E_TOSC_SHADERLIMIT_NAME uniforms;
    bool uniformsInComponents;
    E_TOSC_SHADERLIMIT_NAME samplers, images, counters, counterBuffers;
};

// LimitsOf indexes this by stage number, so the rows must keep the order of ToscStage.
constexpr StageLimits kStageLimits[kToscStageCount] = {
    {kToscLimitVertexUniformVectors, false, kToscLimitVertexTextureImageUnits, kToscLimitVertexImageUniforms,
     kToscLimitVertexAtomicCounters, kToscLimitVertexAtomicCounterBuffers},
    {kToscLimitTessControlUniformComponents, true, kToscLimitTessControlTextureImageUnits,
     kToscLimitTessControlImageUniforms, kToscLimitTessControlAtomicCounters,
     kToscLimitTessControlAtomicCounterBuffers},
    {kToscLimitTessEvaluationUniformComponents, true, kToscLimitTessEvaluationTextureImageUnits,
     kToscLimitTessEvaluationImageUniforms, kToscLimitTessEvaluationAtomicCounters,
     kToscLimitTessEvaluationAtomicCounterBuffers},
    {kToscLimitGeometryUniformComponents, true, kToscLimitGeometryTextureImageUnits,
     kToscLimitGeometryImageUniforms, kToscLimitGeometryAtomicCounters,
     kToscLimitGeometryAtomicCounterBuffers},
    {kToscLimitFragmentUniformVectors, false, kToscLimitTextureImageUnits, kToscLimitFragmentImageUniforms,
     kToscLimitFragmentAtomicCounters, kToscLimitFragmentAtomicCounterBuffers},
    {kToscLimitComputeUniformComponents, true, kToscLimitComputeTextureImageUnits,
     kToscLimitComputeImageUniforms, kToscLimitComputeAtomicCounters, kToscLimitComputeAtomicCounterBuffers},
};

const StageLimits& LimitsOf(const Shader& shader) {
    return kStageLimits[static_cast<uint32_t>(shader.stage)];
}

// The vectors that uniforms fill when narrow ones share them. Where components are limited, only they count.
uint32_t PackedVectors(const Shader& shader, uint32_t limit, bool limitsComponents) {
    // Each used uniform becomes a box as wide as its vectors and as high as their number. A
    // mat3[2] is 3 wide and 6 high: 18 components, which count as 5 vectors where only components
    // matter.
    std::vector<VaryingBox> boxes;
    uint64_t components = 0;
    for (const Variable& variable : shader.variables) {
        if (variable.kind != VariableKind::Uniform) continue;
        for (const Member& member : variable.members) {
            // The same test as in LayOutDefaultBlock, so that what is counted is what gets space.
            if (!member.Used() || IsOpaque(member.type)) continue;
            boxes.push_back({ComponentCount(member.type), VectorCount(member.type) * member.ElementCount()});
            // Summed in 64 bits, since large arrays could overflow 32.
            components += uint64_t{boxes.back().width} * boxes.back().height;
        }
    }
    return limitsComponents ? static_cast<uint32_t>(DivideRoundUp(components, uint64_t{4}))
                            : PackVaryings(boxes, limit);
}

}  // namespace

// Returns false if any step reported an error; the variables may then be only partly filled in.
bool UniformLinker::Run() {
    // The stages of a draw have one table, also when they come from programs that don't know each other.
    const ToscStage first = program.shaders[0].stage;
    // Separate programs that begin at different stages thus start at different places in the
    // table. Compute isn't part of a draw and needs no such offset.
    if (first != ToscStage::Compute) storageSlots = static_cast<uint32_t>(first) * kStorageSlotsPerStage;
    MatchDeclarations();
    CheckMemberNames();
    // Stops here because slots and locations are shared by name, which makes no sense for
    // declarations that differ.
    if (failed) return false;
    AssignLocations();
    AssignOpaqueSlots();
    AssignBlockSlots();
    for (Shader& shader : program.shaders) {
        const StageLimits& stageLimits = LimitsOf(shader);
        // Checked for each stage, as each has its own default block. The layout is skipped after a
        // failure, since its 32-bit offsets count on sizes within the limit.
        uint32_t limit = limits.Get(stageLimits.uniforms);
        if (stageLimits.uniformsInComponents) limit /= 4;
        Check("uniform vectors in the " + StageName(shader) + " shader",
              PackedVectors(shader, limit, stageLimits.uniformsInComponents), limit);
        if (!failed) LayOutDefaultBlock(shader);
    }
    return !failed;
}

// The driver keeps the elements of an array and the columns of a matrix one right after the other.
void UniformLinker::LayOutDefaultBlock(Shader& shader) {
    for (Variable& variable : shader.variables) {
        if (variable.kind != VariableKind::Uniform) continue;
        for (Member& member : variable.members) {
            // Unused uniforms get no space, and opaque ones get slots instead.
            if (!member.Used() || IsOpaque(member.type)) continue;
            uint32_t components = ComponentCount(member.type);
            // No vector crosses a vector boundary.
            uint32_t alignment = std::bit_ceil(components) * kWordBytes;
            // Three components align like four. From an empty block, a float, a vec3 and a float
            // get offsets 0, 16 and 28, and the block ends at 32.
            member.offset = AlignUp(shader.defaultBlockSize, alignment);
            member.size = VectorCount(member.type) * components * member.ElementCount() * kWordBytes;
            shader.defaultBlockSize = member.offset + member.size;
        }
    }
}

// The stages share one space of uniforms. What one of them says of a location or binding holds for all.
void UniformLinker::MatchDeclarations() {
    // Keyed by kind as well as name, so a uniform is never compared with a block of the same name.
    // The pointers stay good because no variable is added meanwhile.
    std::unordered_map<std::string, std::map<VariableKind, Variable*>> first;
    // A negative number means that nothing was declared and takes over the other side's: -1 and 3
    // become 3 and 3. Two different declared numbers fail.
    auto agree = [](int32_t& a, int32_t& b) {
        if (a < 0) a = b;
        if (b < 0) b = a;
        return a == b;
    };
    // If only the last of three stages declares binding 3, the first pass gives it to the first
    // stage, but the middle one was compared too early. The second pass brings it there.
    for (int pass = 0; pass < 2; ++pass) {  // the second hands on what the last stage said
        for (Shader& shader : program.shaders) {
            for (Variable& variable : shader.variables) {
                bool isBlock = variable.kind >= VariableKind::UniformBlock;
                // Blocks are compared even when unused, plain uniforms only where a stage uses
                // them.
                bool shared = isBlock || (variable.kind == VariableKind::Uniform && variable.Used());
                if (!shared || variable.flags & kBuiltIn) continue;
                Variable*& other = first[variable.name][variable.kind];
                // The first stage to name it becomes the reference for the others, and in the
                // second pass still is.
                if (!other) other = &variable;
                // One mismatch is enough: the chain reports the first difference found and skips
                // the rest for this variable.
                if (variable.declaration != other->declaration ||
                    variable.members.size() != other->members.size()) {
                    Error("'" + variable.name + "' is declared differently in two shaders");
                } else if (variable.kind == VariableKind::StorageBlock && !variable.members.empty() &&
                           variable.members[0].name != other->members[0].name) {
                    Error("'" + variable.name + "' has an instance name in one shader only");
                } else if (!isBlock && variable.precisions != other->precisions) {
                    Error("the precision of '" + variable.name + "' differs between two shaders");
                } else if (!agree(variable.location, other->location)) {
                    Error("the location of '" + variable.name + "' differs between two shaders");
                } else if (!agree(variable.binding, other->binding)) {
                    Error("the binding of '" + variable.name + "' differs between two shaders");
                }
            }
        }
        // Without this the second pass would report the same errors again.
        if (failed) return;
    }
}

// The members of a block without an instance name have no prefix that tells them from another block's.
void UniformLinker::CheckMemberNames() {
    // Uniform and storage blocks are kept apart by kind. The views point into the program's own
    // strings, which don't change here.
    std::map<std::pair<VariableKind, std::string_view>, std::string_view> owners;
    for (const Shader& shader : program.shaders) {
        for (const Variable& block : shader.variables) {
            if (block.kind < VariableKind::UniformBlock) continue;
            for (const Member& member : block.members) {
                // try_emplace leaves the first owner in place. The same block in another stage has
                // the same name and passes; a different block with that member name is an error.
                if (owners.try_emplace({block.kind, member.name}, block.name).first->second != block.name) {
                    Error("'" + member.name + "' is a member of two blocks without an instance name");
                }
            }
        }
    }
}

void UniformLinker::AssignLocations() {
    // The smaller of the two wins, so that a generous limit can't yield locations too large for a
    // symbol.
    uint32_t limit = std::min(limits.Get(kToscLimitUniformLocations), kMaxUniformLocations);
    Locations locations;
    // Location by member name, for all stages together. This is how a uniform gets the same
    // location in every shader.
    std::unordered_map<std::string, uint32_t> assigned;
    auto forEach = [&](auto&& action) {
        for (Shader& shader : program.shaders) {
            for (Variable& variable : shader.variables) {
                if (variable.kind == VariableKind::Uniform) action(variable);
            }
        }
    };
    // Declared locations count even for uniforms that nothing uses.
    forEach([&](Variable& variable) {
        if (variable.location < 0) return;
        // The members of a variable follow one another: declared at 2, a float[3] takes 2 to 4 and
        // the next member starts at 5.
        uint32_t location = variable.location;
        for (Member& member : variable.members) {
            // A name known from an earlier stage already holds its locations; taking them again
            // would look like a clash with itself.
            bool added = assigned.emplace(member.name, location).second;
            if (added && !locations.Take(location, member.ElementCount())) {
                Error("uniform '" + member.name + "' has the location of another");
            }
            location += member.ElementCount();
        }
    });
    // Built-in uniforms come second, so they can't push those of the application to higher
    // locations. Both fill the gaps that declared locations leave.
    for (bool builtIn : {false, true}) {
        forEach([&](Variable& variable) {
            if (variable.location >= 0 || builtIn != !!(variable.flags & kBuiltIn)) return;
            if (locations.End() > limit) return;  // reported below
            for (Member& member : variable.members) {
                // Atomic counters have no location in GL. The other tests skip unused members and
                // names that another stage has placed.
                if (!member.Used() || member.type == ToscType::AtomicCounter || assigned.count(member.name))
                    continue;
                assigned[member.name] = locations.TakeFirstFree(member.ElementCount());
            }
        });
    }
    Check("uniform locations", locations.End(), limit);
    if (failed) return;
    // A separate pass, because a location found in a late stage must also reach the earlier ones.
    forEach([&](Variable& variable) {
        for (Member& member : variable.members) {
            auto found = assigned.find(member.name);
            if (found != assigned.end()) member.location = static_cast<int32_t>(found->second);
        }
    });
}

// Samplers have slots for each stage. Images and storage blocks share one table among all stages.
void UniformLinker::AssignOpaqueSlots() {
    // First slot of each image by member name, so that stages using the same image share it.
    std::map<std::string, uint32_t> images;
    // Totals over the stages. An image used in two stages counts twice here, though it takes its
    // slots once.
    uint32_t allSamplers = 0, allCounters = 0, allImages = 0;
    std::set<int32_t> allCounterBuffers;
    for (Shader& shader : program.shaders) {
        uint32_t samplers = 0, stageImages = 0, counters = 0;
        std::set<int32_t> counterBuffers;
        for (Variable& variable : shader.variables) {
            if (variable.kind != VariableKind::Uniform) continue;
            for (Member& member : variable.members) {
                uint32_t count = member.ElementCount();
                if (!member.Used()) {
                    continue;
                } else if (IsSampler(member.type)) {
                    // Starts at 0 in each stage. An array takes one slot for each element.
                    member.slot = static_cast<int32_t>(samplers);
                    samplers += count;
                    // The binding must leave room for the whole array: 3 samplers from binding 14
                    // need 17 units.
                    Check("texture units", std::max(variable.binding, 0) + count,
                          limits.Get(kToscLimitCombinedTextureImageUnits));
                } else if (IsImage(member.type)) {
                    // The map keeps the slot of an image seen before; only a new one moves
                    // storageSlots on.
                    auto [image, added] = images.emplace(member.name, storageSlots);
                    if (added) storageSlots += count;
                    member.slot = static_cast<int32_t>(image->second);
                    stageImages += count;
                } else if (member.type == ToscType::AtomicCounter) {
                    counters += count;
                    // Counters without a declared binding belong to buffer 0.
                    counterBuffers.insert(std::max(variable.binding, 0));
                }
            }
        }
        const StageLimits& stageLimits = LimitsOf(shader);
        std::string where = " in the " + StageName(shader) + " shader";
        Check("samplers" + where, samplers, limits.Get(stageLimits.samplers));
        Check("images" + where, stageImages, limits.Get(stageLimits.images));
        Check("atomic counters" + where, counters, limits.Get(stageLimits.counters));
        // Has to come before the merge below, which moves entries out of this set.
        Check("atomic counter buffers" + where, counterBuffers.size(),
              limits.Get(stageLimits.counterBuffers));
        // AddFramebufferReads puts its textures in the slots from here on.
        shader.samplerSlots = samplers;
        allSamplers += samplers;
        allImages += stageImages;
        allCounters += counters;
        allCounterBuffers.merge(counterBuffers);
    }
    Check("samplers", allSamplers, limits.Get(kToscLimitCombinedTextureImageUnits));
    Check("images", allImages, limits.Get(kToscLimitCombinedImageUniforms));
    Check("atomic counters", allCounters, limits.Get(kToscLimitCombinedAtomicCounters));
    // An empty set has no last element to read. Otherwise the highest binding plus one is the
    // number of bindings needed.
    if (!allCounterBuffers.empty()) {
        Check("atomic counter bindings", *allCounterBuffers.rbegin() + 1,
              std::min(limits.Get(kToscLimitAtomicCounterBufferBindings), kKestrixCounterBindings));
    }
}

void UniformLinker::AssignBlockSlots() {
    // What all stages must agree on for one storage block: its number, its first slot and its
    // first entry among the array lengths.
    struct Shared {
        uint32_t index, slot, lengthIndex;
    };
    std::map<std::string, Shared> storageBlocks;
    uint32_t lengths = 0;
    for (Shader& shader : program.shaders) {
        uint32_t uniformBlocks = 0, unusedBlocks = 0, stageStorageBlocks = 0;
        for (Variable& variable : shader.variables) {
            uint32_t count = variable.InstanceCount();
            // A run of slots, one for each instance of a block array: from 4 with 3 instances it
            // gives 4, 5 and 6.
            auto slots = [&](uint32_t first) {
                std::vector<int32_t> all(count, -1);
                for (uint32_t i = 0; i < count; ++i) all[i] = static_cast<int32_t>(first + i);
                return all;
            };
            if (variable.kind == VariableKind::UniformBlock) {
                Check("bytes in uniform block '" + variable.name + "'", variable.blockSize,
                      limits.Get(kToscLimitUniformBlockSize));
                // An instance slot of -1 marks the block as unused, which SymbolBuilder::AddBlock
                // turns into a symbol without the used flag.
                variable.slots = variable.Used() ? slots(uniformBlocks) : std::vector<int32_t>(count, -1);
                // Unused blocks get no slot but still count towards the limit, unless they are
                // packed.
                if (variable.Used())
                    uniformBlocks += count;
                else if (!(variable.flags & kPacked))
                    unusedBlocks += count;
            } else if (variable.kind == VariableKind::StorageBlock) {
                Check("bytes in storage block '" + variable.name + "'", variable.blockSize,
                      limits.Get(kToscLimitShaderStorageBlockSize));
                // The number of blocks known so far, which is the next free index; it is ignored
                // if the name is already there.
                uint32_t index = static_cast<uint32_t>(storageBlocks.size());
                auto [block, added] =
                    storageBlocks.emplace(variable.name, Shared{index, storageSlots, lengths});
                // Slots are set aside once, when a name first appears, even if that stage doesn't
                // use the block. Only blocks that end in a runtime array need entries for lengths.
                if (added) {
                    storageSlots += count;
                    if (variable.runtimeArrayStride) lengths += count;
                }
                variable.blockIndex = static_cast<int32_t>(block->second.index);
                variable.slots =
                    variable.Used() ? slots(block->second.slot) : std::vector<int32_t>(count, -1);
                variable.lengthIndices = variable.runtimeArrayStride ? slots(block->second.lengthIndex)
                                                                     : std::vector<int32_t>(count, -1);
                if (variable.Used()) stageStorageBlocks += count;
            }
        }
        std::string where = " in the " + StageName(shader) + " shader";
        // Slots count up from 0, so staying within kVoskSlotNamedConstants keeps declared blocks
        // below the slot of the named constant block.
        Check("uniform blocks" + where, uniformBlocks + unusedBlocks,
              std::min(limits.Get(kToscLimitUniformBlocks), kVoskSlotNamedConstants));
        Check("storage blocks" + where, stageStorageBlocks, limits.Get(kToscLimitShaderStorageBlocks));
    }
    // Includes the images and the program's starting offset, so it is right only after
    // AssignOpaqueSlots has run.
    Check("images and storage blocks", storageSlots, kMaxStorageSlots);
    Check("storage blocks without a size", lengths, kToscMaxRuntimeArrays);
}

}  // namespace tosc
