/*
 * Turns the record of a compute shader into register values and writes them out. Init works out
 * the wave width, group size, system value registers and shared memory limits once. WriteRegs only
 * copies the results, so one Init serves repeated writes.
 */
#include "pelk/context/pelkcontext.h"
#include "pelk/shader/pelkhwstageshaders.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/util/ulxrounding.h"

namespace {
constexpr u32 kSharedMemoryKilobytes = 32;
constexpr u32 kMostResidentGroups = 16;
}  // namespace

UlxStatus PelkHwComputeShader::Init(const PelkHwShaderCreateData& data) {
    ULX_TRY(CommonInit(data));
    const UlxSettings& settings = *data.context->settings;
    const VOSK_COMPUTE_DATA& compute = metadata.Stage();

    const auto [x, y, z] = compute.localSize;
    // Widened before multiplying, so that the product isn't cut to 32 bits.
    const u64 invocations = u64(x) * y * z;
    // Above 512 invocations the record's flag is enough, whatever the settings say. From 257 up,
    // wide waves also need the settings' consent and a small enough register footprint.
    const bool needsWide = invocations > 512 && (compute.controlFlags & kVoskComputeWideWaves);
    const bool gainsByWide =
        invocations > 256 && PelkAllowsWideWaves(settings) && RegFootprint() <= settings.fsRegFootprintLimit;
    config |= PelkStageConfig::kWideWaves(needsWide || gainsByWide) |
              PelkStageConfig::kCsBarrier(bool(compute.controlFlags & kVoskComputeBarrier));

    // The fields hold each dimension less one, so no dimension may be 0.
    localSize = PelkCsLocalSize::kDimensions(3) | PelkCsLocalSize::kLastX(x - 1) |
                PelkCsLocalSize::kLastY(y - 1) | PelkCsLocalSize::kLastZ(z - 1);
    using namespace PelkCsSystemValues;
    systemValues = kInvocationId(compute.localInvocationIdReg) |
                   kInvocationIndex(compute.localInvocationIndexReg) | kUnused(kPelkNoRegister) |
                   kWorkGroupId(compute.workGroupIdReg);
    groupControl = kTiledGroups(!metadata.AreKernelDimensionsLinear() &&
                                PelkCLRasMode(settings.csNonLinearMode) == PelkCLRasMode::Tiled);

    if (settings.csSharedMemoryControl) {
        const u32 bytes = compute.sharedMemorySize;
        // For 5000 bytes, 32768 / 5000 gives 6 groups, stored as 5, and 5 kilobytes, stored as 4.
        // Without shared memory the division is skipped, and 16 groups and 2 kilobytes apply.
        const u32 groups = bytes ? kSharedMemoryKilobytes * 1024 / bytes : kMostResidentGroups;
        const u32 lastGroup = std::clamp(groups, 1u, kMostResidentGroups) - 1;
        const u32 kilobytes = std::clamp(UlxDivideRoundUp(bytes, 1024), 2u, kSharedMemoryKilobytes);
        groupControl |= kLastSharedGroup(lastGroup);
        sharedMemory =
            PelkCsSharedMemory::kLastGroup(lastGroup) | PelkCsSharedMemory::kLastKilobyte(kilobytes - 1);
    }
    return UlxStatus::Ok;
}

void PelkHwComputeShader::WriteRegs(Pm4Writer& out, const PelkStageSetup& setup) const {
    out.Regs(PelkReg::CsLocalSize, localSize);
    WriteCodeAddress(out, setup);
    out.Regs(PelkReg::CsSharedMemory, sharedMemory);
    out.Regs(PelkReg::CsSystemValues, systemValues, groupControl);
    out.Regs(PelkReg::CsGroupCounts, 1, 1, 1);
}
