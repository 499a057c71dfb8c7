#pragma once

#include <cstdio>

#include "log/scope/ulxgpuscopecounters.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/util/ulxthreads.h"

struct UlxGpuScopeMonitor;

// A scope buffer from its first sample until it is back in the pool.
struct UlxGpuScopeBuffer {
    UlxGpuScopeBuffer* next = nullptr;
    UlxBufferDesc* memory = nullptr;
    u32 usedDwords = 0;        // no fewer than the records will take
    u32 preemptionDwords = 0;  // those of the preemptions that may come beside them
    u32 clearedDwords = 0;     // what lies behind them is left from an earlier use
    bool full = false;         // samples were left out

    UlxTimestamp timestamp;      // of the submission that closed it
    bool awaitsProfile = false;  // of that submission, for its time-sync record
    UlxGpuScopeMonitor* monitor = nullptr;

    // What the parser found, for the context's thread to report.
    bool truncated = false;
    u32 invalidRecordType = 0;

    std::span<u32> Words() const { return {memory->cpuAddress, clearedDwords}; }
};

// Turns scope buffers that the GPU is done with into lines of text, for a file or for systrace; docs/tools.md
// explains the lines. With a thread of its own it keeps that work away from the context's thread, which is
// the one that calls all of these functions.
class UlxGpuScopeParser {
public:
    struct Config {
        const UlxGpuScopeCounters* counters = nullptr;
        FILE* file = nullptr;
        bool systrace = false;
        u32 pvnContext = 0;        // tells the lines of contexts apart in systrace
        bool addsCpuTime = false;  // where the buffers have no times of their submission
        u32 sizeOnlyDword = 0;     // where a buffer has its size in place of records; 0: it has records
    };

    UlxStatus Start(const Config& config, bool withThread);
    // Parses what is queued, and ends the thread.
    void Stop();

    void Queue(UlxGpuScopeBuffer* buffer);
    // The oldest buffer that has been parsed; null when there is none or, with `wait`, none is queued.
    UlxGpuScopeBuffer* TakeParsed(bool wait);

private:
    static void* ParseScopeBufferThreadFunc(void* parser);
    void ParseAvailableBuffers();
    void ParseScopeBuffer(UlxGpuScopeBuffer* buffer);
    void ParseRecord(std::span<const u32> record);
    void ParseSurface(std::span<const u32> record);
    void ParseCounters(std::span<const u32> values);
    void LogName(std::span<const char* const> names, u32 value, const char* error);
    void LogData(const char* format, ...) __attribute__((format(printf, 2, 3)));
    void LogAtrace(const char* text) const;
    void WriteLine();

    Config config;
    u32 outstanding = 0;  // queued and not taken back

    UlxEvent queuedEvent{"Scope Thread Event"};  // its mutex guards `queued`, `parsed` and `stopping`
    UlxQueue<UlxGpuScopeBuffer> queued;
    UlxQueue<UlxGpuScopeBuffer> parsed;
    bool stopping = false;
    UlxEvent parsedEvent{"Scope Parsed Event"};
    pthread_t thread = {};
    bool threadRunning = false;

    char line[4096] = "";
    u32 lineLength = 0;  // the size of the array: the line was cut
};
