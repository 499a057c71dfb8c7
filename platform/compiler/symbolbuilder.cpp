/*
 * Turns the linked variables of one shader into the symbol lists of its metadata record. Build
 * sends each variable to the Add method for its kind, which appends symbols to one vector per
 * list; the finished vectors are then copied into the result memory. Layouts must point at block
 * symbols, whose addresses aren't known while the vectors grow, so they are noted as list and
 * index and linked last. Slots, locations and offsets are read from the variables as they stand,
 * so linking has to be done before.
 */
#include "platform/compiler/glslnames.h"
#include "platform/compiler/records.h"

namespace tosc {
namespace {

// Collects the symbols of a single shader and is used for one Build. It holds references only, so
// shader, program and memory must outlive it.
class SymbolBuilder {
public:
    SymbolBuilder(const Shader& shader, const Program& program, ResultMemory& memory)
        : shader(shader), program(program), memory(memory) {}

    // A binning shader gets its inputs but neither outputs nor uniforms, blocks and framebuffer
    // reads; those lists are stored with a count of 0. The comparisons of kinds rely on the order
    // of VariableKind: what comes up to Output is an interface, and what comes from UniformBlock
    // on is a block.
    void Build(bool binning, TOSC_METADATA_HWSHADER* record) {
        for (const Variable& variable : shader.variables) {
            if (variable.kind <= VariableKind::Output &&
                !(binning && variable.kind == VariableKind::Output)) {
                AddInterface(variable);
            }
        }
        if (!binning) {
            // Has to come before the uniforms, whose layouts refer to the default block that is
            // set here.
            AddPseudoBlocks();
            for (const Variable& variable : shader.variables) {
                if (variable.kind == VariableKind::Uniform) AddUniform(variable);
                if (variable.kind >= VariableKind::UniformBlock) AddBlock(variable);
            }
            // Comes after the uniforms, so these entries follow the ordinary samplers in the list.
            AddFramebufferReads();
            // By buffer and offset, the order in which the driver expects them.
            std::stable_sort(lists[kToscListAtomicCounters].begin(), lists[kToscListAtomicCounters].end(),
                             [](const TOSC_GLSL_SYMBOL& a, const TOSC_GLSL_SYMBOL& b) {
                                 return a.binding != b.binding ? a.binding < b.binding : a.value < b.value;
                             });
        }
        for (uint32_t list = 0; list < kToscListCount; ++list) {
            // The copies are final, so sorting or adding has to be over by now; block references
            // count on the index staying the same.
            record->symbolCounts[list] = static_cast<uint32_t>(lists[list].size());
            record->symbols[list] = memory.Copy(lists[list]);
        }
        LinkBlocks(record);
        record->stage.viewCount = shader.viewCount;
        if (shader.blendEquations) record->stage.flags |= kToscStageAdvancedBlending;
    }

private:
    // A block that layouts point to. Its final place is known once all lists are complete.
    struct BlockRef {
        ToscSymbolList list;
        uint32_t index;
    };

    // Fills in what all kinds of symbols have in common; callers then set the rest. The reference
    // it returns is good only until the next Add to the same list, which may move the vector's
    // elements.
    TOSC_GLSL_SYMBOL& Add(ToscSymbolList list, const std::string& name, const Member& member) {
        TOSC_GLSL_SYMBOL& symbol = lists[list].emplace_back();
        symbol = {};
        symbol.name = memory.Text(name);
        symbol.type = member.type;
        // Narrowed to 16 bits. For uniforms the linker keeps locations within
        // kMaxUniformLocations, 0x7FFF, which still fits.
        symbol.location = static_cast<int16_t>(member.location);
        symbol.binding = 0;
        symbol.dimensions = memory.Copy(member.dimensions);
        symbol.dimensionCount = static_cast<uint8_t>(member.dimensions.size());
        if (!member.dimensions.empty()) {
            symbol.flags |= kToscSymbolArray;
            // A dimension of 0 stands for one without a size. The array size is then reported as 0
            // and the symbol marked as runtime-sized, while strideElementCount still takes the
            // element count.
            bool unsized = std::count(member.dimensions.begin(), member.dimensions.end(), 0u);
            symbol.arraySize = unsized ? 0 : member.ElementCount();
            symbol.strideElementCount = member.ElementCount();
            if (unsized) symbol.flags |= kToscSymbolRuntimeSized;
        }
        symbol.flags |= kToscSymbolActive | (member.Used() ? kToscSymbolStaticallyUsed : 0);
        ToscMatrixLayout matrix = !IsMatrix(member.type) ? ToscMatrixLayout::None
                                  : member.rowMajor      ? ToscMatrixLayout::RowMajor
                                                         : ToscMatrixLayout::ColumnMajor;
        symbol.layoutBits = ToscLayoutBits(matrix, ToscPrecision::Full);
        // Slot 0 is a real slot, so "none" has to be -1. Callers overwrite those that apply.
        symbol.textureSlot = symbol.fetchSlot = symbol.samplerSlot = symbol.storageSlot = symbol.lengthIndex =
            -1;
        return symbol;
    }

    // Leaves the layout's block pointer to LinkBlocks and records which block it will be.
    void SetLayout(TOSC_GLSL_SYMBOL& symbol, BlockRef block, const Member& member) {
        symbol.layout = memory.Array<TOSC_GLSL_LAYOUT>(1);
        symbol.layout->offset = static_cast<int32_t>(member.offset);
        symbol.layout->size = member.size;
        symbol.layout->matrixStride = member.matrixStride;
        blockRefs.push_back({symbol.layout, block});
    }

    // Adds a block, or one of an array of them; returns how its members name it.
    BlockRef AddBlockSymbol(ToscSymbolList list, const std::string& name, uint32_t size, bool used,
                            int32_t slot) {
        Member block;
        block.type = ToscType::Aggregate;
        block.flags = used ? kUsed : 0;
        block.size = size;
        // Taken before Add, when the size of the list is still the index of the symbol about to be
        // added.
        BlockRef ref{list, static_cast<uint32_t>(lists[list].size())};
        TOSC_GLSL_SYMBOL& symbol = Add(list, name, block);
        // A block without a slot passes -1, which is stored as 0xFFFFFFFF. AddBlock replaces the
        // value for storage blocks.
        symbol.value = static_cast<uint32_t>(slot);
        // The block's own layout refers to the block itself.
        SetLayout(symbol, ref, block);
        return ref;
    }

    // Runs after the lists were copied, because it takes addresses inside the record's final
    // arrays.
    void LinkBlocks(TOSC_METADATA_HWSHADER* record) {
        for (const auto& [layout, block] : blockRefs) {
            layout->block = &record->symbols[block.list][block.index];
        }
    }

    void AddInterface(const Variable& variable);
    void AddPseudoBlocks();
    void AddUniform(const Variable& variable);
    void AddBlock(const Variable& variable);
    void AddFramebufferReads();

    const Shader& shader;
    const Program& program;
    ResultMemory& memory;
    std::vector<TOSC_GLSL_SYMBOL> lists[kToscListCount];
    // Every layout made so far, with the block it belongs to.
    std::vector<std::pair<TOSC_GLSL_LAYOUT*, BlockRef>> blockRefs;
    BlockRef defaultBlock{kToscListUniformBlocks, 0};
    // Matrices handed out to external samplers so far, one for each array element.
    uint32_t yuvMatrices = 0;
};

void SymbolBuilder::AddInterface(const Variable& variable) {
    bool output = variable.kind == VariableKind::Output;
    bool fragmentOutput = output && shader.stage == ToscStage::Fragment;
    if (!output && variable.flags & kFramebufferFetch) return;  // reads the framebuffer, not a stage
    for (const Member& member : variable.members) {
        // A varying output is there for the stage that reads it; one that none reads has no place. What
        // comes from another program counts, even if nothing uses it.
        bool varying = !fragmentOutput && !(member.flags & kBuiltIn);
        // The first shader of a program that doesn't start with the vertex stage gets its inputs
        // from another program.
        bool fromOutside = varying && shader.stage != ToscStage::Vertex && &shader == &program.shaders[0];
        // Varying outputs and inputs from outside are dropped when they have no slot. Other
        // inputs, built-ins and fragment outputs are dropped when unused.
        if (varying && (output || fromOutside) ? member.slot < 0 : !member.Used()) continue;
        // The first matching flag wins, so a built-in inside a block is listed with the built-ins
        // and not as a block member.
        uint32_t list = member.flags & kBuiltIn    ? kToscListBuiltInInputs
                        : member.flags & kPerPatch ? kToscListPatchInputs
                        : member.flags & kInBlock  ? kToscListBlockInputs
                                                   : kToscListInputs;
        // Adding output, 0 or 1, relies on each input list being directly followed by its output
        // list in ToscSymbolList.
        TOSC_GLSL_SYMBOL& symbol = Add(static_cast<ToscSymbolList>(list + output), member.name, member);
        symbol.declaration = Checksum(variable.declaration + variable.precisions);
        if (member.flags & kPerPatch) symbol.flags |= kToscSymbolPerPatch;
        // For GL, a value for each vertex or block is an array only where the variable itself is declared as
        // one.
        if (member.flags & kPerVertex || (member.flags & kBlockArray && !output)) {
            symbol.flags |= kToscSymbolPerVertexArray;
            if (!(member.flags & (kInBlock | kBuiltIn))) symbol.flags |= kToscSymbolKeepsOuterArray;
        }
        if (member.flags & kInBlock) symbol.flags |= kToscSymbolBlockMember;
        if (variable.flags & kYuvOutput) symbol.outputKind = kToscOutputYuv;
        if (fragmentOutput) symbol.index = static_cast<uint16_t>(member.slot);
    }
}

// Adds the blocks that no shader declares: one for loose uniforms, one for named constants. Each
// appears only if it has contents. The default block's size is rounded up to whole vectors, so 20
// bytes become 32.
void SymbolBuilder::AddPseudoBlocks() {
    if (shader.defaultBlockSize) {
        defaultBlock =
            AddBlockSymbol(kToscListUniformBlocks, kToscDefaultBlockName,
                           AlignUp(shader.defaultBlockSize, kVectorBytes), true, kVoskSlotDefaultUniforms);
    }
    std::vector<NamedConstant> constants = NamedConstantsOf(shader, program);
    if (constants.empty()) return;
    // The last constant gives the end of the block, which needs NamedConstantsOf to return them by
    // ascending offset.
    uint32_t size = AlignUp(constants.back().offset + constants.back().size, kVectorBytes);
    BlockRef block = AddBlockSymbol(kToscListUniformBlocks, kToscNamedConstantBlockName, size, true,
                                    kVoskSlotNamedConstants);
    for (const NamedConstant& constant : constants) {
        Member member;
        member.flags = kUsed;
        member.offset = constant.offset;
        member.size = constant.size;
        std::string name = "$NamedConstant" + std::to_string(static_cast<uint32_t>(constant.id));
        TOSC_GLSL_SYMBOL& symbol = Add(kToscListNamedConstants, name, member);
        symbol.namedConstant = memory.Copy(std::vector{constant.id});
        SetLayout(symbol, block, member);
    }
}

void SymbolBuilder::AddUniform(const Variable& variable) {
    for (const Member& member : variable.members) {
        if (!member.Used()) {
            // Without a declared location an unused uniform can't be reached, so it gets no
            // symbol.
            if (variable.location < 0) continue;
            // The application knows the location without asking for it, and may set what is there.
            TOSC_GLSL_SYMBOL& symbol = Add(kToscListDefaultUniforms, member.name, member);
            // Add marks every symbol as active, which an unused one must not be.
            symbol.flags &= ~kToscSymbolActive;
            // This list is for plain values; an unused sampler, image or counter has no slot and
            // is entered as an int.
            if (IsOpaque(member.type)) symbol.type = ToscType::Int;
            continue;
        }
        if (!IsOpaque(member.type)) {
            SetLayout(Add(kToscListDefaultUniforms, member.name, member), defaultBlock, member);
            continue;
        }
        ToscSymbolList list = IsSampler(member.type) ? kToscListSamplers
                              : IsImage(member.type) ? kToscListImages
                                                     : kToscListAtomicCounters;
        TOSC_GLSL_SYMBOL& symbol = Add(list, member.name, member);
        if (variable.binding >= 0) {
            symbol.binding = variable.binding;
            // Elements of a sampler or image array take consecutive bindings, a step of 1. Those
            // of a counter array stay in one buffer, a step of 0.
            symbol.bindingStep = list != kToscListAtomicCounters;
        }
        if (list == kToscListSamplers) {
            symbol.textureSlot = symbol.samplerSlot = static_cast<int8_t>(member.slot);
            if (member.flags & kTexelFetch) symbol.flags |= kToscSymbolTexelFetch;
            if (member.type == ToscType::SamplerExternal) {
                // Index of the first matrix. An external array of 2 gets 0, and the external
                // sampler after it gets 2.
                symbol.value = yuvMatrices;
                yuvMatrices += member.ElementCount();
            }
        } else if (list == kToscListImages) {
            symbol.storageSlot = static_cast<int8_t>(member.slot);
            symbol.flags |= kToscSymbolStorageImage;
            if (member.flags & kReadOnly) symbol.flags |= kToscSymbolReadOnly;
            if (member.flags & kWriteOnly) symbol.flags |= kToscSymbolWriteOnly;
        } else {
            // The offset in the counter buffer, which Build sorts by within a binding.
            symbol.value = member.offset;
        }
    }
}

void SymbolBuilder::AddBlock(const Variable& variable) {
    bool storage = variable.kind == VariableKind::StorageBlock;
    ToscSymbolList blocks = storage ? kToscListStorageBlocks : kToscListUniformBlocks;
    ToscSymbolList members = storage ? kToscListBufferVariables : kToscListBlockUniforms;
    // Every instance of a block array becomes a block symbol of its own, with its own slot and
    // binding.
    for (uint32_t i = 0; i < variable.InstanceCount(); ++i) {
        std::string index;  // "[1][2]" of an array of arrays
        uint32_t rest = i;
        // Goes from the last dimension to the first, as the last one runs fastest. For [2][3] and
        // i = 5, 5 % 3 gives "[2]" and the remaining 1 gives "[1]" in front of it: "[1][2]".
        for (auto size = variable.instances.rbegin(); size != variable.instances.rend(); ++size) {
            index = Subscript(rest % *size) + index;
            rest /= *size;
        }
        int32_t slot = variable.slots[i];
        BlockRef block = AddBlockSymbol(blocks, variable.name + index, variable.blockSize, slot >= 0, slot);
        TOSC_GLSL_SYMBOL& symbol = lists[blocks].back();
        // Instances take consecutive bindings: with binding 3 the instance at i = 2 gets 5.
        // Undeclared means 0 for all.
        symbol.binding = variable.binding >= 0 ? variable.binding + static_cast<int32_t>(i) : 0;
        if (storage) {
            symbol.index = static_cast<uint16_t>(variable.blockIndex);
            symbol.storageSlot = static_cast<int8_t>(slot);
            symbol.lengthIndex = static_cast<int8_t>(variable.lengthIndices[i]);
            // Replaces the slot that AddBlockSymbol stored here; storageSlot holds it for storage
            // blocks.
            symbol.value = variable.runtimeArrayOffset;
            symbol.maskOrStride = variable.runtimeArrayStride;
            if (variable.runtimeArrayStride) symbol.flags |= kToscSymbolRuntimeSized;
            if (i > 0) continue;  // GL shows the members of the first one only
        }
        for (const Member& member : variable.members) {
            std::string name = member.name;
            // Member names start with the block's name if it is an array, so the subscript goes
            // right behind that: "Light.color" becomes "Light[1].color".
            if (!storage && !index.empty()) name.insert(variable.name.size(), index);
            TOSC_GLSL_SYMBOL& field = Add(members, name, member);
            if (storage) field.index = static_cast<uint16_t>(variable.blockIndex);
            if (member.flags & kTopLevel) field.flags |= kToscSymbolTopLevel;
            SetLayout(field, block, member);
        }
    }
}

// Framebuffer fetch and advanced blending read the attachments as textures, in slots after the samplers.
void SymbolBuilder::AddFramebufferReads() {
    // Starts at the count that the uniform linker stored, which is the first slot behind the
    // samplers.
    uint32_t slot = shader.samplerSlots;
    for (const Variable& variable : shader.variables) {
        if (!(variable.flags & kFramebufferFetch) || variable.members.empty()) continue;
        const Member& member = variable.members[0];
        TOSC_GLSL_SYMBOL& symbol = Add(kToscListSamplers, member.name, member);
        symbol.flags |= kToscSymbolFramebufferFetch;
        symbol.fetchSlot = static_cast<int8_t>(slot);
        uint32_t elements = std::min(member.ElementCount(), kVoskMaxColorOutputs);
        // One bit for each array element that is read. With 3 elements the limit is 0b111, so bits
        // above the array are dropped.
        symbol.maskOrStride = member.usedComponents & ((1u << elements) - 1);
        if (variable.kind == VariableKind::Output) {
            symbol.flags |= kToscSymbolFetchLocation;
            // An output offers all its elements, whichever are used.
            symbol.maskOrStride = (1u << elements) - 1;
        } else {
            symbol.location = 0;
        }
        // An array takes a slot for each bit of its mask, so 0b101 takes 2; a single value takes
        // one whatever its mask says.
        slot += member.dimensions.empty() ? 1 : std::popcount(symbol.maskOrStride);
    }
    if (!shader.blendEquations) return;
    Member blend;
    blend.location = 0;
    TOSC_GLSL_SYMBOL& symbol = Add(kToscListSamplers, "$AdvancedBlend", blend);
    symbol.flags |= kToscSymbolAdvancedBlend;
    symbol.blendEquations = static_cast<uint16_t>(shader.blendEquations);
    // The slot after all framebuffer fetches, so this has to stay behind the loop.
    symbol.fetchSlot = static_cast<int8_t>(slot);
}

}  // namespace

// The builder ends with this call, but the record keeps pointing into memory, which must live as
// long as the record is read.
void BuildSymbols(const Shader& shader, const Program& program, bool binning, ResultMemory& memory,
                  TOSC_METADATA_HWSHADER* record) {
    SymbolBuilder(shader, program, memory).Build(binning, record);
}

}  // namespace tosc
