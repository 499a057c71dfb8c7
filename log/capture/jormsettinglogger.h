#pragma once

#include "log/capture/jormcapturegroups.h"
#include "log/capture/jormlogger.h"

// The logger that the settings ask for. It records the whole run into one file, or opens a file for each
// range of the capture window and begins it with a snapshot.
class JormSettingLogger final : public JormLogger {
public:
    void EndLog(const JormTraceWriteTransaction& transaction) override;

private:
    UlxStatus Initialize(const UlxLoggerCreateData& data) override;
    bool PrecheckTransaction(JormTraceWriteTransaction& transaction, UlxLogCall call) override;
    bool IsTracking(const JormTraceWriteTransaction&) const override { return !finished; }
    // What a call does before the snapshot is in the snapshot.
    bool IsWriting(const JormTraceWriteTransaction&) const override { return !writeStatePending; }

    // Opens the file of the current range.
    UlxStatus InitLogFile();
    void EndRange();
    void CheckWriteStates(JormTraceWriteTransaction& transaction);

    JormCaptureGroups window;
    char filePrefix[kJormPathSize] = "";
    bool flush = false;
    bool writeStatePending = false;
    // A file is open. Calls outside the ranges read this and take no lock.
    std::atomic<bool> inRange = false;
};
