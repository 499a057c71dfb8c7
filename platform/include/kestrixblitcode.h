#pragma once

#include <cstdint>

// The code of the 27 blit programs, as the GPU of platform/gpu/ knows them. It has no instruction set: it
// recognises a program by the first two words of each stage, and the words behind them are zero.
//
//     const uint32_t vertexCode[32] = {kKestrixBlitVertexTag, constantBase};
//     const uint32_t fragmentCode[32] = {kKestrixBlitFragmentTag, programNumber};
//
// The code arrives inline, by load-state packets of blocks 8 and 12.

// Followed by the vector of the vertex constants at which the vertices of a draw begin.
constexpr uint32_t kKestrixBlitVertexTag = 0x53564C42;  // "BLVS"

// Followed by the number of the program, 0 to 26.
constexpr uint32_t kKestrixBlitFragmentTag = 0x53464C42;  // "BLFS"

// The vector of the fragment constants at which every program finds its constants.
constexpr uint32_t kKestrixBlitConstantVector = 8;
