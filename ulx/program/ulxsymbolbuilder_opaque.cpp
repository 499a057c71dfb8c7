/*
 * Fills the tables of samplers, images and atomic counters, and notes which attachments the
 * fragment shader reads. Samplers sit in their table at their location, so it may have gaps;
 * images and counters are appended in the order in which the symbols come. Each shader adds its
 * stage to a shared entry, and for samplers and images its own slots as well. Symbols that read
 * the framebuffer get no sampler entry and go straight into the program result.
 */
#include "ulx/context/ulxapistate.h"
#include "ulx/program/ulxsymbolbuilder.h"

// Samplers, images and atomic counters.

// The slot of an array element.
static i32 SlotOf(i32 firstSlot, u32 element) {
    // A negative first slot means that the whole array has none; adding the element would turn -1
    // into a slot that looks real.
    return firstSlot < 0 ? -1 : firstSlot + i32(element);
}

bool UlxSymbolBuilder::PopulateSamplerSymbols() {
    // Both passes below go through this filter, so that the one that fills the table sees the same
    // symbols as the one that measured it.
    auto forEach = [this](auto visit) {
        static constexpr ToscSymbolList kLists[] = {kToscListSamplers, kToscListDefaultUniforms,
                                                    kToscListBlockUniforms};
        return ForEach(kLists, [&](UlxCompiledHwShaderType type, const TOSC_GLSL_SYMBOL& symbol) {
            bool framebuffer = symbol.flags & (kToscSymbolAdvancedBlend | kToscSymbolFramebufferFetch);
            if (UlxIsNestedSamplers(symbol) || (!framebuffer && !UlxIsSampler(symbol.type))) {
                return true;
            }
            return visit(type, symbol, framebuffer);
        });
    };
    UlxSymbolTable<UlxSamplerSymbol>& table = symbols.samplers;
    u32 end = 0;
    forEach([&](auto, const TOSC_GLSL_SYMBOL& symbol, bool framebuffer) {
        // The table must reach the highest location in use: 4 elements at location 3 need 7
        // entries.
        if (!framebuffer) end = std::max(end, u32(symbol.location) + u32(UlxElementCount(symbol)));
        return true;
    });
    if (!Reserve(end, &table)) return false;
    // Set before the entries are filled, since Elements writes at a location and leaves the count
    // alone. Locations that no sampler takes stay as entries without a name.
    table.count = end;
    return forEach([&](UlxCompiledHwShaderType type, const TOSC_GLSL_SYMBOL& symbol, bool framebuffer) {
        if (framebuffer) {
            AddFramebufferRead(symbol);
            return true;
        }
        return ProcessToscSamplerSymbol(type, symbol);
    });
}

bool UlxSymbolBuilder::ProcessToscSamplerSymbol(UlxCompiledHwShaderType type,
                                                const TOSC_GLSL_SYMBOL& symbol) {
    UlxSymbolTable<UlxSamplerSymbol>& table = symbols.samplers;
    // Comes back empty if another shader has put a different name or type at this location, which
    // makes the link fail.
    std::span<UlxSamplerSymbol> elements =
        Elements(symbol, symbol.name, UlxDimensionsOf(symbol), &table[u32(symbol.location)], &table);
    for (u32 i = 0; i < elements.size(); ++i) {
        UlxSamplerSymbol& sampler = elements[i];
        // With binding 2 and step 1, three elements get 2, 3 and 4; with step 0 they all share 2.
        sampler.binding = u32(symbol.binding) + i * symbol.bindingStep;
        if (symbol.flags & kToscSymbolTexelFetch) sampler.texelFetch = true;
        // A shader without a texture slot for the sampler still sets its binding, but does not
        // count as a stage that uses it.
        if (symbol.textureSlot < 0) continue;
        sampler.stages.Add(type);
        sampler.textureSlots[type] = SlotOf(symbol.textureSlot, i);
        sampler.samplerSlots[type] = SlotOf(symbol.samplerSlot, i);
        sampler.yuvMatrices[type] = symbol.value;
    }
    if (symbol.type == ToscType::SamplerExternal) result.usesExternalSampler = true;
    return !elements.empty();
}

// The attachments that the fragment shader reads come as textures, too.
void UlxSymbolBuilder::AddFramebufferRead(const TOSC_GLSL_SYMBOL& symbol) {
    // Advanced blending has one texture slot of its own, and returns before the program is marked
    // as using framebuffer fetch.
    if (symbol.flags & kToscSymbolAdvancedBlend) {
        result.advancedBlendMask = symbol.blendEquations;
        result.advancedBlendTextureSlot = symbol.fetchSlot;
        return;
    }
    result.usesFramebufferFetch = true;
    std::string_view name = symbol.name;
    u32 first = symbol.flags & kToscSymbolFetchLocation ? u32(symbol.location) : 0;
    if (symbol.flags & kToscSymbolArray) {
        i32 slot = symbol.fetchSlot;
        for (u32 i = 0; first + i < kUlxDrawBuffers; ++i) {
            // Bit i tells whether element i is read, and only those that are take a slot. With
            // mask 5, first location 0 and fetch slot 4, attachment 0 gets slot 4 and attachment 2
            // gets slot 5.
            if (symbol.maskOrStride >> i & 1) result.fetchSlots[first + i] = slot++;
        }
    } else if (name.find("LastFragDepth") != name.npos) {
        result.fetchSlots[UlxProgramResult::kFetchDepth] = symbol.fetchSlot;
    } else if (name.find("LastFragStencil") != name.npos) {
        result.fetchSlots[UlxProgramResult::kFetchStencil] = symbol.fetchSlot;
    } else {
        result.fetchSlots[first] = symbol.fetchSlot;
    }
}

bool UlxSymbolBuilder::PopulateImageSymbols() {
    UlxSymbolTable<UlxImageSymbol>& table = symbols.images;
    static constexpr ToscSymbolList kLists[] = {kToscListImages};
    // The elements of all shaders are added up, so an image that two of them share leaves room
    // unused.
    return Reserve(CountElements(kLists), &table) &&
           ForEach(kLists, [&](UlxCompiledHwShaderType type, const TOSC_GLSL_SYMBOL& symbol) {
               std::span<UlxImageSymbol> elements =
                   AppendElements(symbol, symbol.name, UlxDimensionsOf(symbol), &table);
               for (u32 i = 0; i < elements.size(); ++i) {
                   UlxImageSymbol& image = elements[i];
                   image.binding = u32(symbol.binding) + i * symbol.bindingStep;
                   image.stages.Add(type);
                   image.storageSlots[type] = SlotOf(symbol.storageSlot, i);
                   image.textureSlots[type] = SlotOf(symbol.fetchSlot, i);
                   if (symbol.flags & kToscSymbolStorageImage) image.storage = true;
                   // The flags gather over all shaders: an image that is read-only in one and
                   // write-only in another ends up both read and written. Without either flag, one
                   // shader is enough for both.
                   if (!(symbol.flags & kToscSymbolWriteOnly)) image.read = true;
                   if (!(symbol.flags & kToscSymbolReadOnly)) image.written = true;
               }
               return !elements.empty();
           });
}

bool UlxSymbolBuilder::PopulateAtomicCounterSymbols() {
    constexpr u32 kCounterSize = 4;
    static constexpr ToscSymbolList kLists[] = {kToscListAtomicCounters};
    UlxAtomicCounterTable& table = symbols.atomicCounters;
    bool built = Reserve(CountElements(kLists), &table) &&
                 ForEach(kLists, [&](UlxCompiledHwShaderType type, const TOSC_GLSL_SYMBOL& symbol) {
                     std::span<UlxAtomicCounterSymbol> elements =
                         AppendElements(symbol, symbol.name, UlxDimensionsOf(symbol), &table);
                     for (UlxAtomicCounterSymbol& counter : elements) {
                         counter.binding = u32(symbol.binding);
                         counter.offset = symbol.value;
                         counter.stages.Add(type);
                     }
                     // The end of this symbol's counters in bytes: 3 counters from offset 8 end at
                     // 8 + 3 * 4 = 20. The buffer must be as large as the largest end in any
                     // shader.
                     u32 end = symbol.value + u32(elements.size()) * kCounterSize;
                     UlxAtomicCounterTable::Buffer& buffer = table.buffers[symbol.binding];
                     buffer.stages.Add(type);
                     buffer.dataSize = std::max(buffer.dataSize, end);
                     return !elements.empty();
                 });
    // The buffers are numbered in the order in which the counters name them.
    for (const UlxAtomicCounterSymbol& counter : table) {
        // Runs over the merged table, so that a counter in several shaders is counted once.
        if (!counter.IsResource()) continue;
        UlxAtomicCounterTable::Buffer& buffer = table.buffers[counter.binding];
        // Counters with bindings 3, 1 and 3 give the buffer at binding 3 index 0 and two counters,
        // and the one at binding 1 index 1.
        if (buffer.counterCount++ == 0) buffer.index = table.bufferCount++;
        table.maxCountersOfBuffer = std::max(table.maxCountersOfBuffer, buffer.counterCount);
    }
    return built;
}
