#pragma once

#include "blt/bltclient.h"
#include "blt/bltrequests.h"
#include "blt/pelk/pelkbltformats.h"
#include "blt/pelk/pelkbltrects.h"
#include "pelk/packet/pelkloadstate.h"
#include "pelk/packet/pelkregisters.h"

class PelkBltShaderPgm;

// Writes the commands of blits: PelkBltWriter, and the records of state that it takes.

struct PelkBltRasterState {
    u32 numSamples = 1;
    PelkBltShaderPgm* program = nullptr;
    bool depthOnly = false;
    bool tiled = false;
    bool colorFenkA = false;
    bool colorFenkB = false;
    bool depthFenkA = false;
    bool depthFenkB = false;

    // A copy onto its own source has to walk away from the pixels that it has yet to read.
    struct Direction {
        bool overlaps = false;
        bool rightToLeft = false;
        bool bottomToTop = false;
    } direction;

    // For drawing into a colour surface.
    static PelkBltRasterState Of(const BltSurface& target, PelkBltShaderPgm* program);
};

PelkBltRasterState::Direction DetermineCopyDirection(const BltCopy& copy);

struct PelkBltTexSamplerState {
    bool linear = false;
    bool repeat = false;      // else clamped
    bool normalized = false;  // else coordinates count texels
    bool averageSamples = false;
};

struct PelkBltDepthBufState {
    const BltSurface* depth = nullptr;
    const BltSurface* stencil = nullptr;  // a separate one
};

// Blits only ever replace depth and stencil values.
struct PelkBltDepthState {
    PelkCompare function = PelkCompare::Never;
    bool writeDepth = false;
    bool writeStencil = false;
    u8 stencil = 0;
    u8 stencilMask = 0;
};

struct PelkBltColorBufState {
    const BltSurface* surface = nullptr;
    const PelkBltShaderPgm* program = nullptr;  // none for the resolve engine
    bool dither = false;
    bool plain = false;
    bool withoutSwap = false;
};

struct PelkBltBlendState {
    u32 numTargets = 1;
    u32 colorMask = kBltAllChannels;
    BltRopCode rop = BltRopCode::Copy;
    const BltBlendState* blend = nullptr;
    bool keepDstAlpha = false;
    bool readsDestination = false;  // even without blending
};

// The rectangles of a draw. Each becomes two vertices, which the vertex program finds among its constants.
struct PelkBltVtxData {
    const PelkBltShaderPgm* program = nullptr;
    const BltSurface* dstSurface = nullptr;
    std::span<const UlxRect> dstRects;

    const BltSurface* srcSurface = nullptr;
    const UlxRect* texRects[3] = {};  // up to three sets, each with a rectangle for every destination
    ZEBROTATION rotation = ZEBROTATION_0;
    bool flipY = false;
    bool normalized = false;
    float depth = 1;

    // Where the surfaces are measured in blocks, and the destination rectangles and the first set still in
    // pixels.
    PelkBlockSize dstBlock;
    PelkBlockSize srcBlock;
};

struct PelkBltExecuteArgs {
    PelkBltVtxData vtxData;
    const UlxRect* scissorRect = nullptr;
    // Draws within a bin leave alone what describes the bin.
    bool keepRenderMode = false;
    bool keepWindowScissor = false;
    bool keepDstSize = false;
};

struct PelkBltExecuteResolveArgs {
    const BltSurface* surface;  // that the rectangles refer to
    std::span<const UlxRect> rects;
    const UlxRect* clipRect = nullptr;
    PelkBlockSize block;
    bool keepBinSize = false;
    bool eventsOnly = false;  // the registers have the rectangle already: it is the bin
};

// The values of registers that the writer shares with the pregenerated templates.
namespace PelkBltValue {
constexpr Pm4Address AlignedAddress(u64 address, u64 alignment = kPelkPitchUnit) {
    return Pm4RegisterAddress(address & ~(alignment - 1));
}
constexpr u32 Pitch(Pm4Field field, u64 bytes) {
    return field(bytes / kPelkPitchUnit);
}
constexpr u32 SizeWord(const BltSurface& surface) {
    return PelkFramebufferSize::kWidth(surface.width) | PelkFramebufferSize::kHeight(surface.height);
}
constexpr std::array<u32, 2> Corners(const UlxRect& rect) {
    return {PelkCorner::Of(rect.left, rect.top), PelkCorner::Of(rect.right - 1, rect.bottom - 1)};
}
u32 TargetInfo(const PelkBltColorBufState& state, bool alternateFormats);
u32 DepthFlagPitches(const BltSurfacePlane& plane);
u32 ResolveInfo(const BltSurface& surface);
u32 DstSamples(u32 samples);
// RenderControl for a surface that the resolve engine reads or clears.
u32 ResolveFenkControl(const BltSurface& surface, bool asDepth);
// The channels that a clear by the resolve engine writes.
u32 DepthClearChannels(bool depth, bool stencil, bool separateStencil);
// A channel of a blend constant in all its narrow forms.
u32 BlendConstant(float value);
}  // namespace PelkBltValue

// Writes the state and the draws of blits, and notes which of the client's registers they overwrite. It lives
// for one operation. While the Pm4Writer only counts, nothing else is changed either.
class PelkBltWriter {
public:
    PelkBltWriter(Pm4Writer& out, const BltHwInfo& hw, BltDirtyState* dirtyState)
        : out(out), hw(hw), dirtyState(dirtyState) {}

    template <class... Values>
    void Regs(u32 reg, const Values&... values) {
        MarkRegDirty(reg);
        out.Regs(reg, values...);
    }
    template <class... Values>
    void Packet(Pm4Op op, const Values&... values) {
        out.Packet(op, values...);
    }
    // The data follows the packet's control words, here or by later calls of Words.
    void BeginLoadState(const PelkStateRange& range, u32 words);
    template <class... Values>
    void LoadState(const PelkStateRange& range, const Values&... values) {
        BeginLoadState(range, Pm4Writer::SizeOf(values...));
        out.Words(values...);
    }
    template <class... Values>
    void Words(const Values&... values) {
        out.Words(values...);
    }
    // Vectors of four words.
    template <class... Values>
    void LoadConstants(PelkStateBlock block, u32 firstVector, const Values&... values) {
        LoadState({block, PelkLoadState::kConstants, firstVector, Pm4Writer::SizeOf(values...) / 4},
                  values...);
    }

    void WriteEvent(Pm4Event event) {
        Packet(Pm4Op::EventWrite, event, Pm4Address{hw.eventMem.gpuAddress}, 0);
    }
    void FlushAndInvalidateColorCache();

    // --- The 3D pipe

    void LoadProgram(const PelkBltShaderPgm& program);
    // Either may be null. The right and bottom edges lie outside.
    void SetScissorRects(const UlxRect* screen, const UlxRect* window);
    void RasterSetup(const PelkBltRasterState& state);
    void SetTextureSampler(u32 unit, const PelkBltTexSamplerState& state);
    struct TextureOptions {
        const BltSurface* dst = nullptr;  // whose channels the texture's are brought to
        u64 offset = 0;                   // bytes
        BltPatchData* patchData = nullptr;
    };
    void SetTextureResource(u32 unit, const BltSurface& surface, const TextureOptions& options);
    void LoadUav(u32 unit, const BltSurface& surface);
    void SetDepthStencilBuffer(const PelkBltDepthBufState& state);
    void SetupDepthState(const PelkBltDepthState& state);
    // A target for each plane.
    void SetColorBuffer(u32 firstTarget, const PelkBltColorBufState& state);
    void SetFrameBufferDimension(const BltSurface& surface);
    void SetupBlendState(const PelkBltBlendState& state);
    static constexpr u32 kReplacementWords = 8;
    void SetVpcReplacementMode(u32 words, ZEBROTATION rotation);
    // Only where the client wants that; `gmem` is as large as a bin.
    void SetBinSize(const BltSurface& gmem, bool direct);

    void Execute3DBlt(const PelkBltExecuteArgs& args);
    // The first rectangle as a strip of two triangles, whose four vertices a program can move one by one.
    void Execute3DBltTriangle(const PelkBltExecuteArgs& args);
    // Binds the two surfaces of the draw first.
    void DrawTexture(const PelkBltExecuteArgs& args);
    // Repeats that draw for the stencil planes of planar depth surfaces.
    void DrawStencilPlane(PelkBltExecuteArgs args, const PelkBltRasterState& raster);

    // --- The resolve engine

    // As the first colour target, the depth buffer or the separate stencil buffer.
    void BindResolveSource(const BltSurface& surface, u32 bufferId, bool withoutSwap = false);
    void SetResolveBuffer(const BltSurface& surface, u32 plane);
    void SelectResolve(u32 samples, u32 bufferId, u32 control);
    void ExecuteResolveBlt(const PelkBltExecuteResolveArgs& args);

    const BltHwInfo& Hw() const { return hw; }
    bool HasAlternateFormats() const { return hw.devOptions.rgb10UintAltFormat; }

private:
    void MarkRegDirty(u32 reg);
    void MarkDirty(u32 bit) {
        if (!out.IsCounting()) dirtyState->Set(bit);
    }
    void LoadVtxData(const PelkBltVtxData& data, u32 first, u32 count);
    void LoadVtxDataTriangle(const PelkBltVtxData& data);

    Pm4Writer& out;
    const BltHwInfo& hw;
    BltDirtyState* const dirtyState;
};
