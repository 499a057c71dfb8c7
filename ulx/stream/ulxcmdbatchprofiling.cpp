/*
 * Lets the kernel fill in a record of times for submissions that somebody asked about.
 * RequestProfiling ties a zeroed pool buffer to the current timestamp, AddProfilingBuffer passes
 * it along when that submission is put together, and RetrieveData copies the record out. The list
 * `requests` joins the three; its key is the position of the timestamp, so a request has to come
 * before its submission is made.
 */
#include "ulx/stream/ulxcmdbatchprofiling.h"

#include <cstring>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxmem.h"

// Issue flags that go with kPvnIssueProfile.
constexpr u32 kIssueProfileCpu = 0x1;
constexpr u32 kIssueProfileGpu = 0x20;

struct UlxCmdBatchProfiling::Request {
    Request* next;
    u64 position;  // of the timestamp
    UlxBufferDesc* buffer;
    // Calls of RequestProfiling for this timestamp less those of RetrieveData; at zero the buffer
    // goes back.
    u32 refCount;
};

UlxCmdBatchProfiling* UlxCmdBatchProfiling::Create(UlxContext* context, UlxCmdMgr* cmdMgr) {
    UlxCmdBatchProfiling* profiling = new (std::nothrow) UlxCmdBatchProfiling(context, cmdMgr);
    if (!profiling) return nullptr;
    UlxMemPoolCreateData data = {
        .context = context,
        .bufferDwords = 0x1000,
        .limit = 512,
        .keepCount = 16,
        .type = UlxMemType::GLGpuScopeTool,
    };
    if (UlxMemPool::Create(data, &profiling->pool) == UlxStatus::Ok) return profiling;
    delete profiling;
    return nullptr;
}

void UlxCmdBatchProfiling::Destroy() {
    while (requests) Drop(&requests);
    pool->Destroy();
    delete this;
}

// Gives the link rather than the request, so that Drop can unhook it without a second search. When
// nothing matches it's the null link at the end, hence the callers' test of what it points to.
UlxCmdBatchProfiling::Request** UlxCmdBatchProfiling::FindBufferByTimestamp(const UlxTimestamp& timestamp) {
    Request** link = &requests;
    while (*link && (*link)->position != timestamp.Position()) link = &(*link)->next;
    return link;
}

void UlxCmdBatchProfiling::Drop(Request** link) {
    Request* request = *link;
    *link = request->next;
    pool->AddToBusyList(request->buffer);
    UlxFree(request);
}

UlxStatus UlxCmdBatchProfiling::RequestProfiling() {
    UlxTimestamp current = cmdMgr->CurrentTimestamp();
    if (Request* request = *FindBufferByTimestamp(current)) {
        ++request->refCount;
        return UlxStatus::Ok;
    }
    UlxBufferDesc* buffer = pool->GetMemory(false);
    if (!buffer) return UlxStatus::OutOfMemory;
    auto* request = UlxCallocArray<Request>(1, UlxMemType::GLGpuScopeTool);
    if (!request) {
        // No submission has seen this buffer, so it needn't go through the busy list as those from
        // Drop do.
        pool->AddToFreeList(buffer);
        return UlxStatus::OutOfMemory;
    }
    // What stays if the submission isn't run.
    std::memset(buffer->cpuAddress, 0, sizeof(pvn_profile));
    *request = {requests, current.Position(), buffer, 1};
    requests = request;
    return UlxStatus::Ok;
}

void UlxCmdBatchProfiling::AddProfilingBuffer(pvn_ibdesc* ibs, u32* ibCount, u32* issueFlags) {
    const Request* request = requests ? *FindBufferByTimestamp(cmdMgr->CurrentTimestamp()) : nullptr;
    if (!request) return;
    // Takes one more element of `ibs`, for which the caller must have left room.
    ibs[(*ibCount)++] = {.gpuaddr = request->buffer->GpuAddress(0),
                         .sizedwords = sizeof(pvn_profile) / 4,
                         .flags = kPvnIbProfiling};
    *issueFlags |= kPvnIssueProfile | kIssueProfileCpu;
    if (context->device->info.profiling_supported && !context->settings->disableHwProfiling) {
        *issueFlags |= kIssueProfileGpu;
    }
    cmdMgr->GfxMemConfirmed(request->buffer->gfxMem, UlxAccessType::Write | UlxAccessType::ByProfiling);
}

UlxStatus UlxCmdBatchProfiling::RetrieveData(const UlxTimestamp& timestamp, pvn_profile* profile) {
    Request** link = FindBufferByTimestamp(timestamp);
    if (!*link) return UlxStatus::BadData;
    // The record isn't waited for here; a null `profile` just gives up the request.
    if (profile) std::memcpy(profile, (*link)->buffer->cpuAddress, sizeof *profile);
    if (--(*link)->refCount == 0) Drop(link);
    return UlxStatus::Ok;
}
