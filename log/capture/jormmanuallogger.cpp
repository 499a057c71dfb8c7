#include "log/capture/jormmanuallogger.h"

#include "log/capture/ulxlogoverride.h"
#include "ulx/egl/eglcontext.h"
#include "ulx/egl/egldisplay.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/util/ulxosutils.h"

UlxStatus JormManualLogger::Initialize(const UlxLoggerCreateData& data) {
    traceFlags = JormTraceFlag::Full;
    install = data.install;
    liveEglTable = data.liveEglTable;
    eglTable = data.eglTable;
    glTable = data.glTable;
    imageTextureTarget = data.imageTextureTarget;
    bindTexture = data.bindTexture;
    ResetStateTrackingMode();
    return UlxStatus::Ok;
}

void JormManualLogger::Install(void (*eglInstaller)(EGLULXIF_FUNCS*), void (*glInstaller)(UlxEntryTable*)) {
    eglInstaller(eglTable);
    glInstaller(glTable);
    if (!install) return;
    eglInstaller(liveEglTable);
    UlxLogOverrideLiveGlTables(glInstaller);
}

void JormManualLogger::ResetStateTrackingMode() {
    if (traceMode == UlxLogTraceMode::Profiler) {
        Install(UlxLogOverrideEglProfilerTraceFuncs, UlxLogOverrideGlesProfilerTraceFuncs);
    } else {
        Install(UlxLogOverrideEglTraceFuncs, UlxLogOverrideGlesTraceFuncs);
    }
}

UlxStatus JormManualLogger::SetStateTrackingMode(UlxLogTraceMode mode) {
    UlxMutexLock lock(&mutex);
    traceMode = mode;
    if (!fileWriter.IsInitialized()) ResetStateTrackingMode();
    return UlxStatus::Ok;
}

UlxStatus JormManualLogger::StartLoggingName(const char* path, const UlxLogStartData& start) {
    return StartLogging(path, nullptr, start);
}

UlxStatus JormManualLogger::StartLoggingFile(FILE* stream, const UlxLogStartData& start) {
    return StartLogging(nullptr, stream, start);
}

UlxStatus JormManualLogger::StartLogging(const char* path, FILE* stream, const UlxLogStartData& start) {
    UlxMutexLock lock(&mutex);
    WaitForSnapshot();
    if (fileWriter.IsInitialized()) return UlxStatus::Failed;
    if (!path && !stream) return UlxStatus::BadData;

    Transaction* own = OwnTransaction();
    LetSignalsPass(start.writeState);  // an earlier start may have failed
    if (start.writeState) {
        if (!own) own = CreateTransaction();
        if (!own) return UlxStatus::OutOfMemory;
        // Before the file is open, so that no record comes in front of the snapshot.
        WaitForOtherThreads(*own);
    }
    if (path) stream = fopen64(path, "wb");
    if (!stream) {
        UlxOsUtils::LogSystem("ULXAPILOG: Created log file failed: Name = %s, PID = %u, Path = \"%s\"\n",
                              UlxOsUtils::GetProcessName(), UlxOsUtils::GetProcessID(), path);
        return kJormCannotCreate;
    }
    ULX_TRY(
        BeginLogFile(stream, path != nullptr, {start.frameDelimiterMask, start.options, true, start.flush}));

    options = start.options;
    frameDelimiterMask = start.manualFrames ? 0 : start.frameDelimiterMask;
    threadFilter = start.threadFilter;
    Install(UlxLogOverrideEglUlxIfFuncs, UlxLogOverrideUlxEntryTable);
    UpdateAllTransactionsFlags(true);
    if (start.writeState) WriteStates(*own);
    if (fileWriter.HasFailed()) return StopLogging();
    if (start.started) start.started();
    (void)HoldUnwrappedCalls();  // else they would be missing until the next swap of their thread
    return UlxStatus::Ok;
}

UlxStatus JormManualLogger::StopLogging() {
    UlxMutexLock lock(&mutex);
    const UlxStatus status = EndLogFile();
    UpdateAllTransactionsFlags(false);
    ResetStateTrackingMode();
    return status;
}

UlxStatus JormManualLogger::EndFrame() {
    UlxMutexLock lock(&mutex);
    return fileWriter.EndBlock();
}

UlxStatus JormManualLogger::InsertMetadata(u32 kind, u32 subKind, const void* data, u32 size) {
    UlxMutexLock lock(&mutex);
    return fileWriter.WriteMetadata(kind, subKind, size, data, RecordedThreadId(UlxOsUtils::GetThreadID()));
}

bool JormManualLogger::PrecheckTransaction(Transaction& transaction, UlxLogCall call) {
    // A snapshot that begins at this moment lets the signal have the mutex.
    if (call == UlxLogCall::EglSignalSync) transaction.inCall = true;
    UlxMutexLock lock(&mutex);
    if (Passes(call)) return false;
    transaction.heldBySnapshot = true;
    WaitForSnapshot();
    transaction.heldBySnapshot = false;
    transaction.inCall.store(true, std::memory_order_relaxed);
    const bool passesFilter = threadFilter == 0 || threadFilter == RecordedThreadId(transaction.threadId);
    // Only the transaction can keep a command from running.
    return (transaction.writeEnabled && passesFilter) || !transaction.apiCallEnabled ||
           (transaction.stateTrackingEnabled && JormTraceTransaction::SelectTraceFunc(call, traceFlags));
}

// Between captures most GL calls pass the logger by, and a context would get the wrappers only with its next
// swap. So the contexts of other threads get them now, and each time anew, as a swap puts the old entries
// back. A thread that arrives in one has left the call that it was in; an idle one looks like one in a long
// call.
bool JormManualLogger::HoldUnwrappedCalls() {
    const u32 ownThread = UlxOsUtils::GetThreadID();
    UlxEntryTable wrappers = *glTable;
    UlxLogOverrideUlxEntryTable(&wrappers);
    bool allHeld = true;
    for (const UlxLogContextTraceInfo* info : traceInfo.contexts) {
        const EglRef<EglContext> context = EglDisplay::AcquireOnAnyDisplay<EglContext>(info->context);
        const u32 thread = context ? context->binding.Thread() : 0;
        if (thread == 0 || thread == ownThread || !info->dispatch || info->dispatch->answersWithoutContext)
            continue;
        UlxCopyEntries(&info->dispatch->table, wrappers);
        const Transaction* other = TransactionOf(thread);
        if (!other || !other->heldBySnapshot) allHeld = false;
    }
    return allHeld;
}

// The tables stay until the profiler stops the capture, as it then takes new copies of them.
void JormManualLogger::EndLog(const Transaction&) {
    if (!fileWriter.HasFailed()) return;
    (void)EndLogFile();  // which reports the failure
    UpdateAllTransactionsFlags(false);
}

void JormManualLogger::UpdateAllTransactionsFlags(bool write) {
    for (Transaction* transaction : transactions) {
        transaction->apiCallEnabled = true;
        transaction->stateTrackingEnabled = true;
        transaction->writeEnabled = write;
    }
}

bool JormManualLogger::GetOwn(Switch which) const {
    const Transaction* own = OwnTransaction();
    return own && own->*which;
}

void JormManualLogger::SetOwn(Switch which, bool enabled) {
    if (Transaction* own = OwnTransaction()) own->*which = enabled;
}

void JormManualLogger::SetImgTexTargetEnabled(bool enabled) {
    UlxMutexLock lock(&mutex);
    imageTextureTarget = dataStore.imageTargetEnabled = enabled;
}

void JormManualLogger::SetBindTexEnabled(bool enabled) {
    UlxMutexLock lock(&mutex);
    bindTexture = dataStore.bindTextureEnabled = enabled;
}
