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

private:
    UlxStatus SetArrayRegs(u32 fetch, const UlxAttributeDesc& input, PelkVfdRegs* regs);
};
