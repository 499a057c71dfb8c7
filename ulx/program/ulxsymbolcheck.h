#pragma once

#include <span>

#include "toscsymbols.h"
#include "ulx/util/ulxtypes.h"

struct UlxSettings;

// The shader compiler's records may come from a program binary that an application made up. Whether
// everything in them that the driver later uses as an index, a size or a pointer can be used so; nothing
// checks it again. What the driver doesn't use may hold anything.
bool UlxIsHwShaderSound(const TOSC_METADATA_HWSHADER& shader, const UlxSettings& settings);

// Every element of an array is an entry of its own. A program with more than this isn't taken.
constexpr u64 kUlxMaxSymbolEntries = 1u << 20;

// Of an array, outermost first.
std::span<const u32> UlxDimensionsOf(const TOSC_GLSL_SYMBOL& symbol);
// One without a size counts as 1; what passes 32 bits is cut to 2^32.
u64 UlxProduct(std::span<const u32> dimensions);
// 1 when the symbol isn't an array.
u64 UlxElementCount(const TOSC_GLSL_SYMBOL& symbol);
// The dimensions of a buffer variable whose elements GL shows one by one. The innermost one isn't, and
// neither is the outermost one of a direct member of the block.
std::span<const u32> UlxNamedDimensions(const TOSC_GLSL_SYMBOL& symbol);

// Whether a symbol of list 2 is a block of its own.
bool UlxIsActiveBlock(const TOSC_GLSL_SYMBOL& symbol);

// The samplers of a structure as a whole, which come again one by one.
bool UlxIsNestedSamplers(const TOSC_GLSL_SYMBOL& symbol);

// Elements of an input or output. One value for each vertex doesn't make an array.
u32 UlxInterfaceArraySize(const TOSC_GLSL_SYMBOL& symbol);
