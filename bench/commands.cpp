/*
 * Measures the bookkeeping around render commands: getting space for them, and noting the memory
 * that they refer to. Both benchmarks work on the one context from `Context()`, so what one leaves
 * in its stream is there for the next. Space is got first, then filled, and confirmed only after
 * that.
 */
#include <vector>

#include "bench/context.h"
#include "bench/ratio.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"

namespace {

constexpr u32 kPacketWords = 8;

inline void WritePacket(u32* to, u32 value) {
    for (u32 i = 0; i < kPacketWords; ++i) to[i] = value + i;
    // Makes the compiler treat the stores as seen by others, so that it can't drop those to the
    // plain array or merge them across packets.
    benchmark::ClobberMemory();
}

// Packets of 8 words into a command stream, in units of storing them to a plain array: at most 3.
void CommandSpace(benchmark::State& state) {
    UlxContext* context = Context();
    UlxCmdMgr* cmdMgr = context->cmdMgr;
    UlxCmdBuf* stream = cmdMgr->CmdBuf(UlxCmdBufType::Render);
    // As many whole packets as a chunk has room for; a chunk of 4100 dwords would give 512.
    u32 packets = context->settings->renderStreamChunkDwords / kPacketWords;
    std::vector<u32> array(packets * kPacketWords);
    MeasureRatio(
        state, {.limit = 3},
        [&] {
            for (u32 i = 0; i < packets; ++i) WritePacket(&array[i * kPacketWords], i);
        },
        [&] {
            for (u32 i = 0; i < packets; ++i) {
                WritePacket(cmdMgr->GetCmdSpace(UlxCmdBufType::Render, kPacketWords), i);
            }
            // Confirming and resetting count in the measured time, but once for all packets of the
            // round.
            stream->ConfirmEntries();
            stream->ResetBuffers();
        });
}
BENCHMARK(CommandSpace);

// A draw's worth of references to memory that the commands use already, and the round with a flush.
void References(benchmark::State& state) {
    UlxContext* context = Context();
    std::vector<UlxGfxMem*> used(50);
    for (UlxGfxMem*& memory : used) Require(UlxGfxMem::Create({.context = context, .size = 4096}, &memory));
    u32 drawsAFlush = u32(state.range(0));
    u32 draws = 0;
    for (auto _ : state) {
        u32* cmd = context->cmdMgr->GetCmdSpace(UlxCmdBufType::Render, 1);
        context->HwAddNop(cmd, 0);
        for (UlxGfxMem* memory : used) context->cmdMgr->GfxMemReferenced(memory, UlxAccessType::Read);
        context->cmdMgr->ConfirmVizAndRenderEntries();
        // With 1 each iteration flushes; with 1000 only iterations 1000, 2000 and so on do.
        if (++draws % drawsAFlush == 0) {
            // Nothing here really draws, so the flag is set by hand before the flush.
            context->buckets->recorded |= UlxRecorded::kDraw;
            context->cmdMgr->Flush(UlxFlushReason::Api);
        }
    }
    // An item is one reference, 50 for each iteration, with the flushes in their time.
    state.SetItemsProcessed(state.iterations() * i64(used.size()));
    for (UlxGfxMem* memory : used) memory->DecRefCount(context);
}
BENCHMARK(References)->ArgName("draws_a_flush")->Arg(1)->Arg(1000);

}  // namespace

BENCHMARK_MAIN();
