/*
 * Keeps the vertex fetch registers of the render and the visibility pass and emits them as draw
 * states. TakeInputs tells whether the shaders' inputs have changed. A validation computes the
 * render values first, because those of the visibility pass are derived from them. WriteVfdState
 * emits the set that belongs to its command buffer and, for the render pass, marks the vertex
 * memory as in use.
 */
#include "pelk/state/pelkvertexfetchstate.h"

#include <algorithm>

#include "pelk/context/pelkcontext.h"
#include "pelk/object/pelkvertexarray.h"

bool PelkVertexFetchState::Inputs::Take(std::span<const UlxAttributeDesc> taken) {
    // An unchanged list is left alone. A new one must fit in descs.
    if (std::ranges::equal(taken, std::span(descs, count))) return false;
    count = u32(std::ranges::copy(taken, descs).out - descs);
    return true;
}

bool PelkVertexFetchState::TakeInputs() {
    const bool render = inputs[u32(PelkPass::Render)].Take(VertexArray().ShaderInputs(false));
    // Both calls are made before the results are joined, since || would skip the second and leave
    // its inputs old.
    const bool visibility = inputs[u32(PelkPass::Visibility)].Take(VertexArray().ShaderInputs(true));
    return render || visibility;
}

UlxStatus PelkVertexFetchState::ValidateVfdState(const UlxDrawDescriptor& draw) {
    ULX_TRY(VertexArray().CalcVfdRegs(draw, &regs[u32(PelkPass::Render)]));
    return ValidateVisibilityPass();
}

UlxStatus PelkVertexFetchState::ValidateVfdServerSideState() {
    ULX_TRY(VertexArray().CalcVfdServerSideStateRegs(&regs[u32(PelkPass::Render)]));
    // The visibility values have to follow each change of the render values.
    return ValidateVisibilityPass();
}

PelkVertexArrayObject& PelkVertexFetchState::VertexArray() const {
    return *static_cast<PelkVertexArrayObject*>(api.vertexArray);
}

// The visibility pass has its values in every context that may have one, also while the draws do without it:
// the next bucket's preamble may need them.
UlxStatus PelkVertexFetchState::ValidateVisibilityPass() {
    if (context.renderModes.standard != UlxRenderMode::HwVizBinning) return UlxStatus::Ok;
    return VertexArray().CalcBinningVfdRegs(regs[u32(PelkPass::Render)], &regs[u32(PelkPass::Visibility)]);
}

void PelkVertexFetchState::WriteVfdState(UlxCmdBufType type) {
    const PelkPass pass = PelkPassOf(type);
    const PelkVfdRegs& values = regs[u32(pass)];
    const u32 count = values.fetchCount;
    context.EmitState(type, PelkSetDrawStateGroupId::VertexFetch, [&](Pm4Writer& out) {
        out.Regs(PelkReg::VertexFetchCount, count);
        // With a count of 0 there are no further registers to write.
        if (count == 0) return;
        const Pm4Records fetches(values.fetches, count);
        if (fetches.size() <= kPm4MaxRegs) [[likely]] {
            out.Regs(PelkReg::VertexFetch, fetches);
        } else {
            // All 32 fetches are one word more than a packet takes.
            out.Regs(PelkReg::VertexFetch, fetches.first(kPm4MaxRegs));
            // The second packet goes on at the register where the first one ended.
            out.Regs(PelkReg::VertexFetch + kPm4MaxRegs, fetches.subspan(kPm4MaxRegs));
        }
        out.Regs(PelkReg::VertexDecode, Pm4Records(values.decodes, count));
        out.Regs(PelkReg::VertexDestination, Pm4Records(values.destinations, count));
    });
    // The visibility pass leaves marksEachDraw as the render pass has set it.
    if (pass != PelkPass::Render) return;
    // The draw in front of a preamble has only told its vertices if the last state asked for it.
    const bool asWhole = type == UlxCmdBufType::RenderPreamble && !marksEachDraw;
    // The answer is kept for the next preamble, which asks for whole buffers only if this was
    // false.
    marksEachDraw = api.vertexArray->MarkGfxMemInUse(context.cmdMgr, asWhole);
}

void PelkVertexFetchState::MarkVerticesOf(const UlxDrawDescriptor& draw) {
    api.vertexArray->MarkVerticesInUse(context.cmdMgr, draw);
}

void PelkVertexFetchState::WriteVfdIndexInstanceOffsets(UlxCmdBufType type) {
    context.EmitState(type, PelkSetDrawStateGroupId::VertexOffsets, [&](Pm4Writer& out) {
        out.Regs(PelkReg::IndexOffset, indexOffset);
        out.Regs(PelkReg::InstanceOffset, 0);
    });
}
