#include "pelk/state/pelktexturestate.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/packet/pelkloadstate.h"
#include "pelk/state/pelkstate.h"
#include "pelk/tiling/pelkpatchpoints.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/context/ulxtextureunits.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/util/ulxbitfield.h"
#include "ulx/util/ulxthreads.h"

namespace {

// In memory a texture descriptor takes more room than in a packet.
constexpr u32 kDescriptorStrideDwords = 16;
constexpr u32 kBorderColorDwords = sizeof(PelkRegTpBorderColorDesc) / 4;

// Each stage and slot has a place of its own in the table of border colours.
u32 BorderIndex(UlxShaderStage stage, u32 slot) {
    return (stage == UlxShaderStage::Compute ? 0 : u32(stage)) * kUlxTextureSlots + slot;
}

bool UsesBorder(const UlxSamplerObject& sampler) {
    return sampler.wrapS == GL_CLAMP_TO_BORDER || sampler.wrapT == GL_CLAMP_TO_BORDER ||
           sampler.wrapR == GL_CLAMP_TO_BORDER;
}

// A shadow map whose surroundings are to count as lit, although its sampler has no border.
bool NeedsSpecialization(const UlxSamplerDesc& record, const UlxTextureObject& texture,
                         const UlxSamplerObject& sampler) {
    if (!texture.checksSpecialization || record.type != GL_SAMPLER_2D_SHADOW) return false;
    const UlxInternalFormat format = texture.Image(texture.BaseLevel())->format.sizedInternalFormat;
    return (format == UlxInternalFormat::DEPTH_COMPONENT16 ||
            format == UlxInternalFormat::DEPTH_COMPONENT24) &&
           sampler.compareMode == GL_COMPARE_REF_TO_TEXTURE && sampler.compareFunction == GL_LEQUAL &&
           texture.sampler->borderColor.f[0] == 1.0f && !UsesBorder(sampler);
}

}  // namespace

void PelkTextureState::ValidateTexSamplers(PelkWork work) {
    UlxBitField96 processed;
    UlxMutexLock lock(context.shareGroup->mutex);
    for (UlxProgram* program : api.pipeline->ProgramsOf(work == PelkWork::Dispatch)) {
        ValidateTexSamplersCommon(*static_cast<PelkProgram*>(program), &processed);
    }
    api.dirtyTextureUnits.ResetBitsMask(processed);
}

void PelkTextureState::ValidateTexSamplersCommon(PelkProgram& program, UlxBitField96* processed) {
    const UlxActiveSamplerInfo& samplers = program.tables->samplers;
    program.ClearSpecializationInfo();
    for (const UlxSamplerDesc& record : std::span(samplers.descs, samplers.count)) {
        const UlxTextureUnit& unit = api.textureUnits[record.unit];
        UlxTextureObject* complete = UlxTextureUnits::CompleteTexture(&context, record);
        auto& texture = *static_cast<PelkTextureObject*>(complete ? complete : context.invalidTexture);
        auto& sampler =
            *static_cast<PelkSamplerObject*>(complete && unit.sampler ? unit.sampler : texture.sampler);
        if (NeedsSpecialization(record, texture, sampler)) {
            program.UpdateSpecializationInfo(texture.sampler->borderColor, record);
        }
        if (!api.dirtyTextureUnits.IsBitSet(record.unit)) continue;

        if (texture.dirty || texture.buffer) texture.UpdateTexRegs(&context, &record);
        if (sampler.dirty) sampler.UpdateRegs(&context);
        UpdateTextureSampler(record, texture, sampler);
    }
    processed->SetBitsMask(samplers.units);
}

void PelkTextureState::UpdateTextureSampler(const UlxSamplerDesc& record, const PelkTextureObject& texture,
                                            const PelkSamplerObject& sampler) {
    PelkRegTpTexMemObjDesc descriptor = texture.descriptor;
    // texelFetch decodes whatever the sampler says.
    if (sampler.srgbDecode == GL_SKIP_DECODE_EXT && !record.texelFetch) {
        PelkTextureDesc::kSrgb.Set(descriptor.format, false);
    }
    Sampler words = {{sampler.regs.filter, sampler.regs.lod}};
    if (PelkTextureDesc::kSamples.Get(descriptor.format) != 0) {
        using namespace PelkSamplerDesc;
        words.words[0] &= ~(kLinearMipmaps.Mask() | kMagFilter.Mask() | kMinFilter.Mask());
        words.words[1] |= kNoMipmaps(true);
    }

    const bool border = UsesBorder(sampler);
    for (u32 index : UlxSetBits(record.stages)) {
        if (record.textureSlots[index] < 0) continue;
        const u32 slot = u32(record.textureSlots[index]);
        Stage& stage = stages[index];
        stage.textures[slot].descriptor = descriptor;
        stage.samplers[slot] = words;
        Pm4Field{slot}.Set(stage.borderSlots, border);
        if (!border) continue;
        stage.samplers[slot].words[2] = BorderIndex(UlxShaderStage(index), slot) * sizeof stage.borders[slot];
        sampler.GetBorderColorDesc(&texture, PelkTextureDesc::kFormat.Get(descriptor.format),
                                   &stage.borders[slot]);
    }
}

bool PelkTextureState::ValidateTpTextSize(PelkWork work) {
    bool changed = false;
    for (UlxShaderStage id : PelkStagesOf(work)) {
        u32 samplerCount = 0;
        u32 textureCount = 0;
        if (const UlxProgram* program = Pipeline().Program(id)) {
            samplerCount = program->tables->samplers.textureSlotCounts[u32(id)];
            textureCount = std::max(samplerCount, program->tables->images.textureSlotCounts[u32(id)]);
        }
        if (id == UlxShaderStage::Fragment) {
            textureCount = std::max(textureCount, u32(std::bit_width(state.fetch.Slots())));
        }
        Stage& stage = stages[u32(id)];
        changed |= stage.samplerCount != samplerCount || stage.textureCount != textureCount;
        stage.samplerCount = samplerCount;
        stage.textureCount = textureCount;
    }
    return changed;
}

void PelkTextureState::Upload(PelkWork work) {
    bool borders = false;
    for (UlxShaderStage id : PelkStagesOf(work)) {
        Stage& stage = stages[u32(id)];
        if (stage.textureCount == 0) continue;
        const u32 textureDwords = stage.textureCount * kDescriptorStrideDwords;
        const std::span<const u32> samplers = PelkWordsOf(stage.samplers, stage.samplerCount);
        u32* words;
        context.chunkedMemPool->GetChunkedMemPoolSpaceAligned(
            textureDwords + u32(samplers.size()), kDescriptorStrideDwords, &words, &stage.textureAddress);
        for (u32 slot = 0; slot < stage.textureCount; ++slot) {
            std::memcpy(words + slot * kDescriptorStrideDwords, &stage.textures[slot], sizeof(Texture));
        }
        std::ranges::copy(samplers, words + textureDwords);
        stage.textureTable = words;
        stage.samplerAddress = stage.textureAddress + 4 * textureDwords;
        stage.borderSlots &= (1u << stage.samplerCount) - 1;
        borders |= stage.borderSlots != 0;
        UlxTextureUnits::UpdateTexSamplerTimestamp(&context, id);
        if (Pipeline().Program(id)->tables->images.count)
            UlxTextureUnits::UpdateTexImageTimestamp(&context, id);
    }
    borderAddress = 0;
    if (borders) UploadBorderColors(work);
}

void PelkTextureState::UploadBorderColors(PelkWork work) {
    auto forEachBorder = [&](const auto& function) {
        for (UlxShaderStage id : PelkStagesOf(work)) {
            const Stage& stage = stages[u32(id)];
            for (u32 slot = 0; slot < stage.samplerCount; ++slot) {
                if (stage.borderSlots >> slot & 1) function(BorderIndex(id, slot), stage.borders[slot]);
            }
        }
    };
    u32 count = 0;
    forEachBorder([&](u32 index, const PelkRegTpBorderColorDesc&) { count = index + 1; });
    u32* table;
    context.chunkedMemPool->GetChunkedMemPoolSpaceAligned(count * kBorderColorDwords, kBorderColorDwords,
                                                          &table, &borderAddress);
    forEachBorder([&](u32 index, const PelkRegTpBorderColorDesc& color) {
        std::memcpy(table + index * kBorderColorDwords, &color, sizeof color);
    });
}

// Returns whether the words are in the packet.
inline bool PelkTextureState::WriteLoad(Pm4Writer& out, const PelkStateRange& range,
                                        std::span<const u32> words, u64 table) const {
    if (settings.skipTextureStateLoad) return false;
    settings.inlineTextureStateLoad ? PelkLoadInline(out, range, words)
                                    : PelkLoadFromMemory(out, range, table);
    return settings.inlineTextureStateLoad;
}

inline void PelkTextureState::WriteTexSamplersRegs(Pm4Writer& out, UlxShaderStage id) const {
    const Stage& stage = stages[u32(id)];
    out.Regs(PelkStage(id).samplerAddressReg, Pm4RegisterAddress(stage.samplerAddress));
    WriteLoad(out, {PelkStage(id).textureBlock, PelkLoadState::kSamplers, 0, stage.samplerCount},
              PelkWordsOf(stage.samplers, stage.samplerCount), stage.samplerAddress);
}

// Returns the place of the descriptors, if it has stored them.
inline u32* PelkTextureState::WriteTexMemObjsRegs(Pm4Writer& out, UlxShaderStage id) const {
    const Stage& stage = stages[u32(id)];
    const std::span<const u32> descriptors = PelkWordsOf(stage.textures, stage.textureCount);
    out.Regs(PelkStage(id).textureAddressReg, Pm4RegisterAddress(stage.textureAddress));
    const bool inPacket =
        WriteLoad(out, {PelkStage(id).textureBlock, PelkLoadState::kTextures, 0, stage.textureCount},
                  descriptors, stage.textureAddress);
    return inPacket && !out.IsCounting() ? out.Position() - descriptors.size() : nullptr;
}

u32* PelkTextureState::WriteRegs(Pm4Writer& out, PelkWork work, PelkPass pass) const {
    using enum UlxShaderStage;
    u32* fragmentDescriptors = nullptr;
    for (UlxShaderStage id : PelkStagesOf(work)) {
        const Stage& stage = stages[u32(id)];
        if (stage.textureCount == 0 || (id == Fragment && pass == PelkPass::Visibility)) continue;
        if (stage.samplerCount != 0) WriteTexSamplersRegs(out, id);
        u32* descriptors = WriteTexMemObjsRegs(out, id);
        if (id == Fragment) fragmentDescriptors = descriptors;
    }

    auto count = [&](UlxShaderStage id) { return stages[u32(id)].textureCount; };
    if (work == PelkWork::Draw) {
        if (borderAddress) out.Regs(PelkReg::BorderColorAddress, Pm4RegisterAddress(borderAddress));
        out.Regs(PelkReg::TextureCounts, count(Vertex), count(TessControl), count(TessEvaluation),
                 count(Geometry));
        out.Regs(PelkReg::FsTextureCount, count(Fragment));
    } else {
        if (borderAddress) out.Regs(PelkReg::CsBorderColorAddress, Pm4RegisterAddress(borderAddress));
        out.Regs(PelkReg::CsTextureCount, count(Compute));
    }
    return fragmentDescriptors;
}

void PelkTextureState::AddFetchPatchPoint(const PelkStateSpace& space, u32* descriptors) const {
    const Stage& stage = stages[u32(UlxShaderStage::Fragment)];
    const PelkPatchPlace first =
        descriptors ? PelkPatchPlace{descriptors, space.gpuAddress + 4 * u64(descriptors - space.words)}
                    : PelkPatchPlace{stage.textureTable, stage.textureAddress};
    const u32 stride = descriptors ? sizeof(Texture) / 4 : kDescriptorStrideDwords;
    for (u32 slot : UlxSetBits(state.fetch.Slots())) {
        PelkPatch::AddFetchDescriptorPivoPatchPoint(
            &context, {first.words + slot * stride, first.gpuAddress + 4 * slot * stride},
            state.fetch.DirectDescriptor(slot));
    }
}
