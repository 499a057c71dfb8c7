/*
 * Buffers go in through Queue, are turned into comma-separated text record by record, and come
 * back through TakeParsed with a truncation or an unknown record type noted in them. The parsing
 * runs on a thread of its own if Start made one, otherwise inside Queue itself. Two lists under
 * one mutex carry the buffers between the two sides, while the line being built belongs to
 * whichever side parses. LogName and LogData add to that line, and WriteLine hands it to the file
 * and systrace, as configured, and empties it.
 */
#include "log/scope/ulxgpuscopeparser.h"

#include <algorithm>
#include <atomic>
#include <bit>

#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxosutils.h"

namespace {

// By the values of their enumerations; null for those that have no place there.
constexpr const char* kStages[] = {nullptr, "B", "UC", "R", "VC", "L", "F", "I", "S", "UD", "VD"};
constexpr const char* kEvents[] = {nullptr, ",H", ",F"};
constexpr const char* kDrawStages[] = {nullptr, "D,B", nullptr, "D,R"};
constexpr const char* kDrawtypes[] = {nullptr, ",D", ",C", ",G", nullptr, ",L", ",P"};
constexpr const char* kRenderModes[] = {",D", ",V", ",B"};
constexpr const char* kMarkers[] = {nullptr, "M,F", "M,N", "M,H"};
constexpr const char* kValueMarkers[] = {nullptr, nullptr, nullptr, nullptr, "M,C",
                                         "M,S",   nullptr, "M,T",   "M,P",   "M,Z"};
constexpr const char* kRegisterDumps[] = {"O,G", "O,N"};

// After a record of no known type, nothing that the GPU writes is trusted any more, in any context.
std::atomic<bool> g_stopParsing;

}  // namespace

// --- The hand-over

UlxStatus UlxGpuScopeParser::Start(const Config& newConfig, bool withThread) {
    // Set before the thread exists, since the thread reads it without a lock.
    config = newConfig;
    if (!withThread) return UlxStatus::Ok;
    threadRunning = UlxOsUtils::ThreadCreate(ParseScopeBufferThreadFunc, this, &thread) == UlxStatus::Ok;
    return threadRunning ? UlxStatus::Ok : UlxStatus::Failed;
}

void UlxGpuScopeParser::Stop() {
    // Without a thread there is nothing left to parse, as Queue has done it already.
    if (!threadRunning) return;
    queuedEvent.MutexLock();
    stopping = true;
    queuedEvent.Signal();
    queuedEvent.MutexUnlock();
    UlxOsUtils::ThreadJoin(thread);
    threadRunning = false;
}

void UlxGpuScopeParser::Queue(UlxGpuScopeBuffer* buffer) {
    // Needs no lock: only Queue and TakeParsed touch the count, and both run on the context's
    // thread.
    ++outstanding;
    queuedEvent.MutexLock();
    queued.Append(buffer);
    if (threadRunning) {
        queuedEvent.Signal();
    } else {
        ParseAvailableBuffers();
    }
    queuedEvent.MutexUnlock();
}

UlxGpuScopeBuffer* UlxGpuScopeParser::TakeParsed(bool wait) {
    // The count also covers a buffer that is being parsed and so is in neither list. At 0 nothing
    // can arrive, and even a waiting caller gets null instead of sleeping for good.
    while (outstanding != 0) {
        // Only a buffer that is parsed after the look below is worth waking up for.
        parsedEvent.Reset();
        queuedEvent.MutexLock();
        UlxGpuScopeBuffer* buffer = parsed.TakeFirst();
        queuedEvent.MutexUnlock();
        if (buffer) --outstanding;
        if (buffer || !wait) return buffer;
        parsedEvent.MutexLock();
        (void)parsedEvent.Wait();  // the loop looks again
        parsedEvent.MutexUnlock();
    }
    return nullptr;
}

void* UlxGpuScopeParser::ParseScopeBufferThreadFunc(void* argument) {
    auto* parser = static_cast<UlxGpuScopeParser*>(argument);
    parser->queuedEvent.MutexLock();
    // The queue is emptied before `stopping` is checked, and the mutex stays held from the last,
    // empty look to that check. So whatever was queued before Stop is still parsed.
    do {
        (void)parser->queuedEvent.Wait();  // a look too many does no harm
        parser->ParseAvailableBuffers();
    } while (!parser->stopping);
    parser->queuedEvent.MutexUnlock();
    return nullptr;
}

// The caller holds the mutex; it is free while a buffer is parsed.
void UlxGpuScopeParser::ParseAvailableBuffers() {
    while (UlxGpuScopeBuffer* buffer = queued.TakeFirst()) {
        queuedEvent.MutexUnlock();
        ParseScopeBuffer(buffer);
        queuedEvent.MutexLock();
        // From here on the buffer is the taker's, and the parser doesn't touch it again. It is in
        // the list before the signal, so that a woken TakeParsed finds it.
        parsed.Append(buffer);
        parsedEvent.Signal();
    }
}

// --- Records

void UlxGpuScopeParser::ParseScopeBuffer(UlxGpuScopeBuffer* buffer) {
    const UlxDbgTraceEntryPointAuto trace("ParseScopeBuffer", kUlxTraceRendering);
    // The buffer still reaches `parsed`, with no text written and its findings as they were, so
    // the count in TakeParsed comes out even.
    if (g_stopParsing) return;
    const UlxGpuScopeFormat format = config.counters->Format();
    if (config.addsCpuTime) {
        i64 seconds;
        i32 microseconds;
        UlxOsUtils::CurrentTime(&seconds, &microseconds);
        // Low and high word of the seconds, then nanoseconds: 250 microseconds become 250000.
        // Below a full second the product stays under 10^9 and fits 32 bits.
        LogData("M,X,%u,%u,%u,0,0,0,0,0,0,0", u32(seconds), u32(seconds >> 32), u32(microseconds) * 1000);
        WriteLine();
    }
    LogData("%s", config.counters->allocatedText);
    WriteLine();
    if (format.registers != 0) {
        LogData("RegOffsetsSelected=%s", config.counters->registersText);
        WriteLine();
    }

    std::span<const u32> words = buffer->Words();
    if (config.sizeOnlyDword != 0) {
        LogData("Buffer Size Used: 0x%X", words[config.sizeOnlyDword]);
        WriteLine();
    } else {
        // Each record taken shortens `words`. The loop ends at End or an unknown type, which have
        // no length, and at a record longer than what is left; `words` then still begins with the
        // culprit.
        for (std::span<const u32> record; !(record = format.TakeRecord(&words)).empty();) ParseRecord(record);
        if (!words.empty() && words[0] > u32(UlxGpuScopeRecord::Registers)) {
            buffer->invalidRecordType = words[0];
        } else {
            // A known type other than End means that its record was cut off, and no words at all
            // that the end mark is missing.
            buffer->truncated = words.empty() || words[0] != u32(UlxGpuScopeRecord::End);
        }
    }

    if (buffer->invalidRecordType != 0) {
        g_stopParsing = true;
        if (config.file) std::fprintf(config.file, "\nError: Invalid GPU SCOPE PACKET: %d\n", words[0]);
    } else {
        // A truncated buffer gets this closing line too; only an unknown type withholds it.
        LogData("E");
        WriteLine();
    }
    if (config.file) std::fflush(config.file);
}

void UlxGpuScopeParser::ParseRecord(std::span<const u32> record) {
    // For a second word of 0x00030001 the stage is 3 and the kind 1: a stage record begins "R,H",
    // a draw record "D,R,D".
    const u32 stage = kUlxGpuScopeStageField.Get(record[1]);
    const u32 kind = kUlxGpuScopeKindField.Get(record[1]);
    const std::span<const u32> values = record.subspan(2);
    switch (UlxGpuScopeRecord(record[0])) {
        case UlxGpuScopeRecord::Stage:
            LogName(kStages, stage, "\nError: Invalid GPU SCOPE STAGE: %u");
            LogName(kEvents, kind, ",Error: Invalid GPU SCOPE EVENT: %u");
            ParseCounters(values);
            break;
        case UlxGpuScopeRecord::Draw:
            LogName(kDrawStages, stage, "\nError: Invalid GPU SCOPE Draw Stage: %u");
            LogName(kDrawtypes, kind, ",Error: Invalid GPU SCOPE DRAWTYPE: %u");
            ParseCounters(values);
            break;
        case UlxGpuScopeRecord::Surface:
            ParseSurface(record);
            break;
        case UlxGpuScopeRecord::Program:
            LogData("P");
            for (u32 id : record.subspan(1)) LogData(",%X", id);
            break;
        case UlxGpuScopeRecord::Marker:
        case UlxGpuScopeRecord::ValueMarker:
            // The lengths from TakeRecord tell the two types apart: a plain marker has two words
            // and so no values, a value marker has ten.
            LogName(values.empty() ? std::span<const char* const>(kMarkers) : kValueMarkers, record[1],
                    "\nError: Invalid GPU SCOPE MARKER: %u");
            for (u32 value : values) LogData(",%u", value);
            break;
        case UlxGpuScopeRecord::Registers:
            LogName(kRegisterDumps, record[1], "\nError: Invalid GPU SCOPE Register data packet: %u");
            // The first `registersPadded` values are left out of the line.
            for (u32 value : values.subspan(config.counters->registersPadded)) LogData(",%u", value);
            break;
        case UlxGpuScopeRecord::End:
            break;
    }
    WriteLine();
}

void UlxGpuScopeParser::ParseSurface(std::span<const u32> record) {
    using Surface = UlxGpuScopeSurface;
    // TakeRecord has made sure of exactly this many words, so the copy fills the array and can't
    // overrun it.
    u32 words[kUlxGpuScopeSurfaceDwords];
    std::ranges::copy(record, words);
    const auto surface = std::bit_cast<Surface>(words);
    LogData("S,%u,%u", surface.width, surface.height);
    // Printed from the highest bits down: formats of 0x20180814 give ",32,24,8,1,4".
    for (Pm4Field field : {Surface::kColorBits, Surface::kDepthBits, Surface::kStencilBits, Surface::kSamples,
                           Surface::kColorCount}) {
        LogData(",%u", field.Get(surface.formats));
    }
    LogData(",%u,%u,%u,%x,%x", surface.bins, surface.binWidth, surface.binHeight, surface.framebuffer,
            surface.reserved);
    LogName(kRenderModes, Surface::kMode.Get(surface.rendering), ",Error: Invalid UlxRenderMode: %u");
    for (Pm4Field field : {Surface::kBucket, Surface::kTiled, Surface::kCompressed}) {
        LogData(",%u", field.Get(surface.rendering));
    }
}

void UlxGpuScopeParser::ParseCounters(std::span<const u32> values) {
    // Low word, then high word, not joined into one number. Steps of two need an even count, which
    // the record length of 2 + 2 * counters guarantees.
    for (; !values.empty(); values = values.subspan(2)) LogData(",%u_%u", values[0], values[1]);
}

// --- Lines

// The error for a value without a name goes to the file at once, ahead of its line.
void UlxGpuScopeParser::LogName(std::span<const char* const> names, u32 value, const char* error) {
    if (value < names.size() && names[value]) {
        LogData("%s", names[value]);
    } else if (config.file) {
        // Bypasses `line`, so systrace doesn't show it. The record's line goes on without the
        // name.
        std::fprintf(config.file, error, value);
    }
}

void UlxGpuScopeParser::LogData(const char* format, ...) {
    // Once a line is cut, later pieces are dropped until WriteLine starts a new one; otherwise a
    // short piece could follow the gap as if nothing were missing.
    if (lineLength == sizeof line) return;
    std::va_list arguments;
    va_start(arguments, format);
    const int added = UlxOsUtils::Vsnprintf(line + lineLength, sizeof line - lineLength, format, arguments);
    va_end(arguments);
    lineLength = added < 0 ? sizeof line : lineLength + u32(added);
}

void UlxGpuScopeParser::LogAtrace(const char* text) const {
    if (!UlxTracingOn(kUlxTraceGpuScope)) return;
    char name[sizeof line - 1];
    // The text travels in the counter's name, as in "GS-3|S,1080,2400", and the value is a
    // constant 0.
    UlxOsUtils::Snprintf(name, sizeof name, "GS-%d|%s", config.pvnContext, text);
    UlxTraceCounter(name, 0);
}

void UlxGpuScopeParser::WriteLine() {
    if (config.systrace) LogAtrace(line);
    // The line break comes first, so the file's last line stays open until more is written.
    if (config.file) std::fprintf(config.file, "\n%s", line);
    // LogData appends at `lineLength`, but a line without any data is read from the start, so both
    // must be reset.
    line[0] = 0;
    lineLength = 0;
}
