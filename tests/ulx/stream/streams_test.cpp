/*
 * Feeds random command packets into the streams of a context and checks that the GPU's stores
 * arrive. The first test uses one context and gives every stream a word of memory that must end
 * with the number of stores made to it. The second lets four contexts on four threads fight over
 * eight memory objects while allocations are refused, then requires every context to store and
 * read back correctly. Both rely on the small chunk limits of the fixture, which make the streams
 * run out of room often.
 */
#include <array>
#include <atomic>
#include <mutex>
#include <random>
#include <thread>

#include "tests/harness/streamtest.h"
#include "ulx/memory/ulxmempool.h"

namespace {

// With its header a packet takes at most 41 words, so it fits in the smallest chunk of 64 that the
// fixture sets.
constexpr u32 kPayloadWords = 40;

// Writes a packet that every stream may hold: a store, register writes or words to skip.
void WritePacket(UlxContext* in, std::mt19937& random, UlxCmdBufType type) {
    u32 count = 1 + random() % kPayloadWords;
    // Asks for the header and count payload words. Every branch below must fill exactly that many,
    // or stale words would be run as commands.
    u32* cmd = in->cmdMgr->GetCmdSpace(type, 1 + count);
    switch (random() % 3) {
        case 0:
            *cmd++ = Pm4Packet(Pm4Op::Nop, count);
            break;
        case 1:
            // Scratch registers of the command processor.
            *cmd++ = Pm4WriteRegs(PelkReg::PerfCounters, count);
            break;
        default:
            // Each word is a whole packet with no payload, so nothing is left for the loop below.
            std::fill_n(cmd, count + 1, Pm4Packet(Pm4Op::WaitForIdle, 0));
            return;
    }
    for (u32 i = 0; i < count; ++i) *cmd++ = u32(random());
}

class StreamsTest : public StreamTest {
protected:
    StreamsTest() {
        // Small chunks and chains, so that all limits are met often.
        UlxSettings& s = Settings();
        s.mainStreamChunkDwords = s.renderStreamChunkDwords = s.vizStreamChunkDwords = 256;
        s.blitStreamChunkDwords = s.queryStreamChunkDwords = s.preambleChunkDwords = 64;
        s.csPreambleChunkDwords = s.vizPreambleChunkDwords = s.decompressStreamChunkDwords = 64;
        s.metaClearStreamChunkDwords = s.preemptionStreamChunkDwords = s.csCheckpointStreamChunkDwords = 64;
        s.maxMainStreamChunks = s.renderStreamMaxChunks = s.vizStreamMaxChunks = 3;
        s.asyncComputeStream = true;
        Renew();
    }

    // Keeps the types whose buffer is not null, so that the tests draw only from streams this
    // context has.
    static std::vector<UlxCmdBufType> TypesOf(UlxContext* in) {
        std::vector<UlxCmdBufType> types;
        for (u32 i = 0; i < kUlxCmdBufTypeCount; ++i) {
            if (in->cmdMgr->CmdBuf(UlxCmdBufType(i))) types.push_back(UlxCmdBufType(i));
        }
        return types;
    }
};

TEST_F(StreamsTest, RandomPacketsInAllStreamsRun) {
    std::mt19937 random(1);
    std::vector<UlxCmdBufType> types = TypesOf(context);
    // Pins the number of streams, since a stream that was missing would otherwise just go
    // untested.
    EXPECT_EQ(types.size(), 18u);
    // Each stream counts in a word of its own.
    std::array<UlxGfxMem*, kUlxCmdBufTypeCount> memory = {};
    std::array<u32, kUlxCmdBufTypeCount> values = {};
    for (UlxCmdBufType type : types) memory[u32(type)] = NewMemory();
    for (int i = 0; i < 20000; ++i) {
        UlxCmdBufType type = types[random() % types.size()];
        // Zero to two packets of random length shift the next store to varying places in its
        // chunk.
        for (u32 packets = random() % 3; packets != 0; --packets) WritePacket(context, random, type);
        // The value is raised first, so the stores of a stream count 1, 2, 3 and so on. A last
        // store that is lost or overtaken by an earlier one leaves a smaller number.
        Store(context, memory[u32(type)], ++values[u32(type)], type);
        // Draws reasons 0 to 25, about once in a hundred rounds.
        if (random() % 100 == 0) context->cmdMgr->Flush(UlxFlushReason(random() % 26));
    }
    context->cmdMgr->Flush(UlxFlushReason::GlFinish);
    EXPECT_EQ(context->GetError(), GLenum(GL_NO_ERROR));
    for (UlxCmdBufType type : types) {
        EXPECT_EQ(Word(memory[u32(type)]), values[u32(type)]) << u32(type);
        memory[u32(type)]->DecRefCount(context);
    }
}

// Contexts on their own threads work on the same memory, rename, map and drop it, while allocations fail and
// the GPU is late. Its processor finds every command whose memory is gone.
TEST_F(StreamsTest, ContextsShareMemoryInHardTimes) {
    constexpr u32 kThreads = 4, kObjects = 8, kRounds = 1500;
    struct Shared {
        std::mutex mutex;  // as the lock of a namespace: held while the memory is bound, mapped or replaced
        UlxGfxMem* memory = nullptr;
    };
    std::array<Shared, kObjects> objects;
    std::array<UlxContext*, kThreads> contexts;
    // The contexts are made before refusals can begin, so all four exist when the threads start.
    for (UlxContext*& one : contexts) one = NewSharingStreamContext(context);
    MemoryRefusals refusals(device);
    pvntest::SetPace(pvntest::Pace::OnRequest);
    std::atomic<bool> done = false;
    std::thread gpu([&] {
        while (!done) {
            pvntest::Run(1);
            std::this_thread::yield();
        }
    });

    auto work = [&](UlxContext* own, u32 seed) {
        std::mt19937 random(seed);
        std::vector<UlxCmdBufType> types = TypesOf(own);
        for (u32 i = 0; i < kRounds; ++i) {
            Shared& object = objects[random() % kObjects];
            // Sets 0 to 11 refusals in about one round of sixteen; 0 lets allocations through
            // again.
            if (random() % 16 == 0) refusals.count = random() % 12;  // five in a row end a rescue
            std::lock_guard lock(object.mutex);
            if (!object.memory) {
                UlxGfxMemCreateData data = {.context = own, .size = 4096u << random() % 5, .renamable = true};
                // A refused creation is an expected outcome here, so the round just ends. Sizes
                // run from 4096 to 65536 bytes.
                if (UlxGfxMem::Create(data, &object.memory) != UlxStatus::Ok) continue;
            }
            switch (random() % 8) {
                case 0:
                    object.memory->DecRefCount(own);
                    // Cleared under the lock, so the next thread that draws this object makes a
                    // new one. Commands already written for the old memory may still be waiting.
                    object.memory = nullptr;
                    break;
                case 1:
                    object.memory->RenameAllocation(own, UlxRenameUseCase::WhenBusy);
                    break;
                case 2:
                    // Mapping may fail while memory is refused; then there is nothing to write or
                    // unmap.
                    if (auto* words = static_cast<u32*>(
                            object.memory->Map(own, 0, 0, UlxAccessType(1 + random() % 3)))) {
                        words[1] = i;  // the GPU stores in the first word, maybe now
                        object.memory->Unmap(own);
                    }
                    break;
                case 3:
                    own->cmdMgr->Flush(UlxFlushReason(random() % 26));
                    break;
                case 4:
                    own->RunMempoolGarbageCollection(random() % 2);
                    break;
                // Draws 5, 6 and 7 end here, so three rounds in eight add commands.
                default:
                    UlxCmdBufType type = types[random() % types.size()];
                    WritePacket(own, random, type);
                    Store(own, object.memory, i, type);
            }
        }
        own->cmdMgr->Flush(UlxFlushReason::GlFinish);
    };
    std::vector<std::thread> threads;
    for (u32 i = 0; i < kThreads; ++i) threads.emplace_back(work, contexts[i], i);
    for (std::thread& thread : threads) thread.join();
    // Set after the workers are joined, because the GPU thread has to keep running commands for as
    // long as they may wait for some.
    done = true;
    gpu.join();
    pvntest::Reset();
    refusals.count = 0;

    // Once memory is there again, everybody gets on.
    for (UlxContext* one : contexts) {
        Submit(one);
        // Takes away an error left by the refused allocations, so that the check below speaks of
        // the new store alone.
        one->GetError();
        UlxGfxMem* memory = NewMemory();
        Store(one, memory, 1);
        Submit(one);
        EXPECT_EQ(Word(memory), 1u);
        EXPECT_EQ(one->GetError(), GLenum(GL_NO_ERROR));
        memory->DecRefCount(one);
        Destroy(one);
    }
    for (Shared& object : objects) {
        // The contexts of the threads are gone by now, so the surviving objects are released
        // through the fixture's own context.
        if (object.memory) object.memory->DecRefCount(context);
    }
}

}  // namespace
