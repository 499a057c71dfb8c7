/*
 * Carries out the GL commands on buffer objects, from making and binding names to filling,
 * copying, mapping and querying stores and attaching them to textures. Most commands look up the
 * buffer bound to a target and do nothing if there is none. Those that change its contents hand
 * their status to UlxFinishBufferChange, which tells the bindings and then records an error. Names
 * belong to the share group, so looking one up and using what it finds happens under the namespace
 * lock or with a reference held. Copies try the GPU first and fall back to the CPU.
 */
#include <algorithm>

#include "ulx/command/bufferchecks.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/stream/ulxcmdbuf.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/stream/ulxheldmemory.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/transfer/ulxpixeltransfer.h"
#include "ulx/transfer/ulxsubresourcewrites.h"
#include "ulx/transfer/ulxteximage.h"
#include "ulx/transfer/ulxupdaterules.h"
#include "ulx/util/ulxthreads.h"

// Buffers: names, bindings, stores, mappings, copies and buffer textures.

namespace {

// Calls bind(buffer) with the buffer of a name, which is made if need be; name 0 stands for none.
template <class Bind>
void WithBuffer(UlxContext* context, GLuint name, const Bind& bind) {
    // Unbinding needs neither the namespace nor its lock.
    if (name == 0) return bind(nullptr);
    UlxNamespace& buffers = *context->shareGroup->buffers;
    // Held until bind returns. Another context can then neither delete the buffer found nor make a
    // second one for the same name between the lookup and the creation.
    UlxNamespaceLock lock(buffers);
    if (UlxGlObject* found = buffers.Lookup(name)) return bind(static_cast<UlxBufferObject*>(found));
    UlxRef<UlxBufferObject> made(context);
    // On failure bind isn't called, so the old binding stays.
    if (const UlxStatus status = buffers.AcquireOrCreate(context, name, false, &made);
        status != UlxStatus::Ok) {
        return context->SetError(status);
    }
    bind(made.Get());
}

void SpecifyStore(UlxContext* context, GLenum target, GLsizeiptr size, const void* data,
                  UlxBufferStoreDesc store) {
    UlxLimitHeldMemory(context);
    UlxBufferObject* buffer = UlxBoundBuffer(context, target);
    if (!buffer) return;
    // The cast may cut off high bits, 4 GiB + 16 becoming 16, but such a size fails the test below
    // and the store isn't created.
    store.size = u32(size);
    UlxFinishBufferChange(
        context, target,
        UlxIsBufferSize(size) ? buffer->CreateDataStore(context, store, data) : UlxStatus::OutOfMemory);
}

template <class Integer>
void GetBufferParameter(const UlxBufferObject* buffer, GLenum name, Integer* value) {
    if (!buffer) return;
    // Gathered as u64 so that one table serves both widths of query. Sizes have passed
    // UlxIsBufferSize, so they also fit a GLint.
    const std::pair<GLenum, u64> parameters[] = {
        {GL_BUFFER_SIZE, buffer->store.size},
        {GL_BUFFER_USAGE, buffer->store.usage},
        {GL_BUFFER_IMMUTABLE_STORAGE_EXT, buffer->store.immutable},
        {GL_BUFFER_STORAGE_FLAGS_EXT, buffer->store.storageFlags},
        {GL_BUFFER_MAPPED, buffer->IsMapped()},
        {GL_BUFFER_ACCESS_FLAGS, buffer->mapping.access},
        {GL_BUFFER_MAP_OFFSET, buffer->mapping.offset},
        {GL_BUFFER_MAP_LENGTH, buffer->mapping.length},
    };
    for (const auto& parameter : parameters) {
        // A name that isn't in the table leaves the caller's value untouched.
        if (parameter.first == name) *value = Integer(parameter.second);
    }
}

// Borrows both buffers from their binding points, so it mustn't outlive the command.
struct BufferCopy {
    UlxBufferObject* from;
    UlxBufferObject* to;
    u32 readOffset;
    u32 writeOffset;
    u32 size;

    // The bytes written as a box one row high: offset 16 and size 8 give x from 16 to 24. The end
    // has to fit in an i32.
    UlxBox Written() const { return {i32(writeOffset), 0, 0, i32(writeOffset + size), 1, 1}; }
};

// As rows of one-byte pixels, each no wider than an image can be.
UlxStatus CopyWithGpu(UlxContext* context, const BufferCopy& copy) {
    static constexpr UlxFormat kPixel = {UlxInternalFormat::R8, UlxInternalFormat::R8,
                                         ZEB_PIXELFORMAT_R8_UNORM};
    // Asked once for the whole range, before the first row is copied, as the rows themselves would
    // count as use of the destination.
    const bool isAhead = UlxTransfer::MayChangeAhead(context, *copy.to->resource, copy.Written());
    for (u32 done = 0, width; done < copy.size; done += width) {
        // With a limit of 16384, 40000 bytes go as 16384, 16384 and 7232.
        width = std::min(copy.size - done, context->settings->maxTextureSize);
        const auto row = [&](UlxBufferObject* buffer, u32 offset) {
            const i32 x = i32(offset + done);
            return UlxBltImage{
                .resource = buffer->resource, .box = {x, 0, 0, x + i32(width), 1, 1}, .format = &kPixel};
        };
        UlxBltCopy part = {
            .src = row(copy.from, copy.readOffset), .dst = row(copy.to, copy.writeOffset), .raw = true};
        part.dst.ignoreUse = isAhead;
        // Another context may just have given either buffer a smaller store.
        const UlxMutexLock lock(context->shareGroup->mutex);
        // Tested for each row, because the lock is released in between. Returning Ok drops the
        // rest quietly and keeps the caller from trying again with the CPU.
        if (!part.src.resource->Covers(0, part.src.box) || !part.dst.resource->Covers(0, part.dst.box))
            return UlxStatus::Ok;
        // A failure here makes the caller start over with CopyWithCpu for the whole range,
        // including rows already copied.
        ULX_TRY(UlxBltStatusToUlxStatus(context->bltLib->CopyBlt(part)));
    }
    return UlxStatus::Ok;
}

UlxStatus CopyWithCpu(UlxContext* context, const BufferCopy& copy) {
    // An update may give the buffer other memory, and it may be the one that is read.
    const auto memory =
        copy.from->Memory(context) ? copy.from->resource->HoldGfxMem(context, 0) : UlxRef<UlxGfxMem>(context);
    const void* bytes =
        memory ? memory->Map(context, copy.readOffset, copy.size, UlxAccessType::Read) : nullptr;
    if (!bytes) return UlxStatus::OutOfMemory;
    // The status is kept until after Unmap, so the memory is unmapped on failure too.
    const UlxStatus status = copy.to->Update(context, copy.writeOffset, copy.size, bytes);
    memory->Unmap(context);
    return status;
}

// Size 0: the whole buffer.
void TexBufferCommon(UlxContext* context, GLenum internalFormat, GLuint name, u64 offset, u64 size) {
    UlxTextureObject* texture = UlxTexImages::BoundTexture(context, GL_TEXTURE_BUFFER);
    const auto buffer = context->shareGroup->buffers->Acquire<UlxBufferObject>(context, name);
    UlxRef<UlxBufferObject> before(context);  // its end may have to wait for the GPU, and so comes last
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be sampling the texture
    // Attaching or detaching may drop the texture's own reference. This one is declared before the
    // lock and so outlives it, which lets the old buffer end with the lock released.
    before = UlxRef<UlxBufferObject>::Share(context, texture->buffer);
    if (buffer) {
        // The application lays the texels out, so they can't be stored in another format.
        const UlxFormat format =
            UlxResolveFormat(context, {.internalFormat = UlxInternalFormat(internalFormat), .plain = true});
        texture->AttachBuffer(context, buffer.Get(), format, offset, size);
    } else {
        // Reached when the name has no buffer, which is how an application takes the buffer off
        // the texture.
        texture->DetachBuffer(context);
    }
    UlxTexImages::NotifyTextureChanged(context, texture);
}

}  // namespace

// --- Names and bindings

void UlxContext::GlGenBuffers(GLsizei n, GLuint* names) {
    if (const UlxStatus status = shareGroup->buffers->GenerateNames(n, names); status != UlxStatus::Ok) {
        SetError(status);
    }
}

GLboolean UlxContext::GlIsBuffer(GLuint name) {
    // A name from glGenBuffers alone doesn't count yet; its object is made by WithBuffer at the
    // first binding.
    return name != 0 && shareGroup->buffers->HasObject(name);
}

void UlxContext::GlDeleteBuffers(GLsizei n, const GLuint* names) {
    UlxNamespace& buffers = *shareGroup->buffers;
    // Whoever still uses one gets what was written to a mapping. That may take the GPU.
    for (GLsizei i = 0; i < n; ++i) {
        // Done before the namespace is locked, so that other contexts needn't wait for it. The
        // reference keeps the buffer alive meanwhile.
        if (const auto buffer = buffers.Acquire<UlxBufferObject>(this, names[i])) (void)buffer->Unmap(this);
    }
    UlxNamespaceLock lock(buffers);
    for (GLsizei i = 0; i < n; ++i) {
        // Looked up again, since another context may have deleted the name before the lock was
        // taken. This must precede DeleteList, after which the name no longer leads to the buffer.
        if (UlxGlObject* buffer = buffers.Lookup(names[i])) {
            UlxBufferBindings::UnbindBuffer(this, static_cast<UlxBufferObject*>(buffer));
        }
    }
    buffers.DeleteList(n, names, this);
}

void UlxContext::GlBindBuffer(GLenum target, GLuint name) {
    const UlxBufferTargetName point = GlBufferTargetToUlxBufferTarget(target);
    if (point == UlxBufferTargetName::Count) return;
    WithBuffer(this, name,
               [&](UlxBufferObject* buffer) { UlxBufferBindings::SetBindingTarget(this, point, buffer); });
}

void UlxContext::GlBindBufferRange(GLenum target, GLuint index, GLuint name, GLintptr offset,
                                   GLsizeiptr size) {
    const UlxBufferTargetName point = GlBufferTargetToUlxBufferTarget(target);
    if (point == UlxBufferTargetName::Count) return;
    // Only transform feedback has its index tested here, against the number of its binding points.
    if (point == UlxBufferTargetName::TransformFeedback && index >= kUlxTransformFeedbackBuffers) return;
    WithBuffer(this, name, [&](UlxBufferObject* buffer) {
        if (point == UlxBufferTargetName::TransformFeedback) {
            // What lies beyond any buffer stays there.
            const auto bytes = [](GLintptr value) {
                // A plain cast would turn an offset of 4 GiB into 0, a valid place. Clamping gives
                // 2147483648 instead, one more than the largest store; negative values become huge
                // as u64 and end there too.
                return u32(std::min<u64>(u64(value), u64(INT32_MAX) + 1));
            };
            api.transformFeedback->BindBuffer(index, buffer, bytes(offset), bytes(size));
            UlxBufferBindings::DirtyAssociatedBufferApiState(this, point);
        } else {
            UlxBufferBindings::BindIndexedBufferObject(this, point, index, buffer, u64(offset), u64(size));
        }
        // GL binds the buffer to the general target as well as to the indexed point.
        UlxBufferBindings::SetBindingTarget(this, point, buffer);
    });
}

void UlxContext::GlBindBufferBase(GLenum target, GLuint index, GLuint name) {
    // glBindBufferRange accepts no size of 0 for a buffer, which leaves 0 free to mean a binding
    // without a range of its own.
    GlBindBufferRange(target, index, name, 0, 0);
}

// --- Stores

void UlxContext::GlBufferData(GLenum target, GLsizeiptr size, const void* data, GLenum usage) {
    SpecifyStore(this, target, size, data, {.usage = usage});
}

void UlxContext::GlBufferStorageEXT(GLenum target, GLsizeiptr size, const void* data, GLbitfield flags) {
    // The extension defines GL_DYNAMIC_DRAW as the usage that such a store reports. Being
    // immutable, it can't be replaced by a later glBufferData.
    SpecifyStore(this, target, size, data,
                 {.usage = GL_DYNAMIC_DRAW, .immutable = true, .storageFlags = flags});
}

void UlxContext::GlBufferSubData(GLenum target, GLintptr offset, GLsizeiptr size, const void* data) {
    if (UlxBufferObject* buffer = UlxBoundBuffer(this, target)) {
        UlxFinishBufferChange(this, target, buffer->Update(this, u64(offset), u32(size), data));
    }
}

void UlxContext::GlCopyBufferSubData(GLenum readTarget, GLenum writeTarget, GLintptr readOffset,
                                     GLintptr writeOffset, GLsizeiptr size) {
    const BufferCopy copy = {UlxBoundBuffer(this, readTarget), UlxBoundBuffer(this, writeTarget),
                             u32(readOffset), u32(writeOffset), u32(size)};
    // An empty copy ends before the cache operations and the rename, which would be wasted on it.
    if (!copy.from || !copy.to || size == 0) return;
    if (copy.from->shared && !settings->skipSharedBufferCacheOps) {
        HwInsertCacheFlush(UlxCmdBufType::Main);
        HwInsertCacheInvalidate(UlxCmdBufType::Main, 0, 0);
    }
    const UlxBox written = copy.Written();
    // Recorded draws keep the old contents.
    if (UlxResource* to = copy.to->resource; !UlxTransfer::MayChangeAhead(this, *to, written)) {
        if (UlxTransfer::IsReadByDraws(this, *to, written))
            to->habits.NoteUpdateAmongDraws(cmdMgr->CurrentTimestamp().id);
        // The result is ignored because the rename only saves waiting: without it, the copy takes
        // its place after the recorded draws.
        if (UlxTransfer::CanUpdateWithRename(this, *to, 0, UlxTimestampStatus::Pending, &written))
            (void)UlxTransfer::UpdateSubResourceRename(this, to, 0, &written, nullptr,
                                                       UlxTransfer::Rename::IfBusy);
    }
    UlxTransfer::AllowIndexReads(this, *copy.to->resource, written);
    // The CPU is used only when the GPU copy fails, and an error is reported only when both do.
    const bool copied = CopyWithGpu(this, copy) == UlxStatus::Ok || CopyWithCpu(this, copy) == UlxStatus::Ok;
    UlxFinishBufferChange(this, writeTarget, copied ? UlxStatus::Ok : UlxStatus::OutOfMemory);
}

// --- Mappings

void* UlxContext::GlMapBufferRange(GLenum target, GLintptr offset, GLsizeiptr length, GLbitfield access) {
    UlxBufferObject* buffer = UlxBoundBuffer(this, target);
    if (!buffer) return nullptr;
    void* pointer = buffer->Map(this, access, u64(offset), u32(length));
    if (!pointer) SetError(UlxStatus::OutOfMemory);
    return pointer;
}

GLboolean UlxContext::GlUnmapBuffer(GLenum target) {
    UlxBufferObject* buffer = UlxBoundBuffer(this, target);
    if (!buffer) return GL_FALSE;
    // A failed unmap shows twice: as a GL error and as GL_FALSE, which tells the application to
    // fill the store again.
    const UlxStatus status = buffer->Unmap(this);
    UlxFinishBufferChange(this, target, status);
    return status == UlxStatus::Ok;
}

void UlxContext::GlFlushMappedBufferRange(GLenum target, GLintptr offset, GLsizeiptr length) {
    UlxBufferObject* buffer = UlxBoundBuffer(this, target);
    if (!buffer) return;
    // The offset counts from the start of the mapped range, not of the buffer.
    UlxFinishBufferChange(this, target, buffer->FlushRange(this, u64(offset), u32(length)));
}

// --- Queries

void UlxContext::GlGetBufferPointerv(GLenum target, GLenum name, void** pointer) {
    const UlxBufferObject* buffer = UlxBoundBuffer(this, target);
    // Any other name, or a target with no buffer, leaves the caller's pointer unwritten.
    if (buffer && name == GL_BUFFER_MAP_POINTER) *pointer = buffer->mapping.pointer;
}

void UlxContext::GlGetBufferParameteriv(GLenum target, GLenum name, GLint* value) {
    GetBufferParameter(UlxBoundBuffer(this, target), name, value);
}

void UlxContext::GlGetBufferParameteri64v(GLenum target, GLenum name, GLint64* value) {
    GetBufferParameter(UlxBoundBuffer(this, target), name, value);
}

// --- Buffer textures

void UlxContext::GlTexBufferRange(GLenum, GLenum internalFormat, GLuint name, GLintptr offset,
                                  GLsizeiptr size) {
    // The target goes unused, as TexBufferCommon works on the texture bound to GL_TEXTURE_BUFFER.
    TexBufferCommon(this, internalFormat, name, u64(offset), u64(size));
}

void UlxContext::GlTexBuffer(GLenum, GLenum internalFormat, GLuint name) {
    TexBufferCommon(this, internalFormat, name, 0, 0);
}
