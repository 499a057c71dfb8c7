#include "ulx/util/ulxkhrdebug.h"

#include <algorithm>
#include <cstring>

#include "ulx/util/ulxbinlog.h"
#include "ulx/util/ulxbitfield.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxdeferredwork.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

constexpr GLuint kDriverMessageId = 0x7FFFFFFF;
constexpr u32 kMessageSize = 4096;

// The GL values of the sources and types, in the order of the enumerations.
constexpr GLenum kGlSources[] = {
    GL_DEBUG_SOURCE_API,         GL_DEBUG_SOURCE_WINDOW_SYSTEM,
    GL_DEBUG_SOURCE_APPLICATION, GL_DEBUG_SOURCE_SHADER_COMPILER,
    GL_DEBUG_SOURCE_OTHER,       GL_DEBUG_SOURCE_THIRD_PARTY,
};
constexpr GLenum kGlTypes[] = {
    GL_DEBUG_TYPE_ERROR,       GL_DEBUG_TYPE_DEPRECATED_BEHAVIOR, GL_DEBUG_TYPE_UNDEFINED_BEHAVIOR,
    GL_DEBUG_TYPE_PORTABILITY, GL_DEBUG_TYPE_PERFORMANCE,         GL_DEBUG_TYPE_OTHER,
    GL_DEBUG_TYPE_MARKER,      GL_DEBUG_TYPE_PUSH_GROUP,          GL_DEBUG_TYPE_POP_GROUP,
};
static_assert(std::size(kGlSources) == kUlxKhrSourceCount && std::size(kGlTypes) == kUlxKhrTypeCount);

GLenum UlxToGLKHRDebugSource(UlxKhrDebugSource source) {
    return source < UlxKhrDebugSource::Count ? kGlSources[u32(source)] : GL_DEBUG_SOURCE_API;
}

GLenum UlxToGLKHRDebugType(UlxKhrDebugType type) {
    return type < UlxKhrDebugType::Count ? kGlTypes[u32(type)] : GL_DEBUG_TYPE_ERROR;
}

UlxKhrDebugSource GLToUlxKHRDebugSource(GLenum source) {
    if (source == GL_DONT_CARE) return kUlxKhrAnySource;
    const GLenum* found = std::find(std::begin(kGlSources), std::end(kGlSources), source);
    return found == std::end(kGlSources) ? UlxKhrDebugSource::Api : UlxKhrDebugSource(found - kGlSources);
}

UlxKhrDebugType GLToUlxKHRDebugType(GLenum type) {
    if (type == GL_DONT_CARE) return kUlxKhrAnyType;
    const GLenum* found = std::find(std::begin(kGlTypes), std::end(kGlTypes), type);
    return found == std::end(kGlTypes) ? UlxKhrDebugType::Deprecated : UlxKhrDebugType(found - kGlTypes);
}

UlxKhrDebugSource UlxDebugGroupToGLKHRDebugSource(u32 group) {
    switch (group) {
        case kUlxDebugEgl:
        case 1u << 6:
        case 1u << 7:
            return UlxKhrDebugSource::Egl;
        case 1u << 0:
        case kUlxDebugBlit:
        case kUlxDebugProcess:
        case kUlxDebugBinLog:
        case kUlxDebugPerformance:
        case kUlxDebugSwap:
        case kUlxDebugAll:
            return UlxKhrDebugSource::Other;
        default:
            return UlxKhrDebugSource::Api;
    }
}

u32 UlxKhrSeverityBit(GLenum severity) {
    switch (severity) {
        case GL_DEBUG_SEVERITY_NOTIFICATION:
            return kUlxKhrNotification;
        case GL_DEBUG_SEVERITY_LOW:
            return kUlxKhrLow;
        case GL_DEBUG_SEVERITY_MEDIUM:
            return kUlxKhrMedium;
        case GL_DEBUG_SEVERITY_HIGH:
            return kUlxKhrHigh;
        default:
            return 0;
    }
}

static void FreeIds(UlxKhrIdList* list) {
    UlxFree(list->ids);
    UlxFree(list->severityMasks);
    *list = {};
}

// The copy has room for `more` ids; it is empty when memory is short.
static bool CopyIds(const UlxKhrIdList& from, u32 more, UlxKhrIdList* to) {
    *to = {from.count, UlxCallocArray<u32>(from.count + more, UlxMemType::GL),
           UlxCallocArray<u32>(from.count + more, UlxMemType::GL)};
    if (!to->ids || !to->severityMasks) {
        FreeIds(to);
        return false;
    }
    std::copy_n(from.ids, from.count, to->ids);
    std::copy_n(from.severityMasks, from.count, to->severityMasks);
    return true;
}

static void Announce(UlxKhrDebug* debug, const UlxKhrDebugGroup& group, UlxKhrDebugType type) {
    UlxProcessKHRText(debug, GLToUlxKHRDebugSource(group.source), type, GL_DEBUG_SEVERITY_NOTIFICATION,
                      group.id, -1, group.message);
}

void UlxKhrDebugGroup::Destroy() {
    for (auto& lists : idLists) {
        for (UlxKhrIdList& list : lists) FreeIds(&list);
    }
    UlxFree(message);
    UlxFree(this);
}

UlxStatus UlxKhrDebug::Init(const u32* newFilterMode, u32 maxMessages, u32 maxMessageLength) {
    filterMode = newFilterMode;

    UlxKhrDebugGroup* group = UlxCallocArray<UlxKhrDebugGroup>(1, UlxMemType::GL);
    if (!group) return UlxStatus::OutOfMemory;
    for (auto& masks : group->severityMasks)
        std::fill(std::begin(masks), std::end(masks), kUlxKhrAllSeverities & ~kUlxKhrLow);
    if (!groups.Append(group)) {
        group->Destroy();
        return UlxStatus::OutOfMemory;
    }

    if (maxMessages == 0 || maxMessageLength == 0) return UlxStatus::Ok;  // a log that takes nothing
    messages = UlxCallocArray<UlxKhrDebugMessage>(maxMessages, UlxMemType::GL);
    if (!messages) return UlxStatus::OutOfMemory;
    capacity = maxMessages;
    textSize = maxMessageLength;
    for (u32 i = 0; i < capacity; ++i) {
        messages[i].text = UlxCallocArray<char>(textSize, UlxMemType::GL);
        if (!messages[i].text) return UlxStatus::OutOfMemory;
    }
    return UlxStatus::Ok;
}

UlxKhrDebug::~UlxKhrDebug() {
    UlxDeferredWork::Drop(this);
    while (groups.count) groups.TakeFirst()->Destroy();
    for (u32 i = 0; i < capacity; ++i) UlxFree(messages[i].text);
    UlxFree(messages);
}

bool UlxKhrDebug::IsWanted(UlxKhrDebugSource source, UlxKhrDebugType type, GLenum severity, GLuint id) const {
    const UlxKhrDebugFilter filter = UlxKhrDebugFilter(*filterMode);
    if (filter == UlxKhrDebugFilter::DeliverAll) return true;
    const UlxKhrDebugGroup* group = groups.First();
    if (!group || source >= UlxKhrDebugSource::Count || type >= UlxKhrDebugType::Count) return false;

    u32 bit = UlxKhrSeverityBit(severity);
    const UlxKhrIdList& list = group->idLists[u32(source)][u32(type)];
    const u32* listed = std::find(list.ids, list.ids + list.count, id);
    if (bit && listed != list.ids + list.count) return (list.severityMasks[listed - list.ids] & bit) != 0;
    return filter == UlxKhrDebugFilter::Application && output &&
           (group->severityMasks[u32(source)][u32(type)] & bit) != 0;
}

void UlxKhrDebug::ControlSeverity(UlxKhrDebugSource source, UlxKhrDebugType type, GLenum severity,
                                  bool enable) {
    UlxKhrDebugGroup* group = groups.First();
    const u32 bits = severity == GL_DONT_CARE ? kUlxKhrAllSeverities : UlxKhrSeverityBit(severity);
    auto apply = [&](u32& mask) { mask = UlxWithBits(mask, bits, enable); };
    for (u32 s = 0; s < kUlxKhrSourceCount; ++s) {
        for (u32 t = 0; t < kUlxKhrTypeCount; ++t) {
            if ((source != kUlxKhrAnySource && u32(source) != s) ||
                (type != kUlxKhrAnyType && u32(type) != t))
                continue;
            apply(group->severityMasks[s][t]);
            UlxKhrIdList& list = group->idLists[s][t];
            if (severity == GL_DONT_CARE) FreeIds(&list);
            std::for_each_n(list.severityMasks, list.count, apply);
        }
    }
}

void UlxKhrDebug::ControlIds(UlxKhrDebugSource source, UlxKhrDebugType type, std::span<const GLuint> ids,
                             bool enable) {
    if (source == kUlxKhrAnySource || type == kUlxKhrAnyType) return;
    UlxKhrIdList& list = groups.First()->idLists[u32(source)][u32(type)];
    UlxKhrIdList grown;
    if (!CopyIds(list, u32(ids.size()), &grown)) return;
    for (GLuint id : ids) {
        const u32 place = u32(std::find(grown.ids, grown.ids + grown.count, id) - grown.ids);
        grown.count = std::max(grown.count, place + 1);
        grown.ids[place] = id;
        grown.severityMasks[place] = enable ? kUlxKhrAllSeverities : 0;
    }
    FreeIds(&list);
    list = grown;
}

UlxStatus UlxKhrDebug::PushGroup(GLenum source, GLuint id, i32 length, const char* message) {
    UlxKhrDebugGroup* group = UlxCallocArray<UlxKhrDebugGroup>(1, UlxMemType::GL);
    if (!group) return UlxStatus::OutOfMemory;
    const UlxKhrDebugGroup& below = *groups.First();
    std::memcpy(group->severityMasks, below.severityMasks, sizeof below.severityMasks);
    bool copied = true;
    for (u32 s = 0; s < kUlxKhrSourceCount; ++s) {
        for (u32 t = 0; t < kUlxKhrTypeCount; ++t) {
            if (below.idLists[s][t].count) copied &= CopyIds(below.idLists[s][t], 0, &group->idLists[s][t]);
        }
    }
    group->message = UlxStrNDup(message ? message : "", length);
    if (!copied || !group->message || !groups.Prepend(group)) {
        group->Destroy();
        return UlxStatus::OutOfMemory;
    }
    group->id = id;
    group->source = source;
    Announce(this, *group, UlxKhrDebugType::Push);
    return UlxStatus::Ok;
}

void UlxKhrDebug::PopGroup() {
    if (groups.count < 2) return;
    UlxKhrDebugGroup* group = groups.TakeFirst();
    Announce(this, *group, UlxKhrDebugType::Pop);
    group->Destroy();
}

void UlxKhrDebug::DropOldestMessage() {
    --messageCount;
    readIndex = (readIndex + 1) % capacity;
}

// A message for the application's callback that came up under a lock.
class HeldMessage : public UlxDeferredWork {
public:
    HeldMessage(UlxKhrDebug* debug, UlxKhrDebugSource source, UlxKhrDebugType type, GLenum severity,
                GLuint id, u32 length, const char* text)
        : UlxDeferredWork(debug),
          debug(debug),
          message{UlxStrNDup(text, i32(length)), length, id, severity, type, source} {}
    ~HeldMessage() override { UlxFree(message.text); }
    void Run() override;

private:
    UlxKhrDebug* const debug;
    const UlxKhrDebugMessage message;  // the length without the terminating zero
};

static void Deliver(UlxKhrDebug* debug, UlxKhrDebugSource source, UlxKhrDebugType type, GLenum severity,
                    GLuint id, u32 length, const char* text) {
    if (debug->callback && UlxDeferredWork::MustWait()) {
        // Without memory the message is lost, as in a full log.
        if (auto* held = new (std::nothrow) HeldMessage(debug, source, type, severity, id, length, text))
            UlxDeferredWork::PutOff(held);
        return;
    }
    UlxMutexLock lock(&debug->deliveryMutex);
    if (debug->callback) {
        debug->callback(UlxToGLKHRDebugSource(source), UlxToGLKHRDebugType(type), id, severity,
                        GLsizei(length), text, debug->userParam);
        return;
    }
    if (debug->messageCount >= debug->capacity) return;
    UlxKhrDebugMessage& message = debug->messages[debug->writeIndex];
    u32 stored = std::min(length, debug->textSize - 1);
    std::memcpy(message.text, text, stored);
    message.text[stored] = 0;
    message.length = stored + 1;
    message.id = id;
    message.severity = severity;
    message.type = type;
    message.source = source;
    debug->writeIndex = (debug->writeIndex + 1) % debug->capacity;
    ++debug->messageCount;
}

void HeldMessage::Run() {
    if (message.text)
        Deliver(debug, message.source, message.type, message.severity, message.id, message.length,
                message.text);
}

static bool IsRecorded(const UlxKhrDebug* debug) {
    return debug->binLog && debug->binLog->IsOn(kUlxBinLogKhrDebug);
}

static void Route(UlxKhrDebug* debug, UlxKhrDebugSource source, UlxKhrDebugType type, GLenum severity,
                  GLuint id, u32 length, const char* text) {
    if (IsRecorded(debug)) debug->binLog->KHRPrint(source, type, severity, text);
    if (debug->IsWanted(source, type, severity, id)) Deliver(debug, source, type, severity, id, length, text);
}

void UlxProcessKHRPrintV(UlxKhrDebug* debug, UlxKhrDebugSource source, UlxKhrDebugType type,
                         const char* format, std::va_list arguments) {
    if (!debug) return;
    // Most messages go nowhere, and aren't worth formatting.
    if (!debug->IsWanted(source, type, GL_DEBUG_SEVERITY_HIGH, kDriverMessageId) && !IsRecorded(debug))
        return;
    char text[kMessageSize];
    std::vsnprintf(text, sizeof(text), format, arguments);
    Route(debug, source, type, GL_DEBUG_SEVERITY_HIGH, kDriverMessageId, u32(std::strlen(text)), text);
}

void UlxProcessKHRPrint(UlxKhrDebug* debug, UlxKhrDebugSource source, UlxKhrDebugType type,
                        const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    UlxProcessKHRPrintV(debug, source, type, format, arguments);
    va_end(arguments);
}

void UlxProcessKHRText(UlxKhrDebug* debug, UlxKhrDebugSource source, UlxKhrDebugType type, GLenum severity,
                       GLuint id, i32 length, const char* text) {
    if (!debug || !text) return;
    if (length < 0) {
        Route(debug, source, type, severity, id, u32(std::strlen(text)), text);
        return;
    }
    // The application may give a text without a terminating zero; the callback gets one.
    char terminated[kMessageSize];
    u32 kept = std::min(u32(length), kMessageSize - 1);
    std::memcpy(terminated, text, kept);
    terminated[kept] = 0;
    Route(debug, source, type, severity, id, kept, terminated);
}

void UlxReportPerformance(UlxKhrDebug* debug, const char* format, ...) {
    bool logged = UlxDebugOn(kUlxDebugPerformance);
    bool traced = UlxTracingOn(kUlxTracePerformance);
    if (!debug && !logged && !traced) return;
    std::va_list arguments;
    if (logged || traced) {
        char text[kMessageSize];
        va_start(arguments, format);
        std::vsnprintf(text, sizeof(text), format, arguments);
        va_end(arguments);
        if (traced) UlxTraceMessage("%s", text);
        if (logged) UlxDbgOutputMsg("%s", text);
    }
    va_start(arguments, format);
    UlxProcessKHRPrintV(debug, UlxKhrDebugSource::Other, UlxKhrDebugType::Performance, format, arguments);
    va_end(arguments);
}
