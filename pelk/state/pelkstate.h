#pragma once

#include "pelk/state/pelkblendstate.h"
#include "pelk/state/pelkcomputestate.h"
#include "pelk/state/pelkconstantstate.h"
#include "pelk/state/pelkdepthstencilstate.h"
#include "pelk/state/pelkframebufferfetch.h"
#include "pelk/state/pelkfsfbolinkage.h"
#include "pelk/state/pelklrzstate.h"
#include "pelk/state/pelkmsaastate.h"
#include "pelk/state/pelknamedconstants.h"
#include "pelk/state/pelkprivatememory.h"
#include "pelk/state/pelkrasterstate.h"
#include "pelk/state/pelkrendertargetstate.h"
#include "pelk/state/pelkshaderstate.h"
#include "pelk/state/pelkstoragestate.h"
#include "pelk/state/pelkstreamoutstate.h"
#include "pelk/state/pelktexturestate.h"
#include "pelk/state/pelkvertexfetchstate.h"

// The hardware state of a context: a shadow of each register that draws and dispatches write, by topic.
//
// Before a draw, ValidateState follows the dirty bits to the topics that have to be validated, and writes
// those: to the render stream and, while there is a visibility pass, to its stream as well. The first draw of
// a render bucket can rely on nothing that was written before, so the bucket gets a preamble with
// WriteCurrentStates. Both go by one list, ForEachTopic.
class PelkState : public PelkStateTopic {
public:
    explicit PelkState(PelkContext& context) : PelkStateTopic(context, *this) {}

    // Takes UlxApiState::gfxDirtyBits and PelkContext::hwDirtyBits, unless it fails.
    void ValidateState(const UlxDrawDescriptor& draw);
    void WriteCurrentStates(UlxCmdBufType type);
    // A blit among the draws has left its own targets in the registers: writes those of the draw framebuffer
    // to the render stream.
    void RestoreTargetsAfterBlit();

    PelkBlendState blend{context, *this};
    PelkComputeState compute{context, *this};
    PelkConstantState constants{context, *this};
    PelkDepthStencilState depthStencil{context, *this};
    PelkFramebufferFetch fetch{context, *this};
    PelkFsFboLinkage linkage{context, *this};
    PelkLrzState lrz{context, *this};
    PelkMsaaState msaa{context, *this};
    PelkNamedConstants namedConstants{context, *this};
    PelkPrivateMemory privateMemory{context, *this};
    PelkRasterState raster{context, *this};
    PelkRenderTargetState targets{context, *this};
    PelkShaderState shaders{context, *this};
    PelkStorageState storage{context, *this};
    PelkStreamOutState streamOut{context, *this};
    PelkTextureState textures{context, *this};
    PelkVertexFetchState vertexFetch{context, *this};

private:
    // What a stream is to get.
    struct Written {
        u32 topics = 0;        // a bit of Topic for each
        u32 constants = 0;     // PelkConstants
        u32 targetCount = 0;   // how many render targets
        u32 unusedStages = 0;  // that it knows to be unused, a bit for each UlxShaderStage
        bool lrzInRenderPass = false;
        bool lrzBuffer = false;  // not only the control of LRZ
        bool asGroups = false;   // in the draw's own groups, where these are in use
    };
    // What a validation has found so far.
    struct Changes {
        u32 dirty;  // UlxGfxDirty
        bool fetch = false;
        bool namedConstants = false;
        bool lrz = false;
        Written written = {.asGroups = true};
    };

    // The steps of ValidateState, in their order.
    bool ValidateResources(const UlxDrawDescriptor& draw, Changes& changes);
    bool ValidateTextures(Changes& changes);
    bool Succeeds(UlxStatus status, u32 skipReason);
    void ValidateShaders(Changes& changes);
    void ProcessUniformConstants(Changes& changes);
    void ValidateFixedFunctions(Changes& changes);
    void ValidateTargets(Changes& changes);
    void ValidateStreamOut(Changes& changes);
    void ValidateLrz(Changes& changes);
    template <class Write>
    void ForEachTopic(const Written& written, const Write& write);

    u32 unusedStages = 0;  // of the last pipeline, a bit for each UlxShaderStage
};
