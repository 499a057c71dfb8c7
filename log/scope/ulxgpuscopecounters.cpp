/*
 * Builds the lists of counters and registers that a sample reads, and settles with the kernel
 * which counters can be had. Adding and parsing only fill the lists; ReserveCounterList then asks
 * for each counter and drops the refused ones. It therefore has to run after the last addition and
 * before anything relies on Format(), whose counts come from the lists. What was granted, refused
 * or parsed is also gathered in texts of fixed size. Release undoes the reservations and empties
 * both lists.
 */
#include "log/scope/ulxgpuscopecounters.h"

#include <strings.h>

#include <algorithm>
#include <cstdlib>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxosutils.h"

namespace {

// By the kernel's numbers, which are those of all generations of the GPU.
constexpr const char* kGroupNames[] = {
    "CP",  "RBBM", "PC",  "VFD",  "HLSQ",     "VPC", "TSE",   "RAS",      "UCHE", "TP",
    "SP",  "RB",   "PWR", "VBIF", "VBIF_PWR", "MH",  "PA_SU", "SQ",       "SX",   "TCF",
    "TCM", "TCR",  "L2",  "VSC",  "CCU",      "LRZ", "CMP",   "ALWAYSON", "SW",   "GMU_PWC"};

// The kernel call returns 0 on success and fills in the two register numbers. The outcome is both
// kept in the counter, for UnreserveCounter, and returned.
bool ReserveCounter(UlxContext* context, UlxGpuScopePerfCounter* counter) {
    const UlxCmdMgr& cmdMgr = *context->cmdMgr;
    return counter->reserved = context->device->pvn.perfCounterSelect(
                                   cmdMgr.PvnDevice(), cmdMgr.PvnContext(), 1, &counter->group,
                                   &counter->countable, &counter->lowRegister, &counter->highRegister) == 0;
}

// Does nothing for a counter that was never granted, so callers needn't check first.
void UnreserveCounter(UlxContext* context, const UlxGpuScopePerfCounter& counter) {
    if (!counter.reserved) return;
    const UlxCmdMgr& cmdMgr = *context->cmdMgr;
    context->device->pvn.perfCounterDeselect(cmdMgr.PvnDevice(), cmdMgr.PvnContext(),
                                             cmdMgr.GetLastSubmittedTimestamp().id, 1, counter.group,
                                             counter.countable);
}

// Appends the entry whole or not at all.
void AddToString(UlxContext* context, UlxGpuScopeCounters::Text& text, const char* entry, const char* error) {
    // The strict comparison leaves room for the terminator: 1020 characters and an entry of 3 fit
    // into 1024, an entry of 4 doesn't. The size is right only because text is a reference to the
    // array and not a pointer.
    if (std::strlen(text) + std::strlen(entry) < sizeof text) {
        std::strcat(text, entry);
    } else {
        UlxGpuScopeMessage(context, "%s", error);
    }
}

}  // namespace

void UlxGpuScopeMessage(UlxContext* context, const char* format, ...) {
    char text[256];
    std::va_list arguments;
    va_start(arguments, format);
    UlxOsUtils::Vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    if (UlxDebugOn(kUlxDebugInternal)) UlxDbgOutputMsg("%s", text);
    // The finished text goes through "%s", so a percent sign in it isn't read as a format again.
    UlxProcessKHRPrint(&context->khrDebug, UlxKhrDebugSource::Api, UlxKhrDebugType::Error, "%s", text);
}

UlxStatus UlxGpuScopeCounters::AddTimingCounter(UlxContext* context) {
    // Only a trial: the counter is given back at once, and the real reservation is left to
    // ReserveCounterList. If the setting forbids the trial, reserved stays false and there is
    // nothing to give back.
    UlxGpuScopePerfCounter probe = {kPvnAlwaysOnGroup, 0};
    hasAlwaysOn = !context->settings->gpuScopeNoAlwaysOnProbe && ReserveCounter(context, &probe);
    UnreserveCounter(context, probe);
    if (hasAlwaysOn) ULX_TRY(AddCounter(kPvnAlwaysOnGroup, 0));
    return AddCounter(kCycleGroup, 0);
}

UlxStatus UlxGpuScopeCounters::AddCounter(pvn_perfcountergroupid group, u32 countable) {
    // This also keeps each listed group a valid index into kGroupNames, which ReserveCounterList
    // uses without a check.
    if (group >= std::size(kGroupNames)) return UlxStatus::Ok;
    for (const UlxGpuScopePerfCounter* listed : counters) {
        if (listed->group == group && listed->countable == countable) return UlxStatus::Ok;
    }
    auto* counter = new (std::nothrow) UlxGpuScopePerfCounter{group, countable};
    if (counter && counters.Append(counter)) return UlxStatus::Ok;
    delete counter;
    return UlxStatus::OutOfMemory;
}

UlxStatus UlxGpuScopeCounters::ParseCounterString(const char* list) {
    UlxSettingText text;
    // strtok_r writes into its input, so it works on a copy.
    UlxOsUtils::Snprintf(text, sizeof text, "%s", list);
    char* rest;
    // The separator alternates. "sp:11,tp:3" is cut at the colon into "sp", which is group 10,
    // then at the comma into "11"; the next round finds "tp", group 9, and "3".
    for (const char* name = strtok_r(text, ":", &rest); name; name = strtok_r(nullptr, ":", &rest)) {
        const auto* group = std::ranges::find_if(
            kGroupNames, [&](const char* known) { return strcasecmp(known, name) == 0; });
        if (group == std::end(kGroupNames)) continue;
        const char* number = strtok_r(nullptr, ",", &rest);
        if (!number) break;
        // Base 0 takes decimal, octal and hexadecimal numbers, so "0x10" is 16. Values above
        // INT32_MAX are passed over.
        const unsigned long countable = std::strtoul(number, nullptr, 0);
        if (countable <= INT32_MAX) ULX_TRY(AddCounter(u32(group - kGroupNames), u32(countable)));
    }
    return UlxStatus::Ok;
}

void UlxGpuScopeCounters::ReserveCounterList(UlxContext* context) {
    for (UlxGpuScopePerfCounter* counter : counters) {
        const bool granted = ReserveCounter(context, counter);
        const char* name = kGroupNames[counter->group];
        char entry[32];
        // The longest group name has 8 characters and "%d" gives at most 11, so with colon, comma
        // and terminator 22 of the 32 bytes are used.
        UlxOsUtils::Snprintf(entry, sizeof entry, "%s:%d,", name, counter->countable);
        AddToString(context, granted ? allocatedText : notAllocatedText, entry,
                    "GPU SCOPE: Error: Could not print counter info to string");
        UlxGpuScopeMessage(
            context,
            granted ? "GPU SCOPE: Counter selected: %s:%d" : "GPU SCOPE: Counter not selected: %s:%d", name,
            counter->countable);
        // A refused counter is freed only now, since the message above still reads it.
        if (granted) continue;
        counters.Remove(counter);
        delete counter;
    }
}

UlxStatus UlxGpuScopeCounters::ParseGpuRegOffsetString(UlxContext* context, const char* list) {
    UlxSettingText text;
    UlxOsUtils::Snprintf(text, sizeof text, "%s", list);
    char* rest;
    for (const char* token = strtok_r(text, ",", &rest); token; token = strtok_r(nullptr, ",", &rest)) {
        // The conversion alone would accept "1G" as 1. The test below looks at the first character
        // that is no hexadecimal digit, which must be the terminator, so "1G" and "0x1A" are both
        // skipped.
        const unsigned long offset = std::strtoul(token, nullptr, 16);
        // The bits above an offset would tell the packet to store more than one value.
        if (token[std::strspn(token, "0123456789ABCDEFabcdef")] || offset > kPm4RegMask) continue;
        if (!registers.Append(u32(offset))) return UlxStatus::OutOfMemory;
        char entry[16];
        UlxOsUtils::Snprintf(entry, sizeof entry, "%X,", u32(offset));
        AddToString(context, registersText, entry,
                    "GPU SCOPE: Error: Could not print register info to string");
    }
    // Three registers 1A, 2B, 3C become 3C, 1A, 2B, 3C. The copy isn't in registersText, and an
    // empty list stays empty.
    registersPadded = registers.count % 2 != 0;
    return registersPadded && !registers.Prepend(registers.Last()) ? UlxStatus::OutOfMemory : UlxStatus::Ok;
}

void UlxGpuScopeCounters::Release(UlxContext* context) {
    for (UlxGpuScopePerfCounter* counter : counters) {
        UnreserveCounter(context, *counter);
        delete counter;
    }
    // The lists are emptied right away, as the counters' nodes would otherwise hold pointers to
    // freed memory.
    counters.Clear();
    registers.Clear();
}
