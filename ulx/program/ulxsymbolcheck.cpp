/*
 * Rejects compiled shader records whose slots, sizes, counts or pointers don't fit the limits of
 * the driver. UlxIsHwShaderSound starts the walk: it tests the hardware part by its stage, then
 * gives the symbols of each list that is read to IsSymbolSound, where the list picks the rule. The
 * rules share two range tests and the array helpers at the end, which turn a symbol's dimensions
 * into counts. No state is kept between calls, and the first failed test ends the walk with false.
 * Order matters inside a rule, as a pointer is tested before it is followed.
 */
#include "ulx/program/ulxsymbolcheck.h"

#include <algorithm>
#include <bit>
#include <span>

#include "ulx/context/ulxapistate.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/program/ulxprogramhwmetadata.h"
#include "ulx/program/ulxsymbols.h"
#include "ulx/program/ulxsymboltypes.h"
#include "voskhwshader.h"

namespace {

constexpr u32 kMaxViews = 6;
constexpr u32 kXfbBuffers = 4;
constexpr u32 kMaxArraySize = 10000;        // of a dimension whose elements are named
constexpr u32 kMaxOwnBlockSize = 1u << 20;  // of one shader's uniforms or named constants

// The end is exclusive, and the sum is done in 64 bits so that 32-bit values can't wrap round into
// the range. With an end of 21, first 20 and count 1 pass, while count 2 gives 22 and fails.
bool InRange(i64 first, i64 count, i64 end) {
    return first >= 0 && count >= 0 && first + count <= end;
}

// A slot that may be missing.
bool IsSlot(i64 slot, i64 count, i64 end) {
    return slot == -1 || InRange(slot, count, end);
}

bool IsNamedSize(u32 size) {
    return size > 0 && size <= kMaxArraySize;
}

// Both tests are needed. The product counts a dimension of 0 as 1, so only IsNamedSize turns that
// down; 5000 by 5000 passes for each dimension but makes 25,000,000 entries, more than 2^20.
bool HasSoundArray(const TOSC_GLSL_SYMBOL& symbol) {
    return UlxElementCount(symbol) <= kUlxMaxSymbolEntries &&
           std::ranges::all_of(UlxDimensionsOf(symbol), IsNamedSize);
}

bool IsInterfaceSound(const TOSC_GLSL_SYMBOL& symbol) {
    if ((symbol.flags & kToscSymbolUseAltName) && !symbol.altName) return false;
    return UlxInterfaceArraySize(symbol) <= kMaxArraySize;
}

bool IsAttributeSound(const TOSC_GLSL_SYMBOL& symbol, const UlxSettings& settings) {
    if (symbol.type == ToscType::Aggregate) return true;
    // A symbol that isn't an array reports 0 elements but still takes a location, hence the lower
    // bounds of 1. An array of 3 with 4 vectors each needs 12 locations, so with 16 attributes it
    // can start at 4 at the latest.
    i64 locations = i64(std::max(UlxInterfaceArraySize(symbol), 1u)) *
                    std::max<u32>(UlxShapeOf(UlxGlTypeOf(symbol.type)).vectors, 1);
    return IsSlot(symbol.location, locations, settings.maxVertexAttribs);
}

bool IsBlockSound(const TOSC_GLSL_SYMBOL& symbol) {
    if (!symbol.layout) return false;
    const std::string_view name = symbol.name;
    const bool own = name == kToscDefaultBlockName || name == kToscNamedConstantBlockName;
    const u32 size = symbol.layout->size;
    // The two names in `own` have the tighter size limit and need no binding. Other blocks may
    // have up to 2^31 - 1 bytes, which still fits a signed number. The cast makes a slot of
    // 0xFFFFFFFF count as -1, a missing one, and an empty block's slot isn't looked at.
    return size <= (own ? kMaxOwnBlockSize : ~0u >> 1) &&
           (size == 0 || IsSlot(i32(symbol.value), 1, kVoskConstantSlotCount)) &&
           (own || InRange(symbol.binding, 1, kUlxUniformBufferBindings));
}

// IsUniformSound makes a string view of the block's name, which must not be null then.
bool IsInBlock(const TOSC_GLSL_SYMBOL& symbol) {
    return symbol.layout && symbol.layout->block && symbol.layout->block->name;
}

bool IsSamplerSound(const TOSC_GLSL_SYMBOL& symbol) {
    if (!HasSoundArray(symbol)) return false;
    // Symbols with these flags are judged by their fetch slot, and by location where flagged; they
    // don't get to the binding test below. An array with the mask 0b1011 needs three slots in a
    // row.
    if (symbol.flags & (kToscSymbolAdvancedBlend | kToscSymbolFramebufferFetch)) {
        // An array takes a slot for each attachment that it names.
        i64 slots = symbol.flags & kToscSymbolArray ? std::popcount(symbol.maskOrStride) : 1;
        return InRange(symbol.fetchSlot, slots, kUlxTextureSlots) &&
               (!(symbol.flags & kToscSymbolFetchLocation) || InRange(symbol.location, 1, kUlxDrawBuffers));
    }
    // Elements lie bindingStep units apart and the range ends with the last one: 3 elements with a
    // step of 2 from binding 10 span (3 - 1) * 2 + 1 = 5 units, 10 to 14.
    i64 count = i64(UlxElementCount(symbol));
    if (symbol.location < 0 ||
        !InRange(symbol.binding, (count - 1) * symbol.bindingStep + 1, kUlxTextureUnits)) {
        return false;
    }
    // Without a texture slot the stage doesn't use it.
    return symbol.textureSlot < 0 ||
           (InRange(symbol.textureSlot, count, kUlxTextureSlots) &&
            IsSlot(symbol.samplerSlot, count, kUlxSamplerSlots) &&
            (symbol.type != ToscType::SamplerExternal || InRange(symbol.value, 1, kUlxYuvMatrices)));
}

bool IsImageSound(const TOSC_GLSL_SYMBOL& symbol) {
    if (!HasSoundArray(symbol)) return false;
    i64 count = i64(UlxElementCount(symbol));
    return InRange(symbol.binding, (count - 1) * symbol.bindingStep + 1, kUlxImageUnits) &&
           IsSlot(symbol.storageSlot, count, kUlxStorageSlots) &&
           IsSlot(symbol.fetchSlot, count, kUlxTextureSlots);
}

bool IsUniformSound(const TOSC_GLSL_SYMBOL& symbol) {
    if (UlxIsSampler(symbol.type)) return IsSamplerSound(symbol);
    // An inactive uniform passes with nothing else tested, but a sampler has been tested by now,
    // active or not.
    if (!(symbol.flags & kToscSymbolActive)) return true;
    if (!HasSoundArray(symbol) || !IsInBlock(symbol)) return false;
    bool inDefaultBlock = std::string_view(symbol.layout->block->name) == kToscDefaultBlockName;
    return !inDefaultBlock || symbol.location >= 0;
}

bool IsNamedConstantSound(const TOSC_GLSL_SYMBOL& symbol) {
    if (!symbol.layout) return false;
    // A negative offset passes without a look at the constant's id, so whoever reads the id has to
    // test the offset first.
    return symbol.layout->offset < 0 ||
           (symbol.namedConstant && u32(*symbol.namedConstant) < kToscNamedConstantCount);
}

bool IsAtomicCounterSound(const TOSC_GLSL_SYMBOL& symbol) {
    return HasSoundArray(symbol) && InRange(symbol.binding, 1, kUlxAtomicCounterBindings) &&
           symbol.value <= ~0u >> 1;
}

bool IsStorageBlockSound(const TOSC_GLSL_SYMBOL& symbol) {
    return symbol.layout && IsSlot(symbol.storageSlot, 1, kUlxStorageSlots) &&
           (!(symbol.flags & kToscSymbolRuntimeSized) ||
            IsSlot(symbol.lengthIndex, 1, kToscMaxRuntimeArrays)) &&
           InRange(symbol.binding, 1, kUlxStorageBufferBindings);
}

bool IsBufferVariableSound(const TOSC_GLSL_SYMBOL& symbol) {
    if (!IsInBlock(symbol)) return false;
    std::span dimensions = UlxDimensionsOf(symbol);
    std::span named = UlxNamedDimensions(symbol);
    // Only the outermost dimension may lack a size: {4, 0} fails, while {0, 4} passes for a direct
    // member of the block. For other variables that 0 is a named dimension and IsNamedSize turns
    // it down.
    return std::count(dimensions.begin(), dimensions.end(), 0u) <=
               (dimensions.empty() || dimensions[0] ? 0 : 1) &&
           std::all_of(named.begin(), named.end(), IsNamedSize) && UlxProduct(named) <= kUlxMaxSymbolEntries;
}

bool IsSymbolSound(ToscSymbolList list, const TOSC_GLSL_SYMBOL& symbol) {
    // This has to come first, since the rules for blocks and nested samplers make string views of
    // the name.
    if (!symbol.name) return false;
    switch (list) {
        case kToscListUniformBlocks:
            return !UlxIsActiveBlock(symbol) || IsBlockSound(symbol);
        case kToscListDefaultUniforms:
        case kToscListBlockUniforms:
            return symbol.type == ToscType::Aggregate || IsUniformSound(symbol);
        case kToscListSamplers:
            return UlxIsNestedSamplers(symbol) || IsSamplerSound(symbol);
        case kToscListNamedConstants:
            return IsNamedConstantSound(symbol);
        case kToscListImages:
            return IsImageSound(symbol);
        case kToscListAtomicCounters:
            return IsAtomicCounterSound(symbol);
        case kToscListStorageBlocks:
            return IsStorageBlockSound(symbol);
        case kToscListBufferVariables:
            return IsBufferVariableSound(symbol);
        default:
            return symbol.type == ToscType::Aggregate || IsInterfaceSound(symbol);
    }
}

template <class T>
bool IsArrayThere(u32 count, const T* entries) {
    return count == 0 || entries;
}

bool IsXfbSound(const VOSK_METADATA_KESTRIX_SO_DATA& xfb) {
    auto known = [](const auto& entry) { return entry.buffer < kXfbBuffers; };
    return std::ranges::all_of(UlxCompilerArray(xfb.elements, xfb.elementCount), known) &&
           std::ranges::all_of(UlxCompilerArray(xfb.buffers, xfb.bufferCount), known);
}

// Outputs for the next stage, each of which is an entry of the hardware's linkage.
bool AreOutputsSound(u32 count, const VOSK_IO_SYMBOL* outputs) {
    constexpr u32 kLinkageEntries = 32;
    return UlxCompilerArray(outputs, count).size() <= kLinkageEntries;
}

bool IsFragmentSound(const VOSK_FRAGMENT_DATA& fragment) {
    std::span outputs = UlxCompilerArray(fragment.colorOutputs, fragment.colorOutputCount);
    return (outputs.empty() || fragment.colorFormats) &&
           std::ranges::all_of(
               outputs,
               [](const VOSK_IO_SYMBOL& output) { return output.location < kVoskMaxColorOutputs; }) &&
           IsArrayThere(fragment.setupEntryCount, fragment.setupEntries) &&
           fragment.setupEntryCount <= kVoskMaxSetupEntries;
}

// Every number that isn't another stage's stands for it.
bool IsVertexShader(const VOSK_METADATA_HWSHADER& hardware) {
    return hardware.stage == ToscStage::Vertex || hardware.stage >= ToscStage::None;
}

bool IsHardwareSound(const VOSK_METADATA_HWSHADER& hardware) {
    if (!IsArrayThere(hardware.codeSize, hardware.code) ||
        !IsArrayThere(hardware.compilerConstantSize, hardware.compilerConstants)) {
        return false;
    }
    // The stage decides which member is read, so only that member is tested.
    switch (hardware.stage) {
        case ToscStage::TessControl:
        case ToscStage::Compute:
            return true;
        case ToscStage::TessEvaluation: {
            const VOSK_TESS_EVALUATION_DATA& evaluation = hardware.tessEvaluation;
            return AreOutputsSound(evaluation.outputCount, evaluation.outputs) && IsXfbSound(evaluation.xfb);
        }
        case ToscStage::Geometry: {
            const VOSK_GEOMETRY_STREAM* stream = hardware.geometry.streams;
            return (!stream || AreOutputsSound(stream->outputCount, stream->outputs)) &&
                   IsXfbSound(hardware.geometry.xfb);
        }
        case ToscStage::Fragment:
            return IsFragmentSound(hardware.fragment);
        default:
            return AreOutputsSound(hardware.vertex.outputCount, hardware.vertex.outputs) &&
                   IsXfbSound(hardware.vertex.xfb);
    }
}

}  // namespace

u64 UlxProduct(std::span<const u32> dimensions) {
    u64 product = 1;
    // Cutting after each step keeps the next product within 64 bits, as 2^32 times a 32-bit size
    // still fits. 65536 by 65536 by 2 stays at 2^32 this way.
    for (u32 size : dimensions) product = std::min<u64>(product * std::max(size, 1u), 1ull << 32);
    return product;
}

std::span<const u32> UlxDimensionsOf(const TOSC_GLSL_SYMBOL& symbol) {
    return UlxCompilerArray(symbol.dimensions, symbol.dimensionCount);
}

u64 UlxElementCount(const TOSC_GLSL_SYMBOL& symbol) {
    return UlxProduct(UlxDimensionsOf(symbol));
}

std::span<const u32> UlxNamedDimensions(const TOSC_GLSL_SYMBOL& symbol) {
    std::span<const u32> dimensions = UlxDimensionsOf(symbol);
    // The innermost dimension goes first, so a single one leaves nothing for the next step to
    // remove. For a direct member of the block, {2, 3, 4} becomes {2, 3} and then {3}.
    if (!dimensions.empty()) dimensions = dimensions.first(dimensions.size() - 1);
    if (!dimensions.empty() && (symbol.flags & kToscSymbolTopLevel)) dimensions = dimensions.subspan(1);
    return dimensions;
}

bool UlxIsActiveBlock(const TOSC_GLSL_SYMBOL& symbol) {
    return symbol.arraySize == 0 && (symbol.flags & kToscSymbolActive);
}

bool UlxIsNestedSamplers(const TOSC_GLSL_SYMBOL& symbol) {
    return std::string_view(symbol.name).find("$nestedSamplers") != std::string_view::npos;
}

u32 UlxInterfaceArraySize(const TOSC_GLSL_SYMBOL& symbol) {
    // The outer dimension counts vertices here, so {3, 2} gives 2, and {3} gives 0, which means no
    // array.
    if ((symbol.flags & kToscSymbolPerVertexArray) && !(symbol.flags & kToscSymbolKeepsOuterArray)) {
        std::span<const u32> dimensions = UlxDimensionsOf(symbol);
        return dimensions.size() < 2 ? 0 : dimensions.back();
    }
    return symbol.flags & kToscSymbolArray ? symbol.arraySize : 0;
}

bool UlxIsHwShaderSound(const TOSC_METADATA_HWSHADER& shader, const UlxSettings& settings) {
    if (!shader.hardware || !IsHardwareSound(*shader.hardware) || shader.stage.viewCount > kMaxViews)
        return false;
    for (u32 list = 0; list < kToscListCount; ++list) {
        // Nothing in these lists is tested, so code that starts to read one needs it taken out of
        // this range.
        if (kToscListFirstUnread <= list && list <= kToscListLastUnread) continue;
        const bool attributes = list == kToscListInputs && IsVertexShader(*shader.hardware);
        for (const TOSC_GLSL_SYMBOL& symbol :
             UlxCompilerArray(shader.symbols[list], shader.symbolCounts[list])) {
            if (!IsSymbolSound(ToscSymbolList(list), symbol)) return false;
            if (attributes && !IsAttributeSound(symbol, settings)) return false;
        }
    }
    return true;
}
