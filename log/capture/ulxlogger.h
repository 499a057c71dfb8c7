#pragma once

#include <cstdio>

#include "log/capture/ulxlogcall.h"

class UlxLogParameterStream;
class UlxLogTraceInfo;
class UlxMutex;
struct UlxDispatch;

// What the capture wrappers and the profiler see of the capture. A wrapper does this:
//
//     UlxLogTransaction* transaction = logger->BeginTransaction(call);
//     if (!transaction) {
//         result = Command(arguments);
//     } else {
//         if (transaction->BeginCall()) {
//             result = Command(arguments);
//             transaction->EndCall();
//         }
//         UlxLogParameterStream* stream = transaction->BeginLog(call);
//         ... a Write for each argument
//         transaction->ProcessLog();
//         ... a Write for the result
//         transaction->EndLog();
//     }
//     logger->EndTransaction();
//
// A wrapper that must see the state before its command runs puts BeginCall to EndCall behind ProcessLog.

// Carries the calls of one thread to the state tracking and to the capture file.
//
// From BeginLog to EndLog no other thread records, and whatever GL or EGL errors the thread causes are taken
// back. Both pause from BeginCall to EndCall, as a GL command may wait for other threads.
class UlxLogTransaction {
public:
    // False when the command is to be recorded without being run; its result is 0 then.
    virtual bool BeginCall() = 0;
    virtual void EndCall() = 0;

    // Never null. A call that GL has `refused` changes no tracked object.
    virtual UlxLogParameterStream* BeginLog(UlxLogCall call, bool refused = false) = 0;
    // Appends what the call reads besides its parameters: client arrays, mapped bytes.
    virtual void ProcessLog() = 0;
    virtual void EndLog() = 0;

protected:
    ~UlxLogTransaction() = default;
};

// Which wrappers keep the tracked objects up to date while the profiler isn't capturing.
enum class UlxLogTraceMode : u32 {
    Transactions = 0,
    Profiler = 1,  // the most frequent commands go without a transaction
};

// Bits of the option word, which says what data stays out of the file.
namespace UlxLogOptions {
constexpr u32 kOmitStateOutput = 1 << 0;
constexpr u32 kOmitDataOutput = 1 << 1;
constexpr u32 kOmitReturnData = 1 << 2;
constexpr u32 kOmitTextureData = 1 << 3;
constexpr u32 kOmitEverything = 255;  // a value of the whole word
}  // namespace UlxLogOptions

// How the profiler wants a capture file written.
struct UlxLogStartData {
    bool writeState;         // begin with a snapshot
    bool manualFrames;       // only EndFrame ends a frame
    u32 frameDelimiterMask;  // see UlxLogUtils::IsFrameDelim
    u32 threadFilter;        // the one thread to record; 0 for all
    u32 options;             // UlxLogOptions
    bool flush;              // after each record
    // Called when all has gone well, and before the calls of other threads go on: who has put the manager's
    // tables into use replaces them by the ones with all wrappers.
    void (*started)();
};

// Decides call by call what is recorded.
class UlxLogger {
public:
    void Destroy() { delete this; }

    // Null when the call needs neither a record nor tracking. EndTransaction follows in both cases.
    virtual UlxLogTransaction* BeginTransaction(UlxLogCall call) = 0;
    virtual void EndTransaction() = 0;

    // The id that records carry in place of the calling thread's; 0 for none.
    virtual void SetThreadIdOverride(u32 threadId) = 0;
    // The tracked objects; hold GetMutex() to use them outside a transaction.
    virtual UlxLogTraceInfo* GetUlxLogTraceInfo() = 0;
    virtual UlxMutex* GetMutex() = 0;
    // The dispatch of the context that a snapshot is writing, else null.
    virtual UlxDispatch* GetUlxDispatch() = 0;

    // Completes the file when the library is unloaded; nothing is recorded afterwards.
    virtual void Unload() = 0;
    // For a forked child, which would spoil its parent's file: nothing more is recorded.
    virtual void LeaveToParent() = 0;

    // The profiler's requests. A logger that follows the settings refuses them.
    virtual UlxStatus StartLoggingName(const char* path, const UlxLogStartData& start) {
        return UlxStatus::Failed;
    }
    // The stream stays the caller's to close.
    virtual UlxStatus StartLoggingFile(FILE* stream, const UlxLogStartData& start) {
        return UlxStatus::Failed;
    }
    virtual UlxStatus StopLogging() { return UlxStatus::Failed; }
    virtual UlxStatus EndFrame() { return UlxStatus::Failed; }
    virtual UlxStatus InsertMetadata(u32 kind, u32 subKind, const void* data, u32 size) {
        return UlxStatus::Failed;
    }
    virtual UlxStatus SetStateTrackingMode(UlxLogTraceMode mode) { return UlxStatus::Failed; }

    // Whether the calling thread's calls are written, tracked and run.
    virtual bool GetWriteEnabled() { return false; }
    virtual void SetWriteEnabled(bool enabled) {}
    virtual bool GetStateTrackingEnabled() { return false; }
    virtual void SetStateTrackingEnabled(bool enabled) {}
    virtual bool GetApiCallEnabled() { return false; }
    virtual void SetApiCallEnabled(bool enabled) {}

    // Whether glEGLImageTargetTexture2DOES and glBindTexture record the contents of native buffers.
    virtual bool GetImgTexTargetEnabled() { return false; }
    virtual void SetImgTexTargetEnabled(bool enabled) {}
    virtual bool GetBindTexEnabled() { return false; }
    virtual void SetBindTexEnabled(bool enabled) {}

protected:
    virtual ~UlxLogger() = default;
};
