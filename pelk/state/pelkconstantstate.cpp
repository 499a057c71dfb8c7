/*
 * Copies the constants of the programs in use to pool memory and passes the places of the copies
 * to the pipeline, which writes the commands. Upload fills a table by shader stage and
 * WriteConstants hands that table on, so Upload has to run first when values have changed or a
 * flush has come between. Draws and dispatches keep separate records of which kinds still have a
 * copy for the coming submission.
 */
#include "pelk/state/pelkconstantstate.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/packet/pelkloadstate.h"
#include "pelk/state/pelkstate.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/util/ulxrounding.h"

using Copy = PelkUploadedConstants::Copy;

void PelkConstantState::Upload(PelkWork work, u32 kinds) {
    // After ForgetUploads the entry is 0, and its complement requests every kind even if the
    // caller passes 0. Once it holds kAll, only the kinds asked for are copied again.
    kinds |= ~current[u32(work)];
    // A flush from here on takes them back, but leaves the copies to the record that is being written.
    current[u32(work)] = PelkConstants::kAll;
    for (const UlxLinkedProgram* program : api.pipeline->ProgramsOf(work == PelkWork::Dispatch)) {
        const UlxProgramTables& tables = *program->tables;
        const bool named = tables.namedConstants && (kinds & PelkConstants::kNamed);
        const bool uniforms = tables.uniforms && (kinds & PelkConstants::kDefaultUniforms);
        const PelkUploadedConstants copies = {named ? ValidateNamedUniformConstants(*program) : Copy{},
                                              uniforms ? UpdateCBuffer(*program) : Copy{}};
        for (u32 stage : UlxSetBits(Pipeline().Needs(work).stages)) {
            // A program may supply several stages, which then share one copy. Stages of another
            // program wait for its turn in the outer loop.
            if (api.pipeline->Program(UlxShaderStage(stage)) != program) continue;
            if (named) uploads[stage].named = copies.named;
            if (uniforms) uploads[stage].uniforms = copies.uniforms;
        }
    }
}

// Null when there is no memory, which the pool reports.
u8* PelkConstantState::AllocateCBuffer(UlxChunkedMemPool* pool, u32 bytes, Copy* copy) {
    constexpr u32 kVectorDwords = 4;
    u32* words;
    // In dwords, and at least one vector: a setting of 64 bytes gives 16, while 4 bytes would give
    // 1 and is raised to 4.
    const u32 alignment = std::max(settings.uniformStorageAlignment / 4, kVectorDwords);
    if (!pool->GetChunkedMemPoolSpaceAligned(UlxDivideRoundUp(bytes, 4), alignment, &words,
                                             &copy->gpuAddress)) {
        return nullptr;
    }
    u8* buffer = reinterpret_cast<u8*>(words);
    copy->cpuAddress = buffer;
    return buffer;
}

Copy PelkConstantState::UpdateCBuffer(const UlxLinkedProgram& program) {
    const UlxCBufferDescriptor& buffer = *program.tables->uniforms;
    Copy copy;
    // Without memory the copy is returned as constructed, and Upload stores it in place of the
    // previous one.
    if (u8* to = AllocateCBuffer(context.defaultUniformMemPool, buffer.shadowSize, &copy)) {
        std::memcpy(to, buffer.shadow, buffer.shadowSize);
        // Has to follow the memcpy, which would overwrite it. The values go into the copy, not
        // into the shadow.
        if (program.result->usesDepthRange) program.WriteDepthRange(to, api.depthNear, api.depthFar);
    }
    return copy;
}

Copy PelkConstantState::ValidateNamedUniformConstants(const UlxLinkedProgram& program) {
    Copy copy;
    if (u8* to = AllocateCBuffer(context.namedUniformMemPool, program.NamedCBuffer()->shadowSize, &copy)) {
        state.namedConstants.Fill(program, to, copy.gpuAddress);
    }
    return copy;
}

void PelkConstantState::ReferenceAtomicCounters(PelkWork work) {
    for (const UlxLinkedProgram* program : api.pipeline->ProgramsOf(work == PelkWork::Dispatch)) {
        const UlxAtomicCounterTable& counters = program->result->symbols.atomicCounters;
        if (counters.bufferCount == 0) continue;
        for (u32 binding = 0; binding < kUlxAtomicCounterBindings; ++binding) {
            UlxBufferObject* buffer = api.atomicCounterBuffers.points[binding].buffer;
            if (!buffer || counters.buffers[binding].counterCount == 0) continue;
            buffer->Reference(&context, UlxAccessType::ReadWrite | UlxAccessType::ByShader);
        }
    }
}

void PelkConstantState::WriteConstants(UlxCmdBufType type, PelkWork work, u32 kinds) {
    if ((kinds & PelkConstants::kNamed) && Pipeline().Needs(work).atomicCounters)
        ReferenceAtomicCounters(work);
    Pipeline().WriteUboState(context, type, work, kinds, uploads);
    Pipeline().WriteConstants(context, type, work, kinds, uploads);
}

void PelkConstantState::WriteDrawParamsToConstantRam(UlxCmdBufType type) {
    const u32 vector = Pipeline().VertexShader(PelkPassOf(type))->Metadata().Stage().drawParameterOffset;
    // Without an offset the vertex shader has no place for draw parameters. Otherwise one vector
    // is loaded, with the vertex base as its second value and zeros around it.
    if (vector == kVoskNoLocation) return;
    Pm4EmitAll(context.cmdMgr, type, [&](Pm4Writer& out) {
        PelkLoadInline(out, {PelkStateBlock::VsShader, PelkLoadState::kConstants, vector, 1}, 0,
                       context.draws.vertexBase, 0, 0);
    });
}
