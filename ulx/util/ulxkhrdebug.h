#pragma once

#include <cstdarg>
#include <span>

#include "include/gles.h"
#include "ulx/util/ulxenums.h"
#include "ulx/util/ulxlinkedlist.h"
#include "ulx/util/ulxthreads.h"

class UlxBinLog;

// The way of a message from the driver, or from the application itself, to the application: past the controls
// of the current debug group, and then to the application's callback or into the context's message log.
// UlxKhrDebug is the state behind KHR_debug; each context holds one.

constexpr u32 kUlxKhrSourceCount = u32(UlxKhrDebugSource::Count);
constexpr u32 kUlxKhrTypeCount = u32(UlxKhrDebugType::Count);

// What GL_DONT_CARE is turned into.
constexpr auto kUlxKhrAnySource = UlxKhrDebugSource(~0u);
constexpr auto kUlxKhrAnyType = UlxKhrDebugType(~0u);

// Severity masks: one bit for each GL severity.
constexpr u32 kUlxKhrNotification = 1u << 0;
constexpr u32 kUlxKhrLow = 1u << 1;
constexpr u32 kUlxKhrMedium = 1u << 2;
constexpr u32 kUlxKhrHigh = 1u << 3;
constexpr u32 kUlxKhrAllSeverities = 0x7FFFFFFF;
u32 UlxKhrSeverityBit(GLenum severity);  // 0 for an unknown one

// Message ids with a severity mask of their own, which overrides that of their source and type.
struct UlxKhrIdList {
    u32 count;
    u32* ids;
    u32* severityMasks;
};

// One group on the debug group stack, with the message controls in force while it is the top one.
struct UlxKhrDebugGroup {
    void Destroy();

    char* message;
    GLuint id;
    GLenum source;
    u32 severityMasks[kUlxKhrSourceCount][kUlxKhrTypeCount];
    UlxKhrIdList idLists[kUlxKhrSourceCount][kUlxKhrTypeCount];
};

struct UlxKhrDebugMessage {
    char* text;
    u32 length;  // with the terminating zero
    GLuint id;
    GLenum severity;
    UlxKhrDebugType type;
    UlxKhrDebugSource source;
};

// Values of the setting khrDebugFilterMode.
enum class UlxKhrDebugFilter : u32 {
    DeliverAll = 0,
    ListedIdsOnly = 1,
    Application = 2,
};

struct UlxKhrDebug {
    // Keeps the address of the setting khrDebugFilterMode, for it may change at any time.
    UlxStatus Init(const u32* filterMode, u32 maxMessages, u32 maxMessageLength);
    ~UlxKhrDebug();

    bool IsWanted(UlxKhrDebugSource source, UlxKhrDebugType type, GLenum severity, GLuint id) const;

    // The operations of glDebugMessageControl, on the top group. Without memory an id list stays as it was.
    void ControlSeverity(UlxKhrDebugSource source, UlxKhrDebugType type, GLenum severity, bool enable);
    void ControlIds(UlxKhrDebugSource source, UlxKhrDebugType type, std::span<const GLuint> ids, bool enable);
    // A new group starts with the controls of the one below. Both send the group's message.
    UlxStatus PushGroup(GLenum source, GLuint id, i32 length, const char* message);
    void PopGroup();
    // Null when the message log is empty.
    const UlxKhrDebugMessage* OldestMessage() const { return messageCount ? &messages[readIndex] : nullptr; }
    void DropOldestMessage();

    static constexpr u32 kDefaultFilter = u32(UlxKhrDebugFilter::Application);
    const u32* filterMode = &kDefaultFilter;
    bool output = false;             // GL_DEBUG_OUTPUT
    bool outputSynchronous = false;  // GL_DEBUG_OUTPUT_SYNCHRONOUS

    UlxList<UlxKhrDebugGroup*> groups;  // the first is the top one, the last the default group

    GLDEBUGPROC callback = nullptr;
    const void* userParam = nullptr;

    // The message log, a ring that takes messages while there is no callback.
    UlxKhrDebugMessage* messages = nullptr;
    u32 capacity = 0;
    u32 textSize = 0;  // of each message's buffer
    u32 readIndex = 0;
    u32 writeIndex = 0;
    u32 messageCount = 0;

    UlxMutex deliveryMutex{
        UlxMutexLevel::Object};   // held while a message is delivered, also during the callback
    UlxBinLog* binLog = nullptr;  // gets copies of all messages while it records them
};

// Sends a message of the driver: severity high, and the one id of all driver messages. The application gets
// the formatted text. Without a state nothing happens.
void UlxProcessKHRPrint(UlxKhrDebug* debug, UlxKhrDebugSource source, UlxKhrDebugType type,
                        const char* format, ...) __attribute__((format(printf, 4, 5)));
void UlxProcessKHRPrintV(UlxKhrDebug* debug, UlxKhrDebugSource source, UlxKhrDebugType type,
                         const char* format, std::va_list arguments);

// Sends a text of the application as it is. A negative length stands for a terminated text.
void UlxProcessKHRText(UlxKhrDebug* debug, UlxKhrDebugSource source, UlxKhrDebugType type, GLenum severity,
                       GLuint id, i32 length, const char* text);

// Tells of something that costs the application time: in the system log, in systrace and through KHR_debug.
void UlxReportPerformance(UlxKhrDebug* debug, const char* format, ...) __attribute__((format(printf, 2, 3)));

GLenum UlxToGLKHRDebugSource(UlxKhrDebugSource source);
GLenum UlxToGLKHRDebugType(UlxKhrDebugType type);
UlxKhrDebugSource GLToUlxKHRDebugSource(GLenum source);
UlxKhrDebugType GLToUlxKHRDebugType(GLenum type);

// Who speaks in the messages of a debug group (UlxDebugGroups).
UlxKhrDebugSource UlxDebugGroupToGLKHRDebugSource(u32 group);
