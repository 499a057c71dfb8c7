#pragma once

#include "ulx/object/ulxframebuffer.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/util/ulxref.h"

class UlxExternalMemory;
struct UlxPixelTransfer;

// What the commands come to that specify texture images, or attach them to framebuffers. The first work on
// the texture that is bound to `target` on the active unit, and mark the units that hold it.

struct UlxTexStorageDesc {
    GLenum target = GL_TEXTURE_2D;
    u32 levels = 1;
    u32 samples = 0;
    bool fixedSampleLocations = true;
    UlxInternalFormat internalFormat = UlxInternalFormat::None;
    u32 width = 0;
    u32 height = 0;
    u32 depth = 1;
    UlxExternalMemory* memory = nullptr;  // to lie in, from `offset` on
    u64 offset = 0;
};

// A region of a level as an application gives it, so that any of the numbers may be negative or huge.
struct UlxTexRegion {
    i32 x = 0, y = 0, z = 0;
    i32 width = 0, height = 0, depth = 1;

    bool IsEmpty() const { return width <= 0 || height <= 0 || depth <= 0; }
    // Whether it lies in an image of that size.
    bool FitsIn(u64 maxWidth, u64 maxHeight, u64 maxDepth) const {
        return (x | y | z | width | height | depth) >= 0 && u64(x) + u64(width) <= maxWidth &&
               u64(y) + u64(height) <= maxHeight && u64(z) + u64(depth) <= maxDepth;
    }
    bool FitsIn(const UlxSubResource& image) const { return FitsIn(image.width, image.height, image.depth); }
    // For a region that fits in some image.
    UlxBox Box() const { return {x, y, z, x + width, y + height, z + depth}; }
};

// Client pixels for a level, or for a part of one:
//
//     UlxTexImageDesc::Part2D(target, level, x, y, width, height).From(format, type, pixels)
struct UlxTexImageDesc {
    static UlxTexImageDesc Level2D(GLenum target, i32 level, GLenum internalFormat, i32 width, i32 height) {
        return {target, level, {0, 0, 0, width, height, 1}, true, true, UlxInternalFormat(internalFormat)};
    }
    static UlxTexImageDesc Level3D(GLenum target, i32 level, GLenum internalFormat, i32 width, i32 height,
                                   i32 depth) {
        return {target, level, {0, 0, 0, width, height, depth},
                true,   false, UlxInternalFormat(internalFormat)};
    }
    static UlxTexImageDesc Part2D(GLenum target, i32 level, i32 x, i32 y, i32 width, i32 height) {
        return {target, level, {x, y, 0, width, height, 1}, false, true};
    }
    static UlxTexImageDesc Part3D(GLenum target, i32 level, const UlxTexRegion& region) {
        return {target, level, region, false, false};
    }
    UlxTexImageDesc From(GLenum pixelFormat, GLenum pixelType, const void* pixels) const;
    UlxTexImageDesc FromBlocks(GLenum compressedFormat, const void* blocks) const;
    // With the format and type in which an application sees pixels of the internal format.
    UlxTexImageDesc WithOwnClientFormat() const;

    UlxPixelTransfer Transfer(const UlxFormat* clientFormat) const;

    GLenum target = GL_TEXTURE_2D;
    i32 level = 0;
    UlxTexRegion region;
    bool defineLevel = false;  // the region is the new level
    bool twoDimensional = false;
    UlxInternalFormat internalFormat = UlxInternalFormat::None;  // of a new level, or of compressed data
    UlxPixFormat format = UlxPixFormat::None;
    UlxPixType type = UlxPixType::None;
    const void* data = nullptr;  // an offset when a pixel unpack buffer is bound
};

// Pixels of the read framebuffer, from (x, y) on, for a level or a part of one.
struct UlxCopyTexImageDesc {
    GLenum target = GL_TEXTURE_2D;
    i32 level = 0;
    UlxTexRegion region;
    bool defineLevel = false;
    UlxInternalFormat internalFormat = UlxInternalFormat::None;  // of a new level
    i32 x = 0;
    i32 y = 0;
};

// An image of a texture for an attachment point of the framebuffer that is bound to `target`.
struct UlxFramebufferTextureDesc {
    GLenum target = GL_FRAMEBUFFER;
    GLenum attachment = GL_COLOR_ATTACHMENT0;
    u32 texture = 0;  // its name; 0 detaches
    u32 level = 0;
    UlxCubemapFace face = UlxCubemapFace::PositiveX;
    u32 layer = 0;
    u32 samples = 0;       // to render with, although the image has one
    bool layered = false;  // all layers, if the texture has any
    u32 views = 1;
};

namespace UlxTexImages {

// The texture of a name for a scope, where 0 means the default 2D texture. `object` is null when there is
// none.
struct NamedTexture {
    NamedTexture(UlxContext* context, u32 name);
    const UlxRef<UlxTextureObject> reference;  // default textures aren't counted
    UlxTextureObject* const object;
};

UlxTextureObject* BoundTexture(const UlxContext* context, GLenum target);
// The image of a level, for a cube map on the face that the target names; null when there is none.
UlxSubResource* Level(const UlxTextureObject& texture, GLenum target, u32 level);
// What a level gets that is copied from an image of format `source`.
UlxFormat FormatOfCopy(const UlxContext* context, const UlxFormat& source, UlxInternalFormat requested);

// The texture's images have changed: the units that hold it look at it again.
void NotifyTextureChanged(UlxContext* context, UlxTextureObject* texture);

UlxStatus TexStorage(UlxContext* context, const UlxTexStorageDesc& desc);
UlxStatus TexImage(UlxContext* context, const UlxTexImageDesc& desc);
UlxStatus CopyTexImage(UlxContext* context, const UlxCopyTexImageDesc& desc);
UlxStatus FramebufferTexture(UlxContext* context, const UlxFramebufferTextureDesc& desc);
}  // namespace UlxTexImages
