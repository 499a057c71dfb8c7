#pragma once

#include <algorithm>

#include "ulx/program/ulxprogramhwmetadata.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/program/ulxsymbolcheck.h"
#include "ulx/program/ulxsymboltypes.h"

// An array in a block.
struct UlxArrayLayout {
    u32 size;  // 1: not an array; 0: without a size
    u32 stride;
};

// Fills the tables of a new link result from the symbols of its hardware shaders: what several of them have
// becomes one entry, which knows its place in each.
class UlxSymbolBuilder {
public:
    // The shaders are known to be sound.
    UlxSymbolBuilder(UlxProgramResult* result, u32 uniformStorageAlignment)
        : result(*result),
          symbols(result->symbols),
          memory(result->memory),
          storageAlignment(uniformStorageAlignment) {}

    UlxStatus PopulateSymbols();

private:
    using Lists = std::span<const ToscSymbolList>;
    using Dimensions = std::span<const u32>;  // of an array, outermost first
    static constexpr u32 kMostDimensions = 255;

    // Each fails when memory is short, or when the symbols contradict each other.
    bool PopulateProgramInputSymbols(UlxCompiledHwShaderType type, UlxProgramInputTable* table);
    bool PopulateProgramOutputSymbols();
    bool PopulateOutputSymbols();
    bool ProcessUniformBlockSymbols();
    bool PopulateNamedUniformSymbols();
    bool PopulateUniformSymbols();
    bool PopulateIdleUniforms();
    bool PopulateSamplerSymbols();
    bool PopulateImageSymbols();
    bool PopulateAtomicCounterSymbols();
    bool ProcessBufferBlockSymbols();
    bool ProcessBufferVariableSymbols();
    bool PopulateActiveUniformList();

    template <class T>
    bool ReserveVariables(UlxCompiledHwShaderType type, Lists lists, UlxSymbolTable<T>* table);
    template <class T>
    std::span<T> AddVariable(const TOSC_GLSL_SYMBOL& symbol, UlxSymbolTable<T>* table);
    UlxUniformBlockSymbolTable* BlockOf(const TOSC_GLSL_SYMBOL& symbol);
    bool AddUniform(UlxCompiledHwShaderType type, const TOSC_GLSL_SYMBOL& symbol,
                    UlxUniformBlockSymbolTable* block);
    bool ProcessToscSamplerSymbol(UlxCompiledHwShaderType type, const TOSC_GLSL_SYMBOL& symbol);
    void AddFramebufferRead(const TOSC_GLSL_SYMBOL& symbol);
    const char* BufferVariableName(const TOSC_GLSL_SYMBOL& symbol);
    void AddBufferVariable(UlxCompiledHwShaderType type, const TOSC_GLSL_SYMBOL& symbol,
                           const UlxArrayLayout& top);

    // Calls visit(symbol) until it returns false.
    template <class Visit>
    bool ForEachOf(UlxCompiledHwShaderType type, Lists lists, Visit visit) const {
        const TOSC_METADATA_HWSHADER* shader =
            type == UlxCompiledHwShaderType::None ? nullptr : result.hwShaders[type];
        if (!shader) return true;
        for (ToscSymbolList list : lists) {
            for (const TOSC_GLSL_SYMBOL& symbol :
                 UlxCompilerArray(shader->symbols[list], shader->symbolCounts[list])) {
                if (!visit(symbol)) return false;
            }
        }
        return true;
    }
    // Calls visit(type, symbol) for all shaders but the binning one, which has nothing that the other vertex
    // shader lacks.
    template <class Visit>
    bool ForEach(Lists lists, Visit visit) const {
        for (u32 i = 0; i < kUlxHwShaderTypeCount; ++i) {
            UlxCompiledHwShaderType type = UlxCompiledHwShaderType(i);
            if (type == UlxCompiledHwShaderType::BinningVertex) continue;
            if (!ForEachOf(type, lists,
                           [&](const TOSC_GLSL_SYMBOL& symbol) { return visit(type, symbol); })) {
                return false;
            }
        }
        return true;
    }
    // Of all shaders, with the elements of arrays.
    u64 CountElements(Lists lists) const;
    u64 CountSymbols(Lists lists) const;

    // Makes room for entries and their names. The table is empty until they are filled.
    template <class T>
    bool Reserve(u64 count, UlxSymbolTable<T>* table) {
        constexpr u32 kNamesPerEntry = 4;
        if (count == 0) return true;
        if (count > kUlxMaxSymbolEntries) return false;
        table->entries = memory.Array<T>(u32(count));
        return table->entries && table->names.Init(&memory, u32(count) * kNamesPerEntry);
    }

    template <class T>
    static void AddNames(const UlxSymbol& symbol, T* entry, UlxSymbolTable<T>* table) {
        std::string_view full = symbol.FullName();
        table->names.Add(full, entry);
        if (symbol.arrayName && symbol.elementIndex == 0) {
            // Its last index may be left out, as in "lights" or "grid[1]".
            table->names.Add(full.substr(0, full.rfind('[')), entry);
            table->names.Add(symbol.name, entry);
        }
        table->maxNameLength = std::max(table->maxNameLength, u32(full.size()) + 1);
    }

    // "name[1][2]"; from one element to the next, the innermost index changes fastest.
    const char* ElementName(const char* name, Dimensions dimensions, u32 element);

    // The entries of a symbol's elements: those that another shader has made, or new ones. `first` is where
    // they are or shall be; none when something else is there. One entry may stand for several elements.
    template <class T>
    std::span<T> Elements(const TOSC_GLSL_SYMBOL& symbol, const char* name, Dimensions dimensions, T* first,
                          UlxSymbolTable<T>* table, u32 perEntry = 1) {
        GLenum type = UlxGlTypeOf(symbol.type);
        if (first->name && (first->type != type || std::string_view(first->name) != name)) return {};
        u32 innermost = dimensions.empty() ? 0 : dimensions.back();
        u32 entryCount = u32(UlxProduct(dimensions)) / perEntry;
        u32 count = 0;
        for (; count < entryCount; ++count) {
            T& entry = first[count];
            if (!entry.name) {
                entry.name = first->name ? first->name : name;
                entry.type = type;
                entry.activeIndex = -1;
                entry.location = symbol.location < 0 ? -1 : symbol.location + i32(count);
                if (innermost) {
                    entry.elementIndex = count * perEntry % innermost;
                    entry.arrayName = ElementName(name, dimensions, count * perEntry);
                }
                AddNames(entry, &entry, table);
            } else if (entry.name != first->name) {
                break;  // another shader uses fewer elements, and something else follows them
            }
            // GL lets an application set the rest of the innermost dimension from any of its elements.
            entry.arraySize = std::max(entry.arraySize, innermost);
        }
        return {first, count};
    }
    // The entries of a symbol's elements in a table that has them in the order in which the symbols come.
    template <class T>
    std::span<T> AppendElements(const TOSC_GLSL_SYMBOL& symbol, const char* name, Dimensions dimensions,
                                UlxSymbolTable<T>* table, u32 perEntry = 1) {
        T* first = table->Find(name);
        if (!first) first = table->end();
        std::span<T> elements = Elements(symbol, name, dimensions, first, table, perEntry);
        u32 end = u32(first - table->entries + elements.size());
        if (!elements.empty()) table->count = std::max(table->count, end);
        return elements;
    }
    static std::string_view WithoutIndices(std::string_view name) { return name.substr(0, name.find('[')); }

    UlxProgramResult& result;
    UlxSymbolInfo& symbols;
    UlxSymbolMemory& memory;
    const u32 storageAlignment;
    UlxSymbolNames blockArrayMembers;  // the uniforms that stand for an array of blocks
};
