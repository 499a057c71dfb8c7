/*
 * Fills the vertex-fetch registers that a draw needs, giving each shader input the fetch of the
 * same index. CalcVfdRegs does the full job: it brings the internal buffers up to date, then
 * describes either the attribute's array or its constant generic value. CalcVfdServerSideStateRegs
 * rewrites just the entries of enabled arrays with a buffer, so it needs registers that
 * CalcVfdRegs has filled. CalcBinningVfdRegs derives the visibility pass's set from the finished
 * render set and reads no array state. Errors return at once and may leave the registers partly
 * written.
 */
#include "pelk/object/pelkvertexarray.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "pelk/object/pelkformatutils.h"
#include "pelk/packet/pelkpm4.h"
#include "pelk/packet/pelkregs.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxgenericattributes.h"
#include "ulx/program/ulxprograminfo.h"
#include "ulx/program/ulxsymbols.h"
#include "ulx/util/ulxrounding.h"

namespace {
static_assert(kUlxVertexAttribs <= kPelkVertexFetches);

// The GPU knows no longer strides.
constexpr u32 kLongestStride = PelkVfd::kStride.Mask();

// The shader's side of a fetch; `decode` has the array's.
void SetInputRegs(u32 fetch, const UlxAttributeDesc& input, PelkVfdRegs::Decode decode, PelkVfdRegs* regs) {
    using namespace PelkVfd;
    // The format and instancing bits in `decode` stay as they are; the index, the conversion and
    // the destination depend on the shader, so they are set anew for each pass.
    const auto kind = UlxValueKind(input.kind);
    kFetchIndex.Set(decode.instruction, fetch);
    kToFloat.Set(decode.instruction, kind != UlxValueKind::Short && kind != UlxValueKind::Int);
    regs->decodes[fetch] = decode;
    regs->destinations[fetch] = kWriteMask(input.componentMask) | kRegister(input.reg);
}

UlxStatus SetVfdRegs(u32 fetch, const UlxAttributeDesc& input, const PelkVertexArrayObject::Source& source,
                     PelkVfdRegs* regs) {
    using namespace PelkVfd;
    const u32 format = PelkFormatUtils::VfdFormat(source.format);
    if (format == 0) return UlxStatus::Unsupported;

    regs->fetches[fetch] = {u32(source.address), u32(source.address >> 32), source.size, source.stride};
    // Divisor 0 steps per vertex but still writes a step of 1; divisor 3 sets the instanced bit
    // and writes 3.
    const u32 instruction = kInstanced(source.divisor != 0) | kFormat(format) |
                            kComponentOrder(PelkFormatUtils::VfdCompOrder(source.format)) | kAlwaysSet(1);
    SetInputRegs(fetch, input, {instruction, std::max(source.divisor, 1u)}, regs);
    return UlxStatus::Ok;
}
}  // namespace

UlxStatus PelkVertexArrayObject::SetArrayRegs(u32 fetch, const UlxAttributeDesc& input, PelkVfdRegs* regs) {
    const UlxVertexAttribute& attribute = attributes[input.location];
    const UlxVertexBufferBinding& binding = bindings[attribute.binding];
    const u64 base = binding.buffer ? binding.buffer->GpuAddr(context) : clientArrays.gpuAddress;
    const u32 size = binding.buffer ? binding.buffer->store.size : clientArrays.size;
    // An empty store may have no address, as its fetch gets size 0.
    if (base == 0 && size != 0) return UlxStatus::OutOfMemory;
    // Both clamps work in 64 bits, so the sum can't wrap. With size 100, binding offset 96 and
    // relative offset 8, the result is 100, which leaves a fetch of 0 bytes instead of a huge
    // wrapped size.
    const u32 offset =
        u32(std::min<u64>(std::min<u64>(binding.offset, size) + attribute.relativeOffset, size));
    Source source = {attribute.format.pixelFormat, base + offset, size - offset, binding.stride,
                     binding.divisor};
    if (source.stride > kLongestStride) ULX_TRY(PackArray(attribute, offset, &source));
    return SetVfdRegs(fetch, input, source, regs);
}

// Elements that are so far apart are few: all of them are copied, and again for the next draw.
[[gnu::noinline]] UlxStatus PelkVertexArrayObject::PackArray(const UlxVertexAttribute& attribute, u32 offset,
                                                             Source* source) {
    usesClientArrays = true;
    // `distance` keeps the old stride, while the copy is packed to whole words: elements of 6
    // bytes lie 8 apart.
    const u32 distance = std::exchange(source->stride, UlxAlignUp(attribute.elementSize, 4u));
    // The division below would wrap at size 0.
    if (source->size == 0) return UlxStatus::Ok;
    UlxBufferObject* buffer = bindings[attribute.binding].buffer;
    const u8* bytes = buffer ? buffer->Peek(context, offset, source->size) : clientArrays.bytes + offset;
    const u32 last = (source->size - 1) / distance;
    u32* words;
    if (!bytes || !context->chunkedMemPool->GetChunkedMemPoolSpaceAligned((last + 1) * source->stride / 4, 4,
                                                                          &words, &source->address)) {
        return UlxStatus::OutOfMemory;
    }
    // The last element may be cut off by the end of the buffer. With 8200 bytes, a distance of
    // 4096 and elements of 12, `last` is 2 and `rest` is 8, so the copy ends at 2 * 12 + 8 = 32
    // bytes.
    const u32 rest = std::min(source->size - last * distance, attribute.elementSize);
    for (u32 i = 0; i <= last; ++i) {
        std::memcpy(words + i * source->stride / 4, bytes + i * distance,
                    i == last ? rest : attribute.elementSize);
    }
    source->size = last * source->stride + rest;
    return UlxStatus::Ok;
}

[[gnu::flatten]] UlxStatus PelkVertexArrayObject::CalcVfdRegs(const UlxDrawDescriptor& draw,
                                                              PelkVfdRegs* regs) {
    const std::span<const UlxAttributeDesc> inputs = ShaderInputs(false);
    // Comes before the loop because SetArrayRegs reads `clientArrays`.
    ULX_TRY(UpdateInternalVbos(draw, inputs));

    const UlxGenericAttributes& values = *context->genericAttributes;
    for (u32 fetch = 0; fetch < inputs.size(); ++fetch) {
        const UlxAttributeDesc& input = inputs[fetch];
        if (IsAttributeEnabled(input.location)) {
            ULX_TRY(SetArrayRegs(fetch, input, regs));
        } else {
            const UlxVertexGenericAttribute& value = values[input.location];
            // The stride stays 0, so every vertex reads the same value.
            ULX_TRY(SetVfdRegs(fetch, input,
                               {value.PixelFormat(), values.GpuAddress(input.location), sizeof value.value},
                               regs));
        }
    }
    regs->fetchCount = u32(inputs.size());
    return UlxStatus::Ok;
}

UlxStatus PelkVertexArrayObject::CalcVfdServerSideStateRegs(PelkVfdRegs* regs) {
    const std::span<const UlxAttributeDesc> inputs = ShaderInputs(false);
    // Skipped inputs still count, which keeps the fetch numbers those of CalcVfdRegs.
    for (u32 fetch = 0; fetch < inputs.size(); ++fetch) {
        const UlxVertexAttribute& attribute = attributes[inputs[fetch].location];
        if (attribute.enabled && bindings[attribute.binding].buffer) {
            ULX_TRY(SetArrayRegs(fetch, inputs[fetch], regs));
        }
    }
    return UlxStatus::Ok;
}

UlxStatus PelkVertexArrayObject::CalcBinningVfdRegs(const PelkVfdRegs& render, PelkVfdRegs* regs) const {
    const std::span<const UlxAttributeDesc> all = ShaderInputs(false);
    u32 fetch = 0;
    for (const UlxAttributeDesc& input : ShaderInputs(true)) {
        // Fetches are renumbered without gaps. If the render pass reads locations 0, 2 and 5 and
        // this one 0 and 5, fetch 1 here copies fetch 2 there.
        const size_t same = std::ranges::find(all, input.location, &UlxAttributeDesc::location) - all.begin();
        if (same == all.size()) return UlxStatus::Unsupported;
        regs->fetches[fetch] = render.fetches[same];
        SetInputRegs(fetch++, input, render.decodes[same], regs);
    }
    regs->fetchCount = fetch;
    return UlxStatus::Ok;
}
