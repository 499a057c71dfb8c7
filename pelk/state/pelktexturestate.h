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

    // Both copy the tables to GPU memory and reference the textures, which may flush. For draws the depth and
    // stencil state shares their draw-state group, which is written whole.
    void WriteDepthStencilTexState(UlxCmdBufType type, bool withDepthStencil, bool withTextures);
    void WriteComputeTextures(UlxCmdBufType type);
    // The preamble names the textures once more, but comes behind the draw or dispatch. If another context
    // has moved them by then, their old memory has to last as long as the commands. So they are referenced
    // before the validation takes its last look at what others have changed.
    void ReferenceForPreamble(PelkWork work) const;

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
        u32 borderSlots;    // the samplers that use a border colour, a bit each
        u32* textureTable;  // as Upload has left it
        u64 textureAddress;
        u64 samplerAddress;
        Texture textures[kUlxTextureSlots];
        Sampler samplers[kUlxTextureSlots];
        PelkRegTpBorderColorDesc borders[kUlxTextureSlots];
    };

    void ValidateTexSamplersCommon(PelkLinkedProgram& program);
    void UpdateTextureSampler(const UlxSamplerDesc& record, const PelkTextureObject& texture,
                              const PelkSamplerObject& sampler);
    void Upload(PelkWork work);
    void UploadBorderColors(PelkWork work);
    u32* WriteRegs(Pm4Writer& out, PelkWork work, PelkPass pass) const;
    void WriteTexSamplersRegs(Pm4Writer& out, UlxShaderStage id, u32 count) const;
    u32* WriteTexMemObjsRegs(Pm4Writer& out, UlxShaderStage id, u32 count) const;
    void AddFetchPatchPoint(const PelkStateSpace& space, u32* descriptors) const;
    template <class T>
    bool WriteLoad(Pm4Writer& out, const PelkStateRange& range, const Pm4Records<T>& words, u64 table) const;

    Stage stages[kUlxShaderStageCount] = {};
    PelkTextureCounts counts[2];  // by PelkWork
    u64 borderAddress = 0;        // 0: no sampler uses a border colour
};
