/*
 * Keeps one transaction for each calling thread and decides, call by call, whether it is recorded
 * in the capture file. A call enters through BeginTransaction, its records take their settings
 * from BeginLog, and EndTransaction closes it. A start with a snapshot, as in the manual logger,
 * runs WaitForOtherThreads, BeginLogFile and WriteStates in this order, holding the mutex except
 * in the pauses of the wait. Once `finished` is set, BeginTransaction creates no more
 * transactions, and a thread's own lasts only until its outermost call ends.
 */
#include "log/capture/jormlogger.h"

#include <algorithm>
#include <utility>

#include "log/capture/jormmanuallogger.h"
#include "log/capture/jormsettinglogger.h"
#include "log/capture/ulxlogutils.h"
#include "ulx/egl/eglapi.h"
#include "ulx/util/ulxosutils.h"

namespace {
// Another thread may be waiting, inside its call, for something that only the snapshot's thread can do.
constexpr u32 kMostWaitForCallsMs = 2000;
constexpr u32 kWaitStepUs = 500;
// What a step takes beyond this doesn't count, as the other threads were stopped too, or as busy.
constexpr u32 kLongestStepMs = 100;

// The caller holds the mutex exactly once, or the others would stay locked out during the sleep.
// What it guards may have changed on return, so callers read it again.
void SleepWithout(UlxMutex* mutex) {
    mutex->Unlock();
    UlxOsUtils::Usleep(kWaitStepUs);
    mutex->Lock();
}
}  // namespace

UlxStatus JormLogger::Create(const UlxLoggerCreateData& data, UlxLogger** logger) {
    JormLogger* created;
    if (data.kind == UlxLoggerCreateData::Kind::Profiler) {
        created = new (std::nothrow) JormManualLogger;
    } else {
        created = new (std::nothrow) JormSettingLogger;
    }
    if (!created) return UlxStatus::OutOfMemory;
    return UlxFinishCreate<UlxLogger>(created->Initialize(data), created, logger);
}

JormLogger::JormLogger()
    : ownTransaction([](void* ofEndingThread) {
          // A lambda without captures can't know the logger, so the transaction leads back to it.
          auto* transaction = static_cast<JormTraceWriteTransaction*>(ofEndingThread);
          transaction->logger->DestroyTransaction(transaction);
      }),
      processId(UlxOsUtils::GetProcessID()) {}

JormLogger::~JormLogger() {
    ownTransaction.Delete();
    for (JormTraceWriteTransaction* transaction : transactions) delete transaction;
    if (!finished) (void)EndLogFile();  // there may be none; Unload has ended what may be ended
}

// Other threads may still be making calls, so nothing is freed.
void JormLogger::Unload() {
    finished = true;
    if (processId != UlxOsUtils::GetProcessID()) {
        // The child was forked before eglInitialize, so nothing has called LeaveToParent.
        if (ownedStream) fileWriter.Abandon();
    } else if (!mutex.IsHeldByCaller()) {  // else the thread is inside a record
        UlxMutexLock lock(&mutex);
        // The profiler may have closed a stream of its own by now.
        if (ownedStream) (void)EndLogFile();  // which reports its failure
    }
    ownTransaction.Delete();
}

// Another thread of the parent may have held the mutex, so the child's calls mustn't come to it.
void JormLogger::LeaveToParent() {
    finished = true;
    fileWriter.Abandon();
    ownTransaction.Delete();
}

JormTraceWriteTransaction* JormLogger::CreateTransaction() {
    auto* transaction =
        new (std::nothrow) JormTraceWriteTransaction(this, {&idTable, &dataStore, &fileWriter, &traceInfo});
    if (!transaction) return nullptr;
    ownTransaction.Set(transaction);
    // Locking again in DestroyTransaction is fine, as the mutex is recursive.
    UlxMutexLock lock(&mutex);
    // Set returns nothing that is looked at here, so reading the slot back shows whether the
    // pointer was stored.
    if (OwnTransaction() != transaction || !transactions.Append(transaction)) {
        DestroyTransaction(transaction);
        return nullptr;
    }
    transaction->writeEnabled = fileWriter.IsInitialized();
    return transaction;
}

// Only for the thread that owns the transaction, since the slot cleared at the end is the calling
// thread's.
void JormLogger::DestroyTransaction(JormTraceWriteTransaction* transaction) {
    UlxMutexLock lock(&mutex);
    transactions.Remove(transaction);
    delete transaction;
    ownTransaction.Set(nullptr);
}

UlxLogTransaction* JormLogger::BeginTransaction(UlxLogCall call) {
    JormTraceWriteTransaction* transaction = OwnTransaction();
    // A call that is in progress on this thread still needs the transaction.
    if (finished.load(std::memory_order_relaxed) && (!transaction || transaction->depth == 0)) {
        if (transaction) DestroyTransaction(transaction);
        return nullptr;
    }
    const bool passes = Passes(call);
    if (!transaction && !passes) transaction = CreateTransaction();
    if (!transaction) return nullptr;

    // Counted even where null is returned below, so each BeginTransaction needs its
    // EndTransaction. If a call makes another one inside, depth goes 1, 2, and the inner one gets
    // null, which leaves a single record for the outer.
    ++transaction->depth;
    // While the snapshot is written its calls are recorded at whatever depth they come, without
    // asking PrecheckTransaction.
    if (transaction->writingSnapshot) return transaction;
    if (transaction->depth > 1) return nullptr;
    transaction->outermostCall = call;
    return !passes && PrecheckTransaction(*transaction, call) ? transaction : nullptr;
}

void JormLogger::LetSignalsPass(bool pass) {
    const UlxMutexLock lock(&passingSignal);
    signalsPass = pass;
}

// On true the caller leaves with passingSignal locked. LetSignalsPass needs the same lock, so it
// can't change the flag before the passing signal has ended.
bool JormLogger::Passes(UlxLogCall call) {
    if (call != UlxLogCall::EglSignalSync) return false;
    passingSignal.Lock();
    if (signalsPass) return true;  // EndTransaction unlocks it
    passingSignal.Unlock();
    return false;
}

void JormLogger::EndTransaction() {
    // The flag can't change while a signal holds the lock, so reading false proves that this
    // thread has nothing to unlock.
    if (signalsPass.load(std::memory_order_relaxed) && passingSignal.IsHeldByCaller()) passingSignal.Unlock();
    JormTraceWriteTransaction* transaction = OwnTransaction();
    if (!transaction || transaction->depth == 0) return;
    if (--transaction->depth != 0 || transaction->writingSnapshot) return;
    // Done without the mutex; the release order lets a snapshot that reads false also see what the
    // call did before.
    transaction->inCall.store(false, std::memory_order_release);
    if (transaction->outermostCall == UlxLogCall::EglReleaseThread) DestroyTransaction(transaction);
}

JormTransactionUpdateData JormLogger::BeginLog(const JormTraceWriteTransaction& transaction,
                                               UlxLogCall call) const {
    const bool snapshot = transaction.writingSnapshot;
    return {
        .call = call,
        .threadId = RecordedThreadId(transaction.threadId),
        // The snapshot's eglMakeCurrent and eglBindAPI end no frame, whatever the mask.
        .isFrameDelim = !snapshot && UlxLogUtils::IsFrameDelim(frameDelimiterMask, call),
        .isDrawDelim = UlxLogUtils::IsDrawDelim(call),
        .track = !snapshot && IsTracking(transaction),
        .traceFlags = traceFlags,
        .write = fileWriter.IsInitialized() && (snapshot || IsWriting(transaction)),
        .omitMask = GetOmitDataParamDirMask(options, call),
        .dispatch = snapshot ? dispatch : nullptr,
    };
}

// Each call answers to one of the two output options. With kOmitStateOutput alone, a data output
// function keeps its output and any other call loses it; kOmitReturnData adds the return direction
// to either result.
u32 JormLogger::GetOmitDataParamDirMask(u32 options, UlxLogCall call) {
    using namespace UlxLogOptions;
    if (options == kOmitEverything || (options & kOmitTextureData && UlxLogUtils::IsTextureDataFunc(call))) {
        return kUlxLogAllDirections;
    }
    const u32 omitsOutput = UlxLogUtils::IsDataOutputFunc(call) ? kOmitDataOutput : kOmitStateOutput;
    return (options & omitsOutput ? kUlxLogOut : 0u) | (options & kOmitReturnData ? kUlxLogReturn : 0u);
}

UlxStatus JormLogger::BeginLogFile(FILE* stream, bool owned, const JormFileWriter::Config& config) {
    ULX_ASSERT(stream && !fileWriter.IsInitialized());
    // Set before the header is written, so that EndLogFile closes an owned stream when Initialize
    // fails.
    ownedStream = owned ? stream : nullptr;
    return fileWriter.Initialize(stream, config) == UlxStatus::Ok ? UlxStatus::Ok : EndLogFile();
}

UlxStatus JormLogger::EndLogFile() {
    if (!fileWriter.IsInitialized()) return UlxStatus::Failed;
    UlxStatus status = fileWriter.Finalize();
    fileWriter.Destroy();
    // Closing can still fail after a good Finalize, and then the file counts as failed too. A
    // stream that isn't owned stays open for its owner.
    if (ownedStream && std::fclose(ownedStream) != 0) status = kJormWriteFailed;
    ownedStream = nullptr;
    threadFilter = 0;
    if (status != UlxStatus::Ok) {
        UlxOsUtils::LogSystem("ULXAPILOG: Writing the JORM file failed, capture ended: Name = %s, PID = %u\n",
                              UlxOsUtils::GetProcessName(), UlxOsUtils::GetProcessID());
    }
    return status;
}

void JormLogger::WaitForOtherThreads(const JormTraceWriteTransaction& own) {
    u32 waitedMs = 0;
    u32 last = u32(UlxOsUtils::Timestamp());
    snapshotWaiting = true;
    for (;;) {
        bool anyInCall = !HoldUnwrappedCalls();
        for (JormTraceWriteTransaction* transaction : transactions) {
            // Set anew in each round, as calls end and threads come and go during the sleep. After
            // a timeout the flag stays on the threads that were still busy.
            transaction->missedSnapshot = transaction != &own && transaction->inCall;
            anyInCall |= transaction->missedSnapshot;
        }
        const u32 now = u32(UlxOsUtils::Timestamp());
        // The unsigned difference survives a wrap of the clock: from 0xFFFFFFFB to 5 makes 10. A
        // step of 5000 ms counts as 100, so at least 21 steps of that length are needed to exceed
        // 2000.
        waitedMs += std::min(now - std::exchange(last, now), kLongestStepMs);
        if (!anyInCall || waitedMs > kMostWaitForCallsMs) break;
        SleepWithout(&mutex);
    }
    // From here on the mutex itself keeps new calls out.
    snapshotWaiting = false;
}

void JormLogger::WaitForSnapshot() {
    while (snapshotWaiting) SleepWithout(&mutex);
}

// The pointer holds only as long as the mutex does, since an ending thread deletes its
// transaction.
const JormTraceWriteTransaction* JormLogger::TransactionOf(u32 threadId) const {
    for (const JormTraceWriteTransaction* transaction : transactions) {
        if (transaction->threadId == threadId) return transaction;
    }
    return nullptr;
}

bool JormLogger::IsThreadInCall(u32 threadId) const {
    const JormTraceWriteTransaction* transaction = TransactionOf(threadId);
    // Reads the flag from the wait and not inCall, so a thread whose call ends during the snapshot
    // still counts as busy throughout.
    return transaction && transaction->missedSnapshot;
}

void JormLogger::WriteStates(JormTraceWriteTransaction& own) {
    const UlxLogErrorGuard errors(nullptr);
    own.writingSnapshot = true;
    WriteCurrentState();
    own.writingSnapshot = false;
    dispatch = nullptr;
    // RecordedThreadId applies the override to every thread, so one left behind would put later
    // records under the wrong thread.
    threadIdOverride = 0;
}

// An attribute that really is 0 looks the same as a failed query.
EGLint JormLogger::GetContextAttribute(EGLDisplay display, EGLContext context, EGLint attribute) {
    EGLint value = 0;
    return EglApi::QueryContext(display, context, attribute, &value) ? value : 0;
}

EGLint JormLogger::GetImageAttribute(EGLDisplay display, EGLImageKHR image, EGLint attribute) {
    EGLint value = 0;
    return EglApi::QueryImage(display, image, attribute, &value) ? value : 0;
}
