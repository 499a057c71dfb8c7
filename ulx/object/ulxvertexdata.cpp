/*
 * Keeps the vertex array state that draws read and prepares its memory for the GPU. Setters record
 * formats, bindings and buffer references and raise dirty bits in the context. For a draw,
 * UpdateInternalVbos sorts the shader's inputs into current values, buffers and client arrays, and
 * copies the last of these into pool memory. MarkGfxMemInUse and MarkVerticesInUse then tell the
 * command manager and the buffers what is read; they rely on the flags that UpdateInternalVbos has
 * set, so it must run first.
 */
#include "ulx/object/ulxvertexdata.h"

#include <algorithm>
#include <cstring>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxgenericattributes.h"
#include "ulx/object/ulxindexrange.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/transfer/ulxpixeltransfer.h"
#include "ulx/transfer/ulxupdaterules.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxrounding.h"
#include "ulx/util/ulxthreads.h"

namespace {
// Totals from 2 GiB up are refused, which also lets the sizes below be narrowed to u32 without
// loss.
constexpr u64 kLargestClientCopy = 1u << 31;

// The bytes of an array that a draw reads. The copy of a client array keeps them at their distance from the
// start, so that the GPU finds a vertex by its number; the bytes in front are never read or written.
struct ArraySpan {
    u64 skip;
    u64 length;
};

// The last element counts only its own size, not a full stride, so nothing past the end of the
// array is touched. With stride 16, element size 12 and vertices 10 to 12, skip is 160 and length
// is 2 * 16 + 12 = 44.
ArraySpan SpanOf(const UlxVertexAttribute& attribute, const UlxVertexBufferBinding& binding,
                 UlxIndexRange vertices, u32 instances) {
    // Instanced arrays advance once per `divisor` instances and ignore the vertex range: 5
    // instances with divisor 2 read 3 elements.
    if (binding.divisor) vertices = {.first = 0, .count = UlxDivideRoundUp<u64>(instances, binding.divisor)};
    // Without this, count - 1 would wrap to a huge length.
    if (vertices.count == 0) return {};
    return {.skip = u64(vertices.first) * binding.stride,
            .length = (vertices.count - 1) * binding.stride + attribute.elementSize};
}

// The count is 64 bits wide because 2^32 doesn't fit into a u32.
constexpr UlxIndexRange kAllVertices = {.first = 0, .count = u64(1) << 32};

// The vertices that a draw reads, or all that there can be.
UlxIndexRange FindVertices(UlxContext* context, const UlxDrawDescriptor& draw, UlxResource& vertexBuffer) {
    if (draw.indirect) return kAllVertices;
    if (!draw.indexed) return {.first = draw.first, .count = draw.count};
    const UlxIndexData& data = context->indexData;
    // A draw of more indices than the index data holds isn't scanned and falls back to all
    // vertices, as does one whose indices can't be looked at.
    const void* indices =
        draw.count <= data.count ? UlxTransfer::GlanceAtIndices(context, draw.count, vertexBuffer) : nullptr;
    UlxIndexRange vertices;
    if (!indices ||
        UlxScanIndices(indices, data.indexSize, draw.count, context->api.primitiveRestartFixedIndex, true,
                       &vertices) != UlxStatus::Ok) {
        return kAllVertices;
    }
    // Beyond the last vertex number the GPU begins again at 0.
    const i64 first = i64(vertices.first) + i32(draw.first);
    // For indexed draws draw.first is a signed base vertex: 0xFFFFFFFE means -2, so a lowest index
    // of 5 gives first 3. A range that leaves 0 to 2^32 - 1 would wrap into two pieces, which one
    // range can't express, so all vertices are taken.
    if (first < 0 || u64(first) + vertices.count > kAllVertices.count) return kAllVertices;
    return {.first = u32(first), .count = vertices.count};
}
}  // namespace

UlxStatus UlxVertexArrayObject::Create(UlxContext* context, UlxVertexArrayObject** vertexArray) {
    // The result is stored before the check, so the caller gets null on failure.
    UlxVertexArrayObject* made = *vertexArray = context->device->hwFactory->HwCreateVertexArrayObject();
    if (!made) return UlxStatus::OutOfMemory;
    made->context = context;
    // Each attribute starts out reading from the binding of its own number.
    for (u32 i = 0; i < kUlxVertexAttribs; ++i) made->attributes[i].binding = i;
    return UlxStatus::Ok;
}

void UlxVertexArrayObject::Destroy(UlxContext*) {
    // The object holds references to its index buffer and vertex buffers, which have to be given
    // back before it is deleted.
    SetIndexBuffer(nullptr);
    for (UlxVertexBufferBinding& binding : bindings) UnbindServerVbo(binding);
    delete this;
}

void UlxVertexArrayObject::SetElement(UlxVertexAttribute& attribute, const UlxVertexElement& element) {
    // The format and elementSize follow from the element alone, so they are still right if it is
    // unchanged.
    if (attribute.element == element) return;
    attribute.element = element;
    bool isInteger;
    const UlxFormatDesc desc = {.format = UlxFormatUtils::NumComponentsToUlxPixFormat(
                                    element.components, element.normalized, element.type, &isInteger),
                                .type = element.type,
                                .plain = true};
    const UlxFormat format = UlxResolveFormat(context, desc);
    context->api.Change(attribute.format, format, UlxGfxDirty::kVertexAttribs);
    attribute.elementSize = UlxElementSize(format.pixelFormat);
}

void UlxVertexArrayObject::SetVertexAttribFormat(u32 index, const UlxVertexElement& element,
                                                 u32 relativeOffset) {
    SetElement(attributes[index], element);
    context->api.Change(attributes[index].relativeOffset, relativeOffset, UlxGfxDirty::kVertexAttribs);
}

void UlxVertexArrayObject::SetVertexAttribState(u32 index, const UlxVertexElement& element, u32 stride,
                                                const void* pointer) {
    // Has to come before the stride is settled, because it brings elementSize up to date.
    SetVertexAttribFormat(index, element, 0);
    SetAttribBinding(index, index);
    // Keeps the stride as given, even 0, while the binding gets the real distance: stride 0 with
    // an element size of 12 becomes 12.
    attributes[index].arrayStride = stride;
    if (stride == 0) stride = attributes[index].elementSize;

    if (UlxBufferObject* buffer = context->api.Buffer(UlxBufferTargetName::Array)) {
        // With a buffer bound to the array target, the pointer is a byte offset into that buffer.
        BindServerVbo(index, buffer, reinterpret_cast<std::uintptr_t>(pointer), stride);
        bindings[index].pointer = pointer;
    } else {
        BindClientVbo(bindings[index], stride, pointer);
    }
}

void UlxVertexArrayObject::BindServerVbo(u32 index, UlxBufferObject* buffer, u64 offset, u32 stride) {
    UlxVertexBufferBinding& binding = bindings[index];
    if (!buffer) return UnbindServerVbo(binding);
    // Until now its attributes were read from a client array or from their current values.
    if (!binding.buffer) context->api.gfxDirtyBits |= UlxGfxDirty::kVertexAttribs;
    // UnbindServerVbo leaves this set. A binding that has lost its buffer is therefore not
    // mistaken for a client array, whose `pointer` would be read by the CPU though it may be just
    // an offset.
    binding.fromBuffer = true;
    context->api.Change(binding.stride, stride, UlxGfxDirty::kVertexBuffers);
    context->api.Change(binding.offset, offset, UlxGfxDirty::kVertexAttribs);
    // Stride and offset are already updated, so the same buffer needs no new reference.
    if (binding.buffer == buffer) return;
    UlxRebind(context, binding.buffer, buffer);
    context->api.gfxDirtyBits |= UlxGfxDirty::kVertexBuffers;
}

void UlxVertexArrayObject::BindClientVbo(UlxVertexBufferBinding& binding, u32 stride, const void* pointer) {
    // The reference must go first, since the assignment below overwrites `buffer` and would leak
    // it.
    UlxRebind(context, binding.buffer, nullptr);
    // Fields not named here return to their defaults. The divisor is carried over because it
    // belongs to the binding, not to the array put there.
    binding = {.stride = stride, .divisor = binding.divisor, .pointer = pointer};
    context->api.gfxDirtyBits |= UlxGfxDirty::kVertexAttribs;
}

void UlxVertexArrayObject::UnbindServerVbo(UlxVertexBufferBinding& binding) {
    // Makes repeated calls harmless, and lets Destroy pass bindings that never had a buffer.
    if (!binding.buffer) return;
    UlxRebind(context, binding.buffer, nullptr);
    binding.offset = 0;
    context->api.gfxDirtyBits |= UlxGfxDirty::kVertexAttribs;
}

void UlxVertexArrayObject::UnbindSpecificServerVbo(UlxBufferObject* buffer) {
    // Several bindings may share the buffer, so all are checked.
    for (UlxVertexBufferBinding& binding : bindings) {
        if (binding.buffer == buffer) UnbindServerVbo(binding);
    }
}

void UlxVertexArrayObject::SetAttribBinding(u32 index, u32 binding) {
    context->api.Change(attributes[index].binding, binding, UlxGfxDirty::kVertexAttribs);
}

void UlxVertexArrayObject::SetBindingDivisor(u32 binding, u32 divisor) {
    context->api.Change(bindings[binding].divisor, divisor, UlxGfxDirty::kVertexAttribs);
}

void UlxVertexArrayObject::EnableAttrib(u32 index, bool enable) {
    context->api.Change(attributes[index].enabled, enable, UlxGfxDirty::kVertexAttribs);
}

void UlxVertexArrayObject::SetIndexBuffer(UlxBufferObject* buffer) {
    UlxRebind(context, indexBuffer, buffer);
}

std::span<const UlxAttributeDesc> UlxVertexArrayObject::ShaderInputs(bool binning) const {
    const UlxPipeline* pipeline = context->api.pipeline;
    const UlxLinkedProgram* program = UlxStageProgram(pipeline, UlxShaderStage::Vertex);
    // Without a vertex program or its tables there are no inputs, and callers simply loop over
    // nothing.
    if (!program || !program->tables) return {};
    const UlxActiveAttribInfo& inputs =
        binning ? program->tables->binningAttributes : program->tables->attributes;
    return {inputs.descs, inputs.count};
}

UlxStatus UlxVertexArrayObject::UpdateInternalVbos(const UlxDrawDescriptor& draw,
                                                   std::span<const UlxAttributeDesc> inputs) {
    // Describes this draw's inputs only. ForEachServerInput and MarkGfxMemInUse read these flags
    // later.
    usesCurrentValues = usesBuffers = usesClientArrays = false;
    for (const UlxAttributeDesc& input : inputs) {
        // A disabled attribute takes its current value, whatever its binding holds.
        if (!IsAttributeEnabled(input.location)) {
            usesCurrentValues = true;
            ULX_TRY(context->genericAttributes->Stage(input.location));
        } else if (bindings[attributes[input.location].binding].fromBuffer) {
            usesBuffers = true;
        } else {
            usesClientArrays = true;
        }
    }
    return usesClientArrays ? CopyClientArrays(draw, inputs) : UlxStatus::Ok;
}

// Works in two passes over the same arrays: the first adds up the space, the second copies into a
// single allocation. Each binding ends up with the offset of its copy from
// clientArrays.gpuAddress.
UlxStatus UlxVertexArrayObject::CopyClientArrays(const UlxDrawDescriptor& draw,
                                                 std::span<const UlxAttributeDesc> inputs) {
    // Only the GPU knows which vertices an indirect draw reads.
    if (draw.indirect) return UlxStatus::Unsupported;

    const UlxVertexAttribute* arrays[kUlxVertexAttribs];
    u32 arrayCount = 0;
    bool perVertex = false;
    for (const UlxAttributeDesc& input : inputs) {
        const UlxVertexAttribute& attribute = attributes[input.location];
        const UlxVertexBufferBinding& binding = bindings[attribute.binding];
        if (!attribute.enabled || binding.fromBuffer) continue;
        // An enabled client array without memory fails the draw before anything is allocated or
        // copied.
        if (!binding.pointer) return UlxStatus::BadData;
        arrays[arrayCount++] = &attribute;
        perVertex |= binding.divisor == 0;
    }

    UlxIndexRange vertices = {.first = draw.first, .count = draw.count};
    // Scanning the indices is needed only if some array advances per vertex; SpanOf ignores the
    // vertex range for the others.
    if (draw.indexed && perVertex) {
        ULX_TRY(UlxNumVerticesAndOffsetFromIb(context, draw.count, &vertices));
        i64 first = i64(vertices.first) + i32(draw.first);
        // Rejects sums below 0 or beyond 32 bits: a lowest index of 5 with base vertex -8 gives
        // -3, which would lie in front of the array.
        if (first != u32(first)) return UlxStatus::BadData;
        vertices.first = u32(first);
    }

    u64 total = 0;
    for (const UlxVertexAttribute* attribute : std::span(arrays, arrayCount)) {
        auto [skip, length] = SpanOf(*attribute, bindings[attribute->binding], vertices, draw.instanceCount);
        // Limiting skip keeps the sum from wrapping, yet a skip that large still reaches the limit
        // and is refused. Rounding up keeps each copy on a word boundary, so 46 bytes take 48.
        total += UlxAlignUp<u64>(std::min(skip, kLargestClientCopy) + length, sizeof(u32));
        if (total >= kLargestClientCopy) return UlxStatus::OutOfMemory;
    }
    u32* words;
    // The pool counts in words; the division is exact because every part of the total is a
    // multiple of 4.
    if (!context->chunkedMemPool->GetChunkedMemPoolSpaceAligned(u32(total / sizeof(u32)), 4, &words,
                                                                &clientArrays.gpuAddress)) {
        return UlxStatus::OutOfMemory;
    }

    clientArrays.bytes = reinterpret_cast<u8*>(words);
    clientArrays.size = 0;
    for (const UlxVertexAttribute* attribute : std::span(arrays, arrayCount)) {
        UlxVertexBufferBinding& binding = bindings[attribute->binding];
        auto [skip, length] = SpanOf(*attribute, binding, vertices, draw.instanceCount);
        binding.offset = clientArrays.size;
        // The same skip applies on both sides. With stride 16 and a skip of 160, vertex 10 lands
        // 10 * 16 bytes after binding.offset.
        std::memcpy(reinterpret_cast<u8*>(words) + binding.offset + skip,
                    static_cast<const u8*>(binding.pointer) + skip, std::size_t(length));
        // Adds up the same rounded sizes as the first pass, so the copies stay within the
        // allocation.
        clientArrays.size += UlxAlignUp(u32(skip + length), sizeof(u32));
    }
    return UlxStatus::Ok;
}

// Calls function(attribute, binding) for the inputs that come from buffers.
template <class Function>
void UlxVertexArrayObject::ForEachServerInput(const Function& function) const {
    if (!usesBuffers) return;
    for (const UlxAttributeDesc& input : ShaderInputs(false)) {
        const UlxVertexAttribute& attribute = attributes[input.location];
        const UlxVertexBufferBinding& binding = bindings[attribute.binding];
        // Tests the buffer itself, not fromBuffer, which may outlast it; the functions called
        // dereference binding.buffer.
        if (attribute.enabled && binding.buffer) function(attribute, binding);
    }
}

// References whole buffers, except that those updated among draws are referenced with no bytes
// unless `asWhole` is set. Returns true if there is such a buffer, whatever `asWhole` says, so the
// caller knows that MarkVerticesInUse has ranges to add.
bool UlxVertexArrayObject::MarkGfxMemInUse(UlxCmdMgr* cmdMgr, bool asWhole) {
    // Others may be giving the buffers other stores.
    const UlxMutexLock lock(context->shareGroup->MutexIfShared());
    if (usesCurrentValues) context->genericAttributes->MarkGfxMemInUse(cmdMgr);
    bool drawsTell = false;
    ForEachServerInput([&](const UlxVertexAttribute&, const UlxVertexBufferBinding& binding) {
        const UlxResource& buffer = *binding.buffer->resource;
        const bool isMarkedByDraws = buffer.habits.IsUpdatedAmongDraws();
        drawsTell |= isMarkedByDraws;
        cmdMgr->GfxMemReferenced(buffer.GfxMem(0), UlxAccessType::Read,
                                 isMarkedByDraws && !asWhole ? kUlxNoBytes : UlxMemRange());
    });
    return drawsTell;
}

// The first pass finds the vertex range, at most once per draw as it may mean scanning indices.
// The second turns it into a byte range for each input whose buffer is updated among draws.
void UlxVertexArrayObject::MarkVerticesInUse(UlxCmdMgr* cmdMgr, const UlxDrawDescriptor& draw) {
    // Only the GPU knows how many instances an indirect draw has.
    const u32 instances = draw.indirect ? ~0u : draw.instanceCount;
    // Stays in force if no input makes a look worthwhile, so the marking then errs towards too
    // many bytes.
    UlxIndexRange vertices = kAllVertices;
    bool hasLooked = false;
    ForEachServerInput([&](const UlxVertexAttribute&, const UlxVertexBufferBinding& binding) {
        UlxResource& buffer = *binding.buffer->resource;
        // Instanced inputs don't need the vertex range, as SpanOf works theirs out from the
        // instances.
        if (!buffer.habits.IsUpdatedAmongDraws() || binding.divisor != 0) return;
        // Evaluated before hasLooked is tested, so NoteIndexedDraw is called for these inputs of
        // an indexed draw even when the range is already known. Indices that don't come from a
        // buffer are looked at regardless of its answer.
        const bool isWorthwhile =
            !draw.indexed || buffer.habits.NoteIndexedDraw() || !context->indexData.buffer;
        if (hasLooked || !isWorthwhile) return;
        vertices = FindVertices(context, draw, buffer);
        hasLooked = true;
    });
    ForEachServerInput([&](const UlxVertexAttribute& attribute, const UlxVertexBufferBinding& binding) {
        const UlxResource& buffer = *binding.buffer->resource;
        if (!buffer.habits.IsUpdatedAmongDraws()) return;
        const ArraySpan span = SpanOf(attribute, binding, vertices, instances);
        // Sums up in 64 bits where the input's first byte lies. An allocation offset of 256,
        // binding offset 64, relative offset 4 and skip 160 give 484; with length 44 the range
        // ends at 528.
        const u64 start = buffer.AllocOffset(0) + binding.offset + attribute.relativeOffset + span.skip;
        constexpr u64 kEnd = ~0u;
        // Both ends are held at the largest u32, since a range over all vertices easily exceeds it
        // and a wrapped end would mark too little.
        binding.buffer->Reference(context, UlxAccessType::Read,
                                  {u32(std::min(start, kEnd)), u32(std::min(start + span.length, kEnd))});
    });
}
