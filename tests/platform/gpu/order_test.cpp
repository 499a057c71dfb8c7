/*
 * Checks which waits and cache operations have to stand between two accesses to the same memory,
 * by submitting streams that lack one and matching the reported fault. The fixture builds small
 * operations of different engines on words of `data`: 2D fills and copies, resolve clears and
 * reads by the command processor. What counts is the order of the steps within a stream, so
 * several cases differ from their neighbour by one step or by its place. The last test feeds the
 * hazard tracker directly, without streams, to see how it bears long use.
 */
#include <malloc.h>

#include "platform/gpu/gpuhazards.h"
#include "platform/gpu/gpuregisters.h"
#include "tests/harness/gputest.h"

namespace {

// Four pixels of RGBA8, filled or moved by the engines.
class OrderTest : public GpuTest {
protected:
    static constexpr uint32_t kK2dDestination = 0x2110, kK2dSource = 0x2107, kRgba8 = 48;

    // Words of `data`.
    Words Fill(uint32_t to) { return Join({Buffer(kK2dDestination, to), Blit(0)}); }
    Words Copy(uint32_t from, uint32_t to) {
        return Join({Buffer(kK2dSource, from), Buffer(kK2dDestination, to), Blit(1)});
    }
    // By the resolve engine, which fills at least 16 x 4 pixels.
    Words Clear(uint32_t to) {
        // A row is 64 bytes, so four rows span 64 words: Clear(0) overlaps Fill(0) and ends right
        // before word 64.
        return Join({Set(gpu::reg::kTargetBuffer, {kRgba8, 1, 0, Low(to), High()}),
                     Set(gpu::reg::kResolveScissor, {0, 15 | 3 << 16}),
                     Set(gpu::reg::kResolveControl, {0xF2}), Event(Pm4Event::Resolve)});
    }
    Words LoadRegister(uint32_t word) { return Packet(Pm4Op::MemToReg, {0xC10, Low(word), High()}); }

private:
    Words Buffer(uint32_t reg, uint32_t word) { return Set(reg, {kRgba8, Low(word), High(), 1}); }
    // The corners 0 and 3 are inclusive, so a blit touches four words, and a copy from word 0 to
    // word 64 doesn't overlap itself.
    static Words Blit(uint32_t mode) { return Packet(Pm4Op::Blit2d, {mode, 0, 3, 0, 3}); }
};

TEST_F(OrderTest, WhatIsMissingBetweenTwoAccessesIsReported) {
    constexpr uint32_t kAll = 18;
    // A flush is itself work to be waited for, so it helps only when it stands before the wait.
    // `forget` drops what the read caches hold.
    const Words wait = Packet(Pm4Op::WaitForIdle), flush = Event(Pm4Event::ColorCacheFlush),
                forget = Set(PelkReg::CacheInvalidate, {0, 0, 0, 0, kAll});
    // After a fill, a reader needs the flush and then the wait. If an earlier copy has read the
    // same words, it needs `forget` too, since a cache may still hold the old ones. One engine may
    // write twice without a wait, but two engines may not, and a write needs a wait after another
    // engine step has read its target. The command processor sees its own store at once, but not
    // the one made by a timestamp event.
    const struct {
        Words stream;
        const char* fault;  // null: everything is in order
    } cases[] = {
        {Join({Fill(0), Copy(0, 64)}), "no wait"},
        {Join({Fill(0), wait, Copy(0, 64)}), "the cache wasn't flushed"},
        {Join({Fill(0), wait, flush, Copy(0, 64)}), "the cache wasn't flushed"},
        {Join({Fill(0), flush, wait, Copy(0, 64)}), nullptr},
        {Join({Copy(0, 64), wait, Fill(0), flush, wait, Copy(0, 128)}), "may hold the word from before"},
        {Join({Copy(0, 64), wait, Fill(0), flush, forget, wait, Copy(0, 128)}), nullptr},
        {Join({Copy(0, 64), Fill(0)}), "no wait for the read"},
        {Join({Copy(0, 64), Fill(64)}), nullptr},  // writes of one engine
        {Join({Clear(0), Clear(0)}), nullptr},
        {Join({Clear(0), Fill(0)}), "no wait"},
        {Join({Fill(0), Clear(0)}), "no wait"},
        {Join({Fill(0), Event(Pm4Event::ColorCacheInvalidate)}), "invalidated, but not flushed"},
        {Join({Store(0, 1), Copy(0, 64)}), "no wait for the command processor's write"},
        {Join({Store(0, 1), Packet(Pm4Op::WaitMemWrites), Copy(0, 64)}), nullptr},
        {Join({Store(0, 1), LoadRegister(0)}), nullptr},
        {Join(
             {Packet(Pm4Op::EventWrite, {uint32_t(Pm4Event::Timestamp), Low(), High(), 1}), LoadRegister(0)}),
         "no wait"},
    };
    int number = 0;
    for (const auto& [stream, fault] : cases) {
        SCOPED_TRACE(number++);
        // Each case starts afresh, so that accesses of the one before can't cause or hide a fault.
        pvntest::Reset();
        Submit(stream);
        if (fault) {
            ExpectProblem(fault);
        } else {
            EXPECT_EQ(pvntest::TakeProblems(), std::vector<std::string>());
        }
    }
}

TEST_F(OrderTest, PatchedStreamsAreHeldFromThePrefetch) {
    *At(data) = Pm4Packet(Pm4Op::Nop, 0);
    // The patch stores the value that is there already, so the call reads the same word either way
    // and just the order is under test.
    const Words call = Packet(Pm4Op::IndirectBuffer, {Low(), High(), 1}), patch = Store(0, *At(data)),
                arrived = Packet(Pm4Op::WaitMemWrites);
    Submit(Join({patch, arrived, call}));
    ExpectProblem("the prefetch may be ahead");
    Submit(Join({patch, arrived, Packet(Pm4Op::WaitForMe), call}));
}

TEST_F(OrderTest, WaitsThatNothingNeededAreCounted) {
    const Words wait = Packet(Pm4Op::WaitForIdle);
    Submit(Sync());
    // Discards the waits counted so far, so that the figures below belong to one submission.
    pvntest::TakeWaits();
    // Of the three waits written here, only the middle one is needed: it stands between the fill
    // and the copy that reads it.
    Submit(Join({wait, Fill(0), Event(Pm4Event::ColorCacheFlush), wait, wait, Copy(0, 64)}));
    const pvntest::Waits waits = pvntest::TakeWaits();
    EXPECT_EQ(waits.total, 4u);
    EXPECT_EQ(waits.idle, 3u);
}

// Days of work on one counter, then a submission that uses much memory.
TEST(HazardsTest, WhatIsKnownOfALongRunIsForgottenWithoutAFault) {
    using gpu::Access, gpu::Hazards, gpu::Path;
    // Static, so the lambda below can reach it without a capture. That lambda gives these four
    // bytes for whatever address is asked.
    static uint32_t counter;
    Hazards hazards([](uint64_t) { return std::span(reinterpret_cast<uint8_t*>(&counter), 4); });
    for (int submission = 0; submission <= 8; ++submission) {
        // Nine rounds of 2^24 make about 151 million notes of one address.
        for (int i = 0; i < 1 << 24; ++i) hazards.NotePrefetch(0, 0);
        for (int i = 0; i < 4; ++i, ++counter) {
            // Two dispatches of two updates each, with no wait between them: atomic updates of one
            // word may follow each other.
            if (i % 2 == 0) hazards.Begin("dispatch");
            hazards.Note(Path::Atomic, Access::Update, 0, 4);
        }
        hazards.Flush(Hazards::General);
        hazards.WaitForIdle();
        hazards.EndSubmission();
    }
    EXPECT_EQ(hazards.TakeFaults(), std::vector<std::string>());
    EXPECT_EQ(hazards.TakeWaits().total, 9u);

    const std::size_t before = mallinfo2().uordblks;
    for (uint64_t page = 1; page <= 10000; ++page) {
        hazards.Begin("draw");
        hazards.Note(Path::StreamOut, Access::Write, page << 12, 4);
        // This happens twice, at pages 5000 and 10000, each time right after the write and without
        // a wait.
        if (page % 5000 == 0) {
            hazards.Begin("dispatch");
            hazards.Note(Path::Texture, Access::Read, page << 12, 4);
        }
    }
    // The limit of 250 MiB leaves about 26 KB for each of the 10000 pages.
    EXPECT_LT(mallinfo2().uordblks - before, 250u << 20);
    EXPECT_EQ(hazards.TakeFaults().size(), 1u);  // the missing wait, which is reported once
}

}  // namespace
