#include "pelk/object/pelkvertexarray.h"

#include <algorithm>

#include "pelk/object/pelkformatutils.h"
#include "pelk/packet/pelkpm4.h"
#include "pelk/packet/pelkregs.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxgenericattributes.h"
#include "ulx/program/ulxprograminfo.h"
#include "ulx/program/ulxsymbols.h"

namespace {
static_assert(kUlxVertexAttribs <= kPelkVertexFetches);

struct Source {
    _ZEBPIXELFORMAT format;
    u64 address;
    u32 size;  // the GPU reads nothing beyond
    u32 stride = 0;
    u32 divisor = 0;
};

// The shader's side of a fetch; `decode` has the array's.
void SetInputRegs(u32 fetch, const UlxAttributeDesc& input, PelkVfdRegs::Decode decode, PelkVfdRegs* regs) {
    using namespace PelkVfd;
    const auto kind = UlxValueKind(input.kind);
    kFetchIndex.Set(decode.instruction, fetch);
    kToFloat.Set(decode.instruction, kind != UlxValueKind::Short && kind != UlxValueKind::Int);
    regs->decodes[fetch] = decode;
    regs->destinations[fetch] = kWriteMask(input.componentMask) | kRegister(input.reg);
}

UlxStatus SetVfdRegs(u32 fetch, const UlxAttributeDesc& input, const Source& source, PelkVfdRegs* regs) {
    using namespace PelkVfd;
    const u32 format = PelkFormatUtils::VfdFormat(source.format);
    if (format == 0 || source.stride > kStride.Mask()) return UlxStatus::Unsupported;

    regs->fetches[fetch] = {u32(source.address), u32(source.address >> 32), source.size, source.stride};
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
    if (base == 0) return UlxStatus::OutOfMemory;
    const u32 offset =
        u32(std::min<u64>(std::min<u64>(binding.offset, size) + attribute.relativeOffset, size));
    return SetVfdRegs(
        fetch, input,
        {attribute.format.pixelFormat, base + offset, size - offset, binding.stride, binding.divisor}, regs);
}

[[gnu::flatten]] UlxStatus PelkVertexArrayObject::CalcVfdRegs(const UlxDrawDescriptor& draw,
                                                              PelkVfdRegs* regs) {
    const std::span<const UlxAttributeDesc> inputs = ShaderInputs(false);
    ULX_TRY(UpdateInternalVbos(draw, inputs));

    const UlxGenericAttributes& values = *context->genericAttributes;
    for (u32 fetch = 0; fetch < inputs.size(); ++fetch) {
        const UlxAttributeDesc& input = inputs[fetch];
        if (IsAttributeEnabled(input.location)) {
            ULX_TRY(SetArrayRegs(fetch, input, regs));
        } else {
            const UlxVertexGenericAttribute& value = values[input.location];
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
        const size_t same = std::ranges::find(all, input.location, &UlxAttributeDesc::location) - all.begin();
        if (same == all.size()) return UlxStatus::Unsupported;
        regs->fetches[fetch] = render.fetches[same];
        SetInputRegs(fetch++, input, render.decodes[same], regs);
    }
    regs->fetchCount = fetch;
    return UlxStatus::Ok;
}
