/*
 * Builds an OpenGL ES context in fixed steps and takes it apart again. Create gets the object from
 * the hardware factory and runs Init, whose steps each rely on what earlier ones set up: traits
 * and share group, then the command manager, then pools, default objects and the API state that
 * binds them. Any step may fail, so Destroy tests most pointers before use and flushes only a
 * context that Init completed. Joining and leaving the share group both happen under the device's
 * kernelDeviceMutex. What recording and flushing need goes last, in the destructor.
 */
#include "ulx/context/ulxcontext.h"

#include <algorithm>
#include <cstdlib>

#include "log/scope/ulxgpuscope.h"
#include "ulx/context/ulxactivequeries.h"
#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxbufferbindings.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/context/ulxtextureunits.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxenvironment.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/object/ulxgenericattributes.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxrenderbuffer.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/object/ulxvertexdata.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxthreadmanager.h"

namespace {
// InitShareGroup compares both numbers exactly, so a request for 3.3 or 1.2 ends in Unsupported
// and isn't rounded down to a listed version.
constexpr UlxGlVersion kVersions[] = {{1, 0}, {1, 1}, {2, 0}, {3, 0}, {3, 1}, {3, 2}};

// The namespaces that belong to one context and not to its share group. As pointers to members
// they let InitNames and Destroy walk the same list, so a namespace added here is both created and
// destroyed.
constexpr UlxNamespace* UlxContext::* kPrivateNameSpaces[] = {
    &UlxContext::framebuffers,       &UlxContext::perfMonitors, &UlxContext::queries,
    &UlxContext::transformFeedbacks, &UlxContext::vertexArrays,
};

// A plain pool, unlike the three chunked ones below: it is given no age threshold and no garbage
// collection setting.
UlxStatus CreateQueryMemPool(UlxContext* context) {
    const UlxSettings& s = *context->settings;
    const UlxMemPoolCreateData data = {
        .context = context,
        .bufferDwords = s.queryPoolBufferDwords,
        .alignment = s.queryPoolAlignment,
        .limit = s.queryPoolMaxBuffers,
        .keepCount = s.queryPoolKeepCount,
        .type = UlxMemType::GLQueryMemPool,
        .client = UlxMemPoolClient::Queries,
    };
    return UlxMemPool::Create(data, &context->queryMemPool);
}

// Of a chunked pool whose settings begin with `pool`.
#define CHUNKED_POOL_DATA(pool, dwords, memType, memPoolClient) \
    {.context = context,                                        \
     .bufferDwords = dwords,                                    \
     .alignment = context->settings->pool##Alignment,           \
     .limit = context->settings->pool##MaxBuffers,              \
     .ageThreshold = context->settings->pool##AgeThreshold,     \
     .keepCount = context->settings->pool##KeepCount,           \
     .type = UlxMemType::memType,                               \
     .client = UlxMemPoolClient::memPoolClient,                 \
     .garbageCollection = context->settings->pool##GarbageCollection}

UlxStatus CreateDefaultUniformMemPool(UlxContext* context) {
    const u32 dwords = context->settings->defaultUniformPoolBufferDwords;
    return UlxChunkedMemPool::Create(CHUNKED_POOL_DATA(defaultUniformPool, dwords, UniformMemPool, Uniforms),
                                     &context->defaultUniformMemPool);
}

UlxStatus CreateNamedUniformMemPool(UlxContext* context) {
    const u32 dwords = context->settings->namedUniformPoolBufferDwords;
    return UlxChunkedMemPool::Create(CHUNKED_POOL_DATA(namedUniformPool, dwords, UniformMemPool, Uniforms),
                                     &context->namedUniformMemPool);
}

UlxStatus CreateChunkedMemPool(UlxContext* context) {
    // This setting is in bytes, while those of the uniform pools already count dwords: 65536 bytes
    // become 16384 dwords.
    const u32 dwords = context->settings->contextChunkedPoolSize / sizeof(u32);
    return UlxChunkedMemPool::Create(
        CHUNKED_POOL_DATA(contextChunkedPool, dwords, GLContextChunkedMemPool, ContextChunks),
        &context->chunkedMemPool);
}
}  // namespace

UlxStatus UlxContext::Create(const UlxContextCreateData& data, UlxContext** context) {
    *context = nullptr;
    UlxContext* made = data.device->hwFactory->HwCreateContext();
    if (!made) return UlxStatus::OutOfMemory;
    UlxStatus status = made->Init(data);
    // Moves that the sharing context has recorded but not submitted are run for the new context
    // too, which would otherwise not know of them. A helper is left out.
    if (status == UlxStatus::Ok && data.shareContext && !data.helper)
        status = data.shareContext->unsubmittedMoves.RunFor(made);
    return UlxFinishCreate(status, made, context);
}

UlxStatus UlxContext::Init(const UlxContextCreateData& data) {
    // device and settings come before the first step that can fail, because Destroy locks the
    // device's mutex without testing the pointer.
    device = data.device;
    settings = &device->environment->settings;
    ULX_TRY(device->AttachContext(this));

    if (settings->cpuAffinityMask) UlxOsUtils::SetProcessAffinity(settings->cpuAffinityMask);
    // Has to precede InitCommands, which reads traits.internal and writes the submit values to the
    // binary log.
    InitTraits(data);

    ULX_TRY(InitShareGroup(data));
    ULX_TRY(InitNames());
    ULX_TRY(InitCommands(data));
    // The hold inside InitCommands ended when that returned. This one lasts until Init returns, so
    // running short of memory while pools and default objects are made can't flush a half-built
    // context.
    UlxFlushHold incomplete(cmdMgr);
    ULX_TRY(InitPools());
    ULX_TRY(InitDefaultObjects());
    ULX_TRY(InitApiState(data));
    // An empty description has no monitors, so the mode comes from the settings, and a mode of
    // None still counts as success.
    if (!traits.internal && !data.helper && !settings->gpuScopePropertyControl) ULX_TRY(CreateGpuScope({}));
    // The thread of a helper is already at work on the objects.
    if (data.shareContext && !data.helper) shareGroup->WaitForOthers();
    // Set last, since Destroy takes it as proof that everything a flush needs exists.
    initialized = true;
    return UlxStatus::Ok;
}

void UlxContext::InitTraits(const UlxContextCreateData& data) {
    // The shift binds tighter than the mask, so this is (flags >> 12) & 0xF. Flags of 0x4000 give
    // 4, kPriorityHigh, and preemption style 0 below; 0x8000 gives 8, kPriorityMedium, and the
    // style of the settings.
    u32 priority = data.kernelContextFlags >> UlxKernelContextFlags::kPriorityShift &
                   UlxKernelContextFlags::kPriorityMask;
    traits.index = data.index;
    traits.version = data.version;
    traits.requestedVersion = data.requestedVersion;
    traits.internal = data.internal;
    traits.helper = data.helper;
    // Robust access and the loss on reset are granted only if the settings support robustness as
    // well; a request without that support is dropped silently and creation goes on.
    traits.robustAccess = data.robustAccess && settings->robustnessSupport;
    traits.loseContextOnReset = data.loseContextOnReset && settings->robustnessSupport;
    traits.protectedContent = data.kernelContextFlags & UlxKernelContextFlags::kProtected;
    traits.preemptionStyle = priority == UlxKernelContextFlags::kPriorityHigh ? 0 : settings->preemptionStyle;

    renderModes.Init(*settings, traits.protectedContent);
    // The sign of the setting carries a second choice: -8 means 8 bins per submission with a
    // separate binning pass, 8 means the same number without one. If a switch frame is set, the
    // initial value counts first.
    i32 bins =
        i32(settings->binsPerSubmitSwitchFrame ? settings->initialBinsPerSubmit : settings->binsPerSubmit);
    submit.binsPerSubmit = u32(std::abs(bins));
    submit.separateBinningPass = bins < 0;
    submit.timestampGranularity = settings->timestampGranularity;
}

UlxStatus UlxContext::InitShareGroup(const UlxContextCreateData& data) {
    auto sameVersion = [&](UlxGlVersion v) {
        return v.major == data.version.major && v.minor == data.version.minor;
    };
    // Checked before a group is joined or created: after a refusal shareGroup is still null, and
    // Destroy has no group to leave.
    if (std::none_of(std::begin(kVersions), std::end(kVersions), sameVersion)) return UlxStatus::Unsupported;

    // Guards the device's group counter and the membership of the group. Destroy takes the same
    // mutex to leave, so a group can't lose its last member while another context is joining.
    UlxMutexLock lock(&device->kernelDeviceMutex);
    if (data.shareContext) {
        device->contextsShare = true;
        shareGroup = data.shareContext->shareGroup;
        // A helper uses the group without being a member. Destroy makes the same distinction
        // before Leave, and the two conditions must stay matched.
        if (!data.helper) shareGroup->Join();
    } else {
        ULX_TRY(UlxShareGroup::Create(*settings, device->nextShareGroupId++, &shareGroup));
    }
    // Both followers are tied to the group, so they can start only once it is settled.
    sharedChanges.Follow(&device->sharedChanges, shareGroup);
    cpuWrites.ofOthers.Follow(&device->cpuWrites, shareGroup);
    return UlxStatus::Ok;
}

UlxStatus UlxContext::InitNames() {
    for (auto names : kPrivateNameSpaces) ULX_TRY(UlxNamespace::Create(nullptr, &(this->*names)));
    return UlxStatus::Ok;
}

UlxStatus UlxContext::InitCommands(const UlxContextCreateData& data) {
    // A flush needs these, and they need nothing.
    backBuffers = new (std::nothrow) UlxBackBuffers(this);
    activeQueries = new (std::nothrow) UlxActiveQueries(this);
    tiledRegion = new (std::nothrow) UlxTiledRegion(this);
    threadManager = UlxThreadManager::Create(settings->workerThreadSlots);
    // The allocations don't throw, so one test covers them all. Whatever did succeed is freed by
    // Destroy and the destructor.
    if (!backBuffers || !activeQueries || !tiledRegion || !threadManager) return UlxStatus::OutOfMemory;
    ULX_TRY(backBuffers->Init());

    // The two pools are made before the command manager and destroyed after it, in the destructor.
    ULX_TRY(UlxMemPoolGeneral::Create(this, &generalMemPool));
    bucketIdReferencePool = UlxMemPoolBucketIdReference::Create(settings->bucketIdReferencePoolSize);
    if (!bucketIdReferencePool) return UlxStatus::OutOfMemory;
    ULX_TRY(UlxCmdMgr::Create({.context = this, .kernelContextFlags = data.kernelContextFlags}, &cmdMgr));
    UlxFlushHold incomplete(cmdMgr);  // a lack of memory would flush
    ULX_TRY(UlxBuckets::Create(this, &buckets));
    ULX_TRY(HwInit());
    ULX_TRY(UlxBltLib::Create(this, &bltLib));
    if (!traits.internal) OpenBinLog();
    return UlxStatus::Ok;
}

// Rendering goes on without the log when it can't be written.
void UlxContext::OpenBinLog() {
    if (!settings->binLogEnabled && !UlxDebugOn(kUlxDebugBinLog)) return;
    // khrDebug gets its pointer only after the log has opened, so debug messages never go to a log
    // that failed to open.
    if (binLog.Open(this, settings->binLogStagingBufferSize) != UlxStatus::Ok) return;
    khrDebug.binLog = &binLog;
    binLog.GmemSize(settings->gmemSize);
    binLog.SubmitConfig(submit.timestampGranularity, submit.binsPerSubmit, submit.separateBinningPass);
}

UlxStatus UlxContext::CreateGpuScope(UlxGpuScopeCreateData data) {
    // A second request without monitors succeeds and leaves the existing scope as it is, whatever
    // mode it has.
    if (gpuScope) return data.monitors ? UlxStatus::InvalidOperation : UlxStatus::Ok;
    data.context = this;
    // With monitors the mode chosen by the caller stands, and None isn't turned away here.
    if (!data.monitors) data.mode = UlxGpuScopeMode(settings->gpuScopeMode);
    if (!data.monitors && data.mode == UlxGpuScopeMode::None) return UlxStatus::Ok;
    return UlxGpuScope::Create(data, &gpuScope);
}

void UlxContext::DestroyGpuScope() {
    // Its last flush still samples.
    if (gpuScope) gpuScope->Destroy(this);
    // Cleared only after Destroy has returned, as the flush in there still finds the scope through
    // this member. From then on CreateGpuScope can make another.
    gpuScope = nullptr;
}

UlxStatus UlxContext::InitPools() {
    ULX_TRY(CreateQueryMemPool(this));
    ULX_TRY(CreateDefaultUniformMemPool(this));
    ULX_TRY(CreateNamedUniformMemPool(this));
    return CreateChunkedMemPool(this);
}

// The objects of name 0, which their namespaces hold.
UlxStatus UlxContext::InitDefaultObjects() {
    // These objects must exist before InitApiState, which looks them up and binds them.
    ULX_TRY(UlxBindings::CreateDefaultFbo(this));
    ULX_TRY(UlxTextureUnits::Init(this));
    // This reference and the one on the transform feedback object end with the function; the
    // namespaces keep the objects alive.
    UlxRef<UlxVertexArrayObject> vertexArray(this);
    ULX_TRY(vertexArrays->AcquireOrCreate(this, 0, false, &vertexArray));
    UlxRef<UlxTransformFeedbackObject> feedback(this);
    ULX_TRY(transformFeedbacks->AcquireOrCreate(this, 0, false, &feedback));
    ULX_TRY(UlxGenericAttributes::Create(this, &genericAttributes));
    // Without the disjoint timer query extension timestampQuery isn't created.
    if (!settings->glExtExtDisjointTimerQuery) return UlxStatus::Ok;
    return UlxQueryObject::Create({.context = this, .type = UlxQueryType::Timestamp},
                                  &activeQueries->timestampQuery);
}

UlxStatus UlxContext::InitApiState(const UlxContextCreateData& data) {
    ULX_TRY(SetupDefaultApiState());
    api.noError = data.noError && settings->noErrorContextSupport;

    // Without room for ranges, every CPU write invalidates all of the GPU's caches.
    cpuWrites.ranges =
        UlxCallocArray<UlxCacheInvalidateState::Range>(settings->partialInvalidateQueueSize, UlxMemType::GL);
    if (cpuWrites.ranges) cpuWrites.capacity = settings->partialInvalidateQueueSize;

    khrDebug.output = data.debug;
    return khrDebug.Init(&settings->khrDebugFilterMode, settings->maxDebugLoggedMessages,
                         settings->maxDebugMessageLength);
}

UlxStatus UlxContext::SetupDefaultApiState() {
    // Shifting a 32-bit value by 32 is undefined, so that width is handled apart. 8 stencil bits
    // give 0xFF, 0 bits give 0 and 32 bits give all ones.
    u32 stencilMask = settings->stencilBits < 32 ? (1u << settings->stencilBits) - 1 : ~0u;
    for (UlxStencilFace* face : {&api.stencilFront, &api.stencilBack}) {
        face->valueMask = face->writeMask = stencilMask;
    }
    UlxFramebufferObject* framebuffer = UlxBindings::DefaultFbo(this, GL_DRAW_FRAMEBUFFER);
    ULX_TRY(UlxBindings::BindDrawFramebuffer(this, framebuffer));
    UlxBindings::BindReadFramebuffer(this, framebuffer);
    UlxBindings::BindVertexArray(this, UlxBindings::DefaultVao(this));
    UlxBindings::BindTransformFeedback(this, UlxBindings::DefaultXFb(this));
    return UlxStatus::Ok;
}

// Destroy calls this with kernelDeviceMutex held. Init may have failed before anything was bound,
// hence the tests for null.
void UlxContext::ReleaseBindings() {
    // Buffer bindings go first, while the transform feedback object and the vertex array are still
    // bound: the element array binding is also that of the current vertex array.
    if (api.transformFeedback) UlxBindings::UnbindAllTransformFeedbackBuffers(this);
    if (api.vertexArray) UlxBufferBindings::UnbindAll(this);
    // If both point to the same program, heldProgram is cleared without a release, because the
    // release of api.program below covers it.
    if (api.heldProgram == api.program) api.heldProgram = nullptr;
    UlxRebind(this, api.heldProgram, nullptr);
    {
        // The members are emptied first, so UpdateActive finds neither a program nor a bound
        // pipeline. The references themselves last until the end of the block, which keeps both
        // objects alive during that call.
        const UlxRef program(this, std::exchange(api.program, nullptr));
        const UlxRef pipeline(this, std::exchange(api.boundPipeline, nullptr));
        if (api.pipeline) UlxPipeline::UpdateActive(this);
    }
    UlxTextureUnits::Destroy(this);
    UlxRebind(this, api.renderbuffer, nullptr);
    UlxRebind(this, api.drawFramebuffer, nullptr);
    UlxRebind(this, api.readFramebuffer, nullptr);
    UlxRebind(this, api.vertexArray, nullptr);
    UlxRebind(this, api.transformFeedback, nullptr);
}

// Undoes Init, as far as it came.
void UlxContext::Destroy() {
    // The helper uses the share group without being a member, so it has to end while this context
    // still is one. Its Destroy also takes kernelDeviceMutex, which is why it runs before the lock
    // below.
    if (helper) helper->Destroy();
    // A context that was never complete has recorded nothing, and may lack what a flush needs.
    if (initialized) {
        cmdMgr->Flush(UlxFlushReason::CmdMgrDestroy);
        // Contexts that join the group from now on take its moves for done.
        cmdMgr->WaitForAllSubmitted();
        UlxImageWrites::DestroyFollower(this);
    }
    DestroyGpuScope();
    if (threadManager) threadManager->Destroy();
    // Queries are let go before their namespace is destroyed. Their memory follows further down,
    // and the object itself stays until the destructor, since a flush needs it.
    if (activeQueries) activeQueries->ReleaseQueries();
    {
        UlxMutexLock lock(&device->kernelDeviceMutex);
        device->DetachContext(this);
        unsubmittedMoves.Clear(this);
        imageWrites.Clear(this);
        // Bound objects are released before the namespaces that name them are destroyed, and
        // before the context leaves the group that owns the shared ones.
        ReleaseBindings();
        if (genericAttributes) genericAttributes->Destroy();
        for (auto names : kPrivateNameSpaces) {
            if (this->*names) (this->*names)->Destroy(this);
        }
        // The buckets hold the last framebuffers, and these hold objects of the share group.
        if (buckets) buckets->ReleaseFramebuffers();
        if (shareGroup && !traits.helper) shareGroup->Leave(this);
        shareGroup = nullptr;
    }
    while (groupMarkers.count) GlPopGroupMarkerEXT();
    // The member is already null while the buckets are being destroyed, so nothing called from
    // there can reach them through the context.
    if (buckets) std::exchange(buckets, nullptr)->Destroy();
    if (bltLib) bltLib->Destroy();
    // The pools go in the reverse of the order in which InitPools made them, the query pool last.
    // Pools that were never made are null.
    for (UlxChunkedMemPool* pool : {chunkedMemPool, namedUniformMemPool, defaultUniformMemPool}) {
        if (pool) pool->Destroy();
    }
    if (activeQueries) activeQueries->memory.Destroy();
    if (queryMemPool) queryMemPool->Destroy();
    UlxFree(cpuWrites.ranges);
    serverWaits.Clear();
    // The destructor is virtual, so the hardware layer's part runs first and still finds the
    // command manager and the general pool.
    delete this;
}

UlxContext::~UlxContext() {
    // Memory that is released from here on is freed once the GPU is done with it, not kept for reuse.
    if (generalMemPool) generalMemPool->Disable();
    if (cmdMgr) cmdMgr->Destroy();
    // The steps after this find null instead of a destroyed manager.
    cmdMgr = nullptr;
    if (generalMemPool) generalMemPool->Destroy();
    if (bucketIdReferencePool) bucketIdReferencePool->Destroy();
    // Deleted after the command manager, whose flushes use them. After an early failure they are
    // null, which delete accepts.
    delete tiledRegion;
    delete activeQueries;
    delete backBuffers;
}
