/*
 * Translates the GL state for blending, logic operations, colour masks, sample coverage, the blend
 * colour and the alpha test into register values, and emits them. The Validate methods compute
 * values into members and the Write methods only send what is there, so the matching validation
 * has to come first after a change of state. The registers of a colour target come from two
 * validations, one for its control word and one for its factors and equations, and WriteBlendState
 * sends them together. The framebuffer matters to both, as its formats and drawn targets decide
 * what applies.
 */
#include "pelk/state/pelkblendstate.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/object/pelkframebuffer.h"
#include "pelk/state/pelkrendertargetstate.h"
#include "ulx/context/ulxobjectqueries.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/format/ulxpixelnumbers.h"

namespace {

// SampleMask starts from these bits and only takes some away.
constexpr u32 kAllSamples = 0xFFFF;

// GL_ZERO takes the default, and so would an unknown factor.
u32 UlxToPelkBlendFactor(GLenum factor) {
    // clang-format off
    switch (factor) {
        case GL_ONE: return 1;
        case GL_SRC_COLOR: return 4;
        case GL_ONE_MINUS_SRC_COLOR: return 5;
        case GL_SRC_ALPHA: return 6;
        case GL_ONE_MINUS_SRC_ALPHA: return 7;
        case GL_DST_COLOR: return 8;
        case GL_ONE_MINUS_DST_COLOR: return 9;
        case GL_DST_ALPHA: return 10;
        case GL_ONE_MINUS_DST_ALPHA: return 11;
        case GL_CONSTANT_COLOR: return 12;
        case GL_ONE_MINUS_CONSTANT_COLOR: return 13;
        case GL_CONSTANT_ALPHA: return 14;
        case GL_ONE_MINUS_CONSTANT_ALPHA: return 15;
        case GL_SRC_ALPHA_SATURATE: return 16;
        default: return 0;
    }
    // clang-format on
}

// GL_FUNC_ADD takes the default.
u32 UlxToPelkBlendEquation(GLenum equation) {
    // clang-format off
    switch (equation) {
        case GL_FUNC_SUBTRACT: return 1;
        case GL_FUNC_REVERSE_SUBTRACT: return 2;
        case GL_MIN: return 3;
        case GL_MAX: return 4;
        default: return 0;
    }
    // clang-format on
}

// Both GL's number of a logic operation and the GPU's are its truth table, in opposite orders. The GPU's has
// the result for source s and destination d in bit 2s + d.
u32 UlxToPelkRopCode(GLenum operation) {
    // GL numbers the operations from GL_CLEAR, 0x1500, so the low four bits are the table.
    // GL_COPY, 0x1503, gives 0b0011 and reversed 0b1100, which is one exactly where the source is
    // one.
    const u32 table = operation & 15;
    return (table & 1) << 3 | (table & 2) << 1 | (table & 4) >> 1 | (table & 8) >> 3;
}
bool ReadsDestination(u32 rop) {
    // Compares bit 0 with bit 1 and bit 2 with bit 3, the results for the same source but
    // different destinations. For GL_COPY, 0b1100, both pairs agree and the destination is not
    // needed; for GL_XOR, 0b0110, they differ.
    return (rop ^ rop >> 1) & 0b0101;
}

bool IsConstantFactor(GLenum factor) {
    // The range test works because GL gives the four constant factors consecutive numbers.
    return factor >= GL_CONSTANT_COLOR && factor <= GL_ONE_MINUS_CONSTANT_ALPHA;
}

}  // namespace

void PelkBlendState::ValidateBlendState() {
    using namespace PelkTargetControl;
    const PelkFramebufferObject& framebuffer = Framebuffer();
    u32 blending = 0;
    u32 readingDestination = 0;
    targetCount = 0;
    // An attachment may take several targets, so the count advances by TargetsOf and not by one.
    // The loop ends only because that is at least one.
    while (targetCount < framebuffer.colorTargetCount) {
        const u32 target = targetCount;
        const UlxFramebufferAttachment& attachment = framebuffer.attachments[target];
        // A target that is not drawn to, or has no image, keeps control word 0 and thus an empty
        // write mask, but is still counted.
        const UlxSubResource* image =
            framebuffer.DrawnColors() >> target & 1 ? attachment.SubResource() : nullptr;
        u32 control = 0;
        if (image) {
            const UlxPixelFormatInfo& format = UlxPixelInfo(image->format.pixelFormat);
            // On GPUs with this erratum, blending stays off for formats whose colour type is not
            // Float, even if GL has it enabled.
            const bool canBlend = format.ColorType() == UlxColorType::Float ||
                                  !context.workarounds.Has(PelkErratum::IntegerBlend);
            control = kWriteMask(format.IsYuv() ? kUlxAllChannels : api.colorMasks[target]);
            if (format.IsYuv()) {
                // Its planes are stored as the shader gives them.
            } else if (api.logicOp) {
                // A logic operation takes precedence: blending is not even looked at for this
                // target.
                const u32 rop = UlxToPelkRopCode(api.logicOpMode);
                // At this point the control word holds nothing but the write mask, so a target
                // with all channels masked does not count as reading. The line has to come before
                // the operation's bits are added.
                readingDestination |= u32(control != 0 && ReadsDestination(rop)) << target;
                control |= kRopEnable(true) | kRop(rop);
            } else if (((api.blendEnables & ~api.advancedBlends) >> target & 1) && canBlend) {
                // Targets with an advanced blend equation are left out and get no blending from
                // this unit.
                control |= kBlendColor(true) | kBlendAlpha(true);
                blending |= 1u << target;
            }
        }
        targetCount = std::min(target + PelkFramebufferObject::TargetsOf(attachment), kUlxDrawBuffers);
        // All targets of one attachment get the same control word.
        std::fill(targetControl + target, targetControl + targetCount, control);
    }

    const bool alphaToCoverage = api.multisample.alphaToCoverage && IsMultisampling();
    // Blended targets count as reading the destination whatever their factors are. The fragment
    // shader's register below gets only the blended ones, without those that a logic operation
    // makes read.
    blendControl = PelkBlendControl::kReadsDestination(readingDestination | blending) |
                   PelkBlendControl::kIndependent(true) |
                   PelkBlendControl::kAlphaToCoverage(alphaToCoverage) |
                   PelkBlendControl::kSampleMask(SampleMask());
    fsBlendControl = PelkFsBlendControl::kBlends(blending) | PelkFsBlendControl::kIndependent(true) |
                     PelkFsBlendControl::kAlphaToCoverage(alphaToCoverage);
}

// Coverage and the explicit mask both narrow the result: 0b0011 from coverage and a mask value of
// 0b0110 leave 0b0010. Without multisampling GL ignores both.
u32 PelkBlendState::SampleMask() const {
    const UlxMultisampleState& multisample = api.multisample;
    u32 mask = kAllSamples;
    if (!IsMultisampling()) return mask;
    if (multisample.coverage) {
        mask &= UlxObjectQueries::SampleCoverageMask(&context, multisample.coverageValue,
                                                     multisample.coverageInvert);
    }
    return multisample.mask ? mask & multisample.maskValue : mask;
}

void PelkBlendState::ValidateBlendFuncAndEquationState() {
    using namespace PelkTargetBlend;
    // Targets that are left out keep their earlier value in targetBlend.
    for (u32 target : UlxAttachmentPoints(api.blendEnables & Framebuffer().DrawnColors())) {
        // A copy, because the factors may be changed below for this format while the GL state must
        // stay as the application set it. GL takes the destination alpha as one where a format has
        // no such channel.
        UlxBlendState blend = api.blend[target];
        const UlxSubResource* image = Framebuffer().attachments[target].SubResource();
        if (image && !UlxPixelInfo(image->format.pixelFormat).Has(UlxPixelChannel::Alpha)) {
            blend.TakeDestinationAlphaForOne();
        }
        targetBlend[target] = kSrcColor(UlxToPelkBlendFactor(blend.rgbSource)) |
                              kColorOp(UlxToPelkBlendEquation(blend.rgbEquation)) |
                              kDstColor(UlxToPelkBlendFactor(blend.rgbDestination)) |
                              kSrcAlpha(UlxToPelkBlendFactor(blend.alphaSource)) |
                              kAlphaOp(UlxToPelkBlendEquation(blend.alphaEquation)) |
                              kDstAlpha(UlxToPelkBlendFactor(blend.alphaDestination));
    }
}

// Looks at enabled targets whether or not they are drawn to, and at factors even if the equation
// ignores them, as GL_MIN does. So true means that the blend colour may matter, not that it does.
bool PelkBlendState::UsesConstantBlendFactor() const {
    for (u32 target : UlxAttachmentPoints(api.blendEnables & UlxFramebufferAttachments::kColor)) {
        const UlxBlendState& blend = api.blend[target];
        for (GLenum factor :
             {blend.rgbSource, blend.rgbDestination, blend.alphaSource, blend.alphaDestination}) {
            if (IsConstantFactor(factor)) return true;
        }
    }
    return false;
}

void PelkBlendState::ValidateBlendColorState() {
    using namespace PelkBlendColor;
    for (u32 channel = 0; channel < 4; ++channel) {
        const float value = api.blendColor[channel];
        // Each channel has two words, the first with three short forms of the value and the second
        // with the full float. Green is in words 2 and 3, and 1.0 makes the second word
        // 0x3F800000.
        blendColor[2 * channel] = kUnorm(UlxFloatToUnorm(value, 8)) | kSnorm(UlxFloatToSnorm(value, 8)) |
                                  kHalf(UlxFloatToSmallFloat(value, kUlxHalfFloat));
        blendColor[2 * channel + 1] = std::bit_cast<u32>(value);
    }
}

void PelkBlendState::ValidateAlphaTestState() {
    using namespace PelkAlphaTest;
    // The reference is reduced to 8 bits here. The function is filled in even while the test is
    // off.
    alphaTest = kReference(UlxFloatToUnorm(api.alphaReference, 8)) | kEnable(api.alphaTest) |
                kFunction(PelkCompareOf(api.alphaFunction));
}

void PelkBlendState::WriteBlendState(UlxCmdBufType type) {
    context.EmitState(type, PelkSetDrawStateGroupId::Blend, [&](Pm4Writer& out) {
        // Only the targets that the last ValidateBlendState counted are written, with control and
        // blend word in one go.
        for (u32 target = 0; target < targetCount; ++target) {
            out.Regs(PelkReg::TargetControl + target * PelkReg::kTargetStride, targetControl[target],
                     targetBlend[target]);
        }
    });
}

void PelkBlendState::WriteBlendColorState(UlxCmdBufType type) {
    // Goes directly into the command stream and not into a draw state group as the blend state
    // does.
    Pm4EmitRegs(context.cmdMgr, type, PelkReg::BlendColor, blendColor);
}

void PelkBlendState::WriteAlphaTestState(UlxCmdBufType type) {
    Pm4EmitRegs(context.cmdMgr, type, PelkReg::AlphaTest, alphaTest);
}
