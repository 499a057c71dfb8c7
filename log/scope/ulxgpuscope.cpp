// The life of a scope: what its mode selects, its output, and its end.

#include "log/scope/ulxgpuscope.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "cutils.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxhwfactory.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxosutils.h"

namespace {

using namespace UlxGpuScopeFlag;
using Mode = UlxGpuScopeMode;

constexpr u32 kMiB = 1u << 20;

// Init looks a mode up here. A zero in monitorBuffers also marks a mode that can't be used with
// monitors, so a new monitor mode must give a number there.
struct ModeInfo {
    Mode mode;
    u32 points;
    u32 bytes;  // of all buffers together
    // The most buffers of a mode with monitors. The settings give those of the others.
    u32 monitorBuffers = 0;
};
// Init adds these to the points of whichever mode is chosen, so the rows of the table leave them
// out.
constexpr u32 kCommonPoints = kFrameMarker | kCloseMarker | kSplitMarker;
constexpr u32 kBucketPoints = kSurfaceRecord | kBlitBuckets;
constexpr u32 kBinPoints = kBucketPoints | kLoads | kStores;
constexpr u32 kStagePoints = kBinPoints | kBinningPass | kRenderPass | kBlitPasses;
constexpr u32 kMonitorPoints = kBinPoints | kInlineBlits | kInlineDecompress;
// The bytes are shared out among the buffers: MonitorStages gets at most 64 of 512 KiB each,
// MonitorDraws 8 of 16 MiB each.
constexpr ModeInfo kModes[] = {
    {Mode::Stages, kStagePoints, kMiB},
    {Mode::StagesAsRender, kStagePoints, kMiB},
    {Mode::Submissions, kSubmissions, kMiB},
    {Mode::Surfaces, kBucketPoints | kBlitPasses | kSurfaces, kMiB},
    {Mode::Draws,
     kBinPoints | kBlitPasses | kBinningDraws | kRenderDraws | kBinMarker | kBinningStart | kRenderStart,
     128 * kMiB},
    {Mode::MonitorStages, kMonitorPoints | kRenderPass | kInlineBinning | kInlineRender | kBinningPreamble,
     32 * kMiB, 64},
    {Mode::MonitorDraws,
     kMonitorPoints | kBinMarker | kProgramRecord | kInlineBinningDraws | kInlineRenderDraws, 128 * kMiB, 8},
};
constexpr u32 kInitialMonitorBuffers = 8;

// Text that isn't a number reads as 0, just like a property that is set to 0.
i32 ReadProperty(const char* name, const char* defaultValue) {
    char value[kPropertyValueSize];
    property_get(name, value, defaultValue);
    return std::atoi(value);
}

// All the work of a scope but the GPU's, to measure what that costs.
class NullGpuScope final : public UlxGpuScope {
    void SaveRestoreOffset(Event) override {}
    void MemstoreGpuWrite(UlxCmdBufType, std::span<const u32>) override {}
    void InsertPacketLogPerfCounters(UlxCmdBufType) override {}
    void InsertPacketDumpGpuRegs(UlxCmdBufType) override {}
};

}  // namespace

UlxStatus UlxGpuScope::Create(const UlxGpuScopeCreateData& data, UlxGpuScope** scope) {
    *scope = nullptr;
    UlxContext* context = data.context;
    UlxGpuScope* made = context->settings->gpuScopeNull ? new (std::nothrow) NullGpuScope
                                                        : context->device->hwFactory->HwCreateGpuScope();
    if (!made) return UlxStatus::OutOfMemory;
    // Without monitors the outcome of Init isn't passed on, so the caller has to look at *scope to
    // learn whether there is one.
    const UlxStatus status = UlxFinishCreate(made->Init(data), made, scope, context);
    return data.monitors ? status : UlxStatus::Ok;
}

// The flags are set last. Until then Samples() is false, and Destroy skips the final flush of a
// scope that is only half set up.
UlxStatus UlxGpuScope::Init(const UlxGpuScopeCreateData& data) {
    context = data.context;
    mode = data.mode;
    hasMonitors = data.monitors;
    onMonitorStopped = data.onMonitorStopped;
    const UlxSettings& settings = *context->settings;
    const pvn_deviceinfo& device = context->device->info;
    sizeOnly = settings.gpuScopeSizeOnly;
    submissionProfiling = device.profiling_supported && !settings.disableHwProfiling;
    fixedArea =
        settings.gpuScopeFixedArea && (device.flags & kPvnDeviceHasScopeArea) && device.scope_area_base != 0;
    if (fixedArea) {
        constexpr u32 kAreas = 64, kAreaBytes = 256;
        // Contexts whose numbers differ by a multiple of 64 share an area: number 70 gets slot 6,
        // which is 1536 bytes behind the base.
        writeAddress = device.scope_area_base + context->cmdMgr->PvnContext() % kAreas * kAreaBytes;
    }

    // The result is held back until the mode has been checked, so that a bad mode is reported even
    // when the file couldn't be opened.
    const UlxStatus opened = hasMonitors ? UlxStatus::Ok : InitOutput();
    const ModeInfo* info = std::ranges::find(kModes, mode, &ModeInfo::mode);
    // The mode has to fit the caller as well: Draws is refused with monitors, and MonitorDraws
    // without them.
    if (info == std::end(kModes) || (info->monitorBuffers != 0) != hasMonitors) {
        UlxGpuScopeMessage(context, "GPU SCOPE: Error: Invalid/Unsupported Mode: %d", int(mode));
        if (file) std::fprintf(file, "Mode=%d\nInvalid GPU SCOPE Mode. GPU SCOPE Disabled.\n", int(mode));
        return UlxStatus::BadData;
    }
    ULX_TRY(opened);
    ULX_TRY(InitCounters(data));
    if (hasMonitors) {
        ULX_TRY(InitMemory(info->bytes, kInitialMonitorBuffers, info->monitorBuffers));
    } else {
        // The limit keeps the product within 32 bits: 2^21 KiB are 2^31 bytes, whereas 2^22 KiB
        // would wrap around to 0 and pass for "not set".
        constexpr u32 kMostKiB = 1u << 21;
        const u32 bytes = std::min<u32>(settings.gpuScopeBufferKb, kMostKiB) * 1024;
        constexpr u32 kMostBuffers = 1024;
        // At least one, because InitMemory divides by this number.
        const u32 buffers = std::clamp<u32>(settings.gpuScopeBufferCount, 1, kMostBuffers);
        // A size of 0 in the settings selects the mode's own. The number of buffers is both the
        // initial count and the limit.
        ULX_TRY(InitMemory(bytes != 0 ? bytes : info->bytes, buffers, buffers));
        ULX_TRY(StartOutput());
    }
    HwInit();

    flags = info->points | kCommonPoints;
    if (mode == Mode::Draws && settings.gpuScopeProgramRecords) flags |= kProgramRecord;
    return UlxStatus::Ok;
}

// With systrace or the fixed area, `file` stays null without this being an error, hence the tests
// before each use.
UlxStatus UlxGpuScope::InitOutput() {
    systrace = UlxTracingOn(kUlxTraceGpuScope);
    if (systrace || fixedArea) return UlxStatus::Ok;
    char name[64];
    UlxOsUtils::Snprintf(name, sizeof name, "gpu_scope_%u_%08x_%02u.txt", UlxOsUtils::GetProcessID(),
                         u32(reinterpret_cast<uintptr_t>(context)), context->id);
    // Opened for appending, so a scope that the same context makes again later adds to the earlier
    // text.
    file = UlxOsUtils::OpenDataFile("a", "%s", name);
    if (file) return UlxStatus::Ok;
    UlxGpuScopeMessage(context, "GPU SCOPE: Error: Could not open file: %s", name);
    return UlxStatus::Failed;
}

UlxStatus UlxGpuScope::InitCounters(const UlxGpuScopeCreateData& data) {
    ULX_TRY(counters.AddTimingCounter(context));
    if (hasMonitors) {
        for (u32 i = 0; i < data.counterCount; ++i)
            ULX_TRY(counters.AddCounter(data.groups[i], data.countables[i]));
    } else {
        ULX_TRY(counters.ParseCounterString(context->settings->gpuScopeCounterList));
        ULX_TRY(counters.ParseGpuRegOffsetString(context, context->settings->gpuScopeRegisterList));
    }
    counters.ReserveCounterList(context);
    // Counters that can't be had are no failure as long as one is left; StartOutput lists them in
    // the file.
    if (counters.counters.count != 0) return UlxStatus::Ok;
    UlxGpuScopeMessage(context, "GPU SCOPE: All Counter Allocations Failed. GPU SCOPE Disabled.");
    if (file) std::fputs("Mode=-1\nAll Counter Allocations Failed. GPU SCOPE Disabled.\n", file);
    return UlxStatus::Failed;
}

// `bytes` is for all buffers together, but none gets less than a page: 1 MiB for 1024 buffers
// would be 1024 bytes each, so each gets 4096 and the total grows to 4 MiB.
UlxStatus UlxGpuScope::InitMemory(u32 bytes, u32 initialBuffers, u32 maxBuffers) {
    constexpr u32 kPage = 4096;
    if (!fixedArea) {
        // The CPU reads what the GPU has written without a thought of caches.
        ULX_TRY(UlxMemPool::Create({.context = context,
                                    .bufferDwords = std::max(bytes / maxBuffers, kPage) / 4,
                                    .alignment = kPage,
                                    .initialCount = initialBuffers,
                                    .limit = maxBuffers,
                                    .keepCount = context->settings->gpuScopeDescriptorCount,
                                    .type = UlxMemType::GLGpuScopeTool,
                                    .cacheMode = UlxCpuCacheType::WriteCombined,
                                    .keepMapped = true},
                                   &pool));
    }
    constexpr u32 kScratchBytes = 0x10000, kScratchKernelFlags = 0x100900;
    const UlxDevice& device = *context->device;
    if (device.pvn.memoryAlloc(device.pvnDevice, kScratchBytes, kScratchKernelFlags, &scratch) != 0) {
        // Disable goes by the address to decide whether there is something to free, so nothing may
        // be left in it after a failure.
        scratch = {};
        return UlxStatus::OutOfMemory;
    }
    if (scratch.hostptr) std::memset(reinterpret_cast<void*>(scratch.hostptr), 0, kScratchBytes);
    return UlxStatus::Ok;
}

// Needs the counters to be allocated already, as the head of the file names those that were and
// those that weren't.
UlxStatus UlxGpuScope::StartOutput() {
    if (file) {
        std::fprintf(file, "Mode=%d\n%s\n%s\n", int(mode), counters.allocatedText, counters.notAllocatedText);
        if (counters.registers.count != 0)
            std::fprintf(file, "RegOffsetsSelected=%s\n", counters.registersText);
    }
    return parser.Start({.counters = &counters,
                         .file = file,
                         .systrace = systrace,
                         .pvnContext = context->cmdMgr->PvnContext(),
                         .addsCpuTime = systrace && !submissionProfiling,
                         .sizeOnlyDword = sizeOnly ? kHeaderDwords : 0},
                        context->settings->gpuScopeParserThread && !fixedArea);
}

void UlxGpuScope::Destroy(UlxContext*) {
    if (flags != 0) {
        // The last submission is to open no other stage, and to call nobody.
        if (current) SampleStage(kSubmissions, Stage::Submission, Event::End);
        // Otherwise PostSubmit would begin a new submission stage and so acquire another buffer.
        // The other points stay on, since PreSubmit still has to write the closing marker.
        flags &= ~kSubmissions;
        stopRequested = false;
        FlushMemstore();
    }
    Disable();
    delete this;
}

// Also cleans up after an Init that failed midway, so each resource is tested first. The order
// matters: the parser stops before its file is closed, and the buffers are recycled while their
// monitors and the pool still exist.
void UlxGpuScope::Disable() {
    flags = 0;
    parser.Stop();
    while (Buffer* buffer = parser.TakeParsed(false)) Recycle(buffer);
    while (Buffer* buffer = released.TakeFirst()) Recycle(buffer);
    // A buffer is still here when the last flush kept it for unfinished samples.
    if (current) Recycle(std::exchange(current, nullptr));
    DeleteAllMonitors();
    counters.Release(context);
    if (pool) pool->Destroy();
    if (scratch.gpuaddr) {
        // Commands already submitted may still use the offset in this memory, so it is freed only
        // once the last of them has retired.
        UlxCmdMgr::FreeOnTimestamp(context->device, context, context->cmdMgr->GetLastSubmittedTimestamp(),
                                   &scratch);
    }
    if (file) {
        std::fputs("\nGPU SCOPE: Disabled\n", file);
        UlxOsUtils::CloseDataFile(file);
    }
    UlxGpuScopeMessage(context, "GPU SCOPE: Disabled");
}

void UlxGpuScope::EndFrame(UlxContext* context) {
    if (context->settings->gpuScopePropertyControl) FollowProperties(context);
    // Read only now, because FollowProperties may have made or destroyed the scope.
    UlxGpuScope* scope = context->gpuScope;
    if (scope && scope->Samples(kFrameMarker)) scope->MarkerInternal(Marker::Frame);
}

// With debug.scope.frames at 2, one swap makes the scope, the next counts down to 1, and the one
// after that reaches 0 and ends it. A negative number is never counted down, and 0 makes no scope.
void UlxGpuScope::FollowProperties(UlxContext* context) {
    constexpr char kFrames[] = "debug.scope.frames";
    if (ReadProperty("debug.scope.enabled", "0") != 1) return context->DestroyGpuScope();
    if (UlxGpuScope* scope = context->gpuScope) {
        if (scope->framesLeft <= 0 || --scope->framesLeft != 0) return;
        context->DestroyGpuScope();
        // While debug.scope.enabled is still 1, this 0 keeps the next swap from starting a new
        // capture.
        property_set(kFrames, "0");
    } else if (const i32 frames = ReadProperty(kFrames, "-1"); frames != 0) {
        (void)context->CreateGpuScope({});  // the next swap tries again
        if (context->gpuScope) context->gpuScope->framesLeft = frames;
        UlxOsUtils::LogSystem("SCOPE will capture %d frames", frames);
    }
}
