/*
 * Keeps a CPU copy of the texture descriptors, samplers and border colours by shader stage and
 * brings it to the GPU. ValidateTexSamplers refreshes the slots of dirty units, and
 * ValidateTpTextSize sets the counts that decide how much is copied. Upload then leaves GPU
 * addresses in the stages, which WriteRegs puts into registers and load packets, so counts, upload
 * and writing must follow in this order. Attachments that the fragment stage fetches get patch
 * points at the place where their descriptors ended up.
 */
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
    // Draws and dispatches upload separate border tables, so compute can start at 0 without
    // running into the graphics stages. Stage 2, slot 3 lands at 2 * kUlxTextureSlots + 3.
    return (stage == UlxShaderStage::Compute ? 0 : u32(stage)) * kUlxTextureSlots + slot;
}

bool UsesBorder(const UlxSamplerObject& sampler) {
    return sampler.wrapS == GL_CLAMP_TO_BORDER || sampler.wrapT == GL_CLAMP_TO_BORDER ||
           sampler.wrapR == GL_CLAMP_TO_BORDER;
}

// A shadow map whose surroundings are to count as lit, although its sampler has no border.
bool NeedsSpecialization(const UlxSamplerDesc& record, const UlxTextureObject& texture,
                         const UlxSamplerObject& sampler) {
    // The cheap tests come first, so that most samplers don't get as far as looking up the base
    // level's image.
    if (!texture.checksSpecialization || record.type != GL_SAMPLER_2D_SHADOW) return false;
    const UlxInternalFormat format = texture.Image(texture.BaseLevel())->format.sizedInternalFormat;
    // The border colour is read from the texture's own sampler, even if a separate sampler object
    // is bound, while the compare and wrap modes are those of the sampler in effect.
    return (format == UlxInternalFormat::DEPTH_COMPONENT16 ||
            format == UlxInternalFormat::DEPTH_COMPONENT24) &&
           sampler.compareMode == GL_COMPARE_REF_TO_TEXTURE && sampler.compareFunction == GL_LEQUAL &&
           texture.sampler->borderColor.f[0] == 1.0f && !UsesBorder(sampler);
}

}  // namespace

void PelkTextureState::ValidateTexSamplers(PelkWork work) {
    const std::span programs = api.pipeline->ProgramsOf(work == PelkWork::Dispatch);
    // Textures and samplers belong to the share group, so the lock is held while their registers
    // are brought up to date and copied.
    UlxMutexLock lock(context.shareGroup->mutex);
    for (UlxLinkedProgram* program : programs)
        ValidateTexSamplersCommon(*static_cast<PelkLinkedProgram*>(program));
    // Only now, for programs may share a unit.
    for (const UlxLinkedProgram* program : programs)
        api.dirtyTextureUnits.ResetBitsMask(program->tables->samplers.units);
}

void PelkTextureState::ValidateTexSamplersCommon(PelkLinkedProgram& program) {
    const UlxActiveSamplerInfo& samplers = program.tables->samplers;
    // The list is built anew on each validation. That is why the loop looks at clean units too
    // before it skips them.
    program.ClearSpecializationInfo();
    for (const UlxSamplerDesc& record : std::span(samplers.descs, samplers.count)) {
        const UlxTextureUnit& unit = api.textureUnits[record.unit];
        UlxTextureObject* complete = UlxTextureUnits::CompleteTexture(&context, record);
        // An incomplete texture is replaced by the context's invalid one, and then the sampler
        // object of the unit doesn't count either.
        auto& texture = *static_cast<PelkTextureObject*>(complete ? complete : context.invalidTexture);
        auto& sampler =
            *static_cast<PelkSamplerObject*>(complete && unit.sampler ? unit.sampler : texture.sampler);
        if (NeedsSpecialization(record, texture, sampler)) {
            program.UpdateSpecializationInfo(texture.sampler->borderColor, record);
        }
        if (!api.dirtyTextureUnits.IsBitSet(record.unit)) continue;

        // Both objects have to be up to date before UpdateTextureSampler copies from them. A
        // buffer texture is refreshed even if it isn't marked dirty itself.
        if (texture.dirty || texture.buffer) texture.UpdateTexRegs(&context, &record);
        if (sampler.dirty) sampler.UpdateRegs(&context);
        UpdateTextureSampler(record, texture, sampler);
    }
}

void PelkTextureState::UpdateTextureSampler(const UlxSamplerDesc& record, const PelkTextureObject& texture,
                                            const PelkSamplerObject& sampler) {
    // A copy, since the sampler's decode setting must not change the descriptor of a texture that
    // other samplers may use as well.
    u32 format = texture.descriptor.format;
    // texelFetch decodes whatever the sampler says.
    if (sampler.srgbDecode == GL_SKIP_DECODE_EXT && !record.texelFetch)
        PelkTextureDesc::kSrgb.Set(format, false);
    // The two words not given here are 0. The third gets the border colour's offset below, if
    // there is one.
    Sampler words = {{sampler.regs.filter, sampler.regs.lod}};
    // Textures with a sample count are read without linear filtering or mipmaps, whatever the
    // sampler asks for. The sampler's own registers stay as they are.
    if (PelkTextureDesc::kSamples.Get(format) != 0) {
        using namespace PelkSamplerDesc;
        words.words[0] &= ~(kLinearMipmaps.Mask() | kMagFilter.Mask() | kMinFilter.Mask());
        words.words[1] |= kNoMipmaps(true);
    }

    const bool border = UsesBorder(sampler);
    // One unit can feed several stages, at a different slot in each. A negative slot means that
    // the stage has no place for it.
    for (u32 index : UlxSetBits(record.stages)) {
        if (record.textureSlots[index] < 0) continue;
        const u32 slot = u32(record.textureSlots[index]);
        Stage& stage = stages[index];
        stage.textures[slot].descriptor = texture.descriptor;
        stage.textures[slot].descriptor.format = format;
        stage.samplers[slot] = words;
        // Set or cleared each time, so that a slot whose sampler no longer uses a border loses its
        // bit.
        Pm4Field{slot}.Set(stage.borderSlots, border);
        if (!border) continue;
        // The offset is in bytes from borderAddress and must agree with the place where
        // UploadBorderColors puts the same index.
        stage.samplers[slot].words[2] = BorderIndex(UlxShaderStage(index), slot) * sizeof stage.borders[slot];
        sampler.GetBorderColorDesc(&texture, PelkTextureDesc::kFormat.Get(format), &stage.borders[slot]);
    }
}

bool PelkTextureState::ValidateTpTextSize(PelkWork work) {
    PelkTextureCounts used = Pipeline().Needs(work).textures;
    if (work == PelkWork::Draw)
        used.UseTextures(UlxShaderStage::Fragment, std::bit_width(state.fetch.Slots()));
    return std::exchange(counts[u32(work)], used) != used;
}

void PelkTextureState::WriteDepthStencilTexState(UlxCmdBufType type, bool withDepthStencil,
                                                 bool withTextures) {
    constexpr auto kGroup = PelkSetDrawStateGroupId::DepthStencil;
    // A state group replaces its former contents as a whole, so leaving out one half would lose
    // it.
    if (context.UsesStateGroup(type, kGroup)) withDepthStencil = withTextures = true;
    const PelkPass pass = PelkPassOf(type);
    // The visibility pass comes second and has the same tables.
    if (withTextures && pass == PelkPass::Render) Upload(PelkWork::Draw);

    u32* fragmentDescriptors = nullptr;
    const PelkStateSpace space = context.EmitState(type, kGroup, [&](Pm4Writer& out) {
        if (withDepthStencil) state.depthStencil.WriteDepthStencilStateRegs(out, pass);
        // While the writer only counts, the result is null; the run that stores the words gives
        // the real place.
        if (withTextures) fragmentDescriptors = WriteRegs(out, PelkWork::Draw, pass);
    });
    if (withDepthStencil && pass == PelkPass::Render) state.depthStencil.AddPatchPoint(space.words);
    if (withTextures && pass == PelkPass::Render && state.fetch.Slots())
        AddFetchPatchPoint(space, fragmentDescriptors);
}

void PelkTextureState::WriteComputeTextures(UlxCmdBufType type) {
    Upload(PelkWork::Dispatch);
    // A dispatch has no visibility pass, so it goes by the render pass.
    Pm4EmitAll(context.cmdMgr, type,
               [&](Pm4Writer& out) { WriteRegs(out, PelkWork::Dispatch, PelkPass::Render); });
}

void PelkTextureState::ReferenceForPreamble(PelkWork work) const {
    // Without a second context in the share group nobody else can move the textures.
    if (!context.shareGroup->IsShared()) return;
    for (UlxShaderStage stage : PelkStagesOf(work)) {
        UlxTextureUnits::UpdateTexSamplerTimestamp(&context, stage);
        UlxTextureUnits::UpdateTexImageTimestamp(&context, stage);
    }
}

void PelkTextureState::Upload(PelkWork work) {
    bool borders = false;
    const PelkTextureCounts& used = counts[u32(work)];
    for (u32 index : UlxSetBits(used.stages)) {
        const auto id = UlxShaderStage(index);
        Stage& stage = stages[index];
        // The descriptors come first and the samplers right behind them in one piece of memory.
        // With 3 textures the descriptors take 48 dwords, so the samplers start 192 bytes in.
        const u32 textureDwords = used.textures[index] * kDescriptorStrideDwords;
        const Pm4Records samplers(stage.samplers, used.samplers[index]);
        u32* words;
        context.chunkedMemPool->GetChunkedMemPoolSpaceAligned(
            textureDwords + u32(samplers.size()), kDescriptorStrideDwords, &words, &stage.textureAddress);
        for (u32 slot = 0; slot < used.textures[index]; ++slot) {
            // An entry is shorter than the stride, and the rest of its room is left unwritten.
            std::memcpy(words + slot * kDescriptorStrideDwords, &stage.textures[slot], sizeof(Texture));
        }
        Pm4Writer(words + textureDwords).Words(samplers);
        stage.textureTable = words;
        stage.samplerAddress = stage.textureAddress + 4 * textureDwords;
        // Bits beyond the samplers in use must not call for a border table. With 2 samplers the
        // mask is 3.
        stage.borderSlots &= (1u << used.samplers[index]) - 1;
        borders |= stage.borderSlots != 0;
        UlxTextureUnits::UpdateTexSamplerTimestamp(&context, id);
        if (Pipeline().Program(id)->tables->images.count)
            UlxTextureUnits::UpdateTexImageTimestamp(&context, id);
    }
    // Reset first, since WriteRegs takes any other value as a sign that this upload has a border
    // table.
    borderAddress = 0;
    if (borders) UploadBorderColors(work);
}

void PelkTextureState::UploadBorderColors(PelkWork work) {
    auto forEachBorder = [&](const auto& function) {
        for (UlxShaderStage id : PelkStagesOf(work)) {
            const Stage& stage = stages[u32(id)];
            for (u32 slot = 0; slot < counts[u32(work)].samplers[u32(id)]; ++slot) {
                if (stage.borderSlots >> slot & 1) function(BorderIndex(id, slot), stage.borders[slot]);
            }
        }
    };
    // The table reaches up to the last border in use: with borders at indices 1 and 5 it has 6
    // entries, and those between stay unwritten. The last index has to be the highest, so the
    // stages must come in ascending order.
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
template <class T>
bool PelkTextureState::WriteLoad(Pm4Writer& out, const PelkStateRange& range, const Pm4Records<T>& words,
                                 u64 table) const {
    // The address registers are written by the callers in any case; the settings decide whether a
    // load follows, and whether it carries the words or points to the uploaded table.
    if (settings.skipTextureStateLoad) return false;
    settings.inlineTextureStateLoad ? PelkLoadInline(out, range, words)
                                    : PelkLoadFromMemory(out, range, table);
    return settings.inlineTextureStateLoad;
}

void PelkTextureState::WriteTexSamplersRegs(Pm4Writer& out, UlxShaderStage id, u32 count) const {
    const Stage& stage = stages[u32(id)];
    out.Regs(PelkStage(id).samplerAddressReg, Pm4RegisterAddress(stage.samplerAddress));
    WriteLoad(out, {PelkStage(id).textureBlock, PelkLoadState::kSamplers, 0, count},
              Pm4Records(stage.samplers, count), stage.samplerAddress);
}

// Returns the place of the descriptors, if it has stored them.
u32* PelkTextureState::WriteTexMemObjsRegs(Pm4Writer& out, UlxShaderStage id, u32 count) const {
    const Stage& stage = stages[u32(id)];
    const Pm4Records descriptors(stage.textures, count);
    out.Regs(PelkStage(id).textureAddressReg, Pm4RegisterAddress(stage.textureAddress));
    const bool inPacket = WriteLoad(out, {PelkStage(id).textureBlock, PelkLoadState::kTextures, 0, count},
                                    descriptors, stage.textureAddress);
    // The descriptors are the last words of the inline load, so stepping back by their size from
    // the writer's position finds the first one.
    return inPacket && !out.IsCounting() ? out.Position() - descriptors.size() : nullptr;
}

// Returns the place of the fragment stage's descriptors, if it has stored them in a packet.
u32* PelkTextureState::WriteRegs(Pm4Writer& out, PelkWork work, PelkPass pass) const {
    using enum UlxShaderStage;
    u32* fragmentDescriptors = nullptr;
    const PelkTextureCounts& used = counts[u32(work)];
    PelkForEachStage(work, used.stages, [&](UlxShaderStage id) {
        const u32 index = u32(id);
        // The visibility pass runs no fragment shader, so it does without that stage's tables.
        if (id == Fragment && pass == PelkPass::Visibility) return;
        // A stage may have textures and no samplers, as images and attachments use texture slots
        // too.
        if (used.samplers[index] != 0) WriteTexSamplersRegs(out, id, used.samplers[index]);
        u32* descriptors = WriteTexMemObjsRegs(out, id, used.textures[index]);
        if (id == Fragment) fragmentDescriptors = descriptors;
    });

    auto count = [&](UlxShaderStage id) { return used.textures[u32(id)]; };
    if (work == PelkWork::Draw) {
        if (borderAddress) [[unlikely]]
            out.Regs(PelkReg::BorderColorAddress, Pm4RegisterAddress(borderAddress));
        out.Regs(PelkReg::TextureCounts, count(Vertex), count(TessControl), count(TessEvaluation),
                 count(Geometry));
        out.Regs(PelkReg::FsTextureCount, count(Fragment));
    } else {
        if (borderAddress) out.Regs(PelkReg::CsBorderColorAddress, Pm4RegisterAddress(borderAddress));
        out.Regs(PelkReg::CsTextureCount, count(Compute));
    }
    return fragmentDescriptors;
}

// A bucket that is rendered directly fetches the attachments from memory. The patch goes to `descriptors`,
// which WriteRegs has returned, or else to the table.
void PelkTextureState::AddFetchPatchPoint(const PelkStateSpace& space, u32* descriptors) const {
    const Stage& stage = stages[u32(UlxShaderStage::Fragment)];
    // The pointer and the GPU address must name the same descriptor. In the packet the address
    // follows from the distance to the start of the state, in dwords and therefore times 4.
    const PelkPatchPlace first =
        descriptors ? PelkPatchPlace{descriptors, space.gpuAddress + 4 * u64(descriptors - space.words)}
                    : PelkPatchPlace{stage.textureTable, stage.textureAddress};
    // Entries are packed closely in a packet but padded in the table. There slot 2 is 32 dwords,
    // or 128 bytes, behind the first.
    const u32 stride = descriptors ? sizeof(Texture) / 4 : kDescriptorStrideDwords;
    for (u32 slot : UlxSetBits(state.fetch.Slots())) {
        PelkPatch::AddFetchDescriptorPivoPatchPoint(
            &context, {first.words + slot * stride, first.gpuAddress + 4 * slot * stride},
            state.fetch.DirectDescriptor(slot));
    }
}
