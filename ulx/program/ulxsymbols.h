#pragma once

#include "include/gles.h"
#include "toscsymbols.h"
#include "ulx/program/ulxshaderstages.h"
#include "ulx/program/ulxsymbolnames.h"
#include "ulx/program/ulxsymboltypes.h"

// The symbol tables of a linked program: everything that GL or the hardware layer can ask for by name,
// location or index, and where each hardware shader finds it. UlxProgramResult holds them.
//
// An array has an entry for each of its elements, one right after the other; in a uniform block just for
// those that are the first in their innermost dimension. All share the name and differ in the array name.

// Slots of a hardware shader. No symbol names one beyond.
constexpr u32 kUlxTextureSlots = 21;
constexpr u32 kUlxSamplerSlots = 16;
constexpr u32 kUlxStorageSlots = 64;  // images and buffers
constexpr u32 kUlxYuvMatrices = 16;

struct UlxSymbol {
    const char* name;       // null: no symbol here, which happens in tables that are indexed by location
    const char* arrayName;  // with all indices, of an array element
    GLenum type;
    i32 location;      // -1: none
    u32 arraySize;     // elements of the innermost dimension; 0: not an array
    u32 elementIndex;  // in the innermost dimension
    i32 activeIndex;   // by which GL numbers inputs, outputs or uniforms of all kinds; -1: not a resource

    // The name that GL reports.
    const char* FullName() const { return arrayName ? arrayName : name; }
    // GL shows an array by the first element of its innermost dimension.
    bool IsResource() const { return name && elementIndex == 0; }
};

template <class T>
struct UlxSymbolTable {
    T* entries;
    u32 count;
    u32 maxNameLength;  // of the names that GL reports, with the terminator
    UlxSymbolNames names;

    T* begin() const { return entries; }
    T* end() const { return entries + count; }
    T& operator[](u32 index) const { return entries[index]; }
    // Null when there is none. An array is found by its name, and each element by its own.
    T* Find(std::string_view name, u32 group = 0) const { return static_cast<T*>(names.Find(name, group)); }
};

// How a vertex attribute reaches the shader.
enum class UlxValueKind : u32 { Half = 0, Float = 1, Short = 2, Int = 3 };

struct UlxProgramInputSymbol : UlxSymbol {
    bool perPatch;
    // For vertex attributes. A matrix takes a location for each column.
    UlxValueKind valueKind;
    u32 componentMask;  // in each location
    u32 locationCount;
    i32 registers[4];  // the hardware's, one a location; -1: not read
};

struct UlxProgramInputTable : UlxSymbolTable<UlxProgramInputSymbol> {
    u32 activeCount;
    u32 attributeLocationCount;  // taken by vertex attributes
};

struct UlxProgramOutputSymbol : UlxSymbol {
    bool yuv;
    bool perPatch;
};

struct UlxProgramOutputTable : UlxSymbolTable<UlxProgramOutputSymbol> {
    u32 activeCount;
};

// An output that transform feedback can capture. A member of a block is also found by the block's name.
struct UlxVaryingSymbol : UlxSymbol {};

// A uniform that is a number, vector or matrix, in the default block or a named one.
struct UlxUniformSymbol : UlxSymbol {
    UlxTypeShape shape;
    u32 arrayStride;
    u32 matrixStride;
    bool rowMajor;
    // The shaders that store this element, and its place in their copies of the block. One shader may know
    // fewer elements of an array than another.
    UlxHwShaderMask stored;
    UlxPerHwShader<u32> offsets;
    UlxHwShaderMask used;  // the shaders whose code uses it
    // In an array of blocks: the same member of the block that stands for all of them in that list.
    const UlxUniformSymbol* firstInstance;
};

// The shaders' copies of a constant block.
struct UlxBlockStorage {
    UlxPerHwShader<i32> slots;    // the constant buffer; -1: the shader doesn't use the block
    UlxPerHwShader<u32> sizes;    // bytes, a multiple of the alignment asked for
    UlxPerHwShader<u32> offsets;  // when all copies are kept one after the other
};

struct UlxUniformBlockSymbolTable : UlxSymbolTable<UlxUniformSymbol> {
    const char* name;
    u32 dataSize;
    i32 binding;
    u32 activeCount;
    UlxHwShaderMask used;
    UlxBlockStorage storage;
};

// A value that the driver supplies.
struct UlxNamedConstantSymbol {
    const char* name;
    ToscNamedConstant id;
    u32 value;  // of shared memory: its size
    UlxHwShaderMask stages;
    // In the copies of the shaders in `stages`. Of an array, one shader may want less than another.
    UlxPerHwShader<u32> offsets;
    UlxPerHwShader<u32> sizes;
};

struct UlxNamedConstantTable : UlxSymbolTable<UlxNamedConstantSymbol> {
    UlxNamedConstantSymbol* byId[kToscNamedConstantCount];  // null: the program doesn't use it
    UlxBlockStorage storage;
};

// The slots of a sampler or an image are those of the shaders in `stages`; -1: none.
struct UlxSamplerSymbol : UlxSymbol {
    u32 binding;  // the texture unit to start with
    UlxHwShaderMask stages;
    UlxPerHwShader<i32> textureSlots;
    UlxPerHwShader<i32> samplerSlots;
    UlxPerHwShader<u32> yuvMatrices;  // of an external texture: its place among the YUV matrices
    bool texelFetch;
};

// Shaders reach an image through a storage slot, or read it as a texture.
struct UlxImageSymbol : UlxSymbol {
    u32 binding;  // the image unit to start with
    UlxHwShaderMask stages;
    UlxPerHwShader<i32> storageSlots;
    UlxPerHwShader<i32> textureSlots;
    bool storage;
    bool read;
    bool written;
};

struct UlxAtomicCounterSymbol : UlxSymbol {
    u32 binding;
    u32 offset;  // of an array: that of its first element, in all of them
    UlxHwShaderMask stages;
};

struct UlxAtomicCounterTable : UlxSymbolTable<UlxAtomicCounterSymbol> {
    struct Buffer {
        UlxHwShaderMask stages;
        u32 dataSize;
        u32 counterCount;  // 0: the program doesn't use the binding
        u32 index;         // among the buffers in use
    };
    Buffer buffers[kUlxAtomicCounterBindings];  // by binding
    u32 bufferCount;
    u32 maxCountersOfBuffer;
};

struct UlxBufferBlockSymbol {
    const char* name;
    u32 index;  // by which buffer variables name their block; the same for all blocks of an array
    u32 dataSize;
    u32 binding;
    UlxPerHwShader<i32> slots;  // -1: the shader doesn't use the block
    UlxHwShaderMask stages;     // whose code uses it
    // For a block that ends in an array without a size.
    bool runtimeSized;
    i32 lengthIndex;  // of the array's length among the named constants; -1: none
    u32 runtimeArrayOffset;
    u32 runtimeArrayStride;
};

// A number, vector or matrix in a storage block, or an array of them. Names are found by block: its index + 1
// is their group. Group 0 has the variables of all blocks.
struct UlxBufferVariableSymbol {
    const char* name;  // with all indices
    GLenum type;
    u32 blockIndex;
    u32 offset;
    u32 arraySize;  // 1: not an array; 0: without a size
    u32 arrayStride;
    u32 matrixStride;
    bool rowMajor;
    // These describe the member of the block that this variable is a part of.
    u32 topLevelArraySize;
    u32 topLevelArrayStride;
    UlxHwShaderMask stages;  // whose code uses it
};

// The locations of a uniform that the shaders declare with one but don't use.
struct UlxIdleUniform {
    u32 first;
    u32 count;
};

struct UlxSymbolInfo {
    UlxProgramInputTable inputs;         // of the first shader
    UlxProgramInputTable binningInputs;  // of the vertex shader for the visibility pass
    UlxProgramOutputTable outputs;       // of the last shader
    UlxSymbolTable<UlxVaryingSymbol> varyings;
    UlxUniformBlockSymbolTable uniforms;  // outside blocks, by location
    UlxSymbolTable<UlxIdleUniform> idleUniforms;
    UlxSymbolTable<UlxUniformBlockSymbolTable> uniformBlocks;
    UlxNamedConstantTable namedConstants;
    UlxSymbolTable<UlxSamplerSymbol> samplers;  // by location
    UlxSymbolTable<UlxImageSymbol> images;
    UlxAtomicCounterTable atomicCounters;
    UlxSymbolTable<UlxBufferBlockSymbol> storageBlocks;
    UlxSymbolTable<UlxBufferVariableSymbol> bufferVariables;
};

// An entry of the list by which GL numbers the uniforms of a program, opaque ones included.
struct UlxActiveUniform {
    enum class Kind : u32 { Uniform, AtomicCounter, Sampler, Image };

    const UlxSymbol* symbol;
    Kind kind;
    i32 blockIndex;  // -1: not in a uniform block

    const UlxUniformSymbol* Uniform() const { return As<UlxUniformSymbol>(Kind::Uniform); }
    const UlxAtomicCounterSymbol* AtomicCounter() const {
        return As<UlxAtomicCounterSymbol>(Kind::AtomicCounter);
    }
    const UlxSamplerSymbol* Sampler() const { return As<UlxSamplerSymbol>(Kind::Sampler); }
    const UlxImageSymbol* Image() const { return As<UlxImageSymbol>(Kind::Image); }

private:
    template <class T>
    const T* As(Kind asked) const {
        return kind == asked ? static_cast<const T*>(symbol) : nullptr;
    }
};
