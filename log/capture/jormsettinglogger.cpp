/*
 * Decides when a capture file is open and which calls go into it. A call passes
 * PrecheckTransaction first, and EndLog then advances the capture window by the frame or draw that
 * it ended. When a range starts, EndLog opens the file and sets `writeStatePending`; the next call
 * to take the lock writes the snapshot before it goes on. Outside a range, calls only read the
 * atomic `inRange` and stay off the mutex.
 */
#include "log/capture/jormsettinglogger.h"

#include <utility>

#include "log/capture/ulxlogoverride.h"
#include "log/capture/ulxlogutils.h"
#include "ulx/util/ulxosutils.h"

UlxStatus JormSettingLogger::Initialize(const UlxLoggerCreateData& data) {
    options = data.options;
    flush = data.flush;
    frameDelimiterMask = data.frameDelimiterMask;
    UlxOsUtils::Snprintf(filePrefix, sizeof(filePrefix), "%s", data.filePrefix);
    const UlxStatus status = window.Init(data.captureWindow);
    if (status == UlxStatus::BadData) {
        UlxOsUtils::LogSystem("ULXAPILOG: Nothing is captured, as the window names no range: \"%s\"\n",
                              data.captureWindow);
    }
    ULX_TRY(status);
    traceFlags = window.HasRanges() ? JormTraceFlag::Full : JormTraceFlag::Images;
    // A window that starts later gets its file from EndLog.
    if (window.StartsWithTheRun()) ULX_TRY(InitLogFile());

    // Last, for nothing takes the wrappers out again.
    if (data.install) {
        UlxLogOverrideEglUlxIfFuncs(data.liveEglTable);
        UlxLogOverrideLiveGlTables(UlxLogOverrideUlxEntryTable);
    }
    return UlxStatus::Ok;
}

UlxStatus JormSettingLogger::InitLogFile() {
    char name[kJormPathSize];
    UlxOsUtils::Snprintf(name, sizeof(name), "%s", filePrefix);
    window.GetDescString(name, sizeof(name));
    char path[kJormPathSize];
    // A path that doesn't fit isn't opened in its truncated form, but takes the same way out as a
    // failed fopen64.
    const bool fits = UlxOsUtils::Snprintf(path, sizeof(path), "%s.jorm", name) >= 0;
    FILE* stream = fits ? fopen64(path, "wb") : nullptr;
    if (!stream) {
        UlxOsUtils::LogSystem("ULXAPILOG: JORM file creation failed: Name = %s, PID = %u, Path = \"%s\"\n",
                              UlxOsUtils::GetProcessName(), UlxOsUtils::GetProcessID(), name);
        return kJormCannotCreate;
    }
    ULX_TRY(BeginLogFile(stream, true, {frameDelimiterMask, options, !window.StartsWithTheRun(), flush}));
    // Set last, so that no call enters the range before the file has been begun.
    inRange = true;
    return UlxStatus::Ok;
}

void JormSettingLogger::EndRange() {
    (void)EndLogFile();  // a file that couldn't be created or written has been reported
    inRange = false;
    // A range that ends before its snapshot was written must not leave one to be written later.
    writeStatePending = false;
}

bool JormSettingLogger::PrecheckTransaction(JormTraceWriteTransaction& transaction, UlxLogCall call) {
    // A snapshot sets inRange before it reads inCall, so either it waits for this call or this call for it.
    transaction.inCall = true;
    // Only delimiters, which move the window, and the calls that `traceFlags` selects matter out
    // here.
    if (!inRange) {
        return UlxLogUtils::IsFrameDelim(frameDelimiterMask, call) || UlxLogUtils::IsDrawDelim(call) ||
               JormTraceTransaction::SelectTraceFunc(call, traceFlags);
    }
    // Cleared while this thread waits for the mutex; a snapshot that waits for calls under way
    // would otherwise wait for this one, and this one for the snapshot.
    transaction.inCall.store(false, std::memory_order_relaxed);
    UlxMutexLock lock(&mutex);
    WaitForSnapshot();
    CheckWriteStates(transaction);
    // Raised again before the mutex is released, so no snapshot can slip in between.
    transaction.inCall.store(true, std::memory_order_relaxed);
    return true;
}

void JormSettingLogger::CheckWriteStates(JormTraceWriteTransaction& transaction) {
    if (!writeStatePending) return;
    WaitForOtherThreads(transaction);
    // The calls that were waited for may have ended the range.
    if (std::exchange(writeStatePending, false)) WriteStates(transaction);
}

void JormSettingLogger::EndLog(const JormTraceWriteTransaction& transaction) {
    using State = JormCaptureGroups::State;
    if (finished) return;
    if (fileWriter.HasFailed()) {
        EndRange();
        // Without ranges no further file will come. With them, the next range may still open its
        // own.
        if (!window.HasRanges()) finished = true;
    }

    State state = window.Update(transaction.IsFrameDelim(), transaction.IsDrawDelim());
    if (state == State::Ended || state == State::LastEnded) {
        EndRange();
        // The next range may begin with the very next call.
        state = window.Update(false, false);
    }
    if (state == State::Starting) {
        // Stays on until WriteEglSignals switches it off at the end of the snapshot.
        LetSignalsPass(true);
        writeStatePending = InitLogFile() == UlxStatus::Ok;
    }
    if (state == State::Finished) finished = true;
}
