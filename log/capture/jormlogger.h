#pragma once

#include "include/eglulxif.h"
#include "log/capture/jormdatastore.h"
#include "log/capture/jormfilewriter.h"
#include "log/capture/jormtransaction.h"
#include "log/capture/ulxlogger.h"
#include "log/capture/ulxlogids.h"
#include "log/capture/ulxlogtraceinfo.h"
#include "ulx/util/ulxthreads.h"

struct UlxEntryTable;

constexpr u32 kJormPathSize = 2048;

struct UlxLoggerCreateData {
    enum class Kind { Settings, Profiler };
    Kind kind;
    EGLULXIF_FUNCS* liveEglTable;
    bool install;  // the wrappers go into the tables in use
    bool imageTextureTarget;
    bool bindTexture;

    // For a logger that follows the settings
    const char* captureWindow;
    const char* filePrefix;
    u32 frameDelimiterMask;
    u32 options;
    bool flush;

    // For the profiler's: the manager's copies of the tables
    EGLULXIF_FUNCS* eglTable;
    UlxEntryTable* glTable;
};

// What both loggers are made of: the capture file, the tracked objects, a transaction for each thread, and
// the one mutex that guards them all. They differ in who says when to record: JormSettingLogger follows the
// capture window, JormManualLogger the profiler.
class JormLogger : public UlxLogger {
public:
    static UlxStatus Create(const UlxLoggerCreateData& data, UlxLogger** logger);

    UlxLogTransaction* BeginTransaction(UlxLogCall call) final;
    void EndTransaction() final;
    void SetThreadIdOverride(u32 threadId) final { threadIdOverride = threadId; }
    UlxLogTraceInfo* GetUlxLogTraceInfo() final { return &traceInfo; }
    UlxMutex* GetMutex() final { return &mutex; }
    UlxDispatch* GetUlxDispatch() final { return dispatch; }
    void Unload() final;
    void LeaveToParent() final;

    // For the transactions, which hold the mutex from the one to the other.
    JormTransactionUpdateData BeginLog(const JormTraceWriteTransaction& transaction, UlxLogCall call) const;
    // Not called for the records of a snapshot.
    virtual void EndLog(const JormTraceWriteTransaction& transaction) = 0;

    // The directions whose data the option word leaves out of a call's record.
    static u32 GetOmitDataParamDirMask(u32 options, UlxLogCall call);

    // For the snapshot: whether the thread is still inside a call that it began before, so that its context
    // must be left alone.
    bool IsThreadInCall(u32 threadId) const;
    // 0 when the query fails.
    static EGLint GetContextAttribute(EGLDisplay display, EGLContext context, EGLint attribute);
    static EGLint GetImageAttribute(EGLDisplay display, EGLImageKHR image, EGLint attribute);

protected:
    JormLogger();
    ~JormLogger() override;
    virtual UlxStatus Initialize(const UlxLoggerCreateData& data) = 0;

    // Whether an outermost call needs its transaction.
    virtual bool PrecheckTransaction(JormTraceWriteTransaction& transaction, UlxLogCall call) = 0;
    // Whether the thread's calls are tracked and written at present.
    virtual bool IsTracking(const JormTraceWriteTransaction& transaction) const = 0;
    virtual bool IsWriting(const JormTraceWriteTransaction& transaction) const = 0;

    JormTraceWriteTransaction* OwnTransaction() const { return ownTransaction.Get(); }
    // Null for a thread that has none.
    const JormTraceWriteTransaction* TransactionOf(u32 threadId) const;
    // Null when memory is short.
    JormTraceWriteTransaction* CreateTransaction();
    u32 RecordedThreadId(u32 threadId) const { return threadIdOverride ? threadIdOverride : threadId; }

    // Writes the header; a failure is reported and leaves no file. A stream that is `owned` is closed with
    // it.
    UlxStatus BeginLogFile(FILE* stream, bool owned, const JormFileWriter::Config& config);
    // Failed without a file. One that couldn't be written to its end is reported.
    UlxStatus EndLogFile();

    // A snapshot reads the contexts of other threads, so it waits until their calls have ended, and new calls
    // wait for it. Both functions give up the mutex while they wait: the caller holds it once.
    void WaitForOtherThreads(const JormTraceWriteTransaction& own);
    void WaitForSnapshot();
    // From the moment in which a snapshot is due until it comes to the signals, they neither wait for it nor
    // are recorded: it has the mutex, and may itself be waiting for what they let go on.
    void LetSignalsPass(bool pass);
    bool Passes(UlxLogCall call);
    // For a logger that doesn't see all calls: whether no other thread can be in one that it doesn't see.
    virtual bool HoldUnwrappedCalls() { return true; }
    // Runs WriteCurrentState with the calling thread's wrappers turned into recorders.
    void WriteStates(JormTraceWriteTransaction& own);

    UlxMutex mutex{UlxMutexLevel::Egl};
    JormFileWriter fileWriter;
    UlxLogIdTable idTable;
    UlxLogTraceInfo traceInfo;
    JormDataStore dataStore;
    UlxList<JormTraceWriteTransaction*> transactions;

    u32 frameDelimiterMask = 0;
    u32 options = 0;
    JormTraceFlag traceFlags = JormTraceFlag::Images;
    u32 threadFilter = 0;  // the one thread to record; 0 for all
    // Nothing will be recorded any more.
    std::atomic<bool> finished = false;

private:
    friend class JormSnapshot;

    // Writes the calls that rebuild all EGL and GL objects and their state.
    void WriteCurrentState();
    void DestroyTransaction(JormTraceWriteTransaction* transaction);

    UlxThreadPointer<JormTraceWriteTransaction> ownTransaction;
    const u32 processId;
    FILE* ownedStream = nullptr;
    std::atomic<bool> signalsPass = false;       // changed under this mutex,
    UlxMutex passingSignal{UlxMutexLevel::Egl};  // which a signal holds as long as it passes
    bool snapshotWaiting = false;

    // Set by the snapshot for each context and object that it writes
    UlxDispatch* dispatch = nullptr;
    u32 threadIdOverride = 0;
};
