#pragma once

#include <atomic>
#include <optional>

#include "log/capture/jormparameterstream.h"
#include "log/capture/jormtracetransaction.h"
#include "log/capture/ulxlogerrorguard.h"
#include "log/capture/ulxlogger.h"

class JormDataStore;
class JormFileWriter;
class JormLogger;

// What the logger has decided for one call.
struct JormTransactionUpdateData {
    UlxLogCall call;
    u32 threadId;
    bool isFrameDelim;
    bool isDrawDelim;
    bool track;
    JormTraceFlag traceFlags;
    bool write;
    u32 omitMask;
    UlxDispatch* dispatch;  // null for the calling thread's
};

// The parts of the logger that all its transactions work on.
struct JormTransactionCreateData {
    UlxLogIdTable* idTable;
    const JormDataStore* dataStore;
    JormFileWriter* fileWriter;
    UlxLogTraceInfo* traceInfo;
};

// The half of a transaction that writes a call into the capture file: its metadata records, then its own.
class JormTransaction {
public:
    explicit JormTransaction(const JormTransactionCreateData& shared)
        : shared(shared), stream(shared.idTable) {}

    UlxLogParameterStream* BeginLog(const JormTransactionUpdateData& call);
    void ProcessLog(const JormTransactionUpdateData& call);
    UlxStatus EndLog(const JormTransactionUpdateData& call);

    u32 FileSerial() const;

private:
    UlxStatus WriteMetadata(const JormTransactionUpdateData& call);

    const JormTransactionCreateData shared;
    JormParameterStream stream;
};

// Hands each parameter to the halves that take part in the call.
class JormTraceWriteStream final : public UlxLogParameterStream {
public:
    void Write(const UlxLogParameter& parameter) override {
        if (tracking) tracking->Write(parameter);
        if (file) file->Write(parameter);
    }

    UlxLogParameterStream* tracking = nullptr;
    UlxLogParameterStream* file = nullptr;
};

// The transaction of one thread, from its first call to eglReleaseThread or its end.
class JormTraceWriteTransaction final : public UlxLogTransaction {
public:
    JormTraceWriteTransaction(JormLogger* logger, const JormTransactionCreateData& shared);

    bool BeginCall() override;
    void EndCall() override;
    UlxLogParameterStream* BeginLog(UlxLogCall call, bool refused) override;
    void ProcessLog() override;
    void EndLog() override;

    // These ask about the call being logged.
    bool IsFrameDelim() const { return current.isFrameDelim; }
    bool IsDrawDelim() const { return current.isDrawDelim; }

    // The logger's record of the thread.
    JormLogger* const logger;
    const u32 threadId;
    u32 depth = 0;  // more than 1 for a call inside a call, made by the driver or by a callback
    UlxLogCall outermostCall = UlxLogCall::None;
    bool writingSnapshot = false;  // the thread's calls are written, but neither run nor tracked

    // The thread is using its context, which a snapshot must wait for.
    std::atomic<bool> inCall = false;
    bool heldBySnapshot = false;  // its next call is waiting for the snapshot
    bool missedSnapshot = false;  // the last snapshot has given up waiting

    // The profiler's switches; starting and stopping a capture sets them for all threads.
    std::atomic<bool> apiCallEnabled = true;
    std::atomic<bool> stateTrackingEnabled = true;
    std::atomic<bool> writeEnabled = false;

private:
    JormTransactionUpdateData current = {};
    JormTraceWriteStream stream;
    JormTraceTransaction tracking;
    JormTransaction file;
    std::optional<UlxLogErrorGuard> errorGuard;
    bool logOpen = false;

    // A command that runs inside its open log.
    enum class Pause { None, KeepingMutex, WithoutMutex };
    Pause pause = Pause::None;
    u32 fileBeforePause = 0;
};
