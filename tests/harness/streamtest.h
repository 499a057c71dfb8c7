#pragma once

#include <atomic>
#include <functional>
#include <utility>

#include "pelk/context/pelkcontext.h"
#include "pelk/packet/pelkpm4.h"
#include "pelk/tiling/pelkchain.h"
#include "tests/harness/contexttest.h"

// A context without render buckets: a flush chains everything recorded in its streams, in the order of their
// types.
class StreamContext : public PelkContext {
public:
    void HwPreIB1Setup(UlxRenderMode) override {
        if (insideFlush) std::exchange(insideFlush, {})();
        for (u32 type = u32(UlxCmdBufType::Main) + 1; type < kUlxCmdBufTypeCount; ++type) {
            if (cmdMgr->CmdBuf(UlxCmdBufType(type)))
                PelkChain::InsertIndirectBuffer2Chain(this, UlxCmdBufType(type));
        }
    }

    std::function<void()> insideFlush;  // runs once
};

// While it lives, the kernel refuses the device's allocations as often in a row as `count` says.
class MemoryRefusals {
public:
    explicit MemoryRefusals(UlxDevice* device) : device(device) {
        count = 0;
        allocate = std::exchange(device->pvn.memoryAlloc, Allocate);
    }
    ~MemoryRefusals() { device->pvn.memoryAlloc = allocate; }

    static inline std::atomic<int> count;

private:
    static int Allocate(u32 pvnDevice, u32 size, u32 flags, pvn_memdesc* memory) {
        return --count >= 0 ? kPvnNoMemory : allocate(pvnDevice, size, flags, memory);
    }

    static inline decltype(UlxPvnJumpTable::memoryAlloc) allocate;
    UlxDevice* const device;
};

// Commands written into streams by hand, and the GPU memory that they work on. `context` is a StreamContext.
class StreamTest : public ContextTest {
protected:
    StreamTest() { Renew(); }
    ~StreamTest() override {
        pvntest::Reset();
        Destroy(context);
        context = nullptr;
    }

    // A new context in place of the old one, after a change of the settings.
    void Renew() {
        Destroy(context);
        context = NewStreamContext();
    }
    UlxContext* NewStreamContext(UlxContextCreateData data = {}) {
        data.device = device;
        data.version = data.requestedVersion = {3, 2};
        auto* made = new StreamContext;
        EXPECT_EQ(made->Init(data), UlxStatus::Ok);
        // After the first flush the settings change the way of submissions.
        Submit(made);
        return made;
    }
    // One that may use the memory of `other`.
    UlxContext* NewSharingStreamContext(UlxContext* other) {
        return NewStreamContext({.shareContext = other});
    }

    UlxGfxMem* NewMemory(UlxGfxMemCreateData data = {}) {
        data.context = context;
        if (data.size == 0) data.size = 4096;
        UlxGfxMem* memory = nullptr;
        EXPECT_EQ(UlxGfxMem::Create(data, &memory), UlxStatus::Ok);
        return memory;
    }

    // Records a command that stores `value` in the first word of `memory`.
    static void Store(UlxContext* in, UlxGfxMem* memory, u32 value,
                      UlxCmdBufType type = UlxCmdBufType::Render) {
        WriteStore(in, memory, value, type);
        EndRecord(in, type);
    }
    static void WriteStore(UlxContext* in, UlxGfxMem* memory, u32 value, UlxCmdBufType type) {
        in->cmdMgr->GfxMemReferenced(memory, UlxAccessType::Write | UlxAccessType::ByShader);
        u32* cmd = in->cmdMgr->GetCmdSpace(type, 4);
        cmd[0] = Pm4Packet(Pm4Op::MemWrite, 3);
        cmd[1] = u32(memory->GpuAddress());
        cmd[2] = u32(memory->GpuAddress() >> 32);
        cmd[3] = value;
    }
    static void EndRecord(UlxContext* in, UlxCmdBufType type) {
        in->buckets->recorded |= UlxRecorded::kDraw;
        in->cmdMgr->ConfirmEntries(type);
    }
    // Records a read of the memory.
    static void Read(UlxContext* in, UlxGfxMem* memory) {
        in->cmdMgr->GfxMemReferenced(memory, UlxAccessType::Read);
        u32* cmd = in->cmdMgr->GetCmdSpace(UlxCmdBufType::Render, 1);
        cmd[0] = Pm4Packet(Pm4Op::WaitForIdle, 0);
        EndRecord(in, UlxCmdBufType::Render);
    }
    static void Submit(UlxContext* in) { in->cmdMgr->Flush(UlxFlushReason::Api); }

    // The first word as the CPU sees it, without waiting for the GPU.
    static u32 Word(const UlxGfxMem* memory) { return *reinterpret_cast<const u32*>(memory->CpuAddress()); }
};
