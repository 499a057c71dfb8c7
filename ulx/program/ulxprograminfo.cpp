/*
 * Builds the tables of a linked program from its symbols: attributes, samplers, images and
 * constant buffers. Create runs the steps in turn; their arrays come from the one UlxSymbolMemory
 * of the tables, and a step whose allocation fails just returns, so that success is judged once at
 * the end. The symbols are indexed by hardware shader type, the sampler and image descriptions by
 * shader stage, and TypeOf leads from stage to type. Among the constant buffers the uniform blocks
 * come first, then the driver's own with their shadow copies.
 */
#include "ulx/program/ulxprograminfo.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "ulx/device/ulxsettings.h"
#include "ulx/program/ulxprogramhwmetadata.h"
#include "ulx/program/ulxprogramresult.h"

namespace {

constexpr UlxCompiledHwShaderType TypeOf(u32 stage) {
    return UlxHwShaderTypeOf(UlxShaderStage(stage));
}

// Returns the indices of the inputs, with those that the vertex shader for the visibility pass has in front.
const u32* AllocateVsSymbolMappingForBs(const UlxSymbolInfo& symbols, UlxSymbolMemory* memory) {
    u32* order = memory->Array<u32>(symbols.inputs.count);
    if (!order) return nullptr;
    u32* const end = order + symbols.inputs.count;
    std::iota(order, end, 0u);
    u32* rest = order;
    // `rest` is the end of the sorted front. The rotation moves a match there and shifts those in
    // between by one, so the others keep their order: inputs a, b, c, d with binning inputs d, b
    // go from 0 1 2 3 to 3 0 1 2 and then to 3 1 0 2. A name that isn't among the inputs is passed
    // over.
    for (const UlxProgramInputSymbol& input : symbols.binningInputs) {
        u32* found = std::find_if(
            rest, end, [&](u32 i) { return std::strcmp(symbols.inputs[i].name, input.name) == 0; });
        if (found != end) std::rotate(rest++, found, found + 1);
    }
    return order;
}

// Without `order`, in that of the table.
void ProcessAttributeInfo(const UlxProgramInputTable& inputs, const u32* order, UlxSymbolMemory* memory,
                          UlxActiveAttribInfo* info) {
    // The count is an upper bound that must cover each pair of location and register; fewer
    // entries are used when inputs share one.
    info->descs = memory->Array<UlxAttributeDesc>(inputs.attributeLocationCount);
    if (!info->descs) return;
    for (u32 index = 0; index < inputs.count; ++index) {
        const UlxProgramInputSymbol& input = inputs[order ? order[index] : index];
        for (u32 i = 0; i < input.locationCount; ++i) {
            // A negative register marks a location that gets no entry.
            if (input.registers[i] < 0) continue;
            // Attributes that share a location are fetched once, as wide as the widest.
            const u32 reg = u32(input.registers[i]), location = u32(input.location) + i;
            UlxAttributeDesc* const end = info->descs + info->count;
            UlxAttributeDesc* desc = std::find_if(info->descs, end, [&](const UlxAttributeDesc& known) {
                return known.location == location && known.reg == reg;
            });
            if (desc == end) {
                info->count++;
                *desc = {.reg = reg, .kind = u32(input.valueKind), .location = location};
            }
            // Masks 0x3 and 0x4 on one entry become 0x7; the kind stays that of the first input
            // found.
            desc->componentMask |= input.componentMask;
        }
    }
}

void InitializeAttributeInfo(const UlxSymbolInfo& symbols, const UlxSettings& settings,
                             UlxSymbolMemory* memory, UlxProgramTables* tables) {
    const bool separate = settings.separateBinningVsRecord;
    // Puts the attributes of the visibility pass at the front of the main list, in the order of
    // the binning inputs.
    const bool inBinningOrder = separate && settings.keepVisibilityStreamInactive;
    // Also with keepVisibilityStreamInactive, as a context that was made before has its visibility passes.
    ProcessAttributeInfo(separate ? symbols.binningInputs : symbols.inputs, nullptr, memory,
                         &tables->binningAttributes);
    ProcessAttributeInfo(symbols.inputs,
                         inBinningOrder ? AllocateVsSymbolMappingForBs(symbols, memory) : nullptr, memory,
                         &tables->attributes);
}

// Slot 5 raises a count to at least 6. An unused slot, -1, becomes 0 and changes nothing, so
// callers may pass it.
void UseSlot(i32 slot, u32* slotCount) {
    *slotCount = std::max(*slotCount, u32(slot + 1));
}

void InitializeSamplerInfo(const UlxSymbolTable<UlxSamplerSymbol>& samplers, UlxSymbolMemory* memory,
                           UlxActiveSamplerInfo* info) {
    info->descs = memory->Array<UlxSamplerDesc>(samplers.count);
    if (!info->descs) return;
    for (const UlxSamplerSymbol& sampler : samplers) {
        // Nameless samplers are left out, so an index here can differ from that in the symbol
        // table.
        if (!sampler.name) continue;
        UlxSamplerDesc& desc = info->descs[info->count++];
        desc.type = sampler.type;
        desc.dimension = UlxSamplerTypeToUlxDimensionType(sampler.type);
        desc.unit = sampler.binding;
        desc.location = sampler.location;
        desc.name = sampler.name;
        desc.texelFetch = sampler.texelFetch;
        for (u32 stage = 0; stage < kUlxShaderStageCount; ++stage) {
            UlxCompiledHwShaderType type = TypeOf(stage);
            bool used = sampler.stages.Has(type);
            desc.textureSlots[stage] = used ? sampler.textureSlots[type] : -1;
            desc.samplerSlots[stage] = used ? sampler.samplerSlots[type] : -1;
            desc.yuvMatrices[stage] = sampler.yuvMatrices[type];
            // Adds bits to what the array came with, so Array must hand out zeroed memory.
            desc.stages |= u32(used) << stage;
            UseSlot(desc.textureSlots[stage], &info->textureSlotCounts[stage]);
        }
    }
    info->UpdateUnits();
}

void InitializeImageInfo(const UlxProgramResult& result, UlxSymbolMemory* memory, UlxActiveImageInfo* info) {
    const UlxSymbolTable<UlxImageSymbol>& images = result.symbols.images;
    info->descs = memory->Array<UlxImageDesc>(images.count);
    if (!info->descs) return;
    for (const UlxImageSymbol& image : images) {
        UlxImageDesc& desc = info->descs[info->count++];
        desc.type = image.type;
        desc.unit = image.binding;
        desc.location = image.location;
        desc.name = image.name;
        desc.storage = image.storage;
        for (u32 stage = 0; stage < kUlxShaderStageCount; ++stage) {
            UlxCompiledHwShaderType type = TypeOf(stage);
            bool used = image.stages.Has(type);
            desc.textureSlots[stage] = used ? image.textureSlots[type] : -1;
            desc.storageSlots[stage] = used ? image.storageSlots[type] : -1;
            if (!used) continue;
            desc.stages |= 1u << stage;
            // A storage image keeps its texture slot too, but only its storage slot is counted.
            if (image.storage) {
                UseSlot(desc.storageSlots[stage], &info->storageSlotCounts[stage]);
            } else {
                UseSlot(desc.textureSlots[stage], &info->textureSlotCounts[stage]);
            }
        }
    }
    info->UpdateUnits();
}

// Shadow, shadow size and `own` start out zero, which suits a uniform block; AllocateShadowCBuffer
// sets them for the driver's buffers.
UlxCBufferDescriptor Describe(const UlxBlockStorage& storage, u32 blockIndex) {
    return {
        .slots = storage.slots, .offsets = storage.offsets, .sizes = storage.sizes, .blockIndex = blockIndex};
}

// Makes the set of units that are named; false when one of them serves two types.
template <u32 kUnits, class Desc>
bool ListUnits(const Desc* descs, u32 count, UlxBitField<kUnits>* units) {
    // The type by unit, 0 while the unit is unseen. A unit must be below kUnits, as it indexes
    // this array.
    GLenum types[kUnits] = {};
    bool consistent = true;
    UlxBitField<kUnits> named;
    for (const Desc* desc = descs; desc != descs + count; ++desc) {
        GLenum& type = types[desc->unit];
        // Comparing with the previous type of the unit is enough: a mix has two neighbours that
        // differ somewhere, and `consistent` doesn't go back to true.
        if (type != 0 && type != desc->type) consistent = false;
        type = desc->type;
        named.SetBit(desc->unit);
    }
    *units = named;
    return consistent;
}

}  // namespace

void UlxActiveSamplerInfo::UpdateUnits() {
    unitsConsistent = ListUnits(descs, count, &units);
}

void UlxActiveImageInfo::UpdateUnits() {
    unitsConsistent = ListUnits(descs, count, &units);
}

UlxProgramTables* UlxProgramTables::Create(const UlxProgramResult& result, const UlxSettings& settings) {
    auto tables = new (std::nothrow) UlxProgramTables;
    if (!tables) return nullptr;
    UlxSymbolMemory* memory = &tables->memory;
    const UlxSymbolInfo& symbols = result.symbols;
    if (result.Contains(UlxCompiledHwShaderType::Vertex))
        InitializeAttributeInfo(symbols, settings, memory, tables);
    InitializeSamplerInfo(symbols.samplers, memory, &tables->samplers);
    InitializeImageInfo(result, memory, &tables->images);
    tables->InitializeCBufferDescriptors(symbols);
    for (u32 stage = 0; stage < kUlxShaderStageCount; ++stage) {
        const UlxProgramHwMetadata* shader = result.hwMetadata[TypeOf(stage)];
        if (shader && shader->AnyUAVSet()) tables->usesStorageResources = true;
    }
    if (!memory->Failed()) return tables;
    delete tables;
    return nullptr;
}

void UlxProgramTables::InitializeCBufferDescriptors(const UlxSymbolInfo& symbols) {
    const u32 blockCount = symbols.uniformBlocks.count;
    // Two more than the blocks, for the uniforms outside blocks and the named constants.
    cbuffers = memory.Array<UlxCBufferDescriptor>(blockCount + 2);
    uniformBlockBindings = memory.Array<u32>(blockCount);
    if (memory.Failed()) return;
    // The member is the loop counter, so a block's descriptor sits at its block index and the
    // driver's buffers follow.
    for (; cbufferCount < blockCount; ++cbufferCount) {
        const UlxUniformBlockSymbolTable& block = symbols.uniformBlocks[cbufferCount];
        cbuffers[cbufferCount] = Describe(block.storage, cbufferCount);
        uniformBlockBindings[cbufferCount] = u32(block.binding);
    }
    uniforms = AllocateShadowCBuffer(symbols.uniforms.storage);
    // With 3 blocks, the uniforms take index 3 and the named constants 4, or 3 if the uniforms got
    // no shadow.
    namedConstants = AllocateShadowCBuffer(symbols.namedConstants.storage);
}

UlxCBufferDescriptor* UlxProgramTables::AllocateShadowCBuffer(const UlxBlockStorage& storage) {
    u32 size = 0;
    // One shadow holds the parts of all hardware shader types: parts of 64 and 32 make 96 bytes.
    for (u32 part : storage.sizes.values) size += part;
    u8* shadow = memory.Array<u8>(size);
    if (!shadow) return nullptr;
    UlxCBufferDescriptor* cbuffer = &cbuffers[cbufferCount];
    *cbuffer = Describe(storage, cbufferCount++);
    // These three have to follow the assignment, which resets them.
    cbuffer->own = true;
    cbuffer->shadow = shadow;
    cbuffer->shadowSize = size;
    return cbuffer;
}
