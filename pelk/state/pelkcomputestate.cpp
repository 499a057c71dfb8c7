/*
 * Brings the compute state of the GPU up to date for a dispatch, inline in the command buffer.
 * ValidateComputeState takes the dirty bits, first runs the steps that may fail, and then writes
 * registers, constants, storage and textures as the bits and the results of those steps require. A
 * failed step puts the bits back, and Succeeds also marks the dispatch as skipped.
 * WriteCurrentCsStates writes the state again without validating it, so it relies on what an
 * earlier validation has left in the shared topics.
 */
#include "pelk/state/pelkcomputestate.h"

#include "log/scope/ulxgpuscope.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/state/pelkstate.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/tiling/ulxbuckets.h"

namespace {
constexpr PelkWork kWork = PelkWork::Dispatch;
}

void PelkComputeState::ValidateComputeState(UlxCmdBufType type) {
    using namespace UlxComputeDirty;
    // Cleared before the work starts, so that a bit raised by the steps below survives for the
    // next validation.
    const u32 dirty = std::exchange(api.computeDirtyBits, 0);
    const bool program = dirty & kProgram;

    // What may fail, or blit, comes before anything is written.
    const bool blocks = (dirty & (kStorageBuffers | kProgram)) && state.storage.UsesStorageBlocks(kWork);
    // The chain stops at the first failure: if the images fail, neither the shader nor the storage
    // buffers are prepared.
    const bool prepared = (!(dirty & kImages) || state.storage.ValidateImgTexObjects(kWork)) &&
                          (!program || ValidateComputeShader()) &&
                          (!blocks || Succeeds(state.storage.PrepareBufferBlocks(kWork)));
    if (!prepared) {
        // Added to bits raised in the meantime. The next call repeats the whole set, including the
        // steps that had succeeded.
        api.computeDirtyBits |= dirty;
        return;
    }
    const bool lengths = blocks && state.storage.ValidateBufferBlocks(kWork);
    if (dirty & kTextures) state.textures.ValidateTexSamplers(kWork);
    // Not reset when nothing changed, so a change is remembered over several validations until
    // TakeImageChange clears it.
    if (dirty & (kTextures | kImages)) imagesChanged = true;

    if (program) {
        WriteShaderControlRegs(type);
        WriteComputeShader(type);
        if (context.gpuScope) context.gpuScope->ProgramInternal(Pipeline(), type);
    }
    if (program || lengths || (dirty & (kNamedConstants | kUniformBuffers | kWorkGroups | kTextures))) {
        state.constants.Upload(kWork, PelkConstants::kAll);
        state.constants.WriteConstants(type, kWork, PelkConstants::kAll);
    }
    if (blocks || (dirty & kImages)) state.storage.WriteUav(type, kWork);
    if (dirty & (kTextures | kImages | kProgram)) {
        state.textures.ValidateTpTextSize(kWork);
        state.textures.WriteComputeTextures(type);
    }
    if (context.buckets->recorded.Has(UlxRecorded::kComputePreambleDue))
        state.textures.ReferenceForPreamble(kWork);
}

bool PelkComputeState::ValidateComputeShader() {
    u32& waveControl = state.shaders.waveControl;
    const u32 config = Pipeline().Setup(UlxShaderStage::Compute).config;
    PelkWaveControl::kCsSingleSet.Set(waveControl, settings.csWaveSizeFlag);
    PelkWaveControl::kCsWide.Set(waveControl, PelkStageConfig::kWideWaves.Get(config));

    return Succeeds(state.privateMemory.ValidateComputeShaderPrivateMem(settings.csWaveSizeFlag));
}

bool PelkComputeState::Succeeds(UlxStatus memoryStatus) {
    if (memoryStatus == UlxStatus::Ok) return true;
    context.SetError(memoryStatus);
    context.dispatchSkipMask |= UlxDispatchSkip::kPrivateMemory;
    return false;
}

void PelkComputeState::WriteShaderControlRegs(UlxCmdBufType type) {
    Pm4EmitRegs(context.cmdMgr, type, PelkReg::ShaderControl,
                PelkShaderControl::kBit9(settings.staticRegE580Bit9));
    Pm4EmitRegs(context.cmdMgr, type, PelkReg::VaryingControl, 0);
}

void PelkComputeState::WriteComputeShader(UlxCmdBufType type) {
    state.shaders.WriteWaveControl(type);
    Pm4EmitRegs(context.cmdMgr, type, PelkReg::CsConfig, Pipeline().Setup(UlxShaderStage::Compute).config);
    Pipeline().WriteCsPipeline(context, type);
    state.privateMemory.WriteShaderPrivateMemState(type, kWork);
}

void PelkComputeState::WriteCurrentCsStates(UlxCmdBufType type) {
    WriteShaderControlRegs(type);
    WriteComputeShader(type);
    state.textures.WriteComputeTextures(type);
    // With no kinds requested, Upload copies only those that ForgetUploads has dropped; the other
    // copies are used again.
    state.constants.Upload(kWork, 0);
    state.constants.WriteConstants(type, kWork, PelkConstants::kAll);
    state.storage.WriteUav(type, kWork);
}
