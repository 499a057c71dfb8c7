#pragma once

#include <cstdio>
#include <span>

#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxenums.h"
#include "ulx/util/ulxrect.h"

// A binary file of a context's rendering events, for analysis afterwards. The file explains itself: before
// the first record of a kind stands its definition, so that a reader needs to know nothing of the driver.
//
// A context holds one log. Each record belongs to a group, and writing one does nothing unless the log is
// open and the group is on:
//
//     context->binLog.Flush(reason);
//     context->binLog.DriverFlow("Returned to Fbo, continuing with BucketId: %d", id);

// Groups of records (UlxDbgInfo::binLogGroups).
enum UlxBinLogGroups : u32 {
    kUlxBinLogBuckets = 1u << 1,
    kUlxBinLogBinning = 1u << 2,  // bin groups, size of GMEM
    kUlxBinLogAttachments = 1u << 3,
    kUlxBinLogDriverFlow = 1u << 4,
    kUlxBinLogFrames = 1u << 5,  // flushes, swaps, ends of frames
    kUlxBinLogClears = 1u << 6,
    kUlxBinLogCopies = 1u << 7,
    kUlxBinLogUpdates = 1u << 8,  // of resources by the CPU, and reads
    kUlxBinLogResolves = 1u << 9,
    kUlxBinLogKhrDebug = 1u << 10,
    kUlxBinLogDraws = 1u << 11,  // and dispatches
};

// What the log says of objects that it knows nothing else about.
struct UlxBinLogResource {
    const void* address;
    UlxMemType type;
};
struct UlxBinLogFramebuffer {
    const void* address;
    u32 name;
};
struct UlxBinLogRegion {
    UlxBinLogResource resource;
    u32 subResource;
    UlxRect rect;
    u32 origin;
};
struct UlxBinLogSurface {
    const char* type;  // "color", "depth" or "stencil"
    const void* memory;
    u32 pixelFormat, pitch, bytesPerPixel;
};
struct UlxBinLogBin {
    u32 groupId, x, y;
    UlxRect scissor;
    bool load, store;
};

// A bucket that is about to be rendered.
struct UlxBinLogBucket {
    u32 id, multiviewPass;
    UlxRenderMode renderMode;
    UlxFlushModeReason renderModeReason;
    u32 binGroupCount;
    u32 width, height, binWidth, binHeight, binsX, binsY;
    UlxBinLogFramebuffer framebuffer;
    const char* label;
    u32 labelLength;
    u32 loadMask, storeMask, activeSurfaces;
    u32 vertices, draws, instances, texturedVertices, textureSampleInstructions, textureSamplesInLoop;
    u32 puntFlags;
    bool usesGeometryShader, usesTransformFeedback, usesCompute, usesTessellation, usesInlineBlit;
    std::span<const UlxBinLogSurface> surfaces;
};

class UlxBinLog {
public:
    UlxBinLog() = default;
    ~UlxBinLog() { Close(); }
    UlxBinLog(const UlxBinLog&) = delete;
    UlxBinLog& operator=(const UlxBinLog&) = delete;

    // Opens the file of `context`, whose address tells the logs of a process apart. A bucket's record is put
    // together in up to 16 buffers of `stagingSize` bytes.
    UlxStatus Open(const void* context, u32 stagingSize);
    void Close();
    bool IsOn(u32 groups) const { return file && (g_ulxDbgInfo.binLogGroups & groups); }

    void SubmitConfig(u32 timestampGranularity, u32 binsPerSubmit, bool separateBinningPass);
    void KHRPrint(UlxKhrDebugSource source, UlxKhrDebugType type, u32 severity, const char* text);
    void DriverFlow(const char* format, ...) __attribute__((format(printf, 2, 3)));
    void Flush(UlxFlushReason reason);
    void Swap(u32 frame);
    void EndFrame(u32 frame);

    void Clear(const char* bufferType, const UlxBinLogRegion& region, bool usesGpu, bool isInline,
               BltLibEngine engine);
    void Copy(const UlxBinLogRegion& source, const UlxBinLogRegion& destination, bool usesGpu, bool isInline);
    // Always of whole surfaces; the rectangles aren't written.
    void MsaaResolve(const UlxBinLogRegion& source, const UlxBinLogRegion& destination, u32 format, u32 type);
    void MsaaUnresolve(const UlxBinLogRegion& source, const UlxBinLogRegion& destination);
    void UpdateSubresource(const char* method, const UlxBinLogResource& resource, u32 subResource);
    void ReadResource(const UlxBinLogResource& resource, u32 subResource);

    void DrawArrays(u32 mode, u32 first, u32 count, u32 instances);
    void DrawArraysIndirect(u32 mode, const void* indirect, u32 count, u32 instances);
    void DrawElements(u32 mode, u32 count, u32 type, const void* indices, u32 instances);
    void DrawElementsIndirect(u32 mode, u32 count, u32 type, const void* indirect, u32 instances);
    void Dispatch(u32 x, u32 y, u32 z);
    void DispatchIndirect(u64 offset, u32 x, u32 y, u32 z);

    void GmemSize(u32 bytes);
    void FormBinGroup(u32 id, u32 binsX, u32 binsY, u32 offsetX, u32 offsetY);

    // The record of an attachment, or of a binning configuration, is written by ...Finalize, with all details
    // that have come since the last one. The type texts aren't copied.
    void FboAttachDetails(const char* type, u32 index, const UlxBinLogFramebuffer& framebuffer,
                          const void* resource);
    void FboAttachFinalize(const char* apiCall);
    void BinningConfigResource(const char* type, u32 index, const void* resource, u32 subResource, u32 slice);
    void BinningConfigFinalize(const UlxBinLogFramebuffer& framebuffer, u32 width, u32 height, u32 samples);

    void BucketStart(u32 id, const UlxBinLogFramebuffer& framebuffer);
    void BucketRendering(u32 id, bool clear, u32 draws, u32 dispatches, bool copy);
    void BucketEnd(u32 id, const UlxBinLogFramebuffer& framebuffer, UlxBucketEndReason reason);

    // One record: the bucket, and each bin.
    void BucketProcessingStart(const UlxBinLogBucket& bucket);
    void BucketBinInfoFinalize(const UlxBinLogBin& bin);
    // Ends an element of the staged record.
    void BucketBinGroupFinalize();
    void BucketFinalize();

private:
    enum class Kind : u8;
    enum class Sink { File, Staging };
    static constexpr u32 kTypeCount = 39;  // record kinds and enumerations
    static constexpr u32 kMaxGathered = 11;
    static constexpr u32 kStagingBuffers = 16;

    struct Attachment {
        const char* type;
        u32 index;
        UlxBinLogFramebuffer framebuffer;
        const void* resource;
    };
    struct BinningResource {
        const char* type;
        u32 index;
        const void* resource;
        u32 subResource, slice;
    };

    u8 Define(Kind kind);
    template <Kind kind, class... Values>
    void Begin(Sink sink, Values... values);
    void End(Sink sink);
    template <Kind kind, class... Values>
    void Write(Values... values);
    void Append(Sink sink, const void* bytes, u32 size);
    void BucketMemcpy(const u8* bytes, u32 size);
    void ResetStaging();
    bool IsStaging() const { return stagingUsed != 0 || stagingOverflowed; }

    FILE* file = nullptr;
    u8 marker = 0;  // of a record definition; the next two mark an enumeration's and the end of a record
    u8 nextTypeId = 0;
    u8 typeIds[kTypeCount] = {};  // 0: not defined yet

    u32 attachmentCount = 0;
    Attachment attachments[kMaxGathered];
    u32 binningResourceCount = 0;
    BinningResource binningResources[kMaxGathered];

    u8* stagingBuffers[kStagingBuffers] = {};
    u32 stagingSize = 0;
    u32 stagingBuffer = 0;  // the one being filled
    u32 stagingUsed = 0;    // of it
    bool stagingOverflowed = false;
};
