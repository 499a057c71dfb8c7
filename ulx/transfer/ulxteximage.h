#pragma once

#include "ulx/object/ulxframebuffer.h"

class UlxExternalMemory;

// What the commands that specify texture images come to. Each works on the texture that is bound to `target`
// on the active unit, and marks the units that hold it.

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

// Client pixels for a level, or for a part of one.
struct UlxTexImageDesc {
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
UlxStatus TexStorage(UlxContext* context, const UlxTexStorageDesc& desc);
UlxStatus TexImage(UlxContext* context, const UlxTexImageDesc& desc);
UlxStatus CopyTexImage(UlxContext* context, const UlxCopyTexImageDesc& desc);
UlxStatus FramebufferTexture(UlxContext* context, const UlxFramebufferTextureDesc& desc);
}  // namespace UlxTexImages
