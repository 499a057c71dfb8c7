#include "pelk/state/pelkvertexfetchstate.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/object/pelkvertexarray.h"
#include "pelk/packet/pelkloadstate.h"

namespace {
// The visibility pass has its values in every context that may have one, also while the draws do without it:
// the next bucket's preamble may need them.
bool MayHaveVisibilityPass(const UlxContext& context) {
    return context.renderModes.standard == UlxRenderMode::HwVizBinning;
}
}  // namespace

UlxStatus PelkVertexFetchState::ValidateVfdState(const UlxDrawDescriptor& draw) {
    auto* vertexArray = static_cast<PelkVertexArrayObject*>(api.vertexArray);
    ULX_TRY(vertexArray->CalcVfdRegs(draw, &regs[u32(PelkPass::Render)], false));
    if (!MayHaveVisibilityPass(context)) return UlxStatus::Ok;
    return vertexArray->CalcVfdRegs(draw, &regs[u32(PelkPass::Visibility)], true);
}

UlxStatus PelkVertexFetchState::ValidateVfdServerSideState() {
    auto* vertexArray = static_cast<PelkVertexArrayObject*>(api.vertexArray);
    ULX_TRY(vertexArray->CalcVfdServerSideStateRegs(&regs[u32(PelkPass::Render)], false));
    if (!MayHaveVisibilityPass(context)) return UlxStatus::Ok;
    return vertexArray->CalcVfdServerSideStateRegs(&regs[u32(PelkPass::Visibility)], true);
}

void PelkVertexFetchState::WriteVfdState(UlxCmdBufType type) {
    const PelkPass pass = PelkPassOf(type);
    const PelkVfdRegs& values = regs[u32(pass)];
    const u32 count = values.fetchCount;
    context.EmitState(type, PelkSetDrawStateGroupId::VertexFetch, [&](Pm4Writer& out) {
        out.Regs(PelkReg::VertexFetchCount, count);
        if (count == 0) return;
        // All 32 fetches are one word more than a packet takes.
        const std::span<const u32> fetches = PelkWordsOf(values.fetches, count);
        out.Regs(PelkReg::VertexFetch, fetches.first(std::min<size_t>(fetches.size(), kPm4MaxRegs)));
        if (fetches.size() > kPm4MaxRegs)
            out.Regs(PelkReg::VertexFetch + kPm4MaxRegs, fetches.subspan(kPm4MaxRegs));
        out.Regs(PelkReg::VertexDecode, PelkWordsOf(values.decodes, count));
        out.Regs(PelkReg::VertexDestination, std::span(values.destinations, count));
    });
    if (pass == PelkPass::Render) api.vertexArray->MarkGfxMemInUse(context.cmdMgr);
}

void PelkVertexFetchState::WriteVfdIndexInstanceOffsets(UlxCmdBufType type) {
    context.EmitState(type, PelkSetDrawStateGroupId::VertexOffsets, [&](Pm4Writer& out) {
        out.Regs(PelkReg::IndexOffset, indexOffset);
        out.Regs(PelkReg::InstanceOffset, 0);
    });
}
