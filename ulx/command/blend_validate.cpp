/*
 * Checks the arguments of the blend, colour mask and stencil commands before they reach the state,
 * and changes none of that state itself. A check for a single draw buffer first runs the one for
 * all buffers and then tests the index, so a bad enum is reported before a bad index. The separate
 * variants likewise build on the simpler checks where the conditions are the same. The first
 * failure decides the error that is recorded.
 */
#include "ulx/command/statechecks.h"

namespace {
// Shared by the checks that can refuse an equation, so that the wording stays the same.
constexpr char kUnknownEquation[] = "blend equation mode %d is an invalid enum";
constexpr char kUnknownFace[] = "stencil face %d is an invalid enum";

bool IsStencilOperation(GLenum operation) {
    return UlxIsOneOf(
        operation, {GL_ZERO, GL_KEEP, GL_REPLACE, GL_INCR, GL_DECR, GL_INVERT, GL_INCR_WRAP, GL_DECR_WRAP});
}
}  // namespace

UlxStatus UlxGlCheck::BlendEquation(UlxContext* context, GLenum equation) {
    // An equation passes if it is basic or has an advanced bit, which is the same pair of tests
    // that SetEquation uses to choose between the two.
    ULX_REFUSE_IF(!IsBasicBlendEquation(equation) && !AdvancedBlendBit(equation), InvalidEnum,
                  kUnknownEquation, equation);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BlendEquationi(UlxContext* context, GLuint buffer, GLenum equation) {
    ULX_TRY(BlendEquation(context, equation));
    return DrawBufferIndexParamValidate(context, buffer);
}

UlxStatus UlxGlCheck::BlendEquationSeparate(UlxContext* context, GLenum rgb, GLenum alpha) {
    // Advanced equations work on colour and alpha together, so they are refused here although
    // BlendEquation accepts them.
    ULX_REFUSE_IF(!IsBasicBlendEquation(rgb), InvalidEnum, kUnknownEquation, rgb);
    ULX_REFUSE_IF(!IsBasicBlendEquation(alpha), InvalidEnum, kUnknownEquation, alpha);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BlendEquationSeparatei(UlxContext* context, GLuint buffer, GLenum rgb, GLenum alpha) {
    ULX_TRY(BlendEquationSeparate(context, rgb, alpha));
    return DrawBufferIndexParamValidate(context, buffer);
}

UlxStatus UlxGlCheck::BlendFunc(UlxContext* context, GLenum source, GLenum destination) {
    // The source is tested first, so when both factors are bad only the source is named.
    ULX_REFUSE_IF(!IsBlendFactor(source), InvalidEnum, "source blending factor %d is an invalid enum",
                  source);
    ULX_REFUSE_IF(!IsBlendFactor(destination), InvalidEnum,
                  "destination blending factor %d is an invalid enum", destination);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BlendFunci(UlxContext* context, GLuint buffer, GLenum source, GLenum destination) {
    ULX_TRY(BlendFunc(context, source, destination));
    return DrawBufferIndexParamValidate(context, buffer);
}

UlxStatus UlxGlCheck::BlendFuncSeparate(UlxContext* context, GLenum srcRgb, GLenum dstRgb, GLenum srcAlpha,
                                        GLenum dstAlpha) {
    ULX_TRY(BlendFunc(context, srcRgb, dstRgb));
    // Colour and alpha factors obey the same rule. The message therefore doesn't tell which pair
    // was at fault, but the colour pair is always tested first.
    return BlendFunc(context, srcAlpha, dstAlpha);
}

UlxStatus UlxGlCheck::BlendFuncSeparatei(UlxContext* context, GLuint buffer, GLenum srcRgb, GLenum dstRgb,
                                         GLenum srcAlpha, GLenum dstAlpha) {
    ULX_TRY(BlendFuncSeparate(context, srcRgb, dstRgb, srcAlpha, dstAlpha));
    return DrawBufferIndexParamValidate(context, buffer);
}

UlxStatus UlxGlCheck::ColorMaski(UlxContext* context, GLuint buffer, GLboolean, GLboolean, GLboolean,
                                 GLboolean) {
    // Any GLboolean is valid, so the buffer index is all that can be wrong.
    return DrawBufferIndexParamValidate(context, buffer);
}

// The reference and the mask have no names because every value is accepted for them. The mask is
// cut to the stencil depth when it is stored.
UlxStatus UlxGlCheck::StencilFunc(UlxContext* context, GLenum function, GLint, GLuint) {
    ULX_REFUSE_IF(!IsComparisonFunction(function), InvalidEnum,
                  "strencil test function %d is an invalid enum", function);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::StencilFuncSeparate(UlxContext* context, GLenum face, GLenum function, GLint, GLuint) {
    // One message covers both arguments and prints both values, so it doesn't say which of them
    // was wrong.
    ULX_REFUSE_IF(!IsComparisonFunction(function) || !IsFace(face), InvalidEnum,
                  "stencil test function %d or face %d is an invalid enum", function, face);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::StencilMaskSeparate(UlxContext* context, GLenum face, GLuint) {
    ULX_REFUSE_IF(!IsFace(face), InvalidEnum, kUnknownFace, face);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::StencilOp(UlxContext* context, GLenum fail, GLenum depthFail, GLenum depthPass) {
    // The three operations share one set of allowed values and one message. Any bad one refuses
    // the whole command, so no part of it is stored.
    ULX_REFUSE_IF(
        !IsStencilOperation(fail) || !IsStencilOperation(depthFail) || !IsStencilOperation(depthPass),
        InvalidEnum, "StencilOp sfail %d, dpfail %d, or dppass %d is an invalid enum", fail, depthFail,
        depthPass);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::StencilOpSeparate(UlxContext* context, GLenum face, GLenum fail, GLenum depthFail,
                                        GLenum depthPass) {
    // The face comes first, so a bad face hides a bad operation. The operations then follow the
    // same rule as for both faces.
    ULX_REFUSE_IF(!IsFace(face), InvalidEnum, kUnknownFace, face);
    return StencilOp(context, fail, depthFail, depthPass);
}
