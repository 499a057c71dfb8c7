/*
 * Runs hand-made records through the GPU scope parser and checks the text that comes out. Parsed
 * does a full cycle of start, queue, take and stop in its constructor, so a test only looks at the
 * text and the buffer's flags. The tests cover bad values, records cut short, output as trace
 * counters, and a record type that stops parsing for the rest of the process.
 */
#include <gtest/gtest.h>

#include "cutils.h"
#include "log/scope/ulxgpuscopeparser.h"
#include "tests/harness/phonefiles.h"
#include "ulx/util/ulxdebug.h"

namespace {

// A buffer of these words, with no counters, as text.
struct Parsed {
    explicit Parsed(std::vector<u32> words, UlxGpuScopeParser::Config config = {}) {
        char* bytes;
        size_t size;
        const UlxGpuScopeCounters counters;
        config.counters = &counters;
        // The stream sets bytes and size only when it is flushed or closed. The parser writes its
        // last line by the time it has stopped, so the order is Stop, fclose, then reading the
        // text, which the caller frees.
        config.file = open_memstream(&bytes, &size);
        // A local of the constructor: afterwards only the buffer's plain fields may be read, not
        // its memory.
        UlxBufferDesc memory = {.cpuAddress = words.data()};
        buffer = {.memory = &memory, .clearedDwords = u32(words.size())};
        UlxGpuScopeParser parser;
        EXPECT_EQ(parser.Start(config, true), UlxStatus::Ok);
        parser.Queue(&buffer);
        EXPECT_EQ(parser.TakeParsed(true), &buffer);
        parser.Stop();
        std::fclose(config.file);
        text = bytes;
        std::free(bytes);
    }

    UlxGpuScopeBuffer buffer;
    std::string text;
};

TEST(ParserThreadTest, BrokenRecordsAreReportedAndNeverReadBeyondTheBuffer) {
    struct Case {
        std::vector<u32> words;
        std::string text;
        bool truncated;
    };
    // A stage record has the stage in the upper half of its second word and the event in the
    // lower: 0xB0001 is stage 11, and 0x30003 is event 3 of a known stage. A bad value is reported
    // and parsing goes on. A record that lacks words ends the text where they ran out and sets
    // truncated.
    const Case cases[] = {
        {{1, 0xB0001, 0}, "\nError: Invalid GPU SCOPE STAGE: 11\n,H", false},
        {{1, 0x30003, 0}, ",Error: Invalid GPU SCOPE EVENT: 3\nR", false},
        {{2, 0x00001, 0}, "\nError: Invalid GPU SCOPE Draw Stage: 0\n,D", false},
        {{6, 6, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 0},
         "\nError: Invalid GPU SCOPE MARKER: 6\n,1,2,3,4,5,6,7,8,9,10",
         false},
        {{5, 1}, "\nM,F", true},
        {{5, 2, 3, 64, 64}, "\nM,N", true},
    };
    for (const Case& c : cases) {
        const Parsed parsed(c.words);
        EXPECT_EQ(parsed.text, "\nCountersAllocated=" + c.text + "\nE");
        EXPECT_EQ(parsed.buffer.truncated, c.truncated) << c.text;
    }
}

TEST(ParserThreadTest, LinesAreCountersInSystrace) {
    WritePhoneFile(kPropertyFile, kTraceTagsProperty + ("=" + std::to_string(kTraceTagGraphics)));
    // Makes cutils read the enabled tags again, so the property has to be written first.
    atrace_is_ready = false;
    WritePhoneFile(kTraceFile, "");
    // The groups are global, so the old value is kept and put back for the tests that follow.
    const u32 groups = std::exchange(g_ulxDbgInfo.tracingGroups, kUlxTraceGpuScope);
    Parsed({5, 1, 0}, {.systrace = true, .pvnContext = 7, .addsCpuTime = true});
    g_ulxDbgInfo.tracingGroups = groups;
    const std::string trace = ReadPhoneFile(kTraceFile);
    EXPECT_TRUE(trace.starts_with("count GS-7|M,X,")) << trace;
    EXPECT_TRUE(trace.ends_with("count GS-7|M,F 0\ncount GS-7|E 0\n")) << trace;
}

// In a process of its own, as it lasts.
TEST(ParserDeathTest, AnUnknownRecordEndsAllParsing) {
    auto parse = [] {
        const Parsed first({5, 1, 8, 0});
        std::fputs(first.text.c_str(), stderr);
        // Exits with 0 only if the first buffer noted type 8 and a second, well-formed one then
        // gives no text at all.
        _exit(first.buffer.invalidRecordType == 8 && Parsed({5, 1, 0}).text.empty() ? 0 : 1);
    };
    EXPECT_EXIT(parse(), testing::ExitedWithCode(0), "M,F\nError: Invalid GPU SCOPE PACKET: 8\n$");
}

}  // namespace
