#pragma once

#include "ulx/util/ulxrect.h"

class UlxContext;
class UlxGfxMem;
class UlxResource;
struct UlxSubResource;
struct UlxSubResourceRange;
enum class UlxTimestampStatus : u32;

// What UlxTransfer::UpdateSubResource and others who are about to change a resource go by: whether recorded
// draws read it, whether it may be renamed, which leaves the old memory to them, and whether that costs less
// than to end their render pass.
namespace UlxTransfer {

// What a context's updates may take, and have taken, since its last flush, so as not to end the render pass.
struct UpdateBudget {
    u32 indexBytesAllowed = 0;  // for the CPU to read; see AllowIndexReads
    u32 indexBytesRead = 0;
    u64 renameBytes = 0;      // GPU memory that renames left behind; see also UlxGfxMem::MayRename
    u64 renameCopyBytes = 0;  // see MayCopyForRename
};

// Whether the settings let a resource be renamed for the sake of what is written to the box, or of all that
// the image holds (null). `use` is the state of the old memory.
bool CanUpdateWithRename(const UlxContext* context, const UlxResource& resource, u32 slot,
                         UlxTimestampStatus use, const UlxBox* box);
// Whether the setting renameMaxSize lets an image have fresh memory at all.
bool MayRenameSize(const UlxContext* context, const UlxSubResource& image);
// Why the resource has to stay in its memory, whatever that costs. Null when it needn't.
const char* ReasonAgainstRename(UlxContext* context, const UlxResource& resource, const UlxGfxMem& memory);

// What the pixels of a box take, one behind the other.
u64 PixelBytes(const UlxSubResource& image, const UlxBox& box);
// What the GPU copies when the images of a resource move, but for those that are written anew.
u64 BytesToCopy(const UlxResource& resource, const UlxSubResourceRange& written);
// Whether the GPU may copy so much for the sake of draws that keep the old images. Else the update ends their
// render pass, which is better for large images, and where not much is stored and loaded for it.
bool MayCopyForRename(const UlxContext* context, u64 bytes);
// Whether these copies would take too much memory, with those since the last flush, so that the draws had
// better be submitted. A flush for want of a bucket doesn't count.
bool IsSubmissionDue(const UlxContext* context, u64 bytes);
void NoteCopyForRename(UlxContext* context, u64 bytes);

// --- Images

bool IsReadByDraws(UlxContext* context, const UlxResource& resource, u32 slot);
// Whether recorded draws read the image, and it may be renamed for them (RenameImages), and the copies cost
// less than another render pass.
bool IsWorthRename(UlxContext* context, const UlxResource& resource, u32 slot);

// --- Buffers

// Whoever updates bytes that recorded draws read, notes it in the buffer's habits.
bool IsReadByDraws(UlxContext* context, const UlxResource& buffer, const UlxBox& bytes);
// For each update, behind that note. Where an application writes vertices among its draws, it's worth knowing
// which ones an indexed draw reads. So for each byte that it writes, the CPU may look at one of indices. As
// that takes up to 10 ns, all that it reads until that saves a render pass is no dearer than another one.
void AllowIndexReads(UlxContext* context, UlxResource& buffer, const UlxBox& bytes);
// The indices of the current draw, if the CPU may look at them for the sake of the vertex buffer, and can
// without a wait.
const void* GlanceAtIndices(UlxContext* context, u32 count, UlxResource& vertexBuffer);
// Whether an update of these bytes may run in front of all draws. They may use others.
bool MayChangeAhead(UlxContext* context, const UlxResource& buffer, const UlxBox& bytes);
// Whether it's better to rename the buffer than to have the GPU write to it, though no recorded draw reads
// the bytes that are updated. `rest` is the size of the bytes that aren't.
bool IsBetterRenamed(UlxContext* context, const UlxResource& buffer, u32 rest);
// Whether the CPU copies so many bytes when the buffer is renamed. It takes long to read such memory, and has
// to wait for what the GPU still writes there.
bool IsCopiedByCpu(UlxContext* context, const UlxResource& buffer, u32 size);
// Whether the GPU may do it where the CPU doesn't.
bool MayBeCopiedByGpu(UlxContext* context, const UlxResource& buffer, u32 size);

}  // namespace UlxTransfer
