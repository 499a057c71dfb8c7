#pragma once

#include "pelk/object/pelkframebuffer.h"
#include "pelk/shader/pelkpipeline.h"
#include "ulx/context/ulxapistate.h"
#include "ulx/stream/ulxcmdbuf.h"

class PelkState;

// The base of the classes that each keep one topic of hardware state. Their Validate... operations turn GL
// state into register shadows and write no commands; their Write... operations put the shadows into a stream,
// or into the topic's draw-state group where that is in use.
class PelkStateTopic {
public:
    PelkStateTopic(PelkContext& context, PelkState& state);
    PelkStateTopic(const PelkStateTopic&) = delete;
    PelkStateTopic& operator=(const PelkStateTopic&) = delete;

protected:
    PelkFramebufferObject& Framebuffer() const {
        return *static_cast<PelkFramebufferObject*>(api.drawFramebuffer);
    }
    PelkPipeline& Pipeline() const { return *static_cast<PelkPipeline*>(api.pipeline); }
    // Null without a fragment stage.
    const UlxProgramResult* FragmentResult() const {
        const UlxLinkedProgram* program = Pipeline().Program(UlxShaderStage::Fragment);
        return program ? program->result : nullptr;
    }
    // Of the framebuffer, as PelkRenderTargetState has found them; 0 without multisampling.
    u32 GlSamples() const;
    // Whether the framebuffer has samples and GL_MULTISAMPLE_EXT lets them count.
    bool IsMultisampling() const { return api.multisample.enabled && GlSamples() != 0; }
    // Whether a query for samples that pass is active.
    bool CountsSamples() const;
    // To images, buffers or atomic counters.
    bool FragmentShaderWritesMemory() const { return Pipeline().Needs(PelkWork::Draw).fragmentWritesMemory; }

    PelkContext& context;
    PelkState& state;
    UlxApiState& api;
    const UlxSettings& settings;
};

constexpr PelkCompare PelkCompareOf(GLenum function) {
    return PelkCompare(function - GL_NEVER);
}
