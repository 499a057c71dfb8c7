/*
 * Merges the constant blocks of all shaders and places the uniforms in them.
 * ProcessUniformBlockSymbols has to come first: it makes the blocks that BlockOf looks up, and the
 * sizes per shader against which named constants and default uniforms are checked. Uniforms of the
 * default block sit at their location, those of other blocks are appended to their block's table.
 * PopulateUniformSymbols goes over the symbols twice, first to measure every table and then to
 * fill it through AddUniform.
 */
#include "ulx/program/ulxsymbolbuilder.h"
#include "ulx/util/ulxrounding.h"

// Constant blocks and the uniforms in them. Opaque uniforms are in ulxsymbolbuilder_opaque.cpp.

UlxUniformBlockSymbolTable* UlxSymbolBuilder::BlockOf(const TOSC_GLSL_SYMBOL& symbol) {
    std::string_view name = symbol.layout->block->name;
    // Null when no shader made an entry for the block, which the caller treats as a contradiction.
    // The block of named constants has no entry either.
    return name == kToscDefaultBlockName ? &symbols.uniforms : symbols.uniformBlocks.Find(name);
}

// Outside blocks every element has a location. In a block, GL shows an array by its first element.
static u32 ElementsPerEntry(const TOSC_GLSL_SYMBOL& uniform, bool inDefaultBlock) {
    std::span<const u32> dimensions = UlxDimensionsOf(uniform);
    // In a block, {2, 4} has 4 elements per entry and so 2 entries, "a[0][0]" and "a[1][0]"; in
    // the default block it has 8.
    return inDefaultBlock || dimensions.empty() ? 1 : dimensions.back();
}

static bool IsInBlockArray(const TOSC_GLSL_SYMBOL& uniform) {
    return std::string_view(uniform.layout->block->name).ends_with(']');
}

bool UlxSymbolBuilder::ProcessUniformBlockSymbols() {
    static constexpr ToscSymbolList kLists[] = {kToscListUniformBlocks};
    u64 count = 0;
    ForEach(kLists, [&](UlxCompiledHwShaderType, const TOSC_GLSL_SYMBOL& symbol) {
        // Also counts the default block and the named constants, which take no entry, and a block
        // again for each shader. The room is an upper bound.
        count += UlxIsActiveBlock(symbol);
        return true;
    });
    UlxSymbolTable<UlxUniformBlockSymbolTable>& blocks = symbols.uniformBlocks;
    if (!Reserve(count, &blocks)) return false;
    symbols.uniforms.storage.slots.Fill(-1);
    symbols.namedConstants.storage.slots.Fill(-1);

    ForEach(kLists, [&](UlxCompiledHwShaderType type, const TOSC_GLSL_SYMBOL& symbol) {
        if (!UlxIsActiveBlock(symbol)) return true;
        std::string_view name = symbol.name;
        UlxBlockStorage* storage;
        if (name == kToscDefaultBlockName) {
            storage = &symbols.uniforms.storage;
        } else if (name == kToscNamedConstantBlockName) {
            storage = &symbols.namedConstants.storage;
        } else {
            UlxUniformBlockSymbolTable* block = blocks.Find(name);
            if (!block) {
                block = &blocks[blocks.count++];
                block->name = symbol.name;
                block->dataSize = symbol.layout->size;
                block->binding = u32(symbol.binding);
                block->storage.slots.Fill(-1);
                blocks.names.Add(name, block);
                blocks.names.Add(WithoutIndices(name), block);
                blocks.maxNameLength = std::max(blocks.maxNameLength, u32(name.size()) + 1);
            }
            if (symbol.flags & kToscSymbolStaticallyUsed) block->used.Add(type);
            storage = &block->storage;
        }
        // A block without any bytes keeps -1, as if the shader did not have it.
        if (symbol.layout->size) storage->slots[type] = i32(symbol.value);
        // Rounded up so that the next shader's part can start at an aligned offset: with an
        // alignment of 256, 100 bytes take 256.
        storage->sizes[type] = UlxAlignUp(symbol.layout->size, storageAlignment);
        return true;
    });
    // These two storages hold the parts of all shaders one behind the other. Sizes of 256, 0 and
    // 512 give the offsets 0, 256 and 256. Blocks of the application have no such offsets.
    for (UlxBlockStorage* storage : {&symbols.uniforms.storage, &symbols.namedConstants.storage}) {
        u32 offset = 0;
        for (u32 i = 0; i < kUlxHwShaderTypeCount; ++i) {
            storage->offsets.values[i] = offset;
            offset += storage->sizes.values[i];
        }
    }
    return true;
}

bool UlxSymbolBuilder::PopulateNamedUniformSymbols() {
    static constexpr ToscSymbolList kLists[] = {kToscListNamedConstants};
    UlxNamedConstantTable& table = symbols.namedConstants;
    return Reserve(CountSymbols(kLists), &table) &&
           ForEach(kLists, [&](UlxCompiledHwShaderType type, const TOSC_GLSL_SYMBOL& symbol) {
               const TOSC_GLSL_LAYOUT& layout = *symbol.layout;
               // A negative offset means that this shader does not store the constant. If none
               // does, it gets no entry.
               if (layout.offset < 0) return true;
               // The constant must lie within this shader's part of the storage. The sum is made
               // in 64 bits, as it could wrap in 32 and pass the test.
               if (u64(layout.offset) + layout.size > table.storage.sizes[type]) return false;
               UlxNamedConstantSymbol* constant = table.Find(symbol.name);
               if (!constant) {
                   constant = &table[table.count++];
                   constant->name = symbol.name;
                   constant->id = *symbol.namedConstant;
                   constant->value = symbol.value;
                   // Points into the table, so the entries must stay where they are from here on.
                   table.byId[u32(constant->id)] = constant;
                   table.names.Add(symbol.name, constant);
               }
               constant->stages.Add(type);
               constant->offsets[type] = u32(layout.offset);
               constant->sizes[type] = layout.size;
               return true;
           });
}

bool UlxSymbolBuilder::PopulateIdleUniforms() {
    static constexpr ToscSymbolList kLists[] = {kToscListDefaultUniforms};
    auto forEach = [this](auto visit) {
        ForEach(kLists, [&](auto, const TOSC_GLSL_SYMBOL& symbol) {
            // Looks at one shader at a time: a uniform that is idle here may be active in another,
            // and one that is idle in two shaders gets two entries.
            if (!(symbol.flags & kToscSymbolActive) && symbol.location >= 0) visit(symbol);
            return true;
        });
    };
    UlxSymbolTable<UlxIdleUniform>& table = symbols.idleUniforms;
    u32 count = 0;
    forEach([&](auto&) { ++count; });
    if (!Reserve(count, &table)) return false;
    forEach([&](const TOSC_GLSL_SYMBOL& symbol) {
        // A range of locations, as first location and element count, without a name.
        table[table.count++] = {u32(symbol.location), u32(UlxElementCount(symbol))};
    });
    return true;
}

bool UlxSymbolBuilder::PopulateUniformSymbols() {
    static constexpr ToscSymbolList kLists[] = {kToscListDefaultUniforms, kToscListBlockUniforms};
    auto forEach = [this](auto visit) {
        return ForEach(kLists, [&](UlxCompiledHwShaderType type, const TOSC_GLSL_SYMBOL& symbol) {
            bool plain = symbol.type != ToscType::Aggregate && !UlxIsSampler(symbol.type);
            if (!plain || !(symbol.flags & kToscSymbolActive)) return true;
            UlxUniformBlockSymbolTable* block = BlockOf(symbol);
            // A uniform whose block is unknown ends the walk and fails the link.
            return block && visit(type, symbol, block);
        });
    };
    // First `count` is the room that a table needs, then what is in it.
    u64 total = 0;
    u32 inBlockArrays = 0;
    bool known = forEach([&](auto, const TOSC_GLSL_SYMBOL& symbol, UlxUniformBlockSymbolTable* block) {
        bool inDefaultBlock = block == &symbols.uniforms;
        u32 entries = u32(UlxElementCount(symbol)) / ElementsPerEntry(symbol, inDefaultBlock);
        if (IsInBlockArray(symbol)) inBlockArrays += entries;
        // In the default block the table must reach the last location: 3 elements at location 5
        // need 8 entries. In other blocks the entries add up over all shaders, which may be more
        // than the merged ones need.
        u32 first = inDefaultBlock ? u32(symbol.location) : block->count;
        block->count = std::max(block->count, first + entries);
        total += entries;
        // Stops at the limit, before the sums of a large program can grow further.
        return total <= kUlxMaxSymbolEntries;
    });
    if (!known || !Reserve(symbols.uniforms.count, &symbols.uniforms)) return false;
    for (UlxUniformBlockSymbolTable& block : symbols.uniformBlocks) {
        if (!Reserve(block.count, &block)) return false;
        // From here on the count tells what is in the block, and AppendElements raises it again.
        // The default block keeps its count, because its entries go to their locations and may
        // leave gaps.
        block.count = 0;
    }
    // Only members of block arrays are entered there, so a program without them needs no such
    // table.
    if (inBlockArrays && !blockArrayMembers.Init(&memory, inBlockArrays)) return false;
    bool added =
        forEach([this](UlxCompiledHwShaderType type, const TOSC_GLSL_SYMBOL& symbol,
                       UlxUniformBlockSymbolTable* block) { return AddUniform(type, symbol, block); });
    if (!added) return false;

    // Works only once the uniforms have their names in the table. A negative location stands for a
    // missing member, and one that is present is enough to set usesDepthRange.
    result.depthRangeNear = result.FindUniformLocation("gl_DepthRange.near");
    result.depthRangeFar = result.FindUniformLocation("gl_DepthRange.far");
    result.depthRangeDiff = result.FindUniformLocation("gl_DepthRange.diff");
    result.usesDepthRange =
        std::max({result.depthRangeNear, result.depthRangeFar, result.depthRangeDiff}) >= 0;
    return true;
}

bool UlxSymbolBuilder::AddUniform(UlxCompiledHwShaderType type, const TOSC_GLSL_SYMBOL& symbol,
                                  UlxUniformBlockSymbolTable* block) {
    const TOSC_GLSL_LAYOUT& layout = *symbol.layout;
    bool inDefaultBlock = block == &symbols.uniforms;
    const char* name = symbol.name;
    std::string_view blockName = layout.block->name;
    bool inBlockArray = IsInBlockArray(symbol);
    // "Light[1].color" becomes "Light.color". The blocks of the array have separate tables, so the
    // equal names do not collide.
    if (inBlockArray && std::string_view(name).starts_with(blockName)) {
        // GL knows the members of all blocks of an array by one name.
        name = memory.Text({WithoutIndices(blockName), name + blockName.size()});
    }
    Dimensions dimensions = UlxDimensionsOf(symbol);
    const u32 perEntry = ElementsPerEntry(symbol, inDefaultBlock);
    // The location decides the place in the default block, and a different uniform found there
    // makes the result empty. In other blocks the name decides.
    std::span<UlxUniformSymbol> entries =
        inDefaultBlock ? Elements(symbol, name, dimensions, &(*block)[u32(symbol.location)], block)
                       : AppendElements(symbol, name, dimensions, block, perEntry);
    if (entries.empty()) return false;

    u32 elementCount = u32(UlxElementCount(symbol));
    u32 stride = 0;
    if (!dimensions.empty()) {
        // An array of one dimension may be declared with more elements than the shader uses.
        bool declared = dimensions.size() == 1 && symbol.strideElementCount;
        // The size covers the declared array: with 8 declared and 3 used elements in 128 bytes,
        // the stride is 128 / 8 = 16, where dividing by 3 would give 42.
        stride = layout.size / (declared ? symbol.strideElementCount : elementCount);
    }
    UlxTypeShape shape = UlxShapeOf(entries[0].type);
    bool stored = layout.offset >= 0;
    if (inDefaultBlock && stored) {
        // The values are written there, those of an array one right after the other.
        u64 size = u64(elementCount) * std::max(stride, shape.SizeInBytes());
        if (u32(layout.offset) + size > block->storage.sizes[type]) return false;
    }
    for (u32 i = 0; i < entries.size(); ++i) {
        UlxUniformSymbol& uniform = entries[i];
        uniform.shape = shape;
        uniform.arrayStride = stride;
        if (shape.IsMatrix()) {
            uniform.matrixStride = layout.matrixStride;
            uniform.rowMajor = symbol.matrixLayout() == ToscMatrixLayout::RowMajor;
        }
        if (stored) {
            // Being stored and being used are kept apart: a shader may have room for a uniform
            // that it does not statically use.
            uniform.stored.Add(type);
            // One entry may cover several elements: with 4 per entry and a stride of 16, the
            // second entry starts 64 bytes after the first.
            uniform.offsets[type] = u32(layout.offset) + stride * i * perEntry;
        }
        if (symbol.flags & kToscSymbolStaticallyUsed) uniform.used.Add(type);
        if (inBlockArray && uniform.IsResource()) {
            // The first uniform with a name stands for the same member in all blocks of the array,
            // and those of the other blocks point to it. Finding the uniform itself means that an
            // earlier shader has entered it already, and nothing is left to link.
            void* representative = blockArrayMembers.Find(uniform.FullName());
            if (!representative) {
                blockArrayMembers.Add(uniform.FullName(), &uniform);
            } else if (representative != &uniform) {
                uniform.firstInstance = static_cast<UlxUniformSymbol*>(representative);
            }
        }
    }
    return true;
}
