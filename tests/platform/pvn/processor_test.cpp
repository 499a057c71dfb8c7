#include "gputest.h"

class ProcessorTest : public GpuTest {};

// What a stream leaves in word 0, when words 1 and up start as 1, 2, 3, ...
TEST_F(ProcessorTest, StreamsMoveValues) {
    constexpr uint32_t kScratch = PelkReg::ScopeData;
    const uint32_t high = High();
    auto packet = Pm4Packet;
    auto set = [](uint32_t reg, uint32_t value) { return Words{Pm4WriteRegs(reg, 1), value}; };
    auto join = [](std::initializer_list<Words> parts) {
        Words all;
        for (const Words& part : parts) all.insert(all.end(), part.begin(), part.end());
        return all;
    };
    auto conditional = [&](uint32_t word) {
        return Words{packet(Pm4Op::CondExec, 6), Low(word), high, Low(100), high, 1, 4};
    };
    auto compare = [&](Pm4Compare how, uint32_t reference) {
        return Words{
            packet(Pm4Op::CondWrite, 8), 0x110 + uint32_t(how), Low(5), high, reference, ~0u, Low(), high, 9};
    };
    pvn_ibdesc nested = Buffer(Store(0, 77));
    uint32_t nestedLow = nested.gpuaddr, nestedHigh = nested.gpuaddr >> 32;
    pvn_ibdesc offset = Buffer({8});

    struct Case {
        const char* name;
        Words stream;
        uint32_t expected;
    };
    const Case cases[] = {
        {"memory write", Store(0, 42), 42},
        {"event", {packet(Pm4Op::EventWrite, 4), 4, Low(), high, 17}, 17},
        {"nested buffer", {packet(Pm4Op::IndirectBuffer, 3), nestedLow, nestedHigh, 4}, 77},
        {"register to memory", join({set(kScratch, 5), {packet(Pm4Op::RegToMem, 3), kScratch, Low(), high}}),
         5},
        {"added to memory",
         join({Store(0, 10),
               set(kScratch, 5),
               {packet(Pm4Op::RegToMem, 3), kScratch | 0x80040000, Low(), high}}),
         15},
        {"memory to register and back",
         {packet(Pm4Op::MemToReg, 3), kScratch, Low(3), high, packet(Pm4Op::RegToMem, 3), kScratch, Low(),
          high},
         3},
        {"register at an offset from memory",
         join({set(kScratch, 6),
               {packet(Pm4Op::RegToMemAtMemOffset, 5), kScratch, Low() - 8, high, uint32_t(offset.gpuaddr),
                uint32_t(offset.gpuaddr >> 32)}}),
         6},
        {"register at an offset from a register",
         join({set(kScratch, 6),
               set(PelkReg::ScopeOffset, 4),
               {packet(Pm4Op::RegReadModifyWrite, 3), PelkReg::ScopeOffset | 0x20000000, ~0u, 4},
               {packet(Pm4Op::RegToMemAtRegOffset, 4), kScratch, Low() - 8, high, PelkReg::ScopeOffset}}),
         6},
        {"sum and difference",  // 4 + 9 - 2
         {packet(Pm4Op::MemToMem, 9), 4, Low(), high, Low(4), high, Low(9), high, Low(2), high},
         11},
        {"condition holds", join({conditional(1), Store(0, 8)}), 8},
        {"condition fails", join({conditional(100), Store(0, 8)}), 0},
        {"compare holds", compare(Pm4Compare::GreaterOrEqual, 5), 9},
        {"compare fails", compare(Pm4Compare::GreaterOrEqual, 6), 0},
        {"wait", join({{packet(Pm4Op::WaitMem, 6), 0x13, Low(7), high, 7, ~0u, 16}, Store(0, 1)}), 1},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        for (uint32_t i = 0; i < 16; ++i) *At(data, i) = i;
        ASSERT_EQ(0, Submit(c.stream));
        EXPECT_EQ(c.expected, *At(data));
    }
}

// A fault is reported with its place and ends its submission; the GPU goes on with the next.
TEST_F(ProcessorTest, FaultyStreamsAreReported) {
    pvn_memdesc dead = Allocate(64);
    pvn_memory_free_pure(&dead);
    owned.pop_back();
    const uint32_t deadLow = dead.gpuaddr, deadHigh = dead.gpuaddr >> 32;
    const uint32_t draw = Pm4Packet(Pm4Op::Draw, 7);

    struct Case {
        Words stream;
        const char* problem;
    };
    const Case cases[] = {
        {{0}, "0x00000000 is no header"},
        {{0x70268000 ^ 0x8000}, "word 0 of 0x"},
        {{0x40E40901, 0}, "false parity, 0x48e40901 is meant"},
        {{kPm4Hang, 0}, "no such opcode"},
        {{Pm4Packet(Pm4Op::Nop, 2), 0}, "the buffer ends after 1 words"},
        {{Pm4Packet(Pm4Op::Draw, 4), 0, 0, 0, 0}, "with 4 payload words"},
        {{Pm4Packet(Pm4Op::MemWrite, 3), deadLow, deadHigh, 1}, "no memory of 1 words"},
        {{Pm4Packet(Pm4Op::MemWrite, 3), Low(1024), High(), 1}, "no memory of 1 words"},
        {{Pm4Packet(Pm4Op::IndirectBuffer, 3), deadLow, deadHigh, 4}, "no memory of 4 words"},
        {{draw, 0x804, 1, 3, 0, deadLow, deadHigh, 3}, "no memory of 3 indices"},
        {{Pm4Packet(Pm4Op::WaitMem, 6), 0x13, Low(), High(), 1, ~0u, 16}, "that nothing writes"},
        {{Pm4Packet(Pm4Op::CondExec, 6), Low(), High(), Low(), High(), 1, 1}, "1 conditional words"},
    };
    for (const Case& c : cases) {
        ASSERT_EQ(0, Submit(c.stream));
        ExpectProblem(c.problem);
        EXPECT_TRUE(Done());
    }
    Submit(Store(0, 3));
    EXPECT_EQ(3u, *At(data));
}

// State groups are read at the next draw, in the order of their ids, and once.
TEST_F(ProcessorTest, DrawsSeeTheirState) {
    auto group = [&](uint32_t id, uint32_t value) {
        pvn_ibdesc words = Buffer({Pm4WriteRegs(PelkReg::BinSize, 1), value});
        return Words{id << kPm4DrawStateGroupShift | 2, uint32_t(words.gpuaddr),
                     uint32_t(words.gpuaddr >> 32)};
    };
    Words stream = {Pm4Packet(Pm4Op::SetDrawState, 6)};
    for (const Words& entry : {group(9, 90), group(1, 10)})
        stream.insert(stream.end(), entry.begin(), entry.end());
    Words draw = {Pm4Packet(Pm4Op::Draw, 3), 0x884, 1, 3};
    stream.insert(stream.end(), draw.begin(), draw.end());
    stream.insert(stream.end(), {Pm4WriteRegs(PelkReg::BinSize, 1), 5});
    stream.insert(stream.end(), draw.begin(), draw.end());

    pvntest::StartLog();
    Submit(stream);
    pvntest::Log log = pvntest::TakeLog();
    ASSERT_EQ(2u, log.Count(Pm4Op::Draw));
    EXPECT_EQ(90u, log.Reg(*log.Find(Pm4Op::Draw), PelkReg::BinSize));
    EXPECT_EQ(5u, log.Reg(*log.Find(Pm4Op::Draw, 1), PelkReg::BinSize));
    EXPECT_EQ(timestamp, log.submissions[log.Find(Pm4Op::Draw)->submission].timestamp);
}

// Counters are dumped into their entries; the sample count goes where the registers say.
TEST_F(ProcessorTest, DrawsAreCounted) {
    constexpr uint32_t kStatistics = 17, kDump = 18, kFirstNine = 1;
    pvntest::SetSamplesPerDraw(50);
    Submit({Pm4Packet(Pm4Op::GlobalCounters, 3),
            16,
            Low(),
            High(),  //
            Pm4Packet(Pm4Op::GlobalCounters, 2),
            kStatistics,
            kFirstNine,  //
            Pm4Packet(Pm4Op::Draw, 3),
            0x886,
            2,
            5,  // a strip, twice
            Pm4Packet(Pm4Op::GlobalCounters, 2),
            kDump,
            kFirstNine,  //
            Pm4WriteRegs(PelkReg::SampleCountControl, 1),
            2,  //
            Pm4WriteRegs(PelkReg::SampleCountAddress, 2),
            Low(200),
            High(),  //
            Pm4Packet(Pm4Op::EventWrite, 1),
            uint32_t(Pm4Event::SampleCount)});
    EXPECT_EQ(10u, *At(data, 2));     // vertices
    EXPECT_EQ(6u, *At(data, 8 + 2));  // primitives
    EXPECT_EQ(50u, *At(data, 200));
}

// Every bin of a visibility pass counts as visible once something was drawn.
TEST_F(ProcessorTest, VisibilityPassReportsItsStreams) {
    pvn_memdesc streamMemory = Allocate(0x1000);
    auto pass = [&](const Words& draws) {
        Words stream = {Pm4WriteRegs(PelkReg::VisibilityReportAddress, 2),
                        Low(),
                        High(),
                        Pm4WriteRegs(PelkReg::VisibilityPipes, 1),
                        0x01100000,
                        Pm4WriteRegs(PelkReg::VisibilityStreams, 2),
                        uint32_t(streamMemory.gpuaddr),
                        uint32_t(streamMemory.gpuaddr >> 32),
                        Pm4WriteRegs(PelkReg::VisibilitySizes, 1),
                        0x1000,
                        Pm4Packet(Pm4Op::EventWrite, 1),
                        uint32_t(Pm4Event::VisibilityPassBegin)};
        stream.insert(stream.end(), draws.begin(), draws.end());
        stream.insert(stream.end(),
                      {Pm4Packet(Pm4Op::EventWrite, 1), uint32_t(Pm4Event::VisibilityPassEnd),
                       Pm4Packet(Pm4Op::TestBinVisible, 1), PelkReg::VisibilityResults | 3 << 20,
                       Pm4Packet(Pm4Op::CondExecVisible, 2), 0x10000000, 4});
        Words visible = Store(1, 1);
        stream.insert(stream.end(), visible.begin(), visible.end());
        *At(data, 1) = 0;
        Submit(stream);
        return *At(data, 1) != 0;
    };
    EXPECT_FALSE(pass({}));
    EXPECT_EQ(0u, *At(data));
    EXPECT_TRUE(pass({Pm4Packet(Pm4Op::Draw, 3), 0x884, 1, 100'000}));
    EXPECT_EQ(0x1000u, *At(data));  // full
}

TEST_F(ProcessorTest, ProfilesASubmission) {
    pvn_ibdesc buffers[] = {Buffer(Store(0, 1)),
                            {.gpuaddr = data.gpuaddr, .sizedwords = 10, .flags = kPvnIbProfiling}};
    uint32_t id = 1;
    pvn_command_issueib_sync(device, context, buffers, 2, &id, kPvnIssueProfile, nullptr);
    auto* profile = reinterpret_cast<const pvn_profile*>(At(data));
    EXPECT_LE(profile->issuedTicks, profile->startedTicks);
    EXPECT_LE(profile->startedTicks, profile->doneTicks);
    EXPECT_GT(profile->seconds, 0u);
}
