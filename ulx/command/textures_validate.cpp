// The checks of texture names and bindings, and of the commands that give levels their storage and pixels.

#include <algorithm>

#include "ulx/command/imagechecks.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/transfer/ulxpixeltransfer.h"
#include "ulx/util/ulxrounding.h"
#include "ulx/util/ulxthreads.h"

namespace {

using Data = UlxTexImageCheck::Data;
using Formats = UlxFormatUtils;

// The largest side of level 0 that the image commands can specify.
u32 SizeLimit(const UlxSettings& settings, UlxDimensionType dimension) {
    switch (dimension) {
        case UlxDimensionType::Tex2D:
        case UlxDimensionType::Tex2DArray:
        case UlxDimensionType::External:
            return settings.maxTextureSize;
        case UlxDimensionType::CubeMap:
        case UlxDimensionType::CubeMapArray:
            return settings.maxCubeMapTextureSize;
        case UlxDimensionType::Tex3D:
            return settings.max3dTextureSize;
        // Dimensions without a case have a limit of 0, so no level with a real size fits them.
        // This is how a target that passes Check2DImage can still be turned down.
        default:
            return 0;
    }
}

// Judges a level that is about to be defined, by the texture's dimension and the device limits.
// Storage that the texture already has doesn't matter, unless it is immutable. TexStorage calls
// come through here as well, for their level 0.
UlxStatus CheckNewLevel(UlxContext* context, const UlxTextureObject& texture, const UlxTexImageDesc& image) {
    const UlxSettings& settings = *context->settings;
    const UlxDimensionType dimension = texture.dimension;
    // TexImageValidate has already refused regions that don't fit into an i32 range, so these
    // values aren't negative.
    const u32 width = image.region.width, height = image.region.height, depth = image.region.depth;
    ULX_REFUSE_IF(texture.immutable, InvalidOperation, "unable to create level with an immutable texture");
    const bool isCube = dimension == UlxDimensionType::CubeMap || dimension == UlxDimensionType::CubeMapArray;
    // The faces of a cube have to be square, in cube map arrays too.
    ULX_REFUSE_IF(isCube && width != height, InvalidValue,
                  "dimension type is a cubemap and the texture must be a square");

    // Each level halves the limit: with a limit of 16384, level 3 may be 2048 wide. The shift is
    // well defined because TexImageValidate has already held the level against the same limit.
    const u32 limit = SizeLimit(settings, dimension) >> image.level;
    bool tooDeep = false;
    // A volume shrinks in depth along with its sides, so it uses the shifted limit. The layers of
    // an array stay the same on every level and are compared with a limit that isn't shifted.
    if (dimension == UlxDimensionType::Tex3D) tooDeep = depth > limit;
    if (dimension == UlxDimensionType::Tex2DArray) tooDeep = depth > settings.maxArrayTextureLayers;
    if (dimension == UlxDimensionType::CubeMapArray) {
        // The depth of a cube map array counts faces, not cubes, so it must be a multiple of six:
        // 12 makes two cubes, while 13 leaves a remainder of 1 and is refused.
        tooDeep = depth % kUlxCubemapFaces != 0 || depth / kUlxCubemapFaces >= settings.textureSliceLimit;
    }
    ULX_REFUSE_IF(width > limit || height > limit || tooDeep, InvalidValue,
                  "the new level exceeds the max dimensions");
    return UlxStatus::Ok;
}

// Whether compressed data for a part of a level replaces whole blocks of it.
bool IsBlockAligned(const UlxTexRegion& region, const UlxSubResource& level) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(level.format.pixelFormat);
    // The level's size needn't be a multiple of the block size, so reaching its edge excuses a
    // last block that is only partly used.
    const bool atRight = u32(region.x + region.width) == level.width;
    const bool atBottom = u32(region.y + region.height) == level.height;
    // Take blocks of 4 and a level 10 wide. From 8, a width of 2 passes because it ends at the
    // edge; from 0 it doesn't. In the corner, start 5 with size 5 touches two blocks and has data
    // for two, so it passes. Start 6 with size 4 also touches two, but has data for one, and
    // fails.
    const auto fits = [&](u32 start, u32 size, u32 block, bool atEdge) {
        if (start % block == 0) return size % block == 0 || atEdge;
        // A region in the corner may begin within a block, if its data has all the blocks that it touches.
        return atRight && atBottom &&
               UlxDivideRoundUp(start % block + size, block) == UlxDivideRoundUp(size, block);
    };
    // Width and height are tested one by one, but both edges are known to each test, as the corner
    // rule needs them together. The z range isn't looked at.
    return fits(region.x, region.width, info.blockWidth, atRight) &&
           fits(region.y, region.height, info.blockHeight, atBottom);
}

// Judges a change to a level that exists. It also hands back the format of that level, which the
// later checks of the data compare with what the caller passed.
UlxStatus CheckUpdate(UlxContext* context, const UlxTextureObject& texture, const UlxTexImageCheck& check,
                      UlxFormat* format) {
    const UlxTexRegion& region = check.image.region;
    // Another context may be moving the image, or giving the texture other storage.
    const UlxMutexLock lock(context->shareGroup->mutex);
    // A texture that was bound but never given an image has no resource yet.
    ULX_REFUSE_IF(!texture.resource, InvalidOperation, "texture resource is NULL, no level was specifed");
    // The target is needed besides the level number, because for a cube map it names the face.
    const UlxSubResource* level = UlxTexImages::Level(texture, check.image.target, check.image.level);
    ULX_REFUSE_IF(!level || !level->IsDefined(), InvalidOperation,
                  "texture resource sub resource is not specified");
    // These are the true bounds of the level. The earlier test in TexImageValidate was against the
    // range of an i32 and knew nothing of this texture.
    ULX_REFUSE_IF(!region.FitsIn(*level), InvalidValue,
                  "texture level created is outside the texture bounds");

    *format = level->format;
    const UlxBox whole = {0, 0, 0, i32(level->width), i32(level->height), i32(level->depth)};
    // Pixels can replace any part of a level, so what follows concerns compressed data. Replacing
    // the whole level is fine for any compressed format, since no block is left half old and half
    // new.
    if (check.data != Data::Compressed || region.Box() == whole) return UlxStatus::Ok;
    // Partial updates are kept to ETC2, EAC and 2D ASTC. Levels in other compressed formats can
    // only be replaced whole.
    ULX_REFUSE_IF(!Formats::IsGlEtc2EacCompressedFormat(format->internalFormat) &&
                      !Formats::IsGlAstcCompressed2DFormat(format->internalFormat),
                  InvalidOperation, "sub resource do not match texture bound update region");
    ULX_REFUSE_IF(!IsBlockAligned(region, *level), InvalidOperation,
                  "compressed texture format is not aligned properly to texture bounds and widths/heights do "
                  "not match the update region");
    return UlxStatus::Ok;
}

// Works out the format of a new level from the client's format and type together with the internal
// format. If no sized format results, the combination can't be stored and the command is refused.
// The pixel path and the compressed path share this.
UlxStatus ResolveNewFormat(UlxContext* context, const UlxTexImageDesc& image, UlxFormat* format) {
    *format = UlxResolveFormat(context, {image.format, image.type, image.internalFormat});
    ULX_REFUSE_IF(format->sizedInternalFormat == UlxInternalFormat::None, InvalidOperation,
                  "there is no internal format specified");
    return UlxStatus::Ok;
}

// `format` is that of the level: it comes in for an update, and goes out for a new one.
UlxStatus CheckCompressedData(UlxContext* context, const UlxTexImageCheck& check, UlxFormat* format) {
    const UlxTexImageDesc& image = check.image;
    // Comes first so that an enum which isn't a compressed format gives InvalidEnum, and not the
    // InvalidOperation of the comparison below.
    ULX_REFUSE_IF(!Formats::IsGlCompressedFormat(context->settings, image.internalFormat), InvalidEnum,
                  "compressed internal format is an invalid enum");
    // For an update this is skipped, because CheckUpdate has already filled in the format of the
    // level.
    if (image.defineLevel) ULX_TRY(ResolveNewFormat(context, image, format));
    // Compressed blocks aren't converted on upload, so an update must name exactly the format that
    // the level has.
    ULX_REFUSE_IF(format->internalFormat != image.internalFormat, InvalidOperation,
                  "compressed internal formats do not match");
    // Immutable storage also gets here, with Data::None, and has no data whose size could be
    // wrong. A negative size is caught first, before it is passed on to the comparison with the
    // size that the format and region need.
    ULX_REFUSE_IF(check.data == Data::Compressed &&
                      (check.imageSize < 0 ||
                       !Formats::IsGlCompressedBufferSizeValid(format, check.imageSize, image.region.width,
                                                               image.region.height, image.region.depth)),
                  InvalidValue, "image size is invalid for compressed texture");
    return UlxStatus::Ok;
}

// `format` is that of the level: it comes in for an update, and goes out for a new one.
UlxStatus CheckPixelData(UlxContext* context, const UlxTexImageCheck& check, UlxFormat* format) {
    // Immutable storage comes without a client format and type, and the tests below would refuse
    // it. It gets a pair that goes with its internal format, in a copy, so the caller's
    // description doesn't change.
    const UlxTexImageDesc image = check.data == Data::None ? check.image.WithOwnClientFormat() : check.image;
    // An update names no internal format, so this is for new levels. The error is InvalidValue,
    // unlike that for a bad client format or type below.
    ULX_REFUSE_IF(image.defineLevel && !Formats::IsGlTextureInternalFormat(image.internalFormat),
                  InvalidValue, "non-compressed internal format is invalid");
    // Has to come before the format is resolved, so that an unknown enum gives InvalidEnum and not
    // a failed combination.
    ULX_REFUSE_IF(!Formats::IsGLPixFormat(image.format) || !Formats::IsGlPixType(image.type), InvalidEnum,
                  "pixel buffer format or pixel type is an invalid enum");
    if (image.defineLevel) ULX_TRY(ResolveNewFormat(context, image, format));
    // Here `format` is set on both paths: by CheckUpdate for an update and by the line above for a
    // new level. The last two arguments tell the test which of the two it is and whether there is
    // data at all.
    ULX_REFUSE_IF(!Formats::IsGlTextureFormatCombinationValid(
                      context->settings, format, UlxTextureTypeToUlxDimensionType(image.target), image.format,
                      image.type, !image.defineLevel, check.data == Data::None),
                  InvalidOperation, "pixel buffer format is not compatible with level format");
    return UlxStatus::Ok;
}

// Makes sure that an upload from a bound unpack buffer stays within that buffer. In that case
// `image.data` isn't an address but an offset in bytes.
UlxStatus CheckUnpackBuffer(UlxContext* context, const UlxTexImageDesc& image, const UlxFormat& levelFormat) {
    const UlxBufferObject* buffer = UlxPixelBuffer(context, UlxPixelStoreTarget::Unpack);
    // Without a buffer the data is in client memory, whose size GL isn't told, so there is nothing
    // to compare.
    if (!buffer) return UlxStatus::Ok;
    ULX_REFUSE_IF(buffer->acquiredByCl, OutOfMemory, "pixel buffer object is currently acquired by OpenCL");
    // The offset must be a multiple of the element size of the type: for GL_FLOAT, 8 passes and 6
    // is refused. A mapped buffer is refused unless its mapping allows use by GL, which
    // IsLockedByMapping decides.
    ULX_REFUSE_IF(
        buffer->IsLockedByMapping() ||
            !UlxIsAlignedFor(image.type, reinterpret_cast<std::uintptr_t>(image.data)),
        InvalidOperation,
        "offset is negative, offset is not a multiple of elementSize, or the pixel buffer object is mapped");

    // Built from the level's internal format and the client's format and type, as it describes the
    // data in the buffer and not the texture.
    const UlxFormat format = UlxTransferFormat(context, levelFormat.internalFormat, image.format, image.type);
    UlxSurfaceAccessDesc source;
    // The call is made for its return value, the number of bytes that the transfer needs in the
    // buffer; `source` isn't used afterwards. A transfer that ends exactly at the end of the
    // buffer passes.
    ULX_REFUSE_IF(
        GlPixelBufferToUlxSurfaceAccessDesc(context, image.Transfer(&format), &source) > buffer->store.size,
        InvalidOperation, "image size is greater than pixel buffer object size");
    return UlxStatus::Ok;
}

// Targets that the 2D commands know, although they can specify levels for only some of them.
UlxStatus Check2DImage(UlxContext* context, const UlxTexImageCheck& check) {
    const GLenum target = check.image.target;
    // GL_TEXTURE_CUBE_MAP itself isn't in the list, because an image command has to name one face.
    ULX_REFUSE_IF(!UlxIsCubeFaceTarget(target) &&
                      !UlxIsOneOf(target, {GL_TEXTURE_2D, GL_TEXTURE_BUFFER, GL_TEXTURE_CUBE_MAP_ARRAY,
                                           GL_TEXTURE_2D_MULTISAMPLE, GL_TEXTURE_2D_MULTISAMPLE_ARRAY}),
                  InvalidEnum, "texture target %d is an invalid enum", target);
    // A listed target can still fail here, with an error other than InvalidEnum. That difference
    // is the reason for the longer list above.
    return TexImageValidate(context, check);
}

// Runs ahead of TexImageValidate, which looks up the bound texture by its target and relies on the
// target being one that the command knows.
UlxStatus Check3DTarget(UlxContext* context, GLenum target) {
    ULX_REFUSE_IF(!UlxIs3DImageTarget(target), InvalidEnum, "texture target %d is an invalid enum", target);
    return UlxStatus::Ok;
}

// GL_OES_texture_3D knows no cube map arrays.
UlxStatus CheckOesTarget(UlxContext* context, GLenum target) {
    ULX_REFUSE_IF(target != GL_TEXTURE_3D && target != GL_TEXTURE_2D_ARRAY, InvalidEnum,
                  "texture target %d is an invalid enum", target);
    return UlxStatus::Ok;
}

// ETC2 and EAC blocks are flat. They can fill the layers of an array, but not a volume.
bool IsEtc2Volume(GLenum target, GLenum format) {
    return target == GL_TEXTURE_3D && Formats::IsGlEtc2EacCompressedFormat(UlxInternalFormat(format));
}

// The target is tested before the format, so a bad target gives InvalidEnum whatever the format
// is.
UlxStatus CheckCompressed3DTarget(UlxContext* context, GLenum target, GLenum format) {
    ULX_TRY(Check3DTarget(context, target));
    ULX_REFUSE_IF(IsEtc2Volume(target, format), InvalidOperation,
                  "level format %d is not a supported compressed format", format);
    return UlxStatus::Ok;
}

// The same two steps as for the core command, but with the narrower list of targets.
UlxStatus CheckCompressedOesTarget(UlxContext* context, GLenum target, GLenum format) {
    ULX_TRY(CheckOesTarget(context, target));
    ULX_REFUSE_IF(IsEtc2Volume(target, format), InvalidOperation,
                  "internalformat %d is one of the compressed formats and target is not GL_TEXTURE_2D_ARRAY",
                  format);
    return UlxStatus::Ok;
}

// Formats other than ASTC pass untouched. 3D blocks need both a volume and the device setting. 2D
// blocks are free of limits if the HDR extension or 3D ASTC is there; with LDR support alone they
// can't go into a volume.
UlxStatus CheckAstcSupport(UlxContext* context, GLenum target, UlxInternalFormat format) {
    const UlxSettings& settings = *context->settings;
    if (Formats::IsGlAstcCompressed3DFormat(format)) {
        ULX_REFUSE_IF(target != GL_TEXTURE_3D, InvalidOperation,
                      "ASTC 3D texture target must be GL_TEXTURE_3D");
        ULX_REFUSE_IF(!settings.astc3dSupport, InvalidOperation, "ASTC 3D textures are not supported");
    } else if (Formats::IsGlAstcCompressed2DFormat(format) && !settings.glExtKhrTextureCompressionAstcHdr &&
               !settings.astc3dSupport) {
        ULX_REFUSE_IF(!settings.astcLdrSupport, InvalidOperation, "ASTC textures are not supported ");
        ULX_REFUSE_IF(target == GL_TEXTURE_3D, InvalidOperation,
                      "Lower sub-profile (LDR) ASTC does not support 3D textures");
    }
    return UlxStatus::Ok;
}

}  // namespace

// The common path of the image checks, and of immutable storage too. It goes from the bound
// texture to the bounds, the level, the format and at last the unpack buffer. Each step relies on
// the ones before: the level checks need values that aren't negative, and the buffer check needs
// the level's format. When several things are wrong, this order decides which error the caller
// gets.
UlxStatus TexImageValidate(UlxContext* context, const UlxTexImageCheck& check) {
    const UlxTexImageDesc& image = check.image;
    const UlxTextureObject* texture = UlxTexImages::BoundTexture(context, image.target);
    ULX_REFUSE_IF(!texture, OutOfMemory, "ran out of memeory");

    // With bounds this wide, FitsIn tests the region on its own, without regard to the texture.
    // CheckNewLevel and CheckUpdate apply the real limits.
    constexpr u32 kAnySize = std::numeric_limits<i32>::max();
    // The level is held against the largest size of the dimension: if that is 16384, levels 0 to
    // 14 pass. The border is a leftover of older GL and must be 0.
    const bool inBounds = image.region.FitsIn(kAnySize, kAnySize, kAnySize) && check.border == 0 &&
                          UlxIsLevelOf(SizeLimit(*context->settings, texture->dimension), image.level);
    // The problem is reported but the return is put off, because a texture acquired by OpenCL
    // takes precedence: such a call returns InvalidOperation even when its bounds are bad too.
    if (!inBounds)
        ULX_REPORT(InvalidValue, "bounded target %d is outside the texture dimensions", image.target);
    ULX_REFUSE_IF(image.defineLevel && texture->acquiredByCl, InvalidOperation,
                  "texture object at target %d is currently acquired by OpenCL", image.target);
    // Nothing below may run with bad bounds, since CheckNewLevel shifts by the level and reads the
    // sizes as unsigned.
    if (!inBounds) return UlxStatus::InvalidValue;

    // An update fills this in from the level that exists. For a new level it stays empty until the
    // check of the data resolves it, so it isn't to be read before that.
    UlxFormat format;
    ULX_TRY(image.defineLevel ? CheckNewLevel(context, *texture, image)
                              : CheckUpdate(context, *texture, check, &format));
    // With data, the command itself tells which kind it is, so GlTexImage2D with a compressed
    // internal format is still checked as pixels. Immutable storage has one command for both
    // kinds, so there the internal format decides.
    const bool compressed = check.data == Data::None
                                ? Formats::IsGlCompressedFormat(context->settings, image.internalFormat)
                                : check.data == Data::Compressed;
    ULX_TRY(compressed ? CheckCompressedData(context, check, &format)
                       : CheckPixelData(context, check, &format));
    // Immutable storage reads no data, so a buffer bound for unpacking can't make it fail.
    return check.data == Data::None ? UlxStatus::Ok : CheckUnpackBuffer(context, image, format);
}

// Checks a target and level pair without touching a texture. Each target has its own limit: 2D
// textures and cube faces go by their maximum size, while multisample and external textures have
// level 0 alone.
UlxStatus TexTargetLevelParamValidate(UlxContext* context, GLenum target, GLint level) {
    const UlxSettings& settings = *context->settings;
    const bool isFace = UlxIsCubeFaceTarget(target);
    ULX_REFUSE_IF(
        !isFace && !UlxIsOneOf(target, {GL_TEXTURE_2D, GL_TEXTURE_EXTERNAL_OES, GL_TEXTURE_2D_MULTISAMPLE}),
        InvalidEnum,
        "target %d must be a GL_TEXTURE_2D or GL_TEXTURE_2D_MULTISAMPLE or GL_TEXTURE_EXTERNAL_OES if target "
        "%d is not a 2D cube map texture",
        target, target);
    // Tested for all targets at once, so the comparisons below deal with levels of 0 and up.
    ULX_REFUSE_IF(level < 0, InvalidValue, "texture level %d is negative", level);
    // With maxTextureSize at 16384, level 14 is the 1x1 level and passes, and 15 is refused.
    ULX_REFUSE_IF(target == GL_TEXTURE_2D && !UlxIsLevelOf(settings.maxTextureSize, level), InvalidValue,
                  "texture level %d is greater than log base 2 of GL_MAX_TEXTURE_SIZE", level);
    ULX_REFUSE_IF(target == GL_TEXTURE_2D_MULTISAMPLE && level != 0, InvalidValue,
                  "texture level %d must be set to zero with a target set to GL_TARGET_2D_MULTISAMPLE",
                  level);
    // Cube faces have a maximum of their own, which may differ from that of 2D textures.
    ULX_REFUSE_IF(isFace && !UlxIsLevelOf(settings.maxCubeMapTextureSize, level), InvalidValue,
                  "texture level %d is greater than log base 2 of max cube texture size", level);
    ULX_REFUSE_IF(target == GL_TEXTURE_EXTERNAL_OES && level != 0, InvalidValue,
                  "texture level %d must be set to zero with a target set to GL_TEXTURE_EXTERNAL_OES", level);
    return UlxStatus::Ok;
}

// --- Names and bindings

UlxStatus UlxGlCheck::ActiveTexture(UlxContext* context, GLenum texture) {
    // An enum below GL_TEXTURE0 wraps around in the unsigned subtraction and is refused by the
    // same comparison. The limit is the combined number of units that the settings give.
    ULX_REFUSE_IF(texture - GL_TEXTURE0 >= context->settings->CombinedTextureImageUnits(), InvalidEnum,
                  "texture unit %d is an invalid enum", texture);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BindTexture(UlxContext* context, GLenum target, GLuint name) {
    ULX_REFUSE_IF(!UlxIsTextureTarget(target), InvalidEnum, "texture target %d is an invalid enum", target);
    // Name 0 goes with any target, because every dimension has its own default texture.
    if (name == 0) return UlxStatus::Ok;
    bool matches;
    {
        // The lock covers the lookup and the reading of the dimension, so the texture can't be
        // deleted in between. The result leaves the block in `matches`, and the error is raised
        // after the lock is released.
        UlxNamespaceLock lock(*context->shareGroup->textures);
        // A name without an object passes: GlBindTexture will create it with the dimension of this
        // target.
        const auto* texture =
            static_cast<const UlxTextureObject*>(context->shareGroup->textures->Lookup(name));
        matches = !texture || texture->dimension == UlxTextureTypeToUlxDimensionType(target);
    }
    ULX_REFUSE_IF(!matches, InvalidOperation,
                  "texture object %d to bind has a different dimensionality than texture target %d", name,
                  target);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GenTextures(UlxContext* context, GLsizei n, GLuint*) {
    // Zero is allowed and generates nothing.
    ULX_REFUSE_IF(n < 0, InvalidValue, "number of textures to generate %d is negative", n);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::DeleteTextures(UlxContext* context, GLsizei n, const GLuint*) {
    ULX_REFUSE_IF(n < 0, InvalidValue, "the number of textures to delete %d is negative", n);
    return UlxStatus::Ok;
}

// --- Images

UlxStatus UlxGlCheck::TexImage2D(UlxContext* context, GLenum target, GLint level, GLint internalFormat,
                                 GLsizei width, GLsizei height, GLint border, GLenum format, GLenum type,
                                 const void* pixels) {
    // The description is built the same way as in UlxContext::GlTexImage2D, so what is checked
    // here is what the command will carry out. A change to one of them has to be made in the
    // other.
    return Check2DImage(
        context,
        {UlxTexImageDesc::Level2D(target, level, internalFormat, width, height).From(format, type, pixels),
         Data::Pixels, border});
}

UlxStatus UlxGlCheck::TexSubImage2D(UlxContext* context, GLenum target, GLint level, GLint x, GLint y,
                                    GLsizei width, GLsizei height, GLenum format, GLenum type,
                                    const void* pixels) {
    // The kind of data and the border aren't given, so they come from the defaults of
    // UlxTexImageCheck.
    return Check2DImage(
        context, {UlxTexImageDesc::Part2D(target, level, x, y, width, height).From(format, type, pixels)});
}

UlxStatus UlxGlCheck::CompressedTexImage2D(UlxContext* context, GLenum target, GLint level,
                                           GLenum internalFormat, GLsizei width, GLsizei height, GLint border,
                                           GLsizei imageSize, const void* data) {
    return Check2DImage(context, {UlxTexImageDesc::Level2D(target, level, internalFormat, width, height)
                                      .FromBlocks(internalFormat, data),
                                  Data::Compressed, border, imageSize});
}

UlxStatus UlxGlCheck::CompressedTexSubImage2D(UlxContext* context, GLenum target, GLint level, GLint x,
                                              GLint y, GLsizei width, GLsizei height, GLenum format,
                                              GLsizei imageSize, const void* data) {
    // An update has no border, but the 0 is needed to reach the image size, which comes after it
    // in the struct.
    return Check2DImage(context,
                        {UlxTexImageDesc::Part2D(target, level, x, y, width, height).FromBlocks(format, data),
                         Data::Compressed, 0, imageSize});
}

UlxStatus UlxGlCheck::TexImage3D(UlxContext* context, GLenum target, GLint level, GLint internalFormat,
                                 GLsizei width, GLsizei height, GLsizei depth, GLint border, GLenum format,
                                 GLenum type, const void* pixels) {
    ULX_TRY(Check3DTarget(context, target));
    return TexImageValidate(context,
                            {UlxTexImageDesc::Level3D(target, level, internalFormat, width, height, depth)
                                 .From(format, type, pixels),
                             Data::Pixels, border});
}

UlxStatus UlxGlCheck::TexSubImage3D(UlxContext* context, GLenum target, GLint level, GLint x, GLint y,
                                    GLint z, GLsizei width, GLsizei height, GLsizei depth, GLenum format,
                                    GLenum type, const void* pixels) {
    ULX_TRY(Check3DTarget(context, target));
    return TexImageValidate(
        context,
        {UlxTexImageDesc::Part3D(target, level, {x, y, z, width, height, depth}).From(format, type, pixels)});
}

UlxStatus UlxGlCheck::CompressedTexImage3D(UlxContext* context, GLenum target, GLint level,
                                           GLenum internalFormat, GLsizei width, GLsizei height,
                                           GLsizei depth, GLint border, GLsizei imageSize, const void* data) {
    // Target and format are settled before the ASTC rules, so CheckAstcSupport sees a valid 3D
    // target and has to tell apart only volumes and arrays.
    ULX_TRY(CheckCompressed3DTarget(context, target, internalFormat));
    ULX_TRY(CheckAstcSupport(context, target, UlxInternalFormat(internalFormat)));
    return TexImageValidate(context,
                            {UlxTexImageDesc::Level3D(target, level, internalFormat, width, height, depth)
                                 .FromBlocks(internalFormat, data),
                             Data::Compressed, border, imageSize});
}

UlxStatus UlxGlCheck::CompressedTexSubImage3D(UlxContext* context, GLenum target, GLint level, GLint x,
                                              GLint y, GLint z, GLsizei width, GLsizei height, GLsizei depth,
                                              GLenum format, GLsizei imageSize, const void* data) {
    // Support for ASTC isn't asked about again, because CheckCompressedData demands the format
    // that the level already has.
    ULX_TRY(CheckCompressed3DTarget(context, target, format));
    return TexImageValidate(
        context,
        {UlxTexImageDesc::Part3D(target, level, {x, y, z, width, height, depth}).FromBlocks(format, data),
         Data::Compressed, 0, imageSize});
}

UlxStatus UlxGlCheck::TexImage3DOES(UlxContext* context, GLenum target, GLint level, GLenum internalFormat,
                                    GLsizei width, GLsizei height, GLsizei depth, GLint border, GLenum format,
                                    GLenum type, const void* pixels) {
    // The narrower test of the extension comes first. The core check then repeats its own, wider
    // one, which can't fail any more, and goes on with the rest.
    ULX_TRY(CheckOesTarget(context, target));
    return TexImage3D(context, target, level, internalFormat, width, height, depth, border, format, type,
                      pixels);
}

UlxStatus UlxGlCheck::TexSubImage3DOES(UlxContext* context, GLenum target, GLint level, GLint x, GLint y,
                                       GLint z, GLsizei width, GLsizei height, GLsizei depth, GLenum format,
                                       GLenum type, const void* pixels) {
    ULX_TRY(CheckOesTarget(context, target));
    return TexSubImage3D(context, target, level, x, y, z, width, height, depth, format, type, pixels);
}

UlxStatus UlxGlCheck::CompressedTexImage3DOES(UlxContext* context, GLenum target, GLint level,
                                              GLenum internalFormat, GLsizei width, GLsizei height,
                                              GLsizei depth, GLint border, GLsizei imageSize,
                                              const void* data) {
    // This one goes straight to TexImageValidate, so the core command's own messages for target
    // and format don't come into play.
    ULX_TRY(CheckCompressedOesTarget(context, target, internalFormat));
    return TexImageValidate(context,
                            {UlxTexImageDesc::Level3D(target, level, internalFormat, width, height, depth)
                                 .FromBlocks(internalFormat, data),
                             Data::Compressed, border, imageSize});
}

UlxStatus UlxGlCheck::CompressedTexSubImage3DOES(UlxContext* context, GLenum target, GLint level, GLint x,
                                                 GLint y, GLint z, GLsizei width, GLsizei height,
                                                 GLsizei depth, GLenum format, GLsizei imageSize,
                                                 const void* data) {
    // After the extension's target and format rules, the rest is the same as for the core command,
    // including the demand for whole blocks.
    ULX_TRY(CheckCompressedOesTarget(context, target, format));
    return CompressedTexSubImage3D(context, target, level, x, y, z, width, height, depth, format, imageSize,
                                   data);
}
