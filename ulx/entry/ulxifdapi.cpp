/*
 * Serves GL calls from the fields of a UlxIfdApi object instead of a context. Commands that set
 * state store their arguments through Set, and the glGet functions and GlIsEnabled read them back.
 * Object names come from one counter, and every mapping returns the same block of memory.
 * AllocateMappedBuffer has to run before a mapping can succeed, and SetDefaults before the state
 * reads like that of a fresh context.
 */
#include "ulx/entry/ulxifdapi.h"

#include <algorithm>
#include <cmath>

#include "ulx/entry/ulxdispatch.h"
#include "ulx/util/ulxmem.h"

// Commands that UlxIfdApi doesn't define resolve to the functions inherited from UlxGlNothing, so
// no entry stays empty.
constinit UlxEntryTable g_IfdApiJumpTable = UlxEntryTableOf<UlxIfdApi>();

namespace {
// 8 MiB, or 8388608 bytes: the size of the shared block and thus the longest mapping that
// GlMapBufferRange grants.
constexpr u32 kMappedBufferSize = 8 << 20;
constexpr u32 kNameMask = 1023;

// The place of a capability among the enables, and the mask of it; 0 for capabilities that aren't kept.
u32 CapabilityBit(GLenum capability) {
    // The position in this list is the bit number: GL_BLEND has bit 0, and GL_DITHER, the fifth,
    // has mask 1 << 4 = 16. The enables are a u32, so there is room for 32 entries.
    constexpr GLenum kKept[] = {GL_BLEND,
                                GL_BLIT_BLEND_TOVN,
                                GL_CULL_FACE,
                                GL_DEPTH_TEST,
                                GL_DITHER,
                                GL_POLYGON_OFFSET_FILL,
                                GL_SAMPLE_ALPHA_TO_COVERAGE,
                                GL_SAMPLE_COVERAGE,
                                GL_SCISSOR_TEST,
                                GL_STENCIL_TEST,
                                GL_SAMPLE_MASK,
                                GL_BLEND_ADVANCED_COHERENT_KHR};
    auto found = std::find(std::begin(kKept), std::end(kKept), capability);
    // With a mask of 0, GlEnable and GlDisable change nothing and IsEnabled answers false, so
    // callers need no check for unknown capabilities.
    return found == std::end(kKept) ? 0 : 1u << (found - std::begin(kKept));
}
}  // namespace

// The Setter is usually a temporary, so its `unordered` member lives until the end of the
// statement that does the write.
UlxIfdApi::Setter UlxIfdApi::Set(UlxDispatch* dispatch) {
    return {dispatch->ifdApi};
}

// Leaves the mapped buffer, the pending error, the reset status and contextLost as they are.
void UlxIfdApi::SetDefaults() {
    enables = CapabilityBit(GL_DITHER);
    textures.fill(DefaultTexture());
    viewport = {0, 0, 640, 480};
    lastName = 0;
    blendEquations = {GL_FUNC_ADD, GL_FUNC_ADD};
    // In the order of BlendFactors, both sources come first: source factors are one, destination
    // factors zero.
    blendFactors = {GL_ONE, GL_ONE, GL_ZERO, GL_ZERO};
    blitBlendEquations = {};
    blitBlendFactors = {};
    clearDepth = 1;
    clearStencil = 0;
    colorMask.fill(GL_TRUE);
    alphaFunc = GL_ALWAYS;
    alphaRef = 0;
    depthFunc = GL_LESS;
    depthMask = GL_TRUE;
    stencilFunc = GL_ALWAYS;
    depthRange = {0, 1};
    readBuffer = GL_BACK;
    // The other seven entries become 0, which is GL_NONE.
    drawBuffers = {GL_BACK};
}

// Calling it again keeps the block there is. If the allocation yields null, mappings return null
// too.
void UlxIfdApi::AllocateMappedBuffer() {
    if (!mappedBuffer) mappedBuffer = UlxCalloc(kMappedBufferSize, kUlxMemZeroed, UlxMemType::GL);
}
void UlxIfdApi::FreeMappedBuffer() {
    UlxFree(mappedBuffer);
    // Makes later mappings fail instead of returning freed memory, and lets AllocateMappedBuffer
    // get a new block.
    mappedBuffer = nullptr;
}

GLenum UlxIfdApi::GlGetError(UlxDispatch* dispatch) {
    GLenum error = dispatch->ifdApi->pendingError;
    // Clearing it makes the error show up once. Without an error nothing is written to the object,
    // which threads may share.
    if (error != GL_NO_ERROR) dispatch->ifdApi->pendingError = GL_NO_ERROR;
    return error;
}

GLenum UlxIfdApi::GlGetGraphicsResetStatus(UlxDispatch* dispatch) {
    return dispatch->ifdApi->resetStatus;
}

// 1 to 1023, and 1 once more where the count wraps.
GLuint UlxIfdApi::NewName() {
    // All threads without a context share one of these objects.
    return std::max(__atomic_add_fetch(&lastName, 1, __ATOMIC_RELAXED) & kNameMask, 1u);
}

// A null array or a count of 0 or less writes nothing and uses up no names.
void UlxIfdApi::GenerateNames(GLsizei count, GLuint* names) {
    for (GLsizei i = 0; names && i < count; ++i) names[i] = NewName();
}

// Programs and shaders draw from the same counter as the Gen commands, so a program and a texture
// made one after the other get different numbers until the count wraps.
GLuint UlxIfdApi::GlCreateProgram(UlxDispatch* dispatch) {
    return dispatch->ifdApi->NewName();
}
GLuint UlxIfdApi::GlCreateShader(UlxDispatch* dispatch, GLenum type) {
    return dispatch->ifdApi->NewName();
}

#define GENERATES_NAMES(command)                                                       \
    void UlxIfdApi::Gl##command(UlxDispatch* dispatch, GLsizei count, GLuint* names) { \
        dispatch->ifdApi->GenerateNames(count, names);                                 \
    }
GENERATES_NAMES(GenBuffers)
GENERATES_NAMES(GenFramebuffers)
GENERATES_NAMES(GenPerfMonitorsAMD)
GENERATES_NAMES(GenQueriesEXT)
GENERATES_NAMES(GenRenderbuffers)
GENERATES_NAMES(GenSamplers)
GENERATES_NAMES(GenTextures)
GENERATES_NAMES(GenTransformFeedbacks)
GENERATES_NAMES(GenVertexArrays)
GENERATES_NAMES(GenVertexArraysOES)

void UlxIfdApi::GlEnable(UlxDispatch* dispatch, GLenum capability) {
    Set(dispatch)->enables |= CapabilityBit(capability);
}
void UlxIfdApi::GlDisable(UlxDispatch* dispatch, GLenum capability) {
    Set(dispatch)->enables &= ~CapabilityBit(capability);
}
bool UlxIfdApi::IsEnabled(GLenum capability) const {
    return (enables & CapabilityBit(capability)) != 0;
}
GLboolean UlxIfdApi::GlIsEnabled(UlxDispatch* dispatch, GLenum capability) {
    return dispatch->ifdApi->IsEnabled(capability);
}

void UlxIfdApi::GlBlendEquation(UlxDispatch* dispatch, GLenum mode) {
    Set(dispatch)->blendEquations = {mode, mode};
}
void UlxIfdApi::GlBlendEquationSeparate(UlxDispatch* dispatch, GLenum modeRGB, GLenum modeAlpha) {
    Set(dispatch)->blendEquations = {modeRGB, modeAlpha};
}
void UlxIfdApi::GlBlendFunc(UlxDispatch* dispatch, GLenum source, GLenum destination) {
    Set(dispatch)->blendFactors = {source, source, destination, destination};
}
// GL passes the factors as source and destination pairs, while BlendFactors keeps both sources
// first, so the middle two arguments trade places.
void UlxIfdApi::GlBlendFuncSeparate(UlxDispatch* dispatch, GLenum srcRGB, GLenum dstRGB, GLenum srcAlpha,
                                    GLenum dstAlpha) {
    Set(dispatch)->blendFactors = {srcRGB, srcAlpha, dstRGB, dstAlpha};
}
void UlxIfdApi::GlBlitBlendEquationSeparate(UlxDispatch* dispatch, GLenum modeRGB, GLenum modeAlpha) {
    Set(dispatch)->blitBlendEquations = {modeRGB, modeAlpha};
}
void UlxIfdApi::GlBlitBlendFuncSeparate(UlxDispatch* dispatch, GLenum srcRGB, GLenum dstRGB, GLenum srcAlpha,
                                        GLenum dstAlpha) {
    Set(dispatch)->blitBlendFactors = {srcRGB, srcAlpha, dstRGB, dstAlpha};
}

void UlxIfdApi::GlAlphaFuncTOVN(UlxDispatch* dispatch, GLenum func, GLfloat ref) {
    Set(dispatch)->alphaFunc = func;
    // NaN has to be caught first, because std::clamp would pass it through. A ref of 1.5 is kept
    // as 1, one of -2 as 0.
    Set(dispatch)->alphaRef = std::isnan(ref) ? 0 : std::clamp(ref, 0.0f, 1.0f);
}
void UlxIfdApi::GlClearDepthf(UlxDispatch* dispatch, GLfloat depth) {
    Set(dispatch)->clearDepth = depth;
}
void UlxIfdApi::GlClearStencil(UlxDispatch* dispatch, GLint stencil) {
    Set(dispatch)->clearStencil = stencil;
}
void UlxIfdApi::GlColorMask(UlxDispatch* dispatch, GLboolean red, GLboolean green, GLboolean blue,
                            GLboolean alpha) {
    Set(dispatch)->colorMask = {red, green, blue, alpha};
}
void UlxIfdApi::GlDepthFunc(UlxDispatch* dispatch, GLenum func) {
    Set(dispatch)->depthFunc = func;
}
void UlxIfdApi::GlDepthMask(UlxDispatch* dispatch, GLboolean flag) {
    Set(dispatch)->depthMask = flag;
}
void UlxIfdApi::GlDepthRangef(UlxDispatch* dispatch, GLfloat near, GLfloat far) {
    Set(dispatch)->depthRange = {near, far};
}
// Only the function is kept. Queries for the reference value and the mask get the constants 0 and
// -1 from the tables of the glGet functions.
void UlxIfdApi::GlStencilFunc(UlxDispatch* dispatch, GLenum func, GLint ref, GLuint mask) {
    Set(dispatch)->stencilFunc = func;
}
void UlxIfdApi::GlViewport(UlxDispatch* dispatch, GLint x, GLint y, GLsizei width, GLsizei height) {
    Set(dispatch)->viewport = {x, y, width, height};
}
void UlxIfdApi::GlReadBuffer(UlxDispatch* dispatch, GLenum source) {
    Set(dispatch)->readBuffer = source;
}
void UlxIfdApi::GlDrawBuffers(UlxDispatch* dispatch, GLsizei count, const GLenum* buffers) {
    // A named Setter, unlike the temporaries elsewhere, lasts until the copy below is done.
    const Setter api = Set(dispatch);
    auto& kept = api->drawBuffers;
    // The test for a positive count must come before the conversion to u32, where -1 would become
    // huge and copy eight entries. A count of 2 replaces the first two and leaves the other six; a
    // count of 10 copies eight.
    if (buffers && count > 0) std::copy_n(buffers, std::min<u32>(count, kept.size()), kept.begin());
}

void* UlxIfdApi::GlMapBufferRange(UlxDispatch* dispatch, GLenum target, GLintptr offset, GLsizeiptr length,
                                  GLbitfield access) {
    // Offset, target and access play no part: mappings overlap, and what is written through one
    // shows in the next. A longer request gets null, since the block couldn't hold it.
    return length <= GLsizeiptr(kMappedBufferSize) ? dispatch->ifdApi->mappedBuffer : nullptr;
}
void UlxIfdApi::GlGetBufferPointerv(UlxDispatch* dispatch, GLenum target, GLenum name, void** pointer) {
    if (pointer) *pointer = dispatch->ifdApi->mappedBuffer;
}
GLboolean UlxIfdApi::GlUnmapBuffer(UlxDispatch* dispatch, GLenum target) {
    // GL_FALSE would tell the application that the buffer's contents were lost and must be written
    // again.
    return GL_TRUE;
}
