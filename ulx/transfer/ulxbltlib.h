#pragma once

#include "blt/bltlib.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/transfer/ulxbltorder.h"
#include "ulx/transfer/ulxbltrequests.h"

class UlxBltStream;
class UlxContext;

// A context's side of the blit library. It describes resources and bins as BltSurfaces, decides between the
// GPU's engines and the CPU, finds the stream for the commands, and tells the context what they disturbed.
//
//     UlxBltStatus status = context->bltLib->CopyBlt({
//         .src = {.resource = staging, .box = {0, 0, 0, 64, 64, 1}},
//         .dst = {.resource = texture, .subResource = slot, .box = {16, 16, 0, 80, 80, 1}},
//     });
//
// The engine. Which engines can do a blit is known to the blit device alone (blt/pelk/). It lists them from
// the best to the worst, and the first is taken unless a setting prefers another of them. If there is none,
// the CPU does the work where it can.
//
// The place among the recorded commands. A blit that can run in front of all buckets is asynchronous, in a
// stream of its own, and the render pass that is being recorded goes on. Where it would change there what a
// bucket reads, or miss what one writes, it ends that pass and gets a bucket of its own behind the others.
//
// Used on the thread of its context.
class UlxBltLib final : public BltLib {
public:
    static UlxStatus Create(UlxContext* context, UlxBltLib** bltLib);
    void Destroy() { delete this; }

    // --- Fills (ulxbltlib_fill.cpp)

    // Fills one layer. Either part may be null. With `clearOnStore` a fill in GMEM covers whole bins if the
    // resolve engine can do it.
    UlxBltFillResult Fill(const UlxBltFill& fill, const UlxBltColorFill* color, const UlxBltDepthFill* depth,
                          bool clearOnStore = false);
    // Whether the colour has the same bits as a depth of 0, which the GPU clears faster.
    bool CanUseColorViaDepth(const UlxBltColorFill& color) const;

    // The device's records for a part in an image of that format, without surfaces and rectangles.
    static BltExecColorFill DescribeColorFill(const UlxBltColorFill& color, _ZEBPIXELFORMAT format);
    BltExecDepthFill DescribeDepthFill(const UlxBltDepthFill& depth, _ZEBPIXELFORMAT format) const;

    // For the pictures that show bins and damage. The rectangle of `fill` doesn't matter.
    void DebugDrawLine(UlxPoint from, UlxPoint to, i32 width, const UlxBltFill& fill,
                       const UlxBltColorFill& color);
    void DebugDrawOutline(const UlxRect& rect, i32 width, const UlxBltFill& fill,
                          const UlxBltColorFill& color);

    // --- Copies (ulxbltlib_copy.cpp, ulxbltlib_cpu.cpp)

    UlxBltStatus CopyBlt(const UlxBltCopy& copy);
    // On the CPU. The sub-resource has memory, which isn't compressed. An upload doesn't wait for the GPU.
    UlxBltStatus CopyHostPtrBlt(const UlxBltCopyHostPtr& copy);
    UlxBltStatus ReadHostPtrBlt(const UlxBltReadHostPtr& read);

    // A format that stands for the bytes of `multiplier` elements in a raw copy.
    static _ZEBPIXELFORMAT GetCopyPixFormat(_ZEBPIXELFORMAT format, u32 multiplier);
    // The unsigned integer format of the same size.
    static _ZEBPIXELFORMAT GetClearUavUintPixFormat(_ZEBPIXELFORMAT format);

    // --- Multisampling, on the GPU only (ulxbltlib_msaa.cpp)

    UlxBltStatus MsaaResolve(const UlxBltMsaaResolve& request);
    UlxBltStatus MsaaUnresolve(const UlxBltMsaaUnresolve& request);

    // --- Compression flags and LRZ buffers, on the GPU only (ulxbltlib_metadata.cpp)

    UlxBltStatus FillFlagBuffer(const UlxBltFillFlag& request);
    UlxBltStatus ClearMetaSurface(const UlxBltClearMetaSurface& request);
    // Behind all buckets that are recorded by the time of the next flush.
    UlxBltStatus Decompress(const UlxBltDecompress& request);

    // --- Bins (ulxbltlib_bin.cpp). `surface` is an index into the layout.

    // They write into the streams of the bucket's framebuffer.
    UlxStatus LoadBin(const UlxBltBinRequest& request);
    UlxStatus StoreBin(const UlxBltBinRequest& request);
    BltLibEngine GetLoadEngine(const UlxRenderingLayout* layout, u32 surface, u32 viewIndex);
    BltLibEngine GetStoreEngine(const UlxRenderingLayout* layout, u32 surface, u32 viewIndex,
                                UlxHwBltEngine preferred);

    // The image of a surface in GMEM, as large as a bin.
    static BltSurface SetupGmemSurface(const UlxRenderingLayout& layout, u32 surface, u32 viewIndex);
    // Gives a depth fill those of what it clears. Returns false when the layout lacks one.
    static bool SetupGmemDepthSurfaces(const UlxRenderingLayout& layout, u32 viewIndex,
                                       BltExecDepthFill* fill);

    // --- What all blits share (ulxbltlib.cpp)

    // The device's static state, in a record of its own.
    void InsertBltStaticState(UlxCmdBufType type);

    // Describes a sub-resource, as an image of `format`, and turns `rect`, unless it is null, into a
    // rectangle of that surface. Without such a sub-resource both stay as they are.
    void SetupBltSurface(BltSurface* surface, const UlxResource* resource, const UlxBltSurfaceChoice& choice,
                         const UlxFormat& format, UlxRect* rect = nullptr) const;
    // The second plane of a planar depth surface as a surface of bytes.
    static BltSurface SetupSeperateStencilSurface(const BltSurface& depthStencil);

    // Only applies a setting: `preferred` if it is among the engines, else the first of them. Their order is
    // the device's, see PelkBltDevice::ListEngines. `engines` isn't empty.
    static BltLibEngine ChooseBltEngine(std::span<const BltLibEngine> engines, UlxHwBltEngine preferred);
    static bool EngineSupported(std::span<const BltLibEngine> engines, BltLibEngine engine);

    // Whether a blit may run in front of all buckets: none of them uses the memory that it writes, or writes
    // what it reads. Either memory may be null, and has no say then.
    bool CanUseAsyncBlt(const UlxGfxMem* dst, const UlxGfxMem* src) const;
    // Whether commands that aren't submitted yet use either memory.
    bool BltRequiresFlush(const UlxGfxMem* first, const UlxGfxMem* second) const;
    // Lets the next blit of a stream, asynchronous or in a bucket of its own, wait for earlier ones if it has
    // to.
    void OrderBlt(UlxCmdBufType type, const UlxBltOrder::Image& source, const UlxBltOrder::Target& first,
                  const UlxBltOrder::Target& second = {});
    // Tells the context that the commands of a blit are written.
    void PostBlt(UlxBltType type, UlxRenderBucket* bucket = nullptr);
    // Calls PostBlt, ends the commands' record, and closes the bucket that the blit has of its own.
    void FinishBlt(UlxBltType type, UlxBltStream* stream, UlxRenderBucket* bucket = nullptr);

private:
    explicit UlxBltLib(UlxContext* context) : context(context) {}
    ~UlxBltLib() override;
    UlxStatus UlxInit();

    UlxBltStatus SubdivideBlt(const UlxBltCopy& copy, u32 levels);
    UlxBltStatus CopyBltSw(const UlxBltCopy& copy);
    BltStatus DecompressLayer(const UlxBltDecompress& request, u32 layer, UlxBltStream* stream);

    UlxContext* const context;
    UlxBltOrder& OrderOf(UlxCmdBufType type);
    UlxBltOrder::Place PlaceOfNext(UlxCmdBufType type) const;

    UlxGfxMem* shaderGfxMem = nullptr;  // on the GPUs that need it; stays mapped
    UlxBltOrder asyncOrder;
    UlxBltOrder bucketedOrder;
};
