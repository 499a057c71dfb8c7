/*
 * Makes the entries for storage blocks and buffer variables, one for all shaders that declare the
 * same thing. The first shader that brings a name fills in the layout; later ones add only what
 * belongs to their own stage. Blocks are matched by name, variables by name within their block's
 * index. A member of a structure takes its top-level array from a symbol that came earlier, so the
 * order of symbols in a list matters.
 */
#include "ulx/program/ulxsymbolbuilder.h"

// Storage blocks and the variables in them.

bool UlxSymbolBuilder::ProcessBufferBlockSymbols() {
    static constexpr ToscSymbolList kLists[] = {kToscListStorageBlocks};
    UlxSymbolTable<UlxBufferBlockSymbol>& table = symbols.storageBlocks;
    // Counts a block once for every shader that has it, so the room can only be too large: a block
    // in two shaders reserves two places and fills one.
    return Reserve(CountSymbols(kLists), &table) &&
           ForEach(kLists, [&](UlxCompiledHwShaderType type, const TOSC_GLSL_SYMBOL& symbol) {
               std::string_view name = symbol.name;
               UlxBufferBlockSymbol* block = table.Find(name);
               if (!block) {
                   block = &table[table.count++];
                   block->name = symbol.name;
                   block->index = symbol.index;
                   block->dataSize = symbol.layout->size;
                   block->binding = u32(symbol.binding);
                   // -1 remains for the shaders that lack the block.
                   block->slots.Fill(-1);
                   block->runtimeSized = symbol.flags & kToscSymbolRuntimeSized;
                   block->lengthIndex = symbol.lengthIndex;
                   block->runtimeArrayOffset = symbol.value;
                   block->runtimeArrayStride = symbol.maskOrStride;
                   table.names.Add(name, block);
                   // "Lights[0]" is also found as "Lights", while "Lights[1]" gets no second name.
                   if (name.ends_with("[0]")) table.names.Add(name.substr(0, name.rfind('[')), block);
                   table.maxNameLength = std::max(table.maxNameLength, u32(name.size()) + 1);
               }
               block->slots[type] = symbol.storageSlot;
               // The slot is kept even if the shader declares the block without using it; the
               // stage is not.
               if (symbol.flags & kToscSymbolStaticallyUsed) block->stages.Add(type);
               return true;
           });
}

bool UlxSymbolBuilder::ProcessBufferVariableSymbols() {
    static constexpr ToscSymbolList kLists[] = {kToscListBufferVariables};
    u64 count = 0;
    ForEach(kLists, [&](auto, const TOSC_GLSL_SYMBOL& symbol) {
        count += UlxProduct(UlxNamedDimensions(symbol));
        return true;
    });
    // A member of the block that is a structure comes before its own members.
    UlxArrayLayout structure = {1, 0};
    return Reserve(count, &symbols.bufferVariables) &&
           ForEach(kLists, [&](UlxCompiledHwShaderType type, const TOSC_GLSL_SYMBOL& symbol) {
               // `structure` outlives this call, so a symbol without the top-level flag gets the
               // array of the last symbol that had it.
               UlxArrayLayout topLevel = structure;
               if (symbol.flags & kToscSymbolTopLevel) {
                   bool aggregate = symbol.type == ToscType::Aggregate;
                   topLevel = {1, 0};
                   // The outermost of several dimensions, as the innermost is the variable's own.
                   Dimensions dimensions = UlxDimensionsOf(symbol);
                   // A structure array {3} of 96 bytes gives size 3 and stride 32. A float array
                   // {2, 4} of 32 bytes gives 2 and 16, but {4} alone stays {1, 0}, since the 4
                   // becomes the variable's arraySize. An outermost size of 0 must not be divided
                   // by, so the block supplies that stride.
                   if (dimensions.size() > (aggregate ? 0 : 1)) {
                       u32 size = dimensions[0];
                       topLevel = {size,
                                   size ? symbol.layout->size / size : symbol.layout->block->maskOrStride};
                   }
                   structure = topLevel;
               }
               if (symbol.type != ToscType::Aggregate) AddBufferVariable(type, symbol, topLevel);
               return true;
           });
}

// The name with the first index of the block's own member, and without that of a block in an array:
// "Block[2].lights[3].color" is "Block.lights[0].color".
const char* UlxSymbolBuilder::BufferVariableName(const TOSC_GLSL_SYMBOL& symbol) {
    std::string_view member = symbol.name;
    std::string_view block = WithoutIndices(symbol.layout->block->name);
    // The block's name must end at a '.' or '[', or else a member "Blocks.x" would pass for one of
    // "Block".
    bool named = member.starts_with(block) && member.substr(block.size()).find_first_of(".[") == 0;
    bool inArray = named && member[block.size()] == '[';
    if (named) {
        member.remove_prefix(std::min(member.find('.', block.size()), member.size()));
    } else {
        block = "";
    }
    // The search starts at 1 to skip the '.' that is left in front after the block's name was
    // removed, as in ".lights[3].color".
    std::size_t index = member.find_first_of(".[", 1);
    bool isFirst = index == member.npos || member[index] == '.' || member.substr(index).starts_with("[0]");
    // Without a block index to drop, the symbol's own name is already right and needs no new text.
    if (isFirst) return inArray ? memory.Text({block, member}) : symbol.name;
    return memory.Text({block, member.substr(0, index), "[0]", member.substr(member.find(']', index) + 1)});
}

void UlxSymbolBuilder::AddBufferVariable(UlxCompiledHwShaderType type, const TOSC_GLSL_SYMBOL& symbol,
                                         const UlxArrayLayout& topLevel) {
    const TOSC_GLSL_LAYOUT& layout = *symbol.layout;
    Dimensions dimensions = UlxDimensionsOf(symbol);
    u32 innermost = dimensions.empty() ? 1 : dimensions.back();
    u32 stride = 0;
    if (!dimensions.empty()) {
        // All but the outermost dimension have a size.
        bool unsized = dimensions[0] == 0;
        // The bytes from one innermost element to the next: {2, 4} in 32 bytes gives 4, so that
        // the second entry starts 1 * 4 * 4 = 16 bytes after the first.
        stride = u32((unsized ? layout.block->maskOrStride : layout.size) / UlxProduct(dimensions));
    }
    // The names have an index for every dimension, of which just some count up.
    Dimensions named = UlxNamedDimensions(symbol);
    u32 counting[kMostDimensions];
    std::fill_n(counting, dimensions.size(), 1);
    // `named` has to be a part of `dimensions` itself, as its place is taken from the distance of
    // the two pointers. Dimensions outside it keep a size of 1, which makes their index 0 in each
    // name.
    std::copy(named.begin(), named.end(), counting + (named.data() - dimensions.data()));

    UlxSymbolTable<UlxBufferVariableSymbol>& table = symbols.bufferVariables;
    const char* baseName = BufferVariableName(symbol);
    UlxTypeShape shape = UlxShapeOf(UlxGlTypeOf(symbol.type));
    // The 1 is added to keep group 0 free. Each name goes into its block's group, where equal
    // names of two blocks stay apart, and into group 0, which serves a search without a block.
    u32 group = symbol.index + 1;
    for (u32 i = 0; i < UlxProduct(named); ++i) {
        const char* name =
            dimensions.empty() ? baseName : ElementName(baseName, {counting, dimensions.size()}, i);
        UlxBufferVariableSymbol* variable = table.Find(name, group);
        if (!variable) {
            variable = &table[table.count++];
            *variable = {
                .name = name,
                .type = UlxGlTypeOf(symbol.type),
                .blockIndex = symbol.index,
                .offset = u32(layout.offset) + i * innermost * stride,
                .arraySize = innermost,
                .arrayStride = stride,
                .matrixStride = shape.IsMatrix() ? layout.matrixStride : 0,
                .rowMajor = shape.IsMatrix() && symbol.matrixLayout() == ToscMatrixLayout::RowMajor,
                .topLevelArraySize = topLevel.size,
                .topLevelArrayStride = topLevel.stride,
            };
            std::string_view full = name;
            for (u32 nameGroup : {group, 0u}) {
                table.names.Add(full, variable, nameGroup);
                // Drops the last index only: "a[1][0]" is also found as "a[1]".
                if (!dimensions.empty())
                    table.names.Add(full.substr(0, full.rfind('[')), variable, nameGroup);
            }
            table.maxNameLength = std::max(table.maxNameLength, u32(full.size()) + 1);
        }
        if (symbol.flags & kToscSymbolStaticallyUsed) variable->stages.Add(type);
    }
}
