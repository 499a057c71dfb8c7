#pragma once

#include "blt/bltdevice.h"
#include "ulx/memory/ulxgfxmem.h"
#include "ulx/stream/ulxcmdbuf.h"
#include "ulx/transfer/ulxbltrequests.h"

// What the parts of UlxBltLib have in common.

// Bits of the setting preferSwBltFlags: what the CPU does although the GPU could.
namespace UlxPreferSwBlt {
constexpr u32 kColorFill = 1u << 0;
constexpr u32 kDepthFill = 1u << 1;
constexpr u32 kCopy = 1u << 2;
}  // namespace UlxPreferSwBlt

// How blits use memory in front of all buckets, and in one.
constexpr UlxAccessType kUlxAsyncBltRead = UlxAccessType::Read | UlxAccessType::Unbucketed;
constexpr UlxAccessType kUlxAsyncBltWrite =
    UlxAccessType::Write | UlxAccessType::Unbucketed | UlxAccessType::ByAsyncBlit;
constexpr UlxAccessType kUlxBucketedBltWrite = UlxAccessType::Write | UlxAccessType::ByInlineBlit;

constexpr UlxBltStatus UlxGpuBltStatus(BltStatus status) {
    return status == BltStatus::Ok ? UlxBltStatus::DoneOnGpu : UlxBltStatus::NotDone;
}
constexpr UlxBltStatus UlxCpuBltStatus(BltStatus status) {
    return status == BltStatus::Ok ? UlxBltStatus::DoneOnCpu : UlxBltStatus::NotDone;
}

// The answer of an engine query.
struct UlxBltEngineList {
    BltLibEngine engines[kBltEngineCount] = {};
    u32 count = 0;

    // `preferred` is the value of a setting. The list isn't empty.
    BltLibEngine Choose(u32 preferred) const;
    bool Has(BltLibEngine engine) const;
};

// Lets the blit device write into one command stream. A flush may come with any Write. The open record keeps
// it from submitting the memory that the blit uses ahead of the commands:
//
//     const UlxOpenRecord record(context->cmdMgr);
//     UlxBltStream stream(context, UlxCmdBufType::Blit);
//     BLT_TRY(stream.Write(copy));
//     stream.Confirm();
class UlxBltStream {
public:
    // `owned`: the stream of a bucket or a framebuffer; null: the context's of that type.
    UlxBltStream(UlxContext* context, UlxCmdBufType type, UlxCmdBuf* owned = nullptr);

    // Reserves the room that the record needs, and has it written. After a failure the room holds a packet
    // that the GPU skips.
    template <class Record>
    BltStatus Write(Record record) {
        BltCmdBufDesc space;
        BLT_TRY(Reserve(device->SizeOf(record), &space));
        record.cmdBuf = &space;
        const BltStatus status = device->Write(record);
        SkipRest(space);
        return status;
    }
    // `inGmem`: the blits work on a bin, where the cache of the render targets has to stay where it is.
    BltStatus WriteStaticSetup(bool inGmem);
    // WriteStaticSetup, if the engine needs it.
    BltStatus WriteStaticSetupFor(BltLibEngine engine, bool inGmem);

    // Ends the record.
    void Confirm();

    UlxCmdBufType Type() const { return type; }

private:
    BltStatus Reserve(u32 words, BltCmdBufDesc* space);
    void SkipRest(const BltCmdBufDesc& space);

    UlxContext* const context;
    BltDevice* const device;
    const UlxCmdBufType type;
    UlxCmdBuf* const owned;
};

// The application's queries don't count while it lives. Not for a blit with a bucket of its own: they have
// ended with the access before it.
class UlxQueryPause {
public:
    UlxQueryPause(UlxContext* context, bool wanted);
    ~UlxQueryPause();
    UlxQueryPause(const UlxQueryPause&) = delete;
    UlxQueryPause& operator=(const UlxQueryPause&) = delete;

private:
    UlxContext* const context;  // null: they go on
};

// How commands, or the CPU, write an image beside the draws of a bucket.
enum class UlxImageWriter {
    Copy,
    CopyUnderRendering,  // see UlxBltCopy; framebuffers know the image as well as before
    Resolve,             // between an image and its own samples; framebuffers know it as well as before
    Clear,               // what the hardware layer has to know, such as the value, it gets by HwNotifyClear
    ClearInBucket,       // as Clear; framebuffers know of it by the bucket
};
constexpr UlxImageWriter UlxWriterOf(const UlxBltCopy& copy) {
    return copy.underRendering ? UlxImageWriter::CopyUnderRendering : UlxImageWriter::Copy;
}

// The memory of a sub-resource, mapped for as long as the object lives. Before that the image has to be
// decompressed, and the GPU done with it (UlxResource::PrepareCpuAccess): the CPU would take compressed bytes
// for pixels, and the mapping would wait under the share group's mutex.
class UlxMappedImage {
public:
    // All of the memory: another image in it may share the mapping.
    UlxMappedImage(UlxContext* context, UlxResource* resource, u32 slot, UlxAccessType access,
                   UlxImageWriter writer = UlxImageWriter::Copy);
    ~UlxMappedImage();
    UlxMappedImage(const UlxMappedImage&) = delete;
    UlxMappedImage& operator=(const UlxMappedImage&) = delete;

    bool IsMapped() const { return base != nullptr; }
    // Gives a surface that SetupBltSurface has made of an image in this memory its CPU addresses.
    void Attach(BltSurface* surface) const;

private:
    UlxContext* const context;
    UlxGfxMem* const memory;
    u8* base = nullptr;
};

// To be called for each write by commands. Tells everybody who keeps something by the image's contents or its
// place: the context, from under which others may move it; framebuffers, which would else not load what was
// written; the hardware layer. The end lies outside. An empty part is all of it.
void UlxNoteImageWrite(UlxContext* context, UlxResource* resource, u32 slot, u32 firstLayer, u32 endLayer,
                       UlxImageWriter writer, const UlxRect& part = {});

void UlxLogBltAddresses(const UlxContext* context, const BltSurface& src, const BltSurface& dst);
