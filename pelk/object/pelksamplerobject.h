#pragma once

#include "ulx/object/ulxsamplerobject.h"

class UlxTextureObject;

// A border colour in every representation that the texture pipe may need: an entry of the border table.
struct PelkRegTpBorderColorDesc {
    u32 raw[4];
    u16 unorm16[4];
    u16 snorm16[4];
    u16 halfOrInteger[4];
    u16 rgb565;
    u16 rgb5a1;
    u16 rgba4;
    u16 reserved0;
    u32 unorm8;
    u32 snorm8;
    u32 rgb10a2;
    u32 depth24;
    u16 clampedHalf[4];  // from 0 to 1, for sRGB textures
    u8 reserved1[56];
};
static_assert(sizeof(PelkRegTpBorderColorDesc) == 128);

// Sampler state as the texture pipe reads it; the fields of its words are those of PelkSamplerDesc.
class PelkSamplerObject final : public UlxSamplerObject {
public:
    UlxStatus HwInit() override { return UlxStatus::Ok; }

    // Rebuilds the words and the border colour, and clears `dirty`.
    void UpdateRegs(UlxContext* context);
    // The border colour for a texture whose descriptor has this texture-pipe format.
    void GetBorderColorDesc(const UlxTextureObject* texture, u32 tpFormat,
                            PelkRegTpBorderColorDesc* result) const;

    u32 words[3] = {};  // the last is left for the index in the border table

private:
    void UpdateBorderColorDesc();

    PelkRegTpBorderColorDesc borderColorDesc = {};
};
