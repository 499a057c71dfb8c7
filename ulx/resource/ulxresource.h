#pragma once

#include <algorithm>
#include <atomic>
#include <span>
#include <utility>

#include "ulx/memory/ulxgfxmem.h"
#include "ulx/resource/ulxbufferhabits.h"
#include "ulx/resource/ulxcompanion.h"
#include "ulx/resource/ulxpendingcopies.h"
#include "ulx/resource/ulxsubresource.h"
#include "ulx/util/ulxfunctionref.h"
#include "ulx/util/ulxref.h"

struct BltSurface;
struct surface_metadata;
struct UlxSettings;
struct UlxBox;
struct UlxClearValues;
class UlxCmdMgr;
struct UlxImageCopies;
class UlxResource;
class UlxUnsubmittedMoves;
struct UlxSurfaceAccessDesc;

// UlxResource::flags: what its owner wants.
namespace UlxResourceFlag {
constexpr u32 kAdoptsStorage = 1u << 0;   // others have its memory too: it never moves, and allocates none
constexpr u32 kRenamable = 1u << 1;       // an update may give it fresh memory instead of waiting for the GPU
constexpr u32 kTiled = 1u << 2;           // where the GPU can
constexpr u32 kProtected = 1u << 3;       // the CPU can't read the memory
constexpr u32 kAllLevels = 1u << 4;       // get memory with the first use by the GPU
constexpr u32 kAllLevelsIfSet = 1u << 5;  // as kAllLevels, if the setting allocFullMipChainOnFirstUse is on
constexpr u32 kStaysMapped = 1u << 6;     // perhaps while the GPU works, so that its memory can't be replaced
constexpr u32 kLentToCl = 1u << 7;        // kAdoptsStorage goes when OpenCL gives the memory back
constexpr u32 kHasOwnImages = 1u << 8;    // kAdoptsStorage is for some images; see UlxResource::ShareImage
constexpr u32 kAdoptsSome = kAdoptsStorage | kHasOwnImages;
}  // namespace UlxResourceFlag

// UlxResource::state: what happened to it.
namespace UlxResourceState {
// A buffer was renamed for an update of a part, and the GPU is still to copy the rest. An unsynchronized
// mapping waits for that, or the copy would overwrite what the CPU writes ahead of it.
constexpr u32 kRestCopied = 1u << 0;
// Depth or stencil that has only been in GMEM so far. It gets memory when a flush first has to store it.
// Until then no reference on memory tells that recorded commands use the image.
constexpr u32 kMemoryDeferred = 1u << 1;
// Images have had memory before. From then on only the levels that are asked for get some: see kAllLevels.
constexpr u32 kRangePrepared = 1u << 2;
}  // namespace UlxResourceState

struct UlxResourceCreateData {
    UlxContext* context = nullptr;
    UlxDimensionType kind = UlxDimensionType::None;  // None for buffers
    u32 levelCount = 0;                              // 0: as many as the largest image can have
    u32 flags = 0;                                   // UlxResourceFlag
    UlxCpuCacheType cacheMode = UlxCpuCacheType::Default;
    UlxMemType memoryType = UlxMemType::Any;
};

struct UlxSubResourceCreateData {
    UlxContext* context = nullptr;
    u32 width = 0;  // bytes of a buffer
    u32 height = 1;
    u32 depth = 1;
    const UlxFormat* format = nullptr;
    void* owner = nullptr;
    u32 level = 0;
    u32 layer = 0;  // a UlxCubemapFace of cube maps
    UlxRotationAngle rotation = UlxRotationAngle::None;
    u32 samples = 0;  // the GPU may take more
    u32 renderToTextureSamples = 0;
    bool fixedSampleLocations = false;
};

// Gives an image that has just been described its contents, or memory from outside. Empty: it gets neither.
using UlxImageFill = UlxFunctionRef<UlxStatus()>;

// A plane of a layer, for the blit library.
struct UlxBltSurfaceChoice {
    u32 slot = 0;
    u32 plane = 0;
    u32 layer = 0;
    bool allPlanes = false;  // `plane` doesn't matter then
    bool bottomUp = false;
    bool linearView = false;  // an sRGB image is taken as it is stored
};

// What a clear has covered.
struct UlxClearedLayers {
    u32 slot = 0;
    u32 firstLayer = 0;
    u32 layerCount = 0;
    bool partial = false;   // not the whole of each layer
    bool inBucket = false;  // its commands lie between draws
};

// What the window side may ask of a sub-resource's compression.
enum class UlxExternalClientHwAttr : u32 {
    Compression = 0,  // 1 or 0; to be set before there is memory
    FlagMapping = 1,  // maps the compression flags: their CPU address
    FlagUnmapping = 2,
    FlagOffset0 = 3,  // of the three planes
    FlagOffset1 = 4,
    FlagOffset2 = 5,
    NoFastClears = 6,
};
struct UlxExternalClientHwAttrValuePair {
    UlxExternalClientHwAttr attribute;
    u32 value;
};

// For as long as it lives, the CPU writes pixels to a resource: see UlxResource::BeginPixelWrite.
class UlxPixelWrite {
public:
    UlxPixelWrite() = default;
    ~UlxPixelWrite() {
        if (writers) --*writers;
    }
    UlxPixelWrite(const UlxPixelWrite&) = delete;
    UlxPixelWrite& operator=(const UlxPixelWrite&) = delete;

    void Begin(std::atomic<u32>* ofResource) {
        writers = ofResource;
        ++*writers;
    }
    bool HasBegun() const { return writers != nullptr; }

private:
    std::atomic<u32>* writers = nullptr;
};

// The GPU storage of a texture, renderbuffer, buffer or surface. It has a slot for each sub-resource: a
// record that says what the image is, and the memory that it lies in. Memory comes with the first use by the
// GPU; levels that are used together are packed into one piece then.
//
//     UlxResource* image = nullptr;
//     status = UlxResource::Create({.context = context, .kind = UlxDimensionType::Tex2D}, &image);
//     ...
//     status = image->CreateSubResource({.context = context, .width = 64, .height = 64, .format = &format});
//     ...
//     status = image->PreparePackedGpuAccess(context, {.endLevel = 1, .endLayer = 1, .single = true});
//     image->UpdateGfxMemReference(context->cmdMgr, 0, UlxAccessType::Read);
//
// Several contexts may read a resource at the same time, and a mere read may pack, detile, decompress or
// resolve it. All of these hold the share group's mutex. So does whoever looks at the layout or the memory of
// a shared image; its size and format can be read without.
class UlxResource {
public:
    // Makes the object through the hardware factory. After a failure `resource` is null.
    static UlxStatus Create(const UlxResourceCreateData& data, UlxResource** resource);
    // For an object fresh from the factory. After a failure only Destroy may follow.
    UlxStatus Init(const UlxResourceCreateData& data);

    // A framebuffer holds what is attached, which another context may replace at any time.
    void Hold() { ++holders; }
    // Lets go of one hold: the creator's, or one by Hold. Only with the last one the object releases what it
    // owns and is deleted.
    virtual void Destroy(UlxContext*);
    u32 HolderCount() const { return holders; }
    virtual ~UlxResource() = default;

    // --- Its images, where they lie, and what they are

    // The slot of an image; null for what is missing there, also when there is no such slot.
    u32 CalcSubResIndex(u32 level, u32 layer) const;
    UlxSubResource* SubResource(u32 slot) const { return slot < slotCount ? subResources[slot] : nullptr; }
    UlxGfxMem* GfxMem(u32 slot) const { return slot < slotCount ? memories[slot] : nullptr; }
    // With a reference, for longer work without the mutex: others may move the image, or define it anew.
    UlxRef<UlxGfxMem> HoldGfxMem(UlxContext* context, u32 slot) const;
    // The slots of a level: six of a cube map, else one.
    u32 LayerCount() const { return kind == UlxDimensionType::CubeMap ? kUlxCubemapFaces : 1; }
    // Faces of a cube map, else layers or slices; 0 for what is missing.
    u32 NumLayers(u32 slot) const;
    // Where an image begins in its memory, and from there one of its layers; 0 for what is missing.
    u64 AllocOffset(u32 slot) const;
    u64 ImageOffset(u32 slot, u32 plane, u32 layer) const;
    // Where a buffer's bytes are in its memory.
    UlxMemRange RangeInMemory(const UlxBox& bytes) const {
        const u32 start = u32(AllocOffset(0));
        return {start + u32(bytes.x0), start + u32(bytes.x1)};
    }
    // Whether the box lies in what the slot holds by now. Another context may have defined that anew since
    // the box was checked. For a holder of the mutex.
    bool Covers(u32 slot, const UlxBox& box) const {
        const UlxSubResource* image = SubResource(slot);
        return image && image->WholeBox().Contains(box);
    }
    // Whether no more than one level is defined.
    bool HasSingleMipLevel() const;
    // Calls function(slot) for the slots of the range, face by face, until it returns false. Returns whether
    // it never did.
    template <class Function>
    bool ForEachSlot(const UlxSubResourceRange& range, const Function& function) const;
    UlxSubResourceRange AllImages() const { return {.endLevel = levelCount, .endLayer = LayerCount()}; }
    UlxSubResourceRange Levels(u32 first, u32 last) const {
        return {
            .firstLevel = first, .endLevel = std::min(last, levelCount - 1) + 1, .endLayer = LayerCount()};
    }
    // The smallest number of samples that the GPU supports and that is no less; 0 when there is none.
    static u32 AdjustSampleCount(UlxContext* context, const UlxFormat& format, u32 samples);

    // Puts the description of a new image into its slot, without memory, and has it filled. After a failure
    // of either the slot holds what it held.
    UlxStatus CreateSubResource(const UlxSubResourceCreateData& data, UlxImageFill fill = {});
    void DestroySubResource(UlxContext* context, u32 slot);
    // For buffers; Failed when that is more than its memory has room for.
    UlxStatus AdjustSubResourceWidth(UlxContext* context, u32 slot, u32 width);
    UlxStatus AdjustSubResourceRotationAngle(u32 slot, UlxRotationAngle angle);
    // For a resource that adopts storage: a copy of the description, then a reference on the memory. A new
    // description lets go of the memory, so it comes first. Null empties the slot. Failed for other
    // resources.
    UlxStatus AcquireSubResource(UlxContext* context, u32 slot, const UlxSubResource* subResource);
    UlxStatus AcquireGfxMem(UlxContext* context, u32 slot, UlxGfxMem* memory);
    // Gives the slot the description and the memory of an image of `source`, which gets memory if it has
    // none.
    UlxStatus AdoptSubResource(UlxContext* context, u32 slot, UlxResource* source, u32 sourceSlot);
    // Makes the resource an alias: only another name of an image of `source`, or of a slice of it.
    UlxStatus BecomeAlias(UlxContext* context, UlxResource* source, u32 sourceSlot, u32 slice = 0);
    // An EGL image shows that image from now on, so that it can't move any more. If it's defined anew, it
    // leaves its memory to the EGL image; the others stay. Only when the GPU needs a mip chain in one piece
    // that has some of both kinds, all of them leave.
    void ShareImage(u32 slot);

    // --- Before the GPU uses them

    // Gives the images memory and completes their contents. These functions take the share group's mutex
    // themselves. A caller who holds it already may lose it in between, so he looks up memory and layout only
    // afterwards: images may have moved.
    UlxStatus PreparePackedGpuAccess(UlxContext* context, const UlxSubResourceRange& range);
    UlxStatus PrepareGpuAccess(UlxContext* context, u32 slot) {
        // A short way for buffers, which are asked at every draw.
        if (slot == 0 && preparedImages[0].load(std::memory_order_acquire) & 1) return UlxStatus::Ok;
        return PrepareImage(context, slot);
    }
    // Before an image is written that other contexts may know. To sample a texture they need its mip chain in
    // one piece. If they had to pack it, the image would move away from under this context's writes; so the
    // writer packs the chain before it writes.
    UlxStatus PrepareWriteAccess(UlxContext* context, u32 slot);
    // Before the storage is lent out: a resource with kAdoptsStorage allocates no more.
    UlxStatus PrepareAllImages(UlxContext* context);
    // Draws and pixel transfers look up where a buffer is, and go on without the share group's mutex. If the
    // buffer moved in between, what they write would be lost. So a context says first that it does so, and a
    // buffer moves only as long as no other context has ever said it, or when it is lent to OpenCL.
    void AnnounceUser(UlxContext* context) {
        if (user.load(std::memory_order_relaxed) != context && !hasSeveralUsers) [[unlikely]]
            AddUser(context);
    }
    bool IsUsedByOthers(const UlxContext* context) const {
        return hasSeveralUsers || (user && user != context);
    }
    // For what the commands that are being recorded use. Without this the memory may be freed, or written by
    // the CPU, before they run.
    void UpdateGfxMemReference(UlxCmdMgr* cmdMgr, u32 slot, UlxAccessType access);
    void UpdatePackedGfxMemReference(UlxCmdMgr* cmdMgr, const UlxSubResourceRange& range,
                                     UlxAccessType access);

    // Whether commands that the context hasn't submitted read or write an image of these levels.
    bool IsGfxMemReadReferenced(UlxContext* context, u32 firstLevel, u32 lastLevel) const;
    bool IsGfxMemWriteReferenced(UlxContext* context, u32 firstLevel, u32 lastLevel) const;
    // Whether a render bucket behind that one accesses the image's memory in this way.
    bool ReferencedAfterBucketId(UlxContext* context, u32 slot, u32 bucketId, UlxAccessType access) const;

    // For GPU work that the first use of an image, or a mere read, has brought about. Other contexts take it
    // for done as soon as the mutex is free.
    static void SubmitIfShared(UlxContext* context);

    // --- Before the CPU uses them

    // Decompresses an image in place, if it is compressed. Other contexts may get the share group's mutex
    // meanwhile, and move images.
    UlxStatus Decompress(UlxContext* context, u32 slot);
    // For a holder of the mutex who is going to map the image: decompresses it, and waits for the GPU. The
    // mapping itself would wait under the mutex, perhaps for ever (see ulxgrouplock.h).
    UlxStatus PrepareCpuAccess(UlxContext* context, u32 slot, UlxAccessType access);
    // The CPU is going to write pixels of that format into the box, without the mutex. Waits for the GPU.
    // Once the write has begun, the image stays as and where it is for as long as `write` lives. It doesn't
    // begin if another context has defined the image anew, and the pixels no longer fit: the new image counts
    // as the later one. Only fresh memory can't be compressed.
    UlxStatus BeginPixelWrite(UlxContext* context, u32 slot, const UlxBox& box, const UlxFormat& format,
                              bool mayBeCompressed, UlxPixelWrite* write);

    // --- Moves to other memory. After a failure the resource is as it was.

    class Move;  // does it for all of them: ulxresourcemove.h

    // Lets the GPU write an image that the CPU has written, which compresses it.
    UlxStatus CompressSubResource(UlxContext* context, u32 slot);
    // Set or clear kTiled and give all images that layout; rendering that is recorded next runs behind the
    // copies. Nothing happens when the flag is so already. Unsupported for adopted storage.
    UlxStatus Tile(UlxContext* context) { return CopySubResourcesForTilingChange(context, true); }
    UlxStatus Detile(UlxContext* context) { return CopySubResourcesForTilingChange(context, false); }
    // All images leave their memory, to which another context is still going to copy them.
    UlxStatus MoveAway(UlxContext* context, const UlxUnsubmittedMoves& unfinished);
    // All images leave memory that the CPU caches.
    UlxStatus RenameSubResourceToWriteCombine(UlxContext* context);
    // RenameSubResourceToWriteCombine in two steps, for a buffer that other contexts still write to: a
    // resource with the memory that it is to have, and later the move, which takes it over.
    UlxStatus LayOutWriteCombinedCopy(UlxContext* context, UlxResource** copy);
    UlxStatus MoveToCopy(UlxContext* context, UlxResource* copy);
    // Takes over copies of a move that haven't run. The images need them before they are next used.
    void NotePendingCopies(UlxContext* context, UlxImageCopies* copies);
    // All images come to lie in memory of another driver: as its description says, or linear and packed where
    // there is none that fits them. InvalidValue, with nothing changed, when the memory is too small.
    UlxStatus AdoptImportedMemory(UlxContext* context, UlxGfxMem* memory, const surface_metadata* metadata);

    // --- The operations of the hardware layer. Those with a body are for GPUs that lack the feature.

    // A zeroed record with room for the hardware layer's part; null when memory is short. HwFreeSubResource
    // releases what that part holds, but not the record.
    virtual UlxSubResource* HwAllocSubResource() const = 0;
    virtual void HwFreeSubResource(UlxContext*, UlxSubResource*) const = 0;
    // Chooses the tile mode of tiled sub-resources.
    virtual UlxStatus HwInit(const UlxResourceCreateData&) = 0;
    // Lays the image out: size, alignment, tile mode, and the planes, of which the extent is known.
    virtual UlxStatus HwInitSubResource(UlxContext*, UlxSubResource*) = 0;
    // The largest size that memory for the image may have.
    virtual u64 HwSurfaceMaxMemSize(UlxContext*, const UlxSubResource*, UlxMemType) const = 0;
    // Lays the levels out behind each other in common memory. Face 0 of a cube map takes the others with it.
    virtual void HwPackMipmapArray(u32 firstLevel, u32 lastLevel, u32 face) = 0;
    virtual u64 HwCalcPackedMipmapArraySize(UlxContext*, u32 firstLevel, u32 lastLevel) const = 0;
    // Whether the GPU can use an image that was laid out elsewhere.
    virtual bool HwValidateSubResource(const UlxSubResource*) const = 0;

    // For GPUs of other generations, whose compression flags have memory of their own. Pelk's lie in front of
    // the pixels.
    virtual void HwPackFlagBufferMipmapArray(UlxContext*, u32 firstLevel, u32 lastLevel, u32 face) {}
    virtual u64 HwCalcPackedFlagBufferMipmapArraySize(u32 firstLevel, u32 lastLevel) const { return 0; }
    virtual UlxGfxMem* HwPackedFlagBufferGfxMem() const { return nullptr; }
    virtual UlxStatus HwAcquireFlagBufferGfxMem(UlxContext*, u32 slot, UlxGfxMem*) {
        return UlxStatus::Failed;
    }
    virtual void HwSetFlagBufferGfxMem(UlxContext*, u32 slot, UlxGfxMem*) {}
    virtual UlxGfxMem* HwGetFlagBufferGfxMem(u32 slot) const { return nullptr; }
    virtual bool HwIsSeparateFlagBuffer(u32 slot) const { return false; }
    virtual u64 HwFlagBufferOffset(u32 slot, u32 plane, u32 layer) const { return 0; }
    virtual u64 HwFlagBufferSize(u32 slot) const { return 0; }
    virtual u32 HwFlagBufferBaseAlignment() const { return 0; }

    // Where in fresh memory of that size the images should begin, in bytes.
    virtual u32 HwCalcAddressOffset(UlxContext*, u64 size, bool isFlagBuffer) { return 0; }
    virtual void HwNotifyClear(UlxContext*, const UlxClearValues&, const UlxClearedLayers&) {}
    // The slot has other memory; idle: no GPU work uses it.
    virtual void HwInitSubResourceGfxMem(UlxContext*, u32 slot, bool idle) {}
    // Only puts the memory into the slot, and takes no reference.
    virtual void HwSetGfxMem(UlxContext*, u32 slot, UlxGfxMem* memory) { memories[slot] = memory; }
    // Adds what is compressed to the description of a surface.
    virtual void HwSetupBltSurface(UlxContext*, const UlxBltSurfaceChoice&, BltSurface*) const {}
    virtual void HwCopySubResource(UlxSubResource* to, const UlxSubResource* from) const { *to = *from; }
    virtual void HwSwapSubResources(UlxSubResource* a, UlxSubResource* b) const { std::swap(*a, *b); }
    // Copies only what LayOutAlone and packing decide.
    virtual void HwCopyLayout(UlxSubResource* to, const UlxSubResource* from) const;
    // A blit has written the image.
    virtual void HwNotifyBlt(UlxContext*, u32 slot) {}
    // Something else than draws and clears writes the image.
    virtual void HwNotifyOverwrite(u32 slot) {}
    // The image will be rendered with that many samples.
    virtual UlxStatus HwNotifyMSAARenderToTexture(UlxContext*, u32 slot, u32 samples) = 0;
    // Whether the memory holds compressed pixels now, and whether it ever may.
    virtual bool HwIsCompressed(UlxContext*, u32 slot) const { return false; }
    virtual bool HwCompressionEnabled(u32 slot) const { return false; }
    virtual void HwSetSubResourceCompressed(UlxContext*, u32 slot, bool compressed) {}
    // Ends with the first value that is refused.
    virtual UlxStatus HwSetAttributeList(UlxContext*, u32 slot,
                                         std::span<const UlxExternalClientHwAttrValuePair>) {
        return UlxStatus::Failed;
    }
    virtual UlxStatus HwSetAttribute(UlxContext*, u32 slot, UlxExternalClientHwAttr, u32 value) {
        return UlxStatus::Failed;
    }
    virtual UlxStatus HwGetAttribute(UlxContext*, u32 slot, UlxExternalClientHwAttr, u64* value) {
        return UlxStatus::Failed;
    }
    virtual void HwDumpAuxiliaryBuffers(UlxContext*, const char* namePrefix, u32 slot) {}
    // Takes the compression and LRZ layout of an imported surface, whose planes have been taken already.
    virtual UlxStatus HwImportSurfaceMetadata(UlxContext*, const surface_metadata*) = 0;

    UlxDimensionType kind = UlxDimensionType::None;
    u32 levelCount = 0;
    std::atomic<u32> flags = 0;  // UlxResourceFlag; storage may be lent out while other contexts draw with it
    std::atomic<u32> state = 0;  // UlxResourceState; contexts add to it while others prepare the resource
    UlxCpuCacheType cacheMode = UlxCpuCacheType::Default;
    UlxMemType memoryType = UlxMemType::Any;
    UlxTileMode tileMode = UlxTileMode::Linear;  // of tiled sub-resources
    // In the slots of a cube map the faces of a level lie together, else the levels of a face.
    bool levelMajor = false;

    u32 slotCount = 0;
    UlxSubResource** subResources = nullptr;  // owned
    UlxGfxMem** memories = nullptr;           // with a reference each
    UlxSubResourceRange packedRange;          // the images that share memory
    // Grows with every change of a slot, so that others notice it.
    std::atomic<u32> changeCount = 1;
    UlxBufferHabits habits;
    // Grows when something else than rendering writes an image. A framebuffer may have been told that nobody
    // needs the contents (glInvalidateFramebuffer); if it finds another count than at its last look, it loads
    // them.
    std::atomic<u32> overwriteCount = 0;
    bool isAlias = false;  // see BecomeAlias
    UlxAliasedImage aliasOf = {};
    UlxCompanion companion{this};  // of a multisampled image
    UlxPendingCopies pendingCopies;
    std::atomic<u32> earlyMoveCount = 0;  // how many of its moves UlxEarlyMoves remembers

protected:
    UlxResource() = default;
    UlxResource(const UlxResource&) = delete;
    UlxResource& operator=(const UlxResource&) = delete;

private:
    u32 MaxLevelCount(const UlxSettings& settings) const;

    UlxStatus InitSubResource(const UlxSubResourceCreateData& data, UlxSubResource* subResource);
    void SetupSubResourcePlanes(UlxContext* context, UlxSubResource* subResource) const;
    void FreeSubResource(UlxContext* context, UlxSubResource* subResource) const;
    // Puts a description into the slot, and returns the old one, whose memory the slot lets go of. Only the
    // contents of the records are exchanged, as other contexts may be looking at the slot's.
    [[nodiscard]] UlxSubResource* AttachSubResource(UlxContext* context, u32 slot,
                                                    UlxSubResource* subResource);
    // As AttachSubResource, and the old record is freed.
    void SetSubResource(UlxContext* context, u32 slot, UlxSubResource* subResource);
    void ReplaceGfxMem(UlxContext* context, u32 slot, UlxGfxMem* memory);
    // As ReplaceGfxMem, and others notice it.
    void SetGfxMem(UlxContext* context, u32 slot, UlxGfxMem* memory);
    UlxStatus FillOrRestore(UlxContext* context, u32 slot, UlxSubResource* made, UlxImageFill fill);
    // An image has been defined anew, which may have been the last that an EGL image shows.
    void FollowSharing(bool wasShared);
    // Whether its memory comes from somebody else alone.
    bool AdoptsAllStorage() const {
        return (flags & UlxResourceFlag::kAdoptsSome) == UlxResourceFlag::kAdoptsStorage;
    }
    // Null when memory is short.
    UlxSubResource* CloneSubResource(const UlxSubResource& subResource) const;
    // Lays a record out as one that has memory of its own.
    UlxStatus LayOutAlone(UlxContext* context, UlxSubResource* subResource);
    // Behind every change of a slot.
    void NoteChange(UlxContext* context);

    // Levels that go together: each is half as large as the one before, in the same format.
    const UlxSubResource* FirstOfLevel(u32 level) const;
    // The first image of the range; null when there is none, or no range.
    const UlxSubResource* BaseOf(const UlxSubResourceRange& range) const;
    bool IsSubResourceConsistentWithBase(const UlxSubResource& base, const UlxSubResource& other) const;
    bool IsRangePackable(const UlxSubResourceRange& range) const;
    // To the whole mip chain around the range; without such a chain it stays as it is.
    UlxSubResourceRange ExpandConsistentRange(const UlxSubResourceRange& range) const;
    // The levels around an image that can be sampled with it.
    UlxSubResourceRange ChainAround(u32 level) const;
    bool AllocFullConsistentRange(const UlxSettings& settings) const;
    // Creates what the range lacks.
    UlxStatus AllocMipmapArray(UlxContext* context, const UlxSubResourceRange& range);

    void AddUser(UlxContext* context);

    // Preparation, under the share group's mutex but for the first two.
    UlxStatus PrepareImage(UlxContext* context, u32 slot);
    bool IsPrepared(const UlxSubResourceRange& range) const;
    void PublishPrepared();
    UlxStatus CreateGfxMem(UlxContext* context, u64 size, u32 alignment, bool isFlagBuffer,
                           UlxGfxMem** memory);
    UlxStatus AllocGfxMem(UlxContext* context, u32 slot);
    UlxStatus AllocGfxMemForRange(UlxContext* context, const UlxSubResourceRange& range);

    // Packing and the other moves.
    bool IsPacked(u32 slot) const {
        return SubResource(slot) && subResources[slot]->flags & UlxSubResourceFlag::kPacked;
    }
    bool IsRangeFullyPacked(const UlxSubResourceRange& range) const;
    static constexpr u32 kNoSlot = ~0u;
    // A slot that has the memory of the packed range, or kNoSlot.
    u32 PackedSlot() const;
    UlxGfxMem* PackedGfxMem() const { return GfxMem(PackedSlot()); }
    UlxStatus RepackRange(UlxContext* context, const UlxSubResourceRange& range);
    UlxStatus UnpackRange(UlxContext* context);
    UlxStatus MoveAllImages(UlxContext* context, u32 newFlags, UlxCpuCacheType newCacheMode);
    UlxStatus CopySubResourcesForTilingChange(UlxContext* context, bool tiled);

    void ExpectOthersCompression(UlxContext* context, u32 slot);
    void AwaitPixelWriters(UlxContext* context) const;
    // Most of that wait, for a caller who doesn't need the mutex yet. Others may.
    void LetPixelWritersFinish() const;

    UlxStatus ImportSurfaceMetadata(UlxContext* context, const surface_metadata& metadata);
    bool FitsInto(u64 size) const;

    // What needs no preparation, so that draws ask without a lock; any change of a slot clears it. A bit for
    // each level: of which all faces are packed, and for each face, whose image has memory.
    std::atomic<u32> preparedChain = 0;
    std::atomic<u32> preparedImages[kUlxCubemapFaces] = {};
    // See AnnounceUser.
    std::atomic<const UlxContext*> user = nullptr;
    std::atomic<bool> hasSeveralUsers = false;
    // Threads that write pixels into the images without the group's mutex, as that takes its time. They begin
    // under it, and no image moves or is defined anew before they are done.
    std::atomic<u32> pixelWriters = 0;
    // A move is being recorded. Its copies ask for a preparation of the images, which must not begin another.
    bool moving = false;
    std::atomic<u32> holders = 1;
};

// Owns a resource for a scope.
class UlxScopedResource {
public:
    explicit UlxScopedResource(UlxContext* context) : context(context) {}
    ~UlxScopedResource() {
        if (resource) resource->Destroy(context);
    }
    UlxScopedResource(const UlxScopedResource&) = delete;
    UlxScopedResource& operator=(const UlxScopedResource&) = delete;

    UlxResource* Get() const { return resource; }
    UlxResource* operator->() const { return resource; }
    UlxResource** Out() { return &resource; }
    [[nodiscard]] UlxResource* Release() { return std::exchange(resource, nullptr); }

private:
    UlxContext* context;
    UlxResource* resource = nullptr;
};

template <class Function>
bool UlxResource::ForEachSlot(const UlxSubResourceRange& range, const Function& function) const {
    for (u32 layer = range.firstLayer; layer < range.endLayer; ++layer) {
        for (u32 level = range.firstLevel; level < range.endLevel; ++level) {
            const u32 slot = CalcSubResIndex(level, layer);
            if (slot < slotCount && !function(slot)) return false;
            if (range.single) return true;
        }
    }
    return true;
}
