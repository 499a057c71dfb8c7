/*
 * Formats the driver's diagnostics into buffers on the stack and passes them to the system log or
 * to atrace. The trace functions first ask whether graphics are being captured, so that nothing is
 * formatted otherwise. The message functions don't look at the debug groups, which is left to
 * their callers. UlxReportRendering feeds both outputs from one text.
 */
#include "ulx/util/ulxdebug.h"

#include <algorithm>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "cutils.h"
#include "ulx/util/ulxosutils.h"

constexpr u32 kMessageSize = 4096;
constexpr u32 kTraceNameSize = 127;

UlxDbgInfo g_ulxDbgInfo;

void UlxDbgOutputMsg(const char* format, ...) {
    char text[kMessageSize];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    UlxOsUtils::LogSystem("%s", text);
}

void UlxDbgAdvancedOutputMsg(const char* file, const char* function, int line, const char* format, ...) {
    char text[kMessageSize];
    u32 used = u32(std::snprintf(text, sizeof(text), "%s : %d <%s> ", file, line, function));
    // snprintf returns the length that the whole prefix needs, even if it was cut. With 5000 the
    // subtraction below would wrap around, so the message is left out; an error, -1, becomes a
    // huge u32 and ends here too.
    if (used < sizeof(text)) {
        std::va_list arguments;
        va_start(arguments, format);
        std::vsnprintf(text + used, sizeof(text) - used, format, arguments);
        va_end(arguments);
    }
    UlxOsUtils::LogSystem("%s", text);
}

static bool IsGraphicsCaptured() {
    // The tags mean something only after the setup; the acquire keeps their read behind that of
    // the flag.
    if (!atrace_is_ready.load(std::memory_order_acquire)) atrace_setup();
    return (atrace_enabled_tags & kTraceTagGraphics) != 0;
}

static void BeginFormatted(const char* format, std::va_list arguments) {
    char name[kTraceNameSize];
    std::vsnprintf(name, sizeof(name), format, arguments);
    atrace_begin_body(name);
}

void UlxTraceStart(const char* format, ...) {
    if (!IsGraphicsCaptured()) return;
    std::va_list arguments;
    va_start(arguments, format);
    BeginFormatted(format, arguments);
    va_end(arguments);
}

void UlxTraceEnd() {
    if (IsGraphicsCaptured()) atrace_end_body();
}

void UlxTraceMessage(const char* format, ...) {
    if (!IsGraphicsCaptured()) return;
    std::va_list arguments;
    va_start(arguments, format);
    BeginFormatted(format, arguments);
    va_end(arguments);
    // Ending the section at once leaves one of nearly no length, which serves as the marker.
    atrace_end_body();
}

void UlxTraceCounter(const char* name, i32 value) {
    if (IsGraphicsCaptured()) atrace_int_body(name, value);
}

void UlxTraceAsyncStart(const char* name, i32 cookie) {
    if (IsGraphicsCaptured()) atrace_async_begin_body(name, cookie);
}

void UlxTraceAsyncEnd(const char* name, i32 cookie) {
    if (IsGraphicsCaptured()) atrace_async_end_body(name, cookie);
}

void UlxReportRendering(const char* format, ...) {
    bool traced = UlxTracingOn(kUlxTraceRendering);
    bool logged = UlxDebugOn(kUlxDebugBinning);
    if (!traced && !logged) return;
    char text[kMessageSize];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    // The text is finished and may contain percent signs, so it goes through "%s" and not as a
    // format.
    if (traced) UlxTraceMessage("%s", text);
    if (logged) UlxDbgOutputMsg("%s", text);
}

UlxDbgEntryPointAuto::UlxDbgEntryPointAuto(const char* function, u32 debugGroups)
    : name(UlxDebugOn(debugGroups) ? function : nullptr), groups(debugGroups) {
    if (name) UlxDbgOutputMsg("entering %s(). \n", name);
}

UlxDbgEntryPointAuto::~UlxDbgEntryPointAuto() {
    // The groups are looked at again, so a group switched off meanwhile silences the exit; one
    // switched on after the entry logs nothing, as the name stayed null.
    if (name && UlxDebugOn(groups)) UlxDbgOutputMsg("leaving %s(). \n", name);
}

void UlxDbgTraceEntryPointAuto::Begin(const char* name) {
    if (IsGraphicsCaptured()) atrace_begin_body(name);
}

const u32* UlxDbgViewGraphicsMem(const u32* memory, u32 words) {
    static u32 view[1024];
    // One buffer serves all calls: the next overwrites it, and a shorter one leaves the older
    // words behind its own. A request for 2000 words copies 1024.
    std::memcpy(view, memory, std::min<u32>(words, std::size(view)) * sizeof(u32));
    return view;
}

void UlxAssertionFailed(const char* condition, const char* file, int line) {
    UlxOsUtils::LogSystem("%s:%d: assertion failed: %s", file, line, condition);
    std::fprintf(stderr, "%s:%d: assertion failed: %s\n", file, line, condition);
    std::abort();
}
