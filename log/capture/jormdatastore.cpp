#include "log/capture/jormdatastore.h"

#include <algorithm>
#include <optional>

#include "log/capture/jormparameterstream.h"
#include "log/capture/ulxlogutils.h"
#include "ulx/context/ulxbufferbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/draw/ulxdrawvalidation.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxindexrange.h"
#include "ulx/object/ulxvertexdata.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/util/ulxrounding.h"

// The data that a call reads without naming it: the client arrays of a draw, and what was written to a
// mapped buffer. Where there is none, or none to be had, the call gets a single 0.

namespace {

// The pointer to indices of a draw, as it was recorded.
struct IndexParameter {
    u32 tag = kJormTagNull;
    u64 address = 0;
    std::span<const u8> bytes = {};
};

// Takes the parameters of the call back from its record, in their order. Behind the end there are zeros.
class ParameterReader {
public:
    explicit ParameterReader(const JormParameterStream& stream) : rest(stream.Data(), stream.Size()) {}

    template <class T>
    T Read() {
        T value = 0;
        const std::span<const u8> bytes = Take(sizeof value);
        std::copy(bytes.begin(), bytes.end(), reinterpret_cast<u8*>(&value));
        return value;
    }

    IndexParameter ReadIndices() {
        IndexParameter indices = {.tag = Read<u32>()};
        if (indices.tag == kJormTagNull) return indices;
        indices.address = Read<u64>();
        if (indices.tag == kJormTagPointerValue) return indices;
        const u32 size = Read<u32>();
        if (indices.tag == kJormTagArray) indices.bytes = Take(size);
        return indices;
    }

private:
    std::span<const u8> Take(std::size_t size) {
        const std::span<const u8> taken = rest.first(std::min(size, rest.size()));
        rest = rest.subspan(taken.size());
        return taken;
    }

    std::span<const u8> rest;
};

// --- Draws

// What a draw command has among its parameters.
struct DrawKind {
    bool indexed = false;
    bool ranged = false;
    bool instanced = false;
    bool baseVertex = false;
};

std::optional<DrawKind> DrawKindOf(UlxLogCall call) {
    switch (call) {
        case UlxLogCall::GlDrawArrays:
            return DrawKind{};
        case UlxLogCall::GlDrawArraysInstanced:
            return DrawKind{.instanced = true};
        case UlxLogCall::GlDrawElements:
            return DrawKind{.indexed = true};
        case UlxLogCall::GlDrawElementsInstanced:
            return DrawKind{.indexed = true, .instanced = true};
        case UlxLogCall::GlDrawElementsBaseVertex:
            return DrawKind{.indexed = true, .baseVertex = true};
        case UlxLogCall::GlDrawElementsInstancedBaseVertex:
            return DrawKind{.indexed = true, .instanced = true, .baseVertex = true};
        case UlxLogCall::GlDrawRangeElements:
            return DrawKind{.indexed = true, .ranged = true};
        case UlxLogCall::GlDrawRangeElementsBaseVertex:
            return DrawKind{.indexed = true, .ranged = true, .baseVertex = true};
        default:
            return std::nullopt;
    }
}

// The elements of the vertex arrays that a draw reads.
struct DrawExtent {
    UlxIndexRange vertices;
    u32 instances = 1;
};

// The locations of the vertex shader's inputs that come from the application's memory; a matrix has one for
// each column.
class ClientArrays {
public:
    explicit ClientArrays(UlxContext* context) {
        // A link that is still open decides what the inputs are.
        const UlxPipeline* pipeline = context->api.pipeline;
        if (pipeline) pipeline->SettleLinks(context);
        if (UlxHasNewerLinks(pipeline)) UlxDrawValidation::TakeNewerLinks(context);
        const UlxVertexArrayObject& vertexArray = *context->api.vertexArray;
        for (const UlxAttributeDesc& input : vertexArray.ShaderInputs(false)) {
            const UlxVertexAttribute& attribute = vertexArray.attributes[input.location];
            if (!attribute.enabled || vertexArray.bindings[attribute.binding].fromBuffer) continue;
            if (std::find(begin(), end(), input.location) == end()) locations[count++] = input.location;
        }
    }

    u32 Count() const { return count; }
    const u32* begin() const { return locations; }
    const u32* end() const { return locations + count; }

private:
    u32 locations[kUlxVertexAttribs];
    u32 count = 0;
};

// An index that restarts the primitive names no vertex, and 0xFFFFFFFF never does.
UlxIndexRange GetDrawElementsRange(const UlxContext* context, std::span<const u8> indices, u32 indexSize) {
    const bool restart = indexSize == sizeof(u32) || context->api.primitiveRestartFixedIndex;
    UlxIndexRange range;
    const UlxStatus status =
        UlxScanIndices(indices.data(), indexSize, u32(indices.size() / indexSize), restart, true, &range);
    return status == UlxStatus::Ok ? range : UlxIndexRange{};
}

// Nothing when the indices lie outside their buffer. Reading them from there may wait for the GPU.
std::optional<UlxIndexRange> VerticesOfIndices(UlxContext* context, IndexParameter indices, i32 count,
                                               GLenum type) {
    const bool inBuffer = indices.tag == kJormTagPointerValue;
    UlxBufferObject* buffer = context->api.Buffer(UlxBufferTargetName::ElementArray);
    if (inBuffer && (!buffer || indices.address >= buffer->store.size)) return std::nullopt;
    if (!inBuffer && indices.tag != kJormTagArray) return UlxIndexRange{};
    if (count < 0 || (type != GL_UNSIGNED_BYTE && type != GL_UNSIGNED_SHORT && type != GL_UNSIGNED_INT)) {
        return UlxIndexRange{.first = 0, .count = 1};
    }

    const u32 indexSize = UlxLogUtils::GetTypeSize(type);
    if (inBuffer && count > 0) {
        const u32 size = u32(std::min<u64>(u64(count) * indexSize, buffer->store.size - indices.address));
        const u8* bytes = buffer->Peek(context, indices.address, size);
        if (!bytes) return std::nullopt;
        indices.bytes = {bytes, size};
    }
    return GetDrawElementsRange(context, indices.bytes, indexSize);
}

// Numbers that GL refuses leave nothing to be read.
std::optional<DrawExtent> ReadDrawExtent(UlxContext* context, DrawKind kind, ParameterReader parameters) {
    DrawExtent extent;
    parameters.Read<GLenum>();  // the mode
    if (!kind.indexed) {
        const i32 first = parameters.Read<i32>(), count = parameters.Read<i32>();
        if (first >= 0 && count >= 0) extent.vertices = {u32(first), u32(count)};
    } else {
        UlxIndexRange stated;
        if (kind.ranged) {
            const u32 start = parameters.Read<u32>(), end = parameters.Read<u32>();
            if (end < start) return extent;
            stated = {start, u64(end) - start + 1};
        }
        const i32 count = parameters.Read<i32>();
        const GLenum type = parameters.Read<GLenum>();
        const IndexParameter indices = parameters.ReadIndices();
        // Many applications state a range without an end, so the indices tell it, unless they are left out.
        if (indices.tag & kJormTagOmitted) {
            extent.vertices = stated;
        } else {
            const std::optional<UlxIndexRange> vertices = VerticesOfIndices(context, indices, count, type);
            if (!vertices) return std::nullopt;
            extent.vertices = *vertices;
        }
    }
    if (kind.instanced) extent.instances = u32(std::max(parameters.Read<i32>(), 0));
    if (kind.baseVertex) {
        const i64 first = i64(extent.vertices.first) + parameters.Read<i32>();
        extent.vertices =
            first == u32(first) ? UlxIndexRange{u32(first), extent.vertices.count} : UlxIndexRange{};
    }
    return extent;
}

// The parameters of the glVertexAttribPointer or glVertexAttribIPointer with which a replay sets the array
// up: the data is packed, and in place of the pointer stands the offset at which it begins.
void WriteVertexAttribArray(const UlxDispatch* dispatch, u32 location, const DrawExtent& extent,
                            JormParameterStream* stream) {
    const UlxVertexArrayObject& vertexArray = *dispatch->context->api.vertexArray;
    const UlxVertexAttribute& attribute = vertexArray.attributes[location];
    const UlxVertexBufferBinding& binding = vertexArray.bindings[attribute.binding];

    const bool integer = attribute.element.pureInteger;
    stream->WriteUInt32(
        kUlxLogIn, u32(integer ? UlxLogCall::GlVertexAttribIPointer : UlxLogCall::GlVertexAttribPointer));
    stream->WriteUInt32(kUlxLogIn, location);
    stream->WriteUInt32(kUlxLogIn, attribute.element.components);
    stream->WriteUInt32(kUlxLogIn, GLenum(attribute.element.type));
    if (!integer) stream->WriteBool(kUlxLogIn, UlxPixelInfo(attribute.format.pixelFormat).IsNormalized());
    stream->WriteInt32(kUlxLogIn, 0);  // the stride

    const UlxIndexRange elements =
        binding.divisor ? UlxIndexRange{0, UlxDivideRoundUp<u64>(extent.instances, binding.divisor)}
                        : extent.vertices;
    const u32 elementSize = UlxLogUtils::GetVertexAttribSize(dispatch, location);
    stream->WriteUInt32(kUlxLogIn, elementSize * elements.first);

    const std::uintptr_t start = reinterpret_cast<std::uintptr_t>(binding.pointer);
    const void* data =
        start ? reinterpret_cast<const void*>(start + std::uintptr_t(binding.stride) * elements.first)
              : nullptr;
    const i64 size = i64(elements.count * elementSize);
    if (binding.stride == elementSize) {
        stream->WriteUInt8Array(kUlxLogIn, size, data);
    } else {
        stream->WriteUInt8ArrayInterleaved(kUlxLogIn, size, data, elementSize, binding.stride);
    }
}

bool ProcessDraw(const UlxDispatch* dispatch, DrawKind kind, JormParameterStream* stream) {
    const ClientArrays arrays(dispatch->context);
    if (arrays.Count() == 0) return false;
    const std::optional<DrawExtent> extent =
        ReadDrawExtent(dispatch->context, kind, ParameterReader(*stream));
    if (!extent) return false;
    stream->WriteUInt32(kUlxLogIn, arrays.Count());
    for (u32 location : arrays) WriteVertexAttribArray(dispatch, location, *extent, stream);
    return true;
}

// --- Mapped buffers

// An empty one when no buffer is bound there, or the buffer isn't mapped.
UlxBufferObject::Mapping MappingAt(const UlxContext* context, GLenum glTarget) {
    const UlxBufferTargetName target = GlBufferTargetToUlxBufferTarget(glTarget);
    const UlxBufferObject* buffer =
        context->api.Buffer(target == UlxBufferTargetName::Count ? UlxBufferTargetName::Array : target);
    return buffer && buffer->IsMapped() ? buffer->mapping : UlxBufferObject::Mapping{};
}

bool ProcessFlushMappedBufferRange(const UlxContext* context, JormParameterStream* stream) {
    ParameterReader parameters(*stream);
    const UlxBufferObject::Mapping mapping = MappingAt(context, parameters.Read<GLenum>());
    const u32 offset = parameters.Read<u32>(), length = parameters.Read<u32>();
    if (length == 0 || u64(offset) + length > mapping.length) return false;
    stream->WriteUInt8Array(kUlxLogIn, length, static_cast<const u8*>(mapping.pointer) + offset);
    return true;
}

// A mapping that is flushed explicitly has delivered its bytes with each flush.
bool ProcessUnmapBuffer(const UlxContext* context, JormParameterStream* stream) {
    const UlxBufferObject::Mapping mapping = MappingAt(context, ParameterReader(*stream).Read<GLenum>());
    const GLbitfield access = mapping.access & (GL_MAP_WRITE_BIT | GL_MAP_FLUSH_EXPLICIT_BIT);
    if (access != GL_MAP_WRITE_BIT || mapping.length == 0) return false;
    stream->WriteUInt8Array(kUlxLogIn, mapping.length, mapping.pointer);
    return true;
}

// Returns whether it has appended anything.
bool AppendData(UlxLogCall call, const UlxDispatch* dispatch, JormParameterStream* stream) {
    if (dispatch->answersWithoutContext) return false;  // the call may just have lost the context
    if (const std::optional<DrawKind> kind = DrawKindOf(call)) return ProcessDraw(dispatch, *kind, stream);
    return call == UlxLogCall::GlUnmapBuffer ? ProcessUnmapBuffer(dispatch->context, stream)
                                             : ProcessFlushMappedBufferRange(dispatch->context, stream);
}

}  // namespace

bool JormDataStore::IsPreProcessed(UlxLogCall call) {
    return DrawKindOf(call) || call == UlxLogCall::GlFlushMappedBufferRange ||
           call == UlxLogCall::GlUnmapBuffer;
}

void JormDataStore::PreProcess(UlxLogCall call, UlxDispatch* dispatch, JormParameterStream* stream) {
    if (IsPreProcessed(call) && !AppendData(call, dispatch, stream)) stream->WriteUInt32(kUlxLogIn, 0);
}
