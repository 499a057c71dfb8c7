#pragma once

#include "pelk/packet/pelkpm4.h"
#include "ulx/util/ulxtypes.h"

// Values of registers, and descriptors that the GPU reads from memory, which the objects of GL work out and
// the context writes. Addresses are split into their low and high words; pitches count 64 bytes.

constexpr u32 kPelkVertexFetches = 32;

// The vertex input of one pass.
struct PelkVfdRegs {
    struct Fetch {
        u32 addressLow;
        u32 addressHigh;
        u32 size;
        u32 stride;
    };
    struct Decode {
        u32 instruction;
        u32 stepRate;
    };

    u32 fetchCount;
    u32 systemValues[5];  // where shaders find the vertex id, the layer and the like
    u32 indexOffset;
    u32 instanceOffset;
    Fetch fetches[kPelkVertexFetches];
    Decode decodes[kPelkVertexFetches];
    u32 destinations[kPelkVertexFetches];
};
static_assert(sizeof(PelkVfdRegs) == 232 * 4);

namespace PelkVfd {
constexpr Pm4Field kStride{0, 12};
// A decode instruction.
constexpr Pm4Field kFetchIndex{0, 5}, kInstanced{17}, kFormat{20, 8}, kComponentOrder{28, 2};
constexpr Pm4Field kAlwaysSet{30}, kToFloat{31};
// A destination.
constexpr Pm4Field kWriteMask{0, 4}, kRegister{4, 8};
}  // namespace PelkVfd

// Where a framebuffer's images are: in memory, or in GMEM while bins are rendered.
struct PelkRenderTargetRegs {
    u32 info;
    u32 pitch;
    u32 arrayPitch;
    u32 reserved;
    u32 addressLow;
    u32 addressHigh;
};
struct PelkColorFlagBufferRegs {
    u32 pitch;
    u32 layerStride;
    u32 addressLow;
    u32 addressHigh;
};
struct PelkDepthStencilBufferRegs {
    struct Buffer {
        u32 info;
        u32 reserved;
        u32 addressLow;
        u32 addressHigh;
        u32 pitch;
        u32 arrayPitch;
    };
    Buffer depth;
    Buffer stencil;
    u32 depthFormat;  // for the rasterizer
};
struct PelkDepthFlagBufferRegs {
    u32 pitches;  // of rows and layers
    u32 addressLow;
    u32 addressHigh;
};

// A texture as the texture units see it.
struct PelkRegTpTexMemObjDesc {
    u32 format;
    u32 size;
    u32 pitch;
    u32 sliceSize;
    u32 addressLow;
    u32 addressHighAndLayers;
    u32 chromaPitch;
    struct {
        u32 addressLow;
        u32 addressHigh;
    } chroma[2];
};
static_assert(sizeof(PelkRegTpTexMemObjDesc) == 11 * 4);

struct PelkSamplerRegs {
    u32 filter;
    u32 lod;
    u32 borderColor;  // bytes from the first border colour to this one
};

// A border colour in all the forms that a texture may need it in.
struct PelkRegTpBorderColorDesc {
    u32 raw[4];
    u16 unorm16[4];
    u16 snorm16[4];
    u16 half[4];  // or integers of 16 bits
    u16 rgb565;
    u16 rgb5a1;
    u16 rgba4;
    u16 reserved0;
    u32 unorm8;
    u32 snorm8;
    u32 rgb10a2;
    u32 depth24;
    u16 halfClamped[4];  // to 0 and 1
    u32 reserved1[14];
};
static_assert(sizeof(PelkRegTpBorderColorDesc) == 128);

// The images that shaders write, by slot, as three tables.
struct PelkUavDescriptor {
    static constexpr u32 kSlots = 64;
    struct Layout {
        u32 addressLow;
        u32 pitch;
        u32 sliceSize;
        u32 elementSize;
    };
    struct Format {
        u32 formatAndWidth;
        u32 heightAndLayers;
    };

    Layout layouts[kSlots];
    Format formats[kSlots];
    u64 addresses[kSlots];
};
