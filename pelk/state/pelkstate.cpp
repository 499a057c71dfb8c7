/*
 * Brings the registers up to date for a draw in three steps. First comes everything that can fail;
 * then the topics turn GL state into shadows, each step adding bits to Changes::written; last, one
 * walk through ForEachTopic puts the marked topics into the streams. A failure in the first step
 * hands the dirty bits back, so nothing is lost for another attempt. The preamble and the restore
 * after a blit use the same walk with a fixed set of topics, and write the shadows directly
 * instead of as the draw's groups.
 */
#include "pelk/state/pelkstate.h"

#include "log/scope/ulxgpuscope.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/context/pelkpreemption.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/tiling/ulxbuckets.h"

using namespace UlxGfxDirty;

namespace {

constexpr PelkWork kWork = PelkWork::Draw;
constexpr UlxCmdBufType kRender = UlxCmdBufType::Render;

// The GL state that each topic depends on.
constexpr u32 kOfShaders = kProgram | kPatchVertices;
// kDrawParameters has to be in here: it gives ProcessUniformConstants a kind of constants to
// upload, without which that returns before it marks Topic::kDrawParameters.
constexpr u32 kOfNamedConstants =
    kDepthRange | kNamedConstants | kFramebuffer | kFramebufferFetch | kDrawParameters;
constexpr u32 kOfVertexFetch = kVertexAttribs | kVertexBuffers;
constexpr u32 kOfFramebuffer = kFramebuffer | kSurfaceCompression | kAttachmentImages;
constexpr u32 kOfTargets = kOfFramebuffer | kFramebufferSrgb | kDither;
constexpr u32 kOfFetch =
    kOfTargets | kProgram | kFramebufferFetch | kBlendEnable | kDepth | kStencil | kRasterizer;
constexpr u32 kOfBlend =
    kBlendEnable | kBlendFunction | kRasterizer | kMultisample | kFramebuffer | kFramebufferFetch;
constexpr u32 kOfRaster = kRasterizer | kFramebuffer;
constexpr u32 kOfScissor = kViewport | kScissor | kFramebuffer;
constexpr u32 kOfViewport = kViewport | kDepthRange | kFramebuffer;
constexpr u32 kOfMsaa = kMultisample | kFramebuffer;
constexpr u32 kOfDepthStencil =
    kDepth | kStencil | kAlphaTest | kRasterizer | kMultisample | kProgram | kFramebuffer | kQueries;
// Wider than what the targets themselves need. A change of kDepth alone, for instance, runs
// ValidateTargets but marks only Topic::kLinkage there.
constexpr u32 kOfLinkage = kOfShaders | kOfTargets | kOfBlend | kOfDepthStencil | kTransformFeedbackState;

// The topics that are written, a bit for each.
namespace Topic {
// The values only have to differ. The order in which topics are written is that of the calls in
// ForEachTopic.
constexpr u32 kWaveControl = 1u << 0;
constexpr u32 kPipeline = 1u << 1;
constexpr u32 kShaders = 1u << 2;
constexpr u32 kConstants = 1u << 3;
constexpr u32 kDrawParameters = 1u << 4;
constexpr u32 kAlphaTest = 1u << 5;
constexpr u32 kBlend = 1u << 6;
constexpr u32 kBlendColor = 1u << 7;
constexpr u32 kRaster = 1u << 8;
constexpr u32 kScissor = 1u << 9;
constexpr u32 kViewport = 1u << 10;
constexpr u32 kMsaa = 1u << 11;
constexpr u32 kUavs = 1u << 12;
constexpr u32 kFramebuffer = 1u << 13;
constexpr u32 kTargets = 1u << 14;
constexpr u32 kLinkage = 1u << 15;
constexpr u32 kStreamOut = 1u << 16;
constexpr u32 kStreamOutBuffers = 1u << 17;
constexpr u32 kDepthStencil = 1u << 18;
constexpr u32 kTextures = 1u << 19;
constexpr u32 kVertexFetch = 1u << 20;
constexpr u32 kLrz = 1u << 21;

// ForEachTopic tests this mask and the next two before it looks at the single topics. A topic that
// is visited inside such a block must be in the block's mask too, or it is written only when a
// neighbour happens to be.
constexpr u32 kOfShaders = kWaveControl | kPipeline | kShaders;
constexpr u32 kOfFixedFunctions = kAlphaTest | kBlend | kBlendColor | kRaster | kScissor | kViewport | kMsaa;
constexpr u32 kOfOutputs = kUavs | kFramebuffer | kTargets | kLinkage | kStreamOut | kStreamOutBuffers;
// The visibility pass does without these.
constexpr u32 kOfRenderPass = kWaveControl | kAlphaTest | kBlend | kBlendColor | kFramebuffer | kTargets;
// Every draw that captures writes the buffers, for only the GPU knows how far the last one has come.
constexpr u32 kOfPreamble = ~kStreamOutBuffers;
// What is worked out from the objects that are bound while it is written.
constexpr u32 kOfObjects = kPipeline | kShaders | kConstants | kDrawParameters | kScissor | kViewport |
                           kUavs | kFramebuffer | kTargets | kDepthStencil | kTextures | kVertexFetch | kLrz;
}  // namespace Topic

}  // namespace

// The one list of what is written. Calls write(topic, function) for each topic that `written` has; the
// function writes it to a stream.
template <class Write>
inline void PelkState::ForEachTopic(const Written& written, const Write& write) {
    using Type = UlxCmdBufType;
    // The function goes to write() uncalled, because the caller chooses the streams. ValidateState
    // may call it twice, once for each stream, so it must give the same result both times.
    const auto visit = [&, topics = written.topics](u32 topic, const auto& function) {
        if (topics & topic) write(topic, function);
    };
    if (written.topics & Topic::kOfShaders) {
        visit(Topic::kWaveControl, [&](Type type) { shaders.WriteWaveControl(type); });
        visit(Topic::kPipeline, [&](Type type) {
            // unusedStages is 0 unless ValidateShaders has filled it in, so a preamble takes no
            // stage as known to be unused.
            Pipeline().WriteGfxPipeline(context, type, written.asGroups, written.unusedStages);
            privateMemory.WriteShaderPrivateMemState(type, kWork);
        });
        visit(Topic::kShaders, [&](Type type) { shaders.WriteShaderState(type); });
    }
    visit(Topic::kConstants, [&](Type type) { constants.WriteConstants(type, kWork, written.constants); });
    visit(Topic::kDrawParameters, [&](Type type) { constants.WriteDrawParamsToConstantRam(type); });
    if (written.topics & Topic::kOfFixedFunctions) {
        visit(Topic::kAlphaTest, [&](Type type) { blend.WriteAlphaTestState(type); });
        visit(Topic::kBlend, [&](Type type) { blend.WriteBlendState(type); });
        visit(Topic::kBlendColor, [&](Type type) { blend.WriteBlendColorState(type); });
        visit(Topic::kRaster, [&](Type type) { raster.WriteRasterState(type); });
        visit(Topic::kScissor, [&](Type type) { raster.WriteScissorState(type); });
        visit(Topic::kViewport, [&](Type type) { raster.WriteViewportState(type); });
        visit(Topic::kMsaa, [&](Type type) { msaa.WriteMsaaState(type); });
    }
    if (written.topics & Topic::kOfOutputs) {
        visit(Topic::kUavs, [&](Type type) { storage.WriteUav(type, kWork); });
        visit(Topic::kFramebuffer, [&](Type type) { Framebuffer().Write(type, written.asGroups); });
        visit(Topic::kTargets, [&](Type type) {
            targets.WriteRenderTargetState(type, written.targetCount, written.asGroups);
        });
        visit(Topic::kLinkage, [&](Type type) { linkage.WriteFsFboLinkageState(type, written.targetCount); });
        visit(Topic::kStreamOut, [&](Type type) { streamOut.WriteTransformFeedbackState(type); });
        visit(Topic::kStreamOutBuffers, [&](Type type) { streamOut.WriteTransformFeedbackBuffers(type); });
    }
    // Two topics share one function, which runs if either bit is set. The flags tell it which half
    // to write, and write() gets both bits as its topic.
    visit(Topic::kDepthStencil | Topic::kTextures, [&](Type type) {
        textures.WriteDepthStencilTexState(type, written.topics & Topic::kDepthStencil,
                                           written.topics & Topic::kTextures);
    });
    visit(Topic::kVertexFetch, [&](Type type) { vertexFetch.WriteVfdState(type); });
    visit(Topic::kLrz, [&](Type type) {
        // The visibility stream gets LRZ whenever the topic is marked, the render stream only if
        // lrzInRenderPass says so.
        if (written.lrzInRenderPass || PelkPassOf(type) == PelkPass::Visibility)
            lrz.WriteLrzState(type, written.lrzBuffer);
    });
}

// Where the topics are optimised with it (ONE_UNIT in CMakeLists.txt), they are all inlined here. Stream,
// pass and stage become constants, which takes a sixth off a draw with another program.
[[gnu::flatten]] void PelkState::ValidateState(const UlxDrawDescriptor& draw) {
    // True for the first draw of a bucket, which can't count on registers written before it.
    const bool newAccess = context.buckets->recorded.Has(UlxRecorded::kGfxPreambleDue);
    if ((newAccess || (api.gfxDirtyBits & UlxRenderModes::kOfReasons)) &&
        context.renderModes.IsPuntToDirectRender(context)) {
        // This comes before the dirty bits are taken. If it leads to a skipped draw, they are all
        // still in api.gfxDirtyBits, with kFramebuffer added.
        context.buckets->ConfigurePuntToDirectRender();
        if (context.drawSkipMask != 0) {
            api.gfxDirtyBits |= kFramebuffer;  // the next draw may do with bins, or find memory again
            return;
        }
    }

    // Taking the bits first leaves api.gfxDirtyBits empty, to collect what validation itself
    // marks. An image that is detiled in PrepareImage, for example, sets kTextures there, and that
    // is kept for the next turn.
    Changes changes = {.dirty = std::exchange(api.gfxDirtyBits, 0)};
    const bool lrzLost = std::exchange(context.hwDirtyBits, 0) != 0;  // a blit has written its registers
    // The buffer is written again only if its registers were lost or the attachments may differ. A
    // new bucket or another program sets just changes.lrz.
    changes.written.lrzBuffer = lrzLost || (changes.dirty & (kFramebuffer | kAttachmentImages));
    changes.lrz = changes.written.lrzBuffer || newAccess || (changes.dirty & kOfShaders);
    // A failure puts back changes.dirty rather than the bits first taken, so a kProgram or
    // kVertexAttribs that was added on the way is kept as well.
    if (!ValidateResources(draw, changes)) {
        // What is left undone is for the next turn, or for the next draw.
        api.gfxDirtyBits |= changes.dirty;
        // Set whether or not it was set before, for lrzLost isn't handed on. At worst LRZ is
        // written once more than needed.
        context.hwDirtyBits |= PelkHwDirty::kLrz;
        return;
    }

    // From here on nothing fails. Later topics read the shadows of earlier ones.
    const u32 dirty = changes.dirty;
    u32& topics = changes.written.topics;
    // After a dispatch in a bucket that renders directly, the mode is set again ahead of all state
    // of the draw.
    if (context.buckets->recorded.Has(UlxRecorded::kDispatchLast) &&
        context.buckets->params.renderMode == UlxRenderMode::Direct) {
        context.preemption->WriteSetRenderMode(kRender, UlxRenderMode::Direct,
                                               PelkPreemptionCounterOffset::Direct);
    }
    if (dirty & kOfShaders) ValidateShaders(changes);
    // Called without a test, because the reason may lie outside `dirty`: after a change of
    // kStorageBuffers alone, changes.namedConstants can ask for new buffer lengths. It returns
    // early if there is nothing to upload.
    ProcessUniformConstants(changes);
    // The raster and alpha test bits aren't named, since kOfBlend covers kOfRaster, and
    // kOfDepthStencil has kAlphaTest. A topic that gets a new dirty bit needs it in this test too.
    if (dirty & (kOfBlend | kBlendColor | kOfScissor | kOfViewport | kOfMsaa | kOfDepthStencil))
        ValidateFixedFunctions(changes);
    // Writing the linkage takes targetCount, which is worked out only in ValidateTargets. So the
    // topic must never be marked without this call.
    if ((topics & Topic::kLinkage) || (dirty & kOfLinkage)) ValidateTargets(changes);
    if (dirty & (kTransformFeedbackBuffers | kTransformFeedbackState | kProgram)) ValidateStreamOut(changes);
    if (dirty & kOfVertexFetch) topics |= Topic::kVertexFetch;
    // Last, because the blend and depth-stencil steps in ValidateFixedFunctions can still set
    // changes.lrz.
    if (changes.lrz) ValidateLrz(changes);

    const bool hasVisibilityPass = context.buckets->HasVisibilityPass();
    // Each topic goes to the render stream, then to the visibility stream unless it is one of
    // kOfRenderPass. A changed viewport is thus written twice, a changed blend state once.
    ForEachTopic(changes.written, [=](u32 topic, const auto& write) {
        write(kRender);
        if (!(topic & Topic::kOfRenderPass) && hasVisibilityPass) write(UlxCmdBufType::Visibility);
    });
    // The preamble writes the textures too, even if this draw found them unchanged, so they are
    // referenced for it here.
    if (context.buckets->recorded.Has(UlxRecorded::kGfxPreambleDue)) textures.ReferenceForPreamble(kWork);
}

// Turns a failed status into a GL error and a reason to skip the draw. Reasons add up in the mask.
// Callers join calls with &&, so nothing after the first failure runs.
bool PelkState::Succeeds(UlxStatus status, u32 skipReason) {
    if (status == UlxStatus::Ok) [[likely]]
        return true;
    context.SetError(status);
    context.drawSkipMask |= skipReason;
    return false;
}

// All that needs memory, and so may fail, blit or flush. A blit in the middle of the draw's state would undo
// the part in front of it.
bool PelkState::ValidateResources(const UlxDrawDescriptor& draw, Changes& changes) {
    // Images go first, since preparing one may move memory that the framebuffer and texture steps
    // below rely on.
    if (changes.dirty & kImages) {
        if (!storage.ValidateImgTexObjects(kWork)) return false;
        // An image that has moved may be a render target too. The next turn lays the framebuffer out again.
        if (!Framebuffer().renderingLayouts[0]->valid) return false;
        // Both topics, because ValidateImage puts an image either into the UAV table or among the
        // texture descriptors, depending on how the shader uses it.
        changes.written.topics |= Topic::kUavs | Topic::kTextures;
    }
    // Mostly, other contexts have changed other objects.
    if ((changes.dirty & kOfFramebuffer) == kAttachmentImages && !fetch.IsUsed() &&
        Framebuffer().KeepImages())
        changes.dirty &= ~kAttachmentImages;
    // Reads changes.dirty again, for the lines above may just have dropped its only bit. In that
    // case the framebuffer is left alone.
    if (changes.dirty & kOfFramebuffer) {
        if ((changes.dirty & kSurfaceCompression) && !(changes.dirty & kFramebuffer)) {
            UlxReportPerformance(
                &context.khrDebug,
                "Tracking surface compression isn't performant when decompressing just for an app read");
        }
        targets.ValidateFboState();
    }
    // With kImages alone, ValidateTextures does no more than check the text sizes.
    if ((changes.dirty & (kOfFetch | kTextures | kImages)) && !ValidateTextures(changes)) return false;

    // Copied only now, because ValidateTextures may have added kProgram. The copy doesn't see the
    // kVertexAttribs added further down, so the vertex fetch has to test changes.dirty.
    const u32 dirty = changes.dirty;
    if ((dirty & kProgram) &&
        !(Succeeds(shaders.ValidateTessBuffers(), UlxDrawSkip::kTessellationBuffers) &&
          Succeeds(privateMemory.ValidateShaderPrivateMem(), UlxDrawSkip::kPrivateMemory))) {
        return false;
    }
    // A blit among the draws, which marks the vertex input, uses these registers too.
    if (dirty & kVertexAttribs) vertexFetch.ForgetOffsets();
    // Programs often share their vertex format.
    if ((dirty & kProgram) && vertexFetch.TakeInputs()) changes.dirty |= kVertexAttribs;
    if (changes.dirty & kOfVertexFetch) {
        // A new buffer alone takes the shorter way. A changed attribute, or a program whose inputs
        // differ from the last one's, needs the full validation.
        const UlxStatus status = changes.dirty & kVertexAttribs ? vertexFetch.ValidateVfdState(draw)
                                                                : vertexFetch.ValidateVfdServerSideState();
        if (!Succeeds(status, UlxDrawSkip::kVertexFetch)) return false;
    }
    if ((dirty & (kProgram | kStorageBuffers)) && storage.UsesStorageBlocks(kWork)) {
        // Memory has to exist before ValidateBufferBlocks reads addresses and sizes into the
        // table.
        if (!Succeeds(storage.PrepareBufferBlocks(kWork), UlxDrawSkip::kPrivateMemory)) return false;
        // True if a block ends in an array whose length the shader asks for. That length is a
        // named constant, so those must be uploaded again.
        changes.namedConstants |= storage.ValidateBufferBlocks(kWork);
        changes.written.topics |= Topic::kUavs;
    }
    if ((dirty & (kTransformFeedbackBuffers | kTransformFeedbackState | kProgram)) &&
        api.transformFeedback->IsWriting()) {
        return Succeeds(streamOut.ValidateTransformFeedbackBuffers(), UlxDrawSkip::kPrivateMemory);
    }
    return true;
}

bool PelkState::ValidateTextures(Changes& changes) {
    if (changes.dirty & kOfFetch) {
        // Kept for later steps: while fetch is in use, the named constants are uploaded and the
        // textures written, whatever else is dirty.
        changes.fetch = fetch.IsUsed();
        // Just one of the two runs, and either returns whether the linkage has to be written
        // again. The second undoes what an earlier draw with fetch has left.
        if (changes.fetch ? fetch.ValidateFramebufferFetchTexSamplers() : fetch.DisableSinglePrimRenderMode())
            changes.written.topics |= Topic::kLinkage;
    }
    if (changes.dirty & kTextures) textures.ValidateTexSamplers(kWork);

    // After the samplers, since the programs may be specialised for the textures that are bound
    // now.
    if (changes.dirty & (kProgram | kTextures)) {
        for (UlxLinkedProgram* program : Pipeline().GfxPrograms()) {
            // The loop doesn't stop at the first hit: each program has to be checked, and each may
            // use external samplers.
            if (static_cast<PelkLinkedProgram*>(program)->CheckSpecializationInfo(&context))
                changes.dirty |= kProgram;
            // The matrices follow the textures.
            changes.namedConstants |= program->result->usesExternalSampler;
        }
        // kProgram may come from the application or from the loop above. Either way the pipeline
        // must be refreshed before ValidateResources sizes the memory for it.
        if ((changes.dirty & kProgram) && !Pipeline().Refresh(context)) {
            return Succeeds(UlxStatus::OutOfMemory, UlxDrawSkip::kPrivateMemory);
        }
    }
    // The size check stands first in the condition so that it runs each time. Behind one of the
    // other operands it would be passed over whenever that was true.
    if (textures.ValidateTpTextSize(kWork) || changes.fetch || (changes.dirty & kTextures))
        changes.written.topics |= Topic::kTextures;
    return true;
}

// Reached for kPatchVertices without kProgram too. Then only the shader registers are worked out
// again, and the pipeline stays as written.
void PelkState::ValidateShaders(Changes& changes) {
    u32& topics = changes.written.topics;
    if (changes.dirty & kProgram) {
        // Other commands may have written the registers: blits among the draws mark the patches, and so does
        // what marks all state.
        const bool mayBeOverwritten = changes.dirty & kPatchVertices;
        // The call comes first, so that the waveControl shadow is brought up to date even if the
        // topic is going to be written anyway.
        if (shaders.ValidateFragmentShaderWaveSize() || mayBeOverwritten) topics |= Topic::kWaveControl;
        topics |= Topic::kPipeline;
        const u32 unused = ~Pipeline().Needs(kWork).stages;
        const u32 earlier = std::exchange(unusedStages, unused);
        // Only a stage that neither pipeline needs can be left out. If the last one needed 0b0011
        // and this one needs 0b0101, ~0b0011 & ~0b0101 is ~0b0111: bit 1 still has to be switched
        // off, while bit 3 is known to be off. After foreign writes nothing is known, and the
        // field stays 0.
        if (!mayBeOverwritten) changes.written.unusedStages = earlier & unused;
        if (context.gpuScope) {
            context.gpuScope->ProgramInternal(Pipeline(), kRender);
            if (context.buckets->HasVisibilityPass())
                context.gpuScope->ProgramInternal(Pipeline(), UlxCmdBufType::Visibility);
        }
    }
    shaders.ValidateShaderRegs();
    topics |= Topic::kShaders;
}

void PelkState::ProcessUniformConstants(Changes& changes) {
    const u32 dirty = changes.dirty;
    u32& kinds = changes.written.constants;
    if (dirty & kOfShaders) kinds = PelkConstants::kAll;
    if (changes.namedConstants || changes.fetch || (dirty & kOfNamedConstants))
        kinds |= PelkConstants::kNamed;
    if (dirty & kUniformBuffers) kinds |= PelkConstants::kDefaultUniforms | PelkConstants::kUniformBlocks;
    // The test comes before the rule for new buckets below. A draw without changed constants
    // uploads nothing even at the start of a bucket.
    if (kinds == 0) return;
    // An earlier bucket patches its own copy, for instance with the number of each view.
    if (context.buckets->recorded.Has(UlxRecorded::kGfxPreambleDue)) kinds |= PelkConstants::kNamed;
    // The same kinds are uploaded here and written later through written.constants, so they must
    // not change in between.
    constants.Upload(kWork, kinds);
    changes.written.topics |= Topic::kConstants;
    if (dirty & (kProgram | kDrawParameters)) changes.written.topics |= Topic::kDrawParameters;
}

void PelkState::ValidateFixedFunctions(Changes& changes) {
    const u32 dirty = changes.dirty;
    u32& topics = changes.written.topics;
    if (dirty & kAlphaTest) {
        blend.ValidateAlphaTestState();
        topics |= Topic::kAlphaTest;
    }
    if (dirty & kOfBlend) {
        blend.ValidateBlendState();
        blend.ValidateBlendFuncAndEquationState();
        topics |= Topic::kBlend;
        // Blending bears on whether LRZ may be used, so it is validated again. The depth-stencil
        // step below does the same.
        changes.lrz = true;
    }
    // A colour set while no factor uses it isn't validated. It isn't lost: a switch to a constant
    // factor dirties kBlendFunction, which is in kOfBlend, and the colour is taken then.
    if ((dirty & (kOfBlend | kBlendColor)) && blend.UsesConstantBlendFactor()) {
        blend.ValidateBlendColorState();
        topics |= Topic::kBlendColor;
    }
    if (dirty & kOfRaster) {
        raster.ValidateRasterState();
        topics |= Topic::kRaster;
    }
    if (dirty & kOfScissor) {
        raster.ValidateScissorState();
        topics |= Topic::kScissor;
    }
    if (dirty & kOfViewport) {
        raster.ValidateViewportState();
        topics |= Topic::kViewport;
    }
    // Few fragment shaders have other inputs than varyings, so it's mostly the same for the next program.
    if ((dirty & (kOfMsaa | kProgram)) && (msaa.ValidateMsaaState() || (dirty & kOfMsaa)))
        topics |= Topic::kMsaa;
    if (dirty & kOfDepthStencil) {
        // Mode and function are read before validation overwrites them, to compare the old shadow
        // with the new.
        const bool testedTwice = depthStencil.ZMode() == PelkZMode::EarlyAndLate;
        const PelkCompare function = depthStencil.DepthFunction();
        depthStencil.ValidateDepthStencilState();
        if (testedTwice && depthStencil.ZMode() == PelkZMode::EarlyAndLate &&
            depthStencil.DepthFunction() != function &&
            context.workarounds.Has(PelkErratum::DepthFunctionChange)) {
            // Emitted at once, so it lies in the render stream ahead of the depth-stencil
            // registers, which ForEachTopic writes later. A change from less to greater with
            // EarlyAndLate on both sides gets it; a change that enters or leaves that mode
            // doesn't.
            Pm4Emit(context.cmdMgr, kRender, Pm4Op::EventWrite, Pm4Event::Dummy);
        }
        topics |= Topic::kDepthStencil;
        changes.lrz = true;
    }
}

void PelkState::ValidateTargets(Changes& changes) {
    u32& topics = changes.written.topics;
    // Dithering or sRGB alone gets this far but doesn't mark Topic::kFramebuffer, which depends on
    // kOfFramebuffer only.
    if (changes.dirty & kOfTargets) {
        targets.ValidateRenderTargetState();
        linkage.ValidateTargetFormats();
        topics |= Topic::kTargets;
    }
    if (changes.dirty & kOfFramebuffer) topics |= Topic::kFramebuffer;
    linkage.ValidateFsFboLinkage();
    // Asked after the linkage has been validated, as it starts from the linkage's count. The
    // writes of both targets and linkage use the result.
    changes.written.targetCount = targets.CalcNumMrtsToWrite(linkage.TargetCount());
    topics |= Topic::kLinkage;
}

void PelkState::ValidateStreamOut(Changes& changes) {
    const bool writing = api.transformFeedback->IsWriting();
    // A change of the feedback state is validated even when nothing is captured, so that the end
    // of a capture reaches the registers. Another program matters only during one.
    if ((changes.dirty & kTransformFeedbackState) || (writing && (changes.dirty & kProgram))) {
        streamOut.ValidateTransformFeedbackState();
        changes.written.topics |= Topic::kStreamOut;
    }
    if (writing) changes.written.topics |= Topic::kStreamOutBuffers;
}

void PelkState::ValidateLrz(Changes& changes) {
    // ValidateLrzState is the left operand so that it always runs. A new buffer brings LRZ into
    // the render stream whatever it returns.
    changes.written.lrzInRenderPass = lrz.ValidateLrzState() || changes.written.lrzBuffer;
    changes.written.topics |= Topic::kLrz;
}

// Writes the shadows as they are, validating nothing and leaving the dirty bits alone. Since the
// stream can't rely on earlier writes, it gets all constants and the full number of color
// attachments.
void PelkState::WriteCurrentStates(UlxCmdBufType type) {
    Written written = {.topics = Topic::kOfPreamble,
                       .constants = PelkConstants::kAll,
                       .targetCount = kUlxColorAttachments,
                       .lrzInRenderPass = true,
                       .lrzBuffer = true};
    // At a compute checkpoint the application may have moved on to other objects than the shadows describe.
    // The next draw writes all its state anyway.
    if (type == UlxCmdBufType::ComputeCheckpoint &&
        (api.gfxDirtyBits & (kProgram | kFramebuffer | kTextures | kImages))) {
        written.topics &= ~Topic::kOfObjects;
    }
    // A stream of the render pass gets every topic left in the set, others do without those of
    // kOfRenderPass.
    ForEachTopic(written, [type](u32 topic, const auto& write) {
        if (PelkPassOf(type) == PelkPass::Render || !(topic & Topic::kOfRenderPass)) write(type);
    });
    // These offsets aren't a topic of ForEachTopic, so they have to be written separately.
    vertexFetch.WriteVfdIndexInstanceOffsets(type);
    // The flush lets one pass over the draws write their feedback.
    Pm4EmitRegs(context.cmdMgr, type, PelkReg::StreamOutOverride, true);
    if (type == UlxCmdBufType::RenderPreamble) context.FlushStateGroups(type);
}

void PelkState::RestoreTargetsAfterBlit() {
    // The dirty bits are read but not cleared, so the next ValidateState still does its full work
    // for the framebuffer.
    if (api.gfxDirtyBits & kOfFramebuffer) targets.ValidateFboState();
    targets.ValidateRenderTargetState();
    // The render stream is enough, because all three topics belong to kOfRenderPass, which the
    // visibility pass does without.
    ForEachTopic({.topics = Topic::kFramebuffer | Topic::kTargets | Topic::kWaveControl,
                  .targetCount = targets.CalcNumMrtsToWrite(0)},
                 [](u32, const auto& write) { write(kRender); });
}
