#pragma once

#include <atomic>

#include "include/gles.h"
#include "ulx/context/ulxapistate.h"
#include "ulx/context/ulxcontextflags.h"
#include "ulx/context/ulxhwoperations.h"
#include "ulx/context/ulxsharedchanges.h"
#include "ulx/device/ulxsettingvalues.h"
#include "ulx/draw/ulxdraw.h"
#include "ulx/program/ulxblobcache.h"
#include "ulx/program/ulxshaderstages.h"
#include "ulx/resource/ulxunsubmittedmoves.h"
#include "ulx/stream/ulxserverwaits.h"
#include "ulx/tiling/ulxrendermodes.h"
#include "ulx/transfer/ulxupdaterules.h"
#include "ulx/util/ulxbinlog.h"
#include "ulx/util/ulxkhrdebug.h"

class EglSurface;
class UlxActiveQueries;
class UlxBackBuffers;
class UlxBltLib;
class UlxBuckets;
class UlxChunkedMemPool;
class UlxCmdMgr;
class UlxContext;
class UlxDevice;
class UlxGenericAttributes;
class UlxGpuScope;
class UlxMemPool;
class UlxMemPoolBucketIdReference;
class UlxMemPoolGeneral;
class UlxNamespace;
class UlxShareGroup;
class UlxThreadManager;
class UlxTiledRegion;
struct pvn_syncobj;
struct UlxGpuScopeCreateData;
struct UlxSettings;
struct gl2_buffer_object_data_t;
struct gl2_renderbuffer_object_data_t;
struct gl2_texture_object_data_t;

enum class UlxSurfaceSide : u32 { Draw, Read };

struct UlxGlVersion {
    u32 major = 0;
    u32 minor = 0;
};

struct UlxContextCreateData {
    UlxDevice* device = nullptr;
    UlxContext* shareContext = nullptr;
    u32 index = 0;  // its slot in the share list of the EGL back end
    UlxGlVersion version;
    UlxGlVersion requestedVersion;
    bool robustAccess = false;
    bool loseContextOnReset = false;
    bool debug = false;
    bool noError = false;
    bool internal = false;       // the EGL back end's own context, which renders nothing
    bool helper = false;         // see UlxHelperContext
    u32 kernelContextFlags = 0;  // see UlxKernelContextFlags
};

// Fields of the kernel context flags that matter to the driver itself.
namespace UlxKernelContextFlags {
constexpr u32 kPowerConstraints = 1u << 11;  // the application may ask for a power level
constexpr u32 kPriorityShift = 12;
constexpr u32 kPriorityMask = 0xF;
constexpr u32 kPriorityHigh = 4;
constexpr u32 kPriorityMedium = 8;
constexpr u32 kPriorityLow = 12;
constexpr u32 kProtected = 1u << 17;
constexpr u32 kPreemptRingBuffer = 1u << 25;
constexpr u32 kPreemptFineGrain = 1u << 26;
constexpr u32 kInvalidateOnFault = 1u << 28;
}  // namespace UlxKernelContextFlags

// The preemption style in which the driver tells the GPU where it may give way, and how to come back.
constexpr u32 kUlxPreemptionWithCheckpoints = u32(UlxPreemptionStyle::FineGrain);

// What a context is for its whole life.
struct UlxContextTraits {
    u32 index = 0;
    UlxGlVersion version;
    UlxGlVersion requestedVersion;
    bool internal = false;
    bool helper = false;
    bool robustAccess = false;
    bool loseContextOnReset = false;
    bool protectedContent = false;
    u32 preemptionStyle = 0;
};

// GPU memory ranges that the CPU has written and the GPU's caches may still hold in their old state.
struct UlxCacheInvalidateState {
    struct Range {
        u64 address;
        u64 size;
    };
    Range* ranges = nullptr;
    u32 count = 0;
    u32 capacity = 0;
    bool all = false;           // more ranges than there is room for, or those of another context
    UlxSharedChanges ofOthers;  // who has written may have nothing to submit

    bool IsEmpty() const { return count == 0 && !all; }
    void InvalidateAll() { all = true; }
    void Clear() {
        count = 0;
        all = false;
    }
};

// How recorded work is cut into submissions.
struct UlxSubmitState {
    u32 binsPerSubmit = 0;
    bool separateBinningPass = false;
    bool setByApplication = false;
    u32 timestampGranularity = 0;  // timestamp ids that one flush may use up
    u32 mostViewPasses = 0;        // the most multiview passes seen so far
    u32 frame = 0;
    u32 flushInFrame = 0;
    u32 framebufferDumps = 0;  // numbers their files
};

// One OpenGL ES context: API state, bindings, the pending error and everything the context owns. The
// hardware layer's context derives from it. Only the thread to which a context is current uses it, the
// pending error excepted.
class UlxContext : public UlxHwOperations {
public:
    static UlxStatus Create(const UlxContextCreateData& data, UlxContext** context);
    // For a context fresh from the hardware factory. After a failure only Destroy may follow.
    UlxStatus Init(const UlxContextCreateData& data);
    void Destroy();

    // Without `monitors` the mode is that of the settings, and it is no failure when there is none, or a
    // scope already. With them, a second scope is InvalidOperation.
    UlxStatus CreateGpuScope(UlxGpuScopeCreateData data);
    void DestroyGpuScope();  // if there is one

    // Records `status` as the pending GL error unless one is pending, reports the message to the
    // debug outputs (see also ULX_REFUSE_IF).
    void SetErrorWithMessage(UlxStatus status, u32 debugGroup, UlxKhrDebugType type, const char* format, ...)
        __attribute__((format(printf, 5, 6)));
    // Tells the debug outputs of a call that has no effect, though it is no GL error.
    void ReportIgnoredCall(const char* format, ...) __attribute__((format(printf, 2, 3)));
    // Statuses that aren't GL errors are only reported to the debug outputs.
    void SetError(UlxStatus status);
    static bool IsGlError(UlxStatus status);
    // The GL error to report; there is none afterwards.
    GLenum GetError();
    // The GPU gave the context up. The calling thread goes on without a context.
    void SetContextLost();
    UlxStatus GetGraphicsResetStatus(GLenum* resetStatus) const;

    // The steps of UlxCmdMgr::Flush, in their order.
    void PostSubmit(UlxFlushReason reason);
    void NotifyFlushComplete(UlxFlushReason reason);
    // At the end of a frame: the settings may ask for other submissions from a given frame on.
    void UpdateNumBinsPerSubmit();
    void UpdateTimestampGranularity(u32 binsPerSubmit, u32 viewPasses);
    // The CPU wrote GPU memory; the next commands that read it see the new contents.
    void QueuePartialCacheInvalidate(u64 gpuAddress, u64 size);
    // Gives unused GPU memory back; aggressive: also what is likely to be used again soon.
    void RunMempoolGarbageCollection(bool aggressive);

    // A kernel sync that is signalled once the GPU has passed everything recorded so far; submits that.
    UlxStatus CreateSyncObj(pvn_syncobj** sync);
    // Whether a sync that comes next has to wait for a flush.
    bool HasUnsubmittedWork() const;
    static UlxStatus PvnStatusToUlxStatus(int result);

    // The handler of each GL command.
#define GL_COMMAND(result, name, entrySlot, parameters, arguments) result Gl##name parameters;
#define GL_COMMAND_SHARED(result, name, entrySlot, handler, parameters, arguments)
#include "ulx/glcommands.def"

    // Share an object's memory with OpenCL: see clglinterop.h.
    int GlCreateFromBufferTVN(GLuint name, gl2_buffer_object_data_t* data);
    int GlCreateFromTextureTVN(GLuint name, GLenum target, gl2_texture_object_data_t* data);
    int GlCreateFromRenderbufferTVN(GLuint name, gl2_renderbuffer_object_data_t* data);
    void GlDeleteBufferRefTVN(GLuint name);
    void GlDeleteTextureRefTVN(GLuint name);
    void GlDeleteRenderbufferRefTVN(GLuint name);

    UlxDevice* device = nullptr;
    const UlxSettings* settings = nullptr;
    UlxCmdMgr* cmdMgr = nullptr;
    UlxBltLib* bltLib = nullptr;
    u32 id = 0;  // tells the context from an earlier one at the same address
    UlxContextTraits traits;

    UlxApiState api;
    std::atomic<UlxStatus> pendingError = UlxStatus::Ok;  // other threads report the loss of the context
    u32 refusedCalls = 0;  // also those whose error a pending one has hidden; for capture
    UlxKhrDebug khrDebug;
    UlxList<char*> groupMarkers;  // of glPushGroupMarkerEXT, the oldest first
    UlxBinLog binLog;
    UlxGpuScope* gpuScope = nullptr;  // null unless the context is being profiled

    UlxShareGroup* shareGroup = nullptr;
    UlxSharedChanges sharedChanges;
    UlxContext* helper = nullptr;  // owned; see UlxHelperContext
    // Owned; copies what this one writes to images after they have moved, see UlxImageWrites. It is its own
    // follower. Guarded by the group's mutex.
    UlxContext* follower = nullptr;
    UlxNamespace* framebuffers = nullptr;
    UlxNamespace* perfMonitors = nullptr;
    UlxNamespace* queries = nullptr;
    UlxNamespace* transformFeedbacks = nullptr;
    UlxNamespace* vertexArrays = nullptr;

    bool lost = false;         // the GPU has given it up
    u32 drawSkipMask = 0;      // UlxDrawSkip
    u32 dispatchSkipMask = 0;  // UlxDispatchSkip
    UlxSubmitState submit;
    UlxTransfer::UpdateBudget updateBudget;
    UlxServerWaits serverWaits{this};
    UlxRenderModes renderModes;
    UlxBuckets* buckets = nullptr;
    UlxTiledRegion* tiledRegion = nullptr;
    UlxCacheInvalidateState cpuWrites;
    UlxUnsubmittedMoves unsubmittedMoves;
    UlxImageWrites imageWrites;

    UlxBlobCache blobCache;
    u32 constantStorageSizes[kUlxShaderStageCount] = {};  // that the hardware has for each UlxShaderStage
    u32 specializedLinks = 0;

    UlxTextureObject* defaultTextures[kUlxTextureTypes] = {};  // name 0 of each UlxDimensionType
    UlxTextureObject* invalidTexture = nullptr;                // sampled in place of incomplete ones
    i32 mipmapVotes = 0;  // textures with several levels less those with one
    bool dumpingResource = false;

    UlxGenericAttributes* genericAttributes = nullptr;
    UlxDrawState draws;
    UlxIndexData indexData;  // of the current draw

    EglSurface* drawSurface = nullptr;
    EglSurface* readSurface = nullptr;
    UlxBackBuffers* backBuffers = nullptr;
    UlxActiveQueries* activeQueries = nullptr;
    UlxThreadManager* threadManager = nullptr;  // without work: CPU copies have BltWorkerPool

    UlxMemPoolGeneral* generalMemPool = nullptr;
    UlxMemPoolBucketIdReference* bucketIdReferencePool = nullptr;
    UlxMemPool* queryMemPool = nullptr;
    UlxChunkedMemPool* defaultUniformMemPool = nullptr;
    UlxChunkedMemPool* namedUniformMemPool = nullptr;
    UlxChunkedMemPool* chunkedMemPool = nullptr;   // draw-state groups and other per-draw data
    UlxChunkedMemPool* chunkedMemPools = nullptr;  // all of them, linked by the pools themselves

protected:
    UlxContext() = default;
    ~UlxContext() override;

private:
    // The steps of Init, in their order.
    void InitTraits(const UlxContextCreateData& data);
    UlxStatus InitShareGroup(const UlxContextCreateData& data);
    UlxStatus InitNames();
    UlxStatus InitCommands(const UlxContextCreateData& data);
    UlxStatus InitPools();
    UlxStatus InitDefaultObjects();
    UlxStatus InitApiState(const UlxContextCreateData& data);
    void OpenBinLog();
    UlxStatus SetupDefaultApiState();
    void ReleaseBindings();

    bool initialized = false;
};
