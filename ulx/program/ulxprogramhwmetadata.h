#pragma once

#include <span>

#include "ulx/util/ulxtypes.h"
#include "voskhwshader.h"

// An array in the compiler's records. One that is missing has no elements, whatever its count says.
template <class T>
std::span<const T> UlxCompilerArray(const T* elements, u32 count) {
    return {elements, elements ? count : 0};
}

// What the driver asks about one hardware shader of a linked program. The record is the shader compiler's;
// the hardware layer derives classes that keep a copy of it.
class UlxProgramHwMetadata {
public:
    // The extra size is added to that of the code.
    explicit UlxProgramHwMetadata(const VOSK_METADATA_HWSHADER* record, u32 extraCodeSize = 0)
        : record(record), extraCodeSize(extraCodeSize) {}
    virtual ~UlxProgramHwMetadata() = default;

    virtual const VOSK_METADATA_HWSHADER* HwMetadata() const { return record; }

    u64 HwShaderLenInBytes() const { return u64(record->codeSize) + extraCodeSize; }
    const void* HwShaderPtr() const { return record->code; }

    u32 NumFullVec4Gprs() const { return (record->fullRegisters + 3) / 4; }
    u32 NumHalfVec4Gprs() const { return (record->halfRegisters + 3) / 4; }
    u32 NumScratchDwordsPerFiber() const { return record->scratchWordsPerFiber; }
    u32 StackNestingLevel() const { return record->stackNestingLevel; }
    bool UsesSingleRegisterPool() const { return record->registerFlags & kVoskSingleRegisterPool; }
    bool PreferPerFiberMode() const { return record->registerFlags & kVoskPreferPerFiber; }
    u32 NumTexSamInst() const { return record->textureLookups; }
    u32 NumTexSamInLoop() const { return record->textureLookupsInLoops; }

    // The highest constant buffer in use; 0 also when there is none. The other high waters are one more than
    // the highest in use.
    u32 CbUsageHighWater() const;
    u32 SamplerUsageHighWater() const;
    u32 TextureUsageHighWater() const;
    // Storage images and buffers.
    u32 UavUsageHighWater() const;
    u32 UavUsageLowWater() const;  // 0 also when there is none
    bool AnyUAVSet() const;
    u32 UAVUsageMask(u32 word) const;
    bool UavUseTexelCount() const { return record->storageTexelCount & 1; }  // asks for an image's size

    i32 MaxVec4ConstantUsed() const { return record->highestConstant; }
    u64 ImmedCbLengthInBytes() const { return record->immediateConstantSize; }
    u32 ImmCbSize() const { return record->immediateConstantSize; }
    const void* ImmCbHandle() const { return record->immediateConstants; }
    u32 CompilerDefCbSize() const { return record->compilerConstantSize; }
    const void* CompilerDefCbHandle() const { return record->compilerConstants; }

    std::span<const VOSK_CONSTANT_CACHE_ENTRY> ConstBufferCacheEntries() const {
        return UlxCompilerArray(record->constantCache, record->constantCacheCount);
    }
    // How many of the entries load constants that the compiler defined.
    u32 NumDefCbConstBufferCacheEntries() const;
    bool ConstantBufferSlotIsFullyMapped(u32 slot) const {
        return slot < 32 && (record->mappedConstantBuffers >> slot & 1);
    }
    bool ConstantBuffersAreFullyMapped() const {
        return record->mappedConstantBuffers == kVoskAllSlotsMapped;
    }
    std::span<const VOSK_METADATA_KESTRIX_BOOLEAN_CONSTANT_EXPRESSION> BooleanConstantExpressions() const {
        return UlxCompilerArray(record->booleanExpressions, record->booleanExpressionCount);
    }

protected:
    std::span<const u32> StorageMask() const {
        return UlxCompilerArray(record->storageMask, record->storageMaskWords);
    }

    const VOSK_METADATA_HWSHADER* record;
    u32 extraCodeSize;
};
