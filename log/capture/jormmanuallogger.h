#pragma once

#include "log/capture/jormlogger.h"

// The logger that the profiler drives. It tracks objects from its creation on, so that a capture can start at
// any call, and has every command wrapped only while a file is open.
class JormManualLogger final : public JormLogger {
public:
    UlxStatus StartLoggingName(const char* path, const UlxLogStartData& start) override;
    UlxStatus StartLoggingFile(FILE* stream, const UlxLogStartData& start) override;
    UlxStatus StopLogging() override;
    UlxStatus EndFrame() override;
    UlxStatus InsertMetadata(u32 kind, u32 subKind, const void* data, u32 size) override;
    // During a capture the mode takes effect when it stops.
    UlxStatus SetStateTrackingMode(UlxLogTraceMode mode) override;

    bool GetWriteEnabled() override { return GetOwn(&Transaction::writeEnabled); }
    void SetWriteEnabled(bool enabled) override { SetOwn(&Transaction::writeEnabled, enabled); }
    bool GetStateTrackingEnabled() override { return GetOwn(&Transaction::stateTrackingEnabled); }
    void SetStateTrackingEnabled(bool enabled) override {
        SetOwn(&Transaction::stateTrackingEnabled, enabled);
    }
    bool GetApiCallEnabled() override { return GetOwn(&Transaction::apiCallEnabled); }
    void SetApiCallEnabled(bool enabled) override { SetOwn(&Transaction::apiCallEnabled, enabled); }

    bool GetImgTexTargetEnabled() override { return imageTextureTarget; }
    void SetImgTexTargetEnabled(bool enabled) override;
    bool GetBindTexEnabled() override { return bindTexture; }
    void SetBindTexEnabled(bool enabled) override;

    void EndLog(const JormTraceWriteTransaction& transaction) override;

private:
    using Transaction = JormTraceWriteTransaction;
    using Switch = std::atomic<bool> Transaction::*;

    UlxStatus Initialize(const UlxLoggerCreateData& data) override;
    bool PrecheckTransaction(Transaction& transaction, UlxLogCall call) override;
    bool HoldUnwrappedCalls() override;
    bool IsTracking(const Transaction& transaction) const override {
        return transaction.stateTrackingEnabled;
    }
    bool IsWriting(const Transaction& transaction) const override { return transaction.writeEnabled; }

    // A thread that has made no call has no switches.
    bool GetOwn(Switch which) const;
    void SetOwn(Switch which, bool enabled);
    // Every thread's calls are run and tracked again.
    void UpdateAllTransactionsFlags(bool write);

    // With a path the stream is opened here.
    UlxStatus StartLogging(const char* path, FILE* stream, const UlxLogStartData& start);
    void Install(void (*eglInstaller)(EGLULXIF_FUNCS*), void (*glInstaller)(UlxEntryTable*));
    void ResetStateTrackingMode();

    bool install = false;
    EGLULXIF_FUNCS* liveEglTable = nullptr;
    EGLULXIF_FUNCS* eglTable = nullptr;
    UlxEntryTable* glTable = nullptr;
    UlxLogTraceMode traceMode = UlxLogTraceMode::Transactions;
    // As the profiler reads them. The data store's switches are off until the profiler sets them.
    std::atomic<bool> imageTextureTarget = false;
    std::atomic<bool> bindTexture = false;
};
