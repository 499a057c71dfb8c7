#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxdebug.h"

// How long a wait for another context's work goes on before it makes sure that the context still lives.
constexpr u32 kOwnerCheckMilliseconds = 10;

UlxTimestamp UlxCmdMgr::At(u64 position) const {
    UlxTimestamp timestamp = {.context = context, .contextId = context->id};
    timestamp.SetPosition(position);
    return timestamp;
}

// The id behind the last one that the kernel has; 0 isn't an id.
u64 UlxCmdMgr::NextPosition() const {
    u64 next = issuedPosition + 1;
    return u32(next) ? next : next + 1;
}

// The latest work up to a position that the kernel has. It may have refused the last part of a flush, and
// still be at work on those before.
u64 UlxCmdMgr::LastIssued(u64 position) const {
    return std::min(position, issuedPosition.load());
}

// How many ids the next flush may use up.
u32 UlxCmdMgr::TimestampStep() {
    constexpr u32 kForBlitsAhead = 64;
    if (context->shareGroup && context->shareGroup->IsShared()) ReserveTimestamps(kForBlitsAhead);
    return std::max(context->submit.timestampGranularity, 1u);
}

void UlxCmdMgr::ReserveTimestamps(u32 perFlush) {
    u32& granularity = context->submit.timestampGranularity;
    if (!context->settings->fixedTimestampGranularity) granularity = std::max(granularity, perFlush);
}

void UlxCmdMgr::AdvanceTimestamp() {
    u32 step = TimestampStep();
    u64 next = currentPosition + step;
    if (u32(currentPosition) > UINT32_MAX - step) {
        if (g_ulxDbgInfo.debugGroups) UlxDbgOutputMsg("Timestamp ID wrapped around");
        if (context->settings->waitOnTimestampWrap) WaitForAllSubmitted();
        next = ((currentPosition >> 32) + 1) << 32 | step;
    }
    currentPosition = next;
}

void UlxCmdMgr::NoteRetired(u64 position) {
    u64 known = retiredPosition;
    while (known < position && !retiredPosition.compare_exchange_weak(known, position)) {
    }
}

UlxTimestampStatus UlxCmdMgr::StatusOf(u64 position, bool ownThread) {
    if (ifhMode != UlxIFHMode::Off && ifhMode != UlxIFHMode::KernelIgnores) {
        return UlxTimestampStatus::Retired;
    }
    if (position == currentPosition) return UlxTimestampStatus::Pending;
    const u64 issued = issuedPosition;
    position = std::min(position, issued);
    if (position <= retiredPosition) return UlxTimestampStatus::Retired;

    u32 id = 0;
    context->device->pvn.commandReadTimestamp(pvnDevice, pvnContext, kPvnTimestampRetired, &id);
    const u64 retired = issued >> 32 << 32 | id;
    if (retired <= issued) {
        NoteRetired(retired);
    } else if (retired >> 32) {
        NoteRetired(retired - (1ull << 32));  // an id of the epoch before
    } else if (ownThread) {                   // another thread may just have missed the latest submission
        UlxProcessKHRPrint(&context->khrDebug, UlxKhrDebugSource::Api, UlxKhrDebugType::Error,
                           "Impossible timestamp reported retired");
    }
    return position > retiredPosition ? UlxTimestampStatus::Busy : UlxTimestampStatus::Retired;
}

void UlxCmdMgr::WaitFor(u64 position, u32 patience) {
    UlxDbgTraceEntryPointAuto trace("WaitForTimestampInternal", kUlxTraceRendering);
    position = LastIssued(position);
    if (position == 0) return;
    const int result =
        context->device->pvn.commandWaitTimestamp(pvnDevice, pvnContext, u32(position), patience);
    // Whatever else the kernel said: it doesn't come back before it's done with the work, or has given it up.
    if (result != kPvnTimedOut) NoteRetired(position);
}

bool UlxCmdMgr::WaitForAllSubmitted(u32 patience) {
    if (issuedPosition == 0) return false;
    if (StatusOf(issuedPosition) == UlxTimestampStatus::Busy) WaitFor(issuedPosition, patience);
    return true;
}

// False when the kernel can't free it later.
bool UlxCmdMgr::FreeAfter(u64 position, pvn_memdesc* memory) {
    const UlxPvnJumpTable& pvn = context->device->pvn;
    UlxTimestampStatus status = StatusOf(position, false);
    if (ifhMode != UlxIFHMode::Off || status == UlxTimestampStatus::Retired) {
        pvn.memoryFree(context->device->pvnDevice, memory);
        return true;
    }
    if (status == UlxTimestampStatus::Busy) position = LastIssued(position);
    return pvn.memoryFreeOnTimestamp(pvnDevice, pvnContext, memory, u32(position), kPvnTimestampRetired) == 0;
}

i32 UlxCmdMgr::TimestampAge(const UlxTimestamp& timestamp) const {
    constexpr i32 kUnknownAge = -2;
    if (timestamp.context != context || timestamp.contextId != context->id) return kUnknownAge;
    u32 step = std::max(context->submit.timestampGranularity, 1u);
    if (timestamp.id < step || ifhMode != UlxIFHMode::Off) return kUnknownAge;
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
    device->ExecFuncPerContext([&](UlxContext* context) {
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
    AskOwner(device, current, timestamp, [&](UlxCmdMgr& owner) {
        status = owner.StatusOf(timestamp.Position(), owner.context == current);
    });
    return status;
}

UlxTimestampStatus UlxCmdMgr::TimestampStatus(const UlxTimestamp& timestamp, bool acrossContexts) {
    if (timestamp.id == 0) return UlxTimestampStatus::NeverUsed;
    if (timestamp.context != context) {
        if (!acrossContexts) return UlxTimestampStatus::OtherContext;
        if (!context->device->contextsShare) {
            UlxProcessKHRPrint(&context->khrDebug, UlxKhrDebugSource::Api, UlxKhrDebugType::Error,
                               "Attempt to use resource over contexts without enabling context sharing. App "
                               "must pass a share_context to eglCreateContext() to share resources.");
        }
    }
    return TimestampStatus(context->device, context, timestamp);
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
    if (!UlxIsInUse(status)) return;
    // A timestamp that stays pending hides earlier ones: what was submitted before may use the same memory.
    if (own) return current->cmdMgr->WaitFor(timestamp.Position());

    // The owner may be destroyed meanwhile, so its lock isn't held during the wait.
    u32 pvnDevice = 0, pvnContext = 0;
    u64 position = timestamp.Position();
    auto stillBusy = [&] {
        bool busy = false;
        AskOwner(device, current, timestamp, [&](UlxCmdMgr& owner) {
            pvnDevice = owner.pvnDevice;
            pvnContext = owner.pvnContext;
            position = owner.LastIssued(position);
            busy = position != 0 && owner.StatusOf(position, false) != UlxTimestampStatus::Retired;
        });
        return busy;
    };
    while (stillBusy() && device->pvn.commandWaitTimestamp(pvnDevice, pvnContext, u32(position),
                                                           kOwnerCheckMilliseconds) == kPvnTimedOut) {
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
