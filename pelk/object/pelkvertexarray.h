#pragma once

#include "ulx/object/ulxvertexdata.h"

struct PelkVfdRegs;

// Turns vertex input into the values of the vertex-fetch (VFD) registers: a fetch, a decode instruction and a
// destination for each input of the vertex shader. `binning` chooses the shader of the visibility pass, which
// comes second and uses the copies that were made for the render pass.
class PelkVertexArrayObject final : public UlxVertexArrayObject {
public:
    UlxStatus CalcVfdRegs(const UlxDrawDescriptor& draw, PelkVfdRegs* regs, bool binning);
    // When nothing but the buffers or their strides has changed since CalcVfdRegs.
    UlxStatus CalcVfdServerSideStateRegs(PelkVfdRegs* regs, bool binning);

private:
    UlxStatus SetArrayRegs(u32 fetch, const UlxAttributeDesc& input, PelkVfdRegs* regs);
};
