/*
 * Builds the symbol tables of a linked program and then gives its active uniforms their indices.
 * PopulateSymbols runs the passes one after the other and stops at the first that fails. The list
 * of active uniforms comes last because it walks tables that earlier passes filled and keeps
 * pointers to their symbols, which must stay where they are from then on.
 */
#include "ulx/program/ulxsymbolbuilder.h"

#include <charconv>

const char* UlxSymbolBuilder::ElementName(const char* name, Dimensions dimensions, u32 element) {
    // Four digits for each index: a dimension may have at most 10000 elements, and there may be no
    // more than kMostDimensions of them.
    char text[kMostDimensions * (sizeof("[9999]") - 1)];
    // Written from the end, as the innermost index is known first.
    char* begin = std::end(text);
    // With dimensions 2 and 3, element 5 gives 5 % 3 = 2, then 5 / 3 = 1 and 1 % 2 = 1, so the
    // suffix is "[1][2]".
    for (u32 i = u32(dimensions.size()); i-- > 0; element /= dimensions[i]) {
        char digits[16];
        char* end = std::to_chars(digits, std::end(digits), element % dimensions[i]).ptr;
        *--begin = ']';
        begin = std::copy_backward(digits, end, begin);
        *--begin = '[';
    }
    return memory.Text({name, std::string_view(begin, std::end(text))});
}

u64 UlxSymbolBuilder::CountElements(Lists lists) const {
    u64 count = 0;
    ForEach(lists, [&](UlxCompiledHwShaderType, const TOSC_GLSL_SYMBOL& symbol) {
        count += UlxElementCount(symbol);
        return true;
    });
    return count;
}

u64 UlxSymbolBuilder::CountSymbols(Lists lists) const {
    u64 count = 0;
    // Counts and yields true in one expression, like the visit in CountElements.
    ForEach(lists, [&](UlxCompiledHwShaderType, const TOSC_GLSL_SYMBOL&) { return ++count != 0; });
    return count;
}

UlxStatus UlxSymbolBuilder::PopulateSymbols() {
    bool built =
        PopulateProgramInputSymbols(result.FirstHwShader(), &symbols.inputs) &&
        PopulateProgramInputSymbols(UlxCompiledHwShaderType::BinningVertex, &symbols.binningInputs) &&
        PopulateProgramOutputSymbols() && PopulateOutputSymbols() && ProcessUniformBlockSymbols() &&
        PopulateNamedUniformSymbols() && PopulateUniformSymbols() && PopulateIdleUniforms() &&
        PopulateSamplerSymbols() && PopulateImageSymbols() && PopulateAtomicCounterSymbols() &&
        ProcessBufferBlockSymbols() && ProcessBufferVariableSymbols() && PopulateActiveUniformList();
    // Tested before the outcome of the passes, so that a shortage of memory is reported as such
    // and not as a general failure.
    if (memory.Failed()) return UlxStatus::OutOfMemory;
    return built ? UlxStatus::Ok : UlxStatus::Failed;
}

bool UlxSymbolBuilder::PopulateActiveUniformList() {
    using Kind = UlxActiveUniform::Kind;
    UlxSymbolTable<UlxActiveUniform>& list = result.activeUniforms;
    // Visits all in the order of their indices.
    auto forEach = [this](auto visit) {
        auto visitTable = [&](auto& table, Kind kind, i32 block) {
            for (auto& symbol : table) {
                if (symbol.IsResource()) visit(&symbol, kind, block);
            }
        };
        // This order decides the indices: members of blocks first, then plain uniforms, atomic
        // counters, samplers and images.
        for (u32 i = 0; i < symbols.uniformBlocks.count; ++i) {
            visitTable(symbols.uniformBlocks[i], Kind::Uniform, i32(i));
        }
        visitTable(symbols.uniforms, Kind::Uniform, -1);
        visitTable(symbols.atomicCounters, Kind::AtomicCounter, -1);
        visitTable(symbols.samplers, Kind::Sampler, -1);
        visitTable(symbols.images, Kind::Image, -1);
    };
    u32 count = 0;
    // Counts repeated instances too, which the second walk skips, so the reserve may be larger
    // than the final count but never smaller.
    forEach([&](const UlxSymbol*, Kind, i32) { ++count; });
    if (!Reserve(count, &list)) return false;
    forEach([&](UlxSymbol* symbol, Kind kind, i32 block) {
        // The kind is tested before the cast, as only tables of uniforms are visited with
        // Kind::Uniform.
        if (kind == Kind::Uniform && static_cast<UlxUniformSymbol*>(symbol)->firstInstance) return;
        symbol->activeIndex = i32(list.count);
        UlxActiveUniform* entry = &list[list.count++];
        *entry = {symbol, kind, block};
        AddNames(*symbol, entry, &list);
    });
    for (UlxUniformBlockSymbolTable& block : symbols.uniformBlocks) {
        for (UlxUniformSymbol& uniform : block) {
            // Needs the finished numbering: a uniform of a repeated instance shares the index of
            // its first one. It still counts as active in its own block.
            if (uniform.firstInstance) uniform.activeIndex = uniform.firstInstance->activeIndex;
            if (uniform.activeIndex >= 0) ++block.activeCount;
        }
        list.maxNameLength = std::max(list.maxNameLength, block.maxNameLength);
    }
    for (u32 length : {symbols.uniforms.maxNameLength, symbols.samplers.maxNameLength,
                       symbols.images.maxNameLength, symbols.atomicCounters.maxNameLength}) {
        list.maxNameLength = std::max(list.maxNameLength, length);
    }
    return true;
}
