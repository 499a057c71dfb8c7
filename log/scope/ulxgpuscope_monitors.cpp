// Monitors: the profiler names a stretch of the application's work, and reads its scope buffers as they are.

#include <algorithm>
#include <utility>

#include "log/scope/ulxgpuscope.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/stream/ulxcmdmgr.h"

// Its result is in the buffers that name it, until the pool needs one of them.
struct UlxGpuScopeMonitor {
    u32 name;
};

// The words of a result in front of its counters.
constexpr u32 kResultHeadDwords = 4;

UlxGpuScopeMonitor* UlxGpuScope::FindMonitorNode(u32 name) const {
    for (Monitor* monitor : monitors) {
        if (monitor->name == name) return monitor;
    }
    return nullptr;
}

// The oldest first.
template <class Visit>
void UlxGpuScope::ForEachBufferOf(const Monitor* monitor, const Visit& visit) {
    for (Buffer* buffer = released.First(); buffer; buffer = buffer->next) {
        if (buffer->monitor == monitor) visit(buffer);
    }
    if (current && current->monitor == monitor) visit(current);
}

// --- Life

UlxStatus UlxGpuScope::CreateMonitorsInternal(std::span<u32> names) {
    ULX_TRY(context->shareGroup->scopeMonitors->GenerateNames(i32(names.size()), names.data()));
    for (u32 name : names) {
        Monitor* monitor = new (std::nothrow) Monitor{name};
        if (monitor && monitors.Append(monitor)) continue;
        delete monitor;
        DeleteMonitorsInternal(names);
        context->shareGroup->scopeMonitors->DeleteList(i32(names.size()), names.data(), context);
        return UlxStatus::OutOfMemory;
    }
    return UlxStatus::Ok;
}

// Their names stay taken.
void UlxGpuScope::DeleteMonitorsInternal(std::span<const u32> names) {
    for (u32 name : names) {
        Monitor* monitor = FindMonitorNode(name);
        if (!monitor) continue;
        DropResult(monitor);
        monitors.Remove(monitor);
        delete monitor;
    }
}

void UlxGpuScope::DeleteAllMonitors() {
    while (Monitor* monitor = monitors.First()) {
        const u32 name = monitor->name;
        DeleteMonitorsInternal({&name, 1});
        context->shareGroup->scopeMonitors->DeleteList(1, &name, context);
    }
}

void UlxGpuScope::ResetScopeMonitor(Monitor* monitor) {
    ForEachBufferOf(monitor, [](Buffer* buffer) { buffer->monitor = nullptr; });
    if (activeMonitor == monitor) activeMonitor = nullptr;
}

// The pool gets all buffers back that are nobody's result, and knows how long the GPU needs them.
void UlxGpuScope::DropResult(Monitor* monitor) {
    ResetScopeMonitor(monitor);
    for (u32 left = released.Count(); left != 0; --left) {
        Buffer* buffer = released.TakeFirst();
        if (buffer->monitor || buffer->memory->gfxMem->IsBusy(context)) {
            released.Append(buffer);
        } else {
            Recycle(buffer);
        }
    }
}

UlxStatus UlxGpuScope::StartMonitorInternal(u32 name) {
    if (activeMonitor) return UlxStatus::InvalidOperation;
    Monitor* monitor = FindMonitorNode(name);
    if (!monitor) return UlxStatus::InvalidValue;
    DropResult(monitor);
    // What a deleted monitor has sampled since the last flush is no part of this one.
    SubmitSamples();
    activeMonitor = monitor;
    stopAwaited = true;
    stopRequested = false;  // a request that came when nothing ran
    AcquireScopeBuffer();
    return UlxStatus::Ok;
}

void UlxGpuScope::PostFlush() {
    // A draw that the flush has interrupted is still the monitor's, and no place for the callback.
    if (stopAwaited && stopRequested && !current && !context->cmdMgr->IsRecordOpen()) StopMonitorInternal();
}

void UlxGpuScope::StopMonitorInternal() {
    activeMonitor = nullptr;
    hasUserMarker = stopAwaited = stopRequested = false;
    if (onMonitorStopped) onMonitorStopped();
}

// --- Results

u32 UlxGpuScope::MonitorHeaderBytes() const {
    return (kResultHeadDwords + 2 * counters.counters.count) * sizeof(u32);
}

// 0 for a buffer that is still open.
u32 UlxGpuScope::GetScopeBufferDataSize(const Buffer& buffer) const {
    std::span<const u32> words = buffer.Words();
    while (!counters.Format().TakeRecord(&words).empty()) continue;
    return u32(buffer.Words().size_bytes() - words.size_bytes());
}

UlxStatus UlxGpuScope::GetMonitorResultStateInternal(u32 name, u32* available) {
    *available = false;
    const Monitor* monitor = FindMonitorNode(name);
    if (!monitor) return UlxStatus::InvalidValue;
    const Buffer* last = nullptr;
    ForEachBufferOf(monitor, [&](const Buffer* buffer) { last = buffer; });
    *available = !last || (last != current && !last->memory->gfxMem->IsBusy(context));
    return UlxStatus::Ok;
}

UlxStatus UlxGpuScope::GetMonitorResultSizeInternal(u32 name, u32* size) {
    *size = 0;
    if (current && current->monitor && current->monitor->name == name) {
        // The stop callback may do anything with this scope and its monitors.
        UlxContext* owner = context;
        SubmitSamples();
        if (owner->gpuScope != this) return UlxStatus::InvalidValue;
    }
    const Monitor* monitor = FindMonitorNode(name);
    if (!monitor) return UlxStatus::InvalidValue;
    *size = MonitorHeaderBytes();
    ForEachBufferOf(monitor, [&](Buffer* buffer) {
        if (buffer == current) return;
        const UlxFlushHold hold(context->cmdMgr);
        buffer->memory->gfxMem->WaitOnTimestamp(context);
        CompleteTimeSync(buffer);
        *size += GetScopeBufferDataSize(*buffer);
    });
    return UlxStatus::Ok;
}

UlxStatus UlxGpuScope::GetMonitorResultDataInternal(u32 name, u32 size, void* data, u32* written) {
    *written = 0;
    std::memset(data, 0, std::min<u32>(size, sizeof(u32)));
    u32 resultSize;
    ULX_TRY(GetMonitorResultSizeInternal(name, &resultSize));
    size = std::min(size, resultSize);
    if (size < MonitorHeaderBytes()) return UlxStatus::InvalidOperation;

    auto append = [&](const void* bytes, u32 count) {
        count = std::min(count, size - *written);
        std::memcpy(static_cast<u8*>(data) + *written, bytes, count);
        *written += count;
    };
    const u32 head[kResultHeadDwords] = {size, kUlxGpuScopeValueMarkerDwords, u32(mode),
                                         counters.counters.count};
    append(head, sizeof head);
    for (const UlxGpuScopePerfCounter* counter : counters.counters) {
        const u32 id[] = {counter->group, counter->countable};
        append(id, sizeof id);
    }
    ForEachBufferOf(FindMonitorNode(name), [&](const Buffer* buffer) {
        append(buffer->Words().data(), GetScopeBufferDataSize(*buffer));
    });
    return UlxStatus::Ok;
}
