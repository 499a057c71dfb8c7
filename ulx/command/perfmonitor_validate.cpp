/*
 * Checks the arguments of the AMD_performance_monitor commands. Each check either refuses with a
 * GL error status and a message or returns Ok, and none of them starts, stops or alters a monitor.
 * Group and counter indices are compared with the counts that the context reports, while monitor
 * names are looked up in context->perfMonitors. Begin and end also compare the monitor with
 * activeQueries->activeMonitor, which is read here but not set.
 */
#include "ulx/command/ulxglcheck.h"
#include "ulx/context/ulxactivequeries.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxperfmonitor.h"

namespace {

// Groups are numbered from 0, so with 4 groups the indices 0 to 3 pass and 4 is refused. The index
// is unsigned: a caller's -1 arrives as 4294967295 and fails the same comparison.
bool IsGroup(const UlxContext* context, GLuint group) {
    return group < context->HwGetPerfCounterNumGroups();
}

// The count is that of the given group, so an index that passes for one group may fail for
// another.
bool IsCounter(const UlxContext* context, GLuint group, GLuint counter) {
    return counter < context->HwGetPerfCounterNumCounters(group);
}

// Looks up the monitor for begin and end, which need the object itself and not just whether it
// exists. `*monitor` is written before the check and is null after a refusal, so callers may use
// it only after Ok. It is a plain pointer and holds no reference.
UlxStatus CheckMonitor(UlxContext* context, GLuint name, const UlxPerfMonitorObject** monitor) {
    *monitor = static_cast<const UlxPerfMonitorObject*>(context->perfMonitors->Lookup(name));
    ULX_REFUSE_IF(!*monitor, InvalidValue, "unable to locate performance monitor %d", int(name));
    return UlxStatus::Ok;
}

}  // namespace

UlxStatus UlxGlCheck::GetPerfMonitorGroupsAMD(UlxContext* context, GLint*, GLsizei size, GLuint*) {
    // A size of 0 passes. The output pointers are not looked at.
    ULX_REFUSE_IF(size < 0, InvalidValue, "the size of groups %d is negative", size);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetPerfMonitorCountersAMD(UlxContext* context, GLuint group, GLint*, GLint*,
                                                GLsizei size, GLuint*) {
    ULX_REFUSE_IF(size < 0 || !IsGroup(context, group), InvalidValue,
                  "group %d is larger than the number of supported groups or the counterSize %d is negative",
                  int(group), size);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetPerfMonitorGroupStringAMD(UlxContext* context, GLuint group, GLsizei bufSize,
                                                   GLsizei*, GLchar*) {
    ULX_REFUSE_IF(!IsGroup(context, group) || bufSize < 0, InvalidValue,
                  "group %d is larger than the number of supported perf groups or the bufSize %d is negative",
                  int(group), bufSize);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetPerfMonitorCounterStringAMD(UlxContext* context, GLuint group, GLuint counter,
                                                     GLsizei bufSize, GLsizei*, GLchar*) {
    ULX_REFUSE_IF(
        !IsCounter(context, group, counter) || bufSize < 0, InvalidValue,
        "group %d is larger than the number of supported perf groups, counter %d is larger than the number "
        "of supported perf counters, or the bufSize %d is negative",
        int(group), int(counter), bufSize);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetPerfMonitorCounterInfoAMD(UlxContext* context, GLuint group, GLuint counter,
                                                   GLenum parameter, void* data) {
    ULX_REFUSE_IF(
        !IsCounter(context, group, counter) || !data, InvalidValue,
        "group %d is larger than the number of supported perf groups, counter %d is larger than the number "
        "of supported perf counters, or the pointer data is NULL",
        int(group), int(counter));
    // An unknown counter or null data is found first, so a call that also has a wrong parameter
    // gets InvalidValue and not InvalidEnum.
    ULX_REFUSE_IF(parameter != GL_COUNTER_TYPE_AMD && parameter != GL_COUNTER_RANGE_AMD, InvalidEnum,
                  "pname %d must be GL_COUNTER_TYPE_AMD or GL_COUNTER_RANGE_AMD", int(parameter));
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GenPerfMonitorsAMD(UlxContext* context, GLsizei count, GLuint* names) {
    ULX_REFUSE_IF(count < 0, InvalidValue, "the number of monitors %d is negative", count);
    ULX_REFUSE_IF(count > 0 && !names, InvalidValue, "pMonitors is zero and n %d is greater than zero",
                  count);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::DeletePerfMonitorsAMD(UlxContext* context, GLsizei count, GLuint* names) {
    // Deleting has the same rules for count and array as generating. They must hold before the
    // loop, which reads names[0] to names[count - 1]. With a count of 0, a null array passes and
    // nothing is read. After that, a single unknown name refuses the whole call.
    ULX_TRY(GenPerfMonitorsAMD(context, count, names));
    for (GLsizei i = 0; i < count; ++i) {
        ULX_REFUSE_IF(!context->perfMonitors->HasObject(names[i]), InvalidValue,
                      "when looking up the perf monitor objects, one or more of them returned NULL");
    }
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::SelectPerfMonitorCountersAMD(UlxContext* context, GLuint name, GLboolean, GLuint group,
                                                   GLint count, GLuint* counters) {
    // A null counter list is refused even when count is 0.
    ULX_REFUSE_IF(!context->perfMonitors->HasObject(name) || !counters || count < 0, InvalidValue,
                  "unable to locate monitor %d, numCounters %d is negative, or pCounterList is zero",
                  int(name), count);
    // The group is checked before the loop, because the loop asks for the counter count of that
    // group.
    ULX_REFUSE_IF(!IsGroup(context, group), InvalidValue,
                  "group %d is larger than the number of supported perf groups", int(group));
    for (GLint i = 0; i < count; ++i) {
        ULX_REFUSE_IF(!IsCounter(context, group, counters[i]), InvalidValue,
                      "counter %d is larger than the number of supported perf counters", int(counters[i]));
    }
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BeginPerfMonitorAMD(UlxContext* context, GLuint name) {
    const UlxPerfMonitorObject* monitor = nullptr;
    ULX_TRY(CheckMonitor(context, name, &monitor));
    const UlxPerfMonitorObject* active = context->activeQueries->activeMonitor;
    // Any active monitor blocks a new begin, the same monitor included. One that was deleted while
    // active no longer counts.
    ULX_REFUSE_IF(active && !active->Deleted(), InvalidOperation,
                  "performance monitor %d is in an invalid state", int(name));
    ULX_REFUSE_IF(monitor->CounterCount() == 0, InvalidOperation, "performance monitor %d has no counter",
                  int(name));
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::EndPerfMonitorAMD(UlxContext* context, GLuint name) {
    const UlxPerfMonitorObject* monitor = nullptr;
    ULX_TRY(CheckMonitor(context, name, &monitor));
    // The objects are compared by pointer. `monitor` is not null here, so the call is also refused
    // when no monitor is active and activeMonitor is null.
    ULX_REFUSE_IF(monitor != context->activeQueries->activeMonitor, InvalidOperation,
                  "performance monitor %d is an invalid state", int(name));
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetPerfMonitorCounterDataAMD(UlxContext* context, GLuint name, GLenum parameter,
                                                   GLsizei, GLuint* data, GLint*) {
    ULX_REFUSE_IF(!context->perfMonitors->HasObject(name), InvalidValue,
                  "unable to locate performace monitor %d", int(name));
    // Null data gives InvalidOperation here, while GetPerfMonitorCounterInfoAMD answers it with
    // InvalidValue.
    ULX_REFUSE_IF(!data, InvalidOperation, "the array filled with performance counter data pData is NULL");
    ULX_REFUSE_IF(!UlxIsOneOf(parameter, {GL_PERFMON_RESULT_AVAILABLE_AMD, GL_PERFMON_RESULT_SIZE_AMD,
                                          GL_PERFMON_RESULT_AMD}),
                  InvalidEnum,
                  "pname %d must be GL_PERFMON_RESULT_AVAILABLE_AMD, GL_PERFMON_RESULT_SIZE_AMD, or "
                  "GL_PERFMON_RESULT_AMD",
                  int(parameter));
    return UlxStatus::Ok;
}
