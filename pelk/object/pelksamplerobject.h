#pragma once

#include "pelk/packet/pelkregs.h"
#include "ulx/object/ulxsamplerobject.h"

class UlxTextureObject;

// Sampler state as the texture pipe reads it; the fields of its words are those of PelkSamplerDesc.
class PelkSamplerObject final : public UlxSamplerObject {
public:
    UlxStatus HwInit() override { return UlxStatus::Ok; }

    // Rebuilds the words and the border colour, and clears `dirty`.
    void UpdateRegs(UlxContext* context);
    // The border colour for a texture whose descriptor has this texture-pipe format.
    void GetBorderColorDesc(const UlxTextureObject* texture, u32 tpFormat,
                            PelkRegTpBorderColorDesc* result) const;

    PelkSamplerRegs regs = {};  // but for the place in the border table, which depends on the draw

private:
    void UpdateBorderColorDesc();

    PelkRegTpBorderColorDesc borderColorDesc = {};
};
