/*
 * Runs hand-made command streams through the command processor and checks what they leave in
 * memory, which problems they raise and what the log says of their draws. A stream is a list of
 * words joined from packets; `data` serves as its memory and as the place where results are read.
 * The fixture turns pixel work off, so draws pass through the processor without producing pixels.
 * Covered are moves between memory and registers, conditions, waits, faults, draw state,
 * performance counters, visibility and profiling.
 */
#include "tests/harness/gputest.h"

// The draws of these streams have no state to draw with.
class ProcessorTest : public GpuTest {
protected:
    ProcessorTest() { pvntest::SetPixelWork(false); }
};

// What a stream leaves in word 0 of the data, when word i starts as i.
TEST_F(ProcessorTest, StreamsMoveValues) {
    constexpr uint32_t kScratch = PelkReg::ScopeData;
    constexpr uint32_t kOffset = PelkReg::ScopeOffset;
    const uint32_t high = High();
    const Words store8 = Store(0, 8);
    // Lets the store that follows run if `word` is set. Word 1 holds 1, while word 100 lies beyond
    // the 16 numbered ones and makes the failing case. The count has to be the store's length, or
    // skipping would end inside a packet.
    auto ifSet = [&](uint32_t word) {
        return Packet(Pm4Op::CondExec, {Low(word), high, Low(100), high, 1, uint32_t(store8.size())});
    };
    // Word 5 holds 5, so a reference of 5 lets the 9 be written and a reference of 6 doesn't.
    auto ifAtLeast = [&](uint32_t reference) {
        return Packet(Pm4Op::CondWrite, {0x115, Low(5), high, reference, ~0u, Low(), high, 9});
    };
    // Four words long: the header, two for the address and the value. The packet that calls it has
    // to give this length.
    pvn_ibdesc nested = Buffer(Store(0, 77));

    struct Case {
        const char* name;
        Words stream;
        uint32_t expected;
    };
    // The two offset cases aim eight bytes before the data. Word 8 holds 8, and the register goes
    // from 4 to 8 by the added 4, so both land on word 0. Sum and difference gives 4 + 9 - 2 = 11.
    // Where a condition fails, 0 is expected, the value that word 0 starts with.
    const Case cases[] = {
        {"memory write", Store(0, 42), 42},
        {"event", Packet(Pm4Op::EventWrite, {4, Low(), high, 17}), 17},
        {"nested buffer",
         Packet(Pm4Op::IndirectBuffer, {uint32_t(nested.gpuaddr), uint32_t(nested.gpuaddr >> 32), 4}), 77},
        {"register to memory", Join({Set(kScratch, {5}), Packet(Pm4Op::RegToMem, {kScratch, Low(), high})}),
         5},
        {"added to memory",
         Join({Store(0, 10), Set(kScratch, {5}),
               Packet(Pm4Op::RegToMem, {kScratch | 0x80040000, Low(), high})}),
         15},
        {"memory to register",
         Join({Packet(Pm4Op::MemToReg, {kScratch, Low(3), high}),
               Packet(Pm4Op::RegToMem, {kScratch, Low(), high})}),
         3},
        {"register at an offset from memory",
         Join({Set(kScratch, {6}),
               Packet(Pm4Op::RegToMemAtMemOffset, {kScratch, Low() - 8, high, Low(8), high})}),
         6},
        {"register at an offset from a register",
         Join({Set(kScratch, {6}), Set(kOffset, {4}),
               Packet(Pm4Op::RegReadModifyWrite, {kOffset | 0x20000000, ~0u, 4}),
               Packet(Pm4Op::RegToMemAtRegOffset, {kScratch, Low() - 8, high, kOffset})}),
         6},
        {"sum and difference",
         Packet(Pm4Op::MemToMem, {4, Low(), high, Low(4), high, Low(9), high, Low(2), high}), 4 + 9 - 2},
        {"condition holds", Join({ifSet(1), store8}), 8},
        {"condition fails", Join({ifSet(100), store8}), 0},
        {"compare holds", ifAtLeast(5), 9},
        {"compare fails", ifAtLeast(6), 0},
        {"wait", Join({Packet(Pm4Op::WaitMem, {0x13, Low(7), high, 7, ~0u, 16}), Store(0, 1)}), 1},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        // The cases write to word 0, so the numbering is renewed each time.
        for (uint32_t i = 0; i < 16; ++i) *At(data, i) = i;
        ASSERT_EQ(0, Submit(c.stream));
        EXPECT_EQ(c.expected, *At(data));
    }
}

// A fault is reported with its place and ends its submission; the GPU goes on with the next.
TEST_F(ProcessorTest, FaultyStreamsAreReported) {
    pvn_memdesc dead = Allocate(64);
    pvn_memory_free_pure(&dead);
    // Already freed above, so the fixture must not free it again.
    owned.pop_back();
    const uint32_t deadLow = dead.gpuaddr, deadHigh = dead.gpuaddr >> 32;

    struct Case {
        Words stream;
        const char* problem;
    };
    // 0x40E40901 and the header that is meant differ in bit 27 alone, a parity bit. Low(data.size
    // / 4) is the first word after the data. The wait is for a 1 in a word that holds 0. The last
    // stream announces one conditional word and then ends.
    const Case cases[] = {
        {{0}, "0x00000000 is no header"},
        {{0x70260000}, "word 0 of 0x"},
        {{0x40E40901, 0}, "false parity, 0x48e40901 is meant"},
        {{kPm4Hang, 0}, "no such opcode"},
        {{Pm4Packet(Pm4Op::Nop, 2), 0}, "the buffer ends after 1 words"},
        {Packet(Pm4Op::Draw, {0, 0, 0, 0}), "with 4 payload words"},
        {Packet(Pm4Op::MemWrite, {deadLow, deadHigh, 1}), "no memory of 1 words"},
        {Packet(Pm4Op::MemWrite, {Low(data.size / 4), High(), 1}), "no memory of 1 words"},
        {Packet(Pm4Op::IndirectBuffer, {deadLow, deadHigh, 4}), "no memory of 4 words"},
        {Packet(Pm4Op::Draw, {0x804, 1, 3, 0, deadLow, deadHigh, 3}), "no memory of 3 indices"},
        {Packet(Pm4Op::WaitMem, {0x13, Low(), High(), 1, ~0u, 16}), "that nothing writes"},
        {Packet(Pm4Op::CondExec, {Low(), High(), Low(), High(), 1, 1}), "1 conditional words"},
    };
    for (const Case& c : cases) {
        // Submitting succeeds even for a broken stream; the fault shows when the GPU reads it. The
        // submission still has to count as done, or whoever waits for it would be stuck.
        ASSERT_EQ(0, Submit(c.stream));
        ExpectProblem(c.problem);
        EXPECT_TRUE(Done());
    }
    Submit(Store(0, 3));
    EXPECT_EQ(3u, *At(data));
}

// State groups are read at the next draw, in the order of their ids, and once.
TEST_F(ProcessorTest, DrawsSeeTheirState) {
    // Puts a write of BinSize in a buffer of its own and returns the packet that names this buffer
    // under `id`.
    auto group = [&](uint32_t id, uint32_t value) {
        pvn_ibdesc state = Buffer(Set(PelkReg::BinSize, {value}));
        return Packet(Pm4Op::SetDrawState, {id << kPm4DrawStateGroupShift | state.sizedwords,
                                            uint32_t(state.gpuaddr), uint32_t(state.gpuaddr >> 32)});
    };
    Words draw = Packet(Pm4Op::Draw, {0x884, 1, 3});

    pvntest::StartLog();
    // Group 9 comes first in the stream but is read after group 1, so 90 wins over 10. The second
    // draw must not read the groups again, or 90 would replace the 5 set just before it.
    Submit(Join({group(9, 90), group(1, 10), draw, Set(PelkReg::BinSize, {5}), draw}));
    pvntest::Log log = pvntest::TakeLog();
    ASSERT_EQ(2u, log.Count(Pm4Op::Draw));
    EXPECT_EQ(90u, log.Reg(*log.Find(Pm4Op::Draw), PelkReg::BinSize));
    EXPECT_EQ(5u, log.Reg(*log.Find(Pm4Op::Draw, 1), PelkReg::BinSize));
    EXPECT_EQ(timestamp, log.submissions[log.Find(Pm4Op::Draw)->submission].timestamp);
}

TEST_F(ProcessorTest, PerformanceCountersAreRestartedAndDumped) {
    auto counters = [](Pm4CounterCommand command, Words data) {
        return Packet(Pm4Op::GlobalCounters, Join({{uint32_t(command)}, data}));
    };
    uint32_t group = 2, countable = 28, low, high;
    // Returns the registers of the chosen counter; `low` is also what names the counter in the
    // commands below.
    ASSERT_EQ(0, pvn_perfcounter_select(device, context, 1, &group, &countable, &low, &high));
    Words draw = Packet(Pm4Op::Draw, {0x886, 2, 5}), dump = counters(Pm4CounterCommand::DumpPerf, {low});

    Submit(Join({counters(Pm4CounterCommand::PerfCounterBase, {Low(), High()}), draw,
                 counters(Pm4CounterCommand::ContinuePerf, {low}), draw, dump}));
    // The count is in stream words and starts again at ContinuePerf, which leaves out the first
    // draw: 4 words of the second draw and 3 of the dump make 7. A counter has two registers and
    // eight words in the dump, hence / 2 * 8, and the value is read at word 2 of those.
    EXPECT_EQ(draw.size() + dump.size(), *At(data, (low - PelkReg::PerfCounters) / 2 * 8 + 2));
    pvn_perfcounter_deselect(device, context, 0, 1, group, countable);
}

// A draw that isn't carried out is visible in every bin.
TEST_F(ProcessorTest, VisibilityPassReportsItsStreams) {
    constexpr uint32_t kSize = 0x1000;
    pvn_memdesc stream = Allocate(kSize);
    auto event = [](Pm4Event event) { return Packet(Pm4Op::EventWrite, {uint32_t(event)}); };
    // Tells whether the bin counts as visible after a pass over `draws`, by letting the store to
    // word 1 depend on it. Word 1 is cleared first, so a store from an earlier call isn't taken
    // for this one. The 4 after the condition is the store's length. Word 0 receives the report of
    // how much stream was written.
    auto sees = [&](const Words& draws) {
        *At(data, 1) = 0;
        Submit(
            Join({Set(PelkReg::VisibilityReportAddress, {Low(), High()}),
                  Set(PelkReg::VisibilityBinSize, {0x101}), Set(PelkReg::VisibilityPipes, {0x02200000}),
                  Set(PelkReg::VisibilityStreams, {uint32_t(stream.gpuaddr), uint32_t(stream.gpuaddr >> 32)}),
                  Set(PelkReg::VisibilitySizes, {kSize}), event(Pm4Event::VisibilityPassBegin), draws,
                  event(Pm4Event::VisibilityPassEnd),
                  Packet(Pm4Op::TestBinVisible, {PelkReg::VisibilityResults | 3 << 20}),
                  Packet(Pm4Op::CondExecVisible, {0x10000000, 4}), Store(1, 1)}));
        return *At(data, 1) == 1;
    };
    // With no draws the stream stays empty, so nothing is visible and the report is 0.
    EXPECT_FALSE(sees({}));
    EXPECT_EQ(0u, *At(data));
    EXPECT_TRUE(sees(Packet(Pm4Op::Draw, {0x884, 1, 100'000})));
    EXPECT_EQ(kSize, *At(data));  // full
}

TEST_F(ProcessorTest, ProfilesASubmission) {
    // The second entry holds no commands: its flag marks the place for the profile, ten words at
    // the start of the data. The store goes to word 100 to stay clear of them.
    pvn_ibdesc buffers[] = {Buffer(Store(100, 1)),
                            {.gpuaddr = data.gpuaddr, .sizedwords = 10, .flags = kPvnIbProfiling}};
    uint32_t id = 1;
    pvn_command_issueib_sync(device, context, buffers, 2, &id, kPvnIssueProfile, nullptr);
    auto* profile = reinterpret_cast<const pvn_profile*>(At(data));
    // Ticks may be equal in so short a submission, so only their order is checked.
    EXPECT_LE(profile->issuedTicks, profile->startedTicks);
    EXPECT_LE(profile->startedTicks, profile->doneTicks);
    EXPECT_GT(profile->seconds, 0u);
}
