// Texture names and bindings, and the commands that give levels their storage and pixels.

#include <algorithm>
#include <span>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/context/ulxtextureunits.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/object/ulxexternalmemory.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/transfer/ulxteximage.h"

namespace {

using Image = UlxTexImageDesc;

// Makes the object for a name that has none yet. GlBindTexture calls it while holding the lock of
// the textures namespace, so its failed lookup still holds when the new object is entered under
// the name.
UlxStatus CreateTexture(UlxContext* context, GLuint name, UlxDimensionType dimension,
                        UlxTextureObject** texture) {
    // A failure returns here, before the name is touched.
    ULX_TRY(UlxTextureObject::Create({.context = context, .dimension = dimension}, texture));
    return UlxFinishCreate(context->shareGroup->textures->Initialize(name, *texture, false), *texture,
                           texture, context);
}

// The values are cast as they come. A -1 would turn into 4294967295, so this counts on the storage
// checks to have refused anything below 1. Fields that aren't set here, such as the samples and
// the memory, keep the defaults of the struct.
UlxTexStorageDesc Levels(GLenum target, GLsizei levels, GLenum internalFormat, GLsizei width, GLsizei height,
                         GLsizei depth) {
    return {.target = target,
            .levels = u32(levels),
            .internalFormat = UlxInternalFormat(internalFormat),
            .width = u32(width),
            .height = u32(height),
            .depth = u32(depth)};
}

// A multisample texture has a single level, so the level count is fixed at 1 and the sample count
// is added to an otherwise ordinary description.
UlxTexStorageDesc Samples(GLenum target, GLsizei samples, GLenum internalFormat, GLsizei width,
                          GLsizei height, GLsizei depth, GLboolean fixedSampleLocations) {
    UlxTexStorageDesc desc = Levels(target, 1, internalFormat, width, height, depth);
    desc.samples = samples;
    desc.fixedSampleLocations = fixedSampleLocations;
    return desc;
}

// Looks up the memory object and adds it to the description, after which the path is the same as
// for storage without external memory. `desc` is a copy, so the caller's description stays as it
// was.
UlxStatus TexStorageMem(UlxContext* context, UlxTexStorageDesc desc, GLuint name, GLuint64 offset) {
    // The handle stays in scope until TexStorage returns, so the raw pointer put into `desc` is
    // good for the whole call.
    const auto memory = context->shareGroup->memoryObjects->Acquire<UlxExternalMemory>(context, name);
    if (!memory) return UlxStatus::InvalidOperation;
    desc.memory = memory.Get();
    desc.offset = offset;
    return UlxTexImages::TexStorage(context, desc);
}

}  // namespace

// --- Names and bindings

void UlxContext::GlActiveTexture(GLenum texture) {
    // The subtraction is unsigned, so an enum below GL_TEXTURE0 wraps to a huge number and the
    // single test below catches both ends. The return sets no error; UlxGlCheck::ActiveTexture is
    // what reports InvalidEnum.
    const u32 unit = texture - GL_TEXTURE0;
    if (unit >= kUlxTextureUnits) return;
    api.activeTextureUnit = unit;
    // This is a count, not an index, and it doesn't shrink here: after GL_TEXTURE0 + 3 it is at
    // least 4, even when unit 0 is made active again.
    api.textureUnitsUsed = std::max(api.textureUnitsUsed, unit + 1);
}

// The target picks the dimension, and the dimension picks the slot in the active unit, so one unit
// can hold a texture of each dimension at once.
void UlxContext::GlBindTexture(GLenum target, GLuint name) {
    const UlxDimensionType dimension = UlxTextureTypeToUlxDimensionType(target);
    const UlxTextureObject* current = api.textureUnits[api.activeTextureUnit].textures[u32(dimension)];

    // Held from the lookup through the creation and handed on to Bind, so that no other context
    // can delete the texture between finding it and binding it.
    UlxNamespaceLock lock(*shareGroup->textures);
    // Name 0 means this context's default texture of the dimension, which isn't looked up in the
    // shared namespace.
    auto* texture =
        name ? shareGroup->textures->Lookup<UlxTextureObject>(name) : defaultTextures[u32(dimension)];
    // The first bind of a name creates its object, and the target of that bind fixes the dimension
    // for good: later binds to another target fail the comparison below.
    if (!texture) [[unlikely]] {
        const UlxStatus status = CreateTexture(this, name, dimension, &texture);
        if (status != UlxStatus::Ok) return SetError(status);
    }
    // Binding the texture that is already there costs nothing. A texture of another dimension
    // leaves the binding alone without an error, as UlxGlCheck::BindTexture is the one to report
    // it. For name 0, Bind gets null instead of the default texture.
    if (texture != current && texture->dimension == dimension) {
        UlxTextureUnits::Bind(this, api.activeTextureUnit, dimension, name ? texture : nullptr, &lock);
    }
}

void UlxContext::GlGenTextures(GLsizei n, GLuint* names) {
    // This hands out names; the texture objects are made by GlBindTexture, when the dimension is
    // known.
    SetError(shareGroup->textures->GenerateNames(n, names));
}

void UlxContext::GlDeleteTextures(GLsizei n, const GLuint* names) {
    // A negative count becomes an empty span instead of a huge size.
    for (const GLuint& name : std::span(names, std::max(n, 0))) {
        // Detaching may submit work, which isn't done under the lock of the namespace.
        if (const auto texture = shareGroup->textures->Acquire<UlxTextureObject>(this, name)) {
            // The texture leaves the units and the bound framebuffers of this context before its
            // name goes away. The handle from Acquire keeps the object usable for both steps.
            UlxTextureUnits::UnbindTexture(this, texture.Get());
            UlxBindings::DetachFromBoundFramebuffers(this, texture.Get());
        }
        // Names go one at a time, so that each is detached before it is deleted. A name without an
        // object skips the detaching but is still passed on, which covers names that were
        // generated and not bound.
        shareGroup->textures->DeleteList(1, &name, this);
    }
}

GLboolean UlxContext::GlIsTexture(GLuint name) {
    // Zero is tested first because the default texture doesn't count as a texture name.
    return name != 0 && shareGroup->textures->HasObject(name);
}

// --- Images

void UlxContext::GlTexImage2D(GLenum target, GLint level, GLint internalFormat, GLsizei width, GLsizei height,
                              GLint, GLenum format, GLenum type, const void* pixels) {
    // The border has no name because UlxGlCheck::TexImage2D refuses anything but 0. With an unpack
    // buffer bound, `pixels` is an offset into that buffer and not an address.
    SetError(UlxTexImages::TexImage(
        this, Image::Level2D(target, level, internalFormat, width, height).From(format, type, pixels)));
}

void UlxContext::GlTexSubImage2D(GLenum target, GLint level, GLint x, GLint y, GLsizei width, GLsizei height,
                                 GLenum format, GLenum type, const void* pixels) {
    // Part2D carries no internal format, since the level already has one.
    SetError(UlxTexImages::TexImage(
        this, Image::Part2D(target, level, x, y, width, height).From(format, type, pixels)));
}

void UlxContext::GlCompressedTexImage2D(GLenum target, GLint level, GLenum internalFormat, GLsizei width,
                                        GLsizei height, GLint, GLsizei, const void* data) {
    // The size of the data is left unnamed here: CheckCompressedData has compared it with what the
    // format and the dimensions need.
    Image image =
        Image::Level2D(target, level, internalFormat, width, height).FromBlocks(internalFormat, data);
    // A paletted format holds a palette and indices instead of blocks, so the transfer needs the
    // pixel format and type of its colors. The 3D command has no such step, because GL defines
    // these formats for 2D images.
    UlxFormatUtils::GetPixFormatAndPixTypeIfPaletteFormat(image.internalFormat, &image.format, &image.type);
    SetError(UlxTexImages::TexImage(this, image));
}

void UlxContext::GlCompressedTexSubImage2D(GLenum target, GLint level, GLint x, GLint y, GLsizei width,
                                           GLsizei height, GLenum format, GLsizei, const void* data) {
    SetError(UlxTexImages::TexImage(
        this, Image::Part2D(target, level, x, y, width, height).FromBlocks(format, data)));
}

void UlxContext::GlTexImage3D(GLenum target, GLint level, GLint internalFormat, GLsizei width, GLsizei height,
                              GLsizei depth, GLint, GLenum format, GLenum type, const void* pixels) {
    SetError(UlxTexImages::TexImage(
        this,
        Image::Level3D(target, level, internalFormat, width, height, depth).From(format, type, pixels)));
}

void UlxContext::GlTexSubImage3D(GLenum target, GLint level, GLint x, GLint y, GLint z, GLsizei width,
                                 GLsizei height, GLsizei depth, GLenum format, GLenum type,
                                 const void* pixels) {
    // The region lists the position first and then the size. All six are integers, so the compiler
    // wouldn't notice a swapped pair.
    SetError(UlxTexImages::TexImage(
        this, Image::Part3D(target, level, {x, y, z, width, height, depth}).From(format, type, pixels)));
}

void UlxContext::GlCompressedTexImage3D(GLenum target, GLint level, GLenum internalFormat, GLsizei width,
                                        GLsizei height, GLsizei depth, GLint, GLsizei, const void* data) {
    SetError(UlxTexImages::TexImage(this, Image::Level3D(target, level, internalFormat, width, height, depth)
                                              .FromBlocks(internalFormat, data)));
}

void UlxContext::GlCompressedTexSubImage3D(GLenum target, GLint level, GLint x, GLint y, GLint z,
                                           GLsizei width, GLsizei height, GLsizei depth, GLenum format,
                                           GLsizei, const void* data) {
    SetError(UlxTexImages::TexImage(
        this, Image::Part3D(target, level, {x, y, z, width, height, depth}).FromBlocks(format, data)));
}

// These four differ from the core commands only in their checks.

void UlxContext::GlTexImage3DOES(GLenum target, GLint level, GLenum internalFormat, GLsizei width,
                                 GLsizei height, GLsizei depth, GLint border, GLenum format, GLenum type,
                                 const void* pixels) {
    // The border is handed on to fit the signature, but the core command ignores it.
    GlTexImage3D(target, level, internalFormat, width, height, depth, border, format, type, pixels);
}

void UlxContext::GlTexSubImage3DOES(GLenum target, GLint level, GLint x, GLint y, GLint z, GLsizei width,
                                    GLsizei height, GLsizei depth, GLenum format, GLenum type,
                                    const void* pixels) {
    GlTexSubImage3D(target, level, x, y, z, width, height, depth, format, type, pixels);
}

void UlxContext::GlCompressedTexImage3DOES(GLenum target, GLint level, GLenum internalFormat, GLsizei width,
                                           GLsizei height, GLsizei depth, GLint border, GLsizei imageSize,
                                           const void* data) {
    GlCompressedTexImage3D(target, level, internalFormat, width, height, depth, border, imageSize, data);
}

void UlxContext::GlCompressedTexSubImage3DOES(GLenum target, GLint level, GLint x, GLint y, GLint z,
                                              GLsizei width, GLsizei height, GLsizei depth, GLenum format,
                                              GLsizei imageSize, const void* data) {
    GlCompressedTexSubImage3D(target, level, x, y, z, width, height, depth, format, imageSize, data);
}

// --- Immutable storage

void UlxContext::GlTexStorage2D(GLenum target, GLsizei levels, GLenum internalFormat, GLsizei width,
                                GLsizei height) {
    // A 2D texture is stored as one with a depth of 1, so there is a single path to TexStorage.
    GlTexStorage3D(target, levels, internalFormat, width, height, 1);
}

void UlxContext::GlTexStorage3D(GLenum target, GLsizei levels, GLenum internalFormat, GLsizei width,
                                GLsizei height, GLsizei depth) {
    SetError(UlxTexImages::TexStorage(this, Levels(target, levels, internalFormat, width, height, depth)));
}

void UlxContext::GlTexStorage2DMultisample(GLenum target, GLsizei samples, GLenum internalFormat,
                                           GLsizei width, GLsizei height, GLboolean fixedSampleLocations) {
    GlTexStorage3DMultisample(target, samples, internalFormat, width, height, 1, fixedSampleLocations);
}

void UlxContext::GlTexStorage3DMultisample(GLenum target, GLsizei samples, GLenum internalFormat,
                                           GLsizei width, GLsizei height, GLsizei depth,
                                           GLboolean fixedSampleLocations) {
    SetError(UlxTexImages::TexStorage(
        this, Samples(target, samples, internalFormat, width, height, depth, fixedSampleLocations)));
}

void UlxContext::GlTexStorageMem2DEXT(GLenum target, GLsizei levels, GLenum internalFormat, GLsizei width,
                                      GLsizei height, GLuint memory, GLuint64 offset) {
    GlTexStorageMem3DEXT(target, levels, internalFormat, width, height, 1, memory, offset);
}

void UlxContext::GlTexStorageMem3DEXT(GLenum target, GLsizei levels, GLenum internalFormat, GLsizei width,
                                      GLsizei height, GLsizei depth, GLuint memory, GLuint64 offset) {
    // A name without a memory object comes back from TexStorageMem as InvalidOperation and is set
    // as the error here, before any storage is made.
    SetError(
        TexStorageMem(this, Levels(target, levels, internalFormat, width, height, depth), memory, offset));
}

void UlxContext::GlTexStorageMem2DMultisampleEXT(GLenum target, GLsizei samples, GLenum internalFormat,
                                                 GLsizei width, GLsizei height,
                                                 GLboolean fixedSampleLocations, GLuint memory,
                                                 GLuint64 offset) {
    GlTexStorageMem3DMultisampleEXT(target, samples, internalFormat, width, height, 1, fixedSampleLocations,
                                    memory, offset);
}

void UlxContext::GlTexStorageMem3DMultisampleEXT(GLenum target, GLsizei samples, GLenum internalFormat,
                                                 GLsizei width, GLsizei height, GLsizei depth,
                                                 GLboolean fixedSampleLocations, GLuint memory,
                                                 GLuint64 offset) {
    // Joins both variations: Samples fills in the sample count, and TexStorageMem then adds the
    // memory and the offset.
    SetError(TexStorageMem(
        this, Samples(target, samples, internalFormat, width, height, depth, fixedSampleLocations), memory,
        offset));
}

// The target plays no part in the answer, which comes from the format and the device. It is left
// to the check to refuse a wrong one.
void UlxContext::GlGetInternalformativ(GLenum, GLenum internalFormat, GLenum pname, GLsizei bufSize,
                                       GLint* params) {
    // The two count queries below write to `params` without looking at `bufSize`, so there must be
    // room for at least one value.
    if (bufSize < 1) return;
    const UlxFormatUtils& formats = *device->formatUtils;
    const UlxFormat format = {.internalFormat = UlxInternalFormat(internalFormat)};
    // The order matters: the line below takes entries from the end, so linear tiling has to stay
    // last to be the one that remains.
    constexpr GLint kTilings[] = {GL_OPTIMAL_TILING_EXT, GL_LINEAR_TILING_EXT};
    // The question is put with ZEB_PIXELFORMAT_NONE, so the answer doesn't depend on
    // `internalFormat`. The span has both tilings, or just the linear one.
    const auto tilings =
        std::span(kTilings).last(formats.HwIsFormatMacroTileable(ZEB_PIXELFORMAT_NONE) ? 2 : 1);
    // A pname that isn't listed writes nothing; UlxGlCheck::GetInternalformativ refuses it with
    // InvalidEnum.
    switch (pname) {
        case GL_SAMPLES:
            formats.GetMsaaSamplesSupported(&format, bufSize, params);
            break;
        // Asking with no room and a null pointer gives the number of counts without writing any of
        // them.
        case GL_NUM_SAMPLE_COUNTS:
            *params = formats.GetMsaaSamplesSupported(&format, 0, nullptr);
            break;
        case GL_NUM_TILING_TYPES_EXT:
            *params = GLint(tilings.size());
            break;
        case GL_TILING_TYPES_EXT:
            // Copies no more than fits: with two tilings and a `bufSize` of 1, the caller gets
            // GL_OPTIMAL_TILING_EXT alone.
            std::copy_n(tilings.begin(), std::min<std::size_t>(tilings.size(), bufSize), params);
            break;
    }
}
