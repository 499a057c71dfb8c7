#pragma once

#include "blt/bltclient.h"
#include "blt/bltrequests.h"
#include "pelk/packet/pelkpm4writer.h"

class BltWorkerPool;

// Room for the answer of an engine query.
using BltEngines = std::span<BltLibEngine>;
constexpr u32 kBltEngineCount = u32(BltLibEngine::Count);

// Fills and copies images, by writing GPU commands into the client's stream or on the CPU. A GPU generation
// implements the Hw... operations; clients call the others, which add what all generations share. The device
// never submits anything. Every operation of the GPU goes the same way:
//
//     BltLibEngine engines[kBltEngineCount];  // best first
//     if (device->GetEngineSupportLoad(engines, load) == 0) return;
//     setup.engine = load.engine = engines[0];
//     BltCmdBufDesc space = Reserve(device->SizeOf(setup) + device->SizeOf(load));
//     setup.cmdBuf = load.cmdBuf = &space;
//     BLT_TRY(device->Write(setup));
//     BLT_TRY(device->Write(load));
//
// Sizes are exact, in 32-bit words. Afterwards GetDirtyState tells which registers were overwritten.
class BltDevice : public BltBase {
public:
    // Puts the device into create->device, or null. Missing: the client's handle or a memory callback.
    static BltStatus Create(BltCreate* create);
    void Destroy();
    static u32 MinShaderVidMemNeededInBytes(u32 familyCode);

    // --- On the GPU

    // The type of a record says what is to be done. The parts of a BltExecFill come with their setups.
    template <class Record>
    u32 SizeOf(const Record& record) {
        return Count(WriterOf(record), record);
    }
    template <class Record>
    BltStatus Write(const Record& record) {
        // What failed for want of memory while the client asked for the size may succeed now.
        if (SizeOf(record) > record.cmdBuf->remaining) return BltStatus::Invalid;
        Pm4Writer out(record.cmdBuf->cursor);
        BLT_TRY((this->*WriterOf(record))(record, out));
        record.cmdBuf->Advance(out.Size());
        return BltStatus::Ok;
    }

    // A colour fill may reach beyond the scissor limit if its surface is one long row, a buffer.
    u32 GetEngineSupportColorFill(BltEngines engines, BltExecColorFill& exec);

    u32 GetEngineSupportDepthFill(BltEngines engines, BltExecDepthFill& exec);

    // A copy between long rows is written as several passes.
    bool CheckHwCopySupport(const BltExecHwCopy& exec);
    bool CheckHwBufCopySupport(const BltExecHwCopy& exec) const;
    u32 GetEngineSupportCopy(BltEngines engines, const BltExecHwCopy& exec, BltUnsupportedOp* reason);

    u32 GetEngineSupportLoad(BltEngines engines, BltExecLoad& exec);

    // `canClear`, unless it is null, tells whether the resolve engine can do the store's clear.
    u32 GetEngineSupportStore(BltEngines engines, BltExecStore& exec, bool* canClear);

    bool CheckHwResolveSupport(const BltExecResolve& exec) { return HwCheckHwResolveSupport(exec); }
    u32 GetEngineSupportResolve(BltEngines engines, const BltExecResolve& exec);

    bool CheckHwMsaaUpsampleSupport(const BltExecMsaaUpsample& exec) {
        return HwCheckHwMsaaUpsampleSupport(exec);
    }
    u32 GetEngineSupportMsaaUpsample(BltEngines engines, const BltExecMsaaUpsample& exec);

    u32 GetEngineSupportDecompress(BltEngines engines, const BltExecDecompress& exec);

    // Makes what an engine wrote visible to later work. Returns the position behind the commands.
    u32 SizeOfPostBltSync(BltLibEngine engine);
    u32* ExecPostBltSync(u32* cursor, BltLibEngine engine);

    BltDirtyState HwGetDirtyState() const { return dirtyState; }
    void HwClearDirtyState() { dirtyState = {}; }

    // --- On the CPU, on surfaces whose planes have a cpuAddress. Missing when they haven't.

    BltStatus ExecSwColorFill(const BltExecColorFill& exec) const;
    BltStatus ExecSwDepthFill(const BltExecDepthFill& exec) const;
    // Invalid when the formats can't be copied that way. One copy at a time.
    BltStatus ExecSwCopy(const BltExecSwCopy& exec);
    // ExecSwCopy on the calling thread, and with planar depth formats as they are. Any number at a time.
    BltStatus ExecSwCopyInternal(const BltExecSwCopy& exec) const;
    BltStatus ExecSwMsaaDownsample(const BltExecResolve& exec) const;
    BltStatus ExecSwMsaaUpsample(const BltExecMsaaUpsample& exec) const;
    BltStatus ExecSwClearType(const BltExecClearType& exec) const;
    BltStatus Compare(BltExecCompare* exec) const;

    // Sets the fourth byte of all pixels in the destination rectangles to "opaque". Invalid unless the
    // destination is top-down and has one sample.
    static BltStatus ExecFastAlphaFill(const BltExecSwCopy& exec);
    // The fourth byte that stands for "opaque".
    static u8 Fast24bppTo32bppConversionDefaultAlpha(_ZEBPIXELFORMAT format);

    // --- What a GPU generation tells of itself

    // Threads that copy side by side part at multiples of this many rows.
    virtual u32 MinSwCopyHeightAlignment() const = 0;
    virtual u32 HwTextureWidthHeightLimit() const = 0;
    virtual u32 HwScissorWidthHeightLimit() const = 0;
    virtual u32 HwTextureGpuAddrAlignment() const = 0;
    virtual u32 HwColorBufferGpuAddrAlignment() const = 0;
    virtual u32 HwSurfaceWidthAlignment() const = 0;
    // The pairs of rectangles for which that many words have room.
    virtual u32 MaxRects(u32 words, u32 wordsPerRect) const = 0;

    // Where a sample of a pixel lies, on a surface of any tile mode. `y` counts rows of the memory.
    virtual BltPixelPlace GenTiledRowCol(const BltSurface& surface, u32 y, u32 x, u32 sample) const = 0;
    // Unscaled and unturned copies of one plane, into and out of macro tiles. Invalid: they decline.
    virtual BltStatus ExecFastSwCopyLinearInputMacroTiledOutput(const BltExecSwCopy&) const = 0;
    virtual BltStatus ExecFastSwCopyMacroTiledInputLinearOutput(const BltExecSwCopy&) const = 0;

    BltSysMem* SysMem() const { return sysMem; }

    // --- Helpers

    // Turns two rows of a bottom-up image into rows of its memory.
    static void AdjustForOrigin(BltSurfaceOrigin origin, u32 height, i32* first, i32* second);
    // Expresses an inverted image by its rotation and two exchanged edges, which may be null.
    static void AdjustForInvert(ZEBROTATION* rotation, i32* first, i32* second, bool invert);

    struct DxKmdBlend {
        bool perPixelAlpha = false;
        bool premultiplied = false;
        bool useConstantAlpha = false;
        u8 constantAlpha = 0xFF;
        bool keepDstAlpha = false;
    };
    // Returns keepDstAlpha.
    static bool DxKmdBlendTypeToBltBlendType(const DxKmdBlend& blend, BltBlendState* state);

    // A decompression as a copy of the whole surface. The copy refers to `rects`: source, then destination.
    static BltExecHwCopy ConvertDecompressArgsToHwCopyArgs(const BltExecDecompress& exec,
                                                           UlxRect (&rects)[2]);
    static BltSetupCopy ConvertDecompressArgsToSetupCopyArgs(const BltExecDecompress& exec);

protected:
    // `syncUtils` may be null.
    BltDevice(BltSysMem* sysMem, BltSyncUtils* syncUtils) : BltBase(sysMem), syncUtils(syncUtils) {}

    // `hw` is filled in by then. After a failure only the destructor follows.
    virtual BltStatus HwInit() = 0;

    // Each writer runs twice, first with a Pm4Writer that only counts: then it marks no register dirty and
    // notes no patch point. The record's cmdBuf is null then.
    virtual BltStatus HwStaticSetup(const BltStaticSetup&, Pm4Writer&) = 0;

    // Engine queries get room for one engine at least, and return how many they wrote. The colours of fills
    // have the type of their surface's format.
    virtual u32 HwGetEngineSupportColorFill(BltEngines, BltExecColorFill&) = 0;
    virtual BltStatus HwSetupColorFill(const BltSetupColorFill&, Pm4Writer&) = 0;
    virtual BltStatus HwExecColorFill(const BltExecColorFill&, Pm4Writer&) = 0;

    virtual u32 HwGetEngineSupportDepthFill(BltEngines, BltExecDepthFill&) = 0;
    virtual BltStatus HwSetupDepthFill(const BltSetupDepthFill&, Pm4Writer&) = 0;
    virtual BltStatus HwExecDepthFill(const BltExecDepthFill&, Pm4Writer&) = 0;

    virtual bool HwCheckHwCopySupport(const BltExecHwCopy&) = 0;
    virtual u32 HwGetEngineSupportCopy(BltEngines, const BltExecHwCopy&, BltUnsupportedOp* reason) = 0;
    virtual BltStatus HwSetupCopy(const BltSetupCopy&, Pm4Writer&) = 0;
    virtual BltStatus HwExecCopy(const BltExecHwCopy&, Pm4Writer&) = 0;

    virtual u32 HwGetEngineSupportLoad(BltEngines, BltExecLoad&) = 0;
    virtual BltStatus HwSetupLoad(const BltSetupLoad&, Pm4Writer&) = 0;
    virtual BltStatus HwExecLoad(const BltExecLoad&, Pm4Writer&) = 0;

    virtual u32 HwGetEngineSupportStore(BltEngines, BltExecStore&, bool* canClear) = 0;
    virtual BltStatus HwSetupStore(const BltSetupStore&, Pm4Writer&) = 0;
    virtual BltStatus HwExecStore(const BltExecStore&, Pm4Writer&) = 0;

    virtual bool HwCheckHwResolveSupport(const BltExecResolve&) = 0;
    virtual u32 HwGetEngineSupportResolve(BltEngines, const BltExecResolve&) = 0;
    virtual BltStatus HwSetupResolve(const BltSetupResolve&, Pm4Writer&) = 0;
    virtual BltStatus HwExecResolve(const BltExecResolve&, Pm4Writer&) = 0;

    virtual bool HwCheckHwMsaaUpsampleSupport(const BltExecMsaaUpsample&) = 0;
    virtual u32 HwGetEngineSupportMsaaUpsample(BltEngines, const BltExecMsaaUpsample&) = 0;
    virtual BltStatus HwSetupMsaaUpsample(const BltSetupMsaaUpsample&, Pm4Writer&) = 0;
    virtual BltStatus HwExecMsaaUpsample(const BltExecMsaaUpsample&, Pm4Writer&) = 0;

    virtual u32 HwGetEngineSupportDecompress(BltEngines, const BltExecDecompress&) = 0;
    virtual BltStatus HwExecDecompress(const BltExecDecompress&, Pm4Writer&) = 0;

    virtual BltStatus HwSetupClearType(const BltSetupClearType&, Pm4Writer&) = 0;
    virtual BltStatus HwExecClearType(const BltExecClearType&, Pm4Writer&) = 0;

    virtual BltStatus HwExecLensCorrection(const BltExecLensCorrection&, Pm4Writer&) = 0;

    virtual void HwExecPostBltSync(BltLibEngine, Pm4Writer&) = 0;

    BltHwInfo hw;
    BltDirtyState dirtyState;

private:
    BltStatus Init(const BltCreate& create);

    template <class Record>
    using Writer = BltStatus (BltDevice::*)(const Record&, Pm4Writer&);
#define WRITER(record, function) \
    static constexpr Writer<record> WriterOf(const record&) { return &BltDevice::function; }
    WRITER(BltStaticSetup, HwStaticSetup)
    WRITER(BltSetupColorFill, HwSetupColorFill)
    WRITER(BltExecColorFill, WriteColorFill)
    WRITER(BltSetupDepthFill, HwSetupDepthFill)
    WRITER(BltExecDepthFill, HwExecDepthFill)
    WRITER(BltExecFill, HwExecFill)
    WRITER(BltSetupCopy, HwSetupCopy)
    WRITER(BltExecHwCopy, WriteCopy)
    WRITER(BltSetupLoad, HwSetupLoad)
    WRITER(BltExecLoad, HwExecLoad)
    WRITER(BltSetupStore, HwSetupStore)
    WRITER(BltExecStore, WriteStore)
    WRITER(BltSetupResolve, HwSetupResolve)
    WRITER(BltExecResolve, HwExecResolve)
    WRITER(BltSetupMsaaUpsample, HwSetupMsaaUpsample)
    WRITER(BltExecMsaaUpsample, HwExecMsaaUpsample)
    WRITER(BltExecDecompress, HwExecDecompress)  // its setup is that of the copy that it is
    WRITER(BltSetupClearType, HwSetupClearType)
    WRITER(BltExecClearType, HwExecClearType)
    WRITER(BltExecLensCorrection, HwExecLensCorrection)
#undef WRITER

    // A writer that fails has the size 0.
    template <class Record>
    u32 Count(Writer<Record> writer, Record record) {
        record.cmdBuf = nullptr;
        Pm4Writer counter;
        return (this->*writer)(record, counter) == BltStatus::Ok ? counter.Size() : 0;
    }

    // Writers that bring a record into the form that the hardware's take.
    BltStatus WriteColorFill(const BltExecColorFill& exec, Pm4Writer& out);
    BltStatus HwExecFill(const BltExecFill& fill, Pm4Writer& out);
    BltStatus WriteCopy(const BltExecHwCopy& exec, Pm4Writer& out);
    BltStatus ExecMultipassBufferCopy(const BltExecHwCopy& exec, Pm4Writer& out);
    BltStatus WriteStore(const BltExecStore& exec, Pm4Writer& out);

    BltSyncUtils* const syncUtils;
    BltWorkerPool* workerPool = nullptr;  // null: all copies run on the caller's thread
    u32 maxWorkSize = 0;                  // elements in one pass of a buffer copy
};

// The device of the Pelk GPUs, yet to be initialised; null when memory is short.
BltDevice* PelkCreate(BltSysMem* sysMem, BltSyncUtils* syncUtils);
