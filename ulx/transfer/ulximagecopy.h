#pragma once

#include "ulx/object/ulxrenderbuffer.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/transfer/ulxbltrequests.h"
#include "ulx/transfer/ulxteximage.h"
#include "ulx/util/ulxref.h"

// The copies that an application asks for between its images, in the terms of the blit library.

// OutOfMemory when neither the GPU nor the CPU could do it.
UlxStatus UlxCopyImage(UlxContext* context, const UlxBltCopy& copy);
bool UlxIsSrgb(const UlxBltImage& image);

// What lies within `bounds` of a rectangle that may be anywhere; all zeros when nothing does.
UlxRect UlxClipRegion(i32 x, i32 y, i32 width, i32 height, const UlxRect& bounds);

// A rectangle of an attachment as one side of a copy. A multisampled source is resolved first; Failed when
// there is no image.
UlxBltImage UlxDescribeAttachment(const UlxFramebufferObject& framebuffer,
                                  const UlxFramebufferAttachment& attachment, const UlxRect& rect);
UlxStatus UlxDescribeSource(UlxContext* context, const UlxFramebufferObject& framebuffer,
                            const UlxFramebufferAttachment& attachment, const UlxRect& rect,
                            UlxBltImage* image);

// One side of glCopyImageSubData: a level of a texture, or a renderbuffer. Both references are empty when the
// name has no such object.
struct UlxCopiedImage {
    UlxCopiedImage(UlxContext* context, GLuint name, GLenum target, GLint level);

    bool IsCubeMap() const { return texture && texture->dimension == UlxDimensionType::CubeMap; }
    // Null when there is none.
    const UlxSubResource* Image(u32 face = 0) const;
    // The z of a region counts the faces of a cube map.
    bool Contains(const UlxTexRegion& region) const;
    // The region has to lie in one face.
    UlxBltImage Describe(const UlxTexRegion& region) const;
    // The multisampled image that is rendered through its companion. Null for all others.
    UlxResource* ResolvedImage(UlxContext* context) const;

    const GLuint name;
    const GLenum target;
    const GLint level;
    UlxRef<UlxTextureObject> texture;
    UlxRef<UlxRenderbufferObject> renderbuffer;
};

// The region of `to`, from (x, y, z) on, that has as many elements as `region` of `from`: a block of a
// compressed image takes the place of a pixel.
UlxTexRegion UlxCopiedRegion(const UlxSubResource& from, const UlxTexRegion& region, const UlxSubResource& to,
                             i32 x, i32 y, i32 z);
