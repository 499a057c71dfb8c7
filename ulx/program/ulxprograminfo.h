#pragma once

#include "include/gles.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/program/ulxshaderstages.h"
#include "ulx/program/ulxsymbolnames.h"
#include "ulx/util/ulxbitfield.h"

class UlxProgramResult;
struct UlxBlockStorage;
struct UlxSettings;
struct UlxSymbolInfo;

// What a program derives from its link result, so that draws, dispatches and uniform calls needn't search.

// An input register of a vertex shader.
struct UlxAttributeDesc {
    u32 reg;
    u32 kind;  // UlxValueKind
    u32 componentMask;
    u32 location;

    bool operator==(const UlxAttributeDesc&) const = default;
};

struct UlxActiveAttribInfo {
    UlxAttributeDesc* descs = nullptr;
    u32 count = 0;
};

// A location of a sampler, and the texture unit that the application gave it.
struct UlxSamplerDesc {
    u32 stages;  // a bit for each UlxShaderStage, the index of the arrays
    i32 textureSlots[kUlxShaderStageCount];
    i32 samplerSlots[kUlxShaderStageCount];
    u32 yuvMatrices[kUlxShaderStageCount];
    GLenum type;
    UlxDimensionType dimension;  // of that type
    u32 unit;
    i32 location;
    const char* name;
    bool texelFetch;
};

struct UlxActiveSamplerInfo {
    void UpdateUnits();  // after a change of a unit

    UlxSamplerDesc* descs = nullptr;  // by location, without gaps
    u32 count = 0;
    u32 textureSlotCounts[kUlxShaderStageCount] = {};
    UlxBitField96 units;
    bool unitsConsistent = true;  // no unit serves samplers of two types
};

struct UlxImageDesc {
    u32 stages;
    i32 textureSlots[kUlxShaderStageCount];
    i32 storageSlots[kUlxShaderStageCount];
    GLenum type;
    u32 unit;
    i32 location;
    const char* name;
    bool storage;
};

struct UlxActiveImageInfo {
    void UpdateUnits();

    UlxImageDesc* descs = nullptr;  // in the order of the link result's images
    u32 count = 0;
    u32 textureSlotCounts[kUlxShaderStageCount] = {};
    u32 storageSlotCounts[kUlxShaderStageCount] = {};
    UlxBitField32 units;
    bool unitsConsistent = true;
};

// A constant buffer of a program: a uniform block, or one of the driver's own buffers, which has its content
// in a shadow copy.
struct UlxCBufferDescriptor {
    u8* shadow;
    u32 shadowSize;
    UlxPerHwShader<i32> slots;    // -1: the shader doesn't use the buffer
    UlxPerHwShader<u32> offsets;  // of the shader's part
    UlxPerHwShader<u32> sizes;
    u32 blockIndex;
    bool own;
};

// All of it for one link result, which must live as long.
struct UlxProgramTables {
    // Null when memory is short.
    static UlxProgramTables* Create(const UlxProgramResult& result, const UlxSettings& settings);

    UlxActiveAttribInfo attributes;
    UlxActiveAttribInfo binningAttributes;  // of the vertex shader for the visibility pass
    UlxActiveSamplerInfo samplers;
    UlxActiveImageInfo images;
    bool usesStorageResources = false;

    UlxCBufferDescriptor* cbuffers = nullptr;  // first those of the uniform blocks, by their index
    u32 cbufferCount = 0;
    UlxCBufferDescriptor* uniforms = nullptr;  // of the uniforms outside blocks; null: there are none
    UlxCBufferDescriptor* namedConstants = nullptr;
    u32* uniformBlockBindings = nullptr;  // by block index

private:
    UlxProgramTables() = default;
    void InitializeCBufferDescriptors(const UlxSymbolInfo& symbols);
    UlxCBufferDescriptor* AllocateShadowCBuffer(const UlxBlockStorage& storage);

    UlxSymbolMemory memory;
};
