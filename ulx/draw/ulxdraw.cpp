/*
 * Carries out GL draws, direct or indirect and with or without indices, by turning each into a
 * descriptor and passing it to one template, Draw. That opens a command record, fetches the
 * indices, validates the state, and only then runs PreDraw, the caller's packet writer and
 * PostDraw, in this order. If the indices or the validation fail, nothing is issued, but the call
 * is still counted. PostDraw leaves behind what later steps go by: flags and heuristics of the
 * render bucket, transform feedback offsets and the frame's flags. The index data travels in the
 * context, not in the descriptor.
 */
#include "ulx/draw/ulxdraw.h"

#include <cstring>

#include "ulx/context/ulxactivequeries.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxdebugaids.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/draw/ulxdrawvalidation.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/object/ulxvertexdata.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/stream/ulxheldmemory.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxrenderinglayout.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/util/ulxrounding.h"

namespace {

using enum UlxCmdBufType;

// ---- Before a draw

bool NeedsVertexBase(const UlxApiState& api) {
    const UlxLinkedProgram* program = UlxStageProgram(api.pipeline, UlxShaderStage::Vertex);
    return program && (program->result->VsNeedsVertexId() || program->result->VsUsesDrawParams());
}

// The GPU counts the vertex ids of each draw from 0.
void SetVertexBase(UlxContext* context, u32 base) {
    // An unchanged base leaves the constants alone, so a run of draws that all start at vertex 0
    // dirties nothing. A draw from 30 after one from 0 stores 30, and marks the draw parameters
    // only if the current vertex program reads them.
    if (base == context->draws.vertexBase) return;
    // A program that comes later and needs it gets all its constants then.
    context->draws.vertexBase = base;
    if (NeedsVertexBase(context->api)) context->api.gfxDirtyBits |= UlxGfxDirty::kDrawParameters;
}

// The result is 1, 2 or 4. SetupIndexBuffer relies on a power of two when it masks the offset with
// size - 1 and shifts by the number of trailing zeros.
u32 IndexSize(UlxPixType type) {
    return type == UlxPixType::UNSIGNED_BYTE ? 1 : type == UlxPixType::UNSIGNED_SHORT ? 2 : 4;
}

// Puts the indices into pool memory, for arrays of the application and for buffer offsets that
// aren't a multiple of the index size. data.indexSize must be set before. A null pointer or a
// count of 0 gives false without a GL error, which merely skips the draw.
bool CopyIndices(UlxContext* context, const void* indices, u32 count) {
    constexpr u32 kAlignmentDwords = 4;
    UlxIndexData& data = context->indexData;
    const u64 bytes = u64(count) * data.indexSize;
    if (!indices || count == 0) return false;
    // The product is taken in 64 bits, as 0x40000000 indices of 4 bytes would wrap to 0 in 32. The
    // limit has to come before the narrowing to u32 below, where 3 indices of 2 bytes, 6 bytes in
    // all, reserve 2 dwords.
    if (bytes > INT32_MAX) {
        context->SetError(UlxStatus::OutOfMemory);
        return false;
    }
    u32* copy;
    data.memory = context->chunkedMemPool->GetChunkedMemPoolSpaceAligned(
        UlxDivideRoundUp(u32(bytes), 4), kAlignmentDwords, &copy, &data.gpuAddress);
    if (!data.memory) return false;
    std::memcpy(copy, indices, size_t(bytes));
    data.count = count;
    return true;
}

// Fills UlxContext::indexData; false when there are no indices to draw with.
bool SetupIndexBuffer(UlxContext* context, UlxPixType type, const void* indices, u32 count) {
    UlxIndexData& data = context->indexData;
    UlxBufferObject* buffer = context->api.vertexArray->indexBuffer;
    // Assigning the whole struct resets the other members, so no memory or address of the previous
    // draw remains if one of the returns below is taken.
    data = {.indexSize = IndexSize(type), .buffer = buffer};
    if (!buffer) {
        data.cpuAddress = indices;
        return CopyIndices(context, indices, count);
    }

    const uintptr_t offset = reinterpret_cast<uintptr_t>(indices);
    // Compared at full pointer width, before the offset is narrowed to u32. An offset at the very
    // end fails as well, and so does any offset into an empty buffer; this keeps the subtraction
    // below from wrapping.
    if (offset >= buffer->store.size) return false;
    data.offset = u32(offset);
    const u32 available = buffer->store.size - data.offset;
    // 16-bit indices at offset 3 of a 10-byte buffer have 7 bytes left, so at most 3 of them are
    // copied; the cut keeps the read inside the buffer.
    if (data.offset & (data.indexSize - 1)) {
        UlxReportPerformance(&context->khrDebug, "Unaligned Index buffer - clone the data to aligned buffer");
        count = std::min(count, available / data.indexSize);
        return CopyIndices(context, buffer->Peek(context, offset, count * data.indexSize), count);
    }
    data.memory = buffer->Memory(context);
    if (!data.memory) {
        context->SetError(UlxStatus::OutOfMemory);
        return false;
    }
    data.gpuAddress = data.memory->GpuAddress() + offset;
    data.count = (available + data.indexSize - 1) >> std::countr_zero(data.indexSize);
    return true;
}

// The counts serve the choice of the render mode, which isn't worth a wait for the GPU; the first vertex is
// waited for where the shader needs it. To the ids of indexed draws the GPU adds the base vertex itself.
UlxDrawDescriptor DescribeIndirectDraw(UlxContext* context, UlxPrimType primType, bool indexed, u64 offset) {
    // Has to come first: NeedsVertexBase below looks at the link result of the vertex program, and
    // an outdated one could decide wrongly whether the first vertex is worth a wait.
    if (UlxHasNewerLinks(context->api.pipeline)) [[unlikely]]
        UlxDrawValidation::TakeNewerLinks(context);
    struct {
        u32 count, instanceCount, first;
    } arguments = {};
    UlxBufferObject* buffer = context->api.Buffer(UlxBufferTargetName::DrawIndirect);
    if (UlxGfxMem* memory = buffer ? buffer->MemoryForCpu(context) : nullptr) {
        const bool stalls = UlxIsInUse(memory->UsageStatus(context, UlxAccessType::Read));
        // Idle memory is read at once, busy memory only for a draw without indices whose shader
        // needs the first vertex. Otherwise the arguments stay 0, which means unknown. With
        // indices the third word is the first index and not a vertex, hence the base of 0 below.
        const bool reads = !stalls || (!indexed && NeedsVertexBase(context->api));
        const u8* bytes = reads ? buffer->Peek(context, offset, sizeof arguments) : nullptr;
        if (bytes) std::memcpy(&arguments, bytes, sizeof arguments);
    }
    SetVertexBase(context, indexed ? 0 : arguments.first);
    return {arguments.count, primType, 0, arguments.instanceCount, indexed, true};
}

// For commands that both streams need: with a visibility pass, a wait or flush written to the
// render stream alone would do nothing for the other one.
template <class Write>
void InBothPasses(const UlxContext* context, const Write& write) {
    if (context->buckets->HasVisibilityPass()) write(Visibility);
    write(Render);
}

// Geometry is tested first because it runs after tessellation: with both in use, its output is
// what the primitive queries have to count.
UlxShaderStage LastVertexStage(UlxPuntFlags draw) {
    if (draw.Has(UlxPunt::kGeometryShader)) return UlxShaderStage::Geometry;
    return draw.Has(UlxPunt::kTessellation) ? UlxShaderStage::TessEvaluation : UlxShaderStage::Vertex;
}

// Comes after the validation and before the packets, so that the waits, cache operations and
// markers precede the draw. The marker carries the number of calls before this one, as Draw raises
// drawCallCount only afterwards.
void PreDraw(UlxContext* context) {
    context->activeQueries->CountPrimitivesOf(LastVertexStage(context->draws.effects.puntFlags));
    const UlxSettings& settings = *context->settings;
    // The setting for the caches brings the wait with it, so that they are invalidated only behind
    // the earlier work.
    if (settings.waitForIdleBeforeDraw || settings.invalidateCachesBeforeDraw) {
        InBothPasses(context, [&](UlxCmdBufType type) {
            context->HwInsertWaitForIdle(type);
            if (settings.invalidateCachesBeforeDraw) context->HwInsertCacheInvalidate(type, 0, 0);
        });
    }
    // Another process may have written the buffer without the driver's knowledge.
    const UlxBufferObject* uniforms = context->api.Buffer(UlxBufferTargetName::Uniform);
    if (uniforms && uniforms->shared && !settings.skipSharedBufferCacheOps) {
        context->HwInsertCacheFlush(Main);
        context->HwInsertCacheInvalidate(Main, 0, 0);
    }
    if (settings.apiMarkers) context->HwAddDrawApiMarker(context->draws.drawCallCount);
    context->HwPreDraw();
}

// ---- After a draw

// A flush in the middle of the draw has ended the access that the draw began in, and one in the middle of the
// preamble leaves that incomplete: each asks for the preamble again.
void GeneratePreamble(UlxContext* context) {
    constexpr u32 kMostAttempts = 3;
    for (u32 attempt = 0; attempt < kMostAttempts; ++attempt) {
        context->buckets->EnsureAccess();
        context->binLog.DriverFlow("Generating preamble");
        // Cleared before the hardware layer starts, not after: if a flush in the middle sets the
        // flag again, that survives the call and the loop goes round once more. EnsureAccess is
        // repeated because such a flush has ended the access.
        context->buckets->recorded &= ~UlxRecorded::kGfxPreambleDue;
        context->HwGeneratePreamble();
        if (!context->buckets->recorded.Has(UlxRecorded::kGfxPreambleDue)) break;
    }
    // Still due after the last attempt means that no complete preamble was recorded, so the
    // commands are given up.
    if (context->buckets->recorded.Has(UlxRecorded::kGfxPreambleDue)) context->cmdMgr->LoseCommands();
    context->cmdMgr->ConfirmEntries(RenderPreamble);
    if (UlxCmdBuf* visibility = context->cmdMgr->CmdBuf(VisibilityPreamble)) visibility->ConfirmEntries();
}

// Vertices are clamped by the mode of the feedback object, not by that of the draw: with triangles
// captured, 7 vertices in 2 instances advance it by 6 * 2 = 12. The product is made in 64 bits and
// held at the largest u32.
void AdvanceTransformFeedback(UlxContext* context, const UlxDrawDescriptor& draw) {
    UlxTransformFeedbackObject& feedback = *context->api.transformFeedback;
    const u64 vertices =
        u64(UlxDraw::ClampNumVertices(UlxPrimType(feedback.primitiveMode), draw.count)) * draw.instanceCount;
    feedback.UpdateBufferOffsets(u32(std::min<u64>(vertices, ~0u)));
    // The next draw may be in another bucket or submission, and has to find how far this one has come; or it
    // draws what was captured.
    InBothPasses(context, [&](UlxCmdBufType type) {
        context->HwFlushTransformFeedbackBuffers(type);
        context->HwInsertWaitForIdle(type);
    });
    context->api.gfxDirtyBits |= UlxGfxDirty::kTransformFeedbackBuffers;
}

// The value is cut to the range of u32 first, so the sum stays below 2^33 and can't wrap in 64
// bits. 0xFFFFFFF0 plus 0x20 gives 0xFFFFFFFF, where wrapping would give 0x10 and make a huge
// bucket look tiny.
void AddSaturating(u32& sum, u64 value) {
    sum = u32(std::min<u64>(sum + std::min<u64>(value, ~0u), ~0u));
}

// Whether the viewport and the scissor let a draw touch all bins. In an atlas they mostly don't. Windows and
// tiled regions have rules of their own for what is loaded and stored.
bool MayTouchAllBins(const UlxContext& context) {
    const UlxApiState& api = context.api;
    if (api.drawFramebuffer->IsDefault() || context.tiledRegion->IsActive()) return true;
    const auto reaches = [&](const UlxWindowBox& box) {
        return api.drawFramebuffer->renderingLayouts[0]->ReachesAllBins(
            {box.left, box.bottom, box.right, box.top});
    };
    return reaches(api.viewport) && (!api.scissorTest || reaches(api.scissor));
}

// Tells the open access what the flush goes by when it chooses how to render the bucket.
void CountDraw(UlxContext* context, const UlxDrawDescriptor& draw) {
    const UlxDrawEffects& effects = context->draws.effects;
    UlxRenderBucketParams& access = context->buckets->params;
    UlxPuntHeuristics& heuristics = access.heuristics;
    access.contents |= effects.contents;
    heuristics.flags |= effects.puntFlags;
    // A draw for which no samples are counted takes the flag away, even if an earlier one has set
    // it. The setting brings it in only with the first draw of the bucket, so this has to run
    // before the number of draws is raised below.
    if (!context->activeQueries->CountsSamples()) {
        heuristics.flags &= ~UlxPunt::kSamplesQuery;
    } else if (heuristics.draws == 0 && context->settings->puntOnOcclusionQuery &&
               !effects.puntFlags.Has(UlxPunt::kFoveated)) {
        heuristics.flags |= UlxPunt::kSamplesQuery;
    }

    const u64 vertices = u64(draw.count) * draw.instanceCount;
    ++heuristics.draws;
    AddSaturating(heuristics.vertices, vertices);
    // The vertices are the bucket's total and include this draw already, so a draw counts as wide
    // only while that total is at most kQuad. Comparing first spares later draws the look at the
    // layout.
    if (heuristics.vertices <= UlxPuntHeuristics::kQuad && MayTouchAllBins(*context)) ++heuristics.wideDraws;
    AddSaturating(heuristics.instances, draw.instanceCount);
    if (effects.vertexTextureLookups) {
        // At least 1, so that an indirect draw with unknown counts leaves a trace: with 2 lookups
        // it adds 2, where 6 known vertices add 12. The upper bound keeps the product within 64
        // bits.
        AddSaturating(heuristics.texturedVertices,
                      std::clamp<u64>(vertices, 1, ~0u) * effects.vertexTextureLookups);
    }
    heuristics.textureSampleInstructions += effects.fragmentTextureLookups;
    heuristics.textureSamplesInLoop += effects.fragmentLookupsInLoops;

    context->api.drawFramebuffer->active |= effects.active;
}

// The notes in the bucket come last, after the preamble and the confirmation of the entries.
// Generating the preamble may meet a flush, and notes made earlier could belong to an access that
// has ended since.
void PostDraw(UlxContext* context, const UlxDrawDescriptor& draw) {
    using namespace UlxRecorded;
    const UlxSettings& settings = *context->settings;
    if (settings.waitForIdleAfterDraw) {
        InBothPasses(context, [&](UlxCmdBufType type) { context->HwInsertWaitForIdle(type); });
    }
    const bool captures = context->api.transformFeedback->IsWriting();
    if (captures) AdvanceTransformFeedback(context, draw);
    context->HwPostDraw();
    UlxRecordedFlags& recorded = context->buckets->recorded;
    if (recorded.Has(kGfxPreambleDue)) GeneratePreamble(context);
    context->cmdMgr->ConfirmVizAndRenderEntries();

    // Setting kDraw and clearing kDispatchLast is what lets UlxDraw::FollowsDraw answer true after
    // a draw.
    recorded = (recorded & ~kDispatchLast) | kDraw | kUnbucketed | context->draws.effects.recorded;
    if (captures) {
        context->api.transformFeedback->NoteWrite(context->cmdMgr->CurrentTimestamp());
        recorded |= kShaderWrites | kFeedback;
        context->buckets->params.heuristics.flags |= UlxPunt::kTransformFeedback;
    }
    context->backBuffers->frame |= context->draws.effects.frame;
    if (!context->tiledRegion->IsActive()) context->backBuffers->SetSwapHistoryFullyDirty();
    CountDraw(context, draw);
}

// `prepare` returns whether the draw has its indices; `issue` logs it and has its packets written.
template <class Prepare, class Issue>
void Draw(UlxContext* context, const UlxDrawDescriptor& draw, const Prepare& prepare, const Issue& issue) {
    bool drawn;
    {
        // The record closes with this block, before the flush and the limit on held memory below.
        // The indices are asked for first, so a draw without them isn't validated at all.
        UlxOpenRecord record(context->cmdMgr);
        drawn = prepare() && UlxDrawValidation::ValidateGfxState(context, draw);
        if (drawn) {
            PreDraw(context);
            issue(context->binLog.IsOn(kUlxBinLogDraws));
            PostDraw(context, draw);
        }
    }
    ++context->draws.drawCallCount;
    if (!drawn) return;
    if (context->settings->submitOnDraw) context->cmdMgr->Flush(UlxFlushReason::SubmitOnDraw);
    UlxLimitHeldMemory(context);
    if (context->settings->dumpDrawAttachments)
        UlxDebugAids::DumpDraw(context, context->draws.issuedDrawCount);
    // Raised after the dump, which thus gets the index of this draw, 0 for the first.
    ++context->draws.issuedDrawCount;
}

constexpr auto kNoIndices = [] { return true; };

}  // namespace

void UlxDraw::DrawArraysInstanced(UlxContext* context, UlxPrimType primType, i32 first, u32 count,
                                  u32 instanceCount) {
    if (instanceCount == 0) return;
    const UlxDrawDescriptor draw = {ClampNumVertices(primType, count), primType, u32(first), instanceCount};
    SetVertexBase(context, draw.first);
    Draw(context, draw, kNoIndices, [&](bool log) {
        if (log) context->binLog.DrawArrays(u32(primType), draw.first, draw.count, instanceCount);
        context->HwDrawArrays(draw);
    });
}

// With primitive restart the count can't be clamped: the 7 indices 0 1 2 R 3 4 5 are two whole
// triangles, and cutting them to 6 would lose the second.
void UlxDraw::DrawElementsInstanced(UlxContext* context, UlxPrimType primType, u32 count, UlxPixType type,
                                    const void* indices, u32 instanceCount, i32 baseVertex) {
    if (instanceCount == 0) return;
    // Restart indices count, too.
    if (!context->api.primitiveRestartFixedIndex) count = ClampNumVertices(primType, count);
    // A negative base vertex becomes a large u32: -1 turns into 0xFFFFFFFF, which in 32-bit
    // arithmetic still takes 1 off each index.
    const UlxDrawDescriptor draw = {count, primType, u32(baseVertex), instanceCount, true};
    SetVertexBase(context, draw.first);
    Draw(
        context, draw, [&] { return SetupIndexBuffer(context, type, indices, count); },
        [&](bool log) {
            if (log) context->binLog.DrawElements(u32(primType), count, u32(type), indices, instanceCount);
            context->HwDrawElements(draw);
        });
}

// Has no early return for 0 instances as the direct forms do, since 0 may just mean that only the
// GPU knows the number.
void UlxDraw::DrawArraysIndirect(UlxContext* context, UlxPrimType primType, const void* indirect) {
    const u64 offset = reinterpret_cast<uintptr_t>(indirect);
    const UlxDrawDescriptor draw = DescribeIndirectDraw(context, primType, false, offset);
    Draw(context, draw, kNoIndices, [&](bool log) {
        if (log) context->binLog.DrawArraysIndirect(u32(primType), indirect, draw.count, draw.instanceCount);
        context->HwDrawIndirect(draw, offset);
    });
}

void UlxDraw::DrawElementsIndirect(UlxContext* context, UlxPrimType primType, UlxPixType type,
                                   const void* indirect) {
    const u64 offset = reinterpret_cast<uintptr_t>(indirect);
    const UlxDrawDescriptor draw = DescribeIndirectDraw(context, primType, true, offset);
    // The null pointer is offset 0 here, so the whole index buffer is offered and the arguments
    // choose the first index. Without an index buffer the same null makes CopyIndices fail, and
    // the draw is skipped.
    Draw(
        context, draw, [&] { return SetupIndexBuffer(context, type, nullptr, 0); },
        [&](bool log) {
            if (log) {
                context->binLog.DrawElementsIndirect(u32(primType), draw.count, u32(type), indirect,
                                                     draw.instanceCount);
            }
            context->HwDrawIndirect(draw, offset);
        });
}
