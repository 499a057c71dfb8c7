/*
 * Stores the blend, colour mask and stencil settings in the API state and raises the dirty flags
 * for the parts of the GPU state that depend on them. The commands for all draw buffers and those
 * for a single one share the same setters and differ only in the buffer range they pass. Blend
 * equations go one of two ways: basic ones into the state of each buffer, advanced ones into a
 * separate record with a bit per buffer that says which of the two counts. Stencil commands go
 * through one setter that picks the front face, the back face or both. Enums are stored as they
 * come, so they have to be checked beforehand.
 */
#include <algorithm>
#include <array>
#include <span>

#include "ulx/command/statechecks.h"
#include "ulx/device/ulxsettings.h"

// Blending, colour masks and the stencil test.

namespace {

// The draw buffers that a command reaches.
struct DrawBuffers {
    // A half-open range: `end` is one past the last buffer, and the range is empty when both are
    // equal.
    u32 first;
    u32 end;

    // One bit for each buffer in the range. For buffer 2 alone it is 8 - 4 = 4, for the first four
    // it is 16 - 1 = 15, and for an empty range it is 1 - 1 = 0. `end` must stay below 32 for the
    // shift.
    u32 Mask() const { return (1u << end) - (1u << first); }
};
constexpr DrawBuffers kAll = {0, kUlxDrawBuffers};
// An index past the last buffer gives an empty range, so the setters' loops don't run and their
// masks are 0. Nothing is written outside the arrays.
constexpr DrawBuffers Only(GLuint index) {
    return index < kUlxDrawBuffers ? DrawBuffers{index, index + 1} : DrawBuffers{};
}

void SetBasicEquations(UlxApiState& api, DrawBuffers buffers, GLenum rgb, GLenum alpha) {
    for (u32 i = buffers.first; i < buffers.end; ++i) {
        api.blend[i].rgbEquation = rgb;
        api.blend[i].alphaEquation = alpha;
    }
    // Without this, a buffer that had an advanced equation would still count as advanced and the
    // new basic ones would have no effect. Leaving advanced blending can also change what the
    // shader must fetch, hence both flags.
    api.advancedBlends &= ~buffers.Mask();
    api.gfxDirtyBits |= UlxGfxDirty::kFramebufferFetch | UlxGfxDirty::kBlendFunction;
}

// The fragment shader carries an advanced equation out, for the first buffer only. The basic ones stay behind
// it.
void SetAdvancedBlendEquation(UlxApiState& api, DrawBuffers buffers, GLenum equation) {
    for (u32 i = buffers.first; i < buffers.end; ++i) api.advancedBlendEquations[i] = equation;
    api.advancedBlends |= buffers.Mask();
    // There is a single value for the shader, and it follows buffer 0. Setting buffer 2 alone
    // gives mask 4, which leaves it as it was.
    if (buffers.Mask() & 1) api.advancedBlendEquation = AdvancedBlendBit(equation);
    api.gfxDirtyBits |= UlxGfxDirty::kFramebufferFetch;
}

void SetEquation(UlxApiState& api, DrawBuffers buffers, GLenum equation) {
    // Only an equation that has an advanced bit takes the second way. Everything else is stored as
    // a basic one, for colour and alpha alike.
    if (IsBasicBlendEquation(equation) || !AdvancedBlendBit(equation)) {
        SetBasicEquations(api, buffers, equation, equation);
    } else {
        SetAdvancedBlendEquation(api, buffers, equation);
    }
}

// The arguments come in the order of glBlendFuncSeparate: both colour factors first, then both
// alpha factors. All four are plain enums, so the compiler won't notice a swap.
void SetFactors(UlxApiState& api, DrawBuffers buffers, GLenum rgbSource, GLenum rgbDestination,
                GLenum alphaSource, GLenum alphaDestination) {
    for (u32 i = buffers.first; i < buffers.end; ++i) {
        UlxBlendState& blend = api.blend[i];
        api.Change(blend.rgbSource, rgbSource, UlxGfxDirty::kBlendFunction);
        api.Change(blend.alphaSource, alphaSource, UlxGfxDirty::kBlendFunction);
        api.Change(blend.rgbDestination, rgbDestination, UlxGfxDirty::kBlendFunction);
        api.Change(blend.alphaDestination, alphaDestination, UlxGfxDirty::kBlendFunction);
    }
}

// Packs a mask into four bits with red lowest, so red and alpha together give 1 + 8 = 9. The
// parameters are bool so that any nonzero GLboolean becomes 1. A raw 255 would spill into the bits
// of the other channels.
void SetColorMask(UlxApiState& api, DrawBuffers buffers, bool red, bool green, bool blue, bool alpha) {
    for (u32 i = buffers.first; i < buffers.end; ++i)
        api.colorMasks[i] = u8(red | green << 1 | blue << 2 | alpha << 3);
    api.gfxDirtyBits |= UlxGfxDirty::kRasterizer;
}

// Sets a member of the stencil state of the faces that `face` names.
template <class T>
void SetStencil(UlxApiState& api, GLenum face, T UlxStencilFace::* member, std::type_identity_t<T> value) {
    // A face that is none of the three changes nothing. T is deduced from the member alone, so the
    // value may have another type that converts to it.
    const bool both = face == GL_FRONT_AND_BACK;
    if (both || face == GL_FRONT) api.Change(api.stencilFront.*member, value, UlxGfxDirty::kStencil);
    if (both || face == GL_BACK) api.Change(api.stencilBack.*member, value, UlxGfxDirty::kStencil);
}

u32 CutToStencilBits(const UlxSettings& settings, u32 mask) {
    // With 8 stencil bits a mask of 0xFFFFFFFF becomes 255. At 32 bits the shift would be
    // undefined, so the mask is then used whole.
    return settings.stencilBits < 32 ? mask & ((1u << settings.stencilBits) - 1) : mask;
}

}  // namespace

void UlxContext::GlBlendColor(GLfloat red, GLfloat green, GLfloat blue, GLfloat alpha) {
    // Only for fixed-point buffers it's clamped, by the GPU.
    std::ranges::copy(std::array{red, green, blue, alpha}, api.blendColor);
    api.gfxDirtyBits |= UlxGfxDirty::kBlendColor;
}

void UlxContext::GlBlendEquation(GLenum equation) {
    SetEquation(api, kAll, equation);
}

void UlxContext::GlBlendEquationi(GLuint buffer, GLenum equation) {
    SetEquation(api, Only(buffer), equation);
}

void UlxContext::GlBlendEquationSeparate(GLenum rgb, GLenum alpha) {
    // Skips the choice made by SetEquation, because advanced equations can't be given for colour
    // and alpha separately.
    SetBasicEquations(api, kAll, rgb, alpha);
}

void UlxContext::GlBlendEquationSeparatei(GLuint buffer, GLenum rgb, GLenum alpha) {
    SetBasicEquations(api, Only(buffer), rgb, alpha);
}

void UlxContext::GlBlendFunc(GLenum source, GLenum destination) {
    // The one pair of factors serves for both colour and alpha.
    SetFactors(api, kAll, source, destination, source, destination);
}

void UlxContext::GlBlendFunci(GLuint buffer, GLenum source, GLenum destination) {
    SetFactors(api, Only(buffer), source, destination, source, destination);
}

void UlxContext::GlBlendFuncSeparate(GLenum srcRgb, GLenum dstRgb, GLenum srcAlpha, GLenum dstAlpha) {
    SetFactors(api, kAll, srcRgb, dstRgb, srcAlpha, dstAlpha);
}

void UlxContext::GlBlendFuncSeparatei(GLuint buffer, GLenum srcRgb, GLenum dstRgb, GLenum srcAlpha,
                                      GLenum dstAlpha) {
    SetFactors(api, Only(buffer), srcRgb, dstRgb, srcAlpha, dstAlpha);
}

void UlxContext::GlColorMask(GLboolean red, GLboolean green, GLboolean blue, GLboolean alpha) {
    SetColorMask(api, kAll, red, green, blue, alpha);
}

void UlxContext::GlColorMaski(GLuint buffer, GLboolean red, GLboolean green, GLboolean blue,
                              GLboolean alpha) {
    SetColorMask(api, Only(buffer), red, green, blue, alpha);
}

void UlxContext::GlStencilFunc(GLenum function, GLint reference, GLuint mask) {
    GlStencilFuncSeparate(GL_FRONT_AND_BACK, function, reference, mask);
}

void UlxContext::GlStencilFuncSeparate(GLenum face, GLenum function, GLint reference, GLuint mask) {
    SetStencil(api, face, &UlxStencilFace::function, function);
    // The reference is stored as given and only the mask is cut to the stencil depth.
    SetStencil(api, face, &UlxStencilFace::reference, reference);
    SetStencil(api, face, &UlxStencilFace::valueMask, CutToStencilBits(*settings, mask));
}

// Unlike glStencilMaskSeparate it keeps the bits above the stencil depth, as glGet shows.
void UlxContext::GlStencilMask(GLuint mask) {
    SetStencil(api, GL_FRONT_AND_BACK, &UlxStencilFace::writeMask, mask);
}

void UlxContext::GlStencilMaskSeparate(GLenum face, GLuint mask) {
    SetStencil(api, face, &UlxStencilFace::writeMask, CutToStencilBits(*settings, mask));
}

void UlxContext::GlStencilOp(GLenum fail, GLenum depthFail, GLenum depthPass) {
    GlStencilOpSeparate(GL_FRONT_AND_BACK, fail, depthFail, depthPass);
}

void UlxContext::GlStencilOpSeparate(GLenum face, GLenum fail, GLenum depthFail, GLenum depthPass) {
    SetStencil(api, face, &UlxStencilFace::fail, fail);
    SetStencil(api, face, &UlxStencilFace::depthFail, depthFail);
    SetStencil(api, face, &UlxStencilFace::depthPass, depthPass);
}
