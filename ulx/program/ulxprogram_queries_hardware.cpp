/*
 * Answers questions about a program from its link result and the tables derived from it. Buffer
 * lookups take a hardware shader type, as slots, offsets and sizes are kept per type. Missing data
 * is answered with false, 0, -1 or null.
 */
#include <algorithm>

#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"

// What the context and the hardware layer ask of a program.

bool UlxProgram::UsesAdvancedBlending() const {
    return result && result->fragmentBlends && result->advancedBlendMask;
}

bool UlxProgram::UsesFramebufferFetch() const {
    return result && result->usesFramebufferFetch;
}

bool UlxProgram::IsProgramOutputYuvColor(UlxContext* context) {
    return IsLinked(context) && result->symbols.outputs.count && result->symbols.outputs[0].yuv;
}

u32 UlxProgram::CsSharedVariablesBufferSize() const {
    if (!result) return 0;
    // Each id is summed on its own and the larger sum wins: A entries of 64 and 32 with a B of 80
    // give max(96, 80) = 96.
    u32 sizeA = 0;
    u32 sizeB = 0;
    for (const UlxNamedConstantSymbol& constant : result->symbols.namedConstants) {
        if (constant.id == ToscNamedConstant::SharedMemorySizeA) sizeA += constant.value;
        if (constant.id == ToscNamedConstant::SharedMemorySizeB) sizeB += constant.value;
    }
    return std::max(sizeA, sizeB);
}

i32 UlxProgram::NamedConstantOffset(ToscNamedConstant constant, UlxCompiledHwShaderType type) const {
    // `result` is read unchecked below, so a named constant buffer must imply a result.
    if (!NamedCBuffer()) return -1;
    const UlxNamedConstantTable& table = result->symbols.namedConstants;
    const UlxNamedConstantSymbol* symbol = table.byId[u32(constant)];
    if (!symbol || !symbol->stages.Has(type)) return -1;
    // A part that starts at 256 and a symbol at 16 within it give 272.
    return i32(table.storage.offsets[type] + symbol->offsets[type]);
}

UlxCBufferDescriptor* UlxProgram::LookupCBufferDescriptor(u32 slot, UlxCompiledHwShaderType type) const {
    if (!tables) return nullptr;
    for (UlxCBufferDescriptor& descriptor : std::span(tables->cbuffers, tables->cbufferCount)) {
        // A size of 0 rules a buffer out for this shader, whatever its slot says.
        if (descriptor.sizes[type] && descriptor.slots[type] == i32(slot)) return &descriptor;
    }
    return nullptr;
}
