#pragma once

#include "pelk/object/pelksamplerobject.h"
#include "pelk/object/pelktextureobject.h"
#include "pelk/state/pelkstatetopic.h"
#include "ulx/program/ulxsymbols.h"

struct PelkStateRange;
struct PelkStateSpace;

// The tables of texture and sampler descriptors of each stage. The entries of units that have changed are
// refreshed before a draw or dispatch; the tables are written whole.
class PelkTextureState : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;

    // Takes the units that it has refreshed out of UlxApiState::dirtyTextureUnits.
    void ValidateTexSamplers(PelkWork work);
    // Finds how much of each table the programs use. Returns whether that has changed.
    bool ValidateTpTextSize(PelkWork work);
    // For images and attachments that shaders read through the texture pipe.
    PelkRegTpTexMemObjDesc& Descriptor(UlxShaderStage stage, u32 slot) {
        return stages[u32(stage)].textures[slot].descriptor;
    }

    // Copies the tables to GPU memory and references the textures; may flush. WriteRegs follows.
    void Upload(PelkWork work);
    // Returns the place of the fragment stage's descriptors, if it has stored them in a packet.
    u32* WriteRegs(Pm4Writer& out, PelkWork work, PelkPass pass) const;
    // For that place, or else for the table, so that a bucket that is rendered directly fetches the
    // attachments from memory.
    void AddFetchPatchPoint(const PelkStateSpace& space, u32* descriptors) const;

private:
    // As the load-state packets have them.
    struct Texture {
        PelkRegTpTexMemObjDesc descriptor;
        u32 unused;
    };
    struct Sampler {
        u32 words[4];
    };
    struct Stage {
        u32 textureCount;
        u32 samplerCount;
        u32 borderSlots;    // the samplers that use a border colour, a bit each
        u32* textureTable;  // as Upload has left it
        u64 textureAddress;
        u64 samplerAddress;
        Texture textures[kUlxTextureSlots];
        Sampler samplers[kUlxTextureSlots];
        PelkRegTpBorderColorDesc borders[kUlxTextureSlots];
    };

    void ValidateTexSamplersCommon(PelkProgram& program, UlxBitField96* processed);
    void UpdateTextureSampler(const UlxSamplerDesc& record, const PelkTextureObject& texture,
                              const PelkSamplerObject& sampler);
    void UploadBorderColors(PelkWork work);
    void WriteTexSamplersRegs(Pm4Writer& out, UlxShaderStage id) const;
    u32* WriteTexMemObjsRegs(Pm4Writer& out, UlxShaderStage id) const;
    bool WriteLoad(Pm4Writer& out, const PelkStateRange& range, std::span<const u32> words, u64 table) const;

    Stage stages[kUlxShaderStageCount] = {};
    u64 borderAddress = 0;  // 0: no sampler uses a border colour
};
