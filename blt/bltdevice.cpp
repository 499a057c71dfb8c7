/*
 * Builds and tears down a device and puts the generation-independent layer in front of the Hw...
 * operations. Create makes the heap first, then the optional thread support and the device; Init
 * completes the device and ends with HwInit, and Destroy releases the heap last. Engine queries
 * turn down a call without room, and some also a record that fails its general check, before the
 * hardware is asked. The static helpers at the end keep no state.
 */
#include "blt/bltdevice.h"

#include <algorithm>
#include <utility>

#include "blt/bltworkerpool.h"
#include "ulx/format/ulxpixelformatinfo.h"

namespace {
constexpr u32 kShaderMemoryBytes = 20480;

// A pass of a buffer copy starts at an aligned address, some elements in front of its first one.
constexpr u32 kPassMargin = 1024;
}  // namespace

BltStatus BltDevice::Create(BltCreate* create) {
    create->device = nullptr;
    const BltSysMemCreate& memory = create->memory;
    if (!memory.client || !memory.allocSysMem || !memory.freeSysMem) return BltStatus::Missing;
    if (create->hw.familyCode != kBltFamilyPelk) return BltStatus::OutOfMemory;

    BltSysMem* sysMem = BltSysMem::Create(memory);
    if (!sysMem) return BltStatus::OutOfMemory;
    // Without it the device copies on one thread.
    BltSyncUtils* syncUtils =
        create->sync.IsComplete() ? BltSyncUtils::Create(sysMem, memory.client, create->sync) : nullptr;
    BltDevice* device = PelkCreate(sysMem, syncUtils);
    // Nothing owns the heap and syncUtils yet, so they are undone here, the heap last because
    // syncUtils was made from it.
    if (!device) {
        if (syncUtils) syncUtils->Destroy();
        sysMem->Destroy();
        return BltStatus::OutOfMemory;
    }

    // From here on the device owns both: when Init fails, Destroy releases them too, and
    // create->device stays null.
    const BltStatus status = device->Init(*create);
    if (status == BltStatus::Ok) {
        create->device = device;
    } else {
        device->Destroy();
    }
    return status;
}

BltStatus BltDevice::Init(const BltCreate& create) {
    hw = create.hw;
    // Leaves room for the elements in front of a pass: limits of 16384 and 8192 give 8192 - 1024 =
    // 7168. Both limits must be above the margin, or the unsigned result wraps.
    maxWorkSize = std::min(HwTextureWidthHeightLimit(), HwScissorWidthHeightLimit()) - kPassMargin;
    if (syncUtils) workerPool = BltWorkerPool::Create(this, syncUtils, create.logSystem);

    const BltMemDesc& shaders = hw.shaderMem;
    const u32 needed = MinShaderVidMemNeededInBytes(hw.familyCode);
    if (needed && (shaders.size < needed || !shaders.cpuAddress || !shaders.gpuAddress))
        return BltStatus::Invalid;
    return HwInit();
}

void BltDevice::Destroy() {
    // Kept in a local because the member is gone after delete this, while the heap has to go last.
    BltSysMem* heap = sysMem;
    delete workerPool;
    if (syncUtils) syncUtils->Destroy();
    delete this;
    heap->Destroy();
}

u32 BltDevice::MinShaderVidMemNeededInBytes(u32 familyCode) {
    return familyCode == kBltFamilyWithShaderMemory ? kShaderMemoryBytes : 0;
}

u32 BltDevice::GetEngineSupportColorFill(BltEngines engines, BltExecColorFill& exec) {
    return engines.empty() ? 0 : HwGetEngineSupportColorFill(engines, exec);
}

u32 BltDevice::GetEngineSupportDepthFill(BltEngines engines, BltExecDepthFill& exec) {
    return engines.empty() ? 0 : HwGetEngineSupportDepthFill(engines, exec);
}

u32 BltDevice::GetEngineSupportCopy(BltEngines engines, const BltExecHwCopy& exec, BltUnsupportedOp* reason) {
    *reason = BltUnsupportedOp::None;
    // A refusal before the hardware is asked leaves the reason at None.
    return engines.empty() || !CheckHwCopySupport(exec) ? 0 : HwGetEngineSupportCopy(engines, exec, reason);
}

u32 BltDevice::GetEngineSupportLoad(BltEngines engines, BltExecLoad& exec) {
    return engines.empty() ? 0 : HwGetEngineSupportLoad(engines, exec);
}

u32 BltDevice::GetEngineSupportStore(BltEngines engines, BltExecStore& exec, bool* canClear) {
    bool answer = false;
    const u32 count = engines.empty() ? 0 : HwGetEngineSupportStore(engines, exec, &answer);
    if (canClear) *canClear = answer;
    return count;
}

u32 BltDevice::GetEngineSupportResolve(BltEngines engines, const BltExecResolve& exec) {
    return engines.empty() || !CheckHwResolveSupport(exec) ? 0 : HwGetEngineSupportResolve(engines, exec);
}

u32 BltDevice::GetEngineSupportMsaaUpsample(BltEngines engines, const BltExecMsaaUpsample& exec) {
    if (engines.empty() || !CheckHwMsaaUpsampleSupport(exec)) return 0;
    return HwGetEngineSupportMsaaUpsample(engines, exec);
}

u32 BltDevice::GetEngineSupportDecompress(BltEngines engines, const BltExecDecompress& exec) {
    return engines.empty() ? 0 : HwGetEngineSupportDecompress(engines, exec);
}

BltStatus BltDevice::WriteStore(const BltExecStore& exec, Pm4Writer& out) {
    if (!exec.clearOnStore || !exec.colorClear) return HwExecStore(exec, out);
    // The client's record is const, so the colour is converted in a copy. The store points to that
    // local, which is valid until HwExecStore has returned.
    BltExecColorFill clear = *exec.colorClear;
    BltColorValidateMacrotype(&clear.color, exec.srcSurface.format, exec.srcSurface.yuv);
    BltExecStore store = exec;
    store.colorClear = &clear;
    return HwExecStore(store, out);
}

// Runs the same function as ExecPostBltSync, which checks no room: the caller must have reserved
// this many words at its cursor.
u32 BltDevice::SizeOfPostBltSync(BltLibEngine engine) {
    Pm4Writer counter;
    HwExecPostBltSync(engine, counter);
    return counter.Size();
}

u32* BltDevice::ExecPostBltSync(u32* cursor, BltLibEngine engine) {
    Pm4Writer out(cursor);
    HwExecPostBltSync(engine, out);
    return out.Position();
}

// Rows count as edges here: with a height of 100, 10 and 30 become 90 and 70, so their order is
// reversed.
void BltDevice::AdjustForOrigin(BltSurfaceOrigin origin, u32 height, i32* first, i32* second) {
    if (origin == BltSurfaceOrigin::TopDown) return;
    *first = i32(height) - *first;
    *second = i32(height) - *second;
}

// Without a rotation nothing changes, not even the edges. Quarter turns keep their rotation and
// just have the edges exchanged.
void BltDevice::AdjustForInvert(ZEBROTATION* rotation, i32* first, i32* second, bool invert) {
    if (!invert || !rotation) return;
    if (first && second) std::swap(*first, *second);
    if (*rotation == ZEBROTATION_0) {
        *rotation = ZEBROTATION_180;
    } else if (*rotation == ZEBROTATION_180) {
        *rotation = ZEBROTATION_0;
    }
}

bool BltDevice::DxKmdBlendTypeToBltBlendType(const DxKmdBlend& blend, BltBlendState* state) {
    using enum BltBlendFactor;
    // Constant alpha counts when neither other mode is set: 51 becomes 51 / 255 = 0.2 and weighs
    // source against destination as 0.2 to 0.8. Otherwise constantColor keeps what the caller put
    // there.
    const bool isConstant = blend.useConstantAlpha && !blend.perPixelAlpha && !blend.premultiplied;
    if (isConstant) state->constantColor[3] = blend.constantAlpha * (1.0f / 255);
    state->colorOp = state->alphaOp = BltBlendOp::Add;
    state->srcColorFactor = isConstant ? ConstantAlpha : blend.perPixelAlpha ? SrcAlpha : One;
    state->dstColorFactor = isConstant ? InvConstantAlpha : InvSrcAlpha;
    // Zero and One carry the destination's alpha through unchanged. Else alpha is weighted like
    // colour, so the colour factors have to be set first.
    state->srcAlphaFactor = blend.keepDstAlpha ? Zero : state->srcColorFactor;
    state->dstAlphaFactor = blend.keepDstAlpha ? One : state->dstColorFactor;
    return blend.keepDstAlpha;
}

BltExecHwCopy BltDevice::ConvertDecompressArgsToHwCopyArgs(const BltExecDecompress& exec,
                                                           UlxRect (&rects)[2]) {
    const BltSurface &src = *exec.srcSurface, &dst = *exec.dstSurface;
    rects[0] = src.ImageRect();
    rects[1] = dst.ImageRect();

    BltExecHwCopy copy;
    copy.srcSurface = &src;
    copy.dstSurface = &dst;
    copy.srcRects = {&rects[0], 1};
    copy.dstRects = {&rects[1], 1};
    copy.engine = exec.engine;
    copy.cmdBuf = exec.cmdBuf;
    return copy;
}

BltSetupCopy BltDevice::ConvertDecompressArgsToSetupCopyArgs(const BltExecDecompress& exec) {
    return {.srcSurface = exec.srcSurface,
            .dstSurface = exec.dstSurface,
            .engine = exec.engine,
            .cmdBuf = exec.cmdBuf};
}
