/*
 * Lists the hardware's performance counters and measures them with monitor objects. The questions
 * about groups and counters go straight to the Hw functions and need no monitor. A measurement
 * goes through a monitor: generate a name, select counters, begin, end, then ask for the result.
 * The context's activeMonitor links these steps; beginning a monitor, or changing the selection of
 * the active one, first ends what is running.
 */
#include <algorithm>
#include <cstring>

#include "ulx/context/ulxactivequeries.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxperfmonitor.h"

// GL_AMD_performance_monitor. The names of monitors belong to one context, which has at most one active.

namespace {

// Null for an unknown name. The pointer carries no reference of its own.
UlxPerfMonitorObject* FindMonitor(const UlxContext* context, GLuint name) {
    return context->perfMonitors->Lookup<UlxPerfMonitorObject>(name);
}

// All or nothing: either every name has its monitor, or all the names are deleted again.
UlxStatus CreateMonitors(UlxContext* context, GLsizei count, GLuint* names) {
    ULX_TRY(context->perfMonitors->GenerateNames(count, names));
    for (GLsizei i = 0; i < count; ++i) {
        UlxRef<UlxPerfMonitorObject> monitor(context);
        const UlxStatus status = context->perfMonitors->AcquireOrCreate(context, names[i], true, &monitor);
        if (status == UlxStatus::Ok) continue;
        // Takes the whole list, including names whose monitors were not yet created. If the third
        // of 5 fails, all 5 names go.
        context->perfMonitors->DeleteList(count, names, context);
        return status;
    }
    return UlxStatus::Ok;
}

UlxStatus EndActiveMonitor(UlxContext* context) {
    // A reference to the context's own pointer, so that the rebinding below changes the context
    // and not a copy.
    UlxPerfMonitorObject*& active = context->activeQueries->activeMonitor;
    // On failure the function returns here and the monitor stays active. With none active, ending
    // succeeds and does nothing.
    if (active) ULX_TRY(active->IssueEnd());
    UlxRebind(context, active, nullptr);
    return UlxStatus::Ok;
}

UlxStatus BeginMonitor(UlxContext* context, UlxPerfMonitorObject* monitor) {
    // One that was deleted while active has no name by which the application could end it.
    ULX_TRY(EndActiveMonitor(context));
    // Made active only after it has begun, so a failed begin leaves the context with no active
    // monitor.
    ULX_TRY(monitor->IssueBegin());
    UlxRebind(context, context->activeQueries->activeMonitor, monitor);
    return UlxStatus::Ok;
}

}  // namespace

void UlxContext::GlGetPerfMonitorGroupsAMD(GLint* groupCount, GLsizei size, GLuint* groups) {
    HwGetPerfCounterGroups(groupCount, size, groups);
}

void UlxContext::GlGetPerfMonitorCountersAMD(GLuint group, GLint* counterCount, GLint* maxActive,
                                             GLsizei size, GLuint* counters) {
    HwGetPerfCounters(group, counterCount, maxActive, size, counters);
}

void UlxContext::GlGetPerfMonitorGroupStringAMD(GLuint group, GLsizei bufSize, GLsizei* length,
                                                GLchar* name) {
    HwGetPerfCounterGroupName(group, bufSize, length, name);
}

void UlxContext::GlGetPerfMonitorCounterStringAMD(GLuint group, GLuint counter, GLsizei bufSize,
                                                  GLsizei* length, GLchar* name) {
    HwGetPerfCounterName(group, counter, bufSize, length, name);
}

void UlxContext::GlGetPerfMonitorCounterInfoAMD(GLuint, GLuint, GLenum parameter, void* data) {
    // Type and range are known here only for 64-bit counters; otherwise the application's data is
    // left untouched.
    if (!HwIsPerCounterTypeUint64()) return;
    if (parameter == GL_COUNTER_TYPE_AMD) {
        *static_cast<GLenum*>(data) = GL_UNSIGNED_INT64_AMD;
    } else if (parameter == GL_COUNTER_RANGE_AMD) {
        u64 range[2];
        HwGetPerfCounterUint64Range(&range[0], &range[1]);
        // Writes 16 bytes, minimum first. Copying bytes asks no 8-byte alignment of the
        // application's pointer.
        std::memcpy(data, range, sizeof range);
    }
}

void UlxContext::GlGenPerfMonitorsAMD(GLsizei count, GLuint* names) {
    SetError(CreateMonitors(this, count, names));
}

void UlxContext::GlDeletePerfMonitorsAMD(GLsizei count, GLuint* names) {
    perfMonitors->DeleteList(count, names, this);
}

void UlxContext::GlSelectPerfMonitorCountersAMD(GLuint name, GLboolean enable, GLuint group, GLint count,
                                                GLuint* list) {
    UlxPerfMonitorObject* monitor = FindMonitor(this, name);
    // A negative count must stop here: converted to size_t below, -1 would become an enormous
    // length.
    if (!monitor || count < 0) return;
    // Another selection discards the measurement in progress.
    if (monitor == activeQueries->activeMonitor) SetError(EndActiveMonitor(this));
    const std::span<const u32> counters(list, std::size_t(count));
    SetError(enable ? monitor->Select(group, counters) : monitor->Deselect(group, counters));
}

void UlxContext::GlBeginPerfMonitorAMD(GLuint name) {
    if (UlxPerfMonitorObject* monitor = FindMonitor(this, name)) SetError(BeginMonitor(this, monitor));
}

void UlxContext::GlEndPerfMonitorAMD(GLuint) {
    // The name isn't needed, as at most one monitor is active. Ending when there is none is an
    // error.
    SetError(activeQueries->activeMonitor ? EndActiveMonitor(this) : UlxStatus::Failed);
}

void UlxContext::GlGetPerfMonitorCounterDataAMD(GLuint name, GLenum parameter, GLsizei dataSize, GLuint* data,
                                                GLint* bytesWritten) {
    UlxPerfMonitorObject* monitor = FindMonitor(this, name);
    // Without a monitor only the request for the result itself is an error; the other queries
    // write nothing.
    if (!monitor) return SetError(parameter == GL_PERFMON_RESULT_AMD ? UlxStatus::Failed : UlxStatus::Ok);
    // Right for the two queries that give a single value; the result replaces it.
    u32 written = sizeof(GLuint);
    switch (parameter) {
        case GL_PERFMON_RESULT_AVAILABLE_AMD:
            *data = monitor->IsResultAvailable();
            break;
        case GL_PERFMON_RESULT_SIZE_AMD:
            *data = monitor->GetResultSizeInBytes();
            break;
        case GL_PERFMON_RESULT_AMD: {
            constexpr u32 kRecordBytes = sizeof(UlxPerfCounterResult);
            // Only whole records are written, as many as fit. If a record had 16 bytes, a result
            // of 64 and room for 40 would give 2 records and 32 bytes. A negative size is raised
            // to 0 before the cast, which would otherwise make it huge.
            const u32 records =
                std::min(monitor->GetResultSizeInBytes(), u32(std::max(dataSize, 0))) / kRecordBytes;
            if (const UlxStatus status = monitor->GetResult(data, records); status != UlxStatus::Ok) {
                return SetError(status);
            }
            written = records * kRecordBytes;
            break;
        }
        default:
            // An unknown parameter leaves both data and bytesWritten as they were.
            return;
    }
    if (bytesWritten) *bytesWritten = GLint(written);
}
