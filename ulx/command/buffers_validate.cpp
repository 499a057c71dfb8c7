/*
 * Decides whether each buffer object command may run with its arguments and the current state, and
 * reports the GL error if not; no check here changes a buffer or a binding. A check tests its
 * conditions in order and stops at the first that fails, so the order decides which error the
 * application sees. Targets are tested ahead of the look-up of the bound buffer, so that an
 * unknown target counts as an invalid enum and not as a missing buffer. The helpers at the top
 * hold the tests that several commands share. Only the comparison of access bits with storage
 * flags goes on after a failure, to report each missing flag.
 */
#include "ulx/command/bufferchecks.h"
#include "ulx/command/ulxglcheck.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxtransformfeedback.h"

namespace {

constexpr GLbitfield kReadOrWrite = GL_MAP_READ_BIT | GL_MAP_WRITE_BIT;
// These bits give up the old contents or the waiting for them, so MapBufferRange() refuses them
// together with GL_MAP_READ_BIT.
constexpr GLbitfield kOnlyForWriting =
    GL_MAP_INVALIDATE_RANGE_BIT | GL_MAP_INVALIDATE_BUFFER_BIT | GL_MAP_UNSYNCHRONIZED_BIT;
// Coherent depends on persistent: BufferStorageEXT() masks with this pair to find a coherent bit
// that stands alone.
constexpr GLbitfield kLasting = GL_MAP_PERSISTENT_BIT_EXT | GL_MAP_COHERENT_BIT_EXT;
constexpr GLbitfield kAccessBits = kReadOrWrite | kOnlyForWriting | kLasting | GL_MAP_FLUSH_EXPLICIT_BIT;
// The invalidate, unsynchronized and flush bits are left out, because they describe one mapping
// and not the store; as storage flags they are refused.
constexpr GLbitfield kStorageBits =
    kReadOrWrite | kLasting | GL_DYNAMIC_STORAGE_BIT_EXT | GL_CLIENT_STORAGE_BIT_EXT;
constexpr u32 kWordSize = 4;

// Makes the same test as CheckTarget(); only the wording of the message differs, so a change to
// the rule belongs in both.
UlxStatus CheckObjectTarget(UlxContext* context, GLenum target) {
    ULX_REFUSE_IF(!UlxIsBufferTarget(target), InvalidEnum, "buffer object target %d is an invalid enum",
                  target);
    return UlxStatus::Ok;
}

UlxStatus CheckTarget(UlxContext* context, GLenum target) {
    ULX_REFUSE_IF(!UlxIsBufferTarget(target), InvalidEnum, "buffer target %d is an invalid enum", target);
    return UlxStatus::Ok;
}

// Expects a target that has already been tested, since an unknown one should be reported as
// InvalidEnum before this look-up can answer InvalidOperation.
UlxStatus CheckQueried(UlxContext* context, GLenum target) {
    ULX_REFUSE_IF(!UlxBoundBuffer(context, target), InvalidOperation, "unable to find bound buffer target %d",
                  target);
    return UlxStatus::Ok;
}

// The bound buffer is to get a new store.
UlxStatus CheckRespecified(UlxContext* context, GLenum target) {
    const UlxBufferObject* buffer = UlxBoundBuffer(context, target);
    ULX_REFUSE_IF(!buffer, InvalidOperation, "unable to locate bound buffer target %d", target);
    // A shared buffer is refused ahead of the immutability test, so it gets this message even if
    // its store is immutable as well.
    ULX_REFUSE_IF(buffer->shared, InvalidOperation,
                  "BindSharedBufferTOVN buffers cannot receive data through buffer data interfaces");
    // BufferData() and BufferStorageEXT() both end here, so a store that is once immutable can't
    // be replaced by either of them.
    return UlxCheckMutableStore(context, *buffer);
}

// Bindings of GL_TRANSFORM_FEEDBACK_BUFFER must not change under a running capture. The current
// transform feedback object is used without a null test, so the context must have one at this
// point.
UlxStatus CheckFeedbackInactive(UlxContext* context) {
    ULX_REFUSE_IF(context->api.transformFeedback->active, InvalidOperation,
                  "unable to bind buffer when transform feedback is active");
    return UlxStatus::Ok;
}

// The binding points of an indexed target; none for other targets.
struct IndexedTarget {
    u32 count = 0;
    // Null marks a target without indexed binding points. The callers test this field and not the
    // count, so a limit of 0 in the settings would still leave the target valid and merely refuse
    // every index.
    const char* limitName = nullptr;
};

// The limits come from the device settings, except for transform feedback, whose number of binding
// points is a compile-time constant. A new indexed target needs a case here, or both
// BindBufferBase() and BindBufferRange() answer InvalidEnum for it.
IndexedTarget Indexed(const UlxSettings& settings, GLenum target) {
    switch (target) {
        case GL_UNIFORM_BUFFER:
            return {settings.maxUniformBufferBindings, "GL_MAX_UNIFORM_BUFFER_BINDINGS"};
        case GL_SHADER_STORAGE_BUFFER:
            return {settings.maxShaderStorageBufferBindings, "GL_MAX_SHADER_STORAGE_BUFFER_BINDINGS"};
        case GL_ATOMIC_COUNTER_BUFFER:
            return {settings.maxAtomicCounterBufferBindings, "GL_MAX_ATOMIC_COUNTER_BUFFER_BINDINGS"};
        case GL_TRANSFORM_FEEDBACK_BUFFER:
            return {kUlxTransformFeedbackBuffers, "GL_MAX_TRANSFORM_FEEDBACK_SEPARATE_ATTRIBS"};
        default:
            return {};
    }
}

// Every bit that is missing gets its message.
UlxStatus CheckAccessAgainstStorage(UlxContext* context, GLbitfield access, GLbitfield storageFlags) {
    static constexpr std::pair<GLbitfield, const char*> kBits[] = {{GL_MAP_READ_BIT, "READ"},
                                                                   {GL_MAP_WRITE_BIT, "WRITE"},
                                                                   {GL_MAP_PERSISTENT_BIT_EXT, "PERSISTENT"},
                                                                   {GL_MAP_COHERENT_BIT_EXT, "COHERENT"}};
    UlxStatus status = UlxStatus::Ok;
    for (const auto& [bit, name] : kBits) {
        // Passes over bits that weren't asked for or that the storage allows. With access READ,
        // WRITE and PERSISTENT on a store created with READ alone, WRITE and PERSISTENT remain, so
        // two messages follow.
        if (!(access & ~storageFlags & bit)) continue;
        ULX_REPORT(
            InvalidOperation,
            "If MAP_%s_BIT is set, the matching flag must have been included in the buffer's storage flags",
            name);
        // The loop goes on after a failure; the status only remembers that there was at least one.
        status = UlxStatus::InvalidOperation;
    }
    return status;
}

}  // namespace

// Stands outside the unnamed namespace, unlike the helpers above, so other code that replaces a
// store can apply the same rule. It takes a reference, so the caller must have ruled out a missing
// buffer first.
UlxStatus UlxCheckMutableStore(UlxContext* context, const UlxBufferObject& buffer) {
    ULX_REFUSE_IF(buffer.store.immutable, InvalidOperation, "the store of buffer object %u is immutable",
                  buffer.Name());
    return UlxStatus::Ok;
}

// --- Names and bindings

UlxStatus UlxGlCheck::GenBuffers(UlxContext* context, GLsizei n, GLuint*) {
    // Zero passes: generating no names is a valid call without effect.
    ULX_REFUSE_IF(n < 0, InvalidValue, "number of buffers to generate %d is negative", n);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::DeleteBuffers(UlxContext* context, GLsizei n, const GLuint*) {
    // Only the count is tested. The names themselves aren't looked at, so unknown ones raise no
    // error here.
    ULX_REFUSE_IF(n < 0, InvalidValue, "the number of buffers to delete %d is negative", n);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BindBuffer(UlxContext* context, GLenum target, GLuint) {
    // The buffer name plays no part in the decision; any name passes if the target is known.
    return CheckObjectTarget(context, target);
}

UlxStatus UlxGlCheck::BindBufferBase(UlxContext* context, GLenum target, GLuint index, GLuint) {
    const IndexedTarget points = Indexed(*context->settings, target);
    // Plain targets such as GL_ARRAY_BUFFER are valid for BindBuffer() but have no indexed binding
    // points, so they are an invalid enum here.
    ULX_REFUSE_IF(!points.limitName, InvalidEnum, "buffer target %d is an invalid enum", target);
    if (target == GL_TRANSFORM_FEEDBACK_BUFFER) ULX_TRY(CheckFeedbackInactive(context));
    // The index is unsigned, so one comparison is enough. With a limit of 4, index 3 passes and
    // index 4 is refused.
    ULX_REFUSE_IF(index >= points.count, InvalidValue,
                  "buffer target index %d is greater than or equal to %s", index, points.limitName);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BindBufferRange(UlxContext* context, GLenum target, GLuint index, GLuint buffer,
                                      GLintptr offset, GLsizeiptr size) {
    const UlxSettings& settings = *context->settings;
    const IndexedTarget points = Indexed(settings, target);
    ULX_REFUSE_IF(!points.limitName, InvalidEnum, "buffer target %d is an invalid enum", target);
    // Buffer 0 removes a binding, so its size and offset may have any sign. For a real buffer the
    // range must have at least one byte.
    ULX_REFUSE_IF(buffer != 0 && size < 1, InvalidValue,
                  "buffer object %d is not zero and buffer size %d is negative", buffer, int(size));
    ULX_REFUSE_IF(buffer != 0 && offset < 0, InvalidValue,
                  "buffer object %d is not zero and offset %d is negative", buffer, int(offset));

    const bool uniform = target == GL_UNIFORM_BUFFER;
    const u32 alignment = uniform ? settings.uniformBufferOffsetAlignment : kWordSize;
    // Joins the two InvalidValue cases that all indexed targets share. With an alignment of 64,
    // offset 128 passes, while 96 leaves a remainder of 32 and is refused. The test also runs for
    // buffer 0, and the alignment from the settings must not be zero.
    const bool misplaced = index >= points.count || uintptr_t(offset) % alignment != 0;
    // Transform feedback gets its own block, because an active capture has to be reported before a
    // bad index, and because its size must be a multiple of 4 too. Once past it, the general test
    // below can't fail for this target.
    if (target == GL_TRANSFORM_FEEDBACK_BUFFER) {
        ULX_TRY(CheckFeedbackInactive(context));
        ULX_REFUSE_IF(
            misplaced || size % kWordSize != 0, InvalidValue,
            "buffer target index %d is greater than or equal to %s, or size  %d or offset %d are not a "
            "multiples of 4",
            index, points.limitName, int(size), int(offset));
    }
    const char* alignmentName = uniform ? "GL_UNIFORM_BUFFER_OFFSET_ALIGNMENT"
                                : target == GL_SHADER_STORAGE_BUFFER
                                    ? "GL_SHADER_STORAGE_BUFFER_OFFSET_ALIGNMENT"
                                    : "4";
    ULX_REFUSE_IF(
        misplaced || (uniform && size % kWordSize != 0), InvalidValue,
        "buffer target index %d is greater than or equal to %s, or offset %d is not a multiple of %s", index,
        points.limitName, int(offset), alignmentName);
    return UlxStatus::Ok;
}

// --- Stores

UlxStatus UlxGlCheck::BufferData(UlxContext* context, GLenum target, GLsizeiptr size, const void*,
                                 GLenum usage) {
    // Size 0 is allowed here, unlike in BufferStorageEXT(). As the size is tested first, a
    // negative size with an unknown target gives InvalidValue.
    ULX_REFUSE_IF(size < 0, InvalidValue, "buffer object size %d is negative", int(size));
    ULX_TRY(CheckObjectTarget(context, target));
    ULX_REFUSE_IF(
        !UlxIsOneOf(usage, {GL_STREAM_DRAW, GL_STREAM_READ, GL_STREAM_COPY, GL_STATIC_DRAW, GL_STATIC_READ,
                            GL_STATIC_COPY, GL_DYNAMIC_DRAW, GL_DYNAMIC_READ, GL_DYNAMIC_COPY}),
        InvalidEnum, "expected application usage %d is an invalid enum", usage);
    return CheckRespecified(context, target);
}

UlxStatus UlxGlCheck::BufferStorageEXT(UlxContext* context, GLenum target, GLsizeiptr size, const void*,
                                       GLbitfield flags) {
    ULX_REFUSE_IF(target == 0, InvalidOperation, "target cannot be zero");
    ULX_REFUSE_IF(size < 1, InvalidValue, "size cannot be less than or equal to zero");
    ULX_REFUSE_IF(flags & GL_MAP_PERSISTENT_BIT_EXT && !(flags & kReadOrWrite), InvalidValue,
                  "GL_MAP_PERSISTENT_BIT requires either GL_MAP_READ_BIT or GL_MAP_WRITE_BIT");
    // The masked value equals the coherent bit only if coherent is set and persistent is not.
    ULX_REFUSE_IF((flags & kLasting) == GL_MAP_COHERENT_BIT_EXT, InvalidValue,
                  "GL_MAP_COHERENT_BIT requires GL_MAP_PERSISTENT_BIT");
    // Comes after the tests of combinations, so flags that break both rules are reported for the
    // combination.
    ULX_REFUSE_IF(flags & ~kStorageBits, InvalidValue, "flags contains an invalid flag bit");
    ULX_TRY(CheckObjectTarget(context, target));
    return CheckRespecified(context, target);
}

UlxStatus UlxGlCheck::BufferSubData(UlxContext* context, GLenum target, GLintptr offset, GLsizeiptr size,
                                    const void*) {
    ULX_REFUSE_IF(offset < 0 || size < 0, InvalidValue,
                  "buffer object data offset %d or data store size %d is negative", int(offset), int(size));
    ULX_TRY(CheckObjectTarget(context, target));
    const UlxBufferObject* buffer = UlxBoundBuffer(context, target);
    // The buffer must exist before Holds() can be asked about the range, so a missing or locked
    // buffer is reported ahead of a range that is too large.
    ULX_REFUSE_IF(!buffer || buffer->IsLockedByMapping(), InvalidOperation,
                  "unable to locate buffer object or it is currently mapped");
    ULX_REFUSE_IF(
        !buffer->Holds(offset, size), InvalidValue,
        "buffer object data offset %d and data store size %d is greater than the value of the buffer "
        "object's size",
        int(offset), int(size));
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::CopyBufferSubData(UlxContext* context, GLenum readTarget, GLenum writeTarget,
                                        GLintptr readOffset, GLintptr writeOffset, GLsizeiptr size) {
    ULX_REFUSE_IF(readOffset < 0 || writeOffset < 0 || size < 0, InvalidValue,
                  "the read offset %d, write offset %d, or data size %d is negative", int(readOffset),
                  int(writeOffset), int(size));
    ULX_REFUSE_IF(!UlxIsBufferTarget(readTarget) || !UlxIsBufferTarget(writeTarget), InvalidEnum,
                  "the read buffer target %d or write buffer target %d is an invalid enum", readTarget,
                  writeTarget);
    const UlxBufferObject* from = UlxBoundBuffer(context, readTarget);
    const UlxBufferObject* to = UlxBoundBuffer(context, writeTarget);
    ULX_REFUSE_IF(!from || !to, InvalidOperation,
                  "the read buffer target %d or write buffer target %d is zero", readTarget, writeTarget);
    // Two ranges of equal length overlap if their starts are less than that length apart. For size
    // 16, offsets 0 and 16 only touch and pass, while 0 and 12 are refused. Size 0 never overlaps.
    // Both offsets are known to be non-negative by now, so the subtraction can't overflow.
    ULX_REFUSE_IF(
        from == to && std::abs(readOffset - writeOffset) < size, InvalidValue,
        "the same buffer object is bound to both read buffer target %d and write buffer target, and the "
        "ranges for the offsets overlap",
        readTarget);
    ULX_REFUSE_IF(
        !from->Holds(readOffset, size) || !to->Holds(writeOffset, size), InvalidValue,
        "read offset %d + size %d exceeds the size of read buffer target %d or write offset %d + size %d "
        "exceeds the size of write buffer target %d",
        int(readOffset), int(size), readTarget, int(writeOffset), int(size), writeTarget);
    ULX_REFUSE_IF(
        from->IsLockedAndNotShared() || to->IsLockedAndNotShared(), InvalidOperation,
        "unable to copy sub data while the read buffer target %d or write buffer target %d is mapped",
        readTarget, writeTarget);
    return UlxStatus::Ok;
}

// --- Mappings

UlxStatus UlxGlCheck::MapBufferRange(UlxContext* context, GLenum target, GLintptr offset, GLsizeiptr length,
                                     GLbitfield access) {
    ULX_TRY(CheckTarget(context, target));
    const UlxBufferObject* buffer = UlxBoundBuffer(context, target);
    ULX_REFUSE_IF(!buffer || buffer->IsMapped(), InvalidOperation,
                  "buffer target %d is zero or is already in a mapped state", target);
    // Refuses combinations that contradict themselves: no direction at all, explicit flushes
    // without writing, or a bit from kOnlyForWriting while reading. READ with WRITE and
    // INVALIDATE_RANGE fails as well, since the read bit is enough to clash.
    ULX_REFUSE_IF(!(access & kReadOrWrite) ||
                      (access & GL_MAP_FLUSH_EXPLICIT_BIT && !(access & GL_MAP_WRITE_BIT)) ||
                      (access & GL_MAP_READ_BIT && access & kOnlyForWriting),
                  InvalidOperation,
                  "access %d neither reads nor writes, flushes explicitly without writing, or reads while it "
                  "invalidates or is unsynchronized",
                  access);
    // An empty range is an InvalidOperation, a negative one an InvalidValue, hence the two
    // separate tests.
    ULX_REFUSE_IF(length == 0, InvalidOperation, "range length must not be zero");
    // Holds() stands last in the condition, so it is only asked about an offset and a length that
    // aren't negative.
    ULX_REFUSE_IF(
        length < 0 || offset < 0 || access & ~kAccessBits || !buffer->Holds(offset, length), InvalidValue,
        "range length %d is negative, buffer offset %d is negative, offset + length is greater than the "
        "buffer size, or access %d contains spurious bits",
        int(length), int(offset), access);
    // Only an immutable store has been created with storage flags that limit its mappings; a
    // mutable one may be mapped with any valid access.
    if (buffer->store.immutable)
        ULX_TRY(CheckAccessAgainstStorage(context, access, buffer->store.storageFlags));
    ULX_REFUSE_IF(buffer->onMemoryObject, InvalidOperation,
                  "buffer is backed with GL external memory object, it cannot be mapped");
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::FlushMappedBufferRange(UlxContext* context, GLenum target, GLintptr offset,
                                             GLsizeiptr length) {
    ULX_TRY(CheckTarget(context, target));
    const UlxBufferObject* buffer = UlxBoundBuffer(context, target);
    // There is no separate test for an unmapped buffer. This relies on mapping.access not keeping
    // the flush bit after the buffer is unmapped.
    ULX_REFUSE_IF(!buffer || !(buffer->mapping.access & GL_MAP_FLUSH_EXPLICIT_BIT), InvalidOperation,
                  "buffer target %d is zero or the buffer bound is not mapped, or is mapped without the "
                  "GL_MAP_FLUSH_EXPLICIT_BIT",
                  target);
    // The offset counts from the start of the mapping, not of the buffer. For a mapping of 256
    // bytes, offset 200 with length 56 just fits, and length 57 is refused. The sum is made in 64
    // bits after both signs are tested, so it can't wrap.
    ULX_REFUSE_IF(
        offset < 0 || length < 0 || u64(offset) + u64(length) > buffer->mapping.length, InvalidValue,
        "buffer subrange start %d or subrange length %d is negative, or start + length exceeds the size of "
        "the mapping",
        int(offset), int(length));
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::UnmapBuffer(UlxContext* context, GLenum target) {
    ULX_TRY(CheckTarget(context, target));
    const UlxBufferObject* buffer = UlxBoundBuffer(context, target);
    ULX_REFUSE_IF(!buffer || !buffer->IsMapped(), InvalidOperation,
                  "buffer target %d is set to zero or the buffer is already in the unmapped state", target);
    return UlxStatus::Ok;
}

// --- Queries

UlxStatus UlxGlCheck::GetBufferParameteriv(UlxContext* context, GLenum target, GLenum name, GLint*) {
    ULX_TRY(CheckTarget(context, target));
    // The parameter name is tested before the binding, so an unknown name is an InvalidEnum even
    // if no buffer is bound.
    ULX_REFUSE_IF(!UlxIsOneOf(name, {GL_BUFFER_SIZE, GL_BUFFER_USAGE, GL_BUFFER_ACCESS_OES, GL_BUFFER_MAPPED,
                                     GL_BUFFER_ACCESS_FLAGS, GL_BUFFER_MAP_LENGTH, GL_BUFFER_MAP_OFFSET,
                                     GL_BUFFER_IMMUTABLE_STORAGE_EXT, GL_BUFFER_STORAGE_FLAGS_EXT}),
                  InvalidEnum, "buffer object parameter %d is an invalid enum", name);
    return CheckQueried(context, target);
}

UlxStatus UlxGlCheck::GetBufferParameteri64v(UlxContext* context, GLenum target, GLenum name, GLint64*) {
    // The 32-bit check never touches its output pointer, so null can stand in for one of the other
    // type.
    return GetBufferParameteriv(context, target, name, nullptr);
}

UlxStatus UlxGlCheck::GetBufferPointerv(UlxContext* context, GLenum target, GLenum name, void**) {
    ULX_TRY(CheckObjectTarget(context, target));
    ULX_REFUSE_IF(name != GL_BUFFER_MAP_POINTER, InvalidEnum, "pname %d must be set to GL_BUFFER_MAP_POINTER",
                  name);
    // Whether the buffer is mapped isn't asked: a bound buffer is enough for the query to go
    // ahead.
    return CheckQueried(context, target);
}
