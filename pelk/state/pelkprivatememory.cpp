/*
 * Turns what a pipeline needs in scratch space and call stack into a memory layout for its shader
 * stages, and into the size of the block behind it. Validation runs first: it fills the two words
 * of each stage and grows the block if that is too small. Writing then emits those words around
 * the block's address, so it has to follow validation, which may have replaced the block.
 */
#include "pelk/state/pelkprivatememory.h"

#include "pelk/context/pelkcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/util/ulxrounding.h"

using namespace PelkPrivateMemoryRegs;

namespace {
constexpr u64 kFiberUnit = 512;
constexpr u64 kStackUnit = 16;
constexpr u64 kPage = 4096;
constexpr u64 kWavesOfSlot = 16;
constexpr u64 kWideWave = 64, kNarrowWave = 32;

// A wave has the scratch memory of its fibers, then its call stack.
u32 LayoutWord(u64 fiberBytes, u64 fibers, u64 stackBytes) {
    // The stack begins behind the scratch memory of all fibers, counted in units of 128 bytes: 64
    // fibers of 512 bytes take 32768, which gives an offset of 256.
    return kFiberSize(fiberBytes / kFiberUnit) | kStackOffset(fiberBytes * fibers / 128) |
           kStackSize(stackBytes / kStackUnit);
}
u64 SlotSize(u64 fiberBytes, u64 fibers, u64 stackBytes) {
    // With 512 bytes for each of 64 fibers and a stack of 16 bytes, 16 waves take 524544 bytes,
    // which rounds up to 129 pages. No needs at all give 0.
    return UlxAlignUp(kWavesOfSlot * (stackBytes + fibers * fiberBytes), kPage);
}
u64 FiberBytes(const PelkPipelineNeeds& needs) {
    return UlxAlignUp(4 * u64(needs.scratchDwords), kFiberUnit);
}
}  // namespace

PelkPrivateMemory::~PelkPrivateMemory() {
    if (memory) memory->DecRefCount(&context);
}

// Recorded commands keep the block that they were given. The state that names it is written again, as all is
// whenever draws and dispatches take turns.
UlxStatus PelkPrivateMemory::ResizeShaderPrivateMemory(u64 size) {
    // A smaller request keeps the present block, so its size never goes down.
    if (memory && memory->RequestedSize() >= size) return UlxStatus::Ok;
    UlxGfxMem* larger;
    ULX_TRY(UlxGfxMem::Create({.context = &context,
                               .size = size,
                               .alignment = kPage,
                               .type = UlxMemType::GLShaderPrivateMem,
                               .protectedContent = context.traits.protectedContent},
                              &larger));
    // The old block is given up only after the new one exists, so a failed allocation leaves the
    // old one in use.
    if (memory) memory->DecRefCount(&context);
    memory = larger;
    return UlxStatus::Ok;
}

UlxStatus PelkPrivateMemory::ValidateShaderPrivateMem() {
    const PelkPipelineNeeds& needs = Pipeline().Needs(PelkWork::Draw);
    const u64 fiberBytes = FiberBytes(needs);
    const u64 nesting = needs.stackNesting;
    // Clearing from index 0 relies on the draw stages being the lowest values of UlxShaderStage.
    // The zeros remain if nothing is needed or the allocation fails.
    std::fill_n(layouts, PelkStagesOf(PelkWork::Draw).size(), 0);
    std::fill_n(sizes, PelkStagesOf(PelkWork::Draw).size(), 0);
    if (fiberBytes == 0 && nesting == 0) return UlxStatus::Ok;

    // A nesting of 1 gives 16 bytes and 2 gives 32; the erratum adds 32 more.
    const u64 stackBytes = UlxAlignUp(4 * nesting + 12, kStackUnit) +
                           (context.workarounds.Has(PelkErratum::CallStackAddress) ? 2 * kStackUnit : 0);
    // The stages share one layout, so a fragment shader that may run wide makes it 64 fibers for
    // all of them.
    const u64 fibers = Pipeline().FragmentShader() && PelkAllowsWideWaves(settings) ? kWideWave : kNarrowWave;
    const u64 slotSize = SlotSize(fiberBytes, fibers, stackBytes);
    ULX_TRY(ResizeShaderPrivateMemory(slotSize * std::max(settings.coreCount, 1u)));
    for (UlxShaderStage stage : PelkStagesOf(PelkWork::Draw)) {
        const PelkHwShader* shader = Pipeline().Shader(stage);
        layouts[u32(stage)] = LayoutWord(fiberBytes, fibers, stackBytes);
        sizes[u32(stage)] =
            kSlotPages(slotSize / kPage) | kPerWave(!shader || !shader->Metadata().PreferPerFiberMode());
    }
    return UlxStatus::Ok;
}

UlxStatus PelkPrivateMemory::ValidateComputeShaderPrivateMem(bool singleSet) {
    constexpr u32 kStage = u32(UlxShaderStage::Compute);
    constexpr u64 kSets = 4;
    const UlxProgramHwMetadata& shader = Pipeline().ComputeShader()->Metadata();
    const PelkPipelineNeeds& needs = Pipeline().Needs(PelkWork::Dispatch);
    // Unlike for draws, a nesting of 0 gives no stack here, so the slot size is 0 exactly when no
    // scratch memory is needed either.
    const u64 stackBytes = UlxAlignUp(4 * u64(needs.stackNesting), kStackUnit);
    const u64 slotSize = SlotSize(FiberBytes(needs), kWideWave, stackBytes);
    layouts[kStage] = sizes[kStage] = 0;
    if (slotSize == 0) return UlxStatus::Ok;
    ULX_TRY(ResizeShaderPrivateMemory(slotSize * (singleSet ? 1 : kSets)));
    layouts[kStage] = LayoutWord(FiberBytes(needs), kWideWave, stackBytes);
    sizes[kStage] = kSlotPages(slotSize / kPage) | kPerWave(!shader.PreferPerFiberMode());
    return UlxStatus::Ok;
}

void PelkPrivateMemory::WriteShaderPrivateMemState(UlxCmdBufType type, PelkWork work) {
    if (!memory) return;
    const auto group = work == PelkWork::Draw ? PelkSetDrawStateGroupId::PrivateMemory : kPelkNoGroup;
    context.EmitState(type, group, [&](Pm4Writer& out) {
        for (UlxShaderStage stage : PelkStagesOf(work)) {
            const u32 size = sizes[u32(stage)];
            // The block may exist only because the other kind of work needed it; a stage whose
            // size word is 0 gets address 0.
            out.Regs(PelkStage(stage).privateMemoryReg, layouts[u32(stage)],
                     Pm4RegisterAddress(size ? memory->GpuAddress() : 0), size);
        }
    });
    context.cmdMgr->GfxMemReferenced(memory, UlxAccessType::ReadWrite | UlxAccessType::ByShader);
}
