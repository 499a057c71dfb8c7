/*
 * Checks the calls that put outside memory behind textures and buffers, before their handlers run.
 * The texture calls collect their sizes in a FirstLevel, pass the ordinary glTexStorage checks and
 * then go to CheckRoom, which compares the first level with the memory object. The shared buffer
 * calls test target and size before they look up the bound buffer. A memory object name that isn't
 * 0 but has no object passes here, so the handlers must cope with it.
 */
#include "eglsubdriver.h"
#include "ulx/command/bufferchecks.h"
#include "ulx/command/imagechecks.h"
#include "ulx/egl/eglapi.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxexternalmemory.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/transfer/ulxpixeltransfer.h"
#include "ulx/util/ulxrounding.h"

namespace {

// Compares by subtraction, as offset + size could wrap around in 64 bits. In a memory of 100
// bytes, offset 60 takes a size of 40 but not 41. An offset of 101 fails the first test, before
// the subtraction would wrap.
bool Holds(const UlxExternalMemory& memory, u64 offset, u64 size) {
    return offset <= memory.size && size <= memory.size - offset;
}

// The first level of a texture that has passed the checks of glTexStorage.
struct FirstLevel {
    GLenum internalFormat;
    GLsizei width;
    GLsizei height;
    GLsizei depth;
    // One sample leaves the product in CheckRoom unchanged, so callers without multisampling can
    // omit it. Callers fill the members by position.
    GLsizei samples = 1;
};

// The padding and the other levels are known only once the texture is laid out, which checks again. A name
// without an object is left to the handler.
UlxStatus CheckRoom(UlxContext* context, const FirstLevel& level, GLuint name, GLuint64 offset) {
    ULX_REFUSE_IF(name == 0, InvalidValue, "input memory object is 0");
    const auto memory = UlxExternalMemory::Find(context, name);
    // Block and element sizes come from the format that the driver resolves, which is why the
    // internal format alone isn't enough.
    const UlxPixelFormatInfo& format = UlxPixelInfo(
        UlxResolveFormat(context, {.internalFormat = UlxInternalFormat(level.internalFormat)}).pixelFormat);
    // Counts whole blocks, since a block begun takes its full size. For 10 x 10 texels in blocks
    // of 4 x 4 x 1 with 16 bytes each, that is 3 * 3 * 1 * 16 = 144 bytes with one sample. The
    // factors are widened first, so the product isn't made in 32 bits.
    const u64 size = UlxDivideRoundUp(u64(level.width), format.blockWidth) *
                     UlxDivideRoundUp(u64(level.height), format.blockHeight) *
                     UlxDivideRoundUp(u64(level.depth), format.blockDepth) * u64(level.samples) *
                     format.elementSize;
    ULX_REFUSE_IF(memory && !Holds(*memory, offset, size), InvalidValue, "memory object not large enough");
    return UlxStatus::Ok;
}

UlxStatus TexStorageMemParamValidate(UlxContext* context, GLenum target, GLsizei levels,
                                     const FirstLevel& level, bool is3D, GLuint name, GLuint64 offset) {
    // Has to come first: the target picks the texture slot below, and the sizes go into the
    // product in CheckRoom as unsigned values.
    ULX_TRY(TexStorageParamValidate(context, target, levels, level.internalFormat, level.width, level.height,
                                    level.depth, is3D));
    ULX_TRY(CheckRoom(context, level, name, offset));
    // Looked up again, as CheckRoom hands back just a status.
    const auto memory = UlxExternalMemory::Find(context, name);
    const UlxTextureUnit& unit = context->api.textureUnits[context->api.activeTextureUnit];
    const UlxTextureObject* texture = unit.textures[u32(UlxTextureTypeToUlxDimensionType(target))];
    // Just one direction is refused: memory without protection may go with a protected texture.
    ULX_REFUSE_IF(memory && memory->protectedContent && !texture->protectedContent, InvalidOperation,
                  "Attempting to associate protected memory object with unprotected texture");
    return UlxStatus::Ok;
}

UlxStatus TexStorageMemMultisampleParamValidate(UlxContext* context, GLenum target, const FirstLevel& level,
                                                bool is3D, GLuint name, GLuint64 offset) {
    // The sample count is checked here first and then multiplies the size in CheckRoom.
    ULX_TRY(TexStorageMultisampleParamValidate(context, target, level.samples, level.internalFormat,
                                               level.width, level.height, level.depth, is3D));
    return CheckRoom(context, level, name, offset);
}

UlxStatus CheckNameCount(UlxContext* context, GLsizei n) {
    // Zero names are allowed and make the call do nothing.
    ULX_REFUSE_IF(n < 0, InvalidValue, "the number of names %d is negative", n);
    return UlxStatus::Ok;
}

// Shared by binding and external storage. It has to run before CheckBoundBuffer, which looks up a
// buffer by this target.
UlxStatus CheckSharedStore(UlxContext* context, GLenum target, GLsizeiptr size) {
    ULX_REFUSE_IF(!UlxIsBufferTarget(target), InvalidEnum,
                  "shared buffer object target %d is an invalid enum", target);
    ULX_REFUSE_IF(size < 1, InvalidValue, "shared buffer object size cannot be 0 or negative");
    return UlxStatus::Ok;
}

UlxStatus CheckBoundBuffer(UlxContext* context, GLenum target) {
    const UlxBufferObject* buffer = UlxBoundBuffer(context, target);
    // Storage needs a buffer to go to, so none bound is an error here. The buffer found must then
    // pass the check for a mutable store.
    ULX_REFUSE_IF(!buffer, InvalidOperation, "unable to locate bound buffer target %d", target);
    return UlxCheckMutableStore(context, *buffer);
}

}  // namespace

// --- Memory objects and semaphores

UlxStatus UlxGlCheck::CreateMemoryObjectsEXT(UlxContext* context, GLsizei n, GLuint*) {
    // Just the count is checked in these four calls; the pointer to the names isn't looked at.
    return CheckNameCount(context, n);
}

UlxStatus UlxGlCheck::DeleteMemoryObjectsEXT(UlxContext* context, GLsizei n, const GLuint*) {
    return CheckNameCount(context, n);
}

UlxStatus UlxGlCheck::GenSemaphoresKHR(UlxContext* context, GLsizei n, GLuint*) {
    return CheckNameCount(context, n);
}

UlxStatus UlxGlCheck::DeleteSemaphoresKHR(UlxContext* context, GLsizei n, const GLuint*) {
    return CheckNameCount(context, n);
}

UlxStatus UlxGlCheck::MemoryObjectParameterivEXT(UlxContext* context, GLuint name, GLenum, const GLint*) {
    const auto memory = UlxExternalMemory::Find(context, name);
    // Parameters can be set as long as the memory object isn't immutable. An unknown name passes,
    // and the handler then ignores it.
    ULX_REFUSE_IF(memory && memory->IsImmutable(), InvalidOperation, "memory object %u is immutable", name);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BufferStorageMemEXT(UlxContext* context, GLenum target, GLsizeiptr size, GLuint name,
                                          GLuint64 offset) {
    ULX_REFUSE_IF(name == 0, InvalidValue, "input memory object is 0");
    const auto memory = UlxExternalMemory::Find(context, name);
    // The sign is tested first because Holds takes the size as unsigned, where -1 would become a
    // huge number.
    ULX_REFUSE_IF(size < 0 || (memory && !Holds(*memory, offset, size)), InvalidValue,
                  "offset + size is larger than memory object %d size", name);
    const UlxBufferObject* buffer = UlxBoundBuffer(context, target);
    // With no buffer bound this passes, and the handler then returns without a change.
    return buffer ? UlxCheckMutableStore(context, *buffer) : UlxStatus::Ok;
}

UlxStatus UlxGlCheck::TexStorageMem2DEXT(UlxContext* context, GLenum target, GLsizei levels,
                                         GLenum internalFormat, GLsizei width, GLsizei height, GLuint memory,
                                         GLuint64 offset) {
    // A depth of 1 keeps the size product that of a single layer.
    return TexStorageMemParamValidate(context, target, levels, {internalFormat, width, height, 1}, false,
                                      memory, offset);
}

UlxStatus UlxGlCheck::TexStorageMem3DEXT(UlxContext* context, GLenum target, GLsizei levels,
                                         GLenum internalFormat, GLsizei width, GLsizei height, GLsizei depth,
                                         GLuint memory, GLuint64 offset) {
    return TexStorageMemParamValidate(context, target, levels, {internalFormat, width, height, depth}, true,
                                      memory, offset);
}

UlxStatus UlxGlCheck::TexStorageMem2DMultisampleEXT(UlxContext* context, GLenum target, GLsizei samples,
                                                    GLenum internalFormat, GLsizei width, GLsizei height,
                                                    GLboolean, GLuint memory, GLuint64 offset) {
    // The flag for fixed sample locations plays no part in the size or in these checks, so it is
    // dropped.
    return TexStorageMemMultisampleParamValidate(context, target, {internalFormat, width, height, 1, samples},
                                                 false, memory, offset);
}

UlxStatus UlxGlCheck::TexStorageMem3DMultisampleEXT(UlxContext* context, GLenum target, GLsizei samples,
                                                    GLenum internalFormat, GLsizei width, GLsizei height,
                                                    GLsizei depth, GLboolean, GLuint memory,
                                                    GLuint64 offset) {
    return TexStorageMemMultisampleParamValidate(
        context, target, {internalFormat, width, height, depth, samples}, true, memory, offset);
}

// --- Shared buffers

UlxStatus UlxGlCheck::CreateSharedBufferTOVN(UlxContext* context, GLsizeiptr size, GLenum cacheMode,
                                             GLuint users, GLint* fd) {
    // The lowest three bits. One of them is enough, and other bits beside it are tolerated: 9
    // passes for its bit 0, while 8 is refused.
    constexpr GLuint kKnownUsers = 7;
    ULX_REFUSE_IF(size < 1, InvalidValue, "shared buffer create size cannot be 0 or negative");
    ULX_REFUSE_IF(!fd, InvalidValue, "shared buffer fd pointer cannot be 0");
    // The handler doesn't look at the cache mode or the users, so this is where they are held to
    // what is supported.
    ULX_REFUSE_IF(cacheMode != GL_UNCACHED_TOVN, InvalidValue, "cacheMode must be GL_UNCACHED_TOVN");
    ULX_REFUSE_IF(!(users & kKnownUsers), InvalidOperation,
                  "sharedList must contain at least one valid flag");
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BindSharedBufferTOVN(UlxContext* context, GLenum target, GLsizeiptr size, GLint fd) {
    // Target and size come before the descriptor, so their errors win when several arguments are
    // wrong.
    ULX_TRY(CheckSharedStore(context, target, size));
    ULX_REFUSE_IF(fd < 0, InvalidValue, "shared buffer object fd cannot be negative");
    return CheckBoundBuffer(context, target);
}

UlxStatus UlxGlCheck::DestroySharedBufferTOVN(UlxContext* context, GLint fd) {
    // Zero is a valid descriptor and passes.
    ULX_REFUSE_IF(fd < 0, InvalidValue, "shared buffer destroy fd cannot be negative");
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BufferStorageExternalEXT(UlxContext* context, GLenum target, GLintptr offset,
                                               GLsizeiptr size, GLeglClientBufferEXT clientBuffer,
                                               GLbitfield) {
    // A wrong offset gets its message beside that of a wrong target or size.
    const UlxStatus store = CheckSharedStore(context, target, size);
    ULX_REFUSE_IF(offset != 0, InvalidValue, "shared buffer object offset must be zero");
    // The status kept from above is returned here, once the offset has had its turn.
    ULX_TRY(store);
    ULX_TRY(CheckBoundBuffer(context, target));
    EglUnpackedClientBuffer unpacked = {};
    // Unpacked here to learn the size; the handler unpacks the client buffer again for its flags
    // and descriptor.
    ULX_REFUSE_IF(!EglSubDriverHelper::UnpackClientBuffer(clientBuffer, &unpacked), InvalidOperation,
                  "unable to unpack client buffer");
    // CheckSharedStore has ruled out sizes below 1, so the cast keeps the value. A size equal to
    // that of the client buffer passes.
    ULX_REFUSE_IF(u64(size) > unpacked.size, InvalidValue,
                  "sizeInBytes is larger than the size of the client buffer");
    return UlxStatus::Ok;
}
