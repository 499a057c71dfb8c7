#pragma once

#include <cstdio>

#include "ulx/util/ulxtypes.h"

// The driver's own diagnostics: messages to the system log and sections in systrace captures. Nobody pays for
// a group that is off:
//
//     if (UlxDebugOn(kUlxDebugEgl)) UlxDbgOutputMsg("no surface %p", surface);

// Groups of debug messages.
enum UlxDebugGroups : u32 {
    kUlxDebugBlit = 1u << 1,
    kUlxDebugInternal = 1u << 2,  // internal failures, debug markers, timestamps, syncs, command-buffer waits
    kUlxDebugEgl = 1u << 3,
    kUlxDebugProcess = 1u << 4,  // process exit, context loss, submission failures, library loading
    kUlxDebugApi = 1u << 5,      // errors of GL commands
    kUlxDebugBinLog = 1u << 8,   // every context writes a binary event log
    kUlxDebugPerformance = 1u << 9,
    kUlxDebugSwap = 1u << 10,
    kUlxDebugProfiler = 1u << 11,
    kUlxDebugBinning = 1u << 13,  // bins, loads of GMEM, specialised shaders
    kUlxDebugAll = 0x7FFFFFFF,
};

// Groups of systrace sections and markers.
enum UlxTracingGroups : u32 {
    kUlxTraceRendering = 1u << 1,
    kUlxTracePerformance = 1u << 2,
    kUlxTraceApi = 1u << 3,  // a section for each GL and EGL call
    kUlxTraceMemoryPools = 1u << 4,
    kUlxTraceGpuScope = 1u << 30,
};

// The debug switches of the process: written once from the settings, then read without a lock.
struct UlxDbgInfo {
    FILE* redirectFile;      // for system-log output; open once it was wanted
    u32 redirectLog;         // 1: it does
    u32 debugGroups;         // UlxDebugGroups
    u32 binLogGroups;        // UlxBinLogGroups
    u32 tracingGroups;       // UlxTracingGroups
    u32 decoratedEglErrors;  // 1: EGL errors come with their place in the source
    u32 programsCaptured;    // 1: into a file that has the sources of all programs
};
extern UlxDbgInfo g_ulxDbgInfo;

inline bool UlxDebugOn(u32 groups) {
    return (g_ulxDbgInfo.debugGroups & groups) != 0;
}
inline bool UlxTracingOn(u32 groups) {
    return (g_ulxDbgInfo.tracingGroups & groups) != 0;
}

void UlxDbgOutputMsg(const char* format, ...) __attribute__((format(printf, 1, 2)));
void UlxDbgAdvancedOutputMsg(const char* file, const char* function, int line, const char* format, ...)
    __attribute__((format(printf, 4, 5)));

// Tells of a step of the rendering in systrace and in the system log, as far as its groups are on.
void UlxReportRendering(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Begins a systrace section that UlxTraceEnd ends; UlxTraceMessage leaves an instant marker. Names are cut at
// 126 characters, and nothing happens unless the system captures graphics.
void UlxTraceStart(const char* format, ...) __attribute__((format(printf, 1, 2)));
void UlxTraceEnd();
void UlxTraceMessage(const char* format, ...) __attribute__((format(printf, 1, 2)));
void UlxTraceCounter(const char* name, i32 value);
// A section that needn't end on its thread, nor within the one around it; `cookie` tells those of a name
// apart.
void UlxTraceAsyncStart(const char* name, i32 cookie);
void UlxTraceAsyncEnd(const char* name, i32 cookie);

// Logs the entry to and the exit from a function, when one of the debug groups is on.
class UlxDbgEntryPointAuto {
public:
    UlxDbgEntryPointAuto(const char* name, u32 groups);
    ~UlxDbgEntryPointAuto();
    UlxDbgEntryPointAuto(const UlxDbgEntryPointAuto&) = delete;
    UlxDbgEntryPointAuto& operator=(const UlxDbgEntryPointAuto&) = delete;

private:
    const char* name;  // null: inactive
    u32 groups;
};

// A systrace section for as long as the object lives, when one of the tracing groups is on.
class UlxDbgTraceEntryPointAuto {
public:
    UlxDbgTraceEntryPointAuto(const char* name, u32 groups) : active(name && UlxTracingOn(groups)) {
        if (active) Begin(name);
    }
    ~UlxDbgTraceEntryPointAuto() {
        if (active) UlxTraceEnd();
    }
    UlxDbgTraceEntryPointAuto(const UlxDbgTraceEntryPointAuto&) = delete;
    UlxDbgTraceEntryPointAuto& operator=(const UlxDbgTraceEntryPointAuto&) = delete;

private:
    static void Begin(const char* name);

    bool active;
};

// For use from a debugger: up to 1024 words of graphics memory, copied to where a debugger can show them.
const u32* UlxDbgViewGraphicsMem(const u32* memory, u32 words);
