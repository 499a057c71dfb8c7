/*
 * Checks barriers and sync calls before their handlers run. Barrier masks are compared with one of
 * two sets of accepted bits, and sync calls test their plain arguments before looking up the
 * handle. That lookup holds no reference, so it can't promise that the sync still exists when the
 * handler runs; the handlers look it up again.
 */
#include "ulx/command/ulxglcheck.h"

namespace {

// The barriers that may be limited to a region; the full set below builds on it, so a bit added
// here is accepted by both commands.
constexpr GLbitfield kRegionBarriers = GL_UNIFORM_BARRIER_BIT | GL_TEXTURE_FETCH_BARRIER_BIT |
                                       GL_SHADER_IMAGE_ACCESS_BARRIER_BIT | GL_FRAMEBUFFER_BARRIER_BIT |
                                       GL_ATOMIC_COUNTER_BARRIER_BIT | GL_SHADER_STORAGE_BARRIER_BIT;
constexpr GLbitfield kBarriers = kRegionBarriers | GL_VERTEX_ATTRIB_ARRAY_BARRIER_BIT |
                                 GL_ELEMENT_ARRAY_BARRIER_BIT | GL_COMMAND_BARRIER_BIT |
                                 GL_PIXEL_BUFFER_BARRIER_BIT | GL_TEXTURE_UPDATE_BARRIER_BIT |
                                 GL_BUFFER_UPDATE_BARRIER_BIT | GL_TRANSFORM_FEEDBACK_BARRIER_BIT |
                                 GL_CLIENT_MAPPED_BUFFER_BARRIER_BIT_EXT;

UlxStatus CheckBarriers(UlxContext* context, GLbitfield barriers, GLbitfield accepted) {
    // GL_ALL_BARRIER_BITS has every bit set, also ones that name no barrier, so it must be let
    // through before the mask is applied.
    ULX_REFUSE_IF(barriers != GL_ALL_BARRIER_BITS && barriers & ~accepted, InvalidValue,
                  "memory barriers %d contain bits set that are not barrier bits", int(barriers));
    return UlxStatus::Ok;
}

UlxStatus CheckSync(UlxContext* context, GLsync sync) {
    ULX_REFUSE_IF(!context->GlIsSync(sync), InvalidValue, "unable to locate sync object");
    return UlxStatus::Ok;
}

}  // namespace

UlxStatus UlxGlCheck::MemoryBarrier(UlxContext* context, GLbitfield barriers) {
    return CheckBarriers(context, barriers, kBarriers);
}

UlxStatus UlxGlCheck::MemoryBarrierByRegion(UlxContext* context, GLbitfield barriers) {
    return CheckBarriers(context, barriers, kRegionBarriers);
}

UlxStatus UlxGlCheck::FenceSync(UlxContext* context, GLenum condition, GLbitfield flags) {
    ULX_REFUSE_IF(condition != GL_SYNC_GPU_COMMANDS_COMPLETE, InvalidEnum,
                  "FenceSync condition %d must be set to GL_SYNC_GPU_COMMANDS_COMPLETE", int(condition));
    ULX_REFUSE_IF(flags != 0, InvalidValue, "FenceSync flags %d must be zero", int(flags));
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::DeleteSync(UlxContext* context, GLsync sync) {
    // Zero passes, as the handler ignores it and merely reports the call.
    return sync ? CheckSync(context, sync) : UlxStatus::Ok;
}

UlxStatus UlxGlCheck::ClientWaitSync(UlxContext* context, GLsync sync, GLbitfield flags, GLuint64) {
    ULX_REFUSE_IF(flags & ~GL_SYNC_FLUSH_COMMANDS_BIT, InvalidValue,
                  "flags %d contains bits other than GL_SYNC_FLUSH_COMMANDS_BIT", int(flags));
    return CheckSync(context, sync);
}

UlxStatus UlxGlCheck::WaitSync(UlxContext* context, GLsync sync, GLbitfield flags, GLuint64 timeout) {
    // Reports without returning, so that a wrong timeout is told of as well. The last line then
    // turns the wrong flags into the error, without looking at the sync.
    if (flags != 0) ULX_REPORT(InvalidValue, "wait sync flags %d must be zero", int(flags));
    ULX_REFUSE_IF(timeout != GL_TIMEOUT_IGNORED, InvalidValue,
                  "WaitSync timeout %d must be GL_TIMEOUT_IGNORED", int(timeout));
    return flags != 0 ? UlxStatus::InvalidValue : CheckSync(context, sync);
}

UlxStatus UlxGlCheck::GetSynciv(UlxContext* context, GLsync sync, GLenum parameter, GLsizei bufSize, GLsizei*,
                                GLint* values) {
    // Comes first because with no room the handler writes nothing, so null values or an unknown
    // parameter do no harm.
    if (bufSize == 0) return UlxStatus::Ok;
    ULX_REFUSE_IF(bufSize < 0 || !values, InvalidValue, "GetSync values is zero or bufSize %d is negative",
                  bufSize);
    ULX_REFUSE_IF(!UlxIsOneOf(parameter, {GL_OBJECT_TYPE, GL_SYNC_CONDITION, GL_SYNC_STATUS, GL_SYNC_FLAGS}),
                  InvalidEnum, "the parameter to retrieve from pname %d is an invalid enum", int(parameter));
    return CheckSync(context, sync);
}
