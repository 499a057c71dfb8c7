/*
 * Emits the constants of a pipeline's stages, as loads into constant storage and as tables of
 * buffer sizes and addresses. Both ways list the stages that run in the pass and resolve each
 * buffer through StageBuffers, either to the context's uploaded copy or to the bound uniform
 * buffer. Boolean expressions and tables are worked out before their packets are emitted, the
 * ranges of the loads while they are.
 */
#include "pelk/context/pelkcontext.h"
#include "pelk/packet/pelkloadstate.h"
#include "pelk/shader/pelkbufferrange.h"
#include "pelk/shader/pelkpipeline.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxrounding.h"

// How shaders get at constant buffers. The ranges that the compiler has chosen are loaded into the stage's
// constant storage before it runs; the rest is read from memory, through a table of addresses and sizes.

namespace {

constexpr u32 kVectorBytes = 16;
constexpr u32 kLargestTableSize = 0xFFFF;

// A shader, and where its constant buffers are.
struct StageBuffers {
    PelkContext* context;
    const PelkStageInfo* info;
    const UlxProgramHwMetadata* shader;
    const PelkLinkedProgram* program;
    UlxCompiledHwShaderType type;  // under which the program describes it
    const PelkUploadedConstants* uploads;
    u32 booleans;  // see EvaluateBooleans

    // Null both for a slot that this shader type doesn't use and for a buffer of which it has no
    // bytes.
    const UlxCBufferDescriptor* Find(u32 slot) const {
        const UlxProgramTables& tables = *program->tables;
        for (const UlxCBufferDescriptor& buffer : std::span(tables.cbuffers, tables.cbufferCount)) {
            if (buffer.slots[type] == i32(slot) && buffer.sizes[type] != 0) return &buffer;
        }
        return nullptr;
    }
    u32 KindOf(const UlxCBufferDescriptor& buffer) const {
        if (!buffer.own) return PelkConstants::kUniformBlocks;
        // The default uniforms are recognized by address, so the argument has to be the program's
        // own descriptor and not a copy of it.
        return &buffer == program->tables->uniforms ? PelkConstants::kDefaultUniforms : PelkConstants::kNamed;
    }
    // For the program's own buffers only: a uniform block would be given the copy of the default
    // uniforms.
    const PelkUploadedConstants::Copy& CopyOf(const UlxCBufferDescriptor& buffer) const {
        return KindOf(buffer) == PelkConstants::kNamed ? uploads->named : uploads->uniforms;
    }
    const UlxIndexedBufferBinding& BindingOf(const UlxCBufferDescriptor& buffer) const {
        // The program maps the block to a binding point, and the context knows what is bound
        // there.
        return context->api.uniformBuffers.points[program->tables->uniformBlockBindings[buffer.blockIndex]];
    }
    // The shader's part of the buffer. Uploaded copies come without memory, as they are referenced already.
    PelkBufferRange RangeOf(const UlxCBufferDescriptor& buffer) const {
        if (!buffer.own) return PelkBufferRange::Of(context, BindingOf(buffer));
        const PelkUploadedConstants::Copy& copy = CopyOf(buffer);
        // The empty range tells callers that there is nothing to read, so they don't use the null
        // address.
        if (!copy.cpuAddress) return {};
        // With a shadow of 256 bytes and an offset of 64, the range is the 192 bytes from 64 on.
        return {nullptr, copy.gpuAddress + buffer.offsets[type], buffer.shadowSize - buffer.offsets[type]};
    }
};

// The stages of `wanted` (a bit each) that run in the pass.
class StageList {
public:
    StageList(const PelkPipeline& pipeline, PelkContext& context, PelkPass pass, PelkWork work, u32 wanted,
              const PelkStageConstants& uploads) {
        const bool visibility = pass == PelkPass::Visibility;
        PelkForEachStage(work, wanted, [&](UlxShaderStage stage) {
            if (visibility && stage != UlxShaderStage::Vertex) return;
            // That pass has the buffers of the full vertex shader, for which alone the program lists them.
            const PelkHwShader* shader = visibility ? pipeline.VertexShader(pass) : pipeline.Shader(stage);
            // The booleans aren't given here and start at 0; WriteConstants fills them in.
            stages[count++] = {&context,
                               &PelkStage(stage),
                               &shader->Metadata(),
                               pipeline.StageProgram(stage),
                               UlxHwShaderTypeOf(stage),
                               &uploads[u32(stage)]};
        });
    }
    std::span<StageBuffers> All() { return {stages, count}; }

private:
    StageBuffers stages[kUlxShaderStageCount];
    u32 count = 0;
};

u32 KindOfSlot(u32 slot) {
    switch (slot) {
        case kVoskSlotNamedConstants:
            return PelkConstants::kNamed;
        case kVoskSlotDefaultUniforms:
            return PelkConstants::kDefaultUniforms;
        case kVoskSlotCompilerDefined:
            return 0;  // the shader loads these itself
        default:
            return PelkConstants::kUniformBlocks;
    }
}

// False where there is no such word.
bool ReadWord(const StageBuffers& stage, const UlxCBufferDescriptor& buffer, u32 offset, u32* word) {
    // Rounded down to a whole word, so an offset of 14 reads at 12.
    offset = offset / 4 * 4;
    // The sum is made in 64 bits, so that a large offset can't wrap and pass. A missing copy stops
    // here as well, before its null address is used.
    if (u64(offset) + sizeof *word > stage.RangeOf(buffer).size) return false;
    if (buffer.own) {
        std::memcpy(word, stage.CopyOf(buffer).cpuAddress + buffer.offsets[stage.type] + offset,
                    sizeof *word);
        return true;
    }
    UlxReportRendering("Mapping UBO to program boolean expression");
    const UlxIndexedBufferBinding& binding = stage.BindingOf(buffer);
    const u8* bytes = binding.buffer->Peek(stage.context, binding.offset + offset, sizeof *word);
    if (bytes) std::memcpy(word, bytes, sizeof *word);
    return bytes != nullptr;
}

// It may wait for the GPU, and flush for that.
u32 EvaluateBooleans(const StageBuffers& stage) {
    u32 results = 0;
    for (const auto& expression : stage.shader->BooleanConstantExpressions()) {
        const UlxCBufferDescriptor* buffer = stage.Find(expression.buffer);
        u32 word;
        // A missing buffer or word leaves the bit 0. The limit on resultBit keeps the shift below
        // defined.
        if (buffer && expression.resultBit < 32 && ReadWord(stage, *buffer, expression.offset, &word)) {
            results |= u32(PelkLinkedProgram::EvalBoolConstExpression(expression, word))
                       << expression.resultBit;
        }
    }
    return results;
}

void WriteConstantLoads(Pm4Writer& out, const StageBuffers& stage, u32 kinds) {
    const PelkStateBlock block = stage.info->shaderBlock;
    for (const VOSK_CONSTANT_CACHE_ENTRY& entry : stage.shader->ConstBufferCacheEntries()) {
        if (!(KindOfSlot(entry.buffer) & kinds)) continue;
        // The counting run is the one that gives uniform blocks their memory, which may flush.
        const bool looksUp = !out.IsCounting() || KindOfSlot(entry.buffer) == PelkConstants::kUniformBlocks;
        // The counting run doesn't look up the program's own buffers, so they take the Nop path
        // below, which has the length of a load.
        const UlxCBufferDescriptor* buffer = looksUp ? stage.Find(entry.buffer) : nullptr;
        const PelkBufferRange range = buffer ? stage.RangeOf(*buffer) : PelkBufferRange{};
        const u32 vectors = UlxDivideRoundUp(range.size, kVectorBytes);
        // Source and size count vectors of 16 bytes. A range of 100 bytes has 7, so an entry with
        // source 5 and size 4 loads 2, and one with source 7 loads nothing. An empty range loads
        // nothing for any entry.
        if (entry.source >= vectors) {
            out.Packet(Pm4Op::Nop, 0, 0, 0);  // as long as a load: both runs have to write the same amount
            continue;
        }
        range.MarkAsRead(stage.context->cmdMgr);
        const u32 loaded = std::min(entry.size, vectors - entry.source);
        PelkLoadFromMemory(out, {block, PelkLoadState::kConstants, entry.destination, loaded},
                           range.gpuAddress + u64(entry.source) * kVectorBytes);
    }
}

// The table of one stage.
struct PelkShaderCBSlotState {
    const PelkStageInfo* stage;
    u32 sizes[kVoskConstantSlotCount / 2];  // 16 bits each
    u32 addresses[kVoskConstantSlotCount][2];
    // The slots whose addresses are written, a bit each.
    u32 ownSlots;
    u32 blockSlots;

    void Write(Pm4Writer& out) const {
        const u32 table = stage->constantBufferTable;
        // Unlike the addresses, the sizes are sent for the whole table each time.
        PelkLoadInline(out,
                       {stage->constantBufferBlock, PelkLoadState::kBufferSizes, table * kPelkBufferSizeUnits,
                        kPelkBufferSizeUnits},
                       sizes);
        // Each set goes out as one run from its lowest to its highest slot: slots 2 and 5 give
        // first 2 and count 4. The entries between are overwritten too, so their addresses have to
        // be right as well.
        for (u32 slots : {blockSlots, ownSlots}) {
            if (slots == 0) continue;
            const u32 first = u32(std::countr_zero(slots));
            const u32 count = u32(std::bit_width(slots)) - first;
            PelkLoadInline(out,
                           {stage->constantBufferBlock, PelkLoadState::kBufferAddresses,
                            table * kPelkBufferAddressUnits + first, count},
                           Pm4Records(&addresses[first], count));
        }
    }
};

PelkShaderCBSlotState GenerateShaderCBSlotState(const StageBuffers& stage, u32 kinds) {
    PelkShaderCBSlotState table = {.stage = stage.info};
    const UlxProgramTables& tables = *stage.program->tables;
    for (const UlxCBufferDescriptor& buffer : std::span(tables.cbuffers, tables.cbufferCount)) {
        const u32 slot = u32(buffer.slots[stage.type]);
        // A negative slot becomes a huge u32 and is skipped here too.
        if (slot >= kVoskConstantSlotCount) continue;
        const PelkBufferRange range = stage.RangeOf(buffer);
        // Slot 3 is the upper half of sizes[1]. The cap keeps a buffer of, say, 0x12000 bytes from
        // spilling out of its 16 bits, and the |= relies on the table starting as zeros.
        table.sizes[slot / 2] |= std::min(range.size, kLargestTableSize) << slot % 2 * 16;
        // Stored before the tests below, since Write also sends the slots that lie between marked
        // ones.
        table.addresses[slot][0] = u32(range.gpuAddress);
        table.addresses[slot][1] = u32(range.gpuAddress >> 32);
        // A buffer of an unwanted kind has its size in the table but isn't marked, so its address
        // goes out only if it lies between marked slots.
        if (range.size == 0 || !(stage.KindOf(buffer) & kinds)) continue;
        range.MarkAsRead(stage.context->cmdMgr);
        // The range is marked as read before this test, so a fully mapped buffer is tracked too,
        // although it needs no address.
        if (stage.shader->ConstantBufferSlotIsFullyMapped(slot)) continue;
        if (buffer.own) {
            table.ownSlots |= 1u << slot;
        } else {
            table.blockSlots |= 1u << slot;
        }
    }
    return table;
}

}  // namespace

void PelkPipeline::WriteConstants(PelkContext& context, UlxCmdBufType type, PelkWork work, u32 kinds,
                                  const PelkStageConstants& uploads) const {
    const auto group = work == PelkWork::Draw ? PelkSetDrawStateGroupId::Constants : kPelkNoGroup;
    const PelkPass pass = PelkPassOf(type);
    // A state group has to be complete in itself, so a partial update is widened to all kinds.
    if (context.UsesStateGroup(type, group)) kinds = PelkConstants::kAll;

    StageList stages(*this, context, pass, work, Needs(work).loadingStages[u32(pass)], uploads);
    // Done before EmitState, since reading a word may flush and the callback also has a run that
    // only counts.
    for (StageBuffers& stage : stages.All()) stage.booleans = EvaluateBooleans(stage);
    context.EmitState(type, group, [&](Pm4Writer& out) {
        for (const StageBuffers& stage : stages.All()) {
            WriteConstantLoads(out, stage, kinds);
            if (stage.shader->BooleanConstantExpressions().empty()) continue;
            out.Regs(stage.info->booleansReg, stage.booleans);
        }
    });
}

void PelkPipeline::WriteUboState(PelkContext& context, UlxCmdBufType type, PelkWork work, u32 kinds,
                                 const PelkStageConstants& uploads) const {
    // One stage that reads buffers from memory is enough for the tables of all stages in the pass
    // to be written.
    if (!Needs(work).bufferTables) return;
    const auto group = work == PelkWork::Draw ? PelkSetDrawStateGroupId::UniformBuffers : kPelkNoGroup;
    // The GPU replays a group after a preemption, so it can't build on the one before.
    if (context.UsesStateGroup(type, group)) kinds = PelkConstants::kAll;

    PelkShaderCBSlotState tables[kUlxShaderStageCount];
    u32 count = 0;
    StageList stages(*this, context, PelkPassOf(type), work, Needs(work).stages, uploads);
    // Built outside the callback, because resolving a uniform block may flush. Only the first
    // `count` tables are initialized, so the callback goes no further.
    for (const StageBuffers& stage : stages.All()) tables[count++] = GenerateShaderCBSlotState(stage, kinds);
    context.EmitState(type, group, [&](Pm4Writer& out) {
        for (const PelkShaderCBSlotState& table : std::span(tables, count)) table.Write(out);
    });
}
