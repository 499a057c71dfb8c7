/*
 * Builds a GL context from EGL attributes, answers queries about it and tears it down. Create runs
 * Init, which reads the attributes, checks the version, adds an OpenGL ES 1 client context where
 * version 1 is asked for, joins or founds a share list, and last makes the UlxContext with its
 * dispatch. A step that fails leaves what exists to the destructor, so the pointers must stay null
 * until they are valid. Each UlxContext takes an index from the share list and gives it back after
 * its destruction.
 */
#include "ulx/egl/eglcontext.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/egl/eglsurface.h"
#include "ulx/egl/eglthreadstate.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxmem.h"

namespace {

// The records of pvn_set_constraint.
enum PowerConstraintType : u32 { kConstraintNone, kConstraintPowerLevel };
// Passed whole for kConstraintPowerLevel. To lift a constraint, only the address of pvnContext is
// handed over, without the level.
struct PowerLevelConstraint {
    u32 level;  // 0 the lowest, 1 the highest
    u32 pvnContext;
};

// The highest minor version of OpenGL ES 3; negative when the settings allow none.
EGLint HighestMinorVersion(const UlxSettings& settings) {
    // The setting holds ten times the major version plus the minor one: 32 gives 2 and 30 gives 0,
    // while 20 gives -1, which is below any minor version that ValidateVersion accepts.
    return settings.glVersion >= 30 && settings.glVersion <= 32 ? EGLint(settings.glVersion - 30) : -1;
}

}  // namespace

EglRef<EglContext> EglContext::Create(EglSession& session, EglConfig* config, EglContext* shareContext,
                                      const EGLint* attributes) {
    // The reference owns the context from here on, so a failed Init destroys it on return, however
    // far it came.
    EglRef<EglContext> context(new (kUlxMemZeroed, UlxMemType::EGL) EglContext(session));
    ULX_EGL_REFUSE_IF(!context, EGL_BAD_ALLOC, "Failed to allocate the new context");
    if (!config) {
        ULX_EGL_DEBUG("Creating an EGL context with no config.");
        // The dummy config is a member of the context, so the pointer to it stays valid for as
        // long as the context does.
        config = &context->dummyConfig;
        config->CreateDummyConfig(session);
    }
    context->config = config;
    return context->Init(shareContext, attributes) ? context : EglRef<EglContext>();
}

// The order matters. The version can be judged only when all attributes are in, JoinShareList
// compares flags that the attributes set, and CreateUlxContext takes its index from the share
// list. Nothing is undone here on failure, because the destructor copes with a context that is
// only partly built.
bool EglContext::Init(EglContext* shareContext, const EGLint* attributes) {
    if (!SetAttributeList(attributes) || !ValidateVersion()) return false;
    if (majorVersion == 1 && !CreateClientContext(shareContext)) return false;
    if (!JoinShareList(shareContext)) return false;
    ULX_EGL_REFUSE_IF(!CreateUlxContext(shareContext ? shareContext->context : nullptr), EGL_BAD_ALLOC,
                      "Failed to allocate the new ES context");
    return true;
}

EglContext::~EglContext() {
    // A context whose creation stopped early has no clientContext and skips this. ClientFuncs
    // still finds the table for version 1 here, because PromoteVersion leaves that version alone.
    if (const EglClientFuncs* client = clientContext ? ClientFuncs() : nullptr) {
        client->destroyContext(clientContext);
    }
    DestroyUlxContext();
}

// Attributes can come in any order, so options that exclude one another are checked from both
// sides: debug after no error fails under the flags, no error after debug fails under
// EGL_CONTEXT_OPENGL_NO_ERROR_KHR.
bool EglContext::ObjSetAttribute(EGLint attribute, EGLint value) {
    const UlxSettings& settings = Session().GetSettings();
    switch (attribute) {
        // Stored unchecked, for the minor version may still follow. ValidateVersion judges the
        // pair.
        case EGL_CONTEXT_CLIENT_VERSION:
            majorVersion = value;
            return true;
        case EGL_CONTEXT_MINOR_VERSION_KHR:
            minorVersion = value;
            return true;
        case EGL_CONTEXT_FLAGS_KHR:
            if (value == 0) return true;
            ULX_EGL_REFUSE_IF(!(value & EGL_CONTEXT_OPENGL_DEBUG_BIT_KHR), EGL_BAD_ATTRIBUTE,
                              "EGL_CONTEXT_FLAGS_KHR not meaningful for OpenGL ES");
            ULX_EGL_REFUSE_IF(noError, EGL_BAD_MATCH,
                              "EGL_CONTEXT_OPENGL_DEBUG_BIT_KHR cannot be used with No error contexts");
            debug = true;
            return true;
        case EGL_CONTEXT_OPENGL_PROFILE_MASK_KHR:
            return ULX_EGL_ERROR(EGL_BAD_ATTRIBUTE,
                                 "EGL_CONTEXT_OPENGL_PROFILE_MASK_KHR not meaningful for OpenGL ES");
        case EGL_CONTEXT_PRIORITY_LEVEL_IMG:
            // The three levels are consecutive values, with high the smallest and low the largest,
            // so a range test covers them.
            ULX_EGL_REFUSE_IF(value < EGL_CONTEXT_PRIORITY_HIGH_IMG || value > EGL_CONTEXT_PRIORITY_LOW_IMG,
                              EGL_BAD_ATTRIBUTE,
                              "Bad attribute value for EGL_CONTEXT_PRIORITY_LEVEL_IMG: 0x%x", value);
            priority = value;
            return true;
        case EGL_CONTEXT_OPENGL_ROBUST_ACCESS_EXT:
            ULX_EGL_REFUSE_IF(noError, EGL_BAD_MATCH,
                              "EGL_CONTEXT_OPENGL_ROBUST_ACCESS_EXT cannot be used with No error contexts");
            robustAccess = value != 0;
            return true;
        case EGL_CONTEXT_OPENGL_RESET_NOTIFICATION_STRATEGY_EXT:
            ULX_EGL_REFUSE_IF(
                value != EGL_NO_RESET_NOTIFICATION_EXT && value != EGL_LOSE_CONTEXT_ON_RESET_EXT,
                EGL_BAD_ATTRIBUTE,
                "Bad attribute value forEGL_CONTEXT_OPENGL_RESET_NOTIFICATION_STRATEGY_EXT: 0x%x", value);
            loseContextOnReset = value == EGL_LOSE_CONTEXT_ON_RESET_EXT;
            return true;
        case EGL_CONTEXT_OPENGL_NO_ERROR_KHR:
            // Without the setting the attribute is accepted but has no effect: noError stays
            // false, and debug or robust access can still be asked for.
            if (!settings.eglExtKhrCreateContextNoError) return true;
            ULX_EGL_REFUSE_IF(robustAccess || debug, EGL_BAD_MATCH,
                              "EGL_CONTEXT_OPENGL_NO_ERROR_KHR cannot be used with Debug or Robust contexts");
            noError = value != 0;
            return true;
        case EGL_CONTEXT_OPENGL_RESET_NOTIFICATION_STRATEGY_KHR:
            return ULX_EGL_ERROR(
                EGL_BAD_ATTRIBUTE,
                "EGL_CONTEXT_OPENGL_RESET_NOTIFICATION_STRATEGY_KHRnot meaningful for OpenGL ES");
        case EGL_PROTECTED_CONTENT_EXT:
        case EGL_PROTECTED_CONTENT_TOVN:
            if (!SetProtectedContent(value, &isProtected)) return false;
            // Tested on the parsed result, so an attribute that leaves isProtected false passes on
            // a device without support too.
            ULX_EGL_REFUSE_IF(isProtected && !settings.protectedContentSupport, EGL_BAD_MATCH,
                              "Content protection is not supported for this device");
            return true;
        default:
            return SetPerfHintAttribute(attribute, value);
    }
}

// The only attributes that may change in a live context.
bool EglContext::SetPerfHintAttribute(EGLint attribute, EGLint value) {
    // Serves both the creation of a context and SetPvnPowerConstraint. It only stores the hint;
    // the driver hears of it in SetPvnPowerConstraint.
    switch (attribute) {
        case EGL_GPU_PERF_HINT_TOVN:
            ULX_EGL_REFUSE_IF(value != EGL_GPU_PERF_DEFAULT_TOVN && value != EGL_GPU_PERF_LOW_TOVN &&
                                  value != EGL_GPU_PERF_HIGH_TOVN,
                              EGL_BAD_PARAMETER, "Bad parameter for EGL_GPU_PERF_HINT_TOVN: 0x%x", value);
            perfHint = value;
            return true;
        case EGL_HINT_PERSISTENT_TOVN:
            // A constraint always lasts until the next hint.
            ULX_EGL_REFUSE_IF(value != EGL_TRUE, EGL_BAD_PARAMETER,
                              "Bad Parameter for EGL_HINT_PERSISTENT_TOVN: 0x%x", value);
            return true;
        default:
            return ErrorUnknownAttribute(attribute);
    }
}

bool EglContext::ObjGetAttribute(EGLint attribute, EGLint* value) {
    ULX_EGL_REFUSE_IF(!value, EGL_BAD_PARAMETER, "NULL value pointer");
    switch (attribute) {
        case EGL_CONFIG_ID:
            return config->ObjGetAttribute(attribute, value);
        case EGL_RENDER_BUFFER: {
            // The binding thread sets and clears drawSurface under this mutex while other threads
            // may ask. Holding it during the query keeps the pointer from being cleared halfway.
            // Without a draw surface the answer is EGL_NONE.
            UlxMutexLock lock(&mutex);
            if (drawSurface) return drawSurface->ObjGetAttribute(attribute, value);
            *value = EGL_NONE;
            return true;
        }
        case EGL_CONTEXT_CLIENT_TYPE:
            *value = EGL_OPENGL_ES_API;
            return true;
        // After creation this is the promoted version, not the requested one: with glVersion 32 a
        // context asked for as 2.0 reports 3 here and 2 as its minor version, unless promotion is
        // disabled.
        case EGL_CONTEXT_CLIENT_VERSION:
            *value = majorVersion;
            return true;
        case EGL_CONTEXT_MINOR_VERSION_KHR:
            *value = minorVersion;
            return true;
        case EGL_CONTEXT_PRIORITY_LEVEL_IMG:
            *value = priority;
            return true;
        case EGL_PROTECTED_CONTENT_EXT:
        case EGL_PROTECTED_CONTENT_TOVN:
            *value = isProtected;
            return true;
        default:
            return ErrorUnknownAttribute(attribute);
    }
}

bool EglContext::ValidateVersion() {
    // An unknown major version gets -1, which no minor version can satisfy, since negative ones
    // are refused as well. With glVersion 31, versions 3.0 and 3.1 pass and 3.2 fails; of the 2.x
    // versions only 2.0 passes.
    const EGLint highestMinor = majorVersion == 1   ? 1
                                : majorVersion == 2 ? 0
                                : majorVersion == 3 ? HighestMinorVersion(Session().GetSettings())
                                                    : -1;
    ULX_EGL_REFUSE_IF(minorVersion < 0 || minorVersion > highestMinor, EGL_BAD_MATCH,
                      "Unsupported value for client context version %d.%d", majorVersion, minorVersion);
    // A request for 1.0 is served as 1.1, and queries report it so.
    if (majorVersion == 1) minorVersion = 1;
    return true;
}

// Each version from 2.0 on contains those before it, so an application gets the highest one.
void EglContext::PromoteVersion() {
    const UlxSettings& settings = Session().GetSettings();
    // Version 1 must keep its number, because ClientFuncs picks the client library by it.
    if (majorVersion == 1 || settings.disableVersionPromotion) return;
    majorVersion = 3;
    // The floor of 0 keeps the -1 of HighestMinorVersion from turning into a huge unsigned number
    // in CreateInShareList.
    minorVersion = std::max(HighestMinorVersion(settings), 0);
}

const EglClientFuncs* EglContext::ClientFuncs() const {
    // Another version and a missing thread state both give null, so callers need a single test
    // before they use the table.
    EglThreadState* thread = majorVersion == 1 ? EglThreadState::GetThreadState() : nullptr;
    return thread ? thread->GetClientFuncs() : nullptr;
}

bool EglContext::CreateClientContext(const EglContext* shareContext) {
    const EglClientFuncs* client = ClientFuncs();
    void* created = nullptr;
    // The client library returns an offset from EGL_SUCCESS: 0 means success, and 3 becomes
    // 0x3003, which is EGL_BAD_ALLOC. A missing table is reported as a failed allocation.
    const EGLint code =
        client ? EGL_SUCCESS +
                     client->createContext(&created, shareContext ? shareContext->clientContext : nullptr, 0)
               : EGL_BAD_ALLOC;
    ULX_EGL_REFUSE_IF(code != EGL_SUCCESS, code, "Failed to create the new ES11 context");
    clientContext = created;
    return true;
}

// Founds a list when there is nothing to share, and otherwise takes a reference to the list of the
// other context, so that the list outlives whichever of them goes first.
bool EglContext::JoinShareList(const EglContext* shareContext) {
    if (!shareContext) {
        shareList = EglRef(new (kUlxMemZeroed, UlxMemType::EGL) EglShareList);
        ULX_EGL_REFUSE_IF(!shareList, EGL_BAD_ALLOC, "Failed to allocate the new ES context");
        return true;
    }
    // Reset notification and no error must be the same throughout a group. Comparing with one
    // member is enough, since that member passed the same test when it joined.
    ULX_EGL_REFUSE_IF(shareContext->loseContextOnReset != loseContextOnReset, EGL_BAD_MATCH,
                      "reset notification behavior of the shared context does not match the"
                      "reset notification behavior of the context being created.");
    ULX_EGL_REFUSE_IF(shareContext->noError != noError, EGL_BAD_MATCH,
                      "Failed to create new ES context. All the contexts in the share group"
                      "must have noError bit set to the same value.");
    shareList = shareContext->shareList;
    return true;
}

u32 EglContext::GetPvnContextPriority() const {
    namespace Flags = UlxKernelContextFlags;
    // ObjSetAttribute lets in only three levels, so the last branch means low. The level is then
    // shifted into its bit field, ready to be joined with other flags.
    const u32 level = priority == EGL_CONTEXT_PRIORITY_HIGH_IMG     ? Flags::kPriorityHigh
                      : priority == EGL_CONTEXT_PRIORITY_MEDIUM_IMG ? Flags::kPriorityMedium
                                                                    : Flags::kPriorityLow;
    return level << Flags::kPriorityShift;
}

u32 EglContext::GetPvnPreemptionStyle() const {
    switch (UlxPreemptionStyle(Session().GetSettings().preemptionStyle)) {
        case UlxPreemptionStyle::OfChip:
            // Off chip, the choice depends on the GPU: one family preempts by ring buffer, while
            // the others get no flag, just as with an unknown setting.
            return Session().device->gpuFamilyId == kUlxPelkFamilyId
                       ? UlxKernelContextFlags::kPreemptRingBuffer
                       : 0;
        case UlxPreemptionStyle::RingBuffer:
            return UlxKernelContextFlags::kPreemptRingBuffer;
        case UlxPreemptionStyle::FineGrain:
            return UlxKernelContextFlags::kPreemptFineGrain;
        default:
            return 0;
    }
}

bool EglContext::CreateUlxContext(UlxContext* shareContext) {
    // Taken before PromoteVersion overwrites both numbers, so that the GL context learns what was
    // asked for as well as what it gets.
    const UlxGlVersion requested = {u32(majorVersion), u32(minorVersion)};
    PromoteVersion();
    // Must come before CreateInShareList, which turns the priority into kernel flags. Queries
    // report the forced level too.
    if (Session().GetSettings().forceHighContextPriority) priority = EGL_CONTEXT_PRIORITY_HIGH_IMG;

    u32 kernelFlags = UlxKernelContextFlags::kPowerConstraints;
    if (isProtected) kernelFlags |= UlxKernelContextFlags::kProtected;
    // Needs both attributes; robust access alone doesn't set the flag.
    if (robustAccess && loseContextOnReset) kernelFlags |= UlxKernelContextFlags::kInvalidateOnFault;
    context = CreateInShareList({.shareContext = shareContext,
                                 .requestedVersion = requested,
                                 .robustAccess = robustAccess,
                                 .loseContextOnReset = loseContextOnReset,
                                 .debug = debug,
                                 .noError = noError,
                                 .kernelContextFlags = kernelFlags});
    // If only the dispatch fails, the GL context stays in `context` for the destructor to destroy.
    // The result can rest on the dispatch alone, for it is never created without a context.
    if (context) dispatch = UlxDispatch::Create(context);
    return dispatch != nullptr;
}

void EglContext::DestroyUlxContext() {
    // The dispatch was created for the context and so goes before it. Either may be null after a
    // failed Init.
    if (dispatch) dispatch->Release();
    if (context) DestroyInShareList(context);
}

// Completes `data` with what all GL contexts made for this one have in common. Null when the group is full.
UlxContext* EglContext::CreateInShareList(UlxContextCreateData data) {
    // The index is part of the creation data, so it is taken first. A failed creation has to give
    // it back, or the group would lose a place for good.
    data.index = shareList->TakeSlot();
    if (data.index == EglShareList::kNoSlot) return nullptr;
    // Alone, it may have put off what the new context takes for done, such as moves of images.
    if (data.shareContext && data.shareContext == EglThreadState::CurrentUlxContext())
        data.shareContext->cmdMgr->Flush(UlxFlushReason::BltDependency);
    data.device = Session().device;
    data.version = {u32(majorVersion), u32(minorVersion)};
    // Added to the caller's flags rather than replacing them. A shared context thus gets the
    // priority and preemption style of this one although its caller names neither.
    data.kernelContextFlags |= GetPvnContextPriority() | GetPvnPreemptionStyle();
    UlxContext* member = nullptr;
    if (UlxContext::Create(data, &member) != UlxStatus::Ok) shareList->ReturnSlot(data.index);
    return member;
}

void EglContext::DestroyInShareList(UlxContext* member) {
    // Read first, because the member must not be touched after Destroy. The slot is returned last,
    // so that no new context gets the index while the old one still holds it.
    const u32 slot = member->traits.index;
    member->Destroy();
    shareList->ReturnSlot(slot);
}

UlxContext* EglContext::CreateSharedUlxContext() {
    UlxContext* shared = CreateInShareList({.shareContext = context});
    // Only a successful creation takes a reference, which DestroySharedUlxContext gives back. Each
    // shared context therefore needs exactly one such call.
    if (shared) AddRef();
    return shared;
}

void EglContext::DestroySharedUlxContext(UlxContext* shared) {
    DestroyInShareList(shared);
    // Must come last: if this was the final reference, the context goes, and with it its hold on
    // the share list used just before.
    Release();
}

bool EglContext::SetPvnPowerConstraint(const EGLint* attributes) {
    UlxMutexLock lock(&mutex);
    // The list consists of pairs and ends with EGL_NONE. A null list counts as empty, and the
    // stored hint is then sent again.
    for (; attributes && attributes[0] != EGL_NONE; attributes += 2) {
        if (!SetPerfHintAttribute(attributes[0], attributes[1])) return false;
    }
    const UlxDevice& device = *Session().device;
    // The comparison yields the level: 1 for the high hint, 0 for the low one. The default hint
    // gives 0 too, but that level isn't passed on.
    PowerLevelConstraint constraint = {perfHint == EGL_GPU_PERF_HIGH_TOVN, context->cmdMgr->PvnContext()};
    const int result =
        perfHint == EGL_GPU_PERF_DEFAULT_TOVN
            ? device.pvn.setConstraint(device.pvnDevice, kConstraintNone, &constraint.pvnContext)
            : device.pvn.setConstraint(device.pvnDevice, kConstraintPowerLevel, &constraint);
    ULX_EGL_REFUSE_IF(result != 0, EGL_BAD_MATCH, "Pvn function pvn_set_constraint fails");
    return true;
}
