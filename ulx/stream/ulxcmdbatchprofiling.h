#pragma once

#include "ulx/memory/ulxmempool.h"

class UlxCmdMgr;

// Asks the kernel when a submission was issued, started and done. A request is for the work being recorded;
// the record can be read once the GPU has passed its timestamp:
//
//     UlxTimestamp timestamp = cmdMgr->CurrentTimestamp();
//     profiling->RequestProfiling();
//     ...
//     pvn_profile profile;
//     profiling->RetrieveData(timestamp, &profile);
class UlxCmdBatchProfiling {
public:
    // Null when memory is short.
    static UlxCmdBatchProfiling* Create(UlxContext* context, UlxCmdMgr* cmdMgr);
    void Destroy();

    // Each request that succeeds needs its RetrieveData, if only with null.
    UlxStatus RequestProfiling();
    // BadData when nobody asked for the timestamp.
    UlxStatus RetrieveData(const UlxTimestamp& timestamp, pvn_profile* profile);

    // For UlxCmdMgr: adds the buffer for the record to the submission of the current timestamp, if it's
    // wanted.
    void AddProfilingBuffer(pvn_ibdesc* ibs, u32* ibCount, u32* issueFlags);

private:
    struct Request;

    UlxCmdBatchProfiling(UlxContext* context, UlxCmdMgr* cmdMgr) : context(context), cmdMgr(cmdMgr) {}
    ~UlxCmdBatchProfiling() = default;

    Request** FindBufferByTimestamp(const UlxTimestamp& timestamp);
    void Drop(Request** link);

    UlxContext* context;
    UlxCmdMgr* cmdMgr;
    UlxMemPool* pool = nullptr;
    Request* requests = nullptr;
};
