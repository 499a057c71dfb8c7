/*
 * Puts a compiled shader into GPU memory and writes the commands with which a stage uses it.
 * CommonInit sizes the code, derives the register configuration, allocates one buffer for code and
 * constants, and fills it. For given cache shares, UpdateCacheDistribution then yields a setup,
 * RecordRegs adds the recorded commands to it, and Write emits these, followed by the loads that
 * are too long to record. The shader itself doesn't change in these later steps, so it can serve
 * setups with different shares.
 */
#include "pelk/shader/pelkhwshader.h"

#include <cstdlib>

#include "pelk/context/pelkcontext.h"
#include "pelk/packet/pelkloadstate.h"
#include "pelk/shader/pelkcachedistribution.h"
#include "pelk/shader/pelkoutputlinkage.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxrounding.h"

namespace {

constexpr u32 kLongestBurst = 32;
constexpr u32 kLongestLimitedBurst = 4;

// A shader that ends at once, and an instruction that stops in the shader debugger.
constexpr u64 kNullInstructions[] = {0x0300000000000000, 0x0480000000000000, 0x0500000000000000};
constexpr u64 kDebuggerMark = 0x0302000000000000;

// Whether a setting with numbers and commas has that number.
bool IsListed(const char* list, u32 id) {
    // Base 0 lets entries be decimal or start with 0x: in "12,0x1F" the second matches id 31. An
    // entry without digits reads as 0, so callers must rule out id 0 first. Skipping to the next
    // comma makes the loop advance even past such an entry.
    while (*list) {
        char* end;
        if (std::strtoul(list, &end, 0) == id) return true;
        list = end + std::strcspn(end, ",");
        if (*list) ++list;
    }
    return false;
}

// The setting names a stage by its UlxCompiledHwShaderType; the default, the fragment stage, is the last.
bool IsAfterLastLiveStage(const UlxSettings& settings, UlxShaderStage stage) {
    // Indexed by UlxCompiledHwShaderType, giving the stage's place in the pipeline. A setting of 3
    // gives place 4, so only stages with a pipelineOrder above 4 are dropped. A setting beyond the
    // table drops none.
    constexpr u32 kPipelineOrder[kUlxHwShaderTypeCount] = {5, 1, 0, 4, 3, 2, 0};
    const u32 last = settings.nullifyShadersAfterStage;
    return last < kUlxHwShaderTypeCount && PelkStage(stage).pipelineOrder > kPipelineOrder[last];
}

bool IsBurstOff(const UlxSettings& settings, UlxShaderStage stage) {
    switch (stage) {
        case UlxShaderStage::Vertex:
            return settings.vsInstrBurstOff;
        case UlxShaderStage::Geometry:
            return settings.gsInstrBurstOff;
        case UlxShaderStage::TessControl:
            return settings.tcsInstrBurstOff;
        case UlxShaderStage::TessEvaluation:
            return settings.tesInstrBurstOff;
        default:
            return settings.fsCsInstrBurstOff;
    }
}

}  // namespace

PelkHwShader::~PelkHwShader() {
    UlxFree(inlineCode);
}

void PelkHwShader::Destroy(UlxContext* context) {
    // Releasing the memory takes a context, which the destructor doesn't have, so shaders must be
    // given up through here. The pointer is null if allocation failed or was never reached.
    if (shaderMem) shaderMem->DecRefCount(context);
    delete this;
}

PelkOutputLinkage PelkHwShader::LinkOutputs(const PelkFsHwMetadata*) const {
    return {};
}

UlxStatus PelkHwShader::CommonInit(const PelkHwShaderCreateData& data, u32 extraCodeSize) {
    const UlxSettings& settings = *data.context->settings;
    const UlxProgramHwMetadata& metadata = Metadata();
    // Counts whole units, since preloads and cache shares are measured in them. This must come
    // first: the allocation and the copy both take their sizes from instrUnits.
    instrUnits =
        u32(UlxDivideRoundUp(metadata.HwShaderLenInBytes() + extraCodeSize, kPelkInstructionUnitBytes));
    usesUavs = metadata.AnyUAVSet();
    InitConfig(settings);

    ULX_TRY(AllocateShaderBuf(data.context));
    return InitShaderBuf(data);
}

UlxStatus PelkHwShader::AllocateShaderBuf(UlxContext* context) {
    const UlxSettings& settings = *context->settings;
    // The buffer holds the code units, then the constants, then the padding from the settings.
    const u64 constantBytes = UlxAlignUp(u64(Metadata().CompilerDefCbSize()), kPelkInstructionUnitBytes);
    ULX_TRY(UlxGfxMem::Create(
        {
            .context = context,
            .size = u64(instrUnits) * kPelkInstructionUnitBytes + constantBytes + settings.shaderBufPadding,
            .alignment = settings.shaderBufAlignment,
            .type = UlxMemType::GLShader,
        },
        &shaderMem));
    gpuAddress = shaderMem->GpuAddress();
    // Left unset without constants, which Write and WriteLongLoads take as the sign that there are
    // none to load. InitShaderBuf must copy the constants to this same offset.
    if (constantBytes != 0) constantsAddress = gpuAddress + instrUnits * kPelkInstructionUnitBytes;
    return UlxStatus::Ok;
}

void PelkHwShader::InitConfig(const UlxSettings& settings) {
    using namespace PelkStageConfig;
    const UlxProgramHwMetadata& metadata = Metadata();
    const u32 full = metadata.NumFullVec4Gprs();
    const u32 half = metadata.NumHalfVec4Gprs();
    const bool canMerge = stage == UlxShaderStage::Vertex || stage == UlxShaderStage::Fragment ||
                          stage == UlxShaderStage::Compute;
    // Two half registers take the room of one full register. With 3 full and 9 half registers, a
    // merged pool lets them overlap and needs max(5, 3) = 5, while separate pools need 5 + 3 = 8.
    // The merged configuration states only the footprint, the other one both counts.
    if (canMerge && settings.mergedRegisterPool && metadata.UsesSingleRegisterPool()) {
        regFootprint = std::max(UlxDivideRoundUp(half, 2), full);
        config = kMergedRegisters(true) | kFullRegisters(regFootprint);
    } else {
        regFootprint = UlxDivideRoundUp(half, 2) + full;
        config = kHalfRegisters(half) | kFullRegisters(full);
    }
    config |= kCompilerValue(metadata.HwMetadata()->configValue);
}

UlxStatus PelkHwShader::InitShaderBuf(const PelkHwShaderCreateData& data) {
    const UlxProgramHwMetadata& metadata = Metadata();
    const u32 instrBytes = instrUnits * kPelkInstructionUnitBytes;
    // Allocated ahead of the mapping, so that a failure here leaves nothing to unmap.
    if (data.context->settings->inlineShaderInstructions) {
        inlineCode = UlxCallocArray<u32>(instrBytes / 4, UlxMemType::GLShader);
        if (!inlineCode) return UlxStatus::OutOfMemory;
    }
    u8* mapping = static_cast<u8*>(shaderMem->Map(data.context, 0, 0, UlxAccessType::Write));
    if (!mapping) return UlxStatus::OutOfMemory;
    // The code may end inside its last unit, and extraCodeSize may add more behind it; those bytes
    // stay zero.
    std::memset(mapping, 0, instrBytes);
    // With an inline copy the code is put together there first and then copied over, so that both
    // hold the same and the mapping is only written.
    CopyInstructions(data, inlineCode ? reinterpret_cast<u8*>(inlineCode) : mapping);
    if (inlineCode) std::memcpy(mapping, inlineCode, instrBytes);
    if (metadata.CompilerDefCbSize() != 0) {
        std::memcpy(mapping + instrBytes, metadata.CompilerDefCbHandle(), metadata.CompilerDefCbSize());
    }
    shaderMem->Unmap(data.context);
    return UlxStatus::Ok;
}

// Into zero-filled memory. The debug settings may dump them, or put others in their place.
void PelkHwShader::CopyInstructions(const PelkHwShaderCreateData& data, u8* to) const {
    const UlxSettings& settings = *data.context->settings;
    const void* code = Metadata().HwShaderPtr();
    const size_t size = size_t(Metadata().HwShaderLenInBytes());
    if (!code) return;

    const u32 id = data.shaderId;
    const int type = int(UlxHwShaderTypeOf(stage));
    // Dumps what the compiler delivered, before any replacement below. Shaders with id 0 are
    // neither dumped nor matched against the lists, but can still be nullified by their stage.
    if (id != 0 && settings.dumpShaderBinaries) {
        if (FILE* file = UlxOsUtils::OpenDataFile("wb", "ulx_shader_%08X_%d.bin", id, type)) {
            std::fwrite(code, 1, size, file);
            UlxOsUtils::CloseDataFile(file);
        }
    }
    auto note = [&](const char* what) {
        if (!settings.shaderCompilerLog) return;
        char line[32];
        UlxOsUtils::Snprintf(line, sizeof line, "%08X(%d) %s", id, type, what);
        UlxOsUtils::LogToFileThreaded("glsl_shader", line, true);
    };
    if (IsAfterLastLiveStage(settings, stage) || (id != 0 && IsListed(settings.nullifiedShaderIds, id))) {
        // The replacement has 24 bytes; shorter code gets only as many as it has itself. The rest
        // of the code stays zero.
        std::memcpy(to, kNullInstructions, std::min(size, sizeof kNullInstructions));
        note("Nullified");
    } else if (id != 0 && settings.shaderDebuggerMarks && IsListed(settings.shaderDebuggerIds, id) &&
               size >= sizeof kDebuggerMark) {
        std::memcpy(to, &kDebuggerMark, sizeof kDebuggerMark);
        // The mark moves the code back by 8 bytes, and the last 8 are left out so that the size
        // stays the same: of 128 bytes, the first 120 land at 8 to 127.
        std::memcpy(to + sizeof kDebuggerMark, code, size - sizeof kDebuggerMark);
        note("DBG OKAV shader");
    } else {
        std::memcpy(to, code, size);
    }
}

u32 PelkHwShader::DetermineBurstLenSize(u32 instrUnits, u32 cacheShare, bool limited) {
    const u32 longest = limited ? kLongestLimitedBurst : kLongestBurst;
    // Rounds down to a power of two and returns one less. For 20 units of code and a share of 26
    // that is 16, thus 15; with the limit it is 3. The lower bound of 1 makes an empty share yield
    // 0, as when bursts are off.
    return std::bit_floor(std::max(std::min({instrUnits, cacheShare, longest}), 1u)) - 1;
}

PelkStageSetup PelkHwShader::UpdateCacheDistribution(const PelkContext& context,
                                                     const UlxCachePartition& share) const {
    // Everything that depends on the share or the workarounds is decided here and not in
    // InitConfig, whose `config` holds for all shares. Code that doesn't fit its share isn't
    // preloaded at all, rather than in part.
    const bool limited = context.workarounds.Has(PelkErratum::BurstLength);
    return {
        .config = config | PelkStageConfig::kShortCode(instrUnits < kPelkInstructionCacheUnits) |
                  PelkStageConfig::kFitsCache(share.fits),
        .burst =
            IsBurstOff(*context.settings, stage) ? 0 : DetermineBurstLenSize(instrUnits, share.size, limited),
        .preloadUnits = share.fits ? std::min(share.size, instrUnits) : 0,
    };
}

void PelkHwShader::RecordRegs(PelkStageSetup* setup) const {
    setup->regs.Record([&](Pm4Writer& out) {
        WriteRegs(out, *setup);
        // A load from memory carries only an address, so it can be recorded. Inline code would
        // bring all its words along and is left to WriteLongLoads.
        if (setup->preloadUnits != 0 && !inlineCode) PelkLoadFromMemory(out, CodeRange(*setup), gpuAddress);
    });
}

PelkStateRange PelkHwShader::CodeRange(const PelkStageSetup& setup) const {
    return {PelkStage(stage).shaderBlock, PelkLoadState::kInstructions, 0, setup.preloadUnits};
}

void PelkHwShader::Write(PelkContext& context, UlxCmdBufType type, PelkSetDrawStateGroupId group,
                         const PelkStageSetup& setup) const {
    // The recorded registers come first, then the loads, all within the same state group.
    context.EmitState(type, group, [&](Pm4Writer& out) {
        out.Words(setup.regs.Words());
        if (inlineCode || constantsAddress) WriteLongLoads(out, setup);
    });
    // Needed with inline code too, since the commands still carry addresses in this memory.
    context.cmdMgr->GfxMemReferenced(shaderMem, UlxAccessType::Read);
}

void PelkHwShader::WriteCodeAddress(Pm4Writer& out, const PelkStageSetup& setup) const {
    // The burst length travels in the low bits of the address. The code must be aligned so that
    // these bits are 0, or clearing them would point the GPU in front of the shader.
    const u64 address = (gpuAddress & ~u64(PelkStageInstructions::kBurst.Mask())) |
                        PelkStageInstructions::kBurst(setup.burst);
    out.Regs(PelkStage(stage).codeReg, 0, Pm4RegisterAddress(address));
}

// The loads whose length has no limit, so that PelkStageSetup can't record them.
void PelkHwShader::WriteLongLoads(Pm4Writer& out, const PelkStageSetup& setup) const {
    if (setup.preloadUnits != 0 && inlineCode) {
        // The span counts 32-bit words. It stays inside inlineCode because preloadUnits never
        // exceeds instrUnits.
        PelkLoadInline(out, CodeRange(setup),
                       std::span(inlineCode, setup.preloadUnits * kPelkInstructionUnitBytes / 4));
    }
    if (!constantsAddress) return;
    WriteInternalCbBases(out);
    WriteCbPreload(out);
}

void PelkHwShader::WriteInternalCbBases(Pm4Writer& out) const {
    const PelkStageInfo& info = PelkStage(stage);
    const u32 slot = info.constantBufferTable * kPelkBufferAddressUnits + kVoskSlotCompilerDefined;
    // Fills four entries, the constants' address at the compiler's slot and zeros in the three
    // behind it.
    PelkLoadInline(out, {info.constantBufferBlock, PelkLoadState::kBufferAddresses, slot, 4},
                   Pm4Address{constantsAddress}, Pm4Address{0}, Pm4Address{0}, Pm4Address{0});
}

void PelkHwShader::WriteCbPreload(Pm4Writer& out) const {
    for (const VOSK_CONSTANT_CACHE_ENTRY& entry : Metadata().ConstBufferCacheEntries()) {
        // Only the compiler's own constants have an address that is known here, so entries that
        // draw on other buffers are passed over. A source of 6 reads from 24 bytes behind
        // constantsAddress.
        if (entry.buffer != kVoskSlotCompilerDefined) continue;
        // The source of these entries counts words.
        PelkLoadFromMemory(
            out, {PelkStage(stage).shaderBlock, PelkLoadState::kConstants, entry.destination, entry.size},
            constantsAddress + u64(entry.source) * 4);
    }
}

bool PelkAllowsWideWaves(const UlxSettings& settings) {
    return PelkWaveBasis(settings.shaderWaveSizeMode) != PelkWaveBasis::NarrowOnly;
}

bool PelkNullifiesShaders(const UlxSettings& settings) {
    // The fragment stage is the last, so it is dropped whenever the setting drops any stage in
    // front of it. Shaders nullified by their id don't count here.
    return IsAfterLastLiveStage(settings, UlxShaderStage::Fragment);
}
