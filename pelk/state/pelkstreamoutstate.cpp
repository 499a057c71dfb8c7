/*
 * Turns the bound transform feedback object and the varyings that the program captures into the
 * registers by which the GPU stores vertices. The validating methods fill plain members and the
 * writing methods emit them, so a validation has to come before the write that uses it. Both
 * halves meet in vertexSizes: it comes from the program, yet WriteTransformFeedbackBuffers needs
 * it to tell which buffers the draws fill. How far a buffer has been filled is kept in GPU memory,
 * from where later draws pick it up.
 */
#include "pelk/state/pelkstreamoutstate.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/shader/pelkbufferrange.h"
#include "ulx/program/ulxprogramresult.h"

namespace {
constexpr u32 kLoadOffsetFlags = 3u << 30;  // of Pm4Op::MemToReg: the memory word counts words
constexpr u32 kVertexSizeMask = 0x3FF;

u32 BufferReg(u32 reg, u32 buffer) {
    return reg + buffer * PelkReg::kStreamOutStride;
}
}  // namespace

UlxStatus PelkStreamOutState::ValidateTransformFeedbackBuffers() {
    const UlxTransformFeedbackObject& feedback = *api.transformFeedback;
    UlxResource& filledSizes = *feedback.filledSizes;
    // The memory has to be there first, for all filled-size addresses below are worked out from
    // it.
    ULX_TRY(filledSizes.PrepareGpuAccess(&context, 0));
    const u64 filledSizesAddress = filledSizes.GfxMem(0)->GpuAddress() + filledSizes.AllocOffset(0);

    for (u32 i = 0; i < kUlxTransformFeedbackBuffers; ++i) {
        const UlxTransformFeedbackObject::Binding& binding = feedback.bindings[i];
        // On failure the buffers before this one have new entries and the rest still have their
        // old ones.
        if (!PelkBufferRange::HasMemory(&context, binding.buffer)) return UlxStatus::OutOfMemory;
        const auto range = PelkBufferRange::Of(&context, binding.buffer, binding.offset, binding.size);
        // This also zeroes address, end and offset. A binding without room thus keeps an end of 0,
        // by which isWritten later turns it down.
        buffers[i] = {.filledSizeAddress =
                          filledSizesAddress + i * context.HwBufferFilledSizeAlignmentInBytes()};
        if (range.size == 0) continue;
        // The address goes back to where offset 0 lies, since end and offset both count from
        // there. With an offset of 16 and a size of 10 the end is 26, cut to 24 so that it falls
        // on a whole word.
        buffers[i].address = range.gpuAddress - binding.offset;
        buffers[i].end = (binding.offset + range.size) / 4 * 4;
        buffers[i].offset = binding.offset;
    }
    return UlxStatus::Ok;
}

void PelkStreamOutState::ValidateTransformFeedbackState() {
    using namespace PelkStreamOutMap;
    // Leaving early with zeros here makes WriteTransformFeedbackState switch the capture off.
    control = mapCount = 0;
    if (!api.transformFeedback->IsWriting()) return;
    const UlxProgramResult& result = *Pipeline().LastVertexProgram()->result;

    const u32 bufferCount = std::min(u32(result.XFbBuffers().size()), kUlxTransformFeedbackBuffers);
    for (u32 i = 0; i < kUlxTransformFeedbackBuffers; ++i) {
        // Strides come in bytes and the register counts words, so 24 becomes 6. Buffers that the
        // program lacks get 0.
        vertexSizes[i] = i < bufferCount ? result.XFbBufferStride(i) / 4 & kVertexSizeMask : 0;
        if (i < bufferCount)
            control |= PelkStreamOutControl::kEnable(true) | 1u << i * PelkStreamOutControl::kBitsPerBuffer;
    }

    std::ranges::fill(map, 0);
    // At least 1, since 0 means off, even if the program has no elements to capture.
    mapCount = 1;
    for (const VOSK_SO_ELEMENT& element : result.XFbElements()) {
        // Components are numbered through all registers, four to each, and two share a map word.
        // Register 2 from component 1 on starts at 9, the second field of map[4], which raises
        // mapCount to 5. The sum is 64 bits wide so that a large register can't wrap round and
        // pass the bounds test.
        const u64 first = u64(element.reg) * 4 + element.firstComponent;
        for (u32 i = 0; i < element.componentCount && first + i < kPelkVaryingComponents; ++i) {
            const u32 component = u32(first + i);
            const u32 entry = kBuffer(element.buffer) | kOffset(element.offset / 4 + i) | kEnable(true);
            Pm4Field{component % 2 * kComponentBits, kComponentBits}.Set(map[component / 2], entry);
            mapCount = std::max(mapCount, component / 2 + 1);
        }
    }
}

void PelkStreamOutState::WriteTransformFeedbackState(UlxCmdBufType type) {
    if (mapCount == 0) return Pm4EmitRegs(context.cmdMgr, type, PelkReg::StreamOutControl, 0);
    // The packet consists of pairs of a register and its value.
    Pm4EmitPacket(context.cmdMgr, type, Pm4Op::SetStreamOutState, [&](Pm4Writer& out) {
        out.Words(PelkReg::StreamOutControl, control);
        for (u32 i = 0; i < kUlxTransformFeedbackBuffers; ++i) {
            out.Words(BufferReg(PelkReg::StreamOutVertexSize, i), vertexSizes[i]);
        }
        out.Words(PelkReg::StreamOutMapIndex, PelkStreamOutMap::kRestart);
        // One register takes all the map words in turn, so their order counts and the restart has
        // to stand in front.
        for (u32 entry : std::span(map, mapCount)) out.Words(PelkReg::StreamOutMap, entry);
    });
}

void PelkStreamOutState::WriteTransformFeedbackBuffers(UlxCmdBufType type) {
    const UlxTransformFeedbackObject& feedback = *api.transformFeedback;
    const bool continues = feedback.hasWritten;  // a flush that makes room for these words may be lost

    auto isWritten = [&](u32 i) { return vertexSizes[i] != 0 && buffers[i].end != 0; };
    Pm4EmitAll(context.cmdMgr, type, [&](Pm4Writer& out) {
        for (u32 i = 0; i < kUlxTransformFeedbackBuffers; ++i) {
            const Buffer& buffer = buffers[i];
            out.Regs(BufferReg(PelkReg::StreamOutBuffer, i), Pm4Address{buffer.address}, buffer.end);
            out.Regs(BufferReg(PelkReg::StreamOutFilledSizeAddress, i), Pm4Address{buffer.filledSizeAddress});
            if (continues && isWritten(i)) {  // how far earlier draws have come, only the GPU knows
                // The flush goes before the load, which reads the filled size from memory.
                context.WriteSyncEvent(out, Pm4Event::CacheFlush);
                out.Packet(Pm4Op::MemToReg, BufferReg(PelkReg::StreamOutOffset, i) | kLoadOffsetFlags,
                           Pm4Address{buffer.filledSizeAddress});
            } else {
                out.Regs(BufferReg(PelkReg::StreamOutOffset, i), buffer.offset);
            }
        }
    });

    constexpr UlxAccessType kWriter = UlxAccessType::ByTransformFeedback;
    for (u32 i = 0; i < kUlxTransformFeedbackBuffers; ++i) {
        if (!isWritten(i)) continue;
        feedback.bindings[i].buffer->Reference(&context, UlxAccessType::Write | kWriter);
    }
    // Read by the load above as well as written, hence both kinds of access.
    feedback.filledSizes->UpdateGfxMemReference(context.cmdMgr, 0, UlxAccessType::ReadWrite | kWriter);
}
