/*
 * Fills the tables of program inputs, program outputs and capturable varyings, each from a single
 * hardware shader instead of a merge of all. The three share one path: ReserveVariables counts the
 * entries, then AddVariable appends a symbol's elements to the table, and the caller adds what is
 * special to its kind. Room must be reserved first, because AddVariable writes behind the last
 * entry without a check. A symbol that yields no entries makes the whole step fail.
 */
#include "ulx/program/ulxsymbolbuilder.h"

// What goes in and out of the program: inputs of its first shader, outputs of its last one, and the varyings
// that transform feedback can capture.

template <class T>
bool UlxSymbolBuilder::ReserveVariables(UlxCompiledHwShaderType type, Lists lists, UlxSymbolTable<T>* table) {
    // An interface array size of 0 means no array, which still takes one entry. Aggregates are
    // left out here and must be left out by the callers as well, or the count would not match.
    u64 count = 0;
    ForEachOf(type, lists, [&](const TOSC_GLSL_SYMBOL& symbol) {
        if (symbol.type != ToscType::Aggregate) count += std::max(UlxInterfaceArraySize(symbol), 1u);
        return true;
    });
    return Reserve(count, table);
}

template <class T>
std::span<T> UlxSymbolBuilder::AddVariable(const TOSC_GLSL_SYMBOL& symbol, UlxSymbolTable<T>* table) {
    // At most one dimension is passed on. The span points to this local variable, which is enough
    // because the entries keep only numbers and names made from it.
    u32 size = UlxInterfaceArraySize(symbol);
    const char* name = symbol.flags & kToscSymbolUseAltName ? symbol.altName : symbol.name;
    return AppendElements(symbol, name, Dimensions(&size, size ? 1 : 0), table);
}

static UlxValueKind ValueKindOf(const TOSC_GLSL_SYMBOL& symbol) {
    bool half = symbol.precision() == ToscPrecision::Half;
    // Every base type other than float counts as an integer here, and every precision other than
    // half as full width.
    if (UlxShapeOf(UlxGlTypeOf(symbol.type)).base == UlxBaseType::Float) {
        return half ? UlxValueKind::Half : UlxValueKind::Float;
    }
    return half ? UlxValueKind::Short : UlxValueKind::Int;
}

// Fills in what the vertex fetcher needs to know.
static void DescribeAttribute(const TOSC_GLSL_SYMBOL& symbol, const VOSK_VERTEX_DATA& vertex,
                              UlxProgramInputSymbol* input) {
    UlxTypeShape shape = UlxShapeOf(input->type);
    input->valueKind = ValueKindOf(symbol);
    // One bit for each component: 3 components give (1 << 3) - 1 = 7.
    input->componentMask = (1u << shape.components) - 1;
    input->locationCount = shape.vectors;
    // A matrix takes one location per vector: with 4 vectors at location 2 it looks for locations
    // 2 to 5. A vector that the shader has no register for keeps -1.
    for (u32 i = 0; i < shape.vectors; ++i) {
        input->registers[i] = -1;
        for (const VOSK_IO_SYMBOL& reg : UlxCompilerArray(vertex.inputs, vertex.inputCount)) {
            // The test for a negative location is needed because u32(-1) + 1 wraps to 0, so that
            // the second vector would match location 0.
            if (input->location >= 0 && reg.location == u32(input->location) + i)
                input->registers[i] = i32(reg.reg);
        }
    }
}

bool UlxSymbolBuilder::PopulateProgramInputSymbols(UlxCompiledHwShaderType type,
                                                   UlxProgramInputTable* table) {
    static constexpr ToscSymbolList kLists[] = {kToscListInputs, kToscListBuiltInInputs, kToscListPatchInputs,
                                                kToscListBlockInputs};
    Lists lists = kLists;
    if (type == UlxCompiledHwShaderType::BinningVertex) lists = lists.first(1);  // attributes
    if (!ReserveVariables(type, lists, table)) return false;
    // Goes list by list, as only the symbols of the plain input list of a vertex shader are
    // attributes.
    for (const ToscSymbolList& list : lists) {
        bool attributes = list == kToscListInputs && (type == UlxCompiledHwShaderType::Vertex ||
                                                      type == UlxCompiledHwShaderType::BinningVertex);
        bool added = ForEachOf(type, {&list, 1}, [&](const TOSC_GLSL_SYMBOL& symbol) {
            if (symbol.type == ToscType::Aggregate) return true;
            std::span<UlxProgramInputSymbol> entries = AddVariable(symbol, table);
            if (entries.empty()) return false;
            // An array counts as one active input. Its first element carries the index, the others
            // keep the -1 that Elements gave them.
            entries[0].activeIndex = i32(table->activeCount++);
            for (UlxProgramInputSymbol& input : entries) {
                input.perPatch = symbol.flags & kToscSymbolPerPatch;
                if (attributes) DescribeAttribute(symbol, result.hwShaders[type]->hardware->vertex, &input);
                // Adds up over elements: an attribute array of 2 matrices with 4 vectors each adds
                // 8.
                table->attributeLocationCount += input.locationCount;
            }
            return true;
        });
        if (!added) return false;
    }
    return true;
}

constexpr ToscSymbolList kOutputLists[] = {kToscListOutputs, kToscListBuiltInOutputs, kToscListPatchOutputs,
                                           kToscListBlockOutputs};

bool UlxSymbolBuilder::PopulateProgramOutputSymbols() {
    UlxCompiledHwShaderType type = result.LastHwShader();
    UlxProgramOutputTable& table = symbols.outputs;
    return ReserveVariables(type, kOutputLists, &table) &&
           ForEachOf(type, kOutputLists, [&](const TOSC_GLSL_SYMBOL& symbol) {
               if (symbol.type == ToscType::Aggregate) return true;
               std::span<UlxProgramOutputSymbol> entries = AddVariable(symbol, &table);
               if (entries.empty()) return false;
               entries[0].activeIndex = i32(table.activeCount++);
               for (UlxProgramOutputSymbol& output : entries) {
                   output.perPatch = symbol.flags & kToscSymbolPerPatch;
                   // Other stages may set the same field, but only a fragment shader's output can
                   // be YUV here.
                   output.yuv =
                       type == UlxCompiledHwShaderType::Fragment && symbol.outputKind == kToscOutputYuv;
               }
               return true;
           });
}

bool UlxSymbolBuilder::PopulateOutputSymbols() {
    // Stages before the capturing one may have other outputs of the same names.
    using enum UlxCompiledHwShaderType;
    UlxCompiledHwShaderType type = None;
    // The candidates are in pipeline order and the last match wins: with vertex and geometry
    // shaders, it is the geometry shader. If none is there, the type stays None, for which
    // ForEachOf visits nothing, and the table is empty.
    for (UlxCompiledHwShaderType candidate : {Vertex, TessEvaluation, Geometry}) {
        if (result.Contains(candidate)) type = candidate;
    }
    UlxSymbolTable<UlxVaryingSymbol>& table = symbols.varyings;
    return ReserveVariables(type, kOutputLists, &table) &&
           ForEachOf(type, kOutputLists, [&](const TOSC_GLSL_SYMBOL& symbol) {
               if (symbol.type == ToscType::Aggregate) return true;
               std::span<UlxVaryingSymbol> entries = AddVariable(symbol, &table);
               if (entries.empty()) return false;
               std::string_view name = entries[0].name;
               std::size_t blockEnd = symbol.flags & kToscSymbolBlockMember ? name.find('.') : name.npos;
               // Lets "Block.color" be found by "Block", too. A '.' in a name that is not a block
               // member, as in a structure, adds nothing.
               if (blockEnd != name.npos) table.names.Add(name.substr(0, blockEnd), &entries[0]);
               return true;
           });
}
