#pragma once

#include "ulx/object/ulxvertexdata.h"

struct PelkVfdRegs;

// Turns vertex input into the values of the vertex-fetch (VFD) registers: a fetch, a decode instruction and a
// destination for each input of the vertex shader.
class PelkVertexArrayObject final : public UlxVertexArrayObject {
public:
    UlxStatus CalcVfdRegs(const UlxDrawDescriptor& draw, PelkVfdRegs* regs);
    // When nothing but the buffers or their strides has changed since CalcVfdRegs.
    UlxStatus CalcVfdServerSideStateRegs(PelkVfdRegs* regs);
    // The shader of the visibility pass reads some of the render pass's inputs, and gets those from `render`.
    UlxStatus CalcBinningVfdRegs(const PelkVfdRegs& render, PelkVfdRegs* regs) const;

    // What a fetch reads.
    struct Source {
        _ZEBPIXELFORMAT format;
        u64 address;
        u32 size;  // the GPU reads nothing beyond
        u32 stride = 0;
        u32 divisor = 0;
    };

private:
    UlxStatus SetArrayRegs(u32 fetch, const UlxAttributeDesc& input, PelkVfdRegs* regs);
    UlxStatus PackArray(const UlxVertexAttribute& attribute, u32 offset, Source* source);
};
