#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/render/ulxcmdmgr.h"
#include "ulx/util/ulxdebug.h"

// How long a wait for another context's work goes on before it makes sure that the context still lives.
constexpr u32 kOwnerCheckMilliseconds = 10;

UlxTimestamp UlxCmdMgr::At(u64 position) const {
    UlxTimestamp timestamp = {.context = m_context, .contextId = m_context->id};
    timestamp.SetPosition(position);
    return timestamp;
}

UlxTimestamp UlxCmdMgr::CurrentTimestamp() const {
    UlxMutexLock lock(&m_timeMutex);
    return At(m_current);
}

UlxTimestamp UlxCmdMgr::LastSubmittedTimestamp() const {
    UlxMutexLock lock(&m_timeMutex);
    return At(m_submitted);
}

// The id behind the last one that the kernel has; 0 isn't an id.
u64 UlxCmdMgr::NextPosition() const {
    u64 next = m_issued + 1;
    return u32(next) ? next : next + 1;
}

// The latest work up to a position that the kernel has. It may have refused the last part of a flush, and
// still be at work on those before.
u64 UlxCmdMgr::LastIssued(u64 position) const {
    UlxMutexLock lock(&m_timeMutex);
    return std::min(position, m_issued);
}

void UlxCmdMgr::AdvanceTimestamp() {
    u32 step = std::max(m_context->submit.timestampGranularity, 1u);
    u64 next = m_current + step;
    if (u32(m_current) > UINT32_MAX - step) {
        if (g_ulxDbgInfo.debugGroups) UlxDbgOutputMsg("Timestamp ID wrapped around");
        if (m_context->settings->waitOnTimestampWrap) WaitForAllSubmitted();
        next = ((m_current >> 32) + 1) << 32 | step;
    }
    UlxMutexLock lock(&m_timeMutex);
    m_current = next;
}

UlxTimestampStatus UlxCmdMgr::StatusOf(u64 position) {
    if (m_ifhMode != UlxIFHMode::Off && m_ifhMode != UlxIFHMode::KernelIgnores) {
        return UlxTimestampStatus::Retired;
    }
    UlxMutexLock lock(&m_timeMutex);
    if (position == m_current) return UlxTimestampStatus::Pending;
    position = std::min(position, m_issued);
    if (position > m_retired) {
        u32 id = 0;
        m_context->device->pvn.commandReadTimestamp(m_pvnDevice, m_pvnContext, kPvnTimestampRetired, &id);
        u64 retired = (m_issued >> 32) << 32 | id;
        if (retired > m_issued) {
            // An id of the epoch before.
            retired = retired >> 32 ? retired - (1ull << 32) : 0;
        }
        m_retired = std::max(m_retired, retired);
    }
    return position > m_retired ? UlxTimestampStatus::Busy : UlxTimestampStatus::Retired;
}

void UlxCmdMgr::WaitFor(u64 position) {
    UlxDbgTraceEntryPointAuto trace("WaitForTimestampInternal", kUlxTraceRendering);
    position = LastIssued(position);
    m_context->device->pvn.commandWaitTimestamp(m_pvnDevice, m_pvnContext, u32(position), kPvnWaitForever);
    // Whatever the kernel said: it doesn't come back before it's done with the work, or has given it up.
    UlxMutexLock lock(&m_timeMutex);
    m_retired = std::max(m_retired, position);
}

bool UlxCmdMgr::WaitForAllSubmitted() {
    if (m_issued == 0) return false;
    if (StatusOf(m_issued) == UlxTimestampStatus::Busy) WaitFor(m_issued);
    return true;
}

// False when the kernel can't free it later.
bool UlxCmdMgr::FreeAfter(u64 position, pvn_memdesc* memory) {
    const UlxPvnJumpTable& pvn = m_context->device->pvn;
    UlxTimestampStatus status = StatusOf(position);
    if (m_ifhMode != UlxIFHMode::Off || status == UlxTimestampStatus::Retired) {
        pvn.memoryFree(m_context->device->pvnDevice, memory);
        return true;
    }
    if (status == UlxTimestampStatus::Busy) position = LastIssued(position);
    return pvn.memoryFreeOnTimestamp(m_pvnDevice, m_pvnContext, memory, u32(position),
                                     kPvnTimestampRetired) == 0;
}

i32 UlxCmdMgr::TimestampAge(const UlxTimestamp& timestamp) const {
    constexpr i32 kUnknownAge = -2;
    if (timestamp.context != m_context || timestamp.contextId != m_context->id) return kUnknownAge;
    u32 step = std::max(m_context->submit.timestampGranularity, 1u);
    if (timestamp.id < step || m_ifhMode != UlxIFHMode::Off) return kUnknownAge;
    UlxTimestamp current = CurrentTimestamp();
    if (timestamp.epoch != current.epoch && timestamp.epoch + 1 != current.epoch) return kUnknownAge;
    u32 ids = current.id - timestamp.id;
    if (current.id < timestamp.id) --ids;  // id 0 was left out
    return i32(ids / step);
}

// Calls function(manager) for the manager whose timestamp it is, which can't be destroyed meanwhile. False
// when it's gone, and all of its work with it.
template <class Function>
bool UlxCmdMgr::AskOwner(UlxDevice* device, UlxContext* current, const UlxTimestamp& timestamp,
                         const Function& function) {
    if (current && current == timestamp.context && current->cmdMgr) {
        if (current->id != timestamp.contextId) return false;
        function(*current->cmdMgr);
        return true;
    }
    bool found = false;
    device->ForEachContext([&](UlxContext* context) {
        if (context != timestamp.context || context->id != timestamp.contextId) return;
        found = true;
        function(*context->cmdMgr);
    });
    return found;
}

UlxTimestampStatus UlxCmdMgr::TimestampStatus(UlxDevice* device, UlxContext* current,
                                              const UlxTimestamp& timestamp) {
    if (timestamp.id == 0) return UlxTimestampStatus::NeverUsed;
    UlxTimestampStatus status = UlxTimestampStatus::Retired;
    AskOwner(device, current, timestamp,
             [&](UlxCmdMgr& owner) { status = owner.StatusOf(timestamp.Position()); });
    return status;
}

UlxTimestampStatus UlxCmdMgr::TimestampStatus(const UlxTimestamp& timestamp, bool acrossContexts) {
    if (timestamp.id == 0) return UlxTimestampStatus::NeverUsed;
    if (timestamp.context != m_context) {
        if (!acrossContexts) return UlxTimestampStatus::OtherContext;
        if (!m_context->device->contextsShare) {
            UlxProcessKHRPrint(&m_context->khrDebug, UlxKhrDebugSource::Api, UlxKhrDebugType::Error,
                               "Attempt to use resource over contexts without enabling context sharing. App "
                               "must pass a share_context to eglCreateContext() to share resources.");
        }
    }
    return TimestampStatus(m_context->device, m_context, timestamp);
}

void UlxCmdMgr::WaitForTimestamp(UlxDevice* device, UlxContext* current, const UlxTimestamp& timestamp) {
    UlxTimestampStatus status = TimestampStatus(device, current, timestamp);
    bool own = current && current == timestamp.context;
    if (status == UlxTimestampStatus::Pending) {
        if (own) {
            current->cmdMgr->Flush(UlxFlushReason::WaitForTimestamp);
        } else if (current) {
            UlxProcessKHRPrint(&current->khrDebug, UlxKhrDebugSource::Api, UlxKhrDebugType::Error,
                               "Wait requires an implicit flush on non-current context which means the app "
                               "has pending work on non-current context, which is not permitted.");
        }
        status = TimestampStatus(device, current, timestamp);
    }
    if (own) {
        // The record that is being written stays pending, but what was submitted before may use the same
        // memory.
        if (status == UlxTimestampStatus::Busy || status == UlxTimestampStatus::Pending) {
            current->cmdMgr->WaitFor(timestamp.Position());
        }
        return;
    }
    // The owner may be destroyed meanwhile, so its lock isn't held during the wait.
    while (status == UlxTimestampStatus::Busy) {
        u32 pvnDevice = 0, pvnContext = 0, id = 0;
        if (!AskOwner(device, current, timestamp, [&](const UlxCmdMgr& owner) {
                pvnDevice = owner.m_pvnDevice;
                pvnContext = owner.m_pvnContext;
                id = u32(owner.LastIssued(timestamp.Position()));
            })) {
            return;
        }
        int result = device->pvn.commandWaitTimestamp(pvnDevice, pvnContext, id, kOwnerCheckMilliseconds);
        if (result != kPvnTimedOut) return;
        status = TimestampStatus(device, current, timestamp);
    }
}

void UlxCmdMgr::FreeOnTimestamp(UlxDevice* device, UlxContext* current, const UlxTimestamp& timestamp,
                                pvn_memdesc* memory) {
    bool done = false;
    if (timestamp.id != 0) {
        AskOwner(device, current, timestamp,
                 [&](UlxCmdMgr& owner) { done = owner.FreeAfter(timestamp.Position(), memory); });
    }
    if (done) return;
    WaitForTimestamp(device, current, timestamp);
    device->pvn.memoryFree(device->pvnDevice, memory);
}
