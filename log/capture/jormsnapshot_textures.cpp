// The textures of a snapshot, and the pixels that it reads back from the GPU.

#include <cstring>

#include "log/capture/jormsnapshot.h"
#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/egl/eglimage.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxrenderbuffer.h"
#include "ulx/object/ulxtexparams.h"
#include "ulx/transfer/ulxpixeltransfer.h"
#include "ulx/transfer/ulxsubresourcetransfer.h"
#include "ulx/transfer/ulxteximage.h"
#include "ulx/util/ulxrounding.h"

namespace {

// For its scope the context unpacks as a new one does. That is how a replay reads the images, for the pixel
// storage comes behind them, and the wrappers size their data by it.
class DefaultUnpacking {
public:
    // Saves the application's unpack parameters and pixel unpack buffer while putting the defaults
    // in their place. The buffer has to go as well, for GL takes the data pointer of an upload as
    // an offset while one is bound, and the pointers passed here lead to memory of the snapshot.
    explicit DefaultUnpacking(UlxApiState& api)
        : api(api), store(std::exchange(api.unpack, {})), buffer(std::exchange(Binding(), nullptr)) {}
    // Runs on every way out of the scope, so early returns such as the one for buffer textures in
    // WriteBoundTexture leave the application's state as it was.
    ~DefaultUnpacking() {
        api.unpack = store;
        Binding() = buffer;
    }

private:
    // Gives the slot itself by reference, so that the constructor can empty it and the destructor
    // can fill it again.
    UlxBufferObject*& Binding() const { return api.buffers[u32(UlxBufferTargetName::PixelUnpack)]; }

    // Has to stay the first member: members are initialized in the order of their declaration, and
    // the initializer of `buffer` calls Binding(), which reads this one.
    UlxApiState& api;
    const UlxPixelStore store;
    UlxBufferObject* const buffer;
};

bool IsCompressed(const UlxSubResource& image) {
    return UlxPixelInfo(image.format.pixelFormat).compressed;
}

// GL_NONE as a result makes ReadClientPixels return nothing, unless the image is compressed and
// its blocks are read as they are.
GLenum ClientFormat(const UlxSubResource& image) {
    return GLenum(UlxFormatUtils::ImplementationDependentPixFormat(&image.format));
}

GLenum ClientType(const UlxSubResource& image) {
    return GLenum(UlxFormatUtils::ImplementationDependentPixType(&image.format));
}

// GL reads stencil indices as integers, but takes them only as bytes.
GLenum UploadType(const UlxSubResource& image) {
    return ClientFormat(image) == GL_STENCIL_INDEX ? GL_UNSIGNED_BYTE : ClientType(image);
}

// Reads the whole image into memory of `size` bytes. What can't be read, as protected content, stays zero.
JormArray<u8> ReadBack(UlxContext* context, UlxSubResourceRead read, UlxSurfaceAccessDesc layout, u64 size) {
    // The layout and the read are parameters by value, so the pointers that are set in them below
    // lead to this call's own memory and don't outlast it.
    JormArray<u8> pixels(size);
    layout.memory = pixels.Data();
    read.box = read.source->SubResource(read.slot)->WholeBox();
    read.destination = &layout;
    // The result is dropped on purpose: a failed read leaves the zeros in place, and the caller
    // still gets an array of the full size. An empty array therefore means that there was no
    // memory to read into, not that the read failed.
    if (pixels) (void)UlxTransfer::ReadSubResource(context, read);
    return pixels;
}

// An upload has the depth and the stencil of a pixel side by side, in a word each; the image has them in two
// planes.
JormArray<u8> ReadDepthAndStencil(UlxContext* context, const UlxSubResourceRead& read,
                                  const UlxSubResource& image) {
    // Widened before the multiplication, so that neither this product nor the byte sizes made from
    // it wrap at 32 bits.
    const u64 count = u64(image.width) * image.height * image.depth;
    JormArray<u8> pixels(count * 2 * sizeof(u32));
    // Plane 0 fills the first word of each pixel and plane 1 the second. That is the order of
    // GL_FLOAT_32_UNSIGNED_INT_24_8_REV, with the depth first and the stencil in the low byte of
    // the word behind it.
    for (u32 plane = 0; plane < 2 && pixels; ++plane) {
        UlxFormat format;
        // The plane's format in the layout is what tells the two reads apart; both use the same
        // source and slot.
        context->device->formatUtils->GetPlaneFormat(&image.format, plane, &format);
        const u32 size = UlxElementSize(format.pixelFormat);
        const JormArray<u8> values =
            ReadBack(context, read,
                     {image.width, image.height, image.depth, image.width * size, image.height, &format},
                     count * size);
        // Spreads the packed values over the pairs of words. With a stencil of one byte, that of
        // pixel 3 comes from byte 3 and goes to byte (2 * 3 + 1) * 4 = 28, while the other three
        // bytes of its word keep their zeros. If there was no memory for the plane, its words stay
        // zero.
        for (u64 i = 0; values && i < count; ++i)
            std::memcpy(&pixels[(2 * i + plane) * sizeof(u32)], &values[i * size], size);
    }
    return pixels;
}

// The data of a call that uploads the image in this format and type, or its blocks if it is compressed.
JormArray<u8> ReadClientPixels(UlxContext* context, UlxResource* resource, const UlxSubResource& image,
                               GLenum format, GLenum type) {
    // An image without a client format can't be described to an upload call. A compressed one
    // needs neither format nor type, because its blocks are taken as they are stored.
    if (!IsCompressed(image) && (format == GL_NONE || type == GL_NONE)) return {};
    // The format and type are those of the call to be written, which may differ from how the image
    // is stored. The read then has to deliver the pixels as that call expects them.
    const UlxFormat client = IsCompressed(image) ? image.format
                                                 : UlxTransferFormat(context, image.format.internalFormat,
                                                                     UlxPixFormat(format), UlxPixType(type));
    UlxSurfaceAccessDesc layout;
    // Lays the pixels out by the context's present unpack state, so a DefaultUnpacking has to be
    // alive in a caller. Without it the application's row length or alignment would shape the
    // data, and the replay would read it with others.
    const u64 reach = GlPixelBufferToUlxSurfaceAccessDesc(
        context, {UlxPixelStoreTarget::Unpack, &client, image.width, image.height, image.depth}, &layout);
    // Without a layout, or beyond the largest transfer, the result is empty. Callers take that as
    // pixels that can't be had.
    if (reach == 0 || reach > kUlxLargestTransfer) return {};
    const UlxSubResourceRead read = {.source = resource, .slot = image.slot};
    // Only the size check above matters for this type. The layout is not used, since
    // ReadDepthAndStencil makes one for each plane.
    if (type == GL_FLOAT_32_UNSIGNED_INT_24_8_REV) return ReadDepthAndStencil(context, read, image);
    // With the padding of the last row.
    return ReadBack(context, read, layout, UlxAlignUp(reach, layout.rowPitch));
}

// The call that uploads an image in its own format: into storage that the replay has by then, else as a new
// level.
JormTexSubResInfo UploadOf(GLenum target, const UlxTextureObject& texture, const UlxSubResource& image,
                           bool intoStorage = false) {
    using enum UlxLogCall;
    // Indexed by whether the storage exists, whether the image is compressed and whether it has a
    // third dimension. An uncompressed array level into storage is [1][0][1], glTexSubImage3D; a
    // compressed cube face as a new level is [0][1][0], glCompressedTexImage2D.
    constexpr UlxLogCall kCalls[2][2][2] = {
        {{GlTexImage2D, GlTexImage3D}, {GlCompressedTexImage2D, GlCompressedTexImage3D}},
        {{GlTexSubImage2D, GlTexSubImage3D}, {GlCompressedTexSubImage2D, GlCompressedTexSubImage3D}}};
    // Each face of a cube map is uploaded by a two-dimensional call to the target of that face.
    // Cube map arrays have another target and keep the call with a depth.
    const bool isCube = target == GL_TEXTURE_CUBE_MAP;
    return {.call = kCalls[intoStorage][IsCompressed(image)][UlxHasLayers(texture.dimension) && !isCube],
            .target = isCube ? UlxCubemapFaceToUlxTextureType(UlxCubemapFace(image.layer)) : target,
            // What shows an EGL image has it as its level 0, whichever that is in the source.
            .level = i32(isCube ? image.level : image.slot),
            .internalFormat = GLenum(image.format.internalFormat),
            .width = i32(image.width),
            .height = i32(image.height),
            .depth = i32(image.depth),
            .format = ClientFormat(image),
            .type = UploadType(image)};
}

// One slot with this memory is enough, since an EGL image may have been made from any level or
// face.
bool HasMemory(const UlxResource& resource, const UlxGfxMem* memory) {
    for (u32 slot = 0; slot < resource.slotCount; ++slot) {
        if (resource.GfxMem(slot) == memory) return true;
    }
    return false;
}

// Calls visit(image) for what the application has defined, face by face within each level.
template <class Visit>
void ForEachImage(const UlxTextureObject& texture, const Visit& visit) {
    // A texture that was bound but given no image has no resource, and nothing is visited.
    if (!texture.resource) return;
    for (u32 level = 0; level < texture.resource->levelCount; ++level) {
        for (u32 face = 0; face < texture.resource->LayerCount(); ++face) {
            const UlxSubResource* image = texture.Image(level, face);
            if (image && image->IsDefined()) visit(*image);
        }
    }
}

// Whether GL takes the level as a base of mipmaps. Another image may have replaced it since it was one.
bool CanBeMipmapBase(const UlxContext* context, const UlxTextureObject& texture, u32 level) {
    // Image(level) is the first face, which the loop below compares with the others. A cube map
    // whose faces differ in size or format is refused by glGenerateMipmap, so a replay mustn't try
    // it.
    const UlxSubResource* base = texture.Image(level);
    if (!base || !UlxFormatUtils::CanGlGenerateMipmap(context->settings, &base->format)) return false;
    for (u32 face = 1; face < texture.resource->LayerCount(); ++face) {
        const UlxSubResource* other = texture.Image(level, face);
        if (!other || other->WholeBox() != base->WholeBox() || other->format != base->format) return false;
    }
    return true;
}

// Whether glGenerateMipmap with this base level gives a level of the image's size, as the texture is now.
bool IsMipmapOf(const UlxTextureObject& texture, u32 baseLevel, const UlxSubResource& image) {
    const UlxSubResource* base = texture.Image(baseLevel);
    // Generation fills the levels above the base up to the maximum level, and no others. The check
    // also has to come before the shift below, where the unsigned difference of the levels would
    // wrap for an image beneath the base.
    if (!base || image.level <= baseLevel || image.level > texture.maxLevel) return false;
    // Halves once for each level above the base, but not below 1. From base level 1 to level 4 a
    // width of 100 becomes 100 >> 3 = 12, and a height of 5 becomes 1 instead of 0.
    const auto reduced = [&](u32 size) { return std::max(size >> (image.level - baseLevel), 1u); };
    // Only a 3D texture gets shallower with each level; the depth of an array is its number of
    // layers, which every level keeps.
    return image.width == reduced(base->width) && image.height == reduced(base->height) &&
           image.depth ==
               (texture.dimension == UlxDimensionType::Tex3D ? reduced(base->depth) : base->depth) &&
           image.format == base->format;
}

// The call that makes the storage of an immutable texture, where none is known.
JormStorageInfo StorageOf(const UlxTextureObject& texture) {
    using enum UlxLogCall;
    constexpr UlxLogCall kCalls[2][2] = {{GlTexStorage2D, GlTexStorage3D},
                                         {GlTexStorage2DMultisample, GlTexStorage3DMultisample}};
    // An immutable texture has its level 0 from the moment its storage is made, so the image is
    // used without a check. Don't call this for a mutable texture.
    const UlxSubResource& image = *texture.Image(0);
    // A cube map gets all six faces from one glTexStorage2D, so it counts as having no layers
    // here.
    const bool hasLayers = UlxHasLayers(texture.dimension) && texture.dimension != UlxDimensionType::CubeMap;
    // Any sample count other than zero selects the multisampled calls. WriteTextureStorage passes
    // them the samples but not the levels, and the other calls the levels but not the samples.
    return {.call = kCalls[image.samples != 0][hasLayers],
            .levels = i32(texture.immutableLevels),
            .samples = i32(image.samples),
            .internalFormat = GLenum(image.format.internalFormat),
            .width = i32(image.width),
            .height = i32(image.height),
            .depth = i32(image.depth),
            .fixedSampleLocations = GL_TRUE};
}

// External textures start with other values than the rest: without mipmaps in the filter and
// clamped to the edge. With the general defaults, WriteTextureStates would write parameters that
// nobody has changed and leave out some that were.
UlxTexParamsValue InitialValue(GLenum target, GLenum parameter) {
    UlxTexParamsValue value;
    UlxTextureObject::GetDefaultState(parameter, &value);
    if (target != GL_TEXTURE_EXTERNAL_OES) return value;
    if (parameter == GL_TEXTURE_MIN_FILTER) value.u[0] = GL_LINEAR;
    if (parameter == GL_TEXTURE_WRAP_S || parameter == GL_TEXTURE_WRAP_T || parameter == GL_TEXTURE_WRAP_R)
        value.u[0] = GL_CLAMP_TO_EDGE;
    return value;
}

// An object of the table that shows the image; 0 if there is none.
template <class Info>
GLuint NameShowing(UlxLogIdHashTable<Info>& table, EGLImageKHR image) {
    for (GLuint name : table) {
        // A name can be in the table without any info, so the pointer is tested before the image
        // is compared.
        const Info* info = table.GetInfo(name);
        if (info && info->eglImage == image) return name;
    }
    return 0;
}

}  // namespace

void JormContextSnapshot::WriteGlTextures() const {
    for (GLuint name : own.shared->textures) {
        if (name == 0) continue;  // stands for all default textures
        // The tracked name is looked up in the share group, and the reference is held while the
        // texture is written.
        const auto texture = context->shareGroup->textures->Acquire<UlxTextureObject>(context, name);
        if (texture) {
            WriteGlTexture(name, *texture, own.shared->textures.GetInfo(name));
            WriteObjectLabel(GL_TEXTURE, name);
        } else {
            // The application has generated this name but not bound it yet, so there is no object
            // to fill. Reserving it in the replay keeps a later glGenTextures from handing it out
            // for another texture.
            Record::GlGenTextures(dispatch, 1, &name);
        }
    }
}

void JormContextSnapshot::WriteGlTexture(GLuint name, const UlxTextureObject& texture,
                                         const JormTextureInfo* info) const {
    const GLenum target = UlxDimensionTypeToUlxTextureType(texture.dimension);
    Record::GlGenTextures(dispatch, 1, &name);
    // The first bind gives the new name its type, and the calls of WriteBoundTexture act on
    // whatever is bound to the target.
    Record::GlBindTexture(dispatch, target, name);
    WriteBoundTexture(target, texture, info);
    // Comes after WriteBoundTexture, which writes the foveation bits along with the other
    // parameters. These calls take the texture's name instead of its target.
    WriteFocalPoints(name, texture);
    // Frees the target again. WriteDefaultTextures relies on it: with this texture still bound,
    // its calls would change this one instead of the default texture.
    Record::GlBindTexture(dispatch, target, 0);
}

// Those that have no name of their own are bound in the replay as long as no other is.
void JormContextSnapshot::WriteDefaultTextures() const {
    for (const UlxTextureObject* texture : context->defaultTextures) {
        // Without tracked info each image is uploaded in a format of its own, as UploadOf chooses
        // it.
        if (texture)
            WriteBoundTexture(UlxDimensionTypeToUlxTextureType(texture->dimension), *texture, nullptr);
    }
}

void JormContextSnapshot::WriteBoundTexture(GLenum target, const UlxTextureObject& texture,
                                            const JormTextureInfo* info) const {
    const DefaultUnpacking unpacking(context->api);
    // Leaves before the parameters are written, since GL has none for a buffer texture.
    if (target == GL_TEXTURE_BUFFER) return WriteTextureBuffer(texture);
    // The parameters go ahead of the storage because tiling and protection have to be known when
    // the storage is made. WriteTextureImages may move the base level afterwards and puts it back
    // itself.
    WriteTextureStates(target, texture);
    if (texture.immutable) {
        // The tracked call is preferred, as it has exactly what the application asked for.
        // StorageOf can only derive a call from the texture as it is now.
        const bool isKnown = info && info->storage.call != UlxLogCall::None;
        WriteTextureStorage(target, texture, isKnown ? info->storage : StorageOf(texture));
    } else if (target != GL_TEXTURE_EXTERNAL_OES && !(info && info->eglImage)) {
        WriteTextureImages(target, texture, info);
    }
}

// A texture of the whole buffer grows with it, and may have been made before the buffer's storage.
void JormContextSnapshot::WriteTextureBuffer(const UlxTextureObject& texture) const {
    const GLuint buffer = NameOf(texture.buffer);
    const GLenum format = GLenum(texture.bufferFormat.internalFormat);
    // With no buffer attached, the texture is left as the bind has made it.
    if (buffer == 0) return;
    if (texture.bufferWhole) {
        Record::GlTexBufferEXT(dispatch, GL_TEXTURE_BUFFER, format, buffer);
    } else {
        // A range keeps its offset and size even if the buffer is given other storage later.
        Record::GlTexBufferRangeEXT(dispatch, GL_TEXTURE_BUFFER, format, buffer, texture.bufferOffset,
                                    texture.BufferTextureSize());
    }
}

// Needs the names from WriteGlTextures and the EGL images themselves to be in the replay already.
// It goes by the tracked info, so ForgetLeftEglImages has to have cleared the entries of textures
// that have storage of their own by now.
void JormContextSnapshot::WriteGlEglImageTextures() const {
    for (GLuint name : own.shared->textures) {
        const JormTextureInfo* info = own.shared->textures.GetInfo(name);
        if (!info || !info->eglImage) continue;
        const auto texture = context->shareGroup->textures->Acquire<UlxTextureObject>(context, name);
        // A tracked name may have no texture object left in the share group.
        if (!texture) continue;
        const GLenum target = UlxDimensionTypeToUlxTextureType(texture->dimension);
        Record::GlBindTexture(dispatch, target, name);
        Record::GlEGLImageTargetTexture2DOES(dispatch, target, info->eglImage);
        // The API state binds only what isn't a default texture.
        Record::GlBindTexture(dispatch, target, 0);
    }
    for (GLuint name : own.shared->renderbuffers) {
        const JormRenderbufferInfo* info = own.shared->renderbuffers.GetInfo(name);
        if (!info || !info->eglImage) continue;
        Record::GlBindRenderbuffer(dispatch, GL_RENDERBUFFER, name);
        Record::GlEGLImageTargetRenderbufferStorageOES(dispatch, GL_RENDERBUFFER, info->eglImage);
    }
}

// A texture leaves its EGL image when the application gives it other storage, but the tracked info
// still names the image. Unless this runs before the textures are written, WriteBoundTexture
// leaves out the new images and WriteGlEglImageTextures attaches the old one.
void JormContextSnapshot::ForgetLeftEglImages(UlxLogTraceInfo& traceInfo) const {
    if (!own.shared) return;
    for (GLuint name : own.shared->textures) {
        JormTextureInfo* info = own.shared->textures.GetInfo(name);
        if (!info || !info->eglImage) continue;
        const auto texture = context->shareGroup->textures->Acquire<UlxTextureObject>(context, name);
        // Memory of another type than that of external images is the sign of new storage. A
        // texture without any resource gives no such sign, so its entry stays.
        if (texture && texture->resource && texture->resource->memoryType != UlxMemType::GLTextureExternal)
            traceInfo.SetEglImage(*info, nullptr);
    }
}

// Tells whether a replay can make the EGL image from the object that it was made from. If it
// can't, the pixels have to come from a copy, as WriteCopyOf writes it.
bool JormContextSnapshot::HasSourceOf(const JormImageInfo& image) const {
    if (image.target == EGL_NATIVE_BUFFER_ANDROID) return true;
    // The buffer of an image made from a texture or renderbuffer is a name, which means something
    // only within the share group that it came from.
    if (!own.shared || own.shared != image.shared) return false;
    const UlxShareGroup& group = *context->shareGroup;
    // EGL passes the GL name in the place of a pointer, so this is no address to be followed.
    const GLuint name = GLuint(reinterpret_cast<std::uintptr_t>(image.buffer));
    // What shows an image itself has no storage yet when a replay makes images.
    const auto hasMemory = [&](auto& table, const UlxResource* source) {
        const auto* object = table.GetInfo(name);
        // The name alone isn't enough: the application may have redefined the object or used the
        // name for a new one. Only if one of its slots still has the image's memory is it the
        // source.
        return source && !(object && object->eglImage) && HasMemory(*source, image.memory);
    };
    // Every target other than a renderbuffer and the native buffer above is some kind of texture,
    // a face of a cube map included.
    if (image.target == EGL_GL_RENDERBUFFER_KHR) {
        const auto renderbuffer = group.renderbuffers->Acquire<UlxRenderbufferObject>(context, name);
        return renderbuffer && hasMemory(own.shared->renderbuffers, renderbuffer->resource);
    }
    const auto texture = group.textures->Acquire<UlxTextureObject>(context, name);
    return texture && hasMemory(own.shared->textures, texture->resource) &&
           // A level may have come since that no image can be made beside.
           (texture->IsConsistent(nullptr) || texture->resource->HasSingleMipLevel());
}

// The result has three cases: no value if there is nothing to copy from, 0 if the pixels couldn't
// be read, and otherwise the name of the texture that the replay makes.
std::optional<GLuint> JormContextSnapshot::WriteCopyOf(EGLImageKHR image) const {
    if (!own.shared) return {};
    const UlxShareGroup& group = *context->shareGroup;
    // The application may have destroyed the image itself.
    const EglRef<EglImage> alive = EglDisplay::AcquireOnAnyDisplay<EglImage>(image);
    // These references, and the one to the image above, are held to the end of the function, so
    // that the resource chosen from them stays alive while it is read.
    const auto shownTexture =
        group.textures->Acquire<UlxTextureObject>(context, NameShowing(own.shared->textures, image));
    const auto shownRenderbuffer = group.renderbuffers->Acquire<UlxRenderbufferObject>(
        context, NameShowing(own.shared->renderbuffers, image));
    // The objects that show the image come first, because their resource is there even after the
    // application has destroyed the image. The image itself serves when nothing in this share
    // group shows it.
    UlxResource* pixels = shownTexture        ? shownTexture->resource
                          : shownRenderbuffer ? shownRenderbuffer->resource
                          : alive             ? alive->GetResource()
                                              : nullptr;
    // WriteCopyTexture uses the first image without a check, so its absence has to end here.
    if (!pixels || !pixels->SubResource(0)) return {};
    const GLuint copy = snapshot.GetSpareName(pixels).name;
    const bool isWritten = WriteCopyTexture(copy, pixels);
    // WriteCopyTexture leaves the copy bound. Unbinding it makes the default texture current again
    // for the calls behind.
    Record::GlBindTexture(dispatch, GL_TEXTURE_2D, 0);
    return isWritten ? copy : 0;
}

void JormContextSnapshot::WriteTextureStates(GLenum target, const UlxTextureObject& texture) const {
    for (GLenum parameter : {GL_TEXTURE_BASE_LEVEL,
                             GL_TEXTURE_MAX_LEVEL,
                             GL_TEXTURE_COMPARE_FUNC,
                             GL_TEXTURE_COMPARE_MODE,
                             GL_TEXTURE_MIN_LOD,
                             GL_TEXTURE_MAX_LOD,
                             GL_TEXTURE_SWIZZLE_R,
                             GL_TEXTURE_SWIZZLE_G,
                             GL_TEXTURE_SWIZZLE_B,
                             GL_TEXTURE_SWIZZLE_A,
                             GL_TEXTURE_MIN_FILTER,
                             GL_TEXTURE_MAG_FILTER,
                             GL_TEXTURE_WRAP_S,
                             GL_TEXTURE_WRAP_T,
                             GL_TEXTURE_WRAP_R,
                             GL_TEXTURE_MAX_ANISOTROPY_EXT,
                             GL_TEXTURE_BORDER_COLOR,
                             GL_TEXTURE_SRGB_DECODE_EXT,
                             GL_DEPTH_STENCIL_TEXTURE_MODE,
                             GL_TEXTURE_TILING_EXT,
                             GL_TEXTURE_PROTECTED_EXT,
                             GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN,
                             GL_TEXTURE_FOVEATED_MIN_PIXEL_DENSITY_TOVN}) {
        UlxTexParamsValue value;
        texture.GetState(parameter, &value);
        const UlxTexParamsValue initial = InitialValue(target, parameter);
        // Compares the bits of the whole value, so that all four parts of a border color count. A
        // parameter with its initial value needs no call in the replay, as the texture is new
        // there.
        if (std::ranges::equal(value.u, initial.u)) continue;
        if (parameter == GL_TEXTURE_BORDER_COLOR) {
            Record::GlTexParameterfv(dispatch, target, parameter, value.f);
        } else if (parameter == GL_TEXTURE_MAX_ANISOTROPY_EXT) {
            Record::GlTexParameterf(dispatch, target, parameter, value.f[0]);
        } else {
            // The limits of the level of detail are rounded, with the exact ones behind them.
            GLint integer, initialInteger;
            ConvertFromTexParams(parameter, value, UlxColorIntegers::Pure, &integer);
            ConvertFromTexParams(parameter, initial, UlxColorIntegers::Pure, &initialInteger);
            if (integer == initialInteger) continue;
            Record::GlTexParameteri(dispatch, target, parameter, integer);
            // A limit of 2.5 goes out rounded to an integer and then again as 2.5, while a limit
            // of 2 is exact in the first call and needs no second.
            if (UlxInfoOfTexParam(parameter).value == UlxTexParamInfo::Value::Float &&
                value.f[0] != GLfloat(integer))
                Record::GlTexParameterf(dispatch, target, parameter, value.f[0]);
        }
    }
}

// GL takes them once the texture is foveated.
void JormContextSnapshot::WriteFocalPoints(GLuint name, const UlxTextureObject& texture) const {
    const UlxFoveationState& foveation = texture.foveation;
    // Without foveated layers the count is zero and no call is written.
    for (u32 layer = 0; layer < foveation.layerCount; ++layer) {
        for (u32 i = 0; i < foveation.focalPointCount; ++i) {
            const UlxFoveationState::FocalPoint& point = foveation.layers[layer][i];
            Record::GlTextureFoveationParametersTOVN(dispatch, name, layer, i, point.x, point.y, point.gainX,
                                                     point.gainY, point.foveaArea);
        }
    }
}

void JormContextSnapshot::WriteTextureStorage(GLenum target, const UlxTextureObject& texture,
                                              const JormStorageInfo& storage) const {
    // Binds the members by their position, so this list has to follow the order in
    // JormStorageInfo. Swapping two members of the same type there would still compile, and
    // exchange for example width and height here.
    const auto& [call, levels, samples, format, width, height, depth, fixed] = storage;
    if (call == UlxLogCall::GlTexStorage2DMultisample) {
        Record::GlTexStorage2DMultisample(dispatch, target, samples, format, width, height, fixed);
        // GL has no upload into several samples, so the pixels go into the stream as metadata
        // instead of calls.
        return WriteMultisampledData(target, texture);
    }
    if (call == UlxLogCall::GlTexStorage3DMultisample) {
        Record::GlTexStorage3DMultisample(dispatch, target, samples, format, width, height, depth, fixed);
        return WriteMultisampledData(target, texture);
    }
    if (call == UlxLogCall::GlTexStorage2D) {
        Record::GlTexStorage2D(dispatch, target, levels, format, width, height);
    } else {
        // Whatever is none of the calls above ends here. WriteBoundTexture therefore has to
        // replace a storage whose call is None before it comes this far.
        Record::GlTexStorage3D(dispatch, target, levels, format, width, height, depth);
    }
    // The storage of an immutable texture can be filled but not defined again, hence the
    // TexSubImage calls.
    ForEachImage(texture, [&](const UlxSubResource& image) {
        WriteTextureData(texture, UploadOf(target, texture, image, /*intoStorage=*/true));
    });
}

// The calls that have defined the images of a mutable texture, with the pixels that the images have now.
void JormContextSnapshot::WriteTextureImages(GLenum target, const UlxTextureObject& texture,
                                             const JormTextureInfo* info) const {
    // Finds the image that a tracked call has made, or null if the level has been replaced since
    // and the call no longer describes it. Such a call must not be repeated, for it would bring
    // back the old size or format.
    const auto imageOf = [&](const JormTexSubResInfo& call) {
        const UlxSubResource* image = UlxTexImages::Level(texture, call.target, call.level);
        return call.Describes(context, image) ? image : nullptr;
    };
    // Whether glGenerateMipmap is repeated for this call, and whether that gives the image its size.
    const auto generatesMipmaps = [&](const JormTexSubResInfo& call) {
        // The base level is the one at the time of the call and may differ from the texture's
        // present one. All three conditions are needed, or the replay would run glGenerateMipmap
        // where GL refuses it.
        return call.mipmapsGenerated && imageOf(call) && CanBeMipmapBase(context, texture, call.baseLevel);
    };
    const auto generates = [&](const JormTexSubResInfo& call, const UlxSubResource& image) {
        return generatesMipmaps(call) && IsMipmapOf(texture, call.baseLevel, image);
    };
    // First what no tracked call accounts for, as the images of glCopyTexImage2D.
    ForEachImage(texture, [&](const UlxSubResource& image) {
        const auto makesImage = [&](const JormTexSubResInfo& call) {
            return imageOf(call) == &image || generates(call, image);
        };
        // These uploads have to precede the tracked calls, because one of them may be the base
        // level that a glGenerateMipmap below starts from. Images that a tracked call or its
        // mipmaps will make are left to the second loop.
        if (!info || !info->subResources.FindIf(makesImage))
            WriteTextureData(texture, UploadOf(target, texture, image));
    });
    if (!info) return;

    bool baseLevelChanged = false;
    for (const JormTexSubResInfo* call : info->subResources) {
        if (!imageOf(*call)) continue;
        WriteTextureData(texture, *call);
        if (!generatesMipmaps(*call)) continue;
        // glGenerateMipmap starts from the current base level, so the one that the call had is set
        // first.
        Record::GlTexParameteri(dispatch, target, GL_TEXTURE_BASE_LEVEL, call->baseLevel);
        Record::GlGenerateMipmap(dispatch, target);
        baseLevelChanged = true;
    }
    // Without generated mipmaps each image has its present pixels already, from one of the two
    // loops above.
    if (!baseLevelChanged) return;
    // Puts back the level that WriteTextureStates had written or left at its initial value.
    Record::GlTexParameteri(dispatch, target, GL_TEXTURE_BASE_LEVEL, texture.baseLevel);
    // The application may have changed the mipmaps since, by rendering or by a part of an upload, or put
    // other images in their place.
    ForEachImage(texture, [&](const UlxSubResource& image) {
        const auto generatesImage = [&](const JormTexSubResInfo& call) { return generates(call, image); };
        const auto generatesLevel = [&](const JormTexSubResInfo& call) {
            return image.level > call.baseLevel && generatesMipmaps(call);
        };
        // Only levels above a base that has been repeated can have been overwritten by the
        // generation. The rest keep what was uploaded.
        if (info->subResources.FindIf(generatesLevel)) {
            // Decides between filling the generated level and defining another. With a base of 64
            // pixels at level 0, a level 2 of 16 pixels is filled in place; if the application has
            // put one of 20 there, glTexImage has to define it with that size.
            const bool isMipmap = info->subResources.FindIf(generatesImage);
            WriteTextureData(texture, UploadOf(target, texture, image, /*intoStorage=*/isMipmap));
        }
    });
}

void JormContextSnapshot::WriteTextureData(const UlxTextureObject& texture,
                                           const JormTexSubResInfo& info) const {
    // The callers have made sure that this image exists. The target names the face of a cube map,
    // so target and level together lead to one image.
    const UlxSubResource& image = *UlxTexImages::Level(texture, info.target, info.level);
    const JormArray<u8> pixels = ReadClientPixels(context, texture.resource, image, info.format, info.type);
    // Each upload call begins with the target and the level and ends with the data. The cases
    // below give only what lies between: for the parts of an image zero offsets, since the whole
    // level is written, and for compressed ones the size of the data.
    const auto upload = [&](auto* command, auto... arguments) {
        command(dispatch, info.target, info.level, arguments..., pixels.Data());
    };
    const GLenum internalFormat = info.internalFormat;
    const GLsizei width = info.width, height = info.height, depth = info.depth;
    constexpr GLint kBorder = 0;
    using enum UlxLogCall;
    // The OES variants of the 3D calls are written as the core ones, which take the same
    // arguments.
    switch (info.call) {
        case GlTexImage2D:
            return upload(Record::GlTexImage2D, internalFormat, width, height, kBorder, info.format,
                          info.type);
        case GlTexImage3D:
        case GlTexImage3DOES:
            return upload(Record::GlTexImage3D, internalFormat, width, height, depth, kBorder, info.format,
                          info.type);
        case GlTexSubImage2D:
            return upload(Record::GlTexSubImage2D, 0, 0, width, height, info.format, info.type);
        case GlTexSubImage3D:
            return upload(Record::GlTexSubImage3D, 0, 0, 0, width, height, depth, info.format, info.type);
        case GlCompressedTexImage2D:
            return upload(Record::GlCompressedTexImage2D, internalFormat, width, height, kBorder,
                          pixels.Count());
        case GlCompressedTexImage3D:
        case GlCompressedTexImage3DOES:
            return upload(Record::GlCompressedTexImage3D, internalFormat, width, height, depth, kBorder,
                          pixels.Count());
        case GlCompressedTexSubImage2D:
            // A compressed part takes the internal format where an uncompressed one has format and
            // type.
            return upload(Record::GlCompressedTexSubImage2D, 0, 0, width, height, internalFormat,
                          pixels.Count());
        case GlCompressedTexSubImage3D:
            return upload(Record::GlCompressedTexSubImage3D, 0, 0, 0, width, height, depth, internalFormat,
                          pixels.Count());
        // A tracked call that uploads nothing leads to no call here.
        default:
            return;
    }
}

// A texture with the pixels of the resource's first image, which stays bound. False when they can't be had.
bool JormContextSnapshot::WriteCopyTexture(GLuint name, UlxResource* resource) const {
    // Its callers come from outside WriteBoundTexture, so the default unpacking is set up here.
    const DefaultUnpacking unpacking(context->api);
    const UlxSubResource& image = *resource->SubResource(0);
    const GLenum format = ClientFormat(image), type = UploadType(image);
    const GLsizei width = image.width, height = image.height;
    const JormArray<u8> pixels = ReadClientPixels(context, resource, image, format, type);
    // Leaves before anything is recorded, so a caller has no half-made texture to delete in the
    // replay.
    if (!pixels) return false;
    Record::GlGenTextures(dispatch, 1, &name);
    Record::GlBindTexture(dispatch, GL_TEXTURE_2D, name);
    const GLenum internalFormat = GLenum(image.format.internalFormat);
    if (UlxFormatUtils::IsGlUnsizedFormat(image.format.internalFormat)) {  // which glTexStorage2D refuses
        // For an unsized internal format OpenGL ES wants the same value as the format, which is
        // why it is passed twice.
        Record::GlTexImage2D(dispatch, GL_TEXTURE_2D, 0, GLint(internalFormat), width, height, 0,
                             internalFormat, type, pixels.Data());
        return true;
    }
    Record::GlTexStorage2D(dispatch, GL_TEXTURE_2D, 1, internalFormat, width, height);
    if (IsCompressed(image)) {
        Record::GlCompressedTexSubImage2D(dispatch, GL_TEXTURE_2D, 0, 0, 0, width, height, internalFormat,
                                          pixels.Count(), pixels.Data());
    } else {
        Record::GlTexSubImage2D(dispatch, GL_TEXTURE_2D, 0, 0, 0, width, height, format, type, pixels.Data());
    }
    return true;
}

// No call uploads into a renderbuffer, so a replay copies the pixels from a texture.
void JormContextSnapshot::WriteRenderbufferData(GLuint name, UlxResource* resource) const {
    // The resource has to have a first image; only its memory and samples are checked below.
    const UlxSubResource& image = *resource->SubResource(0);
    // What was never rendered to has no memory, and into several samples nothing can be copied.
    if (image.samples != 0 || !resource->GfxMem(0)) return;
    GLuint texture = kJormScratchName;
    // If the pixels can't be had, no call has been written yet and the renderbuffer keeps
    // undefined contents in the replay.
    if (!WriteCopyTexture(texture, resource)) return;

    const GLenum format = ClientFormat(image);
    const GLsizei width = image.width, height = image.height;
    // Color is the case for every format that the tests below don't name. The attachment point and
    // the buffers of the blit have to match, or the blit would copy nothing.
    GLenum point = GL_COLOR_ATTACHMENT0;
    GLbitfield buffers = GL_COLOR_BUFFER_BIT;
    if (format == GL_DEPTH_COMPONENT) {
        point = GL_DEPTH_ATTACHMENT;
        buffers = GL_DEPTH_BUFFER_BIT;
    } else if (format == GL_STENCIL_INDEX) {
        point = GL_STENCIL_ATTACHMENT;
        buffers = GL_STENCIL_BUFFER_BIT;
    } else if (format == GL_DEPTH_STENCIL) {
        point = GL_DEPTH_STENCIL_ATTACHMENT;
        buffers = GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT;
    }
    // A blit needs a source and a destination, thus two names. The first equals that of the
    // scratch texture, which does no harm as textures and framebuffers are named separately.
    GLuint framebuffers[] = {kJormScratchName, kJormScratchName - 1};
    Record::GlGenFramebuffers(dispatch, 2, framebuffers);
    Record::GlBindFramebuffer(dispatch, GL_READ_FRAMEBUFFER, framebuffers[0]);
    Record::GlFramebufferTexture2D(dispatch, GL_READ_FRAMEBUFFER, point, GL_TEXTURE_2D, texture, 0);
    Record::GlBindFramebuffer(dispatch, GL_DRAW_FRAMEBUFFER, framebuffers[1]);
    Record::GlFramebufferRenderbuffer(dispatch, GL_DRAW_FRAMEBUFFER, point, GL_RENDERBUFFER, name);
    // Both rectangles are the same, so nothing is scaled. GL allows no filter but GL_NEAREST once
    // depth or stencil is copied.
    Record::GlBlitFramebuffer(dispatch, 0, 0, width, height, 0, 0, width, height, buffers, GL_NEAREST);
    // GL_FRAMEBUFFER unbinds the read and the draw framebuffer at once, before both are deleted.
    Record::GlBindFramebuffer(dispatch, GL_FRAMEBUFFER, 0);
    Record::GlDeleteFramebuffers(dispatch, 2, framebuffers);
    Record::GlBindTexture(dispatch, GL_TEXTURE_2D, 0);
    Record::GlDeleteTextures(dispatch, 1, &texture);
}

// --- Pixels that no call can load

void JormContextSnapshot::WriteMultisampledData(GLenum target, const UlxTextureObject& texture) const {
    const UlxSubResource* image = texture.Image(0);
    if (!image) return;
    // Uses ClientType where uploads use UploadType: these pixels go into metadata, so the limit on
    // stencil uploads doesn't apply.
    const GLenum format = ClientFormat(*image), type = ClientType(*image);
    const JormArray<u8> pixels = ReadClientPixels(context, texture.resource, *image, format, type);
    const u32 size = pixels.Count();
    // A deleted texture can live on while something still uses it, but its name may belong to
    // another by now. It is then known by a spare name.
    const GLuint name = texture.Deleted() ? snapshot.GetSpareName(&texture).name : texture.Name();
    JormMetadata record;
    // The last two values are the bytes of one layer and of all. With 4 layers in 4096 bytes they
    // are 1024 and 4096; without layers the first is 0.
    JormMetadataStream& stream = JormBeginMetadata(
        record, JormMetadataCommand::MultisampledTexture,
        {target, name, image->width, image->height, image->depth, u32(image->format.internalFormat), format,
         type, UlxHasLayers(texture.dimension) ? size / image->depth : 0, size});
    // The record is written only once it is complete, so a replay doesn't meet a header whose
    // pixels are absent.
    if (!pixels || !stream.EnsureSpace(size)) return;
    stream.AppendData(pixels.Data(), size);
    snapshot.WriteMetadata(record);
}

// `keepsContents`: the surface's pixels outlast a swap. Another window that hasn't been rendered to since its
// last swap has none, and taking its next buffer now would show in the buffer's age and size.
void JormContextSnapshot::WriteDefaultFrameBufferData(bool keepsContents) const {
    if (!context->drawSurface) return;
    if (!keepsContents && !context->backBuffers->IsAcquired(UlxSurfaceSide::Draw)) return;
    // There may be no buffer to be had from the window, and then there are no pixels to keep.
    if (!context->backBuffers->AcquireBackBuffer(UlxSurfaceSide::Draw)) return;
    // The new buffer doesn't have the contents of the previous frame until they are copied into
    // it. Reading before that would miss what the surface should have kept.
    if (context->backBuffers->IsPreservationDue())
        context->backBuffers->PreserveBackBufferViaBlt(UlxSurfaceSide::Draw, false);
    // Looked up after the acquisition, so that the attachments are those of the buffer just
    // acquired.
    const UlxFramebufferObject& framebuffer = *UlxBindings::DefaultFbo(context, GL_DRAW_FRAMEBUFFER);
    WriteResourceMetaData(framebuffer.attachments[0], JormMetadataCommand::SurfaceColor);
    WriteResourceMetaData(framebuffer.Depth(), JormMetadataCommand::SurfaceDepth);
    WriteResourceMetaData(framebuffer.Stencil(), JormMetadataCommand::SurfaceStencil);
}

// In the image's own pixel format, upright and with the bottom row first.
void JormContextSnapshot::WriteResourceMetaData(const UlxFramebufferAttachment& attachment,
                                                JormMetadataCommand command) const {
    const UlxSubResource* image = attachment.SubResource();
    // An attachment may be absent, as depth often is, or have no memory because nothing was
    // rendered to it. In both cases no record is written.
    if (!image || !attachment.resource->GfxMem(attachment.slot)) return;
    const u32 width = image->WholeBox().Width(), height = image->WholeBox().Height();
    // Rows follow each other without padding, unlike those of ReadClientPixels: 3 pixels of 4
    // bytes take 12 bytes and of 2 bytes 6, not 8.
    const u32 rowPitch = width * UlxElementSize(image->format.pixelFormat);
    const JormArray<u8> pixels =
        ReadBack(context, {.source = attachment.resource, .slot = attachment.slot, .fromWindow = true},
                 {width, height, 1, rowPitch, height, &image->format}, u64(rowPitch) * height);
    const u32 size = pixels.Count();
    JormMetadata record;
    // The ids of the display and the surface tell a replay which window the pixels belong to, as
    // the default framebuffer has no name that could.
    JormMetadataStream& stream =
        JormBeginMetadata(record, command,
                          {snapshot.CaptureId(own.display), snapshot.CaptureId(own.draw), width, height,
                           ClientFormat(*image), ClientType(*image), size});
    // Here too a record without its pixels is dropped as a whole.
    if (!pixels || !stream.EnsureSpace(size)) return;
    stream.AppendData(pixels.Data(), size);
    snapshot.WriteMetadata(record);
}
