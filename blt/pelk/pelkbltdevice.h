#pragma once

#include "blt/bltdevice.h"
#include "blt/pelk/pelkbltchip.h"
#include "blt/pelk/pelkbltshader.h"
#include "blt/pelk/pelkblttemplates.h"
#include "blt/pelk/pelkbltwriter.h"

// The blit device of the Pelk GPUs. They have three engines, which it offers in this order:
//
//   - the resolve engine clears, or copies to the same place, in cells of 16 x 4 pixels;
//   - the K2D engine (pelkbltk2d.h) moves, converts and scales single-sampled rectangles in memory;
//   - the 3D pipe draws rectangles with one of the blit programs (pelkbltshader.h), and can do nearly
//   anything.
//
// A file for each kind of operation decides what the engines can do and in which order state is set; the
// words themselves are PelkBltWriter's. Surfaces that need another format for a blit are retyped as local
// copies.
class PelkBltDevice final : public BltDevice {
public:
    // Null when memory is short.
    static PelkBltDevice* CreateObject(BltSysMem* sysMem, BltSyncUtils* syncUtils) {
        return new (sysMem) PelkBltDevice(sysMem, syncUtils);
    }
    ~PelkBltDevice() override;

    u32 MinSwCopyHeightAlignment() const override;
    u32 HwTextureWidthHeightLimit() const override;
    u32 HwScissorWidthHeightLimit() const override;
    u32 HwTextureGpuAddrAlignment() const override;
    u32 HwColorBufferGpuAddrAlignment() const override;
    u32 HwSurfaceWidthAlignment() const override;
    u32 MaxRects(u32 words, u32 wordsPerRect) const override;
    u32 SizeOfFullCcuCache() const { return Chip().ccuCacheSize; }

    BltPixelPlace GenTiledRowCol(const BltSurface& surface, u32 y, u32 x, u32 sample) const override;
    BltStatus ExecFastSwCopyLinearInputMacroTiledOutput(const BltExecSwCopy&) const override;
    BltStatus ExecFastSwCopyMacroTiledInputLinearOutput(const BltExecSwCopy&) const override;

private:
    using BltDevice::BltDevice;

    BltStatus HwInit() override;
    BltStatus HwStaticSetup(const BltStaticSetup&, Pm4Writer&) override;
    void HwExecPostBltSync(BltLibEngine, Pm4Writer&) override;

    u32 HwGetEngineSupportColorFill(BltEngines, BltExecColorFill&) override;
    BltStatus HwSetupColorFill(const BltSetupColorFill&, Pm4Writer&) override;
    BltStatus HwExecColorFill(const BltExecColorFill&, Pm4Writer&) override;

    u32 HwGetEngineSupportDepthFill(BltEngines, BltExecDepthFill&) override;
    BltStatus HwSetupDepthFill(const BltSetupDepthFill&, Pm4Writer&) override;
    BltStatus HwExecDepthFill(const BltExecDepthFill&, Pm4Writer&) override;

    bool HwCheckHwCopySupport(const BltExecHwCopy&) override;
    u32 HwGetEngineSupportCopy(BltEngines, const BltExecHwCopy&, BltUnsupportedOp* reason) override;
    BltStatus HwSetupCopy(const BltSetupCopy&, Pm4Writer&) override;
    BltStatus HwExecCopy(const BltExecHwCopy&, Pm4Writer&) override;

    u32 HwGetEngineSupportLoad(BltEngines, BltExecLoad&) override;
    BltStatus HwSetupLoad(const BltSetupLoad&, Pm4Writer&) override;
    BltStatus HwExecLoad(const BltExecLoad&, Pm4Writer&) override;

    u32 HwGetEngineSupportStore(BltEngines, BltExecStore&, bool* canClear) override;
    BltStatus HwSetupStore(const BltSetupStore&, Pm4Writer&) override;
    BltStatus HwExecStore(const BltExecStore&, Pm4Writer&) override;

    bool HwCheckHwResolveSupport(const BltExecResolve&) override;
    u32 HwGetEngineSupportResolve(BltEngines, const BltExecResolve&) override;
    BltStatus HwSetupResolve(const BltSetupResolve&, Pm4Writer&) override;
    BltStatus HwExecResolve(const BltExecResolve&, Pm4Writer&) override;

    bool HwCheckHwMsaaUpsampleSupport(const BltExecMsaaUpsample&) override;
    u32 HwGetEngineSupportMsaaUpsample(BltEngines, const BltExecMsaaUpsample&) override;
    BltStatus HwSetupMsaaUpsample(const BltSetupMsaaUpsample&, Pm4Writer&) override;
    BltStatus HwExecMsaaUpsample(const BltExecMsaaUpsample&, Pm4Writer&) override;

    u32 HwGetEngineSupportDecompress(BltEngines, const BltExecDecompress&) override;
    BltStatus HwExecDecompress(const BltExecDecompress&, Pm4Writer&) override;

    BltStatus HwSetupClearType(const BltSetupClearType&, Pm4Writer&) override;
    BltStatus HwExecClearType(const BltExecClearType&, Pm4Writer&) override;
    BltStatus HwExecLensCorrection(const BltExecLensCorrection&, Pm4Writer&) override;

    // Lists the engines that can do an operation, best first, as far as there is room.
    struct EngineOffer {
        bool resolve = false;
        bool k2d = false;
        bool pipe3D = false;
    };
    static u32 ListEngines(BltEngines engines, EngineOffer offer);

    // Runs `write` with the program, unless that can't be built.
    template <class Write>
    BltStatus WithProgram(PelkBltShaderProgram index, Pm4Writer& words, Write write) {
        PelkBltShaderPgm* program = shaderMgr->GetShaderProgram(index);
        if (!program) return BltStatus::NoProgram;
        PelkBltWriter out = WriterOf(words);
        write(out, program);
        return BltStatus::Ok;
    }
    PelkBltWriter WriterOf(Pm4Writer& words) { return {words, hw, &dirtyState}; }
    PelkBltChip Chip() const { return PelkBltChip(hw); }
    bool CanUseK2d() const { return Chip().hasK2d && !hw.devOptions.noK2dColorFill; }

    PelkBltShaderMgr* shaderMgr = nullptr;
    u32 bankBit = 0;  // the highest of the memory
    PelkBltTemplates templates;
};
